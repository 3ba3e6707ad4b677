// Libraries with a changer: volumes move between slots, drives and ports.
#include <barrier>
#include <filesystem>
#include <fstream>
#include <numeric>
#include <set>
#include <thread>

#include "bitfile/bfauditdb.h"
#include "device/mms/mmsrobot.h"
#include "device/mms/scsi/scsilibrary.h"
#include "device/pvr.h"
#include "device/pvropen.h"
#include "device/scsi/tapedrive.h"
#include "inventory/im.h"
#include "kernel/options.h"
#include "messages/admin.h"
#include "messages/device.h"
#include "messages/drm.h"
#include "messages/log.h"
#include "messages/storage.h"
#include "nas/na.h"
#include "platform/clock.h"
#include "platform/file.h"
#include "platform/filefaults.h"
#include "platform/filesystem.h"
#include "platform/pointcontrol.h"
#include "start/keptvolumes.h"
#include "storage/sequential/assdstream.h"
#include "storage/ssaudit.h"
#include "support/storagetest.h"
#include "support/virtuallibrary.h"

using namespace std::string_literals;

namespace
{
// Base of every fixture here. The member library is initialised before the constructor body runs,
// so the body can already ask it for the device names of the changer and the drives. It has five
// slots and a single port; many tests depend on these numbers, because they fill the port or the
// slots to force a wait or a refusal.
struct Robots : StorageTest {
    const TestLibrary library;

    // Builds the server's side in order of dependence: the library comes before its path and its
    // drives, and the device class before the pool that uses it. The file stored at the end is the
    // one that the first copyAll() of a test copies, so a test counts one file more than it stores
    // itself. Forgetting the messages last keeps those of the setup out of the counts.
    explicit Robots(const std::vector<std::string>& drives = {"LTO5", "LTO5"})
        : library({.slots = 5, .ports = 1, .drives = drives})
    {
        run("DEFINE VOLUME BACKUPPOOL disk FORMATSIZE=5 WAIT=YES");
        run("DEFINE LIBRARY ROBOT LIBTYPE=SCSI");
        run("DEFINE PATH SERVER1 ROBOT SRCTYPE=SERVER DESTTYPE=LIBRARY DEVICE=" + library.changer());
        defineDrive("ROBOT", "D0", library.drive(0));
        defineDrive("ROBOT", "D1", library.drive(1));
        run("DEFINE DEVCLASS TAPES DEVTYPE=LTO LIBRARY=ROBOT MOUNTWAIT=1");
        run("DEFINE STGPOOL COPIES TAPES POOLTYPE=COPY MAXSCRATCH=5");
        storeFile();
        server.forget();
    }

    // Labels what lies in the library from the barcodes and checks it in with the given status. It
    // returns only after the completion message, so the volumes can be used by the next command.
    void labelAll(const std::string& status)
    {
        runUntil("LABEL LIBVOLUME ROBOT SEARCH=YES LABELSOURCE=BARCODE CHECKIN=" + status, MMS_AUTO_LABEL_COMPLETED);
    }
};
// D0 writes generations 3 and 2, D1 writes 5 and 4. No format is common to both, so each tape has
// exactly one drive that can write it.
struct OldAndNewRobots : Robots {
    OldAndNewRobots() : Robots({"LTO3", "LTO5"}) {}
};
struct DltRobots : Robots {
    DltRobots() : Robots({"DLTS4", "DLTS4"}) {}
};
struct CartridgeRobots : Robots {
    CartridgeRobots() : Robots({"9840", "9840"}) {}
};
// The two types share a device type but differ in the formats they take, so the choice of the
// drive has to follow the format of the tape.
struct EnterpriseRobots : Robots {
    EnterpriseRobots() : Robots({"K7X6-2", "K7X6"}) {}
};
// D0 takes tapes of generations 5 and 4, while D1 cannot take generation 5. An L4 tape fits both
// drives, an L5 tape only D0.
struct NewAndOldRobots : Robots {
    NewAndOldRobots() : Robots({"LTO5", "LTO4"}) {}
};
// D0 is generation 8 and D1 is generation 9. They overlap in generation 8 alone, which is why the
// tests use L7 and L9 tapes to tell the drives apart.
struct NewRobots : Robots {
    NewRobots() : Robots({"LTO8", "LTO9"}) {}
    // Asks the drives for their types; with a fault, they tell no densities.
    void ask(const std::string& fault = {})
    {
        for (const int drive : {0, 1}) {
            // The fault must be in place before UPDATE PATH, because that command is what queries
            // the drive. An empty fault writes nothing, so ask() without an argument lets the
            // drives answer normally.
            if (!fault.empty()) library.spoil("drive" + std::to_string(drive) + " 44 " + fault);
            run("UPDATE PATH SERVER1 D" + std::to_string(drive) +
                " SRCTYPE=SERVER DESTTYPE=DRIVE LIBRARY=ROBOT DEVICE=" + library.drive(drive));
        }
    }
    Rows types() { return run("SELECT DEVICE_TYPE FROM DRIVES").rows; }
};
// The base constructor defines only D0 and D1, whatever number of drives the library has, so the
// third one is defined here after the base is complete.
struct WideRobots : Robots {
    WideRobots() : Robots({"LTO5", "LTO5", "LTO5"}) { defineDrive("ROBOT", "D2", library.drive(2)); }
};
} // namespace

// Follows two cartridges through their whole life: label, copy, dismount, deletion and return to
// scratch. The second half compares two kinds of deletion, one after which the data is overwritten
// and one after which it has to stay.
TEST_F(Robots, LabelTakeInUseAndPutAwayTheirVolumes)
{
    EXPECT_EQ(run("SELECT DRIVE_NAME, DEVICE_TYPE, ELEMENT, DRIVE_SERIAL FROM DRIVES").rows,
              (Rows{{"D0", "LTO", "256", "VD0"}, {"D1", "LTO", "257", "VD1"}}));
    library.add("slot1", "VOL001L5");
    library.add("slot3", "VOL002L5");
    labelAll("SCRATCH");
    EXPECT_EQ(volumes(), (Rows{{"VOL001L5", "Scratch", ""}, {"VOL002L5", "Scratch", ""}}));
    EXPECT_EQ(library.barcodeIn("slot1"), "VOL001L5");

    copyAll();
    // The rows of volumes() are name, status and last use. The file stored by the constructor went
    // to VOL001L5, so that one is private with data while VOL002L5 is untouched.
    EXPECT_EQ(volumes(), (Rows{{"VOL001L5", "Private", "Data"}, {"VOL002L5", "Scratch", ""}}));
    EXPECT_TRUE(run("QUERY MOUNT").says(OPER_MOUNTED_DEVICE_IDLE));
    // The mount is idle but the cartridge is still in its drive. The slot fills again only after
    // DISMOUNT VOLUME.
    EXPECT_EQ(library.barcodeIn("slot1"), "");
    EXPECT_EQ(run("QUERY CONTENT VOL001L5").rows.size(), 1u);
    run("DISMOUNT VOLUME VOL001L5");
    EXPECT_EQ(library.barcodeIn("slot1"), "VOL001L5");

    // After its volume was deleted the cartridge is scratch again, and its data is overwritten.
    const auto size = [this](const char* cartridge) { // the largest possible number while it is in another place
        // With an error code, file_size does not throw for a missing file but returns
        // uintmax_t(-1). A cartridge that is in a drive therefore never counts as smaller than
        // before, and the poll below goes on until it is back in its slot and short.
        std::error_code isElsewhere;
        return std::filesystem::file_size(library.folder / cartridge, isElsewhere);
    };
    // The length of a tape with a label and one copied file. It serves twice: VOL001L5 must become
    // shorter than this, and VOL002L5, which later gets a copy of the same file, must keep exactly
    // this length.
    const auto before = size("slot1/VOL001L5");
    // Has to be set before the deletion, since the relabelling follows from the volume's return to
    // scratch.
    run("UPDATE LIBRARY ROBOT RELABELSCRATCH=YES");
    run("DELETE VOLUME VOL001L5 DISCARDDATA=YES WAIT=YES");
    EXPECT_TRUE(untilTrue([&] { return volumes()[0][1] == "Scratch"; }));
    EXPECT_TRUE(untilTrue([&] { return size("slot1/VOL001L5") < before; }));

    // A restored database does not know who has filled a cartridge since its backup, and leaves the data there.
    copyAll();
    TmTxn txn(HERE);
    // The transaction has to be committed before DELETE VOLUME, so that the deletion finds the
    // marks that keepNewerVolumes made.
    EXPECT_TRUE(keepNewerVolumes(txn) == tbOk && txn.end() == tmOk);
    run("DELETE VOLUME VOL002L5 DISCARDDATA=YES WAIT=YES");
    EXPECT_TRUE(untilTrue([&] { return library.barcodeIn("slot3") == "VOL002L5"; }));
    EXPECT_TRUE(endsProcess()); // RELABEL, which has put it away
    EXPECT_EQ(size("slot3/VOL002L5"), before);
    EXPECT_EQ(server.troubles(), "");
}

// Covers labels that do not come from the barcodes, a tape that is labelled without being checked
// in, and a range that selects a single cartridge.
TEST_F(Robots, LabelWhatIsNamedAndReached)
{
    library.add("slot0", "VOL001L5");
    library.add("slot1", "VOL002L5");
    // The names come from the range and not from the barcodes. Two cartridges are present, so the
    // range starting at ...007 yields ...007 and ...008 and the rest of it stays unused.
    runUntil(
        "LABEL LIBVOLUME ROBOT SEARCH=YES LABELSOURCE=VOLLIST VOLRANGE=A000000000007,A999999999999 CHECKIN=SCRATCH "
        "DEVTYPE=LTO",
        MMS_AUTO_LABEL_COMPLETED);
    EXPECT_EQ(volumes(), (Rows{{"A000000000007", "Scratch", ""}, {"A000000000008", "Scratch", ""}}));
    for (const std::string one : {"2", "3", "4"}) library.add("slot" + one, "VOL00" + one + "X5");
    library.add("port0", "VOL009L5"); // no slot is free, and none is needed
    runUntil("LABEL LIBVOLUME ROBOT VOL009L5", MMS_MANUAL_LABEL_COMPLETED);
    // A range whose two ends are equal picks one barcode. The library then lists three volumes:
    // the two from the range and VOL003X5. VOL009L5 has a label by now but was not checked in, so
    // it is not counted.
    runUntil("LABEL LIBVOLUME ROBOT SEARCH=YES LABELSOURCE=BARCODE VOLRANGE=VOL003X5,VOL003X5 CHECKIN=SCRATCH",
             MMS_AUTO_LABEL_COMPLETED);
    EXPECT_EQ(volumes().size(), 3u);

    // The checkout is complete when its request is answered.
    library.carry("VOL009L5", "port0", "");
    server.forget();
    run("CHECKOUT LIBVOLUME ROBOT VOL003X5 REMOVE=YES CHECKLABEL=NO");
    // The command returns at once and its process opens the request a little later, hence the
    // poll. QUERY REQUEST gives RC_OK only when a request is open.
    EXPECT_TRUE(untilTrue([&] { return joe->run("QUERY REQUEST").rc == RC_OK; }));
    EXPECT_EQ(server.count(MMS_CHECKOUT_COMPLETED), 0u);
    EXPECT_EQ(run("SHOW REQUEST").text.find('~'), std::string::npos);
    reply();
    EXPECT_TRUE(server.says(MMS_CHECKOUT_COMPLETED));
}

// Ends a checkout that waits for people in two ways, by cancelling the session that gave the
// command and by cancelling its process. In both cases the library has to list the same volumes as
// before.
TEST_F(Robots, KeepVolumesThatNobodyHasTakenOut)
{
    for (const std::string one : {"2", "0", "1"}) library.add("slot" + one, "VOL00" + one + "L5");
    labelAll("SCRATCH");
    copyAll();
    run("BACKUP DB DEVCLASS=TAPES TYPE=FULL WAIT=YES");
    // Occupies the only port. The checkouts below cannot put their cartridge there and have to ask
    // a person, which gives the test time to cancel them.
    library.add("port0", "OTHERSL5");
    const Rows before = volumes();
    const auto isAsked = [this] { return joe->run("QUERY REQUEST").rc == RC_OK; };

    // A second session is needed because its command runs with WAIT=YES and blocks it, while joe
    // still has to query the request and cancel.
    AdminClient ann(server.connect(), asAdmin("JOE"), "joes");
    EXPECT_TRUE(ann.give("MOVE DRMEDIA * WHERESTATE=MOUNTABLE TOSTATE=VAULT REMOVE=YES WAIT=YES"));
    EXPECT_TRUE(untilTrue(isAsked));
    // The highest session number belongs to ann, who connected last. Another session opened
    // between these lines would be cancelled in her place.
    run("CANCEL SESSION " + valueOf("SELECT MAX(SESSION_ID) FROM SESSIONS"));
    EXPECT_TRUE(server.says(DRM_ORM_MOVE_CANCELLED));
    EXPECT_TRUE(endsProcess());
    // Two rows, one for the copy pool tape and one for the database backup. Neither may have moved
    // on to the next state.
    EXPECT_EQ(run("SELECT STATE FROM DRMEDIA").rows, (Rows{{"MOUNTABLE"}, {"MOUNTABLE"}}));
    EXPECT_EQ(volumes(), before);

    run("CHECKOUT LIBVOLUME ROBOT VOL001L5 REMOVE=YES");
    EXPECT_TRUE(untilTrue(isAsked));
    run("CANCEL PROCESS " + run("QUERY PROCESS").rows.at(0).at(0));
    EXPECT_TRUE(server.says(MMS_CHECKOUT_CANCELLED));
    EXPECT_EQ(volumes(), before);
}

