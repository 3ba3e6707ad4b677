// Where imported files go: defines filespaces and their access rules, and finds the filespace and policy of a file.
#include <algorithm>

#include "accounts/tables.h"
#include "export/xiimportfiles.h"
#include "inventory/imaccess.h"
#include "inventory/imfs.h"
#include "kernel/pattern.h"
#include "kernel/unicode.h"
#include "messages/export.h"
#include "output/displayname.h"
#include "output/outmsg.h"

// ---- Selected filespaces -------------------------------------------------------------------------------------------

bool XiFileImport::takesFilespace(const std::string& name) const
{
    if (!parms.choosesFilespaces()) return true;
    const std::vector<std::string>& patterns = hasUnicodeTag(name) ? parms.uniFilespaces : parms.filespaces;
    return std::any_of(patterns.begin(), patterns.end(), [&name](const std::string& pattern) {
        return matchPattern(withoutUnicodeTag(name), encodePattern(pattern));
    });
}

// ---- Filespaces ----------------------------------------------------------------------------------------------------

// Replaces the end of a name by a number: "/home" becomes "/hom1", later "/ho10".
static std::string numbered(const std::string& name, unsigned number)
{
    const std::string digits = std::to_string(number);
    std::string_view front = withoutUnicodeTag(name);
    std::size_t size =
        front.size() > digits.size() ? front.size() - digits.size() : std::min<std::size_t>(1, front.size());
    if (hasUnicodeTag(name))
        while (size > 1 && size < front.size() && isInsideCharacter(front[size])) size--;
    return std::string(front.substr(0, size)) + digits + (hasUnicodeTag(name) ? std::string(unicodeTag) : "");
}

bool XiFileImport::findFreeName(std::uint32_t node, const std::string& wanted, std::string& name)
{
    static constexpr unsigned mostTries = 99999;
    bool exists = true;
    name = wanted;
    for (unsigned number = 1; number <= mostTries; number++) {
        if (imFsExists(node, name, exists) != imOk) return false;
        if (!exists && given.emplace(node, name).second) return true;
        name = numbered(wanted, number);
    }
    return false;
}

static ImRc updateFilespace(TmTxnDesc* txn, std::uint32_t node, std::uint32_t id, const XiFilespace& record)
{
    Filespace fs;
    ImRc rc = imGetFsDefinition(txn, node, id, fs);
    if (!rc && fs.info != record.info) rc = imUpdateFsInfo(txn, node, id, record.info);
    if (!rc && fs.delimiter.value_or(0) != record.delimiter)
        rc = imUpdateFsDirDelimiter(txn, node, id, static_cast<char>(record.delimiter));
    if (!rc && fs.capacity != record.capacity) rc = imUpdateFsCapacity(txn, node, id, record.capacity);
    if (!rc && fs.occupancy != record.occupancy) rc = imUpdateFsOccupancy(txn, node, id, record.occupancy);
    return rc;
}

static ImRc addFilespace(TmTxnDesc* txn, std::uint32_t node, const XiFilespace& record, const std::string& name)
{
    static constexpr std::uint16_t converted = 1;
    Filespace fs;
    fs.node = node;
    fs.name = name;
    fs.type = record.type;
    fs.info = record.info;
    fs.delimiter = record.delimiter;
    fs.capacity = record.capacity;
    fs.occupancy = record.occupancy;
    Node row{record.node};
    if (nodes.fetch(txn, row) != tbOk) return imNoNode;
    if (row.conversionState == converted) {
        const ImRc rc = imAssignImportFsId(txn, node, fs.id);
        return rc ? rc : imImportFs(txn, fs);
    }
    fs.nameCode = hasUnicodeTag(name) ? imUnicodeFs : record.nameCode;
    fs.renamePrompt = !hasUnicodeTag(name);
    fs.localPolicy = row.type != NodeType::server;
    return imAddFs(txn, fs);
}

ImRc xiDefineFilespace(std::uint32_t node, const XiFilespace& record, const std::string& name, std::uint32_t& fs)
{
    TmTxn own(HERE);
    ImRc rc = imGetFsId(own, node, name, fs);
    if (rc == imNoFs) {
        rc = addFilespace(own, node, record, name);
        if (!rc) rc = imGetFsId(own, node, name, fs);
    } else if (!rc)
        rc = updateFilespace(own, node, fs, record);
    return rc || own.end() == tmOk ? rc : imAborted;
}

