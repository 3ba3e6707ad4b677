// Backup sets outlive what they were made from, byte by byte.
#include <filesystem>
#include <fstream>
#include <random>

#include "bitfile/bfgenset.h"
#include "db/icvolhist.h"
#include "inventory/imgroups.h"
#include "inventory/imlock.h"
#include "inventory/imobjectset.h"
#include "kernel/process.h"
#include "messages/admin.h"
#include "messages/bitfile.h"
#include "messages/inventory.h"
#include "node/nodefixture.h"
#include "platform/file.h"
#include "support/objects.h"

namespace
{
constexpr std::uint8_t filespaceRecord = 8;
using Files = std::map<std::string, std::vector<std::byte>>; // by name

struct NodeBackupSets : NodeRequests {
    NodeBackupSets()
    {
        command("define devclass files devtype=file maxcapacity=4m");
        command("define stgpool backups files maxscratch=9");
        command("update copygroup standard standard standard destination=backups");
        command("activate policyset standard standard");
        EXPECT_EQ(enter({.name = "ANN"}).change(newFs("/home")), nodeOk);
    }

    static std::vector<std::byte> randomBytes(std::size_t size)
    {
        std::mt19937 random(static_cast<unsigned>(size));
        std::vector<std::byte> bytes(size);
        for (std::byte& one : bytes) one = static_cast<std::byte>(random());
        return bytes;
    }
    void backUp(const Files& files)
    {
        NodeClient ann = enter({.name = "ANN"});
        EXPECT_TRUE(ann.send(VB_BeginTxn));
        for (const auto& [name, data] : files)
            EXPECT_TRUE(ann.send(newBackup(name, data.size())) && ann.sendObject(data, VB_Data));
        EXPECT_EQ(ann.endTxn(), nodeOk);
    }
    void generate(const std::string& operands = {})
    {
        command("generate backupset ann weekly devclass=files " + operands);
        EXPECT_TRUE(server.says(IM_OBJSET_GEN_COMPLETED_SUCCESS));
        findSet();
    }
    void findSet()
    {
        tmTxn txn(HERE);
        volumes = {};
        int rc;
        for (const ArchiveObject& row : archiveObjects.scan(txn, rc, idOf("ANN"), imObjectSetFs)) set = row;
        EXPECT_EQ(imGetObjectSetVolumes(txn, set, volumes), imOk);
    }

    void deleteAll()
    {
        command("delete filespace ann /home");
        EXPECT_TRUE(server.says(IMFS_DEL_COMPLETE));
        EXPECT_TRUE(untilTrue([] { return !procIsRunning("Delete filespace"); }));
    }

    SsRc read(Files& files) const
    {
        BfSetInput input(pvrFindDevClass("FILES"), volumes.names, imStreamOf(set).set);
        std::vector<std::byte> bytes;
        std::vector<std::byte>* file = nullptr;
        if (const SsRc rc = input.open()) return rc;
        if (const SsRc rc = input.find(imStreamOf(set).part, bytes)) return rc;
        for (;;) {
            if (const SsRc rc = input.next(bytes)) return rc;
            const Verb verb(bytes);
            if (verb.code() == VB_ObjectSetTOCIndex) return ssOk;
            if (verb.code() == VB_ObjectInsNorm && verb[vb::ObjectInsNorm::objType] != filespaceRecord)
                file = &files[std::string(verb[vb::ObjectInsNorm::ll])];
            const std::span<std::byte> data = verb[vb::FramedData::data];
            if (verb.code() == VB_FramedData) file->insert(file->end(), data.begin(), data.end());
            if (verb.code() == VB_EndFramedData && verb[vb::EndFramedData::status] == bfSetObjectCut)
                file->assign(1, std::byte{0});
        }
    }

