// Data structures as text, which games keep in their saves: a stream of bytes in hexadecimal digits. It
// begins with a number whose hundreds tell the kind of structure and whose last digit tells the layout of the
// values. Texts of all older layouts must stay readable. A text that is refused leaves the structure as it
// was; only a map is emptied first.
#include <algorithm>
#include <bit>
#include <charconv>
#include <cstring>
#include <string>
#include <string_view>
#include <vector>

#include "core/byte_stream.h"
#include "core/consoles.h"
#include "data/structures/ds_lookup.h"
#include "value/ref_array.h"
#include "value/scoped_value.h"
#include "value/text/text_form.h"

namespace {

enum Family { STACK = 100, QUEUE = 200, LIST = 300, MAP = 400, PRIORITY = 500, GRID = 600 };

enum Layout {
    LEGACY = 0,  // every value is a text; only the game knows that it has such data
    FIRST = 1,   // reals, texts and arrays of rows
    SECOND = 2,  // all kinds; arrays have rows
    CURRENT = 3, // arrays nest
};

// Deeper than any game nests its arrays, and shallow enough for the native stack.
constexpr int MAX_ARRAY_DEPTH = 1000;

// --- writing ---

void DsValue_Write(CStream& stream, const RValue& value, int depth = 0);

void WriteArray(CStream& stream, const RefDynamicArrayOfRValue* array, int depth) {
    const ToTextScope scope(array);
    const int length = array ? array->length : 0;
    stream.WriteInt(length);
    for (int i = 0; i < length; ++i)
        DsValue_Write(stream, array->items[i], depth + 1);
}

void DsValue_Write(CStream& stream, const RValue& value, int depth) {
    const uint32_t kind = RValue_GetKind(value);
    if (kind == VALUE_ARRAY && (depth >= MAX_ARRAY_DEPTH || ToText_IsVisited(value.array))) {
        DebugConsole.Output("An array within itself was written as undefined\n");
        return stream.WriteInt(VALUE_UNDEFINED);
    }
    stream.WriteInt(static_cast<int32_t>(kind));
    switch (kind) {
    case VALUE_REAL:
    case VALUE_BOOL:
        return stream.WriteReal(value.real);
    case VALUE_STRING:
        return stream.WriteString(RValue_GetText(value));
    case VALUE_ARRAY:
        return WriteArray(stream, value.array, depth);
    case VALUE_PTR:
    case VALUE_INT64:
        return stream.WriteInt64(value.int64);
    case VALUE_INT32:
        return stream.WriteInt(value.int32);
    case VALUE_UNDEFINED:
        return;
    default:
        DebugConsole.Output("Attempting to WriteValue for unsupported type %d\n",
                            static_cast<int>(value.kind));
    }
}

class TextWriter {
  public:
    TextWriter(Family family, std::initializer_list<int> counts) {
        stream.WriteInt(int(family) + CURRENT);
        for (int count : counts)
            stream.WriteInt(count);
    }
    TextWriter& Add(const RValue* values, int count = 1) {
        for (int i = 0; i < count; ++i)
            DsValue_Write(stream, values[i]);
        return *this;
    }
    OwnedText Text() const { return stream.ToHex(); }

  private:
    CStream stream;
};

// --- reading ---

// A text that was cut short reads as if zeros followed. So a count may promise more values than the text
// holds, but only so many more.
constexpr int64_t MAX_MISSING_VALUES = 65536;
constexpr int SMALLEST_VALUE = 4;

using Values = std::vector<ScopedValue>;

class TextReader {
  public:
    TextReader(const char* text, Family family, bool legacy) {
        stream.FromHex(text);
        const int64_t version = int64_t(stream.ReadInt()) - family;
        refused = version < FIRST || version > CURRENT;
        if (!refused && !legacy) layout = static_cast<Layout>(version);
        allowance = stream.GetSize() / SMALLEST_VALUE + MAX_MISSING_VALUES;
    }

    bool IsRefused() const { return refused; } // what was read then counts for nothing
    int ReadInt() { return stream.ReadInt(); }

