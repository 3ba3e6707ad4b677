// The first page: what an administrator asks each morning.
#include "accounts/serverdate.h"
#include "command/queryright.h"
#include "device/mms/mmsrequest.h"
#include "device/pvrclass.h"
#include "kernel/atend.h"
#include "kernel/pkthread.h"
#include "kernel/strings.h"
#include "messages/command.h"
#include "messages/web.h"
#include "output/format.h"
#include "output/outmsg.h"
#include "platform/clock.h"
#include "platform/filesystem.h"
#include "platform/mutex.h"
#include "web/htpages.h"

namespace
{
struct Source {
    const char* ofClass; // the class whose page has the details
    bool hasObjects;     // names link to objects of the class; else to a search in it
    const char* select;  // of DEVCLASS: the classes whose directories are examined, and whether their disks are away
    HtView all{};        // for the link to all rows
    const char* allIn = ofClass;
};
struct Question {
    Message<> title;
    std::vector<Source> sources;
};
} // namespace

// Each SELECT gives a name, its state, details and a time; further columns only serve to sort the rows.
static const Question questions[] = {
    {ID_WAITING,
     {{"VOLUME", false,
       "SELECT VOLUME_NAME,CASE WHEN ACCESS IN ('UNAVAILABLE','DESTROYED') THEN ACCESS "
       "WHEN STATUS='OFFLINE' THEN STATUS ELSE 'ERROR' END,LOCATION FROM VOLUMES WHERE STATUS<>'PENDING' AND "
       "(ACCESS IN ('UNAVAILABLE','DESTROYED') OR STATUS='OFFLINE' OR ERROR_STATE='YES')"},
      {"ACTIVITYLOG", false, // volumes that MOVE DRMEDIA has sent away, until it is told of their arrival
       "SELECT VOLUME_NAME,'COURIER','In a port, or on its way' FROM VOLUMES WHERE ACCESS='OFFSITE' AND "
       "LOCATION IN (SELECT COURIERNAME FROM DRMSTATUS)"},
      {"ACTIVITYLOG", false,
       "SELECT VOLUME_NAME,'COURIER','In a port, or on its way' FROM VOLHISTORY WHERE "
       "LOCATION IN (SELECT COURIERNAME FROM DRMSTATUS)"},
      {"DRIVE", false, "SELECT DRIVE_NAME,'OFFLINE','Drive of '||LIBRARY_NAME FROM DRIVES WHERE ONLINE='NO'"},
      {"PATH", false, "SELECT DESTINATION_NAME,'OFFLINE','Path from '||SOURCE_NAME FROM PATHS WHERE ONLINE='NO'"}}},
    {ID_FAILED, // one row, however often something failed; the activity log has the reasons
     {{"ACTIVITYLOG",
       false,
       "SELECT COALESCE(NODE_NAME,SCHEDULE_NAME),STATUS,"
       "CASE WHEN COUNT(*)>1 THEN CAST(COUNT(*) AS VARCHAR(9))||' times' ELSE MAX(REASON) END,MAX(SCHEDULED_START),"
       "CASE WHEN NODE_NAME IS NULL THEN 1 ELSE 2 END FROM EVENTS WHERE "
       "(SCHEDULED_START>=CURRENT_TIMESTAMP - 1 DAY OR COMPLETED>=CURRENT_TIMESTAMP - 1 DAY OR NODE_NAME IS NULL AND "
       "SCHEDULED_START>=CURRENT_TIMESTAMP - 7 DAYS AND SCHEDULE_NAME IN " // weekly ones: until their next turn
       "(SELECT SCHEDULE_NAME FROM ADMIN_SCHEDULES WHERE PERUNITS='WEEKS' AND ACTIVE='YES')) AND "
       "STATUS IN ('Failed','Failed - no restart','Missed','Severed') GROUP BY NODE_NAME,SCHEDULE_NAME,STATUS "
       "ORDER BY 5,4 DESC", // administrative ones first
       {},
       "EVENT"},
      // Failures of schedules are in the events above. The next backup of the same filespace, pool or database makes a
      // failed one good.
      {"ACTIVITYLOG", false,
       "SELECT COALESCE(ENTITY,CASE WHEN ACTIVITY LIKE '%DBBACKUP' THEN 'Database' ELSE ACTIVITY END),'Failed',"
       "CASE WHEN COUNT(*)>1 THEN ACTIVITY||', '||CAST(COUNT(*) AS VARCHAR(9))||' times' "
       "WHEN SUM(FAILED)>0 THEN ACTIVITY||' of '||CAST(SUM(FAILED) AS VARCHAR(9))||' files' ELSE ACTIVITY END,"
       "MAX(START_TIME) FROM SUMMARY A WHERE END_TIME>=CURRENT_TIMESTAMP - 1 DAY AND SCHEDULE_NAME IS NULL AND "
       "(SUCCESSFUL=NO OR ACTIVITY='BACKUP' AND FAILED>0) AND "
       "NOT EXISTS (SELECT * FROM SUMMARY WHERE START_TIME>A.START_TIME AND SUCCESSFUL=YES AND ACTIVITY=A.ACTIVITY AND "
       "ACTIVITY LIKE '%_BACKUP' AND COALESCE(ENTITY,'')=COALESCE(A.ENTITY,'')) AND "
       "NOT EXISTS (SELECT 1 FROM FILESPACES WHERE ACTIVITY='BACKUP' AND NODE_NAME=ENTITY AND "
       "BACKUP_START>=START_TIME HAVING MIN(CASE WHEN FAILED=0 AND BACKUP_END>=BACKUP_START THEN CURRENT_TIMESTAMP "
       "ELSE BACKUP_START END)>END_TIME AND MAX(BACKUP_START)>END_TIME) GROUP BY ENTITY,ACTIVITY ORDER BY 4 DESC"},
      {"ACTIVITYLOG", false, // damaged files, lost volumes, and failures to write files that RESTORE DB needs
       "SELECT DISTINCT SUBSTR(MESSAGE,1,8),'Failed',SUBSTR(MESSAGE,10) FROM ACTLOG WHERE "
       "DATE_TIME>=CURRENT_TIMESTAMP - 1 DAY AND MSGNO IN (1260,1264,1435,4519)"}}},
    {ID_NOT_BACKED_UP,
     {{"NODE",
       true,
       "SELECT NODE_NAME,(SELECT MAX(BACKUP_END) FROM FILESPACES WHERE FILESPACES.NODE_NAME=NODES.NODE_NAME),CONTACT "
       "FROM NODES WHERE NODETYPE<>'SERVER' AND LOCKED='NO' AND NODE_NAME NOT IN "
       "(SELECT NODE_NAME FROM FILESPACES WHERE BACKUP_END>=CURRENT_TIMESTAMP - 1 DAY) ORDER BY 2 DESC",
       {.order = "6"}},
      // A folder whose first backup has not ended counts, too. One within another that korb-backup has stored does not,
      // unless it is a disk.
      {"FILESPACE", false,
       "SELECT NODE_NAME,BACKUP_END,FILESPACE_NAME,'',BACKUP_START FROM FILESPACES A WHERE "
       "COALESCE(BACKUP_START,BACKUP_END)>=CURRENT_TIMESTAMP - 30 DAYS AND "
       "(BACKUP_END IS NULL OR BACKUP_END<CURRENT_TIMESTAMP - 1 DAY) AND "
       "NODE_NAME IN (SELECT NODE_NAME FROM FILESPACES WHERE BACKUP_END>=CURRENT_TIMESTAMP - 1 DAY) AND "
       "NOT EXISTS (SELECT 1 FROM FILESPACES WHERE NODE_NAME=A.NODE_NAME AND FILESPACE_TYPE IN ('FOLDER','DISK') AND "
       "A.FILESPACE_TYPE<>'DISK' AND BACKUP_END>=CURRENT_TIMESTAMP - 1 DAY AND "
       "POSITION(TRIM(TRAILING '/' FROM FILESPACE_NAME)||'/' IN A.FILESPACE_NAME)=1) ORDER BY 5 DESC"},
      // For a month: pools with files that BACKUP STGPOOL leaves out, though it copies others, and all of them when it
      // has copied nothing for eight days. A new one counts as copied when it was defined.
      {"STGPOOL", true,
       "SELECT STGPOOL_NAME,'','BACKUP STGPOOL has not copied it lately' FROM STGPOOLS,SUMMARY WHERE "
       "ACTIVITY='STGPOOL BACKUP' AND POOLTYPE='PRIMARY' AND COPYSTGPOOLS IS NULL AND "
       "STGPOOL_NAME IN (SELECT STGPOOL_NAME FROM OCCUPANCY,NODES WHERE OCCUPANCY.NODE_NAME=NODES.NODE_NAME AND "
       "NODETYPE<>'SERVER') GROUP BY STGPOOL_NAME HAVING "
       "COALESCE(MAX(CASE WHEN POSITION(STGPOOL_NAME||' -> ' IN ENTITY)=1 THEN END_TIME END),MAX(CHG_TIME)) "
       "BETWEEN CURRENT_TIMESTAMP - 30 DAYS AND CASE WHEN MAX(END_TIME)>=CURRENT_TIMESTAMP - 8 DAYS "
       "THEN MAX(END_TIME) - 36 HOURS ELSE CURRENT_TIMESTAMP END"},
      {"DATABASE", false,
       "SELECT 'Database',LAST_BACKUP_DATE FROM DB WHERE LAST_BACKUP_DATE IS NULL OR "
       "LAST_BACKUP_DATE<CURRENT_TIMESTAMP - 1 DAY"}}},
    {ID_NEARLY_FULL,
     {{"STGPOOL", true, // FILE pools only when they run out of volumes: their directories tell of the room
       "SELECT STGPOOL_NAME,CAST(PCT_UTILIZED AS VARCHAR(9))||' %',"
       "CAST(CAST(EST_CAPACITY_MB*(100-PCT_UTILIZED)/100 AS DECIMAL(15)) AS VARCHAR(15))||' MB free' "
       "FROM STGPOOLS WHERE PCT_UTILIZED>=80 AND NEXTSTGPOOL IS NULL AND (NUMSCRATCHUSED>=0.8*MAXSCRATCH OR "
       "DEVCLASS NOT IN (SELECT DEVCLASS_NAME FROM DEVCLASSES WHERE DEVTYPE='FILE'))"},
      {"DATABASE", false, "SELECT 'Database',CAST(PCT_UTILIZED AS VARCHAR(9))||' %' FROM DB WHERE PCT_UTILIZED>=80"},
      {"RECOVERYLOG", false,
       "SELECT 'Recovery log',CAST(PCT_UTILIZED AS VARCHAR(9))||' %' FROM LOG WHERE PCT_UTILIZED>=80"},
      {"LIBRARY", true,
       "SELECT LIBRARY_NAME,CAST(SUM(CASE WHEN STATUS LIKE 'Scratch%' THEN 1 ELSE 0 END) AS VARCHAR(9))||"
       "' scratch volumes' FROM LIBVOLUMES GROUP BY LIBRARY_NAME "
       "HAVING SUM(CASE WHEN STATUS LIKE 'Scratch%' THEN 1 ELSE 0 END)<5"},
      {"DEVCLASS", true, // a disk is away when all its volumes are offsite
       "SELECT DEVCLASS_NAME,CASE WHEN DEVCLASS_NAME IN (SELECT DEVCLASS_NAME FROM VOLUMES GROUP BY DEVCLASS_NAME "
       "HAVING MAX(ACCESS)='OFFSITE') THEN 'AWAY' END FROM DEVCLASSES"}}}};

