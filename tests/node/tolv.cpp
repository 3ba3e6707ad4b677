// Clients with the old protocol level.
#include "node/tolv.h"
#include "accounts/accounts.h"
#include "kernel/convert.h"
#include "node/nodefixture.h"

namespace
{
std::string ebcdic(std::string text)
{
    cvtAsciiToEbcdicAll(text);
    return text;
}

// The kinds of sign-on that the tests name. Kind 2, a node that registers itself, appears below as
// a plain number because it is only refused.
enum TolvKind : std::uint8_t { forNode = 1, forPassword = 3 };

// The defaults make up a sign-on that is accepted, so a test names only the field it varies. The
// password is not part of the sign-on verb; enterOld() uses it for the proof that follows.
struct TolvSignOn {
    std::uint8_t level = 5, kind = forNode, type = 2;
    std::string password = "sec_ret7", owner{};
};

class TolvClients : public NodeRequests
{
protected:
    static constexpr std::uint8_t accepted = 0, wrongLevel = 58;

    TolvClients() { server.add(NodeRegistration{.name = "OLD", .password = "sec_ret7"}); }

    // Sends the sign-on and returns the result from the answer, or -1 if another verb comes back.
    // The name goes out as lower-case EBCDIC although the node is registered as OLD, so the server
    // has to convert it and ignore its case.
    static int answerTo(NodeClient& client, const TolvSignOn& as)
    {
        using namespace vb::SignOn1;
        VerbBuilder verb(VB_SignOn1);
        verb.set(clientLevel, as.level).set(platformCode, 12).set(sessType, as.kind).set(clientType, as.type);
        client.send(verb.set(id, ebcdic("old")).set(owner, ebcdic(as.owner)));
        const Verb answer = client.receive();
        return answer.code() == VB_SignOnResp1 ? answer[vb::SignOnResp1::result] : -1;
    }
    // Signing on takes two steps: the server first accepts the name and level, then the client
    // proves its password as EBCDIC text. The client is returned even if a step fails, since
    // EXPECT_EQ does not end the test.
    std::unique_ptr<NodeClient> enterOld(const TolvSignOn& as = {})
    {
        auto client = std::make_unique<NodeClient>(server.connect());
        EXPECT_EQ(answerTo(*client, as), accepted);
        EXPECT_EQ(client->prove(as.password, AuthText::ebcdic), AuthVerdict::accepted);
        return client;
    }
    // Only a view of the text, which must live as long as the span is used. The end of a literal
    // is not included.
    static std::span<const std::byte> bytesOf(std::string_view text) { return std::as_bytes(std::span(text)); }

    // Defines the filespace /home with the id 3. Later calls report that its backup has ended.
    static void defineFs(NodeClient& client)
    {
        using namespace vb::BackIns1;
        VerbBuilder record(VB_BackIns1);
        // The length is given because the text would otherwise end before its zero byte, and the
        // id has two bytes.
        record.set(fsId, bytesOf("fsinfo")).set(objType, 4).set(hl, "/home").set(ll, std::string_view("\3\0", 2));
        EXPECT_EQ(client.change(record.set(objInfo, bytesOf("\1\1its info"))), nodeOk);
    }
    // Stores one object in a transaction of its own. The insert verb goes before the data it
    // describes, and the outcome is known only from the end of the transaction.
    static int store(NodeClient& client, VerbBuilder insert, std::span<const std::byte> data)
    {
        client.send(VB_BeginTxn);
        client.send(insert);
        client.sendObject(data, VB_Data);
        return client.endTxn();
    }
    static std::vector<std::byte> get(NodeClient& client, const VerbBuilder& request)
    {
        client.send(VB_BeginTxn);
        client.send(request);
        std::vector<std::byte> data = client.receiveObject();
        // The end of the transaction follows the object and has to be read here, or the next
        // request would take it for its own answer.
        EXPECT_EQ(client.receive()[vb::EndTxn::reason], nodeOk);
        return data;
    }
};
} // namespace

// Signing on without an owner means working for the whole node. The first definition creates the
// filespace, the repeat by eve changes nothing about its backup, and only the repeat by the client
// without an owner sets the end.
TEST_F(TolvClients, OnlyWhoWorksForAllEndsTheirBackup)
{
    const auto hasEnded = [] {
        Filespace fs;
        EXPECT_EQ(imGetFsDefinition(TmTxn(HERE), idOf("OLD"), 3, fs), imOk);
        return fs.backupEnd.has_value();
    };
    const auto all = enterOld(), eve = enterOld({.owner = "eve"});
    defineFs(*all);
    defineFs(*eve);
    EXPECT_FALSE(hasEnded());
    defineFs(*all);
    EXPECT_TRUE(hasEnded());
}

