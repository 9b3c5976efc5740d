/*
 * Measures the echo canceller on made-up calls, where the far end's sound, its echo in a modelled
 * room, a near voice and noise are made separately and then added. Since the parts are known, the
 * output can be compared with each to tell how much echo is left, how much of the voice was cut
 * and how far the noise is down. Canceller runs such a call piece by piece and keeps its state
 * between runs, while Reduction and Compare do the measuring. Times are in seconds from the start
 * of a sound, and the first seconds are often left out or judged by themselves, as the canceller
 * is still learning.
 */
#include "audio/solvane/echo_canceller.h"

#include <gtest/gtest.h>

#include "audio/signals.h"
#include "audio/solvane/room.h"

namespace {

struct Canceller {
    // With `alone`, the stages behind the adaptive filter are switched off for this mode, since
    // they would hide how much echo the filter itself leaves.
    explicit Canceller(SlvMode mode = SlvMode::FullDuplex, bool alone = false)
        : canceller(log, mode, kSecond) {
        if (!alone) return;
        tSlvAecParams params = canceller.GetParams(mode);
        params.noiseSuppression = params.nlp = params.comfortNoise = params.residualSuppression =
            false;
        canceller.SetParams(mode, params);
    }

    // The near end is taken by value and processed in place, so the caller keeps the original to
    // compare with. The far end has to be at least as long. A rest of fewer than 32 samples comes
    // back unprocessed.
    Sound Run(const Sound& farEnd, Sound nearEnd) {
        for (size_t i = 0; i + 32 <= nearEnd.size(); i += 32) {
            canceller.Process(std::span<const int16_t, 32>(&farEnd[i], 32),
                              std::span<int16_t, 32>(&nearEnd[i], 32));
            // The log's time follows the samples processed and not the real clock.
            log.Advance(32);
        }
        return nearEnd;
    }

    // The order matters: the log refers to the host and the canceller to the log, so they are
    // built in this order and destroyed in reverse.
    TestHost host;
    tSlvLog log{host, 1};
    tEchoCanceller canceller;
};

// By how much the echo is weaker in the seconds from `from` to `to`.
double Reduction(const Sound& echo, const Sound& out, double from, double to) {
    // An output at a tenth of the echo's amplitude gives 20 dB. Noise or a voice in the output
    // counts as echo left over, so this suits stretches where the far end talks alone.
    return Decibels(Rms(Part(echo, from, to)) / Rms(Part(out, from, to)));
}

// How the near voice comes through: its gain, and its distance from all else that is heard. In dB.
struct Voice {
    double gain;
    double clarity;
};
// Finds the factor by which the voice fits the output best, in the sense of least squares; what
// that doesn't explain is the rest. If the output is half the voice plus something unrelated, the
// factor is about 0.5, a gain of -6 dB. If the rest has a tenth of the amplitude of that half, the
// clarity is 20 dB. The voice must not be silent in this stretch, as its power divides.
Voice Compare(const Sound& voice, const Sound& out, double from, double to) {
    constexpr size_t kDelay = 96;
    const std::span<const int16_t> heard = Part(out, from, to);
    // The output lags 96 samples behind, so the voice is taken from that much earlier. `from`
    // therefore has to lie at least 96 samples after the start.
    const std::span<const int16_t> spoken(Part(voice, from, to).data() - kDelay, heard.size());
    double common = 0;
    double power = 0;
    for (size_t i = 0; i < heard.size(); ++i) {
        common += static_cast<double>(heard[i]) * spoken[i];
        power += static_cast<double>(spoken[i]) * spoken[i];
    }
    const double gain = common / power;
    double rest = 0;
    for (size_t i = 0; i < heard.size(); ++i) rest += std::pow(heard[i] - gain * spoken[i], 2);
    return {Decibels(std::abs(gain)), Decibels(std::abs(gain) * std::sqrt(power / rest))};
}

}  // namespace

