#pragma once

#include <array>
#include <cstdint>

#include "codecs/zant/zant_bit_cursor.h"
#include "codecs/zant/zant_frame.h"

// A packet: header, one to four frames, and copies of earlier frames where the sender adds them.

constexpr int kZantMaxFrames = 4;

struct tZantPacketHeader {
    bool extension = false;  // a block for later versions, which readers skip
    tZantModeRecord mode;    // of every frame
    bool aligned = false;    // each frame starts at a byte
    int frames = 1;
    bool redundancy = false;
    std::array<bool, kZantMaxFrames> present{};
};

// Returns the position of the first present bit: they are written as 0 and set as frames turn out.
size_t zant_write_packet_header(const tZantPacketHeader& header, tZantBitWriter& out);
bool zant_read_packet_header(tZantBitReader& in, tZantPacketHeader& header);

// How much of the frames one and two packets back a packet repeats: the first classes of each, 0
// for nothing. Numbers above 7 can be set but not sent.
struct tZantCopies {
    std::array<uint32_t, 2> classes{};

    // The second without the first counts for nothing.
    int Count() const { return classes[0] == 0 ? 0 : classes[1] == 0 ? 1 : 2; }
};

// The last frames that an encoder has sent, for the copies.
class tZantRing {
public:
    // `frame` stands at the frame's first bit.
    void Store(const tZantModeRecord& mode, tZantBitReader frame, const tZantFrameInfo& info);

    // Appends the copies that go with the last header.frames frames. False for copies that can't be
    // sent.
    bool WriteCopies(const tZantPacketHeader& header, const tZantCopies& copies,
                     tZantBitWriter& out) const;

private:
    struct tSlot {
        tZantModeRecord mode;
        tZantFrameInfo info;  // nothing was sent when its total is 0
        std::array<uint8_t, kZantMaxFrameBytes> bits{};
    };

    std::array<tSlot, 12> slots_;
    int next_ = 0;
};

// Where a packet holds the copies of one earlier packet.
struct tZantFoundCopies {
    uint32_t classes = 0;
    std::array<tZantBitReader, kZantMaxFrames> frames{tZantBitReader({}), tZantBitReader({}),
                                                      tZantBitReader({}), tZantBitReader({})};
    std::array<bool, kZantMaxFrames> present{};
};

// Looks for copies of the packet that came `distance` packets before this one (1 or 2); `in` stands
// behind the header. False when there are none.
bool zant_find_copies(const tZantPacketHeader& header, tZantBitReader in, int distance,
                      tZantFoundCopies& found);
