// The marks of changed pages, in the space maps, and the header page of database backups.
//
// A page is marked already if its LSN is not below the LSN of the last reset of the marks.
#include "db/ic.h"

#include "db/db.h"
#include "db/db_private.h"
#include "db/dbsmp.h"
#include "kernel/check.h"
#include "kernel/pkmem.h"
#include "kernel/strings.h"
#include "messages/db.h"
#include "output/outmsg.h"
#include "platform/point.h"

// Keeps the facts that backups depend on: which pages have changed since the marks were last
// reset, the header page, and the restart record. Marks and header fields change under a page
// latch and are logged; their redo and undo routines must also keep DBV->changedPages and
// DBV->icbuLsn in step. The restart record is written directly and whole, and its copy in `state`
// is filled by icInit() and guarded by a mutex. A change of the log mode touches both, so a flag
// in the restart record brackets the transaction on the header page.
static DbSmp mapOf(const BufPage& page) { return DbSmp(page.data()); }

// ---- Marks ---------------------------------------------------------------------------------------------------------

// Marks a page as changed. The first mark in a map also marks the map page.
static void mark(DbTxnDesc& txn, BufPage& map, int bit)
{
    if (mapOf(map).isChanged(bit)) return;
    // Bit 0 stands for the map page itself, which changes as soon as it gets a mark. In an
    // unmarked map, bit 5 adds 2 and a following bit 9 adds 1. The sum must be taken before the
    // bits are set.
    DBV->changedPages += 1 + (bit != 0 && !mapOf(map).isChanged(0));
    mapOf(map).setChanged(bit, true);
    mapOf(map).setChanged(0, true); // otherwise dbLogChange would log another mark for the map page
    dbLogChange(txn, map, {actSetIcb, static_cast<std::uint32_t>(bit), false});
}

void dbMarkChanged(DbTxnDesc& txn, BufPage& page)
{
    // Must run before the page gets the LSN of its new change; with that LSN it would pass for
    // marked.
    if (page.lsn() >= DBV->icbuLsn) return;
    const int bit = static_cast<int>(page.address() % dbSmpPages);
    // The page is itself a map, which the caller holds already, so it is used directly instead of
    // being latched again.
    if (bit == 0) return mark(txn, page, 0);
    {
        BufPage map = dbLatchMap(txn, page.address() / dbSmpPages);
        mark(txn, map, bit);
    }
    (void)POINT("ic.marked");
}

void icRedoSetIcb(const DbLogRecord& record, std::byte* page)
{
    DbSmp map(page);
    const int bit = static_cast<int>(record.value);
    // Must add up as in mark(), again before the bits are set. If both marks are there already,
    // redo adds 0.
    DBV->changedPages += !map.isChanged(bit) + (bit != 0 && !map.isChanged(0));
    map.setChanged(bit, true);
    map.setChanged(0, true);
}

// A backup resets all marks of a map page at once. The log record of this change has three bit maps of 128 bytes. The
// first one has the marks to reset; the others are not read.
static constexpr int maskBits = static_cast<int>(dbSmpPages);
static bool isInMask(const DbLogRecord& record, int bit)
{
    return (record.body[static_cast<std::size_t>(bit / 8)] & std::byte(0x80 >> bit % 8)) != std::byte{0};
}

static void putMarks(const DbLogRecord& record, std::byte* page, bool set)
{
    KORB_CHECK(record.body.size() >= 384, "DBBACK048");
    DbSmp map(page);
    for (int bit = 0; bit < maskBits; bit++) {
        if (!isInMask(record, bit) || map.isChanged(bit) == set) continue;
        map.setChanged(bit, set);
        // Adding ~0U subtracts 1 by unsigned wraparound, so 5 becomes 4. Bits already in the
        // wanted state were passed over above and do not count.
        DBV->changedPages += set ? 1U : ~0U;
    }
}

void icRedoSetIcbRange(const DbLogRecord& record, std::byte* page)
{
    // An ordinary record resets the marks in its mask; a compensation record, written by
    // icUndoSetIcbRange() with the same mask, sets them again.
    putMarks(record, page, record.type == recCompensation);
}

void icUndoSetIcbRange(DbTxnDesc& txn, const DbLogRecord& record)
{
    BufPage page = dbLatchMap(txn, record.page / dbSmpPages);
    const std::span<const std::byte> body[] = {record.body};
    dbLogChange(txn, page, {actSetIcbRange, 0, false, &record}, body);
    putMarks(record, page.data(), true);
}

