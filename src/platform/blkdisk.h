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

struct blkDisk {
    std::uint64_t pages = 0;
    File file;
};

enum class BlkCache {
    use,  // through the operating system's page cache
    pass, // pages go straight between the disk and buffers, which must begin at multiples of a page's size
};

// Opens a volume, which must exist and hold at least a page.
[[nodiscard]] int blkDiskOpen(const std::string& path, BlkCache cache, blkDisk& disk,
                              unsigned mode = fileRead | fileWrite);
[[nodiscard]] int blkDiskClose(blkDisk& disk);

struct blkDiskElement {
    std::uint64_t page;
    std::byte* buffer; // of one page
};
enum class BlkOperation { read = 1, write = 2 };

// Transfers all elements, in any order. After an error it is unknown which of them were transferred.
[[nodiscard]] int blkDiskIo(blkDisk& disk, BlkOperation operation, std::span<const blkDiskElement> elements);
[[nodiscard]] int blkDiskRead(blkDisk& disk, std::uint64_t page, std::byte* buffer);
[[nodiscard]] int blkDiskWrite(blkDisk& disk, std::uint64_t page, const std::byte* buffer);

// When this returns 0, all pages that were written before the call are on the disk. After one failure, every later call
// fails until the volume is closed.
[[nodiscard]] int blkDiskSync(blkDisk& disk);
