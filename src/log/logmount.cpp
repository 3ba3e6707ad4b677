// Finds the end of the log when it starts. The pages of a batch can reach the volume in any order, so the log ends at
// the first page that does not continue it. The last page can be half written although its first records are confirmed.
// Then the part that its old and its new content have in common is kept.
#include <algorithm>

#include "log/log_private.h"
#include "messages/log.h"
#include "output/outmsg.h"
#include "output/trace.h"

namespace
{
// The newest segment and the one before it.
class Tail
{
public:
    [[nodiscard]] int read(); // -1 after a diagnostic
    std::uint64_t end() const { return first + pages.size(); }
    bool isWritten(std::uint64_t number) const; // the page is valid and has this number
    bool follows(std::uint64_t number) const;   // the page continues the one before it
    LogPage page(std::uint64_t number) const { return LogPage(pages[number - first].get()); }
    [[nodiscard]] int salvage(std::uint64_t number); // repairs a half-written page; -1 after a diagnostic

    std::uint64_t first = 0;

private:
    [[nodiscard]] int readSegment(int slot);
    std::vector<PagePointer> pages; // null: no copy is valid
};
} // namespace

static constexpr LogLsn segmentSize = logSegmentPages * lvmPageSize;

// ---- Reading -------------------------------------------------------------------------------------------------------

int Tail::readSegment(int slot)
{
    for (std::uint32_t done = 0; done < logSegmentPages; done += lvmMaxBatch) {
        std::vector<PagePointer> buffers = logNewPages(lvmMaxBatch);
        std::vector<LvmPage> batch;
        for (const PagePointer& buffer : buffers)
            batch.push_back({logVolumePage(slot, 0) + done + static_cast<std::uint32_t>(batch.size()), buffer.get()});
        const LvmRc rc = lvmBatchRead(lvLog, batch);
        if (rc != lvmOk && rc != lvmReadFailed) {
            outDiagf(HERE, "Error %d reading the recovery log from page %u on.~", rc, batch[0].page);
            return -1;
        }
        for (std::size_t i = 0; i < buffers.size(); i++)
            if (rc != lvmOk && lvmReadPage(lvLog, batch[i].page, batch[i].buffer) != lvmOk) buffers[i].reset();
        std::move(buffers.begin(), buffers.end(), std::back_inserter(pages));
    }
    return 0;
}

int Tail::read()
{
    LogLsn newest = 0;
    for (const LogSlot& slot : LOGV->slots)
        if (slot.state == LogSlotState::inUse) newest = std::max(newest, slot.base);
    if (newest == 0) {
        outDiagf(HERE, "No segment of the recovery log is in use.~");
        return -1;
    }
    const int before = logFindSegment(newest - segmentSize);
    first = logPageNumber(newest);
    if (before >= 0) first -= logSegmentPages;
    if (before >= 0 && readSegment(before) != 0) return -1;
    return readSegment(logFindSegment(newest));
}

// ---- The end of the log --------------------------------------------------------------------------------------------

static bool isClosed(const LogPage& page)
{
    return page.roomFrom(page.pageLsn() % lvmPageSize) < LogRecordHeader::size;
}

static bool isOlderMount(std::uint16_t mount, std::uint16_t than)
{
    return static_cast<std::int16_t>(mount - than) < 0;
}

bool Tail::isWritten(std::uint64_t number) const
{
    return pages[number - first] && logPageNumber(page(number).pageLsn()) == number && page(number).markersFit();
}

bool Tail::follows(std::uint64_t number) const
{
    const LogPage next = page(number);
    if (!next.recordsFit()) return false;
    if (number == first) return true;
    const LogPage before = page(number - 1);
    const bool goesOn = (next.status() & logAfterMount) != 0 || isClosed(before);
    return goesOn && !isOlderMount(next.mount(), before.mount());
}

