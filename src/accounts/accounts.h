// Nodes, administrators and servers in memory, for sign-ons and checks of rights. An entry is read again when any
// transaction commits that has changed a row of it.
//
//     Node node;
//     if (const AdmAnswer answer = admLockNode(txn, name, node)) return answer;
//     node.isLocked = true;
//     return admUpdateNode(txn, node, &Node::isLocked);
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <set>
#include <unordered_map>
#include <vector>

#include "accounts/tables.h"
#include "db/tm.h"
#include "platform/rwlatch.h"

// ---- Changes -------------------------------------------------------------------------------------------------------

// Locks a node or administrator against changes until the transaction ends, and reads the row.
[[nodiscard]] AdmAnswer admLockNode(TmTxnDesc* txn, std::string_view name, Node& node);
[[nodiscard]] AdmAnswer admLockAdmin(TmTxnDesc* txn, std::string_view name, Administrator& admin);

// Adds a node or an administrator, and sets the id, the password and the registration date in the record.
[[nodiscard]] AdmAnswer admAddNode(TmTxnDesc* txn, Node& node, std::string_view password);
[[nodiscard]] AdmAnswer admAddAdmin(TmTxnDesc* txn, Administrator& admin, std::string_view password);
// Renames a node or an administrator that the caller has locked. The caller changes the name in rows of other tables.
[[nodiscard]] AdmAnswer admMoveNode(TmTxnDesc* txn, Node& node, const std::string& newName);
[[nodiscard]] AdmAnswer admMoveAdmin(TmTxnDesc* txn, Administrator& admin, const std::string& newName);

// Puts a password into the record in memory, not yet into the table. An empty password means none.
[[nodiscard]] AdmAnswer admPutPassword(Node& node, std::string_view password);
[[nodiscard]] AdmAnswer admPutPassword(Administrator& admin, std::string_view password);
// Puts a password into the record of a locked node, not yet into the table. Administrators who own only this node and
// had the same password get the new one, too.
[[nodiscard]] AdmAnswer admChangePassword(TmTxnDesc* txn, Node& node, std::string_view password);
[[nodiscard]] AdmAnswer admPutDomain(TmTxnDesc* txn, Node& node, std::string_view domain);

std::vector<std::string> admAllDomains();

// Assigns nodes to policy domains. The policy component provides the routines while it runs.
struct AdmDomains {
    AdmAnswer (*put)(TmTxnDesc* txn, std::uint32_t nodeId, std::string_view domain); // the node may have had no domain
    std::vector<std::string> (*all)();
};
void admSetDomains(const AdmDomains* domains); // null: policy has ended

[[nodiscard]] TbRc admFetchNode(TmTxnDesc* txn, Node& node); // the row with its domain

// Sets the administrator's own password period; null: the server's applies.
[[nodiscard]] AdmAnswer admSetAdminDays(TmTxnDesc* txn, const std::string& name, std::optional<std::uint32_t> days);

[[nodiscard]] AdmAnswer admReplaceNode(TmTxnDesc* txn, const Node& node); // writes all fields
[[nodiscard]] AdmAnswer admReplaceAdmin(TmTxnDesc* txn, const Administrator& admin);
template <typename... Field>
[[nodiscard]] AdmAnswer admUpdateNode(TmTxnDesc* txn, const Node& node, Field Node::*... fields)
{
    return admAnswerOfTable(nodes.update(txn, node, fields...));
}
template <typename... Field>
[[nodiscard]] AdmAnswer admUpdateAdmin(TmTxnDesc* txn, const Administrator& admin, Field Administrator::*... fields)
{
    return admAnswerOfTable(administrators.update(txn, admin, fields...));
}

// A transaction's changed entries, by directory and name. Only its commands see them before the commit. Null: removed.
using AdmOwnEntries = std::map<std::string, std::shared_ptr<const void>, std::less<>>;
using AdmOwnView = std::map<const void*, AdmOwnEntries>;
const AdmOwnEntries& admOwnEntries(const void* place); // of the transaction of this thread's command

