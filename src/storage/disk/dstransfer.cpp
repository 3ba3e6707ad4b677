// Transfers blocks between memory and disk volumes.
#include "output/instrument.h"
#include "output/outmsg.h"
#include "storage/disk/ds_private.h"

// Moves blocks between the caller's memory and a volume, either directly through run or in the
// background through begin. Block n lies on page n + 1 of the file, so block 0 is on page 1. The
// memory must stay valid until the transfer has ended.
void DsTransfer::add(std::span<const std::uint32_t> blocks, std::byte* data)
{
    for (const std::uint32_t block : blocks) {
        pages.push_back({block + std::uint64_t{1}, data});
        data += blkPageSize;
    }
}

int DsTransfer::run() const
{
    const Instrumented timing(operation == BlkOperation::write ? instrDiskWrite : instrDiskRead,
                              pages.size() * blkPageSize);
    const int error = blkDiskIo(volume->direct, operation, pages);
    if (error)
        outDiagf(HERE, "Error %d %s %zu blocks of volume %s from block %llu on.", error,
                 operation == BlkOperation::write ? "writing" : "reading", pages.size(), volume->name.c_str(),
                 static_cast<unsigned long long>(pages.front().page - 1));
    return error;
}

std::uint64_t DsTransfers::begin(DsTransfer transfer)
{
    return SsBackground::begin([transfer = std::move(transfer)] { return transfer.run(); });
}
