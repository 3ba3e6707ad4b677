// The storage services' part in transactions.
#include "db/tbanswer.h"
#include "messages/bitfile.h"
#include "storage/ss_private.h"

// One open store, an output still held in lastOutput, or a failed prepare of either part is enough
// for an abort vote. The tests stop at the first that holds, so the sequential part is not
// prepared after the disk part has failed. A part that is null has nothing to prepare.
TmVote SsTxn::prepare(TmTxnDesc* txn)
{
    if (openStores > 0 || lastOutput || (disk && !disk->prepare()) || (sequential && !sequential->prepare())) {
        outMsgf(BF_ABORT_TXN, HERE, tmFormatTsn(tmGetTsn(txn)));
        return TmVote::abort;
    }
    // With no queued work end() has nothing to run, so the outcome of the transaction does not
    // matter here.
    return works.empty() ? TmVote::readOnly : TmVote::commit;
}

void SsTxn::beforeAbort(TmTxnDesc*)
{
    lastOutput.reset();
    if (disk) disk->stop();
}

void SsTxn::end(TmTxnDesc*, bool aborts)
{
    // After an abort the work runs backwards, so A, B, C is run as C, B, A and a later step is
    // handled before those it builds on. A commit keeps the order.
    if (aborts) std::reverse(works.begin(), works.end());
    for (const AtEnd& work : works) work(aborts);
}

void ssBeginForce(TmTxnDesc* txn)
{
    // Only looks the part up and does not join, unlike ssGetTxnDesc().
    auto* const part = static_cast<SsTxn*>(tmGetAnchor(tmPartSs, txn));
    if (part && part->disk) part->disk->beginForce();
    if (part && part->sequential) part->sequential->beginForce();
}

SsTxn* ssGetTxnDesc(TmTxnDesc* txn)
{
    if (TmParticipant* const anchor = tmGetAnchor(tmPartSs, txn)) return static_cast<SsTxn*>(anchor);
    auto part = std::make_unique<SsTxn>();
    // The pointer is taken before the move, because the transaction then owns the part.
    SsTxn* const joined = part.get();
    return tmAddParticipant(tmPartSs, txn, std::move(part)) == tmOk ? joined : nullptr;
}

void ssKeepArchives(TmTxnDesc* txn, std::uint16_t days)
{
    // The longest wish wins whatever the order of the calls: 30 and then 10 leaves 30.
    if (SsTxn* const part = ssGetTxnDesc(txn)) part->archiveDays = std::max(part->archiveDays, days);
}

SsRc ssLock(TmTxnDesc* txn, LockType lock, LockMode mode, std::string_view name)
{
    return tmLock(HERE, txn, lock, 0, name, mode) != lockGranted ? ssLockConflict : ssOk;
}

SsRc ssLockSegment(TmTxnDesc* txn, std::uint32_t volume, std::uint32_t start, std::uint32_t offset, bool waits)
{
    const std::string key = std::to_string(start) + "." + std::to_string(offset);
    // The shared lock on the empty key stands for the whole volume. It lets others lock other
    // segments, but conflicts with the exclusive lock of ssLockAllSegments().
    if (tmLock(HERE, txn, LockType::segment, volume, {}, LockMode::shared, waits) != lockGranted) return ssLockConflict;
    return tmLock(HERE, txn, LockType::segment, volume, key, LockMode::exclusive, waits) != lockGranted ? ssLockConflict
                                                                                                        : ssOk;
}

bool ssLockAllSegments(TmTxnDesc* txn, std::uint32_t volume)
{
    return tmLock(HERE, txn, LockType::segment, volume, {}, LockMode::exclusive, false) == 0;
}

SsRc ssTableRc(SourceLine place, TbRc rc)
{
    return tbAnswer<SsRc>({ssNoMemory, ssNoDbSpace, ssNoLogSpace, ssInternal}, place, rc);
}
