// Copies, deletes and activates policy.
#include "policy/pmset.h"

#include "accounts/managed.h"
#include "policy/pm_private.h"

// Changes the rows of policy in the caller's transaction, which is neither begun nor ended here. A
// caller first locks the domain with pmLockDomain, then copies, deletes or activates. Copying
// lists the rows below a key, lets a callable change their keys and stamps, and inserts them
// again; deleting goes from the copy groups up to the row itself. Activation uses both: it clears
// the pending marks, replaces the active set with a copy of the chosen one, and then records the
// result in the domain's row. After an error the remaining writes are skipped and the error is
// returned.
AdmAnswer pmLockDomain(TmTxnDesc* txn, std::string_view name, PolicyDomain& domain)
{
    if (const AdmAnswer answer = pmLock(txn, LockType::policyDomain, name)) return answer;
    domain.name = name;
    const TbRc rc = policyDomains.fetch(txn, domain);
    return rc == tbNotFound ? admNoDomain : admAnswerOfTable(rc);
}

AdmAnswer pmSetPending(TmTxnDesc* txn, PolicyDomain& domain, PmChange change)
{
    // The changes add up as bits: groupChanged and later setChanged give 8 | 2 = 10. pmActivate
    // empties the field.
    domain.pending = static_cast<std::uint16_t>(domain.pending.value_or(0) | change);
    return admAnswerOfTable(policyDomains.update(txn, domain, &PolicyDomain::pending));
}

// Objects are bound to classes by these ids. The name is locked until the transaction ends.
AdmAnswer pmGetClassId(TmTxnDesc* txn, const std::string& className, std::uint32_t& id)
{
    if (const AdmAnswer answer = pmLock(txn, LockType::managementClass, className)) return answer;
    ClassId known{className};
    TbRc rc = classIds.fetch(txn, known);
    if (rc == tbNotFound) {
        // The counter is shared by all class names, so it needs its own lock besides that of the
        // name. Without it, two new names could get the same id.
        if (const AdmAnswer answer = pmLock(txn, LockType::policySettings)) return answer;
        PolicyAttributes attributes;
        rc = policyAttributes.fetch(txn, attributes);
        // The class takes the current number and the row keeps the next: with 16 stored, the class
        // gets 16 and 17 is written. If the fetch failed, rc prevents both writes.
        known.id = attributes.nextClassId++;
        if (!rc) rc = policyAttributes.update(txn, attributes, &PolicyAttributes::nextClassId);
        if (!rc) rc = classIds.insert(txn, known);
    }
    // This is set even on failure, so callers must look at the answer first.
    id = known.id;
    return admAnswerOfTable(rc);
}

// The two special ids have fixed names and are answered without reading. Others are found in
// classIds, from which pmDelete removes nothing; that is why names of deleted classes are still
// known.
std::string pmGetMcName(TmTxnDesc* txn, std::uint32_t classId)
{
    if (classId == pmDefaultClass) return "DEFAULT";
    if (classId == pmGraceClass) return "GRACE_PERIOD";
    TbRc rc;
    for (const ClassId& known : classIds.scan(txn, rc))
        if (known.id == classId) return known.name;
    return {};
}

// ---- Rows below a domain, a set or a class -------------------------------------------------------------------------

template <typename Row, typename Change, typename... Key>
static TbRc copy(TmTxnDesc* txn, const Table<Row>& table, Change change, const Key&... key)
{
    // The list is complete before the first insert, so new rows are not copied again. The change
    // must give each row another key, or the insert would meet the row it came from.
    std::vector<Row> rows;
    TbRc rc = table.list(txn, rows, key...);
    for (Row& row : rows) {
        change(row);
        if (!rc) rc = table.insert(txn, row);
    }
    return rc;
}

// Copies the classes and copy groups of a set under another domain and set name, but not the set's
// own row. Class ids stay as they are, because an id belongs to the class name in all domains.
template <typename Change>
static int copyInside(TmTxnDesc* txn, const PolicySet& from, const PolicySet& to, Change change)
{
    const auto move = [&](auto& row) {
        row.domain = to.domain;
        row.set = to.name;
        change(row);
    };
    const int rc = copy(txn, managementClasses, move, from.domain, from.name);
    return rc ? rc : copy(txn, copyGroups, move, from.domain, from.name);
}

// The callable holds a reference to the stamp, so it must not outlive it.
static auto stampWith(const PmStamp& stamp)
{
    return [&stamp](auto& row) {
        row.changed = stamp.date;
        row.changedBy = stamp.by;
    };
}

// With the domain's name as the only key, the rows of all its sets are copied, the active one
// included.
AdmAnswer pmCopyInside(TmTxnDesc* txn, const PolicyDomain& from, const PolicyDomain& to, const PmStamp& stamp)
{
    const auto move = [&](auto& row) {
        row.domain = to.name;
        stampWith(stamp)(row);
    };
    TbRc rc = copy(txn, policySets, move, from.name);
    if (!rc) rc = copy(txn, managementClasses, move, from.name);
    if (!rc) rc = copy(txn, copyGroups, move, from.name);
    return admAnswerOfTable(rc);
}

