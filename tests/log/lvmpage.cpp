// Sealed pages: a reader gets the content back, and every fault is detected.
#include <random>

#include "kernel/bytes.h"
#include "log/lvm_private.h"

using Page = std::array<std::byte, lvmPageSize>;

// Equal seeds give equal content, and only the last four bytes depend on the stamp. Sealing takes
// these bytes over for the displaced bits and the checksum.
static Page randomPage(unsigned seed, int stamp)
{
    std::mt19937 random(seed);
    Page page;
    for (std::byte& byte : page) byte = static_cast<std::byte>(random());
    putLe32(&page[4092], static_cast<std::uint32_t>(stamp));
    return page;
}

static Page sealed(Page page, std::uint32_t address)
{
    lvmSealPage(page.data(), address);
    return page;
}

TEST(LvmPage, ComesBackWithAnotherStamp)
{
    for (unsigned seed = 0; seed < 100; seed++) {
        Page page = randomPage(seed, seed & 1);
        const Page onVolume = sealed(page, seed);
        Page read = onVolume, written = onVolume;
        EXPECT_EQ(lvmCheckPage(read.data(), seed), LvmPageFault::none);
        lvmUnsealPage(written.data());
        // What comes back differs from the input in the trailer alone: the address replaces the
        // random bytes there, and a stamp of 0 is now 1 or the reverse. Checking and plain
        // unsealing must agree on this.
        putLe32(&page[lvmTrailerAt], seed);
        lvmToggleStamp(page.data());
        EXPECT_TRUE(read == page && written == page) << seed;
        EXPECT_TRUE(std::equal(page.begin(), page.begin() + 8, onVolume.begin())) << "the LSN is never touched";
    }
}

// The layout on volumes must not change.
TEST(LvmPage, KeepsItsLayout)
{
    Page page{};
    page[8] = std::byte{0x41};           // in sector 0: the lowest bit moves to the trailer
    page[512 * 7 + 9] = std::byte{0x03}; // in sector 7
    lvmSealPage(page.data(), 0x01020304);
    Page expected{};
    // Sealing turns the stamp 0 into 1 and puts it in the lowest bit of bytes 8 and 9 of each
    // sector. The bits that were there are collected: sector 0, byte 8 gives 0x01 in byte 4092,
    // and sector 7, byte 9 gives 0x80 in byte 4094.
    for (std::size_t sector = 0; sector < 8; sector++)
        expected[512 * sector + 8] = expected[512 * sector + 9] = std::byte{1};
    expected[8] = std::byte{0x41};
    expected[512 * 7 + 9] = std::byte{0x03};
    putLe32(&expected[4088], 0x01020304);
    putLe32(&expected[4092], 0x02809A01); // the displaced bits, and 0x029A as checksum
    EXPECT_TRUE(page == expected);
}

TEST(LvmPage, ShowsEveryChangedBit)
{
    const Page good = sealed(randomPage(1, 0), 5);
    for (std::size_t at = 0; at < good.size(); at++)
        for (int change = 1; change < 256; change *= 2) {
            // Each flip needs its own copy, because lvmCheckPage unseals the page in place.
            Page page = good;
            page[at] ^= static_cast<std::byte>(change);
            if (lvmCheckPage(page.data(), 5) == LvmPageFault::none) ADD_FAILURE() << at << ": " << change;
        }
}

TEST(LvmPage, TellsTheFault)
{
    // The stamps 0 and 1 leave different marks in the sectors, which is how a mixture of the two
    // pages shows as torn.
    const Page old = sealed(randomPage(1, 0), 5), now = sealed(randomPage(2, 1), 5);
    for (std::size_t sectors = 1; sectors < 8; sectors++) {
        Page front = old, back = now;
        std::copy_n(now.begin(), sectors * 512, front.begin());
        std::copy_n(old.begin(), sectors * 512, back.begin());
        EXPECT_EQ(lvmCheckPage(front.data(), 5), LvmPageFault::torn) << sectors;
        EXPECT_EQ(lvmCheckPage(back.data(), 5), LvmPageFault::torn) << sectors;
    }
    // A page that is torn between two writes of the same content counts as torn.
    Page next = randomPage(1, 1), torn = old;
    lvmSealPage(next.data(), 5);
    std::copy_n(next.begin(), 3 * 512, torn.begin());
    EXPECT_EQ(lvmCheckPage(torn.data(), 5), LvmPageFault::torn);
    // The displaced bits are put back even in a torn page, so its content can still be examined.
    EXPECT_TRUE(std::equal(torn.begin(), torn.begin() + 4088, randomPage(1, 0).begin()));

    Page other = old, blank{}, without = old;
    EXPECT_EQ(lvmCheckPage(other.data(), 6), LvmPageFault::otherAddress);
    // A page of zeros has equal marks, address 0 and no checksum, so it would pass as page 0 if it
    // were not a case of its own.
    EXPECT_EQ(lvmCheckPage(blank.data(), 0), LvmPageFault::blank);
    without[4093] = without[4095] = std::byte{}; // no checksum, as in pages of older releases
    EXPECT_EQ(lvmCheckPage(without.data(), 5), LvmPageFault::none);
}
