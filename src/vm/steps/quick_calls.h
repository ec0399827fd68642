// Calls from one interpreted function to another that need nothing but a record and the arguments. What
// quick_values.h says of answering false or null holds here too.
#pragma once

#include "script/builtin_functions.h"
#include "script/scripts.h"
#include "vm/frame.h"
#include "vm/interpreter.h"

// Looks up what the site remembers of a script, which may be null. Never for traced code.
inline bool VM_AimAnew(VMCallSite& site, const CScript* script) {
    CCode* entry = script ? script->code.get() : nullptr;
    const VMBuffer* buffer = entry ? entry->buffer.get() : nullptr;
    const VMFunction* function = buffer && buffer->size > 0 ? buffer->usualForm : nullptr;
    if (!function || function->localsInObject || VM_TraceCalls) return false;
    site.generation = VM_CodeGeneration;
    site.target = script;
    site.function = function;
    site.firstStep = function->steps.data();
    site.entry = entry;
    site.plain = !(entry->flags & CODE_CONSTRUCTOR);
    return true;
}
// False unless the script has run before, and keeps its locals in the frame.
inline bool VM_AimAt(VMCallSite& site, const CScript* script) {
    return (site.target == script && site.generation == VM_CodeGeneration) || VM_AimAnew(site, script);
}

// Enters the function that the site is aimed at.
inline VMCallRecord* VM_EnterQuickly(VMExecFrame& frame, const VMCallSite& site, WZObjectBase* self,
                                     WZObjectBase* other, RValue* arguments, int count) {
    const VMFunction& function = *site.function;
    if (!VM_HasRoom(function, arguments - function.argumentCount)) return nullptr;
    VM_CompleteArguments(function, arguments, count);
    return &VM_PushRecord(frame, function, site.entry, self, other, arguments, count);
}

// Null for a closure, and for a method with members, which may ask for more arguments.
inline const CScript* VM_PlainScriptOf(const CScriptRef& method) {
    return method.Variables() || method.scope.kind == VALUE_OBJECT ? nullptr : method.script;
}
inline const CScript* VM_ScriptOfId(const RValue& value) {
    const int id = value.kind == VALUE_REAL ? Real_ToInt32(value.real) : 0;
    return id >= FIRST_SCRIPT_ID ? Script_Get(id - FIRST_SCRIPT_ID) : nullptr;
}

// `values` are the callee, the self that it is called for, and the arguments.
inline VMCallRecord* VM_EnterValue(VMExecFrame& frame, const VMCallRecord& caller, VMCallSite& site,
                                   RValue* values, int count) {
    const RValue &callee = values[0], &given = values[1];
    WZObjectBase* self = given.kind == VALUE_OBJECT ? given.object : nullptr;
    const CScript* script;
    if (const CScriptRef* method = RValue_GetMethod(callee)) {
        script = VM_PlainScriptOf(*method);
        if (method->boundSelf.kind == VALUE_OBJECT && method->boundSelf.object)
            self = method->boundSelf.object;
    } else {
        script = VM_ScriptOfId(callee);
        if (script && !script->statics) return nullptr; // the first binding names them
    }
    if (!self || VM_IsOneOf(given, VM_COUNTED) || !VM_AimAt(site, script) || !site.plain) return nullptr;
    return VM_EnterQuickly(frame, site, self, caller.other, values + 2, count);
}
