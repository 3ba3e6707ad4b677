/*
 * Checks that the rows of library volumes and drives name a library that exists, then that drives
 * and libraries have types and models from the accepted values. One AuditTables serves the
 * lookups, removals and replacements, and its end() gives the result of the whole audit.
 */
#include "device/mms/mmsaudit.h"

#include "db/audittables.h"
#include "device/mms/mms.h"
#include "messages/device.h"

static constexpr std::uint32_t deviceTypes = 27;

static bool isKnown(LibraryType type)
{
    static constexpr std::uint32_t types = 9;
    return static_cast<std::uint32_t>(type) < types || type == LibraryType::old;
}

static bool isKnownModel(std::uint32_t model) { return model == 0 || model == 26 || model == 27 || model == 999; }

static void checkDrive(AuditControl& control, AuditTables& tables, const Drive& drive)
{
    Library library{drive.library};
    // A failed read finds no library either, so without hasFailed() a database error could cost a
    // good drive its row.
    if (!tables.find(libraries, library) && !tables.hasFailed() &&
        control.found(PVR_AUDIT_DRIVE_ASSOCLIB, PVR_AUDIT_DRIVE_ASSOCLIB_FIX, drive.library, drive.name)) {
        tables.remove(drives, drive);
        return;
    }
    // Type 26 passes; 27 is reported unless it equals mmsUnknownDevice. Such a drive is only
    // reported, never changed.
    if (drive.deviceType != mmsUnknownDevice && drive.deviceType >= deviceTypes)
        control.found(PVR_AUDIT_DRIVE_DEVTYPE, drive.library, drive.name);
    if (!isKnownModel(drive.model)) control.found(PVR_AUDIT_DRIVE_MODEL, drive.library, drive.name);
}

int pvrAudit(AuditControl& control)
{
    AuditTables tables;
    control.tell(PVR_AUDIT_BEGIN);
    tables.each(libVolumes, [&](const LibVolume& volume) {
        Library library{volume.library};
        if (!tables.find(libraries, library) && !tables.hasFailed() &&
            control.found(PVR_AUDIT_INVENTORY_ASSOCLIB, PVR_AUDIT_INVENTORY_ASSOCLIB_FIX, volume.library, volume.name))
            tables.remove(libVolumes, volume);
    });
    tables.each(drives, [&](const Drive& drive) { checkDrive(control, tables, drive); });
    tables.each(libraries, [&](const Library& library) {
        if (isKnown(library.type)) return;
        if (!control.fix) return control.found(PVR_AUDIT_LIBRARY_LIBTYPE, library.name);
        control.tell(PVR_AUDIT_LIBRARY_LIBTYPE_FIX, library.name, mmsTypeOf(LibraryType::manual).name);
        control.corrections++;
        // The row is const here, so a copy takes the new type and keeps the other fields,
        // including the name that drives and volumes refer to.
        Library corrected = library;
        corrected.type = LibraryType::manual;
        tables.replace(libraries, corrected);
    });
    return tables.end();
}
