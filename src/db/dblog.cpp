// Log records of the database: their header, how a transaction writes them, and the log space reserved for rollbacks.

#include "db/db_private.h"
#include "db/ic.h"
#include "kernel/check.h"
#include "kernel/pkthread.h"
#include "kernel/strings.h"
#include "platform/point.h"

// ---- Header --------------------------------------------------------------------------------------------------------

static constexpr std::size_t oldHeader = 40;

// Converts a record from before version 1.
static void convertOldRecord(std::span<const std::byte> old, std::vector<std::byte>& converted)
{
    // The caller has checked that the old header is complete. Fields without a source, such as
    // `updtLsn` at 40, stay zero.
    converted.assign(dbRecordHeader, std::byte{0});
    converted.insert(converted.end(), old.begin() + oldHeader, old.end());
    std::byte* const to = converted.data();
    to[0] = old[0];
    to[1] = old[1] | std::byte{recLongHeader};
    putLe16(to + 2, 1);
    // The fields change places: the Tsn goes from 24 to 4, the action from 2 to 16, the page from
    // 4 to 20, both LSNs together from 8 to 24, and the value from 36 to 48.
    std::memcpy(to + 4, &old[24], 12);
    std::memcpy(to + 16, &old[2], 2);
    std::memcpy(to + 20, &old[4], 4);
    std::memcpy(to + 24, &old[8], 16);
    std::memcpy(to + 48, &old[36], 4);
}

// Long records are packed. After type and flags comes a bit for each of the first `packedBytes` bytes, lowest bit
// first, set if the byte is not zero. Then come the bytes that are not zero, and the unchanged rest of the record.
static constexpr std::size_t packedBytes = 104, typeAndFlags = 2, packedHead = typeAndFlags + packedBytes / 8;

// Packs the first `packedBytes` bytes and removes them from the pieces.
static std::size_t pack(std::span<std::span<const std::byte>> pieces, std::byte* to)
{
    // The pieces must hold at least `packedBytes` bytes together, or the end of this array would
    // be read without having been set.
    std::byte from[packedBytes];
    std::size_t taken = 0;
    for (auto& piece : pieces) {
        const std::size_t more = std::min(piece.size(), packedBytes - taken);
        std::copy_n(piece.begin(), more, from + taken);
        piece = piece.subspan(more);
        taken += more;
    }
    to[0] = from[0];
    to[1] = from[1] | std::byte{recPacked};
    std::size_t size = packedHead;
    for (std::size_t i = 0; i < packedBytes; i += 8) {
        unsigned present = 0;
        // Type and flags are stored ahead of the bits, so their own two bits are skipped and stay
        // clear.
        for (std::size_t bit = i ? 0 : typeAndFlags; bit < 8; bit++) {
            const bool isPresent = from[i + bit] != std::byte{0};
            // Every byte is written, but `size` only moves on past those that are not zero, so the
            // next byte overwrites a zero. The bytes 5, 0, 7 leave 5, 7 and the bits 101.
            to[size] = from[i + bit];
            size += isPresent;
            present |= unsigned{isPresent} << bit;
        }
        to[typeAndFlags + i / 8] = std::byte(present);
    }
    return size;
}

static bool unpack(std::span<const std::byte> packed, std::vector<std::byte>& record)
{
    // Reverses pack. The input comes from the log, so a record that is shorter than its head, or
    // than its bits promise, gives false.
    if (packed.size() < packedHead) return false;
    record.assign(packedBytes, std::byte{0});
    record[0] = packed[0];
    record[1] = packed[1] & ~std::byte{recPacked};
    std::size_t at = packedHead;
    for (std::size_t i = 0; i < packedBytes; i++) {
        // The bits of type and flags are clear, so the two bytes set above are not overwritten.
        if ((packed[typeAndFlags + i / 8] >> (i % 8) & std::byte{1}) == std::byte{0}) continue;
        if (at == packed.size()) return false;
        record[i] = packed[at++];
    }
    record.insert(record.end(), packed.begin() + static_cast<std::ptrdiff_t>(at), packed.end());
    return true;
}

// These types carry the full header of `dbRecordHeader` bytes. The others have short layouts of
// their own, with only type and flags in common.
static bool hasHeader(std::uint8_t type)
{
    return type == recUpdate || type == recCompensation || type == recEnd || type == recEndNTA;
}

