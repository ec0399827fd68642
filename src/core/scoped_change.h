// Gives a variable another value until the scope ends, by whatever way:
//
//     const ScopedChange relative(RelativeFlag, false);
//
// Such scopes can be open within each other: each puts back what it has found.
#pragma once

#include <type_traits>
#include <utility>

template<class Value> class ScopedChange {
  public:
    [[nodiscard]] ScopedChange(Value& variable, std::type_identity_t<Value> value)
        : variable(variable), before(std::exchange(variable, value)) {}
    ~ScopedChange() { variable = before; }
    ScopedChange(const ScopedChange&) = delete;
    ScopedChange& operator=(const ScopedChange&) = delete;

  private:
    Value& variable;
    const Value before;
};
