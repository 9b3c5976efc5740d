/*
 * Drives tAudioDeviceWrapper with a simulated device and a clock moved by hand, and checks how far
 * ahead it keeps the speaker fed, how it pairs recordings with what was played, and what it does
 * after a standstill. Run moves the clock and calls Pump, in which the wrapper reads positions and
 * hands buffers to CounterDevice; the device works out from the same clock what it has played,
 * recorded or missed meanwhile. The tests then judge the device's counters, the blocks the engine
 * heard and the count of resyncs. A separate test feeds tReferenceReader directly from a ring of
 * numbered samples.
 */
#include "audiodev/audio_device_wrapper.h"

#include <gtest/gtest.h>

#include <deque>

namespace {

constexpr uint32_t kRate = 48000;
constexpr uint32_t kPerMs = kRate / 1000;

// Plays at the pace of a clock and shows its position through a counter of so many bits.
struct CounterDevice : tiAudioDeviceInterface {
    explicit CounterDevice(const Clock& deviceClock, int counterBits)
        : clock(deviceClock), bits(counterBits) {}

    int32_t CreateDevice(Dir, uint32_t) override { return 0; }
    int32_t StartDevice(Dir) override { return 0; }
    void CloseDevice(Dir) override {}
    bool IsDeviceOpen(Dir) const override { return true; }
    // Only remembers the buffer; a later Play fills it, in the order in which the buffers came.
    int32_t Read(tWaveBuffer& buffer) override {
        empty.push_back(&buffer);
        return 0;
    }
    uint32_t GetExcessLatencyMs() override { return 0; }

    int32_t Write(tWaveBuffer& buffer) override {
        // Before the new samples are counted, so that they can't cover time that has already
        // passed.
        Play();
        queued += buffer.samples.size();
        // The device may swallow its first samples at once: with `takenAtOnce` at 3072, all that
        // is queued counts as played until 3072 samples have come.
        played = std::max(played, std::min(queued, takenAtOnce));
        return 0;
    }

    int32_t GetPosition(Dir direction, uint32_t& samples) override {
        Play();
        if (direction == Dir::Capture) {
            samples = uint32_t(recorded);
            return 0;
        }
        const uint64_t shown = played - std::min(played, stepBack);
        // With 16 bits the counter wraps after 65536 samples, about 1365 ms.
        samples = uint32_t(shown & ((uint64_t{1} << bits) - 1));
        return 0;
    }

    void Play() {
        const uint64_t wanted = uint64_t{clock.TickMs() - last} * kPerMs;
        if (clock.TickMs() - created >= startDelayMs) {
            // Both lines need the old lead, so `silence` must come first. With 2 ms due, or 96
            // samples, and only 40 queued, 56 are added to the silence and 40 to what was played.
            silence += wanted - std::min(wanted, queued - played);
            played += std::min(wanted, queued - played);
        }
        last = clock.TickMs();
        // While deaf, the sound is lost for good: the recording position stands still and buffers
        // fill later.
        if (!deaf) recorded += wanted;
        // A buffer is done only when it is full; a remainder waits in `recorded - filled`.
        for (; !empty.empty() && recorded >= filled + empty.front()->samples.size();
             empty.pop_front()) {
            const uint32_t size = uint32_t(empty.front()->samples.size());
            filled += size;
            empty.front()->block.recorded = size;
            empty.front()->block.done = true;
        }
    }

    const Clock& clock;
    const int bits;
    // Reads `clock`, which must therefore be declared above it.
    const uint32_t created = clock.TickMs();
    uint32_t last = created;
    uint32_t startDelayMs = 0;  // until the first sound is heard
    uint64_t takenAtOnce = 0;   // samples, at the start
    uint64_t queued = 0, played = 0, silence = 0, stepBack = 0;
    std::deque<tWaveBuffer*> empty;
    uint64_t recorded = 0, filled = 0;
    bool deaf = false;
};

struct Engine : tiAudioInterfaceSink {
    int32_t OnCaptureData(std::span<int16_t>, std::span<const int16_t>) override {
        ++heard;
        return 0;
    }
    int32_t OnRenderRequest(std::span<int16_t>, std::span<int16_t>) override { return answer; }
    void OnDefaultDeviceChange() override {}
    void OnDeviceListChange() override {}
    int32_t answer = 0;
    int heard = 0;
};

struct Wrapper : testing::Test {
    static constexpr tAudioDeviceParams kParams{1, kRate, kRate, 960, 960, 320, 100, 100};

    // How often microphone and reference were paired anew.
    int Run(tAudioDeviceWrapper& wrapper, uint32_t ms) {
        int resyncs = 0;
        for (uint32_t i = 0; i < ms; i += 2) {
            clock.Advance(2);
            resyncs += wrapper.Pump().code == kDeviceOutOfSync;
        }
        return resyncs;
    }

