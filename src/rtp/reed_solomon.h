#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>

// A systematic Reed-Solomon code over GF(2^m), with symbols in bytes. A word of N symbols begins
// with its data; the parity symbols behind them are the remainder of a division by (x - a)(x -
// a^2)...(x - a^parity). Both ends must agree on every byte of it.
class tReedSolomon {
public:
    static constexpr uint32_t kMaxParity = 32;

    // m from 2 to 8, N up to 2^m - 1, and at least one data symbol. Else nothing.
    static std::optional<tReedSolomon> Create(uint32_t m, uint32_t length, uint32_t parity);

    // `parity` has as many symbols as the code was made for, `data` the rest of the word.
    void Encode(std::span<const uint8_t> data, std::span<uint8_t> parity) const;

    // Corrects the word in place. `erasures`: positions known to be wrong; each costs one parity
    // symbol and any other error two. Returns how many symbols were corrected, or -1 with the word
    // as it was.
    int32_t Decode(std::span<uint8_t> word, std::span<const uint32_t> erasures) const;

    // Of the field's primitive element; up to twice the order.
    uint8_t Power(uint32_t exponent) const { return power_[exponent]; }
    uint8_t Multiply(uint8_t a, uint8_t b) const {
        return a && b ? Power(uint32_t{logarithm_[a]} + logarithm_[b]) : uint8_t{0};
    }
    uint8_t Divide(uint8_t a, uint8_t b) const {
        return a ? Power(uint32_t{logarithm_[a]} + order_ - logarithm_[b]) : uint8_t{0};
    }

private:
    using tPolynomial = std::array<uint8_t, kMaxParity + 1>;  // the lowest power first

    tReedSolomon(uint32_t m, uint32_t length, uint32_t parity);
    uint8_t Evaluate(const tPolynomial& polynomial, uint8_t x) const;
    void MultiplyByRoot(tPolynomial& polynomial, uint8_t root) const;
    tPolynomial Syndromes(std::span<const uint8_t> word) const;
    tPolynomial FindLocator(const tPolynomial& syndromes, std::span<const uint32_t> erasures) const;

    const uint32_t order_;  // 2^m - 1
    const uint32_t length_;
    const uint32_t parity_;
    std::array<uint8_t, 2 * 255 + 1> power_{};
    std::array<uint8_t, 256> logarithm_{};
    tPolynomial generator_{};
};
