// GENERATE BACKUPSET: makes a backup set.
#include "accounts/settings.h"
#include "admin/admoperand.h"
#include "admin/fsnames.h"
#include "admin/inventory/setselection.h"
#include "command/change.h"
#include "inventory/imbackupquery.h"
#include "inventory/imids.h"
#include "inventory/imobjectset.h"
#include "kernel/strings.h"
#include "messages/admin.h"
#include "messages/inventory.h"
#include "messages/policy.h"
#include "messages/schedule.h"
#include "movement/backupset.h"
#include "output/displayname.h"
#include "output/format.h"
#include "policy/pmtables.h"

namespace
{
// Holds the operands that need more work before they go into the request. readOperands writes the
// others straight into the BackupSetRequest.
struct Operands {
    // At first the typed patterns. Before findNodes runs, generate() replaces them with the names
    // of the matching nodes that the administrator may use.
    std::vector<std::string> nodes{};
    AdmFsNames given{};                   // the typed list of filespaces
    std::vector<AdmFsNames> filespaces{}; // one for each item of the list
    std::string className{};
    // Bits as aSetData sets them: 1 for files, 2 for images, 4 for applications. Without DATATYPE
    // the set has only files.
    unsigned data = 1;
    std::string base{}; // a differential set is based on a set of this series
    BackupSetData baseData = BackupSetData::files;
    AdmToc toc = AdmToc::preferred;
    std::string tocClass{};
    bool waits = false;
};
} // namespace

// Splits the typed list into one AdmFsNames for each item. Each is a copy of `given` and so
// carries the typed code type and name type, which is why this has to run after admOperands.
static AdmRc readFilespaces(const AdmCmdDesc& cmd, Operands& operands, BackupSetRequest& request)
{
    std::vector<std::string> items;
    std::string_view rest(operands.given.text);
    for (std::string_view item; psNextListItem(rest, item);) items.emplace_back(item);
    // A text that yields no items is kept as a single entry, so addNode has at least one to search
    // with.
    if (items.empty()) items.push_back(operands.given.text);
    for (const std::string& item : items) {
        AdmFsNames& names = operands.filespaces.emplace_back(operands.given);
        names.text = item;
        if (const AdmRc rc = admReadFsNames(cmd, names)) return rc;
    }
    // Starts with every item. addNode takes out those that match a filespace of some node, and
    // findNodes reports what is left.
    request.missing = std::move(items);
    return RC_OK;
}

static AdmRc readOperands(AdmCmdDesc& cmd, Operands& operands, BackupSetRequest& request)
{
    request.description = "No Description";
    const Date now = localDate();
    Date& until = request.pointInTime;
    // PITTIME without PITDATE means today: `until` then starts as the current date before the time
    // is read into it. A date that is already there is kept.
    const auto aTimeOfDay = [&until, now](std::string_view text) {
        if (until.isNone()) until = now;
        return parseTime(text, until) == 0;
    };
    // The prefix has at most 30 characters, as generate() appends a period and the object id. Even
    // an id of 20 digits gives 30 + 1 + 20 = 51, within the 54 of admLongestSetName.
    if (const AdmRc rc = admOperands(cmd, 2,
                                     {aPatternList(operands.nodes), aName(request.name, admLongestSetPrefix),
                                      aText(operands.given.text, SIZE_MAX)},
                                     {{"DESCRIPTION", aText(request.description, 255)},
                                      {"DEVCLASS", aName(operands.className, ssLongestName), ADM_INV_DEVCLASS_NAME},
                                      {"CODETYPE", aFsCodeType(operands.given)},
                                      {"NAMETYPE", aFsNameType(operands.given)},
                                      {"RETENTION", aSetRetention(request.days), ADM_INV_BACKUPSET_RETENTION},
                                      {"SCRATCH", aYesNo(request.volumes.takesScratch)},
                                      {"VOLUMENAMES", admVolumeList(request.volumes.names), ADM_INV_VOLUME_NAME},
                                      {"VOLUMES", admVolumeList(request.volumes.names), ADM_INV_VOLUME_NAME},
                                      {"WAIT", aYesNo(operands.waits)},
                                      {"PITDATE", aDate(until), CS_INV_BEGINDATE},
                                      {"PITTIME", aTimeOfDay, CS_INV_BEGINTIME},
                                      {"BASEDATATYPE",
                                       aWord<BackupSetData>(operands.baseData, {{"FILE", 4, BackupSetData::files},
                                                                                {"IMAGE", 5, BackupSetData::images}}),
                                       ADM_INV_ARG_VALUE},
                                      {"BASE", aName(operands.base, admLongestSetPrefix), ADM_INV_BACKUPSET_NAME},
                                      {"TOC", aToc(operands.toc), ADM_INV_ARG_VALUE},
                                      {"TOCMGMTCLASS", aName(operands.tocClass, pmLongestName), PM_INV_MC_NAME},
                                      {"DATATYPE", aSetData(operands.data), ADM_INV_ARG_VALUE},
                                      {"ALLOWSHREDDABLE", aYesNo(request.takesShreddable)}}))
        return rc;
    if (until > now) return admRefuse(cmd, RC_SYNTAX, CS_INV_BEGINDATE, dateTimeStr(until));
    if (const AdmRc rc = admReadVolumeList(cmd, request.volumes.names)) return rc;
    request.hasBase = !operands.base.empty();
    if (!request.volumes.takesScratch && request.volumes.names.empty())
        return admRefuse(cmd, RC_SYNTAX, ADM_NO_VOLUMES_SPECIFIED);
    return readFilespaces(cmd, operands, request);
}

