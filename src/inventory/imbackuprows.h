// The backups of a filespace in the order of their full names, between bounds. Whoever lists backups reads them so.
#pragma once

#include <optional>

#include "db/tblimits.h"
#include "inventory/imlongquery.h"

class ImBackupRows
{
public:
    // Whoever needs only certain fields gets others as they are declared.
    explicit ImBackupRows(bool backwards = false, std::uint64_t fields = tbAllColumns)
        : backwards(backwards), fields(fields)
    {
    }
    ImBackupRows(const ImBackupRows&) = delete;
    ImBackupRows& operator=(const ImBackupRows&) = delete;

    // The bounds are those of a scan of the table, with full names; both begin with the same node and filespace, which
    // the caller has locked for reading. Can be called again, for other bounds in the same filespace. Rows outside of
    // the limits can be left out.
    [[nodiscard]] ImRc open(tmTxnDesc* txn, const tbBounds& bounds, std::span<const tbLimits> limits = {});
    [[nodiscard]] ImRc next(const BackupObject*& row); // which stays until the next call; imEnd
    std::uint64_t longNameId() const
    {
        return last == Source::names ? names->nameId() : 0;
    } // 0: its name is a short one

private:
    enum class Source : std::uint8_t { both, table, names }; // of the last row
    [[nodiscard]] ImRc openNames(const tbBounds& bounds);
    [[nodiscard]] ImRc readTable();
    [[nodiscard]] ImRc readNames();

    const bool backwards;
    const std::uint64_t fields;
    tmTxnDesc* txn = nullptr;
    int rc = tbOk;
    tbScan table;
    std::optional<TableScan<BackupObject>> rows;
    std::optional<TableScan<BackupObject>::Iterator> at;
    const BackupObject* shortRow = nullptr; // null: there are no more
    std::optional<bool> hasLongNames;       // the filespace
    std::optional<ImBkNameQuery> names;     // while there are more
    BackupObject longRow;
    BackupObject whole; // a row with its long info
    Source last = Source::both;
};
