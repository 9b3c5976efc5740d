#pragma once

#include <gtest/gtest.h>

#include "base/owed_calls.h"
#include "rtp/session_cipher.h"

// Turns each bit, and claims a size of its own choice.
struct TestCipher : tPacketCipher {
    uint32_t Turn(std::span<const uint8_t> in, std::span<uint8_t> out) {
        EXPECT_EQ(tClientCallScope::Current(), ClientCall::Data);
        for (size_t i = 0; i < in.size(); ++i) out[i] = in[i] ^ 0xFF;
        return claim ? claim : static_cast<uint32_t>(in.size());
    }
    uint32_t EncryptRTP(std::span<const uint8_t> in, std::span<uint8_t> out) override {
        return Turn(in, out);
    }
    uint32_t EncryptRTCP(std::span<const uint8_t> in, std::span<uint8_t> out) override {
        return Turn(in, out);
    }
    uint32_t DecryptRTP(std::span<const uint8_t> in, std::span<uint8_t> out) override {
        return Turn(in, out);
    }
    uint32_t DecryptRTCP(std::span<const uint8_t> in, std::span<uint8_t> out) override {
        return Turn(in, out);
    }
    uint32_t claim = 0;
};
