#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "base/log.h"
#include "base/pool.h"
#include "platform/clock.h"
#include "platform/event.h"
#include "rtp/session_services.h"
#include "vcodec/decoder/picture_budget.h"
#include "video/video_codec_manager.h"
#include "video/video_log.h"

// What rate control wants to know of received video. Called in the decode step, without locks.
class tiVideoArrivalListener {
public:
    // Packets on their way to a decoder, in order; arrivalTime says when they came. Their bytes are
    // gone.
    virtual void OnPacketsTaken(std::span<const RTP_Packet> packets) = 0;
    // What was learned of the participant's stream no longer holds.
    virtual void OnStreamRestarted(uint32_t streamKey, uint32_t participantKey) = 0;

protected:
    ~tiVideoArrivalListener() = default;
};

// Who serves the receiving side of a channel. Each may be null; they outlive it.
struct tVideoReceiveServices {
    tiAfterFecProcessor* afterFec = nullptr;
    tiRtcpFeedbackSender* feedback = nullptr;
    tiVideoArrivalListener* arrivals = nullptr;
};

// What the participants of a channel share. Those that outlive the channel keep it.
struct tVideoReceiveContext {
    tVideoReceiveContext(const tVideoReceiveServices& receiveServices, const Clock& receiveClock)
        : services(receiveServices), clock(receiveClock) {}

    const tVideoReceiveServices services;
    const Clock& clock;
    const std::shared_ptr<tLog> log = AcquireVideoLog();
    tVideoCodecManagerImpl codecs;
    // More than 20 people at 1280 x 720: 170 MB.
    const std::shared_ptr<tPictureBudget> pictures = std::make_shared<tPictureBudget>(80'000);
    // Of these, for all who aren't where this end sends to: a few strangers with the largest
    // pictures could take everything.
    const std::shared_ptr<tPictureBudget> othersPictures =
        std::make_shared<tPictureBudget>(40'000, pictures);
    tRawPool packets{kLargestPacket};
    // Of all who have no decoder yet: thousands of strangers may send some.
    tRawPool undecoded{kLargestPacket, 100'000'000};
    Event nextPacket{Event::Reset::Automatic};  // what somebody plays next has come

private:
    static constexpr size_t kLargestPacket = 8488;
};
