// What a library manager allows its clients. The test plays two library clients.
#include <thread>

#include "device/pvrmanager.h"
#include "platform/file.h"
#include "platform/socket.h"
#include "session/verbs/verbs.h"
#include "support/librarymanager.h"
#include "support/storagetest.h"

namespace
{
// The server in this process plays the library clients, and a second server, started by the member
// manager, owns the library. Plain run() commands go to the client side and manager.run() to the
// manager, so a test has to pick the right one. The usual order of calls is as(), acquire(),
// open(), close() and then the release of the mount point.
struct LibraryManager : StorageTest {
    LibraryManager()
    {
        // Members are built before this body runs, so the manager's port is already known here.
        run("define server manager serverpassword=manager hladdress=127.0.0.1 lladdress=" +
            std::to_string(manager.program.port));
    }

    // Name and password belong to the whole server, so each call changes who the server is. The
    // password always equals the name. A session that was opened earlier goes on under the name it
    // signed on with, which is why tests can hold sessions of BRANCH and OTHER side by side.
    ServerSession as(const std::string& name)
    {
        run("set servername " + name);
        run("set serverpassword " + name);
        run("update server manager forcesync=yes");
        ServerSession session;
        EXPECT_EQ(smServOpenSession({.server = "MANAGER", .mode = OpenMode::librarySharing}, session), servOk);
        return session;
    }

    // Asks for one output mount point. If none is granted, an empty token comes back, so a failed
    // test does not index an empty vector.
    static LibShareToken acquire(SmServSess& session)
    {
        std::vector<LibShareToken> tokens;
        int result = 0;
        EXPECT_EQ(smAcquireMountPoint(session, tapes, {.outputs = 1}, tokens, result), libShareOk);
        return tokens.empty() ? LibShareToken() : tokens[0];
    }

    // The name of the opened volume, or the manager's error number.
    static std::string open(SmServSess& session, const LibShareToken& token, const std::string& volume = {})
    {
        // The request is also the answer: an empty volume name asks for any scratch volume, and
        // the call fills in the name, the drive and the device.
        LibShareOpen open{.volume = volume, .writes = true};
        int result = 0;
        // Two results are kept apart here. The return value says that the exchange itself worked,
        // and result holds the manager's refusal, which becomes text such as "50".
        EXPECT_EQ(smOpenVol(session, tapes, token, open, result), libShareOk);
        if (result) return std::to_string(result);
        // Drive and device must belong together: for drive "D1" the device path has to end in
        // "drive1".
        EXPECT_EQ(open.device.substr(open.device.rfind('/') + 1), "drive" + open.drive.substr(1));
        return open.volume;
    }

    // With dismounts=false the volume stays idle in its drive for up to 60 minutes. The token is a
    // copy, so nothing the call does to its number reaches the caller. The default token serves
    // callers that close by volume name alone.
    static int close(SmServSess& session, const std::string& volume, bool dismounts, LibShareToken token = {})
    {
        return smCloseVol(session, {.volume = volume, .retentionMinutes = 60, .dismounts = dismounts, .waits = true},
                          token.number);
    }

    static inline const LibShareClass tapes{"TAPES", "ROBOT", 21};
    // The manager knows these two clients from the start, so as() may only be called with one of
    // these names.
    TestLibraryManager manager{server.port, {"BRANCH", "OTHER"}};
};
} // namespace