TEST(EchoCanceller, LearnsTheRoomAndItsChanges) {
    struct Case {
        bool speech;
        double level;  // of the far end
        double gain;   // of the room
        double newGain;
        double reduction;  // in the second second
        double afterChange;
    };
    // Speech has pauses and leaves parts of the spectrum weak, so less is asked of it than of
    // noise. Equal gains still mean a change, as the second room is another one.
    const Case cases[] = {
        {false, 3000, 0.5, 0.5, 33, 31}, {false, 6000, 0.5, 0.5, 33, 31},
        {false, 3000, 0.2, 0.9, 28, 31}, {true, 3000, 0.5, 0.5, 23, 15},
        {true, 3000, 0.3, 0.7, 22, 15},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(testing::Message()
                     << "speech " << c.speech << ", level " << c.level << ", gain " << c.gain);
        const Sound farEnd = c.speech ? MakeSpeech(6, c.level) : MakeNoise(6, c.level, 1);
        Sound echo = Room(7, c.gain).Echo(farEnd);
        const Sound changed = Room(8, c.newGain).Echo(farEnd);
        // The second echo was made from the whole far end, so at 3 s it takes over with its
        // reverberation already present, as if the room had changed during the call.
        std::copy(changed.begin() + 3 * kSecond, changed.end(), echo.begin() + 3 * kSecond);

        Canceller canceller(SlvMode::FullDuplex, true);
        const Sound out = canceller.Run(farEnd, Sum(echo, MakeNoise(6, 10, 2)));
        EXPECT_GT(Reduction(echo, out, 1, 2), c.reduction);
        EXPECT_GT(Reduction(echo, out, 4, 5), c.afterChange);
        EXPECT_TRUE(canceller.host.Logged("ec state:\tEC Converged"));
        // A change of room has to be learned without being reported as a failure of the filter.
        EXPECT_FALSE(canceller.host.Logged("EC Diverged"));
    }
}

// The filter alone does as well as with one clock, once it knows the drift.
TEST(EchoCanceller, FollowsClocksThatDriftApart) {
    // One sample in 2000 is 500 ppm, which moves the echo by 6 ms over the 12 s.
    for (const size_t samplesPerSlip : {5000, 2000}) {  // 200 and 500 ppm
        const Sound farEnd = MakeSpeech(12, 3000);
        const Sound echo = Room(7).Echo(Drift(farEnd, samplesPerSlip));
        const Sound out = Canceller(SlvMode::FullDuplex, true).Run(farEnd, echo);
        EXPECT_GT(Reduction(echo, out, 6, 12), 24) << samplesPerSlip;
    }
}

TEST(EchoCanceller, BothAreHeardAtOnceWithoutEcho) {
    struct Case {
        double farLevel;
        double nearLevel;
        double noise;
        double gain;
        double clarity;
    };
    // What is asked of the clarity follows how the voice stands against the echo: 16 dB for 2500
    // against a far end of 1000, but 2 dB for 1000 against 4000 in a room with a gain of 0.5.
    const Case cases[] = {{2000, 1500, 30, 0.5, 7},   {2000, 1500, 100, 0.5, 7},
                          {4000, 1000, 30, 0.1, 7},   {4000, 1000, 30, 0.5, 2},
                          {6000, 1500, 30, 0.02, 14}, {1000, 2500, 30, 0.5, 16}};
    for (const Case& c : cases) {
        SCOPED_TRACE(testing::Message()
                     << "far " << c.farLevel << ", near " << c.nearLevel << ", noise " << c.noise);
        // The far end talks until 8, the near end from 3 to 6 and from 8 on.
        const Sound farEnd = Between(MakeSpeech(10, c.farLevel), 0, 8);
        const Sound echo = Room(7, c.gain).Echo(farEnd);
        // While both talk, the near voice is taken from another place in the speech than the far
        // one, so that they aren't alike. After 8 the far end is silent and this no longer
        // matters.
        const Sound voice = Sum(Between(MakeSpeech(10, c.nearLevel, 4.3), 3, 6),
                                Between(MakeSpeech(10, c.nearLevel), 8.2, 10));
        Canceller canceller;
        const Sound out = canceller.Run(farEnd, Sum(Sum(echo, voice), MakeNoise(10, c.noise, 2)));

        // In these seconds the far end talks alone, so what is left is echo and noise.
        for (const double t : {1.0, 2.0, 7.0}) EXPECT_GT(Reduction(echo, out, t, t + 1), 25) << t;
        // Seconds 4 and 5 have both voices; from 8.5 on the near one is alone.
        for (const double t : {4.0, 5.0, 8.5}) {
            const Voice heard = Compare(voice, out, t, t + 1);
            EXPECT_NEAR(heard.gain, 0, 3) << t;
            EXPECT_GT(heard.clarity, c.clarity) << t;
        }
        EXPECT_TRUE(canceller.host.Logged("DT Start"));
    }
}

