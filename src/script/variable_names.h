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

    bool IsSingle() const { return (builtIn | named) < 0; } // or none at all
    int Single() const { return builtIn & named; }
};
VariableIds Code_Variable_FindIds(const char* name);

// A name that game code has asked for.
struct AskedName {
    VariableIds ids;
    uint32_t place = 0; // where the last object had the variable, see VariableMap::FindAgain
};

namespace variable_names_detail {
// A text notes its place in here, counted from FirstNote, which goes on from game to game: what a text noted
// in the one before leads nowhere.
extern std::vector<AskedName> Asked;
extern uint32_t FirstNote;
AskedName* AskAndNote(const RefString& name);
} // namespace variable_names_detail

// Null unless this very text was asked for before; good until the next question.
inline AskedName* Code_Variable_AskedBefore(const RefString& name) {
    using namespace variable_names_detail;
    const uint32_t place = name.Noted().name - FirstNote;
    return place < Asked.size() ? &Asked[place] : nullptr;
}
// Null when no variable has the name.
inline AskedName* Code_Variable_Ask(const RefString& name) {
    AskedName* asked = Code_Variable_AskedBefore(name);
    return asked ? asked : variable_names_detail::AskAndNote(name);
}

// The name as a text for game code, of which the caller is a holder. The same record each time, which has
// been asked for when it comes back.
RefString* Code_Variable_ShareName(int id);
