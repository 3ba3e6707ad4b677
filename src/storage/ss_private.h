// What the storage services share among themselves and with the two strategies, by which volumes are used: directly, as
// disks, or one after the other, as tapes.
#pragma once

#include <functional>
#include <span>
#include <string_view>
#include <vector>

#include "messages/output.h"
#include "output/outmsg.h"
#include "platform/mutex.h"
#include "storage/ss.h"

// ---- The part of a transaction -------------------------------------------------------------------------------------

// What memory knows of volumes changes when the transaction that changed their rows has committed, and not before.
class SsTxn final : public tmParticipant
{
public:
    using AtEnd = std::function<void(bool aborts)>;
    // Runs after the end: after a commit in the order of the calls, after an abort the other way round.
    void atEnd(AtEnd work) { works.push_back(std::move(work)); }

    TmVote prepare(tmTxnDesc*) override { return works.empty() ? TmVote::readOnly : TmVote::commit; }
    void end(tmTxnDesc* txn, bool aborts) override;

private:
    std::vector<AtEnd> works;
};
SsTxn* ssGetTxnDesc(tmTxnDesc* txn); // null: it cannot take part

// ---- Locks ---------------------------------------------------------------------------------------------------------

enum class SsLock : std::uint32_t { universe = 34000, pool = 34001, volumeName = 34030, globals = 34050 }; // fixed
// Until the transaction ends; ssLockConflict.
[[nodiscard]] SsRc ssLock(tmTxnDesc* txn, SsLock lock, LockMode mode, std::string_view name = {});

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
    const SsRc rc = ssRemove(txn, table, row);
    return rc ? rc : ssInsert(txn, table, row);
}
// By its key; `missing` when there is none.
template <typename Row> [[nodiscard]] SsRc ssFetch(tmTxnDesc* txn, const Table<Row>& table, Row& row, SsRc missing)
{
    const int rc = table.fetch(txn, row);
    return rc == tbNotFound ? missing : ssTableRc(HERE, rc, DIAG_TB_FETCH, table);
}

// ---- Ids -----------------------------------------------------------------------------------------------------------

// Given out once, also when the caller's transaction aborts.
[[nodiscard]] SsRc ssAssignPoolId(PoolType type, std::int32_t& id);
[[nodiscard]] SsRc ssAssignVolId(std::uint32_t& id);

// ---- Strategies ----------------------------------------------------------------------------------------------------

struct StrategyRow {
    Strategy strategy;
    SsRc (*defineVolume)(tmTxnDesc* txn, const PoolVolume& volume, VolumeAccess access);
    SsRc (*deleteVolume)(tmTxnDesc* txn, const PoolVolume& volume);
    SsRc (*setAccess)(tmTxnDesc* txn, const PoolVolume& volume, VolumeAccess access);
    SsRc (*describeVolume)(tmTxnDesc* txn, const PoolVolume& volume, VolumeStatus& status);
    SsRc (*describePool)(tmTxnDesc* txn, std::int32_t pool, SpaceStatus& status);
};
const StrategyRow* ssStrategy(Strategy strategy); // null: volumes of this kind cannot be used
extern const StrategyRow dsStrategy;
