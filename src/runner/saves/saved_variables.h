// The global variables of a saved game, and the names behind the ids of all variables in it. Those that the
// game's code declares stand by position; their names follow at the end of the save, as an update of the game
// can change their order. All others have other ids in another run, and are listed by name behind them: names
// made while the game runs, and globals that are named like built-in variables.
#pragma once

#include <string>
#include <unordered_map>
#include <vector>

#include "object/instances/instance_saves.h"
#include "runner/saves/saved_references.h"

struct SavedVariables {
    std::vector<SavedVariable> globals;
    std::vector<uint8_t> marks;
    std::unordered_map<int32_t, std::string> names; // of the ids that can mean others in this run

    bool Knows(int32_t id) const;
    int32_t Translate(int32_t id) const; // into that of this run
    void Translate(std::vector<SavedVariable>& variables) const;
};

void GameSave_WriteGlobals(SaveWriter& writer);
void GameSave_ReadGlobals(SaveReader& reader, SavedVariables& saved);
void GameSave_WriteNames(SaveWriter& writer);
void GameSave_ReadNames(SaveReader& reader, SavedVariables& saved);

void GameSave_RestoreGlobals(SavedVariables& saved, const SavedReferences& references);
