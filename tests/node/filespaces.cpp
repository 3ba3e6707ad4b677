// Requests about filespaces, and which other nodes can see them.
#include "inventory/imgroups.h"
#include "kernel/pattern.h"
#include "kernel/unicode.h"
#include "messages/inventory.h"
#include "messages/kernel.h"
#include "node/nodefixture.h"
#include "platform/filefaults.h"
#include "platform/pointcontrol.h"
#include "process/process.h"
#include "support/objects.h"

// Sends filespace requests as node ANN, as one of its users and as other nodes, and checks the
// reasons and what can be seen afterwards. The small functions in front build the verbs, the
// fixture enters three filespaces over a session that lasts for the whole test, and names() turns
// a query into one string to compare. Filespaces are addressed by number, in the order in which
// they were entered: 1 is /home and 2 is /usr. Deletions run as background processes, so tests
// await their message or hold them at a named point to look at the state in between.
static VerbBuilder fsQuery(std::string_view node, const std::string& pattern = "*")
{
    return VerbBuilder(VB_FSQry).set(vb::FSQry::node, node).set(vb::FSQry::name, encodePattern(pattern));
}

// The verb carries both a name and the type XFS, and the flags say what is taken over: 1 the name,
// 2 the type, 3 both. With 0 nothing changes, though the answer is still nodeOk.
static VerbBuilder fsUpdate(std::uint32_t fs, std::uint16_t flags, std::string_view name = "")
{
    using namespace vb::FSUpd;
    return VerbBuilder(VB_FSUpd).set(fsId, fs).set(updateFlags, flags).set(vb::FSUpd::name, name).set(fsType, "XFS");
}

// The patterns let the node in to everything in the filespace, whoever owns it. Number 0 stands
// for all filespaces of the node that makes the rule.
static VerbBuilder ruleFor(std::string_view node, std::uint32_t fs)
{
    using namespace vb::AuthDef;
    return VerbBuilder(VB_AuthDef)
        .set(ruleType, 11)
        .set(vb::AuthDef::node, node)
        .set(owner, encodePattern("*"))
        .set(fsId, fs)
        .set(hl, encodePattern("*"))
        .set(ll, encodePattern("*"));
}

static const std::string unicodeName = "/caf\xC3\xA9" + std::string(unicodeTag);

class NodeFilespaces : public NodeRequests
{
protected:
    NodeFilespaces()
    {
        // /home is sent twice on purpose: the second one neither fails the transaction nor takes a
        // number, so /usr is number 2.
        EXPECT_EQ(ann.change({newFs("/home"), newFs("/home"), newFs("/usr"), newFs(unicodeName, imUnicodeFs)}), nodeOk);
    }
    // Puts the reason in front of the names, so one comparison covers both. "0: /usr " is a
    // success with one name, and "2: " means that the client gets to see nothing.
    std::string names(NodeClient& client, std::string_view node)
    {
        const int reason = client.ask(fsQuery(node));
        return std::to_string(reason) + ": " + client.texts(vb::FSQryResp::name);
    }

    NodeClient ann{server.connect(), {.name = "ANN"}, "secret"};
};

