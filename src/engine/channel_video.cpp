// Life of a channel's pictures, and their ways.
#include "engine/channel_video.h"

#include "base/codec_types.h"
#include "base/video_codec_traits.h"
#include "engine/export_frame.h"
#include "engine/media_engine.h"
#include "perf/perf_monitor.h"
#include "video/send/encoder_rate_mode.h"

namespace {

constexpr uint32_t kKeyRequestMs = 300;
constexpr uint32_t kRareKeyRequestMs = 3000;  // while they would only make the sound late
constexpr uint32_t kSyncMs = 100;
constexpr uint32_t kUnaskedMs = 1000;  // who can ask for a key picture has done so by then

}  // namespace

// The encoder and decoder come only with Open. The views call back here to drop a participant, and
// to raise the flag that the decode thread turns into a notification.
tChannelVideo::tChannelVideo(tMediaChannel& channel)
    : tChannelPart(channel),
      engine_(channel.GetEngine()),
      log_(*channel.GetLog()),
      handle_(channel.GetHandle()),
      session_(channel.GetSession()),
      lipSync_(engine_, session_),
      views_(
          handle_, channel.GetName(), log_, engine_.GetVideo().GetFramePool(),
          [this](uint32_t participant) { ForgetParticipant(participant); },
          [this] { formatChanged_ = true; }) {}

tChannelVideo::~tChannelVideo() = default;

uint32_t tChannelVideo::Open() {
    encoder_ = std::make_unique<tQLEncoderImpl>(channel_.GetQueue(), &session_);
    decoder_ = std::make_unique<tQLDecoderImpl>(tVideoReceiveServices{&session_, &session_, this});
    if (!encoder_->SetParams({.codecType = CT_VIDEO_H264})) {
        log_.Print(kLogErrors, "Can't open VideoEngine");
        // Close takes a missing encoder to mean that the part isn't open, so a failed Open must
        // leave neither object behind.
        encoder_.reset();
        decoder_.reset();
        return ZEL_FAILED;
    }
    RegisterStream();
    if (const auto monitor = tPerfMonitor::Instance()) {
        monitor->RegisterChannel(handle_, nullptr, encoder_.get());
    }
    log_.Print(kLogFull, "VideoEngine successfully opened");
    return ZEL_OK;
}

void tChannelVideo::Close() {
    if (!encoder_) return;
    // The monitor has a plain pointer to the encoder and must let go of it first. The views are
    // cleared while the decoder still exists, because their callback ForgetParticipant uses it.
    if (const auto monitor = tPerfMonitor::Instance()) monitor->UnregisterChannel(handle_);
    views_.Clear();
    encoder_.reset();
    decoder_.reset();
    rateControl_.reset();
    clientCodecs_.clear();
}

uint32_t tChannelVideo::StartCall(const tZelVideoStart& start, bool hostsKnown) {
    if (channel_.IsStarted()) return ZEL_RUNNING;
    log_.Print(kLogFull, "%s: tMediaChannel::Start[video](excl=%d sync=%u)", channel_.GetName(),
               start.exclusive != 0, start.audio_channel);
    const bool rtcp = start.no_rtcp == 0;
    if (start.audio_channel != 0) lipSync_.SetVoices(start.audio_channel);
    exclusive_ = start.exclusive != 0;
    // Lost packets are asked for over RTCP, so without it there is nothing to wait for or to keep.
    retransmitDelay_ = rtcp ? start.retransmit_delay : 0;
    session_.SetRetransmitWindow(rtcp ? start.retransmit_window : 0);

    // The channel has one kind of start record for sound and pictures, so the common fields are
    // copied into it.
    tZelAudioStart common{};
    common.transport = start.transport;
    common.no_rate_feedback = start.no_rate_feedback;
    common.no_rtcp = start.no_rtcp;
    common.rate_feedback_in_rtcp = start.rate_feedback_in_rtcp;
    common.keep_alive = start.keep_alive;
    common.encrypt = start.encrypt;
    common.decrypt = start.decrypt;
    common.cipher_context = start.cipher_context;
    common.secure_mode = start.secure_mode;
    tVideoRenderParams waiting{};
    // Set aside before the start, so that a failure can put it back. A type of 0 means that no
    // target was waiting.
    views_.GetTarget(0, waiting);
    const uint32_t result = channel_.Start(common, hostsKnown);
    if (result != ZEL_OK) {
        log_.Print(kLogErrors, "Can't start channel");
        if (waiting.type != 0) views_.SetTarget(0, &waiting);  // for the client's next try
        return result;
    }
    hadCamera_ = engine_.GetVideo().HasCamera();
    engine_.GetVideo().ApplyCaptureFormat();
    ApplyCaptureRate();
    log_.Print(kLogFull, "Channel successfully started");
    return ZEL_OK;
}

