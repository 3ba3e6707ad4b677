// Command scripts and their lines as SQL tables.
#include "accounts/admin.h"
#include "accounts/tables.h"
#include "admin/sql/sqlmanaged.h"
#include "admin/sqlcatalog.h"
#include "admin/sqltables.h"

namespace
{
struct ScriptRow {
    std::string name{}, description{};
    Date changed{};
    std::string changedBy{};
};

class ScriptReader final : public SqlReader<ScriptRow>
{
public:
    explicit ScriptReader(TmTxnDesc* txn) : lines(txn, storedCommands) {}
    int reset(const SqlFrom& from) override
    {
        const int rc = lines.reset(from);
        return rc == sqlOk ? readLine() : rc;
    }
    int next(const ScriptRow*& row) override
    {
        if (!line) return sqlEnd;
        script = {line->script};
        row = &script;
        while (line && line->script == script.name) {
            if (line->line == 0) script.description = line->text;
            if (line->changed > script.changed) {
                script.changed = line->changed;
                script.changedBy = line->changedBy;
            }
            if (const int rc = readLine()) return rc;
        }
        return sqlOk;
    }

private:
    int readLine()
    {
        const int rc = lines.next(line);
        if (rc != sqlOk) line = nullptr;
        return rc == sqlEnd ? int{sqlOk} : rc;
    }

    SqlTableReader<StoredCommand> lines;
    const StoredCommand* line = nullptr; // the next line; null: end
    ScriptRow script;
};
} // namespace

// The lines can contain passwords, so only administrators who may use QUERY SCRIPT can read them.
static bool mayReadLines(std::string_view administrator)
{
    if (administrator == serverConsole) return true;
    for (const auto right : {admAuthAnyPolicy, admAuthAnyStorage, admAuthOperator})
        if (right(administrator) == admOk) return true;
    return false;
}

int sqlDeclareScripts(SqlDb& db)
{
    static const SqlRecords<StoredCommand> lines{"SCRIPTS",
                                                 storedCommands,
                                                 {{"NAME", &StoredCommand::script},
                                                  {"LINE", &StoredCommand::line},
                                                  {"COMMAND", &StoredCommand::text},
                                                  {"CHG_TIME", &StoredCommand::changed},
                                                  {"CHG_ADMIN", &StoredCommand::changedBy}},
                                                 nullptr,
                                                 mayReadLines};
    static const SqlRecords<ScriptRow> scripts{
        "SCRIPT_NAMES",
        [](TmTxnDesc* txn) { return std::make_unique<ScriptReader>(txn); },
        {{"NAME", &ScriptRow::name},
         {"DESCRIPTION", &ScriptRow::description},
         {"CHG_TIME", &ScriptRow::changed},
         {"CHG_ADMIN", &ScriptRow::changedBy},
         {"PROFILE", sqlProfilesOf<ScriptRow>(CcType::script, &ScriptRow::name)}}};
    return sqlDeclareAll(db, lines, scripts);
}