// ---- Answers -------------------------------------------------------------------------------------------------------

namespace
{
struct Answer {
    std::vector<IdRow> rows{};
    int count = 0;
    bool hasFailed = false;
    void add(const IdRow& row)
    {
        constexpr std::size_t mostRows = 10;
        if (rows.size() < mostRows) rows.push_back(row);
        count++;
    }
};
struct Day {
    std::uint64_t bytes = 0; // backed up
    std::uint64_t failed = 0;
};
struct Answers {
    std::map<const Source*, Answer> to{};
    std::map<std::string, Day> days{};
};
} // namespace

static PkMutex mutex{"morning page"};
static std::shared_ptr<const Answers> kept GUARDED_BY(mutex);
static std::uint64_t keptUntilNs GUARDED_BY(mutex) = 0;

namespace
{
struct Directory {
    std::uint64_t askedNs = 0; // when the file system was asked; 0: no answer is awaited
    std::string state{};       // what the page says of it; empty: there is room
};
} // namespace
static PkCondition looked;
static std::map<std::string, Directory> directories GUARDED_BY(mutex);

static int lookAt(const std::string& directory)
{
    constexpr std::uint64_t nearlyFull = 80;
    std::string state = "OFFLINE"; // its disk may not be mounted
    const AtEnd store([&] {
        const Locked locked(mutex);
        directories[directory] = {.state = state};
        looked.broadcast();
    });
    FileSystem system;
    if (fileSystemOf(directory, system)) return 0;
    const std::uint64_t usedPct = 100 - std::min<std::uint64_t>(system.freeBytes / (system.totalBytes / 100 + 1), 100);
    state = system.totalBytes && usedPct >= nearlyFull ? std::to_string(usedPct) + " %" : "";
    return 0;
}

