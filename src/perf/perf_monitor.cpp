/*
 * Collects samples of encoding, decoding and rendering under the data lock and keeps them for one
 * window of time. Once a second RunCycle, holding the cycle lock, turns them into rates and costs,
 * measures the loads, has the balancer change what it wants of the encoders and notes the
 * differences as orders. These are carried out after the data lock is released, and
 * SendChannelReports then passes costs to listeners. Under a processor quota, codecs also ask
 * before a picture whether there is time for it. Whoever needs both locks takes the cycle lock
 * first.
 */
#include "perf/perf_monitor.h"

#include <algorithm>

#include "base/video_codec_traits.h"
#include "platform/per_process.h"

namespace {

constexpr uint32_t kCycleMs = 1000;
// At one sample a second this makes a span of about four seconds; a shorter one would let a single
// burst set the loads.
constexpr size_t kFewestProcessSamples = 5;
constexpr double kLowestFrameRateLimit = 5.0;

// Of a period's time, with the picture. What comes in goes first: each picture needs the one
// before.
constexpr double kMostToEncode = 0.85;
constexpr double kMostToDecode = 0.9;
constexpr double kMostToDecodeOthers = 0.8;
// Without a picture, where there is no time.
constexpr uint32_t kMostPauseToEncode = 2000;
constexpr uint32_t kMostPauseToDecode = 1000;

// The newest 40 % of the window carry 70 % of the weight.
constexpr uint32_t kRecentMs = 3200;
// Together the weights average 1 over a full window: 0.4 * 1.75 + 0.6 * 0.5 = 1. A steady rate
// therefore comes out unchanged, while a recent change shows sooner.
constexpr double kRecentWeight = 0.7f / 0.4f;
constexpr double kOlderWeight = 0.3f / 0.6f;

struct tInstance {
    tLock lock{LockRank::MonitorData, "monitor instance"};
    std::shared_ptr<tPerfMonitor> monitor;
};
tInstance& TheInstance() {
    return PerProcess([] { return new tInstance; });
}

// Needs the samples in order of time, as Append leaves them. With none young enough the list ends
// up empty. The unsigned difference gives the right age even after the millisecond counter has
// wrapped.
template <class Sample>
void DropOld(std::vector<Sample>& samples, uint32_t now) {
    const auto young = std::ranges::find_if(
        samples, [now](const Sample& sample) { return now - sample.time <= kPerfWindowMs; });
    samples.erase(samples.begin(), young);
}

// Samples per second, with the newer ones counting more. With a window of 8 s, 10 a second gives
// 32 * 1.75 + 48 * 0.5 = 80, so 10. If the pictures began just 3.2 s ago, it gives 32 * 1.75 = 56,
// so 7 instead of the plain average of 4.
template <class Sample>
double GetRate(const std::vector<Sample>& samples, uint32_t now) {
    double weight = 0;
    for (const Sample& sample : samples) {
        weight += now - sample.time <= kRecentMs ? kRecentWeight : kOlderWeight;
    }
    return weight * 1000 / kPerfWindowMs;
}

// The share of the whole window that the ticks fill. The divisor stays the same when samples cover
// less of the window, so a codec that has just begun shows a low load at first.
template <class Sample>
double GetLoad(const std::vector<Sample>& samples, uint64_t Sample::* ticks) {
    uint64_t sum = 0;
    for (const Sample& sample : samples) sum += sample.*ticks;
    return double(sum) / kPerfWindowTicks;
}

// A full list refuses new samples until DropOld has made room, which bounds the memory if reports
// come faster than expected or cycles don't run.
template <class Sample>
bool Append(std::vector<Sample>& samples, const Sample& sample) {
    if (samples.size() >= kMaxPerfSamples) return false;
    samples.push_back(sample);
    return true;
}

}  // namespace

// The caller gets a share of its own, copied under the lock, so the monitor outlives a
// DestroyPerfMonitor on another thread.
std::shared_ptr<tPerfMonitor> tPerfMonitor::Instance() {
    const tLockGuard guard(TheInstance().lock);
    return TheInstance().monitor;
}

