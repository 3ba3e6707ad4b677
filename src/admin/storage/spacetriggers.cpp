// The commands on space triggers.
#include "admin/storage/spacetriggers.h"

#include <array>

#include "accounts/lock.h"
#include "admin/admquery.h"
#include "admin/sqlcatalog.h"
#include "admin/sqltables.h"
#include "admin/storage/storagecommands.h"
#include "command/names.h"
#include "db/spc.h"
#include "db/table.h"
#include "kernel/strings.h"
#include "messages/admin.h"
#include "messages/output.h"
#include "storage/spcpool.h"

namespace
{
// A stored space trigger. The name is the key: DBSPACE, LOGSPACE, or STORAGE followed by a pool's
// name, where plain STORAGE is the trigger not tied to a single pool. The commands change these
// rows under a lock, and refresh() carries a change over to the active triggers through setTrigger
// or removeTrigger. The initial values are also the defaults for keywords left out of DEFINE
// SPACETRIGGER.
struct TriggerRow {
    std::string name{};
    std::uint32_t fullPct = 80, expansionPct = 20, maxMegabytes = 0;
    std::string prefix{};
    std::string copyPrefix{}; // for a storage pool's trigger: the pool's name
    std::string secondCopyPrefix{};
    Date changed{};
    std::string changedBy{};
};
// The members stand in the order of the table's columns. A nullptr keeps the place of a column
// that has no member here, so removing one would shift the members after it to wrong columns.
const Table<TriggerRow> triggers{"Triggers",
                                 1,
                                 {&TriggerRow::name, &TriggerRow::fullPct, &TriggerRow::expansionPct,
                                  &TriggerRow::maxMegabytes, nullptr, nullptr, nullptr, &TriggerRow::prefix,
                                  &TriggerRow::copyPrefix, &TriggerRow::secondCopyPrefix, nullptr, nullptr, nullptr,
                                  &TriggerRow::changed, &TriggerRow::changedBy}};

// The constructor is implicit, so the database and log kinds below can give a single message.
// Their ofPool stays 0 and is not used, because tell() picks it only when the trigger's name
// contains a pool.
struct Told { // messages for a trigger, without and with the name of a pool
    constexpr Told(Message<> message, Message<Text> ofPool = Message<Text>{0}) : message(message), ofPool(ofPool) {}
    Message<> message;
    Message<Text> ofPool;
};
// What differs between the three kinds of trigger: name, limit and messages. The commands hold
// pointers into the kinds array, and some tests compare addresses, so a Kind should not be copied.
struct Kind {
    const char* name; // fixed: stored; a pool's trigger appends the pool's name
    LvId volume;      // none: storage pools
    std::uint32_t mostMegabytes;
    Message<Text> exists, isNotDefined;
    Told isDefined, isDefinedOff, isUpdated, isUpdatedOff, isDeleted;
};
// The order matters: aKind, ofPools and isOfKind<0> and isOfKind<1> refer to the entries by
// position.
constexpr Kind kinds[] = {
    {"DBSPACE", lvDb, 530'000, ADM_SPACE_TRIGGER_DB_ALREADY_DEFINED, ADM_SPACE_TRIGGER_DB_NOT_DEFINED,
     ADM_SPACE_TRIGGER_DB_DEFINED_ENABLED, ADM_SPACE_TRIGGER_DB_DEFINED_DISABLED, ADM_SPACE_TRIGGER_DB_UPDATED_ENABLED,
     ADM_SPACE_TRIGGER_DB_UPDATED_DISABLED, ADM_SPACE_TRIGGER_DB_DELETED},
    {"LOGSPACE", lvLog, 13'000, ADM_SPACE_TRIGGER_LOG_ALREADY_DEFINED, ADM_SPACE_TRIGGER_LOG_NOT_DEFINED,
     ADM_SPACE_TRIGGER_LOG_DEFINED_ENABLED, ADM_SPACE_TRIGGER_LOG_DEFINED_DISABLED,
     ADM_SPACE_TRIGGER_LOG_UPDATED_ENABLED, ADM_SPACE_TRIGGER_LOG_UPDATED_DISABLED, ADM_SPACE_TRIGGER_LOG_DELETED},
    {"STORAGE",
     lvNone,
     0,
     ADM_SPACE_TRIGGER_STG_ALREADY_DEFINED,
     ADM_SPACE_TRIGGER_STG_NOT_DEFINED,
     {ADM_SPC_TRG_STG_DFLT_DEFINED_ENABLED, ADM_SPC_TRG_STG_DEFINED_ENABLED},
     {ADM_SPC_TRG_STG_DFLT_DISABLED, ADM_SPC_TRG_STG_DISABLED},
     {ADM_SPACE_TRIGGER_STGD_UPDATED_ENABLED, ADM_SPACE_TRIGGER_STG_UPDATED_ENABLED},
     {ADM_SPACE_TRIGGER_STGD_UPDATED_DISABLED, ADM_SPACE_TRIGGER_STG_UPDATED_DISABLED},
     {ADM_SPACE_TRG_STG_DFLT_DELETED, ADM_SPACE_TRG_STG_DELETED}}};
constexpr const Kind& ofPools = kinds[2];
} // namespace

