// SET commands for the server's settings.
#include "admin/admoperand.h"
#include "admin/fsnames.h"
#include "command/change.h"
#include "kernel/strings.h"
#include "messages/admin.h"

// ---- Values --------------------------------------------------------------------------------------------------------

namespace
{
struct Setting {
    const char* command;
    AdmValue (*value)(ServerSettings&);
    std::string (*shown)(const ServerSettings&);
    std::size_t required = 1; // 0: the command without a value clears the setting
};

constexpr const char* nameOf(const Setting& setting) { return setting.command + 4; } // without the word SET
} // namespace
using Settings = ServerSettings&;
using Shown = const ServerSettings&;

template <bool ServerSettings::*field> static AdmValue onOff(Settings settings)
{
    return aWord<bool>(settings.*field, {{"ON", 2, true}, {"OFF", 2, false}});
}
template <bool ServerSettings::*field> static std::string onOffWord(Shown settings)
{
    return settings.*field ? "ON" : "OFF";
}

template <std::uint16_t ServerSettings::*field, unsigned least = 0, unsigned most = 9999>
static AdmValue number(Settings settings)
{
    return aNumber(settings.*field, least, most);
}
template <std::uint16_t ServerSettings::*field> static std::string numberText(Shown settings)
{
    return std::to_string(settings.*field);
}

template <auto field, unsigned longest> static AdmValue text(Settings settings)
{
    (settings.*field).clear();
    return aClearable(settings.*field, longest);
}
template <auto field> static std::string textOrNone(Shown settings)
{
    return (settings.*field).empty() ? "empty" : settings.*field;
}

static AdmValue logRetention(Settings settings)
{
    settings.activityLogBySize = false; // MGMTSTYLE=DATE is the default
    return number<&ServerSettings::activityLogRetention>(settings);
}
static std::string logRetentionText(Shown settings)
{
    return std::to_string(settings.activityLogRetention) + (settings.activityLogBySize ? " megabytes" : " days");
}

// ---- The table -----------------------------------------------------------------------------------------------------

using S = ServerSettings;
static constexpr Setting allSettings[] = {
    {"SET ACCOUNTING", onOff<&S::accounting>, onOffWord<&S::accounting>},
    {"SET ACNT", onOff<&S::accounting>, onOffWord<&S::accounting>},
    {"SET ACTLOGRETENTION", logRetention, logRetentionText},
    {"SET ARCHIVERETENTIONPROTECTION", onOff<&S::archiveRetentionProtection>,
     onOffWord<&S::archiveRetentionProtection>},
    {"SET AUTHENTICATION", onOff<&S::authentication>, onOffWord<&S::authentication>},
    {"SET CONTEXTMESSAGING", onOff<&S::contextMessaging>, onOffWord<&S::contextMessaging>},
    {"SET CROSSDEFINE", onOff<&S::crossDefine>, onOffWord<&S::crossDefine>},
    {"SET INVALIDPWLIMIT", number<&S::invalidPasswordLimit>,
     [](Shown s) { return s.invalidPasswordLimit ? std::to_string(s.invalidPasswordLimit) : "0 (no limit)"; }},
    {"SET MINPWLENGTH", number<&S::minPasswordLength, 0, 64>, numberText<&S::minPasswordLength>},
    {"SET REGISTRATION",
     [](Settings s) {
         return aWord<bool>(s.openRegistration, {{"OPEN", 1, true}, {"CLOSED", 1, false}});
     },
     [](Shown s) -> std::string { return s.openRegistration ? "OPEN" : "CLOSED"; }},
    {"SET SERVERNAME", [](Settings s) { return aName(s.serverName); }, textOrNone<&S::serverName>},
    {"SET SERVERHLADDRESS", text<&S::highAddress, 64>, textOrNone<&S::highAddress>},
    {"SET SERVERLLADDRESS", text<&S::lowAddress, 32>, textOrNone<&S::lowAddress>},
    {"SET SERVERURL", text<&S::url, 199>, textOrNone<&S::url>, 0},
    {"SET SUBFILE",
     [](Settings s) {
         return aWord<bool>(s.subfile, {{"CLIENT", 1, true}, {"NO", 1, false}});
     },
     [](Shown s) -> std::string { return s.subfile ? "CLIENT" : "NO"; }},
    {"SET SUMMARYRETENTION", number<&S::summaryRetentionDays>, numberText<&S::summaryRetentionDays>},
    {"SET TOCLOADRETENTION", number<&S::tocLoadRetentionMinutes, 1>, numberText<&S::tocLoadRetentionMinutes>},
    {"SET WEBAUTHTIMEOUT", number<&S::webAuthTimeoutMinutes>, numberText<&S::webAuthTimeoutMinutes>},
};

