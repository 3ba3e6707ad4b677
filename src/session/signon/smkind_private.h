// The differences between the kinds of sessions, and their sign-ons.
#pragma once

#include "session/signon/smkind.h"

enum KindTrait : unsigned {
    saysMore = 1,     // the peer always sends a SignOnEnhanced after the SignOn
    comparesKeys = 2, // both servers show the verification key that they have agreed on
    usesAnyPort = 4,  // may sign on at the clients' port even when administrators may not
    isEssential = 8,  // is served even when other sessions are not
};

struct SessionKindRow {
    SessionKind kind;
    ClientType clientType;  // none: node or serverNode, as the peer says
    SessionRoutine signOn;  // signs the peer on, and runs the session
    unsigned traits;        // KindTrait
    Message<> purpose = {}; // of a session with another server, for messages
    bool has(KindTrait trait) const { return traits & trait; }
};
const SessionKindRow* smFindKind(SessionKind kind); // null: no peer can sign on with it

// Runs the session after the peer has signed on.
void smRunSession(SmSession& sess, SignOn& signOn);
void smNoteSignedOn(SmSession& sess);

// MAXSESSIONS limits the clients that are signed on. smFindPlace only checks whether a place is free; smTakePlace takes
// it. False, after a message: no place is free.
[[nodiscard]] bool smFindPlace(const SmSession& sess);
[[nodiscard]] bool smTakePlace(SmSession& sess);

// Runs a conversation without the usual sign-on, by its first verb. False: no routine is registered for that verb.
bool smRunConversation(SmSession& sess, const Verb& first);
void smTolvSession(SmSession& sess, const Verb& verb); // a client of the former protocol level

// The sign-on routines of single kinds.
void smOpenRegistration(SmSession& sess, SignOn& signOn);
void smNodePasswordSetup(SmSession& sess, SignOn& signOn);
// Looks up the session's node, and calls `goOn` if the node can be used. It is not marked as in use before smAdmitNode.
[[nodiscard]] AdmAnswer smWithNode(SmSession& sess, SignOn& signOn, void (*goOn)(SmSession&, SignOn&));
// Marks the node as in use if `proof`, an AuthRc, says that the peer knows the password. False: the session ends
// without another answer.
[[nodiscard]] bool smAdmitNode(SmSession& sess, SignOn& signOn, int proof, std::uint16_t names);
void handleNodeSession(SmSession& sess, SignOn& signOn);
void smServerNodeSetup(SmSession& sess, SignOn& signOn);
void smRelayedNodeSetup(SmSession& sess, SignOn& signOn, const RelayedClient& client);
void smAdminSetup(SmSession& sess, SignOn& signOn);
void smProxySetup(SmSession& sess, const Verb& first);
void smServerSetup(SmSession& sess, SignOn& signOn);
void smServerRegistration(SmSession& sess, SignOn& signOn);
void doDbServer(SmSession& sess, SignOn& signOn);

// Checks the verification key that the other server shows before its password, and answers. False: the session is over.
[[nodiscard]] bool smCompareKeys(SmSession& sess, std::string_view known, KeyState& state);
