// The server's tables, as its storage agent uses them.
#include "lanfree/remote_private.h"

#include <atomic>

#include "kernel/options.h"
#include "session/verbs/verbs.h"

using namespace vb::TbOp;

// ---- Tables --------------------------------------------------------------------------------------------------------

namespace
{
// ofTxn follows RemoteTxn::changes, which moves with a change made through the transaction's
// tables by whichever thread. ofThread follows threadChange, which also moves when this thread
// takes a lock or changes something in another transaction.
struct Changes { // counters of changes; rows that were read ahead are valid while both stay the same
    std::uint64_t ofTxn = 0, ofThread = 0;
    bool operator==(const Changes&) const = default;
};

class RemoteTable final : public TbHandle
{
public:
    RemoteTable(RemoteTxn& txn, std::string_view name, std::uint32_t number, const Counts& counts)
        : txn(txn), name(name), number(number), itsCounts(counts), canQueue(mayQueue(name)),
          follower(tbFollowerOf(name))
    {
    }

    TbRc bounds(const TbBounds& bounds) override;
    TbRc next(TbRow& row) override { return read(TableOp::next, row); }
    TbRc previous(TbRow& row) override { return read(TableOp::previous, row); }
    TbRc fetch(Match match, TbColumns key, TbRow& row) override;
    TbRc insert(TbColumns row) override;
    TbRc update(TbColumns key, std::span<const TbChange> changes) override;
    TbRc remove(TbColumns key, TbRow* removed) override;
    Counts counts() const override { return itsCounts; }

    RemoteTxn& txn;
    const std::string name;
    // 1 for the table that the transaction opened first, 2 for the next. RemoteTxn::hasOpened
    // relies on this order when it checks the server's answers.
    const std::uint32_t number; // the server's number of this handle
    const Counts itsCounts;

private:
    static bool mayQueue(std::string_view name);
    TbRc updateColumn(TbColumns key, int column, const TbColValue& value);
    bool isWholeKey(TbColumns key) const { return key.size() == static_cast<std::size_t>(itsCounts.keyColumns); }
    VerbBuilder request(TableOp operation) const;
    TbRc change(VerbBuilder verb, TbColumns key, int column = tbWholeRow, TbRow* removed = nullptr);
    TbRc perform(VerbBuilder verb, TbRow* row) REQUIRES(txn.latch);

    struct SentRow { // a row as it was sent, or only its first columns
        int columns = 0;
        std::vector<std::byte> bytes{};
    };
    static bool encode(TbColumns columns, SentRow& to);
    SentRow receive(const Verb& answer) const;
    TbRc decode(const SentRow& sent, TbRow& row) const;

    TbRc read(TableOp way, TbRow& row);
    void beginAgain(TableOp way);
    TbRc readAhead() REQUIRES(txn.latch);
    TbRc askForRest(VerbBuilder& verb) const;

    const bool canQueue; // false: each change is sent at once, and each row is asked for alone
    const TbFollower follower;
    struct Bound {
        SentRow key{};
        bool isExclusive = false;
    };
    // Rows from given onward have not been handed out yet, and behindRows is reported after the
    // last of them. low, high and last survive beginAgain, so a scan can be resumed from them.
    struct Scan {
        Bound low{}, high{};
        TableOp way{};               // next or previous; 0: the next read begins anew
        SentRow last{};              // the row that was given last; empty: none
        std::vector<SentRow> rows{}; // rows that were read ahead
        std::size_t given = 0;
        TbRc behindRows = tbOk; // the server's answer behind these rows; tbNotFound: the scan's end
        bool isOver = false;
        bool isPlaced = false; // the server has been told where to begin
        int atOnce = 0;
        Changes changes{};
    };
    Scan scan;
};
} // namespace

// Whether changes of the table can be queued: not if the caller needs the answer or other transactions must see them.
bool RemoteTable::mayQueue(std::string_view name)
{
    // A table matches when its name contains one of these texts anywhere, not just when it equals
    // one.
    static constexpr std::string_view atOnce[] = {"AS.VolList",         "Activity.Summary", "Restore.Objects",
                                                  "Seq.Volume.History", "AS.Volume.Status", "AS.Volume.Assignment",
                                                  "MMS.Lib.Inventory",  "AF.Damaged"};
    return std::none_of(std::begin(atOnce), std::end(atOnce),
                        [name](std::string_view other) { return name.find(other) != name.npos; });
}

