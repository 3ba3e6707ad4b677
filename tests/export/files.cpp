// Exported files that come back to the same server.
#include <fstream>

#include "accounts/accounts.h"
#include "bitfile/bftables.h"
#include "export/xisessions.h"
#include "inventory/imaccess.h"
#include "inventory/imchange.h"
#include "inventory/imdelete.h"
#include "inventory/imfs.h"
#include "inventory/imgroups.h"
#include "inventory/imids.h"
#include "kernel/paths.h"
#include "kernel/pattern.h"
#include "messages/export.h"
#include "messages/inventory.h"
#include "platform/clock.h"
#include "platform/pointcontrol.h"
#include "policy/policy.h"
#include "support/adminclient.h"
#include "support/objects.h"
#include "support/server.h"

namespace
{
using Rows = std::vector<std::vector<std::string>>;

// The server THERE is this server under another name, so an export to it comes back to ANN as a
// second filespace. As /home is taken, the end of the name gives way to a number: /hom1, then
// /hom2, and likewise /ol1 for /old. Tests that need one particular target rename /home or merge.
class ExportedFiles : public testing::Test
{
protected:
    ExportedFiles()
    {
        // The points outlive a single test, so whatever an earlier one has held or made to fail is
        // cleared before the server is used.
        pointsForget();
        server.addSystemAdmin("JOE", "joes");
        server.add(NodeRegistration{.name = "ANN", .password = "annsword"});
        server.add(ServerDefinition{.name = "THERE",
                                    .highAddress = "localhost",
                                    .lowAddress = std::to_string(server.port),
                                    .password = "theirs"});
        node = admGetNodeId("ANN").value_or(0);
        fs = addHome(node);
        joe = std::make_unique<AdminClient>(server.connect(), asAdmin("JOE"), "joes");
        run("define volume backuppool one formatsize=13 wait=yes");
    }
    // For commands that must succeed. Where another return code is expected or possible, the tests
    // call joe->run() themselves.
    AdminReply run(const std::string& command)
    {
        AdminReply reply = joe->run(command);
        EXPECT_EQ(reply.rc, RC_OK) << command << reply.text;
        return reply;
    }
    // Runs a command and waits until no process is left. An export to THERE has its import on the
    // same server, so this waits for both sides.
    void finish(const std::string& command)
    {
        run(command);
        EXPECT_TRUE(untilTrue([this] { return joe->run("query process").rc == RC_NOTFOUND; }));
    }

    // Writes the row directly, without policy, so an older version of the same name is not
    // replaced. With hasData false the row promises 5000 bytes that are stored nowhere, and an
    // export cannot read the file. The id is what join() needs.
    std::uint64_t add(const std::string& name, std::uint32_t map, std::uint64_t leader = 0, bool hasData = true) const
    {
        BackupObject row{node, fs, ImState::active, ImObject::file, "/dir", name, 1};
        if (map) row.groupMap = map;
        if (leader) row.groupId = leader;
        row.managementClass = pmDefaultClass;
        const std::uint64_t id = store(row, 5000);
        if (hasData) storeData({id}, 5000);
        return id;
    }
    // Stores a version as a client does, through ImChanges and the policy, so the version before
    // it becomes inactive. No data is ever stored: with 0 bytes the file is empty and complete,
    // with any other size it cannot be read.
    void replace(const std::string& name, std::uint64_t lostBytes = 0) const
    {
        ImChanges changes({.node = node, .policy = pmOpenDomain(node)});
        ImBackupInsert backup{{node, fs, ImObject::file, "/dir", name, 1}};
        backup.managementClass = pmDefaultClass;
        backup.size = lostBytes;
        EXPECT_EQ(imAssignObjId(backup.id), imOk);
        changes.add(backup);
        TmTxn txn(HERE);
        EXPECT_EQ(changes.apply(txn), imOk);
        EXPECT_EQ(txn.end(), tmOk);
    }
    // Makes the member belong to the group of the leader. Both rows have to exist already, which
    // is why the callers pass the ids that add() returned.
    void join(std::uint64_t member, std::uint64_t leader, ImGroup type) const
    {
        TmTxn txn(HERE);
        EXPECT_EQ(imSetGroupMembers(txn, {node, fs, member}, ImObject::file, leader, type), imOk);
        EXPECT_EQ(txn.end(), tmOk);
    }
    // The files in a filespace, with their roles in groups and the number of their groups.
    std::map<std::string, std::pair<std::uint32_t, std::size_t>> read(const std::string& filespace) const
    {
        TbRc rc;
        std::uint32_t id = 0;
        std::map<std::string, std::pair<std::uint32_t, std::size_t>> found;
        TmTxn txn(HERE);
        EXPECT_EQ(imGetFsId(txn, node, filespace, id), imOk);
        // The key is the name alone, so several versions of a file become one entry. The size of
        // the result counts files, not versions.
        for (const BackupObject& row : backupObjects.scan(txn, rc, node, id)) {
            std::vector<ImGroupRole> roles;
            EXPECT_EQ(imGetAllGroupMemberships(txn, {node, id, row.id}, roles), imOk);
            found[row.low] = {imGetGroupMap(row), roles.size()};
        }
        return found;
    }

    // Declared before joe, so it is destroyed after him and his session ends while the server
    // still exists.
    TestServer server;
    std::unique_ptr<AdminClient> joe;
    std::uint32_t node = 0, fs = 0;
};
} // namespace

// A leader can come after its members.
TEST_F(ExportedFiles, GroupsStayTogether)
{
    const std::uint64_t delta = add("/delta", imDeltaMember), base = add("/base", imDeltaLeader);
    join(delta, base, ImGroup::delta);
    {
        TmTxn txn(HERE);
        BackupObject row;
        EXPECT_EQ(imGetBackupRow(txn, base, row), imOk);
        row.deactivated = Date{}; // only the delta still needs the base
        EXPECT_EQ(backupObjects.update(txn, row, &BackupObject::deactivated), tbOk);
        EXPECT_EQ(txn.end(), tmOk);
    }
    // The member is stored before its leader and /late after it, so the export meets members on
    // both sides of the leader.
    const std::uint64_t member = add("/member", imPeerMember), leader = add("/leader", imPeerLeader);
    join(member, leader, ImGroup::peer);
    join(add("/late", imPeerMember, leader), leader, ImGroup::peer);
    add("/alone", 0);
    // Holds the roles and the number of groups for each file, so the comparison below covers the
    // groups as well as the names.
    const auto before = read("/home");
    finish("export node ann filedata=backup toserver=there");
    EXPECT_EQ(server.troubles(), "");
    EXPECT_EQ(read("/hom1"), before);

    // If a group has lost a member, none of its files stays on the other server.
    join(add("/lost", imPeerMember, leader, false), leader, ImGroup::peer);
    // /lost has a row but no data, so its group of four cannot become complete on the other side.
    finish("export node ann filedata=backup toserver=there");
    EXPECT_TRUE(server.says(XI_IM_DELETED_UNRESOLVED));
    const auto after = read("/hom2");
    // The three are /delta, /base and /alone. The group of deltas is whole and is not affected by
    // the broken peer group.
    EXPECT_EQ(after.size(), 3u);
    EXPECT_EQ(after.count("/leader") + after.count("/member"), 0u);
}

