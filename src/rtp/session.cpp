/*
 * Opens and closes the RTP session of a channel, keeps its peers and answers questions about them,
 * under lock_. New sources come up inside library calls: OnNewSource registers the peer at once
 * and queues an event, and DeliverSourceEvents, which CallLibrary runs after the library returns,
 * tells the listener. A peer lives both in the library and in peers_, so adding and removing touch
 * both. Close removes the peers while the library is still open, as RemovePeer calls it.
 */
#include "rtp/session.h"

#include <utility>

#include "rtp/transport.h"

// Members are made in the order of the class, not of this list: log_ has to come before library_
// and peers_, which are given it, and processTick_ before the two ticks copied from it.
tSession::tSession(uint32_t channelId, tRawPool& pool, tiCodecClockInfo& codecs,
                   tiPlayoutInfo* playout, tiNotificationPost* notifier, const Clock& clock)
    : channelId_(channelId),
      codecs_(codecs),
      clock_(clock),
      log_("QueltaSession." + std::to_string(channelId) + ".log", "Quelta Session", clock),
      library_(log_, clock),
      peers_(log_, tPeerAlarms(channelId, playout, notifier)),
      sent_(pool),
      dump_(channelId),
      processTick_(clock.TickMs()),
      reportStepTick_(processTick_),
      timeoutStepTick_(processTick_),
      outRecords_(3) {}

// Peers that are left are still reported to the listener, so it has to be alive here or taken off
// before.
tSession::~tSession() {
    Close();
}

bool tSession::Open(bool audio, bool video) {
    tLogScope scope(&log_, kLogWarnings, "tSession::Open(%u)", channelId_);
    tLockGuard guard(lock_);
    if (library_.IsOpen()) return true;
    video_ = video;
    // Else an answer could be matched with a report from before the last Close.
    sentReports_ = {};
    if (!library_.Open(*this, BuildPayloadTypeMap(audio, video))) return false;
    TellPayloadMaps();
    processTick_ = reportStepTick_ = clock_.TickMs();
    dump_.Open(library_.Channel().id);
    return true;
}

void tSession::Close() {
    tLogScope scope(&log_, kLogWarnings, "tSession::Close(%u)", channelId_);
    tLockGuard guard(lock_);
    RemoveAllPeers();
    library_.Close();
    dump_.Close();
}

void tSession::Reset() {
    tLockGuard guard(lock_);
    RemoveAllPeers();
}

void tSession::RemoveAllPeers() {
    // The loop asks for the first peer each time: RemovePeer takes it off the list, so skipping
    // would miss some.
    uint32_t id;
    while (peers_.List(1, &id, 0)) RemovePeer(id);
    cipher_.ForgetSent();
    sent_.Clear();
}

void tSession::RemovePeer(uint32_t id) {
    if (listener_) listener_->OnPeer(id, false);
    CallLibrary("RTP_MultiSessionDeletePeer", [&](RTP_Channel& channel) {
        return RTP_MultiSessionDeletePeer(*channel.session, id);
    });
    peers_.Remove(id);
}

uint32_t tSession::OnNewSource(RTP_Channel& channel, const RTP_SourceInfo& source) {
    if (const tSessionPeer* const known = peers_.FindBySsrc(source.ssrc)) return known->id;

    RTP_PeerParams params;
    params.flags = RTP_PeerParams::kOther;
    params.payloadMap = &library_.PeerMap();
    // One packet shows only one of the two addresses; the flag tells the library which field is
    // filled.
    params.flags |= source.fromRtp ? RTP_PeerParams::kRtpAddress : RTP_PeerParams::kRtcpAddress;
    (source.fromRtp ? params.rtpAddress : params.rtcpAddress) = source.address;
    if (!source.cname.empty()) {
        params.flags |= RTP_PeerParams::kCname;
        params.cname = source.cname;
    }
    tSessionPeer peer;
    try {
        const RTP_Error error = RTP_MultiSessionAddPeer(*channel.session, params, peer.id);
        if (!library_.Check("RTP_MultiSessionAddPeer", error)) return 0;
        // Gets a copy, so peer.id is still there for the return and the catch.
        KeepPeer(peer, source);
        return peer.id;
    } catch (const std::bad_alloc&) {
        // Half of a peer would never be heard. The next packet may find more memory.
        RTP_MultiSessionDeletePeer(*channel.session, peer.id);
        // Needed when memory ran out only at the event, after KeepPeer had added the peer.
        peers_.Remove(peer.id);
        throw;
    }
}

void tSession::KeepPeer(tSessionPeer peer, const RTP_SourceInfo& source) {
    peer.ssrc = source.ssrc;
    peer.lastActivity = clock_.TickMs();
    if (source.fromRtp) peer.OnPacket(source.address, peer.lastActivity);
    if (!source.cname.empty()) peer.SetText({SdesType::Cname, source.cname, {}});
    destination_.OnSource(source.ssrc, source.address);
    const uint32_t id = peer.id;
    peers_.Add(std::move(peer));
    sourceEvents_.push_back({id, 0, source.ssrc});
}

void tSession::OnSsrcCollision(RTP_Channel&, uint32_t oldSsrc, uint32_t newSsrc) {
    sourceEvents_.push_back({0, oldSsrc, newSsrc});
}

