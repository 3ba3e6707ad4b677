// Restores without a query.
#include "inventory/imrestore.h"

#include "db/db.h"
#include "db/tm_private.h"
#include "inventory/imrestorerows.h"
#include "kernel/options.h"
#include "kernel/pattern.h"
#include "messages/bitfile.h"
#include "messages/inventory.h"
#include "messages/session.h"
#include "messages/storage.h"
#include "node/nodefixture.h"
#include "platform/clock.h"
#include "platform/pointcontrol.h"
#include "process/process.h"
#include "support/objects.h"

// Checks restores that a client asks for in one request and that the server then sends in
// transactions, each waiting for the client's vote. RestoreClient gathers what arrives and can
// stop before a vote, which leaves a restore open; NodeRestores fills the inventory and reads the
// server's table of restores. Many tests follow one path: stop or leave, wait for `isInterrupted`,
// then send a request with the stamp the client got, which continues the restore or, with restart
// mode 2, ends it. Objects that were not confirmed are sent again, and the counts of received
// files rest on that.
static FunctionMap functionsOf(bool isNew)
{
    FunctionMap map = newClient;
    map.set(canUserId, isNew);
    map.set(knowsProgress, isNew);
    map.set(takesLongPaths, isNew);
    return map;
}

// What is gathered here adds up over all restores of one client. Nothing is cleared between calls,
// so a test that compares totals uses a new client or counts the earlier ones in.
class RestoreClient : public TestClient
{
public:
    explicit RestoreClient(Connection connection, bool isNew = true, const std::string& name = "ANN",
                           const std::string& owner = "")
        : TestClient(std::move(connection))
    {
        constexpr int onlyNode = 102;
        EXPECT_EQ(signOn({.name = name, .functions = functionsOf(isNew), .owner = owner}), signOnAccepted);
        if (isNew)
            EXPECT_EQ(proveBoth("secret", ""), onlyNode);
        else
            EXPECT_EQ(prove("secret"), AuthVerdict::accepted);
    }

    // Confirms at most `transactions`. Returns the server's result; -1: the restore has not ended.
    int restore(VerbBuilder request, unsigned transactions = UINT_MAX)
    {
        return send(std::move(request)) ? goOn(transactions) : -1;
    }
    bool confirm() { return send(VerbBuilder(VB_EndTxnResp).set(vb::EndTxnResp::vote, 1)); }
    // Reads verbs until the restore ends or `transactions` votes are given. The next VB_EndTxn is
    // then left unanswered, so with groups of four objects and a limit of 1 the client has
    // received 8, of which 4 are confirmed. After that -1, `confirm` gives the missing vote and
    // another `goOn` reads on. A lost session gives -1 as well.
    int goOn(unsigned transactions = UINT_MAX)
    {
        std::string name;
        for (Verb verb = receive(); verb; verb = receive()) {
            switch (verb.code()) {
            case VB_RestoreObjectInfo:
                stamp = verb[vb::RestoreObjectInfo::restartTime];
                break;
            case VB_BackInsNormEnhanced:
                name = std::string(verb[vb::BackInsNormEnhanced::hl]) + std::string(verb[vb::BackInsNormEnhanced::ll]);
                files[name];
                break;
            case VB_MigrInsNorm: {
                const std::span<std::byte> id = verb[vb::MigrInsNorm::extObjId];
                // A file that space management still has comes with its external id instead of a
                // path, so its result is listed under that id.
                name.assign(reinterpret_cast<const char*>(id.data()), id.size());
                break;
            }
            case VB_Confirm:
                if (!send(VerbBuilder(VB_ConfirmRespNum).set(vb::ConfirmRespNum::status, name == declines ? 3 : 1)))
                    return -1;
                break;
            case VB_Data:
            case VB_ExtendedData:
                files[name] += verb.bytes().size() - verbHeaderSize(verb.code());
                break;
            case VB_EndObjData:
                results[name] = verb[vb::EndObjData::result];
                order += name + " ";
                received++;
                break;
            case VB_EndTxn:
                if (!transactions--) return -1;
                if (!send(VerbBuilder(VB_EndTxnResp).set(vb::EndTxnResp::vote, 1))) return -1;
                break;
            case VB_EndNoQueryRestore:
                return verb[vb::EndNoQueryRestore::result];
            default:
                break;
            }
        }
        return -1;
    }

    std::map<std::string, std::size_t> files; // bytes received
    std::map<std::string, int> results;
    std::size_t received = 0;
    std::string declines, order;
    Date stamp{};
};

