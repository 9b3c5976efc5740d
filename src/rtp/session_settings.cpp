#include <algorithm>
#include <cstring>
#include <utility>

#include "base/text.h"
#include "rtp/session.h"

namespace {

constexpr size_t kMaxAppPayloads = 16;
constexpr uint32_t kItemMask = 0xFF1;   // SSRC and texts
constexpr uint32_t kPeerMask = 0x3FF5;  // these, the mixer and the address

// The client's texts in the library's order.
using tText = char[255];
constexpr std::array<tText tZelSdesInfo::*, RTP_ChannelParams::kTexts> kTexts = {
    &tZelSdesInfo::cname, &tZelSdesInfo::name,           &tZelSdesInfo::email,
    &tZelSdesInfo::phone, &tZelSdesInfo::location,       &tZelSdesInfo::tool,
    &tZelSdesInfo::note,  &tZelSdesInfo::private_prefix, &tZelSdesInfo::private_value,
};

// Both texts of PRIV have one bit.
uint32_t MaskOf(size_t item) {
    return std::min<uint32_t>(ZEL_INFO_CNAME << item, ZEL_INFO_PRIVATE);
}

std::string_view TextOf(const tZelSdesInfo& info, size_t item) {
    const tText& text = info.*kTexts[item];
    return {text, strnlen(text, sizeof text)};
}

void CopyText(tZelSdesInfo& info, size_t item, const std::string& text) {
    SafeStrCpy(info.*kTexts[item], text.c_str(), sizeof(tText));
}

// With items the count is their room first, then how many were copied.
bool ListMap(const tPayloadMap& map, tPayloadTypeItem* items, uint32_t* count) {
    if (count == nullptr) return items == nullptr;
    const uint32_t room = items ? *count : 0xFFFFFFFF;
    *count = 0;
    for (size_t type = 0; type < map.size() && *count < room; ++type) {
        if (map[type].codecType == CT_NONE) continue;
        if (items)
            items[*count] = {map[type].codecType, static_cast<uint8_t>(type), map[type].rtpRate};
        ++*count;
    }
    return true;
}

}  // namespace

bool tSession::GetPayloadTypes(tPayloadTypeItem* peerItems, uint32_t* peerCount,
                               tPayloadTypeItem* ownItems, uint32_t* ownCount) {
    tLockGuard guard(lock_);
    return ListMap(library_.PeerMap(), peerItems, peerCount) &&
           ListMap(library_.OwnMap(), ownItems, ownCount);
}

// What is sent with has one payload type for each codec, the last that was set.
bool tSession::ApplyItems(std::span<const tPayloadTypeItem> items, tPayloadMap& map, bool sends) {
    for (const tPayloadTypeItem& item : items) {
        if (item.codecType == CT_NONE) continue;
        const bool adds = item.payloadType < map.size();
        if (sends || !adds) {
            for (tPayloadMapEntry& entry : map) {
                if (entry.codecType == item.codecType) entry.codecType = CT_NONE;
            }
        }
        if (!adds) continue;
        tPayloadMapEntry entry{item.codecType, 0, 0, 0};
        if (!codecs_.GetCodecClockInfo(item.codecType, &entry.rtpRate, &entry.mediaRate,
                                       &entry.flags)) {
            return false;
        }
        if (item.clockRate != 0) entry.rtpRate = item.clockRate;
        // The client stamps these himself, by the clock that he names.
        if (GetCodecKind(item.codecType) == CodecKind::Application) entry.mediaRate = entry.rtpRate;
        map[item.payloadType] = entry;
    }
    return true;
}

bool tSession::SetPayloadTypes(std::span<const tPayloadTypeItem> peerItems,
                               std::span<const tPayloadTypeItem> ownItems, uint32_t keep) {
    tLockGuard guard(lock_);
    if (!library_.IsOpen()) return false;
    tPayloadMap peerMap = keep & kKeepPeerMap ? library_.PeerMap() : tPayloadMap{};
    tPayloadMap ownMap = keep & kKeepOwnMap ? library_.OwnMap() : tPayloadMap{};
    if (!ApplyItems(peerItems, peerMap, false) || !ApplyItems(ownItems, ownMap, true)) return false;

    if (!library_.SetMaps(peerMap, ownMap)) return false;
    DropRemappedAppPayloads();
    TellPayloadMaps();
    return true;
}

void tSession::TellPayloadMaps() {
    if (listener_ == nullptr) return;
    listener_->OnPayloadMap(library_.PeerMap(), true);
    listener_->OnPayloadMap(library_.OwnMap(), false);
}

void tSession::DropRemappedAppPayloads() {
    std::erase_if(appPayloads_, [&](const AppPayload& app) {
        const uint32_t codecType = CT_APPLICATION + app.payloadType;
        if (library_.PeerMap()[app.payloadType].codecType == codecType &&
            library_.OwnMap()[app.payloadType].codecType == codecType) {
            return false;
        }
        library_.RemoveFromMaps(app.payloadType, codecType);
        return true;
    });
}

