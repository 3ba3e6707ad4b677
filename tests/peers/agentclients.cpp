// Clients of a storage agent that writes their data to volumes of the server. The tests play the agent.

#include "accounts/settings.h"
#include "device/pvrlanfree.h"
#include "kernel/crc.h"
#include "node/nodefixture.h"
#include "session/agentattr.h"
#include "session/agentmedia.h"
#include "storage/sequential/as_private.h"
#include "support/agentpath.h"

namespace
{
// Values of `step`: what the agent has to do with its bitfile. They count only when the order
// itself is byAgent.
constexpr std::uint16_t begins = 2, joins = 3, closes = 4;
// Results of takeOrder(): who stores the object, or that the server refuses it. A result of 0
// means that the answer was no order at all.
constexpr std::uint16_t byAgent = 1, byServer = 2, refused = 3;

using Bytes = std::vector<std::byte>;

// Plays the agent in a session that it opens for a client. After speakFor(), an object goes
// through decisionOn(), openVolume() unless the server names a volume to go on at, and take(),
// which only collects the bytes. They reach the volume in write(), once the server orders the
// agent to close, and report() then tells the server where they are. storeAll() and commit() run
// this whole sequence; tests that need a disturbance in the middle call the steps themselves.
class AgentClient : public NodeClient
{
public:
    // Both sides prove their passwords before the agent may hand over a key, which travels in a
    // transaction of its own. The two passwords must match those that the AgentClients fixture
    // gives to the server.
    explicit AgentClient(const TestServer& server) : NodeClient(server.connect())
    {
        constexpr std::uint16_t newKey = 4;
        sess.clientLevel = protocolGeneration;
        EXPECT_EQ(signOn(asServer(SessionKind::agentProxy, "AGENT")), signOnAccepted);
        send(VerbBuilder(VB_ServerVerify).set(vb::ServerVerify::mode, newKey));
        EXPECT_EQ(receive().code(), VB_ServerVerifyResp);
        EXPECT_EQ(prove("AGENTS"), AuthVerdict::accepted);
        EXPECT_TRUE(letServerProve("OWN"));
        send(VerbBuilder(VB_AuthResult).set(vb::AuthResult::result, 1));
        send(VB_BeginTxn);
        send(VerbBuilder(VB_ServerUpdKey).set(vb::ServerUpdKey::key, "KEY"));
        EXPECT_EQ(endTxn(), 0);
    }
    // Sends the agent's announcement and then the client's own sign-on, in this order, and reads
    // no answer; isServed() or the next exchange shows whether the server agreed. Without an
    // administrator the node is its own user. Empty abilities describe an agent that cannot write
    // to volumes itself.
    void speakFor(const std::string& node, SessionKind kind = SessionKind::node, const char* abilities = "LANFREE",
                  const std::string& administrator = {})
    {
        using namespace vb::SignOnByStgAgent;
        send(VerbBuilder(VB_SignOnByStgAgent)
                 .set(version, 5)
                 .set(release, 5)
                 .set(osLevel, abilities)
                 .set(vb::SignOnByStgAgent::node, node)
                 .set(sessNum, 77)
                 .set(userId, administrator.empty() ? node : administrator)
                 .set(isAdmin, !administrator.empty()));
        send(VerbBuilder(VB_SignOn)
                 .set(vb::SignOn::clientLevel, 102)
                 .set(vb::SignOn::platform, "TestOS")
                 .set(vb::SignOn::sessType, static_cast<std::uint8_t>(kind))
                 .set(vb::SignOn::clientType, static_cast<std::uint8_t>(ClientType::node))
                 .set(vb::SignOn::id, node)
                 .set(vb::SignOn::functionMap, newClient.bytes()));
    }

    // ---- Storing

