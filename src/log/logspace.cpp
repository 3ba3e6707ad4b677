// Space in the log: the reservation for rollbacks, warnings, and the delay of transactions while the log is nearly
// full. Records with a reservation can always be written.
#include <algorithm>
#include <utility>

#include "kernel/options.h"
#include "log/log_private.h"
#include "messages/log.h"
#include "output/outmsg.h"
#include "platform/clock.h"

// Decides from the page counts in LOGV whether the log has room, and reacts as it fills.
// logHasRoom is the common test for reservations, spare room and shrinking. The fullness in
// percent drives both the warnings of logReserve and the delay set by logCheckTxnDelay. Decisions
// are made under the mutex, while messages and the functions in logUsers are called after it is
// released.
LogUsers logUsers;
void logSetUsers(const LogUsers& users) { logUsers = users; }

static std::uint32_t now() { return static_cast<std::uint32_t>(clockSeconds()); }

// ---- Reservation ---------------------------------------------------------------------------------------------------

// Pages that are never reserved, for records that are logged without a reservation.
static std::uint32_t keptPages(std::uint32_t segments)
{
    // One eighth of the log, at most 512 pages: 2048 pages keep 256, and from 4096 pages on it is
    // 512.
    return std::min<std::uint32_t>(512, segments * logSegmentPages / 8);
}

static std::uint32_t logUsablePages()
{
    const std::uint32_t segments = LOGV->restart.capacity;
    return segments * logSegmentPages - keptPages(segments);
}

bool logHasRoom(std::uint64_t pages, std::uint32_t fewerSegments)
{
    const std::uint32_t empty = logEmptySlots();
    // Also keeps the unsigned subtraction below from wrapping.
    if (empty < fewerSegments) return false;
    // The head page itself is not counted as free.
    const std::uint64_t inHeadSegment = logSegmentPages - 1 - logPageNumber(LOGV->head.lsn) % logSegmentPages;
    const std::uint64_t free = inHeadSegment + std::uint64_t{empty - fewerSegments} * logSegmentPages;
    return pages + keptPages(LOGV->restart.capacity - fewerSegments) <= free;
}

bool logCanSpare(std::uint64_t bytes)
{
    const Locked lock(LOGV->mutex);
    // The kept pages are taken off because logHasRoom adds them again, so this request may use
    // them. With 512 kept and 601 needed, it asks for 89, and 601 must be free.
    const std::uint64_t pages = LOGV->pagesReserved + bytes / logPageRoom + 1, kept = keptPages(LOGV->restart.capacity);
    return logHasRoom(pages > kept ? pages - kept : 0);
}

// Can exceed 100, because the kept pages are not part of the divisor.
static int percentFull() { return static_cast<int>(LOGV->pagesInUse * 100 / logUsablePages()); }

// Lets the warning level follow the fullness in steps of 2 percent. Returns the old level if it has risen, else 0.
static int followFullness()
{
    // With a lowest level of 80 and 85 percent, the level goes from 80 to 86 and 80 is returned.
    // At 81 percent it falls back only to 82, so small swings do not repeat the warning.
    const int lowest = static_cast<int>(options.logWarnFullPercent), percent = percentFull();
    int& level = LOGV->lastReportedFull;
    level = std::max(level, lowest);
    const int before = level;
    while (level < percent) level += 2;
    while (level > lowest && percent + 2 < level) level -= 2;
    return level > before ? before : 0;
}

bool logReserve(std::uint64_t records, std::uint64_t bytes)
{
    static constexpr std::uint64_t surelyUsed = logPageRoom - (LogRecordHeader::size - 1); // headers are never split
    static constexpr int showTransactionsFrom = 96;
    // Each page is assumed to lose the most that an unsplit header can waste at its end, and the
    // result is rounded up.
    const std::uint64_t pages = (bytes + records * LogRecordHeader::size + surelyUsed - 1) / surelyUsed;
    int passed, level;
    {
        const Locked lock(LOGV->mutex);
        if (!logHasRoom(pages)) return false;
        // The arguments describe the whole reservation, so this replaces the old value. If there
        // is no room, the old value stays.
        LOGV->pagesReserved = pages;
        logCountPages();
        passed = followFullness();
        level = LOGV->lastReportedFull;
    }
    if (passed == 0) return true;
    outMsgf(LOG_FILLING_WARNING, passed);
    if (level >= showTransactionsFrom && logUsers.showTransactions) logUsers.showTransactions();
    return true;
}

// ---- Slowing down --------------------------------------------------------------------------------------------------

