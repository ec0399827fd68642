#include <algorithm>
#include <charconv>
#include <cstring>
#include <memory>
#include <string_view>

#include <json-c/json.h>

#include "core/text/text_encodings.h"
#include "data/structures/ds_lists.h"
#include "data/structures/ds_maps.h"
#include "files/formats/byte_order_mark.h"
#include "files/formats/json.h"
#include "script/methods.h"
#include "value/ref_array.h"
#include "value/scoped_value.h"

namespace {

struct JsonDeleter {
    void operator()(json_object* node) const { json_object_put(node); }
    void operator()(json_tokener* parser) const { json_tokener_free(parser); }
};
using JsonTree = std::unique_ptr<json_object, JsonDeleter>;

// Behind the text, comment or number that begins here, or else behind the character.
const char* EndOfToken(const char* at) {
    const char first = *at++;
    if (first == '"' || first == '\'') {
        while (*at && *at != first)
            at += at[0] == '\\' && at[1] ? 2 : 1;
        return *at ? at + 1 : at;
    }
    if (first == '/' && (*at == '/' || *at == '*')) {
        const char* closing = *at == '/' ? "\n" : "*/";
        const char* found = std::strstr(at + 1, closing);
        return found ? found + std::strlen(closing) : at + std::strlen(at);
    }
    return first >= '0' && first <= '9' ? at + std::strspn(at, "0123456789.eE") : at;
}

// The value of "\uXXXX"; 0 for anything else.
int32_t EscapedUnit(const char* at) {
    uint32_t unit = 0;
    if (at[0] != '\\' || at[1] != 'u') return 0;
    return std::from_chars(at + 2, at + 6, unit, 16).ptr == at + 6 ? int32_t(unit) : 0;
}

// A text that json-c reads rightly. Whole numbers beyond 64 bits, which other programs write for large reals,
// get a point, or the largest one that fits would be taken. Characters that are written as a pair of escapes
// are put in their place, since json-c loses some of them. Empty when there is nothing to change.
std::string MadeReadable(const char* text) {
    constexpr ptrdiff_t SAFE_DIGITS = 18, ESCAPE_LENGTH = 6;
    std::string readable;
    const char* copied = text;
    const auto replace = [&](const char* begin, const char* end, std::string_view replacement) {
        readable.append(copied, begin).append(replacement);
        copied = end;
    };
    for (const char *token = text, *end; *token; token = end) {
        end = EndOfToken(token);
        if (*token == '"' || *token == '\'') {
            const auto nextEscape = [end](const char* from) {
                return static_cast<const char*>(std::memchr(from, '\\', size_t(end - from)));
            };
            for (const char* at = nextEscape(token); at; at = nextEscape(std::min(at + 2, end))) {
                const int32_t high = EscapedUnit(at) - 0xD800;
                if (high < 0 || high >= 0x400) continue;
                const int32_t low = EscapedUnit(at + ESCAPE_LENGTH) - 0xDC00;
                if (low < 0 || low >= 0x400) continue;
                char character[4], *behind = character;
                UTF8_Encode(behind, 0x10000 + (high << 10) + low);
                replace(at, at + 2 * ESCAPE_LENGTH, {character, behind});
                at = copied - 2;
            }
        } else if (end - token > SAFE_DIGITS && token + std::strspn(token, "0123456789") == end) {
            replace(end, end, ".0");
        }
    }
    return readable.empty() ? readable : readable.append(copied);
}

// Null when the text does not parse, and for JSON's own null.
JsonTree Parse(const char* text) {
    text += ByteOrderMark_Length(text);
    const std::string readable = MadeReadable(text);
    if (!readable.empty()) text = readable.c_str();
    // json-c counts the innermost value as a level.
    const std::unique_ptr<json_tokener, JsonDeleter> parser(json_tokener_new_ex(JSON_MAX_DEPTH + 1));
    if (!parser) throw std::bad_alloc();
    return JsonTree(json_tokener_parse_ex(parser.get(), text, -1));
}

// Calls use(name, value) in the order of the text.
template<class Use> void ForEachMember(json_object* object, Use use) {
    for (lh_entry* member = lh_table_head(json_object_get_object(object)); member;
         member = lh_entry_next(member))
        use(static_cast<const char*>(lh_entry_k(member)), static_cast<json_object*>(lh_entry_v(member)));
}

// Whole numbers that no real can hold travel as texts.
RValue ValueOfString(const char* text) {
    constexpr std::string_view HEAD = "@i64@", TAIL = "$i64$";
    const std::string_view whole = text;
    if (whole.starts_with(HEAD) && whole.ends_with(TAIL)) {
        const char* end = whole.end() - TAIL.size();
        uint64_t bits;
        const auto read = std::from_chars(whole.begin() + HEAD.size(), end, bits, 16);
        if (read.ec == std::errc() && read.ptr == end) return RValue::Int64(static_cast<int64_t>(bits));
    }
    return RValue::String(RefString_Create(text, static_cast<int>(whole.size())));
}

// Of what is neither an object nor an array.
ScopedValue PlainValue(json_object* node) {
    if (!node) return ScopedValue::Owning(RValue::Ptr(nullptr));
    const bool isText = json_object_is_type(node, json_type_string);
    return ScopedValue::Owning(isText ? ValueOfString(json_object_get_string(node))
                                      : RValue::Real(json_object_get_double(node)));
}

// --- structs and arrays ---

ScopedValue Json_ToValue(json_object* node) {
    ScopedValue value;
    if (json_object_is_type(node, json_type_object)) {
        Struct_NewValue(value);
        Struct_InitAsObject(value);
        value.object->className = "___struct___";
        ForEachMember(node, [&](const char* name, json_object* member) {
            value.object->Add(name, Json_ToValue(member), PROPERTY_NORMAL);
        });
    } else if (json_object_is_type(node, json_type_array)) {
        value = ScopedValue::Owning(RValue::Array(RefDynamicArrayOfRValue_Create()));
        for (size_t i = 0, length = json_object_array_length(node); i < length; ++i)
            value.array->Push(Json_ToValue(json_object_array_get_idx(node, i)));
    } else {
        value = PlainValue(node);
    }
    return value;
}

// --- maps and lists, which get their numbers once they are filled ---

ScopedValue Json_ToDsValue(json_object* node);

int Json_ToDsMap(json_object* object) {
    auto map = std::make_unique<CDS_Map>();
    // json-c keeps each name once. Looking for it again would take quadratic time in a large object.
    ForEachMember(object, [&](const char* name, json_object* member) {
        map->Append(ScopedValue(name), Json_ToDsValue(member));
    });
    return DsMaps.Add(std::move(map));
}

void Json_FillDsMap(json_object* object, CDS_Map& map) {
    ForEachMember(object, [&](const char* name, json_object* member) {
        const ScopedValue key(name);
        if (!map.Exists(key)) map.Append(key, Json_ToDsValue(member));
    });
}

int Json_ToDsList(json_object* array) {
    auto list = std::make_unique<CDS_List>();
    for (size_t i = 0, length = json_object_array_length(array); i < length; ++i) {
        json_object* element = json_object_array_get_idx(array, i);
        list->Add(element ? Json_ToDsValue(element) : ScopedValue());
    }
    return DsLists.Add(std::move(list));
}

ScopedValue Json_ToDsValue(json_object* node) {
    if (json_object_is_type(node, json_type_object))
        return ScopedValue::Owning(DS_Marked(RValue::Real(Json_ToDsMap(node)), DS_OWNS_MAP));
    if (json_object_is_type(node, json_type_array))
        return ScopedValue::Owning(DS_Marked(RValue::Real(Json_ToDsList(node)), DS_OWNS_LIST));
    return PlainValue(node);
}

bool IsEnclosed(std::string_view text, char opening, char closing) {
    constexpr std::string_view WHITE_SPACE = " \t\n\v\f\r";
    const size_t first = text.find_first_not_of(WHITE_SPACE);
    return first != text.npos && text[first] == opening &&
           text[text.find_last_not_of(WHITE_SPACE)] == closing;
}

// Nothing is escaped: whether the result parses is left to the text.
std::string UnderDefault(const std::string& text, const std::string& quote) {
    return "{ \"default\" : " + quote + text + quote + " }";
}

} // namespace

bool Json_TextToValue(const char* text, RValue& result) {
    const JsonTree tree = Parse(text);
    if (tree) result = Json_ToValue(tree.get()).Take();
    return tree != nullptr;
}

int Json_TextToMap(const char* text, int into) {
    const JsonTree tree = Parse(text);
    if (!json_object_is_type(tree.get(), json_type_object)) return -1;
    ScopedLock lock(DsMutex);
    if (into < 0) return Json_ToDsMap(tree.get());
    if (CDS_Map* map = DsMaps.Get(into)) Json_FillDsMap(tree.get(), *map);
    return -1;
}

int Json_Decode(const char* text) {
    text += ByteOrderMark_Length(text);
    std::string wrapped;
    if (!IsEnclosed(text, '{', '}')) {
        wrapped = UnderDefault(text, IsEnclosed(text, '[', ']') ? "" : "\"");
        text = wrapped.c_str();
    }
    const int map = Json_TextToMap(text);
    return map >= 0 ? map : Json_TextToMap(UnderDefault(text, "\"").c_str());
}
