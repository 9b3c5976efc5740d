/*
 * Reads and sets the mixer controls of an ALSA card and reports when a value changes. Open makes
 * one handle for the values and, if there is a callback, a second one for the watcher thread, so
 * that waiting for events doesn't hold up Get or Set. The list of controls is read once, in the
 * constructor, and stays as it is; values are asked of the driver at each call, under the lock.
 */
#include "platform/audio/card_mixer.h"

#include <alsa/asoundlib.h>
#include <poll.h>

#include <algorithm>
#include <utility>

void CardMixer::Close::operator()(_snd_ctl* card) const {
    snd_ctl_close(card);
}

std::unique_ptr<CardMixer> CardMixer::Open(const std::string& card, OnChange onChange, int& error) {
    // Also leaves its result in `error`, so that Open can just return null when a handle is
    // missing.
    const auto open = [&](int mode) {
        snd_ctl_t* handle = nullptr;
        error = snd_ctl_open(&handle, card.c_str(), mode);
        return Handle(error < 0 ? nullptr : handle);
    };
    Handle values = open(0);
    if (!values) return nullptr;
    Handle watched;
    if (onChange) {
        // Nonblocking, because Watch reads until nothing is left: a read that waited there would
        // not notice `stop`.
        watched = open(SND_CTL_NONBLOCK);
        if (!watched) return nullptr;
        error = snd_ctl_subscribe_events(watched.get(), 1);
        if (error < 0) return nullptr;
    }
    return std::unique_ptr<CardMixer>(
        new CardMixer(std::move(values), std::move(watched), std::move(onChange)));
}

CardMixer::CardMixer(Handle card, Handle watched, OnChange onChange)
    : card_(std::move(card)),
      watched_(std::move(watched)),
      onChange_(std::move(onChange)),
      watcher_("card mixer", LockRank::SoundSystem, [this](Event& stop) { Watch(stop); }) {
    // Read before the watcher starts, so that the list needs no lock later. A change may be
    // reported before Open has returned.
    ReadControls();
    if (watched_) watcher_.StartPolling();
}

CardMixer::~CardMixer() {
    // Watch uses the second handle and the callback, so its thread has to end before they go.
    watcher_.Stop();
}

void CardMixer::ReadControls() {
    snd_ctl_elem_list_t* list;
    snd_ctl_elem_list_alloca(&list);
    // Two passes: the first one only yields the count, for which space is then made, and the
    // second one fills in the numbers.
    if (snd_ctl_elem_list(card_.get(), list) < 0) return;
    if (snd_ctl_elem_list_alloc_space(list, snd_ctl_elem_list_get_count(list)) < 0) return;
    snd_ctl_elem_list(card_.get(), list);

    snd_ctl_elem_info_t* info;
    snd_ctl_elem_info_alloca(&info);
    for (unsigned i = 0; i < snd_ctl_elem_list_get_used(list); ++i) {
        // Cleared, or the query would still carry what the control before has left there.
        snd_ctl_elem_info_clear(info);
        snd_ctl_elem_info_set_numid(info, snd_ctl_elem_list_get_numid(list, i));
        if (snd_ctl_elem_info(card_.get(), info) < 0) continue;
        // Others are no controls of the mixer: sensors tell what is plugged in.
        const bool isMixer = snd_ctl_elem_info_get_interface(info) == SND_CTL_ELEM_IFACE_MIXER;
        // Both are needed, since Get and Set are to work with whatever the list holds.
        const bool isControl =
            snd_ctl_elem_info_is_readable(info) && snd_ctl_elem_info_is_writable(info);
        if (!isMixer || !isControl) continue;
        CardControl control;
        control.id = snd_ctl_elem_list_get_numid(list, i);
        control.name = snd_ctl_elem_info_get_name(info);
        control.channels = snd_ctl_elem_info_get_count(info);
        switch (snd_ctl_elem_info_get_type(info)) {
            // A CardControl starts as a switch from 0 to 1, so there is nothing to fill in.
            case SND_CTL_ELEM_TYPE_BOOLEAN:
                break;
            case SND_CTL_ELEM_TYPE_INTEGER:
                control.type = CardControl::Type::Volume;
                control.minimum = int32_t(snd_ctl_elem_info_get_min(info));
                control.maximum = int32_t(snd_ctl_elem_info_get_max(info));
                break;
            case SND_CTL_ELEM_TYPE_ENUMERATED: {
                control.type = CardControl::Type::Choice;
                const unsigned items = snd_ctl_elem_info_get_items(info);
                for (unsigned item = 0; item < items; ++item) {
                    // The name of an item comes only with a further query that carries its number.
                    // An item without a name keeps its place as an empty string, so that positions
                    // and values still agree.
                    snd_ctl_elem_info_set_item(info, item);
                    const bool isNamed = snd_ctl_elem_info(card_.get(), info) >= 0;
                    control.items.push_back(isNamed ? snd_ctl_elem_info_get_item_name(info) : "");
                }
                // Without items this is -1, below the minimum of 0, and the check after the switch
                // drops the control.
                control.maximum = int32_t(items) - 1;
                break;
            }
            default:
                // Goes on with the next element: raw bytes, for one, fit none of the three types.
                continue;
        }
        if (control.channels > 0 && control.maximum >= control.minimum)
            controls_.push_back(std::move(control));
    }
    snd_ctl_elem_list_free_space(list);
}

