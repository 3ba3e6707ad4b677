// What all nodes and iterators of one statement share: its words, its settings, the transaction and the moment of its
// cursor, and the status that they report into.
#pragma once

#include <atomic>
#include <functional>
#include <string>
#include <vector>

#include "kernel/admavail.h"
#include "sql/sqllex.h"
#include "sql/sqlvalue.h"

class SqlDb;
class tmTxnDesc;

struct SqlRun {
    // Fixed when the statement is prepared.
    SqlDb* db = nullptr;
    std::vector<SqlToken> tokens;
    std::string schema; // where tables without a schema are looked for first
    int optimizeLevel = 2;
    SqlStatus status;

    // Fixed when its cursor is opened.
    tmTxnDesc* txn = nullptr;
    SqlSettings settings; // with the moment of CURRENT_DATE and the like
    int gmtOffsetMinutes = 0;
    std::string sessionName;

    std::atomic<bool> cancelled = false; // set by any thread; every loop over rows looks at it
    std::function<bool()> mustEnd;       // asked now and then by those loops: nobody waits for the rows any more
    unsigned looks = 0;

    bool fail(SqlCode code, int token) { return status.setToken(code, tokens[token]); }
    bool isCancelled()
    {
        constexpr unsigned between = 1024;
        if (++looks % between == 0 && (admIsHalting() || (mustEnd && mustEnd()))) cancelled = true;
        return cancelled.load(std::memory_order_relaxed) && !status.set(sqlCancelled, nullptr);
    }
};
