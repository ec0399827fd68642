// One key can occur many times in what plays, once for each way down to it through nested sequences, and each
// occurrence has an emitter or an instance of its own. A path names one: the sequence, track, keyframe and
// key on the way, level by level. Whoever walks tracks keeps the path to where it is.
#pragma once

#include <functional>
#include <unordered_map>

#include "sequence/sequences.h"

using TrackPath = std::vector<CSequenceBaseClass*>;

// Where evaluation or drawing stands.
inline TrackPath SequenceEvalStack;

// Lengthens a path for a scope.
class PathStep {
  public:
    PathStep(TrackPath& path, std::initializer_list<CSequenceBaseClass*> objects)
        : path(path), before(path.size()) {
        for (CSequenceBaseClass* object : objects)
            path.push_back(object);
    }
    ~PathStep() { path.resize(before); }
    PathStep(const PathStep&) = delete;
    PathStep& operator=(const PathStep&) = delete;

  private:
    TrackPath& path;
    const size_t before;
};
[[nodiscard]] inline PathStep SequenceEvalStack_Push(std::initializer_list<CSequenceBaseClass*> objects) {
    return {SequenceEvalStack, objects};
}

// Game code can nest tracks without end; what lies deeper is neither played nor drawn.
inline bool TrackPath_IsFull(const TrackPath& path) { return path.size() > 400; }
// The sequence that a key plays. Null when there is none, or when it would play within itself.
CSequence* TrackPath_FindNested(const TrackPath& path, const CSequenceTrackKey& key);

// Every occurrence of a key of the type, whether its track is enabled or not. The key is the path's last.
using OccurrenceVisitor = std::function<void(const TrackPath& path)>;
void Sequence_ForEachOccurrence(CSequence& sequence, SequenceTrackType type, const OccurrenceVisitor& visit);
std::vector<int32_t> Sequence_CollectObjectIndices(CSequence& sequence); // each once

struct TrackPathHash {
    size_t operator()(const TrackPath& path) const;
};

// Values stay in the order of their arrival, so that nothing a game sees depends on addresses.
template<class Value> class TrackPathMap {
  public:
    // Good until the next insert.
    Value* Find(const TrackPath& path) {
        const auto found = places.find(path);
        return found == places.end() ? nullptr : &values[found->second];
    }
    // What a path names is kept alive, or a newcomer at the same address would pass for it.
    void Insert(CSequenceBaseClass& owner, const TrackPath& path, const Value& value) {
        const auto [entry, isNew] = places.try_emplace(path, values.size());
        if (isNew) values.emplace_back();
        values[entry->second] = value;
        for (CSequenceBaseClass* object : path)
            owner.Hold(object);
    }
    void QueueMarks() const {
        for (const auto& entry : places)
            for (CSequenceBaseClass* object : entry.first)
                GC_QueueMark(object);
    }

    std::vector<Value> values;

  private:
    std::unordered_map<TrackPath, size_t, TrackPathHash> places;
};
