// Queries of policy. The rows are read completely before they are shown, since output can be slow.
#include "admin/admquery.h"
#include "admin/managing.h"
#include "admin/policy/policychecks.h"
#include "command/names.h"
#include "messages/admin.h"
#include "messages/drm.h"
#include "messages/export.h"
#include "messages/output.h"
#include "messages/policy.h"
#include "policy/pmpools.h"
#include "policy/policy.h"

// ---- Reading and showing -------------------------------------------------------------------------------------------

template <typename Item> using Read = std::function<TbRc(TmTxnDesc*, std::vector<Item>&)>;

// The common path of the four queries: read fills the list, and the columns and the format then
// decide what is shown of it. If reading fails, rows already found are dropped and only the error
// is answered. Callers name Item explicitly, because it cannot be deduced from a lambda passed as
// a std::function.
template <typename Item>
static AdmRc query(const AdmCmdDesc& cmd, std::span<const AdmColumn<Item>> columns, AdmFormat format,
                   const Read<Item>& read)
{
    std::vector<Item> items;
    // The transaction is a temporary and ends with this initialization, before anything is written
    // out. Given a name, it would stay open during the output.
    if (const AdmAnswer answer = admAnswerOfTable(read(TmTxn(HERE), items))) return admReply(cmd, answer);
    return admShowAll(cmd, columns, format, items);
}

namespace
{
// An operand that is left out keeps its star and so does not narrow the query.
struct Patterns {
    std::string domain = "*", set = "*", className = "*";
};
} // namespace

// Filters by domain only, the one key that all four tables share; take has to test any other
// pattern itself. It runs inside the transaction, so it may read further tables with the same txn.
template <typename Row, typename Take>
static TbRc readFitting(TmTxnDesc* txn, const Table<Row>& table, const std::string& pattern, Take take)
{
    // Set by scan, and looked at only after the loop. Rows may have been taken before an error, so
    // the caller must not use them when the result is not ok.
    TbRc rc;
    const AdmNames domains = admNames(pattern);
    const auto domainOf = [](const Row& row) -> const std::string& {
        // In the table of domains the key is the name of the row itself. The choice is made at
        // compile time, so the branch that does not suit the row type is never compiled. Returning
        // a reference saves a copy of the string per row.
        if constexpr (std::is_same_v<Row, PolicyDomain>)
            return row.name;
        else
            return row.domain;
    };
    for (const Row& row : table.scan(txn, rc))
        if (domains.fits(domainOf(row))) take(row);
    return rc;
}

// Sets, classes and groups are managed through their domain, so the profiles are looked up by the
// domain and not by the name of the item. A DomainView has its key in name and therefore uses its
// own lambda.
template <typename Item> static Cell managingProfiles(const Item& item)
{
    return ccProfilesOf(CcType::domain, item.domain);
}

// ---- QUERY DOMAIN --------------------------------------------------------------------------------------------------

namespace
{
// The pools are not part of the row. They are collected while reading, since the transaction is
// over when the columns are shown.
struct DomainView : PolicyDomain {
    std::vector<std::string> pools{};
};
} // namespace

// Gives a plain 0 for a domain that was never activated, so that the column for programs holds a
// number in either case.
static Cell daysActive(const DomainView& domain)
{
    return domain.activated ? admDaysSinceNumber(domain.activated) : Cell(0);
}

