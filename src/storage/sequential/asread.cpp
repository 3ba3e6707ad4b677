// Reading from sequential volumes. File volumes can be read by several transactions at once.
#include <deque>

#include "device/mms/mms.h"
#include "messages/storage.h"
#include "output/oncepersession.h"
#include "platform/clock.h"
#include "platform/point.h"
#include "storage/sequential/as_private.h"
#include "storage/sequential/asshared.h"
#include "storage/ssbackground.h"

static constexpr std::size_t blocksAtOnce = 4;
static constexpr std::uint64_t quickNs = 100'000; // faster reads come from the system's cache

namespace
{
class AsInput final : public SsInput
{
public:
    explicit AsInput(TmTxnDesc* txn) : txn(txn) {}
    ~AsInput() override { close(); }
    SsRc open(const SsSegment& segment) override;
    SsRc skipFrames(std::uint64_t count, std::uint32_t size) override;
    SsRc read(std::span<const std::byte>& data) override;

private:
    struct Block {
        SsBuffer buffer{};
        std::size_t size = 0;       // with its header
        std::uint64_t transfer = 0; // 0: the block has been read
        int rc = pvrOk;
        Sum sum{};

        std::span<const std::byte> data() const { return {buffer.bytes.get() + pvrBlockHeader, size - pvrBlockHeader}; }
    };
    SsRc takeVolume(const SequentialVolume& row, const DevClassPointer& devClass, PvrMountPoint& mountPoint,
                    const std::string& pool);
    SsRc openVolume(std::uint32_t id);
    void close();
    void readAhead();
    SsRc readAgain(std::span<const std::byte>& data);

    TmTxnDesc* const txn;
    std::unique_ptr<PvrVolume> volume;
    std::uint32_t volumeId = 0;
    bool isAlone = false; // the transaction has claimed the volume
    std::optional<AsUsed> use;
    SsSegment place{};        // the open segment
    std::uint64_t passed = 0; // frames of the segment that were delivered or skipped
    bool mayReadAgain = false;
    std::uint64_t left = 0; // bytes of frames whose reading has not begun

    std::deque<Block> ahead;
    Block current{{nullptr}}; // the block whose data the caller has
    std::size_t wanted = 1;   // blocks to read ahead
    bool isQuick = false;
    SsBackground transfers; // declared last: must end before the buffers are freed
};
} // namespace

std::unique_ptr<SsInput> asRetrieve(TmTxnDesc* txn) { return std::make_unique<AsInput>(txn); }

void AsInput::close()
{
    transfers.awaitAll();
    ahead.clear();
    volume.reset();
    use.reset();
    if (std::exchange(isAlone, false)) asUnclaim(txn, volumeId);
}

static SsRc checkAccess(const SequentialVolume& row)
{
    if (row.access == VolumeAccess::readWrite || row.access == VolumeAccess::readOnly) return ssOk;
    if (!outIsFirstReport(row.name)) return ssUnavailable;
    switch (row.access) {
    case VolumeAccess::unavailable:
        outMsgf(SS_VOLREAD_DENIED_UNAV, row.name);
        break;
    case VolumeAccess::offsite:
        outMsgf(SS_VOLREAD_DENIED_OFFSITE, row.name);
        break;
    case VolumeAccess::destroyed:
        outMsgf(SS_VOLREAD_DENIED_DESTROYED, row.name);
        break;
    default:
        break;
    }
    return ssUnavailable;
}

// Records the date and a new mount. The date alone is updated only once a day, since each update costs a commit.
void asNoteRead(const SequentialVolume& seen)
{
    const Date now = localDate();
    const bool isMounted = asIsMountedAnew(seen);
    if (!isMounted && seen.lastRead && daysBetween(now, std::min(now, *seen.lastRead)) == 0) return;
    TmTxn txn(HERE);
    SequentialVolume row{seen.id};
    if (asLockVolume(txn, row, LockMode::exclusive) != ssOk) return;
    row.lastRead = now;
    asCountMounts(row, isMounted);
    using V = SequentialVolume;
    if (sequentialVolumes.update(txn, row, &V::lastRead, &V::timesMounted, &V::location, &V::mediaDate,
                                 &V::mediaState) != tbOk ||
        txn.end() != tmOk)
        outDiagf(HERE, "That volume %s has been read could not be kept.", row.name.c_str());
}

// Whether several readers can have the volume open: a tape would be wound back and forth.
static bool canBeShared(const DevClass& devClass)
{
    const PvrTypeRow* const type = pvrTypeOf(devClass);
    return !type || !type->readLabel;
}

