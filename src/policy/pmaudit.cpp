// Audits the tables of policy.
#include "policy/pmaudit.h"

#include <tuple>

#include "accounts/accounts.h"
#include "accounts/admin.h"
#include "messages/policy.h"
#include "policy/pm_private.h"
#include "policy/policypools.h"

namespace
{
using SetKey = std::pair<std::string, std::string>;                 // domain and set
using ClassKey = std::tuple<std::string, std::string, std::string>; // domain, set and class

// Reads the policy tables into memory once, then runs a fixed chain of checks over these copies.
// The checks report faults through `control` and, where a fault is to be corrected, change both
// the copy in memory and the row in the table, so later checks see the corrected state. Owners
// that rows refer to but that do not exist are added in memory even when nothing is corrected,
// because later checks look them up. The first failed table call stays in `rc`; after it no check
// starts and nothing more is written.
class PolicyAudit
{
public:
    PolicyAudit(AuditControl& control, TmTxnDesc* txn) : control(control), txn(txn) {}
    TbRc run();

private:
    void read();
    void checkIds();
    void checkMembers();
    void checkReferences();
    void checkClasses();
    void checkGroups();
    void checkSets();
    void checkDomains();

    std::uint32_t registerId(const std::string& className, std::uint32_t wanted);
    void needDomain(const std::string& name);
    void needSet(const SetKey& key);
    void needClass(const ClassKey& key, std::uint32_t id);

    bool correctName(CopyGroup& group);
    bool correctIds(CopyGroup& group);
    bool correctValues(CopyGroup& group);
    void checkPools(const CopyGroup& group);
    bool correctId(ManagementClass& one);
    bool correctMigration(ManagementClass& one);
    bool correctActivation(PolicyDomain& domain);
    bool correctDays(PolicyDomain& domain);
    // The inserts do not take part in deducing I, which comes from the two messages alone. So a
    // std::string can be passed where the message wants a Text.
    template <typename Row, typename... I>
    bool correctStamp(Row& row, Message<Text, I...> fault, Message<Text, I...> corrected,
                      const std::type_identity_t<I>&... inserts);
    bool poolExists(const std::string& name);

    // The row is returned even if it was not stored: the caller puts it into its map, and the
    // audit goes on as if the row existed.
    template <typename Row> Row make(Row row) // stored only when faults are corrected
    {
        row.changed = today;
        row.changedBy = serverConsole;
        if (control.fix && !rc) rc = tableOf(row).insert(txn, row);
        return row;
    }
    // Writes the whole row anew, so it does not matter which fields the checks have changed. The
    // fields of the key must be unchanged, or the remove would not meet the old row; correctName
    // therefore moves its rows itself.
    template <typename Row> void replace(const Row& row)
    {
        if (!rc) rc = tableOf(row).remove(txn, row);
        if (!rc) rc = tableOf(row).insert(txn, row);
    }
    // These overloads let make and replace find the table from the type of the row.
    static const Table<PolicyDomain>& tableOf(const PolicyDomain&) { return policyDomains; }
    static const Table<PolicySet>& tableOf(const PolicySet&) { return policySets; }
    static const Table<ManagementClass>& tableOf(const ManagementClass&) { return managementClasses; }
    static const Table<CopyGroup>& tableOf(const CopyGroup&) { return copyGroups; }

    AuditControl& control;
    TmTxnDesc* const txn;
    // Read once, so that all stamps of one audit carry the same date, even if it runs past
    // midnight.
    const Date today = localDate();
    // The first failure. Every write is skipped while it is set, so a loop that is already running
    // may go on without harm to the first result.
    TbRc rc = tbOk;

    std::map<std::string, PolicyDomain> domains;
    std::map<SetKey, PolicySet> sets;
    std::map<ClassKey, ManagementClass> classes;
    std::vector<CopyGroup> groups;
    std::vector<DomainMember> members;
    // The registered id of each class name. Classes with the same name in different sets or
    // domains share one id.
    std::map<std::string, std::uint32_t> ids;
    // The next id to give to a class. checkIds sets it, so registerId must not run before that.
    std::uint32_t nextId = 0;
};
} // namespace

static ClassKey ownerOf(const CopyGroup& group) { return {group.domain, group.set, group.className}; }