uint32_t tChannelVideo::Start() {
    if (exclusive_) {
        if (!channel_.HasDestination()) {
            log_.Print(kLogErrors, "Can't start video (exclusive opened in another channel)");
            return ZEL_FAILED;
        }
        if (const uint32_t result = engine_.GetVideo().SetExclusiveControl(handle_)) {
            log_.Print(kLogErrors, "Can't set exclusive video");
            return result;
        }
        log_.Print(kLogFull, "Sets exclusive video control");
    }
    // A channel that isn't live starts without sending, but its decode thread runs all the same.
    uint32_t result = channel_.IsLive() ? StartSending() : uint32_t{ZEL_OK};
    if (result == ZEL_OK && !decodeThread_.Start()) {
        log_.Print(kLogErrors, "Can't start video decode thread");
        result = ZEL_FAILED;
    }
    if (result == ZEL_OK) {
        log_.Print(kLogFull, "Video decode thread is started");
    } else {
        // Stop undoes whichever steps were done: without a running camera StopSending returns at
        // once, and the exclusive control is given back too.
        Stop();
    }
    return result;
}

void tChannelVideo::Stop() {
    // The decode thread goes first, as its steps also use the encoder, through
    // GiveUnaskedKeyPicture.
    decodeThread_.Stop();
    StopSending();
    engine_.GetVideo().ResetExclusiveControl(handle_);
}

void tChannelVideo::Reset() {
    views_.Clear();
    engine_.GetVideo().GetFramePool().Flush();  // as a camera does that stops
    encoder_->Reset();
    newcomerAt_ = 0;
    // The decode thread and the packet callbacks use rate control under this lock too.
    const tLockGuard session(session_.GetLock());
    rateControl_->SetRate(Clock::System().TickMs(), ars_.start_rate);
}

uint32_t tChannelVideo::StartSending() {
    // Having nobody to send to is no error. The flag stays false, so a later StopSending won't
    // stop a camera that wasn't started here.
    if (!channel_.HasDestination()) return ZEL_OK;
    tEngineVideo& video = engine_.GetVideo();
    if (const uint32_t result = video.Start()) {
        log_.Print(kLogErrors, "Can't start VideoEngine, err = %X", result);
        return result;
    }
    // Set before the guarded steps: if they fail, StopSending acts only on this flag, and the
    // video start above needs its matching stop.
    sending_ = true;
    const uint32_t result = Guarded([&] {
        log_.Print(kLogFull, "Try set encoder params");
        tZelSize size{};
        if (video.GetCaptureFrameSize(size) == ZEL_OK) {
            OnVideoSourceChanged(size);
        } else {
            // Not fatal: the encoder goes on with the size that it has.
            log_.Print(kLogErrors, "Can't get capture frame size");
        }
        encoder_->SetFrameSource(video.GetCamera().get());
        log_.Print(kLogFull, "VideoEngine successfully started");
        return ZEL_OK;
    });
    if (result != ZEL_OK) StopSending();
    return result;
}

void tChannelVideo::StopSending() {
    // Pairs each start of the engine's video with one stop. Mute followed by hold gets here twice,
    // but the camera is released once.
    if (!sending_) return;
    sending_ = false;
    encoder_->SetFrameSource(nullptr);
    encoder_->Reset();  // the next picture after a pause is a key picture
    engine_.GetVideo().Stop();
}

uint32_t tChannelVideo::SetMute(bool mute) {
    // On hold nothing is sent anyway. SetHold looks at the mute state when the hold ends, and
    // decides then.
    if (channel_.IsHeld()) return ZEL_OK;
    if (mute) {
        StopSending();
        return ZEL_OK;
    }
    return SendAgain();
}

uint32_t tChannelVideo::SetHold(bool hold) {
    if (hold) {
        StopSending();
        return ZEL_OK;
    }
    // The decode thread skips decoding during a hold, so the participants start afresh, even when
    // this end stays muted.
    decoder_->ResetParticipants();
    return channel_.IsMuted() ? uint32_t{ZEL_OK} : SendAgain();
}

