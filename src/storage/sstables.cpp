// The columns of the catalogue. Their numbers are fixed: databases and storage agents rely on them.
#include "storage/sstables.h"

const Table<StorageGlobals> storageGlobals{"SS.Globals",
                                           1,
                                           {&StorageGlobals::key, &StorageGlobals::nextClass, &StorageGlobals::nextPool,
                                            &StorageGlobals::nextVolume, &StorageGlobals::nextCopyPool,
                                            &StorageGlobals::nextActivePool, nullptr, nullptr}};

// The columns 4 to 35 are attributes of classes with drives or directories.
const Table<DeviceClass> deviceClasses{"SS.Classes",
                                       1,
                                       {&DeviceClass::name,
                                        &DeviceClass::id,
                                        &DeviceClass::strategy,
                                        &DeviceClass::poolCount,
                                        nullptr,
                                        nullptr,
                                        nullptr,
                                        nullptr,
                                        nullptr,
                                        nullptr,
                                        nullptr,
                                        nullptr,
                                        nullptr,
                                        nullptr,
                                        nullptr,
                                        nullptr,
                                        nullptr,
                                        nullptr,
                                        nullptr,
                                        nullptr,
                                        nullptr,
                                        nullptr,
                                        nullptr,
                                        nullptr,
                                        nullptr,
                                        nullptr,
                                        nullptr,
                                        nullptr,
                                        nullptr,
                                        nullptr,
                                        nullptr,
                                        nullptr,
                                        nullptr,
                                        nullptr,
                                        nullptr,
                                        nullptr,
                                        &DeviceClass::canBeDeleted,
                                        &DeviceClass::canBeChanged,
                                        &DeviceClass::changed,
                                        &DeviceClass::changedBy,
                                        nullptr,
                                        nullptr,
                                        nullptr,
                                        nullptr}};

const Table<StoragePool> storagePools{"SS.Pools",
                                      1,
                                      {&StoragePool::name,
                                       &StoragePool::id,
                                       &StoragePool::strategy,
                                       &StoragePool::classId,
                                       &StoragePool::next,
                                       &StoragePool::highMig,
                                       &StoragePool::lowMig,
                                       &StoragePool::access,
                                       &StoragePool::description,
                                       &StoragePool::maxSize,
                                       &StoragePool::caches,
                                       &StoragePool::collocation,
                                       &StoragePool::reclaimPct,
                                       &StoragePool::maxScratch,
                                       &StoragePool::changed,
                                       &StoragePool::changedBy,
                                       &StoragePool::migrationProcesses,
                                       &StoragePool::reuseDelayDays,
                                       &StoragePool::overflowLocation,
                                       &StoragePool::reclaimPool,
                                       &StoragePool::migrationDelayDays,
                                       &StoragePool::migrationContinues,
                                       &StoragePool::format,
                                       &StoragePool::copyPools,
                                       &StoragePool::copyContinues,
                                       &StoragePool::hasCrc,
                                       &StoragePool::verifies,
                                       &StoragePool::reclaimProcesses,
                                       &StoragePool::offsiteReclaimLimit,
                                       &StoragePool::reclamationType,
                                       &StoragePool::shredCount,
                                       nullptr,
                                       nullptr}};

const Table<PoolName> poolNames{"SS.Pool.Ids", 1, {&PoolName::id, &PoolName::name}};

const Table<PoolVolume> poolVolumes{"SS.Volume.Names",
                                    1,
                                    {&PoolVolume::name, &PoolVolume::id, &PoolVolume::pool, &PoolVolume::strategy,
                                     &PoolVolume::changed, &PoolVolume::changedBy}};

const Table<VolumeName> volumeNames{"SS.Volume.Ids", 1, {&VolumeName::id, &VolumeName::name}};
const Table<PoolContent> poolContents{"SS.Pool.Contents", 2, {&PoolContent::pool, &PoolContent::volume}};

PoolType poolTypeOf(std::int32_t id)
{
    static constexpr std::int32_t lastCopyPool = -999'999;
    return id > 0 ? PoolType::primary : id >= lastCopyPool ? PoolType::copy : PoolType::activeData;
}
