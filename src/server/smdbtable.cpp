// Tables for storage agents. An operation is answered by its own verb, into which the result is written; only a row
// travels in a new one. Nothing that an agent sends reaches a table before it fits it.
#include <array>

#include "output/trace.h"
#include "server/smdbserver_private.h"
#include "server/smstacache.h"
#include "session/tableop.h"
#include "session/verbs/verbcheck.h"

using namespace vb::TbOp;

namespace
{
// Carries out one operation of an agent. run() finds or opens the table, perform() chooses the
// action, and read() collects the sent columns. Make a new object for each operation, since the
// counts of what has been read are never set back.
class TableOperation
{
public:
    TableOperation(const Verb& verb, bool wantsRow) : verb(verb), wantsRow(wantsRow) {}

    TbRc run(const StaTxn& txn); // writes what an open answers into the verb
    bool hasRow() const { return fetched.size() > 0; }
    const tbRow& found() const { return fetched; }

private:
    TbRc open(tmTxnDesc* txn, StaTables& tables);
    TbRc perform(const std::string& name);
    TbRc fetch(tbHandle::Match match, std::size_t keyColumnsGiven);
    TbRc setBounds();
    TbRc update();
    bool read(VerbBlock field, std::size_t columnCount, std::size_t most);
    tbColumns given() const { return {values.data(), valueCount}; }
    void tell(const tbHandle::Counts& counts);

    const Verb& verb;
    const bool wantsRow;
    // Null until open() or run() sets it. perform() and its helpers use it unchecked, so they may
    // run only after that.
    tbHandle* opened = nullptr;
    tbRow fetched;

    // What the agent has sent: columns whose texts lie in the buffer.
    std::array<tbColValue, 2 * tbMaxColumns> values;
    std::size_t valueCount = 0;
    // Twice the longest row, because setBounds() reads two rows, one behind the other.
    std::array<char, 2 * longestSentRow> texts;
    std::size_t textSize = 0;
};
} // namespace

// Overwrites a number inside the received verb, in network byte order. The verb keeps its size,
// and nothing here checks that the field lies within it.
template <typename T> static void write(const Verb& verb, VerbNumber<T> field, T value)
{
    bytes::store(verb.bytes().data() + field.offset, bytes::big(value));
}

// Replaces the column counts that the agent sent, so an operation that still needs those must read
// them first.
void TableOperation::tell(const tbHandle::Counts& counts)
{
    write(verb, columns, static_cast<std::uint16_t>(counts.columns));
    write(verb, keyColumns, static_cast<std::uint16_t>(counts.keyColumns));
    write(verb, partColumns, static_cast<std::uint16_t>(counts.partitionColumns));
}

// Adds to what has been read before.
bool TableOperation::read(VerbBlock field, std::size_t columnCount, std::size_t most)
{
    const std::span<std::byte> sent = verb[field];
    // The count can come straight from the agent. It must be limited before subspan(), which does
    // not check its arguments.
    if (columnCount > most) return false;
    const std::span<tbColValue> to = std::span(values).subspan(valueCount, columnCount);
    const int size = tbNetDecodeCols(sent, to, std::span(texts).subspan(textSize));
    if (size < 0) return false;
    // Moves on only after a success, so given() never includes half-read columns. Two low and one
    // high bound fill values 0 to 1 and then 2, which makes the count 3.
    valueCount += columnCount;
    textSize += static_cast<std::size_t>(size);
    return true;
}

TbRc TableOperation::open(tmTxnDesc* txn, StaTables& tables)
{
    const std::string name(verb[table]);
    if (const TbRc rc = tbOpen(txn, name, opened)) return rc;
    // The agent names the table by this number from now on. The name is kept with it for the
    // comparison in run() and for isRefused().
    write(verb, handle, tables.add({opened, name}));
    tell(opened->counts());
    return tbOk;
}

// Accepts fewer key columns than the table has, but not more: of three, a count of 2 passes and 4
// is refused. An empty row is refused whatever the count.
TbRc TableOperation::fetch(tbHandle::Match match, std::size_t keyColumnsGiven)
{
    const auto most = static_cast<std::size_t>(opened->counts().keyColumns);
    if (verb[row].empty() || !read(row, keyColumnsGiven, most)) return tbNotAvailable;
    return opened->fetch(match, given(), fetched);
}

TbRc TableOperation::setBounds()
{
    const auto most = static_cast<std::size_t>(opened->counts().keyColumns);
    const std::size_t lowCount = verb[count];
    if (!read(row, lowCount, most) || !read(row2, verb[highCount], most)) return tbNotAvailable;
    // Both bounds lie in one array, and lowCount is where they part. With 2 low and 1 high
    // columns, the low bound is values 0 and 1, the high bound value 2.
    return opened->bounds(
        {given().first(lowCount), given().subspan(lowCount), verb[lowExclusive] != 0, verb[highExclusive] != 0});
}

