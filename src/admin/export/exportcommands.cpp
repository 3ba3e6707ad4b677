// EXPORT SERVER, POLICY, NODE and ADMIN: to volumes or, with TOSERVER, to another server.
#include "accounts/admin.h"
#include "admin/admoperand.h"
#include "admin/export/exportoperands.h"
#include "command/names.h"
#include "command/rights.h"
#include "export/xiexportdefs.h"
#include "export/xisessions.h"
#include "kernel/crypt.h"
#include "kernel/optiontable.h"
#include "kernel/secretoptions.h"
#include "messages/admin.h"
#include "messages/command.h"
#include "messages/export.h"
#include "messages/policy.h"
#include "messages/schedule.h"
#include "messages/storage.h"
#include "output/format.h"

namespace
{
struct Operands {
    std::string className{};
    std::vector<std::string> classes{}, filespaces{}, uniFilespaces{}, fsIds{};
    Date from{}, to{0, 0, 0, 23, 59, 59};
};
} // namespace

// ---- Operands ------------------------------------------------------------------------------------------------------

static AdmValue aPatternAsTyped(std::vector<std::string>& to)
{
    return [&to](std::string_view text) {
        to.clear();
        for (std::string_view item; psNextListItem(text, item);) to.emplace_back(item);
        return !to.empty();
    };
}

static AdmValue aCipher(XiCipher& to)
{
    return [&to](std::string_view text) {
        const bool isKnown = aWord<XiCipher>(to, {{"AES", 3, XiCipher::aes}, {"DES", 3, XiCipher::des}})(text);
        if (!isAesAvailable()) to = XiCipher::des;
        return isKnown;
    };
}

static std::vector<AdmKeyword> keywordsOf(XiParms& parms, Operands& given)
{
    return {{"DEVCLASS", aName(given.className, ssLongestName), ADM_INV_DEVCLASS_NAME},
            {"VOLUMENAMES", admVolumeList(parms.volumes.names), ADM_INV_VOLUME_NAME},
            {"USEDVOLUMELIST", aText(parms.usedVolumesFile, ssLongestVolName)},
            {"SCRATCH", aYesNo(parms.volumes.takesScratch), XI_INV_SCRATCH},
            {"PREVIEW", aYesNo(parms.preview), XI_INV_PREVIEW},
            {"TOSERVER", aName(parms.server), ADM_INV_SERVER_NAME},
            {"REPLACEDEFS", aYesNo(parms.replaceDefs), XI_INV_REPLACEDEFS},
            {"PREVIEWIMPORT", aYesNo(parms.previewImport), ADM_INV_ARG_VALUE},
            {"ENCRYPTIONSTRENGTH", aCipher(parms.cipher), ADM_INV_ARG_VALUE},
            {"CLASSES", aPatternList(given.classes)},
            {"DOMAINS", aPatternList(parms.domains)},
            {"FILESPACE", aPatternAsTyped(given.filespaces)},
            {"UNIFILESPACE", aPatternAsTyped(given.uniFilespaces)},
            {"FSID", aPatternList(given.fsIds)},
            {"FILELIST", aText(parms.fileList, SIZE_MAX)},
            {"TOC", aYesNo(parms.toc), XI_INV_TOC},
            {"NOSPAN", aYesNo(parms.noSpan), XI_INV_NOSPAN},
            xiFileDataKeyword(parms.fileData),
            {"EXPORTIDENTIFIER", aName(parms.identifier), ADM_INV_EXPORTSESS_NAME},
            {"MERGEFILESPACES", aYesNo(parms.mergeFilespaces), ADM_INV_ARG_VALUE},
            {"FROMDATE", aDate(given.from), CS_INV_DATE},
            {"FROMTIME", aTime(given.from), CS_INV_TIME},
            {"TODATE", aDate(given.to), CS_INV_DATE},
            {"TOTIME", aTime(given.to), CS_INV_TIME},
            {"PROXYNODEASSOC", aYesNo(parms.proxyNodeAssoc), ADM_INV_ARG_VALUE},
            {"ALLOWSHREDDABLE", aYesNo(parms.allowShreddable), ADM_INV_ARG_VALUE}};
}

// ---- Checks --------------------------------------------------------------------------------------------------------