TEST_F(NodeFilespaces, AreEnteredOnceAndChangedAsTheFlagsSay)
{
    EXPECT_EQ(names(ann, "ANN"), "0: /home /usr " + unicodeName + " ");
    EXPECT_EQ(ann.change(newFs("")), nodeInvalidVerb);
    // The cases build on each other: each one starts with the name and type that the one before it
    // left, and homeIs is what filespace 1 must look like afterwards. A refused update changes
    // nothing at all, so a rename to the taken name /usr with flags 3 leaves the type at EXT4,
    // too.
    const struct {
        VerbBuilder verb;
        int reason;
        const char* homeIs;
    } cases[] = {
        {fsUpdate(1, 0, "/new"), nodeOk, "/home EXT4"},
        {fsUpdate(1, 3, "/usr"), nodeExists, "/home EXT4"},
        {fsUpdate(1, 1, "/x" + std::string(unicodeTag)), nodeFsDiffers, "/home EXT4"},
        {fsUpdate(99, 2), nodeNoFs, "/home EXT4"},
        {fsUpdate(1, 2), nodeOk, "/home XFS"},
        {fsUpdate(1, 3, "/new"), nodeOk, "/new XFS"},
        {fsUpdate(1, 0x1801, "/home"), nodeOk, "/home XFS"}, // only FSUpdEx has the flags 0x1000 and 0x800
    };
    for (const auto& one : cases) {
        EXPECT_EQ(ann.change(one.verb), one.reason) << one.homeIs;
        // The next check reads the first answer, so there must be one.
        ASSERT_EQ(ann.ask(fsQuery("ANN")), nodeOk);
        EXPECT_EQ(std::string(ann.answers[0][vb::FSQryResp::name]) + " " +
                      std::string(ann.answers[0][vb::FSQryResp::fsType]),
                  one.homeIs);
    }
    using namespace vb::FSUpdEx;
    // Here the high flags do count: 0x1820 is 0x1000 + 0x800 + 0x20, three flags for the three
    // values that are read back below.
    EXPECT_EQ(ann.change(VerbBuilder(VB_FSUpdEx)
                             .set(fsId, 1)
                             .set(updateFlags, 0x1820)
                             .set(occupancy, 7)
                             .set(maxPath, 88)
                             .set(objCount, 99)),
              nodeOk);
    Filespace fs;
    EXPECT_EQ(imGetFsDefinition(TmTxn(HERE), idOf("ANN"), 1, fs), imOk);
    EXPECT_EQ(std::tuple(fs.occupancy, fs.longestPath, fs.objectCount), std::tuple(7, 88, 99));
}

TEST_F(NodeFilespaces, OthersKnowOfThoseInWhichTheyMayReadSomething)
{
    NodeClient bob = enter({.name = "BOB"}), lou = enter({.name = "LOU", .functions = oldClient});
    const VerbBuilder policy = VerbBuilder(VB_PSQry).set(vb::PSQry::node, "ANN");
    // A node without a rule gets the same answer as for a node that doesn't exist, so it can't
    // find out which names are in use.
    EXPECT_EQ(names(bob, "ANN"), "2: ");
    EXPECT_EQ(names(bob, "NOBODY"), "2: ");
    EXPECT_EQ(bob.ask(policy), nodeNotFound);
    // The name in a rule may be in lower case. BOB gets one filespace, LOU all of them.
    EXPECT_EQ(ann.change({ruleFor("bob", 2), ruleFor("LOU", 0)}), nodeOk);
    EXPECT_EQ(names(bob, "ANN"), "0: /usr ");
    EXPECT_EQ(names(lou, "ANN"), "0: /home /usr "); // an old client does not see the Unicode filespace
    // Rules work in one direction: ANN let BOB in, but sees nothing of his.
    EXPECT_EQ(names(ann, "BOB"), "2: ");
    // One rule for any filespace is enough to see the node's policy as well.
    EXPECT_EQ(bob.ask(policy), nodeOk);
}

TEST_F(NodeFilespaces, AccessRulesBelongToWhoMadeThem)
{
    // Signs on to the same node, but as one of its users. The session ann has no owner and acts
    // for the whole node.
    NodeClient jane = enter({.name = "ANN", .owner = "jane"});
    const auto without = [](std::uint32_t number) { return VerbBuilder(VB_AuthDel).set(vb::AuthDel::ruleId, number); };
    EXPECT_EQ(ann.ask(VB_AuthQry), nodeNotFound);
    EXPECT_EQ(ann.change(ruleFor("BOB", 1)), nodeOk);
    // Refused rules use up no number, so the rule that jane makes next is number 2.
    EXPECT_EQ(ann.change(ruleFor("BOB", 1)), nodeRuleExists);
    EXPECT_EQ(ann.change(ruleFor("BOB", 99)), nodeNoFs);
    EXPECT_EQ(jane.change(ruleFor("LOU", 2)), nodeOk);
    EXPECT_EQ(ann.ask(VB_AuthQry), nodeOk);
    EXPECT_EQ(ann.texts(vb::AuthQryRespEnhanced::node), "BOB LOU ");
    EXPECT_EQ(jane.ask(VB_AuthQry), nodeOk);
    EXPECT_EQ(jane.texts(vb::AuthQryRespEnhanced::node), "LOU ");
    // Whoever didn't make the rule is told that there is none, and this includes BOB, whom it lets
    // in.
    EXPECT_EQ(jane.change(without(1)), nodeNotFound);
    EXPECT_EQ(enter({.name = "BOB"}).change(without(1)), nodeNotFound);
    EXPECT_EQ(ann.change({without(1), without(2)}), nodeOk);
    EXPECT_EQ(ann.ask(VB_AuthQry), nodeNotFound);
    // Changing the name of a filespace is left to the node itself.
    EXPECT_EQ(jane.change(fsUpdate(1, 1, "/new")), nodeNotAuthorized);
}

