#include "value/object_world.h"

#include <cstring>

#include "value/ref_array.h"
#include "value/scoped_value.h"

namespace {

class Value : public ObjectWorld {};
TEST_F(Value, AssigningSurvivesWhateverSourceAndTargetShare) {
    ScopedValue text("text");
    RValue_Assign(text, text);
    EXPECT_STREQ(RValue_GetText(text), "text");
    EXPECT_EQ(text.string->Holders(), 1);

    ScopedValue array = ScopedValue::Owning(RValue::Array(RefDynamicArrayOfRValue_Create()));
    array.array->Push(ScopedValue("inner"));
    RefDynamicArrayOfRValue* outer = array.array;
    RValue_Assign(array, outer->items[0]); // the source lives in what the target lets go of
    EXPECT_STREQ(RValue_GetText(array), "inner");
    EXPECT_EQ(array.string->Holders(), 2);
    EXPECT_EQ(outer->refCount, 0);
}

TEST_F(Value, MarksInTheKindWordAreKeptAndIgnored) {
    constexpr uint32_t OWNED_LIST = 0x80000000;
    ScopedValue marked("text");
    marked.kind |= OWNED_LIST;
    ScopedValue copy = ScopedValue::CopyOf(marked);
    EXPECT_EQ(copy.kind, VALUE_STRING | OWNED_LIST);
    EXPECT_EQ(copy.string->Holders(), 2);
    EXPECT_STREQ(RValue_GetText(copy), "text");
    EXPECT_STREQ(RValue_KindName(copy), "string");
}

TEST_F(Value, OwnedPointersAreDeletedOnce) {
    static int deleted = 0;
    struct Counted : ValueOwned {
        ~Counted() override { ++deleted; }
    };
    {
        ScopedValue owner = ScopedValue::Owning(RValue::Ptr(static_cast<ValueOwned*>(new Counted)));
        owner.flags = VALUE_OWNS_POINTER;
        ScopedValue copy = ScopedValue::CopyOf(owner);
        EXPECT_EQ(copy.pointer, owner.pointer);
    }
    EXPECT_EQ(deleted, 1);
}

TEST_F(Value, SettingAStringToItsOwnText) {
    ScopedValue text("own text");
    RValue_SetString(text, text.string->Text());
    EXPECT_STREQ(RValue_GetText(text), "own text");

    ScopedValue other;
    RValue_SetStringRecord(other, text.string);
    RValue_SetStringRecord(other, other.string);
    EXPECT_EQ(text.string->Holders(), 2);
}

TEST_F(Value, ReadsTheInterpretersTypedSlots) {
    auto read = [](int type, auto item, RValue& out) {
        uint8_t slot[24] = {};
        memcpy(slot + 4, &item, sizeof(item)); // slots need not be aligned
        return RValue_FromTyped(out, type, slot + 4) - (slot + 4);
    };
    RValue value = RValue::Unset();
    EXPECT_EQ(read(0, 2.5, value), 8);
    EXPECT_EQ(value.real, 2.5);
    EXPECT_EQ(read(1, 1.5f, value), 4);
    EXPECT_EQ(value.real, 1.5);
    EXPECT_EQ(read(2, int32_t(-7), value), 4);
    EXPECT_EQ(value.real, -7);
    EXPECT_EQ(read(3, int64_t(1) << 40, value), 8);
    EXPECT_EQ(value.real, 0x1p40);
    EXPECT_EQ(value.kind, VALUE_REAL);
    EXPECT_EQ(read(4, int32_t(1), value), 4);
    EXPECT_EQ(value.kind, VALUE_BOOL);
    EXPECT_EQ(value.real, 1);
    EXPECT_EQ(read(5, RValue::Int64(9), value), 16);
    EXPECT_EQ(value.kind, VALUE_INT64);
    EXPECT_EQ(read(9, 0, value), 0);
    EXPECT_EQ(value.kind, VALUE_UNDEFINED);
    value = RValue::Real(1);
    EXPECT_EQ(read(7, 0, value), 0);
    EXPECT_EQ(value.real, 1);
}

} // namespace
