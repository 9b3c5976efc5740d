#include "rtp/newcomers.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

namespace {

constexpr int kFarthest = 100;        // in sequence, with losses and in any order
constexpr uint32_t kUsefulMs = 1000;  // later the first packet would only hold the others up

}  // namespace

tNewcomers::Answer tNewcomers::Judge(const RTP_Packet& packet, tPooledPacket& first) {
    if (known_.contains(packet.source)) return Answer::Known;
    if (packet.isFec) return Answer::Waits;  // numbered apart, and no use alone

    const auto place = std::ranges::find(places_, packet.source, &Place::source);
    if (place == places_.end()) {
        if (places_.size() < kPlaces) {
            Keep(packet, places_.emplace_back());
        } else {
            Keep(packet, places_[next_++ % kPlaces]);
        }
        return Answer::Waits;
    }
    const int distance = static_cast<int16_t>(packet.sequence - place->sequence);
    if (distance == 0 || std::abs(distance) > kFarthest) {
        Keep(packet, *place);
        return Answer::Waits;
    }
    if (packet.arrivalTime - place->arrival <= kUsefulMs) first = std::move(place->packet);
    *place = {};
    known_.insert(packet.source);
    return Answer::Welcome;
}

void tNewcomers::Keep(const RTP_Packet& packet, Place& place) {
    place = {packet.source, packet.arrivalTime, packet.sequence, CopyToPool(pool_, packet)};
}

void tNewcomers::Forget(uint32_t source) {
    if (known_.erase(source) != 0) return;
    const auto place = std::ranges::find(places_, source, &Place::source);
    if (place != places_.end()) *place = {};
}
