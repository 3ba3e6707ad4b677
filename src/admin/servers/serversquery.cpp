// QUERY SERVER: as a table for people or programs, or as commands that define the servers again.
#include "accounts/settings.h"
#include "admin/admquery.h"
#include "admin/managing.h"
#include "admin/servers/servers_private.h"
#include "command/mask.h"
#include "command/names.h"
#include "kernel/strings.h"
#include "messages/admin.h"
#include "messages/output.h"

// ---- Values --------------------------------------------------------------------------------------------------------

std::string admNodeNameAt(const ServerEntry& server)
{
    const bool isOwn = server.info.nodeName.empty() && !server.info.nodePassword.empty();
    return isOwn ? admGetServerName() : server.info.nodeName;
}

static Cell shareOf(const ServerEntry& server, std::uint32_t waitMs)
{
    constexpr double hundred = 100;
    const std::uint32_t duration = server.info.lastDurationMs;
    return {duration ? waitMs * hundred / duration : 0, 2};
}

namespace
{
struct Choice {
    Cell word;
    int code; // fixed: used by programs
};
} // namespace
static Choice compressionOf(const ServerEntry& server)
{
    switch (server.compression) {
    case 0:
        return {RESP_CLIENT_CHOICE, 2};
    case 1:
        return {RESP_NO, 0};
    case 2:
        return {RESP_YES, 1};
    default:
        return {RESP_UNKNOWN, -9999};
    }
}
static Choice archiveDeletionOf(const ServerEntry& server)
{
    const std::uint16_t allowed = server.info.mayDeleteArchives.value_or(2);
    if (allowed > 1) return {RESP_UNKNOWN, -9999};
    return {admYesNo(allowed), allowed};
}

static Cell dateOrUnknown(const std::optional<Date>& date) { return date ? Cell(*date) : Cell(RESP_UNKNOWN); }
static Cell daysOrUnknown(const std::optional<Date>& date) { return date ? admDaysSince(date) : Cell(RESP_UNKNOWN); }

static Cell levelOf(const ServerEntry& server)
{
    if (!server.level || !server.sublevel) return {};
    return std::to_string(*server.level) + "." + std::to_string(*server.sublevel);
}

static Cell rolesOf(const ServerEntry& server)
{
    struct Role {
        std::uint8_t bit;
        Message<> name;
    };
    static constexpr Role roles[] = {{1, RESP_ROLE_STGAGENT},
                                     {2, RESP_ROLE_EVENT},
                                     {4, RESP_ROLE_SHAREDLIB},
                                     {8, RESP_ROLE_VIRTVOL},
                                     {16, RESP_ROLE_ENTERPRISE_CONFIG}};
    std::vector<Cell> names;
    for (const Role& role : roles)
        if (server.roles.value_or(0) & role.bit) names.emplace_back(role.name);
    return names.empty() ? Cell() : Cell::list(names);
}

// ---- Columns -------------------------------------------------------------------------------------------------------

using Server = const ServerEntry&;

static constexpr AdmColumn<ServerEntry> shortColumns[] = {
    {{HD_SERVER_NAME, 8}, inAll, [](Server s) -> Cell { return s.name; }},
    {{HD_COMM_METHOD, 6}, inAll, [](Server s) -> Cell { return s.method; }},
    {{HD_HL_ADDRESS, 13}, inAll, [](Server s) -> Cell { return s.highAddress; }},
    {{HD_LL_ADDRESS, 9}, inAll, [](Server s) -> Cell { return s.lowAddress; }},
    {{HD_LASTACC_DAYS, 6, alignRight}, inAll, [](Server s) { return admDaysSince(s.info.lastAccess); }},
    {{HD_SERVER_PWD_SET, 8}, inAll, [](Server s) { return admYesNo(!s.password.empty()); }},
    {{HD_VV_PWD_SET, 8}, inAll, [](Server s) { return admYesNo(!s.info.nodePassword.empty()); }},
    {{HD_ALLOW_REPLACE, 11}, inAll, [](Server s) { return admYesNo(s.info.mayBeReplaced == 1); }},
};

