// Turns instances into the records of state_format.h. One writer serves one saved frame: it remembers the
// arrays and structs that it has written, so that what instances share is shared again after a load.
#pragma once

#include <unordered_map>
#include <vector>

#include "core/byte_writer.h"
#include "core/containers/robin_hood_map.h"
#include "object/instance.h"

class RollbackWriter {
  public:
    explicit RollbackWriter(ByteWriter& out) : out(out) {}

    // A value of a kind that cannot be saved is a runtime error.
    void WriteInstance(CInstance& instance);
    bool IsComplete() const { return complete; }

  private:
    void WriteVariables(const WZObjectBase& holder);
    void WriteValue(const RValue& value);
    void WriteArray(const RefDynamicArrayOfRValue* array);
    void WriteObject(const WZObjectBase* object);
    bool WriteReference(const WZObjectBase& object); // true: its contents are to follow
    int32_t FunctionIdOf(const CScriptRef& method);

    ByteWriter& out;
    const CInstance* current = nullptr;
    CRobinHoodMap<uint64_t, int32_t> indices; // by address, as a number: its hash scatters neighbours better
    std::unordered_map<const CScript*, int32_t> functionIds; // finding one means a search of all scripts
    std::vector<VariableMap::Entry> variables;               // of the objects that are being written
    bool complete = true;
};
