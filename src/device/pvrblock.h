// The header of each block on a volume. When a block is read, its header shows whether it is the one that was written
// at this place, or is left from an earlier use. It has 48 bytes, with big-endian numbers at these offsets:
//
//    0 the mark; 4 the version; 8, 12, 16, 22 and 32 the fields of PvrBlock in their order
//
// All else is zeros. Older headers have zeros in place of the volume's id, too.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

inline constexpr std::uint32_t pvrBlockHeader = 48;
inline constexpr std::uint32_t pvrBlockSize = 262'144; // of volumes that are written one block after the other

struct PvrBlock {
    std::uint32_t volume = 0, number = 0;
    std::uint32_t bytes = 0;  // number of bytes behind the header
    std::uint16_t home = 0;   // number of the first block, on tapes; on optical disks, how a side ends
    std::uint32_t server = 0; // installation id of the server that has written it, on removable media
};
void pvrPutBlock(std::byte* at, const PvrBlock& block);
[[nodiscard]] bool pvrReadBlock(const std::byte* at, PvrBlock& block); // false: there is no header

// The attributes that are stored with a volume: fourteen numbers, big-endian, among them the record's version, the
// format and the size of blocks.
inline constexpr std::size_t pvrAttributesSize = 56;
std::string pvrAttributesOf(std::uint32_t format, std::uint32_t headers, std::uint32_t scalePercent = 100);
