#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

// Hides missing blocks of speech: goes on with the last pitch periods, fades them out over six
// blocks, and fades the next good block in. All blocks of the stream pass through it, in order, and
// leave it kDelay samples later. Its owner's lock guards it; it never allocates.
class tPitchConcealer {
public:
    static constexpr size_t kDelay = 60;
    static constexpr size_t kMaxBlock = 480;

    // Blocks of `blockLength` samples at 16 kHz (`wide`), or of half as many at 8 kHz.
    void Init(size_t blockLength, bool wide);

    // The samples in every block below.
    size_t BlockLength() const { return block_; }

    // Replaces the block by the delayed one.
    void AddGoodBlock(std::span<int16_t> block);

    // Writes a made-up block in place of one that is missing.
    void ConcealBlock(std::span<int16_t> out);

private:
    static constexpr size_t kMaxPitch = 240;
    static constexpr size_t kMaxOverlap = kMaxPitch / 4;
    static constexpr size_t kHistory = 3 * kMaxPitch + kMaxOverlap;
    static constexpr int kSilentAfter = 6;

    // For 16 kHz; halved at 8 kHz.
    struct tSearch {
        size_t window = 320;
        size_t lags = 160;
        size_t maxPitch = kMaxPitch;
        size_t endOverlap = 64;
    };

    size_t FindPitch() const;
    void StartRepeating();
    void RepeatOneMorePeriod(std::span<int16_t> out);
    void JoinPeriods();
    int16_t NextRepeated();
    void FadeOut(std::span<int16_t> block) const;
    void PassThroughHistory(std::span<int16_t> block);

    size_t block_ = 0;
    tSearch search_;
    std::array<int16_t, kHistory> history_{};  // the newest sample last

    int missing_ = 0;  // blocks concealed in a row, counted up to kSilentAfter
    size_t pitch_ = 0;
    size_t overlap_ = 0;                       // a quarter of the pitch period
    std::array<int16_t, kHistory> periods_{};  // the history at the first loss; its end is repeated
    size_t repeated_ = 0;                      // how much of that end
    size_t position_ = 0;                      // in the repeated part
    std::array<int16_t, kMaxOverlap> tail_{};  // the last samples before the loss
};
