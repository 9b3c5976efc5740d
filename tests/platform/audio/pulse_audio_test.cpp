/*
 * Runs the PulseAudio backend against real sound servers, once with each name given at the end.
 * The tests act through the backend as a client and through server->Control as the user, then
 * compare what the two sides see. The server answers in its own time, so most checks poll with
 * Soon; a check without it demands that the effect is there at once. Only the PulseVolume test
 * needs no server.
 */
#include "platform/audio/pulse_audio.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <optional>
#include <thread>

#include "platform/audio/pulse_support.h"
#include "support/sound_server.h"

namespace {

// Tries up to 2500 times with 4 ms between, so it gives up after 10 seconds or somewhat more. The
// condition may run many times and has to bear being repeated.
template <class Condition>
bool Soon(Condition condition) {
    for (int i = 0; i < 2500; ++i) {
        if (condition()) return true;
        std::this_thread::sleep_for(std::chrono::milliseconds(4));
    }
    return false;
}

struct Events : AudioEvents {
    void DeviceListChanged() override { ++lists; }
    void DefaultDeviceChanged() override { ++defaults; }
    void VolumeChanged(const VolumeTarget& target) override {
        // An empty captureId means the volume of the client's own playback, anything else that of
        // a recording device.
        ++(target.captureId.empty() ? session : inputs);
    }
    // Atomic, because the callbacks arrive on another thread while the test sleeps in Soon.
    std::atomic<int> lists{0}, defaults{0}, session{0}, inputs{0};
};

// On each sound server.
struct Pulse : testing::TestWithParam<const char*> {
    void SetUp() override {
        // The server stays empty after a skip; gtest then doesn't run the test body, which uses it
        // unchecked.
        if (!SoundServer::IsWanted()) GTEST_SKIP() << "set PULSE_SERVER";
        server.emplace(GetParam());
    }
    static std::vector<std::string> Names(AudioBackend& audio, Dir direction) {
        std::vector<std::string> names;
        for (const AudioDevice& device : audio.Devices(direction)) names.push_back(device.name);
        return names;
    }
    // Newer servers say only while somebody records what a device's volume and mute were set to.
    static std::unique_ptr<PcmStream> Record(AudioBackend& audio, const char* device) {
        // The caller must hold on to the returned stream for as long as it wants to hear of
        // changes.
        auto microphone = audio.Open(Dir::Capture, device, 48000);
        EXPECT_TRUE(microphone && microphone->Start());
        return microphone;
    }
    std::optional<SoundServer> server;
};

TEST(PulseVolume, EachLevelSurvivesTheServersScale) {
    // The raw value that counts as 65535 is normal volume or, if the user has amplified, the
    // higher value that was taken. Stretching 65535 steps over PA_VOLUME_MAX needs more than 32
    // bits on the way.
    for (const pa_volume_t full : {PA_VOLUME_NORM, PA_VOLUME_NORM * 3 / 2, PA_VOLUME_MAX}) {
        PulseVolume level;
        level.Take(full);
        for (uint32_t volume = 0; volume <= 65535; ++volume) {
            level.Set(uint16_t(volume));
            ASSERT_EQ(level.Get(), volume);
        }
        EXPECT_EQ(level.Raw(), full);
        level.Take(PA_VOLUME_NORM / 2);
        // A value below normal volume brings the normal scale back: 32768 of 65536 is one half.
        // Had the scale stayed at one and a half times normal, this would give 21845.
        EXPECT_EQ(level.Get(), 32768);
    }
}

TEST_P(Pulse, ListsDevicesAndFollowsThem) {
    PulseAudio audio;
    Events events;
    audio.Subscribe(events);
    EXPECT_EQ(Names(audio, Dir::Capture),
              (std::vector<std::string>{"CI Microphone", "CI Loopback"}));
    EXPECT_EQ(Names(audio, Dir::Render),
              (std::vector<std::string>{"CI Speaker", "CI Headset", "CI Feed"}));
    EXPECT_EQ(audio.DefaultId(Dir::Capture), "ci_mic");

    const std::string module = server->Control(
        R"(load-module module-null-sink sink_name=twin "sink_properties='device.description=\"CI Speaker\" )"
        R"(device.bus=usb device.vendor.id=046d device.product.id=0a44'")");
    EXPECT_TRUE(Soon([&] { return audio.Devices(Dir::Render).size() == 4; }));
    // The second device with the same description gets a number, so that names stay distinct.
    EXPECT_EQ(audio.Devices(Dir::Render).back().name, "CI Speaker (2)");
    EXPECT_EQ(audio.Devices(Dir::Render).back().path, "\\\\?\\usb#vid_046d&pid_0a44#twin");
    // Exactly one event for one new device, although the server may announce more than one change.
    EXPECT_EQ(events.lists, 1);

    EXPECT_EQ(events.defaults, 0);
    server->Control("set-default-sink ci_spk2");
    EXPECT_TRUE(Soon([&] { return events.defaults == 1; })) << server->Control("get-default-sink");
    EXPECT_EQ(audio.DefaultId(Dir::Render), "ci_spk2");
    server->Control("unload-module " + module);
    EXPECT_TRUE(Soon([&] { return events.lists == 2; }));
    // events was declared after audio and is destroyed before it, so it has to be unsubscribed
    // here.
    audio.Unsubscribe(events);
}

TEST_P(Pulse, OfTwoEqualHeadsetsTheOtherKeepsItsNameAndItsStream) {
    PulseAudio audio;
    const auto plugIn = [&](const std::string& name) {
        return server->Control("load-module module-null-sink sink_name=" + name +
                               R"( "sink_properties=device.description=Twin")");
    };
    const auto has = [&](std::vector<std::string> names) {
        // The server's fixed devices come first. The comparison covers the order too, so a device
        // that is plugged in again must appear at the end.
        names.insert(names.begin(), {"CI Speaker", "CI Headset", "CI Feed"});
        return Soon([&] { return Names(audio, Dir::Render) == names; });
    };
    std::string first = plugIn("twin1");
    const std::string second = plugIn("twin2");
    EXPECT_TRUE(has({"Twin", "Twin (2)"}));
    const auto one = audio.Open(Dir::Render, "twin1", 48000);
    const auto two = audio.Open(Dir::Render, "twin2", 48000);
    ASSERT_TRUE(one && two);
    server->Control("unload-module " + first);
    // The remaining headset keeps its number though nothing else is called Twin any more; the
    // returning one gets the free name.
    EXPECT_TRUE(has({"Twin (2)"}));
    EXPECT_EQ(one->GetPlace(""), PcmStream::Place::Lost);
    EXPECT_EQ(two->GetPlace(""), PcmStream::Place::Own);
    first = plugIn("twin1");
    EXPECT_TRUE(has({"Twin (2)", "Twin"}));
    EXPECT_EQ(one->GetPlace(""), PcmStream::Place::Lost) << "even if the sound goes on elsewhere";

    // The last line of the list is the newest stream, which is two.
    const std::string index = server->Control("list short sink-inputs | tail -1 | cut -f1");
    EXPECT_TRUE(Soon([&] {
        // A server that is busy with other devices may forget it.
        server->Control("move-sink-input " + index.substr(0, index.find('\n')) + " ci_spk2");
        return two->GetPlace("") == PcmStream::Place::Moved;
    }));
    // The argument names a device to which the server may have moved the stream by itself. The
    // same move counts as Moved without it and as Lost with it.
    EXPECT_EQ(two->GetPlace("ci_spk2"), PcmStream::Place::Lost)
        << "the server followed the default";
}

TEST_P(Pulse, MovesOnlyItsOwnVolume) {
    PulseAudio audio;
    Events events;
    audio.Subscribe(events);
    uint16_t volume = 0;
    bool mute = false;
    auto speaker = audio.Open(Dir::Render, "ci_spk", 48000);
    ASSERT_TRUE(speaker);
    EXPECT_TRUE(audio.SetVolume({}, 32768));
    const auto serverHas = [&](const char* text) {
        return server->Control("list sink-inputs").find(text) != std::string::npos;
    };
    // The backend's 65535 steps are stretched over the server's 65536: 32768 becomes 32768.5,
    // rounded to 32769. Reading it back must still give 32768.
    EXPECT_TRUE(Soon([&] { return serverHas("mono: 32769 "); }));
    EXPECT_NE(server->Control("get-sink-volume ci_spk").find("100%"), std::string::npos);
    EXPECT_TRUE(audio.GetVolume({}, volume, mute));
    EXPECT_EQ(volume, 32768);

    // The next stream, on another device, begins there; and the user moves it.
    speaker = audio.Open(Dir::Render, "ci_spk2", 48000);
    // Checked without waiting, as the stream has to start with this volume and not jump to it
    // later.
    EXPECT_TRUE(serverHas("mono: 32769 "));
    const std::string index = server->Control("list short sink-inputs");
    // The client's own changes may have been counted as well; from here on only the user's is.
    events.session = 0;
    server->Control("set-sink-input-volume " + index.substr(0, index.find('\t')) + " 16384");
    EXPECT_TRUE(Soon([&] { return audio.GetVolume({}, volume, mute) && volume == 16384; }));
    EXPECT_EQ(events.session, 1);

    server->Control("set-source-mute ci_mic 1");
    // Recording begins after the mute was set, so the backend must also learn of a state that is
    // older than the stream.
    const auto microphone = Record(audio, "ci_mic"), loop = Record(audio, "ci_loop");
    EXPECT_TRUE(Soon([&] { return audio.GetVolume({"ci_mic"}, volume, mute) && mute; }));
    EXPECT_GE(events.inputs, 1);
    EXPECT_TRUE(audio.SetVolume({"ci_mic"}, 20000));
    EXPECT_TRUE(Soon([&] {
        return server->Control("get-source-volume ci_mic").find("20000") != std::string::npos;
    }));
    // The loudest channel counts: 40000 on the server's scale is 39999 on the backend's.
    server->Control("set-source-volume ci_loop 40000 20000");
    EXPECT_TRUE(
        Soon([&] { return audio.GetVolume({"ci_loop"}, volume, mute) && volume == 39999; }));
    // Passing through 1 is the hard part. The balance of two to one can't be expressed there, so
    // it has to be remembered for 20000 to give 10000 on the other channel. The text serves both
    // as the number to set and as what to look for in the server's answer.
    for (const char* const levels : {"1 ", "20000 "}) {
        audio.SetVolume({"ci_loop"}, uint16_t(std::atoi(levels)));
        EXPECT_TRUE(Soon([&] {
            return server->Control("get-source-volume ci_loop").find(levels) != std::string::npos;
        }));
    }
    EXPECT_NE(server->Control("get-source-volume ci_loop").find("10000 "), std::string::npos)
        << "the user's balance";
    EXPECT_FALSE(audio.SetVolume({"none"}, 1));
    audio.Unsubscribe(events);
}

TEST_P(Pulse, WhatTheUserAmplifiesIsFullVolume) {
    PulseAudio audio;
    Events events;
    audio.Subscribe(events);
    auto speaker = audio.Open(Dir::Render, "ci_spk", 48000);
    ASSERT_TRUE(speaker);
    const auto microphone = Record(audio, "ci_mic");
    const std::string index = server->Control("list short sink-inputs");
    server->Control("set-source-volume ci_mic 90000");
    server->Control("set-sink-input-volume " + index.substr(0, index.find('\t')) + " 80000");
    // Both changes must have arrived before the loop reads the volumes, or it would work with the
    // older ones.
    EXPECT_TRUE(Soon([&] { return events.inputs > 0 && events.session > 0; }));

    for (const VolumeTarget& target : {VolumeTarget{"ci_mic"}, VolumeTarget{}}) {
        uint16_t volume = 0;
        bool mute = false;
        EXPECT_TRUE(audio.GetVolume(target, volume, mute));
        // 90000 and 80000 are both above the server's normal 65536, and both read as 65535.
        EXPECT_EQ(volume, 65535);
        audio.SetVolume(target, 32768);
        // Going down and back up to full must end at the user's amplified value, not at the normal
        // 65536.
        audio.SetVolume(target, volume);
        audio.SetMute(target, true);
    }
    // A new stream has to take over both the amplified volume and the mute.
    speaker = audio.Open(Dir::Render, "ci_spk2", 48000);
    EXPECT_TRUE(Soon([&] {
        return server->Control("get-source-mute ci_mic").find("yes") != std::string::npos &&
               server->Control("list sink-inputs").find("Mute: yes") != std::string::npos;
    }));
    EXPECT_NE(server->Control("get-source-volume ci_mic").find("90000 "), std::string::npos);
    EXPECT_NE(server->Control("list sink-inputs").find("mono: 80000 "), std::string::npos);
    audio.Unsubscribe(events);
}

TEST_P(Pulse, ASliderThatIsMovedFastHoldsNobodyUp) {
    PulseAudio audio;
    const auto speaker = audio.Open(Dir::Render, "ci_spk", 48000);
    ASSERT_TRUE(speaker);
    // 40000 requests without a pause. The server need not see each one, but the last must reach
    // it, and opening a stream must still work right after them.
    for (uint16_t volume = 1; volume <= 20000; ++volume) {
        ASSERT_TRUE(audio.SetVolume({"ci_mic"}, volume));
        ASSERT_TRUE(audio.SetVolume({}, volume));
    }
    EXPECT_TRUE(audio.Open(Dir::Capture, "ci_mic", 48000));
    EXPECT_TRUE(Soon([&] {
        return server->Control("get-source-volume ci_mic").find("20000") != std::string::npos &&
               server->Control("list sink-inputs").find("mono: 20000 ") != std::string::npos;
    }));
}

TEST_P(Pulse, AVolumeStaysWhereItWasSet) {
    PulseAudio audio;
    const auto speaker = audio.Open(Dir::Render, "ci_spk", 48000);
    ASSERT_TRUE(speaker);
    int back = 0;
    for (uint16_t wanted = 1000; wanted < 1500; ++wanted) {
        for (const VolumeTarget& target : {VolumeTarget{"ci_mic"}, VolumeTarget{}}) {
            const bool silent = wanted % 2;
            audio.SetVolume(target, wanted);
            // The pauses of 0 to 200 and 0 to 1500 microseconds shift the moment at which answers
            // to earlier requests come in. For 1003 they are 100 and 1100, and the mute is on.
            std::this_thread::sleep_for(std::chrono::microseconds(wanted % 3 * 100));
            audio.SetMute(target, silent);
            std::this_thread::sleep_for(std::chrono::microseconds(wanted % 16 * 100));
            uint16_t volume = 0;
            bool mute = false;
            audio.GetVolume(target, volume, mute);
            // Counts the reads that show something other than what was just set, which happens if
            // an answer to an older request overwrites the newer wish. A failed read counts too,
            // since volume stays 0 and wanted is at least 1000.
            back += volume != wanted || mute != silent;
        }
    }
    EXPECT_EQ(back, 0) << "an old answer of the server";
}

TEST_P(Pulse, SeesTheUsersMuteWhileTheClientSetsTheSameVolumeAgain) {
    PulseAudio audio;
    const auto speaker = audio.Open(Dir::Render, "ci_spk", 48000);
    ASSERT_TRUE(speaker);
    const auto microphone = Record(audio, "ci_mic");
    std::atomic<bool> stop{false};
    // Nothing between here and the join may leave the test early: destroying a thread that can
    // still be joined ends the program.
    std::thread client([&] {
        while (!stop) {
            for (const VolumeTarget& target : {VolumeTarget{"ci_mic"}, VolumeTarget{}})
                audio.SetVolume(target, 20000);
            std::this_thread::sleep_for(std::chrono::microseconds(300));
        }
    });
    const std::string index = server->Control("list short sink-inputs");
    server->Control("set-source-mute ci_mic 1");
    server->Control("set-sink-input-mute " + index.substr(0, index.find('\t')) + " 1");
    stop = true;
    client.join();
    // The client has stopped by now, so if one of its requests had carried the old mute state
    // along, the user's mute would be lost for good.
    for (const VolumeTarget& target : {VolumeTarget{"ci_mic"}, VolumeTarget{}}) {
        uint16_t volume = 0;
        bool mute = false;
        EXPECT_TRUE(Soon([&] { return audio.GetVolume(target, volume, mute) && mute; }));
    }
}

TEST_P(Pulse, WhoSetsOnlyTheMuteKeepsTheVolumeThatTheServerRemembers) {
    // The comparison needs a std::string on one side; two char pointers would compare addresses.
    if (GetParam() == std::string("pulse")) server->Control("load-module module-stream-restore");
    uint16_t volume = 0;
    bool mute = false;
    // Each pass has a backend of its own, destroyed at the end of the pass. The first sets the
    // volume on a playing stream. The second sets only the mute, before it opens one, so the 16384
    // can come only from the server's memory.
    for (const bool isFirst : {true, false}) {
        PulseAudio audio;
        if (!isFirst) audio.SetMute({}, true);
        const auto speaker = audio.Open(Dir::Render, "ci_spk", 48000);
        ASSERT_TRUE(speaker);
        if (isFirst) audio.SetVolume({}, 16384);
        EXPECT_TRUE(Soon([&] {
            return server->Control("list sink-inputs").find("mono: 16384 ") != std::string::npos;
        }));
        EXPECT_TRUE(audio.GetVolume({}, volume, mute));
        EXPECT_EQ(volume, 16384);
        EXPECT_EQ(mute, !isFirst);
    }
}

TEST_P(Pulse, GivesBlocksBackWhenTheyWereHeard) {
    PulseAudio audio;
    const auto speaker = audio.Open(Dir::Render, "ci_spk", 16000);
    ASSERT_TRUE(speaker);
    std::vector<int16_t> sound(3200, 1000);
    PcmBlock block;
    block.data = sound.data();
    block.samples = uint32_t(sound.size());
    speaker->Start();
    // Taken before Queue, so that the time measured can't be shorter than the playing.
    const auto start = std::chrono::steady_clock::now();
    ASSERT_TRUE(speaker->Queue(block));
    uint32_t position = 0, last = 0;
    EXPECT_TRUE(Soon([&] {
        EXPECT_TRUE(speaker->Position(position));
        // Checked on every poll: the position never runs backwards or past the end of the block.
        EXPECT_GE(position, last);
        EXPECT_LE(position, block.samples);
        last = position;
        return block.done.load();
    }));
    // 3200 samples at 16000 a second last 200 ms; a block must not be given back when it has
    // merely been handed over.
    EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(200));

