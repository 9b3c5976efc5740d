/*
 * Lets a source through only at a second packet near in sequence to the one before. Judge keeps a
 * copy of a stranger's latest packet in places_; a close successor moves the source from there to
 * known_, where each further packet renews its time. When known_ is full, MakeRoom drops the
 * source that was silent longest, or refuses while even that one spoke within a second.
 */
#include "rtp/newcomers.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

namespace {

constexpr int kFarthest = 100;       // in sequence, with losses and in any order
constexpr int32_t kUsefulMs = 1000;  // later the first packet would only hold the others up
constexpr int32_t kSilentMs = 1000;

}  // namespace

tNewcomers::Answer tNewcomers::Judge(const RTP_Packet& packet, tPooledPacket& first) {
    const auto known = known_.find(packet.source);
    if (known != known_.end()) {
        known->second = packet.arrivalTime;
        return Answer::Known;
    }
    if (packet.isFec) return Answer::Waits;  // numbered apart, and no use alone

    const auto place = std::ranges::find(places_, packet.source, &Place::source);
    if (place == places_.end()) {
        if (places_.size() < kPlaces) {
            Keep(packet, places_.emplace_back());
        } else {
            // All places are taken: they are overwritten in turn, and whoever stood there starts
            // anew.
            Keep(packet, places_[next_++ % kPlaces]);
        }
        return Answer::Waits;
    }
    // The cast lets the number wrap: 1 after 65535 is a distance of 2.
    const int distance = static_cast<int16_t>(packet.sequence - place->sequence);
    // MakeRoom is asked last because it can drop a known source. When it refuses, this packet
    // takes the place and a later one tries again.
    if (distance == 0 || std::abs(distance) > kFarthest || !MakeRoom(packet.arrivalTime)) {
        Keep(packet, *place);
        return Answer::Waits;
    }
    // Signed: they may have arrived the other way round.
    if (static_cast<int32_t>(packet.arrivalTime - place->arrival) <= kUsefulMs)
        first = std::move(place->packet);
    *place = {};
    known_[packet.source] = packet.arrivalTime;
    return Answer::Welcome;
}

bool tNewcomers::MakeRoom(uint32_t now) {
    if (known_.size() < kMostKnown) return true;
    const auto silence = [&](const auto& known) {
        return static_cast<int32_t>(now - known.second);
    };
    const auto silent = std::ranges::max_element(known_, {}, silence);
    if (silence(*silent) < kSilentMs) return false;
    // Copied first, as erase destroys the element.
    const uint32_t source = silent->first;
    known_.erase(silent);
    forget_(source);
    return true;
}

void tNewcomers::Keep(const RTP_Packet& packet, Place& place) {
    place = {packet.source, packet.arrivalTime, packet.sequence, CopyToPool(pool_, packet)};
}

void tNewcomers::Forget(uint32_t source) {
    if (known_.erase(source) != 0) return;
    const auto place = std::ranges::find(places_, source, &Place::source);
    if (place != places_.end()) *place = {};
}
