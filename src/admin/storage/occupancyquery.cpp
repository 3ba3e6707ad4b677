// The space that the nodes' data takes in each pool, and the volumes that hold it: QUERY OCCUPANCY, QUERY VOLUMEUSAGE,
// and the tables OCCUPANCY and VOLUMEUSAGE.
#include <algorithm>
#include <set>

#include "admin/admquery.h"
#include "admin/fsnames.h"
#include "admin/sqlcatalog.h"
#include "admin/sqltables.h"
#include "admin/storage/storagecommands.h"
#include "bitfile/bfquery.h"
#include "command/names.h"
#include "kernel/convert.h"
#include "kernel/options.h"
#include "messages/admin.h"
#include "messages/bitfile.h"
#include "messages/output.h"
#include "output/displayname.h"

namespace
{
struct Share { // a node's data of one kind, of one filespace, in one pool
    std::string node{}, filespace{}, pool{};
    std::uint32_t fs = 0;
    ImCopy copy = ImCopy::any;
    BfOccupancy space{};
    std::string volume{}; // only in rows for single volumes
};
struct Wanted {
    AdmFsNames filespaces{};
    ImCopy copy = ImCopy::any;
    std::map<std::int32_t, std::string> pools{};
};
} // namespace

static TbRc readPools(TmTxnDesc* txn, const std::string& pool, const std::string& deviceClass, Wanted& wanted)
{
    const AdmNames pools = admNames(pool), classes = admNames(deviceClass);
    TbRc rc;
    for (const StoragePool& row : storagePools.scan(txn, rc))
        if (pools.fits(row.name) && (deviceClass == "*" || classes.fits(ssClassName(txn, row.classId))))
            wanted.pools[row.id] = row.name;
    return rc;
}

static AdmAnswer readShares(TmTxnDesc* txn, const Node& node, const Wanted& wanted, std::vector<Share>& shares)
{
    static constexpr ImCopy copies[] = {ImCopy::archive, ImCopy::backup, ImCopy::spaceManaged};
    std::vector<std::int32_t> pools;
    for (const auto& [id, name] : wanted.pools) pools.push_back(id);
    BfOccupancies found;
    if (const BfRc rc = bfQueryOccupancy(txn, node.id, pools, found))
        return rc == bfNoMemory ? admNoMemory : admInternal;
    if (found.empty()) return admOk;
    const ImRc rc = admForEachFs(txn, node.id, wanted.filespaces, [&](const Filespace& fs) {
        for (const ImCopy copy : copies) {
            const auto group = found.find(imGroupOf(copy, fs.id));
            if (group == found.end() || (wanted.copy != ImCopy::any && wanted.copy != copy)) continue;
            for (const BfOccupancy& space : group->second)
                if (space.files)
                    shares.push_back(
                        {node.name, outDisplayName(fs.name), wanted.pools.at(space.pool), fs.id, copy, space});
        }
        return true;
    });
    return rc ? admInternal : admOk;
}

static Message<> kindWord(const Share& share)
{
    return share.copy == ImCopy::backup    ? RESP_BACKUP_CG_ABBREV
           : share.copy == ImCopy::archive ? RESP_ARCHIVE_CG_ABBREV
                                           : RESP_SPACEMG_ABBREV;
}

static double megabytes(std::uint64_t bytes) { return static_cast<double>(bytes) / (1 << 20); }

// ---- QUERY OCCUPANCY -----------------------------------------------------------------------------------------------

static constexpr AdmColumn<Share> columns[] = {
    {{HD_NODE_NAME, 15, alignLeft, 700}, inAll, [](const Share& s) -> Cell { return s.node; }},
    {{HD_COPYTYPE_ABBREV, 4}, inAll, [](const Share& s) -> Cell { return kindWord(s); }},
    {{HD_FILESPACE_NAME, 11, alignLeft, 200}, inAll, [](const Share& s) -> Cell { return s.filespace; }},
    {{HD_FILESPACE_ID, 5, alignRight}, inAll, [](const Share& s) -> Cell { return s.fs; }},
    {{HD_STGPOOL_NAME, 11, alignLeft, 400}, inAll, [](const Share& s) -> Cell { return s.pool; }},
    {{HD_NUM_FILES, 9, alignRight}, inAll, [](const Share& s) -> Cell { return s.space.files; }},
    {{HD_OCCUPIED_MB, 9, alignRight}, inAll, [](const Share& s) { return Cell(megabytes(s.space.bytes), 2); }},
    {{HD_LOGICAL_MB, 9, alignRight}, inAll, [](const Share& s) { return Cell(megabytes(s.space.logicalBytes), 2); }},
};

