/*
 * Runs each packet through the client's cipher and returns a view of the result in a buffer that
 * is kept for the next packet. Run does this for all four directions and returns the input itself
 * when no cipher is set. The record of seen packets exists only while there is a cipher, so the
 * mark methods yield 0 without one.
 */
#include "rtp/session_cipher.h"

#include "base/owed_calls.h"

void tSessionCipher::Set(tPacketCipher* cipher) {
    cipher_ = cipher;
    sent_.clear();
    if (!cipher) seen_.reset();
    if (cipher && !seen_) seen_ = std::make_unique<tSeenPackets>();
}

std::span<uint8_t> tSessionCipher::Run(Call call, std::span<uint8_t> input,
                                       std::vector<uint8_t>& room, size_t roomSize) {
    if (cipher_ == nullptr) return input;
    if (room.size() < roomSize) room.resize(roomSize);
    const std::span<uint8_t> output = std::span(room).first(roomSize);
    const tClientCallScope scope(ClientCall::Data);
    const uint32_t size = (cipher_->*call)(input, output);
    // A size beyond the room counts as a refusal, since no view of that length exists.
    return size <= output.size() ? output.first(size) : std::span<uint8_t>();
}

std::span<uint8_t> tSessionCipher::EncryptRtp(std::span<uint8_t> packet) {
    // The room allows for growth: a packet of 100 bytes gets 264.
    return Run(&tPacketCipher::EncryptRTP, packet, encrypted_, 2 * packet.size() + 64);
}

std::span<uint8_t> tSessionCipher::EncryptRtcp(std::span<uint8_t> compound) {
    return Run(&tPacketCipher::EncryptRTCP, compound, encrypted_, 2 * compound.size() + 256);
}

std::span<uint8_t> tSessionCipher::DecryptRtp(std::span<uint8_t> packet) {
    return Run(&tPacketCipher::DecryptRTP, packet, plain_, 2 * packet.size());
}

std::span<uint8_t> tSessionCipher::DecryptRtcp(std::span<uint8_t> compound) {
    return Run(&tPacketCipher::DecryptRTCP, compound, plain_, 2 * compound.size());
}

tSessionCipher::Mark tSessionCipher::MarkOf(std::span<const uint8_t> packet) const {
    return seen_ ? tSeenPackets::MarkOf(packet) : 0;
}

uint32_t tSessionCipher::FindSeen(Mark mark) const {
    return seen_ ? seen_->Find(mark) : 0;
}

void tSessionCipher::NoteSeen(Mark mark, uint32_t source) {
    if (seen_) seen_->Add(mark, source);
}

void tSessionCipher::KeepSent(uint32_t size) {
    if (cipher_ == nullptr) return;
    encrypted_.resize(size);
    // Swapping saves a copy, and the former sent_ becomes the room for the next encryption.
    encrypted_.swap(sent_);
}
