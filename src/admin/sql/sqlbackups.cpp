// Backups as an SQL table. They are stored in the order of filespace ids, but shown in the order of filespace names.
#include <algorithm>
#include <map>

#include "accounts/accounts.h"
#include "admin/sqlcatalog.h"
#include "admin/sqltables.h"
#include "inventory/imbackuprows.h"
#include "kernel/unicode.h"
#include "output/displayname.h"
#include "policy/pmset.h"

// ---- Types ---------------------------------------------------------------------------------------------------------

namespace
{
// Shows backup objects as rows sorted by node, displayed filespace name, state and type, although
// the inventory keeps them by filespace id. BackupReader walks the nodes, and plan() sorts the
// filespaces of a node by displayed name and lists one inventory range for each combination of
// state, type and filespace. next() reads the open range to its end and lets openNext() open the
// following one, so the order of the rows comes from the order of the ranges and no rows are
// sorted. reset() has to precede next(), because it sets the limits and the start that the other
// methods apply.
struct ShownType { // `ordinal`: the type's place in the list OBJECT_TYPE in sqltables.tsv
    int ordinal;
    ImObject type;
};
} // namespace
// Two types share this ordinal. Their entries are adjacent in the list, so the ranges still come
// in ascending order.
static constexpr int unknownType = 10;
// Has to stay in ascending order of ordinals, because planName() creates the ranges in this order
// and isBeforeFirst() compares ordinals. Ordinal 3 has no entry. Objects of a type that is not
// listed get no range and so do not appear as rows.
static constexpr ShownType shownTypes[] = {
    {0, ImObject::directory},
    {1, ImObject::file},
    {2, ImObject::image},
    {4, ImObject::imageBase},
    {5, ImObject::imageDelta},
    {6, ImObject::imageBaseExtents},
    {7, ImObject::imageBaseData},
    {8, ImObject::imageDeltaExtents},
    {9, ImObject::imageDeltaData},
    {unknownType, ImObject::fileDelta},
    {unknownType, ImObject::fileBase},
    {11, ImObject::groupBase},
    {12, ImObject::groupDifference},
    {13, ImObject::groupList},
    {14, ImObject::tableOfContents},
};
static constexpr int stateOrdinal(ImState state) { return state == ImState::active ? 0 : 1; }

// ---- Rows ----------------------------------------------------------------------------------------------------------

namespace
{
// Positions in the column list of sqlDeclareBackups(), counted from 0: HL_NAME is the sixth
// column, hence 5. A column inserted before one of these shifts its number.
enum Column { highName = 5, lowName = 6, objectId = 7, owner = 10 }; // columns whose limits the scan can check

// Asks for the name of a class when its id first occurs and keeps the answer, even an empty one,
// as long as the reader exists.
class ClassNames
{
public:
    explicit ClassNames(TmTxnDesc* txn) : txn(txn) {}
    const std::string& operator[](std::uint32_t id)
    {
        const auto [at, isNew] = names.try_emplace(id);
        if (isNew) at->second = pmGetMcName(txn, id);
        return at->second;
    }

private:
    TmTxnDesc* const txn;
    std::map<std::uint32_t, std::string> names;
};

struct NamedFs {
    std::string name; // as displayed
    std::uint32_t id;
    bool isUnicode; // the names of its objects are stored in Unicode
    // Compares the members in the order of their declaration. The sort in plan() relies on `name`
    // being the first; ids decide between equal names.
    auto operator<=>(const NamedFs&) const = default;
};

struct BackupRow {
    std::string nodeName{};
    const NamedFs* fs = nullptr;
    int type = 0; // ShownType::ordinal
    const BackupObject* backup = nullptr;
    std::uint64_t longNameId = 0;
    ClassNames* classes = nullptr;
};

class BackupReader final : public SqlReader<BackupRow>
{
public:
    // The row points to a member of the reader itself, so a reader must stay where it was built.
    explicit BackupReader(TmTxnDesc* txn) : txn(txn), nodes(nodeDirectory), classes(txn) { row.classes = &classes; }

    int reset(const SqlFrom& from) override
    {
        rows.reset();
        ranges.clear();
        at = 0;
        first = {};
        findLimits(from.limits);
        // A key of just the node needs no more than the right start among the nodes. With further
        // parts, isBeforeFirst() skips the ranges of that node that lie before the key.
        if (from.key.size() > 1) {
            first.node = from.key[0].text();
            first.fs = from.key[1].text();
            for (std::size_t i = 2; i < from.key.size(); i++) first.ordinals.push_back(from.key[i].ordinal());
            first.isInclusive = from.isInclusive;
        }
        return nodes.reset(from.inFirst(1));
    }

