#pragma once

#include <array>
#include <span>

#include "audio/solvane/fixed_point.h"
#include "audio/solvane/noise_suppressor.h"

// Tells a near voice beside the far one: it stands out from what the echo filter usually leaves in
// single frequency bins, long before the microphone as a whole becomes louder.
class tNearVoice {
public:
    static constexpr size_t kBins = 65;

    // One block's spectra, in 16.16. `learn`: what is left is echo, not a voice. `misfit`:
    // the share of the echo that the filter gets wrong at present, as after a change of room.
    // `reverberation`, `newEchoes`: powers that no filter explains.
    void Process(std::span<const slv::Complex32, kBins> errors,
                 std::span<const slv::Complex32, kBins> echoes,
                 std::span<const float, kBins> reverberation,
                 std::span<const float, kBins> newEchoes, const tNoiseSuppressor& noise, bool learn,
                 float misfit);

    // How much of each bin isn't echo. All of it after a voice was clear, which mustn't suffer.
    std::span<const float, kBins> GetShares() const { return shares_; }

    bool IsHeard() const;
    bool IsClear() const;  // beyond doubt: he will go on after a short pause

private:
    // Powers.
    struct tBin {
        float error = 0;
        float floor = 1e9f;    // the lowest error of late
        float noise = 0;       // known, or so new that only the floor shows it
        float echo = 0;        // lasts a little, as the room does
        float usualError = 0;  // these two over a longer time, without the noise
        float usualEcho = 0;

        void Follow(float newError, float newEcho, float newNoise);
        void Learn(bool fast);
        float GetExpectedEcho(float distortion, float misfit) const;
    };

    // Of a small speaker at full volume, or a microphone that clips: fills bins where the echo
    // filter expects nothing. What is left of the echo is then the louder the louder the echo is,
    // which a voice isn't.
    class tDistortion {
    public:
        void Learn(float echo, float error);
        float GetExpected(float echo) const;  // in each bin

    private:
        float usualEcho_ = 0;
        float usualError_ = 0;
        float variance_ = 0;  // of the echo
        float common_ = 0;    // with the error's
    };

    std::array<tBin, kBins> bins_{};
    std::array<float, kBins> shares_{};
    float likelihood_ = 0;
    float highest_ = 0;  // likelihood of late
    tDistortion distortion_;
};
