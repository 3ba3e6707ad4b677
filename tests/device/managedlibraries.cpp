// Libraries of the type L8TX, whose own manager knows and moves all cartridges.
#include "messages/device.h"
#include "platform/file.h"
#include "process/process.h"
#include "support/storagetest.h"
#include "support/virtuallibrary.h"

namespace
{
// The virtual library keeps its manager's list in the file "categories", with one line such as
// "VOL001 501" for a volume. The tests compare this list with the server's own inventory, since
// each command has to keep both in step. The library has only one port, so a second cartridge
// cannot be ejected while the first still lies there.
struct ManagedLibraries : StorageTest {
    const TestLibrary library{{.slots = 6, .ports = 1, .drives = {"K7X6", "K7X6"}}};

    ManagedLibraries()
    {
        run("DEFINE VOLUME BACKUPPOOL disk FORMATSIZE=5 WAIT=YES");
        // These numbers come back in the tests: 501 is scratch, 500 private and 502 scratch for
        // write-once volumes. Any other category belongs to somebody else.
        run("DEFINE LIBRARY ATL LIBTYPE=L8TX SCRATCHCATEGORY=501 PRIVATECATEGORY=500 WORMSCRATCHCATEGORY=502");
        run("DEFINE PATH SERVER1 ATL SRCTYPE=SERVER DESTTYPE=LIBRARY DEVICE=" + (library.folder / "manager"));
        defineDrive("ATL", "D0", library.drive(0));
        defineDrive("ATL", "D1", library.drive(1));
        run("DEFINE DEVCLASS TAPES DEVTYPE=K7X6 LIBRARY=ATL MOUNTWAIT=1");
        run("DEFINE STGPOOL COPIES TAPES POOLTYPE=COPY MAXSCRATCH=5");
        storeFile();
        // Messages of the setup are dropped, so that a test finds only its own.
        server.forget();
    }

    // Waits for the entry, because background processes change the list. The newline belongs to
    // the search text, so category 50 would not match an entry with 500.
    bool isIn(const std::string& volume, int category) const // in the manager's list
    {
        return untilTrue([&] {
            std::string text;
            return fileReadAll(library.folder / "categories", text) == 0 &&
                   text.find(volume + " " + std::to_string(category) + "\n") != std::string::npos;
        });
    }
    void putInto(const std::string& volume, int category) const // as another server would
    {
        std::string text;
        (void)fileReadAll(library.folder / "categories", text);
        ASSERT_EQ(fileReplace(library.folder / "categories", text + volume + " " + std::to_string(category) + "\n"), 0);
    }
};
} // namespace

TEST_F(ManagedLibraries, LabelTakeInUseAndGiveOutTheirVolumes)
{
    EXPECT_EQ(run("SELECT DRIVE_NAME, DEVICE_TYPE, DRIVE_SERIAL FROM DRIVES").rows,
              (Rows{{"D0", "K7X6", "VD0"}, {"D1", "K7X6", "VD1"}}));
    library.add("slot1", "VOL001");
    library.add("port0", "VOL002"); // the manager moves the volume to a slot
    runUntil("LABEL LIBVOLUME ATL SEARCH=YES CHECKIN=SCRATCH", MMS_AUTO_LABEL_COMPLETED);
    EXPECT_EQ(volumes(), (Rows{{"VOL001", "Scratch", ""}, {"VOL002", "Scratch", ""}}));
    EXPECT_TRUE(isIn("VOL001", 501));
    EXPECT_NE(run("SHOW LIBRARY ATL").text.find("devNo=257"), std::string::npos);

    // The first copy takes a scratch volume, which must become private in the inventory and move
    // from 501 to 500 in the manager's list.
    copyAll();
    EXPECT_EQ(volumes(), (Rows{{"VOL001", "Private", "Data"}, {"VOL002", "Scratch", ""}}));
    EXPECT_TRUE(isIn("VOL001", 500));
    EXPECT_TRUE(run("QUERY MOUNT").says(OPER_MOUNTED_DEVICE_IDLE));
    run("DISMOUNT VOLUME VOL001");
    // The volume returns to the slot it was in before the mount.
    EXPECT_EQ(library.barcodeIn("slot1"), "VOL001");
    runUntil("AUDIT VOLUME VOL001", MOUNT_COMPLETE_DRIVE);
    EXPECT_EQ(run("QUERY CONTENT VOL001 DAMAGED=NO").rows.size(), 1u);

    run("DELETE VOLUME VOL001 DISCARDDATA=YES WAIT=YES");
    // A volume without data is scratch again, in the manager's list too.
    EXPECT_TRUE(isIn("VOL001", 501));
    run("DISMOUNT VOLUME VOL001");
    run("UPDATE LIBVOLUME ATL VOL001 STATUS=PRIVATE");
    EXPECT_TRUE(isIn("VOL001", 500));

    // This checkout ejects VOL001 and so fills the only port. The next one uses REMOVE=NO, which
    // needs no port and leaves VOL002 in the library for the checkin.
    runUntil("CHECKOUT LIBVOLUME ATL VOL001", MMS_CHECKOUT_COMPLETED);
    EXPECT_EQ(library.barcodeIn("port0"), "VOL001");
    runUntil("CHECKOUT LIBVOLUME ATL VOL002 REMOVE=NO", MMS_CHECKOUT_COMPLETED);
    EXPECT_EQ(joe->run("QUERY LIBVOLUME").rc, RC_NOTFOUND);
    runUntil("CHECKIN LIBVOLUME ATL VOL002 STATUS=PRIVATE", MMS_MANUAL_CHECKIN_COMPLETED);
    EXPECT_TRUE(isIn("VOL002", 500));
    EXPECT_EQ(server.troubles(), "");
}

