// Codecs and payload types of a channel.
#include <strings.h>

#include <algorithm>

#include "base/rate_codes.h"
#include "engine/codec_options.h"
#include "engine/media_channel.h"
#include "engine/media_engine.h"

namespace {

// A name tied to one codec type, whatever the engine or the encoder knows. The table is read both
// ways: FindCodecByName goes from name to type and GetPayloadName from type to name, so a new
// entry takes effect in both.
struct FixedName {
    const char* name;
    uint32_t codecType;
};
constexpr FixedName kFixedNames[] = {
    {"tavrel-ars", TAV_STAT}, {"parityfec", TAV_FEC},   {"telephone-event", CT_DTMF},
    {"red", CT_REDUNDANT},    {"cn", CT_COMFORT_NOISE},
};
// Not in kFixedNames because it has no single codec type: FindCodecByName adds the payload type to
// CT_APPLICATION, and GetPayloadName turns that whole kind back into this one name.
constexpr const char* kApplicationName = "tavrel-app-data";

// Lies outside 0 to 127, the range AssignPayloadType accepts, so it can't be mistaken for an
// assigned type.
constexpr uint8_t kNoPayloadType = 255;

// The first entry wins if a codec type is listed twice. The pointer leads into the caller's list
// and is good only while that list lives; null means there is no entry.
const tPayloadTypeItem* FindCodec(std::span<const tPayloadTypeItem> items, uint32_t codecType) {
    const auto item = std::ranges::find(items, codecType, &tPayloadTypeItem::codecType);
    return item == items.end() ? nullptr : &*item;
}

// Each value goes into params together with its mask bit, so what the record doesn't announce
// stays out of the change. The activity option shares the client's option word with the codec
// options but has its own field in params, hence the separate branch.
void SetCodecOptions(const tZelAudioEncoder& encoder, tAudioEncoderParams& params) {
    // The bits the caller speaks about. Without ZEL_ENCODER_OPTIONS this is 0, and both option
    // branches below are skipped whatever option_mask holds.
    const uint32_t meant = encoder.mask & ZEL_ENCODER_OPTIONS ? encoder.option_mask : 0;
    if (encoder.mask & ZEL_ENCODER_VALUE) {
        params.codecFormat.mask |= tSoundFormat::kMode;
        params.codecFormat.mode = encoder.value;
    }
    if (meant & kCodecOptions) {
        params.codecFormat.mask |= tSoundFormat::kOptions;
        params.codecFormat.optionMask = SwapCodecOptions(meant & kCodecOptions);
        // A value bit counts only if its mask bit is set too: options 3 with option_mask 1 leaves
        // at most bit 0.
        params.codecFormat.options = SwapCodecOptions(encoder.options & meant & kCodecOptions);
    }
    // Decided after both format branches, so a record with nothing but the activity option leaves
    // the codec format alone.
    if (params.codecFormat.mask != 0) params.mask |= tAudioEncoderParams::kCodecFormat;
    if (meant & kActivityOption) {
        params.mask |= tAudioEncoderParams::kActivityMarking;
        params.activityMarking = (encoder.options & kActivityOption) != 0;
    }
}

}  // namespace

// Case doesn't matter, and types without a name are skipped. This searches the encoder's own list,
// while FindCodecByName asks the engine.
uint32_t tMediaChannel::FindEncoderCodec(const char* name) {
    const tEncoderCodecList& codecs = audio_.Encoder().GetCodecList();
    // Without a buffer Enumerate answers the number of codecs; the second call fills the buffer,
    // and the resize cuts it to the count that call reports.
    std::vector<uint32_t> types(codecs.Enumerate(nullptr, 0, 0));
    types.resize(codecs.Enumerate(types.data(), static_cast<uint32_t>(types.size()), 0));
    for (const uint32_t type : types) {
        const char* const candidate = codecs.GetName(type);
        if (candidate && strcasecmp(candidate, name) == 0) return type;
    }
    return CT_NONE;
}

