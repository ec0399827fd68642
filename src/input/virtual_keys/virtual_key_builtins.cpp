// How game code makes, shows and deletes virtual keys. Each function has two names.
#include "input/builtin_tables.h"
#include "input/virtual_keys/virtual_keys.h"
#include "script/builtin_parameters.h"
#include "script/errors.h"

namespace {

// The handle of a free entry will do.
template<int Set, int Clear> void ChangeFlags(int32_t handle) {
    if (handle < 1 || handle > std::ssize(VirtualKeys)) return Error_Raise("Illegal virtual key handle");
    int16_t& flags = VirtualKeys[handle - 1].flags;
    flags = int16_t((flags | Set) & ~Clear);
}

constexpr BuiltinRoutine Add = PlainRoutine<VirtualKeys_Add>;
constexpr BuiltinRoutine Delete = PlainRoutine<ChangeFlags<0, ~0>>;
constexpr BuiltinRoutine Show = PlainRoutine<ChangeFlags<VirtualKey::VISIBLE, 0>>;
constexpr BuiltinRoutine Hide = PlainRoutine<ChangeFlags<0, VirtualKey::VISIBLE>>;

constexpr BuiltinRow ROWS[] = {
    {"virtual_key_add", Add, 5},          {"Wuzu_AddVirtualKey", Add, 5},   {"virtual_key_delete", Delete, 1},
    {"Wuzu_DeleteVirtualKey", Delete, 1}, {"virtual_key_show", Show, 1},    {"Wuzu_ShowVirtualKey", Show, 1},
    {"virtual_key_hide", Hide, 1},        {"Wuzu_HideVirtualKey", Hide, 1},
};

} // namespace

BuiltinTable VirtualKey_Builtins() { return ROWS; }
