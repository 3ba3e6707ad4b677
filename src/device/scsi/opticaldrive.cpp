// Optical drives with SCSI commands.
#include "device/scsi/opticaldrive.h"

#include <algorithm>
#include <array>

#include "device/scsi/scsimodels.h"
#include "device/scsi/scsirequest.h"
#include "device/scsi/tapedrive.h"
#include "device/scsi/tapeformats.h"
#include "kernel/bytes.h"
#include "platform/scsidevices.h"

namespace
{
constexpr unsigned quick = 300, scanning = 1800; // seconds

// prepare comes before the transfers: it fills disk, whose sector size and count read, write and
// findBlank rely on. Until then, and again after unload, both are 0, so transfer refuses and
// findBlank reports compEndOfMedium.
class ScsiOpticalDrive final : public OpticalDrive
{
public:
    int open(const std::string& device);

    const DeviceIdentity& identity() const override { return device.identity(); }
    const DeviceError& error() const override { return device.error(); }
    std::uint32_t deviceType() const override { return tapeModelOf(model()).deviceType; }

    int testReady() override { return device.send({0, 0, 0, 0, 0, 0}, quick); }
    int load() override;
    int unload() override;
    int protection(bool& isProtected) override;
    int prepare(OpticalMedium& medium) override;
    int read(std::uint32_t sector, std::span<std::byte> data) override;
    int write(std::uint32_t sector, std::span<const std::byte> data) override;
    int force() override;
    int findBlank(std::uint32_t from, std::uint32_t& sector) override;

private:
    int model() const { return device.identity().model; }
    int startStop(unsigned what) { return device.send({0x1B, 0, 0, 0, what, 0}, quick); }
    int modes(std::span<std::byte> data)
    {
        // Page 0x3F asks for all pages, cut to the size of data. The length is sent as one byte,
        // so data must stay below 256 bytes.
        return device.send({0x1A, 0, 0x3F, 0, byteOf(data.size(), 0), 0}, quick, data);
    }
    int transfer(unsigned operation, std::uint32_t sector, std::size_t bytes, std::span<std::byte> in,
                 std::span<const std::byte> out);
    int scan(std::uint32_t from, std::uint32_t count);
    int searchBlank(std::uint32_t from, std::uint32_t& sector);
    static constexpr unsigned byteOf(std::size_t number, unsigned index) { return number >> 8 * index & 255; }

    ScsiUnit device;
    OpticalMedium disk;
};
} // namespace

int OpticalDrive::open(const std::string& device, std::unique_ptr<OpticalDrive>& drive)
{
    auto opened = std::make_unique<ScsiOpticalDrive>();
    const int error = opened->open(device);
    if (!error) drive = std::move(opened);
    return error;
}

int MediumDrive::open(const std::string& device, std::unique_ptr<MediumDrive>& drive)
{
    std::unique_ptr<TapeDrive> tape;
    std::unique_ptr<OpticalDrive> optical;
    int error = TapeDrive::open(device, tape);
    if (!error) drive = std::move(tape);
    // Other errors of the tape attempt, such as EBUSY, are returned without trying an optical
    // drive. The caller's drive is set only on success.
    if (error == ENODEV) error = OpticalDrive::open(device, optical);
    if (optical) drive = std::move(optical);
    return error;
}

int ScsiOpticalDrive::open(const std::string& name)
{
    if (const int error = device.open(name, scsiOptical)) return error;
    return model() < 0 ? ENODEV : 0;
}

// ---- The disk ------------------------------------------------------------------------------------------------------

int ScsiOpticalDrive::load()
{
    static constexpr unsigned start = 1, startAndLoad = 3;
    static constexpr int startOnly[] = {247, 249, 250, 252, 253, 254, 255, 256, 257};
    const bool isSimple = std::count(std::begin(startOnly), std::end(startOnly), model()) > 0;
    return startStop(isSimple ? start : startAndLoad);
}

int ScsiOpticalDrive::unload()
{
    static constexpr unsigned stop = 0, eject = 2;
    // Forgotten even if the command fails, so that nothing is transferred to the next disk with
    // the old sector size.
    disk = {};
    // Model 252 is only stopped. The result of the extra stop that follows is ignored, so the
    // caller learns how this command went.
    const int code = startStop(model() == 252 ? stop : eject);
    (void)startStop(stop);
    return code;
}

int ScsiOpticalDrive::protection(bool& isProtected)
{
    std::array<std::byte, 12> data{};
    const int code = modes(data);
    // Has a meaning only if the code is compOk; the caller must check that first.
    isProtected = (std::to_integer<unsigned>(data[2]) & 0x80) != 0;
    return code;
}

