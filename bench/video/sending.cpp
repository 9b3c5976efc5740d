/*
 * Sends the same looped film down two paths. CodecAlone calls the codec directly and drops its
 * packets in Nowhere; ChannelEncoder announces each picture through a frame source and then lets
 * the channel's encoder take one step, under a clock moved by hand. Both advance 40 ms a picture
 * and take their codec settings from Params, which also draws the film before the timing starts.
 */
#include <benchmark/benchmark.h>

#include "base/codec_types.h"
#include "vcodec/scene.h"
#include "video/send/ql_encoder.h"

// What a channel's encoder costs beside the codec alone: 640x480 at 25 pictures a second.

namespace {

constexpr int kWidth = 640, kHeight = 480, kFilm = 24;

std::vector<tTestPicture>& Film() {
    static std::vector<tTestPicture> film;
    // The second half runs backwards, 0 to 11 and then 11 to 0, so that the loop has no jump. Once
    // full, the film isn't changed again, and views of it stay valid.
    for (int i = int(film.size()); i < kFilm; ++i) {
        DrawScene(film.emplace_back(kWidth, kHeight), 0, i < kFilm / 2 ? i : kFilm - 1 - i);
    }
    return film;
}

tPictureView View(tTestPicture& picture) {
    return {{kWidth, kHeight, kI420, {kWidth, kWidth / 2, kWidth / 2}},
            {picture.Plane(0), picture.Plane(1), picture.Plane(2)},
            0};
}

tVideoCodecParams Params() {
    tVideoCodecParams params;
    params.codedSize = {kWidth, kHeight};
    params.sourceFormat = View(Film()[0]);
    params.bitRate = 1'000'000;
    return params;
}

struct Nowhere : tiVideoPacketSink {
    bool PushPacket(RTP_Packet*) override { return true; }
};

void CodecAlone(benchmark::State& state) {
    const auto codec = tVideoCodecManagerImpl().CreateEncoder(CT_VIDEO_H264, nullptr);
    codec->SetParams(Params());
    Nowhere sink;
    uint32_t time = 1000;
    size_t i = 0;
    for (auto _ : state) {
        codec->EncodeRTP(View(Film()[i++ % kFilm]), time += 40, sink, false);
    }
}
BENCHMARK(CodecAlone)->Unit(benchmark::kMicrosecond);

// Makes NotifyFrameReady callable from outside the class.
struct Camera : tFrameSourceImpl {
    using tFrameSourceImpl::NotifyFrameReady;
};

void ChannelEncoder(benchmark::State& state) {
    ManualClock clock;
    Camera camera;
    tPacketSinkFor line([](RTP_Packet&) { return true; });
    tQLEncoderImpl encoder(line, nullptr, clock);
    // With the argument 4 the scheme is 4, 1, 0; with 0 it is all zeros.
    encoder.SetParams({.codecType = CT_VIDEO_H264,
                       .codec = Params(),
                       .fec = tFecScheme{uint8_t(state.range(0)), uint8_t(state.range(0) / 4), 0}});
    encoder.SetFrameSource(&camera);
    size_t i = 0;
    for (auto _ : state) {
        clock.Advance(40);
        camera.NotifyFrameReady({View(Film()[i++ % kFilm]), clock.TickMs()});
        encoder.EncodeStep();
    }
}
BENCHMARK(ChannelEncoder)->ArgName("protected")->Arg(0)->Arg(4)->Unit(benchmark::kMicrosecond);

}  // namespace
