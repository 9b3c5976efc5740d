#pragma once

#include "engine/packet_cipher_adapter.h"

class tMediaChannel;
class tSession;

// What clients ask of a channel's RTP session itself: descriptions, reports, packets of their own,
// the cipher and time-outs. Called under the API lock. Answers are result codes.
class tChannelRtp {
public:
    explicit tChannelRtp(tMediaChannel& channel);

    uint32_t RTP_GetChannelInfo(tZelSdesInfo& info);
    uint32_t RTP_SetChannelInfo(tZelSdesInfo& info);
    uint32_t RTP_GetParticipantInfo(uint32_t participant, tZelSdesInfo& info);
    uint32_t RTCP_GetChannelReport(tZelSenderReport& report);
    // Each pointer may be null.
    uint32_t RTCP_GetParticipantReports(uint32_t participant, tZelReceiverReport* aboutParticipant,
                                        tZelSenderReport* sent, tZelReceiverReport* aboutChannel);

    uint32_t App_AddPayloadHandler(uint32_t payloadType, tZelAppRtpCallback callback,
                                   void* context);
    uint32_t App_RemovePayloadHandler(uint32_t payloadType);
    uint32_t App_RTPSend(const tZelAppRtp& packet);
    uint32_t App_RTCPSetHandler(tZelAppRtcpCallback callback, void* context);
    uint32_t App_RTCPSend(const tZelAppRtcp& packet);

    uint32_t ChooseCipher(const tZelAudioStart& start);  // channel lock
    uint32_t SetEncryption(bool on);
    uint32_t GetEncryption(uint8_t& on);
    uint32_t GetAliveTimeouts(tZelAliveTimeouts& timeouts);
    uint32_t SetAliveTimeouts(const tZelAliveTimeouts& timeouts);

private:
    tMediaChannel& channel_;
    tSession& session_;
    uint32_t secureMode_ = ZEL_SECURE_NONE;
    tPacketCipherAdapter cipher_;
};
