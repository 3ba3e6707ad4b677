// Optical volumes: each side has a label, followed by the blocks. Each block begins at a sector of its own. See
// docs/volumes.md.
#include "device/optical/pvroptical.h"

#include "db/db.h"
#include "device/labelledmedia.h"
#include "device/mms/mms.h"
#include "device/optical/loadeddisk.h"
#include "device/scsi/tapeformats.h"
#include "kernel/bytes.h"
#include "messages/device.h"
#include "messages/storage.h"
#include "output/outmsg.h"
#include "platform/scsidevices.h"

// ---- Positions and blocks ------------------------------------------------------------------------------------------

namespace
{
struct Place {
    bool isSideB = false;
    std::uint32_t sector = 0;
};
} // namespace

// A position, big-endian, with sizes in brackets: the number 1 (2), side (2), sector (4), zeros (4).
static constexpr std::size_t positionSize = 12;
static constexpr std::uint32_t onSideB = 0x80000000; // set in the numbers of blocks on side B

// Sector 12 on side B becomes 0x8000000C. Sectors must stay below 0x80000000, or the two sides
// would share numbers.
static std::uint32_t numberOf(const Place& place) { return place.sector | (place.isSideB ? onSideB : 0); }

// What ends with a closing block. Such a block has no data.
enum class Closing : std::uint16_t { none = 0, ofSide = 1, ofVolume = 2 }; // fixed: stored

// ---- Reading and writing -------------------------------------------------------------------------------------------

namespace
{
// One user's view of a disk that others may use too. `next` is where this user goes on. As the
// disk may have been turned or changed between two calls, reading and writing blocks begin with
// take() and hold disk->mutex throughout.
class OpticalVolume final : public PvrVolume
{
public:
    // A use other than the default of PvrRequest makes the volume a stream: it needs a blank side
    // on write-once disks, does not move to side B after a write error, and is ended by a closing
    // block in flush().
    OpticalVolume(const DevClass& devClass, const PvrRequest& request)
        : devClass(devClass), request(request), disk(LoadedDisk::all().in(request.device)),
          isStream(request.use != PvrRequest().use)
    {
    }
    PvrRc open();
    std::string position() const override;
    PvrRc seek(std::string_view position) override;
    PvrRc skip(std::uint64_t blocks) override;
    PvrRc write(std::span<std::byte> block) override;
    PvrRc read(std::span<std::byte> block) override;
    PvrRc readNext(std::span<std::byte> block, std::size_t& size) override;
    PvrRc flush() override;
    std::uint64_t capacity() const override { return itsCapacity; }
    std::string attributes() const override { return itsAttributes; }
    bool isTwoSided() const override { return hasTwoSides; }

private:
    PvrRc take() REQUIRES(disk->mutex);
    PvrRc turn() REQUIRES(disk->mutex);
    PvrRc begin(bool isSideB) REQUIRES(disk->mutex);
    PvrRc findEnd() REQUIRES(disk->mutex);
    PvrRc put(std::span<std::byte> block, Closing closing) REQUIRES(disk->mutex);
    PvrRc close(Closing what) REQUIRES(disk->mutex);
    PvrRc endSide() REQUIRES(disk->mutex);
    PvrRc load(std::span<std::byte> block, PvrBlock& header) REQUIRES(disk->mutex);
    const char* typeName() const { return tapeTypeOf(devClass.type)->name; }

    const DevClass devClass;
    PvrRequest request;
    const std::shared_ptr<LoadedDisk> disk;
    const bool isStream;
    Place next;
    std::uint64_t itsCapacity = 0;
    std::string itsAttributes{};
    unsigned lossesBefore = 0;
    bool hasTwoSides = false;
    bool isClosed = false; // a stream's closing block was written, or has failed
};
} // namespace