TEST_F(ExportedFiles, AGroupThatGrowsMeanwhileGoesAsItWasChosen)
{
    for (const char* const name : {"/1", "/2", "/3", "/4"}) add(name, 0);
    const std::uint64_t leader = add("/leader", imPeerLeader);
    join(add("/member", imPeerMember, leader), leader, ImGroup::peer);
    const auto before = read("/home");
    run("setopt txngroupmax 4");
    // Set before the export starts, so that the process stops at the end of its first batch and
    // /late can join the group while the export is under way.
    pointHold("xi.endBatch");
    run("export node ann filedata=all toserver=there");
    ASSERT_TRUE(pointAwait("xi.endBatch"));
    join(add("/late", imPeerMember, leader), leader, ImGroup::peer);
    pointRelease("xi.endBatch");
    EXPECT_TRUE(untilTrue([this] { return joe->run("query process").rc == RC_NOTFOUND; }));
    // Neither /late nor a larger group may show up: the group arrives with the two files it had
    // when the export chose them.
    EXPECT_EQ(read("/hom1"), before);
}

TEST_F(ExportedFiles, AFileThatIsGoneStaysGone)
{
    // Adds an inactive version of /gone, with data. The file has no active version at all.
    const auto addOld = [this](std::uint8_t day, const Date& deactivated, std::uint32_t map) {
        BackupObject row{node, fs, ImState::inactive, ImObject::file, "/dir", "/gone", 1};
        row.managementClass = pmDefaultClass;
        row.inserted = Date{120, 1, day};
        row.deactivated = deactivated;
        row.groupMap = map;
        const std::uint64_t id = store(row, 5000);
        storeData({id}, 5000);
        return id;
    };
    const std::uint64_t base = addOld(1, noDate, imDeltaLeader); // only the delta still needs the base
    join(addOld(2, localDate(), imDeltaMember), base, ImGroup::delta);
    finish("export node ann filedata=all toserver=there");
    // Both versions must still be inactive after the import. The newest one must not become active
    // merely because no newer one follows it.
    EXPECT_EQ(run("select filespace_name, state, count(*) from backups group by filespace_name, state").rows,
              (Rows{{"/hom1", "INACTIVE_VERSION", "2"}, {"/home", "INACTIVE_VERSION", "2"}}));
}

// The first version was deleted before the next one was stored.
TEST_F(ExportedFiles, VersionsEndWhenTheyDidHere)
{
    const auto date = [](int day) { return Date{120, 1, static_cast<std::uint8_t>(day)}; };
    run("update copygroup standard standard standard verexists=5");
    run("activate policyset standard standard");
    // The names are stored out of order, so the export cannot rely on the order of the rows' ids
    // to keep the versions of a file together.
    for (const char* const name : {"/c", "/a", "/b"})
        for (const int day : {1, 5, 7}) {
            BackupObject row{node, fs, ImState::active, ImObject::file, "/dir", name, 1};
            row.managementClass = pmDefaultClass;
            row.inserted = date(day);
            // The versions live from day 1 to 3, from 5 to 7 and from 7 on. The first ends two
            // days before its successor begins, so an end taken from the date of the successor
            // would be 5 instead of 3.
            if (day < 7) {
                row.state = ImState::inactive;
                row.deactivated = date(day + 2);
            }
            storeData({store(row, 5000)}, 5000);
        }
    run("rename filespace ann /home /old");
    addHome(node);
    // The failure suspends the export after its filespaces have been recorded, which gives the
    // test the chance to change the target below.
    pointFail("xi.endBatch", 1);
    run("export node ann filespace=/old filedata=all toserver=there mergefilespaces=yes exportidentifier=more");
    ASSERT_TRUE(untilTrue([this] { return joe->run("query export state=suspended").rc == RC_OK; }));
    {
        TmTxn txn(HERE);
        ExportFilespace old{"MORE", "ANN", "/old"};
        EXPECT_EQ(exportFilespaces.fetch(txn, old), tbOk);
        // Directs the restarted export into the empty /home that already exists, so the names of
        // source and target are known for the comparison.
        old.nameOnTarget = "/home";
        EXPECT_EQ(exportFilespaces.replace(txn, old), tbOk);
        EXPECT_EQ(txn.end(), tmOk);
    }
    finish("restart export more");
    const auto datesIn = [this](const std::string& name) {
        return run("select ll_name, backup_date, deactivate_date from backups where filespace_name='" + name +
                   "' order by ll_name, backup_date")
            .rows;
    };
    EXPECT_EQ(datesIn("/home"), datesIn("/old"));
}

// Though they lie on the volume in turns.
TEST_F(ExportedFiles, FilesOfAFilespaceShareATransaction)
{
    run("rename filespace ann /home /old");
    const std::uint32_t other = addHome(node);
    // Three classes times two filespaces give six files, stored in turns. The name is the number
    // of files in /old so far, so both filespaces get /0, /1 and /2. The id in fs still means /old
    // after the renaming.
    for (const std::uint32_t managementClass : {pmDefaultClass, pmGraceClass, pmDefaultClass})
        for (const std::uint32_t filespace : {other, fs}) {
            BackupObject row{node, filespace, ImState::active, ImObject::file, "/dir"};
            row.low = "/" + std::to_string(read("/old").size());
            row.managementClass = managementClass;
            storeData({store(row, 5000)}, 5000);
        }
    run("define devclass files devtype=file directory=.");
    run("define stgpool tape files maxscratch=9");
    run("move data " + psInInstance("one") + " stgpool=tape wait=yes");
    // The third end of a batch would fail. One batch for each filespace makes two, so all six
    // files arrive only if the export does not change the transaction with each file on the
    // volume.
    pointFail("xi.endBatch", 1, 3);
    finish("export node ann filedata=all toserver=there");
    EXPECT_EQ(read("/hom1").size() + read("/ol1").size(), 6u);
}

