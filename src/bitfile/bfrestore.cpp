// From where lost bitfiles can be read. A copy pool has mostly the same bitfile; but when one of them was rebuilt in
// either pool, its files lie in other aggregates there.
#include "bitfile/bf_private.h"
#include "bitfile/bfcopy.h"

static bool liesOn(const BfVolumes& volumes, const BfCopy& copy)
{
    const std::vector<SsSegment>& segments = copy.stored.segments;
    return std::any_of(segments.begin(), segments.end(),
                       [&volumes](const SsSegment& segment) { return volumes.count(segment.volume) > 0; });
}

bool BfIsLost(const BfCopy& copy, const BfLost& lost) { return copy.isDamaged || liesOn(lost.volumes, copy); }

const BfCopy* BfPrimaryIn(const std::vector<BfCopy>& copies, std::int32_t pool)
{
    for (const BfCopy& copy : copies)
        if (copy.cluster.pool == pool && !copy.isCached) return &copy;
    return nullptr;
}

// ---- Good copies ---------------------------------------------------------------------------------------------------

namespace
{
struct Search {
    tmTxnDesc* const txn;
    const BfLost& lost;
    const BfUnreadable& without;

    bool isGood(const BfCopy& copy) const
    {
        const std::int32_t pool = copy.cluster.pool;
        return isAsked(copy) && !copy.isDamaged && without.count({pool, copy.id}) == 0;
    }
    bool isAsked(const BfCopy& copy) const;
    // bfNotFound: there is none; bfDamaged: none of them can be read.
    BfRc find(const std::vector<AggregatedFile>& places, BfCandidate& good) const;
    BfRc findFile(std::uint64_t id, BfCandidate& good) const;
};
} // namespace

bool bfCanReadVolume(tmTxnDesc* txn, std::uint32_t id)
{
    VolumeName name{id};
    VolumeStatus status;
    if (volumeNames.fetch(txn, name)) return false;
    PoolVolume volume{name.name};
    if (poolVolumes.fetch(txn, volume) || ssGetVolumeStatus(txn, volume, status)) return false;
    return status.state != VolumeState::offline && status.access <= VolumeAccess::readOnly;
}

bool Search::isAsked(const BfCopy& copy) const
{
    const std::int32_t pool = copy.cluster.pool;
    const std::vector<SsSegment>& segments = copy.stored.segments;
    if (lost.isOffsite)
        return std::all_of(segments.begin(), segments.end(),
                           [this](const SsSegment& segment) { return bfCanReadVolume(txn, segment.volume); });
    const PoolType type = lost.isInActivePools ? PoolType::activeData : PoolType::copy;
    if (lost.otherFormats.count(pool)) return false;
    return lost.copyPool ? pool == lost.copyPool : poolTypeOf(pool) == type;
}

BfRc Search::find(const std::vector<AggregatedFile>& places, BfCandidate& good) const
{
    std::vector<BfCandidate> found;
    BfRc answer = bfNotFound;
    if (const BfRc rc = bfFindCandidates(txn, places, found, false)) return rc;
    for (BfCandidate& one : found) {
        if (isAsked(one.copy)) answer = bfDamaged;
        if (!isGood(one.copy)) continue;
        good = std::move(one);
        return bfOk;
    }
    return answer;
}

BfRc Search::findFile(std::uint64_t id, BfCandidate& good) const
{
    int rc;
    std::vector<AggregatedFile> places;
    for (const AggregatedFile& place : aggregatedFiles.scan(txn, rc, std::uint32_t{0}, id))
        if (place.length) places.push_back(place); // else it was deleted there
    return rc ? bfTableRc(HERE, rc, DIAG_TB_FETCH, aggregatedFiles) : find(places, good);
}

// An active-data pool gives back what it is for. Older versions stay behind when their volume is lost.
static bool mayStayBehind(tmTxnDesc* txn, const BfCopy& copy, const BfLost& lost, const AggregatedFile& file)
{
    return lost.isInActivePools && liesOn(lost.volumes, copy) && !AfIsActive(txn, file.file);
}