static AdmRc queryOccupancy(AdmCmdDesc& cmd)
{
    std::vector<std::string> items;
    std::string pool = "*", deviceClass = "*";
    Wanted wanted;
    if (const AdmRc rc = admOperands(cmd, 0, {aPatternList(items), aText(wanted.filespaces.text, SIZE_MAX)},
                                     {{"STGPOOL", aPattern(pool)},
                                      {"DEVCLASS", aPattern(deviceClass)},
                                      {"TYPE", aWord<ImCopy>(wanted.copy, {{"ANY", 1, ImCopy::any},
                                                                           {"BACKUP", 1, ImCopy::backup},
                                                                           {"ARCHIVE", 1, ImCopy::archive},
                                                                           {"SPACEMANAGED", 1, ImCopy::spaceManaged}})},
                                      {"NAMETYPE", aFsNameType(wanted.filespaces)},
                                      {"CODETYPE", aFsCodeType(wanted.filespaces)}}))
        return rc;
    if (cmd.name == "QUERY RBSOCCUPANCY" && !options.sharedObjects) return admNothingFits(cmd);
    AdmNames nodeNames;
    if (const AdmRc rc = admReadFsNames(cmd, wanted.filespaces)) return rc;
    if (const AdmRc rc = admReadNodeNames(cmd, items, nodeNames)) return rc;
    TmTxn txn(HERE);
    if (const TbRc rc = readPools(txn, pool, deviceClass, wanted)) return admReply(cmd, admAnswerOfTable(rc));

    AdmTable<Share> table(cmd, columns, AdmFormat::standard);
    AdmAnswer answer = admOk;
    admForEach(nodeDirectory, nodeNames, [&](const Node& node) {
        std::vector<Share> shares;
        answer = readShares(txn, node, wanted, shares);
        return !answer && std::all_of(shares.begin(), shares.end(), [&](const Share& s) { return table.put(s); });
    });
    if (answer) return admReply(cmd, answer);
    return table.isEmpty() ? admNothingFits(cmd) : RC_OK;
}

// ---- QUERY VOLUMEUSAGE ---------------------------------------------------------------------------------------------

static AdmValue anExternalId(std::string& to)
{
    return [&to](std::string_view text) {
        static constexpr std::size_t shortest = 56, longest = 64;
        return text.size() >= shortest && text.size() <= longest && strFromHex(text, to);
    };
}

static std::vector<PoolVolume> volumesOf(TmTxnDesc* txn, const BfVolumes& ids) // without deleted ones
{
    std::vector<PoolVolume> volumes;
    for (const std::uint32_t id : ids) {
        VolumeName name{id};
        PoolVolume volume;
        if (volumeNames.fetch(txn, name) != tbOk) continue;
        volume.name = name.name;
        if (poolVolumes.fetch(txn, volume) == tbOk) volumes.push_back(volume);
    }
    return volumes;
}

static constexpr AdmColumn<Share> volumeColumns[] = {
    {{HD_VOL_NAME, 24, alignLeft, 417}, inAll, [](const Share& s) -> Cell { return s.volume; }},
    {{HD_STGPOOL_NAME, 11, alignLeft, 400}, inAll, [](const Share& s) -> Cell { return s.pool; }},
    {{HD_NODE_NAME, 24, alignLeft, 700}, inAll, [](const Share& s) -> Cell { return s.node; }},
    {{HD_FILESPACE_NAME, 11, alignLeft, 200}, inAll, [](const Share& s) -> Cell { return s.filespace; }},
    {{HD_COPYTYPE_ABBREV, 4, alignRight, 536}, inAll, [](const Share& s) -> Cell { return kindWord(s); }},
};

// Finds the node's active space-managed object with this external id.
static TbRc findObject(TmTxnDesc* txn, std::uint32_t node, const std::string& externalId, SpaceManagedObject& object)
{
    ExternalId place{externalId};
    const TbRc rc = externalIds.fetch(txn, place);
    if (rc || place.node != node) return rc ? rc : tbNotFound;
    return spaceManagedObjects.first(txn, object, place.node, place.fs, ImState::active, externalId);
}

