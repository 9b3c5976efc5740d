#include "rtp/app_transport.h"

#include <cerrno>

#include "base/owed_calls.h"

namespace {

// What one pass of the send thread may bring: a large picture, or some frames of voice.
constexpr size_t kVideoRoom = 1 << 20;
constexpr size_t kAudioRoom = 64 << 10;

}  // namespace

tAppTransport::tAppTransport(tiTransportOwner& owner, tiTransportErrorListener& errors)
    : owner_(owner), errors_(errors), name_(std::string(owner.GetName()) + ".ext") {}

tAppTransport::~tAppTransport() {
    Close();
}

uint32_t tAppTransport::Open(const tTransportParams& params, tPreUdpTransport*) {
    if (params.kind != ZEL_TRANSPORT_APPLICATION) return ZEL_INVALID;
    owed_.Init(owner_.IsVideo() ? kVideoRoom : kAudioRoom);
    send_ = params.send;
    release_ = params.release;
    rtcp_ = !owner_.IsRtcpDisabled();
    LogPrintfSafe(owner_.GetLog(), kLogFull, "%s: opened; RTCP=%d", name_.c_str(), rtcp_);
    return 0;
}

void tAppTransport::Owe(uint32_t kind, std::span<const uint8_t> data) {
    if (!send_ || owed_.Put(kind, data)) return;
    LogPrintfSafe(owner_.GetLog(), kLogErrors, "%s: no room for a packet of %zu bytes",
                  name_.c_str(), data.size());
    errors_.OnSendError(ENOBUFS);
}

void tAppTransport::FinishSends() {
    const tLockGuard guard(run_);
    if (running_) return;  // called by the callback itself
    running_ = true;
    const uint64_t end = owed_.End();
    for (tOwedPackets::Item item; owed_.Peek(end, item); owed_.Drop()) {
        const tClientCallScope scope(ClientCall::Packet);
        send_(item.kind, item.data);
    }
    running_ = false;
}

void tAppTransport::Close() {
    if (!send_ && !release_) return;
    FinishSends();
    const tLockGuard guard(run_);
    send_ = nullptr;
    if (release_) owner_.OweEvent(std::move(release_));
    release_ = nullptr;
    LogPrintfSafe(owner_.GetLog(), kLogFull, "%s: closed", name_.c_str());
}
