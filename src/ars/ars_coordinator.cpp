/*
 * Keeps the rate control of each registered stream under its number and passes calls on to it. A
 * call looks up the binding under lock_, releases the lock and then works on the binding, so the
 * lock guards the map and not what the bindings do. A stream has to be registered before other
 * calls have an effect; for an unknown one they return false or do nothing. The time comes from
 * the callers as `now`. A count of the video streams that are on decides when the camera's rate is
 * chosen.
 */
#include "ars/ars_coordinator.h"

#include <algorithm>
#include <array>

#include "ars/ars_audio_profile.h"
#include "rtp/rtp_packet.h"

namespace {

constexpr uint32_t kAudioProfile = 0;  // 1 to 6 are reserved
constexpr uint32_t kVideoProfile = 3;
constexpr uint32_t kReportPauseMs = 2000;
constexpr float kCallFrameRate = 30.0f;

std::unique_ptr<tiArsProfile> CreateAudioProfile(uint32_t profile) {
    return profile == kAudioProfile ? CreateArsAudioProfile() : nullptr;
}

// The camera's best rate up to 30 pictures a second, else the next one above.
float BestCaptureRate(tiArsChannel& channel) {
    std::array<float, 64> rates;
    const uint32_t count = channel.GetCaptureRates(rates);
    float below = 0, above = 0;
    // The channel may report more rates than the array holds, so the count is limited to its size.
    for (uint32_t i = 0; i < std::min<size_t>(count, rates.size()); ++i) {
        // Of 15, 25 and 60 this takes 25, and of 50 and 60 it takes 50. Without rates the result
        // is 30.
        if (rates[i] <= kCallFrameRate) {
            below = std::max(below, rates[i]);
        } else if (above == 0 || rates[i] < above) {
            above = rates[i];
        }
    }
    if (below > 0) return below;
    return above > 0 ? above : kCallFrameRate;
}

}  // namespace

tArsCoordinator::tArsCoordinator(tLog& log, tArsChannelFinder channels, tPictureSizeCheck takesSize)
    : log_(log), channels_(std::move(channels)), takesSize_(std::move(takesSize)) {}

tArsCoordinator::~tArsCoordinator() = default;

// The map keeps ownership: the pointer is good until UnregisterStream takes the stream out.
tArsStreamBinding* tArsCoordinator::Find(uint32_t stream) {
    const tLockGuard guard(lock_);
    const auto found = bindings_.find(stream);
    return found == bindings_.end() ? nullptr : found->second.get();
}

// An unknown kind gives null, which Register refuses.
std::unique_ptr<tiArsProfile> tArsCoordinator::CreateVideoProfile(uint32_t kind) const {
    return kind == kVideoProfile ? std::make_unique<tArsStreamProfile>(takesSize_) : nullptr;
}

bool tArsCoordinator::RegisterAudioStream(uint32_t now, uint32_t stream, uint32_t profile) {
    return Register(now, stream, CreateAudioProfile(profile));
}

bool tArsCoordinator::RegisterVideoStream(uint32_t now, uint32_t stream, uint32_t kind) {
    return Register(now, stream, CreateVideoProfile(kind));
}

// The binding is built without the lock. Another thread may register the same number in the
// meantime; emplace then keeps the first one and the result is false.
bool tArsCoordinator::Register(uint32_t now, uint32_t stream,
                               std::unique_ptr<tiArsProfile> profile) {
    if (stream == 0 || !profile || Find(stream)) return false;
    auto binding =
        std::make_unique<tArsStreamBinding>(now, stream, channels_, &log_, std::move(profile));
    const tLockGuard guard(lock_);
    return bindings_.emplace(stream, std::move(binding)).second;
}

// The binding is moved out under the lock and destroyed after it is released, at the end of the
// method. A video stream that is still on has to leave the count here, or a later first stream
// wouldn't set the camera's rate.
bool tArsCoordinator::UnregisterStream(uint32_t stream) {
    std::unique_ptr<tArsStreamBinding> binding;
    {
        const tLockGuard guard(lock_);
        const auto found = bindings_.find(stream);
        if (found == bindings_.end()) return false;
        binding = std::move(found->second);
        bindings_.erase(found);
    }
    if (binding->IsVideo() && binding->IsOn()) --videoStreamsOn_;
    return true;
}

