/*
 * Translates between codec names, codec types and RTP payload types, and edits the two maps that
 * the session keeps: the peer's for what arrives, the own for what is sent. Nothing is cached
 * here; a lookup has the session copy both maps into a tPayloadLists and searches that. Names that
 * do not depend on the medium are resolved here first, the rest by the channel's part. Client
 * calls turn names into codec types before they take the channel lock, as the part wants the API
 * lock alone for that.
 */
#include "engine/channel_payloads.h"

#include <strings.h>

#include <algorithm>
#include <array>

#include "engine/media_channel.h"

namespace {

struct FixedName {
    const char* name;
    uint32_t codecType;
};
constexpr FixedName kFixedNames[] = {
    {"tavrel-ars", TAV_STAT}, {"parityfec", TAV_FEC},   {"telephone-event", CT_DTMF},
    {"red", CT_REDUNDANT},    {"cn", CT_COMFORT_NOISE},
};
constexpr const char* kApplicationName = "tavrel-app-data";

// Means "no payload type". It lies above 127, the highest number that RTP can carry, so it cannot
// be mistaken for a real one.
constexpr uint8_t kNoPayloadType = 255;

// Gives the first entry of that codec type, or null. The pointer leads into the caller's list and
// is good only as long as that list lives.
const tPayloadTypeItem* FindCodec(std::span<const tPayloadTypeItem> items, uint32_t codecType) {
    const auto item = std::ranges::find(items, codecType, &tPayloadTypeItem::codecType);
    return item == items.end() ? nullptr : &*item;
}

}  // namespace

// Room for a copy of both maps. The counts go to the session as the size of the arrays and serve
// afterwards as the number of entries; 128 is enough for the payload types 0 to 127.
struct tChannelPayloads::tPayloadLists {
    std::array<tPayloadTypeItem, 128> peer, own;
    uint32_t peerCount = 128, ownCount = 128;

    std::span<const tPayloadTypeItem> Peer() const { return {peer.data(), peerCount}; }
    std::span<const tPayloadTypeItem> Own() const { return {own.data(), ownCount}; }
};

tChannelPayloads::tChannelPayloads(tMediaChannel& channel)
    : channel_(channel), session_(channel.GetSession()) {}

uint32_t tChannelPayloads::FindCodecByName(const char* name, uint32_t payloadType,
                                           uint32_t& codecType) {
    for (const FixedName& fixed : kFixedNames) {
        if (strcasecmp(fixed.name, name) != 0) continue;
        codecType = fixed.codecType;
        return ZEL_OK;
    }
    if (strcasecmp(name, kApplicationName) == 0) {
        // The payload type becomes part of the codec type, so application streams with different
        // numbers stay apart: 100 gives CT_APPLICATION + 100. GetPayloadName leads such types back
        // to the one name.
        codecType = CT_APPLICATION + payloadType;
        return ZEL_OK;
    }
    return channel_.Part().FindCodecByName(name, codecType);
}

const char* tChannelPayloads::GetPayloadName(uint32_t codecType) {
    for (const FixedName& fixed : kFixedNames) {
        if (fixed.codecType == codecType) return fixed.name;
    }
    if (GetCodecKind(codecType) == CodecKind::Application) return kApplicationName;
    return channel_.Part().GetCodecName(codecType);
}

uint32_t tChannelPayloads::GetDecoderPayload(const char* codec, uint8_t& payloadType) {
    // Set before anything can fail, so that the caller finds 255 after an error and not an old
    // value.
    payloadType = kNoPayloadType;
    uint32_t codecType = 0;
    // Asks the part directly, past the fixed names, so "red" or "cn" is found here only if the
    // part itself knows it.
    if (const uint32_t result = channel_.Part().FindCodecByName(codec, codecType)) return result;
    tPayloadLists lists;
    const tLockGuard guard(channel_.GetLock());
    const auto* const item = GetPayloadLists(lists) ? FindCodec(lists.Peer(), codecType) : nullptr;
    if (!item) return ZEL_FAILED;
    payloadType = item->payloadType;
    return ZEL_OK;
}

uint32_t tChannelPayloads::SetDecoderPayload(const char* codec, uint8_t payloadType) {
    channel_.GetLog()->Print(kLogFull, "%s: tMediaChannel::SetDecoderPayload(%s(%d))",
                             channel_.GetName(), codec, payloadType);
    tPayloadTypeItem item{0, payloadType, 0};
    if (const uint32_t result = FindCodecByName(codec, payloadType, item.codecType)) return result;
    const tLockGuard guard(channel_.GetLock());
    // One entry for the peer's map and none for the own one. The keep flags preserve all other
    // entries, so what is sent stays as it was.
    if (!session_.SetPayloadTypes({&item, 1}, {}, tSession::kKeepPeerMap | tSession::kKeepOwnMap)) {
        return ZEL_FAILED;
    }
    channel_.GetLog()->Print(kLogFull, " %s decoder payload is changed to %d", codec, payloadType);
    return ZEL_OK;
}

