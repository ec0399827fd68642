#include "script/methods.h"

#include "script/builtin_functions.h"
#include "script/code.h"
#include "script/game_code.h"
#include "script/scripts.h"
#include "value/collector/collector.h"
#include "value/objects/method_prototype.h"
#include "value/objects/properties.h"

namespace {

// Function ids that game code makes up may carry this mark, and then name built-ins only.
constexpr int BUILTIN_ID_MASK = 0xFFFFFF;
constexpr int BUILTIN_ONLY_MARK = 0x1000000;

void BindBuiltin(RValue& out, const BuiltinFunction& function) {
    CScriptRef* object = JS_NewFunctionObject(function.routine, function.argumentCount, false);
    object->functionName = function.name.c_str();
    out = RValue::Object(object);
}

// The struct is shared by the script and its code entry, whichever of them is asked first.
WZObjectBase* StaticsOf(CScript& script) {
    if (!script.statics) {
        script.statics = script.code ? CCode_GetMethodPrototype(script.code.get()) : Method_CreatePrototype();
        script.statics->className = script.name.c_str();
    }
    return script.statics;
}

} // namespace

void Struct_NewValue(RValue& out) {
    out = RValue::Object(WZObjectBase_Alloc(GameCode.structSlotCount, VALUE_UNSET, OBJECT_STRUCT, false));
    GC_WriteBarrier(GC_GetOwner(), out.object);
}

[[gnu::flatten]] WZObjectBase* Struct_NewFor(const CScriptRef& constructor) {
    RValue value;
    JS_NewPlainObject(value);
    value.object->SetPrototype(constructor.statics);
    if (constructor.functionName) value.object->className = constructor.functionName;
    return value.object;
}

void Method_NewValue(RValue& out) {
    out = RValue::Object(CScriptRef::Create());
    GC_WriteBarrier(GC_GetOwner(), out.object);
}

bool Method_Bind(RValue& out, WZObjectBase* self, int id) {
    out = RValue::Undefined();
    if (id == -1) return false;
    if ((id & BUILTIN_ID_MASK) < static_cast<int>(BuiltinFunctions.size())) {
        BindBuiltin(out, BuiltinFunctions[id & BUILTIN_ID_MASK]);
        return true;
    }
    if (id & BUILTIN_ONLY_MARK) return false;
    CScript* script = id < FIRST_SCRIPT_ID ? Script_FindByCodeIndex(id) : Script_Get(id - FIRST_SCRIPT_ID);
    if (!script) return false;
    Method_BindScript(out, self, *script);
    return true;
}

[[gnu::flatten]] void Method_BindScript(RValue& out, WZObjectBase* self, CScript& script) {
    Method_PreparePrototype();
    Method_NewValue(out);
    auto* method = static_cast<CScriptRef*>(out.object);
    method->className = "method";
    method->functionName = script.name.c_str();
    // Both are roots, so the collector need not be told.
    method->prototype = MethodPrototype;
    method->statics = StaticsOf(script);
    if (script.codeIndex & CODE_CONSTRUCTOR) method->flags |= OBJECT_CONSTRUCTOR;
    if (self) {
        method->boundSelf = RValue::Object(self);
        GC_WriteBarrier(method, self);
    }
    if (script.code)
        method->script = &script;
    else if (script.compiled)
        method->compiled = reinterpret_cast<CompiledRoutine>(script.compiled->function);
}

int Method_GetFunctionId(const CScriptRef* method) {
    for (int index = Script_Count() - 1; index >= 0; --index) {
        const CScript* script = Script_Get(index);
        if (!script) continue;
        const bool same = script->code ? script == method->script
                                       : script->compiled && method->compiled &&
                                             reinterpret_cast<CompiledRoutine>(script->compiled->function) ==
                                                 method->compiled;
        if (same) return FIRST_SCRIPT_ID + index;
    }
    for (int index = static_cast<int>(BuiltinFunctions.size()) - 1; index >= 0; --index)
        if (BuiltinFunctions[index].routine == method->builtin) return index;
    return -1;
}

WZObjectBase* CCode_GetMethodPrototype(CCode* code) {
    if (!code->statics) code->statics = Method_CreatePrototype();
    return code->statics;
}

void Method_PreparePrototype() {
    if (MethodPrototype) return;
    GC_ClearAtShutdown(MethodPrototype);
    MethodPrototype = Method_CreatePrototype(Method_ToString);
}
