// Work of a storage agent in the server's database.
#include "accounts/accounts.h"
#include "db/table.h"
#include "db/tm_private.h"
#include "device/mms/mms.h"
#include "inventory/imids.h"
#include "kernel/options.h"
#include "messages/session.h"
#include "peers/agentdatabase_private.h"
#include "policy/policy.h"
#include "session/agentattr.h"
#include "session/resourcewait.h"
#include "session/smcancel.h"
#include "session/smmonitor.h"
#include "session/tableop.h"
#include "support/agentpath.h"
#include "support/client.h"
#include "support/objects.h"
#include "support/server.h"

namespace
{
// A row of the table that agents change in these tests. The id is its key: inserting the same id
// twice gives tbExists, whatever the text is.
struct Item {
    std::uint32_t id = 0;
    std::string text{};
};
const Table<Item> items{"Test.Items", 1, {&Item::id, &Item::text}};

// Plays an agent that works in the database. begin() gives the number of a transaction and open()
// the handle of a table in it; the operations name both. Neither belongs to one session: another
// session of the same agent can use them, but one of another agent cannot.
class Agent : public TestClient
{
public:
    // A failed sign-on or proof leaves isIn false and reports no test failure, since some tests
    // want exactly that. The key comes last, in a transaction whose end decides about isIn.
    explicit Agent(const TestServer& server, const std::string& name = "AGENT", const std::string& password = "AGENTS")
        : TestClient(server.connect())
    {
        constexpr std::uint16_t newKey = 4;
        sess.clientLevel = protocolGeneration;
        if (signOn(asServer(SessionKind::agentDatabase, name)) != signOnAccepted) return;
        send(VerbBuilder(VB_ServerVerify).set(vb::ServerVerify::mode, newKey));
        if (receive().code() != VB_ServerVerifyResp || prove(password) != AuthVerdict::accepted) return;
        EXPECT_TRUE(letServerProve("OWN"));
        send(VerbBuilder(VB_AuthResult).set(vb::AuthResult::result, 1));
        send(VB_BeginTxn);
        send(VerbBuilder(VB_ServerUpdKey).set(vb::ServerUpdKey::key, "KEY"));
        isIn = endTxn() == 0;
    }

    std::uint64_t begin()
    {
        send(VB_BeginTxn);
        const Verb answer = receive();
        EXPECT_EQ(answer[vb::BeginTxnResp::rc], 0u);
        return answer[vb::BeginTxnResp::txnIndex];
    }
    // A transaction that the server does not know, or that belongs to another agent, gives 1. One
    // that has failed but still exists gives tmAborted.
    int end(std::uint64_t txn) // the reason; 100: committed
    {
        send(VerbBuilder(VB_TmEnd).set(vb::TmEnd::txnIndex, txn));
        const Verb answer = receive();
        return answer[vb::EndTxn::vote] == 1 ? 100 : answer[vb::EndTxn::reason];
    }
    // Sends the request without reading the answer, so that a test can act while the server lets
    // the lock wait. lock() does both.
    void askForLock(std::uint64_t txn, std::uint8_t mode = 6)
    {
        using namespace vb::TmLock;
        send(VerbBuilder(VB_TmLock)
                 .set(txnIndex, txn)
                 .set(lockType, 1)
                 .set(vb::TmLock::mode, mode)
                 .set(vb::TmLock::wait, 1));
    }
    std::uint32_t lock(std::uint64_t txn, std::uint8_t mode = 6)
    {
        askForLock(txn, mode);
        return receive()[vb::RC::rc];
    }

