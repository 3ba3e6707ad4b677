// The table of all logged actions on pages.
#include "db/bv_private.h"
#include "db/db_private.h"
#include "db/ic.h"
#include "db/tblog.h"

// Builds at compile time the table that maps an action number to its name and its functions for
// redo, undo and description. Each row is set by its action's constant, so the order of the lines
// doesn't matter, and an action without a line keeps a value-initialized row. Some columns are
// null, such as the undo of DeallocPage and the description of SetIcbRange, so users must test
// before calling. Opposite actions such as ExtInsert and ExtDelete share functions.
static constexpr auto actionTable()
{
    std::array<DbActionRow, actCount> table{};
    table[actAllocPage] = {"AllocPage", dbRedoAlloc, dbUndoAlloc, dbDescribeBit};
    table[actDeallocPage] = {"DeallocPage", dbRedoDealloc, nullptr, dbDescribeBit};
    table[actInitPage] = {"InitPage", dbRedoImage, dbUndoImage, dbDescribeImage};
    table[actResetPage] = {"ResetPage", dbRedoClear, dbUndoImage, dbDescribeImage};
    table[actSetIcb] = {"SetIcb", icRedoSetIcb, nullptr, dbDescribeBit};
    table[actSetIcbRange] = {"SetIcbRange", icRedoSetIcbRange, icUndoSetIcbRange, nullptr};
    table[actUpdIcHdrPage] = {"UpdIcHdrPage", icRedoHeader, icUndoHeader, icDescribeHeader};
    table[actExtInsert] = {"ExtInsert", tbRedoRow, tbUndoRow, tbDescribeRow};
    table[actIntInsert] = {"IntInsert", tbRedoRecords, tbUndoRecords, tbDescribeRecords};
    table[actExtDelete] = {"ExtDelete", tbRedoRow, tbUndoRow, tbDescribeRow};
    table[actIntDelete] = {"IntDelete", tbRedoRecords, tbUndoRecords, tbDescribeRecords};
    table[actPartInsert] = {"PartInsert", tbRedoPartition, tbUndoPartition, tbDescribePartition};
    table[actPartDelete] = {"PartDelete", tbRedoPartition, tbUndoPartition, tbDescribePartition};
    table[actUpdLevel] = {"UpdLevel", tbRedoLevel, tbUndoLevel, tbDescribeLevel};
    table[actUpdLeftSib] = {"UpdLeftSib", tbRedoSibling, tbUndoSibling, tbDescribeSibling};
    table[actUpdRightSib] = {"UpdRightSib", tbRedoSibling, tbUndoSibling, tbDescribeSibling};
    table[actAddColumns] = {"AddColumns", tbRedoAddColumns, nullptr, tbDescribeAddColumns};
    table[actSetRange] = {"SetRange", bvRedoRange, bvUndoRange, bvDescribeRange};
    table[actResetRange] = {"ResetRange", bvRedoRange, bvUndoRange, bvDescribeRange};
    return table;
}

// Constant initialization makes the table usable by constructors of other static objects, whatever
// their order. Being const, it needs no lock.
constinit const std::array<DbActionRow, actCount> dbActions = actionTable();
