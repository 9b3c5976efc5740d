// What a client can ask of its channels, and what it hears from them, through the public interface.
#include <dlfcn.h>
#include <gtest/gtest.h>
#include <netdb.h>

#include <algorithm>
#include <array>
#include <functional>
#include <map>
#include <set>
#include <span>

#include "engine/client_kit.h"
#include "engine/l16_codec.h"
#include "engine/video_kit.h"
#include "engine/wire.h"
#include "support/watchdog.h"

namespace {

// A name server that says nothing until it's told to.
struct {
    const char* const host = "silent.invalid";
    // The lookup sets isAsked and gaveUp on the calling thread and the test sets mayAnswer on its
    // own, so all three are atomic.
    std::atomic<bool> isAsked{false}, mayAnswer{false}, gaveUp{false};
} silentServer;

}  // namespace

// The program's own definition is found before the C library's, so the engine's lookups come
// through here. Names other than the silent host go on to the real function.
extern "C" int getaddrinfo(const char* name, const char* service, const addrinfo* hints,
                           addrinfo** found) {
    static const auto real =
        reinterpret_cast<decltype(&getaddrinfo)>(dlsym(RTLD_NEXT, "getaddrinfo"));
    if (!name || std::strcmp(name, silentServer.host) != 0)
        return real(name, service, hints, found);
    silentServer.isAsked = true;
    // The wait has a limit, so a test in which mayAnswer is not set ends with gaveUp instead of
    // hanging. Either way the name turns out unknown, which a caller of the engine sees as error
    // 29.
    silentServer.gaveUp = !WaitFor([] { return silentServer.mayAnswer.load(); }, 3000);
    return EAI_NONAME;
}

namespace {

// Each test runs between ZelInit and ZelExit. sound_ is a member, so it is in place before SetUp
// starts the engine and stays until TearDown has stopped it.
class Channels : public testing::Test {
protected:
    void SetUp() override { ASSERT_EQ(ZelInit(), 0u); }
    // Log level and path belong to the process and not to a session, so they are put back after
    // the exit lest the next test inherit them.
    void TearDown() override {
        EXPECT_EQ(ZelExit(), 0u);
        ZelaudioSetLvl(0);
        zelSetLogPath(nullptr);
    }

    // Hands the engine's answer back unchecked, since some tests expect a refusal. A duration of 0
    // stays out of the mask and leaves the packet length to the engine.
    static uint32_t SetEncoder(uint32_t channel, const char* codec, uint32_t payloadType,
                               uint32_t duration = 0) {
        tZelAudioEncoder encoder{};
        encoder.mask = ZEL_ENCODER_CODEC | ZEL_ENCODER_PAYLOAD_TYPE;
        if (duration) encoder.mask |= ZEL_ENCODER_DURATION;
        encoder.codec = codec;
        encoder.payload_type = payloadType;
        encoder.duration = duration;
        return ZelaudioSetEncoderParams(channel, &encoder);
    }
    // Registers first and chooses second, because the encoder is chosen by the codec's name.
    // Payload type 96 is what SendKeysWhateverIsMuted later looks for on the wire.
    static void UsePlainSamples(uint32_t channel) {
        ASSERT_EQ(ZelaudioRegisterCodec(channel, &l16::kCodec, nullptr), 0u);
        ASSERT_EQ(SetEncoder(channel, "L16", 96), 0u);
    }
    // The packets that hold sound.
    static std::vector<SentPacket> TakeVoice(WireEnd& end) {
        // TakeSent empties the list, so each call sees what was sent since the one before. Type
        // 124 is the engine's own tavrel-ars and would pass for speech; other RTP stays in, key
        // events too.
        auto packets = end.TakeSent();
        std::erase_if(packets,
                      [](const SentPacket& p) { return !p.IsRtp() || p.PayloadType() == 124; });
        return packets;
    }

