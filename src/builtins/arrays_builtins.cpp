// Arrays for game code. Some of these serve the compiler, which writes through them where the language has no
// instruction for an element; its older form knows arrays of arrays by two indices.
#include <algorithm>
#include <utility>

#include "builtins/arrays.h"
#include "builtins/builtin_tables.h"
#include "script/errors.h"
#include "value/arguments.h"
#include "value/collector/collector.h"
#include "value/comparison.h"
#include "value/element_references.h"
#include "value/objects/properties.h"
#include "value/scoped_value.h"

namespace {

bool IsArrayKind(const RValue& value) { return RValue_GetKind(value) == VALUE_ARRAY; }
bool IsArray(const RValue& value) { return IsArrayKind(value) && value.array; }

// Compiled code may hand over the place where an array is held. That place can move while an index is
// converted, so the answer is an uncounted copy: arrays last until the next collection.
RValue Referenced(const RValue& argument) {
    const RValue* place = Reference_Follow(argument);
    return place ? *place : argument;
}

// Whoever runs the code, elements are written in the name of the array's owner. Otherwise the write would go
// to a copy that nobody sees.
class InNameOfOwner {
  public:
    explicit InNameOfOwner(RefDynamicArrayOfRValue* array) : before(CurrentArrayOwner), collector(array) {
        array->SetOwnerIfNone();
        CurrentArrayOwner = array->owner;
        IndexOutOfRange.set = false;
    }
    ~InNameOfOwner() { CurrentArrayOwner = before; }
    InNameOfOwner(const InNameOfOwner&) = delete;
    InNameOfOwner& operator=(const InNameOfOwner&) = delete;

