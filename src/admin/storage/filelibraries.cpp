/*
 * Completes the attributes of FILE device classes and keeps the library of a shared class supplied
 * with drives. The work has two stages: admCompleteFileClass amends and checks the changes before
 * they are stored, and pvrDoAdditionalDefines then reads the stored class and lets LibraryFitter
 * define the library and fit its drives. The number of drives depends on all shared classes that
 * name the library, not just on the one being changed. Everything in the second stage happens in
 * the caller's AdmChange, which also collects the messages. Classes whose library is managed by
 * another server are left alone there.
 */
#include "admin/storage/filelibraries.h"

#include <set>

#include "admin/devices/librarycommands.h"
#include "admin/storage/classoperands.h"
#include "kernel/options.h"
#include "messages/device.h"
#include "nas/nacatalogue.h"
#include "nas/nadirectories.h"

// ---- The class -----------------------------------------------------------------------------------------------------

static bool isSharedFile(const DeviceClass& one)
{
    // A class without the attribute has no number to compare, so it counts as not shared.
    return ssDeviceTypeOf(one) == DeviceType::file && ssNumberOf(one.isShared) == 1;
}

bool admIsOfOtherServer(const DeviceClass& one)
{
    // A class without a library is looked up under the empty name. A library that is not found
    // gives false.
    const LibraryPointer library = mmsFindLibDesc(one.library.value_or(""));
    return library && library->type == LibraryType::shared;
}

AdmRc admCompleteFileClass(const AdmCmdDesc& cmd, const ClassDefinition& old, ClassChanges& changes)
{
    // The changes are applied to a copy, so the checks see the class as it will be. Whatever is
    // added below must go into `changes`, since the copy is dropped.
    ClassDefinition one = old;
    changes.apply(one);
    if (ssDeviceTypeOf(one) != DeviceType::file) return RC_OK;
    // Such a class is marked as shared in any case, and the checks below do not apply to it.
    if (admIsOfOtherServer(one)) {
        changes.set(&DeviceClass::isShared, ssClassNumber(1U));
        return RC_OK;
    }
    if (isSharedFile(one) && !options.enableFileLibraries)
        return admTell(cmd, RC_SYNTAX, FILE_LIBRARIES_ARE_NOT_ALLOWED);
    // The library takes the name of the class by default. It is set in the copy too, so that the
    // length check below counts it and the check of MOUNTLIMIT finds it.
    if (isSharedFile(one) && one.library.value_or("").empty()) {
        one.library = one.name;
        changes.set(&DeviceClass::library, one.name);
    }
    // The class must fit into a single command that defines it, and a long list of directories can
    // exceed that limit.
    if (admDefineClassText(ssToDevClass(one)).size() > admCommandLimit)
        return admRefuse(cmd, RC_SYNTAX, DEVCLASS_FILE_DIRECTORY_TOO_LONG);
    // A limit that follows the number of drives needs a library to count them in. Shared classes
    // have one by now, so this refuses only classes that are not shared.
    const bool countsDrives = ssNumberOf(one.mountLimit) == pvrAllDrives;
    return countsDrives && one.library.value_or("").empty() ? admRefuse(cmd, RC_SYNTAX, ATTRIB_BAD_VALUE, "MOUNTLIMIT")
                                                            : RC_OK;
}

// ---- Drives --------------------------------------------------------------------------------------------------------

namespace
{
// Brings one library into line with the classes that use it. It keeps references to the command
// and the change, so it must not outlive them, and the class must have a library, because the
// constructor dereferences it.
class LibraryFitter
{
public:
    LibraryFitter(const AdmCmdDesc& cmd, AdmChange& change, const ClassDefinition& one)
        : cmd(cmd), change(change), library(*one.library), devClass(one.name)
    {
    }
    AdmRc run();

private:
    AdmRc makeLibrary();
    AdmRc readDrives();
    AdmRc countWanted(std::size_t& wanted);
    AdmRc addDrives(std::size_t wanted);
    AdmRc removeDrives(std::size_t surplus);
    std::string nameOf(std::size_t number) const;

    const AdmCmdDesc& cmd;
    AdmChange& change;
    const std::string library, devClass;
    std::vector<std::string> names; // names of the library's drives, shorter ones first
};
} // namespace

AdmRc LibraryFitter::makeLibrary()
{
    Library found{library};
    // The lock comes before the lookup, so that the library cannot appear or vanish between the
    // lookup and the definition.
    MmsRc rc = mmsLockUniverse(change, LockMode::exclusive);
    if (!rc) rc = mmsFetchLibrary(change, found);
    if (!rc) {
        // A library of another type stops the command, but one that is merely not shared gives a
        // message and is used as it is.
        if (found.type != LibraryType::file) return admTell(cmd, RC_SYNTAX, PVR_FILE_LIB_NOT_FILE, library, devClass);
        if (!found.isShared.value_or(0)) change.tell(PVR_FILE_LIB_NOT_SHARED, library, devClass);
        return RC_OK;
    }
    if (rc == mmsNoLibrary) {
        const char* keyword = "";
        const LibraryChanges attributes{{"LIBTYPE", [](Library& one) { one.type = LibraryType::file; }},
                                        {"SHARED", [](Library& one) { one.isShared = 1; }}};
        rc = mmsDefineLibrary(change, cmd.administrator, library, attributes, keyword);
        if (!rc) change.tell(MMS_LIB_DEFINED, library);
    }
    return pvrCmdReportRc(cmd, rc, {.library = library});
}

