/*
 * Keeps a connection to the sound server and a copy of its devices and volumes, from which
 * questions are answered without asking the server. Its callbacks run on the loop's thread under
 * the loop's lock, and the public methods take the same lock, so that they share all state. A
 * reported change leads to AskForLists or AskForSession, whose answers update the copy and are
 * told to the subscribers. Volumes set here change the copy first and then go to the server. A
 * lost connection empties the lists, and a timer tries again.
 */
#include "platform/audio/pulse_audio.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <utility>

#include "platform/audio/pulse_stream.h"
#include "platform/audio/pulse_support.h"
#include "platform/thread.h"

namespace {

// In microseconds, as the two below: WaitUntil gives up after 2 s.
constexpr pa_usec_t kPatience = 2'000'000;
constexpr pa_usec_t kRetryInterval = 500'000;
// For 0.2 s after the last answer to a request, reports from the server still count as possibly
// older than it.
constexpr pa_usec_t kSettling = 200'000;
constexpr size_t kLongestName = 255;

std::string Property(const pa_proplist* properties, const char* name) {
    const char* const value = pa_proplist_gets(properties, name);
    return value ? value : "";
}

std::string CutUtf8(std::string text, size_t size) {
    // A byte 10xxxxxx continues a character, so the cut moves back to where that one starts: "aé"
    // has 3 bytes, and cut to 2 it becomes "a".
    if (text.size() <= size) return text;
    while (size > 0 && (text[size] & 0xC0) == 0x80) --size;
    text.resize(size);
    return text;
}

std::string MakePath(const pa_proplist* properties, const std::string& name) {
    const std::string bus = Property(properties, PA_PROP_DEVICE_BUS);
    const auto number = [&](const char* property) {
        // The properties are hexadecimal text: "046d" gives 0x046d. A missing one is an empty
        // string and gives 0.
        return unsigned(std::strtoul(Property(properties, property).c_str(), nullptr, 16)) & 0xFFFF;
    };
    const char* const format = bus == "usb"   ? "\\\\?\\usb#vid_%04x&pid_%04x#"
                               : bus == "pci" ? "\\\\?\\pci#ven_%04x&dev_%04x#"
                                              : nullptr;
    // A Bluetooth device gets its name without numbers, and one on any other bus has an empty
    // path.
    if (!format) return bus == "bluetooth" ? "\\\\?\\bluetooth#" + name : "";
    char start[64];
    std::snprintf(start, sizeof(start), format, number(PA_PROP_DEVICE_VENDOR_ID),
                  number(PA_PROP_DEVICE_PRODUCT_ID));
    return start + name;
}

// The port in use comes first, since one device may have several kinds of them. Only when it is
// none of these three does the device's own form factor count.
template <class Port>
uint32_t FindFormFactor(const pa_proplist* properties, const Port* activePort) {
    const uint32_t port = activePort ? activePort->type : uint32_t(PA_DEVICE_PORT_TYPE_UNKNOWN);
    if (port == PA_DEVICE_PORT_TYPE_LINE) return kFormLine;
    if (port == PA_DEVICE_PORT_TYPE_MIC) return kFormMicrophone;
    if (port == PA_DEVICE_PORT_TYPE_HEADSET) return kFormHeadset;
    const std::string form = Property(properties, PA_PROP_DEVICE_FORM_FACTOR);
    if (form == "microphone" || form == "webcam") return kFormMicrophone;
    if (form == "headset" || form == "hands-free") return kFormHeadset;
    return kFormUnknown;
}

// Whether they have the same balance. A low volume alone doesn't tell it.
bool IsScaled(pa_cvolume from, const pa_cvolume& to) {
    // Brings the copy to the loudest channel of `to`. If all channels agree then, only the volume
    // differs: 100 and 50 against 60 and 30 is the same balance.
    pa_cvolume_scale(&from, pa_cvolume_max(&to));
    return pa_cvolume_equal(&from, &to);
}

template <class Device>
bool SameDevices(const std::vector<Device>& a, const std::vector<Device>& b) {
    // Order counts as well, but of each device only id and name: a new volume or rate doesn't make
    // another list.
    return std::equal(a.begin(), a.end(), b.begin(), b.end(), [](const Device& x, const Device& y) {
        return x.info.id == y.info.id && x.info.name == y.info.name;
    });
}

}  // namespace