static constexpr AdmColumn<ServerEntry> longColumns[] = {
    {{HD_SERVER_NAME, 30, alignLeft, 100}, inLong, [](Server s) -> Cell { return s.name; }},
    {{HD_COMM_METHOD, 10, alignLeft, 732}, inLong, [](Server s) -> Cell { return s.method; }},
    {{HD_HL_ADDRESS, 15, alignLeft, 98}, inLong, [](Server s) -> Cell { return s.highAddress; }},
    {{HD_LL_ADDRESS, 15, alignLeft, 99}, inLong, [](Server s) -> Cell { return s.lowAddress; }},
    {{HD_DESCR, 30, alignLeft, 506}, inLong, [](Server s) { return admTextOrNone(s.description); }},
    {{HD_ALLOW_REPLACE, 9, alignLeft, 1219}, inLong, [](Server s) { return admYesNo(s.info.mayBeReplaced == 1); }},
    {{HD_NODE_NAME, 30, alignLeft, 700}, inLong, [](Server s) { return admTextOrNone(admNodeNameAt(s)); }},
    {{HD_LASTACC_DATE, 10, alignCentre, 702},
     inLong,
     [](Server s) -> Cell { return s.info.lastAccess.value_or(noDate); }},
    {{HD_LASTACC_DAYS, 4, alignRight, 703}, inLong, [](Server s) { return admDaysSince(s.info.lastAccess); }},
    {{HD_LASTACC_DAYS_GUI, 4, alignRight, 721}, inGui, [](Server s) { return admDaysSinceNumber(s.info.lastAccess); }},
    {{HD_ID_LOCK_STATE, 3, alignCentre, 705}, inLong, [](Server s) { return admYesNo(s.info.isLocked); }},
    {{HD_ID_LOCK_STATE_GUI, 3, alignCentre, 723}, inGui, [](Server s) -> Cell { return int{s.info.isLocked}; }},
    {{HD_COMPRESSION_STATE, 8, alignCentre, 707}, inLong, [](Server s) { return compressionOf(s).word; }},
    {{HD_COMPRESSION_STATE_GUI, 8, alignCentre, 724}, inGui, [](Server s) -> Cell { return compressionOf(s).code; }},
    {{HD_ARCHDEL_STATE, 7, alignLeft, 708}, inLong, [](Server s) { return archiveDeletionOf(s).word; }},
    {{HD_ARCHDEL_STATE_GUI, 7, alignLeft, 725}, inGui, [](Server s) -> Cell { return archiveDeletionOf(s).code; }},
    {{HD_URL, 12, alignLeft, 690}, inLong, [](Server s) { return admTextOrNone(s.url); }},
    {{HD_REG_DATE, 10, alignCentre, 710}, inLong, [](Server s) -> Cell { return s.defined; }},
    {{HD_REG_ADMIN_NAME, 12, alignLeft, 711}, inLong, [](Server s) -> Cell { return s.definedBy; }},
    {{HD_LASTSESS_RECVD, 8, alignRight, 733}, inLong, [](Server s) { return admByteCount(s.info.lastBytesReceived); }},
    {{HD_LASTSESS_SENT, 8, alignRight, 734}, inLong, [](Server s) { return admByteCount(s.info.lastBytesSent); }},
    {{HD_LASTSESS_DURATION, 8, alignRight, 735},
     inLong,
     [](Server s) { return Cell(s.info.lastDurationMs / 1000.0, 2); }},
    {{HD_LASTSESS_PCTIDLEW, 5, alignRight, 736}, inLong, [](Server s) { return shareOf(s, s.info.lastIdleMs); }},
    {{HD_LASTSESS_PCTCOMMW, 5, alignRight, 737}, inLong, [](Server s) { return shareOf(s, s.info.lastCommMs); }},
    {{HD_LASTSESS_PCTMEDIAW, 5, alignRight, 738}, inLong, [](Server s) { return shareOf(s, s.info.lastMediaMs); }},
    {{HD_GRACE_DEL_PERIOD, 4, alignRight, 129}, inLong, [](Server s) -> Cell { return s.info.graceDays.value_or(5); }},
    {{HD_MANAGE_PROFILE, 20, alignLeft, 1205}, inLong, [](Server s) { return ccProfilesOf(CcType::server, s.name); }},
    {{HD_SERVER_PWD_SET, 10, alignLeft, 132}, inLong, [](Server s) { return admYesNo(!s.password.empty()); }},
    {{HD_SRV_PWSET_DATE, 10, alignCentre, 1210}, inLong, [](Server s) { return dateOrUnknown(s.passwordDate); }},
    {{HD_SRV_PWSET_DAYS, 4, alignRight, 1211}, inLong, [](Server s) { return daysOrUnknown(s.passwordDate); }},
    {{HD_SRV_PWSET_DAYS_GUI, 4, alignRight, 1212}, inGui, [](Server s) { return admDaysSinceNumber(s.passwordDate); }},
    {{HD_SRV_INVPW_COUNT, 4, alignRight, 1212}, inLong, [](Server s) -> Cell { return unsigned{s.badPasswords}; }},
    {{HD_VV_PWD_SET, 10, alignLeft, 1214}, inLong, [](Server s) { return admYesNo(!s.info.nodePassword.empty()); }},
    {{HD_VV_PWSET_DATE, 10, alignCentre, 1215}, inLong, [](Server s) { return dateOrUnknown(s.info.passwordDate); }},
    {{HD_VV_PWSET_DAYS, 4, alignRight, 1216}, inLong, [](Server s) { return daysOrUnknown(s.info.passwordDate); }},
    {{HD_VV_PWSET_DAYS_GUI, 4, alignRight, 1217},
     inGui,
     [](Server s) { return admDaysSinceNumber(s.info.passwordDate); }},
    {{HD_VV_INVPW_COUNT, 4, alignRight, 1218}, inLong, [](Server s) -> Cell { return unsigned{s.info.badPasswords}; }},
    {{HD_VALIDATE_PROTOCOL, 8, alignCentre, 985},
     inLong,
     [](Server s) -> Cell { return s.validateProtocol == admValidatesAll ? RESP_ALL : RESP_NO; }},
    {{HD_VALIDATE_PROTOCOL_GUI, 8, alignCentre, 986},
     inGui,
     [](Server s) -> Cell { return s.validateProtocol == admValidatesAll ? admValidatesAll : 0; }},
    {{HD_VERSION, 4, alignRight, 1288}, inLong, [](Server s) { return admOrNone(s.version); }},
    {{HD_RELEASE, 4, alignRight, 1289}, inLong, [](Server s) { return admOrNone(s.release); }},
    {{HD_LEVEL, 4, alignRight, 1290}, inLong, [](Server s) { return levelOf(s); }},
    {{HD_ROLE, 20, alignLeft, 1283}, inLong, [](Server s) { return rolesOf(s); }},
};

