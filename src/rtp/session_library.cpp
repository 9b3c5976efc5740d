/*
 * Keeps one library session with one channel in it, and the two payload maps that go with it. Open
 * fills the maps, creates both objects and undoes everything through Close on an error. Calls of
 * the library run under lock_, and their errors are logged by Check after the lock is released.
 */
#include "rtp/session_library.h"

#include <cstdio>
#include <string>

#include "platform/host_info.h"

namespace {

// How this end describes itself to others.
void DescribeSelf(RTP_ChannelParams& params) {
    constexpr size_t kLongest = 254;
    constexpr size_t kName = 1;
    constexpr size_t kTool = 5;

    const auto give = [&](size_t item, std::string text) {
        // The item number is both the index of the text and the shift of its flag: item 5 sets the
        // bit five places above kCname.
        params.flags |= RTP_ChannelParams::kCname << item;
        params.texts[item] = text.substr(0, kLongest);
    };
    char process[32];
    std::snprintf(process, sizeof process, "cln-%x@", GetProcessId());
    if (const std::string host = GetHostName(); !host.empty()) give(0, process + host);
    if (const std::string user = GetLoginName(); !user.empty()) give(kName, user);
    // Peers know the program by this text.
    give(kTool, std::string("Nimbrel Client ") + GetEngineVersion() + " (linux)");
}

}  // namespace

bool tSessionLibrary::Open(RTP_Callbacks& callbacks, const tPayloadMap& map) {
    RTP_ChannelParams params;
    params.flags = RTP_ChannelParams::kPayloadMap;
    params.payloadMap = &ownMap_;
    DescribeSelf(params);
    tLockGuard guard(lock_);
    // params holds just a pointer to ownMap_, so the map must be filled before the channel is
    // added.
    peerMap_ = ownMap_ = map;
    library_ = RTP_MultiSessionCreate(&callbacks, true);
    const RTP_Error error =
        RTP_MultiSessionAddChannel(*library_, params, clock_.TickMs(), channel_);
    // Released here so that Check logs outside the lock and Close can take it anew.
    guard.unlock();
    if (!Check("RTP_MultiSessionAddChannel", error)) {
        Close();
        return false;
    }
    log_.Print(kLogWarnings, "Channel Added: id=%08X", channel_->id);
    return true;
}

void tSessionLibrary::Close() {
    const uint32_t id = channel_ ? channel_->id : 0;
    tLockGuard guard(lock_);
    // The channel goes before the library session it belongs to. Either may be missing, as after
    // an Open that failed halfway.
    if (channel_) RTP_MultiSessionDeleteChannel(std::exchange(channel_, nullptr));
    const RTP_Error error = library_ ? RTP_MultiSessionDelete(library_) : RTP_Error::Ok;
    guard.unlock();
    if (id != 0) log_.Print(kLogWarnings, "Channel Removed|id:%08X", id);
    Check("RTP_MultiSessionDelete", error);
}

bool tSessionLibrary::SetMaps(const tPayloadMap& peerMap, tPayloadMap ownMap) {
    RTP_ChannelParams params;
    params.flags = RTP_ChannelParams::kPayloadMap;
    params.payloadMap = &ownMap_;
    tLockGuard guard(lock_);
    // The library reads the new map through the pointer to ownMap_, so it has to be in place
    // before the call. The parameter keeps the old one, and a second swap restores it after an
    // error. peerMap_ changes on success alone, so both maps change or neither does.
    std::swap(ownMap_, ownMap);
    const RTP_Error error = RTP_MultiSessionSetChannelParams(*channel_, params);
    if (error == RTP_Error::Ok) {
        peerMap_ = peerMap;
    } else {
        std::swap(ownMap_, ownMap);
    }
    guard.unlock();
    return Check("RTP_MultiSessionSetChannelParams", error);
}

void tSessionLibrary::AddToMaps(uint32_t payloadType, const tPayloadMapEntry& entry) {
    const tLockGuard guard(lock_);
    peerMap_[payloadType] = ownMap_[payloadType] = entry;
}

void tSessionLibrary::RemoveFromMaps(uint32_t payloadType, uint32_t codecType) {
    const tLockGuard guard(lock_);
    for (tPayloadMap* const map : {&peerMap_, &ownMap_}) {
        // An entry that has since been given to another codec stays: removing codec A from type 96
        // does nothing once 96 means codec B.
        if ((*map)[payloadType].codecType == codecType) (*map)[payloadType] = {};
    }
}

bool tSessionLibrary::Check(const char* name, RTP_Error error) {
    if (error == RTP_Error::Ok) return true;
    const uint32_t index = static_cast<uint32_t>(error);
    LogPrintfSafe(&log_, kLogErrors, "%s|RTP Session Error: %s (%u)", name, RTP_GetErrorText(index),
                  index);
    return false;
}

uint32_t tSessionLibrary::GetSSRC() {
    const tLockGuard guard(lock_);
    return channel_ ? channel_->ssrc : 0;
}

bool tSessionLibrary::PrepareBeforeFEC(RTP_Packet& packet) {
    return RunWithFec("RTP_MultiSessionPrepareBeforeFEC", RTP_MultiSessionPrepareBeforeFEC, packet);
}

bool tSessionLibrary::ProcessAfterFEC(RTP_Packet& packet) {
    return RunWithFec("RTP_MultiSessionProcessAfterFEC", RTP_MultiSessionProcessAfterFEC, packet);
}

bool tSessionLibrary::RunWithFec(const char* name, FecCall* call, RTP_Packet& packet) {
    tLockGuard guard(lock_);
    // Encoders and decoders may ask while no channel is open. That gives false without a line in
    // the log.
    if (channel_ == nullptr) return false;
    const RTP_Error error = call(*channel_, packet, clock_.TickMs());
    guard.unlock();
    return Check(name, error);
}