PulseAudio::PulseAudio() : loop_(pa_threaded_mainloop_new()) {
    // Without a loop the object stays empty, and for that reason each public method checks `loop_`
    // first.
    if (!loop_) return;
    pa_threaded_mainloop_set_name(loop_, "sound server");
    if (pa_threaded_mainloop_start(loop_) < 0) return;
    // The loop's thread runs from here on, so whatever belongs to it is touched only under its
    // lock.
    const PulseLock lock(loop_);
    // It hands the sound to the server, often at the last moment.
    pa_mainloop_api_once(
        pa_threaded_mainloop_get_api(loop_),
        [](pa_mainloop_api*, void*) { SetThreadPriority(ThreadPriority::Realtime); }, nullptr);
    Connect();
    // Gives the first caller of Devices a filled list. Where there is no server it ends early,
    // because Disconnect clears `context_`.
    WaitUntil([this] { return hasLists_ || !context_; });
}

PulseAudio::~PulseAudio() {
    if (!loop_) return;
    {
        // The block lets go of the lock before the loop is stopped: stopping waits for the loop's
        // thread, which needs the lock to come to its end.
        const PulseLock lock(loop_);
        // Otherwise the timer could still call Connect on an object that is going away.
        if (retry_) pa_threaded_mainloop_get_api(loop_)->time_free(retry_);
        Disconnect();
    }
    pa_threaded_mainloop_stop(loop_);
    pa_threaded_mainloop_free(loop_);
}

void PulseAudio::Connect() {
    // Without a name the server shows the host program's own.
    context_ = pa_context_new(pa_threaded_mainloop_get_api(loop_), nullptr);
    if (!context_) return RetryLater();
    pa_context_set_state_callback(
        context_, [](pa_context*, void* self) { static_cast<PulseAudio*>(self)->OnState(); }, this);
    pa_context_set_subscribe_callback(
        context_,
        [](pa_context*, pa_subscription_event_type_t what, uint32_t index, void* self) {
            static_cast<PulseAudio*>(self)->OnChange(what, index);
        },
        this);
    // No server is started for this. When connecting fails at once, the state callback may already
    // have run and dropped the context, so OnState is called only if there still is one.
    if (pa_context_connect(context_, nullptr, PA_CONTEXT_NOAUTOSPAWN, nullptr) < 0 && context_)
        OnState();
}

void PulseAudio::Disconnect() {
    if (!context_) return;
    // The callbacks go first: disconnecting changes the state, which would lead into OnState again
    // from here.
    pa_context_set_state_callback(context_, nullptr, nullptr);
    pa_context_set_subscribe_callback(context_, nullptr, nullptr);
    pa_context_disconnect(context_);
    pa_context_unref(context_);
    context_ = nullptr;
    volumeRequests_.clear();  // their answers will not come
}

void PulseAudio::OnState() {
    const pa_context_state_t state = pa_context_get_state(context_);
    if (state == PA_CONTEXT_READY) {
        constexpr int kWanted = PA_SUBSCRIPTION_MASK_SINK | PA_SUBSCRIPTION_MASK_SOURCE |
                                PA_SUBSCRIPTION_MASK_SERVER | PA_SUBSCRIPTION_MASK_SINK_INPUT;
        // Subscribes before it asks, so that a change while the answers are on their way isn't
        // missed.
        Forget(pa_context_subscribe(context_, pa_subscription_mask_t(kWanted), nullptr, nullptr));
        // Questions to a former connection get no answer any more. With `asking_` still set,
        // AskForLists would put off every question from now on.
        asking_ = askAgain_ = false;
        AskForLists();
    } else if (!PA_CONTEXT_IS_GOOD(state)) {
        Disconnect();
        lists_ = {};
        // Only if there were lists: otherwise each failed attempt, twice a second, would report a
        // change.
        if (std::exchange(hasLists_, false)) {
            Tell([](AudioEvents& events) { events.DeviceListChanged(); });
        }
        RetryLater();
    }
    // Wakes WaitUntil, whose conditions look at the connection and the lists.
    pa_threaded_mainloop_signal(loop_, 0);
}

