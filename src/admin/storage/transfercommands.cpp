// SHOW TRANSFERSTATS: times and amounts of a pool's latest migration, backup and reclamation.
#include "admin/storage/storagecommands.h"
#include "movement/poolrun.h"
#include "output/format.h"
#include "output/stream.h"

// Prints up to three reports on one named pool; the one on reclamation appears only for a
// sequential pool. The command handler looks the pool up in a transaction and hands it to one
// function per kind of transfer. That function fetches a TransferStats record of its own and
// passes it to the shared section printers, or prints a single line and returns when there is no
// record. The order of the sections matters, since the one on transactions closes the block.
static unsigned seconds(std::uint64_t ns) { return static_cast<unsigned>(ns / 1'000'000'000); }
// A count of 0 gives 0 instead of a division by zero, so a transfer that moved nothing prints 0.0.
// Otherwise 7 logical files in 2 physical ones give 3.5.
static double average(std::uint64_t sum, std::uint64_t count)
{
    return count ? static_cast<double>(sum) / static_cast<double>(count) : 0;
}
// With 3,072,000 bytes in 2 files the mean is 1,536,000 bytes, shown as 1500.0 KB.
static double averageKB(std::uint64_t bytes, std::uint64_t count) { return average(bytes, count) / 1024; }

static void showTime(OutStreamDesc* out, const TransferStats& stats)
{
    outPrintf(out, "   Start date/time: %s~", dateTimeStr(stats.started).c_str());
    outPrintf(out, "   Elapsed time: %u seconds~", stats.seconds);
    // The helper drops the fraction, so 1,999,999,999 ns appear as 1 second.
    outPrintf(out, "   Total wait time: %u seconds~", seconds(stats.waitedNs));
    // With no process recorded, the two lines on processes are left out.
    if (!stats.processes) return;
    outPrintf(out, "   Number of participating processes: %u~", stats.processes);
    outPrintf(out, "   Total duration of all processes: %u seconds~", seconds(stats.workedNs));
}

static void showFiles(OutStreamDesc* out, const TransferStats& stats)
{
    outPrintf(out, "   Total physical files: %s~", outFmtNumber64(stats.bitfiles).c_str());
    outPrintf(out, "   Total logical files: %s~", outFmtNumber64(stats.files).c_str());
    outPrintf(out, "   Total bytes: %s~", outFmtNumber64(stats.bytes).c_str());
    outPrintf(out, "   Average logical files per physical file: %1.1f~", average(stats.files, stats.bitfiles));
    outPrintf(out, "   Average physical file size: %1.1f KB~", averageKB(stats.bytes, stats.bitfiles));
}

static void showRebuilt(OutStreamDesc* out, const TransferStats& stats)
{
    // A transfer that rebuilt nothing gets no section at all, rather than four zeros.
    if (!stats.rebuilt) return;
    outPrintf(out, "   Reconstructed physical files: %s~", outFmtNumber64(stats.rebuilt).c_str());
    outPrintf(out, "   Reconstructed logical files: %s~", outFmtNumber64(stats.rebuiltFiles).c_str());
    outPrintf(out, "   Bytes for pre-reconstruction files: %s~", outFmtNumber64(stats.bytesBefore).c_str());
    outPrintf(out, "   Bytes for post-reconstruction files: %s~", outFmtNumber64(stats.bytesAfter).c_str());
}

static void showTransactions(OutStreamDesc* out, const TransferStats& stats)
{
    outPrintf(out, "   Number of transactions ended: %u~", stats.transactions);
    outPrintf(out, "   Number of transactions aborted: %u~~", stats.aborted);
}

static void showMigration(OutStreamDesc* out, const StoragePool& pool)
{
    TransferStats stats;
    const char* const name = pool.name.c_str();
    // Asked before the statistics are fetched: while a migration runs, the figures of the one
    // before are not shown.
    if (bfGetPoolActivity(pool.id).isMigrating)
        return outPrintf(out, "Migration currently in progress for pool %s.~~", name);
    if (!bfGetTransferStats(Transfer::migration, pool.id, stats))
        return outPrintf(out, "No migration information available for pool %s.~~", name);
    outPrintf(out, "Statistics for last migration from pool %s~", name);
    showTime(out, stats);
    showFiles(out, stats);
    showRebuilt(out, stats);
    showTransactions(out, stats);
}

static void showBackup(OutStreamDesc* out, const StoragePool& pool)
{
    TransferStats stats;
    const char* const name = pool.name.c_str();
    if (!bfGetTransferStats(Transfer::backup, pool.id, stats))
        return outPrintf(out, "No storage pool backup information available for %s.~~", name);
    outPrintf(out, "Statistics for last storage pool backup of %s~", name);
    // The meaning of partner depends on the kind of transfer: here it names a pool, for a
    // reclamation a volume.
    outPrintf(out, "   Target copy storage pool: %s~", stats.partner.c_str());
    showTime(out, stats);
    showFiles(out, stats);
    showTransactions(out, stats);
}

static void showReclamation(OutStreamDesc* out, const StoragePool& pool)
{
    TransferStats stats;
    const char* const name = pool.name.c_str();
    if (!bfGetTransferStats(Transfer::reclamation, pool.id, stats))
        return outPrintf(out, "No reclamation information available for pool %s.~~", name);
    outPrintf(out, "Statistics for last reclamation from pool %s~", name);
    outPrintf(out, "   Volume reclaimed: %s~", stats.partner.c_str());
    showTime(out, stats);
    showFiles(out, stats);
    showRebuilt(out, stats);
    showTransactions(out, stats);
}

static AdmRc showTransferStats(AdmCmdDesc& cmd)
{
    StoragePool pool;
    if (const AdmRc rc = admOperands(cmd, 1, {aName(pool.name, ssLongestName)})) return rc;
    TmTxn txn(HERE);
    if (const AdmRc rc = ssFindPool(cmd, txn, pool)) return rc;
    showMigration(cmd.out, pool);
    showBackup(cmd.out, pool);
    // Other pools do not even get the line that no reclamation information is available.
    if (pool.strategy == Strategy::sequential) showReclamation(cmd.out, pool);
    return RC_OK;
}

static const AdmCommands commands{{"SHOW TRANSFERSTATS", showTransferStats}};
