#include "node/askednode.h"

#include <algorithm>

#include "accounts/node.h"
#include "inventory/imaccess.h"

bool AskedNode::shows(std::uint32_t fs) const
{
    return isOwn || std::any_of(rules.begin(), rules.end(),
                                [fs](const AccessRule& rule) { return rule.fs == 0 || rule.fs == fs; });
}

int nodeFindAsked(const NodeSession& session, std::string_view name, AskedNode& asked, NodeReason withoutNode)
{
    const SmSession& sess = session.sess;
    asked.id = sess.nodeId;
    asked.isOwn = name.empty() || name == sess.id;
    if (asked.isOwn) return nodeOk;
    const std::optional<std::uint32_t> id = admGetNodeId(name);
    if (!id) return withoutNode;
    asked.id = *id;
    const ImRc rc = imGetRulesFor(*session.txn, {sess.nodeId, sess.owner}, {*id}, asked.rules);
    if (rc) return nodeReasonOf(session, rc);
    return asked.rules.empty() ? nodeNotFound : nodeOk;
}
