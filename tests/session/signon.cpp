// Sign-ons: who is accepted, and the answers to those who are refused.
#include "inventory/imfs.h"
#include "kernel/options.h"
#include "session/signonfixture.h"
#include "session/verbs/smcipher.h"
#include "support/agentpath.h"

// ---- Passwords -----------------------------------------------------------------------------------------------------

TEST_F(SignOns, OnlyWhoKnowsThePasswordComesIn)
{
    // Signs on, proves the password and then tries a ping, because a good verdict alone does not
    // show that the session is served. Both must agree: an accepted peer gets its ping answered.
    const auto attempt = [](const TestSignOn& as, const std::string& password) {
        TestPeer peer;
        EXPECT_EQ(peer.signOn(as), signOnAccepted);
        const AuthVerdict verdict = peer.prove(password);
        const bool isIn = verdict == AuthVerdict::accepted && peer.send(VB_Ping) && peer.receive().code() == VB_Ping;
        peer.send(VB_SignOff);
        EXPECT_EQ(isIn, verdict == AuthVerdict::accepted);
        return verdict;
    };
    for (const FunctionMap& functions : {oldClient, without(canAes), newClient}) {
        // The name is written "Ann" here and the password "Secret" below, while other tests use
        // "ANN" and "secret": upper and lower case make no difference.
        TestSignOn ann{.name = "Ann", .functions = functions}, eve{.name = "EVE", .functions = functions};
        TestSignOn joe = asAdmin("joe");
        joe.functions = functions;
        EXPECT_EQ(attempt(ann, "Secret"), AuthVerdict::accepted);
        EXPECT_EQ(attempt(joe, "joes"), AuthVerdict::accepted);
        // Reading the messages also clears them, so the next call shows just those of the three
        // refusals, in their order.
        told();
        EXPECT_EQ(attempt(ann, "wrong"), AuthVerdict::refused);
        EXPECT_EQ(attempt(joe, "wrong"), AuthVerdict::refused);
        EXPECT_EQ(attempt(eve, ""), AuthVerdict::refused); // EVE has no password
        EXPECT_EQ(told(), "0424 0418 0424 ");
    }
    for (const FunctionMap& functions : {without(canAes), newClient})
        EXPECT_EQ(attempt({.name = "EVE", .functions = functions}, "-"), AuthVerdict::refused);
    // ANN and JOE came in once for each of the three kinds of client. None of the refused attempts
    // reached a session routine.
    EXPECT_EQ(served.size(), 6u);

    set(&ServerSettings::authentication, false);
    TestPeer peer;
    // Without authentication the result follows the sign-on at once, even for EVE, who has no
    // password, and the session answers a ping.
    EXPECT_EQ(peer.signOn({.name = "EVE"}), signOnAccepted);
    EXPECT_TRUE(peer.receive().code() == VB_AuthResult && peer.send(VB_Ping) && peer.receive().code() == VB_Ping);
}

// Sends two keys and `more` bytes, enciphered with the password, and leaves after the answer. True: the answer shows
// that the password is right.
static bool tells(const TestSignOn& as, std::string_view password, std::size_t keySize, std::size_t more)
{
    TestPeer peer;
    SecretKey key;
    // The size of the key chooses the cipher. The message is two keys long, and `more` makes it
    // too long on purpose.
    std::vector<std::byte> keys(2 * keySize + more, std::byte{7}), message;
    EXPECT_EQ(peer.signOn(as), signOnAccepted);
    EXPECT_TRUE(smPasswordKey(password, keySize == aesKeySize, key) && smEncrypt(key, keys, message));
    peer.send(VerbBuilder(VB_SignOnAuth).set(vb::SignOnAuth::authData, message));
    const Verb answer = peer.receive();
    // The first of the two keys is the one that the server must use for its answer. Only someone
    // who could decipher the message with the password's key knows it, so an answer that deciphers
    // to it gives the password away as right.
    const SecretKey session{std::span<const std::byte>(keys).first(keySize)};
    const bool isRead = answer.code() == VB_SignOnAuth && smDecrypt(session, answer[vb::SignOnAuth::authData], message);
    const bool isEcho = isRead && std::equal(keys.begin(), keys.begin() + static_cast<std::ptrdiff_t>(keySize),
                                             message.begin(), message.begin() + static_cast<std::ptrdiff_t>(keySize));
    // Leaves before the sign-on is complete. The server counts that as a bad password, even if the
    // password was right.
    peer.leave();
    return isEcho;
}

