// The audio part: processing, devices, volumes, built-in codecs.
#include "engine/export_frame.h"

// The pointer is checked before WithAudio because the lambda turns it into a reference, which must
// not come from null. The other calls that hand on a dereferenced pointer keep the same order, and
// what the audio part answers goes back unchanged.
uint32_t ZelaudioGetSolvaneParams(tSolvaneSettings* settings) {
    if (!settings) return ZEL_INVALID;
    return WithAudio([&](auto& audio) { return audio.GetSolvaneParams(*settings); });
}

uint32_t ZelaudioSetSolvaneParams(const tSolvaneSettings* settings) {
    if (!settings) return ZEL_INVALID;
    return WithAudio([&](auto& audio) { return audio.SetSolvaneParams(*settings); });
}

// Pointer and size travel on as one view of bytes, without a copy made here. A null block is
// refused even with size 0, so it can't serve to remove a block; ZelaudioClearSolvaneConfigBlock
// is there for that.
uint32_t ZelaudioSetSolvaneConfigBlock(const void* block, uint32_t size) {
    if (!block) return ZEL_INVALID;
    return WithAudio([&](auto& audio) {
        return audio.SetConfigBlock({static_cast<const uint8_t*>(block), size});
    });
}

uint32_t ZelaudioClearSolvaneConfigBlock() {
    return WithAudio([](auto& audio) { return audio.ClearConfigBlock(); });
}

// Only count is required at this level, as it becomes a reference. The list goes on as a plain
// pointer, null or not, and so does the start position.
uint32_t ZelaudioEnumAudioInterfaces(uint32_t* count, uint32_t* list, uint32_t start) {
    if (!count) return ZEL_INVALID;
    return WithAudio([&](auto& audio) { return audio.EnumAudioInterfaces(*count, list, start); });
}

uint32_t ZelaudioGetAudioInterfaceType(uint32_t* type) {
    if (!type) return ZEL_INVALID;
    return WithAudio([&](auto& audio) { return audio.GetAudioInterfaceType(*type); });
}

uint32_t ZelaudioSetAudioInterfaceType(uint32_t type) {
    return WithAudio([&](auto& audio) { return audio.SetAudioInterfaceType(type); });
}

// The name buffer and its size are joined into one argument, so size must be the real room behind
// name. The length pointer isn't checked here and goes on as it came; the same holds for the three
// calls below that fill a name.
uint32_t ZelaudioEnumInputDevices(uint32_t index, char* name, uint32_t size, uint32_t* length) {
    if (!name) return ZEL_INVALID;
    return WithAudio(
        [&](auto& audio) { return audio.EnumInputDevices(index, {name, size}, length); });
}

uint32_t ZelaudioEnumOutputDevices(uint32_t index, char* name, uint32_t size, uint32_t* length) {
    if (!name) return ZEL_INVALID;
    return WithAudio(
        [&](auto& audio) { return audio.EnumOutputDevices(index, {name, size}, length); });
}

uint32_t ZelaudioGetInputDevice(char* name, uint32_t size, uint32_t* length) {
    if (!name) return ZEL_INVALID;
    return WithAudio([&](auto& audio) { return audio.GetInputDevice({name, size}, length); });
}

uint32_t ZelaudioGetOutputDevice(char* name, uint32_t size, uint32_t* length) {
    if (!name) return ZEL_INVALID;
    return WithAudio([&](auto& audio) { return audio.GetOutputDevice({name, size}, length); });
}

// Null is an error here and doesn't stand for some default device.
uint32_t ZelaudioSetInputDevice(const char* name) {
    if (!name) return ZEL_INVALID;
    return WithAudio([&](auto& audio) { return audio.SetInputDevice(name); });
}

uint32_t ZelaudioSetOutputDevice(const char* name) {
    if (!name) return ZEL_INVALID;
    return WithAudio([&](auto& audio) { return audio.SetOutputDevice(name); });
}

// The handler belongs to the engine's notifications, so this goes through WithEngine and not
// WithAudio. A null handler isn't refused: it is stored like any other, together with its context.
uint32_t ZelaudioSetDeviceChangeNotification(tZelDeviceHandler handler, void* context) {
    const uint32_t result = WithEngine([&](auto& engine) {
        engine.GetNotifications().SetAudioDeviceHandler(handler, context);
        return ZEL_OK;
    });
    // The fence comes after WithEngine has returned, not inside the lambda, and only when the
    // handler was really exchanged. After a failure the old handler is still in place and there is
    // nothing to fence.
    if (result == ZEL_OK) EngineEvents().FenceHandlers();
    return result;
}

uint32_t ZelaudioGetDeviceCaps(uint32_t* caps) {
    if (!caps) return ZEL_INVALID;
    return WithAudio([&](auto& audio) { return audio.GetDeviceCaps(*caps); });
}

uint32_t ZelaudioGetAdvControlCount(uint32_t side, uint32_t* count) {
    if (!count) return ZEL_INVALID;
    return WithAudio([&](auto& audio) { return audio.GetAdvControlCount(side, *count); });
}

uint32_t ZelaudioGetAdvControlInfo(uint32_t side, uint32_t index, char* name, uint32_t size) {
    if (!name) return ZEL_INVALID;
    return WithAudio(
        [&](auto& audio) { return audio.GetAdvControlInfo(side, index, {name, size}); });
}

uint32_t ZelaudioGetAdvControlValue(uint32_t side, uint32_t index, uint32_t* value) {
    if (!value) return ZEL_INVALID;
    return WithAudio([&](auto& audio) { return audio.GetAdvControlValue(side, index, *value); });
}

