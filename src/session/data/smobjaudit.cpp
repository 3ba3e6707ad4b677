// Checks the first four bytes of each object: they tell the kind and the length of the object's header.
#include "session/data/smobjaudit.h"

#include "kernel/bytes.h"
#include "messages/session.h"
#include "output/outmsg.h"
#include "session/verbs/smtrans_private.h"

// Compares the header at the beginning of each stored object with the size that the inventory
// records. smAuditObjectData takes an object's pieces in order; a change of objId makes
// beginObject reset the state and look up the size. auditStart gathers four bytes across pieces,
// corrects a wrong recorded size or reports a bad header, and then follows the pieces until the
// header is passed. Object id 0 stands for data without an object, which may only be the shred
// mark.
static bool beginObject(SmAudit& audit, std::uint64_t objId)
{
    audit.objId = objId;
    audit.headerSize = 0;
    audit.startSize = audit.passed = 0;
    audit.isAtStart = true;
    return objId == 0 || audit.recordedSize(objId, audit.headerSize) == 0;
}

static void correctSize(SmAudit& audit, const StoredHeader& header, std::optional<int>& corrected)
{
    const int size = static_cast<int>(header.size);
    if (!header.isPlausible || size == audit.headerSize || audit.objId == 0) return;
    if (audit.reports)
        outMsgf(SM_AUDITVOL_RESET_HDRSIZE, highOf(audit.objId), lowOf(audit.objId), header.code, audit.headerSize,
                size);
    // The new size is also kept in the audit, so the comparison in auditStart then passes. If the
    // inventory has 0 and a plausible header says 300, both become 300.
    corrected = audit.headerSize = size;
}

static SmAuditRc reportBadHeader(const SmAudit& audit, const StoredHeader& header, std::size_t pieceSize)
{
    if (audit.reports)
        outMsgf(SM_AUDITVOL_INVALID_HEADER, HERE, highOf(audit.objId), lowOf(audit.objId), pieceSize, audit.headerSize,
                audit.startSize, audit.passed, audit.isAtStart, header.size, header.code, shortVerbHeader);
    return auditBadHeader;
}

// Checks data that belongs to no object: it is valid only as the mark of shredded data.
static SmAuditRc checkResidue(const SmAudit& audit, AuditStatus& status)
{
    if (!smIsShredded(audit.start)) {
        outDiagf(HERE, "Invalid residual header detected.");
        return auditBadHeader;
    }
    status = AuditStatus::headerPassed;
    return auditOk;
}

static AuditStatus passHeader(SmAudit& audit, std::size_t pieceSize)
{
    const std::size_t left = static_cast<std::size_t>(audit.headerSize) - audit.passed;
    // A piece that ends exactly with the header still needs more. With a header of 100 bytes and
    // pieces of 60, 40 and 50, the first two give needsMore and the third gives headerPassed.
    audit.isAtStart = pieceSize <= left;
    if (!audit.isAtStart) return AuditStatus::headerPassed;
    audit.passed += pieceSize;
    return AuditStatus::needsMore;
}

static SmAuditRc auditStart(SmAudit& audit, std::span<const std::byte> piece, AuditStatus& status,
                            std::optional<int>& corrected)
{
    // Once `start` is full, count is 0 and later pieces only move the position.
    const std::size_t count = std::min(piece.size(), audit.start.size() - audit.startSize);
    std::copy_n(piece.data(), count, audit.start.data() + audit.startSize);
    audit.startSize += count;
    if (audit.startSize < audit.start.size()) {
        audit.passed += piece.size();
        status = AuditStatus::needsMore;
        return auditOk;
    }
    audit.isAtStart = false;
    if (audit.objId == 0) return checkResidue(audit, status);
    const StoredHeader header = smReadStoredHeader(audit.start);
    correctSize(audit, header, corrected);
    // This test must follow correctSize, which can turn a recorded 0 or -1 into a real size.
    // Without a size, the object is treated as plain data.
    if (audit.headerSize < 1) return auditOk;
    if (!header.isKnown || header.size != static_cast<std::size_t>(audit.headerSize))
        return reportBadHeader(audit, header, piece.size());
    status = passHeader(audit, piece.size());
    return auditOk;
}

SmAuditRc smAuditObjectData(SmAudit& audit, std::uint64_t objId, std::span<const std::byte> piece, AuditStatus& status,
                            std::optional<int>& correctedSize)
{
    // Both results are set anew on each call, so a corrected size must be taken before the next
    // piece is checked.
    status = AuditStatus::data;
    correctedSize.reset();
    if (piece.empty()) return auditOk;
    if (objId != audit.objId && !beginObject(audit, objId)) return auditNoSize;
    return audit.isAtStart ? auditStart(audit, piece, status, correctedSize) : auditOk;
}
