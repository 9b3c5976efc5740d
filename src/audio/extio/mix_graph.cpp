/*
 * Mixes sources into sinks step by step. Advance catches up with the given time; in each step
 * PullSources first takes blocks from the active sources, then MixSinks builds a block for each
 * sink that wants sound and pushes it. A sink's links are first frozen as live links, after which
 * the mix is silence, one source alone, or a limited sum that sinks with equal links share.
 * Sources are converted once per rate and step. Nodes removed during a step are only marked and
 * leave at its end, so pointers to them hold until then.
 */
#include "audio/extio/mix_graph.h"

#include <algorithm>
#include <utility>

#include "audio/extio/mix_kernels.h"
#include "base/rate_codes.h"

namespace {

constexpr uint64_t kResyncAfter = 400;  // 50 ms
// Bounds the room that SetLink reserves, so that collecting live links in a step needs no
// allocation.
constexpr size_t kMaxLiveLinks = 256;

// Such a rate has no whole number of samples in 10 ms.
bool IsFractional(uint32_t rateCode) {
    // Ten times the rate over 1000 is the samples in 10 ms: 441000 gives 441, while 110250 gives
    // 110.25 and so leaves a rest.
    return GetSampleRateX10(rateCode) % 1000 != 0;
}

// Loud sounds would click if the limiter came or went at once.
void FadeLimit(bool comes, std::span<float> sum) {
    std::array<float, tAudioBlock::kMaxSamples> store;
    const std::span<float> limited = std::span(store).first(sum.size());
    std::ranges::copy(sum, limited.begin());
    SoftLimitKernel(limited);
    // The two gains add up to 1 at each sample: when the limiter comes, its part goes from 0 to 1
    // and the bare sum from 1 to 0.
    GainRampKernel(!comes, comes, limited, limited);
    GainRampKernel(comes, !comes, sum, sum);
    AddKernel(limited, sum);
}

}  // namespace

// One source's samples at another rate, made once for all who want them.
struct tMixGraph::tMixConversion {
    static constexpr size_t kMaxCarry = 32;

    uint64_t stamp = 0;  // the step it was last made for
    bool used = false;
    bool fractional = false;
    tRateConverter converter;
    size_t carried = 0;  // samples that the steps before had no room for
    std::array<float, kMaxCarry> carry;
    tAudioBlockRef block;

    void Restart() {
        converter.Reset();
        carried = 0;
        if (!fractional) return;
        // A first sample in advance: the steps' lengths differ by one, and none may come up short.
        const float zero = 0;
        // When the rate rises, one zero goes through the converter and what comes out is held.
        // When it falls, one input may give no output, so the zero is held directly.
        if (converter.InputRate() < converter.OutputRate()) {
            std::array<float, kMaxCarry> out;
            carried = std::min(converter.ProcessFloat({&zero, 1}, out), kMaxCarry);
            std::copy_n(out.begin(), carried, carry.begin());
        } else {
            carry[0] = 0;
            carried = 1;
        }
    }

    void Convert(std::span<const float> in, std::span<float> out) {
        std::array<float, tAudioBlock::kMaxSamples + 2 * kMaxCarry> all;
        std::copy_n(carry.begin(), carried, all.begin());
        // Held samples go first, then the new ones. With 1 held, 110 made and 110 wanted, 1 is
        // held for the next step; if that makes 110 and wants 111, nothing is left over. A
        // shortage is filled with zeros, and what is left beyond kMaxCarry is dropped.
        const size_t held = carried + converter.ProcessFloat(in, std::span(all).subspan(carried));
        const size_t taken = std::min(held, out.size());
        std::copy_n(all.begin(), taken, out.begin());
        std::ranges::fill(out.subspan(taken), 0.0f);
        carried = std::min(held - taken, kMaxCarry);
        std::copy_n(all.begin() + static_cast<ptrdiff_t>(taken), carried, carry.begin());
    }
};

struct tMixGraph::tMixSourceNode {
    tiMixSource* endpoint;  // null: removed during a step
    uint64_t order;
    bool active = false;
    uint32_t rate = 0;
    tAudioBlockRef block;
    std::vector<std::unique_ptr<tMixConversion>> conversions;
};

struct tMixGraph::tMixLink {
    tMixSourceNode* source;
    LinkState state;
    float gain = 1.0f;
    float rampStart = 0.0f;