    std::uint16_t decisionOn(VerbBuilder insert)
    {
        send(std::move(insert));
        return takeOrder();
    }
    // Keeps the order's details in the fields below for the steps that follow. If another verb
    // arrives, they still hold the values of the previous order.
    std::uint16_t takeOrder()
    {
        const Verb verb = receive();
        if (verb.code() != VB_LFAgentOp) return 0;
        step = verb[vb::LFAgentOp::storeAction];
        reason = verb[vb::LFAgentOp::rc];
        // An order to close must not replace the bitfile, because write() still needs the id under
        // which the collected content belongs.
        if (step != closes) bitfile = verb[vb::LFAgentOp::objId];
        goesOnAt = verb[vb::LFAgentOp::value71];
        const auto sent = verb[vb::LFAgentOp::headerVerb];
        // The verb ends with this method, so the header is copied for take().
        header.assign(sent.begin(), sent.end());
        return verb[vb::LFAgentOp::operation];
    }
    bool openVolume()
    {
        askForVolume();
        return openAnswered();
    }
    // Separate from openAnswered() so that a test can leave the request waiting while another
    // agent still holds the volume.
    void askForVolume() { send(agentMediaVerb(AgentMedia::needVolume).set(vb::LFStoreMgr::wait, 1)); }
    // Takes two exchanges: the server names a volume, the agent reports it as mounted, and the
    // server confirms. Returns false without a report if the server gave an error or named no
    // readable volume. Success leaves in `volume` the position and segment number at which write()
    // continues.
    bool openAnswered()
    {
        Verb answer = receive();
        if (answer[vb::LFStoreMgr::rc] || !agentReadVolume(answer, volume)) return false;
        VerbBuilder report = agentMediaVerb(AgentMedia::mounted);
        agentPutVolume(report, {.id = volume.id});
        send(report);
        answer = receive();
        EXPECT_EQ(answer[vb::LFStoreMgr::action], static_cast<std::uint16_t>(AgentMedia::mountNoted));
        return answer[vb::LFStoreMgr::rc] == 0;
    }
    void take(const Bytes& object) // without the header
    {
        // An object that joins is put behind the ones already collected; any other step starts a
        // new bitfile.
        if (step != joins) content.clear();
        content.insert(content.end(), header.begin(), header.end());
        content.insert(content.end(), object.begin(), object.end());
        VerbBuilder report = agentMediaVerb(AgentMedia::endOfData);
        // The first amount is that of the whole bitfile so far, the second that of this object.
        // For two objects of 3000 bytes with headers of h bytes, the second report says 2 * (3000
        // + h) and 3000 + h.
        agentPutAmounts(report, {.first = content.size(), .second = header.size() + object.size(), .count = 1});
        send(report);
    }
    // Writes one block with the bitfile's content.
    AgentSegment write()
    {
        // The block consists of its header, a frame with the content and its checksum, and a
        // second frame without data. For 3100 bytes of content, `used` is 3100 plus two frame
        // headers. The block header is written too but does not count in `used`, nor in the size
        // that the segment reports.
        SsBuffer buffer;
        std::byte* const frame = buffer.bytes.get() + ssBlockHeader;
        const auto size = static_cast<std::uint32_t>(content.size());
        ssPutFrame(frame, {SsFrame::checked, 1, size, {0, bitfile}, crc32Update(0, content)});
        std::copy(content.begin(), content.end(), frame + ssFrameHeader);
        ssPutFrame(frame + ssFrameHeader + size, {SsFrame::checked, 2, 0, {0, bitfile}});
        const std::uint32_t used = size + 2 * ssFrameHeader;

        // The agent opens the volume through a device class of its own making, not through the
        // server's. The capacity has to be the one that the server sent with the volume.
        const auto devClass = std::make_shared<const DevClass>(
            DevClass{.id = 999, .name = "AGENTS", .type = DeviceType::file, .capacity = volume.capacity});
        PvrMountPoint mountPoint;
        std::unique_ptr<PvrVolume> file;
        const PvrMode mode = volume.isEmpty ? PvrMode::writeEmpty : PvrMode::write;
        EXPECT_EQ(mountPoint.acquire(devClass, PvrRank::store, false), pvrOk);
        EXPECT_EQ(pvrOpen(std::move(mountPoint), {volume.name, volume.id, mode, volume.capacity}, file), pvrOk);
        // A volume with data is continued behind its last committed block. An empty position means
        // that there is nothing to skip.
        if (!volume.position.empty()) {
            EXPECT_EQ(file->seek(volume.position), pvrOk);
        }
        // The segment needs the position before the write, where its block starts. The volume gets
        // the position after it, where the next block will start.
        const AgentSegment segment{volume.id, volume.nextSegment++, 0, used, file->position()};
        EXPECT_EQ(file->write({buffer.bytes.get(), ssBlockHeader + used}), pvrOk);
        volume.position = file->position();
        volume.isEmpty = false;
        return segment;
    }
    // Sends the segment together with the volume's new state, so write() must have run before if
    // the report is to be true.
    void report(const AgentSegment& segment)
    {
        VerbBuilder done = agentMediaVerb(AgentMedia::endOfData);
        agentPutSegments(done, {segment});
        agentPutVolume(done, volume);
        send(done);
    }
    // Gives the reason in the server's end of the transaction, 0 for success. Any other verb gives
    // -1, so a test that expects more than 0 does not take a lost session for a refusal.
    int awaitEnd()
    {
        const Verb answer = receive();
        return answer.code() == VB_EndTxn ? answer[vb::EndTxn::reason] : -1;
    }
    // Stores all files as one bitfile: the first begins it and the others join. The expected step
    // is found by comparing names, so no later file may have the name of the first one.
    int storeAll(const std::vector<std::pair<std::string, Bytes>>& files)
    {
        send(VB_BeginTxn);
        for (const auto& [name, data] : files) {
            EXPECT_EQ(decisionOn(newBackup(name, data.size())), byAgent);
            EXPECT_EQ(step, name == files[0].first ? begins : joins);
            // If the server names a volume in goesOnAt, the agent still has it open from an
            // earlier transaction and must not ask again.
            if (step == begins && !goesOnAt) {
                EXPECT_TRUE(openVolume());
            }
            take(data);
        }
        return commit();
    }
    // The server answers the vote with an order to close, and ends the transaction after the
    // report. `change` alters the segment after the block was written, so the volume holds correct
    // data and just the report is wrong.
    int commit(const std::function<void(AgentSegment&)>& change = nullptr)
    {
        send(VerbBuilder(VB_EndTxn).set(vb::EndTxn::vote, 1));
        EXPECT_EQ(takeOrder(), byAgent);
        EXPECT_EQ(step, closes);
        AgentSegment segment = write();
        if (change) change(segment);
        report(segment);
        return awaitEnd();
    }

