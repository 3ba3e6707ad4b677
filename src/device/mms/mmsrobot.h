// The common part of libraries that move their cartridges themselves. Each type has a class for these moves; mounting,
// reading labels and writing them is the same for all:
//
//     MmsActivity activity;                                 // keeps out other work that would disturb this
//     if (MmsRc rc = activity.begin(library, MmsWork::search)) return rc;
//     MmsVisit visit(library);                              // a cartridge in a borrowed drive
//     if (MmsRc rc = visit.begin(volume)) return rc;
//     visit.readLabel(label);
//     return visit.end();
#pragma once

#include "db/tmwaits.h"
#include "device/mms/mmsinventory.h"
#include "device/mms/mmslibrarywork.h"
#include "device/mms/mmsvolumes.h"
#include "device/pvr.h"

// ---- Work that excludes other work ---------------------------------------------------------------------------------

enum class MmsWork { alone, audit, checkin, search, checkout, mount, dismount };

// Lets work in a library begin when no other work excludes it. After each start of the server the first work prepares
// the library.
class MmsActivity
{
public:
    MmsActivity() = default;
    ~MmsActivity() { end(); }
    MmsActivity(const MmsActivity&) = delete;
    MmsActivity& operator=(const MmsActivity&) = delete;
    // Waits until the work can begin, and calls `meanwhile` from time to time once the library is prepared.
    [[nodiscard]] MmsRc begin(const std::string& library, MmsWork work, const std::function<void()>& meanwhile = {});
    void end();

private:
    MmsRc enter(const std::string& library, MmsWork work, const std::function<void()>& meanwhile = {});
    MmsRc prepare(const std::string& library);
    std::string library{};
    MmsWork work{};
};
void mmsCountMounted(const std::string& library, int more); // counts mounted volumes, for which audits have to wait
// Prepares the library when the server starts, if need be at a second try.
void mmsStartLibrary(const std::string& library, Message<Text> done, Message<Text, Int> again, Message<Text> failed);
template <const auto& done, const auto& again, const auto& failed> void mmsStart(const std::string& library)
{
    mmsStartLibrary(library, done, again, failed);
}

// ---- Cartridges on their way ---------------------------------------------------------------------------------------

class MmsRobot // moves cartridges into one drive and back
{
public:
    virtual ~MmsRobot() = default;
    // Whether the library carries out requests; reports why not unless isQuiet is set. If it does not, neither a drive
    // nor a volume is to blame for failures.
    virtual bool answers(const std::string& /*library*/, bool /*isQuiet*/) { return true; }
    // Empties the drive and makes it ready. mmsDriveAway: another drive is to be taken.
    [[nodiscard]] virtual MmsRc prepare(MmsDrive& drive) = 0;
    // Moves the volume into the prepared drive; reports errors. mmsTold: only this volume cannot be used;
    // mmsDriveAway: another drive may take it.
    [[nodiscard]] virtual MmsRc load(MmsDrive& drive, const std::string& volume) = 0;
    // Moves the volume back to its place. After an error it may still be in the drive.
    [[nodiscard]] virtual MmsRc unload(MmsDrive& drive, const std::string& volume) = 0;

    // Turns over the disk in the drive. The drive must not be open.
    [[nodiscard]] virtual MmsRc turn(const MmsDrive&) { return mmsNotForType; }

    // These note the volume's place in its row: before it moves to the prepared drive, and when it is back.
    virtual void noteInDrive(LibVolume&) {}
    virtual void noteAtHome(LibVolume&) {}
    // Called when a volume has left the drive.
    virtual void afterUse(MmsDrive&) {}
    // Writes the volume's present place into the row. False: the volume is not in the library.
    virtual bool find(LibVolume&) { return true; }
    // Moves the volume to its place if it was left in a drive. False: it is still there.
    virtual bool fetchBack(const LibVolume&) { return true; }
    // Whether another system uses the drive, as far as only the library can tell that.
    virtual bool isTaken(const MmsDrive&) { return false; }
    // Whether the barcode of the cartridge in the drive is the volume's name.
    virtual bool isNamed(const MmsDrive&, const std::string&) { return true; }
};

