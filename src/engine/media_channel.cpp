// Life of a channel: open, start, stop, mute, hold, close.
#include "engine/media_channel.h"

#include <cstdarg>

#include "base/text.h"
#include "engine/export_frame.h"
#include "engine/media_engine.h"

namespace {

std::string MakeName(tMediaKind kind, uint32_t handle) {
    char name[32];
    SafeSprintf(name, sizeof name, "%s:%04X", kind == kAudioKind ? "A" : "V", handle);
    return name;
}

}  // namespace

tMediaChannel::tMediaChannel(tMediaEngine& engine, uint32_t handle, tMediaKind kind)
    : engine_(engine),
      log_(engine.GetLog()),
      handle_(handle),
      kind_(kind),
      name_(MakeName(kind, handle)),
      newcomers_(engine.GetRawPool(), [this](uint32_t silent) { part_.SetAside(silent); }),
      queue_(engine.GetRawPool(), handle),
      audio_(kind == kAudioKind ? std::make_unique<tChannelAudio>(*this) : nullptr),
      video_(kind == kVideoKind ? std::make_unique<tChannelVideo>(*this) : nullptr),
      part_(audio_ ? static_cast<tChannelPart&>(*audio_) : *video_),
      session_(handle, engine.GetRawPool(), part_, &part_, &engine.GetNotifications()),
      ports_(*this, *this),
      rtp_(*this),
      payloads_(*this),
      encodeThread_("encode", LockRank::Channel, [this](Event& stop) { EncodeThreadProc(stop); }),
      sendThread_("send", LockRank::Packets, [this](Event& stop) { SendThreadProc(stop); }) {}

tMediaChannel::~tMediaChannel() = default;

uint32_t tMediaChannel::Open() {
    const tLogScope scope(&log_, kLogFull, "%s: tMediaChannel::Open(type=%X)", GetName(), kind_);
    const tLockGuard guard(lock_);
    if (const uint32_t result = part_.Open()) return result;
    part_.SetLogLevel(queue_.GetLogLevel());
    state_ = tChannelState::Stopped;
    {
        const tLockGuard session(session_.GetLock());
        part_.RateControl().SetActive(reportsRates_);
    }
    if (!session_.Open(!IsVideo(), IsVideo())) {
        log_.Print(kLogErrors, "Can't open session");
        return ZEL_FAILED;
    }
    log_.Print(kLogFull, "Session successfully opened");
    session_.SetListener(this);
    session_.EnableDump(engine_.GetSampleTrace());
    log_.Print(kLogFull, "Channel successfully opened");
    return ZEL_OK;
}

void tMediaChannel::Close() {
    if (state_ == tChannelState::Closed) return;
    Stop();
    {
        // Packets that the client pushes from now on find no channel.
        const tLockGuard guard(lock_);
        state_ = tChannelState::Closed;
    }
    engine_.StopStreamsOf(handle_);
    session_.Close();

    const tLockGuard guard(lock_);
    ports_.Release();
    part_.Close();
    log_.Print(kLogWarnings, "Channel has been closed");
}

uint32_t tMediaChannel::SetLogLevel(uint32_t level) {
    const tLockGuard guard(lock_);
    session_.SetLogLevel(level);
    queue_.SetLogLevel(level);
    if (state_ != tChannelState::Closed) part_.SetLogLevel(level);
    return ZEL_OK;
}

uint32_t tMediaChannel::SetSampleTrace(bool on) {
    const tLockGuard guard(lock_);
    session_.EnableDump(on);
    if (on && state_ != tChannelState::Closed) part_.RequestKeyPictures();
    return ZEL_OK;
}

uint32_t tMediaChannel::SetDumpFile(const char* fileName) {
    if (!session_.SetDumpFile(fileName)) return ZEL_FAILED;
    const tLockGuard guard(lock_);
    if (fileName) part_.RequestKeyPictures();
    return ZEL_OK;
}

uint32_t tMediaChannel::Start(const tZelAudioStart& start, bool hostsKnown) {
    const tLogScope scope(&log_, kLogFull, "%s: tMediaChannel::Start[%s]", GetName(), KindName());
    if (IsStarted()) return ZEL_RUNNING;
    const uint32_t result = Guarded([&] {
        const tLockGuard guard(lock_);
        return StartCommon(start, hostsKnown);
    });
    if (result == ZEL_OK) {
        log_.Print(kLogWarnings, "%s: tMediaChannel::Start[%s]: channel is started", GetName(),
                   KindName());
        return ZEL_OK;
    }
    log_.Print(kLogErrors, "%s: tMediaChannel::Start[%s]: can't start channel", GetName(),
               KindName());
    // Whoever was muted stays muted when the client tries again.
    const bool muted = muted_, held = held_;
    Stop();
    muted_ = muted;
    held_ = held;
    return result;
}

