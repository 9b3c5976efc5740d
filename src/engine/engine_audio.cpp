#include "engine/engine_audio.h"

#include <strings.h>

#include <algorithm>
#include <string>

#include "base/rate_codes.h"
#include "base/text.h"
#include "codecs/builtin_codecs.h"
#include "codecs/codec_options.h"
#include "engine/media_engine.h"
#include "engine/process_state.h"

namespace {

constexpr uint32_t kInterfaceTypes[] = {1, 4, 5, 6, 7};

constexpr bool IsInterfaceType(uint32_t type) {
    return std::ranges::find(kInterfaceTypes, type) != std::end(kInterfaceTypes);
}

uint32_t CopyName(const std::string& name, std::span<char> out, uint32_t* length) {
    const size_t copied = SafeStrCpyLen(out.data(), name.c_str(), out.size());
    if (length) *length = static_cast<uint32_t>(copied);
    return ZEL_OK;
}

uint32_t Answer(bool accepted) {
    return accepted ? ZEL_OK : ZEL_FAILED;
}

// The client counts the duplex modes the other way round.
constexpr uint32_t kModes[] = {kHalfDuplexFd, kHalfDuplexTd, kSpeakerMute, kFullDuplex};
constexpr uint32_t kEchoPaths[] = {128, 256};
constexpr uint32_t kCustomMode = 16;  // the same on both sides

bool ModeFromClient(uint32_t mode, uint32_t& out) {
    if (mode != kCustomMode && mode >= std::size(kModes)) return false;
    out = mode == kCustomMode ? mode : kModes[mode];
    return true;
}

bool ModeToClient(uint32_t mode, uint32_t& out) {
    const auto found = std::ranges::find(kModes, mode);
    if (mode != kCustomMode && found == std::end(kModes)) return false;
    out = mode == kCustomMode ? mode : static_cast<uint32_t>(found - kModes);
    return true;
}

constexpr uint32_t kClientSolvaneFields =
    tSolvaneParams::kAecOn | tSolvaneParams::kMode | tSolvaneParams::kEchoPath |
    tSolvaneParams::kAutoMode | tSolvaneParams::kAecFreq | tSolvaneParams::kNlp |
    tSolvaneParams::kNoiseSupp | tSolvaneParams::kCng | tSolvaneParams::kGainControl;

// The mixer's fields stand four bits higher in the client's mask.
constexpr uint32_t kMixerFields = 0x3F0;
constexpr uint32_t kMixerShift = 4;

void OweValue(uint32_t owner, tZelValueCallback function, void* context, uint32_t value) {
    if (!function) return;
    EngineEvents().Post(owner, [function, context, value] {
        const tClientCallScope scope(ClientCall::Event);
        function(context, value);
    });
}

}  // namespace

class tEngineAudio::tWizardCallbacks final : public tiAudioWizardCallback {
public:
    void Set(const tZelWizardCallbacks& client) { client_ = client; }

    void Finished(uint32_t status) override {
        OweValue(kWizardEvents, client_.finished, client_.context, status);
    }
    void Progress(uint32_t percent) override {
        OweValue(kWizardEvents, client_.progress, client_.context, percent);
    }

private:
    tZelWizardCallbacks client_{};
};

class tEngineAudio::tDetectCallbacks final : public tiMicDetectListener {
public:
    void Set(const tZelDetectCallbacks& client) { client_ = client; }

    void OnProgress(uint16_t percent) override {
        OweValue(kMicDetectEvents, client_.progress, client_.context, percent);
    }
    void OnFinished() override { OweValue(kMicDetectEvents, client_.finished, client_.context, 0); }

private:
    tZelDetectCallbacks client_{};
};

tEngineAudio::tEngineAudio(tMediaEngine& engine)
    : tEngineComponent(engine, LockRank::AudioPart, "audio part"),
      wizardCallbacks_(std::make_unique<tWizardCallbacks>()),
      detectCallbacks_(std::make_unique<tDetectCallbacks>()) {}

tEngineAudio::~tEngineAudio() = default;

template <typename Call>
uint32_t tEngineAudio::WithControl(Call&& call) {
    const tLockGuard guard(lock_);
    if (!hub_) return ZEL_NO_ENGINE;
    return call(hub_->GetSpeechEnhControl());
}