// Begins to examine the directory, or waits for that. It has a thread of its own: a share can block it for ever.
static std::string stateOf(const std::string& directory, std::uint64_t momentNs)
{
    const Locked locked(mutex);
    Directory& one = directories[directory];
    if (!momentNs && !one.askedNs && pkCreateThread("HtDirectory", [directory] { return lookAt(directory); }) == 0)
        one.askedNs = clockMonotonicNs();
    while (one.askedNs && looked.waitUntil(mutex, one.askedNs + momentNs)) {
    }
    return one.askedNs ? outGetMsgText(HT_NO_ANSWER) : one.state;
}

// Adds directories that are missing or do not answer, unless their disk is away, and the full ones if none has room.
static void addDirectories(Answer& answer, const DevClass& devClass, bool isAway)
{
    std::map<std::string, std::string> states;
    for (const std::string& name : devClass.directories) states[name] = stateOf(name, 500'000'000);
    const bool hasRoom = std::any_of(states.begin(), states.end(), [](const auto& one) { return one.second.empty(); });
    for (const auto& [directory, state] : states)
        if (state.ends_with('%') ? !hasRoom : !state.empty() && !isAway) answer.add({devClass.name, state, directory});
}

static Answer ask(TmTxnDesc* txn, const std::string& administrator, const Source& source)
{
    Answer answer;
    std::vector<std::pair<DevClassPointer, bool>> classes;
    answer.hasFailed = !idExecSQL(txn, administrator, source.select, [&](const IdRow& row) {
        if (std::string_view(source.ofClass) != "DEVCLASS")
            answer.add(row);
        else if (DevClassPointer devClass = pvrFindDevClass(row[0].value_or("")))
            classes.emplace_back(std::move(devClass), row[1].has_value());
        return true;
    });
    for (const auto& [devClass, isAway] : classes) // all are examined at the same time
        for (const std::string& name : devClass->directories) (void)stateOf(name, 0);
    for (const auto& [devClass, isAway] : classes) addDirectories(answer, *devClass, isAway);
    return answer;
}

