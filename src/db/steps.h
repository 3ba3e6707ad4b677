// Work of any length in transactions of a moderate size: the recovery log stays small, and others get their turn in
// between. What a step leaves must be sound for them, and enough to take the work up again.
//
//     tmSteps steps(HERE);
//     for (const Row& row : rows.scan(reads, rc)) { // in a transaction of its own
//         if (!steps.txn()) return ...;
//         if (int rc = rows.remove(steps.txn(), row)) return rc; // takes back what has changed since the last commit
//         if (steps.changed() && steps.end()) return ...;
//     }
//     return steps.end();
#pragma once

#include <algorithm>
#include <optional>

#include "db/tm.h"

class tmSteps
{
public:
    explicit tmSteps(SourceLine creator, std::uint32_t most = 64) : creator(creator), most(most) {}

    bool isOpen() const { return open && *open; }
    tmTxn& txn() // the open one, else a new one, which has no locks yet; false: none can be begun
    {
        if (!isOpen()) {
            open.emplace(creator);
            left = most;
        }
        return *open;
    }
    [[nodiscard]] TmRc end() { return isOpen() ? open->end() : tmOk; }
    void abort() { open.reset(); }
    std::uint32_t room() const { return left; }                              // for changes, in the open transaction
    std::uint32_t uncommitted() const { return isOpen() ? most - left : 0; } // changes, which a failure takes back
    // After each row or object. True: these are enough for one transaction, which the caller commits.
    [[nodiscard]] bool changed(std::uint32_t count = 1)
    {
        left -= std::min(left, count);
        return left == 0;
    }

private:
    const SourceLine creator;
    const std::uint32_t most;
    std::optional<tmTxn> open{};
    std::uint32_t left = 0;
};