// The file has two copies on tape, and one of these tapes is waiting to be taken out. The restore
// must choose the other one instead of failing on the tape that is leaving.
TEST_F(Robots, ReadATapeLastThatIsBeingTakenOut)
{
    for (const std::string one : {"2", "0", "1"}) library.add("slot" + one, "VOL00" + one + "L5");
    labelAll("SCRATCH");
    run("DEFINE STGPOOL OTHERS TAPES POOLTYPE=COPY MAXSCRATCH=1");
    run("DEFINE STGPOOL MORE TAPES MAXSCRATCH=1");
    copyAll();
    run("BACKUP STGPOOL BACKUPPOOL OTHERS WAIT=YES");
    library.add("port0", "OTHERSL5"); // so it takes as long as a person needs
    run("CHECKOUT LIBVOLUME ROBOT " + valueOf("SELECT VOLUME_NAME FROM VOLUMES WHERE STGPOOL_NAME='OTHERS'"));
    EXPECT_TRUE(untilTrue([this] { return joe->run("QUERY REQUEST").rc == RC_OK; }));
    // With the disk offline and destroyed, the restore has no source but the two copy tapes.
    run("VARY OFFLINE disk WAIT=YES");
    run("UPDATE VOLUME disk ACCESS=DESTROYED");
    run("RESTORE STGPOOL BACKUPPOOL NEWSTGPOOL=MORE WAIT=YES");
    EXPECT_EQ(server.count(MMS_LIBVOL_NOT_AVAILABLE), 0u);
    EXPECT_EQ(valueOf("SELECT SUM(NUM_FILES) FROM OCCUPANCY WHERE STGPOOL_NAME='MORE'"), "1");
    // The checkout is still waiting for a person and would not end by itself. It is the only
    // process left, so the first row of QUERY PROCESS is its number.
    run("CANCEL PROCESS " + run("QUERY PROCESS").rows.at(0).at(0));
    EXPECT_TRUE(server.says(MMS_CHECKOUT_CANCELLED));
}

// The test itself holds the reservation that another mount would hold. The audit has to wait for
// it quietly and go on when it is released, without reporting the volume as in use.
TEST_F(Robots, WaitForAVolumeThatAnotherMountHas)
{
    library.add("slot0", "VOL001L5");
    labelAll("SCRATCH");
    copyAll();
    run("DISMOUNT VOLUME VOL001L5");
    MmsVolReservation other;
    ASSERT_EQ(other.obtain("ROBOT", "VOL001L5", MmsVolumeUse::mount), mmsOk);
    run("AUDIT VOLUME VOL001L5");
    // A negative check: the message must stay away for the whole limit, so this line takes the
    // full time whenever the test passes.
    EXPECT_FALSE(untilTrue([this] { return server.count(MMS_LIBVOL_IN_USE) > 0; }, 1000));
    other.release();
    EXPECT_TRUE(endsProcess());
    // One mount came from copyAll() and the other from the audit.
    EXPECT_EQ(server.count(MOUNT_COMPLETE_DRIVE), 2u);
}

// While a cartridge is away from its slot for the reading of its label, the slot looks empty but
// must not be given away, or there would be no place to return the cartridge to.
TEST_F(Robots, KeepTheSlotOfAVolumeWhoseLabelIsRead)
{
    library.add("slot3", "VOL001L5");
    ScsiElements elements;
    ASSERT_EQ(elements.read("ROBOT"), mmsOk);
    ScsiVisit visit("ROBOT");
    ASSERT_EQ(visit.begin(elements.of(ElementKind::slot)[3].address), mmsOk);
    // Five slots less the visited one leave four that can be allocated. The fifth request must
    // find the library full, although slot3 holds nothing at that moment.
    ScsiSlot others[4], none;
    for (ScsiSlot& one : others) EXPECT_EQ(one.allocate("ROBOT"), mmsOk);
    EXPECT_EQ(none.allocate("ROBOT"), mmsLibraryFull);
    EXPECT_EQ(visit.end(), mmsOk);
    EXPECT_EQ(library.barcodeIn("slot3"), "VOL001L5");
}

// While the server is down, people put the volume into a drive and another cartridge into its old
// slot. The start has to empty the drive, and the volume must remain usable from its new place.
TEST_F(Robots, LeaveNoVolumeInADriveForGood)
{
    library.add("slot0", "VOL001L5");
    labelAll("SCRATCH");
    copyAll();
    run("DISMOUNT VOLUME VOL001L5");
    halt();
    library.carry("VOL001L5", "slot0", "drive1");
    library.add("slot0", "OTHERSL5");
    start();
    EXPECT_TRUE(server.says(MMS_SCSI_INIT_DONE));
    EXPECT_EQ(library.barcodeIn("drive1"), "");
    storeFile();
    copyAll();
    EXPECT_EQ(run("QUERY CONTENT VOL001L5").rows.size(), 2u);
    run("DISMOUNT VOLUME VOL001L5");
    // The old home is taken, so the volume went to slot1, the lowest free slot.
    EXPECT_EQ(library.barcodeIn("slot0"), "OTHERSL5");
    EXPECT_EQ(library.barcodeIn("slot1"), "VOL001L5");
}

// The inventory lists the volume as scratch while the cartridge itself is blank. The next copy
// must write the label from the known name instead of rejecting the tape.
TEST_F(Robots, WriteTheLabelAgainThatACrashHasTaken)
{
    library.add("slot0", "VOL001L5");
    labelAll("SCRATCH");
    copyAll();
    run("DISMOUNT VOLUME VOL001L5");
    run("DELETE VOLUME VOL001L5 DISCARDDATA=YES WAIT=YES");
    EXPECT_TRUE(untilTrue([&] { return volumes()[0][1] == "Scratch"; }));
    library.add("slot0", "VOL001L5"); // a blank cartridge, as after a crash
    copyAll();
    // One file and not two, because the first copy went with the deleted volume.
    EXPECT_EQ(run("QUERY CONTENT VOL001L5").rows.size(), 1u);
}

// A cartridge is a file here: its name is the barcode and its content is the tape. Renaming the
// files makes barcode and label disagree, and the server has to believe the label.
TEST_F(Robots, NeverGiveOutAVolumeForAnother)
{
    library.add("slot0", "VOL001L5");
    library.add("slot1", "VOL002L5");
    labelAll("SCRATCH");
    copyAll();
    run("DISMOUNT VOLUME VOL001L5");

    // The label identifies the volume.
    std::filesystem::rename(library.folder / "slot0/VOL001L5", library.folder / "kept");
    // The tape labelled VOL002L5 now carries the barcode VOL001L5 and lies in the slot where that
    // volume is expected. The rename before it had to come first, or it would have overwritten the
    // real tape.
    std::filesystem::rename(library.folder / "slot1/VOL002L5", library.folder / "slot0/VOL001L5");
    runUntil("AUDIT VOLUME VOL001L5", WRONG_VOLUME_IN_LIBRARY);
    EXPECT_EQ(library.barcodeIn("slot0"), "VOL001L5");

    // A volume with data is not scratch and gets no other label.
    std::filesystem::rename(library.folder / "kept", library.folder / "slot2/NEW001L5");
    server.forget();
    // The cartridge has a new barcode, but its label still says VOL001L5, and that volume holds
    // data. OVERWRITE=YES must not help here.
    run("LABEL LIBVOLUME ROBOT SEARCH=YES LABELSOURCE=BARCODE OVERWRITE=YES VOLLIST=NEW001L5");
    EXPECT_TRUE(server.says(MMS_VOLUME_STILL_DEFINED));
    EXPECT_TRUE(server.says(MMS_LABEL_FAILED));
    runUntil("CHECKOUT LIBVOLUME ROBOT VOL001L5 REMOVE=NO CHECKLABEL=NO", MMS_CHECKOUT_COMPLETED);
    server.forget();
    // CHECKLABEL=YES makes the search read the labels, so it finds the real VOL001L5 behind the
    // barcode NEW001L5. The search completes, but it refuses a volume with data as scratch and
    // accepts it as private only.
    runUntil("CHECKIN LIBVOLUME ROBOT SEARCH=YES STATUS=SCRATCH CHECKLABEL=YES", MMS_AUTO_CHECKIN_COMPLETED);
    EXPECT_TRUE(server.says(MMS_ILLEGAL_VOLSTAT));
    runUntil("CHECKIN LIBVOLUME ROBOT SEARCH=YES STATUS=PRIVATE CHECKLABEL=YES", MMS_AUTO_CHECKIN_COMPLETED);
    run("UPDATE VOLUME VOL001L5 ACCESS=READWRITE");
    runUntil("AUDIT VOLUME VOL001L5", MOUNT_COMPLETE_DRIVE);
    EXPECT_EQ(run("QUERY CONTENT VOL001L5 DAMAGED=NO").rows.size(), 1u);
}

// One of the commands gets the volume, and keeps it.
TEST_F(Robots, GiveAVolumeToOneOfThoseWhoNameIt)
{
    library.add("slot0", "VOL001L5");
    labelAll("PRIVATE");
    run("DEFINE SERVER OTHER SERVERPASSWORD=secret HLADDRESS=1.2.3.4 LLADDRESS=1500");
    const std::string there = " DEVCLASS=TAPES SCRATCH=NO VOLUMENAMES=VOL001L5", other = " STATUS=PRIVATE OWNER=OTHER";
    // Starts five commands and a DEFINE VOLUME that all want the one cartridge, then returns two
    // digits: how many rows VOLUMES has for it and how many VOLHISTORY has apart from the STG
    // types. "10" means that the pool won, "01" that one of the commands did. "11" would be a
    // volume given out twice.
    const auto everybody = [&] {
        for (const std::string command :
             {"EXPORT POLICY", "EXPORT POLICY", "EXPORT POLICY", "BACKUP DB TYPE=FULL", "XDUMP DB"})
            (void)joe->run(command + there); // may be refused
        (void)joe->run("DEFINE VOLUME COPIES VOL001L5");
        EXPECT_TRUE(endsProcess());
        const std::string named = " WHERE VOLUME_NAME='VOL001L5'";
        return valueOf("SELECT COUNT(*) FROM VOLUMES" + named) +
               valueOf("SELECT COUNT(*) FROM VOLHISTORY" + named + " AND TYPE NOT LIKE 'STG%'");
    };
    const std::string result = everybody();
    EXPECT_TRUE(result == "10" || result == "01") << result;
    // The second round competes for a volume that already has its user. The same result shows that
    // nobody took it from the winner and that no second record was added.
    EXPECT_EQ(everybody(), result);
    EXPECT_TRUE(untilTrue([&] { return !library.barcodeIn("slot0").empty(); }));
    // A volume in use can neither be handed to another server nor be declared scratch. The two
    // refusals have different codes.
    run("UPDATE LIBVOLUME ROBOT VOL001L5" + other, RC_INVALIDUSE);
    run("UPDATE LIBVOLUME ROBOT VOL001L5 STATUS=SCRATCH", RC_INUSE);
    runUntil("CHECKOUT LIBVOLUME ROBOT VOL001L5 REMOVE=NO CHECKLABEL=NO", MMS_CHECKOUT_COMPLETED);
    run("CHECKIN LIBVOLUME ROBOT VOL001L5" + other, RC_INVALIDUSE);
    server.forget();
    // The search ends normally and simply leaves the volume out, whereas the CHECKIN that names it
    // fails at once.
    runUntil("CHECKIN LIBVOLUME ROBOT SEARCH=YES VOLLIST=VOL001L5 CHECKLABEL=BARCODE" + other,
             MMS_AUTO_CHECKIN_COMPLETED);
    EXPECT_EQ(volumes(), Rows{});
}

// The volume of a deleted backup is scratch after the commit of the deletion.
TEST_F(Robots, WaitForTheEndOfADeletion)
{
    library.add("slot0", "VOL001L5");
    labelAll("SCRATCH");
    runUntil("BACKUP DB DEVCLASS=TAPES TYPE=FULL", IC_FULL_BACKUP_COMPLETE);
    EXPECT_TRUE(untilTrue([&] { return !library.barcodeIn("slot0").empty(); }));
    AdminClient sue(server.connect(), asAdmin("JOE"), "joes");
    // The same steps run with both outcomes. After ROLLBACK the backup still owns its volume, so
    // only RC_INUSE is right. After COMMIT sue may come just before or just after the change to
    // scratch, and both codes are accepted.
    for (const std::string end : {"ROLLBACK", "COMMIT"}) {
        EXPECT_EQ(joe->run("DELETE VOLHISTORY TYPE=DBBACKUP TODATE=TODAY FORCE=YES", {false, false}).rc, RC_OK);
        // Only sends the command; the answer is fetched after the transaction has ended. This way
        // her request is made while the deletion is still undecided.
        EXPECT_TRUE(sue.give("UPDATE LIBVOLUME ROBOT VOL001L5 STATUS=SCRATCH"));
        run(end);
        const int rc = sue.answer().rc; // RC_INUSE with COMMIT: the volume is just becoming scratch
        EXPECT_TRUE(rc == RC_INUSE || (rc == RC_OK && end == "COMMIT")) << end << ": " << rc;
    }
    EXPECT_TRUE(untilTrue([&] { return volumes()[0][1] == "Scratch"; }));
}

