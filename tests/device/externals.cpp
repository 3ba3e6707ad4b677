// Libraries of the type EXTERNAL: an external program manages drives and volumes.
#include <filesystem>
#include <fstream>
#include <thread>

#include <sys/stat.h>

#include "accounts/settings.h"
#include "device/pvrmanager.h"
#include "kernel/pkthread.h"
#include "messages/device.h"
#include "process/process.h"
#include "support/storagetest.h"
#include "support/virtuallibrary.h"

using Lines = std::vector<std::string>;

namespace
{
// Connects the server to a manager program that works on the virtual library. Test and manager
// talk through files in the library's folder: "requests" lists what the server asked for,
// "scratch" holds the volumes on offer, and a file "fail." with a request's name gives the result
// for that request. One stored file waits uncopied, so the first copyAll needs a volume.
struct Externals : StorageTest {
    const TestLibrary library{{.slots = 4, .ports = 0, .drives = {"LTO5", "LTO5"}}};

    Externals()
    {
        run("DEFINE VOLUME BACKUPPOOL disk FORMATSIZE=5 WAIT=YES");
        run("DEFINE LIBRARY EXT LIBTYPE=EXTERNAL OBEYMOUNTRETENTION=YES");
        run("DEFINE PATH SERVER1 EXT SRCTYPE=SERVER DESTTYPE=LIBRARY EXTERNALMANAGER=" + library.manager());
        run("DEFINE DEVCLASS TAPES DEVTYPE=LTO FORMAT=ULTRIUM4 LIBRARY=EXT MOUNTWAIT=1");
        run("DEFINE STGPOOL COPIES TAPES POOLTYPE=COPY MAXSCRATCH=5");
        storeFile();
        server.forget();
    }

    // Puts a tape into the library and also offers it as scratch. The name is appended, so tapes
    // are offered in the order of the calls.
    void addScratch(const std::string& slot, const std::string& volume, int megabytes = 20) const
    {
        library.add(slot, volume, "megabytes " + std::to_string(megabytes));
        std::ofstream(library.folder / "scratch", std::ios::app) << volume << "\n";
    }
    // For example, answer("MOUNT", "DRIVE_ERROR") writes DRIVE_ERROR into fail.MOUNT; an earlier
    // result is overwritten.
    void answer(const std::string& request, const std::string& result) const
    {
        std::ofstream(library.folder / "fail." + request) << result;
    }
    // Since the file is removed, the next call returns just what was written in between. Some
    // tests call it for this effect alone. A missing file gives no lines.
    Lines read(const std::string& name) const // removes the file
    {
        Lines lines;
        std::ifstream file(library.folder / name);
        for (std::string line; std::getline(file, line);) lines.push_back(line);
        std::filesystem::remove(library.folder / name);
        return lines;
    }
};
} // namespace

