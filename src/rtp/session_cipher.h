#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "rtp/seen_packets.h"

// Each returns the bytes written to `output`, 0 to refuse.
class tPacketCipher {
public:
    virtual uint32_t EncryptRTP(std::span<const uint8_t> input, std::span<uint8_t> output) = 0;
    virtual uint32_t EncryptRTCP(std::span<const uint8_t> input, std::span<uint8_t> output) = 0;
    virtual uint32_t DecryptRTP(std::span<const uint8_t> input, std::span<uint8_t> output) = 0;
    virtual uint32_t DecryptRTCP(std::span<const uint8_t> input, std::span<uint8_t> output) = 0;

protected:
    ~tPacketCipher() = default;
};

// A session's cipher, and what is remembered only while there is one. Its owner's lock guards it.
class tSessionCipher {
public:
    using Mark = tSeenPackets::Mark;

    void Set(tPacketCipher* cipher);  // null: none
    tPacketCipher* Get() const { return cipher_; }

    // Each result holds until the next call of its direction. It is empty when the cipher refuses;
    // without a cipher these are the bytes as they came.
    std::span<uint8_t> EncryptRtp(std::span<uint8_t> packet);
    std::span<uint8_t> EncryptRtcp(std::span<uint8_t> compound);
    std::span<uint8_t> DecryptRtp(std::span<uint8_t> packet);
    std::span<uint8_t> DecryptRtcp(std::span<uint8_t> compound);

    // Received packets, still enciphered, by their marks.
    Mark MarkOf(std::span<const uint8_t> packet) const;
    uint32_t FindSeen(Mark mark) const;  // its source; 0: not seen
    void NoteSeen(Mark mark, uint32_t source);

    // The last result of EncryptRtp, to be sent again. Ciphers refuse a packet's number when it
    // comes with other content.
    void KeepSent(uint32_t size);
    void ForgetSent() { sent_.clear(); }
    std::span<const uint8_t> GetSent() const { return sent_; }  // empty without a cipher

private:
    using Call = uint32_t (tPacketCipher::*)(std::span<const uint8_t>, std::span<uint8_t>);
    std::span<uint8_t> Run(Call call, std::span<uint8_t> input, std::vector<uint8_t>& room,
                           size_t roomSize);

    tPacketCipher* cipher_ = nullptr;
    std::unique_ptr<tSeenPackets> seen_;
    std::vector<uint8_t> sent_;
    // Room that is used again, so that packets cost no allocation.
    std::vector<uint8_t> encrypted_;
    std::vector<uint8_t> plain_;
};
