#include "audio/extio/extended_io_impl.h"

#include <algorithm>

#include "audio/extio/channel_params.h"
#include "audio/extio/mix_kernels.h"
#include "dsp/sample_convert.h"

namespace {

using ChannelParams = tExtendedIOChannelParams;

constexpr uint32_t kIsInput = 0x10000;
constexpr uint32_t kIsOutput = 0x20000;
constexpr uint32_t kIsTapping = 0x40000;
constexpr uint32_t kIsSpecial = 0x80000;
constexpr uint32_t kAllIOParams = 63;
constexpr int32_t kErrorParameter = -2;

bool IsTapping(const tiMixNode& input) {
    return input.GetType() & kIsTapping;
}
bool IsSpecial(const tiMixNode& output) {
    return output.GetType() & kIsSpecial;
}
bool IsForSpeakerOnly(const tiMixNode& output) {
    return output.GetType() == kPlayerOutput;
}

// Whether a player or recorder of this type concerns the other one. Group 0 are those whom a
// conference without a number connects.
bool Addresses(uint32_t type, const ChannelParams& own, const ChannelParams& other) {
    switch (type & 0xFFFF) {
        case 1:
            return true;
        case 2:
            return own.channelId == other.channelId;
        case 3:
            return own.mixGroup == other.mixGroup && (own.mixGroup || other.mixTag);
        default:
            return false;
    }
}

}  // namespace

tExtendedIOImpl::tExtendedIOImpl(tLog& log, tLock& audioLock, tiMixerHost& host)
    : log_(log), audioLock_(audioLock), host_(host), microphone_(log), speaker_(kSpeakerStore) {
    params_.mask = kAllIOParams;
    graph_.AddSource(microphone_);
    graph_.AddSink(*this);
}

tExtendedIOImpl::~tExtendedIOImpl() {
    Cleanup();
}

// ---- endpoints

tExtendedInput* tExtendedIOImpl::RegisterInputChannel(uint32_t type, const ChannelParams& params) {
    tLogScope scope(&log_, kLogWarnings, "RegisterInputChannel(Type=%u, Params={%s})", type,
                    ToText(params).c_str());
    if (!(type & kIsInput)) {
        log_.SetError(kErrorParameter);
        return nullptr;
    }
    auto created = std::make_unique<tExtendedInputImpl>(*this, type, params);
    tExtendedInputImpl& input = *created;
    const tLockGuard mixer(mixerLock_);
    const tLockGuard audio(audioLock_);
    input.SetMicRate(MicRate());
    inputs_.push_back(std::move(created));
    graph_.AddSink(input);
    RecountSpecialOutputs(input);
    UpdateSinkLinks(input, false);
    log_.SetError(0);
    scope.Printf(kLogWarnings, "Input registered: %p", static_cast<void*>(&input));
    return &input;
}

tiExtendedOutput* tExtendedIOImpl::RegisterOutputChannel(uint32_t type, const ChannelParams& params,
                                                         tiAudioSampleReader& source) {
    tLogScope scope(&log_, kLogWarnings, "RegisterOutputChannel(Type=%u, Params={%s})", type,
                    ToText(params).c_str());
    if (!(type & kIsOutput)) {
        log_.SetError(kErrorParameter);
        return nullptr;
    }
    auto created = std::make_unique<tExtendedOutput>(*this, type, params, source);
    tExtendedOutput& output = *created;
    std::vector<std::unique_ptr<tExtendedOutput>> gone;
    const tLockGuard mixer(mixerLock_);
    const tLockGuard audio(audioLock_);
    if (IsSpecial(output)) {
        // One thread at a time uses players: now nobody has an old one in hand.
        const auto isInUse = [](auto& other) { return !other->deletedAtEnd_; };
        const auto first = std::partition(outputs_.begin(), outputs_.end(), isInUse);
        std::move(first, outputs_.end(), std::back_inserter(gone));
        outputs_.erase(first, outputs_.end());
    }
    outputs_.push_back(std::move(created));
    try {
        graph_.AddSource(output);
        UpdateSourceLinks(output, false);
    } catch (const std::bad_alloc&) {
        // Its reader may be gone soon.
        graph_.RemoveSource(output);
        outputs_.pop_back();
        throw;
    }
    if (IsSpecial(output)) {
        if (!IsForSpeakerOnly(output)) RecountSpecialOutputs();
        if (++specialOutputs_ == 1) host_.OnPlayers();
    }
    log_.SetError(0);
    scope.Printf(kLogWarnings, "Output registered: %p", static_cast<void*>(&output));
    return &output;
}

