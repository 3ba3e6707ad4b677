// Libraries of the type SCSI: a changer moves cartridges between its elements, which are slots, ports and drives. A
// volume's row names its home slot.
#pragma once

#include <set>

#include "device/mms/mmsrobot.h"
#include "device/scsi/changer.h"
#include "device/scsi/mediumdrive.h"

// ---- The changer ---------------------------------------------------------------------------------------------------

bool scsiAnswers(const std::string& library, bool isQuiet); // whether the changer does; see MmsRobot

class ScsiElements // the elements, as the changer reports them
{
public:
    enum class Anew { nothing, ports, all }; // what is scanned anew; `all` can take minutes
    // Reads the elements from the changer. Errors are reported.
    [[nodiscard]] MmsRc read(const std::string& library, Anew barcodes = Anew::nothing);
    const Element* at(std::uint16_t address) const;
    std::vector<Element> of(ElementKind kind) const;
    // Finds a drive by its serial number, since drives change their bays; if the library does not tell that, by the
    // recorded element number.
    const Element* of(const Drive& drive) const;

    std::vector<Element> all{};
};
bool scsiIsCleaner(const Element& element);

// Moves a cartridge. Unloads it first if `drive` still holds it, and moves it back if `drive` cannot load it. Returns a
// completion code, and reports it unless isQuiet is set.
[[nodiscard]] int scsiMoveMedium(const std::string& library, std::uint16_t from, std::uint16_t to,
                                 const MmsDrive* drive = nullptr, bool isQuiet = false, bool turns = false);
void scsiReportStuckVolume(const std::string& volume, std::uint16_t from, std::uint16_t to);

void scsiReportTapeAlerts(Changer& changer, const std::string& device);

class ScsiPorts // the library's ports, open for people except while the robot uses them
{
public:
    explicit ScsiPorts(std::string library) : library(std::move(library)) {}
    ~ScsiPorts()
    {
        if (areOpen) open();
    }
    ScsiPorts(const ScsiPorts&) = delete;
    ScsiPorts& operator=(const ScsiPorts&) = delete;
    void open() { open(true); }
    void close() { open(false); }
    bool isOpen() const { return areOpen == true; }

private:
    void open(bool areToBe);
    const std::string library;
    std::optional<bool> areOpen{};
};

class ScsiSlot // a slot, kept for a cartridge that is being moved
{
public:
    ScsiSlot() = default;
    ~ScsiSlot() { release(); }
    ScsiSlot(const ScsiSlot&) = delete;
    ScsiSlot& operator=(const ScsiSlot&) = delete;
    [[nodiscard]] MmsRc allocate(const std::string& library);  // keeps a free slot
    bool keep(const std::string& library, std::uint16_t slot); // false: another object keeps it
    void release();
    std::uint16_t address = 0;

private:
    std::string library{};
};

// ---- Volumes -------------------------------------------------------------------------------------------------------

struct ScsiPlace { // a volume's home slot and drive, as its row records them
    std::uint16_t home = 0, drive = 0;
    bool isInDrive = false;
};
ScsiPlace scsiPlaceOf(const LibVolume& volume);
void scsiPutPlace(LibVolume& volume, const ScsiPlace& place);

// The first routine records in the volume's row that the volume is in the drive, the second that it is back home.
[[nodiscard]] MmsRc scsiBeginVolumeUse(const std::string& library, const std::string& volume, std::uint16_t drive);
void scsiEndVolumeUse(const std::string& library, const std::string& volume,
                      const std::function<void(LibVolume&)>& change = {});
[[nodiscard]] bool scsiAddLibVolume(const char* operation, LibVolume volume, const Element& at, std::uint16_t home);

// ---- Drives --------------------------------------------------------------------------------------------------------

