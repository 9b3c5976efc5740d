#pragma once

#include <cstdint>

#include "audio/extio/mix_graph.h"
#include "media/extended_io.h"

class tExtendedIOImpl;

// Brings the sound of a reader into the mixer, until the reader has no more.
class tExtendedOutput final : public tiExtendedOutput, public tiMixSource {
public:
    tExtendedOutput(tExtendedIOImpl& owner, uint32_t type, const tExtendedIOChannelParams& params,
                    tiAudioSampleReader& reader);

    void DeleteOutput() override;
    bool GetParams(tExtendedIOChannelParams& params) override;
    bool SetParams(const tExtendedIOChannelParams& params) override;

    uint32_t GetType() const override { return type_; }
    bool IsActive() const override { return inGraph_ && !stopped_; }
    tAudioBlockRef PopInput(const tMixTime& time) override;

private:
    friend class tExtendedIOImpl;

    size_t ReadMono(std::span<int16_t> out, uint32_t& rate);

    tExtendedIOImpl& owner_;
    const uint32_t type_;
    tExtendedIOChannelParams params_;
    tiAudioSampleReader& reader_;
    uint32_t silentSteps_ = 0;  // in a row
    bool inGraph_ = true;
    bool stopped_ = false;       // its reader has ended
    bool deletedAtEnd_ = false;  // by its owner, while it heard of the end
};
