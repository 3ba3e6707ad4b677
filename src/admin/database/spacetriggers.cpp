// The commands on space triggers. What the table says counts: after each change, and at the start, the trigger at work
// is set from its row, under the lock that every change of a row takes.
#include "admin/database/spacetriggers.h"

#include <array>

#include "admin/admchange.h"
#include "admin/admquery.h"
#include "admin/sql/sqlcatalog.h"
#include "admin/sql/sqltables.h"
#include "command/admlock.h"
#include "db/spc.h"
#include "db/table.h"
#include "kernel/strings.h"
#include "messages/admin.h"
#include "messages/command.h"
#include "messages/output.h"

namespace
{
struct TriggerRow {
    std::string name{}; // the key
    std::uint32_t fullPct = 80, expansionPct = 20, maxMegabytes = 0;
    std::string prefix{}, copyPrefix{}, secondCopyPrefix{};
    Date changed{};
    std::string changedBy{};
};
const Table<TriggerRow> triggers{"Triggers",
                                 1,
                                 {&TriggerRow::name, &TriggerRow::fullPct, &TriggerRow::expansionPct,
                                  &TriggerRow::maxMegabytes, nullptr, nullptr, nullptr, &TriggerRow::prefix,
                                  &TriggerRow::copyPrefix, &TriggerRow::secondCopyPrefix, nullptr, nullptr, nullptr,
                                  &TriggerRow::changed, &TriggerRow::changedBy}};

struct Kind {
    const char* name; // fixed: stored
    LvId volume;
    std::uint32_t mostMegabytes;
    Message<Text> exists, isNotDefined;
    Message<> isDefined, isDefinedOff, isUpdated, isUpdatedOff, isDeleted;
};
constexpr Kind kinds[] = {
    {"DBSPACE", lvDb, 530'000, ADM_SPACE_TRIGGER_DB_ALREADY_DEFINED, ADM_SPACE_TRIGGER_DB_NOT_DEFINED,
     ADM_SPACE_TRIGGER_DB_DEFINED_ENABLED, ADM_SPACE_TRIGGER_DB_DEFINED_DISABLED, ADM_SPACE_TRIGGER_DB_UPDATED_ENABLED,
     ADM_SPACE_TRIGGER_DB_UPDATED_DISABLED, ADM_SPACE_TRIGGER_DB_DELETED},
    {"LOGSPACE", lvLog, 13'000, ADM_SPACE_TRIGGER_LOG_ALREADY_DEFINED, ADM_SPACE_TRIGGER_LOG_NOT_DEFINED,
     ADM_SPACE_TRIGGER_LOG_DEFINED_ENABLED, ADM_SPACE_TRIGGER_LOG_DEFINED_DISABLED,
     ADM_SPACE_TRIGGER_LOG_UPDATED_ENABLED, ADM_SPACE_TRIGGER_LOG_UPDATED_DISABLED, ADM_SPACE_TRIGGER_LOG_DELETED}};
} // namespace

static bool isOn(const TriggerRow& trigger) { return trigger.fullPct > 0 && trigger.expansionPct > 0; }

// ---- The trigger at work -------------------------------------------------------------------------------------------

static int setFromTable(const Kind& kind)
{
    tmTxn txn(HERE);
    if (!txn || admLock(txn, AdmLock::triggers)) return tbNoMemory;
    TriggerRow row{kind.name};
    const int rc = triggers.fetch(txn, row);
    if (rc == tbNotFound) spcRemoveTrigger(kind.volume);
    if (rc == tbOk)
        spcRegisterTrigger(kind.volume, {static_cast<int>(row.fullPct),
                                         static_cast<int>(row.expansionPct),
                                         row.prefix,
                                         {row.copyPrefix, row.secondCopyPrefix},
                                         row.maxMegabytes});
    return rc == tbNotFound ? tbOk : rc;
}

void admStartSpaceTriggers()
{
    for (const Kind& kind : kinds)
        if (const int rc = setFromTable(kind)) outDiagf(HERE, "Trigger %s cannot be read, result %d.", kind.name, rc);
}

static AdmRc changeTrigger(const admCmdDesc& cmd, const Kind& kind, const std::function<AdmRc(AdmChange&)>& work)
{
    if (const AdmRc rc = admDemandStorage(cmd)) return rc;
    const AdmRc rc = admChange(cmd, [&](AdmChange& change) {
        const AdmRc locked = admReply(cmd, admLock(change, AdmLock::triggers));
        return locked ? locked : work(change);
    });
    return rc ? rc : admReply(cmd, admAnswerOfTable(setFromTable(kind)));
}

// ---- Operands ------------------------------------------------------------------------------------------------------

// Those of storage pools come with the pools.
static AdmRc refusePools(const admCmdDesc& cmd)
{
    if (cmd.tokens.size() < 3 || !admFits(cmd.tokens[2].text, "STG", 3)) return RC_OK;
    outTextf(cmd.out, ADM_CMD_NOT_YET, cmd.name + " STG");
    return RC_NOTAVAILABLE;
}

static AdmValue aKind(const Kind*& to) { return aWord<const Kind*>(to, {{"DB", 2, &kinds[0]}, {"LOG", 3, &kinds[1]}}); }

static constexpr std::size_t longestPrefix = 250;

static AdmValue aPrefixPair(TriggerRow& to)
{
    return [&to](std::string_view text) {
        std::vector<std::string> prefixes;
        for (std::string_view item; strNextCommaItem(text, item);) prefixes.emplace_back(item);
        prefixes.resize(std::max<std::size_t>(prefixes.size(), 2));
        to.copyPrefix = prefixes[0];
        to.secondCopyPrefix = prefixes[1];
        return prefixes.size() == 2 && prefixes[0].size() <= longestPrefix && prefixes[1].size() <= longestPrefix;
    };
}

