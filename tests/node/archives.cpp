// Clients query, change and delete their archives and migrated files.
#include "bitfile/bfquery.h"
#include "inventory/imaccess.h"
#include "inventory/imobjectset.h"
#include "kernel/pattern.h"
#include "node/nodefixture.h"
#include "platform/pointcontrol.h"
#include "policy/policy.h"
#include "process/process.h"
#include "storage/ss.h"
#include "support/objects.h"

// A pattern of this single character matches every value, so a query with it leaves that field
// open.
static const std::string any(1, anyCharacters);

// Most tests put objects straight into the database and then act as two nodes: `client` is ANN,
// who owns them, and BOB is the stranger whose requests show where access ends.
class ArchiveRequests : public NodeRequests
{
protected:
    // Stores an archive without a client session and returns its object number. Only the names and
    // the owner vary; the tests rely on the fixed description "first".
    std::uint64_t add(const char* low, const std::string& high = "/dir/", const char* owner = "joe") const
    {
        ArchiveObject archive{ann, fs, ImObject::file, high, low, 1};
        archive.owner = owner;
        archive.description = "first";
        archive.info = "info";
        archive.managementClass = pmDefaultClass;
        archive.retention = localDate();
        return store(archive);
    }
    // Finds all archives of the node in its file space unless narrowed by name. The end dates lie
    // at `foreverDate`, so neither insertion nor expiry excludes anything.
    VerbBuilder question(const std::string& node = "ANN", const std::string& high = any,
                         const std::string& low = any) const
    {
        using namespace vb::ArchQry;
        VerbBuilder verb(VB_ArchQry);
        // The parameter `node` hides the field of that name, so the field has to be written with
        // its namespace.
        verb.set(vb::ArchQry::node, node).set(fsId, fs).set(objType, 5).set(hl, high).set(ll, low);
        verb.set(owner, any).set(description, any).set(insertTo, foreverDate).set(expireTo, foreverDate);
        return verb;
    }

    // Lets the other node read archives of ANN whose low-level name matches, in any folder and of
    // any owner.
    void letRead(const char* other, const std::string& low) const
    {
        AccessRule rule{
            .node = ann, .copy = ImCopy::archive, .high = any, .low = low, .accessNode = other, .accessOwner = any};
        TmTxn txn(HERE);
        EXPECT_EQ(imAddAuthRule(txn, rule), imOk);
        EXPECT_EQ(txn.end(), tmOk);
    }

    // Members are initialized in the order of their declaration, and `fs` needs `ann`, so keep
    // this order.
    NodeClient client = enter({.name = "ANN"});
    const std::uint32_t ann = idOf("ANN");
    const std::uint32_t fs = addHome(ann);
};

TEST_F(ArchiveRequests, FindArchives)
{
    const std::string longName = std::string(5000, 'x') + "/";
    const std::uint64_t first = add("a");
    add("b");
    add("c", longName);
    EXPECT_EQ(client.ask(question()), nodeOk);
    EXPECT_EQ(client.texts(vb::ArchQryResp::ll), "c a b ");
    EXPECT_EQ(client.answers[0][vb::ArchQryResp::hl], longName);
    EXPECT_EQ(client.answers[1][vb::ArchQryResp::objId], first);
    EXPECT_EQ(client.texts(vb::ArchQryResp::objType), "1 1 1 ");
    EXPECT_EQ(client.ask(question("ANN", any, "b")), nodeOk);
    EXPECT_EQ(client.texts(vb::ArchQryResp::ll), "b ");
    EXPECT_EQ(client.ask(question("ANN", any, "d")), nodeNotFound);
    EXPECT_EQ(client.ask(question("NOBODY")), nodeNoNode);

    // With these functions BOB gets his answers in another layout, which is why they are read
    // through `ArchQryRespEnhanced2` below.
    NodeClient bob = enter({.name = "BOB", .functions = testFunctions({canPlainCompression, 9})});
    VerbBuilder descriptions(VB_ArchDescQry);
    descriptions.set(vb::ArchDescQry::node, "ANN").set(vb::ArchDescQry::description, any);
    // Without a rule the answer is the same as for a query that matches nothing, so BOB does not
    // learn that ANN has archives.
    EXPECT_EQ(bob.ask(question()), nodeNotFound);
    EXPECT_EQ(bob.ask(descriptions), nodeNotFound);
    // The rule covers "b" alone, so of the three archives just this one appears.
    letRead("BOB", "b");
    EXPECT_EQ(bob.ask(question()), nodeOk);
    EXPECT_EQ(bob.texts(vb::ArchQryRespEnhanced2::ll), "b ");
    EXPECT_EQ(bob.texts(vb::ArchQryRespEnhanced2::retentionRuns), "1 ");
    EXPECT_EQ(bob.texts(vb::ArchQryRespEnhanced2::held), "1 ");
}

