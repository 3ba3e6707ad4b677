// Adds and deletes entries of the activity log. A deletion consists of small transactions.
#include "admin/events/actlogtable.h"

#include <algorithm>

#include "accounts/attributes.h"
#include "accounts/serverdate.h"
#include "accounts/settings.h"
#include "db/datedrows.h"
#include "db/db.h"
#include "messages/admin.h"
#include "messages/command.h"
#include "output/format.h"
#include "output/outmsg.h"
#include "output/receivers/record.h"
#include "platform/clock.h"
#include "platform/mutex.h"

// ---- Entries -------------------------------------------------------------------------------------------------------

static constexpr std::size_t longestText = 1600, longestName = 64, longestShortName = 30; // of the columns

static std::string cut(const std::string& text, std::size_t longest) { return text.substr(0, longest); }

static void addText(const LogEntry& form, std::string_view text, std::vector<LogEntry>& entries)
{
    while (!text.empty()) {
        LogEntry& entry = entries.emplace_back(form);
        entry.text = text.substr(0, longestText);
        text.remove_prefix(entry.text.size());
    }
}

static void addLines(const LogEntry& form, std::string_view text, std::vector<LogEntry>& entries)
{
    while (!text.empty()) {
        const std::string_view line = text.substr(0, text.find('\n'));
        addText(form, line, entries);
        text.remove_prefix(std::min(text.size(), line.size() + 1));
    }
}

static void addMessage(const LogEntry& form, std::string text, std::vector<LogEntry>& entries)
{
    if (form.number == ACT_LOG_NO_LOG_SPACE.number || form.number == ACT_LOG_NO_DB_SPACE.number) return;
    std::replace(text.begin(), text.end(), '\n', ' ');
    addText(form, text, entries);
}

static void addEvent(const Event& event, std::vector<LogEntry>& entries)
{
    // Events without a number are LogKeeper's marks in the stream. This server's own events are logged as messages.
    if (event.number == 0 || event.origin == EventOrigin::own) return;
    LogEntry form{.date = event.date, .number = event.number};
    form.origin = event.origin == EventOrigin::server ? LogOrigin::server : LogOrigin::client;
    form.peerSession = event.session;
    form.severity = static_cast<std::uint8_t>(event.severity);
    form.node = cut(event.node, longestName);
    form.owner = cut(event.owner, longestName);
    form.schedule = cut(event.schedule, longestShortName);
    form.domain = cut(event.domain, longestShortName);
    form.server = cut(event.server, longestName);
    addMessage(form, event.text, entries);
}

void admAddLogEntries(const StreamRecord& record, std::vector<LogEntry>& entries)
{
    LogEntry form{.date = localDate()};
    if (record.session) form.session = record.session;
    if (record.process) form.process = record.process;
    if (record.kind == RecordKind::text) addLines(form, record.text, entries);
    if (record.kind == RecordKind::event) addEvent(eventOfStreamRecord(record.bytes), entries);
    if (record.kind != RecordKind::message) return;
    form.date = record.date;
    form.number = record.number;
    addMessage(form, record.text, entries);
}

// ---- Size of the log -----------------------------------------------------------------------------------------------

static constexpr const char* sizeKey = "ACTLOGSIZEKEY"; // among the server's attributes
static PkMutex sizeMutex("size of the activity log");
static ActivityLogSize shownSize GUARDED_BY(sizeMutex);

ActivityLogSize admGetActivityLogSize()
{
    const Locked lock(sizeMutex);
    return shownSize;
}

static constexpr std::uint64_t bytesOfHead = 29;

static std::uint64_t bytesOf(const LogEntry& entry)
{
    std::uint64_t bytes = bytesOfHead;
    for (const std::string* const text :
         {&entry.text, &entry.node, &entry.owner, &entry.schedule, &entry.domain, &entry.server})
        bytes += text->size();
    return bytes;
}

static TbRc readSize(TmTxnDesc* txn, ActivityLogSize& size)
{
    TbRow row;
    const TbRc rc = admReadAttribute(txn, sizeKey, row);
    if (rc == tbOk) size = {row[1].number(), row[2].number()};
    return rc == tbNotFound ? tbOk : rc; // nothing has been logged yet
}

