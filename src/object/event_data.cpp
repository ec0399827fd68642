#include "object/event_data.h"

#include <utility>

#include "object/events.h"

ScopedEventData::ScopedEventData(std::initializer_list<DsMapValue> values)
    : map(DsMap_CreateWithValues(values)), outer(std::exchange(EventDataMap, map)) {
    const ScopedLock lock(DsMutex);
    DsMap_Get(map)->belongsToEvent = true;
}

ScopedEventData::~ScopedEventData() {
    EventDataMap = outer;
    const ScopedLock lock(DsMutex);
    if (const CDS_Map* left = DsMaps.Get(map); left && left->belongsToEvent) DsMaps.Take(map);
}
