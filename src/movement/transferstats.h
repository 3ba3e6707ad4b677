// Figures of the last migration, backup and reclamation of each pool. They are lost when the server halts.
#pragma once

#include <cstdint>
#include <string>

#include "kernel/date.h"

struct BfMoved;

enum class Transfer { migration, backup, reclamation };

struct TransferWork { // of one process, or of several together
    std::uint64_t bitfiles = 0, files = 0, bytes = 0;
    std::uint64_t rebuilt = 0, rebuiltFiles = 0, bytesBefore = 0, bytesAfter = 0; // of aggregates written anew
    std::uint32_t transactions = 0, aborted = 0;
    std::uint32_t processes = 0;
    std::uint64_t workedNs = 0, waitedNs = 0;

    void note(const BfMoved& moved, bool hasCommitted);
    void add(const TransferWork& other);
};
struct TransferStats : TransferWork {
    std::string partner{}; // the copy pool, or the volume that was reclaimed
    Date started{};
    std::uint32_t seconds = 0;
};
void bfNoteTransfer(Transfer what, std::int32_t pool, TransferStats stats);
// The figures of the pool's last transfer of this kind. False: there was none, or nothing was moved.
bool bfGetTransferStats(Transfer what, std::int32_t pool, TransferStats& stats);
