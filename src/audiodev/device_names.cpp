/*
 * Compares device names without regard to case, for ASCII letters only, and recognises one
 * numbered name by its exact form.
 */
#include "audiodev/device_names.h"

#include <algorithm>

namespace {

char Lower(char c) {
    return c >= 'A' && c <= 'Z' ? char(c + 32) : c;
}

bool Equal(char a, char b) {
    return Lower(a) == Lower(b);
}

bool BeginsWith(std::string_view text, std::string_view start) {
    return text.size() >= start.size() &&
           std::equal(start.begin(), start.end(), text.begin(), Equal);
}

}  // namespace

bool StrContainsNoCase(std::string_view text, std::string_view word) {
    if (text.size() <= word.size()) return BeginsWith(word, text);
    return std::search(text.begin(), text.end(), word.begin(), word.end(), Equal) != text.end();
}

bool IsUsbAudioDeviceName(std::string_view name) {
    constexpr std::string_view kStart = "USB Audio Device";
    if (!BeginsWith(name, kStart)) return false;
    name.remove_prefix(kStart.size());
    if (name.empty()) return true;
    // The size test refuses " ()", which has the brackets but no digit.
    if (!name.starts_with(" (") || !name.ends_with(")") || name.size() < 4) return false;
    const std::string_view number = name.substr(2, name.size() - 3);
    const auto isDigit = [](char c) { return c >= '0' && c <= '9'; };
    if (!std::all_of(number.begin(), number.end(), isDigit)) return false;
    // Leading zeros go first, so the number is judged by its digits and can't overflow: "02"
    // leaves "2" and passes, "01" leaves "1" and fails, "10" passes by its length. "000" leaves
    // nothing and fails.
    const std::string_view digits =
        number.substr(std::min(number.find_first_not_of('0'), number.size()));
    return digits.size() > 1 || (!digits.empty() && digits[0] >= '2');
}
