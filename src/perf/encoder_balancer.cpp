/*
 * Keeps the load of the video encoders within the headroom given, by writing limits for economy
 * mode, frame rate and picture area into their `wanted`. Balance corrects the headroom for caps
 * not yet reached and remembers it for five seconds. Overload calls Reduce at once; Restore waits
 * until the remembered values all show room. Loads are shares of kPerfWindowTicks, and a deficit
 * is negative: a step adds what it saves and returns the rest, so 0 or more means covered.
 */
#include "perf/encoder_balancer.h"

#include <algorithm>
#include <functional>

#include "base/video_codec_traits.h"

namespace {

constexpr uint32_t kHistoryMs = 5000;
constexpr size_t kFewestEntries = 3;
// Between this and kRoom nothing is changed, which keeps the limits from swinging to and fro.
constexpr double kOverload = -0.01f;
constexpr double kRoom = 0.02f;
constexpr double kNothing = 1e-9;  // what rounding leaves

constexpr double kUsualFloor = 15.0;  // frames per second
constexpr double kLowestFloor = 10.0;
constexpr double kRateStep = 3.0;
constexpr uint32_t kLeastArea = 160 * 120;
constexpr uint32_t kAreaHoldMs = 30000;
constexpr uint32_t kSteadyCycles = 5;

bool IsEstablished(const tPerfEncoderRecord& encoder) {
    // Also guarantees that there are samples, on which the division in MeanArea depends.
    const auto& samples = encoder.samples;
    return samples.size() >= 10 && samples.back().time - samples.front().time >= 1000;
}

// What one frame per second costs.
double LoadPerRate(const tPerfEncoderRecord& encoder) {
    // The rate must not be 0; callers sort such encoders out. A load of 0.3 at 30 frames per
    // second gives 0.01.
    return double(encoder.wallTicks) / (kPerfWindowTicks * encoder.rate);
}

uint64_t MeanArea(const tPerfEncoderRecord& encoder) {
    return encoder.pixels / encoder.samples.size();
}

double LeastAreaTicks(const tPerfEncoderRecord& encoder) {
    // What the same pictures would cost at the smallest area, taking the cost as proportional to
    // the pixels.
    return double(encoder.samples.size()) * encoder.wallTicksPerPixel * kLeastArea;
}

// Lowers the largest of `values` step by step to the next one, and the last to `floor`, until
// `deficit` is covered. `saving`(count, from, to): what lowering the first `count` brings.
// `lower`(count, to): does it. Returns the deficit left.
template <class Value, class Saving, class Lower>
double LowerFromTheTop(size_t count, double deficit, double floor, Value value, Saving saving,
                       Lower lower) {
    // The values must come in falling order. With 30 and 20, a deficit of -0.05 and a gain of 0.1
    // for the step from 30 to 20, half the step is enough and the first is lowered to 25.
    for (size_t n = 1; n <= count && deficit < 0; ++n) {
        const double from = value(n - 1);
        const double to = n < count ? value(n) : floor;
        if (to == from) continue;
        const double gain = saving(n, from, to);
        if (-deficit <= gain) {
            // The deficit is below 0 here, so the gain is above 0 and can be divided by.
            lower(n, from + deficit * (from - to) / gain);
            return 0;
        }
        deficit += gain;
        lower(n, to);
    }
    return deficit < -kNothing ? deficit : 0;
}

}  // namespace

template <class Test>
tEncoderBalancer::Chosen tEncoderBalancer::Choose(Test test) const {
    Chosen chosen;
    for (auto& [key, encoder] : encoders_) {
        if (IsEstablished(encoder) && test(encoder)) chosen.push_back(&encoder);
    }
    return chosen;
}

double tEncoderBalancer::GetEncodeLoad() const {
    double load = 0;
    for (const auto& [key, encoder] : encoders_)
        load += double(encoder.wallTicks) / kPerfWindowTicks;
    return load;
}

double tEncoderBalancer::GetEncodeLoadAtCaps() const {
    double load = 0;
    for (const auto& [key, encoder] : encoders_) {
        if (encoder.rate == 0) continue;
        // An encoder with a load of 0.3 at 30 frames and a cap of 20 counts as 0.2; without a cap
        // it counts as measured.
        load += LoadPerRate(encoder) *
                (encoder.wanted.frameRate ? encoder.wanted.frameRate : encoder.rate);
    }
    return load;
}

double tEncoderBalancer::GetCapSaving(double rate) const {
    double load = 0;
    for (const auto& [key, encoder] : encoders_) {
        if (encoder.rate > rate) load += LoadPerRate(encoder) * (encoder.rate - rate);
    }
    return load;
}

