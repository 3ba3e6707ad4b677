// A lost database is restored from a tape in a library.
#include <fstream>

#include "accounts/admin.h"
#include "command/command.h"
#include "device/mms/mmsinventory.h"
#include "device/mms/mmsrobot.h"
#include "device/mms/mmsshared.h"
#include "device/mms/mmsvolumes.h"
#include "messages/device.h"
#include "messages/log.h"
#include "platform/clock.h"
#include "platform/file.h"
#include "process/process.h"
#include "start/dumpdb.h"
#include "start/restoredb.h"
#include "support/startmodes.h"
#include "support/virtuallibrary.h"

namespace
{
// Runs a server against an emulated tape library, halts it, lets the stand-alone dump, restore,
// load and display routines work on its files, and starts it again to see what survived.
// defineRobot sets up the three-tape library that most tests share and keeps it in robot, while
// restoreFrom builds one of its own from a Kind. Nodes tell the backups apart: one registered
// between two backups exists after a restore only if the later one was read. Tapes that must not
// be written over are checked by a backup that finds no space, or by restoring from them
// afterwards.
struct Kind {
    // The type is pasted behind LIBTYPE= and may bring further parameters, as "SCSI SHARED=YES"
    // does.
    std::string type, device; // empty device: another program moves the cartridges
    // The labelling is appended to a command as it stands, so unless it is empty it has to begin
    // with a space. The same holds for driveId.
    std::string drive, volume, deviceType, labelling;
    std::string home;         // final place of the tape
    std::string driveId = ""; // the library's name for the drive
};

class RestoreFromRobot : public StartModes
{
protected:
    void restoreFrom(const Kind& kind);
    void backUp(const std::string& where = "TAPES");
    void findNoTape();
    void defineRobot(const std::string& options = "");

    // Empty until defineRobot fills it. It belongs to the fixture so that a test can still move
    // cartridges and spoil drives after the definitions are done.
    std::optional<TestLibrary> robot;
};

// The lookup fills in the status of the row, which is therefore read only after mmsOk. A tape that
// the inventory does not know counts as not scratch.
bool isScratch(const char* tape = "VOL001L5")
{
    LibVolume volume{"ROBOT", tape};
    return mmsFindLibVolume(volume) == mmsOk && volume.status == LibVolumeStatus::scratch;
}
} // namespace

// Polls until no process is listed. Callers check this after the closing message, so that the next
// command or halt does not meet a process that is still ending.
static bool endsProcess()
{
    return untilTrue([] {
        ProcInfo process;
        return !procNextInfo(1, process);
    });
}

// The text in where goes straight behind DEVCLASS=, so a caller can add parameters: "FILES
// VOLUMENAMES=one" names the output volume as well.
void RestoreFromRobot::backUp(const std::string& where)
{
    // Without this, the message of an earlier backup in the same test would satisfy the check
    // below.
    server.forget();
    run("BACKUP DB TYPE=FULL DEVCLASS=" + where);
    EXPECT_TRUE(server.says(IC_FULL_BACKUP_COMPLETE));
    EXPECT_TRUE(endsProcess());
}

// Gives the same command as backUp() but expects it to fail for lack of a tape. Tests use it to
// show that a tape with data the database does not know of is refused.
void RestoreFromRobot::findNoTape()
{
    server.forget();
    run("BACKUP DB TYPE=FULL DEVCLASS=TAPES");
    EXPECT_TRUE(server.says(IC_NO_OUTPUT_SPACE) && endsProcess());
}

// Leaves VOL001L5, VOL002L5 and VOL003L5 labelled and scratch. Tests count on backups taking them
// in this order. The options follow LIBTYPE=SCSI directly and need a leading space, as in "
// SHARED=YES".
void RestoreFromRobot::defineRobot(const std::string& options)
{
    const TestLibrary& library = robot.emplace();
    library.add("slot0", "VOL001L5");
    library.add("slot1", "VOL002L5");
    library.add("slot2", "VOL003L5");
    run("DEFINE LIBRARY ROBOT LIBTYPE=SCSI" + options);
    run("DEFINE PATH SERVER1 ROBOT SRCTYPE=SERVER DESTTYPE=LIBRARY DEVICE=" + library.changer());
    run("DEFINE DRIVE ROBOT D1");
    run("DEFINE PATH SERVER1 D1 SRCTYPE=SERVER DESTTYPE=DRIVE LIBRARY=ROBOT DEVICE=" + library.drive(0));
    run("DEFINE DEVCLASS TAPES LIBRARY=ROBOT DEVTYPE=LTO");
    run("LABEL LIBVOLUME ROBOT SEARCH=YES LABELSOURCE=BARCODE CHECKIN=SCRATCH");
    EXPECT_TRUE(server.says(MMS_AUTO_LABEL_COMPLETED));
}

