#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>

#include "codecs/codec_list.h"
#include "dsp/pitch_concealer.h"

// One stream's codec. Hides lost packets itself where the codec can't. Sizes are in samples at the
// codec's rate. Its owner's lock guards it.
class tFrameDecoder {
public:
    // Null when the list has no such codec, or the codec is unusable.
    static std::unique_ptr<tFrameDecoder> Create(const tDecoderCodecList& codecs,
                                                 uint32_t codecType);

    size_t Decode(std::span<int16_t> out, std::span<const uint8_t> payload);
    // Sound for a lost packet of the usual length, or for as much of a pause.
    size_t Conceal(std::span<int16_t> out);
    // Rebuilds a lost packet from copies in those behind it: packets[0] stands for the lost one,
    // the others follow it, empty where missing. 0 when there are none.
    size_t DecodeFromFuture(std::span<int16_t> out,
                            std::span<const std::span<const uint8_t>> packets);
    void Reset();
    bool IsPausing() const { return codec_->IsPausing(); }

    uint32_t RateCode() const { return rateCode_; }
    uint32_t Ticks(size_t samples) const;
    uint32_t FrameTicks() const { return Ticks(lastDecoded_ ? lastDecoded_ : frame_); }
    uint32_t FramesPerPacket() const;
    // How much room Decode may need.
    size_t MaxPacket() const { return maxPacket_; }

    bool HasInbandFec() const { return recovery_ != nullptr; }
    uint32_t FecDelay() const;  // ticks

    // Without it concealed packets are silent.
    void SetConcealOutput(bool on) { concealOutput_ = on; }

private:
    explicit tFrameDecoder(std::unique_ptr<tiSoundDecoder> codec);
    void AdoptRate();
    bool PrepareConcealer(size_t samples);
    size_t ConcealOwn(std::span<int16_t> out);

    std::unique_ptr<tiSoundDecoder> codec_;
    tiZantRecovery* const recovery_;
    uint32_t rateCode_ = 0;
    uint32_t rateX10_ = 0;
    size_t frame_ = 0;  // a packet of the usual length
    size_t maxPacket_ = 0;
    bool concealsItself_ = false;
    bool concealOutput_ = true;
    size_t lastDecoded_ = 0;  // of the last payload
    tPitchConcealer concealer_;
    size_t concealerBlock_ = 0;  // 0: to be initialised
};
