// The directory of tables and bit vectors: a map by name in memory, and on the volumes a table.
#include <algorithm>
#include <unordered_map>

#include "db/db_private.h"
#include "db/tbcol.h"
#include "db/tbtree.h"
#include "kernel/check.h"
#include "messages/db.h"
#include "output/outmsg.h"

// Keeps a map from name to descriptor in step with a table on the volumes that has one row per
// object. Creating or destroying an object first marks the descriptor and notes the change in the
// transaction, both under the mutex, and then changes the table after the mutex is released. The
// flags created and destroyed hide unfinished changes from those who open objects. The end of a
// save point or transaction settles these notes, so each change needs an open save point. The
// directory's own descriptor stands apart from the map, since its root page is fixed.
static constexpr const char* directoryName = "$Object_Directory$";

using Object = std::shared_ptr<DbObjDesc>;
static PkMutex mutex("database objects", LockRank::dbSpace);
static std::unordered_map<std::string, Object> objects GUARDED_BY(mutex);

static const Object& directoryObject()
{
    // The counts are set by hand, so dbReadCounts() finds columns nonzero and returns at once. The
    // three columns are name, kind and home page, with the name as key.
    static const Object table = [] {
        auto made = std::make_shared<DbObjDesc>(directoryName, objTable, dbDirectoryRoot);
        made->columns = 3;
        made->keyColumns = 1;
        return made;
    }();
    return table;
}

static DbObjDesc& directory() { return *directoryObject(); }

static std::vector<std::byte> encoded(std::initializer_list<TbColValue> columns)
{
    std::vector<std::byte> bytes(100);
    const int size = tbEncodeCols(std::span(columns.begin(), columns.size()), bytes);
    // Encoded columns that do not fit into the 100 bytes stop here instead of becoming a truncated
    // key.
    KORB_CHECK(size >= 0, "DBOBJ014");
    bytes.resize(static_cast<std::size_t>(size));
    return bytes;
}

// ---- Start ---------------------------------------------------------------------------------------------------------

void dbReadCounts(DbObjDesc& table)
{
    static PkMutex reading("counts of database objects");
    if (table.columns != 0) return;
    const Locked lock(reading);
    const BufPage root = bufLatchPage(table.home, BufMode::shared);
    const TbNode node(root.data());
    table.keyColumns = node.keyCols();
    table.partitionColumns = node.partCols();
    table.columns = node.numCols(); // last, since it shows that the other fields are valid
}

static void readCounts(DbObjDesc& table)
{
    // After a lost page columns stays 0, so loading goes on and a later dbReadCounts() tries
    // again.
    try {
        dbReadCounts(table);
    } catch (const DbPageLost&) { // reported already
    }
}

int dbLoadObjectDirectory()
{
    // The rows are gathered in a local map without the mutex. A row that cannot be decoded thus
    // leaves the previous map untouched.
    std::unordered_map<std::string, Object> found;
    TbPosition position;
    TbEncodedRow row;
    TbTreeRc rc = tbTreeSeek(directory(), {}, 0, TbSeek::atOrAfter, row, &position);
    for (; rc == treeOk; rc = tbTreeNext(directory(), position, row)) {
        TbColValue columns[3];
        char texts[100];
        if (tbDecodeCols(row.bytes, columns, texts) < 0) {
            outMsgf(DB_OBJDIR_LOAD_FAILED);
            return -1;
        }
        auto object = std::make_shared<DbObjDesc>(std::string(columns[0].text()), DbObjectType(columns[1].number()),
                                                  static_cast<PageAddr>(columns[2].number()));
        if (object->kind == objTable) readCounts(*object);
        found.emplace(object->name, object);
    }
    const Locked lock(mutex);
    objects = std::move(found);
    return 0;
}

void dbForEachObject(const std::function<void(const DbObjDesc&)>& visit)
{
    // The mutex is held during all visits, so a slow visitor holds up every open and close.
    // Objects whose creation or destruction is not committed are visited, too.
    const Locked lock(mutex);
    for (const auto& [name, object] : objects) visit(*object);
}

// ---- Creating and destroying ---------------------------------------------------------------------------------------

static DbObjRc answer(TbTreeRc rc)
{
    // These three codes are converted by number, so both enumerations must agree on them. Any
    // other result, such as a key that is already there, would mean that map and table differ.
    KORB_CHECK(rc == treeOk || rc == treeNoDbSpace || rc == treeNoLogSpace, "DBOBJ041");
    return DbObjRc(rc);
}

static void noteChange(DbTxnDesc& txn, const Object& object, bool created) REQUIRES(mutex)
{
    object->changedBy = txn.tsn;
    (created ? object->created : object->destroyed) = true;
    // The number of open save points tells later which rollback takes the change back.
    txn.objects.push_back({static_cast<int>(txn.savePoints.size()), object, created});
}