// The codec that the record names, or else the current one.
uint32_t tMediaChannel::ChooseCodec(const tZelAudioEncoder& encoder, uint32_t& codecType,
                                    tAudioEncoderParams& params) {
    // The current type is only read, for ChooseGrouping and AssignPayloadType to work with.
    // kCodecType stays out of params, so the encoder isn't told to change its codec.
    if ((encoder.mask & ZEL_ENCODER_CODEC) == 0) {
        tAudioEncoderParams current;
        current.mask = tAudioEncoderParams::kCodecType;
        if (audio_.Encoder().GetParams(current) != 0) return ZEL_FAILED;
        codecType = current.codecType;
        return ZEL_OK;
    }
    // A record that announces a codec but has a null name ends up as CT_NONE and is refused like
    // an unknown name.
    codecType = encoder.codec ? FindEncoderCodec(encoder.codec) : uint32_t{CT_NONE};
    if (codecType == CT_NONE) {
        log_.Print(kLogErrors, "Can't find codec %s(%X)", encoder.codec ? encoder.codec : "",
                   codecType);
        return ZEL_INVALID;
    }
    params.mask |= tAudioEncoderParams::kCodecType;
    params.codecType = codecType;
    return ZEL_OK;
}

// Turns a packet duration into whole codec frames, rounding down. With frames of 20, a duration of
// 60 gives 3 and 50 gives 2, while 10 gives 0 and is refused.
uint32_t tMediaChannel::ChooseGrouping(uint32_t duration, uint32_t codecType,
                                       tAudioEncoderParams& params) {
    tChannelAudio::tCodecInfo oneFrame;
    if (!audio_.GetCodecInfo(codecType, 1, oneFrame)) {
        log_.Print(kLogErrors, "Can't get codec info");
        return ZEL_FAILED;
    }
    // A codec that reports no frame duration gets 0 here, which avoids a division by zero and is
    // refused just below.
    params.grouping = oneFrame.duration ? duration / oneFrame.duration : 0;
    if (params.grouping == 0) {
        log_.Print(kLogErrors, "Invalid value (%u) of groupping", duration);
        return ZEL_INVALID;
    }
    params.mask |= tAudioEncoderParams::kGrouping;
    return ZEL_OK;
}

// The three numbers form one scheme and replace the current one together, so the caller has to
// fill in all of them even to change one.
uint32_t tMediaChannel::ChooseFec(const tZelAudioEncoder& encoder, tAudioEncoderParams& params) {
    if (encoder.fec_data > tFecScheme::kMaxData || encoder.fec_parity > tFecScheme::kMaxParity) {
        log_.Print(kLogErrors, "Invalid value (%u+%u,i=%u) of FEC", encoder.fec_data,
                   encoder.fec_parity, encoder.fec_interleave);
        return ZEL_INVALID;
    }
    params.mask |= tAudioEncoderParams::kFecType;
    params.fecType = {encoder.fec_data, encoder.fec_parity, encoder.fec_interleave};
    return ZEL_OK;
}

// Works in two steps: the Choose methods and SetCodecOptions collect the wanted changes in params,
// then SetEncoderParams applies them in one go. The payload type follows, as it belongs to the
// session and not to the encoder.
uint32_t tMediaChannel::SetEncoder(const tZelAudioEncoder& encoder) {
    const bool named = (encoder.mask & ZEL_ENCODER_CODEC) && encoder.codec;
    // Declared before the lock guard and so destroyed after it: the scope ends when the channel
    // lock is already released.
    const tLogScope scope(&log_, kLogFull, "%s: tMediaChannel::SetEncoder(audio:%s)", GetName(),
                          named ? encoder.codec : "");
    const tLockGuard guard(lock_);
    if (!audio_.IsOpen()) return ZEL_FAILED;

    tAudioEncoderParams params;
    uint32_t codecType = CT_NONE;
    // This must come first, because the grouping and the payload type below depend on codecType,
    // also when the record names no codec.
    uint32_t result = ChooseCodec(encoder, codecType, params);
    if (result == ZEL_OK && (encoder.mask & ZEL_ENCODER_DURATION)) {
        result = ChooseGrouping(encoder.duration, codecType, params);
    }
    if (result == ZEL_OK && (encoder.mask & ZEL_ENCODER_FEC)) result = ChooseFec(encoder, params);
    // Nothing has reached the encoder yet, so a bad codec, duration or FEC scheme leaves it as it
    // was.
    if (result != ZEL_OK) return result;
    SetCodecOptions(encoder, params);

    // The mask is 0 when the record carries, say, only a payload type; then the encoder isn't
    // touched.
    if (params.mask != 0 && !audio_.SetEncoderParams(params)) {
        log_.Print(kLogErrors, "Can't set encoder params");
        return ZEL_FAILED;
    }
    // Stays set until SetRtpTimestamp clears it.
    if (encoder.mask & ZEL_ENCODER_CODEC) encoderChanged_ = true;
    // With no codec in the record this gives the current codec a new payload type.
    if ((encoder.mask & ZEL_ENCODER_PAYLOAD_TYPE) &&
        !AssignPayloadType(codecType, encoder.payload_type)) {
        log_.Print(kLogErrors, "Can't set payload (%d) for codec (%X)",
                   static_cast<int>(encoder.payload_type), codecType);
        return ZEL_FAILED;
    }
    // The session lock is taken inside the channel lock. Code that needs both has to keep this
    // order, or two threads could each wait for the other.
    const tLockGuard session(session_.GetLock());
    engine_.GetArs().OnEncoderChanged(Clock::System().TickMs(), handle_);
    return ZEL_OK;
}