// ---- The header page -----------------------------------------------------------------------------------------------
//
// By offset (and size): 40 version (2), 42 full backup required (2), 44 last reset of the marks (8), 52 oldest record
// that the last backup needs (8), 60 list of backups in the log (8), 68 series (4), 72 number (4), 76 date (4), 80
// snapshot series (4).

static constexpr unsigned headerVersion = 2;

namespace
{
struct Place {
    std::size_t at, size;
};
} // namespace

// A field and its Undo twin share one place and differ only in canUndo(). The copy id covers
// series and number together, 4 bytes each.
static Place placeOf(IcField field)
{
    switch (field) {
    case IcField::icbuLsn:
        return {44, 8};
    case IcField::fullRequired:
    case IcField::fullRequiredUndo:
        return {42, 2};
    case IcField::dumpTailLsn:
    case IcField::dumpTailLsnUndo:
        return {52, 8};
    case IcField::copyId:
    case IcField::copyIdUndo:
        return {68, 8};
    case IcField::volHistLsn:
    case IcField::volHistLsnUndo:
        return {60, 8};
    case IcField::backupDate:
        return {76, 4};
    case IcField::snapshotSeries:
    case IcField::snapshotSeriesUndo:
        return {80, 4};
    }
    return {0, 0};
}

// Decides whether the change is logged as one that can be undone. backupDate is among these
// although it has no twin.
static bool canUndo(IcField field)
{
    return field == IcField::fullRequiredUndo || field == IcField::dumpTailLsnUndo || field == IcField::copyIdUndo ||
           field == IcField::volHistLsnUndo || field == IcField::backupDate || field == IcField::snapshotSeriesUndo;
}

static IcHeader load(const std::byte* page)
{
    IcHeader header;
    header.fullRequired = le16(page + 42) == 1;
    header.icbuLsn = le64(page + 44);
    header.dumpTailLsn = le64(page + 52);
    header.volHistLsn = le64(page + 60);
    header.series = le32(page + 68);
    header.number = le32(page + 72);
    header.backupDate = le32(page + 76);
    header.snapshotSeries = le32(page + 80);
    return header;
}

static void store(const IcHeader& header, std::byte* page)
{
    putLe16(page + 40, headerVersion);
    putLe16(page + 42, header.fullRequired);
    putLe64(page + 44, header.icbuLsn);
    putLe64(page + 52, header.dumpTailLsn);
    putLe64(page + 60, header.volHistLsn);
    putLe32(page + 68, header.series);
    putLe32(page + 72, header.number);
    putLe32(page + 76, header.backupDate);
    putLe32(page + 80, header.snapshotSeries);
}

IcHeader icReadHeader()
{
    const BufPage page = bufLatchPage(dbIchpPage, BufMode::shared);
    return load(page.data());
}

std::uint32_t icGetIncrementalCount()
try {
    return icReadHeader().number;
} catch (const DbPageLost&) { // reported already
    return 0;
}

bool icIsFullRequired()
try {
    return icReadHeader().fullRequired;
} catch (const DbPageLost&) {
    // Without the header page nothing shows that an incremental backup would do, so a full one is
    // demanded.
    return true;
}

std::uint32_t icGetChangedPages() { return DBV->changedPages; }

// The log has the bytes 40 to 119 of the page before and after the change; all but the changed field are zero.
static constexpr std::size_t imageFrom = 40, imageSize = 80;

// Changes and logs one field of the header page. `value` is a whole header, but only the bytes of
// `field` reach the page, so callers need not fill in the others. The room in the log is checked
// before the page is touched.
IcRc icUpdateHeader(DbTxnDesc& txn, IcField field, const IcHeader& value)
{
    if (!dbLogRoom(txn, 1024)) return icNoLogSpace;
    const DbWork work(txn);
    BufPage page = bufLatchPage(dbIchpPage, BufMode::exclusive);
    std::byte wanted[lvmPageSize] = {};
    store(value, wanted);
    const Place place = placeOf(field);
    std::byte images[2 * imageSize] = {};
    // The images start at page offset 40, so icbuLsn, at 44, has its old value at 4 and its new
    // one at 80 + 4 = 84.
    std::memcpy(images + place.at - imageFrom, page.data() + place.at, place.size);
    std::memcpy(images + imageSize + place.at - imageFrom, wanted + place.at, place.size);
    const std::span<const std::byte> body[] = {images};
    dbLogChange(txn, page, {actUpdIcHdrPage, static_cast<std::uint32_t>(field), canUndo(field)}, body);
    std::memcpy(page.data() + place.at, wanted + place.at, place.size);
    // dbMarkChanged() compares with this copy, so it must follow the page.
    if (field == IcField::icbuLsn) DBV->icbuLsn = value.icbuLsn;
    return icOk;
}