// Refused for a video stream and for an unknown profile, and the old profile then stays in use.
bool tArsCoordinator::SetAudioProfile(uint32_t now, uint32_t stream, uint32_t profile) {
    tArsStreamBinding* const binding = Find(stream);
    auto created = CreateAudioProfile(profile);
    if (!binding || binding->IsVideo() || !created) return false;
    binding->SetProfile(now, std::move(created));
    return true;
}

bool tArsCoordinator::SetProfileMode(uint32_t stream, uint8_t mode) {
    tArsStreamBinding* const binding = Find(stream);
    if (!binding || !binding->IsVideo()) return false;
    binding->VideoProfile()->SetScalingEnabled(mode != 0);
    return true;
}

bool tArsCoordinator::SetStreamState(uint32_t stream, bool on) {
    tArsStreamBinding* const binding = Find(stream);
    if (!binding) return false;
    // Has to come before SetOn, because CountVideo compares the new state with the old one. The
    // other way round it would see no change, and the count would stand still.
    if (binding->IsVideo()) CountVideo(*binding, on);
    binding->SetOn(on);
    return true;
}

// The channel is told at each call, the count moves on a real change only. So turning on a stream
// that is on already doesn't count it twice.
void tArsCoordinator::CountVideo(tArsStreamBinding& binding, bool on) {
    const auto channel = binding.FindChannel();
    if (channel) channel->OnVideoRateControl(on);
    if (binding.IsOn() == on) return;
    if (!on) {
        --videoStreamsOn_;
    } else if (++videoStreamsOn_ == 1 && channel) {
        channel->SetCaptureRate(BestCaptureRate(*channel));
    }
}

// Chooses again for a video stream that is on, whatever the count says.
void tArsCoordinator::ChooseCaptureRate(uint32_t stream) {
    tArsStreamBinding* const binding = Find(stream);
    if (!binding || !binding->IsVideo() || !binding->IsOn()) return;
    if (const auto channel = binding->FindChannel())
        channel->SetCaptureRate(BestCaptureRate(*channel));
}

bool tArsCoordinator::SetRateRange(uint32_t now, uint32_t stream, uint32_t upper, uint32_t lower) {
    tArsStreamBinding* const binding = Find(stream);
    if (!binding) return false;
    // The profile takes the lower end first, the other way round from this method. Reevaluate then
    // brings the current mode into the new range and starts a new hold.
    binding->Profile().SetRateRange(lower, upper);
    binding->Manager().Reevaluate(now);
    return true;
}

bool tArsCoordinator::SetRate(uint32_t now, uint32_t stream, uint32_t rate) {
    tArsStreamBinding* const binding = Find(stream);
    if (!binding) return false;
    binding->Manager().SetRate(now, rate);
    // Processes at the same time stamp, so that what follows from the new rate needn't wait for
    // the next regular call.
    binding->Manager().Process(now);
    return true;
}

bool tArsCoordinator::SetFrameRateRange(uint32_t now, uint32_t stream, float lowest,
                                        float highest) {
    tArsStreamBinding* const binding = Find(stream);
    if (!binding || !binding->IsVideo()) return false;
    binding->VideoProfile()->SetFrameRateRange(lowest, highest);
    binding->Manager().Reevaluate(now);
    return true;
}

bool tArsCoordinator::SetGoodPoint(uint32_t now, uint32_t stream, uint32_t rate, float frameRate) {
    tArsStreamBinding* const binding = Find(stream);
    if (!binding || !binding->IsVideo()) return false;
    // Without a positive frame rate the rate is dropped as well: 500000 at 0 pictures becomes 0 at
    // 0.
    binding->VideoProfile()->SetGoodPoint({frameRate > 0 ? rate : 0, frameRate});
    binding->Manager().Reevaluate(now);
    return true;
}

bool tArsCoordinator::SetAnalysisEnabled(uint32_t stream, bool on) {
    tArsStreamBinding* const binding = Find(stream);
    if (binding) binding->Manager().SetAnalysisEnabled(on);
    return binding != nullptr;
}

