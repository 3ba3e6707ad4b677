// Prepares, opens and fetches statements.
#include "sql/sql.h"

#include <new>

#include "kernel/strings.h"
#include "sql/sqldate.h"

// Runs one statement as a cursor over its rows. prepare() lexes, parses and binds the text into
// `rows`, open() sets the transaction, the moment and the user of one execution, and fetch() then
// pulls one row per call. They share `run`, whose status holds the first thing to check after a
// false result. open() needs a successful prepare(), but can follow it repeatedly without a new
// one.
static constexpr std::size_t longestSessionName = 64;

SqlQuery::SqlQuery(SqlDb& db, std::string_view schema, const SqlSettings& settings)
{
    run.db = &db;
    run.schema = strUpper(schema.substr(0, sqlMaxName));
    run.settings = settings;
    run.settings.enums = &db;
}

SqlQuery::~SqlQuery() { close(); }

// A lack of memory anywhere in the step becomes an ordinary error in the status, so no
// std::bad_alloc reaches the caller from here.
template <typename Step> bool SqlQuery::guard(Step step)
{
    try {
        return step();
    } catch (const std::bad_alloc&) {
        return run.status.set(sqlNoMemory, nullptr);
    }
}

bool SqlQuery::prepare(std::string_view statement)
{
    close();
    rows.reset();
    run.status.clear();
    int offset;
    run.settings.now = sqlCurrentMoment(offset); // constants are computed now
    const bool isBound = guard([&] {
        SqlStatementTree tree;
        run.tokens.clear();
        if (!sqlLex(statement, run.tokens, run.status) || !sqlParseStatement(run, *run.db, tree)) return false;
        run.optimizeLevel = tree.optimizeLevel;
        rows = sqlBindStatement(tree, run);
        return rows != nullptr;
    });
    if (isBound && rows->sizeClass > 1) run.status.set(sqlReadsMuch, nullptr);
    return isBound;
}

bool SqlQuery::open(TmTxnDesc* txn, const SqlMoment& now, int gmtOffsetMinutes, std::string_view sessionName)
{
    static constexpr int furthestWest = -779, furthestEast = 780;
    close();
    if (!rows) return run.status.set(sqlNotOpen, nullptr);
    run.status.clear();
    run.txn = txn;
    run.settings.now = now;
    run.gmtOffsetMinutes = std::clamp(gmtOffsetMinutes, furthestWest, furthestEast);
    run.sessionName = sessionName.substr(0, longestSessionName);
    // Set before rows->open(), so that the close() after a failed open also closes the rows that
    // did open.
    opened = true;
    if (guard([this] { return rows->open() && !run.isCancelled(); })) return true;
    close();
    return false;
}

bool SqlQuery::fetch()
{
    // After an error or the end, further calls change nothing. A warning does not stop the cursor.
    if (run.status.code < 0 || run.status.code == sqlEnd) return false;
    if (!opened) return run.status.set(sqlNotOpen, nullptr);
    if (run.isCancelled()) return false;
    return guard([this] {
        const SqlFetch fetched = rows->next();
        if (fetched == SqlFetch::end) run.status.set(sqlEnd, nullptr); // an earlier warning stays
        return fetched == SqlFetch::row;
    });
}

void SqlQuery::close()
{
    if (opened) rows->close();
    opened = false;
    // A cancellation counts for one execution only: open() starts with close(), so a cancel()
    // before it has no effect.
    run.cancelled = false;
}
