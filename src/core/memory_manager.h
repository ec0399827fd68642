// Where the engine's memory comes from. Small blocks are served from pools, so that the thousands that a
// frame makes and drops cost next to nothing; the rest comes from the C library as tracked blocks. Any thread
// may take and free blocks, wherever they came from; the thread that called MemoryManager_Init does so
// fastest.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <new>

// Switches the pools on. Blocks taken before are freed as what they are.
void MemoryManager_Init();

void* MemoryManager_Alloc(size_t size, bool zero = true); // null for 0 bytes, and when memory has run out
// The same for callers that must not be left by an exception of the out-of-memory handler, as in hooks of
// C libraries.
void* MemoryManager_AllocRaw(size_t size, bool zero = true);
void* MemoryManager_AllocAligned(size_t size, size_t alignment, bool zero = true);
void MemoryManager_Free(void* block); // null is fine; what the manager did not hand out goes to the C library

// Growth is zero-filled. The block may move. Null, with the old block intact, when memory has run out. Blocks
// of MemoryManager_AllocAligned cannot be resized.
void* MemoryManager_Realloc(void* block, size_t size);

// For extension packages, which get it as a plain function.
void MemoryManager_FreePtr(void* block);

// True for blocks with a header of their own, false for pool blocks, null and foreign pointers.
bool MemoryManager_IsTracked(const void* block);

// Is told what could not be had. May throw; when it returns, the caller gets null. Null at first.
using OutOfMemoryHandler = void (*)(const char* message, bool fatal);
void MemoryManager_SetOutOfMemoryHandler(OutOfMemoryHandler handler);

// --- figures ---

// Bytes in use by the process, and bytes that lie ready in pools (which the first number leaves out).
void MemoryManager_GetUsage(int64_t& used, int64_t& held);
int64_t MemoryManager_PoolFreeBytes();
// Logs the total. The callback, which may be null, gets it as well, under the name "totalUsed".
using MemoryReportCallback = void (*)(void* target, const char* name, int64_t value);
void MemoryManager_ReportTotal(MemoryReportCallback callback, void* target);

// --- C++ ---

// Base of classes whose objects are made with `new`: their memory comes from here, aligned to 16 bytes. The
// global operators stay the C++ library's own, since system libraries in the process share them.
class EngineObject {
  public:
    static constexpr size_t LARGEST_IN_POOLS = 640; // more than for plain blocks, for the sake of instances

    static void* operator new(size_t size);
    static void* operator new(size_t size, std::align_val_t alignment);
    static void* operator new(size_t, void* place) noexcept { return place; }
    static void* operator new[](size_t size) { return operator new(size); }
    static void* operator new[](size_t size, std::align_val_t alignment) {
        return operator new(size, alignment);
    }
    static void operator delete(void* block) noexcept { MemoryManager_Free(block); }
    static void operator delete(void* block, std::align_val_t) noexcept { MemoryManager_Free(block); }
    static void operator delete(void*, void*) noexcept {}
    static void operator delete[](void* block) noexcept { MemoryManager_Free(block); }
    static void operator delete[](void* block, std::align_val_t) noexcept { MemoryManager_Free(block); }
};

// For containers of the standard library that come and go with such objects.
template<class Item> struct EngineAllocator {
    using value_type = Item;

    EngineAllocator() = default;
    template<class Other> EngineAllocator(const EngineAllocator<Other>&) {}
    Item* allocate(size_t count) {
        return static_cast<Item*>(EngineObject::operator new(count * sizeof(Item)));
    }
    void deallocate(Item* items, size_t) { MemoryManager_Free(items); }
    bool operator==(const EngineAllocator&) const = default;
};

// An owned block.
struct BlockDeleter {
    void operator()(void* block) const { MemoryManager_Free(block); }
};
template<class T> using OwnedBlock = std::unique_ptr<T, BlockDeleter>;
using OwnedText = OwnedBlock<char[]>;

// --- pools ---

// Blocks of one size, carved from large pages that are never given back. A pool belongs to one thread.
// Besides the pools behind MemoryManager_Alloc there are some that their owners use directly:
//     void* block = pool.Alloc();
//     if (!pool.FreeBlock(block)) MemoryManager_Free(block); // not from a page of this pool
// Without ZORVANE_BLOCK_POOLS Alloc answers blocks of their own, so that sanitizers see each of them.
class CBucket {
  public:
    // MemoryManager_Free finds the pool of a block in a registered page by itself.
    constexpr CBucket(int blockSize, int pageBytes, bool registered)
        : blockSize(blockSize), pageBytes(pageBytes), registered(registered) {}
    CBucket(const CBucket&) = delete;
    CBucket& operator=(const CBucket&) = delete;

    void* Alloc(); // not zero-filled; throws std::bad_alloc
    bool FreeBlock(void* block);
    // Stops the program when a free block lies outside the pool's pages: something wrote over it.
    void Verify() const;

    int BlockSize() const { return blockSize; }
    int FreeCount() const { return freeCount.load(std::memory_order_relaxed); }
    int InUse() const { return blockCount - FreeCount(); }

  private:
    friend class PoolSet;
    struct Page;
    struct FreeBlockLink {
        FreeBlockLink* next;
    };

    void* Pop() {
        FreeBlockLink* block = freeList;
        freeList = block->next;
        CountFree(-1);
        return block;
    }
    void Push(void* block) {
        auto* link = static_cast<FreeBlockLink*>(block);
        link->next = freeList;
        freeList = link;
        CountFree(1);
    }
    // Only the owner counts, others may look.
    void CountFree(int change) { freeCount.store(FreeCount() + change, std::memory_order_relaxed); }
    bool AddPage();
    bool Holds(const void* block) const;

    FreeBlockLink* freeList = nullptr;
    std::atomic<int32_t> freeCount = 0;
    int32_t blockCount = 0;
    Page* pages = nullptr;
    const int32_t blockSize;
    const int32_t pageBytes;
    const bool registered;
};

// The interpreter's stacks.
constexpr int INTERPRETER_STACK_BYTES = 32768;
extern CBucket InterpreterStackPool;