bool CreatePerfMonitor(std::shared_ptr<tPerfMonitor> monitor) {
    const tLockGuard guard(TheInstance().lock);
    TheInstance().monitor = std::move(monitor);
    return true;
}

void DestroyPerfMonitor() {
    std::shared_ptr<tPerfMonitor> monitor;
    {
        const tLockGuard guard(TheInstance().lock);
        // Taken out here and stopped after the lock is released: Stop takes the cycle lock, which
        // comes before locks of the data rank, and this lock has that rank.
        monitor.swap(TheInstance().monitor);
    }
    // Others may still hold it for a moment.
    if (monitor) monitor->Stop();
}

tPerfMonitor::tPerfMonitor(const Clock& clock, std::function<tTimes()> readTimes, bool hasQuota)
    : clock_(clock), readTimes_(std::move(readTimes)), hasQuota_(hasQuota) {}

tPerfMonitor::~tPerfMonitor() {
    Stop();
}

// Calling it again while running does nothing and returns true. While another thread is still in
// Stop it returns false.
bool tPerfMonitor::Start() {
    const tLockGuard data(dataLock_);
    if (state_ == State::Stopped && thread_.Start()) state_ = State::Running;
    return state_ == State::Running;
}

void tPerfMonitor::Stop() {
    {
        const tLockGuard data(dataLock_);
        if (state_ != State::Running) return;
        // From here on reports are refused and Start fails, so nothing new gets in while the locks
        // are free. A second Stop returns at once, without waiting for this one.
        state_ = State::Stopping;
    }
    // Without locks, because the thread takes both of them in its cycle and could not finish
    // otherwise.
    thread_.Stop();

    const tLockGuard cycle(cycleLock_);
    orders_.clear();
    {
        const tLockGuard data(dataLock_);
        for (auto& [id, participant] : participants_) {
            participant.decoded.clear();
            participant.levels.clear();
            participant.rendered.clear();
            participant.costPerFrame = 0;
        }
        // This also forgets the wanted and applied limits, so a later Start begins with unlimited
        // encoders, which matches the orders below.
        for (auto& [key, encoder] : encoders_) encoder = {};
        for (auto& [handle, channel] : channels_) {
            channel.report.clear();
            // Empty limits with every flag set: the encoder is told to drop its limits whether or
            // not it had some, and the listener hears of it even if the channel has no encoder.
            orders_.push_back({channel.encoder, channel.listener, {}, true, true, true, true});
        }
        state_ = State::Stopped;
    }
    GiveOrders();
}

bool tPerfMonitor::IsRunning() const {
    const tLockGuard data(dataLock_);
    // Still true while stopping, until the limits have been reset.
    return state_ != State::Stopped;
}

bool tPerfMonitor::SetThresholds(const tLoads& thresholds) {
    // NaN fails both comparisons and is refused too. Both values are checked before either is
    // stored, so a refusal changes nothing.
    const auto isShare = [](float value) { return value >= 0 && value <= 1; };
    if (!isShare(thresholds.process) || !isShare(thresholds.system)) return false;
    const tLockGuard data(dataLock_);
    thresholds_ = thresholds;
    // Ends what StartForQuota set: from now on the system's load counts again.
    watchesSystem_ = true;
    return true;
}

tPerfMonitor::tLoads tPerfMonitor::GetThresholds() const {
    const tLockGuard data(dataLock_);
    return thresholds_;
}

tPerfMonitor::tLoads tPerfMonitor::GetLoads() const {
    const tLockGuard data(dataLock_);
    return loads_;
}

bool tPerfMonitor::RegisterChannel(uint32_t handle, tiPerfListener* listener,
                                   tiEncoderPerfControl* encoder) {
    const tLockGuard data(dataLock_);
    const auto [channel, added] = channels_.try_emplace(handle);
    if (!added) return false;
    channel->second.listener = listener;
    channel->second.encoder = encoder;
    // A null encoder gets no record, so later lookups with null find nothing and the channel is
    // passed over.
    if (encoder) encoders_.try_emplace(encoder);
    return true;
}

