// Keeps the entries in memory equal to the tables. A transaction's changed entries are read just before its commit.
#include "accounts/accounts.h"

#include <atomic>
#include <utility>

#include "accounts/accounts_private.h"
#include "accounts/agentserver.h"
#include "kernel/options.h"
#include "output/outmsg.h"

// A directory's address is also its key in a transaction's own view (see Directory::publish), so
// these must stay single objects that never move.
Directory<Node> nodeDirectory;
Directory<AdminEntry> adminDirectory;
Directory<ServerEntry> serverDirectory;

// ---- Taking part in a transaction ----------------------------------------------------------------------------------

namespace
{
// Collects the names a transaction has changed. The rows are read in prepare(), while a failure
// can still stop the commit, and the entries go into shared memory in end(). publishOwn() can show
// them earlier to the transaction's own commands.
class AdmChanges final : public TmParticipant
{
public:
    ~AdmChanges() override // runs while the transaction still has its locks
    {
        // Not done in end(), which returns early on an abort: a reservation must be given back
        // after either outcome.
        for (const auto& release : releases) release();
    }
    void atEnd(std::function<void()> release) { releases.push_back(std::move(release)); }
    void add(AdmRefresh refresh, std::string_view name)
    {
        // A name that is already noted keeps its one element in `changes`, but becomes unseen
        // again, so a change made after an earlier publishOwn() is read by the next one. The
        // pointer stays valid because a std::map does not move its keys and nothing is erased from
        // `changes`.
        unseen.insert(&changes.try_emplace({refresh, std::string(name)}).first->first);
    }
    TbRc publishOwn(TmTxnDesc* txn)
    {
        // Empties the set first, so that a later call reads only names that were noted since.
        for (const Change* const change : std::exchange(unseen, {})) {
            // This is a local routine, not the one in `changes`: prepare() reads the rows again,
            // as they may change once more before the commit.
            AdmPublish publish;
            if (const TbRc rc = change->first(txn, change->second, publish)) return rc;
            publish(&own);
        }
        return tbOk;
    }
    TmVote prepare(TmTxnDesc* txn) override
    {
        for (auto& [change, publish] : changes) {
            const auto& [refresh, name] = change;
            // A removed row is no failure here: refresh() then gives tbOk and a routine that
            // removes the entry. Only a failed read votes against the commit, since memory would
            // no longer equal the tables.
            if (const TbRc rc = refresh(txn, name, publish)) {
                outDiagf(HERE, "What has changed of \"%s\" cannot be read, result %d.", name.c_str(), rc.code);
                return TmVote::abort;
            }
        }
        return TmVote::commit;
    }
    void end(TmTxnDesc*, bool aborts) override
    {
        // Nothing has reached the shared directories before this point, so an abort has nothing to
        // undo there.
        if (aborts) return;
        // Only memory changes now. The routines carry the entries that prepare() has read, so no
        // table read can fail after the commit.
        for (const auto& [change, publish] : changes) publish(nullptr);
    }

    AdmOwnView own;

private:
    using Change = std::pair<AdmRefresh, std::string>;
    // Keyed by routine and name: five changed rows of one administrator cost one read at the
    // commit, while a node and an administrator of the same name stay two changes.
    std::map<Change, AdmPublish> changes;
    std::set<const Change*> unseen; // not yet in the transaction's own view
    std::vector<std::function<void()>> releases;
};
} // namespace

static AdmChanges* changesOf(TmTxnDesc* txn) // null: the transaction takes no more participants
{
    // The first change of a transaction adds the participant, and later ones find it by its
    // anchor. The cast below relies on tmPartAdm being used for AdmChanges alone.
    if (!tmGetAnchor(tmPartAdm, txn) && tmAddParticipant(tmPartAdm, txn, std::make_unique<AdmChanges>()) != tmOk)
        return nullptr;
    return static_cast<AdmChanges*>(tmGetAnchor(tmPartAdm, txn));
}