// The beginning of the file has already been exported when the damage is found.
TEST_F(ExportedFiles, ADamagedFileIsNoFileThere)
{
    static constexpr std::uint64_t large = 3'000'000;
    const std::uint64_t bad = store(BackupObject{node, fs, ImState::active, ImObject::file, "/dir", "/bad"}, large);
    storeData({bad}, large);
    add("/good", 0);
    {
        TbRc rc;
        TmTxn txn(HERE);
        std::uint64_t longest = 0;
        std::streamoff at = 0;
        // Looks for the longest segment on the volume, which belongs to the large file since /good
        // has just 5000 bytes.
        for (const BitfileSegment& segment : diskFileSegments.scan(txn, rc)) {
            if (segment.size <= longest) continue;
            longest = segment.size;
            // Segments start at multiples of 4096 bytes, behind one more block of that size. For a
            // segment with start 0 the changed byte lies at 4096 + 1'500'000 = 1'504'096, in the
            // middle of the file.
            at = static_cast<std::streamoff>((segment.start + std::uint64_t{1}) * 4096 + large / 2);
        }
        std::fstream file(psInInstance("one"), std::ios::in | std::ios::out | std::ios::binary);
        const int byte = file.seekg(at).get();
        // Flipping one bit changes the byte whatever it was. The seek is also needed because a
        // file stream must be positioned between reading and writing.
        file.seekp(at).put(static_cast<char>(byte ^ 1));
        ASSERT_TRUE(file.flush().good());
    }
    run("define devclass f devtype=file directory=.");
    finish("export node ann filedata=all devclass=f volumenames=all scratch=no");
    EXPECT_EQ(server.count(XI_OBJECT_SKIPPED), 1u);
    // The volume already holds the beginning of the bad file. The import must recognise it as
    // incomplete and count it as skipped, which makes two messages with the one from the export.
    finish("import node ann filedata=all devclass=f volumenames=all");
    EXPECT_EQ(server.count(XI_OBJECT_SKIPPED), 2u);
    EXPECT_TRUE(server.says(XI_SOURCE_INCOMPLETE));
    EXPECT_EQ(read("/hom1"), (decltype(read(""))({{"/good", {0, 0}}})));
    finish("export node ann filedata=all toserver=there");
    EXPECT_EQ(read("/hom2").size(), 1u);
    // The contents are checked too: the part of the bad file that was already received must not
    // stay in the storage pool without a row.
    EXPECT_EQ(run("select count(*) from contents where filespace_name='/hom1'").rows, (Rows{{"1"}}));
}

// A replaced version stays active on the other server if its successors cannot be read.
TEST_F(ExportedFiles, DamagedVersionsLeaveTheOlderOneActive)
{
    static constexpr int minute = 60;
    run("update copygroup standard standard standard verexists=5");
    run("activate policyset standard standard");
    replace("/file");
    finish("export node ann filedata=all toserver=there");
    // Both newer versions claim 5000 bytes that do not exist. The minute between them gives each a
    // date of its own.
    for (int newer = 0; newer < 2; newer++) {
        clockJump(minute);
        replace("/file", 5000);
    }
    pointFail("xi.endBatch", 1);
    run("export node ann filespace=/home filedata=all toserver=there exportidentifier=more");
    ASSERT_TRUE(untilTrue([this] { return joe->run("query export state=suspended").rc == RC_OK; }));
    {
        TmTxn txn(HERE);
        ExportFilespace home{"MORE", "ANN", "/home"};
        EXPECT_EQ(exportFilespaces.fetch(txn, home), tbOk);
        home.nameOnTarget = "/hom1"; // the filespace that already has the file
        EXPECT_EQ(exportFilespaces.replace(txn, home), tbOk);
        EXPECT_EQ(txn.end(), tmOk);
    }
    finish("restart export more");
    // The empty version from the first export is the only one there, and it must not have been
    // ended by successors that never arrived.
    EXPECT_EQ(run("select state, count(*) from backups where filespace_name='/hom1' group by state").rows,
              (Rows{{"ACTIVE_VERSION", "1"}}));
    // Undoes the two jumps, so that the tests after this one start at the usual time.
    clockJump(-2 * minute);
}

TEST_F(ExportedFiles, WhatComesWithARestartIsNotMissing)
{
    const std::uint64_t late = add("/late", 0, 0, false);
    add("/other", 0);
    pointFail("xi.endBatch", 1);
    run("export node ann filedata=all toserver=there exportidentifier=move");
    ASSERT_TRUE(untilTrue([this] { return joe->run("query export state=suspended").rc == RC_OK; }));
    // The first run passes over /late because its data is missing.
    EXPECT_EQ(server.count(XI_OBJECT_SKIPPED), 1u);
    // The data appears while the export is suspended, so the restart can send the file and has
    // nothing left to report.
    storeData({late}, 5000);
    finish("restart export move");
    EXPECT_EQ(read("/hom1").size(), 2u);
    EXPECT_EQ(server.count(XI_RESTRT_FILEDATA_SKIPPED) + server.count(XI_SOURCE_INCOMPLETE), 0u);
}

