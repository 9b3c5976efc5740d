/*
 * Encodes pictures to H.264 with the VcEnc library and hands the packets to the caller's sink as
 * RTP payloads. Open builds and configures a library encoder; SetParams either adjusts the running
 * one or replaces it. EncodeRTP decides on key picture and references and starts the library,
 * which returns each packet through OnPacket. keyWanted_ carries the need for a key picture from
 * opening, resets, failures and parameter changes to the next picture. No lock is taken here, so
 * calls must not overlap.
 */
#include "video/send/encoder.h"

#include <algorithm>
#include <cmath>
#include <thread>

#include "base/log.h"

namespace {

using Speed = tVideoCodecParams::Speed;
using Coded = tiVideoEncoder::Coded;

constexpr int32_t kMaxPayload = kSafePayload;
constexpr int32_t kMinPayload = 300;
constexpr uint32_t kMaxTimeStepMs = 10'000;

// The parameters are optionals, and the code below dereferences most of them unchecked, so those
// need a value from the start. sourceFormat stays unset and is tested before use.
tVideoCodecParams DefaultParams() {
    tVideoCodecParams params;
    params.speed = Speed::Normal;
    params.sliceGroups = 0;
    params.motionDetection = false;
    params.frameRate = {25, 1};
    params.keyIntervalMs = 0;
    params.bitRate = 300'000;
    params.extraRatePercent = 0;
    params.codedSize = {352, 288};
    params.payloadSize = kMaxPayload;
    params.bufferPercent = 15;
    params.qualityPercent = 0;
    params.alternateReferences = true;
    return params;
}

int32_t FullRate(const tVideoCodecParams& params) {
    // 300,000 with 20 percent extra gives 360,000. Multiplied in 64 bits and capped, because the
    // library takes a signed 32-bit rate.
    const uint64_t rate = uint64_t{*params.bitRate} * (100 + *params.extraRatePercent) / 100;
    return static_cast<int32_t>(std::min<uint64_t>(rate, INT32_MAX));
}

// Smaller payloads at low rates, so that a lost one costs less. Small changes aren't worth it.
uint32_t PayloadFor(int32_t rate, uint32_t before) {
    // A rate of 100,000 gives 250, raised to 300. If the size before was 310, the change of 10 is
    // under a twentieth of it and 310 stays; if it was 400, the size becomes 300.
    const int32_t size = std::clamp(rate / 400, kMinPayload, kMaxPayload);
    const int32_t change = std::abs(size - static_cast<int32_t>(before));
    return change * 20 < static_cast<int32_t>(before) ? before : static_cast<uint32_t>(size);
}

// Every group costs headers and begins anew, so small pictures have one.
tVcSliceGroups SliceGroupsFor(const tVideoCodecParams& params) {
    constexpr uint32_t kMacroblocksPerGroup = 1200;
    constexpr uint32_t kMaxGroups = 8;
    const auto [width, height] = *params.codedSize;
    // Counts blocks of 16x16, with partial ones at the edges as whole: 352x288 has 22 * 18 = 396.
    const uint32_t macroblocks = ((width + 15) / 16) * ((height + 15) / 16);
    // hardware_concurrency may return 0 when it doesn't know.
    const uint32_t processors = std::clamp(std::thread::hardware_concurrency(), 1u, kMaxGroups);
    // A request of 0 means automatic. 1280x720 has 3600 macroblocks and gets 3 groups if there are
    // as many processors; 352x288 comes to 0, which the clamp below makes 1.
    const uint32_t wanted = *params.sliceGroups
                                ? std::min(*params.sliceGroups, kMaxGroups)
                                : std::min(macroblocks / kMacroblocksPerGroup, processors);
    tVcSliceGroups groups;
    // No more groups than macroblocks, so that none is empty.
    groups.count = std::clamp(wanted, 1u, std::max(macroblocks, 1u));
    groups.run_length.fill(macroblocks / groups.count);
    // The last group takes the remainder: 396 in 5 groups are four of 79 and one of 80.
    groups.run_length[groups.count - 1] += macroblocks % groups.count;
    return groups;
}

void FillSettings(const tVideoCodecParams& params, tVcEncSettings& settings) {
    settings.width = static_cast<int32_t>(params.codedSize->width);
    settings.height = static_cast<int32_t>(params.codedSize->height);
    // The upper limit for as long as the encoder lives. The size in use is payload_size in
    // FillParams, which can change between pictures.
    settings.max_packet_size = kMaxPayload;
    settings.reference_frames = 2;
    // What costs the most time for what it brings goes first.
    settings.options = kVcOptionSubpel;
    if (params.speed != Speed::ProfileB) settings.options |= kVcOptionDeblocking;
    // Normal has all four options, ProfileB just the subpel one.
    if (params.speed == Speed::Normal) settings.options |= kVcOptionIntra4x4 | kVcOptionPartitions;
}

void FillParams(const tVideoCodecParams& params, int32_t bufferSize, tVcEncParams& to) {
    to.frame_rate = {static_cast<int32_t>(params.frameRate->numerator),
                     static_cast<int32_t>(params.frameRate->denominator)};
    to.bit_rate = FullRate(params);
    to.qp_min = 16;  // nobody sees more, and much would be sent for it
    // Quality 0 gives 51, the coarsest that H.264 has; 50 gives 35 and 100 gives 20, still above
    // qp_min. Needs a percentage of at most 100, which Complete sees to, as the unsigned
    // subtraction would wrap.
    to.qp_max = static_cast<int32_t>((100 - *params.qualityPercent) * 31 / 100 + 20);
    to.key_interval = 0;  // we count in time
    to.payload_size = static_cast<int32_t>(*params.payloadSize);
    to.speed_level = params.speed == Speed::Normal ? 0 : params.speed == Speed::ProfileA ? 2 : 3;
    to.rc_buffer_size = bufferSize;
}

tVcResult SetSource(tVcEncoderHandle* handle, const tImageFormat& image) {
    if (image.format > kGrey8) return tVcResult::BadPicture;  // the library has no such format
    return VcEncSetSourceFormat(handle, &image);
}

}  // namespace

