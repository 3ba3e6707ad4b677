// Requests of clients: their options, work for another node, an administrator's rights and events.
#include "accounts/accounts.h"
#include "bitfile/bftables.h"
#include "db/tm_private.h"
#include "inventory/imfs.h"
#include "inventory/imgroups.h"
#include "inventory/imtables.h"
#include "kernel/options.h"
#include "kernel/paths.h"
#include "node/nodefixture.h"
#include "platform/file.h"
#include "platform/pointcontrol.h"
#include "process/process.h"
#include "session/signon/token.h"
#include "session/smmonitor.h"
#include "storage/sequential/as_private.h"
#include "support/objects.h"

// ---- Transactions --------------------------------------------------------------------------------------------------

static TmTxnDesc* txnOfAnySession() // ignores the server's own transactions
{
    // The lock covers only the search. The pointer goes out after the lock is released, so a
    // caller needs a transaction that nothing else ends in the meantime, such as the one that a
    // waiting client keeps open.
    const Locked lock(tmMutex);
    for (const auto& [tsn, txn] : TMV->txns)
        if (txn->owner.session) return txn.get();
    // Null means that no client has a transaction yet, and callers poll on that.
    return nullptr;
}

// The server throws out an open transaction, and the client hears of it only when it asks for the
// end. The change that follows in the same session must succeed, so the loss costs the transaction
// but not the session.
TEST_F(NodeRequests, ClientsLearnThatTheFullLogHasEndedTheirTransaction)
{
    NodeClient ann = enter({.name = "ANN"});
    smMonitorStop();                              // the monitor would end the session
    EXPECT_EQ(ann.change(newFs("/usr")), nodeOk); // waits for the end of the sign-on
    // The client gets no answer to the begin, so the test has to poll until the server has made
    // the transaction. It is an ASSERT because the next line dereferences what the search finds.
    ASSERT_TRUE(ann.send(VB_BeginTxn) && untilTrue([] { return txnOfAnySession() != nullptr; }));
    EXPECT_TRUE(tmEvict(*txnOfAnySession()));
    EXPECT_EQ(ann.endTxn(), nodeNoLogSpace);
    EXPECT_EQ(ann.change(newFs("/home")), nodeOk);
}

// Two sessions first block each other over the only two volumes, then one file is larger than the
// pool can ever hold. Each way of running out of room has its own reason for the client.
TEST_F(NodeRequests, ClientsLearnWhyNoPoolTakesTheirFiles)
{
    // The sizes below depend on this capacity: 3,000,000 bytes fit on one volume, but another
    // 2,000,000 do not. Each session therefore needs a second volume, while the first pool may
    // have only two and its next pool none.
    command("define devclass files devtype=file maxcapacity=4m");
    command("define stgpool second files maxscratch=0");
    command("define stgpool first files maxscratch=2 nextstgpool=second");
    command("update copygroup standard standard standard destination=first");
    command("activate policyset standard standard");
    command("update node ann maxnummp=2");
    NodeClient ann = enter({.name = "ANN"}), other = enter({.name = "ANN"});
    EXPECT_EQ(ann.change(newFs("/home")), nodeOk);
    const auto store = [](NodeClient& client, const char* name, std::size_t bytes) {
        EXPECT_TRUE(client.send(newBackup(name, bytes)) && client.sendObject(std::vector<std::byte>(bytes)));
    };
    EXPECT_TRUE(ann.send(VB_BeginTxn) && other.send(VB_BeginTxn));
    store(ann, "/a", 3'000'000);
    store(other, "/b", 3'000'000);
    // Both sessions must have their output volume before either stores more. Otherwise one of them
    // could take both volumes and the deadlock would not come about.
    EXPECT_TRUE(untilTrue([] { return asListOutputs().size() == 2; }));
    ThreadIndex thread = -1;
    const auto storeMore = [&] { return store(ann, "/c", 2'000'000), ann.endTxn(); };
    // The end of a transaction waits for the server's answer, and each session here waits for the
    // other. The two ends must overlap, so one of them runs in a thread of its own.
    ASSERT_EQ(pkCreateThread("client", storeMore, &thread), 0);
    store(other, "/d", 2'000'000); // each of them needs the other's volume
    const int reason = other.endTxn();
    // It is open which session loses, so the two reasons are compared as a set. Two equal reasons
    // would collapse to one element and fail the test: exactly one session has to succeed and the
    // other has to give way.
    EXPECT_EQ((std::set{reason, pkJoinThread(thread)}), (std::set<int>{nodeOk, nodeWriteFailed}));

    // The same file is refused for two different reasons. With access readwrite, 9,000,000 bytes
    // would need three volumes where two are allowed; with readonly, the access is what the client
    // is told about.
    for (const auto& [access, why] : {std::pair("readwrite", nodeNoSpace), {"readonly", nodeNotWritable}}) {
        command(std::string("update stgpool first access=") + access);
        EXPECT_TRUE(ann.send(VB_BeginTxn));
        store(ann, "/e", 9'000'000);
        EXPECT_EQ(ann.endTxn(), why);
    }
}

// ---- Settings of administrators ------------------------------------------------------------------------------------

TEST_F(NodeRequests, FilesLieTogetherUnlessPeopleWantThemAlone)
{
    addVolume("backuppool");
    EXPECT_EQ(enter({.name = "ANN"}).change(newFs("/home")), nodeOk);
    // Each call signs on afresh, so the second run starts with the changed setting of the node.
    // The files are stored and committed first, and only then does a transaction of the test read
    // the table.
    const auto aggregatesAfterTwoFiles = [this] {
        NodeClient ann = enter({.name = "ANN"});
        const std::vector<std::byte> data(1000, std::byte{1});
        EXPECT_TRUE(ann.send(VB_BeginTxn));
        for (const char* const name : {"/a", "/b"})
            EXPECT_TRUE(ann.send(newBackup(name, data.size())) && ann.sendObject(data));
        EXPECT_EQ(ann.endTxn(), nodeOk);
        TmTxn txn(HERE);
        TbRc rc;
        int count = 0;
        // The scan counts the rows of the whole table, not those of this call. That is why the
        // second call must still find 1: its two files have added no aggregate to the one from the
        // first call.
        for ([[maybe_unused]] const Aggregate& row : aggregates.scan(txn, rc)) count++;
        return count;
    };
    EXPECT_EQ(aggregatesAfterTwoFiles(), 1);
    command("update node ann fileaggr=no");
    EXPECT_EQ(aggregatesAfterTwoFiles(), 1) << "of the first two";
}

