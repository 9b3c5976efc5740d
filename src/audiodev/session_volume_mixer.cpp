/*
 * Reports a control's change only when the value read back differs from the one last known, so
 * repeated notices yield None. A failed read, a nonzero result, leaves the known value alone.
 */
#include "audiodev/session_volume_mixer.h"

#include <utility>

tOutputMixer::Change tSessionVolumeMixer::OnControlChange(uint32_t control, uint32_t& value) {
    const tLockGuard guard(lock_);
    uint16_t volume;
    bool mute;
    if (control == kVolumeControl && !GetVolume(volume) &&
        std::exchange(knownVolume_, volume) != volume) {
        value = volume;
        return Change::Volume;
    }
    if (control == kMuteControl && !GetMute(mute) && std::exchange(knownMute_, mute) != mute) {
        value = mute;
        return Change::Mute;
    }
    return Change::None;
}
