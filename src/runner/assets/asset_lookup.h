// Assets of every kind by their names, and their names by kind and index. It asks the tables of all the
// folders that have one, which is why it stands up here.
#pragma once

#include "sprite/tags/asset_tags.h"

Asset Asset_FindByName(const char* name);     // -1 for both when there is none
const char* Asset_GetNameByType(Asset asset); // null when there is none