    const VirtualSound sound_{Tone(1000, 16000, 20)};
};

TEST_F(Channels, ListTheirPayloadTypesWhenACodecHasGone) {
    uint32_t sound = 0, pictures = 0;
    ASSERT_EQ(ZelaudioCreateChannel(&sound), 0u);
    UsePlainSamples(sound);
    // The encoder settings still name L16 after this, and the list of payload types has to be made
    // without the codec to ask.
    EXPECT_EQ(ZelaudioUnregisterCodec(sound, &l16::kCodec, nullptr), 0u);

    ASSERT_EQ(ZelVideoCreateChannel(&pictures), 0u);
    PlainVideoCodec codec;
    const tZelVideoCodec record = codec.Record();
    ASSERT_EQ(ZelVideoRegisterCodec(pictures, &record, 0), 0u);
    tZelVideoEncoder encoder{};
    encoder.codec = record.name;
    encoder.payload_type = 100;
    ASSERT_EQ(ZelVideoSetEncoderParams(pictures, &encoder), 0u);
    EXPECT_EQ(ZelVideoUnregisterCodec(pictures, record.name, nullptr), 0u);

    for (const uint32_t channel : {sound, pictures}) {
        std::array<tZelPayloadType, 128> all;
        // The count goes in as the room in the array and comes back as the number of entries. The
        // audio function serves the video channel as well.
        uint32_t count = all.size();
        EXPECT_EQ(ZelaudioGetPayloadTypes(channel, all.data(), &count, nullptr, nullptr), 0u);
    }
}

// The codec's context is a plain counter, so the test can tell a missing release from a second
// one.
TEST_F(Channels, LetGoOfAVideoCodecThatIsTakenAway) {
    uint32_t channel = 0;
    int released = 0;
    ASSERT_EQ(ZelVideoCreateChannel(&channel), 0u);
    PlainVideoCodec codec;
    tZelVideoCodec record = codec.Record();
    record.context = &released;
    record.encode = [](void*, uint32_t, tZelVideoEncodeRequest*) { return 0u; };
    record.release = [](void* count, uint32_t, uint32_t) {
        ++*static_cast<int*>(count);
        return 0u;
    };
    ASSERT_EQ(ZelVideoRegisterCodec(channel, &record, 0), 0u);
    tZelVideoEncoder encoder{};
    encoder.codec = record.name;
    encoder.payload_type = 100;
    ASSERT_EQ(ZelVideoSetEncoderParams(channel, &encoder), 0u);
    tZelVideoArs rates{};  // it sends with the built-in codec, from the next picture on
    ASSERT_EQ(ZelVideoGetArsParams(channel, &rates), 0u);
    rates.enable = 1;
    ASSERT_EQ(ZelVideoSetArsParams(channel, &rates), 0u);
    // No picture has been sent since the rates were switched on, so the client's codec is taken
    // away while the change to the built-in one is still due.
    ASSERT_EQ(ZelVideoUnregisterCodec(channel, record.name, nullptr), 0u);
    EXPECT_EQ(released, 1);
    EXPECT_EQ(ZelVideoDeleteChannel(channel), 0u);
    // Deleting the channel must not release again what was released when the codec was
    // unregistered.
    EXPECT_EQ(released, 1);
}

// Each case spoils one valid record, expects its error and then starts the same channel with a
// good one. A refusal that left a port, a lock or a state behind would show in that second start.
TEST_F(Channels, StartRightAfterEveryRefusal) {
    WireEnd end;
    // Replaces the whole transport, so nothing of the application transport from StartRecord
    // remains. It also sets the kind, which is why the cases with kinds 3 and 7 overwrite it
    // afterwards.
    const auto udp = [](tZelAudioStart& start, const char* host, uint16_t port) {
        start.transport = {};
        start.transport.kind = ZEL_TRANSPORT_UDP;
        start.transport.to.udp.remote_host = host;
        start.transport.to.udp.remote_port = port;
    };
    const tZelCipherCallback cipher = [](void*, uint32_t, uint32_t, const void*, uint32_t, void*,
                                         uint32_t*) { return 0u; };
    const struct {
        const char* fault;
        uint32_t answer;
        std::function<void(tZelAudioStart&)> spoil;
    } cases[] = {
        {"one cipher callback", 9, [&](auto& s) { s.secure_mode = 1, s.encrypt = cipher; }},
        {"unknown secure mode", 3, [&](auto& s) { s.secure_mode = 2; }},
        {"no ports allocated", 28, [&](auto& s) { udp(s, "127.0.0.1", 9), s.transport.kind = 3; }},
        {"unknown transport", 6, [&](auto& s) { udp(s, "127.0.0.1", 9), s.transport.kind = 7; }},
        {"unknown host", 29, [&](auto& s) { udp(s, "no such host", 9); }},
        {"neither from nor to anywhere", 3, [&](auto& s) { udp(s, nullptr, 0); }},
    };
    for (const auto& c : cases) {
        tZelAudioStart start = end.StartRecord();
        c.spoil(start);
        EXPECT_EQ(ZelaudioStartChannel(end.channel, &start), c.answer) << c.fault;
        EXPECT_EQ(end.Start(), 0u) << c.fault;
        // A running channel refuses a second start with 27, and with 17 whatever would change its
        // ports.
        EXPECT_EQ(end.Start(), 27u);
        EXPECT_EQ(ZelaudioAllocUDPReceiver(end.channel, nullptr, 0, 0, 0), 17u);
        EXPECT_EQ(ZelaudioReleaseUDPReceiver(end.channel), 17u);
        EXPECT_EQ(ZelaudioStopChannel(end.channel), 0u);
    }
    // One release for each call that started, 6 in all. The first two spoiled records carried the
    // application transport too; releasing it on refusal would make the count 8.
    EXPECT_EQ(end.released, std::size(cases));
    // Nothing is allocated at this point, which has its own error, unlike the 17 of a running
    // channel.
    EXPECT_EQ(ZelaudioReleaseUDPReceiver(end.channel), 25u);

    // Ports without RTCP are for calls without it.
    ASSERT_EQ(ZelaudioAllocUDPReceiver(end.channel, "127.0.0.1", 0, 1, 0), 0u);
    tZelAudioStart start{};
    udp(start, "127.0.0.1", 9);
    // udp() filled in where to send to; the ports to receive on are those allocated above.
    start.transport.kind = ZEL_TRANSPORT_UDP_RECEIVER;
    EXPECT_EQ(ZelaudioStartChannel(end.channel, &start), 3u);
    start.no_rtcp = 1;
    EXPECT_EQ(ZelaudioStartChannel(end.channel, &start), 0u);
    const tZelAppRtcp report{};
    // A call without RTCP has no way to carry the report and must say so.
    EXPECT_EQ(ZelApp_RTCPSend(end.channel, &report), 15u);
}

// If the engine held a lock through the lookup, the mute on the other thread would wait until the
// name server gave up. The start and the allocation of ports both look names up, so both are
// tried.
TEST_F(Channels, AloneWaitForANameServer) {
    const WireEnd end;
    tZelAudioStart start{};
    start.transport.kind = ZEL_TRANSPORT_UDP;
    start.transport.to.udp.remote_host = silentServer.host;
    start.transport.to.udp.remote_port = 9;
    const std::function<uint32_t()> calls[] = {
        [&] { return ZelaudioStartChannel(end.channel, &start); },
        [&] { return ZelaudioAllocUDPReceiver(end.channel, silentServer.host, 0, 0, 0); }};
    for (const auto& call : calls) {
        // Reset before the thread starts, or the second round would see the answers of the first.
        // gaveUp needs no reset, as each lookup writes it.
        silentServer.isAsked = silentServer.mayAnswer = false;
        std::thread caller([&] { EXPECT_EQ(call(), 29u); });
        // From here on the caller is known to be inside the lookup; a mute before that would prove
        // nothing.
        EXPECT_TRUE(WaitFor([] { return silentServer.isAsked.load(); }));
        EXPECT_EQ(ZelaudioSetMute(end.channel, 1), 0u);
        EXPECT_FALSE(silentServer.gaveUp) << "the mute had to wait";
        // Comes before the join, which would otherwise sit out the whole limit.
        silentServer.mayAnswer = true;
        caller.join();
    }
}

// Bytes on the wire are those of the packet with all bits turned, and one more.
uint32_t Encrypt(void*, uint32_t, uint32_t, const void* input, uint32_t length, void* output,
                 uint32_t* outputLength) {
    // outputLength brings the room in the buffer and takes back the length written. A result of 0
    // means failure.
    if (*outputLength < length + 1) return 0;
    const auto* const in = static_cast<const uint8_t*>(input);
    auto* const out = static_cast<uint8_t*>(output);
    std::transform(in, in + length, out, [](uint8_t byte) { return uint8_t(~byte); });
    out[length] = 0x55;
    *outputLength = length + 1;
    return length + 1;
}

uint32_t Decrypt(void*, uint32_t, uint32_t, const void* input, uint32_t length, void* output,
                 uint32_t* outputLength) {
    const auto* const in = static_cast<const uint8_t*>(input);
    // The length is tested first, since for 0 the index of the last byte would wrap. A packet
    // without the closing 0x55 was not enciphered here and is refused.
    if (length == 0 || in[length - 1] != 0x55) return 0;
    auto* const out = static_cast<uint8_t*>(output);
    std::transform(in, in + length - 1, out, [](uint8_t byte) { return uint8_t(~byte); });
    *outputLength = length - 1;
    return length - 1;
}

// One list of what the client is told about a channel: codes of notifications, and 1 or 0 where the
// participant callback said that somebody came or went.
struct Diary {
    // Set once before the handler is installed and only read after that, so it needs no lock. The
    // lines do, as the engine writes them while the test reads.
    uint32_t channel;
    std::mutex mutex;
    std::vector<uint32_t> lines;