class NodeRestores : public NodeRequests
{
protected:
    NodeRestores()
    {
        for (const char* const name : {"BOB", "ANN"}) fs = addHome(idOf(name)); // with the same id in both nodes
    }
    std::uint64_t file(const std::string& low, std::uint64_t bytes = 0, ImObject type = ImObject::file) const
    {
        BackupObject object{idOf("ANN"), fs, ImState::active, type, "/dir", low, 1};
        object.managementClass = 1;
        return store(object, bytes);
    }
    void useFilePool()
    {
        command("define devclass files devtype=file directory=" + server.folder.path());
        command("define stgpool filepool files maxscratch=3");
        command("update copygroup standard standard standard destination=filepool");
        command("activate policyset standard standard");
    }
    // All names go in one transaction, over a new session. A refusal such as nodeRestoreRuns shows
    // only in the returned reason, since the sends are expected to succeed even then.
    int backUp(const std::vector<std::string>& names, std::size_t bytes)
    {
        NodeClient ann = enter({.name = "ANN"});
        const std::vector<std::byte> data(bytes, std::byte{7});
        EXPECT_TRUE(ann.send(VB_BeginTxn));
        for (const std::string& name : names) {
            EXPECT_TRUE(ann.send(newBackup(name, bytes)) && (!bytes || ann.sendObject(data, VB_Data)));
        }
        return ann.endTxn();
    }
    void letBobRead()
    {
        using namespace vb::AuthDef;
        const std::string all = encodePattern("*");
        VerbBuilder rule(VB_AuthDef);
        rule.set(ruleType, 11).set(node, "BOB").set(owner, all).set(fsId, fs).set(hl, all).set(ll, all);
        EXPECT_EQ(enter({.name = "ANN"}).change(rule), nodeOk);
    }
    // Without `txnBytes`, every file that has data ends a transaction.
    VerbBuilder request(Date stamp = {}, bool ends = false, std::uint32_t txnBytes = 0,
                        const std::string& name = "ANN") const
    {
        using namespace vb::NoQueryRestore;
        // An empty stamp asks for a new restore and a known one for its continuation. With `ends`,
        // the restore of that stamp is ended instead.
        return newRestore(name, fs)
            .set(restartTime, stamp)
            .set(describeMigrated, 1)
            .set(restartMode, ends ? 2 : 1)
            .set(txnByteLimit, txnBytes);
    }
    static std::vector<RestoreSession> known()
    {
        TmTxn txn(HERE);
        TbRc rc;
        std::vector<RestoreSession> rows;
        for (const RestoreSession& row : restoreSessions.scan(txn, rc)) rows.push_back(row);
        return rows;
    }
    // The server notices a lost client in its own time, so this waits. It asks for exactly one row
    // that no session works on: a second restore left in the table makes it fail just as a running
    // one does.
    static bool isInterrupted()
    {
        return untilTrue([] {
            const std::vector<RestoreSession> rows = known();
            return rows.size() == 1 && !imIsRestoreRunning(rows[0]);
        });
    }
    static std::string answerTo(const std::string& text)
    {
        std::string answer;
        static_cast<void>(
            smExecuteCommand({serverConsole, text, 200, [&](std::string_view line) { answer.append(line) += '\n'; }}));
        return answer;
    }

    std::uint32_t fs = 0;
};

// Objects of many kinds in one restore: with data, without, a directory, one whose data cannot be
// had, and two with external ids. For the new client each of the eight gets a result of its own;
// the old client's restore fails as a whole.
TEST_F(NodeRestores, TheClientGetsWhatIsThere)
{
    addVolume("backuppool");
    EXPECT_EQ(backUp({"/a", "/b", "/c"}, 100000), nodeOk);
    file("/lost", 5);
    for (const char* const name : {"/moved", "/recalled"}) { // space management still has the first file
        BackupObject object{idOf("ANN"), fs, ImState::active, ImObject::file, "/dir", name, 1};
        object.externalId = name;
        store(object);
    }
    // Only `/moved` gets a row of space management. It is therefore described by its external id
    // and appears as "/moved" in the results, while `/recalled` has an external id but no such row
    // and comes as "/dir/recalled".
    EXPECT_EQ(commit([&](TmTxnDesc* txn) {
                  EXPECT_EQ(spaceManagedObjects.insert(txn, {idOf("ANN"), fs, ImState::active, "/moved"}), 0);
                  return admOk;
              }),
              admOk);
    file("/empty");
    file("/sub", 0, ImObject::directory);
    for (const bool isNew : {false, true}) {
        RestoreClient ann(server.connect(), isNew);
        ann.declines = "/dir/b";
        if (!isNew) {
            EXPECT_EQ(ann.restore(request()), nodeDataUnavailable); // an old client cannot go on without a file
            continue;
        }
        options.reportRetrieve = true;
        EXPECT_EQ(ann.restore(request({}, false, 1 << 30)), nodeOk);
        options.reportRetrieve = false;
        // Eight results less "/dir/b", which is declined with 3, and "/dir/lost", which ends with
        // 40, leave six.
        EXPECT_EQ(server.count(SESS_RETR_BACKUP), 6u); // without the declined and the lost file
        EXPECT_EQ(ann.results, (std::map<std::string, int>{{"/dir/a", 0},
                                                           {"/dir/b", 3},
                                                           {"/dir/c", 0},
                                                           {"/dir/empty", 0},
                                                           {"/dir/lost", 40},
                                                           {"/dir/recalled", 0},
                                                           {"/dir/sub", 0},
                                                           {"/moved", 0}}));
        EXPECT_EQ(ann.files["/dir/a"], 100000u);
        EXPECT_EQ(ann.files["/dir/b"] + ann.files["/dir/empty"], 0u);
        EXPECT_TRUE(isInterrupted()); // until the client confirms the end
        EXPECT_EQ(backUp({"/a"}, 0), nodeOk) << "it may have started anew, and never say so";
        EXPECT_EQ(ann.restore(request(ann.stamp, true)), nodeOk);
        EXPECT_TRUE(known().empty());
    }
}