template <typename Call>
uint32_t tEngineAudio::WithSystem(Call&& call) {
    const tLockGuard guard(lock_);
    if (!hub_) return ZEL_NO_ENGINE;
    return call(hub_->GetSysAudioControl());
}

template <typename Call>
uint32_t tEngineAudio::WithWizard(Call&& call) {
    const tLockGuard guard(lock_);
    tiAudioWizard* const wizard = hub_ ? hub_->GetAudioWizard() : nullptr;
    if (!wizard) return ZEL_NO_ENGINE;
    return call(*wizard);
}

template <typename Call>
uint32_t tEngineAudio::WithDetection(Call&& call) {
    const tLockGuard guard(lock_);
    tiMicAutoDetect* const detection = hub_ ? hub_->GetMicAutoDetect() : nullptr;
    if (!detection) return ZEL_NO_ENGINE;
    return call(*detection);
}

uint32_t tEngineAudio::OpenImpl() {
    hub_ = CreateSpeechEnh(&engine_.GetNotifications(), &engine_.GetNotifications(),
                           &engine_.GetMessages());
    if (!hub_) return ZEL_FAILED;
    tSolvaneParams params;
    params.mask = tSolvaneParams::kAecOn | tSolvaneParams::kMode | tSolvaneParams::kGainControl;
    params.AecOn = 1;
    params.Mode = kFullDuplex;
    params.GainControl = 1;
    hub_->GetSpeechEnhControl().SetSolvaneParams(params);
    return ZEL_OK;
}

void tEngineAudio::CloseImpl() {
    pump_.Close();
    hub_.reset();
}

uint32_t tEngineAudio::StartImpl() {
    if (!hub_) return ZEL_NO_ENGINE;
    tAudioStartParams params;
    params.micOpenMode = micClosed_ ? 2 : 0;
    if (!hub_->GetSpeechEnhControl().Start(params)) return ZEL_NO_AUDIO;
    micClosed_ = !hub_->GetSysAudioControl().IsMicrophoneOpen();
    return ZEL_OK;
}

void tEngineAudio::StopImpl() {
    if (hub_) hub_->GetSpeechEnhControl().Stop();
}

uint32_t tEngineAudio::CountLiveChannel(bool add) {
    return WithControl([&](tiSpeechEnhControl&) {
        if (add)
            ++liveChannels_;
        else if (liveChannels_ > 0)
            --liveChannels_;
        return ZEL_OK;
    });
}

uint32_t tEngineAudio::SetLogLevel(uint32_t level) {
    return WithControl([&](tiSpeechEnhControl& c) { return Answer(c.SetLogLevel(level)); });
}

uint32_t tEngineAudio::SetSampleTrace(bool on) {
    return WithControl([&](tiSpeechEnhControl& c) { return Answer(c.SetSampleTrace(on)); });
}

tiExtendedIO* tEngineAudio::GetExtendedIO() {
    const tLockGuard guard(lock_);
    return hub_ ? &hub_->GetExtendedIO() : nullptr;
}

tAudioDataHook* tEngineAudio::GetAudioDataHook(uint32_t id) {
    const tLockGuard guard(lock_);
    return hub_ ? hub_->GetAudioDataHook(id) : nullptr;
}

// ---- Duplex processor ----

uint32_t tEngineAudio::GetSolvaneParams(tSolvaneSettings& settings) {
    return WithControl([&](tiSpeechEnhControl& control) -> uint32_t {
        tSolvaneParams params;
        params.mask = kClientSolvaneFields;
        if (!control.GetSolvaneParams(params)) return ZEL_FAILED;

        tSolvaneSettings out{};
        out.echo_cancellation = params.AecOn != 0;
        out.mode = 3;
        const auto path = std::ranges::find(kEchoPaths, params.EchoPath);
        if ((params.AecOn && !ModeToClient(params.Mode, out.mode)) ||
            path == std::end(kEchoPaths) || !IsValidSampleRateCode(params.AecFreq, &out.rate)) {
            return ZEL_BAD_VALUE;
        }
        out.echo_path = static_cast<uint32_t>(path - kEchoPaths);
        out.automatic_mode = params.AutoMode != 0;
        out.nonlinear_processing = params.NLP;
        out.comfort_noise = params.CNG;
        out.noise_suppression = params.NoiseSupp;
        out.gain_control = params.GainControl;
        settings = out;
        return ZEL_OK;
    });
}

