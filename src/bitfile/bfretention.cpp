// Data that is copied to volumes under retention: the volumes must be kept as long as the data.
#include "bitfile/bf_private.h"
#include "bitfile/bfinventory.h"
#include "kernel/options.h"

BfRc bfKeepCopied(TmTxnDesc* txn, std::uint64_t bitfile)
{
    std::vector<AggregatedFile> files;
    std::vector<std::uint64_t> ids;
    if (const BfRc rc = bfReadAggregate(txn, bitfile, files); rc && rc != bfNotFound) return rc;
    for (const AggregatedFile& file : files) ids.push_back(file.file);
    if (ids.empty()) ids.push_back(bitfile);
    std::uint16_t days = 0;
    if (const BfRc rc = bfInventory().remainingDays(txn, ids, days)) return rc;
    ssKeepArchives(txn, std::max(days, static_cast<std::uint16_t>(options.retentionExtensionDays)));
    return bfOk;
}
