/*
 * Times H.264 encoding of a drawn scene, once with the bare encoder and once through the codec
 * library around it, and then FFmpeg's decoding of such a stream. The benchmarks share 100
 * pictures, which are drawn once and reached through Input in an endless loop. Both encoding
 * benchmarks code one full loop before the timing starts, and report how many allocations are made
 * after it.
 */
#include <benchmark/benchmark.h>

#include "support/allocation_counter.h"
#include "vcodec/h264/picture_driver.h"
#include "vcodec/lib/encoder_interface.h"
#include "vcodec/reference_decoder.h"
#include "vcodec/scene.h"

// Each round handles one CIF picture of a call at 25 pictures a second and 300 kbit/s.
// To compare encoding with decoding, interleave them, as the machine's speed drifts:
//     --benchmark_repetitions=20 --benchmark_enable_random_interleaving=true

namespace {

constexpr int kWidth = 352, kHeight = 288, kPictures = 100;

std::vector<tTestPicture>& Scene() {
    // Drawn on the first call, which falls in the untimed preparation of whichever benchmark runs
    // first.
    static std::vector<tTestPicture> pictures = [] {
        std::vector<tTestPicture> all;
        for (int i = 0; i < kPictures; ++i) {
            all.emplace_back(kWidth, kHeight);
            DrawScene(all.back(), 0, i);
        }
        return all;
    }();
    return pictures;
}

std::unique_ptr<h264e_context> Encoder(h264e_rc_mode mode, int slice_groups) {
    h264e_params params;
    params.width = kWidth;
    params.height = kHeight;
    params.bitrate_kbps = 300;
    params.rc_buffer_size = 614000;
    params.rc_mode = mode;
    params.idr_interval = 0;
    params.reference_frames = 2;
    params.intra4x4_enabled = params.partitions_enabled = params.deblocking = true;
    params.slice_groups = slice_groups;
    // The runs add up to 7 * 49 + 53 = 396, the macroblocks of a CIF picture (22 * 18), so another
    // picture size needs other runs.
    params.run_length = {49, 49, 49, 49, 49, 49, 49, 53};
    return h264e_create(params, kCpuSse2);
}

// As the colour conversion leaves it: just written.
tTestPicture& Input(int picture) {
    // One buffer serves all calls, so a returned reference shows only the latest picture asked
    // for.
    static tTestPicture input(kWidth, kHeight);
    input.samples = Scene()[size_t(picture % kPictures)].samples;
    return input;
}

void Code(h264e_context& ctx, tTestPicture& input, int picture) {
    const int index = picture % kPictures;
    // The first picture of each loop is a key picture that refers to nothing (-1), and those with
    // an even index are kept for reference. Picture 100 is thus a kept key picture, and 101 refers
    // back but isn't kept. Times go up by 40000 microseconds, for 25 pictures a second.
    h264e_encode_picture(ctx, input.Frame(), index == 0 ? -1 : 1, index % 2 == 0 ? 1 : -1,
                         40000 * (picture + 1));
}

void Encode(benchmark::State& state) {
    const auto ctx = Encoder(h264e_rc_mode(state.range(0)), int(state.range(1)));
    int picture = 0;
    for (; picture < kPictures; ++picture) Code(*ctx, Input(picture), picture);
    // Created after the first loop, so that buffers set up on the way there don't count.
    const AllocationCounter allocations;
    for (auto _ : state) {
        // Copying the picture into the input buffer is no part of encoding, so the timer stands
        // still.
        state.PauseTiming();
        tTestPicture& input = Input(picture);
        state.ResumeTiming();
        Code(*ctx, input, picture++);
    }
    state.counters["allocations"] = double(allocations.Count());
}
BENCHMARK(Encode)
    ->ArgNames({"rc", "groups"})
    ->ArgsProduct({{int(h264e_rc_mode::Picture), int(h264e_rc_mode::Buffer)}, {1, 8}})
    ->Unit(benchmark::kMicrosecond)
    ->UseRealTime();

// The same through the codec library, from camera picture to RTP payloads.
void EncodeThroughLibrary(benchmark::State& state) {
    tVcEncoderHandle* handle = nullptr;
    VcEncCreate(&handle, tVcCodecType::H264);
    tVcEncSettings settings;
    settings.width = kWidth;
    settings.height = kHeight;
    settings.max_packet_size = 1400;
    settings.reference_frames = 2;
    settings.packet_callback = [](const tVcPacket&, void*) {};
    VcEncSetSettings(handle, &settings);
    tVcEncParams params;
    params.frame_rate = {25, 1};
    params.bit_rate = 300000;
    params.key_interval = 0;
    params.speed_level = 0;
    VcEncSetParams(handle, &params);
    VcEncOpen(handle);

    // A megabyte that is used again for every picture, so output costs no allocation of its own.
    std::vector<uint8_t> out(1 << 20);
    uint32_t picture = 0;
    const auto code = [&](const tTestPicture& input) {
        // Both follow the same rhythm as Code; picture % 2 agrees with its index % 2 because
        // kPictures is even. They are worked out before ++picture below raises the number, so
        // picture 0 is a key picture with time 40, in milliseconds here.
        const bool is_key = picture % kPictures == 0, keeps = picture % 2 == 0;
        VcEncEncode(handle, out, nullptr,
                    {input.View(), is_key ? -1 : 1, keeps ? 1 : -1, 40 * ++picture});
    };
    for (int i = 0; i < kPictures; ++i) code(Input(i));
    const AllocationCounter allocations;
    for (auto _ : state) {
        state.PauseTiming();
        // Reads the counter before code raises it, so the picture and its number match.
        const tTestPicture& input = Input(int(picture));
        state.ResumeTiming();
        code(input);
    }
    state.counters["allocations"] = double(allocations.Count());
    VcEncDestroy(&handle);
}
BENCHMARK(EncodeThroughLibrary)->Unit(benchmark::kMicrosecond)->UseRealTime();

// What FFmpeg needs for the same stream, as a measure of the machine.
void DecodeWithFfmpeg(benchmark::State& state) {
    // A single slice group, as FFmpeg's H.264 decoder doesn't support more.
    const auto ctx = Encoder(h264e_rc_mode::Picture, 1);
    std::vector<std::vector<uint8_t>> stream;
    // Codes two loops and keeps the second. It begins with picture 100, a key picture, so the
    // stream can be decoded from its start and repeated without a break.
    for (int i = 0; i < 2 * kPictures; ++i) {
        Code(*ctx, Input(i), i);
        if (i >= kPictures) stream.push_back(AccessUnit(*ctx));
    }
    tReferenceDecoder decoder;
    size_t next = 0;
    for (auto _ : state) benchmark::DoNotOptimize(decoder.Decode(stream[next++ % stream.size()]));
}
BENCHMARK(DecodeWithFfmpeg)->Unit(benchmark::kMicrosecond);

}  // namespace