// The only port has a door that is either open for people or closed for the robot. The test plays
// the person, and checks that the server leaves the door open whenever it waits for one.
TEST_F(Robots, TakeVolumesInAndOutByTheirPorts)
{
    std::ofstream(library.folder / "library", std::ios::app) << "door\n";
    library.add("", "open"); // the door is open: the robot reaches the ports only when it is closed
    const auto isOpen = [this] { return std::filesystem::exists(library.folder / "open"); };
    library.add("slot0", "VOL001L5");
    library.add("slot1", "VOL002L5");
    labelAll("PRIVATE");
    runUntil("CHECKOUT LIBVOLUME ROBOT VOL001L5", MMS_CHECKOUT_COMPLETED);
    EXPECT_EQ(library.barcodeIn("port0"), "VOL001L5");
    server.forget();
    // The port still holds VOL001L5, so this checkout has to wait for a person. Until it is
    // complete, VOL002L5 remains in the inventory, though VOL001L5 has left it.
    run("CHECKOUT LIBVOLUME ROBOT VOL002L5");
    EXPECT_TRUE(server.says(OPER_EE_PORT_FULL));
    EXPECT_EQ(volumes(), (Rows{{"VOL002L5", "Private", ""}}));
    EXPECT_TRUE(isOpen());
    library.carry("VOL001L5", "port0", "");
    (void)joe->run("REPLY 1"); // unless the server has already noticed
    EXPECT_TRUE(server.says(MMS_CHECKOUT_COMPLETED));
    EXPECT_EQ(library.barcodeIn("port0"), "VOL002L5");

    runUntil("CHECKIN LIBVOLUME ROBOT SEARCH=BULK STATUS=SCRATCH CHECKLABEL=BARCODE WAITTIME=0",
             MMS_AUTO_CHECKIN_COMPLETED);
    // The bulk search moved the cartridge from the port to slot0, the first slot that the
    // checkouts had emptied.
    EXPECT_EQ(library.barcodeIn("slot0"), "VOL002L5");
    server.forget();
    run("CHECKIN LIBVOLUME ROBOT VOL001L5 STATUS=SCRATCH");
    EXPECT_TRUE(server.says(OPER_INSERT_VOLUME_INTO_PORT));
    // The CHECKIN that waits for the cartridge reserves its name, so other commands for this name
    // are refused at once instead of queueing behind a person.
    run("CHECKIN LIBVOLUME ROBOT VOL001L5 STATUS=PRIVATE", RC_INUSE);
    run("LABEL LIBVOLUME ROBOT VOL001L5", RC_INUSE);
    EXPECT_TRUE(isOpen());
    library.carry("VOL001L5", "", "port0");
    (void)joe->run("REPLY 2"); // unless the server has already noticed
    EXPECT_TRUE(server.says(MMS_MANUAL_CHECKIN_COMPLETED));
    EXPECT_EQ(volumes(), (Rows{{"VOL001L5", "Scratch", ""}, {"VOL002L5", "Scratch", ""}}));
    EXPECT_EQ(library.barcodeIn("slot1"), "VOL001L5");
    run("LABEL LIBVOLUME ROBOT VOL001L5", RC_ERROR); // the volume is checked in already
    EXPECT_TRUE(isOpen());
}

// With all five slots full, a new cartridge gets in only in exchange for an old one. WAITTIME=0
// leaves no time for a person, so those attempts must fail without putting a volume out.
TEST_F(Robots, ExchangeAVolumeForAnotherWhenTheyAreFull)
{
    for (const std::string one : {"0", "1", "2", "3", "4"}) library.add("slot" + one, "VOL00" + one + "L5");
    labelAll("SCRATCH");
    const std::string checkin = "CHECKIN LIBVOLUME ROBOT NEW001L5 SWAP=YES STATUS=SCRATCH CHECKLABEL=NO";
    runUntil(checkin + " WAITTIME=0", MMS_MANUAL_CHECKIN_FAILED);
    library.add("port0", "NEW001L5"); // takes the only port
    runUntil(checkin + " WAITTIME=0", MMS_MANUAL_CHECKIN_FAILED);
    library.carry("NEW001L5", "port0", "");
    EXPECT_EQ(server.count(MMS_REMOVE_VOL_AT_CONVENIENCE), 0u);
    server.forget();
    run(checkin);
    EXPECT_TRUE(server.says(OPER_REMOVE_AND_INSERT_PORT));
    run("CHECKIN LIBVOLUME ROBOT NEW002L5 SWAP=YES STATUS=SCRATCH CHECKLABEL=NO"); // waits for the first CHECKIN
    library.carry("VOL000L5", "port0", "");
    library.add("port0", "NEW001L5");
    reply();
    EXPECT_TRUE(server.says(MMS_MANUAL_CHECKIN_COMPLETED));
    // The second CHECKIN can open its request only after the first one is finished. Until then
    // there is nothing to cancel, and the command is repeated.
    EXPECT_TRUE(untilTrue([&] { return joe->run("CANCEL REQUEST ALL PERMANENT").rc == RC_OK; }));
    EXPECT_TRUE(server.says(MMS_MANUAL_CHECKIN_FAILED));
    // The volume that was put out for the second exchange has been taken back. What remains are
    // five volumes: four old ones and NEW001L5, which comes first by name.
    EXPECT_EQ(library.barcodeIn("port0"), "");
    EXPECT_EQ(volumes().front()[0], "NEW001L5");
    EXPECT_EQ(volumes().size(), 5u);
}

// This library has no port. People pull out the magazine and change a cartridge directly in its
// slot. The file "open" marks the magazine as pulled out.
TEST_F(Robots, TakeVolumesInAndOutWithTheirMagazine)
{
    std::ofstream(library.folder / "library", std::ios::app) << "magazine\nproduct AIT-LDR\n";
    const auto takeOut = [this] { library.add("", "open"); };
    const auto isOut = [this] { return std::filesystem::exists(library.folder / "open"); };
    library.add("slot0", "VOL001L5");
    labelAll("SCRATCH");
    server.forget();
    run("CHECKOUT LIBVOLUME ROBOT VOL001L5 REMOVE=YES");
    EXPECT_TRUE(server.says(OPER_REMOVE_VOLUME_FROM_SLOT));
    takeOut();
    library.carry("VOL001L5", "slot0", "");
    reply();
    EXPECT_TRUE(server.says(MMS_CHECKOUT_COMPLETED));
    // No line of the test removes the file "open", so its absence shows that the magazine is back
    // inside when the command completes.
    EXPECT_FALSE(isOut());
    run("CHECKIN LIBVOLUME ROBOT VOL001L5 STATUS=SCRATCH");
    EXPECT_TRUE(server.says(OPER_INSERT_VOLUME_INTO_SLOT));
    takeOut();
    library.carry("VOL001L5", "", "slot0");
    (void)joe->run("REPLY 2"); // unless the server has already noticed
    EXPECT_TRUE(server.says(MMS_MANUAL_CHECKIN_COMPLETED));
    EXPECT_FALSE(isOut());
    copyAll();
}

// The source tape sits in one drive and the other drive cannot read any tape. The output could
// only get the drive that the process itself occupies, so waiting would never end and the process
// must give up.
TEST_F(Robots, LetNobodyWaitForADriveThatOnlyHeHas)
{
    for (const std::string one : {"0", "1", "2", "3"}) library.add("slot" + one, "VOL00" + one + "L5");
    // With so long a wait, a process that waits wrongly would hang the test instead of ending by
    // its timeout and passing unnoticed.
    run("UPDATE DEVCLASS TAPES MOUNTWAIT=999");
    labelAll("SCRATCH");
    copyAll();
    const std::string other = library.barcodeIn("drive0").empty() ? "drive0" : "drive1";
    // Each fault is used up by one command. Nine of them outlast the repeated attempts with the
    // different tapes.
    for (int i = 0; i < 9; i++) library.spoil(other + " 08 4/44/00"); // the other drive cannot read any volume
    const std::string from = valueOf("SELECT VOLUME_NAME FROM VOLUMES WHERE STGPOOL_NAME='COPIES'");
    EXPECT_NE(joe->run("MOVE DATA " + from + " WAIT=YES").rc, RC_OK);
    EXPECT_TRUE(server.says(MMS_NO_PROPER_DRIVES_AVAILABLE_FORMAT));
    EXPECT_EQ(run("SELECT ACCESS FROM VOLUMES WHERE VOLUME_NAME='" + from + "'").rows, (Rows{{"READWRITE"}}));
}

// Three nodes with a file each go to a pool collocated by node, so the restore writes three tapes
// with one input tape and two drives. The outputs have to take turns in one drive.
TEST_F(Robots, KeepTheTapeThatIsReadWhileOthersAreWritten)
{
    for (const char* const name : {"BOB", "CID"}) addNode(name);
    for (const std::string one : {"0", "1", "2", "3"}) library.add("slot" + one, "VOL00" + one + "L5");
    labelAll("SCRATCH");
    run("DEFINE STGPOOL MORE TAPES MAXSCRATCH=3 COLLOCATE=NODE");
    copyAll();
    run("VARY OFFLINE disk WAIT=YES");
    run("UPDATE VOLUME disk ACCESS=DESTROYED");
    server.forget();
    run("RESTORE STGPOOL BACKUPPOOL NEWSTGPOOL=MORE WAIT=YES");
    // Each output tape is mounted once. If the input tape had been sent away for one of them, it
    // would have to come back and the count would be higher.
    EXPECT_EQ(server.count(MOUNT_COMPLETE_DRIVE), 3u); // the copies are in a drive already
    EXPECT_EQ(valueOf("SELECT SUM(NUM_FILES) FROM OCCUPANCY WHERE STGPOOL_NAME='MORE'"), "3");
}

// MOUNTRETENTION=0 sends a tape away as soon as it is idle. An audit of 51 files must not treat
// the gap between two files as idleness, so one dismount is counted at its end.
TEST_F(Robots, LeaveATapeInItsDriveUntilTheEndOfTheProcess)
{
    library.add("slot0", "VOL001L5");
    run("UPDATE DEVCLASS TAPES MOUNTRETENTION=0");
    labelAll("SCRATCH");
    for (int i = 0; i < 50; i++) storeFile();
    runUntil("BACKUP STGPOOL BACKUPPOOL COPIES", MMS_VOLUME_DISMOUNTED);
    runUntil("AUDIT VOLUME VOL001L5", MMS_VOLUME_DISMOUNTED);
    EXPECT_EQ(server.count(MMS_VOLUME_DISMOUNTED), 1u);
}

TEST_F(Robots, MountAnIdleTapeAnewWhenItsDriveWasSilent)
{
    library.add("slot0", "VOL001L5");
    labelAll("SCRATCH");
    copyAll();
    // The drive that holds the tape: if drive0 is empty, the volume must be in drive1. Its next
    // two readiness checks fail, and the copy has to mount the tape again instead of failing.
    const std::string drive = library.barcodeIn("drive0").empty() ? "drive1" : "drive0";
    for (int i = 0; i < 2; i++) library.spoil(drive + " 00 4/08/00");
    storeFile();
    copyAll();
    EXPECT_EQ(run("QUERY CONTENT VOL001L5").rows.size(), 2u);
}

// A mount that no drive can serve must end by itself. The first half takes the drives offline, the
// second leaves them online but refusing every attempt.
TEST_F(Robots, EndAMountThatAllDrivesRefuse)
{
    library.add("slot0", "VOL001L5");
    labelAll("SCRATCH");
    copyAll();
    run("DISMOUNT VOLUME VOL001L5");
    for (const std::string drive : {"D0", "D1"}) run("UPDATE DRIVE ROBOT " + drive + " ONLINE=NO");
    runUntil("AUDIT VOLUME VOL001L5", ADM_AUDITVOL_MP_NOT_AVAILABLE);
    for (const std::string drive : {"D0", "D1"}) run("UPDATE DRIVE ROBOT " + drive + " ONLINE=YES");
    // The faults alternate between the drives, 40 for each. That is far more than a mount tries,
    // so they cannot run out before it gives up.
    for (int i = 0; i < 80; i++) library.spoil("drive" + std::to_string(i % 2) + " 08 reserved");
    server.forget();
    run("AUDIT VOLUME VOL001L5");
    EXPECT_TRUE(untilTrue([this] { return joe->run("QUERY PROCESS").rc != RC_OK; }));
    // At least three attempts show that the mount does not give up after trying each drive once;
    // at most six show that it does not go on for long.
    EXPECT_GE(server.count(MOUNT_NOTCOMPLETE_DRIVE), 3u);
    EXPECT_LE(server.count(MOUNT_NOTCOMPLETE_DRIVE), 6u);
}

// A read error of the drive during the label check must not make the volume read-only. In the
// first pass the other drive can take over, in the second D0 is offline and D1 itself has to be
// tried again.
TEST_F(Robots, BlameNoVolumeForItsDrive)
{
    library.add("slot0", "VOL001L5");
    labelAll("SCRATCH");
    for (const std::string isThere : {"YES", "NO"}) { // first a new volume, then one with data
        run("UPDATE DRIVE ROBOT D0 ONLINE=" + isThere);
        library.spoil("drive1 08 4/44/00"); // the next drive in turn fails while the label is read
        server.forget();
        storeFile();
        copyAll();
        EXPECT_TRUE(server.says(PVR_SCSI_HW_ERROR));
        EXPECT_EQ(valueOf("SELECT ACCESS FROM VOLUMES WHERE VOLUME_NAME='VOL001L5'"), "READWRITE");
        EXPECT_EQ(valueOf("SELECT ONLINE FROM DRIVES WHERE DRIVE_NAME='D1'"), "YES"); // a single failure proves nothing
        run("UPDATE DRIVE ROBOT D1 ONLINE=YES");                                      // D1 can be used again at once
        run("DISMOUNT VOLUME VOL001L5");
    }
}

// Compares the inventory with what people have changed inside: a volume is gone, two have moved,
// and an unknown cartridge has come in. The audit must find the moved ones by their labels and
// barcodes.
TEST_F(Robots, AreAuditedAfterPeopleWereInside)
{
    for (const std::string one : {"0", "1", "2"}) library.add("slot" + one, "VOL00" + one + "L5");
    library.add("slot3", "CLN001L1");
    runUntil("CHECKIN LIBVOLUME ROBOT SEARCH=YES STATUS=CLEANER CLEANINGS=4 CHECKLABEL=BARCODE",
             MMS_AUTO_CHECKIN_COMPLETED);
    library.add("port0", "CLN002L1");
    // This cleaner is checked in under a name that differs from its barcode. Slots 0 to 3 are
    // taken, so it goes to slot4.
    runUntil("CHECKIN LIBVOLUME ROBOT ACLEANER STATUS=CLEANER CLEANINGS=4 CHECKLABEL=NO WAITTIME=0",
             MMS_MANUAL_CHECKIN_COMPLETED);
    labelAll("SCRATCH");
    const auto homes = [this] { return run("SELECT VOLUME_NAME, HOME_ELEMENT FROM LIBVOLUMES").rows; };
    // Rows are ordered by name: ACLEANER, CLN001L1, then VOL000L5. The third row is the volume in
    // slot0, so its home is the address from which the others are counted.
    const int first = std::stoi(homes()[2][1]);
    copyAll(); // the volume stays in the drive
    // The order of these moves matters, because each of them frees the slot that the next one
    // fills: slot2, then slot3, then slot1.
    library.carry("VOL002L5", "slot2", "");
    library.carry("CLN001L1", "slot3", "slot2");
    library.carry("VOL001L5", "slot1", "slot3");
    library.add("slot1", "OTHERSL5");
    runUntil("AUDIT LIBRARY ROBOT CHECKLABEL=YES", MMS_AUDIT_COMPLETED);
    EXPECT_TRUE(server.says(MMS_AUDIT_MISSING_VOL));
    EXPECT_TRUE(server.says(MMS_BLANK_LABEL));
    // VOL000L5 was in a drive and keeps its home in slot0. CLN001L1 is now in slot2, VOL001L5 in
    // slot3, and ACLEANER still in slot4. VOL002L5 has disappeared, and the blank cartridge in
    // slot1 has not been added.
    EXPECT_EQ(homes(), (Rows{{"ACLEANER", std::to_string(first + 4)},
                             {"CLN001L1", std::to_string(first + 2)},
                             {"VOL000L5", std::to_string(first)},
                             {"VOL001L5", std::to_string(first + 3)}}));
}

