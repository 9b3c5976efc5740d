#pragma once

#include <cstdint>

// What a decoder tells and is told about its participants. Ticks are 1/8000 s.

struct tParticipantParams {
    static constexpr uint32_t kSize = 44;

    static constexpr uint32_t kParticipantId = 0x1;  // bits of `mask`
    static constexpr uint32_t kMinimumDelay = 0x2;
    static constexpr uint32_t kPlayoutMode = 0x4;
    static constexpr uint32_t kAdaptivePlayout = 0x8;
    static constexpr uint32_t kLossConcealment = 0x10;
    static constexpr uint32_t kReserved = 0x20;
    static constexpr uint32_t kChannelId = 0x40;
    static constexpr uint32_t kMixGroup = 0x80;
    static constexpr uint32_t kMixTag = 0x100;
    static constexpr uint32_t kMute = 0x200;
    static constexpr uint32_t kGain = 0x400;
    static constexpr uint32_t kMixGain = 0x800;

    uint32_t size = kSize;
    uint32_t mask = 0;
    uint32_t participantId = 0;  // with its bit the record concerns one participant, else all
    uint32_t minimumDelay = 0;   // ticks
    uint32_t playoutMode = 0;    // 3 switches adaptive playout off
    uint8_t adaptivePlayout = 0;
    uint8_t lossConcealment = 0;  // 0: a lost frame is silent
    uint8_t reserved = 0;
    uint8_t mute = 0;
    uint32_t channelId = 0;
    uint32_t mixGroup = 0;
    uint32_t mixTag = 0;  // a channel handle
    float gain = 0;
    float mixGain = 0;

    void CopyFields(const tParticipantParams& from, uint32_t fields) {
        if (fields & kParticipantId) participantId = from.participantId;
        if (fields & kMinimumDelay) minimumDelay = from.minimumDelay;
        if (fields & kPlayoutMode) playoutMode = from.playoutMode;
        if (fields & kAdaptivePlayout) adaptivePlayout = from.adaptivePlayout;
        if (fields & kLossConcealment) lossConcealment = from.lossConcealment;
        if (fields & kChannelId) channelId = from.channelId;
        if (fields & kMixGroup) mixGroup = from.mixGroup;
        if (fields & kMixTag) mixTag = from.mixTag;
        if (fields & kMute) mute = from.mute;
        if (fields & kGain) gain = from.gain;
        if (fields & kMixGain) mixGain = from.mixGain;
    }
};
static_assert(sizeof(tParticipantParams) == tParticipantParams::kSize);

struct tParticipantInfo {
    static constexpr uint32_t kSize = 32;

    uint32_t size = kSize;
    uint32_t mask = 0;
    uint32_t codecType = 0;
    uint32_t payloadType = 255;    // 255: none yet
    uint32_t silenceMs = 0;        // since the last packet, when nothing is left to play
    uint32_t decodedTimestamp = 0;  // 0 before the first decode, like the next but one
    uint32_t bufferedTicks = 0;
    uint32_t decodedAtMs = 0;
};
static_assert(sizeof(tParticipantInfo) == tParticipantInfo::kSize);

// Where playout stands: the last packet decoded, and what was played since.
struct tLastPacketInfo {
    uint8_t payloadType = 255;
    uint64_t rtpTimestamp = 0;
    uint64_t wallClock = 0;      // NTP, 0 when the packet had none
    uint32_t playedSamples = 0;  // counted at 16 kHz
};

struct tPacketCounters {
    uint32_t received = 0;
    uint32_t lost = 0;
    uint32_t rebuilt = 0;
    uint32_t rejected = 0;
    uint32_t tooLate = 0;
    uint32_t outOfWindow = 0;
};

struct tParticipantStatistics {
    tPacketCounters packets;
    uint32_t mediaBytes = 0;
    uint32_t bytesWithOverhead = 0;
    uint32_t mediaRate = 0;  // bytes per second, like the next two
    uint32_t overheadRate = 0;
    uint32_t totalRate = 0;
    uint32_t elapsedMs = 0;
    uint32_t timing1 = 0;
    uint32_t timing2 = 0;
    float lossIndicator = 0;  // 0.0 to 1.0
};

struct tJitterStatistics {
    float targetDelayMs = 0;
    float maximumDelayMs = 0;
    uint32_t collapseCount = 0;
    uint32_t collapsedFrames = 0;
    uint32_t bufferedTicks = 0;
};
