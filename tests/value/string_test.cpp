#include <gtest/gtest.h>

#include <string>

#include "value/ref_string.h"
#include "value/scoped_value.h"

namespace {

// One step of game code: text = text + piece, where the old text stays on the stack until the new one is
// made.
void Append(ScopedValue& text, const char* piece) {
    ScopedValue operand = ScopedValue::CopyOf(text);
    ScopedValue right(piece);
    text = ScopedValue::Owning(RValue::String(RefString_Concat(operand.string, right.string)));
}

TEST(RefString, HoldersShareOneTextUntilTheLastLetsGo) {
    ScopedValue first("shared");
    {
        ScopedValue second = ScopedValue::CopyOf(first);
        EXPECT_EQ(second.string, first.string);
        EXPECT_EQ(first.string->Holders(), 2);
    }
    EXPECT_EQ(first.string->Holders(), 1);
    EXPECT_STREQ(first.string->Text(), "shared");

    ScopedValue none(static_cast<const char*>(nullptr));
    EXPECT_EQ(none.string->Text(), nullptr);
    EXPECT_STREQ(RValue_GetText(none), "");
}

TEST(RefString, PiecesJoinWhoeverKeepsTheTextBefore) {
    std::string expected(300, 'x'); // long enough to be joined late
    ScopedValue text(expected.c_str());
    ScopedValue kept;
    std::string keptText;
    for (int i = 0; i < 200; ++i) {
        std::string piece = std::to_string(i) + ",";
        Append(text, piece.c_str());
        expected += piece;
        if (i % 7 == 0) {
            ASSERT_EQ(text.string->Text(), expected); // a reader in between
        }
        if (i % 50 == 10) {
            kept = ScopedValue::CopyOf(text);
            keptText = expected;
        }
        if (i % 50 == 20) {
            ASSERT_EQ(RValue_GetText(kept), keptText);
        }
    }
    EXPECT_EQ(text.string->Length(), static_cast<int>(expected.size()));
    EXPECT_EQ(RValue_GetText(text), expected);
    EXPECT_EQ(RValue_GetText(kept), keptText);

    Append(text, RValue_GetText(text)); // the piece is as long as the text
    EXPECT_EQ(RValue_GetText(text), expected + expected);
}

// In `text = text + a + b` the variable holds the text until the sum is there.
TEST(RefString, ASumOfPiecesGrowsInTheBlockOfItsText) {
    const auto sum = [](RefString* left, const char* right) {
        const ScopedValue piece(right);
        return ScopedValue::Owning(RValue::String(RefString_Concat(left, piece.string)));
    };
    std::string expected(300, 'x');
    ScopedValue text(expected.c_str());
    const char* block = nullptr;
    int moves = 0;
    for (int turn = 0; turn < 1000; ++turn) {
        const std::string number = std::to_string(turn);
        const ScopedValue comma(",");
        {
            ScopedValue whole = sum(text.string, number.c_str());
            if (turn % 2 || !whole.string->TryAppend(*comma.string)) whole = sum(whole.string, ",");
            std::swap(text, whole);
        }
        expected += number + ",";
        moves += std::exchange(block, text.string->Text()) != block;
    }
    EXPECT_EQ(text.string->Text(), expected);
    EXPECT_LT(moves, 8);

    // Somebody keeps the old text, and nobody reads the new one.
    const ScopedValue kept = ScopedValue::CopyOf(text);
    for (int turn = 0; turn < 300; ++turn)
        text = sum(text.string, "more");
    EXPECT_EQ(kept.string->Text(), expected);
    for (int turn = 0; turn < 300; ++turn)
        expected += "more";
    EXPECT_EQ(text.string->Text(), expected);
}

// Files can hold zero bytes, and game code reads lines of them.
TEST(RefString, TheViewOfJoinedPiecesEndsAtAZeroByte) {
    for (const int length : {3, 300}) { // joined at once, and late
        const std::string before(length, 'x'), line = before + '\0' + "behind";
        ScopedValue text = ScopedValue::Owning(RValue::String(RefString_Create(line.data(), length + 7)));
        EXPECT_EQ(text.string->View(), before);
        Append(text, "piece");
        EXPECT_EQ(text.string->View(), before);
    }
}

// Copying the whole text for each piece would move some 400 GB here.
TEST(RefString, AMillionPiecesTakeLinearTime) {
    ScopedValue text("");
    for (int i = 0; i < 1'000'000; ++i)
        Append(text, "piece");
    EXPECT_EQ(text.string->Length(), 5'000'000);
    EXPECT_STREQ(text.string->Text() + 4'999'995, "piece");
}

TEST(RefString, MissingTextsCountAsAbsent) {
    ScopedValue text("text");
    ScopedValue none(static_cast<const char*>(nullptr));
    auto concat = [](RefString* left, RefString* right) {
        return ScopedValue::Owning(RValue::String(RefString_Concat(left, right)));
    };
    EXPECT_STREQ(concat(text.string, none.string).string->Text(), "text");
    EXPECT_STREQ(concat(nullptr, text.string).string->Text(), "text");
    EXPECT_EQ(concat(none.string, nullptr).string->Text(), nullptr);
}

} // namespace
