/*
 * Searches for a live microphone on a thread of its own: Start fills the entries, and the thread
 * records from the devices after entry 0, which stands for the default one. On a device it
 * measures the microphone line under its switch combinations, then line in, and leaves the levels
 * in the entry. After the last device ChooseMicrophone puts the winner into choice_, from which
 * the result methods and ApplyResult read. These fields have no lock: the assistant mark in
 * control_ keeps readers off them until the thread is done.
 */
#include "audio/mic_auto_detect.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>

namespace {

constexpr int32_t kErrorDevice = -3;
constexpr int32_t kErrorBusy = -9;

constexpr auto kMicrophone = static_cast<uint32_t>(RecordingLine::Microphone);
constexpr auto kLineIn = static_cast<uint32_t>(RecordingLine::LineIn);
constexpr uint32_t kSwitchKind = 2;
constexpr uint32_t kMaxSwitches = 8;  // each doubles the time

constexpr uint32_t kRate = 44100;
constexpr size_t kRecording = kRate / 10;
constexpr int kDiscarded = 2;  // devices need a moment
constexpr int kHeard = 6;      // longer than the pauses between words
constexpr uint32_t kLookMs = 10;
constexpr uint32_t kPatienceMs = 3000;  // with a device that records nothing

// The power around the mean, so a constant offset counts as silence. For 100 and 300 the mean is
// 200 and the level 10000.
uint32_t GetLevel(std::span<const int16_t> samples) {
    if (samples.empty()) return 0;
    const auto count = static_cast<int64_t>(samples.size());
    const int64_t mean = std::accumulate(samples.begin(), samples.end(), int64_t{0}) / count;
    double power = 0;
    for (const int16_t sample : samples) power += std::pow(double(mean - sample), 2);
    return static_cast<uint32_t>(power / double(count));
}

}  // namespace

tMicAutoDetect::tMicAutoDetect(tDeviceControl& control, tDuplexSettings& duplex,
                               AudioBackend& backend, AudioInterface& devices, tLog& log)
    : tThread("microphones", LockRank::AudioControl),
      control_(control),
      duplex_(duplex),
      backend_(backend),
      devices_(devices),
      log_(log) {}

bool tMicAutoDetect::Start(tAssistantListener listener) {
    Stop();
    if (control_.IsInUse()) {
        log_.SetError(kErrorBusy);
        return false;
    }
    const std::vector<std::string> names = control_.EnumNames(Dir::Capture);
    if (names.empty()) {
        log_.SetError(kErrorDevice);
        return false;
    }
    log_.SetError(0);
    listener_ = std::move(listener);
    choice_ = {};
    entries_.clear();
    for (const std::string& name : names) entries_.push_back({.name = name});
    // Two steps, microphone and line in, for each device but entry 0: three names make 4 steps of
    // 25 percent.
    steps_ = 2 * static_cast<uint32_t>(names.size() - 1);
    stepsDone_ = subSteps_ = subStepsDone_ = 0;
    // Has to come before the thread starts: the thread clears this mark at its end, and setting it
    // after that would leave the search running for good.
    control_.SetAssistant(this);
    const bool started = tThread::Start();
    if (!started) control_.SetAssistant(nullptr);
    return started;
}

void tMicAutoDetect::ThreadProc() {
    const tLogScope scope(&log_, kLogWarnings, "tMicAutoDetect::ThreadProc()");
    SetThreadPriority(ThreadPriority::Realtime);
    ReportProgress();
    const std::string before = devices_.GetInputDeviceName();
    duplex_.BeginMeasuring();
    MeasureAll();
    control_.PutBackInputDevice(before);
    duplex_.EndMeasuring();
    // By now choice_ is complete and the device is put back; clearing the mark first lets the
    // finished callback ask for the result.
    control_.SetAssistant(nullptr);
    if (listener_.finished) listener_.finished(0);
}

void tMicAutoDetect::MeasureAll() {
    for (size_t i = 1; i < entries_.size(); ++i) {
        MeasureDevice(entries_[i]);
        // Leaves choice_ at none: a stopped search or a lost device yields no result, even if
        // others were heard.
        if (StopEvent().IsSet() || IsAnyGone()) return;
    }
    choice_ = ChooseMicrophone(entries_, devices_.CheckDefaultInputDevice());
}

bool tMicAutoDetect::IsAnyGone() const {
    const std::vector<AudioDevice> devices = backend_.Devices(Dir::Capture);
    return std::any_of(entries_.begin() + 1, entries_.end(), [&](const tMicDetectEntry& entry) {
        return std::ranges::none_of(devices, [&](const AudioDevice& device) {
            return device.name.starts_with(entry.name);
        });
    });
}

void tMicAutoDetect::MeasureDevice(tMicDetectEntry& entry) {
    if (!control_.SwitchDevice(Dir::Capture, entry.name)) return;
    entry.usbOrBluetooth = devices_.IsInputUsbOrBluetooth();
    const std::vector<AudioDevice> devices = backend_.Devices(Dir::Capture);
    const auto device = std::ranges::find(devices, entry.name, &AudioDevice::name);
    if (device == devices.end()) return;
    const std::unique_ptr<PcmStream> stream = backend_.Open(Dir::Capture, device->id, kRate);
    if (!stream || !stream->Start()) return;

    const uint32_t line = devices_.GetRecordingLine();
    if (line == 0 || devices_.SetRecordingLine(kMicrophone)) MeasureMicrophone(entry, *stream);
    FinishStep();
    if (!StopEvent().IsSet() && line != 0 && devices_.SetRecordingLine(kLineIn)) {
        entry.lineInLevel = MeasureAtFullGain(*stream);
        entry.lineInMeasured = true;
    }
    stream->Stop();
    devices_.SetRecordingLine(line);
    FinishStep();
}

