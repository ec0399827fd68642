#include "files/handles/file_objects.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string_view>

#include "core/consoles.h"
#include "core/text/bytes_as_text.h"
#include "files/disk_paths.h"
#include "files/formats/byte_order_mark.h"
#include "files/load_save.h"
#include "files/sandbox.h"

namespace {

bool IsSpace(uint8_t byte) { return byte == ' ' || (byte >= '\t' && byte <= '\r'); }

} // namespace

std::unique_ptr<LoadSaveFile> LoadSaveFile_Open(const char* name, const char* mode) {
    const auto asksFor = [mode](const char* letters) { return std::strpbrk(mode, letters) != nullptr; };
    const bool writes = asksFor("wa+");
    if (writes && !File_CreateParentDirectory(LoadSave_ResolveSavePath(name))) return nullptr;

    std::optional<std::vector<uint8_t>> content;
    if (asksFor("ra")) {
        content = LoadSave_ReadFile(name);
        if (!content) content = LoadSave_ReadSaveFile(name);
    }
    if (!content && !writes) return nullptr;

    auto file = std::make_unique<LoadSaveFile>();
    if (content) file->bytes = std::move(*content);
    if (asksFor("t")) file->position = ByteOrderMark_Length(TextOfBytes(file->bytes));
    if (asksFor("a")) file->position = file->bytes.size();
    file->writeBack = writes;
    if (writes) file->writeBackName = name;
    return file;
}

void LoadSaveFile_Close(std::unique_ptr<LoadSaveFile> file) {
    if (file->writeBack)
        LoadSave_WriteFile(file->writeBackName.c_str(), file->bytes.data(), file->bytes.size());
}

void LoadSaveFile_Drop(std::unique_ptr<LoadSaveFile> file) {
    if (file->dirty) LoadSaveFile_ReportLost(file->writeBackName);
}

void LoadSaveFile_ReportLost(const std::string& name) {
    DebugConsole.Output("What the game wrote to '%s' is lost: it has not closed the file\n", name.c_str());
}

// --- reading -----------------------------------------------------------------------------------------------

int LoadSaveFile_ReadByte(LoadSaveFile& file) {
    return LoadSaveFile_IsEOF(file) ? -1 : file.bytes[file.position++];
}

size_t LoadSaveFile_ReadBlock(void* destination, size_t elementSize, size_t count, LoadSaveFile& file) {
    if (LoadSaveFile_IsEOF(file)) return 0;
    const size_t length = std::min(elementSize * count, file.bytes.size() - file.position);
    std::copy_n(file.bytes.begin() + file.position, length, static_cast<uint8_t*>(destination));
    file.position += length;
    return length;
}

size_t LoadSaveFile_ReadReal(LoadSaveFile& file, double& value) {
    while (!LoadSaveFile_IsEOF(file) && IsSpace(file.bytes[file.position]))
        ++file.position;
    value = 0;
    if (LoadSaveFile_IsEOF(file)) return 0;
    file.bytes.push_back(0); // where the C library stops at the latest
    const auto* start = reinterpret_cast<const char*>(&file.bytes[file.position]);
    char* end = nullptr;
    value = std::strtod(start, &end);
    file.bytes.pop_back();
    const auto length = static_cast<size_t>(end - start);
    file.position += length;
    return length;
}

// --- writing -----------------------------------------------------------------------------------------------

size_t LoadSaveFile_Write(const void* data, size_t elementSize, size_t count, LoadSaveFile& file) {
    const size_t length = elementSize * count, end = file.position + length;
    if (end > file.bytes.size()) file.bytes.resize(end);
    std::copy_n(static_cast<const uint8_t*>(data), length, file.bytes.begin() + file.position);
    file.position = end;
    file.dirty = true;
    return length;
}

size_t LoadSaveFile_WriteText(LoadSaveFile& file, const char* text) {
    std::string lines;
    for (char before = 0; *text; before = *text++) {
        if (*text == '\n' && before != '\r') lines += '\r';
        lines += *text;
    }
    return LoadSaveFile_Write(lines.data(), 1, lines.size(), file);
}

// --- the position ------------------------------------------------------------------------------------------

size_t LoadSaveFile_Seek(LoadSaveFile& file, int64_t offset, int origin) {
    const auto size = static_cast<int64_t>(file.bytes.size());
    int64_t position = static_cast<int64_t>(file.position);
    if (origin == SEEK_SET) position = offset;
    if (origin == SEEK_CUR) position += offset;
    if (origin == SEEK_END) position = std::min(size - offset, size); // counts backwards
    file.position = static_cast<size_t>(std::clamp<int64_t>(position, 0, INT32_MAX));
    return file.position;
}

bool LoadSaveFile_IsEOF(const LoadSaveFile& file) { return file.position >= file.bytes.size(); }

bool LoadSaveFile_IsEOLN(const LoadSaveFile& file) {
    if (LoadSaveFile_IsEOF(file)) return true;
    const uint8_t next = file.bytes[file.position];
    return next == '\r' || next == '\n';
}
