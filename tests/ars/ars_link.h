/*
 * Plays a call between two ends with rate control on a clock of its own. Run turns the clock by
 * milliseconds: Speak makes voice and parity in the sender's present mode, Send gives each packet
 * a place in the queue or loses it, and Deliver hands arrivals to the other end's binding. The
 * reports of a binding leave through its fake channel, take the same way and reach the opposite
 * binding as feedback. What that binding then sets in its fake channel is the mode that the next
 * Speak reads, which closes the loop.
 */
#pragma once

#include <deque>
#include <memory>
#include <random>
#include <vector>

#include "ars/ars_audio_profile.h"
#include "ars/ars_feedback.h"
#include "ars/ars_stream_binding.h"
#include "base/codec_types.h"
#include "base/log.h"
#include "rtp/rtp_packet.h"

// Two channels with a link between them, on a clock that is turned. Both speak; `forward` is the
// way that the test looks at, the way back has room for everything.
class tArsLink {
public:
    struct Way {
        uint32_t capacity = 1'000'000;  // bit/s, with the headers
        // The longest wait in milliseconds before a packet's turn. The limit is a time, so it
        // holds more bytes on a faster link.
        uint32_t queueMs = 200;         // what doesn't fit is lost
        double loss = 0;
    };
    Way forward;

    // The clock wraps on the way.
    explicit tArsLink(uint32_t seed = 7) : now_(0xFFFF0000 + seed), random_(seed) {
        for (uint32_t handle : {kCaller, kCalled}) {
            ends_[handle - 1].rateControl = std::make_unique<tArsStreamBinding>(
                now_, *ends_[handle - 1].channel, videosOn_, &log_, CreateArsAudioProfile());
            RateControl(handle).AddParticipant(now_, Other(handle));
        }
    }

    // As a client does that switches rate control on.
    void Adapt(uint32_t handle, uint32_t maximum, uint32_t minimum, uint32_t start) {
        RateControl(handle).SetOn(true);
        RateControl(handle).SetProfile(now_, CreateArsAudioProfile());
        RateControl(handle).SetRateRange(now_, maximum, minimum);
        RateControl(handle).SetRate(now_, start);
    }

    void Run(uint32_t ms) {
        for (uint32_t i = 0; i < ms; ++i) {
            ++now_;
            for (uint32_t handle : {kCaller, kCalled}) {
                Ends& end = ends_[handle - 1];
                // Voice comes at multiples of 20 ms and processing 7 ms after it, so the two don't
                // fall on the same millisecond.
                if (now_ % 20 == 0) Speak(handle, end);
                if (now_ % 20 == 7) RateControl(handle).Process(now_);
                // Looking at the front is enough: queueFree only grows and the delay is fixed, so
                // packets lie in the order of their arrival.
                while (!end.underway.empty() && end.underway.front().arrival <= now_) {
                    Deliver(Other(handle), end.underway.front());
                    end.underway.pop_front();
                }
            }
        }
    }

    const tArsAudioMode& Mode(uint32_t handle = kCaller) const {
        return ends_[handle - 1].channel->mode;
    }
    uint32_t Rate(uint32_t handle = kCaller) const { return kRates[Mode(handle).rateIndex]; }
    uint32_t ParityPackets(uint32_t handle) const { return ends_[handle - 1].paritySequence; }
    // How long what the caller sends now waits for its turn.
    double QueueMs() const { return std::max(ends_[0].queueFree - double(now_), 0.0); }
    tArsStreamBinding& RateControl(uint32_t handle) { return *ends_[handle - 1].rateControl; }
    tLog& Log() { return log_; }

    // Voice packets of the caller since the last call.
    double TakeLoss() {
        // Without a voice packet since the last call the loss is 0, not a division by zero.
        const double loss = sent_ ? double(lost_) / sent_ : 0;
        sent_ = lost_ = 0;
        return loss;
    }

    static constexpr uint32_t kCaller = 1, kCalled = 2;  // handles, and SSRCs
    static constexpr uint32_t kRates[] = {7700, 9800, 14300, 20800, 27900, 34200};

private:
    static constexpr uint32_t kHeaders = 40;
    static constexpr uint32_t kDelayMs = 30;

    struct Datagram {
        uint64_t arrival;
        RTP_Packet packet;
        std::vector<uint8_t> report;
    };

    struct tFakeChannel final : tiArsChannel {
        tFakeChannel(tArsLink& l, uint32_t h) : link(l), handle(h) {}
        uint32_t GetLocalSSRC() override { return handle; }
        bool SendArsPacket(std::span<uint8_t> report) override {
            RTP_Packet packet;
            packet.codecType = TAV_STAT;
            packet.payloadType = 124;
            packet.payloadSize = uint32_t(report.size());
            link.Send(handle, packet, {report.begin(), report.end()});
            // True also when the link loses the report, as a real sender wouldn't know.
            return true;
        }
        bool GetAudioMode(tArsAudioMode& m) override { return m = mode, true; }
        bool SetAudioMode(const tArsAudioMode& m) override { return mode = m, true; }

