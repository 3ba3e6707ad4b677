// Tables of the server. Each transaction has one record here, with its tables and the changes that wait to be sent. Its
// operations go to the server one after the other: the latch is held as long as one lasts.
#include "lanfree/smremote_private.h"

#include "kernel/options.h"
#include "lanfree/dbsession.h"
#include "output/trace.h"
#include "session/verbs.h"

using namespace vb::TbOp;

// ---- The transaction's record --------------------------------------------------------------------------------------

RemoteTxn* smRemoteTxn(const tmTxnDesc* txn) { return dynamic_cast<RemoteTxn*>(tmGetAnchor(tmPartDb, txn)); }

// Looks for the record without the mutex first, so that the mutex is taken only until the
// transaction has its record. Returns null when the new record cannot be added as a participant.
RemoteTxn* smJoinRemoteTxn(tmTxnDesc* txn)
{
    if (RemoteTxn* const joined = smRemoteTxn(txn)) return joined;
    static pkMutex joining{"&remoteTxnJoining"}; // several threads may begin to work for a transaction at once
    const Locked lock(joining);
    // Another thread may have added the record between the first look and the lock; without this
    // second look the transaction could get two.
    if (RemoteTxn* const joined = smRemoteTxn(txn)) return joined;
    auto record = std::make_unique<RemoteTxn>(tmGetTmIndex(txn));
    // The pointer is taken now because record is empty after the move below.
    RemoteTxn* const result = record.get();
    return tmAddParticipant(tmPartDb, txn, std::move(record)) == tmOk ? result : nullptr;
}

// A full database or log is told as such; any other reason is only in the trace.
TbRc RemoteTxn::fail(TbRc rc)
{
    // The first failure stays: after tbNoLogSpace, a later tbBadHandle still yields tbNoLogSpace.
    // A tbBadHandle that comes first is kept as tbNoSession.
    if (!failure) failure = rc == tbNoDbSpace || rc == tbNoLogSpace ? rc : tbNoSession;
    return failure;
}

// Sends the waiting changes as one verb and waits for one result for all of them. Their callers
// have already been told tbOk, so a bad result cannot be given to the change that caused it; it
// fails the whole transaction instead.
TbRc RemoteTxn::flush()
{
    // After a failure the queued changes are never sent. With nothing queued, failure is still
    // tbOk here and no session is taken.
    if (failure || queued == 0) return failure;
    DbExchange exchange;
    batch->set(vb::TbBatchOp::version, 2).set(vb::TbBatchOp::count, queued);
    const Verb answer = exchange.ask(*batch, VB_TbBatchOp);
    // If 12 changes were sent and the answer counts 11, or there is no answer, it is unknown what
    // was done, which counts as tbBadHandle.
    const bool isWhole = answer && answer[vb::TbBatchOp::count] == queued;
    const TbRc rc = isWhole ? static_cast<TbRc>(answer[vb::TbBatchOp::rc]) : tbBadHandle;
    TRACE(DBNETDB, "%u changes of transaction %llu were sent, result %d", queued,
          static_cast<unsigned long long>(index), rc);
    // The batch is dropped whatever the result, so no change is sent twice.
    batch.reset();
    batchSize = queued = 0;
    return rc ? fail(rc) : tbOk;
}

// Adds a finished operation to the batch. tbOk means only that it waits; its result shows at a
// later flush().
TbRc RemoteTxn::queue(VerbBuilder& operation)
{
    constexpr std::size_t longestBatch = longVerbLimit - 1024; // its own head, and what its encryption may add
    const std::span<std::byte> bytes = operation.finish();
    // An operation that would make the batch too long sends the older ones first and begins the
    // next batch, so the order of changes is kept.
    if (batchSize + bytes.size() > longestBatch)
        if (const TbRc rc = flush()) return rc;
    if (!batch) batch.emplace(VB_TbBatchOp);
    batch->set(vb::TbBatchOp::verbs, bytes);
    batchSize += bytes.size();
    queued++;
    // Reports a failure from earlier on, as the steps above can pass without calling flush().
    return failure;
}

// ---- Tables --------------------------------------------------------------------------------------------------------

namespace
{
// A handle for one open table. The transaction's record owns it, so the reference to that record
// stays valid as long as the handle. Each operation checks its arguments here, encodes them, and
// then goes through perform() or change().
class RemoteTable final : public tbHandle
{
public:
    RemoteTable(RemoteTxn& txn, std::string_view name, const Verb& opened, bool isShared)
        : txn(txn), name(name),
          number(opened[handle]), itsCounts{opened[columns], opened[keyColumns], opened[partColumns]},
          isShared(isShared), canQueue(mayQueue(name))
    {
    }

    TbRc bounds(const tbBounds& bounds) override;
    TbRc next(tbRow& row) override { return fetchBy(TableOp::next, row); }
    TbRc previous(tbRow& row) override { return fetchBy(TableOp::previous, row); }
    TbRc fetch(Match match, tbColumns key, tbRow& row) override;
    TbRc insert(tbColumns row) override;
    TbRc update(tbColumns key, int column, const tbColValue& value) override;
    TbRc remove(tbColumns key, tbRow* removed) override;
    Counts counts() const override { return itsCounts; }

