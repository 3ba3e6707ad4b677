// The base of virtual drives and changers.
#pragma once

#include <optional>

#include "device/virtual/virtualfolder.h"
#include "kernel/bytes.h"
#include "platform/scsi.h"

struct VirtualSense {
    enum : std::uint8_t { filemark = 0x80, endOfMedium = 0x40, wrongLength = 0x20 };

    std::uint8_t key = 0, asc = 0, ascq = 0, flags = 0;
    std::optional<std::uint32_t> information{};
    std::uint8_t status = scsiCheckCondition;
    bool isDeferred = false;
    bool isGood() const { return !key && !asc && !ascq && !flags && status == scsiCheckCondition; }
};
inline constexpr VirtualSense senseBadField{5, 0x24, 0}, senseHardware{4, 0x44, 0}, senseMediumChanged{6, 0x28, 0},
    senseNoMedium{2, 0x3A, 0}, senseWrongMedium{3, 0x30, 0}, senseSourceEmpty{5, 0x3B, 0x0E},
    senseDestinationFull{5, 0x3B, 0x0D}, senseIsHeld{5, 0x53, 2};

class VirtualDevice : public ScsiLink
{
public:
    int execute(const ScsiCommand& command, ScsiReply& reply) final;
    int reset() final { return 0; }

protected:
    VirtualDevice(VirtualFolder opened, const VirtualElement& which) : folder(std::move(opened)), element(which) {}

    virtual VirtualSense run(const ScsiCommand& command) = 0;      // {5, 0x20, 0}: unknown command
    virtual std::optional<VirtualSense> attention() { return {}; } // a change, which the command has to report
    virtual const char* product() const = 0;
    virtual std::string serial() const = 0;
    virtual bool knowsWorm() const { return false; }
    virtual bool hasWormMedium() const { return false; }
    virtual bool hasLoader() const { return false; }
    virtual unsigned type() const { return element.kind == 1 ? 8 : 1; }

    VirtualSense answer(const ScsiCommand& command, std::span<const std::byte> data); // returns that all is well
    const VirtualFolder folder;
    const VirtualElement element;
    std::size_t moved = 0; // bytes of data

private:
    VirtualSense common(const ScsiCommand& command);
    VirtualSense inquiry(const ScsiCommand& command);
    VirtualSense logSense(const ScsiCommand& command);
    std::optional<VirtualSense> fault(std::uint8_t operation);
    VirtualSense last{};
};

// A drive, which loads by itself what is put into it.
class VirtualLoader : public VirtualDevice
{
public:
    int take(); // makes this the only user of the drive; EBUSY: another user has the drive

protected:
    using VirtualDevice::VirtualDevice;
    std::optional<VirtualSense> attention() final;
    std::string serial() const final { return element.serial; }
    bool hasLoader() const final;
    VirtualSense ready(); // opens the medium first
    VirtualSense load(const ScsiCommand& command);
    VirtualSense unload();

    virtual bool isOpen() const = 0;
    virtual VirtualSense openMedium(const std::string& name) = 0;
    virtual VirtualSense flushMedium() = 0;
    virtual void closeMedium() = 0;

private:
    void tellEjected(bool isEjected) const;
    void takeNext();

    File itself;            // locked while the drive is in use
    std::uint64_t seen = 0; // when something was put in or taken out last
};

inline unsigned cdbByte(const ScsiCommand& command, std::size_t index)
{
    return index < command.cdb.size() ? std::to_integer<unsigned>(command.cdb[index]) : 0;
}
inline std::uint32_t cdbNumber(const ScsiCommand& command, std::size_t index, std::size_t bytes)
{
    std::uint32_t number = 0;
    for (std::size_t i = 0; i < bytes; i++) number = number << 8 | cdbByte(command, index + i);
    return number;
}
std::vector<std::byte> virtualBytes(std::initializer_list<unsigned> values, std::size_t size = 0); // padded with zeros
void virtualPutText(std::span<std::byte> field, std::string_view text);                            // padded with blanks

// Moves a cartridge. The caller has locked the folder.
VirtualSense virtualMove(const VirtualFolder& folder, const VirtualElement& source, const VirtualElement& destination,
                         bool turns = false);
std::unique_ptr<ScsiLink> virtualChanger(VirtualFolder folder, const VirtualElement& element);
int virtualDrive(VirtualFolder folder, const VirtualElement& element, std::unique_ptr<ScsiLink>& link);
int virtualOpticalDrive(VirtualFolder folder, const VirtualElement& element, std::unique_ptr<ScsiLink>& link);

struct VirtualDisk { // a kind of optical drive, with the disks that it takes
    const char *name, *product;
    unsigned type;
    unsigned sectorSize, megabytes; // megabytes: of a side
    unsigned sides;
    bool isWorm;
};
const VirtualDisk* virtualDiskOf(std::string_view name);
