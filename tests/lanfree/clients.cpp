// Clients that sign on at a storage agent, which is a program of its own.
#include <atomic>
#include <filesystem>
#include <fstream>
#include <thread>

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include "accounts/accounts.h"
#include "accounts/aes.h"
#include "device/mms/mmsinventory.h"
#include "device/pvr.h"
#include "device/pvrlanfree.h"
#include "kernel/options.h"
#include "messages/admin.h"
#include "messages/device.h"
#include "messages/lanfree.h"
#include "node/nodefixture.h"
#include "session/smlibclient.h"
#include "session/smview.h"
#include "support/agentpath.h"
#include "support/program.h"
#include "support/virtuallibrary.h"

namespace
{
// Joins a server in the test process with an agent process and gives each test a node ANN that
// signs on at the agent. The server's state can be read directly, which is how the tests tell data
// that passed the server from data the agent moved itself.
class AgentRelay : public NodeRequests
{
protected:
    AgentRelay()
    {
        server.add(
            ServerDefinition{.name = "AGENT1", .highAddress = "127.0.0.1", .lowAddress = "1", .password = "MINE"});
        definePathFrom("AGENT1");
        set(&ServerSettings::serverPassword, std::string("THEIRS"));
        agent.prepare("SETSTORAGESERVER myname=agent1 mypassword=mine myhladdress=127.0.0.1 servername=server1 "
                      "serverpassword=theirs hladdress=127.0.0.1 lladdress=" +
                      std::to_string(server.port));
        agent.start();
        command("define volume backuppool " + server.folder / "disk1" + " formatsize=20");
        EXPECT_TRUE(server.says(ADM_VOL_STORAGE_DEFINED));
        // The filespace is made through the agent; objectIdOf() relies on its number being 1.
        EXPECT_EQ(enter().change(newFs("/home")), nodeOk);
    }
    NodeClient enter() { return NodeClient(agent.connect(), {.name = "ANN"}, "secret"); }
    // Sends backups to a pool of files that the agent may reach itself. A volume takes 3 MiB, so
    // an object of 7,000,000 bytes needs three of them, and `volumes` limits how many there can
    // be.
    static void useSharedPool(int volumes = 9)
    {
        command("define devclass files devtype=file maxcapacity=3m");
        command("define stgpool filepool files maxscratch=" + std::to_string(volumes));
        command("update copygroup standard standard standard destination=filepool");
        command("activate policyset standard standard");
        // Returning true tells the server that the agent reaches the class; the path is left as it
        // is, so both use the same directories.
        pvrSetAgentPaths([](const std::string& name, const DevClass& devClass, PvrAgentPath&) {
            return name == "AGENT1" && devClass.name == "FILES";
        });
    }
    // The function set there outlives the fixture, so the next test would inherit it.
    ~AgentRelay() override { pvrSetAgentPaths(nullptr); }

    // The server belongs to the base class, so it exists before its port is used here and is
    // destroyed after the agent.
    TestProgram agent{"korbagent", server.port + 2};
};
} // namespace

// A pattern that can be made again from size and seed. The term i / 251 keeps it from repeating
// every 256 bytes. With seed 1, byte 0 is 1, byte 1 is 7 ^ 1 = 6 and byte 251 is 222 ^ 1 = 223.
static std::vector<std::byte> contents(std::size_t bytes, int seed)
{
    std::vector<std::byte> data(bytes);
    for (std::size_t i = 0; i < bytes; i++)
        data[i] = static_cast<std::byte>((i * 7 + i / 251) ^ static_cast<unsigned>(seed));
    return data;
}

// True means that everything was sent, not that it was stored, which endTxn() tells. An empty
// object is announced with size 0 and has no data after it.
static bool store(TestClient& client, std::string_view name, std::span<const std::byte> data)
{
    return client.send(newBackup(name, data.size())) && (data.empty() || client.sendObject(data));
}

// Asks for one object, or for two in a row when `next` is not 0: the list then has 16 bytes
// instead of 8, with the numbers in big-endian order.
static VerbBuilder retrieval(std::uint64_t id, std::uint64_t next = 0)
{
    std::byte both[16];
    putBe64(both, id);
    putBe64(&both[8], next);
    const std::span<const std::byte> list(both, next ? 16 : 8);
    VerbBuilder request(VB_ObjRtrv);
    request.set(vb::ObjRtrv::repository, 11).set(vb::ObjRtrv::objIds, list);
    return request;
}

// Reads one object within a retrieval: its beginning, the data and the end with result 0. The end
// of the transaction is left to the caller, since several objects may follow each other.
static std::vector<std::byte> take(TestClient& client)
{
    EXPECT_EQ(client.receive().code(), VB_BeginObjData);
    std::vector<std::byte> data = client.receiveObject();
    const Verb end = client.receive();
    EXPECT_EQ(end.code(), VB_EndObjData);
    EXPECT_EQ(end[vb::EndObjData::result], 0);
    return data;
}

