// Tables in text files: a row in every line, with commas between the fields. Fields that hold commas stand in
// quotes.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

struct CsvTable {
    size_t columns = 0; // as many as the first line has; a row may have fewer, never more
    std::vector<std::vector<std::string>> rows;
};

CsvTable Csv_Parse(std::string_view text);          // lines without a character count for nothing
std::optional<CsvTable> Csv_Load(const char* name); // nothing for a missing file, or one without a row
