// Loads stored tables of contents from their pool into temporary tables. These have the form of the inventory's tables
// for backups.
#include "inventory/imfs.h"
#include "inventory/imtoc.h"
#include "messages/nas.h"
#include "movement/toc/toc_private.h"
#include "movement/toc/tocformat.h"
#include "output/displayname.h"
#include "output/format.h"
#include "output/outmsg.h"
#include "policy/policy.h"

// Ids for the filespaces of loaded sets. No node has filespaces with these ids.
static constexpr std::uint32_t firstFs = 0x30000001;
static constexpr std::uint32_t copyGroupOfSets = 17;

// ---- Failures ------------------------------------------------------------------------------------------------------

TocRc TocReporter::tell(std::span<const TocFailure> failures, int rc, Message<Text, Text> otherwise) const
{
    TocFailure found{rc, tocInternal, otherwise};
    for (const TocFailure& failure : failures)
        if (failure.rc == rc) found = failure;
    tell(found.message);
    return found.answer;
}

// Turns a result from storage into an answer with a message. Several causes share tocUnavailable
// and differ only in the message.
static TocRc tellReading(const TocReporter& teller, BfRc rc)
{
    static constexpr TocFailure failures[] = {{bfNotFound, tocNotFound, TOC_LOAD_OBJ_NOT_FOUND},
                                              {bfMoved, tocUnavailable, TOC_READ_FAILED_PREEMPTED},
                                              {bfReadFailed, tocReadFailed, TOC_READ_FAILED_INPUT_ERROR},
                                              {bfCancelled, tocCancelled, TOC_LOAD_TOC_SET_CANCELLED},
                                              {bfDamaged, tocDamaged, TOC_READ_FAILED_INTEGRITY},
                                              {bfNoMountPoint, tocUnavailable, TOC_READ_FAILED_MP_NOT_AVAILABLE},
                                              {bfUnavailable, tocUnavailable, TOC_READ_FAILED_MEDIA_INACCESSIBLE},
                                              {bfNoDrive, tocUnavailable, TOC_READ_FAILED_MP_NOT_AVAILABLE},
                                              {bfInUse, tocInUse, TOC_READ_FAILED_VOL_IN_USE},
                                              {bfLockConflict, tocLockConflict, TOC_LOAD_FAILED_LOCK_CONFLICT},
                                              {bfNoMemory, tocNoMemory, TOC_LOAD_FAILED_NO_MEMORY},
                                              {bfNoThread, tocNoThread, TOC_LOAD_FAILED_NO_THREAD},
                                              {bfAborted, tocAborted, TOC_READ_FAILED_TXN_ABORTED}};
    return rc ? teller.tell(failures, rc, TOC_LOAD_FAILED_INTERNAL_ERROR) : tocOk;
}

TocRc TocReporter::tellReading(ImRc rc) const
{
    static constexpr TocFailure failures[] = {{imNotFound, tocNotFound, TOC_LOAD_OBJ_NOT_FOUND},
                                              {imNoMemory, tocNoMemory, TOC_LOAD_FAILED_NO_MEMORY},
                                              {imLockConflict, tocLockConflict, TOC_LOAD_FAILED_LOCK_CONFLICT}};
    // Lack of space is handled apart from the table because its message has three arguments, and
    // those in the table take two.
    if (rc != imNoDbSpace) return rc ? tell(failures, rc, TOC_LOAD_FAILED_INTERNAL_ERROR) : tocOk;
    outTextLogf(out, TOC_NO_TEMP_DB_SPACE, "Backup.Objects(TEMP)", nodeName, outDisplayName(filespace));
    return tocNoDbSpace;
}

// ---- One stored table ----------------------------------------------------------------------------------------------

