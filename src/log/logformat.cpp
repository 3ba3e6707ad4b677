// Formatting: an empty log, and empty pages for slots that are new to it. A slot is empty when its first page is.
#include <algorithm>

#include "kernel/admavail.h"
#include "kernel/workline.h"
#include "log/log_private.h"
#include "messages/log.h"
#include "output/outmsg.h"
#include "platform/clock.h"
#include "platform/point.h"

static constexpr std::uint32_t fewestSegments = 4;
static constexpr std::uint16_t firstMount = 1;

int logFormatPages(std::uint32_t firstPage, std::uint32_t count)
{
    const std::vector<PagePointer> buffers = logNewPages(std::min<std::size_t>(count, lvmMaxBatch));
    for (const PagePointer& buffer : buffers) {
        LogPage page(buffer.get());
        page.begin(0, 0, 0);
        page.setPageLsn(0);
        page.stampMarkers();
    }
    for (std::uint32_t done = 0; done < count;) {
        std::vector<lvmPage> pages;
        for (; done < count && pages.size() < buffers.size(); done++)
            pages.push_back({firstPage + done, buffers[pages.size()].get()});
        const int rc = POINT("log.format.write") ? lvmWriteFailed : lvmBatchWrite(lvLog, pages);
        if (rc == lvmOk) continue;
        outDiagf(HERE, "Error %d formatting the recovery log from page %u on.", rc, pages.front().page);
        return -1;
    }
    return 0;
}

// It holds one record without a body, so that the log never begins with nothing.
static int writeFirstPage(logLsn firstBase)
{
    const PagePointer buffer = pkNewPage();
    LogPage page(buffer.get());
    page.begin(firstBase, logAfterMount, firstMount);
    std::byte header[LogRecordHeader::size];
    LogRecordHeader{0, logFiller, firstBase + logPageHeader}.store(header);
    page.setPageLsn(firstBase + page.copyIn(logPageHeader, header));
    page.setFirstRec(0);
    page.setLastRec(0);
    page.stampMarkers();
    if (lvmWritePage(lvLog, 0, buffer.get()) == lvmOk) return 0;
    outDiagf(HERE, "The first page of the recovery log could not be written.");
    return -1;
}

static void writeFirstRestart(std::uint32_t segments, logLsn firstBase)
{
    LogRestart record;
    record.installId = record.formatDate = record.consumedReset = static_cast<std::uint32_t>(clockSeconds());
    record.formatCapacity = record.capacity = record.newCapacity = segments;
    record.truncBase = record.consumed = firstBase;
    logWriteRestart(record);
}

static void tellSpeed(std::uint32_t pages, std::uint64_t startNs)
{
    const std::uint64_t milliseconds = std::max<std::uint64_t>((clockMonotonicNs() - startNs) / 1'000'000, 1);
    outMsgf(LOG_FORMAT_STATS_1, milliseconds);
    outMsgf(LOG_FORMAT_STATS_2, pages * 1000 / milliseconds);
    outMsgf(LOG_FORMAT_COMPLETE);
}

// A disk writes several at once.
static int formatSegments(std::uint32_t segments)
{
    static constexpr std::uint32_t messageEvery = 64;
    struct Segment {
        std::uint32_t number = 0;
        bool isFormatted = true;
    };
    WorkLine<Segment> line("LogFormat", 4, 8, [](Segment& segment) {
        segment.isFormatted = logFormatPages(segment.number * logSegmentPages, logSegmentPages) == 0;
    });
    for (std::uint32_t number = 0; number < segments; number++) {
        Segment& segment = line.next();
        if (!segment.isFormatted || admIsHalting()) return -1;
        segment.number = number;
        line.give();
        if (number > 0 && number % messageEvery == 0) outMsgf(LOG_FORMAT_PROGRESS, number, segments);
    }
    while (const Segment* const segment = line.left())
        if (!segment->isFormatted) return -1;
    outMsgf(LOG_FORMAT_PROGRESS, segments, segments);
    return 0;
}

int logFormat(logLsn behind)
{
    const std::uint32_t segments = lvmGetAllocatedPages(lvLog) / logSegmentPages;
    if (segments < fewestSegments) {
        outDiagf(HERE, "Too few segments for the recovery log: %u, at least %u.", segments, fewestSegments);
        return -1;
    }
    const std::uint64_t startNs = clockMonotonicNs();
    outMsgf(LOG_FORMAT_STARTED, segments);
    if (formatSegments(segments) != 0) return -1;
    tellSpeed(segments * logSegmentPages, startNs);
    const logLsn firstBase = (logSegmentOf(behind) + 1) << 20; // LSN 0 means none
    if (writeFirstPage(firstBase) != 0) return -1;
    writeFirstRestart(segments, firstBase);
    return 0;
}
