// Small arithmetic that several components must do alike.
#pragma once

#include <cstdint>

inline double Int64ToMB(std::uint64_t bytes) { return static_cast<double>(bytes) / 1048576; }

// The next value of a pseudo-random row from 1 to 2147483646; it is the seed of the one after it. Start with any number
// of that range. For spreading work, not for secrets.
inline std::int32_t RandInt(std::int32_t& seed)
{
    return seed = static_cast<std::int32_t>(seed * std::int64_t{16807} % 2147483647);
}
