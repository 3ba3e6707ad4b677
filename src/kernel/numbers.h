// Small arithmetic that several components must do in the same way.
#pragma once

#include <cstdint>

inline double int64ToMB(std::uint64_t bytes) { return static_cast<double>(bytes) / 1048576; }

// The next number of a pseudo-random sequence, from 1 to 2147483646; it is also the next seed. Not for secrets.
inline std::int32_t randInt(std::int32_t& seed)
{
    return seed = static_cast<std::int32_t>(seed * std::int64_t{16807} % 2147483647);
}
