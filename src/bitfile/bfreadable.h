// Is there another copy that can be read? A mark of damage is the whole aggregate's, but what is damaged is a file's.
// So before anything goes for good, or is given up, each object is read from the copies that are left of it, and from
// the disk: the system's memory would repeat what was read wrong.
#pragma once

#include <functional>
#include <memory>

#include "bitfile/bf.h"

class SsReader;
struct BfCandidate;
struct BfCopy;
using BfIsAsked = std::function<bool(const BfCopy& copy)>;

class BfTrial // what it reads is dropped; objects that lie side by side are read once
{
public:
    // Reads from one of the copies that are asked. Without `isAsked` an object is read as clients get it: from any
    // copy, and where one fails, the next one goes on. Copies that prove to be damaged get their mark if `marks`.
    BfTrial(BfSession& session, tmTxnDesc* txn, BfIsAsked isAsked, bool marks = true);
    ~BfTrial();
    BfTrial(const BfTrial&) = delete;
    BfTrial& operator=(const BfTrial&) = delete;

    // bfOk: this copy gives it. bfNotFound, bfDamaged: none will. Anything else: one may, but not now. Nothing waits.
    [[nodiscard]] BfRc find(std::uint64_t object, BfCandidate& good);
    [[nodiscard]] BfRc find(std::uint64_t object);

private:
    BfRc read(const BfCandidate& one, std::uint64_t& done); // from there on

    BfSession& session;
    tmTxnDesc* const txn;
    const BfIsAsked isAsked;
    const bool marks;
    std::unique_ptr<SsReader> reader; // of this pool and bitfile
    std::pair<std::int32_t, std::uint64_t> open{};
};