// The first two questions differ in their cause but not in their answer: at first the node has no
// option set, then it has one without options. Both give nodeNotFound.
TEST_F(NodeRequests, ClientsGetTheOptionsOfTheirNode)
{
    NodeClient ann = enter({.name = "ANN"});
    command("define cloptset laptops");
    EXPECT_EQ(ann.ask(VB_OptQry), nodeNotFound);
    command("update node ann cloptset=laptops");
    EXPECT_EQ(ann.ask(VB_OptQry), nodeNotFound);
    command("define clientopt laptops sessions 4 force=yes");
    command("define clientopt laptops inclexcl 'exclude *.tmp'");
    ASSERT_EQ(ann.ask(VB_OptQry), nodeOk);
    // Each option begins with its own length in two bytes, and that length includes a head of five
    // bytes: 18 is 5 + 13 for the exclude text, 6 is 5 + 1 for the "4". The literal is split
    // before the 4 because \14 would be read as one octal escape, and the explicit 24 keeps the
    // embedded zeros.
    constexpr std::string_view expected{"\0\x12\0\3\0exclude *.tmp\0\6\0\6\1"
                                        "4",
                                        24};
    EXPECT_EQ(nodeTextOf(ann.answers[0], vb::OptQryResp::options), expected);

    const std::string longOne(1000, 'x');
    for (int i = 0; i < 40; i++) command("define clientopt laptops inclexcl " + longOne);
    EXPECT_EQ(ann.ask(VB_OptQry), nodeOk);
    ASSERT_EQ(ann.answers.size(), 2); // the options are too long for a single verb
    // The first verb takes the old option of 18 bytes and 32 of the long ones, at 5 + 1000 bytes
    // each, which makes 32,178. An option is not split between verbs: the other 8 long ones and
    // the short one for sessions come in the second.
    EXPECT_EQ(nodeTextOf(ann.answers[0], vb::OptQryResp::options).size(), 18 + 32 * 1005);
}

// A server that stores data here sends its key.
TEST_F(NodeRequests, AServerSetsItsKeyOnlyWhereThereIsNone)
{
    server.add(NodeRegistration{.name = "VAULT", .password = "secret", .type = NodeType::server});
    // Signs on as the server node, shows one key, then tries to store another in a transaction.
    // The result joins the verdict on the shown key, the reason of the transaction and the key
    // that the node has afterwards.
    const auto attempt = [this](const char* shown, const char* sent) {
        TestClient client(server.connect());
        EXPECT_EQ(client.signOn({.kind = SessionKind::serverNode, .type = ClientType::serverNode, .name = "VAULT"}),
                  signOnAccepted);
        client.send(VerbBuilder(VB_ServerVerify).set(vb::ServerVerify::mode, 1).set(vb::ServerVerify::key, shown));
        // The verdict on the key comes before the proof of the password, so it has to be read here
        // or prove would meet the wrong verb.
        const int verdict = client.receive()[vb::ServerVerifyResp::result];
        EXPECT_EQ(client.prove("secret"), AuthVerdict::accepted);
        client.send(VB_BeginTxn);
        client.send(VerbBuilder(VB_ServerUpdKey).set(vb::ServerUpdKey::key, sent));
        const int reason = client.endTxn();
        return std::to_string(verdict) + " " + std::to_string(reason) + " " + admGetNodeKey("VAULT");
    };
    // No key is stored yet, so the verdict is 3, the update commits with 0 and FIRST stays. From
    // here on the stored key is FIRST, and the next two attempts depend on that.
    EXPECT_EQ(attempt("", "FIRST"), "3 0 FIRST");
    // A different key gives the verdict 4, and the update fails with FIRST still in place. The
    // line after it shows that even the matching key, verdict 1, gives no right to replace what is
    // stored.
    EXPECT_EQ(attempt("OTHER", "OTHER"), "4 -1 FIRST");
    EXPECT_EQ(attempt("FIRST", "OTHER"), "1 -1 FIRST");

    for (const bool isRight : {true, false}) { // a server with another key can change nothing
        TestClient client(server.connect());
        client.signOn({.kind = SessionKind::serverNode, .type = ClientType::serverNode, .name = "VAULT"});
        client.send(VerbBuilder(VB_ServerVerify)
                        .set(vb::ServerVerify::mode, 1)
                        .set(vb::ServerVerify::key, isRight ? "FIRST" : "OTHER"));
        client.receive();
        // The password is accepted in both rounds, so the key alone decides whether the new file
        // space is allowed.
        EXPECT_EQ(client.prove("secret"), AuthVerdict::accepted);
        client.send(VB_BeginTxn);
        client.send(newFs(isRight ? "/right" : "/wrong"));
        EXPECT_EQ(client.endTxn(), isRight ? nodeOk : nodeNotAuthorized);
    }
}

// ---- Changes of backups --------------------------------------------------------------------------------------------

class BackupChanges : public NodeRequests
{
protected:
    // The sessions are members and so exist before this body runs. It gives ANN her first file
    // space, which the helpers below address with the fixed number 1.
    BackupChanges() { EXPECT_EQ(ann.change(newFs("/home")), nodeOk); }

    // Puts a file straight into the inventory, without a session, and gives its id. The owner is
    // joe, who is neither of the two sessions, so tests can tell the rights of the whole node from
    // those of a single user.
    static std::uint64_t backup(const std::string& low, std::optional<std::uint32_t> groupMap = {})
    {
        BackupObject object{.node = idOf("ANN"), .fs = 1, .type = ImObject::file, .high = "/dir", .low = low};
        object.copyGroup = object.managementClass = 1;
        object.owner = "joe";
        object.groupMap = groupMap;
        return store(object);
    }
    // Sets only the fields that name the object. A caller adds what its verb needs beyond that,
    // from the namespace of that verb.
    static VerbBuilder about(VerbCode code, std::string_view low)
    {
        using namespace vb::BackDel; // the other verbs begin with the same fields
        return VerbBuilder(code)
            .set(fsId, 1)
            .set(objType, smObjTypeToWire(static_cast<std::uint8_t>(ImObject::file)))
            .set(hl, "/dir")
            .set(ll, low);
    }
    // The owner and the info are always sent, and the flags choose which of them the server takes:
    // with 0 both stay as they were, with 3 both change. The length 3 leaves out the terminating
    // zero of the literal.
    static VerbBuilder update(std::string_view low, std::uint16_t flags, std::string_view newOwner = "")
    {
        using namespace vb::BackUpd;
        return about(VB_BackUpd, low)
            .set(copyGroupId, 1)
            .set(updateFlags, flags)
            .set(owner, newOwner)
            .set(objInfo, std::as_bytes(std::span("new", 3)));
    }
    static VerbBuilder group(std::uint16_t wanted, std::uint64_t leader = 0, std::vector<std::uint64_t> ids = {})
    {
        using namespace vb::GroupHandler;
        // The ids go into the verb as raw bytes, so each is first turned into the byte order of
        // the wire. The vector is a parameter by value, and the caller's ids stay as they are.
        for (std::uint64_t& each : ids) each = bytes::big(each);
        return VerbBuilder(VB_GroupHandler)
            .set(action, wanted)
            .set(groupType, 2)
            .set(groupLeaderId, leader)
            .set(memberCount, static_cast<std::uint32_t>(ids.size()))
            .set(members, std::as_bytes(std::span(ids)));
    }

    // Both sessions sign on to the same node with its password. This one names no owner and may
    // change joe's files; the other is bound to the user jane and may not.
    NodeClient ann{server.connect(), {.name = "ANN"}, "secret"};
    NodeClient jane{server.connect(), {.name = "ANN", .owner = "jane"}, "secret"};
};

