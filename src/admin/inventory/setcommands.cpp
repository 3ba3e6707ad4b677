// QUERY, UPDATE and DELETE BACKUPSET.
#include <algorithm>

#include "admin/admquery.h"
#include "admin/fsnames.h"
#include "admin/inventory/setselection.h"
#include "command/change.h"
#include "inventory/imdelete.h"
#include "messages/admin.h"
#include "messages/inventory.h"
#include "messages/output.h"
#include "output/displayname.h"

// Answers three commands on backup sets along one path: the operands fill an AdmSets, admFindSets
// turns it into a list of found sets, and the command shows, deletes or updates them one by one.
// Deletion first widens the list by the sets that build on those found, and then gives each set
// its own transaction. An update can narrow the list to the latest set of each series, and makes
// its changes within one admChange. A preview walks the same final list but only reports. Messages
// name the kind of data through dataTypeOf, which takes a set without a kind as kind 1.
static std::string dataTypeOf(const ArchiveObject& set) { return imDataTypeName(set.setData.value_or(1)); }

static void add(std::vector<AdmKeyword>& keywords, std::initializer_list<AdmKeyword> further)
{
    keywords.insert(keywords.end(), further);
}

// ---- QUERY BACKUPSET -----------------------------------------------------------------------------------------------

namespace
{
// Adds what only the query shows, so that the search shared with the other commands need not read
// filespace names.
struct ShownSet : AdmFoundSet {
    std::vector<std::string> filespaces{};
};
} // namespace

// A set without a number of days shows 0. The value for keeping a set forever is shown as a word,
// since as a number it would look like a real period.
static Cell daysOf(const ArchiveObject& set)
{
    const std::uint32_t days = set.setDays.value_or(0);
    return days == imKeepSetForever ? Cell(RESP_NOLIMIT) : Cell(days);
}

using S = const ShownSet&;
static constexpr AdmColumn<ShownSet> columns[] = {
    {{HD_NODE_NAME, 15, alignLeft, 700}, inAll, [](S s) -> Cell { return s.node; }},
    {{HD_BACKUPSET_NAME, 15, alignLeft, 1240}, inAll, [](S s) -> Cell { return outDisplayName(s.set.high); }},
    {{HD_BACKUPSET_TYPE, 15, alignLeft, 1294}, inAll, [](S s) -> Cell { return dataTypeOf(s.set); }},
    {{HD_BACKUPSET_DATE, 20, alignLeft, 1241}, inAll, [](S s) -> Cell { return s.set.inserted; }},
    {{HD_RETENTION, 7, alignLeft, 1242}, inAll, [](S s) { return daysOf(s.set); }},
    {{HD_DEVICE_CLASS, 10, alignLeft, 406}, inAll, [](S s) { return admTextOrNone(s.volumes.deviceClass); }},
    {{HD_DESCR, 15, alignLeft, 506}, inAll, [](S s) -> Cell { return outDisplayName(s.set.description); }},
    {{HD_OBJECT_HAS_TOC, 10, alignLeft, 215}, inAll, [](S s) { return admYesNo(s.set.attribute.value_or(0) == 1); }},
    {{HD_FILESPACE_NAME, 30, alignLeft, 200}, inLong, [](S s) { return admNameList(s.filespaces); }},
    {{HD_IC_VOLNAME, 30, alignLeft, 417}, inLong, [](S s) { return admNameList(s.volumes.names); }}};

static AdmRc querySets(AdmCmdDesc& cmd)
{
    AdmSets wanted;
    AdmFormat format = AdmFormat::standard;
    bool hasContents = false;
    // Writes to wanted only after the word was understood. Without WHERETOCEXISTS,
    // wanted.hasContents keeps its default and the search is not told YES or NO.
    const AdmValue contents = [&](std::string_view text) {
        if (!aYesNo(hasContents)(text)) return false;
        wanted.hasContents = hasContents;
        return true;
    };
    std::vector<AdmKeyword> keywords = admSetKeywords(wanted);
    add(keywords, {{"WHEREDEVCLASS", aPattern(wanted.className)},
                   {"WHERETOCEXISTS", contents, ADM_INV_ARG_VALUE},
                   {"FORMAT", aFormat(format)}});
    if (const AdmRc rc = admOperands(cmd, 0, {aPatternList(wanted.nodes), aPatternList(wanted.names)}, keywords))
        return rc;
    std::vector<AdmFoundSet> found;
    if (const AdmRc rc = admFindSets(cmd, wanted, false, found)) return rc;
    AdmTable<ShownSet> table(cmd, columns, format);
    TmTxn txn(HERE);
    for (AdmFoundSet& one : found) {
        // Moves the entry out of the list, which is not read again afterwards.
        ShownSet shown{std::move(one)};
        // A failure ends the command here, even if earlier sets were already put into the table.
        if (const ImRc rc = imGetObjectSetFilespaceNames(txn, shown.set.id, shown.filespaces))
            return admReplyIm(cmd, rc);
        for (std::string& name : shown.filespaces) name = outDisplayName(name);
        if (!table.put(shown)) break;
    }
    return RC_OK;
}

