// The client options that administrators have set for a node, and the key of a server that keeps its data here.
#include "accounts/clientoptions.h"
#include "accounts/node.h"
#include "node/nodesession.h"
#include "session/signon/smkind.h"

// ---- Client options ------------------------------------------------------------------------------------------------

static std::string entryOf(const GivenOption& option)
{
    // An entry is a head of five bytes, followed by the value: total length, option number and the
    // forced flag. The length includes the head, so a value of three bytes gives 8.
    std::string entry(5, '\0');
    putBe16(&entry[0], static_cast<std::uint16_t>(entry.size() + option.value.size()));
    putBe16(&entry[2], option.number);
    entry[4] = option.isForced;
    return entry + option.value;
}

static int sendOptions(NodeSession& session, const std::string& entries)
{
    VerbBuilder verb(VB_OptQryResp);
    verb.set(vb::OptQryResp::options, std::as_bytes(std::span(entries)));
    return nodeSend(session, verb);
}

static int doOptQry(NodeSession& session, const Verb&)
{
    constexpr std::size_t mostAtOnce = 32736;
    std::vector<GivenOption> options;
    if (const AdmAnswer answer = admGetClientOptions(*session.txn, session.sess.id, options))
        return nodeReasonOf(session, answer);
    if (options.empty()) return nodeNotFound;
    std::string entries;
    for (const GivenOption& option : options) {
        const std::string entry = entryOf(option);
        // A full batch is sent before the entry that would overflow it, so no entry is split
        // between two verbs. Since options is not empty, the last batch, sent after the loop,
        // holds at least one entry.
        if (entries.size() + entry.size() > mostAtOnce) {
            if (const int reason = sendOptions(session, entries)) return reason;
            entries.clear();
        }
        entries += entry;
    }
    return sendOptions(session, entries);
}

// ---- The key of a server that keeps its data here ------------------------------------------------------------------

static int doServerUpdKey(NodeSession& session, const Verb& verb)
{
    const std::string_view key = verb[vb::ServerUpdKey::key];
    // A key is taken only from a session of a server node whose key state is isNew; otherwise a
    // signed-on client could replace a stored key. An empty key is answered as an internal error
    // and is not stored.
    if (session.sess.clientType != ClientType::serverNode || session.signOn.keyState != KeyState::isNew)
        return nodeRefuse(session, verb);
    return nodeReasonOf(session, key.empty() ? admInternal : admUpdateNodeKey(*session.txn, session.sess.id, key));
}

static const NodeVerbs verbs{
    {VB_OptQry, NodeRule::query, doOptQry},
    {VB_ServerUpdKey, NodeRule::uncounted, doServerUpdKey},
};
