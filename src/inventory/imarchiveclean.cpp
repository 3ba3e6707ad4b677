// The archives are read in pieces, each with what it changes in a transaction of its own: in between others get at
// them. All rows of one directory are in the same piece.
#include "inventory/imarchiveclean.h"

#include <algorithm>
#include <array>

#include "inventory/im_private.h"
#include "inventory/imconversion.h"
#include "inventory/imdelete.h"
#include "inventory/imdescription.h"
#include "inventory/imfs.h"
#include "inventory/imlongquery.h"
#include "inventory/imretention.h"
#include "kernel/process.h"
#include "kernel/unicode.h"
#include "messages/inventory.h"
#include "output/displayname.h"
#include "output/outmsg.h"

// ---- Is a directory needed? ----------------------------------------------------------------------------------------

// With what the high-level names of all files below it begin.
static std::string pathOf(const StoredNames& directory)
{
    std::string path(withoutUnicodeTag(directory.high));
    const std::string_view low = withoutUnicodeTag(directory.low);
    if (!low.starts_with('\0')) path += low;
    if (path.size() > 1) path += path[0];
    return path;
}

template <typename Bounds>
static ImRc findUser(tmTxnDesc* txn, const ArchiveObject& directory, bool anyDescription, const Bounds& from,
                     const Bounds& to, bool& found)
{
    int rc;
    for (const ArchiveObject& file : archiveObjects.scanBetween(txn, rc, {from, to}))
        if (!imIsArchiveDateNone(file) && file.owner == directory.owner &&
            (anyDescription || file.description == directory.description)) {
            found = true;
            return imOk;
        }
    return imTableRc(HERE, rc, DIAG_TB_FETCH, archiveObjects);
}

static ImRc findLongUser(tmTxnDesc* txn, const ArchiveObject& directory, bool anyDescription, const std::string& path,
                         bool& found)
{
    tbScan parts;
    if (const int rc = parts.open(txn, nameParts.name)) return imTableRc(HERE, rc, DIAG_TB_OPEN, nameParts);
    ImNameQuery names(*parts.get(), directory.node, directory.fs, false);
    names.from(path);
    ImRc rc;
    while (!found && !(rc = names.next())) {
        if (!names.high().starts_with(path)) return imOk;
        std::string high, low;
        imMakeReference(names.id(), high, low);
        const std::array<tbColValue, 5> key{directory.node, directory.fs, tbfield::get(ImObject::file), high, low};
        if (const ImRc failed = findUser(txn, directory, anyDescription, key, key, found)) return failed;
    }
    return found || rc == imEnd ? imOk : rc;
}

ImRc imIsArchDirReferenced(tmTxnDesc* txn, const ArchiveObject& directory, bool anyDescription, bool& is)
{
    is = false;
    StoredNames names{directory.high, directory.low};
    if (const ImRc rc = ImFetchLongName(txn, directory.node, directory.fs, names.high, names.low)) return rc;
    const std::string path = pathOf(names);
    if (path.size() <= imLongestHighName) {
        const std::string last = path + std::string(imLongestHighName - path.size(), '\xFF');
        const tbColValue type = tbfield::get(ImObject::file);
        const std::array<tbColValue, 4> from{directory.node, directory.fs, type, path},
            to{directory.node, directory.fs, type, last};
        const ImRc rc = findUser(txn, directory, anyDescription, from, to, is);
        if (rc || is) return rc;
    }
    return findLongUser(txn, directory, anyDescription, path, is);
}

// ---- The work ------------------------------------------------------------------------------------------------------

namespace
{
struct Counts {
    std::uint32_t filespaces = 0, directories = 0, unique = 0, deleted = 0, unreferenced = 0, files = 0;
};

class Cleanup
{
public:
    Cleanup(const ImCleanupWork& work, procStatus& status) : work(work), status(status) {}
    ImRc run();

    Counts counts;

private:
    using Rows = std::vector<ArchiveObject>;
    ImRc doPiece();
    ImRc read(tmTxnDesc* txn, Rows& rows);
    ImRc visit(tmTxnDesc* txn, const Rows& rows);
    ImRc visitDirectory(tmTxnDesc* txn, const Rows& same);
    ImRc visitFile(tmTxnDesc* txn, const ArchiveObject& file);
    ImRc remove(tmTxnDesc* txn, const ArchiveObject& directory);
    ImRc resetDescription(tmTxnDesc* txn, const ArchiveObject& archive);
    bool isDuplicate(const ArchiveObject& a, const ArchiveObject& b) const;

    const ImCleanupWork& work;
    procStatus& status;
    ArchiveObject last; // that was read
    std::uint32_t lastFs = 0;
    bool isAtEnd = false;
};
} // namespace