    static FunctionMap functionsForSets(bool sendsMany = false)
    {
        FunctionMap functions = newClient;
        functions.set(static_cast<Capability>(13), true);
        functions.set(static_cast<Capability>(28), sendsMany);
        return functions;
    }
    // The result with which the server ends it.
    int restore(const std::string& node, const std::string& low, Files& files) const
    {
        return restore(node, std::vector{low}, files);
    }
    int restore(const std::string& node, const std::vector<std::string>& wanted, Files& files) const
    {
        namespace V = vb::ObjectNoQueryRestore;
        const TestSignOn as{.name = node, .functions = functionsForSets(wanted.size() > 1)};
        NodeClient client(server.connect(), as, "secret");
        for (const std::string& low : wanted) {
            VerbBuilder request(VB_ObjectNoQueryRestore);
            request.set(V::setNode, "ANN").set(V::setName, set.high).set(V::setType, 7).set(V::objType, 5);
            request.set(V::filespace, "/home").set(V::hl, EncodePattern("*")).set(V::ll, EncodePattern(low));
            EXPECT_TRUE(client.send(std::move(request.set(V::last, &low == &wanted.back()))));
        }
        std::vector<std::byte>* file = nullptr;
        for (Verb verb = client.receive(); verb; verb = client.receive()) {
            const std::span<std::byte> data = verb[vb::FramedData::data];
            if (verb.code() == VB_EndObjectNoQueryRestore) return verb[vb::EndObjectNoQueryRestore::result];
            if (verb.code() == VB_ObjectInsNorm && verb[vb::ObjectInsNorm::objType] != filespaceRecord)
                file = &files[std::string(verb[vb::ObjectInsNorm::ll])];
            if (verb.code() == VB_FramedData) file->insert(file->end(), data.begin(), data.end());
            if (verb.code() == VB_EndTxn) {
                VerbBuilder answer(VB_EndTxnResp);
                EXPECT_TRUE(client.send(std::move(answer.set(vb::EndTxnResp::vote, 1))));
            }
            if (verb.code() == VB_Confirm) {
                VerbBuilder answer(VB_ConfirmRespNum);
                EXPECT_TRUE(client.send(std::move(answer.set(vb::ConfirmRespNum::status, 1))));
            }
        }
        return -1;
    }

    ArchiveObject set;
    ImSetVolumes volumes;
};

void changeByte(const std::string& file, std::size_t at) // a second time changes it back
{
    std::fstream volume(file, std::ios::binary | std::ios::in | std::ios::out);
    volume.seekg(static_cast<std::streamoff>(at));
    const int byte = volume.get();
    volume.seekp(static_cast<std::streamoff>(at));
    volume.put(static_cast<char>(byte ^ 4));
    EXPECT_TRUE(volume.flush().good());
}
} // namespace

TEST_F(NodeBackupSets, KeepEveryByteOfWhatTheServerDeletes)
{
    constexpr std::size_t frame = 32768 - 51;
    Files files;
    for (const std::size_t size : {std::size_t{1}, std::size_t{3}, frame, frame + 1, std::size_t{5'000'000}})
        files["/" + std::to_string(size)] = randomBytes(size);
    backUp(files);
    generate();
    EXPECT_EQ(volumes.names.size(), 2u);
    deleteAll();
    Files found;
    EXPECT_EQ(read(found), ssOk);
    EXPECT_TRUE(found == files);

    tmTxn reader(HERE); // somebody who still needs it
    ASSERT_EQ(ImLockObjSet(reader, set.high, LockMode::shared), imOk);
    EXPECT_EQ(smExecuteCommand({serverConsole, "delete backupset ann *", 200, [](std::string_view) {}}), RC_INUSE);
    EXPECT_TRUE(std::filesystem::exists(volumes.names[0]));
}

