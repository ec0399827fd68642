// The bytes of a saved game: numbers, texts and script values without gaps or tags. Writer and reader are
// called alike, so that one list of fields serves both and the two cannot drift apart. A flag takes four
// bytes, like every other number.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "core/byte_reader.h"
#include "data/buffers/byte_buffer.h"
#include "value/scoped_value.h"

// What saves hold beyond the first ones. Each save names its layout, and older ones stay readable: whoever
// adds a field gives it the newest layout, or the next one once games with that are out.
enum class SaveLayout : int32_t {
    first,
    arranged, // the order of things and their numbers, which instances know each other, how a room was
              // beginning
    resumed,  // what a game that goes on in another run or after an update needs
    newest = resumed,
};

class SaveWriter {
  public:
    template<class... Field> void operator()(const Field&... fields) { (Write(fields), ...); }
    template<class... Field> void Added(SaveLayout, const Field&... fields) { (Write(fields), ...); }
    void Count(size_t count) { Write(static_cast<int32_t>(count)); }
    void Whole(float number);           // without its fraction
    void Name(const std::string& text); // an empty one stands for none
    void Value(const RValue& value);

    IBuffer& Buffer() { return buffer; }
    std::span<const uint8_t> Bytes() const { return {buffer.data, static_cast<size_t>(buffer.position)}; }
    // Structs, methods and instances in the values so far, of which those tell only that they were there.
    const std::vector<WZObjectBase*>& Objects() const { return objects; }
    bool IsComplete() const { return complete; } // false when memory ran out

  private:
    void Write(bool flag) { Write(int32_t(flag)); }
    void Write(int16_t number) { Write(buffer_s16, RValue::Real(number)); }
    void Write(int32_t number) { Write(buffer_s32, RValue::Real(number)); }
    void Write(uint32_t number) { Write(buffer_u32, RValue::Int64(number)); }
    void Write(float number) { Write(buffer_f32, RValue::Real(number)); }
    void Write(double number) { Write(buffer_f64, RValue::Real(number)); }
    void Write(const std::string& text);
    void Write(int type, const RValue& value) { complete &= buffer.Write(type, value) == BUFFER_OK; }

    Buffer_Standard buffer{128 * 1024, buffer_grow, 1};
    std::vector<WZObjectBase*> objects;
    bool complete = true;
};

// What a name that is none is written as.
constexpr const char* SAVED_NO_NAME = "\x04";

// Whatever is wrong with the bytes leaves as DamagedData.
class SaveReader : public ByteReader {
  public:
    explicit SaveReader(const ByteReader& bytes) : ByteReader(bytes) {}

    template<class... Field> void operator()(Field&... fields) { (Read(fields), ...); }
    // Fields that older saves do not have: those leave them as they are.
    template<class... Field> void Added(SaveLayout since, Field&... fields) {
        if (Has(since)) (Read(fields), ...);
    }
    bool Has(SaveLayout since) const { return layout >= since; }
    SaveLayout layout = SaveLayout::first;
    void Whole(float& number) { number = static_cast<float>(ReadInt32()); }
    void Name(std::string& text);
    // Nothing holds its arrays yet: it must find its place before the collector runs again. Objects in it
    // read as undefined, with a payload: their number among all in the save, from 1.
    ScopedValue Value();
    int32_t ObjectCount() const { return objectCount; }

  private:
    void Read(bool& flag) { flag = ReadBool32(); }
    void Read(int32_t& number) { number = ReadInt32(); }
    void Read(uint32_t& number) { number = ReadUInt32(); }
    void Read(float& number) { number = ReadFloat(); }
    void Read(double& number) { number = ReadDouble(); }
    void Read(std::string& text) { text = ReadText(); }
    void NumberObjects(RValue& value);

    int32_t objectCount = 0;
};

// 0 for a value that was none.
inline int64_t SavedObject_Number(const RValue& value) {
    return value.kind == VALUE_UNDEFINED ? value.int64 : 0;
}