TEST_F(LibraryManager, GivesEachClientOnlyItsOwn)
{
    ServerSession branch = as("BRANCH");
    const LibShareToken token = acquire(*branch);
    EXPECT_EQ(open(*branch, token), "VOL000");
    EXPECT_EQ(open(*branch, token), "50"); // the mount point is in use
    // A mount point cannot be given back while a volume is open on it; after the close further
    // down the same call succeeds.
    EXPECT_EQ(smReleaseMountPoint(*branch, tapes, token), libShareRefused);

    ServerSession other = as("OTHER");
    const LibShareToken its = acquire(*other);
    // The volume exists but belongs to BRANCH, so OTHER gets an error even with a valid mount
    // point of its own.
    EXPECT_EQ(open(*other, its, "VOL000"), "3");
    // A token works only for the client it was given to. To OTHER, the token of BRANCH looks like
    // a mount point that cannot be used.
    EXPECT_EQ(open(*other, token), "50");
    EXPECT_EQ(smReleaseMountPoint(*other, tapes, token), libShareRefused);
    EXPECT_NE(close(*other, "VOL000", true, token), libShareOk);
    // For volumes of others the answer is "unknown" and not "refused", whether OTHER wants to
    // release, acquire or check them out.
    EXPECT_EQ(smReleaseSharedLibVol(*other, "ROBOT", "VOL000"), libShareUnknown);
    EXPECT_EQ(smAcquireSharedLibVol(*other, "ROBOT", "VOL000"), libShareUnknown);
    EXPECT_EQ(smCheckoutSharedLibVol(*other, "ROBOT", "VOL000", {}), libShareUnknown);
    // This succeeds because it concerns only the caller's own drives. The owner list below shows
    // that BRANCH has lost nothing.
    EXPECT_EQ(smReleaseAllSharedDrives(*other, "ROBOT"), libShareOk);
    // The list has one "volume=owner" entry for each owned volume, each followed by a space.
    // Scratch volumes do not appear in it.
    EXPECT_EQ(manager.owners(), "VOL000=BRANCH ");

    EXPECT_EQ(close(*branch, "VOL000", true, token), libShareOk);
    EXPECT_EQ(smReleaseMountPoint(*branch, tapes, token), libShareOk);
    // The token is spent after its first release.
    EXPECT_EQ(smReleaseMountPoint(*branch, tapes, token), libShareRefused);
    EXPECT_EQ(smReleaseSharedLibVol(*branch, "ROBOT", "VOL000"), libShareOk);
    // The volume may become scratch only after the reply to the release, so the list is polled.
    EXPECT_TRUE(untilTrue([this] { return manager.owners().empty(); }));
}

TEST_F(LibraryManager, GivesVolumesToTheNewNameOfAClient)
{
    {
        // The block ends this session before the volume changes hands.
        ServerSession branch = as("BRANCH");
        const LibShareToken token = acquire(*branch);
        EXPECT_EQ(open(*branch, token), "VOL000");
        EXPECT_EQ(close(*branch, "VOL000", true, token), libShareOk);
        EXPECT_EQ(smReleaseMountPoint(*branch, tapes, token), libShareOk);
    }
    const std::string giveTo = "update libvolume robot vol000 status=private owner=";
    manager.run("define server third serverpassword=third hladdress=127.0.0.1 lladdress=1");
    // Being defined as a server is not enough to become an owner, and the manager cannot be named
    // either. Both attempts must leave the volume with BRANCH.
    for (const char* const server : {"third", "manager"}) EXPECT_EQ(manager.run(giveTo + server).rc, RC_INVALIDUSE);
    EXPECT_EQ(manager.owners(), "VOL000=BRANCH ");
    EXPECT_EQ(manager.run(giveTo + "other").rc, RC_OK);
    EXPECT_EQ(manager.owners(), "VOL000=OTHER ");
    ServerSession other = as("OTHER");
    // Opening by name is the proof, since a volume of another owner would give "3" as in the first
    // test.
    EXPECT_EQ(open(*other, acquire(*other), "VOL000"), "VOL000");
}

TEST_F(LibraryManager, GivesOutADriveThatHasFailedLast)
{
    ServerSession branch = as("BRANCH");
    const LibShareToken token = acquire(*branch);
    // The request lives outside the loop, so the volume name filled in by the first round asks for
    // the same volume in the later ones.
    LibShareOpen open{.writes = true};
    std::string failed;
    // With two drives, if D0 fails in the first round, the second and the third must both get D1.
    // Strict turns would return to D0 in the third round, so two good rounds are needed.
    for (const bool fails : {true, false, false}) { // drives are used in turn, but not the one that has failed
        int result = 0;
        ASSERT_EQ(smOpenVol(*branch, tapes, token, open, result), libShareOk);
        EXPECT_NE(open.drive, failed);
        if (fails) failed = open.drive;
        // The call needs a variable for the number. A fresh copy in each round keeps the token as
        // it was acquired.
        std::uint32_t number = token.number;
        EXPECT_EQ(smCloseVol(*branch,
                             {.volume = open.volume, .dismounts = true, .waits = true, .hasDriveFailed = fails},
                             number),
                  libShareOk);
    }
}

