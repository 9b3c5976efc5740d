#pragma once

#include <cstdint>
#include <span>

// Payloads that carry a block of audio together with earlier ones, as RFC 2198 lays them out.

struct tRedBlock {
    uint8_t payloadType = 0;
    uint32_t timestampOffset = 0;  // how much older than the packet
    std::span<const uint8_t> data;
};

// Fills `blocks` in wire order, the primary (newest) block last, and returns how many there are. An
// empty `blocks` only counts; a full one leaves the rest out. 0 for a malformed payload.
uint32_t ParseRed(std::span<tRedBlock> blocks, std::span<const uint8_t> payload);

class tiRedSink {
public:
    virtual void OnRedBlock(uint8_t payloadType, std::span<const uint8_t> data, uint32_t timestamp,
                            uint32_t arrivalMs) = 0;

protected:
    ~tiRedSink() = default;
};

// Gives the blocks to the sink, the newest first. False for a malformed payload.
bool UnpackRed(tiRedSink& sink, std::span<const uint8_t> payload, uint32_t timestamp,
               uint32_t arrivalMs);
