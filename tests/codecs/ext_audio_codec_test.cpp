/*
 * Wraps a table of C-style callbacks as encoder and decoder classes and checks what passes between
 * the two sides. A test sets the fields of a fake client, hands it to tExtAudioCodec::Create as
 * the context, and then works through the codec's classes and instances. The callbacks find the
 * client again through that context and note what they were given, so the test can look at both
 * ends. The client has to outlive the codec and its instances, and is therefore declared first in
 * each test.
 */
#include "codecs/ext_audio_codec.h"

#include <gtest/gtest.h>

#include <cstring>
#include <vector>

#include "base/rate_codes.h"

namespace {

// A client's codec that sends samples as they are, in frames of 20 ms at 16 kHz.
struct tL16Client {
    const char* name = "L16";
    // Packet lengths are in ticks of 8 kHz. A frame of 20 ms is 160 of them, so 480 allows three
    // frames in a packet.
    uint32_t longestPacket = 480;
    uint32_t usualPacket = 160;
    uint32_t encoderRate = ZEL_RATE_16000;
    uint32_t decoderRate = ZEL_RATE_16000;
    uint32_t newRate = 0;       // that Decode switches to
    uint32_t extraSamples = 0;  // that Decode claims on top
    uint32_t options = 0x1;
    // Encoders and decoders alive, counted together, and calls of Release. A test that ends with
    // instances above 0 has found a leak.
    int instances = 0, releases = 0;
    // A plain copy of the record, whose pointers may be stale once Decode has returned. Compare
    // them with null, but don't follow them.
    tExtDecodeRec lastDecoded{};
    tExtCodecQuery lastSet{};
    // Holds the samples that Decode hands out by pointer, so they stay valid until the next call.
    std::vector<int16_t> decoded;

    static tL16Client& Of(void* context) { return *static_cast<tL16Client*>(context); }

    static uint32_t GetInfo(void* context, tExtCodecQuery* query) {
        // Static, since the caller reads the rates through a pointer after this function has
        // returned.
        static const uint32_t rates[] = {256000, 128000};
        tL16Client& self = Of(context);
        switch (query->command) {
            case 1:
                query->name = self.name;
                return 0;
            case 2:
                query->flags = 1;
                return 0;
            case 4:
                query->value = 160;
                query->packet_duration = self.longestPacket;
                return 0;
            case 8:
                query->mode = 2;
                query->bit_rates = rates;
                return 0;
        }
        // Nonzero tells the caller that the command isn't known; 0 means success throughout these
        // callbacks.
        return 1;
    }
    // Serves both the descriptor and the encoder's function table, so a codec and its instances
    // get the same answers.
    static uint32_t GetFormatInfo(void* context, tExtCodecQuery* query) {
        tL16Client& self = Of(context);
        switch (query->command) {
            case 4:
                query->value = self.encoderRate;
                return 0;
            case 12:
                query->value = self.decoderRate;
                query->packet_duration = self.usualPacket;
                return 0;
            // 528 is 0x210, the command under which Set receives a new format.
            case 528:
                query->mode = 1;
                query->options = self.options;
                return 0;
        }
        return 1;
    }
    static uint32_t Release(void* context) { return ++Of(context).releases, 0; }
    static uint32_t ReleaseInstance(void* context) { return --Of(context).instances, 0; }
    static uint32_t Set(void* context, const tExtCodecQuery* query) {
        return Of(context).lastSet = *query, 0;
    }
    static uint32_t Encode(void*, tExtEncodeRec* record) {
        // The output is the input buffer itself, so it lasts only as long as the caller's samples.
        // Lengths go in as samples and come out as bytes: 320 become 640.
        record->output = reinterpret_cast<const uint8_t*>(record->input);
        record->output_length = record->input_length * 2;
        return 0;
    }
    static uint32_t Decode(void* context, tExtDecodeRec* record) {
        tL16Client& self = Of(context);
        self.lastDecoded = *record;
        // Here the lengths go the other way, from bytes in to samples out: 640 bytes give 320
        // samples. Without input, which means a lost packet, a frame of 320 zeros is made. The
        // extra samples really exist, so a caller that trusted the claim would read zeros and not
        // foreign memory.
        self.decoded.assign(record->input ? record->input_length / 2 + self.extraSamples : 320, 0);
        if (record->input) std::memcpy(self.decoded.data(), record->input, record->input_length);
        record->output = self.decoded.data();
        record->output_length = static_cast<uint32_t>(self.decoded.size());
        // Left alone when newRate is 0, so the rate that the caller put into the record stands.
        if (self.newRate) record->rate = self.newRate;
        return 0;
    }
    static uint32_t CreateDecoder(void* context, const tExtAudioDecoderFns** functions,
                                  void** instance) {
        static const tExtAudioDecoderFns table = {ReleaseInstance, nullptr, Decode};
        *functions = &table;
        *instance = context;
        // The instance is the client itself, so encoder and decoder share its fields, and the
        // count is what tells how many were made.
        return ++Of(context).instances, 0;
    }
    static uint32_t CreateEncoder(void* context, const tExtAudioEncoderFns** functions,
                                  void** instance) {
        static const tExtAudioEncoderFns table = {ReleaseInstance, nullptr, GetFormatInfo, Set,
                                                  Encode};
        *functions = &table;
        *instance = context;
        return ++Of(context).instances, 0;
    }
};

const tExtAudioCodecDesc kL16 = {tL16Client::Release, tL16Client::CreateEncoder,
                                 tL16Client::CreateDecoder, tL16Client::GetInfo,
                                 tL16Client::GetFormatInfo};

// A registry that is just a codec list, with a switch to make it fail.
template <class Class>
struct tRegistry final : tiCodecRegistry<Class> {
    tCodecList<Class> list;
    bool refuse = false;