// The figures of the last week, beginning with the first day that has any.
static std::map<std::string, Day> askDays(TmTxnDesc* txn, const std::string& administrator)
{
    std::map<std::string, Day> days;
    const auto add = [&](std::uint64_t Day::*figure, const char* select) {
        (void)idExecSQL(txn, administrator, select, [&](const IdRow& row) {
            days[row[0].value_or("")].*figure += aToInt64(row[1].value_or(""));
            return true;
        });
    };
    add(&Day::bytes, "SELECT CAST(START_TIME AS DATE),BYTES FROM SUMMARY WHERE ACTIVITY='BACKUP' AND "
                     "START_TIME>=CAST(CURRENT_DATE - 6 DAYS AS TIMESTAMP)");
    add(&Day::failed, "SELECT CAST(SCHEDULED_START AS DATE),1 FROM EVENTS WHERE SCHEDULED_START BETWEEN "
                      "CAST(CURRENT_DATE - 6 DAYS AS TIMESTAMP) AND CURRENT_TIMESTAMP AND "
                      "STATUS IN ('Failed','Failed - no restart','Missed','Severed')");
    for (int ago = 1; ago < 6; ago++) {
        const Date date = addDays(localDate(), -ago);
        const std::string text = strFormat("%04d-%02d-%02d", date.fullYear(), date.month, date.day);
        if (!days.empty() && text > days.begin()->first) days[text];
    }
    return days;
}

// The answers, the same for all administrators, are kept so that the server spends little of its time on them.
static std::shared_ptr<const Answers> findAnswers(TmTxnDesc* txn, const std::string& administrator)
{
    constexpr std::uint64_t timesAsLong = 20, longestNs = 10'000'000'000;
    const std::uint64_t begunNs = clockMonotonicNs();
    {
        const Locked locked(mutex);
        if (begunNs < keptUntilNs) return kept;
    }
    const auto found = std::make_shared<Answers>();
    for (const Question& question : questions)
        for (const Source& source : question.sources) found->to[&source] = ask(txn, administrator, source);
    found->days = askDays(txn, administrator);
    const std::uint64_t now = clockMonotonicNs();
    const Locked locked(mutex);
    kept = found;
    keptUntilNs = now + std::min(timesAsLong * (now - begunNs), longestNs);
    return found;
}

