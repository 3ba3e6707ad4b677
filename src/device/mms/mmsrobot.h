// What libraries share that bring cartridges into their drives themselves. How they do that, each type tells by a class
// of its own; mounting, looking at labels and writing them is the same for all:
//
//     MmsActivity activity;                                 // who may work in the library at the same time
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

// ---- Who may work in a library -------------------------------------------------------------------------------------

enum class MmsWork { alone, audit, checkin, search, checkout, mount, dismount };

// Some kinds of work exclude each other. Who comes first goes first. The first one in a library after a start of the
// server prepares it, as its type does that.
class MmsActivity
{
public:
    MmsActivity() = default;
    ~MmsActivity() { end(); }
    MmsActivity(const MmsActivity&) = delete;
    MmsActivity& operator=(const MmsActivity&) = delete;
    // mmsCancelled; mmsLibraryOffline, after a message.
    [[nodiscard]] MmsRc begin(const std::string& library, MmsWork work,
                              const std::function<bool()>& isUnwanted = tmIsUnwanted);
    void end();

private:
    MmsRc enter(const std::string& library, MmsWork work, const std::function<bool()>& isUnwanted);
    MmsRc prepare(const std::string& library, const std::function<bool()>& isUnwanted);
    std::string library{};
    MmsWork work{};
};
void MmsCountMounted(const std::string& library, int more); // no audit begins while there are any
// When the server starts: makes the library ready; what fails is tried once more.
void MmsStartLibrary(const std::string& library, Message<Text> done, Message<Text, Int> again, Message<Text> failed);

// ---- Cartridges on their way ---------------------------------------------------------------------------------------

class MmsRobot // for one drive and what goes there
{
public:
    virtual ~MmsRobot() = default;
    // The drive is empty then, and fit for use. mmsDriveAway: another one is to be taken this time; else it does not
    // work. After messages.
    [[nodiscard]] virtual MmsRc prepare(MmsDrive& drive) = 0;
    // Into the prepared drive. After messages: mmsTold: this volume cannot be used, but others can; mmsFailed.
    [[nodiscard]] virtual MmsRc load(MmsDrive& drive, const std::string& volume) = 0;
    // Back to its place. After messages when it fails: then it is still in the drive.
    [[nodiscard]] virtual MmsRc unload(MmsDrive& drive, const std::string& volume) = 0;

    // The disk in the drive, which nobody has open, lies on its other side then. After a message when it fails.
    [[nodiscard]] virtual MmsRc turn(const MmsDrive&) { return mmsNotForType; }

    // What the volume's row says of its place: before it leaves that for the prepared drive, and when it is there
    // again.
    virtual void noteInDrive(LibVolume&) {}
    virtual void noteAtHome(LibVolume&) {}
    // A volume has left the drive, which nobody uses yet.
    virtual void afterUse(MmsDrive&) {}
    // Without tables: where the volume lies now, from the device configuration's row, which is empty for one that it
    // does not know. False: it is not in the library.
    virtual bool find(LibVolume&) { return true; }
    // The volume may still be in a drive that could not be emptied.
    virtual void fetchBack(const LibVolume&) {}
    // Whether the cartridge in the drive has the volume's name outside, where people see it.
    virtual bool isNamed(const MmsDrive&, const std::string&) { return true; }
};

std::unique_ptr<MmsRobot> MmsRobotOf(const std::string& library); // null: its type has none

// Rows of the table of library types are filled with these.
[[nodiscard]] MmsRc MmsMountByRobot(const Library& library, MmsMount& mount, MmsDrive& drive);
void MmsDismountByRobot(MmsDrive& drive, const std::string& volume);
[[nodiscard]] MmsRc MmsTurnByRobot(MmsDrive& drive, const MmsTurn& turn);
void MmsGiveUpVolume(const std::string& library, const std::string& volume); // it is a scratch one again

// ---- Drives for work of the library --------------------------------------------------------------------------------

// The drive that was chosen. mmsDriveAway: the next one is to be tried; mmsCancelled: it is free again.
[[nodiscard]] MmsRc MmsPrepareDrive(MmsDrive& drive, MmsRobot& robot);
// Prepared. mmsCancelled; mmsNoFreeDrive after a message.
[[nodiscard]] MmsRc MmsBorrowDrive(const std::string& library, MmsDrive& drive, MmsRobot& robot,
                                   std::optional<std::uint32_t> mediaType = {}, bool writes = false,
                                   DeviceType type = DeviceType::none);
PvrRc MmsReadLabel(const MmsDrive& drive, std::string& label);
PvrRc MmsWriteLabel(const MmsDrive& drive, const std::string& label);              // on both sides, if it has two
PvrRc MmsWriteSide(const MmsDrive& drive, const std::string& label, bool isSideB); // on the one that is up
std::optional<std::uint16_t> MmsDiskCodeOf(const MmsDrive& drive); // of what is in it, as rows tell it; none: no disk
void MmsEndDriveUse(const MmsDrive& drive, bool ejects);           // who reads labels keeps the drive open until this
[[nodiscard]] MmsRc MmsWaitDriveReady(const MmsDrive& drive);      // after a message when it fails
[[nodiscard]] MmsRc MmsTurnVolume(const MmsDrive& drive);          // a disk in it, which nobody has open
// A path leads to it by this device: takes over what the drive says of itself. mmsOtherDrive; mmsDriveAway: it
// says nothing now.
[[nodiscard]] MmsRc MmsIdentifyTape(Drive& drive, const MmsDevice& device);
std::optional<std::uint32_t> MmsDeviceTypeOf(const std::string& library); // of all its drives; null: of several types

class MmsVisit // a volume in a borrowed drive, for a look at it
{
public:
    explicit MmsVisit(std::string library, bool writes = false, DeviceType type = DeviceType::none)
        : library(std::move(library)), writes(writes), type(type)
    {
    }
    ~MmsVisit();
    MmsVisit(const MmsVisit&) = delete;
    MmsVisit& operator=(const MmsVisit&) = delete;
    [[nodiscard]] MmsRc begin(const std::string& volume); // after a message; the drive stays for the next one
    PvrRc readLabel(std::string& label) { return MmsReadLabel(drive, label); }
    [[nodiscard]] MmsRc end();                                 // after a message when it cannot be put back
    bool hasFailed() const { return drive && !drive.works(); } // the drive: the next volume comes into another one
    const MmsDrive& where() const { return drive; }
    std::string driveName() const { return MmsGetDriveName(drive.definition()); }

private:
    const std::string library;
    const bool writes; // labels
    const DeviceType type;
    MmsDrive drive{};
    std::unique_ptr<MmsRobot> robot{};
    std::string volume{}; // in it
};

// LABEL LIBVOLUME: gives the cartridge in the drive its label, unless it has one that counts. False after a message, in
// which the slot is named when it is known.
[[nodiscard]] bool MmsLabelInDrive(MmsLabel& request, const MmsDrive& drive, const std::string& name, int slot = 0);

// What a row says of a scratch volume.
void MmsMakeScratch(LibVolume& row);
void MmsMakePrivate(LibVolume& row); // from scratch
