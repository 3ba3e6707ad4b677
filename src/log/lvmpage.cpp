// The volume manager's part of a page. The low bits of two bytes in each sector move to the trailer, and the page's
// stamp replaces them: an interrupted write leaves different stamps.
//
// The trailer: the address, then two words of 16 bits. Their low halves have the displaced bits of the eight sectors,
// their high halves the checksum, which is 0 in pages of older versions.
#include "kernel/bytes.h"
#include "kernel/crc.h"
#include "log/lvm_private.h"

static constexpr std::size_t stampedAt = 8; // in each sector
static constexpr std::size_t firstWordAt = lvmTrailerAt + 4, secondWordAt = lvmTrailerAt + 6;
static constexpr std::uint16_t lowBits = 0x0101;

static std::uint16_t checksumOf(const std::byte* page)
{
    const std::uint32_t crc = crc32Update(0, {page, firstWordAt});
    const auto folded = static_cast<std::uint16_t>(crc ^ crc >> 16);
    return folded ? folded : 0xFFFF;
}

static std::byte* stampedBytes(std::byte* page, std::size_t sector)
{
    return page + sector * blkSectorSize + stampedAt;
}

void lvmSealPage(std::byte* page, std::uint32_t address)
{
    putLe32(page + lvmTrailerAt, address);
    const unsigned stamp = (le16(page + firstWordAt) & 1) ? 0 : lowBits;
    const unsigned checksum = checksumOf(page);
    unsigned first = 0, second = 0;
    for (std::size_t sector = 0; sector < lvmSectors; sector++) {
        std::byte* const place = stampedBytes(page, sector);
        const unsigned bytes = le16(place);
        first |= (bytes & 1) << sector;
        second |= (bytes >> 8 & 1) << sector;
        putLe16(place, static_cast<std::uint16_t>((bytes & ~lowBits) | stamp));
    }
    putLe16(page + firstWordAt, static_cast<std::uint16_t>(first | (checksum & 0xFF) << 8));
    putLe16(page + secondWordAt, static_cast<std::uint16_t>(second | (checksum & 0xFF00)));
}

void lvmUnsealPage(std::byte* page)
{
    const unsigned stamp = le16(stampedBytes(page, 0)) & 1;
    const unsigned first = le16(page + firstWordAt), second = le16(page + secondWordAt);
    for (std::size_t sector = 0; sector < lvmSectors; sector++) {
        std::byte* const place = stampedBytes(page, sector);
        const unsigned displaced = (first >> sector & 1) | (second >> sector & 1) << 8;
        putLe16(place, static_cast<std::uint16_t>((le16(place) & ~lowBits) | displaced));
    }
    putLe32(page + firstWordAt, stamp);
}

static bool isTorn(std::byte* page)
{
    const unsigned stamp = (le16(stampedBytes(page, 0)) & 1) * lowBits;
    unsigned differing = 0;
    for (std::size_t sector = 0; sector < lvmSectors; sector++) differing |= le16(stampedBytes(page, sector)) ^ stamp;
    return (differing & lowBits) != 0;
}

// True for a page that was never written.
static bool endsInZeros(const std::byte* page)
{
    return std::all_of(page + lvmPageSize - blkSectorSize, page + lvmPageSize,
                       [](std::byte byte) { return byte == std::byte{}; });
}

LvmPageFault lvmCheckPage(std::byte* page, std::uint32_t address)
{
    const bool torn = isTorn(page);
    const unsigned checksum = le16(page + firstWordAt) >> 8 | (le16(page + secondWordAt) & 0xFF00);
    lvmUnsealPage(page);
    if (torn) return LvmPageFault::torn;
    if (checksum && checksum != checksumOf(page)) return LvmPageFault::damaged;
    if (!checksum && endsInZeros(page)) return LvmPageFault::blank;
    return le32(page + lvmTrailerAt) == address ? LvmPageFault::none : LvmPageFault::otherAddress;
}

std::uint32_t lvmPhysicalPage(const LvmLPEntry& entry, std::uint32_t page)
{
    return lvmAreaPages + entry.partition * lvmPartitionPages + page % lvmPartitionPages;
}
