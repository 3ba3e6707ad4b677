// Events that begin the retention of archives, and holds that keep them in any case.
#include "inventory/imretention.h"

#include "node/node.h"

enum ObjectSignal : std::uint8_t { beginRetention = 1, hold = 2, release = 3 }; // fixed: sent

// Two results get reasons of their own, so that the client can tell an object that is already held
// from other failures.
static int reasonOf(const NodeSession& node, ImRc rc)
{
    if (rc == imIsSet) return nodeInvalidVerb;
    if (rc == imHeldAlready) return nodeHeldAlready;
    return rc ? nodeReasonOf(node, rc) : nodeOk;
}

static int doObjectSignal(NodeSession& node, const Verb& verb)
{
    constexpr std::size_t idSize = 8;
    const SmSession& sess = node.sess;
    const std::uint8_t signal = verb[vb::ObjectSignal::signal];
    const std::span<const std::byte> ids = verb[vb::ObjectSignal::objIds];
    // The division drops an incomplete id at the end: 20 bytes count as two ids.
    const std::size_t count = ids.size() / idSize;
    if (count > sess.txnGroupMax) return nodeTooMany;
    // Both checks come before the first object is touched. The loop relies on this one: whatever
    // is not beginRetention must be hold or release there, and the comparison with hold tells
    // these two apart.
    if (signal < beginRetention || signal > release) return nodeInvalidVerb;
    const ImOwner owner{sess.nodeId, sess.owner};
    for (std::size_t i = 0; i < count; i++) {
        const std::uint64_t id = be64(&ids[i * idSize]);
        const ImRc rc = signal == beginRetention ? imInitArchiveRetention(*node.txn, id, owner)
                                                 : imSetArchiveHold(*node.txn, id, signal == hold, owner);
        // Ids before the failed one have already been changed in node.txn.
        if (rc) return reasonOf(node, rc);
    }
    return nodeOk;
}

static const NodeVerbs verbs{{VB_ObjectSignal, NodeRule::update, doObjectSignal}};
