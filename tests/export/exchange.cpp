// The export protocol, by which a program reads nodes and their files, and stores them.
#include "inventory/imaccess.h"
#include "inventory/imgroups.h"
#include "kernel/options.h"
#include "node/nodefixture.h"
#include "policy/policy.h"
#include "support/adminclient.h"
#include "support/objects.h"
#include "support/server.h"

namespace
{
// What a Program has read of one node. The verbs in it already name the new node, so a test can
// move them straight into send() or endOf(). If a file name comes twice, files keeps the first id,
// since emplace() does not overwrite.
struct Exported {
    std::string node;
    std::vector<VerbBuilder> filespaces, rules; // in the form in which they are sent back
    // Filled by filespaceOf() and looked up by readObjects() when the server asks whether a
    // filespace is complete. An empty set answers no for each of them.
    std::set<std::string> names;
    std::map<std::string, std::uint64_t> files; // the ids by name
};

// A session of kind exportImport as JOE, whom the tests make a system administrator first. To
// read, call prepare(), then readDefinitions() or readObjects(). To store, call bring() for each
// file and then endOf() with a VB_EndTxn. If the session ends without that verb, the files of the
// open transaction are not kept.
class Program : public AdminClient
{
public:
    explicit Program(TestServer& server)
        : AdminClient(server.connect(), asAdmin("JOE", SessionKind::exportImport), "joes")
    {
    }
    // An empty name announces an import instead of an export. Returns the result in the answer,
    // with 0 for success, or -1 if no answer came.
    int prepare(std::string_view node, bool isRestarted = false)
    {
        namespace V = vb::XIPrepParmsEnh;
        VerbBuilder verb(VB_XIPrepParmsEnh);
        verb.set(V::exportType, 1).set(V::listType, 3).set(V::restarted, isRestarted).set(V::mergeFilespaces, 1);
        verb.set(V::command, node.empty() ? "IMPORT NODE" : "EXPORT NODE");
        verb.set(V::pattern, std::as_bytes(std::span(node)));
        EXPECT_TRUE(send(std::move(verb)));
        const Verb answer = receive();
        return answer ? answer[vb::XIPrepParmsResp::result] : -1;
    }
    void readDefinitions(Exported& exported, const std::string& newNode)
    {
        VerbBuilder wanted(VB_XIQryDefn);
        EXPECT_TRUE(send(std::move(wanted.set(vb::XIQryDefn::fileData, 1))));
        // The codes are compared first because queryType belongs to the layout of XIQryDefnResp
        // and has no meaning in the other two verbs. Type 11 closes the list.
        for (Verb verb = receive(); verb; verb = receive())
            if (verb.code() == VB_FSQryRespEnhanced)
                exported.filespaces.push_back(filespaceOf(verb, newNode, exported));
            else if (verb.code() == VB_XIAuth)
                exported.rules.push_back(ruleOf(verb, newNode));
            else if (verb[vb::XIQryDefnResp::queryType] == 11)
                return;
            else
                exported.node += answer().text;
        ADD_FAILURE() << "the session has ended";
    }
    // The first column of the answers to each query, in the order of the queries.
    std::vector<std::pair<int, std::string>> define(std::uint32_t type, std::uint32_t list, std::string_view names)
    {
        namespace V = vb::XIPrepParmsEnh;
        VerbBuilder verb(VB_XIPrepParmsEnh);
        verb.set(V::exportType, type).set(V::listType, list).set(V::pattern, std::as_bytes(std::span(names)));
        // The chain keeps the order: the answer to the preparation must be taken off the session
        // before the query goes out, or the loop below would read it as the first definition.
        EXPECT_TRUE(send(std::move(verb)) && receive() && send(VB_XIQryDefn));
        std::vector<std::pair<int, std::string>> found;
        for (Verb next = receive(); next && next[vb::XIQryDefnResp::queryType] != 11; next = receive()) {
            const int query = static_cast<int>(next[vb::XIQryDefnResp::queryType]);
            for (const std::vector<std::string>& row : answer().rows) found.emplace_back(query, row.at(0));
        }
        return found;
    }
    // Lets the server lead: it sends files, asks about filespaces and ends transactions, and the
    // last two get their answers from tellComplete() and agree() within the loop. It ends with
    // XIQryObjectResp or when the session is lost.
    void readObjects(Exported& exported)
    {
        namespace V = vb::XIQryObject;
        VerbBuilder wanted(VB_XIQryObject);
        // At most two objects go into a transaction, so the three files of the first test do not
        // fit into one and agree() has to vote more than once.
        wanted.set(V::fileData, 1).set(V::txnObjectLimit, 2).set(V::txnByteLimit, 1'000'000);
        EXPECT_TRUE(send(std::move(wanted)));
        for (Verb verb = receive(); verb && verb.code() != VB_XIQryObjectResp; verb = receive())
            if (verb.code() == VB_XIBackup)
                exported.files.emplace(verb[vb::XIBackup::ll], verb[vb::XIBackup::objId]);
            else if (verb.code() == VB_XIRestartFsReq)
                tellComplete(exported.names.contains(std::string(verb[vb::XIRestartFsReq::filespace])));
            else if (verb.code() == VB_EndTxnEnhanced)
                agree();
    }
    // Sends the header and waits for the verdict before any data. Gives -1 if the session has
    // ended or another verb came. Without data only the header is sent, which is enough for the
    // tests that look at dates and groups.
    int bring(VerbBuilder file, std::span<const std::byte> data = {}) // returns the reason in the answer
    {
        EXPECT_TRUE(send(std::move(file)));
        const Verb answer = receive();
        if (!answer || answer.code() != VB_XIInsertResp) return -1;
        const int reason = answer[vb::XIInsertResp::reason];
        // The data follows only if the reason is 0. For a refused file, such as a duplicate,
        // nothing more is sent and the next verb can follow at once.
        EXPECT_TRUE(reason || data.empty() || sendObject(data, VB_Data));
        return reason;
    }
    // Serves each verb that the server answers with a VB_EndTxn, which includes an imported
    // filespace as well as the end of a transaction. Gives -1 for another answer or none.
    int endOf(VerbBuilder verb) // the reason; 0: success
    {
        EXPECT_TRUE(send(std::move(verb)));
        const Verb answer = receive();
        return answer && answer.code() == VB_EndTxn ? answer[vb::EndTxn::reason] : -1;
    }

private:
    void agree()
    {
        VerbBuilder verb(VB_EndTxnResp);
        EXPECT_TRUE(send(std::move(verb.set(vb::EndTxnResp::vote, 1))));
    }
    // The flag is sent as 1 or 0. After a 1 the server leaves out the files of that filespace,
    // after a 0 it sends them.
    void tellComplete(bool isComplete)
    {
        VerbBuilder verb(VB_XIRestartFsResp);
        EXPECT_TRUE(send(std::move(verb.set(vb::XIRestartFsResp::status, isComplete))));
    }
    // Translates the description that the server gave into the verb that creates the same
    // filespace for another node. On the way it notes the name in exported.names, on which a later
    // restart depends.
    static VerbBuilder filespaceOf(const Verb& told, const std::string& node, Exported& exported)
    {
        namespace F = vb::FSQryRespEnhanced;
        namespace V = vb::XIFSImportEnhanced;
        VerbBuilder verb(VB_XIFSImportEnhanced);
        exported.names.emplace(told[F::name]);
        verb.set(V::node, node).set(V::filespace, told[F::name]).set(V::fsType, told[F::fsType]);
        verb.set(V::dirDelimiter, told[F::dirDelimiter]).set(V::capacity, told[F::capacity]);
        return verb;
    }
    // The verb is the same in both directions, so the fields are copied one to one and just the
    // node is exchanged.
    static VerbBuilder ruleOf(const Verb& told, const std::string& node)
    {
        namespace V = vb::XIAuth;
        VerbBuilder verb(VB_XIAuth);
        verb.set(V::node, node).set(V::ruleType, told[V::ruleType]).set(V::authNode, told[V::authNode]);
        verb.set(V::filespace, told[V::filespace]).set(V::hl, told[V::hl]).set(V::ll, told[V::ll]);
        return verb;
    }
};
} // namespace

