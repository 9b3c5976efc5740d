/*
 * Drives VirtualAudio and DeviceLock through their public calls and checks exact sample counts,
 * levels and files. The tests set the time themselves: they queue a Block, move a ManualClock
 * forward, then ask for the stream's position. A block's state is looked at after that question or
 * after Stop(). Sound comes from a callback, a wave file or the speaker's echo, and is compared
 * sample by sample or by the strength of one tone.
 */
#include "platform/audio/virtual_audio.h"

#include <gtest/gtest.h>
#include <stdlib.h>

#include <cmath>
#include <cstring>
#include <fstream>
#include <numbers>

#include "platform/audio/device_lock.h"
#include "support/temporary_folder.h"

namespace {

constexpr uint32_t kRate = VirtualAudio::kRate;

// data points into the block's own vector, so a copy would still point at the source's samples,
// and the block has to outlive its time in the stream's queue. A speaker plays the samples, a
// microphone overwrites them.
struct Block : PcmBlock {
    explicit Block(uint32_t count, int16_t value = 0) : sound(count, value) {
        data = sound.data();
        samples = count;
    }
    std::vector<int16_t> sound;
};

std::unique_ptr<PcmStream> Open(VirtualAudio& audio, Dir direction, uint32_t rate = kRate) {
    return audio.Open(direction, audio.DefaultId(direction), rate);
}

// Fails the test when the stream can't answer, so a lost device is asked directly instead. Some
// tests call it only to let the stream catch up with the clock.
uint32_t Position(PcmStream& stream) {
    uint32_t samples = 0;
    EXPECT_TRUE(stream.Position(samples));
    return samples;
}

// The strength of one tone in a sound, as its peak.
double Level(const std::vector<int16_t>& sound, double hz, uint32_t rate) {
    // Correlates the sound with a cosine and a sine, so the tone's phase doesn't matter. Over
    // whole periods a sine of peak 10000 adds up to 10000 * n / 2, which the factor 2 / n turns
    // back into 10000, while other whole-period tones cancel out.
    double re = 0, im = 0;
    for (size_t i = 0; i < sound.size(); ++i) {
        const double angle = 2 * std::numbers::pi * hz * double(i) / rate;
        re += sound[i] * std::cos(angle);
        im += sound[i] * std::sin(angle);
    }
    return 2 * std::hypot(re, im) / double(sound.size());
}

class VirtualAudioFiles : public testing::Test {
protected:
    std::string Path(const char* name) const { return folder_ / name; }

