// Stores clients' objects on the server's volumes, in the server's own format.
#include "bitfile/bf.h"
#include "device/blame.h"
#include "device/mms/mms.h"
#include "device/pvrbegun.h"
#include "device/tape/pvrtape.h"
#include "lanfree/agentdata.h"
#include "lanfree/agentdevices.h"
#include "session/data/smdata.h"
#include "session/verbs/verbs.h"

// ---- Volumes -------------------------------------------------------------------------------------------------------

AgentStore::AgentStore(SmStgAgentCtl& ctl) : ctl(ctl)
{
    // Both callbacks capture this, so the store must stay at its address as long as volumes can
    // call them.
    volumes.openNext = [this](auto& row, auto& volume) { return openNext(row, volume); };
    volumes.noteFull = [this](const AgentVolume& row) {
        VerbBuilder report = agentMediaVerb(AgentMedia::volumeFull);
        agentPutVolume(report, row);
        (void)this->ctl.server->send(report); // a lost server is noticed with the next question
    };
}

// Checks that the first block names this volume: on this machine, the path may lead to a file of another directory.
static PvrRc checkFile(std::unique_ptr<PvrVolume>& volume)
{
    // A failed check also closes the volume, so that the caller never holds one that did not pass.
    std::vector<std::byte> first(pvrBlockSize);
    std::size_t size = 0;
    const PvrRc rc = volume->readAhead(0, first, size);
    if (rc) volume.reset();
    return rc;
}

// Turns the server's row into an open volume: find the class, get a mount point, mount a scratch
// volume if the row asks for one, then open. Failing steps return at once with their own code.
// AgentStore writes through this, AgentRetrieve reads.
PvrRc lfOpenForServer(const AgentVolume& row, PvrMode mode, std::unique_ptr<PvrVolume>& volume)
{
    DevClassPointer devClass = lfFindClass(row.classId);
    // A doubtful volume is refused only for writing; reading it may still be tried.
    if (!devClass || (mode != PvrMode::read && pvrIsDoubtful(row.name, true))) return pvrUnreachable;
    const bool isFile = devClass->type == DeviceType::file;
    if (isFile) { // the volume's name already has the directory
        auto file = DevClass{.id = row.classId, .name = row.className, .type = DeviceType::file};
        file.capacity = row.capacity;
        devClass = std::make_shared<const DevClass>(std::move(file));
        if (mode == PvrMode::writeEmpty) mode = PvrMode::write; // `write` creates no file
    }
    PvrMountPoint mountPoint;
    if (const PvrRc rc = mountPoint.acquire(devClass, pvrRankOf(mode), true, row.name)) return rc;
    PvrRequest request{row.name, row.id, mode, row.capacity};
    request.attributes = row.attributes;
    const PvrTypeRow* const type = pvrTypeOf(*devClass);
    // Tells the open how much data precedes the position, in bytes: with 10 blocks before it,
    // written is 10 times pvrBlockSize.
    if (type && type->blocksBefore) request.written = type->blocksBefore(row.position) * pvrBlockSize;
    PvrBegun begun;
    if (row.isNewScratch)
        if (const PvrRc rc = pvrMountScratch(*devClass, row.id, ".BFS", request.name, begun)) return rc;
    const PvrRc rc = pvrOpen(std::move(mountPoint), request, volume);
    // The scratch volume was mounted for this open alone, so its library entry is removed again
    // when the open fails.
    if (rc && row.isNewScratch) mmsDeleteVolume(devClass->library, request.name);
    return rc || !isFile ? rc : checkFile(volume);
}

// What the server is told about a volume after the attempt to open it.
static AgentVolume describe(const AgentVolume& row, const PvrVolume* volume)
{
    // Without an open volume only the id is filled in, which still tells the server which attempt
    // is meant.
    AgentVolume told{.id = row.id};
    if (!volume) return told;
    told.name = volume->name;
    told.capacity = volume->capacity();
    told.attributes = volume->attributes();
    return told;
}

