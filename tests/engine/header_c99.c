/* Compiled as strict C99: the public header serves clients in C. */
#include "zelaudiolib.h"

static uint32_t Start(uint32_t channel) {
    tZelAudioStart start = {0};
    start.transport.kind = ZEL_TRANSPORT_UDP;
    start.transport.to.udp.remote_host = "127.0.0.1";
    return ZelaudioStartChannel(channel, &start);
}

uint32_t (*const zelStartInC)(uint32_t) = Start;
