#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "vcodec/decoder/picture_assembler.h"
#include "vcodec/decoder/picture_budget.h"
#include "vcodec/decoder/received_colours.h"
#include "vcodec/frame.h"

struct AVCodecContext;
struct AVFrame;
struct AVPacket;

// FFmpeg's H.264 decoder behind a byte stream that arrives in pieces and with gaps. FFmpeg gets
// whole pictures only; each comes out in the call that ends it. Nothing does before the first key
// picture, or one from which on all is as good as behind a key picture: it counts as one.
class tH264StreamDecoder {
public:
    struct tInput {
        std::span<const uint8_t> data;
        int64_t time = kVcNoTime;
        bool after_loss = false;    // something before it is missing
        bool ends_picture = false;  // nothing of this picture follows
    };
    enum class tOutcome { NoPicture, Picture, Failed };
    struct tResult {
        tOutcome outcome = tOutcome::NoPicture;
        size_t consumed = 0;      // the rest must come again: it belongs to the next picture
        bool has_errors = false;  // something was wrong with a picture, whatever the outcome
    };

    tH264StreamDecoder();
    ~tH264StreamDecoder();

    // Forgets the stream. FFmpeg's decoder, which takes much memory, is made for the first key
    // picture. False when there is no memory.
    bool Open();
    void UseBudget(std::shared_ptr<tPictureBudget> budget) { share_.Use(std::move(budget)); }
    void Close();

    tResult Decode(const tInput& input);

    // The last picture, until the next call. `after_loss` isn't set for a key picture of which
    // nothing is missing.
    const tVcFrame& Picture() const { return picture_; }

    // Each macroblock's quantiser, 0 to 51, in raster order; empty unless asked for before.
    void ExportQuantisers(bool on);
    std::span<const uint8_t> Quantisers() const { return quantisers_; }

private:
    struct tFree {
        void operator()(AVCodecContext* context) const;
        void operator()(AVFrame* frame) const;
        void operator()(AVPacket* packet) const;
    };
    struct tOrigin {
        int64_t time = kVcNoTime;
        bool after_loss = false;
        bool ends_refresh = false;  // as good as a key picture
    };

    bool OpenFfmpeg();
    bool EndsRefresh();
    tOutcome DecodePicture();
    tOutcome Receive();
    void ReadQuantisers();

    std::unique_ptr<AVCodecContext, tFree> context_;
    std::unique_ptr<AVFrame, tFree> frame_;
    std::unique_ptr<AVPacket, tFree> packet_;
    tPictureShare share_;
    tPictureAssembler assembler_;
    bool was_fed_key_picture_ = false, had_key_picture_ = false;
    bool had_errors_ = false;
    bool is_broken_ = false;  // the last picture, also when it had nothing to decode
    bool exports_quantisers_ = false;
    std::optional<uint32_t> refresh_end_;  // frame_num of the picture from which on all is new

    tOrigin origin_;  // of the picture being assembled
    // Of those that FFmpeg has; a stream of another profile may hold some back.
    std::array<tOrigin, 32> origins_;
    int64_t sent_ = 0;

    tReceivedColours colours_;
    tVcFrame picture_;
    std::vector<uint8_t> quantisers_;
};
