// Repeats, undoes and describes logged changes of bit vectors and shows pages.
#pragma once

#include "db/db_private.h"

void bvRedoRange(const DbLogRecord& record, std::byte* page);
void bvUndoRange(DbTxnDesc& txn, const DbLogRecord& record);
std::string bvDescribeRange(const DbLogRecord& record);
void bvShowPage(OutStreamDesc* out, PageAddr page);
