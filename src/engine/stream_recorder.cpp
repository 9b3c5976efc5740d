/*
 * Moves sound from an input channel of the mixer into a sink. Create() opens both, registers the
 * recorder and adds it to the pump, whose thread then calls PumpStep() for one block at a time.
 * OnStop() leaves the pump before it releases the input, so that no step on another thread still
 * reads from it.
 */
#include "engine/stream_recorder.h"

#include "engine/media_engine.h"
#include "engine/stream_pump.h"

uint32_t tStreamRecorder::Create(tMediaEngine& engine, const tZelRecorder& params, uint32_t& id) {
    tiExtendedIO* const io = engine.GetAudio().GetExtendedIO();
    if (!io) return ZEL_NO_ENGINE;
    const auto recorder = std::make_shared<tStreamRecorder>(engine, params);
    // Opened before it is registered, so a failure here leaves no id and no entry in the pump to
    // undo.
    if (const uint32_t result = recorder->Open(*io, params)) return result;
    const uint32_t newId = engine.GetObjects().Register(recorder);
    if (!engine.GetAudio().GetStreamPump().Add(recorder)) {
        recorder->sink_->ForgetClient();
        // The registry has a reference by now, so dropping the local one isn't enough.
        recorder->Stop();
        return ZEL_FAILED;
    }
    id = newId;
    return ZEL_OK;
}

tStreamRecorder::tStreamRecorder(tMediaEngine& engine, const tZelRecorder& params)
    : tApiObject(kType),
      pump_(engine.GetAudio().GetStreamPump()),
      notifications_(engine.GetNotifications()),
      paused_((params.mask & ZEL_RECORDER_PAUSED) && params.paused),
      target_(params.mask & ZEL_RECORDER_TARGET ? params.target : uint32_t{ZEL_TARGET_OWN}),
      targetId_(params.mask & ZEL_RECORDER_TARGET ? params.target_id : 0) {}

uint32_t tStreamRecorder::Open(tiExtendedIO& io, const tZelRecorder& params) {
    // Refused first, since the target is added to the channel type below.
    if (target_ > ZEL_TARGET_GROUP) return ZEL_INVALID;
    uint32_t error = ZEL_NO_MEMORY;
    sink_ = tAudioStreamSink::Create(params, error);
    if (!sink_) return error;

    // By default the microphone is recorded only for the own target; an explicit ZEL_RECORDER_MIC
    // decides either way.
    mic_ = target_ == ZEL_TARGET_OWN;
    if (params.mask & ZEL_RECORDER_MIC) mic_ = params.mic != 0;
    tExtendedIOChannelParams channel;
    channel.mask = tExtendedIOChannelParams::kRate | tExtendedIOChannelParams::kMuteMic;
    channel.rateCode = sink_->GetRate();
    channel.muteMic = !mic_;
    if (target_ == ZEL_TARGET_CHANNEL) {
        channel.mask |= tExtendedIOChannelParams::kChannelId;
        channel.channelId = targetId_;
    } else if (target_ == ZEL_TARGET_GROUP) {
        channel.mask |= tExtendedIOChannelParams::kMixGroup;
        channel.mixGroup = targetId_;
    }
    input_ = io.RegisterInputChannel(kRecorderInput + target_, channel);
    if (input_) return ZEL_OK;
    sink_->ForgetClient();
    return ZEL_FAILED;
}

void tStreamRecorder::OnStop() {
    pump_.Remove(*this);
    // A second call finds null and releases nothing.
    if (tExtendedInput* const input = input_.exchange(nullptr)) input->Release();
}

bool tStreamRecorder::PumpStep() {
    tExtendedInput* const input = input_;
    const size_t count = input ? input->Read(samples_) : 0;
    if (count == 0) return false;
    // A paused recorder still takes samples from the mixer and drops them, so that after the pause
    // it goes on with current sound and not with a backlog. They did move, so the pump doesn't
    // count the step as idle.
    if (paused_ || IsLeaving()) return true;
    size_t written;
    {
        const CallbackScope scope(*this);
        written = sink_->Write({samples_.data(), count});
    }
    // A short write, such as 1000 of 1024 samples, is reported once in the recorder's life, though
    // later blocks are still written. While the recorder is leaving, it isn't reported.
    if (written < count && !failureReported_ && !IsLeaving()) {
        failureReported_ = true;
        notifications_.PostChannelEvent(ZEL_EVENT_RECORDER_FAILED, GetId(), 0);
    }
    return true;
}

uint32_t tStreamRecorder::GetParams(tZelRecorder& params) {
    // Saved because the mask is replaced by the fields answered, the sink's and the recorder's
    // own.
    const uint32_t asked = params.mask;
    params.mask = sink_->GetParams(params) |
                  (asked & (ZEL_RECORDER_MIC | ZEL_RECORDER_PAUSED | ZEL_RECORDER_TARGET));
    if (asked & ZEL_RECORDER_MIC) params.mic = mic_;
    if (asked & ZEL_RECORDER_PAUSED) params.paused = paused_;
    if (asked & ZEL_RECORDER_TARGET) {
        params.target = target_;
        params.target_id = targetId_;
    }
    return ZEL_OK;
}

uint32_t tStreamRecorder::SetParams(tZelRecorder& params) {
    if (params.mask & ZEL_RECORDER_PAUSED) paused_ = params.paused != 0;
    const bool mic = params.mic != 0;
    if ((params.mask & ZEL_RECORDER_MIC) && mic != mic_) {
        tExtendedIOChannelParams channel;
        channel.mask = tExtendedIOChannelParams::kMuteMic;
        channel.muteMic = !mic;
        tExtendedInput* const input = input_;
        // The stored value changes only when the mixer accepts it, so GetParams() tells what is in
        // force.
        if (input && input->SetParams(channel)) mic_ = mic;
    }
    // Clears the other bits, as only these two fields can change after creation.
    params.mask &= ZEL_RECORDER_PAUSED | ZEL_RECORDER_MIC;
    return ZEL_OK;
}
