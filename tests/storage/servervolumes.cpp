// Device classes of the type SERVER: one server is in this process, the other one keeps the volumes.
#include <thread>

#include "accounts/tables.h"
#include "bitfile/bf.h"
#include "command/command.h"
#include "device/pvr.h"
#include "messages/admin.h"
#include "messages/log.h"
#include "messages/session.h"
#include "messages/storage.h"
#include "platform/clock.h"
#include "platform/pointcontrol.h"
#include "process/process.h"
#include "session/volumes/reconcile.h"
#include "session/volumes/volumesession.h"
#include "support/adminclient.h"
#include "support/program.h"
#include "support/server.h"

namespace
{
// Computes the test data from the object and the place, so that a reader can check any range
// without a stored copy. The cast keeps the low eight bits after the shift: for object 1 and place
// 1 the result is 187.
std::byte byteAt(std::uint64_t object, std::uint64_t place)
{
    return static_cast<std::byte>((place * 2'654'435'761U + object * 97) >> 13);
}

// Runs two servers: alpha inside this process, and far as a program of its own that keeps alpha's
// volumes as archived objects. The static helpers store and read directly in alpha, run sends
// commands to alpha, and joe asks far what it really holds. Most tests compare these two views
// after something has gone wrong between them.
class ServerVolumes : public testing::Test
{
protected:
    ServerVolumes()
    {
        far.prepare("FORMAT 1 log=33 1 db=33");
        far.start();
        // The node that alpha will sign on as must exist at the other server first, with the
        // password that the server definition below uses. joe has to be registered before the
        // grant.
        for (const char* command :
             {"register node alpha alphas type=server", "define volume archivepool keep formatsize=80",
              "register admin joe joes", "grant authority joe classes=system"})
            far.type(command);
        EXPECT_TRUE(far.says(ADM_VOL_STORAGE_DEFINED) && far.says(ADM_AUTH_GRANTED));
        joe = std::make_unique<AdminClient>(far.connect(), asAdmin("JOE"), "joes");
        alpha.addSystemAdmin("ADMIN", "admin");
        admin = std::make_unique<AdminClient>(alpha.connect(), asAdmin("ADMIN"), "admin");
        run("set servername alpha");
        // A grace period of 0 lets the next expiration at the other server delete a volume that
        // was given up. One test raises it to see the object stay.
        run("define server far nodename=alpha password=alphas hladdress=127.0.0.1 delgraceperiod=0 "
            "validateprotocol=all lladdress=" +
            std::to_string(far.port));
        // With 30 MB a volume holds one object of 20 MB but not two, which several tests use to
        // get a new volume. The short retry interval keeps tests of broken sessions quick.
        run("define devclass remote devtype=server servername=far maxcapacity=30m mountlimit=2 retryinterval=1");
        run("define stgpool farpool remote maxscratch=9");
    }
    // Held or failing points would otherwise act in the next test as well.
    ~ServerVolumes() override { pointsForget(); }

    AdminReply run(const std::string& command, int rc = RC_OK)
    {
        AdminReply reply = admin->run(command);
        EXPECT_EQ(reply.rc, rc) << command << "\n" << reply.text;
        return reply;
    }
    // Takes the first column of the first row, so the query must find something.
    std::string select(const std::string& what) { return run("select " + what).rows.at(0).at(0); }

    // Bypasses client sessions and calls the storage of the server in this process. The source
    // makes the data as it is asked for and reports 0 bytes once the size is reached.
    static BfRc store(std::uint64_t id, std::uint64_t size, bool isKept = true)
    {
        BfSession session;
        TmTxn txn(HERE);
        std::uint64_t at = 0;
        const BfSource source = [&](std::span<std::byte> buffer, std::size_t& received) {
            received = std::min<std::uint64_t>(buffer.size(), size - at);
            for (std::size_t i = 0; i < received; i++) buffer[i] = byteAt(id, at++);
            return 0;
        };
        BfRc rc = bfCreate(session, txn, {id, size, 1, 1, "FARPOOL", false}, source);
        if (!rc) rc = bfEndObject(session, txn);
        // Returning here leaves the transaction without an end, so it aborts and the object is
        // undone.
        if (!isKept) return rc;
        return rc || txn.end() == tmOk ? rc : bfInternal;
    }
    static std::uint64_t countSound(std::uint64_t id, BfRange range = {}) // how many bytes are read until one is wrong
    {
        BfSession session;
        std::uint64_t at = range.offset;
        // A nonzero result from the callback stops the reading at the first byte that differs from
        // the pattern. The count starts at the range's offset, because the pattern depends on the
        // place within the whole object.
        const BfRc rc = bfRtrv(session, id, range, {[&](std::span<const std::byte> data) {
                                   for (const std::byte one : data)
                                       if (one != byteAt(id, at++)) return 1;
                                   return 0;
                               }});
        EXPECT_EQ(rc, bfOk);
        return at - range.offset;
    }
    static void awaitProcesses()
    {
        EXPECT_TRUE(untilTrue([] {
            ProcInfo process;
            return !procNextInfo(1, process);
        }));
    }
    void reconcile(const std::string& operands = "")
    {
        // Drops earlier messages, so that both the wait below and the counts a test makes
        // afterwards concern this run alone.
        alpha.forget();
        run("reconcile volumes " + operands);
        EXPECT_TRUE(alpha.says(ADM_RECONCILE_ENDED));
        awaitProcesses();
    }
    // Asks the other server, where a volume consists of archived objects of the node ALPHA. The
    // condition is appended to the query as it is and has to begin with its own "and".
    std::string countThere(const std::string& condition = "")
    {
        return joe->run("select count(*) from archives where node_name='ALPHA'" + condition).rows.at(0).at(0);
    }

    // The order of the members matters: the other server's port is derived from alpha's, and the
    // clients come last so that they are destroyed before the servers they are connected to.
    TestServer alpha;
    TestProgram far{"korbserver", alpha.port + 2};
    std::unique_ptr<AdminClient> joe, admin;
};
} // namespace

TEST(VolumesThere, AreFoundFromTheirObjectsInAnyOrder)
{
    // The number is the object's position in its volume, while first names the volume. The count
    // of objects is given with the first object and is 0 in the others.
    const auto object = [](std::uint64_t id, int number, std::uint64_t first, std::uint64_t count = 0) {
        VolumeObject one{id, 1, 1, "KORB/V" + std::to_string(first), "BFS.OBJ." + std::to_string(number)};
        one.info = {.size = 10, .first = first, .count = count};
        return one;
    };
    VolumeObject undone = object(9, 2, 1);
    undone.info.isMarked = true;
    const std::vector<ReconcileVolume> volumes =
        smGroupVolumes({object(3, 3, 1), undone, object(5, 2, 4), object(1, 1, 1, 3), object(2, 2, 1),
                        object(7, 1, 7, 2), object(4, 1, 4, 2), object(12, 2, 11)});
    std::string found;
    for (const ReconcileVolume& one : volumes)
        found += one.name + (one.isMarked ? "-" : "") + (one.isWhole ? "+" : "?") + std::to_string(one.size) + " ";
    // A plus means whole, a question mark incomplete, a minus marked for deletion. V1 has objects
    // 1 to 3 of 3, in all 30 bytes; its marked object is listed apart. V7 has one of two, and V11
    // lacks its first object. The names are ordered as text, so V11 comes before V4.
    EXPECT_EQ(found, "V1+30 V1-?10 V11?10 V4+20 V7?10 ");
}

TEST_F(ServerVolumes, GiveBackWhatTheyWereGiven)
{
    static constexpr std::uint64_t large = 20 << 20;
    ASSERT_EQ(store(1, 1000), bfOk);
    ASSERT_EQ(store(2, large), bfOk); // several objects on the other server
    // The aborted store lies between two kept ones on the same volume. The object after it must be
    // found in spite of the gap.
    EXPECT_EQ(store(3, 400'000, false), bfOk);
    ASSERT_EQ(store(4, 300'000), bfOk);
    EXPECT_EQ(countSound(1), 1000u);
    EXPECT_EQ(countSound(2), large);
    // Starts 17 MB into the object, which tests finding the right one of the objects that make up
    // the volume without reading from the beginning.
    EXPECT_EQ(countSound(2, {17 << 20, 5000}), 5000u);
    EXPECT_EQ(countSound(4), 300'000u);
    EXPECT_EQ(alpha.count(SS_SCRATCH_VOL_DEFINED), 1u);

    // The first volume already holds more than 20 of its 30 MB, so this object needs a second one.
    ASSERT_EQ(store(5, large), bfOk);
    EXPECT_EQ(alpha.count(SS_SCRATCH_VOL_DEFINED), 2u);
    EXPECT_EQ(countSound(5), large);
    alpha.halt();
    alpha.start();
    // The old client's session ended with the server, so a new one is needed.
    admin = std::make_unique<AdminClient>(alpha.connect(), asAdmin("ADMIN"), "admin");
    EXPECT_EQ(countSound(5), large);
    ASSERT_EQ(store(6, 1000), bfOk);
    EXPECT_EQ(countSound(6), 1000u);
    // Puts the last store clearly before the beginning of the comparison.
    clockJump(5);
    reconcile();
    EXPECT_EQ(alpha.troubles(), "");
    EXPECT_TRUE(run("show virtvol far").text.find("BFS.OBJ.2") != std::string::npos);
}

TEST_F(ServerVolumes, AreDeletedThereToo)
{
    ASSERT_EQ(store(1, 300'000), bfOk);
    const std::string volume = select("volume_name from volumes where devclass_name='REMOTE'");
    EXPECT_EQ(volume.substr(0, 8), "FAR.BFS.");
    EXPECT_EQ(countThere(), "1");
    // The other server must not let its administrator rename the file space that holds the
    // volumes.
    EXPECT_EQ(joe->run("rename filespace alpha KORB.SERVER /other").rc, RC_INVALIDUSE);
    // Destroys an object and follows its volume on both sides: the scratch volume goes here at the
    // commit, the object there is then marked, and the expiration there deletes it if the grace
    // period allows. The wait for the mark matters, as an expiration run too early would find
    // nothing to delete.
    const auto giveUp = [this](std::uint64_t id) {
        TmTxn txn(HERE);
        alpha.forget();
        EXPECT_EQ(bfDestroy(txn, id, false), bfOk);
        EXPECT_EQ(txn.end(), tmOk);
        EXPECT_TRUE(alpha.says(SS_SCRATCH_VOL_DELETED));
        EXPECT_TRUE(untilTrue([this] { return run("show virtvol far").text.find("TRUE") != std::string::npos; }));
        joe->run("expire inventory wait=yes");
    };
    // Holds the audit after it has begun, so that the volume disappears while it is being
    // examined.
    pointHold("adm.auditvol");
    run("audit volume " + volume);
    ASSERT_TRUE(pointAwait("adm.auditvol"));
    giveUp(1);
    pointRelease("adm.auditvol");
    EXPECT_TRUE(alpha.says(ADM_AUDITVOL_LOGICAL_ENDED_NOFIX)); // a volume that has gone meanwhile holds nothing
    EXPECT_EQ(countThere(), "0");
    // With seven days of grace the object is marked but survives the expiration, hence the count
    // of 1 below.
    run("update server far delgraceperiod=7");
    ASSERT_EQ(store(2, 1000), bfOk);
    giveUp(2);
    EXPECT_EQ(countThere(), "1");
    run("delete server far", RC_INUSE);
}

TEST_F(ServerVolumes, AreDeletedThereLaterIfThisServerHasForgottenThem)
{
    ASSERT_EQ(store(1, 300'000), bfOk);
    joe.reset();
    // With the other server down, the deletion succeeds here but cannot be passed on. alpha
    // reports this once by the time it halts, and after the restart nothing in its database refers
    // to the object.
    far.stop();
    {
        TmTxn txn(HERE);
        EXPECT_EQ(bfDestroy(txn, 1, false), bfOk);
        EXPECT_EQ(txn.end(), tmOk);
    }
    EXPECT_TRUE(alpha.says(SS_SCRATCH_VOL_DELETED));
    admin.reset();
    alpha.halt();
    EXPECT_EQ(alpha.count(SESS_VVOL_NOT_DELETED), 1u);
    far.start();
    alpha.start();
    joe = std::make_unique<AdminClient>(far.connect(), asAdmin("JOE"), "joes");
    admin = std::make_unique<AdminClient>(alpha.connect(), asAdmin("ADMIN"), "admin");
    EXPECT_EQ(countThere(), "1");
    // The comparison finds an object there without a volume here and, with fix=yes, has it
    // deleted. The expiration at the other server then removes it.
    reconcile("fix=yes");
    EXPECT_EQ(alpha.count(ADM_RECONCILE_VOLUME_NOLOCAL), 1u);
    joe->run("expire inventory wait=yes");
    EXPECT_EQ(countThere(), "0");
}

TEST_F(ServerVolumes, OutliveTheSessionsThatWriteAndReadThem)
{
    ASSERT_EQ(store(1, 300'000), bfOk);
    for (const char* const place : {"volume.sent", "volume.committed"}) {
        // Breaks the session once, either after the data is sent or after it is committed. In the
        // second case the data has already arrived, so the retry has to notice that instead of
        // storing it again.
        pointFail(place, 1);
        alpha.forget();
        // The ninth character of the name serves as the object's id: 'e' gives 101 and 'o' gives
        // 111. The ids thus differ from each other and from the small ones used elsewhere in the
        // test.
        ASSERT_EQ(store(place[8] + 0U, 500'000), bfOk) << place;
        EXPECT_EQ(alpha.count(SESS_VVOL_RETRY_SUCCESS), 1u);
        EXPECT_EQ(countSound(place[8] + 0U), 500'000u);
    }
    joe->run("expire inventory wait=yes");
    EXPECT_EQ(countThere(), "3"); // no object is stored twice

    joe.reset();
    far.stop();
    // This store begins while the other server is down and must keep trying until it is back.
    std::thread other([] { EXPECT_EQ(store(5, 1000), bfOk); });
    far.start(); // not in `other`: this server would end with that thread
    other.join();
    // Without a retry period a store fails at once when the server cannot be reached. The last
    // line checks that such an outage does not change the volume's access.
    run("update devclass remote retryperiod=0");
    far.stop();
    EXPECT_EQ(store(6, 1000), bfUnavailable);
    far.start();
    EXPECT_TRUE(untilTrue([] { return store(7, 1000) == bfOk; }));
    EXPECT_EQ(countSound(1), 300'000u);
    EXPECT_EQ(select("access from volumes where devclass_name='REMOTE'"), "READWRITE");
}

TEST_F(ServerVolumes, AreReconciledOnBothSides)
{
    ASSERT_EQ(store(1, 300'000), bfOk);
    run("backup db devclass=remote type=full");
    EXPECT_TRUE(alpha.says(IC_FULL_BACKUP_COMPLETE));
    awaitProcesses();
    const std::string volume = select("volume_name from volumes where devclass_name='REMOTE'");
    EXPECT_EQ(select("location from volhistory where type='BACKUPFULL'"), "FAR");

    run("update devclass remote prefix=other");
    clockJump(-60); // the backup seems to be made after the comparison has begun
    reconcile("fix=yes");
    EXPECT_GE(alpha.count(ADM_RECONCILE_VOLUME_ATTR), 1u);
    // Together with the step back of 60 seconds this leaves the clock 5 seconds ahead, so both
    // volumes are now older than the comparison.
    clockJump(65);
    run("update devclass remote prefix=third");
    // Without fix=yes the wrong prefixes of the pool's volume and the backup are reported but left
    // alone. The next run renames both, and the object must still be readable under the new name.
    reconcile();
    EXPECT_EQ(alpha.count(ADM_RECONCILE_VOLUME_PREFIX), 2u);
    reconcile("fix=yes");
    EXPECT_EQ(alpha.count(ADM_RECONCILE_VOLUME_RENAME), 2u);
    EXPECT_EQ(countSound(1), 300'000u);
    // Removes everything that the other server keeps for alpha. The comparison must then mark the
    // pool's volume unavailable and notice the lost backup, and later stores must get a new
    // volume.
    joe->run("delete filespace alpha KORB.SERVER type=server wait=yes");
    EXPECT_EQ(joe->run("query filespace alpha").rc, RC_NOTFOUND);
    reconcile("fix=yes");
    EXPECT_EQ(alpha.count(ADM_RECONCILE_VOLUME_NOREMOTE), 1u);
    EXPECT_EQ(alpha.count(ADM_RECONCILE_HISTORY_LOST), 1u);
    EXPECT_EQ(select("access from volumes where volume_name='" + volume + "'"), "UNAVAILABLE");
    ASSERT_EQ(store(2, 1000), bfOk);
    EXPECT_EQ(countSound(2), 1000u);
}

TEST_F(ServerVolumes, AreFoundIncompleteWhenTheOtherDatabaseWentBack)
{
    // An assertion that fails in here leaves only the lambda, not the test.
    const auto storeAll = [](std::initializer_list<std::uint64_t> ids) {
        for (const std::uint64_t id : ids) ASSERT_EQ(store(id, 1000), bfOk);
    };
    storeAll({1});
    joe->run("define devclass safe devtype=file directory=.");
    EXPECT_EQ(joe->run("backup db devclass=safe type=full wait=yes").rc, RC_OK);
    // These objects and alpha's backup are newer than the other server's own backup. Restoring
    // that one makes it forget them, while alpha still believes that they exist.
    storeAll({2, 3, 4});
    run("backup db devclass=remote type=full wait=yes");
    joe.reset();
    far.stop();
    far.prepare("RESTORE DB TODATE=TODAY");
    far.start();
    storeAll({5}); // the other server does not notice that objects are missing before this one
    clockJump(5);
    reconcile("fix=yes");
    EXPECT_EQ(alpha.count(ADM_RECONCILE_VOLUME_SIZE), 1u);
    EXPECT_EQ(alpha.count(ADM_RECONCILE_HISTORY_LOST), 1u);
    EXPECT_EQ(countSound(5), 1000u);

    const std::string volume = select("volume_name from volumes where devclass_name='REMOTE'");
    // The delay keeps the volume as pending once it is empty. Without it the volume would be
    // deleted and there would be nothing left to compare.
    run("update stgpool farpool reusedelay=1");
    // An error is expected because the lost objects cannot be read. They are destroyed afterwards,
    // so that nothing remains on the volume.
    run("move data " + volume + " wait=yes", RC_ERROR);
    for (const std::uint64_t lost : {2, 3, 4}) {
        TmTxn txn(HERE);
        EXPECT_EQ(bfDestroy(txn, lost, false), bfOk);
        EXPECT_EQ(txn.end(), tmOk);
    }
    run("backup db devclass=remote type=full wait=yes");
    run("delete volhistory type=dbbackup todate=today");
    clockJump(5);
    reconcile("fix=yes");
    EXPECT_EQ(select("status from volumes where volume_name='" + volume + "'"), "PENDING");
    EXPECT_EQ(alpha.troubles(), ""); // the volume is empty, and stays on both sides
    EXPECT_EQ(countSound(5), 1000u);
}

TEST_F(ServerVolumes, AreFoundUnderEachNameOfTheNodeThere)
{
    std::uint64_t stored = 0;
    std::string before = "alpha";
    run("update devclass remote mountretention=0"); // an open session keeps the node's name
    for (const std::string name : {"omega", "beta", "gamma"}) {
        ASSERT_EQ(store(++stored, 20 << 20), bfOk); // the volumes have room for one
        ASSERT_TRUE(untilTrue([&] { return joe->run("rename node " + before + " " + name).rc == RC_OK; }));
        run("update server far nodename=" + name);
        // The earlier volumes were stored while the node had other names. They must be found under
        // the present name too, so all objects so far are read again after each renaming.
        for (std::uint64_t id = 1; id <= stored; id++) EXPECT_EQ(countSound(id), 20U << 20);
        before = name;
    }
    clockJump(5);
    run("update devclass remote prefix=other");
    reconcile("fix=yes");
    // One for each of the three volumes, whichever name the node had when they were written.
    EXPECT_EQ(alpha.count(ADM_RECONCILE_VOLUME_RENAME), 3u);
    for (std::uint64_t id = 1; id <= stored; id++) EXPECT_EQ(countSound(id), 20U << 20);
}

TEST_F(ServerVolumes, RenewTheirPasswordOnceWhenTheyBeginTogether)
{
    run("register node vault vaults type=server");
    // The server is defined as its own partner, so both ends of the sessions are in this process
    // and the node's row can be changed directly.
    run("define server myself nodename=vault password=vaults hladdress=127.0.0.1 lladdress=" +
        std::to_string(alpha.port));
    for (int expiry = 0; expiry < 3; expiry++) {
        TmTxn txn(HERE);
        Node vault{.name = "VAULT"};
        EXPECT_EQ(nodes.fetch(txn, vault), tbOk);
        // Makes the password old enough to be renewed at the next sign-on. Only this column is
        // updated.
        vault.passwordDate = addDays(localDate(), -100);
        EXPECT_EQ(nodes.update(txn, vault, &Node::passwordDate), tbOk);
        EXPECT_EQ(txn.end(), tmOk);
        std::vector<std::thread> all;
        // All threads find the password expired at about the same time. If more than one renewed
        // it, or one signed on with the old one after the change, a refusal would be counted.
        for (int i = 0; i < 12; i++)
            all.emplace_back([] {
                VolumeSessionPointer session;
                EXPECT_EQ(smTakeVolumeSession("MYSELF", {}, session), servOk);
            });
        for (std::thread& one : all) one.join();
        EXPECT_EQ(alpha.count(SESS_REFU_BADPASSW), 0u); // no session has tried a wrong password
    }
}

// A series of backups on another server is deleted when its last backup is old and a newer series exists.
TEST_F(ServerVolumes, LeaveTheHistoryWhenTheirBackupsAreOld)
{
    static constexpr int day = 86400;
    const auto backUp = [this](const std::string& operands) { run("backup db wait=yes devclass=" + operands); };
    // Runs the expiration first, so the result shows what it has left in the history.
    const auto history = [this] {
        run("expire inventory wait=yes");
        std::string all;
        for (const auto& row : run("select backup_series, type, devclass from volhistory "
                                   "where type like 'BACKUP%' or type='DBSNAPSHOT'")
                                   .rows)
            all += row.at(0) + " " + row.at(1) + " " + row.at(2) + "\n";
        return all;
    };
    run("define devclass here devtype=file directory=" + alpha.folder.path());
    run("set drmdbbackupexpiredays 10");
    backUp("here type=full");
    backUp("remote type=full");
    backUp("remote type=dbsnapshot");
    clockJump(8 * day);
    backUp("remote type=incremental");
    clockJump(1 * day);
    backUp("remote type=full");
    clockJump(3 * day);
    // It is day 12. The full backup of series 2 is older than 10 days, but its incremental one
    // from day 8 is not, so the whole series stays.
    EXPECT_EQ(history(), "1 BACKUPFULL HERE\n2 BACKUPFULL REMOTE\n1 DBSNAPSHOT REMOTE\n2 BACKUPINCR REMOTE\n"
                         "3 BACKUPFULL REMOTE\n");
    EXPECT_EQ(countThere(), "4");

    clockJump(8 * day);
    // On day 20 the last backup of series 2 is 12 days old and series 3 is newer, so series 2
    // goes. Series 3 and the snapshot are old as well, but nothing newer of their kind exists. The
    // backup on the local class is not subject to this rule.
    EXPECT_EQ(history(), "1 BACKUPFULL HERE\n1 DBSNAPSHOT REMOTE\n3 BACKUPFULL REMOTE\n");
    EXPECT_TRUE(untilTrue([this] {
        joe->run("expire inventory wait=yes");
        return countThere() == "2";
    }));
    reconcile();
    EXPECT_EQ(alpha.troubles(), "");
    // Takes back the steps of 8, 1, 3 and 8 days.
    clockJump(-20 * day);
}

TEST_F(ServerVolumes, BringADatabaseBack)
{
    // A third server, which is a program of its own because a restore has to run while its server
    // is stopped. It signs on to the other server as the same node as alpha.
    TestProgram near("korbserver", alpha.port + 4);
    near.prepare("FORMAT 1 log=13 1 db=13");
    near.start();
    near.type("define server far nodename=alpha password=alphas hladdress=127.0.0.1 lladdress=" +
              std::to_string(far.port));
    for (const char* command : {"define devclass remote devtype=server servername=far", "register admin sue sues",
                                "grant authority sue classes=system", "backup db devclass=remote type=full"})
        near.type(command);
    EXPECT_TRUE(near.says(IC_FULL_BACKUP_COMPLETE));
    // Registered after the backup, so the restored database must not contain it. sue was
    // registered before and must still be able to sign on.
    near.type("register node later secret");
    near.stop();
    near.prepare("RESTORE DB TODATE=TODAY");
    near.start();
    AdminClient sue(near.connect(), asAdmin("SUE"), "sues");
    EXPECT_EQ(sue.run("query node later").rc, RC_NOTFOUND);
    // The definitions of the server and the device class have to come back with the database, or
    // this backup could not reach the other server.
    EXPECT_EQ(sue.run("backup db devclass=remote type=full wait=yes").rc, RC_OK);
}