bool tArsCoordinator::SetActive(uint32_t stream, bool on) {
    tArsStreamBinding* const binding = Find(stream);
    if (binding) binding->SetActive(on);
    return binding != nullptr;
}

// For an unknown stream `params` stays as the caller had it.
bool tArsCoordinator::GetCollectorParams(uint32_t stream, tArsCollectorParams& params) {
    tArsStreamBinding* const binding = Find(stream);
    if (binding) params = binding->GetCollectorParams();
    return binding != nullptr;
}

bool tArsCoordinator::SetCollectorParams(uint32_t stream, const tArsCollectorParams& params) {
    tArsStreamBinding* const binding = Find(stream);
    if (binding) binding->SetCollectorParams(params);
    return binding != nullptr;
}

void tArsCoordinator::NoteInterruption(uint32_t now, uint32_t stream) {
    if (tArsStreamBinding* const binding = Find(stream)) binding->Manager().NoteInterruption(now);
}

void tArsCoordinator::SetReportInterval(uint32_t stream) {
    if (tArsStreamBinding* const binding = Find(stream)) {
        binding->Manager().SetReportPeriod(kReportPauseMs);
    }
}

void tArsCoordinator::ResetLossStats(uint32_t stream) {
    if (tArsStreamBinding* const binding = Find(stream)) binding->ResetLossStats();
}

void tArsCoordinator::ResetAllParticipantStats(uint32_t stream) {
    if (tArsStreamBinding* const binding = Find(stream)) binding->ResetAllParticipantStats();
}

void tArsCoordinator::ResetParticipantStats(uint32_t stream, uint32_t participant) {
    if (tArsStreamBinding* const binding = Find(stream))
        binding->ResetParticipantStats(participant);
}

// The loss figures belong to the old encoder, so they go before the mode is evaluated again.
void tArsCoordinator::OnEncoderChanged(uint32_t now, uint32_t stream) {
    tArsStreamBinding* const binding = Find(stream);
    if (!binding) return;
    binding->ResetLossStats();
    binding->Manager().Reevaluate(now);
}

bool tArsCoordinator::AddParticipant(uint32_t now, uint32_t stream, uint32_t participant) {
    tArsStreamBinding* const binding = Find(stream);
    return binding && binding->AddParticipant(now, participant);
}

bool tArsCoordinator::RemoveParticipant(uint32_t now, uint32_t stream, uint32_t participant) {
    tArsStreamBinding* const binding = Find(stream);
    return binding && binding->RemoveParticipant(now, participant);
}

// The three packet calls find their stream by the packet's own key, so packets of streams without
// rate control end here.
void tArsCoordinator::OnVideoArrived(const RTP_Packet& packet) {
    if (tArsStreamBinding* const binding = Find(packet.streamKey)) binding->OnVideoArrived(packet);
}

// Takes the time of arrival from the caller, as the packet may be handled later than it came.
void tArsCoordinator::OnPacketReceived(uint32_t arrival, const RTP_Packet& packet) {
    if (tArsStreamBinding* const binding = Find(packet.streamKey)) {
        binding->OnPacketReceived(arrival, packet);
    }
}

void tArsCoordinator::OnPacketSent(uint32_t now, const RTP_Packet& packet) {
    if (tArsStreamBinding* const binding = Find(packet.streamKey))
        binding->OnPacketSent(now, packet);
}

void tArsCoordinator::OnFeedback(uint32_t now, uint32_t stream, uint32_t participant,
                                 const tArsFeedbackRecord& record) {
    if (tArsStreamBinding* const binding = Find(stream))
        binding->OnFeedback(now, participant, record);
}

// Lets the time pass for one stream, so the caller has to do this for each of its streams, also
// when no feedback comes.
void tArsCoordinator::Process(uint32_t now, uint32_t stream) {
    if (tArsStreamBinding* const binding = Find(stream)) binding->Manager().Process(now);
}

// False for an unknown stream, without touching `statistics`; otherwise the binding decides.
bool tArsCoordinator::GetStatistics(uint32_t stream, uint32_t participant, uint8_t payloadType,
                                    tArsStatistics& statistics) {
    tArsStreamBinding* const binding = Find(stream);
    return binding && binding->GetStatistics(participant, payloadType, statistics);
}