TEST(Exchange, AProgramTakesANodeAlong)
{
    TestServer server;
    server.addSystemAdmin("JOE", "joes");
    for (const char* const name : {"ANN", "BEN"}) server.add(NodeRegistration{.name = name, .password = "somesword"});
    const std::uint32_t ann = admGetNodeId("ANN").value_or(0), ben = admGetNodeId("BEN").value_or(0), fs = addHome(ann);
    // The ids are filled in as the rows are stored, so the comparison with exported.files below
    // checks the names and the ids together.
    std::map<std::string, std::uint64_t> files{{"/a", 0}, {"/b", 0}, {"/c", 0}};
    for (auto& [file, id] : files) {
        BackupObject row{ann, fs, ImState::active, ImObject::file, "/dir", file, 1};
        row.managementClass = pmDefaultClass;
        id = store(row, 0);
    }
    {
        TmTxn txn(HERE);
        AccessRule rule{.node = ann, .copy = ImCopy::backup, .fs = fs, .high = "/dir", .low = "/a"};
        rule.accessNode = "CARL";
        EXPECT_EQ(imAddAuthRule(txn, rule), imOk);
        EXPECT_EQ(txn.end(), tmOk);
    }

    Exported exported;
    Program program(server);
    // The refusal must leave the session usable, since the next preparation goes through the same
    // one.
    EXPECT_NE(program.prepare("NOBODY"), 0);
    ASSERT_EQ(program.prepare("ANN"), 0);
    program.readDefinitions(exported, "BEN");
    program.readObjects(exported);
    EXPECT_EQ(exported.names, std::set<std::string>{"/home"});
    EXPECT_EQ(exported.files, files);
    ASSERT_EQ(exported.rules.size(), 1u);
    // A restart with the filespace told as complete brings no files. With the empty set of a new
    // Exported it brings all three again.
    for (const bool isComplete : {true, false}) {
        Exported rest;
        if (isComplete) rest.names = exported.names;
        ASSERT_EQ(program.prepare("ANN", true), 0);
        program.readObjects(rest);
        EXPECT_EQ(rest.files.size(), isComplete ? 0 : files.size());
    }

    // Each filespace is a transaction with an answer of its own. The rules name a filespace, so
    // they come afterwards. They get no answer one by one, and the VB_EndTxn below commits them
    // together.
    for (VerbBuilder& one : exported.filespaces) EXPECT_EQ(program.endOf(std::move(one)), 0);
    for (VerbBuilder& one : exported.rules) EXPECT_TRUE(program.send(std::move(one)));
    EXPECT_EQ(program.endOf(VerbBuilder(VB_EndTxn)), 0);
    TbRc rc;
    const TmTxn txn(HERE);
    std::vector<std::string> readers;
    // Reads the rules of BEN, not of ANN: the reader CARL and the file /a must have survived the
    // change of the owner.
    for (const AccessRule& rule : accessRules.scan(txn, rc, ben)) readers.push_back(rule.accessNode + rule.low);
    EXPECT_EQ(readers, std::vector<std::string>{"CARL/a"});
}