DbObjRc dbCreateObject(DbTxnDesc& txn, const std::string& name, DbObjectType kind, PageAddr home, Object& object)
{
    KORB_CHECK(!txn.savePoints.empty() && name.size() <= dbMaxObjectName, "DBOBJ014");
    object = std::make_shared<DbObjDesc>(name, kind, home);
    {
        const Locked lock(mutex);
        // The name is taken in the map first, so two transactions cannot both insert its row. A
        // destroyed object keeps its name until the commit. If the insertion below fails, entry
        // and note stay until a rollback removes them.
        if (name == directoryName || !objects.emplace(name, object).second) return objExists;
        noteChange(txn, object, true);
    }
    const auto key = encoded({name}), data = encoded({static_cast<std::uint8_t>(kind), home});
    return answer(tbTreeInsert(&txn, directory(), key, data));
}

static int opensOf(const DbTxnDesc& txn, const DbObjDesc& object)
{
    return static_cast<int>(std::count_if(txn.opens.begin(), txn.opens.end(),
                                          [&](const auto& open) { return open.object->object() == &object; }));
}

DbObjRc dbDestroyObject(DbTxnDesc& txn, const std::string& name, Object& object)
{
    KORB_CHECK(!txn.savePoints.empty(), "DBOBJ017");
    if (name == directoryName) return objInUse;
    {
        const Locked lock(mutex);
        const auto found = objects.find(name);
        // An uncommitted creation cannot be destroyed, not even by its own transaction, so a
        // transaction notes at most one change per object.
        if (found == objects.end() || found->second->created || found->second->destroyed) return objNotFound;
        // Only opens of others forbid this: with 3 opens, of which 2 are listed in txn.opens, the
        // object is in use. An open that was not passed to dbKeepOpen() counts as foreign.
        if (found->second->opens > opensOf(txn, *found->second)) return objInUse;
        object = found->second;
        noteChange(txn, object, false);
    }
    return answer(tbTreeDelete(&txn, directory(), encoded({name})));
}

// ---- Opening -------------------------------------------------------------------------------------------------------

static Object find(const std::string& name) REQUIRES(mutex)
{
    if (name == directoryName) return directoryObject();
    const auto found = objects.find(name);
    return found == objects.end() ? nullptr : found->second;
}

Object dbFindObject(const std::string& name)
{
    // Unlike dbOpenObject() this ignores the flags and counts no open, so the object can be
    // destroyed while the caller holds the descriptor.
    const Locked lock(mutex);
    return find(name);
}

Object dbOpenObject(Tsn tsn, const std::string& name)
{
    const Locked lock(mutex);
    const Object object = find(name);
    // A new object is visible only to its creator until the commit, a destroyed one to nobody, not
    // even to its destroyer.
    if (!object || object->destroyed || (object->created && object->changedBy != tsn)) return nullptr;
    object->opens++;
    return object;
}

bool dbIsSettled(const DbObjDesc& object, Tsn tsn)
{
    const Locked lock(mutex);
    // changedBy keeps its value after the commit, so for other transactions the flags decide.
    return object.changedBy == tsn || (!object.created && !object.destroyed);
}

void dbCloseObject(DbObjDesc& object)
{
    const Locked lock(mutex);
    object.opens--;
}

void dbKeepOpen(DbTxnDesc& txn, std::unique_ptr<DbOpen> object)
{
    txn.opens.push_back({static_cast<int>(txn.savePoints.size()), std::move(object)});
}

// ---- Ends of save points and transactions --------------------------------------------------------------------------

static void closeOpens(DbTxnDesc& txn, int savePoint, bool aborts)
{
    while (!txn.opens.empty() && txn.opens.back().savePoint >= savePoint) {
        // The entry leaves the list before close() runs, so opensOf() never meets an empty pointer
        // there.
        const std::unique_ptr<DbOpen> object = std::move(txn.opens.back().object);
        txn.opens.pop_back();
        object->close(aborts);
    }
}

void dbCommitObjects(DbTxnDesc& txn, int savePoint)
{
    if (savePoint > 0) {
        // The changes now belong to the enclosing save point: committing save point 2 turns 2 into
        // 1, so a rollback to 1 still finds them. The lists stay sorted by save point, on which
        // the loops that pop from the back rely.
        for (auto& change : txn.objects) change.savePoint = std::min(change.savePoint, savePoint - 1);
        for (auto& open : txn.opens) open.savePoint = std::min(open.savePoint, savePoint - 1);
        return;
    }
    // This precedes the lock because dbCloseObject() takes the same mutex.
    closeOpens(txn, 0, false);
    const Locked lock(mutex);
    for (const DbTxnDesc::ObjectChange& change : txn.objects) {
        if (change.created)
            change.object->created = false;
        else
            objects.erase(change.object->name);
    }
    txn.objects.clear();
}

void dbRollbackObjects(DbTxnDesc& txn, int savePoint)
{
    closeOpens(txn, savePoint, true);
    const Locked lock(mutex);
    // Takes back only the state in memory, the newest change first. The row in the directory table
    // is not touched here.
    while (!txn.objects.empty() && txn.objects.back().savePoint >= savePoint) {
        const DbTxnDesc::ObjectChange change = txn.objects.back();
        txn.objects.pop_back();
        if (change.created)
            objects.erase(change.object->name);
        else
            change.object->destroyed = false;
    }
}