static AdmRc queryVolumeUsage(AdmCmdDesc& cmd)
{
    std::string nodeName, externalId;
    if (const AdmRc rc = admOperands(cmd, 1, {aPattern(nodeName)}, {{"EXTOBJID", anExternalId(externalId)}})) return rc;
    if (const AdmRc rc = admNeed(cmd, {{!externalId.empty(), "EXTOBJID"}})) return rc;
    const auto node = nodeDirectory.find(nodeName);
    TmTxn txn(HERE);
    SpaceManagedObject object;
    const TbRc rc = node ? findObject(txn, node->id, externalId, object) : tbNotFound;
    if (rc) return rc == tbNotFound ? admNothingFits(cmd) : admReply(cmd, admAnswerOfTable(rc));
    BfVolumes ids;
    Filespace fs;
    if (const BfRc failed = bfQueryObjectVolumes(txn, object.id, ids)) return admBitfileReply(cmd, failed);
    if (const ImRc failed = imGetFsDefinition(txn, object.node, object.fs, fs)) return admReplyIm(cmd, failed);
    AdmTable<Share> table(cmd, volumeColumns, AdmFormat::standard);
    for (const PoolVolume& volume : volumesOf(txn, ids))
        if (!table.put({node->name,
                        outDisplayName(fs.name),
                        ssPoolName(txn, volume.pool),
                        fs.id,
                        ImCopy::spaceManaged,
                        {},
                        volume.name}))
            break;
    return table.isEmpty() ? admNothingFits(cmd) : RC_OK;
}

// ---- SHOW VOLUMEUSAGE ----------------------------------------------------------------------------------------------

static AdmAnswer findSequential(TmTxnDesc* txn, const Node& node, const Wanted& wanted, std::set<std::string>& names)
{
    std::vector<Share> shares;
    if (const AdmAnswer answer = readShares(txn, node, wanted, shares)) return answer;
    for (const Share& share : shares) {
        BfVolumes ids;
        if (bfQueryGroupVolumes(txn, share.space.pool, node.id, imGroupOf(share.copy, share.fs), ids) != bfOk)
            return admInternal;
        for (const PoolVolume& volume : volumesOf(txn, ids))
            if (volume.strategy == Strategy::sequential) names.insert(volume.name);
    }
    return admOk;
}

static AdmRc showVolumeUsage(AdmCmdDesc& cmd)
{
    std::vector<std::string> items;
    Wanted wanted;
    if (const AdmRc rc =
            admOperands(cmd, 1, {aPatternList(items)}, {{"FILESPACE", aText(wanted.filespaces.text, SIZE_MAX)}}))
        return rc;
    AdmNames nodeNames;
    if (const AdmRc rc = admReadFsNames(cmd, wanted.filespaces)) return rc;
    if (const AdmRc rc = admReadNodeNames(cmd, items, nodeNames)) return rc;
    TmTxn txn(HERE);
    if (const TbRc rc = readPools(txn, "*", "*", wanted)) return admReply(cmd, admAnswerOfTable(rc));
    AdmAnswer answer = admOk;
    bool isFound = false;
    admForEach(nodeDirectory, nodeNames, [&](const Node& node) {
        std::set<std::string> names;
        answer = findSequential(txn, node, wanted, names);
        for (const std::string& name : names)
            outPrintf(cmd.out, "  Volume %s in use by node %s.~", name.c_str(), node.name.c_str());
        isFound = isFound || !names.empty();
        return answer == admOk;
    });
    if (answer) return admReply(cmd, answer);
    outPrintf(cmd.out, isFound ? "SHOW VOLUMEUSAGE completed.~" : "SHOW VOLUMEUSAGE completed - no volumes found.~");
    return RC_OK;
}

static const AdmCommands commands{{"QUERY OCCUPANCY", queryOccupancy},
                                  {"QUERY RBSOCCUPANCY", queryOccupancy},
                                  {"QUERY VOLUMEUSAGE", queryVolumeUsage},
                                  {"SHOW VOLUMEUSAGE", showVolumeUsage},
                                  {"SHOW VOLUSE", showVolumeUsage}};

// ---- The tables ----------------------------------------------------------------------------------------------------

namespace
{
class ShareReader final : public SqlReader<Share>
{
public:
    ShareReader(TmTxnDesc* txn, bool ofVolumes) : txn(txn), ofVolumes(ofVolumes), nodes(nodeDirectory) {}
    int reset(const SqlFrom& from) override;
    int next(const Share*& row) override;

private:
    int read(const Node& node);
    AdmAnswer spread(std::uint32_t node);
    bool isBefore(const Share& share) const;

