// What SELECT takes for a million rows in memory, beside SQLite on the same rows and statements.
#include "sql/sql.h"

#include <cstdio>
#include <cstring>
#include <random>

#include "bench.h"
#include "support/memorytable.h"

static constexpr int nodeCount = 1000, fileCount = 1'000'000;

static SqlValue number(std::uint64_t value)
{
    SqlValue result;
    result.setInteger(static_cast<std::int64_t>(value));
    return result;
}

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
    for (unsigned node = 0; node < nodeCount; node++)
        rows.push_back({text("NODE%04u", node), text("DOMAIN%u", node % 20)});
    return rows;
}

static std::vector<MemoryTable::Row> fileRows()
{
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
    sqlite3_prepare_v2(database, statement, -1, &prepared, nullptr);
    std::size_t rows = 0;
    while (sqlite3_step(prepared) == SQLITE_ROW) rows++;
    sqlite3_finalize(prepared);
    return rows;
}

static std::size_t runOwn(SqlDb& db, const char* statement)
{
    SqlQuery query(db, "BENCH");
    std::size_t rows = 0;
    if (query.prepare(statement) && query.open(nullptr, {}, 0, "BENCH"))
        while (query.fetch()) rows++;
    if (query.status().code != sqlEnd) std::printf("%s: error %d\n", statement, query.status().code);
    return rows;
}

int main(int count, char** words) // a word: only the statements with this title
{
    const SqlType name = SqlType::varchar(64);
    SqlTableDesc nodeDesc{"BENCH", "NODES", {{"NODE_NAME", name}, {"DOMAIN_NAME", name}}, {0}, true};
    SqlTableDesc fileDesc{
        "BENCH", "FILES", {{"NODE_NAME", name}, {"ID", sqlInteger}, {"PAGES", sqlInteger}, {"PATH", name}},
        {0, 1},  true,    1};
    nodeDesc.seekColumns = 1;
    fileDesc.seekColumns = 2;
    MemoryTable nodes(std::move(nodeDesc), nodeRows()), files(std::move(fileDesc), fileRows());
    const auto db = SqlDb::create("BENCH", {}, {});
    sqlite3* peer = nullptr;
    sqlite3_open(":memory:", &peer);
    for (MemoryTable* const table : {&nodes, &files}) {
        if (db->declareBaseTable(table->desc) != sqlOk) return 1;
        table->copyTo(peer);
    }

    static constexpr struct {
        const char* title;
        const char* statement;
    } cases[] = {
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
    std::setbuf(stdout, nullptr);
    for (const auto& entry : cases) {
        const char* const title = entry.title;
        const char* const statement = entry.statement;
        if (count > 1 && !std::strstr(title, words[1])) continue;
        std::size_t ownRows = 0, peerRows = 0;
        const double own = medianSeconds(3, [&] { ownRows = runOwn(*db, statement); });
        const double its = medianSeconds(3, [&] { peerRows = runPeer(peer, statement); });
        std::printf("%-18s %8zu rows   SQLite %8.2f ms   Korb %8.2f ms   %5.2f times%s\n", title, ownRows, its * 1e3,
                    own * 1e3, own / its, ownRows == peerRows ? "" : "   DIFFERENT ROWS");
    }
    sqlite3_close(peer);
}
