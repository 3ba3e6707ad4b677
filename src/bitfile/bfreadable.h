// Is there another copy that can be read? A mark of damage is the whole aggregate's, but what is damaged is a file's.
// So before anything goes for good, or is given up, each object is read from the copies that are left of it.
#pragma once

#include <functional>
#include <memory>

#include "bitfile/bf.h"

class SsReader;
struct BfCandidate;
struct BfCopy;
using BfIsAsked = std::function<bool(const BfCopy& copy)>;
BfIsAsked bfOthersThan(std::int32_t pool, std::uint64_t bitfile);

class BfTrial // what it reads is dropped; objects that lie side by side are read once
{
public:
    BfTrial(BfSession& session, tmTxnDesc* txn, BfIsAsked isAsked);
    ~BfTrial();
    BfTrial(const BfTrial&) = delete;
    BfTrial& operator=(const BfTrial&) = delete;

    // bfOk: this copy gives it. bfNotFound, bfDamaged: none will. Anything else: one may, but not now. Nothing waits.
    // Joining, any copy is asked, and each goes on where the one before it has failed: as clients get the object.
    [[nodiscard]] BfRc find(std::uint64_t object, BfCandidate& good, bool joins = false);
    [[nodiscard]] BfRc find(std::uint64_t object, bool joins = false);

private:
    BfRc read(const BfCandidate& one, std::uint64_t& done); // from there on

    BfSession& session;
    tmTxnDesc* const txn;
    const BfIsAsked isAsked;
    std::unique_ptr<SsReader> reader; // of this pool and bitfile
    std::pair<std::int32_t, std::uint64_t> open{};
};
