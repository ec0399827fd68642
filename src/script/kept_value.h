// A script value that something holds which is no script object itself: the scripts of a layer or a camera.
// The collector does not know such holders, so a proxy in its root container marks what the value refers to.
#pragma once

#include "value/rvalue.h"

class KeptValueProxy;

class KeptValue {
  public:
    explicit KeptValue(const RValue& plain = RValue::Undefined()) : value(plain) {} // a number or the like
    ~KeptValue();
    KeptValue(const KeptValue&) = delete;
    KeptValue& operator=(const KeptValue&) = delete;

    const RValue& Get() const { return value; }
    void Set(const RValue& newValue); // shares what that holds

  private:
    friend KeptValueProxy;
    RValue value;
    KeptValueProxy* proxy = nullptr; // made for the first value that the collector frees
};

// Whether a value can be one of these scripts: a number or a method. Anything else is a runtime error that
// names the function.
void CheckScriptReference(const RValue& value, const char* function);
// Whether it names a script at all: a number below 0 does not.
bool ScriptReference_IsSet(const RValue& value);
