#pragma once

#include <pulse/pulseaudio.h>

#include <functional>
#include <list>
#include <map>

#include "platform/audio/audio.h"
#include "platform/audio/pulse_support.h"

class PulseStream;
class PulseRenderStream;
class PulseCaptureStream;

// The devices of a PulseAudio server, or of whatever speaks its protocol. It works from lists that
// the server's messages keep up to date, so that only opening a device waits for the server, and
// that for 2 s at most. When the server goes, all streams fail; it is looked for twice a second.
class PulseAudio final : public AudioBackend {
public:
    PulseAudio();
    ~PulseAudio() override;

    std::vector<AudioDevice> Devices(Dir direction) override;
    std::string DefaultId(Dir direction) override;
    std::unique_ptr<PcmStream> Open(Dir direction, const std::string& id, uint32_t rate) override;
    bool GetVolume(const VolumeTarget& target, uint16_t& volume, bool& mute) override;
    bool SetVolume(const VolumeTarget& target, uint16_t volume) override;
    bool SetMute(const VolumeTarget& target, bool mute) override;
    void RedirectCapture(const std::string& monitor) override;
    void Subscribe(AudioEvents& events) override;
    void Unsubscribe(AudioEvents& events) override;

private:
    friend class PulseStream;
    friend class PulseRenderStream;
    friend class PulseCaptureStream;

    struct Device {
        AudioDevice info;
        pa_channel_map channels{};
        pa_cvolume levels{};  // their balance
        PulseVolume volume;
        bool mute = false;
    };
    struct Side {
        std::vector<Device> devices;
        std::string defaultId;
    };
    // The device that has a name, or had it last. So each keeps its own when an equal one goes.
    using Names = std::map<std::string, std::string>;
    struct Lists {
        Side sides[2];
        Side& Of(Dir direction) { return sides[direction == Dir::Render]; }
    };
    // Of all streams that this process plays; each new one gets it.
    struct Session {
        bool hasVolume = false;  // else the next stream takes over what the server remembers
        bool hasMute = false;    // so too
        PulseVolume volume;
        bool mute = false;

        bool IsKnown() const { return hasVolume && hasMute; }
    };

    // A volume or mute on its way to the server. While an old one is underway only the newest
    // volume waits: a client's slider can be faster than the server.
    struct VolumeRequest {
        PulseAudio& pulse;
        const VolumeTarget target;
        pa_volume_t volume = 0;
        uint32_t underway = 0;              // operations
        bool changed = false;               // since they were sent
        pa_time_event* settling = nullptr;  // some servers say that it's done a little too early
        bool hasIgnored = false;            // see IsBeingSet
        uint32_t ignoredStream = PA_INVALID_INDEX;

        ~VolumeRequest() { StopSettling(); }
        pa_operation* Count(pa_operation* operation);
        void Settle();
        void StopSettling();
    };

    // On the main loop's thread, or under its lock.
    void Connect();
    void Disconnect();
    void OnState();
    void OnChange(uint32_t what, uint32_t index);
    void AskForLists();
    void TakeLists();
    void AskForSession(uint32_t streamIndex);
    void TakeSession(const pa_sink_input_info& info);
    void RetryLater();
    VolumeRequest& RequestFor(const VolumeTarget& target);
    // Whatever the server says of it meanwhile may be older than what was set: it is asked again
    // afterwards.
    bool IsBeingSet(const VolumeTarget& target) const;
    void ChangeVolume(const VolumeTarget& target, pa_volume_t volume);
    void SendVolume(VolumeRequest& request);
    void SendSessionMute();
    static void OnVolumeSet(pa_context*, int success, void* request);
    void ForEachPlaying(const std::function<pa_operation*(uint32_t)>& what);
    Device* Find(Dir direction, const std::string& id);
    Device* FindCapture(const std::string& id) { return Find(Dir::Capture, id); }
    const pa_channel_map* FindChannels(const std::string& captureId);  // null when it has gone
    PulseConnection ConnectForRecording();
    void Tell(const std::function<void(AudioEvents&)>& what);
    bool WaitUntil(const std::function<bool()>& condition);

    template <class Info>
    static Device MakeDevice(const Info& info);
    static void NumberEqualNames(std::vector<Device>& devices, Names& names);

    pa_threaded_mainloop* const loop_;
    pa_context* context_ = nullptr;
    pa_time_event* retry_ = nullptr;
    Lists lists_;
    Lists coming_;  // what the server is telling us now
    Names names_[2];
    bool isPipeWire_ = false;
    bool asking_ = false;
    bool askAgain_ = false;
    bool hasLists_ = false;
    Session session_;
    std::list<VolumeRequest> volumeRequests_;  // one for each target ever set
    std::vector<PulseRenderStream*> playing_;
    std::vector<PulseCaptureStream*> recording_;
    std::string monitor_;  // what they record instead of their devices
    std::vector<AudioEvents*> events_;
};
