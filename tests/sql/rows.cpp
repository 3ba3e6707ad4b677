// The rows that statements on a few tables return. Where SQLite knows the statement, it must return the same rows.
#include "support/memorytable.h"

#include <cstring>
#include <random>

#include "platform/memory.h"
#include "sql/sqlkept.h"
#include "support/engine.h"
#include "support/sqlpeer.h"

namespace
{
SqlValue number(int value)
{
    SqlValue result;
    result.setInteger(value);
    return result;
}

SqlValue text(const std::string& value)
{
    SqlValue result;
    result.setText(value);
    return result;
}

const SqlType name = SqlType::varchar(20);

// DOMAIN_NAME is null where i divides by 7 and PRIORITY where it divides by 5, so NODE0 lacks
// both, while NODE7 has priority 7 and no domain. The other priorities are i % 11, thus 0 to 10,
// and nodes share them: 3 belongs to NODE3 and NODE14. Expectations further down rely on these
// values.
MemoryTable makeNodes()
{
    std::vector<MemoryTable::Row> rows;
    for (int i = 0; i < 30; i++)
        rows.push_back({text("NODE" + std::to_string(i)), i % 7 ? text("DOM" + std::to_string(i % 4)) : SqlValue(),
                        i % 5 ? number(i % 11) : SqlValue()});
    return {
        {"T", "NODES", {{"NODE_NAME", name}, {"DOMAIN_NAME", name, true}, {"PRIORITY", sqlInteger, true}}, {0}, true},
        std::move(rows)};
}

// Some filespaces belong to nodes that do not exist.
MemoryTable makeSpaces(std::mt19937& random)
{
    std::vector<MemoryTable::Row> rows;
    // Node i gets i % 4 spaces: NODE4 has none, NODE5 has /fs0 and NODE7 has /fs0 to /fs2. A third
    // space has a null capacity. The nodes 30 to 34 are missing from NODES, so a join with it must
    // drop their spaces.
    for (int i = 0; i < 35; i++)
        for (int space = 0; space < i % 4; space++)
            rows.push_back({text("NODE" + std::to_string(i)), text("/fs" + std::to_string(space)),
                            space == 2 ? SqlValue() : number(static_cast<int>(random() % 100))});
    // These names differ in what follows the last visible character. As bytes, BLANKS sorts before
    // BLANKS with a tab, and that before BLANKS with two blanks. Padded with blanks, the first and
    // the third are equal and the one with the tab is less, because a tab is 9 and a blank 32. So
    // in the order of bytes the rows equal to 'BLANKS' do not lie side by side.
    for (const char* const owner : {"BLANKS", "BLANKS\t", "BLANKS  ", "MORE "})
        for (const char* const space : {"/fs0", "/fs1", "/fs1\t", "/fs1 ", "/fs2"})
            rows.push_back({text(owner), text(space), number(1)});
    SqlTableDesc desc{
        "T", "SPACES", {{"NODE_NAME", name}, {"SPACE", name}, {"CAPACITY", sqlInteger, true}}, {0, 1}, true};
    desc.sizeClass = 1;
    desc.seekColumns = 2;
    return {std::move(desc), std::move(rows)};
}

MemoryTable makeFiles(std::mt19937& random)
{
    std::vector<MemoryTable::Row> rows;
    // On average 21 files fall to each of 33 nodes, and 7 to each space of a node. The limits on
    // rows read in a test further down leave room above these averages, so they have to change
    // with the numbers here. NODE30 to NODE32 have files but no row in NODES. About one file in
    // nine has null PAGES.
    for (int i = 0; i < 700; i++)
        rows.push_back({text("NODE" + std::to_string(random() % 33)), text("/fs" + std::to_string(random() % 3)),
                        number(i), random() % 9 ? number(static_cast<int>(random() % 50)) : SqlValue(),
                        text((random() % 2 ? "a_" : "b%") + std::to_string(random() % 40))});
    SqlTableDesc desc{
        "T",
        "FILES",
        {{"NODE_NAME", name}, {"SPACE", name}, {"ID", sqlInteger}, {"PAGES", sqlInteger, true}, {"LL_NAME", name}},
        {0, 1, 2},
        true};
    desc.sizeClass = 2;
    desc.seekColumns = 3;
    return {std::move(desc), std::move(rows)};
}

using Answer = SqlAnswer;

// Gives each test its own database and a peer with the same tables and rows. A test sends a
// statement through ask, which leaves the final status in `status`, and then hands the rows to
// compare or checks them itself. The tables count open scans and rows read, so a test can also see
// how an answer came about.
class Rows : public testing::Test
{
protected:
    Rows()
    {
        db = SqlDb::create("T", {{2024, 1, 1}, {}}, {{"COLOUR", {"RED", "GREEN"}}});
        for (MemoryTable* const table : {&nodes, &spaces, &files}) {
            EXPECT_EQ(db->declareBaseTable(table->desc), sqlOk);
            table->copyTo(peer.database);
        }
    }

