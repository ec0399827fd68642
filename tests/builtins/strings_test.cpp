#include "builtins/library_calls.h"
#include "builtins/strings.h"

namespace {

class Strings : public Library {};

} // namespace

// Characters of one, two, three and four bytes.
#define WORD "a\u00e9\u20ac\U0001F600b"

TEST_F(Strings, PositionsCountCharacters) {
    Check({
        {"string_length", {WORD}, "5"},
        {"string_length", {""}, "0"},
        {"string_length", {"twenty-two characters\u00e9"}, "22"},
        {"string_byte_length", {WORD}, "11"},
        {"string_char_at", {WORD, 4}, "'\U0001F600'"},
        {"string_char_at", {WORD, -5}, "'a'"},
        {"string_char_at", {WORD, 6}, "''"},
        {"string_ord_at", {WORD, 3}, "8364"},
        {"string_ord_at", {WORD, 6}, "-1"},
        {"ord", {"\u20ac!"}, "8364"},
        {"ord", {""}, "0"},
        {"string_byte_at", {WORD, 2}, "195"},
        {"string_byte_at", {WORD, 0}, "97"},
        {"string_byte_at", {WORD, 100}, "98"},
        {"string_byte_at", {"", 1}, "0"},
        {"string_set_byte_at", {"cat", 1, 256 + 'b'}, "'bat'"},
        {"string_set_byte_at", {"cat", 3, 0}, "'ca'"},
        {"string_set_byte_at", {"cat", 4, 65}, "error: string_set_byte_at : index beyond end of string"},

        {"string_copy", {WORD, 2, 2}, "'\u00e9\u20ac'"},
        {"string_copy", {"abc", 0, 2}, "'ab'"},
        {"string_copy", {"abc", 2, -1}, "''"},
        {"string_copy", {"abc", 9, 1}, "''"},
        {"string_copy", {12345, 2, 100}, "'2345'"},
        {"string_delete", {WORD, 2, 3}, "'ab'"},
        {"string_delete", {"abc", 0, 1}, "'abc'"},
        {"string_delete", {"abc", 3, 100}, "'ab'"},
        {"string_insert", {"--", WORD, 3}, "'a\u00e9--\u20ac\U0001F600b'"},
        {"string_insert", {"--", "abc", 1000}, "'abc--'"},
        {"string_insert", {"--", "abc", -1}, "'--abc'"},
    });
}

// Long texts are indexed, a few at a time. Here there are more, and each new one comes to lie where an old
// one lay.
TEST_F(Strings, PositionsInLongTextsDoNotDependOnWhatWasAskedBefore) {
    const std::string characters[] = {"a", "\u00e9", "\u20ac", "\U0001F600", "b", "c", "d"};
    for (int round = 0; round < 12; ++round) {
        const int length = 40 + round;
        const auto characterAt = [&](int text, int position) {
            return characters[position * (round + text) % 7];
        };
        std::vector<ScopedValue> texts;
        for (int text = 0; text <= round % 6; ++text) {
            std::string bytes;
            for (int position = 1; position <= length; ++position)
                bytes += characterAt(text, position);
            texts.emplace_back(bytes.c_str());
        }
        for (int turn = 0; turn <= length; ++turn)
            for (int text = 0; text < std::ssize(texts); ++text) {
                const int position = round % 2 ? length + 1 - turn : turn + 1;
                const GameText whole(*texts[text].string);
                const size_t start = String_SkipChars(whole, 0, position - 1);
                ASSERT_EQ(whole.substr(start, String_SkipChars(whole, start, 1) - start),
                          position > length ? "" : characterAt(text, position));
                ASSERT_EQ(String_CountCharsBefore(whole, start), position - 1);
                if (turn % 16 == 5) {
                    ASSERT_EQ(String_CountChars(whole), length);
                }
            }
    }
}

// The engine goes on from the positions that it knows. The old end may have been in the middle of a
// character.
TEST_F(Strings, PositionsAreFoundInTextsThatGrow) {
    const char* const pieces[] = {"a", "\u00e9", "\xE2\x82", "\xAC", "bcdefghijk", "\xC3", "\U0001F600"};
    ScopedValue text(std::string(60, 'x').c_str());
    for (int turn = 0; turn < 400; ++turn) {
        const ScopedValue piece(pieces[turn * turn % 11 % std::size(pieces)]);
        if (turn % 3 || !text.string->TryAppend(*piece.string))
            text = ScopedValue::Owning(RValue::String(RefString_Concat(text.string, piece.string)));
        if (turn % 5 == 0) continue;
        const GameText whole(*text.string), unknown(text.string->View());
        ASSERT_EQ(String_CountChars(whole), String_CountChars(unknown)) << turn;
        for (const int position : {turn / 2, turn, 2 * turn, 100000})
            ASSERT_EQ(String_SkipChars(whole, 0, position), String_SkipChars(unknown, 0, position)) << turn;
    }
}

