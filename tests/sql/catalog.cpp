// Declarations of tables and types, and the tables that describe them.
#include "sql/sql.h"

namespace
{
// A cursor over an empty table: it accepts any restriction and reports the end at the first fetch.
// With it, declared tables can be queried without storage behind them.
class NoRows final : public SqlCursor
{
    int reset(std::span<const SqlValue>, bool) override { return sqlOk; }
    int fetch(std::span<SqlValue* const>) override { return sqlEnd; }
};

// Makes a sound declaration in schema T unless the caller spoils a part of it. The key lists
// column positions counted from 0.
SqlTableDesc table(const std::string& name, std::vector<SqlColumnDesc> columns = {{"A", sqlInteger}, {"B", sqlInteger}},
                   std::vector<int> key = {})
{
    SqlTableDesc desc{"T", name, std::move(columns), std::move(key)};
    desc.open = [](TmTxnDesc*, int&) { return std::make_unique<NoRows>(); };
    return desc;
}

std::unique_ptr<SqlDb> makeDb()
{
    // The date becomes the creation time of the tables. Both types have the value NO, which makes
    // that name ambiguous, while OPEN belongs to STATE alone.
    return SqlDb::create("t", {{2024, 1, 2}, {}}, {{"YesNo", {"No", "Yes"}}, {"STATE", {"NO", "OPEN"}}});
}

std::string ask(SqlDb& db, const std::string& statement)
{
    SqlQuery query(db, "T");
    std::string rows;
    // An ASSERT would have to return without a value, which this function cannot do, so a failure
    // is only recorded here.
    EXPECT_TRUE(query.prepare(statement) && query.open(nullptr, {}, 0, "ME")) << statement << query.status().code;
    while (query.fetch())
        for (int column = 0; column < query.columnCount(); column++)
            rows += sqlText(query.value(column), query.columnType(column), query.settings()) +
                    (column + 1 < query.columnCount() ? "," : "\n");
    return rows;
}
} // namespace

TEST(SqlCatalog, TakesOnlySoundDeclarations)
{
    const auto db = makeDb();
    ASSERT_TRUE(db);
    const auto columns = [](int count) {
        std::vector<SqlColumnDesc> result;
        for (int column = 0; column < count; column++) result.push_back({"C" + std::to_string(column), sqlInteger});
        return result;
    };
    // 55 columns are the most a table may have, and 56 are refused below.
    EXPECT_EQ(db->declareBaseTable(table("FIRST", columns(55))), sqlOk);
    // A column may be named like an enumerated value, but a table may not, as table("OPEN") shows
    // below.
    EXPECT_EQ(db->declareBaseTable(table("VALUENAMES", {{"OPEN", sqlInteger}})), sqlOk);
    // Names are compared without regard to case, so "first" collides with FIRST, and "a" with "A".
    // Keywords and names of enumerated types are refused for tables and columns alike. The last
    // two keys fail because position 1 lies beyond a single column and because a column is listed
    // twice.
    for (SqlTableDesc bad :
         {table("first"), table("WIDE", columns(56)), table("A_NAME_OF_19_LETTER"), table(""), table("SELECT"),
          table("STATE"), table("OPEN"), table("X", {}), table("X", {{"FROM", sqlInteger}}),
          table("X", {{"YESNO", sqlInteger}}), table("X", {{"A", sqlInteger}, {"a", sqlInteger}}),
          table("X", {{"A", sqlInteger}}, {1}), table("X", {{"A", sqlInteger}}, {0, 0})})
        EXPECT_EQ(db->declareBaseTable(bad), sqlBadDeclaration) << bad.name;
    SqlTableDesc elsewhere = table("FIRST");
    elsewhere.schema = "U";
    EXPECT_EQ(db->declareBaseTable(elsewhere), sqlOk);
    EXPECT_EQ(db->dropBaseTable("U", "FIRST"), sqlOk);
    EXPECT_EQ(db->dropBaseTable("U", "FIRST"), sqlUnknownTable);

    EXPECT_FALSE(SqlDb::create("T", {}, {{"TABLE_STATE", {}}}));
    // Creation gives a null pointer if values or types differ only in case, if a value is a
    // keyword, or if a value has the name of another type.
    EXPECT_FALSE(SqlDb::create("T", {}, {{"STATE", {"A", "a"}}}));
    EXPECT_FALSE(SqlDb::create("T", {}, {{"STATE", {"A"}}, {"state", {"A"}}}));
    EXPECT_FALSE(SqlDb::create("T", {}, {{"STATE", {"SELECT"}}}));
    EXPECT_FALSE(SqlDb::create("T", {}, {{"STATE", {"OTHER"}}, {"OTHER", {"A"}}}));
}

