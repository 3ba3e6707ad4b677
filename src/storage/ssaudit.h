// The storage's part in the audit of the database. The server does nothing else at that time.
#pragma once

#include <functional>

#include "db/audit.h"
#include "storage/ss.h"

[[nodiscard]] int ssAudit(AuditControl& control); // of classes, pools and volumes; 0, or the reason why it stopped

// Restores block ranges of segments. Must run before the audit of files.
class AuditTables;
void ssRestoreSegments(AuditControl& control, AuditTables& tables);
// Checks a segment of a bitfile. False: part of its data is missing.
struct SsSegment;
enum class SsFormat : std::uint32_t;
bool ssAuditSegment(AuditControl& control, AuditTables& tables, const SsSegment& segment, SsFormat format,
                    Strategy strategy);
// The storage's record of a segment, for restoring a bitfile's rows. False: there is none.
struct SsKnownSegment {
    std::uint64_t size = 0;
    SsFormat format{};
};
bool ssFindSegment(AuditTables& tables, std::uint32_t volume, std::uint32_t start, std::uint32_t offset,
                   SsKnownSegment& known);

using SsIsOwned = std::function<bool(std::uint32_t volume, std::uint32_t start, std::uint32_t offset)>;
// Restores the rows of segments missing on sequential volumes, from rows that match them and belong to no file.
void ssAdoptSegments(AuditControl& control, AuditTables& tables, const std::vector<SsSegment>& lost,
                     const SsIsOwned& isOwned);

// Frees segments that belong to no file, according to `isOwned`. The files' rows must have been corrected before.
[[nodiscard]] SsRc ssRepairVolume(const PoolVolume& volume, const SsIsOwned& isOwned, std::uint32_t& removed);
// Called for a segment whose data is lost: its file must be marked as damaged.
using SsForget = std::function<void(std::uint32_t volume, std::uint32_t start, std::uint32_t offset)>;
[[nodiscard]] int ssAuditSpace(AuditControl& control, const SsIsOwned& isOwned, const SsForget& forget);
