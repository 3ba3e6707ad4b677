// DEFINE BACKUPSET: registers a backup set that is on volumes, but not in the database.
#include "accounts/node.h"
#include "accounts/settings.h"
#include "admin/admoperand.h"
#include "admin/fsnames.h"
#include "admin/inventory/setselection.h"
#include "bitfile/bfgenset.h"
#include "command/change.h"
#include "inventory/imfs.h"
#include "inventory/imids.h"
#include "messages/admin.h"
#include "messages/bitfile.h"
#include "messages/command.h"
#include "messages/export.h"
#include "messages/inventory.h"
#include "messages/policy.h"
#include "movement/backupset.h"
#include "output/displayname.h"
#include "policy/pmtables.h"
#include "process/procoutcome.h"

namespace
{
// Registers a backup set from its volumes in two stages, with this structure carrying all state
// between them. defineSet fills it from the operands, checks nodes, device class and volumes, and
// starts a process with a copy. There define lets readSet collect a part for each wanted node and
// kind of data, records the set, and then stores the tables of contents. Entry i of contents
// belongs to entry i of set.nodes, so both must grow together, as they do in addPart.
struct SetDefinition {
    std::string command{}, commandText{};
    std::vector<std::string> nodes{};
    // One bit for each kind of data: kind 1 is bit 0, kind 2 is bit 1, kind 3 is bit 2. The
    // default 7 has all three bits set and so takes every kind.
    unsigned data = 7;
    AsSdVolumes volumes{};
    ImObjectSet set{};
    AdmToc toc = AdmToc::preferred;
    std::string tocClass{};
    std::vector<std::shared_ptr<TocEntries>> contents{}; // one for each part of the set
    // Set when damage may have cost files. The set is still defined, but the process does not
    // count as successful.
    bool lacksFiles = false;
};
} // namespace

// ---- The process ---------------------------------------------------------------------------------------------------

// Adds the filespace to the node if it is missing.
static SsRc addFilespace(ImSetOfNode& part, const Verb& record)
{
    namespace V = vb::ObjectInsNorm;
    Filespace fs{part.node};
    fs.name = record[V::filespace];
    fs.type = record[V::fsType];
    const std::span<std::byte> info = record[V::objInfo];
    fs.info = bytesAsText(info);
    // A zero means that the record does not tell, so the default of Filespace stays. The same
    // holds for the code page below.
    if (record[V::dirDelimiter]) fs.delimiter = record[V::dirDelimiter];
    if (record[V::codePage]) fs.nameCode = record[V::codePage];
    // Collects the names for display with commas between them: first "A", then "A,B".
    part.filespace += (part.filespace.empty() ? "" : ",") + outDisplayName(fs.name);
    TmTxn txn(HERE);
    ImRc rc = imGetFsId(txn, part.node, fs.name, fs.id);
    // Only a missing filespace is added. One that exists keeps its attributes, and just its id is
    // used.
    if (rc == imNoFs) rc = imAddFs(txn, fs);
    // The lock conflict is kept apart because failureOf has a message of its own for it.
    if (rc) return rc == imLockConflict ? ssLockConflict : ssInternal;
    part.filespaces[fs.name] = fs.id;
    // Each filespace is committed by itself. Those added stay in place even if the reading fails
    // later and no set is defined.
    return txn.end() == tmOk ? ssOk : ssInternal;
}

