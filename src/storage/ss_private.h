// What the storage services share among themselves and with the two strategies, by which volumes are used: directly, as
// disks, or one after the other, as tapes.
#pragma once

#include <functional>
#include <memory>
#include <new>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "messages/output.h"
#include "output/outmsg.h"
#include "platform/mutex.h"
#include "storage/ss.h"
#include "storage/sstransfer.h"

// ---- The part of a transaction -------------------------------------------------------------------------------------

struct SsStrategyTxn { // what a strategy keeps for a transaction
    virtual ~SsStrategyTxn() = default;
    virtual void beginForce() {} // all that is there
    virtual bool prepare() = 0;  // all data is on its disk; false: the transaction must not commit
    virtual void stop() {}       // nothing more is written for it
};

// What memory knows of volumes changes when the transaction that changed their rows has committed, and not before.
class SsTxn final : public tmParticipant
{
public:
    using AtEnd = std::function<void(bool aborts)>;
    // Runs after the end: after a commit in the order of the calls, after an abort the other way round.
    void atEnd(AtEnd work) { works.push_back(std::move(work)); }

    TmVote prepare(tmTxnDesc* txn) override;
    void end(tmTxnDesc* txn, bool aborts) override;
    void beforeAbort(tmTxnDesc* txn) override;

    int openStores = 0;                           // or failed ones
    std::unique_ptr<class SsOutput> lastOutput{}; // of objects that are not all on their volumes yet
    std::uint16_t archiveDays = 0;                // the most for which something is kept that is stored
    std::unique_ptr<SsStrategyTxn> disk, sequential;

private:
    std::vector<AtEnd> works;
};
SsTxn* ssGetTxnDesc(tmTxnDesc* txn); // null: it cannot take part

// ---- Locks ---------------------------------------------------------------------------------------------------------

enum class SsLock : std::uint32_t { // fixed
    universe = 34000,
    pool = 34001,
    volumeName = 34030,
    segment = 34040, // whoever moves or repairs data takes these without waiting
    globals = 34050
};
// Until the transaction ends; ssLockConflict.
[[nodiscard]] SsRc ssLock(tmTxnDesc* txn, SsLock lock, LockMode mode, std::string_view name = {});
// For whoever stores or frees one. Repairs take no segment for forgotten whose lock somebody holds: the object's own
// rows follow, or come back.
[[nodiscard]] SsRc ssLockSegment(tmTxnDesc* txn, std::uint32_t volume, std::uint32_t start, std::uint32_t offset,
                                 bool waits = true);
// For whoever judges a volume as a whole. False: somebody has just stored or freed something there, and may undo it.
[[nodiscard]] bool ssLockAllSegments(tmTxnDesc* txn, std::uint32_t volume);

bool ssIsLeased(std::uint32_t volume); // by somebody who takes everything off it

// ---- Tables --------------------------------------------------------------------------------------------------------

// The answer for a failed operation, which is reported; 0 for 0.
[[nodiscard]] SsRc ssTableRc(SourceLine place, int tbRc, Message<Here, Int, Text> message, const TableBase& table);

template <typename Row> [[nodiscard]] SsRc ssInsert(tmTxnDesc* txn, const Table<Row>& table, const Row& row)
{
    return ssTableRc(HERE, table.insert(txn, row), DIAG_TB_INSERT, table);
}
template <typename Row> [[nodiscard]] SsRc ssRemove(tmTxnDesc* txn, const Table<Row>& table, const Row& row)
{
    return ssTableRc(HERE, table.remove(txn, row), DIAG_TB_DELETE, table);
}
template <typename Row> [[nodiscard]] SsRc ssReplace(tmTxnDesc* txn, const Table<Row>& table, const Row& row)
{
    return ssTableRc(HERE, table.replace(txn, row), DIAG_TB_UPDATE, table);
}
// By its key; `missing` when there is none.
template <typename Row> [[nodiscard]] SsRc ssFetch(tmTxnDesc* txn, const Table<Row>& table, Row& row, SsRc missing)
{
    const int rc = table.fetch(txn, row);
    return rc == tbNotFound ? missing : ssTableRc(HERE, rc, DIAG_TB_FETCH, table);
}

// ---- Retention -----------------------------------------------------------------------------------------------------

// Pools of a class keep their volumes under retention, or none does.
[[nodiscard]] SsRc ssCheckReclaimType(tmTxnDesc* txn, PoolRequest& request); // ssOtherReclamation, ssBadForClass
struct ClassDefinition;
// Tells which directories only this server protects, if the class has such pools. ssBadForClass
[[nodiscard]] SsRc ssCheckKeptDirectories(tmTxnDesc* txn, const ClassDefinition& devClass);

// ---- Ids -----------------------------------------------------------------------------------------------------------

