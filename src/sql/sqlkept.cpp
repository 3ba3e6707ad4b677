// Each kept row is an array of values, with their texts behind it.
#include "sql/sqlkept.h"

#include <bit>
#include <cstring>

#include "sql/sqlspill.h"

// ---- Memory --------------------------------------------------------------------------------------------------------

std::atomic<std::size_t> sqlKeptBytes = 512 << 20;
// The sum of `taken` over all shares. It is atomic because shares can be used by different
// threads, while one share's own `taken` is not.
static std::atomic<std::size_t> takenByAll = 0;

bool SqlShare::take(std::size_t bytes)
{
    // With the default of 512 MB, a quarter (128 MB) is held back for later sets, and 4 MB are
    // granted to a set even if memory is scarce, as long as the whole budget is not exceeded.
    const std::size_t budget = sqlKeptBytes, forLater = budget / 4, alwaysEnough = budget / 128;
    std::size_t all = takenByAll;
    do {
        if (all + bytes > budget) return false;
        // What the other sets leave free. A set that is alone sees 512 MB and may grow to (512 -
        // 128) / 2 = 192 MB.
        const std::size_t free = budget - (all - taken);
        const std::size_t most = std::max(free > forLater ? (free - forLater) / 2 : 0, alwaysEnough);
        // The first request of a set is checked against the whole budget only, so that a new set
        // can start while others are large.
        if (taken && taken + bytes > most) return false;
    } while (!takenByAll.compare_exchange_weak(all, all + bytes));
    taken += bytes;
    return true;
}

// The caller must not give back more than it took, or the unsigned counters wrap around.
void SqlShare::give(std::size_t bytes)
{
    taken -= bytes;
    takenByAll -= bytes;
}

// Hands out places from the current block and starts a new one if the rest is too small; that rest
// stays unused. On null nothing has changed, so the caller can free memory and try again.
char* SqlRowMemory::take(std::size_t bytes)
{
    static constexpr std::size_t largestBlock = 2 << 20;
    // Rounds up to a multiple of 8, so that the SqlValue array of the next row is aligned: 13
    // becomes 16.
    bytes = (bytes + 7) & ~std::size_t(7);
    if (bytes > left || !free) { // a row without values gets a place, too
        // A row larger than the planned block gets a block of just its size.
        const std::size_t block = std::max(nextBlock, bytes);
        if (!share.take(block)) return nullptr;
        free = blocks.emplace_back(memTake(block)).get();
        left = block;
        nextBlock = std::min(2 * nextBlock, largestBlock);
    }
    char* const place = free;
    free += bytes;
    left -= bytes;
    return place;
}

// Copies a row into a single place: first the array of values, then the bytes of all texts. The
// first loop adds up the size, so one take() either gets room for the whole row or fails before
// anything is written.
const SqlValue* SqlRowMemory::keep(SqlRowView row)
{
    std::size_t bytes = row.size() * sizeof(SqlValue);
    for (const SqlValue* const value : row)
        if (value->content() == SqlContent::text) bytes += value->text().size();
    char* const place = take(bytes);
    if (!place) return nullptr;
    auto* const kept = reinterpret_cast<SqlValue*>(place);
    char* texts = place + row.size() * sizeof(SqlValue);
    for (std::size_t column = 0; column < row.size(); column++) {
        // These values own no memory, so they need not be destroyed.
        SqlValue* const value = std::construct_at(kept + column);
        if (row[column]->content() != SqlContent::text) {
            value->refer(*row[column]);
            continue;
        }
        const std::string_view text = row[column]->text();
        std::memcpy(texts, text.data(), text.size());
        // The value points to the copied bytes, so the row no longer needs the text of the
        // caller's value.
        value->referText({texts, text.size()}, row[column]->isPadded());
        texts += text.size();
    }
    return kept;
}

// Invalidates all rows that keep() returned. The null in `free` makes the next take() start a new
// block.
void SqlRowMemory::clear(std::size_t firstBlock)
{
    blocks.clear();
    nextBlock = firstBlock;
    free = nullptr;
    left = 0;
}

// ---- Sorting -------------------------------------------------------------------------------------------------------

struct SqlSorter::Run {
    explicit Run(SqlSpill& spill) : reader(spill) {}
    SqlSpillReader reader;
    const SqlValue* row = nullptr;
    // Also the key under which the run's rows are stored in the spill, counted from 1.
    std::size_t number = 0; // orders equal rows
};

SqlSorter::SqlSorter(SqlRun& run, int token, std::size_t columns, std::vector<SqlKey> keys, bool unique)
    : run(run), token(token), columns(columns), keys(std::move(keys)), unique(unique)
{
}

