// The IMPORT commands.
#include "accounts/settings.h"
#include "admin/admoperand.h"
#include "admin/export/exportoperands.h"
#include "kernel/convert.h"
#include "kernel/strings.h"
#include "messages/admin.h"
#include "messages/command.h"
#include "messages/export.h"

// Appends each item of the operand's list to `to` and refuses an operand that leaves `to` empty.
// For Unicode names the entry is converted from the local code page to UTF-8, reading from `item`,
// which views the operand text, and writing over the copy just appended. A lone "*" is kept as it
// is, and the first item that fails to convert ends the reading and rejects the operand.
static AdmValue aFsList(std::vector<std::string>& to, bool isUnicode)
{
    return [&to, isUnicode](std::string_view text) {
        for (std::string_view item; psNextListItem(text, item);) {
            std::string& name = to.emplace_back(item);
            if (isUnicode && name != "*" && psConvertStr(item, TextForm::local, TextForm::utf8, name)) return false;
        }
        return !to.empty();
    };
}

// Takes the whole operand as one name, without splitting it at commas. The caller passes the list
// that UNIFILESPACE fills too, so names given either way end up together.
static AdmValue aHexFilespace(std::vector<std::string>& to)
{
    return [&to](std::string_view text) { return strFromHex(text, to.emplace_back()); };
}

static AdmRc readOperands(AdmCmdDesc& cmd, XiParms& parms, std::string& className)
{
    // The values keep references to `parms` and `className`, so both must stay in place until
    // xiReadOperands returns. FILELIST and TOC are read here only so that check can refuse them by
    // name.
    const std::vector<AdmKeyword> keywords{
        {"DEVCLASS", aName(className, ssLongestName), ADM_INV_DEVCLASS_NAME},
        {"VOLUMENAMES", admVolumeList(parms.volumes.names), ADM_INV_VOLUME_NAME},
        {"REPLACEDEFS", aYesNo(parms.replaceDefs), XI_INV_REPLACEDEFS},
        {"PREVIEW", aYesNo(parms.preview), XI_INV_PREVIEW},
        xiFileDataKeyword(parms.fileData),
        {"DATES", aWord<bool>(parms.datesRelative, {{"ABSOLUTE", 1, false}, {"RELATIVE", 1, true}}), XI_INV_DATES},
        {"MERGEFILESPACES", aYesNo(parms.mergeFilespaces), ADM_INV_ARG_VALUE},
        {"PROXYNODEASSOC", aYesNo(parms.proxyNodeAssoc), ADM_INV_ARG_VALUE},
        {"DOMAINS", aPatternList(parms.domains)},
        {"FILESPACE", aFsList(parms.filespaces, false)},
        {"UNIFILESPACE", aFsList(parms.uniFilespaces, true)},
        {"HEXFILESPACE", aHexFilespace(parms.uniFilespaces), XI_INV_HEXFILESPACE},
        {"FILELIST", aText(parms.fileList, SIZE_MAX)},
        {"TOC", aYesNo(parms.toc), XI_INV_TOC}};
    return xiReadOperands(cmd, parms, keywords);
}

// Tests the operands that don't need a lookup first. The device class is looked up before the
// volume names are demanded, so an unknown class is reported ahead of missing volumes.
static AdmRc check(const AdmCmdDesc& cmd, XiParms& parms, const std::string& className)
{
    if (className.empty()) return admRefuse(cmd, RC_SYNTAX, XI_NO_PARMS);
    if (!parms.fileList.empty()) return admRefuse(cmd, RC_SYNTAX, ADM_INV_ARG, "FILELIST");
    if (parms.toc) return admRefuse(cmd, RC_SYNTAX, ADM_INV_ARG, "TOC");
    // Filespaces can only be picked when file data is imported, so a choice of them together with
    // no file data is a contradiction.
    if (parms.choosesFilespaces() && parms.fileData == XiFileData::none)
        return admRefuse(cmd, RC_SYNTAX, XI_IMP_FS_NO_FILEDATA);
    if (parms.mergeFilespaces && parms.datesRelative) return admRefuse(cmd, RC_SYNTAX, XI_MERGE_RELATIVE);
    if (const AdmRc rc = xiFindClass(cmd, className, parms.volumes)) return rc;
    return admNeed(cmd, {{!parms.volumes.names.empty(), "VOLUMENAMES"}});
}

template <XiKind kind> static AdmRc importAny(AdmCmdDesc& cmd)
{
    // Shared with the process, which goes on using the parameters after this command has returned.
    const auto parms = std::make_shared<XiParms>();
    std::string className;
    parms->isImport = true;
    parms->kind = kind;
    // Importing administrators is the one kind still allowed under archive retention protection.
    // The test needs no operands and so comes first.
    if (kind != XiKind::admin && admIsArchRetProt()) return admRefuse(cmd, RC_SYNTAX, ADM_ARCHRETPROT_CMD_NOT_ALLOWED);
    if (const AdmRc rc = readOperands(cmd, *parms, className)) return rc;
    if (const AdmRc rc = check(cmd, *parms, className)) return rc;
    ProcessNumber process = 0;
    // The cast relies on the process being started with `parms` as its status object.
    const auto run = [](ProcStatus& status) { return xiImportVolumes(static_cast<XiParms&>(status)); };
    if (procBeginProcess(cmd.name, parms, run, &process) != procOk)
        return admRefuse(cmd, RC_ERROR, XI_PROCESS_NOT_STARTED);
    // The reply only says that the process has begun; how the import itself ends isn't part of
    // this return code.
    return admTell(cmd, RC_OK, XI_PROCESS_STARTED, cmd.name, process);
}

static const AdmCommands commands{
    {"IMPORT SERVER", importAny<XiKind::server>}, {"IMPORT POLICY", importAny<XiKind::policy>},
    {"IMPORT NODE", importAny<XiKind::node>},     {"IMPORT ADMIN", importAny<XiKind::admin>},
    {"IMPORT USERID", importAny<XiKind::admin>},
};