    // Two columns fit an Item. Tests replace this or other fields by setting them again on the
    // result.
    static VerbBuilder operation(std::uint64_t txn, TableOp wanted, std::uint32_t handle = 0)
    {
        VerbBuilder verb(VB_TbOp);
        verb.set(vb::TbOp::txnIndex, txn)
            .set(vb::TbOp::operation, static_cast<std::uint8_t>(wanted))
            .set(vb::TbOp::handle, handle)
            .set(vb::TbOp::columns, 2);
        return verb;
    }
    // Encodes the row as it travels between servers and sends just the bytes that the encoding
    // used, not the whole buffer.
    static VerbBuilder insertion(std::uint64_t txn, std::uint32_t handle, std::uint32_t id)
    {
        std::byte row[64];
        const TbColValue columns[] = {id, "text"};
        const int size = tbNetEncodeCols(columns, row);
        return operation(txn, TableOp::insert, handle).set(vb::TbOp::row, std::span(row).first(size));
    }
    int run(VerbBuilder verb) // -1: the server ended the session
    {
        send(verb);
        const Verb answer = receive();
        return answer ? static_cast<int>(answer[vb::TbOp::rc]) : -1;
    }
    // Returns the handle without looking at the result code; a useless handle shows when an
    // operation refuses it.
    std::uint32_t open(std::uint64_t txn, const std::string& table = items.name)
    {
        send(operation(txn, TableOp::open).set(vb::TbOp::table, table));
        return receive()[vb::TbOp::handle];
    }
    // Packs the verbs into one batch and returns the count answered times 1000 plus the result
    // code, so two operations of which one found its key taken give 2000 + tbExists. `cut` takes
    // bytes off the end of the last verb, and `more` announces verbs that are not there.
    int runBatch(std::vector<VerbBuilder> verbs, std::size_t cut = 0, int more = 0, std::uint16_t type = 0)
    {
        std::vector<std::byte> all;
        for (VerbBuilder& verb : verbs) all.insert(all.end(), verb.finish().begin(), verb.finish().end());
        all.resize(all.size() - cut);
        VerbBuilder batch(VB_TbBatchOp);
        batch.set(vb::TbBatchOp::count, static_cast<std::uint16_t>(verbs.size() + more)).set(vb::TbBatchOp::verbs, all);
        batch.set(vb::TbBatchOp::batchType, type);
        send(batch);
        const Verb answer = receive();
        return answer[vb::TbBatchOp::count] * 1000 + static_cast<int>(answer[vb::TbBatchOp::rc]);
    }

    bool isIn = false;
};

// The server knows two agents whose passwords are their names with an S, so AGENT has AGENTS. Two
// are needed to show that one cannot touch what belongs to the other.
class DatabaseSessions : public testing::Test
{
protected:
    DatabaseSessions()
    {
        for (const char* name : {"AGENT", "OTHER"}) {
            server.add(ServerDefinition{
                .name = name, .highAddress = "there", .lowAddress = "1", .password = std::string(name) + "S"});
            definePathFrom(name);
        }
        set(&ServerSettings::serverPassword, std::string("OWN"));
        // The table exists just in this test, so agents have to be let in explicitly.
        peerOpenToAgents(items.name);
    }
    // Reads in a transaction of the server's own, apart from those of the agents.
    static bool hasRow(std::uint32_t id)
    {
        TmTxn txn(HERE);
        Item item{id};
        return items.fetch(txn, item) == tbOk;
    }

    TestServer server;
};
} // namespace

TEST_F(DatabaseSessions, WantThePasswordOfTheAgent)
{
    EXPECT_FALSE(Agent(server, "AGENT", "WRONG").isIn);
    EXPECT_FALSE(Agent(server, "NOBODY", "AGENTS").isIn);
    EXPECT_TRUE(Agent(server).isIn);
}

TEST_F(DatabaseSessions, ReachNoTransactionOfAnotherAgent)
{
    Agent agent(server), other(server, "OTHER", "OTHERS");
    const std::uint64_t txn = agent.begin();
    const std::uint32_t table = agent.open(txn);
    // The number and the handle are valid, but for AGENT: who asks decides, not what is asked for.
    EXPECT_EQ(other.run(Agent::insertion(txn, table, 1)), tbNotAvailable);
    EXPECT_EQ(other.runBatch({Agent::insertion(txn, table, 1)}), 1000 + tbNotAvailable);
    EXPECT_EQ(other.lock(txn), static_cast<std::uint32_t>(lockServerRefused));
    EXPECT_EQ(other.end(txn), 1);
    // By tomorrow's date all of AGENT's sessions are old. The insert below shows that OTHER could
    // not end them by naming AGENT.
    other.send(VerbBuilder(VB_CancelOldSessions)
                   .set(vb::CancelOldSessions::startTime, addDays(localDate(), 1))
                   .set(vb::CancelOldSessions::stAgentName, "AGENT"));
    EXPECT_TRUE(other.isServed());
    EXPECT_EQ(agent.run(Agent::insertion(txn, table, 1)), tbOk);
    EXPECT_EQ(agent.end(txn), 100);
    EXPECT_TRUE(hasRow(1));
}

