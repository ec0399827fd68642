// Joins a compiled game with the engine, through its link record: once before the data file's resources are
// read and once after them, when scripts have names.
#pragma once

void Link_RegisterVariables();
void Link_ResolveReferences();