std::unique_ptr<tiVideoEncoder> tEncoder::Create(const tVideoCodecDescriptor& descriptor,
                                                 tLog* log) {
    std::unique_ptr<tEncoder> encoder(new tEncoder(descriptor, log));
    // A constructor can't return a failure, so an empty handle tells of it.
    return encoder->handle_ ? std::move(encoder) : nullptr;
}

tEncoder::tEncoder(const tVideoCodecDescriptor& descriptor, tLog* log)
    : descriptor_(descriptor), log_(log), params_(DefaultParams()) {
    // handle_ is still empty during this call; Open and the log methods tell by that a first
    // opening from a later one.
    handle_ = Open(params_);
}

// A new encoder for these parameters. The present one goes on when there is something that the
// library refuses.
tEncoder::Handle tEncoder::Open(const tVideoCodecParams& params) {
    tVcEncoderHandle* created = nullptr;
    const tVcResult result = VcEncCreate(&created, tVcCodecType::H264);
    if (result != tVcResult::Ok) {
        LogPrintfSafe(log_, kLogErrors,
                      "TvV: tEncoder::tEncoder: Can't create encoder (codec type - %X), err = %X",
                      static_cast<uint32_t>(tVcCodecType::H264), static_cast<uint32_t>(result));
        return {};
    }
    // Owns the new encoder from here on, so the early returns below also let it go.
    Handle handle(created);

    tVcEncSettings settings;
    VcEncGetSettings(created, &settings);
    FillSettings(params, settings);
    // The library keeps this address, so the object must stay where it is while the handle lives.
    settings.packet_context = this;
    settings.packet_callback = [](const tVcPacket& packet, void* context) {
        static_cast<tEncoder*>(context)->OnPacket(packet);
    };
    if (!Check(VcEncSetSettings(created, &settings), Caller(), "Can't set encoder settings"))
        return {};

    const int32_t bufferSize = ChooseBufferSize(params);
    tVcEncParams coding;
    VcEncGetParams(created, &coding);
    FillParams(params, bufferSize, coding);
    coding.slice_groups = SliceGroupsFor(params);
    if (!Check(VcEncSetParams(created, &coding), Caller(), "Can't set encoder params")) return {};

    tVcPrefilterSettings filter;
    filter.temporal_hold = *params.motionDetection;
    if (!Check(VcEncSetPrefilter(created, &filter), Caller(),
               "Can't set encoder prefilter settings") ||
        (params.sourceFormat && !Check(SetSource(created, *params.sourceFormat), Caller(),
                                       "Can't set source image format")) ||
        !Check(VcEncOpen(created), Caller(),
               handle_ ? "Can't reopen encoder" : "Can't open encoder")) {
        return {};
    }
    // The object's own state changes from here on, after the library has accepted everything; a
    // refusal above leaves the present encoder and its buffer size as they were.
    bufferSize_ = bufferSize;
    const uint64_t pixels = uint64_t{params.codedSize->width} * params.codedSize->height;
    // Room for the picture uncompressed at 12 bits per pixel, plus one byte: 152,065 for 352x288.
    // Small pictures get 16,384.
    coded_.resize(std::max<uint64_t>(pixels * 12 / 8 + 1, 16384));
    // A new encoder has no earlier picture to predict from.
    keyWanted_ = true;
    LogSettings(params, settings);
    LogParams(params, coding);
    // params_ still holds the old values here; SetParams replaces them after Open has returned.
    if (params.sourceFormat && params.sourceFormat != params_.sourceFormat) {
        const tImageFormat& source = *params.sourceFormat;
        LogPrintfSafe(log_, kLogWarnings,
                      "TvV: tEncoder::SetParams: source image format changed size=%u,%u fmt=%u "
                      "srd=(%u,%u,%u)",
                      source.width, source.height, source.format, source.stride[0],
                      source.stride[1], source.stride[2]);
    }
    return handle;
}