// Defined here because the header only declares Run and SqlSpill, which must be complete to be
// destroyed.
SqlSorter::~SqlSorter() = default;

static std::uint64_t textPrefix(std::string_view text, char fill)
{
    std::uint64_t prefix;
    std::memset(&prefix, fill, sizeof prefix);
    std::memcpy(&prefix, text.data(), std::min(text.size(), sizeof prefix));
    // The swap makes the first byte the most significant one, so that comparing numbers compares
    // texts from the left: "ab" filled with blanks becomes 0x6162202020202020.
    return __builtin_bswap64(prefix);
}

// Returns a number that sorts like the value, or like its text without the first `skipped` bytes.
static std::uint64_t prefix(const SqlValue& value, std::size_t skipped)
{
    if (value.isNull()) return 0;
    static constexpr std::uint64_t signBit = 1ULL << 63;
    std::uint64_t bits;
    if (value.content() == SqlContent::text)
        bits = textPrefix(value.text().substr(skipped), value.isPadded() ? ' ' : 0);
    else if (value.content() == SqlContent::real) {
        bits = std::bit_cast<std::uint64_t>(value.real() + 0.0); // -0 is 0
        // As bits, negative numbers have the sign bit set and grow with their magnitude. Inverting
        // them reverses their order, and setting the sign bit of the others puts those above them.
        bits = bits & signBit ? ~bits : bits | signBit;
    } else {
        // Numbers beyond 64 bits share the prefix of the nearest limit; order() then tells them
        // apart.
        const auto number = std::clamp<SqlDecimal>(value.number(), INT64_MIN, INT64_MAX);
        bits = static_cast<std::uint64_t>(number) ^ signBit;
    }
    // 0 is left to nulls. The lowest value shares 1 with its neighbour, which is harmless because
    // equal prefixes are followed by a full comparison.
    return std::max<std::uint64_t>(bits, 1);
}

int SqlSorter::order(const SqlValue* a, const SqlValue* b) const
{
    for (const SqlKey& key : keys)
        if (const int order = sqlOrder(a[key.column], b[key.column])) return key.descending ? -order : order;
    return 0;
}

// Makes room for the entry before it stores the row, so that push_back() in add() never has to
// grow the vector.
const SqlValue* SqlSorter::keep(SqlRowView row)
{
    if (entries.size() == entries.capacity()) {
        static constexpr std::size_t bytes = sizeof(Entry) * 3 / 2; // plus half as much for the sorting
        const std::size_t before = entries.capacity(), now = std::max<std::size_t>(2 * before, 64);
        // The new size is reserved before the old one is given back, as both arrays exist while
        // the entries move.
        if (!share.take(now * bytes)) return nullptr;
        entries.reserve(now);
        share.give(before * bytes);
    }
    return memory.keep(row);
}

bool SqlSorter::add(SqlRowView row)
{
    const SqlValue* kept = keep(row);
    // If no memory is left, the rows so far become a sorted run and the row is tried again.
    // Without entries a spill would free nothing.
    if (!kept && !entries.empty()) {
        if (!spill()) return false;
        kept = keep(row);
    }
    if (!kept) return run.fail(sqlNoMemory, token);
    entries.push_back({0, kept});
    return true;
}

static std::string_view textOf(const SqlValue& value)
{
    return value.content() == SqlContent::text ? value.text() : std::string_view();
}

// Sets the prefixes if all values of the first key have the same type. What all texts begin with, such as the upper
// directories of paths, is left out.
void SqlSorter::setPrefixes()
{
    // Needs at least one key.
    const auto [column, descending] = keys.front();
    const SqlValue* first = nullptr; // that is not null
    std::string_view common;
    for (const Entry& entry : entries) {
        const SqlValue& value = entry.row[column];
        if (value.isNull()) continue;
        if (!first) common = textOf(*(first = &value));
        // The prefix holds neither type nor scale, so mixed ones cannot be compared by it. All
        // prefixes then stay 0, and sort() uses order() alone.
        if (value.content() != first->content() || value.scale() != first->scale()) return;
        while (!textOf(value).starts_with(common)) common.remove_suffix(1);
    }
    for (Entry& entry : entries) {
        // For "/usr/lib" and "/usr/bin" the common part is "/usr/", so the prefixes start at "lib"
        // and "bin" and differ at once.
        const std::uint64_t bits = prefix(entry.row[column], common.size());
        // Inverting reverses the order, which also moves nulls from the front to the end.
        entry.prefix = descending ? ~bits : bits;
    }
}

