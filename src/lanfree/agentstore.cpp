// Storing on volumes of the server. The data gets its frames here, as it does on the server for clients of its own.
#include "bitfile/bf.h"
#include "lanfree/agentdata.h"
#include "messages/lanfree.h"
#include "output/outmsg.h"
#include "session/data/smdata.h"
#include "session/verbs/verbs.h"

// ---- Volumes -------------------------------------------------------------------------------------------------------

AgentStore::AgentStore(SmStgAgentCtl& ctl) : ctl(ctl)
{
    volumes.openNext = [this](auto& row, auto& volume) { return openNext(row, volume); };
    volumes.noteFull = [this](const AgentVolume& row) {
        VerbBuilder report = agentMediaVerb(AgentMedia::volumeFull);
        agentPutVolume(report, row);
        (void)this->ctl.server->send(report); // a lost server is noticed with the next question
    };
}

PvrRc AgentStore::open(const AgentVolume& row, std::unique_ptr<PvrVolume>& volume) const
{
    const auto devClass = std::make_shared<const DevClass>(
        DevClass{.id = row.classId, .name = row.className, .type = DeviceType::file, .capacity = row.capacity});
    PvrMountPoint mountPoint;
    if (const PvrRc rc = mountPoint.acquire(devClass, true)) return rc;
    const PvrMode mode = row.isEmpty ? PvrMode::writeEmpty : PvrMode::write;
    return pvrOpen(std::move(mountPoint), {row.name, row.id, mode, row.capacity}, volume);
}

// Until the server has confirmed that it is open here, somebody else may still get the volume.
SsRc AgentStore::openNext(AgentVolume& row, std::unique_ptr<PvrVolume>& volume)
{
    using namespace vb::LFStoreMgr;
    for (;;) {
        VerbBuilder question = agentMediaVerb(AgentMedia::needVolume);
        question.set(wait, 1);
        const Verb answer = ctl.ask(question, AgentMedia::useVolume);
        if (!answer) return ssInternal;
        if (answer[rc]) return static_cast<SsRc>(answer[rc]);
        if (!agentReadVolume(answer, row)) return ssInternal;
        const PvrRc opened = open(row, volume);
        VerbBuilder report = agentMediaVerb(AgentMedia::mounted, opened);
        agentPutVolume(report, {.id = row.id});
        const Verb noted = ctl.ask(report, AgentMedia::mountNoted);
        if (!noted) return ssInternal;
        if (!opened && !noted[rc]) return ssOk;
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
    for (;;) {
        const std::span<std::byte> room = bitfile.room();
        std::size_t received = 0;
        if (SmRecvNextData(ctl.client, room, received)) return ssSinkFailed;
        if (received > 0)
            if (const SsRc rc = bitfile.take(received)) return rc;
        size += received;
        if (received < room.size()) return size ? ssOk : ssNoData;
    }
}

bool AgentStore::CreateBitfile(const Verb& decision)
{
    using namespace vb::LFAgentOp;
    constexpr std::uint16_t joins = 3;
    const std::span<const std::byte> sent = decision[headerVerb];
    const std::vector<std::byte> header(sent.begin(), sent.end());
    if (decision[storeAction] != joins) {
        if (volumes.volume && decision[value71] != volumes.row.id) volumes.volume.reset(); // it belongs elsewhere
        asStoreShared(bitfile, volumes, static_cast<std::int32_t>(decision[poolId]), {0, decision[objId]});
        bytes = objects = 0;
        isOpen = true;
    }
    if (SmBeginDataRecv(ctl.client, header) != 0) return false;
    std::uint64_t size = 0;
    const BfRc rc = reasonOf(receive(size));
    if (smHasEnded(ctl.client) || smHasEnded(ctl.proxy())) return false;
    if (rc && SmAbsorbData(ctl.client, 2, rc) != 0) return false;
    bytes += size;
    VerbBuilder report = agentMediaVerb(AgentMedia::endOfData, rc);
    agentPutAmounts(report, {.first = bytes, .second = size, .count = ++objects});
    return ctl.server->send(report);
}

void AgentStore::endTxn()
{
    isEnding = true;
    if (!isOpen) volumes.volume.reset();
}

bool AgentStore::close()
{
    SsStored stored;
    const BfRc rc = isOpen ? reasonOf(bitfile.close(stored)) : bfInternal;
    isOpen = false;
    if (isEnding) volumes.volume.reset();
    if (smHasEnded(ctl.proxy())) return false;
    VerbBuilder report = agentMediaVerb(AgentMedia::endOfData, rc);
    if (!rc) {
        agentPutSegments(report, volumes.written);
        agentPutVolume(report, volumes.row);
    }
    return ctl.server->send(report);
}
