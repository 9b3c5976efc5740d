#pragma once

#include <array>
#include <cstdint>

#include "codecs/zant/zant_bit_cursor.h"

// One coded frame: its parameters and where each of them lies.
//
// The core (pulse layers 0 to baseLayers - 1 and all else) comes first, cut into seven classes by
// how much a loss of them hurts; then one enhancement layer after the other.

constexpr int kZantOrder = 20;
constexpr int kZantFrame = 320;
constexpr int kZantSubframe = 80;
constexpr int kZantSubframes = 4;
constexpr int kZantModes = 6;
constexpr int kZantClasses = 7;
constexpr int kZantMaxFrameBytes = 97;
constexpr int kZantMaxCopyBytes = 30;  // a frame of mode 0, whole
constexpr int kZantMaxPulses = 6;

using tZantLsf = std::array<float, kZantOrder>;  // ascending, 1 is half the sampling rate
using tZantLpc = std::array<float, kZantOrder>;  // a1 to a20 of 1 + a1 z^-1 + ...
using tZantVector = std::array<float, kZantSubframe>;

struct tZantModeRecord {
    int mode = 0;
    int base = 0;  // base layers - 1; 0 in all that our encoder sends
    bool dtx = false;

    bool IsValid() const { return mode >= 0 && mode < kZantModes; }
    bool operator==(const tZantModeRecord&) const = default;
};

enum class tZantFrameType {
    Speech,
    SpeechDtx,  // speech, where silence would be marked
    Sid,        // describes the background noise
    None,       // not sent
};

struct tZantLayerDesc {
    uint8_t pulses = 0;
    uint8_t positionBits = 0;
    uint8_t gainBits = 0;

    int Bits() const { return pulses + positionBits + gainBits; }  // a sign for each pulse
};

struct tZantLayerCode {
    tZantLayerDesc desc;
    uint32_t position = 0;
    uint32_t gainIndex = 0;
    uint32_t signs = 0;
};

struct tZantPitchCode {
    uint32_t lagCode = 0;
    uint32_t gainIndex = 0;
    uint32_t smoothing = 0;
};

struct tZantLsfIndex {
    uint64_t index = 0;  // its lowest 4 bits choose the class of spectra
    uint32_t bits = 0;
};

struct tZantFrameParams {
    tZantFrameParams() = default;
    explicit tZantFrameParams(const tZantModeRecord& mode);

    int layers = 1;
    int baseLayers = 1;
    tZantFrameType type = tZantFrameType::Speech;
    std::array<uint32_t, kZantSubframes> pitch{};  // flags: uses the adaptive codebook
    std::array<uint32_t, kZantSubframes> onset{};  // flags: the sound rises
    uint32_t pattern = 0;                          // how the spectrum moves within the frame
    tZantLsfIndex lsf;
    uint32_t sidEnergy = 0;
    std::array<tZantPitchCode, kZantSubframes> pitchCode{};
    std::array<std::array<tZantLayerCode, kZantModes>, kZantSubframes> pulses{};

    // The lag of this subframe is coded as a difference.
    bool HasRelativeLag(int subframe) const { return subframe % 2 == 1 && pitch[subframe - 1]; }
};

// Sizes in bits.
struct tZantFrameInfo {
    uint32_t total = 0;  // 0: not sent
    std::array<uint32_t, kZantClasses> classes{};
    std::array<uint32_t, kZantModes> layers{};  // the core, then the enhancement layers
    uint32_t layerCount = 0;

    uint32_t FirstClasses(int count) const;
};

tZantLayerDesc zant_layer_desc(int layer, const tZantFrameParams& frame, int subframe);

// Fills in the descriptors of all layers; the onset flags must be known.
void zant_set_layer_descs(tZantFrameParams& frame);

tZantFrameInfo zant_write_frame(tZantFrameParams& frame, tZantBitWriter& out);

// `classes` is how many of the core's classes are there; the enhancement layers are read only from
// a whole frame. False when the data ends early.
constexpr int kZantWholeFrame = -1;
bool zant_read_frame(tZantFrameParams& frame, int classes, tZantBitReader& in);

// Learns the sizes of the frame at the reader, which stays where it is. False for a bad mode or
// when the data ends within what describes the sizes.
bool zant_frame_info(const tZantModeRecord& mode, tZantBitReader in, tZantFrameInfo& info);
