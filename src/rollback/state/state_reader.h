// Reads the records of state_format.h back into instances. It gives them their values, with new arrays,
// structs and methods; the lists and layers that they stand in are left to the caller, who is told where each
// one stood. One reader serves one saved frame. What cannot be read leaves as DamagedData.
#pragma once

#include <vector>

#include "core/byte_reader.h"
#include "object/instance.h"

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
    explicit RollbackReader(ByteReader& in) : in(in) {}

    // With `create` the instance is a new one, which takes the saved object but joins none of its lists.
    // Variables that the record does not hold stay as they are.
    SavedPlace ReadInstance(CInstance& instance, bool create);
    void ResolveInstanceRefs(); // to those that were not back yet when they were named

  private:
    // Where a value goes.
    struct Destination {
        RValue& cell;
        WZObjectBase& container; // whose cell it is
        WZObjectBase& holder;    // of the variable that it is part of: methods are bound to that
    };
    struct PendingInstance {
        Destination destination;
        int32_t id, object;
    };

    void ReadFields(CInstance& instance);
    void ReadMotion(CInstance& instance);
    void ReadVariables(WZObjectBase& holder);
    void ReadValue(const Destination& to);
    void ReadArray(const Destination& to);
    void ReadObject(const Destination& to);
    bool ReadReference(const Destination& to, int32_t kind); // true: its contents follow
    WZObjectBase* CreateObject(int32_t kind, WZObjectBase& holder);

    ByteReader& in;
    CInstance* current = nullptr;
    std::vector<WZObjectBase*> objects; // by their indices
    std::vector<PendingInstance> pending;
};