// 10 dB below the echo, which the filter follows badly since the clocks of both ends drift apart.
TEST(EchoCanceller, AQuietVoiceIsNotCutWhileBothTalk) {
    for (const size_t samplesPerSlip : {20000, 5000}) {  // 50 and 200 ppm
        SCOPED_TRACE(samplesPerSlip);
        const Sound farEnd = MakeSpeech(20, 3000);
        const Sound echo = Room(21).Echo(Drift(farEnd, samplesPerSlip));
        Sound voice(farEnd.size());
        for (double t = 5; t < 20; t += 5) {
            // 10 dB are a factor of 3.16 in amplitude. The voice speaks from 5 to 8, 10 to 13 and
            // 15 to 18.
            voice = Sum(voice, Between(MakeSpeech(20, Rms(echo) / 3.16, 4.3), t, t + 3));
        }
        const Sound out = Canceller().Run(farEnd, Sum(Sum(echo, voice), MakeNoise(20, 20, 2)));

        EXPECT_LT(ShareCut(voice, out, 5, 20), 0.1);
        // In second 9 the far end talks alone. This keeps a canceller from passing by letting
        // everything through.
        EXPECT_LT(Rms(Part(out, 9, 10)), 100);
    }
}

// Neither the near voice nor a noisy room may keep the filter from learning the new echo.
TEST(EchoCanceller, TheRoomMayChangeWhileBothTalk) {
    struct Case {
        double noise;
        double gain;
        double newGain;
        bool bothTalk;
    };
    const Case cases[] = {{50, 0.5, 0.5, false},  {50, 0.5, 0.5, true},   {50, 0.1, 0.5, true},
                          {400, 0.1, 0.5, false}, {400, 0.25, 0.6, true}, {200, 0.9, 0.2, true}};
    for (const Case& c : cases) {
        SCOPED_TRACE(testing::Message() << "noise " << c.noise << ", gain " << c.gain << " to "
                                        << c.newGain << ", both " << c.bothTalk);
        const Sound farEnd = MakeSpeech(9, 2500, 2);
        const Sound before = Between(Room(11, c.gain).Echo(farEnd), 0, 4);
        const Sound after = Between(Room(12, c.newGain).Echo(farEnd), 4, 9);
        // Without double talk the stretch runs from 3 to 3 and is empty, so the voice is silence.
        // Otherwise it spans the change of room at 4.
        const Sound voice = Between(MakeSpeech(9, 1200, 6), 3, c.bothTalk ? 6 : 3);
        Canceller canceller;
        const Sound echo = Sum(before, after);
        const Sound out = canceller.Run(farEnd, Sum(Sum(echo, voice), MakeNoise(9, c.noise, 3)));
        // Here the echo takes the place of the voice, so the gain tells how much of it is still in
        // the output, largely without regard to voice and noise. Right after the change, while
        // both talk, it is enough that the echo isn't made much louder; from 7 on it has to be 30
        // dB down in every case.
        EXPECT_LT(Compare(echo, out, 4, 5).gain, c.bothTalk ? 3 : -10);
        EXPECT_LT(Compare(echo, out, 7, 9).gain, -30);
    }
}

