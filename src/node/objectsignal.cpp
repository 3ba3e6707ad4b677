// Events that begin the retention of archives, and holds that keep them in any case.
#include "inventory/imretention.h"

#include "node/nodesession.h"

enum ObjectSignal : std::uint8_t { beginRetention = 1, hold = 2, release = 3 }; // fixed: sent

static int reasonOf(const NodeSession& session, ImRc rc)
{
    if (rc == imIsSet) return nodeInvalidVerb;
    if (rc == imHeldAlready) return nodeHeldAlready;
    return rc ? nodeReasonOf(session, rc) : nodeOk;
}

static int doObjectSignal(NodeSession& session, const Verb& verb)
{
    constexpr std::size_t idSize = 8;
    const SmSession& sess = session.sess;
    const std::uint8_t signal = verb[vb::ObjectSignal::signal];
    const std::span<const std::byte> ids = verb[vb::ObjectSignal::objIds];
    const std::size_t count = ids.size() / idSize;
    if (count > sess.txnGroupMax) return nodeTooMany;
    if (signal < beginRetention || signal > release) return nodeInvalidVerb;
    const ImOwner owner{sess.nodeId, sess.owner};
    for (std::size_t i = 0; i < count; i++) {
        const std::uint64_t id = be64(&ids[i * idSize]);
        const ImRc rc = signal == beginRetention ? imInitArchiveRetention(*session.txn, id, owner)
                                                 : imSetArchiveHold(*session.txn, id, signal == hold, owner);
        if (rc) return reasonOf(session, rc);
    }
    return nodeOk;
}

static const NodeVerbs verbs{{VB_ObjectSignal, NodeRule::update, doObjectSignal}};