static AdmRc refuseAny(const AdmCmdDesc& cmd, std::initializer_list<const char*> keywords, Message<Text, Text> message)
{
    for (const char* const one : keywords)
        if (xiHasKeyword(cmd, one)) return admRefuse(cmd, RC_SYNTAX, message, one);
    return RC_OK;
}

static AdmRc checkServer(const AdmCmdDesc& cmd, XiParms& parms)
{
    if (const AdmRc rc =
            refuseAny(cmd, {"DEVCLASS", "VOLUMENAMES", "SCRATCH", "USEDVOLUMELIST", "TOC", "NOSPAN", "PREVIEW"},
                      XI_PARM_NOT_WITH_TOSERVER))
        return rc;
    if (!serverDirectory.find(parms.server)) return admRefuse(cmd, RC_SYNTAX, ADM_INV_SERVER_NAME, parms.server);
    if (cmd.administrator == serverConsole) return admRefuse(cmd, RC_SYNTAX, XI_TOSERVER_NO_CONSOLE);
    const bool hasFiles = parms.fileData != XiFileData::none;
    parms.isRestartable = hasFiles && !parms.previewImport;
    if (parms.isRestartable || parms.identifier.empty()) return RC_OK;
    parms.identifier.clear();
    return admTell(cmd, RC_OK, hasFiles ? XI_IDENTIFIER_PREVIEW : XI_IDENTIFIER_NO_FILEDATA, cmd.name);
}

static AdmRc checkVolumes(const AdmCmdDesc& cmd, XiParms& parms, const Operands& given)
{
    if (const AdmRc rc =
            refuseAny(cmd, {"EXPORTIDENTIFIER", "REPLACEDEFS", "MERGEFILESPACES", "PREVIEWIMPORT", "PROXYNODEASSOC"},
                      XI_MEDIA_PARM_WITH_TOSERVER))
        return rc;
    if (parms.toc) return admTell(cmd, RC_SYNTAX, XI_DEVCLASS_NO_TOC, given.className);
    if (parms.preview) return RC_OK;
    if (!parms.volumes.takesScratch && parms.volumes.names.empty())
        return admRefuse(cmd, RC_SYNTAX, XI_VOLNAME_NOSCRATCH);
    if (given.className.empty()) return admRefuse(cmd, RC_SYNTAX, XI_NO_DEVCLASS);
    const std::string& list = parms.usedVolumesFile;
    if (!list.empty() && !xiCanListVolumesIn(list)) return admTell(cmd, RC_OFILEOPEN, FMT_FILE_EXISTS, list);
    parms.volumes.ending = ".EXP";
    return xiFindClass(cmd, given.className, parms.volumes);
}

static AdmRc checkDates(const AdmCmdDesc& cmd, XiParms& parms, const Operands& given)
{
    const bool hasFrom = xiHasKeyword(cmd, "FROMDATE"), hasTo = xiHasKeyword(cmd, "TODATE");
    if (!hasFrom && xiHasKeyword(cmd, "FROMTIME")) return admRefuse(cmd, RC_SYNTAX, XI_FROMTIME_WITHOUT_FROMDATE);
    if (!hasTo && xiHasKeyword(cmd, "TOTIME")) return admRefuse(cmd, RC_SYNTAX, XI_TOTIME_WITHOUT_TODATE);
    if (hasFrom) parms.from = given.from;
    if (hasTo) parms.to = given.to;
    if (parms.from < parms.to) return RC_OK;
    return admRefuse(cmd, RC_SYNTAX, XI_FROMDATE_AFTER_TODATE, fmtDateStr(parms.from), fmtTimeStr(parms.from),
                     fmtDateStr(parms.to), fmtTimeStr(parms.to));
}

static AdmRc checkFilespaces(const AdmCmdDesc& cmd, XiParms& parms, const Operands& given)
{
    parms.filespaces = given.filespaces;
    parms.uniFilespaces = given.uniFilespaces;
    for (const std::string& id : given.fsIds) {
        std::uint64_t number = 0;
        if (!admTakeNumber(id, 1, UINT32_MAX, number)) return admRefuse(cmd, RC_SYNTAX, ADM_INV_ARG, id);
        parms.fsIds.push_back(static_cast<std::uint32_t>(number));
    }
    const bool lacksData = parms.choosesFilespaces() && parms.fileData == XiFileData::none;
    return lacksData ? admRefuse(cmd, RC_SYNTAX, XI_FS_NO_FILEDATA) : RC_OK;
}