// Routines that follow a table (see tbFollow) call admRefreshAtCommit for each changed name. Just before the commit,
// `refresh` reads the name's rows, and sets `publish`, which puts the entry into memory.
// publish(nullptr) is called after the commit, for all. publish(&own) is called by admRefreshOwnView(), and only the
// transaction's own commands see the entry.
using AdmPublish = std::function<void(AdmOwnView* own)>;
using AdmRefresh = TbRc (*)(TmTxnDesc* txn, const std::string& name, AdmPublish& publish);
void admRefreshAtCommit(TmTxnDesc* txn, AdmRefresh refresh, std::string_view name);
// Publishes the transaction's changes to its own commands now.
[[nodiscard]] AdmAnswer admRefreshOwnView(TmTxnDesc* txn);

// The transaction's own version of an object that exists only once; null: it is unchanged.
template <typename T> std::shared_ptr<const T> admOwnValue(const void* place)
{
    const AdmOwnEntries& own = admOwnEntries(place);
    return own.empty() ? nullptr : std::static_pointer_cast<const T>(own.begin()->second);
}

// While an AdmSight exists, directories and settings show its thread the uncommitted changes of this transaction, until
// that ends.
class AdmSight
{
public:
    explicit AdmSight(const TmTxn* txn); // null: none
    ~AdmSight();
    AdmSight(const AdmSight&) = delete;
    AdmSight& operator=(const AdmSight&) = delete;
    static TmTxnDesc* txn();

private:
    const TmTxn* const before;
    const TmWithin within;
};

// Sets the routine that is called after each commit that has changed a node.
void admOnNodeChange(void (*routine)(const std::string& name, bool exists));

// Reserves a node or an administrator that the caller has locked, to remove or rename it: until the transaction ends,
// no session or command can begin to use it. isFree false: it is in use, and must not be removed or renamed.
[[nodiscard]] AdmAnswer admReserveNode(TmTxnDesc* txn, std::string_view name, bool& isFree);
[[nodiscard]] AdmAnswer admReserveAdmin(TmTxnDesc* txn, std::string_view name, bool& isFree);

// ---- Entries -------------------------------------------------------------------------------------------------------

struct AdminScope { // policy domains or storage pools
    bool all = false;
    std::set<std::string, std::less<>> names{};
    bool isEmpty() const { return !all && names.empty(); }
    bool covers(std::string_view name) const { return all || names.contains(name); }
};
struct AdminEntry : Administrator {
    bool isSystem = false, isAnalyst = false, isOperator = false;
    AdminScope policy{}, storage{};
    std::map<std::uint32_t, bool> nodes{};       // by node id; true: owner, false: access
    std::optional<std::uint32_t> passwordDays{}; // null: the server's setting; 0: it never expires
};
struct ServerEntry : ServerConnect {
    std::uint32_t id = 0;
    ServerInfo info{};
};

// ---- The directories -----------------------------------------------------------------------------------------------

