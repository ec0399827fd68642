// A value that frees itself when its scope ends, by a return or by a runtime error. It is an RValue, so it
// can be handed to every routine that fills or reads one.
#pragma once

#include <utility>

#include "value/rvalue.h"

class ScopedValue : public RValue {
  public:
    ScopedValue() : RValue(RValue::Undefined()) {}
    explicit ScopedValue(const char* text) : RValue(RValue::String(text)) {}
    ~ScopedValue() { RValue_Free(*this); }

    // Shares what the value holds.
    static ScopedValue CopyOf(const RValue& value) {
        ScopedValue copy;
        RValue_CopyConstruct(copy, value);
        return copy;
    }
    // Takes over the reference of a value that nobody else will free.
    static ScopedValue Owning(const RValue& value) {
        ScopedValue owner;
        static_cast<RValue&>(owner) = value;
        return owner;
    }

    ScopedValue(ScopedValue&& other) noexcept : RValue(other) {
        static_cast<RValue&>(other) = RValue::Undefined();
    }
    ScopedValue& operator=(ScopedValue&& other) noexcept {
        std::swap(static_cast<RValue&>(*this), static_cast<RValue&>(other));
        return *this;
    }
    ScopedValue(const ScopedValue&) = delete;
    ScopedValue& operator=(const ScopedValue&) = delete;

    // Gives the value away: the receiver frees it.
    RValue Take() { return std::exchange(static_cast<RValue&>(*this), RValue::Undefined()); }
};
