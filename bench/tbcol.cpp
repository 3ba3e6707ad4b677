// Comparing two keys, a step of every search, beside memcmp of the same bytes: a million pairs of keys of two numbers
// and a text of 20 bytes, as searches in a table of as many rows meet them.
#include "db/tbcol.h"

#include <cstdio>
#include <cstring>
#include <random>

#include "bench.h"

static constexpr std::size_t count = 1'000'000;

struct Key {
    std::byte bytes[40];
    std::size_t size;
    std::span<const std::byte> span() const { return {bytes, size}; }
};

// 200 nodes with 5 filespaces each; the names of a filespace begin alike, as those of files do.
static std::vector<Key> makeKeys()
{
    std::mt19937 random(1);
    std::vector<Key> keys(count);
    for (Key& key : keys) {
        char name[21];
        std::snprintf(name, sizeof name, "/data%03d/file%07d", static_cast<int>(random() % 40),
                      static_cast<int>(random() % 10'000'000));
        const tbColValue columns[] = {std::uint32_t(1 + random() % 200), std::uint32_t(1 + random() % 5), name};
        key.size = static_cast<std::size_t>(tbEncodeCols(columns, key.bytes));
    }
    std::sort(keys.begin(), keys.end(), [](const Key& a, const Key& b) { return tbCompareKeys(a.span(), b.span(), 3) < 0; });
    return keys;
}
