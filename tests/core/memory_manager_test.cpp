#include "core/memory_manager.h"

#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <string>
#include <sys/resource.h>
#include <thread>
#include <unistd.h>
#include <utility>
#include <vector>

#include <gtest/gtest.h>

#include "core/pool_pages.h"

namespace {

#ifdef ZORVANE_BLOCK_POOLS
constexpr bool POOLS = true;
#else
constexpr bool POOLS = false;
#endif

char* bornBeforeTheStart = static_cast<char*>(MemoryManager_Alloc(24));

class MemoryManager : public testing::Test {
  protected:
    MemoryManager() { MemoryManager_Init(); }
};

bool IsFilledWith(const void* block, char content, size_t size) {
    const std::string wanted(size, content);
    return std::memcmp(block, wanted.data(), size) == 0;
}

TEST_F(MemoryManager, ServesSmallBlocksFromPoolsAndAllBlocksZeroFilledOnRequest) {
    EXPECT_EQ(MemoryManager_Alloc(0), nullptr);
    MemoryManager_Free(nullptr);
    const struct {
        size_t size;
        bool pool;
    } cases[] = {{1, true},    {8, true},      {9, true},     {64, true},     {512, true},
                 {513, false}, {16383, false}, {16384, true}, {16385, false}, {3000000, false}};
    for (auto [size, pool] : cases) {
        SCOPED_TRACE(size);
        void* dirty = MemoryManager_Alloc(size, false);
        std::memset(dirty, 0x55, size);
        EXPECT_EQ(MemoryManager_IsTracked(dirty), !(pool && POOLS));
        MemoryManager_Free(dirty);
        void* clean = MemoryManager_Alloc(size);
        EXPECT_TRUE(IsFilledWith(clean, 0, size));
        MemoryManager_Free(clean);
    }
}

TEST_F(MemoryManager, ReallocKeepsTheContentsAndClearsTheGrowth) {
    // across pools, from a pool to a block of its own, on, and back
    const size_t sizes[] = {20, 100, 512, 700, 5000, 2000000, 900, 300, 7};
    auto* block = static_cast<char*>(MemoryManager_Realloc(nullptr, sizes[0]));
    EXPECT_TRUE(IsFilledWith(block, 0, sizes[0]));
    size_t oldSize = sizes[0];
    for (size_t size : sizes) {
        SCOPED_TRACE(size);
        std::memset(block, 0x55, oldSize);
        block = static_cast<char*>(MemoryManager_Realloc(block, size));
        const size_t kept = std::min(size, oldSize);
        EXPECT_TRUE(IsFilledWith(block, 0x55, kept));
        // A pool block is larger than what was asked for, and its old contents count as a whole.
        const size_t cleared = std::min(size, oldSize <= 512 ? std::max<size_t>(kept, 512) : kept);
        EXPECT_TRUE(IsFilledWith(block + cleared, 0, size - cleared));
        oldSize = size;
    }
    EXPECT_EQ(MemoryManager_Realloc(block, 0), nullptr);
}

TEST_F(MemoryManager, AlignsBlocksAndFreesThemLikeOthers) {
    for (size_t alignment = 1; alignment <= 65536; alignment *= 2) {
        void* block = MemoryManager_AllocAligned(100, alignment);
        EXPECT_EQ(reinterpret_cast<uintptr_t>(block) % alignment, 0u);
        EXPECT_TRUE(IsFilledWith(block, 0, 100));
        EXPECT_TRUE(MemoryManager_IsTracked(block));
        MemoryManager_Free(block);
    }
    struct Tiny : EngineObject {
        char content;
    };
    struct alignas(256) Wide : EngineObject {
        char content;
    };
    for (int i = 0; i < 3; ++i) {
        auto* tiny = new Tiny;
        auto* wide = new Wide;
        EXPECT_EQ(reinterpret_cast<uintptr_t>(tiny) % 16, 0u);
        EXPECT_EQ(reinterpret_cast<uintptr_t>(wide) % 256, 0u);
        delete tiny;
        delete wide;
    }
}

TEST_F(MemoryManager, FreesWhatWasMadeBeforeItAndWhatIsNotItsOwn) {
    if (bornBeforeTheStart) { // not so when the test is repeated
        EXPECT_TRUE(MemoryManager_IsTracked(bornBeforeTheStart));
        MemoryManager_Free(std::exchange(bornBeforeTheStart, nullptr));
    }
    for (size_t size : {1, 24, 5000, 1 << 20}) {
        void* foreign = std::malloc(size);
        EXPECT_FALSE(MemoryManager_IsTracked(foreign));
        MemoryManager_Free(foreign);
    }
    EXPECT_FALSE(MemoryManager_IsTracked(nullptr));
    void* foreign = std::malloc(64);
    EXPECT_DEATH(MemoryManager_Realloc(foreign, 100), "");
    std::free(foreign);
}

TEST_F(MemoryManager, BlocksMayBeFreedByOtherThreads) {
    constexpr int BLOCKS = 20000;
    auto take = [](std::vector<char*>& blocks, char mark) {
        for (int i = 0; i < BLOCKS; ++i) {
            blocks.push_back(static_cast<char*>(MemoryManager_Alloc(1 + i % 600, false)));
            std::memset(blocks.back(), mark, 1 + i % 600);
        }
    };
    auto giveBack = [](const std::vector<char*>& blocks, char mark) {
        int damaged = 0;
        for (int i = 0; i < BLOCKS; ++i) {
            damaged += !IsFilledWith(blocks[i], mark, 1 + i % 600);
            MemoryManager_Free(blocks[i]);
        }
        return damaged;
    };
    std::vector<char*> ours, theirs;
    take(ours, 1);
    for (int round = 0; round < 5; ++round) {
        // The other thread frees our blocks and makes its own while we work in the pools.
        int damagedThere = 0;
        std::vector<char*> more;
        std::thread other([&] {
            damagedThere = giveBack(ours, 1);
            theirs.clear();
            take(theirs, 2);
        });
        take(more, 1);
        other.join();
        EXPECT_EQ(damagedThere, 0);
        EXPECT_EQ(giveBack(theirs, 2), 0);
        ours = more;
    }
    // Blocks that come back from another thread are used again.
    const int64_t freeBytes = MemoryManager_PoolFreeBytes();
    std::thread([&] { giveBack(ours, 1); }).join();
    ours.clear();
    take(ours, 1);
    EXPECT_EQ(MemoryManager_PoolFreeBytes(), freeBytes);
    EXPECT_EQ(giveBack(ours, 1), 0);
}

TEST_F(MemoryManager, FindsThePoolsOfBlocksInEveryStretchOfPages) {
    if (!POOLS) GTEST_SKIP() << "the sanitizers see each block by itself";
    struct Large : EngineObject {
        char content[LARGEST_IN_POOLS];
    };
    std::vector<std::unique_ptr<Large>> objects(120000); // more than the first stretch holds
    for (auto& object : objects)
        object.reset(new Large);
    const int64_t freeBefore = MemoryManager_PoolFreeBytes();
    std::thread([&] { objects.resize(60000); }).join();
    objects.clear();
    EXPECT_EQ(MemoryManager_PoolFreeBytes() - freeBefore, int64_t{120000} * sizeof(Large));
}

TEST_F(MemoryManager, PoolsLeaveLimitedAddressesToOthers) {
    if (!POOLS) GTEST_SKIP() << "the sanitizers cannot live with the limit";
    GTEST_FLAG_SET(death_test_style, "threadsafe"); // a process that has no stretches yet
    const auto share = [] {
        constexpr size_t MEGABYTE = 1 << 20;
        size_t pagesInUse = 0;
        std::ifstream("/proc/self/statm") >> pagesInUse;
        const rlim_t bytes = pagesInUse * getpagesize() + 500 * MEGABYTE;
        const rlimit limit = {bytes, bytes};
        setrlimit(RLIMIT_AS, &limit);
        for (int page = 0; page < 200; ++page)
            if (!PoolPages_Take(MEGABYTE, nullptr)) _exit(1);
        _exit(MemoryManager_AllocRaw(200 * MEGABYTE, false) ? 0 : 2);
    };
    EXPECT_EXIT(share(), testing::ExitedWithCode(0), "");
}

std::string shortage;

TEST_F(MemoryManager, ReportsWhatCannotBeHad) {
    EXPECT_EQ(MemoryManager_Alloc(SIZE_MAX), nullptr);
    MemoryManager_SetOutOfMemoryHandler([](const char* message, bool) { shortage = message; });
    void* block = MemoryManager_Alloc(1000);
    EXPECT_EQ(MemoryManager_Realloc(block, SIZE_MAX - 1), nullptr);
    EXPECT_EQ(shortage, "Memory allocation failed: Attempting to allocate 18446744073709551614 bytes\n");
    MemoryManager_Free(block);

    // Containers and objects leave their callers no null to stumble over.
    MemoryManager_SetOutOfMemoryHandler([](const char*, bool) { throw 1; });
    EXPECT_THROW(MemoryManager_AllocAligned(SIZE_MAX, 16), int);
    EXPECT_EQ(MemoryManager_AllocRaw(SIZE_MAX), nullptr);
    MemoryManager_SetOutOfMemoryHandler(nullptr);
    EXPECT_THROW(EngineObject::operator new(SIZE_MAX), std::bad_alloc);
}

TEST_F(MemoryManager, TellsHowMuchIsInUse) {
    if (!POOLS) GTEST_SKIP() << "the sanitizers keep the heap to themselves";
    auto used = [] {
        int64_t value = 0;
        MemoryManager_ReportTotal(
            [](void* target, const char*, int64_t bytes) { *static_cast<int64_t*>(target) = bytes; }, &value);
        return value;
    };
    constexpr int64_t MEGABYTE = 1 << 20;
    const int64_t before = used();
    void* large = MemoryManager_Alloc(5 * MEGABYTE);
    MemoryManager_Free(MemoryManager_Alloc(16384)); // its page lies ready for others and is not in use
    EXPECT_NEAR(static_cast<double>(used() - before), 5.0 * MEGABYTE, 0.1 * MEGABYTE);
    MemoryManager_Free(large);
}

TEST_F(MemoryManager, APoolOfItsOwnerKnowsItsBlocks) {
    static CBucket pool(32, 4096, false);
    static CBucket other(32, 4096, false);
    std::vector<void*> blocks;
    for (int i = 0; i < 300; ++i)
        blocks.push_back(pool.Alloc());
    void* foreign = other.Alloc();
    if (POOLS) {
        EXPECT_EQ(pool.InUse(), 300);
        EXPECT_FALSE(pool.FreeBlock(foreign));
        EXPECT_TRUE(other.FreeBlock(foreign));
        for (void* block : blocks)
            EXPECT_TRUE(pool.FreeBlock(block));
        EXPECT_EQ(pool.InUse(), 0);
        pool.Verify();
        auto writeToFreedBlock = [&] { *static_cast<void**>(blocks[0]) = &shortage; };
        EXPECT_DEATH((writeToFreedBlock(), pool.Verify()), "");
    } else {
        blocks.push_back(foreign);
        for (void* block : blocks) {
            EXPECT_FALSE(pool.FreeBlock(block));
            MemoryManager_Free(block);
        }
    }
}

} // namespace
