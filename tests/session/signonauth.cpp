// Passwords of nodes, administrators and servers.
#include "accounts/server.h"
#include "kernel/options.h"
#include "session/signon/outbound.h"
#include "session/signon/smrequest.h"
#include "session/signonfixture.h"
#include "support/agentpath.h"

// ---- Administrators as nodes ---------------------------------------------------------------------------------------

TEST_F(SignOns, AnAdministratorWithRightsOverTheNodeCanSignOnAsIt)
{
    // The administrator ANN has the node's name, a password of its own and rights over the node.
    // So the cases below can tell which of the two passwords was checked.
    EXPECT_EQ(commit([](TmTxnDesc* txn) {
                  return admRegisterAdmin(txn, {.name = "ANN", .password = "other", .ownedNode = "ANN"});
              }),
              admOk);
    FunctionMap functions = newClient;
    functions.set(canUserId);
    // One number holds both results: the node's times 100 plus the user's. A right node password
    // with a wrong user password gives 102, the reverse 201. The value notAsked marks users who
    // are turned down before any password is asked for.
    constexpr int notAsked = -2, good = 1, bad = 2;
    const struct {
        const char *user, *nodePassword, *userPassword;
        std::uint16_t authority;
        // What the server says about the user in its answer to the sign-on. The sign-on itself is
        // accepted in every case, since the node may still be proved by its own password.
        int userAnswer, results;
        const char* told;
    } cases[] = {
        {"", "secret", "", 0, 0, good * 100 + bad, ""},
        {"joe", "", "joes", 0, 0, bad * 100 + good, "0498 "}, // who reads the node's files
        {"joe", "", "wrong", 0, 0, bad * 100 + bad, "0418 "},
        {"joe", "", "joes", authPolicy, signOnNotAuthorized, notAsked, "0473 "},
        {"joe", "", "joes", authPolicy | authOwner, 0, bad * 100 + good, "0498 "}, // one authority is enough
        {"bob", "", "bobs", 0, signOnNotAuthorized, notAsked, "0473 "},            // has no rights over the node
        {"nobody", "", "x", 0, signOnUnknown, notAsked, "0423 "},
        {"ann", "secret", "secret", 0, 0, good * 100 + bad, ""},
        {"ann", "other", "other", 0, 0, bad * 100 + good, ""},
        {"ann", "wrong", "wrong", 0, 0, bad * 100 + bad, "0424 "},
    };
    for (const bool aes : {false, true}) // DES first, since it is refused after a session with AES
        for (const auto& attempt : cases) {
            functions.set(canAes, aes);
            told();
            TestPeer peer;
            EXPECT_EQ(
                peer.signOn(
                    {.name = "ANN", .functions = functions, .userId = attempt.user, .authority = attempt.authority}),
                signOnAccepted);
            // The verdict on the user comes within the node's attributes, not as the answer to the
            // sign-on.
            EXPECT_EQ(Verb(peer.nodeAttributes)[vb::SignOnEResp::userResult], attempt.userAnswer) << attempt.user;
            if (attempt.results != notAsked) {
                EXPECT_EQ(peer.proveBoth(attempt.nodePassword, attempt.userPassword), attempt.results) << attempt.user;
            }
            peer.send(VB_SignOff);
            // After the sign-off the server has nothing more to say, whether the session was
            // served or refused.
            EXPECT_FALSE(peer.receive());
            peer.leave();
            EXPECT_EQ(told(), attempt.told) << attempt.user;
        }
    // Five of the ten cases prove at least one password, and each runs once with DES and once with
    // AES.
    EXPECT_EQ(served.size(), 10u);

    functions.set(canAes);
    const auto mistakes = [] { return adminDirectory.find("ANN")->badPasswords; };
    const int before = mistakes();
    // The administrator's password is "other", so both attempts are wrong for the user. But
    // "secret" is the node's own password, which clients may send for both, and is not counted as
    // a mistake. "guess" adds one to the count and leaves a message.
    for (const char* userPassword : {"secret", "guess"}) {
        const bool isGuess = userPassword == std::string_view("guess");
        TestPeer peer;
        EXPECT_EQ(peer.signOn({.name = "ANN", .functions = functions, .userId = "ann"}), signOnAccepted);
        EXPECT_EQ(peer.proveBoth("secret", userPassword), good * 100 + bad);
        EXPECT_EQ(mistakes(), before + isGuess);
        EXPECT_EQ(told().find("0447") != std::string::npos, isGuess);
    }

    EXPECT_EQ(commit([](TmTxnDesc* txn) {
                  const AdmAnswer answer = admRegisterNode(txn, {.name = "BEA", .password = "beas"});
                  return answer ? answer
                                : admRegisterAdmin(txn, {.name = "BEA", .password = "beas", .ownedNode = "BEA"});
              }),
              admOk);
    TestPeer owner; // the only client of BEA that uses AES
    EXPECT_EQ(owner.signOn({.name = "BEA", .functions = functions, .userId = "bea"}), signOnAccepted);
    EXPECT_EQ(owner.proveBoth("beas", "beas"), good * 100 + good);
    // ANN could no longer use DES after a session with AES. Here the administrator of the same
    // name took part in that session, and the node may still come with an older client.
    EXPECT_TRUE(TestPeer().enter({.name = "BEA", .functions = without(canAes)}, "beas"));

    // An account of this machine proves the name of the node, but not that of the user.
    TestPeer vouchedFor({.isAuthorized = true}), other({.isAuthorized = true});
    EXPECT_EQ(vouchedFor.signOn({.name = "ANN", .functions = functions}), signOnAccepted);
    // The result arrives without any password being sent, and the session is served.
    EXPECT_TRUE(vouchedFor.receive().code() == VB_AuthResultEx && vouchedFor.isServed());
    EXPECT_EQ(other.signOn({.name = "ANN", .functions = functions, .userId = "joe"}), signOnAccepted);
    // As soon as a user is named, the machine's account is no proof any more: an empty node
    // password and a wrong user password are both refused.
    EXPECT_EQ(other.proveBoth("", "wrong"), bad * 100 + bad);
}