void PulseAudio::RetryLater() {
    pa_mainloop_api* const api = pa_threaded_mainloop_get_api(loop_);
    timeval when;
    pa_timeval_add(pa_gettimeofday(&when), kRetryInterval);
    // There is one timer at most; a pending one is replaced.
    if (retry_) api->time_free(retry_);
    retry_ = api->time_new(
        api, &when,
        [](pa_mainloop_api* loopApi, pa_time_event* event, const timeval*, void* context) {
            auto* const self = static_cast<PulseAudio*>(context);
            // Freed and forgotten before Connect, which may set a new timer through RetryLater
            // when it fails.
            loopApi->time_free(event);
            self->retry_ = nullptr;
            self->Connect();
        },
        this);
}

void PulseAudio::OnChange(uint32_t what, uint32_t index) {
    const uint32_t facility = what & PA_SUBSCRIPTION_EVENT_FACILITY_MASK;
    if (facility != PA_SUBSCRIPTION_EVENT_SINK_INPUT) {
        const auto tell = [&](const auto& streams) {
            // Each stream gets the index and has to find out whether it is that of its own device.
            for (PulseStream* const stream : streams) stream->OnDeviceGone(index);
        };
        if ((what & PA_SUBSCRIPTION_EVENT_TYPE_MASK) == PA_SUBSCRIPTION_EVENT_REMOVE) {
            // The server counts sinks and sources separately, so the same index may mean one of
            // each: only streams of the fitting direction are told.
            if (facility == PA_SUBSCRIPTION_EVENT_SINK) tell(playing_);
            if (facility == PA_SUBSCRIPTION_EVENT_SOURCE) tell(recording_);
        }
        // Whatever has changed about a device or the default one, the lists are fetched again as a
        // whole.
        return AskForLists();
    }
    // The server reports the streams of all programs, but the session follows only those that this
    // process plays.
    const bool isOurs =
        std::any_of(playing_.begin(), playing_.end(),
                    [&](const PulseRenderStream* stream) { return stream->Index() == index; });
    if (isOurs && (what & PA_SUBSCRIPTION_EVENT_TYPE_MASK) == PA_SUBSCRIPTION_EVENT_CHANGE) {
        AskForSession(index);
    }
}

// Changes come in bursts: one question at a time, and one more when something changed meanwhile.
void PulseAudio::AskForLists() {
    if (asking_) {
        askAgain_ = true;
        return;
    }
    // The server answers in the order of the questions, so when the last list, that of the
    // sources, ends, `coming_` is complete and TakeLists can run.
    asking_ = true;
    coming_ = {};
    Forget(pa_context_get_server_info(
        context_,
        [](pa_context*, const pa_server_info* info, void* self) {
            if (!info) return;
            auto* const pulse = static_cast<PulseAudio*>(self);
            pulse->isPipeWire_ = info->server_name && std::strstr(info->server_name, "PipeWire");
            Lists& lists = pulse->coming_;
            lists.Of(Dir::Capture).defaultId =
                info->default_source_name ? info->default_source_name : "";
            lists.Of(Dir::Render).defaultId =
                info->default_sink_name ? info->default_sink_name : "";
        },
        this));
    Forget(pa_context_get_sink_info_list(
        context_,
        [](pa_context*, const pa_sink_info* info, int, void* self) {
            // The end of the list, or an error, comes as a call without a device.
            if (!info) return;
            Device device = MakeDevice(*info);
            if (info->monitor_source_name) device.info.monitor = info->monitor_source_name;
            auto* const pulse = static_cast<PulseAudio*>(self);
            pulse->coming_.Of(Dir::Render).devices.push_back(std::move(device));
        },
        this));
    Forget(pa_context_get_source_info_list(
        context_,
        [](pa_context*, const pa_source_info* info, int end, void* self) {
            auto* const pulse = static_cast<PulseAudio*>(self);
            // Not zero at the end of the list and after an error alike, so `asking_` is cleared in
            // both cases.
            if (end) return pulse->TakeLists();
            // What a speaker plays can be recorded from a source too. Such a monitor is no
            // microphone and is kept with its speaker instead.
            if (info->monitor_of_sink == PA_INVALID_INDEX) {
                pulse->coming_.Of(Dir::Capture).devices.push_back(MakeDevice(*info));
            }
        },
        this));
}