// Given out once, also when the caller's transaction aborts.
[[nodiscard]] SsRc ssAssignClassId(std::uint32_t& id);
[[nodiscard]] SsRc ssAssignPoolId(PoolType type, std::int32_t& id);
[[nodiscard]] SsRc ssAssignVolId(std::uint32_t& id);

// ---- Transfers -----------------------------------------------------------------------------------------------------

struct SsBuffer { // for one frame with its block header, as disks take it without a copy
    struct Free {
        void operator()(std::byte* at) const { giveBack(at); }
    };
    std::unique_ptr<std::byte[], Free> bytes{take()};

private:
    static std::byte* take();
    static void giveBack(std::byte* at);
};

class SsOutput // writes frames into a pool
{
public:
    virtual ~SsOutput() = default;
    virtual std::byte* buffer() // in which the next frame is made
    {
        if (!own) own.emplace();
        return own->bytes.get();
    }
    // A frame of the format blocks256K, behind the room for its block header; zeros follow it up to the end of the
    // page.
    [[nodiscard]] virtual SsRc write(std::span<std::byte> block) = 0;
    // What was written begins to go to its disk, so that several outputs do that at the same time.
    [[nodiscard]] virtual SsRc flush() { return ssOk; }
    [[nodiscard]] virtual SsRc expect(std::uint64_t bytes) = 0; // in frames that are still to come; ssNoSpace
    [[nodiscard]] virtual SsRc finish(std::vector<SsSegment>& segments) = 0;
    // The segments are told only by end() when that is quicker, and the output can take the next object before.
    [[nodiscard]] virtual SsRc finishLater(std::vector<SsSegment>& segments) { return finish(segments); }
    virtual bool goesOn(std::int32_t /*pool*/, std::uint64_t /*size*/) const { return false; }
    [[nodiscard]] virtual SsRc end() { return ssOk; }
    virtual bool canUndo() const { return false; } // the transaction can go on when this ends before its time

private:
    std::optional<SsBuffer> own{};
};

class SsInput // reads segments, one after the other
{
public:
    virtual ~SsInput() = default;
    [[nodiscard]] virtual SsRc open(const SsSegment& segment) = 0; // ssSegmentMoved, ssUnavailable
    [[nodiscard]] virtual SsRc skipFrames(std::uint64_t count, std::uint32_t frameSize) = 0;
    // The next bytes, valid until the next call; none at the segment's end.
    [[nodiscard]] virtual SsRc read(std::span<const std::byte>& data) = 0;

    // The checksum of the first so many bytes behind the frame header with which these begin, made by the thread that
    // has read them; 0 bytes: it is not known.
    struct Sum {
        std::uint32_t bytes = 0, crc = 0;
    };
    Sum sum{};

protected:
    static Sum sumOf(std::span<const std::byte> data);
};

std::uint64_t ssStoredSize(std::uint64_t size); // of so much data, in frames
[[nodiscard]] SsRc ssFindWritablePool(tmTxnDesc* txn, std::int32_t id, std::uint64_t size, StoragePool& pool);

// ---- Strategies ----------------------------------------------------------------------------------------------------

struct StrategyRow {
    Strategy strategy;
    std::string (*fullName)(const StoragePool& pool, const std::string& volume); // of one that is to be defined
    SsRc (*defineVolume)(tmTxnDesc* txn, const PoolVolume& volume, const VolumeRequest& request);
    SsRc (*deleteVolume)(tmTxnDesc* txn, const PoolVolume& volume);
    SsRc (*update)(tmTxnDesc* txn, const PoolVolume& volume, const VolumeChange& change);
    SsRc (*describeVolume)(tmTxnDesc* txn, const PoolVolume& volume, VolumeStatus& status);
    SsRc (*describePool)(tmTxnDesc* txn, std::int32_t pool, SpaceStatus& status);
    // With room for so many bytes of frames; ssNoSpace, ssVolInUse.
    SsRc (*store)(tmTxnDesc* txn, std::int32_t pool, std::uint64_t size, const SsWish& wish,
                  std::unique_ptr<SsOutput>& output);
    std::unique_ptr<SsInput> (*retrieve)(tmTxnDesc* txn);
    SsRc (*dealloc)(tmTxnDesc* txn, const SsSegment& segment);
};
const StrategyRow* ssStrategy(Strategy strategy); // null: volumes of this kind cannot be used
extern const StrategyRow dsStrategy, asStrategy;
extern SsGiveWay ssGiveWay; // null: there is nothing that could give way

// ---- Volumes -------------------------------------------------------------------------------------------------------

[[nodiscard]] SsRc ssAddVolume(tmTxnDesc* txn, const PoolVolume& volume); // its rows of the catalogue
// At most 100, also while figures are behind.
inline double ssPercent(double part, double whole) { return whole <= 0 ? 0 : part < whole ? part * 100 / whole : 100; }
