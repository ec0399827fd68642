// Shapes and the draw colour.
#include "graphics/builtin_tables.h"
#include "graphics/colours.h"
#include "graphics/device/device.h"
#include "graphics/drawing/primitives.h"
#include "graphics/surfaces/surfaces.h"
#include "graphics/view/view.h"
#include "graphics/window/window_services.h"
#include "script/builtin_parameters.h"
#include "value/arguments.h"

namespace {

float Number(const RValue* args, int index) { return Arg_GetFloat(args, index); }
RValue Answer(uint32_t number) { return RValue::Real(double(number)); }

constexpr float ROUND_CORNER = 10; // width and height where game code gives none

// --- clears, points and lines ------------------------------------------------------------------------------

void draw_clear(RValue&, CInstance*, CInstance*, int, RValue* args) {
    GR_Draw_Clear(Arg_GetColour(args, 0) | 0xFF000000);
}

void draw_clear_alpha(RValue&, CInstance*, CInstance*, int, RValue* args) {
    GR_Draw_ClearAlpha(Arg_GetColour(args, 0), Number(args, 1));
}

void draw_point(RValue&, CInstance*, CInstance*, int, RValue* args) {
    GR_Draw_Point(Number(args, 0), Number(args, 1));
}

void draw_point_colour(RValue&, CInstance*, CInstance*, int, RValue* args) {
    GR_Draw_PointColour(Number(args, 0), Number(args, 1), Arg_GetColour(args, 2));
}

void draw_line(RValue&, CInstance*, CInstance*, int, RValue* args) {
    GR_Draw_Line(Number(args, 0), Number(args, 1), Number(args, 2), Number(args, 3));
}

void draw_line_colour(RValue&, CInstance*, CInstance*, int, RValue* args) {
    GR_Draw_LineColour(Number(args, 0), Number(args, 1), Number(args, 2), Number(args, 3),
                       Arg_GetColour(args, 4), Arg_GetColour(args, 5));
}

void draw_line_width(RValue&, CInstance*, CInstance*, int, RValue* args) {
    GR_Draw_LineWidth(Number(args, 0), Number(args, 1), Number(args, 2), Number(args, 3), Number(args, 4));
}

void draw_line_width_colour(RValue&, CInstance*, CInstance*, int, RValue* args) {
    GR_Draw_LineWidthColour(Number(args, 0), Number(args, 1), Number(args, 2), Number(args, 3),
                            Number(args, 4), Arg_GetColour(args, 5), Arg_GetColour(args, 6));
}

// --- areas -------------------------------------------------------------------------------------------------
// Whether only the outline is drawn is a truth value for most of them. The triangle and the rounded rectangle
// with its own corners take any number above 0 for it.

void draw_rectangle(RValue&, CInstance*, CInstance*, int, RValue* args) {
    GR_Draw_Rectangle(Number(args, 0), Number(args, 1), Number(args, 2), Number(args, 3),
                      Arg_GetBool(args, 4));
}

void draw_rectangle_colour(RValue&, CInstance*, CInstance*, int, RValue* args) {
    GR_Draw_RectangleColour(Number(args, 0), Number(args, 1), Number(args, 2), Number(args, 3),
                            Arg_GetColour(args, 4), Arg_GetColour(args, 5), Arg_GetColour(args, 6),
                            Arg_GetColour(args, 7), Arg_GetBool(args, 8));
}

void draw_roundrect(RValue&, CInstance*, CInstance*, int, RValue* args) {
    GR_Draw_RoundRect(Number(args, 0), Number(args, 1), Number(args, 2), Number(args, 3), ROUND_CORNER,
                      ROUND_CORNER, Arg_GetBool(args, 4));
}

void draw_roundrect_ext(RValue&, CInstance*, CInstance*, int, RValue* args) {
    GR_Draw_RoundRect(Number(args, 0), Number(args, 1), Number(args, 2), Number(args, 3), Number(args, 4),
                      Number(args, 5), Number(args, 6) > 0);
}

void draw_roundrect_colour(RValue&, CInstance*, CInstance*, int, RValue* args) {
    GR_Draw_RoundRectColour(Number(args, 0), Number(args, 1), Number(args, 2), Number(args, 3), ROUND_CORNER,
                            ROUND_CORNER, Arg_GetColour(args, 4), Arg_GetColour(args, 5),
                            Arg_GetBool(args, 6));
}

void draw_roundrect_colour_ext(RValue&, CInstance*, CInstance*, int, RValue* args) {
    GR_Draw_RoundRectColour(Number(args, 0), Number(args, 1), Number(args, 2), Number(args, 3),
                            Number(args, 4), Number(args, 5), Arg_GetColour(args, 6), Arg_GetColour(args, 7),
                            Arg_GetBool(args, 8));
}

void draw_triangle(RValue&, CInstance*, CInstance*, int, RValue* args) {
    GR_Draw_Triangle(Number(args, 0), Number(args, 1), Number(args, 2), Number(args, 3), Number(args, 4),
                     Number(args, 5), Number(args, 6) > 0);
}

void draw_triangle_colour(RValue&, CInstance*, CInstance*, int, RValue* args) {
    GR_Draw_TriangleColour(Number(args, 0), Number(args, 1), Number(args, 2), Number(args, 3),
                           Number(args, 4), Number(args, 5), Arg_GetColour(args, 6), Arg_GetColour(args, 7),
                           Arg_GetColour(args, 8), Arg_GetBool(args, 9));
}

void draw_circle(RValue&, CInstance*, CInstance*, int, RValue* args) {
    GR_Draw_Circle(Number(args, 0), Number(args, 1), Number(args, 2), Arg_GetBool(args, 3));
}

void draw_circle_colour(RValue&, CInstance*, CInstance*, int, RValue* args) {
    GR_Draw_CircleColour(Number(args, 0), Number(args, 1), Number(args, 2), Arg_GetColour(args, 3),
                         Arg_GetColour(args, 4), Arg_GetBool(args, 5));
}

void draw_ellipse(RValue&, CInstance*, CInstance*, int, RValue* args) {
    GR_Draw_Ellipse(Number(args, 0), Number(args, 1), Number(args, 2), Number(args, 3), Arg_GetBool(args, 4));
}

void draw_ellipse_colour(RValue&, CInstance*, CInstance*, int, RValue* args) {
    GR_Draw_EllipseColour(Number(args, 0), Number(args, 1), Number(args, 2), Number(args, 3),
                          Arg_GetColour(args, 4), Arg_GetColour(args, 5), Arg_GetBool(args, 6));
}

void draw_arrow(RValue&, CInstance*, CInstance*, int, RValue* args) {
    GR_Draw_Arrow(Number(args, 0), Number(args, 1), Number(args, 2), Number(args, 3), Number(args, 4));
}

void draw_button(RValue&, CInstance*, CInstance*, int, RValue* args) {
    GR_Draw_Button(Number(args, 0), Number(args, 1), Number(args, 2), Number(args, 3), Arg_GetBool(args, 4));
}

void draw_healthbar(RValue&, CInstance*, CInstance*, int, RValue* args) {
    const uint32_t empty = Arg_GetColour(args, 6), full = Arg_GetColour(args, 7);
    GR_Draw_Healthbar(Number(args, 0), Number(args, 1), Number(args, 2), Number(args, 3), Number(args, 4),
                      {Arg_GetColour(args, 5), empty, Colour_Merge(empty, full, 0.5f), full},
                      Arg_GetInt32(args, 8), Arg_GetBool(args, 9), Arg_GetBool(args, 10));
}

void draw_get_circle_precision(RValue& result, CInstance*, CInstance*, int, RValue*) {
    result = RValue::Real(GR_Draw_GetCirclePrecision());
}

void draw_set_circle_precision(RValue&, CInstance*, CInstance*, int, RValue* args) {
    GR_Draw_SetCirclePrecision(Arg_GetInt32(args, 0));
}

// --- shapes vertex by vertex -------------------------------------------------------------------------------

void draw_primitive_begin(RValue&, CInstance*, CInstance*, int, RValue* args) {
    GR_Draw_PrimitiveBegin(Arg_GetInt32(args, 0), -1);
}

void draw_primitive_begin_texture(RValue&, CInstance*, CInstance*, int, RValue* args) {
    GR_Draw_PrimitiveBegin(Arg_GetInt32(args, 0), Arg_GetPtrOrInt(args, 1));
}

void draw_vertex(RValue&, CInstance*, CInstance*, int, RValue* args) {
    GR_Draw_Vertex(Number(args, 0), Number(args, 1));
}

void draw_vertex_colour(RValue&, CInstance*, CInstance*, int, RValue* args) {
    GR_Draw_VertexColour(Number(args, 0), Number(args, 1), Arg_GetColour(args, 2), Number(args, 3));
}

void draw_vertex_texture(RValue&, CInstance*, CInstance*, int, RValue* args) {
    GR_Draw_VertexTexture(Number(args, 0), Number(args, 1), Number(args, 2), Number(args, 3));
}

void draw_vertex_texture_colour(RValue&, CInstance*, CInstance*, int, RValue* args) {
    GR_Draw_VertexTextureColour(Number(args, 0), Number(args, 1), Number(args, 2), Number(args, 3),
                                Arg_GetColour(args, 4), Number(args, 5));
}

void draw_primitive_end(RValue&, CInstance*, CInstance*, int, RValue*) { GR_Draw_PrimitiveEnd(); }

// --- the draw colour and other switches --------------------------------------------------------------------

void draw_set_colour(RValue&, CInstance*, CInstance*, int, RValue* args) {
    GR_Draw_SetColour(Arg_GetColour(args, 0));
}

void draw_get_colour(RValue& result, CInstance*, CInstance*, int, RValue*) {
    result = Answer(GR_Draw_GetColour() & 0xFFFFFF);
}

void draw_set_alpha(RValue&, CInstance*, CInstance*, int, RValue* args) { GR_Draw_SetAlpha(Number(args, 0)); }

void draw_get_alpha(RValue& result, CInstance*, CInstance*, int, RValue*) {
    result = RValue::Real(GR_Draw_GetAlpha());
}

void draw_enable_drawevent(RValue&, CInstance*, CInstance*, int, RValue* args) {
    DrawEventsEnabled = Arg_GetBool(args, 0);
}

void shader_enable_corner_id(RValue&, CInstance*, CInstance*, int, RValue* args) {
    CornerIdsEnabled = Arg_GetBool(args, 0);
}

// --- what was drawn ----------------------------------------------------------------------------------------

// At a point of the room, through the view that is being drawn.
uint32_t PixelAt(const RValue* args) {
    int x, y;
    Window_RoomToViewPort(uint32_t(CurrentViewNumber), Number(args, 0), Number(args, 1), x, y);
    if (GR_Surface_GetTarget() != ApplicationSurface.surface) return GR_GetPixel(x, y);
    return GR_GetPixel(Real_ToInt32(float(x) * ViewPortScale.x), Real_ToInt32(float(y) * ViewPortScale.y));
}

void draw_getpixel(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = Answer(PixelAt(args) & 0xFFFFFF);
}

void draw_getpixel_ext(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = Answer(PixelAt(args));
}

constexpr BuiltinRow TABLE[] = {
    {"draw_enable_drawevent", draw_enable_drawevent, 1},
    {"draw_getpixel", draw_getpixel, 2},
    {"draw_getpixel_ext", draw_getpixel_ext, 2},
    {"draw_set_color", draw_set_colour, 1},
    {"draw_set_colour", draw_set_colour, 1},
    {"draw_set_alpha", draw_set_alpha, 1},
    {"draw_get_color", draw_get_colour, 0},
    {"draw_get_colour", draw_get_colour, 0},
    {"draw_get_alpha", draw_get_alpha, 0},
    {"draw_clear", draw_clear, 1},
    {"draw_clear_alpha", draw_clear_alpha, 2},
    {"draw_point", draw_point, 2},
    {"draw_line", draw_line, 4},
    {"draw_line_width", draw_line_width, 5},
    {"draw_rectangle", draw_rectangle, 5},
    {"draw_roundrect", draw_roundrect, 5},
    {"draw_roundrect_ext", draw_roundrect_ext, 5},
    {"draw_triangle", draw_triangle, 7},
    {"draw_circle", draw_circle, 4},
    {"draw_ellipse", draw_ellipse, 5},
    {"draw_arrow", draw_arrow, 5},
    {"draw_button", draw_button, 5},
    {"draw_healthbar", draw_healthbar, 11},
    {"draw_point_color", draw_point_colour, 3},
    {"draw_point_colour", draw_point_colour, 3},
    {"draw_line_color", draw_line_colour, 6},
    {"draw_line_colour", draw_line_colour, 6},
    {"draw_line_width_color", draw_line_width_colour, 7},
    {"draw_line_width_colour", draw_line_width_colour, 7},
    {"draw_rectangle_color", draw_rectangle_colour, 9},
    {"draw_rectangle_colour", draw_rectangle_colour, 9},
    {"draw_roundrect_color", draw_roundrect_colour, 7},
    {"draw_roundrect_colour", draw_roundrect_colour, 7},
    {"draw_roundrect_color_ext", draw_roundrect_colour_ext, 7},
    {"draw_roundrect_colour_ext", draw_roundrect_colour_ext, 7},
    {"draw_triangle_color", draw_triangle_colour, 10},
    {"draw_triangle_colour", draw_triangle_colour, 10},
    {"draw_circle_color", draw_circle_colour, 6},
    {"draw_circle_colour", draw_circle_colour, 6},
    {"draw_ellipse_color", draw_ellipse_colour, 7},
    {"draw_ellipse_colour", draw_ellipse_colour, 7},
    {"draw_get_circle_precision", draw_get_circle_precision, 0},
    {"draw_set_circle_precision", draw_set_circle_precision, 1},
    {"draw_primitive_begin", draw_primitive_begin, 1},
    {"draw_primitive_begin_texture", draw_primitive_begin_texture, 2},
    {"draw_primitive_end", draw_primitive_end, 0},
    {"draw_vertex", draw_vertex, 2},
    {"draw_vertex_color", draw_vertex_colour, 4},
    {"draw_vertex_colour", draw_vertex_colour, 4},
    {"draw_vertex_texture", draw_vertex_texture, 4},
    {"draw_vertex_texture_color", draw_vertex_texture_colour, 6},
    {"draw_vertex_texture_colour", draw_vertex_texture_colour, 6},
    {"shader_enable_corner_id", shader_enable_corner_id, 1},
};

} // namespace

BuiltinTable Draw_Builtins() { return TABLE; }
