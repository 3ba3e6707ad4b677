// Reads records: single ones for rollbacks, and many for recovery and backups.
#include <algorithm>
#include <optional>

#include "kernel/atend.h"
#include "kernel/check.h"
#include "log/log_private.h"
#include "messages/log.h"
#include "output/outmsg.h"
#include "platform/clock.h"

// Finds log records by LSN and hands them out whole, even when they span pages. Single records go
// through findPage, which looks in the ring, then in the cache LOGV->pagesRead, and last reads a
// group of 16 pages; a LogReadBack adds threads that fetch older groups in advance. A LogScan
// instead reads batches from the volume into buffers of its own and keeps its position in
// LOGV->scans. Both parse pages with Place. LOGV->mutex guards the shared state and is released
// during reads, so a pointer into the cache must not be used after that.
static double millisecondsSince(std::uint64_t startNs)
{
    return static_cast<double>(clockMonotonicNs() - startNs) / 1'000'000;
}

namespace
{
// A position among the records of one page.
class Place
{
public:
    explicit Place(std::byte* bytes) : page(bytes), base(logPageLsn(page.pageLsn())), end(page.pageLsn() - base) {}
    void goTo(std::size_t to) { offset = to; }
    void goToFirstRecord() { offset = page.firstRec() == logNoRecord ? end : logPageHeader + page.firstRec(); }
    LogLsn lsn() const { return base + offset; }
    bool isAfterMount() const { return (page.status() & logAfterMount) != 0; }
    std::size_t left() const { return offset < end ? page.usedBetween(offset, end) : 0; }

    // Reads the header of a record. False: no record begins at this position.
    bool takeHeader(LogRecordHeader& header)
    {
        std::byte bytes[LogRecordHeader::size];
        // A header does not cross into the next page, so fewer bytes than a header needs mean that
        // no record begins here.
        if (offset < logPageHeader || left() < sizeof bytes) return false;
        const LogLsn here = lsn();
        offset = page.copyOut(offset, bytes);
        return header.load(bytes) && header.lsn == here;
    }
    // Copies the rest of a record, as far as this page has it.
    void take(std::span<std::byte>& rest)
    {
        // What this page lacks stays in rest, so a caller goes on in the next page until rest is
        // empty.
        const std::size_t size = std::min(rest.size(), left());
        offset = page.copyOut(offset, rest.first(size));
        rest = rest.subspan(size);
    }
    // A record that runs past the page leaves the place at the end; the next page's
    // goToFirstRecord then steps over its remainder.
    void skip(std::size_t size) { offset = size < left() ? page.skip(offset, size) : end; }

private:
    LogPage page;
    LogLsn base = 0;
    std::size_t end = 0, offset = logPageHeader;
};
} // namespace

// ---- Single records ------------------------------------------------------------------------------------------------
//
// A page found in memory is valid until the mutex is released.

static bool isPage(std::byte* bytes, LogLsn base) { return bytes && logPageLsn(LogPage(bytes).pageLsn()) == base; }

// Pages whose numbers differ by a multiple of the cache's size share a place, so callers check
// with isPage what they found.
static PagePointer& cachePlace(LogLsn base) { return LOGV->pagesRead[logPageNumber(base) % LOGV->pagesRead.size()]; }

static constexpr std::uint64_t groupPages = 16;
static std::uint64_t groupOf(LogLsn base) { return logPageNumber(base) / groupPages; }

