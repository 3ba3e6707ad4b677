// Devices that the operating system knows: QUERY OSDEVICES, and for storage networks QUERY SAN, SHOW SAN, table SAN.
#include "admin/admquery.h"
#include "admin/sqlcatalog.h"
#include "admin/sqltables.h"
#include "device/scsi/changer.h"
#include "kernel/options.h"
#include "messages/admin.h"
#include "messages/device.h"
#include "messages/nas.h"
#include "messages/output.h"
#include "output/stream.h"
#include "platform/scsidevices.h"

using Device = const ScsiDevice&;

static bool isDrive(Device device) { return device.type == scsiTape; }
static bool isLibrary(Device device) { return device.type == scsiChanger; }
static Cell number(unsigned value) { return value; }

// ---- QUERY OSDEVICES -----------------------------------------------------------------------------------------------

static constexpr AdmColumn<ScsiDevice> systemColumns[] = {
    {{HD_DEVTYPE, 7, alignLeft, 1032},
     inAll,
     [](Device d) -> Cell { return isLibrary(d) ? "CHANGER"
                                   : isDrive(d) ? "DRIVE"
                                                : "UNKNOWN"; }},
    {{HD_VENDOR, 8, alignLeft, 1032}, inAll, [](Device d) { return admTextOrNone(d.vendor); }},
    {{HD_PRODUCT, 16, alignLeft, 1033}, inAll, [](Device d) { return admTextOrNone(d.product); }},
    {{HD_SERIAL, 16, alignLeft, 1261}, inAll, [](Device d) { return admTextOrNone(d.serial); }},
    {{HD_DEVICE_NAME, 12, alignLeft, 1254}, inAll, [](Device d) { return admTextOrNone(d.name); }},
    {{HD_DRIVER, 6, alignLeft, 1032}, inAll, [](Device d) { return d.name.empty() ? Cell() : Cell("NATIVE"); }},
    {{HD_SCSI_PORT, 4, alignRight, 1037}, inLong, [](Device d) { return number(d.port); }},
    {{HD_SCSI_BUS, 4, alignRight, 1038}, inLong, [](Device d) { return number(d.bus); }},
    {{HD_SCSI_TARGET, 6, alignRight, 1039}, inLong, [](Device d) { return number(d.target); }},
    {{HD_LUN_NAME, 4, alignRight, 1256}, inLong, [](Device d) { return number(d.lun); }},
    {{HD_OWNED_LIBRARY, 12, alignLeft, 1254},
     inLong,
     [](Device d) -> Cell { return !isDrive(d)         ? "N/A"
                                   : d.library.empty() ? "UNKNOWN"
                                                       : d.library; }},
    {{HD_ELEMENT, 7, alignRight, 1256}, inAll, [](Device d) { return d.element ? number(d.element) : Cell(); }},
    {{HD_DRIVER_CHANGE_NEEDED, 6, alignLeft, 1032}, inLong, [](Device d) { return admYesNo(d.name.empty()); }},
};

static AdmRc querySystemDevices(AdmCmdDesc& cmd)
{
    enum class Driver { any, native, none, other }; // `other`: not available on this system
    int type = 0;
    Driver driver = Driver::any;
    AdmFormat format = AdmFormat::standard;
    if (const AdmRc rc = admOperands(
            cmd, 0, {},
            {{"TYPE", aWord<int>(type, {{"ANY", 3, 0}, {"TAPE", 4, scsiTape}, {"CHANGER", 7, scsiChanger}})},
             {"DRIVER", aWord<Driver>(driver, {{"ANY", 3, Driver::any},
                                               {"QUENBYDD", 3, Driver::other},
                                               {"KVSDD", 3, Driver::other},
                                               {"NATIVEDD", 6, Driver::native},
                                               {"NONE", 4, Driver::none}})},
             {"FORMAT", aShortFormat(format)}}))
        return rc;
    std::vector<ScsiDevice> devices = scsiListDevices();
    scsiFindLibraries(devices);
    std::erase_if(devices, [&](Device device) {
        const Driver itsOwn = device.name.empty() ? Driver::none : Driver::native;
        const bool isOfTape = isDrive(device) || isLibrary(device);
        return !isOfTape || (type && type != device.type) || (driver != Driver::any && driver != itsOwn);
    });
    return admShowAll(cmd, systemColumns, format, devices);
}

// ---- Devices in the storage network --------------------------------------------------------------------------------

static std::vector<ScsiDevice> listNetwork()
{
    if (platformOptions.sanDiscovery != sanOn) return {};
    std::vector<ScsiDevice> devices = scsiListDevices();
    std::erase_if(devices, [](Device device) { return device.portWwn.empty(); });
    return devices;
}

