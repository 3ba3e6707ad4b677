// Drives and libraries whose device names have changed, and the trace of device requests.
#include <fstream>

#include "device/mms/mms.h"
#include "device/scsi/devicetrace.h"
#include "device/scsi/scsidevice.h"
#include "kernel/options.h"
#include "messages/admin.h"
#include "messages/device.h"
#include "nas/nacatalogue.h"
#include "support/storagetest.h"
#include "support/virtuallibrary.h"

namespace
{
// Starts the tests with a path that leads to the wrong device: D1 has the serial number VD1, which
// belongs to the second drive, while its path names the first. The tests then switch discovery on
// or change the definitions, and look at what became of the path.
struct DrivePaths : StorageTest {
    const TestLibrary library{{.drives = {"LTO5", "LTO5"}}};

    DrivePaths()
    {
        run("DEFINE LIBRARY HAND");
        run("DEFINE DRIVE HAND D1 SERIAL=VD1");
        TmTxn txn(HERE);
        NaPath path;
        path.device = library.drive(0);
        EXPECT_EQ(naDefinePath(txn, "JOE", {"HAND", "D1"}, {}, path), naOk);
        EXPECT_EQ(txn.end(), tmOk);
        server.forget();
    }
    // The option is global to the process and would otherwise remain on for the tests that follow.
    ~DrivePaths() override { platformOptions.sanDiscovery = sanOff; }

    // Reads the path from the catalogue, so it shows what was stored and not what an open drive
    // uses. An offline path gets " offline" after its device, and a missing one gives an empty
    // string.
    std::string path()
    {
        PathPointer found;
        EXPECT_EQ(naObtainPathAttr({"HAND", "D1"}, {}, found), naOk);
        return found ? found->device + (found->isOnline ? "" : " offline") : "";
    }
};
} // namespace

TEST_F(DrivePaths, APathFollowsItsDrive)
{
    MmsDrive drive;
    EXPECT_EQ(drive.acquire("HAND", "D1"), mmsNoPath); // the device now belongs to another drive
    EXPECT_TRUE(server.says(CAN_NOT_FIND_DRIVE_PATH));
    // Without discovery the mismatch is reported, but the path stays as it was.
    EXPECT_EQ(path(), library.drive(0));
    platformOptions.sanDiscovery = sanOn;
    // Now the serial number is looked for on the other devices. It is found at the second drive,
    // and the path is rewritten before the drive is handed out.
    EXPECT_EQ(drive.acquire("HAND", "D1"), mmsOk);
    EXPECT_EQ(drive.device(), library.drive(1));
    EXPECT_EQ(path(), library.drive(1));
    EXPECT_TRUE(server.says(UPDATE_WITH_NEW_SAN_DISCOVERED_PATH));
    // The drive must be free first, since its definition cannot be updated while it is in use.
    drive.release();
    run("UPDATE DRIVE HAND D1 SERIAL=GONE");
    EXPECT_EQ(drive.acquire("HAND", "D1"), mmsNoPath);
    // No device has the serial number GONE. The path keeps its last device name and is just taken
    // offline.
    EXPECT_EQ(path(), library.drive(1) + " offline");
    EXPECT_TRUE(server.says(MMS_PATH_TAKEN_OFFLINE));
}

TEST_F(DrivePaths, APathFollowsItsLibrary)
{
    // A name in the library's folder at which there is no changer.
    const std::string away = library.folder / "changer7";
    run("DEFINE LIBRARY ROBOT LIBTYPE=SCSI");
    run("DEFINE PATH SERVER1 ROBOT SRCTYPE=SERVER DESTTYPE=LIBRARY DEVICE=" + library.changer());
    const auto device = [] {
        PathPointer found;
        return naObtainPathAttr({"ROBOT"}, {}, found) != naOk ? "" : found->device;
    };
    // Changes the stored name directly, as if the changer had moved after its path was defined.
    EXPECT_EQ(naUpdateDevicePath({"ROBOT"}, {}, away), naOk);
    // With discovery off the query fails and leaves the wrong name in place; with discovery on the
    // same query repairs it.
    EXPECT_NE(joe->run("QUERY LIBCONFIG ROBOT TYPE=SLOT").rc, RC_OK);
    EXPECT_EQ(device(), away);
    platformOptions.sanDiscovery = sanOn;
    run("QUERY LIBCONFIG ROBOT TYPE=SLOT");
    EXPECT_EQ(device(), library.changer());
    EXPECT_TRUE(server.says(UPDATE_WITH_NEW_SAN_DISCOVERED_PATH));
}