// Different prefixes decide without touching the rows; equal ones need order(). The sort must be
// stable to keep rows with equal keys in the order of addition.
void SqlSorter::sort()
{
    setPrefixes();
    std::stable_sort(entries.begin(), entries.end(), [this](const Entry& a, const Entry& b) {
        return a.prefix != b.prefix ? a.prefix < b.prefix : order(a.row, b.row) < 0;
    });
}

// Writes the entries as one more sorted run and then empties the memory for the rows that follow.
bool SqlSorter::spill()
{
    if (!spilled) {
        spilled = std::make_unique<SqlSpill>(run, token, columns);
        if (!spilled->open()) return false;
    }
    sort();
    runs.push_back(std::make_unique<Run>(*spilled));
    runs.back()->number = runs.size();
    for (const Entry& entry : entries) {
        if (run.isCancelled()) return false;
        if (!spilled->add(runs.size(), entry.row)) return false;
    }
    // Assigning a new vector frees the capacity, which clear() would keep although the share is
    // given back below.
    entries = decltype(entries)();
    memory.clear(sqlKeptBytes / 2048); // a large first block prevents short runs, which take long to merge
    share.clear();
    return true;
}

// The heap functions put the greatest element first, so "later" serves as "less" and the next row
// comes to the front. Among equal rows the older run wins, which keeps the order of addition
// across runs.
bool SqlSorter::comesLater(const std::unique_ptr<Run>& a, const std::unique_ptr<Run>& b) const
{
    const int difference = order(a->row, b->row);
    return difference ? difference > 0 : a->number > b->number;
}

bool SqlSorter::finish()
{
    if (!spilled) {
        sort();
        return true;
    }
    // The rows still in memory become the last run, so that the merge reads all rows in the same
    // way. A run is never empty here, because add() leaves at least its own row after a spill.
    if (!spill()) return false;
    for (const std::unique_ptr<Run>& each : runs)
        if (!each->reader.open(each->number) || each->reader.next(each->row) != SqlFetch::row) return false;
    std::make_heap(runs.begin(), runs.end(), [this](const auto& a, const auto& b) { return comesLater(a, b); });
    return true;
}

SqlFetch SqlSorter::nextMerged(const SqlValue*& row)
{
    const auto later = [this](const auto& a, const auto& b) { return comesLater(a, b); };
    // The run moves on only now, not when its row was returned, because reading its next row ends
    // the validity of the current one. pop_heap() puts that run at the back, outside the heap,
    // where its row may change.
    if (isFirstTaken) {
        std::pop_heap(runs.begin(), runs.end(), later);
        switch (runs.back()->reader.next(runs.back()->row)) {
        case SqlFetch::row:
            std::push_heap(runs.begin(), runs.end(), later);
            break;
        case SqlFetch::end:
            runs.pop_back();
            break;
        case SqlFetch::failed:
            return SqlFetch::failed;
        }
    }
    isFirstTaken = !runs.empty();
    if (runs.empty()) return SqlFetch::end;
    row = runs.front()->row;
    return SqlFetch::row;
}

SqlFetch SqlSorter::next(const SqlValue*& row)
{
    do {
        if (spilled) {
            if (const SqlFetch fetched = nextMerged(row); fetched != SqlFetch::row) return fetched;
        } else {
            if (nextEntry == entries.size()) return SqlFetch::end;
            row = entries[nextEntry++].row;
        }
    } while (unique && isRepeated(row));
    return SqlFetch::row;
}

bool SqlSorter::isRepeated(const SqlValue* row)
{
    // Equal rows are adjacent after sorting, so comparing with the last returned row is enough.
    if (!previous.empty() && order(previous.data(), row) == 0) return true;
    previous.assign(row, row + columns);
    return false;
}

void SqlSorter::clear()
{
    entries = decltype(entries)();
    previous.clear();
    nextEntry = 0;
    isFirstTaken = false;
    // The readers in the runs were made from the spill, so they go first.
    runs.clear();
    spilled.reset();
    memory.clear();
    share.clear();
}

// ---- Finding equal rows --------------------------------------------------------------------------------------------

SqlRowIndex::SqlRowIndex(SqlRun& run, int token) : run(run), token(token) {}
SqlRowIndex::~SqlRowIndex() = default;

// Appends the entry to the end of its chain, so that next() finds rows in the order of addition.
// Numbers count from 1, and the mask works only because the number of chains is a power of two.
void SqlRowIndex::link(std::uint32_t number)
{
    Chain& chain = chains[entries[number - 1].hash & (chains.size() - 1)];
    (chain.last ? entries[chain.last - 1].next : chain.first) = number;
    chain.last = number;
}

