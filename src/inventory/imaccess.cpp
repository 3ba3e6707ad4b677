// Access rules. A change locks all rules of a node exclusively until its transaction ends.
#include "inventory/imaccess.h"

#include "accounts/node.h"
#include "inventory/im_private.h"
#include "inventory/imfs.h"
#include "inventory/imlongtext.h"
#include "kernel/pattern.h"
#include "output/displayname.h"

// Stores the rules by which a node opens its objects to other nodes and owners, and answers
// whether an access is allowed. Rules are keyed by node, owner and number. A long high-level
// pattern is kept apart as long text, with a reference in the row; read() puts the complete
// pattern back, which comparing and matching need. Queries share a node's rule lock that changes
// take exclusively. Added and deleted rules are described in the transaction's ImTxn, to be
// reported after the commit.
static ImTextOwner ownerOf(const AccessRule& rule) { return {rule.node, rule.fs, ImLongText::accessPattern}; }

static constexpr std::uint32_t rulesAsFs = 0; // a node's rules are locked as if they were this filespace

// ---- Reading -------------------------------------------------------------------------------------------------------

// Reads access rules with their complete patterns.
template <typename... Key> static ImRc read(TmTxnDesc* txn, std::vector<AccessRule>& rules, const Key&... key)
{
    TbRc rc;
    for (const AccessRule& rule : accessRules.scan(txn, rc, key...)) {
        rules.push_back(rule);
        if (const ImRc failed = imFetchLongObject(txn, ownerOf(rule), rules.back().high)) return failed;
    }
    return imTableRc(HERE, rc);
}

ImRc imGetAuthRules(TmTxnDesc* txn, const ImRuleQuery& query, std::vector<AccessRule>& rules)
{
    const ImFsLocked locked(txn, query.node, rulesAsFs, LockMode::shared);
    if (!locked) return imLockConflict;
    const ImRc rc = query.owner ? read(txn, rules, query.node, *query.owner) : read(txn, rules, query.node);
    // A query for filespace 7 drops rules for all filespaces, whose fs is 0. imGetRulesFor wants
    // those too, so it asks with 0 and filters by itself.
    std::erase_if(rules, [&query](const AccessRule& rule) {
        const bool isWanted =
            (!query.fs || rule.fs == query.fs) && (query.copy == ImCopy::any || rule.copy == query.copy);
        return !isWanted || (rule.fs && imIsFsHidden(rule.node, rule.fs));
    });
    return rc;
}

// ---- Changes -------------------------------------------------------------------------------------------------------

static std::string shownPattern(const std::string& pattern) { return decodePattern(outDisplayName(pattern)); }

static ImAuthInfo infoOf(TmTxnDesc* txn, const AccessRule& rule)
{
    ImAuthInfo info;
    info.node = admNodeNameForId(rule.node);
    std::string name, high = rule.high;
    info.fs = "*";
    if (rule.fs) {
        // An unreadable name does not fail the change: filespace 12 is then shown as 12.
        const ImRc missing = imGetFsName(txn, rule.node, rule.fs, name);
        info.fs = missing ? std::to_string(rule.fs) : outDisplayName(name);
    }
    if (high.size() > imLongestHighName)
        (void)setDisplayName(nullptr, rule.node, rule.fs, {rule.high}, imLongestHighName, "", high);
    info.high = shownPattern(high);
    info.low = shownPattern(rule.low);
    info.accessNode = shownPattern(rule.accessNode);
    info.accessOwner = shownPattern(rule.accessOwner);
    info.copy = rule.copy;
    // Keeps the two parts from reading //home when joined: for filespace / and pattern /home, the
    // filespace is left blank.
    if (info.fs == "/" && info.high.starts_with('/')) info.fs.clear();
    return info;
}

static bool isSame(const AccessRule& a, const AccessRule& b)
{
    // Node and owner are not compared because read() has selected by them. The number is left out
    // because the new rule has none yet.
    return a.copy == b.copy && a.fs == b.fs && a.high == b.high && a.low == b.low && a.accessNode == b.accessNode &&
           a.accessOwner == b.accessOwner;
}

static ImRc nextNumber(TmTxnDesc* txn, AccessRule& rule)
{
    NodeCounters counters{rule.node};
    if (const ImRc rc = imTableRc(HERE, nodeCounters.fetch(txn, counters))) return rc;
    // The row keeps the next free number: at 5, this rule gets 5 and 6 is stored. The exclusive
    // lock from lockForNew keeps two additions for a node from taking the same number.
    rule.number = counters.nextRule++;
    return imTableRc(HERE, nodeCounters.update(txn, counters, &NodeCounters::nextRule));
}

