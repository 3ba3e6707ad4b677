// Shredding: what deleted data has left on disk volumes is overwritten before its blocks are given to anybody else.
// Only the headers of its frames stay, with a mark for whoever still reads it.
#include <cerrno>
#include <cstring>
#include <set>

#include "kernel/crc.h"
#include "messages/storage.h"
#include "platform/crypto.h"
#include "storage/disk/ds_private.h"

static constexpr std::size_t pagesOfFrame = ssLargestFrame / blkPageSize;

namespace
{
class Overwriting
{
public:
    int overwrite(const DsPlace& place);

private:
    int writeFrame(blkDisk& disk);

    SsBuffer random, old; // the second one for a frame's first page
    std::vector<blkDiskElement> pages;
};
} // namespace

int Overwriting::writeFrame(blkDisk& disk)
{
    std::byte* const data = random.bytes.get();
    if (pages.empty()) return 0;
    if (!randomBytes({data, pages.size() * blkPageSize})) return EIO;
    PvrBlock block;
    if (!blkDiskRead(disk, pages.front().page, old.bytes.get()) && pvrReadBlock(old.bytes.get(), block)) {
        std::memcpy(data, old.bytes.get(), ssBlockHeader + ssFrameHeader);
        ssMarkShredded(data + ssBlockHeader);
    }
    const int error = blkDiskIo(disk, BlkOperation::write, pages);
    pages.clear();
    return error;
}

int Overwriting::overwrite(const DsPlace& place)
{
    int result = 0;
    for (const BvRange& range : place.ranges)
        for (std::uint32_t block = range.start; block < range.start + range.count; block++) {
            pages.push_back({block + std::uint64_t{1}, random.bytes.get() + pages.size() * blkPageSize});
            if (pages.size() < pagesOfFrame) continue;
            if (const int error = writeFrame(place.volume->direct)) result = error;
        }
    const int error = writeFrame(place.volume->direct);
    return error ? error : result;
}

int dsOverwrite(std::span<const DsPlace> places, std::uint32_t times)
{
    int result = 0;
    const auto note = [&](int error, const DsVolumePointer& volume) {
        if (error && !result)
            outDiagf(HERE, "Error %d overwriting deleted data on volume %s.", error, volume->name.c_str());
        if (error) result = error;
    };
    if (places.empty()) return 0;
    Overwriting overwriting;
    for (; times > 0; times--) {
        std::set<DsVolumePointer> volumes;
        for (const DsPlace& place : places) {
            note(overwriting.overwrite(place), place.volume);
            volumes.insert(place.volume);
        }
        for (const DsVolumePointer& volume : volumes) note(blkDiskSync(volume->direct), volume);
    }
    return result;
}

static SsRc findPlace(tmTxnDesc* txn, const SsSegment& segment, DsPlace& place)
{
    DiskSegment row{segment.volume, segment.start, segment.offset};
    if (const SsRc rc = ssFetch(txn, diskSegments, row, ssNoSegment)) return rc;
    if (const SsRc rc = dsReadRanges(txn, row, place.ranges); rc && rc != ssDamaged) return rc;
    place.volume = dsHold(segment.volume);
    if (place.volume) return ssOk;
    VolumeName name{segment.volume};
    if (ssFetch(txn, volumeNames, name, ssNoVol)) name.name = "(" + std::to_string(segment.volume) + ")";
    outMsgf(SS_SHRED_VOLWRITE_DENIED_OFFLINE, name.name);
    return ssUnavailable;
}

// Nobody will ever overwrite what is there, nor read it.
static bool isDestroyed(tmTxnDesc* txn, std::uint32_t volume)
{
    DiskVolume row{volume};
    const SsRc rc = ssFetch(txn, diskVolumes, row, ssNoVol);
    return rc == ssNoVol || (!rc && row.access == VolumeAccess::destroyed);
}

SsRc ssShred(tmTxnDesc* txn, std::span<const SsSegment> segments, std::uint32_t times, bool ignoresErrors)
{
    std::vector<DsPlace> places;
    for (const SsSegment& segment : segments) {
        DsPlace place;
        if (ignoresErrors && isDestroyed(txn, segment.volume)) continue;
        const SsRc rc = findPlace(txn, segment, place);
        if (rc && rc != ssNoSegment) return rc;
        if (!rc) places.push_back(std::move(place));
    }
    return dsOverwrite(places, times) && !ignoresErrors ? ssWriteFailed : ssOk;
}

// ---- Parts of what is still needed ---------------------------------------------------------------------------------

// What stands there in the end: no checksum tells that it was overwritten. Fixed: it is on volumes.
static constexpr std::string_view shreddedText = "\xFF\x43\x6D\x50\xC1\x2F\xDE\xC9\x2F\x65\xD0\x12\x38\x89\xA9\x21";

bool ssIsShredded(std::span<const std::byte> data)
{
    static const std::string anyTurn = std::string(shreddedText) + std::string(shreddedText);
    const std::string_view begin(reinterpret_cast<const char*>(data.data()),
                                 std::min(data.size(), shreddedText.size()));
    return begin.size() == shreddedText.size() && anyTurn.find(begin) != std::string::npos;
}

namespace
{
struct PartlyDead { // a frame
    SsBuffer buffer{};
    std::vector<blkDiskElement> pages{};
    SsFrame frame{};
    std::vector<std::span<std::byte>> dead{};