// Plays one whole loss for a kind of library: back up to its single tape, fail to dump over it,
// leave the tape in the drive, format, restore, and look where the tape ends up.
void RestoreFromRobot::restoreFrom(const Kind& kind)
{
    const TestLibrary library{{.slots = 2, .ports = 0, .drives = {kind.drive}}};
    library.add("slot1", kind.volume);
    const bool isAsked = kind.device.empty();
    // Declared outside the condition so that it lives to the end of the function, where the
    // restore needs its cartridge moved too.
    std::optional<AcsFolder> acs;
    if (isAsked) acs.emplace(library);
    run("DEFINE LIBRARY ROBOT LIBTYPE=" + kind.type);
    if (!isAsked)
        run("DEFINE PATH SERVER1 ROBOT SRCTYPE=SERVER DESTTYPE=LIBRARY DEVICE=" + (library.folder / kind.device));
    run("DEFINE DRIVE ROBOT D1" + kind.driveId);
    run("DEFINE PATH SERVER1 D1 SRCTYPE=SERVER DESTTYPE=DRIVE LIBRARY=ROBOT DEVICE=" + library.drive(0));
    run("DEFINE DEVCLASS TAPES LIBRARY=ROBOT DEVTYPE=" + kind.deviceType);
    run("LABEL LIBVOLUME ROBOT SEARCH=YES CHECKIN=SCRATCH" + kind.labelling);
    EXPECT_TRUE(server.says(MMS_AUTO_LABEL_COMPLETED));
    addNode("ANN");
    backUp();
    server.halt();
    // The named tape holds the backup and SCRATCH=NO allows no other, so the dump has to fail. The
    // restore below then shows that the backup is still whole.
    EXPECT_NE(start(runDumpDb, {"DUMPDB", "DEVCLASS=TAPES", "VOLUMENAMES=" + kind.volume, "SCRATCH=NO"}), 0) << told;
    // The failed dump may have left the tape in either of the two slots, depending on the kind of
    // library. If slot1 is empty, it must be in slot0.
    const std::string place = library.barcodeIn("slot1").empty() ? "slot0" : "slot1";
    library.carry(kind.volume, place, "drive0"); // as after a crash
    // From here on ANN can come back only from the tape, since the database is empty.
    formatAnew();
    // No device class or volume is named, so the restore has to find both by itself.
    EXPECT_EQ(start(runRestoreDb, {"RESTORE", "DB", "TODATE=TODAY"}), 0) << told;
    EXPECT_EQ(library.barcodeIn(kind.home), kind.volume);
    server.start();
    EXPECT_TRUE(has("ANN"));
}

// VOL001L5 is private and reached by name, the other two are scratch. The first dump to VOL001L5
// succeeds and the same words then fail. Two unnamed dumps use up the scratch tapes, so a third
// finds none, and neither does a backup of the running server until the dumps are deleted from the
// history.
TEST_F(RestoreFromRobot, WritesOverNoDump)
{
    defineRobot();
    run("UPDATE LIBVOLUME ROBOT VOL001L5 STATUS=PRIVATE");
    server.halt();
    const std::vector<std::string> words{"DUMPDB", "DEVCLASS=TAPES", "VOLUMENAMES=VOL001L5", "SCRATCH=NO"};
    EXPECT_EQ(start(runDumpDb, words), 0) << told;
    EXPECT_NE(start(runDumpDb, words), 0) << told;
    EXPECT_TRUE(says("VOL001L5 holds data")) << told;
    for (const char* const scratch : {"VOL002L5", "VOL003L5"}) {
        EXPECT_EQ(start(runDumpDb, {"DUMPDB", "DEVCLASS=TAPES"}), 0) << told;
        EXPECT_TRUE(says(scratch)) << told;
    }
    EXPECT_NE(start(runDumpDb, {"DUMPDB", "DEVCLASS=TAPES"}), 0) << told;
    server.start();
    findNoTape();
    run("DELETE VOLHISTORY TYPE=DBDUMP TODATE=TODAY");
    // Polled because the tape need not be scratch yet when the command returns.
    EXPECT_TRUE(untilTrue([] { return isScratch(); }));
    backUp();
}

