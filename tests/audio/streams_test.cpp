/*
 * Drives the audio stream sources and sinks through real files, pipes, a full device and client
 * callbacks, and compares what comes back sample by sample. The fixture builds wave files byte by
 * byte, and Play sends a path through a source and a reader into one vector, so a refusal and a
 * sound can be checked by the same comparison. Recording tests go the other way: they write
 * through a sink, destroy it to complete the file, then play the result. Some tests change state
 * of the whole process, such as an alarm, a signal handler or the file size limit, so their order
 * of steps matters.
 */
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <csignal>
#include <fstream>
#include <string>
#include <thread>
#include <vector>

#include "audio/streams/audio_stream_sink.h"
#include "audio/streams/sound_stream_reader.h"
#include "signals.h"
#include "support/temporary_folder.h"

namespace {

class StreamsTest : public testing::Test {
protected:
    std::string Path(const char* name) const { return folder_ / name; }

    static bool Shell(const std::string& command) { return std::system(command.c_str()) == 0; }

    std::string WriteFile(const char* name, const std::string& bytes) const {
        // The temporary stream is closed at the end of this statement, so all bytes have left it
        // before the path is returned. On a pipe, opening it waits until somebody reads.
        std::ofstream(Path(name), std::ios::binary) << bytes;
        return Path(name);
    }
    static std::string ReadFile(const std::string& path) {
        std::ifstream file(path, std::ios::binary);
        return {std::istreambuf_iterator<char>(file), {}};
    }

    // All samples of a file, or the result code of the refusal.
    static std::vector<int16_t> Play(const std::string& path,
                                     uint32_t source = ZEL_STREAM_WAVE_FILE,
                                     uint32_t* rate = nullptr) {
        // The player keeps only a pointer to the characters of path, so path has to outlive the
        // call of Create.
        tZelPlayer player{};
        player.mask = ZEL_PLAYER_SOURCE | ZEL_PLAYER_FILE;
        player.source = source;
        player.file_name = path.c_str();
        uint32_t error = 0;
        auto opened = tAudioStreamSource::Create(player, error);
        // A refusal becomes a single negative sample, so error 3 would give {-3}. A file holding
        // just that one sample would look the same, so expected sounds should differ from it. The
        // rate stays untouched in this case.
        if (!opened) return {static_cast<int16_t>(-int(error))};
        if (rate) *rate = opened->GetRate();
        return ReadAll(*tSoundStreamReader::Create(std::move(opened)));
    }
    // Reads until a piece comes back short, which counts as the end. The limit is tested only
    // between pieces, so the result can exceed it: a limit of 2000 gives 2100 samples from an
    // endless source, after three reads of 700.
    static std::vector<int16_t> ReadAll(tSoundStreamReader& reader, size_t most = 1000000) {
        std::vector<int16_t> all;
        std::vector<int16_t> piece(700);  // in no step with the readers' own pieces
        while (all.size() < most) {
            const size_t got = reader.Read(piece);
            all.insert(all.end(), piece.begin(), piece.begin() + static_cast<ptrdiff_t>(got));
            if (got < piece.size()) break;
        }
        return all;
    }

    // Gives the lowest byte first, whatever the machine's own order. Little(0xFFFE0001, 4) is 01
    // 00 FE FF, which read as two 16 bit samples is 1 and -2.
    static std::string Little(uint32_t value, int bytes) {
        std::string text;
        for (; bytes > 0; --bytes, value >>= 8) text += static_cast<char>(value);
        return text;
    }
    // The size field counts the data alone, and no filling byte follows odd data. A case that
    // wants one must append it itself.
    static std::string Chunk(const char* tag, const std::string& data) {
        return tag + Little(static_cast<uint32_t>(data.size()), 4) + data;
    }
    // Puts the format chunk first, then the bytes of between as they are, then the data. With
    // nothing between, the data tag is at byte 36, its size at 40 and the first sample at 44; the
    // tests that cut or change a file rely on these offsets.
    static std::string Wave(uint32_t format, uint32_t channels, uint32_t bits,
                            const std::string& data, const std::string& between = "",
                            uint32_t rate = 16000) {
        const std::string body =
            "WAVE" +
            Chunk("fmt ", Little(format, 2) + Little(channels, 2) + Little(rate, 4) +
                              Little(rate * channels * bits / 8, 4) +
                              Little(channels * bits / 8, 2) + Little(bits, 2)) +
            between + Chunk("data", data);
        return Chunk("RIFF", body);
    }