std::unique_ptr<MmsRobot> mmsRobotOf(const std::string& library);

[[nodiscard]] MmsRc mmsMountByRobot(const Library& library, MmsMount& mount, MmsDrive& drive);
void mmsDismountByRobot(MmsDrive& drive, const std::string& volume);
[[nodiscard]] MmsRc mmsTurnByRobot(MmsDrive& drive, const MmsTurn& turn);
void mmsGiveUpVolume(const std::string& library, const std::string& volume); // makes it a scratch one, later

// ---- Drives for work of the library --------------------------------------------------------------------------------

// Prepares a drive that was chosen. mmsDriveAway: another drive is to be tried; mmsLibraryOffline: the library does not
// answer.
[[nodiscard]] MmsRc mmsPrepareDrive(MmsDrive& drive, MmsRobot& robot);
// Takes a drive for work of the library, and prepares it.
[[nodiscard]] MmsRc mmsBorrowDrive(const std::string& library, MmsDrive& drive, MmsRobot& robot,
                                   std::optional<std::uint32_t> mediaType = {}, bool writes = false,
                                   DeviceType type = DeviceType::none);
PvrRc mmsReadLabel(const MmsDrive& drive, std::string& label);
PvrRc mmsWriteLabel(const MmsDrive& drive, const std::string& label);              // on both sides of a two-sided disk
PvrRc mmsWriteSide(const MmsDrive& drive, const std::string& label, bool isSideB); // on the side that is up
std::optional<std::uint16_t> mmsMediumIn(const MmsDrive& drive);                   // for LibVolume::mediaCode
void mmsEndDriveUse(const MmsDrive& drive, bool ejects);                           // closes the drive
// Waits until the drive can use its cartridge. mmsDriveIoError comes after a message. `mayBeNew`: waits for hours while
// the drive prepares a new one.
[[nodiscard]] MmsRc mmsWaitDriveReady(const MmsDrive& drive, bool mayBeNew = false);
[[nodiscard]] MmsRc mmsTurnVolume(const MmsDrive& drive); // turns over the disk; the drive must not be open
// Completes the drive's definition by what its device reports. mmsOtherDrive: the definition has another serial number.
[[nodiscard]] MmsRc mmsIdentifyTape(Drive& drive, const MmsDevice& device);
std::optional<std::uint32_t> mmsDeviceTypeOf(const std::string& library); // none: its drives have no common type

class MmsVisit // a volume in a borrowed drive, to read or write its label
{
public:
    explicit MmsVisit(std::string library, bool writes = false, DeviceType type = DeviceType::none)
        : library(std::move(library)), writes(writes), type(type)
    {
    }
    ~MmsVisit();
    MmsVisit(const MmsVisit&) = delete;
    MmsVisit& operator=(const MmsVisit&) = delete;
    [[nodiscard]] MmsRc begin(const std::string& volume); // errors are reported
    PvrRc readLabel(std::string& label) { return mmsReadLabel(drive, label); }
    [[nodiscard]] MmsRc end(); // puts the volume back
    bool hasFailed() const { return drive && !drive.works(); }
    const MmsDrive& where() const { return drive; }
    std::string driveName() const { return mmsGetDriveName(drive.definition()); }

private:
    const std::string library;
    const bool writes;
    const DeviceType type;
    MmsDrive drive{};
    std::unique_ptr<MmsRobot> robot{};
    std::string volume{};
};

// Whether LABEL LIBVOLUME may write a label. False after a message.
[[nodiscard]] bool mmsMayLabel(const MmsLabel& request, const MmsDrive& drive, const std::string& name, PvrRc unread,
                               const std::string& found, int slot = 0);
// LABEL LIBVOLUME: labels the cartridge in the drive, unless its present label must not be overwritten. False after a
// message.
[[nodiscard]] bool mmsLabelInDrive(MmsLabel& request, const MmsDrive& drive, const std::string& name, int slot = 0);

void mmsMakeScratch(LibVolume& row);
void mmsMakePrivate(LibVolume& row);