tSession::AppPayload* tSession::FindAppPayload(uint32_t payloadType) {
    const auto app = std::ranges::find(appPayloads_, payloadType, &AppPayload::payloadType);
    return app == appPayloads_.end() ? nullptr : &*app;
}

uint32_t tSession::RegisterAppPayload(uint32_t payloadType, tZelAppRtpCallback callback,
                                      void* context) {
    if (callback == nullptr) return ZEL_INVALID;
    tLockGuard guard(lock_);
    if (payloadType >= library_.PeerMap().size() || FindAppPayload(payloadType))
        return ZEL_BAD_PAYLOAD;
    if (appPayloads_.size() == kMaxAppPayloads) return ZEL_FAILED;
    tPayloadMapEntry entry{CT_APPLICATION + payloadType, 0, 0, 0};
    codecs_.GetCodecClockInfo(entry.codecType, &entry.rtpRate, &entry.mediaRate, &entry.flags);
    library_.AddToMaps(payloadType, entry);
    appPayloads_.push_back({static_cast<uint8_t>(payloadType), callback, context});
    return ZEL_OK;
}

uint32_t tSession::UnregisterAppPayload(uint32_t payloadType) {
    tLockGuard guard(lock_);
    AppPayload* const app = FindAppPayload(payloadType);
    if (app == nullptr) return ZEL_BAD_PAYLOAD;
    *app = appPayloads_.back();
    appPayloads_.pop_back();
    library_.RemoveFromMaps(payloadType, CT_APPLICATION + payloadType);
    return ZEL_OK;
}

void tSession::SetAppRtcpHandler(tZelAppRtcpCallback callback, void* context) {
    tLockGuard guard(lock_);
    appRtcpCallback_ = callback;
    appRtcpContext_ = context;
}

uint32_t tSession::GetChannelInfo(tZelSdesInfo& info) {
    tLockGuard guard(lock_);
    if (!library_.IsOpen()) return ZEL_NOT_STARTED;
    const uint32_t asked = std::exchange(info.mask, 0) & kItemMask;
    const RTP_ChannelParams params = RTP_MultiSessionGetChannelParams(library_.Channel());
    if (asked & ZEL_INFO_SSRC) {
        info.ssrc = params.ssrc;
        info.mask |= ZEL_INFO_SSRC;
    }
    for (size_t i = 0; i < kTexts.size(); ++i) {
        const uint32_t bit = MaskOf(i);
        if (!(asked & bit)) continue;
        CopyText(info, i, params.texts[i]);
        if (!params.texts[i].empty()) info.mask |= bit;
    }
    return ZEL_OK;
}

uint32_t tSession::SetChannelInfo(tZelSdesInfo& info) {
    tLockGuard guard(lock_);
    if (!library_.IsOpen()) return ZEL_NOT_STARTED;
    info.mask &= kItemMask;
    RTP_ChannelParams params;
    params.ssrc = info.ssrc;
    if (info.mask & ZEL_INFO_SSRC) params.flags |= RTP_ChannelParams::kSsrc;
    for (size_t i = 0; i < kTexts.size(); ++i) {
        const uint32_t bit = MaskOf(i);
        params.texts[i] = TextOf(info, i);
        // An empty text changes nothing, but for PRIV, which it takes away.
        if ((info.mask & bit) && (bit == ZEL_INFO_PRIVATE || !params.texts[i].empty())) {
            params.flags |= bit;
        }
    }
    if (params.flags == 0) return ZEL_OK;
    const bool set =
        CallLibrary("RTP_MultiSessionSetChannelParams", RTP_MultiSessionSetChannelParams, params);
    if (!set) info.mask = 0;
    return set ? ZEL_OK : ZEL_FAILED;
}

uint32_t tSession::GetPeerInfo(uint32_t peer, tZelSdesInfo& info) {
    tLockGuard guard(lock_);
    if (!library_.IsOpen()) return ZEL_NOT_STARTED;
    const tSessionPeer* const found = peers_.Find(peer);
    if (found == nullptr) return ZEL_NO_PARTICIPANT;
    const uint32_t mixer = peers_.MixerOf(*found);
    uint32_t known = found->mask;
    if (mixer != 0) known |= ZEL_INFO_MIXER;
    info.mask &= known & kPeerMask;
    if (info.mask & ZEL_INFO_SSRC) info.ssrc = found->ssrc;
    if (info.mask & ZEL_INFO_MIXER) info.mixer = mixer;
    if (info.mask & ZEL_INFO_ADDRESS) info.address = found->track.Home().ipv4;
    if (info.mask & ZEL_INFO_PORT) info.port = found->track.Home().port;
    for (size_t i = 0; i < kTexts.size(); ++i) {
        if (info.mask & MaskOf(i)) CopyText(info, i, found->texts[i]);
    }
    return ZEL_OK;
}
