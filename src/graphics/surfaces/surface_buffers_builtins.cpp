// How game code moves pixels between surfaces and buffers.
#include "data/buffers/buffer_table.h"
#include "graphics/builtin_tables.h"
#include "graphics/surfaces/surfaces.h"
#include "script/errors.h"
#include "value/arguments.h"

namespace {

template<bool ToBuffer> void MovePixels(RValue&, CInstance*, CInstance*, int, RValue* args) {
    const int surface = Arg_GetInt32(args, 1), offset = Arg_GetInt32(args, 2);
    IBuffer* buffer = Buffer_Require(Arg_GetInt32(args, 0));
    if (!buffer) return;
    if (!GR_Surface_Exists(surface)) return Error_Raise("surface does not exist %d", surface);
    if (ToBuffer) {
        buffer->Seek(BUFFER_SEEK_START, offset);
        buffer->GetSurface(surface);
    } else {
        buffer->SetSurface(surface, offset);
    }
}

constexpr BuiltinRow TABLE[] = {
    {"buffer_get_surface", MovePixels<true>, 3},
    {"buffer_set_surface", MovePixels<false>, 3},
};

} // namespace

BuiltinTable SurfaceBuffer_Builtins() { return TABLE; }
