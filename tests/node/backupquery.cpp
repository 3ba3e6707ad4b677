// Answers to clients that query their backups.
#include "inventory/imgroups.h"
#include "kernel/pattern.h"
#include "messages/session.h"
#include "node/nodesession.h"
#include "platform/filefaults.h"
#include "support/client.h"
#include "support/objects.h"
#include "support/server.h"

// Stores objects in the inventory, signs a client on to a test server, and compares the verbs it
// receives with what was stored. A test fills the inventory first, builds a question and hands it
// to ask(), which spends one session and one transaction on it and returns the answers with the
// transaction's outcome. The client's function map decides which form of answer it gets, so the
// tests add and remove capabilities; with() changes its own copy and leaves newClient as it is.
// The stored files and the questions share ANN's node and filespace numbers, which the fixture
// sets up before each test.
static FunctionMap with(std::initializer_list<Capability> more, FunctionMap map = newClient)
{
    for (const Capability bit : more) map.set(bit);
    return map;
}

class BackupVerbs : public testing::Test
{
protected:
    // The nodes have to be registered before ANN's number can be looked up, and the filespace
    // needs that number. BOB gets no filespace, so a question in his name can only bring ANN's
    // number for one.
    BackupVerbs()
    {
        server.add(NodeRegistration{.name = "ANN", .password = "secret"});
        server.add(NodeRegistration{.name = "BOB", .password = "secret"});
        node = *admGetNodeId("ANN");
        fs = addHome(node);
    }
    BackupObject file(const std::string& high, const std::string& low) const
    {
        BackupObject object{node, fs, ImState::active, ImObject::file, high, low, 1};
        object.info = "attributes";
        object.owner = "joe";
        object.managementClass = 1;
        // The tests place their other dates around this one: {124, 1, 1} lies before it, {124, 6,
        // 1} and {124, 7, 1} after it.
        object.inserted = {124, 5, 6, 7, 8, 9};
        return object;
    }

    // The reason stays -1 if the session ends before VB_EndTxn arrives, which no expected result
    // equals. Indexing past the last answer throws, so tests assert the number of verbs before
    // they look at one.
    struct Answers {
        std::vector<std::vector<std::byte>> verbs{};
        int reason = -1; // 0: success
        Verb operator[](std::size_t i) { return Verb(verbs.at(i)); }
    };
    Answers ask(const VerbBuilder& question, const FunctionMap& functions = newClient, const std::string& name = "ANN")
    {
        TestClient client(server.connect());
        EXPECT_TRUE(client.enter({.name = name, .functions = functions}, "secret"));
        EXPECT_TRUE(client.send(VB_BeginTxn) && client.send(question));
        Answers answers;
        for (Verb verb = client.receive(); verb; verb = client.receive()) {
            if (verb.code() == VB_EndTxn) {
                // The reason counts only if the server votes 2. With any other vote the
                // transaction has succeeded and the result is 0, whatever the reason field holds.
                answers.reason = verb[vb::EndTxn::vote] == 2 ? verb[vb::EndTxn::reason] : 0;
                break;
            }
            // The copy outlives the client, which is gone when ask() returns.
            answers.verbs.emplace_back(verb.bytes().begin(), verb.bytes().end());
        }
        return answers;
    }
    VerbBuilder backQry(const std::string& high = "*", const std::string& name = "ANN") const
    {
        using namespace vb::BackQry;
        VerbBuilder verb(VB_BackQry);
        // Inside the class, plain "node" would be the fixture's member, so the field needs its
        // full name. The filespace number remains ANN's even if another name is passed.
        return verb.set(vb::BackQry::node, name)
            .set(fsId, fs)
            .set(objType, 255)
            .set(hl, encodePattern(high))
            .set(ll, encodePattern("*"))
            .set(owner, encodePattern("*"));
    }

    TestServer server;
    std::uint32_t node = 0, fs = 0;
};

