#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "platform/lock.h"
#include "video/frame_source.h"
#include "video/receive/receive_context.h"
#include "video/receive/video_rx_buffer.h"
#include "video/receive/video_rx_stats.h"
#include "video/video_codec.h"

// As for codecs: SetParams takes what is there.
struct tVideoParticipantParams : tVideoDecoderParams {
    std::optional<bool> hideKeyPictures;  // they are decoded, but not shown
    std::optional<uint32_t> renderDelay;  // ms, on top of the jitter buffer's
    std::optional<uint32_t> rtxJBDelay;   // ms: longest wait for a lost packet; 0: never ask for it
};

struct tVideoParticipantInfo {
    uint32_t codecType = 0;  // 0: no decoder yet
    uint8_t payloadType = 255;
    bool hasPictures = false;  // at least one was shown
    uint32_t timestamp = 0;    // of the last picture shown, and when that was; both 0 before
    uint32_t shownAt = 0;
    uint32_t renderDelay = 0;  // with which it was shown
    bool needsIntra = false;   // the sender should be asked for a key picture, and is there
};

struct tVideoParticipantStats {
    tVideoRxStats::Totals totals;
    tVideoRxBuffer::Counters repair;
    tVideoRates rates;
    uint32_t jitter = 0;  // ms, like the next two
    uint32_t retransmitHold = 0;
    uint32_t bufferedSpan = 0;
};

// One remote person's video: packets in, pictures out to the listeners. Packets come on the
// transport thread and never wait for decoding; decode steps are made by one thread.
class tParticipantSink final : public tFrameSourceImpl {
public:
    tParticipantSink(uint32_t id, std::shared_ptr<tVideoReceiveContext> context);
    ~tParticipantSink() override;

    uint32_t GetId() const { return id_; }
    bool IsHeard() const { return heard_; }  // it has sent a packet
    // True when this may be the same person under another SSRC: it began to send after the other's
    // last packet, from the host that is called, and goes on.
    bool HasReplaced(const tParticipantSink& other) const;
    bool GoesOn() const;                 // for half a second, from the host that is called
    void BeginAnew() { isNew_ = true; }  // his next packet counts as the first for these two
    bool HasPaused() const;              // for so long that he was perhaps cut off from the call

    bool PushPacket(const RTP_Packet& packet);

    static constexpr uint32_t kLongestPause = 20;  // ms between decode steps
    // Gives the decoder all packets that are due, and the listeners all pictures. Returns the tick
    // of the next step. The caller holds no lock that a session needs.
    uint32_t ProcessDecode();

    // May wait while a picture is decoded, when the decoder's part of the record is concerned.
    bool SetParams(const tVideoParticipantParams& params);
    tVideoParticipantParams GetParams();
    // The render delay in effect. It follows the one that was set slowly, so that nobody notices.
    uint32_t GetRenderDelay() const { return renderDelay_; }

    tVideoParticipantInfo GetInfo();
    tVideoParticipantStats GetStatistics();
    void ResetStatistics();
    void RequestIntra() { SetIntraRequest(true); }

    // Called once, in a decode step without locks, with the size of the first picture. For those
    // who must know it before they show anything; today's renderers follow the format instead.
    using FirstPictureCallback = std::function<void(uint32_t width, uint32_t height)>;
    void SetFirstPictureCallback(FirstPictureCallback callback);

    // Starts anew with the next packet.
    void Reset();
    // The person is gone: listeners hear that the source closes, and nothing is decoded any more,
    // however long somebody keeps the object.
    void Close();

private:
    struct PendingPicture {
        tPictureView view;
        uint32_t presentation = 0;  // tick
        uint32_t timestamp = 0;     // 90 kHz
    };

    tPooledPacket Copy(const RTP_Packet& packet);
    void SetIntraRequest(bool wanted);
    void FollowRenderDelay();
    void PauseUntil(uint32_t due, uint32_t now);
    void NoteBufferEvents();
    void ResetDecoding();

    void DecodeDuePackets();
    void RebuildPackets();
    bool HasTimeForNext();
    bool TakePacket();
    void FeedDecoder();
    bool SetCodecType(uint32_t type);
    void RetrievePicture();
    bool Retrieve(tiVideoDecoder::Picture& picture);
    bool ShowPicture();
    void FinishPacket();

    void AnnounceFirstPicture();
    void ReportArrivals();
    void RequestPackets();

    const uint32_t id_;
    const std::shared_ptr<tVideoReceiveContext> context_;

    tLock decodeLock_{LockRank::VideoDecoding, "video decoding"};
    std::unique_ptr<tiVideoDecoder> decoder_;
    std::atomic<uint32_t> codecType_{0};  // 0: there is no decoder
    bool closed_ = false;
    tVideoDecoderParams decoderParams_;
    bool hideKeyPictures_ = false;
    tPooledPacket packet_;  // being decoded
    RTP_Packet timed_;      // the same, as the decoder sees it: its media time is the playing time
    bool leavesOut_ = false;  // the picture that began last
    std::optional<PendingPicture> pending_;
    tImageFormat format_;
    FirstPictureCallback firstPicture_;

    // Of the decode thread alone, and used again.
    std::vector<tPooledPacket> rebuilt_;
    std::vector<RTP_Packet> taken_;
    uint32_t nextStep_ = 0;
    uint32_t delayFollowedAt_ = 0;
    bool streamRestarted_ = false;
    uint32_t streamKey_ = 0;  // of the last packet, like the next
    uint32_t participantKey_ = 0;
    RTCP_Packet requests_;

    tLock bufferLock_{LockRank::ReceiveBuffer, "video receive buffer"};
    tVideoRxBuffer buffer_;
    tVideoRxStats stats_;

    tLock infoLock_{LockRank::ParticipantInfo, "video participant"};
    tVideoParticipantInfo info_;

    std::atomic<uint32_t> wantedRenderDelay_{0};
    std::atomic<uint32_t> renderDelay_{0};
    std::atomic<bool> wantsIntra_{true};
    std::atomic<bool> isWithinKey_{false};     // on a slow line the rest of it takes a while
    std::atomic<bool> hasKeyPictures_{false};  // the codec; clients' codecs have none
    std::atomic<bool> heard_{false};
    std::atomic<uint32_t> lastPacketAt_{0};
    std::atomic<bool> isNew_{true};
    std::atomic<uint32_t> beganAt_{0};
};
