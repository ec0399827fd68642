#include <charconv>
#include <cinttypes>
#include <cmath>
#include <cstdio>
#include <string_view>
#include <utility>
#include <vector>

#include "data/structures/ds_lists.h"
#include "data/structures/ds_maps.h"
#include "files/formats/json.h"
#include "script/errors.h"
#include "script/variables.h"
#include "value/conversions.h"
#include "value/ref_array.h"
#include "value/scoped_value.h"
#include "value/text/text_form.h"

namespace {

class JsonWriter {
  public:
    void WriteValue(const RValue& value);
    std::string text;

  private:
    void WriteInteger(int64_t number);
    void WriteInt64(int64_t number);
    void WriteReal(double number);
    void WriteString(std::string_view characters);
    void WriteEscaped(char character);
    void WritePointer(const void* pointer);
    void WriteMember(std::string_view name, const RValue& value, int position);
    void WriteElement(const RValue& value, int position);
    template<class Fill> void WriteContainer(const void* container, const char* brackets, Fill fill);
    void WriteArray(const RefDynamicArrayOfRValue* array);
    void WriteStruct(const WZObjectBase* object);
    void WriteList(int index);
    void WriteMap(int index);

    int depth = 0;
};

// --- numbers ---

void JsonWriter::WriteInteger(int64_t number) {
    char digits[24];
    text.append(digits, std::to_chars(digits, std::end(digits), number).ptr);
}

void JsonWriter::WriteInt64(int64_t number) {
    if (number > INT32_MIN && number < INT32_MAX) return WriteInteger(number);
    const auto real = static_cast<double>(number);
    if (Real_ToInt64(real) == number) return WriteReal(real);
    char digits[32];
    std::snprintf(digits, sizeof digits, "@i64@%" PRIx64 "$i64$", static_cast<uint64_t>(number));
    WriteString(digits);
}

void JsonWriter::WriteReal(double number) {
    if (std::isnan(number)) return WriteString("nan");
    if (std::isinf(number)) return WriteString(number < 0 ? "-infinity" : "infinity");
    const size_t begin = text.size();
    const int64_t whole = Real_ToInt64(number);
    if (static_cast<double>(whole) == number && (whole != 0 || !std::signbit(number))) { // as most are
        WriteInteger(whole);
    } else {
        char digits[48];
        text.append(digits,
                    std::to_chars(digits, std::end(digits), number, std::chars_format::general, 32).ptr);
    }
    if (text.find('.', begin) == text.npos) text += ".0";
}

// --- texts ---

void JsonWriter::WriteEscaped(char character) {
    constexpr std::string_view NAMED = "\b\t\n\r\"/\\", NAMES = "btnr\"/\\";
    if (const size_t named = NAMED.find(character); named != NAMED.npos) {
        text += {'\\', NAMES[named]};
    } else {
        char escape[8];
        text.append(escape, std::snprintf(escape, sizeof escape, "\\u%04x", static_cast<uint8_t>(character)));
    }
}

void JsonWriter::WriteString(std::string_view characters) {
    text += '"';
    size_t written = 0;
    for (size_t i = 0; i < characters.size(); ++i) {
        const char character = characters[i];
        if (static_cast<uint8_t>(character) >= ' ' && character != '"' && character != '/' &&
            character != '\\')
            continue;
        text.append(characters, written, i - written);
        WriteEscaped(character);
        written = i + 1;
    }
    text.append(characters, written);
    text += '"';
}

void JsonWriter::WritePointer(const void* pointer) {
    std::string digits;
    RValue_AppendAsText(digits, RValue::Ptr(const_cast<void*>(pointer)));
    WriteString(digits);
}

// --- containers ---

void JsonWriter::WriteElement(const RValue& value, int position) {
    text += position > 0 ? ", " : " ";
    WriteValue(value);
}

void JsonWriter::WriteMember(std::string_view name, const RValue& value, int position) {
    text += position > 0 ? ", " : " ";
    WriteString(name);
    text += ": ";
    WriteValue(value);
}

template<class Fill> void JsonWriter::WriteContainer(const void* container, const char* brackets, Fill fill) {
    const bool isWritten = container && !ToText_IsVisited(container);
    if (isWritten && depth == JSON_MAX_DEPTH)
        Error_Raise("JSON nested deeper than %d levels", JSON_MAX_DEPTH);
    if (!isWritten || depth == JSON_MAX_DEPTH) {
        text += "null";
        return;
    }
    const ToTextScope scope(container);
    text += brackets[0];
    ++depth;
    fill();
    --depth;
    text += {' ', brackets[1]};
}

void JsonWriter::WriteArray(const RefDynamicArrayOfRValue* array) {
    WriteContainer(array, "[]", [&] {
        for (int i = 0; i < array->length; ++i)
            WriteElement(array->items[i], i);
    });
}

void JsonWriter::WriteStruct(const WZObjectBase* object) {
    WriteContainer(object, "{}", [&] {
        if (!object->Variables()) return;
        int position = 0;
        for (const VariableMap::Entry& variable : *object->Variables()) {
            const RValue& value = *variable.value;
            if (RValue_GetKind(value) != VALUE_UNSET && !RValue_GetMethod(value))
                WriteMember(Code_Variable_GetName(variable.key), value, position++);
        }
    });
}

// The text of a key that is a struct comes from game code, which may change or destroy every map and list
// that is being written. So a list is looked up anew for each element, and a map's entries are copied first.

void JsonWriter::WriteList(int index) {
    WriteContainer(DsLists.Get(index), "[]", [&] {
        for (int i = 0; DsLists.Get(index) && i < DsLists.Get(index)->Size(); ++i)
            WriteElement(*DsLists.Get(index)->Get(i), i);
    });
}

void JsonWriter::WriteMap(int index) {
    const CDS_Map* map = DsMaps.Get(index);
    WriteContainer(map, "{}", [&] {
        std::vector<std::pair<ScopedValue, ScopedValue>> entries;
        entries.reserve(map->Size());
        for (const CDS_MapEntry& entry : *map)
            entries.emplace_back(ScopedValue::CopyOf(entry.key), ScopedValue::CopyOf(entry.value));
        int position = 0;
        for (const auto& [key, value] : entries) {
            const bool isText = RValue_GetKind(key) == VALUE_STRING;
            std::string name;
            if (!isText) RValue_AppendAsText(name, key);
            WriteMember(isText ? RValue_GetText(key) : name.c_str(), value, position++);
        }
    });
}

void JsonWriter::WriteValue(const RValue& value) {
    if (value.kind & (DS_OWNS_MAP | DS_OWNS_LIST)) {
        ScopedLock lock(DsMutex);
        return value.kind & DS_OWNS_MAP ? WriteMap(DS_NumberOfOwned(value))
                                        : WriteList(DS_NumberOfOwned(value));
    }
    switch (RValue_GetKind(value)) {
    case VALUE_REAL:
        return WriteReal(value.real);
    case VALUE_STRING:
        return WriteString(RValue_GetText(value));
    case VALUE_ARRAY:
        return WriteArray(value.array);
    case VALUE_OBJECT:
        return WriteStruct(value.object);
    case VALUE_INT32:
        return WriteInteger(value.int32);
    case VALUE_INT64:
        return WriteInt64(value.int64);
    case VALUE_BOOL:
        text += value.real != 0 ? "true" : "false";
        return;
    case VALUE_PTR:
        if (value.pointer) return WritePointer(value.pointer);
        [[fallthrough]];
    default:
        text += "null";
    }
}

} // namespace

std::string Json_FromValue(const RValue& value) {
    JsonWriter writer;
    writer.WriteValue(value);
    return std::move(writer.text);
}

void Json_MapToText(int map, std::string& text) {
    ScopedLock lock(DsMutex);
    if (DsMaps.Get(map)) text = Json_FromValue(DS_Marked(RValue::Real(map), DS_OWNS_MAP));
}