// A 0 in either percentage switches the trigger off without deleting it: 80 and 0 is off, 80 and
// 20 is on. The row is stored and registered just the same; the result selects the message.
static bool isOn(const TriggerRow& trigger) { return trigger.fullPct > 0 && trigger.expansionPct > 0; }
// Tests the start of the name, so plain STORAGE counts as well as STORAGE with a pool's name.
static bool isOfPool(const std::string& name) { return name.starts_with(ofPools.name); }
// STORAGEPOOL1 gives POOL1, while STORAGE and DBSPACE both give an empty string. Callers that must
// tell those two apart need isOfPool.
static std::string poolOf(const std::string& name) // empty: the trigger is not for a single pool
{
    return isOfPool(name) ? name.substr(std::string_view(ofPools.name).size()) : "";
}

// ---- The active triggers -------------------------------------------------------------------------------------------

static void setTrigger(const TriggerRow& row)
{
    // Storage triggers leave here, registered under the bare pool name, which is empty for the
    // trigger without a pool. Their copyPrefix holds the pool's name and so must not be passed on
    // as a prefix.
    if (isOfPool(row.name)) return spcStgRegisterTrigger(poolOf(row.name), {row.fullPct, row.expansionPct, row.prefix});
    // Reached by the database and log triggers, whose whole name equals that of the kind. A name
    // that matches no kind registers nothing.
    for (const Kind& kind : kinds)
        if (row.name == kind.name)
            spcRegisterTrigger(kind.volume, {static_cast<int>(row.fullPct),
                                             static_cast<int>(row.expansionPct),
                                             row.prefix,
                                             {row.copyPrefix, row.secondCopyPrefix},
                                             row.maxMegabytes});
}

// The counterpart of setTrigger, with the same split between pools and volumes. It needs just the
// name, because the row may already be gone from the table.
static void removeTrigger(const std::string& name)
{
    if (isOfPool(name)) return spcStgRemoveTrigger(poolOf(name));
    for (const Kind& kind : kinds)
        if (name == kind.name) spcRemoveTrigger(kind.volume);
}

// Prepares the change of one active trigger after its row was written or removed. The row is read
// here, inside the transaction, while the active trigger changes when publish is called.
static TbRc refresh(TmTxnDesc* txn, const std::string& name, AdmPublish& publish)
{
    TriggerRow row{name};
    const TbRc rc = triggers.fetch(txn, row);
    // Holds copies of the row and the result, since it runs after this function has returned. It
    // acts only when called without an own view. A row that could not be read, above all a deleted
    // one, removes the active trigger.
    publish = [row, rc](const AdmOwnView* own) {
        if (own) return;
        if (rc)
            removeTrigger(row.name);
        else
            setTrigger(row);
    };
    // A missing row is the normal outcome of a deletion, so it is not passed on as an error.
    return rc == tbNotFound ? tbOk : rc;
}