void tEncoderBalancer::Balance(uint32_t now, double headroom) {
    // LimitPictureArea and RaisePictureArea read the time from here.
    now_ = now;
    // Caps that have not taken effect yet count as if they had. With -0.1 given and 0.1 still to
    // come from a cap, the result is 0 and nothing is reduced twice. An encoder running below its
    // cap lowers the headroom in the same way, as it may speed up again.
    headroom += GetEncodeLoad() - GetEncodeLoadAtCaps();
    std::erase_if(history_,
                  [now](const HeadroomEntry& entry) { return now - entry.time > kHistoryMs; });
    history_.push_back({now, static_cast<float>(headroom)});
    if (headroom < kOverload) {
        Reduce(headroom);
    } else if (history_.size() >= kFewestEntries &&
               std::ranges::all_of(history_, [](const auto& e) { return e.headroom >= kRoom; })) {
        // kRoom itself is not handed out, so that restoring does not lead straight back into
        // overload.
        Restore(headroom - kRoom);
    }
}

void tEncoderBalancer::Reduce(double deficit) {
    // From the first measure to the last: economy mode, frame rates down to 15, smaller pictures,
    // and frame rates down to 10. Each one starts only if the deficit is still open.
    const double afterMode = ReduceEconomyMode(1, deficit);
    if (afterMode >= 0) return;
    const double afterRate = CapFrameRates(afterMode, kUsualFloor);
    if (afterRate >= 0) return;
    const double afterArea = LimitPictureArea(afterRate);
    if (afterArea >= 0) return;
    // The first caps stay where they are lower, so this step counts from before them.
    CapFrameRates(afterMode + (afterArea - afterRate), kLowestFloor);
}

void tEncoderBalancer::Restore(double surplus) {
    if (surplus <= 0) return;
    const double given = RaiseFrameRateCaps(surplus, kRateStep);
    if (surplus - given <= 0) return;
    const double left = RaisePictureArea(surplus - given);
    if (left <= 0) return;
    // The mode returns last, and only in a round that raised no frame rate cap.
    if (given == 0) RestoreEconomyMode(0, left);
    // At least three new entries must gather before the next restoring.
    history_.clear();
}

double tEncoderBalancer::ReduceEconomyMode(uint8_t mode, double deficit) {
    double saved = 0;
    Chosen chosen;
    for (tPerfEncoderRecord* const encoder : Choose([](const auto&) { return true; })) {
        bool cheaper = false;
        for (const tPerfEncodeSample& sample : encoder->samples) {
            const double before = GetVideoCodecFactorHigh(sample.codecType, sample.economyMode);
            const double after = GetVideoCodecFactorHigh(sample.codecType, mode);
            // Only samples that the mode makes cheaper count. From a factor of 2 to 1.5, a quarter
            // of their time is saved.
            if (before <= after || after == 0) continue;
            cheaper = true;
            saved += double(sample.wallTicks) * (1 - after / before) / kPerfWindowTicks;
        }
        if (!cheaper) continue;
        chosen.push_back(encoder);
        // Encoders are switched whole, so more may be saved than was needed and the result can be
        // above 0.
        if (saved >= -deficit) break;
    }
    for (tPerfEncoderRecord* const encoder : chosen) encoder->wanted.economyMode = mode;
    return deficit + saved;
}

void tEncoderBalancer::RestoreEconomyMode(uint8_t mode, double surplus) {
    double cost = 0;
    for (tPerfEncoderRecord* const encoder : Choose([](const auto&) { return true; })) {
        bool dearer = false;
        for (const tPerfEncodeSample& sample : encoder->samples) {
            const double before = GetVideoCodecFactorLow(sample.codecType, sample.economyMode);
            const double after = GetVideoCodecFactorLow(sample.codecType, mode);
            if (before >= after || before == 0) continue;
            dearer = true;
            cost += double(sample.wallTicks) * (after / before - 1) / kPerfWindowTicks;
        }
        if (!dearer) continue;
        // The cost adds up over the encoders, and the first that the surplus doesn't cover ends
        // the round.
        if (surplus <= cost) return;
        encoder->wanted.economyMode = mode;
    }
}

double tEncoderBalancer::CapFrameRates(double deficit, double floor) {
    Chosen chosen = Choose([floor](const auto& encoder) { return encoder.rate > floor; });
    double all = 0;
    for (const tPerfEncoderRecord* const encoder : chosen) {
        // What is gained if all chosen encoders go down to the floor.
        all += LoadPerRate(*encoder) * (encoder->rate - floor);
    }
    if (all == 0) return deficit;
    const auto cap = [&](size_t count, double rate) {
        for (size_t i = 0; i < count; ++i) {
            double& limit = chosen[i]->wanted.frameRate;
            // 0 means no cap. A lower cap stays, so this step can tighten but not loosen.
            if (limit == 0 || limit > rate) limit = rate;
        }
    };
    if (-deficit > all) {
        cap(chosen.size(), floor);
        return deficit + all;
    }
    // LowerFromTheTop needs this order; the fastest encoders give way first.
    std::ranges::stable_sort(chosen, std::greater<>(), &tPerfEncoderRecord::rate);
    return LowerFromTheTop(
        chosen.size(), deficit, floor, [&](size_t i) { return chosen[i]->rate; },
        [&](size_t count, double from, double to) {
            double ticks = 0;
            for (size_t i = 0; i < count; ++i) ticks += double(chosen[i]->wallTicks);
            return ticks * (from - to) / from / kPerfWindowTicks;
        },
        cap);
}

