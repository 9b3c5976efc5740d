/*
 * Drives sound from a virtual microphone through the processor to an encoder's input, and from a
 * player through the mixer to a virtual speaker, on a clock that the tests move by hand. Run makes
 * time pass: it advances the clock, pumps the devices and reads the input when its event is set.
 * The tone sources keep their phase from call to call, so a lost or doubled piece shows up as a
 * disturbance beside the tone. Tests that register a player call Cleanup on the mixer before they
 * end.
 */
#include "audio/sample_path.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <thread>
#include <vector>

#include "audio/high_pass_filter.h"
#include "device_path.h"
#include "signals.h"
#include "support/allocation_counter.h"
#include "support/temporary_folder.h"

namespace {

// The mixer and the devices belong to the base class and so outlive the members declared here,
// which the callbacks and the mixer refer to. That is why the destructor closes the devices while
// those members still exist.
class SamplePathTest : public testing::Test, protected DevicePath {
protected:
    SamplePathTest() {
        backend.SetMicrophone([this](std::span<int16_t> out) {
            for (int16_t& sample : out) sample = voice.Next();
        });
        backend.SetSpeaker([this](std::span<const int16_t> in) {
            heard.insert(heard.end(), in.begin(), in.end());
        });
        // Samples are to come through as they are.
        path.WithProcessor([](tSlvProcessor& p) { p.SetMode(SlvMode::HeadsetTransparent); });
        devices.SetMicGain(65535);
        EXPECT_TRUE(Open(ZEL_RATE_48000, ZEL_RATE_48000));
    }
    ~SamplePathTest() override { Close(); }

    // Time passes; `input`, when given, is read as an encoder does it.
    std::vector<int16_t> Run(uint32_t ms, tExtendedInput* input = nullptr) {
        std::vector<int16_t> read;
        for (uint32_t at = 0; at < ms; at += 2) {
            clock.Advance(2);
            // The devices report the loss of sync only by this return value; the path learns of it
            // here.
            if (devices.Pump() == kDeviceOutOfSync) path.OnOutOfSync();
            if (!input || !input->GetReadEvent().IsSet()) continue;
            // 960 samples are 60 ms at the 16 kHz of the encoder's side. A read may return fewer,
            // and only those are kept.
            std::array<int16_t, 960> piece;
            const size_t got = input->Read(piece);
            if (keep)
                read.insert(read.end(), piece.begin(), piece.begin() + static_cast<ptrdiff_t>(got));
        }
        return read;
    }

    ToneReader voice{1000, 8000, ZEL_RATE_48000};
    ToneReader player{500, 8000, ZEL_RATE_16000};
    std::vector<int16_t> heard;  // from the speaker, at 48 kHz
    bool keep = true;
};

}  // namespace

TEST_F(SamplePathTest, TheMicrophoneReachesTheEncoderWithoutAGap) {
    tExtendedInput* const input = mixer.RegisterInputChannel(kChannelInput, {});
    Run(500, input);
    const std::vector<int16_t> read = Run(10000, input);
    // 10 s at 16 kHz make 160000 samples; the tolerance of 320 is 20 ms.
    EXPECT_NEAR(static_cast<double>(read.size()), 160000, 320);
    // One gap would leave its trace in its second.
    for (size_t second = 0; second + 1 < read.size() / 16000; ++second) {
        // 160000 samples give seconds 0 to 8, and slightly fewer give 0 to 7, so the piece is a
        // whole second and holds full periods of the tone.
        const auto part = std::span(read).subspan(second * 16000, 16000);
        ASSERT_NEAR(ToneLevel(part, 1000, 16000), 8000, 300) << "in second " << second;
        ASSERT_LT(RestBesideTone(part, 1000, 16000), 60) << "in second " << second;
    }
}

TEST_F(SamplePathTest, ThePlayerReachesTheSpeakerWithoutAGap) {
    mixer.RegisterOutputChannel(kPlayerOutput, {}, player);
    Run(1000);
    heard.clear();
    // Three seconds are played and two are measured, so a few samples missing at the end don't
    // matter.
    Run(3000);
    for (size_t second = 0; second < 2; ++second) {
        const auto part = std::span(heard).subspan(second * 48000, 48000);
        ASSERT_NEAR(ToneLevel(part, 500, 48000), 8000, 200);
        ASSERT_LT(RestBesideTone(part, 500, 48000), 60);
    }
    // The mixer would otherwise still refer to the player after the fixture's members are gone.
    mixer.Cleanup();
}

