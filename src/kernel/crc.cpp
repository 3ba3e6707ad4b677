#include "kernel/crc.h"

#include <isa-l/crc.h>

#ifdef __clang__
#pragma comment(lib, "isal") // programs can link this object file without naming the library
#endif

// The library inverts the checksum before and after its work, which the two "~" undo.
std::uint32_t crc32Update(std::uint32_t crc, std::span<const std::byte> data)
{
    return ~crc32_ieee(~crc, reinterpret_cast<const unsigned char*>(data.data()), data.size());
}
