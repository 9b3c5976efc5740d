#include "audio/solvane/slv_processor.h"

#include <algorithm>
#include <cstdlib>

#include "base/text.h"

namespace {

constexpr uint16_t kFloorAdjustable = 6553;
constexpr uint16_t kFloorFixed = 32767;

bool IsMicRate(uint32_t hz) { return hz == 8000 || hz == 16000; }

uint16_t FollowPeak(uint16_t peak, int16_t sample) {
    const int level = std::min(std::abs(int{sample}), 32767);
    return static_cast<uint16_t>(std::max<int>(level, peak * 65530u >> 16));
}

// The client's block: ten words, the last of which counts those that follow.
struct tCustomBlock {
    static constexpr size_t kWords = 10;
    static constexpr size_t kBins = 65;

    static bool IsComplete(std::span<const uint32_t> words) {
        if (words.size() < kWords) return false;
        const uint32_t table = words[9];
        return table == 0 || (table == kBins && words.size() - kWords >= kBins);
    }
};

}  // namespace

std::unique_ptr<tSlvProcessor> tSlvProcessor::Create(const tConfig& config, tiSlvHost& host) {
    if (!IsMicRate(config.micRate)) return nullptr;
    return std::unique_ptr<tSlvProcessor>(new tSlvProcessor(config, host));
}

tSlvProcessor::tSlvProcessor(const tConfig& config, tiSlvHost& host)
    : host_(host), speakerRate_(config.speakerRate), micRate_(config.micRate), mode_(config.mode),
      tracePoints_(config.tracePoints) {
    logLevels_.fill(config.logLevel);
    enabled_.fill(true);
    enabled_[kSlvModuleGen] = false;
}

tSlvProcessor::~tSlvProcessor() = default;

SlvError tSlvProcessor::Process(std::span<int16_t> nearEnd, std::span<const int16_t> farEnd) {
    if (farEnd.size() < nearEnd.size()) return SlvError::Invalid;
    while (nearEnd.size() >= kBlock) {
        const std::span<int16_t> block = nearEnd.first(kBlock);
        const std::span<const int16_t> far = farEnd.first(kBlock);

        std::array<int16_t, 2 * kBlock> withGain;
        const auto gain = static_cast<int16_t>(host_.GetMicGain() / 2);
        for (size_t i = 0; i < kBlock; ++i) {
            withGain[2 * i] = block[i];
            withGain[2 * i + 1] = gain;
        }
        const auto trace = [this](std::span<const int16_t> samples, uint8_t point) {
            host_.WriteTrace(samples, point & tracePoints_);
        };
        trace(withGain, kSlvTraceEcho);
        trace(block, kSlvTraceAecEcho);
        trace(far, kSlvTraceAecRef);
        trace(block, kSlvTraceAecRes);
        MeasurePeaks(block, far);
        trace(block, kSlvTraceResult);

        samples_ += kBlock;
        nearEnd = nearEnd.subspan(kBlock);
        farEnd = farEnd.subspan(kBlock);
    }
    return nearEnd.empty() ? SlvError::None : SlvError::Invalid;
}

void tSlvProcessor::MeasurePeaks(std::span<const int16_t> nearEnd, std::span<const int16_t> farEnd) {
    for (const int16_t sample : nearEnd) levels_.outputPeak = FollowPeak(levels_.outputPeak, sample);
    for (const int16_t sample : farEnd) levels_.farEndPeak = FollowPeak(levels_.farEndPeak, sample);
}

void tSlvProcessor::LogMessage(const char* name) {
    if (logLevels_[kSlvModuleGen] == 0) return;
    char text[128];
    SafeSprintf(text, sizeof text, "%u\tSLV_MODULE_GEN\tMsg:\t%s", samples_, name);
    host_.WriteLog(text);
}

void tSlvProcessor::ReSynch() { LogMessage("SLV_MSG_RE_SYNCH"); }
void tSlvProcessor::Restart() { LogMessage("SLV_MSG_RESTART"); }
void tSlvProcessor::MicGainChanged(uint16_t) { LogMessage("SLV_MSG_MIC_GAIN_CHANGED"); }