TEST_F(SignOns, StrangersLearnNothingAndTakeNobodysPlace)
{
    const TestSignOn ann{.name = "ANN"}, oldAnn{.name = "ANN", .functions = without(canAes)};
    const auto mistakes = [] { return nodeDirectory.find("ANN")->badPasswords; };
    EXPECT_TRUE(tells(oldAnn, "secret", desKeySize, 0)); // an old client must be able to sign on
    EXPECT_EQ(mistakes(), 1);                            // the sign-on was not finished
    // A complete sign-on sets the count of mistakes back to 0. It also shows the server that ANN
    // can use AES, which closes the weaker way for her from here on.
    EXPECT_TRUE(TestPeer().enter(ann, "secret"));
    EXPECT_EQ(mistakes(), 0);
    const struct {
        const TestSignOn& as;
        std::size_t keySize, more;
        bool tells;
    } cases[] = {
        {oldAnn, desKeySize, 0, false}, // ANN has used AES
        {ann, aesKeySize, 1, false},
        {ann, aesKeySize, 16, false},
        {ann, aesKeySize, 0, true},
    };
    for (const auto& one : cases)
        EXPECT_EQ(tells(one.as, "secret", one.keySize, one.more), one.tells) << one.keySize << " " << one.more;
    // One for each case, including the last, where the password was right but the peer left early.
    EXPECT_EQ(mistakes(), 4);

    const TestSignOn bea{.name = "BEA"};
    TestSignOn owner = asAdmin("BEA");
    owner.functions = without(canAes);
    EXPECT_EQ(commit([](TmTxnDesc* txn) {
                  // Node and administrator BEA begin with the same password. The second
                  // registration runs only if the first succeeded, because admOk counts as false.
                  const AdmAnswer answer = admRegisterNode(txn, {.name = "BEA", .password = "beas"});
                  return answer ? answer : admRegisterAdmin(txn, {.name = "BEA", .password = "beas"});
              }),
              admOk);
    EXPECT_TRUE(TestPeer().enter(bea, "beas"));
    // The node has signed on with AES, and the administrator has the same name and password. An
    // answer with DES would let a stranger test the node's password through the administrator, so
    // there is none until the two passwords differ.
    EXPECT_FALSE(tells(owner, "beas", desKeySize, 0));
    EXPECT_EQ(commit([](TmTxnDesc* txn) { return admSetAdminPassword(txn, "BEA", "own"); }), admOk);
    EXPECT_TRUE(tells(owner, "own", desKeySize, 0));

    TestSignOn newcomer = asServer(SessionKind::serverRegistration, "ANYBODY");
    set(&ServerSettings::serverPassword, std::string("OWN"));
    set(&ServerSettings::crossDefine, true);
    EXPECT_EQ(TestPeer().signOn(newcomer), signOnAccepted);
    // Registering servers must know AES as well: the same request without it is too old.
    newcomer.functions = without(canServerAes, otherServer);
    EXPECT_EQ(TestPeer().signOn(newcomer), signOnTooOld);

    options.maxSessions = 2;
    TestPeer silent[2];
    // Both peers stay connected but prove nothing. They fill the limit of two by number, and still
    // BEA gets in, because a session takes a place only after its password is proved.
    for (TestPeer& peer : silent) EXPECT_EQ(peer.signOn(bea), signOnAccepted);
    EXPECT_TRUE(TestPeer().enter(bea, "beas"));
}