// ---- The data of each node -----------------------------------------------------------------------------------------

// Filespaces of applications ("API:") only go into sets of application data.
static bool isWanted(const AdmCmdDesc& cmd, const BackupSetRequest& request, const BackupSetNode& one,
                     const Filespace& fs)
{
    const bool isOfFiles = one.data != BackupSetData::applications;
    const std::string name = outDisplayName(fs.name);
    if (!name.starts_with("API:")) return isOfFiles;
    // Application sets take only these two names and filespaces of type cdpfs. Any other one with
    // the prefix is reported, with a message that depends on whether the set is of application
    // data.
    if (!isOfFiles && (name == "API:ExcData" || name == "API:SqlData" || fs.type == "cdpfs")) return true;
    outTextf(cmd.out, isOfFiles ? IM_OBJSET_SKIPAPIFS : IM_OBJSET_SKIPAPIFS_UNSUPP, name, fs.id, one.name, request.name,
             imDataTypeName(static_cast<std::uint8_t>(one.data)));
    return false;
}

// Whether a differential set can be based on the set. It cannot if the set lacks a filespace that has files older than
// the set. Images are taken as a whole, with all files since, and filespaces without one not at all.
static ImRc isBase(TmTxnDesc* txn, const ArchiveObject& set, const BackupSetNode& one, bool& is)
{
    std::vector<std::uint32_t> held;
    is = false;
    if (const ImRc rc = imGetObjectSetFilespaces(txn, set, held)) return rc;
    for (const Filespace& fs : one.filespaces) {
        if (one.data == BackupSetData::images || std::count(held.begin(), held.end(), fs.id)) continue;
        // Looks for an active object of the filespace that was already there when the set was
        // made. One is enough to rule the set out, so next() is called once.
        ImBackupQuery older(txn, {one.id},
                            {.node = one.id, .fs = fs.id, .state = ImState::active, .insertedTo = set.inserted});
        // This also returns for imOk, which means that such a file was found: `is` is still false
        // then, and findBase goes on to the next candidate.
        if (const ImRc rc = older.next(); rc != imEnd && rc != imNoFs) return rc;
    }
    is = true;
    return imOk;
}

// Finds the node's latest set, of this date or earlier, that can be the base. imNotFound: there is none.
static ImRc findBase(TmTxnDesc* txn, const Operands& operands, const Node& node, const Date& until, BackupSetNode& one)
{
    // BASEDATATYPE only decides for files and images, so an image set can be based on a file set.
    // Application data is always based on application data.
    const BackupSetData data = one.data == BackupSetData::applications ? one.data : operands.baseData;
    const AdmSets wanted{.names = {operands.base + ".*"}, .end = until.isNone() ? foreverDate : until};
    std::vector<AdmFoundSet> found;
    if (const ImRc rc = admFindSetsOfNode(txn, node, wanted, found)) return rc;
    for (const AdmFoundSet& candidate : found) {
        const ArchiveObject& set = candidate.set;
        // The pattern also matches longer prefixes. With base DAILY, the last period of DAILY.123
        // is at 5, the length of the base, and the set qualifies; in DAILY.OLD.123 it is at 9.
        // Differential sets and sets that lack files are no base either. A set without a recorded
        // kind counts as files.
        const bool isOther = set.high.rfind('.') != operands.base.size() || set.type != ImObject::objectSet ||
                             set.setData.value_or(1) != static_cast<int>(data) || imLacksFiles(set);
        // Only a set later than the best so far is examined, with the id deciding between equal
        // times. The result thus doesn't depend on the order of `found`.
        if (isOther || std::tie(set.inserted, set.id) <= std::tie(one.since, one.base)) continue;
        bool is;
        if (const ImRc rc = isBase(txn, set, one, is)) return rc;
        if (!is) continue;
        one.base = set.id;
        one.since = set.inserted;
    }
    return one.base ? imOk : imNotFound;
}

