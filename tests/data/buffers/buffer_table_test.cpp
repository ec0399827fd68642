#include "data/buffers/buffer_table.h"

#include "data/structures/ds_calls.h"
#include "script/variables.h"
#include "value/object_world.h"

namespace {

class BufferTable : public testing::Test {
  protected:
    ~BufferTable() override { Buffer_FreeAll(); }
};

TEST_F(BufferTable, TheLowestFreeNumberIsUsedAgain) {
    int tableSize;
    for (int i = 0; i < 33; ++i) {
        EXPECT_EQ(Buffer_Create(4, buffer_fixed, 1), i);
        EXPECT_EQ(Buffer_CountLive(tableSize), i + 1);
        EXPECT_EQ(tableSize, i < 32 ? 32 : 64);
    }
    Call("buffer_delete", 5);
    Call("buffer_delete", 5);
    Call("buffer_delete", -1);
    EXPECT_EQ(Buffer_Get(5), nullptr);
    for (int number : {20, 2, 32})
        Call("buffer_delete", number);
    for (int number : {2, 5, 20, 32, 33})
        EXPECT_EQ(Buffer_Create(4, buffer_fast, 1), number);
}

TEST_F(BufferTable, BuffersOverMemory) {
    auto* memory = static_cast<uint8_t*>(MemoryManager_Alloc(16));
    memory[15] = 7;
    int fast = Buffer_CreateFromMemory(memory, 16, buffer_fast, 1);
    EXPECT_EQ(Buffer_Get(fast)->position, 16);
    EXPECT_EQ(Buffer_Get(fast)->usedSize, 16);
    EXPECT_EQ(Buffer_Get(fast)->data[15], 7);

    int over = Buffer_CreateFromMemory(memory, 16, buffer_fixed, 1);
    EXPECT_EQ(Buffer_Get(over)->position, 0);
    EXPECT_EQ(Buffer_Get(over)->usedSize, 16);
    Call("buffer_write", over, buffer_u8, 9);
    Buffer_Free(over);
    EXPECT_EQ(memory[0], 9);
    for (int kind : {buffer_grow, buffer_fast}) {
        OwnedBlock<uint8_t[]> owned(static_cast<uint8_t*>(MemoryManager_Alloc(16)));
        Buffer_CreateFromMemory(std::move(owned), 16, kind, 1);
    }
    MemoryManager_Free(memory);
}

TEST_F(BufferTable, GameCodeWritesReadsAndSeeks) {
    int buffer = int(Number("buffer_create", 8, buffer_fixed, 1));
    EXPECT_EQ(Number("buffer_write", buffer, buffer_u16, 515), 0);
    EXPECT_EQ(Number("buffer_write", buffer, buffer_string, "abcde"), 0);
    EXPECT_EQ(Number("buffer_write", buffer, buffer_u8, 1), -2);
    EXPECT_EQ(Number("buffer_seek", buffer, BUFFER_SEEK_START, 1), 1);
    EXPECT_EQ(Call("buffer_read", buffer, buffer_u8).int32, 2);
    EXPECT_EQ(Shown(Call("buffer_read", buffer, buffer_string)), "\"abcde\"");
    EXPECT_EQ(ErrorOfCall("buffer_read", buffer, buffer_u8),
              "Attempting to read from outside the buffer, returning 0");
    Call("buffer_poke", buffer, 2, buffer_text, "X");
    EXPECT_EQ(Shown(Call("buffer_peek", buffer, 2, buffer_text)), "\"Xbcde\"");
    EXPECT_EQ(Shown(Call("buffer_peek", buffer, 8, buffer_u8)), "undefined");
    Call("buffer_seek", buffer, BUFFER_SEEK_START, 0);
    EXPECT_EQ(Number("buffer_read", buffer, 77), 0); // no such type
}

TEST_F(BufferTable, MistakesAreReported) {
    struct Mistake {
        int size, kind, alignment;
        const char* message;
    };
    const Mistake mistakes[] = {
        {-1, buffer_fixed, 1, "buffer_create: Illegal size -1"},
        {16, buffer_grow, 0, "buffer_create: Illegal alignment size 0"},
        {16, buffer_grow, 1025, "buffer_create: Illegal alignment size 1025"},
        {16, 9, 1,
         "Unknown buffer type, should be one of buffer_fixed, buffer_grow, buffer_wrap, buffer_fast, "
         "buffer_vbuffer"},
        {INT32_MAX, buffer_fixed, 1, "Memory allocation failed: Attempting to allocate 2147483647 bytes\n"},
    };
    for (const Mistake& mistake : mistakes)
        EXPECT_EQ(ErrorOfCall("buffer_create", mistake.size, mistake.kind, mistake.alignment),
                  mistake.message);
    EXPECT_EQ(ErrorOfCall("buffer_write", 3, buffer_u8, 1), "Illegal Buffer Index 3");

    int buffer = Buffer_Create(4, buffer_fixed, 1);
    EXPECT_EQ(buffer, 0); // the mistakes took no numbers
    Buffer_Get(buffer)->inUseCount = 2;
    EXPECT_EQ(ErrorOfCall("buffer_delete", buffer), "Cannot delete buffer, it's in use by 2 others");
    EXPECT_NE(Buffer_Get(buffer), nullptr);
}

// --- a struct that is written as a number runs game code ---

class WrittenStruct : public ObjectWorld {};

void Meddle(RValue& result, CInstance*, CInstance*, int, RValue*) {
    EXPECT_THAT(ErrorOfCall("buffer_delete", 0), testing::StartsWith("Cannot delete buffer"));
    Call("buffer_seek", 0, BUFFER_SEEK_START, 1e6);
    result = RValue::Real(42);
}

TEST_F(WrittenStruct, CannotPullTheBufferAway) {
    WZObjectBase* object = NewStruct(GlobalObject, "object");
    object->AddObject("valueOf", JS_NewFunctionObject(Meddle, 0, false), PROPERTY_NORMAL);
    for (int kind : {buffer_fixed, buffer_wrap, buffer_fast}) {
        int buffer = Buffer_Create(8, kind, 1);
        ASSERT_EQ(buffer, 0);
        int answer = int(Number("buffer_write", buffer, buffer_u8, RValue::Object(object)));
        EXPECT_EQ(answer, kind == buffer_wrap ? BUFFER_OK : BUFFER_NO_ROOM);
        Call("buffer_poke", buffer, 7, buffer_u8, RValue::Object(object));
        EXPECT_EQ(Buffer_Get(buffer)->data[7], 42);
        Call("buffer_delete", buffer);
    }
}

} // namespace
