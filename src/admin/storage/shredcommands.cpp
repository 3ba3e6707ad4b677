// SHRED DATA, QUERY SHREDSTATUS, and the table SHREDSTATUS.
#include "admin/admquery.h"
#include "admin/sqlcatalog.h"
#include "admin/sqltables.h"
#include "admin/storage/storagecommands.h"
#include "bitfile/bfshred.h"
#include "messages/admin.h"
#include "messages/output.h"
#include "movement/shredding.h"

namespace
{
// The state of shredding as one row, shared by QUERY SHREDSTATUS and the SQL table SHREDSTATUS.
// readView fills it, and the two users format it through the columns array and the SqlRecords
// below. Both members have initial values, so a view holds defined data even if the query for the
// status fails.
struct ShredView {
    bool isActive = false;
    BfShredStatus status{};
};
} // namespace

static BfRc readView(ShredView& view)
{
    TmTxn txn(HERE);
    // Set before the query, so the flag is valid even when the query returns an error.
    view.isActive = bfIsShredding();
    return bfQueryShredStatus(txn, view.status);
}

// Rounds to the nearest megabyte, but never turns a real amount into 0. 1572864 bytes (1.5 MB)
// give 2; 100000 bytes would round to 0 and are raised to 1; 0 bytes stay 0.
static std::uint32_t megabytes(std::uint64_t bytes)
{
    static constexpr std::uint64_t megabyte = 1 << 20;
    const auto rounded = static_cast<std::uint32_t>((bytes + megabyte / 2) / megabyte);
    return bytes && !rounded ? 1 : rounded;
}

// Sizes pass through megabytes() here and in the SQL table, so both show the same figures.
static constexpr AdmColumn<ShredView> columns[] = {
    {{HD_SHRED_ACTIVE, 17, alignLeft, 1295}, inAll, [](const ShredView& v) { return admYesNo(v.isActive); }},
    {{HD_SHRED_OBJECTS, 22, alignRight, 1296}, inAll, [](const ShredView& v) -> Cell { return v.status.files; }},
    {{HD_SHRED_OCCUPIED_MB, 19, alignRight, 1297},
     inLong,
     [](const ShredView& v) -> Cell { return megabytes(v.status.bytes); }},
    {{HD_SHRED_WRITES_MB, 23, alignRight, 1298},
     inLong,
     [](const ShredView& v) -> Cell { return megabytes(v.status.bytesToWrite); }},
};

static AdmRc queryStatus(AdmCmdDesc& cmd)
{
    AdmFormat format = AdmFormat::standard;
    ShredView view;
    if (const AdmRc rc = admOperands(cmd, 0, {}, {{"FORMAT", aFormat(format)}})) return rc;
    // A failed query is answered before the table is made, so no row of default values is shown.
    if (const BfRc rc = readView(view)) return admBitfileReply(cmd, rc);
    AdmTable<ShredView>(cmd, columns, format).put(view);
    return RC_OK;
}

static AdmRc shredData(AdmCmdDesc& cmd)
{
    // Keywords that are left out keep the defaults of ShredRequest.
    ShredRequest request;
    request.out = cmd.out;
    // IOERROR sets ignoresErrors: SHREDFAILURE makes it false and SHREDSUCCESS makes it true.
    if (const AdmRc rc = admOperands(
            cmd, 0, {},
            {{"DURATION", aNumber(request.minutes, 1, 9999)},
             {"WAIT", aYesNo(request.waits)},
             {"IOERROR", aWord<bool>(request.ignoresErrors, {{"SHREDFAILURE", 6, false}, {"SHREDSUCCESS", 6, true}})}}))
        return rc;
    // Checked before the process begins; once bfShredData has started the work, a refusal would
    // come too late.
    if (const AdmRc rc = admMayWait(cmd, request.waits)) return rc;
    ProcessNumber process = 0;
    const ProcRc rc = bfShredData(request, process);
    return admReplyProcess(cmd, rc, process);
}

static AdmRc showShredList(AdmCmdDesc& cmd)
{
    if (const AdmRc rc = admOperands(cmd, 0, {})) return rc;
    TbRc rc;
    unsigned count = 0;
    TmTxn txn(HERE);
    if (!txn) return admReply(cmd, admServerAway);
    for (const ShredEntry& entry : shredList.scan(txn, rc)) {
        // Counts both sorts of entry, pending volume deletions as well as files.
        count++;
        // A volume id other than 0 marks a volume waiting for deletion, for which the file fields
        // are not printed.
        if (entry.volume) {
            // The name starts as the id in brackets, such as (12), so there is something to print
            // if the table has no row for the volume.
            VolumeName volume{entry.volume, "(" + std::to_string(entry.volume) + ")"};
            (void)volumeNames.fetch(txn, volume);
            outPrintf(cmd.out, "Pending deletion of volume: %s~", volume.name.c_str());
            continue;
        }
        outPrintf(cmd.out,
                  "Entry Time: %u, SuperBfId: %llu, bfId: %llu~   poolId: %d, shredCount %u, length: %llu, action: %u~",
                  entry.seconds, static_cast<unsigned long long>(entry.id), static_cast<unsigned long long>(entry.file),
                  entry.pool, entry.times, static_cast<unsigned long long>(entry.length), entry.action);
    }
    // After a failed scan the error is the answer and the total is not printed, since it would
    // cover part of the list.
    if (rc) return admReply(cmd, admAnswerOfTable(rc));
    outPrintf(cmd.out, "%u entries found in the shred list.~", count);
    return RC_OK;
}

static const AdmCommands commands{
    {"SHRED DATA", shredData}, {"QUERY SHREDSTATUS", queryStatus}, {"SHOW SHREDLIST", showShredList}};

int sqlDeclareShredding(SqlDb& db)
{
    // Static, so the description outlives this call. Its row is not stored: the function inside
    // reads the state when it is called.
    static const SqlRecords<ShredView> status{
        "SHREDSTATUS",
        [] {
            // The result is ignored, so the table has exactly one row even when the query fails.
            ShredView view;
            (void)readView(view);
            return std::vector<ShredView>{view};
        },
        {{"SHREDDING_ACTIVE", [](const ShredView& v) { return v.isActive ? RESP_YES : RESP_NO; }},
         {"OBJECTS_WAITING", [](const ShredView& v) { return v.status.files; }},
         {"OCCUPIED_SPACE", [](const ShredView& v) { return megabytes(v.status.bytes); }},
         {"WRITES_TO_COMPLETE", [](const ShredView& v) { return megabytes(v.status.bytesToWrite); }}}};
    return sqlDeclareAll(db, status);
}
