// A program exports a node over its own session and brings it to another one.
#include "inventory/imaccess.h"
#include "node/nodefixture.h"
#include "policy/policy.h"
#include "support/adminclient.h"
#include "support/objects.h"
#include "support/server.h"

namespace
{
struct Exported {
    std::string node;
    std::vector<VerbBuilder> filespaces, rules; // as they are brought
    std::set<std::string> names;
    std::map<std::string, std::uint64_t> files; // and the numbers under which they are read
};

class Program : public AdminClient
{
public:
    explicit Program(TestServer& server)
        : AdminClient(server.connect(), asAdmin("JOE", SessionKind::exportImport), "joes")
    {
    }
    int prepare(std::string_view node)
    {
        namespace V = vb::XIPrepParmsEnh;
        VerbBuilder verb(VB_XIPrepParmsEnh);
        verb.set(V::exportType, 1).set(V::listType, 3).set(V::command, "EXPORT NODE");
        verb.set(V::pattern, std::as_bytes(std::span(node)));
        EXPECT_TRUE(send(std::move(verb)));
        const Verb answer = receive();
        return answer ? answer[vb::XIPrepParmsResp::result] : -1;
    }
    void readDefinitions(Exported& exported, const std::string& newNode)
    {
        VerbBuilder wanted(VB_XIQryDefn);
        EXPECT_TRUE(send(std::move(wanted.set(vb::XIQryDefn::fileData, 1))));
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
    void readObjects(Exported& exported)
    {
        namespace V = vb::XIQryObject;
        VerbBuilder wanted(VB_XIQryObject);
        wanted.set(V::fileData, 1).set(V::txnObjectLimit, 2).set(V::txnByteLimit, 1'000'000);
        EXPECT_TRUE(send(std::move(wanted)));
        for (Verb verb = receive(); verb && verb.code() != VB_XIQryObjectResp; verb = receive())
            if (verb.code() == VB_XIBackup)
                exported.files.emplace(verb[vb::XIBackup::ll], verb[vb::XIBackup::objId]);
            else if (verb.code() == VB_EndTxnEnhanced)
                agree();
    }
    int endOf(VerbBuilder verb) // the reason; 0: it is done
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
    std::map<std::string, std::uint64_t> files{{"/a", 0}, {"/b", 0}, {"/c", 0}};
    for (auto& [file, id] : files) {
        BackupObject row{ann, fs, ImState::active, ImObject::file, "/dir", file, 1};
        row.managementClass = pmDefaultClass;
        id = store(row, 0);
    }
    {
        tmTxn txn(HERE);
        AccessRule rule{.node = ann, .copy = ImCopy::backup, .fs = fs, .high = "/dir", .low = "/a"};
        rule.accessNode = "CARL";
        EXPECT_EQ(imAddAuthRule(txn, rule), imOk);
        EXPECT_EQ(txn.end(), tmOk);
    }

    Exported exported;
    Program program(server);
    EXPECT_NE(program.prepare("NOBODY"), 0);
    ASSERT_EQ(program.prepare("ANN"), 0);
    program.readDefinitions(exported, "BEN");
    program.readObjects(exported);
    EXPECT_EQ(exported.names, std::set<std::string>{"/home"});
    EXPECT_EQ(exported.files, files);
    ASSERT_EQ(exported.rules.size(), 1u);

    for (VerbBuilder& one : exported.filespaces) EXPECT_EQ(program.endOf(std::move(one)), 0);
    for (VerbBuilder& one : exported.rules) EXPECT_TRUE(program.send(std::move(one)));
    EXPECT_EQ(program.endOf(VerbBuilder(VB_EndTxn)), 0);
    int rc;
    const tmTxn txn(HERE);
    std::vector<std::string> readers;
    for (const AccessRule& rule : accessRules.scan(txn, rc, ben)) readers.push_back(rule.accessNode + rule.low);
    EXPECT_EQ(readers, std::vector<std::string>{"CARL/a"});
}

using ExchangedFiles = NodeRequests;
TEST_F(ExchangedFiles, AreReadAndStoredBySessionsOfTheirNodes)
{
    using Data = std::vector<std::byte>;
    command("grant authority joe classes=system");
    addVolume("backuppool");
    NodeClient ann = enter({.name = "ANN"}), bob = enter({.name = "BOB"});
    const auto bring = [](NodeClient& node, const char* as, const std::string& name, const Data& data) {
        VerbBuilder file = newBackup(name, data.size());
        file.set(vb::BackInsNormEnhanced::node, as);
        EXPECT_TRUE(node.send(VB_BeginTxn) && node.send(std::move(file)) && node.sendObject(data, VB_Data));
        EXPECT_EQ(node.endTxn(), nodeOk);
    };
    const auto fetch = [](NodeClient& node, std::uint64_t id) {
        std::vector<std::byte> list(sizeof id);
        putBe64(list.data(), id);
        VerbBuilder request(VB_ObjRtrv);
        request.set(vb::ObjRtrv::repository, 11).set(vb::ObjRtrv::objIds, list);
        EXPECT_TRUE(node.send(VB_BeginTxn) && node.send(std::move(request)));
        EXPECT_EQ(node.receive().code(), VB_BeginObjData);
        Data data = node.receiveObject();
        while (node.receive().code() == VB_EndObjData) {
        }
        return data;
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
    EXPECT_TRUE(found == files);
}
