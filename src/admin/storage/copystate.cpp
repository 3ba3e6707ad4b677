// QUERY STGPOOLNOCOPIED and RESET BACKUPOPTIMIZATION: a volume's files without a copy in any copy pool, and the stored
// positions from which backups of the pool continue on the volume.
#include "admin/storage/storagecommands.h"
#include "bitfile/bfbackup.h"
#include "bitfile/bfcopy.h"
#include "bitfile/bfquery.h"
#include "messages/admin.h"
#include "messages/output.h"
#include "output/stream.h"

static constexpr const char* line = "+-------------------------------------------+";

// Amounts below one megabyte (1048576) stay a plain byte count; larger ones are divided as a
// double so that the fraction survives. 1048575 is shown in bytes, while 1572864 becomes 1.50 with
// the megabyte unit.
static Cell size(std::uint64_t bytes)
{
    static constexpr std::uint64_t megabyte = 1 << 20;
    return bytes < megabyte ? Cell(bytes) : Cell::list({Cell(static_cast<double>(bytes) / megabyte, 2), RESP_MBYTES});
}

// Writes one row for each segment of the file. The caller owns the table and passes the same one
// for every file, so the headings come once, with the first file that has no copy. The table
// exists after this call even if the scan finds no segment.
static TbRc showSegments(TmTxnDesc* txn, const PoolVolume& volume, const BfContent& bitfile,
                         std::optional<OutputTable>& table, OutStreamDesc* out)
{
    static constexpr Column columns[] = {{"POOLID", 6, alignRight},  {"SRVID", 6, alignRight}, {"BFID", 12, alignRight},
                                         {"SEGNUM", 6, alignRight},  {"VOLID", 6, alignRight}, {"START", 6, alignRight},
                                         {"SEGSIZE", 12, alignRight}};
    const bool isDisk = volume.strategy == Strategy::disk;
    if (!table) table.emplace(out, columns);
    TbRc rc;
    // The scan stores its result in rc while the loop runs, so rc has its meaning only after the
    // loop.
    for (const BitfileSegment& one :
         (isDisk ? diskFileSegments : sequentialFileSegments).scan(txn, rc, volume.pool, bitfile.id))
        table->row(one.pool, 0U, one.id,
                   isDisk ? "" : std::to_string(one.number + 1) + "/" + std::to_string(bitfile.segments), one.volume,
                   one.start, size(one.size));
    return rc;
}

// The table is created with the first row, so a volume without stored positions gets no headings.
static AdmRc showOptimization(const AdmCmdDesc& cmd, TmTxnDesc* txn, std::uint32_t volume)
{
    static constexpr Column columns[] = {
        {"VOLID", 6, alignRight}, {"COPYPOOLID", 6, alignRight}, {"START", 6, alignRight}, {"OFFSET", 6, alignRight}};
    std::optional<OutputTable> table;
    TbRc rc;
    for (const BackupOptimization& row : backupOptimizations.scan(txn, rc, volume)) {
        if (!table) table.emplace(cmd.out, columns);
        table->row(row.volume, row.pool, row.start, row.offset);
    }
    return admReply(cmd, admAnswerOfTable(rc));
}

