// Sequential volumes: they are written from their beginning to their end, by one transaction at a time. Room that
// becomes free on one is used again when nothing on it is left.
#pragma once

#include <functional>
#include <set>
#include <span>

#include "kernel/pkthread.h"
#include "storage/ss.h"
#include "storage/ssaudit.h"
#include "storage/sstransfer.h"

int asStart(); // 0, or not after a message
void asHalt();

// What a pool keeps together, so that few volumes have it. `isOn` says whether a volume has some of it; without that
// the pool keeps nothing together.
struct AsCluster {
    std::uint64_t id = 0;         // equal for all that belongs together
    std::uint32_t lastVolume = 0; // where it has stopped; 0: nowhere yet
    std::function<bool(std::uint32_t volume)> isOn = nullptr;
};
// Whose data the transaction stores in the pool from now on.
void asKeepTogether(tmTxnDesc* txn, std::int32_t pool, AsCluster cluster);
// To which it writes only when there are no others.
void asAvoid(tmTxnDesc* txn, std::set<std::uint32_t> volumes);

struct AsUse { // a volume that somebody uses; for writing until his transaction ends
    std::uint32_t volume = 0;
    std::string name{};
    std::int32_t pool = 0;
    std::string poolName{};
    bool isOutput = false;
    ThreadContext user{};
};
std::vector<AsUse> asListUses();
std::set<std::uint32_t> asListOutputs(); // volumes to which somebody writes
bool asIsUsed(std::uint32_t volume);
bool asForgetUses(std::uint32_t volume); // takes it off these lists; false: it was on none
int asSidesOf(std::uint32_t volume);
bool asHasKey(std::uint32_t volume); // of its own, by which its data are encrypted
// What its row tells of how it was recorded; whether that was something else.
bool asCorrectFormat(std::uint32_t volume, std::uint32_t format);

// Tests that sessions which wait for each other's volumes are found: two of them, then three and four, of which each
// has one of the volumes and wants the next one.
void asShowVolDeadlock(outStreamDesc* out, std::span<const std::uint32_t> volumes);

struct AsVolumeContent { // what the volume must have
    std::uint32_t id = 0;
    std::string name{}, position{}; // where the next block goes
    std::uint64_t written = 0;      // bytes
    bool isUsed = false;            // somebody writes there: all this is about to change
    Date lastWrite{};
};
[[nodiscard]] SsRc asListContents(std::uint32_t classId, std::vector<AsVolumeContent>& volumes);

struct AsErrors { // write errors of a scratch volume since the server's start
    std::uint32_t volume = 0;
    std::string name{};
    std::uint32_t count = 0;
};
std::vector<AsErrors> asListErrors();
bool asForgetErrors(std::uint32_t volume); // false: there were none

// How much of a volume is still wanted: deleted files in aggregates take room, but nobody will read it again.
[[nodiscard]] SsRc asChangeVolLogOcc(tmTxnDesc* txn, std::uint32_t volume, std::int64_t bytes);
VolumeAccess asGetVolAccess(tmTxnDesc* txn, std::uint32_t volume); // of one that is gone: destroyed
// What it takes to read it: it is a file, lies in a drive, comes by itself, or somebody has to bring it.
enum class AsDistance { file, drive, library, outside };
AsDistance asDistanceOf(tmTxnDesc* txn, std::uint32_t volume);

// Of a volume without objects. ssVolHasData: its rows say something else. With `fixes` they are right now.
[[nodiscard]] SsRc AsAuditVol(tmTxnDesc* txn, std::uint32_t volume, bool& fixes);
// Makes the rows of a volume fit to its segments, when nobody uses it.
[[nodiscard]] SsRc asCheckVolTables(const PoolVolume& volume, bool& isRepaired);

// ---- The audit of the database -------------------------------------------------------------------------------------

// Volumes as the catalogue and the sequential pools know them: each is made from the other where it is lost.
void asAuditVolumes(AuditControl& control, AuditTables& tables);
std::optional<std::uint32_t> asClassOf(AuditTables& tables, std::int32_t pool); // as its volumes tell
// False: nobody knows any more where on its volume the segment is.
bool asAuditSegment(AuditControl& control, AuditTables& tables, const SsSegment& segment);
bool asFindSegment(AuditTables& tables, const SsSegment& place, SsKnownSegment& known);
void asAdoptSegments(AuditControl& control, AuditTables& tables, const std::vector<SsSegment>& lost,
                     const SsIsOwned& isOwned);
[[nodiscard]] int asAuditSpace(AuditControl& control, const SsIsOwned& isOwned);
