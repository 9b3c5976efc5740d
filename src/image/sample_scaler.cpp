/*
 * Scales samples bilinearly, after averaging squares of source samples when the picture shrinks a
 * lot. ScaleSamples turns destination columns and rows into source positions, then works through
 * strips of columns: Start fixes the columns of a strip, and WriteRow runs down its rows, blending
 * two source rows that were already weighed horizontally. These two rows are kept from one
 * WriteRow to the next, so Start has to come first for each strip. The buffers have fixed lengths,
 * and those limit how wide a strip can be.
 */
#include "image/sample_scaler.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "image/row_kernels.h"

namespace {

// Wide pictures are scaled in pieces, so that all work fits on the stack.
constexpr uint32_t kPiece = 256;         // samples of the destination
constexpr uint32_t kSourcePiece = 1024;  // samples of the source, after halving
constexpr uint32_t kMaxBytes = 4;

struct tPosition {
    uint32_t index;
    uint16_t fraction;  // of 256
};

// From a line of `from` samples to one of `to`.
class tPositions {
public:
    // `from` must be at least 1, or `from - 1` wraps. A single destination sample counts as one
    // step, which avoids dividing by 0. From 5 samples to 3, end_ is 1024 and steps_ is 2: sample
    // 1 lies at 512, index 2, and sample 2 at 1024, index 4, or with JustBefore at 1023, index 3
    // and fraction 255.
    tPositions(uint32_t from, uint32_t to, tLastSample last)
        : end_(uint64_t{from - 1} << 8),
          steps_(std::max(to, 2u) - 1),
          limit_(last == tLastSample::Exact || end_ == 0 ? end_ : end_ - 1) {}

    tPosition operator[](uint32_t i) const {
        const uint64_t position = std::min(i * end_ / steps_, limit_);
        return {static_cast<uint32_t>(position >> 8), static_cast<uint16_t>(position & 255)};
    }

private:
    uint64_t end_;
    uint32_t steps_;
    uint64_t limit_;
};

// The means of squares of samples, side by side. `add` sums up one sample's bytes.
template <typename Add>
void TakeMeans(const tSamples<const uint8_t>& source, const uint8_t* from, uint32_t halvings,
               uint32_t count, uint8_t* out, Add add) {
    const uint32_t size = 1u << halvings;
    for (uint32_t i = 0; i < count; ++i, from += size_t{source.step} << halvings) {
        std::array<uint32_t, kMaxBytes> sums;
        // Starting at half the number of samples rounds the mean to the nearest value. Without
        // halvings this and the shift are 0, so the bytes from `add` pass unchanged.
        sums.fill((size * size) / 2);
        for (uint32_t y = 0; y < size; ++y)
            for (uint32_t x = 0; x < size; ++x)
                add(from + y * source.stride + x * source.step, sums);
        for (uint32_t c = 0; c < source.bytes; ++c)
            *out++ = static_cast<uint8_t>(sums[c] >> (2 * halvings));
    }
}

// Scales some columns of the picture.
class tPieceScaler {
public:
    tPieceScaler(const tSamples<const uint8_t>& source, const tSamples<uint8_t>& destination,
                 uint32_t halvings)
        : source_(source),
          destination_(destination),
          halvings_(halvings),
          width_(source.width >> halvings),
          direct_(halvings == 0 && !source.rows) {}

    // Takes as many columns as fit; the column after them.
    uint32_t Start(uint32_t column, const tPositions& positions) {
        first_ = column;
        from_ = positions[column].index;
        // Rows built in made_ lie packed, whereas a direct row keeps the source's spacing.
        const uint32_t step = direct_ ? source_.step : source_.bytes;
        for (count_ = 0; count_ < kPiece && column < destination_.width; ++count_, ++column) {
            const tPosition at = positions[column];
            const uint32_t right = std::min(at.index + 1, width_ - 1);
            // made_ holds kSourcePiece samples, so a strip ends early when its source gets too
            // wide. The first column needs two samples at most, so at least one column is taken
            // and the caller's loop advances.
            if (!direct_ && right - from_ >= kSourcePiece) break;
            between_[count_] = {(at.index - from_) * step, (right - from_) * step,
                                static_cast<uint16_t>(256 - at.fraction), at.fraction};
            to_ = right + 1;
        }
        // The kept sums belong to the previous strip's columns, and the same row numbers are about
        // to come again.
        held_ = {kNone, kNone};
        return column;
    }

