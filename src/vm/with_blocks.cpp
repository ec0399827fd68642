// With-blocks: code that runs once for each instance that a target names, with that instance as self. The
// block keeps three values on the stack: the self and the other before it, and the instances still to come.
#include "script/errors.h"
#include "script/variables.h"
#include "value/conversions.h"
#include "value/objects/script_object.h"
#include "value/scoped_value.h"
#include "vm/frame.h"
#include "vm/operators/operators.h"
#include "vm/steps/step_handlers.h"
#include "vm/upcalls.h"

namespace {

// More than one instance to come. The last one found is visited first.
struct Walk : ValueOwned {
    std::vector<WZObjectBase*> instances; // the next one stands at the end
};

struct Block {
    Block(VMCallRecord& record, int place) : Block(&record.Slot(place)) {}
    explicit Block(RValue* values) : self(values[0]), other(values[-1]), rest(values[-2]) {}

    void Open(const VMCallRecord& record) {
        self = RValue::Object(record.self);
        other = RValue::Object(record.other);
        rest = RValue::Undefined();
    }
    void Close(VMCallRecord& record) {
        record.self = self.object;
        record.other = other.object;
        RValue_Release(rest);
    }

    RValue& self;
    RValue& other;
    RValue& rest; // undefined, one more instance, or a Walk
};

// Up to two instances are visited in the order of the list, more of them in the opposite order.
void Visit(VMCallRecord& record, Block& block, const std::vector<WZObjectBase*>& instances) {
    if (instances.size() == 2) block.rest = RValue::Object(instances[1]);
    if (instances.size() <= 2) {
        record.self = instances[0];
        return;
    }
    auto* walk = new Walk;
    walk->instances.assign(instances.begin(), instances.end() - 1);
    block.rest = RValue::Ptr(static_cast<ValueOwned*>(walk));
    block.rest.flags = VALUE_OWNS_POINTER;
    record.self = instances.back();
}

// Null when all were visited.
WZObjectBase* TakeNext(Block& block) {
    if (RValue_GetKind(block.rest) == VALUE_OBJECT) {
        WZObjectBase* next = block.rest.object;
        block.rest = RValue::Undefined();
        return next;
    }
    if (RValue_GetKind(block.rest) != VALUE_PTR) return nullptr;
    auto& instances = static_cast<Walk*>(static_cast<ValueOwned*>(block.rest.pointer))->instances;
    if (instances.empty()) return nullptr;
    WZObjectBase* next = instances.back();
    instances.pop_back();
    return next;
}

// False when there is nothing to visit.
bool EnterTarget(VMCallRecord& record, Block& block, int target) {
    if (target == VMKIND_GLOBAL) VM_Error("Cannot use global in with statement");
    if (target == VMKIND_LOCAL) VM_Error("Cannot use local in with statement");
    block.Open(record);
    WZObjectBase* outerSelf = record.self;
    if (target == VMKIND_SELF || target == VMKIND_BUILTIN) {
        record.other = outerSelf;
        return true;
    }
    if (target == VMKIND_OTHER) {
        std::swap(record.self, record.other);
        return true;
    }
    if (target < 0 && target != VMKIND_ALL) return false;

    if (target >= VM_FIRST_INSTANCE_ID) {
        WZObjectBase* instance = Instance_ActiveById(target);
        if (!instance) return false;
        record.self = instance;
        record.other = outerSelf;
        return true;
    }

    // Kept for its memory. Visiting copies what it needs, since the block may contain others.
    static std::vector<WZObjectBase*> instances;
    instances.clear();
    Instance_CollectForWith(target, instances);
    if (instances.empty()) return false;
    Visit(record, block, instances);
    record.other = outerSelf;
    return true;
}

void EnterStruct(VMCallRecord& record, Block& block, WZObjectBase* object) {
    block.Open(record);
    record.other = record.self;
    record.self = object;
}

bool EnterValue(VMCallRecord& record, Block& block, const RValue& value) {
    switch (RValue_GetKind(value)) {
    case VALUE_OBJECT:
        if (!value.object) break;
        EnterStruct(record, block, value.object);
        return true;
    case VALUE_REAL:
        return EnterTarget(record, block, Real_ToInt32(value.real));
    case VALUE_STRING:
    case VALUE_INT32:
    case VALUE_INT64:
    case VALUE_BOOL:
        return EnterTarget(record, block, RValue_ToInt32(value));
    default:
        break;
    }
    Error_Raise("invalid with reference");
    block.Open(record);
    return false;
}

} // namespace

// Jumps to the end of the block when there is nothing to visit.
[[gnu::flatten]] const VMStep* VM_PushEnvStep(VMExecFrame& frame, const VMStep* step) {
    VMCallRecord& record = *frame.record;
    const ScopedValue target = VM_TakeOperand(record, step->b, step->flags & VMSTEP_FREES_B);
    Block block(record, step->a);
    const bool isStructForm = step->word & 0x800000;
    bool entered;
    if (isStructForm && RValue_GetKind(target) != VALUE_OBJECT) VM_Error("FOo");
    if (step->flags & VMSTEP_KIND_IN_C)
        entered = EnterValue(record, block, target);
    else
        entered = EnterTarget(record, block, VM_ItemInt32(target));
    return step + (entered ? 1 : step->extra);
}

// Jumps back to the beginning of the block while there are more instances.
[[gnu::flatten]] const VMStep* VM_PopEnvStep(VMExecFrame& frame, const VMStep* step) {
    VMCallRecord& record = *frame.record;
    Block block(record, step->a);
    if (WZObjectBase* next = TakeNext(block)) {
        record.self = next;
        return step + step->extra;
    }
    block.Close(record);
    return step + 1;
}

const VMStep* VM_LeaveEnvStep(VMExecFrame& frame, const VMStep* step) {
    VMCallRecord& record = *frame.record;
    Block(record, step->a).Close(record);
    return step + 1;
}
