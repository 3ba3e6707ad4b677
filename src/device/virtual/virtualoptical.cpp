// A virtual drive for optical disks.
#include "device/virtual/virtualdevice.h"
#include "device/virtual/virtualdisk.h"

// Some code recognizes a drive by these values instead of its name: startStop() by 1024-byte
// sectors with two sides, modeSense() by at least 30000 megabytes. A new row that matches either
// gets that behaviour too.
static constexpr VirtualDisk disks[] = {
    {"MO9100", "SMO-F561", 7, 4096, 4550, 2, false}, {"UDO1", "UDO1", 7, 8192, 15000, 2, false},
    {"UDO2", "UDO2", 7, 8192, 30000, 2, false},      {"MO23G", "BW-F101", 7, 2048, 23000, 1, false},
    {"WORM12", "LD 6100", 4, 1024, 6000, 1, true},   {"WORM14", "2000", 4, 1024, 7400, 2, true}};

const VirtualDisk* virtualDiskOf(std::string_view name)
{
    for (const VirtualDisk& one : disks)
        if (name == one.name) return &one;
    return nullptr;
}

namespace
{
constexpr VirtualSense notStarted{2, 4, 2}, outOfRange{5, 0x21, 0};

class VirtualOpticalDrive final : public VirtualLoader
{
public:
    VirtualOpticalDrive(VirtualFolder opened, const VirtualElement& which) : VirtualLoader(std::move(opened), which) {}

private:
    VirtualSense run(const ScsiCommand& command) override;
    VirtualSense runWithDisk(const ScsiCommand& command);
    const char* product() const override { return element.disk->product; }
    unsigned type() const override { return element.disk->type; }

    bool isOpen() const override { return disk.isOpen(); }
    VirtualSense openMedium(const std::string& name) override;
    VirtualSense flushMedium() override { return senseOf(disk.flush(), 0); }
    void closeMedium() override { disk.close(); }

    VirtualSense startStop(const ScsiCommand& command);
    VirtualSense modeSense(const ScsiCommand& command);
    VirtualSense capacity(const ScsiCommand& command);
    VirtualSense transfer(const ScsiCommand& command, bool writes);
    VirtualSense scan(const ScsiCommand& command, std::uint32_t count);
    VirtualSense senseOf(OpticalDisk::Result result, std::uint32_t at) const;

    OpticalDisk disk;
    // The side that is up, 0 or 1, read from the file's name when the disk is opened. Each read,
    // write and scan uses it.
    unsigned side = 0;
    // True while a disk is in the drive but was stopped without being started again; until then
    // only START STOP UNIT (0x1B) is carried out.
    bool isStopped = false;
};
} // namespace

int virtualOpticalDrive(VirtualFolder folder, const VirtualElement& element, std::unique_ptr<ScsiLink>& link)
{
    auto drive = std::make_unique<VirtualOpticalDrive>(std::move(folder), element);
    // The drive is handed over only after its folder is locked. On an error `link` is untouched
    // and the new drive is destroyed.
    if (const int error = drive->take()) return error;
    link = std::move(drive);
    return 0;
}

// ---- The disk ------------------------------------------------------------------------------------------------------

VirtualSense VirtualOpticalDrive::openMedium(const std::string& name)
{
    const VirtualDisk& takes = *element.disk;
    // The shift needs 64 bits: 30000 megabytes are 31457280000 bytes, which make 3840000 sectors
    // of 8192 bytes.
    const auto sectors = static_cast<std::uint32_t>((std::uint64_t{takes.megabytes} << 20) / takes.sectorSize);
    if (disk.open(folder.pathOf(element) + "/" + name, {takes.sectorSize, sectors, takes.sides, takes.isWorm}))
        return senseHardware;
    side = VirtualFolder::isTurned(name);
    isStopped = false;
    // An existing file can hold a disk of another kind than the drive takes. A disk with one side
    // whose name ends in .B fails here too, as side 1 is not below 1. It is closed again so that
    // isOpen() stays false and no command reaches it.
    if (disk.kind().sectorSize == takes.sectorSize && side < disk.kind().sides) return {};
    disk.close();
    return senseWrongMedium;
}

VirtualSense VirtualOpticalDrive::startStop(const ScsiCommand& command)
{
    static constexpr unsigned start = 1, eject = 2;
    const unsigned what = cdbByte(command, 4);
    if (what & start) {
        isStopped = false;
        // load() reads the same bit of the same byte, so with `start` set it always loads, even if
        // `eject` is set as well.
        return load(command);
    }
    isStopped = disk.isOpen();
    // True only for WORM14 among the present rows; this drive gives the disk out at every stop.
    const bool ejectsByStop = element.disk->sectorSize == 1024 && element.disk->sides == 2;
    return what & eject || ejectsByStop ? unload() : VirtualSense{};
}

