// Clients that vanish, break the protocol or are cancelled, at any point of their work.
#include "db/tm.h"
#include "kernel/options.h"
#include "node/nodefixture.h"
#include "process/media.h"
#include "session/smmounts.h"

// Brings a client to a chosen place in its work, ends it there in a chosen way, and checks that
// the server keeps no session, transaction, mount point or partial object. The constructor sets up
// a pool with one mount point and stores /kept, which must survive everything. The place methods
// return only when the server has reached the state they are named after, so that the end doesn't
// come too early. Those that need a second client open it as other, and whoever calls them has to
// close it again. They look up sessions by client.sess.id, so this has to be set first.
class Interruptions : public NodeRequests
{
public:
    // There is only one mount point, so a session that keeps it is noticed at once.
    Interruptions()
    {
        command("define devclass files devtype=file mountlimit=1 directory=" + server.folder.path());
        command("define stgpool filepool files maxscratch=2");
        command("update copygroup standard standard standard destination=filepool");
        command("activate policyset standard standard");
        command("grant proxynode target=ann agent=bob");
        // With two mount points allowed, a second session of ANN waits for the only one there is
        // and isn't turned away by the limit of its node.
        command("update node ann maxnummp=2");
        NodeClient ann = enter({.name = "ANN"});
        EXPECT_EQ(ann.change(newFs("/home")), nodeOk);
        // The contents change from byte to byte (0, 2, 4, 7, 9 and so on), so a missing or
        // misplaced piece shows when the object is read back.
        for (std::size_t i = 0; i < kept.size(); i++) kept[i] = static_cast<std::byte>(i * 7 / 3);
        EXPECT_EQ(store(ann, "/kept"), nodeOk);
        ann.send(VB_SignOff);
    }

    int store(TestClient& client, const char* name)
    {
        EXPECT_TRUE(client.send(VB_BeginTxn) && client.send(newBackup(name, kept.size())) && client.sendObject(kept));
        return client.endTxn();
    }
    // Maps the names of the active files in filespace 1 to their object ids, which are needed to
    // retrieve them.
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
    static VerbBuilder retrieval(std::uint64_t id, std::size_t times = 1)
    {
        // Ids go over the wire with the high byte first. Repeating one id makes a long answer out
        // of a single stored file.
        const std::vector<std::uint64_t> ids(times, bytes::big(id));
        return VerbBuilder(VB_ObjRtrv)
            .set(vb::ObjRtrv::repository, 11)
            .set(vb::ObjRtrv::objIds, std::as_bytes(std::span(ids)));
    }

    // Takes the last match, so with two sessions of one node it finds the one opened later. Call
    // it before opening another session if the earlier one is meant.
    static Session newest(const std::string& node)
    {
        Session found;
        for (const Session& sess : smSessions())
            if (sess->id == node) found = sess;
        return found;
    }
    static void awaitState(const Session& sess, SessState state)
    {
        EXPECT_TRUE(untilTrue([&] { return sess->state == state; }));
    }

    // ---- Where a client can be