  private:
    int64_t before;
    OwnerScope collector;
};

// Reports the index that an operation refused. False when it had none to refuse.
bool ReportBadIndex(const char* name, const char* what = "variable Index") {
    if (!std::exchange(IndexOutOfRange.set, false)) return false;
    Error_Raise("%s :: %s [%d] out of range [%d]", name, what, IndexOutOfRange.index, IndexOutOfRange.length);
    return true;
}

// To the index operations one number means the array itself. To game code it is negative like any other.
bool GetElement(RValue& result, RValue& array, CInstance* self, int index, bool forWrite = false,
                bool grow = false) {
    if (index != WHOLE_VALUE)
        return Array_GetIndexed(result, array, Caller_Object(self), index, forWrite, grow);
    IndexOutOfRange = {.set = true, .index = index, .length = IsArray(array) ? array.array->length : 0};
    return false;
}

void ReportBadArguments(const char* name, const RValue& array, int wantedCount) {
    if (IsArrayKind(array))
        Error_Raise("%s :: takes %d arguments", name, wantedCount);
    else
        Error_Raise("%s :: argument 0 is not an array", name);
}

// --- sizes -------------------------------------------------------------------------------------------------

void Length(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    if (args[0].kind == VALUE_ARRAY && args[0].array) result = RValue::Real(args[0].array->length);
}

void Height2D(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    result = RValue::Real(argc == 1 && IsArray(args[0]) ? args[0].array->length : 0);
}

void Length2D(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    const RValue* row =
        IsArray(args[0]) ? RValue_GetArrayElementPtr(args[0], Arg_GetInt32(args, 1)) : nullptr;
    result = RValue::Real(row && IsArray(*row) ? row->array->length : 0);
}

// --- elements ----------------------------------------------------------------------------------------------

// With a third argument that is true, answers the place of the element, which becomes an array if it is none.
void Get(RValue& result, CInstance* self, CInstance*, int argc, RValue* args) {
    RValue array = Referenced(args[0]);
    if (!IsArrayKind(array)) {
        Error_Raise("array_get :: argument 0 is not an array %d(%08x)", array.kind, array.kind);
    } else if (!array.array) {
        Error_Raise("array_get :: takes 2 arguments");
    } else {
        const int index = Arg_GetInt32(args, 1);
        const bool forWrite = argc > 2 && Arg_GetBool(args, 2);
        IndexOutOfRange.set = false;
        if (GetElement(result, array, self, index, forWrite) && forWrite)
            result = Reference_ToElement(*array.array, index);
        ReportBadIndex("array_get", "Index");
    }
}

void SetElement(const char* name, RValue* answer, CInstance* self, int argc, RValue* args) {
    RValue array = Referenced(args[0]);
    if (argc != 3 || !IsArray(array)) {
        ReportBadArguments(name, array, 3);
        return;
    }
    const int index = Arg_GetInt32(args, 1);
    const InNameOfOwner scope(array.array);
    Array_SetElement(array, args[2], Caller_Object(self), index);
    if (!ReportBadIndex(name) && answer) RValue_CopyConstruct(*answer, args[2]);
}
void Set(RValue&, CInstance* self, CInstance*, int argc, RValue* args) {
    SetElement("array_set", nullptr, self, argc, args);
}
void SetPre(RValue& result, CInstance* self, CInstance*, int argc, RValue* args) {
    SetElement("array_set_pre", &result, self, argc, args);
}

// Answers the element as it was.
void SetPost(RValue& result, CInstance* self, CInstance*, int, RValue* args) {
    RValue array = Referenced(args[0]);
    if (RValue_GetKind(array) == VALUE_PTR) {
        ReportBadArguments("array_set_post", array, 3);
        return;
    }
    const int index = Arg_GetInt32(args, 1);
    IndexOutOfRange.set = false;
    GetElement(result, array, self, index);
    if (ReportBadIndex("array_set_post") || !IsArray(array)) return;
    const InNameOfOwner scope(array.array);
    Array_SetIndexed(array, args[2], Caller_Object(self), index);
}

// --- elements of arrays within arrays. The messages spell the names in two ways ----------------------------

void Get2D(RValue& result, CInstance* self, CInstance*, int argc, RValue* args) {
    RValue array = Referenced(args[0]);
    if (argc != 3 || !IsArray(array)) {
        ReportBadArguments("array_get_2D", array, 3);
        return;
    }
    const int first = Arg_GetInt32(args, 1), second = Arg_GetInt32(args, 2);
    const InNameOfOwner scope(array.array);
    ScopedValue row;
    GetElement(row, array, self, first);
    if (ReportBadIndex("array_get_2d")) return;
    if (!IsArrayKind(row)) {
        Error_Raise("array_get_2D :: first referenced entry is not an array");
        return;
    }
    GetElement(result, row, self, second);
    ReportBadIndex("array_get_2d");
}

enum class Answer { nothing, newValue, oldValue };

// Rows that are missing are made.
void SetElement2D(const char* name, Answer answer, RValue& result, CInstance* self, int argc, RValue* args) {
    RValue array = Referenced(args[0]);
    if (argc != 4 || !IsArrayKind(array)) {
        ReportBadArguments(name, array, 4);
        return;
    }
    if (!array.array) return;
    const int first = Arg_GetInt32(args, 1), second = Arg_GetInt32(args, 2);
    const InNameOfOwner scope(array.array);
    ScopedValue place;
    GetElement(place, array, self, first, true, true);
    if (ReportBadIndex(name)) return;
    RValue& row = *static_cast<RValue*>(place.pointer);
    if (answer == Answer::oldValue || second == WHOLE_VALUE) {
        GetElement(result, row, self, second);
        if (ReportBadIndex(name)) return;
    }
    Array_SetIndexed(row, args[3], Caller_Object(self), second);
    if (!ReportBadIndex(name) && answer == Answer::newValue) RValue_CopyConstruct(result, args[3]);
}
void Set2D(RValue& result, CInstance* self, CInstance*, int argc, RValue* args) {
    SetElement2D("array_set_2d", Answer::nothing, result, self, argc, args);
}
void Set2DPre(RValue& result, CInstance* self, CInstance*, int argc, RValue* args) {
    SetElement2D("array_set_2d_pre", Answer::newValue, result, self, argc, args);
}
void Set2DPost(RValue& result, CInstance* self, CInstance*, int argc, RValue* args) {
    SetElement2D("array_set_2d_post", Answer::oldValue, result, self, argc, args);
}

// --- whole arrays ------------------------------------------------------------------------------------------

void Create(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    const int size = argc > 0 ? Arg_GetInt32(args, 0) : 0;
    RefDynamicArrayOfRValue* array = RefDynamicArrayOfRValue_Create();
    result = RValue::Array(array);
    array->SetOwnerIfNone();
    if (size < 1 || !array->SetLength(size) || argc < 2) return;
    const OwnerScope owner(array);
    if (RValue_IsNumeric(args[1])) return std::fill(array->items, array->items + size, RValue(args[1]));
    for (int index = 0; index < size; ++index)
        RValue_CopyConstruct(array->items[index], args[1]);
}

// Source and destination may be one array, and overlap. Elements that the source lacks are left out.
void Copy(RValue&, CInstance* self, CInstance*, int argc, RValue* args) {
    if (argc != 5) {
        Error_Raise("array_copy :: takes 5 arguments");
        return;
    }
    if (!IsArray(args[0]) || !IsArray(args[2])) {
        Error_Raise("array_copy :: argument %d is not an array", IsArray(args[0]) ? 2 : 0);
        return;
    }
    const RefDynamicArrayOfRValue *source = args[2].array, *destination = args[0].array;
    const int64_t to = Arg_GetInt32(args, 1), from = Arg_GetInt32(args, 3);
    const int64_t begin = std::max<int64_t>({0, -to, -from});
    const int64_t end = std::min<int64_t>({Arg_GetInt32(args, 4), source->length - from, INT32_MAX - to});
    const auto copy = [&](int64_t step) {
        const RValue& item = source->items[from + step];
        const bool isPlain = to + step < destination->length && destination->arrayFlags == 0 &&
                             item.kind == VALUE_REAL && destination->items[to + step].kind == VALUE_REAL;
        if (isPlain)
            destination->items[to + step] = item;
        else
            Array_SetElement(args[0], item, Caller_Object(self), static_cast<int>(to + step));
    };
    // Backwards, so that the array grows only once, unless that would overwrite what is still to be copied.
    if (source == destination && to < from)
        for (int64_t step = begin; step < end; ++step)
            copy(step);
    else
        for (int64_t step = end - 1; step >= begin; --step)
            copy(step);
}

void Equals(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (argc != 2)
        Error_Raise("array_equals :: takes 2 arguments");
    else if (!IsArray(args[0]) || !IsArray(args[1]))
        Error_Raise("array_equals :: argument %d is not an array", IsArray(args[0]) ? 1 : 0);
    else
        result = RValue::Bool(Array_CompareValues(args[0], args[1]) == 0);
}

// The array of a function that changes its size; null after an error.
RefDynamicArrayOfRValue* Resizable(const char* name, const RValue& value) {
    if (!IsArray(value)) {
        Error_Raise("%s :: argument 0 is not an array", name);
        return nullptr;
    }
    if (value.array->arrayFlags & ARRAY_IMMUTABLE) {
        Error_Raise("Unable to resize an immutable array");
        return nullptr;
    }
    return value.array;
}

void Resize(RValue&, CInstance*, CInstance*, int, RValue* args) {
    if (RefDynamicArrayOfRValue* array = Resizable("array_resize", args[0]))
        array->SetLength(std::max(Arg_GetInt32(args, 1), 0));
}

void Push(RValue&, CInstance*, CInstance*, int argc, RValue* args) {
    if (!IsArray(args[0])) {
        Error_Raise("array_push :: argument 0 is not an array");
        return;
    }
    RefDynamicArrayOfRValue* array = args[0].array;
    if (argc > 1 && array->arrayFlags & ARRAY_IMMUTABLE) {
        Error_Raise("Unable to write to immutable array");
        return;
    }
    array->SetOwnerIfNone();
    for (int index = 1; index < argc; ++index)
        array->Push(args[index]);
}

void Pop(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    if (!IsArray(args[0])) {
        Error_Raise("array_pop :: argument 0 is not an array");
        return;
    }
    RefDynamicArrayOfRValue* array = args[0].array;
    if (array->length == 0) return;
    result = std::exchange(array->items[array->length - 1], RValue::Undefined());
    array->SetLength(array->length - 1);
}

// One of the two is mostly a single element, which lets the other move as a block.
void ExchangeRuns(RValue* first, RValue* second, RValue* end) {
    if (second - first == 1) {
        const RValue single = *first;
        *std::copy(second, end, first) = single;
    } else if (end - second == 1) {
        const RValue single = *second;
        std::copy_backward(first, second, end);
        *first = single;
    } else {
        std::rotate(first, second, end);
    }
}

// Beyond the end, zeros fill what lies between.
void Insert(RValue&, CInstance*, CInstance*, int argc, RValue* args) {
    const int index = Arg_GetInt32(args, 1);
    if (index < 0) {
        Error_Raise("array_insert :: base index cannot be negative");
        return;
    }
    RefDynamicArrayOfRValue* array = Resizable("array_insert", args[0]);
    if (!array || argc < 3 || !array->SetLength(std::max(array->length, index))) return;
    const int oldLength = array->length;
    for (int argument = 2; argument < argc; ++argument)
        array->Push(args[argument]);
    ExchangeRuns(array->items + index, array->items + oldLength, array->items + array->length);
}

void Delete(RValue&, CInstance*, CInstance*, int, RValue* args) {
    const int index = Arg_GetInt32(args, 1), count = Arg_GetInt32(args, 2);
    if (index < 0) {
        Error_Raise("array_delete :: base index cannot be negative");
        return;
    }
    if (count < 0) {
        Error_Raise("array_delete :: count delete cannot be negative");
        return;
    }
    RefDynamicArrayOfRValue* array = Resizable("array_delete", args[0]);
    if (!array) return;
    if (index > array->length) {
        Error_Raise("array_delete :: index is not within the array bounds");
        return;
    }
    const int deleted = std::min(count, array->length - index);
    ExchangeRuns(array->items + index, array->items + index + deleted, array->items + array->length);
    array->SetLength(array->length - deleted);
}

void Sort(RValue&, CInstance* self, CInstance* other, int, RValue* args) {
    RefDynamicArrayOfRValue* array = Resizable("array_sort", args[0]);
    if (!array) return;
    const uint32_t kind = RValue_GetKind(args[1]);
    if (ValueKind_IsNumber(kind))
        Array_SortBy(*array, args[1], Caller_Object(self), Caller_Object(other));
    else if (kind == VALUE_OBJECT && JS_IsCallable(args[1]))
        Array_SortBy(*array, args[1], args[1].object, args[1].object);
    else
        Array_Sort(*array, RValue_ToBool(args[1]));
}

// Who owns the arrays that compiled code makes next. It names the objects that it runs for by their
// addresses.
void SetOwner(RValue&, CInstance* self, CInstance* other, int, RValue* args) {
    const int64_t named = Arg_GetPtrOrInt(args, 0);
    CurrentArrayOwner = named;
    for (const WZObjectBase* object : {Caller_Object(self), Caller_Object(other)})
        if (reinterpret_cast<int64_t>(object) == named) CurrentArrayOwner = Array_OwnerMark(object);
}

constexpr BuiltinRow TABLE[] = {
    {"array_length", Length, 1},
    {"array_length_1d", Length, 1},
    {"array_length_2d", Length2D, 2},
    {"array_height_2d", Height2D, 1},

    {"array_get", Get, 2},
    {"array_set", Set, 3},
    {"array_set_pre", SetPre, 3},
    {"array_set_post", SetPost, 3},
    {"array_get_2D", Get2D, 3},
    {"array_set_2D", Set2D, 4},
    {"array_set_2D_pre", Set2DPre, 4},
    {"array_set_2D_post", Set2DPost, 4},

    {"array_create", Create, -1},
    {"array_copy", Copy, 5},
    {"array_equals", Equals, 2},
    {"array_resize", Resize, 2},
    {"array_push", Push, -1},
    {"array_pop", Pop, 1},
    {"array_insert", Insert, -1},
    {"array_delete", Delete, 3},
    {"array_sort", Sort, 2},

    {"@@array_set_owner@@", SetOwner, 1},
};

bool MayChange(const RValue* args) {
    return IsArray(args[0]) && !(args[0].array->arrayFlags & ARRAY_IMMUTABLE);
}

bool NamesPlainElement(const RValue* args) {
    if (args[0].kind != VALUE_ARRAY || !args[0].array) return false;
    const auto index = static_cast<uint32_t>(Arg_GetInt32(args, 1));
    return index < static_cast<uint32_t>(args[0].array->length) &&
           !RValue_GetAccessor(args[0].array->items[index]);
}
bool MaySetElement(const RValue* args) { return NamesPlainElement(args) && MayChange(args); }
bool MayDelete(const RValue* args) { return MaySetElement(args) && Arg_GetInt32(args, 2) >= 0; }
bool MayShorten(const RValue* args) {
    return MayChange(args) && Arg_GetInt32(args, 1) <= args[0].array->length;
}

constexpr QuickForm QUICK_FORMS[] = {
    QUICK<TABLE, "array_length", "v", Quick_Always, QuickStep::ARRAY_LENGTH>,
    QUICK<TABLE, "array_push", "vv", MayChange>,
    QUICK<TABLE, "array_push", "vvv", MayChange>,
    QUICK<TABLE, "array_pop", "v", MayChange>,
    QUICK<TABLE, "array_get", "vn", NamesPlainElement, QuickStep::ARRAY_GET>,
    QUICK<TABLE, "array_set", "vnv", MaySetElement, QuickStep::ARRAY_SET>,
    QUICK<TABLE, "array_delete", "vnn", MayDelete>,
    QUICK<TABLE, "array_resize", "vn", MayShorten>,
    QUICK<TABLE, "array_height_2d", "v">,
    QUICK<TABLE, "array_length_2d", "vn">,
    QUICK<TABLE, "array_push", "vvvv", MayChange>,
};

} // namespace

BuiltinTable Array_Builtins() { return TABLE; }
QuickFormTable Array_QuickForms() { return QUICK_FORMS; }
