/*
 * Decodes single JPEG pictures with FFmpeg and writes them as RGB24 or I420. Both converters call
 * Decode, which checks the pictures, runs the thread's own tMjpgDecoder and hands back a borrowed
 * frame with 4:2:0 or 4:2:2 chroma. Samples keep their full range up to there: the RGB path uses a
 * matrix made for it, the I420 path narrows each plane. The frame belongs to the decoder, so its
 * rows have to be read before the same thread decodes again.
 */
#include "image/mjpg_converters.h"

#include <cstring>

extern "C" {
#include <libavcodec/avcodec.h>
#include <libswscale/swscale.h>
}

#include "image/row_kernels.h"

namespace {

// FFmpeg's free functions take the address of a pointer and set it to null. Here that is the
// deleter's own copy, so the unique_ptr isn't touched.
template <auto kFree>
struct tFfmpegDeleter {
    template <typename T>
    void operator()(T* object) const {
        kFree(&object);
    }
};

// FFmpeg's decoder, kept open from picture to picture.
class tMjpgDecoder {
public:
    tMjpgDecoder() {
        const AVCodec* codec = avcodec_find_decoder(AV_CODEC_ID_MJPEG);
        context_.reset(avcodec_alloc_context3(codec));
        if (!context_) return;
        // Otherwise pictures that are cut off pass as whole ones.
        context_->err_recognition = AV_EF_EXPLODE;
        // Decode takes a frame out right after its packet went in; decoding frames in several
        // threads would deliver them later.
        context_->thread_count = 1;
        context_->log_level_offset = AV_LOG_MAX_OFFSET;  // it would write to the client's terminal
        if (avcodec_open2(context_.get(), codec, nullptr) < 0) context_.reset();
    }

    // Null when it is no whole picture; else it holds until the next call.
    const AVFrame* Decode(const uint8_t* data, uint32_t size) {
        // FFmpeg counts bytes in an int, so size and padding together must fit in one.
        if (!context_ || !packet_ || !frame_ || size > INT32_MAX - AV_INPUT_BUFFER_PADDING_SIZE ||
            !Store(data, size))
            return nullptr;
        const int sent = avcodec_send_packet(context_.get(), packet_.get());
        // Called even when sending failed, so that a frame that is ready isn't left to come out
        // with the next packet.
        const int received = avcodec_receive_frame(context_.get(), frame_.get());
        return sent == 0 && received == 0 ? WithUsualChroma() : nullptr;
    }

private:
    // Few cameras have other chroma than 4:2:0 and 4:2:2. Theirs is brought to the latter.
    const AVFrame* WithUsualChroma() {
        // Input and output are both named without the J of full range, so swscale sees equal
        // ranges and leaves the range of the samples alone.
        AVPixelFormat format;
        switch (frame_->format) {
            case AV_PIX_FMT_YUVJ420P:
            case AV_PIX_FMT_YUVJ422P:
                return frame_.get();
            case AV_PIX_FMT_YUVJ444P:
                format = AV_PIX_FMT_YUV444P;
                break;
            case AV_PIX_FMT_YUVJ440P:
                format = AV_PIX_FMT_YUV440P;
                break;
            case AV_PIX_FMT_YUVJ411P:
                format = AV_PIX_FMT_YUV411P;
                break;
            default:
                return nullptr;
        }
        const int width = frame_->width, height = frame_->height;
        // sws_getCachedContext reuses or frees the context it is given, so ownership has to be
        // released to it first.
        scaler_.reset(sws_getCachedContext(scaler_.release(), width, height, format, width, height,
                                           AV_PIX_FMT_YUV422P, SWS_BILINEAR, nullptr, nullptr,
                                           nullptr));
        if (!scaler_ || !usual_) return nullptr;
        if (usual_->width != width || usual_->height != height) {
            av_frame_unref(usual_.get());
            usual_->width = width;
            usual_->height = height;
            // Marked as full range, since the samples still are. Decode also tells by this format
            // that every row has chroma.
            usual_->format = AV_PIX_FMT_YUVJ422P;
            if (av_frame_get_buffer(usual_.get(), 0) < 0) {
                // Makes the next call allocate again; with the size left in place it would take
                // this frame for one with memory.
                usual_->width = 0;
                return nullptr;
            }
        }
        sws_scale(scaler_.get(), frame_->data, frame_->linesize, 0, height, usual_->data,
                  usual_->linesize);
        return usual_.get();
    }