    // The test framework makes a new fixture for each test, so names like a.wav are reused by
    // several tests without meeting each other.
    const TemporaryFolder folder_;
};

// Copies the values as they lie in memory, which matches a wave file only on a little-endian
// machine.
std::string Floats(std::initializer_list<float> values) {
    return {reinterpret_cast<const char*>(std::data(values)), values.size() * sizeof(float)};
}

using Samples = std::vector<int16_t>;

}  // namespace

// Expected values follow from the scaling. 8 bit samples are unsigned around 128, so 0xFF gives
// (255 - 128) * 256 = 32512. Wider ones keep their upper 16 bits: 0x1234FF becomes 0x1234. Floats
// are limited to ±1 and multiplied by 32767, cut towards zero, and NAN becomes silence. The mean
// of two channels rounds down, so 1 and 2 give 1, while -1 and -2 give -2.
TEST_F(StreamsTest, ReadsEverySampleTypeAndTheMeanOfTheChannels) {
    const struct {
        const char* name;
        std::string file;
        Samples samples;
    } cases[] = {
        {"8 bits", Wave(1, 1, 8, std::string("\x80\x00\xFF", 3)), {0, -32768, 32512}},
        {"16 bits", Wave(1, 1, 16, Little(0xFFFE0001, 4)), {1, -2}},
        {"24 bits", Wave(1, 1, 24, std::string("\xFF\x34\x12\x00\xFF\xFF", 6)), {0x1234, -1}},
        {"32 bits", Wave(1, 1, 32, std::string("\xFF\xFF\x34\x12", 4)), {0x1234}},
        {"floats",
         Wave(3, 1, 32, Floats({1.5f, -1.0f, 0.5f, NAN, -INFINITY})),
         {32767, -32767, 16383, 0, -32767}},
        {"two channels", Wave(1, 2, 16, Little(0x00020001, 4) + Little(0xFFFEFFFF, 4)), {1, -2}},
        {"odd chunk, filled up",
         Wave(1, 1, 16, Little(7, 2), Chunk("LIST", "abc") + std::string(1, '\0')),
         {7}},
        {"odd chunk, not filled up", Wave(1, 1, 16, Little(7, 2), Chunk("LIST", "abc")), {7}},
    };
    for (const auto& c : cases) EXPECT_EQ(Play(WriteFile("a.wav", c.file)), c.samples) << c.name;
}

// Each case spoils one property. The 17 channels come with 34 bytes, one whole frame, so shortage
// of data can't be the reason for the refusal. A chunk size of 0xFFFFFFFF would wrap to 0 in 32
// bits if rounded up to an even number.
TEST_F(StreamsTest, RefusesWhatIsNoWaveFileOfItsKind) {
    const std::string good = Wave(1, 1, 16, Little(7, 2));
    std::string tooLong = good;
    // Byte 40 is the lowest byte of the data size, which rises from 2 to 100 while only 2 bytes
    // follow.
    tooLong[40] = 100;  // more data than the file says that it has
    const struct {
        const char* name;
        std::string file;
    } cases[] = {
        {"empty", ""},
        {"cut header", good.substr(0, 30)},
        {"no data chunk", good.substr(0, 36)},
        {"no samples", Wave(1, 1, 16, "")},
        {"data longer than the file", tooLong},
        {"unknown format", Wave(7, 1, 8, "abc")},
        {"12 bits", Wave(1, 1, 12, "abc")},
        {"no channels", Wave(1, 0, 16, "abcd")},
        {"17 channels", Wave(1, 17, 16, std::string(34, 'a'))},
        {"unknown rate", Wave(1, 1, 16, "abcd", "", 12345)},
        {"chunk of 4 GB", Wave(1, 1, 16, "abcd", "LIST" + Little(0xFFFFFFFF, 4))},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(Play(WriteFile("a.wav", c.file)), Samples{-ZEL_NO_FILE}) << c.name;
    }
    EXPECT_EQ(Play(Path("missing.wav")), Samples{-ZEL_NO_FILE});
    // An empty name is an invalid parameter, unlike a name that leads to no file.
    EXPECT_EQ(Play(""), Samples{-ZEL_INVALID});
}