bool tEncoder::Check(tVcResult result, const char* caller, const char* problem) const {
    if (result == tVcResult::Ok) return true;
    LogPrintfSafe(log_, kLogErrors, "TvV: %s: %s, err = %X", caller, problem,
                  static_cast<uint32_t>(result));
    return false;
}

void tEncoder::LogSettings(const tVideoCodecParams& params, const tVcEncSettings& settings) const {
    const auto options = static_cast<uint32_t>(settings.options);
    if (!handle_) {
        LogPrintfSafe(log_, kLogWarnings,
                      "TvV: tEncoder::tEncoder: encoder settings changed dst=%d,%d mcd=%zu mpk=%d "
                      "opt=%X",
                      settings.width, settings.height, coded_.size(), settings.max_packet_size,
                      options);
        return;
    }
    LogPrintfSafe(log_, kLogWarnings,
                  "TvV: tEncoder::SetParams: encoder settings changed dst=%d,%d mpk=%d opt=%X",
                  settings.width, settings.height, settings.max_packet_size, options);
    if (params.motionDetection != params_.motionDetection) {
        LogPrintfSafe(log_, kLogWarnings,
                      "TvV: tEncoder::SetParams: MotionDetectionProfile set to %u",
                      *params.motionDetection);
    }
}

void tEncoder::LogParams(const tVideoCodecParams& params, const tVcEncParams& coding) const {
    LogPrintfSafe(log_, kLogWarnings,
                  "TvV: %s: encoder params changed fps=%d/%d bps=%d gop=%d kf=%u pk=%d pf=%X",
                  Caller(), coding.frame_rate.num, coding.frame_rate.den, coding.bit_rate,
                  coding.key_interval, *params.keyIntervalMs, coding.payload_size,
                  static_cast<uint32_t>(coding.speed_level));
}

void tEncoder::Reset() {
    LogPrintfSafe(log_, kLogFull, "TvV: tEncoder::Reset");
    // Opens the same handle again, with the settings it has. If that fails, the next EncodeRTP
    // gets WrongState and tries once more.
    Check(VcEncOpen(handle_.get()), "tEncoder::tEncoder", "Can't open encoder");
    keyWanted_ = true;
}

bool tEncoder::GetParams(tVideoCodecParams& params) {
    params = params_;
    if (!*params_.motionDetection) return true;
    // At rates that are low for the size every bit is needed, whatever moves.
    const auto [width, height] = *params_.codedSize;
    const double pixels = double(width) * height;
    // 160x120 gives 50,000, and the limit grows with the square root of the area: 114,000 for
    // 352x288.
    const auto lowRate = static_cast<int32_t>(std::sqrt(pixels / 19200) * 50) * 1000;
    const auto [numerator, denominator] = *params_.frameRate;
    // Two and a half seconds of still pictures: at 25 per second the count must reach 63. Complete
    // keeps the denominator from being 0.
    params.lowActivity =
        FullRate(params_) > lowRate && stillPictures_ * 2 > 5 * (numerator / denominator);
    return true;
}

