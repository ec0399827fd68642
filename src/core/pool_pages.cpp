#include "core/pool_pages.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "core/threads.h"
#include "host/os/process.h"

using namespace pages_detail;

namespace {

constexpr size_t FIRST_STRETCH = 64 << 20; // all that most games ever need

size_t UsedOfNewest = 0;
std::atomic<int64_t> TakenBytes = 0;

// Serves static objects too, so it is never destroyed.
Mutex& ManagerLock() {
    static Mutex& lock = *new (std::malloc(sizeof(Mutex))) Mutex("MemoryManagerMutex");
    return lock;
}

// Each is twice as long as the last, which keeps them few, unless the process may not have so many addresses.
bool AddStretch(size_t needed) {
    const Stretch* older = Newest.load(std::memory_order_relaxed);
    size_t size = std::max(older && !Host_AddressesAreLimited() ? older->size * 2 : FIRST_STRETCH, needed);
    void* memory = Host_ReserveDenseMemory(size);
    while (!memory && size / 2 >= needed)
        memory = Host_ReserveDenseMemory(size /= 2);
    void* record = memory ? std::calloc(1, sizeof(Stretch) + (size / GRAIN + 1) * sizeof(CBucket*)) : nullptr;
    if (!record) return false;
    auto* stretch = static_cast<Stretch*>(record);
    *stretch = {older, reinterpret_cast<uintptr_t>(memory), size, reinterpret_cast<CBucket**>(stretch + 1)};
    UsedOfNewest = 0;
    Newest.store(stretch, std::memory_order_release);
    return true;
}

} // namespace

void* PoolPages_Take(size_t bytes, CBucket* owner) {
    const size_t grains = (bytes + GRAIN - 1) / GRAIN, size = grains * GRAIN;
    ScopedLock lock(ManagerLock());
    const bool fits = Newest.load() && Newest.load()->size - UsedOfNewest >= size;
    if (!fits && !AddStretch(size)) return nullptr;
    const Stretch& stretch = *Newest.load();
    const size_t offset = std::exchange(UsedOfNewest, UsedOfNewest + size);
    std::fill_n(stretch.owners + offset / GRAIN, grains, owner);
    TakenBytes += static_cast<int64_t>(size);
    return reinterpret_cast<void*>(stretch.first + offset);
}

int64_t PoolPages_TakenBytes() { return TakenBytes; }