TEST_F(StreamsTest, ALoopGoesOnWithoutAGap) {
    const std::string data = Little(0x00020001, 4) + Little(3, 2);
    // The extra byte is half a sample. It must be dropped at each turn, or every later sample of
    // the raw file would be put together from the wrong bytes.
    const std::string files[] = {WriteFile("a.pcm", data + "x"),
                                 WriteFile("a.wav", Wave(1, 1, 16, data))};
    for (const std::string& file : files) {
        tZelPlayer player{};
        player.mask = ZEL_PLAYER_SOURCE | ZEL_PLAYER_FILE | ZEL_PLAYER_LOOP;
        player.source = file == files[0] ? ZEL_STREAM_FILE : ZEL_STREAM_WAVE_FILE;
        player.file_name = file.c_str();
        player.loop = 1;
        uint32_t error = 0;
        auto source = tAudioStreamSource::Create(player, error);
        const auto reader = tSoundStreamReader::Create(std::move(source));
        const Samples heard = ReadAll(*reader, 2000);
        ASSERT_GE(heard.size(), 2000u) << file;
        // The three samples 1, 2, 3 repeat, so index 3 must be 1 again. A gap or a lost sample
        // shifts all that follow.
        for (size_t i = 0; i < heard.size(); ++i)
            ASSERT_EQ(heard[i], i % 3 + 1) << file << " at " << i;

        player.loop = 0;
        // The mask still names source and file, but the answer holds the loop bit alone. After
        // that the sound may finish the current pass, so at most three samples remain.
        EXPECT_EQ(reader->GetSource().SetParams(player), uint32_t{ZEL_PLAYER_LOOP});
        EXPECT_LT(ReadAll(*reader).size(), 4u);
    }
}

// What we write, and what others write, is the same sound for all three.
TEST_F(StreamsTest, OtherProgramsAgree) {
    const std::string file = Path("own.wav");
    tZelRecorder recorder{};
    recorder.mask = ZEL_RECORDER_SINK | ZEL_RECORDER_FILE;
    recorder.sink = ZEL_STREAM_WAVE_FILE;
    recorder.file_name = file.c_str();
    // Starts at 1 so that the check below proves that Create sets it to 0 on success.
    uint32_t error = 1;
    auto sink = tAudioStreamSink::Create(recorder, error);
    ASSERT_EQ(error, 0u);
    ToneReader tone(440, 12000);
    Samples samples(1000);
    for (int16_t& sample : samples) sample = tone.Next();
    // Two writes of unequal length must join without a trace in the file.
    EXPECT_EQ(sink->Write(std::span(samples).first(300)), 300u);
    EXPECT_EQ(sink->Write(std::span(samples).subspan(300)), 700u);
    // Destroying the sink completes the file, so this has to come before reading it.
    sink.reset();

    const std::string written = ReadFile(file);
    // The header takes 44 bytes and 1000 samples take 2000. The outer size leaves out its own
    // first 8 bytes, hence 2036. In the joined fields, 0x00010001 is format 1 with one channel,
    // and 0x00100002 is 2 bytes per frame with 16 bits per sample.
    ASSERT_EQ(written.size(), 2044u);
    EXPECT_EQ(written.substr(0, 44), "RIFF" + Little(2036, 4) + "WAVEfmt " + Little(16, 4) +
                                         Little(0x00010001, 4) + Little(16000, 4) +
                                         Little(32000, 4) + Little(0x00100002, 4) + "data" +
                                         Little(2000, 4));
    EXPECT_EQ(Play(file), samples);

    const std::string quiet = " >/dev/null 2>&1";
    // The checks above need no other program, so they count even where the rest is skipped.
    if (!Shell("sox --version" + quiet) || !Shell("ffmpeg -version" + quiet))
        GTEST_SKIP() << "no sox or ffmpeg";
    const std::string raw = " -t raw -e signed -b 16 -L ";
    ASSERT_TRUE(Shell("sox " + file + raw + Path("sox.pcm")));
    ASSERT_TRUE(Shell("ffmpeg -v error -i " + file + " -f s16le " + Path("ffmpeg.pcm")));
    EXPECT_EQ(Play(Path("sox.pcm"), ZEL_STREAM_FILE), samples);
    EXPECT_EQ(Play(Path("ffmpeg.pcm"), ZEL_STREAM_FILE), samples);

    // The option -D turns off dither, which could alter the samples and break the exact
    // comparison.
    ASSERT_TRUE(Shell("sox -D " + file + " " + Path("sox.wav")));
    ASSERT_TRUE(Shell("ffmpeg -v error -i " + file + " -metadata title=odd " + Path("ffmpeg.wav")));
    uint32_t rate = 0;
    EXPECT_EQ(Play(Path("sox.wav"), ZEL_STREAM_WAVE_FILE, &rate), samples);
    EXPECT_EQ(rate, uint32_t{ZEL_RATE_16000});
    EXPECT_EQ(Play(Path("ffmpeg.wav")), samples);
}

