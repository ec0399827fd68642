#include "data/save_stream.h"

#include "data/value_stream.h"
#include "value/conversions.h"
#include "value/ref_array.h"

void SaveWriter::Whole(float number) { Write(Real_ToInt32(number)); }
void SaveWriter::Name(const std::string& text) { Write(text.empty() ? std::string(SAVED_NO_NAME) : text); }
void SaveWriter::Value(const RValue& value) { complete &= RValue_Serialise(value, buffer, &objects); }
void SaveWriter::Write(const std::string& text) { complete &= buffer.WriteString(text.c_str()) == BUFFER_OK; }

void SaveReader::Name(std::string& text) {
    Read(text);
    if (text == SAVED_NO_NAME) text.clear();
}

ScopedValue SaveReader::Value() {
    ScopedValue value;
    const size_t length = Remaining();
    auto* rest = const_cast<uint8_t*>(At(Position()).ReadBytes(length));
    Buffer_Standard buffer(rest, static_cast<int>(length), buffer_fixed, 1, false);
    if (!RValue_Deserialise(value, buffer)) Fail("a value is damaged");
    Skip(static_cast<size_t>(buffer.position));
    NumberObjects(value);
    return value;
}

void SaveReader::NumberObjects(RValue& value) {
    if (value.kind == VALUE_ARRAY) {
        for (RValue& item : std::span(value.array->items, value.array->length))
            NumberObjects(item);
    } else if (value.kind == VALUE_OBJECT) {
        value = RValue::Undefined();
        value.int64 = ++objectCount;
    }
}
