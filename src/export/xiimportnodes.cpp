#include "accounts/accounts.h"
#include "accounts/settings.h"
#include "export/xiimportdefs.h"
#include "kernel/convert.h"
#include "kernel/crypt.h"
#include "kernel/strings.h"
#include "messages/export.h"
#include "messages/output.h"
#include "platform/point.h"
#include "policy/pmtables.h"

// ---- Shared by nodes and administrators ----------------------------------------------------------------------------

static XiRc readPassword(const XiParms& parms, const std::string& owner, std::uint32_t cipher, std::string& password,
                         std::uint16_t size)
{
    constexpr int firstVersion = 4, firstWithCipher = 15;
    if (password.empty()) return xiOk;
    if (parms.streamVersion < firstVersion) {
        cvtEbcdicToAscii(password);
        return xiOk;
    }
    const XiCipher by = parms.streamVersion < firstWithCipher ? XiCipher::des : static_cast<XiCipher>(cipher);
    if (by == XiCipher::aes && !isAesAvailable()) {
        outMsgf(XI_DECRYPTION_ERROR, parms.command);
        return xiInternal;
    }
    AdmSecret secret;
    const std::size_t clearSize = parms.streamVersion < firstWithCipher ? password.size() : size;
    if (!xiRecover(owner, by, password, clearSize, secret.text)) {
        outMsgf(XI_SECRET_UNREADABLE, parms.command, owner);
        return xiInternal;
    }
    password = secret.text;
    return xiOk;
}

static void addPassword(XiDefinition& definition, const std::string& password)
{
    if (!password.empty()) definition.name += ' ' + pkQuote(password);
}

static void addDays(XiDefinition& definition, std::uint32_t days)
{
    if (days) definition.add("PASSEXP", days == xiAlways ? 0 : days);
}

template <typename Entry>
static XiRc lock(XiImport& import, const std::string& kind, const Directory<Entry>& directory, const std::string& name,
                 std::uint16_t isLocked, Message<Text, Text> invalid)
{
    const auto here = directory.find(name);
    if (import.parms.preview || isLocked == (here && here->isLocked)) return xiOk;
    const std::string command = (isLocked ? "LOCK " : "UNLOCK ") + kind + ' ' + xiWords({name});
    if (isLocked <= 1) return XiDefinitions::of(import).give(command, {RC_INUSE});
    outMsgf(invalid, import.parms.command, name);
    import.parms.count(xiErrors);
    return xiOk;
}

// ---- Nodes ---------------------------------------------------------------------------------------------------------

static XiRc findDomain(XiImport& import, XiNode& node)
{
    bool exists = XiDefinitions::of(import).domains.contains(node.domain);
    if (const XiRc rc = exists ? xiOk : xiLookFor(policyDomains, {node.domain}, exists)) return rc;
    if (exists) return xiOk;
    if (const auto here = nodeDirectory.find(node.name)) { // an existing node keeps its domain
        node.domain = here->domain;
        return xiOk;
    }
    outMsgf(XI_IMP_NODE_DOM_STANDARD, import.parms.command, node.domain, node.name);
    node.domain = "STANDARD";
    return xiOk;
}

static void noteProxies(XiImport& import, const XiNode& node)
{
    auto& proxies = XiDefinitions::of(import).proxies;
    std::string_view agents(node.agents), targets(node.targets);
    if (!import.parms.proxyNodeAssoc) return;
    for (std::string_view one; strNextCommaItem(agents, one);)
        if (!one.empty()) proxies.emplace(node.name, one);
    for (std::string_view one; strNextCommaItem(targets, one);)
        if (!one.empty()) proxies.emplace(one, node.name);
}