// Each of the three files still gets a result, but the log must not repeat its messages for every
// file.
TEST_F(NodeRestores, TheLogTellsOnceOfAVolumeThatCannotBeRead)
{
    addVolume("backuppool");
    EXPECT_EQ(backUp({"/a", "/b", "/c"}, 100000), nodeOk);
    command("vary offline backuppool.vol");
    EXPECT_TRUE(server.says(SS_VARYOFF_COMPLETE));
    RestoreClient ann(server.connect());
    ann.restore(request());
    EXPECT_EQ(ann.received, 3u);
    EXPECT_NE(ann.results["/dir/c"], nodeOk);
    EXPECT_EQ(server.count(SS_VOLREAD_DENIED_OFFLINE), 1u);
    EXPECT_EQ(server.count(SESS_RTRV_FAILED_MEDIA), 1u);
}

// A file sent with a token is stored under type 10, as a base that refers to itself: `baseObjId`
// is its own id. A restore must turn that back into type 1, for clients with subfile support and
// without.
TEST_F(NodeRestores, AFileThatCanBecomeABaseComesBackAsAFile)
{
    namespace V = vb::BackInsNormEnhanced; // in the older verb the type has the same place
    enum : std::uint8_t { plainFile = 1, base = 10 };
    addVolume("backuppool");
    const std::vector<std::byte> data(100);
    {
        NodeClient ann = enter({.name = "ANN"});
        const VerbBuilder file = newBackup("/a", data.size()).set(V::token, std::as_bytes(std::span("token", 5)));
        EXPECT_TRUE(ann.send(VB_BeginTxn) && ann.send(file) && ann.sendObject(data));
        EXPECT_EQ(ann.endTxn(), nodeOk);
    }
    BackupObject row{.node = idOf("ANN"), .fs = fs};
    EXPECT_EQ(backupObjects.first(TmTxn(HERE), row, row.node, row.fs), tbOk);
    std::vector<std::byte> stored;
    BfSession storage;
    EXPECT_EQ(bfRtrv(storage, row.id, {}, {[&stored](auto piece) {
                         stored.insert(stored.end(), piece.begin(), piece.end());
                         return 0;
                     }}),
              bfOk);
    const Verb header(stored);
    EXPECT_EQ(header[V::objType], base);
    EXPECT_EQ(header[V::baseObjId], row.id);

    for (const bool isNew : {false, true}) {
        NodeClient ann = enter({.name = "ANN", .functions = isNew ? newClient : without(canSubfiles)});
        // The loop below answers no VB_Confirm, so `confirmSize` is put at its maximum.
        EXPECT_TRUE(ann.send(request().set(vb::NoQueryRestore::confirmSize, UINT32_MAX)));
        int type = 0;
        for (Verb verb = ann.receive(); verb && verb.code() != VB_EndNoQueryRestore; verb = ann.receive()) {
            if (smIsNormInsertVerb(verb.code())) type = verb[V::objType];
            if (verb.code() == VB_EndTxn) ann.send(VerbBuilder(VB_EndTxnResp).set(vb::EndTxnResp::vote, 1));
        }
        EXPECT_EQ(type, plainFile);
    }
}

