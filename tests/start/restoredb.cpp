// BACKUP DB on a server, and the start mode RESTORE DB.
#include "start/restoredb.h"

#include <set>
#include <thread>

#include "accounts/node.h"
#include "command/command.h"
#include "db/db.h"
#include "db/ic.h"
#include "db/icvolhist.h"
#include "inventory/imfs.h"
#include "kernel/options.h"
#include "messages/log.h"
#include "messages/schedule.h"
#include "messages/storage.h"
#include "platform/clock.h"
#include "platform/file.h"
#include "platform/filefaults.h"
#include "platform/pointcontrol.h"
#include "process/process.h"
#include "schedule/cstables.h"
#include "start/engine.h"
#include "support/startmodes.h"
#include "support/virtuallibrary.h"

namespace
{
// Adds BACKUP DB and RESTORE DB to the start mode fixture. Tests back up a running server, halt
// it, damage or lose files, restore in a start mode and look at what the next server knows.
class RestoreDb : public StartModes
{
protected:
    template <typename... I>
    void backUp(const std::string& type, Message<I...> complete, const std::string& devClass = "FILES")
    {
        // The command only starts the backup, so the completion message is awaited. The messages
        // are then forgotten, lest a later wait be met by an old one, and the process must be gone
        // before the caller halts or lists volumes.
        run("BACKUP DB DEVCLASS=" + devClass + " TYPE=" + type);
        EXPECT_TRUE(server.says(complete));
        server.forget();
        awaitProcesses();
    }
    static void awaitProcesses()
    {
        // Polls until a search from number 1 finds no process at all, so a test that holds some
        // process at a point must not call this.
        EXPECT_TRUE(untilTrue([] {
            ProcInfo process;
            return !procNextInfo(1, process);
        }));
    }
    // Puts RESTORE DB before the given words. Returns 0 for success and 1 for a refusal; with a
    // point named in end the run is cut off there and gives -1.
    int restore(std::vector<std::string> words = {}, const char* end = nullptr)
    {
        words.insert(words.begin(), {"RESTORE", "DB"});
        return start(runRestoreDb, words, end);
    }
};

void storeMuch(std::uint32_t time = 1'000'000'000, std::uint32_t rows = 2000) // by default more than a volume holds
{
    // All rows go into one transaction: 2000 rows with a location of 1000 bytes are at least 2 MB.
    // The sequence starts at 0 in each call, so tests that call this repeatedly pass another time.
    TmTxn txn(HERE);
    VolHistRow entry;
    entry.time = time;
    entry.type = VolHistType::stgNew;
    entry.volume = "a volume"; // without a device class, as a library manager notes it
    entry.location = std::string(1000, 'x');
    for (entry.sequence = 0; entry.sequence < rows; entry.sequence++) ASSERT_EQ(icInsertVolHist(txn, entry), tbOk);
    ASSERT_EQ(txn.end(), tmOk);
}

bool isInHistory(const std::string& volume)
{
    // A failed lookup also counts as not in the history.
    TmTxn txn(HERE);
    bool isUsed = false;
    return icIsVolumeUsed(txn, volume, isUsed) == tbOk && isUsed;
}
} // namespace

// Each server tells by it which volumes are its own.
TEST_F(RestoreDb, DatabasesOfTheSameSecondHaveIdsOfTheirOwn)
{
    server.halt();
    std::set<std::uint32_t> ids;
    // Formatting is quick, so several rounds can fall into one second. An id that is already in
    // the set makes the work return 1 and the expectation fail.
    for (int i = 0; i < 4; i++) {
        formatAnew();
        EXPECT_EQ(server.workInDatabase([&] { return ids.insert(dbGetInstallId()).second ? 0 : 1; }), 0);
    }
}

TEST_F(RestoreDb, ReadsTapesOfWhichOnlyTheConfigurationFileTells)
{
    // No slots and no ports: tapes are moved by hand, here by the test itself.
    const TestLibrary library{{.slots = 0, .ports = 0}};
    library.add("drive0", "A");
    run("DEFINE LIBRARY HAND");
    run("DEFINE DRIVE HAND D1");
    run("DEFINE PATH SERVER1 D1 SRCTYPE=SERVER DESTTYPE=DRIVE LIBRARY=HAND DEVICE=" + library.drive(0));
    run("DEFINE DEVCLASS TAPES DEVTYPE=LTO LIBRARY=HAND MOUNTWAIT=1");
    addNode("ANN");
    storeMuch();
    backUp("FULL VOLUMENAMES=DBTAPE", IC_FULL_BACKUP_COMPLETE, "TAPES");
    server.halt();
    library.carry("A", "drive0", ""); // by now the drive has ejected the tape
    library.carry("A", "", "drive0");
    // The fresh database knows neither library, drive nor device class, so the restore must take
    // them from the configuration file before it can mount the tape.
    formatAnew();
    EXPECT_EQ(restore({"TODATE=TODAY"}), 0) << told;
    server.start();
    EXPECT_TRUE(has("ANN"));
}

TEST_F(RestoreDb, BringsTheServerBackOnAnEmptyMachine)
{
    addNode("ANN");
    storeMuch();
    backUp("FULL", IC_FULL_BACKUP_COMPLETE);
    // ANN is in the full backup, BOB only in the incremental one, and CAROL in neither. Which
    // nodes come back shows how far a restore went.
    addNode("BOB");
    backUp("INCREMENTAL", IC_INCR_BACKUP_COMPLETE);
    addNode("CAROL");
    server.halt();
    std::uint32_t installId = 0;
    EXPECT_EQ(server.workInDatabase([&] {
        installId = dbGetInstallId();
        return 0;
    }),
              0);
    // Without any database files the restore refuses; FORMAT has to create them first.
    lose({"db", "log", "zoruzev.dsk", "zoruzev.dsk.copy"});
    EXPECT_EQ(restore({"TODATE=TODAY"}), 1);
    EXPECT_TRUE(says("KVQ8040E")) << told;
    ASSERT_EQ(start(runFormat, {"FORMAT", "1", "log=13", "1", "db=65"}), 0) << told;

    std::vector<std::string> names;
    ASSERT_EQ(folderList(volumes, names), 0);
    // The test needs damaged names[1], an intact names[2] after it, and the incremental backup as
    // the last name.
    ASSERT_GE(names.size(), 4u);
    spoil(volumes + "/" + names[1], 300'000);
    EXPECT_EQ(restore({"TODATE=TODAY"}), 1);
    // The message must name the damaged volume and not the one after it.
    EXPECT_TRUE(says("KVQ1366E Volume " + volumes + "/" + names[1])) << told;
    EXPECT_FALSE(says("KVQ1366E Volume " + volumes + "/" + names[2])) << told;
    // Spoiling the same place a second time undoes the damage, so from here on only the absence of
    // the volume is tested.
    spoil(volumes + "/" + names[1], 300'000);
    ASSERT_EQ(fileRename(volumes + "/" + names[1], volumes + "/away"), 0);
    EXPECT_EQ(restore({"TODATE=TODAY"}), 1);
    EXPECT_TRUE(says(names[1])) << told;
    // Opening the database returns 0, so the missing volume was noticed before the first page was
    // replaced.
    EXPECT_EQ(server.workInDatabase([] { return 0; }), 0) << "nothing was overwritten";
    ASSERT_EQ(fileRename(volumes + "/away", volumes + "/" + names[1]), 0);

    // A restore cut off among the pages or in the log leaves a database that does not open. The
    // next restore must not depend on it and starts over from the backups.
    for (const char* const end : {"restore.pages", "restore.log"}) {
        EXPECT_EQ(restore({"TODATE=TODAY"}, end), -1);
        EXPECT_NE(server.workInDatabase([] { return 0; }), 0) << "half of it";
    }
    // In POSIX notation NZST-12 is twelve hours ahead of UTC, so the restore can see another
    // calendar day than the server that made the backup. TODAY must still include it.
    setenv("TZ", "NZST-12", 1);
    EXPECT_EQ(restore({"TODATE=TODAY"}), 0) << told;
    unsetenv("TZ");
    // The comparison is the result of the work: 0 means that the restored database has kept the id
    // from before the loss.
    EXPECT_EQ(server.workInDatabase([=] { return dbGetInstallId() != installId; }), 0) << "its volumes know it by that";
    server.start();
    EXPECT_TRUE(has("ANN") && has("BOB") && !has("CAROL"));
    EXPECT_TRUE(isInHistory(volumes + "/" + names.back())) << "the backup that was restored";
    EXPECT_TRUE(says("KVQ4652I")) << "the older files of the history stay";
    backUp("FULL", IC_FULL_BACKUP_COMPLETE);
    server.halt();

    // With no history left, the device class and all volumes have to be given by hand.
    lose({"history"});
    std::string all;
    // The names were listed before the last full backup, so they hold just the first full backup
    // and its incremental one. The result is one word such as VOLUMENAMES=a,b,c.
    for (const std::string& name : names) all += (all.empty() ? "VOLUMENAMES=" : ",") + name;
    EXPECT_EQ(restore({"DEVCLASS=FILES", all, "PREVIEW=YES"}), 0) << told;
    EXPECT_TRUE(says("KVQ4620I") && says(names.back()) && says("KVQ4646I") && !says("KVQ4641I")) << told;
    EXPECT_EQ(restore({"DEVCLASS=FILES", all, "COMMIT=YES"}), 0) << told;
    server.start();
    EXPECT_TRUE(has("ANN") && has("BOB") && !has("CAROL"));
}

TEST_F(RestoreDb, OneBackupAfterTheOtherInRunsOfTheirOwn)
{
    run("UPDATE DEVCLASS FILES SHARED=YES"); // the device configuration then names the library and drives
    std::vector<std::string> names, backups;
    // Adds a node, backs up and keeps the words that name just the volumes new since the previous
    // call. A volume counts as old if its name occurs in any earlier entry, so backups[0] is the
    // full backup and backups[1] and [2] are the incremental ones.
    const auto backUpWith = [&](const char* node, const std::string& type) {
        addNode(node);
        type == "FULL" ? backUp(type, IC_FULL_BACKUP_COMPLETE) : backUp(type, IC_INCR_BACKUP_COMPLETE);
        ASSERT_EQ(folderList(volumes, names), 0);
        std::string words = "VOLUMENAMES=";
        for (const std::string& name : names)
            if (std::none_of(backups.begin(), backups.end(),
                             [&](const std::string& one) { return one.find(name) != one.npos; }))
                words += (words.back() == '=' ? "" : ",") + name;
        backups.push_back(words);
    };
    backUpWith("ANN", "FULL");
    backUpWith("BOB", "INCREMENTAL");
    backUpWith("CAROL", "INCREMENTAL");
    // This begins a second series, which the restores below leave out; the last check of the test
    // needs it.
    backUp("FULL", IC_FULL_BACKUP_COMPLETE);
    server.halt();
    EXPECT_EQ(start(runDisplay, {"DISPLAY", "DBBACKUPVOLUMES", "DEVCLASS=FILES", backups[1]}), 0) << told;
    EXPECT_TRUE(says("BACKUPINCR")) << told;

    // Without COMMIT=YES the database stays closed and waits for the next incremental backup.
    EXPECT_EQ(restore({"DEVCLASS=FILES", backups[0]}), 0) << told;
    EXPECT_TRUE(says("KVQ4633I")) << told;
    EXPECT_NE(server.workInDatabase([] { return 0; }), 0) << "more is to follow";
    // Skipping backups[1] would leave out BOB's changes, so it is refused. The refusal must leave
    // the restore where it was, since the next two runs continue it in the right order.
    EXPECT_EQ(restore({"DEVCLASS=FILES", backups[2], "COMMIT=YES"}), 1);
    EXPECT_TRUE(says("KVQ4650E")) << told;
    EXPECT_EQ(restore({"DEVCLASS=FILES", backups[1]}), 0) << told;
    EXPECT_EQ(restore({"DEVCLASS=FILES", backups[2], "COMMIT=YES"}), 0) << told;
    server.start();
    EXPECT_TRUE(has("ANN") && has("BOB") && has("CAROL"));
    // The restored backups belong to the first series, yet the header must know of the second, or
    // the next full backup would use its number again.
    EXPECT_EQ(icReadHeader().series, 2u) << "each number is given once";
}

TEST_F(RestoreDb, GivesASmallDatabaseTheVolumeThatItLacks)
{
    addNode("ANN");
    backUp("FULL", IC_FULL_BACKUP_COMPLETE);
    server.halt();
    // The new database is smaller than the one that was backed up, so the restore lacks room until
    // it may create a volume.
    formatAnew("db=13");
    EXPECT_EQ(restore({"TODATE=TODAY"}), 1);
    EXPECT_TRUE(says("KVQ4647E")) << told;
    EXPECT_EQ(server.workInDatabase([] { return 0; }), 0) << "nothing was overwritten";
    EXPECT_EQ(restore({"TODATE=TODAY", "EXPANSIONPREFIX=" + inHome("more")}), 0) << told;
    // The name of the new volume is the prefix with D appended: more becomes moreD.
    EXPECT_TRUE(says("KVQ2240I Database volume " + inHome("moreD"))) << told;
    server.start();
    EXPECT_TRUE(has("ANN"));
}

TEST_F(RestoreDb, BeginsOnlyWithACopyOfTheHistory)
{
    addNode("ANN");
    backUp("FULL", IC_FULL_BACKUP_COMPLETE);
    server.halt();
    // The dot at the end makes the fault hit files such as a copy beside the history, but not the
    // history itself.
    fileFail({FileOperation::write, "home/history.", ENOSPC});
    EXPECT_EQ(restore({"TODATE=TODAY"}), 1);
    filesForgetFaults();
    EXPECT_TRUE(says("KVQ4653E") && says(fileErrorText(ENOSPC))) << told;
    EXPECT_EQ(server.workInDatabase([] { return 0; }), 0) << "nothing was overwritten";
}

TEST_F(RestoreDb, HasNothingOfABackupThatWasCancelled)
{
    // The point is held before the command is run, so the backup surely stops there and is still
    // running for the checks that follow.
    pointHold("ic.backup.pages");
    run("BACKUP DB DEVCLASS=FILES TYPE=FULL");
    ASSERT_TRUE(pointAwait("ic.backup.pages"));
    ProcInfo process;
    ASSERT_TRUE(procNextInfo(1, process));
    EXPECT_NE(process.text.find("Full database backup"), process.text.npos);
    AdmCmdDesc second;
    second.administrator = serverConsole;
    second.text = "BACKUP DB DEVCLASS=FILES TYPE=FULL";
    // Only one backup can run at a time; the second command is refused at once and does not queue.
    EXPECT_EQ(admCommand(second), RC_INUSE);
    // Cancelled while still held, so that the backup finds the request as soon as the points are
    // released.
    run("CANCEL PROCESS " + std::to_string(process.number));
    pointsForget();
    EXPECT_TRUE(server.says(IC_PROCESS_CANCELLED));
    std::vector<std::string> names;
    // The process being gone is not enough: the volumes it had begun must be removed as well.
    EXPECT_TRUE(
        untilTrue([&] { return !procNextInfo(1, process) && folderList(volumes, names) == 0 && names.empty(); }));
    backUp("FULL", IC_FULL_BACKUP_COMPLETE);
    EXPECT_TRUE(untilTrue([&] { return !procNextInfo(1, process); }));

    pointHold("ic.backup.pages"); // the halt waits for a backup that does not end at once
    run("BACKUP DB DEVCLASS=FILES TYPE=FULL");
    ASSERT_TRUE(pointAwait("ic.backup.pages"));
    // The release has to come from another thread because halt() blocks this one. It is joined
    // before the server starts again, so no release can fall into the next run.
    std::thread later([] {
        std::this_thread::sleep_for(std::chrono::milliseconds(1500));
        pointsForget();
    });
    server.halt();
    later.join();
    server.start();
    ASSERT_EQ(folderList(volumes, names), 0);
    // One file is left, that of the completed full backup; the one interrupted by the halt has
    // left nothing.
    EXPECT_EQ(names.size(), 1u);
}

TEST_F(RestoreDb, BringsBackWhatWasBeingDeleted)
{
    addNode("ANN");
    Filespace fs{*admGetNodeId("ANN")};
    fs.name = "/home";
    {
        // The filespace is committed before the command, so that the deletion finds it.
        TmTxn txn(HERE);
        ASSERT_EQ(imAddFs(txn, fs), imOk);
        ASSERT_EQ(txn.end(), tmOk);
    }
    pointHold("im.fs.delete");
    run("DELETE FILESPACE ANN /home");
    ASSERT_TRUE(pointAwait("im.fs.delete"));
    run("BACKUP DB DEVCLASS=FILES TYPE=FULL");
    // Not done with backUp(), which waits until no process is left while the deletion is still
    // held.
    EXPECT_TRUE(server.says(IC_FULL_BACKUP_COMPLETE));
    pointsForget();
    server.halt();
    EXPECT_EQ(restore({"TODATE=TODAY"}), 0) << told;
    EXPECT_TRUE(says("KVQ0822W")) << told;
    server.start();
    const TmTxn txn(HERE);
    // The deletion had begun when the backup was taken, yet the filespace must be found by its
    // name again.
    EXPECT_EQ(imGetFsId(txn, fs.node, fs.name, fs.id), imOk);
}

TEST_F(RestoreDb, TakesTheNewestBackupWhateverItsDate)
{
    static constexpr std::int64_t days = 20 * 86'400;
    // The full backup is dated 20 days ahead and the incremental one that follows it is dated
    // today. A choice by date alone would drop the full backup and with it ANN.
    clockJump(days);
    backUp("FULL", IC_FULL_BACKUP_COMPLETE);
    clockJump(-days);
    addNode("ANN");
    backUp("INCREMENTAL", IC_INCR_BACKUP_COMPLETE);
    server.halt();
    EXPECT_EQ(restore({"TODATE=TODAY"}), 0) << told;
    server.start();
    EXPECT_TRUE(has("ANN"));
    // The date from the future must not remain as that of the last backup.
    EXPECT_LE(icGetLastBackupDate(), localDate());

    std::vector<std::string> names;
    ASSERT_EQ(folderList(volumes, names), 0);
    TmTxn txn(HERE);
    VolHistRow pool;
    // The row is dated 40 days ahead and names a volume that is also a backup's; it must count as
    // in use in spite of its date.
    pool.time = static_cast<std::uint64_t>(clockSeconds() + 2 * days);
    pool.type = VolHistType::stgNew;
    pool.volume = volumes + "/" + names[0];
    ASSERT_EQ(icInsertVolHist(txn, pool), tbOk);
    ASSERT_EQ(txn.end(), tmOk);
    EXPECT_TRUE(isInHistory(pool.volume));
}

TEST_F(RestoreDb, FindsBackupsThatAreNewerThanItsHistory)
{
    std::string history;
    backUp("FULL", IC_FULL_BACKUP_COMPLETE);
    // This copy knows the first full backup only. Putting it back later makes the second full and
    // the incremental backup unknown to the history, though their files are there.
    EXPECT_EQ(fileReadAll(inHome("history"), history), 0);
    backUp("FULL", IC_FULL_BACKUP_COMPLETE);
    addNode("ANN");
    backUp("INCREMENTAL", IC_INCR_BACKUP_COMPLETE);
    server.halt();
    std::vector<std::string> names;
    ASSERT_EQ(folderList(volumes, names), 0);
    const std::string newest = volumes + "/" + names.back();
    for (const std::string& other : {volumes + "/FFFFFFFF.DBB", newest + ".begun"}) // no backup; one that was cut off
        ASSERT_EQ(fileReplace(other, "other data"), 0);
    EXPECT_EQ(fileReplace(inHome("history"), history), 0);
    // The file with .begun marks the newest backup as unfinished, so the preview goes only as far
    // as the second full backup, names[1]. FFFFFFFF.DBB is passed over because it holds no backup.
    EXPECT_EQ(restore({"TODATE=TODAY", "DEVCLASS=FILES", "PREVIEW=YES"}), 0) << told;
    EXPECT_TRUE(says(names[1]) && !says("Volume 1: " + newest)) << told;
    ASSERT_EQ(fileRemove(newest + ".begun"), 0);
    // With the incremental volume damaged the restore still succeeds, but without ANN; once it is
    // mended ANN is back.
    for (const bool isDamaged : {true, false}) {
        spoil(newest, 300'000); // the second time that mends it
        formatAnew();
        // Each round must begin with the old history, or the restore would not have to search the
        // folder.
        EXPECT_EQ(fileReplace(inHome("history"), history), 0);
        EXPECT_EQ(restore({"TODATE=TODAY", "DEVCLASS=FILES"}), 0) << told;
        server.start();
        EXPECT_EQ(has("ANN"), !isDamaged);
        server.halt();
    }
    // The history also knows a backup by the name that people gave it.
    std::string named;
    EXPECT_EQ(fileReadAll(inHome("history"), named), 0);
    ASSERT_EQ(fileRename(newest, volumes + "/monday"), 0);
    named.replace(named.find(newest), newest.size(), volumes + "/monday");
    EXPECT_EQ(fileReplace(inHome("history"), named), 0);
    EXPECT_EQ(restore({"TODATE=TODAY", "DEVCLASS=FILES", "PREVIEW=YES"}), 0) << told;
    EXPECT_TRUE(says("Volume 1: " + volumes + "/monday")) << told;
    // FILE is only the beginning of the class name FILES and is not taken for it.
    EXPECT_EQ(restore({"TODATE=TODAY", "DEVCLASS=FILE", "PREVIEW=YES"}), 1) << told;
    ASSERT_EQ(fileRename(volumes + "/monday", newest), 0);
    // Without a class only what the history names counts: an administrator can have gone back on purpose.
    for (const char* const devClass : {"", "DEVCLASS=FILES"}) {
        formatAnew();
        EXPECT_EQ(fileReplace(inHome("history"), history), 0);
        EXPECT_EQ(restore({"TODATE=TODAY", devClass}), 0) << told;
        EXPECT_FALSE(says("Volume 1: " + newest)) << told;
        (void)fileRemove(volumes + "/" + names[1]); // the full backup that the newest one follows
    }
    // Since the restore this server has another log, as a second one would have: its newest backup is only named.
    ASSERT_EQ(fileRemove(volumes + "/FFFFFFFF.DBB"), 0);
    clockJump(60); // its backups are newer
    server.start();
    backUp("FULL", IC_FULL_BACKUP_COMPLETE);
    backUp("FULL", IC_FULL_BACKUP_COMPLETE);
    backUp("INCREMENTAL", IC_INCR_BACKUP_COMPLETE);
    server.halt();
    ASSERT_EQ(folderList(volumes, names), 0);
    // The last two names are the second full backup and the incremental one that follows it.
    const std::string full = volumes + "/" + names.end()[-2], next = volumes + "/" + names.back();
    EXPECT_EQ(fileReplace(inHome("history"), history), 0);
    EXPECT_EQ(restore({"TODATE=TODAY", "DEVCLASS=FILES", "PREVIEW=YES"}), 0) << told;
    EXPECT_TRUE(says("Volume 1: " + volumes + "/" + names[0])) << told;
    // The preview still picks names[0], but prints the words with which an administrator can
    // choose the newer backups on purpose.
    EXPECT_TRUE(says("VOLUMENAMES=" + full + "," + next + " COMMIT=YES")) << told;
}

TEST_F(RestoreDb, WithItsLogNothingIsLost)
{
    run("SET LOGMODE ROLLFORWARD");
    addNode("ANN");
    backUp("FULL", IC_FULL_BACKUP_COMPLETE);
    addNode("BOB");
    server.halt();
    lose({"db"});
    // Without TODATE the restore continues through the log to its end, which brings back BOB,
    // added after the backup. A run cut off in the log can simply be repeated.
    EXPECT_EQ(restore({}, "restore.log"), -1) << told;
    EXPECT_EQ(restore(), 0) << told;
    std::string old;
    EXPECT_EQ(fileReadAll(inHome("history"), old), 0);
    server.start();
    EXPECT_TRUE(has("ANN") && has("BOB"));
    // Four transactions of 600 rows, together at least 2.4 MB.
    for (std::uint32_t time = 1; time <= 4; time++) storeMuch(time, 600);
    backUp("FULL", IC_FULL_BACKUP_COMPLETE); // the log now begins at this backup
    addNode("CAROL");
    backUp("INCREMENTAL", IC_INCR_BACKUP_COMPLETE);
    server.halt();
    lose({"db"});
    // The old history names only the first backup, but the log no longer reaches back to it. The
    // restore must find the later backups through the log.
    EXPECT_EQ(fileReplace(inHome("history"), old), 0);
    EXPECT_EQ(restore(), 0) << told;
    lose({"db", "history"});
    EXPECT_EQ(restore({"PREVIEW=YES"}), 0) << told; // the log knows the backups
    // A preview must not even create the missing volume.
    EXPECT_FALSE(fileExists(inHome("db")));
    EXPECT_EQ(restore(), 0) << told;
    server.start();
    EXPECT_TRUE(has("ANN") && has("BOB") && has("CAROL"));

    server.halt();
    ASSERT_EQ(start(runExtend, {"EXTEND", "DB", "db2=17", "16"}), 0) << told;
    server.start();
    addNode("DAVE");
    // The spare volume is defined but the database is not extended onto it. It is lost along with
    // each volume below, and that must not hinder the restore of a single one.
    run("DEFINE DBVOLUME spare FORMATSIZE=5");
    awaitProcesses();
    server.halt();
    EXPECT_EQ(restore({"DBVOL=db3"}), 1);
    EXPECT_TRUE(says("KVQ4610E")) << told;
    // One volume is restored while the other keeps its current contents, so the log has to bring
    // both to the same state.
    for (const char* const volume : {"db", "db2"}) {
        lose({volume, "spare"});
        EXPECT_EQ(restore({std::string("DBVOL=") + volume}), 0) << told;
    }
    lose({"db", "db2"});
    // Restoring db alone is refused while db2 is missing too. The second attempt shows that the
    // first left nothing behind that would let it pass.
    for (int i = 0; i < 2; i++) {
        EXPECT_EQ(restore({"DBVOL=db"}), 1);
        EXPECT_TRUE(says("KVQ0229E")) << told;
    }
    EXPECT_EQ(restore(), 0) << told;
    server.start();
    EXPECT_TRUE(has("ANN") && has("BOB") && has("CAROL") && has("DAVE"));
}

// After DELETE DBVOLUME the pages of a volume need not follow each other.
TEST_F(RestoreDb, RestoresAllPartsOfAVolume)
{
    server.halt();
    formatAnew("db=17");
    server.start();
    run("DEFINE DEVCLASS FILES DEVTYPE=FILE DIRECTORY=" + volumes);
    // The order matters: the database must have grown onto the new volumes before db can be
    // deleted, which moves its pages into the room that is left there.
    for (const char* const change : {"DEFINE DBVOLUME second FORMATSIZE=5", "DEFINE DBVOLUME third FORMATSIZE=65",
                                     "EXTEND DB 32", "DELETE DBVOLUME db"}) {
        run(change);
        awaitProcesses();
    }
    for (std::uint32_t time = 1; time <= 12; time++) storeMuch(time);
    // Set only after 24 MB of rows are stored, so the log need not keep them until the backup.
    run("SET LOGMODE ROLLFORWARD");
    backUp("FULL", IC_FULL_BACKUP_COMPLETE);
    addNode("ANN");
    server.halt();
    lose({"third"});
    EXPECT_EQ(restore({"DBVOL=third"}), 0) << told;
    server.start();
    EXPECT_TRUE(has("ANN"));
    TmTxn txn(HERE);
    TbRc rc;
    std::uint32_t rows = 0;
    // Counts the rows of storeMuch: 12 calls of 2000 make 24,000. The scan reports through rc,
    // checked after the loop, since an error would also end it early.
    for (const VolHistRow& row : volumeHistory.scan(txn, rc)) rows += row.type == VolHistType::stgNew;
    EXPECT_EQ(rows, 24'000);
    EXPECT_EQ(rc, tbOk);
}

// RESTORE DB does not wait until the copy of the database volume is filled.
TEST_F(RestoreDb, LeavesCopiesOfVolumesToTheNextServer)
{
    run("DEFINE DBCOPY db copy FORMATSIZE=65");
    ASSERT_TRUE(server.says(LVM_DB_SYNC_COMPLETE));
    backUp("FULL", IC_FULL_BACKUP_COMPLETE);
    server.halt();
    EXPECT_EQ(restore({"TODATE=TODAY"}), 0) << told;
    EXPECT_FALSE(says("KVQ0220I")) << told;
    server.start();
    // backUp() has forgotten the first such message, so this one comes from the server that
    // started after the restore.
    EXPECT_TRUE(server.says(LVM_DB_SYNC_COMPLETE));
}

// The log has 12 MB. The log fills while the backup waits for the second tape, so the backup is cancelled.
TEST_F(RestoreDb, ABackupThatWaitsForPeopleDoesNotFillTheLog)
{
    const TestLibrary library{{.slots = 0, .ports = 0}};
    run("DEFINE LIBRARY HAND");
    run("DEFINE DRIVE HAND D1");
    run("DEFINE PATH SERVER1 D1 SRCTYPE=SERVER DESTTYPE=DRIVE LIBRARY=HAND DEVICE=" + library.drive(0));
    run("DEFINE DEVCLASS TAPES DEVTYPE=LTO LIBRARY=HAND");
    run("BACKUP DB DEVCLASS=TAPES TYPE=FULL VOLUMENAMES=A,B");
    // 20 times 600 rows are at least 12 MB. All of them must commit, so a backup that still waits
    // for its first tape must not hold the log.
    for (std::uint32_t time = 1; time <= 20; time++) storeMuch(time, 600);
    EXPECT_TRUE(icIsBackupRunning());
    // The tape takes only 2 MB, so the backup fills it and then waits for B, which is never added.
    library.add("drive0", "A", "megabytes 2");
    EXPECT_TRUE(server.says(SS_EXPORT_VOL_CLOSE_FULL));
    // The times go on at 21 to keep these rows apart from the earlier ones. Now the backup has
    // begun and holds the log, so it must give way.
    for (std::uint32_t time = 21; time <= 40; time++) storeMuch(time, 600);
    EXPECT_TRUE(server.says(IC_BACKUP_GIVES_WAY));
}

// The transactions need more than the 12 MB of the log.
TEST_F(RestoreDb, LargeTransactionsWaitForABackupWhenOnlyThatMakesRoom)
{
    run("SET LOGMODE ROLLFORWARD");
    options.disableSchedules = true;
    // At 50 percent the trigger acts after about 6 of the 12 MB.
    run("DEFINE DBBACKUPTRIGGER DEVCLASS=FILES LOGFULLPCT=50");
    dbCheckpointAndWait();
    EXPECT_FALSE(icIsBackupExpected()) << "before the log is full";
    // The assertions inside storeMuch are the test: every insert and commit must succeed, if need
    // be after waiting for the triggered backup.
    for (std::uint32_t time = 1; time <= 20; time++) storeMuch(time, 600);
}

TEST_F(RestoreDb, TheTriggersBackupWaitsForOtherWorkOnTheDatabase)
{
    run("SET LOGMODE ROLLFORWARD");
    {
        // While this object lives the database counts as being worked on. The trigger announces
        // its backup, and the delay lets it meet the obstacle; it can complete only after the
        // block ends.
        const DbMaintenance other;
        run("DEFINE DBBACKUPTRIGGER DEVCLASS=FILES");
        EXPECT_TRUE(server.says(IC_FULL_BACKUP_TRIGGERED));
        pkDelayThread(200);
    }
    EXPECT_TRUE(server.says(IC_FULL_BACKUP_COMPLETE));
}

// Clients' schedules wait for room, and must leave BACKUP DB what it needs to make it.
TEST_F(RestoreDb, AnInterruptedBackupBeginsAgainWhileTheLogIsFull)
{
    addNode("ANN");
    run("SET LOGMODE ROLLFORWARD");
    run("DEFINE SCHEDULE STANDARD NIGHTLY");
    run("DEFINE ASSOCIATION STANDARD NIGHTLY ANN");
    run("DEFINE SCHEDULE ROOM TYPE=ADMINISTRATIVE CMD='BACKUP DB DEVCLASS=FILES TYPE=FULL' ACTIVE=YES");
    EXPECT_TRUE(server.says(CS_SCHCMD_STARTED_SUCCESS));
    ScheduleEvent event;
    // Waits until the first event is no longer open, so the scheduled backup is over before the
    // log is filled.
    EXPECT_TRUE(untilTrue([&] { return scheduleEvents.first(TmTxn(HERE), event) == tbOk && !event.isOpen(); }));
    VolHistRow entry;
    entry.type = VolHistType::stgNew;
    entry.location = std::string(1000, 'x');
    // Fills the log to the last bit: each failure halves the transaction, from 2000 rows over 1000
    // and 500 down to 1, and then 0 ends the loop. The sequence goes on across failures, so no row
    // is stored twice.
    for (std::uint32_t rows = 2000; rows;) {
        TmTxn txn(HERE);
        TbRc failed = tbOk;
        for (std::uint32_t i = 0; i < rows && !failed; i++, entry.sequence++) failed = icInsertVolHist(txn, entry);
        if (failed || txn.end() != tmOk) rows /= 2;
    }
    {
        // An ordinary transaction would find no room in the full log; this one is let through as
        // vital work.
        const DbVitalWork vital;
        TmTxn txn(HERE);
        event.status = EventStatus::started; // as a kill leaves it; the next window is planned already
        EXPECT_EQ(scheduleEvents.update(txn, event, &ScheduleEvent::status), tbOk);
        EXPECT_EQ(txn.end(), tmOk);
    }
    server.halt();
    // Both messages below must come from the restarted server, not from the first run of the
    // schedule.
    server.forget();
    server.start();
    EXPECT_TRUE(server.says(CS_NO_LOG_RETRY));
    EXPECT_TRUE(server.says(IC_FULL_BACKUP_COMPLETE));
}