static const Setting& settingOf(const AdmCmdDesc& cmd)
{
    return *std::find_if(std::begin(allSettings), std::end(allSettings),
                         [&cmd](const Setting& setting) { return setting.command == cmd.name; });
}

// ---- The commands --------------------------------------------------------------------------------------------------

static AdmRc read(AdmCmdDesc& cmd, const Setting& setting, ServerSettings& settings)
{
    return admOperands(
        cmd, setting.required, {setting.value(settings)},
        {{"MGMTSTYLE", aWord<bool>(settings.activityLogBySize, {{"DATE", 1, false}, {"SIZE", 1, true}})}});
}

static AdmRc confirm(const AdmCmdDesc& cmd, const ServerSettings& wanted)
{
    const std::string_view name = nameOf(settingOf(cmd));
    if (name == "SERVERNAME") return admConfirm(cmd, ADM_SERVER_RENAME_CONF, wanted.serverName);
    if (name == "AUTHENTICATION" && !wanted.authentication) return admConfirm(cmd, ADM_AUTHENTICATION_OFF_CONF);
    return RC_OK;
}

// Refuses a change of archive retention protection, unless the server is empty.
static AdmRc checkProtection(const AdmCmdDesc& cmd, TmTxnDesc* txn, bool before, bool wanted)
{
    if (before == wanted) return RC_OK;
    bool isStored = false;
    if (const ImRc rc = imIsAnyDataStored(txn, isStored)) return admReplyIm(cmd, rc);
    return isStored ? admRefuse(cmd, RC_ERROR, ADM_ARCHRETPROT_DATA_STORED) : RC_OK;
}

static AdmRc admSet(AdmCmdDesc& cmd)
{
    const Setting& setting = settingOf(cmd);
    ServerSettings wanted;
    if (const AdmRc rc = read(cmd, setting, wanted)) return rc;
    if (const AdmRc rc = admDemand(cmd, admAuthSystem)) return rc;
    if (const AdmRc rc = confirm(cmd, wanted)) return rc;
    return admChange(cmd, [&](AdmChange& change) {
        ServerSettings settings;
        if (const AdmAnswer answer = admGetSettingsForChange(change, settings)) return admReply(cmd, answer);
        const bool isProtected = settings.archiveRetentionProtection;
        if (const AdmRc rc = read(cmd, setting, settings)) return rc; // puts the new value into the current settings
        if (const AdmRc rc = checkProtection(cmd, change, isProtected, settings.archiveRetentionProtection)) return rc;
        if (nameOf(setting) == std::string_view("SERVERNAME")) change.changesDevices();
        change.tell(ADM_SETTING_CHANGED, nameOf(setting), setting.shown(settings));
        return admReply(cmd, admChangeSettings(change, settings));
    });
}

static AdmRc setServerPassword(AdmCmdDesc& cmd)
{
    AdmSecret password;
    if (cmd.tokens.size() > 3) return admRefuse(cmd, RC_SYNTAX, ADM_PASSWORD_WORDS);
    if (const AdmRc rc = admOperands(cmd, 1, {aText(password.text, SIZE_MAX)})) return rc;
    if (const AdmRc rc = admCheckNewPassword(cmd, password.text)) return rc;
    if (const AdmRc rc = admDemand(cmd, admAuthSystem)) return rc;
    return admChange(cmd, [&](AdmChange& change) {
        ServerSettings settings;
        if (const AdmAnswer answer = admGetSettingsForChange(change, settings)) return admReply(cmd, answer);
        settings.serverPassword = strUpper(password.text);
        change.changesDevices();
        change.tell(ADM_SERVERPASSWORD_CHANGED);
        return admReply(cmd, admChangeSettings(change, settings));
    });
}

static const AdmCommands commands = [] {
    for (const Setting& setting : allSettings) AdmCommands{{setting.command, admSet}};
    return AdmCommands{{"SET SERVERPASSWORD", setServerPassword}};
}();