uint32_t tEngineAudio::SetSolvaneParams(const tSolvaneSettings& settings) {
    return WithControl([&](tiSpeechEnhControl& control) -> uint32_t {
        tSolvaneParams params;
        params.mask = tSolvaneParams::kMode;
        if (!control.GetSolvaneParams(params)) return ZEL_FAILED;
        // The custom mode is entered by its config block only.
        if (settings.echo_cancellation && settings.mode >= kCustomMode &&
            settings.mode != params.Mode) {
            return ZEL_BAD_VALUE;
        }
        params.mask = kClientSolvaneFields;
        if (!ModeFromClient(settings.mode, params.Mode) ||
            settings.echo_path >= std::size(kEchoPaths) ||
            !IsValidSampleRateCode(settings.rate, &params.AecFreq)) {
            return ZEL_BAD_VALUE;
        }
        params.EchoPath = kEchoPaths[settings.echo_path];
        params.AecOn = settings.echo_cancellation != 0;
        params.AutoMode = settings.automatic_mode;
        params.NLP = settings.nonlinear_processing;
        params.CNG = settings.comfort_noise;
        params.NoiseSupp = settings.noise_suppression;
        params.GainControl = settings.gain_control;
        return Answer(control.SetSolvaneParams(params));
    });
}

uint32_t tEngineAudio::SetConfigBlock(std::span<const uint8_t> block) {
    return WithControl([&](tiSpeechEnhControl& c) { return Answer(c.LoadCustomMode(block)); });
}

uint32_t tEngineAudio::ClearConfigBlock() {
    return WithControl([](tiSpeechEnhControl& c) { return Answer(c.ResetCustomMode()); });
}

// ---- Volumes and switches ----

uint32_t tEngineAudio::GetAudioParams(tAudioParams& params) {
    return WithSystem([&](tiSysAudioControl& system) -> uint32_t {
        const uint32_t asked = params.mask;
        params.mask =
            asked & (ZEL_AUDIO_SPEAKER_MUTE | ZEL_AUDIO_SPEAKER_GAIN | ZEL_AUDIO_MIC_MUTE |
                     ZEL_AUDIO_MIC_GAIN | ZEL_AUDIO_RECORDING_LINE | ZEL_AUDIO_MIC_BOOST);
        if (asked & ZEL_AUDIO_SPEAKER_MUTE) params.speaker_mute = system.GetSpeakerMute();
        if (asked & ZEL_AUDIO_SPEAKER_GAIN) params.speaker_gain = system.GetSpeakerGain();
        if (asked & ZEL_AUDIO_MIC_MUTE) {
            if (hub_->GetSpeechEnhControl().IsRunning()) micClosed_ = !system.IsMicrophoneOpen();
            params.mic_mute = micClosed_;
        }
        if (asked & ZEL_AUDIO_MIC_GAIN) params.mic_gain = system.GetMicGain();
        if (asked & ZEL_AUDIO_RECORDING_LINE) params.recording_line = system.GetRecordingLine();
        if (asked & ZEL_AUDIO_STEREO_MIX) {
            bool active = false;
            if (system.GetStereoMixMode(active)) params.mask |= ZEL_AUDIO_STEREO_MIX;
            params.stereo_mix = active;
        }
        if (asked & ZEL_AUDIO_MIC_BOOST) {
            bool on = false, off = false;
            system.GetMicBoost(on, off);
            params.mic_boost = on ? 1 : off ? 2 : 0;
        }
        params.mask |= GetMixerParams(asked & kMixerFields, params);
        return params.mask == asked ? ZEL_OK : ZEL_INCOMPLETE;
    });
}

// The bits that were handled.
uint32_t tEngineAudio::GetMixerParams(uint32_t asked, tAudioParams& params) {
    if (asked == 0) return 0;
    tExtendedIOParams mixer;
    mixer.mask = asked >> kMixerShift;
    if (!hub_->GetExtendedIO().GetParams(mixer)) return 0;
    if (asked & ZEL_AUDIO_MIX_SPEAKER_MUTE) params.mix_speaker_mute = mixer.spkMute;
    if (asked & ZEL_AUDIO_MIX_SPEAKER_GAIN) params.mix_speaker_gain = mixer.spkGain;
    if (asked & ZEL_AUDIO_MIX_MIC_MUTE) params.mix_mic_mute = mixer.micMute;
    if (asked & ZEL_AUDIO_MIX_MIC_GAIN) params.mix_mic_gain = mixer.micGain;
    if (asked & ZEL_AUDIO_LOOPBACK) params.loopback = mixer.loopback;
    if (asked & ZEL_AUDIO_LOOPBACK_GAIN) params.loopback_gain = mixer.loopbackGain;
    return asked;
}