TEST_F(SignOns, ScheduledSessionsAreCountedOnceWhateverBecomesOfThem)
{
    // Static, because the two routines below capture nothing and must still reach the counters.
    static int begun, ended, refusal;
    // Static values outlive the test, so a repeated run has to begin at 0 again.
    begun = ended = refusal = 0;
    // The first routine returns the refusal if there is one and otherwise counts and returns 0. A
    // refused session must therefore not be ended, or the counters would drift apart.
    smScheduledSessions = {[] { return refusal ? refusal : (begun++, 0); }, [] { ended++; }};
    // The peer is gone when the call returns, so this is a sign-on that never proves its password.
    const auto attempt = [](const char* name) {
        TestPeer peer;
        return peer.signOn({.kind = SessionKind::scheduledNode, .name = name});
    };
    EXPECT_EQ(attempt("ANN"), signOnAccepted);
    EXPECT_EQ(attempt("NOBODY"), signOnUnknown);
    {
        TestPeer ann;
        EXPECT_EQ(ann.signOn({.kind = SessionKind::scheduledNode, .name = "ANN"}), signOnAccepted);
        // Whatever was counted during the sign-on has been given back by now; the session itself
        // counts from its proof on.
        EXPECT_EQ(begun, ended); // the session does not count before its password is proved
        EXPECT_EQ(ann.prove("secret"), AuthVerdict::accepted);
    }
    refusal = 13;
    EXPECT_EQ(attempt("ANN"), signOnNotNow);
    // The refused attempt added nothing, as the routine returned 13 before it counted. Every begin
    // has its end, whether the sign-on was dropped, refused or completed.
    EXPECT_EQ(begun, 4);
    EXPECT_EQ(ended, 4);
}

