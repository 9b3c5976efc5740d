/*
 * Keeps a locked table of codec descriptors by type and builds encoders and decoders through the
 * factories they name. The constructor fills in the built-in codecs through the same Register that
 * clients' codecs use. Lookups return copies made under the lock, so the factories run after its
 * release and a slow one doesn't hold up other threads. VideoCodecTakesSize stands apart, with a
 * manager of its own and a shared set of sizes that were accepted.
 */
#include "video/video_codec_manager.h"

#include <strings.h>

#include <array>
#include <iterator>
#include <set>

#include "base/codec_types.h"
#include "base/log.h"
#include "platform/per_process.h"
#include "video/receive/decoder.h"
#include "video/send/encoder.h"

namespace {

const tVideoCodecDescriptor kBuiltinVideoCodecs[] = {
    {.codecType = CT_VIDEO_H264,
     .payloadType = 35,
     .name = "TAVREL H.264",
     .createEncoder = tEncoder::Create,
     .createDecoder = tDecoder::Create},
};

// Serves both halves: the pointer to member chooses which factory of the descriptor is called.
template <class Codec>
std::unique_ptr<Codec> Create(
    const std::optional<tVideoCodecDescriptor>& descriptor,
    std::unique_ptr<Codec> (*tVideoCodecDescriptor::*factory)(const tVideoCodecDescriptor&, tLog*),
    tLog* log) {
    if (!descriptor) {
        LogPrintfSafe(log, kLogErrors, "tVideoCodecManagerImpl::Create: codec not found");
        return nullptr;
    }
    const auto create = *descriptor.*factory;
    // A codec without this half has a null factory, which ends as a logged failure just like a
    // factory that returns null.
    std::unique_ptr<Codec> codec = create ? create(*descriptor, log) : nullptr;
    if (!codec) {
        LogPrintfSafe(log, kLogErrors, "tVideoCodecManagerImpl::Create: codec creation failed");
    }
    return codec;
}

}  // namespace

tVideoCodecManagerImpl::tVideoCodecManagerImpl() {
    for (const tVideoCodecDescriptor& codec : kBuiltinVideoCodecs) Register(codec);
}

bool tVideoCodecManagerImpl::Register(const tVideoCodecDescriptor& descriptor) {
    const tLockGuard guard(lock_);
    // emplace leaves an existing entry untouched and reports false in second.
    return codecs_.emplace(descriptor.codecType, descriptor).second;
}

bool tVideoCodecManagerImpl::Unregister(uint32_t codecType) {
    const tLockGuard guard(lock_);
    return codecs_.erase(codecType) != 0;
}

uint32_t tVideoCodecManagerImpl::GetCodecCount() const {
    const tLockGuard guard(lock_);
    return static_cast<uint32_t>(codecs_.size());
}

std::optional<tVideoCodecDescriptor> tVideoCodecManagerImpl::GetCodecInfo(uint32_t index) const {
    const tLockGuard guard(lock_);
    // Checked under the same lock as the walk, which would otherwise run past the end. Indexes
    // shift when codecs come or go, so a loop up to GetCodecCount must be ready for an empty
    // answer.
    if (index >= codecs_.size()) return std::nullopt;
    return std::next(codecs_.begin(), index)->second;
}

std::optional<tVideoCodecDescriptor> tVideoCodecManagerImpl::GetCodecInfoByType(
    uint32_t codecType) const {
    const tLockGuard guard(lock_);
    const auto found = codecs_.find(codecType);
    if (found == codecs_.end()) return std::nullopt;
    return found->second;
}

std::optional<tVideoCodecDescriptor> tVideoCodecManagerImpl::FindCodecByName(
    const char* name) const {
    if (!name) return std::nullopt;
    const tLockGuard guard(lock_);
    // Goes in order of type, so of two codecs with the same name the one with the lower type is
    // found.
    for (const auto& [codecType, codec] : codecs_) {
        if (strcasecmp(codec.name, name) == 0) return codec;
    }
    return std::nullopt;
}

std::unique_ptr<tiVideoEncoder> tVideoCodecManagerImpl::CreateEncoder(uint32_t codecType,
                                                                      tLog* log) const {
    return Create(GetCodecInfoByType(codecType), &tVideoCodecDescriptor::createEncoder, log);
}

std::unique_ptr<tiVideoDecoder> tVideoCodecManagerImpl::CreateDecoder(uint32_t codecType,
                                                                      tLog* log) const {
    return Create(GetCodecInfoByType(codecType), &tVideoCodecDescriptor::createDecoder, log);
}

bool VideoCodecTakesSize(uint32_t codecType, uint32_t width, uint32_t height) {
    using Size = std::array<uint32_t, 3>;
    struct Known {
        tLock lock{LockRank::CodecList, "video codec sizes"};
        std::set<Size> sizes;
    };
    auto& [lock, sizes] = PerProcess([] { return new Known; });

    const Size size{codecType, width, height};
    {
        // Not held while the encoder is made, since CreateEncoder takes a lock of the same rank.
        // Two threads may thus try the same size at once, and the set simply ignores the second
        // insert.
        const tLockGuard guard(lock);
        if (sizes.contains(size)) return true;
    }
    // A new manager holds just the built-in codecs, so clients' codecs play no part in the answer.
    const auto encoder = tVideoCodecManagerImpl().CreateEncoder(codecType, nullptr);
    tVideoCodecParams params;
    params.codedSize = {width, height};
    // A refusal isn't remembered, because it may have come from a passing lack of memory.
    if (!encoder || !encoder->SetParams(params)) return false;
    const tLockGuard guard(lock);
    sizes.insert(size);
    return true;
}
