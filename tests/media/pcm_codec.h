/*
 * Copies 16-bit samples into packets and back, so that the size and content of each packet are
 * known in advance. The outer object holds the settings, and the two class objects inside it
 * create encoders and decoders that refer back to it. An encoder starts with the codec's rate and
 * may change its own copy, while a decoder keeps to the codec's rate. The codec must outlive both
 * the registration of its classes and the instances they made.
 */
#pragma once

#include <algorithm>
#include <cstring>

#include "base/rate_codes.h"
#include "codecs/sound_codec.h"

// A codec that sends the samples as they are, at any rate. A mode other than 0 is the rate code
// that an encoder changes to. What went in can be compared with what comes out.
class PcmCodec {
public:
    static constexpr uint32_t kType = 0x30400;

    // The class objects are initialised before the settings, in the order of declaration. That
    // works because their constructors only store the reference and read nothing through it.
    explicit PcmCodec(uint32_t rateCode, uint32_t maxFrames = 24, bool conceals = false,
                      uint32_t frameMs = 10)
        : encoderClass_(*this),
          decoderClass_(*this),
          rate_(rateCode),
          maxFrames_(maxFrames),
          conceals_(conceals),
          frameMs_(frameMs) {}

    const tiSoundEncoderClass* EncoderClass() const { return &encoderClass_; }
    const tiSoundDecoderClass* DecoderClass() const { return &decoderClass_; }
    uint32_t FrameSamples() const { return FrameSamples(rate_); }

private:
    // At 16000 Hz and 10 ms this gives 16000 * 10 / 1000 = 160 samples.
    uint32_t FrameSamples(uint32_t rate) const { return GetSampleRateHz(rate) * frameMs_ / 1000; }

    // A null format asks for the size. Otherwise the caller must have set cbSize: if it is too
    // small the answer is 0 and nothing is written, else the whole format is reset to its
    // defaults.
    static uint32_t Format(tSoundFormat* format) {
        if (!format) return tSoundFormat::kSize;
        return format->cbSize < tSoundFormat::kSize ? 0 : (*format = {}, tSoundFormat::kSize);
    }

    struct Encoder final : tiSoundEncoder {
        explicit Encoder(const PcmCodec& codec) : codec(codec), rate(codec.rate_) {}
        const tiSoundEncoderClass* GetClass() const override { return codec.EncoderClass(); }
        // Takes whole frames only and leaves the rest of the input unused: 400 samples at 16 kHz
        // hold 2 frames of 160, so at most 640 bytes are written. If they don't fit, nothing is
        // written and the result is 0, never a part.
        uint32_t Encode(std::span<uint8_t> out, std::span<const int16_t> in, uint32_t maxFrames,
                        uint16_t) override {
            const size_t frames = std::min<size_t>(maxFrames, in.size() / codec.FrameSamples(rate));
            const size_t bytes = frames * codec.FrameSamples(rate) * 2;
            if (bytes == 0 || bytes > out.size()) return 0;
            std::memcpy(out.data(), in.data(), bytes);
            return uint32_t(bytes);
        }
        uint32_t GetPcmSize(uint32_t frames) const override {
            return frames * codec.FrameSamples(rate) * 2;
        }
        uint32_t GetMaxCodedSize(uint32_t frames) const override { return GetPcmSize(frames); }
        uint32_t GetRateCode() const override { return rate; }
        uint32_t GetFormat(tSoundFormat* format) const override { return Format(format); }
        // Mode 0 leaves the rate as it is; it does not bring back the rate of the codec.
        bool SetFormat(const tSoundFormat* format) override {
            if ((format->mask & tSoundFormat::kMode) && format->mode != 0) rate = format->mode;
            return true;
        }
        const PcmCodec& codec;
        uint32_t rate;
    };

    struct Decoder final : tiSoundDecoder {
        explicit Decoder(const PcmCodec& codec) : codec(codec) {}
        const tiSoundDecoderClass* GetClass() const override { return codec.DecoderClass(); }
        // A lost packet gives one frame of silence, whatever the input holds. Otherwise an odd
        // last byte is dropped, so 321 bytes give 320. Both are cut to the room in the output, and
        // the result counts bytes, not samples.
        uint32_t Decode(std::span<int16_t> out, std::span<const uint8_t> in, bool lost) override {
            const size_t bytes =
                std::min(lost ? size_t{GetPcmSize(1)} : in.size() & ~size_t{1}, out.size_bytes());
            if (lost)
                std::memset(out.data(), 0, bytes);
            else
                std::memcpy(out.data(), in.data(), bytes);
            return uint32_t(bytes);
        }
        uint32_t GetPcmSize(uint32_t frames) const override {
            return frames * codec.FrameSamples() * 2;
        }
        uint32_t GetDefaultFrameCount() const override { return 2; }
        uint32_t GetRateCode() const override { return codec.rate_; }
        uint32_t GetFormat(tSoundFormat* format) const override { return Format(format); }
        bool SetFormat(const tSoundFormat* format) override { return format != nullptr; }
        const PcmCodec& codec;
    };

    struct EncoderClass_ final : tiSoundEncoderClass {
        explicit EncoderClass_(const PcmCodec& codec) : codec(codec) {}
        std::unique_ptr<tiSoundEncoder> CreateInstance() const override {
            return std::make_unique<Encoder>(codec);
        }
        const char* GetName() const override { return "PCM"; }
        uint32_t GetFormat(tSoundFormat* format) const override { return Format(format); }
        uint32_t GetMaxFramesPerPacket() const override { return codec.maxFrames_; }
        // No modes are listed, although Encoder::SetFormat takes a rate code as one.
        uint32_t GetModeCount() const override { return 0; }
        uint32_t GetModes(std::span<uint32_t>, uint32_t) const override { return 0; }
        const PcmCodec& codec;
    };

    struct DecoderClass_ final : tiSoundDecoderClass {
        explicit DecoderClass_(const PcmCodec& codec) : codec(codec) {}
        std::unique_ptr<tiSoundDecoder> CreateInstance() const override {
            return std::make_unique<Decoder>(codec);
        }
        const char* GetName() const override { return "PCM"; }
        uint32_t GetFormat(tSoundFormat* format) const override { return Format(format); }
        // Only reports the flag. Decode writes silence for a lost packet whether it is set or not.
        bool ConcealsLoss() const override { return codec.conceals_; }
        uint32_t GetMaxFramesPerPacket() const override { return codec.maxFrames_; }
        const PcmCodec& codec;
    };

    EncoderClass_ encoderClass_;
    DecoderClass_ decoderClass_;
    const uint32_t rate_;
    const uint32_t maxFrames_;
    const bool conceals_;
    const uint32_t frameMs_;
};