// Follows one restore through a lost client, refused changes and a restart of the server, then
// tries two ways to cancel. Four of nine objects are confirmed before the loss, so the client
// after the restart must receive 9 - 4 = 5.
TEST_F(NodeRestores, AnInterruptedOneGoesOnWhereItWas)
{
    for (int i = 0; i < 9; i++) file("/" + std::to_string(i));
    std::map<std::string, int> first;
    Date stamp;
    {
        RestoreClient ann(server.connect());
        command("update node ann txngroupmax=4");
        RestoreClient other(server.connect());
        EXPECT_EQ(other.restore(request(), 1), -1);
        EXPECT_EQ(other.received, 8u); // four of them are not confirmed
        stamp = other.stamp;
        first = other.results;
        const DbHold hold; // changes wait, so the lost client's session cannot give back the restore yet
        {
            const TmTxn busy(HERE);
            EXPECT_EQ(lockRestoreSession(busy, LockMode::exclusive), imOk);
            other.leave();
            // Time for the lost session to try several times while the lock is held. The second
            // delay does the same with the lock free again and only `hold` in its way.
            pkDelayThread(3 * tmLookAgainMs);
        }
        pkDelayThread(3 * tmLookAgainMs);
    }
    EXPECT_TRUE(isInterrupted());
    EXPECT_NE(answerTo("query restore ann /home").find("Restartable"), std::string::npos);
    EXPECT_NE(answerTo("select restore_state from restores where node_name='ANN'").find("Restartable"),
              std::string::npos);
    {
        RestoreClient bob(server.connect(), true, "BOB");
        // The stamp is in use, but by a restore of another node, so it is not found rather than
        // taken for a new restore.
        EXPECT_EQ(bob.restore(request(stamp)), nodeNotFound);
        EXPECT_EQ(bob.restore(request(stamp, true, 0, "BOB")), nodeOk) << "it ends only its own";
    }
    EXPECT_EQ(backUp({"/0"}, 0), nodeRestoreRuns);
    EXPECT_TRUE(server.says(SESS_FS_LOCKED_BY_RESTORE));
    server.forget();
    command("delete filespace ann /home");
    EXPECT_TRUE(server.says(IMFS_DEL_TXNABORT_PENDING_RESTORE));
    EXPECT_TRUE(server.says(IMFS_DEL_FAILEDTXN)); // else the next start tries it again
    server.halt();
    server.start();
    RestoreClient ann(server.connect());
    EXPECT_EQ(ann.restore(request(stamp)), nodeOk);
    EXPECT_EQ(ann.stamp, stamp);
    EXPECT_EQ(ann.received, 5u);
    // The 8 results from before the loss and the 5 from now overlap in the four unconfirmed files:
    // 8 + 5 - 4 = 9.
    for (const auto& [name, result] : ann.results) first[name] = result;
    EXPECT_EQ(first.size(), 9u);
    command("cancel restore all");
    EXPECT_TRUE(known().empty());
    EXPECT_NE(answerTo("cancel restore -1").find("nothing to cancel"), std::string::npos);

    RestoreClient cancelled(server.connect());
    EXPECT_EQ(cancelled.restore(request(), 1), -1);
    // The client is still connected with a vote open. Cancelling must remove the row at once and
    // not wait for that client, whose `goOn` then finds the session ended.
    command("cancel restore " + std::to_string(known().at(0).number));
    EXPECT_TRUE(known().empty()) << "a crash would bring it back";
    EXPECT_EQ(cancelled.goOn(), -1);
    RestoreClient late(server.connect());
    // A stamp that no restore has any more counts as a request for a new one, unlike a stamp that
    // belongs to another node's restore.
    EXPECT_EQ(late.restore(request(cancelled.stamp)), nodeOk);
    EXPECT_NE(late.stamp, cancelled.stamp) << "this is a new restore";
}

// A search in a hidden filespace must end in nodeNoFs and not look like the end of the files, else
// the client would take a partial restore for a complete one. The stamp still continues it once
// the filespace is shown again.
TEST_F(NodeRestores, AreNotCompleteBecauseTheirFilespaceIsToBeDeleted)
{
    const int objects = 600; // more than are searched at once
    for (int i = 0; i < objects; i++) file("/" + std::to_string(i));
    RestoreClient ann(server.connect());
    EXPECT_EQ(ann.restore(request(), 1), -1);
    imHideFs(idOf("ANN"), fs);
    EXPECT_TRUE(ann.confirm());
    EXPECT_EQ(ann.goOn(), nodeNoFs);
    imShowFs(idOf("ANN"), fs);
    EXPECT_EQ(ann.restore(request(ann.stamp)), nodeOk);
    EXPECT_EQ(ann.results.size(), objects);
}

TEST_F(NodeRestores, BringTheDirectoriesAboveWhatIsWanted)
{
    for (const std::string delimiter : {"/", "\\"}) {
        const std::pair<std::string, std::string> directories[] = {{delimiter, "top"}, {delimiter, "other"}};
        const std::string top = delimiter + "top" + delimiter;
        for (const auto& [high, low] : directories)
            store(BackupObject{idOf("ANN"), fs, ImState::active, ImObject::directory, high, low, 1});
        store(BackupObject{idOf("ANN"), fs, ImState::active, ImObject::file, top, "a", 1});
        RestoreClient ann(server.connect());
        EXPECT_EQ(ann.restore(newRestore("ANN", fs, top + "*").set(vb::NoQueryRestore::topDirMode, 2)), nodeOk);
        EXPECT_EQ(ann.results, (std::map<std::string, int>{{delimiter + "top", 0}, {top + "a", 0}}));
    }
}

