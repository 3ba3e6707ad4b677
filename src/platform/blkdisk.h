// Volumes as rows of pages, in files and on block devices. Results are 0 or the system's error number; any number of
// threads may use a volume at once.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>

#include "platform/file.h"

inline constexpr std::size_t blkPageSize = 4096;
inline constexpr std::size_t blkSectorSize = 512; // when the power fails, a page can be torn between sectors

struct BlkDisk {
    std::uint64_t pages = 0;
    File file;
};

enum class BlkCache {
    use,  // through the operating system's page cache
    pass, // pages go straight between the disk and buffers, which must begin at multiples of a page's size
};

// Opens a volume, which must exist and hold at least a page.
[[nodiscard]] int blkDiskOpen(const std::string& path, BlkCache cache, BlkDisk& disk,
                              unsigned mode = fileRead | fileWrite);
[[nodiscard]] int blkDiskClose(BlkDisk& disk);

struct BlkDiskElement {
    std::uint64_t page;
    std::byte* buffer; // of one page
};
enum class BlkOperation { read = 1, write = 2 };

// Transfers all elements, in any order. After an error it is unknown which of them were transferred.
[[nodiscard]] int blkDiskIo(BlkDisk& disk, BlkOperation operation, std::span<const BlkDiskElement> elements);
[[nodiscard]] int blkDiskRead(BlkDisk& disk, std::uint64_t page, std::byte* buffer);
[[nodiscard]] int blkDiskWrite(BlkDisk& disk, std::uint64_t page, const std::byte* buffer);

// When this returns 0, all pages that were written before the call are on the disk. After one failure, every later call
// fails until the volume is closed.
[[nodiscard]] int blkDiskSync(BlkDisk& disk);
