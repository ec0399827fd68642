// What the script layer expects of the floors above it. The folder named over each group defines its
// functions.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

struct DecodedCode;
struct RValue;
class CCode;
class CInstance;
class CObject;
class VMBuffer;
class WZObjectBase;

// --- vm: the interpreter

// Runs a bytecode entry. `result` and `locals` may be null; arguments that were given are moved in and back
// out.
void VM_ExecCall(CCode* code, WZObjectBase* self, WZObjectBase* other, RValue* result, WZObjectBase* locals,
                 int argc, RValue* args);

// Turns an instruction stream into the form the interpreter runs. An instruction that makes no sense is a
// runtime error once the code comes to it. Armed breakpoints are seen through to the words they replaced.
std::shared_ptr<DecodedCode> VM_Decode(const VMBuffer& buffer, const CCode* entry);

// Where interpreted code is running right now, for error reports.
struct RunningCode {
    CCode* code = nullptr; // null: a context without a code entry
    const char* name = "";
    std::string script; // from the source's own line marks, else empty
    int line = -1;
    std::string lineText;
    WZObjectBase* self = nullptr;
    std::string callers; // " called from name (line 5)", a line for each, the nearest first
};
// False when no interpreted code runs.
bool VM_DescribeRunningCode(RunningCode& out);
// The entry that the innermost interpreter frame runs, or null.
CCode* VM_RunningEntry();

// Finds the nearest open try block of any interpreter frame and marks ExceptionInFlight as on its way there.
// False, with nothing changed, when no try block can handle an exception.
bool VM_UnwindToHandler();
// Ends the engine code between here and that handler, by a native exception.
[[noreturn]] void VM_LeaveEngineCode();
// try, and its end, in the innermost frame. Positions are code offsets, -1 for none.
void VM_OpenTry(int catchPosition, int finallyPosition);
void VM_CloseTry();
// The end of a finally block: true when an exception had entered it, which is then in flight again.
bool VM_LeaveFinally();

// --- object: instances and events

// The first object that a target names (self, other, all, global, an object, an instance), or null.
WZObjectBase* Instance_FirstOfTarget(WZObjectBase* self, WZObjectBase* other, int target);

// The instances that "all" (-3), an object index or an instance id names, except destroyed ones and, unless
// named by id, deactivated ones. An object names its descendants' instances and pending ones too. False when
// the target names nothing at all, which is an error of whoever writes to it.
bool Instance_CollectLive(int target, std::vector<WZObjectBase*>& out);
// The first of them, or null. Reads use it, so it does not allocate.
WZObjectBase* Instance_FirstLive(int target);

CObject* Object_Get(int objectIndex);        // null when there is none
const char* Object_GetName(int objectIndex); // "<undefined>" when there is none
const char* Instance_ObjectName(WZObjectBase* instance);
// Rollback looks after this instance itself, see VariableWriteGuard.
bool Instance_IsManaged(WZObjectBase* instance);

bool Run_IsEnding(); // a request to end the game is pending

// --- system: extension packages

int Extension_FindFunctionId(const char* name); // -1 when no package has it
void Extension_CallFunction(CInstance* self, CInstance* other, int index, int argc, RValue* args,
                            RValue& result);

// --- debug: the debugger link

bool Debug_IsConnected();
bool Debug_IsEvaluating();
// Shows the text in the debugger and returns once the game may go on.
void Debug_ShowError(const std::string& text);
// Returns at once unless the game was started to wait for a debugger. Then says "Waiting for debugger to
// connect...\n" and returns when there is one.
void Debug_WaitForConnection();

// --- runner: the running game

// What was going on when an error struck, for the head of its report.
struct RunningEvent {
    int type = 0; // an event type; -2 room creation code, -1 shader compilation, 100000 a timeline moment
    int number = 0;
    std::string part;    // what runs outside of events; else empty
    std::string subject; // the name of the object, room, shader or timeline; empty where there is none
    std::string caller;  // the object of the instance, where its event is that of another one; else empty
    bool fragmentShader = false;
};
// `self` is whose code runs, null when that is not known.
RunningEvent Run_DescribeEvent(WZObjectBase* self);
void Run_ClearInput(); // after a dialog: what the player did behind it is not meant for the game
void Run_EndAfterError();
void Runner_SaveFiles(); // what the game has saved. What it has left open is lost
