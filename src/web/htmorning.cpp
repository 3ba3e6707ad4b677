// The first page: what an administrator asks each morning, answered from the tables of the server.
#include "device/mms/mmsrequest.h"
#include "messages/web.h"
#include "output/outmsg.h"
#include "web/htpages.h"

namespace
{
struct Source {
    const char* ofClass; // whose page tells more
    bool hasObjects;     // each has its own page; else they are looked for
    const char* select;
};
struct Question {
    Message<> title;
    std::vector<Source> sources;
};
} // namespace

static const Question questions[] = {
    {ID_FAILED,
     {{"EVENT", false,
       "SELECT SCHEDULE_NAME,NODE_NAME,STATUS,REASON FROM EVENTS WHERE SCHEDULED_START>=CURRENT_TIMESTAMP - 1 DAY AND "
       "STATUS IN ('Failed','Failed - no restart','Missed','Severed')"},
      {"ACTIVITYLOG", false,
       "SELECT ACTIVITY,ENTITY,START_TIME FROM SUMMARY WHERE START_TIME>=CURRENT_TIMESTAMP - 1 DAY AND "
       "SUCCESSFUL=NO"}}},
    {ID_NOT_BACKED_UP,
     {{"NODE", true,
       "SELECT NODE_NAME,CONTACT FROM NODES WHERE NODETYPE<>'SERVER' AND NODE_NAME NOT IN "
       "(SELECT NODE_NAME FROM FILESPACES WHERE BACKUP_END>=CURRENT_TIMESTAMP - 1 DAY)"}}},
    {ID_NEARLY_FULL,
     {{"STGPOOL", true,
       "SELECT STGPOOL_NAME,CAST(PCT_UTILIZED AS VARCHAR(9))||' %' FROM STGPOOLS WHERE PCT_UTILIZED>=80"},
      {"DATABASE", false, "SELECT 'Database',CAST(PCT_UTILIZED AS VARCHAR(9))||' %' FROM DB WHERE PCT_UTILIZED>=80"},
      {"RECOVERYLOG", false,
       "SELECT 'Recovery log',CAST(PCT_UTILIZED AS VARCHAR(9))||' %' FROM LOG WHERE PCT_UTILIZED>=80"}}},
    {ID_WAITING,
     {{"VOLUME", false,
       "SELECT VOLUME_NAME,ACCESS,LOCATION FROM VOLUMES WHERE ACCESS='UNAVAILABLE' OR ERROR_STATE='YES'"}}}};

static void writeRow(HtPage& page, const Source& source, const IdRow& row)
{
    const std::string name = row[0].value_or("-");
    const HtContext ofClass = HtContext().with(HtType::ofClass, source.ofClass);
    page.html << "<tr><td>";
    if (source.hasObjects)
        page.link(ofClass.with(HtType::object, idJoinName({name})), name);
    else
        page.link(page.url(HtContextToUrl(ofClass) + HtViewToUrl({.find = name})), name);
    page.html << "</td>";
    for (std::size_t i = 1; i < row.size(); i++) page.html << "<td>" << row[i].value_or("") << "</td>";
    page.html << "</tr>\n";
}

static int writeRows(HtPage& page, tmTxnDesc* txn, const Source& source) // how many there are
{
    constexpr int mostRows = 10;
    int count = 0;
    const auto take = [&](const IdRow& row) {
        if (count == 0) page.html << "<div class=\"wide\"><table>";
        if (count++ < mostRows) writeRow(page, source, row);
        return true;
    };
    (void)IdExecSQL(txn, page.visitor.administrator(), source.select, take);
    if (count) page.html << "</table></div>";
    if (count > mostRows) page.html << "<p>" << outGetMsgText(HT_MORE, count - mostRows) << "</p>";
    return count;
}

void HtMorning(HtPage& page, tmTxnDesc* txn)
{
    for (const Question& question : questions) {
        int count = 0;
        page.html << "<h2>" << question.title << "</h2>";
        for (const Source& source : question.sources) count += writeRows(page, txn, source);
        if (question.title.number == ID_WAITING.number && MmsHasOpRequests())
            HtRunCommands(page, {"QUERY REQUEST"});
        else if (!count)
            page.paragraph(HT_NO_OBJECTS_FOUND);
    }
}