    const tCodecList<Class>& GetCodecList() const override { return list; }
    bool RegisterCodec(const Class* codecClass, uint32_t codecType) override {
        // A refusal leaves the list untouched, since Register is then not reached.
        return !refuse && list.Register(codecType, codecClass);
    }
    bool UnregisterCodec(uint32_t codecType) override { return list.Unregister(codecType); }
};

}  // namespace

TEST(ExtAudioCodec, RefusesIncompleteDescriptors) {
    tL16Client client;
    // The plus turns each lambda into a function pointer. Without it the three would have
    // different types and couldn't stand in one list.
    for (auto breakIt : {+[](tExtAudioCodecDesc& d) { d.GetInfo = nullptr; },
                         +[](tExtAudioCodecDesc& d) { d.GetFormatInfo = nullptr; },
                         +[](tExtAudioCodecDesc& d) {
                             d.CreateDecoder = nullptr;
                             d.CreateEncoder = nullptr;
                         }}) {
        // A fresh copy for each round, so that only one thing is wrong at a time.
        tExtAudioCodecDesc desc = kL16;
        breakIt(desc);
        EXPECT_EQ(tExtAudioCodec::Create(&desc, &client), nullptr);
    }
    // The descriptor is complete again here; the empty name alone is the reason to refuse.
    client.name = "";
    EXPECT_EQ(tExtAudioCodec::Create(&kL16, &client), nullptr);
}

TEST(ExtAudioCodec, RegistersBothSidesUnderTheNextFreeType) {
    tL16Client client;
    tRegistry<tiSoundDecoderClass> decoder;
    tRegistry<tiSoundEncoderClass> encoder;
    const auto first = tExtAudioCodec::Create(&kL16, &client),
               second = tExtAudioCodec::Create(&kL16, &client);
    // Register starts its search after this number and writes back the one it took, without the
    // upper part of the type: 0x30401 leaves 0x401.
    uint32_t last = 0xFFFF;
    ASSERT_TRUE(first->Register(last, &decoder, &encoder));
    EXPECT_EQ(first->GetCodecType(), 0x30400u);
    last = 0xFFFF;  // 0x30400 is taken now
    ASSERT_TRUE(second->Register(last, &decoder, &encoder));
    EXPECT_EQ(second->GetCodecType(), 0x30401u);
    EXPECT_EQ(last, 0x401u);
    EXPECT_STREQ(encoder.list.GetName(0x30401), "L16");

    second->Unregister(&decoder, &encoder);
    // The search would now reach 0x30402. As the decoder's side refuses, the encoder's side must
    // not stay registered under it either.
    decoder.refuse = true;
    EXPECT_FALSE(second->Register(last, &decoder, &encoder));
    EXPECT_EQ(encoder.list.Find(0x30402), nullptr);
}

