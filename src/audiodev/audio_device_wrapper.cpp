/*
 * Keeps the render device supplied some way ahead of its play position and passes finished
 * recordings to the sink, paired with the reference that belongs to them. Pump does both, so it
 * has to be called every few milliseconds; the lead over the play position grows after underruns
 * and shrinks in calm times. Sample counts set against device positions give the delays that steer
 * the lead and find the reference. Render and capture state have a lock each, and where both are
 * needed the capture lock comes first.
 */
#include "audiodev/audio_device_wrapper.h"

#include <algorithm>
#include <bit>
#include <new>
#include <utility>

#include "base/text.h"

namespace {

using Service = tAudioDeviceWrapper::Service;

constexpr uint32_t kFewestBuffers = 50;
constexpr uint32_t kMostBuffers = 500;
constexpr uint32_t kLongestLeadMs = 250;
constexpr uint32_t kLargestMinimumMs = 75;
constexpr uint32_t kToleranceMs = 9;
constexpr uint32_t kLongestPauseMs = 300;
constexpr uint32_t kCatchUpMs = 100;
constexpr uint32_t kCalmMs = 20'000;

// Other codes, the sink's own among them, count as done, so they don't make Pump report a failed
// service.
Service Judge(int32_t code) {
    const bool failed =
        code == kDeviceFailed || code == kDeviceNotAvailable || code == kDeviceOutOfSync;
    return failed ? Service::Failed : Service::Done;
}

// Two bytes make a sample, and the result is cut to whole milliseconds: 320 bytes at 16000 Hz are
// 10 ms. A buffer shorter than 1 ms gives 0, which the callers reject. The rate must not be 0.
uint32_t DurationMs(uint32_t bytes, uint32_t rate) {
    return bytes * 1000 / 2 / rate;
}

}  // namespace

tAudioDeviceWrapper::tAudioDeviceWrapper(tLog* log, tiAudioDeviceInterface& device,
                                         tiAudioInterfaceSink& sink, const Clock& clock)
    : log_(log), device_(device), sink_(sink), clock_(clock) {}

tAudioDeviceWrapper::~tAudioDeviceWrapper() {
    StopRender();
    StopCapture();
}

int32_t tAudioDeviceWrapper::OpenRender(const tAudioDeviceParams& params) {
    const tLockGuard guard(renderLock_);
    const int32_t result = device_.CreateDevice(Dir::Render, params.renderRate);
    if (result) {
        LogPrintfSafe(log_, kLogErrors, "AudioDevWrap: can't open output device; err=%d", result);
    }
    return result;
}

int32_t tAudioDeviceWrapper::OpenCapture(const tAudioDeviceParams& params) {
    const tLockGuard guard(captureLock_);
    const int32_t result = device_.CreateDevice(Dir::Capture, params.captureRate);
    if (result) {
        LogPrintfSafe(log_, kLogErrors, "AudioDevWrap: can't open input device; err=%d", result);
    }
    return result;
}

