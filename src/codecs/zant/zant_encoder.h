/*
 * Joins the encoder's state, the ring of coded frames and the rate settings behind the common
 * encoder interface. Encode moves the state on and fills the ring; the rate settings reach it only
 * through the format's mode and options, which Copies and SetCopies unpack and pack.
 */
#pragma once

#include "codecs/sound_codec_base.h"
#include "codecs/zant/zant_classes.h"
#include "codecs/zant/zant_enc_state.h"
#include "codecs/zant/zant_extensions.h"
#include "codecs/zant/zant_packet.h"

class tZantEncoder final : public tSoundEncoderBase, public tiZantRateControl {
public:
    tZantEncoder() : tSoundEncoderBase(kZantDesc) {}

    const tiSoundEncoderClass* GetClass() const override;
    uint32_t Encode(std::span<uint8_t> out, std::span<const int16_t> in, uint32_t maxFrames,
                    uint16_t active) override;
    uint32_t GetPcmSize(uint32_t frames) const override;
    uint32_t GetMaxCodedSize(uint32_t frames) const override;
    uint32_t GetRateCode() const override;
    bool CanCopyState() const override { return true; }
    // Takes over what was heard, not the frames kept for copies nor the rate.
    bool CopyStateFrom(const tiSoundEncoder* source) override;
    tiZantRateControl* GetExtension() override { return this; }

    bool SetRateParams(const tZantRateParams* params) override;
    bool GetRateParams(tZantRateParams* params) const override;

private:
    tZantCopies Copies() const;
    void SetCopies(const tZantCopies& copies);

    tZantEncState state_;
    tZantRing ring_;
    // Its mask tells which settings were asked for and still hold.
    tZantRateParams rate_;
};
