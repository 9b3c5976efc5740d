/*
 * Moves the audio part of a mode along an ascending list of codec rates, with packet FEC as steps
 * in between. Most calls choose a place in the list, clamp it to the allowed range and let Use
 * rebuild the audio settings, so that a new rate brings its own grouping. RateUp tries more
 * traffic and BackTo takes the last try back. The object keeps the list and the range, while the
 * mode belongs to the caller.
 */
#include "ars/ars_audio_profile.h"

#include <algorithm>

#include "base/codec_types.h"
#include "base/text.h"
#include "codecs/builtin_codecs.h"

namespace {

// From this rate on, each packet has one frame.
constexpr uint32_t kSingleFrameRate = 32000;

struct FecLevel {
    tFecScheme scheme;
    uint32_t overhead;  // percent
};
// FecLevelOf returns places in this table, so the two must agree. The overhead is parity over data
// in whole percent: 2 for 3 makes 66.
constexpr FecLevel kFecLevels[] = {
    {{0, 0, 0}, 0}, {{4, 1, 0}, 25}, {{3, 2, 0}, 66}, {{5, 5, 0}, 100}};

uint32_t FecLevelOf(const tFecScheme& fec) {
    const uint32_t data = fec.dataCount, parity = fec.parityCount;
    if (data == 0) return 0;
    if (data == parity) return 3;
    if (data * 2 == parity * 3) return 2;
    return data == parity * 4 ? 1 : 0;
}

}  // namespace

std::unique_ptr<tArsAudioProfile> CreateArsAudioProfile() {
    const tiSoundEncoderClass* const codec = FindBuiltinAudioCodec(CT_ZANT_V2_5);
    std::vector<uint32_t> rates(codec->GetModeCount());
    codec->GetModes(rates, 0);
    return std::make_unique<tArsAudioProfile>(CT_ZANT_V2_5, std::move(rates),
                                              codec->GetMaxFramesPerPacket());
}

// Last() reads rates_, which therefore has to stay declared before highest_. A grouping of at
// least 1 keeps maximumGrouping_ - 1 from wrapping in GroupingOf.
tArsAudioProfile::tArsAudioProfile(uint32_t codecType, std::vector<uint32_t> rates,
                                   uint32_t maximumGrouping)
    : codecType_(codecType),
      rates_(std::move(rates)),
      maximumGrouping_(std::max(maximumGrouping, 1u)),
      highest_(Last()) {}

// The minimum rounds up to a rate and the maximum down. A mode in use changes when Normalise is
// called on it.
void tArsAudioProfile::SetRateRange(uint32_t minimum, uint32_t maximum) {
    const auto first = std::ranges::lower_bound(rates_, minimum);
    lowest_ = std::min(static_cast<uint32_t>(first - rates_.begin()), Last());
    highest_ = HighestUpTo(maximum);
}

uint32_t tArsAudioProfile::HighestUpTo(uint32_t rate) const {
    const auto above = std::ranges::upper_bound(rates_, rate);
    return above == rates_.begin() ? 0 : static_cast<uint32_t>(above - rates_.begin() - 1);
}

// The upper end counts where the range is upside down.
uint32_t tArsAudioProfile::Clamp(uint32_t index) const {
    return std::min(std::max(index, lowest_), highest_);
}

// Falls in a rounded line from the maximum at place 0 to 1 at the place of kSingleFrameRate. If
// that is place 4 and the maximum 4, place 2 gets 1 + (2 * 3 + 2) / 4 = 3. If it is place 0, one
// of the returns comes before the division.
uint32_t tArsAudioProfile::GroupingOf(uint32_t index) const {
    const uint32_t single = HighestUpTo(kSingleFrameRate);
    if (index == 0) return maximumGrouping_;
    if (index >= single) return 1;
    return 1 + ((single - index) * (maximumGrouping_ - 1) + single / 2) / single;
}

// At a new rate protection starts afresh.
void tArsAudioProfile::Use(uint32_t index, tArsMode& mode) const {
    mode.audio = {codecType_, index, GroupingOf(index), {}};
}

uint32_t tArsAudioProfile::BitrateOf(const tArsMode& mode) const {
    return rates_[Clamp(mode.audio.rateIndex)];
}

void tArsAudioProfile::Normalise(tArsMode& mode) const {
    Use(Clamp(mode.audio.rateIndex), mode);
}

