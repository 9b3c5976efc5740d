// Our encoder, as calls use it, beside x264 with its superfast preset: a page that scrolls, a
// camera that pans, a film that goes on after a pause, a still room through a camera that is noisy.
// 640x480 at 30 pictures a second and 800 kbit/s, at each of our speeds.
#include <benchmark/benchmark.h>

extern "C" {
#include <libavutil/opt.h>
}

#include <ctime>

#include "base/codec_types.h"
#include "vcodec/h264/packets/rtp_depacketizer.h"
#include "vcodec/reference_decoder.h"
#include "vcodec/scene.h"
#include "video/video_codec_manager.h"

namespace {

constexpr int kWidth = 640, kHeight = 480, kRate = 800'000, kPerSecond = 30;
// Pictures 30 to 239 count for quality and queue, 210 in all; the processor times also take in the
// first 30.
constexpr int kStart = 1 * kPerSecond, kEnd = 8 * kPerSecond;  // what is measured

using tBytes = std::vector<uint8_t>;

// Counts the calling thread alone. Work on other threads would not show, so x264 has to keep to
// its one thread below.
double ProcessorSeconds() {
    timespec time{};
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return double(time.tv_sec) + 1e-9 * double(time.tv_nsec);
}

class tOurs : tiVideoPacketSink {
public:
    explicit tOurs(tVideoCodecParams::Speed speed) {
        tVideoCodecParams params;
        params.speed = speed;
        params.codedSize = {kWidth, kHeight};
        params.sourceFormat = MakeImageFormat(kI420, kWidth, kHeight);
        params.frameRate = {kPerSecond, 1};
        params.bitRate = kRate;
        encoder_->SetParams(params);
    }

    // EncodeRTP hands its packets to PushPacket, which appends them to stream_; so that is emptied
    // first, and must be complete when the call returns. Time is in milliseconds: pictures 0, 1, 2
    // and 3 get 1000, 1033, 1066 and 1100.
    tBytes Code(tTestPicture& picture, int number) {
        tPictureView view{MakeImageFormat(kI420, kWidth, kHeight), {}, 0};
        for (int plane = 0; plane < 3; ++plane) view.plane[plane] = picture.Plane(plane);
        stream_.clear();
        encoder_->EncodeRTP(view, uint32_t(1000 + number * 1000 / kPerSecond), *this, false);
        return stream_;
    }

private:
    // Back from a payload to a byte stream.
    bool PushPacket(RTP_Packet* packet) override {
        const std::span payload(packet->payload, packet->payloadSize);
        const size_t size = stream_.size();
        // Grows the stream by the room the payload asks for, then cuts it to what was written.
        // Both sizes count from the old end, so earlier packets of the picture stay.
        stream_.resize(size + h264_rtp_unpack_size(payload));
        stream_.resize(size + h264_rtp_unpack(std::span(stream_).subspan(size), payload));
        return true;
    }

    const std::unique_ptr<tiVideoEncoder> encoder_ =
        tVideoCodecManagerImpl().CreateEncoder(CT_VIDEO_H264, nullptr);
    tBytes stream_;
};

class tX264 {
public:
    tX264() {
        const AVCodec* codec = avcodec_find_encoder_by_name("libx264");
        if (!codec) return;
        context_ = avcodec_alloc_context3(codec);
        context_->width = kWidth;
        context_->height = kHeight;
        context_->pix_fmt = AV_PIX_FMT_YUV420P;
        context_->time_base = {1, kPerSecond};
        context_->gop_size = 1 << 20;
        context_->bit_rate = context_->rc_max_rate = kRate;
        context_->rc_buffer_size = kRate / 2;
        context_->thread_count = 1;
        // FFmpeg adds this to a message's level: an error, 16, becomes 72 and lies beyond the
        // default limit of 32.
        context_->log_level_offset = AV_LOG_TRACE;  // silent
        av_opt_set(context_->priv_data, "preset", "superfast", 0);
        av_opt_set(context_->priv_data, "tune", "zerolatency", 0);
        av_opt_set(context_->priv_data, "profile", "baseline", 0);
        is_open_ = avcodec_open2(context_, codec, nullptr) == 0;
    }
    ~tX264() {
        av_packet_free(&packet_);
        av_frame_free(&frame_);
        avcodec_free_context(&context_);
    }
    tX264(const tX264&) = delete;
    tX264& operator=(const tX264&) = delete;