static AdmRc check(const AdmCmdDesc& cmd, XiParms& parms, const Operands& given)
{
    if (!parms.fileList.empty()) return admRefuse(cmd, RC_SYNTAX, ADM_INV_ARG, "FILELIST");
    if (parms.noSpan) return admRefuse(cmd, RC_SYNTAX, ADM_INV_ARG, "NOSPAN");
    if (const AdmRc rc = parms.server.empty() ? checkVolumes(cmd, parms, given) : checkServer(cmd, parms)) return rc;
    if (const AdmRc rc = checkDates(cmd, parms, given)) return rc;
    if (!given.classes.empty())
        if (const AdmRc rc = admReadClasses(cmd, given.classes, parms.classes)) return rc;
    return checkFilespaces(cmd, parms, given);
}

// ---- The commands --------------------------------------------------------------------------------------------------

static AdmRc begin(const AdmCmdDesc& cmd, const std::shared_ptr<XiParms>& parms)
{
    AdmRc rc = RC_OK;
    ProcessNumber process = 0;
    std::string_view key = "EXPORTKEY";
    const bool isSecret = secretOptions.exportKey.get() != optFindRow(key)->text;
    const bool hasPasswords = parms->kind != XiKind::policy && parms->volumes.devClass && !parms->preview;
    if (hasPasswords && !isSecret) outTextLogf(cmd.out, XI_KEY_IS_KNOWN, cmd.name);
    const auto prepare = [&](ProcessNumber number) {
        if (parms->isRestartable) rc = xiRegisterExportSession(*parms, number);
        return rc == RC_OK;
    };
    if (xiBeginExport(parms, process, prepare) != procOk) return admRefuse(cmd, RC_ERROR, XI_PROCESS_NOT_STARTED);
    if (rc == RC_EXISTS) return admRefuse(cmd, rc, XI_IDENTIFIER_EXISTS, parms->identifier);
    if (rc) return admRefuse(cmd, rc, ADM_CMD_FAILED);
    if (parms->isRestartable)
        outTextf(cmd.out, XI_RESTARTABLE_PROCESS_STARTED, parms->identifier, process);
    else
        outTextf(cmd.out, XI_PROCESS_STARTED, cmd.name, process);
    return RC_OK;
}

AdmRc xiReadExport(AdmCmdDesc& cmd, XiParms& parms)
{
    Operands given;
    if (!isAesAvailable()) parms.cipher = XiCipher::des;
    if (const AdmRc rc = xiReadOperands(cmd, parms, keywordsOf(parms, given))) return rc;
    return check(cmd, parms, given);
}

// A name that nothing has can be a slip of the pen: who relied on the export would lose what was meant.
static AdmRc checkNames(const AdmCmdDesc& cmd, const XiParms& parms)
{
    const std::vector<std::string> domains = admAllDomains();
    for (const std::string& name : admNames(parms.domains).names)
        if (std::find(domains.begin(), domains.end(), name) == domains.end())
            return admRefuse(cmd, RC_NOTFOUND, PM_DOMAIN_NOT_DEFINED, name);
    for (const std::string& name : admNames(parms.nodes).names)
        if (!nodeDirectory.find(name)) return admRefuse(cmd, RC_NOTFOUND, ADM_NODE_NOT_DEFINED, name);
    for (const std::string& name : admNames(parms.admins).names)
        if (!adminDirectory.find(name)) return admRefuse(cmd, RC_NOTFOUND, ADM_ADMIN_NOT_DEFINED, name);
    return RC_OK;
}

template <XiKind kind> static AdmRc exportAny(AdmCmdDesc& cmd)
{
    const auto parms = std::make_shared<XiParms>();
    parms->kind = kind;
    if (const AdmRc rc = xiReadExport(cmd, *parms)) return rc;
    if (const AdmRc rc = checkNames(cmd, *parms)) return rc;
    if (kind == XiKind::node && xiFindNodes(*parms).empty()) return admRefuse(cmd, RC_NOTFOUND, CS_NO_MATCHING_NODES);
    return begin(cmd, parms);
}

static const AdmCommands commands{
    {"EXPORT SERVER", exportAny<XiKind::server>}, {"EXPORT POLICY", exportAny<XiKind::policy>},
    {"EXPORT NODE", exportAny<XiKind::node>},     {"EXPORT ADMIN", exportAny<XiKind::admin>},
    {"EXPORT USERID", exportAny<XiKind::admin>},
};
