// Mount points are counted for a node and a session. A session can work for several nodes, one after the other: it may
// take a mount point for one node, and give it back while it works for the next.
#include "session/smmounts.h"

#include <algorithm>
#include <map>

#include "output/trace.h"
#include "session/session.h"

namespace
{
// The order of the members matters: the map sorts by node first, so that all sessions of a node
// lie side by side for ofNode.
struct Holder {
    std::string node;
    std::uint32_t sessNum;
    auto operator<=>(const Holder&) const = default;
};
struct MountCounts {
    PkMutex mutex{"mount points of sessions"};
    std::map<Holder, int> held GUARDED_BY(mutex);

    int ofNode(std::string_view node) REQUIRES(mutex)
    {
        int sum = 0;
        // Starts at the node's lowest possible session number and stops at the next node. With
        // A/3: 2, A/7: 1 and B/3: 4, node A has 3.
        for (auto entry = held.lower_bound({std::string(node), 0}); entry != held.end(); ++entry) {
            if (entry->first.node != node) break;
            sum += entry->second;
        }
        return sum;
    }
};
} // namespace
static MountCounts counts;

static Holder holderOf(const SmSession& sess)
{
    // Released before the lock on the counts is taken, so the two are not held together here.
    const Locked locked(sess.mutex);
    return {sess.id, sess.sessNum};
}

bool smIncrementMountCount(SmSession& sess, int count)
{
    constexpr int noLimit = 0xFFFF;
    const Holder holder = holderOf(sess);
    count = std::max(count, 1);
    const Locked locked(counts.mutex);
    // Sum, check and count happen under one lock, or two sessions of a node could both take its
    // last mount point. With a limit of 4 and 3 held, one more is granted and two are refused.
    const int ofNode = counts.ofNode(holder.node);
    if (sess.maxMountPoints != noLimit && ofNode + count > sess.maxMountPoints) return false;
    counts.held[holder] += count;
    TRACE(MPCOUNT, "session %u: node %s has %d mount points now", holder.sessNum, holder.node.c_str(), ofNode + count);
    return true;
}

void smDecrementMountCount(SmSession& sess)
{
    const Holder holder = holderOf(sess);
    const Locked locked(counts.mutex);
    auto entry = counts.held.find(holder);
    // The session may work for another node by now, so any entry with its number will do.
    if (entry == counts.held.end())
        entry = std::find_if(counts.held.begin(), counts.held.end(),
                             [&holder](const auto& other) { return other.first.sessNum == holder.sessNum; });
    if (entry == counts.held.end()) return;
    TRACE(MPCOUNT, "session %u gives back one mount point of node %s", holder.sessNum, entry->first.node.c_str());
    // Entries that reach zero go, so those in the map stay positive.
    if (--entry->second == 0) counts.held.erase(entry);
}

void smRemoveSessMountCount(SmSession& sess)
{
    const Locked locked(counts.mutex);
    std::erase_if(counts.held, [&sess](const auto& entry) { return entry.first.sessNum == sess.sessNum; });
}

int smGetSessMountCount(std::string_view node, std::uint32_t sessNum)
{
    const Locked locked(counts.mutex);
    const auto entry = counts.held.find({std::string(node), sessNum});
    return entry == counts.held.end() ? 0 : entry->second;
}
