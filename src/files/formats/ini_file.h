// A file of settings: sections with keys and their values, all of them texts. Names are case-sensitive. When
// a name occurs twice, the later one counts.
#pragma once

#include <string>
#include <string_view>
#include <vector>

struct IniKey {
    std::string name, value;
    bool operator==(const IniKey&) const = default;
};
struct IniSection {
    std::string name;
    std::vector<IniKey> keys; // the latest last, as in the file
};

class IniFile {
  public:
    IniFile() = default;                            // empty, without a file
    explicit IniFile(const char* fileName);         // a missing file is an empty one, until it is written
    static IniFile FromText(std::string_view text); // never written to a file

    // What these answer stays valid until the next change.
    const std::vector<IniSection>& Sections() const { return sections; }
    const IniSection* FindSection(std::string_view section) const; // null when there is none
    static const IniKey* FindKey(const IniSection& section, std::string_view key);
    const char* ReadString(std::string_view section, std::string_view key, const char* fallback) const;

    void WriteString(std::string_view section, std::string_view key, std::string_view value);
    bool DeleteKey(std::string_view section, std::string_view key); // false when there was none
    bool DeleteSection(std::string_view section);

    // Saves the file if something has changed. Answers its text.
    std::string Flush();

  private:
    std::string fileName;
    std::vector<IniSection> sections; // the latest last
    bool dirty = false;
};
