#include "core/favouring_mutex.h"

namespace {

// A hold mostly ends at once. Nobody wakes the visitor after a long one, as that would cost every hold.
constexpr int LOOKS_BEFORE_SLEEPING = 1000;
constexpr int64_t MICROSECONDS_BETWEEN_LOOKS = 100;

} // namespace

void FavouringMutex::LockAsVisitor() {
    visitors.Lock();
    if (!isFavoured.exchange(false) && canFavour) return; // whoever ended the favour has waited already
    if (canFavour) Host_BarrierInAllThreads();
    for (int64_t looks = 0; holds.load(std::memory_order_acquire) > 0; ++looks)
        if (looks >= LOOKS_BEFORE_SLEEPING) HostSignal().Wait(MICROSECONDS_BETWEEN_LOOKS);
}

void FavouringMutex::WaitForVisitors() {
    visitors.Lock();
    isFavoured.store(canFavour, std::memory_order_relaxed);
    holds.store(1, std::memory_order_release);
    visitors.Unlock();
}
