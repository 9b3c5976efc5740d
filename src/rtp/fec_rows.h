#pragma once

#include <cstddef>
#include <cstdint>

// out += factor x in, byte by byte in GF(256): what packet FEC spends its time on.
void AddRow(uint8_t* out, const uint8_t* in, size_t size, uint8_t factor);

// The same without vector instructions.
void AddRowPlain(uint8_t* out, const uint8_t* in, size_t size, uint8_t factor);