int32_t tAudioDeviceWrapper::StartRenderDevice(const tAudioDeviceParams& params, bool isRadio) {
    const tLockGuard guard(renderLock_);
    if (render_.active) return kDeviceOk;
    const uint32_t bufferMs = DurationMs(params.renderBytes, params.renderRate);
    if (!bufferMs) return kDeviceBadParameter;
    const uint32_t count = std::clamp<uint32_t>(params.outputBuffers, kFewestBuffers, kMostBuffers);
    if (count != params.outputBuffers) {
        LogPrintfSafe(log_, kLogWarnings,
                      "tAudioDeviceWrapper::StartRenderDevice(): NumOutBuffers trimmed to %u",
                      count);
    }
    // Clears what an earlier start has left. Active is set only at the end, so Pump ignores a
    // start that failed halfway.
    render_ = {};
    try {
        render_.buffers = tWaveBuffers(count, params.renderBytes / 2,
                                       params.referenceEnabled ? params.referenceBytes / 2 : 0);
    } catch (const std::bad_alloc&) {
        LogPrintfSafe(log_, kLogErrors,
                      "tAudioDeviceWrapper::StartRenderDevice(): unable to allocate OutBuffers");
        return kDeviceNotAvailable;
    }
    if (const int32_t result = device_.StartDevice(Dir::Render)) {
        LogPrintfSafe(log_, kLogWarnings, "AudioDevWrap: can't restart output; err=%d", result);
        return kDeviceFailed;
    }
    // The reader gets the length with its fraction, unlike bufferMs: 1024 bytes at 48000 Hz are
    // 10.67 ms here and 10 there.
    render_.reference.Open(uint32_t(render_.buffers[0].reference.size()),
                           params.renderBytes * 500.0 / params.renderRate);
    render_.rate = params.renderRate;
    render_.bufferMs = bufferMs;
    render_.targetMs = isRadio ? 100 : 50;
    render_.minimumMs = render_.firstMinimumMs = isRadio ? 70 : 35;
    render_.needyMs = clock_.TickMs();
    render_.intervalMs = 5;
    // Well past the settling time, so that low leads count at once, yet 400 services short of the
    // point where the lead begins to shrink.
    render_.services = 1100;
    // The first buffers are left to Pump, which writes them before its first service.
    render_.prefillPending = true;
    render_.active = true;
    return kDeviceOk;
}

int32_t tAudioDeviceWrapper::StartCaptureDevice(const tAudioDeviceParams& params) {
    const tLockGuard guard(captureLock_);
    if (capture_.active) return kDeviceOk;
    const uint32_t bufferMs = DurationMs(params.captureBytes, params.captureRate);
    if (!bufferMs) return kDeviceBadParameter;
    const uint32_t count = std::clamp<uint32_t>(params.inputBuffers, kFewestBuffers, kMostBuffers);
    if (count != params.inputBuffers) {
        LogPrintfSafe(log_, kLogWarnings,
                      "tAudioDeviceWrapper::StartCaptureDevice(): NumInBuffers trimmed to %u",
                      count);
    }
    capture_ = {};
    try {
        capture_.buffers = tWaveBuffers(count, params.captureBytes / 2, 0);
    } catch (const std::bad_alloc&) {
        LogPrintfSafe(log_, kLogErrors,
                      "tAudioDeviceWrapper::StartCaptureDevice(): unable to allocate InBuffers");
        return kDeviceNotAvailable;
    }
    if (const int32_t result = device_.StartDevice(Dir::Capture)) {
        LogPrintfSafe(log_, kLogWarnings, "AudioDevWrap: can't start input; err=%d", result);
        return kDeviceFailed;
    }
    // The device gets the whole set in index order, the order in which ProcessInput later expects
    // the buffers to be finished.
    for (uint32_t i = 0; i < count; ++i) {
        if (const int32_t result = device_.Read(capture_.buffers[i])) {
            LogPrintfSafe(
                log_, kLogErrors,
                "tAudioDeviceWrapper::StartCaptureDevice(): Read() of %u-th buffer failed (%d)", i,
                result);
            return result;
        }
    }
    capture_.rate = params.captureRate;
    capture_.intervalMs = bufferMs / 2;
    capture_.putBackDelay = 5;
    capture_.lastServiceMs = clock_.TickMs();
    // Dated back by the full catch-up time, so that the first recordings aren't taken for old
    // ones.
    capture_.stoodStillMs = capture_.lastServiceMs - kCatchUpMs;
    capture_.active = true;
    // Taken inside the capture lock, in the same order as in Pump; the other way round the two
    // could block each other. A new recording makes the reader look for its place again.
    const tLockGuard renderGuard(renderLock_);
    render_.reference.Restart();
    return kDeviceOk;
}

void tAudioDeviceWrapper::StopRender() {
    const tLockGuard guard(renderLock_);
    // The device has to return the buffers before the next line frees them.
    device_.CloseDevice(Dir::Render);
    render_ = {};
}