void tMicAutoDetect::MeasureMicrophone(tMicDetectEntry& entry, PcmStream& stream) {
    entry.switches = std::min(devices_.GetAdvControlCount(kSwitchKind), kMaxSwitches);
    std::array<uint32_t, kMaxSwitches> before{};
    for (uint32_t i = 0; i < entry.switches; ++i) {
        devices_.GetAdvControlValue(kSwitchKind, i, &before[i]);
    }
    subSteps_ = 1u << entry.switches;
    // Bit i of the mask is the state of switch i, so 3 switches give masks 0 to 7. Only a louder
    // level replaces the best one, so ties keep the lower mask and silence keeps 0.
    for (uint32_t mask = 0; mask < subSteps_; ++mask) {
        SetSwitchMask(entry.switches, mask);
        const uint32_t level = MeasureAtFullGain(stream);
        // The 0 of a stopped measurement doesn't count. It breaks rather than returns, so that the
        // switches are still put back.
        if (StopEvent().IsSet()) break;
        if (level > entry.micLevel) {
            entry.micLevel = level;
            entry.bestMask = mask;
        }
        ++subStepsDone_;
        ReportProgress();
    }
    for (uint32_t i = 0; i < entry.switches; ++i) {
        devices_.SetAdvControlValue(kSwitchKind, i, before[i]);
    }
}

uint32_t tMicAutoDetect::MeasureAtFullGain(PcmStream& stream) {
    const uint16_t before = devices_.GetMicGain();
    const std::string device = devices_.GetInputDeviceName();
    devices_.SetMicGain(65535);
    const uint32_t level = MeasureLevel(stream);
    // One that is gone has given way to another, whose gain is its own.
    if (devices_.GetInputDeviceName() == device) devices_.SetMicGain(before);
    return level;
}

// Of the loudest moment. 0 when it is stopped or hears nothing at all.
uint32_t tMicAutoDetect::MeasureLevel(PcmStream& stream) {
    std::vector<int16_t> samples(kRecording);
    PcmBlock block;
    block.data = samples.data();
    block.samples = kRecording;
    uint32_t level = 0;
    // The same block is queued again each time, so its level has to be taken before the next
    // round. The first two recordings are thrown away; the other six cover 0.6 seconds.
    for (int i = 0; i < kDiscarded + kHeard && stream.Queue(block); ++i) {
        uint32_t position = 0;
        for (uint32_t waited = 0; !block.done; waited += kLookMs) {
            const bool goesOn = stream.Position(position) && waited < kPatienceMs;
            // The block and its samples are locals, so the stream has to let go of them before the
            // return.
            if (!goesOn || StopEvent().Wait(kLookMs)) {
                stream.Stop();  // gives the block back
                return 0;
            }
        }
        if (i < kDiscarded) continue;
        level = std::max(level, GetLevel(std::span(samples).first(block.recorded)));
    }
    return level;
}

void tMicAutoDetect::SetSwitchMask(uint32_t count, uint32_t mask) {
    for (uint32_t i = 0; i < count; ++i) {
        devices_.SetAdvControlValue(kSwitchKind, i, mask >> i & 1);
    }
}

void tMicAutoDetect::FinishStep() {
    if (StopEvent().IsSet()) return;
    ++stepsDone_;
    subSteps_ = subStepsDone_ = 0;
    ReportProgress();
}

// Whole percents only, so shares are rounded down: with 6 steps each counts 16, and the last is
// set to 100 outright. Within a step, 8 combinations add 2 each. Once all are done the full share
// counts, which for a share of 25 is 25 and not 8 times 3.
void tMicAutoDetect::ReportProgress() {
    if (!listener_.progress) return;
    const uint32_t share = steps_ ? 100 / steps_ : 0;
    uint32_t percent = stepsDone_ * share;
    if (steps_ && stepsDone_ == steps_)
        percent = 100;
    else if (subSteps_)
        percent += subStepsDone_ == subSteps_ ? share : subStepsDone_ * (share / subSteps_);
    listener_.progress(percent);
}

// Null while the thread may still write. The pointer goes into entries_, which the next Start
// clears.
const tMicDetectEntry* tMicAutoDetect::GetResult() const {
    return IsRunning() || choice_.index < 0 ? nullptr
                                            : &entries_[static_cast<size_t>(choice_.index)];
}

const char* tMicAutoDetect::GetResultDeviceName() const {
    const tMicDetectEntry* const result = GetResult();
    return result ? result->name.c_str() : nullptr;
}

uint32_t tMicAutoDetect::GetResultLine() const {
    return IsRunning() || choice_.isMicrophone ? kMicrophone : kLineIn;
}

// The switches belong to the microphone line, so a line-in result has none. With 3 switches, a
// best mask of 5 and start 1, it writes {1, 0} and {2, 1}.
uint32_t tMicAutoDetect::GetResults(std::span<tZelInputState> out, uint32_t start) const {
    const tMicDetectEntry* const result = GetResult();
    if (!result || !choice_.isMicrophone) return 0;
    if (out.empty()) return result->switches;
    uint32_t count = 0;
    for (uint32_t i = start; i < result->switches && count < out.size(); ++i) {
        out[count++] = {i, result->bestMask >> i & 1};
    }
    return count;
}

bool tMicAutoDetect::ApplyResult() {
    const tMicDetectEntry* const result = GetResult();
    if (!result || !control_.SwitchDevice(Dir::Capture, result->name)) return false;
    devices_.SetRecordingLine(GetResultLine());
    if (choice_.isMicrophone) SetSwitchMask(result->switches, result->bestMask);
    return true;
}