void tArsAudioProfile::SetRate(uint32_t rate, tArsMode& mode) const {
    Use(Clamp(HighestUpTo(rate)), mode);
}

void tArsAudioProfile::SetBelowRate(uint32_t rate, tArsMode& mode) const {
    const uint32_t index = Clamp(HighestUpTo(rate));
    Use(index > lowest_ ? index - 1 : index, mode);
}

// A step up begins with smaller packets, which stay when it fails.
uint32_t tArsAudioProfile::GroupingForNext(uint32_t index, uint32_t current) const {
    const uint32_t next = GroupingOf(std::min(index + 1, Last()));
    return current < next ? GroupingOf(index) : next;
}

// Use replaces the whole of mode.audio, so what is still needed is read first. Even when the
// result is false the mode has been rebuilt.
bool tArsAudioProfile::RateUp(tArsMode& mode) const {
    const uint32_t index = Clamp(mode.audio.rateIndex);
    const uint32_t next = std::min(index + 1, Last());
    const uint32_t level = FecLevelOf(mode.audio.fec);
    const uint32_t grouping = GroupingForNext(index, mode.audio.grouping);
    const bool takesParity = mode.audio.takesParity;
    Use(index, mode);
    mode.audio.grouping = grouping;
    if (index >= highest_) return false;

    // Protection fills the room up to the next rate, and tries out whether there is any.
    const uint32_t rate = rates_[index];
    // With 16000 now and 24000 next, level 0 sends 16000 and level 1 sends 20000, so both go up a
    // level. Level 2 would send 26560, so from there the step is to the new rate.
    if (takesParity && level < 3 &&
        rate + uint64_t{rate} * kFecLevels[level].overhead / 100 < rates_[next]) {
        mode.audio.fec = kFecLevels[level + 1].scheme;
    } else {
        Use(next, mode);
        mode.audio.grouping = grouping;
    }
    return true;
}

// A step that added FEC is undone by dropping it at the same rate. Otherwise the rate goes down
// one place, not all the way to the saved one.
void tArsAudioProfile::BackTo(const tArsMode& saved, tArsMode& mode) const {
    const uint32_t index = Clamp(mode.audio.rateIndex);
    const bool wasProbe = FecLevelOf(mode.audio.fec) != 0;
    if (!wasProbe && index > lowest_ && saved.audio.rateIndex < index) {
        Use(index - 1, mode);
        return;
    }
    const uint32_t grouping = GroupingForNext(index, mode.audio.grouping);
    Use(index, mode);
    mode.audio.grouping = grouping;
}

bool tArsAudioProfile::MoveTo(int64_t index, tArsMode& mode) const {
    const uint32_t target = Clamp(static_cast<uint32_t>(std::clamp<int64_t>(index, 0, Last())));
    if (target == mode.audio.rateIndex) return false;
    Use(target, mode);
    return true;
}

bool tArsAudioProfile::Step(int32_t steps, tArsMode& mode) const {
    return MoveTo(int64_t{Clamp(mode.audio.rateIndex)} + steps, mode);
}

// Scales the distance from the lowest place, not the bitrate, and moves by one where rounding
// would change nothing: 3 by 9/10 gives 2, while 1 by 4/3 gives 1 and becomes 2.
bool tArsAudioProfile::Scale(uint32_t numerator, uint32_t denominator, tArsMode& mode) const {
    const uint32_t index = Clamp(mode.audio.rateIndex);
    // Where the range is upside down, the clamped index can be below lowest_, and a plain
    // difference would wrap.
    const int64_t distance = index - std::min(index, lowest_);
    int64_t scaled = denominator ? distance * numerator / denominator : distance;
    if (scaled == distance) scaled += numerator > denominator ? 1 : -1;
    return MoveTo(lowest_ + std::max<int64_t>(scaled, 0), mode);
}

void tArsAudioProfile::Describe(const tArsMode& mode, std::span<char> text) const {
    const tiSoundEncoderClass* const codec = FindBuiltinAudioCodec(codecType_);
    const tFecScheme& fec = mode.audio.fec;
    SafeSprintf(text.data(), text.size(),
                "Codec: %s, Rate: %u, Grouping: %u, Redundancy: FEC: %u+%u%s",
                codec ? codec->GetName() : "", mode.audio.rateIndex, mode.audio.grouping,
                fec.dataCount, fec.parityCount, fec.interleave ? ",i" : "");
}
