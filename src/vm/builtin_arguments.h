// The arguments of a built-in function that interpreted code calls. Built-ins may read sixteen of them
// however few they were given, so they get them in a place of their own, where undefined follows. That place
// keeps itself ready: whoever leaves it makes undefined again what he used.
#pragma once

#include <algorithm>

#include "script/builtin_functions.h"
#include "value/arguments.h"
#include "vm/frame.h"

// What a built-in function changes while it runs, put back by whatever way it is left.
class VMBuiltinCall {
  public:
    VMBuiltinCall(VMExecFrame& frame, const BuiltinFunction& function)
        : chain(*frame.frameChain), functionBefore(CurrentBuiltin),
          ownerBefore(CurrentArrayOwner), link{chain, function.name.c_str(), -1} {
        CurrentBuiltin = &function;
        chain = &link;
    }
    ~VMBuiltinCall() {
        chain = link.next;
        CurrentArrayOwner = ownerBefore;
        CurrentBuiltin = functionBefore;
        Arg_ResetStringScratch();
    }
    VMBuiltinCall(const VMBuiltinCall&) = delete;
    VMBuiltinCall& operator=(const VMBuiltinCall&) = delete;

  private:
    CompiledFrame*& chain;
    const BuiltinFunction* functionBefore;
    int64_t ownerBefore;
    CompiledFrame link;
};

// `place` holds nothing yet, and is a holder of its own afterwards.
inline void VM_TakeArgument(VMCallRecord& record, const VMBuiltinSite::Argument& argument, RValue& place) {
    RValue& given = argument.place.In(&record);
    VM_CopyValue(place, given);
    if (argument.isTaken)
        given = RValue::Undefined(); // an error lets go of every intermediate value
    else if (!VM_Share(place))
        RValue_AddRef(place);
}

class VMBuiltinArguments {
  public:
    // Takes the values over from where the caller put them.
    VMBuiltinArguments(const RValue* given, int count) : VMBuiltinArguments(count) {
        for (int index = 0; index < count; ++index)
            VM_CopyValue(values[index], given[index]);
    }
    VMBuiltinArguments(VMCallRecord& record, const VMBuiltinSite& site)
        : VMBuiltinArguments(static_cast<int>(site.arguments.size())) {
        RValue* place = values;
        for (const VMBuiltinSite::Argument& argument : site.arguments)
            VM_TakeArgument(record, argument, *place++);
    }
    ~VMBuiltinArguments() {
        for (int index = 0; index < count; ++index) {
            VM_Drop(values[index]);
            values[index] = RValue::Undefined();
        }
        area.next = values;
    }
    VMBuiltinArguments(const VMBuiltinArguments&) = delete;
    VMBuiltinArguments& operator=(const VMBuiltinArguments&) = delete;

    RValue* Values() { return values; }
    int Count() const { return count; }

  private:
    static constexpr int FEWEST_PLACES = 16;

    explicit VMBuiltinArguments(int count) : count(count) {
        const int places = std::max(count, FEWEST_PLACES);
        if (area.ready - area.next < places) MakeReady(places);
        values = area.next;
        area.next += places;
    }
    static void MakeReady(int places);

    // Everything from `next` to `ready` is undefined.
    struct Area {
        RValue* next;
        RValue* ready;
        RValue* end;
    };
    static inline Area area = {};

    RValue* values;
    int count;
};
