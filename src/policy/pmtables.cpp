// The columns of the policy tables. Their order is fixed: existing databases have it.
#include "policy/pmtables.h"

// Ties the row structs of policy to their tables; other files read and write policy through these
// objects. Each definition has the table's name, the number of leading columns that form the key,
// and the members in the order of the columns. A nullptr keeps the place of a column that has no
// member: without the two after defaultClassId, activated would move from the ninth column to the
// seventh.
const Table<PolicyDomain> policyDomains{
    "Policy.Domains",
    1,
    {&PolicyDomain::name, &PolicyDomain::description, &PolicyDomain::nodeCount, &PolicyDomain::activatedSet,
     &PolicyDomain::defaultClass, &PolicyDomain::defaultClassId, nullptr, nullptr, &PolicyDomain::activated,
     &PolicyDomain::backupGraceDays, &PolicyDomain::archiveGraceDays, &PolicyDomain::changed, &PolicyDomain::changedBy,
     &PolicyDomain::pending, &PolicyDomain::activePools, nullptr, nullptr}};

// The domain comes first in the key, so a scan or removal by domain alone reaches all of its sets.
const Table<PolicySet> policySets{"Policy.Sets",
                                  2,
                                  {&PolicySet::domain, &PolicySet::name, &PolicySet::description,
                                   &PolicySet::defaultClass, nullptr, &PolicySet::changed, &PolicySet::changedBy,
                                   &PolicySet::isPending, nullptr, nullptr, nullptr}};

// The id is not in the key: the same class name has the same id in other sets and domains.
const Table<ManagementClass> managementClasses{
    "Management.Classes",
    3,
    {&ManagementClass::domain, &ManagementClass::set, &ManagementClass::name, &ManagementClass::id,
     &ManagementClass::description, &ManagementClass::changed, &ManagementClass::changedBy, &ManagementClass::technique,
     &ManagementClass::migrateAfterDays, &ManagementClass::needsBackup, &ManagementClass::migrationPool, nullptr,
     &ManagementClass::isPending, nullptr, nullptr}};

// The type is in the key, so a class can have one group for backups and one for archives, although
// both have the same name. classId repeats the id of the class and must be set along with
// className.
const Table<CopyGroup> copyGroups{"Copy.Groups",
                                  5,
                                  {&CopyGroup::domain,
                                   &CopyGroup::set,
                                   &CopyGroup::className,
                                   &CopyGroup::type,
                                   &CopyGroup::name,
                                   &CopyGroup::classId,
                                   &CopyGroup::id,
                                   &CopyGroup::frequencyDays,
                                   &CopyGroup::mode,
                                   &CopyGroup::serialization,
                                   &CopyGroup::versionsExisting,
                                   &CopyGroup::versionsDeleted,
                                   &CopyGroup::extraDays,
                                   &CopyGroup::onlyDays,
                                   &CopyGroup::archiveDays,
                                   &CopyGroup::pool,
                                   &CopyGroup::changed,
                                   &CopyGroup::changedBy,
                                   &CopyGroup::tocPool,
                                   &CopyGroup::beginsWithEvent,
                                   &CopyGroup::leastDays,
                                   &CopyGroup::isPending}};

// The key is the name, so finding a name by its id takes a scan, as in pmGetMcName.
const Table<ClassId> classIds{"Management.Class.Ids", 1, {&ClassId::name, &ClassId::id, nullptr}};

// The key has a default value, so a newly made PolicyAttributes already addresses the row with the
// counter.
const Table<PolicyAttributes> policyAttributes{
    "Policy.Attributes",
    1,
    {&PolicyAttributes::key, &PolicyAttributes::nextClassId, nullptr, nullptr, nullptr, nullptr, nullptr}};

// Tables of older releases.
static const TableBase others[] = {{"Policy.StgPool.Limits", {6, 2, 0}}, {"Copy.Group.Ids", {3, 1, 0}}};