uint32_t tEngineAudio::SetMixerParams(uint32_t asked, const tAudioParams& params) {
    if (asked == 0) return 0;
    tExtendedIOParams mixer;
    mixer.mask = asked >> kMixerShift;
    mixer.spkMute = params.mix_speaker_mute;
    mixer.spkGain = params.mix_speaker_gain;
    mixer.micMute = params.mix_mic_mute;
    mixer.micGain = params.mix_mic_gain;
    mixer.loopback = params.loopback;
    mixer.loopbackGain = params.loopback_gain;
    return hub_->GetExtendedIO().SetParams(mixer) ? asked : 0;
}

uint32_t tEngineAudio::SetAudioParams(tAudioParams& params) {
    return WithSystem([&](tiSysAudioControl& system) -> uint32_t {
        const uint32_t asked = params.mask;
        uint32_t done = 0;
        const auto set = [&](uint32_t field, auto&& setter) {
            if ((asked & field) && setter()) done |= field;
        };
        set(ZEL_AUDIO_SPEAKER_MUTE,
            [&] { return system.SetSpeakerMute(params.speaker_mute != 0); });
        set(ZEL_AUDIO_SPEAKER_GAIN, [&] { return system.SetSpeakerGain(params.speaker_gain); });
        set(ZEL_AUDIO_MIC_MUTE, [&] { return SetMicClosed(params.mic_mute != 0); });
        set(ZEL_AUDIO_MIC_GAIN, [&] { return system.SetMicGain(params.mic_gain); });
        done |= SetMixerParams(asked & kMixerFields, params);
        set(ZEL_AUDIO_RECORDING_LINE,
            [&] { return system.SetRecordingLine(params.recording_line); });
        set(ZEL_AUDIO_STEREO_MIX, [&] { return system.SetStereoMixMode(params.stereo_mix != 0); });
        set(ZEL_AUDIO_MIC_BOOST,
            [&] { return system.SetMicBoost(params.mic_boost == 1, params.mic_boost == 2); });
        params.mask = done;
        return done == asked ? ZEL_OK : ZEL_INCOMPLETE;
    });
}

// While no call runs the wish is kept for the next start.
bool tEngineAudio::SetMicClosed(bool closed) {
    if (hub_->GetSpeechEnhControl().IsRunning()) {
        tiSysAudioControl& system = hub_->GetSysAudioControl();
        if (closed)
            system.MicClose();
        else if (!system.MicOpen())
            return false;
    }
    micClosed_ = closed;
    return true;
}

uint32_t tEngineAudio::GetMicLevel(uint16_t& level) {
    return WithSystem([&](tiSysAudioControl& system) {
        level = system.GetMicLevel();
        return ZEL_OK;
    });
}

uint32_t tEngineAudio::GetSpeakerLevel(uint16_t& level) {
    return WithSystem([&](tiSysAudioControl& system) {
        level = system.GetSpeakerLevel();
        return ZEL_OK;
    });
}

// ---- Devices ----

uint32_t tEngineAudio::EnumInputDevices(uint32_t index, std::span<char> name, uint32_t* length) {
    return WithSystem([&](tiSysAudioControl& system) -> uint32_t {
        const auto names = system.EnumInputDeviceNames();
        return index < names.size() ? CopyName(names[index], name, length) : uint32_t{ZEL_FAILED};
    });
}

uint32_t tEngineAudio::EnumOutputDevices(uint32_t index, std::span<char> name, uint32_t* length) {
    return WithSystem([&](tiSysAudioControl& system) -> uint32_t {
        const auto names = system.EnumOutputDeviceNames();
        return index < names.size() ? CopyName(names[index], name, length) : uint32_t{ZEL_FAILED};
    });
}

uint32_t tEngineAudio::GetInputDevice(std::span<char> name, uint32_t* length) {
    return WithSystem([&](tiSysAudioControl& system) {
        return CopyName(system.GetInputDeviceName(), name, length);
    });
}

uint32_t tEngineAudio::GetOutputDevice(std::span<char> name, uint32_t* length) {
    return WithSystem([&](tiSysAudioControl& system) {
        return CopyName(system.GetOutputDeviceName(), name, length);
    });
}

