#include "core/memory_manager.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "core/check.h"
#include "core/consoles.h"
#include "core/pool_pages.h"
#include "core/upcalls.h"
#include "host/os/process.h"

#ifdef __SANITIZE_THREAD__
extern "C" size_t __sanitizer_get_allocated_size(const volatile void* block);
#endif

#ifdef ZORVANE_BLOCK_POOLS
constexpr bool POOLS_ARE_ON = true;
#else
constexpr bool POOLS_ARE_ON = false;
#endif

// The manager looks at the bytes in front of blocks that are not its own, which the sanitizers would report.
#define LOOKS_AT_FOREIGN_MEMORY __attribute__((no_sanitize("address", "thread")))

namespace {

// --- tracked blocks ---

constexpr uint32_t GUARD_FRONT = 0xdeadc0de;
constexpr uint32_t GUARD_BACK = 0xbaadb00b;

struct TrackedHeader {
    size_t size;
    uint32_t unused;
    uint32_t guardFront;
    uint32_t guardBack;
    uint32_t filler[3]; // keeps the block aligned to 16 bytes
};
static_assert(sizeof(TrackedHeader) == 32);

TrackedHeader* HeaderOf(const void* block) {
    return reinterpret_cast<TrackedHeader*>(reinterpret_cast<uintptr_t>(block) - sizeof(TrackedHeader));
}

// The C library always has bytes of its own in front of a block. The thread sanitizer's allocator has not,
// but it knows the size of each block that it handed out itself, which no block of ours is.
bool MayLookInFrontOf(const void* block) {
#ifdef __SANITIZE_THREAD__
    if (__sanitizer_get_allocated_size(block)) return false;
#endif
    return reinterpret_cast<uintptr_t>(block) % 16 == 0; // as all tracked and aligned blocks are
}

// The back guard comes first: the front guard of a foreign block may lie where there is no memory at all.
LOOKS_AT_FOREIGN_MEMORY bool HasGuards(const void* block) {
    if (!MayLookInFrontOf(block)) return false;
    const volatile TrackedHeader* header = HeaderOf(block);
    return header->guardBack == GUARD_BACK && header->guardFront == GUARD_FRONT;
}

void* AllocTracked(size_t size, bool zero) {
    if (size > PTRDIFF_MAX - sizeof(TrackedHeader)) return nullptr;
    const size_t total = size + sizeof(TrackedHeader);
    auto* header = static_cast<TrackedHeader*>(zero ? std::calloc(1, total) : std::malloc(total));
    if (!header) return nullptr;
    header->size = size;
    header->guardFront = GUARD_FRONT;
    header->guardBack = GUARD_BACK;
    return header + 1;
}

// Before the C library gets the header back: it may soon hand out the bytes behind it, and the guards must
// not vouch for them.
void DropGuard(TrackedHeader* header) { *static_cast<volatile uint32_t*>(&header->guardBack) = 0; }

// The C library can move large blocks without copying them.
void* ResizeTracked(void* block, size_t size) {
    if (size > PTRDIFF_MAX - sizeof(TrackedHeader)) return nullptr;
    TrackedHeader* before = HeaderOf(block);
    DropGuard(before);
    auto* header = static_cast<TrackedHeader*>(std::realloc(before, size + sizeof(TrackedHeader)));
    (header ? header : before)->guardBack = GUARD_BACK;
    if (!header) return nullptr;
    header->size = size;
    return header + 1;
}

void FreeTracked(void* block) {
    TrackedHeader* header = HeaderOf(block);
    DropGuard(header);
    std::free(header);
}

// --- aligned blocks: a marker in front of the address leads back to the tracked block around it ---

constexpr uint32_t ALIGNED_MARK = 0x1234abcd;
constexpr uint32_t DISTANCE_BIT = 0x80000000;

struct AlignedMarker {
    uint32_t mark;
    uint32_t distance;
};

// The tracked block that `block` is or lies in, or null.
LOOKS_AT_FOREIGN_MEMORY void* TrackedBlockOf(const void* block) {
    if (HasGuards(block)) return const_cast<void*>(block);
    if (!MayLookInFrontOf(block)) return nullptr;
    const volatile AlignedMarker* marker = static_cast<const AlignedMarker*>(block) - 1;
    const uint32_t distance = marker->distance;
    if (!(distance & DISTANCE_BIT) || marker->mark != ALIGNED_MARK) return nullptr;
    void* start = reinterpret_cast<void*>(reinterpret_cast<uintptr_t>(block) - (distance & ~DISTANCE_BIT));
    return HasGuards(start) ? start : nullptr;
}

std::atomic<OutOfMemoryHandler> outOfMemoryHandler = nullptr;

} // namespace

