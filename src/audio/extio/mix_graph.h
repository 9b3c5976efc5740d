#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "audio/extio/audio_block.h"
#include "dsp/rate_converter.h"

// The moment of a mix step, and where its blocks come from.
struct tMixTime {
    uint64_t position = 0;  // in 1/8000 s
    tiAllocator& blocks;
};

class tiMixNode {
public:
    virtual uint32_t GetType() const = 0;  // see tExtendedIOImpl
    virtual bool IsActive() const = 0;

protected:
    ~tiMixNode() = default;
};

class tiMixSource : public tiMixNode {
public:
    virtual tAudioBlockRef PopInput(const tMixTime& time) = 0;  // kMixStep long; null: nothing now

protected:
    ~tiMixSource() = default;
};

class tiMixSink : public tiMixNode {
public:
    virtual uint32_t GetRate() const = 0;  // 0: nothing, please
    // `jumps`: a source that sounded is gone, so the start of the block may not fit the last one.
    virtual void Push(const tAudioBlockRef& block, bool jumps) = 0;

protected:
    ~tiMixSink() = default;
};

// Carries blocks from sources to sinks in steps of 10 ms. Links have gains, which never jump: they
// ramp across one step. What several sinks hear alike is mixed once.
// The audio lock guards it. Only changes of nodes, links and rates allocate.
class tMixGraph {
public:
    tMixGraph();
    ~tMixGraph();

    void AddSource(tiMixSource& source);
    void AddSink(tiMixSink& sink);
    // Also from inside a call of the node, which then is not called again.
    void RemoveSource(tiMixSource& source);
    void RemoveSink(tiMixSink& sink);

    // The gain of the link; none when there is no link, or one that fades out.
    std::optional<float> FindLink(const tiMixSource& source, const tiMixSink& sink) const;
    size_t CountLinks(const tiMixSink& sink) const;
    bool SetLink(const tiMixSource& source, const tiMixSink& sink, float gain);
    bool RemoveLink(const tiMixSource& source, const tiMixSink& sink);  // fades out

    // Makes all steps that are due. False when there was none.
    bool Advance(const tMixTime& time);

private:
    enum class LinkState { Muted, Unity, Gain, Ramping, Dying };
    struct tMixSourceNode;
    struct tMixSinkNode;
    struct tMixConversion;
    struct tMixLink;
    struct tLiveLink;

    static LinkState TargetState(float gain);
    static bool IsLive(const tMixSourceNode& source, const tMixSinkNode& sink);
    tMixSourceNode* Find(const tiMixSource& source) const;
    tMixSinkNode* Find(const tiMixSink& sink) const;
    static tMixLink* Find(tMixSinkNode& sink, const tMixSourceNode& source);

    void Resync(uint64_t position);
    void PullSources(const tMixTime& time);
    void PullSource(tMixSourceNode& source, const tMixTime& time);
    void SettleLinksOf(const tMixSourceNode& source);
    static void SettleLinks(tMixSinkNode& sink, const tMixSourceNode* only = nullptr);
    void MixSinks(const tMixTime& time);
    void MixSink(tMixSinkNode& sink, const tMixTime& time);
    void CollectLinks(tMixSinkNode& sink);
    tAudioBlockRef Silence(uint32_t rate, const tMixTime& time);
    tAudioBlockRef MixOne(const tLiveLink& link, uint32_t rate, const tMixTime& time);
    tAudioBlockRef MixGroup(tMixSinkNode& sink, const tMixTime& time, bool limitFades);
    tAudioBlockRef GetSourceAtRate(tMixSourceNode& source, uint32_t rate, const tMixTime& time);
    void RemoveMarkedNodes();

    std::vector<std::unique_ptr<tMixSourceNode>> sources_;
    std::vector<std::unique_ptr<tMixSinkNode>> sinks_;
    uint64_t lastOrder_ = 0;

    bool fresh_ = true;
    uint64_t previous_ = 0;
    uint64_t current_ = 0;

    bool inStep_ = false;
    bool removalsWait_ = false;
    std::array<tAudioBlockRef, 10> silence_;  // by rate code
    std::vector<tMixSinkNode*> groups_;       // whose mix of this step others may share
};
