/*
 * Runs the whole processor on made-up rooms and voices and measures what it would send. The
 * Processor struct closes the loop between it and its host: the processor turns the host's
 * microphone gain, and the next 160 samples are scaled by that gain before they are handed over.
 * Sound is processed in place, so the buffer that carries the microphone's sound in carries the
 * result out. Other tests call the processor directly and look at its limits, its switches and the
 * host's log.
 */
#include "audio/solvane/slv_processor.h"

#include <gtest/gtest.h>

#include "audio/solvane/room.h"
#include "support/allocation_counter.h"

namespace {

struct Processor {
    // Has to stay above `processor`, which is built with a reference to it and must be gone before
    // it.
    TestHost host;
    std::unique_ptr<tSlvProcessor> processor = tSlvProcessor::Create({}, host);

    tSlvProcessor* operator->() { return processor.get(); }

    // What is sent, when the microphone hears `sound` with the gain it has at that moment.
    Sound Run(const Sound& farEnd, const Sound& sound) {
        Sound out(sound.size());
        for (size_t i = 0; i + 160 <= sound.size(); i += 160) {
            const std::span<int16_t> quantum = std::span(out).subspan(i, 160);
            for (size_t k = 0; k < 160; ++k) {
                // 43690 is the gain at which a sample stays as it is; 65535 makes it 1.5 times as
                // large. The product fits an int even at the ends: 32767 * 65535 is 2147385345.
                quantum[k] = static_cast<int16_t>(
                    std::clamp(sound[i + k] * host.micGain / 43690, -32768, 32767));
            }
            EXPECT_EQ(processor->Process(quantum, std::span(farEnd).subspan(i, 160)),
                      SlvError::None);
        }
        return out;
    }
};

}  // namespace

TEST(SlvProcessor, BringsEveryTalkerToOneLevel) {
    for (const double level : {1000.0, 3000.0, 9000.0}) {
        Processor processor;
        const Sound out = processor.Run(Sound(35 * kSecond), MakeSpeech(35, level));
        // The first 25 seconds are left for the gain to settle. Within 4 dB of 3000 means from
        // about 1893 to 4755.
        EXPECT_NEAR(Decibels(Rms(Part(out, 25, 35)) / 3000), 0, 4) << level;
    }
}

// Automatic mode finds that little comes back, and changes over without letting that through.
TEST(SlvProcessor, ChoosesTheModeWithoutAGap) {
    Processor processor;
    const Sound farEnd = MakeSpeech(10, 5000);
    const Sound echo = Room(7, 0.05).Echo(farEnd);
    const Sound out = processor.Run(farEnd, echo);
    EXPECT_EQ(processor->GetMode(), SlvMode::HalfDuplexFd);
    EXPECT_TRUE(processor.host.Logged("SLV_MODULE_GEN\tMode:\t1"));
    for (double t = 1; t < 10; t += 0.5) {
        EXPECT_GT(Decibels(Rms(Part(echo, t, t + 0.5)) / Rms(Part(out, t, t + 0.5))), 25) << t;
    }
}

TEST(SlvProcessor, ProcessesWholeBlocksOnly) {
    Processor processor;
    const Sound farEnd(40);
    Sound nearEnd(40, 100);
    // The 40 samples are one block of 32 and 8 left over: the block is processed although the call
    // returns Invalid, and the rest stays as it was.
    EXPECT_EQ(processor->Process(nearEnd, farEnd), SlvError::Invalid);
    EXPECT_NE(nearEnd[31], 100);
    EXPECT_EQ(nearEnd[32], 100);
    EXPECT_EQ(processor->Process({}, {}), SlvError::None);
    EXPECT_EQ(tSlvProcessor::Create({.micRate = 44100}, processor.host), nullptr);
    EXPECT_FALSE(processor->SetMicRate(44100));
}

TEST(SlvProcessor, KeepsGainsWithinTheirLimits) {
    Processor processor;
    EXPECT_EQ(processor->CheckMicGain(1000), 6553);
    const std::vector<uint32_t> custom = {0, 0, 40000, 30000, 0, 0, 0x7FFFFFFF, 0x7FFFFFFF, 0, 0};
    // Ten values are needed; with nine the limits from before remain, and 50000 passes.
    processor->SetMode(SlvMode::Custom, std::span(custom).first(9));  // incomplete
    EXPECT_EQ(processor->CheckMicGain(50000), 50000);
    processor->SetMode(SlvMode::Custom, custom);
    EXPECT_EQ(processor->CheckMicGain(50000), 40000);
    EXPECT_EQ(processor->CheckSpkGain(50000), 30000);
    processor->SetMode(SlvMode::FullDuplex);
    EXPECT_EQ(processor->CheckMicGain(50000), 50000);
}

TEST(SlvProcessor, TheTransparentModeKeepsSamplesAndSwitches) {
    Processor processor;
    processor->EnableModule(kSlvModuleAec, false);
    processor->SetMode(SlvMode::HeadsetTransparent);
    const Sound sound = MakeSpeech(1, 3000);
    processor.host.micGain = 43690;
    // With the gain at 43690 the samples reach the processor unchanged, and 16000 is a multiple of
    // 160, so no tail is left at zero and the two can be equal.
    EXPECT_EQ(processor.Run(sound, sound), sound);
    processor->SetMode(SlvMode::FullDuplex);
    EXPECT_FALSE(processor->IsModuleEnabled(kSlvModuleAec));
    EXPECT_TRUE(processor->IsModuleEnabled(kSlvModuleAgc));
}

TEST(SlvProcessor, StartsAnewWhenTheMicrophonesGainWasTurned) {
    Processor processor;  // has found a gain of 30000
    const Sound silence(160);
    processor->MicGainChanged(30060);
    processor.Run(silence, silence);
    EXPECT_FALSE(processor.host.Logged("ReInit by change mic gain"));
    processor->MicGainChanged(30121);
    processor.Run(silence, silence);
    EXPECT_TRUE(processor.host.Logged("SLV_MODULE_REINIT\tReInit SLV\tReInit by change mic gain"));

    processor->SetLogging(0, kSlvModuleFull);
    processor.host.log.clear();
    processor->ReSynch();
    processor.Run(silence, silence);
    EXPECT_EQ(processor.host.log, "");
}

TEST(SlvProcessor, AllocatesNothingWhileItRuns) {
    Processor processor;
    // The host appends each log line to a string, which may allocate, so the log is turned off
    // before the counting.
    processor->SetLogging(0, kSlvModuleFull);
    const Sound farEnd = MakeSpeech(2, 3000);
    Sound nearEnd = Sum(Room(7).Echo(farEnd), MakeSpeech(2, 1000, 5));
    const AllocationCounter counter;
    processor->Process(nearEnd, farEnd);
    EXPECT_EQ(counter.Count(), 0u);
}
