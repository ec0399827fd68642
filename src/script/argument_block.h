// The arguments of one call as routines want them: contiguous, with undefined behind the given ones up to 16.
// Short lists live on the native stack, long ones on the heap. Holds plain values: whoever fills it with
// counted copies calls Release.
#pragma once

#include "value/rvalue.h"

class ArgumentBlock {
  public:
    explicit ArgumentBlock(int count);
    ~ArgumentBlock();
    ArgumentBlock(const ArgumentBlock&) = delete;
    ArgumentBlock& operator=(const ArgumentBlock&) = delete;

    RValue* Values() { return values; }
    RValue& operator[](int index) { return values[index]; }
    int Count() const { return count; }
    void Release();

  private:
    static constexpr int SHORT_LIST = 16;
    RValue shortList[SHORT_LIST];
    RValue* values = shortList;
    int count;
};
