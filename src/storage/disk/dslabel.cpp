// The label page of a disk volume, little-endian. Brackets hold the number of bytes:
//
//    0  "VMSD"; 4 version 1 (2); 6 where the names begin, 64 (2); 8 volume id (4); 12 device blocks (4);
//   16  size of a device block (4); 20 pages (4); 24 the volume's name: offset among the names (2), length (2);
//   28  the same for the administrator's name; 32 installation id of the server (4);
//   36  CRC-32 of the page with these four bytes as zeros (4); 64 the names
//
// In older labels the installation id and the CRC are 0.
#include <algorithm>
#include <cstring>

#include "db/db.h"
#include "kernel/bytes.h"
#include "kernel/crc.h"
#include "kernel/pkmem.h"
#include "storage/disk/ds_private.h"

static constexpr char mark[] = {'V', 'M', 'S', 'D'};
static constexpr std::size_t namesAt = 64, checksumAt = 36;

static std::uint32_t checksum(const std::byte* page)
{
    static constexpr std::byte zeros[4] = {};
    std::uint32_t crc = crc32Update(0, {page, checksumAt});
    crc = crc32Update(crc, zeros);
    return crc32Update(crc, {page + checksumAt + 4, blkPageSize - checksumAt - 4});
}

int dsWriteLabel(BlkDisk& disk, const DiskVolume& volume, const std::string& administrator)
{
    const PagePointer page = pkNewPage();
    std::byte* const at = page.get();
    std::memset(at, 0, blkPageSize);
    std::memcpy(at, mark, sizeof mark);
    putLe16(at + 4, 1);
    putLe16(at + 6, namesAt);
    putLe32(at + 8, volume.id);
    putLe32(at + 12, volume.deviceBlocks);
    putLe32(at + 16, volume.deviceBlockSize);
    putLe32(at + 20, volume.pages);
    putLe16(at + 26, static_cast<std::uint16_t>(volume.name.size()));
    putLe16(at + 28, static_cast<std::uint16_t>(volume.name.size()));
    putLe16(at + 30, static_cast<std::uint16_t>(administrator.size()));
    putLe32(at + 32, dbGetInstallId());
    std::memcpy(at + namesAt, volume.name.data(), volume.name.size());
    std::memcpy(at + namesAt + volume.name.size(), administrator.data(), administrator.size());
    putLe32(at + checksumAt, checksum(at));
    (void)disk.file.makePrivate(); // fails for another user's file
    const int error = blkDiskWrite(disk, 0, at);
    return error ? error : blkDiskSync(disk);
}

// A zeroed buffer for the first megabyte. To see if a file is used, one page is not enough: it can be empty.
static std::vector<std::byte> beginningOf(const BlkDisk& disk)
{
    static constexpr std::uint64_t markedPages = 256;
    return std::vector<std::byte>(std::min(disk.pages, markedPages) * blkPageSize);
}

static bool isZero(std::byte one) { return one == std::byte{}; }

static DsLabel checkBlank(BlkDisk& disk)
{
    std::vector<std::byte> bytes = beginningOf(disk);
    std::size_t got = 0;
    if (disk.file.readAt(0, bytes, got)) return DsLabel::unreadable;
    return std::all_of(bytes.begin(), bytes.end(), isZero) ? DsLabel::blank : DsLabel::otherVolume;
}

int dsClearLabel(BlkDisk& disk)
{
    const int error = disk.file.writeAt(0, beginningOf(disk));
    return error ? error : blkDiskSync(disk);
}

static bool namesVolume(const std::byte* page, const std::string& name)
{
    const std::size_t at = std::size_t{le16(page + 6)} + le16(page + 24), size = le16(page + 26);
    return size == name.size() && at + size <= blkPageSize && std::memcmp(page + at, name.data(), size) == 0;
}

DsLabel dsCheckLabel(BlkDisk& disk, const DiskVolume& volume)
{
    const PagePointer page = pkNewPage();
    const std::byte* const at = page.get();
    if (blkDiskRead(disk, 0, page.get())) return DsLabel::unreadable;
    if (std::all_of(at, at + blkPageSize, isZero)) return checkBlank(disk);
    if (std::memcmp(at, mark, sizeof mark) != 0 || le16(at + 4) != 1) return DsLabel::otherVolume;
    if (const std::uint32_t crc = le32(at + checksumAt); crc && crc != checksum(at)) return DsLabel::otherVolume;
    const std::uint32_t owner = le32(at + 32);
    const bool isSame = le32(at + 8) == volume.id && le32(at + 12) == volume.deviceBlocks &&
                        le32(at + 16) == volume.deviceBlockSize && le32(at + 20) == volume.pages &&
                        (!owner || owner == dbGetInstallId()) && namesVolume(at, volume.name);
    return isSame ? DsLabel::good : DsLabel::otherVolume;
}
