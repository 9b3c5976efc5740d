/*
 * Translates between typed characters, with letters in either case, and DTMF event numbers.
 */
#include "media/dtmf_events.h"

std::optional<uint32_t> DtmfEventFromCharacter(uint32_t character, bool asTone) {
    if (character >= '0' && character <= '9') return character - '0';
    // For 'd', 100 - 32 gives 'D', 68, and the next line makes 12 + 3 = 15 of it.
    if (character >= 'a' && character <= 'z') character -= 'a' - 'A';
    if (character >= 'A' && character <= 'D') return kDtmfA + (character - 'A');
    switch (character) {
        case '*':
            return kDtmfStar;
        case '#':
            return kDtmfPound;
        case 'P':
            return kDtmfPause;
        case 'F':
            return asTone ? std::nullopt : std::optional(kDtmfFlash);
        default:
            return std::nullopt;
    }
}

uint32_t DtmfCharacterFromEvent(uint32_t event) {
    // A key's place is its event number, so 16 finds 'F'.
    constexpr char kKeys[] = "0123456789*#ABCDF";
    if (event <= kDtmfFlash) return uint32_t(kKeys[event]);
    return event == kDtmfPause ? 'P' : 0xFFFF;
}
