// Optical disks: sectors in a drive, and volumes with two sides.
#include <filesystem>

#include "device/optical/opticallabel.h"
#include "device/scsi/opticaldrive.h"
#include "messages/device.h"
#include "messages/storage.h"
#include "platform/filefaults.h"
#include "support/storagetest.h"
#include "support/virtuallibrary.h"

// ---- Drives --------------------------------------------------------------------------------------------------------

static std::vector<std::byte> sectors(std::size_t count, int value)
{
    // Fills every byte of the 1024-byte sectors with the same value, so a later comparison shows
    // which write a sector came from: sectors(2, 5) is 2048 bytes of 5.
    return std::vector<std::byte>(count * 1024, static_cast<std::byte>(value));
}

// Works on the drive itself, without a server: one side is written piece by piece, and after each
// step findBlank has to report the first sector that is still unwritten. Every sector takes just
// one write, so the order of the steps matters. A refused write must leave no trace, or the
// filling loop further down would fail.
TEST(OpticalDrives, WriteOnlyOnceWhereDisksAreSoAndFindTheirEnd)
{
    const TestLibrary library({.drives = {"WORM14"}});
    library.add("drive0", "DISK1", "megabytes 80");
    std::unique_ptr<OpticalDrive> drive;
    ASSERT_EQ(OpticalDrive::open(library.drive(0), drive), 0);
    OpticalMedium disk;
    ASSERT_EQ(drive->prepare(disk), compOk);
    EXPECT_EQ(disk.sectorSize, 1024u);
    EXPECT_EQ(disk.sectors, 80u * 1024);
    EXPECT_TRUE(disk.isWorm);
    std::vector<std::byte> data(3 * 1024);
    // A read that begins at a blank sector fails with compEndOfData, while findBlank answers with
    // that same sector, 24.
    EXPECT_EQ(drive->read(24, data), compEndOfData);
    std::uint32_t blank = 0;
    EXPECT_EQ(drive->findBlank(24, blank), compOk);
    EXPECT_EQ(blank, 24u);
    EXPECT_EQ(drive->write(24, sectors(2, 5)), compOk);
    // Sector 25 already holds the second half of the write at 24. The refusal must come before
    // anything is written, so the first blank sector is still 26.
    EXPECT_EQ(drive->write(25, sectors(2, 6)), compWormIsWritten);
    EXPECT_EQ(drive->findBlank(24, blank), compOk);
    EXPECT_EQ(blank, 26u);
    // Three sectors are asked for and only 24 and 25 are written. Unlike the read that began at a
    // blank sector, this one succeeds, because it has some data to return.
    EXPECT_EQ(drive->read(24, data), compOk); // the data, and then zeros
    EXPECT_TRUE(std::equal(data.begin(), data.begin() + 2048, sectors(2, 5).begin()));
    EXPECT_EQ(data.back(), std::byte{0});
    // Two sectors starting at the last one would reach one sector past the end. The last sector
    // must stay blank here, since the loop below still has to write it.
    EXPECT_EQ(drive->write(disk.sectors - 1, sectors(2, 7)), compOutOfRange);
    const std::uint32_t left = disk.sectors - 26;
    // Goes in pieces of 1024 sectors. From 26 to 81920 there are 81894 sectors, which is 79 full
    // pieces and a last one of 998, hence the std::min.
    for (std::uint32_t at = 26; at < disk.sectors; at += 1024)
        ASSERT_EQ(drive->write(at, sectors(std::min(1024U, disk.sectors - at), 8)), compOk);
    EXPECT_GT(left, 65'536u); // more than one search command covers
    EXPECT_EQ(drive->findBlank(24, blank), compEndOfMedium);

    EXPECT_EQ(drive->unload(), compOk);
    EXPECT_EQ(drive->testReady(), compNoMedium);
    library.carry("DISK1", "drive0", "");
    // The file name tells which side is up: with the ending .B the disk lies in the drive with its
    // other side to the head.
    std::filesystem::rename(library.folder / "DISK1", library.folder / "drive0/DISK1.B");
    // After a change of disk the first prepare may report a unit attention, which a drive reports
    // once; then the second call has to succeed.
    ASSERT_EQ(drive->prepare(disk) == compUnitAttention ? drive->prepare(disk) : compOk, compOk);
    // Sector 24 is blank again although the first side is full, so each side has its own sectors.
    EXPECT_EQ(drive->read(24, data), compEndOfData);
}

// ---- Volumes -------------------------------------------------------------------------------------------------------

namespace
{
// Gives the server a primary pool on disk and a virtual library of two equal drives. The tests
// store files, copy them to the optical pool COPIES and then look at volumes, messages and audits.
// Which disks exist, and whether a robot or a person moves them, is left to each test.
struct Disks : StorageTest {
    const TestLibrary library;

    explicit Disks(const char* drive = "UDO1") : library({.slots = 3, .ports = 1, .drives = {drive, drive}})
    {
        run("DEFINE VOLUME BACKUPPOOL disk FORMATSIZE=30 WAIT=YES");
    }

    // Defines just one of the two drives, so a disk that is full on one side has to be turned over
    // in the same drive. A test that needs two disks mounted at once defines the other drive
    // itself.
    void defineRobot()
    {
        run("DEFINE LIBRARY ROBOT LIBTYPE=SCSI");
        run("DEFINE PATH SERVER1 ROBOT SRCTYPE=SERVER DESTTYPE=LIBRARY DEVICE=" + library.changer());
        defineDrive("ROBOT", "D0", library.drive(0));
    }
    // Waits for the completion message, because the command goes on in the background. It can be
    // called again when more disks have been put into slots.
    void labelAll()
    {
        runUntil("LABEL LIBVOLUME ROBOT SEARCH=YES LABELSOURCE=BARCODE CHECKIN=SCRATCH", MMS_AUTO_LABEL_COMPLETED);
    }
    void copyOneOfTwoFiles() // to DISK1; the other one is to be copied next
    {
        library.add("slot0", "DISK1", "megabytes 5");
        defineRobot();
        run("DEFINE DEVCLASS DISKS DEVTYPE=OPTICAL LIBRARY=ROBOT");
        run("DEFINE STGPOOL COPIES DISKS POOLTYPE=COPY MAXSCRATCH=5");
        labelAll();
        storeFile(1'000'000);
        copyAll();
        // Stays uncopied, so a test can spoil the drive first and the next copyAll then runs into
        // the failure on a disk that already holds good data.
        storeFile(1'000'000);
    }
};
// The same setup with drives whose disks take each sector just once.
struct OldDisks : Disks {
    OldDisks() : Disks("WORM14") {}
};
} // namespace

// Follows disks of 5 MB a side through their whole life: filling, turning, restart, overflow to a
// second disk, emptying and reuse. The sizes are chosen so that each copy crosses the next
// boundary: 3 MB fit on a side, 7 MB need both, and 13 MB need another disk.
TEST_F(Disks, AreTurnedOverWhenTheirFirstSideIsFull)
{
    library.add("slot0", "DISK1", "megabytes 5");
    library.add("slot1", "DISK2", "megabytes 5");
    defineRobot();
    run("DEFINE DEVCLASS DISKS DEVTYPE=OPTICAL LIBRARY=ROBOT");
    run("DEFINE STGPOOL COPIES DISKS POOLTYPE=COPY MAXSCRATCH=5");
    labelAll();
    EXPECT_EQ(run("SELECT VOLUME_NAME, STATUS FROM LIBVOLUMES ORDER BY VOLUME_NAME").rows,
              (Rows{{"DISK1", "Scratch(Optical)"}, {"DISK2", "Scratch(Optical)"}}));
    storeFile(3'000'000);
    copyAll();
    server.forget();
    storeFile(4'000'000); // the end of the file goes to the other side
    copyAll();
    // One turn, and still one volume: the second side is part of DISK1, which therefore remains
    // FILLING and is not counted as full.
    EXPECT_EQ(server.count(END_OF_SIDE), 1u);
    EXPECT_EQ(server.troubles(), "");
    EXPECT_EQ(run("SELECT VOLUME_NAME, NUM_SIDES, STATUS FROM VOLUMES WHERE STGPOOL_NAME='COPIES'").rows,
              (Rows{{"DISK1", "2", "FILLING"}}));
    audit("DISK1");
    run("DISMOUNT VOLUME DISK1");
    // Compares just the beginning, since the name may end in .B after the disk was turned.
    EXPECT_TRUE(library.barcodeIn("slot0").starts_with("DISK1"));

    // After a restart writing continues on the second side.
    restart();
    storeFile(1'000'000);
    copyAll();
    audit("DISK1");
    server.forget();
    // DISK1 holds 8 MB by now, so 5 MB more exceed its 10 MB and the rest goes to DISK2.
    storeFile(5'000'000);
    copyAll();
    EXPECT_EQ(server.count(END_OF_VOLUME), 1u);
    EXPECT_EQ(valueOf("SELECT COUNT(*) FROM VOLUMES WHERE STGPOOL_NAME='COPIES'"), "2");
    audit("DISK1");
    audit("DISK2");

    // MOVE DATA needs the source and the target mounted together, so the second drive and a
    // further scratch disk are added first.
    defineDrive("ROBOT", "D1", library.drive(1));
    library.add("slot2", "DISK3", "megabytes 5");
    labelAll();
    server.forget();
    run("MOVE DATA DISK1 WAIT=YES");
    EXPECT_EQ(server.troubles(), "");
    // The emptied volume returns to scratch some time after the command has ended, so the status
    // is polled.
    EXPECT_TRUE(untilTrue(
        [&] { return valueOf("SELECT STATUS FROM LIBVOLUMES WHERE VOLUME_NAME='DISK1'") == "Scratch(Optical)"; }));
    audit("DISK3");
    run("MOVE DATA DISK3 WAIT=YES");

    // A deleted volume can be written anew on both sides.
    run("DELETE VOLUME DISK2 DISCARDDATA=YES WAIT=YES");
    EXPECT_TRUE(untilTrue(
        [&] { return valueOf("SELECT STATUS FROM LIBVOLUMES WHERE VOLUME_NAME='DISK2'") == "Scratch(Optical)"; }));
    // The files are still in BACKUPPOOL, so this copies again what was discarded with DISK2. Which
    // disks receive it is not fixed, and the loop below asks the table for the names.
    copyAll();
    for (const auto& row : run("SELECT VOLUME_NAME FROM VOLUMES WHERE STGPOOL_NAME='COPIES'").rows) audit(row[0]);
}

TEST_F(Disks, GoOnOnTheirOtherSideWhenTheFirstOneFails)
{
    copyOneOfTwoFiles();
    library.spoil("drive0 2A 3/52/00\ndrive0 2A 3/52/00"); // twice, since one failure may be the drive's fault
    server.forget();
    copyAll();
    EXPECT_TRUE(server.says(SS_WRITE_ERROR_SIDE_A));
    // A failed side does not close the volume: it stays READWRITE, and the second file goes to the
    // other side while the first one remains readable.
    EXPECT_EQ(run("SELECT VOLUME_NAME, ACCESS FROM VOLUMES WHERE STGPOOL_NAME='COPIES'").rows,
              (Rows{{"DISK1", "READWRITE"}}));
    audit("DISK1");
    EXPECT_EQ(run("QUERY CONTENT DISK1").rows.size(), 2u);
}

// Here the failure concerns the whole disk, so it is not turned over. DISK1 is the only disk in
// the library and the copy ends with an error, but the file copied before must still pass the
// audit.
TEST_F(Disks, AreOnlyReadWhenTheyHaveNoSpareSectors)
{
    copyOneOfTwoFiles();
    library.spoil("drive0 2A 3/32/00");
    copyAll(RC_ERROR);
    EXPECT_TRUE(server.says(PVR_OPTICALVOL_IS_READO));
    EXPECT_EQ(valueOf("SELECT ACCESS FROM VOLUMES WHERE VOLUME_NAME='DISK1'"), "READONLY");
    audit("DISK1");
}

TEST_F(Disks, GetBackTheLabelOfTheirOtherSide)
{
    library.add("slot0", "DISK1", "megabytes 5");
    defineRobot();
    EXPECT_EQ(run("SELECT DEVICE_TYPE FROM DRIVES").rows, (Rows{{"OPTICAL"}}));
    labelAll();
    EXPECT_TRUE(run("SHOW FIXWORMLABELS ROBOT").text.find("on both sides") != std::string::npos);
    const std::string name = library.barcodeIn("slot0");
    // Puts the disk into the drive by hand with its other side up, behind the server's back.
    std::filesystem::rename(library.folder / "slot0/" + name, library.folder / "drive0/DISK1.B");
    {
        // The block closes the drive again before the server needs it.
        std::unique_ptr<OpticalDrive> drive;
        OpticalMedium disk;
        ASSERT_EQ(OpticalDrive::open(library.drive(0), drive), 0);
        ASSERT_EQ(drive->prepare(disk), compOk);
        // Zeros over the label at sector 0 make this side look unlabeled, while the first side
        // keeps its label and still tells the name.
        ASSERT_EQ(drive->write(0, std::vector<std::byte>(opticalLabelSize)), compOk);
    }
    std::filesystem::rename(library.folder / "drive0/DISK1.B", library.folder / "slot0/DISK1");
    // The first run writes the lost label, and the second one finds nothing left to do.
    EXPECT_TRUE(run("SHOW FIXWORMLABELS ROBOT").text.find("Labeled side 1 of volume DISK1.") != std::string::npos);
    EXPECT_TRUE(run("SHOW FIXWORMLABELS ROBOT").text.find("on both sides") != std::string::npos);
}

TEST_F(Disks, LoseNothingWhenThePowerFailsWhileTheyAreTurned)
{
    library.add("slot0", "DISK1", "megabytes 5");
    defineRobot();
    run("DEFINE DEVCLASS DISKS DEVTYPE=OPTICAL LIBRARY=ROBOT");
    run("DEFINE STGPOOL COPIES DISKS POOLTYPE=COPY MAXSCRATCH=5");
    labelAll();
    storeFile(3'000'000);
    copyAll();
    storeFile(4'000'000);
    // The journal records what has been written but not yet synced, and must be started before the
    // copy.
    const std::string journal = server.folder / "unsynced";
    filesKeepUnsynced(journal);
    server.forget();
    // Runs in the background, so that the power can be cut as soon as the end of the side is
    // reported.
    run("BACKUP STGPOOL BACKUPPOOL COPIES");
    EXPECT_TRUE(server.says(END_OF_SIDE));
    filesCutPower();
    halt();
    // The unsynced writes are dropped while the server is down; start() then sees the files as
    // they would be after a power failure.
    filesLoseUnsynced(journal);
    start();
    copyAll();
    // The second file was copied anew, and the first one is still listed: two files, neither lost
    // nor doubled.
    EXPECT_EQ(run("QUERY CONTENT DISK1").rows.size(), 2u);
    audit("DISK1");
}

// Only the disk itself tells where a stream continues.
TEST_F(Disks, KeepStreamsOnBothSides)
{
    library.add("slot0", "DISK1", "megabytes 5");
    library.add("slot1", "DISK2", "megabytes 5");
    defineRobot();
    // Without mount retention the disk leaves the drive after the export, so the import has to
    // mount it again and find both sides by itself.
    run("DEFINE DEVCLASS DISKS DEVTYPE=OPTICAL LIBRARY=ROBOT MOUNTRETENTION=0");
    labelAll();
    // More than a side holds, so the exported stream continues on the other one.
    storeFile(7'000'000);
    run("EXPORT NODE ANN FILEDATA=ALL DEVCLASS=DISKS");
    EXPECT_TRUE(endsProcess());
    server.forget();
    run("IMPORT NODE ANN FILEDATA=ALL DEVCLASS=DISKS VOLUMENAMES=DISK1 PREVIEW=YES");
    EXPECT_TRUE(endsProcess());
    EXPECT_EQ(server.troubles(), "");
    run("BACKUP DB DEVCLASS=DISKS TYPE=FULL WAIT=YES");
    // DISK1 is taken by the export, which leaves DISK2 for the database backup.
    EXPECT_EQ(run("SELECT VOLUME_NAME FROM VOLHISTORY WHERE TYPE='BACKUPFULL'").rows, (Rows{{"DISK2"}}));
}

// Data of an interrupted transaction stays on the disk, and is skipped.
TEST_F(OldDisks, AreWrittenOnlyOnce)
{
    library.add("slot0", "DISK1", "megabytes 5");
    defineRobot();
    // A device type that writes once cannot have a class that says otherwise.
    EXPECT_EQ(joe->run("DEFINE DEVCLASS DISKS DEVTYPE=WORM14 LIBRARY=ROBOT WORM=NO").rc, RC_SYNTAX);
    run("DEFINE DEVCLASS DISKS DEVTYPE=WORM14 LIBRARY=ROBOT");
    run("DEFINE STGPOOL COPIES DISKS POOLTYPE=COPY MAXSCRATCH=5");
    labelAll();
    EXPECT_EQ(valueOf("SELECT STATUS FROM LIBVOLUMES"), "Scratch(Worm)");
    storeFile(3'000'000);
    copyAll();
    server.forget();
    library.spoil("drive0 35 3/0C/00"); // the last blocks may not have been written
    storeFile(1'000'000);
    copyAll();
    EXPECT_TRUE(server.says(PVR_SCSI_HW_ERROR));
    // Makes sure that the volume accepts data again, whatever the error did to its access.
    run("UPDATE VOLUME DISK1 ACCESS=READWRITE");
    restart();
    copyAll();
    storeFile(2'000'000);
    copyAll();
    // The files alone are 3, 1 and 2 MB, more than the 5 MB of a side, so the disk is turned once.
    EXPECT_EQ(server.count(END_OF_SIDE), 1u);
    audit("DISK1");
    // Just the three files are listed; what the interrupted transaction left behind is not
    // content.
    EXPECT_EQ(run("QUERY CONTENT DISK1").rows.size(), 3u);
}

TEST_F(Disks, AreTurnedOverByHand)
{
    run("DEFINE LIBRARY HAND");
    defineDrive("HAND", "D1", library.drive(0));
    run("DEFINE DEVCLASS DISKS DEVTYPE=OPTICAL LIBRARY=HAND");
    run("DEFINE STGPOOL COPIES DISKS POOLTYPE=COPY MAXSCRATCH=5");
    // Plays the operator who turns the disk in drive0, by switching its file name between NEW and
    // NEW.B.
    const auto turnOver = [this] {
        const std::string name = library.barcodeIn("drive0");
        std::filesystem::rename(library.folder / "drive0/" + name,
                                library.folder / "drive0/" + (name == "NEW" ? "NEW.B" : "NEW"));
    };
    server.forget();
    run("LABEL LIBVOLUME HAND DISK1");
    EXPECT_TRUE(server.says(OPER_MOUNT_VOLUME));
    // The disk has to be in the drive before the reply, which tells the server to go on and look.
    library.add("drive0", "NEW", "megabytes 5");
    reply();
    EXPECT_TRUE(server.says(OPER_MOUNT_VOLUME_SIDE));
    turnOver();
    reply();
    EXPECT_TRUE(server.says(MMS_MANUAL_LABEL_COMPLETED));
    EXPECT_TRUE(endsProcess());

    // Labeling ended with the second side up, and writing begins on the first.
    turnOver();
    storeFile(7'000'000);
    server.forget();
    run("BACKUP STGPOOL BACKUPPOOL COPIES");
    EXPECT_TRUE(server.says(OPER_MOUNT_VOLUME_SIDE));
    library.carry("NEW", "drive0", ""); // the disk is put back with the same side up
    library.carry("NEW", "", "drive0");
    reply();
    // The server does not trust the reply: it looks at the side that is really up and asks again.
    EXPECT_TRUE(server.says(OPER_WRONG_SIDE));
    turnOver();
    reply();
    EXPECT_TRUE(endsProcess());
    EXPECT_EQ(run("QUERY CONTENT DISK1").rows.size(), 1u);
}
