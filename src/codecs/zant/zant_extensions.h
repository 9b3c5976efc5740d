#pragma once

#include <cstdint>
#include <span>

// What ZANT instances offer beyond the common interfaces, reached through their GetExtension.

struct tZantRateParams {
    static constexpr uint32_t kBitRate = 1;  // bits of `mask`
    static constexpr uint32_t kLoss = 2;
    static constexpr uint32_t kRedundancy = 4;

    uint32_t mask = 0;
    uint32_t bitRate = 0;     // bits per second
    uint32_t loss = 0;        // percent
    uint32_t redundancy = 0;  // index into the encoder class's aux list
};

class tiZantRateControl {
public:
    // Chooses mode and copies for the next packets. The copies are only sent while the encoder's
    // redundancy option is on. False only for a null record.
    virtual bool SetRateParams(const tZantRateParams* params) = 0;
    virtual bool GetRateParams(tZantRateParams* params) const = 0;

protected:
    ~tiZantRateControl() = default;
};

class tiZantRecovery {
public:
    // Rebuilds a lost packet from the copies that later packets carry. packets[0] stands for the
    // lost one and isn't read; packets[1] and packets[2] are the payloads that followed it, empty
    // where missing too. Returns the bytes of PCM written, 0 when nothing could be rebuilt.
    virtual uint32_t RecoverFrames(std::span<int16_t> out,
                                   std::span<const std::span<const uint8_t>> packets) = 0;

    // How far ahead a later packet may lie, in 1/8000 s.
    virtual uint32_t GetRecoveryDepth() const = 0;

protected:
    ~tiZantRecovery() = default;
};
