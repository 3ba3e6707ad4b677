#include "accounts/admin.h"
#include "accounts/email.h"
#include "accounts/managed.h"
#include "accounts/proxy.h"
#include "accounts/settings.h"
#include "command/names.h"
#include "command/rights.h"
#include "export/xiexportdefs.h"
#include "inventory/imaccess.h"
#include "inventory/imfs.h"
#include "kernel/pattern.h"
#include "kernel/strings.h"
#include "output/displayname.h"

// ---- Option sets ---------------------------------------------------------------------------------------------------

XiRc xiExportOptionSets(XiExport& run, const std::set<std::string>* wanted)
{
    return xiForEach(optionSets, [&](const OptionSet& set) {
        if (wanted && !wanted->contains(set.name)) return xiOk;
        outMsgf(XI_OP_PROC_OPTSET, run.parms.command, set.name);
        const XiRc rc = xiPut(run, xiOptionSetLayout, {set.name, set.description}, set.name, xiOptionSets);
        const auto putOption = [&run](const ClientOption& option) {
            const std::string force = option.isForced ? outGetMsgText(RESP_YES) : outGetMsgText(RESP_NO);
            return xiPut(run, xiClientOptionLayout, {option.set, option.name, option.value, force, option.number},
                         option.name);
        };
        return rc ? rc : xiForEach(clientOptions, putOption, set.name);
    });
}

// ---- Administrators ------------------------------------------------------------------------------------------------

namespace
{
struct Secret {
    std::string content{};
    std::uint32_t cipher = 0;
    std::uint16_t size = 0; // of the password
};
} // namespace

// Enciphers a stored password for the record.
static Secret secretOf(const XiExport& run, const std::string& owner, const StoredPassword& stored, std::uint32_t id,
                       Message<Text, Text, Text, Text> missing)
{
    Secret secret;
    AdmSecret password;
    if (stored.bytes.empty()) return secret;
    const bool isKnown = admDecryptPassword(stored, id, password.text) == admOk && !password.text.empty();
    if (!isKnown || !xiProtect(owner, run.parms.cipher, password.text, secret.content)) {
        outMsgf(missing, run.parms.command, owner, owner, owner);
        return {};
    }
    secret.cipher = static_cast<std::uint32_t>(run.parms.cipher);
    secret.size = static_cast<std::uint16_t>(password.text.size());
    return secret;
}

static std::uint32_t daysOf(std::optional<std::uint32_t> days) { return !days ? 0 : *days ? *days : xiAlways; }

static XiRc putAuthority(XiExport& run, const std::string& admin, XiType type, const std::string& scope = {})
{
    return xiPut(run, xiAuthorityLayout(type), {admin, scope}, admin);
}

static XiRc putScope(XiExport& run, const std::string& admin, XiType type, const AdminScope& scope)
{
    if (scope.all) return putAuthority(run, admin, type);
    for (const std::string& name : scope.names)
        if (const XiRc rc = putAuthority(run, admin, type, name)) return rc;
    return xiOk;
}

static XiRc putAuthorities(XiExport& run, const AdminEntry& admin)
{
    XiRc rc = admin.isSystem ? putAuthority(run, admin.name, XiType::systemAuthority) : xiOk;
    if (!rc) rc = putScope(run, admin.name, XiType::policyAuthority, admin.policy);
    if (!rc) rc = putScope(run, admin.name, XiType::storageAuthority, admin.storage);
    for (const auto& [id, owns] : admin.nodes) {
        const std::string node = admNodeNameForId(id);
        const XiType type = owns ? XiType::ownerAuthority : XiType::accessAuthority;
        if (!rc && !node.empty()) rc = putAuthority(run, admin.name, type, node);
    }
    if (!rc && admin.isAnalyst) rc = putAuthority(run, admin.name, XiType::analystAuthority);
    if (!rc && admin.isOperator) rc = putAuthority(run, admin.name, XiType::operatorAuthority);
    return rc;
}

static XiRc emailsOf(const Table<EmailAddress>& table, std::uint32_t id, std::string& emails)
{
    std::vector<std::string> found;
    TmTxn txn(HERE);
    if (admGetEmailAddrs(txn, table, id, found) != admOk) return xiInternal;
    emails = strJoin(found, ",");
    return xiOk;
}

static XiRc putAdmin(XiExport& run, const AdminEntry& entry)
{
    const Secret secret = secretOf(run, entry.name, {entry.password, entry.cipher}, entry.id, XI_ADMIN_PW_ERROR);
    XiAdmin admin;
    admin.name = entry.name;
    admin.password = secret.content;
    admin.contact = entry.contact;
    admin.isLocked = entry.isLocked;
    admin.passwordDays = daysOf(entry.passwordDays);
    admin.cipher = secret.cipher;
    admin.passwordSize = secret.size;
    if (const XiRc rc = emailsOf(adminEmails, entry.id, admin.emails)) return rc;
    outMsgf(XI_OP_PROC_ADMIN, run.parms.command, entry.name);
    const XiRc rc = xiPut(run, xiAdminLayout, admin, entry.name, xiAdmins);
    return rc ? rc : putAuthorities(run, entry);
}