TEST(SqlCatalog, DescribesItself)
{
    const auto db = makeDb();
    // The key {2, 0} puts SIZE first and NAME second, so INDEX_KEYSEQ below is 1 for SIZE and 2
    // for NAME, and empty for LOCKED.
    ASSERT_EQ(db->declareBaseTable(table("Nodes",
                                         {{"NAME", SqlType::varchar(64)},
                                          {"LOCKED", SqlType::enumerated(1), true},
                                          {"SIZE", SqlType::decimal(18, 2)}},
                                         {2, 0})),
              sqlOk);
    EXPECT_EQ(
        ask(*db, "SELECT TABSCHEMA, TABNAME, COLCOUNT, INDEX_COLCOUNT, UNIQUE_INDEX, DATE(CREATE_TIME) FROM TABLES"),
        "SYSCAT,COLUMNS,11,3,TRUE,2024-01-02\nSYSCAT,ENUMTYPES,5,1,TRUE,2024-01-02\n"
        "SYSCAT,TABLES,7,2,TRUE,2024-01-02\nT,NODES,3,2,FALSE,2024-01-02\n");
    EXPECT_EQ(ask(*db, "SELECT COLNAME, COLNO, INDEX_KEYSEQ, INDEX_ORDER, TYPENAME, LENGTH, SCALE, NULLS FROM "
                       "SYSCAT.COLUMNS WHERE TABNAME = 'NODES'"),
              "NAME,1,2,A,VARCHAR,64,0,FALSE\nLOCKED,2,,,ENUMERATED(STATE),4,0,TRUE\nSIZE,3,1,A,DECIMAL,18,2,FALSE\n");
    EXPECT_EQ(ask(*db, "SELECT * FROM ENUMTYPES"), "0,YESNO,2,NO(0), YES(1),\n1,STATE,2,NO(0), OPEN(1),\n");

    // 7 is not a possible result here, so the checks show that both numbers are really written. An
    // ambiguous value is still found, but with -1 for both.
    int type = 7, ordinal = 7;
    EXPECT_TRUE(db->findValue("no", type, ordinal) && type == -1 && ordinal == -1); // two types have this value
    EXPECT_TRUE(db->findValue("open", type, ordinal) && type == 1 && ordinal == 1);
}

TEST(SqlCatalog, LosesATableOnlyWhenNoStatementUsesIt)
{
    const auto db = makeDb();
    ASSERT_EQ(db->declareBaseTable(table("GOING")), sqlOk);
    SqlQuery query(*db, "T");
    ASSERT_TRUE(query.prepare("SELECT * FROM GOING"));
    // The drop succeeds although a prepared statement uses the table. That statement can still be
    // opened and read to its end, and only a new prepare finds the table gone.
    ASSERT_EQ(db->dropBaseTable("T", "GOING"), sqlOk);
    EXPECT_TRUE(query.open(nullptr, {}, 0, "ME"));
    EXPECT_FALSE(query.fetch());
    EXPECT_EQ(query.status().code, sqlEnd);
    query.close();
    EXPECT_FALSE(query.prepare("SELECT * FROM GOING"));
    EXPECT_EQ(query.status().code, sqlUnknownTable);
}