void admRefreshAtCommit(TmTxnDesc* txn, AdmRefresh refresh, std::string_view name)
{
    if (AdmChanges* const changes = changesOf(txn))
        changes->add(refresh, name);
    else
        tmCondemn(txn); // it must not commit: the entry in memory would miss the change
}

AdmAnswer admRefreshOwnView(TmTxnDesc* txn)
{
    AdmChanges* const changes = changesOf(txn);
    return changes ? admAnswerOfTable(changes->publishOwn(txn)) : admInternal;
}

// The transaction of the innermost AdmSight on this thread; null if there is none.
static thread_local const TmTxn* seenTxn;

// Sights can be nested: each keeps the one before it and puts it back at its end, so they must end
// in reverse order and on the thread that made them.
AdmSight::AdmSight(const TmTxn* txn) : before(std::exchange(seenTxn, txn)), within(txn ? tmGetTsn(*txn) : Tsn{}) {}

AdmSight::~AdmSight() { seenTxn = before; }

TmTxnDesc* AdmSight::txn() { return seenTxn ? static_cast<TmTxnDesc*>(*seenTxn) : nullptr; }

const AdmOwnEntries& admOwnEntries(const void* place)
{
    // Lets the function return a reference when there is no sight, no participant, or nothing
    // published for this place.
    static const AdmOwnEntries none;
    const TmTxnDesc* const txn = AdmSight::txn();
    // Asks for the anchor directly and not through changesOf(), so that a mere lookup does not add
    // a participant to the transaction.
    const auto* const changes = txn ? static_cast<const AdmChanges*>(tmGetAnchor(tmPartAdm, txn)) : nullptr;
    if (!changes) return none;
    const auto at = changes->own.find(place);
    return at == changes->own.end() ? none : at->second;
}

template <typename Entry>
static AdmAnswer reserve(TmTxnDesc* txn, Directory<Entry>& directory, std::string_view name, bool& isFree)
{
    // The participant comes first: without it, nothing would end the reservation, and the name
    // would stay blocked.
    AdmChanges* const changes = changesOf(txn);
    if (!changes) return admInternal;
    isFree = directory.reserve(name);
    // The closure needs its own copy of the name, as it runs at the end of the transaction, when
    // the caller's text may be gone. If the name is in use, the answer is still admOk, and only
    // isFree tells.
    if (isFree) changes->atEnd([&directory, name = std::string(name)] { directory.endReservation(name); });
    return admOk;
}

AdmAnswer admReserveNode(TmTxnDesc* txn, std::string_view name, bool& isFree)
{
    return reserve(txn, nodeDirectory, name, isFree);
}

AdmAnswer admReserveAdmin(TmTxnDesc* txn, std::string_view name, bool& isFree)
{
    return reserve(txn, adminDirectory, name, isFree);
}

// ---- Reading entries -----------------------------------------------------------------------------------------------

static TbRc orGone(TbRc rc) { return rc == tbNotFound ? tbOk : rc; }

// The caller sets node.name. The first fetch fills in the id, by which the domain is then found. A
// missing node gives tbNotFound, but a node without a domain gives tbOk.
TbRc admFetchNode(TmTxnDesc* txn, Node& node)
{
    if (const TbRc rc = nodes.fetch(txn, node)) return rc;
    DomainMember member{node.id};
    const TbRc rc = domainMembers.fetch(txn, member);
    if (rc == tbOk) node.domain = member.domain;
    return orGone(rc);
}

static TbRc readNode(TmTxnDesc* txn, const std::string& name, std::shared_ptr<const Node>& entry)
{
    auto node = std::make_shared<Node>();
    node->name = name;
    // For a missing node, `entry` stays null and the result is tbOk. That is how refresh() tells a
    // removal from a failed read.
    const TbRc rc = admFetchNode(txn, *node);
    if (rc == tbOk) entry = node;
    return orGone(rc);
}

