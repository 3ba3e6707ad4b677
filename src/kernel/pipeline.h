// Hands pieces of work to other threads while the caller prepares the next ones. The caller gets the pieces back in the
// order in which they were given, and can use them again:
//
//     Pipeline<Batch> line("Reader", 4, 8, [](Batch& batch) { ... }); // 4 threads, 8 pieces
//     Batch& batch = line.next();                                     // a new piece, or a finished one
//     ... fill it ...
//     line.give();                                                    // hands over that piece
//     while (Batch* batch = line.left()) ...                          // at the end
//
// Exceptions of the work are thrown by next() and left().
#pragma once

#include <exception>
#include <functional>
#include <utility>
#include <vector>

#include "kernel/pkthread.h"
#include "platform/mutex.h"

template <typename Piece> class Pipeline
{
public:
    // Without threads, give() does the work on the calling thread.
    Pipeline(const char* name, int threadCount, std::size_t pieceCount, std::function<void(Piece&)> work)
        : work(std::move(work)), slots(pieceCount)
    {
        const auto run = [this, context = pkGetThreadContext()] {
            pkSetThreadSession(context.session);
            pkSetThreadProcess(context.process);
            serve();
            return 0;
        };
        for (int i = 0; i < threadCount; i++)
            if (ThreadIndex thread; pkCreateThread(name, run, &thread) == 0) threads.push_back(thread);
    }
    ~Pipeline() // waits until all given pieces are done
    {
        {
            const Locked lock(mutex);
            ends = true;
            wanted.broadcast();
        }
        for (const ThreadIndex thread : threads) pkJoinThread(thread);
    }
    Pipeline(const Pipeline&) = delete;
    Pipeline& operator=(const Pipeline&) = delete;

    Piece& next() // a new piece; if there is none left, waits for the piece that was given first
    {
        const Locked lock(mutex);
        if (given - seen == slots.size()) seen++;
        return await(given);
    }
    Piece* left() // waits for the next piece that next() has not returned; null: there is none
    {
        const Locked lock(mutex);
        return seen == given ? nullptr : &await(seen++);
    }
    void give()
    {
        const Locked lock(mutex);
        slots[given++ % slots.size()].isUnderway = true;
        if (threads.empty())
            doNext();
        else
            wanted.signal();
    }

private:
    struct Slot {
        Piece piece;
        bool isUnderway = false; // isUnderway and thrown are guarded by the mutex
        std::exception_ptr thrown;
    };

    Piece& await(std::size_t number) REQUIRES(mutex)
    {
        Slot& slot = slots[number % slots.size()];
        while (slot.isUnderway) done.wait(mutex);
        if (slot.thrown) std::rethrow_exception(std::exchange(slot.thrown, nullptr));
        return slot.piece;
    }
    void doNext() REQUIRES(mutex)
    {
        Slot& slot = slots[begun++ % slots.size()];
        std::exception_ptr thrown;
        {
            const Unlocked unlocked(mutex);
            try {
                work(slot.piece);
            } catch (...) {
                thrown = std::current_exception();
            }
        }
        slot.thrown = thrown;
        slot.isUnderway = false;
        done.signal();
    }
    void serve()
    {
        const Locked lock(mutex);
        for (;;) {
            if (begun < given)
                doNext();
            else if (ends)
                return;
            else
                wanted.wait(mutex);
        }
    }

    const std::function<void(Piece&)> work;
    std::vector<Slot> slots; // a piece belongs to the caller, or to the thread that works on it
    std::vector<ThreadIndex> threads;
    PkMutex mutex{"line of work"};
    PkCondition wanted, done;
    std::size_t given GUARDED_BY(mutex) = 0, begun GUARDED_BY(mutex) = 0, seen GUARDED_BY(mutex) = 0;
    bool ends GUARDED_BY(mutex) = false;
};
