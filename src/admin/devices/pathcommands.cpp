// DEFINE, UPDATE and DELETE PATH.
#include "accounts/settings.h"
#include "admin/devices/devicecommands.h"
#include "admin/devices/librarycommands.h"
#include "admin/devices/pathconfig.h"
#include "device/mms/mms.h"
#include "device/scsi/scsidevice.h"
#include "kernel/options.h"
#include "kernel/strings.h"
#include "messages/admin.h"
#include "messages/command.h"
#include "messages/device.h"
#include "messages/nas.h"
#include "nas/nacatalogue.h"
#include "nas/nadirectories.h"
#include "nas/ndmp/ndmp.h"
#include "nas/ndmp/ndmpdevice.h"
#include "platform/file.h"
#include "platform/scsidevices.h"

AdmRc naReply(const AdmCmdDesc& cmd, NaRc rc)
{
    switch (rc) {
    case naOk:
        return RC_OK;
    case naLockConflict:
        return admReply(cmd, admLockConflict);
    case naNoLogSpace:
        return admReply(cmd, admNoLogSpace);
    case naNoDbSpace:
        return admReply(cmd, admNoDbSpace);
    case naNoMemory:
        return admReply(cmd, admNoMemory);
    default:
        return admTell(cmd, RC_ERROR, NA_INTERNAL_ERROR, int{rc});
    }
}

// ---- Operands ------------------------------------------------------------------------------------------------------

namespace
{
struct PathOperands {
    std::string source{}, destination{};
    std::optional<PathSource> sourceType{};
    std::optional<PathDestination> destinationType{};
    std::string library{}, node{};
    std::string device{}, externalManager{}, lun{};
    std::optional<std::uint32_t> initiator{};
    std::vector<std::string> directories{};
    std::optional<bool> isOnline{}, detects{};
    std::vector<MmsDevice> devices{}; // devices that this server reaches by the path

    bool isOfServer() const { return sourceType == PathSource::server; }
    bool isToDrive() const { return destinationType == PathDestination::drive; }
    PathFrom from() const { return {source, *sourceType}; }
    PathTo to() const { return isToDrive() ? PathTo{library, destination} : PathTo{destination}; }
    std::string shownDestination() const { return isToDrive() ? library + " " + destination : destination; }
};
} // namespace

static AdmValue aDevice(std::string& to) // one device, or several separated by commas
{
    return [&to](std::string_view text) {
        static constexpr int most = 8;
        to = strUpper(text) == fileDevice ? fileDevice : std::string(text);
        int count = 0;
        for (std::string_view item; strNextCommaItem(text, item); count++)
            if (item.empty() || item.size() > 64) return false;
        return count > 0 && count <= most;
    };
}

static AdmValue aDirectoryList(std::vector<std::string>& to)
{
    return [&to](std::string_view list) {
        static constexpr std::size_t longest = 128;
        to.clear();
        for (std::string_view item; strNextCommaItem(list, item);) {
            if (item.empty() || item.size() > longest) return false;
            to.emplace_back(item);
        }
        return !to.empty();
    };
}

static AdmRc readOperands(AdmCmdDesc& cmd, PathOperands& to)
{
    static constexpr AdmRefusal isTooLong{ADM_ARG_LEN_INV};
    const AdmKeyword keywords[] = {
        {"SRCTYPE", aWord<PathSource>(to.sourceType,
                                      {{"SERVER", 4, PathSource::server}, {"DATAMOVER", 5, PathSource::dataMover}})},
        {"DESTTYPE", aWord<PathDestination>(to.destinationType, {{"DRIVE", 2, PathDestination::drive},
                                                                 {"LIBRARY", 4, PathDestination::library}})},
        {"LIBRARY", aName(to.library, mmsLongestName)},
        {"NODE", aName(to.node)},
        {"DEVICE", aDevice(to.device), isTooLong},
        {"LUN", aText(to.lun, 24), isTooLong},
        {"INIT", aNumber(to.initiator, 0, 65535)},
        {"DIRECTORY", aDirectoryList(to.directories)},
        {"EXTERNALMANAGER", aText(to.externalManager, 1024), isTooLong},
        {"ONLINE", aYesNo(to.isOnline)},
        {"AUTODETECT", aYesNo(to.detects)}};
    const std::size_t namingOnly = 4; // the first four keywords only identify the path
    const bool isDeletion = cmd.name.starts_with("DELETE");
    return admOperands(cmd, 2, {aName(to.source), aName(to.destination)},
                       std::span(keywords).first(isDeletion ? namingOnly : std::size(keywords)));
}

// ---- Combinations of operands --------------------------------------------------------------------------------------

