/*
 * Gives shared objects their ids and holds a reference to each until Unregister() takes it out.
 * The lock covers the map and the id fields; references leave it by copy or move, so a last
 * release falls to the caller, after unlocking.
 */
#include "engine/object_registry.h"

uint32_t tObjectRegistry::Register(std::shared_ptr<tApiObject> object) {
    const tLockGuard guard(lock_);
    if (object->IsStopped()) return 0;
    if (object->GetId() != 0) return object->GetId();
    // Skips 0, which means no object, and ids still in use once the counter wraps: after
    // 0xFFFFFFFF comes 0, then 1, then 2 if 1 is taken.
    do {
        ++lastId_;
    } while (lastId_ == 0 || objects_.contains(lastId_));
    object->id_ = lastId_;
    object->registry_ = this;
    objects_[lastId_] = std::move(object);
    return lastId_;
}

std::shared_ptr<tApiObject> tObjectRegistry::Unregister(tApiObject& object) {
    const tLockGuard guard(lock_);
    // The reference goes to the caller instead of being dropped under the lock. An id that isn't
    // in the map gives null.
    const auto node = objects_.extract(object.GetId());
    object.id_ = 0;
    object.registry_ = nullptr;
    return node ? node.mapped() : nullptr;
}

std::shared_ptr<tApiObject> tObjectRegistry::Find(uint32_t id, ApiObjectType type) const {
    const tLockGuard guard(lock_);
    const auto found = objects_.find(id);
    return found != objects_.end() && found->second->GetType() == type ? found->second : nullptr;
}

std::shared_ptr<tApiObject> tObjectRegistry::FindNext(uint32_t id, ApiObjectType type) const {
    const tLockGuard guard(lock_);
    // The search starts strictly after the id, so a walk can go on from an object that has left
    // meanwhile.
    for (auto next = objects_.upper_bound(id); next != objects_.end(); ++next) {
        if (next->second->GetType() == type) return next->second;
    }
    return nullptr;
}

void tObjectRegistry::StopAll() {
    for (;;) {
        std::shared_ptr<tApiObject> object;
        {
            const tLockGuard guard(lock_);
            if (objects_.empty()) return;
            // This copy keeps the object alive while Stop() runs without the lock.
            object = objects_.begin()->second;
        }
        // Somebody else may be stopping it: then it leaves the registry there.
        if (!object->Stop()) Unregister(*object);
    }
}
