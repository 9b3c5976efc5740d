/*
 * Carries settings, limits and picture formats to the codec, and keeps what was asked for apart
 * from what the codec is given. PostParams and the limit setters leave their values under
 * stateLock_, and ApplyPosted later moves them to the codec. SetParams does that at once under
 * codingLock_, first draining what was posted. Codec type, size, speed, rate and FEC scheme are
 * remembered as wanted, while LimitSize and ApplyLimits work out the reduced values that the codec
 * sees. Publish then copies the wanted state to known_, which GetParams reads without touching the
 * codec.
 */
#include <algorithm>
#include <cmath>
#include <utility>

#include "base/codec_types.h"
#include "base/video_codec_traits.h"
#include "video/send/ql_encoder.h"

namespace {

constexpr uint32_t kTryAgainMs = 1000;

// Only fields that are present overwrite, so several posts merge into one and the latest value of
// a field wins.
void Take(tQLEncoderParams& to, const tQLEncoderParams& from) {
    if (from.codecType) to.codecType = from.codecType;
    if (from.pixelPercent) to.pixelPercent = from.pixelPercent;
    if (from.fec) to.fec = from.fec;
    to.codec.Take(from.codec);
}

// About the same shape, in multiples of 8.
tVideoCodecParams::Size FitToArea(const tVideoCodecParams::Size& size, uint64_t area) {
    // Widened first, because 65536 x 65536 would wrap to 0 in 32 bits.
    const uint64_t whole = uint64_t{size.width} * size.height;
    if (whole <= area) return size;
    const double scale = std::sqrt(double(area) / double(whole));
    // Width is rounded to the nearest 8 and height down, so the product stays within the area
    // unless the minimum of 8 steps in. 1920x1080 with an area of 1036800 gives a scale of 0.707,
    // a width of 170 * 8 = 1360 and a height of 95 * 8 = 760.
    const auto width = std::max<uint32_t>(std::lround(scale * size.width / 8), 1) * 8;
    const auto height = std::max<uint32_t>(area / width / 8, 1) * 8;
    return {width, height};
}

}  // namespace

bool tQLEncoderImpl::SetParams(const tQLEncoderParams& params) {
    const tLockGuard guard(codingLock_);
    // Older posts go first, or they would later overwrite what this call sets. Their outcome isn't
    // part of the result.
    ApplyPosted();
    return Apply(params);
}

void tQLEncoderImpl::PostParams(const tQLEncoderParams& params) {
    {
        const tLockGuard guard(stateLock_);
        Take(posted_, params);
    }
    frameEvent_.Set();  // at the old rate the next picture may be seconds away
}

tQLEncoderParams tQLEncoderImpl::GetParams() const {
    const tLockGuard guard(stateLock_);
    tQLEncoderParams params = known_;
    // Posted values cover the known ones, so a caller reads back its own post before the codec has
    // seen it.
    Take(params, posted_);
    params.lastKeyTickMs = keys_.GetLastTick();
    return params;
}

void tQLEncoderImpl::ApplyPosted() {
    tQLEncoderParams params;
    {
        const tLockGuard guard(stateLock_);
        // Taken out under the lock but applied after its release, since Publish, at the end of
        // Apply, locks stateLock_ itself.
        params = std::exchange(posted_, {});
    }
    if (params != tQLEncoderParams{}) Apply(params);

    Limits limits;
    {
        const tLockGuard guard(stateLock_);
        // Read after Apply, because a change of codec in there resets the wanted speed and area.
        limits = wantedLimits_;
    }
    if (limits == limits_) return;
    limits_ = limits;
    ApplyLimits();
}