    void Write(uint32_t line) {
        const std::lock_guard guard(mutex);
        lines.push_back(line);
    }
};

// Both ends get the same ciphers, but only b's events are written down. The order in the diary is
// what the test is about: arrival before joining, leaving before the stop.
TEST_F(Channels, TellWhatHappensInOrderAndEncipherWhatTheySend) {
    WireEnd a, b;
    a.Connect(b);
    Diary diary{b.channel, {}, {}};
    zelSetNotificationHandler(
        [](void* context, const tZelNotification* n) {
            auto& d = *static_cast<Diary*>(context);
            // Both channels report to the one handler, so a's events have to be left out or they
            // would mix with b's.
            if (n->size == sizeof *n && n->channel == d.channel) d.Write(n->code);
        },
        &diary);
    const tZelParticipantCallback participants{
        [](void* context, uint32_t channel, uint32_t participant, uint8_t added) {
            // An event callback may ask whatever it wants.
            tZelAudioStatistics statistics;
            // Someone who has just come can already be asked about. When somebody goes, he is off
            // the list before the callback runs, hence 16.
            EXPECT_EQ(ZelaudioGetIncomingStatistics(channel, participant, &statistics),
                      added ? 0u : 16u);
            static_cast<Diary*>(context)->Write(added);
        },
        &diary};
    ASSERT_EQ(ZelaudioSetChannelCallback(b.channel, &participants), 0u);

    for (WireEnd* end : {&a, &b}) {
        tZelAudioStart start = end->StartRecord();
        start.secure_mode = ZEL_SECURE_CALLBACKS;
        start.encrypt = Encrypt;
        start.decrypt = Decrypt;
        ASSERT_EQ(ZelaudioStartChannel(end->channel, &start), 0u);
    }
    // Four lines make up the arrival: started, 1, joined and first joined. Stopping earlier would
    // leave some of them out.
    ASSERT_TRUE(WaitFor([&] {
        const std::lock_guard guard(diary.mutex);
        return diary.lines.size() >= 4;
    }));
    const auto enciphered = a.TakeSent();
    ASSERT_FALSE(enciphered.empty());
    // RTP and RTCP packets begin with version 2 in their top two bits. Turning all bits makes 0x80
    // into 0x7F, whose top bits read 1, so 1 means enciphered and 2 means plain.
    for (const SentPacket& packet : enciphered) EXPECT_EQ(packet.bytes[0] >> 6, 1);

    EXPECT_EQ(ZelaudioSetEncryption(a.channel, 0), 0u);
    // Drops what went out before the switch. Only the last packet is looked at below, as the first
    // ones may still have been enciphered in the queue.
    a.TakeSent();
    Sleep(200);
    const auto plain = a.TakeSent();
    ASSERT_GT(plain.size(), 1u);
    EXPECT_EQ(plain.back().bytes[0] >> 6, 2);

    ASSERT_EQ(ZelaudioStopChannel(b.channel), 0u);
    EXPECT_EQ(b.released, 1u);  // the channel calls its client no more
    // The stop may return before its notification is delivered, so the last line is waited for.
    WaitFor([&] {
        const std::lock_guard guard(diary.mutex);
        return diary.lines.back() == ZEL_EVENT_STOPPED;
    });
    EXPECT_EQ(diary.lines,
              (std::vector<uint32_t>{ZEL_EVENT_STARTED, 1, ZEL_EVENT_JOINED, ZEL_EVENT_FIRST_JOINED,
                                     0, ZEL_EVENT_LEFT, ZEL_EVENT_STOPPED}));
    // Nor does what the other end still sends announce it again.
    Sleep(100);
    uint32_t count = 1;
    EXPECT_EQ(ZelaudioGetParticipantCount(b.channel, &count), 0u);
    EXPECT_EQ(count, 0u);
    // a is still running here and diary is destroyed before it, so the handler has to go first.
    zelSetNotificationHandler(nullptr, nullptr);
}

// Ciphers like SRTP know a source's packets by their numbers.
TEST_F(Channels, GiveACipherNoNumberTwice) {
    // The set lives through two calls of the same channel. A second call that started at a number
    // of the first would let the cipher see it twice.
    struct Numbers {
        std::atomic<int> reports{0}, repeated{0};
        std::set<uint16_t> used;  // by the send thread, or under the session's lock

        static uint32_t Note(void* context, uint32_t channel, uint32_t kind, const void* input,
                             uint32_t length, void* output, uint32_t* outputLength) {
            auto& self = *static_cast<Numbers*>(context);
            const auto* const packet = static_cast<const uint8_t*>(input);
            if (kind == ZEL_PACKET_RTCP) {
                // Byte 1 of an RTCP packet is its type, and 204 is an application's own report.
                // Their count tells how long a call has gone on.
                self.reports += packet[1] == 204;
            } else if (!self.used.insert(uint16_t(packet[2] << 8 | packet[3])).second) {
                ++self.repeated;
            }
            // Still enciphers for real, so that Decrypt at the other end accepts the packet.
            return Encrypt(nullptr, channel, kind, input, length, output, outputLength);
        }
    } numbers;
    WireEnd a, b;
    a.Connect(b);
    for (int call = 0; call < 2; ++call) {
        for (WireEnd* end : {&b, &a}) {
            tZelAudioStart start = end->StartRecord();
            start.secure_mode = ZEL_SECURE_CALLBACKS;
            // Only a's numbers are noted. b is another source that counts for itself, and its
            // numbers might by chance equal a's.
            start.encrypt = end == &a ? Numbers::Note : Encrypt;
            start.decrypt = Decrypt;
            start.cipher_context = &numbers;
            ASSERT_EQ(ZelaudioStartChannel(end->channel, &start), 0u);
        }
        // Reports add up over both calls: the first must reach 2, the second 4 in all.
        EXPECT_TRUE(WaitFor([&] { return numbers.reports > 2 * call + 1; }));
        for (WireEnd* end : {&a, &b}) EXPECT_EQ(ZelaudioStopChannel(end->channel), 0u);
    }
    // Guards against a test that passes because hardly anything was sent.
    EXPECT_GT(numbers.used.size(), 10u);
    EXPECT_EQ(numbers.repeated, 0);
}

// Clients guard their list of calls with one lock, in the handler and around all else.
TEST_F(Channels, TellTheClientOnOneThreadThatWaitsForNobody) {
    // wrong, thread and codes are touched under the mutex. inside is atomic because it has to be
    // counted before the mutex is taken.
    struct Client {
        std::mutex mutex;
        std::thread::id thread;
        std::atomic<int> inside{0};
        int wrong = 0;
        std::map<uint32_t, std::vector<uint32_t>> codes;
    } client;
    const auto handler = [](void* context, const tZelNotification* n) {
        auto& c = *static_cast<Client*>(context);
        // Counted before the lock, because behind it two handlers could not be seen inside
        // together. Whoever comes second finds 2 here.
        const bool alone = ++c.inside == 1;
        const std::lock_guard guard(c.mutex);
        if (c.thread == std::thread::id()) c.thread = std::this_thread::get_id();
        c.wrong += !alone || c.thread != std::this_thread::get_id();
        if (n->code >= ZEL_EVENT_STARTED) c.codes[n->channel].push_back(n->code);
        --c.inside;
    };
    zelSetNotificationHandler(handler, &client);

    // Should a call wait for the handler while the handler waits for the client's lock, nothing
    // would move again; the watchdog is there for that case.
    Watchdog watchdog;
    watchdog.Watch().Begin("a call under the client's lock");
    constexpr size_t kThreads = 4, kCalls = 10;
    std::vector<std::thread> threads;
    for (size_t t = 0; t < kThreads; ++t) {
        threads.emplace_back([&] {
            for (size_t i = 0; i < kCalls; ++i) {
                // Taken before the channel is made, so the channel is also destroyed under it, as
                // locals go in reverse order.
                std::unique_lock guard(client.mutex);
                WireEnd end;
                EXPECT_EQ(end.Start(), 0u);
                // A gap between start and stop in which the handler and the other threads can take
                // the lock.
                guard.unlock();
                std::this_thread::yield();
                guard.lock();
                EXPECT_EQ(ZelaudioStopChannel(end.channel), 0u);
            }
        });
    }
    for (std::thread& thread : threads) thread.join();
    // Notifications may still be on their way when the last stop returns. After the exit none
    // come, so the results can be read without the lock.
    ASSERT_EQ(ZelExit(), 0u);
    EXPECT_EQ(client.wrong, 0);
    // 4 threads with 10 calls each make 40 entries, provided no channel number was given out
    // twice.
    EXPECT_EQ(client.codes.size(), kThreads * kCalls);
    for (const auto& [channel, codes] : client.codes) {
        EXPECT_EQ(codes, (std::vector<uint32_t>{ZEL_EVENT_STARTED, ZEL_EVENT_STOPPED}));
    }
}

// Settings that are refused must leave the accepted ones alone, which the reading back shows. The
// packets then have to match them.
TEST_F(Channels, SendWhatTheEncoderWasToldTo) {
    WireEnd end;
    ASSERT_EQ(SetEncoder(end.channel, "g.729", 96), 0u);  // in packets of 20 ms
    // Durations count samples: at 8000 Hz, 160 are 20 ms and 40 are 5 ms, less than one G.729
    // frame of 10 ms.
    EXPECT_EQ(SetEncoder(end.channel, "G.729", 96, 40), 3u);
    EXPECT_EQ(SetEncoder(end.channel, "G.728", 96), 3u);
    tZelAudioEncoder fec{};
    fec.mask = ZEL_ENCODER_FEC;
    fec.fec_data = 16;
    EXPECT_EQ(ZelaudioSetEncoderParams(end.channel, &fec), 3u);

    tZelAudioEncoder encoder{};
    ASSERT_EQ(ZelaudioGetEncoderParams(end.channel, &encoder), 0u);
    // Chosen in lower case above and read back as the codec writes itself: case does not matter in
    // the choice.
    EXPECT_STREQ(encoder.codec, "G.729");
    EXPECT_EQ(encoder.payload_type, 96u);
    EXPECT_EQ(encoder.rate, uint32_t{ZEL_RATE_8000});
    EXPECT_EQ(encoder.duration, 160u);

    ASSERT_EQ(end.Start(), 0u);
    // Ten in a row: a busy machine may leave holes between others.
    uint32_t last = 0;
    size_t inARow = 0;
    EXPECT_TRUE(WaitFor([&] {
        for (const SentPacket& packet : TakeVoice(end)) {
            EXPECT_EQ(packet.PayloadType(), 96);
            // G.729 makes 8 kbit/s, so 20 ms are 160 bits or 20 bytes.
            EXPECT_EQ(packet.PayloadSize(), 20u);
            // A step of exactly 160 continues the row. Anything else, the first packet included,
            // starts a new one with itself as number 1.
            inARow = packet.Timestamp() == last + 160 ? inARow + 1 : 1;
            last = packet.Timestamp();
        }
        return inARow >= 10;
    }));
}

// While the rate adapts, choosing another codec succeeds but does not take effect, so before and
// after must be equal.
TEST_F(Channels, KeepARateThatAdaptsWhenAnotherCodecIsChosen) {
    WireEnd end;
    tZelAudioArs rates{};
    ASSERT_EQ(ZelaudioGetArsParams(end.channel, &rates), 0u);
    rates.enable = 1;
    ASSERT_EQ(ZelaudioSetArsParams(end.channel, &rates), 0u);
    tZelAudioEncoder before{}, after{};
    ASSERT_EQ(ZelaudioGetEncoderParams(end.channel, &before), 0u);
    ASSERT_EQ(SetEncoder(end.channel, "G.729", 96), 0u);
    ASSERT_EQ(ZelaudioGetEncoderParams(end.channel, &after), 0u);
    EXPECT_STREQ(after.codec, before.codec);
    EXPECT_EQ(after.value, before.value);
    EXPECT_EQ(after.duration, before.duration);

    // Unless the other end doesn't know the codec that adapts. It may name it later.
    const tZelPayloadType types[] = {{"G.729", 18, 0}, {before.codec, 120, 0}};
    // Names the first entries of the table for both directions: 1 gives G.729 alone, 2 adds the
    // codec that adapts.
    const auto name = [&](uint32_t count) {
        return ZelaudioSetPayloadTypes(end.channel, types, count, types, count, 0);
    };
    // The adapting codec may come back in two ways, when an encoder is set again or when the next
    // call starts.
    for (const bool inNextCall : {false, true}) {
        SCOPED_TRACE(inNextCall);
        // Goes back to G.729 alone, so the second round begins like the first.
        ASSERT_EQ(name(1), 0u);
        ASSERT_EQ(SetEncoder(end.channel, "G.729", 18), 0u);
        ASSERT_EQ(ZelaudioGetEncoderParams(end.channel, &after), 0u);
        EXPECT_STREQ(after.codec, "G.729");
        ASSERT_EQ(name(2), 0u);
        ASSERT_EQ(inNextCall ? end.Start() : SetEncoder(end.channel, "G.729", 18), 0u);
        ASSERT_EQ(ZelaudioGetEncoderParams(end.channel, &after), 0u);
        EXPECT_STREQ(after.codec, before.codec);
        EXPECT_EQ(after.value, before.value);
    }
}

TEST_F(Channels, KnowTheUsualPayloadTypes) {
    WireEnd end;
    // Asks for one direction at a time with null for the other. The map puts the entries in order,
    // so the order of the engine's list does not matter.
    const auto read = [&](bool received) {
        tZelPayloadType list[128];
        uint32_t count = 128;
        EXPECT_EQ(received ? ZelaudioGetPayloadTypes(end.channel, list, &count, nullptr, nullptr)
                           : ZelaudioGetPayloadTypes(end.channel, nullptr, nullptr, list, &count),
                  0u);
        std::map<uint32_t, std::string> names;
        for (uint32_t i = 0; i < count; ++i) names[list[i].payload_type] = list[i].name;
        return names;
    };
    const std::map<uint32_t, std::string> usual = {{18, "G.729"},       {101, "telephone-event"},
                                                   {103, "red"},        {120, "TAVREL ZANT Ver2.5"},
                                                   {124, "tavrel-ars"}, {125, "parityfec"}};
    EXPECT_EQ(read(true), usual);
    EXPECT_EQ(read(false), usual);

    EXPECT_EQ(ZelaudioSetDecoderPayload(end.channel, "g.729", 97), 0u);
    EXPECT_EQ(read(true).at(97), "G.729");
    // A decoder's payload type concerns receiving, so the list for sending stays as it was.
    EXPECT_EQ(read(false), usual);
    const tZelPayloadType only[] = {{"telephone-event", 99, 0}};
    // With this flag the list for receiving is replaced, but the one for sending is merged:
    // telephone-event moves from 101 to 99 and the size stays 6.
    EXPECT_EQ(ZelaudioSetPayloadTypes(end.channel, only, 1, only, 1, ZEL_KEEP_SEND), 0u);
    EXPECT_EQ(read(true), (std::map<uint32_t, std::string>{{99, "telephone-event"}}));
    EXPECT_EQ(read(false).size(), usual.size());  // the new type takes the place of the old one
    EXPECT_EQ(read(false).at(99), "telephone-event");

    // Keys that can't reach anybody aren't taken.
    const tZelPayloadType voice[] = {{"G.729", 18, 0}};
    EXPECT_EQ(ZelaudioSetPayloadTypes(end.channel, voice, 1, voice, 1, 0), 0u);
    // The lists now name a voice codec and nothing for keys, so there is no payload type to send
    // them with.
    EXPECT_EQ(ZelaudioPushDTMFString(end.channel, "1", 100), 1u);
    EXPECT_EQ(ZelaudioStartDTMFEvent(end.channel, '1'), 1u);
    tZelDtmfParams tones{};
    tones.mask = ZEL_DTMF_SEND_TONES;
    tones.send_tones = 1;
    EXPECT_EQ(ZelaudioSetDTMFParams(end.channel, &tones), 0u);
    // The same channel takes the key once tones are allowed, as these travel in the sound and need
    // no payload type.
    EXPECT_EQ(ZelaudioPushDTMFEvent(end.channel, '1', 100), 0u);

    // A client's codec has its own clock, also while another one is chosen.
    static const tExtAudioCodecDesc onlyEncodes = {l16::Nothing, l16::CreateEncoder, nullptr,
                                                   l16::GetInfo, l16::GetFormatInfo};
    // This codec has no function to make a decoder, so the L16 entries below are given for sending
    // only.
    ASSERT_EQ(ZelaudioRegisterCodec(end.channel, &onlyEncodes, nullptr), 0u);
    ASSERT_EQ(SetEncoder(end.channel, "G.729", 18), 0u);
    // The clock is left at 0 for the engine to fill in from the codec, although G.729 with its
    // 8000 is chosen at the moment.
    const tZelPayloadType own = {"L16", 96, 0};
    EXPECT_EQ(ZelaudioSetPayloadTypes(end.channel, nullptr, 0, &own, 1, 0), 0u);
    tZelPayloadType sent{};
    uint32_t count = 1;
    EXPECT_EQ(ZelaudioGetPayloadTypes(end.channel, nullptr, nullptr, &sent, &count), 0u);
    EXPECT_EQ(sent.clock_rate, 16000u);

    // The client's RTP times are those of the packets, whatever clock the other end named.
    ASSERT_EQ(SetEncoder(end.channel, "L16", 96), 0u);
    for (const uint32_t clock : {8000, 16000, 48000}) {
        const tZelPayloadType named = {"L16", 96, clock};
        ASSERT_EQ(ZelaudioSetPayloadTypes(end.channel, nullptr, 0, &named, 1, 0), 0u);
        ASSERT_EQ(ZelaudioSetEncoderOption(end.channel, 960'000), 0u);
        ASSERT_EQ(end.Start(), 0u);
        std::vector<SentPacket> voice;
        EXPECT_TRUE(WaitFor([&] { return !(voice = TakeVoice(end)).empty(); }));
        // L16 runs at 16000 here. Were the client's time converted to the clock named, 960'000
        // would become 480'000 for 8000 and 2'880'000 for 48000.
        if (!voice.empty()) EXPECT_EQ(voice[0].Timestamp(), 960'000u) << clock;
        ASSERT_EQ(ZelaudioStopChannel(end.channel), 0u);
        // Leftovers of this call would otherwise be the first packets of the next round.
        end.TakeSent();
    }
}

// A client may read the lists, change nothing and write them back. That has to work for types that
// differ by direction, for names in another case and for the client's own data handler.
TEST_F(Channels, KeepTheirPayloadTypesWhenWhatWasReadIsSetAgain) {
    using Types = std::map<uint32_t, std::string>;
    const auto ignore = [](void*, uint32_t, uint32_t, const tZelAppRtp*) {};
    // Sound and video have functions of the same shape, so one body serves both. The encoder
    // record comes by value and only lends its type.
    const auto check = [&](const char* codec, uint32_t channel, auto getTypes, auto setTypes,
                           auto getEncoder, auto setEncoder, auto encoder) {
        ASSERT_EQ(ZelApp_RTPAddPayloadHandler(channel, 110, ignore, nullptr), 0u);
        // The first list is for receiving and the second for sending, with 99 and 126 for the same
        // codec.
        tZelPayloadType lists[2][128] = {
            {{codec, 99, 0}, {"CN", 13, 8000}, {"tavrel-app-data", 110, 0}},
            {{codec, 126, 0}, {"cn", 13, 0}, {"tavrel-app-data", 110, 0}}};
        uint32_t counts[2] = {3, 3};
        const auto set = [&] {
            return setTypes(channel, lists[0], counts[0], lists[1], counts[1], 0);
        };
        // Reading overwrites lists and counts, so the next set() hands back exactly what the
        // engine said. The map compares entries without regard to their order.
        const auto expectAll = [&] {
            counts[0] = counts[1] = 128;
            ASSERT_EQ(getTypes(channel, lists[0], &counts[0], lists[1], &counts[1]), 0u);
            for (const int sends : {0, 1}) {
                Types types;
                for (const auto& type : std::span(lists[sends]).first(counts[sends]))
                    types[type.payload_type] = type.name;
                const uint32_t own = sends ? 126 : 99;
                EXPECT_EQ(types, (Types{{13, "cn"}, {110, "tavrel-app-data"}, {own, codec}}));
            }
        };
        ASSERT_EQ(set(), 0u) << codec;
        expectAll();
        EXPECT_EQ(set(), 0u) << codec;
        EXPECT_EQ(getEncoder(channel, &encoder), 0u);
        // The encoder's type is the one for sending. Setting it back unchanged must not carry 126
        // over to the receiving side, which expectAll checks.
        EXPECT_EQ(encoder.payload_type, 126u);
        EXPECT_EQ(setEncoder(channel, &encoder), 0u);
        expectAll();
        // Another one is for both directions.
        encoder.payload_type = 98;
        EXPECT_EQ(setEncoder(channel, &encoder), 0u);
        uint8_t received = 0;
        EXPECT_EQ(ZelaudioGetDecoderPayload(channel, codec, &received), 0u);
        EXPECT_EQ(received, 98);
        EXPECT_EQ(ZelApp_RTPRemovePayloadHandler(channel, 110), 0u);
    };
    const WireEnd sound;
    uint32_t pictures = 0;
    ASSERT_EQ(ZelVideoCreateChannel(&pictures), 0u);
    check("TAVREL ZANT Ver2.5", sound.channel, ZelaudioGetPayloadTypes, ZelaudioSetPayloadTypes,
          ZelaudioGetEncoderParams, ZelaudioSetEncoderParams, tZelAudioEncoder{});
    check("TAVREL H.264", pictures, ZelVideoGetPayloadTypes, ZelVideoSetPayloadTypes,
          ZelVideoGetEncoderParams, ZelVideoSetEncoderParams, tZelVideoEncoder{});
}

// With only the codec named there is no tavrel-ars type to carry the rates in RTP, so they have to
// come as RTCP packets of the application type.
TEST_F(Channels, ReportRatesWhereOnlyCodecsHavePayloadTypes) {
    WireEnd a, b;
    a.Connect(b);
    const tZelPayloadType voice = {"TAVREL ZANT Ver2.5", 120, 0};
    for (WireEnd* end : {&a, &b}) {
        ASSERT_EQ(ZelaudioSetPayloadTypes(end->channel, &voice, 1, &voice, 1, 0), 0u);
        ASSERT_EQ(end->Start(), 0u);
    }
    constexpr uint8_t kApp = 204;
    EXPECT_TRUE(WaitFor([&] {
        return std::ranges::any_of(
            b.TakeSent(), [](const SentPacket& p) { return !p.IsRtp() && p.bytes[1] == kApp; });
    }));

    // Without RTCP there are none, and who is muted keeps his way open in their place.
    ASSERT_EQ(ZelaudioStopChannel(b.channel), 0u);
    // Set between the calls, and it holds for the next one.
    ASSERT_EQ(ZelaudioSetMute(b.channel, 1), 0u);
    tZelAudioStart start = b.StartRecord();
    start.no_rtcp = start.keep_alive = 1;
    // Clears the packets of the first call. What is counted afterwards comes from a channel with
    // neither voice nor RTCP, so it can only be what keeps the way open.
    b.TakeSent();
    ASSERT_EQ(ZelaudioStartChannel(b.channel, &start), 0u);
    size_t keptAlive = 0;
    EXPECT_TRUE(WaitFor([&] { return (keptAlive += b.TakeSent().size()) >= 3; }));
}

TEST_F(Channels, AreSilentWhileMutedAndKeepTheirTimeOverAHold) {
    WireEnd end;
    // A duration of 160 is 10 ms here.
    ASSERT_EQ(SetEncoder(end.channel, "TAVREL ZANT Ver2.5", 120, 160), 0u);  // 16 units a ms
    ASSERT_EQ(end.Start(), 0u);
    const auto speaks = [&] { return !TakeVoice(end).empty(); };
    const auto fallsSilent = [&] {  // what waits in the queue still goes out
        // Each round throws away what was waiting and then listens for a while; it ends with the
        // first while in which no voice came.
        return WaitFor([&] {
            TakeVoice(end);
            Sleep(150);
            return !speaks();
        });
    };
    // The time of the newest voice packet, or 0 when none came, so that a failure is reported
    // without reading an empty list.
    const auto timestamp = [&] {
        std::vector<SentPacket> voice;
        EXPECT_TRUE(WaitFor([&] { return !(voice = TakeVoice(end)).empty(); }));
        return voice.empty() ? 0 : voice.back().Timestamp();
    };
    const uint32_t spoken = timestamp();

    ASSERT_EQ(ZelaudioSetMute(end.channel, 1), 0u);
    EXPECT_TRUE(fallsSilent());
    ASSERT_EQ(ZelaudioSetMute(end.channel, 0), 0u);
    // Else the other end would take the pause for a delay of the network, and keep it.
    EXPECT_GE(timestamp() - spoken, 60u * 16);

    // Nor is a hold one, also in a call's first seconds.
    const uint32_t before = timestamp();
    const auto begun = std::chrono::steady_clock::now();
    ASSERT_EQ(ZelaudioSetHold(end.channel, 1), 0u);
    // Keys are refused during a hold, unlike during a mute.
    EXPECT_EQ(ZelaudioPushDTMFString(end.channel, "1", 800), 13u);
    EXPECT_TRUE(fallsSilent());
    // Choosing the codec already in use must not count as a change, or the time would begin anew
    // and the comparison below would fail.
    ASSERT_EQ(SetEncoder(end.channel, "TAVREL ZANT Ver2.5", 120, 160), 0u);  // the same one
    Sleep(400);
    ASSERT_EQ(ZelaudioSetHold(end.channel, 0), 0u);
    const uint32_t later = timestamp();
    const std::chrono::duration<double, std::milli> took = std::chrono::steady_clock::now() - begun;
    // At 16 units a ms, a hold of 600 ms should show as about 9600 units. The margin of 200 ms
    // covers the waits for packets at either end.
    EXPECT_NEAR((later - before) / 16.0, took.count(), 200);

    // With another codec the count begins anew.
    ASSERT_EQ(ZelaudioSetEncoderOption(end.channel, 1'000'000), 0u);
    ASSERT_EQ(ZelaudioSetHold(end.channel, 1), 0u);
    EXPECT_TRUE(fallsSilent());
    ASSERT_EQ(SetEncoder(end.channel, "G.729", 18), 0u);
    ASSERT_EQ(ZelaudioSetHold(end.channel, 0), 0u);
    EXPECT_LT(timestamp(), 500'000u);

    ASSERT_EQ(ZelaudioSetMute(end.channel, 1), 0u);
    ASSERT_EQ(ZelaudioStopChannel(end.channel), 0u);
    // Starts at 1, so the 0 must come from the engine: a mute ends with its call.
    uint8_t muted = 1;
    EXPECT_EQ(ZelaudioGetMute(end.channel, &muted), 0u);
    EXPECT_EQ(muted, 0);

    // Behind a router, who joins muted hears nobody before something has left.
    end.TakeSent();
    // Set while stopped, so the channel is muted from its first moment and no voice can open the
    // way.
    ASSERT_EQ(ZelaudioSetMute(end.channel, 1), 0u);
    tZelAudioStart start = end.StartRecord();
    start.keep_alive = 15;
    ASSERT_EQ(ZelaudioStartChannel(end.channel, &start), 0u);
    // RTCP does not count here; the way to be opened is that of the sound.
    EXPECT_TRUE(
        WaitFor([&] { return std::ranges::any_of(end.TakeSent(), &SentPacket::IsRtp); }, 3000));
}

// One channel fills the engine's buffers with a loud tone and stops. The microphone is then
// silenced, so loud samples in the second channel could only be sound from before it started.
TEST_F(Channels, SendNothingThatWasSaidBeforeTheyStarted) {
    WireEnd earlier, later;
    ASSERT_EQ(earlier.Start(), 0u);
    uint16_t level = 0;
    // Waits until the tone has really arrived; with a silent microphone the test would pass for
    // nothing.
    EXPECT_TRUE(WaitFor([&] { return ZelaudioGetMicLevel(&level) == 0 && level > 1000; }));
    Sleep(250);
    ASSERT_EQ(ZelaudioStopChannel(earlier.channel), 0u);

    tAudioParams silence{};
    silence.mask = ZEL_AUDIO_MIX_MIC_MUTE;
    silence.mix_mic_mute = 1;
    ASSERT_EQ(ZelaudioSetAudioParams(&silence), 0u);
    struct {
        std::atomic<int> blocks{0}, loud{0};
    } sent;
    const auto listen = [](const tAudioHookBlock* block) {
        auto& all = *static_cast<decltype(sent)*>(block->context);
        const std::span samples(static_cast<const int16_t*>(block->samples), block->count);
        // The peak of a block decides. Blocks are counted after it, so a block the test has
        // counted has been judged too.
        all.loud += std::ranges::max(samples) > 100;
        ++all.blocks;
    };
    // Registered before the start, as old sound would be in the very first blocks.
    ASSERT_EQ(ZelaudioAudioDataHook_Register(later.channel, ZEL_HOOK_SENT, listen, &sent, 0), 0u);
    ASSERT_EQ(later.Start(), 0u);
    EXPECT_TRUE(WaitFor([&] { return sent.blocks > 5; }));
    EXPECT_LE(sent.loud, 1) << "the echo canceller holds 8 ms";
}

struct Keys {
    std::mutex mutex;
    std::string text;

    static void OnKey(void* context, uint32_t, uint32_t key, uint32_t state) {
        auto& self = *static_cast<Keys*>(context);
        const std::lock_guard guard(self.mutex);
        // The callback also hears of other states of a key, so only the press is written down and
        // each key gives one letter.
        if (state & ZEL_KEY_DOWN) self.text += char(key);
    }
    std::string Text() {
        const std::lock_guard guard(mutex);
        return text;
    }
};

// Sends one of everything a call can carry beside voice and reads it at the other end: keys both
// ways, names, RTP and RTCP data, times, reports and statistics.
TEST_F(Channels, CarryKeysNamesReportsAndTheClientsOwnData) {
    Notifications notifications;
    WireEnd a, b;
    a.Connect(b);
    Keys ofA, ofB;
    ZelaudioSetDTMFDecoderCallback(&ofA, a.channel, Keys::OnKey);
    ZelaudioSetDTMFDecoderCallback(&ofB, b.channel, Keys::OnKey);
    tZelSdesInfo me{};
    me.mask = ZEL_INFO_CNAME | ZEL_INFO_NAME;
    std::strcpy(me.cname, "anna@example");
    std::strcpy(me.name, "Anna");
    ASSERT_EQ(zelRTP_SetChannelInfo(a.channel, &me), 0u);
    // Static because the handlers are plain function pointers and can't capture. Set to 0 below in
    // case the test is run more than once in a process.
    static std::atomic<uint32_t> dataBytes, noteBytes;
    dataBytes = noteBytes = 0;
    for (WireEnd* end : {&a, &b}) {
        ASSERT_EQ(ZelApp_RTPAddPayloadHandler(
                      end->channel, 110,
                      [](void*, uint32_t channel, uint32_t, const tZelAppRtp* packet) {
                          dataBytes += packet->length;
                          // A handler runs inside the channel, so a stop from there would wait for
                          // itself and is refused.
                          EXPECT_EQ(ZelaudioStopChannel(channel), 17u);
                      },
                      nullptr),
                  0u);
        ASSERT_EQ(end->Start(), 0u);
    }
    // Gives b's number for a, which all questions about her below need.
    const int64_t anna = notifications.Wait(ZEL_EVENT_FIRST_JOINED, b.channel);
    ASSERT_GT(anna, 0);

    // One bad key refuses the whole string. Had "12" gone out, b would read more than "12#" in the
    // end.
    EXPECT_EQ(ZelaudioPushDTMFString(a.channel, "12x", 400), 3u);
    EXPECT_EQ(ZelaudioPushDTMFString(a.channel, "12#", 400), 0u);
    EXPECT_EQ(ZelaudioPushDTMFString(b.channel, "*0", 400), 0u);
    const tZelAppRtp data{0, 110, 0, 0, 5, "hello"};
    EXPECT_EQ(ZelApp_RTPSend(a.channel, &data), 0u);
    // No wait here: over this wire the packet reaches b's handler before the send returns. The
    // RTCP note below is waited for instead.
    EXPECT_EQ(dataBytes, 5u);
    const auto onNote = [](void*, uint32_t, uint32_t, const tZelAppRtcp* note) {
        noteBytes += note->length;
    };
    ASSERT_EQ(ZelApp_RTCPSetHandler(b.channel, onNote, nullptr), 0u);
    const tZelAppRtcp note{1, {'N', 'O', 'T', 'E'}, {}, 8, "reminder"};
    EXPECT_EQ(ZelApp_RTCPSend(a.channel, &note), 0u);
    EXPECT_TRUE(WaitFor([&] { return noteBytes == 8; }));

    EXPECT_TRUE(WaitFor([&] { return ofB.Text() == "12#" && ofA.Text() == "*0"; }, 40'000))
        << ofB.Text() << ' ' << ofA.Text();
    tZelSdesInfo info{};
    EXPECT_TRUE(WaitFor([&] {
        // The mask says what is asked and comes back as what is known, so it has to be set again
        // for each try.
        info.mask = ZEL_INFO_CNAME | ZEL_INFO_NAME;
        return zelRTP_GetParticipantInfo(b.channel, uint32_t(anna), &info) == 0 &&
               info.mask == (ZEL_INFO_CNAME | ZEL_INFO_NAME);
    }));
    EXPECT_STREQ(info.cname, "anna@example");
    EXPECT_STREQ(info.name, "Anna");
    tZelSdesInfo said{}, heard{};
    EXPECT_TRUE(WaitFor([&] {
        said.mask = heard.mask = ZEL_INFO_RTP_TIME;
        // Heard is read before said, so the sender's time is the later one. In the other order the
        // unsigned difference could wrap to a huge number.
        return zelRTP_GetParticipantInfo(b.channel, uint32_t(anna), &heard) == 0 &&
               zelRTP_GetChannelInfo(a.channel, &said) == 0 && heard.rtp_time != 0;
    }));
    EXPECT_LT(said.rtp_time - heard.rtp_time, 8000u);
    tZelReceiverReport mine{}, hers{};
    tZelSenderReport sent{};
    // Reports come with RTCP some time after the start, so the losses are checked once all three
    // records hold something.
    EXPECT_TRUE(WaitFor([&] {
        zelRTCP_GetParticipantReports(b.channel, uint32_t(anna), &mine, &sent, &hers);
        return sent.packets > 0 && mine.highest_sequence != 0 && hers.highest_sequence != 0;
    }));
    EXPECT_EQ(hers.lost, 0u);

    tZelAudioStatistics statistics{};
    ASSERT_EQ(ZelaudioGetIncomingStatistics(b.channel, uint32_t(anna), &statistics), 0u);
    EXPECT_GT(statistics.received, 0u);
    EXPECT_EQ(statistics.lost, 0u);
    EXPECT_LT(statistics.target_delay, 150.0f);
}

// Keys have to pass a muted channel and a muted microphone, both as events and as tones in the
// sound.
TEST_F(Channels, SendKeysWhateverIsMuted) {
    // Gives the microphone's switch the shape of the channel's, so one table holds both; the
    // channel is ignored.
    const auto muteMicrophone = [](uint32_t, uint32_t on) { return ZelaudioSetMicMute(on != 0); };
    const struct {
        uint32_t (*mute)(uint32_t channel, uint32_t on);
        bool tones;
    } cases[] = {{ZelaudioSetMute, false}, {muteMicrophone, false}, {muteMicrophone, true}};
    for (const auto& c : cases) {
        WireEnd a, b;
        a.Connect(b);
        Keys keys;
        ZelaudioSetDTMFDecoderCallback(&keys, b.channel, Keys::OnKey);
        tZelDtmfParams params{};
        params.mask = ZEL_DTMF_SEND_TONES | ZEL_DTMF_DETECT_TONES;
        params.send_tones = params.detect_tones = c.tones;
        for (WireEnd* end : {&a, &b}) {
            // L16 carries the tones unchanged, so b can detect them.
            UsePlainSamples(end->channel);
            ASSERT_EQ(ZelaudioSetDTMFParams(end->channel, &params), 0u);
        }
        ASSERT_EQ(c.mute(a.channel, 1), 0u);
        // b listens before a sends, so the first key can't be missed.
        ASSERT_EQ(b.Start(), 0u);
        ASSERT_EQ(a.Start(), 0u);
        EXPECT_EQ(ZelaudioPushDTMFString(a.channel, "15", 100), 0u);
        EXPECT_TRUE(WaitFor([&] { return keys.Text() == "15"; })) << keys.Text();
        const auto speaks = [&] {
            return std::ranges::any_of(a.TakeSent(),
                                       [](auto& p) { return p.IsRtp() && p.PayloadType() == 96; });
        };
        // The list goes back to a's start and so covers the time of the keys. Tones are sound and
        // leave packets of type 96 in spite of the mute; events leave none.
        EXPECT_EQ(speaks(), c.tones);
        ASSERT_EQ(c.mute(a.channel, 0), 0u);
        // Shows that the silence above was the mute's doing and not a channel that can't speak.
        EXPECT_TRUE(WaitFor(speaks));
    }
}

// L16 as a client might write it who doesn't know that a stop waits for him.
struct CuriousCodec {
    // Shared by all instances, as the codec's functions get l16's own instance and have no room
    // for counters.
    static inline std::atomic<uint32_t> coded, decoded, released;

    // A harmless question, but from inside a codec's callback it must be refused at once and not
    // wait for a lock that the caller may hold.
    static void Ask() {
        uint8_t muted;
        EXPECT_EQ(ZelaudioGetMute(1, &muted), uint32_t{ZEL_NOT_ALLOWED});
    }
    static uint32_t Release(void*) {
        Ask();
        ++released;
        return 0;
    }
    static uint32_t CreateEncoder(void* context, const tExtAudioEncoderFns** functions,
                                  void** instance) {
        Ask();
        l16::CreateEncoder(context, functions, instance);
        // A copy of l16's table, made after CreateEncoder has filled in the pointer, so the
        // original stays as it is. Only Encode is changed; the instance is still l16's own and is
        // passed on to it.
        static tExtAudioEncoderFns curious = **functions;
        curious.Encode = [](void* self, tExtEncodeRec* record) {
            Ask();
            ++coded;
            return l16::Encode(self, record);
        };
        *functions = &curious;
        return 0;
    }
    static uint32_t CreateDecoder(void* context, const tExtAudioDecoderFns** functions,
                                  void** instance) {
        Ask();
        l16::CreateDecoder(context, functions, instance);
        // The same exchange for Decode.
        static tExtAudioDecoderFns curious = **functions;
        curious.Decode = [](void* self, tExtDecodeRec* record) {
            Ask();
            ++decoded;
            return l16::Decode(self, record);
        };
        *functions = &curious;
        return 0;
    }
    static uint32_t GetInfo(void* context, tExtCodecQuery* query) {
        Ask();
        return l16::GetInfo(context, query);
    }
    static constexpr tExtAudioCodecDesc kCodec = {Release, CreateEncoder, CreateDecoder, GetInfo,
                                                  l16::GetFormatInfo};
};

// Codecs and transports call the engine back from within its own calls. Each such call has to be
// refused, and both ends still have to stop and be released.
TEST_F(Channels, RefuseCallbacksWhatWouldHangOrKillThem) {
    static std::atomic<uint32_t> transportsReleased;
    {
        WireEnd a, b;
        a.Connect(b);
        for (WireEnd* end : {&a, &b}) {
            ASSERT_EQ(ZelaudioRegisterCodec(end->channel, &CuriousCodec::kCodec, nullptr), 0u);
            ASSERT_EQ(SetEncoder(end->channel, "L16", 96), 0u);
            tZelAudioStart start = end->StartRecord();
            // Takes the place of the release WireEnd put there. Exiting from it would tear down
            // the channel that is being stopped.
            start.transport.to.application.release = [](void*, uint32_t) {
                EXPECT_EQ(ZelExit(), uint32_t{ZEL_NOT_ALLOWED});
                ++transportsReleased;
            };
            ASSERT_EQ(ZelaudioStartChannel(end->channel, &start), 0u);
        }
        EXPECT_TRUE(WaitFor([] { return CuriousCodec::coded > 9 && CuriousCodec::decoded > 9; }));
        // a is stopped by hand and b by the end of the block, so both ways of ending are covered
        // before the releases are counted.
        EXPECT_EQ(ZelaudioStopChannel(a.channel), 0u);
    }
    EXPECT_EQ(transportsReleased, 2u);
    EXPECT_EQ(CuriousCodec::released, 2u);
}

// What a recorder hears, or a player says; each stops itself from inside its callback.
struct OwnStream {
    // Written after the start returns, when the callbacks may already run on another thread.
    std::atomic<uint32_t> id{0};
    std::atomic<uint32_t> calls{0};
    std::atomic<uint32_t> released{0};

    static void Release(void* context) { ++static_cast<OwnStream*>(context)->released; }
    static uint32_t Write(void* context, const void*, uint32_t bytes) {
        auto& self = *static_cast<OwnStream*>(context);
        // Asks once, at the fifth call exactly. Another call after that would make the count 6,
        // and the test expects 5.
        if (++self.calls == 5) ZelStreamRecorderStop(self.id);
        return bytes;
    }
    static uint32_t Read(void* context, void* buffer, uint32_t bytes) {
        auto& self = *static_cast<OwnStream*>(context);
        std::memset(buffer, 0, bytes);
        if (++self.calls == 5) ZelStreamPlayerStop(self.id);
        return bytes;
    }
};

// A stop from inside the callback can't wait for the callback to end, so the release has to follow
// later. The test waits for it before it looks at the counts.
TEST_F(Channels, LetStreamsStopThemselves) {
    WireEnd end;
    ASSERT_EQ(end.Start(), 0u);
    OwnStream recorded, played, coded;
    tZelRecorder recorder{};
    recorder.mask = ZEL_RECORDER_SINK | ZEL_RECORDER_CALLBACKS;
    recorder.sink = ZEL_STREAM_CALLBACK;
    recorder.context = &recorded;
    recorder.release = OwnStream::Release;
    recorder.write = OwnStream::Write;
    tZelPlayer player{};
    player.mask = ZEL_PLAYER_SOURCE | ZEL_PLAYER_CALLBACKS;
    player.source = ZEL_STREAM_CALLBACK;
    player.context = &played;
    player.release = OwnStream::Release;
    player.read = OwnStream::Read;
    uint32_t id = 0;
    ASSERT_EQ(ZelStreamRecorderStartEx(&id, &recorder), 0u);
    // The one id is used for all three starts, so each stream keeps its own copy.
    recorded.id = id;
    ASSERT_EQ(ZelStreamPlayerStartEx(&id, &player), 0u);
    played.id = id;
    // Here one step of the recorder may write several times.
    recorder.sink = ZEL_STREAM_CODED_CALLBACK;
    recorder.context = &coded;
    ASSERT_EQ(ZelStreamRecorderStartEx(&id, &recorder), 0u);
    coded.id = id;
    EXPECT_TRUE(WaitFor([&] { return recorded.released && played.released && coded.released; }));
    EXPECT_EQ(recorded.calls, 5u);
    EXPECT_EQ(coded.calls, 5u);
    EXPECT_EQ(played.calls, 5u);
    // The streams have ended by themselves, so their numbers are no longer known.
    EXPECT_EQ(ZelStreamRecorderStop(recorded.id), 3u);
    EXPECT_EQ(ZelStreamPlayerStop(played.id), 3u);
}

// Goes through 30 calls with no pause between start and stop, so threads meet channels that are
// barely open or already closing.
TEST_F(Channels, StartAndStopWithoutRest) {
    WireEnd a, b;
    a.Connect(b);
    for (int i = 0; i < 30; ++i) {
        ASSERT_EQ(a.Start(), 0u);
        ASSERT_EQ(b.Start(), 0u);
        ASSERT_EQ(ZelaudioStopChannel(a.channel), 0u);
        ASSERT_EQ(ZelaudioStopChannel(b.channel), 0u);
        // In rounds 0, 10 and 20 the whole engine goes down as well. The channels go with it, so
        // the same ends get new ones and are connected again.
        if (i % 10 == 0) {
            ASSERT_EQ(ZelExit(), 0u);
            ASSERT_EQ(ZelInit(), 0u);
            ASSERT_EQ(ZelaudioCreateChannel(&a.channel), 0u);
            ASSERT_EQ(ZelaudioCreateChannel(&b.channel), 0u);
            a.Connect(b);
        }
    }
    ASSERT_EQ(a.Start(), 0u);
    ASSERT_EQ(b.Start(), 0u);
    // After all that, b must still hear a as its one participant.
    EXPECT_TRUE(WaitFor([&] {
        uint32_t count = 0;
        return ZelaudioGetParticipantCount(b.channel, &count) == 0 && count == 1;
    }));
}

// Programs end as they like. Their threads then meet what exit has destroyed, unless nothing is.
TEST(ChannelsDeathTest, LetAProgramEndInTheMiddleOfACall) {
    // Runs the child as a fresh process up to this statement instead of a mere fork, which would
    // copy a process without its other threads.
    testing::FLAGS_gtest_death_test_style = "threadsafe";
    const auto end = [](void (*how)()) {
        // Made in the child, and std::exit leaves it undestroyed like the other locals, as it does
        // not unwind the stack.
        const VirtualSound sound(Tone(1000, 16000, 5));
        ZelInit();
        static WireEnd &a = *new WireEnd, &b = *new WireEnd;  // nobody deletes the channels
        a.Connect(b);
        a.Start();
        b.Start();
        // A recorder runs beside the call, so its work too is under way when the program ends.
        tZelRecorder recorder{};
        recorder.mask = ZEL_RECORDER_SINK | ZEL_RECORDER_CALLBACKS;
        recorder.sink = ZEL_STREAM_CALLBACK;
        recorder.write = [](void*, const void*, uint32_t bytes) { return bytes; };
        uint32_t id;
        ZelStreamRecorderStartEx(&id, &recorder);
        Sleep(300);
        how();
    };
    // Once with the engine still running and once right after ZelExit with both ends left behind.
    // A crash on the way out would give another status than 0.
    EXPECT_EXIT(end([] { std::exit(0); }), testing::ExitedWithCode(0), "");
    EXPECT_EXIT(end([] { ZelExit(), std::exit(0); }), testing::ExitedWithCode(0), "");
}

TEST_F(Channels, WriteDownWhatTheyDo) {
    // SetUp has already started the engine; it is stopped so that path and level are in place when
    // it starts again.
    ASSERT_EQ(ZelExit(), 0u);
    ASSERT_EQ(zelSetLogPath((sound_.Folder() / "").c_str()), 0u);
    ASSERT_EQ(ZelaudioSetLvl(3), 0u);
    ASSERT_EQ(ZelInit(), 0u);
    WireEnd end;
    ASSERT_EQ(end.Start(), 0u);
    // A refusal made on purpose, for the line about the failed key string expected below.
    EXPECT_EQ(ZelaudioPushDTMFString(end.channel, "12x", 800), 3u);
    // Channel and engine are closed before the file is read, as the lines about closing are among
    // those expected.
    ASSERT_EQ(ZelaudioDeleteChannel(end.channel), 0u);
    ASSERT_EQ(ZelExit(), 0u);

    std::ifstream file(sound_.Folder() / "MediaEngine.log", std::ios::binary);
    const std::string log{std::istreambuf_iterator<char>(file), {}};
    size_t place = 0;
    for (const char* line : {
             "Call beg: A:0001: tMediaChannel::Open(type=1)",
             ". AudioEngine successfully opened",
             "Call end: A:0001: tMediaChannel::Open",
             "A:0001: tMediaChannel::Start[common](from { 0} to { 0}; Transport=0 RTCP=1",
             "AudioEngine successfully started",
             "A:0001: tMediaChannel::Start[audio]: channel is started",
             "A:0001: tMediaChannel::PushDTMFString: get DTMF event fail (string=12x)",
             "Call beg: A:0001: tMediaChannel::Stop",
             "Channel has been closed",
         }) {
        // Each search begins where the last line was found, so the lines have to come in this
        // order, with anything in between.
        const size_t found = log.find(line, place);
        ASSERT_NE(found, std::string::npos) << line << "\n" << log;
        place = found;
    }
    // These parts write files of their own beside the main log, in the same folder.
    for (const char* name : {"QueltaSession", "QueltaEncoder", "QueltaDecoder", "OutgoingQueue"})
        EXPECT_TRUE(std::filesystem::exists(sound_.Folder() / (std::string(name) + ".1.log")));
}

}  // namespace