// Asks the server for one volume after another, until one is open.
SsRc AgentStore::openNext(AgentVolume& row, std::unique_ptr<PvrVolume>& volume)
{
    using namespace vb::LFStoreMgr;
    // Refused before the server is asked, because close() has to report the whole list of written
    // segments in one verb.
    if (volumes.written.size() >= agentMostSegments) return ssNoSpace;
    for (;;) {
        VerbBuilder question = agentMediaVerb(AgentMedia::needVolume);
        question.set(wait, 1);
        const Verb answer = ctl.ask(question, AgentMedia::useVolume);
        if (!answer) return ssInternal;
        // The server ends the loop with a result of its own, for example when it has no further
        // volume to offer.
        if (answer[rc]) return static_cast<SsRc>(answer[rc]);
        if (!agentReadVolume(answer, row)) return ssInternal;
        pvrWriteTapesFor(answer[serverId]);
        const PvrMode mode = row.isEmpty ? PvrMode::writeEmpty : PvrMode::write;
        const PvrRc failed = lfOpenForServer(row, mode, volume);
        // A scratch volume has its name only after mounting, so the row takes it from the open
        // volume.
        if (!failed) row.name = volume->name;
        // lfOpenForServer() mounts a scratch volume whenever this flag is set, so a row that has
        // been tried must not keep it.
        row.isNewScratch = false;
        VerbBuilder report = agentMediaVerb(AgentMedia::mounted, failed);
        agentPutVolume(report, describe(row, volume.get()));
        const Verb noted = ctl.ask(report, AgentMedia::mountNoted);
        if (!noted) return ssInternal;
        // Both sides must agree: even a volume that opened here is closed again if the server
        // answers the report with an error, and the loop asks for another.
        if (!failed && !noted[rc]) return ssOk;
        volume.reset();
    }
}

// ---- Objects -------------------------------------------------------------------------------------------------------

static BfRc reasonOf(SsRc rc)
{
    switch (rc) {
    case ssOk:
        return bfOk;
    case ssNoSpace:
        return bfNoSpace;
    // Seen from receive(), this code means that the client did not deliver its data, hence a
    // failed source rather than a failed write.
    case ssSinkFailed:
        return bfSourceFailed;
    case ssNoData:
        return bfNoData;
    case ssUnavailable:
        return bfUnavailable;
    default:
        return bfWriteFailed;
    }
}

SsRc AgentStore::receive(std::uint64_t& size)
{
    // Data goes straight into the bitfile's own buffer, and a buffer that is not filled marks the
    // end of the object. With room for 100 bytes, an object of 240 arrives as 100, 100 and 40; one
    // of 200 needs a third call that receives 0. The room must not be empty, or the loop would not
    // end. The caller starts size at 0.
    for (;;) {
        const std::span<std::byte> room = bitfile.room();
        std::size_t received = 0;
        if (smRecvNextData(ctl.client, room, received)) return ssSinkFailed;
        if (received > 0)
            if (const SsRc rc = bitfile.take(received)) return rc;
        size += received;
        if (received < room.size()) return size ? ssOk : ssNoData;
    }
}

bool AgentStore::createBitfile(const Verb& decision)
{
    using namespace vb::LFAgentOp;
    constexpr std::uint16_t joins = 3;
    const std::span<const std::byte> sent = decision[headerVerb];
    const std::vector<std::byte> header(sent.begin(), sent.end());
    // An object that joins goes into the bitfile already open and keeps its running totals; any
    // other action begins a new one.
    if (decision[storeAction] != joins) {
        if (volumes.volume && decision[value71] != volumes.row.id) volumes.volume.reset(); // another volume was chosen
        asStoreShared(bitfile, volumes, static_cast<std::int32_t>(decision[poolId]), {0, decision[objId]});
        bytes = objects = 0;
        isOpen = true;
    }
    if (smBeginDataRecv(ctl.client, header) != 0) return false;
    std::uint64_t size = 0;
    const BfRc rc = reasonOf(receive(size));
    if (smHasEnded(ctl.client) || smHasEnded(ctl.proxy())) return false;
    // After a storage failure the rest of the object is still taken from the client, so that the
    // session can go on with its next verb.
    if (rc && smAbsorbData(ctl.client) != 0) return false;
    bytes += size;
    VerbBuilder report = agentMediaVerb(AgentMedia::endOfData, rc);
    // Totals of the bitfile go with the size of this object: 100 bytes followed by a joined object
    // of 50 report first 150, second 50 and count 2.
    agentPutAmounts(report, {.first = bytes, .second = size, .count = ++objects});
    return ctl.server->send(report);
}

void AgentStore::endTxn()
{
    isEnding = true;
    // An open bitfile still needs its volume, so the release is then left to close().
    if (!isOpen) volumes.volume.reset();
}

bool AgentStore::close()
{
    SsStored stored;
    // Closing with no open bitfile is reported to the server as bfInternal.
    const BfRc rc = isOpen ? reasonOf(bitfile.close(stored)) : bfInternal;
    isOpen = false;
    // Released only after the bitfile is closed, since closing may still write. The row stays
    // filled in for the report below.
    if (isEnding) volumes.volume.reset();
    if (smHasEnded(ctl.proxy())) return false;
    VerbBuilder report = agentMediaVerb(AgentMedia::endOfData, rc);
    if (!rc) {
        agentPutSegments(report, volumes.written);
        agentPutVolume(report, volumes.row);
    }
    return ctl.server->send(report);
}