// Checks that the right disk is in the drive. If the wrong side is up, has the disk turned over.
PvrRc OpticalVolume::take()
{
    // A drive that cannot be reached is passed on as such. Everything else, be it an empty drive
    // or a missing label, is reported and becomes pvrNoVolume.
    if (const PvrRc rc = disk->look()) {
        if (rc != pvrUnreachable) outMsgf(LABEL_IO_ERROR, request.name, request.device);
        return rc == pvrUnreachable ? rc : pvrNoVolume;
    }
    if (disk->label().name != request.name) {
        outMsgf(VOLUME_SWITCHED, typeName(), request.name, request.device, disk->label().name);
        return pvrNoVolume;
    }
    return disk->label().isSideB == next.isSideB ? pvrOk : turn();
}

// Has the side in `next` put up by mmsAccessSide(), which gets isUp and eject to look into the
// drive and to empty it. Success is believed only when isUp() itself then finds the right name and
// side; otherwise the result is pvrUnreachable.
PvrRc OpticalVolume::turn()
{
    // What was written to this side must be on the disk before the disk leaves the drive.
    if (const PvrRc rc = disk->force()) return rc;
    const auto isUp = [this]() REQUIRES(disk->mutex) {
        const PvrRc rc = disk->look();
        if (!rc && disk->label().name == request.name && disk->label().isSideB == next.isSideB) return MmsSide::right;
        return rc == pvrNoVolume || rc == pvrUnreachable ? MmsSide::none : MmsSide::wrong;
    };
    const auto eject = [this]() REQUIRES(disk->mutex) {
        (void)disk->look();
        disk->close(true);
    };
    disk->close(false);
    const MmsTurn wanted{request.name, next.isSideB, request.mode != PvrMode::read, devClass.mountWaitMinutes,
                         isUp,         eject};
    const MmsRc rc = request.drive ? mmsAccessSide(*request.drive, wanted) : mmsNotForType;
    if (!rc && isUp() == MmsSide::right) return pvrOk;
    if (rc != mmsCancelled)
        outDiagf(HERE, "Side %c of volume %s cannot be had.", next.isSideB ? 'B' : 'A', request.name.c_str());
    return pvrUnreachable;
}

// The kind of data on the side that is up.
static PvrHolds whatIsOn(LoadedDisk& disk) REQUIRES(disk.mutex)
{
    // Judges by the first data sector alone. Blank or all zeros: nothing. A valid block header:
    // its owner, as seen with this installation's id. A read error or other data: unknown.
    std::vector<std::byte> first(disk.medium().sectorSize);
    PvrBlock header;
    const PvrRc rc = disk.read(disk.home(), first);
    const auto isZero = [](std::byte one) { return one == std::byte{0}; };
    if (rc == pvrEndOfVolume || (!rc && std::all_of(first.begin(), first.end(), isZero))) return PvrHolds::nothing;
    return !rc && pvrReadBlock(first.data(), header) ? pvrOwnerOf(header, dbGetInstallId()) : PvrHolds::unknown;
}

// Finds where new data can begin: on a write-once disk, behind the old data. Streams like exports need a blank side.
PvrRc OpticalVolume::findEnd()
{
    if (!disk->medium().isWorm) return pvrOk;
    const std::uint32_t before = next.sector;
    if (const PvrRc rc = disk->findBlank(next.sector)) return rc;
    // If the search moved from sector 12 to 40, old data lie between them, and a stream is
    // refused. Others go on at 40. On a full disk the sector equals the number of sectors, and the
    // next write() ends the side.
    if (!isStream || next.sector == before) return pvrOk;
    outMsgf(PVR_OTHERS_DATA, typeName(), request.name);
    return pvrNoVolume;
}

// Prepares a side for new data. `next` gets its side first because take() turns the disk to the
// side named there; home() is asked only afterwards, when the right label is up.
PvrRc OpticalVolume::begin(bool isSideB)
{
    next = {isSideB, 0};
    if (const PvrRc rc = take()) return rc;
    next.sector = disk->home();
    // Old data on a write-once disk cannot be overwritten, so their owner is not looked for;
    // findEnd() searches for room behind them.
    const PvrHolds holds = disk->medium().isWorm ? PvrHolds::nothing : whatIsOn(*disk);
    const PvrRc rc = pvrMayOverwrite(holds, request, typeName());
    return rc ? rc : findEnd();
}

