// What a call's pictures cost beside their codec: 640x480 at 25 pictures a second.
#include <benchmark/benchmark.h>
#include <time.h>

#include <algorithm>
#include <atomic>
#include <cstring>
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
constexpr int kSeconds = 5;
constexpr uint32_t kPayloadType = 100, kPayload = 1200;

double ProcessorMs(clockid_t whose) {
    timespec time{};
    clock_gettime(whose, &time);
    return 1e3 * double(time.tv_sec) + 1e-6 * double(time.tv_nsec);
}

// Processor time, so sleeping is free. With the thread's clock only the work of the calling thread
// counts, with the process's clock that of all threads.
double Measure(clockid_t whose, const std::function<void()>& work) {
    const double before = ProcessorMs(whose);
    work();
    return ProcessorMs(whose) - before;
}

tTestPicture& Picture(size_t number) {
    static std::vector<tTestPicture> film = [] {
        std::vector<tTestPicture> pictures;
        for (int i = 0; i < kFilm; ++i) {
            // The scene runs forward and then back: 0 to 11, then 11 to 0. The film can repeat
            // without a jump, which would cost the encoder extra bits.
            DrawScene(pictures.emplace_back(kWidth, kHeight), 0, i < kFilm / 2 ? i : kFilm - 1 - i);
        }
        return pictures;
    }();
    return film[number % kFilm];
}

void GivePicture(void* number, tZelPicture* picture) {
    // Another width gets no picture, since the planes below fit only this one.
    if (picture->width != kWidth) return;
    tTestPicture& next = Picture((*static_cast<std::atomic<uint32_t>*>(number))++);
    picture->pixels = ZEL_PIXELS_I420;
    for (int i = 0; i < 3; ++i) {
        // The planes point into the film, which lives as long as the program, so nothing is copied
        // here.
        picture->planes[i] = next.Plane(i);
        picture->strides[i] = i == 0 ? kWidth : kWidth / 2;
    }
}

struct Sent {
    Clock::time_point time;
    uint32_t kind;
    std::vector<uint8_t> bytes;
};

// The built-in codec with a clock, as a client's own. The speed of a shared machine changes by a
// third from one second to the next: only where the codec works can its share be told.
class TimedCodec : tiVideoPacketSink {
public:
    TimedCodec() {
        tVideoCodecParams params;
        params.codedSize = {kWidth, kHeight};
        params.sourceFormat = MakeImageFormat(kI420, kWidth, kHeight);
        params.frameRate = {kRate, 1};
        params.bitRate = kBitRate;
        // One byte less than a packet holds, for the marker that PushPacket puts in front.
        params.payloadSize = kPayload - 1;
        encoder_->SetParams(params);
    }

    // The record carries a pointer to this object, which must therefore stay in place until the
    // channel is deleted.
    tZelVideoCodec Record() { return {"timed", kPayloadType, Encode, Decode, nullptr, this}; }
    double Ms() const { return ms_; }

private:
    static uint32_t Encode(void* context, uint32_t, tZelVideoEncodeRequest* request) {
        auto& self = *static_cast<TimedCodec*>(context);
        if (!request) return 0;
        // Kept for PushPacket, which the encoder calls with each packet while EncodeRTP is still
        // running.
        self.request_ = request;
        const tImageFormat format = MakeImageFormat(kI420, kWidth, kHeight);
        auto* const luma = const_cast<uint8_t*>(request->picture);
        // The picture comes as one piece: 307200 bytes of luma, then two chroma planes of 76800
        // each.
        uint8_t* const chroma = luma + kWidth * kHeight;
        const tPictureView view{format, {luma, chroma, chroma + kWidth * kHeight / 4}, 0};
        // PushPacket takes the time spent in the engine off the same sum from within this call, so
        // what remains is the encoder's own.
        self.ms_ += Measure(CLOCK_THREAD_CPUTIME_ID, [&] {
            self.encoder_->EncodeRTP(view, self.time_ += 1000 / kRate, self, false);
        });
        return 0;
    }

