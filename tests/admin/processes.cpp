// The answers of commands that begin a process, with and without WAIT=YES.
#include "accounts/node.h"
#include "messages/admin.h"
#include "messages/bitfile.h"
#include "platform/pointcontrol.h"
#include "process/process.h"
#include "support/storagetest.h"

namespace
{
struct ProcessAnswers : StorageTest {
    ProcessAnswers() : StorageTest("SHREDDING MANUAL\nEXPINTERVAL 0\n")
    {
        run("DEFINE DEVCLASS FILES DEVTYPE=FILE DIRECTORY=. MAXCAPACITY=5M");
        run("DEFINE STGPOOL MORE FILES MAXSCRATCH=9");
        run("DEFINE STGPOOL COPIES FILES POOLTYPE=COPY MAXSCRATCH=9");
        run("UPDATE STGPOOL BACKUPPOOL NEXTSTGPOOL=MORE HIGHMIG=100");
        run("DEFINE VOLUME BACKUPPOOL one FORMATSIZE=2 WAIT=YES");
        storeFile();
        run("MOVE DATA one STGPOOL=MORE WAIT=YES");
        storeFile();
        run("DEFINE LOGVOLUME log2 FORMATSIZE=9 WAIT=YES");
    }
    ~ProcessAnswers() override { pointsForget(); }

    // Gives a command, and cancels its process at the very start.
    AdminReply cancel(const std::string& command, bool waits, std::string& number)
    {
        ProcInfo process;
        pointHold("proc.begins");
        EXPECT_TRUE(joe->give(command + (waits ? " WAIT=YES" : "")));
        AdminReply reply = waits ? AdminReply() : joe->answer();
        EXPECT_TRUE(pointAwait("proc.begins")) << command << "\n" << reply.text;
        EXPECT_TRUE(procNextInfo(1, process)) << command;
        EXPECT_EQ(procCancelProcess(process.number), procOk) << command;
        number = std::to_string(process.number);
        pointsForget();
        if (waits) reply = joe->answer();
        EXPECT_TRUE(endsProcess()) << command;
        return reply;
    }
};
} // namespace

static constexpr const char* commands[] = {
    "BACKUP DB DEVCLASS=FILES TYPE=FULL",
    "BACKUP STGPOOL BACKUPPOOL COPIES",
    "CONVERT ARCHIVE ANN",
    "DEFINE DBVOLUME db2 FORMATSIZE=5",
    "DEFINE VOLUME BACKUPPOOL two FORMATSIZE=2",
    "DELETE FILESPACE ANN *",
    "DELETE VOLUME one DISCARDDATA=YES",
    "ESTIMATE DBREORGSTATS",
    "EXPIRE INVENTORY",
    "EXTEND LOG 4",
    "GENERATE BACKUPSET ANN WEEKLY DEVCLASS=FILES TOC=NO",
    "MIGRATE STGPOOL BACKUPPOOL LOWMIG=0",
    "MOVE DATA one STGPOOL=MORE",
    "MOVE DRMEDIA * WHERESTATE=MOUNTABLE",
    "MOVE NODEDATA ANN FROMSTGPOOL=MORE",
    "PREPARE",
    "REPAIR BACKDEAC ANN",
    "RESTORE STGPOOL BACKUPPOOL",
    "SHRED DATA",
    "UPDATE ARCHIVE ANN",
};

TEST_F(ProcessAnswers, TellTheFailureToWhoWaitsAndTheNumberToOthers)
{
    for (const std::string command : commands) {
        std::string number;
        EXPECT_NE(cancel(command, true, number).rc, RC_OK) << command;
        const AdminReply begun = cancel(command, false, number);
        EXPECT_EQ(begun.rc, RC_OK) << command << "\n" << begun.text;
        EXPECT_NE(begun.text.find("process " + number), std::string::npos) << command << "\n" << begun.text;
    }
}

TEST_F(ProcessAnswers, TellTheNumberWhenNobodyCanWait)
{
    for (const std::string command :
         {"AUDIT ARCHDESCRIPTIONS ANN", "AUDIT RECLAIM FORCEREANALYSIS=RESET", "AUDIT VOLUME one",
          "CLEANUP BACKUPGROUPS", "MOVE MEDIA * STGPOOL=MORE", "RECREATE BITVECTORS", "REPAIR EXPIRATION * TYPE=BACKUP",
          "REPAIR STGVOLS", "UNDO ARCHCONVERSION ANN", "VALIDATE AGGREGATES"}) {
        std::string number;
        const AdminReply begun = cancel(command, false, number);
        EXPECT_NE(begun.text.find("process " + number), std::string::npos) << command << "\n" << begun.text;
    }
}

