// The backups of a filespace between bounds, in the order of their full names.
#pragma once

#include <optional>

#include "db/tblimits.h"
#include "inventory/imlongquery.h"

class ImBackupRows
{
public:
    // `fields`: the columns that are needed.
    explicit ImBackupRows(bool backwards = false, std::uint64_t fields = tbAllColumns)
        : backwards(backwards), fields(fields)
    {
    }
    ImBackupRows(const ImBackupRows&) = delete;
    ImBackupRows& operator=(const ImBackupRows&) = delete;

    // `bounds`: as for a table scan, but with full names. Both bounds are in one filespace, which the caller has locked
    // for reading. May be called again for other bounds in that filespace. Rows outside of `limits` may be left out.
    [[nodiscard]] ImRc open(TmTxnDesc* txn, const TbBounds& bounds, std::span<const TbLimits> limits = {});
    [[nodiscard]] ImRc next(const BackupObject*& row); // valid until the next call
    std::uint64_t longNameId() const { return last == Source::names ? names->nameId() : 0; } // of the last row, or 0

private:
    enum class Source : std::uint8_t { both, table, names };
    [[nodiscard]] ImRc openNames(const TbBounds& bounds);
    [[nodiscard]] ImRc readTable();
    [[nodiscard]] ImRc readNames();

    const bool backwards;
    const std::uint64_t fields;
    TmTxnDesc* txn = nullptr;
    TbRc rc = tbOk;
    TbScan table;
    std::optional<TableScan<BackupObject>> rows;
    std::optional<TableScan<BackupObject>::Iterator> at;
    const BackupObject* shortRow = nullptr; // null: no more rows in the table
    std::optional<bool> hasLongNames;       // whether the filespace has any; null: not read yet
    std::optional<ImBkNameQuery> names;     // null: no more long names
    BackupObject longRow;
    BackupObject whole; // a row with its complete information
    Source last = Source::both;
};