void tExtendedIOImpl::DeleteInput(tExtendedInputImpl& input) {
    const tLogScope scope(&log_, kLogWarnings, "tExtendedIOImpl::DeleteInput(this=%p, type=%u)",
                          static_cast<void*>(&input), input.type_);
    std::unique_ptr<tExtendedInputImpl> removed;  // goes after the locks
    const tLockGuard mixer(mixerLock_);
    const tLockGuard audio(audioLock_);
    const auto found =
        std::ranges::find(inputs_, &input, &std::unique_ptr<tExtendedInputImpl>::get);
    if (found == inputs_.end()) return;
    graph_.RemoveSink(input);
    if (input.mixing_) microphone_.SetMixActive(false);
    removed = std::move(*found);
    inputs_.erase(found);
    UpdateRecorders();
    if (!IsRead()) host_.OnLastEndpointGone();
}

void tExtendedIOImpl::DeleteOutput(tExtendedOutput& output) {
    const tLogScope scope(&log_, kLogWarnings, "tExtendedIOImpl::DeleteOutput(this=%p, type=%u)",
                          static_cast<void*>(&output), output.type_);
    std::unique_ptr<tExtendedOutput> removed;
    const tLockGuard mixer(mixerLock_);
    const tLockGuard audio(audioLock_);
    const auto found = std::ranges::find(outputs_, &output, &std::unique_ptr<tExtendedOutput>::get);
    if (found == outputs_.end()) return;
    TakeOut(output);
    if (cleaning_) {
        // The owner's other thread may be about to change its gain.
        output.deletedAtEnd_ = true;
        return;
    }
    removed = std::move(*found);
    outputs_.erase(found);
}

void tExtendedIOImpl::TakeOut(tExtendedOutput& output) {
    if (!output.inGraph_) return;
    output.inGraph_ = false;
    graph_.RemoveSource(output);
    for (auto& input : inputs_) UpdateMixActivity(*input);
    if (IsSpecial(output)) {
        if (--specialOutputs_ == 0) host_.OnPlayers();
        if (!IsForSpeakerOnly(output)) RecountSpecialOutputs();
    }
    if (IsEmpty()) host_.OnLastEndpointGone();
}

// On the audio thread, which may not wait for the mixer lock: what can't be done now is done at the
// next read.
void tExtendedIOImpl::CleanupStoppedOutputs() {
    const tLockGuard mixer(mixerLock_, std::try_to_lock);
    if (!mixer) return;
    outputsStopped_ = false;
    const tLogScope scope(&log_, kLogWarnings, "tExtendedIOImpl::CleanupStoppedOutputs()");
    const auto next = [this] {
        return std::ranges::find_if(
            outputs_, [](auto& output) { return output->inGraph_ && output->stopped_; });
    };
    cleaning_ = true;
    for (auto found = next(); found != outputs_.end(); found = next()) {
        tExtendedOutput& output = **found;
        log_.Print(kLogWarnings, "Remove stopped output: this=%p, type=%u",
                   static_cast<void*>(&output), output.type_);
        tiAudioSampleReader* reader;
        {
            const tLockGuard audio(audioLock_);
            TakeOut(output);
            reader = &output.reader_;
        }
        reader->OnOutputDeleted();
    }
    cleaning_ = false;
}

void tExtendedIOImpl::Cleanup() {
    const tLogScope scope(&log_, kLogWarnings, "tExtendedIOImpl::Cleanup()");
    const tLockGuard mixer(mixerLock_);
    while (!inputs_.empty()) {
        tExtendedInputImpl& input = *inputs_.back();
        log_.Print(kLogWarnings, "Remove unregistered input: this=%p, type=%u",
                   static_cast<void*>(&input), input.type_);
        DeleteInput(input);
    }
    while (!outputs_.empty()) {
        const std::unique_ptr<tExtendedOutput> output = std::move(outputs_.back());
        outputs_.pop_back();
        if (!output->inGraph_) continue;
        log_.Print(kLogWarnings, "Remove unregistered output: this=%p, type=%u",
                   static_cast<void*>(output.get()), output->type_);
        {
            const tLockGuard audio(audioLock_);
            TakeOut(*output);
        }
        output->reader_.OnOutputDeleted();
    }
}

bool tExtendedIOImpl::IsRead() const {
    return std::ranges::any_of(inputs_, [](auto& in) { return in->live_ || IsTapping(*in); });
}

bool tExtendedIOImpl::IsEmpty() const {
    return !IsRead() &&
           std::ranges::none_of(outputs_, [](auto& output) { return output->inGraph_; });
}

