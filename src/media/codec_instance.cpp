#include "media/codec_instance.h"

#include <algorithm>

#include "base/rate_codes.h"
#include "codecs/zant/zant_extensions.h"

namespace {

constexpr uint32_t kMaxPacketTicks = 1920;  // 240 ms
constexpr uint32_t kMaxPayload = 1400;

}  // namespace

std::unique_ptr<tCodecInstance> tCodecInstance::Create(const tEncoderCodecList& list,
                                                       uint32_t codecType) {
    auto encoder = list.CreateInstance(codecType);
    return encoder ? std::make_unique<tCodecInstance>(std::move(encoder)) : nullptr;
}

tCodecInstance::tCodecInstance(std::unique_ptr<tiSoundEncoder> encoder)
    : encoder_(std::move(encoder)) {
    tSoundFormat format;
    if (encoder_->GetFormat(&format) != 0) mode_ = format.mode;
    AllowCopies();
    maxFrames_ = FindMaxFramesPerPacket();
    SetInputRate(ZEL_RATE_16000);
}

uint32_t tCodecInstance::FindMaxFramesPerPacket() const {
    const uint32_t ticks = TimestampIncrement(1);
    const uint32_t bytes = encoder_->GetMaxCodedSize(1);
    if (ticks == 0 || bytes == 0) return 0;
    // A client's codec names the size of its samples, for want of a better limit: one frame is
    // allowed in any case.
    return std::min({encoder_->GetClass()->GetMaxFramesPerPacket(), kMaxPacketTicks / ticks,
                     std::max(kMaxPayload / bytes, 1u)});
}

uint32_t tCodecInstance::InputSamples(uint32_t frames) const {
    const float bytes = static_cast<float>(encoder_->GetPcmSize(frames)) * converter_.Ratio();
    return static_cast<uint32_t>(bytes) / 2;
}

uint32_t tCodecInstance::TimestampIncrement(uint32_t frames) const {
    return PcmBytesToTicks8k(encoder_->GetPcmSize(frames),
                             GetSampleRateX10(encoder_->GetRateCode()));
}

uint32_t tCodecInstance::Encode(std::span<uint8_t> out, std::span<const int16_t> in,
                                uint32_t frames, uint16_t speech) {
    if (converter_.InputRate() == converter_.OutputRate())
        return encoder_->Encode(out, in, frames, speech);

    const size_t wanted = encoder_->GetPcmSize(frames) / 2;
    const size_t room = std::max(wanted, converter_.MaxOutput(in.size()));
    if (converted_.size() < room) converted_.resize(room);
    size_t count = converter_.Process(in, converted_);
    // Where a frame isn't a whole number of input samples, one may be missing.
    for (; count > 0 && count < wanted; ++count) converted_[count] = converted_[count - 1];
    return encoder_->Encode(out, std::span(converted_).first(count), frames, speech);
}

tSoundFormat tCodecInstance::GetFormat() const {
    tSoundFormat format;
    format.mask = tSoundFormat::kMode | tSoundFormat::kOptions;
    if (encoder_->GetFormat(&format) != 0) format.mode = mode_;
    return format;
}

bool tCodecInstance::SetFormat(const tSoundFormat& format) {
    if (!encoder_->SetFormat(&format)) return false;
    SetInputRate(InputRate());  // a client's codec may have another rate now
    if (format.mask & tSoundFormat::kMode) mode_ = format.mode;
    AllowCopies();
    ChooseCopies();
    maxFrames_ = FindMaxFramesPerPacket();
    return true;
}

// Always, so that the room for packets doesn't change with the losses.
void tCodecInstance::AllowCopies() {
    if (!encoder_->GetExtension()) return;
    tSoundFormat format;
    format.mask = tSoundFormat::kOptions;
    format.options = format.optionMask = kZantOptionRedundancy;
    encoder_->SetFormat(&format);
}

void tCodecInstance::ProtectAgainst(uint32_t lossPercent, uint32_t extraBitRate) {
    if (lossPercent == loss_ && extraBitRate == extraBitRate_) return;
    loss_ = lossPercent;
    extraBitRate_ = extraBitRate;
    ChooseCopies();
}

void tCodecInstance::ChooseCopies() {
    tiZantRateControl* const control = encoder_->GetExtension();
    if (!control) return;
    tZantRateParams params;
    if (loss_ == 0) {
        params.mask = tZantRateParams::kRedundancy;
        control->SetRateParams(&params);
        tSoundFormat format;
        format.mask = tSoundFormat::kMode;
        format.mode = mode_;
        encoder_->SetFormat(&format);
        return;
    }
    uint32_t bitRate = 0;
    encoder_->GetClass()->GetModes({&bitRate, 1}, mode_);
    params.mask = tZantRateParams::kBitRate | tZantRateParams::kLoss;
    params.bitRate = bitRate + extraBitRate_;
    params.loss = loss_;
    control->SetRateParams(&params);
}
