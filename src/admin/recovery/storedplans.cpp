// QUERY RPFILE, QUERY RPFCONTENT and the SQL tables: recovery plans that are stored on other servers, or here for them.
#include "admin/admoperand.h"
#include "admin/admquery.h"
#include "admin/sqlcatalog.h"
#include "admin/sqltables.h"
#include "admin/storagereply.h"
#include "command/names.h"
#include "drm/drmremote.h"
#include "kernel/strings.h"
#include "messages/admin.h"
#include "messages/command.h"
#include "messages/drm.h"
#include "messages/export.h"
#include "messages/output.h"
#include "output/format.h"

using Plans = std::vector<DrmStoredPlan>;
using P = const DrmStoredPlan&;

// ---- QUERY RPFILE --------------------------------------------------------------------------------------------------

static Cell sizeOf(P plan)
{
    // Sizes below 1048576 bytes are shown as a plain byte count. Larger ones are divided by that
    // number, in double so the fraction survives: 1572864 bytes give 1.5, passed on for two
    // decimals.
    static constexpr std::uint64_t megabyte = 1 << 20;
    if (plan.bytes < megabyte) return outFmtNumber64(plan.bytes) + " " + outGetMsgText(RESP_BYTES);
    return outFmtFloat(static_cast<double>(plan.bytes) / megabyte, 2) + " " + outGetMsgText(RESP_MBYTES);
}

static const char* typeOf(P plan) { return plan.isSnapshot ? "RPFSNAPSHOT" : "RPFILE"; }

// Each entry joins a heading with the function that makes its cell from a plan. The deletion mark
// has two entries: a yes/no text in the long layout and the number 0 or 1 for inGui. The deletion
// date stays an empty cell unless the plan is marked, so a leftover date is not shown.
static constexpr AdmColumn<DrmStoredPlan> columns[] = {
    {{HD_RPF_NAME, 32, alignLeft, 1155}, inAll, [](P p) -> Cell { return p.name; }},
    {{HD_NODE_NAME, 22, alignLeft, 700}, inAll, [](P p) -> Cell { return p.node; }},
    {{HD_DEVICE_CLASS, 20, alignLeft, 406}, inAll, [](P p) -> Cell { return p.deviceClass; }},
    {{HD_RPF_TYPE, 35, alignLeft, 971}, inLong, [](P p) -> Cell { return typeOf(p); }},
    {{HD_MGMTCLASS_NAME, 35, alignLeft, 514}, inLong, [](P p) { return admTextOrNone(p.managementClass); }},
    {{HD_RPF_OBJECT_SIZE, 12, alignLeft, 1156}, inLong, sizeOf},
    {{HD_RPF_MARKED_DEL, 3, alignLeft, 1230}, inLong, [](P p) { return admYesNo(p.isMarked); }},
    {{HD_RPF_MARKED_DEL_GUI, 3, alignLeft, 1231}, inGui, [](P p) -> Cell { return int{p.isMarked}; }},
    {{HD_RPF_DEL_DATE, 10, alignLeft, 1232}, inLong, [](P p) { return p.isMarked ? Cell(p.marked) : Cell(); }},
};

// Finds the plans on other servers.
static AdmRc findThere(const AdmCmdDesc& cmd, const std::string& pattern, Plans& plans)
{
    // Adds to plans what each fitting device class of type server can list. The two flags keep the
    // failures apart: no class fits at all, or classes fit but none of them is of type server.
    const AdmNames wanted = admNames(pattern);
    std::string silent;
    bool hasClass = false, leadsAway = false;
    for (const DevClassPointer& devClass : pvrAllDevClasses()) {
        if (!wanted.fits(devClass->name)) continue;
        hasClass = true;
        if (devClass->type != DeviceType::server) continue;
        leadsAway = true;
        // A server that gives no list does not end the search. Its name is kept for the message,
        // and a later failure overwrites it, so the last one is reported.
        if (drmListPlansThere(*devClass, plans)) silent = devClass->server;
    }
    if (!hasClass) return admRefuse(cmd, RC_NOTFOUND, DRM_NO_MATCHING_DEVCL);
    if (!leadsAway) return admRefuse(cmd, RC_NOTFOUND, DRM_INVALID_DEVCL, pattern);
    // A communication error is reported only if no plan was found at all. With two servers, one
    // silent and one listing three plans, the caller gets the three plans and RC_OK.
    return plans.empty() && !silent.empty() ? admRefuse(cmd, RC_NOTAVAILABLE, ADM_RECONCILE_COMM_ERROR, silent) : RC_OK;
}