static bool isSameName(const ArchiveObject& a, const ArchiveObject& b)
{
    return a.fs == b.fs && a.type == b.type && a.high == b.high && a.low == b.low && a.copyGroup == b.copyGroup;
}

ImRc Cleanup::read(tmTxnDesc* txn, Rows& rows)
{
    constexpr std::size_t pieceSize = 100;
    const std::array<tbColValue, 7> behind{last.node,      last.fs, tbfield::get(last.type), last.high, last.low,
                                           last.copyGroup, last.id};
    const std::array<tbColValue, 1> all{work.node};
    int rc;
    const tbBounds bounds = last.node ? tbBounds{behind, all, true} : tbBounds{all, all};
    for (const ArchiveObject& row : archiveObjects.scanBetween(txn, rc, bounds)) {
        if (rows.size() >= pieceSize && !isSameName(row, rows.back())) return imOk;
        rows.push_back(row);
        last = row;
    }
    isAtEnd = true;
    return imTableRc(HERE, rc, DIAG_TB_FETCH, archiveObjects);
}

ImRc Cleanup::remove(tmTxnDesc* txn, const ArchiveObject& directory)
{
    const ImRc kept = imCheckRetention(txn, directory.id);
    if (kept) return kept == imRetained ? imOk : kept;
    bool hasData = false;
    ImRc rc = ImDeleteArchiveObject(txn, directory.id, false, hasData);
    if (!rc && hasData) rc = imDestroyBitfile(txn, directory.id, false);
    counts.deleted++;
    return rc;
}

ImRc Cleanup::resetDescription(tmTxnDesc* txn, const ArchiveObject& archive)
{
    if (archive.description.empty()) return imOk;
    ArchiveObject after = archive;
    after.description.clear();
    IMV->archiveChangesIn(after.node, after.fs)++;
    const int rc = archiveObjects.update(txn, after, &ArchiveObject::description);
    if (rc) return imTableRc(HERE, rc, DIAG_TB_UPDATE, archiveObjects);
    bool isSorted;
    const ImRc asked = imIsArchConverted(txn, archive.node, isSorted); // somebody can have sorted them again
    return asked || !isSorted ? asked : imMoveDescribed(txn, archive, after, LocalDate());
}

bool Cleanup::isDuplicate(const ArchiveObject& a, const ArchiveObject& b) const
{
    return a.owner == b.owner && (work.action == ImCleanup::resetDescriptions || a.description == b.description);
}

// The newest one stays of those that are the same.
ImRc Cleanup::visitDirectory(tmTxnDesc* txn, const Rows& same)
{
    counts.directories += static_cast<std::uint32_t>(same.size());
    if (work.action == ImCleanup::showStatistics) {
        bool isReferenced;
        counts.unique++;
        const ImRc rc = imIsArchDirReferenced(txn, same.back(), false, isReferenced);
        counts.unreferenced += !rc && !isReferenced;
        return rc;
    }
    Rows kept;
    for (auto directory = same.rbegin(); directory != same.rend(); ++directory) {
        const bool isKept = work.action != ImCleanup::deleteDirectories &&
                            std::none_of(kept.begin(), kept.end(),
                                         [&](const ArchiveObject& one) { return isDuplicate(one, *directory); });
        if (isKept) {
            kept.push_back(*directory);
        } else if (const ImRc rc = remove(txn, *directory)) {
            return rc;
        }
    }
    counts.unique += static_cast<std::uint32_t>(kept.size());
    if (work.action == ImCleanup::resetDescriptions)
        for (const ArchiveObject& directory : kept)
            if (const ImRc rc = resetDescription(txn, directory)) return rc;
    return imOk;
}

ImRc Cleanup::visitFile(tmTxnDesc* txn, const ArchiveObject& file)
{
    switch (work.action) {
    case ImCleanup::removeDuplicates:
        return imOk;
    case ImCleanup::deleteDirectories: {
        if (!file.attribute) return imOk;
        counts.files++;
        bool isSorted;
        const ImRc asked = imIsArchConverted(txn, file.node, isSorted);
        if (asked) return asked;
        ArchiveObject after = file;
        after.attribute.reset();
        const int rc = archiveObjects.update(txn, after, &ArchiveObject::attribute);
        if (rc) return imTableRc(HERE, rc, DIAG_TB_UPDATE, archiveObjects);
        return isSorted ? imMoveDescribed(txn, file, after, LocalDate()) : imOk;
    }
    case ImCleanup::resetDescriptions:
        counts.files++;
        return resetDescription(txn, file);
    default:
        counts.files++;
        return imOk;
    }
}

