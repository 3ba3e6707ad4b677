// DELETE VOLUME, AUDIT VOLUME and RESTORE.
#include <algorithm>
#include <fstream>

#include "accounts/accounts.h"
#include "bitfile/bfquery.h"
#include "bitfile/pools.h"
#include "inventory/imgroups.h"
#include "kernel/paths.h"
#include "messages/admin.h"
#include "messages/bitfile.h"
#include "messages/device.h"
#include "messages/storage.h"
#include "node/nodefixture.h"
#include "platform/file.h"
#include "platform/filefaults.h"
#include "platform/pointcontrol.h"
#include "process/process.h"
#include "storage/sstransfer.h"
#include "support/adminclient.h"
#include "support/objects.h"
#include "support/server.h"

namespace
{
// Base of the fixtures below: a server with the administrator JOE signed in and the node ANN with
// a file space. No storage volume is defined here, so a test must call define() or run DEFINE
// VOLUME before it stores anything.
struct VolumeDeletion : testing::Test {
    TestServer server;
    std::optional<AdminClient> joe;
    std::uint32_t node = 0, fs = 0;

    VolumeDeletion()
    {
        server.addSystemAdmin("JOE", "joes");
        server.add(NodeRegistration{.name = "ANN", .password = "secret"});
        joe.emplace(server.connect(), asAdmin("JOE"), "joes");
        // Should the node be missing, 0 is used and the constructor goes on; the stores of the
        // test then show the failure.
        node = admGetNodeId("ANN").value_or(0);
        fs = addHome(node);
    }
    // A test that stops at a failed ASSERT can leave a point held. This body runs before the
    // members are destroyed, so the points are forgotten while the server still exists.
    ~VolumeDeletion() override { pointsForget(); }

    // Makes a separate storeData call for its 10 bytes, so n calls give n bitfiles. The number
    // becomes the file's name; tests count on from the last one used so that names stay distinct.
    void storeFile(int number) const // in a bitfile of its own
    {
        storeData({store(BackupObject{node, fs, ImState::active, ImObject::file, "/", std::to_string(number)}, 10)},
                  10);
    }
    void define(const std::string& name)
    {
        EXPECT_EQ(joe->run("DEFINE VOLUME BACKUPPOOL " + name + " FORMATSIZE=2 WAIT=YES").rc, RC_OK);
    }
};
} // namespace

// The first 100 files must all be on "one", so "two" is defined after they are stored. What is
// stored while the deletion is held can then go nowhere but "two".
TEST_F(VolumeDeletion, TakesAllDataOffAndLetsNoneComeMeanwhile)
{
    constexpr int files = 100; // more than are deleted in one transaction
    define("one");
    for (int i = 0; i < files; i++) storeFile(i);
    define("two");
    // Held before the command is given, as the process could otherwise pass the point before the
    // test looks.
    pointHold("adm.delvol");
    EXPECT_EQ(joe->run("DELETE VOLUME one DISCARDDATA=YES").rc, RC_OK);
    ASSERT_TRUE(pointAwait("adm.delvol"));
    EXPECT_TRUE(joe->run("DELETE VOLUME one DISCARDDATA=YES").says(ADM_VOLUME_DELETE_INPROG));
    // Takes the numbers 100 to 109, so that no earlier file is stored again under the same name.
    for (int i = 0; i < 10; i++) storeFile(files + i);
    pointRelease("adm.delvol");
    // The command ran without WAIT=YES, so this message is what tells that the process has ended
    // and the counts below are final.
    EXPECT_TRUE(server.says(ADM_DELVOL_ENDED));
    EXPECT_EQ(joe->run("QUERY CONTENT two").rows.size(), 10u);
    EXPECT_EQ(joe->run("QUERY VOLUME").rows.size(), 1u);
    // 110 files were stored and the 100 on "one" are gone, which leaves 10. The occupancy must
    // follow the deletion as well as the contents do.
    EXPECT_EQ(joe->run("SELECT NUM_FILES FROM OCCUPANCY").rows, (std::vector<std::vector<std::string>>{{"10"}}));
}

// The cancel request arrives while the process is held, so it must stop with all three files still
// there, and the volume must take new files afterwards.
TEST_F(VolumeDeletion, LeavesWholeObjectsWhenItIsCancelled)
{
    define("one");
    for (int i = 0; i < 3; i++) storeFile(i);
    pointHold("adm.delvol");
    EXPECT_EQ(joe->run("DELETE VOLUME one DISCARDDATA=YES").rc, RC_OK);
    ASSERT_TRUE(pointAwait("adm.delvol"));
    ProcInfo process;
    ASSERT_TRUE(procNextInfo(1, process));
    EXPECT_EQ(joe->run("CANCEL PROCESS " + std::to_string(process.number)).rc, RC_OK);
    pointRelease("adm.delvol");
    EXPECT_TRUE(server.says(ADM_DELVOL_CANCELLED));
    EXPECT_EQ(joe->run("QUERY CONTENT one").rows.size(), 3u);
    // The process may still have the volume for a moment after its message. The command is
    // repeated until it is refused for the data, which shows that the deletion no longer stands in
    // the way.
    EXPECT_TRUE(untilTrue([this] { return joe->run("DELETE VOLUME one").says(ADM_VOLUME_HAS_DATA); }));
    storeFile(3);
    EXPECT_EQ(joe->run("QUERY CONTENT one").rows.size(), 4u);
}