// Three little-endian words: the node, then the upper and the lower half of the number. The number
// 0x100000002 is stored as 1 and 2.
static Tsn tsnAt(const std::byte* at) { return {le32(at), std::uint64_t{le32(at + 4)} << 32 | le32(at + 8)}; }

void dbPutTsn(std::byte* at, const Tsn& tsn)
{
    putLe32(at, tsn.node);
    putLe32(at + 4, static_cast<std::uint32_t>(tsn.number >> 32));
    putLe32(at + 8, static_cast<std::uint32_t>(tsn.number));
}

// `all` and `body` don't own their bytes: they point into the logged record or, if it was unpacked
// or converted, into `converted`. Both must live as long as the parsed record is used.
bool DbLogRecord::parse(const LogRecord& record, std::vector<std::byte>& converted)
{
    all = record.body;
    lsn = record.lsn;
    if (all.size() < 4) return false;
    type = DbRecordType(all[0]);
    flags = std::uint8_t(all[1]);
    if (!hasHeader(type)) {
        // The types in this range have the Tsn at offset 4, as dbPutTsn places it for writeTxn and
        // writeMove.
        if (type >= recTrans && type <= recDealloc && all.size() >= 16) tsn = tsnAt(&all[4]);
        return true;
    }
    if (flags & recPacked) {
        if (!unpack(all, converted)) return false;
        all = converted;
        // Read again, since unpacking has cleared recPacked.
        flags = std::uint8_t(all[1]);
    }
    if (!(flags & recLongHeader)) {
        if (all.size() < oldHeader) return false;
        convertOldRecord(all, converted);
        all = converted;
        flags |= recLongHeader;
    }
    if (all.size() < dbRecordHeader) return false;
    const std::byte* const at = all.data();
    tsn = tsnAt(at + 4);
    action = le16(at + 16);
    page = le32(at + 20);
    prevLsn = le64(at + 24);
    undoNextLsn = le64(at + 32);
    updtLsn = le64(at + 40);
    value = le32(at + 48);
    body = all.subspan(dbRecordHeader);
    return true;
}

// ---- Writing -------------------------------------------------------------------------------------------------------

// The size of the log records for undoing a change. Restoring a row may need splits.
static std::uint64_t undoSize(std::uint16_t action, std::size_t size)
{
    // A record of 184 bytes counts as 200, or as 800 for actExtDelete.
    return (size + 16) * (action == actExtDelete ? 4 : 1);
}

static LogLsn writeRecord(DbTxnDesc& txn, std::byte* header, LogPieces body) REQUIRES(txn.latch)
{
    static constexpr std::size_t mostPieces = 8;
    std::span<const std::byte> pieces[mostPieces] = {{header, dbRecordHeader}};
    // The first of the eight places belongs to the header, so a body can have seven pieces at
    // most.
    KORB_CHECK(body.size() < mostPieces, "DBLOG097");
    std::copy(body.begin(), body.end(), pieces + 1);
    std::size_t size = dbRecordHeader;
    for (const auto& piece : body) size += piece.size();

    header[1] |= std::byte{recLongHeader};
    putLe16(header + 2, 1);
    dbPutTsn(header + 4, txn.tsn);
    // Links the record to the transaction's previous one. A rollback and moveRecords follow this
    // chain backwards; it ends at 0.
    putLe64(header + 24, txn.lastLsn);
    std::byte packed[packedHead + packedBytes];
    // Shorter records are not packed, because pack needs 104 bytes. If 30 of the bytes from 2 to
    // 103 are not zero, a record of 200 bytes shrinks to 15 + 30 + 96 = 141. Without any zeros it
    // grows by 13 bytes, for which `packed` has room.
    if (size >= packedBytes) pieces[0] = {packed, pack(pieces, packed)};
    const LogLsn lsn = logWriteRecord(logDb, LogPieces(pieces, body.size() + 1));
    txn.lastLsn = lsn;
    if (txn.minLsn == 0) txn.minLsn = lsn;
    txn.logRecs++;
    // The unpacked size is counted, so the sums for undoing and for moving don't depend on how
    // well a record packs.
    txn.logBytes += size;
    if (std::uint8_t(header[1]) & recUndo) txn.undoBytes += undoSize(le16(header + 16), size);
    // The latch is still held here, so this may only request a checkpoint and not wait for it: the
    // checkpoint thread needs the same latch to list the transaction.
    dbNoteLogged(lsn);
    return lsn;
}

