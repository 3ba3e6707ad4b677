// The transactions of an import. Each commits the rows and data of many files.
#include "export/xiimportfiles.h"
#include "inventory/imdelete.h"
#include "inventory/imretention.h"
#include "kernel/options.h"
#include "messages/export.h"
#include "node/nodesession.h"
#include "output/displayname.h"
#include "output/outmsg.h"
#include "output/trace.h"
#include "platform/point.h"
#include "session/smcancel.h"

// ---- Transactions --------------------------------------------------------------------------------------------------

void XiFileImport::begin()
{
    // The lists and counts are cleared here and not in giveUp, because commit, its reports and the
    // answer to the exporting server still read them after the transaction object is gone.
    txn = std::make_unique<TmTxn>(HERE);
    changes.reset();
    spoiled.clear();
    leftOut.clear();
    held.clear();
    events.clear();
    taken.clear();
    files = 0;
    bytes = 0;
    counts = {};
}

XiRc XiFileImport::giveUp(XiRc rc)
{
    // Serves failures and the cleanup after a commit alike. The code is handed back unchanged, so
    // callers can return the result directly.
    txn.reset();
    changes.reset();
    groups.endTxn(false);
    return rc;
}

void XiFileImport::reportIncompleteFiles()
{
    // These files had data of the wrong length. commit destroys their bitfiles, so they are
    // reported as skipped.
    for (const Spoiled& file : spoiled) {
        noteLeftOut(file.sourceId);
        outMsgf(XI_BITFILE_DAMAGED, parms.command);
        outMsgf(XI_OBJECT_SKIPPED, file.node, file.kind.name, outDisplayName(file.filespace), file.shown);
        parms.count(file.kind.failed);
        parms.isIncomplete = true;
    }
}

XiRc XiFileImport::skipWholeTransaction()
{
    // The file space vanished before the commit, so nothing was kept, yet the import goes on: the
    // files in taken are noted as left out and counted as failed, and xiOk is returned.
    reportDeletedFilespace();
    place.fs = 0;
    import.refusal = nodeNoFs;
    noteLeftOut(XiTxnAnswer::wholeFilespace);
    for (const auto& [id, failed] : taken) {
        noteLeftOut(id);
        parms.count(failed);
    }
    parms.isIncomplete = true;
    reportIncompleteFiles();
    return xiOk;
}

XiRc XiFileImport::commit()
{
    if (!txn) return xiOk;
    if (files && POINT("xi.commit")) return giveUp(xiTxnFailed);
    // The storage object is ended first, then bitfiles of the wrong length are destroyed, and then
    // the changes are applied, followed by retention events and holds. An error keeps the later
    // steps, and the end of the transaction, from running.
    ImRc rc = imRcOf(bfEndObject(storage, *txn));
    for (const Spoiled& file : spoiled)
        if (!rc) rc = imDestroyBitfile(*txn, file.id, true);
    if (!rc && changes) rc = changes->apply(*txn);
    for (const auto& [id, since] : events)
        if (!rc) rc = imInitArchiveRetention(*txn, id, {}, since);
    // A file that is held already is no failure: the loop goes on with the next id, and the code
    // becomes imOk before the test that guards the end of the transaction.
    for (const std::uint64_t id : held)
        if (!rc || rc == imHeldAlready) rc = imSetArchiveHold(*txn, id, true, {});
    if (rc == imHeldAlready) rc = imOk;
    if (!rc && txn->end() != tmOk) rc = imAborted;
    // The groups must learn the real result before giveUp, which reports a failure to them
    // whatever its argument.
    groups.endTxn(!rc);
    giveUp(xiOk);
    if (rc == imNoFs) return skipWholeTransaction();
    if (rc) {
        outDiagf(HERE, "%s: the files of a transaction cannot be stored: %d.", parms.command.c_str(), rc);
        outMsgf(XI_TXN_COMMIT_FAILED, parms.command);
        if (rc == imNoLogSpace) import.refusal = nodeNoLogSpace;
        if (rc == imNoDbSpace) import.refusal = nodeNoDbSpace;
        return xiTxnFailed;
    }
    // Totals grow only after a successful commit, so a dropped transaction adds neither counts nor
    // bytes.
    for (std::size_t i = 0; i < counts.size(); i++)
        if (counts[i]) parms.count(static_cast<XiCount>(i), counts[i]);
    parms.bytes += bytes;
    reportIncompleteFiles();
    return xiOk;
}

XiRc XiFileImport::beginTxn()
{
    if (!parms.isRestartable || txn) return refuseRecord();
    import.isInTxn = true;
    begin();
    return xiOk;
}

