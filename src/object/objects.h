// Objects: the kinds of things that a game is made of. An object says how its instances begin (sprite, depth,
// parent ...) and what code answers which event. The data file's OBJT chunk fills the table; game code may
// add objects and change them. Also here: the numbers by which game code names instances, and the walk over
// what such a number means.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "core/check.h"
#include "core/containers/hash_table.h"
#include "core/containers/robin_hood_map.h"
#include "object/instance.h"
#include "object/instance_numbers.h"
#include "script/code.h"
#include "script/variables.h" // TARGET_SELF, TARGET_OTHER ...

class ByteReader;

constexpr int FIRST_INSTANCE_ID = 100000; // smaller targets are object indices

// What an object does on one event. Objects that inherit the event share it.
struct ObjectEvent {
    std::unique_ptr<CCode> code; // null when the game carries no code for it
    int32_t owner;               // the object that defined it
};
using ObjectEventKey = int64_t;
constexpr ObjectEventKey ObjectEvent_Key(int type, int subtype) {
    return static_cast<int64_t>(type) << 32 | static_cast<uint32_t>(subtype);
}

// Reads one event's record, whose first action holds the code.
std::unique_ptr<ObjectEvent> ObjectEvent_Load(ByteReader record, const ByteReader& file, int32_t owner);

struct ObjectPhysics {
    bool sensor = false;
    bool awake = true;
    bool kinematic = false;
    int32_t shape = 0; // 0 circle; 1 and 2 are built from the points
    int32_t group = 0;
    float density = 0;
    float restitution = 0;
    float linearDamping = 0;
    float angularDamping = 0;
    float friction = 0;
    struct Point {
        float x, y;
    };
    std::vector<Point> shapePoints;
};

using ObjectInstanceList = InstanceList<&CInstance::objectLink>;

// The instances of an object and its descendants, in the order of their turns.
class InstanceFamily : public SLinkedList<CInstance*> {
  public:
    Node* Add(CInstance* instance); // where its turn is
    void Unlink(Node* node);
    // An instance that changed its object is still in the old one's lists, and may be a relative of both.
    bool Holds(const CInstance& instance) const {
        for (const FamilyPlace& place : instance.familyPlaces)
            if (place.list == this) return true;
        return false;
    }

    int32_t CountLiving() { return living.Count(Head()); }
    CInstance* FindLiving(int32_t number) { // from 0; null when there are fewer
        const Node* node = living.Find(Head(), number);
        return node ? node->item : nullptr;
    }
    void ChangeLife(Node* node, int32_t by) { living.Change(node, by); }

  private:
    struct Living {
        using Place = Node*;
        static Node* Next(const Node* node) { return node->next; }
        static Node* Previous(const Node* node) { return node->previous; }
        static bool Counts(const Node* node) { return node->item->IsAlive(); }
        static int64_t GetRank(const Node* node) { return node->item->turn; }
    };
    InstanceNumbers<Living> living;
    std::map<int64_t, Node*> landmarks; // some nodes by their turns, to find places in a crowd
};

class CObject {
  public:
    CObject(int32_t index, std::string name) : name(std::move(name)), index(index) {}
    ~CObject();
    CObject(const CObject&) = delete;
    CObject& operator=(const CObject&) = delete;

    // The event that answers, inherited ones included; null when there is none.
    const ObjectEvent* GetEvent(int type, int subtype) const {
        auto* entry = events.Find(ObjectEvent_Key(type, subtype));
        return entry ? entry->value : nullptr;
    }
    bool HasEvent(int type, int subtype) const { return GetEvent(type, subtype); }
    const ObjectEvent* GetOwnEvent(int type, int subtype) const; // only one that this object defined
    // Takes the place of an event that the object inherited or defined before.
    void DefineEvent(int type, int subtype, std::unique_ptr<ObjectEvent> event);

    bool HasAncestor(int32_t ancestor) const; // no object is its own ancestor
    void SetParent(CObject* newParent);       // null for none; leaves the events as they are
    void InheritEventsFrom(const CObject& ancestor);
    void ForgetDerivedEvents(); // all but its own
    // Collision events also answer to the descendants of the object that they name.
    void ResolveCollisionEvents();
    void MarkCollisionTracked();     // with all its descendants
    void InheritCollisionTracking(); // when an ancestor is tracked

    const std::string name;
    const int32_t index;
    int32_t parentIndex = -1;
    CObject* parent = nullptr;
    CRobinHoodMap<int32_t, CObject*> children{4};

    int32_t spriteIndex = -1;
    int32_t maskIndex = -1;
    int32_t depth = 0;
    bool solid = false;
    bool visible = true;
    bool persistent = false;
    bool managed = false; // rollback sessions look after its instances
    bool usesPhysics = false;
    ObjectPhysics physics;

    bool hasCollisionEvents = false; // its own, or those of others that name it
    bool collisionTracked = false;   // somebody asked for its instances by place
    bool NeedsCollisionTree() const { return hasCollisionEvents || collisionTracked; }

