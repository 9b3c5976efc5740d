#include "codecs/g729/codebook.h"

#include "codecs/g729/filters.h"
#include "codecs/g729/pitch.h"

namespace g729 {

namespace {

constexpr int kTracks = 5;  // track t holds positions t, t + 5, ... t + 35
constexpr int kSteps = 8;

// By track and step, so that the 8 positions of a track lie side by side.
constexpr int Position(int place) {
    return place % kSteps * kTracks + place / kSteps;
}
constexpr auto kPlaces = [] {
    std::array<uint8_t, kSubframe> places{};
    for (int place = 0; place < kSubframe; ++place)
        places[Position(place)] = static_cast<uint8_t>(place);
    return places;
}();

// Correlations of the response with itself at two pulses, all in the order of places.
using tCorrelations = std::array<std::array<int16_t, kSubframe>, kSubframe>;

void Cor_h(const tSubframe& response, tCorrelations& rr) {
    int32_t energy = 0;
    for (const int16_t x : response) energy = L_mac(energy, x, x);
    const int shift = energy >> 16 > 32000 ? -1 : norm_l(energy) / 2;
    tSubframe h;
    for (int i = 0; i < kSubframe; ++i) h[i] = shl(response[i], shift);

    // The later a pulse, the less of its response is left in the subframe.
    for (int distance = 0; distance < kSubframe; ++distance) {
        int32_t sum = 0;
        for (int i = 0; i + distance < kSubframe; ++i) {
            sum = L_mac(sum, h[i], h[i + distance]);
            const int b = kPlaces[kSubframe - 1 - i], a = kPlaces[kSubframe - 1 - i - distance];
            rr[a][b] = rr[b][a] = extract_h(sum);
        }
    }
}

// Two pulses, and how well all that are placed so far match: correlation squared over energy.
struct tPair {
    int a = 0;
    int b = 0;
    int16_t sum = 0;
    int16_t square = -1;
    int16_t energy = 1;

    bool IsWorseThan(int16_t otherSquare, int16_t otherEnergy) const {
        return int32_t{energy} * otherSquare > int32_t{square} * otherEnergy;
    }
};

// The search of one codebook; arrays are in the order of places.
struct tSearch {
    const std::array<int16_t, kSubframe>& dn;  // backward-filtered target, without its signs
    const tCorrelations& rr;                   // with both signs

    // A pulse at one of the two highest places of track `a`, and the best partner on track `b`.
    tPair First(int a, int b) const {
        tPair best;
        int previous = -1;
        for (int i = 0; i < 2; ++i) {
            int highest = -1;
            for (int place = a * kSteps; place < (a + 1) * kSteps; ++place)
                if (place != previous && (highest < 0 || dn[place] > dn[highest])) highest = place;
            previous = highest;
            const int32_t alone = L_mult(rr[highest][highest], 8192);
            for (int place = b * kSteps; place < (b + 1) * kSteps; ++place) {
                int32_t energy = L_mac(alone, rr[highest][place], 16384);
                energy = L_mac(energy, rr[place][place], 8192);
                Keep(best, highest, place, add(dn[highest], dn[place]), L_round(energy));
            }
        }
        return best;
    }

    // Any two places on tracks `a` and `b`, on top of `first`.
    tPair Second(const tPair& first, int a, int b) const {
        int16_t vector[kSteps];  // what each place on track b adds
        for (int i = 0; i < kSteps; ++i) {
            const int place = b * kSteps + i;
            int32_t energy = L_mult(rr[first.a][place], 8192);
            energy = L_mac(energy, rr[first.b][place], 8192);
            vector[i] = L_round(L_mac(energy, rr[place][place], 4096));
        }
        tPair best;
        const int32_t placed = L_mult(first.energy, 8192);
        for (int place = a * kSteps; place < (a + 1) * kSteps; ++place) {
            const int16_t sum = add(first.sum, dn[place]);
            int32_t energy = L_mac(placed, rr[first.a][place], 4096);
            energy = L_mac(energy, rr[first.b][place], 4096);
            energy = L_mac(energy, rr[place][place], 2048);
            for (int i = 0; i < kSteps; ++i) {
                const int last = b * kSteps + i;
                const int32_t all = L_mac(L_mac(energy, rr[place][last], 4096), vector[i], 16384);
                Keep(best, place, last, add(sum, dn[last]), L_round(all));
            }
        }
        return best;
    }

private:
    static void Keep(tPair& best, int a, int b, int16_t sum, int16_t energy) {
        const int16_t square = mult(sum, sum);
        if (best.IsWorseThan(square, energy)) best = {a, b, sum, square, energy};
    }
};

// Places of the four pulses, on tracks 0, 1, 2 and 3 or 4.
std::array<int, 4> FindPulses(const tSearch& search) {
    std::array<int, 4> places = {0, 8, 16, 24};
    tPair best;
    for (const int track : {3, 4}) {
        const tPair a = search.First(2, track), b = search.Second(a, 0, 1);
        if (best.IsWorseThan(b.square, b.energy)) {
            best = b;
            places = {b.a, b.b, a.a, a.b};
        }
        const tPair c = search.First(track, 0), d = search.Second(c, 1, 2);
        if (best.IsWorseThan(d.square, d.energy)) {
            best = d;
            places = {c.b, d.a, d.b, c.a};
        }
    }
    return places;
}

tPulseCode D4i40_17_fast(const tSubframe& backward, tCorrelations& rr, const tSubframe& h) {
    std::array<int16_t, kSubframe> dn, sign, opposite;
    for (int place = 0; place < kSubframe; ++place) {
        const int16_t value = backward[Position(place)];
        dn[place] = abs_s(value);
        sign[place] = value < 0 ? -32768 : 32767;
        opposite[place] = ~sign[place];
    }
    for (int a = 0; a < kSubframe; ++a) {
        const int own = a / kSteps * kSteps;  // pulses of one track never meet
        const auto& signs = sign[a] < 0 ? opposite : sign;
        for (int b = 0; b < kSubframe; b += kSteps) {
            if (b == own) continue;
            for (int i = b; i < b + kSteps; ++i) rr[a][i] = mult(rr[a][i], signs[i]);
        }
    }

    tPulseCode result{};
    const std::array<int, 4> places = FindPulses({dn, rr});
    std::array<int, 4> steps;
    for (int i = 0; i < 4; ++i) {
        const int position = Position(places[i]);
        const bool isPositive = sign[places[i]] > 0;
        steps[i] = places[i] % kSteps;
        result.signs |= isPositive << i;
        result.code[position] = isPositive ? 8191 : -8192;
        for (int k = position; k < kSubframe; ++k) {
            int16_t& y = result.filtered[k];
            y = isPositive ? add(y, h[k - position]) : sub(y, h[k - position]);
        }
    }
    const int track = places[3] / kSteps - 3;
    result.positions = static_cast<int16_t>(steps[0] + 8 * steps[1] + 64 * steps[2] +
                                            512 * (2 * steps[3] + track));
    return result;
}

}  // namespace

tPulseCode ACELP_Code_A(const tSubframe& target, tSubframe h, int lag, int16_t sharp) {
    SharpenPitch(sharp, lag, h);
    tCorrelations rr;
    Cor_h(h, rr);
    tPulseCode result = D4i40_17_fast(Cor_h_X(h, target), rr, h);
    SharpenPitch(sharp, lag, result.code);
    return result;
}

}  // namespace g729
