// Nodes: opens them for sessions, notes their sign-ons, and registers them.
#include "accounts/node.h"

#include "accounts/accounts.h"
#include "accounts/accounts_private.h"
#include "accounts/agentserver.h"
#include "accounts/lock.h"
#include "kernel/options.h"
#include "kernel/strings.h"
#include "messages/command.h"
#include "output/outmsg.h"

// Locks before it reads, so that the row stays as read until the caller's transaction ends. The
// name is locked even when there is no such node, and isNameFree relies on this to keep a free
// name free.
AdmAnswer admLockNode(TmTxnDesc* txn, std::string_view name, Node& node)
{
    if (const AdmAnswer answer = admLock(txn, LockType::node, name)) return answer;
    node.name = name;
    const TbRc rc = admFetchNode(txn, node);
    return rc == tbNotFound ? admNoNode : admAnswerOfTable(rc);
}

// Reads a node, changes it and writes these fields. Without a given transaction, uses one of its own.
template <typename Change, typename... Field>
static AdmAnswer changeNode(TmTxnDesc* txn, std::string_view name, Change change, Field Node::*... fields)
{
    const auto work = [&](TmTxnDesc* inside) {
        Node node;
        if (const AdmAnswer answer = admLockNode(inside, name, node)) return answer;
        // An error from `change` ends the work before the update, so a refused change writes
        // nothing.
        if (const AdmAnswer answer = change(node)) return answer;
        // Only the listed fields are handed to the update. A field that `change` sets must
        // therefore be in the caller's list, too.
        return admUpdateNode(inside, node, fields...);
    };
    return txn ? work(txn) : admInTxn(HERE, work);
}

// ---- Opening -------------------------------------------------------------------------------------------------------

static AdmAnswer describe(const Node& node, NodeOpen& open)
{
    // A locked node is turned away before `open` gets its password or other values.
    if (admIsLocked(node)) return admNodeLocked;
    if (const AdmAnswer answer = admDecryptPassword({node.password, node.cipher}, node.id, open.password))
        return answer;
    open.id = node.id;
    open.lastAccess = node.lastAccess.value_or(noDate);
    open.type = node.type;
    open.platform = node.platform;
    open.domain = node.domain;
    open.compression = node.compression;
    open.mayDeleteArchives = node.mayDeleteArchives;
    open.mayDeleteBackups = node.mayDeleteBackups;
    open.autoFsRename = node.autoFsRename;
    open.validateProtocol = node.validateProtocol;
    // 0 in the row means that the node has no value of its own, and the server's option applies.
    open.txnGroupMax = node.txnGroupMax ? node.txnGroupMax : static_cast<std::uint32_t>(options.txnGroupMax);
    open.maxMountPoints = node.maxMountPoints;
    open.keepsMountPoint = node.keepsMountPoint;
    open.aggregates = node.aggregates;
    open.hasSubfiles = node.hasSubfiles;
    open.writePath = node.writePath;
    open.readPath = node.readPath;
    open.sessionsByServerOnly = node.sessionsByServerOnly;
    open.lastSessionCancelled = node.cancelledOwner.has_value();
    return admOk;
}

AdmAnswer admOpenNode(std::string_view name, std::string_view platform, std::uint32_t sessNum, NodeOpen& open)
{
    if (AdmRemote* const server = admRemote()) return server->openNode(name, platform, open);
    Directory<Node>::Pointer node;
    if (const AdmAnswer answer = admUse(nodeDirectory, LockType::node, name, node)) return answer;
    if (!node) return admNoNode;
    const AdmAnswer answer = describe(*node, open);
    // admUse has begun a use of the node, which admCloseNode ends later. If the description fails,
    // the caller has no open node to close, so the use must end here.
    if (answer) nodeDirectory.endUse(name);
    // Session number 0 skips the check of the password's age.
    open.passwordExpired = sessNum != 0 && admHasExpired(node->passwordDate, node->passwordDays);
    return answer;
}

// Ends what a successful admOpenNode began. It chooses between the remote server and the local
// directory by the same test, so that the use ends where it started.
void admCloseNode(std::string_view name, std::uint32_t)
{
    if (AdmRemote* const server = admRemote())
        server->closeNode(name);
    else
        nodeDirectory.endUse(name);
}

