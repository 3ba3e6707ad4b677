// A queue to one thread that processes items in order. Adding an item never waits, so it is allowed under any mutex.
#pragma once

#include <atomic>
#include <cstdint>
#include <deque>
#include <utility>

#include "platform/mutex.h"

template <typename Item> class HandOver
{
public:
    explicit HandOver(const char* name = "queue") : mutex(name, LockRank::console) {}
    void open()
    {
        const Locked lock(mutex);
        isOpen = true;
    }
    void close() // the remaining items can still be taken
    {
        const Locked lock(mutex);
        isOpen = false;
        changed.broadcast();
    }

    bool put(Item& item) // false: the queue is closed, and the caller keeps the item
    {
        const Locked lock(mutex);
        if (!isOpen) return false;
        items.push_back(std::move(item));
        length = items.size();
        changed.broadcast();
        return true;
    }

    // For the processing thread. False: the queue is closed and empty.
    bool take(Item& item)
    {
        const Locked lock(mutex);
        isBusy = false;
        changed.broadcast();
        while (isOpen && items.empty()) changed.wait(mutex);
        if (items.empty()) return false;
        item = std::move(items.front());
        items.pop_front();
        length = items.size();
        return isBusy = true;
    }

    std::size_t size() const { return length; }

    void waitForRoom(std::size_t mostItems)
    {
        const Locked lock(mutex);
        while (isOpen && items.size() >= mostItems) changed.wait(mutex);
    }
    bool waitUntilDone(std::uint64_t untilMonotonicNs) // false: items are left at that time
    {
        const Locked lock(mutex);
        while (isBusy || !items.empty())
            if (!changed.waitUntil(mutex, untilMonotonicNs)) return false;
        return true;
    }

private:
    PkMutex mutex;
    PkCondition changed;
    std::deque<Item> items GUARDED_BY(mutex);
    bool isOpen GUARDED_BY(mutex) = false;
    bool isBusy GUARDED_BY(mutex) = false; // the item taken last is being processed
    std::atomic<std::size_t> length{0};
};