    // The gain at the end of this step; the ramp is over with it.
    float ResolveGain() {
        if (state == LinkState::Dying) return 0;
        state = TargetState(gain);
        return gain;
    }
};

// A link as it stood when its sink was mixed.
struct tMixGraph::tLiveLink {
    // A copy is needed, since ResolveGain moves the link on to its state after the ramp, while
    // later sinks still compare with the links as they were mixed. The node stays valid, as
    // removal waits for the end of the step.
    tMixSourceNode* source;
    LinkState state;
    float gain;  // of Gain; the end of a ramp
    float rampStart;

    bool IsRamp() const { return state == LinkState::Ramping || state == LinkState::Dying; }
    bool SoundsLike(const tLiveLink& other) const {
        return source == other.source && state == other.state && !IsRamp() &&
               (state != LinkState::Gain || gain == other.gain);
    }
};

struct tMixGraph::tMixSinkNode {
    tiMixSink* endpoint;
    bool active = false;
    uint32_t rate = 0;
    std::vector<tMixLink> links;  // ordered by source, so that equal sinks list them alike
    std::vector<tLiveLink> live;
    size_t sources = 0;  // of the last step, with those that were silent
    bool jumps = false;  // one that sounded is gone
    uint64_t signature = 0;
    tAudioBlockRef block;

    // Also while only one sounds: who talks by turns would else change the other's loudness.
    bool IsLimited() const { return sources > 1; }
};

tMixGraph::tMixGraph() = default;
tMixGraph::~tMixGraph() = default;

tMixGraph::LinkState tMixGraph::TargetState(float gain) {
    if (IsNearlyEqual(gain, 0)) return LinkState::Muted;
    return IsNearlyEqual(gain, 1) ? LinkState::Unity : LinkState::Gain;
}

// Goes by what the last step found. A node just added is not live, so links set before its first
// step take their gain without a ramp.
bool tMixGraph::IsLive(const tMixSourceNode& source, const tMixSinkNode& sink) {
    return source.active && source.rate && sink.active && sink.rate;
}

tMixGraph::tMixSourceNode* tMixGraph::Find(const tiMixSource& source) const {
    const auto found =
        std::ranges::find_if(sources_, [&](auto& node) { return node->endpoint == &source; });
    return found == sources_.end() ? nullptr : found->get();
}

tMixGraph::tMixSinkNode* tMixGraph::Find(const tiMixSink& sink) const {
    const auto found =
        std::ranges::find_if(sinks_, [&](auto& node) { return node->endpoint == &sink; });
    return found == sinks_.end() ? nullptr : found->get();
}

tMixGraph::tMixLink* tMixGraph::Find(tMixSinkNode& sink, const tMixSourceNode& source) {
    const auto found = std::ranges::find(sink.links, &source, &tMixLink::source);
    return found == sink.links.end() ? nullptr : &*found;
}

void tMixGraph::AddSource(tiMixSource& source) {
    if (!Find(source)) {
        sources_.push_back(std::make_unique<tMixSourceNode>(&source, ++lastOrder_));
    }
}

void tMixGraph::AddSink(tiMixSink& sink) {
    if (Find(sink)) return;
    sinks_.push_back(std::make_unique<tMixSinkNode>(&sink));
    // So that MixGroup can add to it during a step without allocating.
    groups_.reserve(sinks_.size());
}

void tMixGraph::RemoveSource(tiMixSource& source) {
    if (tMixSourceNode* const node = Find(source)) {
        node->endpoint = nullptr;
        removalsWait_ = true;
        if (!inStep_) RemoveMarkedNodes();
    }
}

void tMixGraph::RemoveSink(tiMixSink& sink) {
    if (tMixSinkNode* const node = Find(sink)) {
        node->endpoint = nullptr;
        removalsWait_ = true;
        if (!inStep_) RemoveMarkedNodes();
    }
}

void tMixGraph::RemoveMarkedNodes() {
    removalsWait_ = false;
    // Links go before the nodes, since they point to them.
    for (auto& sink : sinks_) {
        std::erase_if(sink->links, [&](const tMixLink& link) {
            const bool isGone = !link.source->endpoint;
            // Only a source heard in the last step leaves a break: with no block, or muted, its
            // end makes no jump.
            const bool isHeard = link.source->block && link.state != LinkState::Muted;
            if (isGone && isHeard) sink->jumps = true;
            return isGone;
        });
    }
    std::erase_if(sources_, [](auto& node) { return !node->endpoint; });
    std::erase_if(sinks_, [](auto& node) { return !node->endpoint; });
}

