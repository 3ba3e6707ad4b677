// Archives, backup sets and space-managed files as SQL tables.
#include "admin/sql/sqlnoderows.h"
#include "admin/sqltables.h"
#include "db/icvolhist.h"
#include "inventory/imlongname.h"
#include "inventory/imobjectset.h"
#include "kernel/convert.h"
#include "policy/pmset.h"

using Archive = SqlFsRow<ArchiveObject>;
using File = SqlFsRow<SpaceManagedObject>;

// ---- Values --------------------------------------------------------------------------------------------------------

static constexpr std::pair<ImObject, int> typeNumbers[] = {{ImObject::directory, 0},
                                                           {ImObject::file, 1},
                                                           {ImObject::image, 2},
                                                           {ImObject::objectSet, 3},
                                                           {ImObject::objectSetDifference, 3}};

static SqlOrdinal typeOf(const Archive& archive)
{
    static constexpr int unknown = 10;
    // Both kinds of backup sets give 3 here; a type that is not in the list gives 10.
    for (const auto& [type, number] : typeNumbers)
        if (type == archive.type) return {number};
    return {unknown};
}

static SqlOrdinal stateOf(const File& file)
{
    // A state other than active and inactive falls to 2. The numbers must agree with fileKey,
    // which turns them back into a key.
    return {file.state == ImState::active ? 0 : file.state == ImState::inactive ? 1 : 2};
}

static StoredNames namesOf(const Archive& archive, SqlMore& more)
{
    StoredNames names{archive.high, archive.low};
    // The fetch works on the copy in names, so the row itself stays as stored. A failure is only
    // noted for the query, and the names are returned all the same. HL_NAME and LL_NAME each call
    // this function, so a query for both fetches twice per row.
    if (imFetchLongName(more.txn, archive.node, archive.fs, names.high, names.low) != imOk) more.hasFailed = true;
    return names;
}

template <typename Row> static std::string classOf(const Row& row, SqlMore& more)
{
    return pmGetMcName(more.txn, row.managementClass);
}

// ---- Start of a scan -----------------------------------------------------------------------------------------------

static std::vector<TbColValue> archiveKey(std::span<const SqlValue> columns, std::string&)
{
    // The reverse of typeOf, giving the stored type from which a scan can start. The first match
    // wins, so 3 leads to objectSet and not to objectSetDifference; their order in typeNumbers
    // matters. A number without a type, such as 10, gives an empty key, which narrows nothing.
    for (const auto& [type, number] : typeNumbers)
        if (number == columns[0].ordinal()) return {tbfield::get(type)};
    return {};
}

static std::vector<TbColValue> fileKey(std::span<const SqlValue> columns, std::string& externalId)
{
    // The key holds the number of the column STATE plus 1: active is 0 in the table and 1 in the
    // key.
    std::vector<TbColValue> key{static_cast<std::uint8_t>(columns[0].ordinal() + 1)};
    // The decoded id goes into the string of the caller, which outlives this call. Text that is
    // not valid hexadecimal is dropped, and the key then consists of the state alone.
    if (columns.size() > 1 && strFromHex(columns[1].text(), externalId)) key.emplace_back(externalId);
    return key;
}

// ---- Backup sets ---------------------------------------------------------------------------------------------------

namespace
{
// Joins two scans: the outer one walks the nodes, the inner one the objects of the current node in
// the file space imObjectSetFs. isInNode tells whether the inner scan is positioned.
class SetReader final : public SqlReader<Archive>
{
public:
    explicit SetReader(TmTxnDesc* txn) : nodes(nodeDirectory), stored(txn, archiveObjects) {}
    int reset(const SqlFrom& from) override
    {
        // Drops the inner scan of an earlier run, so that the next call begins with a node from
        // the newly positioned outer scan.
        isInNode = false;
        return nodes.reset(from);
    }
    int next(const Archive*& found) override
    {
        for (;;) {
            const ArchiveObject* set = nullptr;
            // Without a current node this acts as if the inner scan had ended, so the first node
            // and each later one are fetched by the same path below.
            const int rc = isInNode ? stored.next(set) : int{sqlEnd};
            if (rc == sqlOk) {
                // Only the stored part is overwritten; the node name set when the node was entered
                // must stay. The caller gets a pointer to this one member, whose contents last
                // until the next call.
                static_cast<ArchiveObject&>(row) = *set;
                found = &row;
                return sqlOk;
            }
            // Only the end of the inner scan leads on to the next node; an error ends the query.
            if (rc != sqlEnd) return rc;
            const Node* node;
            // The end of the nodes is a nonzero result as well and so becomes the end of the whole
            // scan.
            if (const int failed = nodes.next(node)) return failed;
            row.nodeName = node->name;
            // The same partial key serves as lower and upper bound, which limits the scan to this
            // node and file space. A node without backup sets ends it at once, and the loop moves
            // on to the next node.
            const TbColValue key[] = {node->id, imObjectSetFs};
            if (const int failed = stored.reset(TbBounds{key, key})) return failed;
            isInNode = true;
        }
    }

private:
    SqlDirectoryReader<Node> nodes;
    SqlTableReader<ArchiveObject> stored;
    Archive row;
    bool isInNode = false;
};
} // namespace