std::optional<std::uint32_t> admGetNodeId(std::string_view name)
{
    const auto node = nodeDirectory.find(name);
    return node ? std::optional(node->id) : std::nullopt;
}

// An unknown id gives an empty name, so callers must test for that.
std::string admNodeNameForId(std::uint32_t id)
{
    const auto node = nodeDirectory.find(id);
    return node ? node->name : "";
}

// Empty for an unknown node as well as for a node without a key; the result does not tell them
// apart.
std::string admGetNodeKey(std::string_view name)
{
    const auto node = nodeDirectory.find(name);
    return node ? node->key : "";
}

// ---- Signing on ----------------------------------------------------------------------------------------------------

static AdmAnswer noteAddress(TmTxnDesc* txn, std::string_view name, const SignOnNote& note)
{
    // A sign-on that brings none of the three values keeps the address known from before.
    if (note.hostName.empty() && note.hostAddress.empty() && note.guid.empty()) return admOk;
    NodeAddress known;
    known.node = name;
    const TbRc rc = nodeAddresses.fetch(txn, known);
    // The new values are cut before they are compared with the stored ones. Otherwise a host name
    // that is too long would differ from its stored form at each sign-on and cause a needless
    // update.
    NodeAddress now = known;
    now.hostName = admCut(note.hostName, 64);
    now.hostAddress = admCut(note.hostAddress, 64);
    now.guid = admCut(note.guid, 48);
    if (rc == tbNotFound) return admAnswerOfTable(nodeAddresses.insert(txn, now));
    // Covers two cases: the fetch failed, or it succeeded and nothing has changed, so that the
    // update can be left out.
    if (rc || (now.hostName == known.hostName && now.hostAddress == known.hostAddress && now.guid == known.guid))
        return admAnswerOfTable(rc);
    return admAnswerOfTable(
        nodeAddresses.update(txn, now, &NodeAddress::hostName, &NodeAddress::hostAddress, &NodeAddress::guid));
}

static AdmAnswer noteSignOn(std::string_view name, const SignOnNote& note)
{
    return admInTxn(HERE, [&](TmTxnDesc* txn) {
        Node node;
        if (const AdmAnswer answer = admLockNode(txn, name, node)) return answer;
        if (const AdmAnswer answer = noteAddress(txn, name, note)) return answer;
        node.lastAccess = localDate();
        // A successful sign-on ends the run of wrong passwords, and the next line clears the note
        // that admOpenNode reports as lastSessionCancelled.
        node.badPasswords = 0;
        node.cancelledOwner.reset();
        node.platform = admCut(note.platform, 16);
        node.osLevel = admCut(note.osLevel, 20);
        node.clientVersion = note.level.version;
        node.clientRelease = note.level.release;
        node.clientLevel = note.level.level;
        node.clientSublevel = note.level.sublevel;
        const AdmAnswer answer = admUpdateNode(txn, node, &Node::lastAccess, &Node::badPasswords, &Node::cancelledOwner,
                                               &Node::platform, &Node::osLevel, &Node::clientVersion,
                                               &Node::clientRelease, &Node::clientLevel, &Node::clientSublevel);
        return admKeepMistakes(nodeDirectory, node, answer);
    });
}

static AdmAnswer noteWrongPassword(std::string_view name)
{
    const int limit = admGetSettings().invalidPasswordLimit;
    // These two carry results out of the transaction, so that the message is written after its
    // end, and only if it succeeded.
    int count = 0;
    bool isLockedNow = false;
    const AdmAnswer answer = admInTxn(HERE, [&](TmTxnDesc* txn) {
        Node node;
        if (const AdmAnswer failed = admLockNode(txn, name, node)) return failed;
        admReadMistakes(nodeDirectory, node);
        const bool isCounted = admCountMistake(node.badPasswords, node.lockedUntil);
        count = node.badPasswords;
        // A limit of 0 turns locking off. With a limit of 3, the counts 1 and 2 do not lock the
        // node, and 3 does. A node that is still locked is not locked anew, so the message does
        // not repeat with each further attempt.
        isLockedNow = !admIsLocked(node) && limit && count >= limit;
        if (isLockedNow) node.lockedUntil = admLockEnd();
        // Neither the count nor the lock has changed, so there is nothing to write.
        if (!isCounted && !isLockedNow) return admOk;
        return admKeepMistakes(nodeDirectory, node, admUpdateNode(txn, node, &Node::badPasswords, &Node::lockedUntil));
    });
    if (admNoted(answer) == admOk && isLockedNow) outMsgf(ADM_LOCKED_BAD_PASSWORDS, name, admLockMinutes, count);
    return admNoted(answer);
}

