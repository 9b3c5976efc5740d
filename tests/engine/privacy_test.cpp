// Who hears whom, and what recordings hold, through the public interface.
#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>

#include "engine/client_kit.h"
#include "engine/l16_codec.h"
#include "engine/wire.h"

namespace {

constexpr double kOwnVoice = 1000;  // Hz

class Privacy : public testing::Test {
protected:
    void SetUp() override { ASSERT_EQ(ZelInit(), 0u); }
    void TearDown() override { EXPECT_EQ(ZelExit(), 0u); }

    const VirtualSound sound_{Tone(kOwnVoice, 16000, 20)};
};

// What a recorder hears, at 16 kHz.
class Recording {
public:
    Recording(uint32_t target, uint32_t targetId, bool mic) {
        tZelRecorder recorder{};
        recorder.mask =
            ZEL_RECORDER_TARGET | ZEL_RECORDER_MIC | ZEL_RECORDER_SINK | ZEL_RECORDER_CALLBACKS;
        recorder.target = target;
        recorder.target_id = targetId;
        recorder.mic = mic;
        recorder.sink = ZEL_STREAM_CALLBACK;
        recorder.context = this;
        recorder.write = &Recording::Write;
        EXPECT_EQ(ZelStreamRecorderStartEx(&id_, &recorder), 0u);
    }
    ~Recording() { ZelStreamRecorderStop(id_); }
    Recording(const Recording&) = delete;
    Recording& operator=(const Recording&) = delete;

    void Restart() {
        const std::lock_guard guard(mutex_);
        samples_.clear();
    }
    // 100 ms, after what was still on its way at the restart.
    std::vector<int16_t> Take() {
        constexpr size_t kOnItsWay = 4800, kAll = kOnItsWay + 1600;
        const auto isThere = [&] {
            const std::lock_guard guard(mutex_);
            return samples_.size() >= kAll;
        };
        EXPECT_TRUE(WaitFor(isThere)) << "time goes on";
        const std::lock_guard guard(mutex_);
        samples_.resize(kAll);
        return {samples_.begin() + kOnItsWay, samples_.end()};
    }

private:
    static uint32_t Write(void* context, const void* data, uint32_t bytes) {
        auto& self = *static_cast<Recording*>(context);
        const auto* const samples = static_cast<const int16_t*>(data);
        const std::lock_guard guard(self.mutex_);
        self.samples_.insert(self.samples_.end(), samples, samples + bytes / 2);
        return bytes;
    }

    uint32_t id_ = 0;
    std::mutex mutex_;
    std::vector<int16_t> samples_;
};

void SetGroup(uint32_t channel, uint32_t group, bool hook) {
    tZelChannelAudio params{};
    params.mask = ZEL_CHANNEL_HOOK | ZEL_CHANNEL_MIX_GROUP;
    params.hook = hook;
    params.mix_group = group;
    EXPECT_EQ(ZelaudioSetChannelAudioParams(channel, &params), 0u);
}
void TakeMicrophoneAway(uint32_t channel, bool away) {
    tZelChannelAudio params{};
    params.mask = ZEL_CHANNEL_MIC_MUTE;
    params.mic_mute = away;
    EXPECT_EQ(ZelaudioSetChannelAudioParams(channel, &params), 0u);
}

}  // namespace

