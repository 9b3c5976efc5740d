#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/lock.h"
#include "platform/thread.h"

struct _snd_ctl;

// One control of a sound card. `name` is the driver's: "Mic Playback Volume".
struct CardControl {
    enum class Type { Switch, Volume, Choice };

    uint32_t id = 0;  // the card's number for it, from 1 on
    std::string name;
    Type type = Type::Switch;
    uint32_t channels = 1;
    int32_t minimum = 0;
    int32_t maximum = 1;
    std::vector<std::string> items;  // of a choice, which counts them from 0
};

// The mixer of a sound card as its driver has it, read anew at each call: others move it too.
// Any thread.
class CardMixer {
public:
    // Runs on a thread of the mixer: post a message and return.
    using OnChange = std::function<void(uint32_t control)>;

    // Named as ALSA names cards: "hw:0". Null with a negative `error` when there is no such card.
    static std::unique_ptr<CardMixer> Open(const std::string& card, OnChange onChange, int& error);

    ~CardMixer();

    const std::vector<CardControl>& Controls() const { return controls_; }
    const CardControl* Find(std::string_view name) const;

    // Between minimum and maximum; of the first channel.
    std::optional<int32_t> Get(const CardControl& control);
    bool Set(const CardControl& control, int32_t value);  // all channels

private:
    struct Close {
        void operator()(_snd_ctl* card) const;
    };
    using Handle = std::unique_ptr<_snd_ctl, Close>;

    CardMixer(Handle card, Handle watched, OnChange onChange);
    void ReadControls();
    void Watch(Event& stop);

    tLock lock_{LockRank::SoundSystem, "card mixer"};
    const Handle card_;
    const Handle watched_;  // the watcher's own
    const OnChange onChange_;
    std::vector<CardControl> controls_;
    tFunctionThread watcher_;
};
