// The columns of the catalogue. Their numbers are fixed: databases and storage agents rely on them.
#include "storage/sstables.h"

#include "kernel/bytes.h"

// Binds the catalogue's row structs to stored tables and converts numbers to attribute values and
// back. Each table has a name, the count of leading columns that form its key, and one field
// pointer per column. The position in that list is the column's number, so entries must not be
// moved or removed; a nullptr keeps the place of a column without a field. Numeric attributes are
// made by ssClassNumber() and read by ssNumberOf(), where the byte length tells the two widths
// apart. Pools and volumes each have one table by name and one by id.
const Table<StorageGlobals> storageGlobals{"SS.Globals",
                                           1,
                                           {&StorageGlobals::key, &StorageGlobals::nextClass, &StorageGlobals::nextPool,
                                            &StorageGlobals::nextVolume, &StorageGlobals::nextCopyPool,
                                            &StorageGlobals::nextActivePool, nullptr, nullptr}};

// The order here is that of the columns, not of the struct: canBeDeleted stands near the top of
// DeviceClass but is entry 37, right behind eight nullptr entries. A new field must not be
// squeezed in between existing entries, since all later ones would change their numbers.
const Table<DeviceClass> deviceClasses{"SS.Classes",
                                       1,
                                       {&DeviceClass::name,
                                        &DeviceClass::id,
                                        &DeviceClass::strategy,
                                        &DeviceClass::poolCount,
                                        &DeviceClass::first,
                                        &DeviceClass::deviceType,
                                        &DeviceClass::format,
                                        &DeviceClass::mountWaitMinutes,
                                        &DeviceClass::mountLimit,
                                        &DeviceClass::mountRetentionMinutes,
                                        &DeviceClass::expectedCapacity,
                                        &DeviceClass::maxCapacity,
                                        &DeviceClass::prefix,
                                        &DeviceClass::driveLetter,
                                        &DeviceClass::library,
                                        &DeviceClass::directory,
                                        &DeviceClass::isTwoSided,
                                        &DeviceClass::serverName,
                                        &DeviceClass::retryPeriod,
                                        &DeviceClass::retryInterval,
                                        &DeviceClass::isShared,
                                        &DeviceClass::isWorm,
                                        &DeviceClass::scaledCapacityPct,
                                        &DeviceClass::highAddress,
                                        &DeviceClass::minCapacity,
                                        nullptr,
                                        &DeviceClass::snaplock,
                                        &DeviceClass::driveEncryption,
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

// The 5 makes classId, server, library, destination and number the key together. So a class can
// have several directories for the same server, library and destination, told apart by `number`.
const Table<ClassDirectory> classDirectories{
    "DevClass.Dirs",
    5,
    {&ClassDirectory::classId, &ClassDirectory::server, &ClassDirectory::library, &ClassDirectory::destination,
     &ClassDirectory::number, &ClassDirectory::directory, &ClassDirectory::source, &ClassDirectory::sourceDirectory,
     nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr},
    1};

// Puts the number into little-endian order before copying its memory, so the stored bytes do not
// depend on the host: 300 as 32 bits becomes 44, 1, 0, 0. The argument's type decides the length,
// 4 or 8 bytes.
template <typename Number> static ClassAttribute bytesOf(Number number)
{
    number = bytes::little(number);
    return std::string(reinterpret_cast<const char*>(&number), sizeof number);
}

// A plain int converts equally well to both overloads and does not compile, so callers must choose
// the stored width by the argument's type.
ClassAttribute ssClassNumber(std::uint32_t number) { return bytesOf(number); }
ClassAttribute ssClassNumber(std::uint64_t number) { return bytesOf(number); }

// Decides by length alone, so a text of four or eight characters gives a number too. Use it only
// for attributes known to hold numbers. An unset attribute gives null.
std::optional<std::uint64_t> ssNumberOf(const ClassAttribute& attribute)
{
    if (attribute && attribute->size() == sizeof(std::uint32_t)) return le32(attribute->data());
    if (attribute && attribute->size() == sizeof(std::uint64_t)) return le64(attribute->data());
    return std::nullopt;
}

// Rows are found by the pool's name, while `next` and PoolVolume::pool hold ids. Going from an id
// to the row takes two steps: poolNames gives the name, then this table gives the row.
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

// A volume's row names its pool, and poolContents holds the same relation from the pool's side.
// Code that changes one has to keep the other in step.
const Table<PoolVolume> poolVolumes{"SS.Volume.Names",
                                    1,
                                    {&PoolVolume::name, &PoolVolume::id, &PoolVolume::pool, &PoolVolume::strategy,
                                     &PoolVolume::changed, &PoolVolume::changedBy}};

const Table<VolumeName> volumeNames{"SS.Volume.Ids", 1, {&VolumeName::id, &VolumeName::name}};
// Both columns belong to the key and there is no other data: the existence of a row says that the
// volume is in the pool.
const Table<PoolContent> poolContents{"SS.Pool.Contents", 2, {&PoolContent::pool, &PoolContent::volume}};

PoolType poolTypeOf(std::int32_t id)
{
    // The lowest id of a copy pool. -999,999 is still a copy pool; -1,000,000, where
    // StorageGlobals::nextActivePool starts, is active-data. An id of 0, which StoragePool::next
    // uses for none, would come out as copy, so callers must test for it first.
    static constexpr std::int32_t lastCopyPool = -999'999;
    return id > 0 ? PoolType::primary : id >= lastCopyPool ? PoolType::copy : PoolType::activeData;
}