// Three callers, each with a tone of their own. The channels that they call are one conference.
TEST_F(Privacy, AConferenceConnectsItsMembersUntilItIsSplit) {
    constexpr double kTones[] = {400, 700, 1600};
    struct Party {
        WireEnd caller, member;
    } parties[3];
    std::vector<std::unique_ptr<Recording>> heard;
    for (int i = 0; i < 3; ++i) {
        Party& party = parties[i];
        party.caller.Connect(party.member);
        SetGroup(party.member.channel, 5, true);
        for (WireEnd* end : {&party.caller, &party.member}) {
            ASSERT_EQ(ZelaudioRegisterCodec(end->channel, &l16::kCodec, nullptr), 0u);
            tZelAudioEncoder encoder{};
            encoder.mask = ZEL_ENCODER_CODEC | ZEL_ENCODER_PAYLOAD_TYPE;
            encoder.codec = "L16";
            encoder.payload_type = 96;
            ASSERT_EQ(ZelaudioSetEncoderParams(end->channel, &encoder), 0u);
            ASSERT_EQ(end->Start(), 0u);
        }
        const std::string tone = sound_.Folder() / ("tone" + std::to_string(i));
        WriteWave(tone, Tone(kTones[i], 16000, 1, 4000), 16000);
        tZelPlayer player{};
        player.mask = ZEL_PLAYER_TARGET | ZEL_PLAYER_MUTE_MIC | ZEL_PLAYER_SOURCE |
                      ZEL_PLAYER_FILE | ZEL_PLAYER_LOOP;
        player.target = ZEL_TARGET_CHANNEL;
        player.target_id = party.caller.channel;
        player.mute_mic = 1;
        player.source = ZEL_STREAM_WAVE_FILE;
        player.file_name = tone.c_str();
        player.loop = 1;
        uint32_t id = 0;
        ASSERT_EQ(ZelStreamPlayerStartEx(&id, &player), 0u);
    }
    for (Party& party : parties)
        heard.push_back(std::make_unique<Recording>(ZEL_TARGET_CHANNEL, party.caller.channel, 0));

    // Everybody hears just the others. A busy machine may need another moment.
    const auto areConnected = [&] {
        for (auto& recording : heard) recording->Restart();
        bool right = true;
        for (int i = 0; i < 3; ++i) {
            const auto sound = heard[i]->Take();
            for (int other = 0; other < 3; ++other) {
                const double level = ToneLevel(sound, kTones[other], 16000);
                right = right && (other == i ? level < 50 : level > 500);
            }
        }
        return right || !kKeepsUp;  // tones with holes spread over the others' frequencies
    };
    const auto areSilent = [&] {
        for (auto& recording : heard) recording->Restart();
        double loudest = 0;
        for (auto& recording : heard) {
            const auto sound = recording->Take();
            for (const double hz : kTones) loudest = std::max(loudest, ToneLevel(sound, hz, 16000));
        }
        return loudest < 50;
    };
    EXPECT_TRUE(WaitFor(areConnected));
    for (Party& party : parties) SetGroup(party.member.channel, 0, true);
    EXPECT_TRUE(WaitFor(areSilent, 100));  // some ten tries
    tZelChannelAudio params{};
    params.mask = ZEL_CHANNEL_HOOK | ZEL_CHANNEL_MIX_GROUP;
    ASSERT_EQ(ZelaudioGetChannelAudioParams(parties[0].member.channel, &params), 0u);
    EXPECT_TRUE(params.hook && params.mix_group == 0);
    // A hook without a group connects, too.
    for (Party& party : parties) {
        ASSERT_EQ(ZelaudioSetChannelHook(party.member.channel, 0), 0u);
        ASSERT_EQ(ZelaudioSetChannelHook(party.member.channel, 1), 0u);
    }
    EXPECT_TRUE(WaitFor(areConnected));
}

