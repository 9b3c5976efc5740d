#pragma once

#include <cstdint>
#include <memory>
#include <span>

// Every speech codec, built in or brought by a client, is reached through the interfaces below: a
// stateless class object for each side describes the codec and makes instances; an instance codes
// or decodes one stream and belongs to one thread at a time.
//
// PCM is 16-bit mono. Sizes are in bytes, rates are the sample-rate codes of base/rate_codes.h.

class tiZantRateControl;
class tiZantRecovery;

struct tSoundFormat {
    static constexpr uint32_t kSize = 20;
    static constexpr uint32_t kMode = 1;  // bits of `mask`
    static constexpr uint32_t kOptions = 2;

    uint32_t cbSize = kSize;
    uint32_t mask = 0;        // what a request concerns
    uint32_t mode = 0;        // index into the codec's list of modes
    uint32_t optionMask = 0;  // the options that are meant (request) or allowed (answer)
    uint32_t options = 0;
};
static_assert(sizeof(tSoundFormat) == tSoundFormat::kSize);

// What an option bit means is the codec's matter; these are the built-in ones.
constexpr uint32_t kG729OptionVad = 0x1;
constexpr uint32_t kZantOptionDtx = 0x2;
constexpr uint32_t kZantOptionRedundancy = 0x8;

class tiSoundDecoderClass;
class tiSoundEncoderClass;

class tiSoundDecoder {
public:
    virtual ~tiSoundDecoder() = default;

    virtual const tiSoundDecoderClass* GetClass() const = 0;

    // Decodes one packet into whole frames, and returns the bytes of PCM written: never more than
    // `out` holds, 0 when the packet is of no use. With `lost` set, `in` is ignored and the decoder
    // fills in for one lost packet.
    virtual uint32_t Decode(std::span<int16_t> out, std::span<const uint8_t> in, bool lost) = 0;

    virtual void Reset() {}

    // Whether the last packet began a pause in which the sender sends nothing. Decode with `lost`
    // set then makes the noise of the pause.
    virtual bool IsPausing() const { return false; }

    virtual uint32_t GetPcmSize(uint32_t frames) const = 0;
    // Frames in a packet of the codec's usual length.
    virtual uint32_t GetDefaultFrameCount() const = 0;
    virtual uint32_t GetRateCode() const = 0;

    // GetFormat answers 20 for a null record (the size it needs) and 0 when cbSize is smaller.
    virtual uint32_t GetFormat(tSoundFormat* format) const = 0;
    virtual bool SetFormat(const tSoundFormat* format) = 0;

    // Rebuilds lost frames from later packets; null where the codec can't.
    virtual tiZantRecovery* GetExtension() { return nullptr; }
};

class tiSoundEncoder {
public:
    virtual ~tiSoundEncoder() = default;

    virtual const tiSoundEncoderClass* GetClass() const = 0;

    // Codes at most `maxFrames` whole frames of `in` into one packet and returns its size: never
    // more than `out` holds, 0 on failure. An `out` of GetMaxCodedSize bytes is always enough.
    // `active` is the caller's voice detection: non-zero for speech.
    virtual uint32_t Encode(std::span<uint8_t> out, std::span<const int16_t> in, uint32_t maxFrames,
                            uint16_t active) = 0;

    virtual void Reset() {}

    virtual uint32_t GetPcmSize(uint32_t frames) const = 0;
    virtual uint32_t GetMaxCodedSize(uint32_t frames) const = 0;
    virtual uint32_t GetRateCode() const = 0;

    virtual uint32_t GetFormat(tSoundFormat* format) const = 0;
    virtual bool SetFormat(const tSoundFormat* format) = 0;

    virtual bool CanCopyState() const { return false; }
    // `source` must be an instance of the same class.
    virtual bool CopyStateFrom(const tiSoundEncoder* source) {
        (void)source;
        return false;
    }

    // Picks mode and redundancy for a bit rate and a loss; null where the codec can't.
    virtual tiZantRateControl* GetExtension() { return nullptr; }
};

class tiSoundDecoderClass {
public:
    virtual ~tiSoundDecoderClass() = default;

    // Null when the instance can't be made.
    virtual std::unique_ptr<tiSoundDecoder> CreateInstance() const = 0;
    virtual const char* GetName() const = 0;
    virtual uint32_t GetFormat(tSoundFormat* format) const = 0;
    // Whether Decode with `lost` set makes up sound itself.
    virtual bool ConcealsLoss() const = 0;
    virtual uint32_t GetMaxFramesPerPacket() const = 0;
};

class tiSoundEncoderClass {
public:
    virtual ~tiSoundEncoderClass() = default;

    virtual std::unique_ptr<tiSoundEncoder> CreateInstance() const = 0;
    virtual const char* GetName() const = 0;
    virtual uint32_t GetFormat(tSoundFormat* format) const = 0;
    virtual uint32_t GetMaxFramesPerPacket() const = 0;

    virtual uint32_t GetModeCount() const = 0;
    // Bit rates from mode `first` on; returns how many were written, or how many there are when
    // `out` is empty.
    virtual uint32_t GetModes(std::span<uint32_t> out, uint32_t first) const = 0;

    // Whether the encoder has rate control, the highest loss percentage it tells apart, and the
    // bit rate that each of its redundancy configurations adds (read like GetModes).
    virtual bool GetAuxFlag() const { return false; }
    virtual uint32_t GetAuxValue() const { return 0; }
    virtual uint32_t GetAuxListCount() const { return 0; }
    virtual uint32_t GetAuxList(std::span<uint32_t> out, uint32_t first) const {
        (void)out;
        (void)first;
        return 0;
    }
};
