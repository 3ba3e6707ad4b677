// Gives storage agents the ids that they ask for.
#include "server/smdbserver_private.h"
#include "session/assignid.h"

bool smDoAssignIds(SESSDESC& sess, const Verb& verb)
{
    constexpr std::uint32_t most = 32;
    const std::uint32_t kind = verb[vb::AssignIDRequest::keyType];
    std::vector<std::uint64_t> ids;
    const int result = smMakeIds(static_cast<IdKind>(kind), std::min(most, verb[vb::AssignIDRequest::count]), ids);

    std::vector<std::byte> sent(ids.size() * sizeof(std::uint64_t));
    for (std::size_t i = 0; i < ids.size(); i++) {
        putBe32(&sent[i * 8], static_cast<std::uint32_t>(ids[i]));
        putBe32(&sent[i * 8 + 4], static_cast<std::uint32_t>(ids[i] >> 32));
    }
    using namespace vb::AssignIDRequestResp;
    VerbBuilder answer(VB_AssignIDRequestResp);
    answer.set(rc, static_cast<std::uint32_t>(result))
        .set(keyType, kind)
        .set(count, static_cast<std::uint32_t>(ids.size()))
        .set(vb::AssignIDRequestResp::ids, sent);
    return smSendVerb(sess, answer) == 0;
}
