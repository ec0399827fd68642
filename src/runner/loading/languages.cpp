#include "runner/loading/languages.h"

#include "core/byte_reader.h"
#include "core/start_value.h"

GameLanguages Languages;
const StartValue LanguagesAtStart(Languages);

bool Language_Load(ByteReader chunk, const ByteReader& file) {
    Languages = {};
    chunk.Skip(sizeof(uint32_t));
    const int32_t languageCount = chunk.ReadInt32(), entryCount = chunk.ReadInt32();
    if (languageCount < 1 || entryCount < 1) return true;

    const auto readText = [&chunk, &file] {
        const uint32_t offset = chunk.ReadUInt32();
        return offset ? file.TextAt(offset) : "";
    };
    const auto readTexts = [&](std::vector<const char*>& texts) {
        if (static_cast<size_t>(entryCount) > chunk.Remaining() / sizeof(uint32_t))
            chunk.Fail("there are more texts than there is data");
        for (int32_t left = entryCount; left > 0; --left)
            texts.push_back(readText());
    };
    readTexts(Languages.entries);
    for (int32_t left = languageCount; left > 0; --left) {
        GameLanguage& language = Languages.languages.emplace_back();
        language.name = readText();
        language.region = readText();
        readTexts(language.texts);
    }
    Languages.current = 0;
    return true;
}
