// The storage's part in the audit of the database.
#pragma once

#include <functional>

#include "db/audit.h"
#include "storage/ss.h"

[[nodiscard]] int ssAudit(AuditControl& control); // of classes, pools and volumes; 0, or the reason why it stopped

// Corrects the block ranges of segments on disk volumes. Must run before ssAuditSegment().
class AuditTables;
void ssRestoreSegments(AuditControl& control, AuditTables& tables);
// Checks a segment of a bitfile. False: the storage's record of it is missing or wrong, and cannot be corrected.
struct SsSegment;
enum class SsFormat : std::uint32_t;
bool ssAuditSegment(AuditControl& control, AuditTables& tables, const SsSegment& segment, SsFormat format,
                    Strategy strategy);
struct SsKnownSegment {
    std::uint64_t size = 0;
    SsFormat format{};
};
// Finds the storage's record of a segment. False: there is none.
bool ssFindSegment(AuditTables& tables, std::uint32_t volume, std::uint32_t start, std::uint32_t offset,
                   SsKnownSegment& known);

using SsIsOwned = std::function<bool(std::uint32_t volume, std::uint32_t start, std::uint32_t offset)>;
// Restores missing rows of segments on sequential volumes.
void ssAdoptSegments(AuditControl& control, AuditTables& tables, const std::vector<SsSegment>& lost,
                     const SsIsOwned& isOwned);

// Frees a volume's segments that belong to no file, according to `isOwned`. Other transactions may run meanwhile.
[[nodiscard]] SsRc ssRepairVolume(const PoolVolume& volume, const SsIsOwned& isOwned, std::uint32_t& removed);
// Removes a segment from its file, since its data is lost.
using SsForget = std::function<void(std::uint32_t volume, std::uint32_t start, std::uint32_t offset)>;
[[nodiscard]] int ssAuditSpace(AuditControl& control, const SsIsOwned& isOwned, const SsForget& forget);
