// A scan that continues over several calls. If the table was changed in between, it continues at the next row.
#pragma once

#include <optional>

#include "inventory/im_private.h"

template <typename Row> class ImScan
{
public:
    ImScan(TmTxnDesc* txn, const Table<Row>& table) : txn(txn), table(table) {}
    ImScan(const ImScan&) = delete;
    ImScan& operator=(const ImScan&) = delete;

    void begin(const TbBounds& bounds)
    {
        at.reset();
        if (rows)
            rows->restart(bounds);
        else
            rows.emplace(table.scanBetween(txn, rc, bounds));
    }
    [[nodiscard]] ImRc next(Row& row)
    {
        if (!at)
            at = rows->begin();
        else if (*at != rows->end())
            ++*at;
        if (!(*at != rows->end())) return rc ? imTableRc(HERE, rc) : imEnd;
        row = **at;
        return imOk;
    }

private:
    TmTxnDesc* const txn;
    const Table<Row>& table;
    TbRc rc = tbOk;
    std::optional<TableScan<Row>> rows;
    std::optional<typename TableScan<Row>::Iterator> at;
};