void tPerfMonitor::UnregisterChannel(uint32_t handle) {
    // Waits for a cycle that may be calling this channel's encoder or listener; afterwards neither
    // is called any more for this channel. As GiveOrders takes encoder locks under the cycle lock,
    // a caller that holds one of those could deadlock here.
    const tLockGuard cycle(cycleLock_);
    const tLockGuard data(dataLock_);
    const auto channel = channels_.find(handle);
    if (channel == channels_.end()) return;
    encoders_.erase(channel->second.encoder);
    // Its participants stay in their map until they are unregistered themselves, which is why
    // UnregisterParticipant copes with a missing channel.
    channels_.erase(channel);
}

bool tPerfMonitor::RegisterParticipant(uint32_t handle, uint32_t id, const void* key) {
    const tLockGuard data(dataLock_);
    const auto channel = channels_.find(handle);
    if (channel == channels_.end() || participantsByKey_.contains(key)) return false;
    const auto [participant, added] = participants_.try_emplace({handle, id});
    if (!added) return false;
    participant->second.key = key;
    // The pointer stays valid while others come and go, since std::map doesn't move its elements.
    participantsByKey_[key] = &participant->second;
    channel->second.participants.push_back(id);
    return true;
}

bool tPerfMonitor::UnregisterParticipant(uint32_t handle, uint32_t id) {
    const tLockGuard data(dataLock_);
    const auto participant = participants_.find({handle, id});
    if (participant == participants_.end()) return false;
    const auto channel = channels_.find(handle);
    // The channel's list, the key map and the participant map must stay in step:
    // SendChannelReports looks up each listed id with at(), which throws if it is absent.
    if (channel != channels_.end()) std::erase(channel->second.participants, id);
    participantsByKey_.erase(participant->second.key);
    participants_.erase(participant);
    return true;
}

bool tPerfMonitor::ReportEncodeTime(tiEncoderPerfControl* key, uint32_t codecType,
                                    uint64_t cpuTicks, uint64_t wallTicks, uint32_t width,
                                    uint32_t height, uint8_t economyMode) {
    // UpdateEncoderRecords divides by the number of pixels.
    if (width == 0 || height == 0) return false;
    const tLockGuard data(dataLock_);
    const auto found = encoders_.find(key);
    if (state_ != State::Running || found == encoders_.end()) return false;
    tPerfEncoderRecord& encoder = found->second;
    if (encoder.codecType != codecType) {
        encoder.codecType = codecType;
        // Costs of another codec don't compare, so measuring starts afresh. The economy mode is
        // zeroed on both sides and causes no order by itself. For the area just the wanted value
        // is zeroed: if a limit was applied, the difference makes CollectOrders lift it, unless
        // the balancer sets one again first.
        encoder.wanted.economyMode = encoder.applied.economyMode = 0;
        encoder.wanted.area = 0;
        encoder.samples.clear();
    }
    encoder.width = width;
    encoder.height = height;
    // Keeps the last two costs, the older one first: after reports of 9 and then 3 the pair is 9,
    // 3, and HasTimeToEncode reckons with 3.
    encoder.lastCpuTicks[0] = std::exchange(encoder.lastCpuTicks[1], cpuTicks);
    // With a quota, wall time beyond the processor time is not counted as waiting. There, waiting
    // encoders show through the pictures that HasTimeToEncode refuses.
    if (hasQuota_) wallTicks = cpuTicks;
    return Append(encoder.samples,
                  {clock_.TickMs(), economyMode, codecType, width, height, cpuTicks, wallTicks});
}

// The caller holds the data lock, and must keep it for as long as it uses the result. Null also
// means that the monitor isn't running.
tPerfMonitor::Participant* tPerfMonitor::FindParticipant(const void* key) {
    const auto found = participantsByKey_.find(key);
    return state_ != State::Running || found == participantsByKey_.end() ? nullptr : found->second;
}

bool tPerfMonitor::ReportDecodeTime(const void* key, uint64_t cpuTicks, uint64_t wallTicks) {
    const tLockGuard data(dataLock_);
    Participant* const participant = FindParticipant(key);
    if (hasQuota_) wallTicks = cpuTicks;
    return participant && Append(participant->decoded, {clock_.TickMs(), cpuTicks, wallTicks});
}

