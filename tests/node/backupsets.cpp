// Backup sets keep a node's files after the server has deleted them.
#include <filesystem>
#include <fstream>
#include <random>

#include "bitfile/bfgenset.h"
#include "db/icvolhist.h"
#include "inventory/imgroups.h"
#include "inventory/imlock.h"
#include "inventory/imobjectset.h"
#include "inventory/imtocsets.h"
#include "kernel/options.h"
#include "kernel/unicode.h"
#include "messages/admin.h"
#include "messages/bitfile.h"
#include "messages/inventory.h"
#include "messages/nas.h"
#include "messages/session.h"
#include "messages/storage.h"
#include "node/nodefixture.h"
#include "platform/clock.h"
#include "platform/file.h"
#include "platform/pointcontrol.h"
#include "process/process.h"
#include "support/objects.h"

namespace
{
// The entry for a filespace comes with the same verb as the entries for files. The readers below
// skip it by this type, or it would appear as a file without data.
constexpr std::uint8_t filespaceRecord = 8;
using Files = std::map<std::string, std::vector<std::byte>>; // by name

// The fixture takes files through the life of a backup set. backUp() stores them in a session of
// ANN, generate() writes them to a set and leaves its row in "set" and its volumes in "volumes",
// and only then can read() go through the volumes directly or restore() ask the server for the
// files as a client does. deleteAll() in between proves that the data come from the set and not
// from the storage pool.
struct NodeBackupSets : NodeRequests {
    NodeBackupSets()
    {
        // The capacity decides how many volumes a set needs: a file of 5,000,000 bytes does not
        // fit into 4 MB and continues on a second one.
        command("define devclass files devtype=file maxcapacity=4m");
        command("define stgpool backups files maxscratch=9");
        command("update copygroup standard standard standard destination=backups");
        // The new destination has no effect on backups until the policy set is activated again.
        command("activate policyset standard standard");
        EXPECT_EQ(enter({.name = "ANN"}).change(newFs("/home")), nodeOk);
    }

    static std::vector<std::byte> randomBytes(std::size_t size)
    {
        // The size is the seed, so every run gets the same bytes. Two files of equal size are also
        // equal in content, and a test that must tell them apart has to give them different sizes.
        std::mt19937 random(static_cast<unsigned>(size));
        std::vector<std::byte> bytes(size);
        for (std::byte& one : bytes) one = static_cast<std::byte>(random());
        return bytes;
    }
    // All files go into one transaction, in the order of their names because the map is sorted.
    // Each file's data must follow its own description directly.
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
        // The row and the volumes are read again after each generation, so a test that needs an
        // earlier set has to save its id or name before the next one is made.
        findSet();
    }
    void findSet()
    {
        TmTxn txn(HERE);
        volumes = {};
        TbRc rc;
        // Without a break the loop keeps the last row of the scan. If the node has several sets,
        // that is the one with the highest key.
        for (const ArchiveObject& row : archiveObjects.scan(txn, rc, idOf("ANN"), imObjectSetFs)) set = row;
        EXPECT_EQ(imGetObjectSetVolumes(txn, set, volumes), imOk);
    }

    void deleteAll()
    {
        command("delete filespace ann /home");
        EXPECT_TRUE(server.says(IMFS_DEL_COMPLETE));
        // The command only starts the deletion. Without the wait, a test could go on while some of
        // the files still exist in the pool.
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
            // The end of the data is a success only outside a node's part. A set that stops in the
            // middle of one returns ssPastEnd to the caller, so missing data cannot pass for a
            // complete set.
            if (const SsRc rc = input.next(bytes)) return rc == ssPastEnd && !input.isWithinNode() ? ssOk : rc;
            const Verb verb(bytes);
            // Files are told apart by their low-level name alone. The pointer stays valid while
            // more files are added, because a map does not move its elements, and the frames that
            // follow are appended through it.
            if (verb.code() == VB_ObjectInsNorm && verb[vb::ObjectInsNorm::objType] != filespaceRecord)
                file = &files[std::string(verb[vb::ObjectInsNorm::ll])];
            const std::span<std::byte> data = verb[vb::FramedData::data];
            if (verb.code() == VB_FramedData) file->insert(file->end(), data.begin(), data.end());
            // A file that could not be copied completely is replaced by a single zero byte,
            // whatever arrived of it before. The caller can recognize it by its size of 1.
            if (verb.code() == VB_EndFramedData && verb[vb::EndFramedData::status] == bfSetObjectCut)
                file->assign(1, std::byte{0});
        }
    }

    static FunctionMap functionsForSets(bool sendsSeveralSetRequests = false)
    {
        FunctionMap functions = newClient;
        functions.set(canObjectSets, true);
        // The parameter hides the capability of the same name, which is therefore written with its
        // global scope.
        functions.set(::sendsSeveralSetRequests, sendsSeveralSetRequests);
        return functions;
    }
    // Returns the result that the server sends at the end.
    int restore(const std::string& node, const std::string& low, Files& files, std::uint32_t contents = 0) const
    {
        return restore(node, std::vector{low}, files, contents);
    }
    // Sends one request for each pattern, then plays the client until the server reports the
    // result. Frames are appended to what "files" already holds, so callers clear it between
    // restores that return the same names.
    int restore(const std::string& node, const std::vector<std::string>& wanted, Files& files,
                std::uint32_t contents = 0, const std::function<void(VerbBuilder&)>& narrow = {}) const
    {
        namespace V = vb::ObjectNoQueryRestore;
        // The capability for several requests is claimed only if there are several patterns or a
        // loaded table of contents. One pattern from a named set also has to work for a client
        // without it.
        const TestSignOn as{.name = node, .functions = functionsForSets(contents || wanted.size() > 1)};
        NodeClient client(server.connect(), as, "secret");
        for (const std::string& low : wanted) {
            VerbBuilder request(VB_ObjectNoQueryRestore);
            // A table of contents already stands for its sets, so the set is named only if there
            // is no handle. The set is named as ANN's even if another node signs on.
            if (!contents) request.set(V::setNode, "ANN").set(V::setName, set.high).set(V::setType, 7);
            request.set(V::tocSetToken, contents).set(V::objType, 5);
            request.set(V::filespace, "/home").set(V::hl, encodePattern("*")).set(V::ll, encodePattern(low));
            // This runs after the defaults are set and can replace them. The mark for the last
            // request is set afterwards and stays under the control of the loop.
            if (narrow) narrow(request);
            // The addresses are compared and not the texts, so with 200 equal patterns only the
            // last request is marked.
            EXPECT_TRUE(client.send(std::move(request.set(V::last, &low == &wanted.back()))));
        }
        std::vector<std::byte>* file = nullptr;
        for (Verb verb = client.receive(); verb; verb = client.receive()) {
            const std::span<std::byte> data = verb[vb::FramedData::data];
            if (verb.code() == VB_EndObjectNoQueryRestore) return verb[vb::EndObjectNoQueryRestore::result];
            if (verb.code() == VB_ObjectInsNorm && verb[vb::ObjectInsNorm::objType] != filespaceRecord)
                file = &files[std::string(verb[vb::ObjectInsNorm::ll])];
            if (verb.code() == VB_FramedData) file->insert(file->end(), data.begin(), data.end());
            // The server ends transactions and asks for confirmation during the restore. Both need
            // an answer before the result can arrive.
            if (verb.code() == VB_EndTxn) {
                VerbBuilder answer(VB_EndTxnResp);
                EXPECT_TRUE(client.send(std::move(answer.set(vb::EndTxnResp::vote, 1))));
            }
            if (verb.code() == VB_Confirm) {
                VerbBuilder answer(VB_ConfirmRespNum);
                EXPECT_TRUE(client.send(std::move(answer.set(vb::ConfirmRespNum::status, 1))));
            }
        }
        // The session ended without a result. No result that the tests expect is negative.
        return -1;
    }

    void keepContents()
    {
        command("update copygroup standard standard standard tocdestination=backups");
        command("activate policyset standard standard");
    }
    void generateWithContents(const std::string& operands = {})
    {
        generate("toc=yes " + operands);
        // The message about the set can come before its table of contents is finished. The row is
        // read once more after the process has ended, because only then does it show that a table
        // exists.
        EXPECT_TRUE(untilTrue([] { return !procIsRunning("GENERATE BACKUPSET"); }));
        findSet();
        EXPECT_EQ(set.attribute, 1);
    }
    // Returns the handle; 0: the server refused.
    std::uint32_t load(NodeClient& client, std::uint8_t merges = 0, std::uint64_t otherSet = 0)
    {
        namespace V = vb::LoadToc;
        std::byte ids[16];
        putBe64(ids, set.id);
        // The request has room for two ids of 8 bytes each, with the highest byte first. If there
        // is no second set, the same id is sent twice.
        putBe64(ids + 8, otherSet ? otherSet : set.id);
        VerbBuilder request(VB_LoadToc);
        request.set(V::action, 5).set(V::objIds, std::span<const std::byte>(ids)).set(V::setParm, merges);
        for (;;) {
            if (!client.send(request)) return 0;
            const Verb answer = client.receive();
            const std::uint32_t handle = answer[vb::LoadTocResp::tocSetToken];
            loadStatus = answer[vb::LoadTocResp::status];
            // Status 1 means that the server is still loading. The loop then asks again with
            // action 2 and the handle it was given, until status 2 brings the finished table or
            // another status ends the attempt.
            if (loadStatus != 1) return loadStatus == 2 ? handle : 0;
            request.set(V::action, 2).set(V::tocSetToken, handle);
        }
    }
    // Holds the last status that load() received, also when load() itself returns 0.
    std::uint8_t loadStatus = 0;

    ArchiveObject set;
    ImSetVolumes volumes;
};

