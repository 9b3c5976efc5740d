/*
 * Decodes an H.264 stream with FFmpeg. Decode gathers data in assembler_ until a picture is
 * complete, DecodePicture sends it to FFmpeg and Receive turns the frame that comes out into
 * picture_. Pictures may come out later than they went in, so their time, loss and refresh wait in
 * origins_, found again through the number sent as pts. Open has to come first, but the FFmpeg
 * context is made only with the first picture worth decoding and again after damage, from the
 * parameter sets seen so far.
 */
#include "vcodec/decoder/h264_stream_decoder.h"

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavutil/video_enc_params.h>
}

#include <algorithm>

// FFmpeg may read beyond the end of a packet, so the assembler has to leave this much room behind
// its data.
static_assert(tPictureAssembler::kPadding >= AV_INPUT_BUFFER_PADDING_SIZE);

void tH264StreamDecoder::tFree::operator()(AVCodecContext* context) const {
    avcodec_free_context(&context);
}
void tH264StreamDecoder::tFree::operator()(AVFrame* frame) const {
    av_frame_free(&frame);
}
void tH264StreamDecoder::tFree::operator()(AVPacket* packet) const {
    av_packet_free(&packet);
}

tH264StreamDecoder::tH264StreamDecoder() = default;
tH264StreamDecoder::~tH264StreamDecoder() = default;

bool tH264StreamDecoder::Open() {
    Close();
    frame_.reset(av_frame_alloc());
    packet_.reset(av_packet_alloc());
    return frame_ && packet_;
}

bool tH264StreamDecoder::OpenFfmpeg() {
    const AVCodec* codec = avcodec_find_decoder(AV_CODEC_ID_H264);
    context_.reset(codec ? avcodec_alloc_context3(codec) : nullptr);
    if (!context_) return false;
    context_->thread_count = 1;                 // more would hold pictures back
    context_->apply_cropping = 0;               // it isn't exact for planes that must stay aligned
    context_->log_level_offset = AV_LOG_TRACE;  // damage is no news for the client's console
    context_->flags |= AV_CODEC_FLAG_LOW_DELAY | AV_CODEC_FLAG_OUTPUT_CORRUPT;
    ExportQuantisers(exports_quantisers_);

    // A new context hasn't seen the sets that came earlier, so it gets them here. It frees
    // extradata itself, hence FFmpeg's allocator.
    const std::vector<uint8_t> sets = assembler_.ParameterSets().All();
    if (!sets.empty()) {
        context_->extradata =
            static_cast<uint8_t*>(av_mallocz(sets.size() + AV_INPUT_BUFFER_PADDING_SIZE));
        if (!context_->extradata) return false;
        std::copy(sets.begin(), sets.end(), context_->extradata);
        context_->extradata_size = int(sets.size());
    }
    had_errors_ = false;
    return avcodec_open2(context_.get(), codec, nullptr) == 0;
}

void tH264StreamDecoder::Close() {
    context_.reset();
    share_.Resize(0);
    assembler_ = {};
    was_fed_key_picture_ = had_key_picture_ = false;
    refresh_end_.reset();
    origin_ = {};
    picture_ = {};
}

tH264StreamDecoder::tResult tH264StreamDecoder::Decode(const tInput& input) {
    tResult result;
    if (!frame_) return {tOutcome::Failed, 0};
    if (input.after_loss) assembler_.OnLoss();
    do {
        const auto rest = input.data.subspan(result.consumed);
        const size_t taken = assembler_.Append(rest, input.ends_picture);
        result.consumed += taken;
        // Data that only end the last picture aren't taken, and so their time doesn't replace that
        // picture's own.
        if (taken > 0 && input.time != kVcNoTime) origin_.time = input.time;
        origin_.after_loss |= input.after_loss;  // also when what was lost is the picture's end
        if (!assembler_.IsComplete()) break;
        const tOutcome outcome = DecodePicture();
        result.has_errors |= is_broken_;
        assembler_.StartNext();
        origin_ = {};
        // A failure must not cost the data of the next picture.
        if (outcome != tOutcome::NoPicture) result.outcome = outcome;
    } while (result.outcome != tOutcome::Picture && result.consumed < input.data.size());
    return result;
}

tH264StreamDecoder::tOutcome tH264StreamDecoder::DecodePicture() {
    // Every early return below counts as broken; just a picture that gets through to Receive is
    // judged by its result.
    is_broken_ = true;
    if (assembler_.IsRefused()) return tOutcome::Failed;
    const bool can_begin = assembler_.IsKey() || assembler_.RefreshEnd();
    if (!assembler_.HasSlices() || (!was_fed_key_picture_ && !can_begin)) {
        return tOutcome::NoPicture;
    }
    // FFmpeg keeps coefficients of a macroblock that broke off and adds them to a later one.
    const bool must_open = !context_ || (had_errors_ && assembler_.IsKey());
    // FFmpeg changes the size with any picture, not only with key pictures.
    if (!share_.Resize(int64_t(assembler_.Macroblocks()))) return tOutcome::Failed;
    if (must_open && !OpenFfmpeg()) return tOutcome::Failed;

    const auto data = assembler_.Picture();
    // The packet borrows the bytes; without a buffer reference FFmpeg makes its own copy, so the
    // assembler can go on afterwards.
    packet_->data = const_cast<uint8_t*>(data.data());
    packet_->size = int(data.size());
    packet_->pts = sent_;
    origin_.ends_refresh = EndsRefresh();
    // The slots are used in a circle, so a picture has to come out before origins_.size() later
    // ones have gone in.
    origins_[size_t(sent_++) % origins_.size()] = origin_;
    const bool was_taken = avcodec_send_packet(context_.get(), packet_.get()) == 0;
    // It missed the sets of pictures that weren't decoded, and may still have larger ones.
    const int64_t columns = context_->coded_width / 16, rows = context_->coded_height / 16;
    // The share covers the assembler's count. If that is 3600, for 1280 x 720, but FFmpeg works at
    // 1920 x 1088, which is 120 * 68 = 8160, the context is given up, and decoding waits for a
    // picture that can begin anew.
    if (columns * rows > int64_t(assembler_.Macroblocks())) {
        context_.reset();
        was_fed_key_picture_ = had_key_picture_ = false;
        return tOutcome::Failed;
    }
    const tOutcome outcome = was_taken ? Receive() : tOutcome::Failed;
    // With reordered pictures it comes out only after later ones went in.
    was_fed_key_picture_ = had_key_picture_ || outcome != tOutcome::Failed;
    is_broken_ = outcome == tOutcome::Failed || frame_->decode_error_flags != 0;
    had_errors_ |= is_broken_;
    if (is_broken_) refresh_end_.reset();
    return outcome;
}