static void readGroup(std::uint64_t group) REQUIRES(LOGV->mutex)
{
    LOGV->groupsUnderway.push_back(group); // readPage waits for it
    const AtEnd done([group] {
        std::erase(LOGV->groupsUnderway, group);
        LOGV->groupRead.broadcast();
    });
    // moveSegment takes this latch exclusively, so the slot found below stays right while the
    // mutex is released for the read.
    const LatchHeld latch(LOGV->segmentLatch, latchShared, LOGV->mutex, HERE);
    const LogLsn first = group * groupPages * lvmPageSize;
    // One slot serves the whole group, so a group must lie within one segment.
    const int slot = logFindSegment(first);
    const LogLsn end = std::max(LOGV->writtenLsn, first);
    const std::uint64_t count = std::min(groupPages, logPagesBetween(end, first)); // only full pages
    if (slot < 0 || count == 0) return;
    std::vector<PagePointer> buffers = logNewPages(count);
    std::vector<LvmPage> pages;
    for (const PagePointer& buffer : buffers)
        pages.push_back({logVolumePage(slot, first + pages.size() * lvmPageSize), buffer.get()});
    const std::uint64_t startNs = clockMonotonicNs();
    {
        const Unlocked unlocked(LOGV->mutex);
        // A failed batch is read again page by page, so that a damaged page costs only itself. Its
        // buffer becomes null, which isPage rejects.
        if (lvmBatchRead(lvLog, pages) != lvmOk)
            for (std::size_t i = 0; i < count; i++)
                if (lvmReadPage(lvLog, pages[i].page, pages[i].buffer) != lvmOk) buffers[i].reset();
    }
    statAddSample(millisecondsSince(startNs), LOGV->readTime);
    LOGV->randomReads++;
    for (std::size_t i = 0; i < count; i++) {
        const LogLsn expected = first + i * lvmPageSize;
        if (isPage(buffers[i].get(), expected)) cachePlace(expected) = std::move(buffers[i]);
    }
}

static std::byte* readPage(LogLsn base) REQUIRES(LOGV->mutex)
{
    // Whoever waits for another thread's read looks into the cache again afterwards, and starts a
    // read of its own if the page is still not there.
    const auto isUnderway = [group = groupOf(base)] {
        return std::count(LOGV->groupsUnderway.begin(), LOGV->groupsUnderway.end(), group) > 0;
    };
    while (isUnderway()) LOGV->groupRead.wait(LOGV->mutex);
    if (!isPage(cachePlace(base).get(), base)) readGroup(groupOf(base));
    std::byte* const found = cachePlace(base).get();
    return isPage(found, base) ? found : nullptr;
}

// ---- From the newest record to the oldest --------------------------------------------------------------------------

static constexpr std::uint64_t groupsAhead = 28; // the cache has room for them and for the reader's group

// Notes the reader's position. The reader moves towards older groups, but a record can continue in the next newer
// group.
static void noteGroup(LogGlobals::ReadBack& readBack, std::uint64_t group) REQUIRES(LOGV->mutex)
{
    if (group == readBack.reached || group == readBack.reached + 1) return;
    // A step to the next older group starts the readers, and a jump stops them. At a step from 50
    // to 49, next becomes 49 and they fetch groups 48 down to 21: 22 + 28 > 49 still holds, 21 +
    // 28 > 49 does not. If they are already further back, next stays.
    if (group + 1 != readBack.reached)
        readBack.next = 0;
    else if (readBack.next == 0 || readBack.next > group)
        readBack.next = group;
    readBack.reached = group;
    readBack.wanted.broadcast();
}

static int readAhead()
{
    const Locked lock(LOGV->mutex);
    LogGlobals::ReadBack& readBack = *LOGV->readBack;
    while (!readBack.ends) {
        // next is lowered under the mutex, so each thread takes a group of its own, and readGroup
        // lets the others run while it reads.
        if (readBack.next > 0 && readBack.next + groupsAhead > readBack.reached)
            readGroup(--readBack.next);
        else
            readBack.wanted.wait(LOGV->mutex);
    }
    return 0;
}

LogReadBack::LogReadBack()
{
    static constexpr int readers = 8;
    const Locked lock(LOGV->mutex);
    // The threads use readBack as soon as they run, so it exists before they do. A thread that
    // cannot be created just means less reading ahead.
    LOGV->readBack = std::make_unique<LogGlobals::ReadBack>();
    for (int i = 0; i < readers; i++) {
        const Unlocked unlocked(LOGV->mutex);
        ThreadIndex thread;
        if (pkCreateThread("LogReadAhead", readAhead, &thread) == 0) LOGV->readBack->threads.push_back(thread);
    }
}

LogReadBack::~LogReadBack()
{
    const Locked lock(LOGV->mutex);
    LOGV->readBack->ends = true;
    LOGV->readBack->wanted.broadcast();
    for (const ThreadIndex thread : LOGV->readBack->threads) {
        // A reader needs the mutex to see that it should end, so it is released for the join.
        // readBack is freed after the joins because the readers hold a reference to it.
        const Unlocked unlocked(LOGV->mutex);
        pkJoinThread(thread);
    }
    LOGV->readBack.reset();
}

