// A client node's conversation. The client groups its work into transactions; each verb within one has a handler, and
// the file that has the handler enters it:
//
//     static int SmDoBackQry(NodeSession& node, const Verb& verb) { ... }
//     static const NodeVerbs verbs{{VB_BackQry, NodeRule::query, SmDoBackQry}};
//
// Whatever a verb names, the handler checks whose it is before it reads, sends or changes anything.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <memory>
#include <optional>
#include <set>
#include <span>
#include <string>

#include "bitfile/bf.h"
#include "command/admanswer.h"
#include "db/tm.h"
#include "inventory/imchange.h"
#include "inventory/imfsdelete.h"
#include "policy/policy.h"
#include "session/session.h"
#include "session/verbs/verbs.h"

struct NodeProxy; // see smproxynode.h
struct SignOn;

// What a handler answers; fixed: the client is told why its transaction was undone. The first one that is not 0 counts,
// and no further handler of the transaction runs.
enum NodeReason : int {
    nodeSessionLost = -1, // it ends at once
    nodeOk = 0,
    nodeInternal = 1,
    nodeNotFound = 2,
    nodeByClient = 3, // as it wanted
    nodeNoActive = 4, // no active version of the name
    nodeNoData = 5,
    nodeClientTooOld = 5,
    nodeBadPassword = 6,
    nodeNoMountPoint = 9,
    nodeTooLarge = 10, // for the storage pools
    nodeNoSpace = 11,
    nodeUnavailable = 12,
    nodeDataUnavailable = 14,
    nodeWriteFailed = 15, // also: somebody else holds what it needs
    nodeNoLogSpace = 16,
    nodeNoDbSpace = 17,
    nodeNoMemory = 18, // also: no policy; the session ends after its answer
    nodeNoFs = 20,
    nodeNoSetNode = 23,     // of the name that a backup set should have
    nodeNoDestination = 24, // policy has no class, no copy group or no pool for it
    nodeMayNotDelete = 27,  // what its user wants to be deleted
    nodeNoContents = 27,    // a table of them that is loaded
    nodeRuleExists = 28,
    nodeNotWritable = 29,
    nodeExists = 31,
    nodeDuplicate = 32,
    nodeBeyondEnd = 33, // of an object, as the next one
    nodePastEnd = 34,
    nodeNotAuthorized = 36,
    nodeRestoreIsOthers = 37,
    nodeRestoreRuns = 38,
    nodeInvalidVerb = 39, // its fields make no sense together
    nodeNoNode = 39,      // of the name that the client gave
    nodeReadFailed = 40,
    nodeMountLimit = 41, // its sessions use as many mount points as they may
    nodeNoSet = 42,      // of backups
    nodeNoBase = 44,
    nodeNoMerge = 45,
    nodeFsDiffers = 46, // in the form of its names
    nodeBadRequest = 47,
    nodeNoKeys = 49, // the client knows none
    nodeFsLocked = 233,
    nodeCrcFailed = 236,
    nodeBadGroup = 237,
    nodeNoCopy = 241, // in a copy pool that must have one
    nodePathNotAllowed = 245,
    nodeArchivesProtected = 247,
    nodeRetained = 248,
    nodeTooMany = 249,
    nodeHeldAlready = 250,
    nodeOldKeys = 251, // it knows them, but not in such restores
};

struct ObjectGroup { // of objects that are kept and restored together; open within one transaction
    bool isOpen = false, isComplete = false, isReported = false;
    std::uint64_t leader = 0;
    bool leaderIsNew = false; // its id is given to the next object
    ImGroup type = ImGroup::peer;
    std::uint32_t fs = 0; // 0: not known yet
};

enum class NodeState : std::uint8_t { idle, begun, updates, filespaces, answered };

struct NodeSession {
    NodeSession(SESSDESC& sess, SignOn& signOn) : sess(sess), signOn(signOn) {}

    SESSDESC& sess; // sess.nodeId: whose objects it works with; sess.owner: as which of its users, empty: all
    SignOn& signOn;
    std::unique_ptr<BfSession> storage; // while the session stores or reads
    PolicyPointer policy;               // of the node's domain; there is one in every handler

    // The client's transaction. In every handler but those of the rule `idle` there are `txn` and `changes`.
    NodeState state = NodeState::idle;
    int reason = nodeOk;
    std::unique_ptr<tmTxn> txn;
    std::unique_ptr<ImChanges> changes;  // made when it commits
    std::vector<ImFsDeletion> deletions; // begun when it has committed
    Date date{};                         // when it began: that of its objects
    std::string fsName{};                // of the filespace that it has asked for last; empty: for none
    std::uint32_t fs = 0;                // its id
    std::uint32_t counted = 0;           // verbs that change something
    std::size_t groupedBytes = 0;        // of those that are not counted
    bool hasDelta = false;               // among what it stores
    std::string pool{};                  // into which it has stored last
    ObjectGroup group{};
    class NodeAnswers* answers = nullptr; // that gathers what is sent while a query reads
    bool awaitsData = false;              // of the object whose insert is being handled; nobody has taken any yet
    bool isToldOfCrc = false;
    bool isOnlyToldOfMounts = false; // its user waits for all of them

    std::optional<bool> protectsArchives{};          // as the session found it
    std::shared_ptr<struct NodeFilerWork> filerWork; // a backup or a restore of a file server, while it describes that
    std::shared_ptr<NodeProxy> proxy;                // while it works for another node
    std::set<std::uint32_t> begunFs{};               // of a client that does not say when a backup of one begins
    std::uint32_t examined = 0;                      // objects that the client has reported, but not yet for which work
    std::uint32_t* failed = nullptr; // where those count that fail, in the work that it has reported last
};

