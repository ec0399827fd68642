// What an object answers: its own events, those of its ancestors, and collisions with the descendants of the
// objects that its collision events name.
#include <algorithm>

#include "core/consoles.h"
#include "core/time/timing.h"
#include "object/events.h"
#include "object/objects.h"

const ObjectEvent* CObject::GetOwnEvent(int type, int subtype) const {
    const ObjectEvent* event = GetEvent(type, subtype);
    return event && event->owner == index ? event : nullptr;
}

void CObject::DefineEvent(int type, int subtype, std::unique_ptr<ObjectEvent> event) {
    events.Insert(ObjectEvent_Key(type, subtype), event.get());
    ownEvents.emplace_back(ObjectEvent_Key(type, subtype), std::move(event));
}

// --- parents -----------------------------------------------------------------------------------------------

bool CObject::HasAncestor(int32_t ancestor) const {
    for (const CObject* object = parent; object; object = object->parent)
        if (object->index == ancestor) return true;
    return false;
}

void CObject::SetParent(CObject* newParent) {
    parent = newParent;
    parentIndex = newParent ? newParent->index : -1;
}

void CObject::InheritEventsFrom(const CObject& ancestor) {
    for (const auto& entry : ancestor.events)
        if (!events.Find(entry.key)) events.Insert(entry.key, entry.value);
}

void CObject::ForgetDerivedEvents() {
    events.Clear();
    for (const auto& [key, event] : ownEvents)
        events.Insert(key, event.get());
    collisionResolved = false;
}

// --- collisions --------------------------------------------------------------------------------------------

namespace {

struct CollisionEvent {
    const ObjectEvent* event;
    const CObject* target;
};

// Those that name an existing object.
std::vector<CollisionEvent> GatherCollisionEvents(const CObject& object) {
    std::vector<CollisionEvent> found;
    for (const auto& entry : object.events) {
        if (entry.key >> 32 != EVENT_COLLISION) continue;
        if (const CObject* target = Object_Get(static_cast<int32_t>(entry.key)))
            found.push_back({entry.value, target});
    }
    return found;
}

} // namespace

// Down to those descendants for which the object has a collision event of its own, which serves theirs too.
void CObject::SpreadCollisionEvent(const ObjectEvent* event, const CObject& target) {
    std::vector<const CObject*> pending{&target};
    while (!pending.empty()) {
        const CObject* next = pending.back();
        pending.pop_back();
        for (const auto& child : next->children) {
            if (HasEvent(EVENT_COLLISION, child.key)) continue;
            events.Insert(ObjectEvent_Key(EVENT_COLLISION, child.key), event);
            pending.push_back(child.value);
        }
    }
}

void CObject::ResolveCollisionEvents() {
    if (collisionResolved) return;
    if (parent) parent->ResolveCollisionEvents();
    for (const CollisionEvent& collision : GatherCollisionEvents(*this))
        SpreadCollisionEvent(collision.event, *collision.target);
    for (const CollisionEvent& collision :
         parent ? GatherCollisionEvents(*parent) : std::vector<CollisionEvent>())
        if (!HasEvent(EVENT_COLLISION, collision.target->index))
            events.Insert(ObjectEvent_Key(EVENT_COLLISION, collision.target->index), collision.event);
    collisionResolved = true;
}

void CObject::MarkCollisionTracked() {
    std::vector<CObject*> pending{this};
    while (!pending.empty()) {
        CObject* object = pending.back();
        pending.pop_back();
        if (object->NeedsCollisionTree()) continue;
        object->collisionTracked = true;
        for (const auto& child : object->children)
            pending.push_back(child.value);
    }
}

void CObject::InheritCollisionTracking() {
    for (const CObject* ancestor = parent; ancestor && !collisionTracked; ancestor = ancestor->parent)
        collisionTracked = ancestor->NeedsCollisionTree();
}

// --- all objects, once they are loaded ---------------------------------------------------------------------

namespace {

// Each object after its ancestors. Data files can make an object its own ancestor: that one gets no parent.
std::vector<CObject*> OrderByDescent() {
    enum Mark : uint8_t { NEW, ON_THIS_LINE, DONE };
    std::vector<Mark> marks(ObjectCount, NEW);
    std::vector<CObject*> order, line;
    for (int32_t index = 0; index < ObjectCount; ++index) {
        CObject* object = Object_Get(index);
        for (; object && marks[object->index] == NEW; object = object->parent) {
            marks[object->index] = ON_THIS_LINE;
            line.push_back(object);
        }
        if (object && marks[object->index] == ON_THIS_LINE) {
            DebugConsole.Output("Object %s is its own ancestor: it gets no parent\n",
                                line.back()->name.c_str());
            line.back()->SetParent(nullptr);
        }
        for (; !line.empty(); line.pop_back()) {
            marks[line.back()->index] = DONE;
            order.push_back(line.back());
        }
    }
    return order;
}

// What they inherit, and what they have against the descendants of others.
void DeriveEvents(const std::vector<CObject*>& objects) {
    for (CObject* object : objects)
        object->ForgetDerivedEvents();
    for (CObject* object : objects) // whose ancestors have inherited already
        if (object->parent) object->InheritEventsFrom(*object->parent);
    for (CObject* object : objects)
        object->ResolveCollisionEvents();
}

} // namespace

void Object_SetParent(CObject* object, CObject* parent) {
    if (object->parent) object->parent->children.Remove(object->index);
    object->SetParent(parent);
    if (parent) parent->children.Insert(object->index, object);
    DeriveEvents(OrderByDescent());
}

void Object_LinkAll() {
    for (auto& entry : ObjectTable) {
        CObject* object = entry.value;
        if (object->parentIndex < FIRST_INSTANCE_ID) object->parent = Object_Get(object->parentIndex);
    }
    const std::vector<CObject*> objects = OrderByDescent();
    for (CObject* object : objects)
        if (object->parent) object->parent->children.Insert(object->index, object);

    const int64_t start = Timing_Time();
    DeriveEvents(objects);
    StartupConsole.Output("Collision Event time(microsecs)=%ld\n", static_cast<long>(Timing_Time() - start));
}
