// Trains the tables of the ZANT codec and writes them as C++ source to standard output.
//
//     train_zant speech.raw... > src/codecs/zant/zant_tables.cpp
//
// The input is 16-bit mono speech at 16 kHz without a header, which train_zant.sh prepares. The
// same input gives the same tables.

#include <algorithm>
#include <array>
#include <cmath>
#include <complex>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <memory>
#include <numbers>
#include <numeric>
#include <vector>

#include "codecs/zant/zant_enc_state.h"
#include "codecs/zant/zant_kernels.h"
#include "codecs/zant/zant_lsf_quantiser.h"

namespace {

// Drives the noise under the speech, the choice of first centres and the start of the dispersion
// responses; another value gives other tables.
constexpr uint32_t kSeed = 20;
constexpr int kClusterRounds = 30;
constexpr int kQuantiserRounds = 8;
// StoredDeviation keeps deviations small enough that Radix can't exceed this.
constexpr int kMaxRadix = 26;
constexpr int kBudget = 43;  // bits of an average index without its class

struct tSample {
    tZantLsf lsf;
    tZantLsf weights;
    // Set by Cluster at first and replaced by Reassign after each building of the tables.
    int lsfClass = 0;
};

using tMatrix = std::array<std::array<double, kZantOrder>, kZantOrder>;

// Row i of the axes belongs to spread[i], and Describe puts the widest axis first.
struct tCluster {
    std::array<double, kZantOrder> mean{};
    std::array<double, kZantOrder> spread{};  // standard deviation on each axis
    tMatrix axes{};                           // rows
    size_t count = 0;
};

std::vector<int16_t> ReadSpeech(const char* name) {
    std::ifstream file(name, std::ios::binary);
    std::vector<char> bytes((std::istreambuf_iterator<char>(file)),
                            std::istreambuf_iterator<char>());
    // A file that can't be opened ends here too. Nothing has gone to standard output by then,
    // since the tables are printed only at the very end.
    if (bytes.empty()) {
        std::fprintf(stderr, "%s: no speech\n", name);
        std::exit(1);
    }
    std::vector<int16_t> speech(bytes.size() / 2);
    std::memcpy(speech.data(), bytes.data(), speech.size() * 2);
    return speech;
}

// The spectra that the encoder will meet. Recordings often end below 7 kHz; faint noise stands for
// what a microphone adds above.
void CollectSamples(const std::vector<int16_t>& speech, uint32_t& seed,
                    std::vector<tSample>& samples) {
    // Each file starts with a fresh encoder state, while the seed is the caller's and runs on from
    // file to file.
    tZantEncState state;
    // Counts over the whole file, and loud frames in between don't reset it: the 8th quiet frame
    // is kept, then the 16th and so on.
    int quiet = 0;
    for (size_t start = 0; start + kZantFrame <= speech.size(); start += kZantFrame) {
        std::array<int16_t, kZantFrame> frame;
        double energy = 0;
        for (int i = 0; i < kZantFrame; ++i) {
            const int noise = static_cast<int>(zant_lcg(seed) % 9) - 4;
            // The clamp matters at full scale, where 32767 + 4 would wrap to a negative sample.
            frame[i] = static_cast<int16_t>(std::clamp(speech[start + i] + noise, -32768, 32767));
            energy += frame[i] * frame[i];
        }
        // Has to come before quiet frames are skipped: the state needs every frame, or the next
        // spectrum would be taken across a gap.
        zant_push_speech(state, frame);
        // Pauses need a few classes, not most of them.
        if (std::sqrt(energy / kZantFrame) < 50 && ++quiet % 8 != 0) continue;
        const tZantSpectrum spectrum = zant_analyse_end(state);
        if (spectrum.valid)
            samples.push_back({spectrum.lsf, zant_lsf_weights(spectrum.lpc, spectrum.lsf)});
    }
}

// The squared distance, without weights. No root is needed, as it is only compared and used as a
// weight for drawing centres.
double Distance(const tZantLsf& lsf, const std::array<double, kZantOrder>& centre) {
    double sum = 0;
    for (int i = 0; i < kZantOrder; ++i) sum += (lsf[i] - centre[i]) * (lsf[i] - centre[i]);
    return sum;
}

// K-means: the centres are drawn first, then samples and centres are fitted to each other in turn.
// Only the class in each sample is kept; the centres are dropped, because Describe works out the
// means anew.
void Cluster(std::vector<tSample>& samples, uint32_t seed) {
    // Each new centre is drawn with a chance that grows with its distance to those chosen before.
    std::vector<std::array<double, kZantOrder>> centres(kZantLsfClasses);
    // Equal weights make the first draw even among all samples.
    std::vector<double> nearest(samples.size(), 1);
    for (auto& centre : centres) {
        // A point on the line of all weights laid end to end, which the loop below walks along.
        // With weights 1, 3 and 6 and a draw of 16384 it is 5; taking off 1 and 3 leaves 1, so the
        // third sample is chosen. The bound in the loop stops at the last sample if rounding
        // leaves a rest.
        double at = std::accumulate(nearest.begin(), nearest.end(), 0.0) * zant_lcg(seed) / 32768;
        size_t chosen = 0;
        while (chosen + 1 < samples.size() && (at -= nearest[chosen]) > 0) ++chosen;
        std::ranges::copy(samples[chosen].lsf, centre.begin());
        for (size_t n = 0; n < samples.size(); ++n) {
            const double distance = Distance(samples[n].lsf, centre);
            // After the first centre the starting ones must be replaced, not compared, since they
            // aren't distances.
            nearest[n] = &centre == &centres[0] ? distance : std::min(nearest[n], distance);
        }
    }
    for (int round = 0; round < kClusterRounds; ++round) {
        std::vector<std::array<double, kZantOrder>> sums(kZantLsfClasses);
        std::vector<size_t> counts(kZantLsfClasses);
        for (tSample& sample : samples) {
            int best = 0;
            for (int c = 1; c < kZantLsfClasses; ++c)
                if (Distance(sample.lsf, centres[c]) < Distance(sample.lsf, centres[best]))
                    best = c;
            sample.lsfClass = best;
            ++counts[best];
            for (int i = 0; i < kZantOrder; ++i) sums[best][i] += sample.lsf[i];
        }
        // A class that no sample chose keeps its old centre, which also avoids dividing by zero.
        for (int c = 0; c < kZantLsfClasses; ++c)
            for (int i = 0; i < kZantOrder; ++i)
                if (counts[c]) centres[c][i] = sums[c][i] / static_cast<double>(counts[c]);
    }
}

// Eigenvectors of a symmetric matrix by Jacobi's rotations; `m` ends up diagonal.
tMatrix Diagonalise(tMatrix& m) {
    // Starts as the identity and takes part in each rotation, so that row i ends up as the
    // eigenvector for m[i][i].
    tMatrix vectors{};
    for (int i = 0; i < kZantOrder; ++i) vectors[i][i] = 1;
    for (int sweep = 0; sweep < 50; ++sweep) {
        for (int p = 0; p < kZantOrder; ++p) {
            for (int q = p + 1; q < kZantOrder; ++q) {
                // An element that is already nearly zero needs no rotation, and skipping it avoids
                // dividing by zero. It also makes the later sweeps cheap, as the number of sweeps
                // is fixed.
                if (std::fabs(m[p][q]) < 1e-18) continue;
                const double theta = (m[q][q] - m[p][p]) / (2 * m[p][q]);
                // The smaller of the two possible tangents, so no rotation exceeds 45 degrees. For
                // 2 and 2 on the diagonal and 1 beside them, theta is 0 and t is 1; the diagonal
                // becomes 1 and 3 and the element between them 0.
                const double t =
                    (theta < 0 ? -1 : 1) / (std::fabs(theta) + std::sqrt(theta * theta + 1));
                const double c = 1 / std::sqrt(t * t + 1), s = t * c;
                // Columns first, then rows: only both together keep the matrix symmetric and its
                // eigenvalues unchanged.
                for (int k = 0; k < kZantOrder; ++k) {
                    const double a = m[k][p], b = m[k][q];
                    m[k][p] = c * a - s * b;
                    m[k][q] = s * a + c * b;
                }
                for (int k = 0; k < kZantOrder; ++k) {
                    const double a = m[p][k], b = m[q][k];
                    m[p][k] = c * a - s * b;
                    m[q][k] = s * a + c * b;
                }
                for (int k = 0; k < kZantOrder; ++k) {
                    const double a = vectors[p][k], b = vectors[q][k];
                    vectors[p][k] = c * a - s * b;
                    vectors[q][k] = s * a + c * b;
                }
            }
        }
    }
    return vectors;
}

// Takes the mean and principal axes of the samples now in the class. It needs two passes, because
// the covariance is taken about the finished mean.
tCluster Describe(const std::vector<tSample>& samples, int lsfClass) {
    tCluster cluster;
    for (const tSample& sample : samples) {
        if (sample.lsfClass != lsfClass) continue;
        ++cluster.count;
        for (int i = 0; i < kZantOrder; ++i) cluster.mean[i] += sample.lsf[i];
    }
    // At least 1, so that an empty class gets zeros and not NaN; its axes are then the plain
    // coordinates.
    const double count = static_cast<double>(std::max<size_t>(cluster.count, 1));
    for (double& value : cluster.mean) value /= count;

    tMatrix covariance{};
    for (const tSample& sample : samples) {
        if (sample.lsfClass != lsfClass) continue;
        for (int i = 0; i < kZantOrder; ++i)
            for (int j = 0; j < kZantOrder; ++j)
                covariance[i][j] +=
                    (sample.lsf[i] - cluster.mean[i]) * (sample.lsf[j] - cluster.mean[j]) / count;
    }
    // From here on the diagonal of the covariance holds the variances along the axes, which the
    // sort and the spreads below rely on.
    const tMatrix vectors = Diagonalise(covariance);
    // Indices are sorted, not the values, so that each axis stays with its variance.
    std::array<int, kZantOrder> order;
    std::iota(order.begin(), order.end(), 0);
    std::ranges::sort(order, [&](int a, int b) { return covariance[a][a] > covariance[b][b]; });
    for (int i = 0; i < kZantOrder; ++i) {
        cluster.axes[i] = vectors[order[i]];
        // The floor keeps a variance that rounding made slightly negative out of the root; no
        // spread falls below 0.0001.
        cluster.spread[i] = std::sqrt(std::max(covariance[order[i]][order[i]], 1e-8));
    }
    return cluster;
}

// All axes get the same step: levels in proportion to their range.
const double kLevelsPerDeviation =
    std::exp(kBudget * std::numbers::ln2 / 20 + 8.742277155717426 / 2) / std::sqrt(6.0) / 131072;

// Rounds to the nearest whole number of levels, but at least 1, which adds nothing to the index. A
// deviation of 10000 gives about 10.9 and so 11 levels; one of 100 gives about 0.1 and so 1.
uint8_t Radix(int16_t deviation) {
    return static_cast<uint8_t>(std::max(1.0, std::floor(deviation * kLevelsPerDeviation + 0.5)));
}

// The tables hold half the range of a triangular density, which is sqrt(6) standard deviations.
int16_t StoredDeviation(double spread, double factor) {
    // Just under the point where Radix would round up to one level more. It is about 24200, so the
    // result also fits 16 bits.
    const double widest = (kMaxRadix + 0.49) / kLevelsPerDeviation;
    // A spread of 0.02 with factor 1 becomes about 6421, for which Radix gives 7 levels.
    const double deviation = std::sqrt(6.0) * spread * factor * 131072;
    return static_cast<int16_t>(std::lround(std::clamp(deviation, 1.0, widest)));
}

// The logarithm of the product of all radices, on top of 4 fixed bits; 7 levels add 2.8 bits. It
// goes through the same rounding as the tables, so it counts what will really be stored.
double IndexBits(const tCluster& cluster, double factor) {
    double bits = 4;
    for (const double spread : cluster.spread)
        bits += std::log2(Radix(StoredDeviation(spread, factor)));
    return bits;
}

// The range that uses a length of index to the full.
double FitRange(const tCluster& cluster, int bits) {
    // Bisection works because a larger factor never lowers the number of bits. The bits move in
    // steps, as the levels are whole numbers, so the search closes in on the last step that fits.
    // Low is returned because it is the side that was found to fit; if even 10 fits, the result
    // comes close to 10.
    double low = 0.1, high = 10;
    for (int i = 0; i < 50; ++i) {
        const double middle = (low + high) / 2;
        (IndexBits(cluster, middle) <= bits ? low : high) = middle;
    }
    return low;
}

void BuildLsfTables(const std::vector<tSample>& samples, tZantLsfTables& tables) {
    std::vector<tCluster> clusters;
    for (int c = 0; c < kZantLsfClasses; ++c) clusters.push_back(Describe(samples, c));
    // Clusters are put in order of the bits they need and slots in order of the bits they have,
    // and then paired: the widest cluster gets the longest index. The classes in the samples
    // therefore don't match the tables until Reassign has run.
    std::ranges::sort(clusters, [](const tCluster& a, const tCluster& b) {
        return IndexBits(a, 1) > IndexBits(b, 1);
    });
    std::array<int, kZantLsfClasses> slots;
    std::iota(slots.begin(), slots.end(), 0);
    // Stable, so slots of equal length keep their order and the result can be repeated.
    std::ranges::stable_sort(slots, [](int a, int b) { return kZantLsfBits[a] > kZantLsfBits[b]; });

    for (int n = 0; n < kZantLsfClasses; ++n) {
        const int c = slots[n];
        const tCluster& cluster = clusters[n];
        const double factor = FitRange(cluster, kZantLsfBits[c]);
        std::fprintf(stderr,
                     "class %2d: %6zu spectra, %4.1f bits by nature, %d given, range %.2f\n", c,
                     cluster.count, IndexBits(cluster, 1), kZantLsfBits[c], factor);
        for (int i = 0; i < kZantOrder; ++i) {
            // The scale is 32768 to 1, so a mean of 0.25 is stored as 8192.
            tables.mean[c][i] = static_cast<int16_t>(std::lround(cluster.mean[i] * 32768));
            tables.deviation[c][i] = StoredDeviation(cluster.spread[i], factor);
            // Derived from the rounded deviation in the table, not from the spread, so that the
            // two entries agree.
            tables.radix[c][i] = Radix(tables.deviation[c][i]);
            // An axis along a single coordinate has an element of 1, which would be 32768 and not
            // fit; the clamp makes it 32767.
            for (int j = 0; j < kZantOrder; ++j)
                tables.transform[c][i][j] = static_cast<int16_t>(
                    std::clamp(std::lround(cluster.axes[i][j] * 32768), -32768l, 32767l));
        }
    }
}

// Moves each spectrum to the class that now codes it best.
void Reassign(const tZantLsfTables& tables, std::vector<tSample>& samples) {
    // Made anew in each round, since the tables have changed since the last one.
    const auto quantiser = std::make_unique<tZantLsfQuantiser>(tables);
    double error = 0;
    for (tSample& sample : samples) {
        const tZantLsfIndex index = quantiser->Quantise(sample.lsf, sample.weights);
        // The index carries its class as the remainder, and this is the numbering of the tables,
        // unlike the one that the sample had before.
        sample.lsfClass = static_cast<int>(index.index % kZantLsfClasses);
        const tZantLsf lsf = quantiser->Dequantise(index.index);
        for (int i = 0; i < kZantOrder; ++i)
            error += (lsf[i] - sample.lsf[i]) * (lsf[i] - sample.lsf[i]);
    }
    // Goes to standard error because standard output carries the source. A frequency of 1 stands
    // for 8000 Hz, so a steady error of 0.01 shows as 80 Hz. The weights steer the choice of index
    // but don't count here.
    std::fprintf(stderr, "rms error %.1f Hz\n\n",
                 8000 * std::sqrt(error / static_cast<double>(samples.size() * kZantOrder)));
}

// Lloyd and Max, for a triangular density on [-1, 1]: the negative half of the levels and, between
// them, the thresholds.
std::vector<float> MasterQuantiser(int levels) {
    // The other half follows by symmetry. An odd number of levels also has one at 0, which is left
    // out.
    const int half = levels / 2;
    std::vector<double> level(half), limit(half + 1, -1);
    // Evenly spaced to start with: four levels begin at -0.75 and -0.25. The outermost limit stays
    // at -1 throughout.
    for (int k = 0; k < half; ++k) level[k] = -1 + (2.0 * k + 1) / levels;
    for (int round = 0; round < 20000; ++round) {
        for (int k = 1; k < half; ++k) limit[k] = (level[k - 1] + level[k]) / 2;
        // The last threshold lies halfway to the level at 0 if there is one, otherwise at 0
        // itself.
        limit[half] = levels % 2 ? level[half - 1] / 2 : 0;
        for (int k = 0; k < half; ++k) {
            // The level moves to the centre of mass of its interval under the density 1 + x. From
            // -1 to 0 that is -1/6 over 1/2, or -1/3.
            const double a = limit[k], b = limit[k + 1];
            level[k] =
                ((b * b - a * a) / 2 + (b * b * b - a * a * a) / 3) / (b - a + (b * b - a * a) / 2);
        }
    }
    std::vector<float> result;
    // Level and threshold alternate. For an even number the last threshold is 0 and isn't written,
    // so either way there is one value fewer than levels.
    for (int k = 0; k < half; ++k) {
        result.push_back(static_cast<float>(level[k]));
        if (k + 1 < half || levels % 2) result.push_back(static_cast<float>(limit[k + 1]));
    }
    return result;
}

// A response that begins as given and has a flat spectrum, found by restoring one and the other in
// turn.
std::vector<float> Dispersion(std::array<double, 5> start, uint32_t seed) {
    constexpr int n = kZantSubframe;
    std::vector<double> x(n);
    // The seed is a copy, so both responses start from the same noise and differ only through
    // their given beginnings.
    for (double& value : x) value = zant_lcg(seed) / 32768.0 - 0.5;
    for (int round = 0; round < 1000; ++round) {
        // Restores the beginning, which the flattening at the end of the last round has shifted.
        std::ranges::copy(start, x.begin());
        std::vector<std::complex<double>> spectrum(n);
        for (int k = 0; k < n; ++k) {
            for (int i = 0; i < n; ++i)
                spectrum[k] += std::polar(x[i], -2 * std::numbers::pi * k * i / n);
            // Sets each magnitude to 1 and keeps the phase, which is all that is left to adapt.
            spectrum[k] /= std::abs(spectrum[k]);
        }
        for (int i = 0; i < n; ++i) {
            std::complex<double> sum = 0;
            for (int k = 0; k < n; ++k)
                sum += spectrum[k] * std::polar(1.0, 2 * std::numbers::pi * k * i / n);
            // The input is real, so the imaginary part is only rounding error. As this step comes
            // last, the result has the flat spectrum, while its beginning matches the given one
            // only as closely as the rounds have brought it.
            x[i] = sum.real() / n;
        }
    }
    return {x.begin(), x.end()};
}

template <class Range>
void PrintIntegers(const Range& values, const char* indent) {
    std::printf("%s{", indent);
    // Elements of 8 and 16 bits are widened to int when passed, so %d suits both.
    for (size_t i = 0; i < std::size(values); ++i) std::printf(i ? ", %d" : "%d", values[i]);
    std::printf("},\n");
}

// Nine significant digits are enough to read back the same float.
void PrintFloats(const std::vector<float>& values) {
    for (size_t i = 0; i < values.size(); ++i)
        std::printf("%s%.9g,%s", i % 8 ? " " : "    ", static_cast<double>(values[i]),
                    i % 8 == 7 || i + 1 == values.size() ? "\n" : "");
}

// The groups are matched to the members of the table type by position, so their order here has to
// follow its declaration.
void Print(const tZantLsfTables& tables) {
    std::printf(
        "// Written by tools/train_zant.cpp; don't edit.\n// clang-format off\n\n#include "
        "\"codecs/zant/zant_tables.h\"\n\n");
    std::printf("const tZantLsfTables kZantLsfTables = {\n    {\n");
    for (const auto& row : tables.deviation) PrintIntegers(row, "        ");
    std::printf("    },\n    {\n");
    for (const auto& axes : tables.transform) {
        std::printf("        {\n");
        for (const auto& row : axes) PrintIntegers(row, "            ");
        std::printf("        },\n");
    }
    std::printf("    },\n    {\n");
    for (const auto& row : tables.mean) PrintIntegers(row, "        ");
    std::printf("    },\n    {\n");
    for (const auto& row : tables.radix) PrintIntegers(row, "        ");
    std::printf("    },\n};\n\nconst float kZantMasterQuantiser[409] = {\n");
    // One zero, then levels - 1 values for each size: 16 + 17 + ... + 32 = 408, which with the
    // zero fills the 409 of the array.
    std::vector<float> master{0};
    for (int levels = 17; levels <= 33; ++levels) {
        const std::vector<float> one = MasterQuantiser(levels);
        master.insert(master.end(), one.begin(), one.end());
    }
    PrintFloats(master);
    std::printf("};\n\nconst float kZantDispersion[2][80] = {{\n");
    PrintFloats(Dispersion({0.2713, 0.2292, 0.2563, 0.0234, -0.0435}, kSeed));
    std::printf("}, {\n");
    PrintFloats(Dispersion({0.767, 0.0359, 0.1127, -0.0273, 0.0335}, kSeed));
    std::printf("}};\n");
}

}  // namespace

int main(int argc, char** argv) {
    uint32_t seed = kSeed;
    std::vector<tSample> samples;
    for (int i = 1; i < argc; ++i) CollectSamples(ReadSpeech(argv[i]), seed, samples);
    // Also catches a call without arguments. Later steps need samples: drawing a centre from none
    // would read past the end.
    if (samples.size() < 1000) {
        std::fprintf(stderr, "usage: train_zant speech.raw... > zant_tables.cpp\n");
        return 1;
    }
    Cluster(samples, kSeed);
    tZantLsfTables tables;
    // Classes and tables improve each other in turn. The last Reassign no longer changes what is
    // printed; it reports the error of the final tables.
    for (int round = 0; round < kQuantiserRounds; ++round) {
        BuildLsfTables(samples, tables);
        Reassign(tables, samples);
    }
    Print(tables);
    return 0;
}
