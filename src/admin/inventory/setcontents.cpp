// Contents of backup sets.
#include "admin/admquery.h"
#include "admin/fsnames.h"
#include "admin/inventory/setselection.h"
#include "bitfile/bfgenset.h"
#include "command/change.h"
#include "inventory/imlock.h"
#include "messages/admin.h"
#include "messages/bitfile.h"
#include "messages/output.h"
#include "output/displayname.h"
#include "output/stream.h"

// Finds the set and locks it against deletion until the transaction ends.
static AdmRc findSet(const AdmCmdDesc& cmd, TmTxnDesc* txn, const std::string& name, std::optional<std::uint8_t> data,
                     AdmFoundSet& found)
{
    // The caller must have put the node's name into found.node; the rest of found is filled in
    // here.
    const auto node = nodeDirectory.find(found.node);
    if (!node) return admRefuse(cmd, RC_NOTFOUND, ADM_NODE_NOT_DEFINED, found.node);
    if (const AdmRc rc = admDemandPolicy(cmd, node->domain)) return rc;
    // The lock comes before the reading, so that the set cannot be deleted between the lookup of
    // its row and the lookup of its volumes.
    ImRc rc = imLockObjSet(txn, name, LockMode::shared);
    if (!rc) rc = imGetObjectSetAttrs(txn, node->id, ImObject::objectSet, name, data, found.set);
    // A difference set is looked for only if there is no full set of that name. Any other failure
    // skips this and is reported below.
    if (rc == imNotFound) rc = imGetObjectSetAttrs(txn, node->id, ImObject::objectSetDifference, name, data, found.set);
    if (!rc) rc = imGetObjectSetVolumes(txn, found.set, found.volumes);
    if (rc) return rc == imNotFound ? admNothingFits(cmd) : admReplyIm(cmd, rc);
    const std::string& className = found.volumes.deviceClass;
    // Checked here because inputOf looks up the class again and hands on the result without a
    // test.
    return pvrFindDevClass(className) ? RC_OK : admRefuse(cmd, RC_NOTFOUND, ADM_DEVCLASS_NOT_DEFINED, className);
}

// Needs a device class that is defined, and the volumes in found must be filled in.
static BfSetInput inputOf(const AdmFoundSet& found)
{
    return {pvrFindDevClass(found.volumes.deviceClass), found.volumes.names, imStreamOf(found.set).set};
}

// Hands the verbs of one node's part to take until take returns false, the index of the contents
// is reached or reading fails. Stopping through take is not a failure and returns ssOk. The caller
// must set isDamaged to false beforehand, since it is only ever raised here.
SsRc admReadSetPart(const AdmFoundSet& found, bool& isDamaged,
                    const std::function<bool(const Verb&, const BfSetPlace&)>& take)
{
    BfSetInput input = inputOf(found);
    const ImSetStream stream = imStreamOf(found.set);
    std::vector<std::byte> bytes;
    // Starts at the place noted for the part, so that the parts before it need not be read.
    SsRc rc = input.open(bfTakeSetPlace(stream.place));
    if (!rc) rc = input.find(stream.part, bytes);
    // rc first holds the result of find, then that of each read. A break therefore leaves it at
    // ssOk, while a failed read ends the loop with its cause.
    for (BfSetDamage spot; !rc && !(rc = input.nextOfPart(bytes, spot));) {
        // Damage does not end the reading. It is noted, and the verbs that follow are still handed
        // on.
        isDamaged |= spot != BfSetDamage::none;
        if (const Verb verb(bytes); verb.code() == VB_ObjectSetTOCIndex || !take(verb, input.lastPlace())) break;
    }
    return rc;
}