// Adds the part of a node to the set. Null: the node or the kind of data is not wanted.
static ImSetOfNode* addPart(SetDefinition& definition, const Verb& header, std::uint64_t set, const BfSetPlace& place)
{
    namespace V = vb::ObjectSetInsNorm;
    const std::string name(header[V::node]);
    const auto node = admGetNodeId(name);
    if (!node || !std::count(definition.nodes.begin(), definition.nodes.end(), name)) return nullptr;
    ImSetOfNode part{.node = *node, .data = smDataTypeFromWire(header[V::dataType])};
    // The range test must come first, as it keeps the shift between 0 and 2. With the mask 5,
    // binary 101, kind 2 gives 5 >> 1 = 2, whose lowest bit is 0, so the part is not wanted.
    if (part.data < 1 || part.data > 3 || !(definition.data >> (part.data - 1) & 1)) return nullptr;
    // Notes where the part lies in the set, so that a later reader can start there instead of at
    // the first volume.
    part.streamPlace = imStreamPlace({set, header[V::objId], bfPutSetPlace(place)});
    const auto type = static_cast<ImObject>(smObjTypeFromWire(header[V::objType]));
    if (imIsObjectSet(type)) definition.set.type = type;
    // Each part overwrites the date, so the set ends up with that of the last wanted part.
    definition.set.date = header[V::date];
    definition.set.nodes.push_back(std::move(part));
    definition.contents.push_back(std::make_shared<TocEntries>());
    // Points into the vector and is valid only until the next part is added. readSet replaces its
    // pointer at each header, so it never uses an old one.
    return &definition.set.nodes.back();
}

// Whether the part gets a table of contents.
static bool hasContents(const SetDefinition& definition, const ImSetOfNode& part)
{
    // TOC=NO holds back the table only for parts with files. The other kinds get one in any case.
    return definition.toc != AdmToc::no || part.data != static_cast<std::uint8_t>(BackupSetData::files);
}

// Reads the whole set. Damaged verbs are skipped: they cost only the files in which they lie. But the header of a node
// that is wanted must be sound: once the set is defined, its volumes cannot be read for another node any more.
static SsRc readSet(const ProcStatus& status, SetDefinition& definition)
{
    namespace V = vb::ObjectInsNorm;
    static constexpr std::uint8_t filespaceRecord = 8;
    std::uint64_t id = 0;
    // The id on the first volume tells which set to read. The list of volumes must not be empty
    // here; defineSet refuses that.
    if (const SsRc rc = bfReadSetId(definition.volumes.devClass, definition.volumes.names[0], id)) return rc;
    BfSetInput input(definition.volumes.devClass, definition.volumes.names, id);
    if (const SsRc rc = input.open()) return rc;
    std::vector<std::byte> bytes;
    std::string node;            // whose part is being read; empty: the place is between two parts
    ImSetOfNode* part = nullptr; // null: it is not wanted
    SsRc rc;
    // Local damage keeps the loop going, and any other result, the end of the volumes included,
    // ends it.
    while (!(rc = input.next(bytes)) || asIsLocalDamage(rc)) {
        if (status.isCancelled()) return ssCancelled;
        if (rc) {
            if (part) part->lacksFiles = true;
            // The last contents belong to the current part, because addPart appends both and a
            // part that is not wanted leaves the pointer null.
            if (part) definition.contents.back()->leaveOut();
            if (part || node.empty()) definition.lacksFiles = true; // between two parts, a whole one may be lost
            continue;
        }
        const Verb verb(bytes);
        const bool isObject = verb.code() == VB_ObjectInsNorm;
        // The node is noted even if its part is not wanted. Damage within such a part then costs
        // nothing, while damage between two parts still counts.
        if (verb.code() == VB_ObjectSetInsNorm) {
            node = verb[vb::ObjectSetInsNorm::node];
            part = addPart(definition, verb, id, input.lastPlace());
        } else if (verb.code() == VB_ObjectSetTOCIndex) {
            node.clear();
            part = nullptr;
        } else if (isObject && verb[V::node] != node) { // the header of its part is damaged
            // The entry names another node than the last header did, so a new part has begun
            // unseen. If that node is wanted, the process stops before anything of the set is
            // recorded. If not, its verbs are passed over.
            node = verb[V::node];
            part = nullptr;
            if (std::count(definition.nodes.begin(), definition.nodes.end(), node)) {
                outMsgf(IM_OBJSET_HEADER_DAMAGED, node, definition.set.name);
                return ssDamaged;
            }
        }
        if (!part) continue;
        if (hasContents(definition, *part)) definition.contents.back()->take(verb, input.lastPlace());
        if (isObject && verb[V::objType] == filespaceRecord)
            if (const SsRc failed = addFilespace(*part, verb)) return failed;
    }
    for (ImSetOfNode& one : definition.set.nodes)
        if (imAssignObjId(one.id) != imOk) return ssInternal;
    // The volumes end without a special mark, so running past them is success as long as no part
    // is still open.
    return rc == ssPastEnd && !input.isWithinNode() ? ssOk : rc;
}