AdmAnswer admUpdateNodeSignOn(std::string_view name, const SignOnNote& note, bool success)
{
    if (AdmRemote* const server = admRemote()) return server->noteNodeSignOn(name, note, success);
    return success ? admNoted(noteSignOn(name, note)) : noteWrongPassword(name);
}

AdmAnswer admUpdateNodeSessionStats(std::string_view name, const NodeSessionStats& stats)
{
    // The fields have 32 bits, which is enough for about 49 days in milliseconds. A longer time is
    // stored as the maximum; a plain cast would wrap it round to a small number.
    const auto milliseconds = [](std::uint64_t count) {
        return static_cast<std::uint32_t>(std::min<std::uint64_t>(count, UINT32_MAX));
    };
    const auto change = [&](Node& node) {
        node.lastMethod = admCut(stats.method, 8);
        node.lastBytesReceived = stats.bytesReceived;
        node.lastBytesSent = stats.bytesSent;
        node.lastDurationMs = milliseconds(stats.durationMs);
        node.lastIdleMs = milliseconds(stats.idleMs);
        node.lastCommMs = milliseconds(stats.commMs);
        node.lastMediaMs = milliseconds(stats.mediaMs);
        return admOk;
    };
    return changeNode(nullptr, name, change, &Node::lastMethod, &Node::lastBytesReceived, &Node::lastBytesSent,
                      &Node::lastDurationMs, &Node::lastIdleMs, &Node::lastCommMs, &Node::lastMediaMs);
}

// ---- The language of a node's names --------------------------------------------------------------------------------

enum ConversionState : std::uint16_t { converting1 = 1, converting2 = 2, converted = 3, convertedNls = 4, unicode = 5 };

// Tells whether a node may go from one conversion state to the next. A step to the same state is
// allowed for converted, but not for converting1 or converting2.
static bool mayFollow(std::uint16_t now, std::uint16_t next)
{
    // The new state must be one of 1 to 5, so a node cannot be set back to 0.
    if (next < converting1 || next > unicode) return false;
    switch (now) {
    case converting1:
        return next == converting2 || next == converted || next == unicode;
    case converting2:
    case converted:
        return next == converted || next == unicode;
    case convertedNls:
        return next == convertedNls || next == unicode;
    // Present states without a case, such as 0 for a node with no state yet, may go to each of the
    // five.
    default:
        return true;
    }
}

AdmAnswer getNodeConv(std::string_view name, std::uint16_t& state)
{
    if (AdmRemote* const server = admRemote()) return server->nodeConversion(name, state);
    const auto node = nodeDirectory.find(name);
    // For an unknown node the state is set to 0 as well, so the caller does not go on with an old
    // value.
    state = node ? node->conversionState : 0;
    return node ? admOk : admNoNode;
}

AdmAnswer setNodeConv(std::string_view name, std::uint16_t state)
{
    const auto change = [state, name](Node& node) {
        // Checked against the row read under the node's lock, so two sessions cannot both step on
        // from the same old state.
        if (!mayFollow(node.conversionState, state)) {
            outDiagf(HERE, "Node %.*s cannot go from conversion state %d to %d.", static_cast<int>(name.size()),
                     name.data(), node.conversionState, state);
            return admInternal;
        }
        node.conversionState = state;
        return admOk;
    };
    return admNoted(changeNode(nullptr, name, change, &Node::conversionState));
}

// ---- Changes -------------------------------------------------------------------------------------------------------

