/*
 * Measures how long it takes to open a sound file and read its first samples, once for a wave file
 * and once for a coded one. The file is written before the timing starts, and its size is reported
 * beside the time.
 */
#include <benchmark/benchmark.h>
#include <sys/stat.h>

#include <vector>

#include "audio/streams/audio_stream_sink.h"
#include "audio/streams/sound_stream_reader.h"
#include "codecs/speech_fixture.h"
#include "support/temporary_folder.h"

namespace {

// What a player does until its first 10 ms can be heard, with ten minutes of speech.
void StartOfAPlayer(benchmark::State& state, uint32_t kind) {
    const TemporaryFolder folder;
    const std::string file = folder / "speech";
    uint32_t error = 0;
    tZelRecorder recorder{};
    recorder.mask = ZEL_RECORDER_SINK | ZEL_RECORDER_FILE;
    recorder.sink = kind;
    recorder.file_name = file.c_str();
    {
        // The sink lives in a block of its own, so it is destroyed, with whatever it still does
        // then, before the size is taken and the file is read.
        const auto sink = tAudioStreamSink::Create(recorder, error);
        for (int i = 0; i < 60; ++i) sink->Write(SpeechFixture());
    }
    struct stat status{};
    stat(file.c_str(), &status);
    state.counters["bytes"] = static_cast<double>(status.st_size);

    tZelPlayer player{};
    player.mask = ZEL_PLAYER_SOURCE | ZEL_PLAYER_FILE;
    player.source = kind;
    player.file_name = file.c_str();
    std::vector<int16_t> samples(160);
    for (auto _ : state) {
        // A new source and reader for each iteration: opening and closing belong to the time.
        const auto reader = tSoundStreamReader::Create(tAudioStreamSource::Create(player, error));
        if (reader->Read(samples) != samples.size()) state.SkipWithError("no sound");
    }
}
BENCHMARK_CAPTURE(StartOfAPlayer, wave, uint32_t{ZEL_STREAM_WAVE_FILE});
BENCHMARK_CAPTURE(StartOfAPlayer, coded, uint32_t{ZEL_STREAM_CODED_FILE});

}  // namespace
