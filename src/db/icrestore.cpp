/*
 * Reads a backup stream in its fixed order: header, page records, closing record of the pages,
 * redo records with their closing record, undo records, trailer. readContent() comes first, since
 * the page checks use the database size it finds, and readPages() leaves the reader where
 * readLog() continues. On the way to the database, pages pass through PageWriter, which writes
 * batches while further ones are read; without it the same path only checks the backup. A record
 * of an unexpected type is reported as damage.
 */
#include "db/icrestore.h"

#include "db/db_private.h"
#include "kernel/pipeline.h"
#include "messages/log.h"
#include "output/outmsg.h"
#include "platform/clock.h"

bool IcRestore::demand(bool isSound)
{
    if (!isSound) input.tellDamaged();
    return isSound;
}

bool IcRestore::readContent()
{
    if (!reader.next() || !demand(reader.type == IcRecordType::header)) return false;
    return demand(icGetContent(reader.items[0].bytes, content) && content.databaseVersion <= DbRestart().version);
}

namespace
{
struct Batch {
    CheckedBuffer buffer{HERE, icLargestData};
    std::vector<LvmPage> pages;
    bool hasFailed = false;
};

class PageWriter // writes several batches at once while the next ones are read
{
public:
    bool add(std::vector<LvmPage> pages, IcRecordReader& reader) // false after a message: an earlier write has failed
    {
        // write() names pages[0] in its message, so a batch needs at least one page.
        if (pages.empty()) return true;
        Batch& batch = line.next();
        // A batch comes back from the pipeline with the result of its earlier write, so a failure
        // may show only some batches later; end() collects the results still outstanding.
        if (batch.hasFailed) return false;
        batch.pages = std::move(pages);
        // The batch takes over the buffer that its pages were read into, and the reader goes on
        // with the batch's old one, so that reading does not overwrite data still to be written.
        reader.exchangeBuffer(batch.buffer);
        line.give();
        return true;
    }
    bool end()
    {
        bool hasFailed = false;
        while (const Batch* const batch = line.left()) hasFailed |= batch->hasFailed;
        return !hasFailed;
    }

private:
    static void write(Batch& batch)
    {
        batch.hasFailed = lvmBatchWrite(lvDb, batch.pages) != lvmOk;
        if (batch.hasFailed)
            outDiagf(HERE, "Pages from %u on could not be written to the database.", batch.pages[0].page);
    }
    Pipeline<Batch> line{"IcPageWriter", 4, 12, write};
};
} // namespace

std::vector<LvmPage> IcRestore::wantedPages() const
{
    std::vector<LvmPage> pages;
    // Both bounds are inclusive: with 10 to 20, a record of pages 8, 10 and 25 gives just page 10.
    for (std::size_t i = 0; i < reader.pages.size(); i++)
        if (const PageAddr page = reader.pages[i]; page >= firstPage && page <= lastPage)
            pages.push_back({page, reader.page(i)});
    return pages;
}

bool IcRestore::nextPages(bool areWanted)
{
    if (!reader.next(areWanted)) return false;
    const auto exists = [this](PageAddr page) { return page < content.databasePages; };
    return demand(reader.type != IcRecordType::pages || std::all_of(reader.pages.begin(), reader.pages.end(), exists));
}

bool IcRestore::readPages(bool toDatabase)
{
    static constexpr std::uint64_t quietNs = 30'000'000'000;
    std::uint64_t told = clockMonotonicNs();
    std::uint32_t count = 0;
    std::optional<PageWriter> writer;
    if (toDatabase) writer.emplace();
    for (;;) {
        if (!nextPages(toDatabase)) return false;
        if (reader.type != IcRecordType::pages) break;
        if (writer && !writer->add(wantedPages(), reader)) return false;
        count += static_cast<std::uint32_t>(reader.pages.size());
        if (clockMonotonicNs() - told < quietNs) continue;
        told = clockMonotonicNs();
        outMsgf(IC_RESTORE_DB_PROGRESS, count, content.copiedPages);
    }
    // The writer is waited for here, because completion may be told only when the last batches
    // have been written.
    if (!demand(reader.type == IcRecordType::pagesEnd) || (writer && !writer->end())) return false;
    endLsn = le64(&reader.items[0].bytes[8]);
    if (toDatabase) outMsgf(IC_RESTORE_DATA_COMPLETE, count, content.id.series, content.id.number);
    return true;
}

// Reads log records of this type, up to the first record of another type.
template <typename Use>
static bool forEachRecord(IcInput& input, IcRecordReader& reader, IcRecordType type, const Use& use)
{
    std::vector<std::byte> converted;
    while (reader.next()) {
        // The reader now holds the first record of another type, which the caller must check.
        // Running out of records before that is a failure.
        if (reader.type != type) return true;
        for (const IcRecordReader::Item& item : reader.items) {
            const LogRecord logged{item.lsn, logDb, {item.bytes.begin(), item.bytes.end()}};
            DbLogRecord record;
            if (!record.parse(logged, converted)) {
                input.tellDamaged();
                return false;
            }
            use(record);
        }
    }
    return false;
}

bool IcRestore::repeat(Log use)
{
    if (use != Log::check) outMsgf(IC_SEQ_MEDIA_REDO_PASS);
    return forEachRecord(input, reader, IcRecordType::redo,
                         [use](const DbLogRecord& record) {
                             if (use != Log::check) icRedoLogRecord(record);
                         }) &&
           demand(reader.type == IcRecordType::redoEnd);
}

bool IcRestore::takeBack(Log use)
{
    // The records are read and parsed even if nothing is undone, because readLog() then expects
    // the reader to have reached the trailer.
    if (use != Log::complete) return forEachRecord(input, reader, IcRecordType::undo, [](const DbLogRecord&) {});
    outMsgf(IC_SEQ_MEDIA_UNDO_PASS);
    // Its destructor ends the transactions, after the last record was undone or after reading
    // failed.
    IcRestoredTxns txns;
    return forEachRecord(input, reader, IcRecordType::undo, [&txns](const DbLogRecord& record) { txns.undo(record); });
}

bool IcRestore::readLog(Log use)
{
    return repeat(use) && takeBack(use) && demand(reader.type == IcRecordType::trailer);
}
