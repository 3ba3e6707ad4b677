// Deletes expired volumes that other servers stored here, each in its own transaction.
#include "inventory/imexpirevolumes.h"

#include <span>

#include "inventory/im_private.h"
#include "inventory/imdelete.h"
#include "output/outmsg.h"
#include "process/process.h"
#include "session/verbs/verb.h"

// Offsets in the information that the other server has stored with the object.
static constexpr std::size_t markOffset = 10, dateOffset = 34; // fixed: stored
static constexpr char version = 1, isMarked = 1;

// Whether the object's grace period is over. imInternal: the information is invalid.
static ImRc isOver(const std::string& info, Date now, std::uint32_t graceDays, bool& is)
{
    is = false;
    if (info.size() < dateOffset + verbDateSize || info[0] != version) return imInternal;
    if (info[markOffset] != isMarked) return imOk;
    const Date marked = smVerbToDate(std::as_bytes(std::span(info)).data() + dateOffset);
    if (!isValidDate(marked)) return imInternal;
    is = (marked < now ? static_cast<std::uint32_t>(daysBetween(now, marked)) : 0) >= graceDays;
    return imOk;
}

// Deletes an expired volume. Checks it again under a lock, since the other server may have withdrawn the mark.
static ImRc removeObject(const ArchiveObject& seen, Date now, std::uint32_t graceDays, std::uint32_t& deleted)
{
    TmTxn txn(HERE);
    if (const ImRc rc = lockForExpiration(txn, {seen.node, seen.fs, ImCopy::archive})) return rc;
    ArchiveObject row = seen;
    bool is = false;
    const TbRc missing = archiveObjects.fetch(txn, row);
    if (missing) return imTableRc(HERE, missing, imOk);
    if (const ImRc rc = isOver(row.info, now, graceDays, is)) return rc;
    if (!is) return imOk;
    if (const ImRc rc = imDeleteObject(txn, {.id = row.id, .ignoresRetention = true}, deleted)) return rc;
    return imCommit(HERE, txn);
}

ImRc expireVirtualVolumeData(const ImForeignFs& in, Date now, const ProcStatus& status, ImForeignCounts& counts)
{
    static constexpr std::uint32_t mostTold = 64;
    TmTxn txn(HERE);
    TbRc rc;
    for (const ArchiveObject& row : archiveObjects.scan(txn, rc, in.node, in.fs)) {
        if (status.isCancelled()) return imOk;
        counts.examined++;
        bool is = false;
        std::uint32_t deleted = 0;
        ImRc failed = isOver(row.info, now, in.graceDays, is);
        if (!failed && is) failed = removeObject(row, now, in.graceDays, deleted);
        if (!failed) counts.deleted += deleted;
        if (failed && counts.errors++ < mostTold)
            outDiagf(HERE, "Error %d with object %s, which another server keeps here.", failed,
                     smFormatId(row.id).c_str());
    }
    return imTableRc(HERE, rc);
}
