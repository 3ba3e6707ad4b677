// Declarations shared by the storage services and the two strategies: disk volumes, and sequential ones.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "output/outmsg.h"
#include "platform/mutex.h"
#include "storage/ss.h"
#include "storage/sstransfer.h"

// ---- The storage in a transaction ----------------------------------------------------------------------------------

struct SsStrategyTxn {
    virtual ~SsStrategyTxn() = default;
    virtual void beginForce() {} // starts flushing the data written so far
    virtual bool prepare() = 0;  // flushes all data; false: the transaction must not commit
    virtual void stop() {}       // no more writing: the transaction is aborted
};

// The storage's participant in a transaction. Changes of volumes in memory are made after the commit.
class SsTxn final : public TmParticipant
{
public:
    using AtEnd = std::function<void(bool aborts)>;
    // Registers work for the transaction's end, done in order after a commit, in reverse order after an abort.
    void atEnd(AtEnd work) { works.push_back(std::move(work)); }

    TmVote prepare(TmTxnDesc* txn) override;
    void end(TmTxnDesc* txn, bool aborts) override;
    void beforeAbort(TmTxnDesc* txn) override;

    int openStores = 0;                           // unclosed and failed stores, which prevent the commit
    std::unique_ptr<class SsOutput> lastOutput{}; // kept after closeLater() for the next object
    std::uint16_t archiveDays = 0;
    std::unique_ptr<SsStrategyTxn> disk, sequential;

private:
    std::vector<AtEnd> works;
};
SsTxn* ssGetTxnDesc(TmTxnDesc* txn); // null: no memory

// ---- Locks ---------------------------------------------------------------------------------------------------------

// Locks until the transaction ends. Can fail with ssLockConflict.
[[nodiscard]] SsRc ssLock(TmTxnDesc* txn, LockType lock, LockMode mode, std::string_view name = {});
// Locks a segment that is stored or freed. Repairs skip it.
[[nodiscard]] SsRc ssLockSegment(TmTxnDesc* txn, std::uint32_t volume, std::uint32_t start, std::uint32_t offset,
                                 bool waits = true);
// Locks the volume as a whole for an audit. False: a running transaction has stored or freed segments on it.
[[nodiscard]] bool ssLockAllSegments(TmTxnDesc* txn, std::uint32_t volume);

bool ssIsLeased(std::uint32_t volume); // by a process other than an audit

// ---- Tables --------------------------------------------------------------------------------------------------------

// Reports a failed table operation and gives the matching answer.
[[nodiscard]] SsRc ssTableRc(SourceLine place, TbRc rc);

template <typename Row> [[nodiscard]] SsRc ssInsert(TmTxnDesc* txn, const Table<Row>& table, const Row& row)
{
    return ssTableRc(HERE, table.insert(txn, row));
}
template <typename Row> [[nodiscard]] SsRc ssRemove(TmTxnDesc* txn, const Table<Row>& table, const Row& row)
{
    return ssTableRc(HERE, table.remove(txn, row));
}
template <typename Row> [[nodiscard]] SsRc ssReplace(TmTxnDesc* txn, const Table<Row>& table, const Row& row)
{
    return ssTableRc(HERE, table.replace(txn, row));
}
template <typename Row> [[nodiscard]] SsRc ssFetch(TmTxnDesc* txn, const Table<Row>& table, Row& row, SsRc missing)
{
    const TbRc rc = table.fetch(txn, row);
    return rc == tbNotFound ? missing : ssTableRc(HERE, rc);
}

// ---- Retention -----------------------------------------------------------------------------------------------------

// Checks the retention of a new pool: all pools of a device class have it, or none.
[[nodiscard]] SsRc ssCheckReclaimType(TmTxnDesc* txn, PoolRequest& request); // ssOtherReclamation, ssBadForClass
struct ClassDefinition;
// Reports directories that are not write-once if the class has pools with retention. ssBadForClass: a check failed.
[[nodiscard]] SsRc ssCheckKeptDirectories(TmTxnDesc* txn, const ClassDefinition& devClass);

// ---- Ids -----------------------------------------------------------------------------------------------------------

// Assign new ids. Ids are never reused, even if the caller's transaction aborts.
[[nodiscard]] SsRc ssAssignClassId(std::uint32_t& id);
[[nodiscard]] SsRc ssAssignPoolId(PoolType type, std::int32_t& id);
[[nodiscard]] SsRc ssAssignVolId(std::uint32_t& id);

