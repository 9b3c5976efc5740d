/*
 * Plays a whole video call in one thread and in simulated milliseconds, with a real tQLDecoderImpl
 * at its end. Each turn of Run sends a picture if one is due, delivers what has crossed the line,
 * and then lets the decoder work. Packets, requests for them and wishes for a key picture all go
 * through Transmit, which loses them or files them in events_ under their time of arrival.
 * Pictures that come out reach OnFrameReady, whose counts the getters evaluate after Run.
 */
#pragma once

#include <algorithm>
#include <cstdint>
#include <deque>
#include <functional>
#include <map>
#include <random>
#include <vector>

#include "video/receive/ql_decoder_impl.h"
#include "video/receive/trace_codec.h"

// One direction of a line: loses and delays what goes through.
struct tLine {
    uint32_t delay = 20;
    uint32_t jitter = 0;  // up to so much more, each packet on its own
    double loss = 0;
    uint32_t burst = 0;                  // packets lost in a row, once a second
    uint32_t outageAt = 0, outage = 0;   // ms since the start
    uint32_t pauseEvery = 0, pause = 0;  // ms in which it stands still
};

// A sender of 25 pictures a second and 300 kbit/s, the line, and the receiving side of a channel,
// in simulated time. The sender keeps its packets for a second and sends them again when asked.
class tSimulatedCall : tiFrameListener, tiRtcpFeedbackSender, tiAfterFecProcessor {
public:
    static constexpr uint32_t kPeer = 7;

    explicit tSimulatedCall(const tLine& line, uint32_t seed = 1, const tFecScheme& scheme = {})
        : line_(line), random_(seed), decoder_({this, this, nullptr}, clock_) {
        parity_.SetFecType(scheme);
        decoder_.GetCodecManager().Register(tTraceDecoder::Descriptor());
        participant_ = decoder_.RegisterParticipant(kPeer);
        participant_->AddListener(this);
    }
    ~tSimulatedCall() { participant_->RemoveListener(this); }

    void Run(uint32_t ms) {
        for (const uint32_t end = now_ + ms; now_ < end; ++now_, clock_.Advance(1)) {
            if (now_ % kPicturePeriod == 0) SendPicture();
            // An event may add others, such as the answer to a request. These are due now or later
            // and go behind those of the same time, so the running one is still the first when it
            // is erased.
            for (; !events_.empty() && events_.begin()->first <= now_;
                 events_.erase(events_.begin()))
                events_.begin()->second();
            // Compared for equality, not for order, because the clock wraps during a call.
            if (clock_.TickMs() == nextStep_ || decoder_.GetPacketEvent().IsSet()) {
                decoder_.GetPacketEvent().Clear();
                nextStep_ = clock_.TickMs() + decoder_.ProcessDecode();
            }
            if (now_ % 300 == 7 && participant_->GetInfo().needsIntra)
                Transmit([this] { keyWanted_ = true; });
        }
    }

    double Undamaged() const { return 100.0 * shown_ / std::max(pictures_, 1u); }
    uint32_t LongestFreeze() const { return longestFreeze_; }
    uint32_t TypicalDelay() const { return DelayOf(50); }  // camera to screen
    // By how much most pictures differ in their delay.
    uint32_t Unevenness() const { return DelayOf(95) - DelayOf(5); }
    tParticipantSink& Participant() { return *participant_; }

private:
    static constexpr uint32_t kPicturePeriod = 40;
    static constexpr uint32_t kHistoryMs = 1000;
    static constexpr uint32_t kKeyPause = 1000;

    struct Sent {
        uint32_t at;
        RTP_Packet packet;
        std::vector<uint8_t> payload;
    };

    // A percentile by rank: of 1500 delays, 95 picks index 1425. The percentage must stay below
    // 100, or the index lies past the end.
    uint32_t DelayOf(size_t percent) const {
        std::vector<uint32_t> sorted = delays_;
        std::ranges::sort(sorted);
        return sorted.empty() ? 0 : sorted[sorted.size() * percent / 100];
    }

    // To be called once for each thing sent, since it counts down the burst and draws a number.
    // Before the outage the unsigned difference is huge: with outageAt 20000 and outage 2000,
    // 19999 gives 4294967295, so only 20000 to 21999 fall into it. As burstSecond_ starts at 0,
    // the first second has no burst.
    bool Loses() {
        if (now_ - line_.outageAt < line_.outage) return true;
        if (line_.burst && now_ / 1000 != burstSecond_) {
            burstSecond_ = now_ / 1000;
            burstLeft_ = line_.burst;
        }
        if (burstLeft_ > 0) return --burstLeft_, true;
        return std::uniform_real_distribution<>()(random_) < line_.loss;
    }

    void Transmit(std::function<void()> arrive) {
        if (Loses()) return;
        const uint32_t jitter = std::uniform_int_distribution<uint32_t>(0, line_.jitter)(random_);
        uint32_t arrival = now_ + line_.delay + jitter;
        // What would arrive in a pause waits for its end: with pauseEvery 480 and pause 150, 500
        // has phase 20 and becomes 630. Without pauseEvery the phase equals pause, so nothing
        // waits.
        if (const uint32_t phase = line_.pauseEvery ? arrival % line_.pauseEvery : line_.pause;
            phase < line_.pause) {
            arrival += line_.pause - phase;
        }
        events_.emplace(arrival, std::move(arrive));
    }