bool tPerfMonitor::ReportDecodeFormat(const void* key, uint32_t decodeLevel) {
    const tLockGuard data(dataLock_);
    Participant* const participant = FindParticipant(key);
    return participant && Append(participant->levels, {clock_.TickMs(), decodeLevel});
}

bool tPerfMonitor::ReportRenderTime(uint32_t channel, uint32_t id, uint64_t cpuTicks) {
    const tLockGuard data(dataLock_);
    const auto found = participants_.find({channel, id});
    if (state_ != State::Running || found == participants_.end()) return false;
    return Append(found->second.rendered, {clock_.TickMs(), cpuTicks});
}

bool tPerfMonitor::StartForQuota() {
    {
        const tLockGuard data(dataLock_);
        // In a scope of its own, as Start takes the same lock.
        watchesSystem_ = false;
    }
    return Start();
}

bool tPerfMonitor::HasTime(uint64_t cost, double most) {
    const int64_t used = readTimes_ ? readTimes_().process : GetProcessCpuTicks();
    return spareTime_.HasRoom(clock_.TickMs(), used, cost, most);
}

bool tPerfMonitor::HasTimeToEncode(tiEncoderPerfControl* key) {
    if (!hasQuota_) return true;
    const tLockGuard data(dataLock_);
    const auto found = encoders_.find(key);
    if (state_ != State::Running || found == encoders_.end()) return true;
    tPerfEncoderRecord& encoder = found->second;
    // The cheaper one: a key picture takes much more than the next one will.
    const uint64_t cost = std::min(encoder.lastCpuTicks[0], encoder.lastCpuTicks[1]);
    const uint32_t now = clock_.TickMs();
    // With no samples there is no cost to reckon with, so the picture goes. The pause is counted
    // from the last picture allowed, so a refused encoder still gets one about every two seconds.
    if (encoder.samples.empty() || now - encoder.allowedAt >= kMostPauseToEncode ||
        HasTime(cost, kMostToEncode)) {
        encoder.allowedAt = now;
        return true;
    }
    // So it counts as one that waits for a processor.
    tPerfEncodeSample refused = encoder.samples.back();
    // The copy keeps size, codec and mode. With no processor time and the expected cost as wall
    // time, the whole cost counts as waiting in MeasureLoads, and the picture counts in the
    // encoder's rate. The balancer thus sees the demand, not just what got through.
    refused.time = now;
    refused.cpuTicks = 0;
    refused.wallTicks = cost;
    Append(encoder.samples, refused);
    return false;
}

bool tPerfMonitor::HasTimeToDecode(const void* key, bool isNeeded) {
    if (!hasQuota_) return true;
    const tLockGuard data(dataLock_);
    const Participant* const participant = FindParticipant(key);
    if (!participant || participant->decoded.empty()) return true;
    // Refusals leave no sample here, so the pause runs from the last picture that was really
    // decoded.
    const DecodeSample& last = participant->decoded.back();
    return clock_.TickMs() - last.time >= kMostPauseToDecode ||
           HasTime(last.cpuTicks, isNeeded ? kMostToDecode : kMostToDecodeOthers);
}

void tPerfMonitor::ThreadProc(Event& stop) {
    while (!stop.Wait(kCycleMs)) {
        TryStep([&] { RunCycle(); });
        TryStep([&] { SendChannelReports(); });
    }
}

void tPerfMonitor::RunCycle() {
    const tLockGuard cycle(cycleLock_);
    const uint32_t now = clock_.TickMs();
    // Orders of an earlier cycle may point to encoders that have been unregistered since.
    orders_.clear();
    {
        const tLockGuard data(dataLock_);
        UpdateEncoderRecords(now);
        UpdateParticipantRecords(now);
        // The records must be up to date by now, as the waiting times in them are added to the
        // loads. Too few samples end the cycle without any orders.
        if (!MeasureLoads(now)) return;
        const float headroom = thresholds_.process - loads_.process;
        // The tighter of the two decides. With thresholds of 0.85 and loads of 0.5 and 0.9 the
        // headrooms are 0.35 and -0.05, and the balancer gets -0.05, a lack.
        balancer_.Balance(now, watchesSystem_
                                   ? std::min(headroom, thresholds_.system - loads_.system)
                                   : headroom);
        CollectOrders();
    }
    GiveOrders();
}

