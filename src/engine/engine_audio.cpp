/*
 * Translates the client's audio requests into calls on the speech hub, and its answers into result
 * codes and client records. Opening builds the hub with its duplex defaults, starting runs its
 * devices and closing destroys it; the base class counts the users and calls these hooks under
 * lock_. WithHub runs a request on the hub and holds that lock throughout, so the hub can't vanish
 * halfway. Codec queries go to the built-in codecs instead and need neither hub nor lock.
 * Assistant callbacks are posted as events and don't run on the assistant's thread.
 */
#include "engine/engine_audio.h"

#include <strings.h>

#include <algorithm>
#include <functional>
#include <string>

#include "audio/speech_enh.h"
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

// The client's mode is an index into kModes: 0 gives kHalfDuplexFd and 3 gives kFullDuplex. 16
// passes unchanged, while 4 to 15 and anything above 16 are refused and leave out untouched.
bool ModeFromClient(uint32_t mode, uint32_t& out) {
    if (mode != kCustomMode && mode >= std::size(kModes)) return false;
    out = mode == kCustomMode ? mode : kModes[mode];
    return true;
}

// The inverse of ModeFromClient: the position in kModes is the client's number, so kSpeakerMute
// gives 2. The entries must therefore stay distinct and in the client's order.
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

// What an assistant tells on its thread becomes a call that is owed to the client.
std::function<void(uint32_t)> Owe(uint32_t owner, tZelValueCallback function, void* context) {
    if (!function) return {};
    // The function, its context and the owner are captured by value, since the call may run after
    // the client's callback record is gone. What context points to has to last until then.
    return [=](uint32_t value) {
        EngineEvents().Post(owner, [=] {
            const tClientCallScope scope(ClientCall::Event);
            function(context, value);
        });
    };
}

}  // namespace

tEngineAudio::tEngineAudio(tMediaEngine& engine)
    : tEngineComponent(engine, LockRank::AudioPart, "audio part") {}

tEngineAudio::~tEngineAudio() = default;

template <typename Call>
uint32_t tEngineAudio::WithHub(Call&& call) {
    // The lock comes before the null check, so CloseImpl can't reset hub_ between the check and
    // the end of the call. The call itself must not wait for a thread that needs this part.
    const tLockGuard guard(lock_);
    if (!hub_) return ZEL_NO_ENGINE;
    return call(*hub_);
}

uint32_t tEngineAudio::OpenImpl() {
    // ZelaudioSetLvl keeps the level globally, so one that was set before opening reaches the hub
    // here.
    hub_ = std::make_unique<tSpeechEnh>(OpenAudioBackend(), &engine_.GetNotifications(),
                                        &engine_.GetNotifications(), &engine_.GetMessages(),
                                        GlobalLogLevel());
    // The mask names the three fields that are set here. A client that sets nothing itself gets
    // echo cancellation in full duplex, with gain control.
    tSolvaneParams params;
    params.mask = tSolvaneParams::kAecOn | tSolvaneParams::kMode | tSolvaneParams::kGainControl;
    params.AecOn = 1;
    params.Mode = kFullDuplex;
    params.GainControl = 1;
    hub_->GetDuplexSettings().Set(params);
    return ZEL_OK;
}

void tEngineAudio::CloseImpl() {
    // The pump goes first, while the hub still exists. This also runs after a failed OpenImpl,
    // when hub_ may be null.
    pump_.Close();
    hub_.reset();
}

uint32_t tEngineAudio::StartImpl() {
    if (!hub_) return ZEL_NO_ENGINE;
    // If the client has closed the microphone, no capture is asked for, so playback can start
    // without it; SetMicClosed opens it later. On failure the base class calls Stop, and so
    // StopImpl.
    if (!hub_->Start(micClosed_ ? CaptureMode::None : CaptureMode::Required)) return ZEL_NO_AUDIO;
    return ZEL_OK;
}

void tEngineAudio::StopImpl() {
    // hub_ can be null here: a Start while the part is closed fails and is undone through this
    // hook, and the part may be closed before it is stopped.
    if (hub_) hub_->GetDeviceControl().Stop();
}

uint32_t tEngineAudio::SetLogLevel(uint32_t level) {
    return WithHub([&](tSpeechEnh& c) { return Answer(c.SetLogLevel(level)); });
}

