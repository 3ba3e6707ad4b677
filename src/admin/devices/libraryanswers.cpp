// Messages for the result codes of library operations.
#include "admin/devices/librarycommands.h"
#include "messages/command.h"
#include "messages/device.h"

template <auto message, auto... fields> static void tell(const AdmCmdDesc& cmd, const MmsObject& object)
{
    outTextf(cmd.out, message, cmd.name, object.*fields...);
}

namespace
{
struct Row {
    MmsRc answer;
    AdmRc rc;
    void (*tell)(const AdmCmdDesc&, const MmsObject&); // null: the answer has been reported
};
constexpr auto library = &MmsObject::library, drive = &MmsObject::drive, volume = &MmsObject::volume,
               keyword = &MmsObject::keyword, libraryType = &MmsObject::libraryType;

void tellWrongOwner(const AdmCmdDesc& cmd, const MmsObject& object)
{
    outTextf(cmd.out, MMS_WRONG_OWNER_NAME, object.volume, object.owner);
}
void tellManagerAway(const AdmCmdDesc& cmd, const MmsObject&) { outTextf(cmd.out, MMS_LIB_SHARE_OPEN_SESS_FAILED); }

constexpr Row rows[] = {
    {mmsTold, RC_SYNTAX, nullptr},
    {mmsNoMemory, RC_NOMEMORY, tell<ADM_NO_MEMORY>},
    {mmsNoLogSpace, RC_NOLOG, tell<ADM_NO_LOG_SPACE>},
    {mmsNoDbSpace, RC_NODB, tell<ADM_NO_DB_SPACE>},
    {mmsLockConflict, RC_NOLOCK, tell<ADM_CMD_LOCK_CONFLICT>},
    {mmsLibraryExists, RC_EXISTS, tell<MMS_LIB_ALREADY_DEFINED, library>},
    {mmsDriveExists, RC_EXISTS, tell<MMS_DRIVE_ALREADY_DEFINED, drive, library>},
    {mmsNoLibrary, RC_NOTFOUND, tell<MMS_LIB_NOT_DEFINED, library>},
    {mmsNoDrive, RC_NOTFOUND, tell<MMS_DRIVE_NOT_DEFINED, drive, library>},
    {mmsNothingFits, RC_NOTFOUND, tell<ADM_NO_MATCH>},
    {mmsHasDrives, RC_ISREFERENCED, tell<MMS_DRIVES_EXIST, library>},
    {mmsDriveInUse, RC_INUSE, tell<MMS_DRIVE_BUSY, drive>},
    {mmsNotForType, RC_SYNTAX, tell<MMS_OPERATION_NOT_ALLOWED, libraryType>},
    {mmsElementInUse, RC_ERROR, tell<MMS_ELEMENT_CONFLICT, library>},
    {mmsLibraryIoError, RC_SYNTAX, tell<MMS_LIB_IO_ERROR, library>},
    {mmsDriveIoError, RC_SYNTAX, tell<MMS_DRIVE_IO_ERROR, drive>},
    {mmsBadOption, RC_SYNTAX, tell<MMS_OPTION_NOT_VALID, libraryType>},
    {mmsMissesAttribute, RC_SYNTAX, tell<MMS_ATTRIB_MISSING, keyword>},
    {mmsBadAttribute, RC_SYNTAX, tell<ATTRIB_BAD_VALUE, keyword>},
    {mmsNotOfLibrary, RC_SYNTAX, tell<MMS_LIB_ATTRIB_INVALID, keyword, libraryType>},
    {mmsFixedAttribute, RC_SYNTAX, tell<ATTRIB_CANT_UPDATE, keyword>},
    {mmsOtherLibrary, RC_SYNTAX, tell<LIB_SERIAL_NUM_BAD>},
    {mmsBadDriveAttribute, RC_SYNTAX, tell<ATTRIB_BAD_VALUE, keyword>},
    {mmsNotOfDrive, RC_SYNTAX, tell<MMS_DRIVE_ATTRIB_INVALID, keyword, libraryType>},
    {mmsOtherDrive, RC_SYNTAX, tell<DRIVE_SERIAL_NUM_BAD>},
    {mmsOtherElement, RC_SYNTAX, tell<MMS_ELEMENT_CONFLICT, library>},
    {mmsLibraryInUse, RC_INUSE, tell<MMS_LIB_BUSY, library>},
    {mmsLibraryOffline, RC_NOTAVAILABLE, tell<MMS_LIB_OFFLINE, library>},
    {mmsNoDrives, RC_ERROR, tell<MMS_NO_DRIVES_DEFINED, library>},
    {mmsNoThread, RC_ERROR, tell<MMS_PROC_START_FAILURE>},
    {mmsVolumeIsThere, RC_ERROR, tell<MMS_LIBVOL_ALREADY_PRESENT, volume, library>},
    {mmsVolumeIsNotThere, RC_ERROR, tell<MMS_LIBVOL_NOT_PRESENT, volume, library>},
    {mmsVolumeInUse, RC_INUSE, tell<MMS_LIBVOL_IN_USE, volume, library>},
    {mmsWrongStatus, RC_INUSE, tell<MMS_ILLEGAL_VOLSTAT, volume, library>},
    {mmsWrongDeviceType, RC_ERROR, tell<MMS_DEVTYPE_NOT_ALLOWED, drive, libraryType>},
    {mmsVolumeMoves, RC_INUSE, tell<MMS_LIBVOL_CHECKING, volume, library>},
    {mmsDriveAway, RC_INUSE, tell<MMS_DRIVE_INACCESSIBLE, drive, library>},
    {mmsNoLabelSource, RC_SYNTAX, tell<MMS_MISSING_LABELSRC>},
    {mmsVolumeIsKnown, RC_INUSE, tell<MMS_VOLUME_EXISTS, volume, library>},
    {mmsHasPaths, RC_ISREFERENCED, tell<MMS_DRIVEMAPS_EXIST, drive, library>},
    {mmsDriveIsUpdated, RC_INUSE, tell<MMS_DRIVE_UPDATE_INPROGRESS, drive>},
    {mmsLibraryIsDeleted, RC_INUSE, tell<MMS_LIBRARY_DELETE_INPROGRESS, library>},
    {mmsOwnerRefused, RC_INVALIDUSE, tellWrongOwner},
    {mmsLibraryHasPaths, RC_ISREFERENCED, tell<MMS_PATHS_EXIST, library>},
    {mmsNoElement, RC_ERROR, tell<MMS_LIB_CANNOT_FIND_ELTNUM, drive, library>},
    {mmsSerialExists, RC_SYNTAX, tell<MMS_SERIAL_CONFLICT, library>},
    {mmsNoManager, RC_NOTFOUND, tell<MMS_LIB_SHARE_PRIMGR_NOT_DEFINED, library>},
    {mmsNoSecondManager, RC_NOTFOUND, tell<MMS_LIB_SHARE_SECMGR_NOT_DEFINED, library>},
    {mmsManagerAway, RC_NOTFOUND, tellManagerAway},
};
} // namespace

static std::string typeOfLibrary(const std::string& name)
{
    const LibraryPointer found = mmsFindLibDesc(name);
    return mmsTypeOf(found ? found->type : LibraryType::manual).name;
}

AdmRc pvrCmdReportRc(const AdmCmdDesc& cmd, MmsRc rc, MmsObject object)
{
    if (!rc) return RC_OK;
    if (object.libraryType.empty()) object.libraryType = typeOfLibrary(object.library);
    if (rc == mmsBadOwner) return admTell(cmd, RC_NOTFOUND, MMS_INVALID_OWNER_NAME);
    if (rc == mmsNoPath) return admTell(cmd, RC_NOTFOUND, MMS_PATH_NOT_DEFINED, object.drive, object.library);
    for (const Row& row : rows)
        if (row.answer == rc) {
            if (row.tell) row.tell(cmd, object);
            return row.rc;
        }
    return admRefuse(cmd, RC_ERROR, ADM_CMD_FAILED);
}