// Reads the rights of one administrator, or without an id the rights of all, into the entries that rightsOf(id) gives.
template <typename RightsOf, typename... Id>
static TbRc readRights(TmTxnDesc* txn, const RightsOf& rightsOf, const Id&... id)
{
    TbRc rc = tbOk;
    const auto read = [&](const auto& table, const auto& add) {
        // All scans share `rc`. After a failure the remaining tables are skipped, so that a later
        // scan cannot overwrite the error.
        if (rc) return;
        for (const auto& holder : table.scan(txn, rc, id...)) add(rightsOf(holder.admin), holder);
    };
    const auto addScope = [](AdminScope& scope, const ScopedHolder& holder) {
        // A row without a scope stands for all domains or pools. AdminScope::covers() then says
        // yes whatever `names` holds.
        if (holder.scope)
            scope.names.insert(*holder.scope);
        else
            scope.all = true;
    };
    read(systemAdmins, [](AdminEntry& admin, const ClassHolder&) { admin.isSystem = true; });
    read(analystAdmins, [](AdminEntry& admin, const ClassHolder&) { admin.isAnalyst = true; });
    read(operatorAdmins, [](AdminEntry& admin, const ClassHolder&) { admin.isOperator = true; });
    read(policyAdmins, [&](AdminEntry& admin, const ScopedHolder& holder) { addScope(admin.policy, holder); });
    read(storageAdmins, [&](AdminEntry& admin, const ScopedHolder& holder) { addScope(admin.storage, holder); });
    read(clientAdmins,
         [](AdminEntry& admin, const NodeHolder& holder) { admin.nodes[holder.node] = holder.kind == 1; });
    return rc;
}

static TbRc readAdmin(TmTxnDesc* txn, const std::string& name, std::shared_ptr<const AdminEntry>& entry)
{
    Administrator row{name};
    if (const TbRc rc = administrators.fetch(txn, row)) return orGone(rc);
    const auto admin = std::make_shared<AdminEntry>(AdminEntry{row});
    // Only rows of this one id are scanned, so the id passed to the routine does not matter.
    if (const TbRc rc = readRights(
            txn, [&](std::uint32_t) -> AdminEntry& { return *admin; }, row.id))
        return rc;
    // This table goes by the administrator's name, not the id. Without a row, passwordDays stays
    // null, and the server's setting applies.
    AdminPasswordDays own;
    own.admin = name;
    const TbRc rc = adminPasswordDays.fetch(txn, own);
    if (rc == tbOk) admin->passwordDays = own.days;
    entry = admin;
    return orGone(rc);
}

static TbRc readServer(TmTxnDesc* txn, const std::string& name, std::shared_ptr<const ServerEntry>& entry)
{
    ServerConnect row{name};
    if (const TbRc rc = serverConnects.fetch(txn, row)) return orGone(rc);
    const auto server = std::make_shared<ServerEntry>(ServerEntry{row});
    server->info.name = name;
    // Unlike a missing connect row, a missing info row is returned as an error: refresh() then
    // fails, and the transaction cannot commit. Both rows must therefore exist by the commit,
    // though their order within the transaction is free.
    const TbRc rc = serverInfos.fetch(txn, server->info);
    server->id = server->info.id;
    entry = server;
    return rc;
}

// ---- The kinds of entries ------------------------------------------------------------------------------------------

namespace
{
// Ties a directory to the routine that reads its entries. As a template argument, each kind yields
// its own refresh() function, whose address is part of the key in AdmChanges::changes.
template <typename Entry> struct Kind {
    Directory<Entry>& directory;
    TbRc (*read)(TmTxnDesc* txn, const std::string& name, std::shared_ptr<const Entry>& entry);
};
} // namespace
static constexpr Kind<Node> nodeKind{nodeDirectory, readNode};
static constexpr Kind<AdminEntry> adminKind{adminDirectory, readAdmin};
static constexpr Kind<ServerEntry> serverKind{serverDirectory, readServer};

