/*
 * Ties a sound's reader to the mixer: Register hands the record itself over as the source,
 * GetAudio passes on the reader's samples, and when the output is deleted the owner is signalled
 * and can drop the record.
 */
#pragma once

#include <atomic>
#include <memory>

#include "audio/streams/sound_stream_reader.h"
#include "media/extended_io.h"

// A sound that is played through the mixer.
class tPlaybackRecord final : public tiAudioSampleReader {
public:
    // `ended` is signalled when the sound is over.
    tPlaybackRecord(std::unique_ptr<tSoundStreamReader> reader, uint32_t rate, Event& ended)
        : reader_(std::move(reader)), rate_(rate), ended_(ended) {}
    ~tPlaybackRecord() override {
        // Null when Register failed or was not called.
        if (output_) output_->DeleteOutput();
    }

    bool Register(tiExtendedIO& io) {
        output_ = io.RegisterOutputChannel(
            kPlayerOutput, {.mask = tExtendedIOChannelParams::kRate, .rateCode = rate_}, *this);
        return output_;
    }
    bool IsActive() const { return active_; }

private:
    uint32_t GetAudio(std::span<int16_t> out, uint32_t& rateCode) override {
        rateCode = rate_;
        return static_cast<uint32_t>(reader_->Read(out));
    }
    void OnOutputDeleted() override {
        // Before the signal, so that whoever it wakes already finds the record inactive.
        active_ = false;
        ended_.Set();
    }

    const std::unique_ptr<tSoundStreamReader> reader_;
    const uint32_t rate_;
    Event& ended_;
    tiExtendedOutput* output_ = nullptr;
    std::atomic<bool> active_{true};
};