    void SendPicture() {
        const bool key = pictures_ == 0 || (keyWanted_ && now_ - lastKey_ >= kKeyPause);
        if (key) lastKey_ = now_;
        // A wish that comes within a second of the last key picture is dropped, not kept. Run
        // repeats it every 300 ms while the receiver still needs one.
        keyWanted_ = false;
        // Two packets of 750 bytes, 25 times a second, make the 300 kbit/s. A key picture takes
        // four times as much.
        tTracePayload payload{.picture = pictures_++,
                              .capturedAt = now_,
                              .count = static_cast<uint16_t>(key ? 8 : 2),
                              .key = key};
        for (; payload.index < payload.count; ++payload.index) SendPayload(payload);
        while (now_ - history_.front().at > kHistoryMs) history_.pop_front();
    }

    void SendPayload(const tTracePayload& payload) {
        // The packet points to the payload stored beside it. Adding at one end of a deque and
        // removing at the other leaves the remaining entries in place, so the pointer holds as
        // long as the entry.
        Sent& sent = history_.emplace_back(Sent{now_, {}, std::vector<uint8_t>(750)});
        std::memcpy(sent.payload.data(), &payload, sizeof payload);
        RTP_Packet& packet = sent.packet;
        packet.codecType = kTraceCodec;
        packet.source = kPeer;
        packet.sequence = sequence_++;
        packet.mediaTimestamp = packet.rtpTimestamp = now_ * 90;
        packet.marker = payload.index + 1 == payload.count;
        packet.payload = sent.payload.data();
        packet.payloadSize = static_cast<uint32_t>(sent.payload.size());
        packet.packetSize = RTP_WireSize(packet);
        Send(packet);
        tPacketSinkFor sendParity([this](RTP_Packet& made) {
            Send(made);
            return true;
        });
        parity_.Encode(packet, &sendParity);
    }

    void Send(const RTP_Packet& packet) {
        // The bytes are copied because the history may drop the packet before it arrives. The
        // pointer is set only on arrival, to the copy that the event itself holds.
        std::vector<uint8_t> payload(packet.payload, packet.payload + packet.payloadSize);
        Transmit([this, packet = RTP_Packet(packet), payload]() mutable {
            packet.payload = payload.data();
            packet.arrivalTime = clock_.TickMs();
            decoder_.PushMediaPacket(packet);
        });
    }

    bool ProcessAfterFEC(RTP_Packet& packet) override {
        packet.codecType = kTraceCodec;
        return true;
    }

    bool SendRtcpFeedback(uint32_t, const RTCP_Packet& feedback) override {
        for (const RTCP_Nack& nack : feedback.nacks) {
            // pid is missing itself, and bit i - 1 of blp stands for pid + i, modulo 65536: pid
            // 65535 with blp 1 asks for 65535 and 0. Each number travels, and may get lost, on its
            // own.
            for (uint32_t i = 0; i <= 16; ++i)
                if (i == 0 || (nack.blp >> (i - 1) & 1))
                    Request(static_cast<uint16_t>(nack.pid + i));
        }
        return true;
    }
    void Request(uint16_t sequence) {
        Transmit([this, sequence] {
            const auto sent = std::ranges::find(
                history_, sequence, [](const Sent& each) { return each.packet.sequence; });
            if (sent != history_.end()) Send(sent->packet);
        });
    }

    void OnFrameSourceParamsChanged(uint32_t, const tFrameSourceParams&) override {}
    void OnFrameSourceClosed() override {}
    void OnFrameReady(const tSourceFrame& frame) override {
        tTracePayload payload;
        std::memcpy(&payload, frame.picture.plane[0], sizeof payload);
        // The first picture has none before it and so ends no freeze. Times here are those of
        // now_, as in capturedAt; clock_ starts elsewhere and can't be mixed with them.
        if (shown_++ > 0) longestFreeze_ = std::max(longestFreeze_, now_ - lastShown_);
        lastShown_ = now_;
        delays_.push_back(now_ - payload.capturedAt);
    }

    const tLine line_;
    std::mt19937 random_;
    ManualClock clock_{0xFFFFF000};  // wraps within seconds
    uint32_t now_ = 0;
    uint32_t nextStep_ = clock_.TickMs();
    std::multimap<uint32_t, std::function<void()>> events_;
    uint32_t burstSecond_ = 0, burstLeft_ = 0;

    uint32_t pictures_ = 0;
    uint16_t sequence_ = 65500;
    uint32_t lastKey_ = 0;
    bool keyWanted_ = false;
    std::deque<Sent> history_;
    tRSEncoder parity_;

    uint32_t shown_ = 0, lastShown_ = 0, longestFreeze_ = 0;
    std::vector<uint32_t> delays_;

    tQLDecoderImpl decoder_;
    std::shared_ptr<tParticipantSink> participant_;
};