// Sinks and sources have different types in PulseAudio, but the fields used here have the same
// names in both.
template <class Info>
PulseAudio::Device PulseAudio::MakeDevice(const Info& info) {
    Device device;
    device.info.id = info.name;
    device.info.name = CutUtf8(info.description ? info.description : info.name, kLongestName);
    device.info.isStandIn = device.info.id == "auto_null";
    device.info.path = MakePath(info.proplist, info.name);
    device.info.formFactor = FindFormFactor(info.proplist, info.active_port);
    device.info.nativeRate = info.sample_spec.rate;
    // This is the number of the card: "2" becomes "hw:2", the form in which CardMixer::Open takes
    // it.
    const std::string card = Property(info.proplist, "alsa.card");
    if (!card.empty()) device.info.card = "hw:" + card;
    device.channels = info.channel_map;
    // Holds the balance between the channels, while the loudest of them counts as the volume of
    // the device.
    device.levels = info.volume;
    device.volume.Take(pa_cvolume_max(&info.volume));
    device.mute = info.mute;
    return device;
}

// Tells devices of one name apart by numbers that last. `names` remembers which id has had each
// name: the second "Mic" becomes "Mic (2)" and stays so when the first one is unplugged, or when
// it returns after a while.
void PulseAudio::NumberEqualNames(std::vector<Device>& devices, Names& names) {
    const auto isHere = [&](const std::string& id) {
        return std::ranges::any_of(devices, [&](const Device& d) { return d.info.id == id; });
    };
    for (Device& device : devices) {
        const auto numbered = [name = device.info.name](int i) {
            if (i == 1) return name;
            const std::string number = " (" + std::to_string(i) + ")";
            // Shortens the name and not the number, so that the whole still fits into 255 bytes
            // and stays unique.
            return CutUtf8(name, kLongestName - number.size()) + number;
        };
        // Looks for the name that this id had before; the search stops at the first one not yet
        // given to anybody.
        int own = 1;
        while (names.contains(numbered(own)) && names[numbered(own)] != device.info.id) ++own;
        if (!names.contains(numbered(own))) {
            // A new device takes the lowest number whose holder isn't present. If that one returns
            // later, it is treated as new itself.
            own = 1;
            while (isHere(names[numbered(own)])) ++own;
        }
        device.info.name = numbered(own);
        names[device.info.name] = device.info.id;
    }
}

