#pragma once

#include <cstdint>

#include "audiodev/mixer_ctrl.h"

enum class RecordingLine : uint32_t { Other = 0, Microphone = 1, LineIn = 2 };

// The volume of the selected device of one direction: that of the sound system, or that of the
// sound card's own mixer. Volumes go from 0 to 65535. Any thread.
class tAudioMixer {
public:
    virtual ~tAudioMixer() = default;

    // Again after each selection of a device.
    virtual int32_t Open() = 0;

    // What change messages call it; 0 while there is no device.
    virtual uint32_t GetHandle() const = 0;

    virtual bool HasVolumeControl() const = 0;
    virtual int32_t GetVolume(uint16_t& volume) const = 0;
    virtual int32_t SetVolume(uint32_t volume) = 0;  // the low 16 bits
    virtual int32_t GetMute(bool& mute) const = 0;
    virtual int32_t SetMute(bool mute) = 0;
};

// The device that records, with the sources that it can choose from. An index names a source, -1
// none.
class tInputMixer : public tAudioMixer {
public:
    // The new volume, when that is what changed.
    virtual bool OnControlChange(uint32_t control, uint16_t& volume) = 0;

    virtual int32_t GetLineIndex(RecordingLine line) const = 0;
    virtual int32_t GetStereoMixIndex() const = 0;
    // Whether the stereo mix also holds what tOutputMixer::GetPlaybackLine lets through.
    virtual bool MixesPlaybackLines() const { return false; }
    virtual RecordingLine GetLineType(int32_t index) const = 0;

    virtual bool SelectSource(int32_t index) = 0;
    virtual int32_t GetSelectedSource() const = 0;

    // The volume is that of the selected source: follows the user to another one.
    virtual void RefreshSelectedSource() = 0;
};

// The device that plays.
class tOutputMixer : public tAudioMixer {
public:
    enum class Change { None, Volume, Mute };

    // What is different since the last call that told so. `value` is the new one.
    virtual Change OnControlChange(uint32_t control, uint32_t& value) = 0;

    // A card may have two volumes in a row, of which the user moves one: the other follows. `known`
    // is what both had before.
    virtual void LevelVolumes(uint16_t /*known*/) {}

    // How a recording line is heard in the speaker directly, without the engine.
    virtual tMixerLine* GetPlaybackLine(RecordingLine) { return nullptr; }
};