using Domain = const DomainView&;
// Columns marked inGui carry plain numbers for programs, often beside a column that shows the same
// value as text. The braces in int{...} make the compiler refuse a field type that might not fit
// an int. Here pending is an optional, unlike the flag isPending of sets, classes and groups.
static constexpr AdmColumn<DomainView> domainColumns[] = {
    {{HD_DOMAIN_NAME, 9, alignLeft, 500}, inAll, [](Domain d) -> Cell { return d.name; }},
    {{HD_SET_LAST_ACTIVATED, 9, alignLeft, 501}, inAll, [](Domain d) { return admTextOrNone(d.activatedSet); }},
    {{HD_ACTIVATE_DATE, 10, alignCentre, 507}, inLong, [](Domain d) { return admOrNone(d.activated); }},
    {{HD_ACTIVATE_DAYS, 4, alignRight, 508}, inLong, [](Domain d) { return admDaysSince(d.activated); }},
    {{HD_ACTIVATE_DAYS_GUI, 4, alignRight, 509}, inGui, daysActive},
    {{HD_DEFMGMTCLASS, 9, alignLeft, 502}, inAll, [](Domain d) { return admTextOrNone(d.defaultClass); }},
    {{HD_NUM_NODES, 6, alignRight, 505}, inAll, [](Domain d) -> Cell { return d.nodeCount; }},
    {{HD_DESCR, 24, alignLeft, 506}, inAll, [](Domain d) { return admTextOrNone(d.description); }},
    {{HD_BACKRETENTION, 4, alignRight, 503}, inLong, [](Domain d) -> Cell { return int{d.backupGraceDays}; }},
    {{HD_ARCHRETENTION, 4, alignRight, 504}, inLong, [](Domain d) -> Cell { return int{d.archiveGraceDays}; }},
    {{HD_LAST_UPDATOR, 12, alignLeft, 422}, inLong, [](Domain d) -> Cell { return d.changedBy; }},
    {{HD_LAST_UPDDATE, 10, alignCentre, 423}, inLong, [](Domain d) -> Cell { return d.changed; }},
    {{HD_MANAGE_PROFILE, 20, alignLeft, 1205}, inLong, [](Domain d) { return ccProfilesOf(CcType::domain, d.name); }},
    {{HD_CHANGES_PENDING, 6, alignCentre, 1291}, inLong, [](Domain d) { return admYesNo(d.pending.has_value()); }},
    {{HD_ACTIVESTGPOOLS, 11, alignLeft, 469}, inLong, [](Domain d) { return admNameList(d.pools); }},
};

static AdmRc queryDomain(AdmCmdDesc& cmd)
{
    Patterns patterns;
    AdmFormat format = AdmFormat::standard;
    if (const AdmRc rc = admOperands(cmd, 0, {aPattern(patterns.domain)}, {{"FORMAT", aFormat(format)}})) return rc;
    return query<DomainView>(cmd, domainColumns, format, [&](TmTxnDesc* txn, std::vector<DomainView>& found) {
        return readFitting(txn, policyDomains, patterns.domain, [&](const PolicyDomain& row) {
            // Only domains that fit the pattern get here, so the pools are looked up for those
            // alone.
            found.push_back({row, pmGetPoolNames(txn, row)});
        });
    });
}

// ---- QUERY POLICYSET -----------------------------------------------------------------------------------------------

namespace
{
// The state is not stored with the set but worked out by stateOf for each row. It stays 0 for a
// set that is neither of the two.
struct SetView : PolicySet {
    int state = 0; // 1: the active set, 2: the set from which it was copied
};
} // namespace

using Set = const SetView&;
// The longer columns are marked inDetailed here, where the other tables use inLong.
// HD_SET_DEFMGMTCLASS_GUI holds the number in state, not the name of a class; the name is in the
// column after it.
static constexpr AdmColumn<SetView> setColumns[] = {
    {{HD_DOMAIN_NAME, 9, alignLeft, 500}, inAll, [](Set s) -> Cell { return s.domain; }},
    {{HD_SET_NAME, 9, alignLeft, 510}, inAll, [](Set s) -> Cell { return s.name; }},
    {{HD_SET_DEFMGMTCLASS_GUI, 9, alignLeft, 511}, inGui, [](Set s) -> Cell { return s.state; }},
    {{HD_SET_DEFMGMTCLASS, 9, alignLeft, 512}, inAll, [](Set s) { return admTextOrNone(s.defaultClass); }},
    {{HD_DESCR, 24, alignLeft, 506}, inAll, [](Set s) { return admTextOrNone(s.description); }},
    {{HD_LAST_UPDATOR, 12, alignLeft, 422}, inDetailed, [](Set s) -> Cell { return s.changedBy; }},
    {{HD_LAST_UPDDATE, 10, alignCentre, 423}, inDetailed, [](Set s) -> Cell { return s.changed; }},
    {{HD_MANAGE_PROFILE, 20, alignLeft, 1205}, inDetailed, managingProfiles<SetView>},
    {{HD_CHANGES_PENDING, 6, alignCentre, 1291}, inDetailed, [](Set s) { return admYesNo(s.isPending); }},
};