// A failed scan leaves its result in rc, and the tables after it are not read. run then starts no
// check, as missing rows would look like faults.
void PolicyAudit::read()
{
    const auto all = [this](const auto& table, auto keep) {
        if (rc) return;
        for (const auto& row : table.scan(txn, rc)) keep(row);
    };
    all(policyDomains, [this](const PolicyDomain& row) { domains[row.name] = row; });
    all(policySets, [this](const PolicySet& row) { sets[{row.domain, row.name}] = row; });
    all(managementClasses, [this](const ManagementClass& row) { classes[{row.domain, row.set, row.name}] = row; });
    all(copyGroups, [this](const CopyGroup& row) { groups.push_back(row); });
    all(domainMembers, [this](const DomainMember& row) { members.push_back(row); });
    all(classIds, [this](const ClassId& row) { ids[row.name] = row.id; });
}

TbRc PolicyAudit::run()
{
    control.tell(PM_AUDIT_BEGIN);
    read();
    // The order matters. checkIds sets nextId for registerId. checkMembers drops members without a
    // node before checkReferences could make domains for them and before checkDomains counts them.
    // checkReferences adds the missing owners that checkGroups looks up. checkClasses settles the
    // ids that checkGroups copies, and checkSets clears bad default classes before checkDomains
    // judges whether a domain is active.
    for (const auto check :
         {&PolicyAudit::checkIds, &PolicyAudit::checkMembers, &PolicyAudit::checkReferences, &PolicyAudit::checkClasses,
          &PolicyAudit::checkGroups, &PolicyAudit::checkSets, &PolicyAudit::checkDomains})
        if (!rc) (this->*check)();
    return rc;
}

// ---- Ids of classes ------------------------------------------------------------------------------------------------

void PolicyAudit::checkIds()
{
    PolicyAttributes attributes;
    std::uint32_t next = attributes.nextClassId;
    for (const auto& [name, id] : ids) next = std::max(next, id + 1);
    // Rows of classes count too, since their ids may be missing among the registered ones. With
    // registered ids 15 and 20 and a class row with 22, the next id is at least 23.
    for (const auto& [key, one] : classes) next = std::max(next, one.id + 1);
    const TbRc missing = policyAttributes.fetch(txn, attributes);
    // A missing row is a fault to report; any other result is a failure that ends the audit.
    if (missing && missing != tbNotFound) {
        rc = missing;
        return;
    }
    // The stored number is raised but never lowered: with 23 from the rows, a stored 18 becomes
    // 23, while a stored 40 stays. So ids above the present ones, which deleted classes may have
    // had, are not given out again.
    nextId = missing ? next : std::max(next, attributes.nextClassId);
    if (missing) {
        if (control.found(PM_AUDIT_NO_GLOBALS, PM_AUDIT_NO_GLOBALS_FIX))
            rc = policyAttributes.insert(txn, {.nextClassId = nextId});
    } else if (attributes.nextClassId != nextId && control.found(PM_AUDIT_INV_HWM, PM_AUDIT_INV_HWM_FIX)) {
        attributes.nextClassId = nextId;
        rc = policyAttributes.update(txn, attributes, &PolicyAttributes::nextClassId);
    }
}

// The class's registered id. A class without one gets `wanted`, if that is free.
std::uint32_t PolicyAudit::registerId(const std::string& className, std::uint32_t wanted)
{
    // A registered id wins over the wanted one, because all classes of this name must agree.
    if (const auto known = ids.find(className); known != ids.end()) return known->second;
    const bool isTaken =
        std::any_of(ids.begin(), ids.end(), [wanted](const auto& one) { return one.second == wanted; });
    // Ids up to pmGraceClass are reserved, so a wanted id of 0 is replaced: with nextId 23 the
    // class gets 23 and nextId becomes 24. The map is updated at once, so the next class with this
    // name finds the same id.
    const std::uint32_t id = ids[className] = wanted <= pmGraceClass || isTaken ? nextId++ : wanted;
    if (!rc) rc = classIds.insert(txn, {className, id});
    // The counter is stored in the same transaction as the id, so that the two cannot come apart.
    if (!rc) rc = policyAttributes.update(txn, {.nextClassId = nextId}, &PolicyAttributes::nextClassId);
    return id;
}

// ---- References ----------------------------------------------------------------------------------------------------

void PolicyAudit::needDomain(const std::string& name)
{
    if (domains.contains(name)) return;
    // The answer is not needed here, as make looks at control.fix itself. Since the domain enters
    // the map either way, a second reference to it is not reported again.
    control.found(PM_AUDIT_INV_DOMAINREF, PM_AUDIT_INV_DOMAINREF_FIX, name);
    domains[name] = make(PolicyDomain{name});
}

