#include "db/table.h"

#include "output/outmsg.h"

static std::vector<const TableBase*>& declared()
{
    static std::vector<const TableBase*> tables; // filled before main()
    return tables;
}

TableBase::TableBase(const char* name, TbHandle::Counts counts, bool isStored) : name(name), counts(counts)
{
    if (!isStored) return;
    declared().push_back(this);
    tbRegisterTableName(name, counts.columns);
}

TbRc tbCreateDeclared(TmTxnDesc* txn)
{
    for (const TableBase* const table : declared()) {
        TbHandle* handle;
        TbRc rc = tbOpen(txn, table->name, handle);
        const int missing = rc == tbOk ? table->counts.columns - handle->counts().columns : 0;
        if (rc == tbNoTable) rc = tbCreate(txn, table->name, table->counts);
        if (missing > 0) rc = tbExtend(txn, table->name, missing);
        if (rc != tbOk) return rc;
    }
    return tbOk;
}

void tbTell(SourceLine place, TbRc rc) { outMsgf(rc.failure, place, rc.code, rc.table); }