void PulseAudio::TakeLists() {
    // From here on `coming_` holds the former lists, with which the new ones are compared.
    std::swap(lists_, coming_);
    bool listChanged = false;
    bool defaultChanged = false;
    for (int i = 0; i < 2; ++i) {
        // Numbered before the comparison, because the names in the former lists are numbered
        // already.
        NumberEqualNames(lists_.sides[i].devices, names_[i]);
        listChanged |= !SameDevices(lists_.sides[i].devices, coming_.sides[i].devices);
        defaultChanged |= lists_.sides[i].defaultId != coming_.sides[i].defaultId;
    }
    hasLists_ = true;
    if (listChanged) Tell([](AudioEvents& events) { events.DeviceListChanged(); });
    if (defaultChanged) Tell([](AudioEvents& events) { events.DefaultDeviceChanged(); });
    // Only microphones have volumes of their own here; for what is played, the session has one.
    for (const Device& before : coming_.Of(Dir::Capture).devices) {
        Device* const now = FindCapture(before.info.id);
        if (!now) continue;
        // If just the loudness has changed, the former levels stay. SendVolume scales them, and a
        // low volume leaves too few steps to tell the balance from.
        if (IsScaled(before.levels, now->levels)) now->levels = before.levels;
        const pa_volume_t volume = std::exchange(now->volume, before.volume).Raw();
        // While a request is underway the server's values may be older than it, so the present
        // ones stay. The mark makes Settle ask again later.
        if (IsBeingSet({before.info.id})) {
            now->mute = before.mute;
            RequestFor({before.info.id}).hasIgnored = true;
        } else {
            now->volume.Take(volume);
        }
        if (now->volume == before.volume && now->mute == before.mute) continue;
        Tell([&](AudioEvents& events) { events.VolumeChanged({before.info.id}); });
    }
    // Not earlier: the next question empties `coming_`, in which the loop above still reads the
    // former devices.
    asking_ = false;
    if (std::exchange(askAgain_, false)) AskForLists();
    pa_threaded_mainloop_signal(loop_, 0);
}

void PulseAudio::AskForSession(uint32_t streamIndex) {
    Forget(pa_context_get_sink_input_info(
        context_, streamIndex,
        [](pa_context*, const pa_sink_input_info* info, int end, void* self) {
            // If the stream has ended meanwhile there is no info, and the session stays as it was.
            if (info && !end) static_cast<PulseAudio*>(self)->TakeSession(*info);
        },
        this));
}

void PulseAudio::TakeSession(const pa_sink_input_info& info) {
    // While a request for the session is underway, this answer may be older than what was set. The
    // stream is noted, so that Settle can ask about it again.
    const bool isOld = IsBeingSet({});
    if (isOld) {
        RequestFor({}).hasIgnored = true;
        RequestFor({}).ignoredStream = info.index;
    }
    const Session before = session_;
    // Even an old answer is taken for a part that nobody has set or heard of yet: after a SetMute
    // alone, the volume still comes from the server.
    if (!isOld || !before.hasVolume) session_.volume.Take(pa_cvolume_max(&info.volume));
    if (!isOld || !before.hasMute) session_.mute = info.mute != 0;
    session_.hasVolume = session_.hasMute = true;
    const bool changed = before.volume != session_.volume || before.mute != session_.mute;
    if (changed) Tell([](AudioEvents& events) { events.VolumeChanged({}); });
    // Open may be waiting for this with its first stream.
    pa_threaded_mainloop_signal(loop_, 0);
}

std::vector<AudioDevice> PulseAudio::Devices(Dir direction) {
    std::vector<AudioDevice> devices;
    if (!loop_) return devices;
    const PulseLock lock(loop_);
    for (const Device& device : lists_.Of(direction).devices) devices.push_back(device.info);
    return devices;
}

std::string PulseAudio::DefaultId(Dir direction) {
    if (!loop_) return "";
    const PulseLock lock(loop_);
    return lists_.Of(direction).defaultId;
}

