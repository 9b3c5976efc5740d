// The engine's own coded form, as recorders write it and players read it.
#include <gtest/gtest.h>

#include <algorithm>
#include <fstream>
#include <random>
#include <string>
#include <vector>

#include "audio/streams/audio_stream_sink.h"
#include "audio/streams/sound_stream_reader.h"
#include "codecs/codec_reference.h"
#include "codecs/speech_fixture.h"
#include "codecs/speech_quality.h"
#include "codecs/zant/zant_enc_state.h"
#include "support/temporary_folder.h"

namespace {

using Samples = std::vector<int16_t>;

// The length is given because of the zeros inside: without it the string would end at the first of
// them, after three bytes.
const std::string kPlain("\xFF\xAC\x01\0\0\0", 6);
const std::string kCoded("\xFF\xAC\x01\0\x02\x10x\0", 8);

// Stops at the first piece that comes back short, which is still kept: 1500 samples arrive as 700,
// 700 and 100, and 1400 need a third call that gives 0. The limit of ten million ends the loop for
// a reader that never runs dry.
Samples ReadAll(tSoundStreamReader& reader) {
    Samples all, piece(700);
    for (size_t got = piece.size(); got == piece.size() && all.size() < 10'000'000;) {
        got = reader.Read(piece);
        all.insert(all.end(), piece.begin(), piece.begin() + static_cast<ptrdiff_t>(got));
    }
    return all;
}

// A client that keeps a stream in memory.
struct Memory {
    std::string bytes;
    size_t read = 0;
    size_t room = SIZE_MAX;

    std::unique_ptr<tAudioStreamSink> Sink(uint32_t& error) {
        tZelRecorder recorder{};
        recorder.mask = ZEL_RECORDER_SINK | ZEL_RECORDER_CALLBACKS;
        recorder.sink = ZEL_STREAM_CODED_CALLBACK;
        // The callbacks are plain function pointers and find this object through the context, so a
        // Memory has to stay where it is while a sink or a reader uses it.
        recorder.context = this;
        recorder.write = [](void* context, const void* data, uint32_t size) {
            auto& self = *static_cast<Memory*>(context);
            // `bytes` never grows past `room`, so the subtraction cannot wrap. Taking less than
            // was offered is how the client says that it is full.
            const size_t taken = std::min<size_t>(size, self.room - self.bytes.size());
            self.bytes.append(static_cast<const char*>(data), taken);
            return static_cast<uint32_t>(taken);
        };
        return tAudioStreamSink::Create(recorder, error);
    }
    std::unique_ptr<tSoundStreamReader> Reader() {
        tZelPlayer player{};
        player.mask = ZEL_PLAYER_SOURCE | ZEL_PLAYER_CALLBACKS;
        player.source = ZEL_STREAM_CODED_CALLBACK;
        player.context = this;
        player.read = [](void* context, void* out, uint32_t size) {
            auto& self = *static_cast<Memory*>(context);
            // At the end this gives 0. `read` moves only by what was copied, so it never passes
            // the size, where copy would throw.
            const size_t got = self.bytes.copy(static_cast<char*>(out), size, self.read);
            self.read += got;
            return static_cast<uint32_t>(got);
        };
        uint32_t error = 0;
        return tSoundStreamReader::Create(tAudioStreamSource::Create(player, error));
    }
};

}  // namespace

TEST(SoundStream, SpeechComesBackFromATwelfthOfItsSize) {
    const Samples& speech = SpeechFixture();
    Memory memory;
    // Starts at 1, so that the 0 below shows that Create has set it.
    uint32_t error = 1;
    auto sink = memory.Sink(error);
    ASSERT_EQ(error, 0u);
    EXPECT_EQ(memory.bytes, kCoded) << "before the first sample";
    for (size_t done = 0; done < speech.size();) {
        const size_t count = std::min<size_t>(1024, speech.size() - done);
        EXPECT_EQ(sink->Write(std::span(speech).subspan(done, count)), count);
        done += count;
    }
    EXPECT_LT(memory.bytes.size(), speech.size() * 2 / 12);

    const auto reader = memory.Reader();
    EXPECT_TRUE(reader->IsReady() && reader->IsSound());
    const Samples heard = ReadAll(*reader);
    // A remainder below 320 samples does not come back: 1000 samples would return as 960.
    EXPECT_EQ(heard.size(), speech.size() / 320 * 320);
    EXPECT_GT(MeasureSpeech(ZantReference(speech), heard, 16000, kZantLookAhead).segmentalSnr, 5.5);
}