void dbLogChange(DbTxnDesc& txn, BufPage& page, const DbChange& change, LogPieces body)
{
    dbMarkChanged(txn, page);
    std::byte header[dbRecordHeader] = {};
    header[0] = std::byte{change.undone ? recCompensation : recUpdate};
    // A compensation never gets recUndo, so a rollback that is itself interrupted doesn't undo
    // what it has undone.
    header[1] = std::byte(recRedo | (change.canUndo && !change.undone ? recUndo : 0));
    putLe16(header + 16, change.action);
    putLe32(header + 20, page.address());
    // Tells where the rollback goes on. After undoing a record whose prevLsn is 200, the
    // compensation names 200, and the undone record is passed over.
    putLe64(header + 32, change.undone ? change.undone->prevLsn : 0);
    // The page's LSN before this change; page.changed replaces it below with that of the new
    // record.
    putLe64(header + 40, page.lsn());
    putLe32(header + 48, change.value);
    const Locked lock(txn.latch);
    page.changed(writeRecord(txn, header, body));
    if (change.action == actDeallocPage && !change.undone) txn.deallocs.pop_back(); // the list's last page is free now
}

void dbLogPageImage(DbTxnDesc& txn, BufPage& page, DbAction action, const DbLogRecord* undone)
{
    // Zeros at the end of the page are not logged, though at least 32 bytes are. Whoever applies
    // the image must take the missing bytes as zero.
    std::size_t size = dbLoggedSize;
    while (size > 32 && page.data()[dbLoggedFrom + size - 1] == std::byte{0}) size--;
    const std::span<const std::byte> image[] = {{page.data() + dbLoggedFrom, size}};
    dbLogChange(txn, page, {action, 0, undone == nullptr, undone}, image);
}

static void writeEnd(DbTxnDesc& txn, DbRecordType type, LogLsn undoNext) REQUIRES(txn.latch)
{
    std::byte header[dbRecordHeader] = {};
    header[0] = std::byte{type};
    putLe32(header + 20, dbNullPage);
    putLe64(header + 32, undoNext);
    writeRecord(txn, header, {});
    // Only recEnd ends the transaction. A compensation or recEndNTA written here leaves it open.
    txn.hasEnded = type == recEnd;
}

void dbWriteEnd(DbTxnDesc& txn)
{
    const Locked lock(txn.latch);
    writeEnd(txn, recEnd, 0);
}

// Logs a compensation that changes no page.
void dbLogUndone(DbTxnDesc& txn, LogLsn undoNext)
{
    const Locked lock(txn.latch);
    writeEnd(txn, recCompensation, undoNext);
}

// Logs the freed pages, then the end.
void dbWriteEndOf(DbTxnDesc& txn, int savePoint, LogLsn undoNext)
{
    // The latch is held from the first freed page to the end record, so a checkpoint lists the
    // transaction either before or after all of them.
    const Locked lock(txn.latch);
    bool freesPages = false;
    for (DbTxnDesc::Dealloc& dealloc : txn.deallocs) {
        // Pages freed before the save point belong to an outer part, which may still be rolled
        // back.
        if (dealloc.savePoint < savePoint) continue;
        dbLogDealloc(txn, dealloc.page, false);
        // From now on checkpoints list the page as well, see writeTxn.
        dealloc.isCertain = freesPages = true;
    }
    const bool commits = savePoint == 0;
    // A commit that frees pages may not write recEnd yet, because the pages still have to be
    // freed. With save point 0 and no pages it is recEnd, with one page recEndNTA.
    writeEnd(txn, commits && !freesPages ? recEnd : recEndNTA, undoNext);
    txn.commitLogged |= commits;
}

// ---- Reading -------------------------------------------------------------------------------------------------------

