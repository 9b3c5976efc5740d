/*
 * Codes a drawn scene once for each width and times two decoders on it: the library through its
 * VcDec calls, and the reference decoder by itself. Call makes and keeps the coded pictures, each
 * in the forms the two decoders take. RunCall decodes them all once, then times and counts while
 * it goes round them again; the two benchmarks differ in their setup and in the function they hand
 * to it.
 */
#include <benchmark/benchmark.h>

#include <map>

#include "support/allocation_counter.h"
#include "vcodec/h264/picture_driver.h"
#include "vcodec/lib/decoder_interface.h"
#include "vcodec/reference_decoder.h"
#include "vcodec/scene.h"
#include "vcodec/wire.h"

// Each round decodes one picture of a call at 25 pictures a second, so that both have the same
// work. Compare them interleaved, as the machine's speed drifts:
//     --benchmark_repetitions=20 --benchmark_enable_random_interleaving=true
// What the library allocates for a picture is the difference to FFmpeg alone.

namespace {

struct tCodedPicture {
    std::vector<uint8_t> stream;  // as FFmpeg takes it
    std::vector<tPayload> payloads;
};

// The width alone is the key, so every size in Sizes needs a width of its own. The returned
// reference stays valid, as a map doesn't move its elements.
const std::vector<tCodedPicture>& Call(int width, int height) {
    static std::map<int, std::vector<tCodedPicture>> calls;
    std::vector<tCodedPicture>& call = calls[width];
    if (!call.empty()) return call;
    h264e_params params;
    params.width = width;
    params.height = height;
    // In whole kbit/s: 3 * 352 * 288 / 1000 gives 304, and 640x480 gives 921.
    params.bitrate_kbps = 3 * width * height / 1000;
    params.rc_buffer_size = 2000 * params.bitrate_kbps;
    params.rc_mode = h264e_rc_mode::Picture;
    params.idr_interval = 0;
    params.reference_frames = 2;
    params.intra4x4_enabled = params.partitions_enabled = params.deblocking = true;
    const auto ctx = h264e_create(params, kCpuSse2);
    tTestPicture picture(width, height);
    for (int i = 0; i < 100; ++i) {
        DrawScene(picture, 0, i);
        h264e_encode_picture(*ctx, picture.Frame(), i == 0 ? -1 : 1, i % 2 == 0 ? 1 : -1,
                             40000 * (i + 1));
        call.push_back({AccessUnit(*ctx), CutIntoPayloads(WireUnits(*ctx), 1400)});
    }
    return call;
}

void RunCall(benchmark::State& state, auto&& decode) {
    const auto& call = Call(int(state.range(0)), int(state.range(1)));
    // This pass is neither timed nor counted: what a decoder allocates once, to get going, stays
    // out of the average.
    for (const tCodedPicture& picture : call) decode(picture);
    size_t next = 0;
    const AllocationCounter allocations;
    // Pictures build on earlier ones, so they go in order; after picture 99 comes picture 0 again,
    // where the stream begins.
    for (auto _ : state) decode(call[next++ % call.size()]);
    state.counters["allocations"] =
        benchmark::Counter(double(allocations.Count()), benchmark::Counter::kAvgIterations);
}

void DecodeCall(benchmark::State& state) {
    tVcDecoderHandle* decoder = nullptr;
    const uint32_t options = kVcOptionRtpPayloads;
    VcDecCreate(&decoder, tVcCodecType::H264);
    VcDecSetSettings(decoder, &options);
    VcDecOpen(decoder);
    RunCall(state, [&](const tCodedPicture& picture) {
        tVcDecOutput output;
        for (const tPayload& payload : picture.payloads) {
            // Found by address, as the loop has no index.
            const bool is_last = &payload == &picture.payloads.back();
            VcDecDecode(decoder, {payload, 0, false, is_last}, output);
        }
        if (!output.picture.plane[0]) state.SkipWithError("no picture");
    });
    VcDecDestroy(&decoder);
}

void DecodeCallWithFfmpegAlone(benchmark::State& state) {
    tReferenceDecoder decoder;
    RunCall(state, [&](const tCodedPicture& picture) {
        if (!decoder.Decode(picture.stream).plane[0]) state.SkipWithError("no picture");
    });
}

void Sizes(benchmark::internal::Benchmark* bench) {
    bench->Args({352, 288})->Args({640, 480})->Unit(benchmark::kMicrosecond);
}
BENCHMARK(DecodeCall)->Apply(Sizes);
BENCHMARK(DecodeCallWithFfmpegAlone)->Apply(Sizes);

}  // namespace