    const TemporaryFolder folder_;
    ManualClock clock_{0xFFFFFF00};  // the tick wraps during the tests
};

// Puts a one-byte chunk before the format, so a reader has to skip chunks it doesn't know, and the
// padding after an odd length. The header takes 54 bytes instead of 44, so ReadWave() can't read
// these files.
void WriteWave(const std::string& path, uint32_t rate, uint16_t channels, uint16_t bits,
               const std::string& data) {
    std::ofstream file(path, std::ios::binary);
    const auto number = [&](uint32_t value, int bytes) {
        file.write(reinterpret_cast<const char*>(&value), bytes);
    };
    const uint32_t frame = channels * bits / 8u;
    file << "RIFF";
    number(uint32_t(data.size()) + 46, 4);
    file << "WAVEodd ";
    number(1, 4);
    number(0, 2);  // one byte and its padding
    file << "fmt ";
    number(16, 4);
    number(1, 2);
    number(channels, 2);
    number(rate, 4);
    number(rate * frame, 4);
    number(frame, 2);
    number(bits, 2);
    file << "data";
    number(uint32_t(data.size()), 4);
    file << data;
}

// Expects the samples from byte 44 on and checks both length fields against the file's real size:
// 240 samples make 524 bytes, so the fields must hold 516 and 480. An incomplete header fails the
// check and gives an empty sound.
std::vector<int16_t> ReadWave(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    const std::string all{std::istreambuf_iterator<char>(file), {}};
    uint32_t riffBytes = 0, dataBytes = 0;
    EXPECT_GE(all.size(), 44u);
    if (all.size() < 44) return {};
    std::memcpy(&riffBytes, &all[4], 4);
    std::memcpy(&dataBytes, &all[40], 4);
    EXPECT_EQ(riffBytes, all.size() - 8);
    EXPECT_EQ(dataBytes, all.size() - 44);
    std::vector<int16_t> sound;
    for (size_t i = 44; i + 1 < all.size(); i += 2) {
        sound.push_back(int16_t(uint8_t(all[i]) | uint8_t(all[i + 1]) << 8));
    }
    return sound;
}

// The block lives on this function's stack, so it must be done before the return; ms has to be
// long enough for the samples at the stream's rate.
std::vector<int16_t> Record(PcmStream& stream, ManualClock& clock, uint32_t samples, uint32_t ms) {
    Block block(samples);
    EXPECT_TRUE(stream.Queue(block));
    clock.Advance(ms);
    Position(stream);
    EXPECT_TRUE(block.done);
    EXPECT_EQ(block.recorded, samples);
    return block.sound;
}

TEST(VirtualAudio, RunsEachDeviceByItsOwnClock) {
    ManualClock clock;
    VirtualAudioSettings settings;
    settings.microphonePpm = 300;
    settings.speakerPpm = -500;
    VirtualAudio audio(settings, clock);
    double phase = 0;
    audio.SetMicrophone([&](std::span<int16_t> sound) {
        for (int16_t& sample : sound) {
            sample = int16_t(10000 * std::sin(phase += 2 * std::numbers::pi * 1000 / kRate));
        }
    });
    const auto microphone = Open(audio, Dir::Capture);
    const auto speaker = Open(audio, Dir::Render);
    // 300 ppm of 480000 samples are 144 more, and 500 ppm are 240 fewer. The speaker gets twice
    // what it needs, so an empty queue can't hold its count back.
    Block recorded(10 * kRate + 144), played(20 * kRate);
    microphone->Queue(recorded);
    speaker->Queue(played);
    microphone->Start();
    speaker->Start();
    for (int i = 0; i < 10; ++i) {
        clock.Advance(1000);
        Position(*speaker);
    }
    EXPECT_NEAR(Position(*microphone), 10 * kRate + 144, 1);
    EXPECT_NEAR(Position(*speaker), 10 * kRate - 240, 20);
    // A microphone that runs fast takes more samples of each period, so by the nominal rate the
    // 1000 Hz tone lies a little lower.
    EXPECT_NEAR(Level(recorded.sound, 1000 / 1.0003, kRate), 10000, 100);
}

TEST(VirtualAudio, CountsOnlyWhatWasQueuedAndGivesPlayedBlocksBack) {
    ManualClock clock(0xFFFFFFF8);
    VirtualAudio audio({}, clock);
    const auto speaker = Open(audio, Dir::Render);
    Block first(480), second(480);
    speaker->Queue(first);
    clock.Advance(100);
    EXPECT_EQ(Position(*speaker), 0u) << "silent until it starts";

    speaker->Start();
    clock.Advance(9);
    EXPECT_EQ(Position(*speaker), 432u);
    EXPECT_FALSE(first.done);
    clock.Advance(50);
    EXPECT_EQ(Position(*speaker), 480u) << "silence doesn't count";
    EXPECT_TRUE(first.done);

    speaker->Queue(second);
    clock.Advance(1);
    EXPECT_EQ(Position(*speaker), 528u);
    speaker->Stop();
    EXPECT_TRUE(second.done);
}

TEST(VirtualAudio, LeavesLongLatencyOutOfThePosition) {
    ManualClock clock;
    VirtualAudio audio({}, clock);
    // Of the 60 ms, 40 count as excess and the other 20 delay the position: after 25 ms it is 5 *
    // 48 = 240. The block comes back only after the full latency and its own 10 ms, at 70.
    audio.SetLatency(60);
    const auto speaker = Open(audio, Dir::Render);
    EXPECT_EQ(speaker->ExcessLatencyMs(), 40u);
    Block block(480);
    speaker->Start();
    speaker->Queue(block);
    clock.Advance(25);
    EXPECT_EQ(Position(*speaker), 240u);
    clock.Advance(44);
    EXPECT_EQ(Position(*speaker), 480u);
    EXPECT_FALSE(block.done) << "its end can't be heard yet";
    clock.Advance(1);
    Position(*speaker);
    EXPECT_TRUE(block.done);
}

TEST(VirtualAudio, HearsItsSpeakerLaterAndSofter) {
    ManualClock clock;
    VirtualAudioSettings settings;
    settings.echoGain = 0.5f;
    settings.echoMs = 30;
    VirtualAudio audio(settings, clock);
    const auto speaker = Open(audio, Dir::Render);
    const auto microphone = Open(audio, Dir::Capture);
    // 1 ms of sound. Half as loud and 30 ms later it fills samples 1440 to 1487 of the recording,
    // and the rest must be exactly 0.
    Block click(48, 20000);
    speaker->Queue(click);
    speaker->Start();
    microphone->Start();
    const std::vector<int16_t> heard = Record(*microphone, clock, 48 * 40, 40);
    for (uint32_t i = 0; i < heard.size(); ++i) {
        ASSERT_EQ(heard[i], i / 48 == 30 ? 10000 : 0) << i;
    }
}

TEST(VirtualAudio, FollowsTheVolumesAndTellsOfThem) {
    struct Events : AudioEvents {
        void DeviceListChanged() override { ++lists; }
        void DefaultDeviceChanged() override { ++defaults; }
        void VolumeChanged(const VolumeTarget& target) override {
            volumes.push_back(target.captureId);
        }
        int lists = 0, defaults = 0;
        std::vector<std::string> volumes;
    } events;
    ManualClock clock;
    VirtualAudio audio({}, clock);
    audio.Subscribe(events);
    audio.SetMicrophone([](std::span<int16_t> sound) { std::ranges::fill(sound, -20000); });
    const auto microphone = Open(audio, Dir::Capture);
    microphone->Start();
    EXPECT_EQ(Record(*microphone, clock, 48, 1)[0], -20000);

    const VolumeTarget target{audio.DefaultId(Dir::Capture)};
    // 32768 halves the samples, so -20000 becomes -10000. The second call asks for what is already
    // set; with the mute, three accepted calls and a refused one must leave just two notices.
    EXPECT_TRUE(audio.SetVolume(target, 32768));
    EXPECT_TRUE(audio.SetVolume(target, 32768));
    EXPECT_EQ(Record(*microphone, clock, 48, 1)[0], -10000);
    EXPECT_TRUE(audio.SetMute(target, true));
    EXPECT_EQ(Record(*microphone, clock, 48, 1)[0], 0);
    EXPECT_FALSE(audio.SetVolume({"no such device"}, 1));
    EXPECT_EQ(events.volumes, std::vector<std::string>(2, target.captureId));

    audio.SetDevices(Dir::Capture, {});
    EXPECT_EQ(events.lists, 1);
    uint32_t position;
    EXPECT_FALSE(microphone->Position(position)) << "the device is gone";
    EXPECT_EQ(Open(audio, Dir::Capture), nullptr);
    audio.Unsubscribe(events);
}

TEST_F(VirtualAudioFiles, HearsAFileOnceAndGoesOnAfterReopening) {
    std::string ramp;
    for (int i = 1; i <= 960; ++i) ramp += {char(i), char(i >> 8)};
    WriteWave(Path("mic.wav"), kRate, 1, 16, ramp);
    VirtualAudioSettings settings;
    settings.microphoneFile = Path("mic.wav");
    VirtualAudio audio(settings, clock_);
    const auto speaker = Open(audio, Dir::Render);
    speaker->Start();
    clock_.Advance(300);  // nobody listens yet

    // Each round opens a new stream, and the second goes on at sample 481: the place in the file
    // outlives the stream. The 300 ms without a listener use up nothing. After 960 samples the
    // file is over and zeros follow.
    for (int start : {1, 481}) {
        const auto microphone = Open(audio, Dir::Capture);
        microphone->Start();
        const std::vector<int16_t> heard = Record(*microphone, clock_, 480, 10);
        for (int i = 0; i < 480; ++i) ASSERT_EQ(heard[i], start + i);
    }
    const auto microphone = Open(audio, Dir::Capture);
    microphone->Start();
    EXPECT_EQ(Record(*microphone, clock_, 480, 10), std::vector<int16_t>(480));
}

TEST_F(VirtualAudioFiles, HearsAnyRateAtItsOwnLevel) {
    struct Case {
        uint32_t fileRate;
        uint16_t channels, bits;
        uint32_t rate;
    };
    for (const Case& c : {Case{8000, 1, 16, 48000},
                          {44100, 2, 24, 48000},
                          {96000, 1, 16, 16000},
                          {11025, 1, 8, 48000},
                          {48000, 1, 16, 44100}}) {
        std::string data;
        for (uint32_t i = 0; i < c.fileRate; ++i) {
            const double value = 10000 * std::sin(2 * std::numbers::pi * 1000 * i / c.fileRate);
            // The sample sits in the top bits of a 32-bit word, so its highest bytes give any
            // width: 24 bits are the shifts 8, 16 and 24. Wave files hold 8-bit samples unsigned,
            // with silence at 128, hence the added top bit.
            const uint32_t wide = uint32_t(int32_t(value * 65536)) + (c.bits == 8 ? 0x80000000 : 0);
            for (int channel = 0; channel < c.channels; ++channel) {
                for (int bit = 32 - c.bits; bit < 32; bit += 8) data += char(wide >> bit);
            }
        }
        WriteWave(Path("tone.wav"), c.fileRate, c.channels, c.bits, data);
        VirtualAudioSettings settings;
        settings.microphoneFile = Path("tone.wav");
        VirtualAudio audio(settings, clock_);
        const auto microphone = Open(audio, Dir::Capture, c.rate);
        ASSERT_TRUE(microphone);
        microphone->Start();
        // The first 100 ms are thrown away and the next 500 measured, which is 500 whole periods
        // and still within the file's one second.
        Record(*microphone, clock_, c.rate / 10, 100);
        const std::vector<int16_t> heard = Record(*microphone, clock_, c.rate / 2, 500);
        EXPECT_NEAR(Level(heard, 1000, c.rate), 10000, 100) << c.fileRate << " -> " << c.rate;
        double power = 0;
        for (const int16_t sample : heard) power += double(sample) * sample;
        // The root mean square of a pure sine is its peak / sqrt(2), here 7071. Level() hears just
        // one frequency, but this sum would also grow with noise or mirrored tones.
        EXPECT_NEAR(std::sqrt(power / double(heard.size())), 7071, 75) << "and nothing beside it";
    }
}

TEST_F(VirtualAudioFiles, RefusesAMicrophoneFileThatIsNone) {
    std::ofstream(Path("text.wav")) << "RIFF1234WAVEfmt ";
    for (const char* name : {"text.wav", "missing.wav"}) {
        VirtualAudioSettings settings;
        settings.microphoneFile = Path(name);
        VirtualAudio audio(settings, clock_);
        EXPECT_EQ(Open(audio, Dir::Capture), nullptr);
        EXPECT_NE(Open(audio, Dir::Render), nullptr);
    }
}

TEST_F(VirtualAudioFiles, WritesAllThatItPlaysIntoAFileThatIsAlwaysValid) {
    VirtualAudioSettings settings;
    settings.speakerFile = Path("out.wav");
    WriteWave(Path("out.wav"), 8000, 2, 16, std::string(4000, 'x'));  // of an earlier process
    VirtualAudio audio(settings, clock_);
    std::vector<int16_t> expected;
    for (const int16_t value : {1000, 2000}) {
        const auto speaker = Open(audio, Dir::Render);
        // In the first round the old stereo file must have become a valid empty one; in the
        // second, opening must keep what the first round played.
        EXPECT_EQ(ReadWave(Path("out.wav")), expected);
        Block block(480, value);
        speaker->Queue(block);
        speaker->Start();
        clock_.Advance(5);
        Position(*speaker);
        expected.resize(expected.size() + 240, value);
        EXPECT_EQ(ReadWave(Path("out.wav")), expected);
        clock_.Advance(6);
        speaker->Stop();
        expected.resize(expected.size() + 240, value);
        expected.resize(expected.size() + 48, 0);
        clock_.Advance(1000);  // closed: no time passes in the file
    }
    EXPECT_EQ(ReadWave(Path("out.wav")), expected);
}

TEST_F(VirtualAudioFiles, EnvironmentAsksForTheVirtualDevices) {
    const char* const names[] = {"ZEL_AUDIO", "ZEL_VIRTUAL_MIC", "ZEL_VIRTUAL_SPEAKER",
                                 "ZEL_VIRTUAL_ECHO"};
    for (const char* name : names) unsetenv(name);
    const auto isVirtual = [] {
        const std::vector<AudioDevice> devices = OpenAudioBackend()->Devices(Dir::Capture);
        return devices.size() == 1 && devices[0].name.starts_with("Virtual");
    };
    EXPECT_FALSE(isVirtual());
    for (const char* name : names) {
        setenv(name, name == names[0] ? "virtual" : "0.5,40", 1);
        EXPECT_TRUE(isVirtual()) << name;
        unsetenv(name);
    }
    setenv("ZEL_AUDIO", "virtual", 1);
    EXPECT_EQ(OpenAudioBackend(), OpenAudioBackend())
        << "a second engine goes on where the first was";
    unsetenv("ZEL_AUDIO");
}

TEST(DeviceLock, TellsWhoComesSecondEvenAfterTheFirstHasLeft) {
    // The other name differs only after these 526 characters, so a lock that shortened long names
    // would mix the two up.
    const std::string name(526, 'A');
    DeviceLock first, second, other;
    EXPECT_EQ(first.Take(name), DeviceLock::Result::First);
    EXPECT_EQ(second.Take(name), DeviceLock::Result::Shared);
    EXPECT_EQ(other.Take(name + "B"), DeviceLock::Result::First);
    first.Release();
    // second still holds the name, so whoever was first before is now a latecomer.
    EXPECT_EQ(first.Take(name), DeviceLock::Result::Shared);
    first.Release();
    second.Release();
    EXPECT_EQ(first.Take(name), DeviceLock::Result::First);
}

}  // namespace
