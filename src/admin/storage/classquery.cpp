// QUERY DEVCLASS, QUERY DIRSPACE and the table DEVCLASSES.
#include "admin/admquery.h"
#include "admin/sqlcatalog.h"
#include "admin/sqltables.h"
#include "admin/storage/classoperands.h"
#include "admin/storage/filelibraries.h"
#include "admin/storage/storagecommands.h"
#include "command/names.h"
#include "device/tapetypes.h"
#include "messages/admin.h"
#include "messages/device.h"
#include "messages/output.h"
#include "platform/filesystem.h"

using Class = const ClassDefinition&;

// ---- Cells ---------------------------------------------------------------------------------------------------------

static Cell number(const ClassAttribute& attribute) { return admOrNone(ssNumberOf(attribute)); }

static Cell text(const ClassAttribute& attribute) { return admTextOrNone(attribute.value_or("")); }

static const ClassAttribute& capacityOf(const DeviceClass& one)
{
    return one.expectedCapacity ? one.expectedCapacity : one.maxCapacity;
}

static Cell megabytes(const ClassAttribute& bytes, int decimals)
{
    const auto value = ssNumberOf(bytes);
    return value ? Cell(static_cast<double>(*value) / (1 << 20), decimals) : Cell();
}

static Cell mountLimit(Class one)
{
    return ssNumberOf(one.mountLimit) == pvrAllDrives ? Cell(RESP_DRIVES) : number(one.mountLimit);
}

static const char* typeName(const DeviceClass& one)
{
    const DeviceTypeRow* const type = admDeviceType(ssDeviceTypeOf(one));
    return type ? type->device.name : "";
}

static std::string formatName(const DeviceClass& one)
{
    const TapeType* const tape = tapeTypeOf(ssDeviceTypeOf(one));
    const auto code = static_cast<std::uint32_t>(ssNumberOf(one.format).value_or(0));
    const TapeFormatRow* const format = tape ? tapeFindFormat(*tape, code) : nullptr;
    return !one.format ? "" : format ? format->name : "DRIVE";
}

static Cell typeCode(Class one)
{
    const DeviceTypeRow* const type = admDeviceType(ssDeviceTypeOf(one));
    return type ? type->code : 0;
}

static Cell encryption(Class one)
{
    static constexpr Message<> words[] = {RESP_ALLOW, RESP_OFF, RESP_ON, RESP_LIBTYPE_EXTERNAL};
    const auto value = ssNumberOf(one.driveEncryption);
    return value && *value < std::size(words) ? Cell(words[*value]) : Cell();
}

static constexpr AdmColumn<ClassDefinition> columns[] = {
    {{HD_DEVICE_CLASS, 12}, inAll, [](Class c) -> Cell { return c.name; }},
    {{HD_STRATEGY, 10}, inAll, [](Class c) -> Cell { return c.id ? RESP_SEQUENTIAL : RESP_RANDOM; }},
    {{HD_STGPOOL_COUNT, 7, alignRight}, inAll, [](Class c) -> Cell { return c.poolCount; }},
    {{HD_PVR_DEVTYPE, 9}, inAll, [](Class c) { return admTextOrNone(typeName(c)); }},
    {{HD_PVR_FORMAT, 6}, inAll, [](Class c) { return admTextOrNone(formatName(c)); }},
    {{HD_PVR_CAP_MB, 10, alignRight}, inAll, [](Class c) { return megabytes(capacityOf(c), 1); }},
    {{HD_PVR_MOUNT_LIMIT, 6, alignRight}, inAll, mountLimit},
    {{HD_PVR_MOUNT_WAIT, 6, alignRight}, inLong, [](Class c) { return number(c.mountWaitMinutes); }},
    {{HD_PVR_MOUNT_RET, 9, alignRight}, inLong, [](Class c) { return number(c.mountRetentionMinutes); }},
    {{HD_PVR_PREFIX, 8}, inLong, [](Class c) { return text(c.prefix); }},
    {{HD_PVR_LIBRARY, 11}, inLong, [](Class c) { return text(c.library); }},
    {{HD_PVR_DIRECT, 30}, inLong, [](Class c) { return admNameList(c.directories); }},
    {{HD_SERVER_NAME, 11}, inLong, [](Class c) { return text(c.serverName); }},
    {{HD_PVR_RETRY_PERIOD, 6, alignRight}, inLong, [](Class c) { return number(c.retryPeriod); }},
    {{HD_PVR_RETRY_INTERVAL, 8, alignRight}, inLong, [](Class c) { return number(c.retryInterval); }},
    {{HD_SHARED, 6}, inLong, [](Class c) { return ssNumberOf(c.isShared) == 1 ? Cell(RESP_YES) : Cell(); }},
    {{HD_HL_ADDRESS, 20}, inLong, [](Class c) { return text(c.highAddress); }},
    {{HD_PVR_MIN_CAP, 8, alignRight}, inLong, [](Class c) { return megabytes(c.minCapacity, 0); }},
    {{HD_PVR_WORM, 4}, inLong, [](Class c) { return admYesNo(ssNumberOf(c.isWorm) == 1); }},
    {{HD_PVR_ENCRYPT, 10}, inLong, encryption},
    {{HD_SCALEDCAP, 8, alignRight}, inLong, [](Class c) { return number(c.scaledCapacityPct); }},
    {{HD_LAST_UPDATOR, 12}, inLong, [](Class c) { return admTextOrNone(c.changedBy); }},
    {{HD_LAST_UPDDATE, 10, alignCentre}, inLong, [](Class c) -> Cell { return c.changed; }},
    {{HD_STRATEGY_GUI, 10}, inGui, [](Class c) -> Cell { return c.id ? 1 : 0; }},
    {{HD_PVR_DEVTYPE_GUI, 10}, inGui, typeCode},
};