TEST_F(ArchiveRequests, KeepAllThatAClientMaySend)
{
    const auto longest = [](std::size_t size) { return std::string(size, 'x'); };
    const std::string info = longest(1536);
    {
        using namespace vb::ArchIns;
        VerbBuilder insert(VB_ArchIns);
        // The folder, name, owner and description are filled to the length that the test expects
        // to be accepted, all in one request.
        insert.set(fsId, fs).set(objType, 1).set(hl, longest(1024)).set(ll, longest(256)).set(owner, longest(64));
        insert.set(mgmtClassId, pmDefaultClass).set(description, longest(255));
        EXPECT_EQ(client.change(insert.set(objInfo, std::as_bytes(std::span(info)))), nodeOk);
    }
    EXPECT_EQ(client.ask(question()), nodeOk);
    // `at` throws if there was no answer, where an index would read past the end. The information
    // is then compared whole, so a shortened copy fails.
    const std::span<std::byte> told = client.answers.at(0)[vb::ArchQryResp::objInfo];
    EXPECT_EQ(std::string(reinterpret_cast<const char*>(told.data()), told.size()), info);
}

TEST_F(ArchiveRequests, ChangeOnlyWhatIsTheirs)
{
    const std::uint64_t id = add("a"), other = add("b");
    // These helpers only build requests. The same one can thus be sent by BOB, who must be
    // refused, and by ANN, who may do it.
    const auto remove = [](std::uint64_t object) { return VerbBuilder(VB_ArchDel).set(vb::ArchDel::objId, object); };
    const auto rename = [this](std::uint64_t object, std::string_view high) {
        using namespace vb::ArchRename;
        return VerbBuilder(VB_ArchRename)
            .set(fsId, fs)
            .set(objType, 1)
            .set(objId, object)
            .set(newHl, high)
            .set(newLl, "n");
    };
    const auto update = [](std::uint64_t object) {
        using namespace vb::ArchUpd;
        return VerbBuilder(VB_ArchUpd).set(objId, object).set(updateFlags, 5).set(owner, "tom").set(description, "2");
    };
    NodeClient bob = enter({.name = "BOB"});
    // A stranger is refused each time, but with a different reason for the update than for
    // deleting and renaming.
    for (const VerbBuilder& verb : {remove(id), rename(id, "/dir/"), update(id)})
        EXPECT_EQ(bob.change(verb), verb.code() == VB_ArchUpd ? nodeMayNotDelete : nodeNotAuthorized);
    // This name is refused as a folder even to the owner of the archive.
    EXPECT_EQ(client.change(rename(id, "$$OBJ_NMT$$")), nodeBadRequest);
    // Both changes go in one transaction. The update names the archive by its number, so it still
    // finds it after the renaming.
    EXPECT_EQ(client.change({rename(id, "/new/"), update(id)}), nodeOk);
    EXPECT_EQ(client.ask(question("ANN", "/new/")), nodeOk);
    EXPECT_EQ(client.texts(vb::ArchQryResp::owner) + client.texts(vb::ArchQryResp::description), "tom 2 ");

    // The setting applies to ANN's own archives as well, and it takes effect in the session that
    // is already open.
    command("update node ann archdelete=no");
    EXPECT_EQ(client.change(remove(id)), nodeMayNotDelete);
    command("update node ann archdelete=yes");
    // One request serves several kinds of objects: with 10 it is used for archives and with 11 for
    // backups.
    const auto removeAny = [](std::uint8_t repository, std::uint64_t object) {
        return VerbBuilder(VB_ObjectDel).set(vb::ObjectDel::repository, repository).set(vb::ObjectDel::objId, object);
    };
    EXPECT_EQ(client.change({remove(id), removeAny(10, other)}), nodeOk);
    EXPECT_EQ(client.ask(question()), nodeNotFound);
    BackupObject backup{ann, fs, ImState::active, ImObject::file, "/dir/", "a", 1};
    const std::uint64_t stored = store(backup);
    // The stranger fails on ownership, the owner on the missing right, so the two reasons differ.
    EXPECT_EQ(bob.change(removeAny(11, stored)), nodeNotAuthorized);
    EXPECT_EQ(client.change(removeAny(11, stored)), nodeMayNotDelete); // without the right to delete backups
    EXPECT_EQ(client.change(removeAny(12, stored)), nodeInternal);

    // The field takes raw bytes, so the number has to be put in big-endian order by hand.
    const std::uint64_t volume = bytes::big(stored);
    const auto ids = std::as_bytes(std::span(&volume, 1));
    EXPECT_EQ(bob.change(VerbBuilder(VB_VirtVolDel).set(vb::VirtVolDel::objIds, ids)), nodeBadRequest);
}