XiRc xiExportAdmins(XiExport& run)
{
    static constexpr std::string_view builtIn[] = {serverConsole, "OPEN_REGISTRATION", admConfigManager};
    XiRc rc = xiOk;
    bool hasAny = false;
    admForEach(adminDirectory, admNames(run.parms.admins), [&](const AdminEntry& admin) {
        const bool isLeftOut = std::find(std::begin(builtIn), std::end(builtIn), admin.name) != std::end(builtIn) ||
                               (run.parms.classes && !admHolds(admin, run.parms.classes));
        if (isLeftOut) return true;
        hasAny = true;
        rc = putAdmin(run, admin);
        return !rc;
    });
    if (!rc && !hasAny) outMsgf(XI_NO_ADMINS_FOUND, run.parms.command);
    return rc;
}

// ---- Filespaces ----------------------------------------------------------------------------------------------------

static bool isWanted(const XiParms& parms, const Filespace& fs)
{
    const auto fits = [](const std::vector<std::string>& patterns, const std::string& name) {
        return std::any_of(patterns.begin(), patterns.end(),
                           [&name](const std::string& pattern) { return matchPattern(name, encodePattern(pattern)); });
    };
    if (!parms.choosesFilespaces()) return true;
    if (std::find(parms.fsIds.begin(), parms.fsIds.end(), fs.id) != parms.fsIds.end()) return true;
    return fits(fs.isUnicode() ? parms.uniFilespaces : parms.filespaces, outDisplayName(fs.name));
}

static const XiRestartFs* findEarlier(const XiParms& parms, const std::string& node, const std::string& name)
{
    for (const XiRestartFs& fs : parms.restartFilespaces)
        if (fs.node == node && fs.name == name) return &fs;
    return nullptr;
}

static XiRc putFilespace(XiExport& run, const std::string& node, const Filespace& row)
{
    XiParms& parms = run.parms;
    XiFilespace fs;
    fs.node = node;
    fs.name = row.name;
    fs.type = row.type;
    fs.info = row.info;
    fs.delimiter = row.delimiter.value_or(0);
    fs.nameCode = row.nameCode.value_or(0);
    fs.occupancy = row.occupancy;
    fs.capacity = row.capacity;
    const XiRestartFs* const earlier = findEarlier(parms, node, row.name);
    if (earlier) fs.nameOnTarget = earlier->nameOnTarget;
    outMsgf(XI_OP_PROC_FS, parms.command, outDisplayName(row.name), node, static_cast<int>(row.id));
    const std::vector<std::byte> record = xiFilespaceLayout.put(fs);
    const bool wasRefused = parms.isRestarted && earlier && fs.nameOnTarget.empty();
    const XiRc rc = wasRefused ? xiRefused : run.output ? run.output->writeFilespace(record, node, row) : xiOk;
    if (rc == xiRefused) {
        outMsgf(XI_FS_REFUSED, parms.command, parms.server, outDisplayName(row.name), node);
        parms.isIncomplete = true;
        return xiOk;
    }
    if (rc) return rc;
    const std::size_t number = run.filespaces.size() + 1;
    run.filespaces[{row.node, row.id}] = {node, row.name, number};
    if (run.isRepeated) return xiOk;
    parms.bytes += record.size();
    parms.count(xiFilespaces);
    return xiOk;
}

static XiRc exportFilespaces(XiExport& run, const Node& node)
{
    std::vector<Filespace> wanted;
    XiRc rc = xiForEach(
        filespaces,
        [&](const Filespace& fs) {
            const bool isChosen =
                run.parms.isRestarted ? findEarlier(run.parms, node.name, fs.name) != nullptr : isWanted(run.parms, fs);
            if (isChosen && !imIsFsHidden(node.id, fs.id)) wanted.push_back(fs);
            return xiOk;
        },
        node.id);
    for (const Filespace& fs : wanted) {
        if (!rc) rc = run.parms.whyStop();
        if (!rc) rc = putFilespace(run, node.name, fs);
    }
    return rc;
}

