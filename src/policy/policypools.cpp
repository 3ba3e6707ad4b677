// Reads the tables of the storage pools. As long as these tables do not exist, there are no pools.
#include "policy/policypools.h"

#include "db/tb.h"

static TbRc fetch(TmTxnDesc* txn, const char* name, const TbColValue& key, TbRow& row)
{
    TbHandle* table;
    const TbRc rc = tbShare(txn, name, table);
    if (rc == tbNoTable) return tbNotFound;
    return rc ? rc : tbFetch(*table, {&key, 1}, row);
}

TbRc pmFindPool(TmTxnDesc* txn, const std::string& name, std::optional<PolicyPool>& pool)
{
    TbRow row;
    const TbRc rc = fetch(txn, "SS.Pools", name, row);
    pool.reset();
    if (rc) return rc == tbNotFound ? tbOk : rc;
    pool = {static_cast<std::int32_t>(row[1].number()), static_cast<unsigned>(row[22].number())};
    return tbOk;
}

std::string pmPoolName(TmTxnDesc* txn, std::int32_t id)
{
    TbRow row;
    const TbRc rc = fetch(txn, "SS.Pool.Ids", static_cast<std::uint32_t>(id), row);
    return rc ? "" : std::string(row[1].text());
}
