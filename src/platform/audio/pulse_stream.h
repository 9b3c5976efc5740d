#pragma once

#include <pulse/pulseaudio.h>

#include <array>
#include <span>

#include "platform/audio/audio.h"
#include "platform/audio/mono_mix.h"
#include "platform/audio/pcm_block_queue.h"
#include "platform/audio/pulse_support.h"
#include "platform/audio/stream_clock.h"

class PulseAudio;

class PulseStream : public PcmStream {
public:
    bool Start() override;
    void Stop() override;
    bool Queue(PcmBlock& block) override;
    bool Position(uint32_t& samples) override;
    Place GetPlace(const std::string& selected) override;
    uint32_t ExcessLatencyMs() override { return 0; }

    // Under the main loop's lock: waits until the server has made the stream.
    bool WaitUntilReady();

    void OnDeviceGone(uint32_t index);

    bool IsGone() const;
    // PA_INVALID_INDEX unless the server has it now.
    uint32_t Index() const { return IsGone() ? PA_INVALID_INDEX : pa_stream_get_index(stream_); }

protected:
    PulseStream(PulseAudio& owner, pa_context* context, uint32_t rate,
                const pa_channel_map* channels);

    // By the destructors of the last class. Afterwards no callback runs.
    void Close();

    // The server has just taken or brought sound. Then is the time to ask it how far the device is:
    // it may count in large steps.
    void OnExchange();

    // Samples by the server's count. It stands still soon after the device does.
    uint64_t DevicePosition() const;

    // After a standstill a server may catch up in a rush, and its count means little.
    bool IsSteady() const { return questionInterval_ > 100'000; }

    // All under the main loop's lock.
    // What the device has played or recorded when `buffered` frames lie between it and us.
    virtual int64_t PositionBehind(int64_t buffered, const pa_timing_info& timing) const = 0;
    virtual void Accept(PcmBlock&) {}
    virtual uint64_t Reached() = 0;
    virtual void ReturnBlocks() = 0;

    PulseAudio& owner_;
    const uint32_t rate_;
    pa_stream* stream_;
    PcmBlockQueue blocks_;
    uint64_t reported_ = 0;  // the last position

private:
    void Cork(bool cork);
    void OnTiming();

    StreamClock clock_{rate_};
    pa_usec_t lastExchange_ = 0;
    pa_usec_t nextQuestion_ = 0;
    pa_usec_t questionInterval_ = 0;
    uint32_t ownDevice_ = PA_INVALID_INDEX;
    uint32_t device_ = PA_INVALID_INDEX;  // that plays or records it now
    uint32_t deviceBefore_ = PA_INVALID_INDEX;
    pa_usec_t movedAt_ = 0;
    bool hasLostDevice_ = false;
};

class PulseRenderStream final : public PulseStream {
public:
    PulseRenderStream(PulseAudio& owner, const std::string& device, uint32_t rate);
    ~PulseRenderStream() override;

    uint32_t ExcessLatencyMs() override;

private:
    // A piece of the stream that was filled up with silence, counted from the stream's start.
    struct Silence {
        uint64_t begin = 0;
        uint64_t end = 0;
    };

    void Accept(PcmBlock& block) override;
    int64_t PositionBehind(int64_t buffered, const pa_timing_info& timing) const override;
    uint64_t Reached() override;
    void ReturnBlocks() override;

    void OnRequest(size_t bytes);
    void Serve(size_t bytes);
    void Fill(size_t bytes);
    void Write(size_t bytes);
    void Take(std::span<int16_t> out);
    void AddSilence(uint64_t count);
    uint64_t QueuedBefore(uint64_t position) const;
    void ForgetSilenceBefore(uint64_t position);
    uint64_t CycleSamples() const;
    bool HasLongCycles() const { return CycleSamples() >= rate_ / 100; }
    size_t Needed(size_t bytes) const;
    pa_usec_t Patience() const;

    PcmBlock* next_ = nullptr;  // to go to the server; earlier ones are being played
    uint32_t nextOffset_ = 0;
    uint64_t queued_ = 0;
    uint64_t written_ = 0;    // with silence
    uint64_t heard_ = 0;      // of what was queued, at the last position
    uint64_t reserve_ = 0;    // what it holds once it has all that it asked for
    pa_usec_t deadline_ = 0;  // of the server's request: then silence makes up what is missing
    pa_time_event* timer_ = nullptr;  // until then
    uint64_t oldSilence_ = 0;
    std::array<Silence, 64> silences_;
    uint32_t firstSilence_ = 0;
    uint32_t silenceCount_ = 0;
};

class PulseCaptureStream final : public PulseStream {
public:
    // It keeps the connection. On the one that also plays, some servers hold recorded sound back.
    PulseCaptureStream(PulseAudio& owner, PulseConnection connection, const std::string& device,
                       uint32_t rate);
    ~PulseCaptureStream() override;

    const std::string& Device() const { return device_; }

private:
    int64_t PositionBehind(int64_t buffered, const pa_timing_info& timing) const override;
    uint64_t Reached() override;
    void ReturnBlocks() override;

    void Read();
    void Put(const int16_t* data, size_t frames);

    PulseConnection connection_;
    const std::string device_;
    MonoMix mix_;
    uint32_t filled_ = 0;
    uint64_t taken_ = 0;
    uint64_t read_ = 0;  // with what was lost
};
