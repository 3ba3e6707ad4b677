// A shared library: this server uses drives and cartridges of a library manager.
#include <filesystem>
#include <fstream>
#include <future>
#include <thread>

#include "bitfile/bf.h"
#include "device/mms/share/sharelibrary.h"
#include "kernel/options.h"
#include "messages/device.h"
#include "messages/drm.h"
#include "messages/log.h"
#include "messages/storage.h"
#include "node/nodefixture.h"
#include "platform/clock.h"
#include "platform/file.h"
#include "platform/pointcontrol.h"
#include "start/keptvolumes.h"
#include "support/librarymanager.h"
#include "support/storagetest.h"
#include "support/testfolder.h"

using namespace std::string_literals;

namespace
{
// Runs the server under test as BRANCH beside a second server, the library manager, which lends it
// tapes and drives. The tests set up library, device class and pool through definePool, then move
// objects with store and countSound, which call the bitfile layer directly inside the test
// process. They compare what this server believes with what the manager and the library report,
// through owners, driveOf and barcodeIn. Many tests stop, restart or restore the manager, or stop
// a thread at a named point, to produce a certain order of events. What happens in the background
// is polled with untilTrue.
struct SharedLibrary : StorageTest {
    // Members are initialized after the base class and before the constructor's body. So
    // server.port is known here, and the manager's own port is known when the body defines it.
    TestLibraryManager manager{server.port, {"BRANCH"}, 4};

    SharedLibrary()
    {
        // The manager was given the name BRANCH above, so this server has to take that name before
        // it first talks to the manager.
        run("set servername branch");
        run("set serverpassword branch");
        run("define server manager serverpassword=manager hladdress=127.0.0.1 lladdress=" +
            std::to_string(manager.program.port));
    }

    // The order matters, as the device class names the library and the pool names the device
    // class. The argument limits how many scratch volumes the pool may take; with 0 it uses just
    // volumes that a test defines itself.
    void definePool(int volumes = 3)
    {
        run("define library robot libtype=shared primarylibmanager=manager");
        run("define devclass tapes devtype=lto library=robot mountwait=1");
        run("define stgpool tapepool tapes maxscratch=" + std::to_string(volumes));
    }
    // Fills the object with the lowest byte of its id, so that countSound can check the content
    // without a copy: id 1 gives bytes 0x01, and id 300 would give 0x2C. atEnd runs inside the
    // data source when the last bytes are handed over, while session, transaction and mount point
    // are still in use.
    static BfRc store(std::uint64_t id, std::uint64_t size, const std::function<void()>& atEnd = {})
    {
        BfSession session;
        TmTxn txn(HERE);
        std::uint64_t left = size;
        // Called repeatedly for the next piece. When nothing is left it delivers 0 bytes, which is
        // no error.
        const BfSource source = [&](std::span<std::byte> buffer, std::size_t& received) {
            received = std::min<std::uint64_t>(buffer.size(), left);
            std::fill_n(buffer.begin(), received, static_cast<std::byte>(id));
            left -= received;
            // Testing received as well keeps a further call, which delivers nothing, from running
            // atEnd a second time.
            if (atEnd && received && !left) atEnd();
            return 0;
        };
        BfRc rc = bfCreate(session, txn, {id, size, 1, 1, "TAPEPOOL", false}, source);
        if (!rc) rc = bfEndObject(session, txn);
        // Reads as (rc or committed) ? rc : bfInternal. After a failure the transaction is not
        // ended here and the first error is returned; a failed commit after a good store becomes
        // bfInternal.
        return rc || txn.end() == tmOk ? rc : bfInternal;
    }
    // Counts the bytes that have the value store wrote. Comparing the result with the object's
    // size therefore checks length and content at once.
    static std::uint64_t countSound(std::uint64_t id)
    {
        BfSession session;
        std::uint64_t sound = 0;
        const BfRc rc = bfRtrv(session, id, {}, {[&](std::span<const std::byte> data) {
                                   for (const std::byte one : data) sound += one == static_cast<std::byte>(id);
                                   return 0;
                               }});
        // A partly read object counts as 0, so an error at the end cannot pass for a short object.
        return rc ? 0 : sound;
    }
};
} // namespace