TEST_F(SignOns, WhatHasChangedSinceItsBeginEndsASignOn)
{
    // Leaves a peer halfway, after the sign-on and before the password, so that the accounts can
    // change in between.
    const auto begin = [](const TestSignOn& as) {
        auto peer = std::make_unique<TestPeer>();
        EXPECT_EQ(peer->signOn(as), signOnAccepted);
        return peer;
    };
    const TestSignOn ann{.name = "ANN"}, joe = asAdmin("JOE"), bob = asAdmin("BOB");
    const auto asAnn = begin(ann), asJoe = begin(joe), asBob = begin(bob);
    EXPECT_EQ(commit([](TmTxnDesc* txn) {
                  bool isNodeFree = false, isAdminFree = false;
                  // A reservation would find the names in use if a proved session held them.
                  // Sign-ons that are merely begun must not block an administrator's work.
                  EXPECT_TRUE(admReserveNode(txn, "ANN", isNodeFree) == admOk &&
                              admReserveAdmin(txn, "JOE", isAdminFree) == admOk);
                  EXPECT_TRUE(isNodeFree && isAdminFree); // nobody has proved a password yet
                  const AdmAnswer answer = admSetNodePassword(txn, "ANN", "next");
                  return answer ? answer : admSetAdminPassword(txn, "JOE", "next");
              }),
              admOk);
    // ANN and JOE were reserved and got new passwords after their sign-on began, so even their
    // old, then valid passwords fail. BOB was not touched and can finish.
    EXPECT_NE(asAnn->prove("secret"), AuthVerdict::accepted);
    EXPECT_NE(asJoe->prove("joes"), AuthVerdict::accepted);
    EXPECT_EQ(asBob->prove("bobs"), AuthVerdict::accepted);
    EXPECT_TRUE(TestPeer().enter(ann, "next") && TestPeer().enter(joe, "next"));
}

// ---- Refusals ------------------------------------------------------------------------------------------------------

struct Attempt {
    TestSignOn as;
    int answer;
    // The messages expected on the server's side, each number followed by a space.
    const char* told;
};

// Makes one sign-on after another and compares the answer the peer gets with the messages that the
// server's people see. After its answer the peer must receive nothing more.
static void expectAll(std::initializer_list<Attempt> attempts, std::string (*told)(), const TestMethod& method = {})
{
    // Drops the messages of earlier steps, so that the first comparison starts from nothing.
    told();
    for (const Attempt& attempt : attempts) {
        TestPeer peer(method);
        EXPECT_EQ(peer.signOn(attempt.as), attempt.answer) << attempt.told;
        EXPECT_FALSE(peer.receive()) << attempt.told;
        peer.leave();
        EXPECT_EQ(told(), attempt.told);
    }
}

