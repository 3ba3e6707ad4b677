// Tables whose rows stand in the order of their time: the key is a date, and a number that tells rows of one second
// apart.
#pragma once

#include "db/table.h"

inline constexpr std::uint16_t admLastOfSecond = 32767; // higher ones would be sorted as negative

// Puts the row behind all others of its second; a full one goes on in the next. TbRc.
template <typename Row>
[[nodiscard]] int admInsertDated(tmTxnDesc* txn, const Table<Row>& table, Row& row, Date Row::*date)
{
    int rc;
    do {
        row.sequence = 0;
        for (const Row& last : table.scanBackwards(txn, rc, row.*date)) {
            row.sequence = static_cast<std::uint16_t>(last.sequence + 1);
            break;
        }
        if (rc) return rc;
        if (row.sequence > admLastOfSecond) {
            row.*date = AddSeconds(row.*date, 1);
            rc = tbExists;
        } else {
            rc = table.insert(txn, row);
        }
    } while (rc == tbExists); // or somebody else was there at the same moment
    return rc;
}
