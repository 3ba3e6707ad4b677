// How the kinds of sessions differ, and how each signs on.
#pragma once

#include "session/signon/smkind.h"

enum KindTrait : unsigned {
    saysMore = 1,     // a SignOnEnhanced follows the SignOn, whatever the peer can do
    comparesKeys = 2, // both servers show the verification key that they have agreed on
    usesAnyPort = 4,  // also the clients' one, where administrators have their own
    isEssential = 8,  // is served even when other sessions are not
};

struct SessionKindRow {
    SessionKind kind;
    ClientType clientType;  // none: node or server, as the peer says
    SessionRoutine signOn;  // checks who it is, and has the session run
    unsigned traits;        // KindTrait
    Message<> purpose = {}; // of a session with another server, for messages
    bool has(KindTrait trait) const { return traits & trait; }
};
const SessionKindRow* smFindKind(SessionKind kind); // null: no peer can sign on with it

// Gives back what a sign-on has opened, however it ends.
template <typename Routine> class AtEnd
{
public:
    explicit AtEnd(Routine routine) : routine(routine) {}
    ~AtEnd() { routine(); }
    AtEnd(const AtEnd&) = delete;
    AtEnd& operator=(const AtEnd&) = delete;

private:
    const Routine routine;
};

// Signed on: the kind's own routine goes on.
void smRunSession(SESSDESC& sess, SignOn& signOn);
void smNoteSignedOn(SESSDESC& sess); // where there is no such routine: the peer has proved who it is

// There are MAXSESSIONS places for clients. Who signs on while there is none is refused, but only who has proved who he
// is takes one. False: it has been told.
[[nodiscard]] bool smFindPlace(const SESSDESC& sess);
[[nodiscard]] bool smTakePlace(SESSDESC& sess); // others were faster: the session is over, and its client comes again

// Without a verb it is a web browser's. False: nobody has registered for it.
bool smRunConversation(SESSDESC& sess, const Verb& first);
void smRefuseBrowser(SESSDESC& sess, const Verb& none);
void SmTolvSession(SESSDESC& sess, const Verb& verb); // a client of the former level

// How they sign on.
void smOpenRegistration(SESSDESC& sess, SignOn& signOn);
void smNodePasswordSetup(SESSDESC& sess, SignOn& signOn);
// Goes on with the node, if it can be had. Whoever only says its name keeps nobody from changing or removing it: it is
// in use from smNoteNode on.
[[nodiscard]] AdmAnswer smWithNode(SESSDESC& sess, SignOn& signOn, void (*goOn)(SESSDESC&, SignOn&));
// The peer has proved the password. From now on the node has had clients that name things like this; older ones are
// told apart by it. False: he cannot come in, and gets no answer.
[[nodiscard]] bool smNoteNode(SESSDESC& sess, SignOn& signOn, std::uint16_t names);
void HandleNodeSession(SESSDESC& sess, SignOn& signOn);
void smServerNodeSetup(SESSDESC& sess, SignOn& signOn);
void smRelayedNodeSetup(SESSDESC& sess, SignOn& signOn, const RelayedClient& client);
void smAdminSetup(SESSDESC& sess, SignOn& signOn);
void smProxySetup(SESSDESC& sess, const Verb& first); // a web proxy, whose session has no kind
void smServerSetup(SESSDESC& sess, SignOn& signOn);
void smServerRegistration(SESSDESC& sess, SignOn& signOn);
void DoDbServer(SESSDESC& sess, SignOn& signOn);

// The other server shows its key before its password. False: the session is over.
[[nodiscard]] bool smCompareKeys(SESSDESC& sess, std::string_view known, KeyState& state);
