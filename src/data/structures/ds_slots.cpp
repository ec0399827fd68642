#include "data/structures/ds_slots.h"

#include <algorithm>
#include <utility>

#include "script/errors.h"

bool DsSlots::AddPlaces(int64_t wanted) {
    if (wanted > capacity) {
        const int64_t roomy = std::max<int64_t>(wanted, capacity + std::max(16, capacity / 2));
        void* moved =
            wanted <= MAX_COUNT ? MemoryManager_Realloc(places.get(), roomy * sizeof(RValue)) : nullptr;
        if (!moved) {
            Error_Raise("Memory allocation failed: Attempting to allocate %.0f bytes\n",
                        static_cast<double>(wanted) * sizeof(RValue));
            return false;
        }
        (void)places.release();
        places.reset(static_cast<RValue*>(moved));
        capacity = static_cast<int>(roomy);
    }
    std::fill(end(), begin() + wanted, RValue::Real(0));
    count = static_cast<int>(wanted);
    return true;
}

void DsSlots::Clear() {
    for (RValue& value : *this)
        RValue_Free(value);
    places.reset();
    count = capacity = 0;
}

void DsSlots::Swap(DsSlots& other) {
    std::swap(places, other.places);
    std::swap(count, other.count);
    std::swap(capacity, other.capacity);
}

void DsSlots::QueueMarks() const {
    for (const RValue& value : *this)
        RValue_QueueMark(value);
}