    ASSERT_TRUE(speaker->Queue(block));
    speaker->Stop();
    EXPECT_TRUE(block.done);
}

TEST_P(Pulse, RecordsASpeakerInsteadOfTheMicrophone) {
    // They outlive the streams, which are still at work on them in the end.
    std::vector<int16_t> sound(48000 * 5, 1000), heard(480);
    PcmBlock playing, recording;
    PulseAudio audio;
    const auto speaker = audio.Open(Dir::Render, "ci_spk", 48000);
    const auto microphone = audio.Open(Dir::Capture, "ci_mic", 48000);
    ASSERT_TRUE(speaker && microphone);
    playing.data = sound.data();
    playing.samples = uint32_t(sound.size());
    recording.data = heard.data();
    recording.samples = uint32_t(heard.size());
    // Records 10 ms blocks until one ends with the wanted level. Looking at the last sample allows
    // for a block in which the source changed halfway. done is cleared before each Queue, as the
    // inner wait would otherwise see the previous block's.
    const auto hears = [&](int level) {
        return Soon([&] {
            recording.done = false;
            return microphone->Queue(recording) && Soon([&] { return recording.done.load(); }) &&
                   heard.back() == level;
        });
    };
    speaker->Start();
    microphone->Start();
    // Five seconds of a constant 1000: any sample tells the source, but all the checks have to fit
    // into that time.
    speaker->Queue(playing);
    EXPECT_TRUE(hears(0));
    // The first playback device is the one the speaker stream plays on; its monitor carries that
    // sound. An empty name below goes back to the microphone.
    audio.RedirectCapture(audio.Devices(Dir::Render).front().monitor);
    EXPECT_TRUE(hears(1000));
    audio.RedirectCapture("");
    EXPECT_TRUE(hears(0));
}

