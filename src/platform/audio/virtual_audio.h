#pragma once

#include <functional>
#include <map>
#include <span>

#include "platform/audio/audio.h"
#include "platform/clock.h"
#include "platform/lock.h"

struct VirtualAudioSettings {
    static constexpr uint32_t kMaxEchoMs = 2000;
    static constexpr int32_t kMostPpm = 10'000;

    std::string microphoneFile;  // heard once, from the first start of the capture on
    std::string speakerFile;     // begun anew by the first opening, then appended to
    float echoGain = 0;          // of the speaker in the microphone
    uint32_t echoMs = 0;
    // How much faster than the machine's clock the devices run, up to kMostPpm; negative:
    // slower.
    int32_t microphonePpm = 0;
    int32_t speakerPpm = 0;

    bool operator==(const VirtualAudioSettings&) const = default;
};

// A microphone and a speaker without hardware: for servers, demonstrations and tests. It has no
// thread of its own: each call lets the devices catch up with the clock, in steps of 1 ms.
class VirtualAudio final : public AudioBackend {
public:
    static constexpr uint32_t kRate = 48000;
    // What the microphone hears next and what the speaker played, 1 ms of kRate at a time. They run
    // under the back end's lock.
    using Microphone = std::function<void(std::span<int16_t>)>;
    using Speaker = std::function<void(std::span<const int16_t>)>;

    explicit VirtualAudio(VirtualAudioSettings settings = {}, const Clock& clock = Clock::System());
    ~VirtualAudio() override;

    std::vector<AudioDevice> Devices(Dir direction) override;
    std::string DefaultId(Dir direction) override;
    std::unique_ptr<PcmStream> Open(Dir direction, const std::string& id, uint32_t rate) override;
    bool GetVolume(const VolumeTarget& target, uint16_t& volume, bool& mute) override;
    bool SetVolume(const VolumeTarget& target, uint16_t volume) override;
    bool SetMute(const VolumeTarget& target, bool mute) override;
    void Subscribe(AudioEvents& events) override;
    void Unsubscribe(AudioEvents& events) override;
    bool LocksInputs() const override { return false; }

    // What a test does to the devices while they run.
    void SetMicrophone(Microphone microphone);
    void SetSpeaker(Speaker speaker);
    // The first becomes the default.
    void SetDevices(Dir direction, std::vector<AudioDevice> devices);
    void SetDefault(Dir direction, const std::string& id);
    void FailOpening(Dir direction, bool fail);
    void FailStreams(Dir direction, bool fail);  // reading, writing and positions
    void SetLatency(uint32_t ms);                // of speakers opened from now on, below 500

private:
    class Stream;
    class RenderStream;
    class CaptureStream;
    struct Volume {
        uint16_t level = 65535;
        bool mute = false;
        int16_t Apply(int16_t sample) const;
    };
    struct Side {
        std::vector<AudioDevice> devices;
        std::string defaultId;
        bool failOpening = false;
        bool failStreams = false;
        std::vector<Stream*> streams;
        uint32_t running = 0;
    };

    Side& Of(Dir direction) { return sides_[direction == Dir::Render]; }
    bool IsRunning() const { return sides_[0].running || sides_[1].running; }
    Volume* FindVolume(const VolumeTarget& target);
    bool OpenFiles(Dir direction);
    void CatchUp();
    void Step();
    void PlayStep(std::span<int16_t> out);
    void AddEcho(std::span<int16_t> sound) const;
    void Tell(const std::function<void(AudioEvents&)>& what);

    const VirtualAudioSettings settings_;
    const Clock& clock_;
    mutable tLock lock_{LockRank::SoundSystem, "virtual audio"};
    Side sides_[2];
    std::map<std::string, Volume> volumes_;
    std::vector<AudioEvents*> events_;
    Microphone microphone_;
    Speaker speaker_;
    uint32_t latencyMs_ = 0;
    uint32_t now_;
    uint64_t played_ = 0;        // samples that went through the room
    std::vector<int16_t> room_;  // the last of them, for the echo
};
