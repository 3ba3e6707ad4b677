// Summaries of a client's sessions after their end.
#include "node/summary.h"

#include "accounts/accounts.h"
#include "accounts/accountsfixture.h"
#include "accounts/node.h"
#include "kernel/options.h"
#include "kernel/paths.h"
#include "platform/clock.h"
#include "platform/file.h"
#include "session/smaffinity.h"
#include "support/commit.h"

namespace
{
// A node session that is in an affinity cluster from its construction on. With affinity 0 it gets
// a new id and so begins a run of its own. With the affinityId of another session it joins that
// session's run, where the counts of both are added up.
struct ClientSession : SmSession {
    explicit ClientSession(std::uint32_t number, std::uint16_t affinity = 0) : SmSession(number)
    {
        id = "ANN";
        nodeId = 1;
        kind = SessionKind::node;
        methodName = "Tcp/Ip";
        peer = {"10.0.0.7", "1502"};
        // With this function set, a session that ends without a report of its own writes no row;
        // its counts stay with the run.
        funcMap.set(canUserId);
        affinityId = affinity;
        if (!affinity) {
            EXPECT_EQ(smNewAffinityId(*this), 0);
        }
        EXPECT_EQ(smAddSessionToAffinityCluster(*this), TermReason::none);
    }
    // After end() this leaves the cluster a second time, so smLeaveAffinityCluster must accept a
    // session that has already left.
    ~ClientSession() { smLeaveAffinityCluster(*this); }

    // The summary is written while the session is still a member of its cluster, because the row
    // is made from the counts of the whole run.
    void end()
    {
        nodeWriteSessionSummary(*this);
        smLeaveAffinityCluster(*this);
    }
};

class SessionSummary : public Administration
{
protected:
    SessionSummary()
    {
        // One test switches this option off, so it is set again for each test.
        options.activitySummary = true;
        EXPECT_EQ(commit([](TmTxnDesc* txn) { return admRegisterNode(txn, {.name = "ANN"}); }), admOk);
    }

    // Each row has the activity, node, examined/affected/failed, bytes, sessions and result.
    static std::vector<std::string> rows()
    {
        std::vector<std::string> found;
        TmTxn txn(HERE);
        TbRc rc;
        for (const ActivitySummary& row : activitySummaries.scan(txn, rc)) {
            EXPECT_EQ(row.method + " " + row.address, "Tcp/Ip 10.0.0.7:1502");
            // A result that is not set shows as 99, which keeps it apart from a result of 0.
            found.push_back(row.activity + " " + row.entity + " " + std::to_string(row.examined) + "/" +
                            std::to_string(row.affected) + "/" + std::to_string(row.failed) + " " +
                            std::to_string(row.bytes) + " " + std::to_string(row.processes) + " " +
                            std::to_string(row.hasFailed.value_or(99)));
        }
        EXPECT_EQ(rc, tbOk);
        return found;
    }
};
using Rows = std::vector<std::string>;
} // namespace

// The worker gives no report, so its end writes nothing. The row of the reporter takes 40 and 4
// from the report, the one failure from the worker, 1000 + 500 = 1500 bytes from both, 2 sessions,
// and 8 from the schedule.
TEST_F(SessionSummary, OneSessionSpeaksForAllOfARun)
{
    ClientSession reporter(1), worker(2, reporter.affinityId);
    worker.backup = {.in = 3, .failedIn = 1, .bytesIn = 1000};
    worker.bytesReceived = 1100;
    worker.end();
    EXPECT_EQ(rows(), Rows{});
    reporter.backup = {.in = 1, .bytesIn = 500};
    reporter.bytesReceived = 600;
    reporter.reports.backup = {.isGiven = true, .examined = 40, .affected = 4};
    reporter.schedule = "NIGHTLY";
    reporter.scheduleRc = 8;
    reporter.end();
    EXPECT_EQ(rows(), Rows{"BACKUP ANN 40/4/1 1500 2 8"});
    // The node's own record also covers the run: 1100 + 600 bytes.
    EXPECT_EQ(nodeDirectory.find("ANN")->lastBytesReceived, 1700u);
    EXPECT_EQ(nodeDirectory.find("ANN")->lastMethod, "Tcp/Ip");
}

TEST_F(SessionSummary, WhatNobodyReportedWaitsForALaterSession)
{
    ClientSession silent(1);
    const std::uint16_t run = silent.affinityId;
    silent.archive = {.in = 2, .bytesIn = 700};
    silent.end();
    EXPECT_EQ(rows(), Rows{});
    // No session is in the cluster at this point, yet the run keeps the 700 bytes of the silent
    // one. Joining by the same number brings them into this session's row, which therefore counts
    // two sessions.
    ClientSession reporter(2, run);
    reporter.reports.archive = {.isGiven = true, .examined = 2, .affected = 2};
    // A report with no counts, for an activity that moved no data, gives no row.
    reporter.reports.restore.isGiven = true;
    reporter.end();
    EXPECT_EQ(rows(), Rows{"ARCHIVE ANN 2/2/0 700 2 0"});
    ClientSession next(3, run);
    next.reports.archive.isGiven = true;
    next.end();
    EXPECT_EQ(rows().size(), 1u) << "what was written is not counted again";

    ClientSession last(4);
    last.backup = {.in = 3, .bytesIn = 900};
    last.end();
    clockJump(3601); // the run is over after an hour without use
    // Removing the stale cluster writes what was left in it. Without a report nothing is known as
    // examined, so the row has 0 there and the 3 received objects as affected.
    smDeleteStaleAffinityClusters();
    clockJump(-3601);
    EXPECT_EQ(rows(), (Rows{"ARCHIVE ANN 2/2/0 700 2 0", "BACKUP ANN 0/3/0 900 1 0"}));
}