// Clients that retrieve many archives sort them by the place of their data.
TEST_F(ArchiveRequests, TellWhereTheirDataLies)
{
    // With a single scratch volume all objects end up on the same one, so their places can be
    // compared. Archives and migrated files are both directed to this pool, and the policy set
    // must be activated before that counts.
    command("define devclass files devtype=file directory=" + server.folder.path());
    command("define stgpool filepool files maxscratch=1");
    command("update copygroup standard standard standard type=archive destination=filepool");
    command("update mgmtclass standard standard standard spacemgtechnique=automatic migrequiresbkup=no "
            "migdestination=filepool");
    command("activate policyset standard standard");
    const std::vector<std::byte> data(5000, std::byte{1});
    FunctionMap functions = newClient;
    functions.set(takesWholeOrder);
    NodeClient newer = enter({.name = "ANN", .functions = functions});
    // The order of storing is archive a, file a, archive b, file b, each in its own transaction.
    // Within either kind, "b" therefore lies behind "a".
    for (const char* const name : {"a", "b"}) {
        VerbBuilder archive(VB_ArchInsNorm), migrate(VB_MigrIns);
        archive.set(vb::ArchInsNorm::filespace, "/home")
            .set(vb::ArchInsNorm::objType, 1)
            .set(vb::ArchInsNorm::ll, name);
        archive.set(vb::ArchInsNorm::size, data.size()).set(vb::ArchInsNorm::version, 2);
        migrate.set(vb::MigrIns::fsId, fs).set(vb::MigrIns::extObjId, std::as_bytes(std::span(name, 1)));
        migrate.set(vb::MigrIns::mgmtClassId, pmDefaultClass).set(vb::MigrIns::size, data.size());
        for (const VerbBuilder& verb : {archive, migrate}) {
            EXPECT_TRUE(client.send(VB_BeginTxn) && client.send(verb) && client.sendObject(data));
            EXPECT_EQ(client.endTxn(), nodeOk);
        }
    }
    // The first place must be above zero as well, because zero is what a client gets that did not
    // ask for places.
    const auto rises = [](auto first, auto second) { return first > 0 && second > first; };
    EXPECT_EQ(client.ask(question().set(vb::ArchQry::wantOrder, 1)), nodeOk);
    // Ends the test here if an answer is missing, since the next line takes the addresses of two.
    ASSERT_EQ(client.answers.size(), 2u);
    const Verb *one = &client.answers[0], *two = &client.answers[1];
    EXPECT_EQ((*one)[vb::ArchQryResp::mediaClass], 0x20);
    EXPECT_TRUE(rises((*one)[vb::ArchQryResp::retrieveOrder], (*two)[vb::ArchQryResp::retrieveOrder]));
    EXPECT_EQ(newer.ask(VerbBuilder(VB_MigrQryAll).set(vb::MigrQryAll::fsId, fs).set(vb::MigrQryAll::wantOrder, 1)),
              nodeOk);
    ASSERT_EQ(newer.answers.size(), 2u);
    one = &newer.answers[0], two = &newer.answers[1];
    namespace New = vb::MigrQryRespEnhanced2;
    EXPECT_EQ((*one)[New::mediaClass], 0x20);
    // In this layout the place is split over several fields: the first has to be set, and the
    // second must rise from "a" to "b".
    EXPECT_TRUE((*one)[New::retrieveOrder0] && rises((*one)[New::retrieveOrder1], (*two)[New::retrieveOrder1]));
    EXPECT_EQ(client.ask(question()), nodeOk); // without `wantOrder`
    EXPECT_EQ(client.answers[0][vb::ArchQryResp::retrieveOrder], 0u);
}

