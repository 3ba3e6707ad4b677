// SQL tables with few rows, which are all read when a scan begins.
#pragma once

#include "admin/sqlcatalog.h"

template <typename Row, TbRc (*read)(TmTxnDesc*, std::vector<Row>&)> class SqlAtOnceReader final : public SqlReader<Row>
{
public:
    explicit SqlAtOnceReader(TmTxnDesc* txn) : txn(txn) {}
    int reset(const SqlFrom&) override
    {
        rows.clear();
        place = 0;
        const TbRc rc = read(txn, rows);
        return rc ? sqlTableFault(rc, "DRM") : int{sqlOk};
    }
    int next(const Row*& row) override
    {
        if (place == rows.size()) return sqlEnd;
        row = &rows[place++];
        return sqlOk;
    }

private:
    TmTxnDesc* const txn;
    std::vector<Row> rows;
    std::size_t place = 0;
};

template <typename Row, TbRc (*read)(TmTxnDesc*, std::vector<Row>&)>
std::unique_ptr<SqlReader<Row>> sqlReadAtOnce(TmTxnDesc* txn)
{
    return std::make_unique<SqlAtOnceReader<Row, read>>(txn);
}
