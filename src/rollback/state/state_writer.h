// Turns instances into the records of state_format.h. One writer serves one saved frame, and notes each
// object that it meets in that frame's table.
#pragma once

#include <vector>

#include "core/byte_writer.h"
#include "core/containers/robin_hood_map.h"
#include "object/instance.h"
#include "rollback/state/saved_objects.h"

class RollbackWriter {
  public:
    RollbackWriter(ByteWriter& out, SavedObjects& objects) : out(out), objects(objects) {}

    // Those that get a record, in the order of the records, before the first of them is written.
    void Announce(CInstance& instance) { Enter(instance); }
    // A value of a kind that cannot be saved is a runtime error.
    void WriteInstance(CInstance& instance);
    bool IsComplete() const { return complete; }

  private:
    void Enter(WZObjectBase& object);
    void WriteVariables(const WZObjectBase& holder);
    void WriteValue(const RValue& value);
    void WriteReference(WZObjectBase* object);
    void WriteContents(const WZObjectBase& object);

    ByteWriter& out;
    SavedObjects& objects;
    CRobinHoodMap<uint64_t, int32_t> indices;  // by address, as a number: its hash scatters neighbours better
    std::vector<VariableMap::Entry> variables; // of the objects that are being written
    bool complete = true;
};
