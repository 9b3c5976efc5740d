#pragma once

#include <cstdint>
#include <optional>

// When lost packets are asked for again, and how long playing waits for them. It learns both from
// the answers. Times are ticks in ms. Its owner's lock guards it.
class tRetransmission {
public:
    static constexpr uint32_t kHighestLimit = 2000;

    // The longest wait after the packet behind it; 0: lost packets aren't asked for.
    void SetLimit(uint32_t ms);
    uint32_t Limit() const { return limit_; }

    // How long after its expected arrival every packet is held back, so that a lost one before it
    // can still arrive.
    uint32_t Hold() const { return hold_; }
    // Between two requests for the same packet.
    uint32_t Interval() const;

    // A lost packet came: so long after the last request, if there was one, and so long after
    // the expected arrival of the packet behind it.
    void OnAnswer(uint32_t now, std::optional<uint32_t> sinceRequest, uint32_t late);
    // One came so long after the loss, when playing no longer waited for it.
    void OnLateAnswer(uint32_t waited);
    // A lost packet that was asked for was given up.
    void OnNoAnswer();
    // Waiting is no use: the round trip is longer than the limit, or the sender never answers.
    bool IsUseless() const { return useless_; }
    // To be called in each decode step: without losses the hold goes back.
    void Relax(uint32_t now, bool missing);
    void Restart();  // the stream; what was learned of the line stays by half

private:
    uint32_t limit_ = 0;
    uint32_t hold_ = 0;
    uint32_t raisedAt_ = 0;
    uint32_t longestWait_ = 0;  // of late
    uint32_t relaxAt_ = 0;

    bool useless_ = false;
    uint32_t unanswered_ = 0;  // until the first answer
    bool hasAnswered_ = false;
    float answerTime_ = 0;  // from request to arrival
    float longestAnswer_ = 0;
    uint32_t longestAnswerAt_ = 0;
};