// ---- The format MACRO ----------------------------------------------------------------------------------------------

// The command that defines the server. Passwords are replaced by marks.
static std::string definitionOf(const ServerEntry& server)
{
    std::string text = "DEFINE SERVER " + server.name;
    const auto add = [&text](const char* keyword, const std::string& value) {
        if (!value.empty()) text += std::string(" \\\n     ") + keyword + "=" + value;
    };
    const auto quoted = [](const std::string& value) { return value.empty() ? value : psQuoteString(value); };
    add("COMMMETHOD", server.method);
    add("SERVERPASSWORD", server.password.empty() ? "" : admPasswordMark);
    add("NODENAME", server.info.nodePassword.empty() ? "" : server.info.nodeName);
    add("PASSWORD", server.info.nodePassword.empty() ? "" : admPasswordMark);
    add("DELGRACEPERIOD", server.info.graceDays ? std::to_string(*server.info.graceDays) : "");
    add("DESCRIPTION", quoted(server.description));
    add("URL", quoted(server.url));
    add("HLADDRESS", server.highAddress);
    add("LLADDRESS", server.lowAddress);
    return text + "\n\n";
}

// ---- The command ---------------------------------------------------------------------------------------------------

static AdmRc queryServer(AdmCmdDesc& cmd)
{
    std::string pattern = "*";
    AdmFormat format = AdmFormat::standard;
    bool isMacro = false, isEmpty = true;
    const auto formatOrMacro = [&](std::string_view text) {
        isMacro = admFits(text, "MACRO", 1);
        return isMacro || aFormat(format)(text);
    };
    if (const AdmRc rc = admOperands(cmd, 0, {aPattern(pattern)}, {{"FORMAT", formatOrMacro}})) return rc;

    const std::span<const AdmColumn<ServerEntry>> columns =
        format == AdmFormat::standard ? std::span(shortColumns) : std::span<const AdmColumn<ServerEntry>>(longColumns);
    AdmTable<ServerEntry> table(cmd, columns, format);
    admForEach(serverDirectory, admNames(pattern), [&](const ServerEntry& server) {
        isEmpty = false;
        if (!isMacro) return table.put(server);
        outWriteText(cmd.out, definitionOf(server));
        return true;
    });
    return isEmpty ? admNothingFits(cmd) : RC_OK;
}

static const AdmCommands commands{{"QUERY SERVER", queryServer}};
