// Reads or writes the blocks of a transfer at once.
#include "output/outmsg.h"
#include "storage/disk/ds_private.h"

static int move(const DsTransfer& transfer)
{
    std::vector<blkDiskElement> elements;
    elements.reserve(transfer.blocks.size());
    std::byte* data = transfer.data;
    for (const std::uint32_t block : transfer.blocks) {
        elements.push_back({block + std::uint64_t{1}, data});
        data += blkPageSize;
    }
    const int error = blkDiskIo(transfer.volume->direct, transfer.operation, elements);
    if (error)
        outDiagf(HERE, "Error %d %s %zu blocks of volume %s from block %u on.", error,
                 transfer.operation == BlkOperation::write ? "writing" : "reading", transfer.blocks.size(),
                 transfer.volume->name.c_str(), transfer.blocks.front());
    return error;
}

std::uint64_t DsTransfers::begin(DsTransfer transfer)
{
    return SsBackground::begin([transfer = std::move(transfer)] { return move(transfer); });
}
