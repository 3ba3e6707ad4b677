// The client options that administrators have set for a node, and the key of a server that keeps its data here.
#include "accounts/clientoptions.h"
#include "accounts/node.h"
#include "node/node.h"
#include "session/signon/smkind.h"

// ---- Client options ------------------------------------------------------------------------------------------------

static std::string entryOf(const GivenOption& option)
{
    // Each entry begins with 5 bytes: its length in two, the option's number in two, and one that
    // tells whether it is forced. The length includes these 5, so a value of 3 characters gives 8.
    std::string entry(5, '\0');
    putBe16(&entry[0], static_cast<std::uint16_t>(entry.size() + option.value.size()));
    putBe16(&entry[2], option.number);
    entry[4] = option.isForced;
    return entry + option.value;
}

static int sendOptions(NodeSession& node, const std::string& entries)
{
    VerbBuilder verb(VB_OptQryResp);
    verb.set(vb::OptQryResp::options, std::as_bytes(std::span(entries)));
    return nodeSend(node, verb);
}

static int doOptQry(NodeSession& node, const Verb&)
{
    constexpr std::size_t mostAtOnce = 32736;
    std::vector<GivenOption> options;
    if (const AdmAnswer answer = admGetClientOptions(*node.txn, node.sess.id, options))
        return nodeReasonOf(node, answer);
    if (options.empty()) return nodeNotFound;
    std::string entries;
    for (const GivenOption& option : options) {
        const std::string entry = entryOf(option);
        // An entry is never split between verbs. With 32730 bytes collected, an entry of 8 would
        // make 32738, over the limit, so the collected ones leave first and it starts the next
        // verb.
        if (entries.size() + entry.size() > mostAtOnce) {
            if (const int reason = sendOptions(node, entries)) return reason;
            entries.clear();
        }
        entries += entry;
    }
    // Something is always left to send here, since there is at least one option and the last entry
    // is added after any clearing.
    return sendOptions(node, entries);
}

// ---- The key of a server that keeps its data here ------------------------------------------------------------------

static int doServerUpdKey(NodeSession& node, const Verb& verb)
{
    const std::string_view key = verb[vb::ServerUpdKey::key];
    // A key is accepted only from a server node, and only while the sign-on has marked its key as
    // new.
    if (node.sess.clientType != ClientType::serverNode || node.signOn.keyState != KeyState::isNew)
        return nodeRefuse(node, verb);
    // An empty key is answered with an error and never reaches the update, so the stored key
    // stays.
    return nodeReasonOf(node, key.empty() ? admInternal : admUpdateNodeKey(*node.txn, node.sess.id, key));
}

static const NodeVerbs verbs{
    {VB_OptQry, NodeRule::query, doOptQry},
    {VB_ServerUpdKey, NodeRule::uncounted, doServerUpdKey},
};
