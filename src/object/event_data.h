// The map that event_data names while an event runs that was made up on the spot. Game code may destroy the
// map itself and get another one of the same number, which must then be left alone.
#pragma once

#include "data/structures/ds_maps.h"

class ScopedEventData {
  public:
    explicit ScopedEventData(std::initializer_list<DsMapValue> values);
    ~ScopedEventData();
    ScopedEventData(const ScopedEventData&) = delete;
    ScopedEventData& operator=(const ScopedEventData&) = delete;

  private:
    const int32_t map, outer; // a skeleton's event can come in the middle of another
};