TEST_F(LibraryManager, GivesOutAgainWhatCameInWithData)
{
    ServerSession branch = as("BRANCH");
    const LibShareToken token = acquire(*branch);
    EXPECT_EQ(open(*branch, token), "VOL000");
    // The medium is overwritten in the drive behind the manager's back, so it carries data that
    // neither the manager nor the client has written.
    manager.library.writeAsOther(manager.driveOf("VOL000"), "VOL000");
    EXPECT_EQ(close(*branch, "VOL000", true, token), libShareOk);
    for (const std::string volume : {"VOL000", "VOL001", "VOL002"}) // to the shelf
        manager.run("checkout libvolume robot " + volume + " remove=no checklabel=no");
    EXPECT_TRUE(untilTrue([this] { return manager.run("query libvolume").rc == RC_NOTFOUND; }));
    // All three come back as private. VOL000 must return to its former owner, while the two
    // without one fall to the manager.
    manager.run("checkin libvolume robot search=yes checklabel=barcode status=private");
    EXPECT_TRUE(untilTrue([this] { return manager.owners() == "VOL000=BRANCH VOL001=MANAGER VOL002=MANAGER "; }));
    EXPECT_EQ(smReleaseSharedLibVol(*branch, "ROBOT", "VOL000"), libShareOk);
    EXPECT_TRUE(untilTrue([this] { return manager.owners() == "VOL001=MANAGER VOL002=MANAGER "; }));
    // The other two are private, so VOL000 is the only scratch volume left. It must be mounted in
    // spite of the data on it.
    EXPECT_EQ(open(*branch, token), "VOL000");
}

// A library client that waits for a volume from outside the library keeps its other drive. So it gets the next free
// drive, before a client that needs two.
TEST_F(LibraryManager, ServesFirstWhoseVolumePeopleHaveBrought)
{
    ServerSession other = as("OTHER"), branch = as("BRANCH");
    const LibShareToken from = acquire(*branch), to = acquire(*branch);
    EXPECT_EQ(open(*branch, to), "VOL000");
    // VOL001 leaves the inventory but stays in the library, so the later checkin can find it
    // again.
    manager.run("checkout libvolume robot VOL001 remove=no checklabel=no");
    EXPECT_TRUE(untilTrue([this] { return manager.run("query libvolume robot VOL001").rc == RC_NOTFOUND; }));
    // Counts the manager's sessions that wait for media. The test uses it to fix the order in
    // which the two clients queue up.
    const auto await = [this](const std::string& count) {
        const std::string waiting = "select count(*) from sessions where state='MediaW'";
        EXPECT_TRUE(
            untilTrue([&] { return manager.run(waiting).rows == std::vector<std::vector<std::string>>{{count}}; }));
    };
    // BRANCH holds one drive with VOL000 and waits here for VOL001. Only after that has come does
    // it close both volumes and release both mount points.
    std::thread copies([&] {
        EXPECT_EQ(open(*branch, from, "VOL001"), "VOL001");
        for (const std::string volume : {"VOL000", "VOL001"}) EXPECT_EQ(close(*branch, volume, true), libShareOk);
        for (const LibShareToken& token : {from, to}) EXPECT_EQ(smReleaseMountPoint(*branch, tapes, token), libShareOk);
    });
    await("1");
    // OTHER asks for both drives at once, which it cannot have before BRANCH has finished.
    std::thread needsBoth([&other] {
        std::vector<LibShareToken> tokens;
        int result = 0;
        EXPECT_EQ(smAcquireMountPoint(*other, tapes, {.outputs = 2, .waits = true}, tokens, result), libShareOk);
        EXPECT_EQ(tokens.size(), 2u);
    });
    // The checkin may come only when both clients wait, or the test would not show who is served
    // first. If the free drive were kept for OTHER, BRANCH could never finish and neither thread
    // would end.
    await("2");
    manager.run("checkin libvolume robot search=yes checklabel=barcode status=private");
    copies.join();
    needsBoth.join();
}

