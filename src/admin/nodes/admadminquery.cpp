// QUERY ADMIN.
#include "accounts/email.h"
#include "admin/admquery.h"
#include "command/names.h"
#include "command/rights.h"
#include "messages/admin.h"
#include "messages/output.h"
#include "messages/server.h"

namespace
{
struct AdminView {
    const AdminEntry& admin;
    std::vector<std::string> emails{};
};
} // namespace

// ---- Values --------------------------------------------------------------------------------------------------------

static Cell classList(const AdminEntry& admin)
{
    std::vector<std::string> words;
    for (const AdmClassWord& word : admClassWords)
        if (admHolds(admin, word.value)) words.push_back(word.shown);
    return admNameList(words);
}

static Cell scopeNames(const AdminScope& scope)
{
    if (scope.all) return RESP_ALL;
    return scope.isEmpty() ? Cell(RESP_NO) : admNameList({scope.names.begin(), scope.names.end()});
}

static Cell scopeCode(const AdminScope& scope) // fixed: used by exports
{
    constexpr int none = 0, everything = 30, listed = 31;
    return scope.all ? everything : scope.isEmpty() ? none : listed;
}

static Cell nodesOf(const AdminEntry& admin, bool owned)
{
    std::vector<std::string> names;
    for (const auto& [id, isOwner] : admin.nodes)
        if (const auto node = nodeDirectory.find(id); node && isOwner == owned) names.push_back(node->name);
    std::sort(names.begin(), names.end());
    return admNameList(names);
}

// ---- Columns -------------------------------------------------------------------------------------------------------