TEST_F(NodeFilespaces, AccessRulesFollowTheNodesThatTheyLetIn)
{
    EXPECT_EQ(ann.change({ruleFor("BOB", 1), ruleFor("LOU", 1)}), nodeOk);
    // The rule goes along with the new name, while the rule of a removed node is deleted with it.
    command("rename node bob bill");
    command("remove node lou");
    EXPECT_EQ(ann.ask(VB_AuthQry), nodeOk);
    EXPECT_EQ(ann.texts(vb::AuthQryRespEnhanced::node), "BILL ");
}

// The second argument chooses what is deleted: 0 for everything, 10 for archives, 11 for backups.
static VerbBuilder fsDeletion(std::uint32_t fs, std::uint8_t what)
{
    return VerbBuilder(VB_FSDel).set(vb::FSDel::fsId, fs).set(vb::FSDel::repository, what);
}

TEST_F(NodeFilespaces, StayWhenTheClientTakesTheirDeletionBack)
{
    constexpr std::uint8_t undo = 2;
    EXPECT_TRUE(ann.send(VB_BeginTxn) && ann.send(fsDeletion(1, 0)));
    // The deletion may only start once the transaction is committed. Taken back, it starts no
    // process, which is why a single start is counted below although two deletions were sent.
    EXPECT_EQ(ann.endTxn(undo), nodeByClient);
    EXPECT_EQ(ann.change(fsDeletion(2, 0)), nodeOk);
    EXPECT_TRUE(server.says(IMFS_DEL_COMPLETE));
    EXPECT_EQ(server.count(PROC_STARTED), 1u);
    EXPECT_EQ(names(ann, "ANN"), "0: /home " + unicodeName + " ");
}

TEST_F(NodeFilespaces, CanOnlyBeReadFromTheAnswerOnWhileAUsersFilesAreDeleted)
{
    static constexpr const char* begin = "proc.begins";
    command("update node ann backdelete=yes archdelete=yes");
    NodeClient jane = enter({.name = "ANN", .owner = "jane"});
    const std::string before = names(ann, "ANN");
    const VerbBuilder late = newBackup("/late", 0).set(vb::BackInsNormEnhanced::owner, "jane");
    // Set before the request, or the process could be past the point before anybody waits for it.
    pointHold(begin);
    EXPECT_EQ(jane.change(fsDeletion(1, 0)), nodeOk);
    ASSERT_TRUE(pointAwait(begin));
    EXPECT_EQ(names(ann, "ANN"), before);
    // A new file of jane's would fall under the deletion that is still to run, so it is refused
    // until that has ended.
    EXPECT_EQ(jane.change(late), nodeNoFs) << "it would be deleted, too";
    EXPECT_TRUE(ann.send(newRestore("ANN", 1)));
    // Reading from the filespace is refused as well, even for the node itself; only queries are
    // still answered.
    EXPECT_EQ(ann.receive()[vb::EndNoQueryRestore::result], nodeNoFs);
    pointRelease(begin);
    EXPECT_TRUE(server.says(IMFS_DEL_COMPLETE));
    // Only jane's files were deleted, so the filespace remains and takes new ones, perhaps a
    // moment after the message.
    EXPECT_TRUE(untilTrue([&] { return jane.change(late) == nodeOk; }));
}

