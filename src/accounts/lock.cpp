// Locks on names, and new ids. New ids come from a block below a stored mark. The mark is raised in a transaction of
// its own before the next block is used.
#include "accounts/lock.h"

#include "accounts/accounts_private.h"
#include "kernel/latch.h"
#include "output/trace.h"

// ---- Locks ---------------------------------------------------------------------------------------------------------

AdmAnswer admLock(TmTxnDesc* txn, LockType lock, std::string_view name, LockMode mode, bool waits)
{
    if (tmLock(HERE, txn, lock, 0, name, mode, waits) == lockGranted) return admOk;
    TRACE(ADMCMD, "No lock (%s) on %s \"%.*s\".\n", tmLockModeName(mode), tmLockTypeName(lock),
          static_cast<int>(name.size()), name.data());
    return admLockConflict;
}

// ---- Ids -----------------------------------------------------------------------------------------------------------

static PkMutex idMutex("last ids");

namespace
{
struct IdBlock {
    const char* const key; // of the attribute row that stores the mark
    const int column;
    const std::uint32_t first; // the mark in a new database
    const LockType lock;
    std::uint32_t last = 0, mark = 0; // last id given out; the stored mark. Both are guarded by idMutex
    Latch refill{};
};
} // namespace
static IdBlock nodeIds{"HWMNODEIDKEY", 1, 1, LockType::lastNodeId};
static IdBlock adminIds{"HWMADMINIDKEY", 2, 3, LockType::lastAdminId}; // two administrators are built in
static IdBlock optionSetIds{"HWMOPTSETIDKEY", 12, 2, LockType::lastOptionSetId};
static IdBlock serverIds{"HWMSRVIDKEY", 19, 2, LockType::lastServerId};
static IdBlock* const idBlocks[] = {&nodeIds, &adminIds, &optionSetIds, &serverIds};

static AdmAnswer raiseMark(const IdBlock& ids, std::uint32_t mark)
{
    return admInTxn(HERE, [&](TmTxnDesc* txn) {
        if (const AdmAnswer answer = admLock(txn, ids.lock)) return answer;
        return admAnswerOfTable(admUpdateAttribute(txn, ids.key, ids.column, mark));
    });
}

static AdmAnswer nextId(IdBlock& ids, std::uint32_t& id)
{
    constexpr std::uint32_t blockSize = 8;
    const Locked lock(idMutex);
    const LatchHeld refill(ids.refill, latchExclusive, idMutex, HERE);
    if (ids.last + 1 >= ids.mark) {
        const std::uint32_t mark = ids.mark + blockSize;
        AdmAnswer answer;
        {
            const Unlocked unlocked(idMutex);
            answer = raiseMark(ids, mark);
        }
        if (answer) return answer;
        ids.mark = mark;
    }
    id = ++ids.last;
    return admOk;
}

AdmAnswer admGetNextNodeId(std::uint32_t& id) { return nextId(nodeIds, id); }
AdmAnswer admGetNextAdminId(std::uint32_t& id) { return nextId(adminIds, id); }
AdmAnswer admGetNextOptSetId(std::uint32_t& id) { return nextId(optionSetIds, id); }
AdmAnswer admGetNextServerId(std::uint32_t& id) { return nextId(serverIds, id); }

TbRc admInstallIds(TmTxnDesc* txn)
{
    TbRc rc = tbOk;
    for (const IdBlock* const ids : idBlocks)
        if (!rc) rc = admInsertAttribute(txn, ids->key, ids->column, ids->first);
    return rc;
}

TbRc admLoadIds(TmTxnDesc* txn)
{
    TbRow row;
    for (IdBlock* const ids : idBlocks) {
        if (const TbRc rc = admReadAttribute(txn, ids->key, row)) return rc;
        const Locked lock(idMutex);
        ids->last = ids->mark = static_cast<std::uint32_t>(row[static_cast<std::size_t>(ids->column)].number());
    }
    return tbOk;
}