// Where the room goes on for longer than the filter, and where the loudspeaker plays later than it
// says or distorts, what the filter leaves isn't taken for a near voice.
TEST(EchoCanceller, NoEchoIsHeardInRealRooms) {
    struct Case {
        const char* name;
        double rt60;
        double late;         // dB
        double delay;        // seconds
        double distortion;   // the speaker's limit, in times the usual level; 0: none
        double audible = 2;  // seconds, at most
    };
    const Case cases[] = {{"echoes", 0.8, 2, 0, 0},
                          {"echoes for long", 1.2, 2, 0, 0, 4},
                          {"late", 0.3, -5, 0.2, 0},
                          {"distorts", 0.3, -5, 0, 2.5}};
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        const Sound farEnd = MakeSpeech(15, 3000);
        Sound played = farEnd;
        for (int16_t& sample : played) {
            const double limit = c.distortion * 3000;
            // With a limit of 7500, a sample of 3000 becomes about 2850 and one of 15000 about
            // 7230, so loud sounds are bent far more. The canceller is given the undistorted far
            // end, and a linear filter can't follow the difference.
            if (limit > 0) sample = static_cast<int16_t>(limit * std::tanh(sample / limit));
        }
        Sound echo = Room::Reverberant(7, c.rt60, c.late).Echo(played);
        // The echo is moved back by silence put in front, then cut to the length of the far end.
        echo.insert(echo.begin(), static_cast<size_t>(c.delay * kSecond), 0);
        echo.resize(farEnd.size());
        const Sound voice = Between(MakeSpeech(15, 1500, 4.3), 10, 13);
        const Sound out = Canceller().Run(farEnd, Sum(Sum(echo, voice), MakeNoise(15, 20, 2)));
        // Up to 10 there is no near voice, so what is audible is echo; after that the same
        // canceller has to let the voice pass.
        EXPECT_LT(AudibleSeconds(echo, out, 0, 10), c.audible);
        EXPECT_LT(ShareCut(voice, out, 10, 13), 0.1);
    }
}

// Before the filter has learned anything, and while the far end's sounds are still new to it.
TEST(EchoCanceller, TheFirstWordsHaveNoEcho) {
    for (const double gain : {0.05, 0.5, 1.2}) {
        for (const double start : {0.0, 2.5, 5.0, 7.5}) {
            SCOPED_TRACE(testing::Message() << "gain " << gain << ", start " << start);
            // `start` chooses another piece of speech, so that the result doesn't hang on which
            // sounds come first. Each run has a new canceller, which knows nothing of the room.
            const Sound farEnd = MakeSpeech(2, 3000, start);
            const Sound echo = Room::Reverberant(7, 0.3, -5, gain).Echo(farEnd);
            const Sound out = Canceller().Run(farEnd, Sum(echo, MakeNoise(2, 20, 2)));
            EXPECT_EQ(AudibleSeconds(echo, out, 0, 2), 0);
        }
    }
}

// Televisions and wireless speakers come and go during a call, and some play before their time.
TEST(EchoCanceller, FollowsTheSpeakersDelay) {
    const Sound farEnd = MakeSpeech(12, 3000);
    const Sound echo = Room(7).Echo(farEnd);
    // One echo comes a quarter of a second later. The other loses its first 20 ms and so can come
    // before the far end's sound that caused it.
    Sound late(kSecond / 4);
    late.insert(late.end(), echo.begin(), echo.end());
    Sound early(echo.begin() + kSecond / 50, echo.end());
    for (Sound* other : {&late, &early}) {
        other->resize(echo.size());
        // The delay changes at 4 and goes back at 8, so the way back is tested as well.
        const Sound heard =
            Sum(Sum(Between(echo, 0, 4), Between(*other, 4, 8)), Between(echo, 8, 12));
        Canceller canceller;
        const Sound out = canceller.Run(farEnd, Sum(heard, MakeNoise(12, 20, 2)));
        // Each stretch is judged in its last second, after three seconds to find the new delay.
        for (const double t : {3.0, 7.0, 11.0}) {
            EXPECT_GT(Reduction(heard, out, t, t + 1), 30) << t << (other == &late ? "" : " early");
        }
        // The same canceller goes on, with all it has learned from the echo. The far end is now
        // silent, and a headset's voice has to pass in spite of that past.
        canceller.canceller.SetMode(SlvMode::Headset);
        const Sound voice = MakeSpeech(3, 3000);
        const Sound sent = canceller.Run(Sound(voice.size()), voice);
        EXPECT_GT(Compare(voice, sent, 1, 3).clarity, 6) << "a headset's voice isn't held back";
    }
}

