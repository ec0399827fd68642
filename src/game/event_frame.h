// What every event function of the game is written with: a frame on the call stack that knows the source
// line, the variables of self, and comparisons and calls by the rules of the scripting language.
#pragma once

#include <initializer_list>

#include "script/link_record.h"
#include "value/scoped_value.h"

class CInstance;

// The innermost running event function; the link record tells the engine where to find it.
extern CompiledFrame* EventFrames;

// Lives as long as the event function runs. An error inside it leaves the call stack in order.
class EventFrame {
  public:
    EventFrame(const char* name, CInstance* self, CInstance* other);
    ~EventFrame();
    EventFrame(const EventFrame&) = delete;
    EventFrame& operator=(const EventFrame&) = delete;

    void Line(int32_t line) { frame.line = line; }

    // Variables that the game itself gave to self.
    const RValue& Own(const LinkedVariableRef& variable) const;
    void SetOwn(const LinkedVariableRef& variable, const RValue& value) const;

    // Built-in variables of self, of other, and of another object's first instance.
    ScopedValue BuiltIn(const LinkedVariableRef& variable) const;
    ScopedValue BuiltInOfOther(const LinkedVariableRef& variable) const;
    void SetBuiltIn(const LinkedVariableRef& variable, const RValue& value) const;
    static ScopedValue BuiltInOf(int objectIndex, const LinkedVariableRef& variable);
    ScopedValue RoomHeight() const;

    ScopedValue Call(const LinkedFunctionRef& function,
                     std::initializer_list<const RValue*> arguments = {}) const;

    CInstance* const self;
    CInstance* const other;

  private:
    CompiledFrame frame;
    const int64_t outerArrayOwner;
};

// Stays valid while the game runs: cells of global variables never move.
RValue& GlobalVariable(const LinkedVariableRef& variable);

ScopedValue Larger(const RValue& left, const RValue& right);
ScopedValue Smaller(const RValue& left, const RValue& right);

// All false for values that cannot be compared.
bool IsLess(const RValue& left, const RValue& right);
bool IsGreater(const RValue& left, const RValue& right);
bool IsAtMost(const RValue& left, const RValue& right);

inline ScopedValue Sum(const RValue& left, const RValue& right) {
    ScopedValue sum = ScopedValue::CopyOf(left);
    sum += right;
    return sum;
}
inline ScopedValue Difference(const RValue& left, const RValue& right) {
    ScopedValue difference = ScopedValue::CopyOf(left);
    difference -= right;
    return difference;
}