bool tQLEncoderImpl::Apply(const tQLEncoderParams& params) {
    // The type comes first: it replaces the codec that the other fields are meant for and sets
    // pixelPercent_ back to 100. A failure doesn't stop the remaining steps, it only makes the
    // result false.
    bool done = !params.codecType || SetCodecType(*params.codecType);
    if (!done) {
        LogPrintfSafe(log_.get(), kLogErrors,
                      "Encoder: tQLEncoderImpl::SetParams: can't set codec type");
    }
    // Must precede SetCodecParams, whose LimitSize reads it.
    pixelPercent_ = params.pixelPercent.value_or(pixelPercent_);
    done &= SetCodecParams(params.codec);
    if (params.pixelPercent) ApplyLimits();
    done &= !params.fec || SetFecType(*params.fec);
    Publish();
    return done;
}

bool tQLEncoderImpl::SetCodecType(uint32_t codecType) {
    if (codecType == codecType_) return true;
    LogPrintfSafe(log_.get(), kLogFull, "Encoder: tQLEncoderImpl::SetCodecType(%s(%X))",
                  GetCodecTypeName(codecType), codecType);
    // Has to run while the old codec still exists, as it asks that codec for its settings.
    KeepSettings();
    if (codec_) {
        LogPrintfSafe(log_.get(), kLogFull,
                      "Encoder: tQLEncoderImpl::SetCodecType: previous codec is deleted");
    }
    codec_.reset();
    codecType_ = 0;
    // With no format on record, UseFormat offers the next picture's format to the new codec, even
    // one that the old codec refused.
    format_ = refused_ = {};
    size_ = {};
    speed_ = Speed::Normal;
    pixelPercent_ = 100;
    limits_ = {};
    {
        // What the old codec cost says nothing about the new one.
        const tLockGuard guard(stateLock_);
        wantedLimits_ = {wantedLimits_.frameRate, Speed::Normal, 0};
    }
    if (codecType == 0) return true;

    codec_ = codecs_.CreateEncoder(codecType, log_.get());
    if (!codec_) {
        LogPrintfSafe(log_.get(), kLogErrors,
                      "Encoder: tQLEncoderImpl::SetCodecType: codec creation failed, "
                      "codec type - %s(%X)",
                      GetCodecTypeName(codecType), codecType);
        return false;
    }
    codecType_ = codecType;
    tVideoCodecParams params;
    // Other codecs start with their own defaults and are told only the frame rate.
    if (GetVideoCodecTraits(codecType).isOurs) params = kept_;
    params.frameRate = frameRate_;
    codec_->SetParams(params);
    // Read back so that size_ and speed_ start from what the codec really holds. Without a size,
    // size_ is 0x0, which ApplyLimits and Publish pass over.
    codec_->GetParams(params);
    size_ = params.codedSize.value_or(Size{});
    speed_ = params.speed.value_or(Speed::Normal);
    ApplyLimits();
    LogPrintfSafe(log_.get(), kLogWarnings,
                  "Encoder: tQLEncoderImpl::SetCodecType: Codec type changed to %s(%X)",
                  GetCodecTypeName(codecType), codecType);
    return true;
}

// For the built-in codec's return: whoever then names no size or rate means those that there are.
void tQLEncoderImpl::KeepSettings() {
    if (!codec_) return;
    tVideoCodecParams now;
    codec_->GetParams(now);
    if (GetVideoCodecTraits(codecType_).isOurs) {
        kept_ = now;
        // The wanted speed, not the one that a limit may have raised; the same goes for the size
        // below.
        kept_.speed = speed_;
        kept_.sourceFormat.reset();
        kept_.payloadSize.reset();  // follows the rate
    } else if (now.bitRate) {
        kept_.bitRate = now.bitRate;
    }
    if (size_.width != 0) kept_.codedSize = size_;
}

