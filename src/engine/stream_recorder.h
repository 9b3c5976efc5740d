#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>

#include "audio/streams/audio_stream_sink.h"
#include "engine/api_object.h"
#include "media/extended_io.h"
#include "zelaudiolib.h"

class tMediaEngine;
class tStreamPump;
class tiNotificationPost;

// Writes what the mixer carries into a sound file or to the client.
class tStreamRecorder final : public tApiObject {
public:
    static constexpr ApiObjectType kType = ApiObjectType::StreamRecorder;

    // Registers the new recorder with the engine's objects. A result code.
    static uint32_t Create(tMediaEngine& engine, const tZelRecorder& params, uint32_t& id);

    tStreamRecorder(tMediaEngine& engine, const tZelRecorder& params);

    bool IsActive() const { return input_ != nullptr; }
    bool IsBoundTo(uint32_t channel) const {
        return target_ == ZEL_TARGET_CHANNEL && targetId_ == channel;
    }
    uint32_t GetParams(tZelRecorder& params);
    uint32_t SetParams(tZelRecorder& params);

    // On the pump's thread. Whether samples moved.
    bool PumpStep();

private:
    uint32_t Open(tiExtendedIO& io, const tZelRecorder& params);
    void OnStop() override;
    void OnLeave() override { sink_->Detach(); }

    tStreamPump& pump_;
    tiNotificationPost& notifications_;
    std::unique_ptr<tAudioStreamSink> sink_;
    std::atomic<tExtendedInput*> input_{nullptr};  // the mixer's, until OnStop
    std::atomic<bool> paused_;
    bool mic_ = false;
    const uint32_t target_;
    const uint32_t targetId_;
    bool failureReported_ = false;
    std::array<int16_t, 1024> samples_;
};
