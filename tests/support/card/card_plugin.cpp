// Sound cards that exist for ALSA in this process only, for FakeCards. All who open one see the
// same values and hear of each other's changes, as with a driver.
#include <alsa/asoundlib.h>
#include <alsa/control_external.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <deque>
#include <list>
#include <mutex>
#include <string>
#include <vector>

namespace {

// One value serves all channels and lies between 0 and maximum. Only elements of type kChoice have
// items, and there maximum is the index of the last one.
struct Element {
    const char* name;
    int type;
    unsigned channels;
    long maximum;
    long value;
    std::vector<const char*> items = {};
    snd_ctl_elem_iface_t interface = SND_CTL_ELEM_IFACE_MIXER;
    unsigned access = SND_CTL_EXT_ACCESS_READWRITE;
};

struct Card;

// One open handle. ALSA keeps the address of ext and private_data points back here, so a Client
// must never move; hence the std::list in Card.
struct Client {
    snd_ctl_ext_t ext{};
    Card* card = nullptr;
    // Keys of changed elements that read_event has not handed out yet, oldest first.
    std::deque<unsigned> changes;
};

// Values as they are at the start in fresh, and as they are now in elements, which stays empty
// until somebody first opens the card.
struct Card {
    std::string name;
    std::vector<Element> fresh;
    std::vector<Element> elements = {};
    std::list<Client> clients = {};
};

constexpr int kSwitch = SND_CTL_ELEM_TYPE_BOOLEAN;
constexpr int kVolume = SND_CTL_ELEM_TYPE_INTEGER;
constexpr int kChoice = SND_CTL_ELEM_TYPE_ENUMERATED;

// Guards the values, the client lists and their queues. The callbacks for names, types and ranges
// do without it: elements is replaced only while a card has no client, and Write changes nothing
// but value.
std::mutex lock;
// Each row gives name, type, channels, maximum and first value: "Mic Playback Volume" has two
// channels, goes from 0 to 31 and begins at 10.
Card cards[] = {
    {"0",
     {{"Line Out Playback Switch", kSwitch, 2, 1, 1},
      {"Master Playback Volume", kVolume, 1, 87, 87},
      {"Master Playback Switch", kSwitch, 1, 1, 1},
      {"PCM Playback Volume", kVolume, 2, 255, 255},
      {"Mic Playback Volume", kVolume, 2, 31, 10},
      {"Mic Playback Switch", kSwitch, 2, 1, 0},
      {"Line Playback Volume", kVolume, 2, 31, 20},
      {"Line Playback Switch", kSwitch, 2, 1, 1},
      {"Capture Volume", kVolume, 2, 46, 23},
      {"Capture Switch", kSwitch, 2, 1, 1},
      {"Capture Source", kChoice, 1, 4, 0, {"Mic", "Line", "CD", "Stereo Mix", "Front Mic"}},
      {"Mic Boost Volume", kVolume, 2, 3, 0},
      {"Front Mic Jack", kSwitch, 1, 1, 1, {}, SND_CTL_ELEM_IFACE_CARD, SND_CTL_EXT_ACCESS_READ},
      {"Rear Mic Phantom", kSwitch, 1, 1, 1, {}, SND_CTL_ELEM_IFACE_MIXER, SND_CTL_EXT_ACCESS_READ},
      {"Mic Jack Mode", kSwitch, 1, 1, 1, {}, SND_CTL_ELEM_IFACE_CARD}}},
    {"1",  // as USB phones have it
     {{"Phone Playback Volume", kVolume, 2, 151, 100},
      {"Phone Playback Switch", kSwitch, 1, 1, 1},
      {"Phone Capture Volume", kVolume, 1, 35, 20},
      {"Phone Capture Switch", kSwitch, 1, 1, 1}}},
};

Client& ClientOf(snd_ctl_ext_t* ext) {
    return *static_cast<Client*>(ext->private_data);
}

// A key is the index in elements, as find_elem gives it out. It is not checked against the size.
Element& ElementOf(snd_ctl_ext_t* ext, snd_ctl_ext_key_t key) {
    return ClientOf(ext).card->elements[key];
}

template <class Value>
int Read(snd_ctl_ext_t* ext, snd_ctl_ext_key_t key, Value* values) {
    const std::lock_guard guard(lock);
    const Element& element = ElementOf(ext, key);
    std::fill_n(values, element.channels, Value(element.value));
    return 0;
}

// Only the first channel counts: 12 and 20 for "Mic Playback Volume" set both channels to 12,
// while 32 is above its maximum and gives -EINVAL. As ALSA expects, the result is 1 for a change
// and 0 when the value was there already, in which case nobody is told.
template <class Value>
int Write(snd_ctl_ext_t* ext, snd_ctl_ext_key_t key, Value* values) {
    const std::lock_guard guard(lock);
    Element& element = ElementOf(ext, key);
    if (long(values[0]) < 0 || long(values[0]) > element.maximum) return -EINVAL;
    if (element.value == long(values[0])) return 0;
    element.value = long(values[0]);
    // The writer is in this list as well, so it hears of its own change if it has subscribed.
    for (Client& client : ClientOf(ext).card->clients) {
        if (!client.ext.subscribed) continue;
        client.changes.push_back(unsigned(key));
        // Makes the descriptor readable to wake whoever polls it. What has changed stands in the
        // queue, not in the count.
        eventfd_write(client.ext.poll_fd, 1);
    }
    return 1;
}

// Switches and volumes pass through the long versions of Read and Write, choices through the
// unsigned ones. The null entries for values are for kinds that no element has. ALSA polls
// ext.poll_fd by itself and keeps ext.subscribed up to date, so subscribe_events has nothing to
// do.
const snd_ctl_ext_callback_t kCallbacks = {
    .close =
        [](snd_ctl_ext_t* ext) {
            const std::lock_guard guard(lock);
            close(ext->poll_fd);
            // Destroys the Client and with it the ext that was passed in, so nothing may use
            // either afterwards.
            ClientOf(ext).card->clients.remove_if(
                [ext](const Client& client) { return &client.ext == ext; });
        },
    .elem_count = [](snd_ctl_ext_t* ext) { return int(ClientOf(ext).card->elements.size()); },
    .elem_list =
        [](snd_ctl_ext_t* ext, unsigned offset, snd_ctl_elem_id_t* id) {
            snd_ctl_elem_id_set_interface(id, ElementOf(ext, offset).interface);
            snd_ctl_elem_id_set_name(id, ElementOf(ext, offset).name);
            return 0;
        },
    .find_elem =
        [](snd_ctl_ext_t* ext, const snd_ctl_elem_id_t* id) {
            const auto& elements = ClientOf(ext).card->elements;
            for (size_t i = 0; i < elements.size(); ++i) {
                // The name alone decides, not the interface, so names must be unique within a
                // card: of two equal ones the second could not be found.
                if (!std::strcmp(elements[i].name, snd_ctl_elem_id_get_name(id)))
                    return snd_ctl_ext_key_t(i);
            }
            return SND_CTL_EXT_KEY_NOT_FOUND;
        },
    .free_key = nullptr,
    .get_attribute =
        [](snd_ctl_ext_t* ext, snd_ctl_ext_key_t key, int* type, unsigned* access,
           unsigned* count) {
            const Element& element = ElementOf(ext, key);
            *type = element.type;
            *access = element.access;
            *count = element.channels;
            return 0;
        },
    .get_integer_info =
        [](snd_ctl_ext_t* ext, snd_ctl_ext_key_t key, long* minimum, long* maximum, long* step) {
            *minimum = 0;
            *maximum = ElementOf(ext, key).maximum;
            *step = 1;
            return 0;
        },
    .get_integer64_info = nullptr,
    .get_enumerated_info =
        [](snd_ctl_ext_t* ext, snd_ctl_ext_key_t key, unsigned* items) {
            *items = unsigned(ElementOf(ext, key).items.size());
            return 0;
        },
    .get_enumerated_name =
        [](snd_ctl_ext_t* ext, snd_ctl_ext_key_t key, unsigned item, char* name, size_t size) {
            // The item must be below the number that get_enumerated_info gives.
            std::snprintf(name, size, "%s", ElementOf(ext, key).items[item]);
            return 0;
        },
    .read_integer = Read<long>,
    .read_integer64 = nullptr,
    .read_enumerated = Read<unsigned>,
    .read_bytes = nullptr,
    .read_iec958 = nullptr,
    .write_integer = Write<long>,
    .write_integer64 = nullptr,
    .write_enumerated = Write<unsigned>,
    .write_bytes = nullptr,
    .write_iec958 = nullptr,
    .subscribe_events = [](snd_ctl_ext_t*, int) {},
    .read_event =
        [](snd_ctl_ext_t* ext, snd_ctl_elem_id_t* id, unsigned* mask) {
            // Hands out one change for each call. After two changes, two calls return 1 and the
            // third returns -EAGAIN.
            const std::lock_guard guard(lock);
            Client& client = ClientOf(ext);
            if (client.changes.empty()) {
                eventfd_t count;
                // Read only when the queue is empty, so that the descriptor stays readable while
                // changes wait. One read sets the whole count to zero, and as Write needs the same
                // lock, no new change can slip in between and lose its wake-up.
                eventfd_read(ext->poll_fd, &count);
                return -EAGAIN;
            }
            // ALSA numbers elements from 1, keys start at 0.
            snd_ctl_elem_id_set_numid(id, client.changes.front() + 1);
            *mask = SND_CTL_EVENT_MASK_VALUE;
            client.changes.pop_front();
            return 1;
        },
    .poll_descriptors_count = nullptr,
    .poll_descriptors = nullptr,
    .poll_revents = nullptr,
};

}  // namespace