// In both maps, which keep their other entries.
bool tMediaChannel::AssignPayloadType(uint32_t codecType, uint32_t payloadType) {
    // RTP has 7 bits for the payload type. The check also keeps the cast to uint8_t below from
    // cutting a larger number, such as 300, down to 44.
    if (payloadType > 127) return false;
    // Both entries name the same codec, first with kNoPayloadType and then with the new type, so
    // their order matters. The same list goes in for the peer and the own map.
    const tPayloadTypeItem items[] = {{codecType, kNoPayloadType, 0},
                                      {codecType, static_cast<uint8_t>(payloadType), 0}};
    if (!session_.SetPayloadTypes(items, items, tSession::kKeepPeerMap | tSession::kKeepOwnMap)) {
        return false;
    }
    log_.Print(kLogFull, "New payload (%u) is assigned for codec(%X)", payloadType, codecType);
    return true;
}

// Reads the encoder's state back into the client's form, the reverse of SetEncoder. The record is
// written only once nothing can fail any more, so after an error the caller's values are intact.
uint32_t tMediaChannel::GetEncoder(tZelAudioEncoder& encoder) {
    const tLockGuard guard(lock_);
    tAudioEncoderParams params;
    // GetParams is asked for just these fields; a field read further down needs its bit here.
    params.mask = tAudioEncoderParams::kCodecType | tAudioEncoderParams::kFecType |
                  tAudioEncoderParams::kGrouping | tAudioEncoderParams::kActivityMarking |
                  tAudioEncoderParams::kCodecFormat;
    if (!audio_.IsOpen() || audio_.Encoder().GetParams(params) != 0) {
        log_.Print(kLogErrors, "tMediaChannel::GetEncoder: Can't get encoder params");
        return ZEL_FAILED;
    }
    tChannelAudio::tCodecInfo info;
    // Asked with the current grouping, where ChooseGrouping asks with 1, so the duration reported
    // below is that of a whole packet.
    if (!audio_.GetCodecInfo(params.codecType, params.grouping, info)) {
        log_.Print(kLogErrors, "tMediaChannel::GetEncoder: Can't get encoder info");
        return ZEL_FAILED;
    }
    tPayloadLists lists;
    // A missing entry is no error: the record then reports the payload type as 0xFFFFFFFF.
    const auto* const payload =
        GetPayloadLists(lists) ? FindCodec(lists.Own(), params.codecType) : nullptr;

    encoder = {};
    encoder.mask = ZEL_ENCODER_CODEC | ZEL_ENCODER_PAYLOAD_TYPE | ZEL_ENCODER_RATE |
                   ZEL_ENCODER_DURATION | ZEL_ENCODER_VALUE | ZEL_ENCODER_FEC | ZEL_ENCODER_OPTIONS;
    encoder.codec = audio_.Encoder().GetCodecList().GetName(params.codecType);
    encoder.payload_type = payload ? payload->payloadType : 0xFFFFFFFF;
    // Called for what it stores in rate; its answer is ignored, and the reset above covers the
    // case that it stores nothing.
    IsValidSampleRateCode(info.rateCode, &encoder.rate);
    encoder.duration = info.duration;
    encoder.value = params.codecFormat.mode;
    encoder.fec_data = params.fecType.dataCount;
    encoder.fec_parity = params.fecType.parityCount;
    encoder.fec_interleave = params.fecType.interleave;
    encoder.options = SwapCodecOptions(params.codecFormat.options) |
                      (params.activityMarking ? kActivityOption : 0);
    // The activity bit is added without a condition, because the marking is read on every call and
    // its value in options is therefore always meaningful.
    encoder.option_mask = SwapCodecOptions(params.codecFormat.optionMask) | kActivityOption;
    return ZEL_OK;
}