// What is asked for, brought into range, on top of what there is.
tVideoCodecParams tEncoder::Complete(const tVideoCodecParams& changes) const {
    tVideoCodecParams next = params_;
    next.Take(changes);
    next.frameRate->numerator = std::clamp<uint32_t>(next.frameRate->numerator, 1, INT32_MAX);
    next.frameRate->denominator = std::clamp<uint32_t>(next.frameRate->denominator, 1, INT32_MAX);
    // Rounded up to a multiple of 5, so 12 becomes 15. Small differences thus compare as equal and
    // change nothing.
    next.extraRatePercent = (std::min(*next.extraRatePercent, 500u) + 4) / 5 * 5;
    next.bufferPercent = std::min(*next.bufferPercent, 100u);
    next.qualityPercent = std::min(*next.qualityPercent, 100u);
    // A size that the caller names wins over one derived from the rate.
    if (changes.payloadSize) {
        next.payloadSize = std::min<uint32_t>(*changes.payloadSize, kMaxPayload);
    } else if (changes.bitRate) {
        next.payloadSize = PayloadFor(FullRate(next), *params_.payloadSize);
    }
    return next;
}

bool tEncoder::SetParams(const tVideoCodecParams& params) {
    const tVideoCodecParams next = Complete(params);
    // Compared after completion, so a request that comes down to the present values costs neither
    // a library call nor a key picture.
    if (next == params_) return true;
    if (*next.bitRate == 0) return false;
    if (NeedsNewHandle(next)) {
        Handle fresh = Open(next);
        if (!fresh) return false;
        // The old encoder is given up only now that the new one is open; on failure it goes on
        // with the old parameters.
        handle_ = std::move(fresh);
    } else {
        const int32_t bufferSize = ChooseBufferSize(next);
        tVcEncParams coding;
        // Starts from the values in use, because FillParams leaves some alone, among them the
        // slice groups chosen in Open.
        VcEncGetParams(handle_.get(), &coding);
        FillParams(next, bufferSize, coding);
        if (!Check(VcEncSetParams(handle_.get(), &coding), Caller(), "Can't set encoder params"))
            return false;
        LogParams(next, coding);
        bufferSize_ = bufferSize;
        keyWanted_ |= next.keyIntervalMs != params_.keyIntervalMs;
    }
    params_ = next;
    return true;
}

// Works on a copy in which the parameters that a running encoder can take are set back to the
// present ones. Whatever still differs calls for a new encoder, and so does a newly added
// parameter until it is listed here.
bool tEncoder::NeedsNewHandle(tVideoCodecParams next) const {
    // These change between two pictures.
    next.frameRate = params_.frameRate;
    next.keyIntervalMs = params_.keyIntervalMs;
    next.bitRate = params_.bitRate;
    next.extraRatePercent = params_.extraRatePercent;
    next.payloadSize = params_.payloadSize;
    next.alternateReferences = params_.alternateReferences;
    return next != params_;
}

// Follows the rate, but not its small changes.
int32_t tEncoder::ChooseBufferSize(const tVideoCodecParams& params) const {
    // The share of one second's bits runs from 70/170 at 0 percent to the whole at 100. With 15
    // percent, a rate of 300,000 gives 150,000.
    const int64_t size = int64_t{*params.bufferPercent + 70} * FullRate(params) / 170;
    // Within 15 percent the old size stays: from 150,000, a rate of 330,000 would give 165,000 and
    // changes nothing, while 400,000 gives 200,000 and does.
    const bool isClose = std::abs(size - bufferSize_) * 100 <= int64_t{bufferSize_} * 15;
    return bufferSize_ != 0 && isClose ? bufferSize_ : static_cast<int32_t>(size);
}

bool tEncoder::IsKeyDue(uint32_t timeMs) const {
    // The first picture is a key in any case. An interval of 0 means that time alone never calls
    // for another.
    return !lastKeyTimeMs_ ||
           (*params_.keyIntervalMs != 0 && timeMs - *lastKeyTimeMs_ >= *params_.keyIntervalMs);
}