// A sound device that stumbles loses some of what it plays or records, and the echo comes at
// another time from then on.
TEST(EchoCanceller, FollowsADeviceThatLosesAMoment) {
    const Sound farEnd = MakeSpeech(9, 3000);
    // 12.5 ms of silence in front give the echo room to come earlier when samples are lost.
    Sound echo(kSecond / 80);
    for (const int16_t sample : Room(7).Echo(farEnd)) echo.push_back(sample);
    for (const size_t lost : {21, 85}) {
        Sound heard(echo.begin(), echo.begin() + 4 * kSecond);
        // The samples missing at this place let the rest of the echo come 21 or 85 samples
        // earlier.
        heard.insert(heard.end(), echo.begin() + 4 * kSecond + lost, echo.end());
        heard.resize(farEnd.size());
        const Sound out = Canceller().Run(farEnd, Sum(heard, MakeNoise(9, 20, 2)));
        // This begins 0.3 s after the loss, so the canceller can't take its time to learn the room
        // anew.
        EXPECT_GT(Reduction(heard, out, 4.3, 5), 30) << lost;
        EXPECT_GT(Reduction(heard, out, 5, 6), 30) << lost;
    }
}

// Whether there is no echo, as with a headset, a long one or a late one: before that is known,
// nobody may be cut for seconds.
TEST(EchoCanceller, BothAreHeardFromTheStart) {
    struct Case {
        const char* name;
        double gain;
        double rt60;
        double late;   // dB
        double delay;  // seconds
        double noise = 20;
    };
    // A gain of 0 means there is no echo at all. The second case has no noise either, so the
    // microphone carries nothing but the voice.
    const Case cases[] = {{"headset", 0, 0.3, 0, 0},
                          {"headset in silence", 0, 0.3, 0, 0, 0},
                          {"echoes", 0.5, 0.8, 2, 0},
                          {"late", 0.5, 0.3, -5, 0.25}};
    for (const Case& c : cases) {
        for (const double start : {0.0, 2.5, 5.0}) {
            SCOPED_TRACE(testing::Message() << c.name << ", start " << start);
            const Sound farEnd = MakeSpeech(8, 3000, start);
            Sound echo = Room::Reverberant(7, c.rt60, c.late, c.gain).Echo(farEnd);
            echo.insert(echo.begin(), static_cast<size_t>(c.delay * kSecond), 0);
            echo.resize(farEnd.size());
            // The near voice talks along with the far end from the first moment, so there is no
            // quiet stretch to learn from.
            const Sound voice = MakeSpeech(8, 1500, start + 4.3);
            const Sound out =
                Canceller().Run(farEnd, Sum(Sum(echo, voice), MakeNoise(8, c.noise, 2)));
            // A little more may be lost at the start than later on; the two stretches overlap from
            // 3 to 5.
            EXPECT_LT(ShareCut(voice, out, 0, 5), 0.12);
            EXPECT_LT(ShareCut(voice, out, 3, 8), 0.07);
        }
    }
}

// Who leans back, or talks without a pause, isn't taken for noise.
TEST(EchoCanceller, AVoiceThatBecomesQuietIsStillHeard) {
    for (const double start : {0.0, 5.0}) {
        const Sound farEnd = MakeSpeech(14, 3000, start);
        const Sound echo = Room::Reverberant(7, 0.3, -5).Echo(farEnd);
        // From 2500 to 500 is a factor of 5, or 14 dB, at once and without a pause.
        const Sound voice = Sum(Between(MakeSpeech(14, 2500, start + 4.3), 0, 7),
                                Between(MakeSpeech(14, 500, start + 4.3), 7, 14));
        const Sound out = Canceller().Run(farEnd, Sum(Sum(echo, voice), MakeNoise(14, 20, 2)));
        EXPECT_LT(ShareCut(Between(voice, 7, 14), out, 7, 14), 0.15) << start;
    }
}

