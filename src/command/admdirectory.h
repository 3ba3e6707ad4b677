// Nodes, administrators and servers in memory, for every sign-on and every object that asks. The tables are the truth,
// and memory follows them: an entry is read anew when a transaction commits that has changed a row of it, whoever asked
// for that.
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

#include "command/admtables.h"
#include "kernel/namemap.h"
#include "platform/rwlatch.h"

// ---- Changes -------------------------------------------------------------------------------------------------------

// Keep everybody else from changing it until the transaction ends, and read its row. admNoNode, admNoAdmin.
[[nodiscard]] AdmAnswer admLockNode(tmTxnDesc* txn, std::string_view name, Node& node);
[[nodiscard]] AdmAnswer admLockAdmin(tmTxnDesc* txn, std::string_view name, Administrator& admin);

// A new one, with all its fields but those of the password and the registration's date. admBadName, admBadPassword,
// admNodeExists, admAdminExists, admNoDomain, ...
[[nodiscard]] AdmAnswer admAddNode(tmTxnDesc* txn, Node& node, std::string_view password);
[[nodiscard]] AdmAnswer admAddAdmin(tmTxnDesc* txn, Administrator& admin, std::string_view password);
// Another name for one that is locked for a change; rows of other tables that bear the name are the caller's business.
[[nodiscard]] AdmAnswer admMoveNode(tmTxnDesc* txn, Node& node, const std::string& newName);
[[nodiscard]] AdmAnswer admMoveAdmin(tmTxnDesc* txn, Administrator& admin, const std::string& newName);

// These change only the record. A password is kept in capitals, as all are compared; an empty one: none.
[[nodiscard]] AdmAnswer admPutPassword(Node& node, std::string_view password); // admBadPassword
[[nodiscard]] AdmAnswer admPutPassword(Administrator& admin, std::string_view password);
// The same for a node that is locked for a change. Whoever has come with it, and still has its password, gets the new
// one, too: the old one would go on opening all that the node has stored.
[[nodiscard]] AdmAnswer admChangePassword(tmTxnDesc* txn, Node& node, std::string_view password);
[[nodiscard]] AdmAnswer admPutDomain(tmTxnDesc* txn, Node& node,
                                     std::string_view domain); // admNoDomain, admNoPolicySet

std::vector<std::string> admAllDomains();

// Policy decides which domain a node can be in. It lies above, and says while it runs how it is asked.
struct AdmDomains {
    AdmAnswer (*put)(tmTxnDesc* txn, std::uint32_t nodeId, std::string_view domain); // also a node that is in none yet
    std::vector<std::string> (*all)();
};
void admSetDomains(const AdmDomains* domains); // null: it has ended

[[nodiscard]] int admFetchNode(tmTxnDesc* txn, Node& node); // the row with its domain; TbRc

// The own password period of an administrator; null: the server's holds.
[[nodiscard]] AdmAnswer admSetAdminDays(tmTxnDesc* txn, const std::string& name, std::optional<std::uint32_t> days);

[[nodiscard]] AdmAnswer admReplaceNode(tmTxnDesc* txn, const Node& node); // writes all fields
[[nodiscard]] AdmAnswer admReplaceAdmin(tmTxnDesc* txn, const Administrator& admin);
template <typename... Field>
[[nodiscard]] AdmAnswer admUpdateNode(tmTxnDesc* txn, const Node& node, Field Node::*... fields)
{
    return admAnswerOfTable(nodes.update(txn, node, fields...));
}
template <typename... Field>
[[nodiscard]] AdmAnswer admUpdateAdmin(tmTxnDesc* txn, const Administrator& admin, Field Administrator::*... fields)
{
    return admAnswerOfTable(administrators.update(txn, admin, fields...));
}

// What a transaction has changed and only its own commands see yet: entries by the place where everybody else finds
// them, and by name. Null: it is gone.
using AdmOwnEntries = std::map<std::string, std::shared_ptr<const void>, std::less<>>;
using AdmOwnView = std::map<const void*, AdmOwnEntries>;
const AdmOwnEntries& admOwnEntries(const void* place); // of the transaction in which this thread's command works