// ---- QUERY DEVCLASS ------------------------------------------------------------------------------------------------

static AdmRc findClasses(const AdmCmdDesc& cmd, const std::string& pattern, std::vector<ClassDefinition>& found)
{
    if (pattern.size() > ssLongestName) return admRefuse(cmd, RC_SYNTAX, ADM_INV_DEVCLASS_NAME, pattern);
    TmTxn txn(HERE);
    const AdmNames names = admNames(pattern);
    TbRc rc;
    for (const DeviceClass& row : deviceClasses.scan(txn, rc)) {
        if (!names.fits(row.name)) continue;
        found.push_back({row});
        if (const SsRc failed = ssReadClassDirectories(txn, found.back())) return admStorageReply(cmd, failed);
    }
    return admReply(cmd, admAnswerOfTable(rc));
}

static AdmRc queryClass(AdmCmdDesc& cmd)
{
    std::string pattern = "*";
    AdmFormat format = AdmFormat::standard;
    if (const AdmRc rc = admOperands(cmd, 0, {aPattern(pattern)}, {{"FORMAT", aFormat(format)}})) return rc;
    std::vector<ClassDefinition> found;
    if (const AdmRc rc = findClasses(cmd, pattern, found)) return rc;
    return admShowAll(cmd, columns, format, found);
}

// ---- QUERY DIRSPACE ------------------------------------------------------------------------------------------------

namespace
{
struct DirectorySpace {
    std::string className, directory;
    FileSystem system{};
    bool isThere = fileSystemOf(directory, system) == 0;
};
} // namespace
using Space = const DirectorySpace&;

static Cell size(std::uint64_t bytes)
{
    static constexpr Message<> units[] = {RESP_MBYTES, RESP_GBYTES, RESP_TBYTES};
    static constexpr std::uint64_t most = 999'999;
    std::uint64_t number = bytes >> 20;
    std::size_t unit = 0;
    for (; number > most && unit + 1 < std::size(units); unit++) number >>= 10;
    return Cell::list({number, units[unit]});
}

static constexpr AdmColumn<DirectorySpace> spaceColumns[] = {
    {{HD_DEVICE_CLASS, 12}, inAll, [](Space s) -> Cell { return s.className; }},
    {{HD_DIR_NAME, 40}, inAll, [](Space s) -> Cell { return s.directory; }},
    {{HD_ESTCAP_MB, 9, alignRight},
     inAll,
     [](Space s) { return s.isThere ? size(s.system.totalBytes) : Cell(RESP_OFFLINE); }},
    {{HD_EST_AVAIL, 9, alignRight}, inAll, [](Space s) { return s.isThere ? size(s.system.freeBytes) : Cell(); }},
    {{HD_FILESPACE_NAME, 30}, inDetailed, [](Space s) -> Cell { return s.system.name; }},
};