// Runs a whole transaction for one object, so the client must not have one open.
static std::vector<std::byte> fetch(TestClient& client, std::uint64_t id)
{
    EXPECT_TRUE(client.send(VB_BeginTxn) && client.send(retrieval(id)));
    std::vector<std::byte> data = take(client);
    EXPECT_EQ(client.receive().code(), VB_EndTxn);
    return data;
}

// Gives 0 when the node has no such object, which tests use to show that nothing was left behind;
// otherwise the number from the first answer.
static std::uint64_t objectIdOf(NodeClient& client, std::string_view name)
{
    const std::string all = encodePattern("*");
    VerbBuilder question(VB_BackQry);
    using namespace vb::BackQry;
    question.set(node, "ANN").set(fsId, 1).set(objType, 255).set(hl, all).set(ll, encodePattern(name));
    EXPECT_EQ(client.ask(question.set(owner, all).set(state, 1)), nodeOk);
    return client.answers.empty() ? 0 : client.answers[0][vb::BackQryRespEnhanced3::objId];
}

// The first session of the node in the list, or null; with several open ones the caller cannot
// choose.
static Session sessionOf(const char* node) // on the server
{
    for (const Session& sess : smSessions())
        if (smGetWho(*sess).id == node) return sess;
    return nullptr;
}