// Compares the name first with the set the domain was activated from, then with the reserved name
// of the active set. Example: if PROD was activated, PROD gives 2, pmActiveSet gives 1 and any
// other set 0.
static int stateOf(const PolicySet& set)
{
    const PolicyPointer policy = pmOpenDomain(set.domain);
    // The domain may not open. The set is then judged by its name alone and can no longer give 2.
    if (policy && policy->activatedSet == set.name) return 2;
    // The comparison turns into 1 or 0, which are the remaining values of state.
    return set.name == pmActiveSet;
}

static AdmRc querySet(AdmCmdDesc& cmd)
{
    Patterns patterns;
    AdmFormat format = AdmFormat::standard;
    if (const AdmRc rc =
            admOperands(cmd, 0, {aPattern(patterns.domain), aPattern(patterns.set)}, {{"FORMAT", aFormat(format)}}))
        return rc;
    // Parsed once before the transaction begins, not for every row. The lambda refers to it, which
    // works because query has finished reading before it returns.
    const AdmNames sets = admNames(patterns.set);
    return query<SetView>(cmd, setColumns, format, [&](TmTxnDesc* txn, std::vector<SetView>& found) {
        return readFitting(txn, policySets, patterns.domain, [&](const PolicySet& row) {
            // The pattern comes first, so the domain is opened only for sets that are shown.
            if (sets.fits(row.name)) found.push_back({row, stateOf(row)});
        });
    });
}

// ---- QUERY MGMTCLASS -----------------------------------------------------------------------------------------------

namespace
{
// Whether a class is the default is recorded in its set, so it has to be found out for each row.
struct ClassView : ManagementClass {
    bool isDefault = false;
};
} // namespace

// The order of names must follow the order of the enumerators, which count from 1.
static Cell shownTechnique(const ClassView& one)
{
    static constexpr Message<> names[] = {RESP_AUTOMATIC, RESP_SELECTIVE, RESP_NONE};
    // Unsigned, so that one comparison catches both ends. Example: 1 becomes 0 and shows
    // RESP_AUTOMATIC, 3 becomes 2 and shows RESP_NONE, 4 becomes 3 and is out of range, and 0
    // wraps round to the largest number and is shown as RESP_UNKNOWN too.
    const auto technique = static_cast<unsigned>(one.technique) - 1;
    return technique < std::size(names) ? names[technique] : RESP_UNKNOWN;
}

using Class = const ClassView&;
// The technique for programs is the stored value less 1, the same index that shownTechnique uses
// but without its check of the range. needsBackup is more than a flag: only the value 1 counts as
// yes, anything else as no.
static constexpr AdmColumn<ClassView> classColumns[] = {
    {{HD_DOMAIN_NAME, 9, alignLeft, 500}, inAll, [](Class c) -> Cell { return c.domain; }},
    {{HD_SET_NAME, 9, alignLeft, 510}, inAll, [](Class c) -> Cell { return c.set; }},
    {{HD_MGMTCLASS_NAME, 9, alignLeft, 514}, inAll, [](Class c) -> Cell { return c.name; }},
    {{HD_DEFAULTMC, 9, alignLeft, 512}, inAll, [](Class c) { return admYesNo(c.isDefault); }},
    {{HD_DEFAULTMC_GUI, 9, alignLeft, 513}, inGui, [](Class c) -> Cell { return int{c.isDefault}; }},
    {{HD_DESCR, 24, alignLeft, 506}, inAll, [](Class c) { return admTextOrNone(c.description); }},
    {{HD_SPACEMGTECHNIQUE, 12, alignLeft, 538}, inLong, shownTechnique},
    {{HD_SPACEMGTECHNIQUE_GUI, 12, alignLeft, 539},
     inGui,
     [](Class c) -> Cell { return static_cast<int>(c.technique) - 1; }},
    {{HD_AUTOMIGNONUSE, 4, alignLeft, 540}, inLong, [](Class c) -> Cell { return int{c.migrateAfterDays}; }},
    {{HD_MIGREQUIRESBKUP, 3, alignLeft, 541}, inLong, [](Class c) { return admYesNo(c.needsBackup == 1); }},
    {{HD_MIGREQUIRESBKUP_GUI, 3, alignLeft, 542}, inGui, [](Class c) -> Cell { return int{c.needsBackup == 1}; }},
    {{HD_MIGDESTINATION, 12, alignLeft, 543}, inLong, [](Class c) -> Cell { return c.migrationPool; }},
    {{HD_LAST_UPDATOR, 12, alignLeft, 422}, inLong, [](Class c) -> Cell { return c.changedBy; }},
    {{HD_LAST_UPDDATE, 10, alignCentre, 423}, inLong, [](Class c) -> Cell { return c.changed; }},
    {{HD_MANAGE_PROFILE, 20, alignLeft, 1205}, inLong, managingProfiles<ClassView>},
    {{HD_CHANGES_PENDING, 6, alignCentre, 1291}, inLong, [](Class c) { return admYesNo(c.isPending); }},
};