void tAudioDeviceWrapper::StopCapture() {
    const tLockGuard guard(captureLock_);
    device_.CloseDevice(Dir::Capture);
    capture_ = {};
}

tAudioDeviceWrapper::PumpResult tAudioDeviceWrapper::Pump() {
    const tLockGuard captureGuard(captureLock_);
    const tLockGuard renderGuard(renderLock_);
    PumpResult result;
    // Without a running render device the capture side isn't served either.
    if (!render_.active) return result;
    const uint32_t now = clock_.TickMs();
    // The unsigned difference stays right when the tick counter wraps.
    const uint32_t elapsed = now - render_.lastServiceMs;

    // StartRenderDevice doesn't set lastServiceMs, so the first round must not judge the elapsed
    // time as a pause.
    if (render_.prefillPending) {
        render_.prefillPending = false;
        result.render = Judge(Prefill());
    } else if (elapsed > kLongestPauseMs) {
        render_.services = 0;  // this thread stood still, which no lead could have bridged
    }
    const auto serveRender = [&] {
        result.code = RenderService();
        // A failure sticks: a second service that succeeds doesn't hide that the prefill or the
        // first one failed. The code, however, is that of the latest call.
        if (result.render != Service::Failed) result.render = Judge(result.code);
        render_.lastServiceMs = now;
    };
    if (elapsed >= render_.intervalMs) serveRender();
    // With an interval of 5 ms, 15 ms elapsed give two services. With an interval of 20 ms only
    // this line applies and gives one.
    if (elapsed > 12) serveRender();  // after a late tick

    const uint32_t pause = now - capture_.lastServiceMs;
    if (capture_.active && pause > capture_.intervalMs) {
        // Recordings count as old for 100 ms from here on, not just in this round.
        if (pause > kLongestPauseMs) capture_.stoodStillMs = now;
        capture_.lastServiceMs = now;
        // Nobody wants to hear any more what was said while this thread stood still. A sound server
        // hands it over bit by bit.
        result.code = ProcessInput(now - capture_.stoodStillMs < kCatchUpMs);
        result.capture = Judge(result.code);
    }
    return result;
}

// Gives the device two buffers without asking the sink. The index moves on even if a write fails,
// but only accepted samples enter the count, since RenderDelay compares it with what the device
// has played.
int32_t tAudioDeviceWrapper::Prefill() {
    int32_t result = kDeviceOk;
    for (int i = 0; i < 2; ++i) {
        tWaveBuffer& buffer = render_.buffers[render_.writeIndex];
        const int32_t code = device_.Write(buffer);
        if (code) {
            result = code;
        } else {
            render_.written.count += uint32_t(buffer.samples.size());
        }
        NextRenderBuffer();
    }
    return result;
}

int32_t tAudioDeviceWrapper::RenderService() {
    double delayMs = 0;
    if (const int32_t result = RenderDelay(delayMs)) return result;
    const auto unplayedMs = uint32_t(delayMs);
    ++render_.services;

    // With a target of 50 ms, a lead of 58 still gets another buffer, while 59 waits and is looked
    // at again after 2 ms.
    if (unplayedMs < render_.targetMs + kToleranceMs) {
        AdaptLead(unplayedMs);
        if (const int32_t result = WriteBuffers(unplayedMs)) return result;
    } else if (unplayedMs > 300) {
        LogPrintfSafe(log_, kLogErrors, "msUnplayed = %u (>300)", unplayedMs);
    } else {
        render_.underruns = 0;
        render_.intervalMs = 2;
    }

    // In calm times the lead shrinks by 1 ms every 10 services.
    if (render_.services > 1500) {
        --render_.targetMs;
        render_.services = 1490;
    }
    RelaxMinimum(unplayedMs);
    // The target is clamped before the minimum is capped, so an underrun can lift it further: a
    // minimum of 90 raises the target to at least 90 and then falls back to 75 itself. One
    // underrun adds at most 25 to a minimum of 75, so the lower bound of the clamp stays below the
    // upper one.
    render_.targetMs = std::clamp(render_.targetMs, render_.minimumMs, kLongestLeadMs);
    render_.minimumMs = std::min(render_.minimumMs, kLargestMinimumMs);
    return kDeviceOk;
}

