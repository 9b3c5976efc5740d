/*
 * Plays small generated sound files through a speech engine on a virtual audio backend and judges
 * the outcome by what reaches the speaker. The speaker callback counts loud samples in an atomic
 * counter, which IsHeard resets and then polls. PlaySnd returns the number by which a sound is
 * later asked after or broken off, and 0 when it refuses.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <fstream>

#include "audio/speech_enh.h"
#include "eventually.h"
#include "platform/audio/virtual_audio.h"
#include "signals.h"
#include "support/temporary_folder.h"

namespace {

class Playback : public testing::Test {
protected:
    Playback() {
        backend_->SetSpeaker([this](std::span<const int16_t> played) {
            for (const int16_t sample : played) {
                // A sine that swings to 8000 lies above 1000 for about nine tenths of its period,
                // so a tone counts at once and silence doesn't.
                if (std::abs(sample) > 1000) ++loud_;
            }
        });
    }
    // The file holds bare 16-bit samples without a header, so the rate has to be given to PlaySnd;
    // at 16 kHz, 8000 samples last half a second.
    std::string WriteTone(const char* name, size_t samples) {
        ToneReader tone(500, 8000);
        std::ofstream file(folder_ / name, std::ios::binary);
        for (size_t i = 0; i < samples; ++i) {
            const int16_t sample = tone.Next();
            file.write(reinterpret_cast<const char*>(&sample), sizeof sample);
        }
        return folder_ / name;
    }
    // Whether something is heard from now on.
    bool IsHeard() {
        // Starting from zero keeps sound from before the call out of the answer.
        loud_ = 0;
        return Eventually([&] { return loud_ > 0; }, 500);
    }

    // Members go in reverse order: the engine before the counter its callback writes to and the
    // folder with the files.
    const TemporaryFolder folder_;
    std::atomic<int> loud_{0};
    const std::shared_ptr<VirtualAudio> backend_ = std::make_shared<VirtualAudio>();
    tSpeechEnh audio_{backend_, nullptr, nullptr, nullptr};
    tPlaybackMap& playback_ = audio_.GetPlaySndControl();
};

}  // namespace

TEST_F(Playback, SoundsEndByThemselvesOrAreBrokenOff) {
    const std::string tone = WriteTone("tone", 8000);
    EXPECT_EQ(playback_.PlaySnd(tone, true, true, {.rate = ZEL_RATE_16000}), 1u);
    EXPECT_EQ(playback_.PlaySnd(tone, false, true, {.rate = ZEL_RATE_16000}), 2u);
    EXPECT_TRUE(playback_.IsPlaying(1) && playback_.IsPlaying(2));
    EXPECT_TRUE(IsHeard());
    EXPECT_TRUE(Eventually([&] { return !playback_.IsPlaying(2); }));
    EXPECT_TRUE(playback_.IsPlaying(1)) << "it is repeated";
    playback_.BreakSnd(1);
    EXPECT_FALSE(playback_.IsPlaying(0));
    EXPECT_TRUE(Eventually([&] { return !audio_.GetDeviceControl().IsRunning(); }))
        << "the devices close";
    playback_.PlaySnd(tone, true, true, {.rate = ZEL_RATE_16000});  // and the engine ends
}

TEST_F(Playback, RingsOnADeviceOfItsOwn) {
    backend_->SetDevices(Dir::Render, {{"one", "One", ""}, {"two", "Two", ""}});
    EXPECT_TRUE(playback_.SetRingingDeviceName("Two"));
    const tPlaybackMap::tHow how{.ringing = true, .rate = ZEL_RATE_16000};
    const uint32_t ring = playback_.PlaySnd(WriteTone("tone", 8000), true, true, how);
    EXPECT_TRUE(IsHeard());
    // A ring stays outside the call's own devices: IsPlaying doesn't know its number, and those
    // devices remain closed.
    EXPECT_FALSE(playback_.IsPlaying(ring) || audio_.GetDeviceControl().IsRunning());
    backend_->SetDevices(Dir::Render, {{"one", "One", ""}});  // it ends with its device
    EXPECT_TRUE(Eventually([&] { return !IsHeard(); }));
    EXPECT_NE(playback_.PlaySnd(WriteTone("tone", 8000), true, true, how), 0u);
    EXPECT_TRUE(IsHeard()) << "on the default device";
    playback_.BreakSnd(0);
    EXPECT_FALSE(IsHeard());
}

// 500 Hz for 100 ms, a pause, 600 Hz for 2 s.
TEST_F(Playback, PlaysSequencesOfTones) {
    // The length is given since the text holds zero bytes, at which a string made from the pointer
    // alone would end. The unnamed stream closes with the statement, so the file is complete
    // before it is played.
    std::ofstream(folder_ / "tones", std::ios::binary)
        << std::string("\xFF\xAC\x01\0\0\0\x0C\xF4\x01\x64\0\0\0\x64\0\x58\x02\xD0\x07", 19);
    const uint32_t tones =
        playback_.PlaySnd(folder_ / "tones", false, false, {.rate = ZEL_RATE_16000});
    EXPECT_NE(tones, 0u);
    EXPECT_TRUE(IsHeard());
    // Number 0 ends a ring, but leaves tone sequences alone; they are broken off by their own
    // number.
    playback_.BreakSnd(0);
    EXPECT_TRUE(IsHeard()) << "tones go on";
    playback_.BreakSnd(tones);
    EXPECT_FALSE(IsHeard());
}

TEST_F(Playback, RefusesWhatItCannotPlay) {
    const std::string tone = WriteTone("tone", 10);
    EXPECT_EQ(playback_.PlaySnd(tone, false, true, {}), 0u);
    EXPECT_EQ(audio_.GetLastError(), -2);
    EXPECT_EQ(playback_.PlaySnd(folder_ / "missing", false, true, {.rate = ZEL_RATE_16000}), 0u);
    EXPECT_EQ(audio_.GetLastError(), -20);
    EXPECT_EQ(playback_.PlaySnd(tone, false, false, {.rate = ZEL_RATE_16000}), 0u) << "not coded";
}

// Looped, it has no end: breaking it off has to work all the same.
TEST_F(Playback, ToneSequencesWithoutADurationCanBeBrokenOff) {
    std::ofstream(folder_ / "tones", std::ios::binary)
        << std::string("\xFF\xAC\x01\0\0\0\x04\0\0\0\0", 11);
    const uint32_t tones =
        playback_.PlaySnd(folder_ / "tones", true, false, {.rate = ZEL_RATE_16000});
    EXPECT_NE(tones, 0u);
    EXPECT_FALSE(IsHeard());
    playback_.BreakSnd(tones);
}
