// QUERY STATUS, QUERY OPTION, and ENABLE and DISABLE SESSIONS.
#include "accounts/settings.h"
#include "admin/admquery.h"
#include "admin/database/backuptrigger.h"
#include "command/change.h"
#include "db/ic.h"
#include "kernel/optiontable.h"
#include "kernel/pattern.h"
#include "kernel/product.h"
#include "kernel/serverstate.h"
#include "kernel/strings.h"
#include "messages/admin.h"
#include "messages/command.h"
#include "messages/device.h"
#include "messages/output.h"
#include "messages/session.h"
#include "platform/mutex.h"
#include "schedule/csmanager.h"
#include "schedule/cssettings.h"

// ---- ENABLE SESSIONS, DISABLE SESSIONS -----------------------------------------------------------------------------

Message<> admSessionsAllowed()
{
    static constexpr Message<> texts[] = {
        // indexed by the sum of the SessionKinds
        RESP_DISABLED,       RESP_ENABLED_CLIENT,        RESP_ENABLED_ADMIN,        RESP_ENABLED_CLIENT_ADMIN,
        RESP_ENABLED_SERVER, RESP_ENABLED_CLIENT_SERVER, RESP_ENABLED_ADMIN_SERVER, RESP_ENABLED};
    return texts[pkGetSessionsEnabled() & allSessions];
}

static AdmRc changeSessions(AdmCmdDesc& cmd, bool enable)
{
    static PkMutex mutex("which sessions are enabled");
    unsigned kinds = clientSessions;
    if (const AdmRc rc = admOperands(cmd, 0,
                                     {aWord<unsigned>(kinds, {{"CLIENT", 1, clientSessions},
                                                              {"SERVER", 1, serverSessions},
                                                              {"ADMIN", 2, adminSessions},
                                                              {"ALL", 2, allSessions}})}))
        return rc;
    if (const AdmRc rc = admDemand(cmd, admAuthOperator)) return rc;
    {
        const Locked lock(mutex);
        const unsigned now = pkGetSessionsEnabled();
        pkSetSessionsEnabled(enable ? now | kinds : now & ~kinds);
    }
    return admTell(cmd, RC_OK, ADM_SESSIONS_STATE, admSessionsAllowed());
}

static AdmRc admEnableSessions(AdmCmdDesc& cmd) { return changeSessions(cmd, true); }
static AdmRc admDisableSessions(AdmCmdDesc& cmd) { return changeSessions(cmd, false); }

// ---- QUERY STATUS --------------------------------------------------------------------------------------------------

static Cell onOff(bool value) { return value ? RESP_ON : RESP_OFF; }

static Cell orClient(std::uint16_t number)
{
    return number == csAsClientLikes ? Cell(RESP_CLIENT_CHOICE) : Cell(int{number});
}

static Cell logRetention(const ServerSettings& settings)
{
    return Cell::list({int{settings.activityLogRetention}, settings.activityLogBySize ? RESP_MBYTES : RESP_DAYS});
}

