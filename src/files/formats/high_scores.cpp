#include "files/formats/high_scores.h"

#include <algorithm>
#include <array>
#include <cstdio>

#include "core/byte_reader.h"
#include "core/byte_stream.h"
#include "files/load_save.h"

namespace {

struct Score {
    std::string name = "<nobody>";
    int32_t value = 0;
};
std::array<Score, HIGHSCORE_COUNT> Scores;
bool Changed = false;

constexpr char FILE_NAME[] = "hiscore.dat";
constexpr char MAGIC[] = {'H', 'I', 'S', 'C'};
constexpr size_t LONGEST_NAME = 256; // readers take a longer one for damage

size_t FillerAfter(size_t length) { return -length % 4; }

// Never in the middle of a character.
std::string_view CutName(std::string_view name) {
    if (name.size() <= LONGEST_NAME) return name;
    size_t length = LONGEST_NAME;
    while (length > 0 && (name[length] & 0xC0) == 0x80)
        --length;
    return name.substr(0, length);
}

void ReadScores(ByteReader file) {
    for (Score& score : Scores) {
        const size_t length = file.ReadUInt32();
        if (length > LONGEST_NAME) return;
        const std::string_view name = file.ReadText(length);
        file.Skip(FillerAfter(length));
        score = {std::string(name), file.ReadInt32()};
    }
}

template<class Write> bool WriteScores(Write write) {
    CStream file;
    file.WriteBytes(MAGIC, sizeof MAGIC);
    file.WriteInt(0); // the file's length, as soon as it is known
    for (const Score& score : Scores) {
        const std::string_view name = CutName(score.name);
        const auto length = static_cast<int32_t>(name.size());
        file.WriteInt(length);
        file.WriteBytes(name.data(), length);
        file.WriteBytes("\xF0\xF0\xF0", static_cast<int32_t>(FillerAfter(name.size())));
        file.WriteInt(score.value);
    }
    const int32_t length = file.GetPosition();
    file.Seek(sizeof MAGIC, SEEK_SET);
    file.WriteInt(length);
    return write(FILE_NAME, file.GetData(), static_cast<size_t>(length));
}

} // namespace

void Highscore_Reset() {
    Highscore_Clear();
    Changed = false;
}

void Highscore_Load() {
    const auto bytes = LoadSave_ReadSaveFile(FILE_NAME);
    if (!bytes) return;
    try {
        ByteReader file(*bytes, FILE_NAME);
        if (file.ReadText(sizeof MAGIC) != std::string_view(MAGIC, sizeof MAGIC)) return;
        if (file.ReadUInt32() > bytes->size()) return;
        ReadScores(file);
    } catch (const DamagedData&) { // those that were whole count
    }
    Changed = false;
}

void Highscore_Save() {
    if (Changed) Changed = !WriteScores(LoadSave_WriteFile);
}

void Highscore_Clear() {
    Scores = {};
    Changed = true;
}

void Highscore_Add(std::string_view name, int32_t value) {
    const auto place = std::find_if(Scores.begin(), Scores.end(),
                                    [value](const Score& score) { return score.value < value; });
    if (place == Scores.end()) return;
    std::move_backward(place, Scores.end() - 1, Scores.end());
    *place = {std::string(name), value};
    Changed = true; // also once it is in the file: the game may clear the table before it ends
    WriteScores(LoadSave_WriteQuickly);
}

std::string Highscore_GetName(int32_t position) {
    return position >= 1 && position <= HIGHSCORE_COUNT ? Scores[position - 1].name : "";
}
int32_t Highscore_GetValue(int32_t position) {
    return position >= 1 && position <= HIGHSCORE_COUNT ? Scores[position - 1].value : 0;
}