TEST_F(BackupVerbs, EachClientGetsTheFormThatItKnows)
{
    BackupObject old = file("/dir/", "a");
    old.state = ImState::inactive;
    old.deactivated = Date{124, 6, 7, 8, 9, 10};
    // Both versions have the same name and differ in state and dates. The active one is expected
    // first in each form of the answer.
    const std::uint64_t active = store(file("/dir/", "a")), inactive = store(old);
    store(file("/other/", "a"));
    const FunctionMap older = without(canSubfiles);
    using namespace vb::BackQryRespEnhanced3;
    for (const auto& [functions, code] : {std::pair(newClient, VB_BackQryRespEnhanced3),
                                          {with({takesWholeOrder}, older), VB_BackQryRespEnhanced2},
                                          {older, VB_BackQryResp}}) {
        Answers answers = ask(backQry("/dir/"), functions);
        EXPECT_EQ(answers.reason, 0);
        ASSERT_EQ(answers.verbs.size(), 2u);
        const Verb first = answers[0], second = answers[1];
        EXPECT_EQ(first.code(), code);
        EXPECT_EQ(first[objId], active);
        EXPECT_EQ(second[objId], inactive);
        EXPECT_EQ(first[objType], 1);
        EXPECT_EQ(first[hl], "/dir/");
        EXPECT_EQ(first[ll], "a");
        EXPECT_EQ(first[vb::BackQryRespEnhanced3::owner], "joe");
        // The short form has its state, dates and object information in fields of its own, while
        // the id, type, names and owner are read through the same fields for all three forms.
        const bool isShort = code == VB_BackQryResp;
        EXPECT_EQ(second[isShort ? vb::BackQryResp::state : state], 2);
        EXPECT_EQ(first[isShort ? vb::BackQryResp::insertDate : insertDate], file("", "").inserted);
        EXPECT_EQ(first[isShort ? vb::BackQryResp::deactivateDate : deactivateDate], foreverDate);
        EXPECT_EQ(second[isShort ? vb::BackQryResp::deactivateDate : deactivateDate], *old.deactivated);
        EXPECT_EQ(first[isShort ? vb::BackQryResp::objInfo : objInfo].size(), old.info.size());
    }
    const Answers none = ask(backQry("/nothing"));
    EXPECT_TRUE(none.verbs.empty() && none.reason == 0);

    // The files were inserted after this date, so nothing existed then. The next question keeps
    // both versions in its range but asks for state 2, which leaves the inactive one.
    EXPECT_EQ(ask(backQry("/dir/").set(vb::BackQry::pitDate, Date{124, 1, 1})).verbs.size(), 0u);
    EXPECT_EQ(ask(backQry("/dir/").set(vb::BackQry::state, 2)).verbs.size(), 1u);
}

TEST_F(BackupVerbs, LongListsToAPointInTimeAreWholeWithAndWithoutRoomOnTheDisk)
{
    constexpr std::size_t count = 600;
    // Numbers from 1000 to 1599 have four digits each, so their order as text is their order as
    // numbers. With over 1000 characters in every path, the whole list takes more than 600,000
    // bytes.
    for (std::size_t i = 0; i < count; i++) store(file("/" + std::string(1000, 'x') + "/", std::to_string(1000 + i)));
    VerbBuilder question = backQry();
    question.set(vb::BackQry::pitDate, file("", "").inserted);
    for (const bool isFull : {false, true}) {
        // The second round repeats the question while writes to the matching files fail for lack
        // of space. The failure lasts, so trying again does not help, and the list must still be
        // complete.
        if (isFull) fileFail({.operation = FileOperation::write, .name = "(deleted)", .error = ENOSPC, .lasts = true});
        Answers answers = ask(question);
        EXPECT_EQ(answers.reason, 0);
        ASSERT_EQ(answers.verbs.size(), count);
        // The last name stored comes first: 999 + 600 - 0 is 1599 for the first answer and 999 +
        // 600 - 599 is 1000 for the last.
        for (std::size_t i = 0; i < count; i++)
            ASSERT_EQ(answers[i][vb::BackQryRespEnhanced3::ll], std::to_string(999 + count - i)) << "from the end";
    }
    filesForgetFaults();
}

TEST_F(BackupVerbs, NobodyHearsOfWhatHeMayNotSee)
{
    store(file("/dir/", "a"));
    // A node that exists and one that does not give BOB the same answer, so he cannot learn from
    // it which names are registered.
    for (const char* const other : {"ANN", "NOBODY"}) {
        const Answers answers = ask(backQry("*", other), newClient, "BOB");
        EXPECT_TRUE(answers.verbs.empty());
        EXPECT_EQ(answers.reason, 2) << other;
    }
    EXPECT_TRUE(ask(backQry("*", "BOB"), newClient, "BOB").verbs.empty()) << "although the filespace's number is ANN's";
}

TEST_F(BackupVerbs, WhatAnOldClientCannotReadIsRefused)
{
    BackupObject delta = file("/dir/", "b");
    delta.groupMap = imDeltaMember;
    // The base is stored first because the delta needs its id.
    delta.groupId = store(file("/dir/", "a"));
    store(delta);
    // The old client still receives the plain file before the transaction fails at the delta; the
    // new client receives both.
    Answers old = ask(backQry(), without(canSubfiles)), young = ask(backQry());
    EXPECT_EQ(old.verbs.size(), 1u);
    EXPECT_EQ(old.reason, nodeClientTooOld);
    EXPECT_TRUE(server.says(SESS_RTRV_DLCLIENT));
    ASSERT_EQ(young.verbs.size(), 2u);
    using namespace vb::BackQryRespEnhanced3;
    // The delta was stored as a file but is reported with type 9, and its answer also brings the
    // id and the information of its base.
    EXPECT_EQ(young[1][objType], 9);
    EXPECT_EQ(young[1][groupType], 1);
    EXPECT_EQ(young[1][baseObjId], *delta.groupId);
    EXPECT_EQ(young[1][baseObjInfo].size(), delta.info.size());

    // The path has 2001 characters. A client without takesLongPaths is refused although it knows
    // every other form, and with that capability it gets the path uncut.
    store(file("/" + std::string(2000, 'x'), "c"));
    EXPECT_EQ(ask(backQry()).reason, nodeClientTooOld);
    Answers whole = ask(backQry(), with({takesLongPaths}));
    ASSERT_EQ(whole.verbs.size(), 3u);
    EXPECT_EQ(whole[2][hl].size(), 2001u);
}