    // The details of the last order, which each takeOrder() overwrites.
    std::uint16_t step = 0;
    std::uint32_t reason = 0, goesOnAt = 0;
    std::uint64_t bitfile = 0;
    Bytes header, content;
    // Outlives transactions: write() advances its position and segment number, also when the
    // server later undoes the transaction.
    AgentVolume volume;
};

// A server that knows the agent and stores backups in a pool that the agent can reach. The changed
// copy group counts only once the policy set is activated.
struct AgentClients : NodeRequests {
    AgentClients()
    {
        server.add(ServerDefinition{.name = "AGENT", .highAddress = "here", .lowAddress = "1", .password = "AGENTS"});
        definePathFrom("AGENT");
        set(&ServerSettings::serverPassword, std::string("OWN"));
        command("define devclass files devtype=file maxcapacity=4m");
        command("define stgpool backups files maxscratch=3");
        command("update copygroup standard standard standard destination=backups");
        command("activate policyset standard standard");
        EXPECT_EQ(enter({.name = "ANN"}).change(newFs("/home")), nodeOk);
        // The agent reaches just the class FILES. The added "/." leads to the same folder but
        // gives the volume another name, by which a test can see that the agent's path was used.
        pvrSetAgentPaths([](const std::string& agent, const DevClass& devClass, PvrAgentPath& path) {
            for (const std::string& one : devClass.directories) path.directories[one] = one + "/.";
            return agent == "AGENT" && devClass.name == "FILES";
        });
    }
    // The function is not part of the fixture and would otherwise answer for later tests too.
    ~AgentClients() override { pvrSetAgentPaths(nullptr); }