static Message<Text> failureOf(SsRc rc)
{
    switch (rc) {
    case ssCancelled:
        return BF_CANCELLED_BITFILE;
    case ssPastEnd:
        return BF_VOLUMES_EXHAUSTED_BITFILE;
    case ssNoMountPoint:
        return BF_MP_NOT_GRANTED_BITFILE;
    case ssUnavailable:
        return BF_MEDIA_INACCESSIBLE_BITFILE;
    case ssLockConflict:
        return ADM_CMD_LOCK_CONFLICT;
    case ssInternal:
        return BF_INTERNAL_ERROR_BITFILE;
    default:
        return BF_INPUT_ERROR_BITFILE;
    }
}

// False means that the process is to count as incomplete. Without a destination for the table,
// that is so only if TOC=YES demanded it; otherwise the warning is enough.
static bool storeContents(const SetDefinition& definition, const ImSetOfNode& part, TocEntries& entries)
{
    const std::string nodeName = admNodeNameForId(part.node);
    TocOf of{part.id, part.node, nodeName};
    if (tocFindDestination(part.node, definition.tocClass, of.destination) != TocPolicy::found) {
        outMsgf(ADM_BKSET_NO_TOCDEST_WARN, definition.command, nodeName, imDataTypeName(part.data));
        return definition.toc != AdmToc::yes;
    }
    BfSession storage;
    if (tocStore(storage, of, entries, nullptr) != tocOk) return false;
    outMsgf(ADM_BKSET_TOC_GENERATED, definition.command, nodeName, definition.set.name);
    return true;
}

// The set is recorded only after it was read to its end, so a failure or a cancellation during the
// reading leaves no set behind. The tables of contents come last because they refer to parts that
// must exist.
static bool define(const ProcStatus& status, SetDefinition& definition)
{
    const std::string& command = definition.command;
    if (const SsRc rc = readSet(status, definition)) {
        outMsgf(failureOf(rc), command);
        return false;
    }
    ImObjectSet& set = definition.set;
    // The volumes were readable, but held no part for the wanted nodes and kinds of data.
    if (set.nodes.empty()) {
        outMsgf(ADM_BKSET_NOTHING_TO_DO, command);
        return false;
    }
    if (!recordBackupSet(set, definition.volumes.devClass->name, definition.volumes.names, definition.commandText)) {
        outMsgf(ADM_CMD_FAILED, command);
        return false;
    }
    for (const ImSetOfNode& part : set.nodes)
        outMsgf(ADM_BACKUPSET_DEFINED, set.name, admNodeNameForId(part.node), imDataTypeName(part.data));
    // Missing files do not undo the definition. They only change the outcome of the process.
    bool isDone = !definition.lacksFiles;
    if (!isDone) procSetOutcome(outGetMsgText(RESP_PROC_MISSING_FILES));
    // storeContents stands before isDone in the expression so that it runs for every part, even
    // after one has failed. A cancellation here leaves the set defined and the remaining parts
    // without a table.
    for (std::size_t i = 0; i < set.nodes.size() && !status.isCancelled(); i++)
        if (hasContents(definition, set.nodes[i]))
            isDone = storeContents(definition, set.nodes[i], *definition.contents[i]) && isDone;
    return isDone;
}

// ---- The command ---------------------------------------------------------------------------------------------------

