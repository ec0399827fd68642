// What the interpreter expects of the floors above it.
#pragma once

#include <cstdint>
#include <vector>

#include "script/quick_forms.h"

// --- object: instances

// The instances that a with-block visits for "all" (-3), an object index or an instance id, in list order and
// each once. Leaves out those destroyed, deactivated or waiting for a rollback's destroy. An object names its
// descendants' instances too, then those on the pending lists whose own object it is. `out` comes in empty.
void Instance_CollectForWith(int target, std::vector<WZObjectBase*>& out);

WZObjectBase* Instance_ActiveById(int target); // that one instance, for an id

// The first object that a target names (self, other, all, global, an object, an instance), or null.
WZObjectBase* Instance_FirstOfTarget(WZObjectBase* self, WZObjectBase* other, int target);
// The first one that a read by target takes: by id any that is not destroyed. Null when there is none.
WZObjectBase* Instance_FirstLive(int target);
WZObjectBase* Instance_OnlyLive(int target); // the same, but null also when there are more
WZObjectBase* Instance_LiveById(int target); // the same, but null also for what is no id
const char* Object_GetName(int objectIndex); // "<undefined>" when there is none

// --- debug: the debugger link, asked only while one is connected

bool Debug_IsConnected();
int64_t Debug_LastTick(); // when it was last served, on the engine's microsecond clock
void Debug_Tick();        // serves it once
void Debug_PausedLoop();  // takes back a wish to pause or to step, and returns when the game may go on

// Breakpoints are patched into the code itself. The first gives the game's own word when the address is
// covered by one; the second runs the breakpoint's condition, if it has one.
bool Breakpoint_FindCovered(const uint8_t* address, uint32_t& word);
bool Breakpoint_ShouldStop(const uint8_t* address);

// --- system: extension packages

void Extension_CallFunction(CInstance* self, CInstance* other, int index, int argc, RValue* args,
                            RValue& result);

// --- runner

// Ends the program when the player has closed the window twice and the running code goes on and on. To be
// asked whenever such code has served the window.
void Runner_EndHangingGame();

// The quick form of a built-in function for so many arguments, or null.
const QuickForm* Function_FindQuickForm(BuiltinRoutine routine, int argumentCount);
