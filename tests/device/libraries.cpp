// Drives of libraries: their users, their paths, and the audit of their rows.
#include <atomic>
#include <thread>

#include "device/mms/mms.h"
#include "device/mms/mmsaudit.h"
#include "support/storagetest.h"

namespace
{
// The device class brings its own library FILES with a single drive FILES1. With one drive, every
// second user meets the first one, which is what the tests of waiting need.
struct Libraries : StorageTest {
    Libraries() { run("DEFINE DEVCLASS FILES DEVTYPE=FILE SHARED=YES MOUNTLIMIT=1"); }
    // Asks for some drive of the class, where the other form of acquire names a library and a
    // drive.
    static MmsMount mount() { return {.devClass = pvrFindDevClass("FILES")}; }
};
} // namespace

TEST_F(Libraries, GiveADriveToOneUserAtATime)
{
    MmsDrive drive;
    ASSERT_EQ(drive.acquire(mount()), mmsOk);
    EXPECT_EQ(drive.definition().name, "FILES1");
    MmsDrive second;
    // Asking for a drive by name fails at once when it is in use, while a request by class waits,
    // as the thread below does.
    EXPECT_EQ(second.acquire("FILES", "FILES1"), mmsDriveInUse);

    run("DELETE DRIVE FILES FILES1", RC_INUSE);
    run("UPDATE DRIVE FILES FILES1 SERIAL=17", RC_INUSE);
    run("UPDATE DEVCLASS FILES MOUNTLIMIT=0"); // does not take the drive away
    EXPECT_EQ(mmsListDrives("FILES").size(), 1u);

    // Begins with an error, so mmsOk can come only from the waiting thread.
    std::atomic<MmsRc> rc{mmsInternal};
    std::thread waiter([&] { rc = second.acquire(mount()); });
    // The waiter gets the drive whether it asked before or after this release.
    drive.release();
    waiter.join();
    EXPECT_EQ(rc, mmsOk);

    { // an uncommitted deletion does not take the drive away
        TmTxn txn(HERE);
        // Released inside the transaction, so the drive is free while its deletion is still
        // pending.
        second.release();
        ASSERT_EQ(mmsDeleteDrive(txn, "FILES", "FILES1"), mmsOk);
        EXPECT_EQ(mmsCountAvailableDrives("FILES", DeviceType::file), 1u);
        // The block ends without txn.end(), which drops the deletion, and the waiter receives the
        // drive.
        waiter = std::thread([&] { rc = second.acquire(mount()); });
    }
    waiter.join();
    EXPECT_EQ(rc, mmsOk);

    run("UPDATE DRIVE FILES FILES1 ONLINE=NO"); // counts for the next user
    second.release();
    // The drive is free but offline, so there is nothing to wait for and the request fails at
    // once.
    EXPECT_EQ(second.acquire(mount()), mmsNoFreeDrive);
    run("DELETE DRIVE FILES FILES1");
    run("DELETE LIBRARY FILES");
    EXPECT_EQ(second.acquire(mount()), mmsNoLibrary);
}

// ---- Paths ---------------------------------------------------------------------------------------------------------

static std::map<std::string, std::string> devices; // by drive
// Shows whether a drive still holds its path, without keeping the path alive itself.
static std::weak_ptr<void> heldPath;

static MmsRc findDevice(const std::string&, const std::string& drive, std::string& device)
{
    // Looks with contains first, since operator[] would add an empty entry and make the drive look
    // as if it had a path.
    device = devices.contains(drive) ? devices[drive] : "";
    return device.empty() ? mmsNoPath : mmsOk;
}

// Replaces the catalogue of paths by the map above. The library code finds, counts and checks
// paths through these functions, and take also hands out an object that the drive keeps for as
// long as it uses the path.
static constexpr MmsPaths somePaths{
    .take =
        [](const std::string& library, const std::string& drive, std::string& device, std::shared_ptr<void>& held) {
            heldPath = held = std::make_shared<int>();
            return findDevice(library, drive, device);
        },
    .takeFrom = nullptr,
    .find = findDevice,
    .findFrom = [](const std::string&, const std::string& library, const std::string& drive,
                   std::string& device) { return findDevice(library, drive, device); },
    .checkNone = [](TmTxnDesc*, const std::string&,
                    const std::string& drive) { return devices.contains(drive) ? mmsHasPaths : mmsOk; },
    .isReached = [](const std::string&, const std::string& drive) { return devices.contains(drive); },
    .takeOffline = [](const std::string&, const std::string&) {},
    .define =
        [](TmTxnDesc*, const MmsOldPath& path) {
            devices[path.drive] = path.device;
            return mmsOk;
        }};

