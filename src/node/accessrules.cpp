// Access rules, by which the owners of a node's objects let other nodes read them.
#include "inventory/imaccess.h"

#include "kernel/strings.h"
#include "node/tolv.h"

static constexpr std::uint8_t archiveRule = 10, backupRule = 11; // fixed: sent

namespace
{
struct RuleFields { // where a verb has the fields of an access rule
    VerbNumber<std::uint32_t> fs;
    VerbNumber<std::uint8_t> type;
    VerbText node, owner, high, low;
    VerbNumber<std::uint32_t> number{}; // the rule's number; only answers have it
};
} // namespace

static ImCopy copyOf(std::uint8_t type)
{
    return type == archiveRule ? ImCopy::archive : type == backupRule ? ImCopy::backup : ImCopy::any;
}

// ---- Defining and deleting -----------------------------------------------------------------------------------------

static int addRule(NodeSession& session, AccessRule rule)
{
    rule.node = session.sess.nodeId;
    rule.owner = session.sess.owner;
    rule.accessNode = strUpper(rule.accessNode);
    const ImRc rc = imAddAuthRule(*session.txn, rule);
    if (rc == imRuleExists) return nodeRuleExists;
    return rc ? nodeReasonOf(session, rc) : nodeOk;
}

static AccessRule ruleOf(const Verb& verb, const RuleFields& fields)
{
    AccessRule rule;
    rule.copy = copyOf(verb[fields.type]);
    rule.fs = verb[fields.fs];
    rule.high = verb[fields.high];
    rule.low = verb[fields.low];
    rule.accessNode = verb[fields.node];
    rule.accessOwner = verb[fields.owner];
    return rule;
}

static int doAuthDef(NodeSession& session, const Verb& verb)
{
    using namespace vb::AuthDef;
    return addRule(session, ruleOf(verb, {fsId, ruleType, vb::AuthDef::node, owner, hl, ll}));
}

static int doAuthDefEnhanced(NodeSession& session, const Verb& verb)
{
    using namespace vb::AuthDefEnhanced;
    AccessRule rule = ruleOf(verb, {fsId, ruleType, vb::AuthDefEnhanced::node, owner, hl, ll});
    rule.attribute = verb[ruleAttr];
    return addRule(session, std::move(rule));
}

static int rulesOf(const NodeSession& session, std::vector<AccessRule>& rules)
{
    ImRuleQuery query{session.sess.nodeId};
    if (!session.sess.owner.empty()) query.owner = session.sess.owner;
    const ImRc rc = imGetAuthRules(*session.txn, query, rules);
    return rc ? nodeReasonOf(session, rc) : nodeOk;
}

static int doAuthDel(NodeSession& session, const Verb& verb)
{
    std::vector<AccessRule> rules;
    if (const int reason = rulesOf(session, rules)) return reason;
    for (const AccessRule& rule : rules) {
        if (rule.number != verb[vb::AuthDel::ruleId]) continue;
        const ImRc rc = imDeleteAuthRule(*session.txn, rule.node, rule.owner, rule.number);
        if (rc == imNotAuthorized) break; // another session has deleted the rule
        return rc ? nodeReasonOf(session, rc) : nodeOk;
    }
    return nodeNotFound;
}

// ---- Queries -------------------------------------------------------------------------------------------------------

static constexpr RuleFields shortForm = [] {
    using namespace vb::AuthQryResp;
    return RuleFields{fsId, ruleType, node, owner, hl, ll, ruleId};
}();
static constexpr RuleFields longForm = [] {
    using namespace vb::AuthQryRespEnhanced;
    return RuleFields{fsId, ruleType, node, owner, hl, ll, ruleId};
}();

static int sendTolvRule(NodeSession& session, const AccessRule& rule)
{
    using namespace vb::AuthQryResp1;
    VerbBuilder verb(VB_AuthQryResp1);
    verb.set(fsId, tolvPutShortId(rule.fs ? rule.fs : tolvAllFs)).set(ruleId, rule.number);
    verb.set(ruleType, rule.copy == ImCopy::archive ? archiveRule : backupRule);
    verb.set(vb::AuthQryResp1::node, tolvTextOut(rule.accessNode)).set(owner, tolvTextOut(rule.accessOwner));
    return nodeSend(session, verb.set(hl, tolvWildcardsOut(rule.high)).set(ll, tolvWildcardsOut(rule.low)));
}

static int sendRule(NodeSession& session, const AccessRule& rule)
{
    if (isTolv(session)) return sendTolvRule(session, rule);
    const bool isLong = session.sess.funcMap.has(canLanguages);
    const RuleFields& fields = isLong ? longForm : shortForm;
    VerbBuilder verb(isLong ? VB_AuthQryRespEnhanced : VB_AuthQryResp);
    if (isLong)
        verb.set(vb::AuthQryRespEnhanced::version, 1)
            .set(vb::AuthQryRespEnhanced::ruleAttr, rule.attribute.value_or(0));
    verb.set(fields.fs, rule.fs)
        .set(fields.type, rule.copy == ImCopy::archive ? archiveRule : backupRule)
        .set(fields.node, rule.accessNode)
        .set(fields.owner, rule.accessOwner)
        .set(fields.number, rule.number)
        .set(fields.high, rule.high)
        .set(fields.low, rule.low);
    return nodeSend(session, verb);
}

static int doAuthQry(NodeSession& session, const Verb&)
{
    std::vector<AccessRule> rules;
    if (const int reason = rulesOf(session, rules)) return reason;
    for (const AccessRule& rule : rules)
        if (const int reason = sendRule(session, rule)) return reason;
    return rules.empty() ? nodeNotFound : nodeOk;
}

static const NodeVerbs verbs{
    {VB_AuthDef, NodeRule::update, doAuthDef},
    {VB_AuthDefEnhanced, NodeRule::update, doAuthDefEnhanced},
    {VB_AuthDel, NodeRule::update, doAuthDel},
    {VB_AuthQry, NodeRule::query, doAuthQry},
};
