// The cost of a filespace in a node with a thousand of them and in one with a million, which should be the same. All
// are added by the inventory's own routines.
#include "inventory.h"

#include "inventory/imfs.h"

// add() checks its count only between transactions, so a count must be a multiple of this: 1500
// would add 2000 filespaces.
static constexpr std::uint32_t perTransaction = 1000;

static std::string nameOf(std::uint32_t number) { return "/data/projects/of/many/people/" + std::to_string(number); }

// `work` runs once and does all `times` steps itself, so 2 s for a million steps are 2 us each.
template <typename Work> static double microsecondsEach(std::uint32_t times, Work work)
{
    return medianSeconds(1, [&] { work(); }) * 1e6 / times;
}

static void add(std::uint32_t node, std::uint32_t count)
{
    for (std::uint32_t number = 0; number < count;) {
        TmTxn txn(HERE);
        for (std::uint32_t i = 0; i < perTransaction; i++) {
            Filespace fs{node};
            fs.name = nameOf(number++);
            fs.type = "EXT4";
            // `number` has grown since the name was made: the filespace whose name ends in 0 must
            // get id 1. find() relies on these ids without gaps.
            must(imAddFs(txn, fs) == imOk && fs.id == number, "a filespace cannot be added");
        }
        must(txn.end() == tmOk, "filespaces cannot be committed");
    }
}

static void find(std::uint32_t node, std::uint32_t count, std::uint32_t times)
{
    std::uint64_t random = 1;
    TmTxn txn(HERE);
    for (std::uint32_t i = 0; i < times; i++) {
        // The fixed seed gives each call the same sequence of names. The shift drops the low bits,
        // which repeat after short periods in such a generator.
        random = random * 6364136223846793005u + 1442695040888963407u;
        const auto number = static_cast<std::uint32_t>((random >> 33) % count);
        std::uint32_t id = 0;
        must(imGetFsId(txn, node, nameOf(number), id) == imOk && id == number + 1, "a filespace is not found");
        // No name ends in "x", so this search must fail. Its time is part of the printed one.
        must(imGetFsId(txn, node, nameOf(number) + "x", id) == imNoFs, "a filespace is found that is not there");
    }
}

static void measure(const char* name, std::uint32_t count)
{
    constexpr std::uint32_t times = 20'000;
    must(commit([name](TmTxnDesc* txn) { return admRegisterNode(txn, {name, "secret"}); }) == admOk, "no node");
    const std::uint32_t node = admGetNodeId(name).value_or(0);
    const double added = microsecondsEach(count, [&] { add(node, count); });
    // This untimed pass looks up the same names as the timed one below, so that the timed one does
    // not pay for first accesses.
    find(node, count, times);
    std::printf("%8u filespaces: %6.1f us to add one, %6.1f us to find one by its name and to miss another\n", count,
                added, microsecondsEach(times, [&] { find(node, count, times); }));
    std::fflush(stdout);
}

int main() { return measureInventory({.megabytes = 100, .databaseMegabytes = 1000}, 512, measure); }
