// Sorting of script arrays. Game code may decide the order, and meanwhile do to the array whatever it likes.
#pragma once

#include "value/ref_array.h"

void Array_Sort(RefDynamicArrayOfRValue& array, bool ascending);

// In the order that a function of game code gives, a method value or a number: its answer for two elements is
// negative when the first one comes first. If the function throws, the array stays as it is. Elements that it
// appends to the array stay behind the sorted ones, and those that it removes are back afterwards.
void Array_SortBy(RefDynamicArrayOfRValue& array, const RValue& function, WZObjectBase* self,
                  WZObjectBase* other);
