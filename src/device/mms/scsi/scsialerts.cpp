// Reports the warnings of a library's changer, if they are wanted.
#include <algorithm>

#include "device/mms/scsi/scsilibrary.h"
#include "device/pvralerts.h"
#include "messages/device.h"
#include "output/outmsg.h"

using Alert = Message<Text, Text, Text>;

// Flags up to 32 that are in none of the lists are warnings: 2 gives a warning, 20 a note. Those
// above 32 are notes too.
static Alert severityOf(std::size_t flag)
{
    static constexpr std::size_t severe[] = {1, 3, 4, 6, 12, 24, 31}, errors[] = {9, 10, 11, 16, 17, 18, 30},
                                 notes[] = {20, 21, 22, 32};
    static constexpr std::size_t lastKnown = 32;
    const auto isIn = [flag](const auto& flags) { return std::count(std::begin(flags), std::end(flags), flag) > 0; };
    if (isIn(severe)) return PVR_TAPEALERT_SEVERE;
    if (isIn(errors)) return PVR_TAPEALERT_ERROR;
    return flag > lastKnown || isIn(notes) ? PVR_TAPEALERT_INFO : PVR_TAPEALERT_WARNING;
}

static std::string textOf(std::size_t flag)
{
    static constexpr std::size_t lastKnown = 32;
    if (flag > lastKnown) return outGetMsgText(LIB_TAPEALERT_DEFAULT, static_cast<int>(flag));
    // Relies on consecutive message numbers for the known flags: flag 5 uses the number of
    // LIB_TAPEALERT_1 plus 4.
    return outGetMsgText(Message<>{static_cast<std::uint16_t>(LIB_TAPEALERT_1.number + flag - 1)});
}

void scsiReportTapeAlerts(Changer& changer, const std::string& device)
{
    static constexpr std::size_t header = 4, parameter = 5, mostFlags = 64;
    static constexpr unsigned alerts = 0x2E;
    std::vector<std::byte> page;
    if (!pvrTellsAlerts() || changer.logPage(alerts, page) || page.size() < header) return;
    // A page of 324 bytes holds (324 - 4) / 5 = 64 flags. The value of a flag is the last byte of
    // its parameter, at offset 8 for flag 1 and 13 for flag 2. A parameter that is cut off is not
    // counted.
    const std::size_t count = std::min((page.size() - header) / parameter, mostFlags);
    for (std::size_t flag = 1; flag <= count; flag++)
        if (page[header + flag * parameter - 1] == std::byte{1})
            outMountMsgf(severityOf(flag), device, outGetMsgText(VOLNAME_UNKNOWN), textOf(flag));
}