// An interrupted export goes on behind the committed files.
TEST_F(ExportedFiles, AnInterruptedExportGoesOn)
{
    static constexpr std::size_t files = 30;
    for (std::size_t i = 0; i < files; i++) add("/" + std::to_string(i), 0);
    const auto awaitState = [this](const std::string& state) {
        return untilTrue([&] { return joe->run("query export state=" + state).rc == RC_OK; });
    };
    run("setopt txngroupmax 4");
    // The fourth end of a batch fails. Three batches of four files are committed before it, which
    // gives the 12 files below.
    pointFail("xi.endBatch", 1, 4);
    run("export node ann filedata=all toserver=there exportidentifier=move");
    ASSERT_TRUE(awaitState("suspended"));
    EXPECT_EQ(read("/hom1").size(), 12u);

    // Stops the export twice more, first by command and then by interrupting its process. Both
    // must leave it suspended and ready for another restart.
    for (const bool isForOthers : {false, true}) {
        pointHold("xi.endBatch");
        run("restart export move");
        // The arrivals at the point are counted on from the first run, which made four, so the two
        // restarts stop at the fifth and the sixth.
        ASSERT_TRUE(pointAwait("xi.endBatch", isForOthers ? 6 : 5));
        const AdminReply running = run("query export move");
        if (isForOthers)
            EXPECT_EQ(procInterruptProcess(static_cast<ProcessNumber>(std::stoul(running.rows[0][3]))), procOk);
        else
            run("suspend export move");
        // Released after the order to stop was given, so the process finds that order when it goes
        // on.
        pointRelease("xi.endBatch");
        ASSERT_TRUE(awaitState("suspended"));
    }
    // The batch that was held may or may not be committed when the process stops. With two rounds
    // of four files that makes 12 to 20.
    EXPECT_GE(read("/hom1").size(), 12u);
    EXPECT_LE(read("/hom1").size(), 20u);
    // Replaces a file that has not been sent yet. The export has to bring its new version, and the
    // count of active versions at the end shows that the old one did not come too.
    replace("/" + std::to_string(files - 1));

    run("restart export move");
    // His session must end before the server stops. He is connected again after the start.
    joe.reset();
    server.halt();
    server.start();
    joe = std::make_unique<AdminClient>(server.connect(), asAdmin("JOE"), "joes");
    // The export may have finished before the halt or been interrupted by it. A restart is needed
    // just in the second case.
    if (joe->run("query export").rc == RC_OK) finish("restart export move");
    EXPECT_EQ(joe->run("query export").rc, RC_NOTFOUND);
    EXPECT_EQ(read("/hom1").size(), files);
    EXPECT_EQ(run("select state, count(*) from backups where filespace_name='/hom1' group by state").rows,
              (Rows{{"ACTIVE_VERSION", std::to_string(files)}}));
    // The two are /home and /hom1: no restart may have created a further filespace.
    EXPECT_EQ(run("query filespace ann").rows.size(), 2u);
}

// The export is restarted while the other server still stores the last files.
TEST_F(ExportedFiles, ARestartWaitsForWhatIsOnItsWay)
{
    static constexpr std::size_t files = 8;
    for (std::size_t i = 0; i < files; i++) add("/" + std::to_string(i), 0);
    run("setopt txngroupmax 4");
    // Held at the commit on the receiving side, so the first files are on their way but not yet
    // stored when the export is suspended.
    pointHold("xi.commit");
    run("export node ann filedata=all toserver=there exportidentifier=move");
    ASSERT_TRUE(pointAwait("xi.commit"));
    run("suspend export move");
    ASSERT_TRUE(untilTrue([this] { return joe->run("query export state=suspended").rc == RC_OK; }));
    run("restart export move");
    // The restarted export must not bring a second transaction to its commit while the first is
    // held. The point is watched for a limited time, since nothing is expected to happen.
    EXPECT_FALSE(pointAwait("xi.commit", 2, 1000));
    pointRelease("xi.commit");
    EXPECT_TRUE(untilTrue([this] { return joe->run("query process").rc == RC_NOTFOUND; }));
    // Counts rows and not names, so a file that came twice would be noticed.
    EXPECT_EQ(run("select count(*) from backups where filespace_name='/hom1'").rows, (Rows{{std::to_string(files)}}));
}

TEST_F(ExportedFiles, NewNamesLoseNothing)
{
    static constexpr std::size_t files = 12;
    for (std::size_t i = 0; i < files; i++) add("/" + std::to_string(i), 0);
    run("setopt txngroupmax 4");
    pointHold("xi.endBatch");
    run("export node ann filedata=all toserver=there");
    ASSERT_TRUE(pointAwait("xi.endBatch"));
    run("rename filespace ann /home /here");
    // Runs in a thread of its own because this command returns only after the point is released,
    // which is done by the main thread.
    std::thread there([this] { run("rename filespace ann /hom1 /there"); }); // waits for the files that are being sent
    pointRelease("xi.endBatch");
    there.join();
    EXPECT_TRUE(untilTrue([this] { return joe->run("query process").rc == RC_NOTFOUND; }));
    EXPECT_EQ(read("/there").size(), files);

    pointFail("xi.endBatch", 1, 2);
    run("export node ann filespace=/here filedata=all toserver=there exportidentifier=move");
    ASSERT_TRUE(untilTrue([this] { return joe->run("query export state=suspended").rc == RC_OK; }));
    run("rename filespace ann /here /old");
    EXPECT_TRUE(joe->run("restart export move").says(XI_RESTART_FS_GONE));
    addHome(node);
    run("rename filespace ann /home /here");
    // The name fits again but belongs to a new filespace. The restart must recognise the original
    // one by more than its name.
    EXPECT_TRUE(joe->run("restart export move").says(XI_RESTART_FS_GONE)) << "another one has that name";
    finish("delete filespace ann /here");
    // With its old name back, the original filespace is accepted and the export can go on.
    run("rename filespace ann /old /here");
    finish("restart export move");
    EXPECT_EQ(read("/her1").size(), files);

    pointFail("xi.endBatch", 1, 2);
    run("export node ann filespace=/here filedata=all toserver=there exportidentifier=lost");
    ASSERT_TRUE(untilTrue([this] { return joe->run("query export state=suspended").rc == RC_OK; }));
    finish("delete filespace ann /her2");
    // The first restart breaks off as soon as it has been told that the target is empty. The
    // second must still know that the files committed earlier have to be sent again.
    pointFail("xi.toldEmpty", 1);
    run("restart export lost");
    ASSERT_TRUE(untilTrue([this] { return joe->run("query export state=suspended").rc == RC_OK; }));
    finish("restart export lost");
    EXPECT_EQ(read("/her2").size(), files) << "what had gone over goes again";
}

TEST_F(ExportedFiles, TwoImportsOfTheSameAtOnceBringItOnce)
{
    static constexpr std::size_t files = 200;
    for (std::size_t i = 0; i < files; i++) add("/" + std::to_string(i), 0);
    run("define devclass f devtype=file directory=.");
    // Makes two volumes with the same files, since the two imports below run at the same time.
    for (const char* const copy : {"a", "b"})
        finish("export node ann filedata=all devclass=f scratch=no volumenames=" + std::string(copy));
    finish("delete filespace ann /home");
    run("setopt txngroupmax 4");
    // Started without waiting for its end, so the next import works on the same files beside it.
    run("import node ann filedata=all devclass=f mergefilespaces=yes volumenames=a");
    finish("import node ann filedata=all devclass=f mergefilespaces=yes volumenames=b");
    EXPECT_EQ(run("select count(*) from backups").rows, (Rows{{std::to_string(files)}}));
}