// Sets up by hand a restore whose list of objects is complete, with five objects on volume 7 and
// one on volume 8, and lets two sessions continue it. Each must keep to one volume and to the
// order of the list.
TEST_F(NodeRestores, EachSequentialVolumeHasOneReader)
{
    command("update node ann txngroupmax=4");
    std::vector<std::uint64_t> ids;
    for (int i = 0; i < 6; i++) ids.push_back(file("/" + std::to_string(i)));
    Date stamp;
    {
        RestoreClient ann(server.connect());
        EXPECT_EQ(ann.restore(request(), 0), -1);
        stamp = ann.stamp;
    }
    EXPECT_TRUE(isInterrupted());
    RestoreSession row = known().at(0);
    row.restartState1 = 1; // all objects are found and listed
    row.restartPhase = 3;
    TmTxn txn(HERE);
    EXPECT_EQ(restoreSessions.update(txn, row, &RestoreSession::restartState1, &RestoreSession::restartPhase), 0);
    TbRc rc;
    std::vector<RestoreObject> left;
    for (const RestoreObject& object : restoreObjects.scan(txn, rc, stamp)) left.push_back(object);
    EXPECT_EQ(left.size(), ids.size());
    for (const RestoreObject& object : left) EXPECT_EQ(restoreObjects.remove(txn, object), 0);
    std::uint32_t sequence = 0;
    for (const std::size_t i : {3, 1, 5, 0, 4, 2})
        EXPECT_EQ(restoreObjects.insert(txn, {stamp, ++sequence, i == 2 ? 8u : 7u, 0, 0, ids[i]}), 0);
    // These have the stamps of a day before and a day after, which no restore has, so
    // `imPurgeExpiredRestores` must remove them and keep the six of `stamp`.
    for (const int day : {-1, 1}) // left by finished restores
        EXPECT_EQ(restoreObjects.insert(txn, {addDays(stamp, day), 1, 7, 0, 0, ids[0]}), 0);
    EXPECT_EQ(txn.end(), tmOk);
    imPurgeExpiredRestores();

    RestoreClient first(server.connect()), second(server.connect());
    EXPECT_EQ(first.restore(request(stamp), 0), -1);
    EXPECT_EQ(second.restore(request(stamp), 0), -1);
    EXPECT_TRUE(first.confirm() && second.confirm());
    EXPECT_EQ(first.goOn(), nodeOk);
    EXPECT_EQ(second.goOn(), nodeOk);
    // The first group of `first` holds four files and leaves file 4 unsent. `second` may not help
    // with it, as volume 7 has its reader already.
    EXPECT_EQ(second.order, "/dir/2 "); // on the other volume
    EXPECT_EQ(first.order, "/dir/3 /dir/1 /dir/5 /dir/0 /dir/4 ");
    TmTxn reader(HERE);
    // Without a key this looks for any row, so both the purged rows and the list of the finished
    // restore must be gone.
    EXPECT_EQ(restoreObjects.first(reader, left[0]), tbNotFound);
}

// The client leaves after the result without ending the restore by its stamp, so the row stays. A
// restore that has sent everything must not block backups all the same.
TEST_F(NodeRestores, ToAPointInTimeThatHaveBroughtAllHoldUpNothing)
{
    addVolume("backuppool");
    EXPECT_EQ(backUp({"/a"}, 1000), nodeOk);
    RestoreClient ann(server.connect());
    EXPECT_EQ(ann.restore(request().set(vb::NoQueryRestore::pitDate, latestDate())), nodeOk);
    ann.leave();
    EXPECT_TRUE(isInterrupted());
    EXPECT_EQ(backUp({"/a"}, 0), nodeOk) << "the last transaction ended before the search did";
}

// The first transaction is unconfirmed and the client gone, so the files are yet to be sent again.
// Moving their data, deleting the filespace, replacing a file and deleting one must all be refused
// until then.
TEST_F(NodeRestores, KeepTheirFilesOnTheirVolumesAndTheirFilespace)
{
    useFilePool();
    EXPECT_EQ(backUp({"/a", "/b"}, 50000), nodeOk);
    {
        RestoreClient ann(server.connect());
        EXPECT_EQ(ann.restore(request(), 0), -1);
    }
    EXPECT_TRUE(isInterrupted());
    answerTo("move nodedata ann fromstgpool=filepool");
    EXPECT_TRUE(server.says(BF_RESTORE_IN_PROGRESS));
    EXPECT_TRUE(server.says(BF_MOVEDATA_LOCK_CONFLICT));
    // Lets the node delete its backups, so that the refusals below come from the restore and not
    // from a missing permission.
    command("update node ann backdelete=yes");
    EXPECT_EQ(enter({.name = "ANN"}).change(VerbBuilder(VB_FSDel).set(vb::FSDel::fsId, fs)), nodeRestoreRuns);
    EXPECT_EQ(backUp({"/a"}, 0), nodeRestoreRuns);
    VerbBuilder gone(VB_BackDel);
    gone.set(vb::BackDel::fsId, fs).set(vb::BackDel::objType, 1);
    gone.set(vb::BackDel::hl, "/dir").set(vb::BackDel::ll, "/a");
    EXPECT_EQ(enter({.name = "ANN"}).change(gone), nodeRestoreRuns) << "a backup that begins amid it";
}

