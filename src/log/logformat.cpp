// Formats the log: an empty log, or empty pages for new slots.
#include <algorithm>
#include <optional>

#include "kernel/pipeline.h"
#include "kernel/serverstate.h"
#include "log/log_private.h"
#include "log/lvmbulk.h"
#include "messages/log.h"
#include "output/outmsg.h"
#include "platform/clock.h"
#include "platform/crypto.h"
#include "platform/point.h"

// Writes empty pages into log segments and sets up a new log with a first page and a restart
// record. logFormat avoids the full pass if the old record matches the volume and the first page
// of each slot can be read: the new log then begins behind the newest segment found. Otherwise
// formatAll overwrites all segments. Both passes use a Pipeline whose elements are reused, so an
// element from next() can still carry the result of earlier work, and left() delivers the last
// results.
static constexpr std::uint32_t fewestSegments = 4;
static constexpr std::uint16_t firstMount = 1;

int logFormatPages(std::uint32_t firstPage, std::uint32_t count)
{
    // All batches share these buffers, since empty pages are alike wherever they are written.
    const std::vector<PagePointer> buffers = logNewPages(std::min<std::size_t>(count, lvmMaxBatch));
    for (const PagePointer& buffer : buffers) {
        LogPage page(buffer.get());
        page.begin(0, 0, 0);
        // logFormat lets no log begin at LSN 0, so an empty page is not taken for a written page
        // of the log when its end is searched.
        page.setPageLsn(0);
        page.stampMarkers();
    }
    for (std::uint32_t done = 0; done < count;) {
        std::vector<LvmPage> pages;
        for (; done < count && pages.size() < buffers.size(); done++)
            pages.push_back({firstPage + done, buffers[pages.size()].get()});
        const int rc = POINT("log.format.write") ? lvmWriteFailed : lvmBatchWrite(lvLog, pages);
        if (rc == lvmOk) continue;
        outDiagf(HERE, "Error %d formatting the recovery log from page %u on.", rc, pages.front().page);
        return -1;
    }
    return 0;
}

// Writes the first page, with one record, so that the log is never without a record.
static int writeFirstPage(LogLsn firstBase)
{
    const PagePointer buffer = pkNewPage();
    LogPage page(buffer.get());
    // The start needs this page: findEnd reports damage if not even the first page it looks at is
    // valid.
    page.begin(firstBase, logAfterMount, firstMount);
    std::byte header[LogRecordHeader::size];
    LogRecordHeader{0, logFiller, firstBase + logPageHeader}.store(header);
    // The page LSN points behind the record, where the next one could begin.
    page.setPageLsn(firstBase + page.copyIn(logPageHeader, header));
    page.setFirstRec(0);
    page.setLastRec(0);
    page.stampMarkers();
    if (lvmWritePage(lvLog, 0, buffer.get()) == lvmOk) return 0;
    outDiagf(HERE, "The first page of the recovery log could not be written.");
    return -1;
}

static void writeFirstRestart(std::uint32_t segments, LogLsn firstBase)
{
    LogRestart record;
    (void)randomBytes(std::as_writable_bytes(std::span(&record.installId, 1)));
    // consumedReset must not be 0, or openLog would begin the count of consumed log anew.
    record.formatDate = record.consumedReset = static_cast<std::uint32_t>(clockSeconds());
    // Equal capacities tell the next start that no change of size was interrupted.
    record.formatCapacity = record.capacity = record.newCapacity = segments;
    record.truncBase = record.consumed = firstBase;
    logWriteRestart(record);
}

static void tellSpeed(std::uint32_t pages, std::uint64_t startNs)
{
    // At least 1, because the speed below is divided by it.
    const std::uint64_t milliseconds = std::max<std::uint64_t>((clockMonotonicNs() - startNs) / 1'000'000, 1);
    outMsgf(LOG_FORMAT_STATS_1, milliseconds);
    outMsgf(LOG_FORMAT_STATS_2, pages * 1000 / milliseconds);
    outMsgf(LOG_FORMAT_COMPLETE);
}

static int formatSegments(std::uint32_t segments)
{
    static constexpr std::uint32_t messageEvery = 64;
    struct Segment {
        std::uint32_t number = 0;
        // True from the beginning, so that an element not used before does not look like a
        // failure.
        bool isFormatted = true;
    };
    Pipeline<Segment> line("LogFormat", 4, 8, [](Segment& segment) {
        segment.isFormatted = logFormatPages(segment.number * logSegmentPages, logSegmentPages) == 0;
    });
    for (std::uint32_t number = 0; number < segments; number++) {
        Segment& segment = line.next();
        // This is the result of an earlier segment, so a failed write shows up some segments
        // later.
        if (!segment.isFormatted || pkIsHalting()) return -1;
        segment.number = number;
        line.give();
        if (number > 0 && number % messageEvery == 0) outMsgf(LOG_FORMAT_PROGRESS, number, segments);
    }
    // The last segments handed over have not been checked by the loop above.
    while (const Segment* const segment = line.left())
        if (!segment->isFormatted) return -1;
    outMsgf(LOG_FORMAT_PROGRESS, segments, segments);
    return 0;
}