using View = const AdminView&;
static constexpr AdmColumn<AdminView> columns[] = {
    {{HD_ADMIN_NAME, 25, alignLeft, 704}, inAll, [](View v) -> Cell { return v.admin.name; }},
    {{HD_LASTACC_DATE, 19, alignLeft, 702}, inLong, [](View v) -> Cell { return v.admin.lastAccess.value_or(noDate); }},
    {{HD_LASTACC_DAYS, 6, alignRight, 703}, inAll, [](View v) { return admDaysSince(v.admin.lastAccess); }},
    {{HD_LASTACC_DAYS_GUI, 6, alignRight, 721}, inGui, [](View v) { return admDaysSinceNumber(v.admin.lastAccess); }},
    {{HD_PWSET_TIME, 19, alignLeft, 712}, inLong, [](View v) -> Cell { return v.admin.passwordDate.value_or(noDate); }},
    {{HD_PWSET_DAYS, 8, alignRight, 713}, inAll, [](View v) { return admDaysSince(v.admin.passwordDate); }},
    {{HD_PWSET_DAYS_GUI, 8, alignRight, 722}, inGui, [](View v) { return admDaysSinceNumber(v.admin.passwordDate); }},
    {{HD_INVALID_PW_COUNT, 5, alignRight, 714}, inLong, [](View v) -> Cell { return int{v.admin.badPasswords}; }},
    {{HD_ID_LOCK_STATE, 7, alignLeft, 705}, inAll, [](View v) { return admYesNo(admIsLocked(v.admin)); }},
    {{HD_ID_LOCK_STATE_GUI, 7, alignRight, 723}, inGui, [](View v) -> Cell { return int{admIsLocked(v.admin)}; }},
    {{HD_ADMIN_CLASSES, 20, alignLeft, 715}, inStandard, [](View v) { return classList(v.admin); }},
    {{HD_CONTACT, 20, alignLeft, 706}, inLong, [](View v) { return admTextOrNone(v.admin.contact); }},
    {{HD_EMAIL_ADDRESS, 20, alignLeft, 552}, inLong, [](View v) { return admNameList(v.emails); }},
    {{HD_REG_DATE, 19, alignLeft, 710}, inLong, [](View v) -> Cell { return v.admin.registered; }},
    {{HD_REG_ADMIN_NAME, 12, alignLeft, 711}, inLong, [](View v) { return admTextOrNone(v.admin.registeredBy); }},
    {{HD_PASSEXP, 5, alignRight, 150}, inLong, [](View v) { return admPasswordDays(v.admin.passwordDays); }},
    {{HD_PWEXP_PERIOD_GUI, 5, alignRight, 151},
     inGui,
     [](View v) { return v.admin.passwordDays ? Cell(static_cast<int>(*v.admin.passwordDays)) : Cell(); }},
    {{HD_SYSTEM_PRIVILEGE, 8, alignLeft, 716}, inLong, [](View v) { return admYesNo(v.admin.isSystem); }},
    {{HD_SYSTEM_PRIVILEGE_GUI, 8, alignRight, 727}, inGui, [](View v) -> Cell { return int{v.admin.isSystem}; }},
    {{HD_POLICY_PRIVILEGE, 15, alignLeft, 717}, inLong, [](View v) { return scopeNames(v.admin.policy); }},
    {{HD_POLICY_PRIVILEGE_GUI, 8, alignRight, 728}, inGui, [](View v) { return scopeCode(v.admin.policy); }},
    {{HD_STORAGE_PRIVILEGE, 15, alignLeft, 718}, inLong, [](View v) { return scopeNames(v.admin.storage); }},
    {{HD_STORAGE_PRIVILEGE_GUI, 8, alignRight, 729}, inGui, [](View v) { return scopeCode(v.admin.storage); }},
    {{HD_ANALYST_PRIVILEGE, 8, alignLeft, 719}, inLong, [](View v) { return admYesNo(v.admin.isAnalyst); }},
    {{HD_ANALYST_PRIVILEGE_GUI, 8, alignRight, 730}, inGui, [](View v) -> Cell { return int{v.admin.isAnalyst}; }},
    {{HD_OPERATOR_PRIVILEGE, 8, alignLeft, 720}, inLong, [](View v) { return admYesNo(v.admin.isOperator); }},
    {{HD_OPERATOR_PRIVILEGE_GUI, 8, alignRight, 731}, inGui, [](View v) -> Cell { return int{v.admin.isOperator}; }},
    {{HD_CLIENTA_PRIVILEGE, 15, alignLeft, 741}, inLong, [](View v) { return nodesOf(v.admin, false); }},
    {{HD_CLIENTO_PRIVILEGE, 15, alignLeft, 742}, inLong, [](View v) { return nodesOf(v.admin, true); }},
};

// ---- The query -----------------------------------------------------------------------------------------------------

static AdmRc queryAdmin(AdmCmdDesc& cmd)
{
    std::vector<std::string> names, classes;
    AdmFormat format = AdmFormat::standard;
    if (const AdmRc rc = admOperands(cmd, 0, {aPatternList(names)},
                                     {{"CLASSES", aPatternList(classes)}, {"FORMAT", aFormat(format)}}))
        return rc;
    unsigned wanted = 0;
    if (const AdmRc rc = admReadClasses(cmd, classes, wanted)) return rc;
    AdmAnswer answer = admOk;
    AdmTable<AdminView> table(cmd, columns, format);
    admForEach(adminDirectory, admNames(names), [&](const AdminEntry& admin) {
        if (wanted && !admHolds(admin, wanted)) return true;
        AdminView view{admin};
        if (format != AdmFormat::standard) {
            TmTxn txn(HERE);
            answer = admGetEmailAddrs(txn, adminEmails, admin.id, view.emails);
        }
        return !answer && table.put(view);
    });
    if (answer) return admReply(cmd, answer);
    if (!table.isEmpty()) return RC_OK;
    return admRefuse(cmd, RC_NOTFOUND, ADM_NO_MATCHING_ADMIN);
}

static const AdmCommands commands{{"QUERY ADMIN", queryAdmin}, {"QUERY USERID", queryAdmin}};
