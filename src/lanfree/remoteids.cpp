// Ids that a storage agent gets from its server.
#include "lanfree/remote.h"

#include "kernel/latch.h"
#include "lanfree/dbsession.h"
#include "session/assignid.h"
#include "session/verbs/verbs.h"

static int smIdVerbReq(IdKind kind, std::uint32_t count, std::vector<std::uint64_t>& ids)
{
    using namespace vb::AssignIDRequestResp;
    constexpr std::size_t idSize = 8;
    VerbBuilder question(VB_AssignIDRequest);
    question.set(vb::AssignIDRequest::keyType, static_cast<std::uint32_t>(kind)).set(vb::AssignIDRequest::count, count);
    DbExchange exchange;
    const Verb answer = exchange.ask(question, VB_AssignIDRequestResp);
    if (!answer || answer[keyType] != static_cast<std::uint32_t>(kind)) return idsNotServed;
    const std::span<std::byte> sent = answer[vb::AssignIDRequestResp::ids];
    const std::size_t came =
        std::min<std::size_t>({count, answer[vb::AssignIDRequestResp::count], sent.size() / idSize});
    for (std::size_t i = 0; i < came; i++) { // the low half of each id comes first
        const std::byte* const id = &sent[i * idSize];
        ids.push_back(be32(id) | std::uint64_t{be32(id + 4)} << 32);
    }
    if (!ids.empty()) return 0;
    return answer[rc] ? static_cast<int>(answer[rc]) : idsNotServed;
}

// ---- Objects -------------------------------------------------------------------------------------------------------

static PkMutex mutex{"object ids"};
static Latch latch;
static std::vector<std::uint64_t> objectIds GUARDED_BY(mutex);

int lfAssignObjectId(std::uint64_t& id)
{
    constexpr std::uint32_t atOnce = 32;
    const Locked lock(mutex);
    const LatchHeld held(latch, latchExclusive, mutex, HERE);
    if (objectIds.empty()) {
        std::vector<std::uint64_t> fresh;
        {
            const Unlocked unlocked(mutex);
            if (const int rc = smIdVerbReq(IdKind::object, atOnce, fresh)) return rc;
        }
        objectIds.assign(fresh.rbegin(), fresh.rend());
    }
    id = objectIds.back();
    objectIds.pop_back();
    return 0;
}

int lfAssignVolumeId(std::uint64_t& id)
{
    std::vector<std::uint64_t> ids;
    const int rc = smIdVerbReq(IdKind::volume, 1, ids);
    if (!rc) id = ids.front();
    return rc;
}
