// The rows of the table of actions for the pages of bit vectors.
#pragma once

#include "db/db_private.h"

void bvRedoRange(const DbLogRecord& record, std::byte* page);
void bvUndoRange(dbTxnDesc& txn, const DbLogRecord& record);
std::string bvDescribeRange(const DbLogRecord& record);
void bvShowPage(outStreamDesc* out, PageAddr page);