// One activity runs, a second one wants the library for itself and waits. A dismount must still
// get in, because the running mount may need the drive that it empties. If it queued behind the
// second, none of the three could go on.
TEST_F(Robots, DismountWhileOthersWaitForThem) // as a mount does that needs a drive
{
    MmsActivity mount;
    ASSERT_EQ(mount.begin("ROBOT", MmsWork::mount), mmsOk);
    std::atomic<bool> isWaiting = false;
    std::thread other([&] {
        MmsActivity alone;
        // The callback runs while the call waits. It reports that through the atomic flag and
        // returns false to keep waiting.
        EXPECT_EQ(alone.begin("ROBOT", MmsWork::alone, [&] { return isWaiting = true, false; }), mmsOk);
    });
    EXPECT_TRUE(untilTrue([&] { return isWaiting.load(); }));
    MmsActivity dismount;
    // Here the callback returns true, which would end a wait. The result mmsOk therefore shows
    // that the dismount did not have to wait at all.
    EXPECT_EQ(dismount.begin("ROBOT", MmsWork::dismount, [] { return true; }), mmsOk);
    dismount.end();
    // Must come before the join: the other thread gets the library only when the mount has ended.
    mount.end();
    other.join();
}

// An audit of the library waits until open volumes are closed. Meanwhile new work that stores is
// held back so that the audit gets its turn, while a restore is still let through.
TEST_F(Robots, AreAuditedBeforeMoreIsStored)
{
    for (const std::string one : {"0", "1"}) library.add("slot" + one, "VOL00" + one + "L5");
    labelAll("SCRATCH");
    copyAll();
    PvrMountPoint first, second;
    std::unique_ptr<PvrVolume> volume;
    const DevClassPointer tapes = pvrFindDevClass("TAPES");
    ASSERT_EQ(first.acquire(tapes, PvrRank::store, true), pvrOk);
    // The mount point moves into the open volume. From here on the drive is held until volume is
    // reset, and first is empty.
    ASSERT_EQ(pvrOpen(std::move(first), {"VOL000L5"}, volume), pvrOk);
    server.forget();
    run("AUDIT LIBRARY ROBOT CHECKLABEL=BARCODE");
    // The audit runs in the background, so the refusal begins only when it has started to wait.
    // The last argument is false, so acquire answers at once instead of queueing.
    EXPECT_TRUE(untilTrue([&] { return second.acquire(tapes, PvrRank::store, false) == pvrNoMountPoint; }));
    EXPECT_EQ(second.acquire(tapes, PvrRank::restore, false), pvrOk);
    second.release();
    volume = nullptr;
    // This request may wait, and it gets its mount point only when the audit is over. The
    // completion message must therefore be there already.
    EXPECT_EQ(second.acquire(tapes, PvrRank::store, true), pvrOk);
    EXPECT_TRUE(server.says(MMS_AUDIT_COMPLETED));
    EXPECT_TRUE(endsProcess());
}

// The cleaner starts with four cleanings, and each part uses one: the command leaves 3, the drive
// with an idle tape 2, the gigabyte limit 1, and the drive's own request 0.
TEST_F(Robots, CleanTheirDrives)
{
    library.add("slot0", "CLN001L1");
    library.add("slot1", "VOL001L5");
    runUntil("CHECKIN LIBVOLUME ROBOT SEARCH=YES STATUS=CLEANER CLEANINGS=4 CHECKLABEL=BARCODE",
             MMS_AUTO_CHECKIN_COMPLETED);
    EXPECT_EQ(volumes(), (Rows{{"CLN001L1", "Cleaner", ""}}));
    EXPECT_EQ(server.count(MMS_NOT_A_CLEANER), 0u);
    library.add("port0", "VOL002L5");
    runUntil("CHECKIN LIBVOLUME ROBOT VOL002L5 STATUS=CLEANER CLEANINGS=4 CHECKLABEL=NO WAITTIME=0", MMS_NOT_A_CLEANER);
    library.carry("VOL002L5", "port0", "");
    for (unsigned pass = 1; pass <= 9; pass++) pointFail("scsi.clean.rest", 1, pass); // skips the time for cleaning
    runUntil("CLEAN DRIVE ROBOT D1", MMS_CLEANING_COMPLETED);
    EXPECT_EQ(run("SELECT CLEANINGS_LEFT FROM LIBVOLUMES").rows, (Rows{{"3"}}));
    EXPECT_EQ(library.barcodeIn("slot0"), "CLN001L1");

    // An idle volume leaves the drive for that.
    labelAll("SCRATCH");
    copyAll();
    // If drive0 is empty, the idle tape is in D1, so the drive that is cleaned is the one that has
    // to be emptied first.
    runUntil("CLEAN DRIVE ROBOT "s + (library.barcodeIn("drive0").empty() ? "D1" : "D0"), MMS_CLEANING_COMPLETED);
    storeFile();

    // After a gigabyte the drive is cleaned automatically.
    for (const std::string name : {"D0", "D1"}) {
        run("UPDATE DRIVE ROBOT " + name + " CLEANFREQUENCY=1");
        Drive drive{"ROBOT", name};
        // One kilobyte below the limit: 1048576 - 1 = 1048575. The next copy crosses it. Both
        // drives are prepared, because the test does not fix which of them gets the tape.
        drive.kilobytesLow = (1 << 20) - 1;
        TmTxn txn(HERE);
        ASSERT_EQ(drives.update(txn, drive, &Drive::kilobytesLow), 0);
        ASSERT_EQ(txn.end(), tmOk);
    }
    // Runs one copy and checks that it led to a cleaning. The messages are forgotten first, so
    // that those of an earlier cleaning cannot satisfy the checks.
    const auto useDrive = [this](const std::string& cleaningsLeft) {
        server.forget();
        copyAll();
        EXPECT_TRUE(server.says(PVR_DRIVE_WANTS_CLEANING));
        EXPECT_TRUE(server.says(MMS_CLEANING_COMPLETED));
        EXPECT_EQ(run("SELECT CLEANINGS_LEFT FROM LIBVOLUMES WHERE STATUS='Cleaner'").rows, (Rows{{cleaningsLeft}}));
    };
    useDrive("1");

    // The drive can request its cleaning.
    for (const std::string number : {"0", "1"}) {
        run("UPDATE DRIVE ROBOT D" + number + " CLEANFREQUENCY=ASNEEDED");
        library.spoil("drive" + number + " alert 20");
    }
    storeFile();
    useDrive("0");
    pointsForget();

    library.carry("CLN001L1", "slot0", ""); // it is used up, and people put another one into its place
    library.add("slot0", "CLN002L1");
    // The audit compares the barcodes and drops the cleaner that was taken away. Only then does
    // the search find the new cartridge in that slot as one to be added.
    runUntil("AUDIT LIBRARY ROBOT CHECKLABEL=BARCODE", MMS_AUDIT_COMPLETED);
    runUntil("CHECKIN LIBVOLUME ROBOT SEARCH=YES STATUS=CLEANER CLEANINGS=4 CHECKLABEL=BARCODE",
             MMS_AUTO_CHECKIN_COMPLETED);
    EXPECT_EQ(run("SELECT VOLUME_NAME FROM LIBVOLUMES WHERE STATUS='Cleaner'").rows, (Rows{{"CLN002L1"}}));
}

// A cleaning that is due must not fail because its cartridge is busy elsewhere. It stays pending,
// the drive goes on working, and a later use of the drive triggers it.
TEST_F(Robots, CleanADriveLaterWhileTheCleanerIsInAnother)
{
    library.add("slot0", "CLN001L1");
    library.add("slot1", "VOL001L5");
    runUntil("CHECKIN LIBVOLUME ROBOT SEARCH=YES STATUS=CLEANER CLEANINGS=9 CHECKLABEL=BARCODE",
             MMS_AUTO_CHECKIN_COMPLETED);
    labelAll("SCRATCH");
    for (unsigned pass = 1; pass <= 9; pass++) pointFail("scsi.clean.rest", 1, pass);
    run("UPDATE DRIVE ROBOT D1 ONLINE=NO");
    MmsVolReservation inOther;
    // The test holds the cleaner as a cleaning in another drive would. D1 is offline, so all the
    // work goes through D0.
    ASSERT_EQ(inOther.obtain("ROBOT", "CLN001L1", MmsVolumeUse::cleaning), mmsOk);
    runUntil("CLEAN DRIVE ROBOT D0", MMS_CLEANING_SCHEDULED);
    copyAll();
    EXPECT_TRUE(untilTrue([this] { return library.barcodeIn("drive0").empty(); }));
    EXPECT_EQ(server.count(MMS_CLEANING_COMPLETED), 0u);
    inOther.release();
    storeFile();
    copyAll();
    // The pending cleaning was done once, after the cleaner had become free. Nothing was reported
    // as failed in the time before.
    EXPECT_EQ(server.count(MMS_CLEANING_COMPLETED), 1u);
    EXPECT_EQ(server.count(MMS_CLEANING_FAILED), 0u);
    pointsForget();
}

TEST_F(Robots, GiveOutWhatGoesToTheVaultOrAShelf)
{
    library.add("slot0", "VOL001L5");
    library.add("slot1", "VOL002L5");
    labelAll("SCRATCH");
    copyAll(); // the volume stays in the drive
    library.add("port0", "OTHERSL5");
    // With UNTILEEFULL the command does not ask a person to empty the port. It ends with an error,
    // and the volume stays MOUNTABLE in the library.
    const AdminReply full = joe->run("MOVE DRMEDIA * WHERESTATE=MOUNTABLE REMOVE=UNTILEEFULL WAIT=YES");
    EXPECT_EQ(full.rc, RC_ERROR);
    EXPECT_TRUE(full.says(DRM_ORM_EEPORT_FULL)) << full.text;
    EXPECT_EQ(run("SELECT STATE, LIB_NAME FROM DRMEDIA").rows, (Rows{{"MOUNTABLE", "ROBOT"}}));
    library.carry("OTHERSL5", "port0", "");
    run("MOVE DRMEDIA * WHERESTATE=MOUNTABLE TOSTATE=VAULT WAIT=YES");
    EXPECT_EQ(library.barcodeIn("port0"), "VOL001L5");
    EXPECT_EQ(volumes(), (Rows{{"VOL002L5", "Scratch", ""}}));
    EXPECT_EQ(run("SELECT VOLUME_NAME, STATE FROM DRMEDIA").rows, (Rows{{"VOL001L5", "VAULT"}}));

    storeFile();
    copyAll();
    runUntil("MOVE MEDIA * STGPOOL=COPIES FULL=NO REMOVE=NO TOLOCATION=shelf", DRM_ORM_VOLUMES_PROCESSED);
    EXPECT_TRUE(server.says(MMS_CHECKOUT_LIBVOL_SUCCESS_LOC));
    // REMOVE=NO leaves the cartridge in its slot. For the server it is on the shelf all the same:
    // the inventory is empty and the volume has become READONLY with that location.
    EXPECT_EQ(library.barcodeIn("slot1"), "VOL002L5");
    EXPECT_EQ(joe->run("QUERY LIBVOLUME").rc, RC_NOTFOUND);
    EXPECT_EQ(run("SELECT ACCESS, LOCATION FROM VOLUMES WHERE VOLUME_NAME='VOL002L5'").rows,
              (Rows{{"READONLY", "shelf"}}));
}

// Volumes that come back from the vault must lose their old location and state, and it must be
// possible to send them away a second time.
TEST_F(Robots, SendBackToTheVaultWhatWasFetched)
{
    for (const std::string one : {"2", "0", "1"}) library.add("slot" + one, "VOL00" + one + "L5");
    labelAll("SCRATCH");
    copyAll();
    run("BACKUP DB DEVCLASS=TAPES TYPE=FULL WAIT=YES");
    const auto sendAway = [this] {
        run("MOVE DRMEDIA * WHERESTATE=MOUNTABLE TOSTATE=VAULT REMOVE=NO WAIT=YES");
        EXPECT_EQ(run("SELECT STATE, LOCATION FROM DRMEDIA").rows, (Rows{{"VAULT", "VAULT"}, {"VAULT", "VAULT"}}));
    };
    sendAway();
    runUntil("CHECKIN LIBVOLUME ROBOT SEARCH=YES CHECKLABEL=BARCODE STATUS=PRIVATE", MMS_AUTO_CHECKIN_COMPLETED);
    EXPECT_EQ(run("SELECT STATE, LIB_NAME FROM DRMEDIA").rows, (Rows{{"MOUNTABLE", "ROBOT"}, {"MOUNTABLE", "ROBOT"}}));

    const std::string folder = server.folder / "plans";
    std::vector<std::string> plans;
    std::string plan;
    ASSERT_EQ(folderMake(folder), 0);
    run("PREPARE PLANPREFIX=" + folder + "/site WAIT=YES");
    ASSERT_EQ(folderList(folder, plans), 0);
    ASSERT_EQ(fileReadAll(folder + "/" + plans.at(0), plan), 0);
    // The recovery plan is written while the volumes are in the library again. It must not name
    // the vault as their place, but it lists the copy pool tapes as read-only.
    EXPECT_EQ(plan.find("Location = VAULT"), plan.npos);
    EXPECT_NE(plan.find(" acc=READO wherestg=COPIES"), plan.npos);
    sendAway();
}