// VOL001L5 gets the backup without BOB, VOL002L5 the one with BOB. After restoring the first, the
// database does not know of the second, yet the next backup must leave it readable, which the last
// restore proves by finding BOB.
TEST_F(RestoreFromRobot, WritesOverNoBackupThatIsNewerThanTheRestoredOne)
{
    defineRobot();
    backUp();
    addNode("BOB");
    backUp();
    server.halt();
    const auto restore = [this](const std::string& volume) {
        return start(runRestoreDb, {"RESTORE", "DB", "DEVCLASS=TAPES", "VOLUMENAMES=" + volume, "COMMIT=YES"});
    };
    EXPECT_EQ(restore("VOL001L5"), 0) << told;
    server.start();
    EXPECT_FALSE(has("BOB"));
    (void)mmsUpdateInvEntry("ROBOT", "VOL003L5", [](LibVolume& row) { // as after a kill during XDUMP DB
        static constexpr std::uint32_t dump = 5;
        mmsMakePrivate(row);
        row.lastUse = dump;
    });
    server.halt();
    server.start();
    backUp();
    server.halt();
    EXPECT_EQ(restore("VOL002L5"), 0) << told;
    server.start();
    EXPECT_TRUE(has("BOB"));
}

// The history is as old as the restored database, as after a recovery plan.
TEST_F(RestoreFromRobot, WritesOverNoTapeThatNothingTellsOf)
{
    // Three backups go to VOL001L5, VOL002L5 and VOL003L5, and BOB exists only in the third. Once
    // VOL002L5 is restored, neither the database nor the history mentions VOL003L5, and even
    // AUTOLABEL=OVERWRITE must not let a backup take it.
    std::string history;
    defineRobot(" AUTOLABEL=OVERWRITE");
    backUp();
    clockJump(60);
    backUp();
    // Read before the third backup, so this copy tells of the first two tapes and not of VOL003L5.
    EXPECT_EQ(fileReadAll(inHome("history"), history), 0);
    addNode("BOB");
    backUp();
    server.halt();
    const auto restore = [&](const std::string& volume) {
        // Put back ahead of each restore, because the server has run since the copy was taken and
        // its own history would tell more.
        EXPECT_EQ(fileReplace(inHome("history"), history), 0);
        return start(runRestoreDb, {"RESTORE", "DB", "DEVCLASS=TAPES", "VOLUMENAMES=" + volume, "COMMIT=YES"});
    };
    EXPECT_EQ(restore("VOL002L5"), 0) << told;
    server.start();
    findNoTape();
    EXPECT_TRUE(server.says(MMS_VOLUME_STILL_DEFINED));
    run("DELETE VOLHISTORY TYPE=DBBACKUP TODATE=TODAY");
    EXPECT_TRUE(untilTrue([] { return isScratch(); }));
    backUp(); // on VOL001L5, which is free
    clockJump(60);
    server.halt();
    // Finding BOB afterwards shows that VOL003L5 was not touched while the older database was in
    // use.
    EXPECT_EQ(restore("VOL003L5"), 0) << told;
    server.start();
    EXPECT_TRUE(has("BOB"));
    for (const char* const tape : {"VOL002L5", "VOL003L5"}) { // to this database they are not newer
        run("DELETE VOLHISTORY TYPE=DBBACKUP TODATE=TODAY");
        EXPECT_TRUE(untilTrue([tape] { return isScratch(tape); }));
        backUp();
        clockJump(60);
    }
}

