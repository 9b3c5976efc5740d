#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "codecs/g729/filters.h"
#include "codecs/g729/tables.h"
#include "codecs/zant/zant_enc_state.h"
#include "codecs/zant/zant_kernels.h"

// Speech as a codec would give it back if it coded without loss: whole frames, and through its
// high-passes, which turn phases. That is no error.

inline std::vector<int16_t> ZantReference(std::vector<int16_t> speech) {
    speech.resize(speech.size() / kZantFrame * kZantFrame);
    tZantPreProcessor filter;
    for (size_t start = 0; start < speech.size(); start += kZantFrame) {
        const auto frame = std::span(speech).subspan(start).first<kZantFrame>();
        float filtered[kZantFrame];
        filter.Process(frame, filtered);
        zant_float_to_pcm(filtered, frame);
    }
    return speech;
}

inline std::vector<int16_t> G729Reference(std::vector<int16_t> speech) {
    using namespace g729;
    speech.resize(speech.size() / kFrame * kFrame);
    tHighPass first, second;
    for (size_t start = 0; start < speech.size(); start += kFrame) {
        first.Run(&speech[start], b140, a140, 3, 0);
        second.Run(&speech[start], b100, a100, 2, 1);
    }
    return speech;
}