TEST_F(DrivePaths, OnlyADriveIsTakenForOne)
{
    run("DEFINE LIBRARY ROBOT LIBTYPE=SCSI");
    run("DEFINE PATH SERVER1 ROBOT SRCTYPE=SERVER DESTTYPE=LIBRARY DEVICE=" + library.changer());
    run("DEFINE DRIVE ROBOT NEW ELEMENT=257");
    run("DEFINE DRIVE HAND NEW");
    // NEW is defined in both libraries, so the query has to name the library as well as the drive.
    for (const std::string in : {"ROBOT", "HAND"}) {
        const std::string path = " PATH SERVER1 NEW SRCTYPE=SERVER DESTTYPE=DRIVE LIBRARY=" + in + " DEVICE=";
        const std::string select =
            "SELECT DEVICE_TYPE FROM DRIVES WHERE DRIVE_NAME='NEW' AND LIBRARY_NAME='" + in + "'";
        // The changer answers as a device, but not as a drive. The path is refused and the drive's
        // type remains unknown.
        run("DEFINE" + path + library.changer(), RC_SYNTAX);
        EXPECT_EQ(valueOf(select), "UNKNOWN");
        run("DEFINE" + path + library.drive(1));
        // A refused update must not touch what the valid path has found out: the type is still
        // LTO.
        run("UPDATE" + path + library.changer() + " AUTODETECT=YES", RC_SYNTAX);
        EXPECT_EQ(valueOf(select), "LTO");
    }
}

TEST_F(DrivePaths, AReplacedDriveKeepsItsPath)
{
    // Replaces the description of the library: the first drive now has another serial number and a
    // new world wide name.
    std::ofstream(library.folder / "library") << "drive LTO5 NEW 3000000000000007\n";
    run("UPDATE DRIVE HAND D1 WWN=3000000000000007");
    MmsDrive drive;
    ASSERT_EQ(drive.acquire("HAND", "D1"), mmsOk);
    // The world wide name is enough to recognize the drive, so its path holds although the serial
    // number differs. That number is then taken over into the definition.
    EXPECT_EQ(drive.device(), library.drive(0));
    DriveView view;
    EXPECT_TRUE(mmsFindDriveDesc("HAND", "D1", view));
    EXPECT_EQ(view.drive->serial, "NEW");
}

TEST_F(DrivePaths, ComeFromTheMappingsOfAnOlderServer)
{
    server.add(ServerDefinition{.name = "AGENT"});
    TbHandle* old;
    {
        TmTxn txn(HERE);
        ASSERT_EQ(tbCreate(txn, "MMS.Drives.Mapped", {13, 3, 0}), tbOk);
        ASSERT_EQ(tbOpen(txn, "MMS.Drives.Mapped", old), tbOk);
        // Of the four rows just the first becomes a path. The two with GONE name a drive or a
        // server that is not defined, and each gives a message; the last would replace an existing
        // path.
        const char* const mappings[][2] = {
            {"AGENT", "D1"}, {"AGENT", "GONE"}, {"GONE", "D1"}, {"SERVER1", "D1"}}; // SERVER1 has a path to D1 already
        for (const auto& [source, drive] : mappings) {
            const TbColValue row[] = {source, "HAND", drive, {}, {}, {}, 0U, {}, "/dev/there"};
            EXPECT_EQ(tbInsert(*old, row), tbOk);
        }
        EXPECT_EQ(txn.end(), tmOk);
    }
    restart();
    EXPECT_TRUE(server.says(ADM_PATH_RESOURCE_NOT_DEFINED, 2));
    // One path is that of SERVER1 from the setup, the other the converted one of AGENT.
    EXPECT_EQ(valueOf("SELECT COUNT(*) FROM PATHS"), "2");
    EXPECT_EQ(valueOf("SELECT DEVICE FROM PATHS WHERE SOURCE_NAME='AGENT'"), "/dev/there");
    EXPECT_EQ(path(), library.drive(0));
    TmTxn txn(HERE);
    TbRow row;
    ASSERT_EQ(tbOpen(txn, "MMS.Drives.Mapped", old), tbOk);
    EXPECT_EQ(tbSearchBounds(*old, {}), tbOk);
    // The old table is empty after the conversion, so another start has nothing to convert.
    EXPECT_EQ(tbFetchNext(*old, row), tbNotFound);
}

TEST_F(DrivePaths, TheDriversTraceIsKeptUntilItIsAskedFor)
{
    DeviceIdentity identity;
    run("DDTRACE START TAPEDD LIBRARYDD FLAGS=FULL,EE");
    EXPECT_EQ(scsiIdentify(library.drive(0), identity), 0);
    EXPECT_EQ(scsiIdentify(library.changer(), identity), 0);
    run("DDTRACE END LIBRARYDD");
    // The library trace has ended by now, while that of the tape driver still runs.
    EXPECT_EQ(scsiIdentify(library.changer(), identity), 0);
    run("DDTRACE END TAPEDD");
    EXPECT_GE(deviceTraceGet("TAPEDD").size(), 6U);
    // A trace can be asked for by driver or by device. The changer is the one library device used
    // here, so both ways give the same number of entries.
    EXPECT_EQ(deviceTraceGet("LIBRARYDD").size(), deviceTraceGet(library.changer()).size());
    EXPECT_EQ(joe->run("DDTRACE START TAPEDD FLAGS=BASE,FULL").rc, RC_SYNTAX);
    // The START before was refused for its flags and has not begun a trace.
    EXPECT_TRUE(joe->run("DDTRACE GET TAPEDD").says(TRACE_NOT_ACTIVE));
    // HAND is a library, neither a driver nor a device.
    EXPECT_TRUE(joe->run("DDTRACE GET HAND").says(ATTRIB_BAD_VALUE));
}
