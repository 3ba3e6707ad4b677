// Finds out whether another copy of the data can be read. A damage mark applies to a whole aggregate, although often
// only one file is damaged. So before a copy is deleted, each object is read from the remaining copies, and from the
// disk itself, not from the system's cache.
#pragma once

#include <functional>
#include <memory>

#include "bitfile/bf.h"

class SsReader;
struct BfCandidate;
struct BfCopy;
using BfIsAsked = std::function<bool(const BfCopy& copy)>;

class BfReadTest // reads objects and discards the data; objects side by side are read only once
{
public:
    // Reads from copies accepted by `isAsked`, each by itself. Without `isAsked` an object is read as for clients: when
    // one copy fails, the next one continues. With `marks`, copies found to be damaged are marked.
    BfReadTest(BfSession& session, tmTxnDesc* txn, BfIsAsked isAsked, bool marks = true);
    ~BfReadTest();
    BfReadTest(const BfReadTest&) = delete;
    BfReadTest& operator=(const BfReadTest&) = delete;

    // Finds a copy from which the object can be read. bfNotFound, bfDamaged: there is none. Another answer: a copy
    // exists, but cannot be read now. Never waits for a lock.
    [[nodiscard]] BfRc find(std::uint64_t object, BfCandidate& good);
    [[nodiscard]] BfRc find(std::uint64_t object);

private:
    BfRc read(const BfCandidate& one, std::uint64_t& done); // continues at `done`

    BfSession& session;
    tmTxnDesc* const txn;
    const BfIsAsked isAsked;
    const bool marks;
    std::unique_ptr<SsReader> reader;
    std::pair<std::int32_t, std::uint64_t> open{}; // the pool and the bitfile that `reader` reads
};
