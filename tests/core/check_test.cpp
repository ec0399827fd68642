#include "core/check.h"

#include <gtest/gtest.h>

namespace {

TEST(Check, ABrokenRuleEndsTheProgramButCostsReleaseNothing) {
    int evaluated = 0;
    CHECK_RULE(++evaluated == 1, "true ones go on");
    EXPECT_EQ(evaluated, CHECKS_ARE_ON ? 1 : 0);
    if (!CHECKS_ARE_ON) return;
    EXPECT_DEATH(CHECK_RULE(evaluated == 2, "it counts"), "check_test.*it counts");
}

} // namespace