    // FFmpeg reads a little past the end, and copies what isn't in a buffer of its own.
    bool Store(const uint8_t* data, uint32_t size) {
        const size_t needed = size_t{size} + AV_INPUT_BUFFER_PADDING_SIZE;
        // A buffer that the decoder still refers to isn't writable; it is replaced, not
        // overwritten.
        if (!packet_->buf || packet_->buf->size < needed || !av_buffer_is_writable(packet_->buf)) {
            av_buffer_unref(&packet_->buf);
            // Half as much again, so that somewhat larger pictures find room later.
            packet_->buf = av_buffer_alloc(needed + needed / 2);
            if (!packet_->buf) return false;
        }
        packet_->data = packet_->buf->data;
        packet_->size = static_cast<int>(size);
        std::memcpy(packet_->data, data, size);
        std::memset(packet_->data + size, 0, AV_INPUT_BUFFER_PADDING_SIZE);
        return true;
    }

    std::unique_ptr<AVCodecContext, tFfmpegDeleter<avcodec_free_context>> context_;
    std::unique_ptr<AVPacket, tFfmpegDeleter<av_packet_free>> packet_{av_packet_alloc()};
    std::unique_ptr<AVFrame, tFfmpegDeleter<av_frame_free>> frame_{av_frame_alloc()};
    std::unique_ptr<AVFrame, tFfmpegDeleter<av_frame_free>> usual_{av_frame_alloc()};
    // sws_freeContext takes the pointer itself, not its address, so tFfmpegDeleter doesn't fit.
    std::unique_ptr<SwsContext, decltype(&sws_freeContext)> scaler_{nullptr, sws_freeContext};
};

// The picture's planes, with the full range that JPEG samples have.
struct tDecoded {
    const AVFrame* frame = nullptr;
    bool chromaInEveryRow = false;

    explicit operator bool() const { return frame != nullptr; }
    const uint8_t* Row(int plane, uint32_t row) const {
        return frame->data[plane] + ptrdiff_t{row} * frame->linesize[plane];
    }
};

tDecoded Decode(const tPictureView& source, const tImage& destination) {
    if (!IsWholePicture(source) || !IsWholePicture(destination.View())) return {};
    // Opened at a thread's first picture and shared with no other thread, so it needs no lock.
    thread_local tMjpgDecoder decoder;
    const AVFrame* frame = decoder.Decode(source.plane[0], source.bytes);
    if (!frame || uint32_t(frame->width) != destination.width ||
        uint32_t(frame->height) != destination.height)
        return {};
    return {frame, frame->format == AV_PIX_FMT_YUVJ422P};
}

}  // namespace

bool ConvertMJPGToRGB24(const tPictureView& source, const tImage& destination) {
    const tDecoded decoded = Decode(source, destination);
    if (!decoded) return false;
    const auto& kernels = RowKernels();
    const uint32_t step = decoded.chromaInEveryRow ? 1 : 2;
    for (uint32_t y = 0; y < destination.height; y += step) {
        // In 4:2:0 two rows share one row of chroma. With a height of 5 the last turn has y = 4:
        // no partner, and chroma row 4 / 2 = 2.
        const bool pair = step == 2 && y + 1 < destination.height;
        uint8_t* out = destination.plane[0] + size_t{y} * destination.stride[0];
        kernels.yuvToRgb(kFullRangeToBgr,
                         {{decoded.Row(0, y), pair ? decoded.Row(0, y + 1) : nullptr},
                          decoded.Row(1, y / step),
                          decoded.Row(2, y / step)},
                         {out, pair ? out + destination.stride[0] : nullptr}, destination.width);
    }
    return true;
}

bool ConvertMJPGToI420(const tPictureView& source, const tImage& destination) {
    const tDecoded decoded = Decode(source, destination);
    if (!decoded) return false;
    for (int plane = 0; plane < 3; ++plane) {
        const auto& narrowing = plane == 0 ? kNarrowLuma : kNarrowChroma;
        const uint32_t width = GetPlaneRowBytes(kI420, plane, destination.width);
        const uint32_t rows = GetPlaneRows(kI420, plane, destination.height);
        // I420 has chroma for every second row only. Of 4:2:2 the rows between are dropped, not
        // averaged in.
        const uint32_t step = plane > 0 && decoded.chromaInEveryRow ? 2 : 1;
        for (uint32_t y = 0; y < rows; ++y) {
            uint8_t* out = destination.plane[plane] + size_t{y} * destination.stride[plane];
            RowKernels().narrow(narrowing, decoded.Row(plane, y * step), {out, width});
        }
    }
    return true;
}