// --- pools ---

// It stands in the place of the page's first block.
struct CBucket::Page {
    Page* next;
};

namespace {

// Behind the link of a block that was given back. A second time would hand it out to two owners.
void CheckFreedOnce(void* block, int size) {
    if (!CHECKS_ARE_ON || size < 16) return;
    uintptr_t& mark = static_cast<uintptr_t*>(block)[1];
    CHECK_RULE(mark != ~reinterpret_cast<uintptr_t>(block), "a block of a pool is given back once");
    mark = ~reinterpret_cast<uintptr_t>(block);
}
void* Unmarked(void* block, int size) {
    if (CHECKS_ARE_ON && size >= 16) static_cast<uintptr_t*>(block)[1] = 0;
    return block;
}

} // namespace

// The pools behind MemoryManager_Alloc. They belong to the thread that switched them on, which takes and
// returns blocks without a lock. Other threads take tracked blocks instead; pool blocks that they free wait
// on lists of their own until the owner runs short.
class PoolSet {
  public:
    // Null for sizes that no pool serves.
    CBucket* ForSize(size_t size) {
        if (size - 1 < 512) return &pools[std::bit_width((size - 1) >> 3)];
        return size == 16384 ? &pools[7] : nullptr;
    }

    CBucket* ForLargeObject(size_t size) {
        return size > 512 && size <= EngineObject::LARGEST_IN_POOLS ? &pools[8] : nullptr;
    }

    // Owner only. Null when memory has run out.
    void* Alloc(CBucket& pool) {
        if (!pool.freeList) {
            TakeReturned(pool);
            if (!pool.freeList && !pool.AddPage()) return nullptr;
        }
        return Unmarked(pool.Pop(), pool.blockSize);
    }
    // Owner only. False when the block came from no pool.
    bool Free(void* block) {
        CBucket* pool = PoolPages_OwnerOf(block);
        if constexpr (CHECKS_ARE_ON)
            if (pool) CheckFreedOnce(block, pool->blockSize);
        if (pool) pool->Push(block);
        return pool;
    }
    // The same for other threads.
    bool Return(void* block);
    int64_t FreeBytes();

  private:
    using Link = CBucket::FreeBlockLink;

    void TakeReturned(CBucket& pool) {
        for (Link* link = returned[&pool - pools].exchange(nullptr, std::memory_order_acquire); link;) {
            Link* next = link->next;
            pool.Push(link);
            link = next;
        }
    }

    CBucket pools[9] = {
        {8, 131072, true},    {16, 262144, true},    {32, 262144, true},
        {64, 524288, true},   {128, 524288, true},   {256, 1048576, true},
        {512, 2097152, true}, {16384, 262144, true}, {EngineObject::LARGEST_IN_POOLS, 262144, true},
    };
    std::atomic<Link*> returned[9] = {};
};

namespace {

constinit PoolSet pools;
constinit thread_local bool ownsPools = false;

} // namespace

constinit CBucket InterpreterStackPool(INTERPRETER_STACK_BYTES, 1048576, false);

