#include "rtp/transport.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <sched.h>
#include <unistd.h>

#include <atomic>
#include <condition_variable>
#include <cstdlib>
#include <mutex>
#include <thread>
#include <vector>

#include "base/owed_calls.h"

namespace {

using tBytes = std::vector<uint8_t>;
using testing::ElementsAre;

// Can be turned while other threads look.
struct SharedClock final : Clock {
    std::atomic<uint32_t> tick{1000};
    uint32_t TickMs() const override { return tick; }
    uint64_t WallMicros() const override { return 0; }
};

struct Channel final : tiTransportOwner, tiTransportErrorListener {
    struct Received {
        bool rtcp;
        RTP_Address sender;
        tBytes data;
    };
    bool isVideo = false;
    bool isRtcpDisabled = false;
    std::mutex mutex;
    std::condition_variable changed;
    std::vector<Received> received;
    std::vector<std::function<void()>> events;
    std::atomic<int> sendErrors{0};

    const char* GetName() const override { return "test"; }
    tLog* GetLog() override { return nullptr; }
    bool IsVideo() const override { return isVideo; }
    bool IsRtcpDisabled() const override { return isRtcpDisabled; }
    bool OnRtpPacket(const RTP_Address& sender, std::span<uint8_t> data, uint32_t) override {
        return Take(false, sender, data);
    }
    bool OnRtcpPacket(const RTP_Address& sender, std::span<uint8_t> data) override {
        return Take(true, sender, data);
    }
    void OweEvent(std::function<void()> call) override { events.push_back(std::move(call)); }
    void OnSendError(uint32_t) override { ++sendErrors; }
    void OnReceiveError(uint32_t) override { ADD_FAILURE(); }

    bool Take(bool rtcp, const RTP_Address& sender, std::span<uint8_t> data) {
        const std::lock_guard guard(mutex);
        received.push_back({rtcp, sender, {data.begin(), data.end()}});
        changed.notify_all();
        return true;
    }
    // The next datagram.
    Received Next() {
        std::unique_lock guard(mutex);
        if (!changed.wait_for(guard, std::chrono::seconds(5), [&] { return !received.empty(); })) {
            ADD_FAILURE() << "nothing arrived";
            return {};
        }
        Received first = received.front();
        received.erase(received.begin());
        return first;
    }
    std::unique_ptr<tTransport> Create(uint32_t kind, const Clock& clock = Clock::System()) {
        return CreateTransport(kind, *this, *this, clock);
    }
};

// A port pair that was free a moment ago.
uint16_t FreePort(bool ipv6 = false) {
    Channel channel;
    std::unique_ptr<tPreUdpTransport> reserved;
    EXPECT_EQ(CreatePreUdpTransport(reserved, channel, nullptr, 0, true, ipv6), 0u);
    uint16_t port = 0;
    if (reserved) reserved->GetPorts(&port, nullptr);
    return port;
}

tTransportParams Udp(uint16_t local, uint16_t remote, bool ipv6 = false) {
    const char* const host = ipv6 ? "::1" : "127.0.0.1";
    tTransportParams params;
    params.kind = ZEL_TRANSPORT_UDP;
    params.remoteHost = host;
    params.remotePort = remote;
    params.localHost = host;
    params.localPort = local;
    params.ipv6 = ipv6;
    return params;
}

}  // namespace

TEST(UdpTransport, CarriesRtpAndRtcpBothWays) {
    for (const bool ipv6 : {false, true}) {
        SCOPED_TRACE(ipv6);
        const uint16_t portA = FreePort(ipv6), portB = FreePort(ipv6);
        Channel a, b;
        const auto transportA = a.Create(ZEL_TRANSPORT_UDP),
                   transportB = b.Create(ZEL_TRANSPORT_UDP);
        ASSERT_EQ(transportA->Open(Udp(portA, portB, ipv6), nullptr), 0u);
        ASSERT_EQ(transportB->Open(Udp(portB, portA, ipv6), nullptr), 0u);
        EXPECT_EQ(transportA->SetTOS(0xB8), 0u);

        transportA->SendRTP(tBytes{1, 2, 3});
        const Channel::Received rtp = b.Next();
        EXPECT_FALSE(rtp.rtcp);
        EXPECT_THAT(rtp.data, ElementsAre(1, 2, 3));
        EXPECT_EQ(rtp.sender.port, portA);
        EXPECT_EQ(rtp.sender.kind, ipv6 ? RTP_Address::kIPv6 : RTP_Address::kIPv4);
        EXPECT_EQ(rtp.sender.ipv4, ipv6 ? 0 : 0x7F000001u);

        transportB->SendRTCP(tBytes{4});
        const Channel::Received rtcp = a.Next();
        EXPECT_TRUE(rtcp.rtcp);
        EXPECT_THAT(rtcp.data, ElementsAre(4));
        EXPECT_EQ(rtcp.sender.port, portB + 1);

        transportB->SendRTCPCopy(tBytes{5}, portA);
        EXPECT_EQ(a.Next().sender.port, portB) << "where we want RTP";
    }
}

