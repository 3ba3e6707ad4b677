// Bitfiles: the data of stored objects, found by the object's id, wherever storage pools keep its copies.
#pragma once

#include <cstdint>

class tmTxnDesc;

enum BfRc : int { // fixed: storage agents get these numbers
    bfOk = 0,
    bfNotFound = 1,
    bfLockConflict = 82,
    bfNoMemory = 83,
    bfNoLogSpace = 85,
    bfNoDbSpace = 86,
    bfInternal = 87,
};

// With all copies. To be shredded: nobody can read them from the volumes any more.
[[nodiscard]] BfRc bfDestroy(tmTxnDesc* txn, std::uint64_t id, bool shreds);