// ---- New passwords -------------------------------------------------------------------------------------------------

static AuthVerdict tryPassword(const TestSignOn& as, const std::string& password)
{
    TestPeer peer;
    // When the sign-on is not accepted, no password is sent and the result is AuthVerdict{0}.
    return peer.signOn(as) == signOnAccepted ? peer.prove(password) : AuthVerdict{0};
}

// The key that enciphers the old and new password on their way: one made from the password, or the
// session's own.
enum class VerifierKey { ofPassword, ofSession };

// Works on a peer that is already signed on, so that a test can act between the proof and the
// change. `password` makes the key, while `claimedOld` is what the peer says the old password is;
// they differ when a test lies. The result is the reason why the transaction failed, or 0.
static int replacePassword(TestPeer& peer, const std::string& password, const std::string& claimedOld,
                           const std::string& next, std::uint8_t vote, VerifierKey with = VerifierKey::ofPassword)
{
    SecretKey key = peer.sess.key;
    // For ofSession the key stays that of the session. Otherwise a key from the password replaces
    // it, of the same kind: the length of the session's key tells AES from DES.
    const bool made = with == VerifierKey::ofSession || smVerifierKey(password, key.size() == aesKeySize, key);
    EXPECT_TRUE(made);
    std::vector<std::byte> oldVerifier, newVerifier;
    EXPECT_TRUE(smEncrypt(key, std::as_bytes(std::span(claimedOld)), oldVerifier));
    EXPECT_TRUE(smEncrypt(key, std::as_bytes(std::span(next)), newVerifier));
    peer.send(VB_BeginTxn);
    peer.send(
        VerbBuilder(VB_VerUpd).set(vb::VerUpd::oldVerifier, oldVerifier).set(vb::VerUpd::newVerifier, newVerifier));
    return peer.endTxn(vote);
}

// A whole session for one change: sign on, prove, replace, sign off. `password` must be valid now,
// or the test fails before the change is tried.
static int changePassword(const TestSignOn& as, const std::string& password, const std::string& claimedOld,
                          const std::string& next, std::uint8_t vote, VerifierKey with = VerifierKey::ofPassword)
{
    TestPeer peer;
    EXPECT_EQ(peer.signOn(as), signOnAccepted);
    EXPECT_EQ(peer.prove(password), AuthVerdict::accepted);
    const int reason = replacePassword(peer, password, claimedOld, next, vote, with);
    peer.send(VB_SignOff);
    EXPECT_FALSE(peer.receive());
    return reason;
}

