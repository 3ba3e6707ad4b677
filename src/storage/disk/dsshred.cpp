// Shredding: overwrites deleted data on disk volumes before its blocks are allocated again. A mark in frame headers
// warns sessions that still read the data.
#include <cstring>
#include <set>

#include "db/tmwaits.h"
#include "messages/storage.h"
#include "platform/crypto.h"
#include "storage/disk/ds_private.h"

// Overwrites the blocks of deleted segments with random data, in one or more passes. ssShred()
// turns segments into places, which hold the volume and its ranges; dsOverwrite() makes the passes
// over them and syncs the volumes after each; Overwriting gathers pages up to the size of the
// largest frame and writes them together. If the caller allows it, an unwanted session stops
// writing before the next group of pages.
static constexpr std::size_t pagesOfFrame = ssLargestFrame / blkPageSize;

namespace
{
class Overwriting
{
public:
    explicit Overwriting(bool canLeave) : canLeave(canLeave) {}
    int overwrite(const DsPlace& place);

private:
    int writeFrame(BlkDisk& disk);

    const bool canLeave;
    // The pages to write point into `random`, so it must stay unchanged until they are written.
    SsBuffer random, old; // `old`: a frame's first page
    std::vector<BlkDiskElement> pages;
};
} // namespace

int Overwriting::writeFrame(BlkDisk& disk)
{
    std::byte* const data = random.bytes.get();
    // Dropping the pages makes this call, and the later ones, return without writing.
    if (canLeave && tmIsUnwanted()) pages.clear();
    if (pages.empty()) return 0;
    if (!randomBytes({data, pages.size() * blkPageSize})) return EIO;
    PvrBlock block;
    // The old first page must be read before it is overwritten. If it begins with a valid block
    // header, both headers are kept and marked, so that a session still reading finds the mark
    // instead of mere noise. If it cannot be read, all is random.
    if (blkDiskRead(disk, pages.front().page, old.bytes.get()) == 0 && pvrReadBlock(old.bytes.get(), block)) {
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
            // Block n is page n + 1, after the label. Each page gets the next slot of the random
            // buffer.
            pages.push_back({block + std::uint64_t{1}, random.bytes.get() + pages.size() * blkPageSize});
            if (pages.size() < pagesOfFrame) continue;
            // An error does not end the work: the remaining blocks are still overwritten.
            if (const int error = writeFrame(place.volume->direct)) result = error;
        }
    // Writes the last, incomplete group; with no pages left it does nothing.
    const int error = writeFrame(place.volume->direct);
    return error ? error : result;
}

int dsOverwrite(std::span<const DsPlace> places, std::uint32_t times, bool canLeave)
{
    int result = 0;
    const auto note = [&](int error, const DsVolumePointer& volume) {
        // Only the first error is reported, but the last one is returned.
        if (error && !result)
            outDiagf(HERE, "Error %d overwriting deleted data on volume %s.", error, volume->name.c_str());
        if (error) result = error;
    };
    if (places.empty()) return 0;
    Overwriting overwriting(canLeave);
    for (; times > 0; times--) {
        std::set<DsVolumePointer> volumes;
        for (const DsPlace& place : places) {
            note(overwriting.overwrite(place), place.volume);
            volumes.insert(place.volume);
        }
        // The sync ends each pass, so that its data is on the device before the next pass replaces
        // it. The set makes this happen once for each volume, however many places it has.
        for (const DsVolumePointer& volume : volumes) note(blkDiskSync(volume->direct), volume);
    }
    return result;
}

static SsRc findPlace(TmTxnDesc* txn, const SsSegment& segment, DsPlace& place)
{
    DiskSegment row{segment.volume, segment.start, segment.offset};
    if (const SsRc rc = ssFetch(txn, diskSegments, row, ssNoSegment)) return rc;
    // The ranges of a damaged segment that were found are overwritten too.
    if (const SsRc rc = dsReadRanges(txn, row, place.ranges); rc && rc != ssDamaged) return rc;
    place.volume = dsHold(segment.volume);
    if (place.volume) return ssOk;
    VolumeName name{segment.volume};
    if (ssFetch(txn, volumeNames, name, ssNoVol) != ssOk) name.name = "(" + std::to_string(segment.volume) + ")";
    outMsgf(SS_SHRED_VOLWRITE_DENIED_OFFLINE, name.name);
    return ssUnavailable;
}

static bool isDestroyed(TmTxnDesc* txn, std::uint32_t volume)
{
    DiskVolume row{volume};
    const SsRc rc = ssFetch(txn, diskVolumes, row, ssNoVol);
    return rc == ssNoVol || (!rc && row.access == VolumeAccess::destroyed);
}

SsRc ssShred(TmTxnDesc* txn, std::span<const SsSegment> segments, std::uint32_t times, bool ignoresErrors,
             bool canLeave)
{
    std::vector<DsPlace> places;
    for (const SsSegment& segment : segments) {
        DsPlace place;
        // When errors are ignored, data on a destroyed or deleted volume need not be overwritten,
        // and its being offline is not reported.
        if (ignoresErrors && isDestroyed(txn, segment.volume)) continue;
        const SsRc rc = findPlace(txn, segment, place);
        // A segment that is already gone is passed over. Other errors end the call before anything
        // is overwritten, since all places are found first.
        if (rc && rc != ssNoSegment) return rc;
        if (!rc) places.push_back(std::move(place));
    }
    const int error = dsOverwrite(places, times, canLeave);
    // Must come before the check of `error`, because skipped writes count as successes in
    // dsOverwrite().
    if (canLeave && tmIsUnwanted()) return ssCancelled;
    return error && !ignoresErrors ? ssWriteFailed : ssOk;
}