// The entries of one kind. Lookups also find what this thread's command has changed and not committed yet.
template <typename Entry> class Directory
{
public:
    using Pointer = std::shared_ptr<const Entry>; // null: there is none; the entry itself never changes

    Pointer find(std::string_view name) const
    {
        Pointer entry;
        (void)look(name, entry);
        return entry;
    }
    // Like find(). After an answer other than admOk, it is unknown whether the entry exists.
    [[nodiscard]] AdmAnswer look(std::string_view name, Pointer& entry) const
    {
        const AdmOwnEntries& own = admOwnEntries(this);
        if (const auto changed = own.find(name); changed != own.end()) {
            entry = entryOf(changed);
            return admOk;
        }
        {
            const LatchedShared latched(latch);
            if (const auto at = byName.find(name); at != byName.end()) entry = at->second;
        }
        return entry || !elsewhere ? admOk : elsewhere(name, entry);
    }
    // A storage agent asks its server for each name that is not in memory.
    using Ask = AdmAnswer (*)(std::string_view name, Pointer& entry);
    void askElsewhere(Ask ask) { elsewhere = ask; }
    Pointer find(std::uint32_t id) const
    {
        const AdmOwnEntries& own = admOwnEntries(this);
        for (auto changed = own.begin(); changed != own.end(); ++changed)
            if (const Pointer entry = entryOf(changed); entry && entry->id == id) return entry;
        const LatchedShared latched(latch);
        const auto at = byId.find(id);
        return at == byId.end() || own.contains(at->second->name) ? nullptr : at->second;
    }
    std::vector<Pointer> all() const { return from({}, SIZE_MAX); } // by name
    // At most `most` entries in the order of their names, starting at `name`.
    std::vector<Pointer> from(std::string_view name, std::size_t most) const
    {
        std::vector<Pointer> entries;
        const AdmOwnEntries& own = admOwnEntries(this);
        auto changed = own.lower_bound(name);
        const LatchedShared latched(latch);
        for (auto at = byName.lower_bound(name); entries.size() < most;) {
            const bool isChanged = changed != own.end() && (at == byName.end() || changed->first <= at->first);
            if (!isChanged && at == byName.end()) break;
            if (isChanged && at != byName.end() && at->first == changed->first) ++at;
            if (const Pointer entry = isChanged ? entryOf(changed++) : (at++)->second) entries.push_back(entry);
        }
        return entries;
    }

    void publish(const std::string& name, const Pointer& entry, AdmOwnView* own = nullptr) // entry null: removed
    {
        if (own) {
            (*own)[this][name] = entry;
            return;
        }
        const LatchedAlone latched(latch);
        if (const auto old = byName.find(name); old != byName.end()) {
            const auto same = byId.find(old->second->id); // after a rename the id belongs to the new name
            if (same != byId.end() && same->second == old->second) byId.erase(same);
            byName.erase(old);
        }
        if (!entry) return;
        byName[name] = entry;
        byId[entry->id] = entry;
    }
    void clear()
    {
        const LatchedAlone latched(latch);
        byName.clear();
        byId.clear();
        uses.clear();
        reserved.clear();
    }

    // Counts a use by a session or a command. False: a transaction that has not ended yet removes or renames the entry.
    bool use(std::string_view name, Pointer& entry)
    {
        const LatchedAlone latched(latch);
        if (reserved.contains(name)) return false;
        const auto at = byName.find(name);
        entry = at == byName.end() ? nullptr : at->second;
        if (entry) uses[entry->name]++;
        return true;
    }
    void addUse(std::string_view name) // for kinds of entries that are never reserved
    {
        const LatchedAlone latched(latch);
        uses[std::string(name)]++;
    }
    void endUse(std::string_view name)
    {
        const LatchedAlone latched(latch);
        const auto at = uses.find(name);
        if (at != uses.end() && --at->second == 0) uses.erase(at);
    }
    int usesOf(std::string_view name) const
    {
        const LatchedShared latched(latch);
        const auto at = uses.find(name);
        return at == uses.end() ? 0 : at->second;
    }
    bool reserve(std::string_view name) // false: it is used
    {
        const LatchedAlone latched(latch);
        if (uses.contains(name)) return false;
        reserved.emplace(name);
        return true;
    }
    void endReservation(std::string_view name)
    {
        const LatchedAlone latched(latch);
        if (const auto at = reserved.find(name); at != reserved.end()) reserved.erase(at);
    }

private:
    static Pointer entryOf(AdmOwnEntries::const_iterator at)
    {
        return std::static_pointer_cast<const Entry>(at->second);
    }

    Ask elsewhere = nullptr; // changes only at the start and the halt
    mutable PkRwLatch latch;
    std::map<std::string, Pointer, std::less<>> byName GUARDED_BY(latch);
    std::unordered_map<std::uint32_t, Pointer> byId GUARDED_BY(latch);
    std::map<std::string, int, std::less<>> uses GUARDED_BY(latch);
    std::set<std::string, std::less<>> reserved GUARDED_BY(latch);
};
// Administrators whose only authority is the one over this node.
std::vector<Directory<AdminEntry>::Pointer> admOwnersOnly(std::uint32_t nodeId);
extern Directory<Node> nodeDirectory;
extern Directory<AdminEntry> adminDirectory;
extern Directory<ServerEntry> serverDirectory;

[[nodiscard]] TbRc admLoadDirectories(TmTxnDesc* txn);
void admClearDirectories();
