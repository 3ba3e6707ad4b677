// Small commands for operators: ISSUE MESSAGE, the server's date, and QUERY SYSTEM.
#include "accounts/serverdate.h"
#include "command/change.h"
#include "messages/command.h"
#include "output/format.h"
#include "output/stream.h"

// ---- ISSUE MESSAGE -------------------------------------------------------------------------------------------------

static AdmRc issueMessage(AdmCmdDesc& cmd)
{
    static constexpr std::size_t longest = 1500;
    Message<Text> message = ADMC_ISSUE_INFO;
    std::string text;
    const AdmValue severity = aWord<Message<Text>>(message, {{"INFORMATION", 1, ADMC_ISSUE_INFO},
                                                             {"WARNING", 1, ADMC_ISSUE_WARNING},
                                                             {"ERROR", 1, ADMC_ISSUE_ERROR},
                                                             {"SEVERE", 1, ADMC_ISSUE_SEVERE}});
    if (const AdmRc rc = admOperands(cmd, 2, {severity, aText(text, longest)})) return rc;
    outTextLogf(cmd.out, message, text);
    return RC_OK;
}

// ---- The date ------------------------------------------------------------------------------------------------------

static AdmRc checkDate(AdmCmdDesc& cmd)
{
    if (const AdmRc rc = admOperands(cmd, 0, {})) return rc;
    if (admCheckServerDate())
        outPrintf(cmd.out, "The server's date looks right: %s.~", dateTimeStr(localDate()).c_str());
    else
        outTextf(cmd.out, ADM_BAD_DATE, admBothDates());
    return RC_OK;
}

static AdmRc acceptDate(AdmCmdDesc& cmd)
{
    if (const AdmRc rc = admOperands(cmd, 0, {})) return rc;
    const std::string shown = dateTimeStr(localDate()), counted = dateTimeStr(admGetCountedDate());
    if (const AdmRc rc = admConfirm(cmd, ADM_ACCEPT_DATE_CONF, shown, counted)) return rc;
    if (const AdmAnswer answer = admAcceptServerDate()) return admReply(cmd, answer);
    cmd.session->mustAcceptDate = false;
    outTextLogf(cmd.out, ADM_ACCEPT_DATE_DONE, shown, counted);
    return RC_OK;
}

static AdmRc showTime(AdmCmdDesc& cmd)
{
    if (const AdmRc rc = admOperands(cmd, 0, {})) return rc;
    const Date now = localDate();
    outPrintf(cmd.out, "Date and time here: %s%s~", dateTimeStr(now).c_str(),
              isDaylightTime(now) ? " (daylight saving time)" : "");
    outPrintf(cmd.out, "In Greenwich: %s~", dateTimeStr(gmtDate()).c_str());
    outPrintf(cmd.out, "As the server has counted: %s~", dateTimeStr(admGetCountedDate()).c_str());
    return RC_OK;
}

// ---- Many queries with one command ---------------------------------------------------------------------------------

using Commands = std::initializer_list<const char*>;

static void giveAll(const AdmCmdDesc& cmd, Commands commands)
{
    for (const char* const command : commands) {
        outPrintf(cmd.out, "~**************************************************~*** ---> %s~", command);
        outPrintf(cmd.out, "**************************************************~~");
        AdmCmdDesc one = cmd;
        one.text = command;
        one.impliedCommit = true;
        (void)admCommand(one);
    }
}

static constexpr Commands mainQueries = {
    "QUERY STATUS",
    "QUERY OPTION",
    "QUERY PROCESS",
    "QUERY SESSION",
    "QUERY DB FORMAT=DETAILED",
    "QUERY DBVOLUME * FORMAT=DETAILED",
    "QUERY LOG FORMAT=DETAILED",
    "QUERY LOGVOLUME * FORMAT=DETAILED",
    "QUERY VOLUME",
    "QUERY STGPOOL * FORMAT=DETAILED",
    "QUERY DEVCLASS * FORMAT=DETAILED",
    "QUERY DOMAIN",
    "QUERY MGMTCLASS",
    "QUERY COPYGROUP * * * STANDARD TYPE=BACKUP",
    "QUERY COPYGROUP * * * STANDARD TYPE=ARCHIVE",
    "QUERY SCHEDULE",
    "QUERY ASSOCIATION",
};

static AdmRc querySystem(AdmCmdDesc& cmd)
{
    if (const AdmRc rc = admOperands(cmd, 0, {})) return rc;
    giveAll(cmd, mainQueries);
    giveAll(cmd, {"QUERY VOLHISTORY TYPE=DBBACKUP", "SELECT platform_name, COUNT(*) FROM nodes GROUP BY platform_name",
                  "SELECT stgpool_name, devclass_name, COUNT(*) AS volumes FROM volumes "
                  "GROUP BY stgpool_name, devclass_name"});
    return RC_OK;
}

static AdmRc showConfiguration(AdmCmdDesc& cmd)
{
    if (const AdmRc rc = admOperands(cmd, 0, {})) return rc;
    giveAll(cmd, {"SHOW TIME", "QUERY NODE"});
    giveAll(cmd, mainQueries);
    giveAll(cmd, {"SHOW BUFVARS", "SHOW CSVARS", "SHOW DBVARS", "SHOW LVM", "SHOW LVMCOPYTABLE", "SHOW LVMVOLS",
                  "SHOW SSVARS", "SHOW TMVARS", "SHOW TXNTABLE", "SHOW LOCKS"});
    return RC_OK;
}

static const AdmCommands commands{
    {"ISSUE MESSAGE", issueMessage},
    {"ISSUE MSG", issueMessage},
    {"CHECK DATE", checkDate},
    {"ACCEPT DATE", acceptDate},
    {"SHOW TIME", showTime},
    {"QUERY SYSTEM", querySystem},
    {"SHOW CONFIGURATION", showConfiguration},
};
