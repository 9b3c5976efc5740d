/*
 * Encodes a short drawn scene into H.264 packets and feeds them to the receiving side, checking
 * which pictures come out and whether a key picture is asked for. Encode makes the packets for
 * every test. One path leads straight into a tDecoder, which must give back a picture while its
 * own packets are being fed. The other leads through tQLDecoderImpl, where packets are pushed
 * first and ProcessDecode shows the pictures as a manual clock moves on.
 */
#include "video/receive/decoder.h"

#include <gtest/gtest.h>

#include <set>
#include <string>

#include "base/codec_types.h"
#include "perf/perf_monitor.h"
#include "vcodec/lib/encoder_interface.h"
#include "vcodec/scene.h"
#include "video/receive/ql_decoder_impl.h"

namespace {

constexpr int kPictures = 12;
constexpr int kSecondKey = 8;

// The packet doesn't own its bytes: at the end of Encode, packet.payload is pointed into the
// payload beside it. Moving a Sent keeps that pointer good, but a copy's packet would still point
// at the original's bytes.
struct Sent {
    int picture;
    RTP_Packet packet;
    std::vector<uint8_t> payload;
};

// Pictures 0 and 8 are key pictures; each has several packets. The sequence numbers wrap. Others
// may need one in so many.
std::vector<Sent> Encode(int storedEach = 1) {
    std::vector<Sent> sent;
    tVcEncoderHandle* encoder = nullptr;
    VcEncCreate(&encoder, tVcCodecType::H264);
    tVcEncSettings settings;
    VcEncGetSettings(encoder, &settings);
    settings.max_packet_size = 200;
    // The callback captures nothing and finds the vector through this pointer, so sent must stay
    // in place until the encoder is destroyed.
    settings.packet_context = &sent;
    settings.packet_callback = [](const tVcPacket& packet, void* context) {
        auto& packets = *static_cast<std::vector<Sent>*>(context);
        Sent& added =
            packets.emplace_back(Sent{0, {}, {packet.payload.begin(), packet.payload.end()}});
        added.packet.marker = packet.is_last;
        // The size already counts the new packet, so numbers begin at 65531, and the sixth packet
        // gives 65536, which the cast turns into 0.
        added.packet.sequence = static_cast<uint16_t>(65530 + packets.size());
    };
    VcEncSetSettings(encoder, &settings);
    EXPECT_EQ(VcEncOpen(encoder), tVcResult::Ok);

    std::vector<uint8_t> room(1'000'000);
    tTestPicture picture(176, 144);
    for (int i = 0; i < kPictures; ++i) {
        const size_t first = sent.size();
        DrawScene(picture, 0, i);
        const int reference = i % kSecondKey == 0 ? -1 : 0;
        // With storedEach at 2 the odd pictures pass -1 and aren't stored, so no later picture
        // needs them. With 1, i % 1 is 0 and each picture is stored.
        EXPECT_EQ(
            VcEncEncode(encoder, room, nullptr,
                        {picture.View(), reference, i % storedEach ? -1 : 0, uint32_t(40 * i)}),
            tVcResult::Ok);
        // The callback doesn't know the picture, so what it added during this call is labelled
        // afterwards. Both stamps advance by 40 ms: 3600 ticks of a 90 kHz clock, and 40 from a
        // start of 5000.
        for (size_t n = first; n < sent.size(); ++n) {
            sent[n].picture = i;
            sent[n].packet.rtpTimestamp = uint64_t(3600) * i;
            sent[n].packet.mediaTimestamp = 5000 + 40 * i;
        }
        // With two packets or more, a picture's first and last are different ones, as the loss
        // test needs.
        EXPECT_GT(sent.size(), first + 1);
    }
    VcEncDestroy(&encoder);
    for (Sent& each : sent) {
        each.packet.payload = each.payload.data();
        each.packet.payloadSize = uint32_t(each.payload.size());
    }
    return sent;
}

// The pictures that come when one packet, of the given picture, is lost: its first or its last.
std::set<int> PicturesWithout(int picture, bool last, std::optional<tImageFormat> format = {}) {
    const auto decoder = tDecoder::Create({}, nullptr);
    tVideoDecoderParams params;
    params.format = format;
    EXPECT_TRUE(decoder->SetParams(params));
    std::set<int> pictures;
    bool lost = false;
    for (const Sent& each : Encode()) {
        // Only a picture's final packet has the marker, so without last the first packet is the
        // one dropped. Picture -1 matches nothing and loses nothing.
        if (each.picture == picture && !lost && each.packet.marker == last) {
            lost = true;
            continue;
        }
        EXPECT_TRUE(decoder->DecodeRTP(each.packet));
        tiVideoDecoder::Picture out;
        while (decoder->RetrieveFrame(out)) {
            const int number = int(out.timestamp - 5000) / 40;
            EXPECT_TRUE(pictures.insert(number).second);
            EXPECT_EQ(number, each.picture) << "late";
            EXPECT_EQ(out.key, number % kSecondKey == 0);
            EXPECT_EQ(out.view.width, format ? format->width : 176u);
            EXPECT_EQ(out.view.stride[1], out.view.width / 2);
            EXPECT_EQ(out.view.plane[1], out.view.plane[0] + out.view.width * out.view.height);
        }
    }
    return pictures;
}

}  // namespace

TEST(VideoDecoder, ShowsNothingDamaged) {
    const std::set<int> all{0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11};
    // Pictures 4 to 7 build on the lost 3, so they stay out too, until key picture 8 starts
    // afresh.
    const std::set<int> untilKey{0, 1, 2, 8, 9, 10, 11};
    EXPECT_EQ(PicturesWithout(-1, false), all);
    EXPECT_EQ(PicturesWithout(-1, false, tImageFormat{88, 72, kI420, {}}), all);
    EXPECT_EQ(PicturesWithout(3, false), untilKey);
    EXPECT_EQ(PicturesWithout(3, true), untilKey);
}