// Makes the stored triggers active and keeps them in step with the table. The follower is set up
// before the rows are read, so changes made during the loading are followed too.
void admStartSpaceTriggers()
{
    // Passes on just the key of the changed row; refresh() reads the row itself, so inserts and
    // removals take the same path.
    tbFollow(triggers.name,
             [](TmTxnDesc* txn, TbColumns key, int) { admRefreshAtCommit(txn, refresh, key[0].text()); });
    TmTxn txn(HERE);
    // Starts as an error, so that a transaction that could not begin is reported by the same line
    // as a failed scan.
    TbRc rc = tbNoMemory;
    if (txn)
        for (const TriggerRow& row : triggers.scan(txn, rc)) setTrigger(row);
    if (rc) outDiagf(HERE, "The space triggers cannot be read, result %d.", rc.code);
}

// Runs the work of a command inside a change that holds the lock on triggers. Reading, checking
// and writing a row in the work therefore cannot interleave with another command that takes this
// lock. If the lock is refused, the work is not run.
static AdmRc changeTrigger(const AdmCmdDesc& cmd, const std::function<AdmRc(AdmChange&)>& work)
{
    return admChange(cmd, [&](AdmChange& change) {
        const AdmRc rc = admReply(cmd, admLock(change, LockType::triggers));
        return rc ? rc : work(change);
    });
}

static void tell(AdmChange& change, const Told& told, const std::string& trigger)
{
    // STORAGE alone has no pool name and gets the general message, like the database and log
    // triggers.
    if (const std::string pool = poolOf(trigger); !pool.empty())
        change.tell(told.ofPool, pool);
    else
        change.tell(told.message);
}

// ---- Operands ------------------------------------------------------------------------------------------------------

static AdmValue aKind(const Kind*& to)
{
    // The result is the address of an entry in kinds, not a copy, so columnsOf and readTrigger can
    // compare it with &ofPools.
    return aWord<const Kind*>(to, {{"DB", 2, &kinds[0]}, {"LOG", 3, &kinds[1]}, {"STG", 3, &ofPools}});
}

// Whether the command is on a trigger for storage pools.
static bool isForPools(const AdmCmdDesc& cmd)
{
    // Looks at the raw tokens because the answer is needed before the operands are read: the set
    // of allowed keywords depends on it.
    return std::any_of(cmd.tokens.begin(), cmd.tokens.end(),
                       [](const AdmToken& token) { return !token.isKeyword && admFits(token.text, "STG", 3); });
}

static AdmKeyword poolKeyword(std::string& pool) { return {"STGPOOL", aName(pool, ssLongestName)}; }

static constexpr std::size_t longestPrefix = 250;

// Reads one or two prefixes separated by a comma. A single item a gives copyPrefix a and an empty
// second prefix; a,b fills both; a,b,c is refused. The fields are written before the check, so
// after a refusal their contents should not be used.
static AdmValue aPrefixPair(TriggerRow& to)
{
    return [&to](std::string_view text) {
        std::vector<std::string> prefixes;
        for (std::string_view item; strNextCommaItem(text, item);) prefixes.emplace_back(item);
        // Brings a shorter list up to two items, so the accesses below are valid. A longer list
        // keeps its size, which the final test then refuses.
        prefixes.resize(std::max<std::size_t>(prefixes.size(), 2));
        to.copyPrefix = prefixes[0];
        to.secondCopyPrefix = prefixes[1];
        return prefixes.size() == 2 && prefixes[0].size() <= longestPrefix && prefixes[1].size() <= longestPrefix;
    };
}

