// Loads and ejects the media of virtual drives.
#include <cerrno>

#include "device/virtual/virtualdevice.h"
#include "platform/filesystem.h"

static constexpr VirtualSense cleanerInDrive{2, 0x30, 3};

// Opens the drive's folder and locks it for as long as this object holds it, so a second process
// that wants the same drive gets EBUSY.
int VirtualLoader::take()
{
    if (const int error = itself.open(folder.pathOf(element), fileRead)) return error;
    return itself.lock() ? 0 : EBUSY;
}

// A changed time of the folder is the only sign that someone swapped the cartridge. The medium is
// then closed even if the folder is now empty, and the next ready() opens whatever lies there.
std::optional<VirtualSense> VirtualLoader::attention()
{
    const std::uint64_t now = folderChangedAt(folder.pathOf(element));
    if (now == seen) return {};
    seen = now;
    closeMedium();
    if (folder.cartridgeIn(element).empty()) return {};
    return senseMediumChanged;
}

void VirtualLoader::tellEjected(bool isEjected) const
{
    const auto lock = folder.lock();
    (void)folder.note(element, folder.noteOn(element).source, isEjected);
}

VirtualSense VirtualLoader::ready()
{
    if (isOpen()) return {};
    const std::string name = folder.cartridgeIn(element);
    if (name.empty() || folder.noteOn(element).isEjected) return senseNoMedium;
    if (!name.starts_with("CLN")) return openMedium(name);
    // A cleaning cartridge is not opened but marked as ejected, so this call reports it and the
    // next one ends with senseNoMedium.
    tellEjected(true);
    return cleanerInDrive;
}

bool VirtualLoader::hasLoader() const { return folderExists(folder.pathOf(element) + ".next"); }

void VirtualLoader::takeNext()
{
    const std::string here = folder.pathOf(element), next = here + ".next";
    std::vector<std::string> names;
    if (folderList(next, names) || names.empty()) return;
    // The drive's own move changes the folder too. Without the new `seen`, attention() would
    // report it as a change made by someone else.
    if (fileRename(next + "/" + names[0], here + "/" + names[0]) == 0) seen = folderChangedAt(here);
}

VirtualSense VirtualLoader::load(const ScsiCommand& command)
{
    if (!(cdbByte(command, 4) & 1)) return unload();
    if (folder.cartridgeIn(element).empty()) takeNext();
    if (!isOpen() && folder.noteOn(element).isEjected) tellEjected(false);
    return ready();
}

VirtualSense VirtualLoader::unload()
{
    if (!isOpen()) return folder.cartridgeIn(element).empty() ? senseNoMedium : (tellEjected(true), VirtualSense{});
    // The result of the flush is kept and returned last, as the medium is closed and ejected even
    // if writing failed.
    const VirtualSense sense = flushMedium();
    closeMedium();
    tellEjected(true);
    return sense;
}
