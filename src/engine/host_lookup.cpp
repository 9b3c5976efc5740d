#include "engine/host_lookup.h"

#include <cstring>

#include "platform/socket.h"

tHostLookup::tHostLookup(tZelTransport& transport) {
    if (transport.kind != ZEL_TRANSPORT_UDP && transport.kind != ZEL_TRANSPORT_UDP_RECEIVER) return;
    auto& udp = transport.to.udp;
    Replace(udp.remote_host, texts_[0], udp.ipv6 != 0);
    Replace(udp.local_host, texts_[1], udp.ipv6 != 0);
}

void tHostLookup::Replace(const char*& host, std::string& text, bool ipv6) {
    // A colon: an address already, perhaps with its interface.
    if (!host || !*host || std::strchr(host, ':')) return;
    tSockAddr address;
    if (ResolveHost(host, {&address, 1}, 0, ipv6 ? AF_INET6 : AF_INET) == 0) {
        allKnown_ = false;
        return;
    }
    SetPort(address, 0);
    text = AddressToString(address);
    host = text.c_str();
}
