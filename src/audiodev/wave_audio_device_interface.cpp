/*
 * Runs one stream for each direction on whatever device the enumerator resolves to. CreateDevice
 * opens the stream and notes the device's id, StartDevice sets it going, Read and Write queue
 * buffers on it, and CloseDevice stops and frees it. Without a stream the calls that need one
 * fail, while closing does nothing. IsUpToDate holds the noted id against the current selection to
 * tell whether the stream still fits.
 */
#include "audiodev/wave_audio_device_interface.h"

#include <algorithm>

#include "audiodev/audio_device_params.h"
#include "base/rate_codes.h"

tiWaveAudioDeviceInterface::tiWaveAudioDeviceInterface(tLog* log, AudioBackend& backend,
                                                       tWaveDeviceEnum& inputs,
                                                       tWaveDeviceEnum& outputs)
    : log_(log),
      backend_(backend),
      capture_{"Capture", "input", inputs, nullptr, {}, {}},
      render_{"Render", "output", outputs, nullptr, {}, {}} {}

int32_t tiWaveAudioDeviceInterface::CreateDevice(Dir direction, uint32_t rate) {
    Side& side = Of(direction);
    const tLogScope scope(log_, kLogWarnings, "tiWaveAudioDeviceInterface::Create%sDevice(Rate=%u)",
                          side.name, rate);
    const auto device = side.devices.GetDeviceOrDefault();
    if (!device) {
        LogPrintfSafe(log_, kLogErrors, "WaveAudioInterface: can't find %s device", side.wave);
        return kDeviceFailed;
    }
    side.stream = backend_.Open(direction, device->id, rate);
    // From the same lookup that chose the stream's device, so a later change of selection shows up
    // as a difference in IsUpToDate.
    side.id = device->id;
    side.isOpen = side.stream != nullptr;
    if (side.isOpen) return kDeviceOk;
    LogPrintfSafe(log_, kLogErrors, "WaveAudioInterface: can't open wave %s; err=%d", side.wave,
                  kDeviceFailed);
    return kDeviceFailed;
}

int32_t tiWaveAudioDeviceInterface::StartDevice(Dir direction) {
    Side& side = Of(direction);
    const tLogScope scope(log_, kLogWarnings, "tiWaveAudioDeviceInterface::Start%sDevice()",
                          side.name);
    if (!side.stream || !side.stream->Start()) return kDeviceFailed;
    // Called for its side effect: it finds out anew how the device is attached, and later calls
    // without a refresh can use the kept answer.
    side.devices.IsUsbOrBluetooth(true);
    return kDeviceOk;
}

void tiWaveAudioDeviceInterface::CloseDevice(Dir direction) {
    Side& side = Of(direction);
    if (!side.stream) return;
    const tLogScope scope(log_, kLogWarnings, "tiWaveAudioDeviceInterface::Close%sDevice()",
                          side.name);
    // Cleared before the stream stops, so IsDeviceOpen already says no while Stop is running.
    side.isOpen = false;
    side.stream->Stop();
    side.stream.reset();
}

int32_t tiWaveAudioDeviceInterface::Read(tWaveBuffer& buffer) {
    if (capture_.stream && capture_.stream->Queue(buffer.block)) return kDeviceOk;
    LogPrintfSafe(log_, kLogWarnings, "WaveAudioInterface: can't add input buffer; err=%d",
                  kDeviceFailed);
    return kDeviceFailed;
}

int32_t tiWaveAudioDeviceInterface::Write(tWaveBuffer& buffer) {
    if (render_.stream && render_.stream->Queue(buffer.block)) return kDeviceOk;
    LogPrintfSafe(log_, kLogWarnings, "WaveAudioInterface: can't write output buffer; err=%d",
                  kDeviceFailed);
    return kDeviceFailed;
}

int32_t tiWaveAudioDeviceInterface::GetPosition(Dir direction, uint32_t& samples) {
    Side& side = Of(direction);
    if (side.stream && side.stream->Position(samples)) return kDeviceOk;
    // A caller that ignores the error gets 0, not a leftover value.
    samples = 0;
    LogPrintfSafe(log_, kLogWarnings, "tiWaveAudioDeviceInterface::Get%sPosition() failed",
                  side.name);
    return kDeviceFailed;
}

uint32_t tiWaveAudioDeviceInterface::GetExcessLatencyMs() {
    return render_.stream ? render_.stream->ExcessLatencyMs() : 0;
}

bool tiWaveAudioDeviceInterface::IsUpToDate(Dir direction) const {
    const Side& side = Of(direction);
    // Not a pure query: if the selected device has vanished, this lookup may reset the selection
    // to the default.
    const auto device = side.devices.GetDeviceOrDefault();
    // Without a stream, any device that can be found makes this false, which tells the caller that
    // there is something to open.
    if (!side.stream) return !device;
    const PcmStream::Place place = side.stream->GetPlace(device ? device->id : "");
    // The user's move outranks the client's selection, so the ids aren't compared then.
    if (place == PcmStream::Place::Moved) return true;
    return device && device->id == side.id && place == PcmStream::Place::Own;
}

int32_t tiWaveAudioDeviceInterface::GetMaxKsRate(uint32_t& captureRate, uint32_t& renderRate) {
    const auto rateOf = [](Side& side) -> uint32_t {
        const auto device = side.devices.GetDeviceOrDefault();
        if (!device) return 0;
        // A native 96000 becomes 48000, and 44100 stays if its code passes the test below; a rate
        // whose code fails it is replaced by 48000.
        const uint32_t rate = std::min(device->nativeRate, 48000u);
        return GetSampleRateCode(rate) >= ZEL_RATE_8000 ? rate : 48000;
    };
    captureRate = rateOf(capture_);
    renderRate = rateOf(render_);
    // A missing device gives 0 for its own side only; the other rate is still filled in when this
    // fails.
    return captureRate && renderRate ? kDeviceOk : kDeviceNotAvailable;
}
