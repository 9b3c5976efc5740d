#pragma once

#include <memory>
#include <vector>

#include "ars/ars_profile.h"

// The rates of the ZANT codec, and packet FEC between them: the lower the rate, the more frames
// share a packet.
class tArsAudioProfile final : public tiArsProfile {
public:
    // `rates` in bit/s, ascending, at least one.
    tArsAudioProfile(uint32_t codecType, std::vector<uint32_t> rates, uint32_t maximumGrouping);

    bool IsVideo() const override { return false; }
    void SetRateRange(uint32_t minimum, uint32_t maximum) override;
    uint32_t BitrateOf(const tArsMode& mode) const override;
    void Normalise(tArsMode& mode) const override;
    void SetRate(uint32_t rate, tArsMode& mode) const override;
    void SetBelowRate(uint32_t rate, tArsMode& mode) const override;
    bool RateUp(tArsMode& mode) const override;
    void BackTo(const tArsMode& saved, tArsMode& mode) const override;
    bool Step(int32_t steps, tArsMode& mode) const override;
    bool Scale(uint32_t numerator, uint32_t denominator, tArsMode& mode) const override;
    void Describe(const tArsMode& mode, std::span<char> text) const override;

private:
    uint32_t Last() const { return static_cast<uint32_t>(rates_.size() - 1); }
    uint32_t HighestUpTo(uint32_t rate) const;  // 0 when none is that low
    uint32_t Clamp(uint32_t index) const;
    uint32_t GroupingOf(uint32_t index) const;
    uint32_t GroupingForNext(uint32_t index, uint32_t current) const;
    void Use(uint32_t index, tArsMode& mode) const;
    bool MoveTo(int64_t index, tArsMode& mode) const;

    const uint32_t codecType_;
    const std::vector<uint32_t> rates_;
    const uint32_t maximumGrouping_;
    uint32_t lowest_ = 0;  // allowed places in the list
    uint32_t highest_;
};

// Of the built-in codec whose rate is adapted.
std::unique_ptr<tArsAudioProfile> CreateArsAudioProfile();