bool tQLEncoderImpl::SetCodecParams(const tVideoCodecParams& params) {
    // Nothing asked is a success even without a codec, so a call that only sets the type to 0
    // doesn't fail here.
    if (params == tVideoCodecParams{}) return true;
    tVideoCodecParams limited = params;
    // A rate with a zero in it is dropped and the other fields still go through. UpdatePacing
    // divides by the denominator.
    if (limited.frameRate &&
        (limited.frameRate->numerator == 0 || limited.frameRate->denominator == 0)) {
        limited.frameRate.reset();
    }
    if (limited.codedSize) limited.codedSize = LimitSize(*params.codedSize);
    // Speed values are ordered from Normal to ProfileB, so the larger one is the coarser and a
    // limit can only speed coding up.
    if (limited.speed) limited.speed = std::max(*params.speed, limits_.speed);
    if (!codec_ || !codec_->SetParams(limited)) {
        LogPrintfSafe(log_.get(), kLogErrors,
                      codec_ ? "Encoder: tQLEncoderImpl::SetParams: can't set codec params"
                             : "Encoder: tQLEncoderImpl::SetParams: codec doesn't exist");
        return false;
    }
    if (limited.frameRate && limited.frameRate != frameRate_) {
        LogPrintfSafe(log_.get(), kLogFull,
                      "Encoder: tQLEncoderImpl::UpdateFrameRate: encoder=%u/%u",
                      limited.frameRate->numerator, limited.frameRate->denominator);
    }
    frameRate_ = limited.frameRate.value_or(frameRate_);
    // Keeps the request, not the limited value, so that ApplyLimits can return to it once a limit
    // is lifted. At 50 percent a scaled codec gets 1360x760 while size_ stays 1920x1080.
    size_ = params.codedSize.value_or(size_);
    speed_ = params.speed.value_or(speed_);
    refused_ = {};  // it may take that format now
    return true;
}

bool tQLEncoderImpl::SetFecType(const tFecScheme& scheme) {
    // All schemes that are off become the same empty one, so going from off to off ends at the
    // comparison below.
    const tFecScheme wanted = scheme.IsOn() ? scheme : tFecScheme{};
    if (wanted == fecScheme_) return true;
    if (wanted.IsOn()) {
        if (!fec_) fec_ = CreateRSEncoder();
        if (!fec_->SetFecType(wanted)) {
            // An encoder made just for this attempt is dropped again; one that was already in use
            // stays, along with fecScheme_.
            if (!fecScheme_.IsOn()) fec_.reset();
            return false;
        }
    } else {
        fec_.reset();
    }
    fecScheme_ = wanted;
    LogPrintfSafe(log_.get(), kLogWarnings, "Encoder: set FEC type (%u+%u%s)", wanted.dataCount,
                  wanted.parityCount, wanted.interleave ? ",i" : "");
    return true;
}

tQLEncoderImpl::Size tQLEncoderImpl::LimitSize(const Size& size) const {
    if (!GetVideoCodecTraits(codecType_).isScaled) return size;
    uint64_t area = uint64_t{size.width} * size.height;
    // Zero percent means no limit, and values above 100 don't enlarge. Of this and the area limit
    // the smaller wins: 50 percent of 1920x1080 is 1036800, so a limit of 500000 decides.
    if (pixelPercent_ != 0) area = std::min(area, area * pixelPercent_ / 100);
    if (limits_.area != 0) area = std::min<uint64_t>(area, limits_.area);
    return FitToArea(size, area);
}

void tQLEncoderImpl::ApplyLimits() {
    if (!codec_) return;
    tVideoCodecParams now;
    codec_->GetParams(now);
    tVideoCodecParams change;
    // Starts from the wanted size, not from the codec's current one, so repeated calls don't
    // shrink the picture further.
    const Size size = LimitSize(size_);
    if (size.width != 0 && size != now.codedSize) change.codedSize = size;
    const Speed speed = std::max(speed_, limits_.speed);
    if (speed != now.speed.value_or(Speed::Normal)) change.speed = speed;
    // Only differences are sent, so the codec isn't bothered when a limit changes nothing.
    if (change != tVideoCodecParams{}) codec_->SetParams(change);
}

