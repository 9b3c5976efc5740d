#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <span>

// Writes bits, the most significant first, into one slice group's share of the output buffer.
// What doesn't fit is dropped and remembered: the picture then fails as a whole.
class h264e_bitstream {
public:
    void Open(std::span<uint8_t> region) {
        start_ = next_ = region.data();
        end_ = region.data() + region.size();
        cache_ = 0;
        pending_ = 0;
        overflowed_ = false;
    }

    // The `bits` low bits of `value`; no higher bit may be set. 1 to 32.
    void Put(uint32_t bits, uint32_t value) {
        cache_ = cache_ << bits | value;
        pending_ += bits;
        if (pending_ >= 32) StoreWord();
    }

    uint32_t BitsWritten() const { return uint32_t(next_ - start_) * 8 + pending_; }
    uint32_t BytePosition() const { return BitsWritten() / 8; }
    // Whole bytes that surely fit.
    size_t Room() const { return size_t(end_ - next_) < 4 ? 0 : size_t(end_ - next_) - 4; }
    bool Overflowed() const { return overflowed_; }
    const uint8_t* Data() const { return start_; }

    // Stores the whole bytes that still wait. Writing may go on afterwards.
    void Flush() {
        const uint32_t bytes = pending_ / 8;
        if (size_t(end_ - next_) < bytes) {
            overflowed_ = true;
            return;
        }
        for (uint32_t i = 0; i < bytes; ++i) next_[i] = uint8_t(cache_ >> (pending_ - 8 * (i + 1)));
    }

private:
    void StoreWord() {
        pending_ -= 32;
        if (end_ - next_ < 4) {
            overflowed_ = true;
            return;
        }
        const uint32_t word = __builtin_bswap32(uint32_t(cache_ >> pending_));
        __builtin_memcpy(next_, &word, sizeof word);
        next_ += 4;
    }

    uint8_t* start_ = nullptr;
    uint8_t* next_ = nullptr;
    uint8_t* end_ = nullptr;
    uint64_t cache_ = 0;    // its low `pending_` bits wait to be stored
    uint32_t pending_ = 0;  // 0 to 31 between calls
    bool overflowed_ = false;
};

inline void h264e_put_ue(h264e_bitstream& bs, uint32_t value) {
    const uint64_t code = uint64_t(value) + 1;
    const auto digits = uint32_t(std::bit_width(code));
    if (digits <= 16) {
        bs.Put(2 * digits - 1, uint32_t(code));
        return;
    }
    bs.Put(digits - 1, 0);
    bs.Put(1, 1);
    bs.Put(digits - 1, uint32_t(code - (uint64_t(1) << (digits - 1))));
}

inline void h264e_put_se(h264e_bitstream& bs, int32_t value) {
    h264e_put_ue(bs, value > 0 ? 2 * uint32_t(value) - 1 : 2 * (0 - uint32_t(value)));
}

inline void h264e_put_trailing_bits(h264e_bitstream& bs) {
    bs.Put(1, 1);
    const uint32_t odd = bs.BitsWritten() % 8;
    if (odd != 0) bs.Put(8 - odd, 0);
}