    // Finds the active backups of ANN's file space 1 and maps each low-level name to its object
    // id. The patterns must be encoded, or the "*" would not be sent as a pattern.
    static std::map<std::string, std::uint64_t> activeOnes(NodeClient& ann)
    {
        using namespace vb::BackQry;
        const std::string all = encodePattern("*");
        VerbBuilder question(VB_BackQry);
        question.set(vb::BackQry::node, "ANN").set(fsId, 1).set(objType, 255).set(hl, all).set(ll, all);
        EXPECT_EQ(ann.ask(question.set(owner, all).set(state, 1)), nodeOk);
        std::map<std::string, std::uint64_t> found;
        for (const Verb& answer : ann.answers)
            found[std::string(answer[vb::BackQryRespEnhanced3::ll])] = answer[vb::BackQryRespEnhanced3::objId];
        return found;
    }
    Bytes restored(const std::string& name) // read by the server itself
    {
        NodeClient ann = enter({.name = "ANN"});
        const auto active = activeOnes(ann);
        // No active backup gives an empty result, which tests use to show that an object was not
        // stored.
        if (!active.count(name)) return {};
        // The id goes into the verb as raw bytes, so it is brought into big-endian order first.
        const std::uint64_t id = bytes::big(active.at(name));
        ann.send(VB_BeginTxn);
        ann.send(VerbBuilder(VB_ObjRtrv)
                     .set(vb::ObjRtrv::repository, 11)
                     .set(vb::ObjRtrv::objIds, std::as_bytes(std::span(&id, 1))));
        EXPECT_EQ(ann.receive().code(), VB_BeginObjData);
        return ann.receiveObject();
    }
    static std::vector<SequentialVolume> volumes()
    {
        TbRc rc;
        std::vector<SequentialVolume> all;
        TmTxn txn(HERE);
        for (const SequentialVolume& row : sequentialVolumes.scan(txn, rc)) all.push_back(row);
        return all;
    }
};
Bytes filledWith(int value, std::size_t size = 3000) { return Bytes(size, static_cast<std::byte>(value)); }
} // namespace