// The cases run against one object, and each starts from what the earlier ones have left. A
// refused change must show the state of the line before, so their order cannot be altered freely.
TEST_F(BackupChanges, AreMadeWhenTheTransactionCommits)
{
    const std::uint64_t id = backup("/a");
    const auto renamed = [](std::string_view from, std::string_view to) {
        using namespace vb::BackRename;
        return about(VB_BackRename, from).set(newHl, "/dir").set(newLl, to);
    };
    // Looks the object up by its id, which a rename does not alter, in a new transaction that sees
    // what has been committed. Name, owner and info are joined with blanks, so an object without
    // info ends in a blank, as in "/a joe ".
    const auto isNow = [id] {
        BackupObject row;
        EXPECT_EQ(imGetBackupRow(TmTxn(HERE), id, row), imOk);
        return row.low + " " + row.owner + " " + row.info + (row.state == ImState::active ? "" : " inactive");
    };
    const struct {
        NodeClient& client;
        VerbBuilder verb;
        int reason;
        const char* isThen;
    } cases[] = {
        {ann, update("/a", 0), nodeOk, "/a joe "},
        {jane, update("/a", 2), nodeNotAuthorized, "/a joe "},
        {jane, update("/a", 1, "joe"), nodeNotAuthorized, "/a joe "},
        {ann, update("/a", 3, "liz"), nodeOk, "/a liz new"},
        {jane, renamed("/a", "/b"), nodeNotAuthorized, "/a liz new"},
        {ann, renamed("/x", "/b"), nodeNoActive, "/a liz new"},
        {ann, renamed("/a", "/b"), nodeOk, "/b liz new"},
        {jane, about(VB_BackDel, "/b").set(vb::BackDel::copyGroupId, 1), nodeNotAuthorized, "/b liz new"},
        {jane, about(VB_BackDel, "/b").set(vb::BackDel::copyGroupId, 1).set(vb::BackDel::objType, 255),
         nodeNotAuthorized, "/b liz new"},
        {jane, about(VB_BackRebind, "/b").set(vb::BackRebind::copyGroupId, 1), nodeNotAuthorized, "/b liz new"},
        {ann, about(VB_BackDel, "/b").set(vb::BackDel::copyGroupId, 1), nodeOk, "/b liz new inactive"},
    };
    int number = 0;
    for (const auto& one : cases) {
        // One call to change is a whole transaction, so the row read on the next line already
        // shows its outcome. After the delete the row is still there, only inactive.
        EXPECT_EQ(one.client.change(one.verb), one.reason) << ++number;
        EXPECT_EQ(isNow(), one.isThen) << number;
    }
    const VerbBuilder both = VerbBuilder(VB_BackRenameEnhanced)
                                 .set(vb::BackRenameEnhanced::version, 1)
                                 .set(vb::BackRenameEnhanced::merge, 1)
                                 .set(vb::BackRenameEnhanced::forceMerge, 1);
    EXPECT_EQ(ann.change(both), nodeInvalidVerb);
}

// The owner named in the verb is not enough to decide. The server also has to look at who owns the
// newest version of that name, and at who owns the base that a delta builds on.
TEST_F(BackupChanges, OneUserStoresNothingInTheNameOfOthers)
{
    backup("/joes");
    // The size is 0, so no data has to follow the verb and each attempt is a single change.
    const auto insert = [](std::string_view name, std::string_view owner) {
        return newBackup(name, 0).set(vb::BackInsNormEnhanced::owner, owner);
    };
    EXPECT_EQ(jane.change(insert("/new", "joe")), nodeNotAuthorized);
    EXPECT_EQ(jane.change(insert("/new", "")), nodeNotAuthorized);
    EXPECT_EQ(jane.change(insert("/joes", "jane")), nodeNotAuthorized) << "it would become hers";
    EXPECT_EQ(jane.change(insert("/new", "jane")), nodeOk);
    // The session for the whole node may store in joe's name. This puts a version of joe's above
    // jane's own, and that is what makes her next attempt fail although an older version is hers.
    EXPECT_EQ(ann.change(insert("/new", "joe")), nodeOk);
    EXPECT_EQ(jane.change(insert("/new", "jane")), nodeNotAuthorized) << "the newest version is joe's";
    namespace V = vb::BackInsNormEnhanced;
    constexpr std::uint8_t delta = 9;
    const std::span<const std::byte> token = std::as_bytes(std::span("T", 1));
    EXPECT_EQ(ann.change(insert("/base", "joe").set(V::token, token)), nodeOk);
    // The delta names jane as its owner, but its token matches the base that was just stored for
    // joe, so she is refused all the same.
    EXPECT_EQ(jane.change(newBackup("/base", 0).set(V::owner, "jane").set(V::objType, delta).set(V::token, token)),
              nodeNotAuthorized);
    EXPECT_EQ(jane.change(VerbBuilder(VB_MigrIns).set(vb::MigrIns::fsId, 1).set(vb::MigrIns::size, 1)),
              nodeNotAuthorized);

    const auto archive = [](std::string_view of) {
        using namespace vb::ArchInsNorm;
        VerbBuilder verb(VB_ArchInsNorm);
        verb.set(version, 2).set(filespace, "/home").set(objType, 1).set(hl, "/dir").set(ll, "/a").set(owner, of);
        return verb;
    };
    EXPECT_EQ(jane.change(archive("joe")), nodeNotAuthorized);
    EXPECT_EQ(jane.change(archive("jane")), nodeOk);
}

// An older client would mistake a delta for the whole file.
TEST_F(BackupChanges, WithDeltasAreForNewerClientsOnly)
{
    enum : std::uint8_t { delta = 9, base = 10 };
    const auto file = [](std::uint8_t type) {
        using namespace vb::BackInsNormEnhanced;
        return newBackup("/a", 0).set(objType, type).set(token, std::as_bytes(std::span("token", 5)));
    };
    // Signs on as a client that lacks canSubfiles and gives only the verdict. The client is a
    // temporary, so its connection does not outlast the call.
    const auto signOnOlder = [this] {
        return TestClient(server.connect()).signOn({.name = "ANN", .functions = without(canSubfiles)});
    };
    // There is nothing yet that the delta could apply to, so it is refused. Once the base is
    // stored, the same verb succeeds.
    EXPECT_EQ(ann.change(file(delta)), nodeNoBase);
    EXPECT_EQ(ann.change(file(base)), nodeOk);
    // A base alone is still a whole file, so the older client may sign on. Only after the first
    // delta does the same attempt give signOnTooOld, while ann's session goes on as before.
    EXPECT_EQ(signOnOlder(), signOnAccepted);
    EXPECT_EQ(ann.change(file(delta)), nodeOk);
    EXPECT_EQ(signOnOlder(), signOnTooOld);
    EXPECT_EQ(ann.change(file(delta)), nodeOk);
}

