#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

enum class Dir { Capture, Render };

struct AudioDevice {
    std::string id;    // stays the same while the device exists
    std::string name;  // UTF-8, at most 255 bytes, unique in its list
    std::string path;  // how it is attached: "\\?\usb#vid_046d&pid_0a44#...", may be empty
    uint32_t formFactor = 10;
    uint32_t nativeRate = 48000;
    std::string card = {};     // the sound card whose mixer it has, see CardMixer; often empty
    std::string monitor = {};  // of a speaker: what hears it, for RedirectCapture; may be empty
    bool isStandIn = false;    // the sound server's own, while there is no other
};

// What AudioDevice::formFactor may say.
enum FormFactor : uint32_t {
    kFormLine = 2,
    kFormMicrophone = 4,
    kFormHeadset = 5,
    kFormUnknown = 10,
};

// A piece of 16-bit mono sound on its way to or from a device. It belongs to the device from Queue
// until `done`.
struct PcmBlock {
    int16_t* data = nullptr;
    uint32_t samples = 0;
    std::atomic<uint32_t> recorded{0};  // capture only; stored before `done`
    std::atomic<bool> done{false};      // filled, or heard to its last sample
    PcmBlock* next = nullptr;           // the device's own
    uint64_t end = 0;                   // the device's own
};

// One open device. It is silent until Start. One thread at a time, none of its calls waits for
// sound, and Queue and Position never allocate.
class PcmStream {
public:
    virtual ~PcmStream() = default;

    virtual bool Start() = 0;

    // Every queued block comes back done, with what was recorded until now.
    virtual void Stop() = 0;

    // False when the device is gone.
    virtual bool Queue(PcmBlock& block) = 0;

    // Samples heard or recorded, modulo 2^32: of queued blocks only, never more than were queued,
    // never going back. A device's latency above some 20 ms is left out, or a writer that keeps a
    // fixed lead would starve it.
    virtual bool Position(uint32_t& samples) = 0;

    // Where its sound is now. Lost once the device has been away, also when it is back or the sound
    // goes on elsewhere; Moved when the user has taken it to another device. Some servers take it
    // along to a new default device themselves: `selected`, the device that it should have, is no
    // place that a user chose.
    enum class Place { Own, Moved, Lost };
    virtual Place GetPlace(const std::string& selected) = 0;

    // The latency that the last Position left out.
    virtual uint32_t ExcessLatencyMs() = 0;
};

// Whose volume: one capture device's, or that of all that this process plays.
struct VolumeTarget {
    std::string captureId;  // empty: what this process plays
};

// Called under the back end's lock, by its own thread or by whoever set a volume: post a message
// and return.
class AudioEvents {
public:
    virtual ~AudioEvents() = default;
    virtual void DeviceListChanged() = 0;
    virtual void DefaultDeviceChanged() = 0;
    virtual void VolumeChanged(const VolumeTarget& target) = 0;  // or mute
};

// A sound system. Any thread; its streams must go before it does.
class AudioBackend {
public:
    virtual ~AudioBackend() = default;

    virtual std::vector<AudioDevice> Devices(Dir direction) = 0;
    virtual std::string DefaultId(Dir direction) = 0;  // empty when there is none

    // Null when the device can't be opened. Rates from 8000 to 48000 Hz.
    virtual std::unique_ptr<PcmStream> Open(Dir direction, const std::string& id,
                                            uint32_t rate) = 0;

    // False when the target doesn't exist. 65535 is full volume and changes no sample.
    virtual bool GetVolume(const VolumeTarget& target, uint16_t& volume, bool& mute) = 0;
    virtual bool SetVolume(const VolumeTarget& target, uint16_t volume) = 0;
    virtual bool SetMute(const VolumeTarget& target, bool mute) = 0;

    // All that this process records comes from this AudioDevice::monitor until it is called with
    // "".
    virtual void RedirectCapture(const std::string& /*monitor*/) {}

    // After Unsubscribe returns, `events` is not called again.
    virtual void Subscribe(AudioEvents& events) = 0;
    virtual void Unsubscribe(AudioEvents& events) = 0;

    // Whether two processes must keep off one microphone (see DeviceLock).
    virtual bool LocksInputs() const { return true; }
};

// The back end that the environment asks for: ZEL_AUDIO=virtual, ZEL_VIRTUAL_MIC,
// ZEL_VIRTUAL_SPEAKER or ZEL_VIRTUAL_ECHO take the virtual one, else it is the sound server. Never
// null; without a sound server it has no devices until one comes.
std::shared_ptr<AudioBackend> OpenAudioBackend();

// ZEL_MIXER=card: volumes and recording sources are those of the sound card's own mixer.
bool WantsCardMixer();
