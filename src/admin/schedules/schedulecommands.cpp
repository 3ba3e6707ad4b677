// DEFINE, UPDATE, COPY and DELETE SCHEDULE. A scheduled server command runs with the authority of the administrator who
// last changed the schedule, so only administrators with system authority may change it.
#include "admin/schedules/schedulecommands.h"

#include "accounts/admin.h"
#include "command/change.h"
#include "command/mask.h"
#include "command/names.h"
#include "messages/admin.h"
#include "messages/command.h"
#include "messages/policy.h"
#include "messages/schedule.h"
#include "policy/pmset.h"
#include "profiles/cc.h"

// ---- Common steps --------------------------------------------------------------------------------------------------

static AdmRc checkName(const AdmCmdDesc& cmd, const std::string& name)
{
    return admIsObjectName(name, csLongestName) ? RC_OK : admRefuse(cmd, RC_SYNTAX, CS_INV_SCHED_NAME, name);
}

// Sorts one or two typed names into domain and schedule. For server commands the first is the
// schedule and the domain is fixed, and for clients both are needed. The schedule name is not
// checked here, since deleteSchedule passes a pattern. Commands that create one call checkName.
AdmRc csTakeNames(const AdmCmdDesc& cmd, bool isOfServer, const ScheduleNames& names, Schedule& schedule)
{
    if (isOfServer && !names.second.empty()) return admRefuse(cmd, RC_SYNTAX, ADM_EXTRA_ARG, names.second);
    if (!isOfServer && names.second.empty()) return admRefuse(cmd, RC_SYNTAX, ADM_MISSING_ARG);
    schedule.domain = isOfServer ? csServerDomain : names.first;
    schedule.name = isOfServer ? names.first : names.second;
    if (!isOfServer && !admIsObjectName(schedule.domain, pmLongestName))
        return admRefuse(cmd, RC_SYNTAX, PM_INV_DOMAIN_NAME, schedule.domain);
    return RC_OK;
}

// Needs a schedule that csTakeNames has filled in, as its kind and domain decide which authority
// is demanded: system authority for server commands, otherwise policy authority for the domain.
AdmRc csDemand(const AdmCmdDesc& cmd, const Schedule& schedule)
{
    return schedule.isServerCommand() ? admDemand(cmd, admAuthSystem) : admDemandPolicy(cmd, schedule.domain);
}

// Locks the domain before the schedule. Keeping this order in all commands prevents two of them
// from each holding what the other waits for. Server commands have no policy domain, so only the
// schedule is locked.
AdmRc csLockForChange(const AdmCmdDesc& cmd, TmTxnDesc* txn, const Schedule& schedule)
{
    PolicyDomain domain;
    if (!schedule.isServerCommand())
        if (const AdmRc rc = admReply(cmd, pmLockDomain(txn, schedule.domain, domain),
                                      {{admNoDomain, PM_DOMAIN_NOT_DEFINED, RC_NOTFOUND}}, schedule.domain))
            return rc;
    return admReply(cmd, csLockSchedule(txn, schedule.domain, schedule.name));
}

// Takes domain and name from schedule and fills in the rest from the stored row, overwriting what
// the caller had there. To keep it unchanged until the write, call csLockForChange first.
AdmRc csFind(const AdmCmdDesc& cmd, TmTxnDesc* txn, Schedule& schedule)
{
    const TbRc rc = schedules.fetch(txn, schedule);
    if (rc == tbNotFound && schedule.isServerCommand())
        return admRefuse(cmd, RC_NOTFOUND, CS_SCHED_CMD_NOT_DEFINED, schedule.name);
    if (rc == tbNotFound) return admRefuse(cmd, RC_NOTFOUND, CS_SCHED_NOT_DEFINED, schedule.name, schedule.domain);
    return admReply(cmd, admAnswerOfTable(rc));
}

static AdmRc insertSchedule(const AdmCmdDesc& cmd, TmTxnDesc* txn, const Schedule& schedule)
{
    // Relies on the table to refuse a duplicate, so no separate lookup is needed beforehand.
    const TbRc rc = schedules.insert(txn, schedule);
    if (rc == tbExists && schedule.isServerCommand())
        return admRefuse(cmd, RC_EXISTS, CS_SCHED_CMD_ALREADY_DEFINED, schedule.name);
    if (rc == tbExists) return admRefuse(cmd, RC_EXISTS, CS_SCHED_ALREADY_DEFINED, schedule.name, schedule.domain);
    return admReply(cmd, admAnswerOfTable(rc));
}

