// Splits long work into transactions of moderate size. The data must be consistent after each step, and show how far
// the work has come.
//
//     TmSteps steps(HERE);
//     for (const Row& row : rows.scan(reads, rc)) { // in a transaction of its own
//         if (int rc = rows.remove(steps.txn(), row)) return rc; // undoes the changes since the last commit
//         if (steps.changed() && steps.end()) return ...;
//     }
//     return steps.end();
#pragma once

#include <algorithm>
#include <optional>

#include "db/tm.h"

class TmSteps
{
public:
    explicit TmSteps(SourceLine creator, std::uint32_t most = 64) : creator(creator), most(most) {}

    bool isOpen() const { return open && *open; }
    TmTxn& txn() // the open transaction, or a new one without locks
    {
        if (!isOpen()) {
            open.emplace(creator);
            left = most;
        }
        return *open;
    }
    [[nodiscard]] TmRc end() { return isOpen() ? open->end() : tmOk; }
    void abort() { open.reset(); }
    std::uint32_t room() const { return left; } // remaining changes for the open transaction
    std::uint32_t uncommitted() const { return isOpen() ? most - left : 0; } // changes that a failure would undo
    // Call it after each row or object. True: the transaction has enough changes, and the caller commits it.
    [[nodiscard]] bool changed(std::uint32_t count = 1)
    {
        left -= std::min(left, count);
        return left == 0;
    }

private:
    const SourceLine creator;
    const std::uint32_t most;
    std::optional<TmTxn> open{};
    std::uint32_t left = 0;
};