// Goes through the life of borrowed volumes: taken from scratch, filled, read, dismounted for the
// manager, and given back when their content is deleted.
TEST_F(SharedLibrary, IsUsedLikeAnOwnOne)
{
    EXPECT_TRUE(run("define library robot libtype=shared", RC_NOTFOUND).says(MMS_LIB_SHARE_PRIMGR_NOT_DEFINED));
    // The manager is known now, but it has no library of the name OTHER, so the definition has to
    // fail here already.
    EXPECT_TRUE(
        run("define library other libtype=shared primarylibmanager=manager", RC_NOTFOUND).says(MMS_LIB_NOT_DEFINED));
    definePool();
    EXPECT_EQ(store(1, 3 << 20), bfOk);
    EXPECT_EQ(store(2, 12 << 20), bfOk);
    EXPECT_EQ(countSound(1), 3U << 20);
    EXPECT_EQ(countSound(2), 12U << 20);
    // owners gives "volume=owner " for each private volume, in the order of their names and with a
    // blank behind each. Exact comparisons need that last blank.
    EXPECT_EQ(manager.owners(), "VOL000=BRANCH VOL001=BRANCH ");

    // The manager needs a drive, so this server dismounts an idle volume.
    EXPECT_EQ(manager.run("backup db devclass=tapes type=full wait=yes").rc, RC_OK);
    EXPECT_EQ(countSound(2), 12U << 20);
    // Lowering the limit to one mount point makes the two volumes of the pool take turns in one
    // drive.
    run("update devclass tapes mountlimit=1");
    EXPECT_EQ(countSound(2), 12U << 20);
    // An empty name means that the volume lies in no drive.
    EXPECT_EQ(manager.driveOf("VOL000"), "");

    // A volume that is no longer needed becomes scratch.
    run("export server filedata=none devclass=tapes");
    // The pool has VOL000 and VOL001, and the manager's backup took a third volume, so the export
    // gets VOL003.
    EXPECT_TRUE(untilTrue([this] { return manager.owners().find("VOL003=BRANCH") != std::string::npos; }));
    // The export has to be over before its volume can be deleted from the volume history.
    EXPECT_TRUE(endsProcess());
    run("delete volhistory type=export todate=today totime=now");
    EXPECT_TRUE(untilTrue([this] { return manager.owners().find("VOL003") == std::string::npos; }));
    // That the manager can take VOL003 for its own snapshot proves that it became scratch, and did
    // not just lose its owner's name.
    EXPECT_EQ(manager.run("backup db devclass=tapes type=dbsnapshot wait=yes").rc, RC_OK);
    EXPECT_NE(manager.owners().find("VOL003=MANAGER"), std::string::npos);
    run("audit library robot");
    EXPECT_TRUE(server.says(MMS_AUDIT_COMPLETED));
    // The audit must not give back volumes that still hold data of the pool.
    EXPECT_NE(manager.owners().find("VOL000=BRANCH"), std::string::npos);
}

// After its database was restored, it does not know its newer volumes.
TEST_F(SharedLibrary, GivesNothingBackThatCanBeNewerThanItsDatabase)
{
    definePool();
    // The manager records these volumes for BRANCH, while this server knows nothing of them. This
    // is the state after an older database was restored here.
    for (const std::string one : {"3", "0", "2"})
        EXPECT_EQ(manager.run("update libvolume robot vol00" + one + " status=private owner=branch").rc, RC_OK);
    TmTxn txn(HERE);
    // The mark has to be committed before the audit starts, or the audit would take the three
    // unknown volumes for superfluous ones.
    EXPECT_TRUE(keepNewerVolumes(txn) == tbOk && txn.end() == tmOk);
    runUntil("audit library robot", MMS_AUDIT_COMPLETED);
    EXPECT_EQ(manager.owners(), "VOL000=BRANCH VOL002=BRANCH VOL003=BRANCH ");
    // Deleting the dbdump entries takes the mark away. The same audit then gives back the three
    // volumes that it kept before.
    run("delete volhistory type=dbdump todate=today");
    runUntil("audit library robot", MMS_AUDIT_COMPLETED);
    EXPECT_TRUE(untilTrue([this] { return manager.owners().empty(); }));
}

// VOL000 gets the primary copy and VOL001 the backup copy. The test takes one after the other out
// of the library and checks what this server still reads, reports and deletes.
TEST_F(SharedLibrary, KnowsWhatLiesOnAShelf)
{
    definePool();
    run("define stgpool copies tapes pooltype=copy maxscratch=1");
    EXPECT_EQ(store(1, 1 << 20), bfOk);
    run("backup stgpool tapepool copies wait=yes");
    // Both tapes are idle but still in drives after the backup. They have to leave these before
    // they can be moved or checked out.
    run("dismount volume VOL000");
    run("dismount volume VOL001");
    runUntil("move media VOL000 stgpool=tapepool", DRM_ORM_VOLUMES_PROCESSED);
    EXPECT_EQ(manager.library.barcodeIn("port0"), "VOL000");
    // VOL000 lies in the port, so the bytes come from the copy on VOL001.
    EXPECT_EQ(countSound(1), 1U << 20);
    EXPECT_EQ(manager.run("query request").rc, RC_NOTFOUND) << "nobody has to bring VOL000";

    // After a disaster the server marks what the manager does not have, and nothing else.
    const TestFolder plans;
    std::string plan;
    run("prepare planprefix=" + plans.path() + "/ wait=yes");
    // The folder is new and prepare has ended, so its first entry is the plan.
    EXPECT_EQ(fileReadAll(std::filesystem::directory_iterator(plans.path())->path(), plan), 0);
    EXPECT_NE(plan.find(" upd vol \"VOL001\" acc=READO "), plan.npos);
    run("query volume vol001 status=offline", RC_NOTFOUND);
    // With remove=no the cartridge stays in its slot, but the manager no longer counts it as part
    // of the library.
    manager.run("checkout libvolume robot vol001 checklabel=no remove=no");
    // Uses joe directly because run would count the RC_NOTFOUND of the first attempts as a failure
    // of the test.
    EXPECT_TRUE(untilTrue([this] { return joe->run("query volume vol001 status=offline").rc == RC_OK; }));

    // The volume is mountable for this server but not in the library, so the deletion is refused
    // until the manager has checked it in again.
    run("delete volume VOL000 discarddata=yes wait=yes", RC_ERROR);
    EXPECT_TRUE(server.says(SS_VOL_DELETE_DENIED_MOUNTABLENOTINLIB));
    manager.run("checkin libvolume robot search=bulk waittime=0 checklabel=barcode status=private owner=branch");
    // VOL001 is still checked out and therefore does not appear in the list.
    EXPECT_TRUE(untilTrue([this] { return manager.owners() == "VOL000=BRANCH "; }));
    (void)joe->run("delete volume VOL000"); // the server may have done so before
    EXPECT_TRUE(untilTrue([this] { return manager.owners().empty(); })) << "VOL000 is scratch again";
}

