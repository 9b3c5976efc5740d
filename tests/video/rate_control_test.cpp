// Whole video calls with rate control, in simulated time.
#include <gtest/gtest.h>

#include <functional>

#include "ars/ars_feedback.h"
#include "ars/ars_stream_binding.h"
#include "support/line.h"
#include "video/send/encoder_rate_mode.h"
#include "video/video_end.h"

namespace {

// One line carries both kinds; the flag tells the receiver which way in to use.
struct Datagram {
    bool rtcp;
    Bytes bytes;
};

// An end whose rate is adapted, as a channel does it.
class AdaptedEnd final : private tiVideoArrivalListener, public VideoEnd {
public:
    AdaptedEnd(ManualClock& clock, uint32_t number)
        : VideoEnd(clock, number, this), handle_(number), clock_(clock), channel_(*this) {
        // For packets that are sent again: how long the receiver waits for them, and how long the
        // sender keeps its own.
        receiving.rtxJBDelay = 500;
        net.session.SetRetransmitWindow(1000);
        SetMaximum(2'000'000);
        ars_.SetFrameRateRange(clock.TickMs(), 5, 30);
        ars_.SetOn(true);
    }
    // The lower end of the range stays at 50 kbit/s.
    void SetMaximum(uint32_t rate) { ars_.SetRateRange(clock_.TickMs(), rate, 50'000); }
    void Switch(bool on) { ars_.SetOn(on); }
    void ReportNothing() { ars_.SetActive(false); }
    void ProtectItself() { ars_.SetAnalysisEnabled(true); }
    // Covers both roles of this end, waiting for repeats and making them, so a call without any
    // needs it at both ends.
    void ResendNothing() {
        receiving.rtxJBDelay = 0;
        net.session.SetRetransmitWindow(0);
    }
    void StartAt(uint32_t rate) { ars_.SetRate(clock_.TickMs(), rate); }
    uint32_t Rate() const { return encoder.GetParams().codec.bitRate.value_or(0); }

    // What the channel's threads do in a millisecond.
    void Step(std::initializer_list<Line<Datagram>*> out, uint32_t now) {
        // Empties the queue first, so that whatever its packets cause in the session goes out in
        // the same millisecond.
        while (queue.PopMediaPacket(sender_) == tOutgoingQueue::kSent) {
        }
        net.session.Process();
        if (now % 20 == 0) {
            decoder.ProcessDecode();
            ars_.Process(clock_.TickMs());
        }
        // When the sound has the line nearly to itself, key pictures are asked for every 3 s
        // instead of every 300 ms, as they would crowd it further.
        const bool crowded = ars_.IsCrowdedBySound(clock_.TickMs());
        if (now % (crowded ? 3000 : 300) == 0) RequestMissingKeyPictures();
        for (Bytes& bytes : std::exchange(net.rtp, {})) Send(out, {false, std::move(bytes)}, now);
        for (Bytes& bytes : std::exchange(net.rtcp, {})) Send(out, {true, std::move(bytes)}, now);
    }
    // waitedMs is how long the datagram lay in the port before it was read, so the session can
    // tell its arrival from the time of reading.
    void Receive(Datagram& datagram, const AdaptedEnd& from, uint32_t waitedMs = 0) {
        if (datagram.rtcp) {
            net.session.ReceiveRtcp(from.net.address, datagram.bytes);
        } else {
            net.session.ReceiveRtp(from.net.address, datagram.bytes, waitedMs);
        }
    }

    uint32_t sent = 0;    // pictures
    uint32_t parity = 0;  // packets

private:
    // The way back from the adaptation into the end: it reads the state of the encoder here and
    // sets the encoder, the queue and the session. Sound has no part in it, so both audio calls
    // refuse.
    struct Channel final : tiArsChannel {
        explicit Channel(AdaptedEnd& e) : end(e) {}
        uint32_t GetLocalSSRC() override { return end.net.session.GetSSRC(); }
        // Reports go through the same queue as the pictures, and so through SendPacket too.
        bool SendArsPacket(std::span<uint8_t> report) override {
            RTP_Packet packet;
            packet.codecType = TAV_STAT;
            packet.payload = report.data();
            packet.payloadSize = uint32_t(report.size());
            return end.queue.PushMediaPacket(packet);
        }
        bool GetAudioMode(tArsAudioMode&) override { return false; }
        bool SetAudioMode(const tArsAudioMode&) override { return false; }
        bool GetVideoMode(tArsVideoMode& mode) override {
            // Taken from the encoder each time, so a change that the client made is seen as well.
            mode = ToArsVideoMode(end.encoder.GetParams());
            return true;
        }
        bool SetVideoMode(const tArsVideoMode& mode) override {
            // All three have to learn of a new rate: the encoder makes that much, the queue paces
            // it, and the session is told what is adapted.
            end.encoder.PostParams(ToEncoderParams(mode));
            end.queue.SetMeantRate(GetPacedRate(mode));
            end.net.session.SetAdaptedRate(mode.bitrate);
            return true;
        }
        void OnVideoRateControl(bool on) override {
            end.queue.SetDelayedSending(on);
            // The pace is set again from what the encoder has now, as no new mode need follow the
            // switch.
            end.queue.SetMeantRate(GetPacedRate(ToArsVideoMode(end.encoder.GetParams())));
        }
        void RequestIntraFrame() override { end.encoder.RequestIntra(false); }
        void RequestIntraFrameAfterLoss() override {
            // As long as packets are sent again, that repairs the loss and a key picture would be
            // a waste.
            if (end.net.session.IsRetransmitOff()) end.encoder.ReportLoss();
        }
        AdaptedEnd& end;
    };

    static void Send(std::initializer_list<Line<Datagram>*> out, const Datagram& datagram,
                     uint32_t now) {
        // Each line gets a copy of its own, so a loss on one doesn't touch the others.
        for (Line<Datagram>* line : out) line->Send(datagram, datagram.bytes.size(), now);
    }

    void OnMediaPacket(RTP_Packet& packet) override {
        // Marks the packet as part of this stream before the adaptation sees it; packets on their
        // way out get the same key.
        packet.streamKey = handle_;
        // The sender has to be known before anything is counted for him.
        ars_.AddParticipant(packet.arrivalTime, packet.participantKey);
        // Parity is no picture data and isn't reported as arrived video.
        if (!packet.isFec) ars_.OnVideoArrived(packet);
        VideoEnd::OnMediaPacket(packet);
    }
    void OnPacketsTaken(std::span<const RTP_Packet> packets) override {
        for (const RTP_Packet& packet : packets) ars_.OnPacketReceived(packet.arrivalTime, packet);
    }
    void OnStreamRestarted(uint32_t, uint32_t participant) override {
        // A restarted stream counts from new numbers, so the old statistics would show losses that
        // never were.
        ars_.ResetParticipantStats(participant);
    }
    void OnArsFeedback(uint32_t peer, std::span<const uint8_t> data) override {
        // One time for all records of a report. The peer number is turned into the SSRC, under
        // which the participant is known to the adaptation.
        const uint32_t now = clock_.TickMs(), ssrc = net.session.GetPeerSSRC(peer);
        ars_.AddParticipant(now, ssrc);
        ParseArsFeedback(
            data, [&](const tArsFeedbackRecord& record) { ars_.OnFeedback(now, ssrc, record); });
    }
    // Sent again past the queue, but these bytes use the line too.
    void OnRetransmit(uint32_t, uint32_t length, uint16_t) override { queue.AddSentBytes(length); }

    // The last stop of every packet from the queue. The order matters: the session prepares the
    // packet, the adaptation notes it as sent, and then it goes out.
    bool SendPacket(RTP_Packet& packet) {
        packet.streamKey = handle_;
        // The marker is on the last packet of a picture, so each picture counts once.
        sent += packet.codecType == CT_VIDEO_H264 && packet.marker;
        parity += packet.codecType == TAV_FEC;
        net.session.PrepareBeforeFEC(packet);
        ars_.OnPacketSent(clock_.TickMs(), packet);
        return net.session.SendPacket(packet);
    }

    const uint32_t handle_;
    ManualClock& clock_;
    Channel channel_;
    tPacketSinkFor<std::function<bool(RTP_Packet&)>> sender_{
        [this](RTP_Packet& packet) { return SendPacket(packet); }};
    tLog log_{"RateControl.log"};
    std::atomic<uint32_t> videosOn_{0};
    // Last of the members: it is built from the channel, the counter and the log, and has to go
    // before them.
    tArsStreamBinding ars_{
        clock_.TickMs(), channel_, videosOn_, &log_,
        std::make_unique<tArsStreamProfile>([](uint32_t, uint32_t, uint32_t) { return true; })};
};

// A near end, a far end and, if asked for, a third, joined by four one-way lines. Tests change the
// lines while Run moves time on, then judge the pictures that the far end showed and the rate of
// the near end.
class AdaptedCall : public testing::Test {
public:
    AdaptedCall() {
        there_.capacity = back_.capacity = 1'000'000;
        near_.encoder.SetFrameSource(&camera_);
    }
    ~AdaptedCall() override {
        near_.encoder.SetFrameSource(nullptr);
        far_.encoder.SetFrameSource(nullptr);
        third_.encoder.SetFrameSource(nullptr);
    }

    // Otherwise just the near end has a camera, and the far end sends no more than reports.
    void SendBothWays() {
        far_.encoder.SetFrameSource(&camera_);
        far_.StartAt(800'000);
    }

    // He hears the near end too, and only that one hears him.
    void AddThird() {
        hasThird_ = true;
        third_.encoder.SetFrameSource(&camera_);
        third_.StartAt(500'000);
    }

    void SendVoices() {
        // Plain load: zero bytes that travel as RTCP and take up room on the line like a voice,
        // without being heard by anyone.
        for (Line<Datagram>* line : {&there_, &back_, &toThird_, &fromThird_})
            line->Send({true, Bytes(102)}, 102, now_);
    }

    void Run(uint32_t seconds) { RunMs(seconds * 1000); }
    void RunMs(uint32_t ms) {
        // Counting up to a fixed end lets tests run a call in pieces; now_ and the clock go on
        // where they stopped.
        for (const uint32_t end = now_ + ms; now_ != end; ++now_, clock_.Advance(1)) {
            // The picture is shown before the ends take their step, so it can leave in the same
            // millisecond.
            if (now_ % NumberedCamera::kPeriodMs == 0) {
                camera_.Show(clock_.TickMs());
                near_.encoder.EncodeStep();
                far_.encoder.EncodeStep();
                third_.encoder.EncodeStep();
            }
            near_.Step({&there_, &toThird_}, now_);
            far_.Step({&back_}, now_);
            if (hasThird_) third_.Step({&fromThird_}, now_);
            const auto deliver = [&](Line<Datagram>& line, AdaptedEnd& from, AdaptedEnd& to) {
                line.Deliver(now_, [&](Datagram& datagram) { to.Receive(datagram, from); });
            };
            if (isFarThere_) {
                // What waited in the port is read first, and with its age, as it came before
                // anything the line delivers now.
                for (auto& [arrival, datagram] : std::exchange(inFarPort_, {}))
                    far_.Receive(datagram, near_, now_ - arrival);
                deliver(there_, near_, far_);
            }
            // While he is there, the delivery above has already taken what is due. Until then
            // datagrams land in his port, and those beyond its room are lost; with the room at 0
            // that is all of them.
            there_.Deliver(now_, [&](Datagram& datagram) {
                if (inFarPort_.size() < farPortRoom_)
                    inFarPort_.emplace_back(now_, std::move(datagram));
            });
            deliver(back_, far_, near_);
            if (hasThird_) deliver(toThird_, near_, third_);
            deliver(fromThird_, third_, near_);
            if (far_.shown.size() != shown_) {
                shown_ = far_.shown.size();
                // A gap is measured when the next picture ends it. One that lasts to the end of a
                // test doesn't show here, so tests also look at the number of pictures.
                freeze_ = std::max(freeze_, now_ - lastShown_);
                lastShown_ = now_;
            }
        }
    }
    // Pictures the far end showed, in percent of those the near end sent.
    double Shown() const { return 100.0 * double(shown_) / near_.sent; }

    ManualClock clock_;
    NumberedCamera camera_;
    AdaptedEnd near_{clock_, 1}, far_{clock_, 2}, third_{clock_, 3};
    Line<Datagram> there_, back_, toThird_, fromThird_;
    bool isFarThere_ = true, hasThird_ = false;
    size_t farPortRoom_ = 0;  // for what comes before he is there; the rest is lost
    std::vector<std::pair<uint32_t, Datagram>> inFarPort_;
    uint32_t now_ = 0;
    size_t shown_ = 0;
    uint32_t lastShown_ = 0, freeze_ = 0;
};

struct Bottleneck {
    uint32_t queueMs;
    bool bothWays;
    double shown;     // percent, at least
    uint32_t freeze;  // ms, at most
};

class Narrowing : public AdaptedCall, public testing::WithParamInterface<Bottleneck> {};

// 20 s with room, 30 s at 200 kbit/s and 50 s with room again. The rate must come down to the
// line, give or take a tenth, and be back within 45 s.
TEST_P(Narrowing, CostsFewPicturesAndOneShortFreeze) {
    there_.queueMs = back_.queueMs = GetParam().queueMs;
    near_.StartAt(800'000);
    if (GetParam().bothWays) SendBothWays();
    Run(20);
    there_.capacity = 200'000;
    if (GetParam().bothWays) back_.capacity = 200'000;
    Run(30);
    EXPECT_LE(near_.Rate(), 220'000u);
    there_.capacity = back_.capacity = 1'000'000;
    uint32_t secondsBack = 0;
    for (; secondsBack < 45 && near_.Rate() < 800'000; ++secondsBack) Run(1);
    EXPECT_GE(near_.Rate(), 800'000u);
    // Fills up the 50 s, so that the percentage covers a call of the same length however fast the
    // rate came back.
    Run(50 - secondsBack);
    std::printf("%.1f %% of the pictures, freeze %u ms, back after %u s\n", Shown(), freeze_,
                secondsBack);
    EXPECT_GE(Shown(), GetParam().shown);
    EXPECT_LE(freeze_, GetParam().freeze);
}

// A longer queue loses fewer packets when the line narrows, so more pictures are expected of it.
INSTANTIATE_TEST_SUITE_P(Queues, Narrowing,
                         testing::Values(Bottleneck{200, false, 95, 4500},
                                         Bottleneck{1000, false, 97, 4500},
                                         Bottleneck{3000, false, 98, 4500},
                                         Bottleneck{1000, true, 95, 2000}));

// The sound of the call takes the same line.
TEST_F(AdaptedCall, LeavesASteadyLineFreeForOthers) {
    there_.capacity = 300'000;
    near_.StartAt(300'000);
    Run(20);
    // The rate starts out as the lowest, so a dip in any of the 600 samples shows.
    uint32_t full = 0, lowest = near_.Rate();
    for (int i = 0; i < 600; ++i) {
        RunMs(100);
        // Full means that a packet sent now would wait for over 100 ms; in one sample of ten that
        // is allowed.
        full += there_.QueueMs(now_) > 100;
        lowest = std::min(lowest, near_.Rate());
    }
    std::printf("%u of 600 times full, %u bit/s at least\n", full, lowest);
    EXPECT_LE(full, 60u);
    EXPECT_GE(lowest, 150'000u);
}

// The far end starts at 800 kbit/s on a way back of 300, so reports about the near end's pictures
// come late or get lost. The near end has to climb from 300 to 600 kbit/s nonetheless.
TEST_F(AdaptedCall, DoesNotSufferFromAWayBackThatIsTooFull) {
    near_.StartAt(300'000);
    SendBothWays();
    back_.capacity = 300'000;
    Run(60);
    std::printf("%.1f %% of the pictures, %u bit/s, %u back\n", Shown(), near_.Rate(), far_.Rate());
    EXPECT_GE(near_.Rate(), 600'000u);
    EXPECT_GE(Shown(), 98);
}

// What queued up on the way back when its last pictures came says nothing later.
TEST_F(AdaptedCall, SeesAFullLineAlsoAfterTheOtherEndStoppedItsPictures) {
    there_.queueMs = 3000;
    near_.StartAt(800'000);
    SendBothWays();
    Run(20);
    // For one second the far end's pictures pile up on the way back, then its camera stops. The
    // other direction narrows 10 s later, when that old jam must no longer hide it.
    back_.capacity = 200'000;
    Run(1);
    far_.encoder.SetFrameSource(nullptr);
    Run(10);
    there_.capacity = 200'000;
    // Counts from the narrowing on; the start of the call doesn't matter here.
    freeze_ = 0;
    Run(10);
    std::printf("freeze %u ms\n", freeze_);
    EXPECT_LE(freeze_, 1000u);
}

TEST_F(AdaptedCall, HoldsNothingBackThatTheClientChoseMeanwhile) {
    near_.StartAt(800'000);
    there_.capacity = 200'000;
    // Long enough for the rate to come down and for packets to be held back.
    Run(8);
    // The client takes over, picks its own rate, and then hands control back. Nothing from the
    // slow time may keep pictures waiting after that.
    near_.Switch(false);
    near_.encoder.PostParams({.codec = {.frameRate = {{25, 1}}, .bitRate = 800'000}});
    there_.capacity = 0;
    Run(3);
    near_.Switch(true);
    near_.StartAt(800'000);
    Run(2);
    // The cast lets the numbers start over at 256: picture 3 is 6 ahead of picture 253.
    EXPECT_LE(uint8_t(camera_.number - far_.shown.back()), 8) << "pictures are on their way";
}

// 64 kbit/s either way, of which the voice takes 52.
class NarrowCall : public AdaptedCall {
protected:
    void Narrow() {
        there_.capacity = back_.capacity = 64'000;
        there_.takesSmall = back_.takesSmall = true;
    }
    // How long the packets of both voices wait, shortest first.
    std::vector<double> Speak(uint32_t ms) {
        std::vector<double> waits;
        for (uint32_t i = 0; i < ms / 20; ++i) {
            RunMs(20);
            // Measured before the next voice packet is sent, so it is the wait this packet will
            // meet. Every 20 ms give two values, one for each direction.
            for (const Line<Datagram>* line : {&there_, &back_})
                waits.push_back(line->QueueMs(now_));
            SendVoices();
        }
        std::ranges::sort(waits);
        return waits;
    }
    // Takes sorted values and at least one: with none, size - 1 would wrap around. Of 14,000
    // values the 95th percentile is the one at index 13,299.
    static double Percentile(const std::vector<double>& sorted, size_t percent) {
        return sorted[(sorted.size() - 1) * percent / 100];
    }
};

class NarrowStart : public NarrowCall, public testing::WithParamInterface<uint32_t> {};

// The second end comes so many ms later, and has missed what arrived until then.
TEST_P(NarrowStart, LeavesTheLineToTheVoiceInTheEnd) {
    Narrow();
    near_.StartAt(300'000);
    // With no room in his port, all that arrives before he comes is lost, the first key picture
    // included.
    isFarThere_ = false;
    Speak(GetParam());
    isFarThere_ = true;
    SendBothWays();
    // Time to settle, which isn't judged: a poor start is allowed if the voice has its line in the
    // end.
    Speak(40'000);
    const double wait = Percentile(Speak(140'000), 95);
    std::printf("%.0f ms late, %zu pictures\n", wait, shown_);
    // Of 100 voice packets 95 may wait 200 ms at most, while some pictures still have to get
    // through.
    EXPECT_LE(wait, 200);
    EXPECT_GE(shown_, 60u);
}

INSTANTIATE_TEST_SUITE_P(Late, NarrowStart, testing::Values(0, 200, 5000));

TEST_F(NarrowCall, GivesTheVoiceBackALineThatHadMoreAtFirst) {
    near_.StartAt(300'000);
    SendBothWays();
    // Two seconds at the full megabit, so that the rate is far too high when the line narrows to
    // 64 kbit/s.
    Run(2);
    Narrow();
    // Left out of the judgement, as the queue has to drain first.
    Speak(14'000);
    const double wait = Percentile(Speak(60'000), 95);
    std::printf("%.0f ms late, %zu pictures\n", wait, shown_);
    EXPECT_LE(wait, 200);
    EXPECT_GE(shown_, 15u);
}

// In a call of 500 kbit/s on a line that is free before and after.
struct Mishap {
    const char* name;
    // Called before each millisecond is run and given its number, so a case picks its moments by
    // comparing ms.
    void (*happen)(AdaptedCall& call, uint32_t ms);  // in each ms
    // In these seconds.
    uint32_t from, to;
    double pictures;  // a second, at least
    uint32_t freeze;  // ms, at most
};

class Mishaps : public AdaptedCall, public testing::WithParamInterface<Mishap> {};

// Both ends send at 500 kbit/s with voices on the lines. The case may change the call at any
// millisecond, but pictures and freezes count only between its two times.
TEST_P(Mishaps, CostFewPictures) {
    const Mishap& mishap = GetParam();
    for (AdaptedEnd* end : {&near_, &far_}) {
        end->encoder.SetFrameSource(&camera_);
        end->SetMaximum(500'000);
        end->StartAt(500'000);
    }
    size_t before = 0;
    for (uint32_t ms = 0; ms < mishap.to * 1000; ++ms) {
        mishap.happen(*this, ms);
        if (ms == mishap.from * 1000) {
            before = shown_;
            // The time of the last picture stays, so a freeze that reaches into the judged seconds
            // counts in full.
            freeze_ = 0;
        }
        if (ms % 20 == 0) SendVoices();
        RunMs(1);
    }
    const double pictures = double(shown_ - before) / (mishap.to - mishap.from);
    std::printf("%.1f pictures a second, freeze %u ms\n", pictures, freeze_);
    EXPECT_GE(pictures, mishap.pictures);
    EXPECT_LE(freeze_, mishap.freeze);
}

template <uint32_t kMs>
void StandStill(AdaptedCall& call, uint32_t ms) {
    // Once, 20.26 s into the call.
    if (ms != 20'260) return;
    for (Line<Datagram>* line : {&call.there_, &call.back_}) {
        // Raised before the line stops, so that there is room for what piles up meanwhile.
        line->queueMs = 3000;
        // Takes the time at which the line moves again, not how long it rests: 20,460 ms for a
        // rest of 200.
        line->StandStill(ms + kMs);
    }
}

INSTANTIATE_TEST_SUITE_P(
    Lines, Mishaps,
    testing::Values(Mishap{"StandsStillAtFirst",
                           [](AdaptedCall& call, uint32_t ms) {
                               if (ms == 1) call.there_.StandStill(100);
                           },
                           0, 6, 20, 300},
                    Mishap{"StartsLateWithReservedPorts",
                           [](AdaptedCall& call, uint32_t ms) {
                               // Up to 60 datagrams wait for him, and he reads them all at once
                               // when he comes.
                               if (ms == 0) call.farPortRoom_ = 60;
                               // What he reports on first, between two pictures, is old.
                               if (ms != 0 && ms != 2539) return;
                               call.isFarThere_ = ms != 0;
                               // Undoes the camera that the test gave him, until he is there.
                               call.far_.encoder.SetFrameSource(ms ? &call.camera_ : nullptr);
                           },
                           3, 9, 20, 300},
                    Mishap{"NoReports",
                           [](AdaptedCall& call, uint32_t ms) {
                               if (ms == 0) call.far_.ReportNothing();
                           },
                           0, 6, 20, 300},
                    Mishap{"StandsStillFor200Ms", &StandStill<200>, 21, 26, 20, 300},
                    Mishap{"StandsStillForTwoSeconds", &StandStill<2000>, 23, 28, 20, 300},
                    Mishap{"OneOfThreeGoes",
                           [](AdaptedCall& call, uint32_t ms) {
                               // His way to the near end narrows after 10 s, and 0.7 s later both
                               // his lines lose everything: he is gone without a word. The other
                               // two should soon be back at full quality.
                               if (ms == 0) call.AddThird();
                               if (ms == 10'000) call.fromThird_.capacity = 100'000;
                               if (ms == 10'700) call.fromThird_.loss = call.toThird_.loss = 1;
                           },
                           11, 40, 18, 1000},
                    Mishap{"OneOfThreeHas128k",
                           [](AdaptedCall& call, uint32_t ms) {
                               if (ms == 0) call.AddThird();
                               if (ms != 10'000) return;
                               // The near end sends one stream to both, so the weak line of the
                               // third costs the far end pictures too; hence just 4 a second.
                               call.fromThird_.capacity = call.toThird_.capacity = 128'000;
                           },
                           10, 40, 4, 3000},
                    Mishap{"DipsTo100k",
                           [](AdaptedCall& call, uint32_t ms) {
                               // Three seconds at 100 kbit/s. Judged from 13 s after the line has
                               // recovered.
                               if (ms == 20'000) call.there_.capacity = 100'000;
                               if (ms == 23'000) call.there_.capacity = 1'000'000;
                           },
                           36, 41, 20, 300}),
    [](const auto& tested) { return tested.param.name; });

TEST_F(AdaptedCall, GrowsUsedToALongerWay) {
    near_.StartAt(500'000);
    Run(10);
    // Each way takes 300 ms from here on. A delay that grows once and stays is no queue, so the
    // rate must be back at its start within 45 s.
    there_.delayMs = back_.delayMs = 300;
    Run(45);
    EXPECT_GE(near_.Rate(), 500'000u);
}

TEST_F(AdaptedCall, IsSoonAsGoodAsBeforeAnOutage) {
    there_.capacity = 2'000'000;
    near_.StartAt(800'000);
    // Both outages hit the same call, and each is measured against the rate just before it.
    for (const uint32_t outageMs : {20, 700}) {
        Run(20);
        const uint32_t before = near_.Rate();
        there_.loss = 1;
        RunMs(outageMs);
        there_.loss = 0;
        Run(20);
        std::printf("%u bit/s, 20 s after the outage %u\n", before, near_.Rate());
        // Nine tenths of the rate are enough.
        EXPECT_GE(near_.Rate(), before / 10 * 9);
    }
}

// Nothing is sent again, and pictures have a payload type as an SDP gives it.
TEST_F(AdaptedCall, SendsParityWherePacketsGetLost) {
    const tPayloadTypeItem pictures[] = {{CT_VIDEO_H264, 96, 0}};
    for (AdaptedEnd* end : {&near_, &far_}) {
        // Number 96 for H.264 in both directions and at both ends, or they wouldn't understand
        // each other.
        ASSERT_TRUE(end->net.session.SetPayloadTypes(pictures, pictures, 3));
    }
    near_.ResendNothing();
    far_.ResendNothing();
    near_.ProtectItself();
    near_.StartAt(500'000);
    Run(60);
    // A minute without loss: parity would be wasted on it.
    EXPECT_EQ(near_.parity, 0u);
    there_.loss = 0.03;
    // Time to notice the loss and react, before pictures are counted.
    Run(20);
    const size_t before = shown_;
    Run(40);
    const double rate = double(shown_ - before) / 40;
    std::printf("%.1f pictures a second, %u packets of parity\n", rate, near_.parity);
    EXPECT_GT(near_.parity, 0u);
    EXPECT_GE(rate, 8) << "without parity it's 4";
}

struct Disturbance {
    double loss;
    uint32_t jitterMs;
};

class Disturbed : public AdaptedCall, public testing::WithParamInterface<Disturbance> {};

// Loss and jitter that have nothing to do with load must not hold the rate down: from 300 kbit/s
// it has to rise to 500 on average, while packets sent again save nearly all pictures.
TEST_P(Disturbed, IsNoReasonToSendLess) {
    near_.StartAt(300'000);
    // The call starts on a clean line; the trouble comes after a second.
    Run(1);
    there_.loss = back_.loss = GetParam().loss;
    there_.jitterMs = back_.jitterMs = GetParam().jitterMs;
    Run(20);
    constexpr uint32_t kSeconds = 40;  // in less, chance decides
    uint32_t rate = 0;
    // Adds a fortieth of the rate after each second, which makes the mean over the 40.
    for (uint32_t i = 0; i < kSeconds; ++i, rate += near_.Rate() / kSeconds) Run(1);
    std::printf("%.1f %% of the pictures, freeze %u ms, %u bit/s\n", Shown(), freeze_, rate);
    EXPECT_GE(rate, 500'000u);
    EXPECT_GE(Shown(), 98);
}

INSTANTIATE_TEST_SUITE_P(Lines, Disturbed,
                         testing::Values(Disturbance{0.05, 0}, Disturbance{0.1, 0},
                                         Disturbance{0, 80}));

}  // namespace
