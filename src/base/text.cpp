/*
 * Copies and formats C text into buffers of a given size, cutting what doesn't fit. Both printf
 * forms share Format; the Len forms return the stored length, the others the destination.
 */
#include "base/text.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstring>

namespace {

size_t Format(char* destination, size_t size, const char* format, va_list arguments) {
    if (!destination || size == 0) return 0;
    const int length = std::vsnprintf(destination, size, format, arguments);
    if (length < 0) {
        destination[0] = '\0';
        return 0;
    }
    // vsnprintf returns the length the whole text needs: 12 characters into a size of 8 leave 7.
    return std::min(static_cast<size_t>(length), size - 1);
}

}  // namespace

bool IsStrEmpty(const char* text) {
    return !text || !*text;
}

size_t SafeStrCpyLen(char* destination, const char* source, size_t size) {
    if (!destination || size == 0) return 0;
    // Reads at most size - 1 characters, so a longer source needs no terminator. A null source
    // gives an empty text.
    const size_t length = source ? strnlen(source, size - 1) : 0;
    if (length) std::memcpy(destination, source, length);
    destination[length] = '\0';
    return length;
}

char* SafeStrCpy(char* destination, const char* source, size_t size) {
    if (!destination || size == 0) return nullptr;
    SafeStrCpyLen(destination, source, size);
    return destination;
}

size_t SafeSprintfLen(char* destination, size_t size, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const size_t length = Format(destination, size, format, arguments);
    va_end(arguments);
    return length;
}

char* SafeSprintf(char* destination, size_t size, const char* format, ...) {
    // Format checks this too, but here the answer must be null.
    if (!destination || size == 0) return nullptr;
    va_list arguments;
    va_start(arguments, format);
    Format(destination, size, format, arguments);
    va_end(arguments);
    return destination;
}
