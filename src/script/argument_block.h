// The arguments of one call as routines want them: contiguous, with undefined behind the given ones up to 16.
// Short lists live on the native stack, long ones on the heap.
#pragma once

#include <algorithm>
#include <memory>
#include <vector>

#include "value/rvalue.h"

class ArgumentBlock {
  public:
    explicit ArgumentBlock(int count) : count(count) {
        if (count > SHORT_LIST) {
            longList = std::make_unique_for_overwrite<RValue[]>(count);
            values = longList.get();
        }
        std::fill(values, values + std::max(count, SHORT_LIST), RValue::Undefined());
    }
    ArgumentBlock(const ArgumentBlock&) = delete;
    ArgumentBlock& operator=(const ArgumentBlock&) = delete;

    RValue* Values() { return values; }
    RValue& operator[](int index) { return values[index]; }
    int Count() const { return count; }

  private:
    static constexpr int SHORT_LIST = 16;

    RValue shortList[SHORT_LIST];
    std::unique_ptr<RValue[]> longList;
    RValue* values = shortList;
    int count;
};

// The same, for arguments that are holders of their own and are released after the call.
class ArgumentCopies : public ArgumentBlock {
  public:
    using ArgumentBlock::ArgumentBlock;
    ~ArgumentCopies() {
        for (int index = 0; index < Count(); ++index)
            RValue_Free((*this)[index]);
    }
};

// Arguments in the form of compiled routines: pointers to values that lie elsewhere.
class ArgumentPointers {
  public:
    ArgumentPointers(int count, RValue* values) : pointers(count) {
        for (int index = 0; index < count; ++index)
            pointers[index] = &values[index];
    }
    RValue** Values() { return pointers.data(); }

  private:
    std::vector<RValue*> pointers;
};
