#pragma once

#include <cstring>
#include <vector>

#include "zelaudiolib.h"

// A client's own codec in its simplest form: the samples as they are, 20 ms at 16 kHz.
namespace l16 {

inline uint32_t Nothing(void*) {
    return 0;
}

inline uint32_t GetInfo(void*, tExtCodecQuery* query) {
    static const uint32_t rate = 256000;
    switch (query->command) {
        case 1:
            query->name = "L16";
            return 0;
        case 2:
            query->flags = 0;
            return 0;
        case 4:
            query->value = 160;
            query->packet_duration = 480;
            return 0;
        case 8:
            query->mode = 1;
            query->bit_rates = &rate;
            return 0;
    }
    return 1;
}

inline uint32_t GetFormatInfo(void*, tExtCodecQuery* query) {
    switch (query->command) {
        case 4:
            query->value = ZEL_RATE_16000;
            return 0;
        case 12:
            query->value = ZEL_RATE_16000;
            query->packet_duration = 160;
            return 0;
    }
    return 1;
}

inline uint32_t Decode(void* instance, tExtDecodeRec* record) {
    auto& samples = *static_cast<std::vector<int16_t>*>(instance);
    samples.assign(record->input ? record->input_length / 2 : 320, 0);
    if (record->input) std::memcpy(samples.data(), record->input, samples.size() * 2);
    record->output = samples.data();
    record->output_length = static_cast<uint32_t>(samples.size());
    return 0;
}

inline uint32_t ReleaseDecoder(void* instance) {
    delete static_cast<std::vector<int16_t>*>(instance);
    return 0;
}

inline uint32_t Encode(void*, tExtEncodeRec* record) {
    record->output = reinterpret_cast<const uint8_t*>(record->input);
    record->output_length = record->input_length * 2;
    return 0;
}

inline uint32_t CreateEncoder(void*, const tExtAudioEncoderFns** functions, void** instance) {
    static const tExtAudioEncoderFns table = {
        nullptr, nullptr, [](void*, tExtCodecQuery* q) { return GetFormatInfo(nullptr, q); },
        [](void*, const tExtCodecQuery*) { return 0u; }, Encode};
    static int token;
    *functions = &table;
    *instance = &token;
    return 0;
}

inline uint32_t CreateDecoder(void*, const tExtAudioDecoderFns** functions, void** instance) {
    static const tExtAudioDecoderFns table = {ReleaseDecoder, nullptr, Decode};
    *functions = &table;
    *instance = new std::vector<int16_t>;
    return 0;
}

inline constexpr tExtAudioCodecDesc kCodec = {Nothing, CreateEncoder, CreateDecoder, GetInfo,
                                              GetFormatInfo};

}  // namespace l16
