/*
 * Keeps a transaction's handles for reuse and ties each scan to its handle. Scans claim a handle
 * through isTaken, and the end of TbScan gives it back. Handle and scan point to each other, so
 * whichever ends first clears the other's pointer.
 */
#include "db/tbopen.h"

TbHandle* TbOpenTables::find(std::string_view name, TbUse use) const
{
    const auto open = use == TbUse::own ? tables.end() : tables.find(name);
    if (open == tables.end()) return nullptr;
    if (use == TbUse::shared) return open->second.shared;
    for (TbHandle* const table : open->second.ofScans)
        if (!table->isTaken.exchange(true, std::memory_order_acquire)) return table;
    return nullptr;
}

void TbOpenTables::add(std::string_view name, TbUse use, TbHandle& table)
{
    if (use == TbUse::own) return;
    Handles& handles = tables[name];
    if (use == TbUse::shared) {
        handles.shared = &table;
        return;
    }
    table.isTaken = true;
    handles.ofScans.push_back(&table);
}

// ---- Scans ---------------------------------------------------------------------------------------------------------

TbHandle::~TbHandle()
{
    if (scan) scan->table = nullptr;
}

TbScan::TbScan(TbScan&& other) noexcept : table(std::exchange(other.table, nullptr))
{
    if (table) table->scan = this;
}

TbScan::~TbScan()
{
    if (!table) return;
    // Must come before the release, after which another scan may claim the handle.
    table->scan = nullptr;
    table->isTaken.store(false, std::memory_order_release);
}
