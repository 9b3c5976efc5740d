/*
 * Adds parity symbols to a word and uses them to repair it. The constructor fills the power and
 * logarithm tables, on which multiplication and division rest, and builds the generator polynomial
 * with them. Decode works in stages: syndromes show whether the word is damaged, FindLocator turns
 * them and the known erasures into a polynomial whose roots mark wrong positions, and a search
 * over the positions finds the errors. The word is changed only after these stages have succeeded.
 */
#include "rtp/reed_solomon.h"

#include <algorithm>

namespace {

// The field's polynomial for each m from 2 on.
constexpr std::array<uint32_t, 7> kFields = {0x7, 0xB, 0x13, 0x25, 0x43, 0x89, 0x11D};

}  // namespace

std::optional<tReedSolomon> tReedSolomon::Create(uint32_t m, uint32_t length, uint32_t parity) {
    if (m < 2 || m >= 2 + kFields.size() || length >= 1u << m) return std::nullopt;
    if (parity == 0 || parity > kMaxParity || parity >= length) return std::nullopt;
    return tReedSolomon(m, length, parity);
}

tReedSolomon::tReedSolomon(uint32_t m, uint32_t length, uint32_t parity)
    : order_((1u << m) - 1), length_(length), parity_(parity) {
    uint32_t symbol = 1;
    // The powers run to twice the order so that the sum of two logarithms needs no reduction.
    // Logarithms stop below the order, where the powers repeat from 1; going on would overwrite
    // the logarithm of 1.
    for (uint32_t i = 0; i <= 2 * order_; ++i) {
        power_[i] = static_cast<uint8_t>(symbol);
        if (i < order_) logarithm_[symbol] = static_cast<uint8_t>(i);
        symbol <<= 1;
        // For m = 4, 8 doubles to 16, which is outside the field, and 16 ^ 0x13 brings it back to
        // 3.
        if (symbol > order_) symbol ^= kFields[m - 2];
    }

    generator_[0] = 1;
    for (uint32_t i = 1; i <= parity; ++i) {
        // times (x - a^i)
        for (uint32_t j = i; j > 0; --j) {
            generator_[j] = generator_[j - 1] ^ Multiply(generator_[j], Power(i));
        }
        generator_[0] = Multiply(generator_[0], Power(i));
    }
}

void tReedSolomon::Encode(std::span<const uint8_t> data, std::span<uint8_t> parity) const {
    std::fill(parity.begin(), parity.end(), uint8_t{0});
    for (const uint8_t symbol : data) {
        // Long division, one symbol at a time, with the highest power of the remainder in
        // parity[0]. For m = 4 and one parity symbol, the data 1, 0 leave 2 and then 4.
        const uint8_t feedback = symbol ^ parity[0];
        for (uint32_t j = 1; j < parity_; ++j) {
            parity[j - 1] = parity[j] ^ Multiply(feedback, generator_[parity_ - j]);
        }
        parity[parity_ - 1] = Multiply(feedback, generator_[0]);
    }
}

uint8_t tReedSolomon::Evaluate(const tPolynomial& polynomial, uint8_t x) const {
    uint8_t value = 0;
    for (size_t i = polynomial.size(); i-- > 0;) value = Multiply(value, x) ^ polynomial[i];
    return value;
}

tReedSolomon::tPolynomial tReedSolomon::Syndromes(std::span<const uint8_t> word) const {
    tPolynomial syndromes{};
    for (uint32_t i = 0; i < parity_; ++i) {
        for (const uint8_t symbol : word) {
            // Horner's scheme at a^(i + 1), a root of the generator, so an undamaged word gives 0.
            syndromes[i] = Multiply(syndromes[i], Power(i + 1)) ^ symbol;
        }
    }
    return syndromes;
}

// times (1 - root x)
void tReedSolomon::MultiplyByRoot(tPolynomial& polynomial, uint8_t root) const {
    for (size_t i = polynomial.size() - 1; i > 0; --i) {
        polynomial[i] ^= Multiply(polynomial[i - 1], root);
    }
}

// Berlekamp and Massey's search for the shortest register that makes the syndromes. It begins with
// the register of the known positions.
tReedSolomon::tPolynomial tReedSolomon::FindLocator(const tPolynomial& syndromes,
                                                    std::span<const uint32_t> erasures) const {
    const auto known = static_cast<uint32_t>(erasures.size());
    tPolynomial locator{1};
    for (const uint32_t position : erasures) MultiplyByRoot(locator, Power(length_ - 1 - position));

    tPolynomial correction = locator;
    uint32_t registerLength = known;
    for (uint32_t step = known; step < parity_; ++step) {
        uint8_t discrepancy = 0;
        for (uint32_t i = 0; i <= step; ++i) {
            discrepancy ^= Multiply(locator[i], syndromes[step - i]);
        }
        std::shift_right(correction.begin(), correction.end(), 1);
        correction[0] = 0;
        if (discrepancy == 0) continue;

        const tPolynomial before = locator;
        for (size_t i = 0; i < locator.size(); ++i) {
            locator[i] ^= Multiply(discrepancy, correction[i]);
        }
        // The register grows only when it is too short to explain this step; the old one, scaled,
        // then becomes the next correction.
        if (2 * registerLength > step + known) continue;
        registerLength = step + 1 + known - registerLength;
        for (size_t i = 0; i < before.size(); ++i) correction[i] = Divide(before[i], discrepancy);
    }
    return locator;
}

int32_t tReedSolomon::Decode(std::span<uint8_t> word, std::span<const uint32_t> erasures) const {
    if (erasures.size() > parity_) return -1;
    const tPolynomial syndromes = Syndromes(word);
    // Erasures that happen to hold the right values end here too, as nothing is left to correct.
    if (std::ranges::all_of(syndromes, [](uint8_t s) { return s == 0; })) return 0;

    const tPolynomial locator = FindLocator(syndromes, erasures);
    uint32_t degree = parity_;
    while (degree > 0 && locator[degree] == 0) --degree;

    // The evaluator is syndromes x locator without the powers from `parity_` on; the derivative
    // keeps the odd powers, one lower.
    tPolynomial evaluator{};
    tPolynomial derivative{};
    for (uint32_t i = 0; i < parity_; ++i) {
        for (uint32_t j = 0; j <= i; ++j) evaluator[i] ^= Multiply(locator[j], syndromes[i - j]);
        if (i % 2 == 0) derivative[i] = locator[i + 1];
    }

    std::array<uint32_t, kMaxParity> positions;
    std::array<uint8_t, kMaxParity> errors;
    uint32_t found = 0;
    for (uint32_t position = 0; position < length_ && found < degree; ++position) {
        // The locator's roots are the inverses of the positions' powers. The last position has
        // power 0 and gives Power(order_), which is 1.
        const uint8_t inverse = Power(order_ - (length_ - 1 - position));
        if (Evaluate(locator, inverse) != 0) continue;
        const uint8_t slope = Evaluate(derivative, inverse);
        // A repeated root has slope 0, by which Divide can't divide.
        if (slope == 0) return -1;
        positions[found] = position;
        // For a single error e at power X the evaluator is e X and the slope X, so the quotient is
        // e.
        errors[found++] = Divide(Evaluate(evaluator, inverse), slope);
    }
    // Fewer roots inside the word than the degree promises means more damage than the parity can
    // repair.
    if (found != degree || found == 0) return -1;
    for (uint32_t i = 0; i < found; ++i) word[positions[i]] ^= errors[i];
    return static_cast<int32_t>(found);
}
