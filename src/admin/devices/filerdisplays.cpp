// SHOW NASINFO, NASFS and NASDEV: information from a file server about itself.
#include "admin/devices/devicecommands.h"
#include "nas/ndmp/ndmp.h"
#include "output/stream.h"

// Opens a session with the file server of a data mover.
static bool open(const AdmCmdDesc& cmd, const std::string& name, NdmpSession& session)
{
    MoverPointer mover;
    if (naObtainDmAttr(name, mover) != naOk) {
        outPrintf(cmd.out, "%s : Data Mover %s Not Defined~", cmd.name.c_str(), name.c_str());
        return false;
    }
    const NdmpRc rc = session.open(*mover);
    ndmpTellOpen(cmd.out, *mover, rc);
    if (rc) outPrintf(cmd.out, " Unable to establish a connection with data mover %s~", name.c_str());
    return !rc;
}

static AdmRc showInfo(AdmCmdDesc& cmd)
{
    std::string name;
    NdmpSession session;
    if (const AdmRc rc = admOperands(cmd, 1, {aName(name)})) return rc;
    if (!open(cmd, name, session)) return RC_OK;
    FilerInfo info;
    if (const NdmpRc rc = session.getNasInfo(info)) {
        outPrintf(cmd.out, " Call to getNasInfo failed, rc = %d~", rc);
        return RC_OK;
    }
    outPrintf(cmd.out,
              "Contents of NDMP_CONFIG_GET_HOST_INFO Reply: ~"
              " Host Name (hostName).................: %s~"
              " Name of Operating System (os_type)...: %s ~"
              " Version of Operating System (os_vers): %s ~"
              " Host Identifier (host_id)............: %s ~",
              info.hostName.c_str(), info.osType.c_str(), info.osVersion.c_str(), info.hostId.c_str());
    outPrintf(cmd.out,
              "~Contents of NDMP_CONFIG_GET_SERVER_INFO Reply: ~"
              " Vendor Name.....: %s~"
              " Product Name....: %s ~"
              " Revision Number : %s ~"
              " Session Established using NDMP Version %d ~",
              info.vendorName.c_str(), info.productName.c_str(), info.revision.c_str(), info.version);
    return RC_OK;
}

static AdmRc showFileSystems(AdmCmdDesc& cmd)
{
    std::string name;
    NdmpSession session;
    std::vector<FilerFileSystem> systems;
    if (const AdmRc rc = admOperands(cmd, 1, {aName(name)})) return rc;
    if (!open(cmd, name, session)) return RC_OK;
    outPrintf(cmd.out, "~~File systems on NAS device %s:~", name.c_str());
    static constexpr const char* heading = " %-20.20s %-7.7s %17.17s %17.17s %10.10s~";
    outPrintf(cmd.out, heading, "Name", "Type", "Occupancy[hi.lo]", "Capacity[hi.lo]", "Status");
    outPrintf(cmd.out, heading, "----", "----", "----------------", "---------------", "----------");
    const NdmpRc rc = session.listFileSystems(systems);
    const auto high = [](std::uint64_t number) { return static_cast<unsigned>(number >> 32); };
    const auto low = [](std::uint64_t number) { return static_cast<unsigned>(number); };
    for (const FilerFileSystem& one : systems)
        outPrintf(cmd.out, " %-20.20s %-7.7s %8X.%08X %8X.%08X %10.10s~", one.name.c_str(), one.type.c_str(),
                  high(one.occupancy), low(one.occupancy), high(one.capacity), low(one.capacity),
                  one.isRestricted ? "Restricted"
                  : one.isOffline  ? "Offline"
                                   : "Online");
    if (rc) outPrintf(cmd.out, " The file server does not tell its file systems, rc = %d~", rc);
    return RC_OK;
}

static AdmRc showDevices(AdmCmdDesc& cmd)
{
    std::string name;
    NdmpSession session;
    std::vector<NdmpDevice> devices;
    if (const AdmRc rc = admOperands(cmd, 1, {aName(name)})) return rc;
    if (!open(cmd, name, session)) return RC_OK;
    NdmpRc rc = session.getDevices(NdmpDeviceKind::tape, devices);
    if (!rc) rc = session.getDevices(NdmpDeviceKind::changer, devices);
    for (const NdmpDevice& one : devices) {
        const char* const kind = one.kind == NdmpDeviceKind::tape ? "Tape drive" : "Changer";
        outPrintf(cmd.out, "%-10s %-24s %s~", kind, one.name.c_str(), one.model.c_str());
    }
    if (rc) outPrintf(cmd.out, " The file server does not tell its devices, rc = %d~", rc);
    return RC_OK;
}

static const AdmCommands commands{
    {"SHOW NASINFO", showInfo}, {"SHOW NASFS", showFileSystems}, {"SHOW NASDEV", showDevices}};