TEST_F(Externals, BringVolumesAndTakeThemBack)
{
    addScratch("slot2", "VOL001L5");
    (void)read("requests");
    copyAll();
    EXPECT_TRUE(server.says(MMS_LABEL_FOUND_VOLUME));
    EXPECT_EQ(run("SELECT VOLUME_NAME FROM VOLUMES WHERE STGPOOL_NAME='COPIES'").rows[0][0], "VOL001L5");
    // The device comes from the manager's answer, as the server has no drive definitions for this
    // library.
    EXPECT_NE(run("SHOW VOLSEGS VOL001L5").text.find("Drive=" + library.drive(0)), std::string::npos);
    EXPECT_EQ(library.barcodeIn("drive0"), "VOL001L5");
    Lines requests = read("requests");
    // Starting the manager and mounting are the only requests that a copy to a new volume needs.
    ASSERT_EQ(requests.size(), 2u);
    EXPECT_EQ(requests[0], "INITIALIZE EXT");
    EXPECT_TRUE(requests[1].starts_with("MOUNT EXT SCRTCH READWRITE LTO_ULTRIUM5,LTO_ULTRIUM4 1 ")) << requests[1];

    // Drives belong to the manager, so none can be defined here.
    run("DEFINE DRIVE EXT D1", RC_SYNTAX);
    // The idle volume is still mounted and keeps the library in use until it is dismounted.
    run("UPDATE LIBRARY EXT AUTOLABEL=NO", RC_INUSE);
    run("DISMOUNT VOLUME VOL001L5");
    EXPECT_EQ(library.barcodeIn("drive0"), "");
    // With its last volume returned, the server also ends the session with the manager.
    EXPECT_EQ(read("requests"), (Lines{"DISMOUNT EXT VOL001L5", "TERMINATE EXT"}));

    run("UPDATE VOLUME VOL001L5 LOCATION=\"room 5\"");
    storeFile();
    copyAll();
    EXPECT_EQ(run("QUERY CONTENT VOL001L5").rows.size(), 2u);
    requests = read("requests");
    // The volume is now asked for by its name, and the accepted drive types differ from those for
    // a scratch tape: ULTRIUM6 takes the place of ULTRIUM4.
    EXPECT_TRUE(requests.size() > 1 &&
                requests[1].starts_with("MOUNT EXT VOL001L5 READWRITE LTO_ULTRIUM5,LTO_ULTRIUM6 1 "))
        << requests[1];
    // The location is passed on in quotes, since it contains a space.
    EXPECT_TRUE(requests.size() > 1 && requests[1].ends_with(" 1 'room 5'")) << requests[1];
    run("DELETE VOLUME VOL001L5 DISCARDDATA=YES WAIT=YES");
    // The volume goes back to the manager after the command has ended, so the test waits for its
    // name to reappear in the list.
    EXPECT_TRUE(untilTrue([this] { return std::filesystem::file_size(library.folder / "scratch") > 0; }));
    EXPECT_EQ(read("scratch"), (Lines{"VOL001L5"}));
    EXPECT_EQ(library.barcodeIn("drive0"), "");
    EXPECT_EQ(server.troubles(), "");
}

TEST_F(Externals, GetIdleVolumesBackBeforeTheNextMount)
{
    run("UPDATE DEVCLASS TAPES MOUNTLIMIT=1");
    run("UPDATE STGPOOL COPIES CRCDATA=YES");
    // A foreign tape occupies the second drive. One drive is left, and each mount has to wait
    // until the idle volume before it has been taken back.
    library.add("drive1", "OTHER1L5");
    addScratch("slot0", "VOL003L5", 2);
    addScratch("slot1", "VOL001L5", 2);
    addScratch("slot2", "VOL002L5", 2);
    // 3 MB do not fit on a tape of 2 MB, so the copy itself has to change volumes.
    storeFile(3 << 20);
    copyAll();
    // Each audit needs another tape in the same drive.
    for (const char* const volume : {"VOL001L5", "VOL002L5", "VOL003L5"}) audit(volume);
}

TEST_F(Externals, TakeBackAVolumeThatComesAfterACancel)
{
    const std::string scratch = library.folder / "scratch";
    library.add("slot0", "VOL001L5");
    // Reading from a pipe blocks until someone writes, which holds the manager in the middle of a
    // mount for as long as the test wants.
    ASSERT_EQ(mkfifo(scratch.c_str(), 0600), 0);
    run("BACKUP STGPOOL BACKUPPOOL COPIES");
    ProcInfo process;
    ASSERT_TRUE(procNextInfo(1, process));
    {
        // Opening the pipe for writing returns when the manager has opened it for reading, so from
        // here on the mount is certainly under way.
        std::ofstream choice(scratch); // for which the manager waits
        run("CANCEL PROCESS " + std::to_string(process.number));
        (void)pkDelayThread(1000);
        // Removes just the name; the open pipe still works. The manager can then create an
        // ordinary file when it returns the volume.
        std::filesystem::remove(scratch);
        // The choice reaches the manager after the cancel, when the block closes the stream. The
        // volume is mounted for nobody and has to be given back.
        choice << "VOL001L5\n";
    }
    EXPECT_TRUE(untilTrue([&] {
        std::string released;
        std::ifstream(scratch) >> released; // the manager makes the file before it writes into it
        return released == "VOL001L5";
    }));
    EXPECT_EQ(library.barcodeIn("slot0"), "VOL001L5");
}