VirtualSense VirtualOpticalDrive::senseOf(OpticalDisk::Result result, std::uint32_t at) const
{
    switch (result) {
    case OpticalDisk::done:
        return {};
    case OpticalDisk::blank:
    case OpticalDisk::isWritten:
        // The sector where the operation met a blank or written place goes along in the sense
        // data, so that the host can go on from there.
        return {8, 0, 0, 0, at};
    case OpticalDisk::isProtected:
        return {7, 0x27, 0};
    case OpticalDisk::failed:
        break;
    }
    return {3, 0x11, 0, 0, at};
}

// ---- Commands ------------------------------------------------------------------------------------------------------

VirtualSense VirtualOpticalDrive::run(const ScsiCommand& command)
{
    // Must come before the checks below, or a stopped or ejected disk could never be started
    // again.
    if (cdbByte(command, 0) == 0x1B) return startStop(command);
    if (const VirtualSense state = ready(); !state.isGood()) return state;
    // Checked after ready(), since that may open a new disk, and openMedium() clears the flag for
    // it.
    return isStopped ? notStarted : runWithDisk(command);
}

VirtualSense VirtualOpticalDrive::runWithDisk(const ScsiCommand& command)
{
    switch (cdbByte(command, 0)) {
    case 0x00:
        return {};
    case 0x1A:
        return modeSense(command);
    case 0x20:
    case 0x2F:
        return scan(command, cdbNumber(command, 7, 2));
    case 0x38:
        // This command has its count as four bytes in the data sent along, the other two scans as
        // two bytes in the command. The size is checked before those bytes are read.
        return command.out.size() < 8 ? senseBadField : scan(command, be32(&command.out[4]));
    case 0x25:
        return capacity(command);
    case 0x28:
        return transfer(command, false);
    case 0x2A:
        return transfer(command, true);
    case 0x35:
        return flushMedium();
    default:
        return {5, 0x20, 0};
    }
}

VirtualSense VirtualOpticalDrive::modeSense(const ScsiCommand& command)
{
    static constexpr unsigned rewritable = 3, writeOnce = 2;
    const unsigned density = element.disk->megabytes >= 30000; // distinguishes two kinds with sectors of 8192 bytes
    // The first byte, 11, is the length of what follows it in the 12 bytes; 0x80 marks a
    // write-protected disk, and 8 is the length of the block descriptor.
    return answer(
        command,
        virtualBytes({11, disk.kind().isWorm ? writeOnce : rewritable, disk.isReadOnly ? 0x80U : 0, 8, density}, 12));
}

VirtualSense VirtualOpticalDrive::capacity(const ScsiCommand& command)
{
    auto data = virtualBytes({}, 8);
    // READ CAPACITY gives the address of the last sector, not their number: 3839999 for 3840000
    // sectors.
    putBe32(data.data(), disk.kind().sectors - 1);
    putBe32(&data[4], disk.kind().sectorSize);
    return answer(command, data);
}

VirtualSense VirtualOpticalDrive::transfer(const ScsiCommand& command, bool writes)
{
    const std::uint32_t sector = cdbNumber(command, 2, 4), count = cdbNumber(command, 7, 2);
    const std::size_t bytes = std::size_t{count} * disk.kind().sectorSize;
    // Comes first because first(bytes) below requires a buffer of at least that size.
    if (bytes > (writes ? command.out.size() : command.in.size())) return senseBadField;
    // Added in 64 bits: sector 0xFFFFFFFF with a count of 1 would wrap to 0 in 32 bits and pass.
    if (std::uint64_t{sector} + count > disk.kind().sectors) return outOfRange;
    std::uint32_t at = 0;
    const OpticalDisk::Result result = writes ? disk.write(side, sector, command.out.first(bytes), at)
                                              : disk.read(side, sector, command.in.first(bytes), at);
    // All or nothing: after an error no bytes count as moved, and `at` alone tells where it
    // stopped.
    moved = result == OpticalDisk::done ? bytes : 0;
    return senseOf(result, at);
}

VirtualSense VirtualOpticalDrive::scan(const ScsiCommand& command, std::uint32_t count)
{
    const std::uint32_t sector = cdbNumber(command, 2, 4);
    std::uint32_t at = 0;
    if (std::uint64_t{sector} + count > disk.kind().sectors) return outOfRange;
    // Only a write-once disk is searched for blank sectors. On a rewritable one the scan succeeds
    // as soon as the range is valid.
    const bool isBlank = disk.kind().isWorm && disk.find(side, sector, count, false, at);
    return senseOf(isBlank ? OpticalDisk::blank : OpticalDisk::done, at);
}
