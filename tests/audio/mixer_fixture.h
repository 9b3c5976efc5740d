/*
 * Puts the mixer between a scripted microphone and a recorded speaker, with the test in the place
 * of the devices. Step moves time on by 10 ms: it queues the voice's samples, which ReadProcessed
 * later hands to the mixer, and appends what the speaker plays to `speaker`. Hear does the same
 * while it reads an input. All of it runs on the test's own thread.
 */
#pragma once

#include <gtest/gtest.h>

#include <array>
#include <functional>
#include <vector>

#include "audio/extio/extended_io_impl.h"
#include "dsp/sample_convert.h"
#include "signals.h"

// A mixer at 16 kHz whose microphone is a script: 10 ms more for each Step, where there is a voice.
class MixerTest : public testing::Test, private tiMixerHost {
protected:
    MixerTest() {
        mixer.SetDeviceRate(ZEL_RATE_16000);
        mixer.SetMicRate(ZEL_RATE_16000);
    }

    // 10 ms pass: the microphone hears, the speaker plays, and `inputs` are read.
    void Step(int count = 1) {
        for (; count > 0; --count) {
            if (voice_) {
                for (size_t i = 0; i < 160; ++i) captured_.push_back(voice_->Next());
            }
            // Room for 10 ms at 48 kHz. The rate comes in tenths of a hertz, so 16 kHz gives
            // 160000 / 1000 = 160 samples and 11025 Hz gives 110.
            std::array<float, 480> mix{};
            std::array<int16_t, 480> played;
            const size_t wanted = GetSampleRateX10(mixer.GetDeviceRate()) / 1000;
            mixer.ReadSpeaker(std::span(mix).first(wanted));
            SampleConvertFloatToInt16(mix, played);
            speaker.insert(speaker.end(), played.begin(),
                           played.begin() + static_cast<ptrdiff_t>(wanted));
        }
    }

    // A source that lives as long as the mixer.
    template <typename... Arguments>
    ToneReader& Tone(Arguments... arguments) {
        return *tones_.emplace_back(std::make_unique<ToneReader>(arguments...));
    }
    // Replaces the voice from the next Step on; before the first call the microphone delivers
    // nothing at all. A frequency of 0 makes a constant level.
    void Speak(double frequency, double amplitude) { voice_ = &Tone(frequency, amplitude); }

    tExtendedInput* AddInput(uint32_t type, tExtendedIOChannelParams params = {}) {
        return mixer.RegisterInputChannel(type, params);
    }
    tiExtendedOutput* AddOutput(uint32_t type, tiAudioSampleReader& reader,
                                tExtendedIOChannelParams params = {}) {
        return mixer.RegisterOutputChannel(type, params, reader);
    }

    // Steps and reads until `count` samples have come.
    std::vector<int16_t> Hear(tExtendedInput& input, size_t count) {
        std::vector<int16_t> heard;
        // The bound on steps ends the loop if the input stays silent; the resize below then fills
        // up with zeros. It also cuts off what the last piece brought beyond `count`, and those
        // samples are lost to the next call.
        for (int step = 0; heard.size() < count && step < 10000; ++step) {
            Step();
            std::array<int16_t, 960> piece;
            const size_t got = input.Read(piece);
            heard.insert(heard.end(), piece.begin(), piece.begin() + got);
        }
        heard.resize(count);
        return heard;
    }

    // The view points into `speaker`, so it is valid until the next Step, and `count` may not
    // exceed what has been played.
    std::span<const int16_t> LastPlayed(size_t count) { return std::span(speaker).last(count); }

    tLog log{"mixer_test.log"};
    tLock audioLock{LockRank::Audio, "audio"};
    std::function<void()> whileProcessing = [] {};  // the microphone's sound
    int playing = 0;                                // as the mixer tells it
    int emptied = 0;
    std::vector<int16_t> speaker;

private:
    // Declared before the mixer so as to be destroyed after it, since the mixer's outputs read
    // from these tones. The pointers keep each tone at its address as the vector grows.
    std::vector<std::unique_ptr<ToneReader>> tones_;

protected:
    tExtendedIOImpl mixer{log, audioLock, *this};

private:
    // Hands out no more than was captured and removes it, so each sample is heard once. The speech
    // flag is left as it was.
    size_t ReadProcessed(std::span<int16_t> out, bool*) override {
        whileProcessing();
        const size_t count = std::min(out.size(), captured_.size());
        std::copy_n(captured_.begin(), count, out.begin());
        captured_.erase(captured_.begin(), captured_.begin() + static_cast<ptrdiff_t>(count));
        return count;
    }
    bool HasInputData() const override { return !captured_.empty(); }
    void OnPlayers() override { playing = mixer.HasPlayers(); }
    void OnLastEndpointGone() override { ++emptied; }

    ToneReader* voice_ = nullptr;
    std::vector<int16_t> captured_;
};