TEST_F(BackupChanges, LetObjectsJoinAGroupAndLeaveIt)
{
    enum : std::uint16_t { begin = 2, end = 3, goOn = 4, join = 5, leave = 6 };
    const std::uint64_t leader = backup("/group", imPeerLeader), member = backup("/a");
    NodeClient bob = enter({.name = "BOB"});
    // Asks the inventory itself for the groups of the member, so that a refused request can be
    // shown to have changed nothing.
    const auto leaders = [member] {
        std::vector<std::uint64_t> found;
        EXPECT_EQ(imGetPeerLeaders(TmTxn(HERE), {idOf("ANN"), 1, member}, found), imOk);
        return found;
    };
    // No object has the id member + 99. Joining such a group fails, while leaving it succeeds.
    EXPECT_EQ(ann.change(group(join, member + 99, {member})), nodeNotFound);
    EXPECT_EQ(ann.change(group(leave, member + 99, {member})), nodeOk); // nothing to do
    EXPECT_EQ(ann.change(group(join, leader, {member})), nodeOk);
    EXPECT_EQ(leaders(), std::vector{leader});
    // BOB is another node and names ANN's objects by their ids. Knowing the ids must not be
    // enough, and the member is still in its group afterwards.
    EXPECT_EQ(bob.change(group(leave, leader, {member})), nodeNotAuthorized);
    EXPECT_EQ(leaders(), std::vector{leader});
    EXPECT_EQ(ann.change(group(leave, leader, {member})), nodeOk);
    EXPECT_EQ(leaders(), std::vector<std::uint64_t>());

    EXPECT_EQ(ann.change(group(join, leader, {leader})), nodeBadGroup);
    EXPECT_EQ(ann.change(group(leave, leader, {leader})), nodeBadGroup);
    // The failure set at this point makes the next join behave as if the group were full, without
    // thousands of members having to be stored. The object must not be left in the group.
    pointFail("node.group.full", 1);
    EXPECT_EQ(ann.change(group(join, leader, {member})), nodeTooMany);
    EXPECT_EQ(leaders(), std::vector<std::uint64_t>());
    // The verb claims one member but carries none, because group has been called without ids. The
    // count has to agree with the bytes that follow.
    EXPECT_EQ(ann.change(group(join).set(vb::GroupHandler::memberCount, 1)), nodeInvalidVerb);
    EXPECT_EQ(ann.change(group(goOn, leader)), nodeOk);
    // To go on with a group, the id has to be that of a leader and the session has to have rights
    // to it. A plain member, another node and a single user who is not the owner all get the same
    // reason.
    EXPECT_EQ(ann.change(group(goOn, member)), nodeBadGroup);
    EXPECT_EQ(bob.change(group(goOn, leader)), nodeBadGroup);
    EXPECT_EQ(jane.change(group(goOn, leader)), nodeBadGroup);
    // Begin and end belong together inside one transaction. An end without a begin and a second
    // begin after the first are both answered with -1.
    EXPECT_EQ(ann.change({group(begin), group(end)}), nodeOk);
    EXPECT_EQ(ann.change(group(end)), -1);
    EXPECT_EQ(jane.change({group(begin), group(begin)}), -1);
}

// Both lists open a group and then send one verb more than the limit allows. New members pass, but
// deletions inside the same open group count as usual and break off the transaction.
TEST_F(BackupChanges, OnlyMembersOfAGroupAreNotCounted)
{
    constexpr std::uint16_t begin = 2, most = 5;
    command("update node ann txngroupmax=" + std::to_string(most));
    // The fixture's own session signed on before the limit was changed, so this test uses a new
    // one.
    NodeClient client = enter({.name = "ANN"});
    std::vector<VerbBuilder> members{group(begin)}, others{group(begin)};
    // The loop includes most itself, so with a limit of 5 it adds six verbs to each list.
    for (int i = 0; i <= most; i++) {
        members.push_back(newBackup("/" + std::to_string(i), 0));
        others.push_back(about(VB_BackDel, "/a"));
    }
    EXPECT_EQ(client.change(members), nodeOk);
    EXPECT_EQ(client.change(others), -1);
}

// New members of a deleted group would be deleted with it.
TEST_F(BackupChanges, NothingJoinsAGroupThatGoesMeanwhile)
{
    constexpr std::uint16_t goOn = 4;
    const std::uint64_t replaced = backup("/group", imPeerLeader), deleted = backup("/other", imPeerLeader);
    NodeClient other = enter({.name = "ANN"});
    // True once the server has reached the backup verb in some session. That is the sign that the
    // group has been accepted and the transaction is still open.
    const auto isStoring = [] {
        const auto sessions = smSessions();
        return std::any_of(sessions.begin(), sessions.end(),
                           [](const auto& one) { return one->lastVerb == VB_BackInsNormEnhanced; });
    };
    // Opens the gap that this test is about: the new member is sent, the group changes in the
    // meantime, and only then does the client ask for the end. Without the wait the change could
    // come before the group was even looked up.
    const auto joins = [&](std::uint64_t leader, const auto& meanwhile) {
        EXPECT_TRUE(ann.send(VB_BeginTxn) && ann.send(group(goOn, leader)) && ann.send(newBackup("/late", 0)));
        EXPECT_TRUE(untilTrue(isStoring));
        meanwhile();
        return ann.endTxn();
    };
    // Run first with nothing happening in between, to show that the sequence itself is valid and
    // that only the deletion makes the later ones fail.
    EXPECT_EQ(joins(replaced, [] {}), nodeOk);
    EXPECT_EQ(joins(replaced,
                    [&] {
                        const VerbBuilder end = about(VB_BackDel, "/group").set(vb::BackDel::copyGroupId, 1);
                        EXPECT_EQ(other.change(end), nodeOk);
                    }),
              nodeNotFound);
    EXPECT_EQ(ann.change(group(goOn, replaced)), nodeBadGroup);
    EXPECT_EQ(joins(deleted,
                    [&] {
                        using namespace vb::ObjectDel;
                        EXPECT_EQ(other.change(VerbBuilder(VB_ObjectDel).set(repository, 11).set(objId, deleted)),
                                  nodeOk);
                        // The expiration runs as a process of its own, so the test waits until it
                        // is over. Otherwise ann could end her transaction while the deleted
                        // leader was still in the inventory.
                        command("expire inventory");
                        EXPECT_TRUE(untilTrue([] { return !procIsRunning("Expiration"); }));
                    }),
              nodeNotFound);
}

// ---- Working for another node --------------------------------------------------------------------------------------

class ProxyNodes : public NodeRequests
{
protected:
    // Gives the return code from the answer, where 0 means that the session now works for the
    // node, or -1 if some other verb came back. The whole answer is dropped, so a test that needs
    // more of it sends the verb itself.
    static int begin(TestClient& client, std::string_view node)
    {
        client.send(VerbBuilder(VB_PNBegin).set(vb::PNBegin::node, node));
        const Verb answer = client.receive();
        return answer.code() == VB_PNOpResp ? answer[vb::PNOpResp::rc] : -1;
    }
    // Unlike begin, this gives the type of the operation and not the return code, so success is 2
    // and not 0. Any other verb gives -1.
    static int end(TestClient& client)
    {
        client.send(VB_PNEnd);
        const Verb answer = client.receive();
        return answer.code() == VB_PNOpResp ? answer[vb::PNOpResp::opType] : -1;
    }
};