// After RESTORE DB it does not know that it has ever mounted the volume.
TEST_F(LibraryManager, GivesOutAgainWhatAnAuditHasClaimed)
{
    // The medium is written without any mount by the manager and then returned to its slot, so the
    // manager's records say nothing of the data.
    manager.library.carry("VOL000", "slot0", "drive0");
    manager.library.writeAsOther("drive0", "VOL000");
    manager.library.carry("VOL000", "drive0", "slot0");
    ServerSession branch = as("BRANCH");
    // As an audit would, the client claims the volume by name without mounting it, and then gives
    // it back.
    EXPECT_EQ(smAcquireSharedLibVol(*branch, "ROBOT", "VOL000"), libShareOk);
    EXPECT_EQ(smReleaseSharedLibVol(*branch, "ROBOT", "VOL000"), libShareOk);
    EXPECT_TRUE(untilTrue([this] { return manager.owners().empty(); }));
    for (const std::string volume : {"VOL002", "VOL001"}) // those that were used less would come first
        manager.run("update libvolume robot " + volume + " status=private");
    // With the other two private, no name is needed to get VOL000, and its data must not keep it
    // from being mounted.
    EXPECT_EQ(open(*branch, acquire(*branch)), "VOL000");
}

// An idle volume stays in its drive for its client, until somebody else needs the drive.
TEST_F(LibraryManager, FetchesIdleVolumesForOthers)
{
    ServerSession branch = as("BRANCH");
    const LibShareToken token = acquire(*branch);
    EXPECT_EQ(open(*branch, token), "VOL000");
    EXPECT_EQ(close(*branch, "VOL000", false, token), libShareOk);
    const std::string drive = manager.driveOf("VOL000");
    // An idle volume does not occupy the mount point, so the same token can open it again, and the
    // manager leaves it where it is.
    EXPECT_EQ(open(*branch, token, "VOL000"), "VOL000");
    EXPECT_EQ(manager.driveOf("VOL000"), drive);
    EXPECT_EQ(close(*branch, "VOL000", false, token), libShareOk);
    EXPECT_EQ(open(*branch, token), "VOL001");
    // VOL001 is open in one drive and VOL000 idle in the other. The backup needs a drive, so the
    // idle volume has to go.
    EXPECT_EQ(manager.run("backup db devclass=tapes type=full wait=yes").rc, RC_OK);
    // Losing its drive does not change the owner: VOL000 is still BRANCH's.
    EXPECT_EQ(manager.owners(), "VOL000=BRANCH VOL001=BRANCH VOL002=MANAGER ");
    EXPECT_EQ(manager.driveOf("VOL000"), "");
    EXPECT_NE(manager.driveOf("VOL001"), "");
}

TEST_F(LibraryManager, PutsItsOwnVolumesAwayWhileAClientIsSilent)
{
    ServerSession branch = as("BRANCH");
    LibShareToken token = acquire(*branch);
    Socket silent;
    // This socket listens but never accepts, so a connection to it is made and then gets no
    // answer.
    EXPECT_EQ(silent.listen(0), 0);
    EXPECT_EQ(manager.run("update server branch lladdress=" + std::to_string(silent.port())).rc, RC_OK);
    // Without retention the manager's own volume is due to leave its drive as soon as the backup
    // is done.
    EXPECT_EQ(manager.run("update devclass tapes mountretention=0").rc, RC_OK);
    EXPECT_EQ(open(*branch, token), "VOL000");
    EXPECT_EQ(smCloseVol(*branch, {.volume = "VOL000"}, token.number), libShareOk);
    EXPECT_EQ(manager.run("backup db devclass=tapes type=full wait=yes").rc, RC_OK);
    // The manager must not get stuck on the silent client: its own VOL001 leaves the drive while
    // VOL000 is still in the other one.
    EXPECT_TRUE(untilTrue([this] { return manager.driveOf("VOL001").empty(); }));
    EXPECT_NE(manager.driveOf("VOL000"), "");
}