static AdmRc setActive(const AdmCmdDesc& cmd, TmTxnDesc* txn, const Schedule& schedule, bool isActive)
{
    // A server command is active if it is associated with csServerNode, so this uses the same
    // functions that tie clients to their schedules. The list of changes is not needed: setting a
    // state that already holds is no error here.
    std::vector<std::uint32_t> changed;
    return admReply(
        cmd, admAnswerOfTable(isActive ? csAddAssociations(txn, schedule, {csServerNode}, cmd.administrator, changed)
                                       : csRemoveAssociations(txn, schedule, {csServerNode}, changed)));
}

// Checks that the command exists and may be scheduled.
static AdmRc checkServerCommand(const AdmCmdDesc& cmd, const std::string& text)
{
    // A text with the mark in it has lost its real password and could not run later, so it is
    // refused before it is checked.
    if (text.find(admPasswordMark) != text.npos) return admRefuse(cmd, RC_SYNTAX, CS_CMD_HAS_MARKS, admPasswordMark);
    // The check gets a descriptor of its own, so that it leaves the running command alone. It
    // carries the same administrator and output, so messages reach the one who typed the command.
    AdmCmdDesc later;
    later.out = cmd.out;
    later.administrator = cmd.administrator;
    later.text = text;
    bool maySchedule = false;
    const AdmRc rc = admCheckCommand(later, maySchedule);
    // An unknown command and one that may not be scheduled get a message here and become
    // RC_SYNTAX. Other codes pass unchanged. The text is shown with its passwords masked.
    if (rc == RC_UNKNOWN) outTextf(cmd.out, CS_UNKNOWN_CMD, admMaskPasswords(text));
    if (rc == RC_OK && !maySchedule) outTextf(cmd.out, CS_INVALID_CMD, admMaskPasswords(text));
    if (rc == RC_UNKNOWN || (rc == RC_OK && !maySchedule)) return RC_SYNTAX;
    return rc;
}

// ---- DEFINE and UPDATE ---------------------------------------------------------------------------------------------

static AdmRc defineSchedule(AdmCmdDesc& cmd)
{
    ScheduleNames names;
    ScheduleOperands given;
    Schedule schedule;
    if (const AdmRc rc = given.read(cmd, names)) return rc;
    if (const AdmRc rc = csTakeNames(cmd, given.isOfServer(), names, schedule)) return rc;
    if (const AdmRc rc = checkName(cmd, schedule.name)) return rc;
    // A server command needs CMD, while for a client schedule the condition is already true.
    if (const AdmRc rc = admNeed(cmd, {{!given.isOfServer() || given.command, "CMD"}})) return rc;
    if (const AdmRc rc = csDemand(cmd, schedule)) return rc;
    if (given.command)
        if (const AdmRc rc = checkServerCommand(cmd, *given.command)) return rc;
    // Set before csApply, so that the operands are applied to a schedule whose action is already
    // known.
    if (schedule.isServerCommand()) schedule.action = ScheduleAction::serverCommand;
    // All operands are checked and applied before the change begins, so a mistyped command takes
    // no locks. The last argument is true for a new schedule and false in updateSchedule.
    if (const AdmRc rc = csApply(cmd, given, schedule, true)) return rc;
    return admChange(cmd, [&](AdmChange& change) {
        if (const AdmRc rc = csLockForChange(cmd, change, schedule)) return rc;
        if (const AdmRc rc = insertSchedule(cmd, change, schedule)) return rc;
        if (schedule.isServerCommand())
            change.tell(CS_SCHED_CMD_DEFINED, schedule.name);
        else
            change.tell(CS_SCHED_DEFINED, schedule.name, schedule.domain);
        // Without ACTIVE=YES no association is made, so a new server command starts out inactive.
        return given.isActive.value_or(false) ? setActive(cmd, change, schedule, true) : RC_OK;
    });
}