static AdmRc querySpace(AdmCmdDesc& cmd)
{
    std::string pattern = "*";
    AdmFormat format = AdmFormat::standard;
    if (const AdmRc rc = admOperands(cmd, 0, {aPattern(pattern)}, {{"FORMAT", aShortFormat(format)}})) return rc;
    std::vector<ClassDefinition> found;
    if (const AdmRc rc = findClasses(cmd, pattern, found)) return rc;
    AdmTable<DirectorySpace> table(cmd, spaceColumns, format);
    for (const ClassDefinition& one : found)
        for (const std::string& directory : one.directories)
            if (!admIsOfOtherServer(one) && !table.put({one.name, directory})) return RC_OK;
    return table.isEmpty() ? admNothingFits(cmd) : RC_OK;
}

static const AdmCommands commands{{"QUERY DEVCLASS", queryClass}, {"QUERY DIRSPACE", querySpace}};

// ---- DEVCLASSES ----------------------------------------------------------------------------------------------------

// Rounds up to a whole number of the largest unit that fits: "2G".
static std::string rounded(const ClassAttribute& bytes)
{
    const std::uint64_t value = ssNumberOf(bytes).value_or(0);
    if (!value) return {};
    const int shift = value >> 30 ? 30 : value >> 20 ? 20 : 10;
    return std::to_string((value + (std::uint64_t{1} << shift) - 1) >> shift) + (shift == 30   ? "G"
                                                                                 : shift == 20 ? "M"
                                                                                               : "K");
}

static std::string limitText(const DeviceClass& one)
{
    const auto limit = ssNumberOf(one.mountLimit);
    return !limit ? std::string() : limit == pvrAllDrives ? std::string("DRIVES") : std::to_string(*limit);
}

static const char* yesNo(const ClassAttribute& attribute)
{
    const auto value = ssNumberOf(attribute);
    return !value ? "" : *value ? "YES" : "NO";
}

static const char* encryptionName(const DeviceClass& one)
{
    static constexpr const char* names[] = {"ALLOW", "OFF", "ON", "EXTERNAL"};
    const auto value = ssNumberOf(one.driveEncryption);
    return value && *value < std::size(names) ? names[*value] : "";
}

static std::string directoryList(const DeviceClass& row, SqlMore& more)
{
    static constexpr std::size_t room = 1025;
    ClassDefinition one{row};
    if (ssReadClassDirectories(more.txn, one) != ssOk) more.hasFailed = true;
    return sqlNameList(one.directories, room);
}

int sqlDeclareDeviceClasses(SqlDb& db)
{
    using Row = const DeviceClass&;
    static const SqlRecords<DeviceClass> classes{
        "DEVCLASSES",
        deviceClasses,
        {{"DEVCLASS_NAME", &DeviceClass::name},
         {"ACCESS_STRATEGY", [](Row c) { return c.id ? "Sequential" : "Random"; }},
         {"STGPOOL_COUNT", &DeviceClass::poolCount},
         {"DEVTYPE", typeName},
         {"FORMAT", formatName},
         {"CAPACITY", [](Row c) { return rounded(capacityOf(c)); }},
         {"MOUNTLIMIT", limitText},
         {"MOUNTWAIT", [](Row c) { return ssNumberOf(c.mountWaitMinutes); }},
         {"MOUNTRETENTION", [](Row c) { return ssNumberOf(c.mountRetentionMinutes); }},
         {"PREFIX", &DeviceClass::prefix},
         {"LIBRARY_NAME", &DeviceClass::library},
         {"DIRECTORY", directoryList},
         {"SERVERNAME", &DeviceClass::serverName},
         {"RETRYPERIOD", [](Row c) { return ssNumberOf(c.retryPeriod); }},
         {"RETRYINTERVAL", [](Row c) { return ssNumberOf(c.retryInterval); }},
         {"SHARED", [](Row c) { return yesNo(c.isShared); }},
         {"HLADDRESS", &DeviceClass::highAddress},
         {"MINCAPACITY", [](Row c) { return rounded(c.minCapacity); }},
         {"WORM", [](Row c) { return yesNo(c.isWorm); }},
         {"DRIVE_ENCRYPTION", encryptionName},
         {"SCALECAPACITY", [](Row c) { return ssNumberOf(c.scaledCapacityPct); }},
         {"LAST_UPDATE_BY", &DeviceClass::changedBy},
         {"LAST_UPDATE", &DeviceClass::changed}}};
    return classes.declare(db);
}