void PolicyAudit::needSet(const SetKey& key)
{
    const auto& [domain, name] = key;
    // The owner comes first, so a set is never added without its domain.
    needDomain(domain);
    if (sets.contains(key)) return;
    control.found(PM_AUDIT_INV_SETREF, PM_AUDIT_INV_SETREF_FIX, name, domain);
    sets[key] = make(PolicySet{domain, name});
}

void PolicyAudit::needClass(const ClassKey& key, std::uint32_t id)
{
    const auto& [domain, set, name] = key;
    needSet({domain, set});
    if (classes.contains(key)) return;
    // Without a correction the class keeps the id of the group that asked for it. Other groups of
    // this class are later compared with that id in correctIds.
    if (control.found(PM_AUDIT_INV_MCREF, PM_AUDIT_INV_MCREF_FIX, name, set, domain)) id = registerId(name, id);
    classes[key] = make(ManagementClass{domain, set, name, id});
}

void PolicyAudit::checkMembers()
{
    std::erase_if(members, [this](const DomainMember& member) {
        // With an empty node directory every member would look like a leftover and be removed, so
        // the directory has to be loaded before.
        if (nodeDirectory.find(member.node)) return false;
        if (control.found(PM_AUDIT_INV_NODEID, PM_AUDIT_INV_NODEID_FIX, member.node, member.domain) && !rc)
            rc = domainMembers.remove(txn, member);
        // A member leaves the list only when faults are corrected. Otherwise it still counts as a
        // node of its domain in the later checks.
        return control.fix;
    });
}

void PolicyAudit::checkReferences()
{
    // Each loop adds only to maps above the one it walks, so no loop changes its own container.
    // For a group whose class, set and domain are all missing, needClass calls needSet and that
    // calls needDomain: the domain is reported first, then the set, then the class.
    for (const DomainMember& member : members) needDomain(member.domain);
    for (const auto& [key, set] : sets) needDomain(set.domain);
    for (const auto& [key, one] : classes) needSet({one.domain, one.set});
    for (const CopyGroup& group : groups) needClass(ownerOf(group), group.classId);
}

// ---- Values --------------------------------------------------------------------------------------------------------

template <typename Row, typename... I>
bool PolicyAudit::correctStamp(Row& row, Message<Text, I...> fault, Message<Text, I...> corrected,
                               const std::type_identity_t<I>&... inserts)
{
    // Stamps are judged only in a detailed audit. A good one has both a name and a valid date; if
    // either is wrong, both are replaced.
    if (!control.detail || (!row.changedBy.empty() && isValidDate(row.changed))) return false;
    if (!control.found(fault, corrected, inserts...)) return false;
    row.changed = today;
    row.changedBy = serverConsole;
    return true;
}

bool PolicyAudit::poolExists(const std::string& name)
{
    std::optional<PolicyPool> pool;
    if (!rc) rc = pmFindPool(txn, name, pool);
    // After a failed read the answer is true, so that a pool is not reported as missing when it
    // merely could not be looked up. The failure itself stays in rc.
    return rc || pool;
}

// ---- Classes -------------------------------------------------------------------------------------------------------

bool PolicyAudit::correctId(ManagementClass& one)
{
    const auto known = ids.find(one.name);
    const std::uint32_t old = one.id;
    // An unregistered class keeps its id if that is free, and then its row needs no change.
    // Suppose two sets have a class A with the usable ids 20 and 21, and A is not registered: the
    // first registers 20, and the second is then corrected from 21 to 20.
    if (known == ids.end()) {
        if (control.found(PM_AUDIT_UNDEF_MCID, PM_AUDIT_UNDEF_MCID_FIX, one.name, one.set, one.domain))
            one.id = registerId(one.name, old);
    } else if (known->second != old && control.found(PM_AUDIT_INV_MCID, PM_AUDIT_INV_MCID_FIX, old, one.name, one.set,
                                                     one.domain, known->second)) {
        one.id = known->second;
    }
    return one.id != old;
}

