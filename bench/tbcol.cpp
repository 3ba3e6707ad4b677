// The cost of comparing two keys, which is the main work of a search, compared with a memcmp of the same bytes: a
// million pairs of keys with two numbers and a text of 20 bytes.
#include "db/tbcol.h"

#include <cstdio>
#include <cstring>
#include <random>
#include <string>

#include "bench.h"

static constexpr std::size_t keyCount = 16384, pairCount = 1'000'000, leafSize = 100;

struct Key {
    std::byte bytes[39];
    std::uint8_t size;
    std::span<const std::byte> span() const { return {bytes, size}; }
};

static int compare(const Key& a, const Key& b) { return tbCompareKeys(a.span(), b.span(), 3); }

static int compareBytes(const Key& a, const Key& b) { return std::memcmp(a.bytes, b.bytes, std::min(a.size, b.size)); }

// Keys as in an inventory: 20 nodes with two filespaces each, and files in 40 directories.
static Key randomKey(std::mt19937& random)
{
    char name[30];
    std::snprintf(name, sizeof name, "/data%03u/file%06u", static_cast<unsigned>(random() % 40),
                  static_cast<unsigned>(random() % 1'000'000));
    const std::uint32_t node = 1 + random() % 20 * 20, filespace = 1 + random() % 2;
    const TbColValue columns[] = {node, filespace, std::string_view(name, 20)};
    Key key;
    key.size = static_cast<std::uint8_t>(tbEncodeCols(columns, key.bytes));
    return key;
}

using Pairs = std::vector<std::pair<std::uint16_t, std::uint16_t>>; // indexes of two keys

// Returns all pairs that binary searches for random keys compare.
static Pairs searchSteps(std::mt19937& random)
{
    Pairs pairs;
    while (pairs.size() < pairCount) {
        const std::size_t wanted = random() % keyCount;
        for (std::size_t low = 0, high = keyCount; low < high;) {
            const std::size_t middle = (low + high) / 2;
            pairs.emplace_back(wanted, middle);
            if (wanted > middle)
                low = middle + 1;
            else
                high = middle;
        }
    }
    return pairs;
}

static Pairs neighbours(std::mt19937& random)
{
    Pairs pairs;
    while (pairs.size() < pairCount) {
        const std::size_t leaf = random() % (keyCount - leafSize);
        pairs.emplace_back(leaf + random() % leafSize, leaf + random() % leafSize);
    }
    return pairs;
}

template <typename Compare>
static double nanoseconds(const std::vector<Key>& keys, const Pairs& pairs, Compare comparison)
{
    [[maybe_unused]] volatile int below = 0; // so that the compiler does not remove the work
    const double seconds = medianSeconds(15, [&] {
        int count = 0;
        for (const auto& [a, b] : pairs) count += comparison(keys[a], keys[b]) < 0;
        below = count;
    });
    return seconds * 1e9 / static_cast<double>(pairs.size());
}

static void report(const char* title, const std::vector<Key>& keys, const Pairs& pairs)
{
    const double bytes = nanoseconds(keys, pairs, [](const Key& a, const Key& b) { return compareBytes(a, b); });
    const double columns = nanoseconds(keys, pairs, [](const Key& a, const Key& b) { return compare(a, b); });
    std::printf("%-22s memcmp %5.1f ns   tbCompareKeys %5.1f ns   %4.1f times\n", title, bytes, columns,
                columns / bytes);
}

int main()
{
    std::mt19937 random(1);
    std::vector<Key> keys(keyCount);
    for (Key& key : keys) key = randomKey(random);
    std::sort(keys.begin(), keys.end(), [](const Key& a, const Key& b) { return compare(a, b) < 0; });
    report("steps of searches", keys, searchSteps(random));
    report("neighbours in a page", keys, neighbours(random));
}