// For whoever follows a table (tbFollow): what the transaction does when it commits, once for each name. It reads again
// what has changed, with the transaction's eyes, and gives the step that shows it: to the transaction's own commands,
// or without a view to everybody. The result is a TbRc.
using AdmShow = std::function<void(AdmOwnView* own)>;
using AdmRefresh = int (*)(tmTxnDesc* txn, const std::string& name, AdmShow& show);
void admRefreshAtCommit(tmTxnDesc* txn, AdmRefresh refresh, std::string_view name);
// Now to its own commands.
[[nodiscard]] AdmAnswer admRefreshOwnView(tmTxnDesc* txn);

// Something that exists only once, such as the settings; null: the transaction has not changed it.
template <typename T> std::shared_ptr<const T> admOwnValue(const void* place)
{
    const AdmOwnEntries& own = admOwnEntries(place);
    return own.empty() ? nullptr : std::static_pointer_cast<const T>(own.begin()->second);
}

// Somebody outside wants to know which nodes there are: he is told after the commit of whatever changed a node.
void admOnNodeChange(void (*routine)(const std::string& name, bool exists)); // null: nobody any more

// For whoever removes or renames one, with its lock held: until the transaction ends nobody can begin to work with it.
// Not free: somebody does already, and it must stay.
[[nodiscard]] AdmAnswer admReserveNode(tmTxnDesc* txn, std::string_view name, bool& isFree);
[[nodiscard]] AdmAnswer admReserveAdmin(tmTxnDesc* txn, std::string_view name, bool& isFree);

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
    std::map<std::uint32_t, bool> nodes{};       // by id; true: owner, false: access
    std::optional<std::uint32_t> passwordDays{}; // null: the server's; 0: it never expires
};
struct ServerEntry : ServerConnect {
    std::uint32_t id = 0;
    ServerInfo info{};
};

// ---- The directories -----------------------------------------------------------------------------------------------

class SCOPED_CAPABILITY ReadLatched
{
public:
    explicit ReadLatched(pkRwLatch& latch) ACQUIRE_SHARED(latch) : latch(latch) { latch.acquireShared(); }
    ~ReadLatched() RELEASE() { latch.releaseShared(); }
    ReadLatched(const ReadLatched&) = delete;
    ReadLatched& operator=(const ReadLatched&) = delete;

private:
    pkRwLatch& latch;
};
class SCOPED_CAPABILITY WriteLatched
{
public:
    explicit WriteLatched(pkRwLatch& latch) ACQUIRE(latch) : latch(latch) { latch.acquire(); }
    ~WriteLatched() RELEASE() { latch.release(); }
    WriteLatched(const WriteLatched&) = delete;
    WriteLatched& operator=(const WriteLatched&) = delete;

private:
    pkRwLatch& latch;
};

