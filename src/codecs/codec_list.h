#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <type_traits>

#include "codecs/builtin_codecs.h"
#include "codecs/sound_codec.h"
#include "platform/lock.h"

// The codecs that one encoder or decoder may use, by codec type. Starts with the built-in ones.
// Owns neither the class objects nor the instances. May be used from any thread.
template <class Class>
class tCodecList {
public:
    static constexpr bool kEncoders = std::is_same_v<Class, tiSoundEncoderClass>;
    using Instance = std::conditional_t<kEncoders, tiSoundEncoder, tiSoundDecoder>;

    tCodecList() {
        for (const tBuiltinAudioCodec& row : BuiltinAudioCodecTable())
            Register(row.codecType, nullptr);
    }

    // A null class stands for the built-in one of that type. A type that is already there keeps
    // its class, and the answer is false.
    bool Register(uint32_t codecType, const Class* codecClass) {
        if (codecType == 0) return false;
        if (!codecClass) codecClass = BuiltinClass(codecType);
        if (!codecClass) return false;
        tLockGuard guard(lock_);
        return classes_.emplace(codecType, codecClass).second;
    }

    bool Unregister(uint32_t codecType) {
        tLockGuard guard(lock_);
        return classes_.erase(codecType) != 0;
    }

    void Clear() {
        tLockGuard guard(lock_);
        classes_.clear();
    }

    // Ascending codec types after the `first` lowest; the number of entries when `out` is null or
    // `max` is 0.
    uint32_t Enumerate(uint32_t* out, uint32_t max, uint32_t first) const {
        tLockGuard guard(lock_);
        if (!out || max == 0) return static_cast<uint32_t>(classes_.size());
        uint32_t position = 0, written = 0;
        for (const auto& [codecType, codecClass] : classes_) {
            if (position++ < first) continue;
            if (written == max) break;
            out[written++] = codecType;
        }
        return written;
    }

    const Class* Find(uint32_t codecType) const {
        tLockGuard guard(lock_);
        const auto found = classes_.find(codecType);
        return found == classes_.end() ? nullptr : found->second;
    }

    const char* GetName(uint32_t codecType) const {
        const Class* codecClass = Find(codecType);
        return codecClass ? codecClass->GetName() : nullptr;
    }

    std::unique_ptr<Instance> CreateInstance(uint32_t codecType) const {
        // Under the lock, so that a client's codec isn't taken away meanwhile.
        tLockGuard guard(lock_);
        const auto found = classes_.find(codecType);
        return found == classes_.end() ? nullptr : found->second->CreateInstance();
    }

private:
    static const Class* BuiltinClass(uint32_t codecType) {
        for (const tBuiltinAudioCodec& row : BuiltinAudioCodecTable()) {
            if (row.codecType != codecType) continue;
            if constexpr (kEncoders)
                return row.encoder;
            else
                return row.decoder;
        }
        return nullptr;
    }

    mutable tLock lock_{LockRank::CodecList, "codec list"};
    std::map<uint32_t, const Class*> classes_;
};

using tEncoderCodecList = tCodecList<tiSoundEncoderClass>;
using tDecoderCodecList = tCodecList<tiSoundDecoderClass>;

// The side of a channel's encoder or decoder that takes a client's codecs.
template <class Class>
class tiCodecRegistry {
public:
    virtual const tCodecList<Class>& GetCodecList() const = 0;
    virtual bool RegisterCodec(const Class* codecClass, uint32_t codecType) = 0;
    virtual bool UnregisterCodec(uint32_t codecType) = 0;

protected:
    ~tiCodecRegistry() = default;
};

using tiEncoderCodecRegistry = tiCodecRegistry<tiSoundEncoderClass>;
using tiDecoderCodecRegistry = tiCodecRegistry<tiSoundDecoderClass>;
