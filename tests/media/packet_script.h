#pragma once

#include <algorithm>
#include <cstdint>
#include <fstream>
#include <random>
#include <sstream>
#include <stdexcept>
#include <string>
#include <vector>

// What a network does to a sender's packets of 20 ms, from a text with one order a line:
//     send N          packets
//     delay MIN MAX   of each packet from now on, in ms
//     lose N EVERY    of every EVERY packets the last N
//     hold MS         packets sent within the next MS arrive together at their end
//     ppm N           the sender's clock is that much faster
//     pause MS        the sender is silent; a marker tells that it speaks again
//     restart SEQ TS  the sender goes on with these numbers
class tPacketScript {
public:
    struct Packet {
        uint32_t arrivalUs;
        uint32_t sentUs;
        uint16_t sequence;
        uint32_t timestamp;
        bool marker;
    };

    static tPacketScript Load(const std::string& path) {
        std::ifstream file(path);
        if (!file) throw std::runtime_error("no script " + path);
        std::stringstream text;
        text << file.rdbuf();
        return tPacketScript(text.str());
    }

    explicit tPacketScript(const std::string& text) {
        std::istringstream lines(text);
        for (std::string line; std::getline(lines, line);) {
            std::istringstream words(line);
            std::string order;
            if (words >> order && order[0] != '#') Obey(order, words);
        }
        std::stable_sort(packets_.begin(), packets_.end(), [](const Packet& a, const Packet& b) {
            return a.arrivalUs < b.arrivalUs;
        });
    }

    const std::vector<Packet>& Packets() const { return packets_; }
    uint32_t Lost() const { return lost_; }
    uint32_t LengthMs() const { return uint32_t(time_ / 1000); }

private:
    void Obey(const std::string& order, std::istringstream& words) {
        int64_t a = 0, b = 0;
        words >> a >> b;
        if (order == "send") {
            for (int64_t i = 0; i < a; ++i) Send();
        } else if (order == "delay") {
            delay_ =
                std::uniform_int_distribution<uint32_t>(uint32_t(a) * 1000, uint32_t(b) * 1000);
        } else if (order == "lose") {
            loseCount_ = uint32_t(a);
            loseEvery_ = uint32_t(b);
        } else if (order == "hold") {
            heldUntil_ = time_ + double(a) * 1000;
        } else if (order == "ppm") {
            interval_ = 20000 / (1 + double(a) / 1e6);
        } else if (order == "pause") {
            time_ += double(a) * 1000;
            timestamp_ += uint32_t(a) * 8;
            marker_ = true;
        } else if (order == "restart") {
            sequence_ = uint16_t(a);
            timestamp_ = uint32_t(b);
        } else {
            throw std::runtime_error("unknown order " + order);
        }
    }

    void Send() {
        const bool lost = loseEvery_ && sent_ % loseEvery_ >= loseEvery_ - loseCount_;
        ++sent_;
        if (lost)
            ++lost_;
        else
            packets_.push_back({uint32_t(std::max(time_ + delay_(random_), heldUntil_)),
                                uint32_t(time_), sequence_, timestamp_, marker_});
        marker_ = false;
        time_ += interval_;
        ++sequence_;
        timestamp_ += 160;
    }

    std::vector<Packet> packets_;
    std::minstd_rand random_{7};
    std::uniform_int_distribution<uint32_t> delay_{0, 0};
    double time_ = 0, heldUntil_ = 0, interval_ = 20000;
    bool marker_ = true;
    uint32_t sent_ = 0, lost_ = 0, loseCount_ = 0, loseEvery_ = 0;
    uint16_t sequence_ = 65000;  // wraps early
    uint32_t timestamp_ = 0xFFFF0000;
};
