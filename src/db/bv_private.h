// How logged changes of bit vectors are repeated, undone and described: entries for the table dbActions.
#pragma once

#include "db/db_private.h"

void bvRedoRange(const DbLogRecord& record, std::byte* page);
void bvUndoRange(dbTxnDesc& txn, const DbLogRecord& record);
std::string bvDescribeRange(const DbLogRecord& record);
void bvShowPage(outStreamDesc* out, PageAddr page);
