#include <memory>
#include <random>

#include "data/value_stream.h"
#include "script/variables.h"
#include "value/object_world.h"
#include "value/ref_array.h"
#include "value/scoped_value.h"

namespace {

class ValueStream : public ObjectWorld {};
ScopedValue Array() { return ScopedValue::Owning(RValue::Array(RefDynamicArrayOfRValue_Create())); }

ScopedValue Restore(IBuffer& buffer, bool expected = true) {
    buffer.Seek(BUFFER_SEEK_START, 0);
    ScopedValue value("released first");
    EXPECT_EQ(RValue_Deserialise(value, buffer), expected);
    return value;
}

ScopedValue RoundTrip(const RValue& value, int bytes) {
    Buffer_Standard buffer;
    EXPECT_TRUE(RValue_Serialise(value, buffer));
    EXPECT_EQ(buffer.usedSize, bytes);
    return Restore(buffer);
}

TEST_F(ValueStream, ValuesSurvive) {
    EXPECT_EQ(RoundTrip(RValue::Real(2.5), 12).real, 2.5);
    EXPECT_EQ(RoundTrip(RValue::Int32(-7), 8).int32, -7);
    EXPECT_EQ(RoundTrip(RValue::Int64(INT64_MIN), 12).int64, INT64_MIN);
    EXPECT_EQ(RoundTrip(RValue::Bool(true), 12).kind, VALUE_BOOL);
    EXPECT_EQ(RoundTrip(RValue::Undefined(), 4).kind, VALUE_UNDEFINED);
    EXPECT_EQ(RoundTrip(RValue::Unset(), 4).kind, VALUE_UNSET);
    EXPECT_EQ(RoundTrip(RValue::Array(nullptr), 8).array->length, 0);

    ScopedValue array = Array();
    ScopedValue inner = Array();
    array.array->Push(ScopedValue("a"));
    inner.array->Push(ScopedValue("bc"));
    array.array->Push(inner);
    ScopedValue object = ScopedValue::Owning(RValue::Object(inner.object));
    array.array->Push(object);
    ScopedValue restored = RoundTrip(array, 4 + 4 + 6 + (4 + 4 + 7) + 4);
    ASSERT_EQ(restored.array->length, 3);
    EXPECT_EQ(restored.array->refCount, 1);
    EXPECT_EQ(restored.array->owner, 0);
    EXPECT_STREQ(RValue_GetText(restored.array->items[1].array->items[0]), "bc");
    EXPECT_EQ(restored.array->items[2].kind, VALUE_OBJECT);
    EXPECT_EQ(restored.array->items[2].object, nullptr);
}

TEST_F(ValueStream, RestoredArraysStayAliveInTheirObject) {
    Buffer_Standard buffer;
    {
        ScopedValue array = Array();
        array.array->Push(ScopedValue("kept"));
        EXPECT_TRUE(RValue_Serialise(array, buffer));
    }
    buffer.Seek(BUFFER_SEEK_START, 0);
    RValue& member = GlobalObject->GetVarByName("restored");
    {
        OwnerScope owner(GlobalObject);
        EXPECT_TRUE(RValue_Deserialise(member, buffer));
    }
    const int before = ObjectCount();
    GC_CollectGenerations(0); // the global object is too old to be looked at
    EXPECT_EQ(ObjectCount(), before - 1) << "only the first array is gone";
    ASSERT_EQ(member.array->length, 1);
    EXPECT_STREQ(RValue_GetText(member.array->items[0]), "kept");
}

TEST_F(ValueStream, AddressesOfEarlierRunsAreForgotten) {
    int64_t address = int64_t(1) << 40;
    EXPECT_EQ(RoundTrip(RValue::Ptr(reinterpret_cast<void*>(address)), 12).pointer, nullptr);
    EXPECT_EQ(RoundTrip(RValue::Ptr(reinterpret_cast<void*>(17)), 12).int64, 17); // a texture id
    EXPECT_EQ(RoundTrip(RValue::Ptr(reinterpret_cast<void*>(-1)), 12).int64, -1); // pointer_invalid
}

TEST_F(ValueStream, ArraysWithinThemselvesEnd) {
    ScopedValue array = Array();
    array.array->Push(array);
    array.array->Push(RValue::Real(1));
    ScopedValue restored = RoundTrip(array, 4 + 4 + 4 + 12);
    EXPECT_EQ(restored.array->items[0].kind, VALUE_UNDEFINED);
    EXPECT_EQ(restored.array->items[1].real, 1);
    array.array->SetLength(0);
}

TEST_F(ValueStream, DamagedDataIsRefused) {
    auto words = [](std::initializer_list<int64_t> list) {
        auto buffer = std::make_unique<Buffer_Standard>();
        for (int64_t word : list)
            buffer->Write(buffer_u32, RValue::Int64(word));
        buffer->Resize(buffer->usedSize);
        return buffer;
    };
    Restore(*words({}), false);
    Restore(*words({VALUE_REAL, 1}), false);        // half a number
    Restore(*words({VALUE_ARRAY, 3, 5, 5}), false); // more elements than data
    Restore(*words({VALUE_ARRAY, -1}), false);
    Restore(*words({VALUE_ARRAY, 0x7FFFFFFF}), false);
    EXPECT_EQ(Restore(*words({77})).kind, VALUE_UNDEFINED); // no such kind
    EXPECT_EQ(Restore(*words({0x80000001})).kind, VALUE_UNDEFINED);

    Buffer_Standard deep;
    for (int i = 0; i < 1'000'000; ++i) { // each an array of one element
        deep.Write(buffer_u32, RValue::Int64(VALUE_ARRAY));
        deep.Write(buffer_u32, RValue::Int64(1));
    }
    Restore(deep, false);
}

TEST_F(ValueStream, AnyDamageEndsCleanly) {
    ScopedValue array = Array();
    for (int i = 0; i < 8; ++i) {
        ScopedValue inner = Array();
        inner.array->Push(ScopedValue("text"));
        inner.array->Push(RValue::Int32(i));
        array.array->Push(inner);
    }
    Buffer_Standard intact;
    ASSERT_TRUE(RValue_Serialise(array, intact));
    std::mt19937 random(1);
    for (int round = 0; round < 20'000; ++round) {
        Buffer_Standard damaged(intact.usedSize, buffer_fixed, 1);
        damaged.WriteBlock(intact.data, 1, intact.usedSize);
        for (int i = 0; i < 3; ++i)
            damaged.data[random() % damaged.size] =
                static_cast<uint8_t>(random() % 4 ? random() % 15 : random());
        damaged.Resize(random() % damaged.size + 1);
        damaged.Seek(BUFFER_SEEK_START, 0);
        ScopedValue value;
        if (!RValue_Deserialise(value, damaged)) {
            EXPECT_EQ(value.kind, VALUE_UNDEFINED);
        }
    }
}

} // namespace