// ---- The page ------------------------------------------------------------------------------------------------------

static std::string urlOf(HtPage& page, const char* ofClass, const HtView& view)
{
    return page.url(HtContext().with(HtType::ofClass, ofClass), view);
}

static void writeRow(HtPage& page, const Source& source, const IdRow& row)
{
    const std::string name = row[0].value_or("-");
    std::string_view words = name; // the first word finds all entries about it
    page.html << "<tr><td>";
    if (source.hasObjects)
        page.link(HtContext().with(HtType::ofClass, source.ofClass).with(HtType::object, idJoinName({name})), name);
    else
        page.link(urlOf(page, source.ofClass, {.find = std::string(strNextWord(words))}), name);
    page.html << "</td>";
    constexpr std::size_t shown = 4;
    for (std::size_t i = 1; i < std::min(row.size(), shown); i++) {
        const std::string value = row[i].value_or("");
        htBeginCell(page, value);
        if (i == 1 && value.ends_with(" %"))
            page.share(value.substr(0, value.size() - 2));
        else
            page.html << value;
        page.html << "</td>";
    }
    page.html << "</tr>\n";
}

static void writeAnswer(HtPage& page, const Source& source, const Answer& answer)
{
    for (const IdRow& row : answer.rows) writeRow(page, source, row);
    if (const int more = answer.count - static_cast<int>(answer.rows.size())) {
        page.html << "<tr><td>";
        page.link(urlOf(page, source.allIn, source.all), outGetMsgText(HT_MORE, more));
        page.html << "</td></tr>\n";
    }
}

static void writeDays(HtPage& page, const std::map<std::string, Day>& days)
{
    constexpr std::uint64_t highest = 50, megabyte = 1 << 20;
    std::uint64_t most = 1;
    for (const auto& [date, day] : days) most = std::max(most, day.bytes);
    page.html << "<section><h2>" << ID_DAYS << "</h2><div class=\"days\">";
    for (const auto& [date, day] : days) {
        page.html << "<a href=\"" << urlOf(page, "EVENT", {.day = date}) << "\">";
        if (day.failed) page.html << "<b>" << outGetMsgText(ID_DAY_FAILED, day.failed) << "</b>";
        page.html << outFmtNumber64(day.bytes / megabyte)
                  << " MB<i style=\"height:" << static_cast<int>(day.bytes * highest / most) << "%\"></i>"
                  << date.substr(date.find('-') + 1) << "</a>";
    }
    page.html << "</div></section>";
}

static void writeQuestion(HtPage& page, const Question& question, const Answers& answers)
{
    const bool isWaiting = question.title.number == ID_WAITING.number;
    const bool hasBadDate = isWaiting && !admCheckServerDate(), hasRequests = isWaiting && mmsHasOpRequests();
    int count = hasBadDate + hasRequests;
    bool hasFailed = false;
    for (const Source& source : question.sources) {
        count += answers.to.at(&source).count;
        hasFailed |= answers.to.at(&source).hasFailed;
    }
    page.html << "<section><h2>" << question.title;
    if (count) page.html << " <span class=\"count\">" << count << "</span>";
    page.html << "</h2>";
    if (hasFailed)
        htErrorPage(page);
    else if (!count)
        page.paragraph(HT_NO_OBJECTS_FOUND);
    if (hasBadDate) page.html << "<p>" << outGetMsgText(ADM_BAD_DATE, admBothDates()) << "</p>";
    if (hasRequests) htShowQuery(page, "QUERY REQUEST");
    page.html << "<div class=\"wide\"><table>";
    for (const Source& source : question.sources) writeAnswer(page, source, answers.to.at(&source));
    page.html << "</table></div></section>";
}

void htDashboard(HtPage& page, TmTxnDesc* txn)
{
    const std::string& administrator = page.visitor.administrator();
    if (admMayQuery(administrator) != admOk) return;
    const std::shared_ptr<const Answers> answers = findAnswers(txn, administrator);
    page.html << "<div class=\"dashboard\">";
    if (!answers->days.empty()) writeDays(page, answers->days);
    for (const Question& question : questions) writeQuestion(page, question, *answers);
    page.html << "</div>";
}
