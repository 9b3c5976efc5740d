/*
 * Passes both requests on to the channel, alike for every medium.
 */
#include "engine/channel_part.h"

#include "engine/media_channel.h"

uint32_t tChannelPart::GetLocalSSRC() {
    return channel_.GetSession().GetSSRC();
}

bool tChannelPart::SendArsPacket(std::span<uint8_t> report) {
    return channel_.SendArsPacket(report);
}