// The old client gets its row at its own end. The other two share a run and never report, so the
// row comes when the last one is severed: 3 + 2 objects, 1000 + 500 bytes, 2 sessions and result
// 1.
TEST_F(SessionSummary, TheServerTellsWhatNoClientCanReport)
{
    ClientSession old(1);
    old.funcMap.set(canUserId, false); // without this function the server uses its own counts
    old.archive = {.in = 2, .bytesIn = 700};
    old.end();
    ClientSession first(2), last(3, first.affinityId);
    first.backup = {.in = 3, .bytesIn = 1000};
    first.end();
    last.backup = {.in = 2, .bytesIn = 500};
    last.termReason = TermReason::severed;
    last.end();
    EXPECT_EQ(rows(), (Rows{"ARCHIVE ANN 0/2/0 700 1 0", "BACKUP ANN 0/5/0 1500 2 1"}));
}

TEST_F(SessionSummary, ClientsThatLeaveAfterARefusalHaveFailed)
{
    for (const TermReason end : {TermReason::severed, TermReason::none}) { // none: the client has signed off
        ClientSession refused(1), reader(2);
        refused.archive = {.refused = 1};
        refused.termReason = reader.termReason = end;
        refused.end();
        reader.end();
    }
    // The loop runs twice, but one row is expected in all. It has result 1 although nothing was
    // stored, and the reader, which was refused nothing, adds no row.
    EXPECT_EQ(rows(), Rows{"ARCHIVE ANN 0/0/0 0 1 1"});
}

// An application type of 3, an agent name, a sign-on as another node or space-managed data each
// make a session write its row at its end, without a report. Space management has examined equal
// to affected, and the idle timeout shows as result 3.
TEST_F(SessionSummary, SomeSessionsSpeakForThemselves)
{
    ClientSession program(1), agent(2), proxy(3), space(4);
    program.applType = 3;
    agent.agentName = "AGENT";
    proxy.signedOnAs = "BOB";
    for (ClientSession* const session : {&program, &agent, &proxy}) {
        session->archive = {.out = 5, .bytesOut = 50};
        session->end();
    }
    space.spaceManaged = {.in = 6, .out = 7, .bytesIn = 60, .bytesOut = 70};
    space.termReason = TermReason::idleTimeout;
    space.end();
    EXPECT_EQ(rows(), (Rows{"RETRIEVE ANN 0/5/0 50 1 0", "RETRIEVE ANN 0/5/0 50 1 0", "RETRIEVE ANN (BOB) 0/5/0 50 1 0",
                            "HSM-MIGRATE ANN 6/6/0 60 1 3", "RECALL ANN 7/7/0 70 1 3"}));

    options.activitySummary = false;
    ClientSession unseen(5);
    // The same type gave a row above, so only the option can be what keeps this one out.
    unseen.applType = 3;
    unseen.backup = {.in = 1, .bytesIn = 1};
    unseen.end();
    EXPECT_EQ(rows().size(), 5u);
}

TEST_F(SessionSummary, AccountingHasALineForEach)
{
    ASSERT_EQ(commit([](TmTxnDesc* txn) {
                  ServerSettings settings;
                  if (const AdmAnswer answer = admGetSettingsForChange(txn, settings)) return answer;
                  settings.accounting = true;
                  return admChangeSettings(txn, settings);
              }),
              admOk);
    ClientSession session(1);
    // A comma or a line end in a name would break the record apart, so each becomes an underscore:
    // root__1.
    session.owner = "root,\n1";
    session.platform = "Linux";
    // Amounts are rounded to the nearest unit: 1536 bytes give 2 KB and 1535 give 1, while 1499 ms
    // give 1 second and 1500 give 2. Sent and received bytes are added first, 1024 + 2048 = 3 KB.
    session.backup = {.in = 2, .out = 1, .bytesIn = 1536, .bytesOut = 1535};
    session.idleWaitMs = 1499;
    session.commWaitMs = 1500;
    session.bytesSent = 1024;
    session.bytesReceived = 2048;
    session.end();
    ClientSession next(2);
    next.end();

    std::string content;
    ASSERT_EQ(fileReadAll(psGetAccountingFileName(), content), 0);
    EXPECT_EQ(std::count(content.begin(), content.end(), '\n'), 2);
    const std::string first = content.substr(0, content.find('\n'));
    EXPECT_EQ(std::count(first.begin(), first.end(), ','), 30);
    EXPECT_NE(first.find(",ANN,root__1,Linux,0,Tcp/Ip,1,0,0,0,0,2,2,1,1,3,"), std::string::npos) << first;
    EXPECT_NE(first.find(",1,2,0,4,0,0,0,0,"), std::string::npos) << first;
    // The file gets a line for each session and would keep them for a later run, whose count of
    // two lines would then be wrong.
    EXPECT_EQ(fileRemove(psGetAccountingFileName()), 0);
}