TEST_P(Pulse, SurvivesTheServer) {
    PulseAudio audio;
    auto speaker = audio.Open(Dir::Render, "ci_spk", 48000);
    auto microphone = audio.Open(Dir::Capture, "ci_mic", 48000);
    ASSERT_TRUE(speaker && microphone);
    EXPECT_FALSE(audio.Open(Dir::Render, "no such device", 48000));

    server->Kill();
    uint32_t position;
    // Position is how a client learns that its stream is gone, for playback and for recording.
    EXPECT_TRUE(
        Soon([&] { return !speaker->Position(position) && !microphone->Position(position); }));
    EXPECT_TRUE(Soon([&] { return audio.Devices(Dir::Render).empty(); }));
    // Setting the client's own volume succeeds even with no server to pass it on to, while opening
    // a stream fails.
    EXPECT_TRUE(audio.SetVolume({}, 30000));
    EXPECT_FALSE(audio.Open(Dir::Render, "ci_spk", 48000));

    server->Start();
    // The backend has to find the restarted server by itself; the test makes no new PulseAudio.
    // Streams don't come back with it and must be opened again.
    EXPECT_TRUE(Soon([&] { return !audio.Devices(Dir::Render).empty(); }));
    EXPECT_FALSE(speaker->Position(position)) << "a lost stream stays lost";
    EXPECT_TRUE(audio.Open(Dir::Render, "ci_spk", 48000));
}

// The parameter becomes part of the test's name, so it may contain only letters, digits and
// underscores.
INSTANTIATE_TEST_SUITE_P(On, Pulse, testing::Values("pulse", "pipewire"),
                         [](const auto& info) { return info.param; });

}  // namespace
