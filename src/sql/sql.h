// The interface of the SELECT language: one statement as a cursor over its rows.
//
//     SqlQuery query(db, "KORB", settings);
//     if (!query.prepare(text) || !query.open(txn, now, offset, administrator)) return ... query.status() ...;
//     while (query.fetch())
//         for (int column = 0; column < query.columnCount(); column++) ... query.value(column) ...
//     ... query.status() ... // sqlEnd, a warning, or an error
//
// One thread at a time may use a query; only cancel() may be called from another.
#pragma once

#include "sql/sqldb.h"
#include "sql/sqlrows.h"

class SqlQuery
{
public:
    SqlQuery(SqlDb& db, std::string_view schema, const SqlSettings& settings = {});
    ~SqlQuery();

    // False: the status has the first error and its place. True with sqlReadsMuch: the statement may take long.
    [[nodiscard]] bool prepare(std::string_view statement);
    void setDateFormat(SqlDateFormat format) { run.settings.dateFormat = format; }

    // The cursor can be opened again, and then reads the rows anew.
    [[nodiscard]] bool open(TmTxnDesc* txn, const SqlMoment& now, int gmtOffsetMinutes, std::string_view sessionName);
    [[nodiscard]] bool fetch(); // false: the status has the reason
    void close();
    void cancel() { run.cancelled = true; } // fetch() then ends with sqlCancelled
    void cancelWhen(std::function<bool()> mustEnd) { run.mustEnd = std::move(mustEnd); }

    bool isOpen() const { return opened; }
    const SqlStatus& status() const { return run.status; }
    const SqlSettings& settings() const { return run.settings; }
    int columnCount() const { return rows ? static_cast<int>(rows->columns.size()) : 0; }
    const std::string& columnName(int column) const { return rows->columns[column].displayName(); } // can be empty
    const SqlType& columnType(int column) const { return rows->columns[column].type; }
    const SqlValue& value(int column) const { return *rows->columns[column].value; }

private:
    template <typename Step> bool guard(Step step);

    SqlRun run;
    SqlRowsPtr rows;
    bool opened = false;
};