// Reads the set of the class in the same transaction. If the set cannot be read, the class is
// shown as not the default and the query goes on without an error.
static bool isDefault(TmTxnDesc* txn, const ManagementClass& one)
{
    PolicySet set{one.domain, one.set};
    return policySets.fetch(txn, set) == tbOk && set.defaultClass == one.name;
}

static AdmRc queryClass(AdmCmdDesc& cmd)
{
    Patterns patterns;
    AdmFormat format = AdmFormat::standard;
    if (const AdmRc rc =
            admOperands(cmd, 0, {aPattern(patterns.domain), aPattern(patterns.set), aPattern(patterns.className)},
                        {{"FORMAT", aFormat(format)}}))
        return rc;
    const AdmNames sets = admNames(patterns.set), classes = admNames(patterns.className);
    return query<ClassView>(cmd, classColumns, format, [&](TmTxnDesc* txn, std::vector<ClassView>& found) {
        return readFitting(txn, managementClasses, patterns.domain, [&](const ManagementClass& row) {
            // Both patterns are tested before isDefault, which costs a fetch for each row it is
            // called on.
            if (sets.fits(row.set) && classes.fits(row.name)) found.push_back({row, isDefault(txn, row)});
        });
    });
}

// ---- QUERY COPYGROUP -----------------------------------------------------------------------------------------------

static constexpr int codeNoLimit = -11111, codeOnCommand = -11112, codeNoMinimum = 65534; // fixed: used by programs

// Three cases: no value leaves the cell empty, pmNoLimit shows a word, and a number is shown as it
// is. Both results are wrapped in a Cell because a message and an int have no common type.
static Cell shownLimit(const std::optional<std::uint16_t>& value)
{
    if (!value) return {};
    return *value == pmNoLimit ? Cell(RESP_NOLIMIT) : Cell(int{*value});
}
// The same cases as in shownLimit, but for programs. The limits are unsigned, so the negative code
// can never be taken for a real count: 30 gives 30 and pmNoLimit gives -11111.
static Cell limitCode(const std::optional<std::uint16_t>& value)
{
    if (!value) return {};
    return *value == pmNoLimit ? codeNoLimit : int{*value};
}

using Group = const CopyGroup&;
static bool isBackup(Group group) { return group.type == CopyType::backup; }

static Cell shownSerialization(Group group)
{
    static constexpr Message<> names[] = {RESP_STATIC, RESP_SHRSTATIC, RESP_SHRDYNAMIC, RESP_DYNAMIC};
    // Works as in shownTechnique: the values count from 1, and the unsigned subtraction sends 0
    // out of range as well, so both ends are shown as RESP_UNKNOWN.
    const auto serialization = static_cast<unsigned>(group.serialization) - 1;
    return serialization < std::size(names) ? names[serialization] : RESP_UNKNOWN;
}

// On command is a reserved value of the same field and must be tested before the number is shown.
// DEFINE gives it to archive groups.
static Cell shownFrequency(Group group)
{
    return group.frequencyDays == pmOnCommand ? Cell(RESP_FREQUENCY_CMD) : Cell(int{group.frequencyDays});
}