std::unique_ptr<PcmStream> PulseAudio::Open(Dir direction, const std::string& id, uint32_t rate) {
    // The rates are those that AudioBackend promises; anything else counts as a device that can't
    // be opened.
    if (!loop_ || id.empty() || rate < 8000 || rate > 48000) return nullptr;
    const PulseLock lock(loop_);
    if (!context_ || pa_context_get_state(context_) != PA_CONTEXT_READY) return nullptr;
    if (!Find(direction, id)) return nullptr;  // a server may take another one
    if (direction == Dir::Capture) {
        PulseConnection connection = ConnectForRecording();
        if (!connection) return nullptr;
        auto stream = std::make_unique<PulseCaptureStream>(*this, std::move(connection), id, rate);
        return stream->WaitUntilReady() ? std::move(stream) : nullptr;
    }
    auto stream = std::make_unique<PulseRenderStream>(*this, id, rate);
    if (!stream->WaitUntilReady()) return nullptr;
    // Listed only when it is ready: from now on ForEachPlaying sends it each volume and mute.
    playing_.push_back(stream.get());
    // Some servers forget what a stream was made with. It is still silent.
    if (session_.hasVolume) ChangeVolume({}, session_.volume.Raw());
    if (session_.hasMute) SendSessionMute();
    // While a part of the session is unknown, the values that the server gave this stream become
    // those of the session. Waiting for them lets GetVolume tell them right after Open.
    if (!session_.IsKnown()) {
        AskForSession(stream->Index());
        WaitUntil([this] { return session_.IsKnown() || !context_; });
    }
    return stream;
}

// The pointer goes into the lists, which TakeLists exchanges and OnState empties. It holds only
// under the lock, and not across a wait.
PulseAudio::Device* PulseAudio::Find(Dir direction, const std::string& id) {
    for (Device& device : lists_.Of(direction).devices) {
        if (device.info.id == id) return &device;
    }
    return nullptr;
}

const pa_channel_map* PulseAudio::FindChannels(const std::string& captureId) {
    const Device* const device = FindCapture(captureId);
    return device ? &device->channels : nullptr;
}

// Makes a second connection on the same loop, for one recording stream. The caller owns it; this
// one isn't renewed by RetryLater.
PulseConnection PulseAudio::ConnectForRecording() {
    PulseConnection connection(pa_context_new(pa_threaded_mainloop_get_api(loop_), nullptr));
    if (!connection) return nullptr;
    pa_context_set_state_callback(
        connection.get(),
        [](pa_context*, void* loop) {
            pa_threaded_mainloop_signal(static_cast<pa_threaded_mainloop*>(loop), 0);
        },
        loop_);
    const auto state = [&] { return pa_context_get_state(connection.get()); };
    if (pa_context_connect(connection.get(), nullptr, PA_CONTEXT_NOAUTOSPAWN, nullptr) < 0)
        return nullptr;
    // Ends when the connection is ready or has failed. It may also run out of time in between, so
    // the state is checked once more.
    WaitUntil([&] { return state() == PA_CONTEXT_READY || !PA_CONTEXT_IS_GOOD(state()); });
    return state() == PA_CONTEXT_READY ? std::move(connection) : nullptr;
}

bool PulseAudio::GetVolume(const VolumeTarget& target, uint16_t& volume, bool& mute) {
    if (!loop_) return false;
    const PulseLock lock(loop_);
    // The session answers from its own copy, also without a server or before anything has been
    // played.
    if (target.captureId.empty()) {
        volume = session_.volume.Get();
        mute = session_.mute;
        return true;
    }
    const Device* const device = FindCapture(target.captureId);
    if (!device) return false;
    volume = device->volume.Get();
    mute = device->mute;
    return true;
}

bool PulseAudio::SetVolume(const VolumeTarget& target, uint16_t volume) {
    if (!loop_) return false;
    const PulseLock lock(loop_);
    PulseVolume* present = &session_.volume;
    if (target.captureId.empty()) {
        // From now on this volume goes to each new stream in Open, and an old answer in
        // TakeSession no longer replaces it.
        session_.hasVolume = true;
    } else {
        Device* const device = FindCapture(target.captureId);
        if (!device) return false;
        present = &device->volume;
    }
    const uint16_t before = present->Get();
    present->Set(volume);
    ChangeVolume(target, present->Raw());
    // Told at once, without waiting for the server, and only if the value differs.
    if (before != volume) Tell([&](AudioEvents& events) { events.VolumeChanged(target); });
    return true;
}

