#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

// What the mixer needs from the audio engine around it.
class tiMixerHost {
public:
    // Processed sound of the microphone at the processor's rate; fewer samples when there are no
    // more. `speech`, when given, tells whether somebody talks. Under the processing lock.
    virtual size_t ReadProcessed(std::span<int16_t> out, bool* speech) = 0;
    virtual bool HasInputData() const = 0;

    // These two take no lock and return at once.
    virtual void OnPlayers() = 0;           // the first came, or the last went
    virtual void OnLastEndpointGone() = 0;  // or the last reader

protected:
    ~tiMixerHost() = default;
};