TEST_F(TolvClients, GetBackWhatTheyHaveStored)
{
    addVolume("backuppool");
    addVolume("archivepool");
    // The client deletes its archive copy further down, which needs this permission.
    command("update node old archdelete=yes");
    const std::vector<std::byte> data(100'000, std::byte{7});
    const auto own = enterOld();
    NodeClient& old = *own;
    defineFs(old);
    {
        using namespace vb::BackIns1;
        VerbBuilder insert(VB_BackIns1);
        insert.set(fsId, bytesOf("\3")).set(objType, 1).set(hl, "/dir").set(ll, "/a").set(owner, ebcdic("eve"));
        EXPECT_EQ(store(old, insert.set(size, 100'000).set(objInfo, bytesOf("mode")), data), nodeOk);
    }
    {
        using namespace vb::ArchIns1;
        VerbBuilder insert(VB_ArchIns1);
        insert.set(fsId, bytesOf("\3")).set(objType, 1).set(hl, "/dir").set(ll, "/b").set(owner, ebcdic("eve"));
        EXPECT_EQ(store(old, insert.set(size, 100'000).set(description, "last year"), data), nodeOk);
    }

    using Query = VerbBuilder;
    Query backups(VB_BackQry1);
    // In a query the byte FA fits any text: here it finds /dir and the owner eve, and below "last"
    // with FA finds "last year". The byte FE fits the single letter of /a.
    backups.set(vb::BackQry1::fsId, bytesOf("\3")).set(vb::BackQry1::objType, 1).set(vb::BackQry1::hl, "\xFA");
    backups.set(vb::BackQry1::ll, "/\xFE").set(vb::BackQry1::owner, "\xFA");
    ASSERT_EQ(old.ask(backups), nodeOk);
    ASSERT_EQ(old.answers.size(), 1u);
    const Verb backup = old.answers[0];
    EXPECT_EQ(backup.code(), VB_BackQryResp1);
    EXPECT_EQ(backup[vb::BackQryResp1::ll], "/a");
    EXPECT_EQ(backup[vb::BackQryResp1::owner], ebcdic("eve"));
    EXPECT_EQ(tolvGetShortId(backup[vb::BackQryResp1::fsId]), 3u);
    VerbBuilder retrieve(VB_BackRtrv1);
    retrieve.set(vb::BackRtrv1::fsId, bytesOf("\3")).set(vb::BackRtrv1::objType, 1).set(vb::BackRtrv1::hl, "/dir");
    // The id from the query names the stored copy. Name and id must both fit, so the same request
    // with id 99 finds nothing.
    retrieve.set(vb::BackRtrv1::ll, "/a").set(vb::BackRtrv1::objIdLow, backup[vb::BackQryResp1::objIdLow]);
    EXPECT_EQ(get(old, retrieve), data);
    EXPECT_EQ(old.ask(retrieve.set(vb::BackRtrv1::objIdLow, 99)), nodeNotFound);

    Query archives(VB_ArchQry1);
    archives.set(vb::ArchQry1::fsId, bytesOf("\3")).set(vb::ArchQry1::objType, 1).set(vb::ArchQry1::hl, "\xFA");
    archives.set(vb::ArchQry1::ll, "\xFA").set(vb::ArchQry1::owner, "\xFA").set(vb::ArchQry1::description, "last\xFA");
    // With both upper limits at forever, no date keeps the copy out of the answer.
    archives.set(vb::ArchQry1::insertTo, foreverDate).set(vb::ArchQry1::expireTo, foreverDate);
    // The client tells its functions before it asks, and the answer is then expected in the
    // enhanced form.
    old.send(VerbBuilder(VB_ClientFuncMap1).set(vb::ClientFuncMap1::functionMap, testFunctions({1}).bytes()));
    ASSERT_EQ(old.ask(archives), nodeOk);
    ASSERT_EQ(old.answers.size(), 1u);
    const Verb archive = old.answers[0];
    EXPECT_EQ(archive.code(), VB_ArchQryRespEnhanced1);
    EXPECT_EQ(archive[vb::ArchQryRespEnhanced1::description], "last year");
    VerbBuilder remove(VB_ArchDel1);
    remove.set(vb::ArchDel1::fsId, bytesOf("\3")).set(vb::ArchDel1::objType, 1).set(vb::ArchDel1::hl, "/dir");
    remove.set(vb::ArchDel1::ll, "/b").set(vb::ArchDel1::objIdLow, archive[vb::ArchQryRespEnhanced1::objIdLow]);
    EXPECT_EQ(old.change(remove), nodeOk);
    EXPECT_EQ(old.ask(archives), nodeNotFound);

    VerbBuilder gone(VB_BackDel1);
    gone.set(vb::BackDel1::fsId, bytesOf("\3")).set(vb::BackDel1::objType, 1).set(vb::BackDel1::hl, "/dir");
    EXPECT_EQ(old.change(gone.set(vb::BackDel1::ll, "/a")), nodeOk);
    // The verb is unchanged from the line before. The first deletion took the active copy, so the
    // second finds none.
    EXPECT_EQ(old.change(gone), nodeNoActive);
}

// An old client chooses the id of its filespace, here 3, and the server must keep that number. In
// answers for object type 4 the name comes in hl and the id in ll.
TEST_F(TolvClients, NameTheirFilespacesThemselves)
{
    const auto own = enterOld();
    NodeClient& old = *own;
    defineFs(old);
    using namespace vb::BackQry1;
    VerbBuilder all(VB_BackQry1), next(VB_BackQry1);
    ASSERT_EQ(old.ask(all.set(objType, 4).set(hl, "\xFA")), nodeOk);
    ASSERT_EQ(old.answers.size(), 1u);
    EXPECT_EQ(old.answers[0][vb::BackQryResp1::hl], "/home");
    EXPECT_EQ(old.answers[0][vb::BackQryResp1::ll], std::string_view("\3\0", 2));
    // This name in place of an id asks the server for a free one, which comes back in objInfo.
    ASSERT_EQ(old.ask(next.set(objType, 4).set(fsId, bytesOf("corrname"))), nodeOk);
    EXPECT_EQ(tolvGetShortId(old.answers.at(0)[vb::BackQryResp1::objInfo]), 4u); // the next free id
    TmTxn txn(HERE);
    std::uint32_t id = 0;
    EXPECT_EQ(imGetFsId(txn, idOf("OLD"), "/home", id), imOk);
    EXPECT_EQ(id, 3u);
}

// The rule comes back as it was sent, except that the node name is now in upper case. The byte FA
// for every filespace reads as the number 250.
TEST_F(TolvClients, LetOthersRead)
{
    const auto own = enterOld();
    NodeClient& old = *own;
    using namespace vb::AuthDef1;
    VerbBuilder rule(VB_AuthDef1);
    rule.set(ruleType, 11).set(node, ebcdic("ann")).set(owner, "\xFA").set(fsId, bytesOf("\xFA"));
    EXPECT_EQ(old.change(rule.set(hl, "/dir").set(ll, "\xFA")), nodeOk);
    ASSERT_EQ(old.ask(VB_AuthQry), nodeOk);
    const Verb answer = old.answers.at(0);
    EXPECT_EQ(answer[vb::AuthQryResp1::node], ebcdic("ANN"));
    EXPECT_EQ(tolvGetShortId(answer[vb::AuthQryResp1::fsId]), 250u);
    EXPECT_EQ(answer[vb::AuthQryResp1::ll], "\xFA");
}

TEST_F(TolvClients, ComeInOnlyAsTheyShould)
{
    // Each attempt has its own connection, which ends with the call, so a refusal cannot affect
    // the next attempt.
    const auto refusedWith = [this](const TolvSignOn& as) {
        NodeClient client(server.connect());
        return answerTo(client, as);
    };
    EXPECT_EQ(refusedWith({.level = 4}), wrongLevel);
    EXPECT_EQ(refusedWith({.level = 6}), wrongLevel);
    EXPECT_EQ(refusedWith({.type = 1}), wrongLevel); // an administrator
    EXPECT_EQ(refusedWith({.kind = 2}), 57);         // a node that registers itself
    command("lock node old");
    EXPECT_EQ(refusedWith({}), signOnLocked);
    // The next block needs a sign-on that is accepted, so the lock must be gone by then.
    command("unlock node old");
    {
        NodeClient client(server.connect());
        EXPECT_EQ(answerTo(client, {}), accepted);
        // The sign-on itself is accepted; it is the wrong proof that is refused and counted.
        EXPECT_EQ(client.prove("guessed", AuthText::ebcdic), AuthVerdict::refused);
        EXPECT_EQ(nodeDirectory.find("OLD")->badPasswords, 1);
    }
    // From here on the node is closed to the old level, and the very sign-on that was accepted
    // above is refused. The checks that need an accepted old client must therefore come before
    // this.
    NodeClient newer(server.connect(), {.name = "OLD"}, "sec_ret7");
    EXPECT_EQ(refusedWith({}), wrongLevel); // a newer client has signed on
    EXPECT_TRUE(server.says(SESS_REFU_DLCLIENTW));
    EXPECT_EQ(newer.change(VerbBuilder(VB_BackDel1)), -1); // newer clients may not use old verbs
}

// The old password is compared without regard to case, so SEC_RET7 is good for sec_ret7. After the
// wrong attempt the old password still holds, which the second call shows by signing on with it.
TEST_F(TolvClients, ChangeTheirPassword)
{
    const auto change = [this](const std::string& from) {
        const auto client = enterOld({.kind = forPassword});
        const auto wrapped = [&](const std::string& password) {
            std::string text = ebcdic(password);
            // Fills the text with zero bytes to a multiple of 8 for the encryption: the 11
            // characters of the new password become 16, while 8 stay 8.
            text.resize((text.size() + 7) / 8 * 8);
            std::vector<std::byte> sent;
            // The key belongs to the session, so both passwords can be wrapped only after the
            // client has signed on.
            EXPECT_TRUE(smEncrypt(client->sess.key, std::as_bytes(std::span(text)), sent));
            return sent;
        };
        using namespace vb::UpdIDParms1;
        VerbBuilder update(VB_UpdIDParms1);
        const int reason =
            client->change(update.set(oldVerifier, wrapped(from)).set(newVerifier, wrapped("an0ther-one")));
        client->send(VB_SignOff);
        return reason;
    };
    EXPECT_EQ(change("wrong"), nodeBadPassword);
    EXPECT_EQ(change("SEC_RET7"), nodeOk);
    // Signing on with the new password shows that the change was stored.
    enterOld({.password = "an0ther-one"});
}
