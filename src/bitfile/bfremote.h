// Copies images on tapes of file servers, which this server cannot read. The services for file servers set the routine.
#pragma once

#include "bitfile/bf.h"
#include "storage/sstransfer.h"

// Copies a bitfile to a pool of the same data format. After a failure the transaction can only be aborted.
using BfCopyRemote = BfRc (*)(tmTxnDesc* txn, std::uint64_t id, const SsStored& from, std::int32_t pool,
                              SsStored& copy);
void bfSetCopyRemote(BfCopyRemote copy); // null: the services have ended
