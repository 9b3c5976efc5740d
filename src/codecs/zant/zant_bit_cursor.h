#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <span>

// Bit position p is bit p % 8 of byte p / 8, counted from the least significant; fields are stored
// least significant bit first and may straddle bytes.

// Reads what others sent: beyond the end it delivers zeros and stays overrun.
class tZantBitReader {
public:
    explicit tZantBitReader(std::span<const uint8_t> data) : data_(data) {}

    uint64_t Read(uint32_t width) {
        uint64_t value = 0;
        if (width > Left()) {
            Overrun();
            return 0;
        }
        for (uint32_t done = 0; done < width;) {
            const uint32_t shift = position_ % 8;
            const uint32_t count = std::min(8 - shift, width - done);
            const uint64_t bits = (data_[position_ / 8] >> shift) & ((1u << count) - 1);
            value |= bits << done;
            done += count;
            position_ += count;
        }
        return value;
    }

    void Skip(size_t bits) {
        if (bits > Left())
            Overrun();
        else
            position_ += bits;
    }
    void Align() { position_ = std::min((position_ + 7) / 8 * 8, data_.size() * 8); }

    size_t Position() const { return position_; }
    size_t Left() const { return data_.size() * 8 - position_; }
    bool IsOverrun() const { return overrun_; }

private:
    void Overrun() {
        overrun_ = true;
        position_ = data_.size() * 8;
    }

    std::span<const uint8_t> data_;
    size_t position_ = 0;
    bool overrun_ = false;
};

// Clears each byte as it reaches it, so the bits behind the last field are 0. What doesn't fit is
// dropped, and the writer is full from then on.
class tZantBitWriter {
public:
    explicit tZantBitWriter(std::span<uint8_t> data) : data_(data) {}

    void Write(uint64_t value, uint32_t width) {
        if (full_ || width > data_.size() * 8 - position_) {
            full_ = true;
            return;
        }
        while (width > 0) {
            const uint32_t shift = position_ % 8;
            const uint32_t count = std::min(8 - shift, width);
            uint8_t& byte = data_[position_ / 8];
            if (shift == 0) byte = 0;
            byte |= static_cast<uint8_t>((value & ((1u << count) - 1)) << shift);
            value >>= count;
            width -= count;
            position_ += count;
        }
    }

    void Copy(tZantBitReader source, size_t bits) {
        for (; bits > 0; bits -= std::min<size_t>(bits, 32)) {
            const uint32_t width = static_cast<uint32_t>(std::min<size_t>(bits, 32));
            Write(source.Read(width), width);
        }
    }

    // Sets a bit that was written as 0.
    void SetBit(size_t position) {
        if (position < position_) data_[position / 8] |= static_cast<uint8_t>(1u << position % 8);
    }

    size_t Position() const { return position_; }
    size_t Bytes() const { return (position_ + 7) / 8; }
    bool IsFull() const { return full_; }
    std::span<const uint8_t> Written() const { return data_.first(Bytes()); }

private:
    std::span<uint8_t> data_;
    size_t position_ = 0;
    bool full_ = false;
};