// What underruns have added is taken away again once it wasn't needed for a while: half of the
// first minimum would have been left without it.
void tAudioDeviceWrapper::RelaxMinimum(uint32_t unplayedMs) {
    const uint32_t addedMs = render_.minimumMs - render_.firstMinimumMs;
    const uint32_t now = clock_.TickMs();
    // With a first minimum of 35 and a present one of 45, a lead under 10 + 17 = 27 ms shows that
    // the addition is still needed and restarts the 20 seconds.
    if (unplayedMs < addedMs + render_.firstMinimumMs / 2) render_.needyMs = now;
    if (now - render_.needyMs > kCalmMs) render_.minimumMs = render_.firstMinimumMs;
}

// Sets the pace and the target from the lead that is left, before WriteBuffers fills up to that
// target. An empty device is an underrun, a lead below the minimum only raises the target by 10
// ms, and a sufficient one ends the row of underruns.
void tAudioDeviceWrapper::AdaptLead(uint32_t unplayedMs) {
    constexpr uint32_t kSettled = 30;  // services after which a low lead means something
    render_.intervalMs = 5;
    // A device that takes much at once is empty at first, whatever the lead.
    render_.wasFilled |= unplayedMs >= render_.minimumMs;
    if (!render_.wasFilled) return;
    if (unplayedMs == 0 && render_.services > kSettled) {
        OnUnderrun();
    } else if (unplayedMs >= render_.minimumMs) {
        render_.underruns = 0;
        // Close to the target, one buffer for each buffer length just holds the lead, so there is
        // no need to look more often.
        if (unplayedMs + kToleranceMs >= render_.targetMs) render_.intervalMs = render_.bufferMs;
    } else if (render_.services > kSettled) {
        render_.targetMs += 10;
        LogPrintfSafe(log_, kLogFull, "play buffer: %u [%u] (unplayed:%i)", render_.targetMs,
                      render_.minimumMs, int(unplayedMs));
    }
}

// Raises minimum and target by steps that depend on how many underruns came in a row. From 35 and
// 50 ms, three in successive services lead to 45 and 65, 65 and 80, then 75 and 110, where
// RenderService has capped the last minimum.
void tAudioDeviceWrapper::OnUnderrun() {
    struct Step {
        uint32_t minimum, target, services;
    };
    constexpr Step kFirst{10, 15, 50}, kSecond{20, 15, 50}, kThird{25, 30, 0};
    const uint32_t count = ++render_.underruns;
    const Step& step = count == 2 ? kSecond : count == 3 ? kThird : kFirst;
    render_.minimumMs += step.minimum;
    render_.targetMs += step.target;
    // 50 is above the settling time, so the next underrun counts at once. After the third, 0
    // grants the larger lead 30 services to take effect.
    render_.services = step.services;
    if (count == 3) render_.underruns = 0;
    LogPrintfSafe(log_, kLogWarnings, "%u:play buffer: %u [%u] (unplayed:%i)",
                  count == 2 || count == 3 ? count : 1, render_.targetMs, render_.minimumMs, 0);
}

int32_t tAudioDeviceWrapper::WriteBuffers(uint32_t unplayedMs) {
    // Signed, because the lead may exceed the target by up to 8 ms; the clamp then still gives one
    // buffer.
    const int32_t missingMs = int32_t(render_.targetMs) - int32_t(unplayedMs);
    // Half of the gap is filled in one service: a target of 110 ms with nothing left and buffers
    // of 10 ms give 110 / 10 / 2 = 5.
    const int32_t count = std::clamp(missingMs / int32_t(render_.bufferMs) / 2, 1, 10);
    for (int32_t i = 0; i < count; ++i) {
        tWaveBuffer& buffer = render_.buffers[render_.writeIndex];
        // If the sink refuses, the index stays, and the next service offers it the same buffer.
        if (const int32_t result = sink_.OnRenderRequest(buffer.samples, buffer.reference))
            return result;
        const int32_t result = device_.Write(buffer);
        // Any other error gives up just this buffer: it isn't counted as written, but the index
        // moves on.
        if (result == kDeviceFailed) return result;
        if (result == kDeviceOk) render_.written.count += uint32_t(buffer.samples.size());
        NextRenderBuffer();
    }
    return kDeviceOk;
}

