#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <utility>
#include <vector>

#include "perf/encoder_balancer.h"
#include "perf/perf_records.h"
#include "perf/spare_time.h"
#include "platform/clock.h"
#include "platform/lock.h"
#include "platform/thread.h"

// Watches the load of the process and of the machine, and what coding and showing video costs.
// While it runs, its thread looks once a second and has video encoders work cheaper before the
// machine is overloaded. Channels may listen to what their participants cost; today's don't. Any
// thread may call, holding locks before the monitor's cycle lock; reports also under the locks of
// encoders and decoders.
class tPerfMonitor {
public:
    struct tTimes {
        int64_t process;  // as GetProcessCpuTicks
        int64_t idle;     // as GetSystemIdleTicks
    };
    struct tLoads {
        float process = 0;
        float system = 0;
    };

    // The process has one between CreatePerfMonitor and DestroyPerfMonitor.
    static std::shared_ptr<tPerfMonitor> Instance();

    explicit tPerfMonitor(const Clock& clock = Clock::System(),
                          std::function<tTimes()> readTimes = nullptr,
                          bool hasQuota = HasProcessorQuota());
    ~tPerfMonitor();

    bool Start();
    // On the engine's own account, in a container with a quota. How busy the rest of the machine is
    // doesn't matter there, until the client sets thresholds.
    bool StartForQuota();
    void Stop();  // and takes back all limits
    bool IsRunning() const;
    bool SetThresholds(const tLoads& thresholds);  // each 0 to 1
    tLoads GetThresholds() const;
    tLoads GetLoads() const;  // last measured

    // False: known already, or no such channel. The encoder may be null.
    bool RegisterChannel(uint32_t channel, tiPerfListener* listener, tiEncoderPerfControl* encoder);
    void UnregisterChannel(uint32_t channel);
    // The key is the decoder's, for its own reports.
    bool RegisterParticipant(uint32_t channel, uint32_t participant, const void* key);
    bool UnregisterParticipant(uint32_t channel, uint32_t participant);

    // Times as in platform/cpu_time.h. False while the monitor is stopped, and for unknown keys.
    bool ReportEncodeTime(tiEncoderPerfControl* encoder, uint32_t codecType, uint64_t cpuTicks,
                          uint64_t wallTicks, uint32_t width, uint32_t height, uint8_t economyMode);
    bool ReportDecodeTime(const void* participant, uint64_t cpuTicks, uint64_t wallTicks);
    bool ReportDecodeFormat(const void* participant, uint32_t decodeLevel);  // for each frame
    bool ReportRenderTime(uint32_t channel, uint32_t participant, uint64_t cpuTicks);

    // Whether there is time for one more picture. In a container with a quota everything stands
    // still when that is used up, the voice too; elsewhere, and while the monitor is stopped,
    // always true. One goes now and then all the same.
    bool HasTimeToEncode(tiEncoderPerfControl* encoder);
    bool HasTimeToDecode(const void* participant, bool isNeeded);  // by later pictures

    // What the thread does once a second.
    void RunCycle();
    void SendChannelReports();

private:
    struct DecodeSample {
        uint32_t time;
        uint64_t cpuTicks;
        uint64_t wallTicks;
    };
    struct LevelSample {
        uint32_t time;
        uint32_t level;
    };
    struct RenderSample {
        uint32_t time;
        uint64_t cpuTicks;
    };
    struct Participant {
        const void* key = nullptr;
        std::vector<DecodeSample> decoded;
        std::vector<LevelSample> levels;
        std::vector<RenderSample> rendered;
        double cpuLoad = 0;  // of decoding
        double wallLoad = 0;
        double costPerFrame = 0;
        double decodeCostPerFrame = 0;
    };
    struct Channel {
        tiPerfListener* listener = nullptr;
        tiEncoderPerfControl* encoder = nullptr;
        std::vector<uint32_t> participants;  // in the order of their arrival
        std::vector<tPerfParticipantReport> report;
    };
    struct ProcessSample {
        uint32_t time;
        tTimes times;
    };
    // What one encoder is to be told.
    struct Order {
        tiEncoderPerfControl* encoder;
        tiPerfListener* listener;
        tPerfEncoderRecord::Limits limits;
        bool economyMode, frameRate, area, areaChanged;
    };
    using ParticipantId = std::pair<uint32_t, uint32_t>;  // channel, participant

    void ThreadProc(Event& stop);
    Participant* FindParticipant(const void* key);
    bool HasTime(uint64_t cost, double most);
    void UpdateEncoderRecords(uint32_t now);
    void UpdateParticipantRecords(uint32_t now);
    bool MeasureLoads(uint32_t now);
    void CollectOrders();
    void GiveOrders();

    const Clock& clock_;
    const std::function<tTimes()> readTimes_;  // none: the system's
    const bool hasQuota_;

    tLock cycleLock_{LockRank::MonitorCycle, "monitor cycle"};
    std::vector<Order> orders_;  // under the cycle lock

    mutable tLock dataLock_{LockRank::MonitorData, "monitor data"};
    tPerfEncoders encoders_;
    std::map<ParticipantId, Participant> participants_;
    std::map<const void*, Participant*> participantsByKey_;
    std::map<uint32_t, Channel> channels_;
    std::vector<ProcessSample> processSamples_;
    tSpareTime spareTime_;
    tEncoderBalancer balancer_{encoders_};
    tLoads thresholds_{0.85f, 0.85f};
    bool watchesSystem_ = true;
    tLoads loads_;
    enum class State { Stopped, Running, Stopping } state_ = State::Stopped;

    tFunctionThread thread_{"performance monitor", LockRank::MonitorCycle,
                            [this](Event& stop) { ThreadProc(stop); }};
};

bool CreatePerfMonitor(std::shared_ptr<tPerfMonitor> monitor = std::make_shared<tPerfMonitor>());
void DestroyPerfMonitor();
