// The first page: what an administrator asks each morning, answered from the tables of the server.
#include "command/admdate.h"
#include "command/queryright.h"
#include "device/mms/mmsrequest.h"
#include "device/pvrclass.h"
#include "kernel/pkthread.h"
#include "messages/command.h"
#include "messages/web.h"
#include "output/outmsg.h"
#include "platform/clock.h"
#include "platform/filesystem.h"
#include "platform/mutex.h"
#include "web/htpages.h"

namespace
{
struct Source {
    const char* ofClass; // whose page tells more
    bool hasObjects;     // each has its own page; else they are looked for
    const char* select;  // null: the directories of device classes
    HtView all{};        // how that page begins with them
};
struct Question {
    Message<> title;
    std::vector<Source> sources;
};
} // namespace

// What has worked for days can fail at last, and counts from then on.
static const Question questions[] = {
    {ID_FAILED,
     {{"EVENT", false,
       "SELECT SCHEDULE_NAME,NODE_NAME,STATUS,REASON FROM EVENTS WHERE (SCHEDULED_START>=CURRENT_TIMESTAMP - 1 DAY OR "
       "COMPLETED>=CURRENT_TIMESTAMP - 1 DAY) AND STATUS IN ('Failed','Failed - no restart','Missed','Severed') "
       "ORDER BY NODE_NAME"}, // those of the server first
      {"ACTIVITYLOG", false,
       "SELECT ACTIVITY,ENTITY,START_TIME FROM SUMMARY WHERE END_TIME>=CURRENT_TIMESTAMP - 1 DAY AND "
       "SUCCESSFUL=NO"},
      {"ACTIVITYLOG", false, // files that are needed with the backups of the database
       "SELECT MESSAGE,MAX(DATE_TIME) FROM ACTLOG WHERE DATE_TIME>=CURRENT_TIMESTAMP - 1 DAY AND MSGNO IN (1435,4519) "
       "GROUP BY MESSAGE"}}},
    {ID_NOT_BACKED_UP,
     {{"NODE",
       true,
       "SELECT NODE_NAME,CONTACT FROM NODES WHERE NODETYPE<>'SERVER' AND NODE_NAME NOT IN "
       "(SELECT NODE_NAME FROM FILESPACES WHERE BACKUP_END>=CURRENT_TIMESTAMP - 1 DAY)",
       {.order = "6"}},
      {"DATABASE", false,
       "SELECT 'Database',LAST_BACKUP_DATE FROM DB WHERE LAST_BACKUP_DATE IS NULL OR "
       "LAST_BACKUP_DATE<CURRENT_TIMESTAMP - 1 DAY"}}},
    {ID_NEARLY_FULL,
     {{"STGPOOL", true,
       "SELECT STGPOOL_NAME,CAST(PCT_UTILIZED AS VARCHAR(9))||' %' FROM STGPOOLS WHERE PCT_UTILIZED>=80"},
      {"DATABASE", false, "SELECT 'Database',CAST(PCT_UTILIZED AS VARCHAR(9))||' %' FROM DB WHERE PCT_UTILIZED>=80"},
      {"RECOVERYLOG", false,
       "SELECT 'Recovery log',CAST(PCT_UTILIZED AS VARCHAR(9))||' %' FROM LOG WHERE PCT_UTILIZED>=80"},
      {"DEVCLASS", true, nullptr}}},
    {ID_WAITING,
     {{"VOLUME", false,
       "SELECT VOLUME_NAME,ACCESS,STATUS,LOCATION FROM VOLUMES WHERE ACCESS IN ('UNAVAILABLE','DESTROYED') OR "
       "STATUS='OFFLINE' OR ERROR_STATE='YES'"}}}};

// ---- Answers -------------------------------------------------------------------------------------------------------

namespace
{
struct Answer {
    std::vector<IdRow> rows{}; // the first ones
    int count = 0;
    void add(const IdRow& row)
    {
        constexpr std::size_t mostRows = 10;
        if (rows.size() < mostRows) rows.push_back(row);
        count++;
    }
};
using Answers = std::map<const Source*, Answer>;
} // namespace

static pkMutex mutex{"morning page"};
static std::shared_ptr<const Answers> kept GUARDED_BY(mutex);
static std::uint64_t keptUntilNs GUARDED_BY(mutex) = 0;

namespace
{
struct Directory {
    std::uint64_t askedNs = 0; // 0: it has answered
    std::uint64_t usedPct = 0;
};
} // namespace
static pkCondition looked;
static std::map<std::string, Directory> directories GUARDED_BY(mutex);

