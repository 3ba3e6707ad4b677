// The data formats of storage pools.
#pragma once

#include "storage/ss.h"

// Answers for pools of different formats. ssBadForFormat: the class, or the keyword PoolRequest::fault, does not fit.
inline constexpr SsRc ssBadForFormat = static_cast<SsRc>(336), ssNextNotNative = static_cast<SsRc>(337),
                      ssReclaimNotNative = static_cast<SsRc>(342), ssListedNotNative = static_cast<SsRc>(348);

inline bool ssIsNative(const StoragePool& pool) { return pool.format == 0 || pool.format == 2; } // false: NAS formats
inline bool ssHaveSameFormat(const StoragePool& one, const StoragePool& other)
{
    return ssIsNative(one) ? ssIsNative(other) : one.format == other.format;
}