TEST_F(NodeRequests, AProgramGetsTheDefinitionsThatItNames)
{
    enum Query { domain = 0, admin = 4, association = 7, node = 8, optionSet = 9 };
    using Names = std::vector<std::string>;
    for (const std::string name : {"zeta", "moon", "alba"}) command("copy domain standard " + name);
    for (const char* const text : {"grant authority joe classes=system", "define cloptset unused",
                                   "define schedule standard nightly", "define association standard nightly ann"})
        command(text);
    Program program(server);
    const auto namesOf = [](const auto& found, int query) {
        Names names;
        for (const auto& [type, name] : found)
            if (type == query) names.push_back(name);
        return names;
    };
    // ZETA fits both parts of the list and ALBA the second one. Each must come once, in the order
    // of the names and not of the patterns, whatever the case of the letters. MOON fits neither.
    EXPECT_EQ(namesOf(program.define(2, 0, "zeta,*a"), domain), (Names{"ALBA", "ZETA"}));
    // Here the list holds privilege classes instead of names, so JOE is found through his system
    // class, while ANNA must be absent.
    const Names holders = namesOf(program.define(0, 1, "SYSTEM, POLICY,"), admin);
    EXPECT_NE(std::find(holders.begin(), holders.end(), "JOE"), holders.end());
    EXPECT_EQ(std::find(holders.begin(), holders.end(), "ANNA"), holders.end());
    const auto all = program.define(3, 0, "*");
    EXPECT_EQ(namesOf(all, optionSet), Names{"UNUSED"});
    const auto isOf = [](int query) { return [query](const auto& one) { return one.first == query; }; };
    // An association names a node, so whoever stores the answers in the order in which they come
    // needs the nodes first.
    EXPECT_LT(std::find_if(all.begin(), all.end(), isOf(node)),
              std::find_if(all.begin(), all.end(), isOf(association)));
}

