// Textures and texture groups as game code sees them.
#include <algorithm>
#include <vector>

#include "core/consoles.h"
#include "graphics/builtin_tables.h"
#include "graphics/textures/page_coordinates.h"
#include "graphics/textures/texture_groups.h"
#include "graphics/textures/texture_objects.h"
#include "graphics/textures/textures.h"
#include "script/errors.h"
#include "value/arguments.h"
#include "value/ref_array.h"

namespace {

// --- one texture ------------------------------------------------------------------------------------------

// A page entry has no size of its own here: its pictures are measured by texture_get_uvs.
int TextureId(const RValue* args, int index) {
    int64_t handle = Arg_GetPtrOrInt(args, index);
    return handle == int32_t(handle) ? int32_t(handle) : -1;
}

void texture_get_width(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Real(double(GR_Texture_GetUMax(TextureId(args, 0))));
}
void texture_get_height(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Real(double(GR_Texture_GetVMax(TextureId(args, 0))));
}

template<int TextureD3D::*Side> void TexelSize(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    const TextureD3D* texture = GR_Texture_GetTexture(Texture_FromHandle(Arg_GetPtrOrInt(args, 0)));
    result = RValue::Real(texture && texture->*Side > 0 ? 1.0 / texture->*Side : 1.0);
}

void texture_get_uvs(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    const auto uvs = TexturePage_GetUVs(Arg_GetPtrOrInt(args, 0));
    Array_CreateFromReals(result, int(uvs.size()), uvs.data());
}

void texture_global_scale(RValue&, CInstance*, CInstance*, int, RValue* args) {
    int scale = Arg_GetInt32(args, 0);
    if (scale < 1 || (scale & (scale - 1)))
        return Error_Raise(
            "texture global scale needs to be a positive power of 2 integer (i.e. 1, 2, 4, 8....)");
    TextureGlobalScale = scale;
}

// Textures come to the device when they are first drawn, in the order in which they are drawn.
void texture_preload(RValue&, CInstance*, CInstance*, int, RValue*) {}
void texture_set_priority(RValue&, CInstance*, CInstance*, int, RValue*) {}

void texture_debug_messages(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Real(-1);
    TextureDebugMessageLevel = Arg_GetInt32(args, 0);
}

// --- textures by id or by the name of their group ---------------------------------------------------------

// False when a name matches no group, which is said. An id that names no texture gives none.
bool FindTextures(const RValue* args, const char* function, std::vector<TextureD3D*>& textures) {
    std::vector<int> ids;
    if (RValue_GetKind(args[0]) == VALUE_STRING) {
        const char* name = RValue_GetText(args[0]);
        const TextureGroup* group = TextureGroup_Find(name);
        if (!group) {
            OutputConsole.Output("%s(): Texture group %s not found\n", function, name);
            return false;
        }
        ids = group->textures;
    } else {
        ids = {Arg_GetInt32(args, 0)};
    }
    for (int id : ids)
        if (TextureD3D* texture = GR_Texture_GetTexture(id)) textures.push_back(texture);
    return true;
}

void texture_flush(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Real(-1);
    std::vector<TextureD3D*> textures;
    FindTextures(args, "texture_flush", textures);
    std::ranges::for_each(textures, TextureD3D_Flush);
}

void texture_prefetch(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Real(-1);
    std::vector<TextureD3D*> textures;
    FindTextures(args, "texture_prefetch", textures);
    TextureD3D_PrefetchAll(textures);
}

void texture_is_ready(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    std::vector<TextureD3D*> textures;
    bool found = FindTextures(args, "texture_is_ready", textures);
    if (RValue_GetKind(args[0]) != VALUE_STRING) found = !textures.empty();
    result = RValue::Bool(found && std::ranges::all_of(textures, [](const TextureD3D* texture) {
                              return (texture->flags & TEXTURE_ON_GPU) != 0;
                          }));
}

// --- what is in a group -----------------------------------------------------------------------------------

void AnswerGroup(RValue& result, int argc, const RValue* args, const char* function,
                 std::vector<int> TextureGroup::*list) {
    if (argc != 1) {
        result = RValue::Real(-1);
        return Error_Raise("%s() - needs the name of the texture group", function);
    }
    std::vector<double> numbers;
    if (const TextureGroup* group = TextureGroup_Find(Arg_GetString(args, 0)))
        numbers.assign((group->*list).begin(), (group->*list).end());
    Array_CreateFromReals(result, int(numbers.size()), numbers.data());
}

void texturegroup_get_textures(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    AnswerGroup(result, argc, args, "texturegroup_get_textures", &TextureGroup::textures);
}
void texturegroup_get_sprites(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    AnswerGroup(result, argc, args, "texturegroup_get_sprites", &TextureGroup::sprites);
}
void texturegroup_get_fonts(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    AnswerGroup(result, argc, args, "texturegroup_get_fonts", &TextureGroup::fonts);
}
void texturegroup_get_tilesets(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    AnswerGroup(result, argc, args, "texturegroup_get_tilesets", &TextureGroup::tilesets);
}

constexpr BuiltinRow ROWS[] = {
    {"texture_get_width", texture_get_width, 1},
    {"texture_get_height", texture_get_height, 1},
    {"texture_get_texel_width", TexelSize<&TextureD3D::width>, 1},
    {"texture_get_texel_height", TexelSize<&TextureD3D::height>, 1},
    {"texture_get_uvs", texture_get_uvs, 1},
    {"texture_global_scale", texture_global_scale, 1},
    {"texture_preload", texture_preload, 1},
    {"texture_set_priority", texture_set_priority, 2},
    {"texture_debug_messages", texture_debug_messages, 1},
    {"texture_flush", texture_flush, 1},
    {"texture_prefetch", texture_prefetch, 1},
    {"texture_is_ready", texture_is_ready, 1},
    {"texturegroup_get_textures", texturegroup_get_textures, 1},
    {"texturegroup_get_sprites", texturegroup_get_sprites, 1},
    {"texturegroup_get_fonts", texturegroup_get_fonts, 1},
    {"texturegroup_get_tilesets", texturegroup_get_tilesets, 1},
};

} // namespace

BuiltinTable Texture_Builtins() { return ROWS; }
