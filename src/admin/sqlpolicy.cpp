// Policy as SQL tables: domains, sets, classes and the copy groups of both types.
#include "policy/policypools.h"
#include "admin/sqlcatalog.h"
#include "admin/sqltables.h"
#include "messages/admin.h"
#include "messages/output.h"
#include "messages/policy.h"
#include "policy/pmpools.h"
#include "policy/pmtables.h"

// Turns stored policy records into the rows and column values of five SQL tables. sqlDeclarePolicy
// is the entry point: it pairs each table name with a source of rows and a list of columns, where
// a column is either a pointer to a record member or a function of the row. Policy sets are read
// straight from their stored table. The other tables go through an open function, which adds
// values the record lacks or leaves out records that belong to another table. Small helpers turn
// stored numbers into fixed words or text.
template <typename Row> static const char* noProfile(const Row&) { return ""; } // configuration profiles are to come

// Joins the names in the order pmDecodePools yields the ids. Each name is added with a blank
// behind it, so three pools first give three blanks, of which the last is cut off again.
static std::string poolNames(tmTxnDesc* txn, const PolicyDomain& domain)
{
    std::string names;
    for (const std::int32_t id : pmDecodePools(domain.activePools)) names += pmPoolName(txn, id) + ' ';
    // A domain without active pools leaves the string empty, and pop_back on an empty string is
    // undefined behaviour.
    if (!names.empty()) names.pop_back();
    return names;
}

namespace
{
// Adds the pool names, which the domain record holds only as encoded ids. Deriving from
// PolicyDomain lets the column list below use pointers to members of the base.
struct DomainRow : PolicyDomain {
    std::string pools{};
};
// The class record doesn't say whether it is the default. Its policy set names the default class,
// so openClasses has to work the flag out for each row.
struct ClassRow : ManagementClass {
    bool isDefault = false;
};
} // namespace

static SqlReader<DomainRow> openDomains(tmTxnDesc* txn, const SqlFrom& from)
{
    // The lambda copies the txn pointer, so it doesn't refer to a parameter of this function after
    // the reader has been returned.
    return sqlReadMade<DomainRow, PolicyDomain>(policyDomains, txn, from, [txn](const PolicyDomain& domain) {
        return DomainRow{domain, poolNames(txn, domain)};
    });
}

static SqlReader<ClassRow> openClasses(tmTxnDesc* txn, const SqlFrom& from)
{
    return sqlReadMade<ClassRow, ManagementClass>(managementClasses, txn, from, [txn](const ManagementClass& one) {
        // Domain and set name are filled in as the key for the fetch, which supplies the default
        // class that is compared next.
        PolicySet set{one.domain, one.set};
        // The order matters: defaultClass is looked at only after a successful fetch. If the set
        // can't be read, the class still gets its row, with isDefault false.
        return ClassRow{one, policySets.fetch(txn, set) == tbOk && set.defaultClass == one.name};
    });
}

// Backup and archive groups lie in one stored table. The copy type is a template argument, so each
// SQL table gets its own plain function to open it.
template <CopyType type> static SqlReader<CopyGroup> openGroups(tmTxnDesc* txn, const SqlFrom& from)
{
    return sqlReadMade<CopyGroup, CopyGroup>(copyGroups, txn, from, [](const CopyGroup& group) {
        // An empty optional stands for a group of the other type, which has no row in this table.
        return group.type == type ? std::optional(group) : std::nullopt;
    });
}

// ---- Words, which stay as they are whatever the server's language --------------------------------------------------

template <typename Number, std::size_t count>
static const char* word(const char* const (&words)[count], Number number) // from 1
{
    // Stored values count from 1, array positions from 0. A value of 0 wraps round to the largest
    // size_t, so the single test below catches it as well as values that are too high. With three
    // words, 3 gives the third, while 0 and 4 both give a question mark.
    const auto index = static_cast<std::size_t>(number) - 1;
    return index < count ? words[index] : "?";
}

static const char* technique(const ManagementClass& one)
{
    // The position carries the meaning: 1 is AUTOMATIC, 2 is SELECTIVE and 3 is NONE. Reordering
    // the words would change what queries report for stored classes.
    static constexpr const char* words[] = {"AUTOMATIC", "SELECTIVE", "NONE"};
    return word(words, one.technique);
}
static const char* needsBackup(const ManagementClass& one)
{
    // Not a boolean: 1 means YES and 2 means NO, so a stored 0 shows as a question mark rather
    // than as NO.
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
    // Follows the numbers of the stored field from 1 to 4. Both backup and archive groups use this
    // list.
    static constexpr const char* words[] = {"STATIC", "SHRSTATIC", "SHRDYNAMIC", "DYNAMIC"};
    return word(words, group.serialization);
}