void tPerfMonitor::UpdateEncoderRecords(uint32_t now) {
    for (auto& [key, encoder] : encoders_) {
        auto& samples = encoder.samples;
        DropOld(samples, now);
        encoder.rate = GetRate(samples, now);
        encoder.cpuTicks = encoder.wallTicks = encoder.pixels = 0;
        encoder.uniformSize = true;
        double ticksPerPixel = 0;
        for (const tPerfEncodeSample& sample : samples) {
            const uint64_t pixels = uint64_t{sample.width} * sample.height;
            encoder.cpuTicks += sample.cpuTicks;
            encoder.wallTicks += sample.wallTicks;
            encoder.pixels += pixels;
            // A mean of each picture's own ratio, so large pictures don't outweigh small ones: 200
            // ticks for 100 pixels and 300 for 300 give (2 + 1) / 2 = 1.5, where the totals would
            // give 1.25.
            ticksPerPixel += double(sample.wallTicks) / double(pixels);
            encoder.uniformSize &=
                sample.width == samples[0].width && sample.height == samples[0].height;
        }
        encoder.wallTicksPerPixel = samples.empty() ? 0 : ticksPerPixel / double(samples.size());
        // Counts the cycles since the wanted frame rate last changed. The balancer runs later in
        // the cycle, so its change is noticed, and the count reset to 0, one cycle later.
        encoder.frameRateCycles =
            encoder.wanted.frameRate == encoder.lastFrameRate ? encoder.frameRateCycles + 1 : 0;
        encoder.lastFrameRate = encoder.wanted.frameRate;
    }
}

void tPerfMonitor::UpdateParticipantRecords(uint32_t now) {
    for (auto& [id, participant] : participants_) {
        DropOld(participant.decoded, now);
        DropOld(participant.levels, now);
        DropOld(participant.rendered, now);
        participant.cpuLoad = GetLoad(participant.decoded, &DecodeSample::cpuTicks);
        participant.wallLoad = GetLoad(participant.decoded, &DecodeSample::wallTicks);

        const double rate = GetRate(participant.levels, now);
        // The load that one frame a second causes: a load of 0.1 at 20 frames a second gives
        // 0.005.
        participant.costPerFrame = rate > 0 ? participant.wallLoad / rate : 0;
        if (rate > 0 && !participant.rendered.empty()) {
            participant.costPerFrame += GetLoad(participant.rendered, &RenderSample::cpuTicks) /
                                        double(participant.rendered.size());
        }
        // Each level has four times the pixels of the one before.
        double frames = 0;
        for (const LevelSample& sample : participant.levels) {
            // Counts in pictures of level 0: one of level 2 counts as 16. Capping the level at 15
            // keeps the shift at 30 bits or less.
            frames += double(uint64_t{1} << 2 * std::min(sample.level, 15u));
        }
        // The load of one level 0 picture a second. In a window of 8 s, 40 frames of level 1 make
        // 160 units, or 20 a second; a load of 0.1 then gives 0.005.
        participant.decodeCostPerFrame =
            frames > 0 ? participant.wallLoad / (frames * 1000 / kPerfWindowMs) : 0;
    }
}

