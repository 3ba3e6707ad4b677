// Libraries of the type ACSLS, with the client module that the tests build (tests/modules/acs.cpp).
#include <filesystem>
#include <fstream>

#include "kernel/options.h"
#include "messages/device.h"
#include "messages/drm.h"
#include "platform/pointcontrol.h"
#include "support/storagetest.h"
#include "support/virtuallibrary.h"

namespace
{
struct Silo { // made before the server, which needs the module
    const TestLibrary library{{.slots = 6, .ports = 2, .drives = {"LTO5", "LTO5"}}};
    const AcsFolder acsFolder{library};
};
// Silo stands first among the bases because bases are constructed in that order: the library and
// the client module's folder exist before StorageTest starts the server.
struct Acsls : Silo, StorageTest {
    explicit Acsls(const std::string& options = {}) : StorageTest(options)
    {
        // The last digit chooses the slot: VOL001 lies in slot1, VOL003 in slot3. Slots 0, 4 and 5
        // stay empty.
        for (const std::string volume : {"VOL001", "VOL002", "VOL003"}) library.add("slot" + volume.substr(5), volume);
        run("DEFINE VOLUME BACKUPPOOL disk FORMATSIZE=5 WAIT=YES");
        run("DEFINE LIBRARY SILO LIBTYPE=ACSLS ACSID=0");
        defineDrive("SILO", "D0", library.drive(0), "ACSDRVID=0,0,10,0");
        defineDrive("SILO", "D1", library.drive(1), "ACSDRVID=0,0,10,1");
        run("DEFINE DEVCLASS TAPES DEVTYPE=LTO LIBRARY=SILO MOUNTWAIT=1");
        run("DEFINE STGPOOL COPIES TAPES POOLTYPE=COPY MAXSCRATCH=5");
        // Drops the messages of the setup, so that tests see only those they cause.
        server.forget();
    }

    // Waits first for the processes and then for the mounts, since a volume may stay mounted after
    // its process has ended. RC_NOTFOUND means that no mount is left.
    void awaitRest()
    {
        EXPECT_TRUE(endsProcess());
        EXPECT_TRUE(untilTrue([this] { return joe->run("QUERY MOUNT").rc == RC_NOTFOUND; }));
    }
    void copyFile()
    {
        storeFile();
        copyAll();
    }
    // Moves a volume by hand, without the server knowing. Slots and ports are searched but drives
    // are not, so a volume that is still mounted counts as a failure. An empty `to` takes it out
    // of the library.
    void carry(const std::string& volume, const std::string& to) const
    {
        for (const std::string place : {"slot0", "slot1", "slot2", "slot3", "slot4", "slot5", "port0", "port1"})
            if (library.barcodeIn(place) == volume) return library.carry(volume, place, to);
        ADD_FAILURE() << volume;
    }
    // Puts five entries into the `faults` file, of which an eject request uses up one. If three
    // lines are left, two requests came. More than five cannot be told apart from five. The file
    // is removed at the end, so that leftover entries do not affect later requests.
    std::size_t ejectsOf(const std::function<void()>& work) const // eject requests that reach the library during `work`
    {
        static constexpr std::size_t most = 5;
        for (std::size_t i = 0; i < most; i++) library.spoil("acs eject counted");
        work();
        std::ifstream file(library.folder / "faults");
        std::size_t left = 0;
        for (std::string line; std::getline(file, line);) left++;
        std::filesystem::remove(library.folder / "faults");
        return most - left;
    }
    // Joins the barcodes without a separator, in the order of the places. An empty place adds
    // nothing, so "" means that all places of the kind are empty.
    std::string inside(const std::string& kind) const // the barcodes in all places of this kind
    {
        std::string all;
        for (const char number : std::string("012345"))
            if (std::filesystem::exists(library.folder / kind + number)) all += library.barcodeIn(kind + number);
        return all;
    }
};
struct LockingAcsls : Acsls {
    LockingAcsls() : Acsls("ACSLOCKDRIVE YES\nACSACCESSID korb\nACSQUICKINIT NO\n") {}
};
} // namespace