TEST_F(ProxyNodes, ASessionWorksForTheNodesThatPeopleHaveNamed)
{
    NodeClient ann = enter({.name = "ANN"}), jane = enter({.name = "ANN", .owner = "jane"});
    ASSERT_EQ(ann.change(newFs("/ann")), nodeOk);
    command("grant proxynode target=bob agent=ann");
    // These values differ from what the session has for ANN, so the answer to the begin can be
    // seen to describe BOB.
    command("update node bob backdelete=yes txngroupmax=99");
    EXPECT_EQ(begin(ann, "ann"), 4);
    // LOU exists but has not been granted, and NOBODY does not exist. Both give 21, so a client
    // cannot find out this way which nodes there are.
    EXPECT_EQ(begin(ann, "LOU"), 21);
    EXPECT_EQ(begin(ann, "NOBODY"), 21);
    command("lock node bob");
    EXPECT_EQ(begin(ann, "BOB"), 9);
    command("unlock node bob");
    // One message for each of the four refusals above, the node's own name included.
    EXPECT_EQ(server.count(SESS_PROXY_REFUSED), 4);

    ann.send(VerbBuilder(VB_PNBegin).set(vb::PNBegin::node, "bob"));
    const Verb answer = ann.receive();
    ASSERT_EQ(answer.code(), VB_PNOpResp);
    using namespace vb::PNOpResp;
    EXPECT_EQ(std::tuple(answer[rc], answer[domain], answer[backupDelete], answer[txnGroupMax]),
              std::tuple(0, "STANDARD", 1, 99));
    EXPECT_NE(answer[affinityId], 0);
    // The file space is made while the session works for BOB and must belong to him. The two
    // queries show it: during the work only /bob is listed, and after the end only /ann.
    EXPECT_EQ(ann.change(newFs("/bob")), nodeOk);
    EXPECT_EQ(ann.ask(VerbBuilder(VB_FSQry).set(vb::FSQry::name, "\x18")), nodeOk);
    EXPECT_EQ(ann.texts(vb::FSQryResp::name), "/bob ");
    EXPECT_EQ(end(ann), 2);
    EXPECT_EQ(ann.ask(VerbBuilder(VB_FSQry).set(vb::FSQry::name, "\x18")), nodeOk);
    EXPECT_EQ(ann.texts(vb::FSQryResp::name), "/ann ");
    EXPECT_TRUE(server.says(SESS_PROXY_ENDED));
    EXPECT_EQ(end(ann), -1);

    EXPECT_EQ(begin(jane, "BOB"), 0); // the session has the rights of a single user
    EXPECT_EQ(jane.change(VerbBuilder(VB_FSUpd).set(vb::FSUpd::fsId, 1).set(vb::FSUpd::updateFlags, 1)),
              nodeNotAuthorized);
    // She leaves without ending her work for BOB first. The server has to end it for her, which
    // the second message shows.
    jane.leave();
    EXPECT_TRUE(server.says(SESS_PROXY_ENDED, 2));
    command("remove node lou");
    // Both sessions have to be gone before the rename. Nothing in the test makes ann leave, so
    // this also relies on her second, unmatched end having closed her session.
    EXPECT_TRUE(untilTrue([] { return smSessions().empty(); }));
    command("rename node bob rob"); // nobody works for BOB now
}

// While the session works for BOB, a request to add an administrator's rights is refused at once,
// without asking for a password.
TEST_F(ProxyNodes, NobodyElseJoinsTheSession)
{
    FunctionMap functions = newClient;
    functions.set(canUserId);
    command("grant proxynode target=bob agent=ann");
    NodeClient ann(server.connect());
    EXPECT_EQ(ann.signOn({.name = "ANN", .functions = functions, .userId = "ANN"}), signOnAccepted);
    EXPECT_NE(ann.proveBoth("secret", ""), 202);
    ASSERT_EQ(begin(ann, "BOB"), 0);
    EXPECT_EQ(ann.ask(VerbBuilder(VB_SignAsAdmin).set(vb::SignAsAdmin::adminName, "LOU")), nodeBadPassword);
}

TEST_F(ProxyNodes, NodesLearnWhomTheyMayWorkForAndWhereTheseListen)
{
    NodeClient ann = enter({.name = "ANN"}), bob = enter({.name = "BOB"});
    // Registers an address for BOB and joins the reason of the transaction with the code in the
    // answer. Each accepted address replaces the one before it, so the last of the three is what
    // the queries below show.
    const auto listensAt = [&](std::string_view address) {
        using namespace vb::RegCadInfo;
        const int reason =
            bob.ask(VerbBuilder(VB_RegCadInfo).set(hlAddress, address).set(llAddress, "1581").set(commMethod, 1));
        return std::to_string(reason) + " " + bob.texts(vb::RegCadResp::rc);
    };
    EXPECT_EQ(listensAt("127.0.0.1"), "39 501 ");
    // This address begins with the very text of the refused one and is still accepted, so the
    // server has to compare the whole address and not its beginning.
    EXPECT_EQ(listensAt("127.0.0.11"), "0 0 ");
    EXPECT_EQ(listensAt("there.example"), "0 0 ");

    // Writes each answer as code, node, peer, address and method, closed by a bar. Empty fields
    // leave their blanks behind: "0 BOB  there.example 1|" has two of them because this kind of
    // query names no peer.
    const auto ask = [&](std::uint8_t type, std::string_view node = "") {
        using namespace vb::PNQry;
        (void)ann.ask(VerbBuilder(VB_PNQry).set(queryType, type).set(vb::PNQry::node, node));
        std::string all;
        for (const Verb& answer : ann.answers)
            all += std::to_string(answer[vb::PNQryResp::rc]) + " " + std::string(answer[vb::PNQryResp::node]) + " " +
                   std::string(answer[vb::PNQryResp::peerNode]) + " " + std::string(answer[vb::PNQryResp::hlAddress]) +
                   " " + std::to_string(answer[vb::PNQryResp::commMethod]) + "|";
        return all;
    };
    EXPECT_EQ(ask(0), "");
    EXPECT_EQ(ask(1, "BOB"), "21    0|");
    command("grant proxynode target=bob,lou agent=ann");
    // LOU has never registered an address, so hers is empty and the method is 99. BOB shows what
    // he registered before the grant.
    EXPECT_EQ(ask(0), "0 BOB  there.example 1|0 LOU   99|");
    // This type of query lists who may work for a node. The node itself is among them, so ANN, for
    // whom nobody else was named, still gets one row.
    EXPECT_EQ(ask(1, "bob"), "0 BOB ANN  99|0 BOB BOB there.example 1|");
    EXPECT_EQ(ask(1, "ANN"), "0 ANN ANN  99|");
    EXPECT_EQ(ask(7), "26    0|");
}

// ---- The rights of an administrator --------------------------------------------------------------------------------

