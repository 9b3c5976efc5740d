/*
 * Passes a session's packets to the client's C functions. The four overrides choose the function
 * and the packet kind, and Call() does the rest: it offers the output buffer, reads back the
 * length and turns a refusal into 0. Set() has to supply a function before its direction is used,
 * because Call() invokes it directly.
 */
#pragma once

#include <cstdint>
#include <span>

#include "base/owed_calls.h"
#include "rtp/session_cipher.h"
#include "zelaudiolib.h"

// The client's cipher callbacks as a session calls them.
class tPacketCipherAdapter final : public tPacketCipher {
public:
    explicit tPacketCipherAdapter(uint32_t channel) : channel_(channel) {}

    void Set(tZelCipherCallback encrypt, tZelCipherCallback decrypt, void* context) {
        encrypt_ = encrypt;
        decrypt_ = decrypt;
        context_ = context;
    }

    uint32_t EncryptRTP(std::span<const uint8_t> input, std::span<uint8_t> output) override {
        return Call(encrypt_, ZEL_PACKET_RTP, input, output);
    }
    uint32_t EncryptRTCP(std::span<const uint8_t> input, std::span<uint8_t> output) override {
        return Call(encrypt_, ZEL_PACKET_RTCP, input, output);
    }
    uint32_t DecryptRTP(std::span<const uint8_t> input, std::span<uint8_t> output) override {
        return Call(decrypt_, ZEL_PACKET_RTP, input, output);
    }
    uint32_t DecryptRTCP(std::span<const uint8_t> input, std::span<uint8_t> output) override {
        return Call(decrypt_, ZEL_PACKET_RTCP, input, output);
    }

private:
    uint32_t Call(tZelCipherCallback function, uint32_t kind, std::span<const uint8_t> input,
                  std::span<uint8_t> output) const {
        const tClientCallScope scope(ClientCall::Data);
        // Goes in as the room and comes back as the length written. With 1500 bytes of room, a
        // client that sets 1200 gives 1200, and one that leaves 1500 gives 0. The output must
        // therefore be at least one byte larger than the longest result.
        auto length = static_cast<uint32_t>(output.size());
        const uint32_t taken =
            function(context_, channel_, kind, input.data(), static_cast<uint32_t>(input.size()),
                     output.data(), &length);
        // The whole room: the client forgot to say how much it wrote.
        return taken && length < output.size() ? length : 0;
    }

    const uint32_t channel_;
    tZelCipherCallback encrypt_ = nullptr;
    tZelCipherCallback decrypt_ = nullptr;
    void* context_ = nullptr;
};