static AdmRc updateSchedule(AdmCmdDesc& cmd)
{
    ScheduleNames names;
    ScheduleOperands given;
    Schedule schedule;
    if (const AdmRc rc = given.read(cmd, names)) return rc;
    if (const AdmRc rc = csTakeNames(cmd, given.isOfServer(), names, schedule)) return rc;
    const auto keywords =
        std::count_if(cmd.tokens.begin(), cmd.tokens.end(), [](const auto& t) { return t.isKeyword; });
    // TYPE only says which schedule is meant and changes nothing. With TYPE and ACTIVE given there
    // are two keywords but one change, and with TYPE alone there are none, which is refused.
    const auto changes = keywords - (given.type ? 1 : 0);
    if (changes <= 0) return admRefuse(cmd, RC_SYNTAX, ADM_NO_UPDATE_ATTR);
    if (const AdmRc rc = csDemand(cmd, schedule)) return rc;
    if (given.command)
        if (const AdmRc rc = checkServerCommand(cmd, *given.command)) return rc;
    return admChange(cmd, [&](AdmChange& change) {
        if (const AdmRc rc = csLockForChange(cmd, change, schedule)) return rc;
        // The stored row is the starting point for csApply, so attributes that were not given keep
        // their values.
        if (const AdmRc rc = csFind(cmd, change, schedule)) return rc;
        std::vector<std::string> managing;
        TbRc rc = tbOk;
        if (given.isActive && changes == 1) // ACTIVE is not in the row, and may change even in a managed schedule
            rc = ccManagingProfiles(change, CcType::adminSchedule, schedule.name, managing);
        // The list is filled only when ACTIVE is the sole change. If a profile manages the
        // schedule, the row is then left as it is, and only setActive at the end takes effect. In
        // the other cases the list is empty and the row is rewritten.
        if (managing.empty()) {
            if (const AdmRc wrong = csApply(cmd, given, schedule, false)) return wrong;
            if (!rc) rc = schedules.replace(change, schedule);
            // Planning follows the replacement and is skipped if that failed, so no plan is made
            // from values that were not stored.
            if (!rc) rc = csPlanAnew(change, schedule);
        }
        if (rc) return admReply(cmd, admAnswerOfTable(rc));
        if (schedule.isServerCommand())
            change.tell(CS_SCHED_CMD_UPDATED, schedule.name);
        else
            change.tell(CS_SCHED_UPDATED, schedule.name, schedule.domain);
        // Compares presence and not value: ACTIVE=NO must reach setActive to remove the
        // association, and without ACTIVE the state stays as it was.
        return given.isActive ? setActive(cmd, change, schedule, *given.isActive) : RC_OK;
    });
}

// ---- COPY ----------------------------------------------------------------------------------------------------------

namespace
{
struct CopyOperands {
    Schedule from{}, to{};
    bool replaces = false;
};
} // namespace

// The operands for client schedules are "domain schedule domain [schedule]", for server commands "schedule schedule".
static AdmRc readCopy(AdmCmdDesc& cmd, CopyOperands& copy)
{
    // The meaning of each word depends on TYPE, which is known only after all operands are read,
    // so they are collected first and sorted afterwards.
    std::string words[4];
    std::optional<ScheduleType> type;
    if (const AdmRc rc = admOperands(
            cmd, 2, {aPattern(words[0]), aPattern(words[1]), aPattern(words[2]), aPattern(words[3])},
            {{"TYPE", aWord<ScheduleType>(type, {{"ADMINISTRATIVE", 1, ScheduleType::server}}), CS_INV_TYPE},
             {"REPLACE", aYesNo(copy.replaces), CS_INV_REPLACE}}))
        return rc;
    const bool isOfServer = type.has_value();
    if (isOfServer && !words[2].empty()) return admRefuse(cmd, RC_SYNTAX, ADM_EXTRA_ARG, words[2]);
    if (!isOfServer && words[2].empty()) return admRefuse(cmd, RC_SYNTAX, ADM_MISSING_ARG);
    // A client copy without a fourth word keeps its name: "A NIGHTLY B" copies NIGHTLY of domain A
    // to NIGHTLY of domain B.
    const std::string newName = words[3].empty() ? words[1] : words[3];
    const ScheduleNames from = isOfServer ? ScheduleNames{words[0]} : ScheduleNames{words[0], words[1]};
    const ScheduleNames to = isOfServer ? ScheduleNames{words[1]} : ScheduleNames{words[2], newName};
    if (const AdmRc rc = csTakeNames(cmd, isOfServer, from, copy.from)) return rc;
    if (const AdmRc rc = csTakeNames(cmd, isOfServer, to, copy.to)) return rc;
    // Only the new name is checked. The old one must exist anyway, which csFind finds out.
    return checkName(cmd, copy.to.name);
}