TEST_F(NodeRequests, TheRightsOfAnAdministratorNeedHisPassword)
{
    const VerbBuilder nodeQuery = VerbBuilder(VB_QryNodes).set(vb::QryNodes::node, "*");
    // One session runs through the whole table, so each row inherits the rights from the rows
    // before it. A failed attempt leaves them alone, while JOE's success replaces BOSS's wide view
    // with his own narrow one.
    const struct {
        const char *name, *password;
        int code, reason;
        const char* knows; // nodes that the session can see afterwards
    } cases[] = {
        {"", "", -1, nodeNotFound, "ANN "},
        {"NOBODY", "", signOnUnknown, nodeBadPassword, "ANN "},
        {"SERVER_CONSOLE", "", signOnUnknown, nodeBadPassword, "ANN "},
        {"ANNA", "", signOnNotAuthorized, nodeBadPassword, "ANN "}, // has rights only for BOB
        {"BOSS", "wrong", signOnAccepted, nodeBadPassword, "ANN "},
        {"boss", "bosss", signOnAccepted, nodeOk, "ANN BOB DB LAPTOP LOU MAIL WEB "},
        {"JOE", "wrong", signOnAccepted, nodeBadPassword,
         "ANN BOB DB LAPTOP LOU MAIL WEB "}, // the session keeps BOSS's rights
        {"JOE", "joes", signOnAccepted, nodeOk, "ANN "},
    };
    server.add(AdminRegistration{.name = "BOSS", .password = "bosss"});
    command("grant authority boss classes=system");
    NodeClient ann = enter({.name = "ANN"});
    for (const auto& one : cases) {
        // The value stays -1 if the server ends the transaction without judging the name at all.
        int code = -1;
        ann.send(VB_BeginTxn);
        ann.send(VerbBuilder(VB_SignAsAdmin).set(vb::SignAsAdmin::adminName, one.name));
        Verb answer = ann.receive();
        if (answer.code() == VB_SignAsAdminResp) {
            code = answer[vb::SignAsAdminResp::result];
            // Only after this verdict does the server wait for a proof. In the other cases the end
            // of the transaction follows at once, and a proof sent then would upset the order of
            // verbs.
            if (code == signOnAccepted) {
                EXPECT_EQ(ann.prove(one.password) == AuthVerdict::accepted, one.reason == nodeOk) << one.name;
            }
            // After a verdict the end of the transaction is still to come. Without one, the first
            // answer was already that end, and another receive would wait for nothing.
            answer = ann.receive();
        }
        EXPECT_EQ(code, one.code) << one.name;
        ASSERT_EQ(answer.code(), VB_EndTxn) << one.name;
        EXPECT_EQ(answer[vb::EndTxn::reason], one.reason) << one.name;
        EXPECT_EQ(ann.ask(nodeQuery), nodeOk);
        EXPECT_EQ(ann.texts(vb::QryNodesResp::node), one.knows) << one.name;
    }
    EXPECT_EQ(ann.ask(VerbBuilder(VB_QryNodes).set(vb::QryNodes::node, "an*")), nodeOk);
}

// An administrator with the same name as the node can sign on with either password.
TEST_F(NodeRequests, AtTheSignOnOnlyHisPasswordGivesAnAdministratorHisRights)
{
    server.add(AdminRegistration{.name = "ANN", .password = "anns"});
    server.add(AdminRegistration{.name = "BOSS", .password = "bosss"});
    for (const char* const name : {"ann", "boss"}) command("grant authority " + std::string(name) + " classes=system");
    FunctionMap functions = newClient;
    functions.set(canUserId);
    // Either password is enough to sign on, as the third row shows with a wrong one for the node.
    // The view of all nodes depends on the administrator's password alone.
    const struct {
        const char *nodePassword, *adminPassword;
        const char* knows;
    } cases[] = {
        {"secret", "wrong", "ANN "},
        {"secret", "", "ANN "},
        {"wrong", "anns", "ANN BOB DB LAPTOP LOU MAIL WEB "},
        {"secret", "anns", "ANN BOB DB LAPTOP LOU MAIL WEB "},
    };
    const VerbBuilder nodeQuery = VerbBuilder(VB_QryNodes).set(vb::QryNodes::node, "*");
    for (const auto& one : cases) {
        SCOPED_TRACE(std::string(one.nodePassword) + " " + one.adminPassword);
        NodeClient ann(server.connect());
        EXPECT_EQ(ann.signOn({.name = "ANN", .functions = functions, .userId = "ANN"}), signOnAccepted);
        EXPECT_NE(ann.proveBoth(one.nodePassword, one.adminPassword), 202);
        EXPECT_EQ(ann.ask(nodeQuery), nodeOk);
        EXPECT_EQ(ann.texts(vb::QryNodesResp::node), one.knows);
    }
    command("set authentication off"); // nobody has to prove anything now
    // With authentication off, the user id is merely claimed. The administrator has system rights
    // but is locked, so the session must fall back to what the node itself may see.
    command("lock admin ann");
    NodeClient ann(server.connect());
    EXPECT_EQ(ann.signOn({.name = "ANN", .functions = functions, .userId = "ANN"}), signOnAccepted);
    EXPECT_EQ(ann.receive().code(), VB_AuthResultEx);
    EXPECT_EQ(ann.ask(nodeQuery), nodeOk);
    EXPECT_EQ(ann.texts(vb::QryNodesResp::node), "ANN ");
}

// Both administrators sign on to the node with their own passwords and may query it. Only the
// change of a file space separates EVE, who has access authority, from JOE.
TEST_F(NodeRequests, WithTheRightToReadCannotChangeAnything)
{
    server.add(AdminRegistration{.name = "EVE", .password = "eves"});
    command("grant authority eve classes=node node=ann authority=access");
    FunctionMap functions = newClient;
    functions.set(canUserId);
    const struct {
        const char *name, *password;
        int reason;
    } cases[] = {{"EVE", "eves", nodeNotAuthorized}, {"JOE", "joes", nodeOk}}; // JOE owns the node
    for (const auto& one : cases) {
        NodeClient client(server.connect());
        EXPECT_EQ(client.signOn({.name = "ANN", .functions = functions, .userId = one.name}), signOnAccepted);
        EXPECT_NE(client.proveBoth("", one.password), 202);
        EXPECT_EQ(client.change(newFs("/home")), one.reason) << one.name;
        EXPECT_EQ(client.ask(VerbBuilder(VB_QryNodes).set(vb::QryNodes::node, "*")), nodeOk) << one.name;
    }
}

// Files can still be bound to a deleted management class that the client knows.
TEST_F(NodeRequests, ASessionKeepsAsManyVersionsAsThePolicyOfTodaySays)
{
    // A change to the policy takes effect only when its set is activated, so the two commands
    // always go together.
    const auto activate = [](const std::string& change) {
        command(change);
        command("activate policyset standard standard");
    };
    command("define mgmtclass standard standard extra");
    command("define copygroup standard standard extra destination=backuppool");
    activate("update copygroup standard standard standard verexists=1");
    NodeClient ann = enter({.name = "ANN"});
    EXPECT_EQ(ann.change(newFs("/home")), nodeOk);
    // Stores /a under the default class and /b under EXTRA, both in one transaction. The second
    // call uses the same session after EXTRA has been deleted, and it still has to succeed.
    const auto store = [&ann] {
        return ann.change({newBackup("/a", 0), newBackup("/b", 0).set(vb::BackInsNormEnhanced::mgmtClass, "EXTRA")});
    };
    EXPECT_EQ(store(), nodeOk);
    command("delete mgmtclass standard standard extra");
    activate("update copygroup standard standard standard verexists=nolimit");
    EXPECT_EQ(store(), nodeOk);
    std::string versions;
    EXPECT_EQ(smExecuteCommand({serverConsole, "select ll_name, state from backups", 200,
                                [&](std::string_view line) { versions.append(line) += '\n'; }}),
              RC_OK);
    // At the sign-on the policy kept one version, and under it the second store would leave no
    // older one. An inactive row therefore proves that the session followed the new limit without
    // signing on again.
    EXPECT_NE(versions.find("INACTIVE"), versions.npos) << versions;
}