// Backed up in the order c, a, b, the files must come in that order and not by name. `/d` has no
// data and comes before them.
TEST_F(NodeRestores, ASequentialVolumeIsReadFromItsBegin)
{
    useFilePool();
    for (const char* const name : {"/c", "/a", "/b"}) EXPECT_EQ(backUp({name}, 50000), nodeOk);
    file("/d");
    RestoreClient ann(server.connect());
    EXPECT_EQ(ann.restore(request()), nodeOk);
    EXPECT_EQ(ann.order, "/dir/d /dir/c /dir/a /dir/b ");
    EXPECT_EQ(ann.files["/dir/b"], 50000u);
    EXPECT_EQ(server.count(BF_OBJRESTOREVOL_REQUIRED), 0u); // a file volume needs no mount by an operator
    options.volumeListForFile = true;
    EXPECT_EQ(ann.restore(request()), nodeOk);
    options.volumeListForFile = false;
    EXPECT_EQ(server.count(BF_OBJRESTOREVOL_REQUIRED), 1u);
    EXPECT_TRUE(server.says(BF_OBJRESTOREVOLLIST_DONE));
}

TEST_F(NodeRestores, NeedNoRoomInTheLog)
{
    useFilePool();
    EXPECT_EQ(backUp({"/a", "/b"}, 50000), nodeOk);
    file("/d");
    RestoreClient ann(server.connect());
    // Lets each of the first thousand requests for log space fail. The restore then works without
    // a stored row, so all files arrive but `known` stays empty.
    for (unsigned pass = 1; pass <= 1000; pass++) pointFail("db.log.grant", 1, pass);
    EXPECT_EQ(ann.restore(request()), nodeOk);
    pointsForget();
    EXPECT_EQ(ann.order, "/dir/d /dir/a /dir/b ");
    EXPECT_EQ(ann.files["/dir/b"], 50000u);
    EXPECT_TRUE(known().empty()) << "it cannot be taken up again";
}

// Objects with a number divisible by 3 came after `then` and must be missing: 367 of 1100, which
// leaves 733. Even ones have been inactive for a minute and odd ones are still active, yet both
// kinds were there at `then`.
TEST_F(NodeRestores, BringBackWhatWasThereAtSomeTime)
{
    constexpr int count = 1100; // more than are searched at once
    const Date stored{124, 1, 1}, then{124, 2, 1}, replaced = addSeconds(localDate(), -60);
    std::map<std::string, int> expected;
    for (int i = 0; i < count; i++) {
        BackupObject object{idOf("ANN"), fs, ImState::inactive, ImObject::file, "/dir", "/" + std::to_string(i), 1};
        object.managementClass = 1;
        object.inserted = i % 3 ? stored : replaced;
        object.deactivated = replaced;
        if (i % 7 == 0) object.high.append(2000, 'x');
        if (i % 2) object.state = ImState::active;
        if (i % 2) object.deactivated.reset();
        store(object);
        if (i % 3) expected[object.high + object.low] = 0;
    }
    command("update node ann txngroupmax=4");
    RestoreClient first(server.connect());
    EXPECT_EQ(first.restore(request().set(vb::NoQueryRestore::pitDate, then), 150), -1);
    first.leave();
    EXPECT_TRUE(isInterrupted());
    RestoreClient second(server.connect());
    // No date is given this time: the stored restore must still know its point in time.
    EXPECT_EQ(second.restore(request(first.stamp)), nodeOk);
    // Only the last group of `first`, of four at most, may come twice, so the limit is 733 + 4 =
    // 737.
    EXPECT_LE(first.received + second.received, expected.size() + 4);
    first.results.merge(second.results);
    EXPECT_EQ(first.results, expected);
}

// Takes one restore through three sessions, with 500 files without data and 1000 on sequential
// volumes. The first two stop before a vote and leave, so each receives a group of four that is
// sent again later: 1500 + 2 * 4 = 1508.
TEST_F(NodeRestores, BringEachFileOnceThoughTheyAreInterrupted)
{
    useFilePool();
    constexpr std::size_t count = 1500; // more than are searched at once
    std::vector<std::string> onVolumes;
    for (std::size_t i = 0; i < count; i++) {
        const std::string name = "/" + std::to_string(i);
        if (i % 3)
            onVolumes.push_back(name);
        else
            file(name);
        // Gathers 200 names per backup; the second condition lets a smaller rest go out with the
        // last file.
        if (onVolumes.size() < 200 && i < count - 1) continue;
        EXPECT_EQ(backUp(onVolumes, 10), nodeOk);
        onVolumes.clear();
    }
    command("update node ann txngroupmax=4");
    std::map<std::string, int> results;
    std::size_t received = 0;
    Date stamp;
    for (const unsigned transactions : {3u, 150u, UINT_MAX}) {
        RestoreClient ann(server.connect());
        EXPECT_EQ(ann.restore(request(stamp, false, 1 << 30), transactions),
                  transactions == UINT_MAX ? int{nodeOk} : -1);
        stamp = ann.stamp;
        received += ann.received;
        results.merge(ann.results);
        ann.leave();
        // This holds after the last pass too, since reaching the end does not remove the restore.
        EXPECT_TRUE(isInterrupted());
    }
    EXPECT_EQ(results.size(), count);
    EXPECT_EQ(received, count + 2 * 4); // unconfirmed files are sent again
}