static XiDefinition definitionOf(const XiNode& node, bool hasAdmins)
{
    static constexpr const char* yesNoClient[] = {"NO", "YES", "CLIENT"};
    static constexpr const char* protocols[] = {"NO", "ALL", "DATAONLY"};
    static constexpr const char* types[] = {"TYPE=CLIENT", "TYPE=SERVER", "TYPE=NAS"};
    const auto yesNo = [](std::uint16_t value) { return value ? "YES" : "NO"; };
    XiDefinition definition{"REGISTER NODE", "UPDATE NODE", xiWords({node.name})};
    addPassword(definition, node.password);
    definition.add("DOMAIN", node.domain).add("CONTACT", node.contact);
    if (node.compression <= 2) definition.add("COMPRESSION", yesNoClient[node.compression]);
    if (node.mayDeleteArchives <= 1) definition.add("ARCHDELETE", yesNo(node.mayDeleteArchives));
    if (node.mayDeleteBackups <= 1) definition.add("BACKDELETE", yesNo(node.mayDeleteBackups));
    definition.add("URL", node.url).add("CLOPTSET", node.optionSet);
    if (node.type == 0) definition.add("FILEAGGR", yesNo(node.aggregates));
    addDays(definition, node.passwordDays);
    if (node.autoFsRename <= 2) definition.add("AUTOFSRENAME", yesNoClient[node.autoFsRename]);
    definition.add("VALIDATEPROTOCOL", protocols[node.validateProtocol <= 2 ? node.validateProtocol : 0]);
    definition.add("TXNGROUPMAX", node.txnGroupMax);
    if (node.mountPoints) definition.add("MAXNUMMP", node.mountPoints - 1u).add("KEEPMP", yesNo(node.keepsMountPoint));
    definition.addGiven("DATAWRITEPATH", node.writePath)
        .addGiven("DATAREADPATH", node.readPath)
        .add("HLADDRESS", node.highAddress)
        .add("LLADDRESS", node.lowAddress)
        .add("SESSIONINIT", node.sessionsByServerOnly == 1 ? "SERVERONLY" : "CLIENTORSERVER")
        .add("EMAILADDRESS", node.emails);
    definition.onlyWhenNew.push_back(types[node.type <= 2 ? node.type : 1]);
    if (hasAdmins || node.hasNoOwner) definition.onlyWhenNew.push_back("USERID=NONE");
    return definition;
}

static void tellInvalidValues(XiParms& parms, const XiNode& node, XiOutcome outcome)
{
    static constexpr Message<Text, Text> compression[] = {XI_IMP_INV_NODE_COMPRESS, XI_IMP_INV_NODE_COMPRESS_REG,
                                                          XI_IMP_INV_NODE_COMPRESS_UPD};
    static constexpr Message<Text, Text> archives[] = {XI_IMP_INV_NODE_ARCHDEL, XI_IMP_INV_NODE_ARCHDEL_REG,
                                                       XI_IMP_INV_NODE_ARCHDEL_UPD};
    static constexpr Message<Text, Text> backups[] = {XI_IMP_INV_NODE_BACKDEL, XI_IMP_INV_NODE_BACKDEL_REG,
                                                      XI_IMP_INV_NODE_BACKDEL_UPD};
    if (node.compression > 2) xiTellInvalid(parms, outcome, compression, node.name);
    if (node.mayDeleteArchives > 1) xiTellInvalid(parms, outcome, archives, node.name);
    if (node.mayDeleteBackups > 1) xiTellInvalid(parms, outcome, backups, node.name);
}

static XiRc raiseConversion(XiImport& import, const XiNode& node)
{
    constexpr std::uint16_t most = 3;
    std::uint16_t state = 0;
    const AdmAnswer answer = getNodeConv(node.name, state);
    if (answer && answer != admNoNode) {
        outDiagf(HERE, "Error obtaining the conversion state for node %s.~", node.name.c_str());
        return xiInternal;
    }
    if (node.conversionState > most || node.conversionState <= (state > most ? 0 : state)) return xiOk;
    const AdmAnswer changed = setNodeConv(node.name, node.conversionState);
    if (!changed) return xiOk;
    outMsgf(ADM_NAME_ABORTED, node.name);
    import.parms.count(xiErrors);
    return xiOk;
}

static XiRc readNode(XiImport& import)
{
    XiNode node;
    XiOutcome outcome;
    XiParms& parms = import.parms;
    XiDefinitions& definitions = XiDefinitions::of(import);
    if (const XiRc rc = definitions.storeOptionSet()) return rc;
    if (const XiRc rc = definitions.activate()) return rc;
    if (const XiRc rc = xiRead(import, xiNodeLayout, node)) return rc;
    if (!definitions.fits(parms.nodes, node.name) || !definitions.fits(parms.domains, node.domain)) {
        definitions.leftNodes.insert(node.name);
        return xiOk;
    }
    if (const XiRc rc = readPassword(parms, node.name, node.cipher, node.password, node.passwordSize)) return rc;
    if (const XiRc rc = findDomain(import, node)) return rc;
    noteProxies(import, node);
    outMsgf(XI_OP_PROC_NODE, parms.command, node.name, node.domain);
    const bool exists = nodeDirectory.find(node.name) != nullptr;
    const bool hasAdmins = parms.kind == XiKind::server && parms.streamKind == XiKind::server;
    const XiDefinition definition = definitionOf(node, hasAdmins);
    if (const XiRc rc = definitions.defineOrUpdate(definition, exists, outcome)) return rc;
    if (outcome == XiOutcome::refused && !exists) {
        definitions.leftNodes.insert(node.name);
        parms.isIncomplete = true;
    }
    if (!xiIsDone(outcome)) return xiOk;
    tellInvalidValues(parms, node, outcome);
    if (const XiRc rc = lock(import, "NODE", nodeDirectory, node.name, node.isLocked, XI_IMP_INV_NODE_LOCKSTATE))
        return rc;
    if (const XiRc rc = parms.preview ? xiOk : raiseConversion(import, node)) return rc;
    definitions.count(xiNodes);
    return xiOk;
}