// ---- DELETE BACKUPSET ----------------------------------------------------------------------------------------------

// Adds the sets that build on those that were found. They are deleted first: one that is in use keeps its base.
static AdmRc addDependents(const AdmCmdDesc& cmd, std::vector<AdmFoundSet>& found)
{
    TbRc rc = tbOk;
    TmTxn txn(HERE);
    // The list grows while it is walked, so sets that build on added sets are found too. If A was
    // found, B builds on A and C on B, then step 0 adds B, step 1 adds C and step 2 adds nothing.
    // An index is needed because push_back can move the elements.
    for (std::size_t i = 0; i < found.size() && !rc; i++) {
        // A copy, not a reference: push_back below may move the list while the scan for this base
        // is still going on.
        const ArchiveObject base = found[i].set;
        for (const auto& row : mixedGroupMembers.scan(txn, rc, base.node, imObjectSetFs, base.id, ImGroup::delta)) {
            // The dependent set is listed under the node name of its base.
            AdmFoundSet one{found[i].node};
            if (const ImRc failed = imGetArchiveRow(txn, row.member, one.set)) return admReplyIm(cmd, failed);
            // A set can be found by the operands and again through its base. Without this test it
            // would be deleted and reported twice.
            if (std::none_of(found.begin(), found.end(), [&](const auto& other) { return other.set.id == one.set.id; }))
                found.push_back(one);
        }
    }
    // Moves the difference sets to the front and keeps the order within both groups. Full A,
    // difference B, full C, difference D becomes B, D, A, C.
    std::stable_partition(found.begin(), found.end(),
                          [](const AdmFoundSet& one) { return one.set.type == ImObject::objectSetDifference; });
    // Also carries the result of a scan that failed, since the loop above merely stops on it.
    return admReply(cmd, admAnswerOfTable(rc));
}

// Deletes a set in a transaction of its own.
static AdmRc deleteOne(const AdmCmdDesc& cmd, const AdmFoundSet& one)
{
    const std::string name = outDisplayName(one.set.high), type = dataTypeOf(one.set);
    ImDeletion deletion{.id = one.set.id};
    deletion.setName = one.set.high;
    TmTxn txn(HERE);
    std::uint32_t deleted = 0;
    const ImRc rc = imDeleteObject(txn, deletion, deleted);
    // Returns without ending the transaction by txn.end, so nothing is committed. The caller stops
    // at this set.
    if (rc == imSetInUse) {
        outTextLogf(cmd.out, ADM_BACKUPSET_IN_USE, name, one.node, type);
        return RC_INUSE;
    }
    // A set that is already gone counts as deleted, because the wanted state is reached. Otherwise
    // success is reported only after the commit has succeeded; a failed commit falls through to
    // the error below.
    if (rc == imNotFound || (!rc && txn.end() == tmOk)) {
        outTextLogf(cmd.out, ADM_BACKUPSET_DELETED, name, one.node, type);
        return RC_OK;
    }
    outTextLogf(cmd.out, ADM_BACKUPSET_NOT_DELETED, name, one.node, rc, type);
    return RC_ERROR;
}

