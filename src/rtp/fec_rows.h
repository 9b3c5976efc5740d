#pragma once

#include <cstddef>
#include <cstdint>

// out += factor x in, byte by byte in GF(256): what packet FEC spends its time on. Returns
// factor x header, for eight bytes more that stand elsewhere.
uint64_t AddRow(uint8_t* out, const uint8_t* in, size_t size, uint8_t factor, uint64_t header);

// The same without vector instructions.
uint64_t AddRowPlain(uint8_t* out, const uint8_t* in, size_t size, uint8_t factor, uint64_t header);
