// The time of SELECT for a million rows in memory and for the backups of an inventory, compared with SQLite on the same
// rows and statements.
#include "sql/sql.h"

#include <cstring>
#include <random>

#include "admin/sqlcatalog.h"
#include "inventory.h"
#include "inventory/imfs.h"
#include "policy/policy.h"
#include "support/memorytable.h"
#include "support/sqlpeer.h"

// Runs the same statements on the server's SQL and on SQLite, and prints both times and the row
// counts. main measures two sets of rows: backups stored through the inventory of a test engine,
// and generated tables in memory. In both cases SQLite receives a copy of the rows before the
// clock starts. compare then walks the list of cases, skips titles without the wanted word and
// flags a case whose two row counts differ.
static constexpr int nodeCount = 1000, fileCount = 1'000'000;
static constexpr unsigned backupNodes = 10, backupCount = 500'000;

static SqlValue number(std::uint64_t value)
{
    SqlValue result;
    result.setInteger(static_cast<std::int64_t>(value));
    return result;
}

// `format` must take exactly one unsigned number. The longest text made here has 27 characters,
// well within the buffer; a longer one would be cut at 39.
static SqlValue text(const char* format, unsigned value)
{
    char buffer[40];
    std::snprintf(buffer, sizeof buffer, format, value);
    SqlValue result;
    result.setText(buffer);
    return result;
}

static std::vector<MemoryTable::Row> nodeRows()
{
    std::vector<MemoryTable::Row> rows;
    // Gives 20 domains of 50 nodes each. The zeros in front of the number make the order of the
    // names that of the numbers.
    for (unsigned node = 0; node < nodeCount; node++)
        rows.push_back({text("NODE%04u", node), text("DOMAIN%u", node % 20)});
    return rows;
}