TEST_F(AgentClients, HaveTheirDataWhereTheAgentHasWrittenIt)
{
    const Bytes first = filledWith(1), second = filledWith(2), third = filledWith(3, 90'000);
    AgentClient agent(server);
    agent.speakFor("ann");
    EXPECT_TRUE(server.says(SESS_PROXY_BY_AGENT));
    EXPECT_EQ(agent.storeAll({{"/a", first}, {"/b", second}}), nodeOk);
    EXPECT_NE(agent.volume.name.find("/./"), std::string::npos); // the folder of the agent's path
    const std::string place = agent.volume.position;
    EXPECT_EQ(agent.storeAll({{"/c", third}}), nodeOk);
    EXPECT_EQ(agent.volume.nextSegment, 3u);
    // Positions are strings, and a later one compares greater.
    EXPECT_GT(agent.volume.position, place);
    EXPECT_TRUE(restored("/a") == first && restored("/b") == second && restored("/c") == third);
    const std::vector<SequentialVolume> all = volumes();
    ASSERT_EQ(all.size(), 1u);
    EXPECT_EQ(all[0].position, agent.volume.position);
    // The three objects have 3000 + 3000 + 90000 = 96000 bytes; their headers and the frames add
    // to that.
    EXPECT_GT(all[0].occupancy, 96'000u);
    EXPECT_EQ(agent.storeAll({{"/a", third}}), nodeOk);
    EXPECT_TRUE(restored("/a") == third && restored("/b") == second);
}

// Committed data stays, and the next agent writes right behind it.
TEST_F(AgentClients, LeaveAVolumeAsItWasWhenTheAgentVanishes)
{
    const Bytes kept = filledWith(4), lost = filledWith(5), next = filledWith(6);
    AgentVolume known;
    {
        AgentClient agent(server);
        agent.speakFor("ANN");
        EXPECT_EQ(agent.storeAll({{"/kept", kept}}), nodeOk);
        known = agent.volume;
        agent.send(VB_BeginTxn);
        EXPECT_EQ(agent.decisionOn(newBackup("/lost", lost.size())), byAgent);
        EXPECT_TRUE(agent.openVolume());
        // The volume has to be in use here, or the wait for its release below would prove nothing.
        EXPECT_TRUE(asIsUsed(known.id));
        agent.take(lost);
        agent.send(VerbBuilder(VB_EndTxn).set(vb::EndTxn::vote, 1));
        EXPECT_EQ(agent.takeOrder(), byAgent);
        // The block is now on the volume, but the server gets no report of it: the connection ends
        // with this scope.
        agent.write();
    }
    // The server notices the lost connection in its own time, so the release is awaited.
    EXPECT_TRUE(untilTrue([&] { return !asIsUsed(known.id); }));
    EXPECT_EQ(volumes()[0].position, known.position);
    AgentClient other(server);
    other.speakFor("ANN");
    EXPECT_EQ(other.storeAll({{"/next", next}}), nodeOk);
    EXPECT_EQ(other.volume.id, known.id);
    // One segment more than known: the other agent got the same number and position that the lost
    // block had, and wrote over it.
    EXPECT_EQ(other.volume.nextSegment, known.nextSegment + 1);
    EXPECT_TRUE(restored("/kept") == kept && restored("/next") == next && restored("/lost").empty());
}

// A wrong report undoes the transaction.
TEST_F(AgentClients, AreNotBelievedWhatCannotBe)
{
    const Bytes kept = filledWith(7), wrong = filledWith(8);
    AgentClient agent(server);
    agent.speakFor("ANN");
    EXPECT_EQ(agent.storeAll({{"/kept", kept}}), nodeOk);
    const SequentialVolume before = volumes()[0];
    // Stores one object correctly but reports it with one changed value. The session must survive
    // each refusal, as the same agent goes on with the next lie.
    const auto lie = [&](auto&& change) {
        agent.send(VB_BeginTxn);
        EXPECT_EQ(agent.decisionOn(newBackup("/wrong", wrong.size())), byAgent);
        if (!agent.goesOnAt) {
            EXPECT_TRUE(agent.openVolume());
        }
        agent.take(wrong);
        return agent.commit(change);
    };
    EXPECT_GT(lie([](AgentSegment& one) { one.volume++; }), 0);
    // The object kept above has segment 1, so the true number is 2 and the report names a segment
    // that is already taken.
    EXPECT_GT(lie([](AgentSegment& one) { one.start--; }), 0);
    EXPECT_GT(lie([](AgentSegment& one) { one.offset = 1; }), 0);
    EXPECT_GT(lie([](AgentSegment& one) { one.size += 1; }), 0);
    // The largest value would wrap around if something were added to it unchecked.
    EXPECT_GT(lie([](AgentSegment& one) { one.size = UINT64_MAX; }), 0);
    // The length is right, so the contents of the position have to be checked as well.
    EXPECT_GT(lie([&](AgentSegment& one) { one.position = std::string(one.position.size(), '\0'); }), 0);
    EXPECT_GT(lie([](AgentSegment& one) { one.position.clear(); }), 0);
    const SequentialVolume after = volumes()[0];
    EXPECT_EQ(after.position, before.position);
    EXPECT_EQ(after.nextSegment, before.nextSegment);
    EXPECT_EQ(after.occupancy, before.occupancy);
    EXPECT_EQ(agent.storeAll({{"/right", wrong}}), nodeOk);
    EXPECT_TRUE(restored("/kept") == kept && restored("/right") == wrong && restored("/wrong").empty());
}

// The second agent continues where the first one has stopped.
TEST_F(AgentClients, TakeTurnsAtAVolume)
{
    // With one scratch volume the second agent cannot be given another, and the node may use two
    // mount points at once so that this limit does not stop it first.
    command("update stgpool backups maxscratch=1");
    command("update node ann maxnummp=2");
    const Bytes first = filledWith(10), second = filledWith(11);
    AgentClient one(server), two(server);
    for (AgentClient* const agent : {&one, &two}) {
        agent->speakFor("ANN");
        agent->send(VB_BeginTxn);
        EXPECT_EQ(agent->decisionOn(newBackup(agent == &one ? "/one" : "/two", first.size())), byAgent);
    }
    EXPECT_TRUE(one.openVolume());
    // The answer is read after the first agent's commit. Waiting for it here would block the
    // thread that has to make that commit.
    two.askForVolume();
    one.take(first);
    EXPECT_EQ(one.commit(), nodeOk);
    EXPECT_TRUE(two.openAnswered());
    EXPECT_EQ(two.volume.id, one.volume.id);
    EXPECT_EQ(two.volume.position, one.volume.position);
    two.take(second);
    EXPECT_EQ(two.commit(), nodeOk);
    EXPECT_TRUE(restored("/one") == first && restored("/two") == second);
}

// One transaction with objects in two pools.
TEST_F(AgentClients, ShareTheirTransactionWithTheServer)
{
    // The agent has no path to this class, so objects bound for the pool FAR have to go through
    // the server.
    command("define devclass others devtype=file");
    command("define stgpool far others maxscratch=2");
    command("define mgmtclass standard standard other");
    command("define copygroup standard standard other type=backup destination=far");
    command("activate policyset standard standard");
    const Bytes data = filledWith(12);
    AgentClient agent(server);
    agent.speakFor("ANN");
    agent.send(VB_BeginTxn);
    EXPECT_EQ(agent.decisionOn(newBackup("/near", data.size())), byAgent);
    EXPECT_TRUE(agent.openVolume());
    agent.take(data);
    const auto elsewhere = [&] {
        return newBackup("/far", data.size()).set(vb::BackInsNormEnhanced::mgmtClass, "OTHER");
    };
    EXPECT_EQ(agent.decisionOn(elsewhere()), byAgent);
    EXPECT_EQ(agent.step, closes); // the agent must close its volume first
    // The report answers the order to close; only then does the server send its decision about the
    // object that caused it.
    agent.report(agent.write());
    EXPECT_EQ(agent.takeOrder(), byServer);
    EXPECT_EQ(agent.reason, 0u);
    EXPECT_TRUE(agent.sendObject(data));
    // The server stored an object in between, yet the agent can go on at its volume without asking
    // for it again.
    EXPECT_EQ(agent.decisionOn(newBackup("/next", data.size())), byAgent);
    EXPECT_EQ(agent.goesOnAt, agent.volume.id);
    agent.take(data);
    EXPECT_EQ(agent.commit(), nodeOk);
    for (const char* const name : {"/near", "/far", "/next"}) EXPECT_TRUE(restored(name) == data) << name;

    // The agent leaves its volume when the server waits for a drive, which may be the agent's.
    command("update devclass others mountlimit=1");
    PvrMountPoint only;
    ASSERT_EQ(only.acquire(pvrFindDevClass("OTHERS"), PvrRank::store, true), pvrOk);
    agent.send(VB_BeginTxn);
    EXPECT_EQ(agent.decisionOn(elsewhere()), byServer);
    EXPECT_EQ(agent.reason, 1u);
    // The server needs the drive that this test holds, so it must be free before the data is sent.
    only.release();
    EXPECT_TRUE(agent.sendObject(data));
    EXPECT_EQ(agent.endTxn(), nodeOk);

    agent.send(VB_BeginTxn);
    EXPECT_EQ(agent.decisionOn(newBackup("/near", 1)), byAgent);
    EXPECT_TRUE(agent.openVolume());
    agent.take(filledWith(1, 1));
    EXPECT_EQ(agent.decisionOn(elsewhere()), byAgent);
    agent.report({.volume = agent.volume.id, .start = 99}); // a wrong report
    EXPECT_EQ(agent.takeOrder(), refused);
    EXPECT_GT(agent.endTxn(), 0);
    // The small object would have replaced this one, so the old data shows that the whole
    // transaction was undone.
    EXPECT_TRUE(restored("/near") == data);
}

TEST_F(AgentClients, StoreThroughTheServerWhereTheAgentCannot)
{
    const Bytes data = filledWith(9);
    AgentClient agent(server);
    agent.speakFor("ANN");
    command("define devclass others devtype=file");
    command("define stgpool far others maxscratch=2");
    command("update copygroup standard standard standard destination=far");
    command("activate policyset standard standard");
    agent.send(VB_BeginTxn);
    EXPECT_EQ(agent.decisionOn(newBackup("/a", data.size())), byServer);
    EXPECT_TRUE(agent.sendObject(data));
    EXPECT_EQ(agent.decisionOn(newBackup("/b", data.size()).set(vb::BackInsNormEnhanced::filespace, "/none")), refused);
    EXPECT_EQ(agent.reason, static_cast<std::uint32_t>(nodeNoFs));
    EXPECT_EQ(agent.decisionOn(newBackup("/c", data.size())), refused); // the transaction has already failed
    EXPECT_EQ(agent.endTxn(), nodeNoFs);
    agent.send(VB_BeginTxn);
    agent.send(newBackup("/empty", 0)); // without data there is nothing to decide
    // The order read here is the one for /a. Had the server answered the empty object as well, its
    // order would be taken for this one.
    EXPECT_EQ(agent.decisionOn(newBackup("/a", data.size())), byServer);
    EXPECT_TRUE(agent.sendObject(data));
    EXPECT_EQ(agent.endTxn(), nodeOk);
    EXPECT_TRUE(restored("/a") == data);
    AgentClient plain(server); // only forwards data
    plain.speakFor("ANN", SessionKind::node, "");
    plain.send(VB_BeginTxn);
    plain.send(newBackup("/plain", data.size()));
    // No order comes for an agent without abilities, so the data follows the insert at once.
    EXPECT_TRUE(plain.sendObject(data));
    EXPECT_EQ(plain.endTxn(), nodeOk);
    EXPECT_TRUE(restored("/plain") == data);
}

// In a session that an agent opens for a client, the client needs no password.
TEST_F(AgentClients, SignOnOnlyThroughWhoHasProvedToBeAnAgent)
{
    // Each try opens a new session, because a session signs on for one client and cannot be used
    // for the next.
    const auto isIn = [&](const std::string& node, SessionKind kind = SessionKind::node, const std::string& user = {}) {
        AgentClient agent(server);
        agent.speakFor(node, kind, "", user);
        return agent.isServed();
    };
    EXPECT_TRUE(isIn("ANN"));
    EXPECT_TRUE(isIn("ANN", SessionKind::node, "JOE"));
    EXPECT_FALSE(isIn("ANN", SessionKind::node, "ANNA")); // ANNA has no rights for this node
    EXPECT_FALSE(isIn("ANN", SessionKind::node, "NOBODY"));
    EXPECT_FALSE(isIn("NOBODY"));
    EXPECT_FALSE(isIn("SERVER_CONSOLE", SessionKind::admin));
    EXPECT_FALSE(isIn("ANN", SessionKind::agentDatabase));
    command("lock node ann");
    EXPECT_FALSE(isIn("ANN"));
    command("unlock node ann");
    command("disable sessions client");
    EXPECT_FALSE(isIn("ANN"));
    command("enable sessions");

    const auto becomes = [](NodeClient& client, const char* node) {
        client.send(VerbBuilder(VB_SignOnByStgAgent).set(vb::SignOnByStgAgent::version, 6));
        client.send(VerbBuilder(VB_SignOn).set(vb::SignOn::id, node));
        return client.isServed();
    };
    NodeClient ann = enter({.name = "ANN"});
    // A session that began as an ordinary client cannot turn into one of an agent.
    EXPECT_FALSE(becomes(ann, "BOB"));
    AgentClient agent(server);
    agent.speakFor("ANN");
    EXPECT_TRUE(agent.isServed());
    // Even a proven agent cannot change to another node once its session speaks for one.
    EXPECT_FALSE(becomes(agent, "BOB"));
    NodeClient bob = enter({.name = "BOB"});
    bob.send(VB_LFPing);
    EXPECT_FALSE(bob.receive());
}

TEST_F(AgentClients, LearnWhichPoolsTheyReach)
{
    using namespace vb::LFConfigMgr;
    // Joins the answers to one text: the kind of each verb, then the name it carries, up to the
    // kind that ends the list. Kind 2 brings a device class and the others a pool, each with its
    // name at a different place. A session that the server ends gives "lost".
    const auto learn = [](TestClient& agent) {
        constexpr std::uint16_t end = 5;
        std::string told;
        agent.send(VerbBuilder(VB_LFConfigMgr).set(version, 1).set(kind, 1));
        for (;;) {
            const Verb verb = agent.receive();
            if (!verb) return told + "lost";
            told += std::to_string(verb[kind]);
            const std::span<std::byte> named = verb[kind] == 2 ? verb[devClass] : verb[pool];
            const std::size_t field = verb[kind] == 2 ? 5 : 1, texts = verb[kind] == 2 ? 81 : 123;
            if (verb[kind] == end) return told;
            told += " " + agentText(named, field, texts) + " ";
        }
    };
    command("define devclass others devtype=file");
    command("define stgpool far others maxscratch=2");
    AgentClient agent(server);
    agent.speakFor("ANN");
    // All device classes are told, but of the pools just BACKUPS: FAR lies in a class to which the
    // agent has no path.
    EXPECT_EQ(learn(agent), "2 WALL 2 FILES 2 OTHERS 3 BACKUPS 5");
    NodeClient ann = enter({.name = "ANN"});
    EXPECT_EQ(learn(ann), "lost");
}