BfRc BfFindParts(tmTxnDesc* txn, const BfCopy& copy, const BfLost& lost, const BfUnreadable& without,
                 std::vector<BfPart>& parts, std::vector<AggregatedFile>& files)
{
    BfCandidate good;
    const Search search{txn, lost, without};
    const BfRc whole = search.find({{0, copy.id, copy.id}}, good);
    if (!whole) parts.push_back({std::move(good.copy)});
    if (whole != bfDamaged && whole != bfNotFound) return whole;
    std::vector<AggregatedFile> all;
    if (const BfRc rc = bfReadAggregate(txn, copy.id, all)) return rc;
    for (const AggregatedFile& file : all) {
        const BfRc rc = search.findFile(file.file, good);
        if (rc == bfNotFound && mayStayBehind(txn, copy, lost, file)) continue;
        if (rc) return rc == bfNotFound ? bfDamaged : rc;
        files.push_back(file);
        const bool isSame = !parts.empty() && parts.back().copy.id == good.copy.id &&
                            parts.back().copy.cluster.pool == good.copy.cluster.pool;
        if (!isSame) parts.push_back({std::move(good.copy)});
        parts.back().ranges.push_back({good.place.offset, good.place.length});
    }
    return files.empty() ? bfDamaged : bfOk;
}

// ---- What a restore has to do --------------------------------------------------------------------------------------

static BfRc describeSources(tmTxnDesc* txn, const BfCopy& copy, const BfLost& lost, BfRestorable& found)
{
    std::vector<BfPart> parts;
    std::vector<AggregatedFile> files;
    const BfRc rc = BfFindParts(txn, copy, lost, {}, parts, files);
    if (rc) return rc == bfDamaged ? bfOk : rc;
    if (!files.empty()) found.files = static_cast<std::uint32_t>(files.size());
    for (const BfPart& part : parts)
        for (const SsSegment& segment : part.copy.stored.segments) found.sources.insert(segment.volume);
    const std::vector<SsSegment>& segments = parts.front().copy.stored.segments;
    if (!segments.empty())
        found.order = {segments[0].volume, (std::uint64_t{segments[0].start} << 32) + segments[0].offset, 0};
    return bfOk;
}

BfRc bfFindRestorable(tmTxnDesc* txn, std::int32_t pool, const BfLost& lost, std::uint64_t id, BfRestorable& found)
{
    found = {};
    std::vector<BfCopy> copies;
    if (const BfRc rc = bfFindCommitted(txn, id, copies, false)) return rc;
    const auto copy =
        std::find_if(copies.begin(), copies.end(), [pool](const BfCopy& one) { return one.cluster.pool == pool; });
    if (copy == copies.end() || !BfIsLost(*copy, lost)) return bfNotFound;
    Aggregate row{0, id, 0, 0, 1};
    if (const BfRc rc = bfFetch(txn, aggregates, row); rc && rc != bfNotFound) return rc;
    found.size = copy->stored.bytes;
    found.files = row.files;
    found.isCached = copy->isCached;
    for (const SsSegment& segment : copy->stored.segments) found.volumes.insert(segment.volume);
    return copy->isCached ? bfOk : describeSources(txn, *copy, lost, found);
}

BfRc bfFindDamaged(tmTxnDesc* txn, std::int32_t pool, std::vector<std::uint64_t>& bitfiles)
{
    for (const Table<DamagedCopy>* const table : {&damagedDiskCopies, &damagedSequentialCopies}) {
        int rc;
        for (const DamagedCopy& row : table->scan(txn, rc))
            if (row.pool == pool) bitfiles.push_back(row.id);
        if (rc) return bfTableRc(HERE, rc, DIAG_TB_FETCH, *table);
    }
    return bfOk;
}
