// Disk volumes: files and block devices of a fixed size, whose blocks are taken in any order.
#pragma once

#include <cstdint>

#include "storage/ssaudit.h"
#include "storage/sstransfer.h"

int dsStart(); // brings all volumes online that can be used; 0, or not after a message
void dsHalt();
std::vector<std::string> dsVolumeNames(); // of all volumes, online or not
[[nodiscard]] SsRc dsVaryOn(std::uint32_t volume, outStreamDesc* waits);
[[nodiscard]] SsRc dsVaryOff(std::uint32_t volume, outStreamDesc* waits);
// Of a volume without objects. ssVolHasData: blocks or segments are taken there all the same. With `fixes` they become
// free, unless somebody could be storing there; then that is false afterwards.
[[nodiscard]] SsRc dsAuditEmptyVol(tmTxnDesc* txn, std::uint32_t volume, bool& fixes);

// Disk volumes whose maps of free blocks are lost cannot go online. Each gets a new one, made from what lies on it.
// `isMissing` tells whether this volume's was.
[[nodiscard]] SsRc dsRecreateMap(std::uint32_t volume, bool& isMissing);

// ---- Displays ------------------------------------------------------------------------------------------------------

void dsShowOnline(outStreamDesc* out);
[[nodiscard]] SsRc dsShowVolume(outStreamDesc* out, tmTxnDesc* txn, std::uint32_t volume);
[[nodiscard]] SsRc dsShowFreeMap(outStreamDesc* out, tmTxnDesc* txn, std::uint32_t volume);
struct DsBlocks {
    std::uint32_t first = 0, count = 1;
};
[[nodiscard]] SsRc dsShowBlocks(outStreamDesc* out, tmTxnDesc* txn, std::uint32_t volume, const DsBlocks& blocks);

// ---- The audit of the database -------------------------------------------------------------------------------------

class AuditTables;
struct AuditControl;
// Volumes as the catalogue and the disks know them: each is made from the other where it is lost.
void dsAuditVolumes(AuditControl& control, AuditTables& tables);
void dsRestoreRanges(AuditControl& control, AuditTables& tables);
// A segment in which so much of a file should lie. False: it has lost some of its blocks.
bool dsAuditSegment(AuditControl& control, AuditTables& tables, const SsSegment& segment, SsFormat format);
bool dsFindSegment(AuditTables& tables, const SsSegment& place, SsKnownSegment& known);
[[nodiscard]] int dsAuditSpace(AuditControl& control, const SsIsOwned& isOwned, const SsForget& forget);