static AdmRc findHere(const AdmCmdDesc& cmd, const std::string& pattern, Plans& plans)
{
    // The node names are collected before the transaction starts, so the listing below runs after
    // the walk through the directory has ended.
    std::vector<std::string> nodes;
    admForEach(nodeDirectory, admNames(pattern), [&nodes](const Node& node) {
        nodes.push_back(node.name);
        return true;
    });
    // Tells a pattern that fits no node from nodes that have no plans. The latter leaves plans
    // empty and returns RC_OK, and the caller answers for it.
    if (nodes.empty()) return admRefuse(cmd, RC_NOTFOUND, DRM_NO_MATCHING_NODE);
    TmTxn txn(HERE);
    // The first node that fails ends the command, unlike in findThere. A lock conflict keeps its
    // own answer, and other failures are reported as internal errors.
    for (const std::string& node : nodes)
        if (const ImRc rc = drmListPlansHere(txn, node, plans))
            return admReply(cmd, rc == imLockConflict ? admLockConflict : admInternal);
    return RC_OK;
}

// Exactly one of DEVCLASS and NODENAME must be given.
static AdmRc checkSide(const AdmCmdDesc& cmd, const std::string& devClass, const std::string& node)
{
    // An empty string counts as not given. Both empty is a missing argument, one filled passes,
    // and both filled is a conflict. Callers can therefore pick the side by testing devClass
    // alone.
    if (devClass.empty() && node.empty()) return admRefuse(cmd, RC_SYNTAX, ADM_MISSING_ARG);
    if (devClass.empty() || node.empty()) return RC_OK;
    return admRefuse(cmd, RC_SYNTAX, ADM_PARAMETER_CONFLICT, "DEVCLASS", "NODENAME");
}

static AdmRc queryPlans(AdmCmdDesc& cmd)
{
    std::string devClass, node;
    // Stays unset without SOURCE, and then plans of both kinds are shown. False selects plans of
    // database backups, true those of snapshots.
    std::optional<bool> ofSnapshots;
    AdmFormat format = AdmFormat::standard;
    const AdmValue aSource = aWord<bool>(ofSnapshots, {{"DBBACKUP", 3, false}, {"DBSNAPSHOT", 3, true}});
    if (const AdmRc rc = admOperands(cmd, 0, {},
                                     {{"DEVCLASS", aPattern(devClass), ADM_INV_DEVCLASS_NAME},
                                      {"NODENAME", aPattern(node), ADM_INV_NODE_NAME},
                                      {"SOURCE", aSource},
                                      {"FORMAT", aFormat(format)}}))
        return rc;
    // Must come before the choice below, which takes an empty devClass to mean that a node pattern
    // was given.
    if (const AdmRc rc = checkSide(cmd, devClass, node)) return rc;
    Plans plans;
    if (const AdmRc rc = devClass.empty() ? findHere(cmd, node, plans) : findThere(cmd, devClass, plans)) return rc;
    AdmTable<DrmStoredPlan> table(cmd, columns, format);
    // SOURCE is applied here because neither search knows about it. When put returns false, no
    // more rows are offered.
    for (P plan : plans)
        if ((!ofSnapshots || plan.isSnapshot == *ofSnapshots) && !table.put(plan)) break;
    // Asks the table and not the list of plans, so that plans which were found but all dropped by
    // SOURCE also count as nothing found.
    return table.isEmpty() ? admNothingFits(cmd) : RC_OK;
}

// ---- QUERY RPFCONTENT ----------------------------------------------------------------------------------------------

static AdmRc readStanzas(const AdmCmdDesc& cmd, const std::vector<std::string>& typed,
                         std::vector<const DrmStanzaName*>& stanzas)
{
    // One "*" anywhere in the list wins, and the other names are then not even looked up. It
    // leaves stanzas empty, just as an omitted STANZANAMES does.
    if (std::find(typed.begin(), typed.end(), "*") != typed.end()) return RC_OK;
    for (const std::string& name : typed) {
        const DrmStanzaName* const stanza = drmFindStanza(name);
        if (!stanza) return admRefuse(cmd, RC_SYNTAX, DRM_INV_STANZA_NAME, name);
        // Compares pointers, so two typed names that drmFindStanza resolves to the same entry are
        // taken once. The order in which they were typed is kept.
        if (std::find(stanzas.begin(), stanzas.end(), stanza) == stanzas.end()) stanzas.push_back(stanza);
    }
    return RC_OK;
}