// Finds and lists what this thread's command may see; its uses are those of the whole server.
template <typename Entry> class Directory
{
public:
    using Pointer = std::shared_ptr<const Entry>; // null: there is none; stays as it was while others change it

    Pointer find(std::string_view name) const
    {
        Pointer entry;
        (void)look(name, entry);
        return entry;
    }
    // The same, and whether the answer is sure.
    [[nodiscard]] AdmAnswer look(std::string_view name, Pointer& entry) const
    {
        const AdmOwnEntries& own = admOwnEntries(this);
        if (const auto changed = own.find(name); changed != own.end()) {
            entry = entryOf(changed);
            return admOk;
        }
        {
            const ReadLatched latched(latch);
            if (const auto at = byName.find(name); at != byName.end()) entry = at->second;
        }
        return entry || !elsewhere ? admOk : elsewhere(name, entry);
    }
    // A storage agent asks its server for what it does not have, each time.
    using Ask = AdmAnswer (*)(std::string_view name, Pointer& entry);
    void askElsewhere(Ask ask) { elsewhere = ask; } // null: nobody
    Pointer find(std::uint32_t id) const
    {
        const AdmOwnEntries& own = admOwnEntries(this);
        for (auto changed = own.begin(); changed != own.end(); ++changed)
            if (const Pointer entry = entryOf(changed); entry && entry->id == id) return entry;
        const ReadLatched latched(latch);
        const auto at = byId.find(id);
        return at == byId.end() || own.contains(at->second->name) ? nullptr : at->second;
    }
    std::vector<Pointer> all() const { return from({}, SIZE_MAX); } // by name
    // So many of them, from this name on. Who reads all of many takes them in pieces: nobody waits long for the latch,
    // and no memory goes for the whole list.
    std::vector<Pointer> from(std::string_view name, std::size_t most) const
    {
        std::vector<Pointer> entries;
        const AdmOwnEntries& own = admOwnEntries(this);
        auto changed = own.lower_bound(name);
        const ReadLatched latched(latch);
        for (auto at = byName.lower_bound(name); entries.size() < most;) {
            const bool isChanged = changed != own.end() && (at == byName.end() || changed->first <= at->first);
            if (!isChanged && at == byName.end()) break;
            if (isChanged && at != byName.end() && at->first == changed->first) ++at;
            if (const Pointer entry = isChanged ? entryOf(changed++) : (at++)->second) entries.push_back(entry);
        }
        return entries;
    }

    void show(const std::string& name, const Pointer& entry, AdmOwnView* own = nullptr) // null: it is gone
    {
        if (own) {
            (*own)[this][name] = entry;
            return;
        }
        const WriteLatched latched(latch);
        if (const auto old = byName.find(name); old != byName.end()) {
            const auto same = byId.find(old->second->id); // after a rename it belongs to the new name
            if (same != byId.end() && same->second == old->second) byId.erase(same);
            byName.erase(old);
        }
        if (!entry) return;
        byName[name] = entry;
        byId[entry->id] = entry;
    }
    void clear()
    {
        const WriteLatched latched(latch);
        byName.clear();
        byId.clear();
        uses.clear();
        reserved.clear();
    }

    // Those that sessions and commands work with now. False: it is being removed or renamed, so nobody knows yet.
    bool use(std::string_view name, Pointer& entry)
    {
        const WriteLatched latched(latch);
        if (reserved.contains(name)) return false;
        const auto at = byName.find(name);
        entry = at == byName.end() ? nullptr : at->second;
        if (entry) uses[entry->name]++;
        return true;
    }
    void addUse(std::string_view name) // of one that is never removed while it is used
    {
        const WriteLatched latched(latch);
        uses[std::string(name)]++;
    }
    void endUse(std::string_view name)
    {
        const WriteLatched latched(latch);
        const auto at = uses.find(name);
        if (at != uses.end() && --at->second == 0) uses.erase(at);
    }
    int usesOf(std::string_view name) const
    {
        const ReadLatched latched(latch);
        const auto at = uses.find(name);
        return at == uses.end() ? 0 : at->second;
    }
    bool reserve(std::string_view name) // false: it is used
    {
        const WriteLatched latched(latch);
        if (uses.contains(name)) return false;
        reserved.emplace(name);
        return true;
    }
    void endReservation(std::string_view name)
    {
        const WriteLatched latched(latch);
        if (const auto at = reserved.find(name); at != reserved.end()) reserved.erase(at);
    }

private:
    static Pointer entryOf(AdmOwnEntries::const_iterator at)
    {
        return std::static_pointer_cast<const Entry>(at->second);
    }

    Ask elsewhere = nullptr; // changes only at the start and the halt
    mutable pkRwLatch latch;
    NameMap<Pointer> byName GUARDED_BY(latch);
    std::unordered_map<std::uint32_t, Pointer> byId GUARDED_BY(latch);
    std::map<std::string, int, std::less<>> uses GUARDED_BY(latch);
    std::set<std::string, std::less<>> reserved GUARDED_BY(latch);
};
// Administrators whose only authority is that over this node.
std::vector<Directory<AdminEntry>::Pointer> admOwnersOnly(std::uint32_t nodeId);
extern Directory<Node> nodeDirectory;
extern Directory<AdminEntry> adminDirectory;
extern Directory<ServerEntry> serverDirectory;

[[nodiscard]] int admLoadDirectories(tmTxnDesc* txn); // TbRc
void admClearDirectories();
