// Several threads read the pages of the database, and make verbs of their rows. All write to one stream.
#include "start/extract/tbextract.h"

#include <algorithm>

#include "accounts/settings.h"
#include "db/buf.h"
#include "db/dldump.h"
#include "kernel/pkthread.h"
#include "kernel/product.h"
#include "kernel/strings.h"
#include "messages/db.h"
#include "messages/export.h"
#include "messages/log.h"
#include "messages/output.h"
#include "output/format.h"
#include "output/outmsg.h"
#include "platform/clock.h"
#include "platform/mutex.h"
#include "session/verbs/verbs.h"
#include "start/extract/tbxirow.h"

// Looks up the tables to extract in the object directory, opens the stream, lets several threads
// turn leaf pages into data verbs, and closes the stream. Each thread has its own reader and
// buffer; they share the counter of the next page group, the totals and the stream. The stream's
// mutex keeps verbs whole and puts the begin verb of a table ahead of its rows. A bad page or row
// is counted and passed over, while a failed write ends the work of all threads.
static constexpr const char* directoryName = "$Object_Directory$";
// Limit for a reader's buffer in bytes; a data verb is closed and continued in a new one before it
// would grow past this.
static constexpr std::size_t largestWrite = 262'144;
static constexpr int processNumber = 1; // no other process runs at the same time

namespace
{
// The map is filled before the threads start. After that only hasBegun changes, so readers may
// look up entries without a lock.
struct Table : TbxiTable {
    bool hasBegun = false; // guarded by the stream's mutex
};
using Tables = std::map<std::string, Table, std::less<>>;

// Atomic because the readers add to them without holding the stream's mutex, while the progress
// report reads them.
struct Totals {
    std::atomic<std::uint64_t> records{0}, pages{0}, missing{0}; // missing: pages and rows
};

// A failure is final: once hasFailed is set, nothing more is written and each further call returns
// false, which is how the other readers learn that they must stop.
class Stream // of whole verbs, for all threads
{
public:
    Stream(IcOutput& output, const TbxiParms& parms, const Totals& totals)
        : output(output), parms(parms), totals(totals), told(start)
    {
    }
    bool begin();
    bool beginTable(std::string_view name, Table& table);
    bool put(std::span<const std::byte> verbs);
    bool end(const Tables& tables);
    void tellEnd();

private:
    PkMutex mutex{"&streamP->mutex"};
    bool write(std::span<const std::byte> verbs) REQUIRES(mutex);
    bool write(VerbBuilder& verb) REQUIRES(mutex) { return write(verb.finish()); }
    std::string timeNeeded() const;
    std::string megabytesPerHour() const REQUIRES(mutex);

    IcOutput& output;
    const TbxiParms& parms;
    const Totals& totals;
    // Must stay declared before told: the constructor sets told from it, and members are
    // initialised in the order of declaration.
    const std::uint64_t start = clockMonotonicNs();
    bool hasFailed GUARDED_BY(mutex) = false;
    std::uint32_t verbCount GUARDED_BY(mutex) = 0;
    std::uint64_t bytes GUARDED_BY(mutex) = 0, told GUARDED_BY(mutex); // told: the time of the last report
};
} // namespace

// ---- The stream ----------------------------------------------------------------------------------------------------

static constexpr std::uint64_t secondNs = 1'000'000'000;

std::string Stream::timeNeeded() const
{
    const auto seconds = static_cast<unsigned>((clockMonotonicNs() - start) / secondNs);
    // Hours, minutes and seconds: 3,725 seconds are shown as 1:02:05.
    return strFormat("%u:%.2u:%.2u", seconds / 3600, seconds / 60 % 60, seconds % 60);
}

std::string Stream::megabytesPerHour() const
{
    const double seconds = static_cast<double>(clockMonotonicNs() - start) / secondNs;
    // 1,048,576,000 bytes in 100 seconds are 1,000 MB, thus 36,000 MB per hour. The lower bound of
    // a millisecond prevents a division by zero.
    return outFmtFloat(static_cast<double>(bytes) / 1'048'576 * 3600 / std::max(seconds, 1e-3), 2);
}

