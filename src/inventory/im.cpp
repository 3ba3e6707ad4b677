// The start of the inventory, the display of its state, and the range set by SET OBJECTRANGE.
#include "db/tbanswer.h"
#include "inventory/im_private.h"
#include "inventory/imexpire.h"
#include "inventory/imids.h"
#include "inventory/imrestore.h"
#include "inventory/imupgrade.h"
#include "kernel/optionchange.h"
#include "messages/command.h"
#include "output/format.h"
#include "output/outmsg.h"
#include "output/stream.h"
#include "session/assignid.h"

// Sets up and tears down the inventory's shared state and turns table and commit results into
// ImRc. imInit allocates IMV, loads the stored attributes and object range into it within one
// transaction, commits, and then hooks in the option callbacks and the source of object ids.
// imHalt ends expiration and frees IMV. The display and range functions copy what they need under
// IMV->mutex and format it after releasing the mutex.
std::unique_ptr<ImVars> IMV;

// ---- Answers -------------------------------------------------------------------------------------------------------

ImRc imTableRc(SourceLine place, TbRc rc)
{
    return tbAnswer<ImRc>({imNoMemory, imNoDbSpace, imNoLogSpace, imInternal}, place, rc);
}

ImRc imCommit(SourceLine place, TmTxn& txn)
{
    // Formatted before end(), since both failure messages below need the number of a transaction
    // that is over by then.
    const std::string name = tmFormatTsn(tmGetTsn(txn));
    const TmRc rc = txn.end();
    if (rc == tmOk) return imOk;
    if (rc == tmAborted) {
        outMsgf(ADM_TXN_ABORTED, place, name);
        return imAborted;
    }
    outMsgf(DIAG_TXN_INTERNAL_ERROR, place, name);
    return imInternal;
}

// Steps without an open transaction have nothing to commit and answer imOk, so imRemoveAll can
// finish with this call whether or not it deleted a row.
ImRc imCommit(SourceLine place, TmSteps& steps) { return steps.isOpen() ? imCommit(place, steps.txn()) : imOk; }
ImRc imStep(SourceLine place, TmSteps& steps, std::uint32_t changes)
{
    return steps.changed(changes) ? imCommit(place, steps) : imOk;
}

// ---- Start ---------------------------------------------------------------------------------------------------------

static void registerNames()
{
    // tables of older databases
    tbRegisterTableName("Group.Members", 2);
    tbRegisterTableName("Backup.Groups", 4);
    tbRegisterTableName("Import.Groups", 5);
}

static TbRc install(TmTxnDesc* txn)
{
    TbRc rc = imAttributes.insert(txn, {});
    if (!rc) rc = retentionVerified.insert(txn, {});
    return rc ? rc : longNamesInPieces.insert(txn, {});
}

static TbRc readAttributes(TmTxnDesc* txn)
{
    ImAttributes attributes;
    ObjectRange range;
    RetentionVerified verified;
    TbRc rc = imAttributes.fetch(txn, attributes);
    // A missing attributes row marks a database whose inventory has not been set up. install()
    // also inserts the retentionVerified row, so such a database starts as verified; one with
    // attributes but without that row does not.
    if (rc == tbNotFound) rc = install(txn);
    if (rc) return rc;
    const TbRc noRange = objectRanges.fetch(txn, range), notVerified = retentionVerified.fetch(txn, verified);
    // tbNotFound is a normal answer for both rows; other errors end the start before IMV is
    // changed.
    for (const TbRc missing : {noRange, notVerified})
        if (missing && missing != tbNotFound) return missing;
    const Locked lock(IMV->mutex);
    if (!noRange) IMV->range = range;
    IMV->retentionIsVerified = !notVerified;
    return tbOk;
}

// ---- Options that change while the server runs ---------------------------------------------------------------------

static int imSetExpInterval(std::int64_t hours)
{
    std::int64_t before;
    {
        const Locked lock(IMV->mutex);
        before = options.expirationIntervalHours.exchange(hours); // imStartExpiration() reads it
    }
    if (imStartExpiration() == 0) return 0;
    // A failure puts the previous interval back: a change from 24 to 12 that fails leaves 24 in
    // force.
    options.expirationIntervalHours = before;
    return -1;
}

