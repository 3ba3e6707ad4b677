/*
 * Checks reads, writes and syncs of whole pages against a volume that is an ordinary file, once
 * for each cache mode. The fixture creates and opens the volume, and the tests fill pages with one
 * repeated value so that a page can be compared as a single number. Faults and power cuts are set
 * for the process and not for one disk, so the fixture's destructor clears them before the next
 * test starts.
 */
#include "platform/blkdisk.h"

#include <cerrno>
#include <random>

#include "platform/filefaults.h"
#include "support/testfolder.h"

// Aligned to its own size, so that `bytes` can serve as a page-aligned buffer. A page whose bytes
// differ has the value -1, which shows up a page that was moved only in part.
struct alignas(blkPageSize) Page {
    std::byte bytes[blkPageSize];
    explicit Page(int value = 0) { std::fill(std::begin(bytes), std::end(bytes), static_cast<std::byte>(value)); }
    int value() const
    {
        return std::all_of(std::begin(bytes), std::end(bytes), [this](std::byte b) { return b == bytes[0]; })
                   ? std::to_integer<int>(bytes[0])
                   : -1;
    }
};

struct BlkDisks : testing::TestWithParam<BlkCache> {
    BlkDisks()
    {
        // The 100 bytes past the last whole page must not count: the disk has to report 50 pages,
        // not 51.
        EXPECT_EQ(fileReplace(path, std::string(pages * blkPageSize + 100, '\0')), 0);
        EXPECT_EQ(blkDiskOpen(path, GetParam(), disk), 0);
    }
    ~BlkDisks() override { filesForgetFaults(); }
    int valueOf(std::uint64_t page)
    {
        // No test writes 255, so a read that leaves the buffer alone is noticed.
        Page buffer(255);
        EXPECT_EQ(blkDiskRead(disk, page, buffer.bytes), 0);
        return buffer.value();
    }

    static constexpr std::uint64_t pages = 50;
    const TestFolder folder;
    const std::string path = folder / "volume";
    BlkDisk disk;
};
INSTANTIATE_TEST_SUITE_P(Cache, BlkDisks, testing::Values(BlkCache::use, BlkCache::pass));

TEST_P(BlkDisks, runBatchesOfPagesInAnyOrder)
{
    EXPECT_EQ(disk.pages, pages);
    std::mt19937 random(7);
    std::vector<Page> buffers;
    // The batch keeps pointers into these pages. Growth would move them, so the reserve must cover
    // all 200.
    buffers.reserve(200);
    std::vector<int> model(pages);
    std::vector<BlkDiskElement> batch;
    for (int i = 0; i < 200; i++) { // some pages more than once
        const std::uint64_t page = random() % pages;
        model[page] = i + 1;
        batch.push_back({page, buffers.emplace_back(i + 1).bytes});
    }
    ASSERT_EQ(blkDiskIo(disk, BlkOperation::write, batch), 0);
    ASSERT_EQ(blkDiskIo(disk, BlkOperation::read, batch), 0);
    // The read also overwrites buffers of repeated pages. If page 9 came at i = 4 and last at i =
    // 30, both buffers must now show 31.
    for (std::size_t i = 0; i < batch.size(); i++) EXPECT_EQ(buffers[i].value(), model[batch[i].page]) << i;
    ASSERT_EQ(blkDiskWrite(disk, 3, Page(201).bytes), 0);
    EXPECT_EQ(valueOf(3), 201);
}

TEST_P(BlkDisks, refusePagesThatTheVolumeLacksAndReportEveryFault)
{
    Page page;
    // The first element is valid and the second lies one past the end, which must fail the whole
    // call.
    const BlkDiskElement beyond[] = {{pages - 1, page.bytes}, {pages, page.bytes}};
    EXPECT_EQ(blkDiskIo(disk, BlkOperation::write, beyond), EINVAL);
    EXPECT_EQ(blkDiskRead(disk, pages, page.bytes), EINVAL);
    fileFail({.operation = FileOperation::read, .name = path, .error = EIO});
    EXPECT_EQ(blkDiskRead(disk, 0, page.bytes), EIO);
    // The disk still counts 50 pages, so page 1 passes the range check but has no bytes behind it.
    ASSERT_EQ(disk.file.resize(blkPageSize), 0);
    EXPECT_EQ(blkDiskRead(disk, 1, page.bytes), EIO) << "someone has cut the volume";
    fileFail({.operation = FileOperation::sync, .name = path, .error = EIO});
    EXPECT_EQ(blkDiskSync(disk), EIO);
    EXPECT_EQ(blkDiskSync(disk), EIO);

    BlkDisk other;
    ASSERT_EQ(fileReplace(folder / "empty", ""), 0);
    EXPECT_EQ(blkDiskOpen(folder / "empty", GetParam(), other), ENXIO);
    EXPECT_EQ(blkDiskOpen(folder / "none", GetParam(), other), ENOENT);
}

TEST_P(BlkDisks, loseNoPageThatWasSynced)
{
    filesKeepUnsynced(folder / "journal");
    ASSERT_EQ(blkDiskWrite(disk, 1, Page(1).bytes), 0);
    ASSERT_EQ(blkDiskSync(disk), 0);
    ASSERT_EQ(blkDiskWrite(disk, 1, Page(2).bytes), 0);
    filesCutPower();
    // This sync succeeds but comes after the cut, so it must not save the 2.
    ASSERT_EQ(blkDiskSync(disk), 0);
    filesLoseUnsynced(folder / "journal");
    EXPECT_EQ(valueOf(1), 1);
}