TEST_F(StreamsTest, ARecordingCanBeReadBeforeItsEnd) {
    const std::string path = Path("recording.wav");
    tZelRecorder recorder{};
    recorder.mask = ZEL_RECORDER_SINK | ZEL_RECORDER_FILE;
    recorder.sink = ZEL_STREAM_WAVE_FILE;
    recorder.file_name = path.c_str();
    uint32_t error = 0;
    auto sink = tAudioStreamSink::Create(recorder, error);
    ASSERT_TRUE(sink);
    Samples samples(40000);
    // From 32768 on, the values wrap to negative ones, so all 40000 samples are different and a
    // misplaced block shows up.
    for (size_t i = 0; i < samples.size(); ++i) samples[i] = static_cast<int16_t>(i);
    for (size_t done = 0; done < samples.size(); done += 1000)
        ASSERT_EQ(sink->Write(std::span(samples).subspan(done, 1000)), 1000u);
    const Samples readable = Play(path);
    // While the sink is open, fewer than the last 16000 samples may be missing from the file. A
    // refusal would give one sample and fail here too. What can be read must be an exact beginning
    // of the recording.
    EXPECT_GT(readable.size(), samples.size() - 16000);
    EXPECT_TRUE(std::equal(readable.begin(), readable.end(), samples.begin()));
    sink.reset();
    EXPECT_EQ(Play(path), samples);
}

TEST_F(StreamsTest, AFullDiskIsNoticed) {
    tZelRecorder recorder{};
    recorder.mask = ZEL_RECORDER_SINK | ZEL_RECORDER_FILE;
    recorder.sink = ZEL_STREAM_FILE;
    // This device can be opened, but each write to it fails for lack of space. The raw sink
    // therefore starts and reports 0 samples written, while the wave sink is already refused at
    // its creation.
    recorder.file_name = "/dev/full";
    uint32_t error = 0;
    const auto sink = tAudioStreamSink::Create(recorder, error);
    ASSERT_TRUE(sink);
    EXPECT_EQ(sink->Write(Samples(100)), 0u);

    recorder.sink = ZEL_STREAM_WAVE_FILE;
    EXPECT_FALSE(tAudioStreamSink::Create(recorder, error));
    EXPECT_EQ(error, uint32_t{ZEL_NO_FILE});
}

TEST_F(StreamsTest, APipeIsAFileOnlyWhileItsOtherEndIsOpen) {
    const std::string path = Path("pipe");
    ASSERT_EQ(mkfifo(path.c_str(), 0600), 0);
    // If an open or read blocks, the signal ends the process instead of leaving the run hanging.
    alarm(20);  // for whoever waits for ever
    EXPECT_EQ(Play(path), Samples{-ZEL_NO_FILE});
    tZelRecorder recorder{};
    recorder.mask = ZEL_RECORDER_SINK | ZEL_RECORDER_FILE;
    recorder.sink = ZEL_STREAM_FILE;
    recorder.file_name = path.c_str();
    uint32_t error = 0;
    EXPECT_FALSE(tAudioStreamSink::Create(recorder, error));
    EXPECT_EQ(error, uint32_t{ZEL_NO_FILE});

    // Opening a pipe for writing waits for a reader, so the writer needs a thread of its own. As a
    // pipe can't be rewound, the header must be understood in one pass forward.
    std::thread writer([&] { WriteFile("pipe", Wave(1, 1, 16, Little(0xFFFE0001, 4))); });
    EXPECT_EQ(Play(path), (Samples{1, -2}));
    // Joined before the alarm is cancelled, so a writer that hangs is caught as well.
    writer.join();
    alarm(0);
}

