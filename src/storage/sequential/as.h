// Sequential volumes: written from beginning to end, by one transaction at a time. Freed space on a volume is only used
// again when the whole volume is empty.
#pragma once

#include <functional>
#include <set>
#include <span>

#include "kernel/pkthread.h"
#include "storage/ss.h"
#include "storage/ssaudit.h"
#include "storage/sstransfer.h"

int asStart(); // not 0: failed, with a message
void asHalt();
// Has empty volumes checked, as each hour: scratch volumes leave their pools, unless they are away. The start also
// counts all scratch volumes.
[[nodiscard]] SsRc asCheckEmptyVolumes(bool isStart = false);

// Data that a pool keeps together on few volumes. `isOn`: whether a volume has some of it; null: no collocation.
struct AsCluster {
    std::uint64_t id = 0;
    std::uint32_t lastVolume = 0; // 0: none
    std::function<bool(std::uint32_t volume)> isOn = nullptr;
};
// From now on the transaction stores data of this cluster in the pool.
void asKeepTogether(TmTxnDesc* txn, std::int32_t pool, AsCluster cluster);
// The transaction only writes to these volumes if no other volume is free.
void asAvoid(TmTxnDesc* txn, std::set<std::uint32_t> volumes);

struct AsUse { // a volume in use
    std::uint32_t volume = 0;
    std::string name{};
    std::int32_t pool = 0;
    std::string poolName{};
    bool isOutput = false;
    ThreadContext user{};
};
std::vector<AsUse> asListUses();
std::set<std::uint32_t> asListOutputs(); // volumes that are being written
bool asIsUsed(std::uint32_t volume);
bool asForgetUses(std::uint32_t volume); // false: the volume was not listed
int asSidesOf(std::uint32_t volume);
// The drive that has written this part of a tape, and when; empty: not known.
std::string asWriterOf(TmTxnDesc* txn, std::uint32_t volume, std::uint32_t start, std::uint32_t offset);
bool asHasKey(std::uint32_t volume); // whether the volume has its own encryption key
// True: the volume's row has been changed.
bool asCorrectFormat(std::uint32_t volume, std::uint32_t format);

void asShowVolDeadlock(OutStreamDesc* out, std::span<const std::uint32_t> volumes);

struct AsVolumeContent { // what a volume should contain
    std::uint32_t id = 0;
    std::string name{}, position{}; // `position`: the place of the next block
    std::uint64_t written = 0;      // bytes
    bool isUsed = false;            // the volume is being written
    bool isPending = false;
    Date lastWrite{};
};
[[nodiscard]] SsRc asListContents(std::uint32_t classId, std::vector<AsVolumeContent>& volumes);

struct AsErrors { // counted errors of a scratch volume
    std::uint32_t volume = 0;
    std::string name{};
    std::uint32_t count = 0;
};
std::vector<AsErrors> asListErrors();
bool asForgetErrors(std::uint32_t volume); // false: there were none

// Changes the recorded number of bytes that are still needed on a volume.
[[nodiscard]] SsRc asChangeVolLogOcc(TmTxnDesc* txn, std::uint32_t volume, std::int64_t bytes);
// How a volume can be read: as a file, in another way without an operator, or after an operator has brought it.
enum class AsDistance { file, library, outside };
AsDistance asDistanceOf(TmTxnDesc* txn, std::uint32_t volume, VolumeAccess& access); // destroyed: there is no volume

// Checks the rows of a volume without known objects. ssVolHasData: rows were wrong; with `fixes` they are corrected.
[[nodiscard]] SsRc asAuditVol(TmTxnDesc* txn, std::uint32_t volume, bool& fixes);
// Corrects the rows of a volume according to its segments, unless the volume is in use.
[[nodiscard]] SsRc asCheckVolTables(const PoolVolume& volume, bool& isRepaired);

// ---- The audit of the database -------------------------------------------------------------------------------------

void asAuditVolumes(AuditControl& control, AuditTables& tables);
std::optional<std::uint32_t> asClassOf(AuditTables& tables, std::int32_t pool); // the id of the pool's device class
// False: the segment's place on the volume is unknown.
bool asAuditSegment(AuditControl& control, AuditTables& tables, const SsSegment& segment);
bool asFindSegment(AuditTables& tables, const SsSegment& place, SsKnownSegment& known);
void asAdoptSegments(AuditControl& control, AuditTables& tables, const std::vector<SsSegment>& lost,
                     const SsIsOwned& isOwned);
[[nodiscard]] int asAuditSpace(AuditControl& control, const SsIsOwned& isOwned);