std::optional<float> tMixGraph::FindLink(const tiMixSource& source, const tiMixSink& sink) const {
    const tMixSourceNode* const from = Find(source);
    tMixSinkNode* const to = Find(sink);
    const tMixLink* const link = from && to ? Find(*to, *from) : nullptr;
    if (!link || link->state == LinkState::Dying) return {};
    return link->gain;
}

size_t tMixGraph::CountLinks(const tiMixSink& sink) const {
    const tMixSinkNode* const node = Find(sink);
    if (!node) return 0;
    return static_cast<size_t>(std::ranges::count_if(
        node->links, [](const tMixLink& link) { return link.state != LinkState::Dying; }));
}

bool tMixGraph::SetLink(const tiMixSource& source, const tiMixSink& sink, float gain) {
    tMixSourceNode* const from = Find(source);
    tMixSinkNode* const to = Find(sink);
    if (!from || !to) return false;
    const bool live = IsLive(*from, *to);

    tMixLink* link = Find(*to, *from);
    if (!link) {
        const auto place = std::ranges::find_if(
            to->links, [&](const tMixLink& other) { return other.source->order > from->order; });
        // A new link begins with gain 1. If live, it ramps from 0, and another gain only moves the
        // ramp's end: 0.5 gives a ramp from 0 to 0.5.
        link = &*to->links.insert(place, {from, live ? LinkState::Ramping : LinkState::Unity});
        to->live.reserve(std::min(to->links.capacity(), kMaxLiveLinks));
    } else if (link->state == LinkState::Dying) {
        link->state = TargetState(link->gain);
    }
    if (gain == link->gain) return true;

    const LinkState target = TargetState(gain);
    // Two gains close to 0, or two close to 1, sound alike and need no ramp, while two in state
    // Gain differ.
    const bool soundsTheSame = link->state == target && target != LinkState::Gain;
    if (!live) {
        link->state = target;
    } else if (!soundsTheSame) {
        // The ramp starts from the gain last heard. A link already Ramping keeps its start, so 1
        // to 0.5 and then 0.2 between two steps is one ramp from 1 to 0.2. Dying does not come up,
        // as it was replaced above.
        switch (link->state) {
            case LinkState::Muted:
                link->rampStart = 0;
                break;
            case LinkState::Unity:
                link->rampStart = 1;
                break;
            case LinkState::Gain:
                link->rampStart = link->gain;
                break;
            case LinkState::Ramping:
            case LinkState::Dying:
                break;
        }
        link->state = LinkState::Ramping;
    }
    link->gain = gain;
    return true;
}

bool tMixGraph::RemoveLink(const tiMixSource& source, const tiMixSink& sink) {
    const tMixSourceNode* const from = Find(source);
    tMixSinkNode* const to = Find(sink);
    tMixLink* const link = from && to ? Find(*to, *from) : nullptr;
    if (!link) return false;
    // Nothing is heard of such a link, so it can go without a fade.
    if (link->state == LinkState::Muted || !IsLive(*from, *to)) {
        to->links.erase(to->links.begin() + (link - to->links.data()));
        return true;
    }
    // A link that is Ramping keeps its start: its fade to 0 begins where that ramp would have
    // begun.
    if (link->state == LinkState::Unity) link->rampStart = 1;
    if (link->state == LinkState::Gain) link->rampStart = link->gain;
    link->state = LinkState::Dying;
    return true;
}

bool tMixGraph::Advance(const tMixTime& time) {
    // The order of the tests matters: the difference is unsigned, so a time that went back has to
    // be caught before it.
    if (fresh_ || time.position < current_ || time.position - current_ >= kResyncAfter) {
        Resync(time.position);
        return false;
    }
    if (time.position - current_ < kMixStep) return false;
    // If 250 units are due, three steps of 80 run and 10 wait for the next call. Each step gets
    // its own position, so block lengths follow the stream and not the time of the call.
    while (time.position - current_ >= kMixStep) {
        previous_ = current_;
        current_ += kMixStep;
        const tMixTime step{current_, time.blocks};
        inStep_ = true;
        PullSources(step);
        MixSinks(step);
        inStep_ = false;
        if (removalsWait_) RemoveMarkedNodes();
    }
    return true;
}