TEST_F(SignOns, WhoDoesNotFitGetsOneAnswerAndPeopleReadWhy)
{
    FunctionMap unicode = newClient, deltas = newClient;
    // Each of the two maps differs from that of a valid client in one function, so just that
    // function can be the reason for the refusal.
    unicode.set(wantsUnicode);
    deltas.set(canSubfileOffers);
    TestSignOn consoleAsNode = asAdmin(serverConsole), agent = asServer(SessionKind::agentProxy);
    consoleAsNode.type = ClientType::node;
    consoleAsNode.protocolLevel = 102;
    // Without a path an agent would be refused for that reason, before its level mattered.
    definePathFrom(agent.name);
    const auto agentOf = [&agent](const ClientLevel& level) {
        agent.level = level;
        return agent;
    };
    expectAll(
        {
            {{.name = ""}, signOnUnknown, "0422 "},
            {{.name = "NOBODY"}, signOnUnknown, "0422 "},
            {{.name = "VAULT"}, signOnUnknown, "4387 "},
            {{.name = "ANN", .protocolLevel = 101}, signOnTooOld, "0428 "},
            {{.name = "ANN", .protocolLevel = 103}, signOnTooNew, "0427 "},
            {{.name = "ANN", .functions = unicode}, signOnInternal, "0427 "},
            {{.name = "ANN", .functions = deltas}, signOnTooOld, "0428 "},
            {{.kind = SessionKind::upgrade, .name = "ANN"}, signOnUnknown, "0421 "},
            {{.kind = SessionKind::openRegistration, .name = "NEW"}, signOnNoRegistration, "0426 "},
            {{.kind = SessionKind::serverNode, .type = ClientType::serverNode, .name = "ANN"},
             signOnNotAllowed,
             "4384 "},
            {asAdmin("NOBODY"), signOnUnknown, "0423 "},
            {asAdmin(serverConsole), signOnUnknown, "0419 "},
            {consoleAsNode, signOnUnknown, "0419 "},
            {asServer(SessionKind::libraryClient), signOnNotNow, "0453 "},
            {asServer(SessionKind::serverRegistration), signOnNotNow, "0457 "},
            {agentOf({5, 2, 2, 0}), signOnTooOld, "4723 "},
            {agentOf({5, 5, 8, 0}), signOnNoRoom, "4746 "},
            {agentOf({6, 1, 0, 0}), signOnNoRoom, "4746 "},
            {agentOf({5, 2, 3, 0}), signOnNotNow, "0453 "},
            {agentOf({5, 5, 7, 9}), signOnNotNow, "0453 "},
        },
        told);
    EXPECT_TRUE(served.empty());
}

TEST_F(SignOns, TheStateOfServerAndNodeDecidesToo)
{
    const TestSignOn ann{.name = "ANN"}, joe = asAdmin("JOE");
    pkSetSessionsEnabled(noSessions);
    expectAll({{ann, signOnNotNow, "0420 "}, {joe, signOnNotNow, "0420 "}}, told);
    // The switch is global, so it must be back on before the next refusals, which would otherwise
    // all have this reason.
    pkSetSessionsEnabled(allSessions);

    set(&ServerSettings::archiveRetentionProtection, true);
    // The setting changes what the server offers, and a client that lacks the matching function is
    // then too old.
    EXPECT_TRUE(smServerFunctions().has(hasRetention));
    expectAll({{{.name = "ANN", .functions = without(canRetention)}, signOnTooOld, "0428 "}}, told);
    set(&ServerSettings::archiveRetentionProtection, false);
    EXPECT_FALSE(smServerFunctions().has(hasRetention));

    options.adminOnClientPort = false;
    expectAll({{joe, signOnUnknown, "0474 "}}, told, {.onClientPort = true});
    // Here the connection itself is not authorized, so the peer gets no answer to its sign-on and
    // -1 stands for that.
    expectAll({{ann, -1, "9999 "}}, told, {.isAuthorized = false});

    change("ANN", &Node::isLocked, true);
    expectAll({{ann, signOnLocked, "0430 "}}, told);
    change("ANN", &Node::isLocked, false);
    // With this value the node insists on checksums, so a client that cannot do them is refused.
    change("ANN", &Node::validateProtocol, std::uint8_t{2});
    expectAll({{{.name = "ANN", .functions = without(canCrc)}, signOnTooOld, "0428 "}}, told);
    // Comes last, because with an expired password ANN would not get as far as the other checks.
    change("ANN", &Node::passwordDate, std::optional(addDays(localDate(), -91)));
    expectAll({{ann, signOnExpired, "0425 "}}, told);
}

