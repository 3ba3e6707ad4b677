// The objects of a restore that lie on sequential volumes. They are sent last, volume by volume and in the order in
// which they lie there, so that each volume is read once. Their rows stay until they are sent.
#pragma once

#include <cstdint>
#include <unordered_set>
#include <vector>

#include "bitfile/bf.h"
#include "inventory/im.h"

// Tells people that a volume is to be put in place; of a FILE class only when they want to know it.
void IssueVolNeededMsg(tmTxnDesc* txn, std::uint32_t volume, std::int32_t session);

class ImRestoreList
{
public:
    explicit ImRestoreList(Date stamp) : stamp(stamp) {}

    struct Found {
        std::uint64_t id = 0;
        BfOrder order{};
    };
    // While the objects are being searched. What is listed already is left out.
    void add(const std::vector<Found>& more);
    bool isEmpty() const { return found.empty(); }
    // In transactions of its own, after the search; when it fails, the next call goes on. The rows count as soon as the
    // caller records that they do.
    [[nodiscard]] ImRc store();
    [[nodiscard]] ImRc load(tmTxnDesc* txn);
    // Also in transactions of its own, when the restore is gone: nobody else knows the list then. What an interruption
    // leaves of it goes with the next expiration.
    ImRc clear() const;
    std::vector<std::uint32_t> volumesToRead() const;

    // All of these are guarded by the restore's mutex. A reader gets the next objects of a volume that nobody else
    // reads; false: there is none.
    struct Part {
        std::uint32_t volume = 0, first = 0, last = 0; // sequence numbers
    };
    bool take(const void* reader, std::uint32_t most, Part& part);
    void giveBack(const Part& part); // the last one that was taken of its volume
    void release(const void* reader);
    bool hasMore() const; // for whomever

    [[nodiscard]] ImRc read(tmTxnDesc* txn, const Part& part, std::vector<RestoreObject>& rows) const;

private:
    struct Volume {
        std::uint32_t id = 0, next = 0, last = 0;
        const void* reader = nullptr;
    };
    void note(std::uint32_t volume, std::uint32_t sequence);

    const Date stamp;
    std::vector<Found> found;
    std::size_t stored = 0;                   // of them
    std::unordered_set<std::uint64_t> listed; // before the search went on
    std::vector<Volume> volumes;
    std::uint32_t lastSequence = 0;
};