        tArsLink& link;
        uint32_t handle;
        tArsAudioMode mode{CT_ZANT_V2_5, 5, 1, {}};
    };

    struct Ends {
        std::unique_ptr<tFakeChannel> channel;
        std::unique_ptr<tArsStreamBinding> rateControl{};
        std::deque<Datagram> underway{};
        double queueFree = 0;  // when the link has sent all that waits
        uint32_t frames = 0;
        uint32_t inGroup = 0;
        uint16_t sequence = 0;
        uint16_t paritySequence = 0;
        uint32_t timestamp = 0;
    };

    static uint32_t Other(uint32_t handle) { return 3 - handle; }

    void Speak(uint32_t handle, Ends& end) {
        end.timestamp += 160;
        // When the grouping falls while frames wait, the next frame sends them all. The payload is
        // therefore reckoned from the frames collected, not from the grouping.
        if (++end.frames < end.channel->mode.grouping) return;
        // A copy, so that a packet and the parity behind it follow one mode even if the channel's
        // mode changes while they are sent.
        const tArsAudioMode mode = end.channel->mode;
        RTP_Packet packet;
        packet.codecType = CT_ZANT_V2_5;
        packet.payloadType = 120;
        packet.mediaTimestamp = end.timestamp;
        // One frame at 34200 bit/s has 34200 * 20 / 8000 = 85 bytes, rounded down. With 40 bytes
        // of headers, 50 times a second, that is 50,000 bit/s on the link.
        packet.payloadSize = kRates[mode.rateIndex] * 20 * end.frames / 8000;
        packet.sequence = end.sequence++;
        end.frames = 0;
        Send(handle, packet, {});
        if (!mode.fec.IsOn() || ++end.inGroup < mode.fec.dataCount) return;
        end.inGroup = 0;
        packet.codecType = TAV_FEC;
        packet.payloadType = 125;
        for (uint32_t i = 0; i < mode.fec.parityCount; ++i) {
            packet.sequence = end.paritySequence++;
            Send(handle, packet, {});
        }
    }

    void Send(uint32_t handle, RTP_Packet packet, std::vector<uint8_t> report) {
        // Comes before the link decides, so the sender counts lost packets as sent and learns of
        // the loss only from the other end's reports.
        RateControl(handle).OnPacketSent(now_, packet);
        const Way way = handle == kCaller ? forward : Way{};
        Ends& end = ends_[handle - 1];
        const bool voice = handle == kCaller && packet.codecType == CT_ZANT_V2_5;
        sent_ += voice;
        // An idle link starts at once, a busy one when it has sent what waits. At 20,000 bit/s a
        // packet of 125 bytes takes 50 ms, so with one each 20 ms the wait grows by 30 ms a
        // packet.
        const double start = std::max(end.queueFree, double(now_));
        if (start - double(now_) > way.queueMs || chance_(random_) < way.loss) {
            lost_ += voice;
            return;
        }
        end.queueFree = start + (packet.payloadSize + kHeaders) * 8000.0 / way.capacity;
        end.underway.push_back({uint64_t(end.queueFree) + kDelayMs, packet, std::move(report)});
    }

    void Deliver(uint32_t handle, Datagram& datagram) {
        if (datagram.packet.codecType == TAV_STAT) {
            ParseArsFeedback(datagram.report, [&](const tArsFeedbackRecord& record) {
                RateControl(handle).OnFeedback(now_, Other(handle), record);
            });
            return;
        }
        datagram.packet.participantKey = Other(handle);
        RateControl(handle).OnPacketReceived(now_, datagram.packet);
    }

    // Has 64 bits, so that arrival and queueFree can be compared with it beyond the wrap. With the
    // default seed the lower 32 bits wrap after 65,529 ms.
    uint64_t now_;  // ms
    uint32_t sent_ = 0, lost_ = 0;
    std::mt19937 random_;
    std::uniform_real_distribution<double> chance_{0, 1};
    tLog log_{"ArsLink.log"};
    std::atomic<uint32_t> videosOn_{0};
    // Comes last, so that the bindings go before the log and the counter that they were given.
    // Within Ends the binding likewise goes before its channel.
    std::array<Ends, 2> ends_{Ends{std::make_unique<tFakeChannel>(*this, kCaller)},
                              Ends{std::make_unique<tFakeChannel>(*this, kCalled)}};
};