// Fills in what the operations on an open table have in common. The caller adds the key, row or
// bounds.
VerbBuilder RemoteTable::request(TableOp operation) const
{
    VerbBuilder verb(VB_TbOp);
    verb.set(txnIndex, txn.index)
        .set(handle, number)
        .set(vb::TbOp::operation, static_cast<std::uint8_t>(operation))
        .set(table, name)
        .set(columns, static_cast<std::uint16_t>(itsCounts.columns))
        .set(keyColumns, static_cast<std::uint16_t>(itsCounts.keyColumns))
        .set(partColumns, static_cast<std::uint16_t>(itsCounts.partitionColumns));
    return verb;
}

// Returns false if the columns cannot be encoded within longestSentRow bytes. The field is then
// not set, so the caller must give up the verb.
static bool setColumns(VerbBuilder& verb, VerbBlock field, TbColumns columns)
{
    std::byte encoded[longestSentRow];
    const int size = tbNetEncodeCols(columns, encoded);
    if (size >= 0) verb.set(field, std::span<const std::byte>(encoded, static_cast<std::size_t>(size)));
    return size >= 0;
}

// ---- Rows ----------------------------------------------------------------------------------------------------------

// Takes a row from the answer. A server of another version may have more columns or fewer than this program knows.
RemoteTable::SentRow RemoteTable::receive(const Verb& answer) const
{
    const std::span<const std::byte> sent = answer[row];
    // The larger count wins: if the answer has 5 columns and the lookup gives 7, the row is
    // decoded into 7. The bytes are copied because a row that was read ahead outlives its answer.
    return {std::max<int>(answer[columns], tbLookupTableName(name)), {sent.begin(), sent.end()}};
}

// The buffer starts at full length and is cut to what the encoding used; after a failure it is
// empty.
bool RemoteTable::encode(TbColumns columns, SentRow& to)
{
    to.columns = static_cast<int>(columns.size());
    to.bytes.resize(longestSentRow);
    const int size = tbNetEncodeCols(columns, to.bytes);
    to.bytes.resize(static_cast<std::size_t>(std::max(size, 0)));
    return size >= 0;
}

// A row without bytes is refused, so a SentRow that was never filled cannot pass for a row.
TbRc RemoteTable::decode(const SentRow& sent, TbRow& to) const
{
    if (sent.bytes.empty() || sent.columns > tbMaxColumns) return tbNotAvailable;
    to.columns.resize(static_cast<std::size_t>(sent.columns));
    to.texts.resize(sent.bytes.size());
    return tbNetDecodeCols(sent.bytes, to.columns, to.texts) >= 0 ? tbOk : tbNotAvailable;
}

// Asks one question and waits for the answer. txn.ask sends the queued changes first, so a fetch
// finds what this transaction inserted just before.
TbRc RemoteTable::perform(VerbBuilder verb, TbRow* to)
{
    TableQuestion question{std::move(verb)};
    TbRc result = tbOk;
    const auto take = [&](const Verb& answer) {
        // Here rc is the verb's field; the local rc below tells whether the exchange itself
        // worked. That one is returned first, because result is still tbOk when no answer came.
        result = static_cast<TbCode>(answer[rc]);
        if (result == tbOk && to) result = decode(receive(answer), *to);
    };
    const TbRc rc = txn.ask({&question, 1}, take);
    return rc ? rc : result;
}

// For a queued change, tbOk means that it waits in the batch. If the server refuses it, a later
// call on the transaction returns the failure.
TbRc RemoteTable::change(VerbBuilder verb, TbColumns key, int column, TbRow* removed)
{
    // A caller that wants the removed row needs the answer now, so such a removal is not queued.
    const bool isQueued = canQueue && options.queueTableOperations && !removed;
    TbRc rc;
    {
        const LatchedAlone work(txn.latch);
        // Both counters move before the result is known, so rows read ahead are dropped even if
        // the change fails. The first reaches the transaction's other handles, the second this
        // thread's scans in other transactions.
        txn.changes++;
        lfForgetReadAhead();
        rc = isQueued ? txn.queue(verb) : perform(std::move(verb), removed);
    }
    // The latch is free again when the follower runs. Its column is tbWholeRow for an insert or a
    // removal, otherwise the column that was updated.
    if (rc == tbOk && follower) follower(txn.tid, key, column);
    return rc;
}

