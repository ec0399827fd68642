// The first thing that fails in a test of the interpreter comes with the steps of all code that has run,
// since the fault often shows there.
#include <gtest/gtest.h>

#include <iostream>

#include "script/code.h"
#include "vm/debugging/listing.h"

namespace {

class FailureListings : public testing::EmptyTestEventListener {
    void OnTestStart(const testing::TestInfo&) override { isListed = false; }
    void OnTestPartResult(const testing::TestPartResult& result) override {
        if (!result.failed() || std::exchange(isListed, true)) return;
        for (const CCode* entry = CodeChain; entry; entry = entry->next)
            if (entry->buffer && entry->buffer->usualForm)
                std::cout << "Steps of " << entry->Name() << ":\n" << VM_ListSteps(*entry->buffer->usualForm);
    }

    bool isListed = false;
};

[[maybe_unused]] const bool IS_LISTENING = [] {
    testing::UnitTest::GetInstance()->listeners().Append(new FailureListings);
    return true;
}();

} // namespace