// `image` picks the value: 0 takes the one before the change, 80 the one after.
static void putField(const DbLogRecord& record, std::byte* page, std::size_t image)
{
    KORB_CHECK(record.body.size() >= 2 * imageSize, "ICHDR001");
    const Place place = placeOf(IcField(record.value));
    std::memcpy(page + place.at, &record.body[image + place.at - imageFrom], place.size);
    if (IcField(record.value) == IcField::icbuLsn) DBV->icbuLsn = le64(page + place.at);
}

void icRedoHeader(const DbLogRecord& record, std::byte* page) { putField(record, page, imageSize); }

void icUndoHeader(DbTxnDesc& txn, const DbLogRecord& record)
{
    BufPage page = bufLatchPage(record.page, BufMode::exclusive);
    const auto before = record.body.first(imageSize);
    // The old value fills both halves, because redo of this compensation record goes through
    // icRedoHeader(), which reads the second one.
    const std::span<const std::byte> body[] = {before, before};
    dbLogChange(txn, page, {actUpdIcHdrPage, record.value, false, &record}, body);
    putField(record, page.data(), 0);
}

std::string icDescribeHeader(const DbLogRecord& record)
{
    if (record.body.size() < 2 * imageSize) return {};
    static constexpr const char* names[] = {
        "?",       "icbuLsn",    "Full Required", "Full Required", "dumpTailLsn",     "dumpTailLsn",    "Copy Id",
        "Copy Id", "volHistLsn", "volHistLsn",    "backupDate",    "Snapshot Series", "Snapshot Series"};
    const Place place = placeOf(IcField(record.value));
    // A field shorter than 8 bytes leaves zeros above it. The copy id shows both its numbers in
    // one: series 3 and number 2 print as 200000003.
    const auto value = [&](std::size_t image) {
        std::uint64_t result = 0;
        std::memcpy(&result, &record.body[image + place.at - imageFrom], place.size);
        return static_cast<unsigned long long>(le64(&result));
    };
    return strFormat("%s ICHP %s: before=%llX, after=%llX", canUndo(IcField(record.value)) ? "Update" : "Set",
                     record.value < std::size(names) ? names[record.value] : names[0], value(0), value(imageSize));
}

// ---- The restart record --------------------------------------------------------------------------------------------
//
// 80 bytes, by offset (and size): 0 version (2), 2 length (2), 4 log mode (4), 28 change under way (4), 32 list of
// backups (8), 40 oldest record (8). Of the last restored backup: 8 logEpoch (4), 12 series (4), 16 number (4).

namespace
{
struct IcState {
    PkMutex mutex{"database backup", LockRank::database};
    std::array<std::byte, 80> record GUARDED_BY(mutex) = {};
    std::optional<IcBackupType> running GUARDED_BY(mutex);
    LogLsn backupTail GUARDED_BY(mutex) = 0; // the oldest record that the running backup needs
};
IcState state;
} // namespace

static void writeRecord(const std::array<std::byte, 80>& record) { lvmWriteRestartRecord(restartIc, record); }

static constexpr unsigned recordVersion = 1;

static std::array<std::byte, 80> firstRecord()
{
    std::array<std::byte, 80> record{};
    putLe16(record.data(), recordVersion);
    putLe16(&record[2], 80);
    putLe32(&record[4], static_cast<std::uint32_t>(LogMode::normal));
    return record;
}

// Writes a new header page. Its LSN must be later than all logged changes.
static int writeHeaderPage(std::byte* page, LogLsn lsn, const std::array<std::byte, 80>& record)
{
    std::memset(page, 0, lvmPageSize);
    putLe64(page, lsn);
    dbSetPageHeader(page, objTable, pageIchp, "$Image_Copy_Header_Page$");
    IcHeader header{};
    // icbuLsn stays 0, and as no LSN is below 0, dbMarkChanged() marks nothing until a later reset
    // is stored. Without marks only a full backup will do, hence fullRequired.
    header.fullRequired = true;
    header.volHistLsn = le64(&record[32]);
    header.dumpTailLsn = le64(&record[40]);
    store(header, page);
    if (lvmWritePage(lvDb, dbIchpPage, page) == lvmOk) return 0;
    outDiagf(HERE, "Error formatting database ICHP.");
    return -1;
}

int icFormat()
{
    if (writeHeaderPage(pkNewPage().get(), 0, firstRecord()) != 0) return -1;
    writeRecord(firstRecord());
    return 0;
}

