// The tables of built-in functions that the folders offer.
#pragma once

#include <vector>

#include "script/builtin_row.h"

std::vector<BuiltinTable> Function_Tables();