// The fixed names come first, then the application name, and the engine's codecs last, so an
// engine codec can't take over one of the names above it. The name must not be null.
uint32_t tMediaChannel::FindCodecByName(const char* name, uint32_t payloadType,
                                        uint32_t& codecType) {
    for (const FixedName& fixed : kFixedNames) {
        if (strcasecmp(fixed.name, name) != 0) continue;
        codecType = fixed.codecType;
        return ZEL_OK;
    }
    if (strcasecmp(name, kApplicationName) == 0) {
        // Gives each application payload type a codec type of its own: payload type 100 becomes
        // CT_APPLICATION + 100.
        codecType = CT_APPLICATION + payloadType;
        return ZEL_OK;
    }
    return engine_.GetAudio().FindCodecByName(name, codecType);
}

// The reverse of FindCodecByName, but codecs that aren't fixed come from the encoder's list, so
// they have no name while the audio part is closed. Callers must expect null.
const char* tMediaChannel::GetPayloadName(uint32_t codecType) {
    for (const FixedName& fixed : kFixedNames) {
        if (fixed.codecType == codecType) return fixed.name;
    }
    if (GetCodecKind(codecType) == CodecKind::Application) return kApplicationName;
    return audio_.IsOpen() ? audio_.Encoder().GetCodecList().GetName(codecType) : nullptr;
}

// Looks in the peer map, which describes incoming packets. The output is set to kNoPayloadType
// first, so it holds that value after any failure.
uint32_t tMediaChannel::GetDecoderPayload(const char* codec, uint8_t& payloadType) {
    payloadType = kNoPayloadType;
    uint32_t codecType = 0;
    if (const uint32_t result = engine_.GetAudio().FindCodecByName(codec, codecType)) return result;
    tPayloadLists lists;
    const tLockGuard guard(lock_);
    const auto* const item = GetPayloadLists(lists) ? FindCodec(lists.Peer(), codecType) : nullptr;
    if (!item) return ZEL_FAILED;
    payloadType = item->payloadType;
    return ZEL_OK;
}

// Changes the peer map only: the own list is empty, and the keep flags preserve the entries
// already there. The codec name must not be null, as it is both logged and compared.
uint32_t tMediaChannel::SetDecoderPayload(const char* codec, uint8_t payloadType) {
    log_.Print(kLogFull, "%s: tMediaChannel::SetDecoderPayload(%s(%d))", GetName(), codec,
               payloadType);
    tPayloadTypeItem item{0, payloadType, 0};
    if (const uint32_t result = FindCodecByName(codec, payloadType, item.codecType)) return result;
    const tLockGuard guard(lock_);
    if (!session_.SetPayloadTypes({&item, 1}, {}, tSession::kKeepPeerMap | tSession::kKeepOwnMap)) {
        return ZEL_FAILED;
    }
    log_.Print(kLogFull, " %s decoder payload is changed to %d", codec, payloadType);
    return ZEL_OK;
}

// Stops at the first entry that fails and may leave items partly filled; SetPayloadTypes then
// drops the lists.
uint32_t tMediaChannel::ResolveNames(std::span<const tZelPayloadType> names,
                                     std::vector<tPayloadTypeItem>& items) {
    for (const tZelPayloadType& entry : names) {
        if (!entry.name) return ZEL_FAILED;
        uint32_t codecType = 0;
        if (const uint32_t result = FindCodecByName(entry.name, entry.payload_type, codecType)) {
            return result;
        }
        items.push_back({codecType, entry.payload_type, entry.clock_rate});
    }
    return ZEL_OK;
}

uint32_t tMediaChannel::SetPayloadTypes(std::span<const tZelPayloadType> receive,
                                        std::span<const tZelPayloadType> send, uint32_t keep) {
    // There are 128 payload types, 0 to 127, so a longer list would have to repeat some.
    if (receive.size() > 128 || send.size() > 128) return ZEL_FAILED;
    std::vector<tPayloadTypeItem> peerItems, ownItems;
    // Both lists are resolved before the session sees either, so an unknown name in send can't
    // leave receive half applied.
    if (const uint32_t result = ResolveNames(receive, peerItems)) return result;
    if (const uint32_t result = ResolveNames(send, ownItems)) return result;
    const tLockGuard guard(lock_);
    return session_.SetPayloadTypes(peerItems, ownItems, keep) ? ZEL_OK : ZEL_FAILED;
}

