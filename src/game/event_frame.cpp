#include "game/event_frame.h"

#include "builtins/maths.h"
#include "game/references.h"
#include "object/instance.h"
#include "script/builtin_functions.h"
#include "script/builtin_variables.h"
#include "script/variables.h"
#include "value/collector/collector.h"
#include "value/comparison.h"
#include "value/ref_array.h"

CompiledFrame* EventFrames = nullptr;

EventFrame::EventFrame(const char* name, CInstance* self, CInstance* other)
    : self(self), other(other), frame{EventFrames, name, 0}, outerArrayOwner(CurrentArrayOwner) {
    EventFrames = &frame;
    CurrentArrayOwner = Array_OwnerMark(self);
}

EventFrame::~EventFrame() {
    CurrentArrayOwner = outerArrayOwner;
    EventFrames = frame.next;
}

const RValue& EventFrame::Own(const LinkedVariableRef& variable) const {
    return self->GetVarRef(variable.id);
}

void EventFrame::SetOwn(const LinkedVariableRef& variable, const RValue& value) const {
    OwnerScope owner(self);
    RValue_Assign(self->GetVarRefForWrite(variable.id), value);
}

static ScopedValue ReadBuiltIn(CInstance* instance, const LinkedVariableRef& variable) {
    ScopedValue value;
    Variable_GetValue(instance, variable.id, WHOLE_VALUE, value);
    return value;
}

ScopedValue EventFrame::BuiltIn(const LinkedVariableRef& variable) const {
    return ReadBuiltIn(self, variable);
}

ScopedValue EventFrame::BuiltInOfOther(const LinkedVariableRef& variable) const {
    return ReadBuiltIn(other, variable);
}

void EventFrame::SetBuiltIn(const LinkedVariableRef& variable, const RValue& value) const {
    Variable_SetValue(self, variable.id, WHOLE_VALUE, value);
}

ScopedValue EventFrame::BuiltInOf(int objectIndex, const LinkedVariableRef& variable) {
    ScopedValue value;
    Variable_GetValueChecked(objectIndex, variable.id, WHOLE_VALUE, value);
    return value;
}

ScopedValue EventFrame::RoomHeight() const {
    ScopedValue height;
    Variable_BuiltIn_Get(self, references::room_height.id, WHOLE_VALUE, height);
    return height;
}

ScopedValue EventFrame::Call(const LinkedFunctionRef& function,
                             std::initializer_list<const RValue*> arguments) const {
    RValue* pointers[4];
    int count = 0;
    for (const RValue* argument : arguments)
        pointers[count++] = const_cast<RValue*>(argument);
    ScopedValue result;
    Function_CallBuiltin(self, other, result, count, function.id, pointers);
    return result;
}

RValue& GlobalVariable(const LinkedVariableRef& variable) { return GlobalObject->GetVarRef(variable.id); }

ScopedValue Larger(const RValue& left, const RValue& right) {
    RValue* both[] = {const_cast<RValue*>(&left), const_cast<RValue*>(&right)};
    ScopedValue result;
    Math_Max(result, 2, both);
    return result;
}

ScopedValue Smaller(const RValue& left, const RValue& right) {
    RValue* both[] = {const_cast<RValue*>(&left), const_cast<RValue*>(&right)};
    ScopedValue result;
    Math_Min(result, 2, both);
    return result;
}

bool IsLess(const RValue& left, const RValue& right) {
    const int order = RValue_Compare(left, right, Math_Epsilon, true);
    return order < 0 && order != NOT_COMPARABLE;
}

bool IsGreater(const RValue& left, const RValue& right) {
    return RValue_Compare(left, right, Math_Epsilon, true) > 0;
}

bool IsAtMost(const RValue& left, const RValue& right) {
    const int order = RValue_Compare(left, right, Math_Epsilon, true);
    return order <= 0 && order != NOT_COMPARABLE;
}
