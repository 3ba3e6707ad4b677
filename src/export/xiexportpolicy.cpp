#include "accounts/node.h"
#include "command/names.h"
#include "export/xiexportdefs.h"
#include "policy/pmtables.h"
#include "schedule/cstables.h"
#include "schedule/cswords.h"

// ---- Policy --------------------------------------------------------------------------------------------------------

static XiRc putGroup(XiExport& run, const CopyGroup& row)
{
    const auto limited = [](std::optional<std::uint16_t> value) {
        return value == pmNoLimit ? xiNoLimit : value.value_or(0);
    };
    XiCopyGroup group;
    group.domain = row.domain;
    group.set = row.set;
    group.className = row.className;
    group.name = row.name;
    group.isActive = row.set == pmActiveSet;
    group.type = row.type == CopyType::archive;
    group.frequencyDays = row.frequencyDays == pmOnCommand ? xiOnCommand : row.frequencyDays;
    group.mode = static_cast<std::uint16_t>(1 + static_cast<int>(row.mode));
    group.serialization = static_cast<std::uint16_t>(3 + static_cast<int>(row.serialization));
    group.versionsExisting = limited(row.versionsExisting);
    group.versionsDeleted = limited(row.versionsDeleted);
    group.extraDays = limited(row.extraDays);
    group.onlyDays = limited(row.onlyDays);
    if (group.type) group.archiveDays = row.archiveDays == pmKeepForever ? xiNoLimit : row.archiveDays;
    group.pool = row.pool;
    group.tocPool = row.tocPool;
    group.beginsWithEvent = row.beginsWithEvent;
    group.leastDays = row.leastDays.value_or(xiNoLeastDays);
    outMsgf(group.type ? XI_OP_PROC_ARCH_COPYGROUP : XI_OP_PROC_BACK_COPYGROUP, run.parms.command, row.domain, row.set,
            row.className);
    return xiPut(run, xiCopyGroupLayout, group, row.className, xiCopyGroups);
}

static XiRc putClass(XiExport& run, const ManagementClass& row, const std::string& defaultClass)
{
    XiMgmtClass one;
    one.domain = row.domain;
    one.set = row.set;
    one.isActive = row.set == pmActiveSet;
    one.name = row.name;
    one.description = row.description;
    one.isDefault = row.name == defaultClass;
    one.technique = static_cast<std::uint16_t>(33 + static_cast<int>(row.technique));
    one.migrateAfterDays = row.migrateAfterDays;
    one.needsBackup = row.needsBackup == 1;
    one.migrationPool = row.migrationPool;
    outMsgf(XI_OP_PROC_MGMTCLAS, run.parms.command, row.name, row.domain, row.set);
    return xiPut(run, xiMgmtClassLayout, one, row.name, xiMgmtClasses);
}

static XiRc putDomain(XiExport& run, const PolicyDomain& domain)
{
    outMsgf(XI_OP_PROC_DOMAIN, run.parms.command, domain.name);
    XiRc rc =
        xiPut(run, xiDomainLayout, {domain.name, domain.description, domain.backupGraceDays, domain.archiveGraceDays},
              domain.name, xiDomains);
    std::map<std::string, std::string> defaultClasses;
    const auto putSet = [&](const PolicySet& set) {
        const bool isActive = set.name == pmActiveSet;
        defaultClasses[set.name] = set.defaultClass;
        outMsgf(XI_OP_PROC_POLICY_SET, run.parms.command, set.name, set.domain);
        return xiPut(run, xiPolicySetLayout, {set.domain, set.name, set.description, isActive}, set.name, xiPolicySets);
    };
    if (!rc) rc = xiForEach(policySets, putSet, domain.name);
    if (!rc)
        rc = xiForEach(
            managementClasses, [&](const ManagementClass& one) { return putClass(run, one, defaultClasses[one.set]); },
            domain.name);
    if (!rc)
        rc = xiForEach(
            copyGroups, [&run](const CopyGroup& group) { return putGroup(run, group); }, domain.name);
    return rc;
}