bool Stream::write(std::span<const std::byte> verbs)
{
    static constexpr std::uint64_t quietNs = 300 * secondNs;
    if (hasFailed) return false;
    hasFailed = !output.write(verbs);
    if (hasFailed) return false;
    bytes += verbs.size();
    // Steps from header to header by the size stored in each. The buffer must therefore hold whole
    // verbs with final sizes, or the count sent at the end of the stream would be wrong.
    for (; !verbs.empty(); verbs = verbs.subspan(verbReadHeader(verbs.data()).size)) verbCount++;
    // Progress is told at most once in 300 seconds, and only when something is written.
    if (clockMonotonicNs() - told < quietNs) return true;
    told = clockMonotonicNs();
    outMsgf(DB_UPGRD_STATUS, parms.command, outFmtNumber64(totals.records), outFmtNumber64(totals.pages),
            outFmtNumber64(bytes), timeNeeded(), megabytesPerHour());
    return true;
}

bool Stream::begin()
{
    static constexpr std::uint8_t hasArchives = 0x80, hasContents = 0x40;
    std::byte features[16] = {};
    // Both flags set give 0xC0, archives alone 0x80; the other 15 bytes stay zero.
    features[0] = std::byte(parms.hasArchives * hasArchives | parms.hasNasContents * hasContents);
    const auto number = [](int value) { return static_cast<std::uint16_t>(value); };
    VerbBuilder verb(VB_BeginStream);
    verb.set(vb::BeginStream::constant12, 1)
        .set(vb::BeginStream::constant13, 2)
        .set(vb::BeginStream::features, features)
        .set(vb::BeginStream::start, localDate())
        .set(vb::BeginStream::serverName, admGetServerName())
        .set(vb::BeginStream::platform, product.platform)
        .set(vb::BeginStream::version, number(product.version))
        .set(vb::BeginStream::release, number(product.release))
        .set(vb::BeginStream::level, number(product.level))
        .set(vb::BeginStream::sublevel, number(product.sublevel));
    const Locked locked(mutex);
    return write(verb);
}

bool Stream::beginTable(std::string_view name, Table& table)
{
    const Locked locked(mutex);
    // The first reader to meet a page of the table writes the verb; the others wait for the mutex
    // and then find it done. They still have to learn of a failed stream, hence the result.
    if (table.hasBegun) return !hasFailed;
    const auto chosen = static_cast<int>(table.rule->columns.size());
    // If the rule picks columns, their number replaces the counts of the stored table.
    const TbHandle::Counts counts = chosen ? TbHandle::Counts{chosen, chosen, 0} : table.counts;
    const auto number = [](int value) { return static_cast<std::uint16_t>(value); };
    VerbBuilder verb(VB_BeginTable);
    verb.set(vb::BeginTable::version, 1)
        .set(vb::BeginTable::table, name)
        .set(vb::BeginTable::columns, number(std::min(counts.columns, table.rule->most) + table.rule->added))
        .set(vb::BeginTable::keyColumns, number(counts.keyColumns))
        .set(vb::BeginTable::partColumns, number(counts.partitionColumns));
    // Set even if the write then fails; hasFailed carries that failure to later callers.
    table.hasBegun = true;
    return write(verb);
}

bool Stream::put(std::span<const std::byte> verbs)
{
    const Locked locked(mutex);
    return write(verbs);
}

bool Stream::end(const Tables& tables)
{
    const Locked locked(mutex);
    // Tables end in reverse order of their names. One of which no filled leaf was met has no begin
    // verb, and so gets no end verb.
    for (auto table = tables.rbegin(); table != tables.rend(); ++table) {
        if (!table->second.hasBegun) continue;
        VerbBuilder verb(VB_EndTable);
        verb.set(vb::EndTable::version, 1).set(vb::EndTable::table, table->first);
        if (!write(verb)) return false;
    }
    VerbBuilder verb(VB_EndStream);
    // The closing verb counts itself, though it is not yet written: after 10 verbs it says 11.
    verb.set(vb::EndStream::version, 1).set(vb::EndStream::verbCount, verbCount + 1);
    return write(verb);
}