    void doNothing(TestClient&) {}
    void beginTxn(TestClient& client) { client.send(VB_BeginTxn); }
    void storeOne(TestClient& client) { sendPart(client, kept.size()); }
    void storeHalf(TestClient& client) { sendPart(client, kept.size() / 2); }
    void sendPart(TestClient& client, std::size_t bytes)
    {
        const Session sess = newest(client.sess.id);
        client.send(VB_BeginTxn);
        client.send(newBackup("/part", kept.size()));
        client.sendObject(std::span(kept).first(bytes));
        // The announced size is that of the whole object, however little is sent. First the bytes
        // must have arrived, then the session must wait for more; the second check alone could be
        // met before the data came.
        EXPECT_TRUE(untilTrue([&] { return sess->objectBytes >= bytes; }));
        awaitState(sess, SessState::recvWait);
    }
    void sendHalfVerb(TestClient& client)
    {
        // Announces 60 bytes but stops after three, within the header itself, so the server is
        // left waiting for the rest of the verb.
        static constexpr std::byte half[] = {std::byte{0}, std::byte{60}, std::byte{0xB0}};
        client.send(VB_BeginTxn);
        client.sendBytes(half);
    }
    void workForAnother(TestClient& client)
    {
        client.send(VerbBuilder(VB_PNBegin).set(vb::PNBegin::node, "ANN"));
        // The answer must be read here, because the filespace is meant to be entered for ANN and
        // not for BOB.
        EXPECT_EQ(client.receive()[vb::PNOpResp::rc], 0);
        client.send(VB_BeginTxn);
        client.send(newFs("/part"));
    }
    void readNothing(TestClient& client)
    {
        const Session sess = newest(client.sess.id);
        client.send(VB_BeginTxn);
        // 500 times 300,000 bytes are 150 million, more than the connection can hold while nobody
        // reads, so the server gets stuck in sending.
        client.send(retrieval(keptId, 500));
        awaitState(sess, SessState::sendWait);
    }
    void restore(TestClient& client)
    {
        client.send(newRestore("ANN", 1).set(vb::NoQueryRestore::confirmSize, UINT32_MAX));
        // Also stops when no valid verb comes, so a lost connection can't keep the loop going.
        for (Verb verb = client.receive(); verb && verb.code() != VB_EndTxn;) verb = client.receive();
    }
    void openOther()
    {
        other = std::make_unique<NodeClient>(server.connect(), TestSignOn{.name = "ANN"}, "secret");
        other->sess.id = "ANN";
    }
    void awaitLock(TestClient& client)
    {
        const auto change = [] {
            return VerbBuilder(VB_FSUpd).set(vb::FSUpd::fsId, 1).set(vb::FSUpd::updateFlags, 16);
        };
        // Looked up before the other client signs on, since newest() would find that one
        // afterwards.
        const Session sess = newest("ANN");
        openOther();
        other->send(VB_BeginTxn);
        other->send(change());
        const Session holder = newest("ANN");
        // The other client must own the lock before this one asks for it. It does once its update
        // was the last verb and the server waits for its next one; its transaction stays open and
        // keeps the lock.
        EXPECT_TRUE(untilTrue([&] { return holder->lastVerb == VB_FSUpd; }));
        awaitState(holder, SessState::recvWait);
        client.send(VB_BeginTxn);
        client.send(change());
        awaitState(sess, SessState::run);
    }
    void awaitMountPoint(TestClient& client)
    {
        const Session sess = newest("ANN");
        openOther();
        // A whole object in an open transaction keeps the only mount point taken, so the next
        // object has to wait for it.
        sendPart(*other, kept.size());
        client.send(VB_BeginTxn);
        client.send(newBackup("/part", kept.size()));
        client.sendObject(kept);
        EXPECT_TRUE(untilTrue([&] { return mediaIsAwaited({.session = sess->sessNum}); }));
    }

    // Needs all clients of the test to be closed, or the list of sessions never gets empty. The
    // new backup shows that the mount point and the locks are free again.
    void expectNothingLeft()
    {
        EXPECT_TRUE(untilTrue([] { return smSessions().empty(); }));
        EXPECT_TRUE(untilTrue([] { return tmGetOldestTsn() == Tsn{}; }));
        NodeClient ann = enter({.name = "ANN"});
        EXPECT_EQ(store(ann, "/next"), nodeOk);
        const auto active = activeOnes(ann);
        // These are /kept and /next. Each round replaces /next, so the number stays at 2, and a
        // /part that got through would make it 3.
        EXPECT_EQ(active.size(), 2u) << "what was not complete is not there";
        ann.send(VB_BeginTxn);
        ann.send(retrieval(active.count("/kept") ? active.at("/kept") : 0));
        EXPECT_EQ(ann.receive().code(), VB_BeginObjData);
        EXPECT_TRUE(ann.receiveObject() == kept);
        EXPECT_EQ(ann.receive()[vb::EndObjData::result], 0);
        EXPECT_EQ(ann.receive().code(), VB_EndTxn);
        ann.send(VB_SignOff);
    }

