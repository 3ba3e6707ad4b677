// DDTRACE records in memory what device drivers do. DDTRACE GET copies the record to the server's trace.
#include "accounts/settings.h"
#include "command/change.h"
#include "device/mms/mms.h"
#include "device/scsi/devicetrace.h"
#include "kernel/strings.h"
#include "messages/admin.h"
#include "messages/device.h"
#include "nas/na.h"
#include "output/trace.h"
#include "output/tracecontrol.h"

static std::string driverKind(std::string_view name) // empty: unknown
{
    for (const char* kind : {"LIBRARYDD", "TAPEDD", "OPTICALDD"})
        if (strAbbrevMatch(name, kind, std::string_view(kind) == "TAPEDD" ? 6 : 9)) return kind;
    return {};
}

static AdmRc findDevice(const AdmCmdDesc& cmd, const std::string& library, const std::string& drive,
                        std::string& device)
{
    DriveView view;
    const LibraryPointer found = mmsFindLibDesc(library);
    if (!found || (drive.empty() && found->type != LibraryType::scsi))
        return admRefuse(cmd, RC_ERROR, ATTRIB_BAD_VALUE, "library name");
    if (!drive.empty() && !mmsFindDriveDesc(library, drive, view))
        return admRefuse(cmd, RC_ERROR, ATTRIB_BAD_VALUE, "drive name");
    if (naGetPathDeviceName({library, drive}, device) == naOk) return RC_OK;
    return admTell(cmd, RC_ERROR, ADM_NO_PATH_EXIST, admGetServerName(), drive.empty() ? library : drive);
}

enum class DdtAction { start, end, get };

static AdmRc pvrDdt(const AdmCmdDesc& cmd, DdtAction action, const std::string& target, unsigned flags)
{
    if (action == DdtAction::start) deviceTraceStart(target, flags);
    if (action == DdtAction::end) deviceTraceEnd(target);
    if (action != DdtAction::get) return RC_OK;
    if (!trIsActive()) return admTell(cmd, RC_ERROR, TRACE_NOT_ACTIVE);
    trPrintf(HERE, "Device driver trace for %s", target.c_str());
    for (const std::string& line : deviceTraceGet(target)) trPrintf(HERE, "%s", line.c_str());
    trPrintf(HERE, "device driver trace complete");
    return RC_OK;
}

static AdmRc traceDrivers(AdmCmdDesc& cmd, DdtAction action, const std::string& first, const std::string& second,
                          unsigned flags)
{
    const std::string kind = driverKind(first), other = driverKind(second);
    std::string device;
    if (!kind.empty() && !other.empty()) {
        if (const AdmRc rc = pvrDdt(cmd, action, kind, flags)) return rc;
        return pvrDdt(cmd, action, other, flags);
    }
    if (!kind.empty()) return pvrDdt(cmd, action, kind, flags);
    if (const AdmRc rc = findDevice(cmd, first, second, device)) return rc;
    return pvrDdt(cmd, action, device, flags);
}

static AdmValue aFlagList(unsigned& flags)
{
    return [&flags](std::string_view list) {
        static constexpr std::pair<std::string_view, unsigned> words[] = {
            {"FULL", deviceTraceFull}, {"EE", deviceTraceCalls}, {"SYSLOG", deviceTraceSyslog}};
        if (strUpper(list) == "BASE") return true;
        for (std::string_view item; strNextCommaItem(list, item);) {
            const auto found = std::find_if(std::begin(words), std::end(words),
                                            [word = strUpper(item)](const auto& one) { return one.first == word; });
            if (found == std::end(words)) return false;
            flags |= found->second;
        }
        return true;
    };
}

template <DdtAction action> static AdmRc traceCommand(AdmCmdDesc& cmd)
{
    std::string first, second;
    unsigned flags = deviceTraceBase;
    if (const AdmRc rc =
            admOperands(cmd, 1, {aPattern(first), aPattern(second)}, {{"FLAGS", aFlagList(flags), ATTRIB_BAD_VALUE}}))
        return rc;
    return traceDrivers(cmd, action, first, second, flags);
}

static const AdmCommands commands{{"DDTRACE START", traceCommand<DdtAction::start>},
                                  {"DDTRACE END", traceCommand<DdtAction::end>},
                                  {"DDTRACE GET", traceCommand<DdtAction::get>}};
