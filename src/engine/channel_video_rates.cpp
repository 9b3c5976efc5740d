// Pictures in the hands of rate control.
#include <algorithm>
#include <utility>

#include "engine/channel_video.h"
#include "engine/media_engine.h"
#include "video/send/encoder_rate_mode.h"
#include "video/video_codec_manager.h"

namespace {

// The one profile that SetARSParams accepts when rate control is switched on.
constexpr uint32_t kVideoProfile = 3;

}  // namespace

// Creates rateControl_, which the other methods use without a check, so it must run before them.
// The ranges are told before the start rate, and switching on comes last.
void tChannelVideo::RegisterStream() {
    const tLockGuard session(session_.GetLock());
    const uint32_t now = Clock::System().TickMs();
    rateControl_ = std::make_unique<tArsStreamBinding>(
        now, *this, engine_.AdaptedVideos(), &log_,
        std::make_unique<tArsStreamProfile>(VideoCodecTakesSize));
    TellRateRanges(now);
    rateControl_->SetRate(now, ars_.start_rate);
    rateControl_->SetAnalysisEnabled(ars_.automatic_fec != 0);
    rateControl_->SetOn(ars_.enable != 0);
}

// The caller holds the session's lock. Reads ars_ and chosenFrameRate_ afresh, so it is repeated
// whenever either may have changed.
void tChannelVideo::TellRateRanges(uint32_t now) {
    rateControl_->SetScalingEnabled(ars_.profile_mode != 0);
    rateControl_->SetFrameRateRange(now, ars_.minimum_frame_rate, ars_.maximum_frame_rate);
    rateControl_->SetRateRange(now, ars_.maximum_rate, ars_.minimum_rate);
    rateControl_->SetGoodPoint(now, ars_.start_rate, chosenFrameRate_);
}

uint32_t tChannelVideo::GetARSParams(tZelVideoArs& params) {
    const tLockGuard guard(channel_.GetLock());
    params = ars_;
    return ZEL_OK;
}

// The profile is checked only when switching on; a client that switches off may leave it at
// anything.
uint32_t tChannelVideo::SetARSParams(const tZelVideoArs& params) {
    const tLogScope scope(&log_, kLogFull,
                          "%s: tMediaChannel::SetARSParams(video:enable=%s, profile=%u, "
                          "autofec=%s, bitrates=%u,%u,%u, framerates=%f,%f)",
                          channel_.GetName(), params.enable ? "true" : "false", params.profile,
                          params.automatic_fec ? "true" : "false", params.start_rate,
                          params.minimum_rate, params.maximum_rate,
                          double{params.minimum_frame_rate}, double{params.maximum_frame_rate});
    if (params.enable && params.profile != kVideoProfile) return ZEL_BAD_VALUE;
    // Refreshed before rate control hears of the new settings, since GetCaptureRates answers from
    // this copy and not from the camera.
    captureRates_ = engine_.GetVideo().GetCaptureRates();
    TakeARSParams(params);
    // Both locks that TakeARSParams held are released by now, so the camera is not set under them.
    ApplyCaptureRate();
    return ZEL_OK;
}

void tChannelVideo::TakeARSParams(const tZelVideoArs& params) {
    const tLockGuard guard(channel_.GetLock());
    const bool on = params.enable != 0, wasOn = ars_.enable != 0;

    const tZelVideoArs old = std::exchange(ars_, params);
    // Whatever was given while off, the profile reads back as 3.
    ars_.profile = kVideoProfile;
    const tLockGuard session(session_.GetLock());
    const uint32_t now = Clock::System().TickMs();
    // First: only a rate that adapts is brought within its limits.
    if (wasOn != on) rateControl_->SetOn(on);
    TellRateRanges(now);
    // With only the limits changed, the rate that has been reached stays; setting it each time
    // would throw it back to the start. From start 500 and adapted 900, a new maximum alone keeps
    // 900, if that is within the limits.
    if (wasOn != on || old.start_rate != ars_.start_rate) {
        rateControl_->SetRate(now, ars_.start_rate);
    }
    rateControl_->SetAnalysisEnabled(on && ars_.automatic_fec);
}

