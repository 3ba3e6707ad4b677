// Lends volumes to storage agents. Data written by an agent counts only when the agent reports the bitfile's end.
#include "storage/sequential/aslfstore.h"

#include "storage/sequential/as_private.h"
#include "storage/spcpool.h"

// ---- Volumes -------------------------------------------------------------------------------------------------------

AsTxn& AsTxn::atAgent()
{
    static constexpr std::int32_t noPool = 0;
    std::unique_ptr<AsTxn>& part = copies[noPool];
    if (!part) part.reset(new AsTxn(txn, this));
    return *part;
}

// Lends a volume to the agent. The agent and this server never write to the same volume for one transaction, since
// neither knows where the other has stopped.
SsRc AsTxn::lendOutput(const StoragePool& pool, bool waits)
{
    written = nullptr;
    if (const SsRc rc = whole->closeOutputs()) return rc; // the agent may need the drive
    const DevClassPointer devClass = pvrFindDevClass(pool.classId);
    if (!devClass) return ssInternal;
    for (const auto& [id, one] : whole->volumes) passedOver.insert(id);
    SequentialVolume row;
    std::uint32_t busy = 0, awaited = 0;
    SsRc rc;
    while ((rc = asChooseVolume(txn, pool, *devClass, passedOver, row, busy, true)) == ssVolInUse && waits) {
        if (awaited) asUnclaim(txn, awaited);
        if (const SsRc failed = asAwaitOutput(txn, pool.id, busy)) return failed;
        awaited = busy;
    }
    if (awaited) asUnclaim(txn, awaited); // the chosen volume was claimed separately
    if (rc) return rc == ssVolInUse ? ssUnavailable : rc;
    if (volumes.empty()) ssGetTxnDesc(txn)->atEnd([this](bool) { release(); });
    written = &volumes.try_emplace(row.id, AsWritten{row}).first->second;
    written->claims++;
    written->mounts += asIsMountedAnew(row);
    whole->passedOver.insert(row.id);
    return ssOk;
}

AsWritten* AsTxn::findLent(std::uint32_t volume)
{
    const auto at = volumes.find(volume);
    return at == volumes.end() ? nullptr : &at->second;
}

void AsTxn::endLent()
{
    passedOver.insert(written->row.id);
    written = nullptr;
}

// ---- Begin ---------------------------------------------------------------------------------------------------------

AsAgentStore::AsAgentStore(TmTxnDesc* txn, const StoragePool& pool, std::uint64_t id)
    : txn(txn), pool(pool), part(asGetTxn(txn)->atAgent()), active(true, pool.id, id)
{
    ssGetTxnDesc(txn)->openStores++;
}
AsAgentStore::~AsAgentStore() = default;

// Reserves space in large steps, since examining all volumes of the pool for each small object would take too long.
static SsRc findRoom(AsTxn& part, std::int32_t pool, std::uint64_t unreported, std::uint64_t size, std::uint64_t& room)
{
    static constexpr std::uint64_t plenty = 64 << 20;
    room = std::max(size, plenty);
    if (part.expect(pool, unreported + room) == ssOk) return ssOk;
    room = size;
    return part.expect(pool, unreported + room);
}

SsRc AsAgentStore::open(TmTxnDesc* txn, std::int32_t id, std::uint64_t bitfile, std::uint64_t size,
                        std::unique_ptr<AsAgentStore>& store, std::span<const AgentVolume> sources)
{
    AsTxn* const whole = asGetTxn(txn);
    if (!whole) return ssNoMemory;
    for (const AgentVolume& volume : sources) whole->atAgent().passOver(volume.id);
    StoragePool pool;
    std::uint64_t room = 0;
    if (const SsRc rc = ssFindWritablePool(txn, id, ssStoredSize(size), pool)) return rc;
    const SsRc rc = findRoom(whole->atAgent(), id, 0, ssStoredSize(size), room);
    if (rc && (rc != ssVolInUse || whole->hasVolumes())) return rc; // else the agent waits for a volume
    if (!whole->mountPoint.take()) return ssMountRefused;
    store.reset(new AsAgentStore(txn, pool, bitfile));
    store->room = room - ssStoredSize(size);
    store->unreported = ssStoredSize(size);
    return ssOk;
}

SsRc AsAgentStore::expect(std::uint64_t size)
{
    const std::uint64_t wanted = ssStoredSize(size);
    if (wanted > room)
        if (const SsRc rc = findRoom(part, pool.id, unreported, wanted, room)) return rc;
    room -= wanted;
    unreported += wanted;
    return ssOk;
}

// ---- Requests and reports of a writing agent -----------------------------------------------------------------------

static const PvrTypeRow* typeOf(const SequentialVolume& row)
{
    const DevClassPointer devClass = pvrFindDevClass(row.classId);
    return devClass ? pvrTypeOf(*devClass) : nullptr;
}

// Describes a volume for the agent. The capacity includes holes, since the agent counts every block as a full one.
static AgentVolume describe(const SequentialVolume& row, const StoragePool& pool)
{
    const DevClassPointer devClass = pvrFindDevClass(row.classId);
    return {.id = row.id,
            .name = row.name,
            .pool = static_cast<std::uint32_t>(row.pool),
            .poolName = pool.name,
            .classId = row.classId,
            .className = devClass ? devClass->name : std::string(),
            .position = row.position.value_or(""),
            .nextSegment = row.nextSegment,
            .isEmpty = !row.position,
            .capacity = devClass ? asCapacityOf(row, *devClass) + asExtentOf(row, *devClass).holes : row.capacity,
            .isNewScratch = row.name.empty(),
            .attributes = row.attributes.value_or("")};
}

