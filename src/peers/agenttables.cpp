// Runs the operations of storage agents on the server's tables.
#include <algorithm>
#include <array>
#include <map>

#include "accounts/settings.h"
#include "output/trace.h"
#include "peers/agentdatabase_private.h"
#include "peers/agenttxns.h"
#include "peers/library.h"
#include "session/tableop.h"
#include "session/verbs/verbcheck.h"

using namespace vb::TbOp;

// ---- Rights of agents ----------------------------------------------------------------------------------------------

namespace
{
struct OpenTable {
    std::vector<std::size_t> columns{}; // the columns that agents may update
    bool isWhole = false;               // agents may also insert and delete rows, and update all columns
};
} // namespace
using OpenTables = std::map<std::string, OpenTable, std::less<>>;

// The tables that agents need for their work.
static OpenTables& openTables() // changes only while components start
{
    static const std::vector<std::size_t> ofNodes{17, 21, 22, 23, 24, 25, 26, 27}; // fixed; columns of `nodes`
    static OpenTables tables{{"Administrative.Attributes", {}},
                             {"Administrators", {}},
                             {"Analyst.Administrators", {}},
                             {"Client.Administrators", {}},
                             {"Client.Eventrules", {}},
                             {"Extended.Attrs", {}},
                             {"Filespaces", {}},
                             {"NA.DataMover", {}},
                             {"NA.Path", {}},
                             {"Nodes", {ofNodes}},
                             {"Operator.Administrators", {}},
                             {"Policy.Administrators", {}},
                             {"Policy.Domain.Members", {}},
                             {"Server.Connect", {}},
                             {"Server.Connect.Info", {}},
                             {"Server.Eventrules", {}},
                             {"Server.Group", {}},
                             {"Server.Group.Assocation", {}},
                             {"Storage.Administrators", {}},
                             {"System.Administrators", {}}};
    return tables;
}

void peerOpenToAgents(const std::string& table) { openTables()[table].isWhole = true; }

static bool mayChange(TableOp operation, const std::string& name, std::size_t column)
{
    const OpenTable& open = openTables()[name];
    const bool isUpdate = operation == TableOp::update;
    if (open.isWhole || (!isUpdate && operation != TableOp::insert && operation != TableOp::remove)) return true;
    return isUpdate && std::find(open.columns.begin(), open.columns.end(), column) != open.columns.end();
}

// ---- An operation ---------------------------------------------------------------------------------------------------

namespace
{
class TableOperation
{
public:
    TableOperation(const Verb& verb, bool wantsRow) : verb(verb), wantsRow(wantsRow) {}

    TbRc run(const StaTxn& txn);
    bool hasRow() const { return fetched.size() > 0; }
    const TbRow& found() const { return fetched; }
    const std::string& tableName() const { return name; }

private:
    TbRc open(TmTxnDesc* txn, StaTables& tables);
    TbRc perform();
    TbRc fetch(TbHandle::Match match, std::size_t keyColumnsGiven);
    TbRc setBounds();
    TbRc update();
    bool read(VerbBlock field, std::size_t columnCount, std::size_t most);
    TbColumns given() const { return {values.data(), valueCount}; }
    std::size_t columnsOfTable() const { return static_cast<std::size_t>(opened->counts().columns); }
    std::size_t keyColumnsOfTable() const { return static_cast<std::size_t>(opened->counts().keyColumns); }
    void tell(const TbHandle::Counts& counts);

    const Verb& verb;
    const bool wantsRow;
    std::string name;
    TbHandle* opened = nullptr;
    TbRow fetched;

    // Columns that the agent has sent.
    std::array<TbColValue, 2 * tbMaxColumns> values;
    std::size_t valueCount = 0;
    std::array<char, 2 * longestSentRow> texts;
    std::size_t textSize = 0;
};
} // namespace

template <typename T> static void write(const Verb& verb, VerbNumber<T> field, T value)
{
    bytes::store(verb.bytes().data() + field.offset, bytes::big(value));
}

static void writeResult(const Verb& verb, TbRc result) { write(verb, rc, static_cast<std::uint32_t>(result)); }

void TableOperation::tell(const TbHandle::Counts& counts)
{
    write(verb, columns, static_cast<std::uint16_t>(counts.columns));
    write(verb, keyColumns, static_cast<std::uint16_t>(counts.keyColumns));
    write(verb, partColumns, static_cast<std::uint16_t>(counts.partitionColumns));
}