uint32_t ZelaudioSetAdvControlValue(uint32_t side, uint32_t index, uint32_t value) {
    return WithAudio([&](auto& audio) { return audio.SetAdvControlValue(side, index, value); });
}

uint32_t ZelaudioGetAudioParams(tAudioParams* params) {
    if (!params) return ZEL_INVALID;
    return WithAudio([&](auto& audio) { return audio.GetAudioParams(*params); });
}

// Unlike the Solvane record this one isn't const: the audio part gets a reference that it can
// write to, so callers must pass a record of their own that may change.
uint32_t ZelaudioSetAudioParams(tAudioParams* params) {
    if (!params) return ZEL_INVALID;
    return WithAudio([&](auto& audio) { return audio.SetAudioParams(*params); });
}

namespace {

// Reads a single field through the call for the whole record. Field is deduced from the member and
// from out alike, so a pointer of another width, such as uint32_t* for the 16-bit mic_gain,
// doesn't compile. The mask isn't tied to the member by type: each caller must name a matching
// pair.
template <typename Field>
uint32_t GetOne(uint32_t mask, Field tAudioParams::* field, Field* out) {
    if (!out) return ZEL_INVALID;
    tAudioParams params{};
    params.mask = mask;
    const uint32_t result = ZelaudioGetAudioParams(&params);
    // On failure the caller's variable keeps its old value.
    if (result == ZEL_OK) *out = params.*field;
    return result;
}

// The counterpart of GetOne. All other fields stay zero in the local record, so the mask must name
// this field alone, or those zeros would be offered as settings too.
template <typename Field>
uint32_t SetOne(uint32_t mask, Field tAudioParams::* field, Field value) {
    tAudioParams params{};
    params.mask = mask;
    params.*field = value;
    // Whatever the audio part writes into the record is lost with the local copy; the caller sees
    // just the result code.
    return ZelaudioSetAudioParams(&params);
}

}  // namespace

// The null check for this and the other one-field getters is in GetOne.
uint32_t ZelaudioGetMicMute(uint8_t* mute) {
    return GetOne(ZEL_AUDIO_MIC_MUTE, &tAudioParams::mic_mute, mute);
}

// The byte is handed on as it is, not reduced to 0 or 1.
uint32_t ZelaudioSetMicMute(uint8_t mute) {
    return SetOne(ZEL_AUDIO_MIC_MUTE, &tAudioParams::mic_mute, mute);
}

// Both mutes are uint8_t and both gains uint16_t, so a mix-up of microphone and speaker in mask or
// member would still compile.
uint32_t ZelaudioGetSpeakerMute(uint8_t* mute) {
    return GetOne(ZEL_AUDIO_SPEAKER_MUTE, &tAudioParams::speaker_mute, mute);
}

uint32_t ZelaudioSetSpeakerMute(uint8_t mute) {
    return SetOne(ZEL_AUDIO_SPEAKER_MUTE, &tAudioParams::speaker_mute, mute);
}

uint32_t ZelaudioGetMicGain(uint16_t* gain) {
    return GetOne(ZEL_AUDIO_MIC_GAIN, &tAudioParams::mic_gain, gain);
}

uint32_t ZelaudioSetMicGain(uint16_t gain) {
    return SetOne(ZEL_AUDIO_MIC_GAIN, &tAudioParams::mic_gain, gain);
}

uint32_t ZelaudioGetSpeakerGain(uint16_t* gain) {
    return GetOne(ZEL_AUDIO_SPEAKER_GAIN, &tAudioParams::speaker_gain, gain);
}

uint32_t ZelaudioSetSpeakerGain(uint16_t gain) {
    return SetOne(ZEL_AUDIO_SPEAKER_GAIN, &tAudioParams::speaker_gain, gain);
}

uint32_t ZelaudioGetRecordingLine(uint32_t* line) {
    return GetOne(ZEL_AUDIO_RECORDING_LINE, &tAudioParams::recording_line, line);
}

uint32_t ZelaudioSetRecordingLine(uint32_t line) {
    return SetOne(ZEL_AUDIO_RECORDING_LINE, &tAudioParams::recording_line, line);
}

// Levels don't go through the parameter record and its mask; the audio part is asked directly.
uint32_t ZelaudioGetMicLevel(uint16_t* level) {
    if (!level) return ZEL_INVALID;
    return WithAudio([&](auto& audio) { return audio.GetMicLevel(*level); });
}

uint32_t ZelaudioGetSpeakerLevel(uint16_t* level) {
    if (!level) return ZEL_INVALID;
    return WithAudio([&](auto& audio) { return audio.GetSpeakerLevel(*level); });
}

uint32_t ZelaudioGetCodecsCount(uint32_t* count) {
    if (!count) return ZEL_INVALID;
    return WithAudio([&](auto& audio) { return audio.GetCodecsCount(*count); });
}

uint32_t ZelaudioGetCodecParams(uint32_t index, tZelAudioEncoder* description) {
    if (!description) return ZEL_INVALID;
    return WithAudio([&](auto& audio) { return audio.GetCodecParams(index, *description); });
}

// As with the list of interfaces, only count must be there. The rates pointer, the index and the
// first position aren't checked at this level.
uint32_t ZelaudioQueryCodec(uint32_t index, uint32_t* count, uint32_t* rates, uint32_t first) {
    if (!count) return ZEL_INVALID;
    return WithAudio([&](auto& audio) { return audio.QueryCodec(index, *count, rates, first); });
}
