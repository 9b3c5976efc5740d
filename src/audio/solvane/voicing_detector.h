#pragma once

#include <array>
#include <cstdint>
#include <span>

// Finds the periodicity of voiced speech, at pitches from about 67 to 200 Hz.
class tVoicingDetector {
public:
    static constexpr size_t kMaxBlock = 32;

    // `level`: the root mean square that always suffices; `noiseFactor`: how far above the noise
    // does.
    void Init(uint32_t rate, float level, float noiseFactor);
    // An even number of samples.
    bool Process(std::span<const int16_t> samples) { return Process(samples, CorrelateVector); }
    float GetVoicing() const { return voicing_; }  // 0 to 1

    // How much each sample resembles the one a lag earlier, smoothed. Lags are even, so that a
    // sample only meets those of its own parity. From the longest lag to the shortest.
    struct tLags {
        static constexpr size_t kMax = 80;
        alignas(16) std::array<float, kMax> correlations{};
        size_t count = 0;  // a multiple of 20
        float alpha = 0;
    };
    // `even` and `odd`: the history by parity, beginning with the partner of the longest lag;
    // `offset`: where the block itself begins there.
    using tCorrelate = void(tLags& lags, const float* even, const float* odd, size_t offset,
                            size_t pairs);
    static tCorrelate CorrelatePlain;
    static tCorrelate CorrelateVector;

    bool Process(std::span<const int16_t> samples, tCorrelate* correlate);

private:
    static constexpr size_t kHistory = 400;

    void FollowEnergy(std::span<const int16_t> samples);

    std::array<std::array<float, kHistory / 2>, 2> history_{};  // by parity
    tLags lags_;
    size_t longestLag_ = 0;  // in pairs
    float beta_ = 0;
    float minEnergy_ = 0;
    float noiseFactor_ = 1;
    float energy_ = 0;
    float noise_ = 0;
    float voicing_ = 0;
};