class ExchangedFiles : public NodeRequests
{
protected:
    using Data = std::vector<std::byte>;
    ExchangedFiles()
    {
        command("grant authority joe classes=system");
        addVolume("backuppool");
    }
    // Reads one file through an ordinary session of a node, in a transaction of its own. The list
    // of ids holds a single id of eight bytes, the highest byte first.
    static Data fetch(NodeClient& node, std::uint64_t id)
    {
        std::vector<std::byte> list(sizeof id);
        putBe64(list.data(), id);
        VerbBuilder request(VB_ObjRtrv);
        request.set(vb::ObjRtrv::repository, 11).set(vb::ObjRtrv::objIds, list);
        EXPECT_TRUE(node.send(VB_BeginTxn) && node.send(std::move(request)));
        EXPECT_EQ(node.receive().code(), VB_BeginObjData);
        Data data = node.receiveObject();
        // Takes the VB_EndObjData verbs and the one verb after them off the session, so that the
        // next request does not meet an old answer.
        while (node.receive().code() == VB_EndObjData) {
        }
        return data;
    }
    // Sends an active file. If `group` is not 0, the file belongs to a group of three, whose leader has place 0.
    static int bringActive(Program& program, Date inserted, std::uint64_t group, std::uint64_t place)
    {
        namespace V = vb::XIBackup;
        // An entry has 13 bytes: one for the kind of group, eight for the id of the leader and
        // four for the number of members.
        std::array<std::byte, 13> groups{std::byte{2}};
        putBe64(&groups[1], group);
        // The leader alone tells how many files make the group complete. The others send 0.
        putBe32(&groups[9], place ? 0 : 3);
        VerbBuilder file(VB_XIBackup);
        file.set(V::node, "ANN").set(V::filespace, "/home").set(V::objType, 2).set(V::hl, "/dir");
        file.set(V::ll, "/" + std::to_string(place)).set(V::insertDate, inserted);
        // The leader has the id of the group itself. In group 10 the places 0, 1 and 2 get the ids
        // 10, 11 and 12.
        file.set(V::deactivateDate, foreverDate).set(V::objId, group + place);
        if (group) file.set(V::groupCount, 1).set(V::groups, groups);
        return program.bring(std::move(file));
    }
    // The server notices the end of a session a little later than the client, so the tests wait
    // here before they look at what a closed Program has left.
    static bool areLeft(std::size_t sessions)
    {
        return untilTrue([sessions] { return smSessions().size() == sessions; });
    }
    static std::vector<Date> activeDates() // in the order of the files' names
    {
        TbRc rc;
        std::vector<Date> dates;
        const TmTxn txn(HERE);
        for (const BackupObject& row : backupObjects.scan(txn, rc, idOf("ANN")))
            if (row.state == ImState::active) dates.push_back(row.inserted);
        return dates;
    }
};