bool PoolSet::Return(void* block) {
    CBucket* pool = PoolPages_OwnerOf(block);
    if (!pool) return false;
    auto* link = static_cast<Link*>(block);
    std::atomic<Link*>& list = returned[pool - pools];
    link->next = list.load(std::memory_order_relaxed);
    while (!list.compare_exchange_weak(link->next, link, std::memory_order_release))
        ;
    return true;
}

int64_t PoolSet::FreeBytes() {
    int64_t bytes = 0;
    for (CBucket& pool : pools) {
        if (ownsPools) TakeReturned(pool);
        bytes += int64_t{pool.FreeCount()} * pool.blockSize;
    }
    return bytes;
}

bool CBucket::AddPage() {
    auto* bytes = static_cast<char*>(PoolPages_Take(pageBytes, registered ? this : nullptr));
    if (!bytes) return false;
    std::memset(bytes, 0x78, pageBytes); // whoever reads a block before writing it shall notice
    pages = new (bytes) Page{pages};

    const int count = pageBytes / blockSize - 1;
    for (int block = count; block > 0; --block)
        Push(bytes + block * blockSize);
    blockCount += count;
    return true;
}

void* CBucket::Alloc() {
    if (POOLS_ARE_ON) {
        if (!freeList && !AddPage()) throw std::bad_alloc();
        return Unmarked(Pop(), blockSize);
    }
    void* block = MemoryManager_Alloc(blockSize, false);
    if (!block) throw std::bad_alloc();
    return block;
}

bool CBucket::Holds(const void* block) const {
    for (const Page* page = pages; page; page = page->next) {
        const uintptr_t offset = reinterpret_cast<uintptr_t>(block) - reinterpret_cast<uintptr_t>(page);
        if (offset < static_cast<uintptr_t>(pageBytes)) return true;
    }
    return false;
}

bool CBucket::FreeBlock(void* block) {
    if (!registered && !Holds(block)) return false;
    CheckFreedOnce(block, blockSize);
    Push(block);
    return true;
}

void CBucket::Verify() const {
    for (const FreeBlockLink* block = freeList; block; block = block->next) {
        if (Holds(block)) continue;
        DebugConsole.Output("A free block of %d bytes was written to: its link leads to %p\n", blockSize,
                            static_cast<const void*>(block));
        std::abort();
    }
}

// --- the manager ---

void MemoryManager_Init() {
    static std::atomic<bool> haveOwner = !POOLS_ARE_ON;
    if (!haveOwner.exchange(true)) ownsPools = true;
}

void* MemoryManager_AllocRaw(size_t size, bool zero) {
    if (size == 0) return nullptr;
    if (ownsPools) {
        if (CBucket* pool = pools.ForSize(size)) {
            void* block = pools.Alloc(*pool);
            if (block && zero) std::memset(block, 0, pool->BlockSize());
            return block;
        }
    }
    return AllocTracked(size, zero);
}

namespace {

void* ReportOutOfMemory(size_t size) {
    OutOfMemoryHandler handler = outOfMemoryHandler;
    if (!handler) return nullptr;
    MemoryManager_ReportTotal(nullptr, nullptr);
    char message[1024];
    std::snprintf(message, sizeof message, "Memory allocation failed: Attempting to allocate %llu bytes\n",
                  static_cast<unsigned long long>(size));
    handler(message, true);
    return nullptr;
}

} // namespace

void* MemoryManager_Alloc(size_t size, bool zero) {
    void* block = MemoryManager_AllocRaw(size, zero);
    return block || size == 0 ? block : ReportOutOfMemory(size);
}

