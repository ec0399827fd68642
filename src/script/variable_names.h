// The names that a game's code declares get the same ids in every run. All others, which the engine or the
// running game adds, get theirs in the order in which they happen to turn up.
#pragma once

void Code_Variable_EndDeclarations(); // the names known so far are the game's own
int Code_Variable_CountDeclared();
int Code_Variable_CountNamed(); // both kinds
bool Code_Variable_IsDeclared(int id);

// A struct may have a member under either. -1 where the name has none.
struct VariableIds {
    int builtIn;
    int named;
};
VariableIds Code_Variable_FindIds(const char* name);
