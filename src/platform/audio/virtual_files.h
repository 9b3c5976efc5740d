#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "platform/audio/rate_puller.h"

// The WAVE file that a virtual microphone hears, as mono at 48000 Hz; then silence.
class MicrophoneFile {
public:
    // Null when it can't be read or holds no PCM sound.
    static std::shared_ptr<MicrophoneFile> Load(const std::string& path);

    void Read(std::span<int16_t> out);

private:
    MicrophoneFile(std::vector<int16_t> sound, uint32_t rate);

    const std::vector<int16_t> sound_;
    size_t next_ = 0;
    RatePuller puller_;
};

// The WAVE file that a virtual speaker writes: 48000 Hz, 16-bit mono. It is valid at every moment,
// whatever ends the process.
class SpeakerFile {
public:
    static std::shared_ptr<SpeakerFile> Create(const std::string& path);  // null when it can't
    ~SpeakerFile();
    SpeakerFile(const SpeakerFile&) = delete;
    SpeakerFile& operator=(const SpeakerFile&) = delete;

    void Write(std::span<const int16_t> sound);

private:
    explicit SpeakerFile(int fd) : fd_(fd) {}
    bool WriteHeader();

    const int fd_;
    uint32_t bytes_ = 0;
};