// Tells the exporting server the filespace's name here, for a restart. No name: the filespace is not taken.
XiRc XiFileImport::answerFilespace(const XiFilespace& record, const std::string& name)
{
    if (!parms.isRestartable || parms.isRestarted || parms.preview) return xiOk;
    return import.input.reply(xiFilespaceAnswers.put({1, record.node, record.name, name}));
}

XiRc XiFileImport::readFilespace()
{
    XiFilespace record;
    if (!xiFilespaceLayout.get(import.records.record(), parms.streamVersion, record)) return refuseRecord();
    if (const XiRc rc = import.isInTxn ? xiOk : commit()) return rc;
    const bool isPlaced = !record.nameOnTarget.empty(); // an earlier run of the export has defined the filespace
    const std::uint32_t node = admGetNodeId(record.node).value_or(0); // 0: it is not here
    std::string name = isPlaced ? record.nameOnTarget : record.name;
    filespaceRecords++;
    if (parms.isRestarted && isPlaced && node && !parms.preview) {
        bool isEmpty = false;
        if (imFsIsEmpty(node, name, isEmpty) != imOk) return xiInternal;
        if (isEmpty) emptyOnes.push_back(filespaceRecords);
    }
    if ((!node && !parms.preview) || !xiTakesNode(import, record.node) || (!isPlaced && !takesFilespace(record.name)))
        return answerFilespace(record, {});
    import.missing.erase(std::string(withoutUnicodeTag(record.name)));
    if (node && !parms.mergeFilespaces && !isPlaced && !findFreeName(node, record.name, name)) return xiInternal;
    outMsgf(XI_OP_PROC_FS_AS_FS, parms.command, outDisplayName(record.name), record.node, outDisplayName(name));
    if (name != record.name)
        parms.renamed.push_back(outDisplayName(record.name) + " of " + record.node + " is " + outDisplayName(name));
    if (!parms.preview) {
        Target target{node};
        if (const ImRc rc = xiDefineFilespace(node, record, name, target.fs)) {
            outMsgf(XI_IMP_FS_ABORT, parms.command, outDisplayName(name), record.node, static_cast<int>(rc));
            return xiInternal;
        }
        targets[{record.node, record.name}] = target;
        place = {};
    }
    parms.count(xiFilespaces);
    parms.bytes += import.records.record().size();
    return answerFilespace(record, name);
}

// ---- Access rules --------------------------------------------------------------------------------------------------

XiRc XiFileImport::addRule(const XiAccessRule& record, const Target& target)
{
    for (const ImCopy copy : {ImCopy::backup, ImCopy::archive}) {
        if (!xiTakes(parms.fileData, copy) || (record.copy && record.copy != static_cast<std::uint8_t>(copy))) continue;
        TmTxn own(HERE);
        AccessRule rule{.node = target.node, .owner = record.owner, .copy = copy, .fs = target.fs};
        rule.high = record.high;
        rule.low = record.low;
        rule.accessNode = record.accessNode;
        rule.accessOwner = record.accessOwner;
        if (!imIsFsDefined(own, target.node, target.fs)) continue;
        const ImRc rc = imAddAuthRule(own, rule);
        if (rc == imRuleExists) continue;
        if (rc || own.end() != tmOk) return xiTxnFailed;
    }
    return xiOk;
}

XiRc XiFileImport::readAccessRule()
{
    XiAccessRule record;
    if (!xiAccessRuleLayout.get(import.records.record(), parms.streamVersion, record)) return refuseRecord();
    if (!xiTakesNode(import, record.node)) return xiOk;
    if (!record.filespace.empty() && !takesFilespace(record.filespace)) return xiOk;
    parms.bytes += import.records.record().size();
    if (parms.preview) return xiOk;
    if (const XiRc rc = import.isInTxn ? xiOk : commit()) return rc;
    for (const auto& [there, here] : targets)
        if (there.first == record.node && (record.filespace.empty() || there.second == record.filespace))
            if (const XiRc rc = addRule(record, here)) return rc;
    return xiOk;
}

// ---- The place of a file -------------------------------------------------------------------------------------------