// Reads the operands over the values already in the trigger: a keyword that is not given leaves
// its field alone. defineTrigger thus gets the defaults of TriggerRow, and updateTrigger keeps the
// stored values. The name is put together last, once the kind and the pool are known.
static AdmRc readTrigger(AdmCmdDesc& cmd, const Kind*& kind, TriggerRow& trigger)
{
    // Wrapped in a lambda because the kind is not yet known while the keyword list is being built.
    // The limit is looked up when the value is read: 530000 for DB, 13000 for LOG.
    const auto aMaximum = [&](std::string_view text) { // the kind is read before this
        return aNumber(trigger.maxMegabytes, 0, kind->mostMegabytes)(text);
    };
    std::vector<AdmKeyword> keywords{{"EXPANSIONPREFIX", aText(trigger.prefix, longestPrefix)},
                                     {"FULLPCT", aNumber(trigger.fullPct, 0, 99)},
                                     {"SPACEEXPANSION", aNumber(trigger.expansionPct, 0, 200)}};
    // For storage pools copyPrefix receives the pool's name, so MIRRORPREFIXES, which writes the
    // same field, must not be offered together with STGPOOL.
    if (isForPools(cmd)) {
        keywords.push_back(poolKeyword(trigger.copyPrefix));
    } else {
        keywords.push_back({"MIRRORPREFIXES", aPrefixPair(trigger)});
        keywords.push_back({"MAXIMUMSIZE", aMaximum});
    }
    if (const AdmRc rc = admOperands(cmd, 1, {aKind(kind)}, keywords)) return rc;
    trigger.name = kind->name;
    // Without STGPOOL the field is empty and the name stays STORAGE. On an update it comes from
    // the stored row, so the same name is built again.
    if (kind == &ofPools) trigger.name += trigger.copyPrefix;
    return RC_OK;
}

static AdmRc checkPool(const AdmCmdDesc& cmd, TmTxnDesc* txn, const TriggerRow& trigger)
{
    StoragePool pool{poolOf(trigger.name)};
    // Database and log triggers, and the storage trigger without a pool, have no pool to check.
    if (pool.name.empty()) return RC_OK;
    if (const SsRc rc = ssFindPool(txn, pool))
        return admStorageReply(cmd, rc, {{ssNoPool, ADM_STGPOOL_NOT_DEFINED, RC_SYNTAX}}, pool.name);
    // An expansion prefix is accepted for disk pools only.
    if (pool.strategy != Strategy::disk && !trigger.prefix.empty())
        return admRefuse(cmd, RC_SYNTAX, ADM_SPACE_TRIGGER_STG_NOEXP_PREF, pool.name);
    return spcStgCanGrow(pool) ? RC_OK : admRefuse(cmd, RC_SYNTAX, ADM_SPACE_TRIGGER_STG_NOT_ELIGIBLE, pool.name);
}

// ---- Commands ------------------------------------------------------------------------------------------------------

static TbRc insertSigned(const AdmCmdDesc& cmd, AdmChange& change, TriggerRow& trigger)
{
    // Signed before the insert, so the administrator's mark is written with the row.
    admSign(trigger, cmd.administrator);
    return triggers.insert(change, trigger);
}

// For a storage trigger copyPrefix is a pool's name and not a place for files, so it is left out.
// Otherwise the command would check it, and admTriggerPrefixes would report it, as a prefix.
static std::vector<std::string> prefixesOf(const TriggerRow& trigger)
{
    if (isOfPool(trigger.name)) return {trigger.prefix};
    return {trigger.prefix, trigger.copyPrefix, trigger.secondCopyPrefix};
}

// Gathers the prefixes of the stored triggers. Prefixes that were not set come back as empty
// strings, and the same prefix can appear more than once. A failed scan is not reported; the
// result is then what was read so far.
std::vector<std::string> admTriggerPrefixes(TmTxnDesc* txn)
{
    TbRc rc;
    std::vector<std::string> prefixes;
    for (const TriggerRow& trigger : triggers.scan(txn, rc))
        for (std::string& prefix : prefixesOf(trigger)) prefixes.push_back(std::move(prefix));
    return prefixes;
}

static AdmRc readNewTrigger(AdmCmdDesc& cmd, const Kind*& kind, TriggerRow& trigger)
{
    if (const AdmRc rc = readTrigger(cmd, kind, trigger)) return rc;
    // The prefixes are checked before the command takes the lock or changes a row, so a refusal
    // leaves nothing to undo.
    for (const std::string& prefix : prefixesOf(trigger))
        if (const AdmRc rc = admDemandPlace(cmd, prefix)) return rc;
    return RC_OK;
}