    int next(const BackupRow*& found) override
    {
        // No reader yet and a range that has ended are treated alike. The nonzero result of
        // openNext() stands for a failure as well as for the end of the nodes, so it is passed on
        // unchanged.
        for (;;) {
            const ImRc rc = rows ? rows->next(row.backup) : imEnd;
            if (rc && rc != imEnd) return sqlTableFailed;
            if (!rc) break;
            if (const int failed = openNext()) return failed;
        }
        row.longNameId = rows->longNameId();
        found = &row;
        return sqlOk;
    }
    // Takes effect when openNext() next builds an ImBackupRows; one that exists already keeps its
    // columns.
    void readOnly(std::uint64_t wanted) override { fields = wanted; }

private:
    struct Range {
        const NamedFs* fs;
        ImState state;
        ShownType type;
    };
    struct Limits { // limits on a column of the inventory
        int column;
        TableValue low, high;
    };
    struct First { // start of the scan, if it is within a node
        std::string node{}, fs{};
        std::vector<int> ordinals{};
        bool isInclusive = true;
    };

    int openNext()
    {
        // A loop, because a node without filespaces, or with nothing behind the start of the scan,
        // leaves the list of ranges empty.
        while (at == ranges.size()) {
            const Node* node;
            if (const int rc = nodes.next(node)) return rc;
            if (const int rc = plan(*node)) return rc;
        }
        const Range& range = ranges[at++];
        if (!rows || row.fs != range.fs) rows.emplace(false, fields);
        row.fs = range.fs;
        row.type = range.type.ordinal;
        // Both ends agree in node, filespace, state and type, and HL_NAME can follow as a fifth
        // part. With HL_NAME from /A to /B, `low` ends with /A and `high` with /B; an open side
        // just has a shorter key.
        std::vector<TbColValue> low{nodeId, range.fs->id, tbfield::get(range.state), tbfield::get(range.type.type)};
        std::vector<TbColValue> high = low;
        // Objects of a Unicode filespace have their names stored in another form than the limits.
        // For these, limits on HL_NAME and LL_NAME are left out, and the scan can return rows
        // outside them.
        if (!range.fs->isUnicode && lowHigh) low.emplace_back(*lowHigh);
        if (!range.fs->isUnicode && highHigh) high.emplace_back(*highHigh);
        std::vector<TbLimits> others;
        for (const Limits& its : limits)
            if (!range.fs->isUnicode || its.column != storedColumn(lowName))
                others.push_back({its.column, its.low.get(), its.high.get()});
        return rows->open(txn, {low, high}, others) != imOk ? int{sqlTableFailed} : int{sqlOk};
    }

    static int storedColumn(int shown)
    {
        return shown == lowName    ? backupObjects.columnOf(&BackupObject::low)
               : shown == objectId ? backupObjects.columnOf(&BackupObject::id)
                                   : backupObjects.columnOf(&BackupObject::owner);
    }

    // A null result means no limit. Stored numbers are unsigned, so a negative limit cannot be
    // expressed and is dropped.
    static TableValue stored(const SqlValue* limit)
    {
        if (!limit) return {};
        if (limit->content() == SqlContent::text) return std::string(limit->text());
        return limit->number() < 0 ? TableValue() : static_cast<std::uint64_t>(limit->number());
    }

    void findLimits(std::span<const SqlLimits> shown)
    {
        limits.clear();
        lowHigh.reset();
        highHigh.reset();
        for (const SqlLimits& its : shown) {
            const TableValue low = stored(its.low), high = stored(its.high);
            if (its.column == highName)
                findHighNames(low, high);
            else
                limits.push_back({storedColumn(its.column), low, high});
        }
    }

    // Long names are shown with "[KVSOBJ:" in front. Limits that can include long names cannot restrict the scan.
    void findHighNames(const TableValue& low, const TableValue& high)
    {
        static constexpr std::string_view ofLongNames = "[KVSOBJ:";
        if (!low.isNull()) lowHigh = low.text();
        if (!high.isNull()) highHigh = high.text();
        // Limits stay if they end before the prefix or begin behind whatever starts with it, as
        // "[L" does. From /A to /B ends before "[" and stays. From /A without an upper end could
        // include long names, so both limits go.
        const bool endsBefore = highHigh && *highHigh < ofLongNames, beginsBehind = lowHigh && *lowHigh > "[L";
        if (endsBefore || beginsBehind) return;
        lowHigh.reset();
        highHigh.reset();
    }

    int plan(const Node& node)
    {
        row.nodeName = node.name;
        nodeId = node.id;
        // The new filespaces can lie at the addresses of the old ones. Without this, openNext()
        // could take a new filespace for the previous one and keep its reader.
        row.fs = nullptr;
        ranges.clear();
        at = 0;
        spaces.clear();
        TbRc rc;
        for (const Filespace& fs : filespaces.scan(txn, rc, node.id))
            spaces.push_back({outDisplayName(fs.name), fs.id, hasUnicodeTag(fs.name)});
        if (rc) return sqlTableFault(rc, filespaces.name);
        std::sort(spaces.begin(), spaces.end());
        for (auto begin = spaces.begin(), end = begin; begin != spaces.end(); begin = end) {
            end = std::find_if(begin, spaces.end(), [begin](const NamedFs& fs) { return fs.name != begin->name; });
            planName({begin, end});
        }
        return sqlOk;
    }

