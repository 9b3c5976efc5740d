#pragma once

#include <atomic>
#include <cstdint>

// Which requests for a key picture count. Receivers repeat theirs until one comes, and some are
// under way when it leaves. Any thread may call, under any lock; only the encode thread makes
// pictures.
class tKeyRequests {
public:
    explicit tKeyRequests(uint32_t now) : lastTick_(now - kSpacingMs) {}

    // True when it counts and is the first. One that isn't forced is forgotten within a second of
    // the last key picture.
    bool Ask(bool force, uint32_t now) {
        return (force || now - lastTick_ >= spacingMs_) && !wanted_.exchange(true);
    }
    // For who asks only once. The encoder asks again before each picture, until one is a key.
    void Owe(uint32_t now) {
        if (now - lastTick_ >= kUnderwayMs) owed_ = true;
    }
    bool IsOwed() const { return owed_; }
    bool IsWanted() const { return wanted_; }
    uint32_t GetLastTick() const { return lastTick_; }

    void OnKeyPicture(uint32_t now) {
        spacingMs_ = hadOne_ ? kSpacingMs : kFirstSpacingMs;
        lastTick_ = now;
        Forget();
        hadOne_ = true;
    }
    void Forget() { wanted_ = owed_ = hadOne_ = false; }  // as before the first picture

private:
    static constexpr uint32_t kSpacingMs = 1000;
    static constexpr uint32_t kFirstSpacingMs = 250;  // nobody sees anything yet
    static constexpr uint32_t kUnderwayMs = 100;  // a request may have crossed the last key picture

    std::atomic<bool> wanted_{false};
    std::atomic<bool> owed_{false};
    std::atomic<uint32_t> lastTick_;
    std::atomic<uint32_t> spacingMs_{0};
    bool hadOne_ = false;
};