// Every second picture predicts from the one stored last and is no reference itself: losing it
// hurts no other.
tEncoder::References tEncoder::ChooseReferences(bool isKey) {
    References slots;
    if (isKey) {
        sinceKey_ = 0;
        // A slot of -1 means none: nothing to predict from, or not stored. The key picture goes to
        // slot 1, which the alternating pattern relies on.
        slots = {-1, 1};
    } else if (!*params_.alternateReferences) {
        slots = {lastStored_, 0};
    } else {
        // After a key picture, the first picture predicts from slot 1 and replaces it, the second
        // predicts from it and isn't stored, the third replaces it again.
        slots = sinceKey_ % 2 == 1 ? References{1, 1} : References{lastStored_, -1};
    }
    ++sinceKey_;
    if (slots.to >= 0) lastStored_ = slots.to;
    return slots;
}

Coded tEncoder::EncodeRTP(const tPictureView& picture, uint32_t timeMs, tiVideoPacketSink& sink,
                          bool forceKey) {
    // Unsigned, so time running backwards looks like a huge step: from 5000 to 4990 gives
    // 4,294,967,286 and leads to a reset as well. Before the first key picture there is no time to
    // compare with.
    const uint32_t step = timeMs - lastTimeMs_;
    if (lastKeyTimeMs_ && step > kMaxTimeStepMs) {
        LogPrintfSafe(log_, kLogErrors,
                      "TvV: tEncoder::EncodeRTP: TS=%u; LastTS=%u; invalid delta timestamp", timeMs,
                      lastTimeMs_);
        Reset();
    }
    lastTimeMs_ = timeMs;

    const bool isKey = forceKey || keyWanted_ || IsKeyDue(timeMs);
    const References slots = ChooseReferences(isKey);
    size_t written = 0;
    // Set just for the library call, during which OnPacket uses it without a check.
    sink_ = &sink;
    const tVcResult result =
        VcEncEncode(handle_.get(), coded_, &written, {picture, slots.from, slots.to, timeMs});
    sink_ = nullptr;
    if (result != tVcResult::Ok) {
        LogPrintfSafe(log_, kLogErrors,
                      "TvV: tEncoder::EncodeRTP: Can't encode frame N=%u; TS=%u, Force intra=%u, "
                      "err = %X",
                      sinceKey_, timeMs, isKey, static_cast<uint32_t>(result));
        // Most failures make the next picture a key. After TimeNotLater one is wanted only if this
        // picture was to be a key.
        keyWanted_ = isKey || result != tVcResult::TimeNotLater;
        // A reset closed it, and there was no memory to open it again.
        if (result == tVcResult::WrongState) VcEncOpen(handle_.get());
        return Coded::Failed;
    }
    keyWanted_ = false;
    tVcEncStatistics statistics;
    VcEncGetStatistics(handle_.get(), &statistics);
    WatchActivity(statistics.motion_detected);
    // The library's own record decides whether this was a key picture, and the key interval then
    // counts from it.
    if (statistics.last_key_time_ms != timeMs) return Coded::Picture;
    lastKeyTimeMs_ = timeMs;
    return Coded::KeyPicture;
}

void tEncoder::WatchActivity(bool moves) {
    const uint32_t second = params_.frameRate->numerator / params_.frameRate->denominator;
    if (!moves) {
        // At 25 pictures per second the count stops at 75. One moving picture takes off 25, and
        // the 50 left are below the 63 that GetParams asks for, so motion shows at once; 13 still
        // pictures bring it back.
        stillPictures_ = std::min(stillPictures_ + 1, 3 * second);
    } else {
        // Takes off no more than there is, since the unsigned count would wrap below 0.
        stillPictures_ -= std::min(stillPictures_, second);
    }
}

void tEncoder::OnPacket(const tVcPacket& packet) {
    constexpr size_t kMostThatIsSent = 4096;
    if (packet.payload.size() > kMostThatIsSent) {
        // A null packet stands in for one that is too large, so the sink learns of it.
        sink_->PushPacket(nullptr);
        return;
    }
    RTP_Packet rtp;
    // Not copied: the payload is still the library's memory. The cast is needed because RTP_Packet
    // has a pointer to non-const bytes.
    rtp.payload = const_cast<uint8_t*>(packet.payload.data());
    rtp.payloadSize = static_cast<uint32_t>(packet.payload.size());
    // Marks the last packet of a picture, as is usual for video over RTP.
    rtp.marker = packet.is_last;
    sink_->PushPacket(&rtp);
}
