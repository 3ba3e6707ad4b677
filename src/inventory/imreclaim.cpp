// The list of files that a faulty reclamation may have damaged. Names are only for display and selection.
#include "inventory/imreclaim.h"

#include "accounts/node.h"
#include "bitfile/bfreclaim.h" // files damaged by reclamation
#include "inventory/im_private.h"
#include "inventory/imdelete.h"
#include "inventory/imfs.h"
#include "inventory/imlongname.h"
#include "kernel/unicode.h"
#include "output/outmsg.h"
#include "process/process.h"

// ---- Entries -------------------------------------------------------------------------------------------------------

static std::string nameOr(const std::string& name, std::uint32_t id)
{
    return name.empty() ? "<Unresolved (" + std::to_string(id) + ")>" : name;
}

// Shortens a name, keeping its Unicode tag and complete characters.
static void cut(std::string& name, std::size_t longest)
{
    if (name.size() <= longest) return;
    const std::string tag(hasUnicodeTag(name) ? unicodeTag : "");
    std::size_t size = longest - tag.size();
    while (!tag.empty() && size && isInsideCharacter(name[size])) size--;
    name.resize(size);
    name += tag;
}

static DamagedReclamation suspectOf(TmTxnDesc* txn, const StoredObject& object)
{
    static constexpr std::size_t longestPath = 500; // keys are limited to 1900 bytes
    std::string fs;
    if (imGetFsName(txn, object.node, object.fs, fs) != imOk) fs.clear();
    DamagedReclamation suspect{0,
                               nameOr(admNodeNameForId(object.node), object.node),
                               nameOr(fs, object.fs),
                               object.copy,
                               object.high,
                               object.low,
                               object.type,
                               object.id};
    // If the long name cannot be read, the list shows its reference.
    (void)imFetchLongName(txn, object.node, object.fs, suspect.high, suspect.low);
    cut(suspect.fs, longestPath);
    cut(suspect.high, longestPath);
    return suspect;
}

ImRc imInsertReclaimSuspect(std::uint64_t id, bool isPossible, bool isMarked)
{
    TmTxn txn(HERE);
    StoredObject object;
    if (const ImRc rc = imGetObject(txn, id, object)) return rc;
    DamagedReclamation suspect = suspectOf(txn, object);
    suspect.isPossible = isPossible;
    suspect.isMarked = isMarked;
    const TbRc rc = damagedReclamations.insert(txn, suspect);
    if (rc == tbExists) return imOk;
    return rc ? imTableRc(HERE, rc) : imCommit(HERE, txn);
}

ImRc imClearReclaimSuspects(const std::function<bool()>& isCancelled)
{
    const TmTxn txn(HERE);
    TmSteps steps(HERE);
    TbRc rc;
    for (const DamagedReclamation& suspect : damagedReclamations.scan(txn, rc)) {
        if (isCancelled()) return imCancelled;
        if (const TbRc failed = damagedReclamations.remove(steps.txn(), suspect)) return imTableRc(HERE, failed);
        if (const ImRc failed = imStep(HERE, steps)) return failed;
    }
    return rc ? imTableRc(HERE, rc) : imCommit(HERE, steps);
}

ImRc imHasReclaimAnalysis(TmTxnDesc* txn, bool& has)
{
    TbRc rc;
    has = false;
    for ([[maybe_unused]] const DamagedReclamation& suspect : damagedReclamations.scan(txn, rc)) {
        has = true;
        return imOk;
    }
    if (rc) return imTableRc(HERE, rc);
    ReclaimAuditState state;
    const BfRc failed = bfReadReclaimAudit(txn, state);
    has = state.finished && (state.isNeeded.value_or(0) || state.isShortNeeded.value_or(0));
    return imRcOf(failed);
}

// ---- DELETE RECLAIM ------------------------------------------------------------------------------------------------

namespace
{
struct DeletionStatus : ProcStatus {
    std::string text() override
    {
        return isCancelled() ? "Cancel in progress." : std::to_string(items.load()) + " files deleted.";
    }
};
} // namespace