uint32_t tEngineAudio::SetSampleTrace(bool on) {
    return WithHub([&](tSpeechEnh& hub) {
        hub.SetSampleTrace(on);
        return ZEL_OK;
    });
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
    return WithHub([&](tSpeechEnh& control) -> uint32_t {
        tSolvaneParams params;
        params.mask = kClientSolvaneFields;
        control.GetDuplexSettings().Get(params);

        // Filled apart and copied at the end, so a refused read leaves the client's record as it
        // was.
        tSolvaneSettings out{};
        out.echo_cancellation = params.AecOn != 0;
        // 3 is the client's full duplex. It stands when echo cancellation is off, because the mode
        // isn't translated then and so can't fail the call.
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
    return WithHub([&](tSpeechEnh& control) -> uint32_t {
        tSolvaneParams params;
        // The current mode is read first so that a client may send back the custom mode it got
        // from GetSolvaneParams. With cancellation on, 16 passes if the hub is already in mode 16
        // and is refused if it is in full duplex.
        params.mask = tSolvaneParams::kMode;
        control.GetDuplexSettings().Get(params);
        // The custom mode is entered by its config block only.
        if (settings.echo_cancellation && settings.mode >= kCustomMode &&
            settings.mode != params.Mode) {
            return ZEL_BAD_VALUE;
        }
        params.mask = kClientSolvaneFields;
        // Whatever can be refused is checked before Set, so a bad value changes nothing in the
        // hub. params is local, so a half-filled one is simply dropped. IsValidSampleRateCode both
        // checks the code and stores it.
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
        control.GetDuplexSettings().Set(params);
        return ZEL_OK;
    });
}

uint32_t tEngineAudio::SetConfigBlock(std::span<const uint8_t> block) {
    return WithHub([&](tSpeechEnh& hub) {
        hub.GetDuplexSettings().LoadCustomMode(block);
        return ZEL_OK;
    });
}

uint32_t tEngineAudio::ClearConfigBlock() {
    return WithHub([](tSpeechEnh& hub) {
        hub.GetDuplexSettings().ResetCustomMode();
        return ZEL_OK;
    });
}

// ---- Volumes and switches ----

uint32_t tEngineAudio::GetAudioParams(tAudioParams& params) {
    return WithHub([&](tSpeechEnh& hub) -> uint32_t {
        AudioInterface& devices = hub.GetDevices();
        tDeviceControl& control = hub.GetDeviceControl();
        // The mask works both ways: on entry it names the wanted fields, on return those that were
        // filled. Bits that no branch knows drop out, which makes the answer ZEL_INCOMPLETE.
        const uint32_t asked = params.mask;
        params.mask =
            asked & (ZEL_AUDIO_SPEAKER_MUTE | ZEL_AUDIO_SPEAKER_GAIN | ZEL_AUDIO_MIC_MUTE |
                     ZEL_AUDIO_MIC_GAIN | ZEL_AUDIO_RECORDING_LINE | ZEL_AUDIO_MIC_BOOST);
        if (asked & ZEL_AUDIO_SPEAKER_MUTE) params.speaker_mute = devices.GetSpeakerMute();
        if (asked & ZEL_AUDIO_SPEAKER_GAIN) params.speaker_gain = control.GetSpeakerGain();
        // This is the client's own wish and not the device's state: an assistant may keep the
        // microphone open although the client closed it.
        if (asked & ZEL_AUDIO_MIC_MUTE) params.mic_mute = micClosed_;
        if (asked & ZEL_AUDIO_MIC_GAIN) params.mic_gain = control.GetMicGain();
        if (asked & ZEL_AUDIO_RECORDING_LINE) params.recording_line = devices.GetRecordingLine();
        if (asked & ZEL_AUDIO_STEREO_MIX) {
            bool active = false;
            if (devices.GetStereoMixMode(active)) params.mask |= ZEL_AUDIO_STEREO_MIX;
            params.stereo_mix = active;
        }
        if (asked & ZEL_AUDIO_MIC_BOOST) {
            bool on = false, off = false;
            control.GetMicBoost(on, off);
            // Three states in one number: 1 for on, 2 for off and 0 when neither is reported.
            // SetAudioParams reads it the same way.
            params.mic_boost = on ? 1 : off ? 2 : 0;
        }
        // The mixer fields come back all together or not at all, so one failed read takes the
        // whole group out of the mask.
        params.mask |= GetMixerParams(asked & kMixerFields, params);
        return params.mask == asked ? ZEL_OK : ZEL_INCOMPLETE;
    });
}

// The bits that were handled.
uint32_t tEngineAudio::GetMixerParams(uint32_t asked, tAudioParams& params) {
    if (asked == 0) return 0;
    tExtendedIOParams mixer;
    // The client's 0x010 is the mixer's 0x001, and the full group 0x3F0 becomes 0x3F.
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
    return WithHub([&](tSpeechEnh& hub) -> uint32_t {
        AudioInterface& devices = hub.GetDevices();
        tDeviceControl& control = hub.GetDeviceControl();
        const uint32_t asked = params.mask;
        uint32_t done = 0;
        // A setter runs only if its field was asked for, and the field counts as done only if the
        // setter returned true. Setters whose result isn't looked at use the comma operator to
        // answer true.
        const auto set = [&](uint32_t field, auto&& setter) {
            if ((asked & field) && setter()) done |= field;
        };
        set(ZEL_AUDIO_SPEAKER_MUTE,
            [&] { return control.SetSpeakerMute(params.speaker_mute != 0), true; });
        set(ZEL_AUDIO_SPEAKER_GAIN,
            [&] { return control.SetSpeakerGain(params.speaker_gain), true; });
        set(ZEL_AUDIO_MIC_MUTE, [&] { return SetMicClosed(params.mic_mute != 0); });
        set(ZEL_AUDIO_MIC_GAIN, [&] { return control.SetMicGain(params.mic_gain), true; });
        done |= SetMixerParams(asked & kMixerFields, params);
        set(ZEL_AUDIO_RECORDING_LINE,
            [&] { return devices.SetRecordingLine(params.recording_line); });
        set(ZEL_AUDIO_STEREO_MIX, [&] { return devices.SetStereoMixMode(params.stereo_mix != 0); });
        set(ZEL_AUDIO_MIC_BOOST,
            [&] { return control.SetMicBoost(params.mic_boost == 1, params.mic_boost == 2); });
        // Fields are applied one by one and not rolled back. If the speaker gain is taken but the
        // recording line refused, the gain stays, the mask keeps its bit alone and the answer is
        // ZEL_INCOMPLETE.
        params.mask = done;
        return done == asked ? ZEL_OK : ZEL_INCOMPLETE;
    });
}

// Without a call only recorders may still hear it, and the assistants, which keep it. It opens
// again with a call.
bool tEngineAudio::SetMicClosed(bool closed) {
    tDeviceControl& control = hub_->GetDeviceControl();
    if (closed && !control.HasAssistant()) control.MicClose();
    // Until the part is started, opening just clears the flag, and StartImpl acts on it. If the
    // device can't be opened, micClosed_ keeps its old value and the field is reported as not
    // done.
    if (!closed && IsStarted() && !control.MicOpen()) return false;
    micClosed_ = closed;
    return true;
}

uint32_t tEngineAudio::GetMicLevel(uint16_t& level) {
    return WithHub([&](tSpeechEnh& system) {
        level = system.GetMicLevel();
        return ZEL_OK;
    });
}

uint32_t tEngineAudio::GetSpeakerLevel(uint16_t& level) {
    return WithHub([&](tSpeechEnh& system) {
        level = system.GetSpeakerLevel();
        return ZEL_OK;
    });
}

// ---- Devices ----

uint32_t tEngineAudio::EnumInputDevices(uint32_t index, std::span<char> name, uint32_t* length) {
    return WithHub([&](tSpeechEnh& system) -> uint32_t {
        const auto names = system.GetDeviceControl().EnumNames(Dir::Capture);
        return index < names.size() ? CopyName(names[index], name, length) : uint32_t{ZEL_FAILED};
    });
}

uint32_t tEngineAudio::EnumOutputDevices(uint32_t index, std::span<char> name, uint32_t* length) {
    return WithHub([&](tSpeechEnh& system) -> uint32_t {
        const auto names = system.GetDeviceControl().EnumNames(Dir::Render);
        return index < names.size() ? CopyName(names[index], name, length) : uint32_t{ZEL_FAILED};
    });
}

uint32_t tEngineAudio::GetInputDevice(std::span<char> name, uint32_t* length) {
    return WithHub([&](tSpeechEnh& system) {
        return CopyName(system.GetDevices().GetInputDeviceName(), name, length);
    });
}

uint32_t tEngineAudio::GetOutputDevice(std::span<char> name, uint32_t* length) {
    return WithHub([&](tSpeechEnh& system) {
        return CopyName(system.GetDevices().GetOutputDeviceName(), name, length);
    });
}

uint32_t tEngineAudio::SetInputDevice(const char* name) {
    return WithHub([&](tSpeechEnh& s) { return Answer(s.SelectDevice(Dir::Capture, name)); });
}

uint32_t tEngineAudio::SetOutputDevice(const char* name) {
    return WithHub([&](tSpeechEnh& s) { return Answer(s.SelectDevice(Dir::Render, name)); });
}

// There is one.
uint32_t tEngineAudio::EnumAudioInterfaces(uint32_t& count, uint32_t* list, uint32_t start) {
    return WithHub([&](tSpeechEnh& system) {
        // Without a list, or with no room in it, count tells how many there are: 1. With room,
        // start 0 writes the type and gives 1, and a later start gives 0, which ends an
        // enumeration.
        const bool asked = list && count > 0;
        count = !asked || start == 0;
        if (asked && count > 0) *list = system.GetDevices().GetInterfaceType();
        return ZEL_OK;
    });
}

uint32_t tEngineAudio::GetAudioInterfaceType(uint32_t& type) {
    return WithHub([&](tSpeechEnh& system) {
        type = system.GetDevices().GetInterfaceType();
        return ZEL_OK;
    });
}

uint32_t tEngineAudio::SetAudioInterfaceType(uint32_t type) {
    return WithHub([&](tSpeechEnh& system) -> uint32_t {
        // A number outside kInterfaceTypes, such as 2 or 3, gives ZEL_BAD_VALUE and doesn't reach
        // the hub. ZEL_FAILED means that the hub itself refused the type.
        if (!IsInterfaceType(type)) return ZEL_BAD_VALUE;
        return Answer(system.SetAudioInterfaceType(type) == 0);
    });
}

uint32_t tEngineAudio::GetDeviceCaps(uint32_t& caps) {
    return WithHub(
        [&](tSpeechEnh& system) { return Answer(system.GetDeviceCapabilities(caps) == 0); });
}

uint32_t tEngineAudio::GetAdvControlCount(uint32_t side, uint32_t& count) {
    return WithHub([&](tSpeechEnh& system) -> uint32_t {
        // Sides are numbered 1 and 2, not from 0. The four control calls refuse any other number
        // before they touch the devices.
        if (side != 1 && side != 2) return ZEL_BAD_VALUE;
        count = system.GetDevices().GetAdvControlCount(side);
        return ZEL_OK;
    });
}

uint32_t tEngineAudio::GetAdvControlInfo(uint32_t side, uint32_t index, std::span<char> name) {
    return WithHub([&](tSpeechEnh& system) -> uint32_t {
        if (side != 1 && side != 2) return ZEL_BAD_VALUE;
        char text[256];
        if (!system.GetDevices().GetAdvControlName(side, index, text, sizeof text)) {
            return ZEL_FAILED;
        }
        return CopyName(text, name, nullptr);
    });
}

uint32_t tEngineAudio::GetAdvControlValue(uint32_t side, uint32_t index, uint32_t& value) {
    return WithHub([&](tSpeechEnh& system) -> uint32_t {
        if (side != 1 && side != 2) return ZEL_BAD_VALUE;
        return Answer(system.GetDevices().GetAdvControlValue(side, index, &value));
    });
}

uint32_t tEngineAudio::SetAdvControlValue(uint32_t side, uint32_t index, uint32_t value) {
    return WithHub([&](tSpeechEnh& system) -> uint32_t {
        if (side != 1 && side != 2) return ZEL_BAD_VALUE;
        return Answer(system.GetDevices().SetAdvControlValue(side, index, value));
    });
}

// ---- Built-in codecs ----

namespace {

const tiSoundEncoderClass* CodecAt(uint32_t index, uint32_t& codecType) {
    // Asks for one type at the given index. Past the end none comes back, and the null answer is
    // what ends the loop in FindCodecByName.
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
    // An encoder is created just to be asked, because the rate and the PCM size come from the
    // instance, while the name and format come from the class.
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
    // This also writes description.rate, which the duration below is computed from, so the order
    // matters. On ZEL_BAD_VALUE the description is already partly filled.
    if (!IsValidSampleRateCode(instance->GetRateCode(), &description.rate)) return ZEL_BAD_VALUE;
    // Counted in ticks of an 8 kHz clock whatever the codec's own rate: 20 ms are 160 ticks.
    description.duration =
        PcmBytesToTicks8k(instance->GetPcmSize(1), GetSampleRateX10(description.rate));
    description.value = format.mode;
    description.options = SwapCodecOptions(format.options);
    // kActivityOption is in the mask for every codec, whatever its format offers, while
    // description.options stays as the format has it.
    description.option_mask = SwapCodecOptions(format.optionMask) | kActivityOption;
    return ZEL_OK;
}

uint32_t tEngineAudio::QueryCodec(uint32_t index, uint32_t& count, uint32_t* rates,
                                  uint32_t first) {
    uint32_t codecType = 0;
    const tiSoundEncoderClass* const codec = CodecAt(index, codecType);
    if (!codec) return ZEL_FAILED;
    // With rates, count is the room in it on entry and takes the answer of GetModes on return.
    // Without rates it becomes the codec's mode count, and first is ignored.
    count = rates ? codec->GetModes({rates, count}, first) : codec->GetModeCount();
    return ZEL_OK;
}

uint32_t tEngineAudio::FindCodecByName(const char* name, uint32_t& codecType) {
    uint32_t type = 0;
    // Codecs are tried in index order, and the first name that matches regardless of case wins.
    // codecType is written on a match alone, which is why the loop has its own variable. name must
    // not be null, as strcasecmp reads it.
    for (uint32_t i = 0; const tiSoundEncoderClass* codec = CodecAt(i, type); ++i) {
        if (strcasecmp(codec->GetName(), name) != 0) continue;
        codecType = type;
        return ZEL_OK;
    }
    return ZEL_FAILED;
}

// ---- Assistants ----

uint32_t tEngineAudio::StartWizard(const tZelWizardCallbacks* callbacks) {
    return WithHub([&](tSpeechEnh& hub) {
        // Without callbacks the listener stays empty and the assistant runs unheard; the client
        // can still ask for its result.
        tAssistantListener listener;
        if (callbacks) {
            listener.progress = Owe(kWizardEvents, callbacks->progress, callbacks->context);
            listener.finished = Owe(kWizardEvents, callbacks->finished, callbacks->context);
        }
        return Answer(hub.GetAudioWizard().StartWizard(std::move(listener)));
    });
}

uint32_t tEngineAudio::StopWizard(bool save) {
    return WithHub([&](tSpeechEnh& hub) {
        // The wait for the assistant's thread happens while lock_ is held. It doesn't depend on
        // client code, because that thread posts the callbacks through Owe instead of calling
        // them.
        hub.GetAudioWizard().StopWizard(save);
        return ZEL_OK;
    });
}

uint32_t tEngineAudio::GetWizardResultSize(uint32_t& size) {
    return WithHub([&](tSpeechEnh& hub) {
        size = hub.GetAudioWizard().GetResSize();
        return ZEL_OK;
    });
}

uint32_t tEngineAudio::GetWizardResultData(std::span<uint8_t> out) {
    return WithHub([&](tSpeechEnh& hub) { return Answer(hub.GetAudioWizard().GetResData(out)); });
}

uint32_t tEngineAudio::StartMicDetect(const tZelDetectCallbacks& callbacks) {
    return WithHub([&](tSpeechEnh& hub) {
        // Unlike the wizard's, this callback record is required. Either function in it may be
        // null, and Owe then leaves that entry empty.
        return Answer(hub.GetMicAutoDetect().Start(
            {.progress = Owe(kMicDetectEvents, callbacks.progress, callbacks.context),
             .finished = Owe(kMicDetectEvents, callbacks.finished, callbacks.context)}));
    });
}

uint32_t tEngineAudio::StopMicDetect() {
    return WithHub([](tSpeechEnh& hub) {
        hub.GetMicAutoDetect().Stop();
        return ZEL_OK;
    });
}

uint32_t tEngineAudio::IsMicDetectRunning(uint8_t& running) {
    return WithHub([&](tSpeechEnh& hub) {
        running = hub.GetMicAutoDetect().IsRunning();
        return ZEL_OK;
    });
}

uint32_t tEngineAudio::GetMicDetectResult(tZelDetectResult& result) {
    return WithHub([&](tSpeechEnh& hub) {
        const tMicAutoDetect& detection = hub.GetMicAutoDetect();
        result = {detection.GetResultDeviceName(), detection.GetResultLine()};
        return ZEL_OK;
    });
}

uint32_t tEngineAudio::GetMicDetectInputStates(std::span<tZelInputState> states, uint32_t start,
                                               uint32_t& written) {
    return WithHub([&](tSpeechEnh& hub) {
        written = hub.GetMicAutoDetect().GetResults(states, start);
        return ZEL_OK;
    });
}