TbRc RemoteTable::fetch(Match match, TbColumns key, TbRow& to)
{
    // Match serves as the index, so the order here must follow the values of Match.
    static constexpr TableOp operations[] = {TableOp::fetch, TableOp::abbreviated, TableOp::floor, TableOp::ceiling};
    const bool isExact = match == Match::exact;
    // Only an exact match needs the whole key. With 3 key columns, a key of 2 is refused for exact
    // but allowed for the other matches, which send the 2 as count.
    if (key.size() > static_cast<std::size_t>(itsCounts.keyColumns) || (isExact && !isWholeKey(key)))
        return tbBadColumns;
    VerbBuilder verb = request(operations[static_cast<int>(match)]);
    if (!isExact) verb.set(count, static_cast<std::uint16_t>(key.size()));
    // A key that cannot be encoded is reported as not found without asking the server; remove does
    // the same.
    if (!setColumns(verb, row, key)) return tbNotFound;
    const LatchedAlone work(txn.latch);
    return perform(std::move(verb), &to);
}

TbRc RemoteTable::insert(TbColumns values)
{
    const auto counted = [](int columns) { return static_cast<std::size_t>(columns); };
    // Columns may be left out at the end, but not in the key: with 2 key columns of 5, a row may
    // have 2 to 5 values.
    if (values.size() < counted(itsCounts.keyColumns) || values.size() > counted(itsCounts.columns))
        return tbBadColumns;
    VerbBuilder verb = request(TableOp::insert);
    if (!setColumns(verb, row, values)) return tbRowTooLong;
    return change(std::move(verb), values.first(counted(itsCounts.keyColumns)));
}

TbRc RemoteTable::updateColumn(TbColumns key, int column, const TbColValue& value)
{
    // Key columns cannot be updated; column counts from 0 over the whole row.
    if (!isWholeKey(key) || column < itsCounts.keyColumns || column >= itsCounts.columns) return tbBadColumns;
    std::array<TbColValue, tbMaxColumns> values;
    std::copy(key.begin(), key.end(), values.begin());
    // With 2 key columns and column 4, five values are sent: the key at 0 and 1, defaults at 2 and
    // 3, and the new value at 4. count carries the 4.
    values[static_cast<std::size_t>(column)] = value;
    VerbBuilder verb = request(TableOp::update);
    verb.set(count, static_cast<std::uint16_t>(column));
    const TbColumns all(values.data(), static_cast<std::size_t>(column) + 1); // the server uses only key and column
    return setColumns(verb, row, all) ? change(std::move(verb), key, column) : tbRowTooLong;
}

// One request goes out for each changed column. The first failure stops the loop, and the columns
// before it are not set back here.
TbRc RemoteTable::update(TbColumns key, std::span<const TbChange> changes)
{
    TbRc rc = tbOk;
    for (const TbChange& one : changes)
        if (rc == tbOk) rc = updateColumn(key, one.column, one.value);
    return rc;
}

TbRc RemoteTable::remove(TbColumns key, TbRow* removed)
{
    // A partial key is refused, so that it cannot stand for all rows that begin with it.
    if (!isWholeKey(key)) return tbBadColumns;
    VerbBuilder verb = request(TableOp::remove);
    return setColumns(verb, row, key) ? change(std::move(verb), key, tbWholeRow, removed) : tbNotFound;
}

// ---- Scans ---------------------------------------------------------------------------------------------------------
//
// Several rows are asked for at once, so the server's place in the scan is ahead of the caller's. Rows that came before
// a change or a lock of the caller are forgotten: the scan begins again behind the row that was given last.

static std::atomic<std::uint64_t> lastChange{0};
// The numbers come from one counter for all threads, so two threads that made changes never hold
// the same one. If thread A has 5 and thread B then gets 6, rows that A read ahead at 5 are not
// valid for B.
static thread_local std::uint64_t threadChange = 0; // the number of this thread's last change or lock
void lfForgetReadAhead() { threadChange = ++lastChange; }