    RemoteTxn& txn;
    const std::string name;
    const std::uint32_t number; // by which the server knows this handle
    const Counts itsCounts;
    // findShared() may hand this handle out again for the same name; one that is not shared
    // belongs to a single opening.
    const bool isShared;

private:
    static bool mayQueue(std::string_view name);
    bool isWholeKey(tbColumns key) const { return key.size() == static_cast<std::size_t>(itsCounts.keyColumns); }
    VerbBuilder request(TableOp operation) const;
    TbRc change(VerbBuilder& operation);
    TbRc perform(VerbBuilder& operation, tbRow* row);
    TbRc take(const Verb& answer, tbRow& row) const;
    TbRc fetchBy(TableOp operation, tbRow& row)
    {
        VerbBuilder verb = request(operation);
        return perform(verb, &row);
    }

    const bool canQueue;
};
} // namespace

// Whoever changes these counts on the answer, or on others seeing the change at once.
bool RemoteTable::mayQueue(std::string_view name)
{
    static constexpr std::string_view atOnce[] = {"AS.VolList",         "Activity.Summary", "Restore.Objects",
                                                  "Seq.Volume.History", "AS.Volume.Status", "AS.Volume.Assignment",
                                                  "MMS.Lib.Inventory",  "AF.Damaged"};
    // A name matches when it contains one of these texts anywhere, not only when it is equal.
    return std::none_of(std::begin(atOnce), std::end(atOnce),
                        [name](std::string_view other) { return name.find(other) != name.npos; });
}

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

// Returns false and leaves the field unset when the columns do not fit the encoding. The callers
// choose the result: too long for rows and bounds, not found for keys.
static bool setColumns(VerbBuilder& verb, VerbBlock field, tbColumns columns)
{
    std::byte encoded[longestSentRow];
    const int size = tbNetEncodeCols(columns, encoded);
    if (size >= 0) verb.set(field, std::span<const std::byte>(encoded, static_cast<std::size_t>(size)));
    return size >= 0;
}

// A server of another version may have more columns or fewer than this program knows.
TbRc RemoteTable::take(const Verb& answer, tbRow& to) const
{
    const std::span<const std::byte> encoded = answer[row];
    // The larger count wins: if the server sends 5 columns and this program knows 7, the row gets
    // 7.
    const int count = std::max<int>(answer[columns], tbLookupTableName(name));
    if (encoded.empty() || count > tbMaxColumns) return tbNotAvailable;
    to.columns.resize(static_cast<std::size_t>(count));
    to.texts.resize(encoded.size());
    return tbNetDecodeCols(encoded, to.columns, to.texts) >= 0 ? tbOk : tbNotAvailable;
}

// Does one operation at once and waits for its answer. A null row pointer means that only the
// result is wanted.
TbRc RemoteTable::perform(VerbBuilder& operation, tbRow* to)
{
    const RemoteWork work(txn);
    // Queued changes go first, so that a fetch sees an insert made just before it. This also stops
    // the operation if the transaction has already failed.
    if (const TbRc rc = txn.flush()) return rc;
    DbExchange exchange;
    const Verb answer = smAskTable(exchange, operation);
    if (!answer) {
        txn.fail(tbBadHandle); // nobody knows what the server has done
        return tbBadHandle;
    }
    const auto result = static_cast<TbRc>(answer[rc]);
    // A result such as tbNotFound goes back to the caller and does not fail the transaction.
    return result == tbOk && to ? take(answer, *to) : result;
}

TbRc RemoteTable::change(VerbBuilder& operation)
{
    if (!canQueue || !options.queueTableOperations) return perform(operation, nullptr);
    const RemoteWork work(txn);
    return txn.queue(operation);
}

TbRc RemoteTable::bounds(const tbBounds& bounds)
{
    // Either bound may be a part of the key: with 3 key columns, 2 low and 0 high columns pass,
    // but 4 give tbBadColumns.
    const auto most = static_cast<std::size_t>(itsCounts.keyColumns);
    if (bounds.low.size() > most || bounds.high.size() > most) return tbBadColumns;
    VerbBuilder verb = request(TableOp::bounds);
    verb.set(count, static_cast<std::uint16_t>(bounds.low.size()))
        .set(lowExclusive, bounds.lowExclusive)
        .set(highCount, static_cast<std::uint16_t>(bounds.high.size()))
        .set(highExclusive, bounds.highExclusive);
    if (!setColumns(verb, row, bounds.low) || !setColumns(verb, row2, bounds.high)) return tbRowTooLong;
    return perform(verb, nullptr);
}