TEST_F(SignOns, OlderClientsComeInAsLongAsTheyCanReadTheNodesNames)
{
    const TestSignOn older{.name = "ANN", .functions = without(canLanguages)};
    TestSignOn oldest = older;
    oldest.functions.set(canConverted, false);
    // Gives the refusal, 0 when the password is accepted too, or -1 when it is not. This relies on
    // signOnAccepted being 0.
    const auto enter = [](const TestSignOn& as) {
        TestPeer peer;
        const int answer = peer.signOn(as);
        return answer ? answer : peer.prove("secret") == AuthVerdict::accepted ? 0 : -1;
    };
    EXPECT_EQ(enter(oldest), signOnAccepted);
    EXPECT_EQ(enter({.name = "ANN"}), signOnAccepted); // this client can read all names
    EXPECT_EQ(enter(older), signOnAccepted);
    // The same client came in three lines earlier. Since then clients with more abilities have
    // signed on as ANN, and the oldest kind could no longer read names that they may have stored.
    EXPECT_EQ(enter(oldest), signOnTooOld);

    ASSERT_EQ(imInit(), 0);
    TmTxn txn(HERE);
    Filespace fs{.node = *admGetNodeId("ANN"), .name = "/home", .nameCode = imUnicodeFs};
    EXPECT_EQ(imAddFs(txn, fs), imOk);
    // The transaction must end first, so that the following sign-ons see the filespace. Its
    // Unicode name now shuts out the client without canLanguages too, while the new client still
    // comes in.
    EXPECT_EQ(txn.end(), tmOk);
    EXPECT_EQ(enter(older), signOnTooOld);
    EXPECT_EQ(enter({.name = "ANN"}), signOnAccepted);
    imHalt();
}

TEST_F(SignOns, NoMoreNodesThanAllowedButAlwaysAnAdministrator)
{
    options.maxSessions = 2;
    TestPeer first, second, third, admin;
    for (TestPeer* const peer : {&first, &second}) {
        EXPECT_EQ(peer->signOn({.name = "ANN"}), signOnAccepted);
        EXPECT_EQ(peer->prove("secret"), AuthVerdict::accepted);
    }
    told();
    // Two proved sessions fill the limit. An administrator can still sign on, so that someone can
    // always manage a full server.
    EXPECT_EQ(third.signOn({.name = "ANN"}), signOnNoRoom);
    EXPECT_EQ(told(), "0429 ");
    EXPECT_EQ(admin.signOn(asAdmin("JOE")), signOnAccepted);
    // The place becomes free with the end of a served session, and the fourth peer takes it.
    first.leave();
    third.leave();
    TestPeer fourth;
    EXPECT_EQ(fourth.signOn({.name = "ANN"}), signOnAccepted);
}

TEST_F(SignOns, ConversationsThatAreNoSignOn)
{
    // Sends all verbs at once, reads the given number of answers and then expects the end of the
    // conversation. The result is the list of messages that this left on the server.
    const auto ends = [](std::initializer_list<VerbCode> verbs, int answers) {
        TestPeer peer;
        for (const VerbCode verb : verbs) peer.send(verb);
        for (int i = 0; i < answers; i++) EXPECT_TRUE(peer.receive());
        EXPECT_FALSE(peer.receive());
        peer.leave();
        return told();
    };
    told();
    EXPECT_EQ(ends({VB_SignOn}, 0), "0444 0421 ");
    EXPECT_EQ(ends({VB_Identify, VB_Ping}, 1), "0444 0421 ");
    // Leaving with VB_SignOff before any sign-on is polite and leaves no message, unlike a verb
    // out of turn.
    EXPECT_EQ(ends({VB_Identify, VB_SignOff}, 1), "");
    EXPECT_EQ(ends({VB_Identify, VB_QueryConfig, VB_SignOff}, 2), "");
}

TEST_F(SignOns, WhatNobodyServesSignsOnAndSaysSo)
{
    // Takes away the routine for this kind of session. The lack shows only after the password is
    // accepted: the connection then ends, with a message that says why.
    smSessionRoutines[SessionKind::mountConsole] = nullptr;
    TestPeer peer;
    EXPECT_EQ(peer.signOn(asAdmin("JOE", SessionKind::mountConsole)), signOnAccepted);
    EXPECT_EQ(peer.prove("joes"), AuthVerdict::accepted);
    EXPECT_FALSE(peer.receive());
    EXPECT_EQ(told(), "0471 ");
}