bool PolicyAudit::correctMigration(ManagementClass& one)
{
    const auto isWrong = [&](auto fault, auto corrected) {
        return control.found(fault, corrected, one.name, one.set, one.domain);
    };
    bool changed = false;
    // The other migration fields have a meaning only together with the technique. If it is unknown
    // they are not judged one by one: all four get their defaults, or all stay as they are.
    if (!isIn(static_cast<unsigned>(one.technique), 1, 3)) {
        if (!isWrong(PM_AUDIT_INV_SMTECHNIQUE, PM_AUDIT_INV_SMTECHNIQUE_FIX)) return false;
        const ManagementClass standard;
        one.technique = standard.technique;
        one.migrateAfterDays = standard.migrateAfterDays;
        one.needsBackup = standard.needsBackup;
        one.migrationPool = standard.migrationPool;
        return true;
    }
    // Without migration the days, the backup rule and the pool have no effect and are not checked.
    if (one.technique == SpaceTechnique::none) return false;
    if (one.migrateAfterDays > 9999 && isWrong(PM_AUDIT_INV_AUTOMIGNUSE, PM_AUDIT_INV_AUTOMIGNUSE_FIX))
        changed = correct(one.migrateAfterDays, false, 0);
    if (!isIn(one.needsBackup, 1, 2) && isWrong(PM_AUDIT_INV_MIGREQBKUP, PM_AUDIT_INV_MIGREQBKUP_FIX))
        changed = correct(one.needsBackup, false, 1);
    // A missing pool is only reported. No other pool could be chosen here, so the class keeps the
    // name.
    if (!poolExists(one.migrationPool))
        control.tell(PM_AUDIT_INV_MIGDEST, one.migrationPool, one.name, one.set, one.domain);
    return changed;
}

void PolicyAudit::checkClasses()
{
    for (auto& [key, one] : classes) {
        bool changed = correctId(one);
        // `|=` instead of `||`: every check has to run even if an earlier one has changed the row.
        // The row is then written once with all corrections.
        changed |= correctMigration(one);
        changed |= correctStamp(one, PM_AUDIT_INV_MCUPDATE, PM_AUDIT_INV_MCUPDATE_FIX, one.name, one.set, one.domain);
        if (changed) replace(one);
    }
}

// ---- Copy groups ---------------------------------------------------------------------------------------------------

static bool hasGoodName(const CopyGroup& group)
{
    return group.name == CopyGroup().name && (group.type == CopyType::backup || group.type == CopyType::archive);
}

// Corrects name and type, which are in the key. False: another row has the right key already, and this one is deleted.
bool PolicyAudit::correctName(CopyGroup& group)
{
    const std::string name = group.name;
    // The row must go while it still has its old key; once name and type are changed, it could not
    // be found.
    if (!rc) rc = copyGroups.remove(txn, group);
    // The type is derived from the fields that differ: archive groups have no extraDays and use
    // pmOnCommand. A group with 30 extraDays and another frequency becomes a backup group.
    const bool isArchive = !group.extraDays || group.frequencyDays == pmOnCommand;
    group.type = isArchive ? CopyType::archive : CopyType::backup;
    group.name = CopyGroup().name;
    const TbRc inserted = rc ? rc : copyGroups.insert(txn, group);
    // tbExists is not a failure: the right row is there already, and this one stays deleted. Any
    // other result goes to rc.
    if (inserted != tbExists) rc = inserted;
    const Message<Text, Text, Text, Text, Text> messages[2][2] = {
        {PM_AUDIT_INV_CGINSBACKUP, PM_AUDIT_INV_CGEXSBACKUP}, {PM_AUDIT_INV_CGINSARCHIVE, PM_AUDIT_INV_CGEXSARCHIVE}};
    control.tell(messages[isArchive][inserted == tbExists], name, group.className, group.set, group.domain);
    return inserted != tbExists;
}

bool PolicyAudit::correctIds(CopyGroup& group)
{
    // checkReferences has made sure that the class is in the map; otherwise the brackets would add
    // an empty one and its id would be taken for right.
    const std::uint32_t right = classes[ownerOf(group)].id;
    // This id is only reported and does not count as a change of the row.
    if (group.id != CopyGroup().id)
        control.found(PM_AUDIT_INV_CGID, group.id, group.className, group.set, group.domain, CopyGroup().id);
    if (group.classId == right) return false;
    if (!control.found(PM_AUDIT_INV_CG_MCID, PM_AUDIT_INV_CG_MCID_FIX, group.classId, group.className, group.set,
                       group.domain, right))
        return false;
    group.classId = right;
    return true;
}

// An empty value is not a good limit: unlimited must be stored as pmNoLimit.
static bool isLimit(const std::optional<std::uint16_t>& value, unsigned least)
{
    return value && isIn(*value, least, pmNoLimit);
}