void Stream::tellEnd()
{
    const Locked locked(mutex);
    outMsgf(DB_UPGRD_DBREC_PROCED, parms.command, outFmtNumber64(totals.records));
    outMsgf(DB_UPGRD_DBPAGE_READ, parms.command, outFmtNumber64(totals.pages));
    outMsgf(DB_UPGRD_DBBYTES_WRITTEN, parms.command, outFmtNumber64(bytes));
    outMsgf(DB_UPGRD_ELAPSED_TIME, parms.command, timeNeeded());
    outMsgf(DB_UPGRD_THROUGHPUT, parms.command, megabytesPerHour());
}

// ---- One thread ----------------------------------------------------------------------------------------------------

namespace
{
class Reader
{
public:
    Reader(const TbxiParms& parms, Tables& tables, Stream& stream, Totals& totals)
        : tables(tables), stream(stream), totals(totals), pages(parms.command), row(parms.hasEventRetention)
    {
        verbs.reserve(largestWrite);
    }
    bool read(std::atomic<PageAddr>& next); // false: the stream has failed

private:
    bool put(PageAddr address, std::byte* page);
    bool putRows(const std::string& name, const Table& table, const TbNode& leaf, PageAddr address);
    void beginData(const std::string& name, PageAddr address, std::uint32_t sequence);
    void endData();
    bool flush();

    Tables& tables;
    Stream& stream;
    Totals& totals;
    DlPages pages;
    TbxiRow row;
    std::vector<std::byte> verbs;
    // Offsets rather than pointers, so they stay right if the vector moves its memory.
    std::size_t data = 0, rowsAt = 0; // where the last verb and its rows begin
    std::uint32_t rowCount = 0;
};
} // namespace

bool Reader::flush()
{
    // An empty buffer counts as written, without taking the mutex.
    const bool isWritten = verbs.empty() || stream.put(verbs);
    verbs.clear();
    return isWritten;
}

void Reader::beginData(const std::string& name, PageAddr address, std::uint32_t sequence)
{
    VerbBuilder verb(VB_TableData);
    // The rows follow directly after the name, so their offset is the length of the name. Row
    // count and rows length are not known yet; endData fills them in.
    verb.set(vb::TableData::version, 1)
        .set(vb::TableData::table, name)
        .set(vb::TableData::page, address)
        .set(vb::TableData::sequence, sequence)
        .set(vb::TableData::rowsOffset, static_cast<std::uint32_t>(name.size()));
    const std::span<const std::byte> head = verb.finish();
    data = verbs.size();
    // Copied at once, because the span refers to the local builder.
    verbs.insert(verbs.end(), head.begin(), head.end());
    rowsAt = verbs.size();
    rowCount = 0;
}

void Reader::endData()
{
    // Completes the verb in place. With data = 1000, rowsAt = 1060 and 5060 bytes in the buffer,
    // the rows take 4000 bytes and the verb 4060, so the header, too, must be written anew.
    putBe32(&verbs[data + vb::TableData::rowCount.offset], rowCount);
    putBe32(&verbs[data + vb::TableData::rowsLength.offset], static_cast<std::uint32_t>(verbs.size() - rowsAt));
    verbWriteHeader(&verbs[data], VB_TableData, verbs.size() - data);
    totals.records += rowCount;
}

