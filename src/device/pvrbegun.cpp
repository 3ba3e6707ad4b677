#include "device/pvrbegun.h"

#include <algorithm>
#include <cctype>
#include <cerrno>

#include "device/pvr.h"
#include "platform/filesystem.h"

static constexpr std::string_view ending = ".begun";

static bool isMark(std::string_view name)
{
    static constexpr std::size_t digits = 8;
    return name.size() > digits + ending.size() && name[digits] == '.' && name.ends_with(ending) &&
           std::all_of(name.begin(), name.begin() + digits, [](unsigned char one) { return std::isxdigit(one); });
}

PvrBegun::PvrBegun(const DevClass& devClass, const std::string& volume)
{
    const std::string name = volume + std::string(ending);
    if (pvrTypeOf(devClass) != &pvrFileType || !isMark(std::string_view(name).substr(name.rfind('/') + 1))) return;
    const int error = mark.open(name, fileRead | fileWrite | fileCreate);
    if (!error) (void)mark.lock(); // the volume is usable without a mark
}

// Makes the mark for a new volume, and then checks that the mark still exists: a server that starts may have taken it
// for an old one, and removed it before it was locked.
int PvrBegun::reserve(const std::string& volume)
{
    if (fileExists(volume)) return EEXIST; // with a mark, the next start would delete the file
    const int error = mark.open(volume + std::string(ending), fileRead | fileWrite | fileCreate | fileExclusive);
    if (error) return error == EEXIST ? error : 0;
    if (!mark.lock()) return errno == EWOULDBLOCK ? EEXIST : errno; // some file systems cannot lock at all
    return fileExists(mark.path()) ? 0 : EEXIST;
}

PvrBegun::~PvrBegun()
{
    if (mark.isOpen()) (void)fileRemove(mark.path());
}

bool pvrIsBegun(const std::string& volume) { return fileExists(volume + std::string(ending)); }

// Removes a marked volume. A mark that is locked belongs to a server that runs.
static void removeVolume(const std::string& mark, const std::function<bool(const std::string& volume)>& isNeeded)
{
    File file;
    const std::string volume = mark.substr(0, mark.size() - ending.size());
    if (file.open(mark, fileRead | fileWrite) || !file.lock()) return;
    if (isNeeded(volume) || fileRemoveInPieces(volume) == 0 || !fileExists(volume)) (void)fileRemove(mark);
}

void pvrRemoveMarkedFiles(const std::function<bool(const std::string& volume)>& isNeeded)
{
    for (const DevClassPointer& devClass : pvrAllDevClasses())
        for (const std::string& directory : devClass->directories) {
            std::vector<std::string> names;
            if (devClass->type != DeviceType::file || folderList(directory, names)) continue;
            for (const std::string& name : names)
                if (isMark(name)) removeVolume(directory + "/" + name, isNeeded);
        }
}