void PulseAudio::ChangeVolume(const VolumeTarget& target, pa_volume_t volume) {
    VolumeRequest& request = RequestFor(target);
    // Only the latest volume is kept while answers are due, and OnVolumeSet sends it after the
    // last of them. A slider drawn from 10 over 30 to 50 may thus send just 10 and 50.
    request.volume = volume;
    request.changed = true;
    if (request.underway == 0) SendVolume(request);
}

PulseAudio::VolumeRequest& PulseAudio::RequestFor(const VolumeTarget& target) {
    for (VolumeRequest& request : volumeRequests_) {
        if (request.target.captureId == target.captureId) return request;
    }
    // The server's callbacks get the address of the entry, so entries have to stay in place when
    // others are added.
    return volumeRequests_.emplace_back(VolumeRequest{*this, target});
}

bool PulseAudio::IsBeingSet(const VolumeTarget& target) const {
    // A request counts until its answers are in and the time for settling is over.
    return std::ranges::any_of(volumeRequests_, [&](const VolumeRequest& request) {
        return (request.underway > 0 || request.settling) &&
               request.target.captureId == target.captureId;
    });
}

pa_operation* PulseAudio::VolumeRequest::Count(pa_operation* operation) {
    // Null means that nothing was sent. Counted all the same, it would never be answered, and the
    // target would seem busy until the connection ends.
    if (operation) ++underway;
    return operation;
}

void PulseAudio::SendVolume(VolumeRequest& request) {
    // Cleared before sending, so that a volume set from now on is noticed as a further one.
    request.changed = false;
    pa_cvolume levels;
    const std::string& captureId = request.target.captureId;
    if (captureId.empty()) {
        pa_cvolume_set(&levels, 1, request.volume);
        ForEachPlaying([&](uint32_t index) {
            return request.Count(
                pa_context_set_sink_input_volume(context_, index, &levels, OnVolumeSet, &request));
        });
    } else if (const Device* const device = FindCapture(captureId)) {
        levels = device->levels;  // the user's balance stays
        // The loudest channel gets the wanted volume and the others follow in proportion: 100 and
        // 50 scaled to 60 become 60 and 30.
        pa_cvolume_scale(&levels, request.volume);
        Forget(request.Count(pa_context_set_source_volume_by_name(context_, captureId.c_str(),
                                                                  &levels, OnVolumeSet, &request)));
    }
}

void PulseAudio::OnVolumeSet(pa_context*, int, void* context) {
    VolumeRequest& request = *static_cast<VolumeRequest*>(context);
    // Volume and mute share this count, and the session has one answer for each stream. Only the
    // last one decides whether to send again or to settle.
    if (--request.underway > 0) return;
    if (request.changed) return request.pulse.SendVolume(request);
    request.Settle();
}

void PulseAudio::VolumeRequest::Settle() {
    // A timer from an earlier request would end the wait too soon.
    StopSettling();
    const auto end = [](pa_mainloop_api*, pa_time_event*, const timeval*, void* context) {
        VolumeRequest& self = *static_cast<VolumeRequest*>(context);
        // Comes first: with `settling` still set, IsBeingSet would hold and the answers asked for
        // below would be ignored again.
        self.StopSettling();
        // If a new request is underway, `hasIgnored` must stay set for the Settle that follows it,
        // so the count is checked before the mark is cleared.
        if (self.underway > 0 || !std::exchange(self.hasIgnored, false)) return;
        if (self.target.captureId.empty())
            self.pulse.AskForSession(self.ignoredStream);
        else
            self.pulse.AskForLists();
    };
    settling = pa_context_rttime_new(pulse.context_, pa_rtclock_now() + kSettling, end, this);
}

void PulseAudio::VolumeRequest::StopSettling() {
    if (!settling) return;
    pa_threaded_mainloop_get_api(pulse.loop_)->time_free(std::exchange(settling, nullptr));
}

