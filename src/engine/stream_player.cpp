/*
 * Plays a source through an output channel of the mixer. Create() registers the player, and Open()
 * makes the reader and hands the player to the mixer, which then pulls sound with GetAudio() on
 * the audio thread. Either side can end it: OnStop() deletes the output, and OnOutputDeleted()
 * turns the mixer's release into a Stop(). Both sides and the parameter calls use the output
 * pointer, so it is atomic.
 */
#include "engine/stream_player.h"

#include <algorithm>
#include <utility>

#include "engine/media_engine.h"
#include "media/fade.h"

uint32_t tStreamPlayer::Create(tMediaEngine& engine, const tZelPlayer& params, uint32_t& id) {
    tiExtendedIO* const io = engine.GetAudio().GetExtendedIO();
    if (!io) return ZEL_NO_ENGINE;
    const auto player = std::make_shared<tStreamPlayer>(engine, params);
    // Registered first, so that what it reports from the audio thread has its id.
    const uint32_t newId = engine.GetObjects().Register(player);
    if (const uint32_t result = player->Open(*io, params)) {
        // The registry holds a reference by now, so returning alone wouldn't get rid of the failed
        // player.
        player->Stop();
        return result;
    }
    id = newId;
    return ZEL_OK;
}

// A field without its mask bit gets a default: gain 1.0, the own target, neither paused nor muting
// the microphone. The speaker is on by default only for ZEL_TARGET_OWN. A player made paused
// starts with silent_ set, so it is silent at once and has nothing to fade out. silent_ and
// speaker_ are computed from paused_ and target_, which must stay declared before them.
tStreamPlayer::tStreamPlayer(tMediaEngine& engine, const tZelPlayer& params)
    : tApiObject(kType),
      notifications_(engine.GetNotifications()),
      paused_((params.mask & ZEL_PLAYER_PAUSED) && params.paused),
      silent_(paused_),
      gain_(params.mask & ZEL_PLAYER_GAIN ? params.gain : 1.0f),
      target_(params.mask & ZEL_PLAYER_TARGET ? params.target : uint32_t{ZEL_TARGET_OWN}),
      targetId_(params.mask & ZEL_PLAYER_TARGET ? params.target_id : 0),
      speaker_(params.mask & ZEL_PLAYER_SPEAKER ? params.speaker != 0 : target_ == ZEL_TARGET_OWN),
      muteMic_((params.mask & ZEL_PLAYER_MUTE_MIC) && params.mute_mic) {}

uint32_t tStreamPlayer::Open(tiExtendedIO& io, const tZelPlayer& params) {
    // The result if the source can't be made and no other code is set.
    uint32_t error = ZEL_NO_MEMORY;
    auto source = tAudioStreamSource::Create(params, error);
    if (!source) return error;
    reader_ = tSoundStreamReader::Create(std::move(source));
    if (!reader_->IsReady()) {
        reader_->GetSource().ForgetClient();
        return ZEL_NO_FILE;
    }
    tExtendedIOChannelParams channel;
    channel.mask = tExtendedIOChannelParams::kRate | tExtendedIOChannelParams::kGain |
                   tExtendedIOChannelParams::kMuteSpk | tExtendedIOChannelParams::kMuteMic;
    channel.rateCode = reader_->GetSource().GetRate();
    channel.gain = gain_;
    channel.muteSpk = !speaker_;
    channel.muteMic = muteMic_;
    if (target_ == ZEL_TARGET_CHANNEL) {
        channel.mask |= tExtendedIOChannelParams::kChannelId;
        channel.channelId = targetId_;
    } else if (target_ == ZEL_TARGET_GROUP) {
        channel.mask |= tExtendedIOChannelParams::kMixGroup;
        channel.mixGroup = targetId_;
    }
    // The audio thread may call back before this returns, so the reader and the other fields must
    // be complete here.
    output_ = io.RegisterOutputChannel(kPlayerOutput + target_, channel, *this);
    // Null counts as a failure only if the player hasn't been stopped meanwhile.
    if (!output_ && !IsStopped()) {
        reader_->GetSource().ForgetClient();
        return ZEL_FAILED;
    }
    // A very short sound may be over already.
    if (IsStopped()) OnStop();
    return ZEL_OK;
}