TEST_F(SignOns, PasswordsChangeOnlyWhenAllAgree)
{
    // The client's vote at the end of the transaction. Even a correct change is dropped when the
    // client votes to undo it.
    enum : std::uint8_t { commitIt = 1, undoIt = 2 };
    // Each session changes only its own password.
    EXPECT_EQ(commit([](TmTxnDesc* txn) { return admRegisterAdmin(txn, {.name = "ANN", .password = "secret"}); }),
              admOk);
    TestSignOn node{.name = "ANN"}, admin = asAdmin("ANN");
    // DES has to come first, since ANN is refused with it once she has used AES.
    for (const bool aes : {false, true}) {
        node.functions.set(canAes, aes);
        TestSignOn change = node;
        change.kind = SessionKind::nodePassword;
        told();
        EXPECT_EQ(changePassword(change, "secret", "SECRET", "NEXT", undoIt), nodeByClient);
        // The peer has proved its password and still must name the old one correctly in the change
        // itself.
        EXPECT_EQ(changePassword(change, "secret", "OTHER", "NEXT", commitIt), nodeBadPassword);
        EXPECT_EQ(changePassword(change, "secret", "SECRET", "NOT GOOD", commitIt), nodeBadPassword);
        // Everything is right except the key: the session's key is refused as long as
        // allowOldVerifier is off.
        EXPECT_EQ(changePassword(change, "secret", "SECRET", "NEXT", commitIt, VerifierKey::ofSession),
                  nodeBadPassword);
        // One message for each of the three bad changes. The one that the client undid leaves
        // none.
        EXPECT_EQ(told(), "0424 0500 0424 ");
        EXPECT_EQ(tryPassword(node, "secret"), AuthVerdict::accepted);
        EXPECT_EQ(changePassword(change, "secret", "SECRET", "NEXT", commitIt), 0);
        EXPECT_EQ(tryPassword(node, "next"), AuthVerdict::accepted);
        // The administrator ANN keeps its password when the node of the same name changes its own.
        EXPECT_EQ(tryPassword(admin, "secret"), AuthVerdict::accepted);
        options.allowOldVerifier = true;
        // With the option on, the session's key is accepted. This also sets the password back to
        // "secret", which the next round expects.
        EXPECT_EQ(changePassword(change, "next", "NEXT", "SECRET", commitIt, VerifierKey::ofSession), 0);
        options.allowOldVerifier = false;
    }
    const std::string longest(64, 'X');
    node.kind = SessionKind::nodePassword;
    EXPECT_EQ(changePassword(node, "secret", "SECRET", longest, commitIt), 0);
    TestPeer late; // its password is no longer valid when it proves that
    EXPECT_EQ(late.signOn(node), signOnAccepted);
    EXPECT_EQ(late.prove(longest), AuthVerdict::accepted);
    EXPECT_EQ(changePassword(node, longest, longest, "SECRET", commitIt), 0);
    // `late` proved a password that another session has replaced since. The server must compare
    // with what is stored now, not with what was valid at the sign-on, or a forgotten session
    // could take the node over.
    EXPECT_EQ(replacePassword(late, longest, longest, "STOLEN", commitIt), nodeBadPassword);
    node.kind = SessionKind::node;

    TestSignOn disguised = asAdmin("ANN", SessionKind::adminPassword); // pretends to be a node
    disguised.type = ClientType::node;
    disguised.protocolLevel = 102;
    // By its type, protocol level and functions this looks like a node. The kind of session still
    // decides whose password changes: the administrator gets "boss" and the node keeps "secret".
    disguised.functions = without(canEnhancedSignOn);
    EXPECT_EQ(changePassword(disguised, "secret", "SECRET", "BOSS", commitIt), 0);
    EXPECT_EQ(tryPassword(admin, "boss"), AuthVerdict::accepted);
    EXPECT_EQ(tryPassword(node, "secret"), AuthVerdict::accepted);
}