static SqlOrdinal setTypeOf(const Archive& set)
{
    // These numbers are not those of typeNumbers: a difference set is 15 here but 3 in ARCHIVES,
    // so the two TYPE columns cannot be compared.
    enum { full = 3, unknown = 10, difference = 15 };
    return {set.type == ImObject::objectSet ? full : set.type == ImObject::objectSetDifference ? difference : unknown};
}

static const char* dataTypeOf(const Archive& set) // the words of WHEREDATATYPE
{
    static constexpr const char* names[] = {"FILE", "IMAGE", "APPL"};
    // The stored number counts from 1, and a missing one is taken as 1, FILE. 2 gives IMAGE, while
    // 0 and 4 give UNKNOWN without touching the array.
    const std::size_t type = set.setData.value_or(1);
    return type >= 1 && type <= std::size(names) ? names[type - 1] : "UNKNOWN";
}

static std::string daysOf(const Archive& set)
{
    const std::uint32_t days = set.setDays.value_or(0);
    // A set without a stored period shows 0, not NOLIMIT; only the special value imKeepSetForever
    // does that.
    return days == imKeepSetForever ? "NOLIMIT" : std::to_string(days);
}

static std::string deviceClassOf(const Archive& set, SqlMore& more)
{
    // The volume history is searched by the retention number, or by the object's own id where that
    // is null. The 64-bit number is passed in two halves: 4294967301 becomes 1 and 5.
    const std::uint64_t container = set.retention.isNull() ? set.id : set.retention.number();
    VolHistRow volume;
    const TbRc rc =
        volumeHistory.first(more.txn, volume, set.setTime.value_or(0), VolHistType::backupSet,
                            static_cast<std::uint32_t>(container >> 32), static_cast<std::uint32_t>(container));
    // A set without an entry in the volume history is no error; any other nonzero result marks the
    // query as failed.
    if (rc && rc != tbNotFound) more.hasFailed = true;
    return volume.deviceClass;
}

// ---- The tables ----------------------------------------------------------------------------------------------------

int sqlDeclareArchives(SqlDb& db)
{
    static const SqlRecords<Archive> archives{
        "ARCHIVES",
        [](TmTxnDesc* txn) {
            // The 3 is the number of leading columns before those handed to archiveKey, so its
            // first column is TYPE. Moving or inserting a column among the first four would break
            // the start of a scan.
            return std::make_unique<SqlFsRowReader<ArchiveObject>>(txn, archiveObjects, 3, archiveKey);
        },
        {{"NODE_NAME", &Archive::nodeName},
         {"FILESPACE_NAME", &Archive::fsName},
         {"FILESPACE_ID", &ArchiveObject::fs},
         {"TYPE", typeOf},
         {"HL_NAME", [](const Archive& one, SqlMore& more) { return outDisplayName(namesOf(one, more).high); }},
         {"LL_NAME", [](const Archive& one, SqlMore& more) { return outDisplayName(namesOf(one, more).low); }},
         {"OBJECT_ID", &ArchiveObject::id},
         {"ARCHIVE_DATE", &ArchiveObject::inserted},
         {"OWNER", &ArchiveObject::owner},
         {"DESCRIPTION", [](const Archive& one) { return outDisplayName(one.description); }},
         {"CLASS_NAME", classOf<Archive>}}};
    static const SqlRecords<File> files{"SPACEMGFILES",
                                        [](TmTxnDesc* txn) {
                                            // Here two columns precede the key, so fileKey gets
                                            // STATE first and EXTOBJID second; both must keep
                                            // their places.
                                            return std::make_unique<SqlFsRowReader<SpaceManagedObject>>(
                                                txn, spaceManagedObjects, 2, fileKey);
                                        },
                                        {{"NODE_NAME", &File::nodeName},
                                         {"FILESPACE_NAME", &File::fsName},
                                         {"STATE", stateOf},
                                         {"EXTOBJID", [](const File& file) { return strToHex(file.externalId); }},
                                         {"OBJID", &SpaceManagedObject::id},
                                         {"FILE_NAME", [](const File& file) { return outDisplayName(file.name); }},
                                         {"INSERT_DATE", &SpaceManagedObject::inserted},
                                         {"DELETE_DATE", &SpaceManagedObject::deleted},
                                         {"CLASS_NAME", classOf<File>}}};
    // Uses the row type of ARCHIVES with a reader of its own. SetReader fills in the node name but
    // no file space name, so no column here may use fsName.
    static const SqlRecords<Archive> sets{
        "BACKUPSETS",
        [](TmTxnDesc* txn) { return std::make_unique<SetReader>(txn); },
        {{"NODE_NAME", &Archive::nodeName},
         {"BACKUPSET_NAME", [](const Archive& set) { return outDisplayName(set.high); }},
         {"OBJECT_ID", &ArchiveObject::id},
         {"DATE_TIME", &ArchiveObject::inserted},
         {"RETENTION", daysOf},
         {"DESCRIPTION", [](const Archive& set) { return outDisplayName(set.description); }},
         {"DEVCLASS", deviceClassOf},
         {"TYPE", setTypeOf},
         {"TOC_EXISTS", [](const Archive& set) { return set.attribute.value_or(0) != 0; }},
         {"DATATYPE", dataTypeOf}}};
    return sqlDeclareAll(db, archives, files, sets);
}
