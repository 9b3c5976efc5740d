/*
 * Makes compressed test input: Jpeg() runs one picture through FFmpeg's encoder and returns the
 * bytes, and JpegView() wraps such bytes as a picture of format kMjpg.
 */
#pragma once

#include <cstdint>
#include <stdexcept>
#include <vector>

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavutil/opt.h>
}

#include "image/image.h"

// What a camera sends: FFmpeg's JPEG of a picture in kI420, kYuv422P or kYuv444P, whose samples
// have full range.
inline std::vector<uint8_t> Jpeg(const tImage& image) {
    // The J formats tell FFmpeg that samples use the full range. Anything but the first two
    // formats is taken as kYuv444P.
    const auto pixels = image.format == kI420      ? AV_PIX_FMT_YUVJ420P
                        : image.format == kYuv422P ? AV_PIX_FMT_YUVJ422P
                                                   : AV_PIX_FMT_YUVJ444P;
    const AVCodec* codec = avcodec_find_encoder(AV_CODEC_ID_MJPEG);
    AVCodecContext* context = avcodec_alloc_context3(codec);
    context->width = static_cast<int>(image.width);
    context->height = static_cast<int>(image.height);
    context->pix_fmt = pixels;
    context->time_base = {1, 25};
    // Fixes the quantiser at 2 instead of aiming at a bit rate, so little of the picture is lost.
    context->flags |= AV_CODEC_FLAG_QSCALE;
    context->global_quality = 2 * FF_QP2LAMBDA;

    // Uses the standard Huffman tables rather than ones fitted to the picture. It has to be set
    // before avcodec_open2.
    av_opt_set(context->priv_data, "huffman", "default", 0);

    AVFrame* frame = av_frame_alloc();
    frame->width = context->width;
    frame->height = context->height;
    frame->format = pixels;
    frame->quality = context->global_quality;
    for (int plane = 0; plane < 3; ++plane) {
        // The frame borrows the planes of the image, so av_frame_free below doesn't free them.
        frame->data[plane] = image.plane[plane];
        frame->linesize[plane] = static_cast<int>(image.stride[plane]);
    }
    AVPacket* packet = av_packet_alloc();
    std::vector<uint8_t> bytes;
    // The null frame ends the stream, so the encoder gives out what it holds. Any failing step
    // leaves bytes empty.
    if (avcodec_open2(context, codec, nullptr) == 0 && avcodec_send_frame(context, frame) == 0 &&
        avcodec_send_frame(context, nullptr) == 0 && avcodec_receive_packet(context, packet) == 0)
        bytes.assign(packet->data, packet->data + packet->size);
    av_packet_free(&packet);
    av_frame_free(&frame);
    avcodec_free_context(&context);
    // Thrown after everything from FFmpeg has been freed.
    if (bytes.empty()) throw std::runtime_error("no JPEG");
    return bytes;
}

// The view points into jpeg, which has to outlive it. Width and height are the caller's word and
// aren't read from the data; the length is passed along because compressed data has no strides to
// work it out from.
inline tPictureView JpegView(const std::vector<uint8_t>& jpeg, uint32_t width, uint32_t height) {
    return {{width, height, kMjpg, {}},
            {jpeg.data(), nullptr, nullptr},
            static_cast<uint32_t>(jpeg.size())};
}
