/*
 * Times colour conversion, copying, JPEG decoding and scaling of one picture, and sets the
 * project's own converters beside swscale, a plain memcpy and FFmpeg's MJPEG decoder. Each
 * benchmark prepares its input and whatever receives the result before the timed loop, so that
 * set-up stays out of the figures. The registrations at the end put rivals for the same pair of
 * formats next to each other, so that their rows can be read together.
 */
#include <benchmark/benchmark.h>

#include <cstring>
#include <memory>
#include <random>
#include <vector>

extern "C" {
#include <libavcodec/avcodec.h>
#include <libswscale/swscale.h>
}

#include "image/colour_converters.h"
#include "image/jpeg.h"
#include "image/scalers.h"

// Each round handles one picture of 640x480.

namespace {

constexpr uint32_t kWidth = 640, kHeight = 480;

// Smooth slopes with a little noise, as cameras see them.
tOwnedImage Scene(uint32_t format) {
    // The fixed seed gives the same picture for a format on each call, so a converter and its
    // rival work on equal bytes.
    std::mt19937 random(1);
    tOwnedImage image = AllocImage(format, kWidth, kHeight);
    // Packed formats go through the same three rounds; a plane without rows, or with a stride of
    // zero, gets nothing written.
    for (uint32_t plane = 0; plane < 3; ++plane) {
        for (uint32_t y = 0; y < GetPlaneRows(format, plane, kHeight); ++y) {
            for (uint32_t x = 0; x < image.stride[plane]; ++x) {
                // x counts bytes of the stride, not pixels. In a row of 640 bytes the greatest
                // value is 60 + (639 + 479) / 9 + 3 = 187; in longer rows a sum above 255 wraps in
                // the cast.
                image.plane[plane][y * image.stride[plane] + x] =
                    uint8_t(60 + (x + y) / 9 + random() % 4);
            }
        }
    }
    return image;
}

void Convert(benchmark::State& state, uint32_t from, uint32_t to) {
    const auto source = Scene(from), destination = AllocImage(to, kWidth, kHeight);
    const auto stage = FindColorConverter(from, to);
    for (auto _ : state) {
        stage(source.View(), destination);
        // Makes the compiler take the written pixels as read, so that it can't drop or merge the
        // work of a round.
        benchmark::ClobberMemory();
    }
}

// FFmpeg's converter at its fastest.
void ConvertBySwscale(benchmark::State& state, uint32_t from, uint32_t to) {
    // Whatever is neither kI420 nor kYuy2 goes to swscale as BGR24, so a new format in the
    // registrations needs its own case here.
    const auto name = [](uint32_t format) {
        return format == kI420   ? AV_PIX_FMT_YUV420P
               : format == kYuy2 ? AV_PIX_FMT_YUYV422
                                 : AV_PIX_FMT_BGR24;
    };
    const auto source = Scene(from), destination = AllocImage(to, kWidth, kHeight);
    // Both sides have the same size, so swscale changes only the format. The context is built
    // once, outside the timing, and freed by the pointer's deleter.
    const std::unique_ptr<SwsContext, decltype(&sws_freeContext)> context{
        sws_getContext(kWidth, kHeight, name(from), kWidth, kHeight, name(to), SWS_FAST_BILINEAR,
                       nullptr, nullptr, nullptr),
        sws_freeContext};
    const int in[] = {int(source.stride[0]), int(source.stride[1]), int(source.stride[2])};
    const int out[] = {int(destination.stride[0]), int(destination.stride[1]),
                       int(destination.stride[2])};
    for (auto _ : state) {
        // 0 and kHeight hand over the whole picture as a single slice.
        sws_scale(context.get(), source.plane.data(), in, 0, kHeight, destination.plane.data(),
                  out);
        benchmark::ClobberMemory();
    }
}

void Copy(benchmark::State& state, uint32_t format) {
    const auto source = Scene(format), destination = AllocImage(format, kWidth, kHeight);
    const uint32_t size = GetImageBufferSize(format, kWidth, kHeight);
    for (auto _ : state) {
        // One run from plane 0 is enough for the formats registered below, as RGB24 and YUY2 keep
        // all their pixels in one plane.
        std::memcpy(destination.plane[0], source.plane[0], size);
        benchmark::ClobberMemory();
    }
}

// What a camera sends, with chroma in every row as most do.
std::vector<uint8_t> CameraPicture() {
    return Jpeg(Scene(kYuv422P));
}

void ConvertJpeg(benchmark::State& state, uint32_t to) {
    const auto jpeg = CameraPicture();
    const auto destination = AllocImage(to, kWidth, kHeight);
    // A refusal in the loop below turns the row into an error, as a converter that gives up early
    // would otherwise look very fast.
    const auto stage = FindColorConverter(kMjpg, to);
    for (auto _ : state)
        if (!stage(JpegView(jpeg, kWidth, kHeight), destination)) state.SkipWithError("refused");
}

void DecodeJpeg(benchmark::State& state) {
    const auto jpeg = CameraPicture();
    const AVCodec* codec = avcodec_find_decoder(AV_CODEC_ID_MJPEG);
    AVCodecContext* context = avcodec_alloc_context3(codec);
    // Must be set before the codec is opened. With frame threads the decoder would also hold
    // pictures back, and a packet would not give its frame at once.
    context->thread_count = 1;
    avcodec_open2(context, codec, nullptr);
    AVPacket* packet = av_packet_alloc();
    // Allocates the padding after the data that FFmpeg's decoders may read into, which the vector
    // doesn't have.
    av_new_packet(packet, int(jpeg.size()));
    std::memcpy(packet->data, jpeg.data(), jpeg.size());
    AVFrame* frame = av_frame_alloc();
    for (auto _ : state) {
        // The same packet goes in each round, and its frame must be fetched before the next one is
        // sent. Receiving releases the frame's earlier contents, so one AVFrame serves the whole
        // run.
        avcodec_send_packet(context, packet);
        if (avcodec_receive_frame(context, frame)) state.SkipWithError("refused");
    }
    av_frame_free(&frame);
    av_packet_free(&packet);
    avcodec_free_context(&context);
}

// To the size of a small window.
void Resize(benchmark::State& state) {
    const auto width = uint32_t(state.range(0)), height = uint32_t(state.range(1));
    const auto source = Scene(kRgb24), destination = AllocImage(kRgb24, width, height);
    for (auto _ : state) ResizeRGBBilinear(source.View(), destination, false);
}

void ScaleI420(benchmark::State& state) {
    const auto width = uint32_t(state.range(0)), height = uint32_t(state.range(1));
    const auto source = Scene(kI420), destination = AllocImage(kI420, width, height);
    for (auto _ : state) ScaleBilinear(source.View(), destination, true);
}

BENCHMARK_CAPTURE(Convert, I420ToRGB24, kI420, kRgb24);
BENCHMARK_CAPTURE(ConvertBySwscale, I420ToRGB24, kI420, kRgb24);
BENCHMARK_CAPTURE(Copy, RGB24, kRgb24);
BENCHMARK_CAPTURE(Convert, I420ToYUY2, kI420, kYuy2);
BENCHMARK_CAPTURE(ConvertBySwscale, I420ToYUY2, kI420, kYuy2);
BENCHMARK_CAPTURE(Copy, YUY2, kYuy2);
BENCHMARK_CAPTURE(Convert, RGB24ToI420, kRgb24, kI420);
BENCHMARK_CAPTURE(ConvertBySwscale, RGB24ToI420, kRgb24, kI420);
BENCHMARK_CAPTURE(ConvertJpeg, ToI420, kI420);
BENCHMARK_CAPTURE(ConvertJpeg, ToRGB24, kRgb24);
BENCHMARK(DecodeJpeg);
// The first two sizes shrink the picture, and the last doubles both sides of 640x480.
BENCHMARK(Resize)->Args({352, 288})->Args({160, 120})->Args({1280, 960});
BENCHMARK(ScaleI420)->Args({352, 288})->Args({160, 120})->Args({1280, 960});

}  // namespace
