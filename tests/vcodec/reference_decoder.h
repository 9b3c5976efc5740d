/*
 * Decodes our streams with FFmpeg and compares the result with the encoder's own reconstruction.
 * After a picture is coded, AccessUnit turns the context's units into a byte stream,
 * tReferenceDecoder::Decode returns the planes, and FirstDifference names the first sample where
 * the two disagree. AccessUnit and Reconstruction read what the context holds of its latest
 * picture, so they must be called before the next one is coded.
 */
#pragma once

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavutil/log.h>
}

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "vcodec/h264/context.h"
#include "vcodec/lib/picture_layout.h"

// FFmpeg, as the judge of our streams: one picture in, one picture out.
class tReferenceDecoder {
public:
    tReferenceDecoder() {
        // Holds for the whole process, not just for this decoder.
        av_log_set_level(AV_LOG_QUIET);
        const AVCodec* codec = avcodec_find_decoder(AV_CODEC_ID_H264);
        context_.reset(avcodec_alloc_context3(codec));
        // Frame threads would delay the output, but Decode expects a picture right after its
        // packet.
        context_->thread_count = 1;
        // Keeps FFmpeg from cutting the frame; FirstDifference limits itself to the visible size
        // instead.
        context_->apply_cropping = 0;
        // Makes FFmpeg report errors it detects instead of passing over them. Like the other
        // options, it has to be set before avcodec_open2.
        context_->err_recognition = AV_EF_EXPLODE | AV_EF_CAREFUL;
        context_->flags |= AV_CODEC_FLAG_LOW_DELAY;
        avcodec_open2(context_.get(), codec, nullptr);
    }

    // The picture's planes, or nulls when there is none or it has errors.
    tPictureView Decode(std::span<const uint8_t> access_unit) {
        input_.assign(access_unit.begin(), access_unit.end());
        // FFmpeg may read past the end of a packet and wants zeros there. The resize appends them,
        // and packet_->size leaves them out.
        input_.resize(input_.size() + AV_INPUT_BUFFER_PADDING_SIZE);
        packet_->data = input_.data();
        packet_->size = int(access_unit.size());
        if (avcodec_send_packet(context_.get(), packet_.get()) < 0) return {};
        if (avcodec_receive_frame(context_.get(), frame_.get()) < 0) return {};
        if (frame_->decode_error_flags != 0) return {};
        tPictureView picture;
        std::copy_n(frame_->data, 3, picture.plane.begin());
        std::copy_n(frame_->linesize, 3, picture.stride.begin());
        return picture;
    }

    double PicturesPerSecond() const { return av_q2d(context_->framerate); }  // as announced

private:
    struct tFree {
        // FFmpeg's functions take the address of a pointer in order to null it; here that is the
        // local copy.
        void operator()(AVCodecContext* p) const { avcodec_free_context(&p); }
        void operator()(AVFrame* p) const { av_frame_free(&p); }
        void operator()(AVPacket* p) const { av_packet_free(&p); }
    };
    std::unique_ptr<AVCodecContext, tFree> context_;
    std::unique_ptr<AVFrame, tFree> frame_{av_frame_alloc()};
    std::unique_ptr<AVPacket, tFree> packet_{av_packet_alloc()};
    std::vector<uint8_t> input_;
};

// The picture just coded as a byte stream.
inline std::vector<uint8_t> AccessUnit(const h264e_context& ctx) {
    std::vector<uint8_t> stream;
    for (const h264e_nal& nal : ctx.nals) {
        const size_t start = stream.size();
        // Room for the worst case: a payload of zeros needs an escape byte after every two, so 100
        // bytes can become 150. The 8 cover the start code and header. The next line cuts the
        // stream to what was written.
        stream.resize(start + 8 + nal.payload.size() * 3 / 2);
        stream.resize(start + h264e_write_nal(std::span(stream).subspan(start), true, nal));
    }
    return stream;
}

// Where the picture just coded lies.
inline const h264e_picture& Reconstruction(const h264e_context& ctx) {
    const int slot = ctx.ref_request_last;
    // A picture that went into a reference slot is read from there, any other from recon.
    return slot < 0 ? ctx.recon : ctx.ref_slots[size_t(slot)].picture;
}

// The first sample that differs, as text; empty when there is none.
inline std::string FirstDifference(const tPictureView& expected, const tPictureView& picture,
                                   int width, int height) {
    // A failed Decode returns null planes and ends here, so it counts as a difference.
    if (!expected.plane[0] || !picture.plane[0]) return "no picture";
    for (int plane = 0; plane < 3; ++plane) {
        const int columns = plane == 0 ? width : vc_chroma_size(width);
        const int rows = plane == 0 ? height : vc_chroma_size(height);
        for (int y = 0; y < rows; ++y) {
            const uint8_t* a = expected.plane[plane] + ptrdiff_t(y) * expected.stride[plane];
            const uint8_t* b = picture.plane[plane] + ptrdiff_t(y) * picture.stride[plane];
            // Equals columns when the whole row agrees. Padding behind the row isn't compared, so
            // the strides may differ.
            const auto x = std::mismatch(a, a + columns, b).first - a;
            if (x == columns) continue;
            return "plane " + std::to_string(plane) + " at " + std::to_string(x) + ", " +
                   std::to_string(y);
        }
    }
    return {};
}

// Against the picture just coded, in its visible part.
inline std::string FirstDifference(const h264e_context& ctx, const tPictureView& decoded) {
    tPictureView ours;
    for (int plane = 0; plane < 3; ++plane) {
        ours.plane[plane] = Reconstruction(ctx).Plane(plane).data;
        ours.stride[plane] = Reconstruction(ctx).Plane(plane).pitch;
    }
    // Takes the size from the parameters, so samples that merely fill up the last macroblocks
    // don't count.
    return FirstDifference(ours, decoded, ctx.params.width, ctx.params.height);
}