void tAudioDeviceWrapper::NextRenderBuffer() {
    render_.writeIndex = (render_.writeIndex + 1) % render_.buffers.Count();
    // The reader has to learn of each step of the index, failed writes included, as its place is
    // relative to that index.
    render_.reference.OnWritten();
}

int32_t tAudioDeviceWrapper::ProcessInput(bool isOld) {
    // A device that is gone records nothing more: only its position tells.
    double delayMs = 0;
    if (const int32_t result = CaptureDelay(delayMs)) return result;
    int32_t result = kDeviceOk;
    while (true) {
        tWaveBuffer& buffer = capture_.buffers[capture_.readIndex];
        // The exchange claims the buffer, so it can't be delivered twice, and acquire makes
        // samples visible that were stored before a releasing write of the flag. The first
        // unfinished buffer ends the loop, which keeps the recordings in order.
        if (!buffer.block.done.exchange(false, std::memory_order_acquire)) return result;
        if (const int32_t code = Deliver(buffer, isOld)) result = code;
        if (const int32_t code = PutBack()) result = code;
        // Only now, since PutBack counts back from the buffer that was just read.
        capture_.readIndex = (capture_.readIndex + 1) % capture_.buffers.Count();
    }
}

int32_t tAudioDeviceWrapper::Deliver(tWaveBuffer& buffer, bool isOld) {
    const uint32_t recorded = buffer.block.recorded.load(std::memory_order_relaxed);
    // Discarded samples count too; otherwise CaptureDelay would report them as still waiting from
    // then on.
    capture_.taken.count += recorded;
    if (isOld) return kDeviceOk;
    if (recorded != buffer.samples.size()) {
        LogPrintfSafe(log_, kLogFull,
                      "tAudioDeviceWrapper::ProcessInput(): Samples recorded: %u of %u", recorded,
                      uint32_t(buffer.samples.size()));
        return kDeviceOk;
    }
    double renderMs = 0;
    double captureMs = 0;
    const int32_t result = CaptureDelay(captureMs);
    // Without a render position the reference can't be placed, so the buffer is dropped. If only
    // the capture position fails, its delay stays 0 and the buffer is still sent.
    if (RenderDelay(renderMs)) return result;
    const int32_t sent =
        SendResult_sync(buffer, renderMs + captureMs + device_.GetExcessLatencyMs());
    return sent ? sent : result;
}

// A buffer rests for a while after it was read, before the device gets it again.
int32_t tAudioDeviceWrapper::PutBack() {
    int32_t result = kDeviceOk;
    if (capture_.processed >= capture_.putBackDelay) {
        const uint32_t count = capture_.buffers.Count();
        // With a delay of 5, the sixth buffer read, index 5, sends back index 0. Adding count
        // keeps the unsigned difference from dropping below 0.
        result = device_.Read(capture_.buffers[capture_.readIndex + count - capture_.putBackDelay]);
        if (result && capture_.putBackDelay + 1 < count) {
            // The longer delay makes the same buffer come up again next time: read index 7 and
            // delay 5 chose buffer 2, and so do 8 and 6. The delay stays below the number of
            // buffers.
            ++capture_.putBackDelay;
            LogPrintfSafe(log_, kLogWarnings,
                          "tAudioDeviceWrapper::ProcessInput(): PutBackDelay now %u",
                          capture_.putBackDelay);
        }
    }
    if (capture_.processed < capture_.putBackDelay + 1) ++capture_.processed;
    return result == kDeviceFailed ? result : kDeviceOk;
}

