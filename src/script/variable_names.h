// The names that a game's code declares get the same ids in every run. All others, which the engine or the
// running game adds, get theirs in the order in which they happen to turn up.
#pragma once

#include <cstdint>
#include <vector>

#include "value/ref_string.h"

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

namespace variable_names_detail {
// The names that game code has asked for. A text notes its place in here, counted from FirstNote, which goes
// on from game to game: what a text noted in the one before leads nowhere.
extern std::vector<VariableIds> Asked;
extern uint32_t FirstNote;
VariableIds FindAndNote(const RefString& name);
} // namespace variable_names_detail

// The same, and at once for a text that was asked for before.
inline VariableIds Code_Variable_FindIds(const RefString& name) {
    using namespace variable_names_detail;
    const uint32_t place = name.Noted().name - FirstNote;
    return place < Asked.size() ? Asked[place] : FindAndNote(name);
}