TEST(UdpTransport, RefusesWhatItCannotOpen) {
    Channel channel;
    std::unique_ptr<tPreUdpTransport> reserved;
    ASSERT_EQ(CreatePreUdpTransport(reserved, channel, nullptr, 0, true, false), 0u);
    uint16_t used = 0;
    reserved->GetPorts(&used, nullptr);

    const auto open = [&](tTransportParams params, tPreUdpTransport* with = nullptr) {
        return channel.Create(params.kind)->Open(params, with);
    };
    EXPECT_EQ(open(Udp(0, 0)), 3u);
    EXPECT_EQ(open(Udp(used, 5000)), 8u);
    EXPECT_EQ(open(Udp(65535, 5000)), 8u);  // no port behind it for RTCP
    tTransportParams params = Udp(0, 5000);
    params.remoteHost = "no such host";
    EXPECT_EQ(open(params), 29u);

    params = Udp(1, 5000, true);
    params.kind = ZEL_TRANSPORT_UDP_RECEIVER;
    EXPECT_EQ(open(params), 3u);
    EXPECT_EQ(open(params, reserved.get()), 3u);  // the ports are IPv4
    EXPECT_EQ(channel.Create(2), nullptr);
    EXPECT_EQ(CreatePreUdpTransport(reserved, channel, "no such host", 0, true, false), 29u);
    EXPECT_EQ(reserved, nullptr);
}

TEST(UdpTransport, ChannelsOfBothFamiliesShareAPortButNoOthers) {
    const uint16_t port = FreePort();
    Channel channel;
    tTransportParams v4 = Udp(port, 5000), v6 = Udp(port, 5000, true);
    v4.localHost = v6.localHost = nullptr;  // all addresses, so adapters get sockets too
    const auto first = channel.Create(ZEL_TRANSPORT_UDP),
               second = channel.Create(ZEL_TRANSPORT_UDP);
    EXPECT_EQ(first->Open(v4, nullptr), 0u);
    EXPECT_EQ(second->Open(v6, nullptr), 0u);
    for (int i = 0; i < 20; ++i) {
        EXPECT_EQ(channel.Create(ZEL_TRANSPORT_UDP)->Open(v4, nullptr), 8u);
        EXPECT_EQ(channel.Create(ZEL_TRANSPORT_UDP)->Open(v6, nullptr), 8u);
    }
}

TEST(UdpTransport, RepliesLeaveFromTheAddressThatIsSpokenTo) {
    tSockAddr outer;
    if (ListAdapterAddresses({&outer, 1}, 0, AF_INET, true) == 0) GTEST_SKIP() << "only loopback";
    const uint16_t portA = FreePort(), portB = FreePort();
    Channel a, b;
    SharedClock clock;
    const auto transportA = a.Create(ZEL_TRANSPORT_UDP, clock),
               transportB = b.Create(ZEL_TRANSPORT_UDP);
    tTransportParams params = Udp(portA, portB);
    params.localHost = nullptr;
    ASSERT_EQ(transportA->Open(params, nullptr), 0u);
    const std::string outerHost = AddressToString(outer);
    params = Udp(portB, portA);
    params.localHost = nullptr;
    params.remoteHost = outerHost.c_str();
    ASSERT_EQ(transportB->Open(params, nullptr), 0u);

    transportA->SendRTP(tBytes{1});
    EXPECT_EQ(b.Next().sender.ipv4, 0x7F000001u);
    // The thread may need a moment to open the socket of that address.
    const uint32_t expected = ntohl(outer.V4().sin_addr.s_addr);
    uint32_t from = 0;
    for (int i = 0; i < 500 && from != expected; ++i) {
        clock.tick += 3001;
        transportB->SendRTP(tBytes{2});
        a.Next();
        transportA->SendRTP(tBytes{3});
        from = b.Next().sender.ipv4;
    }
    EXPECT_EQ(from, expected);
}

