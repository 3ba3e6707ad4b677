// A disk volume's first page is its label; the others are blocks, block n lying in page n + 1. Which blocks are taken
// stands in a bit vector of the database. See docs/volumes.md.
#pragma once

#include <map>
#include <memory>

#include "db/bv.h"
#include "kernel/pkthread.h"
#include "platform/blkdisk.h"
#include "storage/disk/ds.h"
#include "storage/ss_private.h"
#include "storage/ssbackground.h"

struct DiskVolume { // a row of the table of disk volumes
    std::uint32_t id = 0;
    std::string name{};
    std::int32_t pool = 0;
    VolumeAccess access = VolumeAccess::readWrite;
    std::uint32_t pages = 0; // with the label
    std::uint32_t deviceBlocks = 0, deviceBlockSize = blkPageSize;
    std::uint32_t awaitsShredding = 0;
};
extern const Table<DiskVolume> diskVolumes;

inline std::uint32_t dsBlocksOf(const DiskVolume& volume) { return volume.pages - 1; }
std::string dsBitVectorName(std::uint32_t volume);
[[nodiscard]] SsRc dsOpenMap(tmTxnDesc* txn, std::uint32_t volume, bvHandle*& map); // of its free blocks

// ---- Volumes online ------------------------------------------------------------------------------------------------

enum class DsState { online, goingOffline };

struct DsVolume { // one that is online, or on its way out
    explicit DsVolume(DiskVolume row) : id(row.id), pool(row.pool), pages(row.pages), name(std::move(row.name)) {}
    const std::uint32_t id;
    const std::int32_t pool;
    const std::uint32_t pages;
    const std::string name;
    blkDisk disk;   // open as long as this lives
    blkDisk direct; // the same past the system's cache, which would copy every byte

    // Guarded by dsMutex.
    DsState state = DsState::online;
    VolumeAccess access = VolumeAccess::readWrite;
    int users = 0; // transactions that write to it or read from it
};
using DsVolumePointer = std::shared_ptr<DsVolume>;

extern pkMutex dsMutex;
extern std::map<std::uint32_t, DsVolumePointer> dsOnline GUARDED_BY(dsMutex); // by volume id
extern pkCondition dsReleased;                                                // a volume has one user less

DsVolumePointer dsFind(std::uint32_t volume) REQUIRES(dsMutex); // null: it is offline
// It stays online for as long as somebody holds what these give.
DsVolumePointer dsHold(std::uint32_t volume);                   // null: it is offline, or about to be
std::vector<DsVolumePointer> dsHoldWritable(std::int32_t pool); // of the pool; another one is first each time
void dsStopWriting(const DsVolumePointer& volume);              // nothing more goes there, after an error
bool dsIsUsed(std::uint32_t volume);                            // somebody writes to it or reads from it

// ---- Transfers -----------------------------------------------------------------------------------------------------

struct DsTransfer { // of blocks that need not lie side by side
    DsVolumePointer volume{};
    BlkOperation operation = BlkOperation::read;
    std::vector<blkDiskElement> pages{};
    void add(std::span<const std::uint32_t> blocks, std::byte* data); // to or from one buffer
    int run() const;                                                  // the system's error, which has been told
};

inline constexpr std::size_t dsAtOnce = 3; // disks do several transfers at once faster

class DsTransfers : public SsBackground
{
public:
    // Its number; the volume stays online until its end. The answer is that of `run`.
    std::uint64_t begin(DsTransfer transfer);
};

// ---- Segments ------------------------------------------------------------------------------------------------------

struct DiskSegment { // where a part of an object lies: in its first range of blocks, and in others that follow it
    std::uint32_t volume = 0, start = 0, offset = 0; // the key; the offset is always 0
    std::int32_t blocks = 0;
    std::uint32_t furtherRanges = 0;
    std::uint64_t size = 0;                   // without block headers
    std::optional<std::uint32_t> frameSize{}; // of those that have block headers
};
extern const Table<DiskSegment> diskSegments;
struct DiskRange {
    std::uint32_t volume = 0, segment = 0, number = 0; // the key
    std::uint32_t start = 0, blocks = 0;
};
extern const Table<DiskRange> diskRanges;

class AuditTables;
// Of the segments that have shared blocks, those whose data has been written over. None when the volume cannot be read.
std::vector<DiskSegment> dsFindOverwritten(AuditTables& tables, const DiskVolume& volume,
                                           const std::vector<bool>& shared); // by block

SsRc dsMapRc(SourceLine place, BvRc rc, std::uint32_t volume); // after a diagnostic when it is no usual one
std::uint64_t dsBlocksFor(std::uint64_t size, std::optional<std::uint32_t> frameSize); // of so many bytes of frames
[[nodiscard]] SsRc dsInsertSegment(tmTxnDesc* txn, DiskSegment segment, std::span<const BvRange> ranges);
[[nodiscard]] SsRc dsReadRanges(tmTxnDesc* txn, const DiskSegment& segment, std::vector<BvRange>& ranges);
[[nodiscard]] SsRc dsDeallocSeg(tmTxnDesc* txn, const SsSegment& segment);
[[nodiscard]] SsRc dsStore(tmTxnDesc* txn, std::int32_t pool, std::uint64_t size, const SsWish& wish,
                           std::unique_ptr<SsOutput>& output);
std::unique_ptr<SsInput> dsRetrieve(tmTxnDesc* txn);

// ---- Shredding -----------------------------------------------------------------------------------------------------

struct DsPlace {
    DsVolumePointer volume{};
    std::vector<BvRange> ranges{};
};
// So many times, each one on the disks before the next begins. 0, or the first error, which has been told.
[[nodiscard]] int dsOverwrite(std::span<const DsPlace> places, std::uint32_t times);

// Who writes into a pool that shreds enters the region first, and leaves it when his transaction has ended.
using DsRegion = std::pair<std::uint32_t, std::uint32_t>; // a volume, and a number
inline constexpr std::uint32_t dsBlocksOfRegion = 16'384; // 64 MB
[[nodiscard]] SsRc dsEnterRegion(const DsRegion& region);
void dsLeaveRegion(const DsRegion& region);
void dsForgetIdleRegions(std::size_t most); // when there are more
// The blocks of the range that nobody has.
[[nodiscard]] SsRc dsFindFree(tmTxnDesc* txn, std::uint32_t volume, BvRange range, DsPlace& free);
void dsShredUnfinished(); // at the start, before anybody stores

// ---- Labels --------------------------------------------------------------------------------------------------------

enum class DsLabel { good, blank, otherVolume, unreadable };
[[nodiscard]] int dsWriteLabel(blkDisk& disk, const DiskVolume& volume, const std::string& administrator);
[[nodiscard]] int dsClearLabel(blkDisk& disk); // the file can become a volume again
DsLabel dsCheckLabel(blkDisk& disk, const DiskVolume& volume);
