#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <utility>

#include "ars/ars_profile.h"
#include "ars/loss_stat_collector.h"

// The channel behind rate control. False: it has no encoder.
class tiArsStreamControl {
public:
    virtual bool ApplyMode(const tArsMode& mode) = 0;
    virtual bool GetCurrentMode(tArsMode& mode) = 0;
    virtual bool GetLossReport(const tArsFeedbackRecord& record,
                               tLossStatCollector::Match& match) = 0;
    virtual void RequestRefresh() = 0;
    virtual void RequestKeyPicture() = 0;
    virtual void OnReportDue(uint32_t now, uint32_t participant) = 0;  // to that one

protected:
    ~tiArsStreamControl() = default;
};

// The stream whose rate is adapted, with what its analyzers and the controller remember of it.
struct tArsStream {
    tArsStream(uint32_t now, std::unique_ptr<tiArsProfile> p, tiArsStreamControl& c)
        : profile(std::move(p)), control(c), lastChange(now), lastCut(now), pausedAt(now) {}

    bool on = false;
    std::unique_ptr<tiArsProfile> profile;
    tiArsStreamControl& control;

    uint32_t feedbackCount = 0;  // since the last change
    uint32_t lastChange;
    uint32_t changePeriod = 2000;

    // Changes that the next step makes.
    bool lossCut = false;
    uint32_t queue = 0;                   // ms that a packet had to wait
    std::optional<uint32_t> fittingRate;  // bit/s, of a line that is or was too full
    uint32_t lastCut;
    uint32_t pausedAt;  // as reports stayed out
    // Pictures were lost in the full queue, and who asks for a new one waits on the way back.
    std::optional<uint32_t> keyPictureAt;
    std::optional<uint32_t> tooMuchSince;  // even the lowest mode
    uint32_t roundTripPeriod = 200;

    std::optional<tArsMode> saved;  // before a step up

    // For so long that pictures come more slowly than in the lowest mode.
    bool IsTooNarrow(uint32_t now) const {
        constexpr int32_t kPauseMs = 4000;
        return tooMuchSince && static_cast<int32_t>(now - *tooMuchSince) >= kPauseMs;
    }
};