    // The engine's work again. A client's decoder doesn't see the marker, so it goes in front.
    bool PushPacket(RTP_Packet* packet) override {
        ms_ -= Measure(CLOCK_THREAD_CPUTIME_ID, [&] {
            // The buffer holds the marker and up to 1199 bytes of payload, the limit set in the
            // constructor. A larger payload size there would run over its end.
            uint8_t payload[kPayload] = {uint8_t(packet->marker)};
            std::memcpy(payload + 1, packet->payload, packet->payloadSize);
            request_->packet(request_->cookie, payload, packet->payloadSize + 1, packet->marker);
        });
        return true;
    }

    static uint32_t Decode(void* context, uint32_t, tZelVideoDecodeRequest* request) {
        auto& self = *static_cast<TimedCodec*>(context);
        if (!request) return 0;
        RTP_Packet packet;
        packet.marker = request->payload[0];
        // The request's data has no header to read here, so packets are numbered as they come.
        packet.sequence = ++self.sequence_;
        packet.rtpTimestamp = self.time_;
        packet.payload = const_cast<uint8_t*>(request->payload) + 1;
        packet.payloadSize = request->size - 1;
        // Goes on only after a marker, so the packets of one picture share a timestamp: markers 0,
        // 0, 1 give t, t, t and the next packet t + 1.
        self.time_ += packet.marker;
        tiVideoDecoder::Picture picture;
        bool decoded = false;
        self.ms_ += Measure(CLOCK_THREAD_CPUTIME_ID, [&] {
            decoded = self.decoder_->DecodeRTP(packet) && self.decoder_->RetrieveFrame(picture);
        });
        // Most packets don't complete a picture. The request's picture is then left as it was.
        if (!decoded) return 0;
        request->picture = {kWidth, kHeight, ZEL_PIXELS_I420, {}, {}, 0};
        std::ranges::copy(picture.view.plane, request->picture.planes);
        std::ranges::copy(picture.view.stride, request->picture.strides);
        return 0;
    }

    const std::unique_ptr<tiVideoEncoder> encoder_ =
        tVideoCodecManagerImpl().CreateEncoder(CT_VIDEO_H264, nullptr);
    const std::unique_ptr<tiVideoDecoder> decoder_ =
        tVideoCodecManagerImpl().CreateDecoder(CT_VIDEO_H264, nullptr);
    tZelVideoEncodeRequest* request_ = nullptr;
    uint32_t time_ = 0;
    uint16_t sequence_ = 0;
    // Atomic because Run reads it from the benchmark's thread while the engine may be calling the
    // codec on another.
    std::atomic<double> ms_{0};
};

// A channel whose packets are kept.
class Channel {
public:
    explicit Channel(bool muted) {
        ZelVideoCreateChannel(&handle_);
        const tZelVideoCodec record = codec_.Record();
        // The codec is registered before the encoder's settings ask for it by name. Those are read
        // first and then changed, so fields not named here keep their values.
        ZelVideoRegisterCodec(handle_, &record, 0);
        tZelVideoEncoder encoder{};
        ZelVideoGetEncoderParams(handle_, &encoder);
        encoder.codec = record.name;
        encoder.payload_type = kPayloadType;
        encoder.width = kWidth;
        encoder.height = kHeight;
        encoder.frame_rate = kRate;
        ZelVideoSetEncoderParams(handle_, &encoder);
        ZelVideoSetMute(handle_, muted);
        tZelVideoStart start{};
        start.transport.to.application = {&Channel::OnSend, nullptr, this};
        ZelVideoStartChannel(handle_, &start);
    }
    // Runs before the members are destroyed, so codec, mutex and list still exist while the engine
    // lets go of the channel.
    ~Channel() { ZelVideoDeleteChannel(handle_); }

    uint32_t Handle() const { return handle_; }
    double CodecMs() const { return codec_.Ms(); }

    std::vector<Sent> TakeSent() {
        const std::lock_guard guard(mutex_);
        return std::exchange(sent_, {});
    }

private:
    static void OnSend(void* context, uint32_t kind, const void* data, uint32_t length, uint32_t) {
        auto& self = *static_cast<Channel*>(context);
        const auto* const bytes = static_cast<const uint8_t*>(data);
        const std::lock_guard guard(self.mutex_);
        // The bytes are copied, as they are needed after this call, and stamped with the time,
        // which Receive uses to repeat the rhythm.
        self.sent_.push_back({Clock::now(), kind, {bytes, bytes + length}});
    }

