// What is in memory changes when a transaction commits, never before, and never when it aborts. What everybody will see
// is read before the database decides, since afterwards it is too late to refuse.
#include "command/admdirectory.h"

#include <utility>

#include "command/admtxn.h"
#include "output/outmsg.h"

Directory<Node> nodeDirectory;
Directory<AdminEntry> adminDirectory;
Directory<ServerEntry> serverDirectory;

// ---- Taking part in a transaction ----------------------------------------------------------------------------------

namespace
{
// Gathers what one transaction changes in the directories. Commands add names while they work,
// prepare reads the new entries while the transaction can still be refused, and end puts them into
// the shared directories. Reservations are given back last, when the object goes.
class AdmChanges final : public tmParticipant
{
public:
    ~AdmChanges() override // the transaction still has its locks
    {
        for (const auto& release : releases) release();
    }
    void atEnd(std::function<void()> release) { releases.push_back(std::move(release)); }
    void add(AdmRefresh refresh, std::string_view name)
    {
        // A name that is changed twice has one element in the map but is listed as unseen again,
        // so that the own view is refreshed too. The pointers hold because the elements of a
        // std::map do not move.
        unseen.push_back(&changes.try_emplace({refresh, std::string(name)}).first->first);
    }
    int showOwn(tmTxnDesc* txn)
    {
        // The list is emptied as it is taken, so the next call reads only what has been added
        // since.
        for (const Change* const change : std::exchange(unseen, {})) {
            AdmShow show;
            if (const int rc = change->first(txn, change->second, show)) return rc;
            show(&own);
        }
        return tbOk;
    }
    TmVote prepare(tmTxnDesc* txn) override
    {
        // Everything is read again, also what showOwn has read, since the rows may have changed
        // after that. The result stays in the map for end.
        for (auto& [change, show] : changes) {
            const auto& [refresh, name] = change;
            if (const int rc = refresh(txn, name, show)) {
                outDiagf(HERE, "What has changed of \"%s\" cannot be read, result %d.", name.c_str(), rc);
                return TmVote::abort;
            }
        }
        return TmVote::commit;
    }
    void end(tmTxnDesc*, bool aborts) override
    {
        if (aborts) return;
        // Nothing is read here and nothing can be refused: prepare has stored the entries in these
        // functions. A null view means the shared directory.
        for (const auto& [change, show] : changes) show(nullptr);
    }

    AdmOwnView own;

private:
    using Change = std::pair<AdmRefresh, std::string>;
    std::map<Change, AdmShow> changes;
    std::vector<const Change*> unseen;           // by the transaction's own commands
    std::vector<std::function<void()>> releases; // whatever the outcome
};
} // namespace

static AdmChanges* changesOf(tmTxnDesc* txn) // null: the transaction takes no more
{
    // The first change of a transaction creates its AdmChanges; later calls find the same one by
    // tmPartAdm. The cast below relies on nothing else being registered under that number.
    if (!tmGetAnchor(tmPartAdm, txn) && tmAddParticipant(tmPartAdm, txn, std::make_unique<AdmChanges>()) != tmOk)
        return nullptr;
    return static_cast<AdmChanges*>(tmGetAnchor(tmPartAdm, txn));
}

AdmAnswer admRefreshAtCommit(tmTxnDesc* txn, AdmRefresh refresh, std::string_view name)
{
    AdmChanges* const changes = changesOf(txn);
    if (!changes) return admInternal;
    changes->add(refresh, name);
    return admOk;
}

// To be called after the tables have changed and before later commands of the same transaction
// look at the entries. Other transactions see nothing of it.
AdmAnswer admRefreshOwnView(tmTxnDesc* txn)
{
    AdmChanges* const changes = changesOf(txn);
    return changes ? admAnswerOfTable(changes->showOwn(txn)) : admInternal;
}

// Gives a reference into the transaction's own view, or to a shared empty one when there is no
// transaction or it has changed nothing in that place. The caller must not keep it beyond the
// transaction.
const AdmOwnEntries& admOwnEntries(const void* place)
{
    static const AdmOwnEntries none;
    const tmTxnDesc* const txn = AdmSight::txn();
    const auto* const changes = txn ? static_cast<const AdmChanges*>(tmGetAnchor(tmPartAdm, txn)) : nullptr;
    if (!changes) return none;
    const auto at = changes->own.find(place);
    return at == changes->own.end() ? none : at->second;
}

