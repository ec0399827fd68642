#include "packer/data_writer.h"

#include <cstring>
#include <gtest/gtest.h>

using packer::DataWriter;

namespace {

uint32_t WordAt(const std::vector<uint8_t>& file, size_t offset) {
    uint32_t word = 0;
    std::memcpy(&word, &file.at(offset), sizeof word);
    return word;
}

TEST(DataWriter, WritesChunksWhoseReferencesFindTheirPlace) {
    DataWriter writer;
    const std::vector<std::string> names = {"ball", "bat", "ball"};
    DataWriter::Place code{};
    writer.Chunk("TEST", [&] {
        writer.List(names, [&](const std::string& name) {
            writer.Text(name);
            writer.Byte(7); // the next record is aligned again
        });
        writer.Align();
        code = writer.NewPlace();
        writer.RelativeOffset(code);
        writer.Offset(code, 4);
        writer.Mark(code);
        writer.Int32(-1);
    });
    const std::vector<uint8_t> file = writer.Finish();

    EXPECT_EQ(std::string(file.begin(), file.begin() + 4), "FORM");
    EXPECT_EQ(WordAt(file, 4), file.size() - 8);
    EXPECT_EQ(std::string(file.begin() + 8, file.begin() + 12), "TEST");
    const size_t texts = 16 + WordAt(file, 12);
    EXPECT_EQ(std::string(file.begin() + texts, file.begin() + texts + 4), "STRG");
    EXPECT_EQ(texts + 8 + WordAt(file, texts + 4), file.size());

    // Records lie where the list says; equal texts are stored once, with their length in front.
    ASSERT_EQ(WordAt(file, 16), 3u);
    std::vector<std::string> read;
    for (int i = 0; i < 3; ++i) {
        const uint32_t record = WordAt(file, 20 + 4 * i);
        EXPECT_EQ(record % 4, 0u);
        const uint32_t text = WordAt(file, record);
        read.emplace_back(reinterpret_cast<const char*>(&file.at(text)));
        EXPECT_EQ(WordAt(file, text - 4), read.back().size());
    }
    EXPECT_EQ(read, names);
    EXPECT_EQ(WordAt(file, texts + 8), 2u);

    const uint32_t relativeAt = WordAt(file, 28) + 8;
    const uint32_t codeAt = relativeAt + WordAt(file, relativeAt);
    EXPECT_EQ(codeAt, relativeAt + 8);
    EXPECT_EQ(WordAt(file, relativeAt + 4), codeAt + 4);
    EXPECT_EQ(WordAt(file, codeAt), 0xFFFFFFFFu);
}

TEST(DataWriter, RefusesToLeaveAReferenceOpen) {
    DataWriter writer;
    writer.Chunk("TEST", [&] { writer.OffsetToLater(); });
    EXPECT_THROW(writer.Finish(), std::logic_error);
}

} // namespace
