#include "engine/media_engine.h"

#include "base/text.h"
#include "engine/process_state.h"
#include "engine/stream_player.h"
#include "engine/stream_recorder.h"
#include "engine/video_render_object.h"
#include "perf/perf_monitor.h"
#include "platform/cpu_time.h"
#include "platform/per_process.h"
#include "video/video_log.h"

namespace {

constexpr size_t kLargestPooled = 16000;

std::atomic<tMediaEngine*>& TheInstance() {
    return PerProcess([] { return new std::atomic<tMediaEngine*>(nullptr); });
}

}  // namespace

tMediaEngine* tMediaEngine::Instance() {
    return TheInstance().load(std::memory_order_acquire);
}

uint32_t tMediaEngine::Init() {
    // A callback can't wait for the life lock, whose holder may be waiting for the callback.
    if (tClientCallScope::Current() != ClientCall::None) {
        return Exists() ? ZEL_OK : ZEL_NOT_ALLOWED;
    }
    const tLockGuard life(LifeLock());
    if (Exists()) return ZEL_OK;

    tFairLockGuard api(ApiLock());
    if (!CreatePerfMonitor()) return ZEL_FAILED;
    auto engine = std::make_unique<tMediaEngine>();
    const uint32_t result = engine->Open(kAudioKind | kVideoKind);
    if (result == ZEL_OK) {
        // Pictures that use up a container's time would stop the voice too.
        if (HasProcessorQuota()) tPerfMonitor::Instance()->StartForQuota();
        TheInstance() = engine.release();
        return ZEL_OK;
    }
    api.unlock();
    Destroy(std::move(engine));
    return result;
}

uint32_t tMediaEngine::Exit() {
    if (tClientCallScope::Current() != ClientCall::None) return ZEL_NOT_ALLOWED;
    const tLockGuard life(LifeLock());
    if (!Exists()) return ZEL_OK;
    // Its last handler may still be inside an export of this engine.
    Instance()->notifications_.Stop();
    tFairLockGuard api(ApiLock());
    SetLogFolder(nullptr);
    std::unique_ptr<tMediaEngine> engine(TheInstance().exchange(nullptr));
    api.unlock();
    Destroy(std::move(engine));
    return ZEL_OK;
}

void tMediaEngine::Destroy(std::unique_ptr<tMediaEngine> engine) {
    engine->notifications_.Stop();
    {
        const tFairLockGuard api(ApiLock());
        engine.reset();
        DestroyPerfMonitor();
    }
    EngineEvents().Finish();
}

tMediaEngine::tMediaEngine()
    : pool_(kLargestPooled, 0,
            [this](size_t oldPeak, size_t newPeak) {
                LogPrintfSafe(&log_, kLogFull, "RawPool: grow %u (old size %u)",
                              static_cast<unsigned>(newPeak), static_cast<unsigned>(oldPeak));
            }),
      notifications_(log_, EngineEvents()) {
    SetLogLevel(GlobalLogLevel());
}

tMediaEngine::~tMediaEngine() {
    Close();
}

uint32_t tMediaEngine::Open(uint32_t kinds) {
    if (kinds & kAudioKind) {
        if (const uint32_t result = audio_.Open()) return result;
        open_ |= kAudioKind;
    }
    // Without pictures there is still sound.
    if ((kinds & kVideoKind) && video_.Open() == ZEL_OK) open_ |= kVideoKind;
    if (!notifications_.Start() || !messages_.Start()) return ZEL_FAILED;
    SetLogLevel(logLevel_);
    SetSampleTrace(sampleTrace_);
    return ZEL_OK;
}

void tMediaEngine::Close() {
    messages_.Stop();
    video_.SetPreview(nullptr);
    audio_.Stop();
    while (const auto channel = Channels().Next(0)) DeleteChannel(channel->GetHandle());
    objects_.StopAll();
    video_.CloseAll();
    audio_.CloseAll();
    open_ = 0;
}

