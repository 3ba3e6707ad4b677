// The header of each block on a volume: 48 bytes, with big-endian numbers. Older headers have zeros in place of the
// volume's id.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

inline constexpr std::uint32_t pvrBlockHeader = 48;
inline constexpr std::uint32_t pvrBlockSize = 262'144;

struct PvrBlock {
    std::uint32_t volume = 0, number = 0;
    std::uint32_t bytes = 0;  // number of bytes behind the header
    std::uint16_t home = 0;   // on tapes the first block of data; on optical disks whether the side or volume ends here
    std::uint32_t server = 0; // on removable media the installation id of the server that has written the block
};
void pvrPutBlock(std::byte* at, const PvrBlock& block);
[[nodiscard]] bool pvrReadBlock(const std::byte* at, PvrBlock& block); // false: there is no header

// The attributes that are stored with a volume: fourteen numbers, big-endian.
inline constexpr std::size_t pvrAttributesSize = 56;
std::string pvrAttributesOf(std::uint32_t format, std::uint32_t headers, std::uint32_t scalePercent = 100);
std::uint32_t pvrFormatOf(std::string_view attributes); // 0: not known
