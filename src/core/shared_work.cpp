#include "core/shared_work.h"

#include <algorithm>
#include <condition_variable>
#include <deque>
#include <exception>
#include <mutex>
#include <vector>

#include "core/kept_lines.h"
#include "core/threads.h"
#include "host/os/process.h"

namespace {

struct Piece {
    bool done = false;
    KeptLines lines;
    std::exception_ptr exception;
};

class WorkSharing {
  public:
    explicit WorkSharing(const SharedWork& shared) : shared(shared), pieces(shared.pieces) {}
    ~WorkSharing() {
        {
            const std::lock_guard held(lock);
            begun = pieces.size(); // whatever is left when `finish` has thrown
        }
        changed.notify_all();
        for (ThreadRecord& helper : helpers)
            Thread_Wait(helper);
    }

    void TakeHelpers() {
        const size_t useful = std::min(pieces.size(), shared.mostAtOnce);
        if (useful < 2) return;
        const size_t hands = std::min<size_t>(useful, Host_ProcessorCount());
        while (helpers.size() + 1 < hands)
            if (!Thread_Start(helpers.emplace_back(), Help, this, "Shared work", THREAD_NORMAL)) break;
    }

    void FinishAll() {
        std::exception_ptr first;
        for (size_t index = 0; index < pieces.size(); ++index) {
            Piece& piece = Await(index);
            Console_Print(piece.lines);
            if (!piece.exception)
                shared.finish(index);
            else if (!first)
                first = piece.exception;
            CountFinished();
        }
        if (first) std::rethrow_exception(first);
    }

  private:
    static int64_t Help(ThreadRecord* record) {
        auto& sharing = *static_cast<WorkSharing*>(record->userData);
        std::unique_lock held(sharing.lock);
        while (sharing.begun < sharing.pieces.size())
            if (!sharing.DoNext(held)) sharing.changed.wait(held);
        return 0;
    }

    Piece& Await(size_t index) {
        std::unique_lock held(lock);
        while (!pieces[index].done)
            if (!DoNext(held)) changed.wait(held);
        return pieces[index];
    }

    void CountFinished() {
        {
            const std::lock_guard held(lock);
            ++finished;
        }
        changed.notify_all();
    }

    // False while there is none that may begin.
    bool DoNext(std::unique_lock<std::mutex>& held) {
        if (begun == pieces.size() || begun - finished >= shared.mostAtOnce) return false;
        const size_t index = begun++;
        Piece& piece = pieces[index];
        // Nobody is before the first one, which can speak for itself, for whoever wonders where it hangs.
        KeptLines* lines = index == finished ? nullptr : &piece.lines;
        held.unlock();
        Console_Keep(lines);
        try {
            shared.work(index);
        } catch (...) {
            piece.exception = std::current_exception();
        }
        Console_Keep(nullptr);
        held.lock();
        piece.done = true;
        changed.notify_all();
        return true;
    }

    const SharedWork& shared;
    // Over what follows, but whoever works on a piece has all of it except `done` for himself.
    std::mutex lock;
    std::condition_variable changed;
    std::vector<Piece> pieces;
    size_t begun = 0, finished = 0;
    std::deque<ThreadRecord> helpers; // the calling thread's own
};

} // namespace

void Work_Share(const SharedWork& shared) {
    WorkSharing sharing(shared);
    sharing.TakeHelpers();
    sharing.FinishAll();
}