// What is learned from the near voice alone is no echo, nor a speaker that plays early.
TEST(EchoCanceller, WithAHeadsetNothingIsTakenForAnEcho) {
    const Sound speech = MakeSpeech(8, 6000, 1);
    Canceller canceller(SlvMode::HalfDuplexFd);
    // The far end talks before 3 and after 6, the near end between them, and no echo is ever
    // added.
    const Sound out = canceller.Run(Sum(Between(speech, 0, 3), Between(speech, 6, 8)),
                                    Between(MakeSpeech(8, 3000), 3, 6));
    // The microphone is silent here while the far end talks. What is heard comes from the
    // canceller itself, such as an echo it subtracts though there is none.
    EXPECT_LT(Rms(Part(out, 6.1, 7.5)), 30);

    for (const double bothTalk : {0.1, 0.2, 0.4}) {
        // The far end begins shortly before the near voice pauses at 2: with 0.4 both talk from
        // 1.6 on. That short overlap must not pass for an echo and cost the voice its return at 5.
        const Sound farEnd = Between(MakeSpeech(7, 3000, 8.5), 2 - bothTalk, 5);
        const Sound near = MakeSpeech(7, 1500, 10.8);
        const Sound voice = Sum(Between(near, 0, 2), Between(near, 5, 7));
        const Sound sent = Canceller().Run(farEnd, Sum(voice, MakeNoise(7, 20, 2)));
        EXPECT_LT(ShareCut(voice, sent, 5, 7), 0.1) << "later after " << bothTalk;
    }
}

TEST(EchoCanceller, SilenceSoundsLikeTheRoom) {
    for (const double noise : {30.0, 100.0, 250.0}) {
        SCOPED_TRACE(noise);
        const Sound farEnd = Between(MakeSpeech(9, 2000), 0, 4);
        const Sound echo = Room(7).Echo(farEnd);
        Canceller canceller;
        const Sound out = canceller.Run(farEnd, Sum(echo, MakeNoise(9, noise, 2)));
        // By now nobody has talked for three seconds. The noise has to be clearly lower, yet not
        // gone, as full silence would sound like a broken line.
        const double quiet = Decibels(Rms(Part(out, 7, 9)) / noise);
        EXPECT_LT(quiet, -10);
        EXPECT_GT(quiet, -24);
        // The noise goes on below the far voice.
        EXPECT_NEAR(Decibels(Rms(Part(out, 2, 4)) / noise), quiet, 10);
    }
}

TEST(EchoCanceller, NoiseIsDownWithinTwoSecondsAndAVoiceStays) {
    for (const double level : {50.0, 200.0, 1000.0}) {
        // The list with both sounds lives until the loop ends, so the reference stays valid.
        for (const Sound& noise : {MakeNoise(4, level, 3), MakeFan(4, level, 3)}) {
            const Sound out = Canceller().Run(Sound(noise.size()), noise);
            EXPECT_GT(Reduction(noise, out, 2, 4), 10) << level;
        }
    }
    for (const double level : {100.0, 400.0, 1500.0}) {
        const Sound voice = MakeSpeech(10, level);
        const Sound out = Canceller().Run(Sound(voice.size()), voice);
        // With no echo and no noise there is nothing to remove, so even the quietest of these
        // voices may lose less than 2 dB, from the first seconds on.
        EXPECT_LT(Reduction(voice, out, 0, 2), 2) << level;
        EXPECT_LT(Reduction(voice, out, 2, 10), 2) << level;
    }
}