int cancel(NodeClient& client, std::uint32_t contents)
{
    VerbBuilder request(VB_LoadToc);
    EXPECT_TRUE(client.send(request.set(vb::LoadToc::action, 3).set(vb::LoadToc::tocSetToken, contents)));
    return client.receive()[vb::LoadTocResp::rc];
}
// The question names no node, so the server has to take it from the session. This is how the tests
// find out whether a handle works for another node.
VerbBuilder queryOf(std::uint32_t contents, std::uint32_t fs, const std::string& low = "*")
{
    namespace V = vb::BackQryEnhanced3;
    return VerbBuilder(VB_BackQryEnhanced3)
        .set(V::fsId, fs)
        .set(V::hl, encodePattern("*"))
        .set(V::ll, encodePattern(low))
        .set(V::owner, encodePattern("*"))
        .set(V::tocHandle, contents)
        .set(V::wantOrder, 1);
}
std::uint32_t findFs(NodeClient& client, std::uint32_t contents)
{
    namespace V = vb::FSQryEnhanced;
    VerbBuilder question(VB_FSQryEnhanced);
    EXPECT_EQ(client.ask(question.set(V::name, encodePattern("*")).set(V::tocHandle, contents)), nodeOk);
    // Takes the first filespace in the list, or 0 if there is none. The client's answers are
    // replaced by this question, so a call inside the arguments of another one is harmless: it is
    // finished before the outer question is sent.
    return client.answers.empty() ? 0 : client.answers[0][vb::FSQryRespEnhanced::fsId];
}
Files retrieve(NodeClient& client, std::uint32_t contents, const std::vector<std::uint64_t>& ids, int& reason)
{
    namespace V = vb::ObjRtrvEnhanced;
    std::vector<std::byte> list(ids.size() * 8);
    // The server gets the ids in exactly this order, 8 bytes each with the highest first. A test
    // can therefore ask for files in another order than they have in the set.
    for (std::size_t i = 0; i < ids.size(); i++) putBe64(&list[i * 8], ids[i]);
    VerbBuilder request(VB_ObjRtrvEnhanced);
    request.set(V::repository, 11).set(V::tocHandle, contents).set(V::objIds, std::span<const std::byte>(list));
    reason = client.ask(request);
    Files files;
    std::vector<std::byte>* file = nullptr;
    for (const Verb& verb : client.answers) {
        if (verb.code() == VB_ObjectInsNorm) file = &files[std::string(verb[vb::ObjectInsNorm::ll])];
        // Objects from a storage pool arrive without a name, so they all share this one entry. Its
        // presence tells that at least one object did not come from the set.
        if (verb.code() == VB_BeginObjData) file = &files["from a pool"];
        const std::span<std::byte> data =
            verb.code() == VB_FramedData ? verb[vb::FramedData::data] : std::span<std::byte>();
        if (file) file->insert(file->end(), data.begin(), data.end());
    }
    return files;
}

void join(std::uint64_t member, std::uint64_t leader)
{
    TmTxn txn(HERE);
    const ImGroupMember one{admGetNodeId("ANN").value_or(0), 1, member};
    EXPECT_EQ(imSetGroupMembers(txn, one, ImObject::file, leader, ImGroup::peer), imOk);
    // The membership has to be committed before a set is generated, since the server reads it in a
    // transaction of its own.
    EXPECT_EQ(txn.end(), tmOk);
}

void changeByte(const std::string& file, std::size_t at) // the second call restores the byte
{
    // Opening for reading and writing keeps the rest of the file; writing alone would empty it.
    std::fstream volume(file, std::ios::binary | std::ios::in | std::ios::out);
    volume.seekg(static_cast<std::streamoff>(at));
    const int byte = volume.get();
    // Reading has moved the position on by one, and a stream also needs a seek between reading and
    // writing.
    volume.seekp(static_cast<std::streamoff>(at));
    // One bit is flipped, so "W" (0x57) becomes "S" (0x53), and a second call turns it back into
    // "W".
    volume.put(static_cast<char>(byte ^ 4));
    EXPECT_TRUE(volume.flush().good());
}
} // namespace