int Tail::salvage(std::uint64_t number)
{
    const LogLsn base = number * lvmPageSize;
    const std::uint32_t place = logVolumePage(logFindSegment(base), base);
    std::vector<LvmImage> images = lvmReadImages(lvLog, place);
    PagePointer best;
    bool isDamaged = images.empty();
    for (LvmImage& image : images) {
        LogPage half(image.bytes);
        // Equal markers and stamps show that the page was written whole. As it is invalid, it has been damaged since.
        isDamaged |= logPageNumber(half.pageLsn()) == number && half.markersFit() && !image.isTorn;
        if (!half.salvage(base) || (best && LogPage(best.get()).pageLsn() >= half.pageLsn())) continue;
        if (!best) best = pkNewPage();
        std::copy_n(image.bytes, lvmPageSize, best.get());
    }
    if (isDamaged) {
        outDiagf(HERE, "Page %u of the recovery log, LSN %s, is damaged.~", place, logLsnToString(base).c_str());
        return -1;
    }
    if (!pages[number - first]) outMsgf(LOG_PAGE_CUT, place);
    if (!best) return 0;
    pages[number - first] = std::move(best);
    if (!follows(number)) return 0;
    // The write toggles the stamp back: if it is interrupted, the page counts as half written, not as damaged.
    lvmToggleStamp(page(number).bytes);
    if (lvmWritePage(lvLog, place, page(number).bytes) == lvmOk) return 0;
    outDiagf(HERE, "Page %u of the recovery log could not be written.~", place);
    return -1;
}

// Finds the first page that is not part of the log; -1 after a diagnostic.
static int findEnd(Tail& tail, std::uint64_t& end)
{
    const auto isPart = [&](std::uint64_t number) { return tail.isWritten(number) && tail.follows(number); };
    end = tail.first;
    while (end < tail.end() && isPart(end)) end++;
    // A page of a later batch proves that page `end` was on the volume once.
    bool isDamaged = false;
    for (std::uint64_t later = end + 1; later < tail.end(); later++)
        isDamaged |= tail.isWritten(later) && tail.page(later).batchBegin() > end;
    if (!isDamaged && end < tail.end() && !tail.isWritten(end)) {
        if (tail.salvage(end) != 0) return -1;
        end += isPart(end);
    }
    if (!isDamaged && end > tail.first) return 0;
    outDiagf(HERE, "The recovery log is damaged at LSN %s.~", logLsnToString(end * lvmPageSize).c_str());
    return -1;
}

// ---- Preparing the log for new records -----------------------------------------------------------------------------

// Clears pages of a batch that arrived without the pages before them. They must be gone before their places are written
// again.
static int clearBehind(std::uint64_t end)
{
    for (std::uint64_t page = end; page < end + lvmMaxBatch;) {
        const LogLsn base = page * lvmPageSize;
        int slot = logFindSegment(base);
        if (slot < 0 && LOGV->emptySlots == 0) return 0; // then no slot has pages of this segment
        if (slot < 0) slot = logAssignSegment(base);
        const std::uint64_t segmentEnd = page - page % logSegmentPages + logSegmentPages;
        const std::uint64_t count = std::min(segmentEnd, end + lvmMaxBatch) - page;
        if (logFormatPages(logVolumePage(slot, base), static_cast<std::uint32_t>(count)) != 0) return -1;
        page += count;
    }
    return 0;
}

static void beginHead(std::uint64_t page, std::uint16_t mount)
{
    const LogLsn base = page * lvmPageSize;
    LogPage(LOGV->ringPage(page)).begin(base, logAfterMount, mount);
    LOGV->mount = mount;
    LOGV->head.lsn = LOGV->writtenLsn = LOGV->stableLsn = base + logPageHeader;
    logCountPages();
    LOGV->maxPagesUsed = LOGV->pagesInUse;
    logResetFigures();
}

void logMountToRead() { beginHead((LOGV->newestSegment + 1) * logSegmentPages, 0); }

int logMount()
{
    Tail tail;
    std::uint64_t end = 0;
    if (tail.read() != 0 || findEnd(tail, end) != 0) {
        outMsgf(LOG_SCAN_ERROR);
        return -1;
    }
    TRACE(LOGREC, "The log ends at LSN %s.\n", logLsnToString(tail.page(end - 1).pageLsn()).c_str());
    if (clearBehind(end) != 0) return -1;
    beginHead(end, static_cast<std::uint16_t>(tail.page(end - 1).mount() + 1));
    return 0;
}