static XiRc exportRules(XiExport& run, const std::vector<Node>& nodes)
{
    static constexpr std::pair<ImCopy, std::uint8_t> copies[] = {{ImCopy::backup, 1}, {ImCopy::archive, 2}};
    for (const Node& node : nodes) {
        std::vector<AccessRule> rules;
        if (const TmTxn txn(HERE); imGetAuthRules(txn, {node.id}, rules) != imOk) return xiInternal;
        for (const AccessRule& row : rules) {
            XiAccessRule rule{node.name, row.owner, 0, row.accessNode, row.accessOwner, {}, row.high, row.low};
            for (const auto& [copy, code] : copies)
                if (row.copy == copy) rule.copy = code;
            if (const XiAnnounced* const fs = run.announced(node.id, row.fs)) rule.filespace = fs->filespace;
            if (row.fs && rule.filespace.empty()) continue; // its filespace is not exported
            if (const XiRc rc = xiPut(run, xiAccessRuleLayout, rule, node.name)) return rc;
        }
    }
    return xiOk;
}

// ---- Nodes ---------------------------------------------------------------------------------------------------------

// Finds a node's proxy partners. Each pair is in the records of both nodes, so a list that is too long can be left out.
static XiRc partnersOf(const Node& node, XiNode& record)
{
    static constexpr std::size_t longestList = 12'000;
    std::vector<std::string> targets, agents;
    TmTxn txn(HERE);
    if (admProxyPartners(txn, ProxySide::agent, node.id, targets) != admOk) return xiInternal;
    if (admProxyPartners(txn, ProxySide::target, node.id, agents) != admOk) return xiInternal;
    for (const auto& [names, list] : {std::pair(&targets, &record.targets), std::pair(&agents, &record.agents)}) {
        for (const std::string& name : *names) *list += name + ",";
        if (list->size() > longestList) list->clear();
    }
    return xiOk;
}

static XiRc putNode(XiExport& run, const Node& node)
{
    static constexpr const char* paths[] = {"ANY", "LAN", "LANFREE"};
    const Secret secret = secretOf(run, node.name, {node.password, node.cipher}, node.id, XI_NODE_PW_ERROR);
    XiNode record;
    record.name = node.name;
    record.domain = node.domain;
    record.password = secret.content;
    record.contact = node.contact;
    record.platform = node.platform;
    record.compression = static_cast<std::uint16_t>((node.compression + 2) % 3);
    record.conversionState = static_cast<std::uint8_t>(node.conversionState <= 3 ? node.conversionState : 0);
    record.mountPoints = static_cast<std::uint8_t>(std::min<int>(node.maxMountPoints + 1, 255));
    record.keepsMountPoint = node.keepsMountPoint;
    record.mayDeleteArchives = node.mayDeleteArchives;
    record.mayDeleteBackups = node.mayDeleteBackups;
    record.isLocked = node.isLocked;
    const auto owner = adminDirectory.find(node.name);
    record.hasNoOwner = !owner || !owner->nodes.contains(node.id);
    record.url = node.url;
    record.optionSet = node.optionSet;
    record.aggregates = node.aggregates;
    record.type = node.type == NodeType::server ? 1 : node.type == NodeType::nas ? 2 : 0;
    record.passwordDays = daysOf(node.passwordDays);
    record.autoFsRename = node.autoFsRename;
    record.validateProtocol = static_cast<std::uint16_t>((3 - node.validateProtocol) % 3);
    record.txnGroupMax = node.txnGroupMax;
    record.writePath = paths[node.writePath];
    record.readPath = paths[node.readPath];
    record.sessionsByServerOnly = node.sessionsByServerOnly;
    record.highAddress = node.highAddress;
    record.lowAddress = node.lowAddress;
    record.cipher = secret.cipher;
    record.passwordSize = secret.size;
    if (const XiRc rc = emailsOf(nodeEmails, node.id, record.emails)) return rc;
    if (const XiRc rc = partnersOf(node, record)) return rc;
    outMsgf(XI_OP_PROC_NODE, run.parms.command, node.name, node.domain);
    return xiPut(run, xiNodeLayout, record, node.name, xiNodes);
}

std::vector<Node> xiFindNodes(const XiParms& parms)
{
    const AdmNames domains = admNames(parms.domains);
    std::vector<Node> found;
    admForEach(nodeDirectory, admNames(parms.nodes), [&](const Node& node) {
        if (domains.fits(node.domain)) found.push_back(node);
        return true;
    });
    return found;
}

XiRc xiExportNodes(XiExport& run, const std::vector<Node>& wanted)
{
    for (const Node& node : wanted) {
        if (const XiRc rc = putNode(run, node)) return rc;
        if (run.parms.fileData == XiFileData::none) continue;
        if (const XiRc rc = exportFilespaces(run, node)) return rc;
    }
    if (wanted.empty()) outMsgf(XI_NO_NODES_FOUND, run.parms.command);
    return run.parms.fileData == XiFileData::none ? xiOk : exportRules(run, wanted);
}