TEST_F(SignOns, ExpiredPasswordsOpenNothingButTheirChange)
{
    // One day more than the 90 days that the setting allows.
    change("ANN", &Node::passwordDate, std::optional(addDays(localDate(), -91)));
    set(&ServerSettings::passwordDays, std::uint16_t{90});
    TestSignOn node{.name = "ANN"};
    EXPECT_EQ(TestPeer().signOn(node), signOnExpired);
    // This kind of session accepts an expired password, because its purpose is to replace it.
    node.kind = SessionKind::nodePassword;
    EXPECT_EQ(changePassword(node, "secret", "SECRET", "NEXT", 1), 0);
    node.kind = SessionKind::node;
    EXPECT_EQ(tryPassword(node, "next"), AuthVerdict::accepted);

    EXPECT_EQ(commit([](TmTxnDesc* txn) {
                  EXPECT_EQ(admRegisterAdmin(txn, {.name = "ANN", .password = "next", .ownedNode = "ANN"}), admOk);
                  for (const char* const name : {"ANN", "JOE"}) {
                      Administrator admin{.name = name};
                      // The record is fetched first, and then just the date is written back. Both
                      // administrators now have expired passwords, JOE for the checks at the end.
                      EXPECT_EQ(administrators.fetch(txn, admin), tbOk);
                      admin.passwordDate = addDays(localDate(), -91);
                      EXPECT_EQ(administrators.update(txn, admin, &Administrator::passwordDate), tbOk);
                  }
                  return admOk;
              }),
              admOk);
    // A node that only the server calls replaces it during the sign-on, also in the name of its own administrator.
    change("ANN", &Node::passwordDate, std::optional(addDays(localDate(), -91)));
    change("ANN", &Node::sessionsByServerOnly, true);
    TestPeer called;
    TestSignOn byUser{.name = "ANN", .userId = "ann"};
    byUser.functions.set(canUserId);
    byUser.functions.set(canRenewPassword);
    // The answer says expired, yet the conversation goes on: this client has canRenewPassword, so
    // it can prove the old password and replace it on the same connection.
    EXPECT_EQ(called.signOn(byUser), signOnExpired);
    EXPECT_EQ(called.prove("next"), AuthVerdict::accepted);
    EXPECT_EQ(replacePassword(called, "next", "NEXT", "THIRD", 1), 0);
    node.kind = SessionKind::nodePassword;
    EXPECT_EQ(tryPassword(node, "third"), AuthVerdict::accepted);

    told();
    // A node learns at the sign-on that its password is expired, an administrator only after
    // proving it.
    EXPECT_EQ(tryPassword(asAdmin("JOE"), "joes"), AuthVerdict::expired);
    EXPECT_EQ(told(), "0470 ");
    EXPECT_EQ(changePassword(asAdmin("JOE", SessionKind::adminPassword), "joes", "JOES", "NEXT", 1), 0);
    EXPECT_EQ(tryPassword(asAdmin("JOE"), "next"), AuthVerdict::accepted);
}

// ---- Registration --------------------------------------------------------------------------------------------------

TEST_F(SignOns, NodesRegisterThemselvesWhereTheyMay)
{
    set(&ServerSettings::openRegistration, true);
    // Registers a node in one transaction and returns the reason for its failure, or 0. The vote
    // decides at the end whether the registration stays.
    const auto enroll = [](const std::string& name, std::uint8_t vote, std::string_view password = "pass") {
        TestPeer peer;
        EXPECT_EQ(peer.signOn({.kind = SessionKind::openRegistration, .name = name}), signOnAccepted);
        peer.send(VB_BeginTxn);
        peer.send(VerbBuilder(VB_OpenReg)
                      .set(vb::OpenReg::verifier, std::as_bytes(std::span(password)))
                      .set(vb::OpenReg::contact, "room 7"));
        const int reason = peer.endTxn(vote);
        peer.send(VB_SignOff);
        return reason;
    };
    told();
    EXPECT_EQ(enroll("new", 2), nodeByClient);
    // The first attempt was undone by its vote, so the name is still free. The third finds it
    // taken, although it is written in capitals.
    EXPECT_EQ(enroll("new", 1), 0);
    EXPECT_EQ(enroll("NEW", 1), nodeNameTaken);
    EXPECT_EQ(enroll("N*W", 1), nodeBadName);
    EXPECT_EQ(enroll("BOB", 1), 0); // an administrator with this name exists
    EXPECT_EQ(enroll("EMPTY", 1, ""), nodeBadPassword);
    EXPECT_EQ(told(), "0460 0462 0463 ");
    EXPECT_EQ(tryPassword({.name = "NEW"}, "pass"), AuthVerdict::accepted);
    EXPECT_EQ(tryPassword(asAdmin("NEW"), "pass"), AuthVerdict::accepted);
    // The registration also made an administrator NEW with the same password and rights over the
    // node. BOB existed before, so the node BOB is new, but the administrator BOB gets no rights
    // over it. Otherwise anybody could choose a node's name to suit an existing administrator.
    EXPECT_EQ(admAuthOwner("NEW", "NEW"), admOk);
    EXPECT_EQ(tryPassword({.name = "BOB"}, "pass"), AuthVerdict::accepted);
    EXPECT_EQ(admAuthOwner("BOB", "BOB"), admNotAuthorized);
}