template <typename Entry>
static AdmAnswer reserve(tmTxnDesc* txn, Directory<Entry>& directory, std::string_view name, bool& isFree)
{
    // Fetched before the name is reserved: a reservation without an AdmChanges would have nobody
    // to end it.
    AdmChanges* const changes = changesOf(txn);
    if (!changes) return admInternal;
    isFree = directory.reserve(name);
    // Only a reservation that was obtained is ended, since otherwise the name of another
    // transaction would be freed. The name is copied because the caller's text may be gone by
    // then.
    if (isFree) changes->atEnd([&directory, name = std::string(name)] { directory.endReservation(name); });
    return admOk;
}

AdmAnswer admReserveNode(tmTxnDesc* txn, std::string_view name, bool& isFree)
{
    return reserve(txn, nodeDirectory, name, isFree);
}

AdmAnswer admReserveAdmin(tmTxnDesc* txn, std::string_view name, bool& isFree)
{
    return reserve(txn, adminDirectory, name, isFree);
}

// ---- Reading entries -----------------------------------------------------------------------------------------------

static int orGone(int rc) { return rc == tbNotFound ? tbOk : rc; }

// The caller fills in the name; the id that the first fetch brings then finds the domain. A node
// without a row in domainMembers is no error and keeps the domain it came with.
int admFetchNode(tmTxnDesc* txn, Node& node)
{
    if (const int rc = nodes.fetch(txn, node)) return rc;
    DomainMember member{node.id};
    const int rc = domainMembers.fetch(txn, member);
    if (rc == tbOk) node.domain = member.domain;
    return orGone(rc);
}

static int readNode(tmTxnDesc* txn, const std::string& name, std::shared_ptr<const Node>& entry)
{
    auto node = std::make_shared<Node>();
    node->name = name;
    const int rc = admFetchNode(txn, *node);
    // With no row, the entry stays null and the result is still tbOk: that is how a removed name
    // is told from a failed read. The other readers do the same for their main row.
    if (rc == tbOk) entry = node;
    return orGone(rc);
}

static int holds(tmTxnDesc* txn, const Table<ClassHolder>& table, std::uint32_t id, bool& held)
{
    ClassHolder holder{id};
    const int rc = table.fetch(txn, holder);
    // The row itself is the right, so finding it is all that matters.
    held = rc == tbOk;
    return orGone(rc);
}

static int readScope(tmTxnDesc* txn, const Table<ScopedHolder>& table, std::uint32_t id, AdminScope& scope)
{
    int rc;
    for (const ScopedHolder& holder : table.scan(txn, rc, id)) {
        // A row without a scope means everything. Names and all can both be set, as the rows are
        // simply added up.
        if (holder.scope)
            scope.names.insert(*holder.scope);
        else
            scope.all = true;
    }
    return rc;
}

static int readRights(tmTxnDesc* txn, AdminEntry& admin)
{
    // Each step runs only if those before it succeeded, so an administrator is not shown with part
    // of the rights after a failed read.
    int rc = holds(txn, systemAdmins, admin.id, admin.isSystem);
    if (!rc) rc = holds(txn, analystAdmins, admin.id, admin.isAnalyst);
    if (!rc) rc = holds(txn, operatorAdmins, admin.id, admin.isOperator);
    if (!rc) rc = readScope(txn, policyAdmins, admin.id, admin.policy);
    if (!rc) rc = readScope(txn, storageAdmins, admin.id, admin.storage);
    if (rc) return rc;
    for (const NodeHolder& holder : clientAdmins.scan(txn, rc, admin.id)) admin.nodes[holder.node] = holder.kind == 1;
    return rc;
}

static int readAdmin(tmTxnDesc* txn, const std::string& name, std::shared_ptr<const AdminEntry>& entry)
{
    Administrator row{name};
    if (const int rc = administrators.fetch(txn, row)) return orGone(rc);
    // The rights hang on the id, not on the name, so the administrator's row has to be read before
    // them.
    const auto admin = std::make_shared<AdminEntry>(AdminEntry{row});
    if (const int rc = readRights(txn, *admin)) return rc;
    AdminPasswordDays own;
    own.admin = name;
    const int rc = adminPasswordDays.fetch(txn, own);
    if (rc == tbOk) admin->passwordDays = own.days;
    entry = admin;
    return orGone(rc);
}