// An emptied volume on a shelf stays known until MOVE MEDIA announces its return, or it is back.
TEST_F(Robots, KnowWhatLiesOnAShelf)
{
    for (const std::string one : {"3", "1", "2"}) library.add("slot" + one, "VOL00" + one + "L5");
    labelAll("SCRATCH");
    copyAll();
    // With COPIES these are three copy pools, so the one file ends up on three tapes, one for each
    // pool.
    for (const std::string pool : {"MORE", "LAST"}) {
        run("DEFINE STGPOOL " + pool + " TAPES POOLTYPE=COPY MAXSCRATCH=5");
        run("BACKUP STGPOOL BACKUPPOOL " + pool + " WAIT=YES");
    }
    const auto takeOut = [this] {
        runUntil("MOVE MEDIA * STGPOOL=* FULL=NO REMOVE=NO TOLOCATION=shelf", DRM_ORM_VOLUMES_PROCESSED);
    };
    const auto takeIn = [this](const std::string& status) {
        runUntil("CHECKIN LIBVOLUME ROBOT SEARCH=YES CHECKLABEL=YES STATUS=" + status, MMS_AUTO_CHECKIN_COMPLETED);
    };
    takeOut();
    takeIn("PRIVATE");
    audit("VOL001L5");
    audit("VOL001L5"); // the volume is still in its drive
    // One mount was for the copy and one for the two audits together, as the second audit found
    // the tape still in its drive. The check-in has also cleared the location.
    EXPECT_EQ(run("SELECT STATUS, LOCATION, TIMES_MOUNTED FROM VOLUMES WHERE VOLUME_NAME='VOL001L5'").rows,
              (Rows{{"FILLING", "", "2"}}));

    takeOut();
    server.forget();
    // Deleting the disk volume removes the file and thereby empties its copies. Their tapes are
    // not in the library, so their records stay as EMPTY instead of being deleted.
    run("DELETE VOLUME disk DISCARDDATA=YES WAIT=YES");
    EXPECT_TRUE(server.says(SS_VOL_DELETE_DENIED_MOUNTABLENOTINLIB));
    run("DELETE VOLUME VOL001L5", RC_NOTAVAILABLE);
    EXPECT_EQ(valueOf("SELECT STATUS FROM VOLUMES WHERE VOLUME_NAME='VOL001L5'"), "EMPTY");
    // The announcement covers the pool COPIES alone, so VOL001L5 is forgotten. The tapes of the
    // two other pools are still known, which is why the next check-in as scratch takes in only
    // VOL001L5.
    runUntil("MOVE MEDIA * STGPOOL=COPIES WHERESTATE=MOUNTABLENOTINLIB", DRM_ORM_VOL_DELETED);
    takeIn("SCRATCH");
    EXPECT_EQ(volumes(), (Rows{{"VOL001L5", "Scratch", ""}}));
    takeIn("PRIVATE");
    // Checked in as private, the other two are back in the library. Their pending deletion can be
    // finished, and they become scratch by themselves.
    EXPECT_TRUE(untilTrue([this] { return volumes()[1][1] == "Scratch" && volumes()[2][1] == "Scratch"; }));
    run("QUERY VOLUME VOL*", RC_NOTFOUND);
}

// Each tape was written by another system, yet the inventory says that it belongs to this server
// and is scratch. Only a look at the tape itself reveals the difference, and the data must
// survive.
TEST_F(Robots, SpareOthersDataOnVolumesThatAreCalledTheirOwn)
{
    run("UPDATE LIBRARY ROBOT SHARED=YES");
    for (const std::string one : {"2", "3", "1"}) {
        const std::string volume = "VOL00" + one + "L5";
        library.add("drive0", volume);
        library.writeAsOther("drive0", volume);
        library.carry(volume, "drive0", "slot" + one);
        run("CHECKIN LIBVOLUME ROBOT SEARCH=YES VOLLIST=" + volume +
            " STATUS=PRIVATE CHECKLABEL=BARCODE OWNER=SERVER1");
        EXPECT_TRUE(endsProcess());
        run("UPDATE LIBVOLUME ROBOT " + volume + " STATUS=SCRATCH");
    }
    copyAll(RC_ERROR);
    // Each tape was rejected once. None was tried again, and then the copy failed for lack of a
    // scratch volume.
    EXPECT_EQ(server.count(SCRATCH_REJECT_LIBRARY), 3u);
}

// A WORM tape keeps its data after its volume is deleted. It must not return to scratch, and since
// it is the only tape, the next copy has nothing to write to.
TEST_F(Robots, OfferNoVolumeThatCannotBeWrittenAgain)
{
    library.add("slot0", "VOL001LV", "worm");
    run("DEFINE DEVCLASS ONCE DEVTYPE=LTO WORM=YES LIBRARY=ROBOT");
    run("DEFINE STGPOOL SAFE ONCE POOLTYPE=COPY MAXSCRATCH=5");
    labelAll("SCRATCH");
    run("BACKUP STGPOOL BACKUPPOOL SAFE WAIT=YES");
    run("DELETE VOLUME VOL001LV DISCARDDATA=YES WAIT=YES");
    run("BACKUP STGPOOL BACKUPPOOL SAFE WAIT=YES", RC_ERROR);
    EXPECT_EQ(volumes(), (Rows{{"VOL001LV", "Private(Worm)", "Data"}}));
}

// Ordinary and WORM tapes lie in the same library, and each class may take only its own kind. The
// number of incompatible mounts shows how often a wrong tape was tried.
TEST_F(Robots, LeaveScratchTapesToTheClassesThatTheyFit)
{
    run("DEFINE DEVCLASS ONCE DEVTYPE=LTO WORM=YES LIBRARY=ROBOT");
    run("DEFINE STGPOOL SAFE ONCE POOLTYPE=COPY MAXSCRATCH=5");
    const auto copyTo = [this](const std::string& pool, AdmRc rc = RC_OK) {
        server.forget();
        run("BACKUP STGPOOL BACKUPPOOL " + pool + " WAIT=YES", rc);
        return server.count(PVR_MEDIA_DEVTYPE_INCOMPATIBLE);
    };
    // Taking a volume out and in by its barcode makes the library forget what kind of medium it
    // is. REMOVE=NO leaves it in its slot for the search to find.
    const auto takeInAgain = [this](const std::string& names) {
        run("CHECKOUT LIBVOLUME ROBOT VOLLIST=" + names + " REMOVE=NO CHECKLABEL=NO");
        EXPECT_TRUE(endsProcess());
        runUntil("CHECKIN LIBVOLUME ROBOT SEARCH=YES STATUS=SCRATCH CHECKLABEL=BARCODE", MMS_AUTO_CHECKIN_COMPLETED);
    };
    library.add("slot0", "VOL001L5");
    labelAll("SCRATCH");
    EXPECT_EQ(copyTo("SAFE", RC_ERROR), 0u);

    // By their barcodes alone they come back as any tapes. Those that are known go first, and each of the others is
    // tried in vain once at most.
    for (const std::string one : {"2", "3", "4"}) library.add("slot" + one, "VOL00" + one + "LV");
    labelAll("SCRATCH");
    takeInAgain("VOL001L5");
    // VOL001L5 is of unknown kind now, while the three LV tapes are known as WORM. A known one is
    // taken first, so no attempt is wasted.
    EXPECT_EQ(copyTo("SAFE"), 0u);
    takeInAgain("VOL001L5,VOL003LV,VOL004LV");
    // The WORM tape with the first copy can no longer be appended to, so the pool SAFE needs
    // another scratch tape, and this time all of them are of unknown kind.
    run("UPDATE VOLUME VOL002LV ACCESS=READONLY");
    storeFile();
    EXPECT_EQ(copyTo("SAFE"), 1u);
    // The only tape that SAFE can have tried in vain is VOL001L5, and the only one left for COPIES
    // to try in vain is VOL004LV. That try reveals its kind, so the last row says Scratch(Worm).
    EXPECT_EQ(copyTo("COPIES"), 1u);
    EXPECT_EQ(volumes(), (Rows{{"VOL001L5", "Private", "Data"},
                               {"VOL002LV", "Private(Worm)", "Data"},
                               {"VOL003LV", "Private", "Data"},
                               {"VOL004LV", "Scratch(Worm)", ""}}));
}

// Here an ordinary cartridge is turned into one that can be written once. The second backup
// appends to it after a dismount, which shows that the conversion does not block later writing.
TEST_F(DltRobots, MakeVolumesThatCanBeWrittenOnce)
{
    library.add("slot0", "VOL001");
    run("DEFINE DEVCLASS ONCE DEVTYPE=DLT WORM=YES LIBRARY=ROBOT");
    run("DEFINE STGPOOL SAFE ONCE POOLTYPE=COPY MAXSCRATCH=5");
    labelAll("SCRATCH");
    for (int i = 0; i < 2; i++) {
        run("BACKUP STGPOOL BACKUPPOOL SAFE WAIT=YES");
        storeFile();
        run("DISMOUNT VOLUME VOL001");
    }
    EXPECT_EQ(run("QUERY CONTENT VOL001").rows.size(), 2u);
    audit("VOL001");
    run("DISMOUNT VOLUME VOL001");
    EXPECT_EQ(valueOf("SELECT STATUS FROM LIBVOLUMES"), "Private(Worm)");
    // The test puts the tape into the drive behind the server's back and asks the drive directly,
    // so the last check does not rely on what the server has recorded.
    library.carry("VOL001", "slot0", "drive0");
    std::unique_ptr<TapeDrive> drive;
    ASSERT_EQ(TapeDrive::open(library.drive(0), drive), 0);
    TapeMedium medium;
    EXPECT_EQ(drive->medium(medium), compOk);
    EXPECT_TRUE(medium.isWorm);
}

// A drive that another system uses is skipped. A drive that has failed is tried again.
TEST_F(Robots, GoOnWithoutADriveAndComeBackToIt)
{
    library.add("slot0", "VOL001L5");
    labelAll("SCRATCH");
    File others;
    std::filesystem::create_directories(library.drive(0));
    ASSERT_EQ(others.open(library.drive(0), fileRead), 0);
    // A lock held on the device file makes the drive look busy to the server, as if another system
    // had it open.
    ASSERT_TRUE(others.lock());
    for (int i = 0; i < 2; i++) {
        storeFile();
        copyAll();
        EXPECT_EQ(library.barcodeIn("drive1"), "VOL001L5");
        run("DISMOUNT VOLUME VOL001L5");
    }
    run("UPDATE DRIVE ROBOT D1 ONLINE=NO");
    // Both options apply to the whole process. They shorten the wait for the busy drive and have
    // to be set back below, or the later tests would run with them.
    options.busyOpenTimeoutSeconds = 0;
    options.driveAcquireRetries = -1;
    storeFile();
    copyAll(RC_ERROR);
    EXPECT_EQ(run("SELECT ACCESS FROM VOLUMES WHERE VOLUME_NAME='VOL001L5'").rows, (Rows{{"READWRITE"}}));
    options.busyOpenTimeoutSeconds = 60;
    options.driveAcquireRetries = 0;
    EXPECT_EQ(others.close(), 0);
    run("UPDATE DRIVE ROBOT D0 ONLINE=YES"); // the drive is tried again at once

    library.add("drive0", "ODD001L5");
    library.spoil("changer A5 4/15/01");
    server.forget();
    run("BACKUP STGPOOL BACKUPPOOL COPIES");
    EXPECT_TRUE(server.says(MMS_DRIVE_UNAVAILABLE));
    run("UPDATE DRIVE ROBOT D0 ONLINE=YES"); // as after a repair
    EXPECT_TRUE(endsProcess());
    EXPECT_EQ(library.barcodeIn("drive0"), "VOL001L5");
    // One file from the constructor, two from the loop, and the one whose copy failed while no
    // drive could be used: 1 + 2 + 1 = 4.
    EXPECT_EQ(run("QUERY CONTENT VOL001L5").rows.size(), 4u);
}

// Two drives, one held by process 4711, and a queued request that needs both. If the output of
// 4711 had to queue behind it, each would wait for the other, so the holder is served first
// although it came later.
TEST_F(Robots, ServeFirstWhoHoldsADriveThatOthersNeed)
{
    const DevClassPointer tapes = pvrFindDevClass("TAPES");
    PvrMountPoint input, output;
    pkSetThreadProcess(4711);
    ASSERT_EQ(input.acquire(tapes, PvrRank::stream, false), pvrOk);
    std::thread copies([&tapes] {
        std::vector<PvrMountPoint> both;
        EXPECT_EQ(PvrMountPoint::acquireAll({tapes, tapes}, PvrRank::process, true, both), pvrOk);
    });
    EXPECT_TRUE(untilTrue([] { return pvrListWaiters().size() == 1; }));
    EXPECT_EQ(output.acquire(tapes, PvrRank::process, true), pvrOk);
    output.release();
    input.release();
    copies.join();
    // The process number belongs to the thread, and the next test may run on the same one.
    pkSetThreadProcess(0);
}

// Two imports each hold an input and then both ask for an output, with only two mount points for
// all. One can be granted only if the other gives up its place for a time. The test runs with
// tapes and with files, whose limit is set to 2.
TEST_F(Robots, TakeTurnsWithImportsThatAllWait)
{
    for (const std::string one : {"1", "2"}) library.add("slot" + one, "VOL00" + one + "L5");
    labelAll("SCRATCH");
    run("DEFINE DEVCLASS FILES DEVTYPE=FILE MOUNTLIMIT=2 DIRECTORY=" + server.folder.path());
    for (const std::string name : {"TAPES", "FILES"}) {
        for (int i = 0; i < 2; i++) run("BACKUP DB DEVCLASS=" + name + " TYPE=FULL WAIT=YES");
        const Rows volumes = run("SELECT VOLUME_NAME FROM VOLHISTORY WHERE DEVCLASS='" + name + "'").rows;
        std::barrier haveBothMountPoints(2);
        const auto import = [&](int number) {
            const DevClassPointer devClass = pvrFindDevClass(name);
            AsSdInput input(devClass, volumes.at(number), true);
            EXPECT_EQ(input.open(), ssOk);
            // Makes sure that both inputs are open before either output is requested. Without it,
            // one import could finish before the other starts, and the conflict would not arise.
            haveBothMountPoints.arrive_and_wait();
            PvrMountPoint output;
            EXPECT_EQ(output.acquire(devClass, PvrRank::process, true), pvrOk);
            std::vector<std::byte> data(pvrBlockSize);
            // The input has to be readable after the wait as well, even if its mount point was
            // lent out in the meantime.
            EXPECT_EQ(input.read(data), ssOk);
        };
        std::thread other([&import] { import(0); });
        import(1);
        other.join();
    }
}

