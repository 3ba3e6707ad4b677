// The order of a backup's steps, which makes it complete:
//
// From the beginning on, every changed page is marked. Then the log's position is noted, the pages are chosen by the
// space maps, and the marks are reset. All earlier changes are written to the volumes, and the pages are read from
// there. All changes since the noted position follow as log records.
#include "db/icbackup.h"

#include <algorithm>

#include "db/db.h"
#include "db/db_private.h"
#include "db/dbsmp.h"
#include "db/icvolhist.h"
#include "db/tmwaits.h"
#include "kernel/pipeline.h"
#include "kernel/pkthread.h"
#include "messages/log.h"
#include "output/outmsg.h"
#include "platform/clock.h"
#include "platform/point.h"

static constexpr std::uint32_t mostIncrementals = 32;

// Waits up to a minute for running rollbacks to end, then suspends all changes.
static void suspendChanges()
{
    static constexpr int patience = 6000; // in hundredths of a second
    bool isRollingBack = true;
    for (int i = 0; i < patience && isRollingBack && !tmIsUnwanted(); i++) {
        isRollingBack = false;
        dbForEachTxn([&](const DbTxnDesc& txn) { isRollingBack |= txn.inRollback; });
        if (isRollingBack) pkDelayThread(10);
    }
    dbSuspendLogWrites();
}

static thread_local bool makesLogRoom = false;
IcLogRelief::IcLogRelief() { makesLogRoom = true; }
IcLogRelief::~IcLogRelief() { makesLogRoom = false; }
bool IcLogRelief::isMine() { return makesLogRoom; }

// ---- Begin and end -------------------------------------------------------------------------------------------------

static bool hasMovedRecords()
{
    bool has = false;
    dbForEachTxn([&has](const DbTxnDesc& txn) { has |= !txn.moves.empty(); });
    return has;
}

IcRc IcBackup::begin()
try {
    if (!dbBeginMaintenance()) return icBusy;
    hasBegun = true;
    header = icReadHeader();
    const bool isIncremental = type == IcBackupType::incremental;
    if (isIncremental && (header.fullRequired || header.number >= mostIncrementals)) return icFullRequired;
    icKeepLog(type, icNoRecords);
    if (hasMovedRecords()) return icRecordsMoved;
    itsId.type = type;
    itsId.date = static_cast<std::uint32_t>(serverSeconds());
    itsId.series = isIncremental ? header.series : header.series + 1;
    itsId.number = isIncremental ? header.number + 1 : 0;
    if (type == IcBackupType::snapshot) itsId.series = header.snapshotSeries + 1;
    return icOk;
} catch (const DbPageLost&) {
    return icPageLost;
}

// Ends the backup. If it was not committed, its transaction aborts.
IcBackup::~IcBackup()
{
    if (!hasBegun) return;
    txn.reset();
    if (DBV->icbuLsn == ~LogLsn{0}) DBV->icbuLsn = header.icbuLsn;
    icReleaseLog();
    dbRequestCheckpoint();
    dbEndMaintenance(); // last, since the end of the database waits for this
}

// Logs the series' list of backups, which ends with this one. 0: the list would be incomplete.
LogLsn IcBackup::addToLog(const IcLoggedBackup& backup)
{
    std::vector<IcLoggedBackup> series;
    if (itsId.number > 0 && !icReadLoggedBackups(header.volHistLsn, series)) return 0;
    series.push_back(backup);
    return icLogBackups(*participant, series);
}

IcRc IcBackup::commit(const std::string& deviceClass, const std::vector<std::string>& volumes,
                      const std::string& location)
try {
    if (icLockVolHist(*txn) != lockGranted || icAddBackup(*txn, itsId, deviceClass, volumes, location) != tbOk)
        return icFailed;
    const bool isSnapshot = type == IcBackupType::snapshot;
    std::vector<IcField> fields{IcField::copyIdUndo, IcField::backupDate};
    if (type == IcBackupType::full) fields.push_back(IcField::fullRequiredUndo); // else a later demand stays
    if (isSnapshot) fields = {IcField::snapshotSeriesUndo};
    if (!isSnapshot && icGetLogMode() == LogMode::rollForward) {
        fields.insert(fields.end(), {IcField::dumpTailLsnUndo, IcField::volHistLsnUndo});
        header.volHistLsn = addToLog({deviceClass, volumes});
    }
    header.fullRequired = false;
    header.backupDate = itsId.date;
    header.dumpTailLsn = endLsn;
    (isSnapshot ? header.snapshotSeries : header.series) = itsId.series;
    if (!isSnapshot) header.number = itsId.number;
    for (const IcField field : fields)
        if (const IcRc rc = icUpdateHeader(*participant, field, header)) return rc;
    if (icCommitBackup(*txn, isSnapshot) != tmOk) return icFailed;
    if (!isSnapshot) icNoteLastBackup(itsId.date);
    return icOk;
} catch (const DbPageLost&) {
    return icPageLost;
}

