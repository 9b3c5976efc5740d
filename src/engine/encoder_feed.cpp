/*
 * Turns what the input delivers, or the time that passed without it, into a continuous stream for
 * the encoder. A Push encodes the block it read, waits for more, or settles the elapsed time with
 * silence or skipped samples. Start has to set lastInputMs_ before the first Push, since the pause
 * is measured from it.
 */
#include "engine/encoder_feed.h"

#include <algorithm>
#include <array>

#include "engine/media_channel.h"

namespace {

constexpr size_t kInputBlock = 960;  // 60 ms at 16 kHz

}  // namespace

void tEncoderFeed::Start() {
    lastInputMs_ = Clock::System().TickMs();
}

void tEncoderFeed::Push(bool signalled) {
    std::array<int16_t, kInputBlock> samples;
    size_t count = signalled ? input_.Read(samples) : 0;
    const uint32_t now = Clock::System().TickMs();
    const uint32_t pause = now - lastInputMs_;
    const bool isLong = pause >= kLongestPauseMs;
    // lastInputMs_ stays as it was, so empty calls add up until the pause reaches 300 ms.
    if (count == 0 && hasInput_ && !isLong) return;
    lastInputMs_ = now;
    if (hasInput_ && !isLong) return Encode(std::span(samples).first(count), !channel_.IsLive());

    // What else waits is newer. On a machine that can't keep up there is always more.
    // There whoever ends the channel would wait for all of it.
    constexpr int kMostWaiting = 50;
    constexpr uint32_t kMostCatchingUpMs = 1000;
    for (int i = 0; i < kMostWaiting && Clock::System().TickMs() - now < kMostCatchingUpMs; ++i) {
        const size_t newer = input_.Read(samples);
        if (newer == 0) break;
        count = newer;
    }
    const size_t due = CountSamples(pause);
    // What doesn't fit the elapsed time is dropped from the front: with 160 due and 960 read, the
    // last 160 are encoded.
    const std::span<const int16_t> newest =
        std::span(samples).first(count).last(std::min(count, due));
    if (isLong)
        encoder_.SkipSamples(due - newest.size());
    else
        EncodeSilence(due - newest.size());
    hasInput_ = !newest.empty();
    if (hasInput_) Encode(newest, !channel_.IsLive());
}

// Muted, the encoder still sends keys.
void tEncoderFeed::Encode(std::span<const int16_t> samples, bool mute) {
    if (mute != muted_) encoder_.SetParams({.mute = muted_ = mute});
    encoder_.PushSamples(samples);
}

void tEncoderFeed::EncodeSilence(size_t count) {
    constexpr std::array<int16_t, kInputBlock> kSilence{};
    while (count > 0) {
        const size_t part = std::min(count, kSilence.size());
        Encode(std::span(kSilence).first(part), true);
        count -= part;
    }
}

size_t tEncoderFeed::CountSamples(uint32_t ms) {
    // At 11025 Hz, 10 ms make 110 samples and leave 2500, so the fourth such call gives 111.
    constexpr uint64_t kUnits = 10'000;
    restOfSample_ += uint64_t{GetSampleRateX10(rate_)} * ms;
    const uint64_t count = restOfSample_ / kUnits;
    restOfSample_ %= kUnits;
    return count;
}
