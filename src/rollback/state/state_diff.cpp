#include "rollback/state/state_diff.h"

#include <set>
#include <string>

#include "core/consoles.h"
#include "object/objects.h"
#include "rollback/state/room_state.h"
#include "rollback/state/state_format.h"
#include "script/errors.h"
#include "script/variables.h"
#include "value/conversions.h"
#include "value/ref_array.h"

namespace {

using std::string, std::to_string;

// Enough of an address to see whether there is one.
unsigned Address(const void* pointer) { return pointer ? unsigned(reinterpret_cast<uintptr_t>(pointer)) : 0; }

// As method_get_self answers.
RValue SelfOf(const WZObjectBase& method) {
    const RValue& self = static_cast<const CScriptRef&>(method).boundSelf;
    if (RValue_GetKind(self) != VALUE_OBJECT) return RValue::Object(nullptr);
    const CInstance* instance = Object_AsInstance(self.object);
    return instance ? RValue::Real(instance->id) : self;
}

string FunctionOf(const WZObjectBase& method) {
    const char* name = static_cast<const CScriptRef&>(method).functionName;
    return name ? name : "function";
}

class StateDiff {
  public:
    void CompareInstances(int listIndex, const CInstance& base, const CInstance& rollback);

  private:
    void Report(const string& what, const string& base, const string& rollback) const {
        DebugConsole.Output("Instance %d (%s) diff in %s: %s %s\n", index, objectName, what.c_str(),
                            base.c_str(), rollback.c_str());
    }
    template<class Number> bool Differ(const string& what, Number base, Number rollback) const {
        if (base == rollback || (base != base && rollback != rollback)) return false;
        Report(what, to_string(base), to_string(rollback));
        return true;
    }

    void CompareMotion(const InstanceMotionState* base, const InstanceMotionState* rollback) const;
    void CompareVarMaps(const string& prefix, const VariableMap& base, const VariableMap& rollback);
    void CompareValues(const string& name, const RValue& base, const RValue& rollback);
    void CompareArrays(const string& name, const RefDynamicArrayOfRValue* base,
                       const RefDynamicArrayOfRValue* rollback);
    void CompareObjects(const string& name, const WZObjectBase* base, const WZObjectBase* rollback);
    bool IsNewPair(const WZObjectBase* base, const WZObjectBase* rollback) {
        return base != rollback && compared.emplace(base, rollback).second && RollbackState_CanGoDeeper();
    }

