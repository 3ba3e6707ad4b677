// A client node's conversation. Each verb has a handler, which its source file registers:
//
//     static int doBackQry(NodeSession& session, const Verb& verb) { ... }
//     static const NodeVerbs verbs{{VB_BackQry, NodeRule::query, doBackQry}};
//
// Handlers, or the inventory at the commit, check whether the session may use the objects that a verb names.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <memory>
#include <optional>
#include <set>
#include <span>
#include <string>

#include "accounts/answer.h"
#include "bitfile/bf.h"
#include "db/tm.h"
#include "inventory/imchange.h"
#include "inventory/imfsdelete.h"
#include "policy/policy.h"
#include "session/session.h"
#include "session/verbs/nodereason.h"
#include "session/verbs/verbs.h"

struct NodeProxy; // see proxynode.h
struct SignOn;

struct ObjectGroup { // objects that are kept and restored together
    bool isOpen = false, isComplete = false, isReported = false;
    std::uint64_t leader = 0;
    bool leaderIsNew = false; // the next object that is stored gets the leader's id
    ImGroup type = ImGroup::peer;
    std::uint32_t fs = 0; // 0: not known yet
};

enum class NodeState : std::uint8_t { idle, begun, updates, filespaces };

struct NodeSession {
    NodeSession(SmSession& sess, SignOn& signOn) : sess(sess), signOn(signOn) {}

    SmSession& sess; // sess.nodeId: the node whose objects are used; sess.owner: the node's user, empty: all users
    SignOn& signOn;
    std::unique_ptr<BfSession> storage; // see nodeStorage()
    PolicyPointer policy;

    // The client's transaction. In handlers with NodeRule::always or idle, `txn`, `changes` and `policy` can be null.
    NodeState state = NodeState::idle;
    int reason = nodeOk;
    std::unique_ptr<TmTxn> txn;
    std::unique_ptr<ImChanges> changes;  // changes that are made at the commit
    std::vector<ImFsDeletion> deletions; // filespace deletions that begin after the commit
    Date date{};                         // when the transaction began
    std::string fsName{};                // the filespace that was last found by its name
    std::uint32_t fs = 0;
    std::uint32_t counted = 0;                        // verbs that count for the transaction's limit
    std::size_t groupedBytes = 0;                     // memory for the verbs that are not counted
    std::map<std::uint32_t*, std::uint32_t> stored{}; // objects that the commit adds to the session's counts
    bool hasDelta = false;
    std::string pool{}; // the pool of the object that was stored last
    ObjectGroup group{};
    class NodeAnswers* answers = nullptr; // not null: gathers answers while a query holds its lock
    bool awaitsData = false;
    bool isToldOfCrc = false;
    bool getsMountNotesOnly = false; // the client's user does not want to be asked about mounts again

    std::optional<bool> protectsArchives{};          // archive retention protection
    std::shared_ptr<struct NodeFilerWork> filerWork; // what a file server is to do
    std::shared_ptr<NodeProxy> proxy;                // set while the session works for another node
    std::set<std::uint32_t> begunFs{}; // filespaces whose backup start is recorded, for clients that do not report it
    std::uint32_t examined = 0;        // objects examined since the client's last report
    std::uint32_t closedToAgent = 0;   // the last volume that the storage agent could not open
    std::uint32_t* failed = nullptr;   // counts failed objects for the work that the client reported last
};

enum class NodeRule : std::uint8_t {
    always,
    idle,      // between transactions
    query,     // alone in its transaction, which ends with the answer
    restore,   // between the client's transactions: the server begins its own
    update,    // up to a limited number in one transaction
    filespace, // like `update`, but not in one transaction with other updates
    uncounted, // like `update`, but limited only by memory
    insert,    // like `update`; an object's data follows
};
// A flag in a registered verb's code: the handler is for clients that describe the work of a file server.
inline constexpr std::uint32_t forFilerWork = 1u << 31;
using NodeHandler = int (*)(NodeSession& session, const Verb& verb); // returns a NodeReason

struct NodeVerb {
    std::uint32_t code;
    NodeRule rule;
    NodeHandler handler;
    VerbCode answer{}; // the verb that ends the server's answer, if the rule is `always` or `idle`
};
class NodeVerbs // registers the handlers of a source file
{
public:
    NodeVerbs(std::initializer_list<NodeVerb> verbs);
};
const NodeVerb* nodeFindVerb(std::uint32_t code); // null: no handler
void nodeServeSession(SmSession& sess, SignOn& signOn);
[[nodiscard]] int nodeHandle(NodeSession& session, const Verb& verb); // for a verb converted from an older form

