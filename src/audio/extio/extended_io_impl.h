#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "audio/extio/extended_input_impl.h"
#include "audio/extio/extended_output.h"
#include "audio/extio/gain_ramp.h"
#include "audio/extio/input.h"
#include "audio/extio/mix_graph.h"
#include "audio/extio/mixer_host.h"
#include "base/log.h"
#include "base/pool.h"
#include "media/extended_io.h"

// The switchboard between the devices and all who make or take sound. Who hears whom follows from
// the endpoints' types and parameters.
//
// Types: 0x10000 marks a reader, with 0x40000 a recorder; 0x20000 marks a source of sound, with
// 0x80000 a player. The last digit of recorders and players says whom they concern: 0 nobody
// (players are heard in the speaker), 1 every call, 2 those of their channel id, 3 those of their
// mix group.
//
// The mixer lock guards the endpoints and their parameters, the audio lock what sounds. Changing
// endpoints takes both, moving samples the audio lock alone. The processing lock is held by the
// reader that has the microphone's sound processed for all: that takes long, so whoever only moves
// samples doesn't take it.
class tExtendedIOImpl final : public tiExtendedIO, private tiMixSink {
public:
    tExtendedIOImpl(tLog& log, tLock& audioLock, tiMixerHost& host);
    ~tExtendedIOImpl() override;

    tiExtendedOutput* RegisterOutputChannel(uint32_t type, const tExtendedIOChannelParams& params,
                                            tiAudioSampleReader& source) override;
    tExtendedInput* RegisterInputChannel(uint32_t type,
                                         const tExtendedIOChannelParams& params) override;
    bool GetParams(tExtendedIOParams& params) override;
    bool SetParams(const tExtendedIOParams& params) override;
    bool HasEndpoints();  // that need the devices: not the inputs of channels that don't run
    bool HasReaders();    // the same, of inputs alone
    bool HasPlayers() const { return specialOutputs_ > 0; }
    void Cleanup();  // ends what its owners have left

    // For the devices' side.
    void SetDeviceRate(uint32_t rateCode);
    uint32_t GetDeviceRate() const { return deviceRate_.load(std::memory_order_relaxed); }
    void SetMicRate(uint32_t rateCode);
    void ApplyMicParams(std::span<int16_t> samples);
    // The next samples of the speaker's mix, at the device's rate. At most 2880 at once; returns
    // how many there are.
    size_t ReadSpeaker(std::span<float> out);
    // These two while the audio thread doesn't run.
    void SetMicrophoneOpen(bool open);
    void ResetInputs();
    void SignalInputs();  // under the audio lock

    // For the endpoints.
    tLog& Log() { return log_; }
    tLock& MixerLock() { return mixerLock_; }
    tLock& AudioLock() { return audioLock_; }
    tFairLock& ProcessingLock() { return processingLock_; }
    void DeleteInput(tExtendedInputImpl& input);
    void DeleteOutput(tExtendedOutput& output);
    void OnInputChanged(tExtendedInputImpl& input, uint32_t changed);
    void OnOutputChanged(tExtendedOutput& output, uint32_t changed);
    void UpdateRecorders();
    bool HearsMicrophone(const tExtendedInputImpl& input) const;
    void OnOutputStopped() { outputsStopped_ = true; }
    void PullForChannels(bool* speech);  // under the processing lock alone
    bool HasInputData() const { return host_.HasInputData(); }
    uint32_t MicRate() const { return microphone_.Rate(); }

private:
    static constexpr uint32_t kSpeakerType = 0x100001;
    static constexpr size_t kSpeakerStore = 3840;

    uint32_t GetType() const override { return kSpeakerType; }
    bool IsActive() const override { return true; }
    uint32_t GetRate() const override { return GetDeviceRate(); }
    void Push(const tAudioBlockRef& block, bool jumps) override;

    std::optional<float> LinkGain(const tiMixSource& source, const tiMixSink& sink) const;
    static std::optional<float> LinkGain(const tExtendedOutput& output,
                                         const tExtendedInputImpl& input);
    bool UpdateLink(tiMixSource& source, tiMixSink& sink, bool regain);
    void UpdateSourceLinks(tiMixSource& source, bool regain);
    void UpdateSinkLinks(tExtendedInputImpl& input, bool regain);
    void UpdateMixActivity(tExtendedInputImpl& input);
    void RecountSpecialOutputs();
    void RecountSpecialOutputs(tExtendedInputImpl& input);
    void TakeOut(tExtendedOutput& output);
    void CleanupStoppedOutputs();
    bool IsRead() const;
    bool IsEmpty() const;

    tLog& log_;
    tLock& audioLock_;
    tiMixerHost& host_;
    tLock mixerLock_{LockRank::Mixer, "mixer"};
    tFairLock processingLock_{LockRank::AudioProcessing, "audio processing"};
    tExtendedIOParams params_;
    std::atomic<bool> micMute_{false};
    std::atomic<float> micGain_{1.0f};
    tGainRamp micRamp_{false};  // the audio thread's
    std::atomic<uint32_t> deviceRate_{0};

    tBlockPool blocks_{sizeof(tAudioBlock), 16};
    tInput microphone_;
    bool micOpen_ = true;
    std::vector<std::unique_ptr<tExtendedInputImpl>> inputs_;
    // Those that ended stay here, out of the graph, until their owners delete them.
    std::vector<std::unique_ptr<tExtendedOutput>> outputs_;
    std::atomic<uint32_t> specialOutputs_{0};
    bool cleaning_ = false;  // owners hear of their outputs' end
    tMixGraph graph_;
    uint64_t position_ = 0;

    tSoundJoint speakerJoint_;
    tGainRamp speakerGain_{true};
    std::vector<float> speaker_;  // mixed, not yet read
    size_t speakerHeld_ = 0;
    std::atomic<bool> outputsStopped_{false};
};
