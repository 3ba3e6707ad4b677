// Reads objects from the server's volumes and sends them to the client.
#include "bitfile/bfcopy.h"
#include "lanfree/agentdata.h"
#include "session/data/smdata.h"
#include "session/verbs/verbs.h"

bool AgentRetrieve::noteVolume(const Verb& verb)
{
    AgentVolume row;
    if (!agentReadVolume(verb, row)) return false;
    volumes[row.id] = row;
    return true;
}

// The reader calls this for the volume it needs next. Only ids announced through noteVolume() are
// found. A call that finds nothing open tries to open the volume even if the id is the same as
// last time, as after letGo().
SsRc AgentRetrieve::find(std::uint32_t id, PvrVolume*& volume)
{
    const auto known = volumes.find(id);
    if (known == volumes.end()) return ssInternal;
    if (id != std::exchange(last, id)) open.reset(); // a session that reads has one mount point
    if (!open && lfOpenForServer(known->second, PvrMode::read, open) != pvrOk) return ssUnavailable;
    volume = open.get();
    return ssOk;
}

SsRc AgentRetrieve::openBitfile(const Verb& order, SsFormat format)
{
    const std::uint64_t id = order[vb::LFStoreMgr::bfId];
    const std::span<const std::byte> place = order[vb::LFStoreMgr::segments];
    // The reader is kept while orders name the same bitfile. The segments are compared as well as
    // the id, because a reader is bound to the places it was made with.
    if (reader && id == openId && std::equal(place.begin(), place.end(), openPlace.begin(), openPlace.end()))
        return ssOk;
    std::vector<AgentSegment> segments;
    reader.reset();
    // The old reader is already gone here, so a bad or empty segment list leaves none behind that
    // a later order could match.
    if (!agentReadSegments(order, segments) || segments.empty()) return ssInternal;
    const auto findVolume = [this](std::uint32_t volume, PvrVolume*& found) { return find(volume, found); };
    reader = asReadShared(findVolume, std::move(segments), format, {0, id});
    openId = id;
    openPlace.assign(place.begin(), place.end());
    return ssOk;
}

// Closes the bitfile and its volume: the server, or another session of the same restore, may need the drive.
void AgentRetrieve::letGo()
{
    // The reader goes first: find() gave it a plain pointer to the volume that open owns.
    reader.reset();
    open.reset();
}

bool AgentRetrieve::sendData(const Verb& order)
{
    using namespace vb::LFStoreMgr;
    AgentAmounts wanted;
    SsRc rc = agentReadAmounts(order, wanted) ? ssOk : ssInternal;
    const std::uint64_t before = ctl.client.objectBytes;
    std::uint64_t taken = 0;
    if (!rc) rc = openBitfile(order, static_cast<SsFormat>(wanted.format));
    const bool isPartial = wanted.kind == VB_PartialObjData;
    const auto headerSize = static_cast<std::uint16_t>(order[bfCount]);
    smBeginDataSend(ctl.client, {.headerSize = headerSize,
                                 .sendsHeader = order[lockMode] != 0,
                                 .isPartial = isPartial,
                                 .confirmAt = wanted.count,
                                 .isBegun = headerSize == 0});
    if (smSetRetrieveLength(ctl.client, wanted.second)) return false;
    if (!rc)
        rc = reader->read(wanted.first, wanted.second, [&](std::span<const std::byte> piece) {
            // Counted before sending, so a piece that the client fails to take is included.
            taken += piece.size();
            return smSendData(ctl.client, piece);
        });
    if (smHasEnded(ctl.client) || smHasEnded(ctl.proxy())) return false;
    if (rc) letGo(); // also when the server asks for nothing, so that others get the drive
    // Only these results reach the server as they are; any other failure is reported as
    // bfReadFailed.
    const bool isTold = !rc || rc == ssSinkFailed || rc == ssUnavailable || rc == ssDamaged;
    VerbBuilder report = agentMediaVerb(AgentMedia::endOfData, isTold ? bfStorageRc(rc) : bfReadFailed);
    // objectBytes keeps running across orders, so the difference is this order's share: 1000
    // before and 1500 after give 500.
    agentPutAmounts(report, {.first = taken, .second = ctl.client.objectBytes - before});
    return ctl.server->send(report) && smFlushVerb(ctl.proxy());
}
