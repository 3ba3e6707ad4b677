/*
 * Turns block headers and volume attributes into big-endian records with fixed offsets, and back.
 */
#include "device/pvrblock.h"

#include "kernel/bytes.h"

static constexpr std::uint32_t mark = 0x5A4D4E50, version = 5;

void pvrPutBlock(std::byte* at, const PvrBlock& block)
{
    // Bytes 20, 21, 24 to 31 and 36 to 47 belong to no field and stay zero.
    std::memset(at, 0, pvrBlockHeader);
    putBe32(at, mark);
    putBe32(at + 4, version);
    putBe32(at + 8, block.volume);
    putBe32(at + 12, block.number);
    putBe32(at + 16, block.bytes);
    putBe16(at + 22, block.home);
    putBe32(at + 32, block.server);
}

bool pvrReadBlock(const std::byte* at, PvrBlock& block)
{
    // The fields are filled in even if the result is false, so a caller must test the result
    // first.
    block = {be32(at + 8), be32(at + 12), be32(at + 16), be16(at + 22), be32(at + 32)};
    return be32(at) == mark && be32(at + 4) == version;
}

std::string pvrAttributesOf(std::uint32_t format, std::uint32_t headers, std::uint32_t scalePercent)
{
    std::string record(pvrAttributesSize, '\0');
    putBe32(record.data(), 5);
    putBe32(record.data() + 4, format);
    putBe32(record.data() + 8, pvrBlockSize);
    putBe32(record.data() + 24, headers);
    putBe32(record.data() + 32, 3);
    putBe32(record.data() + 36, scalePercent);
    return record;
}

std::uint32_t pvrFormatOf(std::string_view attributes)
{
    // A record that is too short gives 0, as does a stored format of 0.
    return attributes.size() < pvrAttributesSize ? 0 : be32(attributes.data() + 4);
}
