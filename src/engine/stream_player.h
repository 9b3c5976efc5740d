#pragma once

#include <atomic>
#include <cstdint>
#include <memory>

#include "audio/streams/sound_stream_reader.h"
#include "engine/api_object.h"
#include "media/extended_io.h"
#include "zelaudiolib.h"

class tMediaEngine;
class tiNotificationPost;

// Plays a sound file or the client's own samples into the mixer.
class tStreamPlayer final : public tApiObject, private tiAudioSampleReader {
public:
    static constexpr ApiObjectType kType = ApiObjectType::StreamPlayer;

    // Registers the new player with the engine's objects. A result code.
    static uint32_t Create(tMediaEngine& engine, const tZelPlayer& params, uint32_t& id);

    tStreamPlayer(tMediaEngine& engine, const tZelPlayer& params);

    bool IsActive() const { return output_ != nullptr; }
    bool IsBoundTo(uint32_t channel) const {
        return target_ == ZEL_TARGET_CHANNEL && targetId_ == channel;
    }
    uint32_t GetParams(tZelPlayer& params);
    uint32_t SetParams(tZelPlayer& params);

private:
    uint32_t Open(tiExtendedIO& io, const tZelPlayer& params);
    void OnStop() override;
    void OnLeave() override { reader_->GetSource().Detach(); }
    uint32_t GetAudio(std::span<int16_t> out, uint32_t& rateCode) override;
    void OnOutputDeleted() override;

    tiNotificationPost& notifications_;
    std::unique_ptr<tSoundStreamReader> reader_;
    std::atomic<tiExtendedOutput*> output_{nullptr};  // the mixer's, until OnStop
    std::atomic<bool> paused_;
    bool silent_;  // the audio thread has faded the sound out
    float gain_;
    const uint32_t target_;
    const uint32_t targetId_;
    bool speaker_;
    bool muteMic_;
};