TEST_F(ArchiveRequests, FindBackupSets)
{
    // The two sets differ in kind: WEEKLY belongs to a file space, while IMAGES has another data
    // type and a list of contents. Each filter below can therefore pick out one of them.
    ImObjectSet sets[] = {{.name = "WEEKLY", .description = "all", .date = localDate(), .container = 1001},
                          {.name = "IMAGES", .date = localDate(), .container = 1002, .hasContents = true}};
    sets[0].nodes = {{.node = ann, .id = 1001, .filespace = "/home", .filespaces = {{"/home", fs}}}};
    sets[1].nodes = {{.node = ann, .id = 1002, .data = 2}};
    for (const ImObjectSet& set : sets) {
        TmTxn txn(HERE);
        EXPECT_EQ(imInsertObjectSet(txn, set), imOk);
        EXPECT_EQ(txn.end(), tmOk);
    }
    // Returns the reason and the names found as one text, such as "0 WEEKLY ". The data type 255
    // accepts both sets, and `tocOnly` keeps those with contents.
    const auto ask = [](NodeClient& who, std::uint8_t data, bool onlyWithContents, const std::string& name = any) {
        using namespace vb::ObjectSetQuery;
        VerbBuilder verb(VB_ObjectSetQuery);
        verb.set(version, 2).set(vb::ObjectSetQuery::node, "ANN").set(owner, any).set(setName, name).set(objType, 255);
        verb.set(description, any).set(insertTo, foreverDate).set(expireTo, foreverDate).set(dataType, data);
        const int reason = who.ask(verb.set(tocOnly, onlyWithContents));
        return std::to_string(reason) + " " + who.texts(vb::ObjectSetInsNorm::setName);
    };
    NodeClient bob = enter({.name = "BOB"});
    EXPECT_EQ(ask(client, 255, false), "0 IMAGES WEEKLY ");
    EXPECT_EQ(ask(client, 0, false), "0 WEEKLY ");
    EXPECT_EQ(client.answers[0][vb::ObjectSetInsNorm::filespaces], "/home");
    EXPECT_EQ(ask(client, 255, true), "0 IMAGES ");
    EXPECT_EQ(ask(client, 255, false, "OTHER"), "42 ");
    // BOB gets the same reason as for a name that does not exist.
    EXPECT_EQ(ask(bob, 255, false), "42 ");
    const auto holding = [](std::string_view filespace) {
        using namespace vb::ObjectSetforFSQuery;
        return VerbBuilder(VB_ObjectSetforFSQuery)
            .set(vb::ObjectSetforFSQuery::node, "ANN")
            .set(vb::ObjectSetforFSQuery::filespace, filespace);
    };
    EXPECT_EQ(client.ask(holding("/home")), nodeOk);
    EXPECT_EQ(client.texts(vb::ObjectSetInsNorm::setName), "WEEKLY ");
    EXPECT_EQ(client.ask(holding("/other")), nodeNoSet);
    {
        // The set holds the number of the file space beside its old name. After the renaming it
        // must be found under the new name and no longer under the old one.
        TmTxn txn(HERE);
        EXPECT_EQ(imUpdateFsName(txn, ann, fs, "/other"), imOk);
        EXPECT_EQ(txn.end(), tmOk);
    }
    EXPECT_EQ(client.ask(holding("/other")), nodeOk);
    EXPECT_EQ(client.ask(holding("/home")), nodeNoSet);
}