// Reads TXNDELAY: 0 for no delay, 1 for the usual one, or pairs of digits: a delay in ms, and four log levels in %.
LogGlobals::Delay logDelayLevels()
{
    std::int64_t option = options.txnDelay;
    if (option == 0) return {};
    // Read from the right: off 75, low 81, medium 90, high 95, and a delay of 3 ms.
    if (option == 1) option = 3'95'90'81'75;
    const auto pair = [&](std::int64_t unit) { return static_cast<int>(option / unit % 100); };
    LogGlobals::Delay levels;
    levels.off = pair(1);
    levels.low = pair(100);
    levels.medium = pair(100'00);
    levels.high = pair(100'00'00);
    levels.baseMs = static_cast<int>(option / 100'00'00'00);
    return levels;
}

// Returns whether the delay has changed; the users are told only then.
static bool changeDelay(int milliseconds)
{
    {
        const Locked lock(LOGV->mutex);
        if (std::exchange(LOGV->delay.currentMs, milliseconds) == milliseconds) return false;
    }
    if (logUsers.setTxnDelay) logUsers.setTxnDelay(milliseconds);
    return true;
}

static bool isTimeToTell()
{
    const Locked lock(LOGV->mutex);
    // At most one message in a minute, however often the check runs.
    if (now() - LOGV->delay.lastMessage <= 60) return false;
    LOGV->delay.lastMessage = now();
    return LOGV->delay.isTold = true;
}

static bool wasTold()
{
    const Locked lock(LOGV->mutex);
    // Clears the mark as well, so each end of a delay is reported only if its start was.
    return std::exchange(LOGV->delay.isTold, false);
}

static void slowDown(int percent, LogLsn keptFrom, const LogGlobals::Delay& levels)
{
    // If a transaction that holds back the truncation could be cancelled, the delay stays as it is
    // for now.
    if (logUsers.cancelPinning && logUsers.cancelPinning(keptFrom)) return outMsgf(LOG_TXN_DELAY_CAN, percent);
    // With the usual levels this gives 3 ms from 81 percent, 30 ms from 90 and 300 ms from 95.
    const int delay = levels.baseMs * (percent < levels.medium ? 1 : percent < levels.high ? 10 : 100);
    changeDelay(delay);
    if (delay > 0 && isTimeToTell()) outMsgf(LOG_TXN_DELAY_ON, percent, delay);
}

void logCheckTxnDelay()
{
    LogGlobals::Delay levels;
    LogLsn keptFrom;
    int percent;
    {
        const Locked lock(LOGV->mutex);
        levels = LOGV->delay;
        keptFrom = LOGV->keptFrom;
        percent = percentFull();
    }
    if (percent < levels.low && levels.currentMs == 0) return;
    // Between the levels off and low a running delay is kept: with 75 and 81 it continues at 78
    // percent and ends at 74.
    if (percent >= levels.low)
        slowDown(percent, keptFrom, levels);
    else if (percent < levels.off && changeDelay(0) && wasTold())
        outMsgf(LOG_TXN_DELAY_OFF, percent);
}

// ---- Figures -------------------------------------------------------------------------------------------------------

static double percentOf(double part, double whole) { return whole > 0 ? part * 100 / whole : 0; }

// Tries whole partitions, as long as the reservation still fits. At least one partition always
// remains: three can shrink by two.
static std::uint32_t reducibleSegments()
{
    static constexpr std::uint32_t step = lvmPartitionPages / logSegmentPages;
    std::uint32_t segments = 0;
    while (segments + 2 * step <= LOGV->restart.capacity && logHasRoom(LOGV->pagesReserved, segments + step))
        segments += step;
    return segments;
}

LogSpace logQuerySpace()
{
    const Locked lock(LOGV->mutex);
    LogSpace space{};
    space.usablePages = logUsablePages();
    // Rollbacks can use more pages than these.
    space.pagesInUse = std::min(static_cast<std::uint32_t>(LOGV->pagesInUse), space.usablePages);
    space.maxPagesUsed = std::min(static_cast<std::uint32_t>(LOGV->maxPagesUsed), space.usablePages);
    space.reduciblePages = reducibleSegments() * logSegmentPages;
    space.poolPages = LOGV->ringPages;
    const auto forces = static_cast<double>(LOGV->forces), pushes = static_cast<double>(LOGV->pushes);
    // The average number of pages filled per force, as a share of the ring: 800 pushes, 100 forces
    // and 32 ring pages give 25.
    space.poolUsePercent = percentOf(forces > 0 ? pushes / forces : 0, LOGV->ringPages);
    space.poolWaitPercent = percentOf(static_cast<double>(LOGV->pushWaits), pushes);
    space.consumedMB = static_cast<double>(logPagesBetween(LOGV->head.lsn, LOGV->restart.consumed) + 1) / lvmPagesPerMB;
    space.consumptionReset = LOGV->restart.consumedReset;
    return space;
}

void logResetConsumption()
{
    const Locked lock(LOGV->mutex);
    // Goes through the restart record, so the new starting point is also written to the volume.
    logChangeRestart([](LogRestart& restart) {
        restart.consumed = LOGV->head.lsn;
        restart.consumedReset = now();
    });
}

void logResetMaxUtil()
{
    const Locked lock(LOGV->mutex);
    // The maximum restarts at the present use, not at 0, so it is never below it.
    LOGV->maxPagesUsed = LOGV->pagesInUse;
    logResetFigures();
}
