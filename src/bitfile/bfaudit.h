// The audit of volumes: copies are read object by object and judged. A copy in which something is damaged bears a mark,
// so that whoever reads takes another one first.
#pragma once

#include <vector>

#include "bitfile/bfquery.h"
#include "storage/sstables.h"

enum class BfHealth : std::uint8_t { good, wrongHeaderSize, damaged, unreadable, unknown };
struct BfAudited { // an object
    std::uint64_t id = 0;
    BfHealth health = BfHealth::good;
    std::uint16_t headerSize = 0;                              // the right one, where the inventory has another
    bool isBad() const { return health >= BfHealth::damaged; } // unknown: the inventory does not have it
};
struct BfAuditDepth {
    bool asksInventory = false; // whether it has the objects
    bool readsData = true;
    bool readsGaps = false; // what is left of deleted objects, too; damage there is only told
    bool reports = false;   // bad headers
};
// bfNotFound: the copy was deleted, perhaps meanwhile. What is said of the objects then means nothing.
[[nodiscard]] BfRc bfAuditCopy(BfSession& session, const BfContent& copy, const BfAuditDepth& depth,
                               std::vector<BfAudited>& objects);

// The mark of a pool's copy. bfNotFound: it has none of this bitfile.
[[nodiscard]] BfRc bfIsBitfileDamaged(tmTxnDesc* txn, std::int32_t pool, std::uint64_t id, bool& isDamaged);
[[nodiscard]] BfRc bfSetDamaged(tmTxnDesc* txn, std::int32_t pool, std::uint64_t id, bool isDamaged, bool& hasChanged);
[[nodiscard]] BfRc bfSetAllDamaged(tmTxnDesc* txn, std::uint64_t id); // in every pool

// Whether the aggregate is as large as the files in it need it to be.
[[nodiscard]] BfRc bfFitsAggregate(tmTxnDesc* txn, const Aggregate& aggregate, bool& fits);

// The data of an object that the inventory does not have. What is just being stored, and is there in a moment, stays.
[[nodiscard]] BfRc bfDestroyUnknown(tmTxnDesc* txn, std::uint64_t object);

// Removes from a volume what belongs to no file. bfOk also when there was nothing.
[[nodiscard]] BfRc bfRepairVolume(const PoolVolume& volume, std::uint32_t& removed);