TEST_F(NodeFilespaces, GoOnBeingDeletedAfterAKill)
{
    static constexpr const char* begin = "im.fs.delete";
    const std::string journal = server.folder / "unsynced";
    store(BackupObject{.node = idOf("ANN"), .fs = 1, .type = ImObject::file, .high = "/", .low = "a"});
    pointHold(begin);
    command("delete filespace ann *");
    ASSERT_TRUE(pointAwait(begin));
    // From here the order matters. The power is cut while the deletion is held, and only then may
    // it and the server run to their end, so that the restart finds what a kill would have left
    // and not what an orderly halt wrote.
    filesKeepUnsynced(journal);
    filesCutPower();
    pointRelease(begin);
    server.halt();
    filesLoseUnsynced(journal);

    // Holds the resumed deletion before the server starts, so the client surely meets it
    // unfinished.
    pointHold(begin);
    server.start();
    NodeClient again = enter({.name = "ANN"});
    for (const char* const name : {"/home", "/usr"})
        EXPECT_NE(again.change(newFs(name)), nodeOk) << "what is stored there would be deleted";
    pointsForget();
    EXPECT_TRUE(server.says(IMFS_DEL_COMPLETE));
    // Once the deletion is through, the name can be entered again as a new filespace.
    EXPECT_TRUE(untilTrue([&] { return again.change(newFs("/home")) == nodeOk; }));
    // Another restart must not take up the finished deletion again, or it would hit the new /home.
    server.halt();
    server.start();
    NodeClient last = enter({.name = "ANN"});
    EXPECT_TRUE(untilTrue([&] { return names(last, "ANN") == "0: /home "; })) << names(last, "ANN");
}

TEST_F(NodeFilespaces, DoNotComeBackWhenTheServerHaltsInTheMiddle)
{
    static constexpr const char* begin = "im.fs.delete";
    pointHold(begin);
    command("delete filespace ann *");
    ASSERT_TRUE(pointAwait(begin));
    // The halt has to wait for the held process, so it needs its own thread. The deletion is let
    // go only after it was cancelled, which puts the halt in the middle of it.
    std::thread halt([this] { server.halt(); });
    ProcInfo deletion;
    EXPECT_TRUE(untilTrue([&] { return procNextInfo(1, deletion) && deletion.isCancelled; }));
    pointRelease(begin);
    halt.join();
    server.start();
    NodeClient again = enter({.name = "ANN"});
    // The cancelled deletion is finished after the restart, so no filespace comes back.
    EXPECT_TRUE(untilTrue([&] { return names(again, "ANN") == "2: "; }));
}

TEST_F(NodeFilespaces, AreDeletedByWhoMayDeleteWhatTheyHold)
{
    const std::uint32_t node = idOf("ANN");
    store(BackupObject{.node = node, .fs = 1, .type = ImObject::file, .high = "/", .low = "a"});
    store(ArchiveObject{.node = node, .fs = 1, .type = ImObject::file, .high = "/", .low = "b"});
    constexpr std::uint8_t archives = 10, backups = 11, both = 0;
    EXPECT_EQ(ann.change(fsDeletion(99, both)), nodeNoFs);
    // The node may delete archives but not backups at this point, and a request for both fails
    // because of the backups.
    EXPECT_EQ(ann.change(fsDeletion(1, both)), nodeMayNotDelete);
    EXPECT_EQ(ann.change(fsDeletion(1, backups)), nodeMayNotDelete);
    // An empty filespace needs no such right. The change of name in the same transaction doesn't
    // get in the way.
    EXPECT_EQ(ann.change({fsUpdate(2, 1, "/new"), fsDeletion(2, both)}), nodeOk); // the filespace is empty
    EXPECT_TRUE(server.says(IMFS_DEL_COMPLETE));
    EXPECT_EQ(ann.change(fsDeletion(1, archives)), nodeOk);
    EXPECT_TRUE(server.says(IMFS_DEL_COMPLETE, 2));
    // The backup is still in /home, so the filespace stays; it goes only when the backups are
    // deleted as well.
    EXPECT_EQ(names(ann, "ANN"), "0: /home " + unicodeName + " ");
    command("update node ann backdelete=yes");
    EXPECT_EQ(ann.change(fsDeletion(1, backups)), nodeOk);
    EXPECT_TRUE(server.says(IMFS_DEL_COMPLETE, 3));
    EXPECT_EQ(names(ann, "ANN"), "0: " + unicodeName + " ");
}