static int imSetRestoreInterval(std::int64_t minutes)
{
    options.restoreIntervalMinutes = minutes; // imPurgeExpiredRestores() reads it
    imPurgeExpiredRestores();
    return 0;
}

// ---- The start itself ----------------------------------------------------------------------------------------------

int imInit(bool isUtility)
{
    IMV = std::make_unique<ImVars>(isUtility);
    registerNames();
    TmTxn txn(HERE);
    if (imTableRc(HERE, readAttributes(txn)) != imOk || imResetRestoreSessions(txn) != imOk) return -1;
    // The upgrade runs after the commit, and a utility skips it. The callbacks are registered
    // last, so a failed start registers none.
    if (imCommit(HERE, txn) != imOk || (!isUtility && imUpgrade() != imOk)) return -1;
    optOnChange(options.expirationIntervalHours, imSetExpInterval);
    optOnChange(options.restoreIntervalMinutes, imSetRestoreInterval);
    smSetIdSource(IdKind::object, [](std::uint64_t& id) -> int { return imAssignObjId(id); });
    return 0;
}

void imHalt()
{
    // Expiration must end before reset() destroys the mutex and condition that its thread uses.
    // The test allows a halt without a preceding start.
    if (IMV) imEndExpiration();
    IMV.reset();
}

// ---- SHOW IMVARS ---------------------------------------------------------------------------------------------------

static void showId(OutStreamDesc* out, const char* name, std::uint64_t id)
{
    // Shows the id as its upper and lower 32 bits in decimal: 4294967301, which is 2^32 + 5,
    // appears as 1 5.
    outPrintf(out, "%25s : %u %u~", name, static_cast<unsigned>(id >> 32), static_cast<unsigned>(id));
}

static void showFlag(OutStreamDesc* out, const char* name, bool flag)
{
    outPrintf(out, "%25s : %s~", name, flag ? "True" : "False");
}

void imShowGlobalVars(OutStreamDesc* out)
{
    struct State {
        std::uint64_t lastId, highId;
        bool expirationRuns, retentionIsVerified;
        ObjectRange range;
    };
    // One copy under one lock, so the ids, flags and range shown belong to the same moment.
    const State state = [] {
        const Locked lock(IMV->mutex);
        return State{IMV->lastId, IMV->highId, IMV->expirationRuns, IMV->retentionIsVerified, IMV->range};
    }();
    outPrintf(out, "Inventory Global Variables:~");
    showId(out, "Last Object Id", state.lastId);
    showId(out, "HWM Object Id", state.highId);
    showId(out, "HWM Compression Object Id", 0); // not supported
    outPrintf(out, "%25s : %d Hours~", "Expiration Interval", static_cast<int>(options.expirationIntervalHours));
    showFlag(out, "Expiration Running", state.expirationRuns);
    showFlag(out, "Compression State Known", false);
    outPrintf(out, "%25s : %s~", "SET OBJECTR Begin Time", dateTimeStr(state.range.begin).c_str());
    outPrintf(out, "%25s : %s~", "SET OBJECTR End Time", dateTimeStr(state.range.end).c_str());
    showId(out, "SET OBJECTR lower ObjId", state.range.low);
    showId(out, "SET OBJECTR upper ObjId", state.range.high);
    showFlag(out, "retInitGood", state.retentionIsVerified);
}

// ---- The object range ----------------------------------------------------------------------------------------------

ImRc imGetObjectRange(OutStreamDesc* out, ObjectRange& range)
{
    {
        const Locked lock(IMV->mutex);
        range = IMV->range;
    }
    // One missing bound makes the whole range count as unset, without a message. `range` has been
    // filled in even so, so callers must look at the answer first.
    if (range.begin.isNone() || range.end.isNone() || !range.low || !range.high) return imNotFound;
    if (range.end < range.begin) {
        outPrintf(out, "Invalid time range: Begin: %s End: %s~", dateTimeStr(range.begin).c_str(),
                  dateTimeStr(range.end).c_str());
        return imNotFound;
    }
    // Equal bounds pass: low 500 and high 500 is a range of one object, while low 900 and high 500
    // is reported and refused.
    if (range.high < range.low) {
        outPrintf(out, "Invalid object range: Begin: %s End: %s~", smFormatId(range.low).c_str(),
                  smFormatId(range.high).c_str());
        return imNotFound;
    }
    return imOk;
}