    ManualClock clock;
    Engine engine;
};

TEST_F(Wrapper, PlaysWithoutAGapOverWrapsOfTheDevicesCounter) {
    // In 121 seconds the 16-bit counter wraps some 88 times, the 21-bit one twice and the 32-bit
    // one not at all.
    for (const int bits : {16, 17, 21, 32}) {
        CounterDevice device(clock, bits);
        tAudioDeviceWrapper wrapper(nullptr, device, engine, clock);
        wrapper.StartRenderDevice(kParams, false);
        Run(wrapper, 1000);
        const uint64_t silence = device.silence;
        Run(wrapper, 120'000);
        EXPECT_EQ(device.silence, silence) << bits;
        EXPECT_LE(device.queued - device.played, 80 * kPerMs) << bits;
    }
}

TEST_F(Wrapper, ToleratesAPositionThatStepsBackALittle) {
    CounterDevice device(clock, 32);
    tAudioDeviceWrapper wrapper(nullptr, device, engine, clock);
    wrapper.StartRenderDevice(kParams, false);
    Run(wrapper, 5000);
    const uint64_t silence = device.silence;
    // 10 ms back. In unsigned arithmetic that looks like almost a full turn of the counter
    // forward.
    device.stepBack = 480;
    Run(wrapper, 20);
    device.stepBack = 0;
    Run(wrapper, 5000);
    EXPECT_EQ(device.silence, silence);
    EXPECT_LE(device.queued - device.played, 80 * kPerMs);
}

// The canceller starts anew with each change of the pairing.
TEST_F(Wrapper, KeepsThePairingUntilItIsWrongForAWhile) {
    CounterDevice device(clock, 32);
    tAudioDeviceWrapper wrapper(nullptr, device, engine, clock);
    wrapper.StartRenderDevice(kParams, false);
    wrapper.StartCaptureDevice(kParams);
    Run(wrapper, 2000);
    int resyncs = 0;
    for (int i = 0; i < 20; ++i) {
        device.stepBack = 40 * kPerMs;  // seen once, with one or two recorded buffers
        resyncs += Run(wrapper, 10);
        device.stepBack = 0;
        resyncs += Run(wrapper, 490);
    }
    EXPECT_EQ(resyncs, 0);
    device.deaf = true;  // five buffers are lost
    Run(wrapper, 50);
    device.deaf = false;
    // Counts only from when the sound is back: by then the loss shows as 50 ms of shift, to be
    // mended once.
    EXPECT_EQ(Run(wrapper, 2000), 1);
}

TEST_F(Wrapper, DropsWhatWasSaidWhileItStoodStill) {
    CounterDevice device(clock, 32);
    tAudioDeviceWrapper wrapper(nullptr, device, engine, clock);
    wrapper.StartRenderDevice(kParams, false);
    wrapper.StartCaptureDevice(kParams);
    Run(wrapper, 1000);
    engine.heard = 0;
    clock.Advance(200);
    Run(wrapper, 100);
    EXPECT_NEAR(engine.heard, 30, 1) << "a short stumble loses nothing";
    engine.heard = 0;
    clock.Advance(900);
    Run(wrapper, 100);
    EXPECT_EQ(engine.heard, 0) << "a sound server may need that long to hand it over";
    Run(wrapper, 100);
    EXPECT_NEAR(engine.heard, 10, 1);
}

TEST_F(Wrapper, PairsRightWithASpeakerThatStartsLate) {
    CounterDevice device(clock, 32);
    device.startDelayMs = 50;
    tAudioDeviceWrapper wrapper(nullptr, device, engine, clock);
    wrapper.StartRenderDevice(kParams, false);
    wrapper.StartCaptureDevice(kParams);
    EXPECT_EQ(Run(wrapper, 1000), 0);
    device.stepBack = 10 * kPerMs;  // no more than a server's clock may be wrong
    EXPECT_EQ(Run(wrapper, 200), 0);
}

// Here the shown position lags by 22 ms from the start and then jumps right, and the pairing must
// be mended within 60 ms; in a settled run, short errors must be borne.
TEST_F(Wrapper, SoonMendsAPairingThatTheFirstPositionsMisled) {
    CounterDevice device(clock, 32);
    device.stepBack = 22 * kPerMs;
    tAudioDeviceWrapper wrapper(nullptr, device, engine, clock);
    wrapper.StartRenderDevice(kParams, false);
    wrapper.StartCaptureDevice(kParams);
    Run(wrapper, 80);
    device.stepBack = 0;
    EXPECT_EQ(Run(wrapper, 60), 1) << "before somebody speaks";
    EXPECT_EQ(Run(wrapper, 2000), 0);
}

// Where a server skips a moment now and then, the echo would soon come before its reference.
TEST(ReferenceReader, CatchesUpWithAMicrophoneThatLostSound) {
    constexpr uint32_t kSize = 160;  // samples of 10 ms
    constexpr int kPeriod = 32000;
    tWaveBuffers buffers(50, kSize, kSize);
    tReferenceReader reader;
    reader.Open(kSize, 10);
    uint32_t next = 0;
    int written = 0;
    int place = 0;
    const auto run = [&](int steps, double delayMs) {
        const int before = written - place;
        for (int i = 0; i < steps; ++i) {
            for (int16_t& sample : buffers[next].reference) sample = int16_t(written++ % kPeriod);
            next = (next + 1) % buffers.Count();
            reader.OnWritten();
            reader.Follow(delayMs, true);
            // The sample tells its position modulo 32000. With 40000 written and 7200 read, (40000
            // - 7200 + 32000) % 32000 is 800, so the reader stands at 39200. This holds as long as
            // it lags by less than 32000 samples; the ring has 8000.
            place = written - (written - reader.Read(buffers, next)[0] + kPeriod) % kPeriod;
        }
        // How many samples the reader came closer to the writer.
        return before - (written - place);
    };
    run(500, 55);
    EXPECT_NEAR(run(100, 55), 0, 1);
    // The delay shrinks by 7 ms, or 112 samples, and at least 96 of them must be made up in 300
    // steps.
    EXPECT_GE(run(300, 48), 6 * 16);
}

TEST_F(Wrapper, LengthensItsLeadAfterUnderruns) {
    CounterDevice device(clock, 32);
    tAudioDeviceWrapper wrapper(nullptr, device, engine, clock);
    wrapper.StartRenderDevice(kParams, false);
    Run(wrapper, 2000);
    const uint64_t calm = device.queued - device.played;
    for (int i = 0; i < 3; ++i) {
        clock.Advance(200);  // the thread was held up
        Run(wrapper, 400);
    }
    EXPECT_GT(device.queued - device.played, calm + 20 * kPerMs);
    Run(wrapper, 60'000);
    EXPECT_LE(device.queued - device.played, 250 * kPerMs);
}

TEST_F(Wrapper, TakesADeviceThatIsHungryAtFirstForNoUnderrun) {
    CounterDevice device(clock, 32);
    device.takenAtOnce = 64 * kPerMs;
    tAudioDeviceWrapper wrapper(nullptr, device, engine, clock);
    wrapper.StartRenderDevice(kParams, false);
    Run(wrapper, 1000);
    EXPECT_LE(device.queued - device.played, 70 * kPerMs);
}

TEST_F(Wrapper, ShortensItsLeadAgainWhenAllGoesWell) {
    for (const uint32_t standstillMs : {200, 1000}) {
        CounterDevice device(clock, 32);
        tAudioDeviceWrapper wrapper(nullptr, device, engine, clock);
        wrapper.StartRenderDevice(kParams, false);
        Run(wrapper, 20'000);
        const uint64_t calm = device.queued - device.played;
        for (int i = 0; i < 3; ++i) {
            clock.Advance(standstillMs);
            Run(wrapper, 400);
        }
        // Taken after the standstills, so the check below covers only the way back to the short
        // lead.
        const uint64_t silence = device.silence;
        Run(wrapper, 40'000);
        EXPECT_NEAR(double(device.queued - device.played), double(calm), 10 * kPerMs);
        EXPECT_EQ(device.silence, silence);
    }
}

TEST_F(Wrapper, KeepsALongLeadWhileItIsNeeded) {
    CounterDevice device(clock, 32);
    tAudioDeviceWrapper wrapper(nullptr, device, engine, clock);
    wrapper.StartRenderDevice(kParams, false);
    const auto stumble = [&](int times) {
        const uint64_t silence = device.silence;
        for (int i = 0; i < times; ++i) {
            // Needs a lead of at least 3120 samples. The first ten stumbles may teach the wrapper
            // this; the next fifty, over some four minutes, must find the lead kept.
            clock.Advance(65);
            Run(wrapper, 5000);
        }
        return device.silence - silence;
    };
    EXPECT_GT(stumble(10), 0u);
    EXPECT_EQ(stumble(50), 0u);
}

TEST_F(Wrapper, HandsTheEnginesAnswerOn) {
    CounterDevice device(clock, 32);
    tAudioDeviceWrapper wrapper(nullptr, device, engine, clock);
    EXPECT_EQ(wrapper.Pump().render, tAudioDeviceWrapper::Service::None);
    wrapper.StartRenderDevice(kParams, false);
    engine.answer = kDeviceAudioStopped;
    clock.Advance(5);
    const auto result = wrapper.Pump();
    EXPECT_EQ(result.code, kDeviceAudioStopped);
    EXPECT_EQ(result.render, tAudioDeviceWrapper::Service::Done) << "the device did nothing wrong";
    EXPECT_EQ(device.queued, 960u) << "only the silence of the start";
}

}  // namespace