// Ends a transaction of the exporting server, which waits for the answer.
XiRc XiFileImport::endTxn()
{
    // The exchange clears the flag on every path, so a second end without a new begin is refused.
    if (!std::exchange(import.isInTxn, false)) return refuseRecord();
    // A failure noted earlier in receiveFailure is consumed here and drops the transaction instead
    // of committing it.
    const XiRc failure = std::exchange(import.receiveFailure, xiOk), rc = failure ? giveUp(failure) : commit();
    // Fills the room left in the answer with ids from emptyOnes, marked with the isEmpty bit. The
    // limit is in bytes, 8 for each id, so 24 bytes are three ids. Those that do not fit stay for
    // a later answer.
    for (; !emptyOnes.empty() && leftOut.size() < xiMostInTxn * sizeof(std::uint64_t); emptyOnes.pop_back())
        noteLeftOut(XiTxnAnswer::isEmpty | emptyOnes.back());
    const XiTxnAnswer answer = rc ? XiTxnAnswer{XiTxnAnswer::hasFailed} : XiTxnAnswer{.leftOut = leftOut};
    // Sent after a failure too, since the other server is waiting. An error of the transaction
    // takes precedence over one of the reply.
    const XiRc failed = import.input.reply(xiTxnAnswers.put(answer));
    return rc ? rc : failed;
}

XiRc XiFileImport::end(XiRc result)
{
    // A transaction that the exporting server has not ended is dropped, even if result is xiOk.
    if (result || import.isInTxn)
        giveUp(result);
    else
        result = commit();
    const bool isComplete = !result && !parms.isIncomplete;
    ImRc rc = groups.end(isComplete) ? imOk : imAborted;
    for (const std::uint64_t id : withoutActive)
        if (!rc) rc = imLimitGone(id, isComplete);
    // Failures in this last step are only logged; the result of the import stays the same.
    if (rc) outDiagf(HERE, "%s: files keep too many versions: %d.", parms.command.c_str(), rc);
    return result;
}

// Prepares the transaction in which the file is compared with existing files, and stored.
XiRc XiFileImport::makeRoom(const XiNewFile& file)
{
    static constexpr std::uint64_t mostBytes = 25 << 20;
    // The option can lower the limit but not raise it above 25 MiB: 40 gives 25 MiB, 10 gives 10
    // MiB. With 10, a file of 3 MiB after 8 MiB causes a commit first.
    const std::uint64_t limit = std::min(static_cast<std::uint64_t>(options.moveSizeThresholdMB) << 20, mostBytes);
    const bool isFull = files >= static_cast<std::uint32_t>(options.txnGroupMax) || bytes + file.size > limit;
    // Requiring files lets a file above the limit have a transaction to itself. Inside a
    // transaction of the exporting server nothing is committed early, since that server decides
    // where it ends.
    if (txn && files && isFull && !import.isInTxn)
        if (const XiRc rc = commit()) return rc;
    const ImRc rc =
        groups.fill(place.nodeId, place.fs, [this] { return parms.whyStop() != xiOk || smIsSessionOver(); });
    if (!rc) {
        if (!txn) begin();
        return xiOk;
    }
    if (rc == imLockConflict) outMsgf(XI_FS_BEING_FILLED, parms.command, outDisplayName(place.name), place.node);
    import.refusal = nodeWriteFailed;
    return giveUp(xiTxnFailed);
}

void XiFileImport::prepare()
{
    // Has to run before done, which uses changes without a test. Node and policy are those of the
    // first call in the transaction.
    if (!changes) changes = std::make_unique<ImChanges>(ImRequester{.node = place.nodeId, .policy = place.policy});
}

// ---- Data ----------------------------------------------------------------------------------------------------------

int XiFileImport::fill(std::span<std::byte> buffer, std::size_t& filled)
{
    // Delivers the header in front, then the pieces. With a header of 20 bytes, pieces of 600 and
    // 400 and a buffer of 512, the calls fill 512 and 508 bytes. An empty piece ends the data.
    filled = 0;
    while (filled < buffer.size() && !hasEnded) {
        // A reference, so that the subspan below advances the member itself and the next call
        // continues there.
        std::span<const std::byte>& from = front.empty() ? piece : front;
        if (from.empty()) {
            sourceRc = import.records.nextData(piece);
            if (sourceRc) return -1;
            hasEnded = piece.empty();
            received += piece.size();
            continue;
        }
        const std::size_t part = std::min(buffer.size() - filled, from.size());
        std::copy_n(from.begin(), part, &buffer[filled]);
        filled += part;
        from = from.subspan(part);
    }
    return 0;
}