static ImRc lockForNew(TmTxnDesc* txn, const AccessRule& rule)
{
    if (imLockOnlyInventory(txn, LockMode::intentExclusive) != imOk) return imLockConflict;
    if (imLockOnlyNode(txn, rule.node, LockMode::exclusiveIntentExclusive) != imOk) return imLockConflict;
    if (const ImRc rc = imLockFs(txn, rule.node, rule.fs, LockMode::exclusive)) return rc;
    if (rule.fs && !imIsFsDefined(txn, rule.node, rule.fs)) return imNoFs;
    // For a rule with fs 0, the lock above was already this one.
    return imLockFs(txn, rule.node, rulesAsFs, LockMode::exclusive);
}

ImRc imAddAuthRule(TmTxnDesc* txn, AccessRule& rule)
{
    ImTxn* const part = imParticipate(txn);
    if (!part) return imNoMemory;
    if (const ImRc rc = lockForNew(txn, rule)) return rc;
    std::vector<AccessRule> others;
    if (const ImRc rc = read(txn, others, rule.node, rule.owner)) return rc;
    for (const AccessRule& other : others)
        if (isSame(rule, other)) return imRuleExists;
    // Taken after the search for duplicates, so a refused rule uses up no number.
    if (const ImRc rc = nextNumber(txn, rule)) return rc;

    AccessRule row = rule;
    // `row` may get a reference here, while `rule` keeps the complete pattern for the report. A
    // short pattern that looks like a reference is stored as long text too, since reading would
    // otherwise take it for one.
    if (rule.high.size() > imLongestHighName || imLooksLikeLongObject(rule.high))
        if (const ImRc rc = imInsertLongObject(txn, ownerOf(rule), rule.high, row.high)) return rc;
    if (const ImRc rc = imTableRc(HERE, accessRules.insert(txn, row))) return rc;
    part->definedRules.push_back(infoOf(txn, rule));
    return imOk;
}

// Expects the row as stored, not with the complete pattern, since the reference in `high` leads to
// the long text to delete.
ImRc imRemoveAuthRule(TmTxnDesc* txn, const AccessRule& row)
{
    if (const ImRc rc = imLockFs(txn, row.node, rulesAsFs, LockMode::exclusive)) return rc;
    if (const TbRc rc = accessRules.remove(txn, row)) return imTableRc(HERE, rc, imOk);
    return imIsLongObject(row.high) ? deleteLongObject(txn, ownerOf(row), row.high) : imOk;
}

ImRc imDeleteAuthRule(TmTxnDesc* txn, std::uint32_t node, const std::string& owner, std::uint32_t number)
{
    ImTxn* const part = imParticipate(txn);
    if (!part) return imNoMemory;
    if (imLockOnlyInventory(txn, LockMode::intentExclusive) != imOk ||
        imLockOnlyNode(txn, node, LockMode::exclusiveIntentExclusive) != imOk)
        return imLockConflict;
    AccessRule rule{node, owner, number};
    if (const ImRc rc = imTableRc(HERE, accessRules.fetch(txn, rule), imNotAuthorized)) return rc;
    // Two copies are needed: the report shows the complete pattern, while imRemoveAuthRule needs
    // the stored reference. The description is made before the removal, which deletes the long
    // text.
    AccessRule whole = rule;
    if (const ImRc rc = imFetchLongObject(txn, ownerOf(rule), whole.high)) return rc;
    part->deletedRules.push_back(infoOf(txn, whole));
    return imRemoveAuthRule(txn, rule);
}