// Whether all that was lost before is made good with the assembled picture.
bool tH264StreamDecoder::EndsRefresh() {
    // If a picture starts a refresh that ends at frame number 14, the answer is false until the
    // picture numbered 14 gives true once. A loss in between cancels the refresh, unless that
    // picture starts a new one.
    if (const auto end = assembler_.RefreshEnd()) {
        refresh_end_ = end;
    } else if (origin_.after_loss) {
        refresh_end_.reset();
    }
    if (refresh_end_ != assembler_.FrameNum()) return false;
    refresh_end_.reset();
    return true;
}

tH264StreamDecoder::tOutcome tH264StreamDecoder::Receive() {
    const int result = avcodec_receive_frame(context_.get(), frame_.get());
    // FFmpeg wants more data first, as with reordered pictures; this is no error.
    if (result == AVERROR(EAGAIN)) return tOutcome::NoPicture;
    const bool is_usable =
        frame_->format == AV_PIX_FMT_YUV420P || frame_->format == AV_PIX_FMT_YUVJ420P;
    if (result < 0 || !is_usable) return tOutcome::Failed;

    // The planes still belong to frame_ and are released by the next avcodec_receive_frame.
    picture_ = {};
    picture_.width = uint32_t(frame_->width);
    picture_.height = uint32_t(frame_->height);
    picture_.format = kI420;
    std::copy_n(frame_->data, 3, picture_.plane.begin());
    std::copy_n(frame_->linesize, 3, picture_.stride.begin());
    static_cast<tPictureView&>(picture_) = colours_.Bring(
        picture_, {frame_->format == AV_PIX_FMT_YUVJ420P || frame_->color_range == AVCOL_RANGE_JPEG,
                   frame_->colorspace == AVCOL_SPC_BT709});
#ifdef AV_FRAME_FLAG_KEY
    picture_.key_frame = (frame_->flags & AV_FRAME_FLAG_KEY) != 0;
#else  // before FFmpeg 6.1
    picture_.key_frame = frame_->key_frame;
#endif
    const tOrigin& origin = origins_[size_t(frame_->pts) % origins_.size()];
    picture_.key_frame |= origin.ends_refresh;
    if (picture_.key_frame) had_key_picture_ = true;
    // Pictures before the first key picture or refresh end may build on missing ones and aren't
    // shown.
    if (!had_key_picture_) return tOutcome::NoPicture;
    picture_.crop_left = int32_t(frame_->crop_left);
    picture_.crop_top = int32_t(frame_->crop_top);
    picture_.crop_right = int32_t(frame_->crop_right);
    picture_.crop_bottom = int32_t(frame_->crop_bottom);

    picture_.input_time = origin.time;
    // A key picture decoded without errors needs nothing that was lost, so the loss ends with it.
    const bool is_whole_key = picture_.key_frame && frame_->decode_error_flags == 0;
    picture_.after_loss = origin.after_loss && !is_whole_key;
    if (exports_quantisers_) ReadQuantisers();
    return tOutcome::Picture;
}

void tH264StreamDecoder::ExportQuantisers(bool on) {
    // Remembered for a context made later, as OpenFfmpeg calls this again.
    exports_quantisers_ = on;
    if (!on) quantisers_.clear();
    if (!context_) return;
    constexpr int kExport = AV_CODEC_EXPORT_DATA_VIDEO_ENC_PARAMS;
    context_->export_side_data = on ? kExport : 0;
}

void tH264StreamDecoder::ReadQuantisers() {
    const size_t columns = size_t(frame_->width + 15) / 16, rows = size_t(frame_->height + 15) / 16;
    quantisers_.assign(columns * rows, 0);
    const AVFrameSideData* side =
        av_frame_get_side_data(frame_.get(), AV_FRAME_DATA_VIDEO_ENC_PARAMS);
    if (!side) return;
    auto* params = reinterpret_cast<AVVideoEncParams*>(side->data);
    for (unsigned i = 0; i < params->nb_blocks; ++i) {
        const AVVideoBlockParams& block = *av_video_enc_params_block(params, i);
        // With 120 columns, a block at x 32, y 16 goes to 1 * 120 + 2 = 122.
        const size_t at = size_t(block.src_y / 16) * columns + size_t(block.src_x / 16);
        const int quantiser = std::clamp(params->qp + block.delta_qp, 0, 51);
        if (at < quantisers_.size()) quantisers_[at] = uint8_t(quantiser);
    }
}