TEST_F(Libraries, ReachDrivesByTheirPaths)
{
    run("DEFINE LIBRARY DESK");
    run("DEFINE DRIVE DESK LEFT");
    run("DEFINE DRIVE DESK RIGHT");
    {
        TmTxn txn(HERE); // rows as older servers have written them
        Drive old{"DESK", "LEFT"};
        // The row is fetched first, so that replace changes one column and leaves the others as
        // they are.
        EXPECT_EQ(drives.fetch(txn, old), tbOk);
        old.oldDevice = "/dev/left";
        EXPECT_EQ(drives.replace(txn, old), tbOk);
        Library desk{"DESK"};
        EXPECT_EQ(libraries.fetch(txn, desk), tbOk);
        desk.oldScratchCategory = 500;
        EXPECT_EQ(libraries.replace(txn, desk), tbOk);
        EXPECT_EQ(txn.end(), tmOk);
    }
    MmsDrive drive;
    EXPECT_EQ(drive.acquire("DESK", "LEFT"), mmsNoPath);
    // Setting the paths also converts the old rows: define is called for LEFT, which puts
    // /dev/left into the map. RIGHT had no device and stays unreachable.
    mmsSetPaths(&somePaths);
    EXPECT_EQ(drive.acquire("DESK", "RIGHT"), mmsNoPath);
    ASSERT_EQ(drive.acquire("DESK", "LEFT"), mmsOk);
    EXPECT_EQ(drive.device(), "/dev/left");
    EXPECT_EQ(mmsCountAvailableDrives("DESK", DeviceType::lto), 1u) << "nothing leads to the other one";
    EXPECT_EQ(mmsGetDriveName(drive.definition()), "LEFT (/dev/left)");
    // The old column is cleared by the conversion, so the device is kept in one place only.
    EXPECT_FALSE(drive.definition().oldDevice);
    // The old category 500 is converted as well and becomes 501.
    EXPECT_EQ(mmsFindLibDesc("DESK")->scratchCategory, 501u);
    EXPECT_FALSE(heldPath.expired());
    drive.release();
    // Release must let go of the path, not just of the drive.
    EXPECT_TRUE(heldPath.expired());
    // checkNone still finds a path to LEFT and blocks its deletion; RIGHT has none and can go.
    run("DELETE DRIVE DESK LEFT", RC_ISREFERENCED);
    run("DELETE DRIVE DESK RIGHT");
    // The table of functions applies to the whole process, so it must not stay set for later
    // tests.
    mmsSetPaths(nullptr);
}

TEST_F(Libraries, AreAudited)
{
    // The audit works on the database while the server is down.
    halt();
    server.workInDatabase([] {
        {
            TmTxn txn(HERE);
            // Plants three faults: a drive and a volume in a library that does not exist, and a
            // library of an unknown type.
            EXPECT_EQ(drives.insert(txn, {.library = "GONE", .name = "ONE"}), tbOk);
            EXPECT_EQ(libVolumes.insert(txn, {.library = "GONE", .name = "VOL1"}), tbOk);
            EXPECT_EQ(libraries.insert(txn, {.name = "ODD", .type = static_cast<LibraryType>(50)}), tbOk);
            EXPECT_EQ(txn.end(), tmOk);
        }
        // Each run counts for itself. The first one only looks, so the second still finds three
        // faults to correct, and the third finds none.
        AuditControl looks{.name = "AUDITDB"}, fixes{.name = "AUDITDB", .fix = true}, again{.name = "AUDITDB"};
        EXPECT_EQ(pvrAudit(looks), 0);
        EXPECT_EQ(looks.faults, 3);
        EXPECT_EQ(pvrAudit(fixes), 0);
        EXPECT_EQ(fixes.corrections, 3);
        EXPECT_EQ(pvrAudit(again), 0);
        EXPECT_EQ(again.faults, 0);
        const TmTxn txn(HERE);
        Library odd{"ODD"};
        Drive kept{"FILES", "FILES1"};
        EXPECT_EQ(libraries.fetch(txn, odd), tbOk);
        // An unknown type is corrected to manual, and the library is kept.
        EXPECT_EQ(odd.type, LibraryType::manual);
        // The sound drive from the setup must survive the corrections.
        EXPECT_EQ(drives.fetch(txn, kept), tbOk);
        return 0;
    });
}
