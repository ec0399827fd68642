// Marks around work whose time a developer may want to know. While nobody measures, a mark costs one test.
#pragma once

#include <cstdint>

// Set only between the start and the end of a frame that is being measured.
extern bool ProfilerEnabled;

enum ProfilerKind {
    PROFILER_BUILTIN = 0, // id: index of the built-in function
    PROFILER_CODE = 1,    // id: index of the code entry
    PROFILER_ENGINE = 6,  // id: a ProfilerSection
};

enum ProfilerSection {
    PROFILE_HANDLE_COLLISION,
    PROFILE_COLLISION_INSTANCE,
    PROFILE_COMPUTE_BOUNDING_BOX,
    PROFILE_PRECISE_COLLISION,
    PROFILE_HANDLE_STEP,
    PROFILE_HANDLE_INSTANCE_MOVEMENT,
    PROFILE_PHYSICS_WORLD_UPDATE,
    PROFILE_UPDATE_ACTIVE_LISTS,
    PROFILE_HANDLE_ALARM,
    PROFILE_HANDLE_MOUSE,
    PROFILE_HANDLE_OTHER,
    PROFILE_PARTICLE_SYSTEM_UPDATE_ALL,
    PROFILE_DRAW_ROOM,
    PROFILE_DRAW_THE_ROOM,
    PROFILE_GRAPHICS_FLUSH,
    PROFILE_SPRITE_DRAW,
    PROFILE_SPRITE_DRAW_SIMPLE,
    PROFILE_SOUND_TICK,
    PROFILE_PROCESS_MESSAGES,
    PROFILE_MAINLOOP_PROCESS,
    PROFILE_ROOM_SPEED_SYNC,
    PROFILE_DO_A_STEP,
    PROFILE_ROUND_TRIP,
    PROFILE_PROFILE_CODE,
    PROFILE_TICK_DEBUGGER,
    PROFILE_START_FRAME,
    PROFILE_END_FRAME,
};

// Only while ProfilerEnabled is set.
void Profiler_Push(int kind, int id);
void Profiler_Pop();

// Marks the rest of a scope, by whatever way it ends.
class ProfilerMark {
  public:
    ProfilerMark(int kind, int id) {
        if (ProfilerEnabled) Profiler_Push(kind, id);
    }
    ~ProfilerMark() {
        if (ProfilerEnabled) Profiler_Pop();
    }
    ProfilerMark(const ProfilerMark&) = delete;
    ProfilerMark& operator=(const ProfilerMark&) = delete;
};

// What happens in between shows in the debug overlay under this name, in a colour word. Defined in debug/.
void DebugOverlay_BeginSection(uint32_t colour, const char* name);
void DebugOverlay_EndSection();

// The two for a scope.
class OverlaySection {
  public:
    OverlaySection(uint32_t colour, const char* name) { DebugOverlay_BeginSection(colour, name); }
    ~OverlaySection() { DebugOverlay_EndSection(); }
    OverlaySection(const OverlaySection&) = delete;
    OverlaySection& operator=(const OverlaySection&) = delete;
};