// Gets a mount point, and claims a volume that cannot be shared. While this routine waits, it holds neither.
SsRc AsInput::takeVolume(const SequentialVolume& row, const DevClassPointer& devClass, PvrMountPoint& mountPoint,
                         const std::string& pool)
{
    const PvrRank rank = pvrRankOf(PvrMode::read);
    for (const bool isShared = canBeShared(*devClass);;) {
        if (!isShared && asClaim(txn, row.id, false) != ssOk) {
            mountPoint.release();
            if (const SsRc rc = asAwaitVolume(txn, row.pool, row.id, PvrMode::read)) return rc;
        }
        isAlone = !isShared;
        if (mountPoint) return ssOk;
        PvrRc rc = mountPoint.acquire(devClass, rank, isShared, row.name, pool);
        if (rc != pvrNoMountPoint || isShared) return asMapRc(rc);
        asUnclaim(txn, row.id);
        isAlone = false;
        if ((rc = mountPoint.acquire(devClass, rank, true, row.name, pool))) return asMapRc(rc);
    }
}

SsRc AsInput::openVolume(std::uint32_t id)
{
    if (volume && volumeId == id) return ssOk;
    close();
    SequentialVolume row{id};
    if (const SsRc rc = ssFetch(txn, sequentialVolumes, row, ssSegmentMoved)) return rc;
    if (const SsRc rc = checkAccess(row)) return rc;
    const DevClassPointer devClass = pvrFindDevClass(row.classId);
    if (!devClass) return ssInternal;
    PvrMountPoint mountPoint;
    PvrRequest request{row.name, id};
    request.pool = ssPoolName(txn, row.pool);
    volumeId = id;
    if (const SsRc rc = takeVolume(row, devClass, mountPoint, request.pool)) return rc;
    if (const SsRc rc = ssFetch(txn, sequentialVolumes, row, ssSegmentMoved)) return rc; // it may have gone meanwhile
    if (const SsRc rc = checkAccess(row)) return rc; // others may have waited for it in vain
    request.attributes = row.attributes.value_or("");
    (void)POINT("as.read.opens");
    if (const PvrRc rc = pvrOpen(std::move(mountPoint), request, volume)) {
        if (const SsRc gone = ssFetch(txn, sequentialVolumes, row, ssSegmentMoved)) return gone; // just now
        if (rc == pvrNoVolume) asNoteError(id, VolumeAccess::unavailable, &SequentialVolume::readErrors);
        return asMapRc(rc);
    }
    use.emplace(AsUse{id, row.name, row.pool, request.pool});
    asNoteRead(row);
    return ssOk;
}

SsRc AsInput::open(const SsSegment& segment)
{
    SequentialSegment row{segment.volume, segment.start, segment.offset};
    if (const SsRc rc = ssFetch(txn, sequentialSegments, row, ssSegmentMoved)) return rc;
    if (row.size != segment.size) return ssSegmentMoved;
    if (const SsRc rc = openVolume(segment.volume)) return rc;
    place = segment;
    passed = 0;
    mayReadAgain = true;
    left = row.size;
    return asMapRc(volume->seek(row.position));
}

SsRc AsInput::skipFrames(std::uint64_t count, std::uint32_t size)
{
    if (count * size > left) return ssDamaged;
    left -= count * size;
    passed += count;
    return asMapRc(volume->skip(count));
}

// Begins to read the next blocks. The reading thread only uses the volume object, not the transaction.
void AsInput::readAhead()
{
    while (left > 0 && ahead.size() < wanted) {
        Block block = current.buffer.bytes ? std::move(current) : Block{};
        const std::size_t length = std::min<std::uint64_t>(pvrBlockSize - pvrBlockHeader, left);
        block.size = pvrBlockHeader + length;
        left -= length;
        ahead.push_back(std::move(block));
        const auto get = [&from = *volume, &to = ahead.back()] {
            const PvrRc rc = from.read({to.buffer.bytes.get(), to.size});
            to.sum = rc ? Sum{} : sumOf(to.data());
            return rc;
        };
        if (wanted > 1) {
            ahead.back().transfer = transfers.begin(get);
            continue;
        }
        const std::uint64_t since = clockMonotonicNs();
        ahead.back().rc = get();
        isQuick = clockMonotonicNs() - since < quickNs;
    }
    if (!isQuick) wanted = std::min(wanted * 2, blocksAtOnce);
}

// After a drive error the volume is mounted and read once more.
SsRc AsInput::readAgain(std::span<const std::byte>& data)
{
    const SsSegment from = place;
    const std::uint64_t count = passed;
    close();
    if (const SsRc rc = open(from)) return rc;
    if (const SsRc rc = skipFrames(count, pvrBlockSize - pvrBlockHeader)) return rc;
    mayReadAgain = false;
    return read(data);
}

SsRc AsInput::read(std::span<const std::byte>& data)
{
    data = {};
    readAhead();
    if (ahead.empty()) return ssOk;
    if (const std::uint64_t transfer = ahead.front().transfer) ahead.front().rc = transfers.await(transfer);
    current = std::move(ahead.front());
    ahead.pop_front();
    if (current.rc == pvrUnreachable && mayReadAgain && volume->drive && *volume->drive) return readAgain(data);
    if (current.rc) {
        if (current.rc != pvrUnreachable) asNoteReadError(volumeId);
        return asMapRc(static_cast<PvrRc>(current.rc));
    }
    passed++;
    sum = current.sum;
    data = current.data();
    return ssOk;
}