TEST_F(Acsls, LabelUseAndGiveOutTheirVolumes)
{
    runUntil("LABEL LIBVOLUME SILO SEARCH=YES CHECKIN=SCRATCH VOLLIST=VOL001,VOL002", MMS_AUTO_LABEL_COMPLETED);
    EXPECT_EQ(volumes(), (Rows{{"VOL001", "Scratch", ""}, {"VOL002", "Scratch", ""}}));
    copyFile();
    EXPECT_EQ(volumes(), (Rows{{"VOL001", "Private", "Data"}, {"VOL002", "Scratch", ""}}));
    EXPECT_EQ(inside("drive"), "VOL001");
    EXPECT_EQ(run("QUERY CONTENT VOL001").rows.size(), 1u);
    run("DISMOUNT VOLUME VOL001");
    EXPECT_EQ(inside("drive"), "");
    // VOL001 was dismounted but is not full, so the second copy must mount it again instead of
    // taking VOL002. That is why it then holds two files.
    copyFile();
    EXPECT_EQ(run("QUERY CONTENT VOL001").rows.size(), 2u);
    EXPECT_EQ(server.troubles(), "");

    runUntil("CHECKOUT LIBVOLUME SILO VOL001", MMS_CHECKOUT_COMPLETED); // the volume is still in its drive
    EXPECT_EQ(inside("port"), "VOL001");
    EXPECT_EQ(volumes(), (Rows{{"VOL002", "Scratch", ""}}));
    server.forget();
    // Without SEARCH=YES the server asks an operator to insert the volume and waits for the reply.
    // The message must be there before the request can be answered.
    run("CHECKIN LIBVOLUME SILO VOL001 STATUS=PRIVATE");
    EXPECT_TRUE(server.says(OPER_INSERT_VOLUME_INTO_LIB));
    run("REPLY 1"); // the volume is still in the port
    EXPECT_TRUE(server.says(MMS_MANUAL_CHECKIN_COMPLETED));
    EXPECT_EQ(inside("port"), "");
    runUntil("AUDIT VOLUME VOL001", MOUNT_COMPLETE_DRIVE);
    run("DELETE VOLUME VOL001 DISCARDDATA=YES WAIT=YES");
    // The volume returns to scratch some time after the command has ended, so the state is
    // awaited.
    EXPECT_TRUE(untilTrue([&] { return volumes()[0][1] == "Scratch"; }));
}

TEST_F(Acsls, GiveOutSeveralVolumesAtOnceAndAreAudited)
{
    runUntil("LABEL LIBVOLUME SILO SEARCH=YES CHECKIN=SCRATCH", MMS_AUTO_LABEL_COMPLETED);
    // Keeps the pool to a single volume, so that VOL002 and VOL003 remain scratch volumes.
    run("UPDATE STGPOOL COPIES MAXSCRATCH=1");
    copyFile(); // to VOL001, which stays in the drive
    // Two of the three volumes fit into the port. VOL003 finds no room, stays checked in, and
    // makes the process end with the message of failure.
    EXPECT_EQ(ejectsOf([this] {
                  runUntil("CHECKOUT LIBVOLUME SILO VOLLIST=VOL001,VOL002,VOL003 CAP=0,0,0", MMS_CHECKOUT_FAILED);
              }),
              2u);
    EXPECT_EQ(inside("port").size(), 12u); // the port has room for two volumes
    EXPECT_EQ(volumes(), (Rows{{"VOL003", "Scratch", ""}}));

    // VOL001 goes back into a slot, where a search finds it. VOL002 stays in the port and is
    // therefore missing from the later lists.
    carry("VOL001", "slot5");
    runUntil("CHECKIN LIBVOLUME SILO SEARCH=YES STATUS=SCRATCH CHECKLABEL=NO", MMS_AUTO_CHECKIN_COMPLETED);
    EXPECT_TRUE(server.says(MMS_ILLEGAL_VOLSTAT)); // a volume with data cannot be a scratch volume
    runUntil("CHECKIN LIBVOLUME SILO SEARCH=YES STATUS=PRIVATE", MMS_AUTO_CHECKIN_COMPLETED);
    EXPECT_EQ(volumes(), (Rows{{"VOL001", "Private", ""}, {"VOL003", "Scratch", ""}}));

    // Taken out behind the server's back. The audit has to notice this and drop the volume from
    // the inventory.
    carry("VOL003", "");
    runUntil("AUDIT LIBRARY SILO", MMS_AUDIT_COMPLETED);
    EXPECT_TRUE(server.says(MMS_AUDIT_MISSING_VOL));
    EXPECT_EQ(volumes(), (Rows{{"VOL001", "Private", ""}}));

    run("UPDATE VOLUME VOL001 ACCESS=READWRITE");
    run("MOVE DRMEDIA VOL001 WHERESTATE=MOUNTABLE TOSTATE=VAULT WAIT=YES");
    EXPECT_EQ(run("SELECT VOLUME_NAME, STATE FROM DRMEDIA").rows, (Rows{{"VOL001", "VAULT"}}));
    EXPECT_EQ(volumes(), Rows());
}

