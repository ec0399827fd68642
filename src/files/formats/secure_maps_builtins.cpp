// The ds_map_secure functions. Whatever cannot be loaded answers -1, without a message.
#include <algorithm>

#include "data/buffers/buffer_table.h"
#include "files/builtin_tables.h"
#include "files/formats/secure_maps.h"
#include "files/load_save.h"
#include "value/arguments.h"
#include "value/scoped_value.h"

namespace {

void Save(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Real(0);
    const std::string text = DsMap_ToSecureText(Arg_GetInt32(args, 0));
    LoadSave_WriteFile(Arg_GetString(args, 1), text.data(), text.size());
}

void Load(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    const auto bytes = LoadSave_ReadSaveFile(Arg_GetString(args, 0));
    result = RValue::Real(bytes ? DsMap_FromSecureText({bytes->begin(), bytes->end()}) : -1);
}

void SaveToBuffer(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    const ScopedValue text(DsMap_ToSecureText(Arg_GetInt32(args, 0)).c_str());
    result = RValue::Real(Buffer_WriteValue(Arg_GetInt32(args, 1), buffer_text, text));
}

void LoadFromBuffer(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Real(-1);
    IBuffer* buffer = Buffer_Get(Arg_GetInt32(args, 0));
    if (!buffer) return;
    std::string text(std::max(buffer->size - buffer->position, 0), '\0');
    buffer->ReadBlock(text.data(), 1, static_cast<int64_t>(text.size()));
    result.real = DsMap_FromSecureText(text);
}

constexpr BuiltinRow TABLE[] = {
    {"ds_map_secure_save", Save, 2},
    {"ds_map_secure_load", Load, 1},
    {"ds_map_secure_load_buffer", LoadFromBuffer, 1},
    {"ds_map_secure_save_buffer", SaveToBuffer, 2},
};

} // namespace

BuiltinTable SecureMap_Builtins() { return TABLE; }