TEST_F(ExportedFiles, AnImportThatStoppedSaysHowTheRestComes)
{
    static constexpr std::size_t files = 12;
    for (std::size_t i = 0; i < files; i++) add("/" + std::to_string(i), 0);
    run("define devclass f devtype=file directory=.");
    finish("export node ann filedata=all devclass=f scratch=no volumenames=a");
    finish("delete filespace ann /home");
    run("setopt txngroupmax 4");
    // The second commit fails, so the import ends with part of the 12 files stored.
    pointFail("xi.commit", 1, 2);
    finish("import node ann filedata=all devclass=f volumenames=a");
    EXPECT_TRUE(server.says(XI_REPEAT));
    EXPECT_LT(read("/home").size(), files);
    server.forget();
    // Merging brings the rest into the same filespace, and files that are there already count as
    // known and not as skipped.
    finish("import node ann filedata=all devclass=f mergefilespaces=yes volumenames=a");
    EXPECT_EQ(read("/home").size(), files);
    EXPECT_EQ(server.troubles(), "") << "what was there already is not missing";
    EXPECT_TRUE(server.says(XI_FILES_KNOWN));
    // Without merging, the same command puts the files into a filespace with a new name and says
    // so.
    finish("import node ann filedata=all devclass=f volumenames=a");
    EXPECT_TRUE(server.says(XI_FS_RENAMED));
}

TEST_F(ExportedFiles, APreviewTellsWhatWouldCome)
{
    // Returns the texts of the counts and of the renamed filespaces. The messages are forgotten
    // first, so each call sees its own preview alone.
    const auto preview = [this] {
        std::string told;
        server.forget();
        finish("import node ann filedata=all devclass=f volumenames=a preview=yes");
        for (const ToldMessage& one : server.messages())
            if (one.number == XI_FILEDATA_MOVED.number || one.number == XI_FS_RENAMED.number) told += one.text;
        return told;
    };
    add("/one", 0);
    run("rename filespace ann /home /b");
    storeData({store(SpaceManagedObject{node, addHome(node), ImState::active, "migrated"}, 5000)}, 5000);
    run("rename filespace ann /home /a");
    run("define devclass f devtype=file directory=.");
    finish("export node ann filedata=all devclass=f scratch=no volumenames=a");
    const std::string again = preview();
    EXPECT_NE(again.find("2 filespaces, 0 archived, 1 backed up and 0 space-managed"), again.npos) << again;
    // A name of one character is replaced as a whole. The preview stores nothing, so it must
    // remember that it has given /1 to the first filespace in order to give /2 to the second.
    EXPECT_NE(again.find("/b of ANN is /1, /a of ANN is /2"), again.npos) << again;
    // A node can be removed once it has no filespaces. After that the import would create
    // everything anew, and the space-managed file is counted as well.
    finish("delete filespace ann *");
    run("remove node ann");
    const std::string anew = preview();
    EXPECT_NE(anew.find("2 filespaces, 0 archived, 1 backed up and 1 space-managed"), anew.npos) << anew;
}

TEST_F(ExportedFiles, VersionsOfGoneFilesAreLimitedInTheEnd)
{
    // Makes four versions that follow one another without a gap, from day 1 to 2 up to day 4 to 5,
    // and no active one.
    for (std::uint8_t day = 1; day <= 4; day++) {
        BackupObject row{node, fs, ImState::inactive, ImObject::file, "/dir", "/gone", 1};
        row.managementClass = pmDefaultClass;
        row.inserted = Date{120, 1, day};
        row.deactivated = Date{120, 1, static_cast<std::uint8_t>(day + 1)};
        storeData({store(row, 5000)}, 5000);
    }
    run("define devclass f devtype=file directory=.");
    finish("export node ann filedata=all devclass=f scratch=no volumenames=a");
    finish("delete filespace ann /home");
    addHome(node);
    // Four versions may exist of a living file but just one of a deleted one. Since no active
    // version comes, the import has to apply the lower limit when it ends.
    run("update copygroup standard standard standard verexists=4 verdeleted=1");
    run("activate policyset standard standard");
    finish("import node ann filedata=all devclass=f mergefilespaces=yes volumenames=a");
    TbRc rc;
    std::vector<Date> kept;
    const TmTxn txn(HERE);
    for (const BackupObject& row : backupObjects.scan(txn, rc, node))
        if (!imHasExpired(row)) kept.push_back(row.inserted);
    // The versions beyond the limit may still have rows, but they are marked as expired. The one
    // that remains is the newest.
    EXPECT_EQ(kept, std::vector<Date>({Date{120, 1, 4}}));
}

// If a version is deleted before it was sent, its successor is sent, unless the successor is newer than TODATE.
TEST_F(ExportedFiles, NothingIsMissingWithoutAWord)
{
    static constexpr std::size_t files = 12;
    std::uint64_t last = 0;
    std::uint32_t deleted = 0;
    for (std::size_t i = 0; i < files; i++) last = add("/" + std::to_string(i), 0);
    run("setopt txngroupmax 4");
    for (const bool hasEnd : {true, false}) {
        static constexpr int day = 24 * 3600;
        pointHold("xi.endBatch");
        run(std::string("export node ann filespace=/home filedata=all toserver=there") +
            (hasEnd ? " todate=today" : ""));
        ASSERT_TRUE(pointAwait("xi.endBatch"));
        // Makes the successor a day newer than the export, so that it lies beyond todate=today in
        // the first round.
        clockJump(day);
        {
            TmTxn txn(HERE);
            // Removes the chosen version while the first batch is held. The same name is then
            // stored again below, with a new id.
            EXPECT_EQ(imDeleteObject(txn, {.id = last}, deleted), imOk);
            EXPECT_EQ(txn.end(), tmOk);
        }
        last = add("/" + std::to_string(files - 1), 0);
        // Also lets the held export go on.
        pointsForget();
        EXPECT_TRUE(untilTrue([this] { return joe->run("query process").rc == RC_NOTFOUND; }));
        // With an end date the successor is too new and 11 files arrive. Without one it takes the
        // place of the deleted version and all 12 do.
        EXPECT_EQ(read(hasEnd ? "/hom1" : "/hom2").size(), hasEnd ? files - 1 : files);
        clockJump(-day);
    }

    // Files of 5000 bytes exceed the limit of 4096, so the receiving side refuses each of them.
    // The filespace is created all the same, and each refusal must be reported.
    run("update stgpool backuppool maxsize=4k");
    finish("export node ann filespace=/home filedata=all toserver=there");
    EXPECT_EQ(read("/hom3").size(), 0u);
    EXPECT_EQ(server.count(XI_OBJECT_NOT_TAKEN), files);

    run("update stgpool backuppool maxsize=nolimit");
    server.forget();
    pointsForget();
    pointHold("xi.endBatch");
    run("export node ann filespace=/home filedata=all toserver=there");
    ASSERT_TRUE(pointAwait("xi.endBatch"));
    // Takes the target away during the export. None of the 12 files can be stored any more, and
    // each must be reported as not taken.
    run("delete filespace ann /hom4 wait=yes");
    pointRelease("xi.endBatch");
    EXPECT_TRUE(untilTrue([this] { return joe->run("query process").rc == RC_NOTFOUND; }));
    EXPECT_EQ(server.count(XI_OBJECT_NOT_TAKEN), files);
    EXPECT_EQ(joe->run("query export").rc, RC_NOTFOUND) << "it has come to its end";
}