static AdmRc refuse(const AdmCmdDesc& cmd, std::initializer_list<AdmGiven> conflicts)
{
    for (const AdmGiven& conflict : conflicts)
        if (conflict.isThere) return admRefuse(cmd, RC_SYNTAX, ADM_INV_ARG, conflict.keyword);
    return RC_OK;
}

static AdmRc checkNames(const AdmCmdDesc& cmd, const PathOperands& given)
{
    if (const AdmRc rc = admNeed(cmd, {{given.sourceType.has_value(), "SRCTYPE"},
                                       {given.destinationType.has_value(), "DESTTYPE"},
                                       {!given.isToDrive() || !given.library.empty(), "LIBRARY"}}))
        return rc;
    return refuse(cmd, {{!given.isToDrive() && !given.library.empty(), "LIBRARY"}, {!given.node.empty(), "NODE"}});
}

static AdmRc checkAttributes(const AdmCmdDesc& cmd, const PathOperands& given, bool isNew = false)
{
    if (const AdmRc rc = checkNames(cmd, given)) return rc;
    const bool hasDevice = !given.device.empty(), hasLun = !given.lun.empty(), isForMover = !given.isOfServer();
    const bool hasDirectories = !given.directories.empty(), hasManager = !given.externalManager.empty();
    if (!hasDevice && !hasLun && !given.initiator && !hasDirectories && !hasManager && !given.isOnline &&
        !given.detects)
        return isNew ? admNeed(cmd, {{false, "DEVICE"}}) : admRefuse(cmd, RC_SYNTAX, ADM_NO_UPDATE_ATTR);
    const bool isList = given.device.find(',') != std::string::npos;
    return refuse(cmd, {{isList && given.isToDrive(), "DEVICE"},
                        {hasLun && (!isForMover || !given.isToDrive() || hasDevice), "LUN"},
                        {given.initiator && (!isForMover || !given.isToDrive() || hasDevice), "INIT"},
                        {hasManager && (given.isToDrive() || hasDevice), "EXTERNALMANAGER"},
                        {hasDirectories && (isForMover || !given.isToDrive()), "DIRECTORY"},
                        {given.device == fileDevice && (isForMover || !given.isToDrive()), "DEVICE"}});
}

static AdmRc checkNewPath(const AdmCmdDesc& cmd, const PathOperands& given)
{
    const bool isReached = !given.device.empty() || !given.externalManager.empty();
    return admNeed(cmd, {{isReached, "DEVICE"},
                         {!given.initiator || !given.lun.empty(), "LUN"},
                         {given.device != fileDevice || !given.directories.empty(), "DIRECTORY"}});
}

// ---- The destination -----------------------------------------------------------------------------------------------

static AdmRc isMissing(const AdmCmdDesc& cmd, const std::string& name)
{
    return admTell(cmd, RC_NOTFOUND, ADM_PATH_RESOURCE_NOT_DEFINED, name);
}

// Checks that the destination exists and, for a path from a file server, that file servers can use it.
static AdmRc findDestination(const AdmCmdDesc& cmd, const PathOperands& given)
{
    const PathTo to = given.to();
    const LibraryPointer library = mmsFindLibDesc(to.library);
    DriveView drive;
    if (!library || (given.isToDrive() && !mmsFindDriveDesc(to.library, to.drive, drive)))
        return isMissing(cmd, given.shownDestination());
    if (!given.isOfServer() && library->type != LibraryType::scsi &&
        (!given.isToDrive() || (library->type != LibraryType::acsls && library->type != LibraryType::l8tx)))
        return admTell(cmd, RC_INVALIDUSE, ADM_PATH_LIB_NOT_SCSI, to.library);
    if (!given.lun.empty() && drive.drive->wwn.value_or("").empty()) // the drive is found by its LUN and WWN
        return admTell(cmd, RC_SYNTAX, ADM_PATH_INV_WWN);
    return RC_OK;
}

// The path's devices must exist here. For a library with a manager program, the path has the program's address.
static AdmRc checkDevices(const AdmCmdDesc& cmd, const PathOperands& given)
{
    const LibraryPointer library = mmsFindLibDesc(given.to().library);
    if (!given.isToDrive() && library && mmsTypeOf(library->type).namesVolumes) return RC_OK;
    for (const MmsDevice& one : given.devices)
        if (!one.answers && !fileExists(one.name) && !folderExists(one.name))
            return admRefuse(cmd, RC_SYNTAX, ADM_PATH_INVALID_DEVICE, one.name);
    return RC_OK;
}

