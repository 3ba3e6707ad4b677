// Gigabytes a second of CRC-32 on one core, beside a plain loop over one table. The best way must be at least 30 times
// as fast.
#include "kernel/crc.h"

#include <array>
#include <cstdio>

#include "bench.h"

static std::uint32_t plainLoop(std::uint32_t crc, const std::byte* data, std::size_t size)
{
    // The table is built once, on the first call. Entry 1 starts as 0x01000000, reaches 0x80000000
    // after seven shifts, and the eighth pushes the bit out and leaves 0x04C11DB7.
    static const auto table = [] {
        std::array<std::uint32_t, 256> result;
        for (std::uint32_t byte = 0; byte < 256; byte++) {
            result[byte] = byte << 24;
            for (int bit = 0; bit < 8; bit++) result[byte] = result[byte] << 1 ^ (result[byte] >> 31 ? 0x04C11DB7 : 0);
        }
        return result;
    }();
    // The top byte of the sum, combined with the next byte of data, is always a valid index from 0
    // to 255.
    for (; size > 0; data++, size--) crc = crc << 8 ^ table[crc >> 24 ^ std::to_integer<std::uint32_t>(*data)];
    return crc;
}

static double gigabytesPerSecond(const CrcWay& way, const std::vector<std::byte>& data, std::size_t size,
                                 std::size_t total)
{
    // Being volatile, the sum must really be stored each round, so the compiler cannot drop the
    // work.
    volatile std::uint32_t crc = 0;
    const std::size_t rounds = total / size;
    const double seconds = medianSeconds(7, [&] {
        for (std::size_t round = 0; round < rounds; round++) crc = way.update(crc, data.data(), size);
    });
    // Only whole rounds count: 64 MiB in pieces of 200 bytes are 335,544 rounds, or 67,108,800
    // bytes.
    return static_cast<double>(rounds * size) / seconds / 1e9;
}

int main()
{
    std::vector<std::byte> data(64 << 20);
    std::uint32_t value = 1;
    for (std::byte& byte : data) byte = static_cast<std::byte>((value = value * 1664525 + 1013904223) >> 24);

    // The plain loop must come first, since its speed divides all others.
    std::vector<CrcWay> ways{{"one table", plainLoop}};
    ways.insert(ways.end(), crcWays().rbegin(), crcWays().rend());
    for (const std::size_t size : {data.size(), std::size_t{32768}, std::size_t{4096}, std::size_t{200}}) {
        std::printf("%zu bytes at a time\n", size);
        double plain = 0;
        for (const CrcWay& way : ways) {
            // The slow loop gets an eighth of the data, which shortens the wait without changing
            // what a rate means.
            const double speed = gigabytesPerSecond(way, data, size, way.update == plainLoop ? 64 << 20 : 512 << 20);
            if (way.update == plainLoop) plain = speed;
            std::printf("    %-16s %6.2f GB/s %6.1f times\n", way.name, speed, speed / plain);
        }
    }
}