// After a crash the versions that an incomplete group had replaced are active again.
TEST_F(ExportedFiles, ACrashLeavesNoHalfGroups)
{
    // With no retention, an expiration may remove inactive versions at once. That makes the order
    // of the processes at the start of the server matter.
    run("update copygroup standard standard standard retextra=0 retonly=0");
    run("activate policyset standard standard");
    run("setopt expinterval 24");
    // The interval starts an expiration. It must be over before the old versions are stored, or it
    // could take them.
    EXPECT_TRUE(server.says(IMEXP_COMPLETED));
    for (const char* const name : {"/member", "/leader"}) {
        BackupObject old{node, fs, ImState::inactive, ImObject::file, "/dir", name, 1};
        old.managementClass = pmDefaultClass;
        // emplace() returns the new date, so both dates are set to yesterday in one statement.
        old.inserted = old.deactivated.emplace(addDays(localDate(), -1));
        store(old);
    }
    const std::uint64_t member = add("/member", imPeerMember), leader = add("/leader", imPeerLeader);
    join(member, leader, ImGroup::peer);
    const std::uint64_t waiting = add("/waiting", imWasGrouped);
    {
        TmTxn txn(HERE);
        // Writes the records that an interrupted import would leave: a leader that still waits for
        // a member, and a file that waits for its group.
        EXPECT_EQ(unresolvedLeaders.insert(txn, {"1", leader, ImGroup::peer, 1}), tbOk);
        EXPECT_EQ(unresolvedObjects.insert(txn, {"1", 2, waiting}), tbOk);
        EXPECT_EQ(txn.end(), tmOk);
    }
    add("/alone", 0);
    joe.reset();
    server.halt();
    server.forget();
    server.start();
    EXPECT_TRUE(server.says(XI_IM_DELETED_UNRESOLVED));
    // The old versions of /member and /leader and the untouched /alone. The file /waiting has no
    // older version and disappears.
    EXPECT_EQ(read("/home").size(), 3u);
    const std::vector<ToldMessage> told = server.messages();
    const auto whenSaid = [&told](const char* part) {
        return std::find_if(told.begin(), told.end(),
                            [part](const ToldMessage& one) { return one.text.find(part) != std::string::npos; });
    };
    // If the expiration came first, it could remove the old versions before they are active again.
    EXPECT_LT(whenSaid("(DELETE UNRESOLVED) started"), whenSaid("(Expiration) started"));
}

TEST_F(ExportedFiles, ALaterExportBringsOnlyWhatHasChanged)
{
    static constexpr int days = 3 * 24 * 3600, minute = 60;
    run("update copygroup standard standard standard verexists=5");
    run("activate policyset standard standard");
    for (const char* const name : {"/gone", "/changed", "/damaged"}) add(name, 0);
    // Gives /gone two versions with the same date, which the imports have to tell apart.
    replace("/gone"); // in the same second
    const std::uint64_t same = add("/same", 0);
    run("define devclass f devtype=file directory=.");
    finish("export node ann filedata=all devclass=f volumenames=first scratch=no");
    clockJump(days);
    replace("/changed");
    // The first of the three is an empty file and can be read. The other two claim data that does
    // not exist, so the later export cannot bring them.
    for (const std::uint64_t lostBytes : {0, 5000, 5000}) { // the second version stays active there
        replace("/damaged", lostBytes);
        clockJump(minute);
    }
    const std::uint64_t leader = add("/new", imPeerLeader);
    {
        ImChanges changes({.node = node, .policy = pmOpenDomain(node)});
        for (const char* const name : {"/gone", "/changed"})
            changes.add(ImBackupDeactivate{{node, fs, ImObject::file, "/dir", name, 1}});
        // Puts /same, which has not changed since the first export, into a new group. The later
        // export has to bring this membership although the file itself is old.
        changes.add(ImGroupAssign{.leader = leader, .members = {same}});
        TmTxn txn(HERE);
        EXPECT_EQ(changes.apply(txn), imOk);
        EXPECT_EQ(txn.end(), tmOk);
    }
    server.forget();
    finish("export node ann filedata=all fromdate=today-1 devclass=f volumenames=later scratch=no");
    // Frees the name, so that the imports build a new /home that can be compared with the expected
    // rows.
    run("rename filespace ann /home /before");
    finish("import node ann filedata=all devclass=f volumenames=first");
    finish("import node ann filedata=all mergefilespaces=yes devclass=f volumenames=later");
    EXPECT_EQ(run("select distinct ll_name, state from backups where filespace_name='/home' order by ll_name").rows,
              (Rows{{"/changed", "INACTIVE_VERSION"},
                    {"/damaged", "ACTIVE_VERSION"},
                    {"/damaged", "INACTIVE_VERSION"},
                    {"/gone", "INACTIVE_VERSION"},
                    {"/new", "ACTIVE_VERSION"},
                    {"/same", "ACTIVE_VERSION"}}));
    EXPECT_EQ(read("/home")["/same"], std::pair(std::uint32_t{imPeerMember}, std::size_t{1})) << "of the new group";
    // Takes back the three days and the three minutes of the loop.
    clockJump(-days - 3 * minute);
}

TEST_F(ExportedFiles, AFileWithNewAttributesDoesNotComeTwice)
{
    replace("/file");
    run("define devclass f devtype=file directory=.");
    finish("export node ann filedata=all devclass=f volumenames=a scratch=no");
    ImChanges changes({.node = node});
    // Changes the attributes after the export, so the row differs from the one on the volume while
    // it is still the same version of the file.
    changes.add(ImBackupUpdate{.object = {node, fs, ImObject::file, "/dir", "/file", 1}, .info = "new"});
    {
        TmTxn txn(HERE);
        EXPECT_EQ(changes.apply(txn), imOk);
        EXPECT_EQ(txn.end(), tmOk);
    }
    finish("import node ann filedata=all mergefilespaces=yes devclass=f volumenames=a");
    EXPECT_EQ(run("select count(*) from backups").rows, (Rows{{"1"}}));
}