// ---- Records -------------------------------------------------------------------------------------------------------

static std::byte* findPage(LogLsn base) REQUIRES(LOGV->mutex)
{
    LOGV->randomRequests++;
    if (LOGV->readBack) noteGroup(*LOGV->readBack, groupOf(base));
    logSettleRing();
    if (std::byte* const page = LOGV->ringPage(logPageNumber(base)); isPage(page, base)) return page;
    if (std::byte* const page = cachePlace(base).get(); isPage(page, base)) return page;
    return readPage(base);
}

// Reads the record at this LSN. Null, or the reason why it cannot be read.
static const char* readRecord(LogLsn lsn, LogRecord& record) REQUIRES(LOGV->mutex)
{
    if (lsn < LOGV->truncLsn) return "the log has been truncated behind it";
    if (lsn >= LOGV->head.lsn) return "the log ends before it";
    std::byte* page = findPage(logPageLsn(lsn));
    if (!page) return "its page cannot be read";
    Place place(page);
    place.goTo(lsn & 0xFFF);
    LogRecordHeader header;
    if (!place.takeHeader(header)) return "no record begins there";

    record.lsn = lsn;
    record.owner = header.owner;
    record.body.resize(header.length);
    std::span<std::byte> rest = record.body;
    // Copied out before the next findPage, which can release the mutex and so invalidate this
    // page.
    place.take(rest);
    for (LogLsn base = logPageLsn(lsn) + lvmPageSize; !rest.empty(); base += lvmPageSize) {
        if (base + logPageHeader >= LOGV->head.lsn) return "its end is missing";
        page = findPage(base);
        if (!page) return "a page that it goes on in cannot be read";
        Place next(page);
        // A page begun after a restart does not carry on the record, even though its LSN fits.
        if (next.isAfterMount()) return "a restart cut off its end";
        next.take(rest);
    }
    return nullptr;
}

int logReadRecord(LogLsn lsn, LogRecord& record)
{
    const char* fault;
    {
        const Locked lock(LOGV->mutex);
        fault = readRecord(lsn, record);
    }
    if (!fault) return 0;
    outDiagf(HERE, "The log record at LSN %s cannot be read: %s.", logLsnToString(lsn).c_str(), fault);
    return -1;
}

bool logCopyPage(LogLsn lsn, std::byte* copy)
{
    const Locked lock(LOGV->mutex);
    const std::byte* const page = findPage(logPageLsn(lsn));
    if (page) std::copy_n(page, lvmPageSize, copy);
    return page != nullptr;
}

// ---- Scans ---------------------------------------------------------------------------------------------------------

struct LogScan::State {
    State(LogLsn from, LogLsn end);
    ~State();
    bool findRecord(); // goes to the next record; false: the end
    void takeHeader(LogRecordHeader& header);
    bool takeBody(std::span<std::byte> rest); // false: the log lacks the record's end
    bool goToPage(LogLsn to);                 // goes to the page's first record; false: the log ends before the page
    void readAhead();
    void moveTo(LogLsn lsn); // under the mutex

    const LogLsn end;
    LogLsn endOnVolume = 0;
    LogLsn registered; // the entry in LOGV->scans
    const std::vector<PagePointer> buffers = logNewPages(lvmMaxBatch);
    LogLsn firstBase = 0;
    std::size_t count = 0;
    LogLsn base = 0;
    std::optional<Place> place; // in the page at `base`; nothing: the end
};

LogScan::State::State(LogLsn from, LogLsn end) : end(end), registered(from)
{
    // The scan reads from the volume alone, so records that are still in memory have to be written
    // first.
    if (from < end) logForce(end - 1);
    const Locked lock(LOGV->mutex);
    KORB_CHECK(end <= LOGV->head.lsn, "LOGREAD387");
    // logGiveUp throws before the entry in LOGV->scans exists. After it, nothing would remove the
    // entry, as no destructor runs for a constructor that throws.
    if (from < LOGV->truncLsn) logGiveUp("it begins only behind what is needed", from);
    endOnVolume = logEndOnVolume();
    LOGV->scans.push_back(from);
}

LogScan::State::~State()
{
    const Locked lock(LOGV->mutex);
    // Two scans can have equal entries; it does not matter which of them is erased.
    LOGV->scans.erase(std::find(LOGV->scans.begin(), LOGV->scans.end(), registered));
}