// ---- Servers -------------------------------------------------------------------------------------------------------

static Connection openToMyself(const std::string&, const std::string&)
{
    // This server talks to itself: one end goes to a thread that serves it like any incoming
    // session, the other to the caller who wanted to connect. The addresses are ignored. The
    // thread holds its own copy of its end, as this function returns at once.
    const auto [client, server] = MemoryConnection::pair();
    EXPECT_EQ(pkCreateThread("server", [end = server] { return smExecuteSession(end); }), 0);
    return client;
}

static ServRc openSession(OpenMode mode, ServerSession& session)
{
    ServOpen request;
    request.server = "SERVER1";
    request.mode = mode;
    return smServOpenSession(request, session);
}

// Defines this server as its own partner. Both directions use the same definition, so sessions
// work only while this password is the server's own. A second call with the same name replaces the
// definition.
static void defineMyself(const std::string& password)
{
    const ServerDefinition myself{.name = "SERVER1",
                                  .highAddress = "here",
                                  .lowAddress = "1500",
                                  .password = password,
                                  .nodeName = "VAULT",
                                  .nodePassword = "v"};
    EXPECT_EQ(commit([&](TmTxnDesc* txn) { return admDefineServer(txn, myself); }), admOk);
}

TEST_F(SignOns, ServersProveToEachOtherWhoTheyAre)
{
    // From here on, connections over TCP in this test lead back to this process.
    EXPECT_EQ(smRegisterCommMethod(commTcp, openToMyself), 0);
    set(&ServerSettings::serverPassword, std::string("PARTNERS"));
    defineMyself("partners");
    for (const OpenMode mode : {OpenMode::librarySharing, OpenMode::virtualVolumes})
        for (int i = 0; i < 2; i++) { // the first session agrees on a key
            ServerSession session;
            EXPECT_EQ(openSession(mode, session), servOk);
            ASSERT_TRUE(session);
            EXPECT_TRUE(session->validated);
            EXPECT_EQ(session->ping(), 0);
        }
    // Library sharing signs on as the server itself, virtual volumes as the node VAULT that the
    // definition names.
    EXPECT_EQ(served, (std::vector<std::string>{"SERVER1 1", "SERVER1 1", "VAULT 2", "VAULT 1"}));

    set(&ServerSettings::crossDefine, true);
    // The password for a registration comes with the request, not from the definition, so the
    // wrong one fails although SERVER1 is defined correctly.
    for (const char* const password : {"partners", "other"}) {
        ServOpen request;
        request.server = "SERVER1";
        request.mode = OpenMode::registration;
        request.password = password;
        ServerSession registration;
        const bool isRight = password == std::string("partners");
        EXPECT_EQ(smServOpenSession(request, registration), isRight ? servOk : servRefused);
    }

    // The definition no longer fits the server's own password, which is still "PARTNERS".
    defineMyself("other");
    ServerSession session;
    told();
    EXPECT_EQ(openSession(OpenMode::librarySharing, session), servRefused);
    EXPECT_EQ(told(), "0451 0454 ");
}

