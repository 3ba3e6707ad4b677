/*
 * Holds one estimate at its beginning, tries a second beside it, cancels the first and finally
 * lets one finish, checking each time whether a result is kept.
 */
#include "admin/database/dbestimate.h"

#include "command/command.h"
#include "messages/db.h"
#include "platform/pointcontrol.h"
#include "process/process.h"
#include "support/server.h"

static AdmRc estimate()
{
    AdmCmdDesc cmd;
    cmd.administrator = "SERVER_CONSOLE";
    cmd.text = "ESTIMATE DBREORGSTATS";
    return admCommand(cmd);
}

TEST(ReorgEstimate, OneRunsAtATimeAndOnlyAWholeOneIsKept)
{
    TestServer server;
    pointHold("adm.estimate.begins");
    EXPECT_EQ(estimate(), RC_OK);
    EXPECT_TRUE(pointAwait("adm.estimate.begins"));
    EXPECT_EQ(estimate(), RC_INUSE);
    ProcInfo process;
    ASSERT_TRUE(procNextInfo(1, process));
    EXPECT_EQ(procCancelProcess(process.number), procOk);
    // The process was cancelled while held; now it goes on and ends as failed.
    pointsForget();
    EXPECT_TRUE(server.says(DBESTREORG_PROC_ENDED_WITH_FAILURES));
    EXPECT_FALSE(admGetReorgEstimate());

    // Repeated because the cancelled process may not be quite gone yet.
    EXPECT_TRUE(untilTrue([] { return estimate() == RC_OK; }));
    EXPECT_TRUE(server.says(DBESTREORG_PROC_ENDED));
    EXPECT_TRUE(admGetReorgEstimate());
}