static AdmRc showThere(const AdmCmdDesc& cmd, const std::string& name, const std::string& className, DrmPlanText& text)
{
    // Looks the class up by its name first, because a missing class and one of another type get
    // the same answer here, which names the class.
    const DevClassPointer devClass = pvrFindDevClass(className);
    if (!devClass || devClass->type != DeviceType::server)
        return admRefuse(cmd, RC_NOTFOUND, DRM_INVALID_DEVCL, className);
    Plans plans;
    if (const AdmRc rc = findThere(cmd, className, plans)) return rc;
    // Asks the server for its list before reading, so a name it does not list is answered as
    // nothing found and no read is started.
    if (std::none_of(plans.begin(), plans.end(), [&](P plan) { return plan.name == name; })) return admNothingFits(cmd);
    // Gives the storage results that concern one plan their own messages, with the name of the
    // plan filled in.
    return admStorageReply(cmd, drmReadPlanThere(devClass, name, text),
                           {{ssNoVol, DRM_BITFILE_NOT_FOUND, RC_NOTFOUND},
                            {ssReadFailed, DRM_RTRV_FAILED_INPUT_ERROR, RC_IOERROR},
                            {ssDamaged, DRM_RTRV_FAILED_INTEGRITY, RC_ERROR},
                            {ssUnavailable, XI_MEDIA_INACCESSIBLE_BITFILE, RC_NOTAVAILABLE},
                            {ssNoMountPoint, XI_MP_NOT_GRANTED_BITFILE, RC_NOTAVAILABLE}},
                           name);
}

static AdmRc showHere(const AdmCmdDesc& cmd, const std::string& name, const std::string& node, DrmPlanText& text)
{
    // The counterpart of the table in showThere for plans stored here, with bitfile results
    // instead of storage results and one more entry for a bitfile in use.
    static constexpr AdmReply answers[] = {{bfNotFound, DRM_BITFILE_NOT_FOUND, RC_NOTFOUND},
                                           {bfReadFailed, DRM_RTRV_FAILED_INPUT_ERROR, RC_IOERROR},
                                           {bfDamaged, DRM_RTRV_FAILED_INTEGRITY, RC_ERROR},
                                           {bfUnavailable, XI_MEDIA_INACCESSIBLE_BITFILE, RC_NOTAVAILABLE},
                                           {bfNoMountPoint, XI_MP_NOT_GRANTED_BITFILE, RC_NOTAVAILABLE},
                                           {bfInUse, XI_VOLUME_IN_USE_BITFILE, RC_INUSE}};
    Plans plans;
    // Checked ahead of findHere, whose own message speaks of a pattern that matches nothing. Here
    // one node was named, and the answer names it.
    if (!nodeDirectory.find(node)) return admRefuse(cmd, RC_NOTFOUND, ADM_NODE_NOT_DEFINED, node);
    if (const AdmRc rc = findHere(cmd, node, plans)) return rc;
    // Keeps the whole record and not just the fact that it exists, since drmReadPlanHere reads by
    // the record and not by name.
    const auto found = std::find_if(plans.begin(), plans.end(), [&](P plan) { return plan.name == name; });
    if (found == plans.end()) return admNothingFits(cmd);
    const BfRc rc = drmReadPlanHere(*found, text);
    // Results listed in answers are reported with the plan's name. The rest, success included, go
    // to admBitfileReply.
    for (const AdmReply& answer : answers)
        if (answer.answer == rc) return admReply(cmd, rc, {answer}, name);
    return admBitfileReply(cmd, rc);
}

