#include "admin/export/exportoperands.h"

#include "accounts/admin.h"
#include "admin/admoperand.h"
#include "device/pvrclass.h"
#include "messages/admin.h"
#include "messages/command.h"
#include "messages/export.h"

AdmKeyword xiFileDataKeyword(XiFileData& to)
{
    return {"FILEDATA",
            aWord<XiFileData>(to, {{"ALL", 2, XiFileData::all},
                                   {"NONE", 1, XiFileData::none},
                                   {"ARCHIVE", 2, XiFileData::archive},
                                   {"BACKUP", 1, XiFileData::backup},
                                   {"SPACEMANAGED", 2, XiFileData::spaceManaged},
                                   {"BACKUPACTIVE", 7, XiFileData::activeBackup},
                                   {"ALLACTIVE", 4, XiFileData::allActive}}),
            XI_INV_FILEDATA};
}

bool xiHasKeyword(const AdmCmdDesc& cmd, const char* name)
{
    return std::any_of(cmd.tokens.begin(), cmd.tokens.end(),
                       [&](const AdmToken& token) { return admIsKeyword(cmd, token, name); });
}

AdmRc xiReadOperands(AdmCmdDesc& cmd, XiParms& parms, const std::vector<AdmKeyword>& keywords)
{
    std::vector<std::string>& names = parms.kind == XiKind::policy  ? parms.domains
                                      : parms.kind == XiKind::admin ? parms.admins
                                                                    : parms.nodes;
    parms.administrator = cmd.administrator;
    parms.command = cmd.name;
    parms.commandText = cmd.text;
    if (cmd.tokens.size() < 3) return admRefuse(cmd, RC_SYNTAX, ADM_MISSING_ARG);
    const AdmRc rc = parms.kind == XiKind::server ? admOperands(cmd, 0, {}, keywords)
                                                  : admOperands(cmd, 0, {aPatternList(names)}, keywords);
    return rc ? rc : admDemand(cmd, admAuthSystem);
}

AdmRc xiFindClass(const AdmCmdDesc& cmd, const std::string& name, AsSdVolumes& volumes)
{
    if (name == "DISK") return admRefuse(cmd, RC_SYNTAX, XI_DEVCLASS_DISK);
    volumes.devClass = pvrFindDevClass(name);
    if (!volumes.devClass) return admRefuse(cmd, RC_NOTFOUND, ADM_DEVCLASS_NOT_DEFINED, name);
    const PvrTypeRow* const type = pvrTypeOf(*volumes.devClass);
    if (!type || type->type == filerTapes) return admRefuse(cmd, RC_NOTFOUND, ADM_DEVCLASS_BAD_DEVTYPE, name);
    if (const AdmRc rc = admReadVolumeList(cmd, volumes.names)) return rc;
    for (std::string& volume : volumes.names) volume = type->fullName(*volumes.devClass, volume);
    return RC_OK;
}
