#include "debug/resource_counts.h"

#include <string>

#include "audio/emitters.h"
#include "core/consoles.h"
#include "data/buffers/buffer_table.h"
#include "data/structures/ds_lookup.h"
#include "graphics/surfaces/surfaces.h"
#include "motion/paths.h"
#include "motion/planning_grids.h"
#include "object/instance.h"
#include "object/time/time_sources.h"
#include "object/time/timelines.h"
#include "particle/particle_systems.h"
#include "room/rooms.h"
#include "sprite/sprites.h"
#include "text/fonts.h"
#include "value/objects/properties.h"

namespace {

struct Kind {
    const char* label;  // as the log calls them
    const char* member; // how the members for game code begin, or null when there are none
    int (*countLive)(int& tableSize);
};

// In the order of the report, which game code also sees.
constexpr Kind KINDS[] = {
    {"DS Lists", "list", DsList_CountLive},
    {"DS Maps", "map", DsMap_CountLive},
    {"DS Queues", "queue", DS_CountLive<CDS_Queue>},
    {"DS Grids", "grid", DS_CountLive<CDS_Grid>},
    {"DS Priority", "priority", DS_CountLive<CDS_Priority>},
    {"DS Stacks", "stack", DS_CountLive<CDS_Stack>},
    {"MP Grids", "mpGrid", MPGrid_CountUsed},
    {"Instances", nullptr, [](int&) { return CurrentInstances ? CurrentInstances->active.Count() : -1; }},
    {"Sprites", nullptr, [](int&) { return Sprite_Count(); }},
    {"Surfaces", nullptr, [](int&) { return Surface_LiveCount(); }},
    {"Paths", nullptr, [](int&) { return Path_CountUsed(); }},
    {"Buffers", "buffer", Buffer_CountLive},
    {"Fonts", nullptr, [](int&) { return Font_Count(); }},
    {"Rooms", nullptr, [](int&) { return Room_CountValid(); }},
    {"Timelines", nullptr, [](int&) { return TimeLine_CountUsed(); }},
    {"Audio Emitters", nullptr, [](int&) { return Audio_EmitterCount(); }},
    {"Particle Systems", nullptr, [](int&) { return ParticleSystem_CountLive(); }},
    {"Particle Types", nullptr, [](int&) { return ParticleType_CountLive(); }},
    {"Particle Emitters", nullptr, [](int&) { return ParticleEmitter_LiveCount(); }},
    {"Time Sources", nullptr, [](int&) { return TimeSource_Count(); }},
};

} // namespace

void ResourceCounts_Report(WZObjectBase* answer) {
    DebugConsole.Output("Resource Counts\n");
    for (const Kind& kind : KINDS) {
        int tableSize = 0;
        const int live = kind.countLive(tableSize);
        if (live < 0) continue; // no room: no instances
        DebugConsole.Output("%s: %d\n", kind.label, live);
        if (!kind.member) continue;
        const std::string member = kind.member;
        answer->AddInt((member + "Count").c_str(), live, PROPERTY_NORMAL);
        answer->AddInt((member + "MaxIndex").c_str(), tableSize, PROPERTY_NORMAL);
    }
}