TEST_F(NodeBackupSets, TellWhenAnythingInThemHasChanged)
{
    backUp({{"/a", randomBytes(40'000)}, {"/b", randomBytes(100)}});
    generate();
    std::string whole;
    ASSERT_EQ(fileReadAll(volumes.names.at(0), whole), 0);
    constexpr std::size_t begin = 262'144 + 48; // of the stream, behind the block with the volume's header
    for (std::size_t at = begin; at < whole.size(); at += at < begin + 1000 ? 7 : 997) {
        changeByte(volumes.names[0], at);
        Files found;
        EXPECT_NE(read(found), ssOk) << at;
        changeByte(volumes.names[0], at);
    }
    Files found;
    EXPECT_EQ(read(found), ssOk);
}

TEST_F(NodeBackupSets, GoBackToTheirClients)
{
    const Files files{{"/a", randomBytes(40'000)}, {"/ab", randomBytes(100)}, {"/b", randomBytes(7)}};
    backUp(files);
    generate();
    deleteAll();
    Files found;
    EXPECT_EQ(restore("ANN", "*", found), nodeOk);
    EXPECT_TRUE(found == files);
    found.clear();
    EXPECT_EQ(restore("ANN", "/a*", found), nodeOk);
    EXPECT_EQ(found.size(), 2u);
    found.clear();
    EXPECT_EQ(restore("ANN", std::vector<std::string>{"/ab", "/b"}, found), nodeOk); // one by one
    EXPECT_TRUE(found == (Files{{"/ab", files.at("/ab")}, {"/b", files.at("/b")}}));
    EXPECT_EQ(restore("ANN", "/nothing", found), nodeNotFound);
    NodeClient ann(server.connect(), {.name = "ANN", .functions = functionsForSets()}, "secret");
    VerbBuilder question(VB_FSObjectSetQry);
    question.set(vb::FSObjectSetQry::node, "ANN").set(vb::FSObjectSetQry::setName, set.high);
    EXPECT_EQ(ann.ask(question.set(vb::FSObjectSetQry::filespace, EncodePattern("*"))), nodeOk);
    EXPECT_EQ(ann.answers.at(0)[vb::FSQryRespEnhanced::name], "/home");
    EXPECT_EQ(restore("BOB", "*", found), nodeNoSet);

    changeByte(volumes.names[0], 262'144 + 20'000);
    found.clear();
    EXPECT_EQ(restore("ANN", "*", found), nodeReadFailed);
}

TEST_F(NodeBackupSets, CanBeDefinedWhereTheyAreNotKnown)
{
    const Files files{{"/a", randomBytes(5'000'000)}, {"/b", randomBytes(7)}};
    backUp(files);
    generate();
    std::string copies;
    for (const std::string& volume : volumes.names) {
        std::filesystem::copy_file(volume, volume + ".copy");
        copies += (copies.empty() ? "" : ",") + volume + ".copy";
    }
    const std::string first = volumes.names[0] + ".copy";
    command("delete backupset ann *");
    for (const std::string& volume : volumes.names) EXPECT_FALSE(std::filesystem::exists(volume));
    command("define backupset ann found devclass=files volumenames=" + first);
    EXPECT_TRUE(server.says(BF_VOLUMES_EXHAUSTED_BITFILE));
    deleteAll();
    command("define backupset ann found devclass=files volumenames=" + copies);
    EXPECT_TRUE(server.says(ADM_BACKUPSET_DEFINED));
    findSet();
    Files found;
    EXPECT_EQ(restore("ANN", "*", found), nodeOk);
    EXPECT_TRUE(found == files);
}

TEST_F(NodeBackupSets, SayWhatTheyCouldNotGet)
{
    const Files damaged{{"/a", randomBytes(40'000)}}, others{{"/b", randomBytes(7)}};
    backUp(damaged);
    backUp(others);
    const std::string start(reinterpret_cast<const char*>(damaged.at("/a").data()), 100);
    for (const auto& entry : std::filesystem::directory_iterator(server.folder / "home")) {
        std::string bytes;
        if (entry.path().extension() != ".BFS" || fileReadAll(entry.path(), bytes)) continue;
        ASSERT_NE(bytes.find(start), std::string::npos);
        changeByte(entry.path(), bytes.find(start) + 35'000);
    }
    command("generate backupset ann weekly devclass=files");
    EXPECT_TRUE(server.says(IM_OBJSET_GEN_COMPLETED_WARNING));
    findSet();
    Files found;
    EXPECT_EQ(read(found), ssOk);
    EXPECT_EQ(found["/a"].size(), 1u);
    EXPECT_TRUE(found["/b"] == others.at("/b"));
}

TEST_F(NodeBackupSets, DescribeObjectsAsTheirClientsNeedThem)
{
    namespace V = vb::BackInsNormEnhanced;
    const std::vector<std::byte> data = randomBytes(100), front = randomBytes(20);
    NodeClient ann = enter({.name = "ANN"});
    VerbBuilder file = newBackup("/a", data.size());
    file.set(V::hasClientHeader, 1).set(V::clientHeader, front);
    EXPECT_TRUE(ann.send(VB_BeginTxn) && ann.send(std::move(file)) && ann.sendObject(data, VB_Data));
    EXPECT_EQ(ann.endTxn(), nodeOk);
    BackupObject base{idOf("ANN"), 1, ImState::inactive, ImObject::file, "/dir", "/b"}, delta = base;
    base.groupMap = imDeltaLeader;
    const std::uint64_t id = store(base);
    delta.state = ImState::active;
    delta.groupMap = imDeltaMember;
    delta.groupId = id;
    store(delta);
    generate();

    std::string types;
    BfSetInput input(pvrFindDevClass("FILES"), volumes.names, set.retention.number());
    std::vector<std::byte> bytes;
    EXPECT_EQ(input.open(), ssOk);
    while (!input.next(bytes)) {
        const Verb verb(bytes);
        if (verb.code() != VB_ObjectInsNorm) continue;
        types += std::to_string(verb[vb::ObjectInsNorm::objType]) + " ";
        const std::span<std::byte> header = verb[vb::ObjectInsNorm::clientHeader];
        const bool hasFront = std::equal(header.begin(), header.end(), front.begin(), front.end());
        EXPECT_EQ(hasFront, verb[vb::ObjectInsNorm::ll] == "/a");
        const std::uint8_t type = verb[vb::ObjectInsNorm::objType];
        EXPECT_EQ(verb[vb::ObjectInsNorm::groupLeaderId], type == 9 || type == 10 ? id : 0);
    }
    EXPECT_EQ(types, "8 10 9 1 "); // the filespace, what the difference was made from, the difference, a file
}

TEST_F(NodeBackupSets, AreReadFromWhereTheNodesPartBegins)
{
    backUp({{"/a", randomBytes(5'000'000)}});
    store(BackupObject{idOf("BOB"), addHome(idOf("BOB")), ImState::active, ImObject::file, "/dir", "/b"});
    command("generate backupset ann,bob weekly devclass=files");
    EXPECT_TRUE(server.says(IM_OBJSET_GEN_COMPLETED_SUCCESS, 2));
    int rc;
    tmTxn txn(HERE);
    for (const ArchiveObject& row : archiveObjects.scan(txn, rc, idOf("BOB"), imObjectSetFs)) set = row;
    ASSERT_EQ(imGetObjectSetVolumes(txn, set, volumes), imOk);
    ASSERT_EQ(volumes.names.size(), 2u);
    std::filesystem::remove(volumes.names[0]);
    command("query backupsetcontents bob " + set.high);
}

TEST_F(NodeBackupSets, HoldImagesWithWhatHasChangedSince)
{
    const Date now = LocalDate(), then = AddDays(now, -5);
    const BackupObject any{idOf("ANN"), 1, ImState::active, ImObject::file, "/dir", ""};
    const auto add = [&any](ImObject type, const char* name, Date inserted, std::uint32_t groupMap = 0) {
        BackupObject object = any;
        object.type = type;
        object.low = name;
        object.inserted = inserted;
        if (groupMap) object.groupMap = groupMap;
        return store(object);
    };
    const std::uint64_t image = add(ImObject::image, "/image", then, imPeerLeader);
    for (const ImObject part : {ImObject::imageBaseData, ImObject::imageBaseExtents}) {
        const std::uint64_t id = add(part, "/image", then, imPeerMember);
        tmTxn txn(HERE);
        ASSERT_EQ(ImSetGroupMembers(txn, {any.node, any.fs, id}, part, image, ImGroup::peer), imOk);
        ASSERT_EQ(txn.end(), tmOk);
    }
    add(ImObject::file, "/older", AddDays(then, -1));
    add(ImObject::file, "/younger", AddDays(then, 1));
    BackupObject gone = any;
    gone.state = ImState::inactive;
    gone.low = "/gone";
    gone.inserted = AddDays(then, -1);
    gone.deactivated = AddDays(then, 2);
    store(gone);
    generate("datatype=image");

    std::string all;
    BfSetInput input(pvrFindDevClass("FILES"), volumes.names, set.retention.number());
    std::vector<std::byte> bytes;
    EXPECT_EQ(input.open(), ssOk);
    while (!input.next(bytes)) {
        const Verb verb(bytes);
        if (verb.code() == VB_ObjectInsNorm)
            all += std::to_string(verb[vb::ObjectInsNorm::objType]) + std::string(verb[vb::ObjectInsNorm::ll]) +
                   (verb[vb::ObjectInsNorm::state] == 2 ? " (gone) " : " ");
    }
    EXPECT_EQ(all, "8 6/image 15/image 16/image 1/gone (gone) 1/younger ");
}
