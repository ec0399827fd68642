// Surfaces as game code sees them.
#include "graphics/builtin_tables.h"
#include "graphics/device/render_state.h"
#include "graphics/drawing/primitives.h"
#include "graphics/images/image_files.h"
#include "graphics/surfaces/surfaces.h"
#include "graphics/textures/texture_objects.h"
#include "graphics/textures/texture_pixels.h"
#include "graphics/textures/textures.h"
#include "graphics/upcalls.h"
#include "graphics/view/view.h"
#include "script/builtin_parameters.h"
#include "script/errors.h"
#include "value/arguments.h"

namespace {

int Int(const RValue* args, int index) { return Arg_GetInt32(args, index); }
float Float(const RValue* args, int index) { return Arg_GetFloat(args, index); }

constexpr uint32_t WHITE = 0xFFFFFF;

// False, after a runtime error, when there is no such surface.
bool NeedSurface(int id) {
    if (GR_Surface_Exists(id)) return true;
    Error_Raise("Trying to use non-existing surface.");
    return false;
}

// --- making and freeing -----------------------------------------------------------------------------------

void surface_create(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    int width = Int(args, 0), height = Int(args, 1);
    if (width <= 0 || height <= 0) {
        result = RValue::Real(0);
        return Error_Raise("Can't create a surface with either a width or height with a value less than or "
                           "equal to zero");
    }
    int id = GR_Surface_Create(width, height);
    result = RValue::Real(id);
    Debug_PostEvent(DEBUG_EVENT_GRAPHICS, "Create %ix%i surface (id %i)", width, height, id);
}

void surface_create_ext(RValue& result, CInstance*, CInstance*, int, RValue*) {
    result = RValue::Real(-1);
    Error_Raise("surface_create_ext() not supported");
}

void surface_free(RValue&, CInstance*, CInstance*, int, RValue* args) {
    int id = Int(args, 0);
    if (id < 0) return;
    if (GR_Surface_IsOnStack(id))
        return Error_Raise("Surface in use via surface_set_target(). It can not be freed until it has been "
                           "removed from the surface stack.");
    GR_Surface_Free(id);
    Debug_PostEvent(DEBUG_EVENT_GRAPHICS, "Free surface (id %i)", id);
}

void surface_resize(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    constexpr int LARGEST_SIDE = 8192;
    int id = Int(args, 0), width = Int(args, 1), height = Int(args, 2);
    if (width < 1 || height < 1 || width > LARGEST_SIDE || height > LARGEST_SIDE)
        return Error_Raise("Invalid surface dimensions");
    if (id == ApplicationSurface.surface) { // the frame is being drawn into it
        ApplicationSurface.resizePending = true;
        ApplicationSurface.pendingWidth = width;
        ApplicationSurface.pendingHeight = height;
        result = RValue::Real(1);
        return;
    }
    if (!GR_Surface_Exists(id)) return Error_Raise("Surface does not exist");
    if (!GR_Surface_Resize(id, width, height)) return;
    result = RValue::Real(1);
    Debug_PostEvent(DEBUG_EVENT_GRAPHICS, "Resize surface to %ix%i (id %i)", width, height, id);
}

void surface_exists(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Real(GR_Surface_Exists(Int(args, 0)));
}
void surface_get_width(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Real(GR_Surface_GetWidth(Int(args, 0)));
}
void surface_get_height(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Real(GR_Surface_GetHeight(Int(args, 0)));
}
void surface_get_texture(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Ptr(reinterpret_cast<void*>(intptr_t(GR_Surface_GetTexture(Int(args, 0)))));
}
void surface_depth_disable(RValue&, CInstance*, CInstance*, int, RValue* args) {
    NewSurfacesHaveDepth = !Arg_GetBool(args, 0);
}
void surface_get_depth_disable(RValue& result, CInstance*, CInstance*, int, RValue*) {
    result = RValue::Real(!NewSurfacesHaveDepth);
}

// --- drawing into them ------------------------------------------------------------------------------------

void surface_get_target(RValue& result, CInstance*, CInstance*, int, RValue*) {
    result = RValue::Real(GR_Surface_GetTarget());
}
void surface_get_target_ext(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Real(GR_Surface_GetTargetExt(Int(args, 0)));
}
void surface_set_target(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Real(GR_Surface_SetTarget(0, Int(args, 0)));
}
void surface_set_target_ext(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Real(GR_Surface_SetTarget(Int(args, 0), Int(args, 1)));
}
void surface_reset_target(RValue& result, CInstance*, CInstance*, int, RValue*) {
    result = RValue::Real(GR_Surface_ResetTarget());
}

// --- pixels -----------------------------------------------------------------------------------------------

uint32_t ReadPixel(const RValue* args) {
    int id = Int(args, 0), x = Int(args, 1), y = Int(args, 2);
    if (!NeedSurface(id)) return 0;
    auto pixel = GR_Texture_ReadPixels(GR_Texture_GetTexture(GR_Surface_GetTexture(id)), x, y, 1, 1);
    return pixel ? pixel[0] : 0;
}

void surface_getpixel(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Real(ReadPixel(args) & 0xFFFFFF);
}
void surface_getpixel_ext(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Real(ReadPixel(args));
}

void Save(int id, const char* file, int x, int y, int width, int height) {
    if (!NeedSurface(id)) return;
    auto pixels =
        GR_Texture_ReadPixels(GR_Texture_GetTexture(GR_Surface_GetTexture(id)), x, y, width, height);
    write_png_file(file, pixels.get(), width, height); // says so itself when nothing of it lies inside
}

void surface_save(RValue&, CInstance*, CInstance*, int, RValue* args) {
    int id = Int(args, 0);
    Save(id, Arg_GetString(args, 1), 0, 0, GR_Surface_GetWidth(id), GR_Surface_GetHeight(id));
}
void surface_save_part(RValue&, CInstance*, CInstance*, int, RValue* args) {
    Save(Int(args, 0), Arg_GetString(args, 1), Int(args, 2), Int(args, 3), Int(args, 4), Int(args, 5));
}

// --- copying ----------------------------------------------------------------------------------------------

// Takes the scope's target off the stack again, also one that was refused and left its entry there.
struct TargetScope {
    const int depth = GR_Surface_StackDepth();
    ~TargetScope() {
        if (GR_Surface_StackDepth() > depth) GR_Surface_ResetTarget();
    }
};

void Copy(int destination, int x, int y, int source, int left, int top, int width, int height) {
    TextureD3D* to = GR_Texture_GetTexture(GR_Surface_GetTexture(destination));
    TextureD3D* from = GR_Texture_GetTexture(GR_Surface_GetTexture(source));
    TargetScope scope;
    if (!to || !from || !GR_Surface_SetTarget(0, destination)) return;
    // All other states are the game's: fog, culling and the colour mask apply to copies, and existing games
    // use them for that.
    RenderStates.PushState();
    RenderStates.SetRenderState(RS_BLEND, 0);
    RenderStates.SetRenderState(RS_DEPTH_TEST, 0);
    GR_CopyTextureRect(to, float(x), float(y), from, float(left), float(top), float(width), float(height));
    RenderStates.PopState();
}

void surface_copy(RValue&, CInstance*, CInstance*, int, RValue* args) {
    int destination = Int(args, 0), source = Int(args, 3);
    if (!NeedSurface(destination) || !NeedSurface(source)) return;
    Copy(destination, Int(args, 1), Int(args, 2), source, 0, 0, GR_Surface_GetWidth(source),
         GR_Surface_GetHeight(source));
}
void surface_copy_part(RValue&, CInstance*, CInstance*, int, RValue* args) {
    int destination = Int(args, 0), source = Int(args, 3);
    if (!NeedSurface(destination) || !NeedSurface(source)) return;
    Copy(destination, Int(args, 1), Int(args, 2), source, Int(args, 4), Int(args, 5), Int(args, 6),
         Int(args, 7));
}

// --- drawing them -----------------------------------------------------------------------------------------

void draw_surface(RValue&, CInstance*, CInstance*, int, RValue* args) {
    int id = Int(args, 0);
    if (NeedSurface(id)) GR_Surface_Draw(id, Float(args, 1), Float(args, 2));
}
void draw_surface_ext(RValue&, CInstance*, CInstance*, int, RValue* args) {
    int id = Int(args, 0);
    if (!NeedSurface(id)) return;
    GR_Surface_DrawExt(id, Float(args, 1), Float(args, 2), Float(args, 3), Float(args, 4), Float(args, 5),
                       Arg_GetColour(args, 6), Float(args, 7));
}
void draw_surface_general(RValue&, CInstance*, CInstance*, int, RValue* args) {
    int id = Int(args, 0);
    if (!NeedSurface(id)) return;
    GR_Surface_DrawGeneral(id, Float(args, 1), Float(args, 2), Float(args, 3), Float(args, 4), Float(args, 5),
                           Float(args, 6), Float(args, 7), Float(args, 8), Float(args, 9),
                           Arg_GetColour(args, 10), Arg_GetColour(args, 11), Arg_GetColour(args, 12),
                           Arg_GetColour(args, 13), Float(args, 14));
}
void draw_surface_part(RValue&, CInstance*, CInstance*, int, RValue* args) {
    GR_Surface_DrawPart(Int(args, 0), Float(args, 1), Float(args, 2), Float(args, 3), Float(args, 4),
                        Float(args, 5), Float(args, 6), 1, 1, WHITE, GR_Draw_GetAlpha());
}
void draw_surface_part_ext(RValue&, CInstance*, CInstance*, int, RValue* args) {
    GR_Surface_DrawPart(Int(args, 0), Float(args, 1), Float(args, 2), Float(args, 3), Float(args, 4),
                        Float(args, 5), Float(args, 6), Float(args, 7), Float(args, 8),
                        Arg_GetColour(args, 9), Float(args, 10));
}
void draw_surface_stretched(RValue&, CInstance*, CInstance*, int, RValue* args) {
    int id = Int(args, 0);
    if (!NeedSurface(id)) return;
    GR_Surface_DrawStretched(id, Float(args, 1), Float(args, 2), Float(args, 3), Float(args, 4), WHITE,
                             GR_Draw_GetAlpha());
}
void draw_surface_stretched_ext(RValue&, CInstance*, CInstance*, int, RValue* args) {
    int id = Int(args, 0);
    if (!NeedSurface(id)) return;
    GR_Surface_DrawStretched(id, Float(args, 1), Float(args, 2), Float(args, 3), Float(args, 4),
                             Arg_GetColour(args, 5), Float(args, 6));
}

// Over the whole room.
void DrawTiled(int id, float x, float y, float scaleX, float scaleY, uint32_t colour, float alpha) {
    int width, height;
    if (!Room_GetCurrentSize(width, height) || !NeedSurface(id)) return;
    GR_Surface_DrawTiled(id, x, y, scaleX, scaleY, true, true, 0, 0, float(width), float(height), colour,
                         alpha);
}

void draw_surface_tiled(RValue&, CInstance*, CInstance*, int, RValue* args) {
    DrawTiled(Int(args, 0), Float(args, 1), Float(args, 2), 1, 1, WHITE, GR_Draw_GetAlpha());
}
void draw_surface_tiled_ext(RValue&, CInstance*, CInstance*, int, RValue* args) {
    DrawTiled(Int(args, 0), Float(args, 1), Float(args, 2), Float(args, 3), Float(args, 4),
              Arg_GetColour(args, 5), Float(args, 6));
}

constexpr BuiltinRow ROWS[] = {
    {"surface_create", surface_create, 2},
    {"surface_create_ext", surface_create_ext, 3},
    {"surface_resize", surface_resize, 3},
    {"surface_free", surface_free, 1},
    {"surface_exists", surface_exists, 1},
    {"surface_get_width", surface_get_width, 1},
    {"surface_get_height", surface_get_height, 1},
    {"surface_get_texture", surface_get_texture, 1},
    {"surface_get_target", surface_get_target, 0},
    {"surface_set_target", surface_set_target, 1},
    {"surface_get_target_ext", surface_get_target_ext, 1},
    {"surface_set_target_ext", surface_set_target_ext, 2},
    {"surface_reset_target", surface_reset_target, 0},
    {"surface_depth_disable", surface_depth_disable, 1},
    {"surface_get_depth_disable", surface_get_depth_disable, 0},
    {"draw_surface", draw_surface, 3},
    {"draw_surface_ext", draw_surface_ext, 8},
    {"draw_surface_stretched", draw_surface_stretched, 5},
    {"draw_surface_stretched_ext", draw_surface_stretched_ext, 7},
    {"draw_surface_part", draw_surface_part, 7},
    {"draw_surface_part_ext", draw_surface_part_ext, 11},
    {"draw_surface_general", draw_surface_general, 15},
    {"draw_surface_tiled", draw_surface_tiled, 3},
    {"draw_surface_tiled_ext", draw_surface_tiled_ext, 7},
    {"surface_save", surface_save, 2},
    {"surface_save_part", surface_save_part, 6},
    {"surface_getpixel", surface_getpixel, 3},
    {"surface_getpixel_ext", surface_getpixel_ext, 3},
    {"surface_copy", surface_copy, 4},
    {"surface_copy_part", surface_copy_part, 8},
};

} // namespace

BuiltinTable Surface_Builtins() { return ROWS; }