// The restored database still knows VOL001L5 as the tape of an old backup, and an earlier use of VOL003L5 by its pool.
TEST_F(RestoreFromRobot, KeepsATapeThatWasUsedAgain)
{
    // VOL001L5 gets a first backup, is freed and gets a third one. VOL003L5 leaves the pool and
    // joins it again after the second backup. The database restored from VOL002L5 knows just the
    // earlier use of both, so deleting those uses must not free the tapes.
    defineRobot();
    // With no scratch volumes allowed, the pool holds just the tape defined next, and the backups
    // have the other two to themselves.
    run("DEFINE STGPOOL POOL TAPES MAXSCRATCH=0");
    run("DEFINE VOLUME POOL VOL003L5");
    const std::string deletion = "DELETE VOLHISTORY TYPE=DBBACKUP TODATE=TODAY";
    backUp();
    clockJump(60);
    backUp();
    run("DELETE VOLUME VOL003L5");
    clockJump(60);
    run("DEFINE VOLUME POOL VOL003L5");
    run("DELETE VOLHISTORY TYPE=STGDELETE TODATE=TODAY");
    run(deletion);
    EXPECT_TRUE(untilTrue([] { return isScratch(); }));
    addNode("BOB");
    backUp();
    server.halt();
    const std::vector<std::string> words{"RESTORE", "DB", "DEVCLASS=TAPES", "VOLUMENAMES=VOL002L5", "COMMIT=YES"};
    EXPECT_EQ(start(runRestoreDb, words), 0) << told;
    server.start();
    EXPECT_FALSE(has("BOB"));
    run(deletion);
    run("DELETE VOLUME VOL003L5");
    for (const char* const tape : {"VOL001L5", "VOL003L5"}) EXPECT_TRUE(mmsIsVolumeUsed(tape)) << tape;
}

// To the restored database VOL001L5 is the tape of an old backup. It was given up and written again since then.
TEST_F(RestoreFromRobot, WritesOverNoSharedTapeThatWasGivenUp)
{
    // With two tapes private, both backups to TAPES land on VOL001L5. The one to FILES lies
    // between them and is the newest in the saved history, so it is the one restored. That
    // database takes VOL001L5 for an old backup and makes it scratch, but its content is newer and
    // must be kept.
    std::string history;
    const std::string deletion = "DELETE VOLHISTORY TYPE=DBBACKUP TODATE=TODAY";
    defineRobot(" SHARED=YES");
    for (const char* const tape : {"VOL003L5", "VOL002L5"})
        run(std::string("UPDATE LIBVOLUME ROBOT ") + tape + " STATUS=PRIVATE");
    backUp();
    clockJump(60);
    backUp("FILES");
    EXPECT_EQ(fileReadAll(inHome("history"), history), 0);
    run(deletion);
    EXPECT_TRUE(untilTrue([] { return isScratch(); }));
    backUp();
    server.halt();
    EXPECT_EQ(fileReplace(inHome("history"), history), 0);
    EXPECT_EQ(start(runRestoreDb, {"RESTORE", "DB", "TODATE=TODAY"}), 0) << told;
    server.start();
    run(deletion);
    for (const char* const labelling : {"NO", "OVERWRITE"}) {
        SCOPED_TRACE(labelling);
        EXPECT_TRUE(untilTrue([] { return isScratch(); }));
        run(std::string("UPDATE LIBRARY ROBOT AUTOLABEL=") + labelling);
        findNoTape();
        // Makes the tape scratch again after the refused backup, since the next round begins by
        // waiting for that.
        run("UPDATE LIBVOLUME ROBOT VOL001L5 STATUS=SCRATCH");
    }
    // While a library client can have it, newer data are not given up.
    run("DEFINE SERVER BRANCH SERVERPASSWORD=SECRET HLADDRESS=127.0.0.1 LLADDRESS=1");
    run("DEFINE PATH BRANCH D1 SRCTYPE=SERVER DESTTYPE=DRIVE LIBRARY=ROBOT DEVICE=" + robot->drive(0));
    run("UPDATE LIBRARY ROBOT AUTOLABEL=NO");
    // The content is changed outside the server: the tape goes into the drive, is written as by
    // another owner, and returns to its slot.
    robot->carry("VOL001L5", "slot0", "drive0");
    robot->writeAsOther("drive0", "VOL001L5");
    robot->carry("VOL001L5", "drive0", "slot0");
    AdmCmdDesc giveUp;
    giveUp.administrator = serverConsole;
    giveUp.text = "DELETE VOLHISTORY TYPE=DBDUMP TODATE=TODAY";
    // Sent through admCommand to get at the return code, because the command itself has to fail
    // here.
    EXPECT_EQ(admCommand(giveUp), RC_ERROR);
    findNoTape();
    server.forget();
    // Naming the tape outright must not get round the refusal either.
    run("BACKUP DB TYPE=FULL DEVCLASS=TAPES SCRATCH=NO VOLUMENAMES=VOL001L5");
    EXPECT_TRUE(server.says(SCRATCH_REJECT_LIBRARY) && endsProcess());
}