// Adds the node's part for one kind of data to the request. A node without filespaces, base or
// place for its table of contents is left out with a message and RC_OK, so that findNodes goes on.
// A failed inventory call ends the command.
static AdmRc addNode(const AdmCmdDesc& cmd, TmTxnDesc* txn, const Operands& operands, const Node& node,
                     BackupSetData data, BackupSetRequest& request)
{
    BackupSetNode one{node.id, node.name, node.platform, node.domain};
    // Has to be set before the filespaces are searched, as isWanted and findBase go by it.
    one.data = data;
    ImRc rc = imOk;
    for (const AdmFsNames& names : operands.filespaces) {
        const auto add = [&](const Filespace& fs) {
            // Items of the list can overlap, so the same filespace may turn up more than once.
            const bool isNew = std::none_of(one.filespaces.begin(), one.filespaces.end(),
                                            [&fs](const Filespace& other) { return other.id == fs.id; });
            if (isNew && isWanted(cmd, request, one, fs)) one.filespaces.push_back(fs);
            // Done even for a filespace that isn't taken: `missing` is about items that match
            // nothing.
            std::erase(request.missing, names.text);
            return true;
        };
        if (!rc) rc = admForEachFs(txn, node.id, names, add);
    }
    if (rc) return admReplyIm(cmd, rc);
    if (one.filespaces.empty())
        return admTell(cmd, RC_OK, IM_OBJSET_GEN_FAILED_NO_FS, node.name, request.name,
                       imDataTypeName(static_cast<std::uint8_t>(data)));
    if (request.hasBase) rc = findBase(txn, operands, node, request.pointInTime, one);
    if (rc == imNotFound) return admRefuse(cmd, RC_OK, ADM_OBJSET_BASE_NOT_FOUND, operands.base, node.name);
    if (rc) return admReplyIm(cmd, rc);
    // A copy, as admFindTocDestination can change it from preferred to no, or raise it to yes. The
    // next node has to start from the typed choice.
    AdmToc toc = operands.toc;
    if (admFindTocDestination(cmd, node, request.name, static_cast<std::uint8_t>(data), toc, operands.tocClass,
                              one.contents) != RC_OK)
        return RC_OK; // continues with the other nodes
    // With `preferred` the node can have a destination in `contents` and still not need the table.
    one.needsContents = toc == AdmToc::yes;
    request.nodes.push_back(std::move(one));
    return RC_OK;
}

// A node gets a separate part for each kind of data asked for: with data = 5 it goes through
// addNode for files and then for applications.
static AdmRc findNodes(const AdmCmdDesc& cmd, const Operands& operands, BackupSetRequest& request)
{
    static constexpr std::pair<unsigned, BackupSetData> kinds[] = {
        {1, BackupSetData::files}, {2, BackupSetData::images}, {4, BackupSetData::applications}};
    TmTxn txn(HERE);
    for (const std::string& name : operands.nodes) {
        const auto node = nodeDirectory.find(name);
        if (!node) continue;
        if (node->type == NodeType::nas) {
            outTextf(cmd.out, ADM_BACKUPSET_NAS_NODE, cmd.name, name);
            continue;
        }
        for (const auto& [bit, data] : kinds)
            if (operands.data & bit)
                if (const AdmRc rc = addNode(cmd, txn, operands, *node, data, request)) return rc;
    }
    if (request.nodes.empty()) return admRefuse(cmd, RC_ERROR, ADM_BKSET_NOTHING_TO_DO);
    for (const std::string& name : request.missing) outTextf(cmd.out, ADM_BKSET_NO_FS, cmd.name, name);
    return RC_OK;
}

// ---- The command ---------------------------------------------------------------------------------------------------

static AdmRc generate(AdmCmdDesc& cmd)
{
    if (admIsArchRetProt()) return admRefuse(cmd, RC_SYNTAX, ADM_ARCHRETPROT_CMD_NOT_ALLOWED);
    Operands operands;
    BackupSetRequest request;
    if (const AdmRc rc = readOperands(cmd, operands, request)) return rc;
    if (const AdmRc rc = request.volumes.names.empty() ? RC_OK : admDemandFiles(cmd)) return rc;
    std::vector<std::string> nodes;
    if (const AdmRc rc = admFindNodes(cmd, operands.nodes, nodes)) return rc;
    if (const AdmRc rc = admDropForeignNodes(cmd, nodes)) return rc;
    if (const AdmRc rc = admFindSetClass(cmd, operands.className, request.volumes.devClass)) return rc;
    if (const AdmRc rc = admMayWait(cmd, operands.waits)) return rc;
    operands.nodes = std::move(nodes);
    // The id is needed before findNodes, as the messages there show the full name. Prefix WEEKLY
    // and id 4711 give WEEKLY.4711, the form in which findBase looks for a series. The operands
    // are checked first, so a command refused for them takes no id.
    if (const ImRc rc = imAssignObjId(request.id)) return admReplyIm(cmd, rc);
    request.name += "." + std::to_string(request.id);
    if (const AdmRc rc = findNodes(cmd, operands, request)) return rc;

    request.volumes.ending = ".OST";
    request.command = cmd.name;
    request.commandText = cmd.text;
    // Null unless the command waits, so the process gets no stream of a command that may have
    // ended.
    request.out = operands.waits ? cmd.out : nullptr;
    ProcessNumber process = 0;
    const ProcRc rc = beginBackupSet(request, process);
    return admReplyProcess(cmd, rc, process);
}

static const AdmCommands commands{{"GENERATE BACKUPSET", generate}};