// The client's session waits for the manager, and does not look itself whether the client is there.
TEST_F(SharedLibrary, AsksForNoVolumeWhoseClientHasGone)
{
    // Brings a client's file to tape by way of a disk pool and then checks the tape out, so that a
    // restore makes the manager ask its operator for the volume. When the client hangs up, the
    // request has to vanish.
    definePool();
    run("define volume backuppool disk formatsize=5 wait=yes");
    storeFile();
    // The next pool has to be set before the migration, which otherwise has no place to move the
    // file to.
    run("update stgpool backuppool nextstgpool=tapepool");
    run("migrate stgpool backuppool lowmig=0 wait=yes");
    run("dismount volume VOL000");
    manager.run("checkout libvolume robot VOL000 remove=no checklabel=no");
    const std::uint64_t number = std::stoull(valueOf("select object_id from backups"));
    // Object ids travel in big-endian order: the id 1 is sent as seven zero bytes and a 1.
    const std::uint64_t id = bytes::big(number);
    // The query ends with RC_OK while a request is open and with RC_NOTFOUND otherwise.
    const auto isAsked = [this] { return manager.run("query request").rc == RC_OK; };
    {
        // The client lives just in this block. Its end closes the connection while the server
        // still waits for the volume, and no reply is read before.
        NodeClient ann(server.connect(), {.name = "ANN"}, "secret");
        const auto ids = std::as_bytes(std::span(&id, 1));
        ann.send(VB_BeginTxn);
        ann.send(VerbBuilder(VB_ObjRtrv).set(vb::ObjRtrv::repository, 11).set(vb::ObjRtrv::objIds, ids));
        // Without this wait the client could be gone before the manager has asked for the volume,
        // and the check below would prove nothing.
        EXPECT_TRUE(untilTrue(isAsked));
    }
    EXPECT_TRUE(untilTrue([&isAsked] { return !isAsked(); }));
}

// Giving back a mount point waits for the manager.
TEST_F(SharedLibrary, GivesMountPointsBackWhileOthersLookForTheirs)
{
    // Twenty small stores take and return a mount point while four threads keep asking for those
    // of another library. A lock held across the talk with the manager would show as a hang or an
    // error here.
    definePool();
    std::atomic<bool> isOver{false};
    std::vector<std::thread> others(4);
    for (std::thread& other : others)
        other = std::thread([&isOver] {
            while (!isOver) (void)shareMountPoints("OTHER");
        });
    // EXPECT instead of ASSERT matters: leaving the test here would destroy joinable threads,
    // which ends the whole program.
    for (std::uint64_t id = 1; id <= 20; id++) EXPECT_EQ(store(id, 1000), bfOk);
    // Has to come before the joins, as the threads loop until they see it.
    isOver = true;
    for (std::thread& other : others) other.join();
}

// One drive is online and idle tapes are not retained. The 12 MiB need more than one volume, so
// the first tape has to leave the drive before the next can be mounted, for writing as for
// reading.
TEST_F(SharedLibrary, GoesFromTapeToTapeInOneDrive)
{
    definePool();
    manager.run("update drive robot d1 online=no");
    run("update devclass tapes mountretention=0");
    const PvrKeep keep; // as sessions and processes have it
    EXPECT_EQ(store(1, 12 << 20), bfOk);
    EXPECT_EQ(countSound(1), 12U << 20);
}

