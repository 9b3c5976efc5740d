#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <utility>

// How large the pictures may be together that several decoders keep, in macroblocks: a stranger's
// few bytes can announce a picture of many megabytes. Any thread may use it.
class tPictureBudget {
public:
    // It may be a part of a larger one.
    explicit tPictureBudget(int64_t macroblocks, std::shared_ptr<tPictureBudget> whole = nullptr)
        : whole_(std::move(whole)), left_(macroblocks) {}

    bool Take(int64_t macroblocks) {
        if (left_.fetch_sub(macroblocks) >= macroblocks && (!whole_ || whole_->Take(macroblocks))) {
            return true;
        }
        left_ += macroblocks;
        return false;
    }
    void GiveBack(int64_t macroblocks) {
        left_ += macroblocks;
        if (whole_) whole_->GiveBack(macroblocks);
    }

private:
    const std::shared_ptr<tPictureBudget> whole_;
    std::atomic<int64_t> left_;
};

// One decoder's part of it. Without a budget there is always room.
class tPictureShare {
public:
    tPictureShare() = default;
    ~tPictureShare() { Resize(0); }
    tPictureShare(const tPictureShare&) = delete;
    tPictureShare& operator=(const tPictureShare&) = delete;

    void Use(std::shared_ptr<tPictureBudget> budget) {
        Resize(0);
        budget_ = std::move(budget);
    }
    // False: there is no room, and the part stays as it is.
    bool Resize(int64_t macroblocks) {
        const int64_t more = macroblocks - taken_;
        if (budget_ && more > 0 && !budget_->Take(more)) return false;
        if (budget_ && more < 0) budget_->GiveBack(-more);
        if (budget_) taken_ = macroblocks;
        return true;
    }

private:
    std::shared_ptr<tPictureBudget> budget_;
    int64_t taken_ = 0;
};
