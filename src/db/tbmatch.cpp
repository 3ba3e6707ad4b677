// A scan of a whole table for the values of one column. It works on any table, here and on a storage agent.
#include "db/tbmatch.h"

#include "db/tb.h"
#include "db/tbpattern.h"
#include "messages/output.h"
#include "output/outmsg.h"

// Runs a whole-table scan and collects the values of one text column that fit the patterns. The
// two public functions differ only in how they build the patterns, plain or Unicode, and then
// share this scan. It opens the table, sets bounds without a key and fetches row by row.
static int match(tmTxnDesc* txn, const tbPatterns& patterns, std::string_view table, int column,
                 std::vector<std::string>& values)
{
    values.clear();
    const std::string name(table);
    tbHandle* handle;
    if (const TbRc rc = tbOpen(txn, table, handle)) {
        outMsgf(DIAG_TB_OPEN, HERE, rc, name);
        return 2;
    }
    if (tbSearchBounds(*handle, {}) != tbOk) {
        outMsgf(DIAG_TB_BOUNDS, HERE, name);
        return 2;
    }
    tbRow row;
    TbRc rc;
    while ((rc = tbFetchNext(*handle, row)) == tbOk) {
        const tbColValue& value = row[static_cast<std::size_t>(column)];
        // Null is tested first because it has no text; it fits no pattern.
        if (!value.isNull() && patterns.match(value.text())) values.emplace_back(value.text());
    }
    // Only this code means the end of the table. After another one the values found so far stay in
    // the list.
    if (rc == tbNotFound) return 0;
    outMsgf(DIAG_TB_FETCH, HERE, rc, name);
    return 2;
}

int tuMatchStrCol(tmTxnDesc* txn, std::string_view patterns, std::string_view table, int column,
                  std::vector<std::string>& values)
{
    return match(txn, tbPatterns(patterns, tbNames::plain), table, column, values);
}

int tuMatchUniStrCol(tmTxnDesc* txn, std::string_view patterns, std::string_view table, int column,
                     std::vector<std::string>& values)
{
    return match(txn, tbPatterns(patterns, tbNames::unicode), table, column, values);
}
