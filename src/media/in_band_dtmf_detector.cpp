/*
 * Turns sound into key events and, when asked, mutes the sound in which a key is heard. Process
 * feeds a copy at 8 kHz to the core, whose reports come back through OnToneReport and keep the
 * list of heard keys. The suppressor then works on the caller's own samples at their own rate, and
 * Advance ages the keys last. That order matters: OnToneReport adds the current block to a key
 * that ends, Advance to those still in the list.
 */
#include "media/in_band_dtmf_detector.h"

#include <algorithm>
#include <vector>

#include "base/rate_codes.h"
#include "dsp/rate_converter.h"
#include "media/fade.h"
#include "media/tone_detector_core.h"

namespace {

constexpr size_t kMaxKeys = 16;
constexpr uint32_t kBrokenEnds = 1200;  // 150 ms

// A signal that is faded out and in without a click, also when it changes its mind halfway.
class tSuppressor {
public:
    void Apply(bool suppress, uint32_t rateX10, std::span<int16_t> samples) {
        // The rate comes times ten, so a thousandth of it is 10 ms: 80000 / 1000 = 80 samples at 8
        // kHz.
        Turn(suppress, rateX10 / 1000);
        // Fade cuts off what it has done, so when it ends within the block the rest falls to the
        // state behind it: zeros after fading out, untouched sound after fading in.
        if (state_ == State::FadingOut) Fade(samples, FadeOut, State::Muted);
        if (state_ == State::FadingIn) Fade(samples, FadeIn, State::Passing);
        if (state_ == State::Muted) std::ranges::fill(samples, int16_t{0});
    }

private:
    enum class State { Passing, FadingOut, Muted, FadingIn };

    void Turn(bool suppress, uint32_t tenMs) {
        const State still = suppress ? State::Passing : State::Muted;
        const State opposite = suppress ? State::FadingIn : State::FadingOut;
        if (state_ == still) {
            position_ = 0;
            length_ = tenMs;
        } else if (state_ == opposite) {
            // Turned halfway, the opposite fade starts at the mirrored place: 20 of 80 samples
            // into one is 60 of 80 into the other.
            position_ = length_ - position_;
        } else {
            return;
        }
        state_ = suppress ? State::FadingOut : State::FadingIn;
    }

    // Leaves in `samples` what lies behind the fade.
    template <typename Function>
    void Fade(std::span<int16_t>& samples, Function fade, State then) {
        const size_t count = fade(position_, length_, samples);
        samples = samples.subspan(count);
        position_ += static_cast<uint32_t>(count);
        if (position_ >= length_) state_ = then;
    }

    State state_ = State::Passing;
    uint32_t position_ = 0;
    uint32_t length_ = 0;
};

struct tHeardKey {
    uint32_t event;
    uint32_t duration;
    uint32_t sinceBroken;
    bool broken;
};

}  // namespace

struct tInBandDtmfDetector::State {
    State(Listener function, bool suppressKeys)
        : listener(std::move(function)),
          suppress(suppressKeys),
          core([this](uint32_t event, tToneDetectorCore::Report report) {
              OnToneReport(event, report);
          }) {
        heard.reserve(kMaxKeys);
    }

    void OnToneReport(uint32_t event, tToneDetectorCore::Report report);
    void Begin(uint32_t event);
    void End(std::vector<tHeardKey>::iterator key);
    void Advance();
    std::vector<tHeardKey>::iterator Find(uint32_t event) {
        return std::ranges::find(heard, event, &tHeardKey::event);
    }

    const Listener listener;
    bool suppress;
    tRateConverter to8k;
    std::vector<int16_t> narrow;
    tToneDetectorCore core;
    std::vector<tHeardKey> heard;
    tSuppressor suppressor;
    uint32_t count = 0;  // samples of this call at 8 kHz
    bool reported = false;
};

tInBandDtmfDetector::tInBandDtmfDetector(Listener listener, bool suppress)
    : state_(std::make_unique<State>(std::move(listener), suppress)) {}

tInBandDtmfDetector::~tInBandDtmfDetector() = default;

void tInBandDtmfDetector::SetSuppress(bool suppress) {
    state_->suppress = suppress;
}

void tInBandDtmfDetector::Reset() {
    state_->to8k = {};
    state_->core.Reset();
    state_->heard.clear();
    state_->suppressor = {};
}

void tInBandDtmfDetector::Process(uint32_t rateCode, std::span<int16_t> samples) {
    State& s = *state_;
    if (samples.empty() || !s.to8k.SetRates(rateCode, ZEL_RATE_8000)) return;
    const size_t room = s.to8k.MaxOutput(samples.size());
    if (s.narrow.size() < room) s.narrow.resize(room);
    s.count = static_cast<uint32_t>(s.to8k.Process(samples, s.narrow));
    s.reported = false;
    s.core.Process(std::span(s.narrow).first(s.count));

    // A key whose end was reported in this block has left the list already; `reported` still has
    // the block muted.
    const bool keyHeard = s.reported || !s.heard.empty();
    s.suppressor.Apply(s.suppress && keyHeard, GetSampleRateX10(rateCode), samples);
    s.Advance();
}

void tInBandDtmfDetector::State::OnToneReport(uint32_t event, tToneDetectorCore::Report report) {
    reported = true;
    if (report == tToneDetectorCore::Report::Began) return Begin(event);
    const auto key = Find(event);
    if (key == heard.end()) return;
    if (report == tToneDetectorCore::Report::Broken) {
        key->broken = true;
        return;
    }
    // Advance will not see this key again, so the block is added here: a key begun in the first of
    // three blocks of 160 and ended in the third lasts 480.
    key->duration += count;
    End(key);
}

void tInBandDtmfDetector::State::Begin(uint32_t event) {
    // Backwards, because End erases at i and moves what lies behind it.
    for (size_t i = heard.size(); i-- > 0;)
        if (heard[i].broken && heard[i].event != event) End(heard.begin() + std::ptrdiff_t(i));
    const auto key = Find(event);
    if (key != heard.end()) {
        key->broken = false;  // the same key goes on
        key->sinceBroken = 0;
    } else if (heard.size() < kMaxKeys) {
        heard.push_back({event, 0, 0, false});
        listener(event, 0);
    }
}

void tInBandDtmfDetector::State::End(std::vector<tHeardKey>::iterator key) {
    // Copied first, as erasing makes the iterator invalid. The length is at least 1, since 0 tells
    // the listener of a beginning.
    const tHeardKey ended = *key;
    heard.erase(key);
    listener(ended.event, std::max(ended.duration, 1u));
}

void tInBandDtmfDetector::State::Advance() {
    for (size_t i = heard.size(); i-- > 0;) {
        tHeardKey& key = heard[i];
        key.duration += count;
        if (!key.broken) continue;
        key.sinceBroken += count;
        // The block of the break counts too: with blocks of 160 the key ends in the eighth, at
        // 1280, unless it goes on before. Its length includes this wait.
        if (key.sinceBroken > kBrokenEnds) End(heard.begin() + std::ptrdiff_t(i));
    }
}