double tEncoderBalancer::RaiseFrameRateCaps(double surplus, double step) {
    Chosen chosen = Choose([step](const auto& encoder) {
        const double gap = encoder.wanted.frameRate - encoder.rate;
        // Only encoders close to their cap are held back by it. Raising it for one that runs far
        // below would bring nothing.
        return encoder.wanted.frameRate != 0 && encoder.rate > 0 && gap <= kRateStep && gap <= step;
    });
    std::ranges::stable_sort(chosen, std::less<>(), &tPerfEncoderRecord::rate);
    double given = 0;
    for (tPerfEncoderRecord* const encoder : chosen) {
        double& limit = encoder->wanted.frameRate;
        const double perRate = LoadPerRate(*encoder);
        // At a rate of 14 and a cap of 15 the new cap is 17, and only the 2 above the old cap are
        // paid for. The gap test in the choice keeps this from falling below the old cap.
        const double target = std::min(encoder->rate, limit) + step;
        const double cost = (target - limit) * perRate;
        if (surplus < cost) {
            // The rest of the surplus buys a part of the step, and nothing is left for other
            // encoders.
            limit += surplus / perRate;
            return given + surplus;
        }
        limit = target;
        given += cost;
        surplus -= cost;
    }
    return given;
}

double tEncoderBalancer::LimitPictureArea(double deficit) {
    Chosen chosen = Choose([](const auto& encoder) {
        return GetVideoCodecTraits(encoder.codecType).isScaled && MeanArea(encoder) > kLeastArea &&
               double(encoder.wallTicks) > LeastAreaTicks(encoder);
    });
    double all = 0;
    for (const tPerfEncoderRecord* const encoder : chosen) {
        all += (double(encoder->wallTicks) - LeastAreaTicks(*encoder)) / kPerfWindowTicks;
    }
    if (all == 0) return deficit;
    const auto limitTo = [&](size_t count, double area) {
        for (size_t i = 0; i < count; ++i) {
            uint32_t& limit = chosen[i]->wanted.area;
            // A limit that is already as low keeps its time too, so the hold in RaisePictureArea
            // isn't begun anew.
            if (limit != 0 && limit <= area) continue;
            limit = static_cast<uint32_t>(area);
            chosen[i]->areaTime = now_;
        }
    };
    if (-deficit > all) {
        limitTo(chosen.size(), kLeastArea);
        return deficit + all;
    }
    std::ranges::stable_sort(chosen, std::greater<>(),
                             [](const tPerfEncoderRecord* encoder) { return MeanArea(*encoder); });
    return LowerFromTheTop(
        chosen.size(), deficit, kLeastArea, [&](size_t i) { return double(MeanArea(*chosen[i])); },
        [&](size_t count, double from, double to) {
            double ticks = 0;
            for (size_t i = 0; i < count; ++i) ticks += double(chosen[i]->wallTicks);
            return (from - to) * ticks / from / kPerfWindowTicks;
        },
        limitTo);
}

double tEncoderBalancer::RaisePictureArea(double surplus) {
    // Candidates were limited at some time, but not in the last 30 seconds, and fill at least 90
    // percent of their limit, so that it is really the limit that keeps them small. Their frame
    // rate must also have recovered or held steady.
    Chosen chosen = Choose([this](const auto& encoder) {
        const uint32_t limit = encoder.wanted.area;
        return GetVideoCodecTraits(encoder.codecType).isScaled && encoder.uniformSize &&
               encoder.areaTime != 0 && now_ - encoder.areaTime >= kAreaHoldMs &&
               (limit == 0 || double(encoder.width) * encoder.height / limit >= 0.9f) &&
               (encoder.wanted.frameRate > kUsualFloor || encoder.frameRateCycles >= kSteadyCycles);
    });
    if (chosen.empty()) return surplus;
    // Frame rates above the usual floor may pay for it.
    const double reserve = GetCapSaving(kUsualFloor);
    double budget = surplus + reserve;
    std::ranges::stable_sort(chosen, std::less<>(),
                             [](const tPerfEncoderRecord* encoder) { return MeanArea(*encoder); });
    for (tPerfEncoderRecord* const encoder : chosen) {
        uint32_t& limit = encoder->wanted.area;
        const double area = double(MeanArea(*encoder));
        const double current = limit ? limit : area;
        // Grows by at most 30 percent a round. With a limit of 100000 and pictures of 90000 pixels
        // the new limit is 117000.
        const double target = std::min(area, current) * double{1.3f};
        const double cost = (target - current) * encoder->wallTicksPerPixel / kPerfWindowTicks;
        if (budget < cost) break;
        // Capped because converting a double beyond the range of uint32_t is undefined.
        limit = static_cast<uint32_t>(std::min(target, 4294967295.0));
        budget -= cost;
    }
    const double left = budget - reserve;
    if (left >= 0) return left;
    // More than the surplus was spent, so frame rates pay the difference: with a surplus of 0.05,
    // a reserve of 0.10 and a cost of 0.08, left is -0.03.
    CapFrameRates(left, kLowestFloor);
    return 0;
}