uint16_t tSlvProcessor::CheckMicGain(uint16_t gain) const {
    const uint16_t floor = host_.IsMicGainAdjustable() ? kFloorAdjustable : kFloorFixed;
    return std::max(std::min(gain, micCeiling_), floor);
}

uint16_t tSlvProcessor::CheckSpkGain(uint16_t gain) const { return std::min(gain, speakerCeiling_); }

void tSlvProcessor::SetMode(SlvMode mode, std::span<const uint32_t> custom) {
    mode_ = mode;
    enabled_[kSlvModulePcmTracing] = enabled_[kSlvModuleReInit] = true;
    if (mode != SlvMode::Custom) {
        micCeiling_ = speakerCeiling_ = 65535;
    } else if (tCustomBlock::IsComplete(custom)) {
        micCeiling_ = static_cast<uint16_t>(custom[2]);
        speakerCeiling_ = static_cast<uint16_t>(custom[3]);
    }
    LogMessage("SLV_MSG_MODE_SET");
}

void tSlvProcessor::SetNoiseSuppression(bool on) {
    noiseSuppression_ = on;
    for (tSlvAecParams& preset : presets_) preset.noiseSuppression = on;
    LogMessage("SLV_MSG_NS_SET");
}

void tSlvProcessor::SetNlp(bool on) {
    nlp_ = on;
    for (tSlvAecParams& preset : presets_) preset.nlp = on;
    LogMessage("SLV_MSG_NLP_SET");
}

void tSlvProcessor::SetComfortNoise(bool on) {
    comfortNoise_ = on;
    for (tSlvAecParams& preset : presets_) preset.comfortNoise = on;
    LogMessage("SLV_MSG_CNG_SET");
}

bool tSlvProcessor::SetMicRate(uint32_t hz) {
    if (!IsMicRate(hz)) return false;
    micRate_ = hz;
    LogMessage("SLV_MSG_MIC_SAMPLING_RATE_SET");
    return true;
}

void tSlvProcessor::SetSpeakerRate(uint32_t hz) {
    speakerRate_ = hz;
    LogMessage("SLV_MSG_SPK_SAMPLING_RATE_SET");
}

void tSlvProcessor::SetLogging(uint32_t level, uint32_t module) {
    if (module == kSlvModuleFull) {
        logLevels_.fill(level);
    } else if (module < kSlvModuleCount) {
        logLevels_[module] = level;
    }
    LogMessage("SLV_MSG_LOGGING_SET");
}

void tSlvProcessor::SetTracePoints(uint8_t points) {
    tracePoints_ = points;
    LogMessage("SLV_MSG_PCM_TRACING_SET");
}

bool tSlvProcessor::IsModuleEnabled(uint32_t module) const {
    if (module >= kSlvModulePcmTracing && module < kSlvModuleCount) return enabled_[module];
    return std::all_of(enabled_.begin() + kSlvModuleGen, enabled_.end(), [](bool on) { return on; });
}

void tSlvProcessor::EnableModule(uint32_t module, bool on) {
    if (module >= kSlvModulePcmTracing && module < kSlvModuleCount) {
        enabled_[module] = on;
    } else {
        enabled_.fill(on);
    }
    LogMessage("SLV_MSG_MODULE_ENABLE_SET");
}

// The transparent mode shares the preset of the first.
size_t tSlvProcessor::PresetIndex(SlvMode mode) const {
    const auto index = static_cast<size_t>(mode);
    return mode == SlvMode::HeadsetTransparent || index >= presets_.size() ? 0 : index;
}

tSlvAecParams tSlvProcessor::GetAecParams(SlvMode mode) const { return presets_[PresetIndex(mode)]; }

void tSlvProcessor::SetAecParams(SlvMode mode, const tSlvAecParams& params) {
    presets_[PresetIndex(mode)] = params;
}