bool xiTakesNode(XiImport& import, const std::string& node)
{
    XiDefinitions& definitions = XiDefinitions::of(import);
    return definitions.fits(import.parms.nodes, node) && !definitions.leftNodes.contains(node);
}

// ---- Administrators ------------------------------------------------------------------------------------------------

static XiRc readAdmin(XiImport& import)
{
    XiAdmin admin;
    XiOutcome outcome;
    XiParms& parms = import.parms;
    XiDefinitions& definitions = XiDefinitions::of(import);
    if (const XiRc rc = definitions.activate()) return rc;
    if (const XiRc rc = xiRead(import, xiAdminLayout, admin)) return rc;
    if (!definitions.fits(parms.admins, admin.name)) return xiOk;
    if (const XiRc rc = readPassword(parms, admin.name, admin.cipher, admin.password, admin.passwordSize)) return rc;
    outMsgf(XI_OP_PROC_ADMIN, parms.command, admin.name);
    XiDefinition definition{"REGISTER ADMIN", "UPDATE ADMIN", xiWords({admin.name})};
    addPassword(definition, admin.password);
    definition.add("CONTACT", admin.contact).add("EMAILADDRESS", admin.emails);
    addDays(definition, admin.passwordDays);
    const bool exists = adminDirectory.find(admin.name) != nullptr;
    if (const XiRc rc = definitions.defineOrUpdate(definition, exists, outcome)) return rc;
    if (!xiIsDone(outcome)) {
        definitions.leftAdmins.insert(admin.name);
        return xiOk;
    }
    // The next records grant what he has in the export. It lacks rights over nodes that have moved before: these stay.
    const std::string revoke =
        "REVOKE AUTHORITY " + xiWords({admin.name}) + " CLASSES=SYSTEM,POLICY,STORAGE,OPERATOR,ANALYST";
    if (outcome == XiOutcome::updated && !parms.preview && admin.name != parms.administrator && !POINT("xi.revokes"))
        if (const XiRc rc = definitions.give(revoke, {RC_NOTFOUND, RC_INUSE})) return rc;
    if (const XiRc rc = lock(import, "ADMIN", adminDirectory, admin.name, admin.isLocked, XI_IMP_INV_ADMIN_LOCKSTATE))
        return rc;
    definitions.count(xiAdmins);
    return xiOk;
}

static std::string grantOf(XiType type, const std::string& scope)
{
    switch (type) {
    case XiType::policyAuthority:
        return "CLASSES=POLICY" + (scope.empty() ? "" : " DOMAINS=" + pkQuote(scope));
    case XiType::storageAuthority:
        return scope.empty() ? "CLASSES=STORAGE" : "STGPOOLS=" + pkQuote(scope);
    case XiType::operatorAuthority:
        return "CLASSES=OPERATOR";
    case XiType::analystAuthority:
        return "CLASSES=ANALYST";
    case XiType::accessAuthority:
        return "CLASSES=NODE AUTHORITY=ACCESS NODE=" + pkQuote(scope);
    case XiType::ownerAuthority:
        return "CLASSES=NODE AUTHORITY=OWNER NODE=" + pkQuote(scope);
    default:
        return "CLASSES=SYSTEM";
    }
}

