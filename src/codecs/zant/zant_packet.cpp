/*
 * Writes and reads what surrounds the frames of a packet: the header in front and the copies of
 * earlier frames behind. A sender stores each frame in the ring, and WriteCopies then counts back
 * from the newest slot to find those of the last two packets. A receiver reads the header first,
 * and zant_find_copies walks over the frames to reach the copies.
 */
#include "codecs/zant/zant_packet.h"

#include <algorithm>

namespace {

constexpr uint32_t kMaxSentClasses = 7;

// Groups of 3 bits, the lowest first, each followed by whether another comes.
bool ReadLength(tZantBitReader& in, uint32_t& value) {
    // The value 10 is sent as 2, 1, 1, 0: 2 + (1 << 3). Four groups hold at most 4095, and a
    // fourth that announces another is refused.
    value = 0;
    for (int group = 0; group < 4; ++group) {
        value |= static_cast<uint32_t>(in.Read(3)) << 3 * group;
        if (!in.Read(1)) return !in.IsOverrun();
    }
    return false;
}

bool SkipExtension(tZantBitReader& in) {
    in.Align();
    const size_t start = in.Position();
    uint32_t bytes;
    if (!ReadLength(in, bytes)) return false;
    // The length counts its own bits too: 3 bytes with one group leave 24 - 4 = 20 bits to skip. A
    // length too short for itself is refused, as the subtraction below would wrap.
    const size_t used = in.Position() - start;
    if (used > bytes * size_t{8}) return false;
    in.Skip(bytes * size_t{8} - used);
    return !in.IsOverrun();
}

}  // namespace

size_t zant_write_packet_header(const tZantPacketHeader& header, tZantBitWriter& out) {
    out.Write(header.extension, 1);
    out.Write(static_cast<uint64_t>(header.mode.mode), 3);
    out.Write(static_cast<uint64_t>(header.mode.base), 3);
    out.Write(header.mode.dtx, 1);
    out.Write(header.aligned, 1);
    out.Write(static_cast<uint64_t>(header.frames - 1), 2);
    out.Write(header.redundancy, 1);
    const size_t present = out.Position();
    // One bit for each frame, after 12 bits of fixed fields.
    out.Write(0, static_cast<uint32_t>(header.frames));
    return present;
}

bool zant_read_packet_header(tZantBitReader& in, tZantPacketHeader& header) {
    header.extension = in.Read(1);
    header.mode.mode = static_cast<int>(in.Read(3));
    header.mode.base = static_cast<int>(in.Read(3));
    header.mode.dtx = in.Read(1);
    header.aligned = in.Read(1);
    header.frames = static_cast<int>(in.Read(2)) + 1;
    header.redundancy = in.Read(1);
    // Two bits plus one give 1 to 4 frames, so the array is never left. Entries beyond the count
    // keep their old values.
    for (int i = 0; i < header.frames; ++i) header.present[i] = in.Read(1);
    if (in.IsOverrun() || header.mode.base >= kZantModes) return false;
    return !header.extension || SkipExtension(in);
}

void tZantRing::Store(const tZantModeRecord& mode, tZantBitReader frame,
                      const tZantFrameInfo& info) {
    // The oldest slot is overwritten. Frames that weren't sent must be stored too, with a total of
    // 0, or counting back would hit the wrong ones.
    tSlot& slot = slots_[next_];
    next_ = (next_ + 1) % static_cast<int>(slots_.size());
    slot.mode = mode;
    slot.info = info;
    tZantBitWriter(slot.bits).Copy(frame, info.total);
}

bool tZantRing::WriteCopies(const tZantPacketHeader& header, const tZantCopies& copies,
                            tZantBitWriter& out) const {
    if (std::ranges::any_of(copies.classes,
                            [](uint32_t classes) { return classes > kMaxSentClasses; }))
        return false;
    const int size = static_cast<int>(slots_.size()), count = copies.Count();
    // Assumes that each packet carries as many frames as this one.
    const auto slot = [&](int frame, int distance) -> const tSlot& {
        // This packet's own frames are already in the ring. With next_ 5 and 2 frames they are in
        // slots 3 and 4, and distance 1 gives 1 and 2. Distance 2 with 4 frames needs all 12
        // slots, and the sum still isn't negative.
        return slots_[(next_ - (distance + 1) * header.frames + frame + size) % size];
    };
    const auto available = [&](int frame, int distance) {
        const tSlot& candidate = slot(frame, distance);
        // The receiver reads copies with the mode of this packet's header, so a frame of another
        // mode can't be repeated.
        return candidate.info.total > 0 && candidate.mode == header.mode;
    };

    for (int k = 0; k < 2; ++k) out.Write(k < count ? copies.classes[k] : 0, 3);
    for (int k = 0; k < count; ++k)
        for (int i = 0; i < header.frames; ++i) out.Write(available(i, k + 1), 1);
    for (int i = 0; i < header.frames; ++i) {
        for (int k = 0; k < count; ++k) {
            if (!available(i, k + 1)) continue;
            const tSlot& source = slot(i, k + 1);
            out.Copy(tZantBitReader(source.bits),
                     source.info.FirstClasses(static_cast<int>(copies.classes[k])));
        }
    }
    return true;
}

bool zant_find_copies(const tZantPacketHeader& header, tZantBitReader in, int distance,
                      tZantFoundCopies& found) {
    if (!header.redundancy) return false;
    tZantFrameInfo info;
    for (int i = 0; i < header.frames; ++i) {
        // Alignment comes before the test for presence, as absent frames align too.
        if (header.aligned) in.Align();
        if (!header.present[i]) continue;
        if (!zant_frame_info(header.mode, in, info)) return false;
        in.Skip(info.total);
    }
    if (header.aligned) in.Align();

    tZantCopies copies;
    for (uint32_t& classes : copies.classes) classes = static_cast<uint32_t>(in.Read(3));
    if (distance > copies.Count()) return false;
    std::array<std::array<bool, kZantMaxFrames>, 2> present{};
    for (size_t k = 0; k < 2; ++k)
        for (int i = 0; copies.classes[k] && i < header.frames; ++i) present[k][i] = in.Read(1);

    // From here on `found` changes even if the result is false, so it counts only after true.
    const size_t wanted = static_cast<size_t>(distance - 1);
    found.classes = copies.classes[wanted];
    found.present = present[wanted];
    for (int i = 0; i < header.frames; ++i) {
        for (size_t k = 0; k < 2; ++k) {
            if (!present[k][i]) continue;
            if (!zant_frame_info(header.mode, in, info)) return false;
            // Kept before the skip, so that it stands at the copy's first bit. Copies at the other
            // distance still have to be measured, as they lie in between.
            if (k == wanted) found.frames[i] = in;
            in.Skip(info.FirstClasses(static_cast<int>(copies.classes[k])));
        }
    }
    return !in.IsOverrun() && std::ranges::any_of(found.present, [](bool here) { return here; });
}
