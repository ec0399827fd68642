// The arguments of a built-in function that interpreted code calls. Built-ins may read sixteen of them
// however few they were given, so they get them in a place of their own, where undefined follows. That place
// keeps itself ready: whoever leaves it makes undefined again what he used.
#pragma once

#include "value/rvalue.h"

class VMBuiltinArguments {
  public:
    // Takes the values over from where the caller put them.
    VMBuiltinArguments(const RValue* given, int count);
    ~VMBuiltinArguments();
    VMBuiltinArguments(const VMBuiltinArguments&) = delete;
    VMBuiltinArguments& operator=(const VMBuiltinArguments&) = delete;

    RValue* Values() { return values; }

  private:
    RValue* values;
    int count;
};