// The canceller lives on this: what the speaker played comes beside what the microphone heard of
// it, always at the same distance.
TEST_F(SamplePathTest, TheReferenceKeepsItsDistanceToTheEcho) {
    struct Seen {
        std::vector<int16_t> reference, microphone;
        static void Add(std::vector<int16_t>& to, const tAudioHookBlock* block) {
            const auto* const samples = static_cast<const int16_t*>(block->samples);
            to.insert(to.end(), samples, samples + block->count);
        }
    } seen;
    // A sink is a plain function, so the lambda captures nothing and finds its data through the
    // context handed over with it.
    path.GetHook(3)->AddSink(
        [](const tAudioHookBlock* block) {
            Seen::Add(static_cast<Seen*>(block->context)->reference, block);
        },
        &seen, 0);
    path.GetHook(4)->AddSink(
        [](const tAudioHookBlock* block) {
            Seen::Add(static_cast<Seen*>(block->context)->microphone, block);
        },
        &seen, 0);

    // At 16 kHz this is a click of 1 ms at the start of each second: samples 0 to 15 are 20000,
    // the rest up to 15999 are 0.
    struct Clicks final : tiAudioSampleReader {
        uint32_t at = 0;
        uint32_t GetAudio(std::span<int16_t> out, uint32_t&) override {
            for (int16_t& sample : out) sample = at++ % 16000 < 16 ? 20000 : 0;
            return static_cast<uint32_t>(out.size());
        }
        void OnOutputDeleted() override {}
    } clicks;
    // What the speaker plays is heard 10 ms later.
    std::vector<int16_t> room(480);
    size_t listened = 0;
    backend.SetSpeaker(
        [&](std::span<const int16_t> in) { room.insert(room.end(), in.begin(), in.end()); });
    backend.SetMicrophone([&](std::span<int16_t> out) {
        // Where the microphone is ahead of the speaker it hears silence and keeps its place, so
        // nothing that was played is skipped. The 480 zeros at the start are the 10 ms at 48 kHz.
        for (int16_t& sample : out) sample = listened < room.size() ? room[listened++] : int16_t{0};
    });
    mixer.RegisterOutputChannel(kPlayerOutput, {}, clicks);
    Run(10000, mixer.RegisterInputChannel(kChannelInput, {}));

    const auto clicksIn = [](const std::vector<int16_t>& samples) {
        std::vector<int> places;
        for (size_t i = 0; i < samples.size(); ++i) {
            // A click is counted once, at its first loud sample: what follows within 1000 samples
            // belongs to it, while the next click comes about 16000 later.
            if (samples[i] > 8000 &&
                (places.empty() || static_cast<int>(i) - places.back() > 1000)) {
                places.push_back(static_cast<int>(i));
            }
        }
        return places;
    };
    const std::vector<int> played = clicksIn(seen.reference);
    const std::vector<int> echoed = clicksIn(seen.microphone);
    ASSERT_GE(played.size(), 9u);
    ASSERT_GE(echoed.size(), 9u);
    // The first two clicks are left out, as the path may still be settling. The limit of 1600
    // samples is 100 ms.
    const int distance = echoed[2] - played[2];
    EXPECT_GE(distance, 0);
    EXPECT_LE(distance, 1600);  // well within the canceller's reach of 128 ms
    for (size_t i = 2; i < 8; ++i) EXPECT_NEAR(echoed[i] - played[i], distance, 2);
    mixer.Cleanup();
}

TEST_F(SamplePathTest, ARunningCallAllocatesNothing) {
    tExtendedInput* const input = mixer.RegisterInputChannel(kChannelInput, {});
    mixer.RegisterOutputChannel(kPlayerOutput, {}, player);
    // The test's own collecting would allocate as well: `heard` grows with what is played, and
    // `keep` does the same for what is read.
    backend.SetSpeaker({});
    keep = false;
    // Whatever is set up or grows at the start of a call has three seconds to do so before
    // counting begins.
    Run(3000, input);
    const AllocationCounter allocations;
    Run(2000, input);
    EXPECT_EQ(allocations.Count(), 0u);
    mixer.Cleanup();
}