TEST_F(ExportedFiles, VersionsOfTheSameSecondStayApart)
{
    run("update copygroup standard standard standard verexists=nolimit");
    run("activate policyset standard standard");
    run("define devclass f devtype=file directory=.");
    // Three versions within about a second, so their dates can be equal and cannot serve as the
    // only key.
    for (int i = 0; i < 3; i++) replace("/file");
    finish("export node ann filedata=all devclass=f volumenames=first scratch=no");
    replace("/file"); // at once
    clockJump(60);
    replace("/file");
    finish("export node ann filedata=all fromdate=today-1 devclass=f volumenames=a scratch=no");
    run("rename filespace ann /home /before");
    const auto datesIn = [this](const std::string& name) {
        return run("select backup_date, deactivate_date from backups where filespace_name='" + name +
                   "' order by backup_date, deactivate_date")
            .rows;
    };
    finish("import node ann filedata=all mergefilespaces=yes devclass=f volumenames=first");
    // The second pass finds everything already there and must change nothing. The comparison of
    // both dates would show an additional or a lost version.
    for (int i = 0; i < 2; i++) {
        finish("import node ann filedata=all mergefilespaces=yes devclass=f volumenames=a");
        EXPECT_EQ(datesIn("/home"), datesIn("/before"));
    }
    clockJump(-60);
}

TEST_F(ExportedFiles, WhatIsStoredMeanwhileComesWithTheNextExport)
{
    const auto keep = [this](const std::string& versions) {
        run("update copygroup standard standard standard verexists=" + versions);
        run("activate policyset standard standard");
    };
    run("define devclass f devtype=file directory=.");
    std::atomic<bool> hasEnded{false};
    replace("/file");
    // Replaces the file again and again while the exports run, so that versions change under them.
    std::thread client([&] {
        while (!hasEnded) replace("/file"), pkDelayThread(5);
    });
    // With a limit of one version each replacement makes the previous one superfluous, even while
    // the export is reading it.
    keep("1");
    finish("export node ann filedata=all devclass=f volumenames=only scratch=no");
    keep("nolimit");
    finish("export node ann filedata=backupactive devclass=f volumenames=active scratch=no");
    finish("export node ann filedata=all devclass=f volumenames=first scratch=no");
    // The client stops before the last export, so that this one sees all versions and completes
    // what the first has missed.
    hasEnded = true;
    client.join();
    finish("export node ann filedata=all devclass=f volumenames=next scratch=no");
    // Removes the versions that the earlier limit had made superfluous, since the comparison below
    // is about those that are kept.
    run("expire inventory wait=yes");
    const auto datesIn = [this](const std::string& name) {
        return run("select backup_date, deactivate_date from backups where filespace_name='" + name +
                   "' order by backup_date, deactivate_date")
            .rows;
    };
    const Rows before = datesIn("/home");
    run("rename filespace ann /home /before");
    for (const char* const name : {"first", "next"})
        finish("import node ann filedata=all mergefilespaces=yes devclass=f volumenames=" + std::string(name));
    EXPECT_EQ(datesIn("/home"), before);
    for (const std::string name : {"active", "only"}) { // they leave out no file
        run("rename filespace ann /home /before" + name);
        finish("import node ann filedata=all devclass=f volumenames=" + name);
        // Both exports ran beside the client, and each must still contain an active version of the
        // file.
        run("select ll_name from backups where filespace_name='/home' and state='ACTIVE_VERSION'"); // fails without a
                                                                                                    // row
    }
}

// Archives that are there already take over what came later, and their data does not come again.
TEST_F(ExportedFiles, LaterHoldsAndEventsComeAlong)
{
    static constexpr int days = 3 * 24 * 3600;
    run("update copygroup standard standard standard type=archive destination=backuppool");
    run("define mgmtclass standard standard long");
    run("define copygroup standard standard long type=archive destination=backuppool");
    run("activate policyset standard standard");
    // One date for all, so the two archives named /held differ just in their class.
    const Date stored = localDate();
    std::vector<std::uint64_t> ids;
    for (const char* const name : {"/told", "/waits", "/both", "/held", "/held"}) { // the last one has another class
        ArchiveObject row{node, fs, ImObject::file, "/dir", name, 1};
        row.inserted = stored;
        // Four ids are present when the fifth archive is made, so it gets the class LONG.
        row.managementClass = ids.size() < 4 ? pmDefaultClass : pmOpenDomain(node)->findClass("LONG")->id;
        ids.push_back(store(row, 5000));
    }
    storeData(ids, 5000);
    const auto read = [this](const std::string& filespace) { // hold, and begin of the retention
        TbRc rc;
        std::uint32_t id = 0;
        std::map<std::string, std::pair<bool, Date>> found;
        const TmTxn txn(HERE);
        EXPECT_EQ(imGetFsId(txn, node, filespace, id), imOk);
        for (const ArchiveObject& row : archiveObjects.scan(txn, rc, node, id))
            found[row.low + std::to_string(row.managementClass)] = {row.hold.value_or(0) == 1, row.retention.date()};
        return found;
    };
    run("define devclass f devtype=file directory=.");
    finish("export node ann filedata=all devclass=f volumenames=first scratch=no");
    clockJump(days);
    // Holds go to the second /held and to /both, events to /both and to /told. The archive /waits
    // and the first /held stay as they were, so each combination occurs.
    for (const int held : {4, 2}) run("signal object hold " + std::to_string(ids[held]));
    for (const int told : {2, 0}) run("signal object event " + std::to_string(ids[told]));
    finish("export node ann filedata=all fromdate=today-1 devclass=f volumenames=later scratch=no");
    run("rename filespace ann /home /before");
    server.forget();
    finish("import node ann filedata=all mergefilespaces=yes devclass=f volumenames=later");
    // The volume with the changes comes first here. Without the archives there is nothing that
    // could take them over.
    EXPECT_TRUE(server.says(XI_OBJECT_SKIPPED)) << "they are not there yet";
    EXPECT_EQ(read("/home").size(), 0u);
    finish("import node ann filedata=all mergefilespaces=yes devclass=f volumenames=first");
    EXPECT_NE(read("/home"), read("/before"));
    // The changes must reach the archives that exist, and a second import must leave the same
    // result.
    for (int i = 0; i < 2; i++) {
        finish("import node ann filedata=all mergefilespaces=yes devclass=f volumenames=later");
        EXPECT_EQ(read("/home"), read("/before"));
    }
    clockJump(-days);
}