    TimedCodec codec_;
    uint32_t handle_ = 0;
    std::mutex mutex_;
    std::vector<Sent> sent_;
};

// In ms for each second.
struct Cost {
    double codec = 0, engine = 0;
};

Cost Run(const Channel& channel, const std::function<void()>& call) {
    // Both figures are processor time, so one can be taken from the other. If the process used
    // 3000 ms and the codec 2000 of them, a second costs 400 ms of codec and 200 ms of engine. The
    // call has to last kSeconds.
    const double before = channel.CodecMs();
    const double all = Measure(CLOCK_PROCESS_CPUTIME_ID, call);
    const double codec = channel.CodecMs() - before;
    return {codec / kSeconds, (all - codec) / kSeconds};
}

void Talk() {
    Sleep(1000 * kSeconds);
}

Cost Send(std::vector<Sent>& packets) {
    Channel channel(false);
    const Cost cost = Run(channel, Talk);
    // Taken after the measurement, with the channel still alive.
    packets = channel.TakeSent();
    return cost;
}

// In the rhythm in which the packets were sent. Counts the pictures that are shown, unless that is
// null.
Cost Receive(const std::vector<Sent>& packets, std::atomic<uint32_t>* shown) {
    const Channel channel(true);
    tVideoRenderParams target{};
    target.type = RENDER_TYPE_CALLBACK;
    target.target.context = shown;
    target.frame = [](void* count, const tZelPicture*, uint32_t, uint32_t) {
        ++*static_cast<std::atomic<uint32_t>*>(count);
    };
    if (shown) ZelVideoSetRenderParams(channel.Handle(), 0, &target);
    return Run(channel, [&] {
        // Moves the first packet to the present and keeps the gaps between the rest. There must be
        // at least one packet.
        const auto shift = Clock::now() - packets.front().time;
        for (const Sent& packet : packets) {
            std::this_thread::sleep_until(packet.time + shift);
            ZelVideoPushMediaPacket(channel.Handle(), packet.kind, packet.bytes.data(),
                                    uint32_t(packet.bytes.size()));
        }
    });
}

// What encoder and decoder take, and what the engine takes around them. `rest` is the latter, above
// two channels that are started and muted, in percent of the former.
void VideoCall(benchmark::State& state) {
    // Made before ZelInit, so the engine starts on virtual sound devices.
    const VirtualSound sound;
    ZelInit();
    std::atomic<uint32_t> number{0};
    ZelVideoSetCaptureInputCallback("film", GivePicture, &number);
    ZelVideoSetCaptureDevice("film");
    ZelVideoSetCaptureFrameRate(kRate);
    // Draws the whole film now, as otherwise the first captured picture would pay for it within
    // the measurement.
    Picture(0);
    for (auto _ : state) {
        // The temporary channel lives until the run is over and is deleted before the next one is
        // made.
        const Cost muted = Run(Channel(true), Talk);
        std::vector<Sent> packets;
        // The two are initialized in this order, so the packets are there when receiving starts.
        const Cost sending = Send(packets), receiving = Receive(packets, nullptr);
        std::atomic<uint32_t> shown{0};
        const Cost showing = Receive(packets, &shown);
        // At least 100 of about 125 pictures must be shown, which allows for the start and the end
        // of the call.
        if (shown < kRate * (kSeconds - 1)) state.SkipWithError("pictures were lost");

        state.counters["muted"] = muted.engine;
        state.counters["encoder"] = sending.codec;
        state.counters["sending"] = sending.engine;
        state.counters["decoder"] = receiving.codec;
        state.counters["receiving"] = receiving.engine;
        state.counters["showing"] = showing.engine;
        // The idle cost is taken off twice, once for each direction. With 30 and 25 ms for the
        // engine, 5 ms muted, and 300 and 100 ms for the codec: 100 * (55 - 10) / 400 = 11.25 %.
        state.counters["rest"] = 100 * (sending.engine + receiving.engine - 2 * muted.engine) /
                                 (sending.codec + receiving.codec);
    }
    ZelExit();
}
BENCHMARK(VideoCall)->Iterations(1)->Unit(benchmark::kSecond);

}  // namespace