static std::vector<MemoryTable::Row> fileRows()
{
    // The fixed seed makes the same rows in every run, so times can be compared between runs. A
    // node gets about 1000 files.
    std::mt19937 random(1);
    std::vector<MemoryTable::Row> rows;
    for (unsigned file = 0; file < fileCount; file++)
        rows.push_back({text("NODE%04u", static_cast<unsigned>(random() % nodeCount)), number(file),
                        number(random() % 100'000),
                        text("/data/directory/file%07u", static_cast<unsigned>(random() % 5'000'000))});
    return rows;
}

static std::size_t runPeer(sqlite3* database, const char* statement)
{
    sqlite3_stmt* prepared = nullptr;
    // The result is not checked. If the statement fails to compile, `prepared` stays null, the
    // step returns an error and the count is 0, which compare then shows as a difference.
    sqlite3_prepare_v2(database, statement, -1, &prepared, nullptr);
    std::size_t rows = 0;
    while (sqlite3_step(prepared) == SQLITE_ROW) rows++;
    sqlite3_finalize(prepared);
    return rows;
}

static std::size_t runOwn(SqlDb& db, const char* statement)
{
    SqlQuery query(db, db.name);
    std::size_t rows = 0;
    const TmTxn txn(HERE);
    if (query.prepare(statement) && query.open(txn, {}, 0, "BENCH"))
        while (query.fetch()) rows++;
    // Reaching the end of the rows is itself a status, so any other code is an error, in preparing
    // and opening as well as in fetching.
    if (query.status().code != sqlEnd) std::printf("%s: error %d\n", statement, query.status().code);
    return rows;
}

struct Case {
    const char* title;
    const char* statement;
};

static void compare(SqlDb& db, sqlite3* peer, std::span<const Case> cases, const char* wanted)
{
    for (const auto& [title, statement] : cases) {
        // An empty `wanted` is found in every title, so nothing is skipped.
        if (!std::strstr(title, wanted)) continue;
        std::size_t ownRows = 0, peerRows = 0;
        // Copies the pointer under a new name instead of capturing the structured binding itself.
        const double own = medianSeconds(3, [&, text = statement] { ownRows = runOwn(db, text); });
        const double its = medianSeconds(3, [&, text = statement] { peerRows = runPeer(peer, text); });
        // The last figure is the own time divided by SQLite's: 30 ms against 20 ms prints 1.50
        // times, so below 1 is faster than SQLite. Only the numbers of rows are compared, not
        // their contents.
        std::printf("%-22s %8zu rows   SQLite %8.2f ms   Korb %8.2f ms   %5.2f times%s\n", title, ownRows, its * 1e3,
                    own * 1e3, own / its, ownRows == peerRows ? "" : "   DIFFERENT ROWS");
    }
}

static void compareInMemory(const char* wanted)
{
    const SqlType name = SqlType::varchar(64);
    SqlTableDesc nodeDesc{"BENCH", "NODES", {{"NODE_NAME", name}, {"DOMAIN_NAME", name}}, {0}, true};
    SqlTableDesc fileDesc{
        "BENCH", "FILES", {{"NODE_NAME", name}, {"ID", sqlInteger}, {"PAGES", sqlInteger}, {"PATH", name}},
        {0, 1},  true,    1};
    // Equals the number of key columns of each table: the node's name, and for files the node's
    // name with the ID. The case for one node's rows restricts both. Must be set before the
    // descriptions are moved into the tables.
    nodeDesc.seekColumns = 1;
    fileDesc.seekColumns = 2;
    MemoryTable nodes(std::move(nodeDesc), nodeRows()), files(std::move(fileDesc), fileRows());
    const auto db = SqlDb::create("BENCH", {}, {});
    const SqlPeer peer;
    // Both sides get their rows from the same MemoryTable, so a difference in the results comes
    // from the SQL.
    for (MemoryTable* const table : {&nodes, &files}) {
        must(db->declareBaseTable(table->desc) == sqlOk, "a table is not declared");
        table->copyTo(peer.database);
    }
    static constexpr Case cases[] = {
        {"all rows", "SELECT * FROM FILES"},
        {"filter", "SELECT ID, PATH FROM FILES WHERE PAGES > 50000 AND PAGES <= 60000"},
        {"filter by text", "SELECT ID FROM FILES WHERE PATH LIKE '%77%' AND PAGES < 50000"},
        {"count", "SELECT COUNT(*), MAX(PAGES) FROM FILES"},
        {"join on a key", "SELECT F.ID, N.DOMAIN_NAME FROM FILES F, NODES N WHERE F.NODE_NAME = N.NODE_NAME"},
        {"group by the key", "SELECT NODE_NAME, COUNT(*), SUM(PAGES) FROM FILES GROUP BY NODE_NAME"},
        {"group by a column", "SELECT PAGES, COUNT(*), MAX(ID) FROM FILES GROUP BY PAGES"},
        {"order by a number", "SELECT ID, PAGES FROM FILES ORDER BY PAGES"},
        {"order by a text", "SELECT ID, PATH FROM FILES ORDER BY PATH DESC"},
        {"distinct", "SELECT DISTINCT PAGES FROM FILES"},
        {"one node's rows", "SELECT ID, PAGES FROM FILES WHERE NODE_NAME = 'NODE0500' AND ID > 500000"},
        {"one domain's rows", "SELECT MAX(PAGES) FROM NODES N, FILES F WHERE F.NODE_NAME = N.NODE_NAME AND "
                              "N.DOMAIN_NAME = 'DOMAIN7'"},
        {"correlated",
         "SELECT NODE_NAME FROM NODES N WHERE EXISTS (SELECT * FROM FILES F WHERE F.NODE_NAME = N.NODE_NAME "
         "AND F.PAGES = 77)"},
    };
    compare(*db, peer.database, cases, wanted);
}

// Registers the node and adds its filespace in two committed steps, since the rows need the ids of
// both. The 50,000 rows then share one transaction.
static void storeBackups(const std::string& name)
{
    must(commit([&](TmTxnDesc* txn) { return admRegisterNode(txn, {name, "secret"}); }) == admOk, "no node");
    Filespace fs{admGetNodeId(name).value_or(0)};
    fs.name = "/home";
    must(commit([&](TmTxnDesc* txn) { return imAddFs(txn, fs) ? admInternal : admOk; }) == admOk, "no filespace");
    TmTxn txn(HERE);
    for (unsigned file = 0; file < backupCount / backupNodes; file++) {
        // Every fourth file is inactive. With seven owners, the grouping by state and owner
        // therefore meets all 14 combinations.
        BackupObject row{fs.node, fs.id, file % 4 ? ImState::active : ImState::inactive, ImObject::file};
        row.high = "/data/projects/of/many/people/" + std::to_string(file / 100);
        // Every tenth file ends in .doc, 5000 to a node. Names repeat from node to node, so the
        // search for /40001.txt finds one row for each of the ten nodes.
        row.low = "/" + std::to_string(file) + (file % 10 ? ".txt" : ".doc");
        row.copyGroup = 1;
        // Unique across nodes, because `file` stays below backupCount. Id 1000007 is file 7 of the
        // node with id 2.
        row.id = std::uint64_t{fs.node} * backupCount + file;
        row.inserted = localDate();
        row.info = std::string(100, 'i');
        row.owner = "user" + std::to_string(file % 7);
        row.managementClass = pmDefaultClass;
        must(backupObjects.insert(txn, row) == tbOk, "no room for a row");
    }
    // Nothing is committed until here, so the result must be checked.
    must(txn.end() == tmOk, "no commit");
}

static void compareBackups(const char* wanted)
{
    TestEngine engine({.megabytes = 500, .databaseMegabytes = 500});
    // The engine is stopped while the size of the buffer pool, 512 MB, is changed, and runs with
    // it after the new start.
    engine.halt();
    options.bufPoolSizeKB = 512 * 1024;
    engine.start();
    // The order counts: the calls at the end of this function halt the parts in reverse.
    must(admInit() == 0 && pmInit() == 0 && imInit() == 0 && admSqlInit() == 0, "the inventory does not start");
    for (unsigned node = 0; node < backupNodes; node++) storeBackups("NODE" + std::to_string(node));
    SqlPeer peer;
    {
        // The block closes the query and its transaction before the measurements. SQLite's table
        // is filled from the rows that this query returns.
        const TmTxn txn(HERE);
        SqlQuery all(*sqlCatalog(), "KORB");
        must(all.prepare("SELECT * FROM BACKUPS") && all.open(txn, {}, 0, "BENCH"), "no backups");
        peer.copy("BACKUPS", all);
    }
    static constexpr Case cases[] = {
        {"backups: all rows", "SELECT * FROM BACKUPS"},
        {"backups: by text", "SELECT COUNT(*) FROM BACKUPS WHERE LL_NAME LIKE '%.doc'"},
        {"backups: by name", "SELECT * FROM BACKUPS WHERE LL_NAME='/40001.txt'"},
        {"backups: by id", "SELECT LL_NAME FROM BACKUPS WHERE OBJECT_ID=1000007"},
        {"backups: by node", "SELECT NODE_NAME, MAX(BACKUP_DATE) FROM BACKUPS GROUP BY NODE_NAME"},
        {"backups: by owner", "SELECT STATE, OWNER, COUNT(*) FROM BACKUPS GROUP BY STATE, OWNER"},
    };
    compare(*sqlCatalog(), peer.database, cases, wanted);
    admSqlHalt();
    imHalt();
    pmHalt();
    admHaltSettings();
}

int main(int count, char** words) // argument: only statements with this word in their titles
{
    const char* const wanted = count > 1 ? words[1] : "";
    // Must precede the first output. Each line then appears as soon as its case is done.
    std::setbuf(stdout, nullptr);
    pkInitThreads();
    // The word only selects which statements are timed; both sets of rows are built regardless.
    compareBackups(wanted);
    compareInMemory(wanted);
}