// Since the backup, the library client has given the tape back, and another one has stored on it.
TEST_F(RestoreFromRobot, WritesOverNoTapeThatALibraryClientGaveBack)
{
    // All three tapes are checked out but stay in their slots, and just VOL001L5 comes back, owned
    // by BRANCH. So it is the one tape a backup could take once BRANCH releases it.
    defineRobot(" SHARED=YES");
    run("DEFINE SERVER BRANCH SERVERPASSWORD=SECRET HLADDRESS=127.0.0.1 LLADDRESS=1");
    for (const char* const tape : {"VOL003L5", "VOL001L5", "VOL002L5"}) {
        server.forget();
        run(std::string("CHECKOUT LIBVOLUME ROBOT ") + tape + " REMOVE=NO CHECKLABEL=NO");
        EXPECT_TRUE(server.says(MMS_CHECKOUT_COMPLETED));
    }
    run("CHECKIN LIBVOLUME ROBOT SEARCH=YES VOLLIST=VOL001L5 CHECKLABEL=BARCODE STATUS=PRIVATE OWNER=BRANCH");
    EXPECT_TRUE(server.says(MMS_AUTO_CHECKIN_COMPLETED));
    backUp("FILES");
    server.halt();
    robot->carry("VOL001L5", "slot0", "drive0");
    robot->writeAsOther("drive0", "VOL001L5");
    robot->carry("VOL001L5", "drive0", "slot0");
    EXPECT_EQ(start(runRestoreDb, {"RESTORE", "DB", "TODATE=TODAY"}), 0) << told;
    server.start();
    EXPECT_EQ(mmsReleaseSharedLibVol("ROBOT", "VOL001L5", "BRANCH"), mmsOk);
    EXPECT_TRUE(untilTrue([] { return isScratch(); }));
    findNoTape();
    run("DELETE VOLHISTORY TYPE=DBDUMP TODATE=TODAY"); // nothing newer than the backup is wanted any more
    // After the newer data have been given up, the same tape is acceptable, and the backup that
    // failed above goes through.
    run("UPDATE LIBVOLUME ROBOT VOL001L5 STATUS=SCRATCH");
    backUp("TAPES");
}

// Two tapes change owners after the backup, so the restored database names the old ones. It must
// still refuse a release by the old owner and grant the tape to the new one. VOL003L5 stays with
// MBRANCH throughout as a control.
TEST_F(RestoreFromRobot, LeavesTapesToTheirNewestOwners)
{
    static constexpr const char *library = "ROBOT", *sameTape = "VOL003L5";
    // The two exchanges run in opposite directions, so a result that merely followed the order of
    // the server names would fail for one of the tapes.
    const struct {
        std::string tape, before, now;
    } exchanged[] = {{"VOL001L5", "ZBRANCH", "ABRANCH"}, {"VOL002L5", "ABRANCH", "ZBRANCH"}};
    defineRobot(" SHARED=YES");
    for (const std::string name : {"ZBRANCH", "ABRANCH", "MBRANCH"})
        run("DEFINE SERVER " + name + " SERVERPASSWORD=SECRET HLADDRESS=127.0.0.1 LLADDRESS=1");
    EXPECT_EQ(mmsAcquireSharedLibVol(library, sameTape, "MBRANCH"), mmsOk);
    for (const auto& [tape, before, now] : exchanged) EXPECT_EQ(mmsAcquireSharedLibVol(library, tape, before), mmsOk);
    backUp("FILES");
    clockJump(60);
    for (const auto& one : exchanged) {
        EXPECT_EQ(mmsReleaseSharedLibVol(library, one.tape, one.before), mmsOk);
        // Repeated until it succeeds, since a released tape may not be available to the next owner
        // at once.
        EXPECT_TRUE(untilTrue([&one] { return mmsAcquireSharedLibVol(library, one.tape, one.now) == mmsOk; }))
            << one.tape;
    }
    // The second round restores the same old backup over a state that was already corrected, and
    // must come to the same owners.
    for (const char* const time : {"first", "second"}) {
        SCOPED_TRACE(time);
        server.forget();
        server.halt();
        EXPECT_EQ(start(runRestoreDb, {"RESTORE", "DB", "TODATE=TODAY"}), 0) << told;
        server.start();
        run("AUDIT LIBRARY ROBOT CHECKLABEL=BARCODE");
        EXPECT_TRUE(server.says(MMS_AUDIT_COMPLETED));
        EXPECT_EQ(mmsCheckSharedLibVolOwner(library, sameTape, "ABRANCH"), mmsOwnerRefused);
        for (const auto& [tape, before, now] : exchanged) {
            EXPECT_EQ(mmsReleaseSharedLibVol(library, tape, before), mmsOwnerRefused) << tape;
            EXPECT_EQ(mmsAcquireSharedLibVol(library, tape, now), mmsOk) << tape;
        }
    }
    for (const auto& [tape, before, now] : exchanged) {
        EXPECT_EQ(mmsReleaseSharedLibVol(library, tape, now), mmsOk) << tape;
        EXPECT_FALSE(mmsIsVolumeUsed(tape)) << tape;
    }
}

