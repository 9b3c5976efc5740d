/*
 * Counts opens and starts separately, so that the hooks run on the step from 0 to 1 and back from
 * 1 to 0, while surplus closes and stops do nothing.
 */
#include "engine/engine_component.h"

#include "engine/export_frame.h"

uint32_t tEngineComponent::Open() {
    const tLockGuard guard(lock_);
    if (++opened_ > 1) return 0;
    const uint32_t result = Guarded([&] { return OpenImpl(); });
    // Takes the count back to 0 and runs CloseImpl, which must cope with a half-opened part. lock_
    // is taken again here, so it has to be re-entrant.
    if (result != 0) Close();
    return result;
}

void tEngineComponent::Close() {
    const tLockGuard guard(lock_);
    if (opened_ != 0 && --opened_ == 0) CloseImpl();
}

void tEngineComponent::CloseAll() {
    const tLockGuard guard(lock_);
    if (opened_ == 0) return;
    opened_ = 0;
    CloseImpl();
}

uint32_t tEngineComponent::Start() {
    const tLockGuard guard(lock_);
    if (++started_ > 1) return 0;
    const uint32_t result = Guarded([&] { return StartImpl(); });
    if (result != 0) Stop();
    return result;
}

void tEngineComponent::Stop() {
    const tLockGuard guard(lock_);
    if (started_ != 0 && --started_ == 0) StopImpl();
}