// A picture then doesn't leave as one burst, which would fill the line's queue.
void tChannelVideo::OnVideoRateControl(bool on) {
    channel_.GetQueue().SetDelayedSending(on);
    tArsVideoMode present;  // perhaps the client's: rate control only tells what it changes
    GetVideoMode(present);
    channel_.GetQueue().SetMeantRate(GetPacedRate(present));
    // With rate control off the session is told 0 instead of the encoder's present rate.
    session_.SetAdaptedRate(on ? present.bitrate : 0);
}

// Copies as many as fit and returns that number: five known rates and room for three give the
// first three. The rest of a longer span isn't touched.
uint32_t tChannelVideo::GetCaptureRates(std::span<float> rates) {
    const size_t count = std::min(rates.size(), captureRates_.size());
    std::copy_n(captureRates_.begin(), count, rates.begin());
    return static_cast<uint32_t>(count);
}

void tChannelVideo::OnCameraOpened() {
    hadCamera_ = true;
    captureRates_ = engine_.GetVideo().GetCaptureRates();
    {
        // The inner block ends this lock before ApplyCaptureRate calls the video engine.
        const tLockGuard session(session_.GetLock());
        rateControl_->ChooseCaptureRate();
    }
    ApplyCaptureRate();
}

// A wanted rate goes first and is kept when the camera refuses it, so the next call tries again.
// Otherwise the camera may only be sped up, and only for a started channel that has it
// exclusively.
void tChannelVideo::ApplyCaptureRate() {
    tEngineVideo& video = engine_.GetVideo();
    // 0 stands for no exclusive owner, which also ends the second part of the method early.
    const uint32_t owner = exclusive_ && channel_.IsStarted() ? handle_ : 0;
    if (wantedCaptureRate_) {
        if (video.SetCaptureFrameRate(*wantedCaptureRate_, owner) == ZEL_OK)
            wantedCaptureRate_.reset();
        return;
    }
    // A channel that has the camera to itself gets all the pictures that its encoder takes.
    float present = 0;
    if (owner == 0 || video.GetCaptureFrameRate(present) != ZEL_OK) return;
    const auto rate = encoder_->GetParams().codec.frameRate.value_or(tVideoCodecParams::Rate{});
    const float coded = static_cast<float>(rate.numerator) / static_cast<float>(rate.denominator);
    // Never slows the camera down: it already delivers enough.
    if (coded <= present) return;
    float enough = 0;
    // The last match wins, which is the slowest rate that still suffices. For 20 coded and 30, 25,
    // 15 offered, enough becomes 30, then 25, and 15 is passed over. If none suffices it stays 0
    // and the camera is left alone.
    for (const float offered : video.GetCaptureRates()) {  // fastest first
        if (offered >= coded) enough = offered;
    }
    if (enough > 0) video.SetCaptureFrameRate(enough, owner);
}

void tChannelVideo::ForgetLosses() {
    if (!ars_.enable) return;
    const tLockGuard session(session_.GetLock());
    rateControl_->NoteInterruption(Clock::System().TickMs());
    rateControl_->ResetAllParticipantStats();
}

bool tChannelVideo::GetVideoMode(tArsVideoMode& mode) {
    mode = ToArsVideoMode(encoder_->GetParams());
    return true;
}

bool tChannelVideo::SetVideoMode(const tArsVideoMode& mode) {
    // Posted, not set at once as in SetEncoder. The queue and the session therefore take their
    // rates from mode itself instead of reading the encoder back.
    encoder_->PostParams(ToEncoderParams(mode));
    channel_.GetQueue().SetMeantRate(GetPacedRate(mode));
    session_.SetAdaptedRate(mode.bitrate);
    return true;
}

// False for a sender that the decoder doesn't know.
bool tChannelVideo::NeedsIntraFrame(uint32_t ssrc) {
    const auto participant = decoder_->GetParticipant(session_.FindPeerBySSRC(ssrc));
    return participant && participant->GetInfo().needsIntra;
}

void tChannelVideo::RequestIntraFrame() {
    channel_.GetQueue().OnKeyRequest();
    encoder_->RequestIntra(false);
}

void tChannelVideo::OweIntraFrame() {
    channel_.GetQueue().OnKeyRequest();
    encoder_->OweIntra();
}

void tChannelVideo::RequestIntraFrameAfterLoss() {
    // While lost packets can be sent again, a loss alone does not trouble the encoder.
    if (session_.IsRetransmitOff()) encoder_->ReportLoss();
}
