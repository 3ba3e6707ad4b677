// Bit vectors: one bit for each block of a disk volume. They are part of the database.
#pragma once

#include <cstdint>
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
    bvInvalid = 10 // a wrong argument, or a damaged vector
};
struct BvRange {
    std::uint32_t start, count;
};
inline constexpr std::uint32_t bvMaxCapacity = 514'048'000;

[[nodiscard]] BvRc bvCreate(TmTxnDesc* txn, std::string_view name, std::uint32_t capacity); // all bits are clear
[[nodiscard]] BvRc bvDestroy(TmTxnDesc* txn, std::string_view name);

class BvHandle; // a vector that is open in one transaction, until the transaction ends
[[nodiscard]] BvRc bvOpen(TmTxnDesc* txn, std::string_view name, BvHandle*& vector);

// Blocks are first reserved, in memory only, and then allocated.
[[nodiscard]] BvRc bvReserve(BvHandle& vector, std::uint32_t wanted, std::uint32_t& granted);
void bvUnreserve(BvHandle& vector);
[[nodiscard]] BvRc bvAlloc(BvHandle& vector, std::uint32_t wanted, std::vector<std::uint32_t>& bits);
[[nodiscard]] BvRc bvDealloc(BvHandle& vector, BvRange range); // other transactions can use the blocks after the commit
[[nodiscard]] BvRc bvDeallocAll(BvHandle& vector);

// These use only the bits in the database, not the vector's state in memory.
[[nodiscard]] BvRc bvSetBits(BvHandle& vector, BvRange range);
[[nodiscard]] BvRc bvResetBits(BvHandle& vector, BvRange range);
[[nodiscard]] BvRc bvTestBits(BvHandle& vector, BvRange range, bool& allSet);

struct BvStatus {
    std::uint32_t capacity, allocated, reserved;
};
BvStatus bvGetStatus(BvHandle& vector);
[[nodiscard]] BvRc bvVerify(OutStreamDesc* out, std::string_view name, bool dump);
