// The activity log and the activity summary as SQL tables.
#include "accounts/tables.h"
#include "admin/sqlcatalog.h"
#include "admin/sqltables.h"

namespace
{
// Reads the log, but leaves out entries that are written during the query.
class LogReader final : public SqlReader<LogEntry>
{
public:
    // Only binds the table to the transaction. The time limit is set by reset, which must come
    // before the first next.
    explicit LogReader(TmTxnDesc* txn) : entries(txn, activityLog) {}
    int reset(const SqlFrom& from) override
    {
        // Taken anew for each scan and before the table is positioned, so that entries written
        // from here on count as new. With a start at 10:00, an entry of 10:01 read at 10:02 is
        // left out, while one dated 11:00 lies in the future and is kept as an old one.
        begun = localDate();
        return entries.reset(from);
    }
    int next(const LogEntry*& row) override
    {
        // Skips entries without text and those written since the start. Each nonzero result, the
        // end of the table included, leaves the loop at once, so the condition below looks only at
        // a row that was really read.
        do
            if (const int rc = entries.next(row)) return rc;
        while (row->text.empty() || cameSince(*row));
        return sqlOk;
    }

private:
    // Entries after the current time are old ones, from before the clock was set back.
    bool cameSince(const LogEntry& entry) const { return entry.date > begun && entry.date <= localDate(); }

    SqlTableReader<LogEntry> entries;
    Date begun{};
};
} // namespace

static std::optional<SqlOrdinal> severity(const LogEntry& entry)
{
    static constexpr std::string_view letters = "IWESD";
    constexpr std::size_t place = 7;
    const std::string& text = entry.text;
    // The letter stands at index 7, after a three-letter prefix and four more characters. The
    // length is checked first, so the access below stays inside the text. Entries without such a
    // prefix have no severity and give null.
    if (text.size() <= place || !(text.starts_with("KVQ") || text.starts_with("KVJ"))) return std::nullopt;
    const std::size_t found = letters.find(text[place]);
    return found == std::string_view::npos ? std::nullopt : std::optional(SqlOrdinal{static_cast<int>(found)});
}

static SqlOrdinal success(const ActivitySummary& summary)
{
    constexpr int no = 0, yes = 1, uncertain = 2;
    // The missing value must be tested first, since an empty optional may not be read. The sense
    // is turned round: failed gives 0, not failed gives 1, and not recorded gives 2.
    return {!summary.hasFailed ? uncertain : *summary.hasFailed ? no : yes};
}

// For reclamation and MOVE DATA, commWaitSeconds holds the number of offsite volumes instead of a waiting time.
template <bool wanted> static std::optional<std::uint32_t> commWaitOrVolumes(const ActivitySummary& summary)
{
    // The two instances share this test and split the field between two columns, so that in each
    // row exactly one of them is null. RECLAMATION with a stored 3 shows null in COMM_WAIT and 3
    // in NUM_OFFSITE_VOLS; for an activity not named here it is the other way round. A further
    // activity that stores volumes must be added here.
    const bool moves = summary.activity == "OFFSITE RECLAMATION" || summary.activity == "RECLAMATION" ||
                       summary.activity == "MOVE DATA";
    return moves == wanted ? std::optional(summary.commWaitSeconds) : std::nullopt;
}

int sqlDeclareActivityLog(SqlDb& db)
{
    // Static, so that the description outlives this call. The rows come from a factory that makes
    // a new LogReader for the transaction it is given, so each reader has a start time of its own.
    static const SqlRecords<LogEntry> log{
        "ACTLOG",
        [](TmTxnDesc* txn) { return std::make_unique<LogReader>(txn); },
        {{"DATE_TIME", &LogEntry::date},
         {"MSGNO", &LogEntry::number},
         {"SEVERITY", severity},
         {"MESSAGE", &LogEntry::text},
         {"ORIGINATOR", [](const LogEntry& entry) { return entry.origin == LogOrigin::server ? "SERVER" : "CLIENT"; }},
         {"NODENAME", &LogEntry::node},
         {"OWNERNAME", &LogEntry::owner},
         {"SCHEDNAME", &LogEntry::schedule},
         {"DOMAINNAME", &LogEntry::domain},
         {"SESSID", &LogEntry::peerSession},
         {"SERVERNAME", &LogEntry::server},
         {"SESSION", &LogEntry::session},
         {"PROCESS", &LogEntry::process}}};
    using Summary = ActivitySummary;
    // This one names its table directly instead of a factory, as no rows have to be left out. Only
    // the columns with a function are computed; the others point at fields of the row.
    static const SqlRecords<Summary> summaries{"SUMMARY",
                                               activitySummaries,
                                               {{"START_TIME", &Summary::start},
                                                {"END_TIME", &Summary::end},
                                                {"ACTIVITY", &Summary::activity},
                                                {"NUMBER", &Summary::number},
                                                {"ENTITY", &Summary::entity},
                                                {"COMMMETH", &Summary::method},
                                                {"ADDRESS", &Summary::address},
                                                {"SCHEDULE_NAME", &Summary::schedule},
                                                {"EXAMINED", &Summary::examined},
                                                {"AFFECTED", &Summary::affected},
                                                {"FAILED", &Summary::failed},
                                                {"BYTES", &Summary::bytes},
                                                {"IDLE", &Summary::idleSeconds},
                                                {"MEDIAW", &Summary::mediaWaitSeconds},
                                                {"PROCESSES", &Summary::processes},
                                                {"SUCCESSFUL", success},
                                                {"VOLUME_NAME", &Summary::volume},
                                                {"DRIVE_NAME", &Summary::drive},
                                                {"LIBRARY_NAME", &Summary::library},
                                                {"LAST_USE", &Summary::lastUse},
                                                {"COMM_WAIT", commWaitOrVolumes<false>},
                                                {"NUM_OFFSITE_VOLS", commWaitOrVolumes<true>}}};
    return sqlDeclareAll(db, log, summaries);
}