static bool hasOnly(const AdminEntry& admin, std::uint32_t nodeId)
{
    // Each right beyond single nodes counts as more: the three general ones, and a policy or
    // storage list that is not empty.
    const bool isMore =
        admin.isSystem || admin.isOperator || admin.isAnalyst || !admin.policy.isEmpty() || !admin.storage.isEmpty();
    // Exactly one node, and it must be this one. An administrator of two nodes fails, even if this
    // node is among them.
    return !isMore && admin.nodes.size() == 1 && admin.nodes.contains(nodeId);
}

std::vector<Directory<AdminEntry>::Pointer> admOwnersOnly(std::uint32_t nodeId)
{
    // The vector is the function's own, so erasing from it leaves the directory as it is.
    std::vector<Directory<AdminEntry>::Pointer> owners = adminDirectory.all();
    std::erase_if(owners, [nodeId](const auto& admin) { return !hasOnly(*admin, nodeId); });
    return owners;
}

// Compares decrypted texts, because the row's id goes into the decryption and the stored bytes of
// two rows therefore say nothing about equality. A password that cannot be decrypted counts as
// different.
template <typename Row> static bool hasPassword(const Row& row, std::string_view wanted)
{
    AdmSecret own;
    return admDecryptPassword({row.password, row.cipher}, row.id, own.text) == admOk &&
           equalSecrets(std::as_bytes(std::span(own.text)), std::as_bytes(std::span(wanted)));
}

// Gives the node's new password to an administrator who owns the node, if both had the same old password. An
// administrator with further rights keeps the old one.
static AdmAnswer followPassword(TmTxnDesc* txn, const Node& node, const std::string& owner, std::string_view before,
                                std::string_view password)
{
    Administrator admin;
    const AdmAnswer answer = admLockAdmin(txn, owner, admin);
    // The directory may still list an administrator whose row is gone, so admNoAdmin is no
    // failure. If only the passwords differ, `answer` is admOk, and the administrator keeps the
    // old one.
    if (answer || !hasPassword(admin, before)) return answer == admNoAdmin ? admOk : answer;
    const auto now = adminDirectory.find(owner);
    // With further rights, the administrator would from now on open those to whoever knows the
    // node's new password, so only the sole owner follows.
    if (now && hasOnly(*now, node.id)) return admSetAdminPassword(txn, owner, password);
    outMsgf(ADM_OWNER_KEEPS_PASSWORD, owner, node.name);
    return admOk;
}

AdmAnswer admChangePassword(TmTxnDesc* txn, Node& node, std::string_view password)
{
    // The old password must be read here, before admPutPassword replaces it in `node`; the owners
    // are compared with it afterwards.
    AdmSecret before;
    const bool isKnown =
        admDecryptPassword({node.password, node.cipher}, node.id, before.text) == admOk && !before.text.empty();
    if (const AdmAnswer answer = admPutPassword(node, password)) return answer;
    // Without a readable old password there is nothing to compare. An empty one must not count, or
    // it would match an administrator whose password is empty, too.
    if (!isKnown) return admOk;
    // Only administrators whose entry for this node has a true second value are considered. The
    // first failure ends the loop and is returned.
    for (const auto& admin : adminDirectory.all())
        if (const auto right = admin->nodes.find(node.id); right != admin->nodes.end() && right->second)
            if (const AdmAnswer answer = followPassword(txn, node, admin->name, before.text, password)) return answer;
    return admOk;
}

AdmAnswer admSetNodePassword(TmTxnDesc* txn, std::string_view name, std::string_view password)
{
    // Stricter than admAddNode, which accepts an empty password for a new node.
    if (password.empty()) return admBadPassword;
    const auto change = [txn, password](Node& node) { return admChangePassword(txn, node, password); };
    return changeNode(txn, name, change, &Node::password, &Node::cipher, &Node::passwordDate, &Node::badPasswords);
}

// The noted owner makes admOpenNode report a cancelled session, until the next successful sign-on
// clears it.
AdmAnswer admSetNodeSessCanceled(TmTxnDesc* txn, std::string_view name, std::string_view owner)
{
    const auto change = [owner](Node& node) {
        node.cancelledOwner = admCut(owner, 64);
        return admOk;
    };
    return changeNode(txn, name, change, &Node::cancelledOwner);
}