// A token is tied to the administrator's name, the time, the password and the server. The cases
// change the last three one at a time, so each refusal has a single cause.
TEST_F(NodeRequests, ATokenStandsForThePasswordForAWhile)
{
    server.add(AdminRegistration{.name = "EVE", .password = "eves", .ownedNode = "ANN"});
    NodeClient ann = enter({.name = "ANN"});
    // The token travels enciphered under the key of this session. No password is asked for, and
    // the result joins the reason of the transaction with the code from the answer.
    const auto signOnWith = [&ann](const std::string& token) {
        std::vector<std::byte> enciphered;
        EXPECT_TRUE(smEncrypt(ann.sess.key, std::as_bytes(std::span(token)), enciphered));
        using namespace vb::SignAsAdmin;
        const int reason = ann.ask(VerbBuilder(VB_SignAsAdmin).set(adminName, "EVE").set(adminToken, enciphered));
        return std::to_string(reason) + " " + ann.texts(vb::SignAsAdminResp::result);
    };
    const Date now = gmtDate();
    const std::string here = admGetServerName();
    EXPECT_EQ(signOnWith(secMakeToken("EVE", now, "EVES", here)), "0 0 ");
    // Made 3600 seconds ago, the token is too old and gets a code of its own, 22. The other
    // refusals below give 3.
    EXPECT_EQ(signOnWith(secMakeToken("EVE", addSeconds(now, -3600), "EVES", here)), "6 22 ");
    EXPECT_EQ(signOnWith(secMakeToken("EVE", now, "EVES", "ELSEWHERE")), "6 3 ");
    EXPECT_EQ(signOnWith(secMakeToken("EVE", now, "OTHER", here)), "6 3 "); // as after a change of the password
    std::string guess = secMakeToken("EVE", now, "OTHER", here);
    // Puts a different digit at the end whatever stood there: a 7 becomes 8, and anything else
    // becomes 7.
    guess.back() = guess.back() == '7' ? '8' : '7';
    EXPECT_EQ(signOnWith(guess), "6 3 ");
    // Four tokens were refused, but the one that was merely too old is not counted with the other
    // three.
    EXPECT_EQ(server.count(SESS_REFU_TOKEN), 3u);
    EXPECT_EQ(adminDirectory.find("EVE")->badPasswords, 0); // otherwise any node could lock the administrator
}

// ---- Events --------------------------------------------------------------------------------------------------------

static VerbBuilder eventOf(std::uint16_t number, std::vector<std::string> inserts, std::string_view text)
{
    using namespace vb::EventLog;
    // Each insert gets a head of four bytes that begins with the length, high byte first, and the
    // length includes the head. The text "12" is thus sent with the length 6.
    std::string all;
    for (const std::string& insert : inserts) {
        std::string head(4, '\0');
        putBe16(&head[0], static_cast<std::uint16_t>(4 + insert.size()));
        head[3] = 5;
        all += head + insert;
    }
    // The parameters inserts and text hide the fields of the same names, which is why those fields
    // are written out in full.
    return VerbBuilder(VB_EventLog)
        .set(vb::EventLog::event, number)
        .set(severity, 'E')
        .set(insertCount, static_cast<std::uint16_t>(inserts.size()))
        .set(charset, 21)
        .set(vb::EventLog::inserts, std::as_bytes(std::span(all)))
        .set(vb::EventLog::text, text);
}

// Three events are well formed and have to reach the log. The other three carry the word "never"
// in their texts: one has a number below the others, one promises more inserts than it brings, and
// one is too long.
TEST_F(NodeRequests, EventsOfClientsStandInTheActivityLog)
{
    NodeClient ann = enter({.name = "ANN"});
    ann.send(eventOf(14954, {"12"}, "KVW4954I Backed up: 12"));
    // The line break must not survive, or a client could write lines into the log that look like
    // messages of the server. The check below expects a blank in its place.
    ann.send(eventOf(14007, {"a", "b"}, "KVW4007E a has failed\nKVQ0001E not a line of its own"));
    ann.send(eventOf(14993, {"APP", "KYT3001 Low on space"}, "KVW4993W APP: KYT3001 Low on space, and more"));
    ann.send(eventOf(13999, {}, "never"));
    ann.send(eventOf(14000, {"x"}, "never").set(vb::EventLog::insertCount, 2));
    ann.send(eventOf(14007, {std::string(9000, 'p')}, "never, since it is too long" + std::string(9000, 'p')));
    // Makes sure that the server has worked through the events before the reports are read, and
    // that the bad ones have not cost the client its session.
    ASSERT_TRUE(ann.isServed());
    EXPECT_EQ(smSessions().back()->reports.backup.affected, 12);

    std::string log;
    EXPECT_TRUE(untilTrue([&log] {
        log.clear();
        smExecuteCommand(
            {serverConsole, "query actlog originator=client", 200, [&log](std::string_view text) { log += text; }});
        return log.find("KYT3001") != std::string::npos;
    }));
    for (const char* const text : {"Objects backed up: 12", "KVJ4007E", "a has failed KVQ0001E not"})
        EXPECT_NE(log.find(text), std::string::npos) << text << " in " << log;
    EXPECT_EQ(log.find("never"), std::string::npos);
}

// The summary has one row for the run, while the accounting file has one line for each session.
// Two sessions with one affinity id show the difference.
TEST_F(NodeRequests, TheSummaryTellsWhatAllSessionsOfARunHaveDone)
{
    addVolume("backuppool");
    command("set accounting on");
    constexpr int onlyNode = 102;
    FunctionMap functions = newClient;
    functions.set(canUserId);
    NodeClient first(server.connect()), second(server.connect());
    EXPECT_EQ(first.signOn({.name = "ANN", .functions = functions}), signOnAccepted);
    EXPECT_EQ(first.proveBoth("secret", ""), onlyNode);
    // The server hands out this id at the first sign-on. The second session presents it and so
    // becomes part of the same run.
    const std::uint16_t run = Verb(first.nodeAttributes)[vb::SignOnEResp::affinityId];
    EXPECT_EQ(second.signOn({.name = "ANN", .functions = functions, .affinityId = run}), signOnAccepted);
    EXPECT_EQ(second.proveBoth("secret", ""), onlyNode);
    ASSERT_EQ(first.change(newFs("/home")), nodeOk);
    const std::vector<std::byte> data(1000, std::byte{1});
    for (NodeClient* const client : {&first, &second}) {
        client->send(VB_BeginTxn);
        client->send(newBackup(client == &first ? "/a" : "/b", data.size()));
        client->sendObject(data, VB_Data);
        EXPECT_EQ(client->endTxn(), nodeOk);
    }
    // These events carry the figures for the row: 12 examined, 2 backed up and 3 failed. They come
    // from one session but count for the whole run.
    first.send(eventOf(14952, {"12"}, "examined"));
    first.send(eventOf(14954, {"2"}, "backed up"));
    first.send(eventOf(14959, {"3"}, "failed"));
    first.send(VB_SignOff); // waits for the other session
    second.send(VB_SignOff);
    EXPECT_TRUE(server.says(SESS_ENDED_NODE, 2));

    std::string rows;
    const std::string question =
        "select activity, entity, examined, affected, failed, processes, successful from summary";
    EXPECT_TRUE(untilTrue([&] {
        rows.clear();
        (void)smExecuteCommand({serverConsole, question, 200, [&rows](std::string_view text) { rows += text; }});
        return rows.find("BACKUP") != std::string::npos;
    }));
    // The blanks between the columns are removed so that their widths do not matter. What remains
    // reads BACKUP, ANN, 12 examined, 2 affected, 3 failed, 2 processes and YES.
    std::erase(rows, ' ');
    EXPECT_NE(rows.find("BACKUPANN12232YES"), std::string::npos) << rows;
    std::string accounting;
    EXPECT_EQ(fileReadAll(psGetAccountingFileName(), accounting), 0);
    EXPECT_EQ(std::count(accounting.begin(), accounting.end(), '\n'), 2);

    NodeClient bob = enter({.name = "BOB"}), thief(server.connect());
    const std::uint16_t bobs = Verb(bob.nodeAttributes)[vb::SignOnEResp::affinityId];
    // The id belongs to BOB's run, and the password for ANN is right. The sign-on itself is still
    // accepted, and the session ends only after the proof.
    EXPECT_EQ(thief.signOn({.name = "ANN", .functions = functions, .affinityId = bobs}), signOnAccepted);
    (void)thief.proveBoth("secret", "");
    EXPECT_FALSE(thief.isServed()) << "the run is that of another node";
}