uint32_t tChannelVideo::SendAgain() {
    if (const uint32_t result = StartSending()) return result;
    ForgetLosses();
    ApplyCaptureRate();
    return ZEL_OK;
}

void tChannelVideo::RaiseWantedSize(tZelSize& size) {
    // Both sides must fit. With 1280x720 configured, a wish for 640x480 becomes 1280x720, while
    // 720x1280 stays as it is because its height is larger.
    if (size.width <= configured_.width && size.height <= configured_.height) size = configured_;
}

void tChannelVideo::OnVideoSourceChanged(const tZelSize& size) {
    // A size that the client configured wins over the camera's. The encoder is missing while the
    // part is closed.
    if (!encoder_ || configured_.width != 0) return;
    encoder_->PostParams(
        {.codec = {.codedSize = tVideoCodecParams::Size{size.width, size.height}}});
}

void tChannelVideo::EncodeStep(bool) {
    tArsVideoMode mode;
    GetVideoMode(mode);
    // A client's codec may make more than it is asked for.
    const bool isOurs = GetVideoCodecTraits(mode.codecType).isOurs;
    channel_.GetQueue().SetFixedRate(isOurs ? GetPacedRate(mode) : 0);
    encoder_->EncodeStep();
}

void tChannelVideo::DecodeThreadProc(Event& stop) {
    const tLogScope scope(&log_, kLogFull, "%s: tMediaChannel::DecodeThreadProc()",
                          channel_.GetName());
    SetThreadPriority(ThreadPriority::AboveNormal);
    uint32_t lastSync = Clock::System().TickMs();
    // Dated back by a whole interval, so that the first missing key picture can be asked for at
    // once.
    uint32_t lastRequest = lastSync - kKeyRequestMs;
    uint32_t pause = 0;
    // Only the stop event, first in the list, ends the loop. A packet or the end of the pause
    // leads to another step, and the first step doesn't wait.
    while (WaitAny({&stop, &decoder_->GetPacketEvent()}, pause) != 1) {
        TryStep([&] {
            // Set before the step can end early. On hold the thread then sleeps for this long and
            // doesn't spin on a pause of 0.
            pause = tParticipantSink::kLongestPause;
            views_.Update();
            if (channel_.IsHeld()) return;
            pause = decoder_->ProcessDecode();
            // Reading and clearing in one go merges several changes into one event, and a change
            // that comes later is left for the next step.
            if (formatChanged_.exchange(false)) {
                engine_.NotifyRenders();
                engine_.GetNotifications().PostChannelEvent(ZEL_EVENT_PICTURE_FORMAT, handle_, 0);
            }
            uint32_t requestMs = kKeyRequestMs;
            {
                // Held for rate control alone; the requests and lip sync below run without it.
                const tLockGuard session(session_.GetLock());
                const uint32_t now = Clock::System().TickMs();
                rateControl_->Process(now);
                if (rateControl_->IsCrowdedBySound(now)) requestMs = kRareKeyRequestMs;
            }
            const uint32_t now = Clock::System().TickMs();
            // The time moves only when a request went out. After one at 1000, a picture found
            // missing at 1200 waits until 1300, but one found missing at 5000 is asked for
            // immediately.
            if (now - lastRequest >= requestMs && RequestMissingKeyPictures()) lastRequest = now;
            GiveUnaskedKeyPicture(now);
            if (now - lastSync >= kSyncMs) {
                lastSync = now;
                lipSync_.Adjust(*decoder_);
            }
        });
    }
}

bool tChannelVideo::RequestMissingKeyPictures() {
    std::vector<uint32_t> missing;
    for (const uint32_t id : decoder_->GetParticipantList()) {
        const auto participant = decoder_->GetParticipant(id);
        // A participant may have gone since the list was made, hence the check for null.
        if (participant && participant->GetInfo().needsIntra) missing.push_back(id);
    }
    if (missing.empty()) return false;
    session_.SendIntraRequest(missing);
    return true;
}

void tChannelVideo::AddParticipant(uint32_t id) {
    const auto participant = decoder_->RegisterParticipant(id);
    tVideoParticipantParams params;
    params.rtxJBDelay = retransmitDelay_;
    participant->SetParams(params);
    ApplyDecodeSettings(*participant, decodeSettings_);
    if (const auto monitor = tPerfMonitor::Instance()) {
        monitor->RegisterParticipant(handle_, id, participant.get());
    }
    views_.NoteJoined(participant);
    // The lowest bit is set because 0 means that nobody is waiting. It moves the time by at most a
    // millisecond, as from 1000 to 1001.
    newcomerAt_ = Clock::System().TickMs() | 1;
}

