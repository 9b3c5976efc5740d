#pragma once

#include <cstdint>
#include <map>
#include <memory>

#include "engine/api_object.h"
#include "platform/lock.h"

// The client's players, recorders and renderers by their ids. Any thread; objects are called and
// freed outside the lock.
class tObjectRegistry {
public:
    ~tObjectRegistry() { StopAll(); }

    // The object's id, also when it is registered already; 0 for one that has been stopped.
    uint32_t Register(std::shared_ptr<tApiObject> object);
    std::shared_ptr<tApiObject> Unregister(tApiObject& object);

    // Null when no object of that class has the id.
    template <typename Object>
    std::shared_ptr<Object> Lookup(uint32_t id) const {
        return std::static_pointer_cast<Object>(Find(id, Object::kType));
    }

    // The object of that class after this id; 0 for the first.
    template <typename Object>
    std::shared_ptr<Object> Next(uint32_t id) const {
        return std::static_pointer_cast<Object>(FindNext(id, Object::kType));
    }

    void StopAll();

private:
    std::shared_ptr<tApiObject> Find(uint32_t id, ApiObjectType type) const;
    std::shared_ptr<tApiObject> FindNext(uint32_t id, ApiObjectType type) const;

    mutable tLock lock_{LockRank::ObjectRegistry, "object registry"};
    std::map<uint32_t, std::shared_ptr<tApiObject>> objects_;
    uint32_t lastId_ = 0;
};