TEST_F(NodeRequests, TheSummaryCountsWhatIsCommitted)
{
    constexpr std::uint8_t commits = 1, undoes = 2;
    addVolume("backuppool");
    const std::vector<std::byte> data(1000, std::byte{1});
    NodeClient ann = enter({.name = "ANN"});
    ASSERT_EQ(ann.change(newFs("/home")), nodeOk);
    // Nine files are sent in three transactions, but only those of the middle one are committed.
    // The summary must therefore say 3, with neither the undone transaction before it nor the one
    // after it added.
    for (const std::uint8_t vote : {undoes, commits, undoes}) {
        ann.send(VB_BeginTxn);
        for (const char* const name : {"/b", "/c", "/a"}) {
            ann.send(newBackup(name, data.size()));
            ann.sendObject(data);
        }
        EXPECT_EQ(ann.endTxn(vote), vote == commits ? nodeOk : nodeByClient);
    }
    ann.send(VB_SignOff);
    std::vector<ActivitySummary> found;
    // The row is written only after the session has ended, so the table is scanned until it
    // appears. The loop stops at the first scan that finds something, so rows are not collected
    // twice.
    EXPECT_TRUE(untilTrue([&found] {
        TmTxn txn(HERE);
        TbRc rc;
        for (const ActivitySummary& row : activitySummaries.scan(txn, rc))
            if (row.activity == "BACKUP") found.push_back(row);
        return !found.empty();
    }));
    ASSERT_EQ(found.size(), 1u);
    EXPECT_EQ(found[0].affected, 3u);
}

// ---- Signals and restores ------------------------------------------------------------------------------------------

TEST_F(NodeRequests, SignalsReachOnlyTheNodesOwnArchives)
{
    NodeClient ann = enter({.name = "ANN"}), bob = enter({.name = "BOB"});
    ASSERT_EQ(ann.change(newFs("/home")), nodeOk);
    const std::uint64_t id =
        store(ArchiveObject{.node = idOf("ANN"), .fs = 1, .type = ImObject::file, .high = "/", .low = "a"});
    const auto signal = [](std::uint8_t what, std::vector<std::uint64_t> ids) {
        for (std::uint64_t& each : ids) each = bytes::big(each);
        return VerbBuilder(VB_ObjectSignal)
            .set(vb::ObjectSignal::signal, what)
            .set(vb::ObjectSignal::objIds, std::as_bytes(std::span(ids)));
    };
    // The cases build on one archive, and the last column is its hold after each of them. It is
    // empty until the first hold succeeds, then 1, and after the release 0 rather than empty
    // again.
    const struct {
        NodeClient& client;
        VerbBuilder verb;
        int reason;
        std::optional<std::uint8_t> hold;
    } cases[] = {
        {ann, signal(2, {}), nodeOk, {}},
        {ann, signal(2, {id + 9}), nodeNotFound, {}},
        {bob, signal(2, {id}), nodeNotAuthorized, {}},
        {ann, signal(2, {id, id}), nodeHeldAlready, {}},
        {ann, signal(2, {id}), nodeOk, 1},
        {bob, signal(3, {id}), nodeNotAuthorized, 1},
        {ann, signal(4, {id}), nodeInvalidVerb, 1},
        {ann, signal(3, {id}), nodeOk, 0},
        {ann, signal(1, {id}), nodeOk, 0},
        {ann, signal(2, std::vector<std::uint64_t>(static_cast<std::size_t>(options.txnGroupMax) + 1, id)), nodeTooMany,
         0},
    };
    int number = 0;
    for (const auto& one : cases) {
        EXPECT_EQ(one.client.change(one.verb), one.reason) << ++number;
        // Read in a new transaction after the client's has ended. For the list with the same id
        // twice this matters: the second one fails, and the hold of the first must be undone with
        // it.
        ArchiveObject archive;
        EXPECT_EQ(imGetArchiveRow(TmTxn(HERE), id, archive), imOk);
        EXPECT_EQ(archive.hold, one.hold) << number;
    }
}

TEST_F(NodeRequests, ClientsFindTheRestoresThatTheyCanTakeUpAgain)
{
    NodeClient ann = enter({.name = "ANN"}), jane = enter({.name = "ANN", .owner = "jane"});
    EXPECT_EQ(ann.ask(VB_RestoreQry), nodeNotFound);
    const std::uint32_t fs = addHome(idOf("ANN"));
    // The interrupted restore is written straight into the table, since only the query for it is
    // of interest here. It names no owner, and jane, as a single user, must not be offered it.
    EXPECT_EQ(commit([fs](TmTxnDesc* txn) {
                  RestoreSession restore;
                  restore.node = restore.sessionNode = idOf("ANN");
                  restore.fs = fs;
                  restore.high = "/dir";
                  restore.low = "/file";
                  // A negative number goes over the wire as an unsigned one of 32 bits, so -5 is
                  // expected as 4,294,967,291.
                  restore.number = -5;
                  restore.subdirectories = 2;
                  return admAnswerOfTable(restoreSessions.insert(txn, restore));
              }),
              admOk);
    EXPECT_EQ(jane.ask(VB_RestoreQry), nodeNotFound);
    EXPECT_EQ(enter({.name = "BOB"}).ask(VB_RestoreQry), nodeNotFound);
    ASSERT_EQ(ann.ask(VB_RestoreQry), nodeOk);
    using namespace vb::RestoreResp;
    const Verb& answer = ann.answers[0];
    constexpr int filesAndDirectories = 5;
    EXPECT_EQ(
        std::tuple(answer[vb::RestoreResp::node], answer[fsId], answer[sessNum], answer[topDirMode], answer[objType]),
        std::tuple("ANN", fs, static_cast<std::uint32_t>(-5), 2, filesAndDirectories));
    // The offset in the answer counts from the start of the variable area and not from the start
    // of the verb, so both have to be added to find the path.
    constexpr std::size_t areaBegins = 65;
    const std::string_view area(reinterpret_cast<const char*>(answer.bytes().data()) + areaBegins + answer[pathOffset],
                                13);
    // Each part of the path follows its length in two bytes: 2 + 4 for "/dir" and 2 + 5 for
    // "/file" make the 13 bytes. The length is given because the literal contains zeros.
    EXPECT_EQ(area, std::string_view("\0\4/dir\0\5/file", 13));
    // The file space is removed under the waiting restore, and the client must no longer be
    // offered it.
    EXPECT_EQ(commit([fs](TmTxnDesc* txn) {
                  EXPECT_EQ(imRemoveFs(txn, idOf("ANN"), fs), imOk);
                  return admOk;
              }),
              admOk);
    EXPECT_EQ(ann.ask(VB_RestoreQry), nodeNotFound) << "it could not go on";
}