ImRc Cleanup::visit(tmTxnDesc* txn, const Rows& rows)
{
    Rows same; // as the current one
    const auto visitSame = [&] { return same.empty() ? imOk : visitDirectory(txn, std::exchange(same, {})); };
    for (const ArchiveObject& row : rows) {
        if (imIsArchiveDateNone(row) || row.fs == imObjectSetFs || imIsFsBeingDeleted(row.node, row.fs)) continue;
        if (std::exchange(lastFs, row.fs) != row.fs) counts.filespaces++;
        ImRc rc = !same.empty() && isSameName(row, same.back()) ? imOk : visitSame();
        if (row.type == ImObject::directory)
            same.push_back(row);
        else if (!rc && row.type == ImObject::file)
            rc = visitFile(txn, row);
        if (rc) return rc;
    }
    return visitSame();
}

ImRc Cleanup::doPiece()
{
    const bool onlyReads = work.action == ImCleanup::showStatistics;
    tmTxn txn(HERE);
    if (!txn) {
        outMsgf(DIAG_TXN_FAILED, HERE);
        return imInternal;
    }
    const LockMode mode = onlyReads ? LockMode::shared : LockMode::exclusive;
    if (const ImRc rc = imLockNodeOrFs(txn, work.node, 0, true, mode)) return rc;
    Rows rows;
    const Counts before = counts;
    ImRc rc = read(txn, rows);
    if (!rc) rc = visit(txn, rows);
    if (!rc) rc = imCommit(HERE, txn);
    if (rc) counts = before;
    return rc;
}

ImRc Cleanup::run()
{
    while (!isAtEnd) {
        if (status.isCancelled()) return imCancelled;
        if (const ImRc rc = doPiece()) return rc;
        status.items = counts.directories + counts.files;
    }
    return imOk;
}

// ---- The process ---------------------------------------------------------------------------------------------------

static void tellCounts(outStreamDesc* out, const ImCleanupWork& work, const Counts& counts, bool isSorted)
{
    switch (work.action) {
    case ImCleanup::removeDuplicates:
        return outTextLogf(out, IM_ARCHDIRCLEAN_DELETEDUPS, work.nodeName, counts.filespaces, work.text, counts.unique,
                           counts.deleted);
    case ImCleanup::resetDescriptions:
        return outTextLogf(out, IM_UPDATEARCH_RESETDESCR, work.nodeName, counts.filespaces, work.text, counts.unique,
                           counts.files, counts.deleted);
    case ImCleanup::deleteDirectories:
        return outTextLogf(out, IM_UPDATEARCH_DELETEDIRS, work.nodeName, counts.filespaces, work.text, counts.deleted,
                           counts.files);
    case ImCleanup::showStatistics:
        return outTextLogf(out, IM_UPDATEARCH_NODE_STATS, work.nodeName, counts.filespaces, counts.directories,
                           counts.files, counts.unique, counts.unreferenced,
                           outGetMsgText(isSorted ? RESP_YES : RESP_NO));
    }
}

// Whatever changes descriptions or directories begins with archives that are not sorted by them.
static ImRc undoOrder(const ImCleanupWork& work, procStatus& status, bool& isSorted)
{
    {
        tmTxn txn(HERE);
        if (!txn) return imNoMemory;
        if (const ImRc rc = imIsArchConverted(txn, work.node, isSorted)) return rc;
    }
    if (!isSorted || work.action == ImCleanup::showStatistics) return imOk;
    outTextLogf(procListener(), IM_UPDATEARCH_UNDO, work.nodeName);
    return imOrderArchives(work.node, ImArchiveOrder::byNames, status);
}

static bool cleanUp(const ImCleanupWork& work, procStatus& status)
{
    outStreamDesc* const out = procListener();
    Cleanup cleanup(work, status);
    bool isSorted = false;
    ImRc rc = undoOrder(work, status, isSorted);
    if (!rc) rc = cleanup.run();
    if (!rc || rc == imCancelled) tellCounts(out, work, cleanup.counts, isSorted);
    if (rc == imCancelled)
        outTextLogf(out, IM_UPDATEARCH_CANCELLED, work.text, work.nodeName);
    else if (rc)
        outTextLogf(out, IM_UPDATEARCH_NOTDONE, work.text, work.nodeName, imCauseOf(rc));
    else
        outTextLogf(out, IM_UPDATEARCH_ENDED, work.text, work.nodeName);
    return !rc;
}

ProcRc imBeginArchiveCleanup(const ImCleanupWork& work, outStreamDesc* out, bool waits)
{
    ProcessNumber number = 0;
    const auto run = [work](procStatus& status) { return cleanUp(work, status); };
    const ProcRc rc = procBeginProcess(work.text, std::make_shared<procStatus>(), run, &number, waits ? out : nullptr);
    if (number) outTextf(out, IM_UPDATEARCH_STARTED_NOWAIT, work.text, work.nodeName, static_cast<int>(number));
    return rc;
}
