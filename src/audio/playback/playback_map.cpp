/*
 * Sends a sound one of three ways: tones and ringing go to the playback thread with a device of
 * their own, the rest is registered with the mixer and kept in mixed_. Handles count up from 1
 * over all three, so 0 can mean failure or all sounds. The map's own thread sleeps on wake_, which
 * ended sounds and the mixer's notices set. It then removes ended records and starts or stops the
 * devices through control_. Of the handles and maps here, lock_ guards only mixed_.
 */
#include "audio/playback/playback_map.h"

#include "audio/playback/tone_sequence.h"
#include "base/rate_codes.h"

namespace {

constexpr int32_t kErrorParameter = -2;
constexpr int32_t kErrorFile = -20;

// The next sound may follow at once; opening the devices takes longer.
constexpr uint32_t kStopDelayMs = 150;

}  // namespace

tPlaybackMap::tPlaybackMap(tLog& log, tDeviceControl& control, tExtendedIOImpl& mixer,
                           AudioBackend& backend)
    : tThread("zel playback", LockRank::AudioControl),
      log_(log),
      control_(control),
      mixer_(mixer),
      backend_(backend),
      ringingDevice_(backend, Dir::Render),
      toneDevice_(backend, Dir::Render) {}

uint32_t tPlaybackMap::PlaySnd(const std::string& file, bool repeat, bool rawPcm, const tHow& how) {
    const tLogScope scope(
        &log_, kLogWarnings,
        "tiPlaySndControl::PlaySnd(FileName=%s; IsRepeatedly=%d; bRawPcm=%d; Freq=%u)",
        file.c_str(), repeat, rawPcm, how.rate);
    tZelPlayer description{};
    description.mask = ZEL_PLAYER_SOURCE | ZEL_PLAYER_FILE | ZEL_PLAYER_LOOP | ZEL_PLAYER_RATE;
    description.source = rawPcm ? ZEL_STREAM_FILE : ZEL_STREAM_CODED_FILE;
    description.file_name = file.c_str();
    description.loop = repeat;
    description.rate = how.rate;
    uint32_t error = ZEL_OK;
    auto source = tAudioStreamSource::Create(description, error);
    if (source) return PlaySnd(std::move(source), how);
    log_.SetError(error == ZEL_NO_FILE ? kErrorFile : kErrorParameter);
    return 0;
}

uint32_t tPlaybackMap::PlaySnd(std::unique_ptr<tAudioStreamSource> source, const tHow& how) {
    const tLogScope scope(&log_, kLogWarnings,
                          "tiPlaySndControl::PlaySnd(;; bRingingDevice=%d; Freq=%u; Gain=%f)",
                          how.ringing, how.rate, static_cast<double>(how.gain));
    const uint32_t hz = GetSampleRateHz(how.rate);
    // Clears the last error too, so a null source with a good rate returns 0 without an error.
    log_.SetError(hz ? 0 : kErrorParameter);
    if (!source || !hz) return 0;
    auto reader = tSoundStreamReader::Create(std::move(source));
    if (!reader->IsReady()) return 0;

    const uint32_t handle = ++lastHandle_;
    if (!reader->IsSound()) {
        // One sequence of tones at a time: the new handle is noted and the old player ends. At
        // first that is handle 0, which no player has.
        ringing_.Stop(std::exchange(tones_, handle));
        auto tones = std::make_shared<tToneSequence>(std::move(reader));
        auto player = std::make_unique<tWaveOutPlayer>(
            OpenDevice(toneDevice_, tToneSequence::kRate),
            [tones](std::span<int16_t> out) { return tones->Read(out); });
        return ringing_.Play(handle, std::move(player)) ? handle : 0;
    }
    if (how.ringing) {
        const std::shared_ptr<tSoundStreamReader> sound = std::move(reader);
        auto player = std::make_unique<tWaveOutPlayer>(
            OpenDevice(ringingDevice_, hz),
            [sound](std::span<int16_t> out) { return sound->Read(out); });
        return ringing_.Play(handle, std::move(player)) ? handle : 0;
    }
    auto record = std::make_unique<tPlaybackRecord>(std::move(reader), how.rate, wake_);
    // Held until the record is in the map: otherwise the thread could wake at the sound's end,
    // find nothing to remove, and leave the dead record there until the next wake.
    const tLockGuard guard(lock_);  // a very short sound may be over at once
    if (!record->Register(mixer_)) return 0;
    mixed_[handle] = std::move(record);
    return handle;
}

std::unique_ptr<PcmStream> tPlaybackMap::OpenDevice(tWaveDeviceEnum& device, uint32_t hz) {
    const auto found = device.GetDeviceOrDefault();
    return found ? backend_.Open(Dir::Render, found->id, hz) : nullptr;
}

bool tPlaybackMap::IsPlaying(uint32_t handle) {
    const tLockGuard guard(lock_);
    // An ended sound still counts until the thread has removed it.
    return handle ? mixed_.contains(handle) : !mixed_.empty();
}

void tPlaybackMap::BreakSnd(uint32_t handle) {
    const tLogScope scope(&log_, kLogWarnings, "tiPlaySndControl::BreakSnd(PlayHandle=%u)", handle);
    log_.SetError(0);
    // A handle is in ringing_ or in mixed_, not in both, so it is erased from each without a look.
    if (handle == 0)
        ringing_.StopAllBut(tones_);
    else
        ringing_.Stop(handle);
    const tLockGuard guard(lock_);
    if (handle == 0)
        mixed_.clear();
    else
        mixed_.erase(handle);
}

void tPlaybackMap::RemoveEnded() {
    const tLockGuard guard(lock_);
    std::erase_if(mixed_, [](auto& entry) { return !entry.second->IsActive(); });
}

void tPlaybackMap::OnLastEndpointGone() {
    // Set before the wake, so that the woken thread sees it.
    lastEndpointGone_ = true;
    wake_.Set();
}

void tPlaybackMap::ThreadProc() {
    const tLogScope scope(&log_, kLogWarnings, "tPlaybackMap::ThreadProc()");
    constexpr int kStop = 1;
    constexpr int kTimeOut = 0;
    bool playing = false;
    bool stopWaits = false;
    for (;;) {
        RemoveEnded();
        const bool wanted = mixer_.HasPlayers();
        const bool idle = lastEndpointGone_.exchange(false);
        // Runs the devices when the first player comes, and again when the last endpoint was
        // reported gone but there are players now.
        if (wanted && (!playing || idle)) control_.RunForPlayback();
        // When the last player goes, the stop waits 150 ms. A new player in that time calls it
        // off, and another wake starts the time anew. The time-out clears it, so StopAfterPlayback
        // isn't repeated.
        stopWaits = !wanted && (playing || idle || stopWaits);
        playing = wanted;

        const int woken =
            WaitAny({&StopEvent(), &wake_}, stopWaits ? kStopDelayMs : Event::kForever);
        if (woken == kStop) break;
        if (woken == kTimeOut && stopWaits) {
            stopWaits = false;
            control_.StopAfterPlayback();
        }
    }
    if (playing) control_.StopAfterPlayback();
}