bool PulseAudio::SetMute(const VolumeTarget& target, bool mute) {
    if (!loop_) return false;
    const PulseLock lock(loop_);
    bool before;
    if (target.captureId.empty()) {
        before = std::exchange(session_.mute, mute);
        session_.hasMute = true;
        // Goes out at once to each stream, even while a volume is still on its way; only volumes
        // wait for each other.
        SendSessionMute();
    } else {
        Device* const device = FindCapture(target.captureId);
        if (!device) return false;
        before = std::exchange(device->mute, mute);
        // Counted together with the volume, so that TakeLists doesn't bring back the old mute
        // before the server has answered.
        VolumeRequest& request = RequestFor(target);
        Forget(request.Count(pa_context_set_source_mute_by_name(context_, target.captureId.c_str(),
                                                                mute, OnVolumeSet, &request)));
    }
    if (before != mute) Tell([&](AudioEvents& events) { events.VolumeChanged(target); });
    return true;
}

void PulseAudio::SendSessionMute() {
    VolumeRequest& request = RequestFor({});
    ForEachPlaying([&](uint32_t index) {
        return request.Count(
            pa_context_set_sink_input_mute(context_, index, session_.mute, OnVolumeSet, &request));
    });
}

// A stream of a lost connection has no index: its old one may be somebody else's by now.
void PulseAudio::ForEachPlaying(const std::function<pa_operation*(uint32_t)>& what) {
    for (const PulseRenderStream* const stream : playing_) {
        if (stream->Index() != PA_INVALID_INDEX) Forget(what(stream->Index()));
    }
}

void PulseAudio::RedirectCapture(const std::string& monitor) {
    if (!loop_) return;
    const PulseLock lock(loop_);
    // Remembered even while nothing records. The same monitor once more moves nothing.
    if (std::exchange(monitor_, monitor) == monitor) return;
    for (const PulseCaptureStream* const stream : recording_) {
        if (stream->Index() == PA_INVALID_INDEX) continue;
        // An empty monitor sends each stream back to its own device.
        const std::string& source = monitor.empty() ? stream->Device() : monitor;
        // The index counts for the whole server, so this connection can move a stream that belongs
        // to another one.
        Forget(pa_context_move_source_output_by_name(context_, stream->Index(), source.c_str(),
                                                     nullptr, nullptr));
    }
}

void PulseAudio::Subscribe(AudioEvents& events) {
    if (!loop_) return;
    const PulseLock lock(loop_);
    events_.push_back(&events);
}

void PulseAudio::Unsubscribe(AudioEvents& events) {
    if (!loop_) return;
    const PulseLock lock(loop_);
    // Tell runs under the same lock, so none of its calls is still going on in another thread when
    // this returns.
    std::erase(events_, &events);
}

void PulseAudio::Tell(const std::function<void(AudioEvents&)>& what) {
    // A subscriber must not subscribe or unsubscribe from within the call, as that would change
    // the list during the loop.
    for (AudioEvents* const events : events_) what(*events);
}

// Call it with the lock held, but not on the loop's thread, which would wait for itself. Waiting
// gives up the lock, so the lists and `context_` may be others afterwards.
bool PulseAudio::WaitUntil(const std::function<bool()>& condition) {
    const pa_usec_t deadline = pa_rtclock_now() + kPatience;
    pa_mainloop_api* const api = pa_threaded_mainloop_get_api(loop_);
    timeval when;
    pa_timeval_add(pa_gettimeofday(&when), kPatience);
    // The wait itself has no time limit; this timer wakes it up when the patience has run out.
    pa_time_event* const alarm = api->time_new(
        api, &when,
        [](pa_mainloop_api*, pa_time_event*, const timeval*, void* loop) {
            pa_threaded_mainloop_signal(static_cast<pa_threaded_mainloop*>(loop), 0);
        },
        loop_);
    while (!condition() && pa_rtclock_now() < deadline) pa_threaded_mainloop_wait(loop_);
    api->time_free(alarm);
    // Asked anew, so that a condition fulfilled just at the end still counts.
    return condition();
}