// Between two networks of its own, where addresses come and go.
TEST(UdpTransport, SendsFromTheAddressThatIsCalledUntilThatVanishes) {
    const struct {
        bool ipv6;
        const char *network, *mask;
        const char* hosts;  // 1 is called, while the system prefers another one
    } cases[] = {{false, "10.0.0.", "/24 dev ", "21"},
                 {true, "fd00::", "/64 nodad dev ", "12345678"}};
    bool hasNetwork = false;
    const auto call = [&](const auto& c) {
        const auto enterNew = [] {
            return unshare(CLONE_NEWNET) == 0 ? open("/proc/thread-self/ns/net", O_RDONLY) : -1;
        };
        const auto ip = [](const std::string& words) {
            return system(("ip " + words).c_str()) == 0;
        };
        const auto change = [&](const char* how, const std::string& host, const char* adapter) {
            return ip(std::string("address ") + how + " " + c.network + host + c.mask + adapter);
        };
        const int theirs = enterNew(), ours = enterNew();
        hasNetwork = ours >= 0 && ip("link add near type veth peer name far netns /proc/self/fd/" +
                                     std::to_string(theirs));
        hasNetwork = hasNetwork && ip("link set near up");
        for (const char* host = c.hosts; *host && hasNetwork; ++host) {
            hasNetwork = change("add", std::string(1, *host), "near");
        }
        if (!hasNetwork) return;
        ASSERT_EQ(setns(theirs, CLONE_NEWNET), 0);
        ASSERT_TRUE(ip("link set far up") && change("add", "99", "far"));

        const std::string called = c.network + std::string("1"),
                          caller = c.network + std::string("99");
        Channel a, b;
        SharedClock clock;
        const auto transportA = a.Create(ZEL_TRANSPORT_UDP, clock),
                   transportB = b.Create(ZEL_TRANSPORT_UDP);
        tTransportParams params = Udp(5000, 5000, c.ipv6);
        params.localHost = caller.c_str();
        params.remoteHost = called.c_str();
        ASSERT_EQ(transportB->Open(params, nullptr), 0u);
        ASSERT_EQ(setns(ours, CLONE_NEWNET), 0);
        params.localHost = nullptr;
        params.remoteHost = caller.c_str();
        ASSERT_EQ(transportA->Open(params, nullptr), 0u);
        close(theirs), close(ours);

        const auto answersFromCalled = [&] {
            transportA->SendRTP(tBytes{2});
            const RTP_Address from = b.Next().sender;
            return (c.ipv6 ? from.ipv6[15] : from.ipv4 & 255) == 1;
        };
        const auto speak = [&] {
            transportB->SendRTP(tBytes{1});
            a.Next();
        };
        // Its thread may still be opening the socket of the address that is called.
        for (int i = 0; i < 500 && !answersFromCalled(); ++i) speak();
        EXPECT_TRUE(answersFromCalled());
        ASSERT_TRUE(change("add", "9", "near"));  // the system prefers it over IPv6
        for (int i = 0; i < 3; ++i, clock.tick += 1001) speak();
        EXPECT_TRUE(answersFromCalled());
        ASSERT_TRUE(change("delete", "1", "near"));
        clock.tick += 1001;
        for (int i = 0; i < 300 && answersFromCalled(); ++i) {
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        }
        EXPECT_FALSE(answersFromCalled());
        EXPECT_EQ(a.sendErrors, 0);
        if (c.ipv6) return;
        // It comes back when the way already leads from another network.
        ASSERT_TRUE(change("delete", "2", "near") && change("add", "9", "near"));  // 9 went along
        std::this_thread::sleep_for(std::chrono::milliseconds(1100));  // the thread lists them
        ASSERT_TRUE(change("add", "1", "near"));
        for (int i = 0; i < 4; ++i, clock.tick += 1001) speak();
        EXPECT_FALSE(answersFromCalled());
    };
    for (const auto& c : cases) std::thread(call, c).join();
    if (!hasNetwork) GTEST_SKIP() << "no right to a network of its own";
}