// The file may not grow for a moment, in the middle of a write.
TEST_F(StreamsTest, WhatFollowsAFullDiskIsWhole) {
    // Without this, exceeding the limit would kill the process; ignored, the signal turns into a
    // failed write.
    std::signal(SIGXFSZ, SIG_IGN);
    rlimit before{};
    getrlimit(RLIMIT_FSIZE, &before);
    const auto allow = [&](rlim_t bytes) {
        // Only the soft limit changes. Lowering the hard one as well could make it impossible to
        // raise the limit again.
        const rlimit limit{bytes, before.rlim_max};
        setrlimit(RLIMIT_FSIZE, &limit);
    };
    for (const uint32_t kind : {ZEL_STREAM_FILE, ZEL_STREAM_WAVE_FILE, ZEL_STREAM_CODED_FILE}) {
        const std::string path = Path("recording");
        tZelRecorder recorder{};
        recorder.mask = ZEL_RECORDER_SINK | ZEL_RECORDER_FILE;
        recorder.sink = kind;
        recorder.file_name = path.c_str();
        uint32_t error = 0;
        auto sink = tAudioStreamSink::Create(recorder, error);
        ASSERT_TRUE(sink);
        Samples kept;
        int lost = 0;
        for (int16_t i = 0; i < 100; ++i) {
            // Leaves room for 11 bytes of the next write, an odd number, so a raw file can be cut
            // in the middle of a sample. Frames 50 to 54 fail, and from 55 on there is space
            // again, which makes the 5 losses expected below.
            if (i == 50) allow(ReadFile(path).size() + 11);
            if (i == 55) allow(before.rlim_cur);
            const Samples frame(320, static_cast<int16_t>(50 * i));
            if (sink->Write(frame) == frame.size())
                kept.insert(kept.end(), frame.begin(), frame.end());
            else
                ++lost;
        }
        sink.reset();
        EXPECT_EQ(lost, 5) << kind;
        const Samples heard = Play(path, kind);
        ASSERT_EQ(heard.size(), kept.size()) << kind;
        // For the coded file only the length is compared; the other kinds must return exactly the
        // 95 kept frames, with no remains of a failed write between them.
        if (kind != ZEL_STREAM_CODED_FILE) {
            EXPECT_EQ(heard, kept) << kind;
        }
    }
}

TEST_F(StreamsTest, ClientCallbacksAreBelievedOnlyAsFarAsPossible) {
    struct Client {
        int released = 0;
    } client;
    tZelPlayer player{};
    player.mask = ZEL_PLAYER_SOURCE | ZEL_PLAYER_CALLBACKS;
    player.source = ZEL_STREAM_CALLBACK;
    player.context = &client;
    player.release = [](void* context) { ++static_cast<Client*>(context)->released; };
    uint32_t error = 0;
    // Without a read callback the source is refused, and release isn't called: the context still
    // belongs to the caller.
    EXPECT_FALSE(tAudioStreamSource::Create(player, error));
    EXPECT_EQ(error, uint32_t{ZEL_INVALID});
    EXPECT_EQ(client.released, 0);

    // Claims 100 bytes more than it was asked for. The reader must still report no more than the
    // 10 samples that fit.
    player.read = [](void*, void*, uint32_t bytes) { return bytes + 100; };
    auto source = tAudioStreamSource::Create(player, error);
    auto reader = tSoundStreamReader::Create(std::move(source));
    Samples samples(10);
    EXPECT_EQ(reader->Read(samples), 10u);
    // The reader owns the source, so destroying it releases the client exactly once.
    reader.reset();
    EXPECT_EQ(client.released, 1);

    tZelRecorder recorder{};
    recorder.mask = ZEL_RECORDER_SINK | ZEL_RECORDER_CALLBACKS;
    recorder.sink = ZEL_STREAM_CALLBACK;
    recorder.context = &client;
    recorder.release = player.release;
    recorder.write = [](void*, const void*, uint32_t bytes) {
        // For 10 samples, 20 bytes, it takes 10 bytes, which is 5 samples. For 20 samples, 40
        // bytes, it claims 100020 bytes, and the sink must limit that to the 20 samples it
        // offered.
        return bytes / 2 + 100000 * (bytes > 30);
    };
    auto sink = tAudioStreamSink::Create(recorder, error);
    EXPECT_EQ(sink->Write(samples), 5u);
    EXPECT_EQ(sink->Write(Samples(20)), 20u);
    // After this the sink must not call release any more, so the count shared with the player
    // stays at 1.
    sink->ForgetClient();
    sink.reset();
    EXPECT_EQ(client.released, 1);
}