TEST(SoundStream, AClientThatTakesNoMoreIsNoticed) {
    Memory memory;
    uint32_t error = 0;
    // One byte less than the header needs, so Create itself fails.
    memory.room = 7;
    EXPECT_FALSE(memory.Sink(error));
    EXPECT_EQ(error, uint32_t{ZEL_FAILED});

    memory = {};
    // Room for the 8 bytes of the header and 22 of sound, so the write comes up short.
    memory.room = 30;
    const auto sink = memory.Sink(error);
    EXPECT_LT(sink->Write(SpeechFixture()), 960u);
}

TEST(SoundStream, ReadersFindTheirWay) {
    const std::string hundred(100, 'A'), twoHundred(200, 'B');
    const struct {
        const char* name;
        // An escape and the letters behind it stand in separate literals, since a to f are
        // hexadecimal digits and would be taken into the escape.
        std::string bytes;
        // Two bytes make a sample: 100 + 200 bytes give 150, seven bytes give 2, since only whole
        // groups of four count, and a chunk of 100 that is cut after 8 gives 4.
        size_t samples;
        bool ready = true;
    } cases[] = {
        {"one length byte, then two", kPlain + "\x64" + hundred + "\x80\xC8" + twoHundred, 150},
        {"junk before the header",
         "junk" + kPlain +
             "\x04"
             "abcd",
         2},
        {"words come in fours",
         kPlain + "\x07"
                  "abcdefg",
         2},
        {"a second header",
         kPlain +
             "\x04"
             "abcd" +
             kPlain +
             "\x04"
             "efgh",
         4},
        {"cut in a chunk",
         kPlain + "\x64"
                  "abcdefgh",
         4},
        {"cut in its length",
         kPlain + "\x04"
                  "abcd\x80",
         2},
        {"a chunk without data",
         kPlain + std::string("\0\x04"
                              "abcd",
                              6),
         0},
        {"an unknown codec",
         std::string("\xFF\xAC\x01\0\x02\x10y\0\x04"
                     "abcd",
                     13),
         0, false},
        {"an unknown content",
         std::string("\xFF\xAC\x01\0\0\x07\x04"
                     "abcd",
                     11),
         0, false},
        {"a newer version",
         std::string("\xFF\xAC\x02\0\0\0\x04"
                     "abcd",
                     11),
         0, false},
        {"a cut header", kPlain.substr(0, 4), 0, false},
        {"no header", hundred, 0, false},
        {"nothing", "", 0, false},
    };
    for (const auto& c : cases) {
        Memory memory{c.bytes};
        const auto reader = memory.Reader();
        EXPECT_EQ(reader->IsReady(), c.ready) << c.name;
        // A refused stream still has a reader, which must give no sample.
        EXPECT_EQ(ReadAll(*reader).size(), c.samples) << c.name;
    }
}

// Each of these would keep the audio thread busy for ever, or read where nothing is.
TEST(SoundStream, HostileFilesEndEvenInALoop) {
    const TemporaryFolder folder;
    std::mt19937 random(1);
    std::string noise(100'000, '\0');
    const auto play = [&](const std::string& bytes) {
        const std::string file = folder / "a.zel";
        // The temporary stream is gone at the end of this statement, so the file is complete
        // before the reader opens it.
        std::ofstream(file, std::ios::binary) << bytes;
        tZelPlayer player{};
        player.mask = ZEL_PLAYER_SOURCE | ZEL_PLAYER_FILE | ZEL_PLAYER_LOOP;
        player.source = ZEL_STREAM_CODED_FILE;
        player.file_name = file.c_str();
        player.loop = 1;
        uint32_t error = 0;
        const auto reader = tSoundStreamReader::Create(tAudioStreamSource::Create(player, error));
        Samples samples(16000);
        return reader->Read(samples);
    };
    // A pass without a sample must end the loop, as the next one would bring none either.
    EXPECT_EQ(play("no header at all"), 0u);
    EXPECT_EQ(play(kCoded), 0u);
    EXPECT_EQ(play(kCoded + "\x03"
                            "abc"),
              0u);
    // Two samples a pass, so 16000 take 8000 passes.
    EXPECT_EQ(play(kPlain + "\x04"
                            "abcd"),
              16000u)
        << "and a good one goes on";
    EXPECT_EQ(play(kPlain + "\x04"
                            "abcd\x7F"
                            "efgh"),
              16000u)
        << "also when its end is cut";
    // What comes out doesn't matter, only that each Read returns. The fixed seed makes the same
    // noise in every run.
    for (int i = 0; i < 50; ++i) {
        for (char& byte : noise) byte = static_cast<char>(random());
        play((i % 2 ? kCoded : kPlain) + noise);
    }
}
