// The list of objects that a restore sends later: those on sequential volumes, and those left by an interruption. The
// rows are in a table. Only runs are kept in memory: ranges of rows that follow each other on one volume.
#pragma once

#include <cstdint>
#include <map>
#include <vector>

#include "bitfile/bf.h" // the order of reading
#include "inventory/im.h"

void issueVolNeededMsg(TmTxnDesc* txn, std::uint32_t volume, std::int32_t session);

struct ImRestoreRun {
    std::uint32_t volume = 0, next = 0, last = 0; // `next`, `last`: sequence numbers of rows
};

class ImRestoreReader // merges the runs of one volume, for one session
{
public:
    explicit ImRestoreReader(Date stamp) : stamp(stamp) {}
    // Adds rows until there are `most` or all have been read. After a failure, the caller must give back the rows.
    [[nodiscard]] ImRc read(TmTxnDesc* txn, std::size_t most, std::vector<RestoreObject>& rows);

    void add(const ImRestoreRun& run) { runs.push_back(run); }
    std::vector<ImRestoreRun> left() const;

private:
    struct Open {
        ImRestoreRun run{};
        std::vector<RestoreObject> rows{}; // the next rows, in reverse order
    };
    static bool isLater(const Open& a, const Open& b);
    [[nodiscard]] ImRc openRuns(TmTxnDesc* txn);

    const Date stamp;
    std::vector<ImRestoreRun> runs;
    std::vector<Open> open; // a heap
};

class ImRestoreList
{
public:
    explicit ImRestoreList(Date stamp) : stamp(stamp) {}

    // Deletes all rows, in transactions of its own. No session may use them.
    ImRc clear() const;

    // The following functions require the restore's mutex. Rows must be numbered, then stored, and then added.
    void number(std::vector<RestoreObject>& rows);
    void add(const RestoreObject& row);
    // Returns the reader for a volume that no other session is reading, or null. The session uses it without the mutex,
    // until the end of the volume or release().
    ImRestoreReader* take(const void* session);
    void noteEnd(const void* session) { readers.at(session).isReading = false; }
    void giveBack(const std::vector<RestoreObject>& rows);
    void release(const void* session);
    bool hasMore() const; // whether any session has rows to read

private:
    struct Reader {
        explicit Reader(Date stamp) : reader(stamp) {}
        ImRestoreReader reader;
        std::uint32_t volume = 0;
        bool isReading = false;
    };
    bool isFree(const ImRestoreRun& run) const;

    Date stamp;
    RestoreObject last{};
    std::uint32_t lastNumber = 0;
    std::vector<ImRestoreRun> runs;        // not yet given to a reader
    std::map<const void*, Reader> readers; // by session
};

struct ImRestoreFound {
    std::uint64_t id = 0;
    BfOrder order{};
};
// Adds a row for each object, sorted by the places on the volumes.
void imListFound(Date stamp, std::vector<ImRestoreFound> found, std::vector<RestoreObject>& rows);