// ---- Choosing pages ------------------------------------------------------------------------------------------------

// Chooses the pages of a group for the backup. Their marks are reset, except for a snapshot.
IcRc IcBackup::chooseGroup(std::uint32_t group)
{
    if (!dbLogRoom(*participant, 1024)) return icNoLogSpace;
    const DbWork work(*participant);
    BufPage page = dbLatchMap(*participant, group);
    const DbSmp map(page.data());
    const std::byte *const taken = page.data() + 72, *const marks = page.data() + 200;
    std::array<std::byte, 128>& wanted = chosen.emplace_back();
    const auto choose = [&] {
        for (std::size_t i = 0; i < wanted.size(); i++)
            wanted[i] = marks[i] | (type == IcBackupType::incremental ? std::byte{} : taken[i]);
    };
    choose();
    const bool hasMarks = std::any_of(marks, marks + wanted.size(), [](std::byte byte) { return byte != std::byte{}; });
    if (type == IcBackupType::snapshot || !hasMarks) return icOk;
    dbMarkChanged(*participant, page); // resetting the marks is a change
    choose();
    std::array<std::byte, 384> body{};
    std::copy_n(marks, 128, body.begin());
    std::copy_n(taken, 128, body.begin() + 256);
    const std::span<const std::byte> pieces[] = {body};
    dbLogChange(*participant, page, {actSetIcbRange}, pieces);
    DbLogRecord record;
    record.body = body;
    icRedoSetIcbRange(record, page.data());
    return icOk;
}

IcRc IcBackup::choosePages()
{
    (void)POINT("ic.backup.choose");
    const std::uint32_t groups = DBV->capacity / dbSmpPages;
    chosen.reserve(groups);
    for (std::uint32_t group = 0; group < groups; group++)
        if (const IcRc rc = chooseGroup(group)) return rc;
    std::uint32_t count = 0;
    for (const auto& wanted : chosen)
        for (const std::byte byte : wanted) count += static_cast<std::uint32_t>(std::popcount(std::uint8_t(byte)));
    progress.total = count;
    if (type == IcBackupType::snapshot) {
        DBV->icbuLsn = header.icbuLsn;
        return icOk;
    }
    // Waits for changes that have set their mark before the reset but are not logged yet. The LSNs of their pages must
    // be below icbuLsn.
    suspendChanges();
    header.icbuLsn = logGetHeadLsn();
    dbResumeLogWrites();
    return icUpdateHeader(*participant, IcField::icbuLsn, header);
}

// ---- Pace ----------------------------------------------------------------------------------------------------------

// Lets the backup rest after each use of the disks while transactions write to the log. It does not rest when the log
// would fill up before the backup ends.
class IcPace
{
public:
    explicit IcPace(const IcProgress& progress) : pages(progress.total) {}
    void rest(std::uint64_t pagesCopied, std::uint64_t diskNs); // diskNs: the time that these pages took

private:
    bool isAnybodyActive();
    bool isAheadOfLog() const;

    const std::uint64_t pages;
    const LogLsn begunAt = logGetHeadLsn();
    const std::uint32_t usedBefore = logQuerySpace().pagesInUse;
    LogLsn logged = begunAt;
    std::uint64_t loggedNs = 0, done = 0, owedNs = 0;
};

bool IcPace::isAnybodyActive()
{
    static constexpr std::uint64_t activeNs = 50'000'000;
    const std::uint64_t now = clockMonotonicNs();
    const LogLsn head = logGetHeadLsn();
    if (head != logged) loggedNs = now;
    logged = head;
    return now - loggedNs < activeNs;
}

// Whether the backup would end before the log is too full.
bool IcPace::isAheadOfLog() const
{
    const LogSpace log = logQuerySpace();
    const std::uint32_t enough = log.usablePages / 10 * 6; // well below the level at which transactions are delayed
    if (log.pagesInUse >= enough || usedBefore >= enough) return false;
    const std::uint64_t room = enough - usedBefore, used = (logged - begunAt) / lvmPageSize, total = pages + used;
    return (done + total / 16) * room >= used * total;
}

void IcPace::rest(std::uint64_t pagesCopied, std::uint64_t diskNs)
{
    static constexpr std::uint64_t millisecondNs = 1'000'000, longestMs = 100, timesAsLong = 11;
    done += pagesCopied;
    owedNs = isAnybodyActive() && isAheadOfLog() ? owedNs + diskNs * timesAsLong : 0;
    const std::uint64_t owedMs = std::min(owedNs / millisecondNs, longestMs);
    if (owedMs == 0) return;
    pkDelayThread(static_cast<std::uint32_t>(owedMs));
    owedNs = 0;
}

