#include "audiodev/wave_out_mixer.h"

#include <cstdlib>

#include "audiodev/mixer_labels.h"

tWaveOutMixer::tWaveOutMixer(tLog* log, tMessageHub* hub, tWaveDeviceEnum& devices)
    : device_(log, hub, devices, kDeviceNoOutput),
      master_(log),
      wave_(log),
      microphone_(log),
      lineIn_(log) {
    Open();
}

int32_t tWaveOutMixer::Open() {
    const tLockGuard guard(lock_);
    for (tMixerLine* const line : {&master_, &wave_, &microphone_, &lineIn_}) line->Reset();
    const int32_t result = device_.Open();
    if (!device_.Card()) return result;
    CardMixer& card = *device_.Card();
    for (const char* const name : {"Master", "Speaker", "Headphone", "Headset"}) {
        if (master_.Open(card, kSpeakersLine, std::string(name) + " Playback")) break;
    }
    // USB devices name their one volume after what they are.
    if (!wave_.Open(card, kWaveLine, "PCM Playback") && !master_.volume.IsPresent())
        master_.Open(card, kSpeakersLine, FindCardLine(card, RecordingLine::Other, "Playback"));
    microphone_.Open(card, kMicrophoneLine,
                     FindCardLine(card, RecordingLine::Microphone, "Playback"));
    lineIn_.Open(card, kLineInLine, FindCardLine(card, RecordingLine::LineIn, "Playback"));
    return kDeviceOk;
}

uint32_t tWaveOutMixer::GetHandle() const {
    const tLockGuard guard(lock_);
    return device_.GetHandle();
}

bool tWaveOutMixer::HasVolumeControl() const {
    const tLockGuard guard(lock_);
    return wave_.volume.IsPresent() || master_.volume.IsPresent();
}

int32_t tWaveOutMixer::GetVolume(uint16_t& volume) const {
    const tLockGuard guard(lock_);
    uint32_t value;
    const int32_t result = (wave_.volume.IsPresent() ? wave_ : master_).volume.Get(value);
    volume = uint16_t(value);
    return result;
}

int32_t tWaveOutMixer::SetVolume(uint32_t volume) {
    const tLockGuard guard(lock_);
    volume &= 0xFFFF;
    if (wave_.volume.IsPresent()) {
        const int32_t result = wave_.volume.Set(volume);
        if (result || !master_.volume.IsPresent()) return result;
    }
    return master_.volume.Set(volume);
}

int32_t tWaveOutMixer::GetMute(bool& mute) const {
    const tLockGuard guard(lock_);
    uint32_t master, wave;
    const int32_t masterResult = master_.mute.Get(master);
    const int32_t waveResult = wave_.mute.Get(wave);
    mute = master || wave;
    return master_.mute.IsPresent() ? masterResult : waveResult;
}

int32_t tWaveOutMixer::SetMute(bool mute) {
    const tLockGuard guard(lock_);
    if (master_.mute.IsPresent()) {
        const int32_t result = master_.mute.Set(mute);
        if (mute || result || !wave_.mute.IsPresent()) return result;
    }
    return wave_.mute.Set(mute);
}

void tWaveOutMixer::LevelVolumes(uint16_t known) {
    const tLockGuard guard(lock_);
    uint32_t master, wave;
    if (master_.volume.Get(master) || wave_.volume.Get(wave)) return;
    // With steps of different size they can't be quite equal.
    if (master_.volume.Round(wave) == master || wave_.volume.Round(master) == wave) return;
    const auto moved = [known](const tMixerLine& line, uint32_t volume) {
        return std::abs(int(volume) - int(line.volume.Round(known)));
    };
    SetVolume(moved(master_, master) > moved(wave_, wave) ? master : wave);
}

tOutputMixer::Change tWaveOutMixer::OnControlChange(uint32_t control, uint32_t& value) {
    const tLockGuard guard(lock_);
    for (tMixerLine* const line : {&wave_, &master_}) {
        if (line->mute.CheckChanged(control, value)) return Change::Mute;
        if (line->volume.CheckChanged(control, value)) return Change::Volume;
    }
    return Change::None;
}

tMixerLine* tWaveOutMixer::GetPlaybackLine(RecordingLine line) {
    return line == RecordingLine::Microphone ? &microphone_
           : line == RecordingLine::LineIn   ? &lineIn_
                                             : nullptr;
}
