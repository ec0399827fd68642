// Everything that game code can hold and that the collector frees is a WZObjectBase: structs, instances,
// arrays, methods, weak references and the structs through which game code sees engine resources. An object
// is made with `new` or WZObjectBase_Alloc, belongs to the collector from its constructor on, and must be
// reachable from the global object, the root container or another object by the end of the step.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "core/memory_manager.h"
#include "value/objects/property_accessor.h"
#include "value/objects/variable_map.h"
#include "value/rvalue.h"

class CInstance;
class CScript;
class CScriptRef;
class CWeakRef;
class GCFreeList;

// What family an object belongs to.
enum ObjectKind : int16_t {
    OBJECT_STRUCT = 0,
    OBJECT_INSTANCE = 1,
    OBJECT_GETTER_SETTER = 2, // game code's own property: the getter in variable 0, the setter in variable 1
    OBJECT_METHOD = 3,        // a CScriptRef
    OBJECT_ACCESSOR = 4,      // an engine property, see property_accessor.h
    OBJECT_ARRAY = 5,
    OBJECT_WEAK_REF = 6,
    OBJECT_CONTAINER = 7, // the root container, and the proxies of engine resources
    OBJECT_SEQUENCE = 8,
    OBJECT_SEQUENCE_INSTANCE = 9,
    OBJECT_SEQUENCE_TRACK = 10,
    OBJECT_ANIM_CURVE = 11,
    OBJECT_ANIM_CURVE_CHANNEL = 12,
    OBJECT_CURVE_POINT = 13,
    OBJECT_KEYFRAME_STORE = 14,
    OBJECT_KEYFRAME = 15,
    OBJECT_TRACK_KEY = 16,
    OBJECT_TRACK_EVAL_NODE = 18,
    OBJECT_NINE_SLICE = 20,
    OBJECT_FILTER_HOST = 21,
    OBJECT_EFFECT_INSTANCE = 22,
};
constexpr int OBJECT_KIND_COUNT = 23;

// The attributes of a property, in the flags word of its value.
enum PropertyFlags : uint32_t {
    PROPERTY_ENUMERABLE = 1,
    PROPERTY_CONFIGURABLE = 2,
    PROPERTY_WRITABLE = 4,
    PROPERTY_HIDDEN = PROPERTY_CONFIGURABLE | PROPERTY_WRITABLE,
    PROPERTY_NORMAL = PROPERTY_ENUMERABLE | PROPERTY_HIDDEN, // what a variable gets that game code writes
};

enum ObjectFlags : uint16_t {
    OBJECT_EXTENSIBLE = 1,  // new variables may be added
    OBJECT_DISPOSED = 2,    // its dispose method has run
    OBJECT_CONSTRUCTOR = 4, // on a method: its function builds structs
    OBJECT_REFERENCED = 16, // another object has referred to it
    OBJECT_ROOTED = 32,     // registered in the root container
};

// How an object answers reads of its own properties by name, see properties.h.
using GetPropertyHandler = void (*)(WZObjectBase* object, RValue& out, const char* name);

// One property of an engine struct. No setter: read-only.
struct ClassMember {
    const char* name;
    CompiledRoutine getter;
    CompiledRoutine setter;
};

class CInstanceBase : public EngineObject {
  public:
    CInstanceBase() = default;
    virtual ~CInstanceBase() = default;
    CInstanceBase(const CInstanceBase&) = delete;
    CInstanceBase& operator=(const CInstanceBase&) = delete;

    // The cell to read or write a variable through. An engine property reads as its getter's result, in a
    // place that lasts until the argument scratch area is reset.
    virtual RValue& GetVarRef(int id) = 0;
    virtual RValue& GetVarRefForWrite(int id) = 0;

    RValue* slots = nullptr; // variables by position; null when the object keeps them in its map
};

class WZObjectBase : public CInstanceBase {
  public:
    // Enters the object into the collector's table. `slotCount` only says that the object has variables by
    // position: AllocateSlots makes their array.
    explicit WZObjectBase(ObjectKind kind, int slotCount = 0, uint32_t defaultKind = VALUE_UNSET);
    // Safe for objects that the collector still knows: they are taken off its lists.
    ~WZObjectBase() override;

    RValue& GetVarRef(int id) override;
    RValue& GetVarRefForWrite(int id) override;

    // --- collector: what a class with references of its own overrides ---