// Interrupts the manager in three situations: before a store, while two idle tapes lie in the
// drives, and during a query about several volumes. After each restart the server has to work
// again without being restarted itself.
TEST_F(SharedLibrary, OutlivesItsManager)
{
    definePool();
    EXPECT_EQ(store(1, 1 << 20), bfOk);
    manager.stop();
    EXPECT_NE(store(2, 1 << 20), bfOk);
    EXPECT_TRUE(server.says(SHARE_OPEN_SESS_FAILED));
    manager.start();
    EXPECT_EQ(store(3, 1 << 20), bfOk);
    EXPECT_EQ(countSound(1), 1U << 20);
    // The object 3 went to the same volume as the object 1, so the failed store left no volume
    // behind at the manager.
    EXPECT_EQ(manager.owners(), "VOL000=BRANCH ");

    // The manager restarts while volumes of this server are idle in both drives.
    EXPECT_EQ(store(4, 12 << 20), bfOk);
    EXPECT_EQ(countSound(4), 12U << 20);
    manager.stop();
    manager.start();
    // The backup needs one of the drives with this server's idle tapes, which the restarted
    // manager has to get back.
    EXPECT_EQ(manager.run("backup db devclass=tapes type=full wait=yes").rc, RC_OK);
    EXPECT_EQ(countSound(4), 12U << 20);
    manager.stop();
    // Drops the messages so far, because the count below would otherwise include the failures of
    // the earlier store.
    server.forget();
    EXPECT_TRUE(run("query media * stgpool=tapepool", RC_ERROR).says(QUERY_VOL_IN_LIB_FAILED));
    EXPECT_EQ(server.count(SHARE_OPEN_SESS_FAILED), 1U) << "it is not waited for again for each volume";
    manager.start();
    EXPECT_EQ(countSound(4), 12U << 20);
}

// The deletion succeeds here although the manager cannot be told. The return of the volume has to
// be remembered and made up for at a later contact.
TEST_F(SharedLibrary, GivesVolumesBackWhenItsManagerIsThereAgain)
{
    definePool();
    run("define volume tapepool VOL001");
    EXPECT_EQ(manager.owners(), "VOL001=BRANCH ");
    manager.stop();
    run("delete volume VOL001");
    manager.start();
    // This store takes the scratch volume VOL000, so the list below shows both the new volume and
    // the return of VOL001.
    EXPECT_EQ(store(1, 1 << 20), bfOk);
    EXPECT_TRUE(untilTrue([this] { return manager.owners() == "VOL000=BRANCH "; }));
}