std::uint32_t AsAgentStore::current() const
{
    const AsWritten* const now = part.lentNow();
    return now && now->row.pool == pool.id && asFitsCluster(txn, now->row) ? now->row.id : 0;
}

// Lends the next volume. An empty file first gets the block by which the agent identifies the volume.
SsRc AsAgentStore::lend(bool waits, AgentVolume& volume)
{
    if (const SsRc rc = part.lendOutput(pool, waits)) return rc;
    const SequentialVolume& row = part.lentNow()->row;
    if (const PvrTypeRow* const type = typeOf(row); type && type->claim && !row.position && !row.name.empty())
        type->claim(row.name, row.id);
    volume = describe(row, pool);
    return ssOk;
}

SsRc AsAgentStore::noteNew(const AgentVolume& told)
{
    SequentialVolume& row = part.findLent(told.id)->row;
    if (row.position) return ssOk;
    if (told.capacity) row.capacity = told.capacity;
    if (!told.attributes.empty()) row.attributes = told.attributes;
    if (!row.name.empty()) return ssOk;
    if (told.name.empty()) return ssInternal;
    row.name = told.name;
    if (const SsRc rc = asAddScratch(txn, pool, row)) {
        row.name.clear();
        return rc;
    }
    asTellOutput(txn, pool, row);
    return ssOk;
}

SsRc AsAgentStore::noteOpened(const AgentVolume& volume, PvrRc failure)
{
    const AsWritten* const now = part.lentNow();
    if (!now || now->row.id != volume.id) return ssVolInUse;
    const DevClassPointer devClass = pvrFindDevClass(now->row.classId);
    if (failure == pvrNoVolume && now->row.name.empty() && devClass) asNoteNoScratch(*devClass);
    const SsRc rc = failure ? ssOk : noteNew(volume);
    if (failure || rc) part.endLent();
    // Asked now, since the volume can leave its drive before the agent reports the parts.
    if (!failure && !rc) part.findLent(volume.id)->writer = asWriterNow(now->row);
    return rc;
}

static bool canBePosition(std::string_view position)
{
    constexpr std::size_t longest = 48; // fixed: stored
    return !position.empty() && position.size() <= longest;
}

// Takes the place of the next block from the agent's report, but only for devices whose places cannot be calculated.
static bool takePosition(SequentialVolume& row, std::string_view position)
{
    const PvrTypeRow* const type = typeOf(row);
    if (!type) return false;
    if (type->move) return true;
    if (!canBePosition(position)) return false;
    row.position = position;
    return true;
}

SsRc AsAgentStore::noteFull(std::uint32_t volume, std::string_view position)
{
    const AsWritten* const now = part.lentNow();
    if (!now || now->row.id != volume) return ssVolInUse;
    SequentialVolume& row = part.findLent(volume)->row;
    row.status = AsStatus::full;
    part.endLent();
    return takePosition(row, position) ? ssOk : ssInternal;
}

void AsAgentStore::noteError()
{
    if (const AsWritten* const now = part.lentNow()) asNoteError(now->row.id, VolumeAccess::readOnly);
}

// ---- The end -------------------------------------------------------------------------------------------------------

// Whether an agent's report of a part can be true.
static bool fits(const AgentSegment& told, SequentialVolume& row)
{
    static const std::uint32_t frameSize = ssGetFrameSize(SsFormat::blocks256K);
    const PvrTypeRow* const type = typeOf(row);
    if (!type || told.start != row.nextSegment || told.offset || !told.size || !canBePosition(told.position))
        return false;
    if (!type->move) return true;
    const std::uint64_t capacity = asCapacityOf(row, *pvrFindDevClass(row.classId));
    const bool isTape = type->readLabel; // its capacity and first place are only known from the tape
    if (!isTape && told.size > capacity - std::min(capacity, row.written)) return false;
    if (isTape && !row.position) row.position = told.position;
    const std::string begin = type->move(row.position.value_or(""), 0);
    const std::uint64_t blocks = (told.size - 1) / frameSize + 1;
    row.position = type->move(begin, static_cast<std::int64_t>(blocks));
    return told.position == begin;
}

SsRc AsAgentStore::take(const AgentSegment& told, SsStored& stored)
{
    AsWritten* const volume = part.findLent(told.volume);
    if (!volume || volume->row.pool != pool.id || !fits(told, volume->row)) return ssInternal;
    volume->row.nextSegment++;
    volume->row.written += told.size;
    volume->added += told.size;
    volume->flushed = volume->added;
    if (const SsRc rc = ssLockSegment(txn, told.volume, told.start, told.offset)) return rc;
    const SequentialSegment segment{told.volume, told.start, told.offset, told.position, told.size, volume->writer};
    if (const SsRc rc = ssInsert(txn, sequentialSegments, segment)) return rc;
    stored.segments.push_back({pool.id, told.volume, told.start, told.offset, told.size});
    return ssOk;
}

SsRc AsAgentStore::close(std::span<const AgentSegment> parts, std::string_view position, std::uint64_t bytes,
                         SsStored& stored)
{
    stored = {SsFormat::blocks256K, {}, bytes};
    for (const AgentSegment& told : parts)
        if (const SsRc rc = take(told, stored)) return rc;
    AsWritten* const last = parts.empty() ? nullptr : part.findLent(parts.back().volume);
    if (!last || ssStoredToDataSize(stored) != bytes || !takePosition(last->row, position)) return ssInternal;
    SsTxn* const joined = ssGetTxnDesc(txn);
    joined->atEnd(
        [name = pool.name, bytes](bool) { spcStgCheckTrigger(name, bytes); }); // only then the pool has the data
    joined->openStores--;
    part.endExpected();
    return ssOk;
}