// ---- Transfers -----------------------------------------------------------------------------------------------------

struct SsBuffer { // one frame with its block header, aligned for direct disk access
    struct Free {
        void operator()(std::byte* at) const { giveBack(at); }
    };
    std::unique_ptr<std::byte[], Free> bytes{take()};

private:
    static std::byte* take();
    static void giveBack(std::byte* at);
};

class SsOutput // writes frames to a pool
{
public:
    virtual ~SsOutput() = default;
    virtual std::byte* buffer() // for the next frame
    {
        if (!own) own.emplace();
        return own->bytes.get();
    }
    // Writes a frame of blocks256K. The caller leaves room for the block header before it, and zeros to the page's end.
    [[nodiscard]] virtual SsRc write(std::span<std::byte> block) = 0;
    // Starts flushing, so that several outputs do it in parallel.
    [[nodiscard]] virtual SsRc flush() { return ssOk; }
    [[nodiscard]] virtual SsRc expect(std::uint64_t bytes) = 0; // finds space for further bytes; ssNoSpace
    [[nodiscard]] virtual SsRc finish(std::vector<SsSegment>& segments) = 0;
    // Like finish(), but may fill in the segments only in end(). Until then the output can take other objects.
    [[nodiscard]] virtual SsRc finishLater(std::vector<SsSegment>& segments) { return finish(segments); }
    virtual bool goesOn(std::int32_t /*pool*/, std::uint64_t /*size*/) const { return false; }
    [[nodiscard]] virtual SsRc end() { return ssOk; }
    virtual bool canUndo() const { return false; } // the transaction can continue if the output is dropped

private:
    std::optional<SsBuffer> own{};
};

class SsInput // reads one segment after the other
{
public:
    virtual ~SsInput() = default;
    [[nodiscard]] virtual SsRc open(const SsSegment& segment) = 0; // ssSegmentMoved, ssUnavailable
    [[nodiscard]] virtual SsRc skipFrames(std::uint64_t count, std::uint32_t frameSize) = 0;
    // The next bytes, valid until the next call; empty at the end of the segment.
    [[nodiscard]] virtual SsRc read(std::span<const std::byte>& data) = 0;

    // The checksum and size of the data in the frame that read() returned. `bytes` is 0 if the checksum is not known.
    struct Sum {
        std::uint32_t bytes = 0, crc = 0;
    };
    Sum sum{};

protected:
    static Sum sumOf(std::span<const std::byte> data);
};

std::uint64_t ssStoredSize(std::uint64_t size); // the size of this much data in frames
[[nodiscard]] SsRc ssFindWritablePool(TmTxnDesc* txn, std::int32_t id, std::uint64_t size, StoragePool& pool);

// ---- Strategies ----------------------------------------------------------------------------------------------------

struct StrategyRow {
    Strategy strategy;
    std::string (*fullName)(const StoragePool& pool, const std::string& volume); // of a volume to be defined
    SsRc (*defineVolume)(TmTxnDesc* txn, const PoolVolume& volume, const VolumeRequest& request);
    SsRc (*deleteVolume)(TmTxnDesc* txn, const PoolVolume& volume);
    SsRc (*update)(TmTxnDesc* txn, const PoolVolume& volume, const VolumeChange& change);
    SsRc (*describeVolume)(TmTxnDesc* txn, const PoolVolume& volume, VolumeStatus& status);
    SsRc (*describePool)(TmTxnDesc* txn, std::int32_t pool, SpaceStatus& status);
    // Reserves space for `size` bytes of frames; ssNoSpace, ssVolInUse.
    SsRc (*store)(TmTxnDesc* txn, std::int32_t pool, std::uint64_t size, const SsWish& wish,
                  std::unique_ptr<SsOutput>& output);
    std::unique_ptr<SsInput> (*retrieve)(TmTxnDesc* txn);
    SsRc (*dealloc)(TmTxnDesc* txn, const SsSegment& segment);
};
const StrategyRow* ssStrategy(Strategy strategy); // null: not supported
extern const StrategyRow dsStrategy, asStrategy;
extern SsFreeCachedSpace ssFreeCachedSpace; // null: not set

// ---- Volumes -------------------------------------------------------------------------------------------------------

[[nodiscard]] SsRc ssAddVolume(TmTxnDesc* txn, const PoolVolume& volume);
// At most 100, since the figures may be outdated.
inline double ssPercent(double part, double whole) { return whole <= 0 ? 0 : part < whole ? part * 100 / whole : 100; }