TEST_F(AgentRelay, WorkAsWithTheServerItself)
{
    NodeClient ann = enter();
    EXPECT_TRUE(admHasUsedAes(AdmParty::node, "ANN", "SECRET"));
    const std::vector<std::byte> large = contents(700'000, 1), small = contents(10, 2);
    ASSERT_TRUE(ann.send(VB_BeginTxn) && store(ann, "/large", large) && store(ann, "/none", {}));
    ASSERT_TRUE(store(ann, "/small", small));
    EXPECT_EQ(ann.endTxn(), nodeOk);
    NodeClient direct(server.connect(), {.name = "ANN"}, "secret");
    for (NodeClient* const client : {&ann, &direct}) {
        EXPECT_EQ(fetch(*client, objectIdOf(*client, "/large")), large);
        EXPECT_EQ(fetch(*client, objectIdOf(*client, "/small")), small);
    }
    EXPECT_TRUE(ann.send(VerbBuilder(VB_CSQryPending).set(vb::CSQryPending::node, "ANN")));
    EXPECT_EQ(ann.receive().code(), VB_CSQryPendResp);
    ASSERT_TRUE(ann.send(VB_BeginTxn) && store(ann, "/undone", small));
    // With 2 the client gives up its own transaction, and the result says so.
    EXPECT_EQ(ann.endTxn(2), nodeByClient);
    EXPECT_EQ(ann.endTxn(), -1); // no transaction is open
    EXPECT_TRUE(agent.says(AGENT_CLIENT_CUT_OFF));

    NodeClient other = enter();
    EXPECT_TRUE(other.isServed() && other.send(VB_SignOffEnhanced));
    EXPECT_EQ(other.receive().code(), VB_SignOffEnhanced);
}

TEST_F(AgentRelay, LeaveNothingBehind)
{
    NodeClient gone = enter();
    ASSERT_TRUE(gone.send(VB_BeginTxn) && store(gone, "/half", contents(100'000, 3)));
    // Without this wait the client could leave before the agent has a session for it at the
    // server, and the test would prove nothing.
    EXPECT_TRUE(untilTrue([] { return sessionOf("ANN") != nullptr; }));
    gone.leave();
    // An oldest transaction equal to Tsn{} means that none is open, so the one of the half-sent
    // object has ended, too.
    EXPECT_TRUE(untilTrue([] { return !sessionOf("ANN") && tmGetOldestTsn() == Tsn{}; }));

    NodeClient cancelled = enter();
    ASSERT_TRUE(cancelled.send(VB_BeginTxn) && store(cancelled, "/half", contents(100'000, 3)));
    EXPECT_TRUE(untilTrue([] { return sessionOf("ANN") != nullptr; }));
    // The cancellation comes from the agent's console, yet it has to be noted with the node at the
    // server, so that the next sign-on is told of it.
    agent.type("cancel session all");
    EXPECT_FALSE(cancelled.receive());
    EXPECT_TRUE(untilTrue([] { return !sessionOf("ANN") && tmGetOldestTsn() == Tsn{}; }));
    EXPECT_TRUE(untilTrue([] { return nodeDirectory.find("ANN")->cancelledOwner.has_value(); }));
    TestClient told(agent.connect());
    EXPECT_EQ(told.signOn({.name = "ANN"}), signOnAfterCancel);
    EXPECT_EQ(told.prove("secret"), AuthVerdict::accepted);
    NodeClient ann = enter();
    EXPECT_EQ(objectIdOf(ann, "/half"), 0u);
}

TEST_F(AgentRelay, LearnThatTheServerIsAway)
{
    NodeClient ann = enter();
    EXPECT_TRUE(ann.isServed());
    server.halt();
    // The open session is not taken up again; after the restart a new sign-on is needed.
    EXPECT_FALSE(ann.isServed());
    EXPECT_TRUE(agent.says(AGENT_CLIENT_CUT_OFF));
    server.start();
    EXPECT_TRUE(enter().isServed());
}

TEST_F(AgentRelay, CannotSpeakForTheAgent)
{
    // Sending such a verb may still succeed, so the test accepts a failure of either the sending
    // or the answer.
    for (const VerbCode code : {VB_SignOnByStgAgent, VB_LFAttrMgr, VB_LFStoreMgr}) {
        NodeClient ann = enter();
        EXPECT_FALSE(ann.send(code) && ann.receive());
    }
}

// ---- Data that does not pass the server ----------------------------------------------------------------------------

TEST_F(AgentRelay, MovesDataOfClientsWhereItReachesTheVolumes)
{
    constexpr std::uint64_t little = 100'000; // enough for verbs, but not for data
    useSharedPool();
    command("define stgpool newest files pooltype=activedata maxscratch=9"); // it gets its copies later
    command("update domain standard activedestination=newest");
    // The large object fills two volumes and goes on in a third: 7,000,000 bytes against 3,145,728
    // for each.
    const std::vector<std::byte> large = contents(7'000'000, 4), small = contents(3000, 5),
                                 middle = contents(300'000, 6);
    NodeClient ann = enter();
    for (int round = 0; round < 2; round++) {
        ASSERT_TRUE(ann.send(VB_BeginTxn) && store(ann, "/small", small) && store(ann, "/large", large));
        ASSERT_TRUE(store(ann, "/middle", middle));
        EXPECT_EQ(ann.endTxn(), nodeOk);
    }
    const Session atServer = sessionOf("ANN");
    ASSERT_TRUE(atServer);
    // bytesReceived counts what came over the session, bytesIn what was stored for the client. Two
    // rounds of 7,303,000 bytes make 14,606,000, of which less than 100,000 may have passed the
    // server.
    EXPECT_LT(atServer->bytesReceived, little);
    EXPECT_GT(atServer->backup.bytesIn, 14'000'000u);
    EXPECT_EQ(fetch(ann, objectIdOf(ann, "/large")), large);
    EXPECT_EQ(fetch(ann, objectIdOf(ann, "/small")), small);
    EXPECT_EQ(fetch(ann, objectIdOf(ann, "/middle")), middle);
    EXPECT_LT(atServer->bytesSent, little);
    EXPECT_GT(atServer->backup.bytesOut, 7'300'000u);

    NodeClient direct(server.connect(), {.name = "ANN"}, "secret");
    EXPECT_EQ(fetch(direct, objectIdOf(direct, "/large")), large);
    EXPECT_EQ(fetch(direct, objectIdOf(direct, "/middle")), middle);
    ASSERT_TRUE(direct.send(VB_BeginTxn) && store(direct, "/direct", middle));
    EXPECT_EQ(direct.endTxn(), nodeOk);
    EXPECT_EQ(fetch(ann, objectIdOf(ann, "/direct")), middle);
}

TEST_F(AgentRelay, MovesDataToTheNextPoolsThatItReaches)
{
    constexpr std::uint64_t little = 100'000;
    useSharedPool();
    // Objects above 1 MiB pass over this pool, so /small stays in it and /large goes on to
    // FILEPOOL; the agent reaches both, as they share a device class.
    command("define stgpool tiny files maxscratch=9 maxsize=1m nextstgpool=filepool");
    command("update copygroup standard standard standard destination=tiny");
    command("activate policyset standard standard");
    const std::vector<std::byte> large = contents(4'000'000, 1), small = contents(3000, 2);
    NodeClient ann = enter();
    for (const auto& [name, data] : {std::pair("/small", small), {"/large", large}}) {
        ASSERT_TRUE(ann.send(VB_BeginTxn) && store(ann, name, data));
        EXPECT_EQ(ann.endTxn(), nodeOk) << name;
        EXPECT_EQ(fetch(ann, objectIdOf(ann, name)), data);
    }
    EXPECT_LT(sessionOf("ANN")->bytesReceived, little);
}

TEST_F(AgentRelay, GivesVolumesBackWhateverHappens)
{
    // With a single volume in the pool, one that a broken session kept would leave no place for
    // the next.
    useSharedPool(1);
    const std::vector<std::byte> data = contents(400'000, 7);
    {
        NodeClient gone = enter();
        ASSERT_TRUE(gone.send(VB_BeginTxn) && store(gone, "/gone", data) && store(gone, "/gone2", data));
        EXPECT_TRUE(untilTrue([] { return sessionOf("ANN") != nullptr; }));
    }
    EXPECT_TRUE(untilTrue([] { return !sessionOf("ANN"); }));
    NodeClient ann = enter();
    // Three times 400,000 bytes fit into the 3 MiB volume.
    for (const char* const name : {"/a", "/b", "/c"}) {
        ASSERT_TRUE(ann.send(VB_BeginTxn) && store(ann, name, data));
        EXPECT_EQ(ann.endTxn(), nodeOk) << name;
    }
    // 4,000,000 bytes do not fit into one volume and there may be no second, but the objects
    // stored before must survive the failure.
    ASSERT_TRUE(ann.send(VB_BeginTxn) && store(ann, "/large", contents(4'000'000, 8)));
    EXPECT_EQ(ann.endTxn(), nodeNoSpace);
    for (const char* const name : {"/a", "/b", "/c"}) EXPECT_EQ(fetch(ann, objectIdOf(ann, name)), data);
    EXPECT_EQ(objectIdOf(ann, "/gone"), 0u);
}

// The server sends a name before each file and a result after it, whoever sends the data.
TEST_F(AgentRelay, RestoresWholeFilespacesWithoutTheServersHelp)
{
    useSharedPool();
    const std::map<std::string, std::vector<std::byte>> files{
        {"/a", contents(300'000, 1)}, {"/b", contents(3000, 2)}, {"/c", contents(40'000, 3)}};
    for (const char* const way : {"any", "lan", "lanfree"}) {
        // The session of the round before must be gone, or sessionOf() could find it instead of
        // the new one.
        EXPECT_TRUE(untilTrue([] { return !sessionOf("ANN"); }));
        command(std::string("update node ann datareadpath=") + way);
        FunctionMap functions = newClient;
        functions.set(knowsDataPaths);
        NodeClient ann(agent.connect(), {.name = "ANN", .functions = functions}, "secret");
        ASSERT_TRUE(ann.send(VB_BeginTxn));
        for (const auto& [name, data] : files) ASSERT_TRUE(store(ann, name, data));
        ASSERT_EQ(ann.endTxn(), nodeOk);
        const Session atServer = sessionOf("ANN");
        const std::uint64_t before = atServer->bytesSent;
        std::map<std::string, std::vector<std::byte>> got;
        // With the limits at their highest all files come in one transaction, and the loop below
        // has to meet VB_EndTxn once.
        ASSERT_TRUE(ann.send(newRestore("ANN", 1)
                                 .set(vb::NoQueryRestore::confirmSize, UINT32_MAX)
                                 .set(vb::NoQueryRestore::txnByteLimit, UINT32_MAX)));
        Verb verb = ann.receive();
        // Skips verbs that carry no file. After a file's data its end must be read here, before
        // the next verb.
        for (; verb && verb.code() != VB_EndTxn; verb = ann.receive())
            if (verb.code() == VB_BackInsNormEnhanced) {
                const std::string name(verb[vb::BackInsNormEnhanced::ll]);
                got[name] = ann.receiveObject();
                EXPECT_EQ(ann.receive()[vb::EndObjData::result], 0);
            }
        EXPECT_EQ(got.size(), files.size()) << way;
        for (const auto& [name, data] : files) EXPECT_TRUE(got[name] == data) << way << name << got[name].size();
        // The files have 343,000 bytes together; more than 300,000 come from the server on the way
        // "lan" and on no other.
        EXPECT_EQ(atServer->bytesSent - before > 300'000, std::string_view(way) == "lan") << way;
        ASSERT_TRUE(ann.send(VerbBuilder(VB_EndTxnResp).set(vb::EndTxnResp::vote, 1)));
        EXPECT_EQ(ann.receive()[vb::EndNoQueryRestore::result], nodeOk);
    }
}

// The agent passes the server's questions about mounts on to the client.
TEST_F(AgentRelay, AsksClientsWhetherTheyWait)
{
    constexpr std::uint8_t stop = 2, waitAlways = 4, none = 0;
    useSharedPool();
    // The agent must not read the volume itself, since the question comes from the server.
    pvrSetAgentPaths(nullptr);
    command("update devclass files mountlimit=1");
    options.fileTapePrompt = true;
    const std::vector<std::byte> data = contents(1000, 1);
    NodeClient ann = enter();
    ASSERT_TRUE(ann.send(VB_BeginTxn) && store(ann, "/a", data));
    ASSERT_EQ(ann.endTxn(), nodeOk);
    const std::uint64_t id = objectIdOf(ann, "/a");
    for (const std::uint8_t answer : {stop, waitAlways, none}) {
        PvrMountPoint only;
        // Takes the one mount point that the class allows, so that the retrieval has to wait and
        // the server asks.
        ASSERT_EQ(only.acquire(pvrFindDevClass("FILES"), PvrRank::store, true), pvrOk);
        ASSERT_TRUE(ann.send(VB_BeginTxn) && ann.send(retrieval(id).set(vb::ObjRtrv::mountWait, 1)));
        EXPECT_EQ(ann.receive().code(), VB_BeginObjData);
        ASSERT_EQ(ann.receive().code(), VB_MediaMount);
        if (answer != none) ann.send(VerbBuilder(VB_MediaMountResp).set(vb::MediaMountResp::answer, answer));
        // Comes after the answer, because a free mount point would end the wait before the client
        // could refuse.
        only.release();
        // After a refusal no data follow, just the end of the object with its result; without an
        // answer the data come once the mount point is free.
        if (answer != stop) {
            EXPECT_EQ(ann.receiveObject(), data);
        }
        EXPECT_EQ(ann.receive()[vb::EndObjData::result], answer == stop ? nodeDataUnavailable : nodeOk);
        EXPECT_EQ(ann.receive().code(), VB_EndTxn);
    }
    options.fileTapePrompt = false;
}

// What the agent has begun is ended by the server, which has to wait there, without a question amid the data.
TEST_F(AgentRelay, AsksNobodyAmidAnObject)
{
    useSharedPool();
    pvrSetAgentPaths(nullptr);
    command("update devclass files mountlimit=1");
    const std::vector<std::byte> data = contents(7'000'000, 3);
    NodeClient ann = enter();
    ASSERT_TRUE(ann.send(VB_BeginTxn) && store(ann, "/a", data));
    ASSERT_EQ(ann.endTxn(), nodeOk);
    const TestFolder folder; // at the agent, which lacks the last volume
    // Static, because the function given to pvrSetAgentPaths() below captures nothing.
    static std::string seen;
    seen = folder.path();
    // Sorted by name, so the last element is the volume that the agent is going to lack.
    std::set<std::filesystem::path> volumes;
    for (const auto& one : std::filesystem::directory_iterator(pvrFindDevClass("FILES")->directories.at(0)))
        if (one.path().extension() == ".BFS") volumes.insert(one.path());
    ASSERT_EQ(volumes.size(), 3u);
    volumes.erase(std::prev(volumes.end()));
    // Two full volumes hold at most 6,291,456 bytes, so at least 708,544 have to come from the
    // server.
    for (const auto& one : volumes) std::filesystem::copy(one, seen);
    pvrSetAgentPaths([](const std::string&, const DevClass& devClass, PvrAgentPath& path) {
        for (const std::string& one : devClass.directories) path.directories[one] = seen;
        return devClass.name == "FILES";
    });
    // Everything is set for a question, with prompting on and the one mount point taken, and yet
    // none may come: take() expects nothing but data between beginning and end.
    options.fileTapePrompt = true;
    PvrMountPoint only;
    ASSERT_EQ(only.acquire(pvrFindDevClass("FILES"), PvrRank::store, true), pvrOk);
    const std::uint64_t id = objectIdOf(ann, "/a");
    ASSERT_TRUE(ann.send(VB_BeginTxn) && ann.send(retrieval(id).set(vb::ObjRtrv::mountWait, 1)));
    // The main thread is blocked in take() below, so another one has to free the mount point, and
    // it waits until somebody really queues for it.
    std::thread user([&only] {
        EXPECT_TRUE(untilTrue([] { return !pvrListWaiters().empty(); }));
        only.release();
    });
    EXPECT_EQ(take(ann), data);
    user.join();
    options.fileTapePrompt = false;
}

// A shared folder that is not mounted looks like an empty one.
TEST_F(AgentRelay, WritesOnlyWhereTheServerReads)
{
    useSharedPool();
    const TestFolder folder;
    static std::string empty;
    empty = folder.path();
    // Maps the server's directories to an empty folder, so the agent counts as reaching the class
    // but finds no volume there.
    pvrSetAgentPaths([](const std::string&, const DevClass& devClass, PvrAgentPath& path) {
        for (const std::string& one : devClass.directories) path.directories[one] = empty;
        return devClass.name == "FILES";
    });
    const std::vector<std::byte> data = contents(300'000, 9);
    NodeClient ann = enter(), direct(server.connect(), {.name = "ANN"}, "secret");
    int rc = -1;
    // The first transaction may fail while the agent finds out; the second has to succeed by way
    // of the server.
    for (int tries = 0; rc != nodeOk && tries < 2; tries++) {
        ASSERT_TRUE(ann.send(VB_BeginTxn) && store(ann, "/file", data));
        rc = ann.endTxn();
    }
    EXPECT_EQ(rc, nodeOk);
    EXPECT_TRUE(server.says(AGENT_LACKS_VOLUMES));
    EXPECT_EQ(fetch(direct, objectIdOf(direct, "/file")), data);
    EXPECT_EQ(fetch(ann, objectIdOf(ann, "/file")), data);
    // The agent must not have made a volume where the server does not look.
    EXPECT_TRUE(std::filesystem::is_empty(empty));
}

namespace
{
// Replaces the pool of files by one of tapes, in a library with three tapes and two drives to
// which server and agent both have paths.
struct AgentTapes : AgentRelay { // the server's library, which the agent reaches, too
    // The ASSERT macros return from the function, which a constructor does not allow.
    void SetUp() override
    {
        for (const char* const slot : {"0", "1", "2"})
            library.add("slot" + std::string(slot), "VOL00" + std::string(slot) + "L5", "megabytes 10");
        // The server signs on at the agent, too, and needs its real port for that.
        command("update server agent1 lladdress=" + std::to_string(agent.port));
        command("define library robot libtype=scsi shared=yes");
        command("define devclass tapes devtype=lto library=robot mountwait=1");
        useSharedPool();
        {
            NodeClient first = enter();
            ASSERT_TRUE(first.send(VB_BeginTxn) && store(first, "/file", contents(40'000, 3)));
            ASSERT_EQ(first.endTxn(), nodeOk); // the agent has asked for classes, and gets paths to tapes only now
        }
        // Takes the place of the function from useSharedPool(), which named the class FILES alone.
        pvrSetAgentPaths([](const std::string& name, const DevClass&, PvrAgentPath&) { return name == "AGENT1"; });
        command("define path server1 robot srctype=server desttype=library device=" + library.changer());
        for (const int number : {0, 1}) {
            const std::string drive = "d" + std::to_string(number), to = drive + " srctype=server desttype=drive ";
            command("define drive robot " + drive);
            for (const char* const server : {"server1 ", "agent1 "})
                command("define path " + (server + to) + "library=robot device=" + library.drive(number));
        }
        command("label libvolume robot search=yes labelsource=barcode checkin=scratch");
        // Labelling may go on after the command has returned, and the tests need the tapes as
        // scratch.
        ASSERT_TRUE(server.says(MMS_AUTO_LABEL_COMPLETED));
        command("define stgpool tapepool tapes maxscratch=3");
        command("update copygroup standard standard standard destination=tapepool");
        command("activate policyset standard standard");
    }
    const TestLibrary library{{.slots = 3, .ports = 1, .drives = {"LTO5", "LTO5"}}};
};
} // namespace

TEST_F(AgentTapes, GoBackWhenTheAgentDoesNotFindThem)
{
    // With d0 at the device of d1 and the other way round, the agent looks for the tape in the
    // wrong drive.
    for (const int number : {0, 1}) // the agent's paths to the drives are exchanged
        command("update path agent1 d" + std::to_string(number) +
                " srctype=server desttype=drive library=robot device=" + library.drive(1 - number));
    NodeClient ann = enter();
    ASSERT_TRUE(ann.send(VB_BeginTxn) && store(ann, "/lost", contents(40'000, 2)));
    EXPECT_NE(ann.endTxn(), nodeOk);
    // No tape may stay with the agent or the pool after the failure.
    EXPECT_TRUE(untilTrue([] {
        std::vector<LibVolume> all;
        EXPECT_EQ(mmsListLibVolumes("ROBOT", all), mmsOk);
        return std::all_of(all.begin(), all.end(), [](auto& one) { return one.status == LibVolumeStatus::scratch; });
    }));
    EXPECT_TRUE(enter().isServed());
}

TEST_F(AgentTapes, AreReadByTwoSessionsThatBothGoOnToTheNext)
{
    // 12,000,000 bytes on tapes of 10 megabytes: /b begins on the first tape and ends on the
    // second.
    const std::vector<std::byte> one = contents(8'000'000, 1), onBoth = contents(4'000'000, 2);
    NodeClient first = enter(), second = enter();
    ASSERT_TRUE(first.send(VB_BeginTxn) && store(first, "/a", one) && store(first, "/b", onBoth));
    ASSERT_EQ(first.endTxn(), nodeOk);
    const std::uint64_t a = objectIdOf(first, "/a"), b = objectIdOf(first, "/b");
    for (NodeClient* const client : {&first, &second})
        ASSERT_TRUE(client->send(VB_BeginTxn) && client->send(retrieval(a, b)));
    EXPECT_TRUE(untilTrue([] { return pvrListMounts().size() == 2; }));
    EXPECT_EQ(take(first), one);
    (void)untilTrue([] { return !pvrListWaiters().empty(); }); // usually for the drive that `second` has
    // `second` is read first, since `first` may be waiting for a drive that `second` gives up when
    // its data are taken.
    for (const auto& [client, data] : {std::pair(&second, &one), {&second, &onBoth}, {&first, &onBoth}})
        EXPECT_EQ(take(*client), *data);
}

TEST_F(AgentTapes, TakeWhatTheAgentMoves)
{
    constexpr std::uint64_t little = 100'000;
    const std::vector<std::byte> large = contents(3'000'000, 1), small = contents(40'000, 2);
    NodeClient ann = enter(), direct(server.connect(), {.name = "ANN"}, "secret");
    // Four times 3,040,000 bytes make 12,160,000, while a tape takes 10 megabytes.
    for (const char* const name : {"/a", "/b", "/c", "/d"}) { // more than one tape holds
        ASSERT_TRUE(ann.send(VB_BeginTxn) && store(ann, name, large) && store(ann, std::string(name) + "2", small));
        EXPECT_EQ(ann.endTxn(), nodeOk) << name;
    }
    const Session atServer = sessionOf("ANN");
    ASSERT_TRUE(atServer);
    EXPECT_LT(atServer->bytesReceived, little);
    EXPECT_EQ(fetch(direct, objectIdOf(direct, "/a")), large);
    EXPECT_EQ(fetch(ann, objectIdOf(ann, "/d")), large);
    EXPECT_EQ(fetch(ann, objectIdOf(ann, "/a2")), small);
    // From here server and agent write in turn, and each has to read what the other wrote, so the
    // tapes must change hands.
    ASSERT_TRUE(direct.send(VB_BeginTxn) && store(direct, "/direct", large));
    EXPECT_EQ(direct.endTxn(), nodeOk);
    ASSERT_TRUE(ann.send(VB_BeginTxn) && store(ann, "/last", small));
    EXPECT_EQ(ann.endTxn(), nodeOk);
    EXPECT_EQ(fetch(ann, objectIdOf(ann, "/direct")), large);
    EXPECT_EQ(fetch(direct, objectIdOf(direct, "/last")), small);

    // A client that reads takes the tape from one that stores.
    ASSERT_TRUE(direct.send(VB_BeginTxn) && store(direct, "/open", large));
    const auto isStoring = [](const PvrMount& one) {
        return one.rank == PvrRank::store && !one.keeper && !one.volume.empty();
    };
    // The tape has to be in the drive before the restore starts, or there is nothing to take away.
    EXPECT_TRUE(untilTrue([&] {
        const std::vector<PvrMount> mounts = pvrListMounts();
        return std::any_of(mounts.begin(), mounts.end(), isStoring);
    }));
    EXPECT_EQ(fetch(ann, objectIdOf(ann, "/last")), small);
    EXPECT_NE(direct.endTxn(), nodeOk);
    // With KEEPMP=YES a volume stays in its drive between transactions.
    command("define devclass brief devtype=lto library=robot mountretention=0");
    command("define stgpool briefpool brief maxscratch=9");
    command("update copygroup standard standard standard destination=briefpool");
    command("activate policyset standard standard");
    // Goes through the messages and lets the last of the two kinds decide: a mount followed by a
    // dismount gives true, a further mount false again.
    const auto isDismounted = [this] { // the drive had another volume before
        unsigned last = 0;
        for (const ToldMessage& each : server.messages())
            if (each.number == MOUNT_COMPLETE_DRIVE.number || each.number == MMS_VOLUME_DISMOUNTED.number)
                last = each.number;
        return last == MMS_VOLUME_DISMOUNTED.number;
    };
    for (const auto& [keeps, mounts] : {std::pair("no", 3u), {"yes", 1u}}) {
        command(std::string("update node ann keepmp=") + keeps);
        NodeClient keeper = enter();
        server.forget();
        for (unsigned i = 0; i < 3; i++) {
            ASSERT_TRUE(keeper.send(VB_BeginTxn) && store(keeper, "/kept", small));
            EXPECT_EQ(keeper.endTxn(), nodeOk);
            // Without KEEPMP the next transaction could still find the tape in the drive, so wait
            // until it is out; with it the drive keeps the tape and waiting would be in vain.
            EXPECT_TRUE(mounts == 1 || untilTrue(isDismounted));
        }
        EXPECT_EQ(server.count(MOUNT_COMPLETE_DRIVE), mounts) << keeps;
        EXPECT_EQ(fetch(ann, objectIdOf(ann, "/kept")), small);
    }

    // Without scratch tapes in the library, COLLOCATE=NODE puts a second node on the first one's tape.
    command("update stgpool briefpool collocate=node");
    NodeClient bob(agent.connect(), {.name = "BOB"}, "secret");
    EXPECT_EQ(bob.change(newFs("/home")), nodeOk);
    for (const char* const name : {"/a", "/b"}) {
        ASSERT_TRUE(bob.send(VB_BeginTxn) && store(bob, name, large));
        EXPECT_EQ(bob.endTxn(), nodeOk) << name;
    }
    EXPECT_LT(sessionOf("BOB")->bytesReceived, little);
    // An agent that finds no volume at all leaves the rest to the server, which can use the next pools.
    command("define devclass other devtype=lto library=robot");
    command("define stgpool bare other maxscratch=9 nextstgpool=briefpool");
    command("update copygroup standard standard standard destination=bare");
    command("activate policyset standard standard");
    // The first transaction shows that the agent has no volume and fails; the one in the next
    // session succeeds by way of BRIEFPOOL.
    for (const int expected : {nodeUnavailable, nodeOk}) {
        NodeClient again(agent.connect(), {.name = "BOB"}, "secret");
        ASSERT_TRUE(again.send(VB_BeginTxn) && store(again, "/c", small));
        EXPECT_EQ(again.endTxn(), expected);
        EXPECT_TRUE(server.says(AGENT_LACKS_VOLUMES));
    }

    // A session that waits for another one of its restore gives the drive back.
    FunctionMap functions = newClient;
    functions.set(knowsProgress);
    const TestSignOn as{.name = "ANN", .functions = functions};
    NodeClient slow(server.connect(), as, "secret"), quick(agent.connect(), as, "secret");
    // Empty for `slow`, which begins the restore; `quick` sends the time that `slow` was given and
    // so joins the same restore.
    Date stamp{};
    // A limit of 1 byte ends the first transaction of `slow` early, while `quick` takes what it
    // can get without a break.
    for (const auto& [client, bytes] : {std::pair(&slow, 1u), {&quick, UINT32_MAX}}) {
        using namespace vb::NoQueryRestore;
        ASSERT_TRUE(client->send(
            newRestore("ANN", 1).set(restartTime, stamp).set(confirmSize, UINT32_MAX).set(txnByteLimit, bytes)));
        Verb verb = client->receive();
        for (; verb && verb.code() != VB_EndTxn && verb.code() != VB_EndNoQueryRestore; verb = client->receive())
            if (verb.code() == VB_RestoreObjectInfo) stamp = verb[vb::RestoreObjectInfo::restartTime];
        ASSERT_EQ(verb.code(), VB_EndTxn);
    }
    // Mounts of the file classes have no library and do not count.
    const auto isTapeInUse = [] {
        const std::vector<PvrMount> mounts = pvrListMounts();
        return std::any_of(mounts.begin(), mounts.end(),
                           [](const auto& one) { return !one.devClass->library.empty(); });
    };
    EXPECT_TRUE(isTapeInUse());
    const auto confirm = [] { return VerbBuilder(VB_EndTxnResp).set(vb::EndTxnResp::vote, 1); };
    // `quick` has nothing left to read but cannot finish before `slow` confirms, and must not hold
    // the drive meanwhile.
    ASSERT_TRUE(quick.send(confirm()));
    EXPECT_TRUE(untilTrue([&] { return !isTapeInUse(); }));
    ASSERT_TRUE(slow.send(confirm()));
    for (NodeClient* const client : {&slow, &quick})
        EXPECT_EQ(client->receive()[vb::EndNoQueryRestore::result], nodeOk);
}

// The agent has a manager of its own put the tape into the only drive, and the server gets it back from there.
TEST_F(AgentRelay, MountsTapesOfExternalLibrariesItself)
{
    // One tape and one drive: server and agent cannot both have it mounted.
    const TestLibrary library{{.slots = 1, .ports = 0, .drives = {"LTO5"}}};
    const std::string manager = library.manager();
    library.add("slot0", "VOL001L5");
    std::ofstream(library.folder / "scratch") << "VOL001L5\n";
    command("update server agent1 lladdress=" + std::to_string(agent.port));
    command("define library vault libtype=external");
    // Each program calls the manager itself, so each needs its own path.
    for (const std::string name : {"server1", "agent1"})
        command("define path " + name + " vault srctype=server desttype=library externalmanager=" + manager);
    command("define devclass tapes devtype=lto library=vault mountlimit=1 mountwait=1");
    command("define stgpool tapepool tapes maxscratch=1");
    command("update copygroup standard standard standard destination=tapepool");
    command("activate policyset standard standard");
    pvrSetAgentPaths([](const std::string& name, const DevClass&, PvrAgentPath&) { return name == "AGENT1"; });

    const std::vector<std::byte> data = contents(3'000'000, 1);
    NodeClient ann = enter();
    ASSERT_TRUE(ann.send(VB_BeginTxn) && store(ann, "/a", data));
    EXPECT_EQ(ann.endTxn(), nodeOk);
    const std::uint64_t id = objectIdOf(ann, "/a");
    EXPECT_EQ(fetch(ann, id), data);
    const Session atServer = sessionOf("ANN");
    ASSERT_TRUE(atServer);
    EXPECT_LT(atServer->bytesReceived + atServer->bytesSent, 200'000u);

    // A tape on its way out of the drive: requests for it are answered when it is out, and the request for all tapes,
    // which a server sends after its start, is refused until then.
    std::atomic<int> answers = 0;
    // Signs on at the agent, asks it to give a tape back and counts the answer once it is there;
    // libShareLost remains if no session could be opened.
    const auto ask = [&answers](const char* volume) {
        ServerSession atAgent;
        int rc = libShareLost;
        if (smServOpenSession({.server = "AGENT1", .mode = OpenMode::librarySharing}, atAgent) == servOk)
            rc = smGetIdleVol(*atAgent, volume);
        answers++;
        return rc;
    };
    // Holding this lock keeps the manager from finishing the dismount. O_CLOEXEC matters: a
    // descriptor inherited by a program started meanwhile would keep the lock after close().
    const int robot = open((library.folder / "manager.lock").c_str(), O_RDWR | O_CLOEXEC);
    EXPECT_EQ(flock(robot, LOCK_EX), 0);
    std::thread first(ask, "VOL001L5"), second(ask, "VOL001L5");
    // Gives both requests time to reach the agent, where they must still wait.
    std::this_thread::sleep_for(std::chrono::seconds(1));
    EXPECT_EQ(answers, 0);
    // Asked after the check of `answers`, because this call counts, too.
    EXPECT_EQ(ask(""), libShareRefused);
    close(robot);
    first.join();
    second.join();
    EXPECT_EQ(ask(""), libShareOk);
    NodeClient direct(server.connect(), {.name = "ANN"}, "secret");
    // The server mounts the tape over its own path and reads what the agent wrote.
    EXPECT_EQ(fetch(direct, id), data);
}
