// Gives storage agents the ids that they ask for.
#include "peers/agentdatabase_private.h"
#include "session/assignid.h"

bool peerDoAssignIds(SmSession& sess, const Verb& verb)
{
    namespace V = vb::AssignIDRequestResp;
    constexpr std::uint32_t most = 32;
    const std::uint32_t kind = verb[vb::AssignIDRequest::keyType];
    std::vector<std::uint64_t> ids;
    const int result = smMakeIds(static_cast<IdKind>(kind), std::min(most, verb[vb::AssignIDRequest::count]), ids);
    std::vector<std::byte> sent(ids.size() * sizeof(std::uint64_t));
    for (std::size_t i = 0; i < ids.size(); i++) putBe64(&sent[i * 8], std::rotl(ids[i], 32)); // the low half first
    VerbBuilder answer(VB_AssignIDRequestResp);
    answer.set(V::rc, static_cast<std::uint32_t>(result))
        .set(V::keyType, kind)
        .set(V::count, static_cast<std::uint32_t>(ids.size()))
        .set(V::ids, sent);
    return smSendVerb(sess, answer);
}
