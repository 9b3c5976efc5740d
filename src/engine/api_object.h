#pragma once

#include <atomic>
#include <cstdint>

#include "base/owed_calls.h"

class tObjectRegistry;

enum class ApiObjectType : uint32_t { StreamPlayer, StreamRecorder, VideoRender };

// What a client creates by an export and names by a number. Held by std::shared_ptr; the registry
// holds one, and whoever drops an object that never got there stops it first.
class tApiObject {
public:
    explicit tApiObject(ApiObjectType type) : type_(type) {}
    virtual ~tApiObject() = default;
    tApiObject(const tApiObject&) = delete;
    tApiObject& operator=(const tApiObject&) = delete;

    ApiObjectType GetType() const { return type_; }
    uint32_t GetId() const { return id_.load(std::memory_order_relaxed); }  // 0: not registered

    // Takes the object out of its registry and ends its work. False when somebody has done so.
    bool Stop();
    bool IsStopped() const { return stopped_; }

    // Wraps each call of the client's functions that the object makes on a data path. Make none
    // when IsLeaving says so.
    class CallbackScope {
    public:
        explicit CallbackScope(tApiObject& object);
        ~CallbackScope();
        CallbackScope(const CallbackScope&) = delete;
        CallbackScope& operator=(const CallbackScope&) = delete;

    private:
        const tClientCallScope scope_{ClientCall::Data};
        tApiObject* const outer_;
    };

    // The object whose client function calls on this thread, or null.
    static tApiObject* Caller();

    // The client stops the object from inside its function: true the first time, and then somebody
    // has to Stop it later.
    bool Leave();
    bool IsLeaving() const { return leaving_; }

protected:
    virtual void OnStop() = 0;  // once, outside the registry's lock
    // Inside the client's function: make no further call.
    virtual void OnLeave() {}

private:
    friend class tObjectRegistry;

    const ApiObjectType type_;
    std::atomic<uint32_t> id_{0};
    std::atomic<tObjectRegistry*> registry_{nullptr};
    std::atomic<bool> stopped_{false};
    std::atomic<bool> leaving_{false};
};