TEST_F(ExchangedFiles, AreReadAndStoredBySessionsOfTheirNodes)
{
    NodeClient ann = enter({.name = "ANN"}), bob = enter({.name = "BOB"});
    // The program's session supplies just names and ids. The contents travel through the sessions
    // of the nodes, each storing under its own name.
    const auto bring = [](NodeClient& node, const char* as, const std::string& name, const Data& data) {
        VerbBuilder file = newBackup(name, data.size());
        file.set(vb::BackInsNormEnhanced::node, as);
        EXPECT_TRUE(node.send(VB_BeginTxn) && node.send(std::move(file)) && node.sendObject(data, VB_Data));
        EXPECT_EQ(node.endTxn(), nodeOk);
    };
    for (NodeClient* const node : {&ann, &bob}) EXPECT_EQ(node->change(newFs("/home")), nodeOk);
    const std::map<std::string, Data> files{{"/a", Data(100'000, std::byte{7})}, {"/b", Data(1, std::byte{1})}};
    for (const auto& [name, data] : files) bring(ann, "ANN", name, data);

    Program program(server);
    const auto filesOf = [&program](const char* node) {
        Exported exported;
        EXPECT_EQ(program.prepare(node), 0);
        program.readObjects(exported);
        return exported.files;
    };
    for (const auto& [name, id] : filesOf("ANN")) bring(bob, "BOB", name, fetch(ann, id));
    std::map<std::string, Data> found;
    for (const auto& [name, id] : filesOf("BOB")) found[name] = fetch(bob, id);
    // Compared with EXPECT_TRUE because EXPECT_EQ would print the contents of both maps on a
    // failure, 100'000 bytes among them.
    EXPECT_TRUE(found == files);
}

TEST_F(ExchangedFiles, ComeWithTheirDatesOrNotAtAll)
{
    namespace V = vb::XIBackup;
    constexpr Date oldest{120, 1, 1}, old{120, 1, 2}, later{121, 2, 28, 23, 59, 59};
    using Versions = std::map<std::pair<Date, ImState>, Data>;
    // The map is sorted by date, so bring() sends the versions from the oldest to the active one.
    const Versions versions{{{oldest, ImState::inactive}, Data(100'000, std::byte{7})},
                            {{old, ImState::inactive}, Data(2, std::byte{2})},
                            {{later, ImState::active}, Data(1, std::byte{1})}};
    // Until the active version has come the file looks deleted, and verdeleted=1 would then leave
    // a single inactive version. Both inactive ones are expected, so the limit must not be applied
    // too early.
    command("update copygroup standard standard standard verexists=3 verdeleted=1"); // the active version is sent last
    command("activate policyset standard standard");
    NodeClient ann = enter({.name = "ANN"});
    EXPECT_EQ(ann.change(newFs("/home")), nodeOk);
    // The size is the one announced in the header. It is a parameter of its own so that it can
    // differ from the data that is sent.
    const auto newFile = [&](Date inserted, bool isActive, std::uint64_t size) {
        VerbBuilder file(VB_XIBackup);
        file.set(V::node, "ANN").set(V::filespace, "/home").set(V::objType, 2).set(V::hl, "/dir").set(V::ll, "/a");
        file.set(V::insertDate, inserted).set(V::deactivateDate, isActive ? foreverDate : later).set(V::size, size);
        return file;
    };
    const auto bring = [&](Program& program, int reason) {
        for (const auto& [version, data] : versions)
            EXPECT_EQ(program.bring(newFile(version.first, version.second == ImState::active, data.size()), data),
                      reason);
    };
    const auto found = [&ann] {
        TbRc rc;
        Versions all;
        const TmTxn txn(HERE);
        for (const BackupObject& row : backupObjects.scan(txn, rc, idOf("ANN")))
            if (!imHasExpired(row)) all[{row.inserted, row.state}] = fetch(ann, row.id);
        return all;
    };
    const auto end = [](Program& program) { return program.endOf(VerbBuilder(VB_EndTxn)); };

    {
        // This session ends without a VB_EndTxn. Its three versions must be gone, which found()
        // checks below, and must not count as duplicates when they are sent again.
        Program lost(server);
        bring(lost, nodeOk);
    }
    Program program(server);
    // Four bytes are sent after 0 or 5 were announced. The header is accepted, and the difference
    // shows at the end of the transaction.
    for (const std::uint64_t size : {0, 5}) {
        EXPECT_EQ(program.bring(newFile(oldest, true, size), Data(4)), nodeOk);
        EXPECT_EQ(end(program), nodeNoData);
    }
    // A refused header spoils the whole transaction: its end repeats the reason.
    EXPECT_EQ(program.bring(newFile(noDate, true, 5)), nodeInvalidVerb);
    EXPECT_EQ(end(program), nodeInvalidVerb);
    EXPECT_TRUE(found().empty());

    bring(program, nodeOk);
    EXPECT_EQ(end(program), nodeOk);
    EXPECT_TRUE(found() == versions);
    for (const int reason : {nodeDuplicate, nodeOk}) { // after prepare() duplicates do not fail a transaction
        bring(program, nodeDuplicate);
        EXPECT_EQ(end(program), reason);
        EXPECT_EQ(program.prepare(""), nodeOk);
    }
    EXPECT_TRUE(found() == versions);
}

TEST_F(ExchangedFiles, TakeTheirPlaceWhenTheirGroupIsComplete)
{
    NodeClient ann = enter({.name = "ANN"});
    EXPECT_EQ(ann.change(newFs("/home")), nodeOk);
    std::uint8_t day = 1;
    // The day gives both the date and the group, so each round has its own ids: day 2 makes group
    // 20 with the files 20 to 22.
    const auto bring = [&day](Program& program, std::uint64_t place) {
        return bringActive(program, Date{120, 1, day}, 10 * day, place);
    };
    const auto end = [](Program& program, int vote) {
        VerbBuilder verb(VB_EndTxn);
        return program.endOf(std::move(verb.set(vb::EndTxn::vote, vote)));
    };
    command("update copygroup standard standard standard verexists=1");
    command("activate policyset standard standard");
    // The rounds use the days 1, 2 and 3. After the first all files have day 1. The second lacks
    // place 2, so day 1 is active again once its session is gone. The third replaces it with day
    // 3.
    for (const bool isComplete : {true, false, true}) {
        std::optional<Program> program(server);
        EXPECT_EQ(bring(*program, 0), nodeOk);
        // Vote 2 rolls the leader back. It must neither count as a member nor stand in the way
        // when it is sent again below.
        EXPECT_EQ(end(*program, 2), nodeByClient);
        for (const std::uint64_t place : {1, 0}) {
            EXPECT_EQ(bring(*program, place), nodeOk);
            EXPECT_EQ(end(*program, 1), nodeOk);
        }
        if (isComplete) {
            EXPECT_EQ(bring(*program, 2), nodeOk);
            EXPECT_EQ(end(*program, 1), nodeOk);
        }
        program.reset();
        EXPECT_TRUE(areLeft(1));
        EXPECT_EQ(activeDates(), std::vector(3, Date{120, 1, static_cast<std::uint8_t>(isComplete ? day : day - 1)}));
        day++;
    }

    // A member of a group that another session is sending has to wait for that session. One second
    // keeps the wait short before the second program is refused.
    const std::int64_t usual = options.commTimeoutSeconds.exchange(1);
    std::optional<Program> first(server), second(server);
    EXPECT_EQ(bring(*first, 0), nodeOk);
    EXPECT_EQ(end(*first, 1), nodeOk);
    EXPECT_EQ(bring(*second, 1), nodeWriteFailed) << "the first one may go on";
    EXPECT_EQ(end(*second, 1), nodeWriteFailed);
    first.reset();
    // The sessions of ann and of the second program remain. From then on the group has no other
    // sender, and the same file is accepted.
    EXPECT_TRUE(areLeft(2));
    EXPECT_EQ(bring(*second, 1), nodeOk);
    options.commTimeoutSeconds = usual;
}

// When an incomplete group is deleted, the versions that it had replaced are active again, unless newer ones have come.
TEST_F(ExchangedFiles, AnIncompleteGroupCostsNothingThatWasThere)
{
    enum What { halfGroup, alone, byClient };
    const struct {
        std::vector<std::pair<What, int>> come; // what is stored, in this order, with the dates; 9: now
        int active;                             // date of the active version of /0 afterwards
    } cases[] = {{{{halfGroup, 2}, {alone, 3}}, 3},
                 {{{halfGroup, 2}, {byClient, 9}}, 9},
                 {{{halfGroup, 2}, {halfGroup, 3}}, 1},
                 {{{halfGroup, 3}, {halfGroup, 2}}, 1}};
    command("update copygroup standard standard standard verexists=2");
    command("activate policyset standard standard");
    NodeClient ann = enter({.name = "ANN"});
    for (const auto& [come, active] : cases) {
        // The dates 1 to 3 are seconds after this moment, which lies 100 seconds back. What a
        // client stores now is therefore newer than all of them.
        const Date begin = addSeconds(localDate(), -100);
        // A group gets the id ten times its date, so two groups in one case do not collide. With
        // two files it lacks the third that its leader announces.
        const auto bring = [&begin](Program& program, int date, bool isGroup, std::uint64_t files) {
            for (std::uint64_t place = 0; place < files; place++)
                EXPECT_EQ(bringActive(program, addSeconds(begin, date), isGroup ? 10u * date : 0, place), nodeOk);
            EXPECT_EQ(program.endOf(VerbBuilder(VB_EndTxn)), nodeOk);
        };
        EXPECT_EQ(ann.change(newFs("/home")), nodeOk);
        {
            Program program(server);
            bring(program, 1, true, 3);
        }
        EXPECT_TRUE(areLeft(1));
        {
            Program program(server);
            for (const auto& [what, date] : come)
                if (what == byClient)
                    EXPECT_EQ(ann.change(newBackup("/0", 0)), nodeOk);
                else
                    bring(program, date, what == halfGroup, what == halfGroup ? 2 : 1);
        }
        EXPECT_TRUE(areLeft(1));
        // The versions that are active again must also survive an expiration, so it runs before
        // the dates are read.
        command("expire inventory");
        EXPECT_TRUE(untilTrue([] { return !procIsRunning("Expiration"); }));
        std::vector<int> dates;
        // The version of the client is about 100 seconds after begin, and the limit turns that
        // into the 9 of the table.
        for (const Date& one : activeDates())
            dates.push_back(static_cast<int>(std::min<std::int64_t>(secondsFromTo(begin, one), 9)));
        // In the first case the group of date 2 replaces /0 and /1, and the single file of date 3
        // replaces /0. Without the group /0 stays at 3 and /1 goes back to 1, while /2 was never
        // touched.
        EXPECT_EQ(dates, (std::vector{active, 1, 1}));
        command("delete filespace ann /home");
        EXPECT_TRUE(untilTrue([] { return !procIsRunning("Delete filespace"); }));
    }
}

TEST_F(ExchangedFiles, AreHiddenUntilWhatTheyDifferFromHasCome)
{
    NodeClient ann = enter({.name = "ANN"});
    EXPECT_EQ(ann.change(newFs("/home")), nodeOk);
    constexpr Date first{120, 1, 1}, second{120, 1, 2};
    using Groups = std::vector<std::tuple<ImGroup, std::uint64_t, std::uint32_t>>;
    const auto bring = [&](Program& program, ImObject type, std::uint64_t id, const Groups& groups) {
        namespace V = vb::XIBackup;
        const bool isBase = type == ImObject::fileBase;
        Data content(13 * groups.size());
        for (std::byte* at = content.data(); const auto& [kind, leader, members] : groups) {
            *at = static_cast<std::byte>(kind);
            putBe64(at + 1, leader);
            putBe32(at + 9, members);
            at += 13;
        }
        VerbBuilder file(VB_XIBackup);
        file.set(V::node, "ANN").set(V::filespace, "/home").set(V::hl, "/dir").set(V::ll, "/" + std::to_string(id));
        // The base ends at the moment when the delta begins, so it is an old version that is kept
        // for the sake of the delta.
        file.set(V::objType, static_cast<std::uint8_t>(type)).set(V::insertDate, isBase ? first : second);
        file.set(V::deactivateDate, isBase ? second : foreverDate).set(V::objId, id);
        const int reason = program.bring(
            std::move(file.set(V::groupCount, static_cast<std::uint32_t>(groups.size())).set(V::groups, content)));
        EXPECT_EQ(program.endOf(VerbBuilder(VB_EndTxn)), nodeOk);
        return reason;
    };
    // Gives the roles of the file in its groups, or nothing if it has no row.
    const auto mapOf = [](std::uint64_t id) -> std::optional<std::uint32_t> {
        TbRc rc;
        const TmTxn txn(HERE);
        for (const BackupObject& row : backupObjects.scan(txn, rc, idOf("ANN")))
            if (row.low == "/" + std::to_string(id)) return imGetGroupMap(row);
        return {};
    };

    std::uint64_t base = 0;
    for (const bool isGrouped : {false, true}) {
        base += 10;
        const std::uint64_t delta = base + 1, leader = base + 2;
        Groups groups{{ImGroup::delta, base, 0}};
        if (isGrouped) groups.push_back({ImGroup::peer, leader, 0});
        std::optional<Program> program(server);
        // In the second round the delta is also in a peer group of two. Its leader comes first, so
        // the base is the one file still missing when the delta arrives.
        if (isGrouped) {
            EXPECT_EQ(bring(*program, ImObject::file, leader, {{ImGroup::peer, leader, 2}}), nodeOk);
        }
        EXPECT_EQ(bring(*program, ImObject::fileDelta, delta, groups), nodeOk);
        // The delta is stored before its base. Until the base comes, the row carries this mark
        // instead of its roles, and the final check expects the roles in its place.
        EXPECT_EQ(mapOf(delta), imWasGrouped) << "clients see it";
        // The count of 2 covers the base itself and the delta, so this file completes the group.
        EXPECT_EQ(bring(*program, ImObject::fileBase, base, {{ImGroup::delta, base, 2}}), nodeOk);
        command("expire inventory"); // the base is old enough to expire, but must not
        EXPECT_TRUE(untilTrue([] { return !procIsRunning("Expiration"); }));
        program.reset();
        EXPECT_TRUE(areLeft(1));
        EXPECT_EQ(mapOf(delta), imDeltaMember | (isGrouped ? imPeerMember : 0u));
    }
}
