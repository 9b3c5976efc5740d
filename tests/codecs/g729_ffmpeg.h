/*
 * Decodes G.729 with libavcodec, so that the project's own decoder can be compared with an
 * independent one. One object is one stream: the codec context carries its state from frame to
 * frame and from one Decode call to the next, so use a new object for unrelated sound.
 */
#pragma once

extern "C" {
#include <libavcodec/avcodec.h>
}

#include <cstdint>
#include <cstring>
#include <span>
#include <stdexcept>
#include <vector>

// Another decoder of G.729, which knows speech frames only. Its post-filter is its own.
class FfmpegG729 {
public:
    FfmpegG729() {
        context_ = avcodec_alloc_context3(avcodec_find_decoder(AV_CODEC_ID_G729));
        context_->sample_rate = 8000;
        av_channel_layout_default(&context_->ch_layout, 1);
        if (avcodec_open2(context_, nullptr, nullptr) < 0) throw std::runtime_error("no G.729");
    }
    ~FfmpegG729() {
        av_frame_free(&frame_);
        av_packet_free(&packet_);
        avcodec_free_context(&context_);
    }
    // The object owns three raw pointers, and a copy would free them a second time.
    FfmpegG729(const FfmpegG729&) = delete;
    FfmpegG729& operator=(const FfmpegG729&) = delete;

    // `coded` is any number of frames of 10 octets.
    std::vector<int16_t> Decode(std::span<const uint8_t> coded) {
        std::vector<int16_t> pcm;
        // Fewer than 10 octets at the end are left out.
        for (; coded.size() >= 10; coded = coded.subspan(10)) {
            av_new_packet(packet_, 10);
            std::memcpy(packet_->data, coded.data(), 10);
            avcodec_send_packet(context_, packet_);
            // Gives up this side's reference to the data, so the packet can be filled anew in the
            // next round.
            av_packet_unref(packet_);
            if (avcodec_receive_frame(context_, frame_) < 0) throw std::runtime_error("refused");
            const auto* samples = reinterpret_cast<const int16_t*>(frame_->data[0]);
            // Copied out, since the samples belong to frame_, which the next round reuses.
            pcm.insert(pcm.end(), samples, samples + frame_->nb_samples);
        }
        return pcm;
    }

private:
    AVCodecContext* context_;
    AVPacket* packet_ = av_packet_alloc();
    AVFrame* frame_ = av_frame_alloc();
};
