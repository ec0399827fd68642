#include "object/objects.h"

#include <algorithm>

#include "core/consoles.h"
#include "object/events.h"
#include "script/upcalls.h"

CHashTable<CObject*> ObjectTable(512);
int32_t ObjectCount = 0;
int32_t InternalObjectIndex = 0;

namespace {

constexpr char INTERNAL_NAME[] = "__WZInternalObject__";

// Deleted objects. Their events may be running, and instances in other rooms still point to them, so they
// stay in memory as objects that have no events.
std::vector<std::unique_ptr<CObject>> DeletedObjects;

std::vector<CObject*> AllObjects() {
    std::vector<CObject*> objects;
    for (auto& entry : ObjectTable)
        objects.push_back(entry.value);
    return objects;
}

} // namespace

// --- the table ---------------------------------------------------------------------------------------------

void Object_Init() { Object_Free(); }

void Object_Free() {
    for (CObject* object : AllObjects())
        delete object;
    ObjectTable.Clear();
    DeletedObjects.clear();
    ObjectCount = 0;
    InternalObjectIndex = 0;
}

void Object_Prepare() { StartupConsole.Output("Preparing %d objects:\n", ObjectCount); }

CObject* Object_Get(int32_t index) { return ObjectTable.Find(index); }
bool Object_Exists(int32_t index) { return Object_Get(index); }

const char* Object_GetName(int32_t index) {
    const CObject* object = Object_Get(index);
    return object ? object->name.c_str() : "<undefined>";
}

int32_t Object_Find(const char* name) {
    for (auto& entry : ObjectTable)
        if (entry.value->name == name) return entry.key;
    return -1;
}

int32_t Object_Add() {
    const int32_t index = ObjectCount++;
    ObjectTable.Add(index, new CObject(index, INTERNAL_NAME + std::to_string(index)));
    return index;
}

void Object_Delete(int32_t index) {
    CObject* deleted = Object_Get(index);
    if (!deleted) return;
    ObjectTable.Remove(index);
    DeletedObjects.emplace_back(deleted);

    for (CObject* object : AllObjects()) {
        object->children.Remove(index);
        if (object->parent == deleted) Object_SetParent(object, nullptr);
    }
    deleted->LetInstancesGo();
    deleted->events.Clear();
    ObjectEventLists_Build();
}

// --- instances of an object --------------------------------------------------------------------------------

ObjectWalk* ObjectWalk::innermost = nullptr;

void ObjectWalk::Leave(CInstance* instance) {
    for (ObjectWalk* walk = innermost; walk; walk = walk->outer)
        if (walk->next == instance) walk->next = ObjectInstanceList::Next(instance);
}

FamilyWalk* FamilyWalk::innermost = nullptr;

void FamilyWalk::Leave(CInstance* instance) {
    for (FamilyWalk* walk = innermost; walk; walk = walk->outer)
        if (walk->next && walk->next->item == instance) walk->Next();
}

// About one in 64, whatever pattern the turns of a family have.
static bool IsLandmark(const CInstance& instance) {
    return static_cast<uint64_t>(instance.turn) * 0x9E3779B97F4A7C15 >> 58 == 0;
}

InstanceFamily::Node* InstanceFamily::Add(CInstance* instance) {
    const auto isTooLate = [=](const Node* node) { return node && node->item->turn > instance->turn; };
    Node* before = Tail();
    if (isTooLate(before))
        if (const auto later = landmarks.upper_bound(instance->turn); later != landmarks.end())
            before = later->second->previous;
    while (isTooLate(before))
        before = before->previous;
    Node* node = InsertAfter(before, instance);
    if (IsLandmark(*instance)) landmarks.emplace(instance->turn, node);
    living.Join(node);
    return node;
}

void InstanceFamily::Unlink(Node* node) {
    living.Leave(node);
    if (IsLandmark(*node->item)) landmarks.erase(node->item->turn);
    SLinkedList::Unlink(node);
}

namespace {

// Of the object's own instances, the one that comes before a place in its family. Null when there is none.
CInstance* FindBefore(const ObjectInstanceList& siblings, const SLinkedList<CInstance*>::Node* place) {
    do
        place = place->previous;
    while (place && !siblings.Contains(place->item));
    return place ? place->item : nullptr;
}

} // namespace

void Object_AddInstance(CObject* object, CInstance* instance) {
    ObjectInstanceList& siblings = object->instances;
    if (siblings.Contains(instance)) return;
    Object_RemoveInstance(instance);
    for (; object; object = object->parent) {
        auto& list = object->instancesWithDescendants;
        instance->familyPlaces.push_back({&list, list.Add(instance)});
    }
    CInstance* before = siblings.Last();
    const bool isLast = !before || before->turn <= instance->turn;
    siblings.InsertAfter(isLast ? before : FindBefore(siblings, instance->familyPlaces.front().node),
                         instance);
}

void Object_ReturnInstances(std::vector<CInstance*> instances) {
    // In their order, each list is walked once for all of them.
    std::ranges::stable_sort(instances, {}, &CInstance::turn);
    for (CInstance* instance : instances)
        if (instance->object) Object_AddInstance(instance->object, instance);
}

void Object_RemoveInstance(CInstance* instance) {
    if (!instance->objectLink.list) return;
    ObjectWalk::Leave(instance);
    FamilyWalk::Leave(instance);
    ObjectInstanceList::Leave(instance);
    for (const FamilyPlace& place : instance->familyPlaces)
        static_cast<InstanceFamily*>(place.list)->Unlink(place.node);
    instance->familyPlaces.clear();
}

void Object_ClearAllInstanceLists() {
    for (CObject* object : AllObjects())
        for (CInstance* instance : object->instances)
            Object_RemoveInstance(instance);
}

void CObject::LetInstancesGo() {
    for (CInstance* instance : instances) {
        Object_RemoveInstance(instance);
        instance->object = nullptr;
    }
}

// Instances can outlive the objects when the game ends.
CObject::~CObject() {
    LetInstancesGo();
    while (auto* node = instancesWithDescendants.Head()) {
        std::erase_if(node->item->familyPlaces, [=](const FamilyPlace& place) { return place.node == node; });
        instancesWithDescendants.Unlink(node);
    }
}
