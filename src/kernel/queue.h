// Queues between threads. A terminated queue takes no new elements, but its remaining elements can still be taken.
#pragma once

#include <cstddef>
#include <deque>
#include <utility>

#include "platform/mutex.h"

enum QueueRc { QUE_OK = 0, QUE_FULL = 2, QUE_TERMINATED = 4 };

template <typename T> class queueDesc
{
public:
    static constexpr std::size_t unbounded = static_cast<std::size_t>(-1);
    explicit queueDesc(std::size_t capacity = unbounded) : capacity(capacity) {}

    // The element is moved only if the result is QUE_OK.
    template <typename U> [[nodiscard]] QueueRc enqueue(U&& element) // waits while the queue is full
    {
        const Locked lock(mutex);
        while (!terminated && elements.size() >= capacity) notFull.wait(mutex);
        return put(std::forward<U>(element));
    }
    template <typename U> [[nodiscard]] QueueRc tryEnqueue(U&& element) // returns QUE_FULL instead of waiting
    {
        const Locked lock(mutex);
        return put(std::forward<U>(element));
    }

    [[nodiscard]] QueueRc dequeue(T& element) // waits while the queue is empty
    {
        const Locked lock(mutex);
        while (!terminated && elements.empty()) notEmpty.wait(mutex);
        if (elements.empty()) return QUE_TERMINATED;
        element = std::move(elements.front());
        elements.pop_front();
        notFull.signal();
        return QUE_OK;
    }

    void terminate()
    {
        const Locked lock(mutex);
        terminated = true;
        notFull.broadcast();
        notEmpty.broadcast();
    }

    std::size_t count()
    {
        const Locked lock(mutex);
        return elements.size();
    }

private:
    template <typename U> QueueRc put(U&& element) REQUIRES(mutex)
    {
        if (terminated) return QUE_TERMINATED;
        if (elements.size() >= capacity) return QUE_FULL;
        elements.push_back(std::forward<U>(element));
        notEmpty.signal();
        return QUE_OK;
    }

    const std::size_t capacity;
    pkMutex mutex{"queue"};
    pkCondition notEmpty, notFull;
    std::deque<T> elements GUARDED_BY(mutex);
    bool terminated GUARDED_BY(mutex) = false;
};