// When this server proves itself, its last message must not help a partner to find out the password.
TEST_F(SignOns, APartnerWhoDoesNotKnowThePasswordCannotTestAny)
{
    set(&ServerSettings::serverPassword, std::string("OWN"));
    EXPECT_EQ(commit([](TmTxnDesc* txn) {
                  return admDefineServer(txn,
                                         {.name = "OLD", .highAddress = "there", .lowAddress = "1", .password = "old"});
              }),
              admOk);
    TestSignOn as = asServer(SessionKind::eventServer, "OLD");
    as.functions = without(canServerAes, otherServer);
    TestPeer old;
    EXPECT_EQ(old.signOn(as), signOnAccepted);
    EXPECT_EQ(old.prove("old"), AuthVerdict::accepted);
    SecretKey own;
    // The partner's reply is made up: it consists of equal bytes and was not enciphered with any
    // key.
    std::vector<std::byte> clear, answer(2 * desKeySize, std::byte{7}), expected;
    const Verb first = old.receive();
    // The test knows the real password and takes the part of a partner who has guessed it. It
    // deciphers the server's first message, whose first half is the key for the session.
    EXPECT_TRUE(smPasswordKey("own", false, own) && smDecrypt(own, first[vb::SignOnAuth::authData], clear));
    const SecretKey key(std::span<const std::byte>(clear).first(desKeySize));
    old.send(VerbBuilder(VB_SignOnAuth).set(vb::SignOnAuth::authData, answer));
    // Works out what the server would send if it simply processed the reply: the reply deciphered,
    // and its second half enciphered again with the key. A partner could compute this for every
    // guess and compare.
    EXPECT_TRUE(smDecrypt(key, answer, clear) && smEncrypt(key, std::span(clear).subspan(desKeySize), expected));
    const Verb last = old.receive();
    ASSERT_EQ(last.code(), VB_SignOnAuth);
    const std::span<const std::byte> sent = last[vb::SignOnAuth::authData];
    // The server does send a last message, but not the expected one, so a comparison tells nothing
    // about the guess.
    EXPECT_FALSE(std::equal(expected.begin(), expected.end(), sent.begin()));
}

TEST_F(SignOns, StorageAgentsShowTheKeyThatWasAgreedOn)
{
    set(&ServerSettings::serverPassword, std::string("OWN"));
    EXPECT_EQ(commit([](TmTxnDesc* txn) {
                  return admDefineServer(
                      txn, {.name = "AGENT", .highAddress = "there", .lowAddress = "1", .password = "a", .key = "KEY"});
              }),
              admOk);
    EXPECT_EQ(TestPeer().signOn(asServer(SessionKind::agentProxy, "AGENT")), signOnNotAllowed); // AGENT has no paths
    definePathFrom("AGENT");
    // Plays an agent to the end and describes the outcome: the verdict on the key, then "served"
    // or the messages. The agent shows its key first, then proves its password, and then the
    // server proves its own.
    const auto attempt = [](std::uint16_t mode, const char* key, const char* serverPassword) {
        told();
        TestPeer agent;
        EXPECT_EQ(agent.signOn(asServer(SessionKind::agentProxy, "AGENT")), signOnAccepted);
        agent.send(VerbBuilder(VB_ServerVerify).set(vb::ServerVerify::mode, mode).set(vb::ServerVerify::key, key));
        const Verb answer = agent.receive();
        // Without a verdict on the key the conversation is over, and the result holds the messages
        // alone, as in the last case below with mode 0.
        if (answer.code() != VB_ServerVerifyResp) {
            agent.leave();
            return told();
        }
        const int verdict = answer[vb::ServerVerifyResp::result];
        EXPECT_EQ(agent.prove("a"), AuthVerdict::accepted);
        const bool isRight = agent.letServerProve(serverPassword);
        // The agent has the last word on the server's proof. If it reports 2, its ping must stay
        // unanswered.
        agent.send(VerbBuilder(VB_AuthResult).set(vb::AuthResult::result, isRight ? 1 : 2));
        const bool isServed = agent.send(VB_Ping) && agent.receive();
        agent.leave();
        return std::to_string(verdict) + (isServed ? " served" : " " + told());
    };
    EXPECT_EQ(attempt(1, "KEY", "own"), "1 served");
    // The verdict 4 on the key does not stop the exchange of passwords. That the key was wrong
    // takes effect afterwards: the agent is not served.
    EXPECT_EQ(attempt(1, "OTHER", "own"), "4 0472 ");
    EXPECT_EQ(attempt(1, "KEY", "other"), "1 0451 ");
    EXPECT_EQ(attempt(0, "KEY", "own"), "0444 0484 ");
}
