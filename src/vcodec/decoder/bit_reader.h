#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

// The start of a received NAL unit, behind its header byte and without emulation prevention: enough
// for any parameter set that makes sense, and for every slice header's first fields.
class tUnitStart {
public:
    static constexpr size_t kMostBytes = 1024;

    explicit tUnitStart(std::span<const uint8_t> unit, size_t most = kMostBytes) {
        int zeros = 0;
        size_t at = 1;
        for (; at < unit.size() && size_ < std::min(most, kMostBytes); ++at) {
            if (zeros >= 2 && unit[at] == 3) {
                zeros = 0;
                continue;
            }
            zeros = unit[at] == 0 ? zeros + 1 : 0;
            bytes_[size_++] = unit[at];
        }
        is_whole_ = at >= unit.size();
    }

    std::span<const uint8_t> Bytes() const { return {bytes_.data(), size_}; }
    bool IsWhole() const { return is_whole_; }

    // Without the unit's last 1 and the zeros behind it.
    size_t PayloadBits() const {
        size_t size = size_;
        while (size > 0 && bytes_[size - 1] == 0) --size;
        if (size == 0) return 0;
        size_t bits = 8 * size - 1;
        for (uint8_t last = bytes_[size - 1]; (last & 1) == 0; last >>= 1) --bits;
        return bits;
    }

private:
    std::array<uint8_t, kMostBytes> bytes_;
    size_t size_ = 0;
    bool is_whole_ = false;
};

// Reads bits, the most significant first. Behind the end everything is 0, and Failed() tells.
class tBitReader {
public:
    explicit tBitReader(std::span<const uint8_t> bytes) : bytes_(bytes) {}

    uint32_t Bit() {
        if (position_ >= 8 * bytes_.size()) {
            failed_ = ran_out_ = true;
            return 0;
        }
        const uint32_t bit = bytes_[position_ / 8] >> (7 - position_ % 8) & 1;
        ++position_;
        return bit;
    }

    // Up to 32.
    uint32_t Bits(uint32_t count) {
        uint32_t value = 0;
        for (; count > 0; --count) value = value << 1 | Bit();
        return value;
    }

    uint32_t Ue() {
        uint32_t zeros = 0;
        while (!failed_ && Bit() == 0) {
            if (++zeros == 32) failed_ = true;  // no field is that large
        }
        return failed_ ? 0 : (uint32_t(1) << zeros) - 1 + Bits(zeros);
    }

    int32_t Se() {
        const uint32_t code = Ue();
        return code % 2 ? int32_t(code / 2 + 1) : -int32_t(code / 2);
    }

    void Fail() { failed_ = true; }  // what was read makes no sense
    size_t Position() const { return position_; }
    bool Failed() const { return failed_; }
    bool RanOut() const { return ran_out_; }

private:
    std::span<const uint8_t> bytes_;
    size_t position_ = 0;
    bool failed_ = false, ran_out_ = false;
};