// Walks through the files of the volume, counts both kinds and shows the segments of those without
// a copy. The stored positions follow only if at least one such file was found.
static AdmRc queryNotCopied(AdmCmdDesc& cmd)
{
    std::string name;
    PoolVolume volume;
    if (const AdmRc rc = admOperands(cmd, 1, {aText(name, SIZE_MAX)})) return rc;
    TmTxn txn(HERE);
    if (const AdmRc rc = ssFindVolume(cmd, txn, name, volume)) return rc;
    outPrintf(cmd.out, "~%s~ AFSG for volume '%s' with COPIED=NO~%s~", line, name.c_str(), line);
    unsigned copied = 0, notCopied = 0;
    {
        // The table and the cursor over the contents end with this block, before the totals are
        // written below.
        std::optional<OutputTable> table;
        BfContents contents(txn, volume.id);
        BfContent bitfile;
        BfRc rc;
        // Any result other than zero ends the loop. bfNotFound is the regular end of the contents;
        // after the loop, every other value is reported as an error.
        while (!(rc = contents.next(bitfile))) {
            bool is = false;
            if (const BfRc failed = bfIsCopied(txn, bitfile.id, is)) return admBitfileReply(cmd, failed);
            (is ? copied : notCopied)++;
            if (is) continue;
            if (const TbRc failed = showSegments(txn, volume, bitfile, table, cmd.out))
                return admReply(cmd, admAnswerOfTable(failed));
            // showSegments has created the table by now, so it can be dereferenced. A cancelled
            // output ends the command as a success, without totals.
            if (table->isCancelled()) return RC_OK;
        }
        if (rc != bfNotFound) return admBitfileReply(cmd, rc);
    }
    // Reached both for a volume without files and for one whose files all have copies: 5 copied
    // and 0 not copied gives this message, no counts and no stored positions.
    if (!notCopied) {
        outPrintf(cmd.out, "No bitfiles not in copy storage pools found for volume %s.~", name.c_str());
        return RC_NOTFOUND;
    }
    outPrintf(cmd.out, "~%s~    COPIED COUNT: %u~ NOTCOPIED COUNT: %u~%s~", line, copied, notCopied, line);
    return showOptimization(cmd, txn, volume.id);
}

// ---- RESET BACKUPOPTIMIZATION --------------------------------------------------------------------------------------

static AdmRc checkVolume(const AdmCmdDesc& cmd, TmTxnDesc* txn, const PoolVolume& volume)
{
    // The demand on the volume's pool comes first, so its refusal takes precedence over messages
    // about the kind of volume.
    if (const AdmRc rc = admDemandStorage(cmd, ssPoolName(txn, volume.pool))) return rc;
    if (volume.strategy != Strategy::sequential) return admRefuse(cmd, RC_SYNTAX, ADM_INV_VOLUME_NAME, volume.name);
    if (poolTypeOf(volume.pool) == PoolType::primary) return RC_OK;
    return admRefuse(cmd, RC_SYNTAX, ADM_VOL_NOT_IN_PRIMARYPOOL, volume.name);
}

static AdmRc resetOptimization(AdmCmdDesc& cmd)
{
    std::string name;
    StoragePool copyPool;
    if (const AdmRc rc = admOperands(cmd, 1, {aText(name, SIZE_MAX)},
                                     {{"STGPOOL", aName(copyPool.name, ssLongestName), ADM_INV_STGPOOL_NAME}}))
        return rc;
    // The volume and the pool are looked up within the change that also does the reset, so the
    // checks and the reset work in one transaction. The names captured by reference were filled by
    // admOperands before.
    return admChange(cmd, [&](AdmChange& change) {
        PoolVolume volume;
        if (const AdmRc rc = ssFindVolume(cmd, change, name, volume)) return rc;
        if (const AdmRc rc = checkVolume(cmd, change, volume)) return rc;
        // Without STGPOOL these checks are skipped, and copyPool.id goes on with the value it was
        // constructed with.
        if (!copyPool.name.empty()) {
            if (const AdmRc rc = ssFindPool(cmd, change, copyPool)) return rc;
            if (poolTypeOf(copyPool.id) != PoolType::copy)
                return admRefuse(cmd, RC_SYNTAX, ADM_STGPOOL_NOT_VALID, copyPool.name, outGetMsgText(HD_COPY_POOLTYPE));
        }
        return admBitfileReply(cmd, bfResetBackupOptimization(change, volume.id, copyPool.id));
    });
}

static const AdmCommands commands{{"QUERY STGPOOLNOCOPIED", queryNotCopied},
                                  {"RESET BACKUPOPTIMIZATION", resetOptimization}};