static XiRc readAuthority(XiImport& import)
{
    XiAuthority authority;
    const XiType type = import.records.type();
    XiDefinitions& definitions = XiDefinitions::of(import);
    if (const XiRc rc = xiRead(import, xiAuthorityLayout(type), authority)) return rc;
    if (!definitions.fits(import.parms.admins, authority.admin)) return xiOk;
    if (definitions.leftAdmins.contains(authority.admin)) return xiOk;
    definitions.count();
    if (import.parms.preview) return xiOk;
    const std::string command = "GRANT AUTHORITY " + xiWords({authority.admin}) + ' ' + grantOf(type, authority.scope);
    const bool isForNode = type == XiType::accessAuthority || type == XiType::ownerAuthority;
    if (!isForNode) return definitions.give(command, {RC_EXISTS});
    definitions.nodeAuthorities.emplace_back(authority.scope, command);
    return xiOk;
}

// ---- Client option sets --------------------------------------------------------------------------------------------

static XiRc readOptionSet(XiImport& import)
{
    XiOptionSet set;
    XiDefinitions& definitions = XiDefinitions::of(import);
    if (const XiRc rc = definitions.storeOptionSet()) return rc;
    if (const XiRc rc = xiRead(import, xiOptionSetLayout, set)) return rc;
    outMsgf(XI_OP_PROC_OPTSET, import.parms.command, set.name);
    definitions.optionSet = set;
    definitions.count();
    return xiOk;
}

static XiRc readClientOption(XiImport& import)
{
    XiClientOption option;
    XiDefinitions& definitions = XiDefinitions::of(import);
    if (const XiRc rc = xiRead(import, xiClientOptionLayout, option)) return rc;
    if (option.set != definitions.optionSet.name) return xiOk;
    definitions.options.push_back(option);
    definitions.count();
    return xiOk;
}

static XiRc dropOptions(const std::string& set, std::vector<std::string>& commands)
{
    TbRc rc;
    std::set<std::string> names;
    TmTxn txn(HERE);
    for (const ClientOption& row : clientOptions.scan(txn, rc, set)) names.insert(row.name);
    for (const std::string& name : names)
        commands.push_back("DELETE CLIENTOPT " + xiWords({set, name}) + " SEQNUMBER=ALL");
    return rc ? xiTxnFailed : xiOk;
}

XiRc XiDefinitions::storeOptionSet()
{
    const XiOptionSet set = std::exchange(optionSet, {});
    const std::vector<XiClientOption> all = std::exchange(options, {});
    bool exists = false;
    if (set.name.empty()) return xiOk;
    if (const XiRc rc = xiLookFor(optionSets, {set.name}, exists)) return rc;
    if (exists && !parms.replaceDefs) return xiOk;
    std::vector<std::string> commands{(exists ? "UPDATE CLOPTSET " : "DEFINE CLOPTSET ") + xiWords({set.name}) +
                                      " DESCRIPTION=" + pkQuote(set.description)};
    if (const XiRc rc = exists ? dropOptions(set.name, commands) : xiOk) return rc;
    const std::string yes = outGetMsgText(RESP_YES);
    for (const XiClientOption& option : all)
        commands.push_back("DEFINE CLIENTOPT " + xiWords({set.name, option.name, option.value}) +
                           (option.force == yes ? " FORCE=YES" : "") + " SEQNUMBER=" + std::to_string(option.number));
    if (const XiRc rc = parms.preview ? xiOk : giveTogether(commands)) return rc;
    if (parms.preview || answer == RC_OK) parms.count(xiOptionSets);
    return xiOk;
}

// ---- Record types --------------------------------------------------------------------------------------------------

static constexpr unsigned ofNodes = xiIn(XiKind::server, XiKind::node), ofAdmins = xiIn(XiKind::server, XiKind::admin);
static constexpr XiRecordRow rows[] = {
    {XiType::node, "Node Definition", ofNodes, readNode},
    {XiType::optionSet, "Client Option Set", ofNodes, readOptionSet},
    {XiType::clientOption, "Client Option Set Definition", ofNodes, readClientOption},
    {XiType::admin, "Administrator Definition", ofAdmins, readAdmin},
    {XiType::systemAuthority, "Admin System Auth", ofAdmins, readAuthority},
    {XiType::policyAuthority, "Policy Auth", ofAdmins, readAuthority},
    {XiType::storageAuthority, "Admin Storage Auth", ofAdmins, readAuthority},
    {XiType::operatorAuthority, "Admin Operator Auth", ofAdmins, readAuthority},
    {XiType::analystAuthority, "Admin Analyst Auth", ofAdmins, readAuthority},
    {XiType::accessAuthority, "Admin Client Access Auth", ofAdmins, readAuthority},
    {XiType::ownerAuthority, "Admin Client Owner Auth", ofAdmins, readAuthority},
};
static const bool areRegistered = (xiRegisterRecords(rows), true);
