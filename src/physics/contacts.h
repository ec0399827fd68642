// Who has touched whom during the steps of a frame. No game code may run while the library steps, so contacts
// are noted here, one entry for each pair of fixtures, and become collision events afterwards, the newest
// first. A fixture must be forgotten before it goes.
#pragma once

#include <box2d/box2d.h>

#include <array>
#include <cstdint>
#include <optional>
#include <vector>

class CInstance;
struct BoundFixture;

// The entries that one fixture stands in, linked through them.
struct ContactChain {
    int64_t frame = -1; // of an earlier one: there are none
    int32_t first = -1;
    int32_t length = 0;
};

struct ContactPoint {
    b2Vec2 place, normal; // metres, and a direction
};

class PhysicsContactStack : public b2ContactListener {
  public:
    void Begin(); // before the steps of a frame
    void PostSolve(b2Contact* contact, const b2ContactImpulse*) override;
    void PerformEvents();
    void ForgetFixture(BoundFixture& fixture);

    // Of the contact whose events are running, when the instance takes part in it.
    int32_t GetContactPointCount(const CInstance* instance) const;
    std::optional<ContactPoint> GetContactPoint(const CInstance* instance, int32_t index) const;

  private:
    static constexpr int MOST_MANIFOLDS = 8;

    struct Entry {
        int SideOf(const BoundFixture& fixture) const { return fixtures[0] == &fixture ? 0 : 1; }

        std::array<BoundFixture*, 2> fixtures; // null once forgotten
        std::array<int32_t, 2> next;           // in the chain of each
        int32_t manifoldCount = 0, pointCount = 0;
        int32_t firstPoint = -1, lastPoint = -1;
    };
    struct LinkedPoint : ContactPoint {
        int32_t next = -1; // of the same entry
    };

    ContactChain& ChainOf(BoundFixture& fixture) const;
    Entry& EntryOf(BoundFixture& first, BoundFixture& second);

    std::vector<Entry> entries;
    std::vector<LinkedPoint> points;
    int64_t frame = 0;
    const Entry* current = nullptr;
};