TbRc RemoteTable::fetch(Match match, tbColumns key, tbRow& to)
{
    // Indexed by the number of the Match value, so this list must keep the order of that
    // enumeration.
    static constexpr TableOp operations[] = {TableOp::fetch, TableOp::abbreviated, TableOp::floor, TableOp::ceiling};
    const bool isExact = match == Match::exact;
    if (key.size() > static_cast<std::size_t>(itsCounts.keyColumns) || (isExact && !isWholeKey(key)))
        return tbBadColumns;
    VerbBuilder verb = request(operations[static_cast<int>(match)]);
    // The other kinds of match accept the leading part of a key, so the server must be told how
    // many columns it has.
    if (!isExact) verb.set(count, static_cast<std::uint16_t>(key.size()));
    if (!setColumns(verb, row, key)) return tbNotFound;
    return perform(verb, &to);
}

TbRc RemoteTable::insert(tbColumns values)
{
    const auto counted = [](int columns) { return static_cast<std::size_t>(columns); };
    // Trailing columns may be left out, but not key columns: with 2 key columns out of 5, a row
    // has 2 to 5 values.
    if (values.size() < counted(itsCounts.keyColumns) || values.size() > counted(itsCounts.columns))
        return tbBadColumns;
    VerbBuilder verb = request(TableOp::insert);
    return setColumns(verb, row, values) ? change(verb) : tbRowTooLong;
}

TbRc RemoteTable::update(tbColumns key, int column, const tbColValue& value)
{
    // Key columns cannot be updated.
    if (!isWholeKey(key) || column < itsCounts.keyColumns || column >= itsCounts.columns) return tbBadColumns;
    std::array<tbColValue, tbMaxColumns> values;
    std::copy(key.begin(), key.end(), values.begin());
    // With 2 key columns and column 3, the key fills places 0 and 1, place 2 stays null and place
    // 3 gets the value. Four columns are sent, and count says 3, which tells the server which one
    // to change.
    values[static_cast<std::size_t>(column)] = value;
    VerbBuilder verb = request(TableOp::update);
    verb.set(count, static_cast<std::uint16_t>(column));
    const tbColumns all(values.data(), static_cast<std::size_t>(column) + 1); // those behind are null, too
    return setColumns(verb, row, all) ? change(verb) : tbRowTooLong;
}

TbRc RemoteTable::remove(tbColumns key, tbRow* removed)
{
    if (!isWholeKey(key)) return tbBadColumns;
    VerbBuilder verb = request(TableOp::remove);
    if (!setColumns(verb, row, key)) return tbNotFound;
    // Whoever wants the removed row needs the server's answer, so this removal is not queued even
    // if the table allows it.
    return removed ? perform(verb, removed) : change(verb);
}

// ---- Opening -------------------------------------------------------------------------------------------------------

Verb smAskTable(DbExchange& exchange, VerbBuilder& operation)
{
    const Verb asked(operation.finish());
    const Verb answer = exchange.ask(operation, VB_TbOp);
    // An answer about another transaction or operation means that the session is out of step, and
    // later answers on it could be taken for the wrong question.
    const bool fits = answer[txnIndex] == asked[txnIndex] && answer[vb::TbOp::operation] == asked[vb::TbOp::operation];
    if (answer && fits) return answer;
    exchange.spoil();
    return {};
}

static tbHandle* findShared(const RemoteTxn& txn, std::string_view name) REQUIRES(txn.latch)
{
    for (const auto& open : txn.tables) {
        // The cast holds because smTableOpen() puts only RemoteTable objects into this list.
        auto* const table = static_cast<RemoteTable*>(open.get());
        if (table->isShared && table->name == name) return table;
    }
    return nullptr;
}

static TbRc smTableOpen(tmTxnDesc* txn, std::string_view name, bool isShared, tbHandle*& opened)
{
    RemoteTxn* const remote = smJoinRemoteTxn(txn);
    if (!remote) return tbNoMemory;
    // Held until the new handle is in the list; otherwise two threads could both open the same
    // shared table.
    const RemoteWork work(*remote);
    if (remote->failure) return remote->failure;
    if (isShared && (opened = findShared(*remote, name))) return tbOk;

    VerbBuilder verb(VB_TbOp);
    verb.set(txnIndex, remote->index).set(operation, static_cast<std::uint8_t>(TableOp::open)).set(table, name);
    DbExchange exchange;
    const Verb answer = smAskTable(exchange, verb);
    if (!answer) return remote->fail(tbBadHandle);
    // A refusal by the server concerns this opening alone; the transaction can go on.
    if (const std::uint32_t result = answer[rc]) return static_cast<TbRc>(result);
    remote->tables.push_back(std::make_unique<RemoteTable>(*remote, name, answer, isShared));
    // The handle keeps its address when the list grows, as the list holds only pointers.
    opened = remote->tables.back().get();
    return tbOk;
}

// While this is on, smTableOpen() is the routine that opens tables; null takes it away again.
void smUseRemoteTables(bool isRemote) { tbSetRemote(isRemote ? smTableOpen : nullptr); }