// After a pause there is nothing to go on from.
void tMixGraph::Resync(uint64_t position) {
    fresh_ = false;
    previous_ = current_ = position;
    for (auto& source : sources_) {
        source->block = {};
        // Stamps alone would not do: if time went back, an old one could match a new step by
        // chance.
        for (auto& conversion : source->conversions) conversion->used = false;
    }
}

void tMixGraph::PullSources(const tMixTime& time) {
    for (auto& source : sources_) PullSource(*source, time);
}

void tMixGraph::PullSource(tMixSourceNode& source, const tMixTime& time) {
    source.block = {};
    const bool wasLive = source.active && source.rate;
    source.active = source.endpoint && source.endpoint->IsActive();
    if (source.active) {
        source.block = source.endpoint->PopInput(time);
        // While a source is silent its conversions wait.
        const uint32_t rate = source.block ? source.block->RateCode() : source.rate;
        if (rate != source.rate) source.conversions.clear();
        source.rate = rate;
    }
    if (wasLive && !(source.active && source.rate)) SettleLinksOf(source);
}

// Nobody would hear a ramp that has no sound.
void tMixGraph::SettleLinksOf(const tMixSourceNode& source) {
    for (auto& sink : sinks_) SettleLinks(*sink, &source);
}

void tMixGraph::SettleLinks(tMixSinkNode& sink, const tMixSourceNode* only) {
    std::erase_if(sink.links, [only](tMixLink& link) {
        if (only && link.source != only) return false;
        if (link.state == LinkState::Ramping) link.state = TargetState(link.gain);
        return link.state == LinkState::Dying;
    });
}

void tMixGraph::MixSinks(const tMixTime& time) {
    // The pointers here may be of nodes that left after the last step, so they go before any is
    // read.
    groups_.clear();
    for (auto& node : sinks_) {
        tMixSinkNode& sink = *node;
        const bool wasLive = sink.active && sink.rate;
        sink.active = sink.endpoint && sink.endpoint->IsActive();
        sink.rate = sink.endpoint ? sink.endpoint->GetRate() : 0;
        if (sink.active && sink.rate) {
            MixSink(sink, time);
        } else if (wasLive) {
            SettleLinks(sink);
        }
    }
    // Blocks are held until the last sink is done, as MixGroup may hand them to later sinks.
    // Silence goes too, since its length can differ in the next step.
    for (auto& sink : sinks_) sink->block = {};
    silence_.fill({});
}

void tMixGraph::MixSink(tMixSinkNode& sink, const tMixTime& time) {
    const bool wasLimited = sink.IsLimited();
    CollectLinks(sink);
    // After a jump the sound breaks anyway and the sink is told, so the limiter changes at once.
    // Otherwise even a single source left goes through MixGroup for one step, while the limiter
    // fades out.
    const bool limitFades = wasLimited != sink.IsLimited() && !sink.jumps;
    if (sink.live.empty())
        sink.block = Silence(sink.rate, time);
    else if (!sink.IsLimited() && !limitFades)
        sink.block = MixOne(sink.live.front(), sink.rate, time);
    else
        sink.block = MixGroup(sink, time, limitFades);
    // The mark is cleared only when a block goes out; without one it waits for the next.
    if (sink.block) sink.endpoint->Push(sink.block, std::exchange(sink.jumps, false));
}

void tMixGraph::CollectLinks(tMixSinkNode& sink) {
    sink.live.clear();
    sink.sources = 0;
    sink.signature = 0;
    bool dying = false;
    for (tMixLink& link : sink.links) {
        dying |= link.state == LinkState::Dying;
        if (link.state == LinkState::Muted || !IsLive(*link.source, sink)) continue;
        // Counted before the block is looked at: a source that is silent for a moment must not
        // switch the limiter.
        ++sink.sources;
        // A ramp waits here for a step with sound, while a Dying link is erased below in either
        // case.
        if (!link.source->block) continue;
        if (sink.live.size() == kMaxLiveLinks) continue;
        tLiveLink live{link.source, link.state, link.gain, link.rampStart};
        if (live.IsRamp()) live.gain = link.ResolveGain();
        sink.live.push_back(live);
        // Orders 1 and 2 give 1 * 31 + 2 = 33, as does order 33 alone, so MixGroup compares the
        // lists as well.
        sink.signature = sink.signature * 31 + link.source->order;
    }
    if (dying) {
        std::erase_if(sink.links,
                      [](const tMixLink& link) { return link.state == LinkState::Dying; });
    }
}

