// Checks when versions were deactivated.
#include "inventory/imbackdates.h"

#include "inventory/im_private.h"
#include "process/process.h"

using Versions = std::vector<BackupObject>;

// Whether this version was deactivated when a newer one was stored.
static bool hasSuccessor(const Versions& newestFirst, std::size_t which)
{
    // A version qualifies only if one sorted before it was inserted at exactly its end date.
    const Date date = newestFirst[which].end();
    return date >= newestFirst[which].inserted &&
           std::any_of(newestFirst.begin(), newestFirst.begin() + static_cast<std::ptrdiff_t>(which),
                       [&date](const BackupObject& newer) { return newer.inserted == date; });
}

// The versions with wrong deactivation dates, newest first, with the correct dates filled in.
static Versions findWrong(Versions versions)
{
    Versions wrong;
    std::sort(versions.begin(), versions.end(), [](const auto& a, const auto& b) { return imIsOlder(b, a); });
    // The newest version has no successor to compare with, so the loop starts behind it.
    for (std::size_t i = 1; i < versions.size(); i++) {
        BackupObject& row = versions[i];
        const BackupObject& newer = versions[i - 1];
        const Date date = row.end();
        // processInactiveVersions clears the dates of surplus versions from the oldest up, so
        // nothing behind this one is checked.
        if (date.isNone()) break;
        if (date.isForever() || hasSuccessor(versions, i)) continue; // forever: active, though not the newest by date
        const Date older = i + 1 < versions.size() ? versions[i + 1].end() : noDate;
        const bool isEarly = date < row.inserted || (date < older && !older.isForever());
        // Take versions inserted on days 1, 5 and 9. If the second ended on day 12, it is late and
        // gets day 9. Day 7 is accepted, as the file may have been deleted then.
        const bool isLate = date > newer.inserted || date > newer.end();
        if (!isEarly && !isLate) continue;
        row.deactivated = newer.inserted;
        wrong.push_back(row);
    }
    return wrong;
}

// Reads the versions again under an exclusive filespace lock, because those that checkFile judged
// were read without it. The corrections of one file are committed together.
static ImRc correctFile(const BackupObject& name)
{
    TmTxn txn(HERE);
    if (const ImRc rc = imLockFs(txn, name.node, name.fs, LockMode::exclusive)) return rc;
    Versions versions;
    if (const ImRc rc = imReadVersions(txn, name, {ImState::active, ImState::inactive}, versions)) return rc;
    for (const BackupObject& right : findWrong(versions)) {
        // resetDeactivationDate derives the old expiration entry from the row, so it needs the row
        // as stored, not the corrected copy.
        BackupObject row = *std::find_if(versions.begin(), versions.end(),
                                         [&right](const BackupObject& version) { return version.id == right.id; });
        if (const ImRc rc = resetDeactivationDate(txn, row, *right.deactivated)) return rc;
    }
    return imCommit(HERE, txn);
}

static bool isSameFile(const BackupObject& a, const BackupObject& b)
{
    const auto nameOf = [](const BackupObject& row) {
        return std::tie(row.fs, row.type, row.high, row.low, row.copyGroup);
    };
    return nameOf(a) == nameOf(b);
}

static ImRc checkFile(TmTxnDesc* txn, Versions& old, bool fixes, ImDateCounts& counts)
{
    if (old.empty()) return imOk;
    // A copy, because `old` grows and is then moved from.
    const BackupObject name = old.front();
    counts.versions += static_cast<std::uint32_t>(old.size());
    // Appends the active version, which findWrong needs as a successor. It is not included in
    // `counts.versions`.
    if (const ImRc rc = imReadVersions(txn, name, {ImState::active}, old)) return rc;
    const std::size_t wrong = findWrong(std::move(old)).size();
    old.clear();
    counts.wrong += static_cast<std::uint32_t>(wrong);
    return wrong && fixes ? correctFile(name) : imOk;
}

ImRc imCheckBackupDates(std::uint32_t node, bool fixes, ProcStatus& status, ImDateCounts& counts)
{
    TmTxn txn(HERE);
    TbRc rc;
    Versions old; // of one file
    for (const BackupObject& row : backupObjects.scan(txn, rc, node)) {
        if (status.isCancelled()) return imCancelled;
        if (row.state != ImState::inactive) continue;
        status.items++;
        // Relies on the scan returning the inactive versions of a file one after another.
        if (!old.empty() && !isSameFile(old.front(), row))
            if (const ImRc failed = checkFile(txn, old, fixes, counts)) return failed;
        old.push_back(row);
    }
    if (rc) return imTableRc(HERE, rc);
    // No other file follows the last one to trigger its check. Without inactive versions, `old` is
    // empty here.
    return checkFile(txn, old, fixes, counts);
}
