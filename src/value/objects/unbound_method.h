// For calls in which a method is to work on another object than the one that it is bound to.
#pragma once

#include "value/objects/script_object.h"

// It has its own object back when the scope ends, also by an error.
class UnboundMethod {
  public:
    explicit UnboundMethod(CScriptRef& method) : method(method), boundSelf(method.boundSelf) {
        method.boundSelf = RValue::Unset();
    }
    ~UnboundMethod() { method.boundSelf = boundSelf; }
    UnboundMethod(const UnboundMethod&) = delete;
    UnboundMethod& operator=(const UnboundMethod&) = delete;

  private:
    CScriptRef& method;
    const RValue boundSelf;
};
