// What lists, maps and the other data structures of game code have in common. Game code knows each by a
// number of its kind. They hold values of every kind, which the collector sees through them, and can own
// other lists and maps. Maps are made and filled by any thread: whoever touches one holds DsMutex all the
// while. Everything else belongs to the main thread.
#pragma once

#include <cmath>
#include <cstdint>
#include <memory>
#include <vector>

#include "core/favouring_mutex.h"
#include "core/memory_manager.h"
#include "value/comparison.h"
#include "value/rvalue.h"

// The numbers that ds_exists takes.
enum DsKind : int32_t { DS_MAP = 1, DS_LIST = 2, DS_STACK = 3, DS_QUEUE = 4, DS_GRID = 5, DS_PRIORITY = 6 };

// Never destroyed, as threads may go on while the process ends. Whoever needs HttpMutex too takes that first.
extern FavouringMutex& DsMutex;

// How far two numbers may be apart and still count as equal.
extern double DsPrecision;
void DS_SetPrecision(double precision);
// As RValue_Compare answers.
inline int DS_Compare(const RValue& left, const RValue& right) {
    const double difference = left.real - right.real;
    if ((left.kind | right.kind) != VALUE_REAL || std::isnan(difference))
        return RValue_Compare(left, right, DsPrecision, false);
    return difference == 0 || std::abs(difference) <= DsPrecision ? 0 : difference < 0 ? -1 : 1;
}
inline bool DS_AreEqual(const RValue& left, const RValue& right) { return DS_Compare(left, right) == 0; }

constexpr char DS_MISSING[] = "Data structure with index does not exist.";

// --- structures within structures ---

// Set in a stored value's kind word, above the kind: the value is the number of a list or map that the
// structure owns. If both are set, it is a map's. The value's flags then hold the owned one's serial number,
// as its number is given to another one once it is destroyed.
enum DsMark : uint32_t { DS_OWNS_LIST = 0x40000000, DS_OWNS_MAP = 0x80000000 };

RValue DS_Marked(RValue value, DsMark mark); // owns what has the number now, or nothing
inline bool DS_IsMarked(const RValue& stored) { return stored.kind > VALUE_KIND_MASK; }

int DS_NumberOfOwned(const RValue& marked); // -1 when it names nothing

// A copy of a stored value, without its mark, which game code must not see. Undefined for null.
RValue DS_CopyOfAnyKind(const RValue* stored);
inline RValue DS_CopyOf(const RValue* stored) {
    return stored && stored->kind == VALUE_REAL ? RValue::Real(stored->real) : DS_CopyOfAnyKind(stored);
}
inline void DS_AnswerValue(RValue& result, const RValue* stored) {
    const RValue copy = DS_CopyOf(stored);
    RValue_Free(result);
    result = copy;
}

class DS_GCProxy;

class DsStructure : public EngineObject {
  public:
    DsStructure();
    virtual ~DsStructure();
    DsStructure(const DsStructure&) = delete;
    DsStructure& operator=(const DsStructure&) = delete;

    // Destroys the lists and maps that it owns, with all that they own, and lets go of every value.
    void Clear();

    const uint32_t serial; // no other structure ever has it, and none has 0

    // Collector: calls RValue_QueueMark for every value it holds.
    virtual void QueueMarks() const = 0;
    // Stands for the structure in the collector's eyes. Null until it has held something that needs that.
    WZObjectBase* Proxy() const { return proxy; }

  protected:
    using Owned = std::vector<std::unique_ptr<DsStructure>>;
    // Lets go of every value, after TakeOwned has taken what the value owns out of its table.
    virtual void Empty(Owned& owned) = 0;
    static void TakeOwned(const RValue& value, Owned& owned);

    // Every value comes in through one of these. The first is for places that hold nothing yet.
    void Store(RValue& place, const RValue& value) {
        if (value.kind == VALUE_REAL) {
            place = {{.real = value.real}, value.flags, VALUE_REAL};
        } else if (IsCollected(value)) {
            StoreCollected(place, value);
        } else {
            RValue_CopyConstruct(place, value);
        }
    }
    void Overwrite(RValue& place, const RValue& value) {
        if (place.kind == VALUE_REAL && value.kind == VALUE_REAL) {
            place.real = value.real;
        } else {
            OverwriteAnyKind(place, value);
        }
    }

  private:
    friend class DS_GCProxy;

    static bool IsCollected(const RValue& value) {
        uint32_t kind = RValue_GetKind(value);
        return kind == VALUE_ARRAY || kind == VALUE_OBJECT || kind == VALUE_ACCESSOR;
    }
    template<class Table> static void TakeFrom(Table& table, const RValue& marked, Owned& owned);
    // By value, so that callers can keep theirs in registers.
    void StoreCollected(RValue& place, RValue value);
    void OverwriteAnyKind(RValue& place, RValue value);
    void ReleaseProxy();

    WZObjectBase* proxy = nullptr;
    bool clearing = false; // what it owns may own it in turn
};

// --- all kinds ---
bool DS_Exists(int index, int kind);
void DS_FreeAll(); // when the game ends