// For a lost page, the list of backups and the oldest record come from the restart record. For an
// old one, the restart record starts afresh, and it is stored only after the page has been
// written.
static int replaceHeaderPage(std::byte* page, bool isOld) REQUIRES(state.mutex)
{
    if (isOld) state.record = firstRecord();
    if (writeHeaderPage(page, logGetHeadLsn() - 1, state.record) != 0) return -1;
    if (isOld) writeRecord(state.record);
    outMsgf(IC_HEADER_REPLACED);
    return 0;
}

int icInit()
{
    const Locked lock(state.mutex);
    lvmReadRestartRecord(restartIc, state.record);
    state.running.reset();
    const PagePointer page = pkNewPage();
    const bool isLost = lvmReadPage(lvDb, dbIchpPage, page.get()) != lvmOk;
    // A lost page counts as current, so that only a page that was really read can be refused as
    // too new or replaced as old.
    const unsigned version = isLost ? headerVersion : le16(page.get() + 40);
    if (version > headerVersion) {
        outMsgf(DB_RESTART_UNKNOWN, version, headerVersion);
        return -1;
    }
    const bool isOld = version < headerVersion;
    if (!isOld && !lvmIsRestartRecordKnown(state.record, recordVersion)) return -1;
    if ((isLost || isOld) && replaceHeaderPage(page.get(), isOld) != 0) return -1;
    DBV->icbuLsn = load(page.get()).icbuLsn;
    return 0;
}

LogMode icGetLogMode()
{
    const Locked lock(state.mutex);
    return LogMode(le32(&state.record[4]));
}

bool icRollForwardBackupExists()
{
    const Locked lock(state.mutex);
    return LogMode(le32(&state.record[4])) == LogMode::rollForward && le64(&state.record[40]) != 0;
}

std::optional<IcBackupType> icGetRunningBackup()
{
    const Locked lock(state.mutex);
    return state.running;
}

// Gives the oldest LSN that backups still need; the head means that they hold back nothing. With
// the head at 9000, an oldest record of 5000 in roll-forward mode and a running backup from 4000,
// the result is 4000. Mode, oldest record and running backup are read under one lock, so that they
// belong together.
LogLsn icGetLogPinLsn()
{
    const LogLsn head = logGetHeadLsn();
    const Locked lock(state.mutex);
    const bool canRollForward = LogMode(le32(&state.record[4])) == LogMode::rollForward && le64(&state.record[40]) != 0;
    const LogLsn pin = canRollForward ? le64(&state.record[40]) : head;
    return state.running ? std::min(pin, state.backupTail) : pin;
}

static std::atomic<bool> isBackupCalledFor{false};
bool icExpectBackup(bool isCalledFor) { return isBackupCalledFor.exchange(isCalledFor); }
bool icIsBackupExpected() { return isBackupCalledFor || icIsBackupRunning(); }

static void pinLog(std::optional<IcBackupType> running, LogLsn tail)
{
    const Locked lock(state.mutex);
    state.running = running;
    state.backupTail = tail;
}

void icKeepLog(IcBackupType type, LogLsn tail) { pinLog(type, tail); }
void icReleaseLog() { pinLog({}, 0); }

// ---- The mode of the log -------------------------------------------------------------------------------------------

static IcRc changeHeader(const IcHeader& value, std::initializer_list<IcField> fields)
try {
    // One transaction covers all the fields, so they take effect together. If a field fails,
    // txn.end() is not reached.
    TmTxn txn(HERE);
    DbTxnDesc* const participant = dbParticipate(txn);
    if (!participant) return icFailed;
    participant->neverWaitsForLog = true;
    for (const IcField field : fields)
        if (const IcRc rc = icUpdateHeader(*participant, field, value)) return rc;
    return txn.end() == tmOk ? icOk : icFailed;
} catch (const DbPageLost&) {
    return icFailed;
}

// Zeros apart from fullRequired. The field list passed along with it decides which of these values
// are stored.
static IcHeader withoutBackup()
{
    IcHeader header{};
    header.fullRequired = true;
    return header;
}

IcRc icRequireFullBackup() { return changeHeader(withoutBackup(), {IcField::fullRequiredUndo}); }

IcRc icRecallBackups(const IcHeader& last)
{
    return changeHeader(
        last, {IcField::fullRequiredUndo, IcField::copyIdUndo, IcField::backupDate, IcField::snapshotSeriesUndo});
}