// The columns of a group come in parts, because only the limits in the middle depend on the type;
// columnsOf puts them together. The codes 41 and 40 for programs are fixed here and do not follow
// the values of CopyType.
static constexpr AdmColumn<CopyGroup> groupNames[] = {
    {{HD_DOMAIN_NAME, 9, alignLeft, 500}, inAll, [](Group g) -> Cell { return g.domain; }},
    {{HD_SET_NAME, 9, alignLeft, 510}, inAll, [](Group g) -> Cell { return g.set; }},
    {{HD_MGMTCLASS_NAME, 9, alignLeft, 514}, inAll, [](Group g) -> Cell { return g.className; }},
    {{HD_COPYGROUP_NAME, 9, alignLeft, 515}, inAll, [](Group g) -> Cell { return g.name; }},
    {{HD_COPYTYPE, 9, alignLeft, 518},
     inLong,
     [](Group g) -> Cell { return isBackup(g) ? RESP_BACKUP_CG : RESP_ARCHIVE_CG; }},
    {{HD_COPYTYPE_GUI, 9, alignLeft, 519}, inGui, [](Group g) -> Cell { return isBackup(g) ? 41 : 40; }},
};
// Each limit appears twice, as text through shownLimit and as a number through limitCode. A new
// limit needs both columns.
static constexpr AdmColumn<CopyGroup> backupLimits[] = {
    {{HD_VEREXISTS, 8, alignRight, 525}, inAll, [](Group g) { return shownLimit(g.versionsExisting); }},
    {{HD_VEREXISTS_GUI, 8, alignRight, 526}, inGui, [](Group g) { return limitCode(g.versionsExisting); }},
    {{HD_VERDELETED, 8, alignRight, 527}, inAll, [](Group g) { return shownLimit(g.versionsDeleted); }},
    {{HD_VERDELETED_GUI, 8, alignRight, 528}, inGui, [](Group g) { return limitCode(g.versionsDeleted); }},
    {{HD_RETEXTRA, 8, alignRight, 529}, inAll, [](Group g) { return shownLimit(g.extraDays); }},
    {{HD_RETEXTRA_GUI, 8, alignRight, 530}, inGui, [](Group g) { return limitCode(g.extraDays); }},
    {{HD_RETONLY, 8, alignRight, 531}, inAll, [](Group g) { return shownLimit(g.onlyDays); }},
    {{HD_RETONLY_GUI, 8, alignRight, 532}, inGui, [](Group g) { return limitCode(g.onlyDays); }},
};
// archiveDays always has a value and marks no limit with pmKeepForever, so shownLimit does not
// suit it, though programs get the same -11111. A missing minimum is an empty cell for people and
// 65534 for programs, well above the 30000 that RETMIN allows. value_or converts that code to the
// type of the field, so it must fit there.
static constexpr AdmColumn<CopyGroup> archiveLimits[] = {
    {{HD_RETVER, 8, alignRight, 533},
     inAll,
     [](Group g) { return g.archiveDays == pmKeepForever ? Cell(RESP_NOLIMIT) : Cell(int{g.archiveDays}); }},
    {{HD_RETVER_GUI, 8, alignRight, 534},
     inGui,
     [](Group g) -> Cell { return g.archiveDays == pmKeepForever ? codeNoLimit : int{g.archiveDays}; }},
    {{HD_RETINIT, 8, alignLeft, 545},
     inLong,
     [](Group g) -> Cell { return g.beginsWithEvent ? RESP_RETINIT_EVENT : RESP_RETINIT_CREATION; }},
    {{HD_RETINIT_GUI, 8, alignLeft, 546}, inGui, [](Group g) -> Cell { return int{g.beginsWithEvent}; }},
    {{HD_RETMIN, 8, alignRight, 547}, inLong, [](Group g) { return g.leastDays ? Cell(int{*g.leastDays}) : Cell(); }},
    {{HD_RETMIN_GUI, 8, alignRight, 548},
     inGui,
     [](Group g) -> Cell { return int{g.leastDays.value_or(codeNoMinimum)}; }},
};
// The codes for mode and serialization are the enumerators plus 9 and plus 11. Giving the
// enumerators other numbers would change what programs receive. The frequency uses -11112 for on
// command, so it differs from no limit.
static constexpr AdmColumn<CopyGroup> groupRules[] = {
    {{HD_MODE, 11, alignLeft, 520},
     inLong,
     [](Group g) -> Cell { return g.mode == CopyMode::modified ? RESP_MODIFIED : RESP_ABSOLUTE; }},
    {{HD_MODE_GUI, 11, alignLeft, 521}, inGui, [](Group g) -> Cell { return static_cast<int>(g.mode) + 9; }},
    {{HD_SERIALIZATION, 14, alignLeft, 522}, inLong, shownSerialization},
    {{HD_SERIALIZATION_GUI, 14, alignLeft, 523},
     inGui,
     [](Group g) -> Cell { return static_cast<int>(g.serialization) + 11; }},
    {{HD_FREQUENCY, 8, alignRight, 516}, inLong, shownFrequency},
    {{HD_FREQUENCY_GUI, 8, alignLeft, 517},
     inGui,
     [](Group g) -> Cell { return g.frequencyDays == pmOnCommand ? codeOnCommand : int{g.frequencyDays}; }},
    {{HD_DESTINATION, 12, alignLeft, 524}, inLong, [](Group g) -> Cell { return g.pool; }},
    {{HD_TOC_DESTINATION, 12, alignLeft, 544}, inLong, [](Group g) { return admTextOrNone(g.tocPool); }},
    {{HD_LAST_UPDATOR, 12, alignLeft, 422}, inLong, [](Group g) -> Cell { return g.changedBy; }},
    {{HD_LAST_UPDDATE, 10, alignCentre, 423}, inLong, [](Group g) -> Cell { return g.changed; }},
    {{HD_MANAGE_PROFILE, 20, alignLeft, 1205}, inLong, managingProfiles<CopyGroup>},
    {{HD_CHANGES_PENDING, 6, alignCentre, 1291}, inLong, [](Group g) { return admYesNo(g.isPending); }},
};