namespace
{
struct FirstPages {
    const std::vector<PagePointer> buffers = logNewPages(16);
    // An empty range, so an unused element contributes neither an error nor an LSN.
    std::uint32_t slot = 0, endSlot = 0;
    bool areGood = true;
    LogLsn newest = 0;
};
} // namespace

static void look(FirstPages& first)
{
    std::vector<LvmPage> pages;
    for (std::uint32_t slot = first.slot; slot < first.endSlot; slot++)
        pages.push_back({slot * logSegmentPages, first.buffers[pages.size()].get()});
    lvmReadAhead(lvLog, pages);
    for (const LvmPage& page : pages) {
        // A buffer that is null after the read stands for a page that could not be read.
        first.areGood &= page.buffer != nullptr;
        if (page.buffer) first.newest = std::max(first.newest, LogPage(page.buffer).pageLsn());
    }
}

static std::uint32_t segmentsOfVolume() { return lvmGetAllocatedPages(lvLog) / logSegmentPages; }

// The newest segment in any slot; nothing: a slot cannot be read.
static std::optional<std::uint64_t> findNewestSegment(std::uint32_t segments)
{
    bool areGood = true;
    LogLsn newest = 0;
    const auto take = [&](const FirstPages& first) {
        // The elements keep their results over several ranges. Taking one twice does no harm,
        // since neither a maximum nor an error flag changes by repetition.
        areGood &= first.areGood;
        newest = std::max(newest, first.newest);
    };
    Pipeline<FirstPages> line("LogReadSlots", 8, 16, look);
    for (std::uint32_t slot = 0; slot < segments;) {
        FirstPages& first = line.next();
        take(first);
        first.slot = slot;
        // With 16 buffers, 40 slots are read as 0 to 15, 16 to 31 and 32 to 39.
        first.endSlot = slot =
            std::min<std::uint32_t>(segments, slot + static_cast<std::uint32_t>(first.buffers.size()));
        line.give();
    }
    while (const FirstPages* const first = line.left()) take(*first);
    return areGood ? std::optional(logSegmentOf(newest)) : std::nullopt;
}

// Only the reading matters here; the result is dropped.
void logReadAhead() { (void)findNewestSegment(segmentsOfVolume()); }

static bool isWhole(std::uint32_t segments)
{
    LogRestart record;
    // After an interrupted change of size the two capacities differ, so the slots are not relied
    // on and everything is formatted.
    return logReadRestart(record) == 0 && record.capacity == segments && record.newCapacity == segments;
}

static int formatAll(std::uint32_t segments)
{
    const std::uint64_t startNs = clockMonotonicNs();
    outMsgf(LOG_FORMAT_STARTED, segments);
    LvmBulkWrite writing(lvLog);
    // The time for ending the bulk write counts towards the speed, and its failure fails the
    // format.
    if (formatSegments(segments) != 0 || !writing.end()) return -1;
    tellSpeed(segments * logSegmentPages, startNs);
    return 0;
}

// A new log that begins behind all segments in its slots needs no formatting: old segments count as truncated. One more
// segment is skipped, since the last batch before a power failure may have reached the one behind the newest.
int logFormat(LogLsn behind)
{
    const std::uint32_t segments = segmentsOfVolume();
    if (segments < fewestSegments) {
        outDiagf(HERE, "Too few segments for the recovery log: %u, at least %u.", segments, fewestSegments);
        return -1;
    }
    // With behind 0 the slots are not even read. An unreadable slot also gives no value and leads
    // to full formatting.
    const std::optional<std::uint64_t> newest =
        behind && isWhole(segments) ? findNewestSegment(segments) : std::nullopt;
    if (!newest && formatAll(segments) != 0) return -1;
    // If behind lies in segment 7 and the newest segment found is 9, lastUsed is 10 and the log
    // begins with segment 11. With behind 0 it begins with segment 1.
    const std::uint64_t lastUsed = std::max(logSegmentOf(behind), newest ? *newest + 1 : 0);
    const LogLsn firstBase = (lastUsed + 1) << 20; // so that no LSN is 0
    if (writeFirstPage(firstBase) != 0) return -1;
    // Comes after the first page, since truncBase refers to it.
    writeFirstRestart(segments, firstBase);
    return 0;
}
