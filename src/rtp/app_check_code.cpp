#include "rtp/app_check_code.h"

namespace {

uint16_t AddToCrc(uint16_t crc, uint8_t byte) {
    crc ^= static_cast<uint16_t>(byte << 8);
    for (int bit = 0; bit < 8; ++bit) {
        crc = static_cast<uint16_t>(crc & 0x8000 ? crc << 1 ^ 0x1021 : crc << 1);
    }
    return crc;
}

struct CheckCode {
    uint8_t subtype;
    std::array<char, 4> name;
};

// CRC-16 over the data and its length. The name has its hexadecimal digits, the lowest first; the
// subtype is the code folded to five bits.
bool Compute(std::span<const uint8_t> data, CheckCode& out) {
    if (data.empty() || data.size() % 4 != 0) return false;
    uint16_t crc = 0xFFFF;
    for (uint8_t byte : data) crc = AddToCrc(crc, byte);
    crc = AddToCrc(AddToCrc(crc, static_cast<uint8_t>(data.size() >> 8)),
                   static_cast<uint8_t>(data.size()));
    for (size_t i = 0; i < out.name.size(); ++i) {
        out.name[i] = "0123456789ABCDEF"[crc >> (4 * i) & 15];
    }
    out.subtype = static_cast<uint8_t>((crc ^ crc >> 5 ^ crc >> 10 ^ crc >> 15) & 31);
    return true;
}

}  // namespace

bool MakeRtcpAppCheckCode(RTCP_Packet& app) {
    CheckCode code;
    if (!Compute(app.data, code)) return false;
    app.format = code.subtype;
    app.name = code.name;
    return true;
}

bool VerifyRtcpAppCheckCode(const RTCP_Packet& app) {
    CheckCode code;
    return Compute(app.data, code) && app.format == code.subtype && app.name == code.name;
}
