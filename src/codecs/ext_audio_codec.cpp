/*
 * Turns the table of functions that a client hands over into the decoder and encoder classes that
 * the channel's codec registries expect. Create checks the table and asks the codec's name, the
 * constructor makes a class object for each side the client offers, and Register files them under
 * one free codec type. A class object then creates instances, each of which owns a client
 * instance, passes audio through small records and copies the result out of the client's buffer.
 * Instances refer to their class object and class objects use the client's table, so they have to
 * go in that order: instances, then the codec, then the table.
 */
#include "codecs/ext_audio_codec.h"

#include <algorithm>

#include "base/codec_types.h"
#include "base/owed_calls.h"
#include "base/rate_codes.h"
#include "codecs/codec_options.h"
#include "codecs/sound_codec_base.h"

namespace {

// Questions, and the flags of the last.
constexpr uint32_t kAskName = 1;
constexpr uint32_t kAskFlags = 2;
constexpr uint32_t kAskDuration = 4;
constexpr uint32_t kAskModes = 8;
// These two go to GetFormatInfo, or to an encoder's Query, while the questions above go to
// GetInfo. So 4 can mean the duration there and the encoder's rate here without a clash.
constexpr uint32_t kAskEncoderRate = 4;
constexpr uint32_t kAskDecoderRate = 12;
// The sum of the two flags below. The client answers in the same field, so one that leaves
// `command` untouched reports both mode and options.
constexpr uint32_t kAskFormat = 0x210;
constexpr uint32_t kHasMode = 0x10;
constexpr uint32_t kHasOptions = 0x200;

constexpr uint32_t kConcealsLoss = 1;

tExtCodecQuery Question(uint32_t command) {
    // All other fields start at zero, so an answer that the client doesn't fill in reads as 0 or
    // null, which the callers test for.
    tExtCodecQuery query{};
    query.command = command;
    return query;
}

// Every call of the client's functions goes through here: the engine's locks are held around them.
template <class Function, class... Arguments>
uint32_t CallClient(Function* function, Arguments... arguments) {
    // Lives until the function has returned, so that the whole call runs inside the scope.
    const tClientCallScope scope(ClientCall::Data);
    return function(arguments...);
}

// One client: its descriptor and context.
struct tClient {
    const tExtAudioCodecDesc* desc;
    void* context;
    const char* name;

    bool AskInfo(tExtCodecQuery& query) const {
        return CallClient(desc->GetInfo, context, &query) == 0;
    }
    bool AskFormat(tExtCodecQuery& query) const {
        return CallClient(desc->GetFormatInfo, context, &query) == 0;
    }

    uint32_t FrameDuration() const {
        tExtCodecQuery query = Question(kAskDuration);
        return AskInfo(query) ? query.value : 0;
    }

