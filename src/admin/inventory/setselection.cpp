/*
 * Turns the operands of backup set commands into criteria, and finds the sets that meet them. The
 * functions that return an AdmValue give parsers that write through references, so their targets
 * must live until the operands are read. admFindSets resolves the node patterns, drops nodes
 * without authority if asked to, and calls admFindSetsOfNode for each node in one transaction.
 * That function lets the inventory query select by time and description, and compares the rest
 * itself. The checks of device class, policy and authority report through the command, while
 * admFindSetsOfNode leaves its errors to the caller.
 */
#include "admin/inventory/setselection.h"

#include "admin/fsnames.h"
#include "command/change.h"
#include "device/pvrclass.h"
#include "inventory/imarchivequery.h"
#include "kernel/pattern.h"
#include "kernel/strings.h"
#include "messages/admin.h"
#include "messages/command.h"
#include "messages/inventory.h"
#include "messages/policy.h"
#include "messages/schedule.h"
#include "output/format.h"

// ---- Operands ------------------------------------------------------------------------------------------------------

// A time without a date means today.
static AdmValue inDay(Date& to, const Date& otherwise, AdmValue value)
{
    return [&to, otherwise, value = std::move(value)](std::string_view text) {
        // foreverDate counts as not yet set because AdmSets starts `end` with it. ENDTIME alone
        // thus first makes `end` the last moment of today, and then the typed time is put in.
        if (to.isNone() || to == foreverDate) to = otherwise;
        return value(text);
    };
}