static int readServer(tmTxnDesc* txn, const std::string& name, std::shared_ptr<const ServerEntry>& entry)
{
    ServerConnect row{name};
    if (const int rc = serverConnects.fetch(txn, row)) return orGone(rc);
    const auto server = std::make_shared<ServerEntry>(ServerEntry{row});
    server->info.name = name;
    const int rc = serverInfos.fetch(txn, server->info);
    server->id = server->info.id;
    entry = server;
    // Unlike a missing serverConnects row, a missing serverInfos row is returned as an error. In
    // prepare, that makes the transaction abort.
    return rc;
}

// ---- The kinds of entries ------------------------------------------------------------------------------------------

template <typename Entry> struct Kind {
    Directory<Entry>& directory;
    int (*read)(tmTxnDesc* txn, const std::string& name, std::shared_ptr<const Entry>& entry);
};
static constexpr Kind<Node> nodeKind{nodeDirectory, readNode};
static constexpr Kind<AdminEntry> adminKind{adminDirectory, readAdmin};
static constexpr Kind<ServerEntry> serverKind{serverDirectory, readServer};

// Each kind gives a function of its own, whose address together with the name is the key in
// AdmChanges. That keeps a node and an administrator of the same name apart.
template <const auto& kind> static int refresh(tmTxnDesc* txn, const std::string& name, AdmShow& show)
{
    decltype(kind.directory.find(name)) entry;
    const int rc = kind.read(txn, name, entry);
    // The entry is captured, so showing it later needs no database. The function is set even after
    // a failed read; callers look at rc first.
    show = [name, entry](AdmOwnView* own) { kind.directory.show(name, entry, own); };
    return rc;
}

AdmAnswer admNodeChanged(tmTxnDesc* txn, std::string_view name)
{
    return admRefreshAtCommit(txn, refresh<nodeKind>, name);
}

AdmAnswer admAdminChanged(tmTxnDesc* txn, std::string_view name)
{
    return admRefreshAtCommit(txn, refresh<adminKind>, name);
}

AdmAnswer admServerChanged(tmTxnDesc* txn, std::string_view name)
{
    return admRefreshAtCommit(txn, refresh<serverKind>, name);
}

template <typename Row> static AdmAnswer replace(tmTxnDesc* txn, const Table<Row>& table, const Row& row)
{
    // The row must exist already: tbNotFound from the removal is returned and nothing is inserted.
    const int rc = table.remove(txn, row);
    return admAnswerOfTable(rc ? rc : table.insert(txn, row));
}

AdmAnswer admReplaceNode(tmTxnDesc* txn, const Node& node)
{
    const AdmAnswer answer = replace(txn, nodes, node);
    return answer ? answer : admNodeChanged(txn, node.name);
}

AdmAnswer admReplaceAdmin(tmTxnDesc* txn, const Administrator& admin)
{
    const AdmAnswer answer = replace(txn, administrators, admin);
    return answer ? answer : admAdminChanged(txn, admin.name);
}

// Uses the same reading as a commit but shows each entry in the shared directory at once, without
// waiting for the transaction to end.
template <const auto& kind, typename Row> static int load(tmTxnDesc* txn, const Table<Row>& table)
{
    int rc;
    AdmShow show;
    for (const Row& row : table.scan(txn, rc)) {
        if (const int failed = refresh<kind>(txn, row.name, show)) return failed;
        show(nullptr);
    }
    return rc;
}

int admLoadDirectories(tmTxnDesc* txn)
{
    // Clearing first keeps names that have lost their rows from staying. When a later step fails,
    // the directories hold only part of the entries, so the result must be checked before they are
    // used.
    admClearDirectories();
    int rc = load<nodeKind>(txn, nodes);
    if (!rc) rc = load<adminKind>(txn, administrators);
    if (!rc) rc = load<serverKind>(txn, serverConnects);
    return rc;
}

void admClearDirectories()
{
    nodeDirectory.clear();
    adminDirectory.clear();
    serverDirectory.clear();
}