    // How many frames fit in the client's packet: a packet of 240 with frames of 80 gives 3. Never
    // below 1, also when the client doesn't answer or gives a frame duration of 0, which would
    // otherwise be a divisor.
    uint32_t MaxFramesPerPacket() const {
        tExtCodecQuery query = Question(kAskDuration);
        if (!AskInfo(query) || query.value == 0) return 1;
        return std::max(query.packet_duration / query.value, 1u);
    }
};

// `ask` puts the question to the codec or to one of its encoders.
template <class Ask>
uint32_t GetClientFormat(tSoundFormat* format, Ask ask) {
    // Without a record the caller only learns how large it must be. One that is too small is left
    // untouched and gets 0.
    if (!format) return tSoundFormat::kSize;
    if (format->cbSize < tSoundFormat::kSize) return 0;
    // From here on the mask holds what is both wanted and known. Each part that the client can't
    // tell is taken out again below, so the caller must look at the mask and not just at the
    // returned size.
    format->mask &= tSoundFormat::kMode | tSoundFormat::kOptions;
    if (format->mask == 0) return tSoundFormat::kSize;

    tExtCodecQuery query = Question(kAskFormat);
    query.option_mask = kCodecOptions;
    if (!ask(query)) {
        format->mask = 0;
        return 0;
    }
    if (format->mask & tSoundFormat::kMode) {
        if (query.command & kHasMode)
            format->mode = query.mode;
        else
            format->mask &= ~tSoundFormat::kMode;
    }
    if (format->mask & tSoundFormat::kOptions) {
        // The flag counts in either field. It can't leak into the result, because the swap keeps
        // only bits 0 to 2: 0x201 from the client becomes 0x2.
        if ((query.command | query.options) & kHasOptions) {
            format->optionMask = kCodecOptions;
            format->options = SwapCodecOptions(query.options);
        } else {
            format->mask &= ~tSoundFormat::kOptions;
            format->optionMask = format->options = 0;
        }
    }
    return tSoundFormat::kSize;
}

// Bytes of 16-bit PCM. The duration counts samples at 8 kHz and the rate is in tenths of a hertz,
// hence 80000: at 16 kHz, 2 frames of 80 give 160000 * 80 * 2 / 80000 = 320 samples, or 640 bytes.
// Doubling after the division keeps the size a whole number of samples, and 64 bits keep the
// product from overflowing.
uint32_t PcmSize(uint32_t rateCode, uint32_t frameDuration, uint32_t frames) {
    return static_cast<uint32_t>(uint64_t{GetSampleRateX10(rateCode)} * frameDuration * frames /
                                 80000 * 2);
}

// Init accepts any rate code but 0, so one that the rate table doesn't know is kept as it came and
// shown to the outside as 0. PcmSize gives 0 for it too.
uint32_t ValidRate(uint32_t rateCode) {
    return GetSampleRateX10(rateCode) ? rateCode : 0;
}

// The functions of an instance, and its release.
template <class Functions>
class tInstance {
public:
    tInstance(const Functions* functions, void* instance)
        : functions_(functions), instance_(instance) {}
    // Owns the client's instance. A copy would release it a second time.
    tInstance(const tInstance&) = delete;
    tInstance& operator=(const tInstance&) = delete;
    ~tInstance() {
        if (functions_->Release) CallClient(functions_->Release, instance_);
    }

    void Reset() {
        // Reset and Release are optional and are tested at each use. The functions that go through
        // Call are not, since CreateInstanceOf turns away a table that lacks them.
        if (functions_->Reset) CallClient(functions_->Reset, instance_);
    }
    template <class Record>
    bool Call(uint32_t (*Functions::*function)(void*, Record*), Record& record) const {
        return CallClient(functions_->*function, instance_, &record) == 0;
    }

private:
    const Functions* const functions_;
    void* const instance_;
};

class tExtSoundDecoder final : public tiSoundDecoder {
public:
    tExtSoundDecoder(const tiSoundDecoderClass& decoderClass, const tExtAudioDecoderFns* functions,
                     void* instance)
        : class_(decoderClass), client_(functions, instance) {}

    // Must succeed before the decoder is used: the sizes depend on the frame duration, which is
    // read once and then stays. The rate is only a first value, which Decode replaces.
    bool Init(const tClient& client) {
        tExtCodecQuery query = Question(kAskDecoderRate);
        frameDuration_ = client.FrameDuration();
        if (frameDuration_ == 0 || !client.AskFormat(query) || query.value == 0 ||
            query.packet_duration == 0)
            return false;
        rateCode_ = query.value;
        // A packet of 160 with frames of 80 makes 2 frames by default; a packet shorter than a
        // frame still counts as 1.
        defaultFrames_ = std::max(query.packet_duration / frameDuration_, 1u);
        return true;
    }

    const tiSoundDecoderClass* GetClass() const override { return &class_; }

    uint32_t Decode(std::span<int16_t> out, std::span<const uint8_t> in, bool lost) override {
        tExtDecodeRec record{};
        // For a lost packet the input stays null with length 0, which is how the client learns
        // that it has to fill the gap.
        if (!lost) {
            record.input = in.data();
            record.input_length = static_cast<uint32_t>(in.size());
        }
        record.rate = rateCode_;
        if (!client_.Call(&tExtAudioDecoderFns::Decode, record) || !record.output ||
            record.output_length == 0)
            return 0;
        // The client's length is in samples. What doesn't fit in `out` is cut off, and the return
        // value is in bytes: 160 samples give 320.
        const size_t count = std::min<size_t>(record.output_length, out.size());
        std::copy_n(record.output, count, out.begin());
        // The client may change the rate with a packet. The new one is kept for the next call and
        // for GetPcmSize, but only after a successful decode.
        rateCode_ = record.rate;
        return static_cast<uint32_t>(count * sizeof(int16_t));
    }

