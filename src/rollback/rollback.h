// Games that are played in a session of the rollback library. While one runs, its step takes the place of the
// runner's: it submits the local input, plays a frame when the session allows it, and draws. Only instances
// of managed objects and the random generator go back in time with it, and nothing that is drawn may change
// them.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>

#include "script/kept_value.h"
#include "session/session.h"
#include "value/random.h"

// What game code has chosen. It lasts from one session to the next.
struct RollbackSettings {
    int32_t playerObject = -1;
    bool useRandomInput = true;
    bool firstJoin = true;
};
extern RollbackSettings RollbackChoices;

// All of it is forgotten when the game leaves the session.
struct RollbackGame {
    std::shared_ptr<RollbackSession> session; // the step holds on to it: game code may start another one
    bool leaveRequested = false;              // the session ends with the step
    std::function<void()> startNext;          // what the game has started since it left
    bool running = false;
    bool syncTest = false;
    int playerCount = 0;
    int localPlayer = -1;
    int64_t eventId = 0;
    std::unique_ptr<KeptValue> eventParameter; // null before the first event
    RandomState drawRandom{};                  // drawing has a generator of its own: it is never repeated
    int64_t waitUntil = 0;                     // for the peers to catch up, on the engine's clock
};
extern RollbackGame Rollback;

// From the next frame on the game is played in this session, which has its players and was opened with
// Rollback_GetListener and RollbackInput_Size.
void Rollback_BeginSession(std::shared_ptr<RollbackSession> session, int playerCount, int localPlayer,
                           bool rollsBack);
void Rollback_Reset(); // when a game ends or restarts

// --- for the listener ---
SessionListener& Rollback_GetListener();
void Rollback_AdvanceFrame(); // inside a step

// Between two frames: whoever goes back to the last one also finds what has changed since.
void Rollback_SaveAgain();
