/*
 * Sends blocks of sound through a hook to sinks that come and go, and checks what each of them
 * received. Once one sink asks for classes, the others get the classified blocks as well; when it
 * leaves, classifying ends.
 */
#include "media/audio_data_hook.h"

#include <gtest/gtest.h>

#include "base/rate_codes.h"

namespace {

struct Sink {
    static void OnBlock(const tAudioHookBlock* block) {
        // Copies the block but not the sound: samples still points to the memory of whoever
        // dispatched it.
        static_cast<Sink*>(block->context)->blocks.push_back(*block);
    }
    std::vector<tAudioHookBlock> blocks;
};

TEST(AudioDataHook, ClassifiesOnceForAllWhoAskOrDoNot) {
    tAudioDataHook hook(7);
    Sink plain, classes;
    const std::vector<int16_t> samples(960);
    // Nobody listens yet, so this block appears in no count.
    hook.Dispatch(samples, ZEL_RATE_48000);
    EXPECT_FALSE(hook.AddSink(nullptr, nullptr, 0));
    ASSERT_TRUE(hook.AddSink(Sink::OnBlock, &plain, 0));
    hook.Dispatch(samples, ZEL_RATE_48000, 9);
    ASSERT_TRUE(hook.AddSink(Sink::OnBlock, &classes, ZEL_HOOK_CLASS));
    hook.Dispatch(samples, ZEL_RATE_48000, 9);

    const std::vector<float> floats(441, 0.1f);
    tAudioHookBlock block{};
    block.rate = ZEL_RATE_44100;
    block.format = 1;
    block.count = 441;
    block.samples = floats.data();
    hook.Dispatch(block);

    EXPECT_TRUE(hook.RemoveSink(Sink::OnBlock, &classes));
    EXPECT_FALSE(hook.RemoveSink(Sink::OnBlock, &classes));
    hook.Dispatch(samples, ZEL_RATE_48000, 9);

    ASSERT_EQ(plain.blocks.size(), 4u);
    ASSERT_EQ(classes.blocks.size(), 2u);
    // The two in the middle were sent while the second sink was there.
    const bool classified[] = {false, true, true, false};
    for (size_t i = 0; i < 4; ++i) {
        EXPECT_EQ(plain.blocks[i].hook, 7u);
        EXPECT_EQ(bool(plain.blocks[i].flags & ZEL_HOOK_CLASS), classified[i]) << i;
    }
    EXPECT_EQ(plain.blocks[0].source, 9u);
    EXPECT_EQ(plain.blocks[0].samples, samples.data());
    EXPECT_EQ(plain.blocks[2].samples, floats.data());  // the classifier converts for itself only
}

}  // namespace
