// A file of settings: sections with keys and their values, all of them texts. Names are case-sensitive. When
// a name occurs twice, the later one counts.
#pragma once

#include <iterator>
#include <list>
#include <map>
#include <string>
#include <string_view>
#include <vector>

// Sections or keys in the order in which they came, and found by their names.
template<class Record> class IniRecords {
  public:
    IniRecords() = default;
    // Moved only: the index of a copy would point into the original.
    IniRecords(IniRecords&&) = default;
    IniRecords& operator=(IniRecords&&) = default;

    const std::list<Record>& All() const { return records; } // the latest last
    // Null when there is none. Its name must stay as it is.
    Record* FindLatest(std::string_view name) const {
        const auto after = byName.upper_bound(name);
        if (after == byName.begin() || std::prev(after)->first != name) return nullptr;
        return &*std::prev(after)->second;
    }
    Record& Add(Record record) {
        const auto place = records.insert(records.end(), std::move(record));
        byName.emplace(place->name, place);
        return *place;
    }
    // With those that it has hidden. False when there was none.
    bool Delete(std::string_view name) {
        const size_t before = records.size();
        for (auto [entry, end] = byName.equal_range(name); entry != end;)
            records.erase(byName.extract(entry++).mapped());
        return records.size() < before;
    }
    // The latest comes first in the file. Of those with one name the latest comes last, or another of them
    // would count when the file is read again.
    std::vector<const Record*> InWritingOrder() const {
        std::vector<const Record*> order;
        for (auto record = records.rbegin(); record != records.rend(); ++record) {
            if (&*record != FindLatest(record->name)) continue;
            for (auto [entry, end] = byName.equal_range(record->name); entry != end; ++entry)
                order.push_back(&*entry->second);
        }
        return order;
    }

  private:
    std::list<Record> records;
    std::multimap<std::string_view, typename std::list<Record>::iterator> byName; // equal ones as they came
};

struct IniKey {
    std::string name, value;
    bool operator==(const IniKey&) const = default;
};
struct IniSection {
    std::string name;
    IniRecords<IniKey> keys;
};

class IniFile {
  public:
    IniFile() = default;                            // empty, without a file
    explicit IniFile(const char* fileName);         // a missing file is an empty one, until it is written
    static IniFile FromText(std::string_view text); // never written to a file

    // What these answer stays valid until the next change.
    const std::list<IniSection>& Sections() const { return sections.All(); }
    const IniSection* FindSection(std::string_view section) const; // null when there is none
    static const IniKey* FindKey(const IniSection& section, std::string_view key);
    const char* ReadString(std::string_view section, std::string_view key, const char* fallback) const;

    void WriteString(std::string_view section, std::string_view key, std::string_view value);
    bool DeleteKey(std::string_view section, std::string_view key); // false when there was none
    bool DeleteSection(std::string_view section);

    // Saves the file if something has changed. Answers its text.
    std::string Flush();
    // The name of the file if it lacks such a change, else empty.
    std::string UnsavedName() const { return dirty ? fileName : ""; }

  private:
    std::string fileName;
    IniRecords<IniSection> sections;
    bool dirty = false;
};
