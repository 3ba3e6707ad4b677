// The server's settings, options and current activity as SQL tables.
#include "accounts/settings.h"
#include "admin/admquery.h"
#include "admin/database/backuptrigger.h"
#include "admin/sqlcatalog.h"
#include "admin/sqltables.h"
#include "db/ic.h"
#include "kernel/optiontable.h"
#include "kernel/product.h"
#include "kernel/serverstate.h"
#include "messages/admin.h"
#include "messages/device.h"
#include "messages/output.h"
#include "output/events.h"
#include "platform/clock.h"
#include "process/process.h"
#include "profiles/cc.h"
#include "schedule/csmanager.h"
#include "schedule/cssettings.h"
#include "session/smview.h"

// ---- Values --------------------------------------------------------------------------------------------------------

template <bool ServerSettings::*field> static Message<> onOff(const ServerSettings& settings)
{
    return settings.*field ? RESP_ON : RESP_OFF;
}

template <std::uint16_t SchedulerSettings::*field> static std::optional<std::uint16_t> orClient(const ServerSettings&)
{
    const std::uint16_t number = csGetSettings().*field;
    return number == csAsClientLikes ? std::nullopt : std::optional(number);
}

static std::string activeReceivers(const ServerSettings&)
{
    constexpr std::size_t room = 1500;
    std::vector<std::string> names;
    for (int receiver = 0; receiver < receiverAny; receiver++)
        if (outGetActiveReceivers() >> receiver & 1) names.emplace_back(outElReceiverName(receiver));
    return sqlNameList(names, room);
}

static std::vector<ProcInfo> processes()
{
    std::vector<ProcInfo> all;
    for (ProcInfo info; procNextInfo(info.number + 1, info);) all.push_back(info);
    return all;
}

static std::vector<OptionRow> allOptions() { return {optTable().begin(), optTable().end()}; }

static std::vector<SessionView> presentSessions()
{
    const std::uint64_t nowNs = clockMonotonicNs();
    std::vector<SessionView> all;
    for (const Session& sess : smSessions()) all.push_back(smGetView(*sess, nowNs));
    return all;
}

// The media that the session uses or awaits in this state.
template <MediaState state> static std::string media(const SessionView& sess)
{
    constexpr std::size_t room = 1024;
    const std::string noPool = state == MediaState::outputAccessWait ? "Unknown" : " ";
    std::string text;
    for (const Media& entry : sess.media) {
        if (entry.state != state) continue;
        for (const std::string& name : smMediaNames(entry, "SCRATCH")) {
            const std::string item = (entry.pool.empty() ? noPool : entry.pool) + "," + name + "," +
                                     std::to_string(smSecondsSince(entry.sinceNs, sess.nowNs));
            if (text.size() + 1 + item.size() < room) text += (text.empty() ? "" : ":") + item;
        }
    }
    return text;
}

// ---- The tables ----------------------------------------------------------------------------------------------------

static CcRole roleOf(SqlMore& more)
{
    CcRole role;
    more.hasFailed = more.hasFailed || ccReadRole(more.txn, role) != tbOk;
    return role;
}