// Finds the element of the drive. Errors are reported.
[[nodiscard]] MmsRc scsiFindDrive(const MmsDrive& drive, Element& element);
// Puts away the drive's cartridge. mmsDriveAway: another system has the drive. `address`: gets the drive's element.
[[nodiscard]] MmsRc scsiEmptyDrive(MmsDrive& drive, std::uint16_t* address = nullptr);
[[nodiscard]] MmsRc scsiCleanDrive(MmsDrive& drive, bool isAsked); // without isAsked, only when cleaning is due
std::uint32_t scsiCleaningsLeft(const LibVolume& row);
// When the robot could not move cartridges into so many drives, the fault is not theirs, and the others are not tried.
inline constexpr std::size_t scsiMostDrives = 3;

class ScsiVisit // a cartridge in a drive, to read or write its label
{
public:
    explicit ScsiVisit(std::string library, bool writes = false, DeviceType type = DeviceType::none)
        : library(std::move(library)), writes(writes), type(type)
    {
    }
    ~ScsiVisit();
    ScsiVisit(const ScsiVisit&) = delete;
    ScsiVisit& operator=(const ScsiVisit&) = delete;
    // Moves the cartridge into a drive. mmsVolumeIsNotThere: the element is empty.
    [[nodiscard]] MmsRc begin(std::uint16_t from, const std::string& volume = {});
    PvrRc readLabel(std::string& label) { return mmsReadLabel(drive, label); }
    [[nodiscard]] MmsRc end(std::uint16_t to); // moves the cartridge to this element
    MmsRc end() { return end(source.address); }
    bool hasFailed() const { return drive && !drive.works(); } // if so, the next cartridge gets another drive
    const MmsDrive& where() const { return drive; }
    std::string driveName() const { return mmsGetDriveName(drive.definition()); }

private:
    MmsRc findDrive(std::uint16_t from);

    const std::string library;
    const bool writes;
    const DeviceType type;
    MmsDrive drive{};
    ScsiSlot source{}; // the cartridge's slot, kept free until it is back
    std::uint16_t element = 0;
    bool isLoaded = false;
    std::string volume{};
};

// ---- Operations of the library type --------------------------------------------------------------------------------

std::unique_ptr<MmsRobot> scsiMakeRobot();
[[nodiscard]] MmsRc scsiPrepareLibrary(const std::string& library); // puts away cartridges in unused drives
[[nodiscard]] MmsRc scsiCheckinVolumes(MmsCheckin& request);
[[nodiscard]] MmsRc scsiCheckoutVolume(MmsCheckout& request);
[[nodiscard]] MmsRc scsiTakeOut(MmsCheckout& request); // scsiCheckoutVolume for callers that have begun an MmsActivity
[[nodiscard]] MmsRc scsiLabelVolume(MmsLabel& request);
void scsiRelabelScratch(const std::string& library, const std::string& volume); // starts a process
[[nodiscard]] MmsRc scsiAuditLibrary(MmsAudit& request);
[[nodiscard]] MmsRc scsiCleanDriveRequest(const std::string& library, const std::string& drive);

// ---- Shared by these operations ------------------------------------------------------------------------------------

bool scsiHasPorts(const std::string& library);
std::string scsiMediaType(const std::string& library); // as shown in requests to people
// The home slots of the library's volumes.
[[nodiscard]] MmsRc scsiListHomes(const std::string& library, std::set<std::uint16_t>& homes);
// The operator is asked to insert a volume into a port, or into `slot` if there are no ports. mmsVolumeIsNotThere: no
// volume was inserted. `leaving`: a volume that the operator must remove first.
[[nodiscard]] MmsRc scsiRequestUserAction(const MmsNewVolumes& request, ScsiPorts& ports, std::uint16_t slot,
                                          Element& found, const std::optional<Element>& leaving = {});
// Reports cartridges that the robot cannot reach, and returns their number. Volumes in their home slots are left out.
int scsiTellInaccessible(const std::string& library, const std::vector<Element>& elements,
                         const std::set<std::uint16_t>& homes);
// The operator is asked to insert cartridges into the ports. With 0 minutes the request is skipped.
[[nodiscard]] MmsRc scsiRequestPorts(const MmsNewVolumes& request, ScsiPorts& ports);
