// Reads tables for the audit, and corrects them in transactions of moderate size. Nothing is written after a failure.
//
//     AuditTables tables;
//     tables.each(rows, [&](const Row& row) {
//         Other one{row.id};
//         if (tables.find(others, one) || tables.hasFailed()) return;
//         if (control.found(FAULT, FAULT_FIX)) tables.insert(others, one);
//     });
//     return tables.end();
#pragma once

#include "db/audit.h"
#include "db/steps.h"
#include "db/table.h"
#include "process/process.h"

class AuditTables
{
public:
    explicit AuditTables(ProcStatus* process = nullptr) : process(process), rc(reads ? tbOk : tbNoMemory) {}

    // Reads the row that has the key in `row`. False: no such row exists, or the audit has failed; see hasFailed().
    template <typename Row> bool find(const Table<Row>& table, Row& row) { return look(table.fetch(reads, row)); }
    template <typename Row, typename... Key> bool findFirst(const Table<Row>& table, Row& row, const Key&... key)
    {
        return look(table.first(reads, row, key...));
    }
    // Calls the routine for the rows whose keys begin with `key`, or for all rows. The routine may correct rows.
    template <typename Row, typename Work, typename... Key>
    void each(const Table<Row>& table, Work work, const Key&... key)
    {
        if (rc) return;
        TbRc failed;
        for (const Row& row : table.scan(reads, failed, key...)) {
            work(row);
            if (process) process->items++;
            if (process && process->isCancelled()) fail(tbNotAvailable);
            if (rc) return;
        }
        look(failed);
    }
    template <typename Row, typename... Key> std::vector<Row> all(const Table<Row>& table, const Key&... key)
    {
        std::vector<Row> rows;
        each(
            table, [&](const Row& row) { rows.push_back(row); }, key...);
        return rows;
    }

    template <typename Row> void insert(const Table<Row>& table, const Row& row)
    {
        write([&](TmTxnDesc* txn) { return table.insert(txn, row); });
    }
    template <typename Row> void remove(const Table<Row>& table, const Row& row)
    {
        write([&](TmTxnDesc* txn) { return gone(table.remove(txn, row)); });
    }
    template <typename Row> void replace(const Table<Row>& table, const Row& old, const Row& row)
    {
        write([&](TmTxnDesc* txn) {
            const TbRc failed = gone(table.remove(txn, old));
            return failed ? failed : table.insert(txn, row);
        });
    }
    template <typename Row> void replace(const Table<Row>& table, const Row& row) { replace(table, row, row); }

    // For any other correction: calls `change` with the transaction.
    template <typename Change> void write(Change change)
    {
        if (rc) return;
        rc = change(static_cast<TmTxnDesc*>(changes.txn()));
        if (!rc && changes.changed()) rc = changes.end();
    }

    bool hasFailed() const { return rc != tbOk; }
    void fail(int why)
    {
        if (!rc) rc = why;
    }
    int end() // 0, or the reason why the audit could not continue
    {
        if (rc)
            changes.abort();
        else
            rc = changes.end();
        return rc;
    }
    TmTxnDesc* txn() const { return reads; }

private:
    static TbRc gone(TbRc removed) { return removed == tbNotFound ? tbOk : removed; }
    bool look(TbRc found)
    {
        if (found && found != tbNotFound && !rc) rc = found;
        return found == tbOk && !rc;
    }

    ProcStatus* const process; // null: the audit cannot be cancelled
    const TmTxn reads{HERE};
    TmSteps changes{HERE};
    int rc;
};
