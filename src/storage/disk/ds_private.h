// Declarations shared by the source files for disk volumes. A disk volume begins with a label page, so the first block,
// number 0, is page 1. See docs/volumes.md.
#pragma once

#include <map>
#include <memory>

#include "db/bv.h"
#include "kernel/pkthread.h"
#include "platform/blkdisk.h"
#include "storage/disk/ds.h"
#include "storage/ss_private.h"
#include "storage/ssbackground.h"

struct DiskVolume {
    std::uint32_t id = 0;
    std::string name{};
    std::int32_t pool = 0;
    VolumeAccess access = VolumeAccess::readWrite;
    std::uint32_t pages = 0; // including the label
    std::uint32_t deviceBlocks = 0, deviceBlockSize = blkPageSize;
    std::uint32_t awaitsShredding = 0;
};
extern const Table<DiskVolume> diskVolumes;

inline std::uint32_t dsBlocksOf(const DiskVolume& volume) { return volume.pages - 1; }
std::string dsBitVectorName(std::uint32_t volume);
[[nodiscard]] SsRc dsOpenMap(TmTxnDesc* txn, std::uint32_t volume, BvHandle*& map); // the map of free blocks

// ---- Volumes online ------------------------------------------------------------------------------------------------

enum class DsState {
    arriving,     // the volume can be read, but sessions store there only when old data has been overwritten
    online,       // the volume can be read and written
    goingOffline, // the volume closes when its present users have left it, and gets no new ones
};

struct DsVolume { // an open volume
    explicit DsVolume(DiskVolume row) : id(row.id), pool(row.pool), pages(row.pages), name(std::move(row.name)) {}
    const std::uint32_t id;
    const std::int32_t pool;
    const std::uint32_t pages;
    const std::string name;
    BlkDisk disk;
    BlkDisk direct; // the same volume without the system's cache

    // Guarded by dsMutex.
    DsState state = DsState::online;
    VolumeAccess access = VolumeAccess::readWrite;
    int users = 0; // pointers from dsHold() and dsHoldWritable()
};
using DsVolumePointer = std::shared_ptr<DsVolume>;

extern PkMutex dsMutex;
extern std::map<std::uint32_t, DsVolumePointer> dsOnline GUARDED_BY(dsMutex);

DsVolumePointer dsFind(std::uint32_t volume) REQUIRES(dsMutex); // null: offline
// Holds a volume: it remains online until the pointer is released.
DsVolumePointer dsHold(std::uint32_t volume); // null: offline or going offline
std::vector<DsVolumePointer> dsHoldWritable(std::int32_t pool);
void dsStopWriting(const DsVolumePointer& volume); // makes the volume read-only
bool dsIsUsed(std::uint32_t volume);

// ---- Transfers -----------------------------------------------------------------------------------------------------

struct DsTransfer {
    DsVolumePointer volume{};
    BlkOperation operation = BlkOperation::read;
    std::vector<BlkDiskElement> pages{};
    void add(std::span<const std::uint32_t> blocks, std::byte* data); // `data` has all blocks, one after the other
    int run() const; // 0, or the system's error, which has been reported
};

inline constexpr std::size_t dsAtOnce = 3; // parallel transfers

class DsTransfers : public SsBackground
{
public:
    // Returns the transfer's number.
    std::uint64_t begin(DsTransfer transfer);
};

// ---- Segments ------------------------------------------------------------------------------------------------------

struct DiskSegment {                                 // a part of an object, and its first range of blocks
    std::uint32_t volume = 0, start = 0, offset = 0; // the key; the offset is always 0
    std::int32_t blocks = 0;
    std::uint32_t furtherRanges = 0;
    std::uint64_t size = 0;                   // without block headers
    std::optional<std::uint32_t> frameSize{}; // data bytes behind each block header; null: no headers
};
extern const Table<DiskSegment> diskSegments;
struct DiskRange {
    std::uint32_t volume = 0, segment = 0, number = 0; // the key
    std::uint32_t start = 0, blocks = 0;
};
extern const Table<DiskRange> diskRanges;

class AuditTables;
// Finds the segments with shared blocks that have been overwritten. Finds none if the volume cannot be read.
std::vector<DiskSegment> dsFindOverwritten(AuditTables& tables, const DiskVolume& volume,
                                           const std::vector<bool>& shared); // by block

// Converts a result of the volume's map of free blocks. Unexpected errors are reported.
SsRc dsMapRc(SourceLine place, BvRc rc, std::uint32_t volume);
std::uint64_t dsBlocksFor(std::uint64_t size, std::optional<std::uint32_t> frameSize); // for frames of this total size
[[nodiscard]] SsRc dsInsertSegment(TmTxnDesc* txn, DiskSegment segment, std::span<const BvRange> ranges);
[[nodiscard]] SsRc dsReadRanges(TmTxnDesc* txn, const DiskSegment& segment, std::vector<BvRange>& ranges);
[[nodiscard]] SsRc dsDeallocSeg(TmTxnDesc* txn, const SsSegment& segment);
[[nodiscard]] SsRc dsStore(TmTxnDesc* txn, std::int32_t pool, std::uint64_t size, const SsWish& wish,
                           std::unique_ptr<SsOutput>& output);
std::unique_ptr<SsInput> dsRetrieve(TmTxnDesc* txn);

// ---- Shredding -----------------------------------------------------------------------------------------------------

struct DsPlace {
    DsVolumePointer volume{};
    std::vector<BvRange> ranges{};
};
// 0, or an error after a message. `canLeave`: ends early when tmIsUnwanted().
[[nodiscard]] int dsOverwrite(std::span<const DsPlace> places, std::uint32_t times, bool canLeave = false);

// A region of a volume in a shredding pool. With SHREDUNFINISHED, a transaction enters the region before the first
// write there, and leaves the region at the end of the transaction.
using DsRegion = std::pair<std::uint32_t, std::uint32_t>; // volume id and number
inline constexpr std::uint32_t dsBlocksOfRegion = 16'384; // 64 MB
[[nodiscard]] SsRc dsEnterRegion(const DsRegion& region);
void dsLeaveRegion(const DsRegion& region);
void dsForgetIdleRegions(std::size_t most); // regions without a transaction, if there are more than `most`
[[nodiscard]] SsRc dsFindFree(TmTxnDesc* txn, std::uint32_t volume, BvRange range, DsPlace& free);
void dsShredUnfinished(const DsVolumePointer& volume); // overwrites data that killed stores have left

// ---- Labels --------------------------------------------------------------------------------------------------------

enum class DsLabel { good, blank, otherVolume, unreadable };
[[nodiscard]] int dsWriteLabel(BlkDisk& disk, const DiskVolume& volume, const std::string& administrator);
[[nodiscard]] int dsClearLabel(BlkDisk& disk);
DsLabel dsCheckLabel(BlkDisk& disk, const DiskVolume& volume);