// Not all relays and PBXs pass a newcomer's request on.
void tChannelVideo::GiveUnaskedKeyPicture(uint32_t now) {
    // Read once, so that both comparisons use the same arrival though other threads may write a
    // new one.
    const uint32_t came = newcomerAt_;
    // Signed: he may have come since `now`.
    if (came == 0 || static_cast<int32_t>(now - came) < static_cast<int32_t>(kUnaskedMs)) return;
    newcomerAt_ = 0;
    // Only a key picture made since he came is of use to him. If he came at 5001, this runs from
    // 6001 on: a last key picture at 4000 makes the encoder owe one, one at 5500 doesn't.
    if (static_cast<int32_t>(encoder_->GetParams().lastKeyTickMs - came) < 0) encoder_->OweIntra();
}

void tChannelVideo::RemoveParticipant(uint32_t id) {
    // The decoder keeps the participant for now; it is dropped when the views call
    // ForgetParticipant.
    views_.NoteLeft(id);
}

void tChannelVideo::ForgetParticipant(uint32_t id) {
    // The monitor was given a plain pointer, so it must forget the participant before the decoder
    // lets go of him.
    if (const auto monitor = tPerfMonitor::Instance()) monitor->UnregisterParticipant(handle_, id);
    decoder_->RemoveParticipant(id);
}

std::shared_ptr<tParticipantSink> tChannelVideo::GetParticipant(uint32_t id) {
    // Null is also the answer while the part is closed, when there is no decoder.
    return decoder_ ? decoder_->GetParticipant(id) : nullptr;
}

std::vector<uint32_t> tChannelVideo::GetParticipantList() {
    return decoder_ ? decoder_->GetParticipantList() : std::vector<uint32_t>{};
}

void tChannelVideo::PushReceivedPacket(const RTP_Packet& packet) {
    const bool video = GetCodecKind(packet.codecType) == CodecKind::Video;
    // Error correction packets have a codec type of their own, so they are let through by their
    // flag.
    if (!video && !packet.isFec) return;
    if (video) rateControl_->OnVideoArrived(packet);
    // Perhaps he had the call on hold.
    const auto participant = decoder_->GetParticipant(packet.source);
    // Someone who comes back after a pause is treated as a newcomer and gets a key picture if none
    // is made within the next second.
    if (participant && participant->HasPaused()) newcomerAt_ = Clock::System().TickMs() | 1;
    decoder_->PushMediaPacket(packet);
}

// Rate control judges packets when they are used: a hole that was mended is none.
void tChannelVideo::OnPacketsTaken(std::span<const RTP_Packet> packets) {
    const tLockGuard session(session_.GetLock());
    for (const RTP_Packet& packet : packets) {
        rateControl_->OnPacketReceived(packet.arrivalTime, packet);
    }
}

void tChannelVideo::OnStreamRestarted(uint32_t, uint32_t participant) {
    const tLockGuard session(session_.GetLock());
    rateControl_->ResetParticipantStats(participant);
}

void tChannelVideo::RequestKeyPictures() {
    // Works both ways: this end's encoder is to make a key picture, and each participant's is to
    // be asked for.
    encoder_->RequestIntra(true);
    for (const uint32_t id : decoder_->GetParticipantList()) {
        if (const auto participant = decoder_->GetParticipant(id)) participant->RequestIntra();
    }
}

bool tChannelVideo::GetTimestamp(uint32_t& timestamp) {
    timestamp = encoder_->GetClock();
    return true;
}

bool tChannelVideo::GetParticipantTimestamp(uint32_t participant, uint32_t& timestamp) {
    const auto found = decoder_->GetParticipant(participant);
    // For an unknown participant the timestamp is left untouched, and false tells the caller not
    // to use it.
    if (found) timestamp = found->GetInfo().timestamp;
    return found != nullptr;
}

bool tChannelVideo::GetPlayoutInfo(uint32_t peer, tPlayoutInfo& info) {
    const auto participant = decoder_->GetParticipant(peer);
    if (!participant) return false;
    const tVideoParticipantStats counts = participant->GetStatistics();
    info = {counts.totals.packets, counts.repair.lost, counts.bufferedSpan};
    return true;
}
