// Operations of a storage agent on its server's tables.
#pragma once

#include <cstddef>
#include <cstdint>

enum class TableOp : std::uint8_t { // fixed: sent
    attributes = 1,
    open = 2,
    openScan = 3,
    closeScan = 4,
    insert = 5,
    update = 6,
    remove = 7,
    fetch = 8,
    abbreviated = 9,
    floor = 10,
    ceiling = 11,
    bounds = 12,
    next = 13,
    previous = 14,
};

inline constexpr std::size_t longestSentRow = 4096; // the longest row, with the type and the length of every column