TEST_F(LibraryManager, MountsIdleVolumesWhereTheirClientReachesThem)
{
    ServerSession branch = as("BRANCH");
    const LibShareToken token = acquire(*branch);
    EXPECT_EQ(open(*branch, token), "VOL000");
    std::uint32_t idle = token.number;
    EXPECT_EQ(smCloseVol(*branch, {.volume = "VOL000", .retentionMinutes = 60, .needsCleaning = true}, idle),
              libShareOk);
    const std::string drive = manager.driveOf("VOL000");
    // The number in "drive0" gives the name of the path, d0. Without this path BRANCH can no
    // longer use the drive in which its volume lies idle.
    EXPECT_EQ(manager.run("delete path branch d" + drive.substr(5) + " srctype=server desttype=drive library=robot").rc,
              RC_OK);
    EXPECT_EQ(open(*branch, token, "VOL000"), "VOL000");
    // Reopening therefore has to move the volume to the other drive instead of handing out the one
    // it is in.
    EXPECT_NE(manager.driveOf("VOL000"), drive);
    EXPECT_EQ(manager.run("select msgno from actlog where msgno=8907").rc, RC_NOTFOUND); // no cleaning was tried
}

// While a client writes, its manager can be halted and started again. The drive stays the client's until the client
// itself restarts.
TEST_F(LibraryManager, KeepsDrivesOfClientsOverARestart)
{
    // The session ends with the lambda, before the manager stops. Only the token is kept, as a
    // client would keep it.
    const LibShareToken token = [this] {
        ServerSession branch = as("BRANCH");
        const LibShareToken acquired = acquire(*branch);
        EXPECT_EQ(open(*branch, acquired), "VOL000");
        return acquired;
    }();
    const std::string drive = manager.driveOf("VOL000");
    EXPECT_NE(drive, "");
    manager.stop();
    manager.start();
    EXPECT_EQ(manager.run("backup db devclass=tapes type=full wait=yes").rc, RC_OK); // uses the other drive
    EXPECT_EQ(manager.driveOf("VOL000"), drive);

    ServerSession branch = as("BRANCH");
    // The client tells the restarted manager that it still uses the drive. This protects the drive
    // from the next release of all drives, but only from that one.
    EXPECT_EQ(smConfirmMountPoint(*branch, tapes, token, "D0", "VOL000"), libShareOk);
    EXPECT_EQ(smReleaseAllSharedDrives(*branch, "ROBOT"), libShareOk);
    EXPECT_EQ(manager.driveOf("VOL000"), drive);
    // No mount point was confirmed since the last call, as after a restart of the client.
    EXPECT_EQ(smReleaseAllSharedDrives(*branch, "ROBOT"), libShareOk);
    EXPECT_EQ(manager.driveOf("VOL000"), "");
    // The first 14 characters are just the entry "VOL000=BRANCH ". What follows is cut off because
    // the manager's backup has taken a volume as well.
    EXPECT_EQ(manager.owners().substr(0, 14), "VOL000=BRANCH ");
}

TEST_F(LibraryManager, AuditsOnceItsStartHasLookedAtAllDrives)
{
    {
        ServerSession branch = as("BRANCH");
        EXPECT_EQ(open(*branch, acquire(*branch)), "VOL000");
    }
    // The library has two drives, so this is the one without VOL000.
    const std::string other = manager.driveOf("VOL000") == "drive0" ? "drive1" : "drive0";
    manager.stop();
    // While the manager is down, a volume gets into a drive that its records show as empty.
    manager.library.carry("VOL001", "slot1", other);
    {
        File user;
        ASSERT_EQ(user.open(manager.library.folder / other, fileRead), 0);
        // The lock makes the drive look busy, so the start cannot finish with it before this block
        // ends. The audit is accepted in the meantime but has to wait.
        ASSERT_TRUE(user.lock());
        manager.start();
        EXPECT_EQ(manager.run("audit library robot").rc, RC_OK);
        pkDelayThread(1500); // the audit looks for idle volumes while it waits
    }
    EXPECT_TRUE(untilTrue([this] { return manager.run("query process").rc == RC_NOTFOUND; }));
    // The joined text is empty only if neither volume is in a drive.
    EXPECT_EQ(manager.driveOf("VOL000") + manager.driveOf("VOL001"), "");
}