TEST_F(DatabaseSessions, RefuseWhatFitsNoTable)
{
    Agent agent(server);
    const std::uint64_t txn = agent.begin();
    const std::uint32_t table = agent.open(txn), rights = agent.open(txn, "System.Administrators");
    const auto op = [&](TableOp wanted) { return Agent::operation(txn, wanted, table); };
    // Covers operations outside the known range, operations without a row, handles that were not
    // given out, a table closed to agents, and column counts that do not fit the row or the table.
    // Each must be refused on its own, without a failed transaction.
    VerbBuilder refused[] = {
        op(TableOp{0}),
        op(TableOp{15}),
        op(TableOp::insert),
        op(TableOp::fetch),
        Agent::insertion(txn, table + 9, 1),
        Agent::insertion(txn, 0, 1),
        Agent::insertion(txn, rights, 1),
        Agent::insertion(txn, table, 1).set(vb::TbOp::columns, 60'000),
        Agent::insertion(txn, table, 1).set(vb::TbOp::columns, 1),
        Agent::insertion(txn, table, 1).set(vb::TbOp::operation, 6).set(vb::TbOp::count, 60'000),
        Agent::insertion(txn, table, 1).set(vb::TbOp::operation, 9).set(vb::TbOp::count, 60'000),
        Agent::insertion(txn, table, 1).set(vb::TbOp::operation, 12).set(vb::TbOp::highCount, 60'000),
    };
    // The difference of the pointers prints the index of the entry that was not refused.
    for (VerbBuilder& verb : refused) EXPECT_EQ(agent.run(verb), tbNotAvailable) << &verb - refused;
    EXPECT_EQ(agent.lock(txn, 0), static_cast<std::uint32_t>(lockServerRefused));
    EXPECT_EQ(agent.lock(txn, 7), static_cast<std::uint32_t>(lockServerRefused));
    // The transaction is still usable and can commit after all these refusals.
    EXPECT_EQ(agent.run(Agent::insertion(txn, table, 1)), tbOk);
    EXPECT_EQ(agent.end(txn), 100);

    VerbBuilder outside = Agent::insertion(agent.begin(), table, 2);
    // Changes the offset of the row in the finished verb so that it points behind the verb's end.
    // This breaks the verb itself and not just the operation, so the server ends the session
    // instead of answering.
    putBe16(&outside.finish()[vb::TbOp::row.offset], 5000);
    agent.send(outside);
    EXPECT_FALSE(agent.receive());
    EXPECT_TRUE(server.says(SESS_PROTO_BADVERB));
}

TEST_F(DatabaseSessions, AnswerEveryBatchAndUndoOneThatFailed)
{
    Agent agent(server);
    std::uint64_t txn = agent.begin();
    std::uint32_t table = agent.open(txn);
    EXPECT_EQ(agent.runBatch({Agent::insertion(txn, table, 1), Agent::insertion(txn, table, 2)}), 2000);
    EXPECT_EQ(agent.end(txn), 100);
    txn = agent.begin();
    table = agent.open(txn);
    // Row 3 fits, but row 1 exists since the first batch. The failure undoes row 3 as well, and
    // the transaction can no longer commit.
    EXPECT_EQ(agent.runBatch({Agent::insertion(txn, table, 3), Agent::insertion(txn, table, 1)}), 2000 + tbExists);
    EXPECT_EQ(agent.end(txn), tmAborted);
    txn = agent.begin();
    table = agent.open(txn);
    // The last verb lacks 5 bytes. The count in the answer is 0, so the result is the bare code
    // without thousands.
    EXPECT_EQ(agent.runBatch({Agent::insertion(txn, table, 3), Agent::insertion(txn, table, 4)}, 5), tbNotAvailable);
    // Announces two verbs but brings one.
    EXPECT_EQ(agent.runBatch({Agent::insertion(txn, table, 5)}, 0, 1), tbNotAvailable);
    EXPECT_EQ(agent.end(txn), tmAborted);
    EXPECT_TRUE(hasRow(1) && hasRow(2));
    EXPECT_FALSE(hasRow(3) || hasRow(5));
}

TEST_F(DatabaseSessions, MakeTheChangesOfTheAgentsClients)
{
    server.add(NodeRegistration{.name = "ANN"});
    const std::uint32_t node = *admGetNodeId("ANN"), fs = addHome(node);
    Agent agent(server);
    std::uint64_t txn = 0;
    // Describes one change of the inventory and gives it a new object id. It takes the value that
    // txn has when it is called, so entries must be made after agent.begin().
    const auto entry = [&](std::uint32_t operation, std::uint8_t flags1 = 0x60, std::uint8_t flags2 = 0x20) {
        using namespace vb::InvOpEntry;
        std::uint64_t id;
        EXPECT_EQ(imAssignObjId(id), imOk);
        VerbBuilder verb(VB_InvOpEntry);
        verb.set(version, 2).set(vb::InvOpEntry::operation, operation).set(nodeId, node).set(txnIndex, txn);
        verb.set(vb::InvOpEntry::flags1, flags1).set(vb::InvOpEntry::flags2, flags2);
        return verb.set(domain, "STANDARD").set(objId, id);
    };
    const auto backup = [&](const std::string& low, std::uint32_t managementClass = pmDefaultClass) {
        using namespace vb::BackIns;
        return VerbBuilder(VB_BackIns)
            .set(fsId, fs)
            .set(objType, smObjTypeToWire(static_cast<std::uint8_t>(ImObject::file)))
            .set(hl, "/dir")
            .set(ll, low)
            .set(copyGroupId, 1)
            .set(mgmtClassId, managementClass);
    };
    const auto gone = [&](const std::string& low) {
        return VerbBuilder(VB_BackDel)
            .set(vb::BackDel::fsId, fs)
            .set(vb::BackDel::objType, smObjTypeToWire(0))
            .set(vb::BackDel::hl, "/dir")
            .set(vb::BackDel::ll, low)
            .set(vb::BackDel::copyGroupId, 1);
    };
    const auto archive = [&](const std::string& high, const std::string& low) {
        using namespace vb::ArchIns;
        return VerbBuilder(VB_ArchIns)
            .set(fsId, fs)
            .set(objType, smObjTypeToWire(static_cast<std::uint8_t>(ImObject::file)))
            .set(hl, high)
            .set(ll, low)
            .set(copyGroupId, 1)
            .set(mgmtClassId, pmDefaultClass);
    };
    // Puts the entries behind the verbs, one for each verb and in the same order, as batch type 1
    // needs. The remainder drops the count: 4000 + 24 becomes 24.
    const auto run = [&](std::vector<VerbBuilder> verbs, std::vector<VerbBuilder> entries) {
        for (const VerbBuilder& one : entries) verbs.push_back(one);
        return agent.runBatch(verbs, 0, 0, 1) % 1000;
    };
    // Writes the inventory as a text: backups first, with + if active and - if not, then archives
    // without a mark.
    const auto states = [&] {
        std::string all;
        TmTxn reader(HERE);
        TbRc rc;
        for (const BackupObject& row : backupObjects.scan(reader, rc, node))
            all += row.low + (row.state == ImState::active ? "+" : "-");
        for (const ArchiveObject& row : archiveObjects.scan(reader, rc, node)) all += row.low;
        return all;
    };

    txn = agent.begin();
    EXPECT_EQ(run({backup("/a"), backup("/b"), archive("/dir", "/c")}, {entry(1), entry(1), entry(10)}), 0);
    EXPECT_EQ(agent.end(txn), 100);
    EXPECT_EQ(states(), "/a+/b+/c");

    // Takes functions instead of finished verbs because the entries need the number of the
    // transaction that begins here.
    const auto refuse = [&](auto makeVerbs, auto makeEntries, int answer) {
        txn = agent.begin();
        EXPECT_EQ(run(makeVerbs(), makeEntries()), answer);
        EXPECT_EQ(agent.end(txn), tmAborted);
    };
    using Verbs = std::vector<VerbBuilder>;
    // The second backup is valid, but the unknown management class of the first one keeps both
    // out.
    refuse([&] { return Verbs{backup("/d", 99), backup("/e")}; }, [&] { return Verbs{entry(1), entry(1)}; }, 24);
    refuse([&] { return Verbs{backup("/d")}; }, [&] { return Verbs{entry(16)}; }, 1);      // unknown change
    refuse([&] { return Verbs{backup("/d")}; }, [&] { return Verbs{entry(10)}; }, 1);      // change of another verb
    refuse([&] { return Verbs{backup("/d")}; }, [&] { return Verbs{entry(1, 0x20)}; }, 1); // no domain in the entry
    // An entry stands where the second change belongs, so the verbs and entries no longer match.
    refuse([&] { return Verbs{backup("/d"), entry(1)}; }, [&] { return Verbs{entry(1), entry(1)}; }, 1);
    EXPECT_EQ(states(), "/a+/b+/c");

    txn = agent.begin();
    // Deleting a file that has no backup is no error. The backup of /a stays and becomes inactive,
    // which moves it behind /b in the scan.
    EXPECT_EQ(run({gone("/a"), gone("/none")}, {entry(6), entry(6)}), 0);
    EXPECT_EQ(agent.end(txn), 100);
    EXPECT_EQ(states(), "/b+/a-/c");
    txn = 99; // an unknown transaction
    EXPECT_EQ(run({gone("/b")}, {entry(6)}), 1);
}

TEST_F(DatabaseSessions, LeaveNothingBehindWhenTheAgentIsGone)
{
    Agent survivor(server, "OTHER", "OTHERS");
    const std::uint64_t txn = survivor.begin();
    {
        Agent agent(server), second(server);
        const std::uint64_t lost = agent.begin();
        // The transaction and the handle come from the first session and the insert from the
        // second.
        EXPECT_EQ(second.run(Agent::insertion(lost, agent.open(lost), 1)), tbOk);
        EXPECT_EQ(agent.lock(lost), 0u);
        second.leave();
        agent.leave();
    }
    EXPECT_EQ(survivor.lock(txn), 0u); // waits until the other lock is released
    EXPECT_FALSE(hasRow(1));
    EXPECT_EQ(survivor.end(txn), 100);
    // An empty number means that no transaction is left, including the one that the lost agent had
    // begun.
    EXPECT_TRUE(untilTrue([] { return tmGetOldestTsn() == Tsn{}; }));

    Agent agent(server); // after a sign-off, the agent's next session can use the transactions
    const std::uint64_t kept = agent.begin();
    // Signing off differs from leaving: the transaction stays open for the agent's next session.
    agent.send(VB_SignOff);
    EXPECT_FALSE(agent.receive());
    Agent next(server);
    EXPECT_EQ(next.lock(kept), 0u);
    // Tells the server that the agent has started anew, which ends the transactions that its
    // earlier sessions left behind.
    next.send(VerbBuilder(VB_CancelOldSessions).set(vb::CancelOldSessions::startTime, localDate()));
    EXPECT_EQ(next.end(kept), 1);
}

TEST_F(DatabaseSessions, ChangeWhatTheServerKeepsInMemoryButNobodysRights)
{
    server.add(AdminRegistration{.name = "JOE", .password = "joes"});
    server.add(NodeRegistration{.name = "ANN"});
    Agent agent(server);
    const auto encoded = [](std::span<const TbColValue> columns) {
        std::vector<std::byte> row(256);
        row.resize(static_cast<std::size_t>(tbNetEncodeCols(columns, row)));
        return row;
    };
    // Updates one field of ANN. The row has to reach from the key in the first column to the
    // changed column, so for a field with index 5 it has 6 values, of which the first and the last
    // are filled.
    const auto set = [&](std::uint64_t txn, std::string Node::*field) {
        const auto column = static_cast<std::uint16_t>(nodes.columnOf(field));
        std::vector<TbColValue> row(column + 1u);
        row.front() = "ANN";
        row.back() = "Agent";
        return agent.run(Agent::operation(txn, TableOp::update, agent.open(txn, nodes.name))
                             .set(vb::TbOp::columns, column + 1)
                             .set(vb::TbOp::count, column)
                             .set(vb::TbOp::row, encoded(row)));
    };
    std::uint64_t txn = agent.begin();
    const TbColValue joe("JOE");
    // An agent may read the server's accounts but must not remove an administrator.
    EXPECT_EQ(agent.run(Agent::operation(txn, TableOp::remove, agent.open(txn, administrators.name))
                            .set(vb::TbOp::row, encoded({&joe, 1}))),
              tbNotAvailable);
    // The permission depends on the column: the contact is refused and the last method accepted in
    // the same table and transaction.
    EXPECT_EQ(set(txn, &Node::contact), tbNotAvailable);
    EXPECT_EQ(set(txn, &Node::lastMethod), tbOk);
    // The directory in memory follows at the commit. Before that, and after the abort below, it
    // keeps its old value.
    EXPECT_EQ(nodeDirectory.find("ANN")->lastMethod, "");
    agent.send(VerbBuilder(VB_TmEnd).set(vb::TmEnd::txnIndex, txn).set(vb::TmEnd::abort, 1));
    EXPECT_TRUE(agent.receive());
    EXPECT_EQ(nodeDirectory.find("ANN")->lastMethod, "");
    txn = agent.begin();
    EXPECT_EQ(set(txn, &Node::lastMethod), tbOk);
    EXPECT_EQ(agent.end(txn), 100);
    EXPECT_EQ(nodeDirectory.find("ANN")->lastMethod, "Agent");
    EXPECT_TRUE(TestClient(server.connect()).enter(asAdmin("JOE"), "joes"));
}

TEST_F(DatabaseSessions, TellOfOtherServersOnlyThePasswordsOfLibraryManagers)
{
    Library library{"ROBOT"};
    library.type = LibraryType::shared;
    // This makes OTHER the manager of a library, which is the reason why an agent may learn its
    // password.
    library.primaryManager = "OTHER";
    mmsPutLibrary(std::move(library));
    Agent agent(server);
    const std::uint64_t txn = agent.begin();
    // Fetches the server's row by its name and takes the password from column 4. The text is
    // copied because the decoded columns refer to the local buffer.
    const auto passwordOf = [&](std::string_view name) {
        std::byte key[64];
        const TbColValue column(name);
        const int size = tbNetEncodeCols({&column, 1}, key);
        agent.send(Agent::operation(txn, TableOp::fetch, agent.open(txn, serverConnects.name))
                       .set(vb::TbOp::row, std::span(key).first(static_cast<std::size_t>(size))));
        const Verb answer = agent.receive();
        TbColValue columns[28];
        char texts[longestSentRow];
        EXPECT_GT(tbNetDecodeCols(answer[vb::TbOp::row], columns, texts), 0) << name;
        return std::string(columns[4].text());
    };
    // The agent gets the row, but with an empty password.
    EXPECT_EQ(passwordOf("AGENT"), "");
    EXPECT_NE(passwordOf("OTHER"), "");
}

TEST_F(DatabaseSessions, HoldWhoeverIsSignedOnAtTheAgentUntilItIsGone)
{
    server.add(NodeRegistration{.name = "ANN", .password = "anns"});
    // Asks one question and checks that the answer is of the matching kind before returning its
    // code.
    const auto ask = [](Agent& agent, AgentQuestion kind, const char* name) {
        agent.send(VerbBuilder(VB_LFAttrMgr)
                       .set(vb::LFAttrMgr::kind, static_cast<std::uint16_t>(kind))
                       .set(vb::LFAttrMgr::reqName, name));
        const Verb answer = agent.receive();
        EXPECT_EQ(answer[vb::LFAttrMgr::kind], answerTo(kind));
        return static_cast<int>(answer[vb::LFAttrMgr::rc]);
    };
    Agent other(server, "OTHER", "OTHERS");
    {
        Agent agent(server);
        EXPECT_EQ(ask(agent, AgentQuestion::settings, ""), admOk);
        EXPECT_EQ(ask(agent, AgentQuestion::openNode, "BOB"), admNoNode);
        for (int i = 0; i < 3; i++) EXPECT_EQ(ask(agent, AgentQuestion::openNode, "ANN"), admOk);
        EXPECT_EQ(ask(agent, AgentQuestion::closeNode, "ANN"), admOk);
        EXPECT_EQ(ask(other, AgentQuestion::closeNode, "ANN"), admOk); // OTHER has not opened it
        // Three openings less one closing leave 2. The closing by OTHER is answered well but takes
        // nothing away.
        EXPECT_EQ(nodeDirectory.usesOf("ANN"), 2);
        agent.leave();
    }
    // The server gives back the remaining uses once it notices that the agent's session has ended.
    EXPECT_TRUE(untilTrue([] { return nodeDirectory.usesOf("ANN") == 0; }));
}

// The factor is the number of nanoseconds in a minute: 60 minutes are 3,600,000,000,000 ns. The
// conversion comes before the multiplication, so that it is done in 64 bits.
static std::uint64_t inMinutes(std::uint64_t fromNs, std::int64_t minutes)
{
    return fromNs + static_cast<std::uint64_t>(minutes) * 60'000'000'000;
}

// An agent can write a large object for an hour, while its sessions come and go.
TEST_F(DatabaseSessions, KeepTheTransactionsOfAnAgentThatLives)
{
    Agent other(server, "OTHER", "OTHERS");
    const std::uint64_t silent = other.begin();
    std::uint64_t kept = 0;
    {
        Agent first(server);
        kept = first.begin();
        EXPECT_EQ(first.run(Agent::insertion(kept, first.open(kept), 1)), tbOk);
        // The session at the back is the newest one, that of `first`.
        EXPECT_EQ(smCancelSessionByNum(smSessions().back()->sessNum), cancelDone);
        EXPECT_FALSE(first.receive());
    }
    // Waits until just the session of OTHER is left, so that AGENT has an open transaction but no
    // session.
    EXPECT_TRUE(untilTrue([] { return smSessions().size() == 1; }));
    // Taken before AGENT signs on again. At this time plus the timeout, OTHER has been silent too
    // long, but AGENT was heard from later and keeps its transaction.
    const std::uint64_t before = clockMonotonicNs();
    Agent next(server);
    EXPECT_TRUE(next.isServed());
    smResCheckStatus(inMinutes(before, options.resourceTimeoutMinutes));
    EXPECT_EQ(other.end(silent), 1);
    EXPECT_EQ(next.end(kept), 100);
    EXPECT_TRUE(hasRow(1));
}

TEST_F(DatabaseSessions, EndAWaitForALockAndNotItsTransaction)
{
    Agent agent(server);
    const std::uint64_t txn = agent.begin();
    // Holds the lock inside the server until the test ends, so the agent's request cannot be
    // granted meanwhile.
    TmTxn holder(HERE);
    EXPECT_EQ(tmLock(HERE, holder, LockType{1}, 0, "", LockMode::exclusive), lockGranted);
    agent.askForLock(txn);
    // The check below must find the request waiting. Without this, it could run before the server
    // has put the lock in the queue.
    EXPECT_TRUE(untilTrue([&] {
        const Locked lock(tmMutex);
        return !tmFindTxn({0, txn})->waits.empty();
    }));
    // Passes a time in the future, so the wait counts as expired without the test having to sleep.
    smResCheckStatus(inMinutes(clockMonotonicNs(), options.resourceTimeoutMinutes));
    EXPECT_EQ(agent.receive()[vb::RC::rc], static_cast<std::uint32_t>(lockAborted));
    EXPECT_EQ(agent.run(Agent::insertion(txn, agent.open(txn), 1)), tbOk);
    EXPECT_EQ(agent.end(txn), 100);
}

TEST_F(DatabaseSessions, LoseATransactionThatFailedAndThatNobodyEnds)
{
    Agent agent(server);
    const std::uint64_t failed = agent.begin(), good = agent.begin();
    const std::uint32_t table = agent.open(failed);
    // The second insert meets the key of the first one, which makes the transaction fail.
    EXPECT_EQ(agent.runBatch({Agent::insertion(failed, table, 1), Agent::insertion(failed, table, 1)}),
              2000 + tbExists);
    smMonitorPass(clockMonotonicNs());
    // The result is 1 and not tmAborted: the monitor has already removed the failed transaction,
    // while the good one is still there to commit.
    EXPECT_EQ(agent.end(failed), 1);
    EXPECT_EQ(agent.end(good), 100);
}