// A command with WAIT=YES waits for a process that already does the same work.
TEST_F(ProcessAnswers, WithWaitComeWhenAnotherProcessHasDoneTheWork)
{
    for (const std::string command :
         {"BACKUP DB DEVCLASS=FILES TYPE=FULL", "EXPIRE INVENTORY", "MIGRATE STGPOOL BACKUPPOOL LOWMIG=0"}) {
        pointHold("proc.begins");
        run(command);
        EXPECT_TRUE(joe->give(command + " WAIT=YES"));
        std::this_thread::sleep_for(std::chrono::milliseconds(300));
        pointsForget();
        const AdminReply reply = joe->answer();
        EXPECT_TRUE(reply.rc == RC_OK || reply.rc == RC_NOTFOUND) << command << "\n" << reply.text;
    }
}

TEST_F(ProcessAnswers, BeginNoMigrationAgainThatHasMovedNothing)
{
    storeFile(1'500'000);
    server.forget();
    run("UPDATE STGPOOL BACKUPPOOL HIGHMIG=50 LOWMIG=0 MIGDELAY=5 MIGCONTINUE=NO");
    EXPECT_TRUE(server.says(BF_MIGRPOOL_DELAY_START));
    pkDelayThread(500);
    EXPECT_EQ(server.count(BF_MIGRPOOL_STARTED), 1u);
    run("UPDATE STGPOOL BACKUPPOOL MIGCONTINUE=YES");
    EXPECT_TRUE(server.says(BF_MIGRPOOL_ENDED, 2));
    EXPECT_EQ(valueOf("SELECT SUM(NUM_FILES) FROM OCCUPANCY WHERE STGPOOL_NAME='BACKUPPOOL'"), "");
}

TEST_F(ProcessAnswers, BeginNoMigrationForEachFileThatFindsNoRoom)
{
    storeFile(1'500'000);
    server.forget();
    run("UPDATE STGPOOL BACKUPPOOL HIGHMIG=90 LOWMIG=0 MIGDELAY=5 MIGCONTINUE=NO");
    storeFile(1'000'000); // goes to the next pool
    EXPECT_TRUE(server.says(BF_MIGRPOOL_DELAY_START));
    pkDelayThread(500);
    storeFile(1'000'000);
    pkDelayThread(500);
    EXPECT_EQ(server.count(BF_MIGRPOOL_STARTED), 1u);
}

TEST_F(ProcessAnswers, BeginTheNextMigrationAlthoughTheFilesOfTheLastOneWereDeleted)
{
    run("UPDATE STGPOOL BACKUPPOOL HIGHMIG=50 LOWMIG=1");
    server.forget();
    pointHold("proc.begins");
    storeFile(1'500'000);
    EXPECT_TRUE(pointAwait("proc.begins"));
    run("DELETE OBJECT " + valueOf("SELECT MAX(OBJECT_ID) FROM BACKUPS"));
    pointsForget();
    EXPECT_TRUE(endsProcess());
    storeFile(1'500'000);
    EXPECT_TRUE(server.says(BF_MIGRPOOL_STARTED, 2));
}

TEST_F(ProcessAnswers, NameTheProcessThatWasStoppedForOtherWork)
{
    addNode("BOB");
    run("UPDATE STGPOOL COPIES COLLOCATE=NODE");
    pointHold("proc.begins");
    EXPECT_TRUE(joe->give("BACKUP STGPOOL BACKUPPOOL COPIES MAXPROCESS=2 WAIT=YES"));
    EXPECT_TRUE(pointAwait("proc.begins", 2));
    ProcInfo process;
    EXPECT_TRUE(procNextInfo(1, process));
    EXPECT_EQ(procInterruptProcess(process.number), procOk);
    pointsForget();
    const AdminReply reply = joe->answer();
    EXPECT_EQ(reply.rc, RC_ERROR);
    EXPECT_NE(reply.text.find(process.name + " process " + std::to_string(process.number) + " was stopped"),
              std::string::npos)
        << reply.text;
}

TEST_F(ProcessAnswers, MoveNodesSideBySideWhenTheyShareNoVolume)
{
    addNode("BOB");
    run("MOVE DATA one STGPOOL=MORE WAIT=YES");
    pointHold("proc.begins");
    run("MOVE NODEDATA ANN FROMSTGPOOL=MORE");
    EXPECT_TRUE(joe->run("MOVE NODEDATA ANN,BOB FROMSTGPOOL=MORE").says(ADM_MOVENODE_INPROG));
    run("MOVE NODEDATA BOB FROMSTGPOOL=MORE");
    pointsForget();
    EXPECT_TRUE(endsProcess());
}