    // Runs a statement from prepare to its last row. Where prepare or open fails, the answer stays
    // empty, so rows alone do not tell an error from an empty result; callers look at `status`
    // too. The query is destroyed on return, and tests expect openScans() to be 0 afterwards.
    Answer ask(const std::string& statement)
    {
        SqlQuery query(*db, "T");
        Answer answer;
        if (query.prepare(statement) && query.open(nullptr, {{2024, 5, 6}, {}}, 0, "ME")) answer = sqlAnswer(query);
        status = query.status();
        return answer;
    }

    void compare(const std::string& statement, Answer answer, Answer expected, const char* how)
    {
        // Without ORDER BY the rows may come in whatever order, so both sides are sorted first.
        // With it the order counts, and the statements must leave no ties: ORDER BY PAGES DESC, ID
        // ends with the unique ID. With ties, two right answers could differ.
        if (statement.find("ORDER BY") == std::string::npos) {
            std::sort(answer.begin(), answer.end());
            std::sort(expected.begin(), expected.end());
        }
        EXPECT_EQ(status.code, sqlEnd) << statement << how;
        EXPECT_EQ(answer, expected) << statement << how;
    }

    int openScans() const { return nodes.openScans + spaces.openScans + files.openScans; }

    // The order of these members matters. `random` must be ready before makeSpaces and makeFiles
    // draw from it, and they draw in turn, so a change in the first shifts the values of the
    // second. The fixed seed keeps the data alike from run to run. `db` comes after the tables and
    // is therefore destroyed before them.
    std::mt19937 random{1};
    MemoryTable nodes = makeNodes(), spaces = makeSpaces(random), files = makeFiles(random);
    std::unique_ptr<SqlDb> db;
    SqlPeer peer;
    SqlStatus status;
};

struct LittleMemory { // limits the memory for the rows of all statements
    explicit LittleMemory(std::size_t bytes) { sqlKeptBytes = bytes; }
    ~LittleMemory() { sqlKeptBytes = before; }
    // Initialized before the body of the constructor runs, so it holds the old limit. The
    // destructor puts that back, even when a failed ASSERT leaves the test early; otherwise later
    // tests would run with little memory.
    const std::size_t before = sqlKeptBytes;
};

// Both databases must understand these statements. NOT IN over an empty subquery is true even for
// a null PRIORITY, while a single null among the PAGES would keep NOT IN from being true, hence
// the IS NOT NULL. The pattern 'a!_1_' wants a real underscore, then 1 and one more character, so
// a_12 fits and a_1 does not. SUBSTR(N.NODE_NAME, 5, 2) takes 12 from NODE12. Whoever adds a
// statement without rows must adjust the count of empty answers in the test below.
constexpr const char* statements[] = {
    // One table.
    "SELECT * FROM NODES",
    "SELECT NODE_NAME, PRIORITY FROM NODES WHERE PRIORITY > 3 AND DOMAIN_NAME <> 'DOM1'",
    "SELECT ID FROM FILES WHERE NODE_NAME = 'NODE7' AND SPACE >= '/fs1' AND PAGES BETWEEN 10 AND 30",
    "SELECT ID FROM FILES WHERE NODE_NAME > 'NODE2' AND NODE_NAME <= 'NODE3' AND NODE_NAME >= 'NODE2'",
    "SELECT ID FROM FILES WHERE NODE_NAME = 'NODE7' AND NODE_NAME = 'NODE8'",
    "SELECT ID FROM FILES WHERE NODE_NAME LIKE 'NODE1%' AND LL_NAME LIKE 'a!_1_' ESCAPE '!'",
    "SELECT ID FROM FILES WHERE NOT (PAGES = 5 OR PAGES IS NULL) AND PAGES IN (4, 5, 6)",
    "SELECT CASE WHEN PRIORITY < 4 THEN 'low' WHEN PRIORITY < 8 THEN DOMAIN_NAME ELSE 'high' END, NODE_NAME FROM NODES",
    // Order and duplicates.
    "SELECT PAGES, ID FROM FILES ORDER BY PAGES DESC, ID",
    "SELECT NODE_NAME, SPACE, ID FROM FILES ORDER BY NODE_NAME, SPACE, ID",
    "SELECT NODE_NAME AS N, ID FROM FILES WHERE PAGES = 3 ORDER BY 2 DESC",
    "SELECT DOMAIN_NAME, NODE_NAME FROM NODES ORDER BY DOMAIN_NAME DESC, NODE_NAME",
    "SELECT NODE_NAME, SPACE FROM SPACES WHERE NODE_NAME LIKE 'BLANKS%' ORDER BY NODE_NAME, SPACE",
    "SELECT DISTINCT NODE_NAME, PAGES FROM FILES",
    "SELECT DISTINCT SPACE, PAGES FROM FILES ORDER BY PAGES, SPACE",
    "SELECT DISTINCT LL_NAME FROM FILES ORDER BY LL_NAME DESC",
    "SELECT DISTINCT NODE_NAME FROM NODES",
    // Groups.
    "SELECT COUNT(*), COUNT(PAGES), SUM(PAGES), MIN(LL_NAME), MAX(ID) FROM FILES",
    "SELECT COUNT(*), SUM(PAGES) FROM FILES WHERE ID < 0",
    "SELECT PAGES, COUNT(*) FROM FILES WHERE ID < 0 GROUP BY PAGES",
    "SELECT PAGES, COUNT(*), SUM(ID) FROM FILES GROUP BY PAGES ORDER BY PAGES",
    "SELECT NODE_NAME, SPACE, COUNT(DISTINCT PAGES) FROM FILES GROUP BY NODE_NAME, SPACE",
    "SELECT SPACE, MAX(PAGES) FROM FILES GROUP BY SPACE, NODE_NAME HAVING COUNT(*) > 5 AND MIN(PAGES) = 0",
    "SELECT PRIORITY, DOMAIN_NAME, COUNT(*) FROM NODES GROUP BY DOMAIN_NAME, PRIORITY",
    "SELECT COUNT(*) FROM NODES HAVING COUNT(*) > 100",
    // Joins.
    "SELECT N.NODE_NAME, S.SPACE FROM NODES N, SPACES S WHERE N.NODE_NAME = S.NODE_NAME",
    "SELECT * FROM NODES, SPACES WHERE NODES.NODE_NAME = SPACES.NODE_NAME AND CAPACITY > 50 AND DOMAIN_NAME = 'DOM2'",
    "SELECT A.NODE_NAME, B.NODE_NAME FROM NODES A, NODES B WHERE A.PRIORITY = B.PRIORITY AND A.NODE_NAME < B.NODE_NAME",
    "SELECT A.NODE_NAME, B.NODE_NAME FROM NODES A, NODES B WHERE A.PRIORITY > B.PRIORITY + 8",
    "SELECT F.ID, S.CAPACITY, N.PRIORITY FROM FILES F, NODES N, SPACES S WHERE F.NODE_NAME = S.NODE_NAME AND "
    "F.SPACE = S.SPACE AND S.NODE_NAME = N.NODE_NAME AND N.PRIORITY > 5 AND F.PAGES > S.CAPACITY",
    "SELECT N.DOMAIN_NAME, SUM(F.PAGES) FROM NODES N, FILES F WHERE N.NODE_NAME = F.NODE_NAME GROUP BY N.DOMAIN_NAME",
    "SELECT COUNT(*) FROM NODES, SPACES",
    "SELECT N.NODE_NAME, F.ID FROM NODES N, FILES F WHERE F.LL_NAME LIKE '%' || SUBSTR(N.NODE_NAME, 5, 2)",
    "SELECT N.NODE_NAME, S.SPACE, F.ID FROM NODES N, SPACES S, FILES F WHERE (F.PAGES = N.PRIORITY OR F.ID = "
    "S.CAPACITY) AND F.ID < 60",
    "SELECT S.SPACE, COUNT(*) FROM SPACES S, FILES F WHERE S.CAPACITY = F.PAGES GROUP BY S.SPACE",
    // Subqueries.
    "SELECT NODE_NAME FROM NODES WHERE NODE_NAME IN (SELECT NODE_NAME FROM FILES WHERE PAGES > 47)",
    "SELECT NODE_NAME FROM NODES WHERE PRIORITY IN (SELECT PAGES FROM FILES WHERE ID < 200)",
    "SELECT NODE_NAME FROM NODES WHERE PRIORITY NOT IN (SELECT PAGES FROM FILES WHERE ID < 20 AND PAGES IS NOT NULL)",
    "SELECT NODE_NAME FROM NODES WHERE PRIORITY NOT IN (SELECT PAGES FROM FILES WHERE ID < 0)",
    "SELECT ID FROM FILES WHERE PAGES = (SELECT MAX(PAGES) FROM FILES)",
    "SELECT ID FROM FILES F WHERE PAGES = (SELECT MAX(PAGES) FROM FILES G WHERE G.NODE_NAME = F.NODE_NAME)",
    "SELECT ID FROM FILES F WHERE PAGES = (SELECT MAX(PAGES) FROM FILES G WHERE G.LL_NAME = F.LL_NAME)",
    "SELECT NODE_NAME FROM NODES N WHERE EXISTS (SELECT * FROM SPACES S WHERE S.NODE_NAME = N.NODE_NAME)",
    "SELECT NODE_NAME FROM NODES N WHERE NOT EXISTS (SELECT * FROM FILES F WHERE F.PAGES = N.PRIORITY AND F.ID < 90)",
    "SELECT NODE_NAME FROM NODES N WHERE NOT EXISTS (SELECT * FROM SPACES S WHERE N.NODE_NAME = 'NODE5')",
    "SELECT NODE_NAME FROM NODES N WHERE EXISTS (SELECT * FROM FILES F WHERE F.ID = N.PRIORITY * 7 OR F.PAGES = 70)",
    "SELECT (SELECT COUNT(*) FROM FILES F WHERE F.NODE_NAME = N.NODE_NAME), NODE_NAME FROM NODES N",
    "SELECT (SELECT SUM(ID) FROM FILES F WHERE F.LL_NAME LIKE '%' || SUBSTR(N.NODE_NAME, 5, 2)), NODE_NAME FROM NODES "
    "N",
    "SELECT DOMAIN_NAME, COUNT(*) FROM NODES GROUP BY DOMAIN_NAME HAVING COUNT(*) > (SELECT MIN(PRIORITY) + 5 FROM "
    "NODES)",
};
} // namespace