// Plays a race in fixed steps: a transaction changes the volume, the command starts on it, and
// then the transaction deletes the volume and commits. The command must report success, as the
// volume is gone.
TEST_F(VolumeDeletion, IsDoneWhenAnotherTransactionHasDeletedTheVolume)
{
    define("one");
    const std::string volume = psInInstance("one");
    TmTxn other(HERE);
    // Stays uncommitted while the command starts, so the command meets a volume that another
    // transaction is working on.
    EXPECT_EQ(ssUpdateVolume(other, "JOE", volume, {VolumeAccess::readOnly}), ssOk);
    // Sends the command without waiting for its answer, which is fetched at the end. Waiting here
    // would keep this thread from ending the other transaction.
    EXPECT_TRUE(joe->give("DELETE VOLUME one DISCARDDATA=YES"));
    // A lease shows that the command has got as far as the volume; deleting it sooner would not
    // test the race.
    EXPECT_TRUE(untilTrue([] { return !ssListLeases().empty(); }));
    EXPECT_EQ(ssDeleteVolume(other, volume), ssOk);
    EXPECT_EQ(other.end(), tmOk);
    EXPECT_EQ(joe->answer().rc, RC_OK);
}

// ---- AUDIT VOLUME --------------------------------------------------------------------------------------------------

namespace
{
// Adds ways to damage data and to run audits to completion. The damage is done to the files and
// tables themselves, behind the server's back.
struct VolumeAudit : VolumeDeletion {
    std::vector<std::uint64_t> storeTogether(int files, std::uint64_t size) const // in an aggregate
    {
        // All ids go into one storeData call, which makes them share an aggregate. The size is
        // that of one file, not of the whole.
        std::vector<std::uint64_t> ids;
        for (int i = 0; i < files; i++)
            ids.push_back(
                store(BackupObject{node, fs, ImState::active, ImObject::file, "/together", std::to_string(i)}, size));
        storeData(ids, size);
        return ids;
    }
    // Changes a byte of the volume's first segment.
    void flipByte(const std::string& volume, std::uint64_t place) const
    {
        TmTxn txn(HERE);
        TbRc rc;
        // The scan goes over the segments of all disk volumes and stops at the first, so the
        // caller must name the volume that holds that segment.
        for (const BitfileSegment& segment : diskFileSegments.scan(txn, rc)) {
            std::fstream file(psInInstance(volume), std::ios::in | std::ios::out | std::ios::binary);
            // Segments start at a page of 4096 bytes, counted after the first page of the file.
            // With start 0 and place 1000 the byte is at 1 * 4096 + 80 + 1000 = 5176. The 64-bit 1
            // keeps the sum and product from being computed in a narrower type.
            const auto at = static_cast<std::streamoff>((segment.start + std::uint64_t{1}) * 4096 + 80 + place);
            const int byte = file.seekg(at).get();
            // Flipping the lowest bit makes a second call with the same place undo the first. The
            // seek is also needed because a stream must be repositioned between reading and
            // writing.
            file.seekp(at).put(static_cast<char>(byte ^ 1));
            ASSERT_TRUE(file.flush().good());
            return;
        }
        FAIL() << "nothing is stored";
    }
    static bool canRead(std::uint64_t id)
    {
        // The data is thrown away by the sink; what counts is that the whole retrieval ends with
        // bfOk.
        BfSession session;
        return bfRtrv(session, id, {}, {[](auto) { return 0; }}) == bfOk;
    }
    static void loseContents() // deletes the rows that tell which files a volume has
    {
        TmTxn txn(HERE);
        TbRc rc;
        // The rows are collected first, so that the table is not changed while it is being
        // scanned.
        std::vector<VolumeContent> rows;
        for (const VolumeContent& row : diskContents.scan(txn, rc)) rows.push_back(row);
        for (const VolumeContent& row : rows) EXPECT_EQ(diskContents.remove(txn, row), tbOk);
        EXPECT_EQ(txn.end(), tmOk);
    }
    std::size_t countDamaged() { return joe->run("QUERY CONTENT one DAMAGED=YES").rows.size(); }
    void audit(const std::string& operands = "", const std::string& volume = "one")
    {
        // Forgets earlier messages, so that a server.count() after this call counts those of this
        // audit alone.
        server.forget();
        EXPECT_EQ(joe->run("AUDIT VOLUME " + volume + " " + operands).rc, RC_OK);
        // Any operands are taken to contain FIX, so even FIX=PREVIEW is expected to end with the
        // FIX message. Operands without FIX would make this check fail.
        EXPECT_TRUE(operands.empty() ? server.says(ADM_AUDITVOL_LOGICAL_ENDED_NOFIX)
                                     : server.says(ADM_AUDITVOL_LOGICAL_ENDED_FIX));
        // The message can come before the process has left the list. Waiting for an empty list
        // keeps the next command from meeting an audit that is still in progress.
        EXPECT_TRUE(untilTrue([] {
            ProcInfo process;
            return !procNextInfo(1, process);
        }));
    }
};
} // namespace

