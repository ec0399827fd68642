// Some built-in functions are part of the language: `new`, literals, methods, keywords. Their common cases
// are done without the cost of a call, and those that run a script do so within the caller's run of the loop.
// All other cases go to the function itself, which has the rules.
#pragma once

#include <string_view>

#include "value/collector/collector.h"
#include "vm/builtin_arguments.h"

// Stands in for VM_CallBuiltinStep. Null for most functions.
VMHandler VM_FindShortcut(std::string_view builtin, int argumentCount);

bool VM_MakesMethod(const VMStep& step); // a new one each time

// Ends a function whose record has an `outer`, once its locals are gone. Answers where the caller goes on.
const VMStep* VM_ReturnToBuiltin(VMExecFrame& frame, RValue result, bool keepsResult);

// A built-in function that is running a script. It lies on the value stack, between the records of its caller
// and of the script, and holds what the function would have on the native stack: errors name it all the same.
class alignas(RValue) VMOuterBuiltin {
  public:
    // Without a constructor the script's result is that of the call; with one, the new struct is.
    VMOuterBuiltin(VMExecFrame& frame, const BuiltinFunction& function, CScriptRef* constructor,
                   WZObjectBase* made)
        : call(frame, function), owner(constructor ? made : GC_GetOwner()), constructor(constructor) {
        if (!constructor) return;
        result = RValue::Object(made);
        VM_CopyValue(boundBefore, constructor->boundSelf);
        constructor->boundSelf = RValue::Unset();
    }
    ~VMOuterBuiltin() {
        if (constructor) VM_CopyValue(constructor->boundSelf, boundBefore);
        VM_Drop(result);
    }

    // Takes the value over.
    void SetScriptResult(RValue& value) {
        VM_Drop(constructor ? value : result);
        if (!constructor) VM_CopyValue(result, value);
    }
    void MoveResultTo(RValue& place) {
        VM_CopyValue(place, result);
        result = RValue::Undefined();
    }

  private:
    VMBuiltinCall call;
    OwnerScope owner;
    CScriptRef* constructor;
    RValue boundBefore;
    RValue result = RValue::Undefined();
};

// The built-in function owned the arguments, and leaves its caller's array owner as it was.
inline void VM_LeaveOuterBuiltin(VMExecFrame& frame) {
    const VMCallRecord& record = *frame.record;
    VM_MakeInnermost(frame, *record.caller);
    record.outer->~VMOuterBuiltin();
    VM_DropAll(record.arguments, record.arguments + record.argumentCount);
}
