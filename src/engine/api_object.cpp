#include "engine/api_object.h"

#include "engine/object_registry.h"

namespace {

thread_local tApiObject* caller = nullptr;

}  // namespace

bool tApiObject::Stop() {
    if (stopped_.exchange(true)) return false;
    // The registry may hold the last reference.
    std::shared_ptr<tApiObject> registered;
    if (tObjectRegistry* const registry = registry_) registered = registry->Unregister(*this);
    OnStop();
    return true;
}

bool tApiObject::Leave() {
    if (leaving_.exchange(true)) return false;
    OnLeave();
    return true;
}

tApiObject::CallbackScope::CallbackScope(tApiObject& object) : outer_(caller) {
    caller = &object;
}

tApiObject::CallbackScope::~CallbackScope() {
    caller = outer_;
}

tApiObject* tApiObject::Caller() {
    return caller;
}
