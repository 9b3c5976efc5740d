#pragma once

#include <mutex>

#if !defined(ZEL_CHECK_LOCK_RANKS)
#define ZEL_CHECK_LOCK_RANKS 0
#endif

// The order in which a thread may take locks: downwards in this list only, and never two of one
// rank. One thread may take a lock again that it holds. Threads have a rank too, that of the first
// lock their body takes: whoever waits for a thread holds only lower ranks.
enum class LockRank : int {
    None,  // not checked: threads that take no lock of ours

    Life,
    Events,
    Api,
    Packets,

    RendererPaint,
    Renderer,

    Channel,
    Session,
    ParticipantHooks,

    AudioPart,
    VideoPart,
    AudioControl,
    AudioState,
    Playback,

    DeviceSwitching,
    Devices,
    GainThreadControl,

    Decoder,
    Encoder,
    Mixer,

    DeviceCapture,
    DeviceRender,
    AudioProcessing,
    Audio,
    Participant,

    GainValues,
    VolumeMixers,
    DeviceLists,

    CaptureObject,
    CaptureFormat,

    MonitorCycle,
    VideoDecoder,
    VideoDecoding,
    FrameSource,
    VideoEncoder,
    VideoBuffers,

    Tile,
    WindowOwners,
    WindowSink,
    RenderSink,
    ReceiveBuffer,
    ParticipantInfo,

    CodecList,
    HookList,
    ResamplerTables,
    SoundSystem,
    WindowSystem,

    // Leaves: a thread that holds one takes no other.
    FirstLeaf,
    OutgoingQueue = FirstLeaf,
    RtpLibrary,
    Transport,
    DumpWriter,
    ArsCollector,
    ReceiveStatistics,
    CallbackReference,
    MonitorData,
    ChannelTable,
    ObjectRegistry,
    PumpList,
    Timers,
    OwedCallQueue,
    MessageSubscribers,
    LastLeaf = MessageSubscribers,

    Pool,
    VideoLog,
    LogFile,
    LogPrint,
    LogFolder,
    Flusher,
};

// The engine's one lock: recursive, with a place in the order above. Debug and sanitizer builds end
// the program when the order is broken; a release build pays nothing for it. A tLockGuard takes it.
class tLock {
public:
    explicit tLock(LockRank rank, const char* name) : rank_(rank), name_(name) {}
    tLock(const tLock&) = delete;
    tLock& operator=(const tLock&) = delete;

#if ZEL_CHECK_LOCK_RANKS
    void lock();
    bool try_lock();
    void unlock();
#else
    void lock() { mutex_.lock(); }
    bool try_lock() { return mutex_.try_lock(); }
    void unlock() { mutex_.unlock(); }
#endif

    LockRank Rank() const { return rank_; }
    const char* Name() const { return name_; }

private:
    std::recursive_mutex mutex_;
    const LockRank rank_;
    const char* const name_;
};

using tLockGuard = std::unique_lock<tLock>;

// Threads get it in the order in which they come. With others, a thread that comes back at once
// passes all who wait, again and again. Its holder may not take it again.
class tFairLock {
public:
    explicit tFairLock(LockRank rank, const char* name) : lock_(rank, name) {}

    void lock() {
        const std::lock_guard turn(turn_);
        lock_.lock();
    }
    void unlock() { lock_.unlock(); }

private:
    std::mutex turn_;  // one thread waits for the lock, all others for this
    tLock lock_;
};

using tFairLockGuard = std::unique_lock<tFairLock>;

// Called before a thread waits for another thread or for a handler on it.
#if ZEL_CHECK_LOCK_RANKS
void CheckMayWaitFor(LockRank rank, const char* name);
#else
inline void CheckMayWaitFor(LockRank, const char*) {}
#endif