int sqlDeclareSystem(SqlDb& db)
{
    using S = const ServerSettings&;
    static const SqlRecords<ServerSettings> status{
        "STATUS",
        [] { return std::vector<ServerSettings>{admGetSettings()}; },
        {{"SERVER_NAME", &ServerSettings::serverName},
         {"SERVER_HLA", &ServerSettings::highAddress},
         {"SERVER_LLA", &ServerSettings::lowAddress},
         {"SERVER_URL", &ServerSettings::url},
         {"SERVER_PASSSET", [](S s) { return s.serverPassword.empty() ? RESP_NO : RESP_YES; }},
         {"INSTALL_DATE", &ServerSettings::installDate},
         {"RESTART_DATE", [](S) { return pkGetStartDate(); }},
         {"AUTHENTICATION", onOff<&ServerSettings::authentication>},
         {"PASSEXP", &ServerSettings::passwordDays},
         {"INVALIDPWLIMIT", &ServerSettings::invalidPasswordLimit},
         {"MINPWLENGTH", &ServerSettings::minPasswordLength},
         {"WEBAUTHTIMEOUT", &ServerSettings::webAuthTimeoutMinutes},
         {"REGISTRATION", &ServerSettings::openRegistration},
         {"AVAILABILITY", [](S) { return admSessionsAllowed(); }},
         {"ACCOUNTING", onOff<&ServerSettings::accounting>},
         {"ACTLOGRETENTION", &ServerSettings::activityLogRetention},
         {"SUMMARYRETENTION", &ServerSettings::summaryRetentionDays},
         {"SCHEDULER", [](S) { return csIsManagerActive() ? RESP_ON : RESP_OFF; }},
         {"MAXSESSIONS", [](S) { return options.maxSessions.load(); }},
         {"MAXSCHEDSESSIONS", [](S) { return csMostSessions(); }},
         {"EVENTRETENTION", [](S) { return csGetSettings().eventDays; }},
         {"CLIENTACTDURATION", [](S) { return csGetSettings().clientActionDays; }},
         {"RANDOMIZE", [](S) { return csGetSettings().randomizePercent; }},
         {"QUERYSCHEDPERIOD", orClient<&SchedulerSettings::queryHours>},
         {"MAXCMDRETRIES", orClient<&SchedulerSettings::retries>},
         {"RETRYPERIOD", orClient<&SchedulerSettings::retryMinutes>},
         {"SCHEDMODE", [](S) { return csModeText(csGetSettings().mode); }},
         {"LOGMODE", [](S) { return icGetLogMode() == LogMode::rollForward; }},
         {"DBBACKTRIGGER", [](S) { return admBackupTriggerState(); }},
         {"ACTIVERECEIVERS", activeReceivers},
         {"CONFIG_MANAGER", [](S, SqlMore& more) { return roleOf(more).isManager ? RESP_ON : RESP_OFF; }},
         {"REFRESH_INTERVAL", [](S, SqlMore& more) { return roleOf(more).refreshMinutes; }},
         {"LAST_REFRESH", [](S, SqlMore& more) { return roleOf(more).lastRefresh; }},
         {"CROSSDEFINE", onOff<&ServerSettings::crossDefine>},
         {"SUBFILE", [](S s) { return s.subfile ? RESP_CLIENT_CHOICE : RESP_NO; }},
         {"CONTEXT_MESSAGING", onOff<&ServerSettings::contextMessaging>},
         {"TOCLOADRETENTION", &ServerSettings::tocLoadRetentionMinutes},
         {"MACHINE_GUID", sqlNothingYet},
         {"ARCHRETPROT", onOff<&ServerSettings::archiveRetentionProtection>},
         {"PLATFORM", [](S) { return product.platform; }},
         {"VERSION", [](S) { return product.version; }},
         {"RELEASE", [](S) { return product.release; }},
         {"LEVEL", [](S) { return product.level; }},
         {"SUBLEVEL", [](S) { return product.sublevel; }}}};
    static const SqlRecords<OptionRow> optionRows{
        "OPTIONS", allOptions, {{"OPTION_NAME", &OptionRow::keyword}, {"OPTION_VALUE", optShown}}};
    using V = const SessionView&;
    static const SqlRecords<SessionView> sessions{
        "SESSIONS",
        presentSessions,
        {{"SESSION_ID", &SessionView::number},
         {"START_TIME", &SessionView::startDate},
         {"COMMMETHOD", &SessionView::method},
         {"STATE", [](V sess) { return sess.state.text; }},
         {"WAIT_SECONDS", &SessionView::waitSeconds},
         {"BYTES_SENT", &SessionView::bytesSent},
         {"BYTES_RECEIVED", &SessionView::bytesReceived},
         {"SESSION_TYPE", [](V sess) { return smWordFor(sess.who.clientType).text; }},
         {"CLIENT_PLATFORM", [](V sess) { return sess.who.platform; }},
         {"CLIENT_NAME",
          [](V sess) { return sess.who.clientType == ClientType::server ? sess.who.name : sess.who.id; }},
         {"OWNER_NAME", [](V sess) { return sess.who.owner; }},
         {"MOUNT_POINT_WAIT", media<MediaState::mountPointWait>},
         {"INPUT_MOUNT_WAIT", media<MediaState::inputMountWait>},
         {"INPUT_VOL_WAIT", media<MediaState::inputAccessWait>},
         {"INPUT_VOL_ACCESS", media<MediaState::inputInUse>},
         {"OUTPUT_MOUNT_WAIT", media<MediaState::outputMountWait>},
         {"OUTPUT_VOL_WAIT", media<MediaState::outputAccessWait>},
         {"OUTPUT_VOL_ACCESS", media<MediaState::outputInUse>},
         {"LAST_VERB", [](V sess) { return smGetVerbName(sess.lastVerb); }},
         {"VERB_STATE", [](V sess) { return sess.lastVerbReceived ? "Recv" : "Sent"; }}}};
    static const SqlRecords<ProcInfo> running{"PROCESSES",
                                              processes,
                                              {{"PROCESS_NUM", &ProcInfo::number},
                                               {"PROCESS", &ProcInfo::name},
                                               {"START_TIME", &ProcInfo::started},
                                               {"FILES_PROCESSED", &ProcInfo::items},
                                               {"BYTES_PROCESSED", &ProcInfo::bytes},
                                               {"STATUS", &ProcInfo::text}}};
    return sqlDeclareAll(db, status, optionRows, sessions, running);
}