// Builds the list in the order of the output: names, limits of the type, then rules. That makes 6
// + 8 + 12 = 26 columns for backup and 6 + 6 + 12 = 24 for archive, before the format selects
// among them.
static std::vector<AdmColumn<CopyGroup>> columnsOf(CopyType type)
{
    std::vector<AdmColumn<CopyGroup>> columns(std::begin(groupNames), std::end(groupNames));
    const auto add = [&columns](std::span<const AdmColumn<CopyGroup>> more) {
        columns.insert(columns.end(), more.begin(), more.end());
    };
    if (type == CopyType::backup)
        add(backupLimits);
    else
        add(archiveLimits);
    add(groupRules);
    return columns;
}

// Shows one type at a time, backup unless TYPE says otherwise, because the two types have
// different columns. TYPE can be read together with the other operands here, since none of them
// depends on it.
static AdmRc queryGroup(AdmCmdDesc& cmd)
{
    Patterns patterns;
    std::string name = "STANDARD";
    CopyType type = CopyType::backup;
    AdmFormat format = AdmFormat::standard;
    if (const AdmRc rc = admOperands(
            cmd, 0, {aPattern(patterns.domain), aPattern(patterns.set), aPattern(patterns.className), aPattern(name)},
            {{"TYPE", aCopyType(type), PM_INV_COPYGROUP_TYPE}, {"FORMAT", aFormat(format)}}))
        return rc;
    // STANDARD is the only name accepted, so the name is not needed again when the rows are
    // filtered.
    if (name != "STANDARD") return admRefuse(cmd, RC_SYNTAX, PM_INV_COPYGROUP_NAME, name);
    const AdmNames sets = admNames(patterns.set), classes = admNames(patterns.className);
    // Has to wait until the type has been read. query receives only a view of the columns, so the
    // vector is kept here until the output is finished.
    const auto columns = columnsOf(type);
    return query<CopyGroup>(cmd, columns, format, [&](TmTxnDesc* txn, std::vector<CopyGroup>& found) {
        return readFitting(txn, copyGroups, patterns.domain, [&](const CopyGroup& row) {
            // Both types lie in the same table. Without the test of the type, archive rows would
            // appear under the backup limits.
            if (row.type == type && sets.fits(row.set) && classes.fits(row.className)) found.push_back(row);
        });
    });
}

// Ties the text of each command to its function; a new query has to be entered here to be
// reachable.
static const AdmCommands commands{{"QUERY DOMAIN", queryDomain},
                                  {"QUERY POLICYSET", querySet},
                                  {"QUERY MGMTCLASS", queryClass},
                                  {"QUERY COPYGROUP", queryGroup}};