// Turns the result of reading into an answer. Success writes no message, and whatever has no
// message of its own, such as ssDamaged, is reported as an input error.
AdmRc admTellSetReading(const AdmCmdDesc& cmd, SsRc rc)
{
    switch (rc) {
    case ssOk:
        return RC_OK;
    case ssPastEnd:
        return admRefuse(cmd, RC_ERROR, BF_VOLUMES_EXHAUSTED_BITFILE);
    case ssNoMountPoint:
        return admRefuse(cmd, RC_NOTAVAILABLE, BF_MP_NOT_GRANTED_BITFILE);
    case ssUnavailable:
        return admRefuse(cmd, RC_NOTAVAILABLE, BF_MEDIA_INACCESSIBLE_BITFILE);
    case ssVolInUse:
        return admRefuse(cmd, RC_INUSE, BF_VOLUME_IN_USE_BITFILE);
    default:
        return admRefuse(cmd, RC_IOERROR, BF_INPUT_ERROR_BITFILE);
    }
}

// ---- QUERY BACKUPSETCONTENTS ---------------------------------------------------------------------------------------

namespace
{
struct SetFile {
    std::string node{}, filespace{}, name{};
};
} // namespace

static constexpr AdmColumn<SetFile> fileColumns[] = {
    {{HD_NODE_NAME, 24, alignLeft, 700}, inAll, [](const SetFile& f) -> Cell { return f.node; }},
    {{HD_FILESPACE_NAME, 10, alignLeft, 200}, inAll, [](const SetFile& f) -> Cell { return f.filespace; }},
    {{HD_CLIENTFILE_NAME, 42, alignLeft, 960}, inAll, [](const SetFile& f) -> Cell { return f.name; }}};

static SetFile fileOf(const Verb& entry)
{
    namespace V = vb::ObjectInsNorm;
    return {std::string(entry[V::node]), outDisplayName(entry[V::filespace]),
            outDisplayName(entry[V::hl]) + outDisplayName(entry[V::ll])};
}

// Records of filespaces come in the same verb as files and are told apart by their object type.
// Inactive versions are left out.
static bool isFile(const Verb& entry)
{
    namespace V = vb::ObjectInsNorm;
    static constexpr std::uint8_t filespaceRecord = 8;
    return entry.code() == VB_ObjectInsNorm && entry[V::objType] != filespaceRecord &&
           entry[V::state] != static_cast<std::uint8_t>(ImState::inactive);
}

static AdmRc queryContents(AdmCmdDesc& cmd)
{
    AdmFoundSet found;
    std::string name;
    // Without DATATYPE the command looks for the set of files, kind 1.
    std::uint8_t data = 1;
    const AdmValue aType = aWord<std::uint8_t>(data, {{"FILE", 4, 1}, {"IMAGE", 5, 2}, {"APPL", 4, 3}});
    if (const AdmRc rc = admOperands(cmd, 2, {aName(found.node), aName(name, admLongestSetName)},
                                     {{"DATATYPE", aType, ADM_INV_ARG_VALUE}}))
        return rc;
    // Stays open until the contents are read, because the lock taken by findSet lasts only as long
    // as this transaction.
    TmTxn txn(HERE);
    if (const AdmRc rc = findSet(cmd, txn, name, data, found)) return rc;
    SsRc rc;
    bool isDamaged = false;
    {
        // Holds the file whose data is being passed over. It is shown only at the end of its data,
        // when it is known whether the data is whole. The block ends the table before a message
        // about the reading is written.
        std::optional<SetFile> file;
        AdmTable<SetFile> table(cmd, fileColumns, AdmFormat::standard);
        rc = admReadSetPart(found, isDamaged, [&](const Verb& verb, const BfSetPlace&) {
            if (isFile(verb)) file = fileOf(verb);
            if (verb.code() != VB_EndFramedData) return true;
            // An end without a file before it belongs to something that isFile turned down or
            // whose entry was lost. A file that was cut short is not listed either.
            const bool isWhole = file && verb[vb::EndFramedData::status] != bfSetObjectCut;
            const bool goesOn = !isWhole || table.put(*file);
            // Without this, the next end of data could show the same file again. If A was shown
            // and the entry of B is lost, the end of B finds no file and adds no row.
            file.reset();
            return goesOn;
        });
    }
    // A failure to read goes before damage. Damage is reported only if the reading itself ended
    // well.
    return admTellSetReading(cmd, !rc && isDamaged ? ssDamaged : rc);
}