XiRc xiExportPolicy(XiExport& run)
{
    const AdmNames wanted = admNames(run.parms.domains);
    bool hasAny = false;
    const XiRc rc = xiForEach(policyDomains, [&](const PolicyDomain& domain) {
        if (!wanted.fits(domain.name)) return xiOk;
        hasAny = true;
        return putDomain(run, domain);
    });
    if (!rc && !hasAny) outMsgf(XI_NO_DOMAINS_FOUND, run.parms.command);
    return rc;
}

// ---- Schedules -----------------------------------------------------------------------------------------------------

static bool isActive(TmTxnDesc* txn, const Schedule& schedule)
{
    Association association{schedule.domain, schedule.name, csServerNode};
    return associations.fetch(txn, association) == tbOk;
}

static XiSchedule scheduleOf(const Schedule& row)
{
    XiSchedule schedule;
    schedule.domain = row.domain;
    schedule.name = row.name;
    schedule.description = row.description;
    schedule.priority = row.priority;
    schedule.start = row.start;
    schedule.expiration = row.expiration;
    schedule.duration = row.duration;
    schedule.durationUnits = xiCodeOf(XiWords::units, static_cast<std::uint32_t>(row.durationUnits));
    schedule.period = row.period;
    schedule.periodUnits = xiCodeOf(XiWords::units, static_cast<std::uint32_t>(row.periodUnits));
    schedule.action = xiCodeOf(XiWords::actions, static_cast<std::uint32_t>(row.action));
    schedule.options = row.options;
    schedule.objects = row.objects;
    schedule.isEnhanced = row.isEnhanced();
    if (!row.isEnhanced()) {
        schedule.dayOfWeek = xiCodeOf(XiWords::days, row.dayOfWeek);
        return schedule;
    }
    schedule.months = csFormatMonths(row.months, SetWords::asKeywords);
    schedule.daysOfMonth = csFormatDaysOfMonth(row.daysOfMonth);
    schedule.weeksOfMonth = csFormatWeeksOfMonth(row.weeksOfMonth, SetWords::asKeywords);
    schedule.daysOfWeek = csFormatDaysOfWeek(row.daysOfWeek, SetWords::asKeywords);
    return schedule;
}

static XiRc putAssociations(XiExport& run, const Schedule& schedule)
{
    return xiForEach(
        associations,
        [&](const Association& row) {
            const std::string node = admNodeNameForId(row.node);
            return node.empty() ? xiOk
                                : xiPut(run, xiAssociationLayout, {row.domain, row.schedule, node}, row.schedule);
        },
        schedule.domain, schedule.name);
}

XiRc xiExportSchedules(XiExport& run)
{
    const AdmNames wanted = admNames(run.parms.domains);
    std::vector<Schedule> written;
    const XiRc rc = xiForEach(schedules, [&](const Schedule& row) {
        if (row.isServerCommand() || row.isGenerated() || !wanted.fits(row.domain)) return xiOk;
        written.push_back(row);
        outMsgf(XI_OP_PROC_SCHEDULE, run.parms.command, row.name, row.domain);
        return xiPut(run, xiScheduleLayout, scheduleOf(row), row.name, xiSchedules);
    });
    if (rc) return rc;
    for (const Schedule& row : written)
        if (const XiRc failed = putAssociations(run, row)) return failed;
    return xiOk;
}

XiRc xiExportServerSchedules(XiExport& run)
{
    return xiForEach(
        schedules,
        [&run](const Schedule& row) {
            XiSchedule schedule = scheduleOf(row);
            schedule.isActive = isActive(TmTxn(HERE), row);
            if (!xiHideCommand(schedule, run.parms.cipher)) return xiInternal;
            outMsgf(XI_OP_PROC_ADMIN_SCHEDULE, run.parms.command, row.name);
            return xiPut(run, xiAdminScheduleLayout, schedule, row.name, xiSchedules);
        },
        std::string(csServerDomain));
}