    void Reset() override { client_.Reset(); }
    uint32_t GetPcmSize(uint32_t frames) const override {
        return PcmSize(rateCode_, frameDuration_, frames);
    }
    uint32_t GetDefaultFrameCount() const override { return defaultFrames_; }
    uint32_t GetRateCode() const override { return ValidRate(rateCode_); }

    // A client's decoder knows its format from the packets.
    uint32_t GetFormat(tSoundFormat* format) const override {
        if (!format) return tSoundFormat::kSize;
        if (format->cbSize < tSoundFormat::kSize) return 0;
        format->mask = 0;
        return tSoundFormat::kSize;
    }
    bool SetFormat(const tSoundFormat* format) override {
        return format && format->cbSize >= tSoundFormat::kSize;
    }

private:
    const tiSoundDecoderClass& class_;
    tInstance<tExtAudioDecoderFns> client_;
    uint32_t rateCode_ = 0;
    uint32_t frameDuration_ = 0;
    uint32_t defaultFrames_ = 1;
};

class tExtSoundEncoder final : public tiSoundEncoder {
public:
    tExtSoundEncoder(const tiSoundEncoderClass& encoderClass, const tExtAudioEncoderFns* functions,
                     void* instance)
        : class_(encoderClass), client_(functions, instance) {}

    bool Init(const tClient& client) {
        tExtCodecQuery query = Question(kAskEncoderRate);
        frameDuration_ = client.FrameDuration();
        if (frameDuration_ == 0 || !client.AskFormat(query) || query.value == 0) return false;
        rateCode_ = query.value;
        return true;
    }

    const tiSoundEncoderClass* GetClass() const override { return &class_; }

    // The client codes all that it gets.
    uint32_t Encode(std::span<uint8_t> out, std::span<const int16_t> in, uint32_t,
                    uint16_t) override {
        tExtEncodeRec record{};
        record.input = in.data();
        // Counts samples, whereas the output length below counts bytes.
        record.input_length = static_cast<uint32_t>(in.size());
        if (!client_.Call(&tExtAudioEncoderFns::Encode, record) || !record.output) return 0;
        // Half a packet would be of no use to the other side.
        if (record.output_length > out.size()) return 0;
        std::copy_n(record.output, record.output_length, out.begin());
        return record.output_length;
    }

    void Reset() override { client_.Reset(); }
    uint32_t GetPcmSize(uint32_t frames) const override {
        return PcmSize(rateCode_, frameDuration_, frames);
    }
    uint32_t GetMaxCodedSize(uint32_t frames) const override { return GetPcmSize(frames); }
    uint32_t GetRateCode() const override { return ValidRate(rateCode_); }

    uint32_t GetFormat(tSoundFormat* format) const override {
        // Asks this instance and not the codec as a whole, so that the answer can follow what
        // SetFormat changed.
        return GetClientFormat(format, [this](tExtCodecQuery& query) { return Ask(query); });
    }

    bool SetFormat(const tSoundFormat* format) override {
        if (!format || format->cbSize < tSoundFormat::kSize) return false;
        tExtCodecQuery query{};
        if (format->mask & tSoundFormat::kMode) {
            query.command |= kHasMode;
            query.mode = format->mode;
        }
        if (format->mask & tSoundFormat::kOptions) {
            // Options outside the caller's option mask must keep their present value, so that is
            // fetched first.
            tSoundFormat now{.mask = tSoundFormat::kOptions};
            GetFormat(&now);
            query.command |= kHasOptions;
            // Merged in our bit order and only then swapped. With options 0x1 under mask 0x1 and
            // 0x4 set now, the merge gives 0x5 and the client gets 0x6. The swap also drops bit 3,
            // which isn't the codec's.
            query.options = SwapCodecOptions((format->options & format->optionMask) |
                                             (now.options & ~format->optionMask));
            query.option_mask = kCodecOptions;
        }
        // Set takes a pointer to a const record, and Call deduces the record type from both
        // arguments, so they have to agree on const.
        const tExtCodecQuery& request = query;
        if (query.command == 0 || !client_.Call(&tExtAudioEncoderFns::Set, request)) return false;

        // The new format may have another rate.
        tExtCodecQuery rate = Question(kAskEncoderRate);
        // The format is already set by now, so a missing or unknown rate doesn't make the call
        // fail; the old rate stays.
        if (Ask(rate) && ValidRate(rate.value)) rateCode_ = rate.value;
        return true;
    }

private:
    bool Ask(tExtCodecQuery& query) const {
        return client_.Call(&tExtAudioEncoderFns::Query, query);
    }