// Asks the path's devices what they are. Call it before rows are locked: a device may not answer for a long time.
static AdmRc askDevices(const AdmCmdDesc& cmd, PathOperands& given)
{
    std::string_view list = given.device;
    if (given.from().name == admGetServerName() && given.isOnline != false)
        for (std::string_view item; strNextCommaItem(list, item);)
            given.devices.push_back(given.isToDrive() ? mmsAskDrive(given.library, std::string(item))
                                                      : mmsAskDevice(std::string(item), true));
    if (given.isOfServer() || given.device.empty() || given.isOnline == false) return RC_OK;
    if (const AdmRc rc = findDestination(cmd, given)) return rc;
    MoverPointer mover;
    if (naObtainDmAttr(given.source, mover) != naOk) return isMissing(cmd, given.source);
    NdmpSession session;
    NdmpRc rc = session.open(*mover);
    if (rc) {
        ndmpTellOpen(cmd.out, *mover, rc);
        return rc == ndmpNotAuthorized ? RC_NOAUTH : RC_IOERROR;
    }
    const std::string wanted = given.device;
    rc = session.validateDevice(given.isToDrive() ? NdmpDeviceKind::tape : NdmpDeviceKind::changer, given.device);
    if (rc) return admRefuse(cmd, RC_SYNTAX, ADM_PATH_INVALID_DEVICE, wanted);
    if (given.device != wanted) outTextf(cmd.out, PVR_PATH_DEVICE_MODIFIED, wanted, given.device);
    MmsDevice device;
    if (given.isToDrive()) device = mmsAskDrive(given.library, ndmpDeviceName(given.source, given.device));
    if (device.answers) given.devices.push_back(std::move(device)); // its serial number tells the drive's element
    return RC_OK;
}

// Checks the directories that the command gives for a FILE drive.
static AdmRc checkDirectories(const AdmCmdDesc& cmd, const PathOperands& given, const NaPath& path)
{
    if (given.directories.empty()) return RC_OK;
    if (path.device != fileDevice || given.source == admGetServerName()) return refuse(cmd, {{true, "DIRECTORY"}});
    const std::vector<DevClassPointer> classes = naClassesOf(given.library);
    if (classes.empty() && given.directories.size() > 1) return refuse(cmd, {{true, "DIRECTORY"}});
    for (const DevClassPointer& one : classes) {
        if (one->directories.size() == given.directories.size()) continue;
        outTextf(cmd.out, DIRS_MISMATCH_COUNT, one->name, given.source, one->directories.size(),
                 given.directories.size());
        return refuse(cmd, {{true, "DIRECTORY"}});
    }
    return RC_OK;
}

// ---- Commands ------------------------------------------------------------------------------------------------------

static AdmRc reply(const AdmCmdDesc& cmd, NaRc rc, const PathOperands& given)
{
    struct Row {
        NaRc answer;
        Message<Text, Text> message;
        AdmRc rc;
    };
    static constexpr Row rows[] = {{naNoPath, ADM_NO_PATH_EXIST, RC_NOTFOUND},
                                   {naPathExists, ADM_PATH_EXISTS, RC_EXISTS},
                                   {naPathInUse, ADM_PATH_IN_USE, RC_INUSE}};
    for (const Row& row : rows) {
        if (row.answer != rc) continue;
        outTextf(cmd.out, row.message, given.source, given.shownDestination());
        return row.rc;
    }
    return rc == naNoSource ? isMissing(cmd, given.source) : naReply(cmd, rc);
}

// Applies the operands to the path. Device, external manager and LUN replace each other.
static void apply(const PathOperands& given, NaPath& path)
{
    if (!given.device.empty() || !given.externalManager.empty() || !given.lun.empty()) {
        path.device = given.device;
        path.externalManager = given.externalManager;
        path.lun = given.lun;
        path.initiator = 0;
    }
    if (given.initiator) path.initiator = *given.initiator;
    if (!given.directories.empty()) path.directory = given.directories.size() == 1 ? given.directories.front() : "";
    if (given.isOnline) path.isOnline = *given.isOnline;
    path.isUnchecked = 0;
}

// Locks all libraries. Call it before paths are locked.
static AdmRc lockLibraries(const AdmCmdDesc& cmd, TmTxnDesc* txn)
{
    return mmsLockUniverse(txn, LockMode::exclusive) != mmsOk ? admReply(cmd, admLockConflict) : RC_OK;
}

static AdmRc tell(AdmChange& change, Message<Text, Text> message, const PathOperands& given)
{
    change.changesDevices();
    change.tell(message, given.source, given.shownDestination());
    return RC_OK;
}

// Identifies the drive or library of the path by what its devices have answered.
static AdmRc identify(const AdmCmdDesc& cmd, TmTxnDesc* txn, const PathOperands& given)
{
    if (given.devices.empty()) return RC_OK;
    const PathTo to = given.to();
    return pvrCmdReportRc(cmd, mmsIdentify(txn, to.library, to.drive, given.devices, given.detects.value_or(false)),
                          {.library = to.library, .drive = to.drive});
}

