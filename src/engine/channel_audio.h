#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>

#include "media/ars_interface.h"
#include "media/decoder.h"
#include "media/extended_io.h"
#include "media/quelta_encoder.h"
#include "rtp/outgoing_queue.h"
#include "rtp/rx_stat.h"
#include "zelaudiolib.h"

class tMediaEngine;
class tSession;

// The sound half of a channel: encoder with its outgoing queue and its input from the mixer,
// decoder with the receive statistics. Under the channel lock, but for PushInput and what
// PushReceivedPacket is called by. The objects inside lock themselves.
class tChannelAudio {
public:
    // How one packet of a codec looks.
    struct tCodecInfo {
        uint32_t duration = 0;  // in 1/8000 s
        uint32_t pcmBytes = 0;
        uint32_t rateCode = 0;
    };

    tChannelAudio(tMediaEngine& engine, uint32_t handle, tSession& session);
    ~tChannelAudio();

    // False when something is missing or it is open already.
    bool Open(tiExtendedIO& io);
    void Close();
    void Reset();  // for the next call
    bool IsOpen() const { return encoder_ != nullptr; }
    void SetLogLevel(uint32_t level);

    // These are there while the part is open.
    tQueltaEncoder& Encoder() { return *encoder_; }
    Quelta::tDecoder& Decoder() { return *decoder_; }
    tOutgoingQueue& Queue() { return *queue_; }
    tExtendedInput& Input() { return *input_; }

    // Moves waiting samples from the mixer into the encoder, or away. On the encode thread.
    void PushInput(bool drop);
    void PushReceivedPacket(const RTP_Packet& packet);

    void AddParticipant(uint32_t id);
    void RemoveParticipant(uint32_t id);

    // A codec of another sample rate takes the mixer input with it.
    bool SetEncoderParams(const tAudioEncoderParams& params);
    // With codec type 0 the current codec, with 0 frames its current grouping.
    bool GetCodecInfo(uint32_t codecType, uint32_t frames, tCodecInfo& info) const;

    // The fields of the client's record, by its mask, which becomes what was handled.
    void GetParams(tZelChannelAudio& params) const;
    void SetParams(tZelChannelAudio& params);

    const tZelAudioArs& GetArsParams() const { return ars_; }
    uint32_t SetArsParams(const tZelAudioArs& params);
    bool IsArsEnabled() const { return ars_.enable != 0; }

private:
    bool OpenInput(tiExtendedIO& io);
    uint32_t GetEncoderRate() const;

    tMediaEngine& engine_;
    const uint32_t handle_;
    tSession& session_;

    std::unique_ptr<tOutgoingQueue> queue_;
    std::unique_ptr<tQueltaEncoder> encoder_;
    tExtendedInput* input_ = nullptr;  // the mixer's; released by Close
    tRxStatRegistry receiveStatistics_;
    std::unique_ptr<Quelta::tDecoder> decoder_;

    std::optional<uint32_t> lastInputMs_;
    tExtendedIOChannelParams inputParams_;
    std::atomic<uint32_t> inputRate_{0};  // the same code, for the encode thread
    tZelAudioArs ars_{0, 0, 60000, 2000, 34200};
};
