/*
 * Writes one coded frame as bits and reads it back, with one description of the field order for
 * both directions. HeadFields, CoreFields and LayerFields are templates that run on tFieldWriter
 * or tFieldReader. The head comes first because its type, flags and spectrum class fix the widths
 * of what follows. ClassSizes and FrameInfo work out the sizes from the same values without
 * touching the bits, so a change of layout has to be made there too.
 */
#include "codecs/zant/zant_frame.h"

#include <algorithm>
#include <numeric>

#include "codecs/zant/zant_tables.h"

namespace {

constexpr uint32_t kLagBits = 9;
constexpr uint32_t kRelativeLagBits = 6;
constexpr uint32_t kSidEnergyBits = 5;

constexpr tZantLayerDesc kOneBaseLayer[kZantModes] = {{1, 7, 5},  {1, 7, 3},  {3, 17, 3},
                                                      {5, 25, 3}, {6, 27, 3}, {5, 23, 3}};
// Layer 1 has no pulses and no position here, so it adds just a 3-bit gain to the subframe.
constexpr tZantLayerDesc kMoreBaseLayers[kZantModes] = {{3, 17, 5}, {0, 0, 3},  {3, 17, 3},
                                                        {5, 24, 3}, {6, 27, 3}, {5, 23, 3}};
constexpr tZantLayerDesc kOnsetLayer = {4, 21, 5};

// The two directions of the layout below.
struct tFieldWriter {
    tZantBitWriter& out;

    void Field(const uint32_t& value, uint32_t width) { out.Write(value, width); }
    void Lsf(const tZantLsfIndex& lsf) { out.Write(lsf.index, lsf.bits); }
};

struct tFieldReader {
    tZantBitReader& in;

    void Field(uint32_t& value, uint32_t width) { value = static_cast<uint32_t>(in.Read(width)); }
    void Lsf(tZantLsfIndex& lsf) {
        // The class is the low end of the index but has to be read first: it tells the width of
        // the whole index, which includes these 4 bits.
        const uint64_t lsfClass = in.Read(4);
        lsf.bits = kZantLsfBits[lsfClass];
        lsf.index = lsfClass | in.Read(lsf.bits - 4) << 4;
    }
};

template <class Io>
void PulseFields(Io& io, tZantLayerCode& code) {
    io.Field(code.position, code.desc.positionBits);
    io.Field(code.gainIndex, code.desc.gainBits);
    io.Field(code.signs, code.desc.pulses);
}

template <class Io>
void HeadFields(Io& io, tZantFrameParams& frame) {
    if (frame.type != tZantFrameType::Speech) {
        // Plain Speech carries no flag. When writing, the type sets the flag; when reading, the
        // flag replaces the type and tells SpeechDtx from Sid.
        uint32_t speech = frame.type == tZantFrameType::SpeechDtx;
        io.Field(speech, 1);
        frame.type = speech ? tZantFrameType::SpeechDtx : tZantFrameType::Sid;
    }
    if (frame.type != tZantFrameType::Sid) {
        for (int s = 0; s < kZantSubframes; ++s) {
            io.Field(frame.pitch[s], 1);
            io.Field(frame.onset[s], 1);
        }
        io.Field(frame.pattern, 2);
    }
    io.Lsf(frame.lsf);
    if (frame.type == tZantFrameType::Sid) io.Field(frame.sidEnergy, kSidEnergyBits);
}

// The core's further classes; 4 and 6 are empty.
template <class Io>
void CoreFields(Io& io, tZantFrameParams& frame, int classes) {
    if (classes > 1) {
        for (int s = 0; s < kZantSubframes; ++s)
            if (frame.pitch[s])
                io.Field(frame.pitchCode[s].lagCode,
                         frame.HasRelativeLag(s) ? kRelativeLagBits : kLagBits);
    }
    if (classes > 2) {
        for (int s = 0; s < kZantSubframes; ++s) {
            if (!frame.pitch[s]) continue;
            io.Field(frame.pitchCode[s].gainIndex, 4);
            io.Field(frame.pitchCode[s].smoothing, 1);
        }
    }
    // Onset subframes go first, as class 3, the others later as class 5. With 4 or 5 classes the
    // onset pulses are read and the others keep what the frame held.
    for (const uint32_t onset : {1u, 0u}) {
        if (classes <= (onset ? 3 : 5)) continue;
        for (int s = 0; s < kZantSubframes; ++s)
            if (frame.onset[s] == onset) PulseFields(io, frame.pulses[s][0]);
    }
}

template <class Io>
void LayerFields(Io& io, tZantFrameParams& frame, int layer) {
    for (int s = 0; s < kZantSubframes; ++s) PulseFields(io, frame.pulses[s][layer]);
}

std::array<uint32_t, kZantClasses> ClassSizes(const tZantFrameParams& frame) {
    std::array<uint32_t, kZantClasses> sizes{};
    if (frame.type == tZantFrameType::Sid) {
        sizes[0] = 1 + frame.lsf.bits + kSidEnergyBits;
        return sizes;
    }
    // 8 flags and 2 bits of pattern, plus 1 for DTX. With four pitch flags, no onset and one base
    // layer the rest is 9 + 6 + 9 + 6 = 30 for lags, 20 for gains and 4 * 13 = 52 in class 5.
    sizes[0] = (frame.type == tZantFrameType::SpeechDtx ? 11 : 10) + frame.lsf.bits;
    for (int s = 0; s < kZantSubframes; ++s) {
        if (frame.pitch[s]) {
            sizes[1] += frame.HasRelativeLag(s) ? kRelativeLagBits : kLagBits;
            sizes[2] += 5;
        }
        sizes[frame.onset[s] ? 3 : 5] += static_cast<uint32_t>(zant_layer_desc(0, frame, s).Bits());
    }
    return sizes;
}

tZantFrameInfo FrameInfo(const tZantFrameParams& frame) {
    tZantFrameInfo info;
    info.classes = ClassSizes(frame);
    info.layers[0] = info.FirstClasses(kZantClasses);
    info.layerCount = 1;
    if (frame.type != tZantFrameType::Sid) {
        for (int layer = 1; layer < frame.layers; ++layer) {
            // Further base layers count as core, index 0. With 6 layers, 3 of them base, layers 1
            // and 2 go to 0 and layers 3 to 5 go to 1 to 3; layerCount is 4.
            const int packed = std::max(layer - frame.baseLayers + 1, 0);
            info.layers[packed] +=
                static_cast<uint32_t>(kZantSubframes * zant_layer_desc(layer, frame, 0).Bits());
        }
        info.layerCount = static_cast<uint32_t>(frame.layers - frame.baseLayers + 1);
    }
    info.total = std::accumulate(info.layers.begin(), info.layers.end(), 0u);
    return info;
}

}  // namespace