    const tiSoundEncoderClass& class_;
    tInstance<tExtAudioEncoderFns> client_;
    uint32_t rateCode_ = 0;
    uint32_t frameDuration_ = 0;
};

// Makes an instance from what the client hands out, or gives that back.
template <class Instance, class Class, class Functions>
std::unique_ptr<Instance> CreateInstanceOf(const Class& codecClass, const tClient& client,
                                           uint32_t (*create)(void*, const Functions**, void**),
                                           bool (*isComplete)(const Functions&)) {
    const Functions* functions = nullptr;
    void* instance = nullptr;
    // `create` isn't null: the codec makes a class object only for a side whose create function is
    // there. When the call fails there is nothing to give back.
    if (CallClient(create, client.context, &functions, &instance) != 0 || !functions)
        return nullptr;
    if (!isComplete(*functions)) {
        // No object owns the instance yet, so it is released by hand. From the next step on the
        // destructor of tInstance does it, also when Init fails.
        if (functions->Release) CallClient(functions->Release, instance);
        return nullptr;
    }
    auto result = std::make_unique<Instance>(codecClass, functions, instance);
    return result->Init(client) ? std::move(result) : nullptr;
}

class tExtSoundDecoderClass final : public tiSoundDecoderClass {
public:
    explicit tExtSoundDecoderClass(const tClient& client) : client_(client) {}

    std::unique_ptr<tiSoundDecoder> CreateInstance() const override {
        return CreateInstanceOf<tExtSoundDecoder, tiSoundDecoderClass, tExtAudioDecoderFns>(
            *this, client_, client_.desc->CreateDecoder,
            [](const tExtAudioDecoderFns& functions) { return functions.Decode != nullptr; });
    }
    const char* GetName() const override { return client_.name; }
    uint32_t GetFormat(tSoundFormat* format) const override {
        return GetClientFormat(format,
                               [this](tExtCodecQuery& query) { return client_.AskFormat(query); });
    }
    // Asked anew at each call; a client that doesn't answer counts as one that can't.
    bool ConcealsLoss() const override {
        tExtCodecQuery query = Question(kAskFlags);
        return client_.AskInfo(query) && (query.flags & kConcealsLoss);
    }
    uint32_t GetMaxFramesPerPacket() const override { return client_.MaxFramesPerPacket(); }

private:
    const tClient client_;
};

class tExtSoundEncoderClass final : public tiSoundEncoderClass {
public:
    explicit tExtSoundEncoderClass(const tClient& client) : client_(client) {}

    std::unique_ptr<tiSoundEncoder> CreateInstance() const override {
        return CreateInstanceOf<tExtSoundEncoder, tiSoundEncoderClass, tExtAudioEncoderFns>(
            *this, client_, client_.desc->CreateEncoder, [](const tExtAudioEncoderFns& functions) {
                return functions.Query && functions.Set && functions.Encode;
            });
    }
    const char* GetName() const override { return client_.name; }
    uint32_t GetFormat(tSoundFormat* format) const override {
        return GetClientFormat(format,
                               [this](tExtCodecQuery& query) { return client_.AskFormat(query); });
    }
    uint32_t GetMaxFramesPerPacket() const override { return client_.MaxFramesPerPacket(); }
    uint32_t GetModeCount() const override { return static_cast<uint32_t>(Modes().size()); }
    uint32_t GetModes(std::span<uint32_t> out, uint32_t first) const override {
        return CopySoundList(Modes(), out, first);
    }

private:
    std::span<const uint32_t> Modes() const {
        tExtCodecQuery query = Question(kAskModes);
        if (!client_.AskInfo(query) || !query.bit_rates) return {};
        // The answer carries the number of entries in `mode`. The span points into the client's
        // own list, so it is used at once and not stored.
        return {query.bit_rates, query.mode};
    }

