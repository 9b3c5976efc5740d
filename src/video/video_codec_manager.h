#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>

#include "platform/lock.h"
#include "video/video_codec.h"

// The video codecs that one encoder or decoder may use, by codec type. Starts with the built-in
// ones. May be used from any thread.
class tVideoCodecManagerImpl {
public:
    tVideoCodecManagerImpl();

    // False: the type is there already, and keeps its codec.
    bool Register(const tVideoCodecDescriptor& descriptor);
    bool Unregister(uint32_t codecType);

    uint32_t GetCodecCount() const;
    std::optional<tVideoCodecDescriptor> GetCodecInfo(uint32_t index) const;  // in order of type
    std::optional<tVideoCodecDescriptor> GetCodecInfoByType(uint32_t codecType) const;
    // Whatever the case of the letters.
    std::optional<tVideoCodecDescriptor> FindCodecByName(const char* name) const;

    // Null when there is none, or when it fails. The log may be null.
    std::unique_ptr<tiVideoEncoder> CreateEncoder(uint32_t codecType, tLog* log) const;
    std::unique_ptr<tiVideoDecoder> CreateDecoder(uint32_t codecType, tLog* log) const;

private:
    mutable tLock lock_{LockRank::CodecList, "video codec list"};
    std::map<uint32_t, tVideoCodecDescriptor> codecs_;
};

// Whether the built-in encoder of that type takes pictures of exactly this size. Asks a real one,
// and remembers what it took. It may refuse for want of memory.
bool VideoCodecTakesSize(uint32_t codecType, uint32_t width, uint32_t height);