// Forgets the old scan even if the new bounds are refused as too long. Nothing is sent yet: way is
// 0 now, so the next read places the server. A bound may be just the first columns of a key.
TbRc RemoteTable::bounds(const TbBounds& bounds)
{
    const auto most = static_cast<std::size_t>(itsCounts.keyColumns);
    if (bounds.low.size() > most || bounds.high.size() > most) return tbBadColumns;
    scan = {};
    const bool fits = encode(bounds.low, scan.low.key) && encode(bounds.high, scan.high.key);
    scan.low.isExclusive = bounds.lowExclusive;
    scan.high.isExclusive = bounds.highExclusive;
    return fits ? tbOk : tbRowTooLong;
}

// Keeps the bounds and the last given row, and drops what was read ahead. This also serves a
// change of direction: after rows 1, 2 and 3 by next, previous continues with row 2.
void RemoteTable::beginAgain(TableOp way)
{
    scan.way = way;
    scan.rows.clear();
    scan.given = 0;
    scan.behindRows = tbOk;
    scan.isOver = scan.isPlaced = false;
    scan.atOnce = canQueue ? 4 : 1;
}

// Sets the verb's bounds to the rest of the scan's range.
TbRc RemoteTable::askForRest(VerbBuilder& verb) const
{
    Bound low = scan.low, high = scan.high;
    if (!scan.last.bytes.empty()) {
        // Going forward the low bound moves up to the last row, going backward the high bound
        // moves down to it. If low was 3 and the last row has key 7, next asks for what lies above
        // 7; the bound is exclusive so that 7 does not come twice.
        Bound& begin = scan.way == TableOp::next ? low : high;
        TbRow last;
        if (const TbRc rc = decode(scan.last, last)) return rc;
        const TbColumns key = TbColumns(last).first(static_cast<std::size_t>(itsCounts.keyColumns));
        begin.isExclusive = true;
        if (!encode(key, begin.key)) return tbRowTooLong;
    }
    verb.set(row, low.key.bytes)
        .set(count, static_cast<std::uint16_t>(low.key.columns))
        .set(lowExclusive, low.isExclusive)
        .set(row2, high.key.bytes)
        .set(highCount, static_cast<std::uint16_t>(high.key.columns))
        .set(highExclusive, high.isExclusive);
    return tbOk;
}

TbRc RemoteTable::readAhead()
{
    constexpr int most = 64;
    std::vector<TableQuestion> questions;
    // While the server still has its place in the scan, the bounds are not sent again: that would
    // move it back.
    if (!scan.isPlaced) {
        questions.push_back({request(TableOp::bounds)});
        if (const TbRc rc = askForRest(questions.back().verb)) return rc;
    }
    questions.push_back({request(scan.way), scan.atOnce});
    scan.rows.clear();
    scan.given = 0;
    const auto take = [this](const Verb& answer) {
        // If 4 rows are asked for and 3 are left, rows gets 3 and behindRows becomes tbNotFound.
        // If the bounds are refused, their result lands in behindRows and there are no rows.
        if (scan.behindRows) return; // answers behind a failed one have no rows
        scan.behindRows = static_cast<TbCode>(answer[rc]);
        if (!scan.behindRows && answer[operation] != static_cast<std::uint8_t>(TableOp::bounds))
            scan.rows.push_back(receive(answer));
    };
    if (const TbRc rc = txn.ask(questions, take)) return rc;
    scan.isPlaced = true;
    // A long scan asks for 4 rows, then 16, then 64 at a time, while a short one wastes little.
    // Tables that cannot queue stay at 1.
    scan.atOnce = canQueue ? std::min(4 * scan.atOnce, most) : 1;
    scan.changes = {txn.changes, threadChange};
    return tbOk;
}

