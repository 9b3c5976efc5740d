// What is known of those who are seen in a channel, and how they are shown.
#include <algorithm>

#include "engine/channel_video.h"
#include "engine/media_engine.h"

namespace {

// Bits shared by flags and mask of the decode settings: the mask says which options are meant, the
// flags whether they are on.
enum DecodeFlag : uint32_t { kDeblock = 1, kDering = 2, kHideKeyPictures = 4, kKeepState = 8 };

}  // namespace

// Gathers copies of the participant's info, counters and parameters. Both checks come before out
// is cleared, so a failed call leaves the client's record as it was.
uint32_t tChannelVideo::GetStatistics(uint32_t participant, tZelVideoStatistics& out) {
    const auto found = decoder_->GetParticipant(participant);
    if (!found)
        return channel_.Fail(ZEL_NO_PARTICIPANT,
                             "GetStatistics[video]: participant %u isn't registered", participant);
    const tVideoParticipantInfo info = found->GetInfo();
    // Null when neither codec manager knows the type, which ends the call as a failure.
    const char* const codec = GetCodecName(info.codecType);
    if (!codec) return channel_.Fail(ZEL_FAILED, "GetStatistics[video]: can't get decoder info");
    const tVideoParticipantStats counts = found->GetStatistics();
    const tImageFormat format = found->GetParams().format.value_or(tImageFormat{});
    out = {};
    out.codec = codec;
    out.payload_type = info.payloadType;
    out.width = format.width;
    out.height = format.height;
    out.received = counts.totals.packets;
    out.lost = counts.repair.lost;
    out.rebuilt = counts.repair.rebuilt;
    out.retransmitted = counts.repair.resent;
    out.media_bytes = counts.totals.payloadBytes;
    out.total_bytes = counts.totals.bytes;
    out.pictures = counts.totals.pictures;
    out.key_pictures = counts.totals.keyPictures;
    out.media_rate = counts.rates.payloadBytes;
    out.total_rate = counts.rates.bytes;
    out.picture_rate = counts.rates.milliPictures;
    out.packet_rate = counts.rates.milliPackets;
    out.jitter = counts.jitter;
    out.hold = counts.retransmitHold;
    out.buffered = counts.bufferedSpan;
    out.restarts = counts.repair.restarts;
    return ZEL_OK;
}

// An unknown participant is passed over without an error.
void tChannelVideo::ResetStatistics(uint32_t participant) {
    if (const auto found = decoder_->GetParticipant(participant)) found->ResetStatistics();
}

// Turns masked bits into optional fields. With mask 3 and flags 1, deblock becomes true and dering
// false, while the other two stay unset because they weren't mentioned.
void tChannelVideo::ApplyDecodeSettings(tParticipantSink& participant,
                                        const tZelDecodeSettings& settings) {
    tVideoParticipantParams params;
    const auto take = [&](uint32_t flag, std::optional<bool>& field) {
        if (settings.mask & flag) field = (settings.flags & flag) != 0;
    };
    take(kDeblock, params.deblock);
    take(kDering, params.dering);
    take(kHideKeyPictures, params.hideKeyPictures);
    take(kKeepState, params.keepState);
    participant.SetParams(params);
}

// Participant 0 means the channel's stored settings: they are merged and kept, and no participant
// is touched here. Any other id gets just the given settings, without a merge with the stored
// ones.
uint32_t tChannelVideo::SetDecodeSettings(uint32_t participant,
                                          const tZelDecodeSettings& settings) {
    const tLogScope scope(&log_, kLogFull,
                          "%s: tMediaChannel::SetVideoDecodeSettings(id=%u f=%08X fm=%08X)",
                          channel_.GetName(), participant, settings.flags, settings.mask);
    if (participant == 0) {
        const tLockGuard guard(channel_.GetLock());
        // Bits outside the mask survive. Stored flags 5 with new mask 6 and flags 2 give (5 & ~6)
        // | 2 = 3.
        decodeSettings_.flags =
            (decodeSettings_.flags & ~settings.mask) | (settings.flags & settings.mask);
        // Only grows: an option once chosen stays chosen, even when it is later switched off.
        decodeSettings_.mask |= settings.mask;
        return ZEL_OK;
    }
    const auto found = decoder_->GetParticipant(participant);
    if (!found) {
        log_.Print(kLogErrors, "Participant %u isn't registered", participant);
        return ZEL_NO_PARTICIPANT;
    }
    ApplyDecodeSettings(*found, settings);
    log_.Print(kLogFull, "Settings changed to f=%08X (mask=%08X)", settings.flags, settings.mask);
    return ZEL_OK;
}

// For participant 0 the mask tells which options were ever chosen. For others it is always all
// four bits, 15, and an option that is unset reads as off.
uint32_t tChannelVideo::GetDecodeSettings(uint32_t participant, tZelDecodeSettings& settings) {
    if (participant == 0) {
        const tLockGuard guard(channel_.GetLock());
        settings = decodeSettings_;
        return ZEL_OK;
    }
    const auto found = decoder_->GetParticipant(participant);
    if (!found)
        return channel_.Fail(ZEL_NO_PARTICIPANT,
                             "GetVideoDecodeSettings: participant %u isn't registered",
                             participant);
    // One copy for all the bits, so that they belong to the same moment.
    const tVideoParticipantParams params = found->GetParams();
    const auto bit = [](uint32_t flag, const std::optional<bool>& field) {
        return field.value_or(false) ? flag : 0;
    };
    settings.flags = bit(kDeblock, params.deblock) | bit(kDering, params.dering) |
                     bit(kHideKeyPictures, params.hideKeyPictures) |
                     bit(kKeepState, params.keepState);
    settings.mask = kDeblock | kDering | kHideKeyPictures | kKeepState;
    return ZEL_OK;
}