AdmAnswer admSetDeltaStored(TmTxnDesc* txn, std::string_view name)
{
    const auto change = [](Node& node) {
        node.hasSubfiles = true;
        return admOk;
    };
    return changeNode(txn, name, change, &Node::hasSubfiles);
}

AdmAnswer admUpdateNodeKey(TmTxnDesc* txn, std::string_view name, std::string_view key)
{
    const auto change = [key](Node& node) {
        node.key = admCut(key, 64);
        return admOk;
    };
    return changeNode(txn, name, change, &Node::key);
}

static const AdmDomains* domains; // null while policy does not run; changes only at the start and the halt

void admSetDomains(const AdmDomains* now) { domains = now; }

// While policy does not run, the list is empty, which a caller cannot tell from having no domains.
std::vector<std::string> admAllDomains() { return domains ? domains->all() : std::vector<std::string>(); }

AdmAnswer admPutDomain(TmTxnDesc* txn, Node& node, std::string_view domain)
{
    // Set before the domain is checked, so on a failure `node` already has the new name and must
    // not be stored.
    node.domain = domain;
    return domains ? domains->put(txn, node.id, domain) : admNoDomain;
}

static AdmAnswer isNameFree(TmTxnDesc* txn, const std::string& name)
{
    Node taken;
    // Here admNoNode is the good answer: the name is free, and the lock keeps it so until the
    // transaction ends. admOk means that a node was found.
    const AdmAnswer answer = admLockNode(txn, name, taken);
    if (answer != admNoNode) return answer ? answer : admNodeExists;
    // Nodes and node groups share their names, so a group of this name makes it taken, too.
    NodeGroup group{name};
    const TbRc rc = nodeGroups.fetch(txn, group);
    if (rc == tbNotFound) return admOk;
    return rc ? admAnswerOfTable(rc) : admNodeExists;
}

AdmAnswer admAddNode(TmTxnDesc* txn, Node& node, std::string_view password)
{
    if (!admIsName(node.name) || node.name == "NONE") return admBadName;
    if (!password.empty() && !admCheckPassword(password).empty()) return admBadPassword;
    if (const AdmAnswer answer = isNameFree(txn, node.name)) return answer;
    // The domain, the password and the inventory need the id, so it comes before them. If a later
    // step fails, this id stays unused, as the next call gets a higher one.
    if (const AdmAnswer answer = admGetNextNodeId(node.id)) return answer;
    // Passes a copy, because admPutDomain assigns to node.domain and then uses its argument again.
    // A view of the same string would depend on the text being overwritten.
    if (const AdmAnswer answer = admPutDomain(txn, node, std::string(node.domain))) return answer;
    if (const AdmAnswer answer = admPutPassword(node, password)) return answer;
    node.registered = localDate();
    if (const AdmAnswer answer = admInventory.addNode(txn, node.id)) return answer;
    // The row goes in last, when the steps above have filled in its id, domain, password and date.
    return admAnswerOfTable(nodes.insert(txn, node));
}

AdmAnswer admMoveNode(TmTxnDesc* txn, Node& node, const std::string& newName)
{
    if (!admIsName(newName) || newName == "NONE") return admBadName;
    // Locks only the new name; the lock on the old one is left to the caller.
    if (const AdmAnswer answer = isNameFree(txn, newName)) return answer;
    // The row must be removed while `node` still has the old name, by which it is found. The id
    // stays the same, so the password, whose decryption takes the id, can still be read under the
    // new name.
    TbRc rc = nodes.remove(txn, node);
    node.name = newName;
    if (!rc) rc = nodes.insert(txn, node);
    return admAnswerOfTable(rc);
}

AdmAnswer admRegisterNode(TmTxnDesc* txn, const NodeRegistration& registration)
{
    Node node;
    // Names are put in capitals here, since admAddNode takes them as given. Fields that are not
    // set in this function keep the defaults of Node or are filled in by admAddNode.
    node.name = strUpper(registration.name);
    node.domain = strUpper(registration.domain);
    node.contact = admCut(registration.contact, 255);
    node.registeredBy = admCut(registration.by, 64);
    node.type = registration.type;
    node.conversionState = registration.conversionState;
    return admAddNode(txn, node, registration.password);
}
