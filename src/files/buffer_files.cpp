// The bytes of buffers in files, and out of them again.
#include <string_view>

#include "data/buffers/buffer_ranges.h"
#include "files/load_save.h"

bool IBuffer::Save(const char* name, int offset, int count) const {
    const std::span<const uint8_t> bytes = UsedPart(offset, count);
    return LoadSave_WriteFile(name, bytes.data(), bytes.size());
}

bool IBuffer::Load(const char* name, int fileOffset, int count, int offset) {
    const std::string_view address = name;
    if (address.starts_with("http://") || address.starts_with("https://")) return false;
    const auto bytes = LoadSave_ReadWholeFile(LoadSave_FindFile(name));
    if (!bytes) return false;
    Buffer_CopyFromMemory(this, bytes->data(), static_cast<int>(bytes->size()), fileOffset, count,
                          offset < 0 ? 0 : offset, true, kind == buffer_wrap, false);
    return true;
}
