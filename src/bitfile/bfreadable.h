// Finds out by reading whether an object has a good copy. Disk volumes are read from the disk, not from the system's
// cache.
#pragma once

#include <functional>
#include <memory>

#include "bitfile/bf.h"

class SsReader;
struct BfCandidate;
struct BfCopy;
using BfIsAsked = std::function<bool(const BfCopy& copy)>;

class BfReadTest
{
public:
    // With `isAsked`, only copies that it accepts are read, each from the object's beginning. Without it, the next copy
    // continues where the failed copy ended. `marks`: copies that turn out to be damaged are marked.
    BfReadTest(BfSession& session, TmTxnDesc* txn, BfIsAsked isAsked, bool marks = true);
    ~BfReadTest();
    BfReadTest(const BfReadTest&) = delete;
    BfReadTest& operator=(const BfReadTest&) = delete;

    // Reads the object; `good` gets the copy that was read last. bfNotFound, bfDamaged: no copy can be read.
    [[nodiscard]] BfRc find(std::uint64_t object, BfCandidate& good);
    [[nodiscard]] BfRc find(std::uint64_t object);

private:
    BfRc read(const BfCandidate& one, std::uint64_t& done); // continues at `done`

    BfSession& session;
    TmTxnDesc* const txn;
    const BfIsAsked isAsked;
    const bool marks;
    std::unique_ptr<SsReader> reader;
    std::pair<std::int32_t, std::uint64_t> open{}; // the pool and the bitfile that `reader` reads
};