uint32_t tMediaEngine::CreateChannel(tMediaKind kind, uint32_t& handle) {
    if ((open_ & kind) == 0) return ZEL_FAILED;
    const uint32_t next = ++lastHandle_;
    const auto channel = std::make_shared<tMediaChannel>(*this, next, kind);
    if (!Channels().Insert(next, channel)) return ZEL_FAILED;
    uint32_t result = ZEL_NO_MEMORY;
    TryStep([&] {
        channel->SetLogLevel(logLevel_);
        result = channel->Open();
    });
    if (result != ZEL_OK) {
        DeleteChannel(next);
        return result;
    }
    handle = next;
    return ZEL_OK;
}

uint32_t tMediaEngine::DeleteChannel(uint32_t handle) {
    const auto channel = FindChannel(handle);
    if (!channel) return ZEL_NO_CHANNEL;
    channel->Close();
    Channels().Remove(handle);
    return ZEL_OK;
}

std::shared_ptr<tMediaChannel> tMediaEngine::FindChannel(uint32_t handle) const {
    return Channels().Find(handle);
}

tZelSize tMediaEngine::GetRequiredVideoSize() {
    tZelSize size{};
    for (auto c = Channels().Next(0); c; c = Channels().Next(c->GetHandle())) {
        if (c->Video()) c->Video()->RaiseWantedSize(size);
    }
    return size;
}

void tMediaEngine::NotifyVideoSourceChanged(const tZelSize& size) {
    for (auto c = Channels().Next(0); c; c = Channels().Next(c->GetHandle())) {
        if (c->Video()) c->Video()->OnVideoSourceChanged(size);
    }
}

void tMediaEngine::NotifyCameraOpened() {
    for (auto c = Channels().Next(0); c; c = Channels().Next(c->GetHandle())) {
        if (c->Video()) c->Video()->OnCameraOpened();
    }
}

bool tMediaEngine::HadCameraInCall() {
    for (auto c = Channels().Next(0); c; c = Channels().Next(c->GetHandle())) {
        if (c->Video() && c->HasDestination() && c->Video()->HadCamera()) return true;
    }
    return false;
}

void tMediaEngine::NotifyRenders() {
    for (auto r = objects_.Next<tVideoRenderObject>(0); r;
         r = objects_.Next<tVideoRenderObject>(r->GetId())) {
        r->GetRender().RequestRelayout();
    }
}

void tMediaEngine::StopStreamsOf(uint32_t channel) {
    for (auto p = objects_.Next<tStreamPlayer>(0); p;
         p = objects_.Next<tStreamPlayer>(p->GetId())) {
        if (p->IsBoundTo(channel)) p->Stop();
    }
    for (auto r = objects_.Next<tStreamRecorder>(0); r;
         r = objects_.Next<tStreamRecorder>(r->GetId())) {
        if (r->IsBoundTo(channel)) r->Stop();
    }
}

uint32_t tMediaEngine::SetLogLevel(uint32_t level) {
    log_.SetLevel(level);
    if (open_ & kAudioKind) audio_.SetLogLevel(level);
    SetVideoLogLevel(level);
    for (auto c = Channels().Next(0); c; c = Channels().Next(c->GetHandle())) c->SetLogLevel(level);
    logLevel_ = level;
    return ZEL_OK;
}

uint32_t tMediaEngine::SetSampleTrace(bool on) {
    if (open_ & kAudioKind) audio_.SetSampleTrace(on);
    for (auto c = Channels().Next(0); c; c = Channels().Next(c->GetHandle())) c->SetSampleTrace(on);
    sampleTrace_ = on;
    return ZEL_OK;
}

uint32_t tMediaEngine::GetVersionText(std::span<char> out) {
    SafeSprintf(out.data(), out.size(), "MediaEngine: %s", GetEngineVersion());
    return ZEL_OK;
}
