// What all functions on layers and their elements have in common. They work on the target room, take a layer
// by name or id and an element by id, and set their result before they look at anything, so that it stands
// when they give up. Which misuse is an error, a line on the console or passed over differs from function to
// function, and games rely on it.
#pragma once

#include <memory>
#include <type_traits>

#include "room/argument_count.h"
#include "room/layers/layers.h"
#include "script/structs_as_numbers.h"
#include "value/arguments.h"

// --- arguments: null when the target room has no such thing, or there is no room ---

RoomLayer* Arg_GetLayer(const RValue* args, int index); // a text is a name, anything else an id
inline LayerElement* Arg_GetElement(const RValue* args, int index) {
    const int32_t id = Arg_GetInt32(args, index);
    return Layer_FindElement(Layer_GetTargetRoom(), id);
}
template<class Kind> Kind* Arg_GetElementOf(const RValue* args, int index) {
    return Element_As<Kind>(Arg_GetElement(args, index));
}

// --- beginnings ---

// Sets the result and counts the arguments. False when there is nothing more to do.
inline bool Layer_BeginCall(RValue& result, double initial, int argc, int wanted,
                            const char* complaint = "wrong number of arguments") {
    result = RValue::Real(initial);
    return HasArguments(argc, wanted, complaint);
}
// The same with a result of -1, for functions whose first argument is an element of one kind and whose
// others are numbers.
template<class Kind> Kind* Element_BeginCall(RValue& result, int argc, int wanted, RValue* args) {
    Args_SettleNumbers(argc, args);
    return Layer_BeginCall(result, -1, argc, wanted) ? Arg_GetElementOf<Kind>(args, 0) : nullptr;
}

// Writes the line "function() - complaint" to the debug console.
void Layer_Complain(const char* complaint);
constexpr const char* NO_SUCH_LAYER = "could not find specified layer in current room";
// The first argument of a function that puts something on a layer. Null after a runtime error, whose text
// has the given ending.
RoomLayer* Arg_RequireLayer(const RValue* args, const char* ending);

// --- elements on a layer of the target room ---

// Answers the new element's id. In the current room it comes alive at once, which may run game code.
int32_t Layer_AddToTargetRoom(RoomLayer& layer, std::unique_ptr<LayerElement> element);
// The id of the first element of that name, whatever the case of its letters; -1 when it is of another kind.
int32_t Layer_FindElementID(const RoomLayer& layer, const char* name, LayerElementType type);
bool Layer_HasElement(const RoomLayer& layer, int32_t elementID, LayerElementType type);

// --- routines that serve as rows of a table ---

// (element), which may be of any kind.
void ElementRoutine_Destroy(RValue& result, CInstance*, CInstance*, int argc, RValue* args);

// (layer, element)
template<class Kind>
void ElementRoutine_Exists(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    Args_SettleNumbers(argc, args);
    if (!Layer_BeginCall(result, 0, argc, 2)) return;
    if (const RoomLayer* layer = Arg_GetLayer(args, 0))
        result = RValue::Real(Layer_HasElement(*layer, Arg_GetInt32(args, 1), Kind::TYPE));
}

// Reads an argument as the type of the field that it is for.
template<class Field> void Arg_Store(Field& field, const RValue* args, int index) {
    if constexpr (std::is_same_v<Field, bool>)
        field = Arg_GetBool(args, index);
    else if constexpr (std::is_same_v<Field, float>)
        field = Arg_GetFloat(args, index);
    else
        field = static_cast<Field>(Arg_GetInt32(args, index));
}

// (element, value). Without such an element a value of the wrong kind is no error.
template<class Kind, auto Field>
void ElementRoutine_Set(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if constexpr (!std::is_same_v<decltype(Field), bool Kind::*>) Args_SettleNumbers(argc, args);
    if (!Layer_BeginCall(result, -1, argc, 2)) return;
    if (Kind* element = Arg_GetElementOf<Kind>(args, 0)) Arg_Store(element->*Field, args, 1);
}

// (element)
template<class Kind, auto Field, int Missing>
void ElementRoutine_Get(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (!Layer_BeginCall(result, -1, argc, 1)) return;
    const Kind* element = Arg_GetElementOf<Kind>(args, 0);
    result = RValue::Real(element ? static_cast<double>(element->*Field) : Missing);
}