namespace
{
struct Looking { // ends with its thread, however that ends
    ~Looking()
    {
        const Locked locked(mutex);
        directories[directory] = {.usedPct = usedPct};
        looked.broadcast();
    }
    const std::string& directory;
    std::uint64_t usedPct = 0;
};
} // namespace

static int lookAt(const std::string& directory)
{
    Looking looking{directory};
    FileSystem system;
    if (!fileSystemOf(directory, system) && system.totalBytes)
        looking.usedPct = 100 - std::min<std::uint64_t>(system.freeBytes / (system.totalBytes / 100 + 1), 100);
    return 0;
}

// A network share can hold up for ever who looks at it. So each has a thread, for which the page waits a moment only.
static Answer askDirectories()
{
    constexpr std::uint64_t nearlyFull = 80, momentNs = 500'000'000;
    const std::vector<DevClassPointer> classes = pvrAllDevClasses();
    Answer found;
    const Locked locked(mutex);
    const std::uint64_t nowNs = clockMonotonicNs();
    for (const DevClassPointer& devClass : classes)
        for (const std::string& name : devClass->directories)
            if (Directory& one = directories[name]; !one.askedNs)
                if (pkCreateThread("HtDirectory", [name] { return lookAt(name); }) == 0) one.askedNs = nowNs;
    const auto isAsked = [](const auto& one) { return one.second.askedNs != 0; };
    while (std::any_of(directories.begin(), directories.end(), isAsked) && looked.waitUntil(mutex, nowNs + momentNs)) {
    }
    for (const DevClassPointer& devClass : classes)
        for (const std::string& name : devClass->directories) {
            const Directory& one = directories[name];
            if (one.askedNs && one.askedNs <= nowNs) // else somebody else has asked again meanwhile
                found.add({devClass->name, name, outGetMsgText(HT_NO_ANSWER)});
            else if (one.usedPct >= nearlyFull)
                found.add({devClass->name, name, std::to_string(one.usedPct) + " %"});
        }
    return found;
}

static Answer ask(tmTxnDesc* txn, const std::string& administrator, const Source& source)
{
    if (!source.select) return askDirectories();
    Answer answer;
    (void)IdExecSQL(txn, administrator, source.select, [&answer](const IdRow& row) {
        answer.add(row);
        return true;
    });
    return answer;
}

// Everybody who may ask gets the same. What took long to find is kept for a while, so that the server spends little of
// its time on this, however much it has to read and however many look.
static std::shared_ptr<const Answers> findAnswers(tmTxnDesc* txn, const std::string& administrator)
{
    constexpr std::uint64_t timesAsLong = 20, longestNs = 10'000'000'000;
    const std::uint64_t begunNs = clockMonotonicNs();
    {
        const Locked locked(mutex);
        if (begunNs < keptUntilNs) return kept;
    }
    const auto found = std::make_shared<Answers>();
    for (const Question& question : questions)
        for (const Source& source : question.sources) (*found)[&source] = ask(txn, administrator, source);
    const std::uint64_t now = clockMonotonicNs();
    const Locked locked(mutex);
    kept = found;
    keptUntilNs = now + std::min(timesAsLong * (now - begunNs), longestNs);
    return found;
}

// ---- The page ------------------------------------------------------------------------------------------------------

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

static void writeAnswer(HtPage& page, const Source& source, const Answer& answer)
{
    if (answer.rows.empty()) return;
    page.html << "<div class=\"wide\"><table>";
    for (const IdRow& row : answer.rows) writeRow(page, source, row);
    page.html << "</table></div>";
    if (const int more = answer.count - static_cast<int>(answer.rows.size())) {
        page.html << "<p>";
        page.link(page.url(HtContextToUrl(HtContext().with(HtType::ofClass, source.ofClass)) + HtViewToUrl(source.all)),
                  outGetMsgText(HT_MORE, more));
        page.html << "</p>";
    }
}

void HtDashboard(HtPage& page, tmTxnDesc* txn)
{
    const std::string& administrator = page.visitor.administrator();
    if (admMayQuery(administrator)) return;
    const std::shared_ptr<const Answers> answers = findAnswers(txn, administrator);
    for (const Question& question : questions) {
        int count = 0;
        page.html << "<h2>" << question.title << "</h2>";
        for (const Source& source : question.sources) {
            const Answer& answer = answers->at(&source);
            writeAnswer(page, source, answer);
            count += answer.count;
        }
        const bool isWaiting = question.title.number == ID_WAITING.number;
        if (isWaiting && !admCheckServerDate()) {
            page.paragraph(ADM_BAD_DATE);
            count++;
        }
        if (isWaiting && MmsHasOpRequests())
            HtShowQuery(page, "QUERY REQUEST");
        else if (!count)
            page.paragraph(HT_NO_OBJECTS_FOUND);
    }
}