void XiFileImport::reportDeletedFilespace()
{
    if (warned.insert({"F", place.node, place.filespace}).second)
        outMsgf(XI_TXN_FAILED_INV_FS, outDisplayName(place.filespace), place.node);
}

void XiFileImport::useFilespace(const std::string& node, const std::string& filespace)
{
    const TmTxn reads(HERE);
    Target target{admGetNodeId(node).value_or(0)};
    if (imGetFsId(reads, target.node, filespace, target.fs) != imOk) target = {};
    targets = {{{node, filespace}, target}};
    place = {};
    firstId = 0;
    ownIds.clear();
}

// Finds the filespace and the policy for a file.
XiRc XiFileImport::openPlace(const XiObjectRecord& record)
{
    if (place.node == record.node && place.filespace == record.filespace) return xiOk;
    if (const XiRc rc = import.isInTxn ? xiOk : commit()) return rc;
    const TmTxn reads(HERE);
    place = {record.node, record.filespace};
    const auto target = targets.find({record.node, record.filespace});
    const bool isKnown = target != targets.end();
    Node node{isKnown ? admNodeNameForId(target->second.node) : ""};
    if (!isKnown || nodes.fetch(reads, node) != tbOk ||
        imGetFsName(reads, node.id, target->second.fs, place.name) != imOk) {
        reportDeletedFilespace();
        return xiOk;
    }
    place.nodeId = node.id;
    place.fs = target->second.fs;
    place.aggregates = node.aggregates;
    place.hasSubfiles = node.hasSubfiles;
    place.policy = pmOpenDomain(node.id);
    if (!place.policy) place.fs = 0;
    return xiOk;
}

void XiFileImport::moveDates(Date& date) const
{
    if (parms.datesRelative) date = addSeconds(date, secondsFromTo(parms.streamDate, parms.started));
}

void XiFileImport::warnOnce(Message<Text, Text, Text> message, const std::string& group, const std::string& className)
{
    if (warned.insert({std::to_string(message.number), className, place.policy->name}).second)
        outMsgf(message, group, className, place.policy->name);
}

// Finds a file's policy. If its management class is unknown here or has no pool, the default class applies.
bool XiFileImport::bind(const XiObjectRecord& record, CopyType type, XiBinding& binding)
{
    const bool isBackup = type == CopyType::backup;
    const PolicyClass* const found =
        record.managementClass == "DEFAULT" ? nullptr : place.policy->findClass(record.managementClass);
    const CopyGroup* group = found ? place.policy->group(found->id, type) : nullptr;
    if (group && !group->pool.empty()) {
        binding = {found->id, group->id, group->pool};
        return true;
    }
    if (found)
        warnOnce(isBackup ? XI_INV_BACKUP_CGMC : XI_INV_ARCHIVE_CGMC, group ? group->name : "STANDARD", found->name);
    group = place.policy->group(pmDefaultClass, type);
    if (group && !group->pool.empty()) {
        binding = {pmDefaultClass, group->id, group->pool};
        return true;
    }
    if (warned.insert({isBackup ? "B" : "A", record.managementClass, place.policy->name}).second)
        outMsgf(isBackup ? XI_NONE_BACKUP_CGMC : XI_NONE_ARCHIVE_CGMC, place.policy->name, record.managementClass);
    return false;
}

bool XiFileImport::bindMigrated(const XiObjectRecord& record, XiBinding& binding)
{
    const auto canTake = [](const PolicyClass* one) {
        return one && one->technique != SpaceTechnique::none && !one->migrationPool.empty();
    };
    const PolicyClass* const found =
        record.managementClass == "DEFAULT" ? nullptr : place.policy->findClass(record.managementClass);
    const PolicyClass* const usual = place.policy->findClass(pmDefaultClass);
    const auto isFirst = [&](const char* what) {
        return warned.insert({what, record.managementClass, place.policy->name}).second;
    };
    if (canTake(found))
        binding = {found->id, 0, found->migrationPool};
    else if (found && isFirst("M"))
        outMsgf(XI_INV_SPACEMG_ATTR, found->name, place.policy->name);
    if (canTake(found)) return true;
    if (canTake(usual)) binding = {pmDefaultClass, 0, usual->migrationPool};
    if (!canTake(usual) && isFirst("N")) outMsgf(XI_NONE_SPACEMG_ATTR, place.policy->name, record.managementClass);
    return canTake(usual);
}