    std::byte* data() const { return buffer.bytes.get() + ssBlockHeader + ssFrameHeader; }
    std::uint32_t sum() const { return Crc32Update(0, {data(), frame.length}); }
    void mark(SsFrame::Version version, std::uint32_t crc)
    {
        frame.version = version;
        frame.crc = crc;
        ssPutFrame(buffer.bytes.get() + ssBlockHeader, frame);
    }
    bool fill(bool isLast)
    {
        for (const std::span<std::byte> part : dead) {
            if (!isLast && !randomBytes(part)) return false;
            for (std::size_t i = 0; isLast && i < part.size(); i++)
                part[i] = static_cast<std::byte>(shreddedText[i % shreddedText.size()]);
        }
        return true;
    }
};
} // namespace

static constexpr std::uint32_t wholeFrame = ssLargestFrame - ssBlockHeader;

// Nothing gets a new checksum that did not have the right one.
static SsRc readPartlyDead(blkDisk& disk, const SsGroup& group, std::uint32_t sequence, PartlyDead& one)
{
    PvrBlock block;
    const std::byte* const at = one.buffer.bytes.get();
    if (blkDiskIo(disk, BlkOperation::read, one.pages)) return ssReadFailed;
    if (!pvrReadBlock(at, block) || !ssReadFrame(at + ssBlockHeader, group, sequence, wholeFrame, one.frame))
        return ssDamaged;
    const bool isGood = one.frame.version == SsFrame::unchecked ||
                        (one.frame.version == SsFrame::checked && one.sum() == one.frame.crc);
    const std::span<const std::byte> last = one.dead.back();
    return isGood && last.data() + last.size() <= one.data() + one.frame.length ? ssOk : ssDamaged;
}

static int writeFrames(blkDisk& disk, std::span<const PartlyDead> frames, std::size_t mostPages)
{
    for (const PartlyDead& one : frames) {
        const std::span pages(one.pages);
        if (const int error = blkDiskIo(disk, BlkOperation::write, pages.first(std::min(mostPages, pages.size()))))
            return error;
    }
    return blkDiskSync(disk);
}

pkMutex dsRewriting("&DSV->rewriting");

// The rest can be read after any end: while the checksum may not fit, the header says that there is none.
static int overwriteParts(blkDisk& disk, std::span<PartlyDead> frames, std::uint32_t times)
{
    const Locked lock(dsRewriting);
    for (PartlyDead& one : frames) one.mark(SsFrame::unchecked, 0);
    if (const int error = writeFrames(disk, frames, 1)) return error;
    for (; times > 0; times--) {
        for (PartlyDead& one : frames)
            if (!one.fill(times == 1)) return EIO;
        if (const int error = writeFrames(disk, frames, pagesOfFrame)) return error;
    }
    for (PartlyDead& one : frames) one.mark(SsFrame::checked, one.sum());
    return writeFrames(disk, frames, 1);
}

static void findDead(std::uint64_t start, std::span<const SsPart> parts, PartlyDead& one)
{
    for (const SsPart& part : parts) {
        const std::uint64_t from = std::max(part.offset, start),
                            to = std::min(part.offset + part.length, start + ssDataOfFrame(wholeFrame));
        if (from < to) one.dead.push_back({one.data() + (from - start), to - from});
    }
}

static SsRc shredParts(const DsPlace& place, const SsGroup& group, std::uint64_t size, std::uint32_t& sequence,
                       std::span<const SsPart> parts, std::uint32_t times)
{
    static constexpr std::size_t framesAtOnce = 16;
    std::vector<std::uint64_t> pages;
    std::vector<PartlyDead> frames;
    blkDisk& disk = place.volume->direct;
    for (const BvRange& range : place.ranges)
        for (std::uint32_t i = 0; i < range.count; i++) pages.push_back(range.start + i + std::uint64_t{1});
    for (std::size_t first = 0; size > 0; first += pagesOfFrame) {
        const std::uint64_t bytes = std::min<std::uint64_t>(size, wholeFrame);
        const std::size_t end = first + (ssBlockHeader + bytes + blkPageSize - 1) / blkPageSize;
        PartlyDead one;
        size -= bytes;
        findDead(std::uint64_t{sequence++} * ssDataOfFrame(wholeFrame), parts, one);
        if (!one.dead.empty()) {
            if (end > pages.size()) return ssDamaged;
            for (std::size_t i = first; i < end; i++)
                one.pages.push_back({pages[i], one.buffer.bytes.get() + (i - first) * blkPageSize});
            if (const SsRc rc = readPartlyDead(disk, group, sequence, one)) return rc;
            frames.push_back(std::move(one));
        }
        if (frames.empty() || (size > 0 && frames.size() < framesAtOnce)) continue;
        if (const int error = overwriteParts(disk, frames, times)) {
            outDiagf(HERE, "Error %d overwriting deleted parts on volume %s.", error, place.volume->name.c_str());
            return ssWriteFailed;
        }
        frames.clear();
    }
    return ssOk;
}

SsRc ssShredParts(tmTxnDesc* txn, const SsGroup& group, const SsStored& stored, std::span<const SsPart> parts,
                  std::uint32_t times)
{
    std::uint32_t sequence = 0;
    if (stored.format != SsFormat::blocks256K) return ssNoSpace;
    for (const SsSegment& segment : stored.segments) {
        DsPlace place;
        if (const SsRc rc = findPlace(txn, segment, place)) return rc;
        if (const SsRc rc = shredParts(place, group, segment.size, sequence, parts, times)) return rc;
    }
    return ssOk;
}