    const tClient client_;
};

}  // namespace

std::unique_ptr<tExtAudioCodec> tExtAudioCodec::Create(const tExtAudioCodecDesc* desc,
                                                       void* context) {
    if (!desc || !desc->GetInfo || !desc->GetFormatInfo) return nullptr;
    if (!desc->CreateEncoder && !desc->CreateDecoder) return nullptr;
    tExtCodecQuery query = Question(kAskName);
    if (CallClient(desc->GetInfo, context, &query) != 0 || !query.name || !*query.name)
        return nullptr;
    // The name is kept as a pointer and not copied, so the client's string must live as long as
    // the codec.
    return std::unique_ptr<tExtAudioCodec>(new tExtAudioCodec(desc, context, query.name));
}

tExtAudioCodec::tExtAudioCodec(const tExtAudioCodecDesc* desc, void* context, const char* name)
    : desc_(desc), context_(context), name_(name) {
    const tClient client{desc, context, name};
    if (desc->CreateDecoder) decoderClass_ = std::make_unique<tExtSoundDecoderClass>(client);
    if (desc->CreateEncoder) encoderClass_ = std::make_unique<tExtSoundEncoderClass>(client);
}

tExtAudioCodec::~tExtAudioCodec() = default;

void tExtAudioCodec::Delete(std::unique_ptr<tExtAudioCodec> codec, bool callRelease) {
    if (!codec) return;
    // Copied out first, because the codec is destroyed before the client hears of it. By the time
    // Release runs, the class objects that use the context are gone.
    const tExtAudioCodecDesc* desc = codec->desc_;
    void* context = codec->context_;
    codec.reset();
    if (callRelease && desc->Release) CallClient(desc->Release, context);
}

bool tExtAudioCodec::Register(uint32_t& lastNumber, tiDecoderCodecRegistry* decoder,
                              tiEncoderCodecRegistry* encoder) {
    // A side that the client lacks is treated as if its registry had not been given, which spares
    // the rest of the method that distinction.
    if (!decoderClass_) decoder = nullptr;
    if (!encoderClass_) encoder = nullptr;
    if (!decoder && !encoder) return false;

    uint32_t codecType = lastNumber;
    const auto isTaken = [&] {
        return (decoder && decoder->GetCodecList().Find(codecType)) ||
               (encoder && encoder->GetCodecList().Find(codecType));
    };
    int tries = 0;
    do {
        // The numbers wrap at 16 bits, so without this limit the search would never end once all
        // are taken.
        if (++tries > 0xFFFF) return false;
        // Steps the low 16 bits, puts them in the range from 0x30000 and lifts the result to
        // CT_USER if it is lower. After 0xFFFF the low part starts again at 0.
        codecType = std::max<uint32_t>(((codecType + 1) & 0xFFFF) | 0x30000, CT_USER);
    } while (isTaken());
    // Stored before registering, so a number whose registration fails is not the first one tried
    // next time.
    lastNumber = codecType & 0xFFFF;

    if (encoder && !encoder->RegisterCodec(encoderClass_.get(), codecType)) return false;
    if (decoder && !decoder->RegisterCodec(decoderClass_.get(), codecType)) {
        // Both sides or neither: the encoder is taken back when the decoder fails, and codecType_
        // stays as it was.
        if (encoder) encoder->UnregisterCodec(codecType);
        return false;
    }
    codecType_ = codecType;
    return true;
}

// Needs the registries that were given to Register, and must come before the codec is deleted, as
// they were handed plain pointers to its class objects.
void tExtAudioCodec::Unregister(tiDecoderCodecRegistry* decoder, tiEncoderCodecRegistry* encoder) {
    if (decoder && decoderClass_) decoder->UnregisterCodec(codecType_);
    if (encoder && encoderClass_) encoder->UnregisterCodec(codecType_);
    codecType_ = 0;
}