// A second restore of the same path is refused, also with a stamp that nobody has, since that
// counts as a new request. Ending the first by its stamp makes room, and the new one must then
// bring all nine files.
TEST_F(NodeRestores, OfOnePathDoNotTakePartsOfEachOther)
{
    for (int i = 0; i < 9; i++) file("/" + std::to_string(i));
    command("update node ann txngroupmax=4");
    RestoreClient first(server.connect()), second(server.connect());
    EXPECT_EQ(first.restore(request(), 0), -1);
    EXPECT_EQ(second.restore(request()), nodeRestoreRuns);
    EXPECT_EQ(second.restore(request(addDays(first.stamp, -1))), nodeRestoreRuns);
    EXPECT_EQ(second.restore(request(first.stamp, true)), nodeOk); // ends the restore of `first`
    EXPECT_EQ(second.restore(request()), nodeOk);
    EXPECT_EQ(second.received, 9u);
    EXPECT_TRUE(first.confirm());
    EXPECT_NE(first.goOn(), nodeOk);
    // Ending a restore that is already gone succeeds, and must not end the one that took its place
    // on the same path.
    EXPECT_EQ(first.restore(request(first.stamp, true)), nodeOk);
    ASSERT_EQ(known().size(), 1u);
    EXPECT_EQ(known()[0].stamp, second.stamp);
}

// Clients continue restores by their stamps, also after others of the same second have ended.
TEST_F(NodeRestores, HaveStampsOfTheirOwn)
{
    std::set<Date> stamps;
    file("/0");
    for (int i = 0; i < 3; i++) {
        RestoreClient ann(server.connect());
        EXPECT_EQ(ann.restore(request()), nodeOk);
        stamps.insert(ann.stamp);
    }
    EXPECT_EQ(stamps.size(), 3u);
}

// Two sessions work on one restore while a third takes a group and vanishes. In the second pass
// requests for log space fail, so the sharing must work without stored rows as well.
TEST_F(NodeRestores, SessionsShareTheWork)
{
    constexpr std::size_t count = 1500;
    for (std::size_t i = 0; i < count; i++) file("/" + std::to_string(i));
    for (const bool isStored : {true, false}) {
        for (unsigned pass = 1; pass <= 1000 && !isStored; pass++) pointFail("db.log.grant", 1, pass);
        RestoreClient first(server.connect()), second(server.connect()), lost(server.connect());
        EXPECT_EQ(first.restore(request(), 1), -1);
        {
            RestoreClient other(server.connect()); // the stamp is that of another path's restore
            VerbBuilder wanted = newRestore("ANN", fs, "/other").set(vb::NoQueryRestore::restartTime, first.stamp);
            EXPECT_EQ(other.restore(wanted), nodeNotFound);
            // Ending by the stamp of another path's restore succeeds but must leave the restore of
            // `first` alone, which `second` still joins below.
            EXPECT_EQ(other.restore(wanted.set(vb::NoQueryRestore::restartMode, 2)), nodeOk);
        }
        EXPECT_EQ(lost.restore(request(first.stamp), 0), -1);
        lost.leave();
        EXPECT_TRUE(untilTrue([] { return smSessions().size() == 2; }));
        EXPECT_EQ(second.restore(request(first.stamp), 3), -1);
        EXPECT_TRUE(second.confirm()); // the first session has not confirmed its last objects
        first.leave();
        EXPECT_EQ(second.goOn(), nodeOk);
        // `first` leaves with 256 files unconfirmed, and `second` must bring them before the
        // restore ends. The total is therefore 1500 + 256 = 1756.
        EXPECT_EQ(first.received + second.received, count + 256);
        first.results.merge(second.results);
        EXPECT_EQ(first.results.size(), count);
    }
    pointsForget();
}

// The restore is mary's. When bob asks to end it he gets nodeOk too, but the row must stay; a
// client without an owner does remove it. Both hold for a lost client and for one still connected.
TEST_F(NodeRestores, AreEndedByTheirUserOrByOneWithoutName)
{
    for (int i = 0; i < 9; i++) {
        BackupObject object{idOf("ANN"), fs, ImState::active, ImObject::file, "/dir", "/" + std::to_string(i), 1};
        object.managementClass = 1;
        object.owner = "mary";
        store(object);
    }
    command("update node ann txngroupmax=4");
    for (const bool isRunning : {false, true}) {
        RestoreClient mary(server.connect(), true, "ANN", "mary"), bob(server.connect(), true, "ANN", "bob");
        EXPECT_EQ(mary.restore(request(), 0), -1);
        if (!isRunning) {
            mary.leave();
            EXPECT_TRUE(isInterrupted());
        }
        EXPECT_EQ(bob.restore(request(mary.stamp, true)), nodeOk);
        EXPECT_EQ(known().size(), 1u);
        EXPECT_EQ(RestoreClient(server.connect()).restore(request(mary.stamp, true)), nodeOk);
        EXPECT_TRUE(known().empty());
    }
}