// Updates the row in place, which works in a full database.
static TbRc writeSize(TmTxnDesc* txn, const ActivityLogSize& size)
{
    TbRc rc = admUpdateAttribute(txn, sizeKey, 1, size.entries);
    if (rc == tbOk) rc = admUpdateAttribute(txn, sizeKey, 2, size.bytes);
    const TbColValue row[] = {sizeKey, size.entries, size.bytes};
    return rc == tbNotFound ? admInsertAttribute(txn, row) : rc;
}

static TbRc countAnew(TmTxnDesc* txn, ActivityLogSize& size)
{
    TbRc rc;
    size = {};
    for (const LogEntry& entry : activityLog.scan(txn, rc)) {
        size.entries++;
        size.bytes += bytesOf(entry);
    }
    return rc;
}

static bool canBeRight(const ActivityLogSize& size) // entries have a minimum size and fit into the database
{
    return size.entries <= size.bytes / bytesOfHead && size.bytes / lvmPageSize <= 2 * lvmGetAllocatedPages(lvDb);
}

static bool subtract(ActivityLogSize& size, const LogEntry& entry) // false: the recorded size was too small
{
    const std::uint64_t bytes = bytesOf(entry);
    if (size.entries == 0 || size.bytes < bytes) return false;
    size.entries--;
    size.bytes -= bytes;
    return true;
}

void ActivityLogTable::use(const ActivityLogSize& changed)
{
    size = changed;
    const Locked lock(sizeMutex);
    shownSize = changed;
}

TbRc ActivityLogTable::open()
{
    TmTxn txn(HERE);
    ActivityLogSize stored;
    TbRc rc = readSize(txn, stored);
    if (!rc && !canBeRight(stored)) rc = countAnew(txn, stored);
    if (!rc) use(stored);
    return rc;
}

// ---- Adding --------------------------------------------------------------------------------------------------------

// Messages can arrive out of order. One that is at most this many seconds late gets the previous entry's date.
static constexpr std::int64_t disorderSeconds = 5;

// Whether enough of the database remains free for other work.
static bool leaveRoom(const std::vector<LogEntry>& entries)
{
    constexpr std::uint32_t neverUsed = 256, mostKept = 25'600; // in pages
    std::uint64_t bytes = 0;
    for (const LogEntry& entry : entries) bytes += bytesOf(entry);
    const std::uint64_t pages = lvmGetAllocatedPages(lvDb), needed = 2 * bytes / lvmPageSize; // pages may be half full
    return pages >= dbGetUsage().pagesInUse + needed + neverUsed + std::min<std::uint64_t>(pages / 20, mostKept);
}

static TbRc insertBehind(TmTxnDesc* txn, Date lastDate, std::uint16_t lastSequence, LogEntry& entry)
{
    if (entry.date != lastDate || lastSequence == tbLastOfSecond)
        return tbInsertDated(txn, activityLog, entry, &LogEntry::date);
    entry.sequence = static_cast<std::uint16_t>(lastSequence + 1);
    return activityLog.insert(txn, entry);
}

TbRc ActivityLogTable::add(std::vector<LogEntry>& entries)
try {
    if (!leaveRoom(entries)) return tbNoDbSpace;
    TmTxn txn(HERE);
    ActivityLogSize grown = size;
    Date date = lastDate;
    std::uint16_t sequence = lastSequence;
    for (LogEntry& entry : entries) {
        if (entry.date < date && secondsBetween(date, entry.date) <= disorderSeconds) entry.date = date;
        if (const TbRc rc = insertBehind(txn, date, sequence, entry)) return rc;
        date = entry.date;
        sequence = entry.sequence;
        grown.entries++;
        grown.bytes += bytesOf(entry);
    }
    if (const TbRc rc = writeSize(txn, grown)) return rc;
    if (txn.end() != tmOk) return tbNotAvailable;
    lastDate = date;
    lastSequence = sequence;
    use(grown);
    return tbOk;
} catch (const std::bad_alloc&) {
    return tbNoMemory;
}

// ---- Deleting ------------------------------------------------------------------------------------------------------

