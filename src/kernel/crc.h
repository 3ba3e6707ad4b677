// CRC-32 as volumes and wires carry it: polynomial 0x04C11DB7, most significant bit first, nothing inverted. A
// checksum starts with 0 and is continued over the pieces of the data.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

std::uint32_t Crc32Update(std::uint32_t crc, std::span<const std::byte> data);

// The ways to compute it that this processor has, the fastest first; Crc32Update takes that one.
struct CrcWay {
    const char* name;
    std::uint32_t (*update)(std::uint32_t crc, const std::byte* data, std::size_t size);
};
std::span<const CrcWay> crcWays();
