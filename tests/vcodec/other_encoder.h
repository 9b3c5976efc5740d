/*
 * Codes drawn scenes through FFmpeg, to give tests a stream from another encoder. It opens the
 * codec, sends one picture at a time, collects the packets that are ready and ends with a null
 * frame to flush. If the codec is missing or doesn't open, the stream stays empty.
 */
#pragma once

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavutil/opt.h>
}

#include <vector>

#include "vcodec/scene.h"

// A stream that isn't ours: x264's, usually Baseline with three slices to a picture, a key picture
// every ten. One byte stream for each picture; empty when this FFmpeg has no x264.
inline std::vector<std::vector<uint8_t>> EncodeWithX264(int width, int height, int pictures,
                                                        const char* profile = "baseline",
                                                        const char* params = "slices=3:ref=3") {
    std::vector<std::vector<uint8_t>> stream;
    const AVCodec* codec = avcodec_find_encoder_by_name("libx264");
    if (!codec) return stream;
    AVCodecContext* context = avcodec_alloc_context3(codec);
    context->width = width;
    context->height = height;
    context->pix_fmt = AV_PIX_FMT_YUV420P;
    context->time_base = {1, 25};
    context->gop_size = 10;
    context->bit_rate = 300000;
    context->thread_count = 1;
    context->log_level_offset = AV_LOG_TRACE;  // silent
    // Private options of the encoder, which have to be set before avcodec_open2 uses them.
    for (const auto& [name, value] :
         {std::pair("profile", profile), {"tune", "zerolatency"}, {"x264-params", params}}) {
        av_opt_set(context->priv_data, name, value, 0);
    }
    AVFrame* frame = av_frame_alloc();
    AVPacket* packet = av_packet_alloc();
    if (avcodec_open2(context, codec, nullptr) == 0) {
        tTestPicture picture(width, height);
        // One turn more than there are pictures, for the null frame. The scene changes every 15
        // pictures.
        for (int i = 0; i <= pictures; ++i) {
            if (i < pictures) DrawScene(picture, i / 15, i);
            frame->format = AV_PIX_FMT_YUV420P;
            frame->width = width;
            frame->height = height;
            frame->pts = i;
            for (int p = 0; p < 3; ++p) {
                // Points into picture without a buffer reference, so picture keeps ownership and
                // av_frame_free leaves its samples alone.
                frame->data[p] = picture.Plane(p);
                frame->linesize[p] = p == 0 ? width : picture.ChromaWidth();
            }
            avcodec_send_frame(context, i < pictures ? frame : nullptr);  // then what it held back
            // Ends on a nonzero result, which stands for a need of more input as well as for the
            // end of the stream.
            while (avcodec_receive_packet(context, packet) == 0) {
                stream.emplace_back(packet->data, packet->data + packet->size);
                av_packet_unref(packet);
            }
        }
    }
    av_packet_free(&packet);
    av_frame_free(&frame);
    avcodec_free_context(&context);
    return stream;
}