PvrRc OpticalVolume::open()
{
    const Locked lock(disk->mutex);
    if (disk->look() == pvrOk) next.isSideB = disk->label().isSideB; // either side will do until a position is wanted
    if (const PvrRc rc = take()) return rc;
    if (const PvrRc rc = pvrCheckMedium(disk->medium(), devClass, request, typeName())) return rc;
    lossesBefore = disk->losses();
    hasTwoSides = disk->hasTwoSides();
    if (request.mode != PvrMode::writeEmpty) {
        next = {false, disk->home()};
        return pvrOk;
    }
    // Widened before the multiplication, since 32 bits can be too few: 3,000,000 sectors of 2048
    // bytes are 6,144,000,000 bytes.
    const std::uint64_t bytes = std::uint64_t{disk->medium().sectors - disk->home()} * disk->medium().sectorSize;
    itsCapacity = devClass.hasOwnCapacity ? devClass.capacity : bytes * (disk->hasTwoSides() ? 2 : 1);
    itsAttributes = pvrAttributesOf(disk->medium().format, 1);
    return begin(false);
}

// Sector 12 on side B gives the bytes 00 01 00 01 00 00 00 0C, then four zeros left from filling
// the string.
std::string OpticalVolume::position() const
{
    std::string text(positionSize, '\0');
    putBe16(text.data(), 1);
    putBe16(text.data() + 2, next.isSideB);
    putBe32(text.data() + 4, next.sector);
    return text;
}

PvrRc OpticalVolume::seek(std::string_view position)
{
    if (position.size() != positionSize || be16(position.data()) != 1 || be32(position.data() + 8)) {
        outDiagf(HERE, "A position on volume %s is none.", request.name.c_str());
        return pvrWrongBlock;
    }
    next = {be16(position.data() + 2) == 1, be32(position.data() + 4)};
    // Reading needs no disk yet, as read() and readNext() call take() themselves. For writing, the
    // end of the old data on a write-once disk is sought from the given sector on.
    if (request.mode == PvrMode::read) return pvrOk;
    const Locked lock(disk->mutex);
    const PvrRc rc = take();
    return rc ? rc : findEnd();
}

// Skips blocks, all of which must be full.
PvrRc OpticalVolume::skip(std::uint64_t blocks)
{
    const Locked lock(disk->mutex);
    if (const PvrRc rc = take()) return rc;
    // If a full block takes 128 sectors, skipping 10 moves from sector 12 to 1292. Nothing is read
    // to check this.
    next.sector += static_cast<std::uint32_t>(blocks * disk->sectorsOf(pvrBlockSize));
    return pvrOk;
}

// ---- Writing -------------------------------------------------------------------------------------------------------

PvrRc OpticalVolume::put(std::span<std::byte> block, Closing closing)
{
    // `block` begins with room for the header, so it must have at least pvrBlockHeader bytes, or
    // the subtraction wraps. A block of just that size records 0 bytes, which marks it as a
    // closing block.
    const auto bytes = static_cast<std::uint32_t>(block.size() - pvrBlockHeader);
    pvrPutBlock(block.data(),
                {request.id, numberOf(next), bytes, static_cast<std::uint16_t>(closing), dbGetInstallId()});
    if (const PvrRc rc = disk->write(next.sector, block)) return rc;
    next.sector += disk->sectorsOf(block.size());
    return pvrOk;
}

// Writes the closing block, unless the side is full.
PvrRc OpticalVolume::close(Closing what)
{
    std::vector<std::byte> block(pvrBlockHeader);
    // A full side can do without: readNext() takes the end of the sectors for the end of the side.
    return next.sector < disk->medium().sectors ? put(block, what) : pvrOk;
}

// Called when a block does not fit. The block is not written here: pvrEndOfSide means that side B
// is ready and `next` stands where the block can go.
PvrRc OpticalVolume::endSide()
{
    if (next.isSideB || !disk->hasTwoSides()) {
        outMsgf(END_OF_VOLUME, typeName(), request.name);
        return pvrEndOfVolume;
    }
    if (const PvrRc rc = close(Closing::ofSide)) return rc;
    outMsgf(END_OF_SIDE, typeName(), request.name);
    const PvrRc rc = begin(true);
    return !rc ? pvrEndOfSide : rc == pvrNoVolume ? pvrIoError : rc; // what side B holds is the volume's fault
}

