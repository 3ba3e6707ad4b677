// Tables whose rows are sorted by time: the key is a date and a sequence number within that second.
#pragma once

#include "db/table.h"

inline constexpr std::uint16_t tbLastOfSecond = 32767; // higher numbers would be sorted as negative ones

// Inserts the row behind all others of its second, or in a later second when its own is full.
template <typename Row>
[[nodiscard]] TbRc tbInsertDated(TmTxnDesc* txn, const Table<Row>& table, Row& row, Date Row::*date)
{
    TbRc rc;
    do {
        row.sequence = 0;
        for (const Row& last : table.scanBackwards(txn, rc, row.*date)) {
            row.sequence = static_cast<std::uint16_t>(last.sequence + 1);
            break;
        }
        if (rc) return rc;
        if (row.sequence > tbLastOfSecond) {
            row.*date = addSeconds(row.*date, 1);
            rc = tbExists;
        } else {
            rc = table.insert(txn, row);
        }
    } while (rc == tbExists);
    return rc;
}
