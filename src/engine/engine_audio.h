#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "engine/engine_component.h"
#include "engine/stream_pump.h"
#include "zelaudiolib.h"

class tAudioDataHook;
class tSpeechEnh;
class tiExtendedIO;

// The engine's audio part: makes and starts the audio engine, and speaks to it in the client's
// records. Called under the API lock; every call answers a result code, ZEL_NO_ENGINE while the
// part is closed.
class tEngineAudio final : public tEngineComponent {
public:
    explicit tEngineAudio(tMediaEngine& engine);
    ~tEngineAudio() override;

    uint32_t SetLogLevel(uint32_t level);
    uint32_t SetSampleTrace(bool on);
    tiExtendedIO* GetExtendedIO();  // null while closed
    tStreamPump& GetStreamPump() { return pump_; }

    uint32_t GetSolvaneParams(tSolvaneSettings& settings);
    uint32_t SetSolvaneParams(const tSolvaneSettings& settings);
    uint32_t SetConfigBlock(std::span<const uint8_t> block);
    uint32_t ClearConfigBlock();

    uint32_t GetAudioParams(tAudioParams& params);
    uint32_t SetAudioParams(tAudioParams& params);
    uint32_t GetMicLevel(uint16_t& level);
    uint32_t GetSpeakerLevel(uint16_t& level);

    // `length` may be null.
    uint32_t EnumInputDevices(uint32_t index, std::span<char> name, uint32_t* length);
    uint32_t EnumOutputDevices(uint32_t index, std::span<char> name, uint32_t* length);
    uint32_t GetInputDevice(std::span<char> name, uint32_t* length);
    uint32_t GetOutputDevice(std::span<char> name, uint32_t* length);
    uint32_t SetInputDevice(const char* name);
    uint32_t SetOutputDevice(const char* name);
    uint32_t EnumAudioInterfaces(uint32_t& count, uint32_t* list, uint32_t start);
    uint32_t GetAudioInterfaceType(uint32_t& type);
    uint32_t SetAudioInterfaceType(uint32_t type);
    uint32_t GetDeviceCaps(uint32_t& caps);
    uint32_t GetAdvControlCount(uint32_t side, uint32_t& count);
    uint32_t GetAdvControlInfo(uint32_t side, uint32_t index, std::span<char> name);
    uint32_t GetAdvControlValue(uint32_t side, uint32_t index, uint32_t& value);
    uint32_t SetAdvControlValue(uint32_t side, uint32_t index, uint32_t value);

    // The built-in codecs; these work while the part is closed too.
    uint32_t GetCodecsCount(uint32_t& count);
    uint32_t GetCodecParams(uint32_t index, tZelAudioEncoder& description);
    uint32_t QueryCodec(uint32_t index, uint32_t& count, uint32_t* rates, uint32_t first);
    uint32_t FindCodecByName(const char* name, uint32_t& codecType);

    tAudioDataHook* GetAudioDataHook(uint32_t id);  // 1 to 5, else null

    // Callbacks are owed to kWizardEvents and kMicDetectEvents. Stopping waits for the thread.
    uint32_t StartWizard(const tZelWizardCallbacks* callbacks);
    uint32_t StopWizard(bool save);
    uint32_t GetWizardResultSize(uint32_t& size);
    uint32_t GetWizardResultData(std::span<uint8_t> out);
    uint32_t StartMicDetect(const tZelDetectCallbacks& callbacks);
    uint32_t StopMicDetect();
    uint32_t IsMicDetectRunning(uint8_t& running);
    uint32_t GetMicDetectResult(tZelDetectResult& result);
    // The number of states written, at most states.size(), from switch `start` on.
    uint32_t GetMicDetectInputStates(std::span<tZelInputState> states, uint32_t start,
                                     uint32_t& written);

private:
    uint32_t OpenImpl() override;
    void CloseImpl() override;
    uint32_t StartImpl() override;
    void StopImpl() override;

    // Under the part's lock, with the audio engine; ZEL_NO_ENGINE while closed.
    template <typename Call>
    uint32_t WithHub(Call&& call);

    bool SetMicClosed(bool closed);
    uint32_t GetMixerParams(uint32_t asked, tAudioParams& params);
    uint32_t SetMixerParams(uint32_t asked, const tAudioParams& params);

    std::unique_ptr<tSpeechEnh> hub_;
    bool micClosed_ = false;
    tStreamPump pump_;
};