static AdmRc deleteSets(AdmCmdDesc& cmd)
{
    AdmSets wanted;
    bool isPreview = false;
    std::vector<AdmKeyword> keywords = admSetKeywords(wanted);
    add(keywords, {{"PREVIEW", aYesNo(isPreview)}});
    if (const AdmRc rc = admOperands(cmd, 2, {aPatternList(wanted.nodes), aPatternList(wanted.names)}, keywords))
        return rc;
    if (const AdmRc rc = admDemandFiles(cmd)) return rc;
    std::vector<AdmFoundSet> found;
    if (const AdmRc rc = admFindSets(cmd, wanted, true, found)) return rc;
    // Runs before the preview is told apart, so that a preview also names the dependent sets that
    // would go.
    if (const AdmRc rc = addDependents(cmd, found)) return rc;
    for (const AdmFoundSet& one : found) {
        if (isPreview) {
            outTextf(cmd.out, ADM_BACKUPSET_DELETED_PREVIEW, outDisplayName(one.set.high), one.node,
                     dataTypeOf(one.set));
            continue;
        }
        // The first failure ends the command. Sets deleted before it stay deleted, as each had its
        // own transaction.
        if (const AdmRc rc = deleteOne(cmd, one)) return rc;
    }
    return RC_OK;
}

// ---- UPDATE BACKUPSET ----------------------------------------------------------------------------------------------

// A set's name is the name of its series, a dot and a number.
static std::string seriesOf(const AdmFoundSet& one) { return one.set.high.substr(0, one.set.high.rfind('.')); }

static AdmRc keepLatest(const AdmCmdDesc& cmd, const AdmSets& wanted, std::vector<AdmFoundSet>& found)
{
    AdmSets every;
    // Only the nodes are taken over. Any further condition could hide a newer set, and an old one
    // would then pass as the latest.
    every.nodes = wanted.nodes;
    std::vector<AdmFoundSet> all;
    if (const AdmRc rc = admFindSets(cmd, every, false, all)) return rc;
    const auto isOld = [&all](const AdmFoundSet& one) {
        // The insertion time decides, and the object id breaks a tie: of two sets inserted at the
        // same time with ids 40 and 41, only 41 stays. As the comparison is strict, a set never
        // counts as newer than itself.
        return std::any_of(all.begin(), all.end(), [&one](const AdmFoundSet& other) {
            return other.node == one.node && seriesOf(other) == seriesOf(one) && other.set.setData == one.set.setData &&
                   std::tie(other.set.inserted, other.set.id) > std::tie(one.set.inserted, one.set.id);
        });
    };
    std::erase_if(found, isOld);
    return found.empty() ? admNothingFits(cmd) : RC_OK;
}

static AdmRc updateSets(AdmCmdDesc& cmd)
{
    AdmSets wanted;
    bool isPreview = false, onlyLatest = false;
    // Stays empty if RETENTION is not given. The keyword is required, but admOperands is only told
    // the number of positional operands, so the check follows below.
    std::optional<std::uint32_t> days;
    std::vector<AdmKeyword> keywords = admSetKeywords(wanted);
    add(keywords, {{"PREVIEW", aYesNo(isPreview)},
                   {"RETENTION", aSetRetention(days), ADM_INV_BACKUPSET_RETENTION},
                   {"VERSION", aWord<bool>(onlyLatest, {{"LATEST", 1, true}, {"ANY", 1, false}}), ADM_INV_ARG_VALUE}});
    if (const AdmRc rc = admOperands(cmd, 2, {aPatternList(wanted.nodes), aPatternList(wanted.names)}, keywords))
        return rc;
    if (!days) return admRefuse(cmd, RC_SYNTAX, ADM_NORETENTION);
    std::vector<AdmFoundSet> found;
    if (const AdmRc rc = admFindSets(cmd, wanted, true, found)) return rc;
    if (onlyLatest)
        if (const AdmRc rc = keepLatest(cmd, wanted, found)) return rc;
    return admChange(cmd, [&](AdmChange& change) {
        for (const AdmFoundSet& one : found) {
            // A preview takes the same path and gives a message for each set, but leaves out the
            // write.
            if (!isPreview)
                if (const ImRc rc = imUpdateObjectSet(change, one.set.id, *days)) return admReplyIm(cmd, rc);
            change.tell(isPreview ? ADM_BACKUPSET_UPDATED_PREVIEW : ADM_BACKUPSET_UPDATED, outDisplayName(one.set.high),
                        one.node, dataTypeOf(one.set));
        }
        return RC_OK;
    });
}

static const AdmCommands commands{
    {"DELETE BACKUPSET", deleteSets}, {"QUERY BACKUPSET", querySets}, {"UPDATE BACKUPSET", updateSets}};