// What other senders do, and no loss.
TEST(VideoDecoder, PlaysOnWithoutAskingForAKeyPicture) {
    enum class Habit { FillsTheLineWithEmptyPackets, SetsNoMarkers };
    for (const Habit habit : {Habit::FillsTheLineWithEmptyPackets, Habit::SetsNoMarkers}) {
        ManualClock clock;
        tQLDecoderImpl decoder({}, clock);
        const auto participant = decoder.RegisterParticipant(7);
        // Numbers are given anew because the empty packets take some of their own. From 65500, the
        // count wraps after 36 packets.
        uint16_t sequence = 65500;
        for (const Sent& sent : Encode()) {
            RTP_Packet packet = sent.packet;
            packet.codecType = CT_VIDEO_H264;
            packet.source = 7;
            packet.arrivalTime = clock.TickMs();
            packet.mediaTimestamp = packet.rtpTimestamp;
            packet.sequence = sequence++;
            if (habit == Habit::SetsNoMarkers) packet.marker = 0;
            EXPECT_TRUE(decoder.PushMediaPacket(packet));
            if (!sent.packet.marker) continue;
            if (habit == Habit::FillsTheLineWithEmptyPackets) {
                // It has the timestamp of the picture just ended, the next sequence number and no
                // bytes. It must neither count as a picture nor look like a loss.
                packet.payloadSize = packet.marker = 0;
                packet.sequence = sequence++;
                EXPECT_TRUE(decoder.PushMediaPacket(packet));
            }
            clock.Advance(40);
            decoder.ProcessDecode();
            EXPECT_FALSE(participant->GetInfo().needsIntra);
        }
        clock.Advance(200);
        decoder.ProcessDecode();
        EXPECT_FALSE(participant->GetInfo().needsIntra);
        // Only the next picture tells that the last one is whole.
        EXPECT_EQ(participant->GetStatistics().totals.pictures,
                  uint32_t(habit == Habit::SetsNoMarkers ? kPictures - 1 : kPictures));
    }
}

// In a container whose time the voice takes.
TEST(VideoDecoder, LeavesOutWhatNoOtherPictureNeedsWhileTimeIsShort) {
    ManualClock clock;
    const auto monitor = std::make_shared<tPerfMonitor>(
        clock, [&] { return tPerfMonitor::tTimes{int64_t{clock.TickMs()} * 850'000, 0}; }, true);
    CreatePerfMonitor(monitor);
    ASSERT_TRUE(monitor->Start());
    tQLDecoderImpl decoder({}, clock);
    const auto participant = decoder.RegisterParticipant(7);
    monitor->RegisterChannel(1, nullptr, nullptr);
    monitor->RegisterParticipant(1, 7, participant.get());
    // Only the even pictures are stored, so the six odd ones can be left out without harm to the
    // rest.
    for (Sent& sent : Encode(2)) {
        sent.packet.codecType = CT_VIDEO_H264;
        sent.packet.source = 7;
        sent.packet.arrivalTime = clock.TickMs();
        sent.packet.mediaTimestamp = sent.packet.rtpTimestamp;
        EXPECT_TRUE(decoder.PushMediaPacket(sent.packet));
        if (!sent.packet.marker) continue;
        // Two steps of 20 ms make up the 40 ms between pictures. The loop after the last packet
        // gives 200 ms more to what still waits.
        for (int i = 0; i < 2; ++i, clock.Advance(20)) decoder.ProcessDecode();
    }
    for (int i = 0; i < 10; ++i, clock.Advance(20)) decoder.ProcessDecode();
    EXPECT_FALSE(participant->GetInfo().needsIntra);
    // Of six, up to three were shown before it was known how short.
    EXPECT_GE(participant->GetStatistics().totals.pictures, uint32_t(kPictures / 2));
    EXPECT_LE(participant->GetStatistics().totals.pictures, uint32_t(kPictures / 2 + 3));
    DestroyPerfMonitor();
}

TEST(VideoDecoder, PlaysThroughAChannel) {
    // Writes down what it hears: a width with a colon, p for a picture, a dot for the end. A
    // change to width 0 isn't written.
    struct Screen : tiFrameListener {
        void OnFrameSourceParamsChanged(uint32_t, const tFrameSourceParams& params) override {
            if (params.format.width) heard += std::to_string(params.format.width) + ":";
        }
        void OnFrameReady(const tSourceFrame&) override { heard += "p"; }
        void OnFrameSourceClosed() override { heard += "."; }
        std::string heard;
    } screen;
    ManualClock clock;
    tQLDecoderImpl decoder({}, clock);
    decoder.RegisterParticipant(7)->AddListener(&screen);

    int picture = 0;
    for (Sent& sent : Encode()) {
        // The clock moves on only when a new picture's first packet comes up, so all packets of
        // one picture arrive at the same time.
        for (; picture < sent.picture; ++picture) {
            clock.Advance(40);
            decoder.ProcessDecode();
        }
        sent.packet.codecType = CT_VIDEO_H264;
        sent.packet.source = 7;
        sent.packet.arrivalTime = clock.TickMs();
        sent.packet.mediaTimestamp = sent.packet.rtpTimestamp;
        EXPECT_TRUE(decoder.PushMediaPacket(sent.packet));
    }
    EXPECT_FALSE(decoder.GetParticipant(7)->GetInfo().needsIntra);
    clock.Advance(200);
    decoder.ProcessDecode();
    decoder.RemoveAllParticipants();
    // One width although there are two key pictures, then all twelve pictures, then the end.
    EXPECT_EQ(screen.heard, "176:pppppppppppp.");
}