    void WriteRow(uint32_t row, tPosition at) {
        const uint32_t below = std::min(at.index + 1, (source_.height >> halvings_) - 1);
        // Two neighbouring rows differ in parity, so weighing the lower one leaves the upper one's
        // sums alone. At the bottom edge both are the same row.
        const uint16_t* upper = Weighed(at.index);
        const uint16_t* lower = Weighed(below);
        uint8_t* out =
            destination_.first + row * destination_.stride + size_t{first_} * destination_.step;
        const size_t bytes = size_t{count_} * destination_.bytes;
        if (!destination_.rows && destination_.step == destination_.bytes) {
            RowKernels().weighRows(upper, lower, at.fraction, {out, bytes});
            return;
        }
        std::array<uint8_t, kPiece * kMaxBytes> samples;
        RowKernels().weighRows(upper, lower, at.fraction, {samples.data(), bytes});
        if (destination_.rows) {
            destination_.rows->pack(samples.data(), out, count_);
        } else {
            // Samples that lie apart are copied one by one, so that the bytes between them, such
            // as YUY2's other channels, stay untouched.
            for (uint32_t i = 0; i < count_; ++i, out += destination_.step)
                std::memcpy(out, &samples[i * destination_.bytes], destination_.bytes);
        }
    }

private:
    static constexpr uint32_t kNone = UINT32_MAX;

    // Neighbouring rows take different places, so each is weighed only once.
    const uint16_t* Weighed(uint32_t row) {
        auto& sums = sums_[row % 2];
        if (held_[row % 2] != row) {
            held_[row % 2] = row;
            RowKernels().weighColumns(SourceRow(row), {between_.data(), count_}, source_.bytes,
                                      sums.data());
        }
        return sums.data();
    }

    std::span<const uint8_t> SourceRow(uint32_t row) {
        // One halved sample stands for a square of 1 << halvings_ source samples, so row and
        // column both grow by that factor.
        const uint8_t* from = source_.first + (size_t{row} << halvings_) * source_.stride +
                              (size_t{from_} << halvings_) * source_.step;
        const uint32_t count = to_ - from_;
        // Ends with the last sample's own bytes, not with a whole step, because a kernel may read
        // up to the end of the span.
        if (direct_) return {from, size_t{count - 1} * source_.step + source_.bytes};
        const std::span<uint8_t> made(made_.data(), size_t{count} * source_.bytes);
        if (halvings_ == 1 && !source_.rows && source_.step == source_.bytes) {
            RowKernels().halve(from, from + source_.stride, source_.bytes, made);
            return made;
        }
        const auto means = [&](auto add) {
            TakeMeans(source_, from, halvings_, count, made_.data(), add);
        };
        if (source_.rows) {
            means([this](const uint8_t* sample, auto& sums) {
                std::array<uint8_t, 3> bgr;
                source_.rows->unpack(sample, bgr.data(), 1);
                for (int c = 0; c < 3; ++c) sums[c] += bgr[c];
            });
        } else {
            means([this](const uint8_t* sample, auto& sums) {
                for (uint32_t c = 0; c < source_.bytes; ++c) sums[c] += sample[c];
            });
        }
        return made;
    }

    const tSamples<const uint8_t>& source_;
    const tSamples<uint8_t>& destination_;
    const uint32_t halvings_;
    const uint32_t width_;  // of the halved source
    const bool direct_;     // the source's own rows will do

    uint32_t first_ = 0, count_ = 0;  // columns of the destination
    uint32_t from_ = 0, to_ = 0;      // samples of the halved source
    std::array<tBetween, kPiece> between_;
    std::array<uint8_t, kSourcePiece * kMaxBytes> made_;
    std::array<uint32_t, 2> held_{};
    std::array<std::array<uint16_t, kPiece * kMaxBytes + 1>, 2> sums_;
};

}  // namespace

uint32_t CountHalvings(uint32_t width, uint32_t height, uint32_t newWidth, uint32_t newHeight) {
    // 4096 * 4096 samples of 255 and half their number add up to 4286578688, just below 2^32.
    constexpr uint32_t kMost = 12;  // whose sums fit 32 bits
    uint32_t halvings = 0;
    // Both sides must still be more than twice the new size, so halving never goes below it.
    // 1000x800 to 100x100 gives 2 halvings: at 250x200 the height is no longer above 200.
    while (halvings < kMost && width >> halvings > uint64_t{newWidth} * 2 &&
           height >> halvings > uint64_t{newHeight} * 2)
        ++halvings;
    return halvings;
}

void ScaleSamples(const tSamples<const uint8_t>& source, const tSamples<uint8_t>& destination,
                  uint32_t halvings, tLastSample last) {
    const tPositions columns(source.width >> halvings, destination.width, last);
    const tPositions rows(source.height >> halvings, destination.height, last);
    tPieceScaler piece(source, destination, halvings);
    for (uint32_t column = 0; column < destination.width;) {
        column = piece.Start(column, columns);
        for (uint32_t row = 0; row < destination.height; ++row) piece.WriteRow(row, rows[row]);
    }
}