static bool takeDays(std::string_view text, std::uint32_t& days)
{
    // NOLIMIT leaves this start value in place; a typed number replaces it.
    std::uint64_t number = imKeepSetForever;
    if (!admFits(text, "NOLIMIT", 3) && !admTakeNumber(text, 0, 30'000, number)) return false;
    days = static_cast<std::uint32_t>(number);
    return true;
}
AdmValue aSetRetention(std::uint32_t& days)
{
    return [&days](std::string_view text) { return takeDays(text, days); };
}
AdmValue aSetRetention(std::optional<std::uint32_t>& days)
{
    // emplace() makes the criterion exist. Without the keyword `days` stays empty, and fits() then
    // accepts any retention.
    return [&days](std::string_view text) { return takeDays(text, days.emplace()); };
}

// Reads a list of kinds into bits: FILE,APPL gives 1 | 4 = 5, and ALL gives 7. One unknown word
// refuses the whole operand.
AdmValue aSetData(unsigned& bits)
{
    return [&bits](std::string_view text) {
        // The typed list replaces the default instead of adding to it; AdmSets starts with all
        // three bits.
        bits = 0;
        for (std::string_view item; strNextCommaItem(text, item);) {
            unsigned bit = 0;
            if (!aWord<unsigned>(bit, {{"ALL", 3, 7}, {"FILE", 4, 1}, {"IMAGE", 5, 2}, {"APPL", 4, 4}})(item))
                return false;
            bits |= bit;
        }
        return bits != 0;
    };
}

std::vector<AdmKeyword> admSetKeywords(AdmSets& wanted)
{
    constexpr std::size_t longestDescription = 255;
    const Date today = localDate(), first = beginOfDay(today), last = endOfDay(today);
    return {{"BEGINDATE", inDay(wanted.begin, first, aDate(wanted.begin)), CS_INV_BEGINDATE},
            {"BEGINTIME", inDay(wanted.begin, first, aTime(wanted.begin)), CS_INV_BEGINTIME},
            {"ENDDATE", inDay(wanted.end, last, aDate(wanted.end)), CS_INV_ENDDATE},
            {"ENDTIME", inDay(wanted.end, last, anEndTime(wanted.end)), CS_INV_ENDTIME},
            {"WHEREDESCRIPTION", aText(wanted.description, longestDescription)},
            {"WHERERETENTION", aSetRetention(wanted.days), ADM_INV_BACKUPSET_RETENTION},
            {"WHEREDATATYPE", aSetData(wanted.data), ADM_INV_ARG_VALUE}};
}

AdmRc admFindSetClass(const AdmCmdDesc& cmd, const std::string& name, DevClassPointer& devClass)
{
    if (name.empty()) return admRefuse(cmd, RC_SYNTAX, ADM_NODEVCLASS);
    if (name == "DISK") return admRefuse(cmd, RC_SYNTAX, ADM_BACKUPSET_DEVC_NOT_SEQ);
    // The caller's pointer is filled in even if the class is then refused, so it counts only with
    // RC_OK.
    devClass = pvrFindDevClass(name);
    if (devClass && devClass->type == filerTapes) return admRefuse(cmd, RC_SYNTAX, ADM_DEVCLASS_BAD_DEVTYPE, name);
    return devClass ? RC_OK : admRefuse(cmd, RC_NOTFOUND, ADM_DEVCLASS_NOT_DEFINED, name);
}

// ---- Tables of contents --------------------------------------------------------------------------------------------

AdmValue aToc(AdmToc& toc)
{
    return aWord<AdmToc>(toc, {{"YES", 1, AdmToc::yes}, {"PREFERRED", 1, AdmToc::preferred}, {"NO", 1, AdmToc::no}});
}

// `toc` goes in as the typed choice and comes out as what applies to this set. A missing policy or
// management class is refused even for `preferred`, while a missing copy group or pool only costs
// such a set its table.
AdmRc admFindTocDestination(const AdmCmdDesc& cmd, const Node& node, const std::string& setName, std::uint8_t data,
                            AdmToc& toc, const std::string& className, std::optional<TocDestination>& found)
{
    static constexpr std::uint8_t files = 1;
    const std::string type = imDataTypeName(data);
    // Sets of images or applications cannot go without a table, so `no` and `preferred` become
    // `yes` here, with a message. From then on a missing destination is an error for them.
    if (data != files && toc != AdmToc::yes) {
        outTextf(cmd.out, IM_OBJSET_TOC_RQD, node.name, setName, type);
        toc = AdmToc::yes;
    }
    if (toc == AdmToc::no) return RC_OK;
    TocDestination to;
    const TocPolicy policy = tocFindDestination(node.id, className, to);
    if (policy == TocPolicy::noPolicy) return admRefuse(cmd, RC_NOTFOUND, ADM_CMD_FAILED);
    if (policy == TocPolicy::noClass)
        return admRefuse(cmd, RC_NOTFOUND, PM_MGMTCLASS_NOT_DEFINED, to.className, to.domain, to.set);
    if (policy == TocPolicy::found) {
        found = std::move(to);
        return RC_OK;
    }
    if (toc == AdmToc::preferred) {
        toc = AdmToc::no;
        return admTell(cmd, RC_OK, ADM_BKSET_NO_TOCDEST_WARN, cmd.name, node.name, type);
    }
    if (policy == TocPolicy::noPool) return admRefuse(cmd, RC_INVDEST, ADM_BKSET_NO_TOCDEST_FAIL, node.name, type);
    return admRefuse(cmd, RC_NOTFOUND, PM_BACKUP_COPYGROUP_NOT_DEFINED, "STANDARD", to.domain, to.set, to.className);
}

// ---- Nodes ---------------------------------------------------------------------------------------------------------

AdmRc admDropForeignNodes(const AdmCmdDesc& cmd, std::vector<std::string>& nodes)
{
    // Collected apart, so `nodes` stays as it was if an authority check fails with an error.
    std::vector<std::string> own;
    for (const std::string& name : nodes) {
        const auto node = nodeDirectory.find(name);
        if (!node) continue;
        const AdmAnswer answer =
            cmd.administrator == serverConsole ? admOk : admAuthPolicy(cmd.administrator, node->domain);
        // Lack of authority over one node only drops that node. Any other failure of the check
        // ends the command.
        if (answer && answer != admNotAuthorized) return admReply(cmd, answer);
        if (answer)
            outTextf(cmd.out, ADM_NOT_AUTHORIZED_NODE, cmd.name, cmd.administrator, name);
        else
            own.push_back(name);
    }
    nodes = std::move(own);
    return nodes.empty() ? admReply(cmd, admNotAuthorized) : RC_OK;
}

// ---- Sets ----------------------------------------------------------------------------------------------------------

static bool fits(const AdmSets& wanted, const AdmNames& names, const ArchiveObject& set)
{
    // Turns the stored kind into its bit: 1, 2 and 3 become 1, 2 and 4. A set without a kind
    // counts as 1, files.
    const unsigned kind = 1u << (set.setData.value_or(1) - 1);
    return (wanted.data & kind) && names.fits(set.high) && (!wanted.days || set.setDays == wanted.days) &&
           (!wanted.hasContents || (set.attribute.value_or(0) == 1) == *wanted.hasContents);
}

ImRc admFindSetsOfNode(TmTxnDesc* txn, const Node& node, const AdmSets& wanted, std::vector<AdmFoundSet>& found)
{
    const AdmNames names = admNames(wanted.names);
    ImArchiveWanted sets{.node = node.id, .fs = imObjectSetFs};
    sets.types = {ImObject::objectSet, ImObject::objectSetDifference};
    // The query takes all names, as there can be several wanted patterns; fits() compares them.
    sets.high = sets.low = sets.owner = encodePattern("*");
    sets.description = encodePattern(wanted.description);
    sets.insertedFrom = wanted.begin;
    sets.insertedTo = wanted.end;
    const std::string className = encodePattern(strUpper(wanted.className));
    ImArchiveQuery query(txn, {node.id}, std::move(sets));
    ImFoundArchive set;
    ImRc rc;
    while (!(rc = query.next(set))) {
        if (!fits(wanted, names, set)) continue;
        AdmFoundSet one{node.name, set};
        // The device class comes with the volumes, so it can only be compared after this call.
        if (const ImRc failed = imGetObjectSetVolumes(txn, set, one.volumes)) return failed;
        const std::string& itsClass = one.volumes.deviceClass;
        // A set without a device class passes whatever class is wanted.
        if (className.empty() || itsClass.empty() || matchPattern(itsClass, className)) found.push_back(std::move(one));
    }
    // Both are normal ends: a node without sets adds nothing and isn't an error.
    return rc == imEnd || rc == imNoFs ? imOk : rc;
}

AdmRc admFindSets(const AdmCmdDesc& cmd, const AdmSets& wanted, bool demandsPolicy, std::vector<AdmFoundSet>& found)
{
    if (wanted.end < wanted.begin)
        return admRefuse(cmd, RC_SYNTAX, CS_INV_TIMERANGE, dateTimeStr(wanted.begin), dateTimeStr(wanted.end));
    std::vector<std::string> nodes;
    if (const AdmRc rc = admFindNodes(cmd, wanted.nodes, nodes)) return rc;
    if (demandsPolicy)
        if (const AdmRc rc = admDropForeignNodes(cmd, nodes)) return rc;
    TmTxn txn(HERE);
    for (const std::string& name : nodes)
        if (const auto node = nodeDirectory.find(name))
            if (const ImRc rc = admFindSetsOfNode(txn, *node, wanted, found)) return admReplyIm(cmd, rc);
    return found.empty() ? admNothingFits(cmd) : RC_OK;
}
