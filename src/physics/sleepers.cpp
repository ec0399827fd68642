#include "physics/sleepers.h"

#include <utility>

#include "physics/physics_object.h"

namespace {

void WakeIfTouched(b2Fixture& sleeper, const b2Fixture& by) {
    b2Body& body = *sleeper.GetBody();
    if (body.GetType() != b2_dynamicBody || body.IsAwake() || sleeper.IsSensor() || by.IsSensor()) return;
    if (b2TestOverlap(sleeper.GetShape(), 0, by.GetShape(), 0, body.GetTransform(),
                      by.GetBody()->GetTransform()))
        body.SetAwake(true);
}

template<class Choose> void WakeTouched(const b2Body& body, Choose isMeant) {
    for (const b2ContactEdge* edge = body.GetContactList(); edge; edge = edge->next) {
        b2Fixture *own = edge->contact->GetFixtureA(), *other = edge->contact->GetFixtureB();
        if (own->GetBody() == edge->other) std::swap(own, other);
        if (isMeant(*own)) WakeIfTouched(*other, *own);
    }
}

// A body may begin asleep, to hang where it is until something hits it. What is built around it in the same
// moment does not.
void WakeIfFound(b2Fixture& sleeper, b2Fixture& by) {
    b2Body& body = *by.GetBody();
    if (body.GetType() == b2_staticBody && CPhysicsObject::Of(body).isNew &&
        !CPhysicsObject::Of(*sleeper.GetBody()).isNew)
        WakeIfTouched(sleeper, by);
}

} // namespace

void Sleepers_WakeAround(const b2Body& body) {
    for (const b2JointEdge* edge = body.GetJointList(); edge; edge = edge->next)
        edge->other->SetAwake(true);
    WakeTouched(body, [](b2Fixture&) { return true; });
}

void Sleepers_WakeAround(const b2Body& body, const BoundFixture& fixture) {
    WakeTouched(body, [&](b2Fixture& part) { return &BoundFixture::Of(part) == &fixture; });
}

void Sleepers_WakeOfPair(b2Fixture& first, b2Fixture& second) {
    WakeIfFound(first, second);
    WakeIfFound(second, first);
}