void tStreamPlayer::OnStop() {
    // With exchange() only one caller gets the output to delete. If the player stops while it is
    // still being registered, OnStop() finds null here, and Open() calls it again once the pointer
    // is stored.
    if (tiExtendedOutput* const output = output_.exchange(nullptr)) output->DeleteOutput();
}

uint32_t tStreamPlayer::GetAudio(std::span<int16_t> out, uint32_t& rateCode) {
    rateCode = reader_->GetSource().GetRate();
    // Read once, so that a change from another thread can't make the test, the fade and silent_
    // disagree within a block.
    const bool pauses = paused_;
    // Silence is reported as a full block, because a count of 0 would end the player. The reader
    // isn't touched, so a paused sound goes on where it was.
    if ((pauses && silent_) || IsLeaving()) {
        std::ranges::fill(out, int16_t{0});
        return static_cast<uint32_t>(out.size());
    }
    size_t count;
    {
        const CallbackScope scope(*this);
        count = reader_->Read(out);
    }
    // Each change of the pause fades one block. The first block after pausing is still read and
    // faded out, and silent_ then keeps the following ones silent; the first after resuming is
    // read and faded in.
    if (std::exchange(silent_, pauses) != pauses)
        (pauses ? FadeOut : FadeIn)(0, static_cast<uint32_t>(count), out.first(count));
    // With nothing the mixer lets go of the player.
    if (count == 0) notifications_.PostChannelEvent(ZEL_EVENT_PLAYER_END, GetId(), 0);
    return static_cast<uint32_t>(count);
}

// The last reference may go here: the mixer doesn't use a reader after this call.
void tStreamPlayer::OnOutputDeleted() {
    Stop();
}

uint32_t tStreamPlayer::GetParams(tZelPlayer& params) {
    constexpr uint32_t kOwn = ZEL_PLAYER_GAIN | ZEL_PLAYER_PAUSED | ZEL_PLAYER_SPEAKER |
                              ZEL_PLAYER_TARGET | ZEL_PLAYER_MUTE_MIC;
    // Saved because the mask is overwritten with what was answered: the source's fields and those
    // of the player that were asked for.
    const uint32_t asked = params.mask;
    params.mask = reader_->GetSource().GetParams(params) | (asked & kOwn);
    if (asked & ZEL_PLAYER_GAIN) params.gain = gain_;
    if (asked & ZEL_PLAYER_PAUSED) params.paused = paused_;
    if (asked & ZEL_PLAYER_SPEAKER) params.speaker = speaker_;
    if (asked & ZEL_PLAYER_MUTE_MIC) params.mute_mic = muteMic_;
    if (asked & ZEL_PLAYER_TARGET) {
        params.target = target_;
        params.target_id = targetId_;
    }
    return ZEL_OK;
}

uint32_t tStreamPlayer::SetParams(tZelPlayer& params) {
    const uint32_t asked = params.mask;
    params.mask = reader_->GetSource().SetParams(params);
    if (asked & ZEL_PLAYER_PAUSED) {
        paused_ = params.paused != 0;
        params.mask |= ZEL_PLAYER_PAUSED;
    }
    tExtendedIOChannelParams channel;
    if (asked & ZEL_PLAYER_GAIN) channel.mask |= tExtendedIOChannelParams::kGain;
    if (asked & ZEL_PLAYER_SPEAKER) channel.mask |= tExtendedIOChannelParams::kMuteSpk;
    if (asked & ZEL_PLAYER_MUTE_MIC) channel.mask |= tExtendedIOChannelParams::kMuteMic;
    channel.gain = params.gain;
    channel.muteSpk = params.speaker == 0;
    channel.muteMic = params.mute_mic != 0;
    tiExtendedOutput* const output = output_;
    // Without an output, or when the mixer refuses, gain, speaker and microphone keep their old
    // values and their bits aren't added to the mask. The result is ZEL_OK all the same, so the
    // mask tells the client what was taken.
    if (channel.mask == 0 || !output || !output->SetParams(channel)) return ZEL_OK;
    if (asked & ZEL_PLAYER_GAIN) gain_ = params.gain;
    if (asked & ZEL_PLAYER_SPEAKER) speaker_ = params.speaker != 0;
    if (asked & ZEL_PLAYER_MUTE_MIC) muteMic_ = params.mute_mic != 0;
    params.mask |= asked & (ZEL_PLAYER_GAIN | ZEL_PLAYER_SPEAKER | ZEL_PLAYER_MUTE_MIC);
    return ZEL_OK;
}