using S = const ServerSettings&;
static constexpr AdmColumn<ServerSettings> statusColumns[] = {
    {{HD_SERVER_NAME, 20}, inAll, [](S s) -> Cell { return s.serverName; }},
    {{HD_SERVER_HLA, 20}, inAll, [](S s) { return admTextOrNone(s.highAddress); }},
    {{HD_SERVER_LLA, 20}, inAll, [](S s) { return admTextOrNone(s.lowAddress); }},
    {{HD_SERVER_URL, 20}, inAll, [](S s) { return admTextOrNone(s.url); }},
    {{HD_SERVER_PWD_SET, 20}, inAll, [](S s) { return admYesNo(!s.serverPassword.empty()); }},
    {{HD_INSTALL_DATE, 20}, inAll, [](S s) -> Cell { return s.installDate; }},
    {{HD_RESTART_DATE, 20}, inAll, [](S) -> Cell { return pkGetStartDate(); }},
    {{HD_AUTHENTICATION, 20}, inAll, [](S s) { return onOff(s.authentication); }},
    {{HD_PASSEXP, 20}, inAll, [](S s) -> Cell { return int{s.passwordDays}; }},
    {{HD_INVALIDPWLIMIT, 20},
     inAll,
     [](S s) { return s.invalidPasswordLimit ? Cell(int{s.invalidPasswordLimit}) : Cell(RESP_NOLIMIT); }},
    {{HD_MINPWLENGTH, 20}, inAll, [](S s) -> Cell { return int{s.minPasswordLength}; }},
    {{HD_WEBAUTHTIMEOUT, 20}, inAll, [](S s) -> Cell { return int{s.webAuthTimeoutMinutes}; }},
    {{HD_REGISTRATION, 20}, inAll, [](S s) -> Cell { return s.openRegistration ? "Open" : "Closed"; }},
    {{HD_AVAILABILITY, 20}, inAll, [](S) -> Cell { return admSessionsAllowed(); }},
    {{HD_ACCOUNTING, 20}, inAll, [](S s) { return onOff(s.accounting); }},
    {{HD_ACTLOGRETENTION, 20}, inAll, logRetention},
    {{HD_SUMMARYRETENTION, 20}, inAll, [](S s) -> Cell { return int{s.summaryRetentionDays}; }},
    {{HD_MAXSESSIONS, 20}, inAll, [](S) -> Cell { return options.maxSessions.load(); }},
    {{HD_SCHEDULER, 20}, inAll, [](S) { return onOff(csIsManagerActive()); }},
    {{HD_MAXSCHEDSESSIONS, 20}, inAll, [](S) -> Cell { return csMostSessions(); }},
    {{HD_EVENTRETENTION, 20}, inAll, [](S) -> Cell { return int{csGetSettings().eventDays}; }},
    {{HD_CLIENTACTDURATION, 20}, inAll, [](S) -> Cell { return int{csGetSettings().clientActionDays}; }},
    {{HD_RANDOMIZE, 20}, inAll, [](S) -> Cell { return int{csGetSettings().randomizePercent}; }},
    {{HD_QUERYSCHEDPERIOD, 20}, inAll, [](S) { return orClient(csGetSettings().queryHours); }},
    {{HD_MAXCMDRETRIES, 20}, inAll, [](S) { return orClient(csGetSettings().retries); }},
    {{HD_RETRYPERIOD, 20}, inAll, [](S) { return orClient(csGetSettings().retryMinutes); }},
    {{HD_SCHEDMODE, 20}, inAll, [](S) -> Cell { return csModeText(csGetSettings().mode); }},
    {{HD_LOGMODE, 20},
     inAll,
     [](S) { return isStorageAgent()                    ? Cell()
                    : icGetLogMode() == LogMode::normal ? "NORMAL"
                                                        : "ROLLFORWARD"; }},
    {{HD_DBBACKTRIGGER, 20}, inAll, [](S) { return isStorageAgent() ? Cell() : Cell(admBackupTriggerState()); }},
    {{HD_CROSSDEFINE, 20}, inAll, [](S s) { return onOff(s.crossDefine); }},
    {{HD_SUBFILE, 20}, inAll, [](S s) -> Cell { return s.subfile ? RESP_CLIENT_CHOICE : RESP_NO; }},
    {{HD_CONTEXT_MESSAGING, 20}, inAll, [](S s) { return onOff(s.contextMessaging); }},
    {{HD_TOCLOADRETENTION, 20}, inAll, [](S s) -> Cell { return int{s.tocLoadRetentionMinutes}; }},
    {{HD_ARCHRETPROT, 20}, inAll, [](S s) { return onOff(s.archiveRetentionProtection); }},
    {{HD_PLATFORM, 20}, inAll, [](S) -> Cell { return product.platform; }},
    {{HD_VERSION, 20}, inAll, [](S) -> Cell { return product.version; }},
    {{HD_RELEASE, 20}, inAll, [](S) -> Cell { return product.release; }},
    {{HD_LEVEL, 20}, inAll, [](S) -> Cell { return product.level; }},
    {{HD_SUBLEVEL, 20}, inAll, [](S) -> Cell { return product.sublevel; }},
};

static AdmRc admQueryStatus(AdmCmdDesc& cmd)
{
    if (const AdmRc rc = admOperands(cmd, 0, {})) return rc;
    AdmTable<ServerSettings>(cmd, statusColumns, AdmFormat::detailed).put(admGetSettings());
    return RC_OK;
}

// ---- QUERY OPTION --------------------------------------------------------------------------------------------------

static constexpr AdmColumn<OptionRow> optionColumns[] = {
    {{HD_SERVER_OPTION, 30}, inAll, [](const OptionRow& row) -> Cell { return row.keyword; }},
    {{HD_SERVER_OPTION_VALUE, 40}, inAll, [](const OptionRow& row) -> Cell { return optShown(row); }},
};

static AdmRc admQueryOption(AdmCmdDesc& cmd)
{
    std::string pattern;
    if (const AdmRc rc = admOperands(cmd, 0, {aPattern(pattern)})) return rc;
    const std::string encoded = encodePattern(pattern + "*");
    AdmTable<OptionRow> table(cmd, optionColumns, AdmFormat::standard);
    for (const OptionRow& row : optTable())
        if (matchPattern(strUpper(row.keyword), encoded)) table.put(row);
    return table.isEmpty() ? admNothingFits(cmd) : RC_OK;
}

static const AdmCommands commands{{"ENABLE SESSIONS", admEnableSessions},
                                  {"DISABLE SESSIONS", admDisableSessions},
                                  {"QUERY STATUS", admQueryStatus},
                                  {"QUERY OPTION", admQueryOption}};
