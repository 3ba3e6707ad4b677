// The objects of a restore that are not sent as soon as they are found: those on sequential volumes, and what an
// interruption has left. Their rows stay until they are sent, volume by volume and in the order in which they lie
// there. Memory has only the runs: of each the rows follow one another, are of one volume, and are in this order.
#pragma once

#include <cstdint>
#include <map>
#include <vector>

#include "bitfile/bf.h" // the order of their volumes
#include "inventory/im.h"

// Tells people that a volume is to be put in place; of a FILE class only when they want to know it.
void IssueVolNeededMsg(tmTxnDesc* txn, std::uint32_t volume, std::int32_t session);

struct ImRestoreRun {
    std::uint32_t volume = 0, next = 0, last = 0; // sequence numbers
};

class ImRestoreReader // merges the runs of a volume, for one session
{
public:
    explicit ImRestoreReader(Date stamp) : stamp(stamp) {}
    // So many more rows; none: these were all. After a failure they are the caller's, too.
    [[nodiscard]] ImRc read(tmTxnDesc* txn, std::size_t most, std::vector<RestoreObject>& rows);

    void add(const ImRestoreRun& run) { runs.push_back(run); }
    std::vector<ImRestoreRun> left() const;

private:
    struct Open {
        ImRestoreRun run{};
        std::vector<RestoreObject> rows{}; // its next ones, from the end on
    };
    static bool isLater(const Open& a, const Open& b);
    [[nodiscard]] ImRc openRuns(tmTxnDesc* txn);

    const Date stamp;
    std::vector<ImRestoreRun> runs;
    std::vector<Open> open; // a heap
};

class ImRestoreList
{
public:
    explicit ImRestoreList(Date stamp) : stamp(stamp) {}

    // In transactions of its own, when nobody else knows the list. What an interruption leaves of it goes with the next
    // expiration.
    ImRc clear() const;

    // All of these are guarded by the restore's mutex. Rows get their numbers first, and are added when they are
    // stored.
    void number(std::vector<RestoreObject>& rows);
    void add(const RestoreObject& row);
    // Each volume has one reader at a time, which the session uses without the mutex, until it is at its end or
    // released. Null: there is nothing for it.
    ImRestoreReader* take(const void* session);
    void isAtEnd(const void* session) { readers.at(session).isReading = false; }
    void giveBack(const std::vector<RestoreObject>& rows);
    void release(const void* session);
    bool hasMore() const; // for whomever

private:
    struct Reader {
        explicit Reader(Date stamp) : reader(stamp) {}
        ImRestoreReader reader;
        std::uint32_t volume = 0;
        bool isReading = false;
    };
    bool isFree(const ImRestoreRun& run) const;

    Date stamp;
    RestoreObject last{}; // that was added
    std::uint32_t lastNumber = 0;
    std::vector<ImRestoreRun> runs;        // that nobody reads
    std::map<const void*, Reader> readers; // by session
};

struct ImRestoreFound {
    std::uint64_t id = 0;
    BfOrder order{};
};
// Adds their rows, in the order of their places.
void imListFound(Date stamp, std::vector<ImRestoreFound> found, std::vector<RestoreObject>& rows);
