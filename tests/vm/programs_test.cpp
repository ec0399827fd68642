// Programs of some length, as a compiler would write them.
#include "program.h"

TEST(Programs, LoopsAndRecursion) {
    Program program({{"fib", R"(
            arguments 1
                push.v slot.0
                push.i.e 2
                set.i.v <
                bf again
                push.v slot.0
                ret.v
            again:
                push.v slot.0
                push.i.e 1
                sub.i.v
                call.i fib 1
                push.v slot.0
                push.i.e 2
                sub.i.v
                call.i fib 1
                add.v.v
                ret.v)"},
                     {"sum", R"(
            arguments 1
                push.i.e 0
                pop.v.i local.total
                push.i.e 0
                pop.v.i local.i
            next:
                push.v local.i
                push.v slot.0
                set.v.v <
                bf end
                push.l.v local.total
                push.l.v local.i
                push.i.e 2
                mul.i.v
                add.v.v
                pop.v.v local.total
                push.l.v local.i
                push.i.e 1
                add.i.v
                pop.v.v local.i
                b next
            end:
                push.l.v local.total
                ret.v)"}});
    EXPECT_EQ(program.Answer("fib", {RValue::Real(15)}), "610");
    EXPECT_EQ(program.Answer("sum", {RValue::Real(1000)}), "999000");
}