TEST_F(Strings, Searching) {
    Check({
        {"string_pos", {"b", WORD}, "5"},
        {"string_pos", {"x", WORD}, "0"},
        {"string_pos", {"", "abc"}, "0"},
        {"string_pos_ext", {"a", "banana", 2}, "4"},
        {"string_pos_ext", {"a", "banana", 6}, "0"},
        {"string_pos_ext", {"", "banana", 2}, "3"},
        {"string_pos_ext", {"b", "banana", -1}, "0"},
        {"string_last_pos", {"\u20ac", WORD}, "3"},
        {"string_last_pos", {"ana", "banana"}, "4"},
        {"string_last_pos", {"", "banana"}, "6"},
        {"string_last_pos", {"banana", "ana"}, "0"},
        {"string_last_pos_ext", {"ana", "banana", 3}, "2"},
        {"string_last_pos_ext", {"ana", "banana", 100}, "4"},
        {"string_last_pos_ext", {"b", "banana", 0}, "0"},
        {"string_last_pos_ext", {"banana", "ana", 1}, "0"},
        {"string_count", {"aa", "aaaa"}, "3"},
        {"string_count", {"", "abc"}, "3"},
        {"string_count", {"a", ""}, "0"},
    });
}

TEST_F(Strings, OtherTextsFromOne) {
    Check({
        {"string_replace", {"a-b-c", "-", "+"}, "'a+b-c'"},
        {"string_replace_all", {"a-b-c", "-", ""}, "'abc'"},
        {"string_replace_all", {"aaa", "a", "aa"}, "'aaaaaa'"},
        {"string_replace_all", {"abc", "", "x"}, "'abc'"},
        {"string_lower", {"\u00c9CLAIR 3"}, "'\u00e9clair 3'"},
        {"string_upper", {"\u00e9clair \u20ac"}, "'\u00c9CLAIR \u20ac'"},
        {"string_letters", {"a1 \u00e9B"}, "'aB'"},
        {"string_digits", {"a1 2b"}, "'12'"},
        {"string_lettersdigits", {"a-1_b"}, "'a1b'"},
        {"string_repeat", {"abc", 3}, "'abcabcabc'"},
        {"string_repeat", {"abc", -1}, "''"},
        {"string_repeat",
         {"abc", 2e9},
         "error: Memory allocation failed: Attempting to allocate 6000000000 bytes\n"},
        {"chr", {0x20AC}, "'\u20ac'"},
        {"chr", {-1}, "'\x7f'"},
        {"chr", {0}, "''"},
        {"ansi_char", {0xE9}, "'\xE9'"},
    });
}

TEST_F(Strings, ValuesAsText) {
    Check({
        {"string", {3.14159}, "'3.14'"},
        {"string", {ArrayOf({1, "two"})}, "'[ 1,\"two\" ]'"},
        {"string", {UNDEFINED}, "'undefined'"},
        {"string_format", {3.14159, 5, 2}, "'    3.14'"},
        {"string_format", {2, 3, 0}, "'  2'"},
        {"string_format", {-2.55, -3, 1}, "'-2.5'"},
        {"string_format", {"text", 9, 9}, "'text'"},
        {"string_format", {1, 300, 0}, "'" + std::string(299, ' ') + "1'"},
        {"string_hash_to_newline", {"#a\\#b#"}, "'\r\na\\#b\r\n'"},
        {"string_hash_to_newline", {5}, "'5'"},
    });
}

// Files hold texts of other encodings. Their bytes may announce characters that never come.
TEST_F(Strings, BrokenTextsAreReadToTheirEnd) {
    Check({
        {"string_length", {"caf\xE9"}, "4"},
        {"string_copy", {"caf\xF0", 4, 5}, "'\xF0'"},
        {"string_ord_at", {"\xE9", 1}, "36864"},
        {"string_upper", {"a\xC3"}, "'A\xC3\x80'"},
        {"string_pos", {"bar", "\xE9 bar"}, "0"}, // the b belongs to the character before it
        {"string_replace_all", {"\xE9 bar bar", "bar", "-"}, "'\xE9 bar -'"},
        {"string_last_pos", {"\xA9", "\u00e9"}, "0"},
    });
}

// The engine remembers of a text what its bytes are like.
TEST_F(Strings, GrowingTextsAreLookedAtAnew) {
    Value text = std::string(300, 'a').c_str();
    for (const char* piece : {"b", "\u00e9", "c"}) {
        const int32_t lengthBefore = static_cast<int32_t>(Call("string_length", {text}).real);
        text += Value(piece);
        Check({{"string_length", {text}, std::to_string(lengthBefore + 1)},
               {"string_char_at", {text, lengthBefore + 1}, "'" + std::string(piece) + "'"},
               {"string_pos", {piece, text}, std::to_string(*piece == 'a' ? 1 : lengthBefore + 1)}});
    }
}