    // Marks the object and queues what it refers to. False when there was nothing to do. An override calls
    // the base first and, when that answered true, queues its own references with GC_QueueMark.
    virtual bool GCMark(uint32_t* bitmap, int bitCount);

    // The last call on the main thread before the object is freed: whatever it must sign off from belongs
    // here. An override ends with the base's.
    virtual void DetachWeakRefs();
    // Gives what the object holds to the free list, on the collector thread, where the destructor runs next.
    // Neither may touch anything that the main thread can reach, nor release a string or an array. Only for
    // classes that hold values of their own, besides variables and slots; an override calls the base's.
    virtual void FreeDeferred(GCFreeList& freeList);
    // The object's "@@Dispose@@" member, shared, or unset.
    virtual RValue GetDisposeMethod();

    // Releases variables and slots. With a free list this is the collector thread.
    void FreeContents(GCFreeList* freeList = nullptr);
    // Releases an object that its owner knows to be unreachable, without waiting for the collector.
    static void Dispose(WZObjectBase* object);

    // --- variables by id ---

    bool HasSlots() const { return slotCount > 0; }
    void AllocateSlots(int count);
    // The map of variables by id, in the order that game code sees; null while there are none.
    const VariableMap* Variables() const { return variables.WasNeverUsed() ? nullptr : &variables; }
    void RemoveVar(int id) { variables.Remove(id); }

    // From the map; null when missing.
    RValue* FindVar(int id) const { return variables.Find(id); }
    // From the slot array or the map; null when missing.
    RValue* FindSlot(int id) const { return slots && IsSlot(id) ? &slots[id] : FindVar(id); }
    RValue& GetOrAddVar(int id); // as above, made when missing
    RValue& GetSlot(int id);
    // For an id that the map lacks. The caller fills the cell.
    RValue& AddVar(int id, VariableNaming naming) {
        if (id == DisposeVariable) NoteDisposeMethod();
        return *variables.Add(id, naming);
    }
    // Stores into the slot array, which grows as needed.
    void GrowSlots(int index, const RValue& value);

    // --- variables by name ---

    RValue& GetVarByName(const char* name);
    // Null only for a name that no variable has. A known name that the object lacks gives a new, unset cell.
    RValue* FindVarByName(const char* name);
    bool HasVar(const char* name) const;
    bool VarExists(const char* name);

    // Set a member, unless the object takes no new ones.
    void Add(const char* name, const RValue& value, uint32_t propertyFlags);
    void AddString(const char* name, const char* text, uint32_t propertyFlags);
    void AddInt(const char* name, int number, uint32_t propertyFlags); // stored as a real
    void AddReal(const char* name, double number, uint32_t propertyFlags);
    void AddObject(const char* name, WZObjectBase* object, uint32_t propertyFlags);
    void AddPtr(const char* name, void* pointer, uint32_t propertyFlags);
    void AddInt64(const char* name, int64_t number, uint32_t propertyFlags);
    void AddBool(const char* name, bool truth, uint32_t propertyFlags);

    // --- classes, prototypes, weak references ---

    // Makes the object a struct of an engine class. The class's prototype is made once and kept in `holder`,
    // which the collector clears when the game ends.
    void InitClass(WZObjectBase*& holder, const char* className, const char* prototypeClassName,
                   std::span<const ClassMember> members = {});
    void SetPrototype(WZObjectBase* object);
    bool IsExtensible() const { return flags & OBJECT_EXTENSIBLE; }

    void AddWeakRef(CWeakRef* reference);
    void RemoveWeakRef(CWeakRef* reference);

    // The id of "@@Dispose@@", once the collector has found that there is one.
    static inline int DisposeVariable = -1;

    // No two objects ever have the same, while an address is soon used again. Larger than any address.
    static int64_t NextBirthNumber() { return ++LastBirthNumber; }

    // The order keeps what the interpreter and the collector look at together, and a plain object within 128
    // bytes.
    WZObjectBase* prototype = nullptr; // set through SetPrototype
    uint16_t flags = OBJECT_EXTENSIBLE;
    ObjectKind objectKind;

    // The collector's notes about the object. Nobody else writes them.
    int32_t tableSlot = -1;
    uint32_t markEpoch = 0;

    uint32_t defaultKind;  // the kind of cells that a lookup makes
    VariableMap variables; // gets new ones through AddVar

    int32_t slotCount = 0;
    int32_t slotCapacity = 0;        // of the slot array
    const char* className = nullptr; // not owned

    GetPropertyHandler getOwnProperty = nullptr; // null: as its prototype does
    int64_t birthNumber = NextBirthNumber();