TbRc RemoteTable::read(TableOp way, TbRow& to)
{
    const LatchedAlone work(txn.latch);
    if (txn.failure) return txn.failure;
    // The end stays the end in this direction, without another question, until bounds or a read
    // the other way starts the scan anew.
    if (scan.isOver && scan.way == way) return tbNotFound;
    // Something is ahead if rows or a result are still to be handed out. If all were given, the
    // server stands exactly at the caller's place, so a change does not require beginning again.
    const bool isAhead = scan.given < scan.rows.size() || scan.behindRows;
    if (scan.way != way || (isAhead && scan.changes != Changes{txn.changes, threadChange})) beginAgain(way);
    if (scan.given == scan.rows.size() && !scan.behindRows)
        if (const TbRc rc = readAhead()) return rc;
    if (scan.given < scan.rows.size()) {
        // The place moves on before decoding, so a row that cannot be decoded is not given again
        // by the next read.
        scan.last = std::move(scan.rows[scan.given++]);
        return decode(scan.last, to);
    }
    // Clearing way makes the next read begin behind the last given row. After 2 rows and an error,
    // a retry therefore continues with the third row.
    if (scan.behindRows != tbNotFound) return scan.way = {}, scan.behindRows; // the caller may try again
    // Without a last row, a read in the other direction starts from the full bounds: previous
    // after the end gives the range's final row.
    scan.last = {};
    scan.isOver = true;
    return tbNotFound;
}

// ---- Opening -------------------------------------------------------------------------------------------------------

// How many columns each of the server's tables has.
static PkMutex knownMutex{"remote tables"};
// Shared by all transactions. An entry lets lfTableOpen queue the opening instead of waiting for
// the counts.
static std::map<std::string, TbHandle::Counts, std::less<>> knownTables GUARDED_BY(knownMutex);

void lfForgetTables()
{
    const Locked lock(knownMutex);
    knownTables.clear();
}

// Finds nothing while queueing is switched off, so each opening is then asked for at once.
static std::optional<TbHandle::Counts> findKnown(std::string_view name)
{
    const Locked lock(knownMutex);
    const auto at = knownTables.find(name);
    return at != knownTables.end() && options.queueTableOperations ? std::optional(at->second) : std::nullopt;
}

static VerbBuilder openRequest(const RemoteTxn& txn, std::string_view name)
{
    VerbBuilder verb(VB_TbOp);
    verb.set(txnIndex, txn.index).set(operation, static_cast<std::uint8_t>(TableOp::open)).set(table, name);
    return verb;
}

static TbRc openNow(RemoteTxn& txn, std::string_view name, std::uint32_t& number, TbHandle::Counts& counts)
    REQUIRES(txn.latch)
{
    TableQuestion question{openRequest(txn, name)};
    TbRc result = tbOk;
    const auto take = [&](const Verb& answer) {
        result = static_cast<TbCode>(answer[rc]);
        number = answer[handle];
        counts = {answer[columns], answer[keyColumns], answer[partColumns]};
    };
    if (const TbRc rc = txn.ask({&question, 1}, take)) return rc;
    if (result) return result;
    // hasOpened counts the openings that went through a batch; this one did not, so it is counted
    // here. Otherwise the next queued opening would be checked against the wrong table.
    txn.opened++;
    const Locked lock(knownMutex);
    knownTables.insert_or_assign(std::string(name), counts);
    return tbOk;
}

// Opens a table for the transaction. The server numbers the tables of a transaction as they are opened.
TbRc lfTableOpen(TmTxnDesc* txn, std::string_view name, TbUse use, TbHandle*& opened)
{
    RemoteTxn* const remote = lfJoinRemoteTxn(txn);
    if (!remote) return tbNoMemory;
    const LatchedAlone work(remote->latch);
    if (remote->failure) return remote->failure;
    if ((opened = remote->reusable.find(name, use))) return tbOk;

    // A guess at the server's next number: 3 when two tables are open. openNow replaces it with
    // the real one; for a queued opening, hasOpened checks it later.
    auto number = static_cast<std::uint32_t>(remote->tables.size() + 1);
    TbHandle::Counts counts{};
    const std::optional<TbHandle::Counts> known = findKnown(name);
    if (!known)
        if (const TbRc rc = openNow(*remote, name, number, counts)) return rc;
    auto table = std::make_unique<RemoteTable>(*remote, name, number, known.value_or(counts));
    // The handle's own name is passed, since the caller's text may not live as long as the handle.
    remote->reusable.add(table->name, use, *table);
    opened = table.get();
    // A queued opening needs this entry, because hasOpened compares the server's column counts
    // with it. If they differ, the transaction fails and the known tables are forgotten.
    remote->tables.push_back(std::move(table));
    if (!known) return tbOk;
    VerbBuilder verb = openRequest(*remote, name);
    return remote->queue(verb);
}