static ImRc matchesType(TmTxnDesc* txn, const DamagedReclamation& suspect, ImReclaimType type, bool& fits)
{
    const bool isBackup = suspect.copy == ImCopy::backup, isArchive = suspect.copy == ImCopy::archive;
    switch (type) {
    case ImReclaimType::all:
        fits = suspect.copy != ImCopy::spaceManaged;
        return imOk;
    case ImReclaimType::archive:
        fits = isArchive;
        return imOk;
    case ImReclaimType::backup:
        fits = isBackup;
        return imOk;
    case ImReclaimType::spaceManaged:
        fits = suspect.copy == ImCopy::spaceManaged;
        return imOk;
    default:
        break;
    }
    BackupObject backup;
    fits = isArchive && type == ImReclaimType::allActive;
    const ImRc rc = isBackup ? imGetBackupRow(txn, suspect.id, backup) : imNotFound;
    if (!rc) fits = (backup.state == ImState::active) == (type != ImReclaimType::inactiveBackup);
    return rc == imNotFound ? imOk : rc;
}

static ImRc isWanted(TmTxnDesc* txn, const DamagedReclamation& suspect, const ImReclaimDeletion& wanted, bool& is)
{
    is = (!wanted.isPossible || *wanted.isPossible == (suspect.isPossible != 0)) &&
         (!wanted.isMarked || *wanted.isMarked == (suspect.isMarked != 0)) && wanted.isNode(suspect.node) &&
         wanted.isFs(suspect.fs);
    return is ? matchesType(txn, suspect, wanted.type, is) : imOk;
}

static ImRc isStillLost(TmTxnDesc* txn, const DamagedReclamation& suspect, bool& is)
{
    is = true;
    if (!suspect.isMarked) return imOk;
    const BfRc rc = bfIsLogicalFileDamaged(txn, suspect.id, is);
    return rc == bfNotFound ? imOk : imRcOf(rc);
}

static ImRc removeSuspect(const DamagedReclamation& suspect, const ProcStatus& status, bool& isLost)
{
    TmSteps steps(HERE);
    std::uint32_t deleted = 0;
    if (const ImRc rc = isStillLost(steps.txn(), suspect, isLost)) return rc;
    const ImRc rc = isLost ? imDeleteWithDependents(steps, {.id = suspect.id, .process = &status}, deleted) : imOk;
    if (rc && rc != imNotFound) return rc;
    if (const TbRc failed = damagedReclamations.remove(steps.txn(), suspect); failed && failed != tbNotFound)
        return imTableRc(HERE, failed);
    return imCommit(HERE, steps);
}

static bool deleteSuspects(const ImReclaimDeletion& wanted, ProcStatus& status)
{
    const TmTxn txn(HERE);
    TbRc failed;
    ImRc rc = imOk;
    for (const DamagedReclamation& suspect : damagedReclamations.scan(txn, failed)) {
        bool is = false;
        if (status.isCancelled()) return false;
        rc = isWanted(txn, suspect, wanted, is);
        if (!rc && is) rc = removeSuspect(suspect, status, is);
        if (rc == imCancelled) return false;
        if (rc == imRetained) {
            rc = imOk;
            continue;
        }
        if (rc) break;
        status.items += is;
    }
    if (rc) outDiagf(HERE, "Error %d deleting object.~", rc);
    return !rc && imTableRc(HERE, failed) == imOk;
}

ProcRc imBeginReclaimDeletion(ImReclaimDeletion wanted, ProcessNumber& process)
{
    const auto status = std::make_shared<DeletionStatus>();
    status->countsItems = true;
    const auto work = [wanted = std::move(wanted)](ProcStatus& own) { return deleteSuspects(wanted, own); };
    return procBeginProcess("DELETE RECLAIM", status, work, &process);
}

// ---- CLEANUP RECLAIM -----------------------------------------------------------------------------------------------

namespace
{
struct CleanupStatus : ProcStatus {
    std::string text() override
    {
        return isCancelled() ? "Cancel in progress" : "Removing reclaim analysis entries from the database.";
    }
};
} // namespace

ProcRc imBeginReclaimCleanup(ProcessNumber& process)
{
    const auto work = [](ProcStatus& status) {
        if (bfSetReclaimSafe() != bfOk) return false;
        return imClearReclaimSuspects([&status] { return status.isCancelled(); }) == imOk;
    };
    return procBeginProcess("CLEANUP RECLAIM", std::make_shared<CleanupStatus>(), work, &process);
}