bool tExtendedIOImpl::HasEndpoints() {
    const tLockGuard mixer(mixerLock_);
    return !IsEmpty();
}

bool tExtendedIOImpl::HasReaders() {
    const tLockGuard mixer(mixerLock_);
    return IsRead();
}

// ---- who hears whom

bool tExtendedIOImpl::HearsMicrophone(const tExtendedInputImpl& input) const {
    if (input.params_.muteMic || input.specialMutes_) return false;
    if (!IsTapping(input) || input.type_ == kRecorderInput) return true;
    // What is said to others, or to nobody, doesn't belong into the recording of a call.
    return std::ranges::any_of(inputs_, [&](auto& other) {
        return !IsTapping(*other) && other->live_ && other->params_.gain != 0 &&
               Addresses(input.type_, input.params_, other->params_) && HearsMicrophone(*other);
    });
}

// The gain at which the sink hears the source; none when it doesn't.
std::optional<float> tExtendedIOImpl::LinkGain(const tiMixSource& source,
                                               const tiMixSink& sink) const {
    const bool fromMicrophone = &source == &microphone_;
    if (&sink == this) {
        if (fromMicrophone) {
            return params_.loopback ? std::optional(params_.loopbackGain) : std::nullopt;
        }
        const ChannelParams& output = static_cast<const tExtendedOutput&>(source).params_;
        return output.muteSpk ? std::nullopt : std::optional(output.gain);
    }
    const auto& input = static_cast<const tExtendedInputImpl&>(sink);
    if (fromMicrophone) {
        return HearsMicrophone(input) ? std::optional(input.params_.gain) : std::nullopt;
    }
    return LinkGain(static_cast<const tExtendedOutput&>(source), input);
}

std::optional<float> tExtendedIOImpl::LinkGain(const tExtendedOutput& output,
                                               const tExtendedInputImpl& input) {
    const ChannelParams& from = output.params_;
    const ChannelParams& to = input.params_;
    if (IsSpecial(output)) {
        const bool heard = !IsTapping(input) && Addresses(output.type_, from, to);
        return heard ? std::optional(from.gain) : std::nullopt;
    }
    if (IsTapping(input)) {
        return Addresses(input.type_, to, from) ? std::optional(from.gain) : std::nullopt;
    }
    // A conference: everybody hears the others, nobody himself.
    const bool heard =
        from.mixTag && to.mixTag && from.mixGroup == to.mixGroup && from.mixTag != to.mixTag;
    return heard ? std::optional(from.mixGain) : std::nullopt;
}

// Whether the link changed. Without `regain` an existing link keeps its gain.
bool tExtendedIOImpl::UpdateLink(tiMixSource& source, tiMixSink& sink, bool regain) {
    const std::optional<float> gain = LinkGain(source, sink);
    const std::optional<float> before = graph_.FindLink(source, sink);
    if (!gain && !before) return false;
    if (gain && before && (!regain || *gain == *before)) return false;

    const void* const ends[] = {&source, &sink};
    if (!gain) {
        graph_.RemoveLink(source, sink);
        log_.Print(kLogWarnings, "tExtendedIOImpl [%p:%u, %p:%u] unlink", ends[0], source.GetType(),
                   ends[1], sink.GetType());
        return true;
    }
    graph_.SetLink(source, sink, *gain);
    log_.Print(kLogWarnings, "tExtendedIOImpl [%p:%u, %p:%u] link %s(%f)", ends[0],
               source.GetType(), ends[1], sink.GetType(), before ? "update " : "",
               static_cast<double>(*gain));
    return true;
}

void tExtendedIOImpl::UpdateSourceLinks(tiMixSource& source, bool regain) {
    UpdateLink(source, *this, regain);
    for (auto& input : inputs_) {
        if (UpdateLink(source, *input, regain)) UpdateMixActivity(*input);
    }
}

void tExtendedIOImpl::UpdateSinkLinks(tExtendedInputImpl& input, bool regain) {
    UpdateLink(microphone_, input, regain);
    for (auto& output : outputs_) {
        if (output->inGraph_) UpdateLink(*output, input, regain);
    }
    UpdateMixActivity(input);
    if (!IsTapping(input)) UpdateRecorders();
}

// What recorders hear of the microphone depends on who else hears it.
void tExtendedIOImpl::UpdateRecorders() {
    for (auto& input : inputs_) {
        if (IsTapping(*input) && UpdateLink(microphone_, *input, false)) UpdateMixActivity(*input);
    }
}