TEST(ExtAudioCodec, CarriesSoundAndClipsWhatTheClientClaims) {
    tL16Client client;
    const auto codec = tExtAudioCodec::Create(&kL16, &client);
    EXPECT_EQ(codec->GetDecoderClass()->GetMaxFramesPerPacket(), 3u);
    {
        const auto encoder = codec->GetEncoderClass()->CreateInstance();
        const auto decoder = codec->GetDecoderClass()->CreateInstance();
        // Three frames of 320 samples with 2 bytes each.
        EXPECT_EQ(decoder->GetPcmSize(3), 1920u);
        std::vector<int16_t> in(320, 1234), out(320);
        std::vector<uint8_t> coded(encoder->GetMaxCodedSize(1));
        ASSERT_EQ(encoder->Encode(coded, in, 1, 0), 640u);
        // One byte short of the frame's 640, so nothing is written instead of part of a frame.
        EXPECT_EQ(encoder->Encode(std::span(coded).first(639), in, 1, 0), 0u);
        ASSERT_EQ(decoder->Decode(out, coded, false), 640u);
        EXPECT_EQ(out, in);

        // The client now claims 100320 samples for a frame of 320. The result has to stay at the
        // 640 bytes that the caller has room for.
        client.extraSamples = 100000;
        client.newRate = ZEL_RATE_8000;
        EXPECT_EQ(decoder->Decode(out, coded, false), 640u);
        EXPECT_EQ(decoder->GetRateCode(), uint32_t{ZEL_RATE_8000});

        // Marked as lost, the packet must not reach the client although its bytes are passed in.
        EXPECT_EQ(decoder->Decode(out, coded, true), 640u);
        EXPECT_EQ(client.lastDecoded.input, nullptr);
        EXPECT_EQ(client.lastDecoded.input_length, 0u);
        EXPECT_EQ(client.instances, 2);
    }
    // Both instances went out of scope above, and each gave its own back.
    EXPECT_EQ(client.instances, 0);
}

TEST(ExtAudioCodec, GivesAnInstanceBackThatLacksARate) {
    tL16Client client;
    client.decoderRate = 0;
    const auto codec = tExtAudioCodec::Create(&kL16, &client);
    EXPECT_EQ(codec->GetDecoderClass()->CreateInstance(), nullptr);
    EXPECT_EQ(client.instances, 0);
}

TEST(ExtAudioCodec, SwapsTheFirstTwoOptionsAndKeepsThoseThatArentMeant) {
    tL16Client client;
    client.options = 0x6;
    const auto codec = tExtAudioCodec::Create(&kL16, &client);
    const auto encoder = codec->GetEncoderClass()->CreateInstance();
    // Only option 2 is meant. The client's 0x6 reads as 0x5 once its lowest two bits are swapped;
    // adding option 2 makes 0x7, which stays 0x7 when swapped back for the client.
    const tSoundFormat request{.mask = 3, .mode = 1, .optionMask = 2, .options = 3};
    client.encoderRate = 0;  // it says so only when it was made
    ASSERT_TRUE(encoder->SetFormat(&request));
    EXPECT_EQ(encoder->GetRateCode(), uint32_t{ZEL_RATE_16000});
    EXPECT_EQ(client.lastSet.command, 0x210u);
    EXPECT_EQ(client.lastSet.mode, 1u);
    EXPECT_EQ(client.lastSet.options, 7u);

    tSoundFormat format{.mask = 3};
    EXPECT_EQ(encoder->GetFormat(&format), 20u);
    EXPECT_EQ(format.mode, 1u);
    // 5 and not 7, because the format is asked of the client again, and this one goes on reporting
    // 0x6.
    EXPECT_EQ(format.options, 5u);
    EXPECT_EQ(format.optionMask, 7u);
}

TEST(ExtAudioCodec, TellsTheClientWhenAChannelGoesButNotAfterUnregistering) {
    tL16Client client;
    // The second argument decides whether the client's Release is called.
    tExtAudioCodec::Delete(tExtAudioCodec::Create(&kL16, &client), false);
    EXPECT_EQ(client.releases, 0);
    tExtAudioCodec::Delete(tExtAudioCodec::Create(&kL16, &client), true);
    EXPECT_EQ(client.releases, 1);
}