TEST_F(NodeFilespaces, OneUserTakesNothingFromTheOthers)
{
    const std::uint32_t node = idOf("ANN");
    NodeClient jane = enter({.name = "ANN", .owner = "jane"});
    // Stores one file with the given owner and, if map is not 0, a role in a group; the id it
    // gives back is what join and the last checks need.
    const auto keep = [node](std::uint32_t fs, const std::string& name, const char* owner, std::uint32_t map = 0) {
        BackupObject row{.node = node, .fs = fs, .type = ImObject::file, .high = "/", .low = name};
        row.owner = owner;
        if (map) row.groupMap = map;
        return store(row);
    };
    const auto join = [&](std::uint64_t leader, std::vector<std::uint64_t> members) {
        EXPECT_EQ(commit([&](TmTxnDesc* txn) {
                      return imAssignGroupMembers(txn, {node}, {.leader = leader, .members = members}) ? admInternal
                                                                                                       : admOk;
                  }),
                  admOk);
    };
    // One object for each case: a leader without owner that has files of jane and joe, a group
    // that is all jane's, her leader of joe's file, and a lone file in /usr. The file of joe is in
    // two groups.
    const std::uint64_t leader = keep(1, "all", "", imPeerLeader), shared = keep(1, "shared", "jane"),
                        own = keep(1, "own", "jane", imPeerLeader), member = keep(1, "member", "jane"),
                        joes = keep(1, "joes", "joe"), alone = keep(2, "alone", "jane"),
                        mixed = keep(1, "mixed", "jane", imPeerLeader);
    join(leader, {shared, joes});
    join(own, {member});
    join(mixed, {joes});
    command("update node ann backdelete=yes archdelete=yes");
    namespace V = vb::BackInsNormEnhanced;
    const std::uint8_t image = smObjTypeToWire(static_cast<std::uint8_t>(ImObject::imageBase));
    EXPECT_EQ(jane.change(newBackup("/image", 0).set(V::owner, "jane").set(V::objType, image)), nodeOk);
    // The update of a user is accepted but has no effect: no date is set, and the type is still
    // EXT4 at the end although these flags include the one for it.
    EXPECT_EQ(jane.change(fsUpdate(1, 0x3E)), nodeOk);
    Filespace fs;
    EXPECT_EQ(imGetFsDefinition(TmTxn(HERE), node, 1, fs), imOk);
    EXPECT_FALSE(fs.backupStart || fs.backupEnd || fs.imageDate) << "the next backups go by these";

    VerbBuilder leaderDeletion(VB_ObjectDel);
    leaderDeletion.set(vb::ObjectDel::repository, 11).set(vb::ObjectDel::objId, mixed);
    // The object is jane's, but it leads a file of joe's, so she can't delete it by its id either.
    EXPECT_EQ(jane.change(leaderDeletion), nodeNotAuthorized);
    EXPECT_EQ(jane.change({fsDeletion(1, 0), fsDeletion(2, 0)}), nodeOk);
    EXPECT_TRUE(server.says(IMFS_DEL_COMPLETE, 2));
    // Both filespaces stay, even /usr, whose only file was hers.
    EXPECT_EQ(names(ann, "ANN"), "0: /home /usr " + unicodeName + " ");
    EXPECT_EQ(ann.texts(vb::FSQryResp::fsType), "EXT4 EXT4 EXT4 ");
    TmTxn txn(HERE);
    BackupObject row;
    // These stay for different reasons: leader and joes are not jane's, shared belongs to a group
    // that somebody else leads, and mixed still leads joe's file.
    for (const std::uint64_t id : {leader, shared, joes, mixed}) EXPECT_EQ(imGetBackupRow(txn, id, row), imOk);
    for (const std::uint64_t id : {own, member, alone}) EXPECT_EQ(imGetBackupRow(txn, id, row), imNotFound);
}