static AdmRc defineTrigger(AdmCmdDesc& cmd)
{
    const Kind* kind = nullptr;
    TriggerRow trigger;
    if (const AdmRc rc = readNewTrigger(cmd, kind, trigger)) return rc;
    return changeTrigger(cmd, [&](AdmChange& change) {
        // The pool is checked within the change, on the same transaction that inserts the row.
        if (const AdmRc rc = checkPool(cmd, change, trigger)) return rc;
        const TbRc rc = insertSigned(cmd, change, trigger);
        // The insert itself detects a duplicate, so no separate lookup is needed.
        if (rc == tbExists) return admRefuse(cmd, RC_EXISTS, kind->exists);
        tell(change, isOn(trigger) ? kind->isDefined : kind->isDefinedOff, trigger.name);
        return admReply(cmd, admAnswerOfTable(rc));
    });
}

// Reads the operands twice. The first pass finds the name and checks the prefixes; then the stored
// row replaces the values, and the second pass puts the given ones on top. With 70 and 30 stored
// and FULLPCT=90 given, the first pass yields 90 and the default 20, the fetch 70 and 30, and the
// second pass 90 and 30. Without the second pass the command would change nothing.
static AdmRc updateTrigger(AdmCmdDesc& cmd)
{
    const Kind* kind = nullptr;
    TriggerRow trigger;
    if (const AdmRc rc = readNewTrigger(cmd, kind, trigger)) return rc;
    return changeTrigger(cmd, [&](AdmChange& change) {
        TbRc rc = triggers.fetch(change, trigger);
        if (rc == tbNotFound) return admRefuse(cmd, RC_NOTFOUND, kind->isNotDefined);
        if (rc) return admReply(cmd, admAnswerOfTable(rc));
        if (const AdmRc failed = readTrigger(cmd, kind, trigger))
            return failed; // changes only the values that were given
        if (const AdmRc failed = checkPool(cmd, change, trigger)) return failed;
        // The row is replaced by removing and inserting it in one change. The insert is skipped if
        // the removal fails.
        rc = triggers.remove(change, trigger);
        if (!rc) rc = insertSigned(cmd, change, trigger);
        tell(change, isOn(trigger) ? kind->isUpdated : kind->isUpdatedOff, trigger.name);
        return admReply(cmd, admAnswerOfTable(rc));
    });
}

static AdmRc deleteTrigger(AdmCmdDesc& cmd)
{
    const Kind* kind = nullptr;
    std::string pool;
    std::vector<AdmKeyword> keywords;
    // STGPOOL is known to the command only for storage triggers; for the others pool stays empty
    // and the name is that of the kind.
    if (isForPools(cmd)) keywords.push_back(poolKeyword(pool));
    if (const AdmRc rc = admOperands(cmd, 1, {aKind(kind)}, keywords)) return rc;
    return changeTrigger(cmd, [&](AdmChange& change) {
        // The same composition as in readTrigger; the two must agree, or a defined trigger could
        // not be found here.
        const std::string name = kind->name + pool;
        const TbRc rc = triggers.remove(change, {name});
        if (rc == tbNotFound) return admRefuse(cmd, RC_NOTFOUND, kind->isNotDefined);
        tell(change, kind->isDeleted, name);
        return admReply(cmd, admAnswerOfTable(rc));
    });
}

// Lets a pool's trigger follow the pool when it is renamed from one name to another, or go away
// with it when the new name is empty. It works within the caller's change and takes the lock on
// triggers itself. A pool without a trigger is a success with nothing to do.
AdmRc admMovePoolTrigger(const AdmCmdDesc& cmd, AdmChange& change, const std::string& from, const std::string& to)
{
    if (const AdmRc rc = admReply(cmd, admLock(change, LockType::triggers))) return rc;
    TriggerRow trigger{ofPools.name + from};
    TbRc rc = triggers.fetch(change, trigger);
    if (rc == tbNotFound) return RC_OK;
    // Removed while the row still has its old name, since the name is the key.
    if (!rc) rc = triggers.remove(change, trigger);
    // The pool's name is stored twice, in the key and in copyPrefix, so both are changed: from A
    // to B the key STORAGEA becomes STORAGEB and copyPrefix becomes B.
    trigger.name = ofPools.name + to;
    trigger.copyPrefix = to;
    if (to.empty())
        change.tell(ofPools.isDeleted.ofPool, from);
    else if (!rc)
        rc = triggers.insert(change, trigger);
    return admReply(cmd, admAnswerOfTable(rc));
}

