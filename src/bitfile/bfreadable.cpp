/*
 * Judges whether a copy of an object can be read, first from what the database says about its
 * volumes and then by reading the data. The database checks build on each other: a byte range
 * gives a set of volumes, and each of these must be online and readable. BfReadTest::find collects
 * the candidate copies and hands them one by one to read, which repeats the volume check before it
 * touches data. Both share `done`, the count of bytes already read, and the reader stays open
 * between calls while pool and bitfile stay the same.
 */
#include "bitfile/bfreadable.h"

#include "bitfile/bf_private.h"
#include "bitfile/bfcopy.h"
#include "platform/filesystem.h"

// ---- According to the database --------------------------------------------------------------------------------------

VolumeAccess bfAccessOf(TmTxnDesc* txn, std::uint32_t id)
{
    VolumeName name{id};
    VolumeStatus status;
    if (volumeNames.fetch(txn, name) != tbOk) return VolumeAccess::unavailable;
    PoolVolume volume{name.name};
    const bool isThere = poolVolumes.fetch(txn, volume) == tbOk && ssGetVolumeStatus(txn, volume, status) == ssOk;
    return isThere && status.state != VolumeState::offline ? status.access : VolumeAccess::unavailable;
}

bool bfCanReadVolume(TmTxnDesc* txn, std::uint32_t id) { return bfAccessOf(txn, id) <= VolumeAccess::readOnly; }

std::set<std::uint32_t> bfVolumesOf(const BfCopy& copy, const AggregatedFile& place)
{
    // Offsets in `place` count data, but segments count stored bytes, which include a header per
    // frame. If a frame had 1000 bytes with a header of 10, data offset 1980 would be in frame 2,
    // at stored offset 2000. The lower bound keeps the divisor from falling below one header.
    const std::uint64_t frame = std::max(ssGetFrameSize(copy.stored.format), 2 * ssFrameHeader);
    const auto beginOfFrame = [=](std::uint64_t at) { return at / (frame - ssFrameHeader) * frame; };
    const std::uint64_t from = beginOfFrame(place.offset);
    const std::uint64_t to = place.length ? beginOfFrame(place.offset + place.length - 1) + frame : UINT64_MAX;
    std::uint64_t begin = 0;
    std::set<std::uint32_t> volumes;
    for (const SsSegment& segment : copy.stored.segments) {
        const std::uint64_t end = begin + segment.size;
        if (begin < to && from < end) volumes.insert(segment.volume);
        begin = end;
    }
    return volumes;
}

bool bfAreVolumesReadable(TmTxnDesc* txn, const BfCopy& copy, const AggregatedFile& place)
{
    const std::set<std::uint32_t> volumes = bfVolumesOf(copy, place);
    return std::all_of(volumes.begin(), volumes.end(), [txn](std::uint32_t id) { return bfCanReadVolume(txn, id); });
}

bool bfCanReadCopy(TmTxnDesc* txn, const BfCopy& copy) { return !copy.isDamaged && bfAreVolumesReadable(txn, copy); }

// ---- By reading the data --------------------------------------------------------------------------------------------

BfReadTest::BfReadTest(BfSession& session, TmTxnDesc* txn, BfIsAsked isAsked, bool marks)
    : session(session), txn(txn), isAsked(std::move(isAsked)), marks(marks)
{
}
BfReadTest::~BfReadTest() = default;

BfRc BfReadTest::read(const BfCandidate& one, std::uint64_t& done)
{
    const BfCopy& copy = one.copy;
    const std::pair now(copy.cluster.pool, copy.id);
    // An earlier copy may have failed just after delivering its last byte; then nothing is left to
    // read.
    if (done && done == (one.place.length ? one.place.length : copy.stored.bytes)) return bfOk;
    if (!bfAreVolumesReadable(txn, copy, one.place)) return bfUnavailable;
    if (!reader || open != now) {
        for (const std::uint32_t id : bfVolumesOf(copy))
            if (VolumeName volume{id}; volumeNames.fetch(txn, volume) == tbOk) fileForgetCached(volume.name);
        reader = std::make_unique<SsReader>(txn, SsGroup{0, copy.id}, copy.stored);
        open = now;
    }
    const std::uint64_t left = one.place.length ? one.place.length - done : 0;
    const SsRc rc = reader->read(one.place.offset + done, left, [&](std::span<const std::byte> piece) {
        // Counts bytes even if the read fails later, so that the next copy can go on from there.
        done += piece.size();
        return session.state->isCancelled ? -1 : 0;
    });
    if (rc == ssSinkFailed) return bfCancelled;
    const BfRc result = rc == ssBeyondEnd || rc == ssPastEnd ? bfDamaged : bfStorageRc(rc);
    if (result == bfMoved || (marks && bfMeansDamage(result) && !bfMarkDamaged(copy))) return bfLockConflict;
    return result;
}

BfRc BfReadTest::find(std::uint64_t object, BfCandidate& good)
{
    const bool joins = !isAsked;
    std::vector<AggregatedFile> places;
    std::vector<BfCandidate> candidates;
    if (const BfRc rc = bfFindPlaces(txn, object, places)) return rc;
    if (const BfRc rc = bfFindCandidates(txn, places, candidates, false)) return rc;
    BfRc answer;
    std::uint64_t done = 0, before;
    // Joined reading starts another round as long as the last one got further: if A stops at 300
    // and B at 500, A is tried again from 500.
    do {
        before = done;
        answer = bfNotFound;
        for (BfCandidate& one : candidates) {
            if (!joins && !isAsked(one.copy)) continue;
            if (!joins) done = 0;
            const BfRc result = read(one, done);
            if (!result) good = std::move(one);
            if (!result || result == bfCancelled) return result;
            // A later result replaces bfDamaged, so bfDamaged remains only if no copy in the round
            // failed for another reason.
            if (answer == bfNotFound || answer == bfDamaged) answer = result;
        }
    } while (joins && done > before);
    return answer;
}

BfRc BfReadTest::find(std::uint64_t object)
{
    BfCandidate good;
    return find(object, good);
}