AdmAnswer pmCopyInside(TmTxnDesc* txn, const PolicySet& from, const PolicySet& to, const PmStamp& stamp)
{
    return admAnswerOfTable(copyInside(txn, from, to, stampWith(stamp)));
}

AdmAnswer pmCopyInside(TmTxnDesc* txn, const ManagementClass& from, const ManagementClass& to, const PmStamp& stamp)
{
    const auto move = [&](CopyGroup& row) {
        row.domain = to.domain;
        row.set = to.set;
        row.className = to.name;
        // Groups store the id of their class, so the caller must have filled to.id.
        row.classId = to.id;
        stampWith(stamp)(row);
    };
    return admAnswerOfTable(copy(txn, copyGroups, move, from.domain, from.set, from.name));
}

// The key is a domain, or a domain and a set. Both tables begin their keys with these columns, so
// the same values fit both.
template <typename... Key> static int removeInside(TmTxnDesc* txn, const Key&... key)
{
    const int rc = copyGroups.removeAll(txn, key...);
    return rc ? rc : managementClasses.removeAll(txn, key...);
}

// Revokes all administrators' rights over the domain: rights must not pass to a later domain of the same name.
static AdmAnswer revokeRights(TmTxnDesc* txn, const std::string& domain)
{
    for (const auto& admin : adminDirectory.all()) {
        Administrator locked;
        // Administrators without rights over the domain are passed over before any lock is taken.
        if (!admin->policy.names.contains(domain)) continue;
        if (const AdmAnswer answer = admLockAdmin(txn, admin->name, locked)) return answer;
        const TbRc rc = policyAdmins.remove(txn, {admin->id, domain});
        // The directory can still show a right whose row is gone; then there is nothing left to
        // remove.
        if (rc && rc != tbNotFound) return admAnswerOfTable(rc);
    }
    return admOk;
}

AdmAnswer pmDelete(TmTxnDesc* txn, const PolicyDomain& domain)
{
    if (const AdmAnswer answer = revokeRights(txn, domain.name)) return answer;
    // The pointer can be null, and then this step is skipped.
    if (pmBelongings)
        if (const AdmAnswer answer = pmBelongings->removeOfDomain(txn, domain.name)) return answer;
    int rc = removeInside(txn, domain.name);
    if (!rc) rc = policySets.removeAll(txn, domain.name);
    if (!rc) rc = policyDomains.remove(txn, domain);
    return admAnswerOfTable(rc);
}

AdmAnswer pmDelete(TmTxnDesc* txn, const PolicySet& set)
{
    const int rc = removeInside(txn, set.domain, set.name);
    return admAnswerOfTable(rc ? rc : policySets.remove(txn, set));
}

AdmAnswer pmDelete(TmTxnDesc* txn, const ManagementClass& one)
{
    const TbRc rc = copyGroups.removeAll(txn, one.domain, one.set, one.name);
    return admAnswerOfTable(rc ? rc : managementClasses.remove(txn, one));
}

// ---- Activation ----------------------------------------------------------------------------------------------------

template <typename Row> static TbRc clearPending(TmTxnDesc* txn, const Table<Row>& table, const PolicySet& set)
{
    std::vector<Row> rows;
    TbRc rc = table.list(txn, rows, set.domain, set.name);
    for (Row& row : rows) {
        if (rc || !row.isPending) continue;
        row.isPending = false;
        rc = table.update(txn, row, &Row::isPending);
    }
    return rc;
}

static int replaceActive(TmTxnDesc* txn, const PolicySet& set)
{
    PolicySet active = set;
    active.name = pmActiveSet;
    int rc = removeInside(txn, active.domain, active.name);
    if (!rc) rc = policySets.remove(txn, active);
    // Before the first activation there is no active set to remove, so tbNotFound is no failure
    // here.
    if (!rc || rc == tbNotFound) rc = policySets.insert(txn, active);
    return rc ? rc : copyInside(txn, set, active, [](auto&) {});
}

AdmAnswer pmActivate(TmTxnDesc* txn, PolicyDomain& domain, PolicySet& set, const PmStamp& stamp)
{
    // Fetching the default class first proves that it exists before anything is written, and gives
    // the id that the domain's row needs.
    ManagementClass standard{set.domain, set.name, set.defaultClass};
    int rc = managementClasses.fetch(txn, standard);
    // The marks are cleared before replaceActive copies the set, so the copies are not pending
    // either.
    set.isPending = false;
    if (!rc) rc = policySets.update(txn, set, &PolicySet::isPending);
    if (!rc) rc = clearPending(txn, managementClasses, set);
    if (!rc) rc = clearPending(txn, copyGroups, set);
    if (!rc) rc = replaceActive(txn, set);
    if (rc) return admAnswerOfTable(rc);
    domain.activatedSet = set.name;
    domain.defaultClass = standard.name;
    domain.defaultClassId = standard.id;
    domain.activated = domain.changed = stamp.date;
    if (domain.changedBy != admConfigManager) domain.changedBy = stamp.by; // a managed domain stays managed
    domain.pending.reset();
    // The whole row is written anew, so the caller must pass the domain as pmLockDomain read it,
    // not just its key.
    rc = policyDomains.remove(txn, domain);
    if (!rc) rc = policyDomains.insert(txn, domain);
    return admAnswerOfTable(rc);
}
