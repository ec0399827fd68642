#include "value/object_world.h"

#include "support/runtime_error.h"
#include "value/collector/collector.h"
#include "value/ref_array.h"
#include "value/scoped_value.h"

namespace {

class Array : public ObjectWorld {};
class PropertyAccessor : public ObjectWorld {};
// Whose code runs. The tests put back what they change.
struct OwnerOfCode {
    explicit OwnerOfCode(int64_t owner) : before(CurrentArrayOwner) { CurrentArrayOwner = owner; }
    ~OwnerOfCode() { CurrentArrayOwner = before; }
    int64_t before;
};

double Element(RValue& array, int index) {
    ScopedValue element;
    return Array_GetIndexed(element, array, nullptr, index) ? element.real : -1;
}

TEST_F(Array, WritingPastTheEndLeavesZeros) {
    ScopedValue value = ScopedValue::Owning(RValue::Real(3)); // becomes an array
    Array_SetIndexed(value, RValue::Real(7), nullptr, 5);
    ASSERT_EQ(value.kind, VALUE_ARRAY);
    EXPECT_EQ(value.array->length, 6);
    for (int i = 0; i < 5; ++i)
        EXPECT_EQ(value.array->items[i].kind, VALUE_REAL);
    EXPECT_EQ(Element(value, 4), 0);
    EXPECT_EQ(Element(value, 5), 7);

    value.array->SetLength(2); // spare room keeps nothing of what was there
    value.array->SetLength(6);
    EXPECT_EQ(Element(value, 5), 0);
}

TEST_F(Array, SharedArraysAreCopiedWhenAnotherOwnerWrites) {
    ScopedValue first;
    {
        OwnerOfCode owner(1);
        Array_SetIndexed(first, ScopedValue("old"), nullptr, 0);
    }
    ScopedValue second = ScopedValue::CopyOf(first);
    {
        OwnerOfCode owner(1); // the array's own: written in place although it is shared
        Array_SetIndexed(second, ScopedValue("both"), nullptr, 0);
        EXPECT_EQ(second.array, first.array);
    }
    OwnerOfCode owner(2);
    Array_SetIndexed(second, ScopedValue("new"), nullptr, 0);
    EXPECT_STREQ(RValue_GetText(first.array->items[0]), "both");
    EXPECT_STREQ(RValue_GetText(second.array->items[0]), "new");
    EXPECT_EQ(first.array->refCount, 1);
    EXPECT_EQ(second.array->owner, 2);

    ArrayCopyOnWrite = false;
    ScopedValue third = ScopedValue::CopyOf(first);
    Array_SetIndexed(third, ScopedValue("in place"), nullptr, 0);
    ArrayCopyOnWrite = true;
    EXPECT_EQ(third.array, first.array);
}

TEST_F(Array, BadIndexesAreRecordedForTheCaller) {
    ScopedValue array = ScopedValue::Owning(RValue::Array(RefDynamicArrayOfRValue_Create()));
    Array_PushValue(array, RValue::Real(1));
    ScopedValue result("old");
    for (int index : {-1, 1, INT32_MAX}) {
        IndexOutOfRange = {};
        EXPECT_FALSE(Array_GetIndexed(result, array, nullptr, index));
        EXPECT_TRUE(IndexOutOfRange.set);
        EXPECT_EQ(IndexOutOfRange.index, index);
        EXPECT_EQ(IndexOutOfRange.length, 1);
        EXPECT_EQ(result.kind, VALUE_REAL);
        EXPECT_EQ(result.real, 0);
    }
    // One more element than a length can count.
    for (int index : {-1, INT32_MAX}) {
        IndexOutOfRange = {};
        Array_SetIndexed(array, RValue::Real(2), nullptr, index);
        EXPECT_TRUE(IndexOutOfRange.set);
        EXPECT_EQ(array.array->length, 1);
    }
    IndexOutOfRange = {};
    ScopedValue number = ScopedValue::Owning(RValue::Real(5));
    EXPECT_EQ(ErrorOf([&] { Array_GetIndexed(result, number, nullptr, 0); }),
              "trying to index a variable which is not an array");
    EXPECT_TRUE(Array_GetIndexed(result, number, nullptr, WHOLE_VALUE));
    EXPECT_EQ(result.real, 5);
}

TEST_F(Array, ReferencesToElementsMakeNestedArrays) {
    ScopedValue outer;
    ScopedValue reference;
    ASSERT_TRUE(Array_GetIndexed(reference, outer, nullptr, 2, true, true));
    ASSERT_EQ(reference.kind, VALUE_PTR);
    EXPECT_EQ(LastReferencedArray, outer.array);
    Array_SetIndexed(*static_cast<RValue*>(reference.pointer), RValue::Real(9), nullptr, 1);
    ASSERT_EQ(outer.array->length, 3);
    EXPECT_EQ(Element(outer.array->items[2], 1), 9);
    EXPECT_FALSE(Array_GetIndexed(reference, outer, nullptr, 3, true, false));
}

TEST_F(Array, AnElementOfItsOwnCanBeStoredWhileItGrows) {
    ScopedValue array = ScopedValue::Owning(RValue::Array(RefDynamicArrayOfRValue_Create()));
    array.array->Push(ScopedValue("seed"));
    for (int i = 1; i < 100; ++i) {
        if (i % 2)
            array.array->Push(array.array->items[0]);
        else
            Array_SetElement(array, array.array->items[0], nullptr, i);
    }
    EXPECT_EQ(array.array->items[0].string->Holders(), 100);
    EXPECT_STREQ(RValue_GetText(array.array->items[99]), "seed");

    RValue* itself = &array.array->items[3];
    Array_SetElement(array, *itself, nullptr, 3);
    EXPECT_EQ(itself->string->Holders(), 100);
}

TEST_F(Array, ImmutableOnesRefuseWrites) {
    ScopedValue array = ScopedValue::Owning(RValue::Array(RefDynamicArrayOfRValue_Create()));
    array.array->arrayFlags = ARRAY_IMMUTABLE;
    EXPECT_EQ(ErrorOf([&] { Array_SetIndexed(array, RValue::Real(1), nullptr, 0); }),
              "Unable to write to immutable array");
    EXPECT_EQ(array.array->length, 0);
}

TEST_F(Array, MadeFromListsOfNumbersAndTexts) {
    ScopedValue reals;
    Array_CreateReals(reals, 3, 1.0, 2.0, 3.0);
    EXPECT_EQ(Element(reals, 2), 3);
    ScopedValue mixed;
    Array_CreateMixed(mixed, 2, 0.0, "text", 5.0, nullptr);
    EXPECT_STREQ(RValue_GetText(mixed.array->items[0]), "text");
    EXPECT_EQ(Element(mixed, 1), 5);
    EXPECT_EQ(RValue_GetArrayElementPtr(mixed, 2), nullptr);
}

// --- property accessors ---

WZObjectBase* CalledFor;
RValue StoredValue;
int64_t StoredIndex;

void GetIndexTimesTen(CInstance* self, CInstance*, RValue& result, int, RValue** args) {
    CalledFor = reinterpret_cast<WZObjectBase*>(self);
    result = RValue::Real(static_cast<double>(args[0]->int64) * 10);
}

void Store(CInstance*, CInstance*, RValue&, int argc, RValue** args) {
    StoredValue = *args[0];
    StoredIndex = args[argc]->int64;
}

TEST_F(PropertyAccessor, RunsItsRoutinesWhereverItStands) {
    WZObjectBase* self = RefDynamicArrayOfRValue_Create();
    WZObjectBase* target = RefDynamicArrayOfRValue_Create();
    ScopedValue bound = ScopedValue::Owning(RValue::Object(Property_Create(target, GetIndexTimesTen, Store)));
    ScopedValue dynamic =
        ScopedValue::Owning(RValue::Object(Property_Create(nullptr, GetIndexTimesTen, nullptr)));

    ScopedValue result;
    EXPECT_TRUE(Array_GetIndexed(result, bound, self, 4));
    EXPECT_EQ(result.real, 40);
    EXPECT_EQ(CalledFor, target);
    EXPECT_TRUE(Array_GetIndexed(result, dynamic, self, WHOLE_VALUE));
    EXPECT_EQ(CalledFor, self);

    Array_SetIndexed(bound, RValue::Real(8), self, 3);
    EXPECT_EQ(StoredValue.real, 8);
    EXPECT_EQ(StoredIndex, 3);
    EXPECT_EQ(bound.kind, VALUE_OBJECT);

    ScopedValue array = ScopedValue::Owning(RValue::Array(RefDynamicArrayOfRValue_Create()));
    array.array->Push(bound);
    EXPECT_TRUE(Array_GetIndexed(result, array, self, 0));
    EXPECT_EQ(result.real, 0);
    Array_SetElement(array, RValue::Real(6), self, 0);
    EXPECT_EQ(StoredValue.real, 6);

    EXPECT_EQ(ErrorOf([&] { Array_GetIndexed(result, dynamic, nullptr, 0); }),
              "Dynamically bound property called with NULL self");
    EXPECT_EQ(ErrorOf([&] { Array_SetIndexed(dynamic, result, self, 0); }), "Unable to set property");
}

} // namespace