tAudioBlockRef tMixGraph::Silence(uint32_t rate, const tMixTime& time) {
    if (rate >= silence_.size()) return {};
    tAudioBlockRef& block = silence_[rate];
    if (!block) {
        const size_t samples = SamplesInSpan(time.position, kMixStep, rate);
        block = tAudioBlock::Create(time.blocks, tAudioBlock::Format::Float, samples, rate);
        if (block) std::ranges::fill(block->FillFloat(), 0.0f);
    }
    return block;
}

tAudioBlockRef tMixGraph::MixOne(const tLiveLink& link, uint32_t rate, const tMixTime& time) {
    const tAudioBlockRef heard = GetSourceAtRate(*link.source, rate, time);
    // At unity the block itself is passed on, without a copy; other sinks may get the same one, so
    // nobody may write to it.
    if (!heard || link.state == LinkState::Unity) return heard;
    tAudioBlockRef out =
        tAudioBlock::Create(time.blocks, tAudioBlock::Format::Float, heard->Samples(), rate);
    if (!out) return out;
    if (link.IsRamp()) {
        GainRampKernel(link.rampStart, link.gain, heard->Floats(), out->FillFloat());
    } else {
        ScaleKernel(link.gain, heard->Floats(), out->FillFloat());
    }
    return out;
}

tAudioBlockRef tMixGraph::MixGroup(tMixSinkNode& sink, const tMixTime& time, bool limitFades) {
    for (const tMixSinkNode* other : groups_) {
        if (!limitFades && other->signature == sink.signature && other->rate == sink.rate &&
            std::ranges::equal(other->live, sink.live, &tLiveLink::SoundsLike)) {
            return other->block;
        }
    }
    const size_t samples = SamplesInSpan(time.position, kMixStep, sink.rate);
    tAudioBlockRef sum =
        tAudioBlock::Create(time.blocks, tAudioBlock::Format::Float, samples, sink.rate);
    if (!sum) return sum;
    std::ranges::fill(sum->FillFloat(), 0.0f);
    for (const tLiveLink& link : sink.live) {
        if (const tAudioBlockRef part = MixOne(link, sink.rate, time)) {
            const std::span<const float> heard = part->Floats();
            AddKernel(heard.first(std::min(heard.size(), samples)), sum->FillFloat());
        }
    }
    if (limitFades)
        FadeLimit(sink.IsLimited(), sum->FillFloat());
    else
        SoftLimitKernel(sum->FillFloat());
    // A mix with a ramp or a fading limiter belongs to this sink alone. Others find a shared one
    // in sink.block, which MixSink sets on return.
    if (!limitFades && std::ranges::none_of(sink.live, &tLiveLink::IsRamp))
        groups_.push_back(&sink);
    return sum;
}

tAudioBlockRef tMixGraph::GetSourceAtRate(tMixSourceNode& source, uint32_t rate,
                                          const tMixTime& time) {
    if (source.rate == rate) return source.block;

    auto found = std::ranges::find(source.conversions, rate,
                                   [](auto& entry) { return entry->converter.OutputRate(); });
    if (found == source.conversions.end()) {
        auto conversion = std::make_unique<tMixConversion>();
        if (!conversion->converter.SetRates(source.rate, rate)) return {};
        conversion->fractional = IsFractional(source.rate) || IsFractional(rate);
        found = source.conversions.insert(found, std::move(conversion));
    }
    tMixConversion& conversion = **found;
    // Another sink already had it made in this step; running the converter twice would move its
    // history on twice.
    if (conversion.used && conversion.stamp == time.position) return conversion.block;
    // The converter's history must join up with this block. If the last conversion was not for the
    // step just before, the old samples would not fit, so it begins anew.
    if (!conversion.used || conversion.stamp != previous_) conversion.Restart();
    conversion.used = true;
    conversion.stamp = time.position;

    const size_t samples = SamplesInSpan(time.position, kMixStep, rate);
    conversion.block = tAudioBlock::Create(time.blocks, tAudioBlock::Format::Float, samples, rate);
    if (!conversion.block) return {};
    conversion.Convert(source.block->Floats(), conversion.block->FillFloat());
    return conversion.block;
}
