/*
 * Mixes the channels of a microphone into one, with weights that are judged anew every 480 frames.
 * Mix sums up the energy of each channel and of their mean, Judge turns the sums into slowly
 * fading levels, and Choose sets the weights that Mix then approaches step by step.
 */
#include "platform/audio/mono_mix.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr uint32_t kWindow = 480;  // frames from one judgement to the next
constexpr double kMemory = 0.98;
constexpr double kMemoryInPauses = 0.9995;

}  // namespace

MonoMix::MonoMix(uint32_t channels) : channels_(channels) {
    for (Channel& channel : channels_) channel.share = channel.weight = 1.0f / float(channels);
}

void MonoMix::Mix(const int16_t* in, std::span<int16_t> out) {
    if (channels_.size() == 1) {
        std::copy_n(in, out.size(), out.begin());
        return;
    }
    for (int16_t& sample : out) {
        float mean = 0;
        float mixed = 0;
        for (Channel& channel : channels_) {
            const float heard = *in++;
            channel.energy += heard * heard;
            mean += heard * channel.share;
            mixed += heard * channel.weight;
            channel.weight += channel.step;
        }
        // The mean is measured even while one channel stands alone, so that the mix can return to
        // it.
        mean_.energy += mean * mean;
        sample = int16_t(std::lrint(mixed));
        if (++frames_ == kWindow) Judge();
    }
}

void MonoMix::Judge() {
    frames_ = 0;
    const double now = std::ranges::max(channels_, {}, &Channel::energy).energy;
    // Under steady sound a level settles at 50 windows' energy, 1 / (1 - 0.98), so a pause is a
    // window below a tenth of the usual.
    const double before = std::ranges::max(channels_, {}, &Channel::level).level;
    // The noise of a pause says nothing of what a channel hears.
    const bool isPause = now < 0.1 * (1 - kMemory) * before;
    const auto follow = [&](Channel& channel) {
        channel.level =
            isPause ? channel.level * kMemoryInPauses : channel.level * kMemory + channel.energy;
        channel.energy = 0;
    };
    std::ranges::for_each(channels_, follow);
    follow(mean_);

    const double loudest = std::ranges::max(channels_, {}, &Channel::level).level;
    const auto compare = [&](Channel& channel) {
        // Between a hundredth and a tenth of the loudest it stays as it was, so it doesn't flip to
        // and fro.
        if (channel.level < 0.01 * loudest) channel.hears = false;
        if (channel.level > 0.1 * loudest) channel.hears = true;
    };
    std::ranges::for_each(channels_, compare);
    compare(mean_);
    Choose();
}

void MonoMix::Choose() {
    const auto count = std::ranges::count_if(channels_, &Channel::hears);
    // It stays the same one: a change would invert the sound.
    if (mean_.hears) alone_ = nullptr;
    if (!mean_.hears && !(alone_ && alone_->hears))
        alone_ = &*std::ranges::max_element(channels_, {}, &Channel::level);
    for (Channel& channel : channels_) {
        channel.share = channel.hears ? 1.0f / float(count) : 0;
        const float chosen = alone_ ? float(alone_ == &channel) : channel.share;
        // From 0.5 to 1 this makes 480 steps of about 0.001, too small to click.
        channel.step = (chosen - channel.weight) / kWindow;
        if (std::abs(channel.step) < 1e-7f) {
            channel.weight = chosen;  // and no longer nearly
            channel.step = 0;
        }
    }
}