// ---- Pages ---------------------------------------------------------------------------------------------------------

namespace
{
struct Batch {
    const CheckedBuffer buffer{HERE, lvmMaxBatch* lvmPageSize};
    std::vector<PageAddr> wanted;
    std::vector<LvmPage> pages; // the wanted pages; unreadable ones have no buffer
    std::uint64_t readNs = 0;
};

class PageCopier // reads several batches at once while another one is written
{
public:
    PageCopier(IcRecordWriter& writer, IcProgress& progress, IcPace& pace)
        : writer(writer), progress(progress), pace(pace)
    {
    }
    IcRc add(PageAddr page)
    {
        batch->wanted.push_back(page);
        return batch->wanted.size() < lvmMaxBatch ? icOk : turn();
    }
    IcRc end()
    {
        line.give();
        while (Batch* const last = line.left())
            if (const IcRc rc = write(*last)) return rc;
        return icOk;
    }

private:
    static void read(Batch& batch);
    IcRc turn();
    IcRc write(const Batch& from);

    IcRecordWriter& writer;
    IcProgress& progress;
    IcPace& pace;
    Pipeline<Batch> line{"IcPageReader", 6, 12, read};
    Batch* batch = &line.next();
};
} // namespace

void PageCopier::read(Batch& batch)
{
    batch.pages.clear();
    for (const PageAddr page : batch.wanted)
        batch.pages.push_back({page, batch.buffer.data() + batch.pages.size() * lvmPageSize});
    const std::uint64_t startNs = clockMonotonicNs();
    if (!batch.pages.empty()) lvmReadAhead(lvDb, batch.pages);
    batch.readNs = clockMonotonicNs() - startNs;
}

// Hands the batch to the reading threads, and writes the oldest batch.
IcRc PageCopier::turn()
{
    line.give();
    batch = &line.next();
    const IcRc rc = write(*batch);
    batch->wanted.clear();
    pace.rest(batch->pages.size(), batch->readNs);
    return rc;
}

// Whether a page that was never written may be left out: it is free now, or a lost map was replaced by one with all
// pages taken. Waits for work that has just allocated the page.
static bool isUnused(PageAddr page)
{
    if (!dbWasNeverWritten(page)) return false;
    if (dbIsAuditNeeded()) return true;
    dbSuspendLogWrites();
    dbResumeLogWrites();
    const BufPage map = bufLatchPage(page / dbSmpPages * dbSmpPages, BufMode::shared);
    return !DbSmp(map.data()).isAllocated(static_cast<int>(page % dbSmpPages));
}

static bool readAgain(PageAddr page, std::byte* to)
{
    const PagePointer copy = dbCopyPage(page);
    if (copy) std::copy_n(copy.get(), lvmPageSize, to);
    return copy != nullptr;
}

IcRc PageCopier::write(const Batch& from)
{
    std::vector<PageAddr> copied;
    for (const LvmPage& page : from.pages) {
        std::byte* const to = from.buffer.data() + copied.size() * lvmPageSize;
        if (page.buffer && page.buffer != to) {
            std::copy_n(page.buffer, lvmPageSize, to);
        } else if (!page.buffer) {
            if (isUnused(page.page)) continue;
            if (!readAgain(page.page, to)) return icPageLost;
        }
        copied.push_back(page.page);
    }
    progress.done += static_cast<std::uint32_t>(from.pages.size());
    const auto bytes = std::span<const std::byte>(from.buffer.bytes()).first(copied.size() * lvmPageSize);
    return copied.empty() || writer.putPages(copied, bytes) ? icOk : icOutputFailed;
}

IcRc IcBackup::copyPages(IcRecordWriter& writer, IcPace& pace)
{
    static constexpr std::uint64_t quietNs = 30'000'000'000;
    std::uint64_t told = clockMonotonicNs();
    PageCopier copier(writer, progress, pace);
    for (PageAddr page = 0; page < chosen.size() * dbSmpPages; page++) {
        const std::byte mask{static_cast<unsigned char>(0x80 >> page % 8)};
        if ((chosen[page / dbSmpPages][page % dbSmpPages / 8] & mask) == std::byte{}) continue;
        if (const IcRc rc = copier.add(page)) return rc;
        if (clockMonotonicNs() - told < quietNs) continue;
        told = clockMonotonicNs();
        outMsgf(IC_BACKUP_PROGRESS, progress.done.load(), progress.total.load());
    }
    return copier.end();
}

// ---- Log records ---------------------------------------------------------------------------------------------------

