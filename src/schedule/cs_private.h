// Shared by the files of the scheduler.
#pragma once

#include <functional>
#include <string_view>

#include "accounts/answer.h"
#include "db/tm.h"
#include "kernel/date.h"
#include "platform/clock.h"

// The scheduler's locks, held until the transaction ends. A change of a schedule locks it exclusively. Work with one
// client node's window locks the schedule shared, and the node.
[[nodiscard]] AdmAnswer csLock(TmTxnDesc* txn, LockType lock, std::string_view name,
                               LockMode mode = LockMode::exclusive, bool waits = true);

// Starts a thread of the scheduler; the halt waits for its end.
[[nodiscard]] bool csBeginThread(const char* name, std::function<void()> work);
// Sleeps until `next`, at most half a minute, or until plan or settings have changed since the last call. False: halt.
[[nodiscard]] bool csWaitUntil(Date next, std::uint64_t& lastChange);

// Slows down a thread that looks at the whole plan.
class CsPace
{
public:
    CsPace() : beganNs(clockMonotonicNs()) {}
    ~CsPace();
    CsPace(const CsPace&) = delete;
    CsPace& operator=(const CsPace&) = delete;

private:
    const std::uint64_t beganNs;
};