// The second checkout cannot eject its cartridge. The test cancels it while it waits and expects
// the volume back as it was.
TEST_F(ManagedLibraries, KeepAVolumeThatFindsNoWayOut)
{
    library.add("slot0", "VOL001");
    library.add("slot1", "VOL002");
    runUntil("LABEL LIBVOLUME ATL SEARCH=YES CHECKIN=SCRATCH", MMS_AUTO_LABEL_COMPLETED);
    runUntil("CHECKOUT LIBVOLUME ATL VOL001", MMS_CHECKOUT_COMPLETED);
    run("CHECKOUT LIBVOLUME ATL VOL002"); // the port is full
    // The volume has this category only while its checkout waits for the port. If it stayed there
    // after the cancel, the server could not use the volume as scratch.
    EXPECT_TRUE(isIn("VOL002", 0xFF11));
    ProcInfo checkout;
    // The search begins at process number 1, so it finds the checkout that is still waiting.
    ASSERT_TRUE(procNextInfo(1, checkout));
    run("CANCEL PROCESS " + std::to_string(checkout.number));
    EXPECT_TRUE(server.says(MMS_CHECKOUT_CANCELLED));
    EXPECT_TRUE(isIn("VOL002", 501));
    EXPECT_EQ(volumes(), (Rows{{"VOL002", "Scratch", ""}}));
}

TEST_F(ManagedLibraries, LeaveToOthersWhatIsTheirs)
{
    // The last digit of the name selects the slot: VOL001 goes to slot1.
    for (const std::string name : {"VOL001", "VOL002", "VOL003"}) library.add("slot" + name.substr(5), name);
    library.add("drive0", "OTHER1");
    // Category 700 is none of the three that ATL was defined with, so these volumes belong to
    // somebody else.
    putInto("OTHER1", 700);
    putInto("VOL002", 700);
    // VOL002 is listed by name and is still left out because of its category. VOL003 is not listed
    // and so stays without a label, which the last part needs.
    runUntil("LABEL LIBVOLUME ATL SEARCH=YES CHECKIN=SCRATCH VOLLIST=VOL001,VOL002", MMS_AUTO_LABEL_COMPLETED);
    EXPECT_EQ(volumes(), (Rows{{"VOL001", "Scratch", ""}}));
    // The foreign cartridge also keeps its drive, so labelling had to do with the other one.
    EXPECT_EQ(library.barcodeIn("drive0"), "OTHER1");
    server.forget();
    run("CHECKIN LIBVOLUME ATL VOL002 STATUS=SCRATCH CHECKLABEL=NO");
    EXPECT_TRUE(server.says(MMS_VOLUME_IN_OTHER_CATEGORY));
    EXPECT_TRUE(server.says(MMS_MANUAL_CHECKIN_FAILED));

    // A volume without its label is ejected.
    run("CHECKIN LIBVOLUME ATL VOL003 STATUS=SCRATCH");
    EXPECT_TRUE(server.says(OPER_INSERT_VOLUME_INTO_LIB));
    EXPECT_EQ(library.barcodeIn("port0"), "VOL003");
    // The checkin waits for the volume to be inserted again, so its process ends only when the
    // request is cancelled.
    run("CANCEL REQUEST 1");
    EXPECT_TRUE(untilTrue([&] { return joe->run("QUERY PROCESS").rc == RC_NOTFOUND; }));
}

