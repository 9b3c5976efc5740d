/*
 * Maps a transport kind to its implementation: both UDP kinds share one class, which tells them
 * apart when it is opened, and a kind outside the switch yields null.
 */
#include "rtp/transport.h"

#include "rtp/app_transport.h"
#include "rtp/udp_transport.h"

std::unique_ptr<tTransport> CreateTransport(uint32_t kind, tiTransportOwner& owner,
                                            tiTransportErrorListener& errors, const Clock& clock) {
    switch (kind) {
        case ZEL_TRANSPORT_APPLICATION:
            return std::make_unique<tAppTransport>(owner, errors);
        case ZEL_TRANSPORT_UDP:
        case ZEL_TRANSPORT_UDP_RECEIVER:
            return std::make_unique<tUdpTransport>(owner, errors, clock);
        default:
            return nullptr;
    }
}
