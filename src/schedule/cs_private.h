// What the files of the scheduler share.
#pragma once

#include <functional>
#include <string_view>

#include "command/admanswer.h"
#include "db/tm.h"
#include "kernel/date.h"
#include "platform/clock.h"

// Until the transaction ends. Whoever changes a schedule, or which nodes have it, takes the schedule exclusively;
// whoever works with the window of one node takes the schedule shared, and then the node. Domains are locked before
// both.
enum class CsLock : std::uint32_t { settings = 53000, node = 53002, schedule = 53003 };
[[nodiscard]] AdmAnswer csLock(tmTxnDesc* txn, CsLock lock, std::string_view name, LockMode mode = LockMode::exclusive,
                               bool waits = true);

// A thread of the scheduler, which the halt waits for. False: none can be had.
[[nodiscard]] bool csBeginThread(const char* name, std::function<void()> work);
// Rests until then, for half a minute at most, or until a plan or a setting has changed since the last rest. False: the
// server halts.
[[nodiscard]] bool csWaitUntil(Date next, std::uint64_t& lastChange);

// Plans change whenever a client tells something, and looking at all of them takes long when there are many. So whoever
// has looked rests ten times as long.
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