extern "C" {

// Runs each time a control of type zelfake is opened. Without a string `card` in its configuration
// the result is -EINVAL, and for a name not in the table -ENODEV.
SND_CTL_PLUGIN_DEFINE_FUNC(zelfake) {
    const char* wanted = "";
    snd_config_t* card;
    if (snd_config_search(conf, "card", &card) < 0 || snd_config_get_string(card, &wanted) < 0)
        return -EINVAL;
    const std::lock_guard guard(lock);
    const auto found = std::ranges::find(cards, std::string(wanted), &Card::name);
    if (found == std::end(cards)) return -ENODEV;
    // The first to open a card finds the starting values, whatever earlier clients wrote. Those
    // who join later share the current ones.
    if (found->clients.empty()) found->elements = found->fresh;
    Client& client = found->clients.emplace_back();
    client.card = found;
    client.ext.version = SND_CTL_EXT_VERSION;
    // Non-blocking, as read_event may read it with a count of zero, and would then hang while it
    // holds the lock.
    client.ext.poll_fd = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
    client.ext.callback = &kCallbacks;
    client.ext.private_data = &client;
    const int result = snd_ctl_ext_create(&client.ext, name, mode);
    if (result >= 0) *handlep = client.ext.handle;
    return result;
}

SND_CTL_PLUGIN_SYMBOL(zelfake)
}