// Each count is the room on entry and the number of entries on return. With 5 entries, room for 3
// yields the first 3 and a count of 3; a null array yields just the count 5. A null count skips
// that list.
uint32_t tMediaChannel::GetPayloadNames(tZelPayloadType* receive, uint32_t* receiveCount,
                                        tZelPayloadType* send, uint32_t* sendCount) {
    const tLockGuard guard(lock_);
    tPayloadLists lists;
    if (!GetPayloadLists(lists)) return ZEL_FAILED;
    const auto copy = [&](std::span<const tPayloadTypeItem> items, tZelPayloadType* out,
                          uint32_t* count) -> uint32_t {
        if (!count) return ZEL_OK;
        const auto all = static_cast<uint32_t>(items.size());
        *count = out ? std::min(*count, all) : all;
        for (uint32_t i = 0; out && i < *count; ++i) {
            const char* const name = GetPayloadName(items[i].codecType);
            // Entries copied before a nameless one stay in the caller's array, and the count is
            // already changed, so the output means nothing after a failure.
            if (!name) return ZEL_FAILED;
            out[i] = {name, items[i].payloadType, items[i].clockRate};
        }
        return ZEL_OK;
    };
    if (const uint32_t result = copy(lists.Peer(), receive, receiveCount)) return result;
    return copy(lists.Own(), send, sendCount);
}

bool tMediaChannel::GetPayloadLists(tPayloadLists& lists) {
    return session_.GetPayloadTypes(lists.peer.data(), &lists.peerCount, lists.own.data(),
                                    &lists.ownCount);
}

// Searches the peer list. 0 can mean an unknown payload type, a failed read or an entry stored
// with rate 0.
uint32_t tMediaChannel::GetClockRate(uint32_t payloadType) {
    tPayloadLists lists;
    if (!GetPayloadLists(lists)) return 0;
    for (const tPayloadTypeItem& item : lists.Peer()) {
        if (item.payloadType == payloadType) return item.clockRate;
    }
    return 0;
}

// Goes from the encoder's codec to its payload type in the own list, then to the rate that the
// peer list holds for that type. The audio part must be open, which the caller checks.
uint32_t tMediaChannel::GetEncoderClockRate() {
    tAudioEncoderParams params;
    params.mask = tAudioEncoderParams::kCodecType;
    tPayloadLists lists;
    if (audio_.Encoder().GetParams(params) != 0 || !GetPayloadLists(lists)) return 0;
    const auto* const item = FindCodec(lists.Own(), params.codecType);
    return item ? GetClockRate(item->payloadType) : 0;
}

bool tMediaChannel::GetCodecClockInfo(uint32_t codecType, uint32_t* rtpRate, uint32_t* mediaRate,
                                      uint32_t* flags) {
    // The :: is needed: without it the method would call itself without end.
    if (::GetCodecClockInfo(codecType, rtpRate, mediaRate, flags)) return true;
    // A client's codec, which is the encoder's current one when its payload type is set.
    tChannelAudio::tCodecInfo info;
    if (!audio_.IsOpen() || !audio_.GetCodecInfo(0, 1, info)) return false;
    // Only codes in this range go on to GetSampleRateHz.
    if (info.rateCode < kRate8000 || info.rateCode > kRate48000) return false;
    if (rtpRate) *rtpRate = GetSampleRateHz(info.rateCode);
    // The encoder's own unit of 1/8000 s, the one SetRtpTimestamp converts to.
    if (mediaRate) *mediaRate = 8000;
    if (flags) *flags = 0;
    return true;
}

uint32_t tMediaChannel::RegisterCodec(const tExtAudioCodecDesc& desc, void* context) {
    log_.Print(kLogFull, "%s: tMediaChannel::RegisterCodec[audio]", GetName());
    const auto refuse = [&](const char* reason, uint32_t result) {
        log_.Print(kLogErrors, "%s: tMediaChannel::RegisterCodec[audio]: %s", GetName(), reason);
        return result;
    };
    const tLockGuard guard(lock_);
    // The set of codecs may change only while there is no transport; UnregisterCodec keeps the
    // same rule.
    if (transport_ || !audio_.IsOpen()) {
        return refuse("can't register, because channel is started", ZEL_FAILED);
    }
    auto codec = tExtAudioCodec::Create(&desc, context);
    if (!codec) return refuse("can't register due to invalid arguments", ZEL_INVALID);
    // Names are compared without case, as in FindEncoderCodec, which could otherwise reach only
    // one of two codecs that share a name.
    for (const auto& other : clientCodecs_) {
        if (strcasecmp(other->GetName(), codec->GetName()) != 0) continue;
        tExtAudioCodec::Delete(std::move(codec), false);
        return refuse("can't register, because there is codec with the same name", ZEL_BAD_VALUE);
    }
    if (!codec->Register(lastCodecType_, &audio_.Decoder(), &audio_.Encoder())) {
        tExtAudioCodec::Delete(std::move(codec), false);
        return refuse("registeration fail", ZEL_FAILED);
    }
    // Added only after Register succeeded, so the list holds registered codecs and UnregisterCodec
    // can undo each of them.
    clientCodecs_.push_back(std::move(codec));
    log_.Print(kLogFull, "%s: tMediaChannel::RegisterCodec[audio]: codec is registered", GetName());
    return ZEL_OK;
}

