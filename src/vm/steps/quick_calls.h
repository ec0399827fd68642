// Calls from one interpreted function to another that need nothing but a record and the arguments. What
// quick_values.h says of answering false or null holds here too.
#pragma once

#include "script/builtin_functions.h"
#include "script/scripts.h"
#include "vm/frame.h"

// Null unless the script has run before and keeps its locals in the frame, or when there is no script. Not
// for code that is watched.
const VMCallTarget* VM_FindTarget(const CScript& script);
inline const VMCallTarget* VM_TargetOf(const CScript* script) {
    if (!script) return nullptr;
    return script->target.generation == VM_CodeGeneration ? &script->target : VM_FindTarget(*script);
}

inline VMCallRecord* VM_EnterQuickly(VMExecFrame& frame, const VMCallTarget& target, WZObjectBase* self,
                                     WZObjectBase* other, RValue* arguments, int count) {
    const VMFunction& function = *target.function;
    if (arguments - VM_Stack.low < target.mostSlots) return nullptr;
    VM_CompleteArguments(function, arguments, count);
    return &VM_PushRecord(frame, function, target.entry, self, other, arguments, count);
}

// Null for a closure, and for a method with members, which may ask for more arguments.
inline const CScript* VM_PlainScriptOf(const CScriptRef& method) {
    return method.Variables() || method.scope.kind == VALUE_OBJECT ? nullptr : method.script;
}
inline const CScript* VM_ScriptOfId(const RValue& value) {
    const int id = value.kind == VALUE_REAL ? Real_ToInt32(value.real) : 0;
    return id >= FIRST_SCRIPT_ID ? Script_Get(id - FIRST_SCRIPT_ID) : nullptr;
}

// What a call of a value runs. `self` is the one that it is called for, and becomes the one that it is bound
// to.
inline const VMCallTarget* VM_TargetOfValue(const RValue& callee, WZObjectBase*& self) {
    const CScript* script;
    if (const CScriptRef* method = RValue_GetMethod(callee)) {
        script = VM_PlainScriptOf(*method);
        if (method->boundSelf.kind == VALUE_OBJECT && method->boundSelf.object)
            self = method->boundSelf.object;
    } else {
        script = VM_ScriptOfId(callee);
        if (script && !script->statics) return nullptr; // the first binding names them
    }
    return VM_TargetOf(script);
}