// Replaces each bad value on its own and leaves the good ones. With 0 for both numbers of
// versions, versionsExisting becomes 2, as it needs at least 1, while versionsDeleted stays 0.
static bool putBackupRight(CopyGroup& group)
{
    bool wrong = correct(group.frequencyDays, group.frequencyDays <= 9999, 0);
    wrong |= correct(group.mode, isIn(static_cast<unsigned>(group.mode), 1, 2), CopyMode::modified);
    wrong |= correct(group.versionsExisting, isLimit(group.versionsExisting, 1), 2);
    wrong |= correct(group.versionsDeleted, isLimit(group.versionsDeleted, 0), 1);
    wrong |= correct(group.extraDays, isLimit(group.extraDays, 0), 30);
    wrong |= correct(group.onlyDays, isLimit(group.onlyDays, 0), 60);
    return wrong;
}

static bool putArchiveRight(CopyGroup& group)
{
    constexpr std::uint16_t most = 30000;
    const bool isForever = group.archiveDays == pmKeepForever;
    bool wrong = correct(group.frequencyDays, group.frequencyDays == pmOnCommand, pmOnCommand);
    wrong |= correct(group.mode, group.mode == CopyMode::absolute, CopyMode::absolute);
    wrong |= correct(group.extraDays, !group.extraDays, std::nullopt);
    wrong |= correct(group.archiveDays, isForever || group.archiveDays <= most, 365);
    // Days that count from an event cannot be combined with keeping forever. This must be settled
    // before leastDays is judged: a group kept forever with an event and 100 leastDays loses first
    // the event and then the leastDays.
    wrong |= correct(group.beginsWithEvent, !group.beginsWithEvent || !isForever, false);
    // correct stands before `||`, so it runs even if something was wrong already.
    if (!group.beginsWithEvent) return correct(group.leastDays, !group.leastDays, std::nullopt) || wrong;
    return correct(group.leastDays, group.leastDays && *group.leastDays <= most, 365) || wrong;
}

bool PolicyAudit::correctValues(CopyGroup& group)
{
    const bool isBackup = group.type == CopyType::backup;
    // Corrections are tried on a copy. All wrong values share one message, and the group takes the
    // copy only if they are to be corrected.
    CopyGroup right = group;
    bool wrong = correct(right.serialization, isIn(static_cast<unsigned>(right.serialization), 1, 4),
                         Serialization::sharedFixed);
    wrong |= isBackup ? putBackupRight(right) : putArchiveRight(right);
    if (!wrong || !control.found(isBackup ? PM_AUDIT_INV_CGBACKUP_ATTS : PM_AUDIT_INV_CGARCHIVE_ATTS,
                                 isBackup ? PM_AUDIT_INV_CGBACKUP_ATTS_FIX : PM_AUDIT_INV_CGARCHIVE_ATTS_FIX,
                                 group.name, group.className, group.set, group.domain))
        return false;
    group = right;
    return true;
}

void PolicyAudit::checkPools(const CopyGroup& group)
{
    // An empty tocPool is allowed and means no pool to look up, while `pool` is looked up in any
    // case. Missing pools are only reported.
    if (!group.tocPool.empty() && !poolExists(group.tocPool))
        control.tell(PM_AUDIT_INV_CGTOCDEST, group.tocPool, group.name, group.className, group.set, group.domain);
    if (!poolExists(group.pool))
        control.tell(PM_AUDIT_INV_CGDEST, group.pool, group.name, group.className, group.set, group.domain);
}

void PolicyAudit::checkGroups()
{
    for (CopyGroup& group : groups) {
        if (!hasGoodName(group)) {
            // A group with a bad name or type is not checked further unless it can be corrected,
            // because the type decides which rules apply. After correctName returns false its row
            // no longer exists, so it must not reach replace.
            if (!control.fix) control.found(PM_AUDIT_INV_CGNAME, group.name, group.className, group.set, group.domain);
            if (!control.fix || !correctName(group)) continue;
        }
        bool changed = correctIds(group);
        if (control.detail) {
            changed |= correctValues(group);
            checkPools(group);
        }
        changed |= correctStamp(group, PM_AUDIT_INV_CGUPDATE, PM_AUDIT_INV_CGUPDATE_FIX, group.name, group.className,
                                group.set, group.domain);
        if (changed) replace(group);
    }
}

