// Log records at a restore: the changes that a backup lacks are repeated on its pages, and those of transactions that
// were open when it was taken are taken back.
#include "db/db.h"
#include "db/db_private.h"
#include "db/ic.h"
#include "messages/log.h"
#include "output/check.h"
#include "output/outmsg.h"
#include "output/trace.h"

// ---- Repeating -----------------------------------------------------------------------------------------------------

// The log does not tell of the maps that an extension has made. In their place stand new ones, whose first change tells
// what they must look like.
static bool isOfNewMap(const DbLogRecord& record, const bufPage& page)
{
    return record.page % dbSmpPages == 0 && page.lsn() == 0;
}

void IcRedoLogRecord(const DbLogRecord& record)
{
    if (record.type > recCompensation || !(record.flags & recRedo) || record.page >= DBV->capacity) return;
    const bool isWhole = dbIsWholePage(record);
    bufPage page = bufLatchPage(record.page, isWhole ? BufMode::fresh : BufMode::exclusive);
    if (!isWhole && page.lsn() >= record.lsn) return;
    if (isOfNewMap(record, page)) putLe64(page.data(), record.updtLsn);
    TRACE(ICLOG, "REDO: Redo of page=%u by Lsn=%s\n", record.page, logLsnToString(record.lsn).c_str());
    if (!dbRedoOnPage(record, page)) pkException("ICLOG106");
}

void IcOnlineMediaRedo(logLsn from)
{
    static constexpr std::uint64_t progressEvery = 4096;
    LogScan scan(from, logGetHeadLsn());
    LogRecord logged;
    std::vector<std::byte> converted;
    for (std::uint64_t count = 1; scan.next(logged); count++) {
        if (count % progressEvery == 0) outMsgf(IC_RESTORE_LOGREC_PROGRESS, count);
        if (logged.owner != logDb) continue;
        DbLogRecord record;
        KORB_CHECK(record.parse(logged, converted), "ICLOG107");
        if (!(record.flags & recMoved)) IcRedoLogRecord(record); // a moved record's change was there before
    }
}

// ---- Taking back ---------------------------------------------------------------------------------------------------

IcRestoredTxns::IcRestoredTxns() { DBV->inRecovery = true; }

// Their ends are logged, or the next restart would look for records that only the backup has.
IcRestoredTxns::~IcRestoredTxns()
{
    for (auto& [tsn, txn] : txns) {
        tmTxnDesc* const tid = txn->tid;
        if (txn->lastLsn != 0) dbWriteEnd(*txn);
        txn.reset();
        tmAbort(tid);
    }
    DBV->inRecovery = false;
}

void IcRestoredTxns::undo(const DbLogRecord& record)
{
    if (record.type != recUpdate || !(record.flags & recUndo)) return;
    KORB_CHECK(record.action < actCount && dbActions[record.action].undo, "ICLOG6773");
    std::unique_ptr<dbTxnDesc>& txn = txns[record.tsn];
    if (!txn) {
        tmTxnDesc* tid;
        KORB_CHECK(tmResurrectTxn(record.tsn, tid) == tmOk, "DBTXN6689");
        txn = std::make_unique<dbTxnDesc>(tid);
        txn->inRollback = true;
    }
    TRACE(ICLOG, "UNDO: Undo of page=%u by Lsn=%s.\n", record.page, logLsnToString(record.lsn).c_str());
    dbActions[record.action].undo(*txn, record);
}

// ---- Texts ---------------------------------------------------------------------------------------------------------
//
// Both kinds begin with 24 bytes. The newest series of backups: 8 series, 12 number, 16 backups, 20 volumes, then an
// LSN for each backup. The volumes of one backup: 12 length of the device class, 16 streams, 20 items, then the class
// and the items. These are volumes, or with flag 2 the LSNs of further such records.

static constexpr std::size_t headSize = 24, seriesEntries = 33, volumeHead = 12;

static std::string lsnItem(std::size_t index, std::span<const std::byte> at)
{
    return ", Lsn[" + std::to_string(index) + "]=" + logLsnToString(le64(at.data()));
}

static std::string formatSeries(std::span<const std::byte> record)
{
    const auto number = [&](std::size_t at) { return std::to_string(le32(&record[at])); };
    std::string text =
        ", SeriesId=" + number(8) + "." + number(12) + ", IcCount=" + number(16) + ", VolCount=" + number(20);
    record = record.subspan(headSize);
    for (std::size_t i = 0; i < seriesEntries && record.size() >= 8; i++, record = record.subspan(8))
        if (le64(record.data()) != 0) text += lsnItem(i, record);
    return text;
}

static std::string_view textOf(std::span<const std::byte> bytes)
{
    return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

static std::string formatVolumes(std::span<const std::byte> record)
{
    const bool hasLsns = (std::uint8_t(record[1]) & 2) != 0;
    const std::size_t classLength = le32(&record[12]), streams = le32(&record[16]), items = le32(&record[20]);
    std::string text = ", Length=" + std::to_string(le32(&record[8])) + ", ClassLength=" + std::to_string(classLength);
    record = record.subspan(headSize);
    if (classLength > record.size()) return text;
    text += ", ClassName=" + std::string(textOf(record.first(classLength))) +
            ", StreamCount=" + std::to_string(streams) + ", ItemCount=" + std::to_string(items);
    record = record.subspan(classLength);
    unsigned stream = 0, position = 0;
    for (std::size_t i = 0; i < items && record.size() >= (hasLsns ? 8 : volumeHead); i++) {
        if (hasLsns) {
            text += lsnItem(i, record);
            record = record.subspan(8);
            continue;
        }
        const std::size_t size = volumeHead + le16(record.data());
        if (size > record.size()) break;
        position = le16(&record[2]) == stream ? position + 1 : 1;
        stream = le16(&record[2]);
        text += ", Volume[" + std::to_string(stream) + "," + std::to_string(position) +
                "]=" + std::string(textOf(record.subspan(volumeHead, size - volumeHead))) + " (" +
                std::to_string(le32(&record[4])) + "," + std::to_string(le32(&record[8])) + ")";
        record = record.subspan(size);
    }
    return text;
}

std::string icFormatIcLogRecord(const DbLogRecord& record)
{
    if (record.all.size() < headSize) return {};
    if (record.type == recIcSeries) return formatSeries(record.all);
    return record.type == recIcVolume ? formatVolumes(record.all) : std::string();
}