TEST_F(BackupVerbs, GroupsAreListedByBothVerbs)
{
    const std::uint64_t leader = store(file("/dir/", "leader"));
    BackupObject member = file("/dir/", "member");
    member.groupMap = imPeerMember;
    member.groupId = leader;
    member.id = store(member);
    TmTxn txn(HERE);
    for (std::uint64_t group = leader; group < leader + 400; group++) { // only the first of these groups exists
        // Each membership is entered twice, by group and by member. The transaction must be
        // committed before the queries, which run in sessions of their own.
        EXPECT_EQ(groupMembers.insert(txn, {node, fs, group, ImGroup::peer, member.id, ImObject::file}), 0);
        EXPECT_EQ(groupLeaders.insert(txn, {node, fs, member.id, ImGroup::peer, group}), 0);
    }
    ASSERT_EQ(txn.end(), tmOk);

    const auto byGroups = [&](std::uint8_t type, std::uint64_t of) {
        using namespace vb::BackQryGroups;
        VerbBuilder verb(VB_BackQryGroups);
        return ask(verb.set(version, 1).set(tocHandle, 7).set(groupType, type).set(groupLeaderId, of));
    };
    const auto enhanced = [&](std::uint8_t type, std::uint32_t handle = 0) {
        using namespace vb::BackQryEnhanced3;
        VerbBuilder verb(VB_BackQryEnhanced3);
        const std::string any = encodePattern("*");
        verb.set(vb::BackQryEnhanced3::node, "ANN").set(fsId, fs).set(hl, any).set(ll, any).set(owner, any);
        return ask(verb.set(objType, type).set(groupType, 2).set(groupLeaderId, leader).set(tocHandle, handle));
    };
    Answers first = byGroups(2, leader), second = enhanced(12);
    ASSERT_EQ(first.verbs.size(), 1u);
    ASSERT_EQ(second.verbs.size(), 1u);
    EXPECT_EQ(first[0][vb::BackQryRespEnhanced3::objId], member.id);
    // Of the 400 groups, 355 are reported at 9 bytes each, which makes 3195 bytes. The list is cut
    // there and the query still succeeds.
    EXPECT_EQ(first[0][vb::BackQryRespEnhanced3::groups].size(), 355u * 9);
    EXPECT_EQ(second[0][vb::BackQryRespEnhanced3::groups].size(), 0u);
    EXPECT_EQ(byGroups(1, leader).reason, 1);
    // The group is beyond the 400 that were entered, so it has no members. The line before fails
    // with another reason because of the group type.
    EXPECT_EQ(byGroups(2, leader + 1000).reason, 2);
    EXPECT_EQ(enhanced(1).verbs.size(), 2u);
    // A handle that stands for no loaded table is refused here, whereas byGroups() sends 7 with
    // version 1 and is answered from the inventory.
    EXPECT_EQ(enhanced(1, 7).reason, nodeNoContents);
}

TEST_F(BackupVerbs, IncrementalBackupsCompareWithTheActiveVersions)
{
    BackupObject newer = file("/dir/", "b");
    newer.inserted = {124, 7, 1};
    store(file("/dir/", "a"));
    store(newer);
    VerbBuilder all(VB_BackActiveQry), upTo(VB_BackActiveQry);
    all.set(vb::BackActiveQry::fsId, fs).set(vb::BackActiveQry::objType, 1);
    upTo.set(vb::BackActiveQry::fsId, fs).set(vb::BackActiveQry::objType, 1);
    EXPECT_EQ(ask(all).verbs.size(), 2u);
    // The limit includes its own moment: "a" was inserted exactly then and is listed, "b" came
    // later and is not.
    Answers answers = ask(upTo.set(vb::BackActiveQry::asOfDate, file("", "").inserted));
    ASSERT_EQ(answers.verbs.size(), 1u);
    EXPECT_EQ(answers[0][vb::BackActiveQryResp::ll], "a");
    EXPECT_EQ(answers[0][vb::BackActiveQryResp::mgmtClassId], 1u);
    EXPECT_EQ(ask(all.set(vb::BackActiveQry::objType, 2)).reason, 2);

    const auto reconcile = [&](const Date& from, const Date& to) {
        using namespace vb::PITReconQry;
        VerbBuilder verb(VB_PITReconQry);
        return ask(
            verb.set(vb::PITReconQry::node, "ANN").set(fsId, fs).set(objType, 1).set(date1, from).set(date2, to));
    };
    // The range starts after "a" was inserted and ends at the moment of "b", which still belongs
    // to it. A range that starts where it ends is refused, as the last line shows.
    Answers changes = reconcile({124, 6, 1}, newer.inserted);
    ASSERT_EQ(changes.verbs.size(), 1u);
    EXPECT_EQ(changes[0][vb::PITReconQryRespEnh::kind], 2);
    EXPECT_EQ(changes[0][vb::PITReconQryRespEnh::ll], "b");
    EXPECT_EQ(reconcile(newer.inserted, newer.inserted).reason, 2);
}
