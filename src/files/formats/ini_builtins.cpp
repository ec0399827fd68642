// The ini functions. They work on one file at a time, which is saved when it is closed or when another one is
// opened.
#include <cstdio>
#include <cstdlib>
#include <optional>
#include <string>
#include <string_view>

#include "files/builtin_tables.h"
#include "files/formats/ini_file.h"
#include "files/handles/file_objects.h"
#include "files/handles/open_files.h"
#include "script/builtin_parameters.h"
#include "script/errors.h"
#include "value/text/any_text.h"

namespace {

using Text = std::string_view; // ends in a zero byte

std::optional<IniFile> Current;

// Null after a runtime error.
IniFile* FileTo(const char* purpose) {
    if (Current) return &*Current;
    Error_Raise("Trying to %s undefined INI file", purpose);
    return nullptr;
}
IniFile* FileToRead() { return FileTo("read from"); }
IniFile* FileToWrite() { return FileTo("write to"); }
IniFile* FileToChange() { return FileTo("change"); }

std::string Close() {
    std::string text = Current ? Current->Flush() : "";
    Current.reset();
    return text;
}

void Open(Text fileName) {
    if (fileName.empty()) return;
    Close();
    Current = IniFile(fileName.data());
}
void OpenFromString(Text text) {
    Close();
    Current = IniFile::FromText(text);
}

// --- reading -----------------------------------------------------------------------------------------------

std::string ReadString(Text section, Text key, const AnyText& fallback) {
    const IniFile* file = FileToRead();
    return file ? file->ReadString(section, key, fallback.c_str()) : "";
}
double ReadReal(Text section, Text key, double fallback) {
    const IniFile* file = FileToRead();
    const char* value = file ? file->ReadString(section, key, nullptr) : nullptr;
    return value ? std::atof(value) : fallback;
}
bool KeyExists(Text section, Text key) {
    const IniFile* file = FileToRead();
    return file && file->ReadString(section, key, nullptr);
}
bool SectionExists(Text section) {
    const IniFile* file = FileToRead();
    return file && file->FindSection(section);
}

// --- writing -----------------------------------------------------------------------------------------------

void WriteString(Text section, Text key, Text value) {
    if (IniFile* file = FileToWrite()) file->WriteString(section, key, value);
}
void WriteReal(Text section, Text key, double number) {
    char text[400]; // the largest numbers have more than 300 digits
    std::snprintf(text, sizeof text, "%f", number);
    WriteString(section, key, text);
}
void DeleteKey(Text section, Text key) {
    if (IniFile* file = FileToChange()) file->DeleteKey(section, key);
}
void DeleteSection(Text section) {
    if (IniFile* file = FileToChange()) file->DeleteSection(section);
}

constexpr BuiltinRow TABLE[] = {
    {"ini_open", PlainRoutine<Open>, 1},
    {"ini_open_from_string", PlainRoutine<OpenFromString>, 1},
    {"ini_close", PlainRoutine<Close>, 0},
    {"ini_read_string", PlainRoutine<ReadString>, 3},
    {"ini_read_real", PlainRoutine<ReadReal>, 3},
    {"ini_write_string", PlainRoutine<WriteString>, 3},
    {"ini_write_real", PlainRoutine<WriteReal>, 3},
    {"ini_key_exists", PlainRoutine<KeyExists>, 2},
    {"ini_section_exists", PlainRoutine<SectionExists>, 1},
    {"ini_key_delete", PlainRoutine<DeleteKey>, 2},
    {"ini_section_delete", PlainRoutine<DeleteSection>, 1},
};

} // namespace

BuiltinTable Ini_Builtins() { return TABLE; }

void Ini_Drop() {
    const std::string name = Current ? Current->UnsavedName() : "";
    if (!name.empty()) LoadSaveFile_ReportLost(name);
    Current.reset();
}
