// Arithmetic with colours.
#include "graphics/builtin_tables.h"
#include "graphics/colours.h"
#include "script/builtin_parameters.h"
#include "value/arguments.h"

namespace {

RValue Answer(uint32_t number) { return RValue::Real(double(number)); }

// The channels are only added up: one above 255 reaches into the next.
void make_colour_rgb(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    const uint32_t colour =
        Arg_GetColour(args, 0) + Arg_GetColour(args, 1) * 0x100 + Arg_GetColour(args, 2) * 0x10000;
    result = RValue::Real(int32_t(colour));
}

void make_colour_hsv(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = Answer(Colour_HSVToRGB(
        Colour_MakeHSVTriple(Arg_GetFloat(args, 0), Arg_GetFloat(args, 1), Arg_GetFloat(args, 2))));
}

void colour_get_red(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = Answer(Arg_GetColour(args, 0) & 255);
}

void colour_get_green(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = Answer(Arg_GetColour(args, 0) >> 8 & 255);
}

void colour_get_blue(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = Answer(Arg_GetColour(args, 0) >> 16 & 255);
}

void colour_get_hue(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Real(Colour_ToHSV(Arg_GetColour(args, 0)).hue);
}

void colour_get_saturation(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Real(Colour_ToHSV(Arg_GetColour(args, 0)).saturation);
}

void colour_get_value(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Real(Colour_ToHSV(Arg_GetColour(args, 0)).value);
}

void merge_colour(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = Answer(Colour_Merge(Arg_GetColour(args, 0), Arg_GetColour(args, 1), Arg_GetFloat(args, 2)));
}

constexpr BuiltinRow TABLE[] = {
    {"make_color_rgb", make_colour_rgb, 3},
    {"make_colour_rgb", make_colour_rgb, 3},
    {"make_color_hsv", make_colour_hsv, 3},
    {"make_colour_hsv", make_colour_hsv, 3},
    {"color_get_red", colour_get_red, 1},
    {"colour_get_red", colour_get_red, 1},
    {"color_get_green", colour_get_green, 1},
    {"colour_get_green", colour_get_green, 1},
    {"color_get_blue", colour_get_blue, 1},
    {"colour_get_blue", colour_get_blue, 1},
    {"color_get_hue", colour_get_hue, 1},
    {"colour_get_hue", colour_get_hue, 1},
    {"color_get_saturation", colour_get_saturation, 1},
    {"colour_get_saturation", colour_get_saturation, 1},
    {"color_get_value", colour_get_value, 1},
    {"colour_get_value", colour_get_value, 1},
    {"merge_color", merge_colour, 3},
    {"merge_colour", merge_colour, 3},
};

constexpr QuickForm QUICK_FORMS[] = {
    QUICK_ROUTINE<make_colour_rgb, "nnn">, QUICK_ROUTINE<colour_get_red, "n">,
    QUICK_ROUTINE<colour_get_green, "n">,  QUICK_ROUTINE<colour_get_blue, "n">,
    QUICK_ROUTINE<merge_colour, "nnn">,
};

} // namespace

BuiltinTable Colour_Builtins() { return TABLE; }
QuickFormTable Colour_QuickForms() { return QUICK_FORMS; }
