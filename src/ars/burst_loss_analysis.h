#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <vector>

// How a receiver of video would like packets to be protected, by the losses it sees.
class tBurstLossAnalysis {
public:
    struct Request {
        uint8_t data = 5;
        uint8_t parity = 0;
    };

    // `maxData`: packets in a protected group. `maxParity`: parity packets as a share of all.
    tBurstLossAnalysis(uint32_t maxData, float maxParity);

    void OnPacket(uint32_t now, uint16_t sequence);
    Request GetRequest() const { return request_; }
    void Restart();

private:
    // Looks for the weakest protection that leaves less than `target` of the groups broken.
    class Model {
    public:
        Model(size_t window, double target, double maxParity, uint32_t maxData);
        void Push(bool received);
        void Reset();
        size_t Capacity() const { return lost_.size(); }
        uint32_t Data() const { return data_; }
        uint32_t Parity() const { return parity_; }

    private:
        static constexpr size_t kShortest = 5;
        static constexpr size_t kLongest = 12;

        // Adds `change` to the count of each group of `available` packets or fewer, from `index` on
        // in steps of `step`, under its losses.
        void Count(size_t index, size_t step, size_t available, uint32_t change);
        void Choose();

        const double target_, maxParity_;
        const uint32_t maxData_;
        std::vector<uint8_t> lost_;  // a ring
        size_t next_ = 0;
        size_t size_ = 0;
        std::array<std::array<uint32_t, kLongest + 1>, kLongest + 1> groups_{};  // [length][losses]
        uint32_t data_ = 0;
        uint32_t parity_ = 0;
    };

    void Reset();

    Model long_, short_;
    Request request_;
    bool started_ = false;
    uint16_t last_ = 0;
    bool lossSeen_ = false;
    uint32_t lastLoss_ = 0;
};
