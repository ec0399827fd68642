#include "room/effects/temporary_surfaces.h"

#include <algorithm>
#include <vector>

#include "core/consoles.h"
#include "graphics/surfaces/surfaces.h"

namespace {

struct TemporarySurface {
    int surface;
    bool inUse = true;
    int age = 0; // frames that have begun since its release
};
std::vector<TemporarySurface> pool;

// An error in the middle of a layer can leave one as the target, which cannot be freed.
void Free(const TemporarySurface& entry) {
    if (GR_Surface_Exists(entry.surface) && !GR_Surface_IsOnStack(entry.surface))
        GR_Surface_Free(entry.surface);
}

} // namespace

int FX_AcquireTempSurface(int width, int height) {
    for (TemporarySurface& entry : pool) {
        const SurfaceEntry* surface = GR_Surface_Get(entry.surface);
        if (entry.inUse || !surface || surface->width != width || surface->height != height) continue;
        entry.inUse = true;
        return entry.surface;
    }
    const int surface = GR_Surface_Create(width, height);
    if (surface == -1) return surface;
    GR_Surface_Get(surface)->isLayer = true;
    pool.push_back({surface});
    return surface;
}

void FX_ReleaseTempSurface(int surface) {
    const auto entry = std::ranges::find(pool, surface, &TemporarySurface::surface);
    if (entry == pool.end()) return;
    if (!entry->inUse)
        return OutputConsole.Output("Trying to release temp surface %d which isn't in use\n", surface);
    *entry = {.surface = surface, .inUse = false};
}

void FX_AgeTempSurfaces() {
    auto isStale = [](const TemporarySurface& entry) {
        return entry.age > 2 || !GR_Surface_Exists(entry.surface);
    };
    for (TemporarySurface& entry : pool) {
        entry.age = entry.inUse ? 0 : entry.age + 1;
        if (isStale(entry)) Free(entry);
    }
    std::erase_if(pool, isStale);
}

void FX_FreeTempSurfaces() {
    for (const TemporarySurface& entry : pool)
        Free(entry);
    pool.clear();
}