static constexpr AdmColumn<ScsiDevice> networkColumns[] = {
    {{HD_DEVTYPE, 8, alignLeft, 490},
     inAll,
     [](Device d) -> Cell { return isDrive(d) ? RESP_DRIVE_CAP : RESP_LIBRARY_CAP; }},
    {{HD_VENDOR, 8, alignLeft, 1032}, inAll, [](Device d) { return admTextOrNone(d.vendor); }},
    {{HD_PRODUCT, 16, alignLeft, 1033}, inAll, [](Device d) { return admTextOrNone(d.product); }},
    {{HD_SERIAL, 16, alignLeft, 1261}, inAll, [](Device d) { return admTextOrNone(d.serial); }},
    {{HD_DEVICE_NAME, 18, alignLeft, 1254}, inAll, [](Device d) { return admTextOrNone(d.name); }},
    {{HD_DATAMOVER, 5, alignRight, 1034}, inLong, [](Device) { return admYesNo(false); }},
    {{HD_NODE_WWN, 16, alignLeft, 1035}, inLong, [](Device d) -> Cell { return d.nodeWwn; }},
    {{HD_PORT_WWN, 16, alignLeft, 1036}, inLong, [](Device d) -> Cell { return d.portWwn; }},
    {{HD_LUN_NAME, 4, alignRight, 1256}, inLong, [](Device d) { return number(d.lun); }},
    {{HD_SCSI_PORT, 4, alignRight, 1037}, inLong, [](Device d) { return number(d.port); }},
    {{HD_SCSI_BUS, 4, alignRight, 1038}, inLong, [](Device d) { return number(d.bus); }},
    {{HD_SCSI_TARGET, 6, alignRight, 1039}, inLong, [](Device d) { return number(d.target); }},
};

static AdmRc queryNetwork(AdmCmdDesc& cmd)
{
    static constexpr int others = 99; // no listed device has this type
    int type = 0;
    AdmFormat format = AdmFormat::standard;
    if (const AdmRc rc = admOperands(
            cmd, 0, {},
            {{"TYPE",
              aWord<int>(type,
                         {{"ANY", 1, 0}, {"DRIVE", 2, scsiTape}, {"LIBRARY", 4, scsiChanger}, {"OTHER", 5, others}})},
             {"FORMAT", aShortFormat(format)}}))
        return rc;
    if (platformOptions.sanDiscovery != sanOn) return admTell(cmd, RC_NOTFOUND, HBAAPI_SAN_DISCOVERY_DISABLED);
    std::vector<ScsiDevice> devices = listNetwork();
    std::erase_if(devices, [type](Device device) {
        return (!isDrive(device) && !isLibrary(device)) || (type && type != device.type);
    });
    return admShowAll(cmd, networkColumns, format, devices);
}

static AdmRc showNetwork(AdmCmdDesc& cmd)
{
    if (const AdmRc rc = admOperands(cmd, 0, {})) return rc;
    const std::vector<ScsiDevice> devices = listNetwork();
    if (devices.empty()) outPrintf(cmd.out, "~No SAN devices found~");
    for (Device device : devices) {
        outPrintf(cmd.out, "~Device Type=%d, vendor=%s, product=%s, serial=%s, device=%s~", device.type,
                  device.vendor.c_str(), device.product.c_str(), device.serial.c_str(), device.name.c_str());
        outPrintf(cmd.out, "  FC ID=%08X, Node WWN=%s, Port WWN=%s~", device.portId, device.nodeWwn.c_str(),
                  device.portWwn.c_str());
        outPrintf(cmd.out, "  SCSI Port=%u, SCSI Bus=%u, SCSI Target=%u, SCSI Lun=%u~", device.port, device.bus,
                  device.target, device.lun);
    }
    return RC_OK;
}

static const AdmCommands commands{
    {"QUERY OSDEVICES", querySystemDevices}, {"QUERY SAN", queryNetwork}, {"SHOW SAN", showNetwork}};

// ---- SAN -----------------------------------------------------------------------------------------------------------

static std::string typeName(Device device)
{
    switch (device.type) {
    case scsiTape:
        return outGetMsgText(RESP_DRIVE_CAP);
    case scsiChanger:
        return outGetMsgText(RESP_LIBRARY_CAP);
    case scsiGateway:
        return outGetMsgText(RESP_GATEWAY_CAP);
    default:
        return outGetMsgText(RESP_UNKNOWN_INS, device.type);
    }
}

int sqlDeclareSan(SqlDb& db)
{
    static const SqlRecords<ScsiDevice> devices{"SAN",
                                                listNetwork,
                                                {{"DEVICE_TYPE", typeName},
                                                 {"VENDOR", &ScsiDevice::vendor},
                                                 {"PRODUCT", &ScsiDevice::product},
                                                 {"SERIAL", &ScsiDevice::serial},
                                                 {"DEVICE", &ScsiDevice::name},
                                                 {"IS_DATAMOVER", [](Device) { return "NO"; }},
                                                 {"NODE_WWN", &ScsiDevice::nodeWwn},
                                                 {"PORT_WWN", &ScsiDevice::portWwn},
                                                 {"LUN", &ScsiDevice::lun},
                                                 {"SCSI_PORT", &ScsiDevice::port},
                                                 {"SCSI_BUS", &ScsiDevice::bus},
                                                 {"SCSI_TARGET", &ScsiDevice::target}}};
    return devices.declare(db);
}
