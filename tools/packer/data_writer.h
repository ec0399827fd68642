// Writes the container of a game data file: chunks of little-endian values that refer to each other, and to
// texts, by their position in the file. Whoever writes a record need not know where its neighbours will lie:
// a Place stands for a position, and Finish fills in every reference to it.
#pragma once

#include <cstdint>
#include <stdexcept>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace packer {

// Something that cannot be packed. The message begins with the place in the description, where there is one.
class PackError : public std::runtime_error {
  public:
    using std::runtime_error::runtime_error;
};

class DataWriter {
  public:
    struct Place {
        int number;
    };

    DataWriter();

    // `write` writes the chunk's contents. Chunks don't nest.
    template<class Write> void Chunk(std::string_view id, Write write) {
        const size_t lengthAt = BeginChunk(id);
        write();
        EndChunk(lengthAt);
    }

    void Byte(uint8_t value) { bytes.push_back(value); }
    void Int16(int16_t value) { Number(value); }
    void Int32(int32_t value) { Number(value); }
    void UInt32(uint32_t value) { Number(value); }
    void Int64(int64_t value) { Number(value); }
    void Float(float value) { Number(value); }
    void Bool(bool value) { Number<uint32_t>(value); }
    void Bytes(const void* data, size_t size);
    void Zeros(size_t count) { bytes.resize(bytes.size() + count); }
    void Align(); // to the next multiple of four: the engine reads many records where they lie

    // References. An empty text is a text too, other than none at all.
    void Text(std::string_view text);
    void TextOrNone(std::string_view text) { text.empty() ? NoOffset() : Text(text); }
    void NoOffset() { UInt32(0); }
    void Offset(Place place, uint32_t beyond = 0);
    void RelativeOffset(Place place, uint32_t beyond = 0); // counted from where this offset itself stands

    Place NewPlace();
    void Mark(Place place); // the place is here
    Place Here();
    Place OffsetToLater(); // writes the offset of a place that will be marked afterwards

    // The form of nearly every resource chunk: a count, the offsets of the records, the records.
    template<class Items, class Write> void List(const Items& items, Write write) {
        UInt32(static_cast<uint32_t>(items.size()));
        std::vector<Place> places;
        for (size_t i = 0; i < items.size(); ++i)
            places.push_back(OffsetToLater());
        size_t next = 0;
        for (const auto& item : items) {
            Align();
            Mark(places[next++]);
            write(item);
        }
    }

    // The number by which bytecode knows a text.
    int TextNumber(std::string_view text);

    // Adds the texts and answers the file. The writer is empty afterwards.
    std::vector<uint8_t> Finish();

  private:
    struct Reference {
        size_t at;
        int place;
        uint32_t added;
    };

    size_t BeginChunk(std::string_view id);
    void EndChunk(size_t lengthAt);
    void WriteTexts();
    void Patch(size_t at, uint32_t value);
    template<class Value> void Number(Value value) { Bytes(&value, sizeof value); }

    std::vector<uint8_t> bytes;
    std::vector<uint32_t> places; // positions, by the places' numbers
    std::vector<Reference> references;
    std::vector<std::string> texts;
    std::vector<Place> textPlaces;
    std::unordered_map<std::string, int> textNumbers;
};

} // namespace packer