// A mount that waits for a person to bring a volume must not occupy the only drive. The database
// backup needs that drive and has to finish while the request is open.
TEST_F(Robots, HaveTheirDrivesFreeWhilePeopleLookForAVolume)
{
    for (const std::string one : {"1", "2"}) library.add("slot" + one, "VOL00" + one + "L5");
    labelAll("SCRATCH");
    copyAll();
    runUntil("CHECKOUT LIBVOLUME ROBOT VOL001L5 REMOVE=NO CHECKLABEL=NO", MMS_CHECKOUT_COMPLETED);
    run("UPDATE DRIVE ROBOT D1 ONLINE=NO");
    run("AUDIT VOLUME VOL001L5");
    EXPECT_TRUE(server.says(OPER_FETCH_LIBVOLUME));
    run("BACKUP DB DEVCLASS=TAPES TYPE=FULL WAIT=YES");
    runUntil("CHECKIN LIBVOLUME ROBOT SEARCH=YES CHECKLABEL=BARCODE STATUS=PRIVATE", MOUNT_COMPLETE_DRIVE);
}

TEST_F(Robots, GoOnWithTheVolumeInTheDriveWhereThatIsAskedFor)
{
    library.add("slot0", "VOL001L5");
    labelAll("SCRATCH");
    copyAll(); // the volume stays in the drive
    // Takes the empty drive offline, so the one that holds VOL001L5 is the only drive left and
    // both waiters need it.
    run(library.barcodeIn("drive0").empty() ? "UPDATE DRIVE ROBOT D0 ONLINE=NO" : "UPDATE DRIVE ROBOT D1 ONLINE=NO");
    options.searchMountPointQueue = true;
    const DevClassPointer tapes = pvrFindDevClass("TAPES");
    PvrMountPoint only;
    ASSERT_EQ(only.acquire(tapes, PvrRank::store, false), pvrOk);
    std::vector<std::string> served;
    std::vector<std::thread> waiters;
    for (const std::string volume : {"VOL002L5", "VOL001L5"}) {
        waiters.emplace_back([&, volume] {
            PvrMountPoint its;
            EXPECT_EQ(its.acquire(tapes, PvrRank::store, true, volume), pvrOk);
            // The waiter adds its volume while it still holds the only mount point, so the two
            // threads cannot write to the vector at the same time.
            served.push_back(volume);
        });
        // Fixes the order of the queue: the second thread starts only when the first is in it.
        // VOL002L5 has waited longer, but VOL001L5 is served first because its tape is in the
        // drive.
        EXPECT_TRUE(untilTrue([&] { return pvrListWaiters().size() == waiters.size(); }));
    }
    only.release();
    for (std::thread& waiter : waiters) waiter.join();
    options.searchMountPointQueue = false;
    EXPECT_EQ(served, (std::vector<std::string>{"VOL001L5", "VOL002L5"}));
}

// Covers three kinds of trouble: a write error that moves the tape to the other drive, an
// unreadable label with a single drive, and a damaged place in the middle of a tape.
TEST_F(Robots, GoOnInTheOtherDrive)
{
    library.add("slot0", "VOL001L5");
    labelAll("SCRATCH");
    copyAll(); // the volume stays in the drive
    // The comparison gives the number of the drive with the tape: 1 if drive0 is empty, otherwise
    // 0. The other drive is then 1 - broken.
    const int broken = library.barcodeIn("drive0").empty();
    storeFile();
    library.spoil("drive" + std::to_string(broken) + " 0A 4/44/00");
    (void)joe->run("BACKUP STGPOOL BACKUPPOOL COPIES WAIT=YES");
    EXPECT_TRUE(server.says(PVR_SCSI_HW_ERROR));
    copyAll();
    EXPECT_EQ(library.barcodeIn("drive" + std::to_string(1 - broken)), "VOL001L5");
    EXPECT_EQ(run("QUERY CONTENT VOL001L5").rows.size(), 2u);
    const std::string name = "D" + std::to_string(broken);
    run("DISMOUNT VOLUME VOL001L5");
    run("UPDATE DRIVE ROBOT D" + std::to_string(1 - broken) + " ONLINE=NO");
    run("UPDATE DRIVE ROBOT " + name + " ONLINE=YES"); // as after a repair
    storeFile();
    copyAll();
    EXPECT_EQ(library.barcodeIn("drive" + std::to_string(broken)), "VOL001L5");

    // The only drive cannot read the label: the volume stays available.
    run("DISMOUNT VOLUME VOL001L5");
    storeFile();
    for (int i = 0; i < 9; i++) library.spoil("drive" + std::to_string(broken) + " 08 3/11/00");
    EXPECT_NE(joe->run("BACKUP STGPOOL BACKUPPOOL COPIES WAIT=YES").rc, RC_OK);
    // Removes the read faults that were not used up. The next copy succeeds only if the failed one
    // has left the volume available.
    std::filesystem::remove(library.folder / "faults");
    copyAll();

    // If a drive can read the beginning of the tape but not a later place, that place is damaged.
    run("DISMOUNT VOLUME VOL001L5");
    const std::string file = library.folder / "slot0/VOL001L5";
    std::string tape;
    ASSERT_EQ(fileReadAll(file, tape), 0);
    const std::size_t quarter = tape.size() / 4;
    // Overwrites the third quarter with zeros. For a tape of 1000 bytes these are bytes 500 to
    // 749. The length stays the same, and the label at the beginning stays readable.
    ASSERT_EQ(fileReplace(file, tape.replace(2 * quarter, quarter, quarter, '\0')), 0);
    runUntil("AUDIT VOLUME VOL001L5", ADM_AUDITVOL_LOGICAL_ENDED_NOFIX);
    EXPECT_NE(run("QUERY CONTENT VOL001L5 DAMAGED=YES").rows.size(), 0u);
}

TEST_F(Robots, LeaveATapeWhoseKeyIsMissingForAnother)
{
    library.add("slot0", "VOL000L5");
    library.add("slot1", "VOL001L5");
    labelAll("SCRATCH");
    copyAll();
    const std::string first = valueOf("SELECT VOLUME_NAME FROM VOLUMES WHERE STGPOOL_NAME='COPIES'");
    storeFile();
    // The drive that holds the first tape. The copy fails there with the missing key, and the tape
    // becomes READONLY so that the next writer takes another one.
    const std::string drive = library.barcodeIn("drive0") == first ? "drive0" : "drive1";
    for (int i = 0; i < 9; i++) library.spoil(drive + " 0A 7/74/01");
    (void)joe->run("BACKUP STGPOOL BACKUPPOOL COPIES WAIT=YES");
    EXPECT_EQ(valueOf("SELECT ACCESS FROM VOLUMES WHERE VOLUME_NAME='" + first + "'"), "READONLY");
}

TEST_F(WideRobots, UseADriveThatFailedWhenNoOtherIsFree)
{
    MmsMount mount;
    mount.devClass = pvrFindDevClass("TAPES");
    // Each drive is released at the end of its pass, so all are free again for the next mount. A
    // drive named in failing is reported as failed after it was acquired.
    const auto turns = [&](const std::string& failing = {}) { // the drives that the next four mounts get
        std::string names;
        for (int i = 0; i < 4; i++) {
            MmsDrive drive;
            EXPECT_EQ(drive.acquire(mount), mmsOk);
            names += drive.definition().name;
            if (failing.find(drive.definition().name) != std::string::npos)
                mmsDriveHasFailed(drive.definition(), false);
        }
        return names;
    };
    EXPECT_EQ(turns(), "D0D1D2D0");
    // The turn comes to D1, which fails. It is then left out while others are free, so D2, D0 and
    // D2 follow.
    EXPECT_EQ(turns("D1"), "D1D2D0D2");
    MmsDrive others[2];
    for (MmsDrive& one : others) EXPECT_EQ(one.acquire(mount), mmsOk);
    // With the two others held, the failed drive is the only one left. It is used every time
    // instead of the mount being refused.
    EXPECT_EQ(turns(), "D1D1D1D1");
    for (MmsDrive& one : others) one.release();
    EXPECT_EQ(turns("D0D1D2"), "D0D2D1D0"); // all have failed, and are taken in turn
}

TEST_F(WideRobots, HoldNoMoreDrivesForAClassThanItsMountLimitSays)
{
    for (const std::string one : {"0", "1", "2", "3"}) library.add("slot" + one, "VOL00" + one + "L5");
    labelAll("SCRATCH");
    run("UPDATE DEVCLASS TAPES MOUNTLIMIT=2");
    run("DEFINE DEVCLASS OTHER DEVTYPE=LTO LIBRARY=ROBOT MOUNTLIMIT=1");
    for (const char* const pool : {"C TAPES", "A TAPES", "B TAPES", "D OTHER"})
        run("DEFINE STGPOOL "s + pool + " POOLTYPE=COPY MAXSCRATCH=1");
    // The pools whose tapes are in drives after each copy: the tape that has been idle longest leaves first.
    for (const auto& [pool, held] : {std::pair("C", "C"), {"A", "AC"}, {"C", "AC"}, {"D", "ACD"}, {"B", "BCD"}}) {
        storeFile();
        run("BACKUP STGPOOL BACKUPPOOL "s + pool + " WAIT=YES");
        // The set sorts the pool names, so the joined string does not depend on which drive holds
        // which tape.
        std::set<std::string> pools;
        for (const char* const drive : {"drive0", "drive1", "drive2"})
            if (const std::string tape = library.barcodeIn(drive); !tape.empty())
                pools.insert(valueOf("SELECT STGPOOL_NAME FROM VOLUMES WHERE VOLUME_NAME='" + tape + "'"));
        EXPECT_EQ(std::accumulate(pools.begin(), pools.end(), ""s), held);
    }
}

// One drive is free but fails, the other holds an idle tape of another pool. The copy must not be
// stuck with the failing drive: the idle tape has to leave the good one.
TEST_F(Robots, SendAnIdleVolumeAwayWhereOnlyADriveThatFailedIsFree)
{
    library.add("slot0", "VOL000L5");
    library.add("slot1", "VOL001L5");
    labelAll("SCRATCH");
    run("UPDATE STGPOOL COPIES MAXSCRATCH=1");
    run("DEFINE STGPOOL OTHERS TAPES POOLTYPE=COPY MAXSCRATCH=1");
    copyAll();
    run("BACKUP STGPOOL BACKUPPOOL OTHERS WAIT=YES"); // its volume stays in the other drive
    const std::string only = valueOf("SELECT VOLUME_NAME FROM VOLUMES WHERE STGPOOL_NAME='COPIES'");
    const std::string drive = library.barcodeIn("drive0") == only ? "drive0" : "drive1";
    run("DISMOUNT VOLUME " + only);
    storeFile();
    for (int i = 0; i < 99; i++) library.spoil(drive + " 0A 4/44/00");
    (void)joe->run("BACKUP STGPOOL BACKUPPOOL COPIES WAIT=YES");
    EXPECT_TRUE(server.says(PVR_SCSI_HW_ERROR));
    copyAll();
    EXPECT_EQ(library.barcodeIn(drive == "drive0" ? "drive1" : "drive0"), only);
}

// The drive reports an empty place where the other one finds data. The file must not be given up
// as lost before the second drive has tried.
TEST_F(Robots, ReadInTheOtherDriveWhatOneDoesNotSee)
{
    library.add("slot0", "VOL001L5");
    labelAll("SCRATCH");
    run("DEFINE STGPOOL TAPEPOOL TAPES MAXSCRATCH=1");
    run("MOVE DATA disk STGPOOL=TAPEPOOL WAIT=YES");
    const std::string drive = library.barcodeIn("drive0").empty() ? "drive1" : "drive0";
    for (int i = 0; i < 9; i++) library.spoil(drive + " 08 8/00/05");
    run("MOVE DATA VOL001L5 STGPOOL=BACKUPPOOL WAIT=YES");
    // The move has succeeded, and the tape was taken out of the drive that could not read it.
    EXPECT_EQ(library.barcodeIn(drive), "");
}