TEST_F(RestoreFromRobot, FindsItsTapeAndPutsItBack)
{
    restoreFrom({"SCSI SHARED=YES", "changer", "LTO5", "VOL001L5", "LTO", " LABELSOURCE=BARCODE", "slot1"});
}

TEST_F(RestoreFromRobot, AsksTheManagerOfTheLibrary)
{
    restoreFrom({"L8TX", "manager", "K7X6", "VOL001", "K7X6", "", "slot0"});
}

TEST_F(RestoreFromRobot, AsksTheSystemOfAnAcslsLibrary)
{
    restoreFrom({"ACSLS ACSID=0", "", "LTO5", "VOL001", "LTO", "", "slot0", " ACSDRVID=0,0,10,0"});
}

// Each round spoils one of two drives and still expects the dump to succeed, which it can only do
// by writing in the other.
TEST_F(RestoreFromRobot, WritesInTheDriveThatWorks)
{
    const TestLibrary library{{.slots = 4, .ports = 0, .drives = {"LTO5", "LTO5"}}};
    run("DEFINE LIBRARY ROBOT LIBTYPE=SCSI");
    run("DEFINE PATH SERVER1 ROBOT SRCTYPE=SERVER DESTTYPE=LIBRARY DEVICE=" + library.changer());
    for (const int number : {0, 1}) {
        const std::string drive = "D" + std::to_string(number);
        library.add("slot" + std::to_string(number), "VOL00" + std::to_string(number) + "L5");
        run("DEFINE DRIVE ROBOT " + drive);
        run("DEFINE PATH SERVER1 " + drive +
            " SRCTYPE=SERVER DESTTYPE=DRIVE LIBRARY=ROBOT DEVICE=" + library.drive(number));
    }
    run("DEFINE DEVCLASS TAPES LIBRARY=ROBOT DEVTYPE=LTO MOUNTWAIT=1");
    run("LABEL LIBVOLUME ROBOT SEARCH=YES LABELSOURCE=BARCODE CHECKIN=SCRATCH");
    EXPECT_TRUE(server.says(MMS_AUTO_LABEL_COMPLETED));
    server.halt();
    // Counts the rounds that report KVQ8789I. Which drive a dump tries first is left open: if both
    // begin in drive0, just the first round reports it and the count is 1, which is enough.
    int changes = 0;
    for (const char* const drive : {"drive0", "drive1"}) {
        for (int i = 0; i < 20; i++) library.spoil(std::string(drive) + " 0A 3/0C/00");
        EXPECT_EQ(start(runDumpDb, {"DUMPDB", "DEVCLASS=TAPES"}), 0) << told;
        changes += says("KVQ8789I");
        (void)fileRemove(library.folder / "faults");
    }
    EXPECT_GT(changes, 0) << "neither drive was to write";
}

TEST_F(RestoreFromRobot, AcceptsADriveThatWasReplaced)
{
    defineRobot();
    addNode("ANN");
    backUp();
    server.halt();
    // The temporary stream closes at the end of the statement, so the option is in the file before
    // the dump reads it.
    std::ofstream(inHome("zoruzev.opt"), std::ios::app) << "SANDISCOVERY ON\n";
    robot->putDrives("7");
    EXPECT_EQ(start(runDumpDb, {"DUMPDB", "DEVCLASS=TAPES"}), 0) << told;
    formatAnew();
    EXPECT_EQ(start(runRestoreDb, {"RESTORE", "DB", "TODATE=TODAY"}), 0) << told;
    server.start();
    EXPECT_TRUE(has("ANN"));
}

