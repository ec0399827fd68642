// The pages of the block pools. They lie side by side in a few long stretches of addresses, so the system can
// back them with its large pages: a game whose objects grow by megabytes is not stopped for every four
// kilobytes of them. And an address tells at once which pool it belongs to.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>

class CBucket;

namespace pages_detail {
constexpr size_t GRAIN = 128 << 10;
struct Stretch {
    const Stretch* older;
    uintptr_t first;
    size_t size;
    CBucket** owners; // by grain
};
inline constinit std::atomic<const Stretch*> Newest = nullptr;
} // namespace pages_detail

// For good, at a multiple of 128 KB. Null when memory has run out. The owner may be null.
void* PoolPages_Take(size_t bytes, CBucket* owner);
int64_t PoolPages_TakenBytes();

// Null for an address outside of the pages. Any thread may ask about a block that it holds.
inline CBucket* PoolPages_OwnerOf(const void* block) {
    using namespace pages_detail;
    for (const Stretch* stretch = Newest.load(std::memory_order_acquire); stretch; stretch = stretch->older) {
        const uintptr_t offset = reinterpret_cast<uintptr_t>(block) - stretch->first;
        if (offset < stretch->size) return stretch->owners[offset / GRAIN];
    }
    return nullptr;
}
