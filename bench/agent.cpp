// Rows that a storage agent writes and reads in its server's database, compared with the same work in a server. A trip
// is one request and its answer on an open session. Inserts cost less than a trip, since many are sent together.
#include <cstdio>

#include "bench.h"
#include "buildfolder.h"
#include "db/table.h"
#include "lanfree/dbsession.h"
#include "output/repository.h"
#include "session/verbs/verbs.h"
#include "support/agent.h"
#include "support/engine.h"

namespace
{
struct StoredFile {
    std::uint32_t node = 0, id = 0;
    std::string name{};
    std::uint64_t size = 0;
};
} // namespace
static const Table<StoredFile> files{
    "Bench.Files", 2, {&StoredFile::node, &StoredFile::id, &StoredFile::name, &StoredFile::size}};

// Each run stands for 20,000 rows, that is 40 transactions of 500 inserts.
static constexpr std::uint32_t total = 20'000, inTxn = 500;
static constexpr int runs = 5;

static void demand(bool isGood)
{
    if (!isGood) std::abort();
}

// These are seconds for one row, except shortTxn, which covers a whole transaction. The insert
// time includes atEnd, so subtract atEnd to get the insert alone.
struct SecondsARow {
    double insert = 0, fetch = 0, scan = 0;
    double atEnd = 0;    // time of the commit, divided by the transaction's inserts
    double shortTxn = 0; // a transaction that reads one row
};

// This works on whichever database the process has open, so main can call it once for the agent
// and once for the local engine. The table must exist and be empty of these keys, as an insert
// that does not return tbOk aborts.
static SecondsARow measure()
{
    SecondsARow seconds;
    std::uint32_t inserted = 0;
    const std::string name(40, 'f');
    std::vector<double> ends;
    // The work runs 200 times and stores 100,000 rows in all. The median is that of a transaction,
    // not of a run of 20,000 rows.
    seconds.insert = medianSeconds(runs * total / inTxn, [&] {
        TmTxn txn(HERE);
        // The counter goes on across transactions and gives unique keys: row 45,000 becomes node
        // 2, id 5,000.
        for (std::uint32_t i = 0; i < inTxn; i++, inserted++)
            demand(files.insert(txn, {inserted / total, inserted % total, name, i}) == tbOk);
        // With a single run, the median is simply the time of this commit. It is measured inside
        // the outer timing and so counts in both values.
        ends.push_back(medianSeconds(1, [&] { demand(txn.end() == tmOk); }));
    });
    seconds.insert /= inTxn;
    seconds.atEnd = median(ends) / inTxn;
    // The last node, 4, has all its 20,000 rows by now, which the reads below rely on.
    constexpr std::uint32_t node = runs - 1;
    constexpr std::uint32_t shortTxns = 2000;
    seconds.shortTxn = medianSeconds(runs,
                                     [&] {
                                         for (std::uint32_t i = 0; i < shortTxns; i++) {
                                             TmTxn txn(HERE);
                                             // Only the key is filled in before the fetch.
                                             StoredFile file{node, i};
                                             demand(files.fetch(txn, file) == tbOk && txn.end() == tmOk);
                                         }
                                     }) /
                       shortTxns;
    TmTxn txn(HERE);
    seconds.fetch = medianSeconds(runs, [&] {
        for (std::uint32_t i = 0; i < total; i++) {
            // 7919 shares no factor with 20,000, so the ids 0, 7919, 15838, 3757 and so on reach
            // each row exactly once, in scattered order. The largest product, about 158 million,
            // fits 32 bits.
            StoredFile file{node, i * 7919 % total};
            demand(files.fetch(txn, file) == tbOk);
        }
    });
    seconds.scan = medianSeconds(runs, [&] {
        TbRc rc;
        std::uint32_t count = 0;
        // Looking at each name makes the loop use the row, and the count then proves that no row
        // of the node was left out. The result code is checked after the loop, when the scan is
        // over.
        for (const StoredFile& file : files.scan(txn, rc, node)) count += !file.name.empty();
        demand(rc == tbOk && count == total);
    });
    for (double* each : {&seconds.fetch, &seconds.scan}) *each /= total;
    return seconds;
}

static double measureTrip()
{
    DbExchange exchange;
    VerbBuilder ping(VB_Ping);
    return medianSeconds(runs,
                         [&] {
                             for (std::uint32_t i = 0; i < total; i++)
                                 demand(static_cast<bool>(exchange.ask(ping, VB_Ping)));
                         }) /
           total;
}

// The times are inverted into rates. With 20 microseconds through the agent and 5 locally, it
// prints 50,000 and 200,000 rows a second and the ratio 0.25.
static void print(const char* what, double agent, double local)
{
    std::printf("rows %-9s %9.0f/s through the agent, %9.0f/s in the own database, ratio %.2f\n", what, 1 / agent,
                1 / local, local / agent);
}

int main(int count, char** words)
{
    if (!outLoadMessages(KORB_BUILD_FOLDER "/generated/qvtameng.txt").empty()) return 1;
    pkInitThreads();
    // The same program can also play the server, depending on its words, and must then return
    // before it measures anything.
    if (TestAgent::isServer(count, words)) return TestAgent::serve(words);
    SecondsARow agent, local;
    double trip;
    {
        // The inner block takes the agent down before an engine is opened in this same process.
        const TestAgent connected;
        trip = measureTrip();
        agent = measure();
    }
    {
        const TestEngine engine({1, 1, 65, 129});
        TmTxn txn(HERE);
        // The local database starts without the table, so it is created and committed before the
        // rows are measured.
        demand(tbCreate(txn, files.name, files.counts) == tbOk && txn.end() == tmOk);
        local = measure();
    }
    print("inserted", agent.insert, local.insert);
    print("fetched", agent.fetch, local.fetch);
    print("scanned", agent.scan, local.scan);
    std::printf("a trip takes %.1f microseconds; a transaction that reads one row lasts %.1f trips\n", trip * 1e6,
                agent.shortTxn / trip);
    const auto printInsert = [trip](const char* where, const SecondsARow& seconds) {
        std::printf("an insert %s takes %.2f microseconds, %.3f trips, and %.2f more at the end of its transaction\n",
                    where, (seconds.insert - seconds.atEnd) * 1e6, (seconds.insert - seconds.atEnd) / trip,
                    seconds.atEnd * 1e6);
    };
    printInsert("through the agent", agent);
    printInsert("in the own database", local);
    return 0;
}