TocRc tocReadStored(BfSession& storage, std::uint64_t contents, const TocReporter& teller, TocRecords& records)
{
    // The number of objects that the inventory expects. The transaction for it ends with the
    // block, before the retrieval begins, so it is not held open while the table is read.
    std::uint64_t entries = 0;
    {
        TmTxn txn(HERE);
        const ImRc rc = imGetTocObjectInfo(txn, contents, entries);
        if (rc) return teller.tellReading(rc);
    }
    TocRc failed = tocOk;
    // The result of take() is kept in `failed`, since bfRtrv() itself only tells that the receiver
    // of the data has failed.
    const BfRc rc =
        bfRtrv(storage, contents, {}, {[&](std::span<const std::byte> piece) { return failed = records.take(piece); }});
    // tocDamaged is left out because take() writes only diagnostics for it; the message for the
    // user follows below.
    if (rc == bfSinkFailed && failed != tocDamaged) return failed; // already reported
    // A table can arrive without an error and still be incomplete. If the inventory has 500
    // objects and only 499 came, or the trailer is missing, the table counts as damaged.
    const bool isWhole = !rc && records.isComplete() && records.objects == entries;
    return isWhole ? tocOk : tellReading(teller, rc && rc != bfSinkFailed ? rc : bfDamaged);
}

// Reads the whole table with callbacks that accept everything, so just the form of the records,
// the trailer and the number of objects are tested. Nothing is loaded.
TocRc tocTest(std::uint64_t contents, const std::string& nodeName, OutStreamDesc* out)
{
    BfSession storage;
    TocRecords records;
    records.takeFilespace = [](const Filespace&) { return tocOk; };
    records.takeObject = [](TocObject&) { return tocOk; };
    return tocReadStored(storage, contents, {out, nodeName, tocFilespaceOfSets}, records);
}

// ---- Into the temporary tables -------------------------------------------------------------------------------------

namespace
{
// Loads the tables of the sets one after the other into the same temporary tables. `txn` reads the
// inventory itself, and `loaded` the temporary tables after begin() has connected them, so the two
// must not be exchanged. `set` and `dateOfSet` belong to the table being read, and add() relies on
// them.
class Loader
{
public:
    explicit Loader(TocSession& session) : session(session), node(session.request.node) {}
    [[nodiscard]] TocRc run();

private:
    [[nodiscard]] ImRc begin();
    [[nodiscard]] ImRc addFilespace(Filespace fs);
    [[nodiscard]] ImRc addApplications();
    [[nodiscard]] ImRc add(TocObject& object);
    [[nodiscard]] ImRc deactivateGone();
    [[nodiscard]] TocRc readAll();
    TocRc tell(ImRc rc) const { return tocReporterOf(session).tellReading(rc); }

    TocSession& session;
    const std::uint32_t node;
    std::map<std::string, std::uint32_t> filespaces; // ids in the loaded tables, by name
    std::uint64_t set = 0;                           // the set whose table is being read
    Date dateOfSet;
    std::map<std::uint64_t, Date> gone; // ids of objects that the node no longer had at this date
    TmTxn txn{HERE}, loaded{HERE};      // `loaded` sees the temporary tables
};
} // namespace

ImRc Loader::begin()
{
    if (const ImRc rc = imCreateShownTables(session.tables)) return rc;
    return imShowTables(loaded, session.tables);
}

// Gives a filespace an id when its name is first seen: 0x30000001, then 0x30000002, and so on.
// Later sets with the same name use the same id, so their objects come together. If the request
// merges, the backups of the filespace in the inventory are added at this point.
ImRc Loader::addFilespace(Filespace fs)
{
    const auto [known, isNew] = filespaces.try_emplace(fs.name, firstFs + filespaces.size());
    if (!isNew) return imOk;
    fs.node = node;
    fs.id = known->second;
    if (const ImRc rc = imAddShownFs(session.tables, fs)) return rc;
    return session.request.merges ? imPrimeBackupTemp(txn, session.tables, node, fs.name, fs.id, loaded) : imOk;
}

// Adds the filespaces in which applications store backups.
ImRc Loader::addApplications()
{
    std::vector<Filespace> found;
    // The filespaces are collected first and added after the loop, because addFilespace() uses the
    // same transaction for its own reading.
    ImRc rc = imForEachFs(txn, node, {}, [&](const Filespace& fs) {
        if (fs.type.starts_with("API:")) found.push_back(fs);
        return true;
    });
    for (std::size_t i = 0; i < found.size() && !rc; i++) rc = addFilespace(found[i]);
    return rc;
}

