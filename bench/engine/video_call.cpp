// What a call's pictures cost beside their codec: 640x480 at 25 pictures a second.
#include <benchmark/benchmark.h>
#include <time.h>

#include <atomic>
#include <functional>
#include <mutex>
#include <thread>

#include "base/codec_types.h"
#include "engine/client_kit.h"
#include "vcodec/scene.h"
#include "video/video_codec_manager.h"

namespace {

using Clock = std::chrono::steady_clock;

constexpr int kWidth = 640, kHeight = 480, kFilm = 24;
constexpr uint32_t kRate = 25, kBitRate = 1'000'000;

double ProcessorMs(clockid_t whose) {
    timespec time{};
    clock_gettime(whose, &time);
    return 1e3 * double(time.tv_sec) + 1e-6 * double(time.tv_nsec);
}

double Measure(clockid_t whose, const std::function<void()>& work) {
    const double before = ProcessorMs(whose);
    work();
    return ProcessorMs(whose) - before;
}

tTestPicture& Picture(size_t number) {
    static std::vector<tTestPicture> film = [] {
        std::vector<tTestPicture> pictures;
        for (int i = 0; i < kFilm; ++i) {
            DrawScene(pictures.emplace_back(kWidth, kHeight), 0, i < kFilm / 2 ? i : kFilm - 1 - i);
        }
        return pictures;
    }();
    return film[number % kFilm];
}

void GivePicture(void* number, tZelPicture* picture) {
    if (picture->width != kWidth) return;
    tTestPicture& next = Picture((*static_cast<std::atomic<uint32_t>*>(number))++);
    picture->pixels = ZEL_PIXELS_I420;
    for (int i = 0; i < 3; ++i) {
        picture->planes[i] = next.Plane(i);
        picture->strides[i] = i == 0 ? kWidth : kWidth / 2;
    }
}

struct Sent {
    Clock::time_point time;
    uint32_t kind;
    std::vector<uint8_t> bytes;
};

// A channel whose packets are kept.
class Channel {
public:
    explicit Channel(bool muted) {
        ZelVideoCreateChannel(&handle);
        tZelVideoEncoder encoder{};
        ZelVideoGetEncoderParams(handle, &encoder);
        encoder.width = kWidth;
        encoder.height = kHeight;
        encoder.frame_rate = kRate;
        encoder.bit_rate = kBitRate;
        ZelVideoSetEncoderParams(handle, &encoder);
        ZelVideoSetMute(handle, muted);
        tZelVideoStart start{};
        start.transport.to.application = {&Channel::OnSend, nullptr, this};
        ZelVideoStartChannel(handle, &start);
    }
    ~Channel() { ZelVideoDeleteChannel(handle); }

    std::vector<Sent> TakeSent() {
        const std::lock_guard guard(mutex_);
        return std::exchange(sent_, {});
    }

    uint32_t handle = 0;

private:
    static void OnSend(void* context, uint32_t kind, const void* data, uint32_t length, uint32_t) {
        auto& self = *static_cast<Channel*>(context);
        const auto* const bytes = static_cast<const uint8_t*>(data);
        const std::lock_guard guard(self.mutex_);
        self.sent_.push_back({Clock::now(), kind, {bytes, bytes + length}});
    }