    TmTxnDesc* const txn;
    const bool ofVolumes;
    SqlDirectoryReader<Node> nodes;
    Wanted wanted{};
    std::vector<SqlValue> first{}; // the scan begins at this key, or right behind it
    bool isInclusive = true;
    std::vector<Share> shares{};
    std::size_t at = 0;
};
} // namespace

int ShareReader::reset(const SqlFrom& from)
{
    shares.clear();
    at = 0;
    first.assign(from.key.begin(), from.key.end());
    isInclusive = from.isInclusive;
    wanted.pools.clear();
    if (const TbRc rc = readPools(txn, "*", "*", wanted)) return sqlTableFault(rc, storagePools.name);
    return nodes.reset(from.inFirst(1));
}

int ShareReader::next(const Share*& row)
{
    while (at == shares.size()) {
        const Node* node;
        if (const int rc = nodes.next(node)) return rc;
        if (const int rc = read(*node)) return rc;
    }
    row = &shares[at++];
    return sqlOk;
}

static SqlOrdinal kindOrdinal(const Share& share)
{
    return {share.copy == ImCopy::archive ? 0 : share.copy == ImCopy::backup ? 1 : 2};
}

bool ShareReader::isBefore(const Share& share) const
{
    const int kind = first[1].ordinal();
    if (kindOrdinal(share).ordinal != kind) return kindOrdinal(share).ordinal < kind;
    const std::string* const columns[] = {&share.filespace, &share.pool};
    for (std::size_t i = 2; i < first.size(); i++)
        if (const int order = columns[i - 2]->compare(first[i].text())) return order < 0;
    return !isInclusive;
}

// Replaces each row by one row for each of its volumes.
AdmAnswer ShareReader::spread(std::uint32_t node)
{
    std::vector<Share> spread;
    for (Share& share : shares) {
        BfVolumes ids;
        const BfRc rc = bfQueryGroupVolumes(txn, share.space.pool, node, imGroupOf(share.copy, share.fs), ids);
        if (rc) return rc == bfNoMemory ? admNoMemory : admInternal;
        for (const PoolVolume& volume : volumesOf(txn, ids)) {
            share.volume = volume.name;
            spread.push_back(share);
        }
    }
    shares = std::move(spread);
    return admOk;
}

int ShareReader::read(const Node& node)
{
    shares.clear();
    at = 0;
    AdmAnswer answer = readShares(txn, node, wanted, shares);
    if (!answer && ofVolumes) answer = spread(node.id);
    if (answer) return answer == admNoMemory ? sqlNoMemory : sqlTableFailed;
    const auto key = [](const Share& s) { return std::tuple(kindOrdinal(s).ordinal, s.filespace, s.pool); };
    std::stable_sort(shares.begin(), shares.end(), [&](const Share& a, const Share& b) { return key(a) < key(b); });
    if (first.size() > 1 && node.name == first[0].text())
        while (at < shares.size() && isBefore(shares[at])) at++;
    return sqlOk;
}

int sqlDeclareOccupancy(SqlDb& db)
{
    static const SqlRecords<Share> occupancy{
        "OCCUPANCY",
        [](TmTxnDesc* txn) { return std::make_unique<ShareReader>(txn, false); },
        {{"NODE_NAME", &Share::node},
         {"TYPE", kindWord},
         {"FILESPACE_NAME", &Share::filespace},
         {"STGPOOL_NAME", &Share::pool},
         {"NUM_FILES", [](const Share& s) { return s.space.files; }},
         {"PHYSICAL_MB", [](const Share& s) { return sqlRounded(megabytes(s.space.bytes), 2); }},
         {"LOGICAL_MB", [](const Share& s) { return sqlRounded(megabytes(s.space.logicalBytes), 2); }},
         {"FILESPACE_ID", &Share::fs}}};
    static const SqlRecords<Share> volumes{"VOLUMEUSAGE",
                                           [](TmTxnDesc* txn) { return std::make_unique<ShareReader>(txn, true); },
                                           {{"NODE_NAME", &Share::node},
                                            {"COPY_TYPE", kindOrdinal},
                                            {"FILESPACE_NAME", &Share::filespace},
                                            {"STGPOOL_NAME", &Share::pool},
                                            {"VOLUME_NAME", &Share::volume},
                                            {"FILESPACE_ID", &Share::fs}}};
    return sqlDeclareAll(db, occupancy, volumes);
}
