// What the tables of the views are made of. A property is a field, or a reader and a writer that take the
// object as what it is:
//
//     RValue Read(Object&)             void Write(Object&, const RValue&)
//     RValue Read(Object&, int index)  void Write(Object&, const RValue&, int index)
//
// With the first pair an index is an error; the second gets WHOLE_VALUE when there is none.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <type_traits>

#include "script/builtin_row.h"
#include "script/errors.h"
#include "sequence/model/keyframes.h"
#include "value/arguments.h"
#include "value/ref_array.h"

// One class of structs, with its prototype once a game has made one.
struct StructView {
    void InstallOn(WZObjectBase& object) { object.InitClass(prototype, className, prototypeName, members); }

    const char* className;
    const char* prototypeName;
    std::vector<ClassMember> members;
    WZObjectBase* prototype = nullptr;
};

// --- values ---

// Game code is given -1 for an object that is not there.
template<class Field> RValue View_ToValue(const Field& field) {
    if constexpr (std::is_same_v<Field, std::string>)
        return RValue::String(field.c_str());
    else if constexpr (std::is_pointer_v<Field>)
        return field ? RValue::Object(field) : RValue::Real(-1);
    else
        return RValue::Real(field);
}

template<class Field> Field View_FromValue(const RValue& value) {
    if constexpr (std::is_same_v<Field, std::string>)
        return Arg_GetString(&value, 0);
    else if constexpr (std::is_same_v<Field, bool>)
        return RValue_ToBool(value);
    else if constexpr (std::is_same_v<Field, float>)
        return static_cast<float>(RValue_ToReal(value));
    else
        return RValue_ToInt32(value);
}

// --- arrays ---

constexpr char BAD_INDEX[] = "trying to access index %d from an array with %d elements";
constexpr char BAD_ENTRY[] = "Trying to access entry %d in an array with %d elements";

// These answer false after a runtime error. The complaint takes the index and the count.
bool View_CheckIndex(int index, size_t count, const char* complaint);
bool View_CheckWhole(int index);

template<class Items> RValue View_ToArray(const Items& items) {
    RefDynamicArrayOfRValue* array = RefDynamicArrayOfRValue_Create();
    for (const auto& item : items) {
        RValue value = View_ToValue(item);
        array->Push(value);
        RValue_Free(value);
    }
    return RValue::Array(array);
}

template<class Items> RValue View_ReadList(const Items& items, int index, const char* complaint = BAD_INDEX) {
    if (index == WHOLE_VALUE) return View_ToArray(items);
    return View_CheckIndex(index, items.size(), complaint) ? View_ToValue(items[index]) : RValue::Undefined();
}

// Lists are only replaced as a whole. Nothing for a value that is no array, and after a runtime error.
std::optional<std::span<const RValue>> View_TakeArray(const RValue& value, int index, const char* property);
// `expected` ends the complaint; null for the one about keyframes, which tells no position.
void View_RefuseEntry(size_t position, const char* property, const char* expected);

// The same for objects of one kind, which `holder` is about to keep.
template<class Object>
std::optional<std::vector<Object*>> View_TakeObjects(CSequenceBaseClass& holder, const RValue& value,
                                                     int index, const char* property, const char* expected) {
    const auto items = View_TakeArray(value, index, property);
    if (!items) return {};
    std::vector<Object*> objects;
    for (const RValue& item : *items) {
        Object* object = RValue_GetObjectOf<Object>(item);
        if (!object) return View_RefuseEntry(objects.size(), property, expected), std::nullopt;
        objects.push_back(holder.Hold(object));
    }
    return objects;
}

// --- rows of a table ---

namespace view_detail {

template<class Object, class Field> Object* ObjectOf(Field Object::*);
template<class Answer, class Object, class... Rest> Object* ObjectOf(Answer (*)(Object&, Rest...));

// Game code can carry an accessor over to any other struct.
template<auto Access> auto* Self(CInstance* self) {
    auto* object = dynamic_cast<decltype(ObjectOf(Access))>(Caller_Object(self));
    if (!object) Error_Raise("Unable to get property");
    return object;
}

template<auto Read> void Get(CInstance* self, CInstance*, RValue& result, int, RValue** args) {
    auto* object = Self<Read>(self);
    const auto index = static_cast<int>(args[0]->int64);
    if (!object) return;
    if constexpr (requires { Read(*object, index); })
        result = Read(*object, index);
    else if (!View_CheckWhole(index))
        return;
    else if constexpr (std::is_member_pointer_v<decltype(Read)>)
        result = View_ToValue(object->*Read);
    else
        result = Read(*object);
}

template<auto Write> void Set(CInstance* self, CInstance*, RValue&, int, RValue** args) {
    auto* object = Self<Write>(self);
    const auto index = static_cast<int>(args[1]->int64);
    if (!object) return;
    if constexpr (requires { Write(*object, *args[0], index); })
        Write(*object, *args[0], index);
    else if (!View_CheckWhole(index))
        return;
    else if constexpr (std::is_member_pointer_v<decltype(Write)>)
        object->*Write = View_FromValue<std::remove_reference_t<decltype(object->*Write)>>(*args[0]);
    else
        Write(*object, *args[0]);
    // No cache hangs on the others, and every stamp has all caches look at what they were made from.
    const ObjectKind kind = object->objectKind;
    if (kind != OBJECT_SEQUENCE_INSTANCE && kind != OBJECT_TRACK_EVAL_NODE) {
        object->HasChangedSince(0); // what happened within it before must not be hidden by the new stamp
        object->MarkChanged();
    }
}

} // namespace view_detail

template<auto Read, auto Write = Read> constexpr ClassMember Property(const char* name) {
    return {name, view_detail::Get<Read>, view_detail::Set<Write>};
}
template<auto Read> constexpr ClassMember ReadOnly(const char* name) {
    return {name, view_detail::Get<Read>, nullptr};
}

template<auto Field> using ObjectWith = std::remove_pointer_t<decltype(view_detail::ObjectOf(Field))>;

// A writer for lengths and volumes.
template<auto Field> void WriteNotNegative(ObjectWith<Field>& object, const RValue& value) {
    const auto number = View_FromValue<float>(value);
    object.*Field = number > 0 ? number : 0;
}
