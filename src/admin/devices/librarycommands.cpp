// DEFINE, UPDATE and DELETE for libraries and drives, and the switch for alerts of tape drives.
#include "admin/devices/librarycommands.h"

#include "accounts/accounts.h"
#include "accounts/settings.h"
#include "messages/admin.h"
#include "messages/device.h"

bool admCanOwnVolumes(const std::string& server)
{
    return server.empty() || server == admGetServerName() || serverDirectory.find(server);
}

// ---- Libraries -----------------------------------------------------------------------------------------------------

static AdmRc changeLibrary(AdmCmdDesc& cmd, MmsObject& object, const LibraryChanges& changes,
                           decltype(mmsDefineLibrary) work, Message<Text> done)
{
    return admChange(cmd, [&](AdmChange& change) {
        const char* keyword = "";
        const MmsRc rc = work(change, cmd.administrator, object.library, changes, keyword);
        object.keyword = keyword;
        if (rc) return pvrCmdReportRc(cmd, rc, object);
        change.changesDevices();
        change.tell(done, object.library);
        return RC_OK;
    });
}

static AdmRc defineLibrary(AdmCmdDesc& cmd)
{
    MmsObject object;
    LibraryChanges changes;
    if (const AdmRc rc = mmsParseLibAttrs(cmd, object.library, changes)) return rc;
    if (const AdmRc rc = admCheckLibraryType(cmd, changes, object.libraryType)) return rc;
    return changeLibrary(cmd, object, changes, mmsDefineLibrary, MMS_LIB_DEFINED);
}

static AdmRc updateLibrary(AdmCmdDesc& cmd)
{
    MmsObject object;
    LibraryChanges changes;
    if (const AdmRc rc = mmsParseLibAttrs(cmd, object.library, changes)) return rc;
    if (changes.empty()) return admRefuse(cmd, RC_SYNTAX, ADM_NO_UPDATE_ATTR);
    return changeLibrary(cmd, object, changes, mmsUpdateLibrary, MMS_LIB_UPDATED);
}

static AdmRc deleteLibrary(AdmCmdDesc& cmd)
{
    MmsObject object;
    if (const AdmRc rc = admOperands(cmd, 1, {aPattern(object.library)})) return rc;
    return admChange(cmd, [&](AdmChange& change) {
        if (const MmsRc rc = mmsDeleteLibrary(change, object.library)) return pvrCmdReportRc(cmd, rc, object);
        change.changesDevices();
        change.tell(MMS_LIB_DELETED, object.library);
        return RC_OK;
    });
}

// ---- Drives --------------------------------------------------------------------------------------------------------

template <auto work, auto done> static AdmRc changeDrive(AdmCmdDesc& cmd)
{
    MmsObject object;
    DriveChanges changes;
    if (const AdmRc rc = mmsParseDriveParms(cmd, object.library, object.drive, changes)) return rc;
    if (work == mmsUpdateDrive && changes.empty()) return admRefuse(cmd, RC_SYNTAX, ADM_NO_UPDATE_ATTR);
    return admChange(cmd, [&](AdmChange& change) {
        const char* keyword = "";
        const MmsRc rc = work(change, cmd.administrator, object.library, object.drive, changes, keyword);
        object.keyword = keyword;
        if (rc) return pvrCmdReportRc(cmd, rc, object);
        change.changesDevices();
        change.tell(done, object.drive, object.library);
        return RC_OK;
    });
}

static AdmRc deleteDrive(AdmCmdDesc& cmd)
{
    MmsObject object;
    if (const AdmRc rc = admOperands(cmd, 2, {aPattern(object.library), aPattern(object.drive)})) return rc;
    return admChange(cmd, [&](AdmChange& change) {
        if (const MmsRc rc = mmsDeleteDrive(change, object.library, object.drive))
            return pvrCmdReportRc(cmd, rc, object);
        change.changesDevices();
        change.tell(MMS_DRIVE_DELETED, object.drive, object.library);
        return RC_OK;
    });
}

// ---- Alerts of tape drives -----------------------------------------------------------------------------------------

static AdmRc queryAlerts(AdmCmdDesc& cmd)
{
    if (const AdmRc rc = admOperands(cmd, 0, {})) return rc;
    TmTxn txn(HERE);
    MmsGlobals globals;
    const int rc = mmsGlobals.fetch(txn, globals);
    if (rc && rc != tbNotFound) return admReply(cmd, admAnswerOfTable(rc));
    return admTell(cmd, RC_OK, MMS_TAPEALERT_STATUS, cmd.name, globals.tellsAlerts ? RESP_ENABLED : RESP_DISABLED);
}

static AdmRc setAlerts(AdmCmdDesc& cmd)
{
    std::string word;
    if (const AdmRc rc = admOperands(cmd, 1, {aPattern(word)})) return rc;
    if (word != "ON" && word != "OFF") return admRefuse(cmd, RC_SYNTAX, ATTRIB_BAD_VALUE, "ON or OFF");
    return admChange(cmd, [&](AdmChange& change) {
        if (const MmsRc rc = mmsLockUniverse(change, LockMode::exclusive)) return pvrCmdReportRc(cmd, rc, {});
        const MmsGlobals globals{.tellsAlerts = word == "ON"};
        const TbRc failed = mmsGlobals.remove(change, globals);
        if (failed && failed != tbNotFound) return admReply(cmd, admAnswerOfTable(failed));
        if (const TbRc rc = mmsGlobals.insert(change, globals)) return admReply(cmd, admAnswerOfTable(rc));
        change.tell(MMS_TAPEALERT_STATUS, cmd.name, globals.tellsAlerts ? RESP_ENABLED : RESP_DISABLED);
        return RC_OK;
    });
}

static const AdmCommands commands{{"DEFINE LIBRARY", defineLibrary},
                                  {"UPDATE LIBRARY", updateLibrary},
                                  {"DELETE LIBRARY", deleteLibrary},
                                  {"DEFINE DRIVE", changeDrive<mmsDefineDrive, MMS_DRIVE_DEFINED>},
                                  {"UPDATE DRIVE", changeDrive<mmsUpdateDrive, MMS_DRIVE_UPDATED>},
                                  {"DELETE DRIVE", deleteDrive},
                                  {"QUERY TAPEALERTMSG", queryAlerts},
                                  {"SET TAPEALERTMSG", setAlerts}};