bool tPerfMonitor::MeasureLoads(uint32_t now) {
    processSamples_.push_back(
        {now, readTimes_ ? readTimes_() : tTimes{GetProcessCpuTicks(), GetSystemIdleTicks()}});
    // The sample just added has age 0 and stays, so front and back exist.
    DropOld(processSamples_, now);
    const ProcessSample &oldest = processSamples_.front(), &newest = processSamples_.back();
    const double span = double(newest.time - oldest.time) / 1000 * double(kPerfCounterFrequency);
    if (processSamples_.size() < kFewestProcessSamples || span == 0) return false;

    // The system's idle time may go back a little.
    const int64_t idle = std::max<int64_t>(newest.times.idle - oldest.times.idle, 0);
    double process = double(newest.times.process - oldest.times.process) / span;
    double system = 1 - double(idle) / span;

    // A codec that had to wait for a processor needs more than it got.
    double decodeWait = 0, encodeWait = 0;
    for (const auto& [id, participant] : participants_) {
        decodeWait += participant.wallLoad - participant.cpuLoad;
    }
    for (const auto& [key, encoder] : encoders_) {
        // Converted before subtracting, since the unsigned difference would wrap if the processor
        // time were the larger.
        encodeWait += (double(encoder.wallTicks) - double(encoder.cpuTicks)) / kPerfWindowTicks;
    }
    // Taken one by one, so a negative sum on one side doesn't hide waiting on the other: with a
    // process load of 0.6, -0.1 for decoding and 0.3 for encoding give 0.9, not 0.8.
    for (const double wait : {decodeWait, encodeWait}) {
        if (wait <= 0) continue;
        process = std::min(process + wait, 1.0);
        system = std::min(system + wait, 1.0);
    }
    loads_ = {static_cast<float>(process), static_cast<float>(system)};
    return true;
}

void tPerfMonitor::CollectOrders() {
    for (const auto& [handle, channel] : channels_) {
        const auto found = encoders_.find(channel.encoder);
        if (found == encoders_.end()) continue;
        tPerfEncoderRecord& encoder = found->second;
        const bool scalable = GetVideoCodecTraits(encoder.codecType).isScaled;
        // Equal on both sides, so the listener hears of no change, yet the order below still tells
        // such an encoder in every cycle that it has no area limit.
        if (!scalable) encoder.wanted.area = encoder.applied.area = 0;

        tPerfEncoderRecord::Limits limits = encoder.wanted;
        // 0 means no limit and must stay 0. The floor goes into the copy, so the balancer keeps
        // its own value: if it wants 3 and later 2, the encoder is told 5 once and then nothing
        // new.
        if (limits.frameRate > 0)
            limits.frameRate = std::max(limits.frameRate, kLowestFrameRateLimit);
        const bool areaChanged = limits.area != encoder.applied.area;
        orders_.push_back({channel.encoder, channel.listener, limits,
                           limits.economyMode != encoder.applied.economyMode,
                           limits.frameRate != encoder.applied.frameRate, areaChanged || !scalable,
                           areaChanged});
        // Noted before the encoder is told; the cycle lock, held until GiveOrders is done, keeps
        // another cycle from coming between.
        encoder.applied = limits;
    }
}

// Without the data lock: encoders report while they hold the lock that they take here.
void tPerfMonitor::GiveOrders() {
    for (const Order& order : orders_) {
        if (order.encoder) {
            if (order.economyMode) order.encoder->SetEconomyMode(order.limits.economyMode);
            if (order.frameRate)
                order.encoder->SetFrameRateLimit(static_cast<float>(order.limits.frameRate));
            if (order.area) order.encoder->SetMaxPictureArea(order.limits.area);
        }
        // After the encoder's calls, so the new limit has already been passed on when the listener
        // hears of it.
        if (order.areaChanged && order.listener) order.listener->OnPictureAreaChanged();
    }
}

void tPerfMonitor::SendChannelReports() {
    const tLockGuard cycle(cycleLock_);
    std::vector<Channel*> told;
    {
        const tLockGuard data(dataLock_);
        for (auto& [handle, channel] : channels_) {
            // Reports are written under the cycle lock, here and in Stop, so they can be read
            // below without the data lock. A channel without participants gets an empty one.
            channel.report.clear();
            for (const uint32_t id : channel.participants) {
                const Participant& participant = participants_.at({handle, id});
                channel.report.push_back(
                    {id, participant.costPerFrame, participant.decodeCostPerFrame});
            }
            if (channel.listener) told.push_back(&channel);
        }
    }
    // Channels only go under the cycle lock.
    for (Channel* const channel : told) channel->listener->OnPerfReport(channel->report);
}