// The drive is reserved for a single attempt. The restore has to warn and try again, and the
// warning proves that the fault was met at all.
TEST_F(RestoreFromRobot, TakesTheDriveThatAnotherServerFrees)
{
    defineRobot();
    addNode("ANN");
    backUp();
    server.halt();
    robot->spoil("drive0 16 reserved"); // once
    formatAnew();
    EXPECT_EQ(start(runRestoreDb, {"RESTORE", "DB", "TODATE=TODAY"}), 0) << told;
    EXPECT_TRUE(says("KVQ8775W")) << told;
    server.start();
    EXPECT_TRUE(has("ANN"));
}

// The cartridges are moved by hand between writing and reading.
TEST_F(RestoreFromRobot, ReadsWhatEachKindOfClassHolds)
{
    const TestLibrary tapes{{.slots = 4, .ports = 0}}, disks{{.slots = 4, .ports = 0, .drives = {"UDO1"}}};
    const std::string drive = server.folder / "drive";
    // Replacing the label file stands for changing the cartridge in the drive, which is a plain
    // folder here.
    const auto putIn = [&drive](const char* cartridge) { EXPECT_EQ(fileReplace(drive + "/korb.label", cartridge), 0); };
    // An empty type means a class that needs no library, and a null library one whose cartridges
    // are changed by hand.
    const struct {
        std::string name, type, first, second;
        const TestLibrary* library;
    } classes[] = {{"FILES", "", "one", "two", nullptr},
                   {"CARTS", "REMOVABLEFILE", "CART1", "CART2", nullptr},
                   {"TAPES", "LTO", "VOL001L5", "VOL002L5", &tapes},
                   {"DISKS", "OPTICAL", "DISK1", "DISK2", &disks}};
    EXPECT_EQ(folderMake(drive), 0);
    addNode("ANN");
    for (const auto& [name, type, first, second, library] : classes) {
        const std::string robot = "OF" + name, path = " SRCTYPE=SERVER DESTTYPE=";
        if (!type.empty()) {
            run("DEFINE LIBRARY " + robot + " LIBTYPE=" + (library ? "SCSI" : "MANUAL"));
            if (library) run("DEFINE PATH SERVER1 " + robot + path + "LIBRARY DEVICE=" + library->changer());
            run("DEFINE DRIVE " + robot + " D1");
            run("DEFINE PATH SERVER1 D1" + path + "DRIVE LIBRARY=" + robot +
                " DEVICE=" + (library ? library->drive(0) : drive));
            run("DEFINE DEVCLASS " + name + " MOUNTWAIT=1 LIBRARY=" + robot + " DEVTYPE=" + type);
        }
        if (library) {
            library->add("slot0", first);
            library->add("slot1", second);
            run("LABEL LIBVOLUME " + robot + " SEARCH=YES LABELSOURCE=BARCODE CHECKIN=SCRATCH");
            EXPECT_TRUE(server.says(MMS_AUTO_LABEL_COMPLETED));
        }
        // Tapes and disks in a library are taken from scratch, so no volume is named. The other
        // classes have to be told which one to write.
        const auto named = [library = library](const std::string& volume) {
            return library ? "" : "VOLUMENAMES=" + volume;
        };
        putIn("CART1");
        backUp(name + " " + named(first));
        server.halt();
        // The cartridge is no longer in the slot where it was written, so the restore has to look
        // for it.
        if (library) library->carry(first, "slot0", "slot3");
        const std::string ofClass = "DEVCLASS=" + name;
        EXPECT_EQ(start(runDisplay, {"DISPLAY", "DBBACKUPVOLUMES", ofClass, "VOLUMENAMES=" + first}), 0) << told;
        formatAnew();
        EXPECT_EQ(start(runRestoreDb, {"RESTORE", "DB", "TODATE=TODAY"}), 0) << told;
        putIn("CART2");
        EXPECT_EQ(start(runDumpDb, {"DUMPDB", ofClass, named(second)}), 0) << told;
        if (library) library->carry(second, "slot1", "slot2");
        formatAnew();
        // ANN has now passed from the backup into the restored database, from there into the dump
        // and back. The next class starts from this loaded database.
        EXPECT_EQ(start(runLoadDb, {"LOADDB", ofClass, "VOLUMENAMES=" + second}), 0) << told;
        server.start();
        EXPECT_TRUE(has("ANN")) << name;
        server.forget();
    }
}