    Values ReadValues(int64_t count) {
        Values values;
        for (count = Claim(count); count > 0 && !refused; --count)
            values.push_back(DsValue_Read(0));
        return values;
    }

  private:
    int64_t Claim(int64_t count) {
        refused = refused || count < 0 || count > allowance;
        if (refused) return 0;
        allowance -= count;
        return count;
    }

    ScopedValue ReadString() {
        const OwnedText text = stream.ReadString();
        return ScopedValue(text ? text.get() : "");
    }

    template<class ReadElement> ScopedValue ReadElements(int64_t count, ReadElement readElement) {
        ScopedValue array = ScopedValue::Owning(RValue::Array(RefDynamicArrayOfRValue_Create()));
        for (count = Claim(count); count > 0 && !refused; --count)
            array.array->Push(readElement());
        return array;
    }

    ScopedValue ReadArray(int depth) {
        refused = refused || depth >= MAX_ARRAY_DEPTH;
        auto readRow = [&] { return ReadElements(ReadInt(), [&] { return DsValue_Read(depth + 1); }); };
        if (layout == CURRENT) return readRow();
        const int rows = ReadInt();
        return layout == SECOND && rows == 1 ? readRow() : ReadElements(rows, readRow);
    }

    // The first layout has nothing but the kind of these.
    RValue ReadLaterKind(int kind) {
        const bool hasPayload = layout != FIRST;
        switch (kind) {
        case VALUE_BOOL:
            return RValue::Bool(hasPayload && stream.ReadReal() != 0);
        case VALUE_PTR:
            return RValue::Ptr(reinterpret_cast<void*>(hasPayload ? stream.ReadInt64() : 0));
        case VALUE_INT64:
            return RValue::Int64(hasPayload ? stream.ReadInt64() : 0);
        case VALUE_INT32:
            return RValue::Int32(hasPayload ? stream.ReadInt() : 0);
        case VALUE_UNDEFINED:
            return RValue::Undefined();
        default:
            if (hasPayload) DebugConsole.Output("Attempting to ReadValue for unsupported type %d\n", kind);
            return RValue::Undefined();
        }
    }

    ScopedValue DsValue_Read(int depth) {
        const int kind = ReadInt();
        if (layout == LEGACY) {
            stream.ReadReal();
            return ReadString();
        }
        if (kind == VALUE_STRING) return ReadString();
        if (kind == VALUE_ARRAY) return ReadArray(depth);
        return ScopedValue::Owning(kind == VALUE_REAL ? RValue::Real(stream.ReadReal())
                                                      : ReadLaterKind(kind));
    }

    CStream stream;
    Layout layout = LEGACY;
    int64_t allowance; // how many more values the counts may promise
    bool refused;
};

// --- the oldest form of maps: "flags:key:value,flags:key:value" ---

std::string_view NextField(std::string_view& text) {
    const std::string_view field = text.substr(0, text.find_first_of(":,"));
    text.remove_prefix(std::min(field.size() + 1, text.size()));
    return field;
}

ScopedValue DsText_HexToString(std::string_view digits) {
    CStream bytes;
    bytes.FromHex(std::string(digits).c_str());
    return ScopedValue(std::string(bytes.GetData(), bytes.GetData() + bytes.GetSize()).c_str());
}

// Numbers are the bits of a real, highest first. False for more digits than that has, or other characters.
bool ReadField(std::string_view digits, bool isString, ScopedValue& value) {
    constexpr size_t REAL_DIGITS = 16;
    if (isString) {
        value = DsText_HexToString(digits);
        return true;
    }
    uint64_t bits = 0;
    if (digits.size() > REAL_DIGITS ||
        std::from_chars(digits.begin(), digits.end(), bits, 16).ptr != digits.end())
        return false;
    if (!digits.empty()) bits <<= 4 * (REAL_DIGITS - digits.size());
    value = ScopedValue::Owning(RValue::Real(std::bit_cast<double>(bits)));
    return true;
}

// Keys and values in turn.
bool ReadColonForm(std::string_view text, Values& values) {
    while (!text.empty()) {
        const std::string_view flags = NextField(text);
        if (flags.size() != 1) return false;
        for (int stringBit : {1, 2})
            if (!ReadField(NextField(text), flags[0] & stringBit, values.emplace_back())) return false;
    }
    return true;
}

} // namespace