// If a client ends right after a scratch volume was mounted for it, the client does not know the volume later.
TEST_F(LibraryManager, TakesNewVolumesBackThatTheirOwnerDoesNotKnow)
{
    ServerSession branch = as("BRANCH");
    const LibShareToken token = acquire(*branch);
    EXPECT_EQ(open(*branch, token), "VOL000");
    EXPECT_EQ(close(*branch, "VOL000", false, token), libShareOk);
    EXPECT_EQ(open(*branch, token, "VOL000"), "VOL000"); // from now on the client knows the volume
    // VOL001 is opened just once, on a second mount point, so nothing shows yet that the client
    // knows it.
    EXPECT_EQ(open(*branch, acquire(*branch)), "VOL001");
    EXPECT_EQ(manager.owners(), "VOL000=BRANCH VOL001=BRANCH ");
    // The client gives up all drives. VOL001 becomes scratch again, but VOL000 stays private
    // because it was asked for by name.
    EXPECT_EQ(smReleaseAllSharedDrives(*branch, "ROBOT"), libShareOk);
    EXPECT_TRUE(untilTrue([this] { return manager.owners() == "VOL000=BRANCH "; }));

    // From here on the client has a library and a pool of its own, so it can know volumes that it
    // has opened only once.
    run("define library robot libtype=shared primarylibmanager=manager");
    run("define devclass tapes devtype=lto library=robot");
    run("define stgpool tapepool tapes maxscratch=0");
    EXPECT_EQ(open(*branch, acquire(*branch)), "VOL002"); // the least used scratch volume
    // VOL002 now stands in the client's own pool. The manager has seen no more of it than of
    // VOL001, so only the client's knowledge can make the difference below.
    run("define volume tapepool VOL002");
    EXPECT_EQ(open(*branch, acquire(*branch)), "VOL001");
    EXPECT_EQ(smReleaseAllSharedDrives(*branch, "ROBOT"), libShareOk);
    EXPECT_TRUE(untilTrue([this] { return manager.owners() == "VOL000=BRANCH VOL002=BRANCH "; }));
}

// Older clients have no mount points.
TEST_F(LibraryManager, MountsVolumesForOlderClients)
{
    using namespace vb::MountVolumeVerb;
    ServerSession branch = as("BRANCH");
    VerbBuilder mount(VB_MountVolumeVerb);
    // No mount point is acquired first. The request names the drives itself, so VOL000 must end up
    // in D1 and nowhere else.
    mount.set(version, 1).set(library, "ROBOT").set(driveList, "D1").set(mountMode, 1).set(useCode, 1);
    ASSERT_TRUE(branch->send(mount));
    const Verb mounted = branch->receive(VB_MountVolumeRespVerb);
    EXPECT_EQ(mounted[vb::MountVolumeRespVerb::volume], "VOL000");
    EXPECT_EQ(mounted[vb::MountVolumeRespVerb::drive], "D1");
    // The answer comes in two verbs, and both have to be read before the session is used again.
    EXPECT_EQ(branch->receive(VB_EndTxn)[vb::EndTxn::reason], 0);
    EXPECT_EQ(manager.driveOf("VOL000"), "drive1");

    // OTHER goes first, while there is still a mounted volume to protect. Its dismount must leave
    // VOL000 in drive1, and the one by BRANCH must empty the drive.
    for (const auto& [server, left] : {std::pair("OTHER", "drive1"), std::pair("BRANCH", "")}) {
        ServerSession session = as(server);
        VerbBuilder dismount(VB_DismountVolumeVerb);
        dismount.set(vb::DismountVolumeVerb::library, "ROBOT")
            .set(vb::DismountVolumeVerb::volume, "VOL000")
            .set(vb::DismountVolumeVerb::drive, "D1");
        ASSERT_TRUE(session->send(dismount));
        EXPECT_EQ(session->receive(VB_EndTxn)[vb::EndTxn::reason], 0); // OTHER's request changes nothing
        EXPECT_EQ(manager.driveOf("VOL000"), left);
    }
}
