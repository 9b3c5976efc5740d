#pragma once

#include <cstdint>

// What a decoder tells and is told about its participants. Ticks are 1/8000 s.

struct tParticipantParams {
    uint32_t minimumDelay = 0;  // ticks
    bool adaptivePlayout = true;
    bool lossConcealment = true;  // else a lost frame is silent
    bool mute = false;
    uint32_t channelId = 0;
    uint32_t mixGroup = 0;
    uint32_t mixTag = 0;  // a channel handle
    float gain = 1;
    float mixGain = 1;
};

struct tParticipantInfo {
    uint32_t codecType = 0;
    uint32_t payloadType = 255;  // 255: none yet
    uint32_t silenceMs = 0;      // since the last packet, when nothing is left to play
    uint32_t bufferedTicks = 0;
};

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
    uint32_t mediaRate = 0;  // bytes per second, like the next
    uint32_t overheadRate = 0;
    uint32_t elapsedMs = 0;
};

struct tJitterStatistics {
    float targetDelayMs = 0;
    float maximumDelayMs = 0;
    uint32_t collapseCount = 0;
    uint32_t collapsedFrames = 0;
    uint32_t bufferedTicks = 0;
};
