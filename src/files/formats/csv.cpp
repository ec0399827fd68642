#include "files/formats/csv.h"

#include "files/formats/byte_order_mark.h"
#include "files/load_save.h"

namespace {

// As in "say ""hi"", then go": the quote here is the second of a pair, and another is still to close the
// field.
bool EndsPairOfQuotes(std::string_view line, size_t at) {
    return line[at - 1] == '"' && line.find('"', at + 1) != line.npos;
}

// A quote counts as one only at the edge of a field. Elsewhere two of them stand for one character.
std::vector<std::string> ReadRow(std::string_view line) {
    std::vector<std::string> fields(1);
    bool quoted = false, fieldBegins = true, halfQuote = false;
    for (size_t i = 0; i < line.size(); ++i) {
        if (line[i] == ',' && !quoted) {
            fields.emplace_back();
            fieldBegins = true;
            continue;
        }
        const bool beforeComma = i + 1 == line.size() || line[i + 1] == ',';
        if (line[i] != '"') {
            fields.back() += line[i];
        } else if (quoted && beforeComma && !(halfQuote && EndsPairOfQuotes(line, i))) {
            quoted = false;
        } else if (fieldBegins) {
            quoted = true;
        } else {
            if (halfQuote) fields.back() += '"';
            halfQuote = !halfQuote;
        }
        fieldBegins = false;
    }
    return fields;
}

} // namespace

CsvTable Csv_Parse(std::string_view text) {
    constexpr std::string_view LINE_ENDS = "\r\n";
    CsvTable table;
    text = text.substr(0, text.find('\0'));
    text.remove_prefix(ByteOrderMark_Length(text)); // which spreadsheets write
    for (size_t start; (start = text.find_first_not_of(LINE_ENDS)) != text.npos;) {
        text.remove_prefix(start);
        const std::string_view line = text.substr(0, text.find_first_of(LINE_ENDS));
        text.remove_prefix(line.size());
        table.rows.push_back(ReadRow(line));
        if (table.columns == 0) table.columns = table.rows[0].size();
        if (table.rows.back().size() > table.columns) table.rows.back().resize(table.columns);
    }
    return table;
}

std::optional<CsvTable> Csv_Load(const char* name) {
    const auto bytes = LoadSave_ReadWholeFile(LoadSave_FindFile(name));
    if (!bytes) return {};
    CsvTable table = Csv_Parse({reinterpret_cast<const char*>(bytes->data()), bytes->size()});
    if (table.rows.empty()) return {};
    return table;
}