    bool IsOpen() const { return is_open_; }

    // The frame borrows the picture's planes and owns no buffer, so freeing it leaves the samples
    // alone. If no packet comes out, the stream is empty.
    tBytes Code(tTestPicture& picture, int number) {
        frame_->format = AV_PIX_FMT_YUV420P;
        frame_->width = kWidth;
        frame_->height = kHeight;
        frame_->pts = number;
        for (int plane = 0; plane < 3; ++plane) {
            frame_->data[plane] = picture.Plane(plane);
            frame_->linesize[plane] = plane == 0 ? kWidth : kWidth / 2;
        }
        avcodec_send_frame(context_, frame_);
        if (avcodec_receive_packet(context_, packet_) != 0) return {};
        const tBytes stream(packet_->data, packet_->data + packet_->size);
        av_packet_unref(packet_);
        return stream;
    }

private:
    AVCodecContext* context_ = nullptr;
    AVFrame* frame_ = av_frame_alloc();
    AVPacket* packet_ = av_packet_alloc();
    bool is_open_ = false;
};

// What a receiver sees, and how long pictures wait on a line of 1.2 times the rate.
class tViewer {
public:
    void See(const tBytes& stream, tTestPicture& picture, int number) {
        constexpr double kLine = 1.2 * kRate;
        // The line carries 960000 / 30 = 32000 bits in the time of a picture. One of 6000 bytes on
        // an empty line leaves 48000 - 32000 = 16000 bits, a wait of 16.7 ms. The floor of 0 is
        // there because an idle line saves nothing up.
        waiting_ = std::max(waiting_ + 8 * double(stream.size()) - kLine / kPerSecond, 0.0);
        const tPictureView seen = decoder_.Decode(stream);
        // Earlier pictures still have to pass through the decoder and the queue, since later ones
        // build on both.
        if (number < kStart) return;
        longest_ = std::max(longest_, waiting_ / kLine);
        ++pictures_;
        // A picture that didn't come out is counted but adds 0 dB, so it pulls the mean down.
        if (!seen.plane[0]) return;
        double sum = 0;
        for (int y = 0; y < kHeight; ++y) {
            for (int x = 0; x < kWidth; ++x) {
                const int off =
                    seen.plane[0][y * seen.stride[0] + x] - picture.Plane(0)[y * kWidth + x];
                sum += off * off;
            }
        }
        // Peak signal-to-noise ratio of the brightness. A mean squared error of 1 gives 48.1 dB;
        // the floor of 1 for the sum keeps an exact copy finite, at 103 dB.
        decibels_ += 10 * std::log10(255.0 * 255 * kWidth * kHeight / std::max(sum, 1.0));
    }
    void Report(benchmark::State& state, const std::string& name) const {
        state.counters[name + "_dB"] = decibels_ / pictures_;
        state.counters[name + "_queue_ms"] = 1000 * longest_;
    }

private:
    tReferenceDecoder decoder_;
    double waiting_ = 0, longest_ = 0, decibels_ = 0;
    int pictures_ = 0;
};

void Scroll(tTestPicture& picture, int number) {
    DrawText(picture, 6 * std::max(0, number - kStart));
}

// Ground with large and small spots, none like another.
double Ground(double x, double y) {
    double value = 128;
    // Three grids of random values, blended between their corners and added up. The heights sum to
    // 110, so the result stays within 18 and 238.
    for (const auto& [size, height] : {std::pair(97.0, 60.0), {23.0, 36.0}, {5.0, 14.0}}) {
        const auto column = int(std::floor(x / size)), row = int(std::floor(y / size));
        // A corner's value, from -1 to 1, hangs on its column and row alone: neighbouring cells
        // agree at their shared edge, and the ground keeps its spots as it moves from picture to
        // picture.
        const auto spot = [&](int dx, int dy) {
            uint32_t hash = uint32_t(column + dx) * 73856093u ^ uint32_t(row + dy) * 19349663u;
            hash = (hash ^ hash >> 13) * 0x5BD1E995u;
            return (hash >> 16 & 255) / 127.5 - 1;
        };
        const double right = x / size - column, down = y / size - row;
        const double upper = spot(0, 0) * (1 - right) + spot(1, 0) * right;
        const double lower = spot(0, 1) * (1 - right) + spot(1, 1) * right;
        value += height * (upper * (1 - down) + lower * down);
    }
    return value;
}

// The view moves 7.3 samples across and 2.6 down with each picture, so the ground never shifts by
// whole samples from one picture to the next.
void Pan(tTestPicture& picture, int number) {
    uint8_t* out = picture.Plane(0);
    for (int y = 0; y < kHeight; ++y) {
        for (int x = 0; x < kWidth; ++x) {
            *out++ = uint8_t(std::clamp(Ground(x + 7.3 * number, y + 2.6 * number), 0.0, 255.0));
        }
    }
    // After the loop, out stands at the end of the brightness; the rest, both colour planes,
    // becomes a neutral 128.
    std::fill(out, picture.samples.data() + picture.samples.size(), uint8_t(128));
}
void Pause(tTestPicture& picture, int number) {
    // Pictures 30 to 210 all show step 90, as paused grows along with number. Then it stays at
    // 180, and picture 211 goes on with 93.
    const int paused = std::clamp(number - kStart, 0, 6 * kPerSecond);
    DrawScene(picture, 2, 3 * (number - paused));
}

void Noise(tTestPicture& picture, int number) {
    DrawScene(picture, 2, 0);
    // The picture's number is the seed, so each speed gets the same noise.
    std::mt19937 random{uint32_t(number)};
    std::normal_distribution<float> noise(0, 2);
    for (uint8_t& sample : picture.samples) {
        sample = uint8_t(std::clamp(std::lround(sample + noise(random)), 0l, 255l));
    }
}

// One iteration is a whole film with fresh coders and viewers. Both coders get the same picture,
// and neither drawing nor decoding falls into the measured times. A time ratio below 1 means that
// ours took less.
void Films(benchmark::State& state, void (*draw)(tTestPicture&, int)) {
    for (auto _ : state) {
        tOurs ours(tVideoCodecParams::Speed(state.range()));
        tX264 x264;
        if (!x264.IsOpen()) return state.SkipWithError("this FFmpeg has no x264");
        tViewer of_ours, of_x264;
        tTestPicture picture(kWidth, kHeight);
        double our_time = 0, x264_time = 0;
        for (int number = 0; number < kEnd; ++number) {
            draw(picture, number);
            const double start = ProcessorSeconds();
            const tBytes our_stream = ours.Code(picture, number);
            const double middle = ProcessorSeconds();
            const tBytes x264_stream = x264.Code(picture, number);
            our_time += middle - start;
            x264_time += ProcessorSeconds() - middle;
            of_ours.See(our_stream, picture, number);
            of_x264.See(x264_stream, picture, number);
        }
        of_ours.Report(state, "ours");
        of_x264.Report(state, "x264");
        state.counters["time_ratio"] = our_time / x264_time;
    }
}

void Speeds(benchmark::internal::Benchmark* films) {
    films->ArgName("speed")->DenseRange(0, 2)->Iterations(1)->Unit(benchmark::kMillisecond);
}
BENCHMARK_CAPTURE(Films, Scroll, Scroll)->Apply(Speeds);
BENCHMARK_CAPTURE(Films, Pan, Pan)->Apply(Speeds);
BENCHMARK_CAPTURE(Films, Pause, Pause)->Apply(Speeds);
BENCHMARK_CAPTURE(Films, Noise, Noise)->Apply(Speeds);

}  // namespace