AdmRc LibraryFitter::readDrives()
{
    TbRc rc;
    for (const Drive& drive : drives.scan(change, rc, library)) names.push_back(drive.name);
    // Ordering by length first puts LIB2 before LIB10, which plain text order would reverse.
    // removeDrives relies on this to begin with the highest numbers.
    std::sort(names.begin(), names.end(), [](const std::string& one, const std::string& other) {
        return std::pair(one.size(), std::string_view(one)) < std::pair(other.size(), std::string_view(other));
    });
    return admReply(cmd, admAnswerOfTable(rc));
}

std::string LibraryFitter::nameOf(std::size_t number) const
{
    // A name that would be too long loses the end of the library's name, never digits. The
    // shortened result is one character below the limit: with a limit of 30 and number 12, 27
    // characters of the library remain and the name has 29.
    const std::string digits = std::to_string(number);
    if (library.size() + digits.size() <= mmsLongestName) return library + digits;
    return library.substr(0, mmsLongestName - 1 - digits.size()) + digits;
}

AdmRc LibraryFitter::addDrives(std::size_t wanted)
{
    // Numbering starts after the count of drives, and names already taken are skipped without
    // lowering `wanted`. With LIB1 and LIB3 present and two drives wanted, LIB3 is skipped, and
    // LIB4 and LIB5 are defined.
    for (std::size_t number = names.size() + 1; wanted > 0; number++) {
        const char* keyword = "";
        const std::string name = nameOf(number);
        const MmsRc rc = mmsDefineDrive(change, cmd.administrator, library, name, {}, keyword);
        if (rc == mmsDriveExists) continue;
        if (rc) return pvrCmdReportRc(cmd, rc, {.library = library, .drive = name});
        change.tell(MMS_DRIVE_DEFINED, name, library);
        wanted--;
    }
    return RC_OK;
}

// Deletes idle drives, but none with a path: another server may have no other path to the library.
AdmRc LibraryFitter::removeDrives(std::size_t surplus)
{
    // Both values are kept for the message, since surplus counts down. With 5 drives and a surplus
    // of 2, the limit is 3 and deletion starts at the end of the list. Drives that cannot go are
    // passed over, and a remaining surplus is only reported.
    const std::size_t limit = names.size() - surplus, wanted = surplus;
    for (auto name = names.rbegin(); name != names.rend() && surplus > 0; ++name) {
        const MmsRc rc = mmsDeleteDrive(change, library, *name);
        if (rc == mmsDriveInUse || rc == mmsHasPaths) continue;
        if (rc) return pvrCmdReportRc(cmd, rc, {.library = library, .drive = *name});
        change.tell(MMS_DRIVE_DELETED, *name, library);
        surplus--;
    }
    if (surplus) change.tell(MMS_TOOMANY_FILE_DRIVES, wanted, library, limit);
    return RC_OK;
}

// The library needs as many drives as the highest mount limit of its classes.
AdmRc LibraryFitter::countWanted(std::size_t& wanted)
{
    static constexpr std::size_t usual = 20;
    bool takesAll = false;
    TbRc rc;
    wanted = 0;
    for (const DeviceClass& one : deviceClasses.scan(change, rc)) {
        if (!isSharedFile(one) || one.library != library) continue;
        // A class without a mount limit is treated like one that takes all drives.
        const std::size_t limit = ssNumberOf(one.mountLimit).value_or(pvrAllDrives);
        if (limit == pvrAllDrives)
            takesAll = true;
        else
            wanted = std::max(wanted, limit);
    }
    // Taking all drives asks for no more than there are, or for 20 in a library that has none.
    // With 4 drives and limits of 2 and "all", 4 are wanted; with limits of 30 and "all", 30.
    if (takesAll) wanted = std::max(wanted, names.empty() ? usual : names.size());
    return admReply(cmd, admAnswerOfTable(rc));
}

AdmRc LibraryFitter::run()
{
    std::size_t wanted = 0;
    if (const AdmRc rc = makeLibrary()) return rc;
    if (const AdmRc rc = readDrives()) return rc;
    if (const AdmRc rc = countWanted(wanted)) return rc;
    // The comparison keeps the unsigned differences from wrapping. Equal numbers lead to
    // removeDrives(0), which changes nothing.
    return wanted > names.size() ? addDrives(wanted - names.size()) : removeDrives(names.size() - wanted);
}

// Reports the other servers whose paths do not have a directory for each directory of the class.
static void tellPaths(AdmChange& change, const DevClass& devClass)
{
    // Holds the servers already reported, so that one with several deficient paths is named once.
    // A complete path does not enter its server here, so another path of that server can still be
    // reported.
    std::set<std::string> told;
    for (const PathPointer& path : pathDirectory.all()) {
        if (path->library != devClass.library || path->isOfThisServer() || told.contains(path->source)) continue;
        const std::map<std::string, std::string> known = naDirectoriesOf(*path, devClass);
        // Counts how many directories of the class the path knows. If the class has 3 and the path
        // knows 2, the message gives 3 and 2.
        const auto count = std::count_if(devClass.directories.begin(), devClass.directories.end(),
                                         [&known](const std::string& one) { return known.contains(one); });
        if (static_cast<std::size_t>(count) == devClass.directories.size()) continue;
        change.tell(DIRS_MISMATCH_COUNT, devClass.name, path->source, devClass.directories.size(), count);
        told.insert(path->source);
    }
}

AdmRc pvrDoAdditionalDefines(const AdmCmdDesc& cmd, AdmChange& change, const std::string& devClass)
{
    ClassDefinition one;
    one.name = devClass;
    // The caller must have stored the class in this change already, so a missing class is an
    // internal error and not a mistake of the user.
    if (ssFindClass(change, one) != ssOk) return admReply(cmd, admInternal);
    if (!isSharedFile(one) || admIsOfOtherServer(one)) return RC_OK;
    if (const AdmRc rc = LibraryFitter(cmd, change, one).run()) return rc;
    tellPaths(change, ssToDevClass(one));
    return RC_OK;
}
