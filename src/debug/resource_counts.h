// How many things of each kind exist, for debug_event("ResourceCounts").
#pragma once

class WZObjectBase;

void ResourceCounts_Report(WZObjectBase* answer); // in the log, and as members of the answer
