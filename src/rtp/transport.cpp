#include "rtp/transport.h"

#include "rtp/app_transport.h"
#include "rtp/udp_transport.h"

std::unique_ptr<tTransport> CreateTransport(uint32_t kind, tiTransportOwner& owner,
                                            tiTransportErrorListener& errors, const Clock& clock) {
    switch (kind) {
        case kTransportApplication:
            return std::make_unique<tAppTransport>(owner, errors);
        case kTransportUdp:
        case kTransportReservedUdp:
            return std::make_unique<tUdpTransport>(owner, errors, clock);
        default:
            return nullptr;
    }
}
