// A database of SQLite with copies of tables, to compare results:
//
//     SqlPeer peer;
//     peer.copy("NODES", query);
//     EXPECT_EQ(sqlAnswer(other), peer.ask("SELECT COUNT(*) FROM NODES"));
#pragma once

#include <gtest/gtest.h>
#include <sqlite3.h>

#include "sql/sql.h"

using SqlAnswer = std::vector<std::vector<std::string>>; // values as texts, or "null"

inline SqlAnswer sqlAnswer(SqlQuery& query) // reads the remaining rows
{
    SqlAnswer answer;
    while (query.fetch()) {
        auto& row = answer.emplace_back();
        for (int column = 0; column < query.columnCount(); column++)
            row.push_back(query.value(column).isNull()
                              ? "null"
                              : sqlText(query.value(column), query.columnType(column), query.settings()));
    }
    return answer;
}

class SqlPeer
{
public:
    SqlPeer()
    {
        EXPECT_EQ(sqlite3_open(":memory:", &database), SQLITE_OK);
        run("PRAGMA case_sensitive_like=1");
    }
    ~SqlPeer() { sqlite3_close(database); }
    SqlPeer(const SqlPeer&) = delete;

    SqlAnswer ask(const std::string& statement)
    {
        sqlite3_stmt* const prepared = prepare(statement);
        SqlAnswer answer;
        while (prepared && sqlite3_step(prepared) == SQLITE_ROW) {
            auto& row = answer.emplace_back();
            for (int column = 0; column < sqlite3_column_count(prepared); column++) {
                const auto* const value = reinterpret_cast<const char*>(sqlite3_column_text(prepared, column));
                row.push_back(value ? value : "null");
            }
        }
        sqlite3_finalize(prepared);
        return answer;
    }

    void copy(const std::string& table, SqlQuery& open) // makes a table of the query's rows
    {
        std::string columns, values;
        for (int column = 0; column < open.columnCount(); column++) {
            columns +=
                "\"" + open.columnName(column) + (open.columnType(column).isNumber() ? "\" NUMERIC," : "\" TEXT,");
            values += "?,";
        }
        columns.pop_back();
        values.pop_back();
        run("CREATE TABLE " + table + "(" + columns + ");BEGIN");
        sqlite3_stmt* const insert = prepare("INSERT INTO " + table + " VALUES(" + values + ")");
        for (const auto& row : sqlAnswer(open)) {
            for (int column = 0; column < open.columnCount(); column++)
                if (row[column] == "null")
                    sqlite3_bind_null(insert, column + 1);
                else
                    sqlite3_bind_text(insert, column + 1, row[column].c_str(), -1, SQLITE_STATIC);
            EXPECT_EQ(sqlite3_step(insert), SQLITE_DONE) << sqlite3_errmsg(database);
            sqlite3_reset(insert);
        }
        sqlite3_finalize(insert);
        run("COMMIT");
    }

    sqlite3* database = nullptr;

private:
    void run(const std::string& statements)
    {
        EXPECT_EQ(sqlite3_exec(database, statements.c_str(), nullptr, nullptr, nullptr), SQLITE_OK)
            << statements << "\n"
            << sqlite3_errmsg(database);
    }
    sqlite3_stmt* prepare(const std::string& statement)
    {
        sqlite3_stmt* prepared = nullptr;
        EXPECT_EQ(sqlite3_prepare_v2(database, statement.c_str(), -1, &prepared, nullptr), SQLITE_OK)
            << statement << "\n"
            << sqlite3_errmsg(database);
        return prepared;
    }
};