TEST_F(Acsls, TellWhichNamedVolumesDoNotComeIn)
{
    library.add("drive1", "OTHER1"); // another system uses it
    runUntil("LABEL LIBVOLUME SILO SEARCH=YES CHECKIN=SCRATCH VOLLIST=VOL009,VOL002,VOL001", MMS_AUTO_LABEL_COMPLETED);
    EXPECT_EQ(server.count(MMS_LIBVOL_NOT_PRESENT), 1u);
    EXPECT_EQ(server.count(ACS_VOLUME_SKIPPED), 0u);
    // VOL008 and VOL007 are nowhere in the library. OTHER1 is there but sits in a drive, which is
    // reported with a different message. VOL001 was checked in before and keeps its status Scratch
    // although PRIVATE is asked for; only VOL003 comes in anew.
    runUntil(
        "CHECKIN LIBVOLUME SILO SEARCH=YES STATUS=PRIVATE CHECKLABEL=NO VOLLIST=VOL008,OTHER1,VOL001,VOL003,VOL007",
        MMS_AUTO_CHECKIN_COMPLETED);
    EXPECT_EQ(server.count(MMS_LIBVOL_NOT_PRESENT), 2u);
    EXPECT_EQ(server.count(ACS_VOLUME_SKIPPED), 1u);
    EXPECT_EQ(volumes(), (Rows{{"VOL001", "Scratch", ""}, {"VOL002", "Scratch", ""}, {"VOL003", "Private", ""}}));
}

TEST_F(Acsls, TakeAnotherScratchVolumeWhenOneIsGone)
{
    runUntil("LABEL LIBVOLUME SILO SEARCH=YES CHECKIN=SCRATCH VOLLIST=VOL001,VOL002", MMS_AUTO_LABEL_COMPLETED);
    // The server still believes that VOL001 is there and tries it first. It must then mark the
    // volume private, so that it is not chosen again, and go on with VOL002.
    carry("VOL001", "");
    copyFile();
    EXPECT_TRUE(server.says(MMS_LIBVOL_MISSING));
    EXPECT_EQ(volumes(), (Rows{{"VOL001", "Private", ""}, {"VOL002", "Private", "Data"}}));
}

// A thread that waits for its answer also receives the answers of other threads.
TEST_F(Acsls, AnswerEveryRequestWhateverBecomesOfOthers)
{
    runUntil("LABEL LIBVOLUME SILO SEARCH=YES CHECKIN=SCRATCH VOLLIST=VOL001,VOL002", MMS_AUTO_LABEL_COMPLETED);
    // Volumes leave their drives directly after use, so the audits below have to mount them again.
    run("UPDATE DEVCLASS TAPES MOUNTRETENTION=0");
    // A second copy pool takes a scratch volume of its own. This puts data on both volumes, and
    // both can be audited.
    run("DEFINE STGPOOL OTHERS TAPES POOLTYPE=COPY MAXSCRATCH=5");
    copyFile();
    run("BACKUP STGPOOL BACKUPPOOL OTHERS WAIT=YES");
    EXPECT_TRUE(untilTrue([&] { return inside("drive").empty(); }));
    server.forget();
    // One late answer for each of the two audits. They run without WAIT=YES and so overlap, and a
    // thread may receive the answer meant for the other.
    library.spoil("acs mount late");
    library.spoil("acs mount late");
    run("AUDIT VOLUME VOL001");
    run("AUDIT VOLUME VOL002");
    awaitRest();
    for (const std::string volume : {"VOL001", "VOL002"}) // each one was also mounted for writing
        EXPECT_TRUE(untilTrue([&] { return run("QUERY ACTLOG SEARCH=" + volume + " MSGNO=8337").rows.size() == 2; }));
    EXPECT_EQ(server.troubles(), "");

    // A global option, set back to 1 below; otherwise later requests would also expire at once.
    // The second SHOW proves that a lost answer does not disturb the next request.
    platformOptions.acsTimeoutFactor = 0; // no wait for lost answers
    library.spoil("acs volume lost");
    EXPECT_NE(run("SHOW ACSVOLUME SILO VOL001").text.find("failed"), std::string::npos);
    EXPECT_TRUE(server.says(ACS_REQUEST_EXPIRED));
    platformOptions.acsTimeoutFactor = 1;
    EXPECT_NE(run("SHOW ACSVOLUME SILO VOL001").text.find("HOME"), std::string::npos);

    // One request carries both volumes out, as the states below show.
    EXPECT_EQ(ejectsOf([this] {
                  runUntil("MOVE MEDIA * STGPOOL=* WHERESTATUS=FILLING CHECKLABEL=NO", DRM_ORM_VOLUMES_PROCESSED);
              }),
              1u);
    EXPECT_EQ(run("SELECT VOLUME_NAME, STATE FROM MEDIA ORDER BY VOLUME_NAME").rows,
              (Rows{{"VOL001", "MOUNTABLENOTINLIB"}, {"VOL002", "MOUNTABLENOTINLIB"}}));
}