TEST_F(ArchiveRequests, FindDescriptionsOnceTheArchivesAreSorted)
{
    add("a");
    VerbBuilder verb(VB_ArchDescQry);
    using namespace vb::ArchDescQry;
    verb.set(vb::ArchDescQry::node, "ANN").set(description, "first").set(owner, any).set(dateTo, foreverDate);
    // Runs one query to its end. The server may ask in between whether it shall sort the archives
    // first; 1 agrees and 2 declines. The result lists descriptions and file spaces, followed by
    // the reason.
    const auto ask = [&](NodeClient& who, std::uint8_t answerToConfirm) {
        std::string texts;
        EXPECT_TRUE(who.send(VB_BeginTxn) && who.send(verb));
        for (;;) {
            const Verb answer = who.receive();
            if (!answer || answer.code() == VB_EndTxn) return texts + std::to_string(answer[vb::EndTxn::reason]);
            if (answer.code() == VB_ArchDescQryResp)
                texts += std::string(answer[vb::ArchDescQryResp::description]) + " " +
                         std::string(answer[vb::ArchDescQryResp::fsName]) + " ";
            else if (answer.code() == VB_Confirm)
                who.send(VerbBuilder(VB_ConfirmResp).set(vb::ConfirmResp::status, answerToConfirm));
        }
    };
    // Declining is no error: the query ends with reason 0 but without any description.
    EXPECT_EQ(ask(client, 2), "0");
    // Must be set before the query that starts the process; otherwise the process could be over
    // before the other thread finds it.
    pointHold("proc.begins");
    // A second thread is needed because `ask` blocks while the server sorts. It waits until the
    // process is held at its start, cancels it, and then lifts the hold so that the process can go
    // on and notice.
    std::thread operatorOfServer([] {
        ProcInfo process;
        EXPECT_TRUE(pointAwait("proc.begins") && procNextInfo(1, process));
        EXPECT_EQ(process.name, "CONVERT ARCHIVE");
        EXPECT_EQ(procCancelProcess(process.number), procOk);
        pointsForget();
    });
    // The cancelled process makes the query fail, and nothing counts as sorted afterwards, as
    // BOB's next query shows.
    EXPECT_EQ(ask(client, 1), std::to_string(nodeUnavailable));
    // Joining also matters for the thread object, whose destructor would end the program if it
    // were still joinable.
    operatorOfServer.join();
    NodeClient bob = enter({.name = "BOB"});
    letRead("BOB", any);
    EXPECT_EQ(ask(bob, 2), "0");
    // Once BOB agrees, the archives of ANN are sorted for everybody, not just for his query.
    EXPECT_EQ(ask(bob, 1), "first /home 0");
    EXPECT_EQ(ask(client, 2), "first /home 0"); // the client is not asked again
}

TEST_F(ArchiveRequests, ReachMigratedFilesOnlyAsTheNodeItself)
{
    const auto block = [](std::string_view text) { return std::as_bytes(std::span(text)); };
    {
        TmTxn txn(HERE);
        // Migrated files are known in three tables, tied together by the external number "x1" and
        // the object number 77. The test fills all three itself, since no client sends any data
        // here.
        SpaceManagedObject file{ann, fs, ImState::active, "x1", 77, localDate()};
        file.name = "/home/a";
        EXPECT_EQ(spaceManagedObjects.insert(txn, file), 0);
        EXPECT_EQ(externalIds.insert(txn, {"x1", ann, fs}), 0);
        EXPECT_EQ(storedObjects.insert(txn, {77, ImCopy::spaceManaged, ann, fs, ImObject::file, "x1", "/home/a"}), 0);
        EXPECT_EQ(txn.end(), tmOk);
    }
    const VerbBuilder all = VerbBuilder(VB_MigrQryAll).set(vb::MigrQryAll::fsId, fs);
    const auto item = [&](std::string_view id) {
        return VerbBuilder(VB_MigrQryItem).set(vb::MigrQryItem::extObjId, block(id));
    };
    const auto update = [&] {
        using namespace vb::MigrUpd;
        return VerbBuilder(VB_MigrUpd)
            .set(fsId, fs)
            .set(extObjId, block("x1"))
            .set(updateFlags, 2)
            .set(alias, "/home/b");
    };
    const auto remove = [&] {
        return VerbBuilder(VB_MigrDel).set(vb::MigrDel::fsId, fs).set(vb::MigrDel::extObjId, block("x1"));
    };
    NodeClient bob = enter({.name = "BOB"});
    // A query for all files finds nothing for BOB, whereas asking for one by its external number
    // is refused outright.
    EXPECT_EQ(bob.ask(all), nodeNotFound);
    EXPECT_EQ(bob.ask(item("x1")), nodeNotAuthorized);
    // Any refusal will do here. That the file survived is shown by the owner's requests that
    // follow.
    EXPECT_NE(bob.change(remove()), nodeOk);
    EXPECT_EQ(client.ask(item("x2")), nodeNotFound);
    EXPECT_EQ(client.change(update()), nodeOk);
    EXPECT_EQ(client.ask(item("x1")), nodeOk);
    EXPECT_EQ(client.texts(vb::MigrQryResp::alias), "/home/b ");
    EXPECT_EQ(client.ask(all), nodeOk);
    EXPECT_EQ(client.answers.size(), 1u);
    EXPECT_EQ(client.change(remove()), nodeOk);
    EXPECT_EQ(client.ask(all), nodeNotFound);
}