// Finds a moment at which no change is half done and no committed transaction still has to free its pages.
void IcBackup::findEnd()
{
    for (bool isBetween = true; isBetween;) {
        isBetween = false;
        openTxns.clear();
        suspendChanges();
        dbForEachTxn([&](const DbTxnDesc& one) {
            isBetween |= one.commitLogged;
            if (&one != participant) openTxns[one.tsn] = one.lastLsn;
        });
        endLsn = logGetHeadLsn();
        dbResumeLogWrites();
        if (isBetween) pkDelayThread(10);
    }
}

IcRc IcBackup::copyRedo(IcRecordWriter& writer, IcPace& pace)
{
    static constexpr std::uint64_t pagesAtOnce = 64;
    LogLsn restedAt = redoLsn;
    std::uint64_t restedNs = clockMonotonicNs();
    LogScan scan(redoLsn, endLsn);
    LogRecord logged;
    std::vector<std::byte> converted;
    while (scan.next(logged)) {
        if (logged.lsn - restedAt >= pagesAtOnce * lvmPageSize) {
            pace.rest(pagesAtOnce, clockMonotonicNs() - restedNs);
            restedAt = logged.lsn;
            restedNs = clockMonotonicNs();
        }
        DbLogRecord record;
        if (logged.owner != logDb || !record.parse(logged, converted) || record.type > recCompensation) continue;
        if (!(record.flags & recRedo) || (record.flags & recMoved)) continue;
        if (!writer.putItem(IcRecordType::redo, logged.lsn, logged.body)) return icOutputFailed;
    }
    return icOk;
}

// Copies the records of open transactions, the newest first.
IcRc IcBackup::copyUndo(IcRecordWriter& writer)
{
    LogRecord logged;
    std::vector<std::byte> converted;
    while (!openTxns.empty()) {
        const auto newest = std::max_element(openTxns.begin(), openTxns.end(),
                                             [](const auto& a, const auto& b) { return a.second < b.second; });
        DbLogRecord record;
        if (logReadRecord(newest->second, logged) != 0 || !record.parse(logged, converted)) return icFailed;
        const bool isUndo = record.type == recUpdate && (record.flags & recUndo);
        if (isUndo && !writer.putItem(IcRecordType::undo, logged.lsn, logged.body)) return icOutputFailed;
        const bool isDone = record.type == recCompensation || record.type == recEndNTA;
        newest->second = isDone ? record.undoNextLsn : record.prevLsn;
        if (newest->second == 0) openTxns.erase(newest);
    }
    return icOk;
}

// ---- The whole backup ----------------------------------------------------------------------------------------------

static bool putEnd(IcRecordWriter& writer, IcRecordType type, LogLsn lsn)
{
    std::array<std::byte, 16> item{};
    putLe32(item.data(), static_cast<std::uint32_t>(serverSeconds()));
    putLe32(&item[4], 1);
    putLe64(&item[8], lsn);
    return writer.putItem(type, 0, item) && writer.flush();
}

IcRc IcBackup::write(IcRecordWriter& writer)
{
    IcContent content;
    content.id = itsId;
    content.logMode = icGetLogMode();
    content.logEpoch = logGetInstallId();
    content.logPages = lvmGetAllocatedPages(lvLog);
    content.redoLsn = redoLsn;
    content.databasePages = DBV->capacity;
    content.copiedPages = progress.total;
    content.databaseVersion = DbRestart().version;
    content.installId = dbGetInstallId();
    if (!writer.putItem(IcRecordType::header, 0, icPutContent(content)) || !writer.flush()) return icOutputFailed;
    IcPace pace(progress);
    if (const IcRc rc = copyPages(writer, pace)) return rc;
    (void)POINT("ic.backup.pages");
    findEnd();
    if (!putEnd(writer, IcRecordType::pagesEnd, endLsn)) return icOutputFailed;
    if (const IcRc rc = copyRedo(writer, pace)) return rc;
    if (!putEnd(writer, IcRecordType::redoEnd, 0)) return icOutputFailed;
    if (const IcRc rc = copyUndo(writer)) return rc;
    return putEnd(writer, IcRecordType::trailer, 0) ? icOk : icOutputFailed;
}

IcRc IcBackup::write(IcOutput& output)
try {
    txn.emplace(HERE);
    participant = dbParticipate(*txn);
    if (!participant) return icFailed;
    participant->neverWaitsForLog = true;
    icKeepLog(type, dbMinTxnLsn());
    DBV->icbuLsn = ~LogLsn{0}; // marks every page that changes from now on
    suspendChanges();          // waits for changes that have begun before
    dbResumeLogWrites();
    redoLsn = logGetHeadLsn();
    if (const IcRc rc = choosePages()) return rc;
    bufFullFlush();
    IcRecordWriter writer(output);
    return write(writer);
} catch (const DbPageLost&) {
    return icPageLost;
} catch (const LogLost&) {
    return icFailed;
}
