/*
 * Stands in for a mixer so that a test decides when sound is drawn. A source registers itself and
 * gets back the same object as its output handle; from then on each Pull asks it for 10 ms, until
 * DeleteOutput lets it go. Registration, changes and removal take the mixer lock before the audio
 * lock, while Pull holds just the audio lock during the source's call.
 */
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "media/extended_io.h"
#include "platform/lock.h"

// A mixer with one output, pulled by the test. Takes the locks that the real one takes.
class tFakeMixer final : public tiExtendedIO, private tiExtendedOutput {
public:
    // 10 ms of sound, at the rate that the source named last.
    std::span<const int16_t> Pull() {
        tLockGuard guard(audio_);
        // 80 samples are 10 ms at 8 kHz and 160 are 10 ms at 16 kHz. The size is fixed before the
        // source is asked, so a change of rateCode_ during GetAudio counts from the next Pull.
        const size_t wanted = rateCode_ == 2 ? 80 : 160;
        if (!reader_) {
            block_.fill(0);
            return std::span(block_).first(wanted);
        }
        const uint32_t samples = reader_->GetAudio(std::span(block_).first(wanted), rateCode_);
        // Points into block_, so it holds until the next Pull overwrites it. It is shorter than
        // wanted if the source gave less.
        return std::span(block_).first(samples);
    }
    uint32_t RateCode() const { return rateCode_; }
    bool HasOutput() const { return reader_ != nullptr; }
    const tExtendedIOChannelParams& Registered() const { return registered_; }
    const std::vector<tExtendedIOChannelParams>& Changes() const { return changes_; }

    tiExtendedOutput* RegisterOutputChannel(uint32_t type, const tExtendedIOChannelParams& params,
                                            tiAudioSampleReader& source) override {
        if (type != kParticipantOutput) return nullptr;
        tLockGuard mixer(mixer_), audio(audio_);
        registered_ = params;
        rateCode_ = params.rateCode;
        reader_ = &source;
        return this;
    }
    tExtendedInput* RegisterInputChannel(uint32_t, const tExtendedIOChannelParams&) override {
        return nullptr;
    }
    bool GetParams(tExtendedIOParams&) override { return false; }
    bool SetParams(const tExtendedIOParams&) override { return false; }

private:
    void DeleteOutput() override {
        tLockGuard mixer(mixer_), audio(audio_);
        // Waits on the audio lock for a running Pull, so the source is not called again once this
        // returns.
        reader_ = nullptr;
    }
    bool GetParams(tExtendedIOChannelParams&) override { return false; }
    bool SetParams(const tExtendedIOChannelParams& params) override {
        tLockGuard mixer(mixer_), audio(audio_);
        // Just recorded: registered_ and the rate stay as they were at registration.
        changes_.push_back(params);
        return true;
    }

    tLock mixer_{LockRank::Mixer, "test mixer"};
    tLock audio_{LockRank::Audio, "test audio"};
    tiAudioSampleReader* reader_ = nullptr;
    uint32_t rateCode_ = 0;
    std::array<int16_t, 160> block_{};
    tExtendedIOChannelParams registered_;
    std::vector<tExtendedIOChannelParams> changes_;
};