bool Reader::putRows(const std::string& name, const Table& table, const TbNode& leaf, PageAddr address)
{
    static constexpr std::size_t longestHead = 66;
    // Makes room for the head before a verb is begun, so that the flush sends only finished verbs.
    if (verbs.size() + longestHead > largestWrite && !flush()) return false;
    std::uint32_t sequence = 0;
    beginData(name, address, sequence);
    for (int i = 0; i < leaf.numRecs(); i++) {
        const std::optional<TbBytes> encoded = row.encode(table, leaf, i);
        // No value means an unreadable row, which is counted as missing; an empty value means an
        // unwanted one, which is not.
        totals.missing += !encoded;
        if (!encoded || encoded->empty()) continue;
        // The 2 is for the length in front of the row. At 250,000 bytes a row of 12,800 would lead
        // to 262,802, so the verb is ended and the page goes on in another with the next sequence
        // number.
        if (verbs.size() + 2 + encoded->size() > largestWrite) {
            // Must come before the flush, since Stream::write relies on the size in the header.
            endData();
            if (!flush()) return false;
            beginData(name, address, ++sequence);
        }
        std::byte length[2];
        // Two bytes suffice, as a row has at most tbxiLongestRow bytes.
        putBe16(length, static_cast<std::uint16_t>(encoded->size()));
        verbs.insert(verbs.end(), length, length + 2);
        verbs.insert(verbs.end(), encoded->begin(), encoded->end());
        rowCount++;
    }
    // Also closes a verb without rows, if every row of the page was unwanted or unreadable.
    endData();
    totals.pages++;
    return true;
}

bool Reader::put(PageAddr address, std::byte* page)
{
    // A root is let through because in a small table it can itself be the leaf; the isLeaf test
    // below drops the others.
    const bool mayHaveRows = dbPageType(page) == pageLeaf || dbPageType(page) == pageRoot;
    if (dbObjType(page) != objTable || !mayHaveRows) return true;
    const TbNode leaf(page);
    // A damaged page is passed over with true, since false would mean a failed stream and end the
    // reader.
    if (leaf.fault() || dbObjName(page).empty()) {
        pages.skip(address);
        return true;
    }
    const auto table = tables.find(dbObjName(page));
    // A name not in the map belongs to a table that findTables has left out.
    if (table == tables.end() || !leaf.isLeaf() || leaf.isTemporary() || leaf.numRecs() == 0) return true;
    // The begin verb goes straight to the stream while the rows wait in this reader's buffer, so
    // it precedes them there.
    return stream.beginTable(table->first, table->second) && putRows(table->first, table->second, leaf, address);
}

bool Reader::read(std::atomic<PageAddr>& next)
{
    const auto visit = [this](PageAddr address, std::byte* page) { return put(address, page); };
    bool isWritten = true;
    // The atomic addition gives each group to one reader only: the first gets page 0, the next
    // dbSmpPages, and so on until the capacity is reached.
    for (PageAddr group; isWritten && (group = next.fetch_add(dbSmpPages)) < pages.capacity;)
        isWritten = pages.visitGroup(group, visit);
    totals.missing += pages.badPages;
    // Sends what is left in the buffer; without this the last rows of each reader would be lost.
    return isWritten && flush();
}

// ---- The whole extract ---------------------------------------------------------------------------------------------

// Whether the newer server needs the table: expiringObjects only if there can be archives that lack the date on which
// their retention has begun.
static bool isNeeded(TmTxnDesc* txn, const TbxiParms& parms, const std::string& table)
{
    if (table != expiringObjects.name) return true;
    RetentionVerified verified;
    // Any result but tbOk, an error included, keeps the table in the extract.
    return parms.hasEventRetention && retentionVerified.fetch(txn, verified) != tbOk;
}

static TbRc addTable(TmTxnDesc* txn, const TbxiParms& parms, const std::string& name, Tables& tables)
{
    const TbxiRule* const rule = tbxiFindRule(name);
    if (!rule) outMsgf(DB_UPGRD_EXTRACTDB_UNKNOWN_TABLE, parms.command, name);
    // An unknown table is reported but does not fail the extract.
    if (!rule || !rule->isExtracted || !isNeeded(txn, parms, name)) return tbOk;
    TbHandle* table;
    // Opened for its column counts, which the readers need to decode the rows.
    const TbRc rc = tbOpen(txn, name, table);
    if (rc)
        outMsgf(DIAG_TB_OPEN, HERE, rc.code, name);
    else
        tables[name] = {{rule, table->counts()}};
    return rc;
}