void LogScan::State::moveTo(LogLsn lsn)
{
    *std::find(LOGV->scans.begin(), LOGV->scans.end(), registered) = lsn;
    registered = lsn;
}

void logGiveUp(const char* why, LogLsn lsn)
{
    outDiagf(HERE, "The recovery log is needed from LSN %s on, but %s.", logLsnToString(lsn).c_str(), why);
    outMsgf(LOG_SCAN_ERROR);
    throw LogLost();
}

// Reads at least the current page, which can be behind `end` when a record continues in it.
void LogScan::State::readAhead()
{
    // An end just behind the next page's header needs one page, an end one byte further needs two.
    // The maximum yields one page even when the end lies before the current page.
    const LogLsn dataEnd = std::max(end, base + logPageHeader + 1) - logPageHeader;
    count = std::min<std::uint64_t>((dataEnd - base + lvmPageSize - 1) / lvmPageSize, buffers.size());
    firstBase = base;
    std::vector<LvmPage> pages;
    const Locked lock(LOGV->mutex);
    // base is the start of a page and can lie before the LSN that the scan was asked for; the
    // entry must not go back to it.
    moveTo(std::max(registered, base));
    const LatchHeld latch(LOGV->segmentLatch, latchShared, LOGV->mutex, HERE);
    for (std::size_t i = 0; i < count; i++) {
        const LogLsn lsn = base + i * lvmPageSize;
        const int slot = logFindSegment(lsn);
        if (slot < 0) logGiveUp("a segment is missing", lsn);
        pages.push_back({logVolumePage(slot, lsn), buffers[i].get()});
    }
    const std::uint64_t startNs = clockMonotonicNs();
    {
        const Unlocked unlocked(LOGV->mutex);
        if (lvmBatchRead(lvLog, pages) != lvmOk) logGiveUp("pages are damaged", base);
    }
    statAddSample(millisecondsSince(startNs), LOGV->scanTime);
    statAddSample(static_cast<double>(count), LOGV->scanSize);
}

bool LogScan::State::goToPage(LogLsn to)
{
    base = to;
    place.reset();
    // place is already empty here, so a false result also ends the scan for findRecord.
    if (base + logPageHeader >= endOnVolume) return false;
    if (base < firstBase || base >= firstBase + count * lvmPageSize) readAhead();
    std::byte* const page = buffers[logPagesBetween(base, firstBase)].get();
    if (!isPage(page, base)) logGiveUp("another page lies there", base);
    place.emplace(page);
    place->goToFirstRecord();
    return true;
}

// Too few bytes for a header mean that this page's records are done. Pages in which no record
// begins are passed over in the same way.
bool LogScan::State::findRecord()
{
    while (place && place->lsn() < end && place->left() < LogRecordHeader::size) goToPage(base + lvmPageSize);
    return place && place->lsn() < end;
}

void LogScan::State::takeHeader(LogRecordHeader& header)
{
    const LogLsn lsn = place->lsn();
    if (!place->takeHeader(header)) logGiveUp("no record begins there", lsn);
}

bool LogScan::State::takeBody(std::span<std::byte> rest)
{
    for (place->take(rest); !rest.empty(); place->take(rest)) {
        // After a restart the place stays at the new page's first record, so the scan can go on
        // with that one. At the log's end the place is empty.
        if (!goToPage(base + lvmPageSize) || place->isAfterMount()) return false;
        place->goTo(logPageHeader);
    }
    return true;
}

LogScan::LogScan(LogLsn from, LogLsn end) : state(std::make_unique<State>(from, end))
{
    if (from >= end) return;
    state->goToPage(logPageLsn(from));
    // Records can be found only from a page's first one on, so the scan walks their headers up to
    // the start. If that lies inside a record, the scan begins with the one behind it.
    while (state->findRecord() && state->place->lsn() < from) {
        LogRecordHeader header;
        state->takeHeader(header);
        state->place->skip(header.length);
    }
}

LogScan::~LogScan() = default;

bool LogScan::next(LogRecord& record)
{
    while (state->findRecord()) {
        record.lsn = state->place->lsn();
        LogRecordHeader header;
        state->takeHeader(header);
        record.owner = header.owner;
        record.body.resize(header.length);
        if (state->takeBody(record.body)) return true;
    }
    return false;
}