// Needs a valid mode: std::clamp is undefined when its upper bound is below the lower.
tZantFrameParams::tZantFrameParams(const tZantModeRecord& mode)
    : layers(mode.mode + 1),
      baseLayers(std::clamp(mode.base, 0, mode.mode) + 1),
      type(mode.dtx ? tZantFrameType::SpeechDtx : tZantFrameType::Speech) {}

uint32_t tZantFrameInfo::FirstClasses(int count) const {
    return std::accumulate(classes.begin(), classes.begin() + count, 0u);
}

tZantLayerDesc zant_layer_desc(int layer, const tZantFrameParams& frame, int subframe) {
    if (layer == 0 && frame.onset[subframe]) return kOnsetLayer;
    return (frame.baseLayers > 1 ? kMoreBaseLayers : kOneBaseLayer)[layer];
}

void zant_set_layer_descs(tZantFrameParams& frame) {
    for (int s = 0; s < kZantSubframes; ++s)
        for (int layer = 0; layer < frame.layers; ++layer)
            frame.pulses[s][layer].desc = zant_layer_desc(layer, frame, s);
}

// Needs zant_set_layer_descs beforehand: the pulse fields take their widths from the descriptors
// in the frame, while the returned sizes are derived anew.
tZantFrameInfo zant_write_frame(tZantFrameParams& frame, tZantBitWriter& out) {
    // None has to leave here, since HeadFields would turn it into Sid.
    if (frame.type == tZantFrameType::None) return {};
    tFieldWriter io{out};
    HeadFields(io, frame);
    if (frame.type != tZantFrameType::Sid) {
        CoreFields(io, frame, kZantClasses);
        for (int layer = 1; layer < frame.layers; ++layer) LayerFields(io, frame, layer);
    }
    return FrameInfo(frame);
}

bool zant_read_frame(tZantFrameParams& frame, int classes, tZantBitReader& in) {
    tFieldReader io{in};
    HeadFields(io, frame);
    if (frame.type != tZantFrameType::Sid) {
        zant_set_layer_descs(frame);
        CoreFields(io, frame, classes == kZantWholeFrame ? kZantClasses : classes);
        if (classes == kZantWholeFrame)
            for (int layer = 1; layer < frame.layers; ++layer) LayerFields(io, frame, layer);
    }
    return !in.IsOverrun();
}

// The head is enough, as the sizes depend on nothing behind it. On false, info is left untouched.
bool zant_frame_info(const tZantModeRecord& mode, tZantBitReader in, tZantFrameInfo& info) {
    if (!mode.IsValid()) return false;
    tZantFrameParams frame(mode);
    tFieldReader io{in};
    HeadFields(io, frame);
    if (in.IsOverrun()) return false;
    info = FrameInfo(frame);
    return true;
}