TEST(EchoCanceller, NoiseIsDownInThePausesOfAVoice) {
    const Sound farEnd = Between(MakeSpeech(12, 3000), 0, 3);
    const Sound echo = Room(7).Echo(farEnd);
    const Sound speech = MakeSpeech(12, 1500, 4.3);
    // The voice speaks from 4 to 6 and from 8 to 10. The pauses are measured from 0.3 s after its
    // end, which leaves the canceller that long to bring the noise down again.
    const Sound voice = Sum(Between(speech, 4, 6), Between(speech, 8, 10));
    for (const double level : {50.0, 200.0, 500.0}) {
        for (const Sound& noise : {MakeNoise(12, level, 3), MakeFan(12, level, 3)}) {
            const Sound out = Canceller().Run(farEnd, Sum(Sum(echo, voice), noise));
            EXPECT_GT(Reduction(noise, out, 6.3, 8), 13) << level;
            EXPECT_GT(Reduction(noise, out, 10.3, 12), 13) << level;
        }
    }
}

// A fan that starts during the call.
TEST(EchoCanceller, NewNoiseIsLearnt) {
    // The fan is 35 times as strong as the noise before it, about 31 dB, so the estimate made
    // until 3 no longer fits. It has three seconds to adapt before it is measured.
    const Sound noise = Sum(MakeNoise(8, 20, 2), Between(MakeFan(8, 700, 3), 3, 8));
    const Sound out = Canceller().Run(Sound(noise.size()), noise);
    EXPECT_GT(Reduction(noise, out, 6, 8), 10);
}

TEST(EchoCanceller, ModesDifferInWhatTheyLetThrough) {
    const Sound farEnd = MakeSpeech(4, 2000);
    const Sound echo = Room(7).Echo(farEnd);
    for (const SlvMode mode : {SlvMode::FullDuplex, SlvMode::HalfDuplexFd, SlvMode::HalfDuplexTd,
                               SlvMode::SpeakerMute, SlvMode::CustomDevice}) {
        // There is no near voice and no noise, so the whole microphone signal is echo.
        EXPECT_GT(Reduction(echo, Canceller(mode).Run(farEnd, echo), 2, 4), 35)
            << static_cast<int>(mode);
    }
    // A headset isn't expected to have an echo, so this mode leaves it about as loud as it came.
    // The transparent mode gives back the very same samples, without even a delay.
    EXPECT_NEAR(Reduction(echo, Canceller(SlvMode::Headset).Run(farEnd, echo), 2, 4), 0, 3);
    EXPECT_EQ(Canceller(SlvMode::HeadsetTransparent).Run(farEnd, echo), echo);
}

TEST(EchoCanceller, ALongerEchoPathIsTakenUpWhileRunning) {
    const Sound farEnd = MakeNoise(4, 3000, 1);
    const Sound echo = Room(7).Echo(farEnd);
    Canceller canceller(SlvMode::FullDuplex, true);
    // The first run lets the filter learn with the shorter path; its output isn't needed.
    canceller.Run(farEnd, echo);
    tSlvAecParams params = canceller.canceller.GetParams(SlvMode::FullDuplex);
    params.echoPath = 64;
    canceller.canceller.SetParams(SlvMode::FullDuplex, params);
    // The new length makes the filter start over, so it no longer counts as converged and has to
    // learn the room again in the second run.
    EXPECT_FALSE(canceller.canceller.GetStatus().converged);
    EXPECT_GT(Reduction(echo, canceller.Run(farEnd, echo), 2, 4), 30);
}

TEST(PostFilter, ShiftsATone) {
    Sound tone(2 * kSecond);
    for (size_t i = 0; i < tone.size(); ++i) {
        tone[i] = static_cast<int16_t>(
            std::lround(8000 * std::sin(2 * M_PI * 1000 * static_cast<double>(i) / kSecond)));
    }
    tPostFilter filter;
    // The pieces are filtered in place and the filter carries its state from one to the next; a
    // break between them would spread the tone over other frequencies.
    for (size_t i = 0; i < tone.size(); i += 32) filter.Process(std::span(tone).subspan(i, 32));
    const Sound steady(tone.begin() + kSecond, tone.end());
    // The tone has moved down by 5 Hz. Over a full second 995 and 1000 Hz differ by five whole
    // periods, so the two measurements don't disturb each other. The first second is left out
    // while the filter settles.
    EXPECT_NEAR(ToneLevel(steady, 995, kSecond), 8000, 300);
    EXPECT_LT(ToneLevel(steady, 1000, kSecond), 200);
}
