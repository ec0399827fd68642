#include <string>

#include "files/formats/high_scores.h"
#include "script/builtin_parameters.h"
#include "text/builtin_tables.h"
#include "text/text_drawing.h"
#include "value/arguments.h"
#include "value/text/text_form.h"

namespace {

float Number(const RValue* args, int index) { return Arg_GetFloat(args, index); }

LineRules Lines(const RValue* args, int first) {
    return {.separation = Arg_GetInt32(args, first), .width = Arg_GetInt32(args, first + 1)};
}
TextTransform Transform(const RValue* args, int first) {
    return {Number(args, first), Number(args, first + 1), Number(args, first + 2)};
}
TextColours Colours(const RValue* args, int first) {
    TextColours colours;
    for (uint32_t& corner : colours.corners)
        corner = static_cast<uint32_t>(Arg_GetInt32(args, first++));
    colours.alpha = Number(args, first);
    return colours;
}

// --- drawing -----------------------------------------------------------------------------------------------

void draw_text(RValue&, CInstance*, CInstance*, int, RValue* args) {
    Text_Draw(Number(args, 0), Number(args, 1), RValue_AsText(args[2]).c_str());
}
void draw_text_ext(RValue&, CInstance*, CInstance*, int, RValue* args) {
    Text_Draw(Number(args, 0), Number(args, 1), RValue_AsText(args[2]).c_str(), Lines(args, 3));
}
void draw_text_colour(RValue&, CInstance*, CInstance*, int, RValue* args) {
    Text_DrawColour(Number(args, 0), Number(args, 1), RValue_AsText(args[2]).c_str(), {}, Colours(args, 3));
}
void draw_text_ext_colour(RValue&, CInstance*, CInstance*, int, RValue* args) {
    Text_DrawColour(Number(args, 0), Number(args, 1), RValue_AsText(args[2]).c_str(), Lines(args, 3),
                    Colours(args, 5));
}
void draw_text_transformed(RValue&, CInstance*, CInstance*, int, RValue* args) {
    Text_DrawTransformed(Number(args, 0), Number(args, 1), RValue_AsText(args[2]).c_str(), {},
                         Transform(args, 3));
}
void draw_text_ext_transformed(RValue&, CInstance*, CInstance*, int, RValue* args) {
    Text_DrawTransformed(Number(args, 0), Number(args, 1), RValue_AsText(args[2]).c_str(), Lines(args, 3),
                         Transform(args, 5));
}
void draw_text_transformed_colour(RValue&, CInstance*, CInstance*, int, RValue* args) {
    Text_DrawTransformedColour(Number(args, 0), Number(args, 1), RValue_AsText(args[2]).c_str(), {},
                               Transform(args, 3), Colours(args, 6));
}
void draw_text_ext_transformed_colour(RValue&, CInstance*, CInstance*, int, RValue* args) {
    Text_DrawTransformedColour(Number(args, 0), Number(args, 1), RValue_AsText(args[2]).c_str(),
                               Lines(args, 3), Transform(args, 5), Colours(args, 8));
}

// Names to the left, scores to the right.
void draw_highscore(int32_t left, int32_t top, int32_t right, int32_t bottom) {
    const int64_t rowHeight = (int64_t(bottom) - top) / HIGHSCORE_COUNT;
    for (int32_t position = 1; position <= HIGHSCORE_COUNT; ++position) {
        const auto y = static_cast<float>(top + (position - 1) * rowHeight);
        const std::string score = std::to_string(Highscore_GetValue(position));
        Text_Draw(static_cast<float>(left), y, Highscore_GetName(position).c_str());
        Text_Draw(static_cast<float>(int64_t(right) - Text_Width(score.c_str())), y, score.c_str());
    }
}

// --- measuring ---------------------------------------------------------------------------------------------

void string_width(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Real(Text_Width(RValue_AsText(args[0]).c_str()));
}
void string_width_ext(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Real(Text_Width(RValue_AsText(args[0]).c_str(), Arg_GetInt32(args, 2)));
}
void string_height(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Real(Text_Height(RValue_AsText(args[0]).c_str()));
}
void string_height_ext(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Real(Text_Height(RValue_AsText(args[0]).c_str(), Lines(args, 1)));
}

constexpr BuiltinRow TABLE[] = {
    {"draw_set_font", PlainRoutine<Text_SetFont>, 1},
    {"draw_get_font", PlainRoutine<Text_GetFont>, 0},
    {"draw_set_halign", PlainRoutine<Text_SetHAlign>, 1},
    {"draw_get_halign", PlainRoutine<Text_GetHAlign>, 0},
    {"draw_set_valign", PlainRoutine<Text_SetVAlign>, 1},
    {"draw_get_valign", PlainRoutine<Text_GetVAlign>, 0},
    {"string_width", string_width, 1},
    {"string_height", string_height, 1},
    {"string_width_ext", string_width_ext, 3},
    {"string_height_ext", string_height_ext, 3},
    {"draw_highscore", PlainRoutine<draw_highscore>, 4},
    {"draw_text", draw_text, 3},
    {"draw_text_ext", draw_text_ext, 5},
    {"draw_text_transformed", draw_text_transformed, 6},
    {"draw_text_ext_transformed", draw_text_ext_transformed, 8},
    {"draw_text_color", draw_text_colour, 8},
    {"draw_text_colour", draw_text_colour, 8},
    {"draw_text_transformed_color", draw_text_transformed_colour, 11},
    {"draw_text_transformed_colour", draw_text_transformed_colour, 11},
    {"draw_text_ext_color", draw_text_ext_colour, 10},
    {"draw_text_ext_colour", draw_text_ext_colour, 10},
    {"draw_text_ext_transformed_color", draw_text_ext_transformed_colour, 13},
    {"draw_text_ext_transformed_colour", draw_text_ext_transformed_colour, 13},
};

} // namespace

BuiltinTable Text_Builtins() { return TABLE; }
