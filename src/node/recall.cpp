// Recalls: the client gets the data of a migrated file back, whole or in part.
#include "inventory/imspacemgquery.h"
#include "messages/session.h"
#include "node/nodesession.h"

static int findFile(const NodeSession& session, const std::string& externalId, SpaceManagedObject& file)
{
    if (!session.sess.owner.empty()) return nodeNotAuthorized; // migrated files belong to the node itself
    return nodeReasonOf(session, imRtrvSpaceMg(*session.txn, session.sess.nodeId, externalId, file));
}

static void countRecall(SmSession& sess, std::uint64_t bytes)
{
    const Locked lock(sess.mutex);
    sess.spaceManaged.out++;
    sess.spaceManaged.bytesOut += bytes;
}

static int doMigrRtrv(NodeSession& session, const Verb& verb)
{
    if (verb.code() == VB_MigrRtrvPartial && !session.sess.funcMap.has(takesParts)) {
        nodeTell(session, SESS_RTRV_DLCLIENT);
        smAbortSession(session.sess, TermReason::protocol);
        return nodeSessionLost;
    }
    const std::string externalId(nodeTextOf(verb, vb::MigrRtrv::extObjId));
    NodeRetrieve wanted;
    wanted.mountWait = verb[vb::MigrRtrv::mountWait];
    if (verb.code() == VB_MigrRtrvPartial)
        wanted.range = {verb[vb::MigrRtrvPartial::rangeOffset], verb[vb::MigrRtrvPartial::rangeLength]};
    wanted.isPartial = wanted.range.offset || wanted.range.length;

    VerbBuilder begin(VB_MigrBeginData);
    begin.set(vb::MigrBeginData::extObjId, std::as_bytes(std::span(externalId)));
    if (nodeSend(session, begin)) return nodeSessionLost;
    SpaceManagedObject file;
    const std::uint64_t before = session.sess.objectBytes;
    int result = findFile(session, externalId, file);
    wanted.id = file.id;
    if (!result) result = nodeRetrieveBitfile(session, wanted);
    if (result < 0) return result;

    VerbBuilder end(VB_MigrEndData);
    end.set(vb::MigrEndData::extObjId, std::as_bytes(std::span(externalId)));
    end.set(vb::MigrEndData::result, static_cast<std::uint8_t>(result));
    if (nodeSend(session, end)) return nodeSessionLost;
    if (!result) countRecall(session.sess, session.sess.objectBytes - before);
    return nodeOk;
}

static const NodeVerbs verbs{{VB_MigrRtrv, NodeRule::query, doMigrRtrv},
                             {VB_MigrRtrvPartial, NodeRule::query, doMigrRtrv}};
