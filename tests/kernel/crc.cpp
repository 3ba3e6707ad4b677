/*
 * Compares crc32Update with a slow reference that handles one bit at a time, over many lengths and
 * starting offsets. The function neither presets nor complements the value, so callers who need
 * that do it themselves, and a long input can be summed in pieces.
 */
#include "kernel/crc.h"

static std::uint32_t bitByBit(std::uint32_t crc, std::span<const std::byte> data)
{
    for (const std::byte byte : data) {
        crc ^= std::to_integer<std::uint32_t>(byte) << 24;
        // The bit about to be shifted out decides whether the polynomial is applied.
        for (int bit = 0; bit < 8; bit++) crc = crc << 1 ^ (crc >> 31 ? 0x04C11DB7 : 0);
    }
    return crc;
}

TEST(Crc, GivesTheKnownAnswers)
{
    std::vector<std::byte> data(5000);
    std::uint32_t value = 1;
    for (std::byte& byte : data) byte = static_cast<std::byte>((value = value * 1664525 + 1013904223) >> 24);
    // The published check value of this polynomial.
    EXPECT_EQ(~crc32Update(~0u, std::as_bytes(std::span("123456789", 9))), 0xFC891918);
    // Offsets run from 0 to 6, so unaligned starts are covered too; no piece reaches beyond byte
    // 1104 of the 5000.
    for (std::size_t size = 0; size < 1100; size++) {
        const std::span<const std::byte> piece = std::span(data).subspan(size % 7, size);
        ASSERT_EQ(crc32Update(value, piece), bitByBit(value, piece)) << size;
    }
    EXPECT_EQ(crc32Update(0, data), bitByBit(0, data));
}

TEST(Crc, PiecesContinueOneAnother)
{
    std::vector<std::byte> data(1000);
    for (std::size_t i = 0; i < data.size(); i++) data[i] = static_cast<std::byte>(i * i);
    const std::span<const std::byte> all(data);
    EXPECT_EQ(crc32Update(crc32Update(0, all.first(333)), all.subspan(333)), crc32Update(0, all));
    EXPECT_EQ(crc32Update(7, {}), 7u);
}