TEST_F(ArchiveRequests, MigrateFilesAndRecallThem)
{
    const auto block = [](std::string_view text) { return std::as_bytes(std::span(text)); };
    // Formatting goes on in the background, so the test waits for that process before it sends
    // data to the pool.
    command("define volume spacemgpool migrated.vol formatsize=2");
    EXPECT_TRUE(untilTrue([] { return !procIsRunning("DEFINE VOLUME"); }));
    // Migration is switched on, and a file may be migrated without a backup, as there is none
    // here.
    command("update mgmtclass standard standard standard spacemgtechnique=automatic migrequiresbkup=no");
    command("activate policyset standard standard");
    std::vector<std::byte> data(300'000);
    // The second term shifts the pattern every 251 bytes, so it does not repeat after 256: byte 0
    // is 0 and byte 256 is 1. A part taken from a wrong offset is thus noticed.
    for (std::size_t i = 0; i < data.size(); i++) data[i] = static_cast<std::byte>(i * 7 + i / 251);
    {
        using namespace vb::MigrIns;
        VerbBuilder insert(VB_MigrIns);
        insert.set(fsId, fs).set(extObjId, block("x1")).set(mgmtClassId, pmDefaultClass).set(size, data.size());
        insert.set(alias, "/home/a");
        EXPECT_TRUE(client.send(VB_BeginTxn) && client.send(insert) && client.sendObject(data));
        EXPECT_EQ(client.endTxn(), nodeOk);
    }
    BfOccupancies found;
    StoragePool pool{"SPACEMGPOOL"};
    {
        TmTxn txn(HERE);
        EXPECT_EQ(ssFindPool(txn, pool), ssOk);
        EXPECT_EQ(bfQueryOccupancy(txn, ann, {pool.id}, found), bfOk);
    }
    EXPECT_EQ(found.count(imGroupOf(ImCopy::spaceManaged, fs)), 1u) << "it is kept apart from the backups";
    // Offset and length both zero recall the whole file with the plain verb; anything else uses
    // the partial one. Returns the result and the data. A failed recall is told by the result in
    // the end verb, while the transaction itself still ends with `nodeOk`.
    const auto recall = [&](TestClient& who, std::string_view id, std::uint64_t offset, std::uint64_t length) {
        using namespace vb::MigrRtrvPartial;
        const bool isWhole = !offset && !length;
        VerbBuilder verb(isWhole ? VB_MigrRtrv : VB_MigrRtrvPartial);
        verb.set(extObjId, block(id));
        if (!isWhole) verb.set(rangeOffset, offset).set(rangeLength, length);
        EXPECT_TRUE(who.send(VB_BeginTxn) && who.send(verb));
        EXPECT_EQ(who.receive().code(), VB_MigrBeginData);
        std::vector<std::byte> received;
        if (isWhole) received = who.receiveObject();
        Verb end = who.receive();
        // Parts arrive in verbs of their own, as many as are needed, and the header of each is cut
        // off. After a whole file the end verb comes at once and the loop does not run.
        for (; end.code() == VB_PartialObjData; end = who.receive()) {
            const auto piece = end.bytes().subspan(shortVerbHeader);
            received.insert(received.end(), piece.begin(), piece.end());
        }
        EXPECT_EQ(end.code(), VB_MigrEndData);
        const int result = end[vb::MigrEndData::result];
        EXPECT_EQ(who.receive()[vb::EndTxn::reason], nodeOk);
        return std::pair(result, received);
    };
    const auto part = [&data](std::size_t offset, std::size_t length) {
        return std::vector(data.begin() + static_cast<long>(offset), data.begin() + static_cast<long>(offset + length));
    };
    EXPECT_TRUE(recall(client, "x1", 0, 0) == std::pair(0, data));
    // Only a client that declares this function may recall parts, so a second session of the same
    // node is opened for it.
    FunctionMap functions = newClient;
    functions.set(takesParts);
    NodeClient newer = enter({.name = "ANN", .functions = functions});
    EXPECT_TRUE(recall(newer, "x1", 1000, 70'000) == std::pair(0, part(1000, 70'000)));
    // Length 0 with an offset means up to the end: 300,000 - 299,000 leaves 1000 bytes.
    EXPECT_TRUE(recall(newer, "x1", 299'000, 0) == std::pair(0, part(299'000, 1000)));
    EXPECT_EQ(recall(client, "x2", 0, 0).first, nodeNotFound);
    NodeClient bob = enter({.name = "BOB"});
    EXPECT_EQ(recall(bob, "x1", 0, 0).first, nodeNotAuthorized);
    EXPECT_EQ(client.change(VerbBuilder(VB_MigrDel).set(vb::MigrDel::fsId, fs).set(vb::MigrDel::extObjId, block("x1"))),
              nodeOk);
    EXPECT_EQ(recall(client, "x1", 0, 0).first, nodeNotFound);
    // Has to come last, because the server gives this client no further answer after the verb.
    EXPECT_TRUE(client.send(VB_BeginTxn) && client.send(VB_MigrRtrvPartial));
    EXPECT_FALSE(client.receive()) << "this client knows no parts";
}

