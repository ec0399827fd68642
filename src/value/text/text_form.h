// The engine's one way of showing any value as text, used by string(), text arguments, messages and JSON.
#pragma once

#include <string>

#include "value/rvalue.h"

// Structs run their toString. A container within itself shows as a warning instead of going on for ever.
void RValue_AppendAsText(std::string& text, const RValue& value);
RefString* Real_ToString(double number); // the same text as a string, of which the caller is a holder
inline std::string RValue_AsText(const RValue& value) {
    std::string text;
    RValue_AppendAsText(text, value);
    return text;
}
// The same, but undefined is a runtime error.
void TextBuffer_AppendValue(std::string& text, const RValue& value);

// The arrays and objects whose text is being made, innermost last. Entering is undone in reverse order.
void ToText_EnterContainer(const void* container);
bool ToText_IsVisited(const void* container);
void ToText_LeaveContainer(const void* container);

class ToTextScope {
  public:
    explicit ToTextScope(const void* container) : container(container) { ToText_EnterContainer(container); }
    ~ToTextScope() { ToText_LeaveContainer(container); }
    ToTextScope(const ToTextScope&) = delete;
    ToTextScope& operator=(const ToTextScope&) = delete;

  private:
    const void* container;
};

// The error of an operator that cannot take its operands.
void RValue_TypeError(const char* operatorText, const RValue& left, const RValue& right);

// `count` becomes the text repeated that many times.
void RValue_RepeatString(RValue& count, const RValue& string);