uint32_t tMediaChannel::StartCommon(const tZelAudioStart& start, bool hostsKnown) {
    const tZelTransport& transport = start.transport;
    const bool application = transport.kind == ZEL_TRANSPORT_APPLICATION;
    const auto& udp = transport.to.udp;
    const auto text = [&](const char* host) { return application || !host ? "" : host; };
    const bool reportsRates = start.no_rate_feedback == 0;
    log_.Print(kLogFull,
               "%s: tMediaChannel::Start[common](from {%s %d} to {%s %d}; Transport=%X RTCP=%d "
               "ARSFB=%d alive=%u secure=%u)",
               GetName(), text(udp.local_host), application ? 0 : udp.local_port,
               text(udp.remote_host), application ? 0 : udp.remote_port, transport.kind,
               start.no_rtcp == 0, reportsRates, start.keep_alive, start.secure_mode);

    if (reportsRates != reportsRates_) {
        const tLockGuard session(session_.GetLock());
        part_.RateControl().SetActive(reportsRates);
    }
    reportsRates_ = reportsRates;
    reportsInRtcp_ = start.rate_feedback_in_rtcp != 0;
    noRtcp_ = start.no_rtcp != 0;
    keepAliveMs_ = start.keep_alive * 1000;

    if (const uint32_t result = rtp_.ChooseCipher(start)) return result;
    firstParticipantSeen_ = false;
    hasDestination_ = application ? transport.to.application.send != nullptr : udp.remote_port != 0;

    if (const uint32_t result = ports_.Open(transport, hostsKnown)) return result;
    if (const uint32_t result = part_.Start()) return result;
    state_ = tChannelState::Started;
    if (const uint32_t result = StartThreads()) return result;
    engine_.GetNotifications().PostChannelEvent(ZEL_EVENT_STARTED, handle_, 0);
    log_.Print(kLogFull, "Common part is started (state=%X)", GetStateWord());
    return ZEL_OK;
}

uint32_t tMediaChannel::StartThreads() {
    if (!sendThread_.Start()) {
        log_.Print(kLogErrors, "Can't start sending thread");
        return ZEL_FAILED;
    }
    log_.Print(kLogFull, "Sending thread successfully started");
    if (!encodeThread_.Start()) {
        log_.Print(kLogErrors, "Can't start %s encode thread", KindName());
        return ZEL_FAILED;
    }
    log_.Print(kLogFull, IsVideo() ? "Video encode thread is started"
                                   : "Audio encode thread successfully started");
    return ZEL_OK;
}

void tMediaChannel::Stop() {
    const tLogScope scope(&log_, kLogFull, "%s: tMediaChannel::Stop", GetName());
    const bool wasStarted = IsStarted();
    encodeThread_.Stop();
    if (hasDestination_ && wasStarted) session_.SendBye();
    sendThread_.Stop();
    session_.SetTransport(nullptr, !noRtcp_);
    {
        const tLockGuard guard(lock_);
        state_ = tChannelState::Stopped;
    }
    ports_.Close(wasStarted);
    if (wasStarted) part_.Stop();
    muted_ = held_ = false;

    const tLockGuard guard(lock_);
    hasDestination_ = false;
    session_.SetEncryption(nullptr);
    session_.Reset();
    part_.Reset();
    queue_.Flush();
    if (wasStarted) engine_.GetNotifications().PostChannelEvent(ZEL_EVENT_STOPPED, handle_, 0);
}

uint32_t tMediaChannel::SetMute(bool mute) {
    log_.Print(kLogFull, "%s: tMediaChannel::SetMute(mute=%d)", GetName(), mute);
    log_.Print(kLogFull, "state=%X", GetStateWord());
    if (muted_ == mute) {
        log_.Print(kLogFull, mute ? "Already muted" : "Already unmuted");
        return ZEL_OK;
    }
    muted_ = mute;
    const uint32_t result = IsStarted() ? part_.SetMute(mute) : uint32_t{ZEL_OK};
    if (result != ZEL_OK) muted_ = !mute;
    return result;
}

uint32_t tMediaChannel::GetMute(uint8_t* mute) {
    if (mute) *mute = muted_;
    return ZEL_OK;
}

uint32_t tMediaChannel::SetHold(bool hold) {
    log_.Print(kLogFull, "%s: tMediaChannel::SetHold(hold=%d)", GetName(), hold);
    log_.Print(kLogFull, "state=%X", GetStateWord());
    if (held_ == hold) return ZEL_OK;
    // Until the part is ready, in both directions, nothing is sent or received.
    held_ = true;
    if (IsStarted()) {
        if (const uint32_t result = part_.SetHold(hold)) return result;
    }
    held_ = hold;
    return ZEL_OK;
}

uint32_t tMediaChannel::GetHold(uint8_t* hold) {
    if (hold) *hold = held_;
    return ZEL_OK;
}

uint32_t tMediaChannel::Fail(uint32_t result, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    log_.VPrint(kLogErrors, format, arguments, name_ + ": tMediaChannel::");
    va_end(arguments);
    return result;
}

uint32_t tMediaChannel::GetStateWord() const {
    return (IsStarted() ? uint32_t{kind_} : 0) | (muted_ ? 0x4000 : 0) | (held_ ? 0x8000 : 0);
}

uint32_t tMediaChannel::GetCollectorParams(tZelBandwidthInfo& info) {
    const tLockGuard guard(lock_), session(session_.GetLock());
    const tArsCollectorParams params = part_.RateControl().GetCollectorParams();
    info = {params.windows, params.threshold};
    return ZEL_OK;
}

uint32_t tMediaChannel::SetCollectorParams(const tZelBandwidthInfo& info) {
    const tLockGuard guard(lock_), session(session_.GetLock());
    part_.RateControl().SetCollectorParams({info.windows, info.threshold});
    return ZEL_OK;
}
