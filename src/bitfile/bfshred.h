// Shredding: what is deleted from a disk pool with a shred count stays on its volumes until somebody has overwritten it
// there. Only then its blocks are free. A list of the database tells what waits, so that it goes on after any end.
#pragma once

#include <atomic>

#include "bitfile/bf.h"
#include "bitfile/bftables.h"

struct ShredEntry {
    std::uint32_t seconds = 0;  // since 1970, when it was deleted; the key, up to the volume
    std::uint64_t file = 0;     // 0: the whole bitfile; else only parts of the aggregate are deleted
    std::uint64_t id = 0;       // of the bitfile; UINT64_MAX, as the file: a volume that is to go
    std::uint32_t strategy = 0; // always disks
    std::int32_t pool = 0;
    std::uint32_t volume = 0, offset = 0; // the offset is always 0
    std::uint64_t length = 0;             // of the deleted parts
    std::uint32_t times = 1;              // it is to be overwritten
    std::uint32_t action = 0;             // fixed: 2 for a whole bitfile
    std::uint32_t segments = 0;
};
extern const Table<ShredEntry> shredList;
struct PoolVolume;
class outStreamDesc;

struct BfShredding {                         // one pass over the list; others may read the figures meanwhile
    bool ignoresErrors = false;              // what no disk can overwrite any more becomes free all the same
    std::function<bool()> mustEnd = nullptr; // asked between two steps
    std::atomic<std::uint64_t> files{0}, bytes{0};
    std::atomic<std::uint64_t> skippedFiles{0}, skippedBytes{0}; // they wait for the next pass
    bool hadConflicts = false;                                   // somebody still worked on some of these
};
[[nodiscard]] BfRc bfShred(BfSession& session, BfShredding& pass); // bfCancelled: it was to end

struct BfShredStatus {
    std::uint32_t files = 0;
    std::uint64_t bytes = 0, bytesToWrite = 0;
};
[[nodiscard]] BfRc bfQueryShredStatus(tmTxnDesc* txn, BfShredStatus& status);
// Whether a disk volume has data of which only this is left to be done.
bool bfAwaitsShredding(tmTxnDesc* txn, std::uint32_t volume);

// Of a volume that has nothing else, which goes as soon as that is done. False: it has nothing to shred.
[[nodiscard]] bool bfLeaveToShredder(const PoolVolume& volume, outStreamDesc* out);

// Hears, on any thread, that a transaction has left something to shred.
void bfOnShreddable(void (*routine)());
