#pragma once

#include <cstdint>
#include <memory>

#include "codecs/codec_list.h"
#include "codecs/sound_codec.h"
#include "zelaudiolib.h"

// A codec that a client registered with a channel. Presents the client's functions as the class
// objects that every codec has. Instances must be gone before it is deleted.
class tExtAudioCodec {
public:
    // Null when the descriptor lacks what every codec needs. It must stay valid.
    static std::unique_ptr<tExtAudioCodec> Create(const tExtAudioCodecDesc* desc, void* context);

    // With callRelease the client hears that its codec is no longer used.
    static void Delete(std::unique_ptr<tExtAudioCodec> codec, bool callRelease);

    ~tExtAudioCodec();

    // Takes the next free codec type after `lastNumber` and registers both sides under it, or the
    // one there is. Either registry may be null.
    bool Register(uint32_t& lastNumber, tiDecoderCodecRegistry* decoder,
                  tiEncoderCodecRegistry* encoder);
    void Unregister(tiDecoderCodecRegistry* decoder, tiEncoderCodecRegistry* encoder);

    bool Matches(const tExtAudioCodecDesc* desc, void* context) const {
        return desc == desc_ && context == context_;
    }
    const char* GetName() const { return name_; }
    uint32_t GetCodecType() const { return codecType_; }  // 0 while unregistered
    const tiSoundDecoderClass* GetDecoderClass() const { return decoderClass_.get(); }
    const tiSoundEncoderClass* GetEncoderClass() const { return encoderClass_.get(); }

private:
    tExtAudioCodec(const tExtAudioCodecDesc* desc, void* context, const char* name);

    const tExtAudioCodecDesc* const desc_;
    void* const context_;
    const char* const name_;
    uint32_t codecType_ = 0;
    std::unique_ptr<tiSoundDecoderClass> decoderClass_;
    std::unique_ptr<tiSoundEncoderClass> encoderClass_;
};