TEST_F(VolumeAudit, MarksWhatIsDamagedAndDeletesOnlyThat)
{
    define("one");
    const std::vector<std::uint64_t> ids = storeTogether(3, 300'000);
    audit();
    EXPECT_EQ(server.count(ADM_AUDITVOL_FILE_NOFIX), 0u);
    EXPECT_EQ(countDamaged(), 0u);

    flipByte("one", 1000); // in the first file
    audit();
    EXPECT_EQ(server.count(ADM_AUDITVOL_FILE_NOFIX), 1u);
    EXPECT_EQ(server.count(BF_VOLUME_DAMAGED_BITFILE), 1u); // for the first page
    EXPECT_EQ(countDamaged(), 3u);                          // the whole aggregate is marked
    // Puts the byte back. An audit that reads good data must also take away the marks that an
    // earlier one has set.
    flipByte("one", 1000);
    audit();
    EXPECT_EQ(countDamaged(), 0u);

    flipByte("one", 1000);
    audit("FIX=PREVIEW");
    EXPECT_EQ(server.count(ADM_AUDITVOL_FILE_FIX), 1u);
    // A preview reports the file as one it would fix, but neither marks nor deletes: no file is
    // damaged and all three are still listed.
    EXPECT_EQ(countDamaged(), 0u);
    EXPECT_EQ(joe->run("QUERY CONTENT one").rows.size(), 3u);
    audit("FIX=YES");
    EXPECT_EQ(server.count(ADM_AUDITVOL_FILE_FIX), 1u);
    EXPECT_EQ(joe->run("QUERY CONTENT one").rows.size(), 2u);
    EXPECT_TRUE(canRead(ids[1]) && canRead(ids[2]));
    // The deleted file must not be found again, and the two that are left must pass.
    audit("FIX=YES");
    EXPECT_EQ(server.count(ADM_AUDITVOL_FILE_FIX), 0u);
}

TEST_F(VolumeAudit, DeletesAGroupForADamagedMemberOnlyWhenForced)
{
    define("one");
    const std::vector<std::uint64_t> ids = storeTogether(3, 300'000);
    {
        TmTxn txn(HERE);
        for (const std::uint64_t id : ids) {
            BackupObject row;
            ASSERT_EQ(imGetBackupRow(txn, id, row), imOk);
            // The last file leads the group and the first two are its members, so the byte flipped
            // below damages a member and not the leader.
            row.groupMap = id == ids[2] ? imPeerLeader : imPeerMember;
            ASSERT_EQ(backupObjects.update(txn, row, &BackupObject::groupMap), tbOk);
            // The leader is not entered as a member of its own group.
            if (id == ids[2]) continue;
            ASSERT_EQ(imSetGroupMembers(txn, {node, fs, id}, ImObject::file, ids[2], ImGroup::peer), imOk);
        }
        ASSERT_EQ(txn.end(), tmOk);
    }
    flipByte("one", 1000); // in the first file
    audit("FIX=YES");
    // Without FORCEDELETION the file is only marked, since deleting it would break the group. The
    // marks cover the aggregate, hence 3, though the other two files can still be read.
    EXPECT_EQ(server.count(ADM_AUDITVOL_FILE_FIXDAMAGED), 1u);
    EXPECT_EQ(countDamaged(), 3u);
    EXPECT_TRUE(canRead(ids[1]) && canRead(ids[2]));
    // Deleting the damaged member takes the whole group with it, so the two sound files go too and
    // the volume is left with none.
    audit("FIX=YES FORCEDELETION=YES");
    EXPECT_EQ(joe->run("QUERY CONTENT one").rows.size(), 0u);
    const std::string told = "SELECT MESSAGE FROM ACTLOG WHERE MSGNO=4132 AND MESSAGE LIKE '%, 3 deleted, %'";
    // Looks in the activity log for the totals of the process, and asks repeatedly as the row may
    // come later than the end of the audit.
    EXPECT_TRUE(untilTrue([&] { return joe->run(told).rows.size() == 1; }));
}

TEST_F(VolumeAudit, OnlyMarksCopies)
{
    define("one");
    // The device class names this folder, so it is made first.
    ASSERT_EQ(folderMake(psInInstance("files")), 0);
    // The list must have elements of one type. The first is a std::string because of the +, so the
    // literals are converted to match it.
    for (const std::string& command : {"DEFINE DEVCLASS FILES DEVTYPE=FILE DIRECTORY=" + psInInstance("files"),
                                       std::string("DEFINE STGPOOL COPIES FILES POOLTYPE=COPY MAXSCRATCH=5"),
                                       std::string("UPDATE STGPOOL BACKUPPOOL COPYSTGPOOLS=COPIES")})
        EXPECT_EQ(joe->run(command).rc, RC_OK) << command;
    const std::vector<std::uint64_t> ids = storeTogether(3, 1000);
    const std::string copies =
        joe->run("SELECT VOLUME_NAME FROM VOLUMES WHERE STGPOOL_NAME = 'COPIES'").rows.at(0).at(0);
    // COPYSTGPOOLS has the store itself write the copies, so they are there without a BACKUP
    // STGPOOL.
    EXPECT_EQ(joe->run("QUERY CONTENT " + copies).rows.size(), 3u);
    {
        std::fstream file(copies, std::ios::in | std::ios::out | std::ios::binary);
        ASSERT_TRUE(file.seekp(1000).put('?').flush().good());
    }
    // Even the strongest operands must not delete from a copy pool. The originals on "one" have to
    // stay listed and readable.
    audit("FIX=YES FORCEDELETION=YES", copies);
    EXPECT_EQ(server.count(ADM_AUDITVOL_FILE_FIXDAMAGED), 3u); // one checksum covers all files
    EXPECT_EQ(joe->run("QUERY CONTENT one").rows.size(), 3u);
    for (const std::uint64_t id : ids) EXPECT_TRUE(canRead(id));
    EXPECT_EQ(joe->run("QUERY CONTENT " + copies + " DAMAGED=YES").rows.size(), 3u);
}

TEST_F(VolumeAudit, KnowsTheHeadersOfWhatClientsStore)
{
    define("one");
    NodeClient ann(server.connect(), {.name = "ANN"}, "secret");
    // The three files are sent in one transaction by a real client session, so their headers are
    // made the way the server makes them for clients, not by the helpers above.
    ASSERT_TRUE(ann.send(VB_BeginTxn));
    for (const char* const name : {"a", "b", "c"}) {
        namespace V = vb::BackIns;
        VerbBuilder insert(VB_BackIns);
        insert.set(V::fsId, fs)
            .set(V::objType, 1)
            .set(V::hl, "/dir")
            .set(V::ll, name)
            .set(V::size, 200'000)
            .set(V::mgmtClassId, 1);
        // The data must be as long as the size announced in the verb, here 200'000 bytes.
        ASSERT_TRUE(ann.send(std::move(insert)) && ann.sendObject(std::vector<std::byte>(200'000)));
    }
    ASSERT_EQ(ann.endTxn(), nodeOk);
    audit("FIX=YES RTRVLOGICAL=YES");
    // Neither a damaged file nor a wrong header size may be reported for files just stored.
    EXPECT_EQ(server.count(ADM_AUDITVOL_FILE_FIX) + server.count(ADM_AUDITVOL_RESET_HDRSIZE_FIX), 0u);
    EXPECT_EQ(joe->run("QUERY CONTENT one").rows.size(), 3u);

    StoredObject object;
    TbRc rc;
    TmTxn txn(HERE);
    for (const StoredObject& first : storedObjects.scan(txn, rc)) {
        object = first;
        break;
    }
    // Kept before it is overwritten with 99; the audit has to find this value again from the data.
    const int size = object.headerSize.value_or(0);
    ASSERT_EQ(imSetHeaderSize(txn, object.id, 99), imOk);
    // Committed before the audit starts, so that its own transactions see the wrong size.
    ASSERT_EQ(txn.end(), tmOk);
    audit("FIX=YES");
    EXPECT_EQ(server.count(ADM_AUDITVOL_RESET_HDRSIZE_FIX), 1u);
    // A new transaction is needed to see what the audit has committed. The fetch finds the row by
    // the id still in object and replaces the old header size.
    TmTxn reads(HERE);
    EXPECT_EQ(storedObjects.fetch(reads, object), tbOk);
    EXPECT_EQ(object.headerSize, size);
}

TEST_F(VolumeAudit, DeletesNothingBecauseADiskFails)
{
    define("one");
    const std::vector<std::uint64_t> ids = storeTogether(2, 1000);
    // The fault lasts until it is forgotten, so repeated attempts to read the volume fail as well.
    fileFail({.operation = FileOperation::read, .name = "/one", .lasts = true});
    audit("FIX=YES");
    filesForgetFaults();
    // An unreadable disk says nothing about the data, so both files are marked and kept despite
    // FIX=YES.
    EXPECT_EQ(server.count(ADM_AUDITVOL_IO_ERROR), 2u);
    EXPECT_EQ(countDamaged(), 2u);
    // An audit that does not read has no proof that the files are good, so the marks must stay.
    // The next one reads them and clears the marks.
    audit("FIX=YES RTRVLOGICAL=YES BYPASSIO=YES"); // BYPASSIO: does not read the files
    EXPECT_EQ(countDamaged(), 2u);
    audit("FIX=YES");
    EXPECT_EQ(countDamaged(), 0u);
    EXPECT_TRUE(canRead(ids[0]) && canRead(ids[1]));
}

TEST_F(VolumeAudit, LetsOthersStoreAndCanBeCancelled)
{
    define("one");
    storeFile(1);
    pointHold("adm.auditvol");
    EXPECT_TRUE(joe->run("AUDIT VOLUME one").says(ADM_AUDITVOL_STARTED_NOFIX));
    ASSERT_TRUE(pointAwait("adm.auditvol"));
    // While an audit runs, both a second audit and a deletion are refused with the audit's
    // message, but storing a file goes on as usual.
    EXPECT_TRUE(joe->run("AUDIT VOLUME one").says(ADM_VOLUME_AUDIT_INPROG));
    EXPECT_TRUE(joe->run("DELETE VOLUME one DISCARDDATA=YES").says(ADM_VOLUME_AUDIT_INPROG));
    storeFile(2);
    ProcInfo process;
    ASSERT_TRUE(procNextInfo(1, process));
    EXPECT_NE(process.text.find("/one"), process.text.npos);
    EXPECT_EQ(joe->run("CANCEL PROCESS " + std::to_string(process.number)).rc, RC_OK);
    pointRelease("adm.auditvol");
    EXPECT_TRUE(server.says(ADM_AUDITVOL_CANCELLED));
    EXPECT_EQ(joe->run("QUERY CONTENT one").rows.size(), 2u);
}

TEST_F(VolumeAudit, ReadsAllVolumesOfAPoolAndSaysWhichItCouldNot)
{
    for (const char* const name : {"one", "two", "three"}) define(name);
    for (int i = 0; i < 6; i++) storeFile(i);
    PoolVolume two{psInInstance("two")};
    {
        TmTxn txn(HERE);
        ASSERT_EQ(poolVolumes.fetch(txn, two), tbOk);
    }
    // Held to the end of the test, this lease keeps the audit from getting "two". Of the three
    // volumes two are audited and one is reported as skipped.
    const SsLease lease(two.id);
    server.forget();
    EXPECT_EQ(joe->run("AUDIT VOLUME STGPOOL=BACKUPPOOL MAXPROCESSES=2").rc, RC_OK);
    EXPECT_TRUE(server.says(ADM_AUDITVOL_LOGICAL_ENDED_NOFIX, 2));
    EXPECT_TRUE(server.says(ADM_AUDITVOL_SKIP_ERROR));
}

TEST_F(VolumeAudit, FreesSpaceThatBelongsToNothing)
{
    define("one");
    storeFile(1);
    // Leaves the space of the file in use, with nothing that says which file it belongs to.
    loseContents();
    EXPECT_TRUE(joe->run("AUDIT VOLUME one").says(ADM_AUDITVOL_BAD_VOLINFO_NOFIX));
    EXPECT_TRUE(joe->run("AUDIT VOLUME one FIX=YES").says(ADM_AUDITVOL_BAD_VOLINFO_NOFIX)); // clients may still write
    // Once the volume is read-only no store can be about to claim the space, so FIX=YES may free
    // it. The preview before that still changes nothing.
    EXPECT_EQ(joe->run("UPDATE VOLUME one ACCESS=READONLY").rc, RC_OK);
    EXPECT_TRUE(joe->run("AUDIT VOLUME one FIX=PREVIEW").says(ADM_AUDITVOL_BAD_VOLINFO_NOFIX));
    EXPECT_TRUE(joe->run("AUDIT VOLUME one FIX=YES").says(ADM_AUDITVOL_BAD_VOLINFO_FIX));
    // The same command now finds an empty volume, which proves that the space was freed.
    EXPECT_TRUE(joe->run("AUDIT VOLUME one FIX=YES").says(ADM_VOL_EMPTY));
}

TEST_F(VolumeAudit, RepairRemovesSegmentsWithoutFilesButNotThoseOfAnOpenStore)
{
    define("one");
    storeFile(1);
    // Deletes all content rows, so it must come before file 2 is stored. File 1 is then the one
    // segment to repair.
    loseContents();
    storeFile(2);
    const std::uint64_t id = store(BackupObject{node, fs, ImState::active, ImObject::file, "/", "open"}, 10);
    // Stays open across the repair. Ending it earlier would turn the open store into an ordinary
    // segment without a file.
    TmTxn stores(HERE);
    SsStore segment; // an open store: its segment has rows, and its file has none yet
    SsStored stored;
    ASSERT_EQ(segment.open(stores, 1, {0, id}, 10), ssOk);
    ASSERT_EQ(segment.take(10), ssOk);
    ASSERT_EQ(segment.close(stored), ssOk);

    EXPECT_EQ(joe->run("REPAIR STGVOLS").rc, RC_OK);
    EXPECT_TRUE(server.says(REPAIRSTGVOL_PROC_ENDED));
    EXPECT_EQ(server.count(REPAIRSTGVOL_VOL_REPAIRED), 1u);
    // The store must still be able to commit after the repair, and the read below shows that its
    // segment was left alone.
    EXPECT_EQ(stores.end(), tmOk);
    const TmTxn reads(HERE);
    SsReader reader(reads, {0, id}, stored);
    EXPECT_EQ(reader.read(0, 0, [](auto) { return 0; }), ssOk);
    // File 2 is the one listed: the row of file 1 was deleted, and the open store never got one.
    EXPECT_EQ(joe->run("QUERY CONTENT one").rows.size(), 1u);
}

// ---- RESTORE -------------------------------------------------------------------------------------------------------

namespace
{
// Starts with 27 files in 9 aggregates on the disk volume "one", all backed up to COPIES. They
// come to 5,400,000 bytes, so with volumes of 2M a sequential pool needs at least three.
struct PoolRestores : VolumeAudit {
    static constexpr std::uint64_t size = 200'000;
    // The files that must still be readable at the end. A test that deletes an object has to
    // remove its id here too, or expectAllWithoutCopies() fails.
    std::vector<std::uint64_t> files{};

    PoolRestores()
    {
        // A constructor cannot use ASSERT, which returns from the function, so failures here are
        // recorded and the setup goes on.
        EXPECT_EQ(folderMake(psInInstance("files")), 0);
        run("DEFINE DEVCLASS FILES DEVTYPE=FILE MAXCAPACITY=2M DIRECTORY=" + psInInstance("files"));
        run("DEFINE STGPOOL COPIES FILES POOLTYPE=COPY MAXSCRATCH=50 COLLOCATE=NO");
        run("DEFINE STGPOOL TAPES FILES MAXSCRATCH=50 COLLOCATE=NO");
        run("UPDATE STGPOOL BACKUPPOOL NEXTSTGPOOL=TAPES");
        run("DEFINE VOLUME BACKUPPOOL one FORMATSIZE=9 WAIT=YES");
        for (int i = 0; i < 9; i++) storeThree();
        run("BACKUP STGPOOL BACKUPPOOL COPIES WAIT=YES");
    }
    void run(const std::string& command)
    {
        const AdminReply reply = joe->run(command);
        EXPECT_EQ(reply.rc, RC_OK) << command << "\n" << reply.text;
    }
    static void awaitProcesses()
    {
        ProcInfo process;
        EXPECT_TRUE(untilTrue([&] { return !procNextInfo(1, process); }));
    }
    void storeThree(std::span<const std::int32_t> activePools = {}) // in an aggregate
    {
        BfSession session;
        std::vector<std::uint64_t> ids;
        for (int i = 0; i < 3; i++)
            ids.push_back(store(
                BackupObject{node, fs, ImState::active, ImObject::file, "/", std::to_string(files.size() + i)}, size));
        TmTxn txn(HERE);
        for (const std::uint64_t id : ids)
            EXPECT_EQ(
                storeBitfile(session, txn, id, size, "BACKUPPOOL", node, imGroupOf(ImCopy::backup, fs), activePools),
                bfOk);
        EXPECT_EQ(txn.end(), tmOk);
        files.insert(files.end(), ids.begin(), ids.end());
    }
    std::vector<std::string> volumesOf(const std::string& pool)
    {
        std::vector<std::string> names;
        for (const auto& row : joe->run("SELECT VOLUME_NAME FROM VOLUMES WHERE STGPOOL_NAME = '" + pool + "'").rows)
            names.push_back(row.at(0));
        return names;
    }
    void expectAllWithoutCopies()
    {
        // With the copies gone, a retrieval can no longer fall back on them. A file that was not
        // really restored to its own pool fails here.
        for (const std::string& volume : volumesOf("COPIES"))
            run("DELETE VOLUME " + volume + " DISCARDDATA=YES WAIT=YES");
        BfSession session;
        for (const std::uint64_t id : files) {
            BfRc rc;
            EXPECT_EQ(retrieve(session, id, {}, rc), static_cast<std::int64_t>(size)) << id << ", result " << rc;
        }
        const Occupancy all = occupancy();
        EXPECT_EQ(all.files, files.size());
        // The bytes that are accounted for must match those of the segments, so that moving and
        // restoring leave nothing counted twice or left behind.
        EXPECT_EQ(all.bytes, all.segments);
    }
};
} // namespace

TEST_F(PoolRestores, BringsBackWhatAnAuditHasFoundAndThenTheWholeDisk)
{
    flipByte("one", 1000);
    audit();
    EXPECT_EQ(countDamaged(), 3u);
    run("RESTORE STGPOOL BACKUPPOOL WAIT=YES");
    EXPECT_EQ(countDamaged(), 0u);
    audit();
    EXPECT_EQ(server.count(ADM_AUDITVOL_FILE_NOFIX), 0u);

    // Gives the restore a place to write to, as the file of "one" is removed next. The volume is
    // varied offline first so that the server does not have it in use.
    run("DEFINE VOLUME BACKUPPOOL two FORMATSIZE=9 WAIT=YES");
    run("VARY OFFLINE one WAIT=YES");
    ASSERT_EQ(fileRemove(psInInstance("one")), 0);
    run("SETOPT MOVEBATCHSIZE 1"); // so that the cancelled processes leave something to do
    pointHold("movement.beforeCommit");
    run("RESTORE VOLUME one MAXPROCESS=3");
    ASSERT_TRUE(pointAwait("movement.beforeCommit"));
    const AdminReply shown = joe->run("QUERY PROCESS");
    ASSERT_FALSE(shown.rows.empty());
    EXPECT_NE(shown.rows[0].at(2).find("files restored"), std::string::npos) << shown.rows[0][2];
    // A restore of one volume keeps out restores of the whole pool and of its other volumes.
    EXPECT_TRUE(joe->run("RESTORE STGPOOL BACKUPPOOL").says(ADM_STGPOOL_RESTORE_INPROG));
    EXPECT_TRUE(joe->run("RESTORE VOLUME two").says(ADM_STGPOOL_RESTORE_INPROG));
    // Goes through the processes by asking for the next number after the last one seen. The result
    // is ignored, as a process may end before it is cancelled.
    for (ProcInfo process; procNextInfo(process.number + 1, process);) (void)procCancelProcess(process.number);
    pointRelease("movement.beforeCommit");
    awaitProcesses();
    // The cancelled restore has left files on "one", so it is not deleted yet. The pool restore
    // then finishes the work and "one" disappears.
    EXPECT_EQ(volumesOf("BACKUPPOOL").size(), 2u);
    run("RESTORE STGPOOL BACKUPPOOL MAXPROCESS=3 WAIT=YES");
    EXPECT_EQ(volumesOf("BACKUPPOOL").size(), 1u);
    expectAllWithoutCopies();
}

TEST_F(PoolRestores, AreAskedForWhenABackupMissesAVolume)
{
    const std::string backup = "BACKUP STGPOOL BACKUPPOOL COPIES WAIT=YES", lost = volumesOf("COPIES").front();
    const auto expectMissing = [&] {
        const AdminReply reply = joe->run(backup);
        EXPECT_EQ(reply.rc, RC_ERROR);
        EXPECT_TRUE(reply.says(BF_VOLUMES_LOST)) << reply.text;
    };
    run("UPDATE VOLUME " + lost + " ACCESS=OFFSITE");
    ASSERT_EQ(fileRemove(lost), 0);
    // The file is gone, but an offsite volume is not expected to be at hand, so the backup
    // succeeds.
    run(backup); // people know where it is
    run("UPDATE VOLUME " + lost + " ACCESS=READWRITE");
    expectMissing();
    // Once the server no longer counts on the lost volume, the next backup makes its copies anew
    // and succeeds.
    run("DELETE VOLUME " + lost + " DISCARDDATA=YES WAIT=YES");
    run(backup);
    run("VARY OFFLINE one WAIT=YES"); // the originals
    // Being offline is no loss, and there is nothing left to copy. When the file of "one" is
    // removed as well, the same backup must fail.
    run(backup);
    ASSERT_EQ(fileRemove(psInInstance("one")), 0);
    expectMissing();
}

TEST_F(PoolRestores, TellWhichFilesOfAnAggregateHaveNoCopy)
{
    for (const std::string& volume : volumesOf("COPIES")) run("DELETE VOLUME " + volume + " DISCARDDATA=YES WAIT=YES");
    flipByte("one", 1000);
    EXPECT_EQ(joe->run("BACKUP STGPOOL BACKUPPOOL COPIES WAIT=YES").rc, RC_ERROR);
    // Byte 1000 lies in the first file, but the frame reaches past its 200,000 bytes into the
    // second. Neither can be copied, while the other 25 can.
    EXPECT_EQ(joe->run("QUERY CONTENT one COPIED=NO").rows.size(), 2u); // those in the damaged frame
    EXPECT_EQ(joe->run("QUERY CONTENT one COPIED=YES").rows.size(), files.size() - 2);
}

TEST_F(PoolRestores, APoolMigratesToItsEndThoughItGetsAnotherName)
{
    run("DEFINE STGPOOL LAST FILES MAXSCRATCH=50");
    run("UPDATE STGPOOL TAPES NEXTSTGPOOL=LAST");
    // One file or aggregate per batch leaves work to do after the held commit, so the migration
    // must find its pool again under the new name.
    run("SETOPT MOVEBATCHSIZE 1");
    for (const std::string pool : {"BACKUPPOOL", "TAPES"}) {
        pointHold("movement.beforeCommit");
        run("MIGRATE STGPOOL " + pool + " LOWMIG=0");
        ASSERT_TRUE(pointAwait("movement.beforeCommit"));
        run("RENAME STGPOOL " + pool + " OTHER" + pool);
        pointRelease("movement.beforeCommit");
        awaitProcesses();
        // Asks under the new name; no row means that the migration went on until the pool was
        // empty.
        EXPECT_TRUE(joe->run("SELECT * FROM OCCUPANCY WHERE STGPOOL_NAME='OTHER" + pool + "'").rows.empty()) << pool;
    }
    expectAllWithoutCopies();
}

// The copies are still in the aggregates that the files were stored in.
TEST_F(PoolRestores, FindsTheCopiesOfRebuiltAggregates)
{
    run("MIGRATE STGPOOL BACKUPPOOL LOWMIG=0 WAIT=YES");
    for (int i = 0; i < 9; i++) {
        // Deletes the middle file of each aggregate. The list shrinks by one each time, so the
        // index grows by 2, not 3: 1, 3 and 5 are the original files 1, 4 and 7.
        run("DELETE OBJECT " + std::to_string(files[static_cast<std::size_t>(i) * 2 + 1]));
        files.erase(files.begin() + i * 2 + 1);
    }
    const std::vector<std::string> old = volumesOf("TAPES");
    // Moving the data rebuilds the aggregates without the deleted files, so that they no longer
    // match those in COPIES.
    for (const std::string& volume : old) run("MOVE DATA " + volume + " WAIT=YES");
    std::vector<std::string> volumes;
    EXPECT_TRUE(untilTrue([&] { // empty volumes are deleted in the background
        volumes = volumesOf("TAPES");
        return std::find_first_of(volumes.begin(), volumes.end(), old.begin(), old.end()) == volumes.end();
    }));
    // One volume is lost and another damaged below, so two are needed. The 18 files left come to
    // 3,600,000 bytes, more than one volume of 2M holds.
    ASSERT_GT(volumes.size(), 1u);
    ASSERT_EQ(fileRemove(volumes[0]), 0);
    run("RESTORE VOLUME " + volumes[0] + " WAIT=YES");
    {
        std::fstream file(volumes[1], std::ios::in | std::ios::out | std::ios::binary);
        ASSERT_TRUE(file.seekp(1000).put('?').flush().good());
    }
    audit("", volumes[1]);
    EXPECT_GT(server.count(ADM_AUDITVOL_FILE_NOFIX), 0u);
    run("RESTORE STGPOOL TAPES WAIT=YES");
    expectAllWithoutCopies();
}

TEST_F(PoolRestores, ReadsActiveDataPoolsWhenThatIsWanted)
{
    run("DEFINE STGPOOL ACTIVE FILES POOLTYPE=ACTIVEDATA MAXSCRATCH=5");
    run("UPDATE STGPOOL BACKUPPOOL ACTIVEDATAPOOLS=ACTIVE");
    const std::int32_t active = PoolFixture::poolOf("ACTIVE").id;
    // Stored after the backup in the constructor, so these three files have no copy in COPIES,
    // just one in the active-data pool.
    storeThree(std::span(&active, 1));
    run("MAKEDAMAGED BACKUPPOOL 0 " + std::to_string(files[files.size() - 3]));
    // A plain restore does not look in active-data pools, so it must fail and leave the aggregate
    // marked.
    EXPECT_EQ(joe->run("RESTORE STGPOOL BACKUPPOOL WAIT=YES").rc, RC_ERROR);
    EXPECT_EQ(countDamaged(), 3u);
    run("RESTORE STGPOOL BACKUPPOOL ACTIVEDATAONLY=YES WAIT=YES");
    EXPECT_EQ(countDamaged(), 0u);
}