// ---- SHOW commands -------------------------------------------------------------------------------------------------

static void showRecord(OutStreamDesc* out, const AdmFoundSet& found)
{
    const ArchiveObject& set = found.set;
    const ImSetStream stream = imStreamOf(set);
    const BfSetPlace place = bfTakeSetPlace(stream.place);
    outPrintf(out, "Node name         :  %s~", found.node.c_str());
    outPrintf(out, "BackupSet name    :  %s~", outDisplayName(set.high).c_str());
    outPrintf(out, "Object id         :  %llu~", static_cast<unsigned long long>(set.id));
    outPrintf(out, "Set, part         :  %llu, %llu~", static_cast<unsigned long long>(stream.set),
              static_cast<unsigned long long>(stream.part));
    // Volumes are counted from 0 in the place and from 1 in the output, so index 0 is shown as
    // volume 1.
    outPrintf(out, "Begins on volume  :  %u, offset %u~", place.at.volume + 1, place.at.offset);
    outPrintf(out, "Device Class name :  %s~", found.volumes.deviceClass.c_str());
    for (const std::string& volume : found.volumes.names) outPrintf(out, "Volume name       :  %s~", volume.c_str());
}

// Opens the set at its beginning, not at the place of one part, so the verbs of all its nodes are
// counted.
static SsRc countVerbs(BfSetInput& input, std::map<std::uint32_t, unsigned>& counts)
{
    std::vector<std::byte> bytes;
    SsRc rc = input.open();
    while (!rc && !(rc = input.next(bytes))) counts[Verb(bytes).code()]++;
    // Running past the last volume is the normal end here. It is a failure only if the part of a
    // node was still open, because then a volume is missing or the set was cut short.
    return rc == ssPastEnd && !input.isWithinNode() ? ssOk : rc;
}

// Serves both SHOW commands. The one that does not read stops after the database record and needs
// no volume.
template <bool readsIt> static AdmRc showSet(AdmCmdDesc& cmd)
{
    AdmFoundSet found;
    std::string name;
    if (const AdmRc rc = admOperands(cmd, 2, {aName(found.node), aName(name, admLongestSetName)})) return rc;
    TmTxn txn(HERE);
    if (const AdmRc rc = findSet(cmd, txn, name, {}, found)) return rc;
    showRecord(cmd.out, found);
    if (!readsIt) return RC_OK;
    BfSetInput input = inputOf(found);
    std::map<std::uint32_t, unsigned> counts;
    const SsRc rc = countVerbs(input, counts);
    // The counts are shown even if reading failed, and the reason follows them. A verb that never
    // came up shows as 0, since the map creates its entry on access.
    outPrintf(cmd.out, "Number of objSetInsNorm verbs  : %u~", counts[VB_ObjectSetInsNorm]);
    outPrintf(cmd.out, "Number of objInsNorm verbs     : %u~", counts[VB_ObjectInsNorm]);
    outPrintf(cmd.out, "Number of framedData verbs     : %u~", counts[VB_FramedData]);
    outPrintf(cmd.out, "Number of endFramedData verbs  : %u~", counts[VB_EndFramedData]);
    outPrintf(cmd.out, "Number of objSetTOC verbs      : %u~", counts[VB_ObjectSetTOC]);
    outPrintf(cmd.out, "Number of objSetTOCIndex verbs : %u~", counts[VB_ObjectSetTOCIndex]);
    return admTellSetReading(cmd, rc);
}

static const AdmCommands commands{{"QUERY BACKUPSETCONTENTS", queryContents},
                                  {"SHOW BACKUPSET", showSet<false>},
                                  {"SHOW VERIFYBKSET", showSet<true>}};
