// QUERY ACTLOG.
#include "accounts/tables.h"
#include "admin/admquery.h"
#include "kernel/pattern.h"
#include "kernel/strings.h"
#include "messages/admin.h"
#include "messages/command.h"
#include "output/format.h"
#include "output/receivers/record.h"

// ---- Operands ------------------------------------------------------------------------------------------------------

namespace
{
struct Pattern {
    std::string encoded{};
    bool isGiven() const { return !encoded.empty(); }
    bool fits(const std::string& name) const { return !isGiven() || matchPattern(strUpper(name), encoded); }
};
struct Question {
    Date begin{}, end{};
    std::optional<LogOrigin> origin{};
    std::optional<std::uint32_t> number{}, session{};
    Pattern text{}, node{}, server{}, owner{}, schedule{}, domain{};
    bool fits(const LogEntry& entry) const;
    bool fitsText(const LogEntry& entry) const;
};
struct Words { // operands whose errors have special messages
    std::optional<std::string> beginDate{}, beginTime{}, endDate{}, endTime{}, number{};
};
} // namespace

bool Question::fitsText(const LogEntry& entry) const
{
    return text.fits(entry.text) || text.fits(entry.node) || text.fits(entry.server) ||
           (entry.peerSession && text.fits(std::to_string(*entry.peerSession)));
}

bool Question::fits(const LogEntry& entry) const
{
    if (origin && entry.origin != *origin) return false;
    if (number && entry.number != *number) return false;
    if (session && entry.peerSession != session && entry.session != session) return false;
    return node.fits(entry.node) && server.fits(">" + entry.server + ">") && owner.fits(entry.owner) &&
           schedule.fits(entry.schedule) && domain.fits(entry.domain) && fitsText(entry);
}

static AdmValue aPattern(Pattern& to, std::size_t longest, const char* before = "", const char* after = "")
{
    return [=, &to](std::string_view text) {
        to.encoded = encodePattern(before + strUpper(text) + after);
        return !text.empty() && text.size() <= longest;
    };
}

static AdmRc readTimes(const AdmCmdDesc& cmd, const Words& words, Question& question)
{
    question.begin = question.end = localDate();
    if (words.beginDate && parseDate(*words.beginDate, question.begin))
        return admRefuse(cmd, RC_SYNTAX, ACT_INV_BEGINDATE, *words.beginDate);
    if (words.beginTime && parseTime(*words.beginTime, question.begin))
        return admRefuse(cmd, RC_SYNTAX, ACT_INV_BEGINTIME, *words.beginTime);
    if (!words.beginTime) question.begin = addSeconds(question.begin, -60 * 60);
    if (words.endDate && parseDate(*words.endDate, question.end))
        return admRefuse(cmd, RC_SYNTAX, ACT_INV_ENDDATE, *words.endDate);
    if (words.endTime && parseEndTime(*words.endTime, question.end))
        return admRefuse(cmd, RC_SYNTAX, ACT_INV_ENDTIME, *words.endTime);
    if (!words.endDate && !words.endTime) question.end = foreverDate; // includes entries made while the clock was ahead
    if (question.begin <= question.end) return RC_OK;
    return admRefuse(cmd, RC_SYNTAX, ACT_INV_TIMERANGE, fmtDateStr(question.begin), fmtTimeStr(question.begin),
                     fmtDateStr(question.end), fmtTimeStr(question.end));
}

// Refuses an operand such as NODENAME if events of the given ORIGINATOR have no such name.
static AdmRc checkOrigin(const AdmCmdDesc& cmd, const Question& question)
{
    const struct {
        const char* keyword;
        const Pattern& pattern;
        LogOrigin origin;
    } names[] = {{"NODENAME", question.node, LogOrigin::client},
                 {"SERVERNAME", question.server, LogOrigin::server},
                 {"OWNERNAME", question.owner, LogOrigin::client},
                 {"SCHEDNAME", question.schedule, LogOrigin::client},
                 {"DOMAINNAME", question.domain, LogOrigin::client}};
    for (const auto& name : names)
        if (name.pattern.isGiven() && question.origin != name.origin)
            return admRefuse(cmd, RC_SYNTAX, ADM_INV_ARG, name.keyword);
    return RC_OK;
}

static AdmRc readQuestion(AdmCmdDesc& cmd, Question& question)
{
    Words words;
    const auto aWordOf = [](std::optional<std::string>& to) { return aText(to, SIZE_MAX); };
    if (const AdmRc rc = admOperands(
            cmd, 0, {},
            {{"BEGINDATE", aWordOf(words.beginDate)},
             {"BEGINTIME", aWordOf(words.beginTime)},
             {"ENDDATE", aWordOf(words.endDate)},
             {"ENDTIME", aWordOf(words.endTime)},
             {"MSGNO", aWordOf(words.number)},
             {"SEARCH", aPattern(question.text, SIZE_MAX, "*", "*")},
             {"ORIGINATOR", aWord<std::optional<LogOrigin>>(question.origin, {{"SERVER", 2, LogOrigin::server},
                                                                              {"CLIENT", 2, LogOrigin::client},
                                                                              {"ALL", 3, std::nullopt}})},
             {"NODENAME", aPattern(question.node, 64)},
             {"SERVERNAME", aPattern(question.server, 64, "*>", ">*")},
             {"OWNERNAME", aPattern(question.owner, 64)},
             {"SCHEDNAME", aPattern(question.schedule, 30)},
             {"DOMAINNAME", aPattern(question.domain, 30)},
             {"SESSNUM", aNumber(question.session, 0, UINT32_MAX)}}))
        return rc;
    if (question.node.isGiven() && !question.origin) question.origin = LogOrigin::client;
    if (const AdmRc rc = checkOrigin(cmd, question)) return rc;
    if (words.number && !aNumber(question.number, 0, UINT32_MAX)(*words.number))
        return admRefuse(cmd, RC_SYNTAX, ACT_INV_MSGNO, *words.number);
    return readTimes(cmd, words, question);
}

// ---- Result --------------------------------------------------------------------------------------------------------

static std::string shownText(const LogEntry& entry)
{
    Event event;
    event.text = entry.text;
    event.session = entry.peerSession.value_or(0);
    event.node = entry.node;
    event.server = entry.server;
    if (entry.origin == LogOrigin::client)
        event.origin = EventOrigin::client;
    else if (!entry.server.empty())
        event.origin = EventOrigin::server;
    return eventText(event);
}

static constexpr AdmColumn<LogEntry> columns[] = {
    {{HD_MSG_DATE, 20}, inAll, [](const LogEntry& entry) -> Cell { return entry.date; }},
    {{HD_MESSAGE, 58}, inAll, [](const LogEntry& entry) -> Cell { return shownText(entry); }},
};

static AdmRc queryActlog(AdmCmdDesc& cmd)
{
    Question question;
    if (const AdmRc rc = readQuestion(cmd, question)) return rc;
    TmTxn txn(HERE);
    const TbColValue begin(question.begin), end(question.end);
    TbRc rc;
    AdmTable<LogEntry> table(cmd, columns, AdmFormat::standard);
    for (const LogEntry& entry : activityLog.scanBetween(txn, rc, {{&begin, 1}, {&end, 1}}))
        if (question.fits(entry) && !table.put(entry)) break;
    if (rc) return admReply(cmd, admAnswerOfTable(rc));
    return table.isEmpty() ? admNothingFits(cmd) : RC_OK;
}

static const AdmCommands commands{{"QUERY ACTLOG", queryActlog}};
