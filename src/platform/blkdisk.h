// Volumes as rows of pages: files and block devices alike. Database, recovery log and disk pools stand on this. Results
// are 0 or the system's error number. Any number of threads may use a volume at once.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>

#include "platform/file.h"

inline constexpr std::size_t blkPageSize = 4096;
inline constexpr std::size_t blkSectorSize = 512; // a page can be torn between these when the power fails

struct blkDisk {
    std::uint64_t pages = 0; // how many the volume holds
    File file;
};

enum class BlkCache {
    use,  // the machine's memory keeps pages for the next reader
    pass, // pages go straight between the disk and buffers, which must begin at multiples of a page's size
};

// The volume must exist and hold at least a page.
[[nodiscard]] int blkDiskOpen(const std::string& path, BlkCache cache, blkDisk& disk,
                              unsigned mode = fileRead | fileWrite);
[[nodiscard]] int blkDiskClose(blkDisk& disk);

struct blkDiskElement {
    std::uint64_t page;
    std::byte* buffer; // of one page
};
enum class BlkOperation { read = 1, write = 2 };

// Runs all of the elements, in any order, as few transfers. With an error it is unknown which of them were done.
[[nodiscard]] int blkDiskIo(blkDisk& disk, BlkOperation operation, std::span<const blkDiskElement> elements);
[[nodiscard]] int blkDiskRead(blkDisk& disk, std::uint64_t page, std::byte* buffer);
[[nodiscard]] int blkDiskWrite(blkDisk& disk, std::uint64_t page, const std::byte* buffer);

// All pages that were written before the call are on the disk when this returns 0. Until then a power failure may undo
// any of them. Once it has failed, it fails for as long as the volume is open.
[[nodiscard]] int blkDiskSync(blkDisk& disk);