// Makes room for one more entry.
bool SqlRowIndex::hasRoom()
{
    static constexpr std::size_t bytes = sizeof(Entry) + sizeof(Chain);
    // Entries and chains grow together, from 64 by doubling, so there is at most one entry per
    // chain on average.
    const std::size_t before = chains.size(), now = std::max<std::size_t>(2 * before, 64);
    if (entries.size() < before) return true;
    if (!share.take(now * bytes)) return false;
    entries.reserve(now);
    chains = decltype(chains)();
    chains.resize(now);
    share.give(before * bytes);
    // The old links belong to the smaller table and must go before all entries are linked again,
    // in ascending order to keep that of addition.
    for (Entry& entry : entries) entry.next = 0;
    for (std::uint32_t each = 1; each <= entries.size(); each++) link(each);
    return true;
}

// Never spills. It must not be called after add() has spilled, as find() then looks only there.
bool SqlRowIndex::addToMemory(std::uint64_t hash, SqlRowView row)
{
    const SqlValue* const kept = hasRoom() ? memory.keep(row) : nullptr;
    if (!kept) return false;
    count++;
    entries.push_back({hash, kept, 0});
    link(static_cast<std::uint32_t>(entries.size()));
    return true;
}

bool SqlRowIndex::add(std::uint64_t hash, SqlRowView row)
{
    columns = row.size();
    if (!spilled && addToMemory(hash, row)) return true;
    if (!spilled && !spill()) return false;
    count++;
    return spilled->add(hash, row);
}

// Moves all rows to the spill under their hashes, in the order of addition. From then on `spilled`
// directs add(), find() and next() to it.
bool SqlRowIndex::spill()
{
    spilled = std::make_unique<SqlSpill>(run, token, columns);
    reader = std::make_unique<SqlSpillReader>(*spilled);
    if (!spilled->open()) return false;
    for (const Entry& entry : entries) {
        if (run.isCancelled()) return false;
        if (!spilled->add(entry.hash, entry.row)) return false;
    }
    entries = decltype(entries)();
    chains = decltype(chains)();
    memory.clear();
    share.clear();
    return true;
}

// Only sets the starting point for next(). True does not mean that a row exists.
bool SqlRowIndex::find(std::uint64_t hash)
{
    wanted = hash;
    if (spilled) return reader->open(hash);
    nextNumber = chains.empty() ? 0 : chains[hash & (chains.size() - 1)].first;
    return true;
}

SqlFetch SqlRowIndex::next(const SqlValue*& row)
{
    if (spilled) return reader->next(row);
    while (nextNumber) {
        const Entry& entry = entries[nextNumber - 1];
        nextNumber = entry.next;
        // A chain also holds other hashes with the same low bits: with 64 chains, 1 and 65 share
        // one.
        if (entry.hash != wanted) continue;
        row = entry.row;
        return SqlFetch::row;
    }
    return SqlFetch::end;
}

void SqlRowIndex::clear()
{
    entries = decltype(entries)();
    chains = decltype(chains)();
    reader.reset();
    spilled.reset();
    memory.clear();
    share.clear();
    count = 0;
    nextNumber = 0;
}

// ---- Rows without duplicates ---------------------------------------------------------------------------------------

std::uint64_t sqlHashRow(SqlRowView row)
{
    std::uint64_t hash = 0;
    // The shift brings high bits down to the low ones, which choose the chain. Values that
    // sqlOrder() finds equal must have equal hashes, or find() would miss equal rows.
    for (const SqlValue* const value : row) hash = (hash ^ sqlHash(*value)) * 0x9E3779B97F4A7C15u + (hash >> 32);
    return hash;
}

// Equal hashes only make a row a candidate; the values decide. The result is false only if reading
// failed, and `found` tells whether the row exists.
bool SqlRowSet::find(std::uint64_t hash, SqlRowView row, bool& found)
{
    found = false;
    if (!index.find(hash)) return false;
    const SqlValue* kept;
    SqlFetch fetched;
    while (!found && (fetched = index.next(kept)) == SqlFetch::row)
        found = std::equal(row.begin(), row.end(), kept,
                           [](const SqlValue* a, const SqlValue& b) { return sqlOrder(*a, b) == 0; });
    return found || fetched == SqlFetch::end;
}

bool SqlRowSet::insert(SqlRowView row, bool& isNew)
{
    const std::uint64_t hash = sqlHashRow(row);
    bool found;
    if (!find(hash, row, found)) return false;
    isNew = !found;
    // A row that is already there is not added again, and the hash from above serves both steps.
    return found || index.add(hash, row);
}
