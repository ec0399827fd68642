// How game code queues saves and loads of buffers.
#include <string>

#include "core/consoles.h"
#include "files/sandbox.h"
#include "network/buffer_requests.h"
#include "network/builtin_tables.h"
#include "value/arguments.h"

namespace {

template<auto Queue> void QueueFile(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Real(-1);
    const int buffer = Arg_GetInt32(args, 0);
    const std::string name = Arg_GetString(args, 1);
    const int offset = Arg_GetInt32(args, 2), count = Arg_GetInt32(args, 3);
    result.real = Queue(buffer, name, offset, count);
}

void BeginGroup(RValue&, CInstance*, CInstance*, int, RValue* args) {
    BufferAsync_BeginGroup(Arg_GetString(args, 0));
}

void EndGroup(RValue& result, CInstance*, CInstance*, int, RValue*) {
    result = RValue::Real(BufferAsync_EndGroup());
}

// All but one are for the save dialogs and slots of other systems. Here their values are only checked.
void SetGroupOption(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Real(0);
    if (RValue_GetKind(args[0]) == VALUE_STRING && !(args[0].string && args[0].string->Text())) return;
    const std::string option = Arg_GetString(args, 0);
    if (option == "temprloc") {
        if (const char* path = Arg_GetString(args, 1); *path) PathList_Add(WriteGrants, path, true);
    } else if (option == "subtitle" || option == "slottitle") {
        Arg_GetString(args, 1);
        result.real = 1;
    } else if (option == "showdialog") {
        Arg_GetBool(args, 1);
        result.real = 1;
    } else if (option == "savepadindex" || option == "saveslotsize" || option == "vita_outofspace_msg" ||
               option == "accountindex" || option == "ps_create_backup") {
        Arg_GetInt32(args, 1);
    } else {
        DebugConsole.Output("unknown option %s passed to F_BUFFER_Async_Group_Option\n", option.c_str());
    }
}

constexpr BuiltinRow TABLE[] = {
    {"buffer_save_async", QueueFile<BufferAsync_Save>, 4},
    {"buffer_load_async", QueueFile<BufferAsync_Load>, 4},
    {"buffer_async_group_begin", BeginGroup, 1},
    {"buffer_async_group_end", EndGroup, 0},
    {"buffer_async_group_option", SetGroupOption, 2},
};

} // namespace

BuiltinTable BufferAsync_Builtins() { return TABLE; }
