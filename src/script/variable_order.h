// The one fixed order of all built-in variables. A variable's place in it is its id, which bytecode and
// compiled games rely on: a name is never moved, and new ones go to the end.
#pragma once

#include <string>
#include <vector>

struct VariableName {
    std::string name;
    bool readOnly;
};

struct VariableOrder {
    std::vector<VariableName> ofInstances;
    std::vector<VariableName> ofTheGame;
};

VariableOrder Variable_Order();
