#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <vector>

// Decides when the next queued packet may leave: by the rate that is meant, without one by that at
// which packets were made over the last second. In the beginning, before half a second is known,
// all may. What is more waits a little: behind us, it would hold up the sound. Not locked: for the
// outgoing queue.
class tSendPacer {
public:
    struct Item {
        uint32_t tick;
        uint32_t bytes;
        bool resent = false;
    };

    // `waiting`: the oldest packet that still waits to be released, or null.
    void AddMade(Item item, const Item* waiting);
    void AddCredit(uint32_t bytes) { credit_ += bytes; }

    // True when the oldest waiting packet may leave now.
    bool Release(uint32_t now, const Item* waiting);

    // The same for packets that are made at a fixed rate. They leave at once until something is
    // asked for again, packets or a key picture: then the line is perhaps hardly faster than the
    // rate. A picture of usual size still leaves at once, a larger one, such as a key picture,
    // little faster than the rate. This lasts for 30 s after a request for a key picture, and 3 s
    // more for each packet that is sent again: any line loses one now and then.
    // What is sent again has no share in the rate: pictures that waited for it would come late, and
    // on a jittering line it's half as much as they are.
    bool ReleaseFixed(uint32_t now, const Item& waiting);
    void OnSentAgain(uint32_t now);
    void OnKeyRequest(uint32_t now);

    void SetFixedRate(uint32_t rate) { fixedRate_ = rate; }  // bit/s of payload; 0: any
    void SetMeantRate(uint32_t rate) { meantRate_ = rate; }  // bit/s of payload; 0: any
    void Restart();                                          // keeps what was made and the rates

private:
    void Trim(uint32_t now, const Item* waiting);
    uint32_t MeasuredRate() const;  // bits per second with a margin; 0 without enough history
    uint64_t ReleaseRate(uint32_t waitedMs, bool isNew) const;
    uint32_t GetTightMs(uint32_t now);  // for how much longer
    const Item& Oldest() const { return made_[first_]; }
    const Item& Newest() const { return made_[(first_ + count_ - 1) % made_.size()]; }

    std::vector<Item> made_ = std::vector<Item>(256);  // a ring that grows when a second needs it
    size_t first_ = 0;
    size_t count_ = 0;
    uint64_t madeBytes_ = 0;
    uint64_t resentBytes_ = 0;  // of these
    uint64_t credit_ = 0;
    bool started_ = false;
    uint32_t startedAt_ = 0;
    uint32_t lastRelease_ = 0;
    uint32_t meantRate_ = 0;

    uint32_t fixedRate_ = 0;
    std::optional<uint32_t> tightUntil_;
    uint64_t debt_ = 0;  // bits that left sooner than at the fixed rate
};
