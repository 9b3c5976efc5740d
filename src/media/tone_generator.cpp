/*
 * Produces one key as a chain of states: an optional fade of the speech and a gap, then ramp up,
 * steady tone, ramp down and a closing gap. Start prepares the chain for 8000 Hz, Process converts
 * it to the rate asked for and writes piece by piece, and Leave picks the next state when
 * position_ reaches length_. Both are in samples at the present rate, while duration_ stays in
 * 1/8000 s. A key may therefore span many calls of Process, and change its rate between them.
 */
#include "media/tone_generator.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>

#include "base/rate_codes.h"
#include "media/dtmf_events.h"
#include "media/fade.h"

namespace {

struct tKeyTones {
    uint32_t high, low;
};

// Indexed by the event number, 0 to 15.
constexpr std::array<tKeyTones, 16> kKeyTones{{
    {1336, 941},
    {1209, 697},
    {1336, 697},
    {1477, 697},
    {1209, 770},
    {1336, 770},
    {1477, 770},
    {1209, 852},
    {1336, 852},
    {1477, 852},
    {1209, 941},
    {1477, 941},
    {1633, 697},
    {1633, 770},
    {1633, 852},
    {1633, 941},
}};

// In 1/8000 s.
constexpr uint32_t kRamp = 80;
constexpr uint32_t kGap = 320;

int16_t ToInt16(float sample) {
    return static_cast<int16_t>(std::clamp(sample, -1.0f, 1.0f) * 32767.0f);
}

}  // namespace

void tToneGenerator::tOscillator::SetFrequency(uint32_t hz, uint32_t rateX10) {
    // One sample turns by 2 * pi * hz / rate; the 20 makes up for the rate being ten times too
    // large. x and y are untouched, so a new rate causes no jump in phase.
    const double angle = 20.0 * std::numbers::pi * hz / rateX10;
    cosine = static_cast<float>(std::cos(angle));
    sine = static_cast<float>(std::sin(angle));
}

float tToneGenerator::tOscillator::Next() {
    // y needs the old x, so the new one is held back until both are computed.
    const float turned = x * cosine - y * sine;
    y = y * cosine + x * sine;
    return x = turned;
}

float tToneGenerator::tOscillator::NextRamped(float direction) {
    envelope += direction * step;
    return Next() * envelope;
}

void tToneGenerator::tOscillator::Scale(float gain) {
    x *= gain;
    y *= gain;
}

uint32_t tToneGenerator::ToSamples(uint32_t ticks) const {
    // 320 ticks at 48 kHz are 320 * 480000 / 80000 = 1920 samples; the product is formed in 64
    // bits.
    return static_cast<uint32_t>(uint64_t{ticks} * rateX10_ / 80000);
}

bool tToneGenerator::Start(uint32_t event, uint32_t duration, int16_t amplitude, bool fadeFirst) {
    // First of all, so that a refused event also ends the key before it.
    Enter(State::Idle, 0);
    if (event >= kKeyTones.size() && event != kDtmfPause) return false;
    duration_ = duration == 0 ? 0 : std::max(duration, kMinimumDuration);
    event_ = event;
    // The first Process sets the real rate.
    rateCode_ = ZEL_RATE_8000;
    rateX10_ = 80000;
    high_ = low_ = {};
    if (event == kDtmfPause) {
        if (fadeFirst)
            Enter(State::FadeSpeech, kRamp);
        else
            Enter(State::GapAfter, std::max(duration_, kMinimumDuration));
        return true;
    }
    high_.SetFrequency(kKeyTones[event].high, rateX10_);
    low_.SetFrequency(kKeyTones[event].low, rateX10_);
    const float peak = static_cast<float>(amplitude) / 32767.0f;
    // The tones share the peak 5 to 4, so their sum stays within it: for 16000 about 8889 and
    // 7111. At the starting rate kRamp is also the number of samples.
    high_.step = peak * 5 / 9 / kRamp;
    low_.step = peak * 4 / 9 / kRamp;
    Enter(fadeFirst ? State::FadeSpeech : State::RampUp, kRamp);
    return true;
}