// The reader's thread is busy with the processor for as long as its hook lasts.
TEST_F(SamplePathTest, TheDevicesNeverWaitForTheProcessor) {
    struct {
        // Both events stay set, so the hook passes at once if it is called again.
        Event entered{Event::Reset::Manual}, passed{Event::Reset::Manual};
        bool waited = false;
    } seen;
    const auto stay = [](const tAudioHookBlock* block) {
        // Naming `seen` inside decltype doesn't capture it, so the lambda still converts to a
        // plain function.
        auto& events = *static_cast<decltype(seen)*>(block->context);
        events.entered.Set();
        events.waited = !events.passed.Wait(2000);
    };
    path.GetHook(ZEL_HOOK_PROCESSED)->AddSink(stay, &seen, 0);
    tExtendedInput* const input = mixer.RegisterInputChannel(kChannelInput, {});
    Run(100);
    std::thread reader([&] {
        std::array<int16_t, 160> quantum;
        input->Read(quantum);
    });
    EXPECT_TRUE(seen.entered.Wait(2000));
    // The reader is now known to be inside the hook. If these two calls waited for it, `passed`
    // would be set too late, the hook would run into its 2000 ms limit and `waited` would become
    // true.
    path.OnOutOfSync();
    Run(100);
    seen.passed.Set();
    reader.join();
    EXPECT_FALSE(seen.waited);
}

TEST_F(SamplePathTest, WithoutAReaderTheOldestSoundStays) {
    Run(2000);
    // Two seconds would be 32000 samples, of which 10240, or 640 ms, are kept. The buffer is
    // larger than that, so keeping more would show in the count.
    std::vector<int16_t> all(16000);
    size_t got = 0;
    while (const size_t more = path.ReadProcessed(std::span(all).subspan(got), nullptr))
        got += more;
    EXPECT_EQ(got, 10240u);
    EXPECT_FALSE(path.HasInputData());
}

TEST_F(SamplePathTest, EveryDeviceRateFits) {
    for (const uint32_t rate : {ZEL_RATE_8000, ZEL_RATE_16000, ZEL_RATE_32000, ZEL_RATE_44100}) {
        devices.Close();
        ASSERT_TRUE(Open(rate, rate));
        tExtendedInput* const input = mixer.RegisterInputChannel(kChannelInput, {});
        Run(500, input);
        std::vector<int16_t> read = Run(1100, input);
        // 1100 ms give about 17600 samples, cut here to one whole second. If too few came, the
        // zeros added would spoil the level.
        read.resize(16000);
        EXPECT_NEAR(ToneLevel(read, 1000, 16000), 8000, 300) << rate;
        EXPECT_LT(RestBesideTone(read, 1000, 16000), 100) << rate;
        input->Release();
    }
}

TEST_F(SamplePathTest, GainControlLiftsAMicrophoneThatStandsTooLow) {
    tExtendedInput* const input = mixer.RegisterInputChannel(kChannelInput, {});
    devices.SetMicGain(1000);
    Run(1000, input);
    // The gain rises within a second while the control is on, and stays where it was put over the
    // same time once it is off.
    EXPECT_EQ(devices.GetMicGain(), 6553);
    path.SetGainControl(false);
    devices.SetMicGain(1000);
    Run(1000, input);
    EXPECT_EQ(devices.GetMicGain(), 1000);
}

TEST_F(SamplePathTest, TracesHoldEveryStageOfTheProcessor) {
    const TemporaryFolder folder;
    // The log folder is shared by the whole process, so the old one is put back before the
    // temporary one disappears.
    char before[512];
    GetLogFolder(before, sizeof before);
    ASSERT_TRUE(SetLogFolder(folder.Path().c_str()));
    path.SetTraces(tSampleTraces::Open(log));
    Run(1000);
    size_t quanta = 0;
    std::array<int16_t, 160> quantum;
    while (path.ReadProcessed(quantum, nullptr)) ++quanta;
    path.SetTraces(nullptr);
    SetLogFolder(before);

    EXPECT_GT(quanta, 50u);
    // A quantum of 160 samples takes 320 bytes; the first two files get twice that. After 60
    // quanta they hold 38400 bytes and the others 19200.
    const std::pair<const char*, size_t> files[] = {
        {"slv_sync.pcm", 640},   {"slv_echo.pcm", 640},   {"slv_aececho.pcm", 320},
        {"slv_aecref.pcm", 320}, {"slv_aecres.pcm", 320}, {"slv_res.pcm", 320}};
    for (const auto& [name, bytes] : files) {
        EXPECT_EQ(std::filesystem::file_size(folder / name), quanta * bytes) << name;
    }
}

TEST(HighPassFilter, TakesTheOffsetAway) {
    tHighPassFilter filter;
    std::vector<int16_t> samples(25000, 1000);
    filter.Process(samples);
    // The offset passes at first and then fades by about one part in a hundred per sample. In the
    // end it has to be exactly 0, without a remainder left by rounding.
    constexpr int kFirst[] = {1000, 990, 981, 971, 962};
    for (size_t i = 0; i < std::size(kFirst); ++i) EXPECT_NEAR(samples[i], kFirst[i], 1);
    for (size_t i = 24000; i < samples.size(); ++i) ASSERT_EQ(samples[i], 0);
}