IcRc icEndRestore(const IcHeader& newest)
try {
    IcHeader header = icReadHeader();
    header.fullRequired = true;
    // The series must not fall back: with 4 in the page and 7 in `newest`, 7 is stored. The number
    // and the date stay those of the page.
    header.series = std::max(header.series, newest.series);
    header.snapshotSeries = std::max(header.snapshotSeries, newest.snapshotSeries);
    if (const IcRc rc = icRecallBackups(header)) return rc;
    // A separate transaction, so the series stays committed even if this one fails.
    return changeHeader(withoutBackup(), {IcField::dumpTailLsnUndo, IcField::volHistLsnUndo});
} catch (const DbPageLost&) {
    return icFailed;
}

static void setRecord(LogMode mode, bool underWay)
{
    const Locked lock(state.mutex);
    const bool isNew = LogMode(le32(&state.record[4])) != mode;
    putLe32(&state.record[4], static_cast<std::uint32_t>(mode));
    putLe32(&state.record[28], underWay);
    if (isNew) std::memset(&state.record[32], 0, 16); // older backups cannot be rolled forward
    writeRecord(state.record);
}

// A transaction changes the header page, and after its commit the restart record gets the new mode. If this is
// interrupted, the next start settles the difference.
IcRc icSetLogMode(LogMode mode)
{
    const DbMaintenance maintenance;
    if (!maintenance) return icBusy;
    const LogMode old = icGetLogMode();
    if (old == mode) return icOk;
    // Raises only the flag; as the mode is the same, the list of backups is kept. This has to be
    // stored before the header page changes, so that icSettleLogMode() can tell that there is
    // something to settle.
    setRecord(old, true);
    const IcRc rc = mode == LogMode::rollForward
                        ? icRequireFullBackup()
                        : changeHeader(withoutBackup(), {IcField::dumpTailLsnUndo, IcField::volHistLsnUndo});
    setRecord(rc == icOk ? mode : old, false);
    if (rc == icOk && mode == LogMode::normal) dbCheckpointAndWait();
    if (rc == icOk && mode == LogMode::rollForward) dbRequestCheckpoint();
    return rc;
}

int icCommitBackup(TmTxn& txn, bool isSnapshot)
{
    const LogMode mode = icGetLogMode();
    if (isSnapshot || mode == LogMode::normal) return txn.end();
    // If the process ends between the commit and the settling, the header page already has the new
    // backup's values while the restart record does not. The flag makes the next icSettleLogMode()
    // copy them over.
    setRecord(mode, true);
    const TmRc rc = txn.end();
    icSettleLogMode();
    return rc;
}

// Reads the stored record and not state.record, so its callers do not depend on icInit().
static std::array<std::byte, 80> readRecord()
{
    std::array<std::byte, 80> record;
    lvmReadRestartRecord(restartIc, record);
    return record;
}

bool icIsRollForwardLog() { return LogMode(le32(&readRecord()[4])) == LogMode::rollForward; }
LogLsn icGetLoggedBackups() { return le64(&readRecord()[32]); }

IcRestoredBackup icGetRestoredBackup()
{
    const std::array<std::byte, 80> record = readRecord();
    return {le32(&record[8]), le32(&record[12]), le32(&record[16])};
}

// state.record does not learn of this change. icInit() must read the record again before anything
// writes state.record back, or the numbers noted here are lost.
void icNoteRestoredBackup(const IcRestoredBackup& backup)
{
    std::array<std::byte, 80> record = readRecord();
    putLe32(&record[8], backup.logEpoch);
    putLe32(&record[12], backup.series);
    putLe32(&record[16], backup.number);
    writeRecord(record);
}

// Starts from a blank record, so icNoteRestoredBackup() has to come after it to have a lasting
// effect.
void icBeginRestoredLog(LogMode mode)
{
    std::array<std::byte, 80> record = firstRecord();
    putLe32(&record[4], static_cast<std::uint32_t>(mode));
    writeRecord(record);
}

void icSettleLogMode()
try {
    const IcHeader header = icReadHeader();
    {
        const Locked lock(state.mutex);
        if (le32(&state.record[28]) == 0) return;
        // If the header page has no dumpTailLsn and requires no full backup, the log's mode is normal.
        if (header.dumpTailLsn == 0 && !header.fullRequired)
            putLe32(&state.record[4], static_cast<std::uint32_t>(LogMode::normal));
        // The flag and the values go out in one write. If the header page is lost, this point is
        // not reached, and the flag stays up for a later call.
        putLe32(&state.record[28], 0);
        putLe64(&state.record[32], header.volHistLsn);
        putLe64(&state.record[40], header.dumpTailLsn);
        writeRecord(state.record);
    }
    dbRequestCheckpoint();
} catch (const DbPageLost&) { // reported already
}
