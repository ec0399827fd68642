// Code that runs for every instance that a target names.
#include "object/events.h"
#include "object/instances/instance_services.h"
#include "support/game_program.h"
#include "value/ref_array.h"

#include <gtest/gtest.h>

namespace {

enum { SHEEP, DOG, CALLER };

// Both answer with the marks of the instances visited, and at the end that of the caller, who is self again.
const std::vector<packer::Script> SCRIPTS = {
    {"visit", R"(
            push.s ""
            pop.v.s global.visited
            push.v argument0
            push.i.e -9
            pushenv end
        each:
            push.g.v global.visited
            push.v self.mark
            add.v.v
            pop.v.v global.visited
            push.v self.mark
            push.v argument1
            set.v.v ==
            bf end
            popenv leave
            b after
        end:
            popenv each
        after:
            push.g.v global.visited
            push.v self.mark
            add.v.v
            ret.v)"},
    {"pairs", R"(
            push.s ""
            pop.v.s global.visited
            push.i obj_sheep
            pushenv end
        each:
            push.i obj_dog
            pushenv end_inner
        each_inner:
            push.g.v global.visited
            push.v other.mark
            add.v.v
            push.v self.mark
            add.v.v
            pop.v.v global.visited
        end_inner:
            popenv each_inner
        end:
            popenv each
            push.g.v global.visited
            push.v self.mark
            add.v.v
            ret.v)"},
    {"take_from", R"(
            push.v argument0
            push.v argument1
            conv.v.i
            pushaf
            ret.v)"},
    {"take_as_global", R"(
            call.i @@Global@@ 0
            conv.v.i
            setowner
            push.i.e 1
            ret.i)"},
};

class WithBlocks : public testing::Test {
  protected:
    WithBlocks() : program(Game()) {
        CurrentInstances = &room;
        ObjectEventLists_Build();
        caller = Add(CALLER, "!");
    }
    ~WithBlocks() override { CurrentInstances = nullptr; }

    static packer::GameBuilder Game() {
        packer::GameBuilder game;
        game.objects = {{.name = "obj_sheep"}, {.name = "obj_dog"}, {.name = "obj_caller"}};
        game.scripts = SCRIPTS;
        return game;
    }
    CInstance* Add(int object, const char* mark) {
        CInstance* instance = Instance_CreateAtDepth(object, 0, 0, 0);
        instance->AddString("mark", mark, 0);
        return instance;
    }
    std::string Visit(double target, const char* last = "") {
        return program.Answer("visit", {RValue::Real(target), RValue::String(last)}, caller);
    }

    Program program;
    RoomInstances room;
    CInstance* caller;
};

TEST_F(WithBlocks, VisitInstancesInOrder) {
    EXPECT_EQ(Visit(SHEEP), "!") << "nobody to visit";
    const CInstance* first = Add(SHEEP, "a");
    EXPECT_EQ(Visit(SHEEP), "a!");
    Add(SHEEP, "b");
    EXPECT_EQ(Visit(SHEEP), "ab!");
    Add(SHEEP, "c");
    EXPECT_EQ(Visit(SHEEP), "cba!") << "more than two come in the opposite order";
    EXPECT_EQ(Visit(TARGET_ALL), "cba!!");
    EXPECT_EQ(Visit(TARGET_SELF), "!!");
    EXPECT_EQ(Visit(TARGET_NOONE), "!");
    EXPECT_EQ(Visit(first->id), "a!");
    EXPECT_EQ(Visit(SHEEP, "b"), "cb!") << "left early";

    Instance_DestroyTarget(caller, caller, first->id, true, false);
    EXPECT_EQ(Visit(first->id), "!");
    EXPECT_EQ(Visit(SHEEP), "bc!");
}

TEST_F(WithBlocks, StandInsideOthers) {
    for (const char* mark : {"a", "b", "c"})
        Add(SHEEP, mark);
    for (const char* mark : {"1", "2"})
        Add(DOG, mark);
    EXPECT_EQ(program.Answer("pairs", {}, caller), "c1c2b1b2a1a2!");
}

TEST_F(WithBlocks, AnInstanceIsItsIdAsAnIndexAndOtherStructsAreNone) {
    ScopedValue list;
    list = ScopedValue::Owning(RValue::Array(RefDynamicArrayOfRValue_Create()));
    list.array->SetLength(caller->id + 1);
    list.array->items[caller->id] = RValue::Real(7);
    const auto take = [&](WZObjectBase* index) {
        return program.Answer("take_from", {ScopedValue::CopyOf(list).Take(), RValue::Object(index)});
    };
    EXPECT_EQ(take(caller), "7");
    EXPECT_EQ(take(GlobalObject), "error: DoConv :1: illegal struct use");
    EXPECT_EQ(program.Answer("take_as_global"), "1") << "any struct can own arrays";
}

} // namespace