// ---- Shared by handlers --------------------------------------------------------------------------------------------

// Issues a message about a request of this session.
void nodeTell(const NodeSession& session, Message<Int, Text, Text> message);
// Tells about a bad field.
[[nodiscard]] int nodeRefuse(const NodeSession& session, const char* verb, const char* field, int offset);

struct NodeAnswer { // the reason and the message for another component's result
    int rc;
    int reason;
    Message<Int, Text, Text> message = {}; // empty: the log gets no message
};
// Looks up the result `rc`, and issues its message. Unlisted results give nodeInternal, after the message `otherwise`.
[[nodiscard]] int nodeReasonIn(const NodeSession& session, std::span<const NodeAnswer> answers, int rc,
                               Message<Int, Text, Text> otherwise);
// Returns the reason for a result, after issuing its message.
[[nodiscard]] int nodeReasonOf(const NodeSession& session, ImRc rc);
[[nodiscard]] int nodeReasonOf(const NodeSession& session, AdmAnswer answer);

// Like nodeReasonOf, for a result of the storage. `pool`: the pool that policy names.
[[nodiscard]] int nodeStoreReason(NodeSession& session, BfRc rc, std::string_view pool);

[[nodiscard]] int nodeSend(NodeSession& session, VerbBuilder& verb);  // nodeOk or nodeSessionLost
[[nodiscard]] int nodeRefuse(NodeSession& session, const Verb& verb); // ends the session: the verb must not come now

// nodeNotAuthorized: the session works as one user of the node, and `owner` is another user.
[[nodiscard]] int nodeCheckUser(const NodeSession& session, std::string_view owner);
[[nodiscard]] int nodeCheckOwner(const NodeSession& session, const ImObjectDesc& object); // the same, for backups
// Whether a backup can be replaced or made inactive now. nodeRestoreRuns: an unfinished restore may need it.
[[nodiscard]] int nodeAdmitChange(NodeSession& session, const ImObjectDesc& object);

int nodeDoEventLog(NodeSession& session, const Verb& verb);

// A binary field of a verb as text, which is how the inventory stores it.
inline std::string_view nodeTextOf(const Verb& verb, VerbBlock block) { return verb[VerbText{block.offset}]; }

struct NodeObjectFields { // where a verb names the object that it changes
    VerbNumber<std::uint32_t> fs = vb::BackDel::fsId;
    VerbNumber<std::uint8_t> type = vb::BackDel::objType;
    VerbText high = vb::BackDel::hl, low = vb::BackDel::ll;
};
ImObjectDesc nodeObjectOf(std::uint32_t node, const Verb& verb, const NodeObjectFields& fields = {});
ImObjectDesc nodeObjectInGroup(std::uint32_t node, const Verb& verb);       // with its copy group
ImBackupUpdate nodeAttributeUpdateOf(std::uint32_t node, const Verb& verb); // what a BackUpdAttr changes

// ---- Data ----------------------------------------------------------------------------------------------------------

enum class NodePath { write, read };
enum class NodeDataPath : std::uint8_t { any = 0, lan = 1, lanFree = 2 }; // fixed: stored
NodeDataPath nodeDataPathOf(const NodeSession& session, NodePath path);
// Whether the node's data may pass through this server; if not, a message says so.
bool nodeIsPathAllowed(const NodeSession& session, NodePath path);

BfSession& nodeStorage(NodeSession& session);                                     // created at the first call
inline bool nodeWaitsForMounts(std::uint8_t mountWait) { return mountWait != 2; } // the field mountWait of verbs
inline constexpr std::uint8_t nodeAsksForMounts = 1; // for mountWait: the client is asked before it has to wait
// Stores the header, and behind it the object that the client sends now.
[[nodiscard]] int nodeCreateBitfile(NodeSession& session, const BfNewObject& object, std::span<const std::byte> header);

struct NodeRetrieve {
    std::uint64_t id = 0;
    BfRange range{};
    bool isPartial = false;
    std::uint8_t mountWait = 0; // see nodeWaitsForMounts
    bool sendsHeader = false;
};
// Sends an object's data, without the verbs around it. The caller has checked that the client may have the object.
[[nodiscard]] int nodeRetrieveBitfile(NodeSession& session, const NodeRetrieve& object);
// Reports in the log that the client got an object, if the option REPORTRETRIEVE is on. `shown`: the transaction that
// sees the object; null: `node.txn`.
void nodeReportObjRestored(const NodeSession& session, std::uint64_t id, TmTxnDesc* shown = nullptr);