    std::vector<std::byte> kept = std::vector<std::byte>(300'000);
    // Has to be set before a place that retrieves the file; each test looks it up for itself.
    std::uint64_t keptId = 0;
    std::unique_ptr<NodeClient> other;
};

TEST_F(Interruptions, LeaveNothingBehind)
{
    using Place = void (Interruptions::*)(TestClient&);
    // Nonsense is sent only where isRead holds. Elsewhere the bytes would complete a half verb or
    // lie unread, and the session would not notice them.
    static constexpr struct {
        const char* name;
        Place reach;
        bool waitsForOther = false; // the session notices a lost client only after its wait
        bool isRead = true;         // the server reads the next bytes as a verb
        const char* node = "ANN";
    } places[] = {
        {"between transactions", &Interruptions::doNothing},
        {"in a transaction", &Interruptions::beginTxn},
        {"behind an object", &Interruptions::storeOne},
        {"in an object", &Interruptions::storeHalf},
        {"in a verb", &Interruptions::sendHalfVerb, false, false},
        {"working for another node", &Interruptions::workForAnother, false, true, "BOB"},
        {"not reading", &Interruptions::readNothing, false, false},
        {"in a restore", &Interruptions::restore},
        {"waiting for a lock", &Interruptions::awaitLock, true, false},
        {"waiting for a mount point", &Interruptions::awaitMountPoint, true, false},
    };
    static constexpr std::string_view vanish = "vanish", cancel = "cancel";
    using namespace std::string_view_literals;
    // The literals need their suffix, because a view made from a plain string would end at the
    // first zero byte. A short header is two bytes of length, one for the verb and the mark 0xA5.
    static constexpr std::string_view ends[] = {
        vanish,
        cancel,
        "\0\3\x18\xA5"sv,                          // shorter than its header
        "\xFF\xFF\7\xA5"sv,                        // longer than any verb
        "\0\4\x18\0"sv,                            // without the mark
        "\0\0\x8\xA5\0\2\x25\0\0\0\0\4"sv,         // a long verb with a short length
        "\0\0\x8\xA5\0\2\x25\0\xFF\xFF\xFF\xFF"sv, // a long verb with a huge length
        "\0\xC\xB3\xA5\0\0\0\0\xFF\xF0\xFF\xF0"sv, // a name outside the verb
        "\0\4\xFE\xA5"sv,                          // unknown verb
        "\0\4\x1D\xA5"sv,                          // Identify comes only once
        "\0\4\x1C\xA5"sv,                          // a verb that only servers send
        "\0\6\x13\xA5\2\0\0\6\x13\xA5\2\0"sv,      // more ends of transactions than begins
    };
    {
        NodeClient ann = enter({.name = "ANN"});
        keptId = activeOnes(ann).at("/kept");
    }
    // Ten places with two polite ends each, and ten kinds of nonsense at the six places that read
    // them, make 80 rounds.
    for (const auto& place : places) {
        // The reference matters: the trace gets the number of the nonsense from the address of the
        // element, which a copy wouldn't have.
        for (const std::string_view& end : ends) {
            const bool isPolite = end == vanish || end == cancel;
            if (!isPolite && !place.isRead) continue;
            SCOPED_TRACE(std::string(place.name) + ", " +
                         (isPolite ? std::string(end) : "nonsense " + std::to_string(&end - ends)));
            std::optional<NodeClient> client;
            client.emplace(server.connect(), TestSignOn{.name = place.node}, "secret");
            client->sess.id = place.node;
            // Noted before the place is reached, because some places open a second session of the
            // same node.
            const std::uint32_t number = newest(place.node)->sessNum;
            (this->*place.reach)(*client);
            if (end == vanish)
                client.reset();
            else if (end == cancel)
                command("cancel session " + std::to_string(number));
            else
                client->sendBytes(std::as_bytes(std::span(end)));
            // The session is stuck behind the other client and sees that its own is gone only when
            // the wait is over, so the other has to leave first.
            if (end == vanish && place.waitsForOther) other.reset();
            EXPECT_TRUE(untilTrue([number] { return !smFindSession(number); }));
            // After a cancel or nonsense the client is still connected up to here, so it was the
            // server that ended the session.
            client.reset();
            other.reset();
            if (end == cancel) {
                TestClient next(server.connect());
                // The first sign-on after a cancel gets an answer of its own. It is used up here,
                // so that the next client signs on as usual.
                EXPECT_EQ(next.signOn({.name = place.node}), signOnAfterCancel);
                EXPECT_EQ(next.prove("secret"), AuthVerdict::accepted);
            }
            expectNothingLeft();
            // Later rounds would start from what this one left behind, and their failures would
            // tell nothing new.
            if (HasFailure()) return;
        }
    }
}

TEST_F(Interruptions, SessionsShowWhereTheyAre)
{
    const auto shows = [](std::initializer_list<const char*> words) {
        std::string shown;
        (void)smExecuteCommand({serverConsole, "query session format=detailed", 300,
                                [&shown](std::string_view text) { shown.append(text) += '\n'; }});
        for (const char* const word : words) EXPECT_NE(shown.find(word), std::string::npos) << word << " in " << shown;
    };
    NodeClient client(server.connect(), {.name = "ANN"}, "secret");
    client.sess.id = "ANN";
    shows({"IdleW"});
    storeHalf(client);
    // Half of the object is 150,000 bytes, or 146.5 K. The session shows about 300 bytes more, so
    // it counts more than the contents.
    shows({"RecvW", "146.8 K", "Current output volume:", "FILEPOOL,"});
    // Gives the mount point back, which the other client in the next step has to get.
    client.leave();
    NodeClient waiter(server.connect(), {.name = "ANN"}, "secret");
    waiter.sess.id = "ANN";
    awaitMountPoint(waiter);
    shows({"MediaW", "Waiting for a mount point:", "FILEPOOL,FILES,("});
    // The waiter can't be answered yet. Its end is sent ahead, then the other client commits and
    // frees the mount point, and only then is there something to receive.
    waiter.send(VB_EndTxn);
    EXPECT_EQ(other->endTxn(), nodeOk);
    const Verb answer = waiter.receive();
    EXPECT_EQ(answer[vb::EndTxn::vote], 1);
}

TEST_F(Interruptions, ANodeHasOnlySoManyMountPoints)
{
    // Now the limit of the node is reached along with that of the device class, and a second
    // session is refused at once where it would otherwise wait.
    command("update node ann maxnummp=1");
    NodeClient first(server.connect(), {.name = "ANN"}, "secret"), second(server.connect(), {.name = "ANN"}, "secret");
    first.sess.id = second.sess.id = "ANN";
    first.send(VB_BeginTxn);
    first.send(newBackup("/a", kept.size()));
    first.sendObject(kept);
    // Sending doesn't mean that the volume is open yet. The second client may try only when the
    // server counts the mount point for a session of ANN.
    EXPECT_TRUE(untilTrue([] {
        const std::vector<Session> sessions = smSessions();
        return std::any_of(sessions.begin(), sessions.end(),
                           [](const Session& sess) { return smGetSessMountCount("ANN", sess->sessNum) == 1; });
    }));
    EXPECT_EQ(store(second, "/b"), nodeNoMountPoint);
    EXPECT_EQ(first.endTxn(), nodeOk);
    EXPECT_EQ(store(second, "/b"), nodeOk);
    // The second attempt of the same session comes after the commit and succeeds, so the limit is
    // reported just once.
    EXPECT_EQ(server.count(SESS_MP_LIMIT), 1u);
}

TEST_F(Interruptions, WhoDoesNotWaitForAMountPointIsToldThatThereIsNone)
{
    NodeClient first(server.connect(), {.name = "ANN"}, "secret");
    first.sess.id = "ANN";
    keptId = activeOnes(first).at("/kept");
    // Leaves its transaction open and thereby holds the mount point until the end of the test.
    storeOne(first);
    NodeClient second(server.connect(), {.name = "ANN"}, "secret");
    VerbBuilder insert = newBackup("/b", kept.size());
    // With 2 the client refuses to wait. The backup learns of it at the end of its transaction,
    // the retrieval in the end of the object, where no data comes in between.
    EXPECT_TRUE(second.send(VB_BeginTxn) && second.send(insert.set(vb::BackInsNormEnhanced::mountWait, 2)));
    EXPECT_TRUE(second.sendObject(kept));
    EXPECT_EQ(second.endTxn(), nodeUnavailable);
    EXPECT_TRUE(second.send(VB_BeginTxn) && second.send(retrieval(keptId).set(vb::ObjRtrv::mountWait, 2)));
    EXPECT_EQ(second.receive().code(), VB_BeginObjData);
    EXPECT_EQ(second.receive()[vb::EndObjData::result], nodeDataUnavailable);
}

// Before a restore waits for a volume, the user decides.
TEST_F(Interruptions, RestoresAskBeforeTheyWait)
{
    enum : std::uint8_t { stop = 2, leaveOut = 3, waitAlways = 4 };
    options.fileTapePrompt = true;
    NodeClient first(server.connect(), {.name = "ANN"}, "secret");
    first.sess.id = "ANN";
    keptId = activeOnes(first).at("/kept");
    storeOne(first);
    NodeClient second(server.connect(), {.name = "ANN"}, "secret");
    second.sess.id = "ANN";
    // The two answers that decline come first, and the session must go on working after each of
    // them. Only the last one brings the object.
    for (const std::uint8_t answer : {stop, leaveOut, waitAlways}) {
        EXPECT_TRUE(second.send(VB_BeginTxn) && second.send(retrieval(keptId).set(vb::ObjRtrv::mountWait, 1)));
        EXPECT_EQ(second.receive().code(), VB_BeginObjData);
        // The question comes after the start of the object and before its data, and the server
        // goes on only when it has the answer.
        const Verb question = second.receive();
        ASSERT_EQ(question.code(), VB_MediaMount);
        EXPECT_EQ(question[vb::MediaMount::devClass], "FILES");
        EXPECT_EQ(question[vb::MediaMount::ll], "/kept");
        EXPECT_TRUE(question[vb::MediaMount::volume].ends_with(".BFS"));
        second.send(VerbBuilder(VB_MediaMountResp).set(vb::MediaMountResp::answer, answer));
        // After the other answers the end of the object follows directly, so there is nothing to
        // receive before it.
        if (answer == waitAlways) {
            EXPECT_TRUE(second.receiveObject() == kept);
        }
        EXPECT_EQ(second.receive()[vb::EndObjData::result], answer == waitAlways ? nodeOk : nodeDataUnavailable);
        EXPECT_EQ(second.receive().code(), VB_EndTxn);
    }
    // The option belongs to the whole program and would otherwise make restores in later tests
    // ask, too.
    options.fileTapePrompt = false;
}