    std::mutex mutex_;
    std::vector<Sent> sent_;
};

// In the rhythm in which they were sent.
template <typename Take>
void Replay(const std::vector<Sent>& packets, Take&& take) {
    const auto shift = Clock::now() - packets.front().time;
    for (const Sent& packet : packets) {
        std::this_thread::sleep_until(packet.time + shift);
        take(packet);
    }
}

struct Nowhere : tiVideoPacketSink {
    bool PushPacket(RTP_Packet*) override { return true; }
};

// The codec alone keeps the rhythm of a call too: without pauses its caches stay warm, and it takes
// a quarter less.
void EncodeAlone(uint32_t pictures) {
    const auto codec = tVideoCodecManagerImpl().CreateEncoder(CT_VIDEO_H264, nullptr);
    tVideoCodecParams params;
    params.codedSize = {kWidth, kHeight};
    params.sourceFormat = MakeImageFormat(kI420, kWidth, kHeight);
    params.frameRate = {kRate, 1};
    params.bitRate = kBitRate;
    codec->SetParams(params);
    Nowhere sink;
    const auto begin = Clock::now();
    for (uint32_t i = 0; i < pictures; ++i) {
        const uint32_t ms = i * 1000 / kRate;
        std::this_thread::sleep_until(begin + std::chrono::milliseconds(ms));
        tTestPicture& picture = Picture(i);
        const tPictureView view{MakeImageFormat(kI420, kWidth, kHeight),
                                {picture.Plane(0), picture.Plane(1), picture.Plane(2)},
                                0};
        codec->EncodeRTP(view, 1000 + ms, sink, false);
    }
}

uint32_t DecodeAlone(const std::vector<Sent>& packets) {
    const auto codec = tVideoCodecManagerImpl().CreateDecoder(CT_VIDEO_H264, nullptr);
    uint32_t pictures = 0;
    Replay(packets, [&](const Sent& sent) {
        if (sent.kind != ZEL_PACKET_RTP) return;
        RTP_Packet packet;
        packet.marker = sent.bytes[1] >> 7;
        packet.sequence = uint16_t(sent.bytes[2] << 8 | sent.bytes[3]);
        std::memcpy(&packet.rtpTimestamp, &sent.bytes[4], 4);  // only compared
        packet.payload = const_cast<uint8_t*>(sent.bytes.data()) + 12;
        packet.payloadSize = uint32_t(sent.bytes.size() - 12);
        if (!codec->DecodeRTP(packet)) return;
        tiVideoDecoder::Picture picture;
        while (codec->RetrieveFrame(picture)) ++pictures;
    });
    return pictures;
}

double Receive(const std::vector<Sent>& packets, bool shown) {
    const Channel channel(true);
    tVideoRenderParams target{};
    target.type = RENDER_TYPE_CALLBACK;
    target.frame = [](void*, const tZelPicture*, uint32_t, uint32_t) {};
    if (shown) ZelVideoSetRenderParams(channel.handle, 0, &target);
    return Measure(CLOCK_PROCESS_CPUTIME_ID, [&] {
        Replay(packets, [&](const Sent& packet) {
            ZelVideoPushMediaPacket(channel.handle, packet.kind, packet.bytes.data(),
                                    uint32_t(packet.bytes.size()));
        });
    });
}

// Processor time in ms for each second of a call. `rest` is what the engine adds to the codec,
// above two channels that are started and muted, in percent of the codec.
void VideoCall(benchmark::State& state) {
    const VirtualSound sound;
    ZelInit();
    std::atomic<uint32_t> number{0};
    ZelVideoSetCaptureInputCallback("film", GivePicture, &number);
    ZelVideoSetCaptureDevice("film");
    ZelVideoSetCaptureFrameRate(kRate);
    Picture(0);

    double muted = 0, encoder = 0, sending = 0, decoder = 0, receiving = 0, showing = 0;
    constexpr int kSeconds = 3;
    for (auto _ : state) {
        std::vector<Sent> packets;
        uint32_t pictures = 0;
        {
            const Channel channel(true);
            Sleep(200);
            muted += Measure(CLOCK_PROCESS_CPUTIME_ID, [] { Sleep(1000 * kSeconds); });
        }
        {
            Channel channel(false);
            const uint32_t before = number;
            sending += Measure(CLOCK_PROCESS_CPUTIME_ID, [] { Sleep(1000 * kSeconds); });
            packets = channel.TakeSent();
            pictures = number - before;
        }
        encoder += Measure(CLOCK_THREAD_CPUTIME_ID, [&] { EncodeAlone(pictures); });
        uint32_t decoded = 0;
        decoder += Measure(CLOCK_THREAD_CPUTIME_ID, [&] { decoded = DecodeAlone(packets); });
        if (decoded + 5 < pictures) state.SkipWithError("pictures were lost");
        receiving += Receive(packets, false);
        showing += Receive(packets, true);
    }
    ZelExit();
    const double seconds = double(state.iterations()) * kSeconds;
    state.counters["muted"] = muted / seconds;
    state.counters["encoder"] = encoder / seconds;
    state.counters["sending"] = sending / seconds;
    state.counters["decoder"] = decoder / seconds;
    state.counters["receiving"] = receiving / seconds;
    state.counters["showing"] = showing / seconds;
    state.counters["rest"] =
        100 * (sending + receiving - 2 * muted - encoder - decoder) / (encoder + decoder);
}
BENCHMARK(VideoCall)->Iterations(2)->Unit(benchmark::kSecond);

}  // namespace