// ---- Sets and domains ----------------------------------------------------------------------------------------------

void PolicyAudit::checkSets()
{
    for (auto& [key, set] : sets) {
        bool changed = false;
        // A set may have no default class. If the active set loses its default here,
        // correctActivation finds the activation incomplete and clears it as well.
        if (!set.defaultClass.empty() && !classes.contains({set.domain, set.name, set.defaultClass}) &&
            control.found(PM_AUDIT_INV_DEFMC, PM_AUDIT_INV_DEFMC_FIX, set.defaultClass, set.name, set.domain)) {
            set.defaultClass.clear();
            changed = true;
        }
        changed |= correctStamp(set, PM_AUDIT_INV_PSUPDATE, PM_AUDIT_INV_PSUPDATE_FIX, set.name, set.domain);
        if (changed) replace(set);
    }
}

bool PolicyAudit::correctActivation(PolicyDomain& domain)
{
    const auto active = sets.find({domain.name, pmActiveSet});
    // An activation is all or nothing: the four fields of the domain are filled together, and the
    // active set exists with a default class, or all four are empty. A domain with an activatedSet
    // but a defaultClassId of 0 is therefore reset completely.
    const bool hasNothing = domain.defaultClass.empty() && domain.defaultClassId == 0 && !domain.activated;
    const bool hasAll = !domain.defaultClass.empty() && domain.defaultClassId != 0 && domain.activated &&
                        active != sets.end() && !active->second.defaultClass.empty();
    if (domain.activatedSet.empty() ? !hasNothing : !hasAll) {
        if (!control.found(PM_AUDIT_INV_ACT, PM_AUDIT_INV_ACT_FIX, domain.name)) return false;
        domain.activatedSet.clear();
        domain.defaultClass.clear();
        domain.defaultClassId = 0;
        domain.activated.reset();
        return true;
    }
    if (domain.activatedSet.empty()) return false;
    // `active` is valid here, since hasAll was true. The domain repeats name and id of this class;
    // a difference is only reported, and the date is then not judged.
    const ManagementClass& standard = classes[{domain.name, pmActiveSet, active->second.defaultClass}];
    if (domain.defaultClass != standard.name || domain.defaultClassId != standard.id)
        control.found(PM_AUD_ACT_BADDEFMC, domain.name);
    else if (!isValidDate(*domain.activated) &&
             control.found(PM_AUDIT_INV_UPDATE, PM_AUDIT_INV_UPDATE_FIX, domain.name))
        return correct(domain.activated, false, today);
    return false;
}

bool PolicyAudit::correctDays(PolicyDomain& domain)
{
    bool changed = false;
    // Days beyond the limit fall back to the default instead of the limit: 10000 days for backups
    // do not become 9999.
    if (domain.backupGraceDays > 9999 && control.found(PM_AUDIT_INV_GRACE, PM_AUDIT_INV_GRACE_FIX, domain.name))
        changed |= correct(domain.backupGraceDays, false, PolicyDomain().backupGraceDays);
    if (domain.archiveGraceDays > 30000 && control.found(PM_AUDIT_INV_AGRACE, PM_AUDIT_INV_AGRACE_FIX, domain.name))
        changed |= correct(domain.archiveGraceDays, false, PolicyDomain().archiveGraceDays);
    return changed;
}

void PolicyAudit::checkDomains()
{
    std::map<std::string, std::uint32_t> counts;
    for (const DomainMember& member : members) counts[member.domain]++;
    for (auto& [name, domain] : domains) {
        bool changed = correctActivation(domain);
        // A domain without members gets 0 from the map. Domains that checkReferences has just made
        // also get their count here: if three members refer to one, it becomes 3.
        if (domain.nodeCount != counts[name] && control.found(PM_AUDIT_NODECOUNT, PM_AUDIT_NODECOUNT_FIX, name))
            changed |= correct(domain.nodeCount, false, counts[name]);
        if (control.detail) changed |= correctDays(domain);
        changed |= correctStamp(domain, PM_AUDIT_INV_UPDATE, PM_AUDIT_INV_UPDATE_FIX, name);
        if (changed) replace(domain);
    }
}

int pmAudit(AuditControl& control)
{
    TmTxn txn(HERE);
    const TbRc rc = PolicyAudit(control, txn).run();
    // Only end makes the corrections last. After a failure it is not called, so that a half
    // corrected policy is not kept.
    return rc ? int{rc} : int{txn.end()};
}
