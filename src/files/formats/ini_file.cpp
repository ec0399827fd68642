#include "files/formats/ini_file.h"

#include <algorithm>
#include <unordered_map>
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

    std::vector<IniSection> ReadSections() {
        std::vector<IniSection> sections;
        for (std::string name; ReadSectionName(name);) {
            sections.push_back({std::move(name), {}});
            ReadKeys(sections.back().keys);
        }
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
    void ReadKeys(std::vector<IniKey>& keys) {
        for (SkipBlanks(); !AtEnd() && text[position] != '['; SkipBlanks()) {
            std::string name = WithoutTail(TakeUpTo("="), BLANKS);
            if (AtEnd()) return;
            ++position;
            const bool hasValue = !SkipBlanks();
            if (hasValue) keys.push_back({std::move(name), ReadValue()});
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

namespace {

template<class Records> auto* FindLatest(Records& records, std::string_view name) {
    const auto found =
        std::find_if(records.rbegin(), records.rend(), [name](auto& record) { return record.name == name; });
    return found == records.rend() ? nullptr : &*found;
}

// With those that it has hidden.
template<class Records> bool Delete(Records& records, std::string_view name) {
    return std::erase_if(records, [name](auto& record) { return record.name == name; }) > 0;
}

} // namespace

const IniSection* IniFile::FindSection(std::string_view section) const {
    return FindLatest(sections, section);
}

const IniKey* IniFile::FindKey(const IniSection& section, std::string_view key) {
    return FindLatest(section.keys, key);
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
    IniSection* target = FindLatest(sections, section);
    if (!target) target = &sections.emplace_back(IniSection{std::string(section), {}});
    if (IniKey* old = FindLatest(target->keys, key))
        old->value = value;
    else
        target->keys.push_back({std::string(key), std::string(value)});
}

bool IniFile::DeleteKey(std::string_view section, std::string_view key) {
    IniSection* found = FindLatest(sections, section);
    const bool deleted = found && Delete(found->keys, key);
    dirty |= deleted;
    return deleted;
}

bool IniFile::DeleteSection(std::string_view section) {
    const bool deleted = Delete(sections, section);
    dirty |= deleted;
    return deleted;
}

// --- writing -----------------------------------------------------------------------------------------------

namespace {

// The latest comes first in the file. Of those with one name the latest comes last, or another of them would
// count when the file is read again.
template<class Record> auto InWritingOrder(const std::vector<Record>& records) {
    std::unordered_map<std::string_view, size_t> groups;
    std::vector<std::pair<size_t, const Record*>> order;
    for (auto record = records.rbegin(); record != records.rend(); ++record)
        order.emplace_back(groups.emplace(record->name, groups.size()).first->second, &*record);
    std::sort(order.begin(), order.end());
    return order;
}

// Nothing can be escaped in these files, and a line that goes wrong damages those behind it. So a line counts
// only when it can be read again.
bool ReadsBack(const std::string& line, const IniKey& key) {
    const std::vector<IniSection> sections = IniReader("[]\r\n" + line).ReadSections();
    return sections.size() == 1 && sections[0].keys == std::vector{key};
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
    for (const auto& [group, key] : InWritingOrder(section.keys))
        text += KeyLine(*key);
    return text;
}

} // namespace

std::string IniFile::Flush() {
    std::string text;
    for (const auto& [group, section] : InWritingOrder(sections))
        text += SectionText(*section);
    if (dirty && !fileName.empty()) dirty = !LoadSave_WriteFile(fileName.c_str(), text.data(), text.size());
    return text;
}
