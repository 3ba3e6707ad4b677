// The data formats of storage pools. Files keep theirs wherever they go.
#pragma once

#include "storage/sstables.h"

inline bool ssIsNative(const StoragePool& pool) { return pool.format == 0 || pool.format == 2; } // not of NAS servers
inline bool ssHaveSameFormat(const StoragePool& one, const StoragePool& other)
{
    return ssIsNative(one) ? ssIsNative(other) : one.format == other.format;
}