static AdmRc definePath(AdmCmdDesc& cmd)
{
    PathOperands given;
    if (const AdmRc rc = readOperands(cmd, given)) return rc;
    if (const AdmRc rc = checkAttributes(cmd, given, true)) return rc;
    if (const AdmRc rc = checkNewPath(cmd, given)) return rc;
    if (const AdmRc rc = askDevices(cmd, given)) return rc;
    return admChange(cmd, [&](AdmChange& change) {
        NaPath path;
        apply(given, path);
        if (const AdmRc rc = lockLibraries(cmd, change)) return rc;
        if (const AdmRc rc = findDestination(cmd, given)) return rc;
        if (const AdmRc rc = checkDirectories(cmd, given, path)) return rc;
        if (const AdmRc rc = checkDevices(cmd, given)) return rc;
        NaRc rc = naDefinePath(change, cmd.administrator, given.to(), given.from(), path);
        if (!rc && !given.directories.empty()) rc = naPutDirectories(change, path, given.directories);
        if (rc) return reply(cmd, rc, given);
        if (const AdmRc failed = identify(cmd, change, given)) return failed;
        return tell(change, ADM_PATH_DEFINED, given);
    });
}

static NaRc lockPath(TmTxnDesc* txn, const PathOperands& given, NaPath& path)
{
    const NaRc rc = naLockPath(txn, given.to(), given.from(), path);
    return rc || !naIsPathInUse(path) ? rc : naPathInUse;
}

static AdmRc updatePath(AdmCmdDesc& cmd)
{
    PathOperands given;
    if (const AdmRc rc = readOperands(cmd, given)) return rc;
    if (const AdmRc rc = checkAttributes(cmd, given)) return rc;
    if (given.detects == true && given.isOfServer() && given.device.empty())
        (void)naGetPathDeviceName(given.to(), given.device, given.from());
    if (const AdmRc rc = askDevices(cmd, given)) return rc;
    return admChange(cmd, [&](AdmChange& change) {
        NaPath path;
        if (const AdmRc rc = lockLibraries(cmd, change)) return rc;
        if (const NaRc rc = lockPath(change, given, path)) return reply(cmd, rc, given);
        if (const AdmRc rc = findDestination(cmd, given)) return rc;
        apply(given, path);
        if (const AdmRc rc = checkDirectories(cmd, given, path)) return rc;
        if (const AdmRc rc = checkDevices(cmd, given)) return rc;
        NaRc rc = naReplace(change, cmd.administrator, path);
        if (!rc && (path.device != fileDevice || !given.directories.empty()))
            rc = naPutDirectories(change, path, given.directories);
        if (rc) return reply(cmd, rc, given);
        if (const AdmRc failed = identify(cmd, change, given)) return failed;
        return tell(change, ADM_PATH_UPDATED, given);
    });
}

static AdmRc deletePath(AdmCmdDesc& cmd)
{
    PathOperands given;
    if (const AdmRc rc = readOperands(cmd, given)) return rc;
    if (const AdmRc rc = checkNames(cmd, given)) return rc;
    return admChange(cmd, [&](AdmChange& change) {
        NaPath path;
        NaRc rc = lockPath(change, given, path);
        if (!rc) rc = naDeletePath(change, path);
        return rc ? reply(cmd, rc, given) : tell(change, ADM_PATH_DELETED, given);
    });
}

// Identifies the drive again: after a disaster it may be a new one. SAN discovery finds one that is still there.
static void identifyInMemory(const PathOperands& given)
{
    DriveView view;
    std::string now;
    const auto identify = given.isToDrive() ? mmsTypeOf(given.library).identifyDrive : nullptr;
    if (!identify || given.source != admGetServerName() || !mmsFindDriveDesc(given.library, given.destination, view) ||
        (platformOptions.sanDiscovery == sanOn &&
         pvrCheckNewDevicePath(view.drive->serial.value_or(""), scsiTape, given.device, now) == 0))
        return;
    const MmsDevice device = mmsAskDrive(given.library, given.device);
    Drive drive = *view.drive;
    mmsForgetIdentity(drive, device);
    if (device.answers && identify(drive, device) == mmsOk) mmsPutDrive(drive);
}

// Defines a path in memory only.
AdmRc admDefinePathFromConfig(AdmCmdDesc& cmd)
{
    PathOperands given;
    NaPath path;
    if (const AdmRc rc = readOperands(cmd, given)) return rc;
    if (const AdmRc rc = checkAttributes(cmd, given)) return rc;
    apply(given, path);
    naTakePath(given.to(), given.from(), path);
    naServeLibraries(); // from now on libraries find their devices by the paths
    identifyInMemory(given);
    return RC_OK;
}

static const AdmCommands commands{
    {"DEFINE PATH", definePath}, {"UPDATE PATH", updatePath}, {"DELETE PATH", deletePath}};