// This server and a storage agent mount at the same time, and an idle volume is in one of the two drives.
TEST_F(Externals, AreNotAskedForMoreVolumesThanTheyHaveDrives)
{
    const std::string scratch = library.folder / "scratch";
    run("UPDATE DEVCLASS TAPES MOUNTLIMIT=2");
    run("DEFINE SERVER AGENT1 SERVERPASSWORD=secret HLADDRESS=127.0.0.1 LLADDRESS=1");
    run("DEFINE PATH AGENT1 EXT SRCTYPE=SERVER DESTTYPE=LIBRARY EXTERNALMANAGER=" + (library.folder / "manager"));
    addScratch("slot0", "VOL001L5");
    copyAll();
    // The volume stays in drive0, but can no longer be appended to, so the next copy asks for a
    // scratch tape.
    run("UPDATE VOLUME VOL001L5 ACCESS=READONLY");
    EXPECT_EQ(library.barcodeIn("drive0"), "VOL001L5");

    storeFile();
    // Not offered through addScratch, because the list is about to become a pipe.
    library.add("slot1", "VOL002L5");
    std::filesystem::remove(scratch);
    ASSERT_EQ(mkfifo(scratch.c_str(), 0600), 0);
    run("BACKUP STGPOOL BACKUPPOOL COPIES");
    std::ofstream choice(scratch); // for which the manager waits
    // Lets the server's own mount hang for a second while the main thread asks on behalf of the
    // agent. The idle volume, the pending mount and the agent's would make three volumes for two
    // drives.
    std::thread choosing([&] {
        std::this_thread::sleep_for(std::chrono::seconds(1));
        std::filesystem::remove(scratch);
        choice << "VOL002L5\n";
        choice.close();
    });
    const LibShareClass tapes{"TAPES", "EXT", 21, pvrFindDevClass("TAPES")->format};
    std::vector<LibShareToken> tokens;
    LibShareOpen open{.volume = "VOL003L5"};
    EXPECT_EQ(pvrMgrAcquireMountPoint("AGENT1", tapes, {.outputs = 1}, tokens), pvrMgrOk);
    ASSERT_EQ(tokens.size(), 1u);
    EXPECT_EQ(pvrMgrOpenVol("AGENT1", admGetServerName(), tokens[0], open), pvrMgrOk);
    // The thread uses the local variables by reference and must end before they do.
    choosing.join();
    // The idle volume was taken out to make room.
    EXPECT_EQ(library.barcodeIn("drive0"), "");
}

TEST_F(Externals, AreNotBelievedBlindly)
{
    addScratch("slot0", "VOL001L5");
    copyAll();
    run("DISMOUNT VOLUME VOL001L5");
    // Permits overwriting VOL002L5, which is given a foreign label below.
    run("UPDATE LIBRARY EXT AUTOLABEL=OVERWRITE");

    // The library offers a volume in use as scratch, which is refused.
    addScratch("", "VOL001L5");
    addScratch("drive1", "VOL002L5");
    library.writeAsOther("drive1", "VOL002L5");
    library.carry("VOL002L5", "drive1", "slot1");
    // Forces the next copy to ask for a scratch tape, for which the manager first offers this very
    // volume.
    run("UPDATE VOLUME VOL001L5 ACCESS=READONLY");
    storeFile();
    copyAll();
    EXPECT_TRUE(server.says(SCRATCH_REJECT_LIBRARY));
    // The refused volume has kept its one file, and the new file went to VOL002L5.
    EXPECT_EQ(run("QUERY CONTENT VOL001L5").rows.size(), 1u);
    EXPECT_EQ(run("QUERY CONTENT VOL002L5").rows.size(), 1u);
    run("DISMOUNT VOLUME VOL002L5");

    // Covers known failures, a result that the server does not know and an empty one.
    for (const char* result : {"VOLUME_UNAVAILABLE", "DRIVE_ERROR", "CANCELLED", "whatever", ""}) {
        answer("MOUNT", result);
        runUntil("AUDIT VOLUME VOL002L5", EXT_REQUEST_FAILED);
        (void)joe->run("DISMOUNT VOLUME VOL002L5"); // if a retry has mounted the volume
        // Restores the access for the next round, whatever the failed mount did to it.
        run("UPDATE VOLUME VOL002L5 ACCESS=READWRITE");
    }
    EXPECT_TRUE(server.says(EXT_MANAGER_ENDED)); // in the last case

    // Another cartridge has got the barcode VOL001L5.
    library.carry("VOL001L5", "slot0", "");
    // The cartridge keeps its inner label VOL002L5, so the mismatch shows only when the label is
    // read after the mount.
    std::filesystem::rename(library.folder / "slot1/VOL002L5", library.folder / "slot1/VOL001L5");
    runUntil("AUDIT VOLUME VOL001L5", WRONG_VOLUME_IN_LIBRARY);
    // The wrong tape must not remain in either drive.
    EXPECT_EQ(library.barcodeIn("drive0") + library.barcodeIn("drive1"), "");
}