// Expects that the filespace of the object is known already, from a record before it, an earlier
// set or addApplications(). Objects that are gone count as entries too, but they are only
// remembered for deactivateGone().
ImRc Loader::add(TocObject& object)
{
    BackupObject& backup = object.backup;
    session.entries++;
    if (object.hasGone) {
        // If several sets name the object as gone, the date of the one read last is kept.
        gone[backup.id] = dateOfSet;
        return imOk;
    }
    const auto fs = filespaces.find(object.filespace);
    if (fs == filespaces.end()) {
        outDiagf(HERE, "new fsName(%s) does not exist in the list~", outDisplayName(object.filespace).c_str());
        return imInternal;
    }
    backup.node = node;
    backup.fs = fs->second;
    backup.copyGroup = copyGroupOfSets;
    backup.managementClass = pmDefaultClass;
    const ObjectPosition position{backup.id,     set, dateOfSet,     static_cast<std::uint32_t>(set),
                                  object.number, 0,   object.volume, object.place};
    return insertTempBackup(session.tables, backup, object.groups, &position, loaded);
}

// Marks objects inactive that the node no longer had when a later set was made.
ImRc Loader::deactivateGone()
{
    // Runs after all sets are read, since any of them may have brought the object. Objects that
    // were not loaded are passed over, and those already inactive keep their date.
    for (const auto& [id, date] : gone) {
        BackupObject row;
        const ImRc missing = imGetBackupRow(loaded, id, row);
        if (missing == imNotFound || (!missing && row.state == ImState::inactive)) continue;
        if (missing) return missing;
        // The row is removed in the form in which it was read, so this comes before the state
        // changes. It is then inserted again with the new state and date.
        TbRc rc = backupObjects.remove(*session.tables.backupObjects, row);
        row.state = ImState::inactive;
        row.deactivated = date;
        if (!rc) rc = backupObjects.insert(*session.tables.backupObjects, row);
        if (rc) return imInternal;
    }
    return imOk;
}

TocRc Loader::readAll()
{
    // Finds the set that a stored table describes, takes its date, and reads the table with
    // callbacks that fill the temporary tables.
    for (const std::uint64_t contents : session.contents) {
        ArchiveObject described;
        ImRc rc = imGetDescribedSet(txn, node, contents, set);
        if (!rc) rc = imGetArchiveRow(txn, set, described);
        if (rc) return tell(rc);
        dateOfSet = described.inserted;
        TocRecords records;
        const auto told = [this](ImRc failure) { return tell(failure); };
        // Translates a filespace name from the time of the set into the present one; a name
        // without an entry stays as it is. Filespaces and objects must both go through this, or
        // add() would not find the filespace. session.sets must have an entry for each set, as
        // at() throws otherwise.
        const auto nameOfToday = [&names = session.sets.at(set)](const std::string& then) {
            const auto name = names.find(then);
            return name == names.end() ? then : name->second;
        };
        records.takeFilespace = [&](Filespace fs) {
            fs.name = nameOfToday(fs.name);
            return told(addFilespace(std::move(fs)));
        };
        records.takeObject = [&](TocObject& object) {
            object.filespace = nameOfToday(object.filespace);
            return told(add(object));
        };
        if (const TocRc failed = tocReadStored(session.storage, contents, tocReporterOf(session), records))
            return failed;
    }
    bfEndRtrv(session.storage);
    const ImRc rc = deactivateGone();
    return rc ? tell(rc) : tocOk;
}

TocRc Loader::run()
{
    if (const ImRc rc = begin()) return tell(rc);
    // Only a merging request needs this: it brings in application backups from filespaces that may
    // not occur in any of the sets.
    if (session.request.merges)
        if (const ImRc rc = addApplications()) return tell(rc);
    return readAll();
}

// Chooses by the filespace of the request between backup sets and images. The cause of a failure
// has its own message already; the one here adds that the whole loading has failed.
TocRc tocLoad(TocSession& session)
{
    const TocReporter teller = tocReporterOf(session);
    const TocRc rc = session.request.fs == imObjectSetFs ? Loader(session).run() : tocLoadImages(session);
    if (rc)
        teller.tell(TOC_LOAD_TOC_SET_FAILED);
    else
        teller.tell(TOC_LOAD_TOC_SET_SUCCESSFUL, Text(outFmtNumber64(session.entries)));
    return rc;
}