uint32_t tEngineAudio::SetInputDevice(const char* name) {
    return WithSystem([&](tiSysAudioControl& s) { return Answer(s.SetInputDeviceName(name)); });
}

uint32_t tEngineAudio::SetOutputDevice(const char* name) {
    return WithSystem([&](tiSysAudioControl& s) { return Answer(s.SetOutputDeviceName(name)); });
}

uint32_t tEngineAudio::EnumAudioInterfaces(uint32_t& count, uint32_t* list, uint32_t start) {
    return WithSystem([&](tiSysAudioControl& system) -> uint32_t {
        const auto types = system.EnumAudioInterfaceTypes();
        if (!list || count == 0) {
            count = static_cast<uint32_t>(types.size());
            return ZEL_OK;
        }
        uint32_t copied = 0;
        for (size_t i = start; i < types.size() && copied < count; ++i) {
            if (!IsInterfaceType(types[i])) return ZEL_BAD_VALUE;
            list[copied++] = types[i];
        }
        count = copied;
        return ZEL_OK;
    });
}

uint32_t tEngineAudio::GetAudioInterfaceType(uint32_t& type) {
    return WithSystem([&](tiSysAudioControl& system) -> uint32_t {
        uint32_t current = 0;
        if (!system.GetAudioInterfaceType(current)) return ZEL_FAILED;
        if (!IsInterfaceType(current)) return ZEL_BAD_VALUE;
        type = current;
        return ZEL_OK;
    });
}

uint32_t tEngineAudio::SetAudioInterfaceType(uint32_t type) {
    return WithSystem([&](tiSysAudioControl& system) -> uint32_t {
        if (!IsInterfaceType(type)) return ZEL_BAD_VALUE;
        return Answer(system.SetAudioInterfaceType(type) == 0);
    });
}

uint32_t tEngineAudio::GetDeviceCaps(uint32_t& caps) {
    return WithSystem(
        [&](tiSysAudioControl& system) { return Answer(system.GetDeviceCapabilities(caps) == 0); });
}

uint32_t tEngineAudio::GetAdvControlCount(uint32_t side, uint32_t& count) {
    return WithSystem([&](tiSysAudioControl& system) -> uint32_t {
        if (side != 1 && side != 2) return ZEL_BAD_VALUE;
        count = system.GetAdvControlCount(side);
        return ZEL_OK;
    });
}

uint32_t tEngineAudio::GetAdvControlInfo(uint32_t side, uint32_t index, std::span<char> name) {
    return WithSystem([&](tiSysAudioControl& system) -> uint32_t {
        if (side != 1 && side != 2) return ZEL_BAD_VALUE;
        std::string text;
        if (!system.GetAdvControlName(side, index, text)) return ZEL_FAILED;
        return CopyName(text, name, nullptr);
    });
}

uint32_t tEngineAudio::GetAdvControlValue(uint32_t side, uint32_t index, uint32_t& value) {
    return WithSystem([&](tiSysAudioControl& system) -> uint32_t {
        if (side != 1 && side != 2) return ZEL_BAD_VALUE;
        return Answer(system.GetAdvControlValue(side, index, value));
    });
}

uint32_t tEngineAudio::SetAdvControlValue(uint32_t side, uint32_t index, uint32_t value) {
    return WithSystem([&](tiSysAudioControl& system) -> uint32_t {
        if (side != 1 && side != 2) return ZEL_BAD_VALUE;
        return Answer(system.SetAdvControlValue(side, index, value));
    });
}

// ---- Built-in codecs ----

namespace {

const tiSoundEncoderClass* CodecAt(uint32_t index, uint32_t& codecType) {
    if (EnumBuiltinAudioCodecs(&codecType, 1, index) != 1) return nullptr;
    return FindBuiltinAudioCodec(codecType);
}

}  // namespace

uint32_t tEngineAudio::GetCodecsCount(uint32_t& count) {
    count = CountBuiltinAudioCodecs();
    return ZEL_OK;
}