// Goes on where it is, in time and in phase.
bool tToneGenerator::SetRate(uint32_t rateCode) {
    if (rateCode == rateCode_) return true;
    const uint32_t rate = GetSampleRateX10(rateCode);
    if (rate == 0) return false;
    // The share already done is kept: from 8 to 16 kHz, 40 of 80 becomes 80 of 160, and the ramps
    // take half the step. The old rate is needed here, so rateX10_ changes last.
    position_ = static_cast<uint32_t>(uint64_t{position_} * rate / rateX10_);
    length_ = static_cast<uint32_t>(uint64_t{length_} * rate / rateX10_);
    const float stretch = static_cast<float>(rateX10_) / static_cast<float>(rate);
    high_.step *= stretch;
    low_.step *= stretch;
    if (event_ != kDtmfPause) {
        high_.SetFrequency(kKeyTones[event_].high, rate);
        low_.SetFrequency(kKeyTones[event_].low, rate);
    }
    rateCode_ = rateCode;
    rateX10_ = rate;
    return true;
}

size_t tToneGenerator::Process(uint32_t rateCode, std::span<int16_t> samples) {
    if (state_ == State::Idle || samples.empty() || !SetRate(rateCode)) return 0;
    size_t written = 0;
    while (written < samples.size() && state_ != State::Idle) {
        // An endless steady tone has a length of 0, which must not be taken for its end.
        const bool held = state_ == State::Steady && IsEndless();
        size_t count = samples.size() - written;
        // Relies on position_ not exceeding length_, as the difference is unsigned. When they are
        // equal nothing is written and Leave is called at once.
        if (!held) count = std::min<size_t>(count, length_ - position_);
        Write(samples.subspan(written, count));
        written += count;
        position_ += static_cast<uint32_t>(count);
        if (!held && position_ >= length_) Leave();
    }
    return written;
}

void tToneGenerator::Write(std::span<int16_t> samples) {
    switch (state_) {
        case State::Idle:
            break;
        case State::FadeSpeech:
            FadeOut(position_, length_, samples);
            break;
        case State::GapBefore:
        case State::GapAfter:
            std::ranges::fill(samples, int16_t{0});
            break;
        case State::RampUp:
            for (int16_t& sample : samples)
                sample = ToInt16(high_.NextRamped(1) + low_.NextRamped(1));
            break;
        case State::Steady:
            for (int16_t& sample : samples) sample = ToInt16(high_.Next() + low_.Next());
            break;
        case State::RampDown:
            for (int16_t& sample : samples)
                sample = ToInt16(high_.NextRamped(-1) + low_.NextRamped(-1));
            break;
    }
}

void tToneGenerator::Enter(State state, uint32_t length) {
    state_ = state;
    position_ = 0;
    length_ = length;
}

void tToneGenerator::Leave() {
    switch (state_) {
        case State::FadeSpeech:
            return Enter(State::GapBefore, ToSamples(kGap));
        case State::GapBefore:
            if (event_ != kDtmfPause) return Enter(State::RampUp, ToSamples(kRamp));
            return Enter(State::GapAfter, ToSamples(std::max(duration_, kMinimumDuration)));
        case State::RampUp:
            // The reached amplitude moves into the vectors, so the steady state needs no envelope.
            // The ramp down can then run for both tones from 1 to 0.
            high_.Scale(high_.envelope);
            low_.Scale(low_.envelope);
            // The duration covers the steady part alone: at 320, the ramps of 80 and the gap of
            // 320 add up to 800, or 100 ms.
            return Enter(State::Steady, ToSamples(duration_));
        case State::Steady:
            Enter(State::RampDown, ToSamples(kRamp));
            high_.envelope = low_.envelope = 1.0f;
            // Uses the length_ that Enter has just set.
            high_.step = low_.step = 1.0f / static_cast<float>(length_);
            return;
        case State::RampDown:
            return Enter(State::GapAfter, ToSamples(kGap));
        case State::GapAfter:
        case State::Idle:
            return Enter(State::Idle, 0);
    }
}

void tToneGenerator::Stop(bool immediate) {
    const bool nothingHeard =
        state_ == State::GapBefore || (state_ == State::RampUp && position_ == 0);
    if (immediate || nothingHeard) return Enter(State::Idle, 0);
    if (state_ != State::RampUp && state_ != State::Steady) return;
    // An endless key becomes finite here. During the ramp up this is enough, because Leave derives
    // the steady length from it.
    if (duration_ == 0 || duration_ > kMinimumDuration) duration_ = kMinimumDuration;
    // After 500 samples at 8 kHz the tone ends where it is; after 100 it goes on to 320. Not going
    // below position_ keeps the subtraction in Process valid.
    if (state_ == State::Steady) length_ = std::max(position_, ToSamples(kMinimumDuration));
}