enum class NodeRule : std::uint8_t {
    always,
    idle,      // between transactions
    query,     // alone in its transaction, which ends with the answer
    restore,   // between transactions: the server begins them, and the client learns the result at the end of all
    update,    // as many as the client may send in one transaction
    filespace, // the same, but not together with the others
    uncounted, // as an update, but as many as memory is left for
    insert,    // as an update; an object's data follows, which the handler takes or which is dropped after it
};
// With a verb's code: how it is served while the client describes what a file server is to do, if that differs.
inline constexpr std::uint32_t nodeOfFilers = 1u << 31;
using NodeHandler = int (*)(NodeSession& node, const Verb& verb); // NodeReason

struct NodeVerb {
    std::uint32_t code;
    NodeRule rule;
    NodeHandler handler;
    VerbCode answer{}; // the verb that ends what the server says to it, where the rule does not tell
};
class NodeVerbs // enters the handlers of a file; they live as long as the process
{
public:
    NodeVerbs(std::initializer_list<NodeVerb> verbs);
};
const NodeVerb* nodeFindVerb(std::uint32_t code); // for those who pass the verbs on; null: no node's session has it
void SmNodeSession(SESSDESC& sess, SignOn& signOn);
[[nodiscard]] int nodeHandle(NodeSession& node, const Verb& verb); // one that the client could have sent instead

// ---- What handlers share -------------------------------------------------------------------------------------------

// Tells people what came of a request of this session; the message names its session, node and platform.
void nodeTell(const NodeSession& node, Message<Int, Text, Text> message);

// The id of one of the node's filespaces. nodeNoFs, which is told; nodeFsLocked.
[[nodiscard]] int nodeFindFs(NodeSession& node, std::string_view name, std::uint32_t& fs);

struct NodeAnswer { // what an answer of another component is for a client
    int rc;
    int reason;
    Message<Int, Text, Text> message = {}; // that people get; none: nothing is wrong for them
};
// One that does not stand there is an internal error, with the other message.
[[nodiscard]] int nodeReasonIn(const NodeSession& node, std::span<const NodeAnswer> answers, int rc,
                               Message<Int, Text, Text> otherwise);
// What an answer of the inventory is for a client, with the messages that people get.
[[nodiscard]] int nodeReasonOf(const NodeSession& node, ImRc rc);
[[nodiscard]] int nodeReasonOf(const NodeSession& node, AdmAnswer answer); // the same for the services for nodes

// The same for the storage; the pool is the one that policy names.
[[nodiscard]] int nodeStoreReason(NodeSession& node, BfRc rc, std::string_view pool);

[[nodiscard]] int nodeSend(NodeSession& node, VerbBuilder& verb);  // nodeOk or nodeSessionLost
[[nodiscard]] int nodeRefuse(NodeSession& node, const Verb& verb); // it came at the wrong time: the session ends

// Whoever works as one user of the node changes nothing of the others, and gives them nothing. nodeNotAuthorized.
[[nodiscard]] int nodeCheckUser(const NodeSession& node, std::string_view owner);
[[nodiscard]] int nodeCheckOwner(const NodeSession& node, const ImObjectDesc& object); // of the backups of that name
// Before a backup is replaced, or made inactive as its file is gone. nodeRestoreRuns: a restore of the node still has
// to bring it, and the file may only not be back yet.
[[nodiscard]] int nodeAdmitChange(NodeSession& node, const ImObjectDesc& object);

int SmDoEventLog(NodeSession& node, const Verb& verb); // also while the session waits for something else

// A block of a verb, as the inventory keeps it.
inline std::string_view nodeTextOf(const Verb& verb, VerbBlock block) { return verb[VerbText{block.offset}]; }

// ---- Data ----------------------------------------------------------------------------------------------------------

enum class NodePath { write, read };
enum class NodeWay : std::uint8_t { any = 0, lan = 1, lanFree = 2 }; // fixed: stored
NodeWay nodeWayOf(const NodeSession& node, NodePath path);           // to which the node is held
// Whether the node's data may travel through this server; a refusal is told.
bool SmIsPathAllowed(const NodeSession& node, NodePath path);

BfSession& nodeStorage(NodeSession& node);                                        // made when it is needed first
inline bool nodeWaitsForMounts(std::uint8_t mountWait) { return mountWait != 2; } // as verbs have it
inline constexpr std::uint8_t nodeAsksForMounts = 1;                              // the same, of restores
// Stores the object that the client sends now, behind its header.
[[nodiscard]] int CreateBitfile(NodeSession& node, const BfNewObject& object, std::span<const std::byte> header);

struct NodeRetrieve {
    std::uint64_t id = 0;
    BfRange range{};
    bool isPartial = false;
    std::uint8_t mountWait = 0; // as verbs have it
    bool sendsHeader = false;   // the client gets the stored header, too
};
// Sends an object's data, but nothing around it. Who asks has been checked.
[[nodiscard]] int SmRetrieveBitfile(NodeSession& node, const NodeRetrieve& object);
// With the option REPORTRETRIEVE. `shown`: where the object is known, if that is not the node's transaction.
void SmReportObjRestored(const NodeSession& node, std::uint64_t id, tmTxnDesc* shown = nullptr);