// Writes the block. After a write error on side A, all but streams go on with side B.
PvrRc OpticalVolume::write(std::span<std::byte> block)
{
    const Locked lock(disk->mutex);
    if (const PvrRc rc = take()) return rc;
    const std::uint64_t end = std::uint64_t{next.sector} + disk->sectorsOf(block.size());
    // A block is never split between sides. With 1000 sectors and blocks of 128, one at sector 872
    // still fits, as 872 + 128 = 1000; one at 873 does not.
    if (end > disk->medium().sectors) return endSide();
    const PvrRc rc = put(block, Closing::none);
    const bool hasOtherSide = !next.isSideB && disk->hasTwoSides() && !disk->medium().isProtected;
    // If side B cannot be had either, the first error is returned. After a successful change, the
    // failed block has still to be written again on side B.
    if (rc != pvrIoError || isStream || !hasOtherSide || begin(true) != pvrOk) return rc;
    outMsgf(SS_WRITE_ERROR_SIDE_A, request.name);
    return pvrEndOfSide;
}

PvrRc OpticalVolume::flush()
{
    const Locked lock(disk->mutex);
    // Set before the attempt, so that a second flush() does not write another closing block,
    // whether or not the first one succeeded.
    if (isStream && request.mode != PvrMode::read && !std::exchange(isClosed, true)) {
        if (const PvrRc rc = take()) return rc;
        // readNext() goes on to side B when side A is full, so the closing block has to be there.
        const bool isFull = next.sector >= disk->medium().sectors && !next.isSideB && disk->hasTwoSides();
        if (const PvrRc rc = isFull ? begin(true) : pvrOk) return rc;
        if (const PvrRc rc = close(Closing::ofVolume)) return rc;
    }
    const PvrRc rc = disk->force();
    // The disk's losses are compared with their count at open(), so a change makes flush() fail
    // even though force() succeeded.
    return rc || disk->losses() == lossesBefore ? rc : pvrUnreachable;
}

// ---- Reading -------------------------------------------------------------------------------------------------------

PvrRc OpticalVolume::load(std::span<std::byte> block, PvrBlock& header)
{
    if (const PvrRc rc = disk->read(next.sector, block)) return rc;
    // The number must be that of this side and sector, which exposes misplaced blocks. Volume ids
    // are compared only if neither is 0.
    if (!pvrReadBlock(block.data(), header) || header.number != numberOf(next) ||
        header.bytes > block.size() - pvrBlockHeader || (header.volume && request.id && header.volume != request.id)) {
        outDiagf(HERE, "Sector %u of volume %s does not hold what was written there.", next.sector,
                 request.name.c_str());
        return pvrWrongBlock;
    }
    return pvrOk;
}

PvrRc OpticalVolume::read(std::span<std::byte> block)
{
    const Locked lock(disk->mutex);
    if (const PvrRc rc = take()) return rc;
    PvrBlock header;
    const PvrRc rc = load(block, header);
    // The caller knows the size, so a block with less data is an error here; readNext() is for
    // blocks of unknown size.
    if (!rc && header.bytes == block.size() - pvrBlockHeader) {
        next.sector += disk->sectorsOf(block.size());
        return pvrOk;
    }
    if (!rc || rc == pvrEndOfVolume)
        outDiagf(HERE, "Volume %s lacks a part of the block at sector %u.", request.name.c_str(), next.sector);
    return !rc || rc == pvrEndOfVolume ? pvrWrongBlock : rc;
}