    // Adds the ranges of all filespaces with the same displayed name.
    void planName(std::span<const NamedFs> sameName)
    {
        // The filespace is the innermost loop because state and type come before it in the sort
        // order. If filespaces 3 and 7 are both displayed as X, the active directories of 3 and 7
        // come first, then the active files of 3 and 7.
        for (const ImState state : {ImState::active, ImState::inactive})
            for (const ShownType& type : shownTypes)
                for (const NamedFs& fs : sameName)
                    if (const Range range{&fs, state, type}; !isBeforeFirst(range)) ranges.push_back(range);
    }

    bool isBeforeFirst(const Range& range) const
    {
        if (row.nodeName != first.node) return false;
        if (const int order = range.fs->name.compare(first.fs)) return order < 0;
        // In the order of the key behind the filespace name, which may therefore have at most
        // these two further parts.
        const int ordinals[] = {stateOrdinal(range.state), range.type.ordinal};
        for (std::size_t i = 0; i < first.ordinals.size(); i++)
            if (ordinals[i] != first.ordinals[i]) return ordinals[i] < first.ordinals[i];
        // Reached if the range equals the key as far as the key goes. After an exclusive key of
        // node, filespace, active and file, the scan begins with image.
        return !first.isInclusive;
    }

    TmTxnDesc* const txn;
    SqlDirectoryReader<Node> nodes;
    ClassNames classes;
    First first;
    std::uint32_t nodeId = 0;
    // `ranges` and `row.fs` point into this vector, so it must not change between two calls of
    // plan().
    std::vector<NamedFs> spaces;
    std::optional<std::string> lowHigh, highHigh;
    std::vector<Limits> limits; // on columns other than HL_NAME
    std::vector<Range> ranges;
    std::size_t at = 0; // the next range
    std::uint64_t fields = tbAllColumns;
    std::optional<ImBackupRows> rows;
    BackupRow row;
};
} // namespace

// ---- The table -----------------------------------------------------------------------------------------------------

static std::string shownHigh(const BackupRow& row)
{
    static constexpr std::size_t longestShown = 1995;
    const BackupObject& backup = *row.backup;
    if (!row.longNameId) return outDisplayName(backup.high);
    // Node 4, filespace 2 and long name 731 give "[KVSOBJ:4.2.731]:", which has 17 characters and
    // leaves 1978 of 1995 for the name.
    const std::string prefix = "[KVSOBJ:" + std::to_string(backup.node) + "." + std::to_string(backup.fs) + "." +
                               std::to_string(row.longNameId) + "]:";
    std::string shown;
    (void)setDisplayName(nullptr, backup.node, backup.fs, {backup.high}, longestShown - prefix.size(), "", shown);
    return prefix + outDisplayName(shown);
}

int sqlDeclareBackups(SqlDb& db)
{
    using B = const BackupRow&;
    // Names the inventory columns that an SQL column needs, for the mask that readOnly() receives.
    // Columns with 0 take their value from the reader's own members of the row.
    const auto reads = [](auto... fields) { return backupObjects.bitsOf(fields...); };
    static const SqlRecords<BackupRow> backups{
        "BACKUPS",
        [](TmTxnDesc* txn) { return std::make_unique<BackupReader>(txn); },
        {{"NODE_NAME", &BackupRow::nodeName, 0},
         {"FILESPACE_NAME", [](B row) { return row.fs->name; }, 0},
         {"FILESPACE_ID", [](B row) { return row.fs->id; }, 0},
         {"STATE", [](B row) { return SqlOrdinal{stateOrdinal(row.backup->state)}; }, reads(&BackupObject::state)},
         {"TYPE", [](B row) { return SqlOrdinal{row.type}; }, 0},
         {"HL_NAME", shownHigh, reads(&BackupObject::high)},
         {"LL_NAME", [](B row) { return outDisplayName(row.backup->low); }, reads(&BackupObject::low)},
         {"OBJECT_ID", [](B row) { return row.backup->id; }, reads(&BackupObject::id)},
         {"BACKUP_DATE", [](B row) { return row.backup->inserted; }, reads(&BackupObject::inserted)},
         {"DEACTIVATE_DATE", [](B row) { return row.backup->deactivated; }, reads(&BackupObject::deactivated)},
         {"OWNER", [](B row) { return row.backup->owner; }, reads(&BackupObject::owner)},
         {"CLASS_NAME", [](B row) { return (*row.classes)[row.backup->managementClass]; },
          reads(&BackupObject::managementClass)}},
        {highName, lowName, objectId, owner}};
    return sqlDeclareAll(db, backups);
}
