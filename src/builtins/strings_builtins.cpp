// Texts for game code. What a function is given for a text may be any value, and counts as its text form.
#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstring>

#include "builtins/builtin_tables.h"
#include "builtins/strings.h"
#include "core/text/text_encodings.h"
#include "host/os/language.h"
#include "script/builtin_parameters.h"
#include "script/errors.h"
#include "value/text/text_form.h"

namespace {

using Text = std::string_view;

void Append(std::string& text, int32_t codePoint) {
    char bytes[4], *end = bytes;
    UTF8_Encode(end, codePoint);
    text.append(bytes, end);
}

// --- looking at a text -------------------------------------------------------------------------------------

// A position before the text means its first character.
size_t OffsetOf(const GameText& text, int32_t position) {
    return String_SkipChars(text, 0, std::max(position, 1) - 1);
}

RefString* Copy(const GameText& text, int32_t position, int32_t count) {
    const size_t start = OffsetOf(text, position);
    RefString* part = RefString_Share({text.data() + start, String_SkipChars(text, start, count) - start});
    if (text.isAscii) part->MarkAsAscii();
    return part;
}
RefString* CharAt(const GameText& text, int32_t position) { return Copy(text, position, 1); }

int32_t CodePointOf(Text text) {
    const char* cursor = text.data();
    return static_cast<uint8_t>(*cursor) < 0x80 ? *cursor : UTF8_Decode(cursor);
}
int32_t CodePointAt(const GameText& text, int32_t position) {
    const Text rest = text.substr(OffsetOf(text, position));
    return rest.empty() ? -1 : CodePointOf(rest);
}

size_t ByteLength(const GameText& text) { return text.size(); }
int32_t ByteAt(Text text, int32_t position) {
    if (text.empty()) return 0;
    return static_cast<uint8_t>(text[std::clamp<int64_t>(position, 1, text.size()) - 1]);
}

// --- searching ---------------------------------------------------------------------------------------------

constexpr size_t NOWHERE = Text::npos;

int32_t PositionOf(const GameText& text, size_t offset) {
    return offset == NOWHERE ? 0 : String_CountCharsBefore(text, offset) + 1;
}

int32_t FindFirst(Text part, const GameText& text) {
    return part.empty() ? 0 : PositionOf(text, String_Find(text, part, 0));
}

int64_t FindFirstAfter(Text part, const GameText& text, int32_t passed) {
    if (text.empty() || passed < 0) return 0;
    if (part.empty()) return int64_t(passed) + 1;
    return PositionOf(text, String_Find(text, part, String_SkipChars(text, 0, passed)));
}

// Backwards, a character begins at any byte that does not continue one.
size_t FindBackwards(Text text, Text part, size_t offset) {
    const auto continues = [&](size_t at) { return at < text.size() && (text[at] & 0xC0) == 0x80; };
    size_t found = text.rfind(part, offset);
    while (found != NOWHERE && found > 0 && continues(found))
        found = text.rfind(part, found - 1);
    return found;
}

int32_t FindLast(Text part, const GameText& text) {
    if (part.empty()) return String_CountChars(text);
    return PositionOf(text, FindBackwards(text, part, NOWHERE));
}

int32_t FindLastUpTo(const GameText& part, const GameText& text, int32_t position) {
    const int32_t lastPlace = String_CountChars(text) - String_CountChars(part) + 1;
    position = std::min(position, lastPlace);
    if (position < 1 || text.empty()) return 0;
    return PositionOf(text, FindBackwards(text, part, OffsetOf(text, position)));
}

// Places may overlap.
int32_t CountPlaces(Text part, const GameText& text) {
    if (part.empty()) return String_CountChars(text);
    int32_t places = 0;
    for (size_t offset = 0; (offset = String_Find(text, part, offset)) != NOWHERE; ++places)
        offset = String_SkipChars(text, offset, 1);
    return places;
}

// --- making other texts ------------------------------------------------------------------------------------

std::string Insert(Text part, const GameText& text, int32_t position) {
    return std::string(text).insert(OffsetOf(text, position), part);
}

std::string ReplaceFirst(const GameText& text, Text part, Text with) {
    return String_Replace(text, part, with, false);
}
std::string ReplaceAll(const GameText& text, Text part, Text with) {
    return String_Replace(text, part, with, true);
}

std::string SetByteAt(Text text, int32_t position, int32_t byte) {
    std::string changed(text);
    if (position < 1 || static_cast<size_t>(position) > text.size())
        Error_Raise("string_set_byte_at : index beyond end of string");
    else
        changed[position - 1] = static_cast<char>(byte);
    return changed.c_str(); // a zero byte ends the text
}

// Letters mean the same to every player: no language of the system changes what a game makes of its names.
template<char32_t (*Map)(char32_t), char FirstChanged> RefString* MapLetters(const GameText& text) {
    if (text.isAscii) {
        char* buffer;
        RefString* mapped = RefString_CreateEmpty(static_cast<int>(text.size()), buffer);
        std::transform(text.begin(), text.end(), buffer, [](char letter) {
            return static_cast<char>(
                letter >= FirstChanged && letter < FirstChanged + 26 ? letter ^ ('a' ^ 'A') : letter);
        });
        mapped->MarkAsAscii();
        return mapped;
    }
    std::string mapped;
    mapped.reserve(text.size());
    for (const char* cursor = text.data(); *cursor;)
        Append(mapped, static_cast<int32_t>(Map(static_cast<char32_t>(UTF8_Decode(cursor)))));
    return Builtin_ToValue(mapped).string;
}

bool IsDigit(char character) { return character >= '0' && character <= '9'; }
bool IsLetter(char character) {
    return (character >= 'A' && character <= 'Z') || (character >= 'a' && character <= 'z');
}
bool IsLetterOrDigit(char character) { return IsLetter(character) || IsDigit(character); }
template<bool (*Keeps)(char)> std::string Filter(Text text) {
    std::string kept;
    std::copy_if(text.begin(), text.end(), std::back_inserter(kept), Keeps);
    return kept;
}

void Repeat(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    const Text text = Arg_GetString(args, 0);
    const int64_t size = static_cast<int64_t>(text.size()) * std::max(Arg_GetInt32(args, 1), 0);
    if (!RefString_CanHold(size)) return;
    char* buffer;
    result = RValue::String(RefString_CreateEmpty(static_cast<int>(size), buffer));
    if (size == 0) return;
    std::memcpy(buffer, text.data(), text.size());
    for (int64_t filled = text.size(); filled < size; filled *= 2)
        std::memcpy(buffer + filled, buffer, std::min(filled, size - filled));
}

// --- single characters -------------------------------------------------------------------------------------

std::string CharOfByte(int32_t byte) { return std::string(1, static_cast<char>(byte)).c_str(); } // "" for 0
std::string CharOf(int32_t codePoint) {
    if (codePoint <= 0) return CharOfByte(codePoint & 0x7F);
    std::string text;
    Append(text, codePoint);
    return text;
}

// --- any value as text -------------------------------------------------------------------------------------

void ToString(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    if (args[0].kind == VALUE_STRING) {
        RValue_SetStringRecord(result, args[0].string);
        return;
    }
    if (args[0].kind == VALUE_REAL) {
        result = RValue::String(Real_ToString(args[0].real));
        return;
    }
    RValue_SetString(result, RValue_AsText(args[0]).c_str());
}

// With at least `total` characters before the point. Texts stay as they are.
void Format(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    if (args[0].kind == VALUE_STRING) {
        RValue_SetStringRecord(result, args[0].string);
        return;
    }
    const double number = Arg_GetReal(args, 0);
    const int64_t total = std::max(Arg_GetInt32(args, 1), 0);
    const int decimals = std::max(Arg_GetInt32(args, 2), 0);
    const int64_t width = decimals > 0 ? total + decimals + 1 : total;
    if (!RefString_CanHold(width)) return;
    // No number has more than 309 digits before its point.
    if (!RefString_CanHold(int64_t{decimals} + 311)) return;
    std::string digits(std::abs(number) < 1e9 ? decimals + 12 : decimals + 311, 0);
    const char* end = std::to_chars(digits.data(), digits.data() + digits.size(), number,
                                    std::chars_format::fixed, decimals)
                          .ptr;
    const int64_t length = end - digits.data(), spaces = std::max<int64_t>(width - length, 0);
    char* buffer;
    result = RValue::String(RefString_CreateEmpty(static_cast<int>(spaces + length), buffer));
    std::copy_n(digits.data(), length, std::fill_n(buffer, spaces, ' '));
}

// The old way to write line breaks. "\#" stays as it is, backslash included.
void HashToNewline(RValue& result, CInstance* self, CInstance* other, int argc, RValue* args) {
    ToString(result, self, other, argc, args);
    std::string broken;
    char before = 0;
    for (const char character : Text(RValue_GetText(result))) {
        if (character == '#' && before != '\\')
            broken += "\r\n";
        else
            broken += character;
        before = character;
    }
    RValue_SetString(result, broken.c_str());
}

constexpr BuiltinRow TABLE[] = {
    {"string", ToString, 1},
    {"string_format", Format, 3},
    {"string_hash_to_newline", HashToNewline, 1},

    {"string_length", PlainRoutine<String_CountChars>, 1},
    {"string_char_at", PlainRoutine<CharAt>, 2},
    {"string_ord_at", PlainRoutine<CodePointAt>, 2},
    {"string_byte_length", PlainRoutine<ByteLength>, 1},
    {"string_byte_at", PlainRoutine<ByteAt>, 2},
    {"string_set_byte_at", PlainRoutine<SetByteAt>, 3},

    {"string_pos", PlainRoutine<FindFirst>, 2},
    {"string_pos_ext", PlainRoutine<FindFirstAfter>, 3},
    {"string_last_pos", PlainRoutine<FindLast>, 2},
    {"string_last_pos_ext", PlainRoutine<FindLastUpTo>, 3},
    {"string_count", PlainRoutine<CountPlaces>, 2},

    {"string_copy", PlainRoutine<Copy>, 3},
    {"string_delete", PlainRoutine<String_DeleteChars>, 3},
    {"string_insert", PlainRoutine<Insert>, 3},
    {"string_replace", PlainRoutine<ReplaceFirst>, 3},
    {"string_replace_all", PlainRoutine<ReplaceAll>, 3},
    {"string_repeat", Repeat, 2},
    {"string_lower", PlainRoutine<MapLetters<Host_LowerCase, 'A'>>, 1},
    {"string_upper", PlainRoutine<MapLetters<Host_UpperCase, 'a'>>, 1},
    {"string_letters", PlainRoutine<Filter<IsLetter>>, 1},
    {"string_digits", PlainRoutine<Filter<IsDigit>>, 1},
    {"string_lettersdigits", PlainRoutine<Filter<IsLetterOrDigit>>, 1},

    {"chr", PlainRoutine<CharOf>, 1},
    {"ansi_char", PlainRoutine<CharOfByte>, 1},
    {"ord", PlainRoutine<CodePointOf>, 1},
};

bool HasPlainText(const RValue* args) { return RValue_IsNumeric(args[0]) || args[0].kind == VALUE_STRING; }

constexpr QuickForm QUICK_FORMS[] = {
    QUICK<TABLE, "string", "v", HasPlainText>,
    QUICK<TABLE, "chr", "n">,
    QUICK<TABLE, "string_length", "t">,
    QUICK<TABLE, "string_byte_length", "t">,
    QUICK<TABLE, "ord", "t">,
    QUICK<TABLE, "string_lower", "t">,
    QUICK<TABLE, "string_upper", "t">,
    QUICK<TABLE, "string_char_at", "tn">,
    QUICK<TABLE, "string_ord_at", "tn">,
    QUICK<TABLE, "string_byte_at", "tn">,
    QUICK<TABLE, "string_pos", "tt">,
    QUICK<TABLE, "string_pos_ext", "ttn">,
    QUICK<TABLE, "string_copy", "tnn">,
    QUICK<TABLE, "string_delete", "tnn">,
};

} // namespace

BuiltinTable String_Builtins() { return TABLE; }
QuickFormTable String_QuickForms() { return QUICK_FORMS; }
