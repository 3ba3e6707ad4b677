// Bit vectors: one bit for each block of a disk volume, kept in the database, so that blocks are taken and given back
// by the transactions that say what lies in them.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "db/tm.h"

enum BvRc {
    bvOk = 0,
    bvTooFew = 1,
    bvBadCapacity = 2,
    bvNoMemory = 4,
    bvNoDbSpace = 5,
    bvNoLogSpace = 6,
    bvNameTooLong = 7,
    bvInUse = 8,
    bvExists = 9,
    bvInvalid = 10 // also: a page of the vector cannot be read from any volume
};
struct BvRange {
    std::uint32_t start, count;
};
inline constexpr std::uint32_t bvMaxCapacity = 514'048'000;

[[nodiscard]] BvRc bvCheckMaxBvCap(std::uint64_t capacity);
[[nodiscard]] BvRc bvCreate(tmTxnDesc* txn, std::string_view name, std::uint32_t capacity); // all bits are clear
[[nodiscard]] BvRc bvDestroy(tmTxnDesc* txn, std::string_view name);

class bvHandle; // a vector, open in one transaction until that ends
[[nodiscard]] BvRc bvOpen(tmTxnDesc* txn, std::string_view name, bvHandle*& vector);

// Clear bits are reserved first, for nobody else to take; then allocated, that is set, which lasts with the commit.
[[nodiscard]] BvRc bvReserve(bvHandle& vector, std::uint32_t wanted, std::uint32_t& granted);
void bvUnreserve(bvHandle& vector);
[[nodiscard]] BvRc bvAlloc(bvHandle& vector, std::uint32_t wanted, std::vector<std::uint32_t>& bits);
[[nodiscard]] BvRc bvDealloc(bvHandle& vector, BvRange range); // clear at once, for others after the commit
[[nodiscard]] BvRc bvDeallocAll(bvHandle& vector);

// Repairs: only the bits, not what is known of them in memory.
[[nodiscard]] BvRc bvSetBits(bvHandle& vector, BvRange range);
[[nodiscard]] BvRc bvResetBits(bvHandle& vector, BvRange range);
[[nodiscard]] BvRc bvTestBits(bvHandle& vector, BvRange range, bool& allSet);

struct BvStatus {
    std::uint32_t capacity, allocated, reserved;
};
BvStatus bvGetStatus(bvHandle& vector);
[[nodiscard]] BvRc bvVerify(outStreamDesc* out, std::string_view name, bool dump);