PvrRc OpticalVolume::readNext(std::span<std::byte> block, std::size_t& size)
{
    const Locked lock(disk->mutex);
    for (;;) {
        if (const PvrRc rc = take()) return rc;
        // When no sectors are left, this header stays as it is and acts like the closing block of
        // the side.
        PvrBlock header{.home = static_cast<std::uint16_t>(Closing::ofSide)};
        if (next.sector < disk->medium().sectors) {
            const std::size_t left = std::size_t{disk->medium().sectors - next.sector} * disk->medium().sectorSize;
            if (const PvrRc rc = load(block.first(std::min(block.size(), left)), header)) return rc;
        }
        size = pvrBlockHeader + header.bytes;
        if (header.bytes) break;
        if (header.home != static_cast<std::uint16_t>(Closing::ofSide) || next.isSideB || !disk->hasTwoSides())
            return pvrEndOfVolume;
        next = {true, disk->home()};
    }
    // The loop's header is gone, so it is read again from the block. Its volume id becomes the one
    // that load() expects from now on.
    PvrBlock header;
    (void)pvrReadBlock(block.data(), header);
    request.id = header.volume;
    next.sector += disk->sectorsOf(size);
    return pvrOk;
}

static PvrRc openVolume(const DevClass& devClass, const PvrRequest& request, std::unique_ptr<PvrVolume>& volume)
{
    auto opened = std::make_unique<OpticalVolume>(devClass, request);
    if (const PvrRc rc = opened->open()) return rc;
    volume = std::move(opened);
    return pvrOk;
}

// ---- The disk in a drive -------------------------------------------------------------------------------------------

static PvrRc labelSide(const std::string& device, const std::string& name, bool isSideB)
{
    if (!pvrFitsLabel(name)) return pvrIoError;
    const std::shared_ptr<LoadedDisk> disk = LoadedDisk::all().in(device);
    const Locked lock(disk->mutex);
    const PvrRc rc = disk->look();
    if (rc && rc != pvrBlank && rc != pvrWrongBlock) return rc;
    // `isSideB` is only written into the label; the caller must have that side up. The start of
    // the data keeps its default of 24,576.
    return disk->medium().isProtected ? pvrInUse : disk->write({name, isSideB});
}

static PvrRc writeLabel(const std::string& device, const std::string& name) { return labelSide(device, name, false); }

static void endUse(const std::string& device, bool ejects)
{
    if (!LoadedDisk::all().isOpen(device)) return;
    const std::shared_ptr<LoadedDisk> disk = LoadedDisk::all().in(device);
    std::uint64_t processed = 0;
    {
        const Locked lock(disk->mutex);
        disk->close(ejects);
        processed = disk->processed();
    }
    LoadedDisk::all().forget(device);
    // Shifting by 10 gives units of 1024 bytes: 5,000,000 bytes are logged as 4882.
    mmsLogBytesProcessed(device, processed >> 10);
}

static DeviceType identify(const std::string&, const DeviceIdentity& found)
{
    const bool isOptical = found.type == scsiOptical || found.type == scsiWriteOnce;
    return isOptical && found.model >= 0 ? static_cast<DeviceType>(tapeModelOf(found.model).deviceType)
                                         : DeviceType::none;
}

// ---- The rows ------------------------------------------------------------------------------------------------------

static constexpr PvrSides sides{
    .areTwo =
        [](const std::string& device) {
            const std::shared_ptr<LoadedDisk> disk = LoadedDisk::all().in(device);
            const Locked lock(disk->mutex);
            (void)disk->look();
            return disk->hasTwoSides();
        },
    .isB =
        [](const std::string& device) {
            const std::shared_ptr<LoadedDisk> disk = LoadedDisk::all().in(device);
            const Locked lock(disk->mutex);
            return disk->look() == pvrOk && disk->label().isSideB;
        },
    .labelB = [](const std::string& device, const std::string& name) { return labelSide(device, name, true); }};

std::span<const PvrTypeRow> pvrOpticalTypes()
{
    // Built at the first call and kept for good, so the returned span stays valid.
    static const std::vector<PvrTypeRow> rows = pvrLabelledMedia(opticalTypes(), [](PvrTypeRow& row) {
        row.open = openVolume;
        row.readLabel = pvrReadLabel<LoadedDisk>;
        row.identify = identify;
        row.writeLabel = writeLabel;
        row.whatIsIn = pvrWhatIsIn<LoadedDisk, whatIsOn>;
        row.fits = pvrFits<LoadedDisk>;
        row.endUse = endUse;
        row.sides = &sides;
    });
    return rows;
}