    using WeakRefs = std::vector<CWeakRef*>;
    std::unique_ptr<WeakRefs> weakRefs; // those that point here; null when there are none

  protected:
    // An emptied object of that kind, as its constructor leaves this class; null when there is none.
    static WZObjectBase* TakeFromPool(ObjectKind kind);

  private:
    friend WZObjectBase* WZObjectBase_Alloc(int, uint32_t, ObjectKind, bool);

    static inline int64_t LastBirthNumber = int64_t{1} << 48;

    bool IsSlot(int id) const { return id >= 0 && id < slotCount; }
    void SetMember(const char* name, RValue value, uint32_t propertyFlags);
    void NoteDisposeMethod();
};

// A new object of class WZObjectBase, from the pool of its kind when there is one.
WZObjectBase* WZObjectBase_Alloc(int slotCount, uint32_t defaultKind, ObjectKind kind, bool withSlotArray);
void WZObjectBase_FreePools();
// The same for what the game seems not to need again, for at most so many microseconds. Answers how many of
// them are left.
int64_t WZObjectBase_FreePools(int64_t budget);

// Structs with the class "Object" and the prototype that all of them share.
void Struct_InitAsObject(WZObjectBase* object);
inline void Struct_InitAsObject(RValue& value) { Struct_InitAsObject(value.object); }

// The toString of structs: their own members, or those of all their prototypes as well.
void Struct_ToString(RValue& result, CInstance* self, CInstance* other, int argc, RValue* args);
void Struct_ToStringWithPrototypes(RValue& result, CInstance* self, CInstance* other, int argc, RValue* args);

// A method value: a function, and what it is bound to. Exactly one of script, builtin and compiled is set.
struct MethodParts {
    using Routine = void (*)(RValue& result, CInstance* self, CInstance* other, int argc, RValue* args);

    CScript* script = nullptr;
    RValue scope = RValue::Unset();     // the struct that is the outer scope of the call's locals
    RValue boundSelf = RValue::Unset(); // an object: the self of every call
    WZObjectBase* statics = nullptr;    // the static variables, and the prototype of structs it builds
    const char* functionName = nullptr; // not owned
    Routine builtin = nullptr;
    CompiledRoutine compiled = nullptr;
    Routine construct = nullptr; // what `new` calls on a function object
    int (*instanceOf)(CScriptRef* function, const RValue& value) = nullptr;
};
class CScriptRef final : public WZObjectBase, public MethodParts {
  public:
    CScriptRef() : WZObjectBase(OBJECT_METHOD) {}
    static CScriptRef* Create(); // from the pool when there is one

    bool GCMark(uint32_t* bitmap, int bitCount) override;
};

// Null when the value holds no method.
inline CScriptRef* RValue_GetMethod(const RValue& value) {
    return RValue_GetKind(value) == VALUE_OBJECT && value.object && value.object->objectKind == OBJECT_METHOD
               ? static_cast<CScriptRef*>(value.object)
               : nullptr;
}

// Null when the value holds no property accessor.
inline WZObjectBase* RValue_GetAccessor(const RValue& value) {
    return value.kind == VALUE_OBJECT && value.object && value.object->objectKind == OBJECT_ACCESSOR
               ? value.object
               : nullptr;
}

// Points to an object without keeping it alive. Game code reads the object through the member "ref".
class CWeakRef : public WZObjectBase {
  public:
    CWeakRef();
    ~CWeakRef() override;

    void DetachWeakRefs() override;

    // Signs off from the old target; the caller adds the reference to the new one with AddWeakRef.
    void SetTarget(WZObjectBase* object);

    WZObjectBase* target = nullptr; // null once the target is gone
    int position = 0;               // in the target's list
};

// The collector's root: whatever engine code registers here stays alive until it is removed. The loading of a
// game makes the one container and stores it in the global object.
class GCObjectContainer : public WZObjectBase {
  public:
    GCObjectContainer();

    bool GCMark(uint32_t* bitmap, int bitCount) override;

    CRobinHoodMap<WZObjectBase*, WZObjectBase*> members;
};
extern GCObjectContainer* ObjectContainer;

// Nothing happens while there is no container.
void GCObjectContainer_Add(WZObjectBase* object);
void GCObjectContainer_Remove(WZObjectBase* object);
// Gives back room that is not needed. Only for the end of a room, as crowds come and go within it.
void GCObjectContainer_Shrink();