static std::atomic<void (*)(const std::string& name, bool exists)> onNodeChange{nullptr};

void admOnNodeChange(void (*routine)(const std::string& name, bool exists)) { onNodeChange = routine; }

template <const auto& kind> static TbRc refresh(TmTxnDesc* txn, const std::string& name, AdmPublish& publish)
{
    decltype(kind.directory.find(name)) entry;
    const TbRc rc = kind.read(txn, name, entry);
    // The closure owns the name and the entry, so it can run after the commit without the
    // transaction. A null entry removes the name.
    publish = [name, entry](AdmOwnView* own) {
        kind.directory.publish(name, entry, own);
        // Only the instance for nodes contains this call. It is made after the commit and not for
        // the transaction's own view, whose changes may still be undone. The routine is loaded
        // once, so that it cannot become null between check and call.
        if constexpr (&kind.directory == static_cast<const void*>(&nodeDirectory))
            if (const auto routine = onNodeChange.load(); routine && !own) routine(name, entry != nullptr);
    };
    return rc;
}

// ---- Following the tables ------------------------------------------------------------------------------------------

template <const auto& kind> static void followName(TmTxnDesc* txn, TbColumns key, int)
{
    admRefreshAtCommit(txn, refresh<kind>, key[0].text());
}

// For tables whose key begins with an id. A new node or administrator has no entry yet; followName adds it.
template <const auto& kind> static void followId(TmTxnDesc* txn, TbColumns key, int)
{
    // Changes are noted by name, but these rows hold only the id, so the name comes from the entry
    // in memory.
    if (const auto entry = kind.directory.find(static_cast<std::uint32_t>(key[0].number())))
        admRefreshAtCommit(txn, refresh<kind>, entry->name);
}

static void followExtended(TmTxnDesc* txn, TbColumns key, int)
{
    // The table holds rows of several kinds, told apart by the first key column. For this kind the
    // second is the administrator's name.
    if (key[0].number() == static_cast<std::uint32_t>(ExtendedKind::adminPasswordDays))
        admRefreshAtCommit(txn, refresh<adminKind>, key[1].text());
}

static void followTables()
{
    tbFollow(nodes.name, followName<nodeKind>);
    tbFollow(domainMembers.name, followId<nodeKind>);
    tbFollow(administrators.name, followName<adminKind>);
    // The keys of all these tables begin with the administrator's id. They lead to the same
    // refresh() as the administrator's own row, so a new class and a new scope in one transaction
    // cause one read.
    for (const TableBase* const rights : std::initializer_list<const TableBase*>{
             &systemAdmins, &analystAdmins, &operatorAdmins, &policyAdmins, &storageAdmins, &clientAdmins})
        tbFollow(rights->name, followId<adminKind>);
    tbFollow(adminPasswordDays.name, followExtended);
    tbFollow(serverConnects.name, followName<serverKind>);
    tbFollow(serverInfos.name, followName<serverKind>);
}

template <typename Row> static AdmAnswer replace(TmTxnDesc* txn, const Table<Row>& table, const Row& row)
{
    // If the old row cannot be removed, nothing is inserted, and that result is returned.
    const TbRc rc = table.remove(txn, row);
    return admAnswerOfTable(rc ? rc : table.insert(txn, row));
}

AdmAnswer admReplaceNode(TmTxnDesc* txn, const Node& node) { return replace(txn, nodes, node); }

AdmAnswer admReplaceAdmin(TmTxnDesc* txn, const Administrator& admin) { return replace(txn, administrators, admin); }

