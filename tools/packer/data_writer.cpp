#include "packer/data_writer.h"

#include <cstring>
#include <limits>

namespace packer {

namespace {
constexpr uint32_t NOT_MARKED = std::numeric_limits<uint32_t>::max();
}

DataWriter::DataWriter() {
    Bytes("FORM", 4);
    UInt32(0);
}

size_t DataWriter::BeginChunk(std::string_view id) {
    Bytes(id.data(), 4);
    UInt32(0);
    return bytes.size() - 4;
}

void DataWriter::EndChunk(size_t lengthAt) {
    Align();
    Patch(lengthAt, static_cast<uint32_t>(bytes.size() - lengthAt - 4));
}

void DataWriter::Bytes(const void* data, size_t size) {
    const auto* first = static_cast<const uint8_t*>(data);
    bytes.insert(bytes.end(), first, first + size);
}

void DataWriter::Align() {
    while (bytes.size() % 4 != 0)
        Byte(0);
}

void DataWriter::Text(std::string_view text) { Offset(textPlaces[TextNumber(text)]); }

void DataWriter::Offset(Place place, uint32_t beyond) {
    references.push_back({bytes.size(), place.number, beyond});
    UInt32(0);
}

void DataWriter::RelativeOffset(Place place, uint32_t beyond) {
    Offset(place, beyond - static_cast<uint32_t>(bytes.size()));
}

DataWriter::Place DataWriter::NewPlace() {
    places.push_back(NOT_MARKED);
    return {static_cast<int>(places.size()) - 1};
}

void DataWriter::Mark(Place place) { places[place.number] = static_cast<uint32_t>(bytes.size()); }

DataWriter::Place DataWriter::Here() {
    const Place place = NewPlace();
    Mark(place);
    return place;
}

DataWriter::Place DataWriter::OffsetToLater() {
    const Place place = NewPlace();
    Offset(place);
    return place;
}

int DataWriter::TextNumber(std::string_view text) {
    const auto [known, isNew] = textNumbers.try_emplace(std::string(text), static_cast<int>(texts.size()));
    if (isNew) {
        texts.emplace_back(text);
        textPlaces.push_back(NewPlace());
    }
    return known->second;
}

void DataWriter::WriteTexts() {
    Chunk("STRG", [&] {
        size_t number = 0;
        List(texts, [&](const std::string& text) {
            UInt32(static_cast<uint32_t>(text.size()));
            Mark(textPlaces[number++]);
            Bytes(text.c_str(), text.size() + 1);
        });
    });
}

std::vector<uint8_t> DataWriter::Finish() {
    WriteTexts();
    if (bytes.size() > std::numeric_limits<int32_t>::max())
        throw PackError("The game is too large: a data file holds at most 2 GB");
    Patch(4, static_cast<uint32_t>(bytes.size() - 8));
    for (const Reference& reference : references) {
        if (places[reference.place] == NOT_MARKED)
            throw std::logic_error("A record of the data file refers to a place that was never written");
        Patch(reference.at, places[reference.place] + reference.added);
    }
    std::vector<uint8_t> file;
    file.swap(bytes);
    *this = DataWriter();
    return file;
}

void DataWriter::Patch(size_t at, uint32_t value) { std::memcpy(bytes.data() + at, &value, sizeof value); }

} // namespace packer
