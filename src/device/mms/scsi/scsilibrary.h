// Libraries of the type SCSI: a changer moves cartridges between slots, ports and drives. What an element holds, only
// the changer knows, and it is asked each time; where a volume belongs, its row says. So a cartridge that somebody has
// left in a drive, be it by a crash, is found there and put away.
#pragma once

#include <set>

#include "device/mms/mmsrobot.h"
#include "device/scsi/changer.h"
#include "device/scsi/mediumdrive.h"

// ---- The changer ---------------------------------------------------------------------------------------------------

class ScsiElements // as the changer has told them
{
public:
    enum class Anew { nothing, ports, all }; // the barcodes of all elements can take minutes
    // After a message when it fails.
    [[nodiscard]] MmsRc read(const std::string& library, Anew barcodes = Anew::nothing);
    const Element* at(std::uint16_t address) const; // null: there is none
    std::vector<Element> of(ElementKind kind) const;
    // Of a drive, by its address, or its serial number when it has none; null: neither is known.
    const Element* of(const Drive& drive) const;

    std::vector<Element> all{};
};
bool ScsiIsCleaner(const Element& element);
bool ScsiIsWorm(const Element& element);

// Unloads the drive when the cartridge comes from there. The answer is a completion code: compSourceEmpty,
// compDestinationFull, compNotEjected, ... After a message when it fails, unless it is quiet.
[[nodiscard]] int ScsiMoveMedium(const std::string& library, std::uint16_t from, std::uint16_t to,
                                 const MmsDrive* drive = nullptr, bool isQuiet = false, bool turns = false);
void ScsiReportStuckVolume(const std::string& volume, std::uint16_t from, std::uint16_t to);

void ScsiReportTapeAlerts(Changer& changer, const std::string& device);

class ScsiPorts // which people reach, but for the time in which the robot goes there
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

private:
    void open(bool areToBe);
    const std::string library;
    std::optional<bool> areOpen{};
};

class ScsiSlot // a free one, for a cartridge that is on its way
{
public:
    ScsiSlot() = default;
    ~ScsiSlot() { release(); }
    ScsiSlot(const ScsiSlot&) = delete;
    ScsiSlot& operator=(const ScsiSlot&) = delete;
    [[nodiscard]] MmsRc allocate(const std::string& library); // mmsLibraryFull after a message
    void release();
    std::uint16_t address = 0;

private:
    std::string library{};
};

// ---- Volumes -------------------------------------------------------------------------------------------------------

struct ScsiPlace { // what a volume's row says: little-endian, 8 bytes
    std::uint16_t home = 0, drive = 0;
    bool isInDrive = false;
};
ScsiPlace ScsiPlaceOf(const LibVolume& volume);
void ScsiPutPlace(LibVolume& volume, const ScsiPlace& place);

// With a row, and no other place than the drive in which it is, or its home.
[[nodiscard]] MmsRc ScsiBeginVolumeUse(const std::string& library, const std::string& volume, std::uint16_t drive,
                                       const std::function<void(LibVolume&)>& change = {});
void ScsiEndVolumeUse(const std::string& library, const std::string& volume,
                      const std::function<void(LibVolume&)>& change = {});
// False after a message: the library has it already.
[[nodiscard]] bool ScsiAddLibVolume(const char* operation, LibVolume volume, const Element& at, std::uint16_t home);

// ---- Drives --------------------------------------------------------------------------------------------------------

// The address of the drive; false after a message.
[[nodiscard]] bool ScsiFindDrive(const MmsDrive& drive, std::uint16_t& element);
// Puts away what is in it. When it fails, the drive is not used for a while. mmsDriveAway: another system has it.
[[nodiscard]] MmsRc ScsiEmptyDrive(MmsDrive& drive);
[[nodiscard]] MmsRc ScsiCleanDrive(MmsDrive& drive, bool isAsked); // when it has to be; else nothing happens
class ScsiVisit                                                    // a cartridge in a borrowed drive, for a look at it
{
public:
    explicit ScsiVisit(std::string library, bool writes = false, DeviceType type = DeviceType::none)
        : library(std::move(library)), writes(writes), type(type)
    {
    }
    ~ScsiVisit();
    ScsiVisit(const ScsiVisit&) = delete;
    ScsiVisit& operator=(const ScsiVisit&) = delete;
    // The drive stays for the next cartridge. mmsVolumeIsNotThere: the element is empty; else after a message.
    [[nodiscard]] MmsRc begin(std::uint16_t from, const std::string& volume = {});
    PvrRc readLabel(std::string& label) { return MmsReadLabel(drive, label); }
    [[nodiscard]] MmsRc end(std::uint16_t to); // after a message when it cannot be moved there
    MmsRc end() { return end(source); }
    bool hasFailed() const { return drive && !drive.works(); } // the drive: the next cartridge comes into another one
    const MmsDrive& where() const { return drive; }
    std::string driveName() const { return MmsGetDriveName(drive.definition()); }

private:
    MmsRc findDrive(std::uint16_t from);

    const std::string library;
    const bool writes; // labels
    const DeviceType type;
    MmsDrive drive{};
    std::uint16_t source = 0, element = 0;
    bool isLoaded = false;
    std::string volume{};
};

// ---- What the library type does ------------------------------------------------------------------------------------

std::unique_ptr<MmsRobot> ScsiMakeRobot();
[[nodiscard]] MmsRc ScsiPrepareLibrary(const std::string& library); // puts away what is in drives that nobody uses
[[nodiscard]] MmsRc ScsiCheckinVolumes(MmsCheckin& request);
[[nodiscard]] MmsRc ScsiCheckoutVolume(MmsCheckout& request);
[[nodiscard]] MmsRc ScsiTakeOut(MmsCheckout& request); // the same, within the caller's activity
[[nodiscard]] MmsRc ScsiLabelVolume(MmsLabel& request);
void ScsiRelabelScratch(const std::string& library, const std::string& volume); // as a process
[[nodiscard]] MmsRc ScsiAuditLibrary(MmsAudit& request);
[[nodiscard]] MmsRc ScsiCleanDriveRequest(const std::string& library, const std::string& drive);

// ---- What check-in and labelling share -----------------------------------------------------------------------------

bool ScsiHasPorts(const std::string& library);
std::string ScsiMediaType(const std::string& library); // for requests to people; "ANY" when it has several
// The homes of the library's volumes: what lies elsewhere, nobody knows yet.
[[nodiscard]] MmsRc ScsiListHomes(const std::string& library, std::set<std::uint16_t>& homes);
// A volume that somebody puts into the library when he is asked for it: into a port, or if there are none into `slot`.
// mmsCancelled; mmsVolumeIsNotThere after a message. The ports are closed then, as after the next one. In the port
// `leaving` lies another volume, which he is to take out for it.
[[nodiscard]] MmsRc ScsiRequestUserAction(const MmsRequest& request, ScsiPorts& ports, const std::string& volume,
                                          std::uint32_t minutes, std::uint16_t slot, Element& found,
                                          const std::optional<Element>& leaving = {});
// Cartridges that nobody can fetch now, but for volumes at home: after a message for each, how many there are.
int ScsiTellInaccessible(const std::string& library, const std::vector<Element>& elements,
                         const std::set<std::uint16_t>& homes);
// The same for all ports at once.
[[nodiscard]] MmsRc ScsiRequestPorts(const MmsRequest& request, ScsiPorts& ports, std::uint32_t minutes);
