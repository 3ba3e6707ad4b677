// Disk volumes: files and block devices of a fixed size.
#pragma once

#include <cstdint>

#include "storage/ssaudit.h"
#include "storage/sstransfer.h"

int dsStart(); // not 0: failed, with a message
void dsHalt();
std::vector<std::string> dsVolumeNames(); // of all defined volumes
[[nodiscard]] SsRc dsVaryOn(std::uint32_t volume, OutStreamDesc* waits);
[[nodiscard]] SsRc dsVaryOff(std::uint32_t volume, OutStreamDesc* waits);
// Checks a volume on which no objects are known. ssVolHasData: blocks or segments are allocated. With `fixes` they are
// freed if the volume is read-only; if not, `fixes` becomes false.
[[nodiscard]] SsRc dsAuditEmptyVol(TmTxnDesc* txn, std::uint32_t volume, bool& fixes);

// Makes a volume's map of free blocks from its segments, if the map is missing.
[[nodiscard]] SsRc dsRecreateMap(std::uint32_t volume, bool& isMissing);

// ---- Displays ------------------------------------------------------------------------------------------------------

void dsShowOnline(OutStreamDesc* out);
[[nodiscard]] SsRc dsShowVolume(OutStreamDesc* out, TmTxnDesc* txn, std::uint32_t volume);
[[nodiscard]] SsRc dsShowFreeMap(OutStreamDesc* out, TmTxnDesc* txn, std::uint32_t volume);
struct DsBlocks {
    std::uint32_t first = 0, count = 1;
};
[[nodiscard]] SsRc dsShowBlocks(OutStreamDesc* out, TmTxnDesc* txn, std::uint32_t volume, const DsBlocks& blocks);

// ---- The audit of the database -------------------------------------------------------------------------------------

class AuditTables;
struct AuditControl;
void dsAuditVolumes(AuditControl& control, AuditTables& tables);
void dsRestoreRanges(AuditControl& control, AuditTables& tables);
// False: the segment's ranges of blocks do not fit its size, and cannot be corrected.
bool dsAuditSegment(AuditControl& control, AuditTables& tables, const SsSegment& segment, SsFormat format);
bool dsFindSegment(AuditTables& tables, const SsSegment& place, SsKnownSegment& known);
[[nodiscard]] int dsAuditSpace(AuditControl& control, const SsIsOwned& isOwned, const SsForget& forget);