// Decodes the columns in the field, and appends them to `values`.
bool TableOperation::read(VerbBlock field, std::size_t columnCount, std::size_t most)
{
    const std::span<std::byte> sent = verb[field];
    if (columnCount > most) return false;
    const std::span<TbColValue> to = std::span(values).subspan(valueCount, columnCount);
    const int size = tbNetDecodeCols(sent, to, std::span(texts).subspan(textSize));
    if (size < 0) return false;
    valueCount += columnCount;
    textSize += static_cast<std::size_t>(size);
    return true;
}

TbRc TableOperation::open(TmTxnDesc* txn, StaTables& tables)
{
    const std::string name(verb[table]);
    if (const TbRc rc = tbOpen(txn, name, opened)) return rc;
    if (!openTables().contains(name)) return tbNotAvailable;
    write(verb, handle, tables.add({opened, name}));
    tell(opened->counts());
    return tbOk;
}

TbRc TableOperation::fetch(TbHandle::Match match, std::size_t keyColumnsGiven)
{
    if (verb[row].empty() || !read(row, keyColumnsGiven, keyColumnsOfTable())) return tbNotAvailable;
    return opened->fetch(match, given(), fetched);
}

TbRc TableOperation::setBounds()
{
    const std::size_t lowCount = verb[count], most = keyColumnsOfTable();
    if (!read(row, lowCount, most) || !read(row2, verb[highCount], most)) return tbNotAvailable;
    return opened->bounds(
        {given().first(lowCount), given().subspan(lowCount), verb[lowExclusive] != 0, verb[highExclusive] != 0});
}

TbRc TableOperation::update()
{
    const std::size_t column = verb[count], sent = verb[columns], keys = keyColumnsOfTable();
    if (column >= sent || sent < keys || !read(row, sent, columnsOfTable())) return tbNotAvailable;
    return tbUpdate(*opened, given().first(keys), static_cast<int>(column), values[column]);
}