// The member pointer is a template argument, so that limit<...> for one field is a function of the
// group alone, the form the column list takes.
template <std::optional<std::uint16_t> CopyGroup::*field> static std::string limit(const CopyGroup& group)
{
    const std::optional<std::uint16_t> number = group.*field;
    // Three cases, tested in this order because an absent number must not be dereferenced: no
    // value gives an empty text, pmNoLimit gives NOLIMIT, and a number such as 30 gives its
    // digits.
    return !number ? "" : *number == pmNoLimit ? "NOLIMIT" : std::to_string(*number);
}
static std::string archiveDays(const CopyGroup& group)
{
    // Archive retention isn't optional and has its own marker for no limit, pmKeepForever, so
    // limit() can't serve here.
    return group.archiveDays == pmKeepForever ? "NOLIMIT" : std::to_string(group.archiveDays);
}

// ---- The tables ----------------------------------------------------------------------------------------------------

int sqlDeclarePolicy(SqlDb& db)
{
    // The descriptions are static: they are built on the first call and stay in place until the
    // program ends. ACTIVESTGPOOLS is the one column that needs DomainRow; the others but PROFILE
    // read the stored record directly.
    static const SqlRecords<DomainRow> domains{"DOMAINS",
                                               openDomains,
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
                                                {"PROFILE", noProfile<DomainRow>},
                                                {"ACTIVESTGPOOLS", &DomainRow::pools}}};
    // Needs no open function, since its columns come from the stored record apart from PROFILE,
    // which noProfile supplies.
    static const SqlRecords<PolicySet> sets{"POLICYSETS",
                                            policySets,
                                            {{"DOMAIN_NAME", &PolicySet::domain},
                                             {"SET_NAME", &PolicySet::name},
                                             {"DEFMGMTCLASS", &PolicySet::defaultClass},
                                             {"DESCRIPTION", &PolicySet::description},
                                             {"CHG_TIME", &PolicySet::changed},
                                             {"CHG_ADMIN", &PolicySet::changedBy},
                                             {"PROFILE", noProfile<PolicySet>}}};
    // DEFAULTMC shows the flag computed in openClasses. SPACEMGTECHNIQUE and MIGREQUIRESBKUP go
    // through word lists, because their members hold numbers.
    static const SqlRecords<ClassRow> classes{"MGMTCLASSES",
                                              openClasses,
                                              {{"DOMAIN_NAME", &ManagementClass::domain},
                                               {"SET_NAME", &ManagementClass::set},
                                               {"CLASS_NAME", &ManagementClass::name},
                                               {"DEFAULTMC", [](const ClassRow& c) { return c.isDefault ? RESP_YES : RESP_NO; }},
                                               {"DESCRIPTION", &ManagementClass::description},
                                               {"SPACEMGTECHNIQUE", technique},
                                               {"AUTOMIGNONUSE", &ManagementClass::migrateAfterDays},
                                               {"MIGREQUIRESBKUP", needsBackup},
                                               {"MIGDESTINATION", &ManagementClass::migrationPool},
                                               {"CHG_TIME", &ManagementClass::changed},
                                               {"CHG_ADMIN", &ManagementClass::changedBy},
                                               {"PROFILE", noProfile<ClassRow>}}};
    // The four version and retention columns use limit(), so each can be empty, NOLIMIT or a
    // number. FREQUENCY is shown as stored.
    static const SqlRecords<CopyGroup> backups{"BU_COPYGROUPS",
                                               openGroups<CopyType::backup>,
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
                                                {"PROFILE", noProfile<CopyGroup>}}};
    // Reads the same stored table as the backup groups but has columns of its own. RETVER goes
    // through archiveDays to show NOLIMIT, while RETMIN is the plain number.
    static const SqlRecords<CopyGroup> archives{"AR_COPYGROUPS",
                                                openGroups<CopyType::archive>,
                                                {{"DOMAIN_NAME", &CopyGroup::domain},
                                                 {"SET_NAME", &CopyGroup::set},
                                                 {"CLASS_NAME", &CopyGroup::className},
                                                 {"COPYGROUP_NAME", &CopyGroup::name},
                                                 {"RETVER", archiveDays},
                                                 {"SERIALIZATION", serialization},
                                                 {"DESTINATION", &CopyGroup::pool},
                                                 {"CHG_TIME", &CopyGroup::changed},
                                                 {"CHG_ADMIN", &CopyGroup::changedBy},
                                                 {"PROFILE", noProfile<CopyGroup>},
                                                 {"RETINIT", [](const CopyGroup& g) { return SqlOrdinal{g.beginsWithEvent}; }},
                                                 {"RETMIN", &CopyGroup::leastDays}}};
    // Declares the tables in this order and passes the result on to the caller.
    return sqlDeclareAll(db, domains, sets, classes, backups, archives);
}