TEST_F(Rows, AreThoseThatTheOtherDatabaseGives)
{
    int emptyAnswers = 0;
    for (const std::string statement : statements) {
        Answer expected = peer.ask(statement);
        emptyAnswers += expected.empty();
        // The suffix may change how a statement is run but not its rows, so one answer of the peer
        // serves for all three levels.
        for (const char* const level : {"", " OPTIMIZE (1)", " NOOPTIMIZE"})
            compare(statement, ask(statement + level), expected, level);
    }
    // The three are NODE7 and NODE8 demanded at once, the groups of files with ID < 0, and HAVING
    // COUNT(*) > 100 over 30 nodes. COUNT and SUM over ID < 0 without GROUP BY are not among them,
    // as they give one row.
    EXPECT_EQ(emptyAnswers, 3); // the other statements find rows
    EXPECT_EQ(openScans(), 0);
}

TEST_F(Rows, AreTheSameWhenTheyDoNotFitIntoMemory)
{
    const TestEngine engine;
    const LittleMemory memory(40'000);
    for (const std::string statement : statements)
        compare(statement, ask(statement), peer.ask(statement), " in little memory");
    EXPECT_EQ(openScans(), 0);
}

TEST_F(Rows, OfManySortsShareTheirMemory)
{
    constexpr std::size_t megabyte = 1 << 20, all = 4 * megabyte;
    const TestEngine engine({.databaseMegabytes = 201});
    const LittleMemory memory(all);
    // One query sorts 25 * 700 = 17,500 rows, so twelve of them sort 210,000, and 4 MB would leave
    // about 20 bytes for each. A.ID and B.ID identify a row, so the order has no ties and the
    // first row is certain.
    const std::string statement = "SELECT B.LL_NAME, A.ID, B.ID FROM FILES A, FILES B WHERE A.ID < 25 ORDER BY 1, 2, 3";
    ask(statement); // fills the buffers of the database
    // Measured after one full run, so that buffers filled once do not count as growth. With the
    // address sanitizer the variable has no use, hence maybe_unused.
    [[maybe_unused]] const std::size_t before = memOfProcess();
    std::vector<std::unique_ptr<SqlQuery>> queries;
    for (int i = 0; i < 12; i++) { // together they need more than `all`
        // The query lives on the heap, so it stays in place when the vector grows. The first fetch
        // belongs to this loop because a sort must have seen its whole input before it can return
        // a row; from then on all twelve hold sorted rows at the same time.
        SqlQuery& query = *queries.emplace_back(std::make_unique<SqlQuery>(*db, "T"));
        ASSERT_TRUE(query.prepare(statement) && query.open(nullptr, {{2024, 5, 6}, {}}, 0, "ME") && query.fetch());
    }
#ifndef __SANITIZE_ADDRESS__                     // it keeps what is released
    EXPECT_LT(memOfProcess() - before, 2 * all); // the queries need memory besides their rows
#endif
    const Answer expected = peer.ask(statement);
    for (const auto& query : queries) {
        // Still the row fetched in the first loop, which is why the count below begins at 1.
        EXPECT_EQ(query->value(0).text(), expected[0][0]);
        std::size_t rows = 1;
        while (query->fetch()) rows++;
        EXPECT_EQ(rows, expected.size());
    }
}

TEST_F(Rows, AreOnlyReadWhereTheBoundsOrAnotherTableLead)
{
    // mostRows limits the rows that NODES and FILES deliver together. 20 and 40 are for the files
    // of one space and of one node. Sums such as 700 + 30 let each table be read once, where a
    // plain nested loop would read 30 * 700 = 21,000 files. 0 is for conditions that contradict
    // themselves. 1 + 30 is for an EXISTS whose condition depends on the node alone, so one file
    // settles it for all nodes.
    const struct {
        const char* statement;
        std::size_t mostRows;
    } cases[] = {
        {"SELECT * FROM FILES WHERE NODE_NAME = 'NODE7' AND SPACE = '/fs1'", 20},
        {"SELECT * FROM FILES WHERE NODE_NAME = 'NODE7' AND SPACE > '/fs0' AND SPACE <= '/fs1'", 20},
        {"SELECT * FROM FILES WHERE NODE_NAME LIKE 'NODE7%'", 40},
        {"SELECT * FROM FILES WHERE NODE_NAME = 'NODE7' AND NODE_NAME > 'NODE8'", 0},
        {"SELECT * FROM FILES WHERE 1 = 0", 0},
        {"SELECT * FROM FILES WHERE NODE_NAME = (SELECT MIN(NODE_NAME) FROM NODES WHERE PRIORITY = 3)", 40 + 30},
        {"SELECT * FROM NODES N, FILES F WHERE N.NODE_NAME = F.NODE_NAME AND N.NODE_NAME = 'NODE7'", 30 + 40},
        {"SELECT * FROM FILES F, NODES N WHERE N.PRIORITY = F.PAGES", 700 + 30},
        {"SELECT * FROM FILES F WHERE EXISTS (SELECT * FROM FILES G WHERE G.PAGES = F.ID)", 700 + 700},
        {"SELECT * FROM NODES WHERE PRIORITY = ANY (SELECT PAGES FROM FILES)", 700 + 30},
        {"SELECT * FROM NODES N, FILES F WHERE F.LL_NAME LIKE '%' || N.DOMAIN_NAME OR N.PRIORITY = F.ID", 700 + 30},
        {"SELECT * FROM NODES N WHERE 9 < (SELECT COUNT(*) FROM FILES WHERE N.PRIORITY > 3)", 700 + 30},
        {"SELECT * FROM NODES N WHERE EXISTS (SELECT * FROM FILES WHERE N.PRIORITY > 3)", 1 + 30},
    };
    for (const auto& each : cases) {
        nodes.rowsRead = files.rowsRead = 0;
        ask(each.statement);
        EXPECT_EQ(status.code, sqlEnd) << each.statement;
        EXPECT_LE(nodes.rowsRead + files.rowsRead, each.mostRows) << each.statement;
    }
}

// SQLite has no comparisons with ANY and ALL.
TEST_F(Rows, ComparedAsAWholeGiveUnknownOnlyWhenNullDecides)
{
    // With = ANY one match decides, whatever else is null; without a match, a null leaves the
    // result unknown. An empty subquery decides alone: ANY gives FALSE and ALL gives TRUE, even
    // for the null PRIORITY of NODE0. The IDs run from 0 to 699 without nulls, which is why 700 >
    // ALL is TRUE and 500 > ALL is FALSE.
    const struct {
        const char* condition;
        const char* answer;
    } cases[] = {
        {"5 = ANY (SELECT PAGES FROM FILES WHERE ID < 100)", "TRUE"}, // although some values are null
        {"500 = ANY (SELECT PAGES FROM FILES WHERE ID < 100)", "null"},
        {"500 = ANY (SELECT ID FROM FILES WHERE ID < 100)", "FALSE"},
        {"5 <> ALL (SELECT PAGES FROM FILES WHERE ID < 100)", "FALSE"},
        {"500 <> ALL (SELECT PAGES FROM FILES WHERE ID < 100)", "null"},
        {"500 > ALL (SELECT ID FROM FILES WHERE ID >= 0)", "FALSE"},
        {"700 > ALL (SELECT ID FROM FILES WHERE ID >= 0)", "TRUE"},
        {"699 >= ALL (SELECT ID FROM FILES WHERE ID >= 0)", "TRUE"},
        {"0 < ANY (SELECT ID FROM FILES WHERE ID < 1)", "FALSE"},
        {"1 <> ANY (SELECT ID FROM FILES WHERE ID = 1)", "FALSE"},
        {"1 = ALL (SELECT ID FROM FILES WHERE ID = 1)", "TRUE"},
        {"5.0E0 = ANY (SELECT ID FROM FILES WHERE ID >= 0)", "TRUE"},
        {"(SELECT PRIORITY FROM NODES WHERE NODE_NAME = 'NODE0') = ANY (SELECT ID FROM FILES WHERE ID < 0)", "FALSE"},
        {"(SELECT PRIORITY FROM NODES WHERE NODE_NAME = 'NODE0') > ALL (SELECT ID FROM FILES WHERE ID < 0)", "TRUE"},
        {"(SELECT PRIORITY FROM NODES WHERE NODE_NAME = 'NODE0') > ALL (SELECT ID FROM FILES WHERE ID >= 0)", "null"},
    };
    for (const auto& each : cases)
        for (const char* const further :
             {")", " AND N.NODE_NAME = N.NODE_NAME)"}) { // the second one is evaluated for each row
            // Drops the last parenthesis of the condition and lets `further` put it back, with or
            // without a reference to N. A condition must therefore end with the parenthesis of its
            // subquery.
            const std::string condition = std::string(each.condition, std::strlen(each.condition) - 1) + further;
            const std::string statement = "SELECT COUNT(*) FROM NODES N WHERE N.NODE_NAME = 'NODE7' AND ";
            const auto isTrue = [&](const std::string& tested) { return ask(statement + tested) == Answer{{"1"}}; };
            // NODE7 is one row, so the count is 1 if the condition is true, and 0 if it is false
            // or unknown. NOT turns false into true but leaves unknown as it is; if neither form
            // counts the row, the result was null. An error would look the same, because ask then
            // returns no rows, hence the check of the status that follows.
            const char* const answer = isTrue(condition) ? "TRUE" : isTrue("NOT " + condition) ? "FALSE" : "null";
            EXPECT_EQ(status.code, sqlEnd) << condition;
            EXPECT_STREQ(answer, each.answer) << condition;
        }
}

// Texts are sorted by their bytes, but compared as if padded with blanks. The same statement with an OR reads all rows.
TEST_F(Rows, AreFoundWhenTheirKeysEndWithBlanksOrLess)
{
    std::vector<std::string> first, second{"SPACE > '/fs0' AND SPACE < '/fs2 '"};
    for (const std::string compare : {" = ", " < ", " <= ", " > ", " >= "}) {
        for (const char* const node : {"'BLANKS'", "'BLANKS\t'", "'BLANKS \t'", "'MORE'"})
            first.push_back("NODE_NAME" + compare + node);
        for (const char* const space : {"'/fs1'", "'/fs1\t'"}) second.push_back("SPACE" + compare + space);
    }
    second.insert(second.end(), first.begin(), first.end());
    for (const std::string& one : first)
        for (const std::string& other : second) {
            const std::string statement = "SELECT * FROM SPACES WHERE " + one + " AND " + other;
            // AND binds tighter than OR, and no row has CAPACITY -1, so the added OR leaves the
            // answer as it is. The two sides are not sorted: the order of the rows has to match as
            // well.
            EXPECT_EQ(ask(statement), ask(statement + " OR CAPACITY = -1")) << statement;
        }
    // Two owners equal 'BLANKS' when padded, the bare one and the one with two blanks, and both
    // have /fs1 and /fs1 with a blank: 2 * 2 = 4. The names with a tab must stay out.
    EXPECT_EQ(ask("SELECT SPACE FROM SPACES WHERE NODE_NAME = 'BLANKS' AND SPACE = '/fs1'").size(), 4u);
}

TEST_F(Rows, AreRefusedWhenTheirStatementMakesNoSense)
{
    // Some codes depend on the rows: division by zero needs a PRIORITY of 3, as NODE3 has, and
    // sqlCardinality a subquery that returns more than one row. ask takes the status wherever the
    // query stops, so a case need not say when its error arises. Positions in ORDER BY begin at 1,
    // which makes 0 an unknown column.
    const struct {
        const char* statement;
        int code;
    } cases[] = {
        {"SELECT * FROM NOWHERE", sqlUnknownTable},
        {"SELECT X.* FROM NODES", sqlUnknownColumn},
        {"SELECT NODE_NAME FROM NODES, FILES", sqlAmbiguousColumn},
        {"SELECT NODE_NAME FROM NODES WHERE COUNT(*) = 1", sqlAggregateNotAllowed},
        {"SELECT NODE_NAME, COUNT(*) FROM NODES", sqlNotGrouped},
        {"SELECT * FROM NODES GROUP BY NODE_NAME", sqlNotGrouped},
        {"SELECT DOMAIN_NAME FROM NODES N GROUP BY DOMAIN_NAME HAVING EXISTS (SELECT * FROM FILES WHERE ID = "
         "N.PRIORITY)",
         sqlNotGrouped},
        {"SELECT COUNT(*) FROM NODES GROUP BY NODE_NAME, NODE_NAME", sqlDuplicateColumn},
        {"SELECT COUNT(*) FROM NODES GROUP BY NOTHING", sqlUnknownColumn},
        {"SELECT NODE_NAME FROM NODES ORDER BY PRIORITY", sqlNotInResult},
        {"SELECT NODE_NAME FROM NODES ORDER BY 2", sqlUnknownColumn},
        {"SELECT NODE_NAME FROM NODES ORDER BY 0", sqlUnknownColumn},
        {"SELECT NODE_NAME FROM NODES ORDER BY 1, NODE_NAME", sqlDuplicateColumn},
        {"SELECT (SELECT N.PRIORITY FROM FILES) FROM NODES N", sqlOuterColumn},
        {"SELECT (SELECT ID FROM FILES) FROM NODES", sqlCardinality},
        {"SELECT (SELECT * FROM FILES) FROM NODES", sqlWantsOneColumn},
        {"SELECT SUM((SELECT 1 FROM NODES)) FROM FILES", sqlSubqueryInAggregate},
        {"SELECT NODE_NAME FROM NODES WHERE PRIORITY IN (SELECT SPACE FROM SPACES)", sqlIncompatible},
        {"SELECT F.*, G.*, H.*, I.*, J.*, K.*, L.*, M.*, N.*, O.*, P.*, Q.*, R.*, S.*, T.*, U.*, V.*, W.*, X.*, Y.*, "
         "Z.* "
         "FROM FILES F, FILES G, FILES H, FILES I, FILES J, FILES K, FILES L, FILES M, FILES N, FILES O, FILES P, "
         "FILES Q, FILES R, FILES S, FILES T, FILES U, FILES V, FILES W, FILES X, FILES Y, FILES Z ORDER BY 3",
         sqlRowTooWide},
        {"SELECT 1 / (PRIORITY - 3) FROM NODES ORDER BY 1", sqlDivisionByZero},
    };
    for (const auto& each : cases) {
        ask(each.statement);
        EXPECT_EQ(status.code, each.code) << each.statement;
        EXPECT_EQ(openScans(), 0) << each.statement;
    }
}

TEST_F(Rows, EndWithTheErrorOfTheirTable)
{
    files.failsAfter = 300;
    for (const char* const statement :
         {"SELECT * FROM FILES", "SELECT ID, PAGES FROM FILES ORDER BY PAGES",
          "SELECT PAGES, COUNT(*) FROM FILES GROUP BY PAGES", "SELECT DISTINCT PAGES FROM FILES",
          "SELECT * FROM NODES, FILES WHERE PRIORITY = PAGES", "SELECT * FROM NODES, FILES WHERE PRIORITY < ID / 200",
          "SELECT * FROM NODES WHERE PRIORITY IN (SELECT PAGES FROM FILES)",
          "SELECT * FROM NODES WHERE 3 < (SELECT MAX(PAGES) FROM FILES)"}) {
        files.rowsRead = 0;
        SqlQuery query(*db, "T");
        ASSERT_TRUE(query.prepare(statement)) << statement;
        // The error may come from open, for instance if a sort reads its rows there, or from a
        // later fetch. Either way the status must tell it apart from the plain end, sqlEnd.
        if (query.open(nullptr, {}, 0, "ME"))
            while (query.fetch()) {
            }
        EXPECT_EQ(query.status().code, sqlTableFailed) << statement;
        query.close();
        EXPECT_EQ(openScans(), 0) << statement;

        files.failsAfter = SIZE_MAX; // the same query can be opened again
        ASSERT_TRUE(query.open(nullptr, {}, 0, "ME")) << statement;
        EXPECT_TRUE(query.fetch()) << statement;
        files.failsAfter = 300;
    }
}

TEST_F(Rows, EndWhenTheirStatementIsCancelledOrTheServerHalts)
{
    SqlQuery query(*db, "T");
    for (const char* const statement :
         {"SELECT * FROM FILES A, FILES B, FILES C WHERE A.ID + B.ID + C.ID = -1",
          "SELECT A.ID FROM FILES A, FILES B, FILES C ORDER BY 1", "SELECT COUNT(*) FROM FILES A, FILES B, FILES C",
          "SELECT DISTINCT A.ID FROM FILES A, FILES B, FILES C WHERE A.ID = 1",
          "SELECT ID FROM FILES WHERE ID IN (SELECT A.ID FROM FILES A, FILES B, FILES C)"}) {
        ASSERT_TRUE(query.prepare(statement)) << statement;
        files.onRead = [&] { query.cancel(); }; // the rest would take very long
        if (query.open(nullptr, {}, 0, "ME"))
            while (query.fetch()) {
            }
        EXPECT_EQ(query.status().code, sqlCancelled) << statement;
        query.close();
        EXPECT_EQ(openScans(), 0) << statement;
        // Without this the hook would cancel the last part too, which would then prove nothing
        // about the halt. The hook refers to `query` and must not outlast it, while `files` lives
        // on in the fixture.
        files.onRead = nullptr;
    }
    ASSERT_TRUE(query.prepare("SELECT COUNT(*) FROM FILES A, FILES B, FILES C"));
    // pkEndHalt must follow, or later tests would run while the halt goes on. What the query
    // returns is ignored; what counts is that a halt shows as sqlCancelled too.
    ASSERT_TRUE(pkBeginHalt());
    (void)(query.open(nullptr, {}, 0, "ME") && query.fetch());
    pkEndHalt();
    EXPECT_EQ(query.status().code, sqlCancelled);
}

TEST_F(Rows, BelongToAnOpenCursor)
{
    SqlQuery query(*db, "t");
    EXPECT_FALSE(query.fetch());
    EXPECT_EQ(query.status().code, sqlNotOpen);
    ASSERT_TRUE(query.prepare("SELECT NODE_NAME, PRIORITY + 1 AS NEXT, PRIORITY * 2 FROM NODES"));
    EXPECT_EQ(query.status().code, sqlOk);
    EXPECT_EQ(query.columnName(0), "NODE_NAME");
    EXPECT_EQ(query.columnName(1), "NEXT");
    EXPECT_EQ(query.columnName(2), "");
    for (int time = 0; time < 2; time++) {
        ASSERT_TRUE(query.open(nullptr, {}, 0, "ME"));
        int count = 0;
        while (query.fetch()) count++;
        EXPECT_EQ(count, 30);
        EXPECT_FALSE(query.fetch());
        EXPECT_EQ(query.status().code, sqlEnd);
    }
    ASSERT_TRUE(query.prepare("SELECT * FROM FILES"));
    // prepare returned true, so sqlReadsMuch is a warning here, and success must be judged by the
    // returned value, not by comparing the status with sqlOk. NODES, also read without a WHERE,
    // gave sqlOk above.
    EXPECT_EQ(query.status().code, sqlReadsMuch);
}