int32_t tAudioDeviceWrapper::SendResult_sync(tWaveBuffer& buffer, double delayMs) {
    int32_t result = kDeviceOk;
    tReferenceReader& reader = render_.reference;
    // The second argument tells whether the render device has been seen to play anything yet.
    switch (reader.Follow(delayMs, render_.written.lastPosition > 0)) {
        case tReferenceReader::Place::Kept:
            break;
        case tReferenceReader::Place::Doubtful:
            LogPrintfSafe(log_, kLogWarnings,
                          "tAudioDeviceWrapper::SendResult_sync(): out of sync (BufDelta=%u)",
                          reader.GetOffMs() / render_.bufferMs);
            break;
        case tReferenceReader::Place::FoundAnew:
            LogPrintfSafe(log_, kLogWarnings,
                          "tAudioDeviceWrapper::SendResult_sync(): resync performed. (BufDelta=%u)",
                          reader.GetOffMs() / render_.bufferMs);
            // The samples are delivered all the same, but Judge turns this code into a failed
            // capture service unless the sink returns a code of its own.
            result = kDeviceOutOfSync;
    }
    const int32_t answer =
        sink_.OnCaptureData(buffer.samples, reader.Read(render_.buffers, render_.writeIndex));
    if (!answer) return result;
    LogPrintfSafe(log_, kLogWarnings,
                  "tAudioDeviceWrapper::SendResult_sync(): callback returned %d", answer);
    return answer;
}

int32_t tAudioDeviceWrapper::RenderDelay(double& ms) {
    uint32_t position = 0;
    if (const int32_t result = device_.GetPosition(Dir::Render, position)) return result;
    // This comes before the subtraction because a wrapped position also lowers the count. Then
    // 1600 samples written and 800 played at 16000 Hz are 50 ms.
    FollowPosition(Dir::Render, render_.written, position);
    ms = (render_.written.count - position) * 1000.0 / render_.rate;
    return kDeviceOk;
}

int32_t tAudioDeviceWrapper::CaptureDelay(double& ms) {
    uint32_t position = 0;
    if (const int32_t result = device_.GetPosition(Dir::Capture, position)) return result;
    FollowPosition(Dir::Capture, capture_.taken, position);
    // The other way round than for render: here the device is ahead of what was taken.
    ms = (position - capture_.taken.count) * 1000.0 / capture_.rate;
    return kDeviceOk;
}

// Handles a position lower than the last one. A small step back is only logged. A large one is a
// wrapped counter, whose width is taken from the last position: 65000 needs 16 bits, so if 200
// follows, the count drops by 65536, and 65800 written become 264, or 64 still unplayed.
void tAudioDeviceWrapper::FollowPosition(Dir direction, Progress& progress, uint32_t position) {
    const uint32_t last = std::exchange(progress.lastPosition, position);
    if (last <= position) return;

    const bool isRender = direction == Dir::Render;
    char counts[128];
    SafeSprintf(counts, sizeof(counts),
                isRender ? "PrevSamplesPlayed:%u, PlayedSamples:%u, m_SamplesWritten=%u"
                         : "PrevCapturedSamples:%u, CapturedSamples:%u, m_SamplesRecorded=%u",
                last, position, progress.count);
    const int bits = std::bit_width(last);
    if (last - position < 32767) {
        LogPrintfSafe(log_, kLogWarnings, "%s position glitch: %s", isRender ? "Render" : "Capture",
                      counts);
    } else if (bits >= 16) {
        LogPrintfSafe(log_, kLogWarnings, "Wrap-around occured for %s device (%i bits)",
                      isRender ? "render" : "capture", bits);
        LogPrintfSafe(log_, kLogWarnings, "%s", counts);
        // A 32-bit counter needs no correction, as the count itself wraps at the same point.
        if (bits < 32) progress.count -= 1u << bits;
    }
}
