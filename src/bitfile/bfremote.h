// Copying images on tapes that only file servers can read. The code for file servers, `nas/`, sets the routine.
#pragma once

#include "bitfile/bf.h"
#include "storage/sstransfer.h"

// Copies an image to a pool with the same data format. After a failure the transaction can only be aborted.
using BfCopyRemote = BfRc (*)(TmTxnDesc* txn, std::uint64_t id, const SsStored& from, std::int32_t pool,
                              SsStored& copy);
void bfSetCopyRemote(BfCopyRemote copy); // null: no image can be copied