static AdmRc queryContent(AdmCmdDesc& cmd)
{
    std::string name, devClass, node;
    std::vector<std::string> typed;
    std::vector<const DrmStanzaName*> stanzas;
    // Refused before the operands are read, so the server console gets this answer even if its
    // command is also mistyped.
    if (cmd.administrator == serverConsole) return admRefuse(cmd, RC_SYNTAX, DRM_QRPFC_NOT_ALLOWED);
    if (const AdmRc rc = admOperands(cmd, 1, {aText(name, ssLongestVolName)},
                                     {{"DEVCLASS", aName(devClass, ssLongestName), ADM_INV_DEVCLASS_NAME},
                                      {"NODENAME", aName(node), ADM_INV_NODE_NAME},
                                      {"STANZANAMES", aPatternList(typed), DRM_INV_STANZA_NAME}}))
        return rc;
    // Plan names are compared with == in showThere and showHere, so the typed name has to be in
    // upper case before either is called.
    name = strUpper(name);
    if (!admIsObjectName(name, ssLongestVolName)) return admRefuse(cmd, RC_SYNTAX, DRM_INV_RPF_NAME, name);
    if (const AdmRc rc = checkSide(cmd, devClass, node)) return rc;
    if (const AdmRc rc = readStanzas(cmd, typed, stanzas)) return rc;
    // The plan goes to the output piece by piece through this function while it is being read, so
    // text can already have been written when a read fails. The function refers to cmd, and
    // stanzas is moved from and must not be used afterwards.
    DrmPlanText text([&cmd](std::string_view lines) { outWriteText(cmd.out, lines); }, std::move(stanzas));
    if (const AdmRc rc = devClass.empty() ? showHere(cmd, name, node, text) : showThere(cmd, name, devClass, text))
        return rc;
    // Reached only after a successful read, since before that nothing can be said about which
    // stanzas the plan lacks. Each one gets a message, and the command still succeeds.
    for (const std::string& missing : text.end()) outTextf(cmd.out, DRM_NO_INFO_FOR_STANZA, missing);
    return RC_OK;
}

static const AdmCommands commands{{"QUERY RPFILE", queryPlans}, {"QUERY RPFCONTENT", queryContent}};

// ---- SQL -----------------------------------------------------------------------------------------------------------

static TbRc listThere(TmTxnDesc*, Plans& plans)
{
    // The result is dropped on purpose: a server that cannot be reached adds no rows, and the
    // query still returns the plans of the others.
    for (const DevClassPointer& devClass : pvrAllDevClasses())
        if (devClass->type == DeviceType::server) (void)drmListPlansThere(*devClass, plans);
    return tbOk;
}

static TbRc listHere(TmTxnDesc* txn, Plans& plans)
{
    // Unlike findHere, which takes any node that fits the pattern, this lists plans only for nodes
    // of type server.
    std::vector<std::string> servers;
    admForEach(nodeDirectory, admNames("*"), [&](const Node& node) {
        if (node.type == NodeType::server) servers.push_back(node.name);
        return true;
    });
    for (const std::string& node : servers)
        if (drmListPlansHere(txn, node, plans) != imOk) return tbNotAvailable;
    return tbOk;
}

static TbRc listStanzas(TmTxnDesc*, std::vector<DrmStanzaName>& names)
{
    // Copies the fixed list of stanza names, so this table needs no transaction.
    names.assign(drmStanzaNames().begin(), drmStanzaNames().end());
    return tbOk;
}

int sqlDeclareRecoveryPlans(SqlDb& db)
{
    // Both plan tables share these columns, so a new one appears in DRMSRPF and DRMTRPF alike. As
    // in the command, the deletion date counts only for marked plans, and unmarked ones give
    // noDate.
    static const SqlRecords<DrmStoredPlan>::Fields fields{
        {"RPF_NAME", &DrmStoredPlan::name},
        {"NODE_NAME", &DrmStoredPlan::node},
        {"DEVCLASS_NAME", &DrmStoredPlan::deviceClass},
        {"TYPE", typeOf},
        {"MGMTCLASS_NAME", &DrmStoredPlan::managementClass},
        {"RPF_SIZE", &DrmStoredPlan::bytes},
        {"RPF_DELETE", [](P p) { return p.isMarked ? RESP_YES : RESP_NO; }},
        {"RPF_DELDATE", [](P p) { return p.isMarked ? p.marked : noDate; }}};
    // The records are static so that they outlive this call.
    static const SqlRecords<DrmStoredPlan> there{"DRMSRPF", listThere, fields};
    static const SqlRecords<DrmStoredPlan> here{"DRMTRPF", listHere, fields};
    static const SqlRecords<DrmStanzaName> stanzas{"DRMSTANZA", listStanzas, {{"STANZA_NAME", &DrmStanzaName::title}}};
    return sqlDeclareAll(db, there, here, stanzas);
}
