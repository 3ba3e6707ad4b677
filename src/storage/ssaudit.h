// The parts of the storage in the audit of the database. Nothing else works with the database meanwhile.
#pragma once

#include <functional>

#include "db/audit.h"
#include "storage/ss.h"

[[nodiscard]] int ssAudit(AuditControl& control); // of classes, pools and volumes; 0, or why it could not go on

// Before files are looked at: parts of segments that have lost their way.
class AuditTables;
void ssRestoreSegments(AuditControl& control, AuditTables& tables);
// What bitfiles say of their segments. False: the volume has lost a part of it.
struct SsSegment;
enum class SsFormat : std::uint32_t;
bool ssAuditSegment(AuditControl& control, AuditTables& tables, const SsSegment& segment, SsFormat format,
                    Strategy strategy);
// How the storage knows a segment of which nobody else does any more. False: it does not either.
struct SsKnownSegment {
    std::uint64_t size = 0;
    SsFormat format{};
};
bool ssFindSegment(AuditTables& tables, std::uint32_t volume, std::uint32_t start, std::uint32_t offset,
                   SsKnownSegment& known);

using SsIsOwned = std::function<bool(std::uint32_t volume, std::uint32_t start, std::uint32_t offset)>;
// Segments that sequential volumes do not have where files say. They get those that nobody owns and that fit.
void ssAdoptSegments(AuditControl& control, AuditTables& tables, const std::vector<SsSegment>& lost,
                     const SsIsOwned& isOwned);

// Of the space on volumes, when the rows of files are in order: they say whether a segment belongs to one.
[[nodiscard]] SsRc ssRepairVolume(const PoolVolume& volume, const SsIsOwned& isOwned, std::uint32_t& removed);
// One whose data is lost its file must forget.
using SsForget = std::function<void(std::uint32_t volume, std::uint32_t start, std::uint32_t offset)>;
[[nodiscard]] int ssAuditSpace(AuditControl& control, const SsIsOwned& isOwned, const SsForget& forget);
