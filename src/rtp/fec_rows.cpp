/*
 * Multiplies a run of bytes by one factor in GF(256) and XORs the products into another run, with
 * eight loose bytes multiplied on the side. At run time the products come from kProducts, which
 * Multiply fills at compile time: a byte's low and high half each pick an entry, and the two are
 * XORed. AddRow takes AVX2 for 32 bytes and more where the processor has it, else the plain loop;
 * both give the same bytes.
 */
#include "rtp/fec_rows.h"

#include <array>

#if defined(__x86_64__)
#include <immintrin.h>
#endif

namespace {

constexpr uint8_t Multiply(uint32_t a, uint32_t b) {
    uint32_t product = 0;
    // Doubles `a` for each bit of `b` and takes 0x11D off when bit 7 moves out, so `a` stays a
    // byte: 2 x 0x80 doubles 2 seven times, past 0x80 to 0x100, which becomes 0x1D.
    for (; b; b >>= 1, a = a << 1 ^ (a & 0x80 ? 0x11D : 0)) {
        if (b & 1) product ^= a;
    }
    return static_cast<uint8_t>(product);
}

// A byte's product is the sum of those of its two halves.
struct Products {
    alignas(16) std::array<uint8_t, 16> low;
    alignas(16) std::array<uint8_t, 16> high;
};

constexpr std::array<Products, 256> kProducts = [] {
    std::array<Products, 256> products{};
    for (uint32_t factor = 0; factor < 256; ++factor) {
        for (uint32_t half = 0; half < 16; ++half) {
            products[factor].low[half] = Multiply(factor, half);
            products[factor].high[half] = Multiply(factor, half << 4);
        }
    }
    return products;
}();

#if defined(__x86_64__)
// 32 bytes from place 32 - n on leave n bytes out.
alignas(64) constexpr std::array<uint8_t, 64> kCoverEnd = [] {
    std::array<uint8_t, 64> mask{};
    for (size_t i = 32; i < 64; ++i) mask[i] = 0xFF;
    return mask;
}();

struct VectorTables {
    __m256i low;
    __m256i high;
};

__attribute__((target("avx2"))) inline __m256i MultiplyVector(__m256i bytes,
                                                              const VectorTables& tables) {
    const __m256i half = _mm256_set1_epi8(15);
    // The shift works on 16-bit lanes and drags in bits of the neighbouring byte. Masking with 15
    // removes them; a shuffle index with its top bit set would give 0.
    return _mm256_xor_si256(
        _mm256_shuffle_epi8(tables.low, _mm256_and_si256(bytes, half)),
        _mm256_shuffle_epi8(tables.high, _mm256_and_si256(_mm256_srli_epi16(bytes, 4), half)));
}

__attribute__((target("avx2"))) inline void AddVector(uint8_t* out, __m256i bytes,
                                                      const VectorTables& tables) {
    auto* const place = reinterpret_cast<__m256i*>(out);
    const __m256i sum = _mm256_xor_si256(_mm256_loadu_si256(place), MultiplyVector(bytes, tables));
    _mm256_storeu_si256(place, sum);
}

// For 32 bytes and more.
__attribute__((target("avx2"))) uint64_t AddRowVector(uint8_t* out, const uint8_t* in, size_t size,
                                                      const Products& products, uint64_t header) {
    const auto* const halves = reinterpret_cast<const __m128i*>(&products);
    const VectorTables tables = {_mm256_broadcastsi128_si256(_mm_load_si128(halves)),
                                 _mm256_broadcastsi128_si256(_mm_load_si128(halves + 1))};
    size_t done = 0;
    for (; done + 32 <= size; done += 32) {
        AddVector(out + done, _mm256_loadu_si256(reinterpret_cast<const __m256i*>(in + done)),
                  tables);
    }
    if (done != size) {
        // Once more over the end; what was added already counts as zeros.
        const size_t last = size - 32;
        // With 40 bytes, done is 32 and last is 8: the mask is read from place 8 on, so its first
        // 24 bytes are 0 and its last 8 let the fresh bytes through. Adding the 24 again would
        // cancel them.
        const __m256i fresh = _mm256_loadu_si256(
            reinterpret_cast<const __m256i*>(kCoverEnd.data() + 32 - (done - last)));
        const __m256i bytes = _mm256_loadu_si256(reinterpret_cast<const __m256i*>(in + last));
        AddVector(out + last, _mm256_and_si256(bytes, fresh), tables);
    }
    const __m256i product =
        MultiplyVector(_mm256_set1_epi64x(static_cast<int64_t>(header)), tables);
    return static_cast<uint64_t>(_mm256_extract_epi64(product, 0));
}

const bool hasVector = __builtin_cpu_supports("avx2");
#endif

}  // namespace

uint64_t AddRowPlain(uint8_t* out, const uint8_t* in, size_t size, uint8_t factor,
                     uint64_t header) {
    const Products& products = kProducts[factor];
    // Looks at the low 8 bits alone, so the shifted header needs no mask.
    const auto multiply = [&](uint64_t byte) {
        return static_cast<uint8_t>(products.low[byte & 15] ^ products.high[byte >> 4 & 15]);
    };
    for (size_t i = 0; i < size; ++i) out[i] ^= multiply(in[i]);
    uint64_t product = 0;
    for (int shift = 0; shift < 64; shift += 8) {
        product |= uint64_t{multiply(header >> shift)} << shift;
    }
    return product;
}

uint64_t AddRow(uint8_t* out, const uint8_t* in, size_t size, uint8_t factor, uint64_t header) {
#if defined(__x86_64__)
    // Shorter runs go the plain way, since the end step reaches back 32 bytes from the end.
    if (hasVector && size >= 32) return AddRowVector(out, in, size, kProducts[factor], header);
#endif
    return AddRowPlain(out, in, size, factor, header);
}
