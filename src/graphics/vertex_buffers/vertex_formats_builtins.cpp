#include "graphics/builtin_tables.h"
#include "graphics/vertex_buffers/vertex_formats.h"
#include "script/errors.h"
#include "value/arguments.h"

namespace {

void vertex_format_begin(RValue& result, CInstance*, CInstance*, int argc, RValue*) {
    result = RValue::Real(-1);
    if (argc != 0) return Error_Raise("vertex_format_begin(): Illegal argument count");
    if (FormatBeingBuilt)
        return Error_Raise("vertex_format_begin(): Can't start a new format, still creating another one.");
    FormatBeingBuilt = std::make_unique<VertexFormat>();
}

void AddElement(const char* name, int type, int usage) {
    if (!FormatBeingBuilt) return Error_Raise("vertex_format_add_%s(): haven't started a new format.", name);
    if (FormatBeingBuilt->elements.size() >= VertexFormat::COUNTED_ELEMENTS)
        return Error_Raise("vertex_format_add_%s(): Too many elements", name);
    FormatBeingBuilt->AddElement(type, usage);
}

void vertex_format_add_position(RValue&, CInstance*, CInstance*, int, RValue*) {
    AddElement("position", ELEMENT_FLOAT2, USAGE_POSITION);
}
void vertex_format_add_position_3d(RValue&, CInstance*, CInstance*, int, RValue*) {
    AddElement("position_3d", ELEMENT_FLOAT3, USAGE_POSITION);
}
void vertex_format_add_colour(RValue&, CInstance*, CInstance*, int, RValue*) {
    AddElement("colour", ELEMENT_COLOUR, USAGE_COLOUR);
}
void vertex_format_add_normal(RValue&, CInstance*, CInstance*, int, RValue*) {
    AddElement("normal", ELEMENT_FLOAT3, USAGE_NORMAL);
}
void vertex_format_add_texcoord(RValue&, CInstance*, CInstance*, int, RValue*) {
    AddElement("textcoord", ELEMENT_FLOAT2, USAGE_TEX_COORD);
}

void vertex_format_add_custom(RValue&, CInstance*, CInstance*, int, RValue* args) {
    const int type = Arg_GetInt32(args, 0), usage = Arg_GetInt32(args, 1);
    if (type < ELEMENT_FLOAT1 || type > ELEMENT_BYTES)
        return Error_Raise("vertex_format_add_custom(): illegal types");
    if (usage < USAGE_POSITION || usage > USAGE_SAMPLE)
        return Error_Raise("vertex_format_add_custom(): illegal usage");
    if (!FormatBeingBuilt) return Error_Raise("vertex_format_add_custom(): haven't started a new format.");
    // Games' shaders are compiled to read these two as texture coordinates.
    const bool blends = usage == USAGE_BLEND_WEIGHT || usage == USAGE_BLEND_INDICES;
    FormatBeingBuilt->AddElement(type, blends ? USAGE_TEX_COORD : usage);
}

void vertex_format_end(RValue& result, CInstance*, CInstance*, int, RValue*) {
    result = RValue::Real(-1);
    if (!FormatBeingBuilt)
        return Error_Raise("vertex_format_end(): Can't end format, you haven't started one yet.");
    result = RValue::Real(VertexFormat_Add(std::move(FormatBeingBuilt)));
}

void vertex_format_delete(RValue&, CInstance*, CInstance*, int, RValue* args) {
    VertexFormat_Delete(uint32_t(Arg_GetInt32(args, 0)));
}

constexpr BuiltinRow TABLE[] = {
    {"vertex_format_begin", vertex_format_begin, 0},
    {"vertex_format_add_position", vertex_format_add_position, 0},
    {"vertex_format_add_position_3d", vertex_format_add_position_3d, 0},
    {"vertex_format_add_colour", vertex_format_add_colour, 0},
    {"vertex_format_add_color", vertex_format_add_colour, 0},
    {"vertex_format_add_normal", vertex_format_add_normal, 0},
    {"vertex_format_add_textcoord", vertex_format_add_texcoord, 0},
    {"vertex_format_add_texcoord", vertex_format_add_texcoord, 0},
    {"vertex_format_add_custom", vertex_format_add_custom, 2},
    {"vertex_format_end", vertex_format_end, 0},
    {"vertex_format_delete", vertex_format_delete, 1},
};

} // namespace

BuiltinTable VertexFormat_Builtins() { return TABLE; }