TEST(UdpTransport, UsesReservedPortsAndLeavesThemOpen) {
    Channel a, b;
    std::unique_ptr<tPreUdpTransport> reserved;
    ASSERT_EQ(CreatePreUdpTransport(reserved, a, "127.0.0.1", 0, true, false), 0u);
    uint16_t rtp = 0, rtcp = 0;
    EXPECT_TRUE(reserved->GetPorts(&rtp, &rtcp));
    const uint16_t portB = FreePort();
    const auto sender = b.Create(ZEL_TRANSPORT_UDP);
    ASSERT_EQ(sender->Open(Udp(portB, rtp), nullptr), 0u);

    tTransportParams params = Udp(rtp, portB);
    params.kind = ZEL_TRANSPORT_UDP_RECEIVER;
    for (uint8_t call = 0; call < 2; ++call) {
        const auto transport = a.Create(ZEL_TRANSPORT_UDP_RECEIVER);
        ASSERT_EQ(transport->Open(params, reserved.get()), 0u);
        sender->SendRTCP(tBytes{call});
        EXPECT_THAT(a.Next().data, ElementsAre(call));
        transport->SendRTP(tBytes{9});
        EXPECT_EQ(b.Next().sender.port, rtp);
    }
}

TEST(PreUdpTransport, FindsThreeHundredPairs) {
    Channel channel;
    std::vector<std::unique_ptr<tPreUdpTransport>> held(300);
    for (auto& reserved : held) {
        ASSERT_EQ(CreatePreUdpTransport(reserved, channel, nullptr, 0, true, false), 0u);
        uint16_t rtp = 0, rtcp = 0;
        ASSERT_TRUE(reserved->GetPorts(&rtp, &rtcp));
        ASSERT_EQ(rtcp, rtp + 1);
    }
    uint16_t rtcp = 1;
    ASSERT_EQ(CreatePreUdpTransport(held[0], channel, nullptr, 0, false, false), 0u);
    held[0]->GetPorts(nullptr, &rtcp);
    EXPECT_EQ(rtcp, 0);
}

TEST(AppTransport, OwesTheClientItsPacketsAndItsRelease) {
    Channel channel;
    std::vector<std::pair<uint32_t, tBytes>> sent;
    int releases = 0;
    auto transport = channel.Create(ZEL_TRANSPORT_APPLICATION);
    tTransportParams params;
    params.send = [&](uint32_t kind, std::span<const uint8_t> data) {
        EXPECT_EQ(tClientCallScope::Current(), ClientCall::Packet);
        sent.push_back({kind, {data.begin(), data.end()}});
        transport->FinishSends();  // a client that answers from inside must not run it twice
    };
    params.release = [&] { ++releases; };
    ASSERT_EQ(transport->Open(params, nullptr), 0u);
    EXPECT_EQ(transport->SetTOS(1), 17u);

    transport->SendRTP(tBytes{1, 2});
    transport->SendRTCP(tBytes{3});
    EXPECT_TRUE(sent.empty());
    EXPECT_TRUE(transport->GetOwedEvent()->IsSet());  // else they wait for the next timer
    transport->FinishSends();
    EXPECT_FALSE(transport->GetOwedEvent()->IsSet());  // else the send thread never sleeps
    EXPECT_THAT(sent, ElementsAre(std::pair{0u, tBytes{1, 2}}, std::pair{1u, tBytes{3}}));

    transport->SendRTP(tBytes{4});  // a BYE's way: nobody finishes it but the close
    transport->Close();
    EXPECT_EQ(sent.size(), 3u);
    EXPECT_EQ(releases, 0);
    ASSERT_EQ(channel.events.size(), 1u);
    channel.events[0]();
    EXPECT_EQ(releases, 1);
    transport->SendRTP(tBytes{5});
    transport->FinishSends();
    transport.reset();
    EXPECT_EQ(sent.size(), 3u);
    EXPECT_EQ(channel.events.size(), 1u);
}

TEST(AppTransport, KeepsWhatFitsAndItsOrderAroundTheRing) {
    Channel channel;
    uint32_t next = 0;
    const auto transport = channel.Create(ZEL_TRANSPORT_APPLICATION);
    tTransportParams params;
    params.send = [&](uint32_t, std::span<const uint8_t> data) {
        ASSERT_EQ(data.size(), 1 + next % 1400);
        ASSERT_EQ(data[0], static_cast<uint8_t>(next));
        ++next;
    };
    ASSERT_EQ(transport->Open(params, nullptr), 0u);
    std::thread sender([&] {
        for (uint32_t i = 0; i < 5000; ++i) {
            const tBytes packet(1 + i % 1400, static_cast<uint8_t>(i));
            for (int errors = -1; errors != channel.sendErrors;) {
                errors = channel.sendErrors;
                transport->SendRTP(packet);
                if (errors != channel.sendErrors) std::this_thread::yield();
            }
        }
    });
    while (next < 5000 && !testing::Test::HasFailure()) transport->FinishSends();
    sender.join();
    EXPECT_EQ(next, 5000u);
}
