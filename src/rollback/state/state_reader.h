// Reads the records of state_format.h back into instances. It gives them and the objects that they refer to
// what they held; the lists and layers that the instances stand in are left to the caller, who is told where
// each one stood. One reader serves one saved frame. What cannot be read leaves as DamagedData.
#pragma once

#include "core/byte_reader.h"
#include "object/instance.h"
#include "rollback/state/saved_objects.h"

struct SavedPlace {
    CInstance* instance;
    uint32_t flags; // all of them, those that tell of lists too
    float sortedDepth;
    int32_t layer = -1; // -1: that of its depth

    bool IsOnLayer() const { return flags & INSTANCE_ON_LAYER; }
    bool IsDeactivated() const { return flags & INSTANCE_DEACTIVATED; }
};

class RollbackReader {
  public:
    // `objects`: the frame's table. Where it holds nothing but new instances for the records, the reader adds
    // new objects for the rest.
    RollbackReader(ByteReader& in, SavedObjects& objects, int32_t instanceCount)
        : in(in), objects(objects), next(instanceCount) {}

    SavedPlace ReadInstance(int32_t index);

  private:
    void ReadFields(CInstance& instance);
    void ReadMotion(CInstance& instance);
    void ReadVariables(WZObjectBase& holder);
    void ReadValue(RValue& cell, WZObjectBase& container);
    WZObjectBase* ReadReference();
    void ReadContents(WZObjectBase& object);

    ByteReader& in;
    SavedObjects& objects;
    int32_t next; // index of an object that has not been met
    size_t nextLayout = 0;
};
