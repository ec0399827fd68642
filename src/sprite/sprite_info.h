// Everything about a sprite, as the struct that game code gets from sprite_get_info. Skeletons add their part
// with the same tools, and fonts describe themselves with them.
#pragma once

#include <string>

#include "value/ref_array.h"
#include "value/scoped_value.h"

class CSprite;

// A new struct, filled member by member.
class InfoStruct {
  public:
    InfoStruct();

    InfoStruct& Number(const char* name, double number);
    InfoStruct& Flag(const char* name, bool truth);
    InfoStruct& Text(const char* name, const std::string& text);
    InfoStruct& Value(const char* name, const RValue& member);

    // An array of what `describe` makes of each element: a struct, or a value that frees itself.
    template<class Elements, class Describe>
    InfoStruct& List(const char* name, const Elements& elements, Describe describe) {
        const auto list = ScopedValue::Owning(RValue::Array(RefDynamicArrayOfRValue_Create()));
        for (const auto& element : elements)
            list.array->Push(describe(element));
        return Value(name, list);
    }

    operator const RValue&() const { return value; }

  private:
    RValue value = RValue::Undefined(); // the collector owns the struct
};

InfoStruct Sprite_Describe(const CSprite& sprite);
