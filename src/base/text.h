#pragma once

#include <cstddef>

// Bounded C text for the records that cross the public interface. The destination is always
// terminated; a null destination or a size of 0 does nothing.
bool IsStrEmpty(const char* text);
char* SafeStrCpy(char* destination, const char* source, size_t size);
size_t SafeStrCpyLen(char* destination, const char* source, size_t size);
char* SafeSprintf(char* destination, size_t size, const char* format, ...)
    __attribute__((format(printf, 3, 4)));
size_t SafeSprintfLen(char* destination, size_t size, const char* format, ...)
    __attribute__((format(printf, 3, 4)));