TEST_F(ArchiveRequests, KeepTheirVolumeAsLongAsThemselves)
{
    // The archive is stored by a client that knows retention, into a pool whose volumes are
    // reclaimed by their retention. The copy group keeps archives for 500 days, and the volume
    // must not be reclaimed earlier.
    command("set archiveretentionprotection on");
    command("define devclass files devtype=file directory=" + server.folder.path());
    command("define stgpool worm files maxscratch=1 reclamationtype=snaplock");
    command("update copygroup standard standard standard type=archive destination=worm retver=500");
    command("activate policyset standard standard");
    FunctionMap functions = newClient;
    functions.set(canRetention);
    NodeClient newer = enter({.name = "ANN", .functions = functions});
    const std::vector<std::byte> data(5000, std::byte{1});
    namespace V = vb::ArchInsNorm;
    VerbBuilder archive(VB_ArchInsNorm);
    archive.set(V::version, 2).set(V::filespace, "/home").set(V::objType, 1).set(V::ll, "a");
    archive.set(V::mgmtClass, "STANDARD").set(V::size, data.size());
    EXPECT_TRUE(newer.send(VB_BeginTxn) && newer.send(archive) && newer.sendObject(data));
    EXPECT_EQ(newer.endTxn(), nodeOk);

    TbRc rc;
    int days = 0;
    TmTxn txn(HERE);
    // Volumes without a sequential status are passed over. If none has one, `days` stays 0 and the
    // test fails.
    for (const PoolVolume& volume : poolVolumes.scan(txn, rc)) {
        VolumeStatus status;
        // The later date comes first: a reclaim date 500 days ahead gives 500.
        if (ssGetVolumeStatus(txn, volume, status) == ssOk && status.sequential)
            days = daysBetween(status.sequential->beginReclaim, localDate());
    }
    EXPECT_EQ(days, 500);
}