TEST_F(NodeBackupSets, KeepEveryByteOfWhatTheServerDeletes)
{
    constexpr std::size_t frame = 32768 - 51;
    Files files;
    // The sizes lie around the limits: less than a frame, exactly one frame of 32,717 bytes, one
    // byte more, and a file that is larger than a volume.
    for (const std::size_t size : {std::size_t{1}, std::size_t{3}, frame, frame + 1, std::size_t{5'000'000}})
        files["/" + std::to_string(size)] = randomBytes(size);
    backUp(files);
    generate();
    EXPECT_EQ(volumes.names.size(), 2u);
    deleteAll();
    Files found;
    EXPECT_EQ(read(found), ssOk);
    EXPECT_TRUE(found == files);

    // The lock is held until the test ends. The deletion must be refused as a whole, so the first
    // volume is still there afterwards.
    TmTxn reader(HERE); // the set is still in use
    ASSERT_EQ(imLockObjSet(reader, set.high, LockMode::shared), imOk);
    EXPECT_EQ(smExecuteCommand({serverConsole, "delete backupset ann *", 200, [](std::string_view) {}}), RC_INUSE);
    EXPECT_TRUE(std::filesystem::exists(volumes.names[0]));
}

TEST_F(NodeBackupSets, TellWhenAnythingInThemHasChanged)
{
    backUp({{"/a", randomBytes(40'000)}, {"/b", randomBytes(100)}});
    generate();
    std::string whole;
    ASSERT_EQ(fileReadAll(volumes.names.at(0), whole), 0);
    constexpr std::size_t begin = 262'144 + 48;               // after the block with the volume's header
    // The length of the block stands in four bytes that begin 32 bytes before its data, that is 16
    // bytes into the header of 48.
    const std::size_t end = begin + be32(&whole[begin - 32]); // of the block with the node's part
    // The first 1000 bytes are tried at every 7th place, which makes 143 reads, and the rest at
    // every 997th. Trying each byte would read the whole set tens of thousands of times.
    for (std::size_t at = begin; at < end; at += at < begin + 1000 ? 7 : 997) {
        changeByte(volumes.names[0], at);
        Files found;
        EXPECT_NE(read(found), ssOk) << at;
        // The byte is put back at once, so each round has a single change. The read after the loop
        // proves that none was left over.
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
    EXPECT_EQ(restore("ANN", std::vector<std::string>{"/ab", "/b"}, found), nodeOk); // two requests for one restore
    EXPECT_TRUE(found == (Files{{"/ab", files.at("/ab")}, {"/b", files.at("/b")}}));
    EXPECT_EQ(restore("ANN", "/nothing", found), nodeNotFound);
    NodeClient ann(server.connect(), {.name = "ANN", .functions = functionsForSets()}, "secret");
    VerbBuilder question(VB_FSObjectSetQry);
    question.set(vb::FSObjectSetQry::node, "ANN").set(vb::FSObjectSetQry::setName, set.high);
    EXPECT_EQ(ann.ask(question.set(vb::FSObjectSetQry::filespace, encodePattern("*"))), nodeOk);
    EXPECT_EQ(ann.answers.at(0)[vb::FSQryRespEnhanced::name], "/home");
    // BOB signs on as himself and asks for a set of ANN, which is reported as if it did not exist.
    EXPECT_EQ(restore("BOB", "*", found), nodeNoSet);

    std::string volume;
    ASSERT_EQ(fileReadAll(volumes.names[0], volume), 0);
    const std::string_view second(reinterpret_cast<const char*>(files.at("/ab").data()), 100);
    // One place lies 20,000 bytes behind the volume's first block, among the data of a file. The
    // other lies 48 bytes before the data of /ab, in what describes that file.
    const std::size_t inData = 262'144 + 20'000, inHeader = volume.find(second) - 48;
    for (const std::size_t at : {inData, inHeader}) {
        changeByte(volumes.names[0], at);
        found.clear();
        EXPECT_EQ(restore("ANN", "*", found), nodeReadFailed);
        EXPECT_TRUE(found["/b"] == files.at("/b"));
        // Exactly one of the two files may suffer from a changed byte. Comparing the two results
        // with != demands that one is whole and the other is not.
        EXPECT_TRUE((found["/a"] == files.at("/a")) != (found["/ab"] == files.at("/ab")));
        changeByte(volumes.names[0], at);
    }
    // The damage stays this time. A restore of /b alone succeeds because the damaged file is not
    // part of it.
    changeByte(volumes.names[0], inData);
    EXPECT_EQ(restore("ANN", "/b", found), nodeOk);
}

TEST_F(NodeBackupSets, GiveBackWhatTheClientDescribes)
{
    namespace B = vb::BackInsNormEnhanced;
    namespace V = vb::ObjectNoQueryRestore;
    NodeClient ann = enter({.name = "ANN"});
    // This makes the directories /dir and /dir/sub and two files in the second. Only /sub and /a
    // belong to joe, and newBackup() supplies /dir as the path where none is set.
    EXPECT_EQ(ann.change({newBackup("/dir", 0).set(B::hl, "").set(B::objType, 2),
                          newBackup("/sub", 0).set(B::objType, 2).set(B::owner, "joe"),
                          newBackup("/a", 0).set(B::hl, "/dir/sub").set(B::owner, "joe"),
                          newBackup("/b", 0).set(B::hl, "/dir/sub")}),
              nodeOk);
    generate();
    const auto found = [this](const std::string& high, std::uint8_t subdirectories = 0, const std::string& owner = {},
                              std::uint8_t type = 5) {
        Files files;
        std::string names;
        const int reason = restore("ANN", {"*"}, files, 0, [&](VerbBuilder& request) {
            request.set(V::hl, high).set(V::subdirectories, subdirectories).set(V::owner, owner).set(V::objType, type);
        });
        // A result other than success is put before the names, so "39 " means that the request
        // failed with 39 and returned no file.
        if (reason) names = std::to_string(reason) + " ";
        for (const auto& [name, data] : files) names += name + " ";
        return names;
    };
    const std::string all = encodePattern("*");
    EXPECT_EQ(found(all), "/a /b /dir /sub ");
    // The path must now begin with a slash. /dir itself has an empty path and drops out, while
    // what lies below it remains.
    EXPECT_EQ(found("/" + all + std::string(unicodeTag)), "/a /b /sub ");
    EXPECT_EQ(found("/dir/sub"), "/a /b ");
    EXPECT_EQ(found("/dir/sub", 2), "/a /b /dir /sub ");
    EXPECT_EQ(found("/dir/sub", 2, {}, 1), "/a /b /dir /sub "); // files, and the directories on the path
    // The pattern names no particular directory, so there is no path whose directories would have
    // to come along, and only the two files are left.
    EXPECT_EQ(found(all, 2, {}, 1), "/a /b ");
    EXPECT_EQ(found(all, 0, {}, 77), "39 ");
    EXPECT_EQ(found(all, 0, "joe"), "/a /sub ");
    Files none;
    const auto withLongPath = [](VerbBuilder& request) { request.set(V::hl, std::string(8000, 'x')); };
    // The 200 requests carry 1,600,000 bytes of paths, which is more than the server is ready to
    // collect for one restore.
    EXPECT_EQ(restore("ANN", std::vector<std::string>(200, "*"), none, 0, withLongPath), nodeTooMany);
}

TEST_F(NodeBackupSets, CanBeDefinedWhereTheyAreNotKnown)
{
    const Files files{{"/a", randomBytes(5'000'000)}, {"/b", randomBytes(7)}};
    backUp(files);
    generate();
    std::string copies;
    for (const std::string& volume : volumes.names) {
        // The copies are needed because deleting the set also removes its volumes, as the loop
        // after the command checks.
        std::filesystem::copy_file(volume, volume + ".copy");
        copies += (copies.empty() ? "" : ",") + volume + ".copy";
    }
    const std::string first = volumes.names[0] + ".copy";
    command("delete backupset ann *");
    for (const std::string& volume : volumes.names) EXPECT_FALSE(std::filesystem::exists(volume));
    // /a begins on the first volume and ends on the second. With the first volume alone the
    // definition reaches the end of what it has and reports that.
    command("define backupset ann found devclass=files volumenames=" + first);
    EXPECT_TRUE(server.says(BF_VOLUMES_EXHAUSTED_BITFILE));
    deleteAll();
    // The destination for tables of contents has to be active before the set is defined, or there
    // is no place for the one that the definition makes.
    keepContents();
    command("define backupset ann found devclass=files volumenames=" + copies);
    EXPECT_TRUE(server.says(ADM_BKSET_TOC_GENERATED));
    findSet();
    Files found;
    EXPECT_EQ(restore("ANN", "*", found), nodeOk);
    EXPECT_TRUE(found == files);

    NodeClient ann = enter({.name = "ANN"});
    const std::uint32_t contents = load(ann);
    EXPECT_EQ(ann.ask(queryOf(contents, findFs(ann, contents), "/b")), nodeOk);
    int reason;
    const std::uint64_t id = ann.answers.at(0)[vb::BackQryRespEnhanced3::objId];
    // The table was made from the copies, so this shows that it leads to the right place in them.
    EXPECT_TRUE(retrieve(ann, contents, {id}, reason) == (Files{{"/b", files.at("/b")}}));
}

TEST_F(NodeBackupSets, AreNotDefinedWithoutTheHeaderOfANode)
{
    backUp({{"/a", randomBytes(7)}});
    generate();
    const std::string copy = volumes.names[0] + ".copy";
    std::filesystem::copy_file(volumes.names[0], copy);
    std::string bytes;
    ASSERT_EQ(fileReadAll(copy, bytes), 0);
    // Changes the first letter of the set's name where it first occurs in the copy. The volume
    // itself stays unchanged, and the definition has to notice the damage in what it reads.
    changeByte(copy, bytes.find("WEEKLY."));
    command("define backupset ann found devclass=files volumenames=" + copy);
    EXPECT_TRUE(server.says(IM_OBJSET_HEADER_DAMAGED));
}

TEST_F(NodeBackupSets, FollowTheNamesOfTheirFilespaces)
{
    namespace B = vb::BackInsNormEnhanced;
    NodeClient ann = enter({.name = "ANN"});
    EXPECT_EQ(ann.change({newFs("/usr"), newFs("/var")}), nodeOk);
    // Each file is named after the filespace it starts in. Whatever a filespace is called later,
    // the name of the file tells which one was found.
    EXPECT_EQ(ann.change({newBackup("/inHome", 0), newBackup("/inUsr", 0).set(B::filespace, "/usr"),
                          newBackup("/inVar", 0).set(B::filespace, "/var")}),
              nodeOk);
    keepContents();
    generateWithContents();
    const auto found = [this](const std::string& filespace, std::uint32_t contents = 0) {
        Files files;
        const int reason = restore("ANN", {"*"}, files, contents, [&](VerbBuilder& request) {
            request.set(vb::ObjectNoQueryRestore::filespace, filespace);
        });
        // Gives the name only if exactly one file came back, otherwise the result as a number. A
        // mixture of two filespaces would therefore also fail the comparison.
        return files.size() == 1 ? files.begin()->first : std::to_string(reason);
    };
    const auto rename = [](const std::string& from, const std::string& to) {
        command("rename filespace ann " + from + " " + to);
    };
    // This table is loaded before the renames and kept, to compare it later with one that is
    // loaded after them.
    const std::uint32_t before = load(ann);
    rename("/home", "/house");
    EXPECT_EQ(found("/house"), "/inHome");
    EXPECT_EQ(found("/home"), "/inHome"); // found by the filespace's name in the set
    // Now /home is a current name again, of the filespace that was /usr. The current name goes
    // before the one stored in the set, so the answer changes from /inHome to /inUsr.
    rename("/usr", "/home");
    EXPECT_EQ(found("/house"), "/inHome");
    EXPECT_EQ(found("/home"), "/inUsr");
    rename("/house", "/usr");
    EXPECT_EQ(found("/usr"), "/inHome");
    EXPECT_EQ(found("/usr", before), "/inUsr"); // the filespace's name when the client loaded the table
    EXPECT_EQ(found("/usr", load(ann)), "/inHome");
    const std::uint32_t contents = load(ann, 1); // together with the current backups
    EXPECT_EQ(ann.ask(queryOf(contents, findFs(ann, contents))), nodeOk);
    const std::string first = ann.texts(vb::BackQryRespEnhanced3::ll);
    EXPECT_EQ(ann.ask(VerbBuilder(VB_FSQryEnhanced)
                          .set(vb::FSQryEnhanced::name, encodePattern("*"))
                          .set(vb::FSQryEnhanced::tocHandle, contents)),
              nodeOk);
    // Which filespace comes first is left open. The file found in it decides the name: the one
    // with /inHome is now called /usr, the one with /inUsr is called /home.
    EXPECT_EQ(ann.answers.at(0)[vb::FSQryRespEnhanced::name], first.starts_with("/inHome") ? "/usr" : "/home");

    command("delete filespace ann /var");
    EXPECT_TRUE(untilTrue([] { return !procIsRunning("Delete filespace"); }));
    // The new filespace has the name of the deleted one but is not the same. The set still finds
    // its file under /var because the stored name matches.
    EXPECT_EQ(ann.change(newFs("/var")), nodeOk);
    EXPECT_EQ(found("/var"), "/inVar");
    rename("/var", "/new");
    EXPECT_EQ(found("/new"), std::to_string(nodeNotFound)); // this name was never in the set

    rename("/usr", "/house");
    rename("/home", "/var"); // this name is in the set, but its filespace is deleted
    EXPECT_EQ(found("/var"), "/inVar");
    // No filespace is called /usr at this point, so the name stored in the set decides and leads
    // to /inUsr.
    EXPECT_EQ(found("/usr"), "/inUsr");
    EXPECT_EQ(found("/house"), "/inHome");

    TmTxn txn(HERE); // sets of older releases do not have the filespaces' ids
    // The rows are given without a filespace id, and only that column is written, so the default
    // replaces what was stored. After this only the names in the set can be used, and /home means
    // /inHome again.
    for (const char* const name : {"/home", "/usr", "/var"})
        EXPECT_EQ(objectSetFilespaces.update(txn, {set.id, name}, &ObjectSetFilespace::fs), 0);
    EXPECT_EQ(txn.end(), tmOk);
    EXPECT_EQ(found("/home"), "/inHome");
    EXPECT_EQ(ann.ask(VerbBuilder(VB_ObjectSetforFSQuery)
                          .set(vb::ObjectSetforFSQuery::node, "ANN")
                          .set(vb::ObjectSetforFSQuery::filespace, "/house")),
              nodeOk);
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
        // The byte lies 35,000 bytes into the file and thus behind its first frame. The set
        // already has the beginning of /a when the pool's copy turns out to be damaged.
        changeByte(entry.path(), bytes.find(start) + 35'000);
    }
    // generate() cannot be used here because it expects full success, and this set ends with a
    // warning. Reading it works all the same, with /a cut and /b whole.
    command("generate backupset ann weekly devclass=files");
    EXPECT_TRUE(server.says(IM_OBJSET_GEN_COMPLETED_WARNING));
    findSet();
    Files found;
    EXPECT_EQ(read(found), ssOk);
    EXPECT_EQ(found["/a"].size(), 1u);
    EXPECT_TRUE(found["/b"] == others.at("/b"));
}

TEST_F(NodeBackupSets, HaveWhatIsReplacedWhileTheyAreMade)
{
    const Files first{{"/a", randomBytes(1000)}, {"/b", randomBytes(2000)}}, second{{"/a", randomBytes(3000)}};
    // With a single version kept, the second backup of /a makes the first one superfluous, and the
    // expiration can delete it while the set is being made.
    command("update copygroup standard standard standard verexists=1");
    command("activate policyset standard standard");
    backUp(first);
    // The hold has to be in place before the command starts, and the test goes on only after the
    // process has reached it. Otherwise the second backup could come too early or too late.
    pointHold("movement.set.chosen");
    command("generate backupset ann weekly devclass=files");
    ASSERT_TRUE(pointAwait("movement.set.chosen"));
    backUp(second);
    command("expire inventory");
    EXPECT_TRUE(untilTrue([] { return !procIsRunning("Expiration"); }));
    pointRelease("movement.set.chosen");
    EXPECT_TRUE(server.says(IM_OBJSET_GEN_COMPLETED_SUCCESS));
    findSet();
    Files found;
    EXPECT_EQ(read(found), ssOk);
    // The replaced /a appears with its new content, and /b, which was not backed up again, with
    // its old one.
    EXPECT_TRUE(found == (Files{{"/a", second.at("/a")}, {"/b", first.at("/b")}}));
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
    // Base and delta share one name. The base is the older, inactive version, and the delta that
    // replaced it refers to its id.
    BackupObject base{idOf("ANN"), 1, ImState::inactive, ImObject::file, "/dir", "/b"}, delta = base;
    base.groupMap = imDeltaLeader;
    base.inserted = addDays(localDate(), -1);
    const std::uint64_t id = store(base);
    delta.state = ImState::active;
    delta.groupMap = imDeltaMember;
    delta.groupId = id;
    delta.inserted = localDate();
    const std::uint64_t difference = store(delta);
    {
        // The block ends the transaction before the set is generated, so that the group is visible
        // then.
        TmTxn txn(HERE);
        EXPECT_EQ(imSetGroupMembers(txn, {delta.node, delta.fs, difference}, delta.type, id, ImGroup::delta), imOk);
        EXPECT_EQ(txn.end(), tmOk);
    }
    keepContents();
    generateWithContents();
    const std::uint32_t contents = load(ann);
    EXPECT_EQ(ann.ask(queryOf(contents, findFs(ann, contents), "/b")), nodeOk);
    // The active version comes first with the id of its base, and the base itself follows with 0
    // because it builds on nothing.
    EXPECT_EQ(ann.texts(vb::BackQryRespEnhanced3::baseObjId), std::to_string(id) + " 0 ");

    std::string types;
    BfSetInput input(pvrFindDevClass("FILES"), volumes.names, set.retention.number());
    std::vector<std::byte> bytes;
    EXPECT_EQ(input.open(), ssOk);
    while (input.next(bytes) == ssOk) {
        const Verb verb(bytes);
        if (verb.code() != VB_ObjectInsNorm) continue;
        types += std::to_string(verb[vb::ObjectInsNorm::objType]) + " ";
        const std::span<std::byte> header = verb[vb::ObjectInsNorm::clientHeader];
        const bool hasFront = std::equal(header.begin(), header.end(), front.begin(), front.end());
        // The client's header must come back with /a and with no other object. An empty header
        // does not equal the 20 bytes, so the comparison works for the others too.
        EXPECT_EQ(hasFront, verb[vb::ObjectInsNorm::ll] == "/a");
        const std::uint8_t type = verb[vb::ObjectInsNorm::objType];
        // Base and delta both carry the id of the base as their leader. The filespace and the
        // plain file have 0.
        EXPECT_EQ(verb[vb::ObjectInsNorm::groupLeaderId], type == 9 || type == 10 ? id : 0);
    }
    EXPECT_EQ(types, "8 10 9 1 "); // filespace, base, delta, file
}

TEST_F(NodeBackupSets, AreReadFromWhereTheNodesPartBegins)
{
    backUp({{"/a", randomBytes(5'000'000)}});
    store(BackupObject{idOf("BOB"), addHome(idOf("BOB")), ImState::active, ImObject::file, "/dir", "/b"});
    command("generate backupset ann,bob weekly devclass=files");
    EXPECT_TRUE(server.says(IM_OBJSET_GEN_COMPLETED_SUCCESS, 2));
    TbRc rc;
    TmTxn txn(HERE);
    // The volumes are taken from BOB's row and not from ANN's. The two nodes share one set of
    // volumes, and both messages above must have come before the rows are complete.
    for (const ArchiveObject& row : archiveObjects.scan(txn, rc, idOf("BOB"), imObjectSetFs)) set = row;
    ASSERT_EQ(imGetObjectSetVolumes(txn, set, volumes), imOk);
    ASSERT_EQ(volumes.names.size(), 2u);
    // ANN's 5,000,000 bytes fill the first volume, so BOB's part begins on the second. Showing his
    // contents must not need the volume that is removed here.
    std::filesystem::remove(volumes.names[0]);
    command("query backupsetcontents bob " + set.high);
}

TEST_F(NodeBackupSets, BlameOnlyTheVolumeThatIsLost)
{
    Files files;
    // Together these are 11,200,000 bytes, which need three volumes of 4 MB.
    for (const std::size_t size : {1'900'000, 1'800'000, 1'700'000, 1'600'000, 1'500'000, 1'400'000, 1'300'000})
        files["/" + std::to_string(size)] = randomBytes(size);
    backUp(files);
    generate();
    ASSERT_EQ(volumes.names.size(), 3u);
    std::filesystem::remove(volumes.names[1]);
    Files found;
    EXPECT_EQ(restore("ANN", "*", found), nodeReadFailed);
    const auto back = [&found](const auto& file) { return found[file.first] == file.second; };
    // In the order of their names, 1,300,000 and 1,400,000 fit on the first volume and 1,900,000
    // on the last. The other four lie on the lost volume at least in part, so three files come
    // back whole.
    EXPECT_EQ(std::count_if(files.begin(), files.end(), back), 3);
    EXPECT_EQ(server.count(SS_IMPORT_VOL_INVALID), 0u);
}

TEST_F(NodeBackupSets, TellAtTheirEndWhereEachFileIs)
{
    namespace M = vb::ObjectSetMTOC;
    const Files files{{"/a", randomBytes(5'000'000)}, {"/b", randomBytes(7)}};
    backUp(files);
    generate();
    std::string last;
    ASSERT_EQ(fileReadAll(volumes.names.back(), last), 0);
    const auto verbAt = [&last](std::size_t at) { return Verb(std::as_writable_bytes(std::span(last).subspan(at))); };
    // The last 36 bytes of the last volume tell how long the closing table is. Its beginning is
    // found by counting back from the end.
    const Verb end = verbAt(last.size() - 36);
    ASSERT_EQ(end.code(), bfSetEnd);
    const std::size_t begin = last.size() - end[vb::ObjectSetTOCIndex::tocLength];
    const Verb onVolumes = verbAt(begin), part = verbAt(begin + onVolumes.bytes().size());
    ASSERT_EQ(onVolumes[vb::ObjectSetVol::volCount], volumes.names.size());
    const std::span<std::byte> places = onVolumes[vb::ObjectSetVol::volumes];
    // Each volume has a pair of two-byte numbers, the offset of its name and the length. The
    // second pair starts at byte 4, and offsets count from 29 bytes after the beginning of the
    // table.
    for (std::size_t i = 0; i < volumes.names.size(); i++)
        EXPECT_EQ(last.substr(begin + 29 + be16(&places[4 * i]), be16(&places[4 * i + 2])), volumes.names[i]);
    EXPECT_EQ(part[M::node], "ANN");

    std::vector<std::byte> bytes;
    const auto readAt = [&](BfSetInput& input, std::span<std::byte> place) {
        // A stored place is enough to open the set there, without reading what comes before. The
        // verb that is returned uses the shared buffer and is valid only until the next read.
        EXPECT_EQ(input.open(bfTakeSetPlace({reinterpret_cast<const char*>(place.data()), place.size()})), ssOk);
        EXPECT_EQ(input.next(bytes), ssOk);
        return Verb(bytes);
    };
    const auto openSet = [this] { return BfSetInput(pvrFindDevClass("FILES"), volumes.names, imStreamOf(set).set); };
    // Two separate inputs are used because each is opened at its own place.
    BfSetInput ofNode = openSet(), contents = openSet();
    EXPECT_EQ(readAt(ofNode, part[M::homePosition])[vb::ObjectSetInsNorm::objId], part[M::objId]);
    std::map<std::string, std::vector<std::byte>> found;
    for (Verb entry = readAt(contents, part[M::tocPosition]); entry.code() == VB_ObjectSetTOC; entry = Verb(bytes)) {
        const std::span<std::byte> place = entry[vb::ObjectSetTOC::position];
        // The place is copied because the next read overwrites the buffer it lies in.
        found[std::string(entry[vb::ObjectSetTOC::ll])].assign(place.begin(), place.end());
        ASSERT_EQ(contents.next(bytes), ssOk);
    }
    EXPECT_EQ(found.size(), files.size());
    for (auto& [name, place] : found) {
        BfSetInput input = openSet();
        EXPECT_EQ(readAt(input, place)[vb::ObjectInsNorm::ll], name);
    }
}

TEST_F(NodeBackupSets, AreWholeWithoutRoomForTheirContents)
{
    // With no scratch volumes and one volume named, the table at the end has nowhere to go. The
    // set must be complete without it.
    const Files files{{"/a", randomBytes(3'850'000)}}; // fills the only volume
    backUp(files);
    generate("scratch=no volumes=" + server.folder / "home/only");
    ASSERT_EQ(volumes.names.size(), 1u);
    Files found;
    EXPECT_EQ(read(found), ssOk);
    EXPECT_TRUE(found == files);
}

TEST_F(NodeBackupSets, GiveBackSingleFilesByTheirTableOfContents)
{
    const Files files{{"/a", randomBytes(40'000)}, {"/b", randomBytes(5'000'000)}, {"/c", randomBytes(7)}};
    backUp(files);
    keepContents();
    generateWithContents();
    deleteAll();
    NodeClient ann = enter({.name = "ANN"}), bob = enter({.name = "BOB"});
    const std::uint32_t contents = load(ann), fs = findFs(ann, contents);
    ASSERT_NE(contents, 0u);
    // A second load returns the same handle but counts as another user of the table. The two
    // cancellations near the end of the test rely on that.
    EXPECT_EQ(load(ann), contents);
    EXPECT_EQ(ann.ask(queryOf(contents, fs)), nodeOk);
    EXPECT_EQ(ann.texts(vb::BackQryRespEnhanced3::ll), "/a /b /c ");
    std::vector<std::uint64_t> ids;
    for (const Verb& answer : ann.answers) ids.push_back(answer[vb::BackQryRespEnhanced3::objId]);

    int reason;
    options.reportRetrieve = true;
    const Files found = retrieve(ann, contents, {ids.at(2), ids.at(1)}, reason); // in another order than in the set
    options.reportRetrieve = false;
    EXPECT_EQ(reason, nodeOk);
    EXPECT_TRUE(server.says(SESS_RETR_BACKUP, 2));
    EXPECT_TRUE(found == (Files{{"/b", files.at("/b")}, {"/c", files.at("/c")}}));
    server.forget();
    EXPECT_TRUE(retrieve(ann, contents, ids, reason) == files);
    EXPECT_EQ(server.count(SS_IMPORT_VOL_OPEN), volumes.names.size()); // in their order, each volume is opened once
    Files all;
    // The restore opens a session of its own, so the handle belongs to the node and not to the
    // session that loaded it.
    EXPECT_EQ(restore("ANN", "*", all, contents), nodeOk);
    EXPECT_TRUE(all == files);

    EXPECT_EQ(load(bob), 0u);
    EXPECT_EQ(cancel(bob, contents), nodeNotFound);
    EXPECT_EQ(bob.ask(queryOf(contents, fs)), nodeNoContents);
    (void)retrieve(bob, contents, ids, reason);
    EXPECT_EQ(reason, nodeNoContents);
    NodeClient user = enter({.name = "ANN", .owner = "carl"}); // the files belong to another user
    EXPECT_TRUE(retrieve(user, contents, ids, reason).empty());
    EXPECT_NE(reason, nodeOk);

    // The table was loaded twice, so it survives the first cancellation and can still be searched
    // in the second round. After the second one it is gone.
    for (int users = 0; users < 2; users++) {
        EXPECT_EQ(ann.ask(queryOf(contents, fs)), nodeOk);
        EXPECT_EQ(cancel(ann, contents), nodeOk);
    }
    EXPECT_EQ(ann.ask(queryOf(contents, fs)), nodeNoContents);
}

TEST_F(NodeBackupSets, ShowTheirContentsAfterARename)
{
    backUp({{"/a", randomBytes(7)}});
    keepContents();
    generateWithContents();
    std::uint32_t contents, fs;
    {
        NodeClient ann = enter({.name = "ANN"});
        contents = load(ann);
        fs = findFs(ann, contents);
    }
    // ANN becomes ZOE first, which frees the name for BOB. Each command is repeated until it
    // succeeds, and the block above has already closed the session of the node to be renamed.
    for (const std::string names : {"ann zoe", "bob ann"})
        EXPECT_TRUE(untilTrue([&names] {
            return smExecuteCommand({serverConsole, "rename node " + names, 200, [](std::string_view) {}}) == RC_OK;
        }));
    NodeClient zoe = enter({.name = "ZOE"}), other = enter({.name = "ANN"});
    EXPECT_EQ(load(zoe), contents);
    EXPECT_EQ(zoe.ask(queryOf(contents, fs)), nodeOk);
    // The node now called ANN was BOB before. The table follows the node and not its name, so he
    // is refused.
    EXPECT_EQ(other.ask(queryOf(contents, fs)), nodeNoContents);
}

TEST_F(NodeBackupSets, ListWhatIsTooLongForARow)
{
    namespace V = vb::BackInsNormEnhanced;
    namespace A = vb::BackQryRespEnhanced3;
    const std::string high = "/" + std::string(1500, 'x');
    const std::vector<std::byte> data = randomBytes(9), info = randomBytes(1400);
    // The paths have 1501, 901 and 0 characters, each with 1400 bytes of information, so both long
    // and empty names meet a large row.
    for (const std::string& name : {high, std::string("/") + std::string(900, 'y'), std::string()}) {
        NodeClient ann = enter({.name = "ANN"});
        VerbBuilder file = newBackup("/a", data.size());
        file.set(V::hl, name).set(V::objInfo, info);
        EXPECT_TRUE(ann.send(VB_BeginTxn) && ann.send(std::move(file)) && ann.sendObject(data, VB_Data));
        EXPECT_EQ(ann.endTxn(), nodeOk);
    }
    keepContents();
    generateWithContents();
    FunctionMap functions = newClient;
    functions.set(takesLongPaths);
    NodeClient ann = enter({.name = "ANN", .functions = functions});
    for (const std::uint8_t merges : {0, 1}) {
        const std::uint32_t contents = load(ann, merges), fs = findFs(ann, contents);
        ASSERT_NE(contents, 0u);
        EXPECT_EQ(ann.ask(queryOf(contents, fs)), nodeOk);
        ASSERT_EQ(ann.answers.size(), 3u) << int{merges};
        // The empty path sorts first and "x" comes before "y", so the long path is the second
        // answer.
        EXPECT_EQ(ann.answers[1][A::hl], high);
        for (const Verb& answer : ann.answers) {
            const std::span<std::byte> found = answer[A::objInfo];
            EXPECT_TRUE(std::equal(found.begin(), found.end(), info.begin(), info.end()));
        }
    }
}

TEST_F(NodeBackupSets, AreSearchedBesideWhatTheNodeHasNow)
{
    backUp({{"/a", randomBytes(10)}, {"/b", randomBytes(10)}});
    keepContents();
    generateWithContents();
    for (int i = 0; i < 3; i++) { // /a gets more versions than policy keeps
        clockJump(1);
        backUp({{"/a", randomBytes(10)}, {"/new", randomBytes(10)}});
    }
    NodeClient ann = enter({.name = "ANN"});
    const std::uint32_t contents = load(ann, 1), fs = findFs(ann, contents);
    ASSERT_NE(contents, 0u);
    EXPECT_EQ(ann.ask(queryOf(contents, fs)), nodeOk);
    // There are four versions of /a, one from the set and three made since, and three of /new. The
    // active ones come first by name, then three older ones of /a and two of /new.
    EXPECT_EQ(ann.texts(vb::BackQryRespEnhanced3::ll), "/a /b /new /a /a /a /new /new ");
    std::vector<std::uint64_t> ids;
    for (const Verb& version : ann.answers) ids.push_back(version[vb::BackQryRespEnhanced3::objId]);
    int reason;
    const Files found = retrieve(ann, contents, ids, reason);
    EXPECT_EQ(reason, nodeOk);
    // The list mixes versions that only the set still has with others that are in the pool, and
    // one request has to get both.
    EXPECT_EQ(found.count("from a pool"), 1u);
    for (const Verb& verb : ann.answers)
        EXPECT_TRUE(verb.code() != VB_EndObjData || verb[vb::EndObjData::result] == nodeOk);
}

TEST_F(NodeBackupSets, AreSearchedTogetherWithTheirBase)
{
    backUp({{"/a", randomBytes(10)}, {"/b", randomBytes(10)}});
    keepContents();
    clockJump(1);
    generateWithContents();
    // The id is saved here because the next generation replaces "set".
    const std::uint64_t base = set.id;
    clockJump(1);
    namespace V = vb::BackDel;
    NodeClient ann = enter({.name = "ANN"});
    VerbBuilder gone(VB_BackDel);
    gone.set(V::fsId, 1).set(V::objType, 1).set(V::hl, "/dir").set(V::ll, "/a").set(V::copyGroupId, 1);
    EXPECT_EQ(ann.change(gone), nodeOk);
    backUp({{"/c", randomBytes(10)}});
    clockJump(1);
    generateWithContents("base=weekly");
    ASSERT_NE(set.id, base);
    const std::uint32_t contents = load(ann, 0, base);
    EXPECT_EQ(ann.ask(queryOf(contents, findFs(ann, contents))), nodeOk);
    // /b is known only from the base and is still active, /c comes from the newer set, and /a was
    // deleted between the two and is shown as inactive.
    EXPECT_EQ(ann.texts(vb::BackQryRespEnhanced3::ll), "/b /c /a ");
    EXPECT_EQ(ann.texts(vb::BackQryRespEnhanced3::state), "1 1 2 ");
}

TEST_F(NodeBackupSets, StayWhileOneIsInUseThatBuildsOnThem)
{
    backUp({{"/a", randomBytes(10)}});
    generate();
    const std::string base = set.high;
    clockJump(1);
    backUp({{"/b", randomBytes(10)}});
    // Drops the earlier messages, so that the success of the first set does not count for the
    // second.
    server.forget();
    generate("base=weekly");
    {
        TmTxn reader(HERE);
        // Only the newer set is locked. Its base is refused all the same, because the newer one is
        // not complete without it.
        ASSERT_EQ(imLockObjSet(reader, set.high, LockMode::shared), imOk);
        EXPECT_EQ(smExecuteCommand({serverConsole, "delete backupset ann " + base, 200, [](std::string_view) {}}),
                  RC_INUSE);
    }
    command("query backupsetcontents ann " + base);
    command("query backupsetcontents ann " + set.high);
}

TEST_F(NodeBackupSets, HaveWholeGroups)
{
    keepContents();
    const auto add = [](const char* name, std::uint32_t roles, ImState state = ImState::active) {
        BackupObject file{idOf("ANN"), 1, state, ImObject::file, "/dir", name};
        file.inserted = localDate();
        if (state == ImState::inactive) file.deactivated = file.inserted;
        // Without a role the field stays unset, which is not the same as setting it to 0.
        if (roles) file.groupMap = roles;
        return store(file);
    };
    const std::uint64_t old = add("/z", imPeerLeader), unchanged = add("/b", imPeerMember);
    join(unchanged, old);
    clockJump(1);
    generateWithContents();
    const std::uint64_t base = set.id;
    clockJump(1);
    // /x is a member of the group of /y and leads a group itself, so one group lies inside
    // another.
    const std::uint64_t leader = add("/y", imPeerLeader), inner = add("/x", imPeerLeader | imPeerMember);
    join(inner, leader);
    // /b has not changed since the first set and is only in the base. The new group still has to
    // list it, so the two tables must be searched together.
    join(unchanged, inner);
    join(add("/a", imPeerMember, ImState::inactive), leader);
    add("/a", 0); // replaces the member, but not in the group
    clockJump(1);
    generateWithContents("base=weekly");
    NodeClient ann = enter({.name = "ANN"});
    const std::uint32_t contents = load(ann, 0, base);
    const auto members = [&](std::uint64_t of) {
        using namespace vb::BackQryGroups;
        VerbBuilder question(VB_BackQryGroups);
        // With version 2 the handle is used, and the members come from the loaded tables.
        question.set(version, 2).set(groupType, 2).set(groupLeaderId, of).set(tocHandle, contents);
        EXPECT_EQ(ann.ask(question), nodeOk);
        return ann.texts(vb::BackQryRespEnhanced3::ll);
    };
    EXPECT_EQ(members(leader), "/x /a ");
    EXPECT_EQ(members(inner), "/b ");
    EXPECT_EQ(members(old), "/b ");
}

TEST_F(NodeBackupSets, GetAnotherTableOfContentsWhenTheirsIsDamaged)
{
    const auto contentsOfSet = [this] {
        TmTxn txn(HERE);
        std::uint64_t id = 0;
        // Returns 0 if the set has no table that can be found, so a damaged but present one can be
        // compared with its successor.
        return imGetSetContents(txn, set.node, set.id, id) != imOk ? 0 : id;
    };
    backUp({{"/a", randomBytes(10)}});
    keepContents();
    generateWithContents();
    deleteAll();
    for (const auto& entry : std::filesystem::directory_iterator(server.folder / "home")) {
        std::string bytes;
        if (entry.path().extension() != ".BFS" || fileReadAll(entry.path(), bytes)) continue;
        // The node's files are deleted from the pool by now, so the change hits what is kept there
        // for the table of contents. Volumes without this text are left alone.
        if (const std::size_t at = bytes.find("KVSNAS"); at != bytes.npos) changeByte(entry.path(), at);
    }
    const std::uint64_t damaged = contentsOfSet();
    NodeClient ann = enter({.name = "ANN"});
    EXPECT_EQ(load(ann), 0u);
    EXPECT_TRUE(server.says(TOC_READ_FAILED_INTEGRITY));
    command("generate backupsettoc ann " + set.high);
    EXPECT_NE(contentsOfSet(), damaged);
    EXPECT_NE(load(ann), 0u);
    EXPECT_EQ(smExecuteCommand({serverConsole, "generate backupsettoc ann " + set.high, 200, [](std::string_view) {}}),
              RC_SYNTAX); // the set already has a table of contents

    command("delete backupset ann *");
    TmTxn txn(HERE);
    TbRc rc;
    // Every row that is still there is reported as a failure by its name. Deleting the set must
    // also take its tables of contents with it.
    for (const BackupObject& row : backupObjects.scan(txn, rc, idOf("ANN"))) ADD_FAILURE() << row.low;
}

TEST_F(NodeBackupSets, GetTheRestOfTheirTableOfContentsWhenItCanBeRead)
{
    const std::size_t inData = 262'144 + 20'000;
    keepContents();
    backUp({{"/a", randomBytes(40'000)}, {"/b", randomBytes(7)}});
    generate("toc=no");
    const auto listed = [this](AdmRc answer) {
        const CommandRun run{serverConsole, "generate backupsettoc ann " + set.high, 200, [](std::string_view) {}};
        EXPECT_EQ(smExecuteCommand(run), answer);
        NodeClient ann = enter({.name = "ANN"});
        // The command may fail and still leave a table, so the number of files in it is checked
        // together with the return code.
        const std::uint32_t contents = load(ann);
        EXPECT_EQ(ann.ask(queryOf(contents, findFs(ann, contents))), nodeOk);
        return ann.answers.size();
    };
    changeByte(volumes.names[0], inData);
    // The changed byte makes /a unreadable. The command reports the error, but the table is kept
    // with the one file that could be read.
    EXPECT_EQ(listed(RC_IOERROR), 1u);
    changeByte(volumes.names[0], inData);
    // The byte is back in place. A table already exists from the first attempt, but it was
    // incomplete, so the command may run again and now lists both files.
    EXPECT_EQ(listed(RC_OK), 2u);
    backUp({{"/c", randomBytes(7)}});
    server.forget();
    generate("toc=no base=weekly"); // nothing is missing in the set itself
}

TEST_F(NodeBackupSets, HoldImagesWithWhatHasChangedSince)
{
    keepContents(); // sets of images need a table of contents
    const Date now = localDate(), then = addDays(now, -5);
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
        TmTxn txn(HERE);
        // The image consists of its leader and two parts. They must be linked as a group, or the
        // set could not know which parts belong to the image.
        ASSERT_EQ(imSetGroupMembers(txn, {any.node, any.fs, id}, part, image, ImGroup::peer), imOk);
        ASSERT_EQ(txn.end(), tmOk);
    }
    // The image is five days old. A file from the day before it is already in the image and stays
    // out of the set, while one from the day after must be added.
    add(ImObject::file, "/older", addDays(then, -1));
    add(ImObject::file, "/younger", addDays(then, 1));
    BackupObject gone = any;
    gone.state = ImState::inactive;
    gone.low = "/gone";
    gone.inserted = addDays(then, -1);
    // This file existed when the image was made and was deleted two days later, so the set has to
    // say that it is gone.
    gone.deactivated = addDays(then, 2);
    store(gone);
    EXPECT_EQ(enter({.name = "ANN"}).change(newFs("/other")), nodeOk);
    BackupObject withoutImage = any;
    // The second filespace has a file but no image, so nothing of it may appear in the set.
    withoutImage.fs = 2;
    store(withoutImage);
    generate("datatype=image");

    std::string all;
    BfSetInput input(pvrFindDevClass("FILES"), volumes.names, set.retention.number());
    std::vector<std::byte> bytes;
    EXPECT_EQ(input.open(), ssOk);
    while (input.next(bytes) == ssOk) {
        const Verb verb(bytes);
        if (verb.code() == VB_ObjectInsNorm)
            all += std::to_string(verb[vb::ObjectInsNorm::objType]) + std::string(verb[vb::ObjectInsNorm::ll]) +
                   (verb[vb::ObjectInsNorm::state] == 2 ? " (gone) " : " ");
    }
    // The filespace comes first, then the image with its two parts, and last what has changed
    // since. Neither /older nor the second filespace appears.
    EXPECT_EQ(all, "8 6/image 15/image 16/image 1/gone (gone) 1/younger ");
    server.forget();
    generate("datatype=image base=weekly basedatatype=image");
}
