// CRC-32 for stored and sent data: polynomial 0x04C11DB7, most significant bit first, nothing inverted. A checksum
// starts with 0 and is continued over the pieces of the data.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

std::uint32_t crc32Update(std::uint32_t crc, std::span<const std::byte> data);