// BOB restores files of ANN. ANN may back up meanwhile, but expiration has to spare the old
// versions that BOB has yet to receive.
TEST_F(NodeRestores, OfAnotherNodeHoldUpNoBackupButExpiration)
{
    for (const char* const name : {"/a", "/b", "/c"}) file(name);
    letBobRead();
    RestoreClient bob(server.connect(), true, "BOB");
    EXPECT_EQ(bob.restore(request(), 0), -1);
    bob.leave();
    EXPECT_TRUE(isInterrupted());
    EXPECT_EQ(backUp({"/a"}, 0), nodeOk);
    RestoreClient again(server.connect(), true, "BOB");
    EXPECT_EQ(again.restore(request(bob.stamp)), nodeOk);
    EXPECT_EQ(again.results.size(), 3u);

    addVolume("backuppool");
    EXPECT_EQ(backUp({"/a", "/b", "/c"}, 100), nodeOk);
    EXPECT_EQ(again.restore(request(), 0), -1);
    // With one version allowed, the next backup makes the versions of 100 bytes superfluous, and
    // expiration would delete them were it not for the restore.
    command("update copygroup standard standard standard verexists=1");
    command("activate policyset standard standard");
    EXPECT_EQ(backUp({"/a", "/b", "/c"}, 0), nodeOk);
    command("expire inventory");
    EXPECT_TRUE(untilTrue([] { return !procIsRunning("Expiration"); }));
    EXPECT_EQ(server.count(IMEXP_FS_RESTORED), 1u);
    EXPECT_TRUE(again.confirm());
    EXPECT_EQ(again.goOn(), nodeOk);
    // The earlier restore added 0 bytes per file, so 100 each shows that the old versions came and
    // not the new empty ones.
    EXPECT_EQ(again.files, (std::map<std::string, std::size_t>{{"/dir/a", 100}, {"/dir/b", 100}, {"/dir/c", 100}}));
}

// The restore is to bring all 600 versions that were active at `then`, though their state changes
// while it runs or is broken off. Even files already have a newer version; odd ones are still
// active.
TEST_F(NodeRestores, ToAPointInTimeBringWhatBecomesActiveOrInactiveMeanwhile)
{
    using namespace vb::BackDel;
    command("update node ann backdelete=yes");
    // A node cannot change its files during its own restore.
    letBobRead();
    constexpr std::size_t count = 600; // more than are found at once
    std::size_t wantedCount = 0;
    for (const bool isBrokenOff : {false, true}) {
        const std::string name = isBrokenOff ? "/again" : "/";
        const Date then = latestDate();
        for (std::size_t i = 0; i < count; i++) {
            BackupObject old{idOf("ANN"), fs, ImState::active, ImObject::file, "/dir", name + std::to_string(i), 1};
            old.managementClass = 1;
            old.inserted = then;
            if (i % 2 == 0) old.state = ImState::inactive;
            if (i % 2 == 0) old.deactivated = addSeconds(then, 1);
            store(old);
        }
        clockJump(1);
        std::vector<std::uint64_t> newer;
        for (std::size_t i = 0; i < count; i += 2) newer.push_back(file(name + std::to_string(i)));
        const auto wanted = [&](Date stamp) { return request(stamp).set(vb::NoQueryRestore::pitDate, then); };
        RestoreClient first(server.connect(), true, "BOB"), second(server.connect(), true, "BOB");
        EXPECT_EQ(first.restore(wanted({}), 0), -1);
        if (isBrokenOff) first.leave();
        EXPECT_TRUE(!isBrokenOff || isInterrupted());
        NodeClient ann = enter({.name = "ANN"});
        VerbBuilder gone(VB_BackDel);
        gone.set(fsId, fs).set(objType, 1).set(hl, "/dir").set(copyGroupId, 1);
        // Odd files turn inactive here. The even ones lose their newer version next, which makes
        // the old one active again.
        for (std::size_t i = 1; i < count; i += 2)
            EXPECT_EQ(ann.change(gone.set(ll, name + std::to_string(i))), nodeOk);
        for (const std::uint64_t id : newer)
            EXPECT_EQ(
                ann.change(VerbBuilder(VB_ObjectDel).set(vb::ObjectDel::repository, 11).set(vb::ObjectDel::objId, id)),
                nodeOk);
        EXPECT_TRUE(isBrokenOff || first.confirm());
        EXPECT_EQ(isBrokenOff ? second.restore(wanted(first.stamp)) : first.goOn(), nodeOk);
        wantedCount += count;
        EXPECT_EQ((isBrokenOff ? second : first).results.size(), wantedCount);
        // The second pass also finds the even half of the first, whose old versions are active
        // again; the odd half is deleted. So it expects 600 - 300 + 600 = 900.
        wantedCount -= count / 2;
        clockJump(1);
    }
    // Two passes with two jumps of 1 each made 4, and this takes them back for the tests that
    // follow.
    clockJump(-4);
}