// The codec follows the pictures. One that codes already is replaced by a fresh one, but only when
// that takes the new format: else the old one waits for its own to come back.
bool tQLEncoderImpl::UseFormat(const tImageFormat& format) {
    if (format == format_) return true;
    // Perhaps it only lacked memory.
    const uint32_t now = clock_.TickMs();
    // The unsigned difference stays right when the tick counter wraps. A different format is tried
    // at once.
    if (format == refused_ && now - refusedAt_ < kTryAgainMs) return false;
    LogPrintfSafe(log_.get(), kLogFull,
                  "Encoder: tQLEncoderImpl::OnFrameSourceParamsChanged: try set image format to "
                  "size=%u,%u strd=%u",
                  format.width, format.height, format.stride[0]);
    tVideoCodecParams params;
    std::unique_ptr<tiVideoEncoder> fresh;
    if (format_ != tImageFormat{}) {
        fresh = codecs_.CreateEncoder(codecType_, log_.get());
        // The fresh codec takes over the old one's settings, already limited. If none could be
        // made, the old one is asked to change its format instead.
        codec_->GetParams(params);
        if (!fresh) {
            LogPrintfSafe(log_.get(), kLogErrors,
                          "Encoder: tQLEncoderImpl::OnFrameSourceParamsChanged: codec recreation "
                          "failed, codec type - %s(%X)",
                          GetCodecTypeName(codecType_), codecType_);
        }
    }
    params.sourceFormat = format;
    if (!(fresh ? fresh : codec_)->SetParams(params)) {
        LogPrintfSafe(log_.get(), kLogErrors,
                      "Encoder: tQLEncoderImpl::CheckParamsChanged: Update image format failed");
        // format_ stays as it was, so pictures in the old format still pass the first check.
        refused_ = format;
        refusedAt_ = now;
        return false;
    }
    if (fresh) codec_ = std::move(fresh);
    format_ = format;
    refused_ = {};
    return true;
}

void tQLEncoderImpl::Publish() {
    tQLEncoderParams params;
    if (codec_) codec_->GetParams(params.codec);
    params.codecType = codecType_;
    // The wanted values replace the codec's limited ones. The frame rate must be present, since
    // UpdatePacing reads it unchecked.
    params.codec.frameRate = frameRate_;
    params.codec.speed = speed_;
    if (size_.width != 0) params.codec.codedSize = size_;
    params.pixelPercent = pixelPercent_;
    params.fec = fecScheme_;
    const tLockGuard guard(stateLock_);
    known_ = params;
    UpdatePacing();
}

// The caller holds stateLock_, which guards known_ and wantedLimits_. At 30000/1001 a limit of 15
// gives 15, a limit of 60 gives 29.97, and 0 or less means no limit.
void tQLEncoderImpl::UpdatePacing() {
    const auto [numerator, denominator] = *known_.codec.frameRate;
    const float rate = static_cast<float>(numerator) / static_cast<float>(denominator);
    const float limit = wantedLimits_.frameRate;
    pacing_.SetFrameRate(limit > 0 ? std::min(rate, limit) : rate);
}

// Acts on the pacing at once, whereas the speed and area limits below wait for the next
// ApplyPosted.
void tQLEncoderImpl::SetFrameRateLimit(float framesPerSecond) {
    const tLockGuard guard(stateLock_);
    wantedLimits_.frameRate = framesPerSecond;
    UpdatePacing();
}

void tQLEncoderImpl::SetEconomyMode(uint8_t mode) {
    const tLockGuard guard(stateLock_);
    // Modes above 2 count as 2, because Speed has no value beyond ProfileB.
    wantedLimits_.speed = Speed{std::min<uint8_t>(mode, 2)};
}

void tQLEncoderImpl::SetMaxPictureArea(uint32_t pixels) {
    const tLockGuard guard(stateLock_);
    wantedLimits_.area = pixels;
}
