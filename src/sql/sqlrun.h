// The data that all nodes and row sources of a statement share.
#pragma once

#include <atomic>
#include <functional>
#include <string>
#include <vector>

#include "kernel/serverstate.h"
#include "sql/sqllex.h"
#include "sql/sqlvalue.h"

class SqlDb;
class TmTxnDesc;

struct SqlRun {
    // Known when the statement has been prepared.
    SqlDb* db = nullptr;
    std::vector<SqlToken> tokens;
    std::string schema;
    int optimizeLevel = 2;
    SqlStatus status;

    // Set when the cursor opens. Of `settings`, only `now` is set then.
    TmTxnDesc* txn = nullptr;
    SqlSettings settings;
    int gmtOffsetMinutes = 0;
    std::string sessionName;

    std::atomic<bool> cancelled = false; // set by any thread
    std::function<bool()> mustEnd;       // asked now and then; true: the rows are no longer needed
    unsigned looks = 0;

    bool fail(SqlCode code, int token) { return status.setToken(code, tokens[token]); }
    bool isCancelled()
    {
        constexpr unsigned between = 1024;
        if (++looks % between == 0 && (pkIsHalting() || (mustEnd && mustEnd()))) cancelled = true;
        return cancelled.load(std::memory_order_relaxed) && !status.set(sqlCancelled, nullptr);
    }
};