// The agent sends the row's leading columns, keys first, and the index of the one to change. With
// 2 key columns, 4 sent and index 3, values 0 and 1 find the row and value 3 is stored.
TbRc TableOperation::update()
{
    const tbHandle::Counts counts = opened->counts();
    const std::size_t column = verb[count], sent = verb[columns];
    // An index below the number sent guarantees that values[column] has been decoded.
    if (column >= sent || !read(row, sent, static_cast<std::size_t>(counts.columns))) return tbNotAvailable;
    if (sent < static_cast<std::size_t>(counts.keyColumns)) return tbNotAvailable;
    return opened->update(given().first(static_cast<std::size_t>(counts.keyColumns)), static_cast<int>(column),
                          values[column]);
}

// Who may do what on this server is no agent's business. The name is that of the open table, not the one in the verb.
static bool isRefused(TableOp operation, std::string_view name)
{
    const bool removes = operation == TableOp::remove;
    const bool writes = removes || operation == TableOp::insert || operation == TableOp::update;
    // Tables whose names end this way can still be read. The volume status table takes inserts and
    // updates, but no removal.
    return (writes && name.ends_with("Administrators")) || (removes && name == "AS.Volume.Status");
}

TbRc TableOperation::perform(const std::string& name)
{
    const tbHandle::Counts counts = opened->counts();
    const auto keys = static_cast<std::size_t>(counts.keyColumns);
    const auto wanted = static_cast<TableOp>(verb[operation]);
    if (isRefused(wanted, name)) return tbNotAvailable;
    switch (wanted) {
    case TableOp::attributes:
        tell(counts);
        return tbOk;
    case TableOp::closeScan:
        return tbOk; // lives until the transaction ends
    case TableOp::insert:
        // The agent may send fewer columns than the table has, but not more.
        if (verb[row].empty() || !read(row, verb[columns], static_cast<std::size_t>(counts.columns)))
            return tbNotAvailable;
        return opened->insert(given());
    case TableOp::update:
        return update();
    case TableOp::remove:
        if (verb[row].empty() || !read(row, keys, keys)) return tbNotAvailable;
        // A batch returns no rows, so there the removed row is not asked for.
        return opened->remove(given(), wantsRow ? &fetched : nullptr);
    case TableOp::fetch:
        // An exact match takes all key columns and ignores the verb's count, which the three
        // searches below use.
        return fetch(tbHandle::Match::exact, keys);
    case TableOp::abbreviated:
        return fetch(tbHandle::Match::abbreviated, verb[count]);
    case TableOp::floor:
        return fetch(tbHandle::Match::floor, verb[count]);
    case TableOp::ceiling:
        return fetch(tbHandle::Match::ceiling, verb[count]);
    case TableOp::bounds:
        return setBounds();
    case TableOp::next:
        // Nothing is read from the verb for this step or the one back; the handle alone determines
        // which row comes.
        return opened->next(fetched);
    case TableOp::previous:
        return opened->previous(fetched);
    default:
        return tbNotAvailable;
    }
}

TbRc TableOperation::run(const StaTxn& txn)
{
    const auto wanted = static_cast<TableOp>(verb[operation]);
    if (!txn) return tbNotAvailable;
    StaTables tables(txn);
    // There is no handle to look up yet. Both kinds of opening are treated alike.
    if (wanted == TableOp::open || wanted == TableOp::openScan) return open(txn, tables);
    const StaTable* const found = tables.find(verb[handle]);
    const std::string_view meant = verb[table]; // some operations name none
    // The handle must be known to this transaction, and a name sent along must be that of the
    // table behind it. Otherwise a mixed-up handle would change another table.
    if (!found || (!meant.empty() && meant != found->name)) return tbNotAvailable;
    opened = found->handle;
    return perform(found->name);
}

// ---- One operation -------------------------------------------------------------------------------------------------

static bool sendRow(SESSDESC& sess, const Verb& asked, const tbRow& found)
{
    std::byte encoded[longestSentRow];
    const int size = tbNetEncodeCols(found, encoded);
    if (size < 0) {
        // The verb already bears tbOk from the caller. It must be overwritten, or the agent would
        // take an answer without a row for a success.
        write(asked, rc, static_cast<std::uint32_t>(tbNotAvailable));
        return SmSendVerb(sess, asked.bytes()) == 0;
    }
    VerbBuilder answer(VB_TbOp);
    answer.set(txnIndex, asked[txnIndex])
        .set(handle, asked[handle])
        .set(operation, asked[operation])
        .set(table, asked[table])
        .set(columns, static_cast<std::uint16_t>(found.size()))
        .set(keyColumns, asked[keyColumns])
        .set(partColumns, asked[partColumns])
        .set(count, asked[count])
        .set(row, std::span<const std::byte>(encoded, static_cast<std::size_t>(size)));
    return SmSendVerb(sess, answer) == 0;
}