using T = const TriggerRow&;
// Builds the columns for database and log triggers, which show the same fields and differ in four
// headings.
static constexpr std::array<AdmColumn<TriggerRow>, 8> columnsWith(Message<> full, Message<> expansion, Message<> prefix,
                                                                  Message<> maximum)
{
    return {
        {{{full, 5, alignRight, 930}, inAll, [](T t) -> Cell { return t.fullPct; }},
         {{expansion, 5, alignRight, 931}, inAll, [](T t) -> Cell { return t.expansionPct; }},
         {{prefix, 10, alignLeft, 932}, inAll, [](T t) -> Cell { return t.prefix; }},
         {{maximum, 5, alignRight, 933}, inAll, [](T t) -> Cell { return t.maxMegabytes; }},
         {{HD_SPACE_TRIGGER_MIRROR_PREF1, 10, alignLeft, 935}, inAll, [](T t) -> Cell { return t.copyPrefix; }},
         {{HD_SPACE_TRIGGER_MIRROR_PREF2, 10, alignLeft, 936}, inAll, [](T t) -> Cell { return t.secondCopyPrefix; }},
         {{HD_LAST_UPDATOR, 30, alignRight, 422}, inLong, [](T t) -> Cell { return t.changedBy; }},
         {{HD_LAST_UPDDATE, 30, alignRight, 423}, inLong, [](T t) -> Cell { return t.changed; }}}};
}
static constexpr auto dbColumns = columnsWith(HD_SPACE_TRIGGER_DB_FULL_PCT, HD_SPACE_TRIGGER_DB_EXPAN,
                                              HD_SPACE_TRIGGER_DB_EXPAN_PREF, HD_SPACE_TRIGGER_DB_MAXSIZE);
static constexpr auto logColumns = columnsWith(HD_SPACE_TRIGGER_LOG_FULL_PCT, HD_SPACE_TRIGGER_LOG_EXPAN,
                                               HD_SPACE_TRIGGER_LOG_EXPAN_PREF, HD_MAXIMUM_LOG_SIZE);

// Has no maximum size and no mirror prefixes, and shows copyPrefix under the heading for the pool.
static constexpr AdmColumn<TriggerRow> poolColumns[] = {
    {{HD_STG_TRIGGER_FULL_PCT, 5, alignRight, 930}, inAll, [](T t) -> Cell { return t.fullPct; }},
    {{HD_STG_TRIGGER_EXPAN, 5, alignRight, 931}, inAll, [](T t) -> Cell { return t.expansionPct; }},
    {{HD_STG_TRIGGER_EXPAN_PREF, 10, alignLeft, 932}, inAll, [](T t) -> Cell { return t.prefix; }},
    {{HD_STG_TRIGGER_STGPOOL, 5, alignRight, 934}, inAll, [](T t) -> Cell { return t.copyPrefix; }},
    {{HD_LAST_UPDATOR, 30, alignRight, 422}, inLong, [](T t) -> Cell { return t.changedBy; }},
    {{HD_LAST_UPDDATE, 30, alignRight, 423}, inLong, [](T t) -> Cell { return t.changed; }}};

// Compares addresses, so the argument has to be the entry in kinds itself. The returned span
// points at static arrays and stays valid.
static std::span<const AdmColumn<TriggerRow>> columnsOf(const Kind& kind)
{
    if (&kind == &ofPools) return poolColumns;
    return kind.volume == lvDb ? dbColumns : logColumns;
}