    int index = 0;
    const char* objectName = "";
    std::set<std::pair<const WZObjectBase*, const WZObjectBase*>> compared; // things can hold themselves
};

// --- instances ---------------------------------------------------------------------------------------------

void StateDiff::CompareInstances(int listIndex, const CInstance& base, const CInstance& rollback) {
    index = listIndex;
    objectName = Object_GetName(base.object_index);
    compared.emplace(&base, &rollback);
    const auto compare = [&](const char* name, auto field) { Differ(name, base.*field, rollback.*field); };
    compare("m_Instflags", &CInstance::instanceFlags);
    compare("i_objectindex", &CInstance::object_index);
    compare("id", &CInstance::id);
    InstanceRecord_VisitFields(compare);
    Differ<int>("persistent", base.Has(INSTANCE_PERSISTENT), rollback.Has(INSTANCE_PERSISTENT));
    for (int alarm = 0; alarm < ALARM_COUNT; ++alarm)
        Differ("timer[]", base.alarm[alarm], rollback.alarm[alarm]);
    CompareMotion(base.motionState.get(), rollback.motionState.get());
    compare("m_nLayerID", &CInstance::layer);
    compare("m_nMouseOver", &CInstance::m_nMouseOver);
    compare("i_lastImageNumber", &CInstance::knownFrameCount);
    if (base.Variables() && rollback.Variables())
        CompareVarMaps("varMap", *base.Variables(), *rollback.Variables());
    else if (base.Variables() || rollback.Variables())
        DebugConsole.Output("Diff in varMaps [%d]: orig varMap exists: %u rollback varMap exists: %u\n",
                            index, base.Variables() != nullptr, rollback.Variables() != nullptr);
}

void StateDiff::CompareMotion(const InstanceMotionState* base, const InstanceMotionState* rollback) const {
    if (base && rollback)
        InstanceRecord_VisitMotion(
            [&](const char* name, auto field) { Differ(name, base->*field, rollback->*field); });
    else if (base || rollback)
        DebugConsole.Output("Diff in paths %d: orig path exists: %d rollback path exists: %d\n", index,
                            base != nullptr, rollback != nullptr);
}

// --- values ------------------------------------------------------------------------------------------------

void StateDiff::CompareVarMaps(const string& prefix, const VariableMap& base, const VariableMap& rollback) {
    VariableMap::Iterator first = base.begin(), second = rollback.begin();
    for (; first != base.end() && second != rollback.end(); ++first, ++second) {
        const string name = prefix + "." + Code_Variable_GetName((*first).key);
        if (!Differ("variable ids " + name, (*first).key, (*second).key))
            CompareValues(name, *(*first).value, *(*second).value);
    }
    if (base.Count() == rollback.Count()) return;
    const auto placeOf = [](const VariableMap::Iterator& walk, const VariableMap& map) {
        return unsigned(walk != map.end() ? map.FindIndex((*walk).key) : map.Capacity());
    };
    DebugConsole.Output(
        "Diff in number of hashmap elements [%d]: orig iter state: %u rollback iter state: %u\n", index,
        placeOf(first, base), placeOf(second, rollback));
}

// By the kind of the base. What the other value cannot be read as, it is missing.
void StateDiff::CompareValues(const string& name, const RValue& base, const RValue& rollback) {
    const uint32_t kind = RValue_GetKind(base);
    const bool sameKind = !Differ<int>("kind of rvalues of " + name, kind, RValue_GetKind(rollback));
    switch (kind) {
    case VALUE_REAL:
        if (RValue_IsNumeric(rollback)) Differ(name, float(base.real), float(RValue_ToReal(rollback)));
        return;
    case VALUE_INT32:
    case VALUE_BOOL:
        if (RValue_IsNumeric(rollback)) Differ(name, RValue_ToInt32(base), RValue_ToInt32(rollback));
        return;
    case VALUE_PTR:
    case VALUE_INT64:
        Differ<uint64_t>(name, base.int64,
                         RValue_IsNumeric(rollback) ? RValue_ToInt64(rollback) : rollback.int64);
        return;
    case VALUE_STRING:
        if (string(RValue_GetText(base)) != RValue_GetText(rollback))
            Report(name, RValue_GetText(base), RValue_GetText(rollback));
        return;
    case VALUE_ARRAY:
        return CompareArrays(name, base.array, sameKind ? rollback.array : nullptr);
    case VALUE_OBJECT:
        return CompareObjects(name, base.object, sameKind ? rollback.object : nullptr);
    case VALUE_UNSET:
    case VALUE_UNDEFINED:
    case VALUE_NULL:
        return;
    default:
        Error_Raise("Type unknown\n");
    }
}

void StateDiff::CompareArrays(const string& name, const RefDynamicArrayOfRValue* base,
                              const RefDynamicArrayOfRValue* rollback) {
    if (!base || !rollback) {
        Differ<int>(name + " arrays", Address(base), Address(rollback));
        return;
    }
    if (!IsNewPair(base, rollback) || Differ(name + " array lengths", base->length, rollback->length)) return;
    for (int item = 0; item < base->length; ++item)
        CompareValues(name + "[" + to_string(item) + "]", base->items[item], rollback->items[item]);
}

void StateDiff::CompareObjects(const string& name, const WZObjectBase* base, const WZObjectBase* rollback) {
    if (!base || !rollback) {
        Differ<int>(name + " ojbs", Address(base), Address(rollback));
        return;
    }
    if (!IsNewPair(base, rollback) || Differ<int>(name + " kind", base->objectKind, rollback->objectKind))
        return;
    if (base->objectKind == OBJECT_INSTANCE) { // what it holds is compared where it has its record
        Differ(name, static_cast<const CInstance*>(base)->id, static_cast<const CInstance*>(rollback)->id);
        return;
    }
    if (base->objectKind == OBJECT_METHOD) {
        const string first = FunctionOf(*base), second = FunctionOf(*rollback);
        if (first != second) Report(name, first, second);
        CompareValues(name, SelfOf(*base), SelfOf(*rollback));
    }
    if (base->Variables() && rollback->Variables())
        CompareVarMaps(name + ".varMap", *base->Variables(), *rollback->Variables());
    else if (base->Variables() || rollback->Variables())
        DebugConsole.Output("Instance %d (%s) diff in %s obj varmaps: 0x%x 0x%x\n", index, objectName,
                            name.c_str(), Address(base->Variables()), Address(rollback->Variables()));
}

std::vector<CInstance*> ReadInstances(ByteReader& state, SavedObjects& objects, const char* which) {
    std::vector<CInstance*> instances;
    if (!RollbackState_ReadInstances(state, objects, instances))
        DebugConsole.Output("Couldn't deserialize %s instances\n", which);
    return instances;
}

} // namespace

void StateDiff_Compare(StateBlock base, StateBlock rollback) {
    DebugConsole.Output("============= Diff =============\n");
    ByteReader baseState(base, "base state"), rollbackState(rollback, "rollback state");
    const unsigned long long baseFrame = baseState.ReadUInt64(), rollbackFrame = rollbackState.ReadUInt64();
    if (baseFrame != rollbackFrame) {
        DebugConsole.Output("Diff in current frame: base: %llu rollback: %llu\n", baseFrame, rollbackFrame);
        DebugConsole.Output("Diff in state len: base: %zu rollback: %zu\n", base.size(), rollback.size());
    }
    SavedObjects baseObjects, rollbackObjects;
    const std::vector<CInstance*> first = ReadInstances(baseState, baseObjects, "orig");
    const std::vector<CInstance*> second = ReadInstances(rollbackState, rollbackObjects, "rollback");
    if (first.size() != second.size()) {
        DebugConsole.Output("Diff in number of instances: %zu != %zu\n", first.size(), second.size());
    } else {
        StateDiff diff;
        for (int index = 0; index < std::ssize(first); ++index)
            diff.CompareInstances(index, *first[index], *second[index]);
    }
    DebugConsole.Output("=========== End Diff ===========\n");
}