// After its restart the manager does not know the idle volume in this server's drive.
TEST_F(SharedLibrary, GivesBackWhatItsManagerHasForgotten)
{
    definePool();
    EXPECT_EQ(store(1, 1 << 20), bfOk);
    // The manager calls the drives d0 and d1, the library drive0 and drive1. If VOL000 lies in
    // drive0, then d1 is the free one.
    const std::string free = manager.driveOf("VOL000") == "drive0" ? "d1" : "d0";
    // Leaves the manager just the drive in which this server's idle tape lies, so that it cannot
    // avoid that drive.
    manager.run("update drive robot " + free + " online=no");
    manager.stop();
    manager.start();
    const std::uint64_t begun = clockMonotonicNs();
    EXPECT_EQ(manager.run("backup db devclass=tapes type=full wait=yes").rc, RC_OK);
    manager.stop();
    manager.start();
    EXPECT_EQ(store(2, 1 << 20), bfOk);
    EXPECT_EQ(countSound(1), 1U << 20);
    manager.stop();
    manager.start();
    EXPECT_EQ(store(3, 1 << 20), bfOk);
    // The limit is 50 seconds for a backup, two restarts, two stores and a read.
    EXPECT_LT(clockMonotonicNs() - begun, 50'000'000'000U); // did not wait for a drive that is open elsewhere
}

// While the store holds the one drive, an export queues for it and is cancelled. The cancelled
// waiter must not leave anything that keeps the drive from being given back afterwards.
TEST_F(SharedLibrary, GivesItsDriveBackAfterOthersWereCancelled)
{
    definePool();
    manager.run("update drive robot d1 online=no");
    const auto cancelAnother = [this] {
        run("export server filedata=none devclass=tapes");
        // Returns a copy of the first row, which so outlives the query's result. Its front is the
        // process number and its back the status text.
        const auto process = [this] { return run("query process").rows.at(0); };
        // Cancelling earlier would end the export before it waits for the mount point, which is
        // the case to be tested.
        EXPECT_TRUE(untilTrue([&] { return process().back().find("Waiting for a mount point") != std::string::npos; }));
        run("cancel process " + process().front());
        EXPECT_TRUE(endsProcess());
    };
    EXPECT_EQ(store(1, 3 << 20, cancelAnother), bfOk);
    EXPECT_TRUE(untilTrue([this] {
        // The dismount can fail while the tape is still busy. Its result is ignored and it is
        // tried again until the drive is empty.
        manager.run("dismount volume VOL000");
        return manager.driveOf("VOL000").empty();
    }));
}

// The manager wants the tape as soon as it knows that it is idle, before this server has the manager's answer.
TEST_F(SharedLibrary, GivesBackATapeThatHasJustBecomeIdle)
{
    // Stops the storing thread at the point share.rest, asks the manager for a dismount meanwhile,
    // and checks that this waits for the thread instead of failing.
    definePool();
    // The point has to be held before the store begins, or the thread could pass it unseen.
    pointHold("share.rest");
    auto stored = std::async([] { return store(1, 3 << 20); });
    EXPECT_TRUE(pointAwait("share.rest"));
    auto isDismounted = std::async([this] { return manager.run("dismount volume VOL000").rc == RC_OK; });
    // After a second the dismount must still be waiting, neither refused nor done, because the
    // thread stands at the point with the drive open.
    EXPECT_EQ(isDismounted.wait_for(std::chrono::seconds(1)), std::future_status::timeout);
    pointRelease("share.rest");
    EXPECT_EQ(isDismounted.wait_for(std::chrono::seconds(20)), std::future_status::ready) << "the drive is still open";
    EXPECT_TRUE(isDismounted.get());
    EXPECT_EQ(stored.get(), bfOk);
    EXPECT_EQ(countSound(1), 3U << 20);
}

// The agreement lets the manager take the drive, which has to be closed for that.
TEST_F(SharedLibrary, ClosesTheDriveOfATapeThatBecomesIdleDuringAnAgreement)
{
    // Holds the store at share.rest as the test before does, but lets a new agreement with the
    // manager start in that moment. The drive must be closed when the thread goes on, or the
    // library does not become ready.
    definePool();
    pointHold("share.rest");
    auto stored = std::async([] { return store(1, 3 << 20); });
    EXPECT_TRUE(pointAwait("share.rest"));
    shareSynchronizeSoon("ROBOT");
    // The agreement has to have reached the manager before the thread is released; otherwise the
    // two would not overlap.
    EXPECT_TRUE(untilTrue([] { return !shareIsAway("ROBOT"); }));
    std::this_thread::sleep_for(std::chrono::seconds(1)); // the manager tries to empty the drive
    pointRelease("share.rest");
    EXPECT_TRUE(untilTrue([] { return shareIsReady("ROBOT"); })) << "the drive is still open";
    EXPECT_EQ(stored.get(), bfOk);
}

// The manager mounts a volume for a user who gives up before its answer comes.
TEST_F(SharedLibrary, GivesADriveBackWhoseVolumeItDoesNotKnow)
{
    // Calls the manager's open directly, below the layer that would note the volume in this
    // server. The manager then has VOL000 mounted for a mount point that knows of no volume.
    definePool();
    std::vector<std::shared_ptr<void>> reserved;
    // ASSERT is needed because the block below uses the first element.
    ASSERT_EQ(shareReserve(pvrFindDevClass("TAPES"), 1, 0, true, reserved), mmsOk);
    {
        const auto mountPoint = std::static_pointer_cast<ShareMountPoint>(reserved[0]);
        ShareManager session(mountPoint->library);
        LibShareOpen open{.writes = true};
        int result = 0;
        EXPECT_EQ(smOpenVol(*session, mountPoint->devClass, mountPoint->token, open, result), libShareOk);
    }
    // The session is closed by now, but the manager still keeps the volume in the drive for this
    // server.
    EXPECT_FALSE(manager.driveOf("VOL000").empty());
    // The local mountPoint was a second reference. It ended with the block above, so this drops
    // the last one held in the test, and that has to free the drive.
    reserved.clear();
    EXPECT_TRUE(untilTrue([this] { return manager.driveOf("VOL000").empty(); }));
}

// The manager has taken the drive back and lent it again before its former user lets go of it.
TEST_F(SharedLibrary, KeepsADriveThatItHadBefore)
{
    definePool();
    manager.run("update drive robot d1 online=no");
    MmsDrive before;
    // Stands for a former user of d0, the one drive that is online, so the store below gets the
    // same drive.
    before.adopt({.library = "ROBOT", .name = "D0", .deviceType = 21}, manager.library.drive(0));
    // The former user lets go in the middle of the store. Its release must not close the drive for
    // the new one.
    EXPECT_EQ(store(1, 3 << 20, [&before] { before.release(); }), bfOk);
    EXPECT_EQ(countSound(1), 3U << 20);
}

TEST_F(SharedLibrary, GoesOnInAnotherDrive)
{
    // Gives this server its own way to the drives by symbolic links. Faults written into this
    // folder hit this server alone, while the manager goes on using its own folder.
    const TestFolder way; // only this server reaches the drives through this folder
    std::filesystem::copy_file(manager.library.folder / "library", way / "library");
    for (const std::string number : {"0", "1"}) {
        const std::string drive = way / "drive" + number;
        std::filesystem::create_directory_symlink(manager.library.folder / "drive" + number, drive);
        manager.run("update path branch d" + number + " srctype=server desttype=drive library=robot device=" + drive);
    }
    definePool();
    EXPECT_EQ(store(1, 1 << 20), bfOk);
    // The drive in which VOL000 does not lie gets the fault, as it is expected to be used next.
    const std::string next = manager.driveOf("VOL000") == "drive0" ? "drive1" : "drive0";
    run("dismount volume VOL000");
    // The line names the drive, the SCSI command 08 (read) and the sense data 4/44/00, a hardware
    // error.
    std::ofstream(way / "faults") << next << " 08 4/44/00\n"; // while the label is read
    EXPECT_EQ(countSound(1), 1U << 20);
    EXPECT_TRUE(server.says(PVR_SCSI_HW_ERROR));
    // If VOL000 was first in drive0, the fault hits drive1 and the tape ends in drive0 again.
    EXPECT_EQ(manager.driveOf("VOL000"), next == "drive0" ? "drive1" : "drive0");

    // While the free drive has no device here, the idle volume makes room in the other one.
    const std::string free = "d" + next.substr(5);
    manager.run("update drive robot " + free + " online=yes"); // it works again
    // The path exists for the manager, but this server cannot open its device.
    manager.run("update path branch " + free + " srctype=server desttype=drive library=robot device=/nowhere");
    // A read-only VOL000 forces the next store to mount another volume, for which the idle one has
    // to leave the working drive.
    run("update volume vol000 access=readonly");
    EXPECT_EQ(store(2, 1 << 20), bfOk);
    EXPECT_TRUE(server.says(PVR_UNABLE_TO_OPEN_DRIVE));
}

// Swaps the devices behind the drives and lets a lock of another user lie on the device where d0
// was before. The store has to find d0 at its new place instead of waiting for the locked one.
TEST_F(SharedLibrary, FindsItsDriveWhileAnotherHasItsOldDevice)
{
    File others;
    definePool();
    manager.library.putDrives("10");
    manager.run("update drive robot d1 online=no");
    manager.run("update path manager d0 srctype=server desttype=drive library=robot autodetect=yes device=" +
                manager.library.drive(1));
    ASSERT_EQ(others.open(manager.library.drive(0), fileRead), 0);
    ASSERT_TRUE(others.lock());
    platformOptions.sanDiscovery = sanOn;
    // EXPECT lets the test go on after a failure, so that the option, which is global to the test
    // program, is set back below.
    EXPECT_EQ(store(1, 3 << 20), bfOk);
    platformOptions.sanDiscovery = sanOff;
}

// Gives both drives new serial numbers, as after a replacement, together with the world wide names
// that the manager has been told.
TEST_F(SharedLibrary, StoresInADriveThatWasReplaced)
{
    const std::string drives = manager.library.folder / "library", wwn = "500000000000000";
    std::string text;
    definePool();
    EXPECT_EQ(fileReadAll(drives, text), 0);
    for (const std::string drive : {"0", "1"}) {
        manager.run("update drive robot d" + drive + " wwn=" + wwn + drive);
        // Replaces the three characters of "VD0" by "NEW0 5000000000000000": fifteen digits and
        // the drive's number make a name of sixteen.
        text.replace(text.find("VD" + drive), 3, "NEW" + drive + " " + wwn + drive);
    }
    EXPECT_EQ(fileReplace(drives, text), 0);
    EXPECT_EQ(store(1, 1 << 20), bfOk);
}

// The manager creates the files of its shared FILE class.
TEST_F(SharedLibrary, HasFilesOfTheManager)
{
    // The manager owns a shared FILE class and knows its directory as "there"; this server reaches
    // the same one as "here". The test follows the files from their creation to their deletion and
    // through a change of this server's name.
    const char* const ofDrive = "srctype=server desttype=drive library=robot";
    const TestFolder folder;
    const std::string there = folder / "there", here = folder / "here";
    // Counts the directory's entries; a default-made iterator is the end.
    const auto count = [&] { return std::distance(std::filesystem::directory_iterator(there), {}); };
    std::filesystem::create_directory(there);
    std::filesystem::create_directory_symlink(there, here);
    manager.run("define devclass shelf devtype=file directory=" + there + " shared=yes mountlimit=2 maxcapacity=4m");
    run("define library shelf libtype=shared primarylibmanager=manager");
    run("define devclass files devtype=file library=shelf maxcapacity=4m");
    run("define stgpool tapepool files maxscratch=9");
    EXPECT_NE(store(1, 1 << 20), bfOk);
    EXPECT_EQ(count(), 0); // no path tells where this server would find the files
    manager.run("define path branch shelf1 srctype=server desttype=drive library=shelf device=file directory=" + here);
    // A file holds 4 MiB, so the 6 MiB fill one and put 2 MiB into a second, which then takes the
    // 1 MiB of the object 3. That makes two files below.
    EXPECT_EQ(store(2, 6 << 20), bfOk);
    EXPECT_EQ(store(3, 1 << 20), bfOk);
    EXPECT_EQ(countSound(2), 6U << 20);
    EXPECT_EQ(count(), 2);

    // The manager cannot define a file of this server as its own volume.
    const std::string volume = valueOf("select volume_name from volumes where pct_utilized=100");
    // The volume is named after the manager's directory, although this server opens it through its
    // own.
    EXPECT_TRUE(volume.starts_with(there)) << volume;
    manager.run("define stgpool own shelf");
    EXPECT_NE(manager.run("define volume own " + volume).rc, RC_OK);

    manager.stop();
    // Even a small object that would fit into the second file cannot be stored, as the manager has
    // to agree to the mount.
    EXPECT_NE(store(4, 1 << 18), bfOk);
    manager.start();
    EXPECT_EQ(countSound(3), 1U << 20);
    EXPECT_EQ(store(5, 1 << 18), bfOk);
    EXPECT_EQ(count(), 2);

    // The manager deletes files that this server no longer needs.
    run("export server filedata=none devclass=files");
    EXPECT_TRUE(endsProcess());
    EXPECT_EQ(count(), 3);
    run("delete volhistory type=export todate=today totime=now");
    EXPECT_TRUE(untilTrue([&] { return count() == 2; }));

    // This server gets a new name.
    EXPECT_EQ(manager.run("delete volhistory type=remote todate=today totime=now force=yes volume=" + volume).rc,
              RC_OK);
    // The manager knows this server as BRANCH. The new name is of use only after the definitions
    // below have replaced the old ones.
    run("set servername office");
    halt();
    // The order matters: the paths have to go before the server they belong to, and the new server
    // has to exist before its path.
    for (const std::string& command :
         {"delete path branch shelf1 srctype=server desttype=drive library=shelf"s, "delete path branch d0 "s + ofDrive,
          "delete path branch d1 "s + ofDrive, "delete server branch"s,
          "define server office serverpassword=branch hladdress=127.0.0.1 lladdress=" + std::to_string(server.port),
          "define path office shelf1 srctype=server desttype=drive library=shelf device=file directory=" + here})
        EXPECT_EQ(manager.run(command).rc, RC_OK) << command;
    start();
    run("audit library shelf");
    EXPECT_TRUE(server.says(MMS_AUDIT_COMPLETED));
    const Rows owners = manager.run("select location from volhistory where type='REMOTE'").rows;
    // The audit has reported both files under the new name, including the one whose record was
    // deleted by force above.
    EXPECT_EQ(owners, Rows(2, {"OFFICE"}));
    EXPECT_EQ(countSound(2), 6U << 20);
}

// The restored database of the manager does not know the volume in this server's drive.
TEST_F(SharedLibrary, StaysAsItIsWhenTheManagerRestoresItsDatabase)
{
    // This backup takes VOL000 and is made before the store, so the restored database knows
    // nothing of VOL001.
    EXPECT_EQ(manager.run("backup db devclass=tapes type=full wait=yes").rc, RC_OK);
    definePool();
    EXPECT_EQ(store(1, 1 << 20), bfOk);
    const std::string drive = manager.driveOf("VOL001");
    EXPECT_NE(drive, "");
    manager.stop();
    manager.program.prepare("RESTORE DB TODATE=TODAY");
    // The manager is stopped, so this asks the library itself: the restore has left the tape in
    // its drive.
    EXPECT_EQ(manager.driveOf("VOL001"), drive);
    manager.start();
    // Although its database is older, the manager has learned from this server whose volume it is,
    // and does not let it be taken.
    EXPECT_EQ(manager.run("update libvolume robot vol001 status=private owner=manager").rc, RC_INVALIDUSE);
    EXPECT_EQ(countSound(1), 1U << 20);
    EXPECT_EQ(manager.owners(), "VOL000=MANAGER VOL001=BRANCH ");
}

// Since its backup the manager has given up VOL000, which this server has taken, and VOL003 has gone to a vault.
TEST_F(SharedLibrary, ClaimsItsVolumesBeforeARestoredManagerGivesUpNewerOnes)
{
    // Creates a contradiction: the restored manager takes VOL000 for its own backup, while it
    // holds this server's data. Until the claim of this server is settled, the manager must
    // neither eject VOL000 nor give up newer volumes.
    const std::string backUp = "backup db devclass=tapes type=full wait=yes",
                      giveUp = "delete volhistory todate=today type=";
    const auto audit = [this] { runUntil("audit library robot", MMS_AUDIT_COMPLETED); };
    for (int i = 0; i < 2; i++) EXPECT_EQ(manager.run(backUp).rc, RC_OK);
    // Of the two backups the newest is kept, so VOL000 becomes scratch and VOL001 stays.
    EXPECT_EQ(manager.run(giveUp + "dbbackup").rc, RC_OK);
    EXPECT_TRUE(untilTrue([this] { return manager.owners() == "VOL001=MANAGER "; }));
    // No scratch volumes for the pool, so its data lie on just VOL003 and VOL000, which are
    // defined next.
    definePool(0);
    for (const std::string volume : {"VOL003", "VOL000"}) run("define volume tapepool " + volume);
    EXPECT_EQ(store(1, 12 << 20), bfOk);
    // The result is ignored because a volume may have left its drive already.
    for (const std::string volume : {"VOL003", "VOL000"}) (void)joe->run("dismount volume " + volume);
    run("export server filedata=none devclass=tapes");
    EXPECT_TRUE(untilTrue([this] { return manager.owners().find("VOL002=BRANCH") != std::string::npos; }));
    EXPECT_TRUE(endsProcess());
    run("delete volhistory type=export todate=today totime=now");
    EXPECT_TRUE(untilTrue([this] { return manager.owners().find("VOL002") == std::string::npos; }));
    (void)joe->run("dismount volume VOL002");
    // The joined names are empty only if neither volume lies in a drive.
    EXPECT_TRUE(untilTrue([this] { return (manager.driveOf("VOL000") + manager.driveOf("VOL003")).empty(); }));
    manager.stop();
    manager.library.carry("VOL003", "slot3", "");
    manager.program.prepare("RESTORE DB TODATE=TODAY");
    manager.start();
    manager.run("audit library robot checklabel=barcode");
    EXPECT_TRUE(untilTrue([this] { return manager.run("query process").rc == RC_NOTFOUND; }));

    manager.run("move drmedia * wherestate=mountable tostate=vault wait=yes");
    // An empty port shows that VOL000 was not sent to the vault with the manager's backups.
    EXPECT_EQ(manager.library.barcodeIn("port0"), "");
    for (int i = 0; i < 2; i++) {
        EXPECT_EQ(manager.run(giveUp + "dbdump").rc, RC_ERROR);
        audit();
        EXPECT_TRUE(server.says(MMS_VOLUME_IN_OTHER_CATEGORY)) << "VOL000";
    }
    EXPECT_EQ(manager.run(giveUp + "dbdump").rc, RC_ERROR) << "VOL000 is not claimed yet";
    // Giving up the old backup frees VOL000 at the manager, and the next audit of this server can
    // claim it.
    EXPECT_EQ(manager.run(giveUp + "dbbackup").rc, RC_OK);
    EXPECT_TRUE(untilTrue([this] { return manager.owners().find("VOL000") == std::string::npos; }));
    audit();
    EXPECT_EQ(manager.run(giveUp + "dbdump").rc, RC_OK);
    manager.library.carry("VOL003", "", "slot3");
    // No owner is named here. That VOL003 belongs to BRANCH has to come from what this server
    // claimed before.
    manager.run("checkin libvolume robot search=yes checklabel=barcode status=private");
    EXPECT_TRUE(untilTrue([this] { return manager.owners() == "VOL000=BRANCH VOL001=MANAGER VOL003=BRANCH "; }));
    EXPECT_EQ(countSound(1), 12U << 20);
    EXPECT_EQ(manager.run("backup db devclass=tapes type=dbsnapshot wait=yes").rc, RC_OK);
    EXPECT_NE(manager.owners().find("VOL002=MANAGER"), std::string::npos) << "what is on it, nobody needs";
}

// A third server borrows a drive, backs up its database to a tape of the manager and restores
// itself from there, although it starts the restore as a separate run.
TEST_F(SharedLibrary, BringsADatabaseBack)
{
    TestProgram near("korbserver", server.port + 4);
    near.prepare("FORMAT 1 log=13 1 db=13");
    near.start();
    // The manager has to know the new server and its path to a drive before that server asks for a
    // mount.
    manager.run("define server near serverpassword=near hladdress=127.0.0.1 lladdress=" + std::to_string(near.port));
    manager.run("define path near d0 srctype=server desttype=drive library=robot device=" + manager.library.drive(0));
    for (const std::string& command : {"set servername near"s, "set serverpassword near"s,
                                       "define server manager serverpassword=manager hladdress=127.0.0.1 lladdress=" +
                                           std::to_string(manager.program.port),
                                       "define library robot libtype=shared primarylibmanager=manager"s,
                                       "define devclass tapes devtype=lto library=robot"s, "register admin sue sues"s,
                                       "grant authority sue classes=system"s, "backup db devclass=tapes type=full"s})
        near.type(command);
    EXPECT_TRUE(near.says(IC_FULL_BACKUP_COMPLETE));
    near.stop();
    near.prepare("RESTORE DB TODATE=TODAY");
    near.start();
    // SUE was registered before the backup, so her login shows that the restored database is in
    // use.
    AdminClient sue(near.connect(), asAdmin("SUE"), "sues");
    EXPECT_EQ(sue.run("backup db devclass=tapes type=full wait=yes").rc, RC_OK);
}