void* MemoryManager_AllocAligned(size_t size, size_t alignment, bool zero) {
    if (size == 0) return nullptr;
    // Always a tracked block, since a marker can only lead back to one.
    const size_t total = size + alignment - 1;
    void* start = total < size || alignment >= DISTANCE_BIT ? nullptr : AllocTracked(total, zero);
    if (!start) return ReportOutOfMemory(size);
    const uintptr_t address = (reinterpret_cast<uintptr_t>(start) + alignment - 1) & ~(alignment - 1);
    const uintptr_t distance = address - reinterpret_cast<uintptr_t>(start);
    void* block = reinterpret_cast<void*>(address);
    if (distance)
        static_cast<AlignedMarker*>(block)[-1] = {ALIGNED_MARK,
                                                  DISTANCE_BIT | static_cast<uint32_t>(distance)};
    return block;
}

void MemoryManager_Free(void* block) {
    if (!block) return;
    if (ownsPools) {
        if (pools.Free(block)) return;
    } else if (pools.Return(block)) {
        return;
    }
    if (void* tracked = TrackedBlockOf(block))
        FreeTracked(tracked);
    else
        std::free(block);
}

void MemoryManager_FreePtr(void* block) { MemoryManager_Free(block); }

bool MemoryManager_IsTracked(const void* block) {
    return block && !PoolPages_OwnerOf(block) && TrackedBlockOf(block);
}

void* MemoryManager_Realloc(void* block, size_t size) {
    if (!block) return MemoryManager_Alloc(size);
    const CBucket* pool = PoolPages_OwnerOf(block);
    if (!pool && !HasGuards(block)) {
        DebugConsole.Output("Why are we reallocing a block that we didn't alloc?!\n");
        std::abort();
    }
    const size_t oldSize = pool ? pool->BlockSize() : HeaderOf(block)->size;
    if (size == oldSize) return block;
    if (size == 0) {
        MemoryManager_Free(block);
        return nullptr;
    }
    void* moved;
    if (pool || (ownsPools && pools.ForSize(size))) {
        moved = MemoryManager_Alloc(size, false);
        if (!moved) return nullptr;
        std::memcpy(moved, block, std::min(size, oldSize));
        MemoryManager_Free(block);
    } else {
        moved = ResizeTracked(block, size);
        if (!moved) return ReportOutOfMemory(size);
    }
    if (size > oldSize) std::memset(static_cast<char*>(moved) + oldSize, 0, size - oldSize);
    return moved;
}

void MemoryManager_SetOutOfMemoryHandler(OutOfMemoryHandler handler) { outOfMemoryHandler = handler; }

// --- figures ---

int64_t MemoryManager_PoolFreeBytes() {
    return pools.FreeBytes() + int64_t{InterpreterStackPool.FreeCount()} * INTERPRETER_STACK_BYTES;
}

void MemoryManager_GetUsage(int64_t& used, int64_t& held) {
    held = MemoryManager_PoolFreeBytes() + VarSlotPool_FreeBytes();
    used = static_cast<int64_t>(Host_HeapBytesInUse()) + PoolPages_TakenBytes() - held;
}

void MemoryManager_ReportTotal(MemoryReportCallback callback, void* target) {
    int64_t used, held;
    MemoryManager_GetUsage(used, held);
    if (callback) callback(target, "totalUsed", used);
    const float megabytes = static_cast<float>(used) * (1.0f / 1024) * (1.0f / 1024);
    OutputConsole.Output("Total memory used = %lld(0x%08llx) bytes %.2fMB\n", static_cast<long long>(used),
                         static_cast<unsigned long long>(used), megabytes);
}

// --- C++ ---

void* EngineObject::operator new(size_t size) {
    if (CBucket* pool = ownsPools ? pools.ForLargeObject(size) : nullptr)
        if (void* block = pools.Alloc(*pool)) return block;
    // Blocks of 8 bytes would not be aligned to 16.
    void* block = MemoryManager_Alloc(std::max<size_t>(size, 16), false);
    if (!block) throw std::bad_alloc();
    return block;
}

void* EngineObject::operator new(size_t size, std::align_val_t alignment) {
    void* block = MemoryManager_AllocAligned(size, static_cast<size_t>(alignment), false);
    if (!block) throw std::bad_alloc();
    return block;
}