static constexpr unsigned rowsOfTxn = 200;
static constexpr std::uint64_t megabyte = 1024 * 1024;

ActivityLogTable::Limits ActivityLogTable::limitsNow()
{
    const ServerSettings settings = admGetSettings();
    const Date today = beginOfDay(localDate());
    Limits limits;
    limits.summary = addDays(today, -settings.summaryRetentionDays);
    if (settings.activityLogBySize)
        limits.megabytes = settings.activityLogRetention;
    else
        limits.log = addDays(today, -settings.activityLogRetention);
    if (settings.activityLogRetention == 0) limits = {{}, limits.summary}; // existing entries are kept
    return limits;
}

// Deletes the first rows of the table that exceed the limit, at most `rowsOfTxn`.
template <typename Row, typename IsTooMuch>
static TbRc deleteFirst(TmTxnDesc* txn, const Table<Row>& table, unsigned& count, IsTooMuch isTooMuch)
{
    TbRc rc;
    unsigned rows = 0;
    for (const Row& row : table.scan(txn, rc)) {
        if (rows == rowsOfTxn || !isTooMuch(row)) break;
        if (const TbRc failed = table.remove(txn, row)) return failed;
        rows++;
    }
    count += rows;
    return rc;
}

TbRc ActivityLogTable::deleteSome(const Limits& limits, unsigned& count)
{
    TmTxn txn(HERE);
    ActivityLogSize left = size;
    bool isRight = true;
    const auto isTooMuch = [&] { return left.bytes > limits.megabytes * megabyte; };
    TbRc rc = deleteFirst(txn, activityLog, count, [&](const LogEntry& entry) {
        if (entry.date >= limits.log && !isTooMuch()) return false;
        isRight = isRight && subtract(left, entry);
        return true;
    });
    if (!isRight || (count < rowsOfTxn && isTooMuch())) // the recorded size was too small or too large
        if (!rc) rc = countAnew(txn, left);
    if (!rc)
        rc = deleteFirst(txn, activitySummaries, count,
                         [&](const ActivitySummary& summary) { return summary.start < limits.summary; });
    if (rc || (count == 0 && left == size)) return rc;
    if ((rc = writeSize(txn, left)) != tbOk) return rc;
    if (txn.end() != tmOk) return tbNotAvailable;
    use(left);
    return tbOk;
}

void ActivityLogTable::tellBegin(const Limits& limits, const ActivityLogSize& before) const
{
    const std::uint64_t megabytes = before.bytes / megabyte;
    const Date oldest = std::max(limits.log, limits.summary); // a log limited by size has no date
    if (megabytes > limits.megabytes)
        outMsgf(ACT_LOG_SIZE_DELETE_STARTED, megabytes - limits.megabytes, megabytes, limits.megabytes);
    else
        outMsgf(ACT_LOG_DELETE_STARTED, fmtDateStr(oldest), fmtTimeStr(oldest));
}

bool ActivityLogTable::deleteOld()
{
    static constexpr std::uint64_t restNs = 3600 * std::uint64_t{1'000'000'000};
    const bool isDateRight = admCheckServerDate();
    const Limits limits = limitsNow();
    const bool isDue = isDeleting || limits != reached || size.bytes / megabyte > limits.megabytes;
    if (!isDue || (limits == failed && clockMonotonicNs() < restsUntilNs)) return false;
    const auto giveUp = [&](auto reason, const auto&... inserts) {
        outMsgf(reason, inserts...);
        failed = limits;
        restsUntilNs = clockMonotonicNs() + restNs;
        deleted = 0;
        return isDeleting = false;
    };
    if (!isDateRight) return giveUp(ADM_BAD_DATE, admBothDates());
    const ActivityLogSize before = size;
    unsigned count = 0;
    if (deleteSome(limits, count) != tbOk) return giveUp(ACT_LOG_DELETE_FAILED);
    if (deleted == 0 && count > 0) tellBegin(limits, before);
    deleted += count;
    isDeleting = count > 0;
    if (isDeleting) return true;
    if (deleted > 0) outMsgf(ACT_LOG_DELETE_COMPLETED, deleted);
    deleted = 0;
    reached = limits;
    return false;
}
