#pragma once

#include <cstdint>
#include <string>

#include "media/extended_io.h"

constexpr uint32_t kAllChannelParams = 0x1FF;

// Every field set, as an endpoint has it before anybody says otherwise.
tExtendedIOChannelParams DefaultChannelParams();

// Copies the fields named in the source's mask and returns the mask of those that changed. Gains
// that are no numbers are left out.
uint32_t MergeChannelParams(tExtendedIOChannelParams& into, const tExtendedIOChannelParams& from);

std::string ToText(const tExtendedIOChannelParams& params);
std::string ToText(const tExtendedIOParams& params);
