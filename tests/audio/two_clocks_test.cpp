/*
 * Checks that the echo of a looped voice stays cancelled when microphone and speaker run on clocks
 * of different speed. A Talker feeds the mixer, the virtual devices lead its sound back into the
 * microphone, and what the input channel hands out is gathered and judged second by second.
 * Simulated time moves two milliseconds before each Pump.
 */
#include <gtest/gtest.h>

#include <cstdlib>

#include "device_path.h"
#include "solvane/room.h"

namespace {

// A voice that the speaker plays, again and again.
class Talker final : public tiAudioSampleReader {
public:
    explicit Talker(Sound voice) : voice_(std::move(voice)) {}
    uint32_t GetAudio(std::span<int16_t> out, uint32_t& rateCode) override {
        rateCode = ZEL_RATE_16000;
        // Wraps round at the end of the voice, which must hold at least one sample.
        for (int16_t& sample : out) sample = voice_[at_++ % voice_.size()];
        return static_cast<uint32_t>(out.size());
    }
    void OnOutputDeleted() override {}

private:
    const Sound voice_;
    size_t at_ = 0;
};

}  // namespace

// A webcam's microphone beside the machine's own speaker.
TEST(TwoClocks, TheOtherEndDoesntHearItself) {
    const char* const wanted = getenv("ZEL_DRIFT_SECONDS");
    const uint32_t seconds = wanted ? static_cast<uint32_t>(atoi(wanted)) : 30;
    const Sound voice = MakeSpeech(60, 3000);
    struct Clocks {
        int32_t microphone, speaker;
    };
    // The first pair is 500 ppm apart, which at 48000 samples a second makes 24 samples a second,
    // or 15 ms in 30 seconds.
    for (const Clocks clocks : {Clocks{300, -200}, Clocks{-300, 0}}) {
        SCOPED_TRACE(testing::Message() << clocks.microphone << ", " << clocks.speaker << " ppm");
        // Declared before `end`, so it still exists while the mixer is torn down.
        Talker talker(voice);
        VirtualAudioSettings settings;
        settings.echoGain = 0.4f;
        settings.echoMs = 5;
        settings.microphonePpm = clocks.microphone;
        settings.speakerPpm = clocks.speaker;
        DevicePath end(settings);
        ASSERT_TRUE(end.Open(ZEL_RATE_48000, ZEL_RATE_48000));
        end.mixer.RegisterOutputChannel(kPlayerOutput, {}, talker);
        tExtendedInput* const input = end.mixer.RegisterInputChannel(kChannelInput, {});
        Sound heard;
        for (uint32_t ms = 0; ms < seconds * 1000; ms += 2) {
            end.clock.Advance(2);
            EXPECT_EQ(end.devices.Pump(), 0) << "at " << ms;
            std::array<int16_t, 960> piece;
            const size_t got = input->GetReadEvent().IsSet() ? input->Read(piece) : 0;
            heard.insert(heard.end(), piece.begin(), piece.begin() + static_cast<ptrdiff_t>(got));
        }
        // The first ten seconds are left for settling, so a run must last longer than that to
        // check a level.
        for (uint32_t second = 10; second < seconds; ++second) {
            EXPECT_LT(Decibels(Rms(Part(heard, second, second + 1)) / Rms(voice)), -30)
                << "in second " << second;
        }
        end.Close();
    }
}