static TbRc loadNodes(TmTxnDesc* txn)
{
    TbRc rc;
    std::unordered_map<std::uint32_t, std::string> domains;
    // Reads all domains in one pass and joins them by node id below, instead of one fetch for each
    // node.
    for (const DomainMember& member : domainMembers.scan(txn, rc)) domains[member.node] = member.domain;
    if (rc) return rc;
    for (const Node& row : nodes.scan(txn, rc)) {
        const auto node = std::make_shared<Node>(row);
        if (const auto at = domains.find(row.id); at != domains.end()) node->domain = at->second;
        nodeDirectory.publish(row.name, node);
    }
    // The scan may fail midway, after some nodes are already published, so the directory is
    // complete only if this is tbOk.
    return rc;
}

static TbRc loadAdmins(TmTxnDesc* txn)
{
    std::unordered_map<std::uint32_t, AdminEntry> rights;
    std::unordered_map<std::string, std::uint32_t> days;
    TbRc rc = readRights(txn, [&](std::uint32_t id) -> AdminEntry& { return rights[id]; });
    if (rc) return rc;
    for (const AdminPasswordDays& own : adminPasswordDays.scan(txn, rc, ExtendedKind::adminPasswordDays))
        days[own.admin] = own.days;
    if (rc) return rc;
    for (const Administrator& row : administrators.scan(txn, rc)) {
        // An administrator without any rights has no element yet, and gets an empty one here. The
        // row must be assigned after this, as the collected rights carry no name or id of their
        // own.
        const auto admin = std::make_shared<AdminEntry>(std::move(rights[row.id]));
        static_cast<Administrator&>(*admin) = row;
        if (const auto own = days.find(row.name); own != days.end()) admin->passwordDays = own->second;
        adminDirectory.publish(row.name, admin);
    }
    return rc;
}

static TbRc loadServers(TmTxnDesc* txn)
{
    TbRc rc;
    for (const ServerConnect& row : serverConnects.scan(txn, rc)) {
        Directory<ServerEntry>::Pointer server;
        if (const TbRc failed = readServer(txn, row.name, server)) return failed;
        serverDirectory.publish(row.name, server);
    }
    return rc;
}

TbRc admLoadDirectories(TmTxnDesc* txn)
{
    // Clearing also drops the counted uses and the reservations, so this belongs before any
    // session begins. The first failed load skips the others.
    followTables();
    admClearDirectories();
    TbRc rc = loadNodes(txn);
    if (!rc) rc = loadAdmins(txn);
    if (!rc) rc = loadServers(txn);
    return rc;
}

void admClearDirectories()
{
    nodeDirectory.clear();
    adminDirectory.clear();
    serverDirectory.clear();
}

// ---- On a storage agent --------------------------------------------------------------------------------------------

template <const auto& kind>
static AdmAnswer askServer(std::string_view name, decltype(kind.directory.find(name))& entry)
{
    // Reads in a transaction of its own, with the same routine as a refresh. The entry is not put
    // into the directory, so the next lookup of the name asks again. If the server has no such
    // name, the answer is admOk with a null entry.
    return admInTxn(HERE, [&](TmTxnDesc* txn) { return admAnswerOfTable(kind.read(txn, std::string(name), entry)); });
}

// The definition of the agent's own server is not asked for: without it the agent cannot reach that server.
static AdmAnswer askForServer(std::string_view name, Directory<ServerEntry>::Pointer& entry)
{
    return name == options.agentServerName.get() ? admOk : askServer<serverKind>(name, entry);
}

static AdmRemote* remote = nullptr; // changes only at the start and the halt
AdmRemote* admRemote() { return remote; }

void admSetRemote(AdmRemote* server)
{
    remote = server;
    // Only lookups by name through look() or find() ask the server. Lookups by id, lists and use()
    // see just what is in memory. With null, a name not in memory simply counts as missing.
    nodeDirectory.askElsewhere(server ? askServer<nodeKind> : nullptr);
    adminDirectory.askElsewhere(server ? askServer<adminKind> : nullptr);
    serverDirectory.askElsewhere(server ? askForServer : nullptr);
}