TbRc TableOperation::perform()
{
    const std::size_t keys = keyColumnsOfTable();
    const auto wanted = static_cast<TableOp>(verb[operation]);
    if (!mayChange(wanted, name, verb[count])) return tbNotAvailable;
    switch (wanted) {
    case TableOp::attributes:
        tell(opened->counts());
        return tbOk;
    case TableOp::closeScan:
        return tbOk; // the scan stays open until the transaction ends
    case TableOp::insert:
        if (verb[row].empty() || !read(row, verb[columns], columnsOfTable())) return tbNotAvailable;
        return opened->insert(given());
    case TableOp::update:
        return update();
    case TableOp::remove:
        if (verb[row].empty() || !read(row, keys, keys)) return tbNotAvailable;
        return opened->remove(given(), wantsRow ? &fetched : nullptr);
    case TableOp::fetch:
        return fetch(TbHandle::Match::exact, keys);
    case TableOp::abbreviated:
        return fetch(TbHandle::Match::abbreviated, verb[count]);
    case TableOp::floor:
        return fetch(TbHandle::Match::floor, verb[count]);
    case TableOp::ceiling:
        return fetch(TbHandle::Match::ceiling, verb[count]);
    case TableOp::bounds:
        return setBounds();
    case TableOp::next:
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
    if (wanted == TableOp::open || wanted == TableOp::openScan) return open(txn, tables);
    const StaTable* const found = tables.find(verb[handle]);
    const std::string_view meant = verb[table]; // some operations name no table
    if (!found || (!meant.empty() && meant != found->name)) return tbNotAvailable;
    opened = found->handle;
    name = found->name;
    return perform();
}

// ---- One operation -------------------------------------------------------------------------------------------------

static constexpr std::size_t passwordColumn = 4, cipherColumn = 14; // of "Server.Connect"

// The password in a server's row, enciphered with a key that agents know. Agents sign on at library managers, and get
// only the passwords of these servers.
static StoredPassword forAgent(TbColumns server)
{
    const std::string_view name = server[0].text();
    if (!libraryIsManager(name)) return {};
    AdmSecret clear;
    StoredPassword stored{std::string(server[passwordColumn].text()),
                          static_cast<std::uint8_t>(server[cipherColumn].number())};
    const std::uint32_t seed = admNameSum(name);
    if (admDecryptPassword(stored, seed, clear.text) != admOk ||
        admEncryptPassword(clear.text, seed, stored, true) != admOk)
        return {};
    return stored;
}

// Encodes a row for the agent, without what must not leave the server.
static int encode(std::string_view table, const TbRow& found, std::span<std::byte> encoded)
{
    std::vector<TbColValue> columns = found.columns;
    StoredPassword password;
    for (std::size_t i = 0; i < columns.size(); i++)
        if (tbIsHidden(table, static_cast<int>(i))) columns[i] = {};
    if (table == "Server.Connect") {
        password = forAgent(found);
        columns[passwordColumn] = password.bytes;
        columns[cipherColumn] = password.cipher;
    }
    return tbNetEncodeCols(columns, encoded);
}

static bool sendRow(SmSession& sess, const Verb& asked, std::string_view name, const TbRow& found)
{
    std::byte encoded[longestSentRow];
    const int size = encode(name, found, encoded);
    if (size < 0) {
        writeResult(asked, tbNotAvailable);
        return smSendVerb(sess, asked.bytes());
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
    return smSendVerb(sess, answer);
}

bool doTableOperation(SmSession& sess, const Verb& verb)
{
    TableOperation operation(verb, true);
    const TbRc result = operation.run(StaTxn(sess.id, verb[txnIndex]));
    writeResult(verb, result);
    if (result == tbOk && operation.hasRow()) return sendRow(sess, verb, operation.tableName(), operation.found());
    return smSendVerb(sess, verb.bytes());
}

// ---- Many at once --------------------------------------------------------------------------------------------------

static constexpr std::size_t operationSize = 70; // of a verb without its texts

// The next verb of the batch; none: the rest of the batch is damaged.
static Verb takeVerb(SmSession& sess, std::span<std::byte>& rest)
{
    if (rest.size() < operationSize) return {};
    const std::size_t size = verbReadHeader(rest.data()).size;
    if (size < operationSize || size > rest.size()) return {};
    const Verb verb(rest.first(size));
    rest = rest.subspan(size);
    return verb.code() == VB_TbOp && smIsValidVerbEx(sess, verb, false) ? verb : Verb();
}

// Runs a queued operation. If it fails, the transaction can only be undone.
static TbRc runQueued(const StaTxn& txn, const Verb& verb)
{
    TableOperation operation(verb, false);
    const TbRc result = operation.run(txn);
    writeResult(verb, result);
    if (result != tbOk && txn) tmCondemn(txn);
    return result;
}

// Runs the operations of a batch. False: the batch is damaged.
static bool runBatch(SmSession& sess, const Verb& batch, VerbBuilder& answer)
{
    std::span<std::byte> rest = batch[vb::TbBatchOp::verbs];
    TbRc worst = tbOk;
    StaTxn txn;
    for (int left = batch[vb::TbBatchOp::count]; left > 0; left--) {
        const Verb verb = takeVerb(sess, rest);
        if (!verb) {
            if (txn) tmCondemn(txn);
            return false;
        }
        if (!txn.is(verb[txnIndex])) txn = StaTxn(sess.id, verb[txnIndex]);
        worst = std::max(worst, runQueued(txn, verb));
        answer.set(vb::TbBatchOp::verbs, verb.bytes().first(operationSize));
    }
    answer.set(vb::TbBatchOp::count, batch[vb::TbBatchOp::count]).set(vb::TbBatchOp::rc, worst);
    return rest.empty();
}

bool doDatabaseBatch(SmSession& sess, const Verb& batch)
{
    constexpr std::uint16_t version = 2;
    enum : std::uint16_t { operations = 0, inventoryChanges = 1 }; // fixed: sent
    const std::uint16_t type = batch[vb::TbBatchOp::batchType];
    VerbBuilder results(VB_TbBatchOp), failure(VB_TbBatchOp);
    failure.set(vb::TbBatchOp::rc, tbNotAvailable);
    if (type == inventoryChanges)
        failure.set(vb::TbBatchOp::count, batch[vb::TbBatchOp::count])
            .set(vb::TbBatchOp::rc, doInventoryOp(sess, batch));
    VerbBuilder& answer = type == operations && runBatch(sess, batch, results) ? results : failure;
    answer.set(vb::TbBatchOp::version, version).set(vb::TbBatchOp::batchType, type);
    return smSendVerb(sess, answer);
}