// The microphone alone takes the short way, without the mixer. While it is closed nothing comes
// that way, but the time of recordings goes on.
void tExtendedIOImpl::UpdateMixActivity(tExtendedInputImpl& input) {
    const size_t links = graph_.CountLinks(input);
    const bool mixes = links > 1 || (links == 1 && !graph_.FindLink(microphone_, input)) ||
                       (IsTapping(input) && !micOpen_);
    if (mixes == input.mixing_) return;
    input.SetMixing(mixes);
    log_.Print(kLogWarnings, "tExtendedInput [%p:%u] Mix Activity changed to %u",
               static_cast<void*>(&input), input.type_, mixes);
    microphone_.SetMixActive(mixes);
}

void tExtendedIOImpl::RecountSpecialOutputs() {
    for (auto& input : inputs_) {
        if (IsTapping(*input)) continue;
        RecountSpecialOutputs(*input);
        UpdateSinkLinks(*input, false);
    }
}

void tExtendedIOImpl::RecountSpecialOutputs(tExtendedInputImpl& input) {
    if (IsTapping(input)) return;
    input.specialMutes_ = static_cast<uint32_t>(std::ranges::count_if(outputs_, [&](auto& output) {
        return output->inGraph_ && IsSpecial(*output) && output->params_.muteMic &&
               Addresses(output->type_, output->params_, input.params_);
    }));
}

void tExtendedIOImpl::OnInputChanged(tExtendedInputImpl& input, uint32_t changed) {
    constexpr uint32_t kAddress =
        ChannelParams::kChannelId | ChannelParams::kMixGroup | ChannelParams::kMixTag;
    if (changed & kAddress) RecountSpecialOutputs(input);
    if (changed & ~(ChannelParams::kRate | ChannelParams::kChannels)) {
        UpdateSinkLinks(input, changed & ChannelParams::kGain);
    }
}

void tExtendedIOImpl::OnOutputChanged(tExtendedOutput& output, uint32_t changed) {
    constexpr uint32_t kGains = ChannelParams::kGain | ChannelParams::kMixGain;
    constexpr uint32_t kAddress =
        ChannelParams::kChannelId | ChannelParams::kMixGroup | ChannelParams::kMuteMic;
    if (changed & ~(ChannelParams::kRate | ChannelParams::kChannels)) {
        UpdateSourceLinks(output, changed & kGains);
    }
    if (IsSpecial(output) && !IsForSpeakerOnly(output) && (changed & kAddress))
        RecountSpecialOutputs();
}

// ---- settings

bool tExtendedIOImpl::GetParams(tExtendedIOParams& params) {
    const tLockGuard mixer(mixerLock_);
    const uint32_t mask = params.mask & kAllIOParams;
    if (mask & tExtendedIOParams::kSpkMute) params.spkMute = params_.spkMute;
    if (mask & tExtendedIOParams::kSpkGain) params.spkGain = params_.spkGain;
    if (mask & tExtendedIOParams::kMicMute) params.micMute = params_.micMute;
    if (mask & tExtendedIOParams::kMicGain) params.micGain = params_.micGain;
    if (mask & tExtendedIOParams::kLoopback) params.loopback = params_.loopback;
    if (mask & tExtendedIOParams::kLoopbackGain) params.loopbackGain = params_.loopbackGain;
    params.mask = mask;
    return true;
}

bool tExtendedIOImpl::SetParams(const tExtendedIOParams& params) {
    const tLogScope scope(&log_, kLogWarnings, "SetParams(Params={%s})", ToText(params).c_str());
    const tLockGuard mixer(mixerLock_);
    const tLockGuard audio(audioLock_);
    const auto has = [&](uint32_t bit) { return (params.mask & bit) != 0; };
    const auto hasGain = [&](uint32_t bit, float gain) { return has(bit) && std::isfinite(gain); };

    if (has(tExtendedIOParams::kSpkMute)) {
        params_.spkMute = params.spkMute;
        speakerGain_.SetMute(params.spkMute);
    }
    if (hasGain(tExtendedIOParams::kSpkGain, params.spkGain)) {
        params_.spkGain = params.spkGain;
        speakerGain_.SetGain(params.spkGain);
    }
    if (has(tExtendedIOParams::kMicMute)) {
        params_.micMute = params.micMute;
        micMute_ = params.micMute;
    }
    if (hasGain(tExtendedIOParams::kMicGain, params.micGain)) {
        params_.micGain = params.micGain;
        micGain_ = params.micGain;
    }
    if (has(tExtendedIOParams::kLoopback) && !params.loopback != !params_.loopback) {
        params_.loopback = params.loopback;
        microphone_.SetMixActive(params.loopback);
        speakerJoint_.ExpectJump();  // it comes and goes at once
    }
    if (hasGain(tExtendedIOParams::kLoopbackGain, params.loopbackGain)) {
        params_.loopbackGain = params.loopbackGain;
    }
    UpdateLink(microphone_, *this, true);
    return true;
}