void tSession::DeliverSourceEvents() {
    while (!sourceEvents_.empty()) {
        const SourceEvent event = sourceEvents_.front();
        // Taken out before the listener is called: a library call from inside it would deliver
        // events too and hand this one out twice.
        sourceEvents_.erase(sourceEvents_.begin());
        if (event.peer != 0) {
            try {
                if (listener_) listener_->OnPeer(event.peer, true);
            } catch (const std::bad_alloc&) {
                // Back at the front, so that the events keep their order.
                sourceEvents_.insert(sourceEvents_.begin(),
                                     event);  // there is room; it hears again
                throw;
            }
            log_.Print(kLogWarnings, "New Peer Added: id=%08X; SSRC=%u", event.peer, event.ssrc);
        } else {
            log_.Print(kLogWarnings, "SSRC Collision old=%u; new=%u", event.oldSsrc, event.ssrc);
            if (listener_) listener_->OnSSRCChanged(event.ssrc);
        }
    }
}

bool tSession::CountsInStatistics(const RTP_Packet& packet) {
    return IsMedia(packet.codecType);
}

void tSession::SetListener(tiSessionListener* listener) {
    tLockGuard guard(lock_);
    listener_ = listener;
}

void tSession::SetTransport(tTransport* transport, bool rtcpEnabled) {
    tLockGuard guard(lock_);
    transport_ = transport;
    const RTP_Address remote = transport ? transport->GetRemote() : RTP_Address();
    // Starts over from the client's address, without what OnSource told the one before.
    destination_ = tDestination(remote);
    // Named A, then B: A becomes former_. Naming B again changes nothing, and neither does null,
    // so a transport that is taken away and set again with B is no change. A new remote of kind
    // kClient leaves no former_.
    if (transport && remote != named_) {
        former_ = remote.kind == RTP_Address::kClient ? RTP_Address() : named_;
        named_ = remote;
    }
    rtcpEnabled_ = rtcpEnabled;
}

void tSession::SetEncryption(tPacketCipher* cipher) {
    tLockGuard guard(lock_);
    cipher_.Set(cipher);
}

tPacketCipher* tSession::GetEncryption() {
    tLockGuard guard(lock_);
    return cipher_.Get();
}

uint32_t tSession::GetPeerCount() {
    tLockGuard guard(lock_);
    return peers_.Count();
}

uint32_t tSession::GetPeers(uint32_t maxCount, uint32_t* ids, uint32_t skip) {
    tLockGuard guard(lock_);
    return peers_.List(maxCount, ids, skip);
}

bool tSession::IsPeerRegistered(uint32_t peer) {
    tLockGuard guard(lock_);
    return peers_.Find(peer) != nullptr;
}

uint32_t tSession::GetPeerSSRC(uint32_t peer) {
    tLockGuard guard(lock_);
    const tSessionPeer* const found = peers_.Find(peer);
    return found ? found->ssrc : 0;
}

// Gives the id and not the record, since the peer may be removed as soon as the lock is free. 0
// when nobody has this SSRC.
uint32_t tSession::FindPeerBySSRC(uint32_t ssrc) {
    tLockGuard guard(lock_);
    const tSessionPeer* const found = peers_.FindBySsrc(ssrc);
    return found ? found->id : 0;
}

void tSession::SetAlarmThresholds(const tPeerAlarmThresholds& thresholds) {
    tLockGuard guard(lock_);
    peers_.SetAlarmThresholds(thresholds);
}

tPeerAlarmThresholds tSession::GetAlarmThresholds() {
    tLockGuard guard(lock_);
    return peers_.GetAlarmThresholds();
}

uint32_t tSession::GetLastSenderReport(tZelSenderReport& out) {
    tLockGuard guard(lock_);
    if (!library_.IsOpen()) return ZEL_FAILED;
    // The stored age is a tick; the caller gets the ms since then, or 0 if no report was sent yet.
    out = WithAge(sentReports_.GetLast(), clock_.TickMs());
    return ZEL_OK;
}

uint32_t tSession::GetPeerReports(uint32_t peer, tZelReceiverReport* aboutPeer,
                                  tZelSenderReport* ofPeer, tZelReceiverReport* byPeer) {
    tLockGuard guard(lock_);
    if (!library_.IsOpen()) return ZEL_FAILED;
    const tSessionPeer* const found = peers_.Find(peer);
    if (found == nullptr) return ZEL_NO_PARTICIPANT;
    // One reading for all three, so that their ages can be compared.
    const uint32_t now = clock_.TickMs();
    if (aboutPeer) *aboutPeer = WithAge(found->aboutPeer, now);
    if (ofPeer) *ofPeer = WithAge(found->ofPeer, now);
    if (byPeer) *byPeer = WithAge(found->byPeer, now);
    return ZEL_OK;
}

// No check for an open session here or in FindMatchingPeer: Close has left the list of peers
// empty.
uint32_t tSession::GetReportedLoss() {
    tLockGuard guard(lock_);
    return peers_.GetReportedLoss(clock_.TickMs());
}

uint32_t tSession::FindMatchingPeer(const tZelSdesInfo& identity, const tZelSenderReport& timing) {
    tLockGuard guard(lock_);
    return peers_.FindMatching(identity, timing, clock_.TickMs());
}

void tSession::EnableDump(bool on) {
    tLockGuard guard(lock_);
    dump_.Enable(on);
}

bool tSession::SetDumpFile(const char* name) {
    tLockGuard guard(lock_);
    return dump_.SetFile(name);
}
