// A disk volume's first page is its label; the others are blocks, block n lying in page n + 1. Which blocks are taken
// stands in a bit vector of the database. See docs/volumes.md.
#pragma once

#include <map>
#include <memory>

#include "db/bv.h"
#include "platform/blkdisk.h"
#include "storage/disk/ds.h"
#include "storage/ss_private.h"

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

// ---- Volumes online ------------------------------------------------------------------------------------------------

enum class DsState { online, goingOffline };

struct DsVolume { // one that is online, or on its way out
    explicit DsVolume(DiskVolume row) : id(row.id), pool(row.pool), pages(row.pages), name(std::move(row.name)) {}
    const std::uint32_t id;
    const std::int32_t pool;
    const std::uint32_t pages;
    const std::string name;
    blkDisk disk; // open as long as this lives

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

// ---- Labels --------------------------------------------------------------------------------------------------------

enum class DsLabel { good, blank, otherVolume, unreadable };
[[nodiscard]] int dsWriteLabel(blkDisk& disk, const DiskVolume& volume, const std::string& administrator);
[[nodiscard]] int dsClearLabel(blkDisk& disk); // the file can become a volume again
DsLabel dsCheckLabel(blkDisk& disk, const DiskVolume& volume);
