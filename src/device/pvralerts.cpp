/*
 * Turns the flags in a tape drive's log page into messages, and tells the caller whether the drive
 * asks for cleaning. The number of an alert selects both the message, by severity, and the text
 * put into it. The setting that permits messages is fetched once for each page and has no
 * influence on the result.
 */
#include "device/pvralerts.h"

#include <algorithm>

#include "db/tm.h"
#include "device/mms/mmstables.h"
#include "kernel/bytes.h"
#include "messages/device.h"
#include "output/outmsg.h"
#include "output/trace.h"

bool pvrTellsAlerts()
{
    // If the transaction or the fetch fails, alerts count as not wanted.
    TmTxn txn(HERE);
    MmsGlobals globals;
    return txn && mmsGlobals.fetch(txn, globals) == tbOk && globals.tellsAlerts;
}

static std::string textOf(unsigned alert) // alerts 47 to 49 have no text of their own
{
    if (alert > 55 || (alert > 46 && alert < 50))
        return outGetMsgText(DRIVE_TAPEALERT_DEFAULT, static_cast<int>(alert));
    // The messages have no gap for 47 to 49: alert 46 is 45 behind the first, alert 50 is 46
    // behind it.
    const unsigned behindFirst = alert > 46 ? alert - 4 : alert - 1;
    return outGetMsgText(Message<>{static_cast<std::uint16_t>(DRIVE_TAPEALERT_1.number + behindFirst)});
}

using AlertMessage = Message<Text, Text, Text>;

static AlertMessage messageFor(unsigned alert)
{
    static constexpr unsigned severe[] = {4, 5, 6, 9, 13, 14, 38, 40, 41, 43, 44, 52, 53, 54, 55};
    static constexpr unsigned errors[] = {16, 20, 22, 23, 30, 31, 33, 45};
    static constexpr unsigned news[] = {10, 11, 12, 19, 47, 48, 49};
    const auto isOneOf = [alert](const auto& alerts) {
        return std::count(std::begin(alerts), std::end(alerts), alert) > 0;
    };
    if (isOneOf(severe)) return PVR_TAPEALERT_SEVERE;
    if (isOneOf(errors)) return PVR_TAPEALERT_ERROR;
    return isOneOf(news) || alert > 55 ? PVR_TAPEALERT_INFO : PVR_TAPEALERT_WARNING;
}

// The log page has the flags in the order of their numbers, five bytes for each.
bool pvrReportTapeAlerts(const std::string& device, const std::string& volume, std::span<const std::byte> page,
                         bool isGuarded)
{
    static constexpr std::size_t header = 4, size = 5, most = 64;
    static constexpr unsigned writeProtected = 9, cleanNow = 20;
    if (page.size() < header) return false;
    // The length in the page may exceed what was received, so the smaller one counts; the division
    // then drops an incomplete last entry.
    const std::size_t bytes = std::min<std::size_t>(page.size() - header, be16(&page[2]));
    const std::size_t count = std::min(bytes / size, most);
    TRACE(MMSSCSI, "TapeAlert page length = %zu, number of TapeAlerts = %zu", bytes, count);
    const bool isTold = pvrTellsAlerts();
    bool needsCleaning = false;
    for (std::size_t i = 0; i < count; i++) {
        const auto alert = static_cast<unsigned>(i + 1);
        // The flag is the last byte of its entry: for alert 20, byte 4 + 5 * 19 + 4 = 103.
        if (page[header + size * i + 4] != std::byte{1} || (isGuarded && alert == writeProtected)) continue;
        if (alert == cleanNow) needsCleaning = true;
        if (isTold) outMountMsgf(messageFor(alert), device, volume, textOf(alert));
    }
    return needsCleaning;
}
