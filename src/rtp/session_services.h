#pragma once

#include <cstdint>

struct RTCP_Packet;
struct RTP_Packet;

// What encoders and decoders ask of a session.

// Prepares a packet for protection by parity packets: SSRC, payload type, RTP timestamp.
// Any thread, under any lock but leaves.
class tiBeforeFecPreparer {
public:
    virtual bool PrepareBeforeFEC(RTP_Packet& packet) = 0;

protected:
    ~tiBeforeFecPreparer() = default;
};

// Completes a packet that was rebuilt from parity packets, as if it had been received.
// Any thread, under any lock but leaves.
class tiAfterFecProcessor {
public:
    virtual bool ProcessAfterFEC(RTP_Packet& packet) = 0;

protected:
    ~tiAfterFecProcessor() = default;
};

// Sends feedback (an APP, kRtpFeedback or kPayloadFeedback record) to one peer.
// Takes the session lock: the caller holds no lock above it.
class tiRtcpFeedbackSender {
public:
    virtual bool SendRtcpFeedback(uint32_t peer, const RTCP_Packet& feedback) = 0;

protected:
    ~tiRtcpFeedbackSender() = default;
};
