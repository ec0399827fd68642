#include "files/formats/ini_file.h"

#include <algorithm>
#include <utility>

#include "core/consoles.h"
#include "files/formats/byte_order_mark.h"
#include "files/load_save.h"

// --- reading -----------------------------------------------------------------------------------------------

namespace {

constexpr std::string_view LINE_ENDS = "\r\n";

class IniReader {
  public:
    explicit IniReader(std::string_view text) : text(text), position(ByteOrderMark_Length(text)) {}

    IniRecords<IniSection> ReadSections() {
        IniRecords<IniSection> sections;
        for (std::string name; ReadSectionName(name);)
            ReadKeys(sections.Add({std::move(name), {}}).keys);
        return sections;
    }

  private:
    bool AtEnd() const { return position == text.size(); }
    std::string_view TakeUpTo(std::string_view characters) {
        const size_t start = position;
        position = std::min(text.find_first_of(characters, start), text.size());
        return text.substr(start, position - start);
    }
    static std::string WithoutTail(std::string_view part, std::string_view characters) {
        return std::string(part.substr(0, part.find_last_not_of(characters) + 1));
    }

    static constexpr std::string_view COMMENTS = "#;", BLANKS = " \t\r\n#;";

    // With the comments among them. True when a new line was begun.
    bool SkipBlanks() {
        const size_t start = position;
        while (!AtEnd() && BLANKS.find(text[position]) != BLANKS.npos) {
            if (COMMENTS.find(text[position]) != COMMENTS.npos)
                TakeUpTo(LINE_ENDS);
            else
                ++position;
        }
        return text.substr(start, position - start).find_first_of(LINE_ENDS) != text.npos;
    }

    bool ReadSectionName(std::string& name) {
        SkipBlanks();
        TakeUpTo("[");
        if (AtEnd()) return false;
        ++position;
        name = TakeUpTo("]");
        if (AtEnd()) return false;
        ++position;
        return true;
    }

    // A name may go over several lines: a line without "=" belongs to the one after it.
    void ReadKeys(IniRecords<IniKey>& keys) {
        for (SkipBlanks(); !AtEnd() && text[position] != '['; SkipBlanks()) {
            std::string name = WithoutTail(TakeUpTo("="), BLANKS);
            if (AtEnd()) return;
            ++position;
            const bool hasValue = !SkipBlanks();
            if (hasValue) keys.Add({std::move(name), ReadValue()});
        }
    }

    std::string ReadValue() {
        if (text.substr(position).starts_with('"')) return ReadQuoted("\"\r\n");
        if (text.substr(position).starts_with('\'')) return ReadQuoted("'\r\n");
        return WithoutTail(TakeUpTo("#;\r\n"), " \t");
    }
    std::string ReadQuoted(std::string_view ends) {
        ++position;
        std::string value(TakeUpTo(ends));
        TakeUpTo(LINE_ENDS);
        return value;
    }

    std::string_view text;
    size_t position;
};

} // namespace

IniFile::IniFile(const char* fileName) : fileName(fileName) {
    if (const auto bytes = LoadSave_ReadWholeFile(LoadSave_FindFile(fileName)))
        sections = IniReader({reinterpret_cast<const char*>(bytes->data()), bytes->size()}).ReadSections();
}

IniFile IniFile::FromText(std::string_view text) {
    IniFile file;
    file.sections = IniReader(text).ReadSections();
    return file;
}

// --- looking up and changing -------------------------------------------------------------------------------

const IniSection* IniFile::FindSection(std::string_view section) const {
    return sections.FindLatest(section);
}

const IniKey* IniFile::FindKey(const IniSection& section, std::string_view key) {
    return section.keys.FindLatest(key);
}

const char* IniFile::ReadString(std::string_view section, std::string_view key, const char* fallback) const {
    const IniSection* found = FindSection(section);
    const IniKey* value = found ? FindKey(*found, key) : nullptr;
    return value ? value->value.c_str() : fallback;
}

void IniFile::WriteString(std::string_view section, std::string_view key, std::string_view value) {
    dirty = true;
    if (section == "SYSTEM_COMMAND") { // orders, which are never stored
        if (key == "INI_FILE_FLUSH" && value == "NOW") Flush();
        return;
    }
    IniSection* target = sections.FindLatest(section);
    if (!target) target = &sections.Add({std::string(section), {}});
    if (IniKey* old = target->keys.FindLatest(key))
        old->value = value;
    else
        target->keys.Add({std::string(key), std::string(value)});
}

bool IniFile::DeleteKey(std::string_view section, std::string_view key) {
    IniSection* found = sections.FindLatest(section);
    const bool deleted = found && found->keys.Delete(key);
    dirty |= deleted;
    return deleted;
}

bool IniFile::DeleteSection(std::string_view section) {
    const bool deleted = sections.Delete(section);
    dirty |= deleted;
    return deleted;
}

// --- writing -----------------------------------------------------------------------------------------------

namespace {

// Nothing can be escaped in these files, and a line that goes wrong damages those behind it. So a line counts
// only when it can be read again.
bool ReadsBack(const std::string& line, const IniKey& key) {
    const IniRecords<IniSection> sections = IniReader("[]\r\n" + line).ReadSections();
    return sections.All().size() == 1 && sections.All().front().keys.All() == std::list{key};
}

std::string KeyLine(IniKey key) {
    std::replace_if(
        key.value.begin(), key.value.end(), [](char c) { return c == '\r' || c == '\n'; }, ' ');
    for (const char* quote : {"\"", "'", ""}) {
        std::string line = key.name + "=" + quote + key.value + quote + "\r\n";
        if (ReadsBack(line, key)) return line;
    }
    std::replace(key.value.begin(), key.value.end(), '"', '\'');
    std::string line = key.name + "=\"" + key.value + "\"\r\n";
    if (ReadsBack(line, key)) return line;
    DebugConsole.Output("Error! This cannot be the name of a key in an INI file: %s\n", key.name.c_str());
    return "";
}

std::string SectionText(const IniSection& section) {
    std::string text = "[" + section.name + "]\r\n";
    if (section.name.find(']') != std::string::npos) {
        DebugConsole.Output("Error! This cannot be the name of a section in an INI file: %s\n",
                            section.name.c_str());
        return "";
    }
    for (const IniKey* key : section.keys.InWritingOrder())
        text += KeyLine(*key);
    return text;
}

} // namespace

std::string IniFile::Flush() {
    std::string text;
    for (const IniSection* section : sections.InWritingOrder())
        text += SectionText(*section);
    if (dirty && !fileName.empty()) dirty = !LoadSave_WriteFile(fileName.c_str(), text.data(), text.size());
    return text;
}