TEST_F(Acsls, AreRefusedWhenTheyCannotBe)
{
    const auto rc = [this](const std::string& command) { return joe->run(command).rc; };
    EXPECT_EQ(rc("DEFINE LIBRARY OTHER LIBTYPE=ACSLS"), RC_SYNTAX);
    // The command is well formed, but the library has no ACS 1. Hence the return code differs from
    // that of the missing ACSID above.
    EXPECT_EQ(rc("DEFINE LIBRARY OTHER LIBTYPE=ACSLS ACSID=1"), RC_NOTAVAILABLE);
    EXPECT_EQ(rc("DEFINE DRIVE SILO D2"), RC_SYNTAX);
    EXPECT_EQ(rc("DEFINE DRIVE SILO D2 ACSDRVID=1,0,10,0"), RC_SYNTAX); // another ACS
    EXPECT_EQ(rc("DEFINE DRIVE SILO D2 ACSDRVID=0,0,10,0"), RC_SYNTAX); // the address of D0
    EXPECT_EQ(rc("DEFINE DRIVE SILO D2 ACSDRVID=0,0,10,5"), RC_SYNTAX); // no such drive
    EXPECT_EQ(rc("DEFINE DRIVE SILO D2 ACSDRVID=0,0,10,1 ELEMENT=5"), RC_SYNTAX);
    // A drive may keep its own address; the check for duplicates must leave out the drive that is
    // being updated.
    EXPECT_EQ(rc("UPDATE DRIVE SILO D0 ACSDRVID=0,0,10,0"), RC_OK);
}

TEST_F(LockingAcsls, ShareThemWithOthers)
{
    // Returns the `locks` file of the library. A line names the drive or volume, the number of the
    // lock and its owner.
    const auto locks = [this] {
        std::ifstream file(library.folder / "locks");
        std::string all;
        for (std::string line; std::getline(file, line);) all += line + "\n";
        return all;
    };
    EXPECT_TRUE(untilTrue([&] { return locks() == "drive0 100 korb\ndrive1 101 korb\n"; })) << locks();
    // A lock of another owner on VOL003. The server must refuse to check the volume in.
    std::ofstream(library.folder / "locks", std::ios::app) << "VOL003 7 others\n";
    server.forget();
    run("CHECKIN LIBVOLUME SILO VOL003 STATUS=PRIVATE CHECKLABEL=NO");
    EXPECT_TRUE(server.says(ACS_VOLUME_LOCKED));
    runUntil("LABEL LIBVOLUME SILO SEARCH=YES CHECKIN=SCRATCH VOLLIST=VOL001,VOL002", MMS_AUTO_LABEL_COMPLETED);
    copyFile();
    EXPECT_TRUE(run("SHOW ACSVOLUME SILO VOL001").text.find("in DRIVE") != std::string::npos);

    // At a start the server dismounts only its own volumes.
    halt();
    // Possible only because the halt has dismounted VOL001: carry() does not look in drives. Both
    // drives are now occupied, one by a volume of the server and one by a foreign volume.
    carry("VOL001", "drive1");
    carry("VOL003", "drive0");
    for (unsigned pass = 1; pass <= 50; pass++) pointFail("mms.watch.rest", 1, pass); // drive 0 is looked at often
    start();
    EXPECT_TRUE(server.says(ACS_LIB_INIT_DONE));
    EXPECT_EQ(inside("drive"), "VOL003");
    server.forget();
    // Drive 0 is still taken by the foreign volume, so the copy has to use drive 1 and must leave
    // VOL003 where it is.
    copyFile();
    EXPECT_EQ(run("QUERY CONTENT VOL001").rows.size(), 2u);
    EXPECT_EQ(library.barcodeIn("drive0"), "VOL003");
    // Nine passes give the watch enough looks at drive 0. It must not report the drive as
    // accessible while the foreign volume is in it.
    EXPECT_TRUE(pointAwait("mms.watch.rest", 9));
    EXPECT_EQ(server.count(MMS_DRIVE_ACCESSIBLE), 0u);
    pointsForget();

    // A drive that goes offline must give up its lock, so that others can use it.
    run("UPDATE DRIVE SILO D1 ONLINE=NO");
    EXPECT_TRUE(untilTrue([&] { return locks().find("drive1") == std::string::npos; })) << locks();
}