// Stores the copy. A schedule that it replaces keeps its nodes.
static AdmRc putCopy(const AdmCmdDesc& cmd, AdmChange& change, const CopyOperands& copy)
{
    // Starts from the complete source and then replaces what belongs to the copy: its key, the
    // date and the administrator who made it.
    Schedule schedule = copy.from;
    schedule.domain = copy.to.domain;
    schedule.name = copy.to.name;
    schedule.changed = latestDate();
    schedule.changedBy = cmd.administrator;
    // The key is already that of the target, so this removes the old target and not the source.
    // Without REPLACE, rc starts as tbNotFound, and an existing target is left for insertSchedule
    // to refuse.
    TbRc rc = copy.replaces ? schedules.remove(change, schedule) : tbNotFound;
    if (rc && rc != tbNotFound) return admReply(cmd, admAnswerOfTable(rc));
    if (const AdmRc refused = insertSchedule(cmd, change, schedule)) return refused;
    rc = csPlanAnew(change, schedule);
    return admReply(cmd, admAnswerOfTable(rc));
}

static AdmRc copySchedule(AdmCmdDesc& cmd)
{
    CopyOperands copy;
    if (const AdmRc rc = readCopy(cmd, copy)) return rc;
    if (const AdmRc rc = csDemand(cmd, copy.to)) return rc;
    return admChange(cmd, [&](AdmChange& change) {
        if (const AdmRc rc = csLockForChange(cmd, change, copy.to)) return rc;
        // Fills copy.from with the stored row, so it must run before putCopy, which copies all of
        // it.
        if (const AdmRc rc = csFind(cmd, change, copy.from)) return rc;
        if (copy.from.isServerCommand())
            change.tell(CS_CMDSCHED_COPIED, copy.from.name, copy.to.name);
        else
            change.tell(CS_SCHED_COPIED, copy.from.name, copy.from.domain, copy.to.name, copy.to.domain);
        return putCopy(cmd, change, copy);
    });
}

// ---- DELETE --------------------------------------------------------------------------------------------------------

static AdmRc deleteOne(const AdmCmdDesc& cmd, AdmChange& change, const Schedule& schedule)
{
    // Locks the schedule by its real name. The lock in deleteSchedule was taken with the typed
    // name, which may be a pattern.
    if (const AdmAnswer answer = csLockSchedule(change, schedule.domain, schedule.name)) return admReply(cmd, answer);
    if (schedule.isServerCommand())
        change.tell(CS_SCHED_CMD_DELETED, schedule.name);
    else
        change.tell(CS_SCHED_DELETED, schedule.name, schedule.domain);
    return admReply(cmd, admAnswerOfTable(csDeleteSchedule(change, schedule)));
}

static AdmRc deleteSchedule(AdmCmdDesc& cmd)
{
    ScheduleNames names;
    std::optional<ScheduleType> type;
    Schedule wanted;
    if (const AdmRc rc = admOperands(cmd, 1, {aPattern(names.first), aPattern(names.second)}, {csTypeKeyword(type)}))
        return rc;
    if (const AdmRc rc = csTakeNames(cmd, type == ScheduleType::server, names, wanted)) return rc;
    if (const AdmRc rc = csDemand(cmd, wanted)) return rc;
    return admChange(cmd, [&](AdmChange& change) {
        if (const AdmRc rc = csLockForChange(cmd, change, wanted)) return rc;
        // Fitting schedules are gathered first and deleted after the scan has ended, so the table
        // is not changed while it is being scanned.
        std::vector<Schedule> found;
        TbRc rc;
        const AdmNames fitting = admNames(wanted.name);
        for (const Schedule& schedule : schedules.scan(change, rc, wanted.domain))
            if (fitting.fits(schedule.name)) found.push_back(schedule);
        if (rc) return admReply(cmd, admAnswerOfTable(rc));
        // The first failure ends the loop and is returned from the change that all deletions
        // share.
        for (const Schedule& schedule : found)
            if (const AdmRc failed = deleteOne(cmd, change, schedule)) return failed;
        // An empty result is an error even for a pattern, so a mistyped name does not pass as a
        // successful deletion.
        return found.empty() ? admRefuse(cmd, RC_NOTFOUND, CS_NO_MATCHING_SCHEDULES) : RC_OK;
    });
}

static const AdmCommands commands{{"DEFINE SCHEDULE", defineSchedule},
                                  {"UPDATE SCHEDULE", updateSchedule},
                                  {"COPY SCHEDULE", copySchedule},
                                  {"DELETE SCHEDULE", deleteSchedule}};