int dbReadLogRecord(DbTxnDesc& txn, LogLsn lsn, LogRecord& record)
{
    const LogLsn asked = lsn;
    {
        // Held only for the look into the moves, not while the log is read.
        const Locked lock(txn.latch);
        for (const DbTxnDesc::LsnMove& move : txn.moves)
            if (move.from == lsn) lsn = move.to;
    }
    const int rc = logReadRecord(lsn, record);
    record.lsn = asked; // the chain refers to the record by its old LSN
    return rc;
}

// ---- Room ----------------------------------------------------------------------------------------------------------

// Log space is granted in steps. A checkpoint may have to list every page of the buffer pool.
static constexpr std::uint64_t stretch = 64 * 1024;
static constexpr std::uint64_t bytesOfSplit = 6 * 1024; // a restored row may split its leaf
static PkMutex granting("granted log space");
// The sum of what all transactions and all DbSpareLog objects hold. It must change by the same
// amounts as their own counts, or log space would stay reserved for nobody.
static std::uint64_t grantedToAll GUARDED_BY(granting) = 0;
static std::atomic<int> delayMs{0};

void dbSetTxnDelay(int milliseconds) { delayMs = std::clamp(milliseconds, 0, 1000); }

// Room kept back for a backup while the log isn't in normal mode. With 100 maps and 50 changed
// pages it is 65,536 + 25 * 1,000 = 90,536 bytes, but no more than an eighth of the log.
static std::uint64_t bytesForBackup()
{
    static constexpr std::uint64_t bytesOfMap = 1000;
    if (icGetLogMode() == LogMode::normal) return 0;
    const std::uint64_t maps = std::min(DBV->capacity / dbSmpPages, DBV->changedPages / 2);
    return std::min(stretch + maps * bytesOfMap, std::uint64_t{logQuerySpace().usablePages} * lvmPageSize / 8);
}

static bool grant(std::uint64_t bytes, bool isForBackup = false)
{
    // No more pages can be changed at once than the pool has frames or the database has pages, so
    // the smaller number limits what a checkpoint lists.
    const std::uint64_t pages = std::min(bufGetStats().frames, DBV->capacity.load());
    const std::uint64_t kept = pages * bufBytesInLog + (isForBackup ? 0 : bytesForBackup());
    const Locked lock(granting);
    const std::uint64_t all = grantedToAll + bytes + kept;
    // The log is told the whole sum, not the increase. `grantedToAll` only rises after success, so
    // a refusal leaves nothing to take back.
    if (POINT("db.log.grant") || !logReserve(all / 256, all)) return false;
    grantedToAll += bytes;
    return true;
}

// The log itself isn't told; the next grant passes it the smaller sum.
static void returnGrant(std::uint64_t bytes)
{
    const Locked lock(granting);
    grantedToAll -= bytes;
}

// The grant is tried last, so that a refusal by the other two conditions leaves nothing reserved.
// The owner must look at `granted`, as the constructor reports no failure.
DbSpareLog::DbSpareLog(std::uint64_t bytes)
    : bytes(bytes), granted(!dbInRecovery() && !POINT("db.log.spare") && grant(bytes))
{
}

DbSpareLog::~DbSpareLog()
{
    if (granted) returnGrant(bytes);
}

// Called before a change is logged. It makes sure that the transaction could still be rolled back
// after writing `bytes` more, so the space for undoing is reserved before it is needed.
bool dbLogRoom(DbTxnDesc& txn, std::size_t bytes)
{
    static constexpr std::uint64_t leftToCheckpoints = 512 * 1024;
    // A rollback must not be refused. It uses the space that was granted along with the changes.
    if (txn.inRollback || dbInRecovery()) return true;
    if (tmIsCondemned(txn.tid) || !dbMayChange(txn)) return false;
    const std::uint64_t forSplits = txn.removed.leavesWithGaps * bytesOfSplit;
    // With 100,000 bytes for undoing, no splits and 16,384 bytes to write, 181,920 are needed. If
    // 131,072 are granted, `more` is 116,384 and the new total 247,456, one stretch above the
    // need, so that the next calls return at once.
    const std::uint64_t needed = txn.undoBytes + forSplits + bytes + stretch, granted = txn.grantedBytes;
    if (needed <= granted) return true;
    if (const int delay = delayMs; delay > 0 && !txn.neverWaitsForLog && !txn.isVital) {
        pkDelayThread(static_cast<std::uint32_t>(delay));
        logCheckTxnDelay();
        // Asked again, as the transaction may have been condemned during the delay.
        if (tmIsCondemned(txn.tid)) return false;
    }
    const std::uint64_t more = needed + stretch - granted;
    // `keptFrom` is read before each attempt. Space that others gain between the refusal and
    // dbReclaimLog then counts as a gain, and the grant is tried again.
    for (LogLsn keptFrom = logKeptFrom(); !grant(more, txn.neverWaitsForLog); keptFrom = logKeptFrom()) {
        // A vital transaction goes on without a grant as long as 512 KiB remain for checkpoints,
        // which are what can free the log.
        if (txn.isVital && logCanSpare(needed + leftToCheckpoints)) return true;
        // If nothing can be reclaimed, a transaction that never waits goes on without a grant, and
        // others fail.
        if (!dbReclaimLog(txn, keptFrom)) return txn.neverWaitsForLog;
    }
    txn.grantedBytes += more;
    logCheckTxnDelay();
    return true;
}