// --- the layout of each kind ---

OwnedText CDS_List::Write() const { return TextWriter(LIST, {size}).Add(begin(), size).Text(); }

bool CDS_List::Read(const char* text, bool legacy) {
    TextReader reader(text, LIST, legacy);
    const Values read = reader.ReadValues(reader.ReadInt());
    if (reader.IsRefused()) return false;
    Clear();
    values.Clear();
    for (const RValue& value : read)
        Add(value);
    return true;
}

OwnedText CDS_Stack::Write() const { return TextWriter(STACK, {size}).Add(values.begin(), size).Text(); }

bool CDS_Stack::Read(const char* text, bool legacy) {
    TextReader reader(text, STACK, legacy);
    const Values read = reader.ReadValues(reader.ReadInt());
    if (reader.IsRefused()) return false;
    Clear();
    for (const RValue& value : read)
        Push(value);
    return true;
}

OwnedText CDS_Queue::Write() const {
    return TextWriter(QUEUE, {end, head, values.Count()}).Add(values.begin(), values.Count()).Text();
}

bool CDS_Queue::Read(const char* text, bool legacy) {
    TextReader reader(text, QUEUE, legacy);
    const int newEnd = reader.ReadInt(), newHead = reader.ReadInt(), count = reader.ReadInt();
    const Values read = reader.ReadValues(count);
    if (reader.IsRefused() || newHead < 0 || newHead > newEnd || newEnd > count) return false;
    Clear();
    if (!values.Grow(count)) return false;
    for (int place = 0; place < count; ++place)
        Store(values[place], read[place]);
    head = newHead;
    end = newEnd;
    return true;
}

OwnedText CDS_Priority::Write() const {
    return TextWriter(PRIORITY, {count}).Add(priorities.begin(), count).Add(values.begin(), count).Text();
}

bool CDS_Priority::Read(const char* text, bool legacy) {
    TextReader reader(text, PRIORITY, legacy);
    const int newCount = reader.ReadInt();
    const Values newPriorities = reader.ReadValues(newCount), newValues = reader.ReadValues(newCount);
    if (reader.IsRefused()) return false;
    Clear();
    for (int place = 0; place < newCount; ++place)
        Add(newValues[place], newPriorities[place]);
    return true;
}

// Column by column.
OwnedText CDS_Grid::Write() const {
    TextWriter writer(GRID, {width, height});
    for (int step = 0; step < cells.Count(); ++step)
        writer.Add(&At(step / height, step % height));
    return writer.Text();
}

bool CDS_Grid::Read(const char* text, bool legacy) {
    TextReader reader(text, GRID, legacy);
    const int newWidth = reader.ReadInt(), newHeight = reader.ReadInt();
    const Values read = reader.ReadValues(int64_t(std::max(newWidth, 0)) * std::max(newHeight, 0));
    if (reader.IsRefused() || !SetSize(newWidth, newHeight)) return false;
    for (int step = 0; step < cells.Count(); ++step)
        Store(At(step / height, step % height), read[step]);
    return true;
}

OwnedText CDS_Map::Write() const {
    TextWriter writer(MAP, {size});
    for (const CDS_MapEntry& entry : *this)
        writer.Add(&entry.key).Add(&entry.value);
    return writer.Text();
}

bool CDS_Map::Read(const char* text) {
    Clear();
    if (!text || strnlen(text, 2) < 2) return false;
    Values read;
    if (text[1] == ':') {
        if (!ReadColonForm(text, read)) return false;
        for (size_t i = 0; i < read.size(); i += 2)
            Append(read[i], read[i + 1]);
        return true;
    }
    TextReader reader(text, MAP, false);
    read = reader.ReadValues(int64_t(reader.ReadInt()) * 2);
    if (reader.IsRefused()) return false;
    for (size_t i = 0; i < read.size(); i += 2)
        Add(read[i], read[i + 1]);
    return true;
}