const CardControl* CardMixer::Find(std::string_view name) const {
    // Of several controls with the same name the first one counts. The pointer holds as long as
    // the mixer, since the list doesn't change after the constructor.
    const auto found = std::ranges::find(controls_, name, &CardControl::name);
    return found == controls_.end() ? nullptr : &*found;
}

std::optional<int32_t> CardMixer::Get(const CardControl& control) {
    snd_ctl_elem_value_t* value;
    snd_ctl_elem_value_alloca(&value);
    snd_ctl_elem_value_set_numid(value, control.id);
    const tLockGuard guard(lock_);
    if (snd_ctl_elem_read(card_.get(), value) < 0) return std::nullopt;
    long now = 0;
    switch (control.type) {
        case CardControl::Type::Switch:
            now = snd_ctl_elem_value_get_boolean(value, 0);
            break;
        case CardControl::Type::Choice:
            now = snd_ctl_elem_value_get_enumerated(value, 0);
            break;
        case CardControl::Type::Volume:
            now = snd_ctl_elem_value_get_integer(value, 0);
            break;
    }
    // Keeps the promised range whatever the driver reports, so that a choice can serve as an index
    // into `items`.
    return int32_t(std::clamp<long>(now, control.minimum, control.maximum));
}

bool CardMixer::Set(const CardControl& control, int32_t wanted) {
    wanted = std::clamp(wanted, control.minimum, control.maximum);
    snd_ctl_elem_value_t* value;
    snd_ctl_elem_value_alloca(&value);
    snd_ctl_elem_value_set_numid(value, control.id);
    // One write carries all channels, so each of them has to be filled in first.
    for (unsigned channel = 0; channel < control.channels; ++channel) {
        switch (control.type) {
            case CardControl::Type::Switch:
                snd_ctl_elem_value_set_boolean(value, channel, wanted);
                break;
            case CardControl::Type::Choice:
                snd_ctl_elem_value_set_enumerated(value, channel, unsigned(wanted));
                break;
            case CardControl::Type::Volume:
                snd_ctl_elem_value_set_integer(value, channel, wanted);
                break;
        }
    }
    const tLockGuard guard(lock_);
    return snd_ctl_elem_write(card_.get(), value) >= 0;
}

// Ends by itself when the card is unplugged.
void CardMixer::Watch(Event& stop) {
    // Slot 0 is the stop event and the others are ALSA's, so that a poll without a time limit
    // wakes up for either.
    std::vector<pollfd> polled(size_t(snd_ctl_poll_descriptors_count(watched_.get())) + 1);
    polled[0] = {stop.Descriptor(), POLLIN, 0};
    snd_ctl_poll_descriptors(watched_.get(), &polled[1], unsigned(polled.size()) - 1);
    snd_ctl_event_t* event;
    snd_ctl_event_alloca(&event);
    while (!stop.IsSet()) {
        poll(polled.data(), polled.size(), -1);
        int result;
        // Several events may wait behind one wake-up, so it reads until there are none.
        while ((result = snd_ctl_read(watched_.get(), event)) > 0) {
            if (snd_ctl_event_get_type(event) != SND_CTL_EVENT_ELEM) continue;
            const unsigned mask = snd_ctl_event_elem_get_mask(event);
            // The mask for a removed control has all bits set, the one for a changed value among
            // them, so it must be ruled out first.
            if (mask != SND_CTL_EVENT_MASK_REMOVE && (mask & SND_CTL_EVENT_MASK_VALUE))
                onChange_(snd_ctl_event_elem_get_numid(event));
        }
        // For a card that is gone poll would return at once, over and over.
        const bool isGone = std::ranges::any_of(polled, [](const pollfd& descriptor) {
            return (descriptor.revents & (POLLERR | POLLHUP | POLLNVAL)) != 0;
        });
        // -EAGAIN is the usual end of the reading above and -EINTR a signal; any other error ends
        // the watch.
        if (isGone || (result < 0 && result != -EAGAIN && result != -EINTR)) return;
    }
}
