/*
 * Turns sides and sector numbers into positions in one backing file and enforces the write-once
 * rule on the way. A successful open settles the geometry from which all positions are computed,
 * so it has to come before the other calls. On write-once disks, read and write ask the bitmap
 * through find first, and write records its sectors through mark once the data is stored. For
 * rewritable disks, both go straight to the sectors.
 */
#include "device/virtual/virtualdisk.h"

#include <array>
#include <cstring>

#include "kernel/bytes.h"
#include "kernel/strings.h"
#include "platform/retention.h"

static constexpr char magic[] = "KORBDISK";
static constexpr std::uint64_t page = 4096;

// Rounds down and adds a page, so the map has at least one: 32767 sectors need 4095 bytes and get
// 4096, 32768 sectors get 8192. Existing files depend on this formula, because the sectors begin
// after the maps.
std::uint64_t OpticalDisk::mapBytes() const { return (itsKind.sectors / 8 / page + 1) * page; }

std::uint64_t OpticalDisk::offsetOf(unsigned side, std::uint32_t sector) const
{
    // Widened before the multiplication, so that neither the sector number nor the byte offset is
    // cut to 32 bits.
    const std::uint64_t number = std::uint64_t{side} * itsKind.sectors + sector;
    return page + itsKind.sides * mapBytes() + number * itsKind.sectorSize;
}

static void describeNew(std::string_view text, OpticalDisk::Kind& kind)
{
    for (std::string_view word = strNextWord(text); !word.empty(); word = strNextWord(text)) {
        if (word == "worm") kind.isWorm = true;
        // Takes the following word as the size of a side: 1 megabyte with sectors of 2048 bytes
        // gives 512 sectors. The sector size must already be set.
        if (word == "megabytes")
            kind.sectors = static_cast<std::uint32_t>((aToInt64(strNextWord(text)) << 20) / kind.sectorSize);
    }
}

int OpticalDisk::open(const std::string& path, const Kind& ofNew)
{
    isReadOnly = fileIsRO(path);
    itsKind = ofNew;
    if (const int error = file.open(path, isReadOnly ? fileRead : fileRead | fileWrite)) return error;
    std::array<char, page> header{};
    std::size_t got = 0;
    if (const int error = file.readAt(0, std::as_writable_bytes(std::span(header)), got)) return error;
    // The array starts as zeros, so a file shorter than the magic simply does not match and counts
    // as a new disk.
    if (std::memcmp(header.data(), magic, sizeof magic - 1) == 0) {
        itsKind = {be32(&header[16]), be32(&header[20]), be32(&header[24]), be32(&header[12]) == 1};
        return itsKind.sectorSize && itsKind.sectors && itsKind.sides ? 0 : EIO;
    }
    describeNew({header.data(), got}, itsKind);
    if (isReadOnly) return 0;
    // Clears the words of the description, which would otherwise remain between the fields of the
    // header.
    header = {};
    std::memcpy(header.data(), magic, sizeof magic - 1);
    putBe32(&header[8], 1);
    putBe32(&header[12], itsKind.isWorm);
    putBe32(&header[16], itsKind.sectorSize);
    putBe32(&header[20], itsKind.sectors);
    putBe32(&header[24], itsKind.sides);
    return file.writeAt(0, std::as_bytes(std::span(header)));
}

// ---- Written sectors -----------------------------------------------------------------------------------------------

bool OpticalDisk::find(unsigned side, std::uint32_t sector, std::uint32_t count, bool wantsWritten, std::uint32_t& at)
{
    // Covers the bytes that the range touches: sector 13 with count 10 starts at bit 5 of its byte
    // and needs 2 bytes. Bytes beyond the end of the file stay zero, which means blank.
    std::vector<std::byte> bits((sector % 8 + std::uint64_t{count} + 7) / 8);
    std::size_t got = 0;
    (void)file.readAt(page + side * mapBytes() + sector / 8, bits, got);
    for (std::uint32_t i = 0; i < count; i++) {
        const std::uint32_t bit = sector % 8 + i;
        const bool hasData = (bits[bit / 8] >> bit % 8 & std::byte{1}) != std::byte{0};
        if (hasData != wantsWritten) continue;
        at = sector + i;
        return true;
    }
    return false;
}

OpticalDisk::Result OpticalDisk::mark(unsigned side, std::uint32_t sector, std::uint32_t count)
{
    const std::uint64_t offset = page + side * mapBytes() + sector / 8;
    std::vector<std::byte> bits((sector % 8 + std::uint64_t{count} + 7) / 8);
    std::size_t got = 0;
    // The old bytes are needed because the first and the last byte can also hold bits of
    // neighbouring sectors.
    if (file.readAt(offset, bits, got)) return failed;
    for (std::uint32_t i = 0; i < count; i++) {
        const std::uint32_t bit = sector % 8 + i;
        bits[bit / 8] |= static_cast<std::byte>(1U << bit % 8);
    }
    return file.writeAt(offset, bits) ? failed : done;
}

// ---- Sectors -------------------------------------------------------------------------------------------------------

OpticalDisk::Result OpticalDisk::read(unsigned side, std::uint32_t sector, std::span<std::byte> data, std::uint32_t& at)
{
    const auto count = static_cast<std::uint32_t>(data.size() / itsKind.sectorSize);
    if (itsKind.isWorm && find(side, sector, count, false, at)) return blank;
    std::size_t got = 0;
    if (file.readAt(offsetOf(side, sector), data, got)) return failed;
    // Sectors beyond the end of the file read as zeros.
    std::fill(data.begin() + static_cast<std::ptrdiff_t>(got), data.end(), std::byte{0});
    return done;
}

OpticalDisk::Result OpticalDisk::write(unsigned side, std::uint32_t sector, std::span<const std::byte> data,
                                       std::uint32_t& at)
{
    const auto count = static_cast<std::uint32_t>(data.size() / itsKind.sectorSize);
    at = sector;
    if (isReadOnly) return isProtected;
    if (itsKind.isWorm && find(side, sector, count, true, at)) return isWritten;
    if (file.writeAt(offsetOf(side, sector), data)) return failed;
    // Marked only after the data is stored: after an interruption in between, the sectors still
    // count as blank and can be written again.
    return itsKind.isWorm ? mark(side, sector, count) : done;
}
