// Page transfers: the elements of a batch are sorted by page, and each run of consecutive pages is one transfer.
#include "platform/blkdisk.h"

#include <algorithm>
#include <cerrno>
#include <vector>

int blkDiskOpen(const std::string& path, BlkCache cache, BlkDisk& disk, unsigned mode)
{
    if (const int error = disk.file.open(path, mode | (cache == BlkCache::pass ? fileDirect : 0u))) return error;
    std::uint64_t bytes = 0;
    int error = disk.file.size(bytes);
    // A part of a page at the end is not counted: 10000 bytes give 2 pages, and fewer than 4096
    // give none, which is ENXIO.
    disk.pages = bytes / blkPageSize;
    if (!error && disk.pages == 0) error = ENXIO;
    // The result of closing is dropped, so the caller gets the error that came first.
    if (error) (void)disk.file.close();
    return error;
}

int blkDiskClose(BlkDisk& disk) { return disk.file.close(); }

// A read that ends early without an error becomes EIO, so callers never take a partly filled
// buffer for a page.
static int wholePages(int error, std::size_t got, std::size_t wanted) { return error || got == wanted ? error : EIO; }

// The number of elements at the front whose pages are consecutive.
static std::size_t neighbours(std::span<const BlkDiskElement> elements)
{
    // Needs at least one element. Pages 5, 6, 7, 9 give 3. Pages 5, 5 give 1, so equal pages go
    // into separate transfers and keep their order.
    std::size_t count = 1;
    while (count < elements.size() && elements[count].page == elements[0].page + count) count++;
    return count;
}

// Buffers for the elements; pages that are adjacent in memory share one.
template <typename Byte> static std::vector<std::span<Byte>> buffersOf(std::span<const BlkDiskElement> row)
{
    // The pages of a row follow each other on the disk, so two buffers that also touch in memory
    // can become one of 8192 bytes.
    std::vector<std::span<Byte>> buffers;
    for (const BlkDiskElement& element : row)
        if (!buffers.empty() && buffers.back().data() + buffers.back().size() == element.buffer)
            buffers.back() = {buffers.back().data(), buffers.back().size() + blkPageSize};
        else
            buffers.emplace_back(element.buffer, blkPageSize);
    return buffers;
}

static int transferRow(BlkDisk& disk, BlkOperation operation, std::span<const BlkDiskElement> row)
{
    // The row is sorted, so its last page is the highest and one check covers it. It comes before
    // the multiplication, which therefore stays within the volume's size.
    if (row.back().page >= disk.pages) return EINVAL;
    const std::uint64_t offset = row[0].page * blkPageSize;
    if (operation == BlkOperation::write) return disk.file.writeAt(offset, buffersOf<const std::byte>(row));
    std::size_t got = 0;
    const int error = disk.file.readAt(offset, buffersOf<std::byte>(row), got);
    return wholePages(error, got, row.size() * blkPageSize);
}

int blkDiskIo(BlkDisk& disk, BlkOperation operation, std::span<const BlkDiskElement> elements)
{
    std::vector<BlkDiskElement> sorted(elements.begin(), elements.end());
    // When two elements have the same page, the later one is written last.
    std::stable_sort(sorted.begin(), sorted.end(),
                     [](const BlkDiskElement& a, const BlkDiskElement& b) { return a.page < b.page; });
    // An empty batch returns 0. An error ends the loop, but the rows before it have already been
    // transferred.
    for (std::span<const BlkDiskElement> rest = sorted; !rest.empty();) {
        const std::size_t count = neighbours(rest);
        if (const int error = transferRow(disk, operation, rest.first(count))) return error;
        rest = rest.subspan(count);
    }
    return 0;
}

int blkDiskRead(BlkDisk& disk, std::uint64_t page, std::byte* buffer)
{
    if (page >= disk.pages) return EINVAL;
    std::size_t got = 0;
    const int error = disk.file.readAt(page * blkPageSize, {buffer, blkPageSize}, got);
    return wholePages(error, got, blkPageSize);
}

int blkDiskWrite(BlkDisk& disk, std::uint64_t page, const std::byte* buffer)
{
    if (page >= disk.pages) return EINVAL;
    return disk.file.writeAt(page * blkPageSize, {buffer, blkPageSize});
}

int blkDiskSync(BlkDisk& disk) { return disk.file.sync(); }