uint32_t tEngineAudio::GetCodecParams(uint32_t index, tZelAudioEncoder& description) {
    uint32_t codecType = 0;
    const tiSoundEncoderClass* const codec = CodecAt(index, codecType);
    const auto instance = codec ? codec->CreateInstance() : nullptr;
    if (!instance) return ZEL_FAILED;

    tSoundFormat format;
    codec->GetFormat(&format);
    description = {};
    description.mask = ZEL_ENCODER_CODEC | ZEL_ENCODER_PAYLOAD_TYPE | ZEL_ENCODER_RATE |
                       ZEL_ENCODER_DURATION | ZEL_ENCODER_VALUE | ZEL_ENCODER_FEC |
                       ZEL_ENCODER_OPTIONS;
    description.codec = codec->GetName();
    description.payload_type = GetDefaultPayloadType(codecType);
    if (!IsValidSampleRateCode(instance->GetRateCode(), &description.rate)) return ZEL_BAD_VALUE;
    description.duration =
        PcmBytesToTicks8k(instance->GetPcmSize(1), GetSampleRateX10(description.rate));
    description.value = format.mode;
    description.options = SwapCodecOptions(format.options);
    description.option_mask = SwapCodecOptions(format.optionMask) | kActivityOption;
    return ZEL_OK;
}

uint32_t tEngineAudio::QueryCodec(uint32_t index, uint32_t& count, uint32_t* rates,
                                  uint32_t first) {
    uint32_t codecType = 0;
    const tiSoundEncoderClass* const codec = CodecAt(index, codecType);
    if (!codec) return ZEL_FAILED;
    count = rates ? codec->GetModes({rates, count}, first) : codec->GetModeCount();
    return ZEL_OK;
}

uint32_t tEngineAudio::FindCodecByName(const char* name, uint32_t& codecType) {
    uint32_t type = 0;
    for (uint32_t i = 0; const tiSoundEncoderClass* codec = CodecAt(i, type); ++i) {
        if (strcasecmp(codec->GetName(), name) != 0) continue;
        codecType = type;
        return ZEL_OK;
    }
    return ZEL_FAILED;
}

// ---- Assistants ----

uint32_t tEngineAudio::StartWizard(const tZelWizardCallbacks* callbacks) {
    return WithWizard([&](tiAudioWizard& wizard) {
        if (callbacks) wizardCallbacks_->Set(*callbacks);
        return Answer(wizard.StartWizard(callbacks ? wizardCallbacks_.get() : nullptr));
    });
}

uint32_t tEngineAudio::StopWizard(bool save) {
    return WithWizard([&](tiAudioWizard& wizard) {
        wizard.StopWizard(save);
        return ZEL_OK;
    });
}

uint32_t tEngineAudio::GetWizardResultSize(uint32_t& size) {
    return WithWizard([&](tiAudioWizard& wizard) {
        size = wizard.GetResSize();
        return ZEL_OK;
    });
}

uint32_t tEngineAudio::GetWizardResultData(std::span<uint8_t> out) {
    return WithWizard([&](tiAudioWizard& wizard) { return Answer(wizard.GetResData(out)); });
}

uint32_t tEngineAudio::StartMicDetect(const tZelDetectCallbacks& callbacks) {
    return WithDetection([&](tiMicAutoDetect& detection) {
        detectCallbacks_->Set(callbacks);
        return Answer(detection.Start(detectCallbacks_.get()));
    });
}

uint32_t tEngineAudio::StopMicDetect() {
    return WithDetection([](tiMicAutoDetect& detection) {
        detection.Stop();
        return ZEL_OK;
    });
}

uint32_t tEngineAudio::IsMicDetectRunning(uint8_t& running) {
    return WithDetection([&](tiMicAutoDetect& detection) {
        running = detection.IsRunning();
        return ZEL_OK;
    });
}

uint32_t tEngineAudio::GetMicDetectResult(tZelDetectResult& result) {
    return WithDetection([&](tiMicAutoDetect& detection) -> uint32_t {
        const uint32_t line = detection.GetResultLine();
        if (line > 2) return ZEL_BAD_VALUE;
        result = {detection.GetResultDeviceName(), line};
        return ZEL_OK;
    });
}

uint32_t tEngineAudio::GetMicDetectInputStates(std::span<tZelInputState> states, uint32_t start,
                                               uint32_t& written) {
    return WithDetection([&](tiMicAutoDetect& detection) {
        static_assert(sizeof(tZelInputState) == 2 * sizeof(uint32_t));
        written = detection.GetResults(&states.data()->control,
                                       static_cast<uint32_t>(states.size()), start);
        return ZEL_OK;
    });
}
