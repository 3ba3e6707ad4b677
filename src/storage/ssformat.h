// The data formats of storage pools. Files keep theirs wherever they go.
#pragma once

#include "storage/ss.h"

// Answers about them. The first one names the keyword that does not go with the format, or none: then it is the class.
inline constexpr SsRc ssBadForFormat = static_cast<SsRc>(336), ssNextNotNative = static_cast<SsRc>(337),
                      ssReclaimNotNative = static_cast<SsRc>(342), ssListedNotNative = static_cast<SsRc>(348);

inline bool ssIsNative(const StoragePool& pool) { return pool.format == 0 || pool.format == 2; } // not of NAS servers
inline bool ssHaveSameFormat(const StoragePool& one, const StoragePool& other)
{
    return ssIsNative(one) ? ssIsNative(other) : one.format == other.format;
}
