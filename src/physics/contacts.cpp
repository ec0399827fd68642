#include "physics/contacts.h"

#include "core/consoles.h"
#include "object/events.h"
#include "physics/physics_object.h"

void PhysicsContactStack::Begin() {
    entries.clear();
    points.clear();
    current = nullptr;
    ++frame;
}

ContactChain& PhysicsContactStack::ChainOf(BoundFixture& fixture) const {
    if (fixture.contacts.frame != frame) fixture.contacts = {.frame = frame};
    return fixture.contacts;
}

// The ground may touch thousands, but each of those touches few: the shorter chain is searched.
PhysicsContactStack::Entry& PhysicsContactStack::EntryOf(BoundFixture& first, BoundFixture& second) {
    ContactChain &firstChain = ChainOf(first), &secondChain = ChainOf(second);
    const BoundFixture& searched = firstChain.length <= secondChain.length ? first : second;
    const BoundFixture& partner = &searched == &first ? second : first;
    for (int32_t index = searched.contacts.first; index >= 0;) {
        Entry& entry = entries[index];
        const int side = entry.SideOf(searched);
        if (entry.fixtures[1 - side] == &partner) return entry;
        index = entry.next[side];
    }
    entries.push_back({{&first, &second}, {firstChain.first, secondChain.first}});
    for (ContactChain* chain : {&firstChain, &secondChain}) {
        chain->first = int32_t(entries.size()) - 1;
        ++chain->length;
    }
    return entries.back();
}

void PhysicsContactStack::PostSolve(b2Contact* contact, const b2ContactImpulse*) {
    Entry& entry =
        EntryOf(BoundFixture::Of(*contact->GetFixtureA()), BoundFixture::Of(*contact->GetFixtureB()));
    if (entry.manifoldCount == MOST_MANIFOLDS) {
        DebugConsole.Output("WARNING: Too many manifolds in collision\n");
        return;
    }
    ++entry.manifoldCount;
    b2WorldManifold manifold;
    contact->GetWorldManifold(&manifold);
    for (int i = 0; i < contact->GetManifold()->pointCount; ++i) {
        const auto index = int32_t(points.size());
        points.push_back({{manifold.points[i], manifold.normal}});
        (entry.pointCount++ == 0 ? entry.firstPoint : points[entry.lastPoint].next) = index;
        entry.lastPoint = index;
    }
}

void PhysicsContactStack::ForgetFixture(BoundFixture& fixture) {
    for (int32_t index = ChainOf(fixture).first; index >= 0;) {
        Entry& entry = entries[index];
        const int side = entry.SideOf(fixture);
        entry.fixtures[side] = nullptr;
        index = entry.next[side];
    }
}

void PhysicsContactStack::PerformEvents() {
    for (auto entry = entries.rbegin(); entry != entries.rend(); ++entry) {
        if (!entry->fixtures[0] || !entry->fixtures[1]) continue;
        CInstance &first = entry->fixtures[0]->instance, &second = entry->fixtures[1]->instance;
        if (first.Has(INSTANCE_DEAD) || second.Has(INSTANCE_DEAD)) continue;
        current = &*entry;
        // The body of a sleeper stays where others stand on it.
        if (!first.Has(INSTANCE_DEACTIVATED))
            Instance_PerformEvent(&first, &second, EVENT_COLLISION, second.object_index);
        if (!second.Has(INSTANCE_DEACTIVATED))
            Instance_PerformEvent(&second, &first, EVENT_COLLISION, first.object_index);
    }
    current = nullptr;
}

int32_t PhysicsContactStack::GetContactPointCount(const CInstance* instance) const {
    if (!current) return 0;
    for (const BoundFixture* fixture : current->fixtures)
        if (fixture && &fixture->instance == instance) return current->pointCount;
    return 0;
}

std::optional<ContactPoint> PhysicsContactStack::GetContactPoint(const CInstance* instance,
                                                                 int32_t index) const {
    if (index >= GetContactPointCount(instance)) return std::nullopt;
    int32_t point = current->firstPoint;
    for (; index > 0; --index)
        point = points[point].next;
    return points[point];
}