static AdmRc queryTrigger(AdmCmdDesc& cmd)
{
    const Kind* kind = nullptr;
    std::string pool;
    AdmFormat format = AdmFormat::standard;
    std::vector<AdmKeyword> keywords{{"FORMAT", aFormat(format)}};
    // Here STGPOOL takes a pattern, unlike in the other commands, where it has to be a name.
    if (isForPools(cmd)) keywords.push_back({"STGPOOL", aPattern(pool)});
    if (const AdmRc rc = admOperands(cmd, 1, {aKind(kind)}, keywords)) return rc;
    TmTxn txn(HERE);
    // The kind's name goes in front of the pattern, because the rows are stored that way: DISK* is
    // searched as STORAGEDISK*. Without STGPOOL the search is for STORAGE, the trigger that is not
    // for a single pool.
    const AdmNames wanted = admNames(kind->name + pool);
    AdmTable<TriggerRow> table(cmd, columnsOf(*kind), format);
    TbRc rc;
    // The loop also ends when the table takes no more rows.
    for (const TriggerRow& trigger : triggers.scan(txn, rc))
        if (wanted.fits(trigger.name) && !table.put(trigger)) break;
    if (rc) return admReply(cmd, admAnswerOfTable(rc));
    return table.isEmpty() ? admNothingFits(cmd) : RC_OK;
}

static const AdmCommands commands{
    {"DEFINE SPACETRIGGER", defineTrigger},
    {"UPDATE SPACETRIGGER", updateTrigger},
    {"DELETE SPACETRIGGER", deleteTrigger},
    {"QUERY SPACETRIGGER", queryTrigger},
};

// ---- SQL tables ----------------------------------------------------------------------------------------------------

template <std::size_t kind> static bool isOfKind(const TriggerRow& trigger) { return trigger.name == kinds[kind].name; }

// The database and log tables share their columns except for the name of the maximum size. All
// triggers lie in one stored table, so isWanted selects the rows that belong to the SQL table.
static SqlRecords<TriggerRow> records(const char* table, const char* maximum, bool (*isWanted)(const TriggerRow&))
{
    return {table,
            triggers,
            {{"FULLPCT", &TriggerRow::fullPct},
             {"EXPANSIONPCT", &TriggerRow::expansionPct},
             {"EXPANSION_PREFIX", &TriggerRow::prefix},
             {maximum, &TriggerRow::maxMegabytes},
             {"MIRROR PREFIX 1", &TriggerRow::copyPrefix},
             {"MIRROR PREFIX 2", &TriggerRow::secondCopyPrefix},
             {"CHG_TIME", &TriggerRow::changed},
             {"CHG_ADMIN", &TriggerRow::changedBy}},
            isWanted};
}

// Declares three SQL tables over the one stored table. They are static, so they outlive this call.
int sqlDeclareSpaceTriggers(SqlDb& db)
{
    static const SqlRecords<TriggerRow> database = records("DBSPACETRIGGER", "MAXIMUM_DB_SIZE", isOfKind<0>);
    static const SqlRecords<TriggerRow> log = records("LOGSPACETRIGGER", "MAXIMUM_LOG_SIZE", isOfKind<1>);
    // Described separately, because copyPrefix is the pool's name here and the mirror and maximum
    // columns do not apply. The filter also lets through the trigger named STORAGE, whose STGPOOL
    // is empty.
    static const SqlRecords<TriggerRow> pools{"STGSPACETRIGGER",
                                              triggers,
                                              {{"FULLPCT", &TriggerRow::fullPct},
                                               {"EXPANSIONPCT", &TriggerRow::expansionPct},
                                               {"EXPANSION_PREFIX", &TriggerRow::prefix},
                                               {"STGPOOL", &TriggerRow::copyPrefix},
                                               {"CHG_TIME", &TriggerRow::changed},
                                               {"CHG_ADMIN", &TriggerRow::changedBy}},
                                              [](const TriggerRow& trigger) { return isOfPool(trigger.name); }};
    return sqlDeclareAll(db, database, log, pools);
}