TEST_F(Privacy, ARecordingHoldsOnlyWhatItsCallMayHear) {
    WireEnd first, second;
    SetGroup(first.channel, 5, false);
    ASSERT_EQ(first.Start(), 0u);
    ASSERT_EQ(second.Start(), 0u);
    Recording call(ZEL_TARGET_CHANNEL, first.channel, true);
    Recording group(ZEL_TARGET_GROUP, 5, true);
    Recording own(ZEL_TARGET_OWN, 0, true);
    const auto expect = [&](bool heard, const char* when) {
        for (Recording* recording : {&call, &group, &own}) recording->Restart();
        for (Recording* recording : {&call, &group, &own}) {
            const double level = ToneLevel(recording->Take(), kOwnVoice, 16000);
            if (!heard && recording != &own) {
                EXPECT_EQ(level, 0) << when;
            } else if (kKeepsUp) {
                EXPECT_GT(level, 500) << when;
            }
        }
    };
    expect(true, "while he listens");
    ZelaudioSetHold(first.channel, 1);
    expect(false, "on hold");
    ZelaudioSetHold(first.channel, 0);
    ZelaudioSetMute(first.channel, 1);
    expect(false, "muted");
    ZelaudioSetMute(first.channel, 0);
    TakeMicrophoneAway(first.channel, true);
    expect(false, "with music in place of the microphone");
    TakeMicrophoneAway(first.channel, false);
    expect(true, "when he listens again");
    ZelaudioStopChannel(first.channel);
    expect(false, "when he has hung up");

    ASSERT_EQ(ZelaudioSetMicMute(1), 0u);
    for (Recording* recording : {&call, &own}) {
        const auto isSilent = [&] {
            recording->Restart();
            return ToneLevel(recording->Take(), kOwnVoice, 16000) == 0;
        };
        // A busy machine has more on its way.
        EXPECT_TRUE(WaitFor(isSilent, 100)) << "in step with the others";
    }

    // Recorders keep the microphone open after the last call, and the client's hooks hear it.
    ASSERT_EQ(ZelaudioSetMicMute(0), 0u);
    ZelaudioStopChannel(second.channel);
    std::atomic<int> heard{0};
    const auto hear = [](const tAudioHookBlock* block) {
        ++*static_cast<std::atomic<int>*>(block->context);
    };
    ASSERT_EQ(ZelaudioAudioDataHook_Register(0, ZEL_HOOK_CAPTURED, hear, &heard, 0), 0u);
    EXPECT_TRUE(WaitFor([&] { return heard > 0; }));
    ASSERT_EQ(ZelaudioSetMicMute(1), 0u);
    heard = 0;
    Sleep(100);
    EXPECT_EQ(heard, 0);
    ZelaudioAudioDataHook_Unregister(0, ZEL_HOOK_CAPTURED, hear, &heard);
}

TEST_F(Privacy, AMutedMicrophoneStaysMutedWhateverElsePlays) {
    ASSERT_EQ(ZelaudioSetMicMute(1), 0u);
    const std::string tone = sound_.Folder() / "tone.wav";
    WriteWave(tone, Tone(400, 16000, 1), 16000);
    tZelPlayer player{};
    player.mask = ZEL_PLAYER_SOURCE | ZEL_PLAYER_FILE | ZEL_PLAYER_LOOP;
    player.source = ZEL_STREAM_WAVE_FILE;
    player.file_name = tone.c_str();
    player.loop = 1;
    uint32_t id = 0;
    ASSERT_EQ(ZelStreamPlayerStartEx(&id, &player), 0u);
    EXPECT_TRUE(WaitFor([&] { return ToneLevel(sound_.LastSecond(), 400, 48000) > 100; }));
    uint8_t muted = 0;
    EXPECT_EQ(ZelaudioGetMicMute(&muted), 0u);
    EXPECT_EQ(muted, 1);
    WireEnd end;
    ASSERT_EQ(end.Start(), 0u);
    Sleep(200);
    EXPECT_EQ(ZelaudioGetMicMute(&muted), 0u);
    EXPECT_EQ(muted, 1);
    uint16_t level = 0;
    EXPECT_EQ(ZelaudioGetMicLevel(&level), 0u);
    EXPECT_EQ(level, 0);
    EXPECT_TRUE(end.TakeSent().empty());
    ASSERT_EQ(ZelStreamPlayerStop(id), 0u);
    ASSERT_EQ(ZelaudioSetMicMute(0), 0u);
    EXPECT_TRUE(WaitFor([&] { return ZelaudioGetMicLevel(&level) == 0 && level > 1000; }));
}