TEST_F(NewAndOldRobots, GoOnWhileSomethingMayBeRead)
{
    for (const std::string one : {"0", "1", "2", "3", "4"}) library.add("slot" + one, "VOL00" + one + "L4");
    labelAll("SCRATCH");
    const auto spoil = [this](const std::string& drive) {
        for (int i = 0; i < 3; i++) library.spoil(drive + " 08 3/11/00");
    };
    // Holding D1 leaves only D0, which fails. The thread below returns D1 only when D0 has gone
    // offline, so for a moment the copy has no usable drive at all and must still go on waiting.
    MmsDrive held;
    ASSERT_EQ(held.acquire("ROBOT", "D1"), mmsOk);
    spoil("drive0");
    std::thread user([&held] {
        const auto isOffline = [] {
            DriveView view;
            return mmsFindDriveDesc("ROBOT", "D0", view) && !view.drive->isOnline;
        };
        EXPECT_TRUE(untilTrue(isOffline, 40'000));
        held.release();
    });
    copyAll();
    user.join();
    EXPECT_NE(library.barcodeIn("drive1"), "");
}

TEST_F(Robots, FindTheirDrivesUnderEachOthersNames)
{
    const auto detect = [this](const std::string& drive, const std::string& more, AdmRc rc) {
        run("UPDATE PATH SERVER1 " + drive + " SRCTYPE=SERVER DESTTYPE=DRIVE LIBRARY=ROBOT AUTODETECT=YES" + more, rc);
    };
    run("UPDATE PATH SERVER1 D0 SRCTYPE=SERVER DESTTYPE=DRIVE LIBRARY=ROBOT ONLINE=NO");
    detect("D1", " DEVICE=" + library.drive(0), RC_SYNTAX); // this is the device of D0
    // The string gives the drive for each bay, so "10" exchanges the two. The device names stay
    // with the bays, and each name now leads to the other drive.
    library.putDrives("10");
    detect("D0", " ONLINE=YES", RC_OK);
    detect("D1", "", RC_OK);
    EXPECT_EQ(run("SELECT DRIVE_NAME, DRIVE_SERIAL FROM DRIVES").rows, (Rows{{"D0", "VD1"}, {"D1", "VD0"}}));
}

// The names of devices stay with the bays, and the paths follow the drives; or names go with their drives.
TEST_F(WideRobots, FollowTheirDrivesToOtherBays)
{
    library.add("slot0", "VOL001L5");
    labelAll("SCRATCH");
    // Position is the bay, character is the drive. In "201", D2 is in bay 0, D0 in bay 1 and D1 in
    // bay 2, so D0 is expected at element 256 + 1 = 257.
    for (const std::string bays : {"201", "210", "021"}) {
        SCOPED_TRACE(bays);
        library.putDrives(bays);
        Rows elements, devices;
        const bool goWithDrives = bays == "021";
        platformOptions.sanDiscovery = goWithDrives ? sanOff : sanOn;
        for (const char number : {'0', '1', '2'}) {
            const std::string drive = std::string("D") + number;
            const auto bay = static_cast<int>(bays.find(number));
            elements.push_back({drive, std::to_string(256 + bay)});
            devices.push_back({drive, library.drive(bay)});
            // Where names go with the drives, the server does not search for them, so the test
            // enters the new device names in the paths itself.
            if (goWithDrives) (void)naUpdateDevicePath({"ROBOT", drive}, {}, library.drive(bay));
        }
        // Drives are used in turn, so three uses bring each of the three drives into play after
        // every exchange. With three arrangements and the first file this makes 3 * 3 + 1 = 10
        // files.
        for (int uses = 0; uses < 3; uses++) {
            storeFile();
            copyAll();
            EXPECT_EQ(run("SELECT DRIVE_NAME, ELEMENT FROM DRIVES").rows, elements);
            run("DISMOUNT VOLUME VOL001L5");
        }
        EXPECT_EQ(run("SELECT DESTINATION_NAME, DEVICE FROM PATHS WHERE DESTINATION_TYPE='DRIVE'").rows, devices);
    }
    EXPECT_EQ(run("QUERY CONTENT VOL001L5").rows.size(), 10U);
    audit("VOL001L5");
}

// A changer that fails to take a tape out must not lose track of it. QUERY MOUNT names the failed
// dismount, and the server repeats the move until it succeeds.
TEST_F(Robots, TellWhichVolumeIsStuckAndTakeItOutLater)
{
    library.add("slot0", "VOL001L5");
    labelAll("SCRATCH");
    copyAll();
    for (unsigned pass = 1; pass <= 50; pass++) pointFail("mms.watch.rest", 1, pass);
    // Far more faults than moves are tried while the test looks on, so the volume stays stuck
    // until the test removes the rest of them.
    for (int i = 0; i < 100; i++) library.spoil("changer A5 4/15/01");
    server.forget();
    run("DISMOUNT VOLUME VOL001L5");
    EXPECT_TRUE(untilTrue([this] { return server.count(MMS_COULD_NOT_MOVE_VOLUME) > 1; }));
    EXPECT_TRUE(run("QUERY MOUNT").says(MMS_DISMOUNT_FAILED));
    EXPECT_EQ(server.count(MMS_MOVING_VOL) + server.count(MMS_DRIVE_ACCESSIBLE), 0U);
    std::filesystem::remove(library.folder / "faults");
    EXPECT_TRUE(server.says(MMS_DRIVE_ACCESSIBLE));
    EXPECT_EQ(library.barcodeIn("slot0"), "VOL001L5");
    EXPECT_EQ(joe->run("QUERY MOUNT").rc, RC_NOTFOUND);
    pointsForget();
}

TEST_F(Robots, WatchADriveThatDoesNotAnswer)
{
    library.add("slot0", "VOL001L5");
    labelAll("SCRATCH");
    run("UPDATE DRIVE ROBOT D0 ONLINE=NO");
    const std::string all = library.folder / "library", kept = library.folder / "whole";
    std::filesystem::copy_file(all, kept);
    std::string text;
    ASSERT_EQ(fileReadAll(all, text), 0);
    // Cuts the library's description off at its last "drive" entry, which is D1. The whole
    // description was copied aside before and is put back later by a rename.
    ASSERT_EQ(fileReplace(all, text.substr(0, text.rfind("drive"))), 0);              // D1 is switched off
    for (unsigned pass = 1; pass <= 50; pass++) pointFail("mms.watch.rest", 1, pass); // the drive is tried again soon
    run("BACKUP STGPOOL BACKUPPOOL COPIES");
    EXPECT_TRUE(server.says(PVR_DRIVE_INACCESSIBLE));
    EXPECT_EQ(valueOf("SELECT ONLINE FROM DRIVES WHERE DRIVE_NAME='D1'"), "NO");
    std::filesystem::rename(kept, all);
    EXPECT_TRUE(server.says(MMS_DRIVE_ACCESSIBLE));
    EXPECT_TRUE(endsProcess());
    EXPECT_EQ(library.barcodeIn("drive1"), "VOL001L5");
    pointsForget();

    run("DISMOUNT VOLUME VOL001L5");
    run("UPDATE DRIVE ROBOT D1 SERIAL=OTHER", RC_SYNTAX);
    run("UPDATE DRIVE ROBOT D1 SERIAL=AUTODETECT ELEMENT=AUTODETECT");
    EXPECT_EQ(run("SELECT ELEMENT, DRIVE_SERIAL FROM DRIVES WHERE DRIVE_NAME='D1'").rows, (Rows{{"257", "VD1"}}));
    run("UPDATE LIBRARY ROBOT SERIAL=OTHER", RC_SYNTAX);
}

// When the library cannot be reached, mounts should wait for the library and not blame its drives.
// The second half checks that several volumes do not each start a wait of their own.
TEST_F(Robots, AreAwaitedInsteadOfTheirDrives)
{
    const auto setPath = [this](const std::string& isOnline) {
        run("UPDATE PATH SERVER1 ROBOT SRCTYPE=SERVER DESTTYPE=LIBRARY ONLINE=" + isOnline);
    };
    for (const std::string one : {"0", "1", "2"}) library.add("slot" + one, "VOL00" + one + "L5");
    labelAll("SCRATCH");
    for (int i = 0; i < 2; i++) { // both drives keep an idle volume
        copyAll();
        // Makes the tape just written unusable for the next copy, which then takes a new one.
        // After two passes each drive holds an idle tape, and the third file needs VOL002L5.
        run("UPDATE VOLUME * ACCESS=READONLY WHERESTGPOOL=COPIES");
        storeFile();
    }
    server.forget();
    setPath("NO");
    run("BACKUP STGPOOL BACKUPPOOL COPIES");
    EXPECT_TRUE(server.says(MMS_LIB_PATH_UNAVAILABLE));
    setPath("YES");
    EXPECT_TRUE(endsProcess());
    EXPECT_EQ(run("QUERY CONTENT VOL002L5").rows.size(), 1u);
    EXPECT_EQ(server.count(MMS_DRIVE_UNAVAILABLE), 0u);

    // All volumes together are awaited for one MOUNTWAIT.
    run("UPDATE VOLUME * ACCESS=READWRITE WHERESTGPOOL=COPIES");
    for (const std::string one : {"0", "1", "2"}) joe->run("DISMOUNT VOLUME VOL00" + one + "L5");
    storeFile();
    run("UPDATE DEVCLASS TAPES MOUNTWAIT=0");
    server.forget();
    setPath("NO");
    copyAll(RC_ERROR);
    // Each of the three volumes was refused, but the missing library was reported only once.
    EXPECT_EQ(server.count(SS_MOUNT_DENIED_FAILED), 3u);
    EXPECT_EQ(server.count(MMS_LIB_PATH_UNAVAILABLE), 1u);
    setPath("YES");
}

TEST_F(Robots, LeaveKeysToTheLibraryWhereTheClassDoes)
{
    std::string text;
    ASSERT_EQ(fileReadAll(library.folder / "library", text), 0);
    // The first line tells the library to supply the keys by itself. A class that insists on
    // encryption by the server, or on none, conflicts with that, and only ALLOW goes through.
    ASSERT_EQ(fileReplace(library.folder / "library", "keys\n" + text), 0);
    library.add("slot0", "VOL001L5");
    labelAll("SCRATCH");
    for (const std::string refused : {"ON", "OFF"}) {
        run("UPDATE DEVCLASS TAPES DRIVEENCRYPTION=" + refused);
        copyAll(RC_ERROR);
        EXPECT_TRUE(server.says(MMS_ENCRYPT_METHOD_MISMATCH)) << refused;
        server.forget();
    }
    run("UPDATE DEVCLASS TAPES DRIVEENCRYPTION=ALLOW");
    copyAll();
    EXPECT_TRUE(server.says(MMS_ENCRYPT_DISABLED));
    run("DISMOUNT VOLUME VOL001L5");
    ASSERT_EQ(fileReplace(library.folder / "library", text), 0); // removes the keys
    // Without its keys the library cannot decrypt even the label of the tape that it wrote before,
    // so the audit fails there.
    runUntil("AUDIT VOLUME VOL001L5", LABEL_IO_ERROR);
}

// The type of the drive is found at the first mount.
TEST_F(Robots, KnowADriveThatWasTakenWhenItWasDefined)
{
    File others;
    std::filesystem::create_directories(library.drive(1));
    ASSERT_EQ(others.open(library.drive(1), fileRead), 0);
    ASSERT_TRUE(others.lock());
    const std::string path = " PATH SERVER1 D1 SRCTYPE=SERVER DESTTYPE=DRIVE LIBRARY=ROBOT";
    // The drive is locked by another user and cannot be asked. The command must fail and leave
    // serial number and element unchanged, with the path online as well as offline.
    run("UPDATE DRIVE ROBOT D1 SERIAL=AUTODETECT ELEMENT=AUTODETECT", RC_INUSE); // the known values stay
    run("UPDATE" + path + " ONLINE=NO");
    run("UPDATE DRIVE ROBOT D1 SERIAL=AUTODETECT ELEMENT=AUTODETECT", RC_INUSE);
    run("DELETE" + path);
    run("DELETE DRIVE ROBOT D1");
    defineDrive("ROBOT", "D1", library.drive(1));
    EXPECT_EQ(valueOf("SELECT DEVICE_TYPE FROM DRIVES WHERE DRIVE_NAME='D1'"), "UNKNOWN");
    EXPECT_EQ(others.close(), 0);
    run("UPDATE DRIVE ROBOT D0 ONLINE=NO");
    library.add("slot0", "VOL001L5");
    labelAll("SCRATCH");
    copyAll();
    EXPECT_EQ(library.barcodeIn("drive1"), "VOL001L5");
}

// A file of 3 MB is moved back and forth over two WORM tapes of 2 MB each. Moving it away frees no
// space on them, so at last it no longer fits there and goes to the next pool.
TEST_F(Robots, UseUpTapesThatCanBeWrittenOnlyOnce)
{
    const std::string tapes[] = {"VOL002LV", "VOL001LV"};
    for (int i = 0; i < 2; i++) library.add("slot" + std::to_string(i), tapes[i], "megabytes 2");
    library.add("slot2", "VOL003LV");
    labelAll("PRIVATE");
    run("DEFINE DEVCLASS ONCE DEVTYPE=LTO LIBRARY=ROBOT WORM=YES");
    run("DEFINE DEVCLASS FILES DEVTYPE=FILE DIRECTORY=. MAXCAPACITY=5M");
    run("DEFINE STGPOOL MORE FILES MAXSCRATCH=9");
    run("DEFINE STGPOOL ONCE ONCE MAXSCRATCH=0 NEXTSTGPOOL=MORE");
    run("UPDATE STGPOOL BACKUPPOOL NEXTSTGPOOL=ONCE HIGHMIG=100");
    for (const std::string& tape : tapes) run("DEFINE VOLUME ONCE " + tape);
    storeFile(3'000'000);
    for (int i = 0; i < 4; i++) {
        (void)joe->run("MIGRATE STGPOOL BACKUPPOOL LOWMIG=0 WAIT=YES"); // at last, the file is in the pool MORE
        for (const std::string& tape : tapes) (void)joe->run("MOVE DATA " + tape + " STGPOOL=BACKUPPOOL WAIT=YES");
    }
    EXPECT_EQ(valueOf("SELECT STGPOOL_NAME FROM OCCUPANCY WHERE PHYSICAL_MB>2"), "MORE");
    // The data has left both tapes, yet they show nothing to reclaim, because the space cannot be
    // written again. RECLAIM accordingly finds no candidate even with the lowest threshold.
    EXPECT_EQ(run("SELECT STATUS, PCT_RECLAIM FROM VOLUMES WHERE STGPOOL_NAME='ONCE' ORDER BY STATUS").rows,
              (Rows{{"FILLING", "0.0"}, {"FULL", "0.0"}}));
    EXPECT_EQ(server.count(SS_VOLUME_NOT_REUSABLE), 1u);
    run("RECLAIM STGPOOL ONCE THRESHOLD=1", RC_NOTFOUND);
    const std::string full = valueOf("SELECT VOLUME_NAME FROM VOLUMES WHERE STGPOOL_NAME='ONCE' AND STATUS='FULL'");
    audit(full);

    run("DEFINE STGPOOL AWAY ONCE POOLTYPE=COPY MAXSCRATCH=0");
    run("DEFINE VOLUME AWAY VOL003LV");
    run("BACKUP STGPOOL MORE AWAY WAIT=YES");
    run("UPDATE VOLUME VOL003LV ACCESS=OFFSITE");
    EXPECT_EQ(valueOf("SELECT STATE FROM DRMEDIA"), "MOUNTABLE"); // the library still has it
    run("DELETE FILESPACE ANN * WAIT=YES");
    EXPECT_EQ(valueOf("SELECT STATE FROM DRMEDIA"), "VAULTRETRIEVE");
    halt();
    AuditControl control{.name = "AUDITDB"};
    // The audit works directly on the database, so the server has to be halted. The inventory is
    // opened before the two audits and closed after them, and neither may count a fault.
    server.workInDatabase([&control] {
        EXPECT_EQ(imInit(true), 0);
        EXPECT_EQ(ssAudit(control) + bfAudit(control), 0);
        imHalt();
        return 0;
    });
    EXPECT_EQ(control.faults, 0);
    start();
    run("DELETE VOLUME " + full);
}

// The class is changed to a format that L4 tapes do not have. The remaining L4 scratch tape must
// not be used, so the copy fails until an L5 tape is there.
TEST_F(NewAndOldRobots, KeepGenerationsApart)
{
    library.add("slot0", "VOL001L4");
    library.add("slot1", "VOL002L4");
    labelAll("SCRATCH");
    copyAll();
    EXPECT_EQ(library.barcodeIn("drive1"), "VOL001L4"); // keeps the LTO5 drive free
    run("UPDATE VOLUME VOL001L4 ACCESS=READONLY");
    run("UPDATE DEVCLASS TAPES FORMAT=ULTRIUM5C");
    storeFile();
    copyAll(RC_ERROR);
    library.add("slot2", "VOL003L5");
    labelAll("SCRATCH");
    copyAll();
    EXPECT_EQ(library.barcodeIn("drive0"), "VOL003L5");
}

TEST_F(NewAndOldRobots, UseTheDriveThatIsFreeAndATapeForIt)
{
    library.add("slot0", "VOL001L5");
    library.add("slot1", "VOL003L4");
    library.add("slot2", "VOL002L4");
    library.add("slot3", "VOL004L5");
    labelAll("SCRATCH");
    {
        // Occupies the LTO5 drive for this block only. The free LTO4 drive cannot take an L5 tape,
        // so the choice has to pass over the one in slot0 and pick an L4 tape.
        MmsDrive newer;
        ASSERT_EQ(newer.acquire("ROBOT", "D0"), mmsOk);
        copyAll();
        EXPECT_EQ(library.barcodeIn("drive1"), "VOL002L4");
    }

    // A session's last tape leaves its drive when the session needs another one.
    run("DEFINE DEVCLASS NEWER DEVTYPE=LTO LIBRARY=ROBOT MOUNTWAIT=1");
    const PvrKeep keep;
    // Two L4 tapes and then an L5 tape under another class. Each open volume is closed at the end
    // of its pass, but its tape stays in the drive as long as keep exists.
    for (const std::string volume : {"VOL002L4", "VOL003L4", "VOL001L5"}) {
        PvrMountPoint on;
        std::unique_ptr<PvrVolume> open;
        const char* const devClass = volume == "VOL001L5" ? "NEWER" : "TAPES";
        EXPECT_EQ(on.acquire(pvrFindDevClass(devClass), PvrRank::restore, false, volume), pvrOk);
        EXPECT_EQ(pvrOpen(std::move(on), {volume}, open), pvrOk) << volume;
    }

    // A mount is refused at once if it would wait for drives that the same process uses.
    std::unique_ptr<PvrVolume> first, second;
    PvrMountPoint one, other;
    EXPECT_EQ(one.acquire(pvrFindDevClass("TAPES"), PvrRank::restore, false, "VOL001L5"), pvrOk);
    EXPECT_EQ(pvrOpen(std::move(one), {"VOL001L5"}, first), pvrOk);
    // This is granted, since a mount point is only a place within the class and not yet a certain
    // drive. The conflict appears in pvrOpen: both L5 tapes need D0, where the first is still
    // open.
    EXPECT_EQ(other.acquire(pvrFindDevClass("TAPES"), PvrRank::restore, false, "VOL004L5"), pvrOk);
    const std::uint64_t begun = clockMonotonicNs();
    EXPECT_EQ(pvrOpen(std::move(other), {"VOL004L5"}, second), pvrNoMountPoint);
    // The limit of 50 seconds lies below the MOUNTWAIT of the class, so a refusal that came only
    // by the timeout would fail here.
    EXPECT_LT(clockMonotonicNs() - begun, 50'000'000'000U);
}

// The class asks for the format K7X6-3C, and only the second drive takes the tape. The audit after
// the dismount shows that reading finds that drive too.
TEST_F(EnterpriseRobots, TakeTheDriveForTheFormatOfTheTape)
{
    library.add("slot0", "VOL001", "worm");
    run("DEFINE DEVCLASS ONCE DEVTYPE=K7X6 FORMAT=K7X6-3C WORM=YES LIBRARY=ROBOT");
    run("DEFINE STGPOOL SAFE ONCE POOLTYPE=COPY MAXSCRATCH=5");
    labelAll("SCRATCH");
    run("BACKUP STGPOOL BACKUPPOOL SAFE WAIT=YES");
    run("DISMOUNT VOLUME VOL001");
    audit("VOL001");
    EXPECT_EQ(library.barcodeIn("drive1"), "VOL001");
}

// Tapes of two device types share the one drive that is online. The backup for the second class
// has to send away the idle tape of the first, although the classes are different.
TEST_F(CartridgeRobots, ServeTwoTypesOfClasses)
{
    library.add("slot0", "W00001", "worm");
    library.add("slot1", "V00001");
    run("DEFINE DEVCLASS ONCE DEVTYPE=VOLSAFE LIBRARY=ROBOT");
    run("DEFINE DEVCLASS OFTEN DEVTYPE=ECARTRIDGE LIBRARY=ROBOT MOUNTWAIT=1");
    run("DEFINE STGPOOL SAFE ONCE POOLTYPE=COPY MAXSCRATCH=0");
    run("DEFINE STGPOOL MORE OFTEN POOLTYPE=COPY MAXSCRATCH=0");
    labelAll("PRIVATE");
    run("UPDATE DRIVE ROBOT D0 ONLINE=NO");
    run("DEFINE VOLUME SAFE W00001");
    run("DEFINE VOLUME MORE V00001");
    run("BACKUP STGPOOL BACKUPPOOL SAFE WAIT=YES");
    run("BACKUP STGPOOL BACKUPPOOL MORE WAIT=YES"); // takes the drive from the idle tape
    audit("W00001");
}

TEST_F(OldAndNewRobots, TakeTheDriveThatFits)
{
    EXPECT_EQ(run("SELECT WRITE_FORMATS FROM DRIVES").rows,
              (Rows{{"ULTRIUM3C,ULTRIUM3,ULTRIUM2C,ULTRIUM2"}, {"ULTRIUM5C,ULTRIUM5,ULTRIUM4C,ULTRIUM4"}}));
    library.add("slot0", "VOL001L5");
    library.add("slot1", "VOL002L3");
    labelAll("SCRATCH");
    EXPECT_EQ(volumes(), (Rows{{"VOL001L5", "Scratch", ""}, {"VOL002L3", "Scratch", ""}}));
    // Takes the L3 tape out of the scratch pool. Otherwise a copy could use it in D0, and the
    // check of drive1 would no longer show the choice of the drive.
    run("UPDATE LIBVOLUME ROBOT VOL002L3 STATUS=PRIVATE");
    for (int i = 0; i < 3; i++) { // drives are used in turn, but only one fits
        storeFile();
        copyAll();
        EXPECT_EQ(library.barcodeIn("drive1"), "VOL001L5");
        run("DISMOUNT VOLUME VOL001L5");
    }
    EXPECT_EQ(server.troubles(), "");
}

TEST_F(OldAndNewRobots, KeepIdleTapesInDrivesThatNobodyWaitsFor)
{
    library.add("slot0", "VOL001L5");
    labelAll("SCRATCH");
    copyAll();
    MmsDrive older, wanted;
    ASSERT_EQ(older.acquire("ROBOT", "D0"), mmsOk);
    // The request wants to write an L3 tape. D0 is held, and D1 does not write generation 3, so
    // sending the idle tape out of D1 would not help. It has to stay where it is.
    MmsMount mount{.devClass = pvrFindDevClass("TAPES"), .volume = "VOL002L3", .writes = true, .mediaType = 417};
    // An absolute deadline one second ahead, so the mount that must not succeed ends soon.
    mount.driveUntilNs = clockMonotonicNs() + nsPerSecond;
    EXPECT_EQ(wanted.acquire(mount), mmsNoFreeDrive);
    EXPECT_EQ(library.barcodeIn("drive1"), "VOL001L5");
}

TEST_F(OldAndNewRobots, KeepOldTapesForTheDriveThatWritesThem)
{
    for (unsigned pass = 1; pass <= 50; pass++) pointFail("mms.watch.rest", 1, pass); // the drive is tried again soon
    library.add("slot0", "VOL001");                                                   // does not tell its generation
    library.add("slot1", "VOL002");
    // With D1 offline the LTO3 drive writes the labels, which shows that these are old tapes.
    // Their barcodes do not tell it.
    run("UPDATE DRIVE ROBOT D1 ONLINE=NO");
    labelAll("SCRATCH");
    run("UPDATE DRIVE ROBOT D1 ONLINE=YES");
    run("UPDATE DRIVE ROBOT D0 ONLINE=NO");
    copyAll(RC_ERROR);
    // The newer drive could not write them, but both tapes must stay scratch and unspoiled for the
    // older drive, which gets them afterwards.
    EXPECT_EQ(volumes(), (Rows{{"VOL001", "Scratch", ""}, {"VOL002", "Scratch", ""}}));
    run("UPDATE DRIVE ROBOT D0 ONLINE=YES");
    copyAll();
    EXPECT_NE(library.barcodeIn("drive0"), "");
    pointsForget();
}

TEST_F(NewRobots, TakeTheGenerationsThatTheirDrivesKnow)
{
    EXPECT_EQ(run("SELECT READ_FORMATS FROM DRIVES").rows,
              (Rows{{"ULTRIUM8C,ULTRIUM8,ULTRIUM7C,ULTRIUM7"}, {"ULTRIUM9C,ULTRIUM9,ULTRIUM8C,ULTRIUM8"}}));
    const char* const tapes[] = {"VOL001L6", "VOL002L7", "VOL003L9", "VOL004LZ"}; // no drive takes the first one
    for (int i = 0; i < 4; i++) library.add("slot" + std::to_string(i), tapes[i]);
    runUntil("LABEL LIBVOLUME ROBOT SEARCH=YES LABELSOURCE=BARCODE CHECKIN=SCRATCH", MMS_LABEL_FAILED);
    EXPECT_TRUE(server.says(MMS_NO_DEVTYPE_DRIVES_AVAILABLE));
    // Of the two drives, only the LTO8 drive lists ULTRIUM7C, so the L7 tape has to end up in
    // drive0.
    run("UPDATE DEVCLASS TAPES FORMAT=ULTRIUM7C");
    copyAll();
    EXPECT_EQ(library.barcodeIn("drive0"), "VOL002L7");
    run("DEFINE DEVCLASS SAFE DEVTYPE=LTO FORMAT=ULTRIUM9C DRIVEENCRYPTION=ON LIBRARY=ROBOT");
    run("DEFINE DEVCLASS ONCE DEVTYPE=LTO WORM=YES LIBRARY=ROBOT");
    for (const std::string one : {"SAFE", "ONCE"}) {
        run("DEFINE STGPOOL " + one + " " + one + " POOLTYPE=COPY MAXSCRATCH=1");
        run("BACKUP STGPOOL BACKUPPOOL " + one + " WAIT=YES");
    }
    // Each class found the tape that suits it: the format of generation 9 led to VOL003L9 and
    // WORM=YES to VOL004LZ. VOL001L6 is missing, because its label could not be written.
    EXPECT_EQ(volumes(), (Rows{{"VOL002L7", "Private", "Data"},
                               {"VOL003L9", "Private", "Data"},
                               {"VOL004LZ", "Private(Worm)", "Data"}}));
    audit("VOL003L9");
}

// A server that did not know the drives used them by classes of the type GENERICTAPE.
TEST_F(NewRobots, GoOnWithTheTapesOfDrivesThatWereUnknown)
{
    ask("5/24/00");
    EXPECT_EQ(types(), (Rows{{"GENERICTAPE"}, {"GENERICTAPE"}}));
    library.add("slot0", "VOL001L8");
    library.add("slot1", "VOL002L8");
    labelAll("SCRATCH");
    run("DEFINE DEVCLASS OLDER DEVTYPE=GENERICTAPE LIBRARY=ROBOT");
    run("DEFINE STGPOOL OLDER OLDER POOLTYPE=COPY MAXSCRATCH=1");
    // One round of use: write, read back, and put the tape away, so that the next round has to
    // mount it again under whatever type the drives have by then.
    const auto goesOn = [this] {
        storeFile(1'000'000);
        run("BACKUP STGPOOL BACKUPPOOL OLDER WAIT=YES");
        audit("VOL001L8");
        run("DISMOUNT VOLUME VOL001L8");
    };
    goesOn();
    ask();
    EXPECT_EQ(types(), (Rows{{"LTO"}, {"LTO"}}));
    goesOn();
    ask("reserved"); // by another system: the next mount asks again
    EXPECT_EQ(types(), (Rows{{"UNKNOWN"}, {"UNKNOWN"}}));
    run("UPDATE DEVCLASS OLDER DEVTYPE=LTO");
    // The class has the type LTO now while the types of the drives are still unknown. The mount
    // has to find them out before it can tell that a drive fits.
    goesOn();
    goesOn();
    // One file from the constructor and one from each of the four rounds. Each change of the type
    // has left the older files on the tape readable.
    EXPECT_EQ(run("QUERY CONTENT VOL001L8").rows.size(), 5u);
    copyAll();
    EXPECT_EQ(volumes(), (Rows{{"VOL001L8", "Private", "Data"}, {"VOL002L8", "Private", "Data"}}));
    EXPECT_EQ(server.troubles(), "");

    run("DEFINE DEVCLASS OTHERS DEVTYPE=DLT LIBRARY=ROBOT");
    run("DEFINE STGPOOL OTHERS OTHERS POOLTYPE=COPY MAXSCRATCH=1");
    // No drive here can serve a DLT class. The command must fail with a text that names the
    // reason, not just with the code.
    EXPECT_NE(run("BACKUP STGPOOL BACKUPPOOL OTHERS WAIT=YES", RC_ERROR).text.find("no usable drive for DLT volumes"),
              std::string::npos);
}