// Completes the volumes' names. Volumes that the server uses are refused.
static AdmRc checkVolumes(const AdmCmdDesc& cmd, AsSdVolumes& volumes)
{
    TmTxn txn(HERE);
    const PvrTypeRow* const type = pvrTypeOf(*volumes.devClass);
    for (std::string& name : volumes.names) {
        // The full name replaces the given one before the check, and is later used for reading and
        // for the record as well.
        name = type->fullName(*volumes.devClass, name);
        if (ssCheckVolumeFree(txn, name, false) != ssOk)
            return admRefuse(cmd, RC_INUSE, ADM_VOLUME_ALREADY_DEFINED, name);
    }
    return RC_OK;
}

static AdmRc defineSet(AdmCmdDesc& cmd)
{
    if (admIsArchRetProt()) return admRefuse(cmd, RC_SYNTAX, ADM_ARCHRETPROT_CMD_NOT_ALLOWED);
    SetDefinition definition{cmd.name, cmd.text};
    ImObjectSet& set = definition.set;
    set.description = "No Description";
    set.days = 365;
    std::vector<std::string> nodes;
    std::string className;
    // Two spellings of the keyword fill one list. DATATYPE and WHEREDATATYPE likewise share one
    // mask.
    const AdmValue aVolumeList = admVolumeList(definition.volumes.names);
    if (const AdmRc rc = admOperands(cmd, 2, {aPatternList(nodes), aName(set.name, admLongestSetPrefix)},
                                     {{"DESCRIPTION", aText(set.description, 255)},
                                      {"DEVCLASS", aName(className, ssLongestName), ADM_INV_DEVCLASS_NAME},
                                      {"RETENTION", aSetRetention(set.days), ADM_INV_BACKUPSET_RETENTION},
                                      {"VOLUMENAMES", aVolumeList, ADM_INV_VOLUME_NAME},
                                      {"VOLUMES", aVolumeList, ADM_INV_VOLUME_NAME},
                                      {"DATATYPE", aSetData(definition.data), ADM_INV_ARG_VALUE},
                                      {"WHEREDATATYPE", aSetData(definition.data), ADM_INV_ARG_VALUE},
                                      {"TOC", aToc(definition.toc), ADM_INV_ARG_VALUE},
                                      {"TOCMGMTCLASS", aName(definition.tocClass, pmLongestName), PM_INV_MC_NAME}}))
        return rc;
    if (const AdmRc rc = admDemandFiles(cmd)) return rc;
    if (const AdmRc rc = admReadVolumeList(cmd, definition.volumes.names)) return rc;
    if (const AdmRc rc = admFindNodes(cmd, nodes, definition.nodes)) return rc;
    if (const AdmRc rc = admDropForeignNodes(cmd, definition.nodes)) return rc;
    if (const AdmRc rc = admFindSetClass(cmd, className, definition.volumes.devClass)) return rc;
    // Can be tested only now, after admReadVolumeList has dealt with the names. Both checkVolumes
    // and readSet rely on a list that is not empty.
    if (definition.volumes.names.empty()) return admRefuse(cmd, RC_SYNTAX, ADM_NOVOLNAME);
    if (const AdmRc rc = checkVolumes(cmd, definition.volumes)) return rc;
    if (const ImRc rc = imAssignObjId(set.container)) return admReplyIm(cmd, rc);
    // The object id makes the name unique: WEEKLY with id 1234 becomes WEEKLY.1234. UPDATE
    // BACKUPSET cuts at the last dot to get the series back, so this form must stay.
    set.name += "." + std::to_string(set.container);
    set.volumeTime = static_cast<std::uint32_t>(serverSeconds());
    // The process works on its own copy, since the variables of this function do not outlive the
    // command. The lambda is mutable because define fills in that copy.
    const auto run = [definition](ProcStatus& status) mutable { return define(status, definition); };
    ProcessNumber process = 0;
    const ProcRc rc = procBeginProcess("DEFINE BACKUPSET", std::make_shared<ProcStatus>(), run, &process);
    return admReplyProcess(cmd, rc, process);
}

static const AdmCommands commands{{"DEFINE BACKUPSET", defineSet}};
