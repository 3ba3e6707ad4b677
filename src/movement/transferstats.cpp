/*
 * Adds up the work of transactions and processes, and keeps the newest figures for each kind of
 * transfer and pool in one map under a mutex, where a later transfer replaces the earlier entry.
 */
#include "movement/transferstats.h"

#include <map>

#include "bitfile/bfcopy.h"
#include "platform/mutex.h"

static PkMutex mutex("figures of transfers");
static std::map<std::pair<Transfer, std::int32_t>, TransferStats> last GUARDED_BY(mutex);

// An aborted transaction raises only its counter. The braces fill the first seven members in order
// of declaration, so `transactions` stays 0 in the temporary and is not counted twice.
void TransferWork::note(const BfMoved& moved, bool hasCommitted)
{
    (hasCommitted ? transactions : aborted)++;
    if (hasCommitted)
        add({moved.bitfiles, moved.files, moved.bytes, moved.rebuilt, moved.rebuiltFiles, moved.bytesBefore,
             moved.bytesAfter});
}

void TransferWork::add(const TransferWork& other)
{
    bitfiles += other.bitfiles;
    files += other.files;
    bytes += other.bytes;
    rebuilt += other.rebuilt;
    rebuiltFiles += other.rebuiltFiles;
    bytesBefore += other.bytesBefore;
    bytesAfter += other.bytesAfter;
    transactions += other.transactions;
    aborted += other.aborted;
    processes += other.processes;
    workedNs += other.workedNs;
    waitedNs += other.waitedNs;
}

void bfNoteTransfer(Transfer what, std::int32_t pool, TransferStats stats)
{
    const Locked lock(mutex);
    last[{what, pool}] = std::move(stats);
}

bool bfGetTransferStats(Transfer what, std::int32_t pool, TransferStats& stats)
{
    const Locked lock(mutex);
    const auto found = last.find({what, pool});
    // Without bitfiles an entry counts as none, and `stats` stays unchanged.
    if (found == last.end() || !found->second.bitfiles) return false;
    stats = found->second;
    return true;
}