bool DoTableOperation(SESSDESC& sess, const Verb& verb)
{
    TableOperation operation(verb, true);
    // The temporary StaTxn ends with this statement, before anything is sent. The row stays
    // usable, as it is held in `operation`.
    const TbRc result = operation.run(StaTxn(sess.id, verb[txnIndex])); // its use of the transaction is over now
    write(verb, rc, static_cast<std::uint32_t>(result));
    if (result == tbOk && operation.hasRow()) return sendRow(sess, verb, operation.found());
    return SmSendVerb(sess, verb.bytes()) == 0;
}

// ---- Many at once --------------------------------------------------------------------------------------------------

static constexpr std::size_t operationSize = 70; // without its texts; so much of it is answered

// The next verb of the batch; none: what follows is no sound operation.
static Verb takeVerb(SESSDESC& sess, std::span<std::byte>& rest)
{
    if (rest.size() < operationSize) return {};
    const std::size_t size = verbReadHeader(rest.data()).size;
    // A smaller size would let the result be written beyond the verb, and runBatch() could not
    // take its first 70 bytes. A larger one would reach beyond the batch.
    if (size < operationSize || size > rest.size()) return {};
    const Verb verb(rest.first(size));
    rest = rest.subspan(size);
    return verb.code() == VB_TbOp && SmIsValidVerbEx(sess, verb, false) ? verb : Verb();
}

// One failure spoils the transaction: its agent has gone on as if the change were made.
static TbRc runQueued(const StaTxn& txn, const Verb& verb)
{
    TableOperation operation(verb, false);
    const TbRc result = operation.run(txn);
    write(verb, rc, static_cast<std::uint32_t>(result));
    if (result != tbOk && txn) tmCondemn(txn);
    return result;
}

// False: the batch is damaged; what stands before that place has been done.
static bool runBatch(SESSDESC& sess, const Verb& batch, VerbBuilder& answer)
{
    std::span<std::byte> rest = batch[vb::TbBatchOp::verbs];
    TbRc worst = tbOk;
    StaTxn txn;
    for (int left = batch[vb::TbBatchOp::count]; left > 0; left--) {
        const Verb verb = takeVerb(sess, rest);
        if (!verb) {
            // Earlier operations may have changed tables already, so the transaction in use at
            // this point must not be committed.
            if (txn) tmCondemn(txn);
            return false;
        }
        // Neighbouring operations of one transaction share its StaTxn: the indexes 5, 5, 7 fetch
        // two, not three.
        if (!txn.is(verb[txnIndex])) txn = StaTxn(sess.id, verb[txnIndex]);
        worst = std::max(worst, runQueued(txn, verb));
        // Must follow runQueued(), which writes the result into these bytes.
        answer.set(vb::TbBatchOp::verbs, verb.bytes().first(operationSize));
    }
    answer.set(vb::TbBatchOp::count, batch[vb::TbBatchOp::count]).set(vb::TbBatchOp::rc, worst);
    // Bytes behind the last counted operation also make the batch damaged, although all its
    // operations have been done.
    return rest.empty();
}

bool DoDatabaseBatch(SESSDESC& sess, const Verb& batch)
{
    constexpr std::uint16_t version = 2;
    enum : std::uint16_t { operations = 0, inventoryChanges = 1 }; // fixed: sent
    const std::uint16_t type = batch[vb::TbBatchOp::batchType];
    VerbBuilder results(VB_TbBatchOp), failure(VB_TbBatchOp);
    failure.set(vb::TbBatchOp::rc, tbNotAvailable); // none was done, as far as the agent knows
    if (type == inventoryChanges)
        failure.set(vb::TbBatchOp::count, batch[vb::TbBatchOp::count])
            .set(vb::TbBatchOp::rc, DoInventoryOp(sess, batch));
    // runBatch() runs only for a batch of operations. If it fails, the results gathered so far are
    // dropped and `failure` is sent. A type that is neither of the two gets `failure` too, with
    // tbNotAvailable.
    VerbBuilder& answer = type == operations && runBatch(sess, batch, results) ? results : failure;
    answer.set(vb::TbBatchOp::version, version).set(vb::TbBatchOp::batchType, type);
    return SmSendVerb(sess, answer) == 0;
}