void tExtendedIOImpl::SetDeviceRate(uint32_t rateCode) {
    const tLockGuard mixer(mixerLock_);
    const tLockGuard audio(audioLock_);
    if (rateCode != deviceRate_) speakerHeld_ = 0;
    deviceRate_ = rateCode;
}

void tExtendedIOImpl::SetMicRate(uint32_t rateCode) {
    const tLockGuard mixer(mixerLock_);
    const tLockGuard audio(audioLock_);
    microphone_.SetRate(rateCode);
    for (auto& input : inputs_) input->SetMicRate(rateCode);
}

void tExtendedIOImpl::SetMicrophoneOpen(bool open) {
    micRamp_ = tGainRamp(false);  // its first sound has no old gain
    const tLockGuard mixer(mixerLock_);
    const tLockGuard audio(audioLock_);
    micOpen_ = open;
    for (auto& input : inputs_) UpdateMixActivity(*input);
}

// ---- sound

void tExtendedIOImpl::ApplyMicParams(std::span<int16_t> samples) {
    micRamp_.SetMute(micMute_);
    micRamp_.SetGain(micGain_);
    while (!samples.empty() && !micRamp_.IsUnity()) {
        std::array<float, tAudioBlock::kMaxSamples> floats;
        const std::span<int16_t> piece = samples.first(std::min(samples.size(), floats.size()));
        const std::span<float> scaled = std::span(floats).first(piece.size());
        SampleConvertInt16ToFloat(piece, scaled);
        micRamp_.Process(scaled);
        SampleConvertFloatToInt16(scaled, piece);
        samples = samples.subspan(piece.size());
    }
}

size_t tExtendedIOImpl::ReadSpeaker(std::span<float> out) {
    constexpr uint32_t kRound = 2 * kMixStep;
    // The graph's first round only sets its clock.
    constexpr int kMaxIdleRounds = 2;
    size_t taken = 0;
    {
        const tLockGuard audio(audioLock_);
        for (int idle = 0; speakerHeld_ < out.size() && idle < kMaxIdleRounds;) {
            const size_t before = speakerHeld_;
            position_ += kRound;
            graph_.Advance({position_, blocks_});
            if (speakerHeld_ == before) ++idle;
        }
        taken = std::min(out.size(), speakerHeld_);
        std::copy_n(speaker_.begin(), taken, out.begin());
        std::copy(speaker_.begin() + static_cast<ptrdiff_t>(taken),
                  speaker_.begin() + static_cast<ptrdiff_t>(speakerHeld_), speaker_.begin());
        speakerHeld_ -= taken;
    }
    if (outputsStopped_) CleanupStoppedOutputs();
    return taken;
}

void tExtendedIOImpl::Push(const tAudioBlockRef& block, bool jumps) {
    if (jumps) speakerJoint_.ExpectJump();
    const std::span<const float> mixed = block->Floats();
    const std::span<float> room = std::span(speaker_).subspan(speakerHeld_);
    const std::span<float> place = room.first(std::min(room.size(), mixed.size()));
    std::copy_n(mixed.begin(), place.size(), place.begin());
    speakerJoint_.Process(place);
    speakerGain_.Process(place);
    speakerHeld_ += place.size();
}

// A reader has run short: brings 10 ms of the microphone to all, as far as there are any.
void tExtendedIOImpl::PullForChannels(bool* speech) {
    std::array<int16_t, 160> samples;
    const size_t wanted = [this] {
        const tLockGuard audio(audioLock_);
        return microphone_.QuantumSamples();
    }();
    const std::span<int16_t> quantum = std::span(samples).first(wanted);
    const size_t got = host_.ReadProcessed(quantum, speech);
    if (got == 0) return;

    std::array<float, 160> converted;
    const std::span<float> floats = std::span(converted).first(got);
    SampleConvertInt16ToFloat(quantum.first(got), floats);
    const tLockGuard audio(audioLock_);
    for (auto& input : inputs_) {
        if (!input->mixing_) input->FeedMic(floats);
    }
    if (microphone_.IsActive() && got == microphone_.QuantumSamples())
        microphone_.PushQuantum(quantum);
}

void tExtendedIOImpl::ResetInputs() {
    const tLockGuard audio(audioLock_);
    for (auto& input : inputs_) input->Reset();
}

void tExtendedIOImpl::SignalInputs() {
    for (auto& input : inputs_) input->readEvent_.Set();
}
