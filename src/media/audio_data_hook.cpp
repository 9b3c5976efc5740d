#include "media/audio_data_hook.h"

#include <algorithm>

#include "dsp/sample_convert.h"
#include "media/frame_classifier.h"
#include "zelaudiolib.h"

namespace {

constexpr uint32_t kFromCall = 2;  // flags a block of a channel's sound
constexpr size_t kFrame = 160;

template <typename T>
std::span<T> Room(std::vector<T>& buffer, size_t size) {
    if (buffer.size() < size) buffer.resize(size);
    return buffer;
}

}  // namespace

tAudioDataHook::tAudioDataHook(uint32_t id) : sinks_(id) {}
tAudioDataHook::~tAudioDataHook() = default;

bool tAudioDataHook::RemoveSink(tZelAudioHookCallback function, void* context) {
    const tLockGuard guard(sinks_.GetLock());
    if (!sinks_.Remove(function, context)) return false;
    if (!(sinks_.GetFlags() & ZEL_HOOK_CLASS)) {
        classifier_.reset();
        to8k_ = {};
    }
    return true;
}

void tAudioDataHook::Dispatch(std::span<const int16_t> samples, uint32_t rateCode,
                              uint32_t source) {
    if (!HasSinks()) return;
    tAudioHookBlock block{};
    block.source = source;
    block.flags = kFromCall;
    block.rate = rateCode;
    block.count = uint32_t(samples.size());
    block.samples = samples.data();
    Dispatch(block);
}

void tAudioDataHook::Dispatch(tAudioHookBlock& block) {
    const tLockGuard guard(sinks_.GetLock());
    if ((sinks_.GetFlags() & ZEL_HOOK_CLASS) && !(block.flags & ZEL_HOOK_CLASS)) Classify(block);
    sinks_.Notify(block);
}

std::span<const int16_t> tAudioDataHook::AsInt16(const tAudioHookBlock& block) {
    if (block.format == 0) return {static_cast<const int16_t*>(block.samples), block.count};
    const auto converted = Room(converted_, block.count).first(block.count);
    SampleConvertFloatToInt16({static_cast<const float*>(block.samples), block.count}, converted);
    return converted;
}

// Once for all sinks.
void tAudioDataHook::Classify(tAudioHookBlock& block) {
    if (block.count == 0 || !to8k_.SetRates(block.rate, ZEL_RATE_8000)) return;
    if (!classifier_) classifier_ = std::make_unique<tFrameClassifier>();

    const std::span<const int16_t> samples = AsInt16(block);
    const auto narrow = Room(narrow_, to8k_.MaxOutput(samples.size()));
    const size_t count = to8k_.Process(samples, narrow);
    block.speech_class = 0;
    for (size_t at = 0; at < count; at += kFrame)
        block.speech_class |=
            uint32_t(classifier_->Process(narrow.subspan(at, std::min(kFrame, count - at))));
    block.flags |= ZEL_HOOK_CLASS;
}
