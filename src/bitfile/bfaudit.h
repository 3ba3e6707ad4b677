// The audit of volumes: reads copies object by object.
#pragma once

#include <vector>

#include "bitfile/bfquery.h"
#include "storage/sstables.h"

enum class BfHealth : std::uint8_t { good, wrongHeaderSize, damaged, unreadable, unknown };
struct BfAudited {
    std::uint64_t id = 0;
    BfHealth health = BfHealth::good;
    std::uint16_t headerSize = 0;                              // the correct size, if the inventory has a wrong one
    bool isBad() const { return health >= BfHealth::damaged; } // including objects unknown to the inventory
};
struct BfAuditDepth {
    bool asksInventory = false; // whether the inventory has the objects
    bool readsData = true;
    bool readsGaps = false; // also reads the space of deleted objects
    bool reports = false;   // reports wrong headers
};
// Checks the objects in a copy of a bitfile. bfNotFound: the copy was moved or deleted, so `objects` is void.
[[nodiscard]] BfRc bfAuditCopy(BfSession& session, const BfContent& copy, const BfAuditDepth& depth,
                               std::vector<BfAudited>& objects);

// Whether the pool's copy is marked as damaged. bfNotFound: the pool has no copy of this bitfile.
[[nodiscard]] BfRc bfIsBitfileDamaged(TmTxnDesc* txn, std::int32_t pool, std::uint64_t id, bool& isDamaged);
[[nodiscard]] BfRc bfSetDamaged(TmTxnDesc* txn, std::int32_t pool, std::uint64_t id, bool isDamaged, bool& hasChanged);
[[nodiscard]] BfRc bfSetAllDamaged(TmTxnDesc* txn, std::uint64_t id); // marks the bitfile's copies in every pool

// Whether the aggregate is large enough for its files.
[[nodiscard]] BfRc bfFitsAggregate(TmTxnDesc* txn, const Aggregate& aggregate, bool& fits);

// Deletes the data of an object that the inventory does not have.
[[nodiscard]] BfRc bfDestroyUnknown(TmTxnDesc* txn, std::uint64_t object);

// Frees the volume's space that belongs to no file.
[[nodiscard]] BfRc bfRepairVolume(const PoolVolume& volume, std::uint32_t& removed);
