/*
 * Wraps a payload as a NAL unit, inserting a 3 wherever two zero bytes would be followed by a byte
 * of 0 to 3.
 */
#include "vcodec/h264/syntax/nal.h"

#include <cstring>

size_t h264e_write_nal(std::span<uint8_t> out, bool start_code, const h264e_nal& nal) {
    // Never more than one byte in two is an escape.
    const size_t most = 5 + nal.payload.size() + nal.payload.size() / 2;
    // With room for the worst case, `put` needs no check per byte.
    const bool roomy = out.size() >= most;

    size_t at = 0;
    const auto put = [&](uint8_t byte) {
        if (!roomy && at >= out.size()) return false;
        out[at++] = byte;
        return true;
    };
    if (start_code) {
        if (out.size() < 4) return 0;
        std::memcpy(out.data(), "\0\0\0\1", 4);
        at = 4;
    }
    if (!put(uint8_t(nal.ref_idc << 5 | uint8_t(nal.type)))) return 0;

    int zeros = 0;
    for (const uint8_t byte : nal.payload) {
        // The count restarts after an escape, so five zeros become 0 0 3 0 0 3 0.
        if (zeros == 2 && byte <= 3) {
            if (!put(3)) return 0;
            zeros = 0;
        }
        if (!put(byte)) return 0;
        zeros = byte == 0 ? zeros + 1 : 0;
    }
    return at;
}
