/*
 * Answers format and mode-list queries for the codecs and changes the format of an instance. A
 * change works on format_ directly and keeps a copy, so that a refusal by ApplyFormat restores
 * mode and options together.
 */
#include "codecs/sound_codec_base.h"

#include <algorithm>

uint32_t CopySoundFormat(const tSoundFormat& source, tSoundFormat* format) {
    if (!format) return tSoundFormat::kSize;
    if (format->cbSize < tSoundFormat::kSize) return 0;
    *format = source;
    return tSoundFormat::kSize;
}

uint32_t CopySoundList(std::span<const uint32_t> list, std::span<uint32_t> out, uint32_t first) {
    if (out.empty()) return static_cast<uint32_t>(list.size());
    if (first >= list.size()) return 0;
    const size_t count = std::min(out.size(), list.size() - first);
    std::copy_n(list.begin() + first, count, out.begin());
    return static_cast<uint32_t>(count);
}

uint32_t tSoundCodecFormat::GetCurrentFormat(tSoundFormat* format) const {
    const uint32_t mask = format ? format->mask : 0;
    const uint32_t size = CopySoundFormat(format_, format);
    // CopySoundFormat has just overwritten the whole record, mask included.
    if (format && size) format->mask = mask;  // the caller's own word
    return size;
}

bool tSoundCodecFormat::SetCurrentFormat(const tSoundFormat* format) {
    if (!format || format->cbSize < tSoundFormat::kSize) return false;

    const tSoundFormat old = format_;
    const uint32_t mask = format->mask & format_.mask;
    if (mask & tSoundFormat::kMode) {
        if (format->mode >= desc_.modes.size()) return false;
        format_.mode = format->mode;
    }
    if (mask & tSoundFormat::kOptions) {
        // Only bits both allowed and meant change: with 0xA allowed, 0x3 meant and 0x2 given, bit
        // 0x2 is set and bit 0x1 ignored.
        const uint32_t meant = format_.optionMask & format->optionMask;
        format_.options = (format_.options & ~meant) | (format->options & meant);
    }
    if (ApplyFormat(format_.options ^ old.options)) return true;
    format_ = old;
    return false;
}