// Replaces a reader's name in the rules of all nodes, or deletes those rules if `newName` is
// empty. Names are compared for equality, so a pattern that merely matches `name` stays as it is.
// The first scan takes no rule locks and just finds candidates; the loop locks and reads again
// before it changes a row.
ImRc imFollowReader(TmTxnDesc* txn, const std::string& name, const std::string& newName)
{
    TbRc rc;
    std::vector<AccessRule> found;
    for (const AccessRule& rule : accessRules.scan(txn, rc))
        if (rule.accessNode == name) found.push_back(rule);
    if (rc) return imTableRc(HERE, rc);
    if (!found.empty() && imLockOnlyInventory(txn, LockMode::intentExclusive) != imOk) return imLockConflict;
    for (AccessRule& rule : found) {
        if (imLockOnlyNode(txn, rule.node, LockMode::exclusiveIntentExclusive) != imOk) return imLockConflict;
        if (const ImRc failed = imLockFs(txn, rule.node, rulesAsFs, LockMode::exclusive)) return failed;
        rc = accessRules.fetch(txn, rule);
        if (rc == tbNotFound || (!rc && rule.accessNode != name)) continue; // deleted or changed during the wait
        if (rc) return imTableRc(HERE, rc);
        rule.accessNode = newName;
        const ImRc failed = newName.empty() ? imRemoveAuthRule(txn, rule)
                                            : imTableRc(HERE, accessRules.update(txn, rule, &AccessRule::accessNode));
        if (failed) return failed;
    }
    return imOk;
}

// ---- Checking access -----------------------------------------------------------------------------------------------

static bool allows(const AccessRule& rule, const ImAccess& access)
{
    // Filespace 0 and an empty owner in the rule match anything. Node and copy must be equal, and
    // the other four are patterns that must all match.
    return rule.node == access.node && rule.copy == access.copy && (!rule.fs || rule.fs == access.fs) &&
           (rule.owner.empty() || rule.owner == access.owner) && matchPattern(access.high, rule.high) &&
           matchPattern(access.low, rule.low) && matchPattern(access.accessNode, rule.accessNode) &&
           matchPattern(access.accessOwner, rule.accessOwner);
}

static ImRc readAgain(TmTxnDesc* txn, AccessRule& rule)
{
    const ImFsLocked locked(txn, rule.node, rulesAsFs, LockMode::shared);
    if (!locked) return imLockConflict;
    // Reads by node, owner and number. imNotFound tells the caller that the rule was deleted, not
    // that access is refused.
    if (const TbRc rc = accessRules.fetch(txn, rule)) return imTableRc(HERE, rc, imNotFound);
    return imFetchLongObject(txn, ownerOf(rule), rule.high);
}

ImRc imCheckAuthorization(TmTxnDesc* txn, const ImAccess& access, std::optional<AccessRule>& granted)
{
    // The rule that allowed an earlier access is tried first, which saves reading all rules. It is
    // tested again after readAgain(), since it may have changed meanwhile; if it is gone or no
    // longer fits, the full search follows.
    if (granted && allows(*granted, access)) {
        const ImRc rc = readAgain(txn, *granted);
        if (rc && rc != imNotFound) return rc;
        if (!rc && allows(*granted, access)) return imOk;
    }
    granted.reset();
    std::vector<AccessRule> rules;
    ImRc rc = imGetAuthRules(txn, {access.node, ""}, rules);
    // Rules without an owner hold for any owner, so for owner ANN the rules under "" and under ANN
    // are collected. For an empty owner the first query was enough.
    if (!rc && !access.owner.empty()) rc = imGetAuthRules(txn, {access.node, access.owner}, rules);
    if (rc) return rc;
    // Rules can grant but not refuse, so the first match decides and their order does not matter.
    for (const AccessRule& rule : rules)
        if (allows(rule, access)) {
            granted = rule;
            return imOk;
        }
    return imNotAuthorized;
}

// ---- Readers -------------------------------------------------------------------------------------------------------

ImRc imGetRulesFor(TmTxnDesc* txn, const ImReader& reader, const ImRuleQuery& query, std::vector<AccessRule>& rules)
{
    const std::string node = admNodeNameForId(reader.node);
    if (const ImRc rc = imGetAuthRules(txn, {query.node, query.owner, 0, query.copy}, rules)) return rc;
    std::erase_if(rules, [&](const AccessRule& rule) {
        return (query.fs && rule.fs && rule.fs != query.fs) || !matchPattern(node, rule.accessNode) ||
               !matchPattern(reader.owner, rule.accessOwner);
    });
    return imOk;
}

ImRc imTestRetrieve(TmTxnDesc* txn, const ImReader& reader, const BackupObject& backup,
                    std::optional<AccessRule>& granted)
{
    // An owner needs no rule, and `granted` stays as it was for the next backup.
    if (reader.owns(backup)) return imOk;
    const ImAccess access{
        backup.node, backup.fs, backup.owner, backup.high, backup.low, ImCopy::backup, admNodeNameForId(reader.node),
        reader.owner};
    return imCheckAuthorization(txn, access, granted);
}