// The file was stored again after a deletion, and its newest version does not arrive.
TEST_F(ExportedFiles, AnIncompleteExportLeavesAFileItsVersion)
{
    static constexpr int days = 3 * 24 * 3600, minute = 60;
    add("/again", 0);
    run("define devclass f devtype=file directory=.");
    finish("export node ann filedata=all devclass=f volumenames=first scratch=no");
    clockJump(days);
    replace("/again");
    clockJump(minute);
    {
        ImChanges changes({.node = node, .policy = pmOpenDomain(node)});
        changes.add(ImBackupDeactivate{{node, fs, ImObject::file, "/dir", "/again", 1}});
        TmTxn txn(HERE);
        EXPECT_EQ(changes.apply(txn), imOk);
        EXPECT_EQ(txn.end(), tmOk);
    }
    clockJump(minute);
    replace("/again", 5000);
    finish("export node ann filedata=all fromdate=today-1 devclass=f volumenames=later scratch=no");
    run("rename filespace ann /home /before");
    // With a single version allowed, an import that ended the old version in advance would leave
    // no active one when the newest fails to arrive.
    run("update copygroup standard standard standard verexists=1");
    run("activate policyset standard standard");
    finish("import node ann filedata=all devclass=f volumenames=first");
    finish("import node ann filedata=all mergefilespaces=yes devclass=f volumenames=later");
    EXPECT_EQ(run("select ll_name from backups where filespace_name='/home' and state='ACTIVE_VERSION'").rows,
              (Rows{{"/again"}}));
    clockJump(-days - 2 * minute);
}

TEST_F(ExportedFiles, KeysOfClientsGoAlong)
{
    const std::string key = "sixteen bytes of";
    ImChanges changes({.node = node, .policy = pmOpenDomain(node)});
    ImBackupInsert backup{{node, fs, ImObject::file, "/dir", "/secret", 1}};
    EXPECT_EQ(imAssignObjId(backup.id), imOk);
    backup.managementClass = pmDefaultClass;
    backup.clientKey = key;
    changes.add(backup);
    {
        TmTxn txn(HERE);
        EXPECT_EQ(changes.apply(txn), imOk);
        EXPECT_EQ(txn.end(), tmOk);
    }
    EXPECT_EQ(setNodeConv("ANN", 1), admOk); // imported filespaces get ids without bytes such as '*'
    finish("export node ann filedata=all toserver=there");
    EXPECT_EQ(read("/hom1").size(), 1u);
    TbRc rc;
    TmTxn txn(HERE);
    // Goes over the original and the copy. The key is looked up by the id of the object, so the
    // copy must have received one under its own id.
    for (const BackupObject& row : backupObjects.scan(txn, rc, node)) {
        std::string found;
        EXPECT_EQ(imGetObjectEncryptionKey(txn, row.id, found), imOk);
        EXPECT_EQ(found, key);
    }
}

// One file that clients cannot read would keep them from restoring the whole filespace.
TEST_F(ExportedFiles, OnlyWhatClientsCanHaveSentIsTaken)
{
    BackupObject bad{node, fs, ImState::active, ImObject::file, "/dir", "/bad", 1};
    // Makes the attributes longer than the receiving side accepts. This file is refused, while
    // /good in the same export must still arrive.
    bad.info.assign(1537, 'x');
    bad.managementClass = pmDefaultClass;
    storeData({store(bad, 5000)}, 5000);
    add("/good", 0);
    finish("export node ann filedata=backup toserver=there");
    EXPECT_EQ(read("/hom1"), (decltype(read(""))({{"/good", {0, 0}}})));
    EXPECT_EQ(server.count(XI_OBJECT_NOT_TAKEN), 1u);
}

// A rule for all filespaces becomes rules for the exported ones only.
TEST_F(ExportedFiles, WhoMayReadThemMayDoSoThere)
{
    const std::string all(1, anyCharacters);
    // No filespace is given, so the rule has 0 there and applies to all of them.
    AccessRule rule{.node = node, .copy = ImCopy::backup, .high = all, .low = all, .accessNode = "BOB"};
    rule.accessOwner = all;
    {
        TmTxn txn(HERE);
        EXPECT_EQ(imAddAuthRule(txn, rule), imOk);
        EXPECT_EQ(txn.end(), tmOk);
    }
    add("/file", 0);
    finish("export node ann filedata=all toserver=there");
    std::vector<AccessRule> rules;
    std::uint32_t came = 0;
    TmTxn txn(HERE);
    EXPECT_EQ(imGetFsId(txn, node, "/hom1", came), imOk);
    EXPECT_EQ(imGetAuthRules(txn, {node}, rules), imOk);
    ASSERT_EQ(rules.size(), 2u);
    // The original rule keeps 0 as its filespace, so the sum is the id of /hom1 whichever of the
    // two comes first. A copy that again applied to all filespaces would make it 0.
    EXPECT_EQ(rules[0].fs + rules[1].fs, came);
    EXPECT_EQ(rules[1].high + rules[1].low + rules[1].accessNode, rule.high + rule.low + rule.accessNode);
}

// The command that comes after the export may need any of them.
TEST_F(ExportedFiles, DefinitionsAreThereWhenTheirExportEnds)
{
    finish("export policy toserver=there replacedefs=yes");
    std::vector<std::string> ended;
    for (const ToldMessage& one : server.messages())
        if (one.number == XI_OP_COMPLETE.number) ended.push_back(one.text);
    ASSERT_EQ(ended.size(), 2u);
    // The import must report its end before the export does, because the end of the export is the
    // signal that the definitions can be used.
    EXPECT_NE(ended[0].find("IMPORT"), std::string::npos) << ended[0];
    EXPECT_EQ(server.count(XI_TARGET_FAILED), 0u);

    // The password of ANN has eight characters, so replacing her definition fails under the new
    // minimum.
    run("set minpwlength 12");
    finish("export node ann toserver=there replacedefs=yes");
    EXPECT_EQ(server.count(XI_TARGET_FAILED), 1u) << "her password is refused there";
    finish("export node ann filedata=all toserver=there replacedefs=yes");
    EXPECT_EQ(server.count(XI_TARGET_FAILED), 2u);
    // The failed definition must be reported, but it must not keep the export open as one that
    // could be restarted.
    EXPECT_EQ(joe->run("query export").rc, RC_NOTFOUND) << "a restart would not send her again";
}