uint32_t tMediaChannel::UnregisterCodec(const tExtAudioCodecDesc& desc, void* context) {
    log_.Print(kLogFull, "%s: tMediaChannel::UnregisterCodec[audio]", GetName());
    const auto refuse = [&](const char* reason, uint32_t result) {
        log_.Print(kLogErrors, "%s: tMediaChannel::UnregisterCodec[audio]: %s", GetName(), reason);
        return result;
    };
    const tLockGuard guard(lock_);
    if (transport_) return refuse("can't unregister, because channel is started", ZEL_FAILED);
    // Found by description and context together, so the client has to pass the same pair it
    // registered with.
    const auto codec = std::ranges::find_if(
        clientCodecs_, [&](const auto& c) { return c->Matches(&desc, context); });
    if (codec == clientCodecs_.end()) {
        return refuse("can't unregister codec due to invalid arguments", ZEL_INVALID);
    }
    (*codec)->Unregister(&audio_.Decoder(), &audio_.Encoder());
    // Comes after Unregister, so the decoder and encoder let go of the codec before it is deleted.
    // The erase is last because the iterator is needed until then and the move leaves an empty
    // slot.
    tExtAudioCodec::Delete(std::move(*codec), false);
    clientCodecs_.erase(codec);
    log_.Print(kLogFull, "%s: tMediaChannel::UnregisterCodec[audio]: codec is unregistered",
               GetName());
    return ZEL_OK;
}

// At a 16000 clock a timestamp of 32000 is set as 16000. Any other answer, such as 0 for an
// unknown rate, passes the timestamp on unchanged.
uint32_t tMediaChannel::SetRtpTimestamp(uint32_t timestamp) {
    const tLockGuard guard(lock_);
    if (!audio_.IsOpen()) return ZEL_NOT_APPLICABLE;
    // The encoder counts in 1/8000 s.
    audio_.Encoder().SetTimestamp(GetEncoderClockRate() == 16000 ? timestamp / 2 : timestamp);
    encoderChanged_ = false;
    heldSince_ = 0;
    return ZEL_OK;
}

uint32_t tMediaChannel::GetAudioParams(tZelChannelAudio& params) {
    const tLockGuard guard(lock_);
    if (!audio_.IsOpen()) return ZEL_NO_CHANNEL;
    audio_.GetParams(params);
    return ZEL_OK;
}

uint32_t tMediaChannel::SetAudioParams(tZelChannelAudio& params) {
    const tLogScope scope(&log_, kLogFull, "%s: tMediaChannel::SetAudioParams(mask=%08X)",
                          GetName(), params.mask);
    const tLockGuard guard(lock_);
    if (!audio_.IsOpen()) return ZEL_NO_CHANNEL;
    audio_.SetParams(params);
    return ZEL_OK;
}

uint32_t tMediaChannel::GetHookPoint(uint32_t id, tAudioDataHook*& hook) {
    const tLockGuard guard(lock_);
    // Checked before anything else, so further down an id that isn't ZEL_HOOK_SENT must be
    // ZEL_HOOK_RECEIVED.
    if (id != ZEL_HOOK_SENT && id != ZEL_HOOK_RECEIVED) {
        log_.Print(kLogErrors, "%s: tMediaChannel::GetHookPoint: invalid id=%X", GetName(), id);
        return ZEL_INVALID;
    }
    if (!audio_.IsOpen()) {
        log_.Print(kLogErrors, "%s: tMediaChannel::GetHookPoint: can't get %s", GetName(),
                   id == ZEL_HOOK_SENT ? "encoder" : "decoder");
        return ZEL_FAILED;
    }
    // Points into the encoder or decoder itself, and the lock is released on return: the hook is
    // good only as long as that object. After a failure the caller's pointer is unchanged.
    hook = id == ZEL_HOOK_SENT ? &audio_.Encoder().GetAudioDataHook()
                               : &audio_.Decoder().GetAudioDataHook();
    return ZEL_OK;
}