static AdmRc readTrigger(admCmdDesc& cmd, const Kind*& kind, TriggerRow& trigger)
{
    if (const AdmRc rc = refusePools(cmd)) return rc;
    const auto aMaximum = [&](std::string_view text) { // the kind has been read before
        return aNumber(trigger.maxMegabytes, 0, kind->mostMegabytes)(text);
    };
    return admOperands(cmd, 1, {aKind(kind)},
                       {{"EXPANSIONPREFIX", 3, aText(trigger.prefix, longestPrefix)},
                        {"MIRRORPREFIXES", 6, aPrefixPair(trigger)},
                        {"MAXIMUMSIZE", 3, aMaximum},
                        {"FULLPCT", 1, aNumber(trigger.fullPct, 0, 99)},
                        {"SPACEEXPANSION", 5, aNumber(trigger.expansionPct, 0, 200)}});
}

// ---- Commands ------------------------------------------------------------------------------------------------------

static AdmRc defineTrigger(admCmdDesc& cmd)
{
    const Kind* kind = nullptr;
    TriggerRow trigger;
    if (const AdmRc rc = readTrigger(cmd, kind, trigger)) return rc;
    trigger.name = kind->name;
    trigger.changed = LocalDate();
    trigger.changedBy = cmd.administrator;
    return changeTrigger(cmd, *kind, [&](AdmChange& change) {
        const int rc = triggers.insert(change, trigger);
        if (rc == tbExists) return admRefuse(cmd, RC_EXISTS, kind->exists);
        change.tell(isOn(trigger) ? kind->isDefined : kind->isDefinedOff);
        return admReply(cmd, admAnswerOfTable(rc));
    });
}

static AdmRc updateTrigger(admCmdDesc& cmd)
{
    const Kind* kind = nullptr;
    TriggerRow trigger;
    if (const AdmRc rc = readTrigger(cmd, kind, trigger)) return rc;
    return changeTrigger(cmd, *kind, [&](AdmChange& change) {
        trigger.name = kind->name;
        int rc = triggers.fetch(change, trigger);
        if (rc == tbNotFound) return admRefuse(cmd, RC_NOTFOUND, kind->isNotDefined);
        if (rc) return admReply(cmd, admAnswerOfTable(rc));
        if (const AdmRc read = readTrigger(cmd, kind, trigger)) return read; // now over what it had
        trigger.changed = LocalDate();
        trigger.changedBy = cmd.administrator;
        rc = triggers.remove(change, trigger);
        if (!rc) rc = triggers.insert(change, trigger);
        change.tell(isOn(trigger) ? kind->isUpdated : kind->isUpdatedOff);
        return admReply(cmd, admAnswerOfTable(rc));
    });
}

static AdmRc deleteTrigger(admCmdDesc& cmd)
{
    const Kind* kind = nullptr;
    if (const AdmRc rc = refusePools(cmd)) return rc;
    if (const AdmRc rc = admOperands(cmd, 1, {aKind(kind)})) return rc;
    return changeTrigger(cmd, *kind, [&](AdmChange& change) {
        const int rc = triggers.remove(change, {kind->name});
        if (rc == tbNotFound) return admRefuse(cmd, RC_NOTFOUND, kind->isNotDefined);
        change.tell(kind->isDeleted);
        return admReply(cmd, admAnswerOfTable(rc));
    });
}

using T = const TriggerRow&;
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

static AdmRc queryTrigger(admCmdDesc& cmd)
{
    const Kind* kind = nullptr;
    AdmFormat format = AdmFormat::standard;
    if (const AdmRc rc = refusePools(cmd)) return rc;
    if (const AdmRc rc = admOperands(cmd, 1, {aKind(kind)}, {{"FORMAT", 1, aFormat(format)}})) return rc;
    return admChange(cmd, [&](AdmChange& change) {
        TriggerRow trigger{kind->name};
        const int rc = triggers.fetch(change, trigger);
        if (rc == tbNotFound) return admRefuse(cmd, RC_NOTFOUND, ADM_NO_MATCH);
        if (rc) return admReply(cmd, admAnswerOfTable(rc));
        AdmTable<TriggerRow>(cmd, kind->volume == lvDb ? dbColumns : logColumns, format).put(trigger);
        return RC_OK;
    });
}

static constexpr AdmCommandRow rows[] = {
    {"DEFINE SPACETRIGGER", defineTrigger},
    {"UPDATE SPACETRIGGER", updateTrigger},
    {"DELETE SPACETRIGGER", deleteTrigger},
    {"QUERY SPACETRIGGER", queryTrigger},
};
static const bool areRegistered = (admRegisterCommands(rows), true);

// ---- SQL tables ----------------------------------------------------------------------------------------------------

template <std::size_t kind> static bool isOfKind(const TriggerRow& trigger) { return trigger.name == kinds[kind].name; }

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

int sqlDeclareSpaceTriggers(SqlDb& db)
{
    static const SqlRecords<TriggerRow> database = records("DBSPACETRIGGER", "MAXIMUM_DB_SIZE", isOfKind<0>);
    static const SqlRecords<TriggerRow> log = records("LOGSPACETRIGGER", "MAXIMUM_LOG_SIZE", isOfKind<1>);
    return sqlDeclareAll(db, database, log);
}
