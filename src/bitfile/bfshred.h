// Shredding: data deleted from a disk pool with a shred count keeps its space until it has been overwritten.
#pragma once

#include <atomic>

#include "bitfile/bf.h"
#include "bitfile/bftables.h"

struct ShredEntry {             // the fields up to `volume` are the key
    std::uint32_t seconds = 0;  // time of the deletion, since 1970
    std::uint64_t file = 0;     // 0: a deleted bitfile; same as `id`: deleted files of an aggregate
    std::uint64_t id = 0;       // the bitfile; UINT64_MAX, also in `file`: a volume that must be deleted
    std::uint32_t strategy = 0; // always disk
    std::int32_t pool = 0;
    std::uint32_t volume = 0, offset = 0;
    std::uint64_t length = 0; // of the deleted files
    std::uint32_t times = 1;  // how often the data is overwritten
    std::uint32_t action = 0; // fixed: 2 for a whole bitfile
    std::uint32_t segments = 0;
};
extern const Table<ShredEntry> shredList;
struct PoolVolume;
class OutStreamDesc;

struct BfShredding {            // one pass over the list; other threads may read its figures
    bool ignoresErrors = false; // frees data also after write errors, and on destroyed volumes
    std::function<bool()> mustEnd = nullptr;
    std::atomic<std::uint64_t> files{0}, bytes{0};
    std::atomic<std::uint64_t> skippedFiles{0}, skippedBytes{0}; // left for the next pass
    bool hadConflicts = false;                                   // other transactions were changing some of the data
};
[[nodiscard]] BfRc bfShred(BfSession& session, BfShredding& pass); // bfCancelled: mustEnd answered true

struct BfShredStatus {
    std::uint32_t files = 0;
    std::uint64_t bytes = 0, bytesToWrite = 0;
};
[[nodiscard]] BfRc bfQueryShredStatus(TmTxnDesc* txn, BfShredStatus& status);
bool bfAwaitsShredding(TmTxnDesc* txn, std::uint32_t volume);

// Lets the shredder delete the volume when its data is shredded. False: there is no data to shred, or an error
// occurred.
[[nodiscard]] bool bfLeaveToShredder(const PoolVolume& volume, OutStreamDesc* out);

// Sets the routine that is called, on any thread, when a committed transaction has left data to shred.
void bfOnShreddable(void (*routine)());
