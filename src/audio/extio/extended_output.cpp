#include "audio/extio/extended_output.h"

#include <algorithm>

#include "audio/extio/channel_params.h"
#include "audio/extio/extended_io_impl.h"
#include "base/rate_codes.h"

namespace {

constexpr uint32_t kEchoSteps = 3;  // until the last sound has left all resamplers

}  // namespace

tExtendedOutput::tExtendedOutput(tExtendedIOImpl& owner, uint32_t type,
                                 const tExtendedIOChannelParams& params,
                                 tiAudioSampleReader& reader)
    : owner_(owner), type_(type), params_(DefaultChannelParams()), reader_(reader) {
    MergeChannelParams(params_, params);
}

void tExtendedOutput::DeleteOutput() {
    owner_.DeleteOutput(*this);
}

bool tExtendedOutput::GetParams(tExtendedIOChannelParams& params) {
    const tLockGuard mixer(owner_.MixerLock());
    MergeChannelParams(params, params_);
    return true;
}

bool tExtendedOutput::SetParams(const tExtendedIOChannelParams& params) {
    const tLogScope scope(&owner_.Log(), kLogWarnings,
                          "tExtendedOutput::SetParams(this=%p, Params={%s})",
                          static_cast<void*>(this), ToText(params).c_str());
    const tLockGuard mixer(owner_.MixerLock());
    const tLockGuard audio(owner_.AudioLock());
    const uint32_t changed = MergeChannelParams(params_, params);
    if (inGraph_) owner_.OnOutputChanged(*this, changed);
    return true;
}

tAudioBlockRef tExtendedOutput::PopInput(const tMixTime& time) {
    const size_t samples = SamplesInSpan(time.position, kMixStep, params_.rateCode);
    if (samples == 0) return {};
    tAudioBlockRef block =
        tAudioBlock::Create(time.blocks, tAudioBlock::Format::Int16, samples, params_.rateCode);
    if (!block) return {};

    uint32_t rate = 0;
    const size_t got = ReadMono(block->FillInt16(), rate);
    if (GetSampleRateX10(rate) && rate != params_.rateCode) {
        // This block goes out at the old rate, the next one is right.
        owner_.Log().Print(kLogWarnings,
                           "tExtendedOutput::PopInput sampling rate changed from %u to %u!",
                           params_.rateCode, rate);
        params_.rateCode = rate;
    }
    if (got == 0) {
        // Silence follows: the last sound is still in the resamplers.
        stopped_ = true;
        owner_.OnOutputStopped();
    }
    std::ranges::fill(block->FillInt16().subspan(got), int16_t{0});
    // Silence isn't worth resampling and mixing.
    const bool silent = std::ranges::all_of(block->FillInt16(), [](int16_t s) { return s == 0; });
    silentSteps_ = silent ? silentSteps_ + 1 : 0;
    return silentSteps_ > kEchoSteps ? tAudioBlockRef() : block;
}

size_t tExtendedOutput::ReadMono(std::span<int16_t> out, uint32_t& rate) {
    if (params_.channels != 2) return std::min<size_t>(reader_.GetAudio(out, rate), out.size());

    std::array<int16_t, 2 * tAudioBlock::kMaxSamples> stereo;
    const auto wanted = std::span(stereo).first(2 * out.size());
    const size_t got = std::min<size_t>(reader_.GetAudio(wanted, rate), wanted.size()) / 2;
    for (size_t i = 0; i < got; ++i) {
        out[i] = static_cast<int16_t>((stereo[2 * i] + stereo[2 * i + 1]) >> 1);
    }
    return got;
}