static std::uint32_t formatOf(int model, unsigned density, const OpticalMedium& disk)
{
    struct Row {
        std::uint32_t size, above, format;
    };
    // The rows of a sector size go from the largest threshold to the smallest, and the first match
    // wins. 1,000,000 sectors of 512 bytes miss the first three rows but exceed 900,000, so the
    // format is 0x4. A threshold of 0 accepts any disk with at least one sector.
    static constexpr Row bySectors[] = {{512, 8'000'000, 0x800}, {512, 3'500'000, 0x10},  {512, 1'900'000, 0x40},
                                        {512, 900'000, 0x4},     {512, 0, 0x1},           {1024, 4'000'000, 0x800},
                                        {1024, 2'000'000, 0x10}, {1024, 1'000'000, 0x40}, {1024, 500'000, 0x4},
                                        {1024, 0, 0x1},          {2048, 0, 0x800},        {4096, 0, 0x800}};
    if (model == 257) return 0x20000;
    if (model >= 245 && model <= 247) return model == 245 ? 0x100 : 0x200;
    if (model == 252) return disk.sectors > 7'000'000 ? 0x4000 : disk.sectors >= 4'000'000 ? 0x2000 : 0x1000;
    if (disk.sectorSize == 8192) return density == 1 ? 0x40000 : 0x10000;
    // Must come before the table, which would give 0x800 for this sector size.
    if (disk.sectorSize == 2048 && disk.sectors == 1'263'472) return 0x10;
    for (const Row& row : bySectors)
        if (disk.sectorSize == row.size && disk.sectors > row.above) return row.format;
    return 0;
}

// Converts the format of a rewritable disk to that of a write-once disk of the same size.
static std::uint32_t formatOfWorm(std::uint32_t format)
{
    // 0x10 becomes 0x20, 0x800 becomes 0x400, and larger formats such as 0x1000 stay.
    return format == 0x800 ? 0x400 : format < 0x100 ? format << 1 : format;
}

// Loads the disk if the drive is not ready, then reads its properties. An empty drive ends this at
// once, since loading cannot help. A failed load is tried once more after a stop, and a failed
// test after the load is repeated once. medium is set only after both property requests have
// succeeded.
int ScsiOpticalDrive::prepare(OpticalMedium& medium)
{
    static constexpr unsigned stop = 0;
    if (testReady()) {
        if (device.error().code == compNoMedium) return compNoMedium;
        int code = load();
        if (code) (void)startStop(stop);
        if (code) code = load();
        if (code) return code;
        code = testReady();
        if (code) code = testReady();
        if (code) return code;
    }
    std::array<std::byte, 8> capacity{};
    std::array<std::byte, 12> mode{};
    if (const int code = device.send({0x25, 0, 0, 0, 0, 0, 0, 0, 0, 0}, quick, capacity)) return code;
    if (const int code = modes(mode)) return code;
    const auto at = [&mode](std::size_t index) { return std::to_integer<unsigned>(mode[index]); };
    static constexpr unsigned writeOnce = 2;
    // The drive reports the address of its last sector, so the number is one more: 999 means 1000
    // sectors.
    disk = {.sectorSize = be32(&capacity[4]), .sectors = be32(capacity.data()) + 1};
    disk.isProtected = at(2) & 0x80;
    disk.isWorm = scsiFamilyOf(model()) != DeviceFamily::optical || at(1) == writeOnce;
    disk.format = formatOf(model(), at(4), disk);
    if (disk.isWorm && scsiFamilyOf(model()) == DeviceFamily::optical) disk.format = formatOfWorm(disk.format);
    medium = disk;
    return disk.sectorSize ? int{compOk} : int{compMediumCorrupted};
}

// ---- Sectors -------------------------------------------------------------------------------------------------------

int ScsiOpticalDrive::transfer(unsigned operation, std::uint32_t sector, std::size_t bytes, std::span<std::byte> in,
                               std::span<const std::byte> out)
{
    // The first test also keeps the remainder and the division below from dividing by 0.
    if (!disk.sectorSize || bytes % disk.sectorSize) return compIllegalRequest;
    const std::size_t count = bytes / disk.sectorSize;
    return device.send({operation, 0, byteOf(sector, 3), byteOf(sector, 2), byteOf(sector, 1), byteOf(sector, 0), 0,
                        byteOf(count, 1), byteOf(count, 0), 0},
                       quick, in, out);
}

// Reads sectors. Blank sectors at the end of the range are read as zeros.
int ScsiOpticalDrive::read(std::uint32_t sector, std::span<std::byte> data)
{
    const int code = transfer(0x28, sector, data.size(), data, {});
    const auto blank = static_cast<std::uint32_t>(device.left());
    // Goes on only if the first blank sector lies behind the first requested one and within the
    // range; if nothing there is written, the caller gets compEndOfData. max avoids a division by
    // 0 when no disk is prepared.
    if (code != compEndOfData || blank <= sector || blank - sector >= data.size() / std::max(disk.sectorSize, 1U))
        return code;
    const std::size_t written = std::size_t{blank - sector} * disk.sectorSize;
    // Reading 10 sectors from 100 when 104 is blank: written covers 4 sectors, the last 6 become
    // zeros, and the first 4 are read again, so the data do not depend on the failed request.
    std::fill(data.begin() + static_cast<std::ptrdiff_t>(written), data.end(), std::byte{0});
    return transfer(0x28, sector, written, data.first(written), {});
}

int ScsiOpticalDrive::write(std::uint32_t sector, std::span<const std::byte> data)
{
    const int code = transfer(0x2A, sector, data.size(), {}, data);
    return code == compEndOfData ? int{compWormIsWritten} : code;
}

// Has the drive write its cache to the disk. Drives without a write cache refuse the command.
int ScsiOpticalDrive::force()
{
    const int code = device.send({0x35, 0, 0, 0, 0, 0, 0, 0, 0, 0}, quick);
    return code == compIllegalRequest ? int{compOk} : code;
}

// ---- Finding blank sectors -----------------------------------------------------------------------------------------

static constexpr std::uint32_t sectorsAtOnce = 32'768;

// Checks whether sectors are written. compEndOfData: a sector is blank; the sense data tell which.
int ScsiOpticalDrive::scan(std::uint32_t from, std::uint32_t count)
{
    const auto send = [&](unsigned operation, unsigned high, unsigned low, std::span<const std::byte> out) {
        return device.send(
            {operation, 0, byteOf(from, 3), byteOf(from, 2), byteOf(from, 1), byteOf(from, 0), 0, high, low, 0},
            scanning, {}, out);
    };
    // The parameters of command 0x38: byte 3 is the length of the descriptor that follows, and the
    // last 4 bytes hold the count.
    std::array<std::byte, 8> list{};
    list[3] = std::byte{4};
    putBe32(&list[4], count);
    if (model() == 246 || model() == 247) return send(0x38, 0, list.size(), list);
    // Here the count has only two bytes, so it must stay below 65,536; sectorsAtOnce does.
    return send(model() == 252 ? 0x20 : 0x2F, byteOf(count, 1), byteOf(count, 0), {});
}

// Finds the first blank sector. Bad sectors count as written.
int ScsiOpticalDrive::searchBlank(std::uint32_t from, std::uint32_t& sector)
{
    while (from < disk.sectors) {
        const std::uint32_t count = std::min(sectorsAtOnce, disk.sectors - from);
        const int code = scan(from, count);
        const auto told = static_cast<std::uint32_t>(device.left());
        const bool isBad = code == compMediumFailure || code == compDriveOrMediumFailure;
        // A bad sector is passed over only if the address told is not before the current one;
        // otherwise the search could go backwards and never end.
        if (code && code != compEndOfData && !(isBad && told >= from)) return code;
        if (code == compEndOfData) {
            sector = std::max(told, from);
            return compOk;
        }
        from = code ? told + 1 : from + count;
    }
    return compEndOfMedium;
}

// Finds the first blank sector: first roughly, in large steps, then exactly.
int ScsiOpticalDrive::findBlank(std::uint32_t from, std::uint32_t& sector)
{
    // Probes one sector every 500,000. If the first 1,200,000 sectors of a larger disk are
    // written, the probes at 0, 500,000 and 1,000,000 succeed and 1,500,000 is blank, so
    // searchBlank starts at 1,000,000. This relies on disks being filled from the front: a blank
    // sector before the last written probe is not found.
    static constexpr std::uint32_t step = 500'000;
    if (from >= disk.sectors) return compEndOfMedium;
    std::uint32_t written = from;
    for (std::uint32_t next = from; next < disk.sectors; next += step) {
        const int code = scan(next, 1);
        if (code == compEndOfData) break;
        // A probe that fails for another reason is passed over and leaves the starting point where
        // it was.
        if (!code) written = next;
    }
    return searchBlank(written, sector);
}
