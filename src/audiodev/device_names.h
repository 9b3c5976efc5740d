#pragma once

#include <string_view>

inline constexpr char kDefaultDeviceName[] = "Windows Default Device";

// Whether `text` contains `word`, in any case. A text that is not longer than the word matches when
// the word begins with it: "Mic" is found by "Microphone", and an empty text by every word.
bool StrContainsNoCase(std::string_view text, std::string_view word);

// "USB Audio Device", or the same with a number from 2 on in brackets.
bool IsUsbAudioDeviceName(std::string_view name);