TEST_F(ManagedLibraries, AreAuditedAgainstTheirManager)
{
    for (const std::string name : {"VOL001", "VOL002", "VOL003"}) library.add("slot" + name.substr(5), name);
    runUntil("LABEL LIBVOLUME ATL SEARCH=YES CHECKIN=SCRATCH", MMS_AUTO_LABEL_COMPLETED);
    copyAll(); // the volume stays in the drive
    EXPECT_TRUE(isIn("VOL001", 500));
    // An empty target takes the cartridge out of the library. OTHER1 gets its slot, so the slot is
    // full but holds the wrong volume.
    library.carry("VOL002", "slot2", "");
    library.add("slot2", "OTHER1");
    // Now the two sides disagree in both ways: VOL003 is scratch for the server but private for
    // the manager, and OTHER1 is scratch for the manager but unknown to the server.
    putInto("VOL003", 500);
    putInto("OTHER1", 501);
    runUntil("AUDIT LIBRARY ATL", MMS_AUDIT_COMPLETED);
    EXPECT_TRUE(server.says(MMS_AUDIT_MISSING_VOL));
    EXPECT_TRUE(server.says(MMS_VOLUME_CATEGORY_FOUND));
    EXPECT_EQ(volumes(), (Rows{{"VOL001", "Private", "Data"}, {"VOL003", "Scratch", ""}}));
    // The server's view wins for VOL003. The unknown OTHER1 is made private, so it cannot be given
    // out as scratch, but it does not enter the inventory.
    EXPECT_TRUE(isIn("VOL001", 500) && isIn("VOL003", 501) && isIn("OTHER1", 500));
}

TEST_F(ManagedLibraries, FindWhatACrashHasLeftInADrive)
{
    library.add("slot0", "VOL001");
    runUntil("LABEL LIBVOLUME ATL SEARCH=YES CHECKIN=SCRATCH", MMS_AUTO_LABEL_COMPLETED);
    copyAll();
    run("DISMOUNT VOLUME VOL001");
    halt();
    // After a clean halt, the cartridge is put into a drive by hand to look like what a crash
    // leaves behind.
    library.carry("VOL001", "slot0", "drive1");
    start();
    EXPECT_TRUE(server.says(MMS_LIB_INIT_DONE));
    // The start has to empty the drive, or the volume could not be mounted from its slot.
    EXPECT_EQ(library.barcodeIn("drive1"), "");
    storeFile();
    copyAll();
    // The second copy goes to the same volume, so it now holds both files.
    EXPECT_EQ(run("QUERY CONTENT VOL001").rows.size(), 2u);
}

TEST_F(ManagedLibraries, KeepWriteOnceVolumesApart)
{
    library.add("slot0", "VOL001");
    // The third argument makes this cartridge a write-once one. Labelling must notice that and
    // choose 502 instead of 501.
    library.add("slot1", "ONCE01", "worm megabytes 20");
    runUntil("LABEL LIBVOLUME ATL SEARCH=YES CHECKIN=SCRATCH", MMS_AUTO_LABEL_COMPLETED);
    EXPECT_TRUE(isIn("VOL001", 501) && isIn("ONCE01", 502));
    run("DEFINE DEVCLASS SAFE DEVTYPE=K7X6 LIBRARY=ATL WORM=YES");
    run("DEFINE STGPOOL SAFECOPIES SAFE POOLTYPE=COPY MAXSCRATCH=5");
    run("BACKUP STGPOOL BACKUPPOOL SAFECOPIES WAIT=YES");
    copyAll();
    // Each pool took the volume of its own kind, though both were scratch in the same library.
    EXPECT_EQ(run("SELECT VOLUME_NAME, STGPOOL_NAME FROM VOLUMES WHERE DEVCLASS_NAME<>'DISK' ORDER BY 1").rows,
              (Rows{{"ONCE01", "SAFECOPIES"}, {"VOL001", "COPIES"}}));
}

TEST_F(ManagedLibraries, WaitForAManagerThatIsNotReady)
{
    library.add("slot0", "VOL001");
    // The fault is gone by the next command: labelling meets it and fails, and the checkin after
    // it succeeds.
    library.spoil("manager state 0200");
    server.forget();
    run("LABEL LIBVOLUME ATL SEARCH=YES CHECKIN=SCRATCH");
    EXPECT_TRUE(server.says(MMS_LIB_NOT_READY));
    EXPECT_TRUE(server.says(MMS_LABEL_FAILED));
    runUntil("CHECKIN LIBVOLUME ATL SEARCH=YES STATUS=SCRATCH CHECKLABEL=NO", MMS_AUTO_CHECKIN_COMPLETED);

    // If the drive still has a volume, the drive is emptied first.
    library.spoil("manager 1 68");
    // The copy succeeds although its first attempt to mount meets a fault.
    copyAll();
    EXPECT_EQ(volumes(), (Rows{{"VOL001", "Private", "Data"}}));
}
