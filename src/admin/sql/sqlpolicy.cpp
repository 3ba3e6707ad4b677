// Policy as SQL tables: domains, policy sets, management classes and copy groups.
#include "admin/sql/sqlmanaged.h"
#include "admin/sqlcatalog.h"
#include "admin/sqltables.h"
#include "messages/output.h"
#include "policy/pmpools.h"
#include "policy/pmtables.h"

static std::string poolNames(const PolicyDomain& domain, SqlMore& more)
{
    static constexpr std::size_t room = 311;
    return sqlNameList(pmGetPoolNames(more.txn, domain), room);
}

static Message<> isDefault(const ManagementClass& one, SqlMore& more)
{
    PolicySet set{one.domain, one.set};
    const TbRc rc = policySets.fetch(more.txn, set);
    more.hasFailed |= rc && rc != tbNotFound;
    return !rc && set.defaultClass == one.name ? RESP_YES : RESP_NO;
}

template <CopyType type> static bool isOf(const CopyGroup& group) { return group.type == type; }

// ---- Words that are not translated ---------------------------------------------------------------------------------

template <typename Number, std::size_t count> static const char* word(const char* const (&words)[count], Number number)
{
    const auto index = static_cast<std::size_t>(number) - 1;
    return index < count ? words[index] : "?";
}

static const char* technique(const ManagementClass& one)
{
    static constexpr const char* words[] = {"AUTOMATIC", "SELECTIVE", "NONE"};
    return word(words, one.technique);
}
static const char* needsBackup(const ManagementClass& one)
{
    static constexpr const char* words[] = {"YES", "NO"};
    return word(words, one.needsBackup);
}
static const char* mode(const CopyGroup& group)
{
    static constexpr const char* words[] = {"MODIFIED", "ABSOLUTE"};
    return word(words, group.mode);
}
static const char* serialization(const CopyGroup& group)
{
    static constexpr const char* words[] = {"STATIC", "SHRSTATIC", "SHRDYNAMIC", "DYNAMIC"};
    return word(words, group.serialization);
}

template <std::optional<std::uint16_t> CopyGroup::*field> static std::string limit(const CopyGroup& group)
{
    const std::optional<std::uint16_t> number = group.*field;
    return !number ? "" : *number == pmNoLimit ? "NOLIMIT" : std::to_string(*number);
}
static std::string archiveDays(const CopyGroup& group)
{
    return group.archiveDays == pmKeepForever ? "NOLIMIT" : std::to_string(group.archiveDays);
}

// ---- The tables ----------------------------------------------------------------------------------------------------

int sqlDeclarePolicy(SqlDb& db)
{
    static const SqlRecords<PolicyDomain> domains{
        "DOMAINS",
        policyDomains,
        {{"DOMAIN_NAME", &PolicyDomain::name},
         {"SET_LAST_ACTIVATED", &PolicyDomain::activatedSet},
         {"ACTIVATE_DATE", &PolicyDomain::activated},
         {"DEFMGMTCLASS", &PolicyDomain::defaultClass},
         {"NUM_NODES", &PolicyDomain::nodeCount},
         {"BACKRETENTION", &PolicyDomain::backupGraceDays},
         {"ARCHRETENTION", &PolicyDomain::archiveGraceDays},
         {"DESCRIPTION", &PolicyDomain::description},
         {"CHG_TIME", &PolicyDomain::changed},
         {"CHG_ADMIN", &PolicyDomain::changedBy},
         {"PROFILE", sqlProfilesOf<PolicyDomain>(CcType::domain, &PolicyDomain::name)},
         {"ACTIVESTGPOOLS", poolNames}}};
    static const SqlRecords<PolicySet> sets{
        "POLICYSETS",
        policySets,
        {{"DOMAIN_NAME", &PolicySet::domain},
         {"SET_NAME", &PolicySet::name},
         {"DEFMGMTCLASS", &PolicySet::defaultClass},
         {"DESCRIPTION", &PolicySet::description},
         {"CHG_TIME", &PolicySet::changed},
         {"CHG_ADMIN", &PolicySet::changedBy},
         {"PROFILE", sqlProfilesOf<PolicySet>(CcType::domain, &PolicySet::domain)}}};
    static const SqlRecords<ManagementClass> classes{
        "MGMTCLASSES",
        managementClasses,
        {{"DOMAIN_NAME", &ManagementClass::domain},
         {"SET_NAME", &ManagementClass::set},
         {"CLASS_NAME", &ManagementClass::name},
         {"DEFAULTMC", isDefault},
         {"DESCRIPTION", &ManagementClass::description},
         {"SPACEMGTECHNIQUE", technique},
         {"AUTOMIGNONUSE", &ManagementClass::migrateAfterDays},
         {"MIGREQUIRESBKUP", needsBackup},
         {"MIGDESTINATION", &ManagementClass::migrationPool},
         {"CHG_TIME", &ManagementClass::changed},
         {"CHG_ADMIN", &ManagementClass::changedBy},
         {"PROFILE", sqlProfilesOf<ManagementClass>(CcType::domain, &ManagementClass::domain)}}};
    static const SqlRecords<CopyGroup> backups{
        "BU_COPYGROUPS",
        copyGroups,
        {{"DOMAIN_NAME", &CopyGroup::domain},
         {"SET_NAME", &CopyGroup::set},
         {"CLASS_NAME", &CopyGroup::className},
         {"COPYGROUP_NAME", &CopyGroup::name},
         {"VEREXISTS", limit<&CopyGroup::versionsExisting>},
         {"VERDELETED", limit<&CopyGroup::versionsDeleted>},
         {"RETEXTRA", limit<&CopyGroup::extraDays>},
         {"RETONLY", limit<&CopyGroup::onlyDays>},
         {"MODE", mode},
         {"SERIALIZATION", serialization},
         {"FREQUENCY", &CopyGroup::frequencyDays},
         {"DESTINATION", &CopyGroup::pool},
         {"TOC_DESTINATION", &CopyGroup::tocPool},
         {"CHG_TIME", &CopyGroup::changed},
         {"CHG_ADMIN", &CopyGroup::changedBy},
         {"PROFILE", sqlProfilesOf<CopyGroup>(CcType::domain, &CopyGroup::domain)}},
        isOf<CopyType::backup>};
    static const SqlRecords<CopyGroup> archives{
        "AR_COPYGROUPS",
        copyGroups,
        {{"DOMAIN_NAME", &CopyGroup::domain},
         {"SET_NAME", &CopyGroup::set},
         {"CLASS_NAME", &CopyGroup::className},
         {"COPYGROUP_NAME", &CopyGroup::name},
         {"RETVER", archiveDays},
         {"SERIALIZATION", serialization},
         {"DESTINATION", &CopyGroup::pool},
         {"CHG_TIME", &CopyGroup::changed},
         {"CHG_ADMIN", &CopyGroup::changedBy},
         {"PROFILE", sqlProfilesOf<CopyGroup>(CcType::domain, &CopyGroup::domain)},
         {"RETINIT", [](const CopyGroup& g) { return SqlOrdinal{g.beginsWithEvent}; }},
         {"RETMIN", &CopyGroup::leastDays}},
        isOf<CopyType::archive>};
    return sqlDeclareAll(db, domains, sets, classes, backups, archives);
}
