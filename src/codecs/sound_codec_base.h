#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "codecs/sound_codec.h"

// What the built-in codecs have in common: a description, the format of an instance, and the class
// objects, which need nothing but the description.

struct tSoundCodecDesc {
    const char* name;
    std::span<const uint32_t> modes;  // bit rate of each
    tSoundFormat defaultFormat;       // its mask and optionMask say what may be set
    bool concealsLoss;
    uint32_t maxFramesPerPacket;
    bool auxFlag = false;
    uint32_t auxValue = 0;
    std::span<const uint32_t> auxList = {};
};

// 20 for a null record, 0 for one that is too small, else 20 and a copy of `source`.
uint32_t CopySoundFormat(const tSoundFormat& source, tSoundFormat* format);

// `list` from `first` on; its length when `out` is empty.
uint32_t CopySoundList(std::span<const uint32_t> list, std::span<uint32_t> out, uint32_t first);

class tSoundCodecFormat {
public:
    explicit tSoundCodecFormat(const tSoundCodecDesc& desc)
        : desc_(desc), format_(desc.defaultFormat) {}
    virtual ~tSoundCodecFormat() = default;

    uint32_t GetCurrentFormat(tSoundFormat* format) const;
    bool SetCurrentFormat(const tSoundFormat* format);

protected:
    // Called with the new mode and options in place; they are taken back when it answers false.
    virtual bool ApplyFormat(uint32_t changedOptions) {
        (void)changedOptions;
        return true;
    }

    const tSoundCodecDesc& desc_;
    tSoundFormat format_;
};

class tSoundDecoderBase : public tiSoundDecoder, protected tSoundCodecFormat {
public:
    using tSoundCodecFormat::tSoundCodecFormat;

    uint32_t GetFormat(tSoundFormat* format) const override { return GetCurrentFormat(format); }
    bool SetFormat(const tSoundFormat* format) override { return SetCurrentFormat(format); }
};

class tSoundEncoderBase : public tiSoundEncoder, protected tSoundCodecFormat {
public:
    using tSoundCodecFormat::tSoundCodecFormat;

    uint32_t GetFormat(tSoundFormat* format) const override { return GetCurrentFormat(format); }
    bool SetFormat(const tSoundFormat* format) override { return SetCurrentFormat(format); }
};

template <class Decoder>
class tSoundDecoderClass final : public tiSoundDecoderClass {
public:
    explicit tSoundDecoderClass(const tSoundCodecDesc& desc) : desc_(desc) {}

    std::unique_ptr<tiSoundDecoder> CreateInstance() const override {
        return std::make_unique<Decoder>();
    }
    const char* GetName() const override { return desc_.name; }
    uint32_t GetFormat(tSoundFormat* format) const override {
        return CopySoundFormat(desc_.defaultFormat, format);
    }
    bool ConcealsLoss() const override { return desc_.concealsLoss; }
    uint32_t GetMaxFramesPerPacket() const override { return desc_.maxFramesPerPacket; }

private:
    const tSoundCodecDesc& desc_;
};

template <class Encoder>
class tSoundEncoderClass final : public tiSoundEncoderClass {
public:
    explicit tSoundEncoderClass(const tSoundCodecDesc& desc) : desc_(desc) {}

    std::unique_ptr<tiSoundEncoder> CreateInstance() const override {
        return std::make_unique<Encoder>();
    }
    const char* GetName() const override { return desc_.name; }
    uint32_t GetFormat(tSoundFormat* format) const override {
        return CopySoundFormat(desc_.defaultFormat, format);
    }
    uint32_t GetMaxFramesPerPacket() const override { return desc_.maxFramesPerPacket; }
    uint32_t GetModeCount() const override { return static_cast<uint32_t>(desc_.modes.size()); }
    uint32_t GetModes(std::span<uint32_t> out, uint32_t first) const override {
        return CopySoundList(desc_.modes, out, first);
    }
    bool GetAuxFlag() const override { return desc_.auxFlag; }
    uint32_t GetAuxValue() const override { return desc_.auxValue; }
    uint32_t GetAuxListCount() const override {
        return static_cast<uint32_t>(desc_.auxList.size());
    }
    uint32_t GetAuxList(std::span<uint32_t> out, uint32_t first) const override {
        return CopySoundList(desc_.auxList, out, first);
    }

private:
    const tSoundCodecDesc& desc_;
};