    CRobinHoodMap<ObjectEventKey, const ObjectEvent*> events; // inherited ones included

    ObjectInstanceList instances; // its own
    InstanceFamily instancesWithDescendants;

    void LetInstancesGo(); // they go on without an object

  private:
    void SpreadCollisionEvent(const ObjectEvent* event, const CObject& target);

    std::vector<std::pair<ObjectEventKey, std::unique_ptr<ObjectEvent>>> ownEvents;
    bool collisionResolved = false;
};

// --- the table of objects ---
extern CHashTable<CObject*> ObjectTable;
extern int32_t ObjectCount;         // one more than the highest index that was ever in use
extern int32_t InternalObjectIndex; // of the object for instances that run the engine's own code
extern bool VersionMarker;          // the data file marked an object's sprite; the debug overlay tells

void Object_Init();
bool Object_Load(ByteReader chunk, const ByteReader& file);
void Object_LinkAll(); // parents, inherited events, collision events
void Object_Prepare();
void Object_Free();

CObject* Object_Get(int32_t index); // null when there is none
bool Object_Exists(int32_t index);
const char* Object_GetName(int32_t index); // "<undefined>" when there is none
int32_t Object_Find(const char* name);     // -1 when there is none
int32_t Object_Add();
void Object_Delete(int32_t index); // its instances stay, without an object
// Null for none. The object and its descendants answer the events of their ancestors anew; the caller
// rebuilds the event lists. Instances that exist stay in the lists of the old ancestors.
void Object_SetParent(CObject* object, CObject* parent);

void Object_AddInstance(CObject* object, CInstance* instance); // where its turn is
void Object_RemoveInstance(CInstance* instance);               // from the lists that it is in
// The same for any number of them that come back to the lists of their objects.
void Object_ReturnInstances(std::vector<CInstance*> instances);
void Object_ClearAllInstanceLists();

// Walks the instances of an object while game code runs, which may do anything to them and to the object.
// Instances that join during the walk are met, unless the one before them was the last.
class ObjectWalk {
  public:
    explicit ObjectWalk(const CObject& object) : next(object.instances.First()), outer(innermost) {
        innermost = this;
    }
    ~ObjectWalk() { innermost = outer; }
    ObjectWalk(const ObjectWalk&) = delete;
    ObjectWalk& operator=(const ObjectWalk&) = delete;

    CInstance* Next() { // null at the end
        CInstance* instance = next;
        if (instance) next = ObjectInstanceList::Next(instance);
        return instance;
    }
    static void Leave(CInstance* instance); // is about to leave its object's list

  private:
    static ObjectWalk* innermost;
    CInstance* next;
    ObjectWalk* outer;
};

// The same with the instances of its descendants.
class FamilyWalk {
  public:
    explicit FamilyWalk(const CObject& object)
        : next(object.instancesWithDescendants.Head()), outer(innermost) {
        innermost = this;
    }
    ~FamilyWalk() { innermost = outer; }
    FamilyWalk(const FamilyWalk&) = delete;
    FamilyWalk& operator=(const FamilyWalk&) = delete;

    CInstance* Next() { return next ? std::exchange(next, next->next)->item : nullptr; }
    static void Leave(CInstance* instance); // is about to leave the lists of its family

  private:
    static FamilyWalk* innermost;
    SLinkedList<CInstance*>::Node* next;
    FamilyWalk* outer;
};

// --- targets ---

// Whether a target above -1 means this instance: by id, by its object or by an ancestor of that.
bool Instance_IsOfTarget(const CInstance& instance, int32_t target);

// The objects that a target names, one by one, in any state: skip the dead and inactive ones yourself. No
// game code may run during the walk; gather the instances first where it does.
//     for (CInstanceIterator walk(target, self, other); WZObjectBase* object = walk.Current(); walk.Next())
class CInstanceIterator {
  public:
    CInstanceIterator(int32_t target, WZObjectBase* self, WZObjectBase* other,
                      bool includeDeactivated = false);
    WZObjectBase* Current();
    void Next();
    // What the object's list holds is left out: only those come that are on their way there.
    void SkipListed() {
        if (stage == LISTED) node = nullptr;
    }

  private:
    enum Stage { SINGLE, ALL, LISTED, CHANGED, ACTIVATED, DEACTIVATED };

    bool FindInStage(); // from the position at hand
    void EnterNextStage();
    bool BelongsToStage(const CInstance& candidate) const;
    CInstance* Following() const;

    [[no_unique_address]] CheckScope<CInstanceIterator> walking;
    const int32_t target;
    const bool includeDeactivated;
    Stage stage = SINGLE;
    WZObjectBase* single = nullptr;
    const CObject* object = nullptr;
    SLinkedList<CInstance*>::Node* node = nullptr; // while LISTED
    CInstance* instance = nullptr;                 // in the other lists
};