static bool findTables(const TbxiParms& parms, Tables& tables)
{
    TmTxn txn(HERE);
    TbHandle* directory;
    TbRc rc = tbOpen(txn, directoryName, directory);
    if (!rc) rc = tbSearchBounds(*directory, {});
    for (TbRow row; !rc && !(rc = tbFetchNext(*directory, row));)
        if (row[1].number() == objTable) rc = addTable(txn, parms, std::string(row[0].text()), tables);
    // The end of the directory shows as tbNotFound, so this code means success here.
    if (rc == tbNotFound) return true;
    outMsgf(DIAG_TB_FETCH, HERE, rc.code, directoryName);
    return false;
}

static bool readAll(const TbxiParms& parms, Tables& tables, Stream& stream, Totals& totals)
{
    std::atomic<PageAddr> next{0};
    const auto work = [&] { return Reader(parms, tables, stream, totals).read(next) ? 0 : 1; };
    std::vector<ThreadIndex> threads;
    // Counts from 1 because the calling thread reads, too: 4 threads means 3 new ones. If one
    // cannot be created, the others take over its share.
    for (int i = 1; i < parms.threads; i++)
        if (ThreadIndex thread; pkCreateThread("TbXiExtractRecordsThread", work, &thread) == 0)
            threads.push_back(thread);
    int failures = work();
    // All threads must be joined before the return, as they use `next` and `work` of this frame.
    for (const ThreadIndex thread : threads) failures += pkJoinThread(thread) != 0;
    return failures == 0;
}

static void tellTables(const TbxiParms& parms, const Tables& tables, const Totals& totals)
{
    // Reads hasBegun without the mutex, which is possible because the readers have ended by now.
    const auto begun = static_cast<std::uint32_t>(
        std::count_if(tables.begin(), tables.end(), [](const auto& table) { return table.second.hasBegun; }));
    const auto found = static_cast<std::uint32_t>(tables.size());
    outMsgf(DB_UPGRD_DBOBJ_FOUND, parms.command, found);
    outMsgf(DB_UPGRD_DBOBJ_PROCED, parms.command, begun);
    outMsgf(DB_UPGRD_DBOBJ_SKIPPED, parms.command, found - begun);
    outMsgf(DB_UPGRD_DBOBJ_FAILED, parms.command, static_cast<std::uint32_t>(totals.missing));
}

std::vector<std::byte> tbxiVolumeHeader()
{
    static constexpr std::uint32_t mark = 0x49584254, version = 1;
    std::vector<std::byte> header(12);
    // These three fields are little-endian, unlike the lengths and counts in the data verbs.
    putLe32(header.data(), mark);
    putLe32(&header[4], version);
    putLe32(&header[8], static_cast<std::uint32_t>(serverSeconds()));
    return header;
}

TbxiRc tbxiExtract(const TbxiParms& parms, IcOutput& output)
{
    outMsgf(XI_PROCESS_STARTED_CONSOLE, parms.command, "ADMINISTRATOR", processNumber);
    outMsgf(DL_DB_CHECKPOINT_START, parms.command);
    // Comes before the first page is read, so that the readers find the changed pages written.
    bufFullFlush();
    outMsgf(DL_DB_CHECKPOINT_END, parms.command);
    Tables tables;
    Totals totals;
    Stream stream(output, parms, totals);
    // Each step runs only if those before it succeeded: an unreadable directory leaves the output
    // untouched, and a failed reader leaves the stream without its end verbs.
    const bool isWritten =
        findTables(parms, tables) && stream.begin() && readAll(parms, tables, stream, totals) && stream.end(tables);
    // A failure outranks missing rows; incomplete is returned only for a stream that was written
    // to its end.
    const TbxiRc rc = !isWritten ? TbxiRc::failed : totals.missing > 0 ? TbxiRc::incomplete : TbxiRc::whole;
    outMsgf(rc == TbxiRc::whole ? DB_UPGRD_EXTRACTDB_ENDED_PROC : DB_UPGRD_EXTRACTDB_ENDED_ERROR, parms.command,
            processNumber);
    tellTables(parms, tables, totals);
    stream.tellEnd();
    return rc;
}