// The exchange empties the count in the same step, so a second call returns nothing twice.
void dbReturnLogRoom(DbTxnDesc& txn) { returnGrant(txn.grantedBytes.exchange(0)); }

// ---- Texts ---------------------------------------------------------------------------------------------------------

static const char* typeName(DbRecordType type)
{
    // The position is the value of the type, so the order must follow DbRecordType.
    static constexpr const char* names[] = {"Unknown",     "Update",    "Compensation",    "Prepare",        "End",
                                            "EndNTA",      "BeginCkpt", "EndCkpt",         "Trans",          "LsnMap",
                                            "DeallocPage", "DirtyPage", "ImageCopySeries", "ImageCopyVolume"};
    return type < std::size(names) ? names[type] : names[0];
}

std::string dbDescribeLogRecord(const LogRecord& logged)
{
    DbLogRecord record;
    std::vector<std::byte> converted;
    if (!record.parse(logged, converted)) return "Unknown";
    std::string text = std::string("Type=") + typeName(record.type);
    const auto add = [&](const char* format, auto... values) { text += strFormat(format, values...); };
    const auto lsn = [](LogLsn value) { return logLsnToString(value); };
    add(", Flags=%.2X", record.flags);
    const std::byte* const at = record.all.data();
    // parse promises only four bytes for types without the full header, so each layout checks its
    // length before its fields are read.
    if (record.type == recDirtyPage && record.all.size() >= 16) {
        add(", Page=%u, RecLsn=%s", le32(at + 4), lsn(le64(at + 8)).c_str());
    } else if (record.type == recTrans && record.all.size() >= 40) {
        add(", Tsn=%s, LastLsn=%s, MinLsn=%s, MaxLsn=%s", tmFormatTsn(record.tsn).c_str(), lsn(le64(at + 16)).c_str(),
            lsn(le64(at + 24)).c_str(), lsn(le64(at + 32)).c_str());
    } else if (record.type == recLsnMap && record.all.size() >= 32) {
        add(", Tsn=%s, OldLsn=%s, NewLsn=%s", tmFormatTsn(record.tsn).c_str(), lsn(le64(at + 16)).c_str(),
            lsn(le64(at + 24)).c_str());
    } else if (record.type == recDealloc && record.all.size() >= 20) {
        add(", Tsn=%s, PageAddr=%u", tmFormatTsn(record.tsn).c_str(), le32(at + 16));
    }
    if (!hasHeader(record.type)) return text + icFormatIcLogRecord(record);

    // Only updates and compensations have an action. An action outside the table gives no row, and
    // the text then leaves out action, page and UpdtLsn.
    const DbActionRow* const action =
        record.type <= recCompensation && record.action < actCount ? &dbActions[record.action] : nullptr;
    if (action) add(", Action=%s, Page=%u", action->name ? action->name : "Unknown", record.page);
    add(", Tsn=%s, PrevLsn=%s", tmFormatTsn(record.tsn).c_str(), lsn(record.prevLsn).c_str());
    if (record.undoNextLsn != 0) add(", UndoNextLsn=%s", lsn(record.undoNextLsn).c_str());
    if (action) add(", UpdtLsn=%s", lsn(record.updtLsn).c_str());
    if (action && action->describe) text += " ===> " + action->describe(record);
    return text;
}