TEST_F(Externals, GetBackTapesThatOtherClassesCanUse)
{
    addScratch("slot0", "VOL001LV");
    addScratch("slot1", "VOL002LV");
    addScratch("slot2", "VOL003L5");
    copyAll();
    EXPECT_EQ(library.barcodeIn("drive0"), "VOL003L5");
    // The first two tapes do not suit this class. They are returned to the list in the order in
    // which they were offered, and the third is used.
    EXPECT_EQ(read("scratch"), (Lines{"VOL001LV", "VOL002LV"}));
}

TEST_F(Externals, GiveVolumesToTheVault)
{
    addScratch("slot0", "VOL001L5");
    copyAll();
    // Sends the second file to a second tape, so there are two volumes to move.
    run("UPDATE VOLUME VOL001L5 ACCESS=READONLY");
    storeFile();
    addScratch("slot1", "VOL002L5");
    copyAll();
    run("DISMOUNT VOLUME VOL002L5");
    (void)read("requests");
    EXPECT_EQ(run("QUERY DRMEDIA WHERESTATE=MOUNTABLE COPYSTGPOOL=COPIES SOURCE=DBNONE").rows.size(), 2u);
    // The places of all volumes are asked for in one batch, not in a session for each.
    EXPECT_EQ(read("requests"), (Lines{"INITIALIZE EXT", "BEGIN BATCH", "QUERY EXT VOL001L5", "QUERY EXT VOL002L5",
                                       "END BATCH", "TERMINATE EXT"}));
    // This way of removing volumes does not exist for external libraries. The command fails before
    // it changes any state, so the next one still finds both volumes mountable.
    run("MOVE DRMEDIA * WHERESTATE=MOUNTABLE TOSTATE=VAULT COPYSTGPOOL=COPIES SOURCE=DBNONE REMOVE=UNTILEEFULL "
        "WAIT=YES",
        RC_ERROR);
    EXPECT_TRUE(server.says(PVR_UNTILEEFULL_OP_NOT_SUPPORTED_LIBTYPE));
    (void)read("requests");
    run("MOVE DRMEDIA * WHERESTATE=MOUNTABLE TOSTATE=VAULT TOLOCATION=\"joe's vault\" COPYSTGPOOL=COPIES SOURCE=DBNONE "
        "WAIT=YES");
    Lines requests = read("requests");
    EXPECT_EQ(std::count(requests.begin(), requests.end(), "BEGIN BATCH"), 1);
    // The manager's requests enclose the location in apostrophes, so the one in "joe's vault" is
    // replaced by a space.
    EXPECT_EQ(std::count(requests.begin(), requests.end(), "EJECT EXT VOL001L5 'joe s vault'"), 1);
    EXPECT_EQ(std::count(requests.begin(), requests.end(), "EJECT EXT VOL002L5 'joe s vault'"), 1);
    EXPECT_EQ(run("QUERY DRMEDIA WHERESTATE=VAULT COPYSTGPOOL=COPIES SOURCE=DBNONE").rows.size(), 2u);
    EXPECT_EQ(library.barcodeIn("slot0") + library.barcodeIn("slot1") + library.barcodeIn("drive0"), "");
}