// Stops at the first name that is missing or unknown and leaves the items found so far in the
// vector; the caller has to drop them.
uint32_t tChannelPayloads::ResolveNames(std::span<const tZelPayloadType> names,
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

uint32_t tChannelPayloads::SetPayloadTypes(std::span<const tZelPayloadType> receive,
                                           std::span<const tZelPayloadType> send, uint32_t keep) {
    if (receive.size() > 128 || send.size() > 128) return ZEL_FAILED;
    std::vector<tPayloadTypeItem> peerItems, ownItems;
    // Both directions are resolved before the session is touched, so one unknown name in either
    // list leaves both maps unchanged.
    if (const uint32_t result = ResolveNames(receive, peerItems)) return result;
    if (const uint32_t result = ResolveNames(send, ownItems)) return result;
    const tLockGuard guard(channel_.GetLock());
    return session_.SetPayloadTypes(peerItems, ownItems, keep) ? ZEL_OK : ZEL_FAILED;
}

uint32_t tChannelPayloads::GetPayloadNames(tZelPayloadType* receive, uint32_t* receiveCount,
                                           tZelPayloadType* send, uint32_t* sendCount) {
    const tLockGuard guard(channel_.GetLock());
    tPayloadLists lists;
    if (!GetPayloadLists(lists)) return ZEL_FAILED;
    const auto copy = [&](std::span<const tPayloadTypeItem> items, tZelPayloadType* out,
                          uint32_t* count) -> uint32_t {
        // A direction without a count is skipped. Without an array the count becomes the full
        // number of entries; with one it is the room on entry and the number copied on return, so
        // room for 3 with 5 entries gives 3.
        if (!count) return ZEL_OK;
        const auto all = static_cast<uint32_t>(items.size());
        *count = out ? std::min(*count, all) : all;
        for (uint32_t i = 0; out && i < *count; ++i) {
            const char* const name = GetPayloadName(items[i].codecType);
            // A codec without a name fails the whole call, although the count and the entries
            // before it are written by then.
            if (!name) return ZEL_FAILED;
            out[i] = {name, items[i].payloadType, items[i].clockRate};
        }
        return ZEL_OK;
    };
    if (const uint32_t result = copy(lists.Peer(), receive, receiveCount)) return result;
    return copy(lists.Own(), send, sendCount);
}

bool tChannelPayloads::GetPayloadLists(tPayloadLists& lists) {
    return session_.GetPayloadTypes(lists.peer.data(), &lists.peerCount, lists.own.data(),
                                    &lists.ownCount);
}

// In both maps, which keep their other entries.
bool tChannelPayloads::Assign(uint32_t codecType, uint32_t payloadType) {
    if (payloadType > 127) return false;
    // The two directions may use different ones, and whoever sets what he read changes neither.
    tPayloadLists lists;
    // Nothing to do if the codec can be received, under whatever number, and is already sent as
    // payloadType. With 101 in the peer's map and 96 in the own one, assigning 96 leaves both
    // alone, while assigning 101 puts 101 into both.
    const bool isReceived = GetPayloadLists(lists) && FindCodec(lists.Peer(), codecType);
    if (isReceived && Find(codecType) == payloadType) return true;
    // The order counts: the first entry takes away the number that the codec had, as in Forget,
    // and the second gives it the new one.
    const tPayloadTypeItem items[] = {{codecType, kNoPayloadType, 0},
                                      {codecType, static_cast<uint8_t>(payloadType), 0}};
    if (!session_.SetPayloadTypes(items, items, tSession::kKeepPeerMap | tSession::kKeepOwnMap)) {
        return false;
    }
    channel_.GetLog()->Print(kLogFull, "New payload (%u) is assigned for codec(%X)", payloadType,
                             codecType);
    return true;
}

void tChannelPayloads::Forget(uint32_t codecType) {
    const tPayloadTypeItem item{codecType, kNoPayloadType, 0};
    session_.SetPayloadTypes({&item, 1}, {&item, 1},
                             tSession::kKeepPeerMap | tSession::kKeepOwnMap);
}

// Searches by number and in the peer's map, as the question comes from a received packet; the same
// number may mean another codec in the own map.
uint32_t tChannelPayloads::GetClockRate(uint32_t payloadType) {
    tPayloadLists lists;
    if (!GetPayloadLists(lists)) return 0;
    for (const tPayloadTypeItem& item : lists.Peer()) {
        if (item.payloadType == payloadType) return item.clockRate;
    }
    return 0;
}

uint32_t tChannelPayloads::GetSentClockRate(uint32_t codecType) {
    tPayloadLists lists;
    const auto* const item = GetPayloadLists(lists) ? FindCodec(lists.Own(), codecType) : nullptr;
    return item ? item->clockRate : 0;
}

// Reads the own map, so the answer is the number to send with. It is empty when the codec has
// none, which tChannelKeys::MaySend relies on.
std::optional<uint8_t> tChannelPayloads::Find(uint32_t codecType) {
    tPayloadLists lists;
    const auto* const item = GetPayloadLists(lists) ? FindCodec(lists.Own(), codecType) : nullptr;
    return item ? std::optional(item->payloadType) : std::nullopt;
}