// Handles a failure to store a file.
XiRc XiFileImport::tellStore(BfRc rc, const XiNewFile& file, bool& isStored)
{
    const auto stop = [this](int refusal, auto message, const auto&... pool) {
        import.refusal = refusal;
        outMsgf(message, parms.command, pool...);
        return giveUp(xiStreamFailed);
    };
    isStored = false;
    switch (rc) {
    case bfSourceFailed:
        // fill can only return -1, so the real cause comes from sourceRc.
        return giveUp(sourceRc ? sourceRc : xiStreamFailed);
    case bfTooLarge:
        // Only this file is skipped; the transaction goes on, unlike in the other cases.
        outMsgf(XI_STGPOOL_EXCLUDED_BITFILE, parms.command, file.binding.pool);
        return skip(file, nodeTooLarge);
    case bfNoSpace:
    case bfNotWritable:
        return stop(nodeNoSpace, XI_STGPOOL_NO_SPACE_BITFILE, file.binding.pool);
    case bfNoPool:
        return stop(nodeOk, XI_STGPOOL_NOT_DEFINED_BITFILE, file.binding.pool);
    case bfCancelled:
        outMsgf(XI_STORE_INTERRUPTED, parms.command);
        return giveUp(parms.whyStop() != xiOk ? parms.whyStop() : xiCancelled);
    case bfUnavailable:
    case bfNoMountPoint:
    case bfNoDrive:
        return stop(nodeUnavailable, XI_STORE_MEDIA);
    case bfNoLogSpace:
        return stop(nodeNoLogSpace, XI_STORE_NO_LOG_SPACE);
    case bfNoDbSpace:
        return stop(nodeNoDbSpace, XI_STORE_NO_DB_SPACE);
    default:
        return stop(nodeOk, XI_STORE_OUTPUT_ERROR);
    }
}

XiRc XiFileImport::store(XiNewFile& file, VerbBuilder& header, bool& isStored)
{
    isStored = true;
    // An empty file counts as stored without a bitfile.
    if (!file.size) return xiOk;
    // The first piece is fetched before bfCreate, so a file announced with data but sent without
    // any is skipped before a bitfile is made.
    if (const XiRc rc = import.records.nextData(piece)) return giveUp(rc);
    received = piece.size();
    hasEnded = piece.empty();
    isStored = !hasEnded;
    if (!isStored) return skip(file, nodeNoData);
    front = header.finish();
    file.headerSize = static_cast<std::uint16_t>(front.size());
    BfNewObject object{file.id, file.size + front.size(), place.nodeId, file.group, file.binding.pool};
    object.joinsOthers = place.aggregates;
    object.activePools = file.activePools;
    const BfRc rc = bfCreate(storage, *txn, object,
                             [this](std::span<std::byte> buffer, std::size_t& filled) { return fill(buffer, filled); });
    if (rc) return tellStore(rc, file, isStored);
    // received leaves out the header, so it compares with file.size: pieces of 600 and 300 for a
    // size of 1000 give 900, and the file is spoiled.
    isStored = received == file.size;
    if (isStored) return xiOk;
    import.refusal = nodeNoData;
    spoiled.push_back({file.id, file.record.id, file.kind, file.record.node, file.record.filespace, file.shown});
    return xiOk;
}

// ---- Any file ------------------------------------------------------------------------------------------------------

void XiFileImport::noteLeftOut(std::uint64_t sourceId)
{
    if (!parms.isRestartable) return;
    leftOut.resize(leftOut.size() + sizeof sourceId);
    // Ids are appended as 8 bytes, highest first, so 258 ends in 01 02.
    putBe64(&leftOut[leftOut.size() - sizeof sourceId], sourceId);
}

XiRc XiFileImport::skip(const XiNewFile& file, int why)
{
    import.refusal = why;
    noteLeftOut(file.record.id);
    if (why != nodeNotFound && why != nodeNoDestination) // these two have been reported
        outMsgf(XI_OBJECT_SKIPPED, file.record.node, file.kind.name, outDisplayName(file.record.filespace), file.shown);
    parms.count(file.kind.failed);
    parms.isIncomplete = true;
    return xiOk;
}

// Handles a failed comparison with the files on this server.
XiRc XiFileImport::leaveOut(const XiNewFile& file, ImRc why)
{
    // Only a missing file space is limited to this file; any other error drops the transaction.
    if (why != imNoFs) return giveUp(xiInternal);
    reportDeletedFilespace();
    place.fs = 0;
    return skip(file, nodeNotFound);
}

XiRc XiFileImport::skipKnown(const XiNewFile& file)
{
    TRACE(XI, "%s is here already.", file.shown.c_str());
    import.refusal = nodeDuplicate;
    // Goes into the transaction's counts, so it reaches the totals only with a commit. No bytes
    // are added.
    counts[xiKnown]++;
    files++;
    return xiOk;
}

XiRc XiFileImport::done(const XiNewFile& file, ImChange change)
{
    changes->add(std::move(change));
    files++;
    bytes += file.recordSize + file.size;
    counts[file.kind.moved]++;
    // Kept so that skipWholeTransaction can still count the file as failed if the commit finds no
    // file space.
    taken.emplace_back(file.record.id, file.kind.failed);
    return xiOk;
}
